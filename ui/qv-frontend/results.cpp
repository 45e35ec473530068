/*
 * Translates a finished race into calls of functions in the results movie and sends them page by
 * page. Results::create loads the movie, prepares the calls of each page from the summary and the
 * context, and issues the first page; next_page steps on and issues the one after it. The pages
 * share one movie, so each begins with HideAll before it fills in its own rows. Calls that fail
 * are gathered as text and do not stop the rest.
 */
#include "qv-frontend/results.hpp"

#include <fmt/format.h>

#include <cmath>
#include <utility>

#include "qv-base/numbers.hpp"
#include "qv-base/text.hpp"
#include "qv-modes/results.hpp"

namespace qv_frontend {

using qv_career::finish::Summary;

namespace results {

// Empty lines leave no double blank: {"A", "", "B"} becomes "A B", and three empty ones an empty
// string.
std::string joined(const EpisodeName& name) {
    std::string joined;
    for (const std::string& line : name) {
        if (line.empty()) continue;
        if (!joined.empty()) joined += ' ';
        joined += line;
    }
    return joined;
}

std::string position_string(const Dict& dict, std::uint32_t position) {
    // Widened before counting from 1, so that the largest 32-bit position does not wrap to 0.
    const std::uint64_t place = std::uint64_t{position} + 1;
    return std::to_string(place) + dict.text(fmt::format("TEXT_POSITION_{}_SUFFIX", place));
}

std::string race_time(std::uint32_t hundredths) {
    // 8345 gives 1 minute, 83 % 60 = 23 seconds and 45 hundredths, so 01:23:45. Minutes are not
    // wrapped at an hour: 600000 gives 100:00:00.
    return fmt::format("{:02}:{:02}:{:02}", hundredths / 6000, hundredths / 100 % 60, hundredths % 100);
}

static constexpr std::uint32_t player = 0;  // as a racer; the others are the computer's drivers

static std::string racer_name(const Context& context, std::uint32_t racer) {
    if (racer == player) return qv_base::to_upper(context.player);
    return fmt::format("RACER {}", std::uint64_t{racer} + 1);
}

// What a row says of the race: points where they count, else the player's time.
static std::string value_text(const Summary& summary, const qv_career::finish::Row& row) {
    if (summary.points_mode) return row.score ? qv_modes::results::points_text(*row.score) : "";
    // The time is cut, not rounded, to hundredths: 83.456 s becomes 8345. Other racers get an
    // empty text, since the summary's time is the player's.
    return row.racer == player ? race_time(qv_base::to_int<std::uint32_t>(std::floor(summary.time * 100))) : "";
}

static Call episode_call(const Context& context) {
    if (!context.episode) return {"HideEpisodeName"};
    const auto& [first, second, third] = context.episode_name;
    return {"ShowEpisodeName", {*context.episode + 1, first, second, third}};
}

static Call static_data(const Context& context) {
    const std::string episode = joined(context.episode_name);
    // A race without an episode name is headed by its mode instead.
    return {"SetStaticData", {episode.empty() ? context.mode : episode, context.track, 1}};
}

static std::vector<Call> race_page(const Summary& summary, const Context& context) {
    std::vector<Call> calls{
        {"HideAll"},
        episode_call(context),
        {"HideChampionshipData"},
        {"HideChampionshipDeltaData"},
        static_data(context),
        {"SetResultsData", {"TEXT_EVENT_RESULTS", summary.points_mode ? "TEXT_LOBBY_POINTS" : "TEXT_TIME", false}}};
    for (std::size_t i = 0; i < summary.rows.size(); ++i) {
        const qv_career::finish::Row& row = summary.rows[i];
        // Row numbers follow the order of summary.rows, while the position shown comes from
        // row.place. The last two arguments are -1 for each row, where the championship passes
        // rank_delta and earned.
        calls.push_back({"SetResultsRow",
                         {i + 1, position_string(*context.dict, row.place), racer_name(context, row.racer),
                          value_text(summary, row), row.racer == player ? 1 : 0, -1, -1}});
        calls.push_back({"SetRowVisibilty", {i + 1, true}});  // the movies spell it so
    }
    calls.push_back({"ShowResultsData"});
    calls.push_back({"TransitionIn"});
    return calls;
}

static std::vector<Call> championship_page(const Summary& summary, const Context& context) {
    std::vector<Call> calls{{"HideAll"}, episode_call(context), {"HideResultsData"}, static_data(context)};
    for (const qv_career::finish::Standing& standing : summary.standings) {
        // Here the rank itself picks the row, so the standings may come in whatever order, but two
        // with the same rank would fill the same row.
        const std::uint64_t row = std::uint64_t{standing.rank} + 1;
        calls.push_back({"SetChampionshipData",
                         {row, position_string(*context.dict, standing.rank), racer_name(context, standing.driver),
                          standing.points, standing.driver == player ? 1 : 0, standing.rank_delta, standing.earned}});
        calls.push_back({"SetRowVisibilty", {row, true}});
    }
    calls.push_back({"ShowChampionshipData"});
    calls.push_back({"ShowChampionshipDeltaData"});
    return calls;
}

std::vector<Call> calls(const Summary& summary, const Context& context, std::size_t page) {
    return page == 0 ? race_page(summary, context) : championship_page(summary, context);
}

}  // namespace results

std::expected<Results, std::string> Results::create(const Assets& assets, const Source& source, const Summary& summary,
                                                    const results::Context& context) {
    auto movie = assets.movie(source, "ui/ingame/raceresults.gfx");
    if (!movie) return std::unexpected(in_resident(movie.error()));
    Results results;
    results.movie = *std::move(movie);
    // The championship page exists only where there are standings. The race page is there in
    // either case, so pages_ is not empty, which next_page() and issue() rely on.
    const std::size_t page_count = summary.standings.empty() ? 1 : 2;
    for (std::size_t page = 0; page < page_count; ++page)
        results.pages_.push_back(results::calls(summary, context, page));
    // In the order of the enum Option, whose values index this array.
    results.options = {assets.dict->text("TEXT_CONTINUE"), assets.dict->text("TEXT_RESTART"),
                       assets.dict->text("TEXT_GO_TO_STATS")};
    results.issue();
    return results;
}

bool Results::next_page() {
    if (page_ + 1 == pages_.size()) return false;
    ++page_;
    issue();
    return true;
}

void Results::issue() {
    for (const auto& [function, arguments] : pages_[page_])
        if (const auto called = movie->vm.invoke(function, arguments); !called)
            failures_.push_back(fmt::format("{}: {}", function, called.error().message));
}

}  // namespace qv_frontend
