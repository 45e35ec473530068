/*
 * Turns a pass key back into its name by hashing known names until one gives the same key.
 */
#include "qv-materials/passes.hpp"

namespace qv_materials::passes {

// A hash cannot be undone, so only names in this list can be found; any other key gives nothing.
// The list has to hold the exact spelling, as the key is computed from it.
std::optional<std::string_view> pass_name(std::uint32_t key) {
    constexpr std::string_view names[] = {"opaque",
                                          "alphatest",
                                          "shadow_opaque",
                                          "shadow_alphatest",
                                          "corona",
                                          "decal_alphablend",
                                          "pre_zed",
                                          "opaque_far",
                                          "opaquebackdrop",
                                          "unlit",
                                          "decal_alphatest",
                                          "alpha",
                                          "default",
                                          "posh_alpha",
                                          "alphatest_reflection",
                                          "opaque_reflection",
                                          "skydome",
                                          "qv_water",
                                          "alpha_motion",
                                          "lightprepass",
                                          "decal_add",
                                          "decal_mul",
                                          "shadow_opaque_unoptimised",
                                          "shadow_alphatest_unoptimised"};
    for (const std::string_view name : names) {
        // With equal keys the earlier name would win. The view that is returned points to a string
        // literal, so it stays valid after the call although the array is local.
        if (pass_key(name) == key) return name;
    }
    return std::nullopt;
}

}  // namespace qv_materials::passes
