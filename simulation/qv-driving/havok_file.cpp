/*
 * Opens a Havok packfile together with the reflection data that decodes its objects, and takes
 * plain numbers out of decoded values.
 */
#include "qv-driving/havok_file.hpp"

#include <cmath>

namespace qv_driving {

std::expected<HavokFile, std::string> HavokFile::open(std::span<const std::uint8_t> bytes) {
    auto pack = hkx::Packfile::parse(bytes);
    if (!pack) return std::unexpected("not a Havok packfile");
    auto reflection = hkx::reflect::Reflection::from_packfile(*pack);
    if (!reflection || reflection->classes.empty()) return std::unexpected("no reflection data");
    // Made while `pack` is still whole, since the next line moves it into the result.
    const hkx::reflect::MemoryLimit limit(*pack);
    return HavokFile{std::move(*pack), std::move(*reflection), limit};
}

std::optional<hkx::reflect::Value> HavokFile::follow(std::optional<hkx::Place> pointer, std::string_view class_name) {
    if (!pointer) return std::nullopt;
    auto value = reflection.decode_object(pack, *pointer, class_name, limit);
    if (!value) return std::nullopt;
    return std::move(*value);
}

SurfaceNumbers surface_of(const hkx::reflect::Value& rigid_body) {
    const auto number = [&](std::string_view name) {
        // A missing, infinite or not-a-number value becomes 0, so a bad surface does not stop the
        // reading. finite_vector() is stricter and gives nothing.
        const float value = rigid_body.real("material", name).value_or(0);
        return std::isfinite(value) ? value : 0;
    };
    return {number("friction"), number("restitution")};
}

std::optional<qv_math::V3> finite_vector(std::span<const float> numbers) {
    // Further numbers, such as the fourth of a vector4, are neither used nor checked.
    if (numbers.size() < 3) return std::nullopt;
    const qv_math::V3 v{numbers[0], numbers[1], numbers[2]};
    if (!std::isfinite(v.x) || !std::isfinite(v.y) || !std::isfinite(v.z)) return std::nullopt;
    return v;
}

}  // namespace qv_driving
