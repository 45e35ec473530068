/*
 * Writes a movie as indented text. The outer function puts the header on one line and hands the
 * tags to append, which writes a line for each, then the actions it carries, and calls itself for
 * the tags of a sprite. The describe functions word a tag on a single line without its actions,
 * and operands does the same for what an action carries. Pieces that may be absent bring their own
 * leading space or comma, so that callers can join them unconditionally.
 */
#include "qv-gfx-formats/listing.hpp"

#include <fmt/format.h>

#include <iterator>

#include "qv-base/debug.hpp"
#include "qv-base/numbers.hpp"

namespace qv_gfx_formats::listing {
namespace {

using qv_base::debug_text;

// A twip is a twentieth of a pixel: 2410 twips are 120.5 pixels.
std::string pixels(std::int32_t twips) {
    return qv_base::shortest(twips / 20.0);
}

std::string describe(const Rect& rect) {
    return fmt::format("x {} to {}, y {} to {}", pixels(rect.x_min), pixels(rect.x_max), pixels(rect.y_min),
                       pixels(rect.y_max));
}

std::string describe(const Rgba& colour) {
    // Two digits for each channel with alpha last, so opaque orange (255, 128, 0) is #ff8000ff.
    return fmt::format("#{:02x}{:02x}{:02x}{:02x}", colour.r, colour.g, colour.b, colour.a);
}

std::string describe(const NamedCharacters& names) {
    std::string all;
    // Each pair starts with a space, so callers put none before the list, and an empty list leaves
    // nothing behind.
    for (const auto& [id, name] : names) all += fmt::format(" {}={}", id, debug_text(name));
    return all;
}

// ---- Actions

struct PushedText {
    // An overload for each kind that needs its own spelling. Registers and constants are shown by
    // number, r3 or c2; a constant is not looked up in its pool, as the action alone does not know
    // which pool applies.
    std::string operator()(const std::string& value) const { return debug_text(value); }
    std::string operator()(Null) const { return "null"; }
    std::string operator()(Undefined) const { return "undefined"; }
    std::string operator()(Register value) const { return fmt::format("r{}", value.number); }
    std::string operator()(Constant value) const { return fmt::format("c{}", value.index); }
    // Takes the kinds not named above. Where both fit equally well, an ordinary overload wins over
    // this template, so strings and registers do not end up here.
    std::string operator()(auto value) const { return qv_base::debug(value); }
};

// What follows the mnemonic, beginning with a space. An action whose data is none of these kinds
// gives an empty string, and its line then ends after the mnemonic.
std::string operands(const ActionData& data) {
    std::string all;
    if (const auto* push = data.as<Push>()) {
        for (const PushValue& value : push->values) all += " " + std::visit(PushedText{}, value);
    } else if (const auto* pool = data.as<ConstantPool>()) {
        for (const std::string& constant : pool->constants) all += " " + debug_text(constant);
    } else if (const auto* function = data.as<DefineFunction>()) {
        all = fmt::format(" {}(", function->name);
        // The comma follows each name, the last one too: a function f of a and b with 12 bytes of
        // code reads "f(a,b,) 12 bytes". Without a name, the bracket comes right after the space.
        for (const std::string& name : function->params) all += name + ",";
        all += fmt::format(") {} bytes", function->code_size);
    } else if (const auto* function2 = data.as<DefineFunction2>()) {
        all = fmt::format(" {}(", function2->name);
        // Shows the register beside the name, as in "r1=a,".
        for (const auto& [number, name] : function2->params) all += fmt::format("r{}={},", number, name);
        all += fmt::format(") {} registers, flags {:#x}, {} bytes", function2->register_count, function2->flags,
                           function2->code_size);
    } else if (const auto* request = data.as<GetUrl>()) {
        all = fmt::format(" {} {}", debug_text(request->url), debug_text(request->target));
    } else if (const auto* label = data.as<GotoLabel>()) {
        all = " " + debug_text(label->label);
    } else if (const auto* target = data.as<SetTarget>()) {
        all = " " + debug_text(target->target);
    } else if (const auto* frame = data.as<GotoFrame>()) {
        all = fmt::format(" {}", frame->frame);
    } else if (const auto* store = data.as<StoreRegister>()) {
        all = fmt::format(" r{}", store->number);
    } else if (const auto* jump = data.as<Jump>()) {
        // The sign is written for forward jumps as well, +12 or -7, which marks the number as a
        // distance and not a position.
        all = fmt::format(" {:+}", jump->offset);
    } else if (const auto* branch = data.as<If>()) {
        all = fmt::format(" {:+}", branch->offset);
    }
    return all;
}

// ---- Tags

std::string describe(const Place& place) {
    // The tag can place something new or change what is already at the depth. The parts below are
    // optional in the file, and one that is absent is left out of the line, which is not the same
    // as a zero or an empty name.
    std::string all = fmt::format("{} at depth {}", place.move ? "change" : "place", place.depth);
    if (place.character_id) all += fmt::format(", character {}", *place.character_id);
    if (place.name) all += ", name " + debug_text(*place.name);
    if (place.matrix) {
        const Matrix& matrix = *place.matrix;
        // The translation is in twips and is converted; scale and skew are plain factors and are
        // shown as they are.
        all += fmt::format(", x {} y {}", pixels(matrix.translate_x), pixels(matrix.translate_y));
        if (matrix.scale) all += fmt::format(", scale {} {}", (*matrix.scale)[0], (*matrix.scale)[1]);
        if (matrix.rotate) all += fmt::format(", skew {} {}", (*matrix.rotate)[0], (*matrix.rotate)[1]);
    }
    if (place.color_transform) {
        // Factors and summands are separate optionals, so a transform may show one of them, both
        // or neither.
        if (place.color_transform->mult) all += ", colours * " + qv_base::debug(*place.color_transform->mult);
        if (place.color_transform->add) all += ", colours + " + qv_base::debug(*place.color_transform->add);
    }
    if (place.clip_depth) all += fmt::format(", masks up to depth {}", *place.clip_depth);
    if (place.blend_mode) all += fmt::format(", blend mode {}", *place.blend_mode);
    for (const Filter& filter : place.filters) all += fmt::format(", filter {}", filter.kind);
    return all;
}

std::string describe(const EditText& field) {
    std::string all = fmt::format("text field {}: {}", field.id, describe(field.bounds));
    if (field.font_id) all += fmt::format(", font {}", *field.font_id);
    // The height is in twips like the bounds, so 240 reads as 12.
    if (field.font_height) all += fmt::format(", height {}", pixels(*field.font_height));
    if (field.color) all += ", " + describe(*field.color);
    if (field.layout) all += fmt::format(", align {}", field.layout->align);
    if (!field.variable_name.empty()) all += ", variable " + debug_text(field.variable_name);
    if (field.initial_text) all += ", text " + debug_text(*field.initial_text);
    return all;
}

std::string describe(const Tag& tag) {
    // The kinds are tried in turn and the first match returns. Tags with scripts or tags of their
    // own get a summary here; append writes the contents below it.
    if (tag.as<End>()) return "end";
    if (tag.as<ShowFrame>()) return "show frame";
    if (const auto* place = tag.as<Place>()) return describe(*place);
    if (const auto* field = tag.as<EditText>()) return describe(*field);
    if (const auto* shape = tag.as<Shape>())
        return fmt::format("shape {}: {}, {} fills, {} lines, {} records", shape->id, describe(shape->bounds),
                           shape->styles.fills.size(), shape->styles.lines.size(), shape->records.size());
    if (const auto* sprite = tag.as<Sprite>())
        return fmt::format("sprite {}: {} frames", sprite->id, sprite->frame_count);
    if (const auto* remove = tag.as<RemoveObject2>()) return fmt::format("remove depth {}", remove->depth);
    if (const auto* label = tag.as<FrameLabel>()) return "label " + debug_text(label->name);
    if (tag.as<DoAction>()) return "actions of this frame";
    if (const auto* init = tag.as<DoInitAction>()) return fmt::format("first actions of sprite {}", init->sprite_id);
    // No space after the word, as the list of names begins with one.
    if (const auto* names = tag.as<ExportAssets>()) return "exports" + describe(names->names);
    if (const auto* names = tag.as<ImportAssets2>())
        return fmt::format("imports from {}:{}", debug_text(names->url), describe(names->names));
    if (const auto* font = tag.as<Font3>())
        return fmt::format("font {}: {}, {} glyphs", font->id, debug_text(font->name), font->glyphs.size());
    if (const auto* image = tag.as<DefineExternalImage>())
        return fmt::format("image {}: {} x {}, name {}, file {}", image->character_id, image->target_width,
                           image->target_height, debug_text(image->export_name), debug_text(image->file_name));
    if (const auto* button = tag.as<DefineButton2>())
        return fmt::format("button {}: {} records, {} actions", button->id, button->records.size(),
                           button->actions.size());
    if (const auto* morph = tag.as<MorphShape>()) return fmt::format("morphing shape {}", morph->id);
    if (const auto* background = tag.as<SetBackgroundColor>()) return "background " + describe(background->color);
    if (const auto* info = tag.as<ExporterInfo>())
        return fmt::format("exported from {}, version {}", debug_text(info->swf_name), info->version);
    if (const auto* metadata = tag.as<Metadata>()) return "metadata " + debug_text(metadata->text);
    if (const auto* attributes = tag.as<FileAttributes>()) return fmt::format("attributes {:#x}", attributes->flags);
    if (const auto* settings = tag.as<CSMTextSettings>()) return fmt::format("text settings of {}", settings->text_id);
    if (tag.as<StartSound>()) return "start sound";
    if (tag.as<SoundStreamHead2>()) return "sound stream";
    // Reached when all tests above have failed, and dereferenced without a check. A new kind of
    // tag therefore needs its own line above, or this pointer would be null.
    const auto& unknown = *tag.as<Unknown>();
    return fmt::format("tag {}: {} bytes", unknown.code, unknown.bytes.size());
}

void append(std::string& out, const std::vector<Action>& actions, const std::string& indent) {
    // Offsets have at least four hexadecimal digits, so 26 appears as 001a and lines stay in
    // column. The four extra spaces set actions apart from the tags at the same indent.
    for (const Action& action : actions)
        fmt::format_to(std::back_inserter(out), "{}    {:04x} {}\n", indent, action.offset, listing::text(action));
}

void append(std::string& out, const std::vector<Tag>& tags, const std::string& indent) {
    for (const Tag& tag : tags) {
        out += indent + describe(tag) + "\n";
        // Two spaces further in for each level of sprites. Inside a sprite at the outermost level
        // tags are indented by 2 and their actions by 6. The recursion goes as deep as sprites are
        // nested.
        if (const auto* sprite = tag.as<Sprite>()) append(out, sprite->tags, indent + "  ");
        if (const auto* frame = tag.as<DoAction>()) append(out, frame->actions, indent);
        if (const auto* init = tag.as<DoInitAction>()) append(out, init->actions, indent);
        if (const auto* place = tag.as<Place>())
            for (const ClipAction& event : place->clip_actions) {
                // One placement can carry several handlers, so each gets a heading with its event
                // bits before its actions.
                out += fmt::format("{}  on events {:#x}\n", indent, event.event_flags);
                append(out, event.actions, indent);
            }
        if (const auto* button = tag.as<DefineButton2>())
            for (const ButtonCondAction& event : button->actions) {
                out += fmt::format("{}  on conditions {:#x}\n", indent, event.conditions);
                append(out, event.actions, indent);
            }
    }
}

}  // namespace

std::string text(const Action& action) {
    // No separator here: operands brings its own space, and without operands none trails.
    return std::string(action.mnemonic()) + operands(action.data);
}

std::string text(const GfxFile& file) {
    std::string out = fmt::format("version {}, {}, {} frames a second, {} frames\n", file.version,
                                  describe(file.frame_size), file.frame_rate, file.frame_count);
    append(out, file.tags, "");
    return out;
}

}  // namespace qv_gfx_formats::listing
