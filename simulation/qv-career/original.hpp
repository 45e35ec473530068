#pragma once

#include <cstdint>
#include <expected>
#include <span>
#include <string>
#include <vector>

#include "qv-career/bin.hpp"
#include "qv-career/data.hpp"
#include "qv-career/profile.hpp"

// Progress that was made in the game itself: its save file becomes a profile. The save is never changed.
namespace qv_career::original {

// The save knows tracks, modes and cars by checksums only; these are the names to try.
struct Names {
    std::vector<std::string> tracks;      // with their subtrack: "damA"
    std::vector<std::string> game_modes;  // by all names that they have
    std::vector<std::string> vehicles;

    static Names from_catalog(const data::Catalog& catalog, std::vector<std::string> car_ids);
};

struct Imported {
    profile::Profile profile;
    std::vector<std::string> messages;  // what was left out, and why
};

std::expected<Imported, bin::Error> import_(std::span<const std::uint8_t> save_file, const Names& names);

}  // namespace qv_career::original
