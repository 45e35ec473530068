/*
 * Gathers the settings of post-processing from a level's table and from a database of states, and
 * mixes them into the parameters that the renderer takes. The constructor does the reading once: a
 * row of `settings` says where a number lies, and its place in the table is its index in the
 * arrays of the level and of the states. `blend` then starts from the level's numbers, lays the
 * active states over them in the order given, fills gaps with defaults and hands the finished
 * array to `params_from`. A needed number that is still missing at the end means that there is no
 * result.
 */
#include "qv-world/post_looks.hpp"

#include <algorithm>
#include <cmath>

namespace qv_world {
namespace {

enum class Kind { Mixed, Counted };  // states mix numbers with their weight; a count is taken as it is

// `block` is the last part of the path to the number, `key` its name there. `group` takes no part
// in the path: it decides whether a state's number counts, by `overwrites` and by the skipped
// texts.
struct Setting {
    std::string_view block, group, key;
    std::optional<float> otherwise = {};  // none: it is needed
    Kind kind = Kind::Mixed;
};

constexpr std::string_view tone = "Tone Mapping Configuration", colour_cube = "Color Cube Configuration",
                           gradient = "Gradient Configuration", vignette = "Vignette Configuration",
                           bloom = "Bloom Configuration";

// Stands for the rows of `settings` by position, and for the places in the value arrays. A new
// entry needs its row at the same position.
enum Index : std::size_t {
    ExposureKey,
    ExposureScale,
    ExposureSpeed,
    MinLuminance,
    MaxLuminance,
    White,
    Toe,
    Shoulder,
    LuminanceBlurs,
    CubeAmount,
    CubeBlend,
    GradientRed,
    GradientGreen,
    GradientBlue,
    GradientAlpha,
    GradientHeight,
    GradientPower,
    VignetteRed,
    VignetteGreen,
    VignetteBlue,
    VignetteU,
    VignetteV,
    VignetteInner,
    VignetteOuter,
    BloomScale,
    BloomThreshold,
    BloomRed,
    BloomGreen,
    BloomBlue,
    BloomCurve,
    BloomBlurs,
    BloomBlurAmount,
    Count
};

// Must keep the order of `Index`. Rows without a default are needed from the level or a state; the
// gradient and vignette default to 0, so a level may leave them out.
constexpr Setting settings[] = {
    {"QVToneMapper", tone, "c; Exposure Key"},
    {"QVToneMapper", tone, "e; Exposure Scale"},
    {"QVToneMapper", tone, "d; Exposure Speed"},
    {"QVToneMapper", tone, "f; Min Average Luminance"},
    {"QVToneMapper", tone, "g; Max Average Luminance"},
    {"QVToneMapper", tone, "b; White Luminance"},
    {"QVToneMapper", tone, "j; Filmic Toe", 1},
    {"QVToneMapper", tone, "k; Filmic Shoulder", 1},
    {"QVToneMapper", tone, "h; Average Luminance Blur Passes", 4, Kind::Counted},
    {"ColorCube", colour_cube, "c; Color Cube Input Blending", 1},
    {"ColorCube", colour_cube, "b; Color Cube Blending", 0},
    {"Gradient", gradient, "f; Gradient Colour_r", 0},
    {"Gradient", gradient, "f; Gradient Colour_g", 0},
    {"Gradient", gradient, "f; Gradient Colour_b", 0},
    {"Gradient", gradient, "a; Gradient Alpha", 0},
    {"Gradient", gradient, "a; Gradient Height", 0},
    {"Gradient", gradient, "a; Gradient Power", 0},
    {"Vignette", vignette, "f; Vignette Colour_r", 0},
    {"Vignette", vignette, "f; Vignette Colour_g", 0},
    {"Vignette", vignette, "f; Vignette Colour_b", 0},
    {"Vignette", vignette, "a; Vignette U Scale", 0},
    {"Vignette", vignette, "a; Vignette V Scale", 0},
    {"Vignette", vignette, "a; Vignette Inner Distance", 0},
    {"Vignette", vignette, "a; Vignette Outer Distance", 0},
    {"QVBloom", bloom, "g; Exposure Scale", 1},
    {"QVBloom", bloom, "b; Threshold"},
    {"QVBloom", bloom, "c; Tone_r"},
    {"QVBloom", bloom, "c; Tone_g"},
    {"QVBloom", bloom, "c; Tone_b"},
    {"QVBloom", bloom, "f; Curve"},
    {"QVBloom", bloom, "d; Blur Passes", {}, Kind::Counted},
    {"QVBloom", bloom, "e; Blur Amount"},
};
// Finds a missing or surplus row, but not two rows that have changed places.
static_assert(std::size(settings) == Count);

qv_render::PostParams params_from(const std::array<float, Count>& v) {
    // With these numbers the origin is 0.0625 and the scale 0.875, which together end at 0.9375.
    // The offsets of 0.03125 are half the margin.
    constexpr float near_texel = 1.0f / 32, margin = 1.0f / 16;  // of the picture
    // Where the outer distance is the smaller one, a vignette colours the middle of the picture. Shaders divide by the
    // difference.
    const bool has_ring = v[VignetteOuter] != v[VignetteInner];
    // Used only when both distances are equal, as when both are left at 0: the outer one then
    // becomes 0.0001. An outer distance below the inner one stays as it is.
    constexpr float thinnest_ring = 0.0001f;
    // The reciprocal of w^t / (w^t + s) for white w, toe t and shoulder s. With w = 4, t = 1 and s
    // = 1 it is 5 / 4 = 1.25. White luminance reaches the parameters through this number alone;
    // the field `white` gets the toe.
    const float filmic_white = (std::pow(v[White], v[Toe]) + v[Shoulder]) / std::pow(v[White], v[Toe]);
    return {
        .log_luminance = {.offsets = {{{-near_texel, -near_texel},
                                       {near_texel, -near_texel},
                                       {-near_texel, near_texel},
                                       {near_texel, near_texel}}},
                          .origin = {margin, margin},
                          .scale = {1 - 2 * margin, 1 - 2 * margin},
                          .minimum = v[MinLuminance],
                          .maximum = v[MaxLuminance]},
        .luminance_blurs = tuning::repetitions(v[LuminanceBlurs]),
        .adaptation = {.rate = std::clamp(v[ExposureSpeed], 0.0f, 1.0f),  // beyond that the picture would flicker
                       .pull = v[ExposureScale],
                       .scale = 1,
                       .offset = 0},
        .bright = {.exposure = {v[ExposureKey], v[BloomScale]},
                   .threshold = v[BloomThreshold],
                   .tint = {v[BloomRed], v[BloomGreen], v[BloomBlue]}},
        .bloom_blurs = tuning::repetitions(v[BloomBlurs]),
        .bloom_sigma = v[BloomBlurAmount],
        .tone = {.filmic = true,
                 .white = v[Toe],
                 .filmic_denominator = v[Shoulder],
                 .filmic_scale = filmic_white,
                 .bloom_power = std::max(v[BloomCurve], 1.0f),
                 .exposure = {v[ExposureKey], v[ExposureScale]}},
        .grade = qv_render::Grade{.cube_amount = v[CubeAmount],
                                  .cube_blend = v[CubeBlend],
                                  .tint = {v[GradientRed], v[GradientGreen], v[GradientBlue]},
                                  .tint_amount = v[GradientAlpha],
                                  .gradient_extent = v[GradientHeight],
                                  .gradient_power = v[GradientPower],
                                  .vignette_colour = {v[VignetteRed], v[VignetteGreen], v[VignetteBlue]},
                                  .vignette_scale = {v[VignetteU], v[VignetteV]},
                                  .vignette_inner = v[VignetteInner],
                                  .vignette_outer = has_ring ? v[VignetteOuter] : v[VignetteInner] + thinnest_ring}};
}

}  // namespace

bool PostLooks::overwrites(const tuning::Table& database, std::string_view root, std::string_view state,
                           std::string_view group) {
    // The switch is an entry directly under the state, not in its block. Only the end of its name
    // is compared, so other text may stand in front, and it must be a bool that is true.
    return std::ranges::any_of(database.entries(std::string(root) + "/" + std::string(state)), [&](const auto& entry) {
        const bool* value = std::get_if<bool>(&entry.value);
        return value && *value && entry.name.ends_with(group);
    });
}

PostLooks::PostLooks(const tuning::Table& base, const tuning::Table* database, std::string_view root,
                     std::span<const std::string_view> states, std::span<const std::string> skipped)
    : states_(states.size()) {
    // The header has to give the size of `Settings` without seeing `Index`, so the two counts are
    // tied together here.
    static_assert(setting_count == Count);
    for (std::size_t i = 0; i < Count; ++i) {
        const auto& [block, group, key, otherwise, kind] = settings[i];
        base_[i] = tuning::number(base, "PostProcess/" + std::string(block), key);
        const bool is_skipped =
            std::ranges::any_of(skipped, [&](const std::string& start) { return group.starts_with(start); });
        // The states' places stay empty for this setting, and `blend` passes over them. The
        // level's own number has been read before this.
        if (!database || is_skipped) continue;
        for (std::size_t state = 0; state < states.size(); ++state) {
            // Numbers of a group that is not switched on are left out even if the database holds
            // them.
            if (!overwrites(*database, root, states[state], group)) continue;
            const std::string place = std::string(root) + "/" + std::string(states[state]) + "/" + std::string(block);
            states_[state][i] = tuning::number(*database, place, key);
        }
    }
}

// The order of `active` matters, as later states mix with the result of earlier ones. From 1, a
// state wanting 3 at weight 0.5 gives 2, and one wanting 4 at 0.5 then gives 3; the other way
// round it is 2.75. The states are used as indices unchecked, so they must lie within the list
// given to the constructor.
std::optional<qv_render::PostParams> PostLooks::blend(std::span<const Active> active) const {
    std::array<float, Count> values;
    for (std::size_t i = 0; i < Count; ++i) {
        std::optional<float> value = base_[i];
        for (const auto& [state, weight] : active) {
            const auto& wanted = states_[state][i];
            // A count is replaced whole at the smallest weight above 0, so weight 0 has to be
            // ruled out here.
            if (!wanted || (settings[i].kind == Kind::Counted && weight <= 0)) continue;
            const bool is_mixed = value && settings[i].kind == Kind::Mixed;
            // Without an earlier number there is nothing to mix with, and the state's number is
            // taken whole whatever its weight.
            value = is_mixed ? *value + weight * (*wanted - *value) : *wanted;
        }
        // Comes after the states, so that they never mix with a default.
        if (!value) value = settings[i].otherwise;
        if (!value) return std::nullopt;
        values[i] = *value;
    }
    return params_from(values);
}

}  // namespace qv_world
