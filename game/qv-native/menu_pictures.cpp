/*
 * Takes pictures of the menus, or of one scene behind them, by drawing into a texture and writing
 * it as a PNG file. Both entry points first open a Studio, which holds the game's files, the
 * graphics card and the picture size, and which what is made from it goes on using. For the menus,
 * a Photographer presses the keys one by one, lets the menus run for a number of frames before
 * each picture, and can then feed in a made-up race result and page through its screens. Errors
 * travel up as text, and the first one ends the work.
 */
#include "qv-native/menu_pictures.hpp"

#include <fmt/format.h>

#include <chrono>
#include <memory>
#include <optional>
#include <utility>

#include "qv-base/files.hpp"
#include "qv-base/numbers.hpp"
#include "qv-base/png.hpp"
#include "qv-base/text.hpp"
#include "qv-menu/menu_layer.hpp"
#include "qv-native/game_files.hpp"
#include "qv-native/gpu_choice.hpp"
#include "qv-native/output.hpp"
#include "qv-system/system.hpp"

namespace qv_native::sandbox {
namespace {

namespace fs = std::filesystem;
using Clock = std::chrono::steady_clock;
using Done = std::expected<void, std::string>;
using Failure = std::unexpected<std::string>;
using qv_career::career::Outcome;
using qv_career::finish::EventId;
using qv_menu::MenuLayer;

double seconds_since(Clock::time_point start) {
    return std::chrono::duration<double>(Clock::now() - start).count();
}

// The game and the graphics card that the pictures are made with.
struct Studio {
    fs::path game;
    // Held by pointer, so that the archive keeps its address when the Studio is moved out of
    // open().
    std::unique_ptr<const qv_sandbox::FileArk> resident;
    gpu_choice::OffScreen gpu;
    PictureSize size;
    // The menus, the scenes and the texture they are drawn into have to agree on this one.
    qv_gpu::TextureFormat format = qv_gpu::TextureFormat::Rgba8Unorm;

    // The graphics card is opened before the size is settled, because its limits bound the size of
    // a picture.
    static std::expected<Studio, std::string> open(const Args& args, const qv_display::Pref& adapter) {
        auto game = game_folder(args);
        if (!game) return Failure(game.error());
        auto resident = qv_sandbox::open_resident(*game);
        if (!resident) return Failure(resident.error());
        auto gpu = gpu_choice::open(adapter);
        if (!gpu) return Failure(gpu.error());
        const auto size = picture_size(args, gpu->device.limits());
        if (!size) return Failure(size.error());
        return Studio{*std::move(game), std::make_unique<qv_sandbox::FileArk>(*std::move(resident)), *std::move(gpu),
                      *size};
    }
    qv_menu::MovieSource movies() const { return qv_menu::movies_in(movies_folder(game)); }
};

// Settings and career live in memory, so every run starts from the same empty state. Unlike in the
// game itself, a backdrop that cannot be attached is an error here: the pictures would lack it.
std::expected<MenuLayer, std::string> open_menus(const Studio& studio) {
    auto layer = MenuLayer::create({.device = studio.gpu.device,
                                    .format = studio.format,
                                    .resident = *studio.resident,
                                    .language = language(qv_system::environment("QV_LANG")),
                                    .storage = std::make_unique<qv_settings::MemoryStorage>()});
    if (!layer) return layer;
    if (!qv_system::environment("QV_FE_FLAT")) {
        const auto attached = layer->attach_backdrop(studio.movies(), studio.gpu.caps, false);
        if (!attached) return Failure(attached.error());
    }
    const auto career = layer->attach_career(std::make_unique<qv_settings::MemoryStorage>());
    if (!career) return Failure(career.error());
    return layer;
}

// Runs the menus and takes pictures of them.
class Photographer {
public:
    // Needs args.menu_shots to be set, and a studio that outlives this object, as only a reference
    // to it is kept. By default 75 frames run before each picture, which is 2.5 s of menu time at
    // 30 frames a second.
    Photographer(const Studio& studio, MenuLayer layer, const Args& args)
        : studio_(studio),
          layer_(std::move(layer)),
          folder_(*args.menu_shots),
          frames_(args.fe_frame.value_or(75)),
          target_(studio.gpu.device.create_texture(
              {.label = "menu",
               .format = studio.format,
               .usage = qv_gpu::TextureUsage::RenderTarget | qv_gpu::TextureUsage::CopySource,
               .width = studio.size.width,
               .height = studio.size.height})) {}

    // A picture of the first screen, and one after each key.
    Done go_through(std::span<const qv_settings::Key> keys) {
        // Runs once more than there are keys: step 0 presses nothing and gives menu_00.png, step 1
        // presses keys[0] and gives menu_01.png. Two keys thus make three pictures.
        for (std::size_t step = 0; step <= keys.size(); ++step) {
            if (step > 0) layer_.menu.key(keys[step - 1]);
            const auto taken = take(fmt::format("menu_{:02}.png", step));
            if (!taken) return Failure(taken.error());
            fmt::print("{} stage {} ({:.1f} s)\n", *taken, debug(layer_.menu.flow().stage()), seconds_since(start_));
        }
        return {};
    }

    Done show_results(const std::string& made_up);

private:
    // Lets the menus come to rest first. Gives the file's path.
    std::expected<std::string, std::string> take(const std::string& name) {
        // A fixed step instead of the clock, so the menus get equally far before a picture however
        // long the frames take to draw.
        constexpr double frame_time = 1.0 / 30;  // s
        const auto& [width, height] = studio_.size;
        for (std::uint32_t frame = 0; frame < frames_; ++frame) {
            layer_.menu.update(frame_time);
            layer_.prepare(width, height);
            layer_.draw(target_.view(), width, height, static_cast<float>(frame_time));
            // Told once for all the pictures, since has_drawn_ stays set from then on.
            if (!std::exchange(has_drawn_, true)) fmt::print("first frame {:.1f} s\n", seconds_since(start_));
        }
        // Every frame goes into the same texture, so what is read back is the last one.
        const auto pixels = studio_.gpu.device.read_rgba8(target_);
        if (!pixels) return Failure(pixels.error().text);
        const auto written = write_output(folder_ / name, qv_base::encode_png(width, height, *pixels));
        if (!written) return Failure(written.error());
        return qv_base::utf8_from_path(folder_ / name);
    }

    const Studio& studio_;
    MenuLayer layer_;
    fs::path folder_;
    std::uint32_t frames_;  // before each picture
    qv_gpu::Texture target_;
    bool has_drawn_ = false;
    // Set when the Photographer is made, so the times told leave out the opening of the game and
    // the menus.
    Clock::time_point start_ = Clock::now();
};

// ---- Results of a race that was not driven

struct MadeUpResult {
    std::uint32_t place = 0;  // of the player, 0 is the first
    float time = 0;           // s
    std::optional<EventId> event;

    // "3:95.5", or "3:95.5:1,2" for an event of the season.
    static std::expected<MadeUpResult, std::string> parse(const std::string& text) {
        const auto parts = qv_base::split(text, ':');
        const auto place = qv_base::parse_u32(parts[0]);
        // The text counts places from 1, the result from 0: "3" is stored as 2. The upper bound
        // matters to outcome(), which inserts the player at that index among seven others.
        if (!place || *place < 1 || *place > 8) return Failure("--menu-outcome: place 1..8");
        // A time that is left out and one that cannot be read end in the same error.
        const auto time = parts.size() > 1 ? qv_base::parse_f32(parts[1]) : std::nullopt;
        if (!time) return Failure("--menu-outcome: seconds");
        MadeUpResult result{*place - 1, *time, {}};
        if (parts.size() < 3) return result;

        // "1,2" gives episode 1 and event 2. Without a comma the episode would take the whole
        // text, but the event stays empty, and that is refused.
        const auto comma = parts[2].find(',');
        const auto episode = qv_base::parse_u64(parts[2].substr(0, comma));
        const auto event = comma == parts[2].npos ? std::nullopt : qv_base::parse_u64(parts[2].substr(comma + 1));
        if (!episode || !event) return Failure("--menu-outcome: episode,event");
        result.event = EventId{*episode, *event};
        return result;
    }
};

// The player is driver 0, put among the seven others at `place`: 2 gives the order 1, 2, 0, 3, 4,
// 5, 6, 7. A place of 7 appends the player at the end; more would be out of range.
Outcome outcome(std::uint32_t place, float time) {
    Outcome outcome{.order = {1, 2, 3, 4, 5, 6, 7}, .time = time, .score = -1};
    outcome.order.insert(outcome.order.begin() + place, 0);
    return outcome;
}

// Feeds the result to the menus as if a race had ended, then takes a picture of each page of the
// results screen.
Done Photographer::show_results(const std::string& made_up) {
    const auto result = MadeUpResult::parse(made_up);
    if (!result) return Failure(result.error());
    qv_career::finish::Race race{
        .event = result->event, .track = "downtown", .sub_track = "A", .game_mode = "QuickRace"};
    // The event opens only behind those before it.
    for (std::size_t earlier = 0; result->event && earlier < result->event->event; ++earlier) {
        // The player wins each of these: for event 2 of an episode, events 0 and 1 are finished
        // first, in place 0 and with the same time. Without an event the loop does not run.
        race.event->event = earlier;
        layer_.finish_race(race, outcome(0, result->time));
    }
    // The loop has left the last earlier event in here.
    race.event = result->event;
    const auto summary = layer_.finish_race(race, outcome(result->place, result->time));
    const qv_frontend::Results* results = layer_.menu.results();
    if (!summary || !results) return Failure("the results screen did not open: " + layer_.menu.results_fault());
    fmt::print("{}\n", debug(*summary));
    // Refused calls are told but do not stop the pictures.
    for (const std::string& call : results->failures()) fmt::print("results movie refused: {}\n", call);

    // The first page is on show already, so Accept is pressed only from the second on. Three pages
    // give menu_result.png, menu_result_2.png and menu_result_3.png.
    for (std::size_t page = 1, pages = results->page_count(); page <= pages; ++page) {
        if (page > 1) layer_.menu.key(qv_settings::Key::Accept);
        const auto taken = take(page == 1 ? "menu_result.png" : fmt::format("menu_result_{}.png", page));
        if (!taken) return Failure(taken.error());
        fmt::print("{}\n", *taken);
    }
    return {};
}

}  // namespace

Done menu_shots(const Args& args, const qv_display::Pref& adapter) {
    // Declared before the menus and the photographer, so it is destroyed after them.
    const auto studio = Studio::open(args, adapter);
    if (!studio) return Failure(studio.error());
    if (const auto created = create_folder(*args.menu_shots); !created) return created;
    auto menus = open_menus(*studio);
    if (!menus) return Failure(menus.error());
    const auto keys = menu_key_list(args.menu_keys.value_or(""));
    if (!keys) return Failure(keys.error());

    Photographer photographer(*studio, *std::move(menus), args);
    auto done = photographer.go_through(*keys);
    // The results follow in the same menus, from whichever screen the keys led to, and only if all
    // of those pictures were taken.
    if (done && args.menu_outcome) done = photographer.show_results(*args.menu_outcome);
    // Told after a failure as well, where they may explain it. Neither these errors nor missing
    // files change what is returned.
    for (const qv_gpu::Error& error : studio->gpu.device.take_errors())
        fmt::print(stderr, "GPU error: {}\n", error.text);
    if (const auto fault = studio->resident->fault())
        fmt::print(stderr, "the game's files are incomplete: {}\n", *fault);
    return done;
}

// ---- One scene

Done scene_shot(const Args& args, const qv_display::Pref& adapter) {
    const auto studio = Studio::open(args, adapter);
    if (!studio) return Failure(studio.error());
    const fs::path folder = args.out.value_or("out/frontend");
    if (const auto created = create_folder(folder); !created) return created;

    const auto start = Clock::now();
    // Here fe_frame names the frame of the scene to show, 0 by default, while for the menus it is
    // the number of frames to run before each picture.
    const auto shot = qv_menu::backdrop::shot({.device = studio->gpu.device,
                                               .resident = *studio->resident,
                                               .movies = studio->movies(),
                                               .format = studio->format,
                                               .caps = studio->gpu.caps},
                                              {.layer = *args.fe_layer,
                                               .viewpoint = args.fe_camera,
                                               .vehicle = args.car,
                                               .frame = args.fe_frame.value_or(0),
                                               .width = studio->size.width,
                                               .height = studio->size.height});
    if (!shot) return Failure(shot.error());
    fmt::print("{}\n", shot->report);
    // The scene's name is put in lower case: "Title" would give fe_title.png.
    const fs::path path = folder / qv_base::path_from_utf8("fe_" + qv_base::ascii_lower(*args.fe_layer) + ".png");
    if (const auto written = write_output(path, shot->png); !written) return written;
    fmt::print("{} ({:.1f} s)\n", qv_base::utf8_from_path(path), seconds_since(start));
    return {};
}

}  // namespace qv_native::sandbox
