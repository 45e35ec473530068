// backdrop_look GAME_FOLDER OUT_FOLDER [slow]: goes through the menus' scenes as a player would, writes a picture of
// each and prints what took how long. "slow" draws as on a graphics card that is a program.

#include <fmt/format.h>

#include <chrono>

#include "qv-base/files.hpp"
#include "qv-base/png.hpp"
#include "qv-menu/backdrop.hpp"
#include "qv-system/system.hpp"

namespace {

using qv_frontend::Stage;
using Clock = std::chrono::steady_clock;

// The target, each frame and the PNG files all use this size, so they cannot disagree.
constexpr std::uint32_t width = 1280, height = 720;

// Measured with a steady clock, which does not jump when the system time is set.
double milliseconds_since(Clock::time_point start) {
    return std::chrono::duration<double, std::milli>(Clock::now() - start).count();
}

// Returns the exit code, so that main can report and leave in one statement.
int fail(const std::string& text) {
    fmt::print(stderr, "backdrop_look: {}\n", text);
    return 1;
}

}  // namespace

// Opens the game's resident archive and the first graphics adapter, creates the backdrop and a
// main menu, then plays the steps one after another on the same backdrop. Each step draws 20
// frames, prints its times and saves the last frame. The first failure ends the program with exit
// code 1.
int main(int argument_count, char** argument_values) {
    const auto arguments = qv_system::arguments(argument_count, argument_values);
    // The program's own name is not among the arguments. The third one is only counted, not read:
    // any word there draws the slow way.
    if (arguments.size() < 2) {
        return fail(
            "usage: backdrop_look GAME_FOLDER OUT_FOLDER [slow]\n"
            "  slow  draws as on a machine without a graphics card");
    }
    const auto game = qv_base::path_from_utf8(arguments[0]), out = qv_base::path_from_utf8(arguments[1]);
    const auto file = qv_base::read_file(game / "data/resident.ark");
    // A file that cannot be read and one that is no archive end in the same message.
    const auto resident = file ? qv_assets::ark::MemArk::create(*file) : std::nullopt;
    if (!resident) return fail("no data/resident.ark");
    const auto adapters = qv_gpu::Instance().adapters();
    if (adapters.empty()) return fail("no graphics card");
    // Asks for everything that the adapter offers, so the backdrop is not held back by default
    // limits.
    const auto device = adapters.front().create_device(
        {.features = adapters.front().features(), .limits = qv_gpu::WantedLimits::Adapter});
    if (!device) return fail(device.error().text);
    // Creates parent folders too, and a folder that already exists is no error.
    std::filesystem::create_directories(out);

    // Created before the backdrop, which needs its format. It must be a copy source because the
    // pixels are read back after each step.
    const auto target =
        device->create_texture({.label = "backdrop",
                                .usage = qv_gpu::TextureUsage::RenderTarget | qv_gpu::TextureUsage::CopySource,
                                .width = width,
                                .height = height});
    // Starts only here, so the time printed below covers the creation of the backdrop and not
    // reading the archive or opening the device.
    const auto start = Clock::now();
    auto backdrop = qv_menu::Backdrop::create({.device = *device,
                                               .resident = *resident,
                                               .movies = qv_menu::movies_in(game / "data/movies"),
                                               .format = target.format(),
                                               .caps = qv_render::Caps::probe(adapters.front()),
                                               .is_slow = arguments.size() > 2,
                                               .vehicles = {"musclecar_12", "coupe_01"}});
    if (!backdrop) return fail(backdrop.error());
    fmt::print("{:.0f} ms to begin\n", milliseconds_since(start));

    // The menu is needed because the backdrop shows its entries on cards. It has four of them, so
    // a step may choose 0 to 3.
    const qv_frontend::ResidentSource source(*resident);
    const auto assets = qv_frontend::Assets::load(source, 0);
    auto menu = assets ? qv_frontend::MainMenu::create(*assets, source,
                                                       {{"TEXT_SEASON", "TEXT_SEASON_HELP"},
                                                        {"TEXT_QUICKPLAY", "TEXT_QUICKPLAY_HELP"},
                                                        {"TEXT_OPTIONS", "TEXT_OPTIONS_HELP"},
                                                        {"TEXT_QUIT", "TEXT_QUIT_HELP"}})
                       : std::nullopt;
    if (!menu) return fail("no main menu");
    // Each step starts from what the one before left behind, so their order is part of the
    // measurement. "car_1_again" returns to a car that was shown before, and its times can be
    // compared with the first visit. The name is also that of the picture file.
    const struct {
        const char* name;
        Stage stage;
        std::string vehicle = "musclecar_12";  // the highlighted one
        std::size_t chosen = 0;
    } steps[] = {{"title", Stage::Title},
                 {"main_menu", Stage::MainMenu},
                 {"main_menu_1", Stage::MainMenu, "musclecar_12", 1},
                 {"main_menu_3", Stage::MainMenu, "musclecar_12", 3},
                 {"track", Stage::Track},
                 {"car_1", Stage::Vehicle},
                 {"car_2", Stage::Vehicle, "coupe_01"},
                 {"car_1_again", Stage::Vehicle},
                 {"settings", Stage::Settings}};
    for (const auto& step : steps) {
        // The selection has to change before the backdrop is prepared from the menu.
        menu->select(step.chosen);
        double prepared = 0, first = 0, moving = 0, resting = 0;
        constexpr int frames = 20;
        // The scene's time advances by this fixed step, however long drawing takes. 20 frames make
        // 20 / 15, about 1.3 s, and the pictures do not depend on the speed of the machine.
        constexpr float frame_time = 1.0f / 15;  // s
        for (int frame = 0; frame < frames; ++frame) {
            auto frame_start = Clock::now();
            backdrop->prepare_with(width, height, step.stage, step.vehicle, *menu);
            // Preparing is repeated for each frame, but only the first time is kept, when the
            // stage or the vehicle has just changed.
            if (frame == 0) prepared = milliseconds_since(frame_start);
            // Starts anew, so that preparing does not count as drawing. Frame 0 goes into "first"
            // and frame 8 into "moving"; all others overwrite "resting", which therefore ends up
            // with the time of frame 19 alone.
            frame_start = Clock::now();
            backdrop->render(target.view(), width, height, frame_time);
            // Waits for the graphics card. Without it the time would cover little more than
            // handing over the commands.
            device->wait_idle();
            (frame == 0 ? first : frame == 8 ? moving : resting) = milliseconds_since(frame_start);
        }
        fmt::print("{}: prepared in {:.1f} ms; frames: the first {:.1f}, on the way {:.1f}, at rest {:.1f} ms\n",
                   step.name, prepared, first, moving, resting);
        // Read after the loop, so the picture shows the twentieth frame, and the copying is in
        // none of the printed times.
        const auto pixels = device->read_rgba8(target);
        if (!pixels) return fail(pixels.error().text);
        const auto written =
            qv_base::write_file(out / (std::string(step.name) + ".png"), qv_base::encode_png(width, height, *pixels));
        if (!written) return fail("cannot write pictures: " + written.error().message());
    }
    // Errors that the device collected on the way are printed at the end and do not change the
    // exit code.
    for (const auto& error : device->take_errors()) fmt::print(stderr, "GPU: {}\n", error.text);
}
