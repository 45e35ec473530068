#pragma once

#include <chrono>
#include <cstdint>
#include <deque>
#include <expected>
#include <filesystem>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "qv-menu/menu_layer.hpp"
#include "qv-native/args.hpp"
#include "qv-native/input_routing.hpp"
#include "qv-render/renderer.hpp"
#include "qv-sandbox/game_files.hpp"

namespace qv_race_sound {
class NativeAudio;
}

namespace qv_native {

// The menus that are played in the window, with the player's own settings and career: all that is seen of them, and
// their sound.
class Menus final : public MenuInput {
public:
    // What the program has found out by the time that they open.
    struct Surroundings {
        qv_settings::Settings settings;
        qv_settings::Env env;
        bool slow_graphics = false;  // the graphics card is a program
    };
    // Finds the game's files and the player's. The error is for people. The renderer must outlive the menus.
    static std::expected<std::unique_ptr<Menus>, std::string> open(const sandbox::Args& args,
                                                                   const qv_render::Renderer& renderer,
                                                                   Surroundings surroundings);
    ~Menus() override;

    void key(qv_settings::Key key) override { menu().key(key); }
    void start() override;
    void raw(const qv_settings::RawEvent& event) override { menu().raw(event); }
    bool is_capturing() const override { return layer_.menu.is_capturing(); }
    void set_pads(const std::vector<qv_settings::PadInfo>& pads) override;
    const qv_settings::Settings& settings() const override { return layer_.menu.settings(); }

    void update(std::uint32_t ticks);
    void draw(const qv_gpu::TextureView& target, std::uint32_t width, std::uint32_t height);

    // While a race runs it is the race that is heard. Without a sound card the menus stay silent.
    void open_sound();
    void close_sound();

    // What became of the race that the player chose: it could not be loaded, or it is over. Then the career remembers
    // it, and its results are there when the menus come back.
    void race_failed(const std::string& error);
    void finish_race(const qv_career::finish::Race& race, const qv_career::career::Outcome& outcome);

    qv_frontend::Menu& menu() { return layer_.menu; }
    const qv_sandbox::FileArk& resident() const { return *resident_; }

private:
    struct Files {
        std::filesystem::path folder;
        std::unique_ptr<const qv_sandbox::FileArk> resident;
    };
    Menus(const sandbox::Args& args, Files files, qv_menu::MenuLayer layer, qv_settings::Env env);

    std::expected<void, std::string> open_career();
    // On the console, behind its subject, and in the main menu as soon as that is there.
    void tell(const std::string& notice, const std::string& subject = "");
    void press_scripted_key(std::uint32_t ticks);

    std::filesystem::path game_folder_;
    std::unique_ptr<const qv_sandbox::FileArk> resident_;
    qv_menu::MenuLayer layer_;
    qv_settings::Env env_;
    bool limits_sound_;
    std::unique_ptr<qv_race_sound::NativeAudio> audio_;  // null: no sound
    std::deque<qv_settings::Key> script_;                // keys that are pressed one after another
    std::uint64_t ticks_ = 0;
    std::string news_;  // to be read in the main menu
    std::chrono::steady_clock::time_point drawn_at_ = std::chrono::steady_clock::now();
};

}  // namespace qv_native
