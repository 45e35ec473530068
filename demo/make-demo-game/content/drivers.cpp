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
};
constexpr Difficulty difficulties[] = {
    {"001default", {60, -20}, {30, -60}}, {"002hardestppsc", {80, 0}, {60, -20}}, {"003hardest", {80, 0}, {90, 10}},
    {"champ", {100, 20}, {120, 20}},      {"elimination", {60, 0}, {60, 0}},
};

Bytes difficulty_text(const Difficulty& difficulty) {
    constexpr int opponents = 8;
    // Weak drivers must be slow: they take bends at speeds that only a good driver would hold.
    const ParameterCurve speed_by_skill = {"Abscissa", "Ordinate", {0.5, 0.6, 0.73, 0.86, 0.95}, 1, 1};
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
    return params::write("/QVAI/PerCarInfo", {speeds(first_car, 45, 50, 55), speeds(second_car, 47, 53, 58)});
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
