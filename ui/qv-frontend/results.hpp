#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <expected>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "qv-career/finish.hpp"
#include "qv-frontend/screens.hpp"

namespace qv_frontend {

namespace results {

using EpisodeName = std::array<std::string, 3>;  // lines, some of which may be empty

// What the pages tell besides the race's outcome.
struct Context {
    std::optional<std::size_t> episode;  // of a season race
    EpisodeName episode_name;
    std::shared_ptr<const Dict> dict;
    std::string player;
    std::string track;  // as players read it
    std::string mode;
};

// A function of the movie, with its arguments.
struct Call {
    std::string_view function;
    std::vector<qv_gfx_vm::Arg> arguments = {};

    bool operator==(const Call&) const = default;
};

// Page 0 lists the race, page 1 the championship.
std::vector<Call> calls(const qv_career::finish::Summary& summary, const Context& context, std::size_t page);

std::string joined(const EpisodeName& name);                            // in one line
std::string position_string(const Dict& dict, std::uint32_t position);  // "1ST" for position 0
std::string race_time(std::uint32_t hundredths);                        // "01:23:45"

}  // namespace results

// What a finished race brought, in one or two pages, and what to do next.
class Results {
public:
    // Shows the first page. The error says what is wrong with the movie's file.
    static std::expected<Results, std::string> create(const Assets& assets, const Source& source,
                                                      const qv_career::finish::Summary& summary,
                                                      const results::Context& context);

    bool next_page();  // false when there is none
    std::size_t page_count() const { return pages_.size(); }

    enum Option : std::size_t { Continue, Restart, Statistics };
    std::array<std::string, 3> options;  // their texts
    std::size_t option = Continue;       // the selected one

    const std::vector<std::string>& failures() const { return failures_; }  // calls that the movie refused

    MoviePtr movie;

private:
    Results() = default;
    void issue();  // the calls of the page in front

    std::vector<std::vector<results::Call>> pages_;
    std::size_t page_ = 0;
    std::vector<std::string> failures_;
};

}  // namespace qv_frontend
