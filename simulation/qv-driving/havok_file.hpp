#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "hkx/reflect.hpp"
#include "qv-physics/math.hpp"

namespace qv_driving {

// One of a level's Havok files, opened: its objects, and the classes by which they are decoded. It reads the caller's
// bytes where they lie.
struct HavokFile {
    hkx::Packfile pack;
    hkx::reflect::Reflection reflection;

    static std::expected<HavokFile, std::string> open(std::span<const std::uint8_t> bytes);

    // Nothing for a null pointer and for what is no such object.
    std::optional<hkx::reflect::Value> follow(std::optional<hkx::Place> pointer, std::string_view class_name) const;

    // By the class that the file itself names there; empty when no object starts at the place.
    std::string_view class_at(hkx::Place place) const;
};

// How the surface of a "hkpRigidBody" rubs and bounces.
struct SurfaceNumbers {
    float friction = 0;
    float restitution = 0;
};
SurfaceNumbers surface_of(const hkx::reflect::Value& rigid_body);

// The first three numbers. Nothing when there are fewer, or when one of them is infinite or not a number.
std::optional<qv_physics::V3> finite_vector(std::span<const float> numbers);

}  // namespace qv_driving
