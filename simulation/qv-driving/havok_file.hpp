#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "hkx/reflect.hpp"
#include "qv-math/math.hpp"

namespace qv_driving {

// One of a level's Havok files, opened: its objects, and the classes by which they are decoded. It reads the caller's
// bytes where they lie.
struct HavokFile {
    hkx::Packfile pack;
    hkx::reflect::Reflection reflection;
    hkx::reflect::MemoryLimit limit;  // for all objects together: any number of them may share one large array

    static std::expected<HavokFile, std::string> open(std::span<const std::uint8_t> bytes);

    // Nothing for a null pointer and for what is no such object.
    std::optional<hkx::reflect::Value> follow(std::optional<hkx::Place> pointer, std::string_view class_name);
};

// How the surface of a "hkpRigidBody" rubs and bounces.
struct SurfaceNumbers {
    float friction = 0;
    float restitution = 0;
};
SurfaceNumbers surface_of(const hkx::reflect::Value& rigid_body);

// The first three numbers. Nothing when there are fewer, or when one of them is infinite or not a number.
std::optional<qv_math::V3> finite_vector(std::span<const float> numbers);

}  // namespace qv_driving
