#include "qv-native/game.hpp"

#include <utility>

#include "qv-native/game_files.hpp"
#include "qv-system/system.hpp"
#include "qv-visual/progress.hpp"

namespace qv_native {

std::expected<std::unique_ptr<Game>, std::string> load_game(const sandbox::Args& args, const qv_sandbox::Options& race,
                                                            const qv_render::Renderer& renderer) {
    if (args.powerplay || sandbox::rest_filter(race.level, qv_system::environment("QV_REST"))) {
        return std::unexpected("power plays cannot be shown yet");
    }
    const auto folder = sandbox::game_folder(args);
    if (!folder) return std::unexpected(folder.error());
    auto files = qv_sandbox::Files::open(*folder, race.level);
    if (!files) return std::unexpected(files.error());

    qv_visual::progress::say("race: ground, cars and drivers");
    auto session = qv_sandbox::Session::create(files->archives(), race);
    if (!session) return std::unexpected(session.error());

    const qv_visual::Output output{.format = renderer.format(),
                                   .width = renderer.width(),
                                   .height = renderer.height(),
                                   .caps = renderer.caps()};
    return std::make_unique<Game>(renderer.device(), output, race, std::move(*files), std::move(*session),
                                  args.view.value_or(0));
}

Game::Game(const qv_gpu::Device& device, const qv_visual::Output& output, const qv_sandbox::Options& race,
           qv_sandbox::Files files, qv_sandbox::Session loaded, std::uint32_t view)
    : device_(device),
      files_(std::move(files)),
      session(std::move(loaded)),
      visual_(device, output, files_.archives(), race, session.frame(1).placement.cars.size()),
      letterbox_(device, output.format),
      width_(output.width),
      height_(output.height),
      view_(view) {}

void Game::tick(const qv_sandbox::CarControls& controls, const qv_sandbox::Buttons& buttons) {
    session.tick_with(controls, buttons);
    session.sim.sounds.clear();  // nobody plays them yet
}

void Game::draw(const qv_gpu::TextureView& output, float alpha) {
    visual_.render(output, session.frame(alpha), {}, view_);
    if (const auto& intro = session.intro()) {
        qv_gpu::CommandEncoder encoder = device_.create_encoder("letterbox");
        letterbox_.draw(encoder, output, width_, height_, intro->letterbox());
        device_.submit(std::move(encoder));
    }
}

void Game::resize(std::uint32_t width, std::uint32_t height) {
    width_ = width;
    height_ = height;
    visual_.resize(width, height);
}

}  // namespace qv_native
