#include "writers/scenery.hpp"

#include "make-demo-game/content/content.hpp"
#include "make-demo-game/content/materials.hpp"
#include "make-demo-game/content/obstacles.hpp"
#include "make-demo-game/content/track.hpp"
#include "writers/models.hpp"

namespace demo {

namespace {

// A board that turns on the inner side of the start line, far enough from the road.
constexpr const char* sign_folder = "props/";
constexpr const char* sign = "start_sign";

std::vector<ModelPart> sign_model() {
    ModelPart board = part_in("banner");
    board.box({0, 4, 0}, {2, 1, 0.1f});
    return {board};
}

}  // namespace

void add_scenery(Game& game) {
    const std::string level = first_level;
    auto& archive = game.archives[level_archive(level)];
    archive.push_back({"subtracks/a/tl.xml", instances({{"ramp", ramp.corner}, {"wall", wall.center}})});
    archive.push_back(
        {"moving_assets.xml", moving_assets({{sign_folder, sign, near_start(15, road_width / 2 + 16), 0.5f}})});
    archive.push_back({sign_folder + std::string(sign) + ".model", models::write(sign_model())});
}

}  // namespace demo
