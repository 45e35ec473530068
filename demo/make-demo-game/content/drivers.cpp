#include "make-demo-game/content/content.hpp"
#include "writers/params.hpp"

namespace demo {

namespace {

// How far ahead of the player the opponents want to be, in metres: the one on the first place of the grid and the one
// on the last place, at the start and at the end of the race.
struct Gaps {
    double first, last;
};
struct Difficulty {
    const char* name;
    Gaps at_start, at_end;
    std::vector<double> speed;  // of what the car can do, at even steps of the driver's skill
};
// A driver who gets too far ahead of the player falls back to a skill of about 0.75: whoever is faster than that wins.
const Difficulty difficulties[] = {
    {"001default", {60, -20}, {-10, -80}, {0.5, 0.5, 0.55, 0.62, 0.85}},
    {"002hardestppsc", {80, 0}, {0, -60}, {0.55, 0.56, 0.61, 0.71, 0.9}},
    {"003hardest", {80, 0}, {0, -60}, {0.6, 0.62, 0.68, 0.79, 0.94}},
    {"champ", {100, 20}, {10, -40}, {0.65, 0.68, 0.76, 0.87, 0.98}},
    {"elimination", {60, 0}, {20, -40}, {0.55, 0.58, 0.65, 0.75, 0.92}},
};

Bytes difficulty_text(const Difficulty& difficulty) {
    constexpr int opponents = 8;
    const ParameterCurve speed_by_skill = {"Abscissa", "Ordinate", difficulty.speed, 1, 1};
    // The racing line comes near to the edge of the road in bends, and drivers who stray far from it would leave the
    // road.
    const std::string distance_to_line =
        "Max distance (expressed in percentage of the width of the track) to the racing line for skill ";
    std::vector<ParameterEntry> entries = {
        {"Speed multiplier", speed_by_skill}, {distance_to_line + "0", 0.4}, {distance_to_line + "1", 0.0}};
    for (int i = 0; i < opponents; ++i) {
        const auto gap = [&](const Gaps& gaps) { return gaps.first + (gaps.last - gaps.first) * i / (opponents - 1); };
        const std::string player = "Player " + std::to_string(i) + " ";
        entries.push_back({player + "Initial Distance", gap(difficulty.at_start)});
        entries.push_back({player + "Final Distance", gap(difficulty.at_end)});
    }
    return params::write("/QVAI/DifficultySetting", {{"", entries}});
}

// Speeds in mph at which the cars take bends.
Bytes car_text() {
    const auto speeds = [](const char* car, int tight, int middle, int wide) -> ParameterGroup {
        return {std::string(car) + "/Driving",
                {{"Max Speed for Turn Radius of 20 meters", tight},
                 {"Max Speed for Turn Radius of 40 meters", middle},
                 {"Max Speed for Turn Radius of 60 meters", wide}}};
    };
    return params::write("/QVAI/PerCarInfo", {speeds(first_car, 48, 62, 75), speeds(second_car, 50, 64, 77)});
}

}  // namespace

void add_drivers(Game& game) {
    auto& resident = game.archives[resident_archive];
    for (const Difficulty& difficulty : difficulties) {
        const std::string path = "gamelogic/difficultymodifiers/" + std::string(difficulty.name) + ".params";
        resident.push_back({path, difficulty_text(difficulty)});
    }
    resident.push_back({"qvai/percarinfo.params", car_text()});
}

}  // namespace demo
