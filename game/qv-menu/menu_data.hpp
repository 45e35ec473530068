#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "qv-assets/ark.hpp"
#include "qv-career/career.hpp"
#include "qv-frontend/menu.hpp"
#include "qv-settings/storage.hpp"

// What the menus are about: the tracks and cars of this copy of the game, and the player's career.
namespace qv_menu {

qv_frontend::MenuData menu_data(const qv_assets::ark::ArkSource& resident);

// The cars of a vehicle database, in the order in which the menus show them.
std::vector<std::string> vehicle_ids(std::string_view vehicle_database);

struct LoadedCareer {
    qv_career::career::Career career;
    std::vector<std::string> notes;  // what the player should be told
};

// The career whose profile is stored, else one that begins with `save`, a save of the game itself, else a new one. It
// is stored at once. Nothing that could not be read is lost: the storage keeps a copy. The error is for people.
std::expected<LoadedCareer, std::string> load_career(const qv_assets::ark::ArkSource& resident,
                                                     qv_settings::Storage& profile,
                                                     std::optional<std::span<const std::uint8_t>> save = {});

}  // namespace qv_menu
