/*
 * Builds what the machine plays from the parsed tags of a movie. One walk over the file collects
 * characters, their bounds and the code to run first; the main timeline and the names of images
 * are then taken from the top-level tags. Sprites and the movie itself share one way of sorting
 * tags into frames. The helpers at the end turn stored matrices and colours into the units that
 * scripts see: pixels, percent and degrees.
 */
#include "qv-gfx-vm/def.hpp"

#include <algorithm>
#include <cmath>

#include "qv-base/text.hpp"

namespace qv_gfx_vm {

namespace formats = qv_gfx_formats;

std::shared_ptr<const Timeline> Timeline::build(std::span<const formats::Tag> tags, Names& names) {
    auto timeline = std::make_shared<Timeline>();
    // Gathers the steps of the frame being built, in tag order, until a ShowFrame closes it. A
    // label met meanwhile belongs to this frame, whose number is one more than the count of closed
    // ones.
    std::vector<Op> pending;
    for (const formats::Tag& tag : tags) {
        if (tag.as<formats::ShowFrame>())
            timeline->frames.push_back(std::exchange(pending, {}));
        else if (tag.as<formats::Place>())
            pending.emplace_back(PlaceOp{tag.share<formats::Place>()});
        else if (const auto* remove = tag.as<formats::RemoveObject2>())
            pending.emplace_back(RemoveOp{remove->depth});
        else if (const auto* script = tag.as<formats::DoAction>())
            pending.emplace_back(ScriptOp{std::make_shared<const Code>(script->actions, names)});
        else if (const auto* label = tag.as<formats::FrameLabel>())
            timeline->labels.emplace_back(label->name, timeline->frame_count() + 1);
    }
    // Steps behind the last ShowFrame make a frame of their own, so Place, ShowFrame, DoAction
    // gives two. Without any tags there is still one empty frame, which keeps frame 1 valid.
    if (!pending.empty() || timeline->frames.empty()) timeline->frames.push_back(std::move(pending));
    return timeline;
}

std::optional<std::uint32_t> Timeline::label(std::string_view name) const {
    const auto found = std::ranges::find_if(
        labels, [&](const auto& label) { return qv_base::equal_ignoring_case(label.first, name); });
    return found == labels.end() ? std::nullopt : std::optional(found->second);
}

namespace {

// Stored lengths are twentieths of a pixel: 30 becomes 1.5.
Bounds pixels(const formats::Rect& rect) {
    return {rect.x_min / 20.0, rect.y_min / 20.0, rect.x_max / 20.0, rect.y_max / 20.0};
}

}  // namespace

MovieDef::MovieDef(const formats::GfxFile& file, Names& names) : frame_rate(file.frame_rate) {
    // If an id is defined twice, the later definition replaces the earlier one.
    file.walk([&](const formats::Tag& tag) {
        if (const auto* shape = tag.as<formats::Shape>()) {
            characters.insert_or_assign(shape->id, ShapeChar{});
            bounds.insert_or_assign(shape->id, pixels(shape->bounds));
        } else if (const auto* morph = tag.as<formats::MorphShape>()) {
            characters.insert_or_assign(morph->id, ShapeChar{});
        } else if (const auto* button = tag.as<formats::DefineButton2>()) {
            characters.insert_or_assign(button->id, ShapeChar{});
        } else if (const auto* field = tag.as<formats::EditText>()) {
            characters.insert_or_assign(field->id, TextChar{tag.share<formats::EditText>()});
            bounds.insert_or_assign(field->id, pixels(field->bounds));
        } else if (const auto* sprite = tag.as<formats::Sprite>()) {
            characters.insert_or_assign(sprite->id, SpriteChar{Timeline::build(sprite->tags, names)});
        } else if (const auto* init = tag.as<formats::DoInitAction>()) {
            // Timeline::build() passes these tags over, so this code belongs to no frame.
            init_code.push_back(std::make_shared<const Code>(init->actions, names));
        }
    });
    timeline = Timeline::build(file.tags, names);

    // An image can be asked for by the name in its own tag, and by that under which it is exported.
    std::unordered_map<std::uint16_t, std::pair<std::uint16_t, std::uint16_t>> images;
    // Images get a pass of their own, so that an export finds its image even if it stands before
    // it in the file.
    for (const formats::Tag& tag : file.tags)
        if (const auto* image = tag.as<formats::DefineExternalImage>()) {
            images.insert_or_assign(image->character_id, std::pair(image->target_width, image->target_height));
            image_sizes.insert_or_assign(image->export_name, std::pair(image->target_width, image->target_height));
        }
    for (const formats::Tag& tag : file.tags)
        if (const auto* exported = tag.as<formats::ExportAssets>())
            for (const auto& [id, name] : exported->names) {
                exports.insert_or_assign(name, id);
                if (const auto image = images.find(id); image != images.end())
                    image_sizes.insert_or_assign(name, image->second);
            }
}

namespace def {

// The x axis is (a, b): its length is the scale and its angle the rotation. With a = 0, b = 2, c =
// -2 and d = 0 both scales are 200 and the rotation is 90. Lengths have no sign and the y axis
// gives no angle, so skew is lost, and a mirrored d = -1 reads as 100.
Decomposed decompose(const formats::Matrix& matrix) {
    const auto [a, d] = matrix.scale.value_or(std::array{1.0F, 1.0F});
    const auto [b, c] = matrix.rotate.value_or(std::array{0.0F, 0.0F});
    constexpr double degrees = 57.29577951308232;  // in a radian
    return {.x = matrix.translate_x / 20.0,
            .y = matrix.translate_y / 20.0,
            .x_scale = std::hypot(double{a}, double{b}) * 100,
            .y_scale = std::hypot(double{d}, double{c}) * 100,
            .rotation = std::atan2(double{b}, double{a}) * degrees};
}

// Multipliers are in 256ths: 128 gives 50 percent, and 512 gives 200, as nothing is clamped. What
// the transform adds to alpha is left out.
double alpha_percent(const formats::ColorTransform& transform) {
    return transform.mult ? (*transform.mult)[3] * 0.00390625 * 100 : 100;
}

}  // namespace def
}  // namespace qv_gfx_vm
