/*
 * Turns the characters of a parsed movie file into parts that can be painted. The constructor
 * fills tables of shapes, text fields and fonts by character id. parts() looks up what a node
 * refers to, flattens its outlines through the node's matrix and gathers them in a PartList, which
 * also keeps the budget. Drawings made by scripts are in no table, so a Pen replays the commands
 * that their node carries. The tables stay as they are after construction, and parts() changes
 * nothing but its caller's stats.
 */
#include "qv-hud/artwork.hpp"

#include <algorithm>
#include <span>
#include <string_view>
#include <utility>

#include "qv-base/numbers.hpp"

namespace qv_hud {

namespace formats = qv_gfx_formats;

RenderStats& RenderStats::operator+=(const RenderStats& other) {
    bitmap_fills += other.bitmap_fills;
    missing_glyphs += other.missing_glyphs;
    nodes += other.nodes;
    return *this;
}

Artwork::Artwork(const formats::GfxFile& file, const FontLib& library) {
    file.walk([&](const formats::Tag& tag) {
        // Of several shapes or fields with one id, the one visited last stays.
        if (const auto* shape = tag.as<formats::Shape>())
            shapes_.insert_or_assign(shape->id, PreparedShape{shape::prepare(*shape), shape->bounds});
        if (const auto* field = tag.as<formats::EditText>())
            fields_.insert_or_assign(field->id, tag.share<formats::EditText>());
    });
    // Imports write over the same ids below, so the movie's own font stays in use when the library
    // has none of that name.
    for (const formats::Tag& tag : file.tags)
        if (const auto* font = tag.as<formats::Font3>()) fonts_[font->id] = std::make_shared<const FontData>(*font);
    // The library's fonts come last: movies bring poorer copies of some that they import.
    for (const formats::Tag& tag : file.tags)
        if (const auto* imported = tag.as<formats::ImportAssets2>())
            for (const auto& [id, name] : imported->names)
                if (auto font = library.find(name)) fonts_[id] = std::move(font);
}

// The pointer leads into this object's tables and must not outlive it. An unknown id gives null,
// as does a drawing.
const formats::Rect* Artwork::bounds(const qv_gfx_vm::NodeKind& kind) const {
    if (const auto* node = std::get_if<qv_gfx_vm::ShapeNode>(&kind)) {
        const auto shape = shapes_.find(node->character_id);
        return shape == shapes_.end() ? nullptr : &shape->second.bounds;
    }
    if (const auto* node = std::get_if<qv_gfx_vm::TextNode>(&kind)) {
        const auto field = fields_.find(node->character_id);
        return field == fields_.end() ? nullptr : &field->second->bounds;
    }
    return nullptr;
}

// ---- What a node paints

namespace {

constexpr float twip = 1 / 20.0f;  // in pixels

// Collects parts for a canvas of one size. A few bytes of a movie can ask for any number of them, so those that would
// cost more than so many full canvases are left out.
class PartList {
public:
    PartList(int width, int height) : width_(width), height_(height) {}

    // The search for empty pixels is charged once, to the first piece, because exchange leaves 0
    // for the others: a tile of 1600 pixels adds 100 to its first piece only. The size has to be
    // read before the tile is moved into pieces().
    void add(std::span<const Line> lines, const Paint& paint) {
        constexpr std::size_t empty_pixels = 16;  // are found as fast as one is painted
        auto tile = cover(lines);
        if (!tile) return;
        std::size_t search = tile->coverage.size() / empty_pixels;
        for (Tile& piece : raster::pieces(*std::move(tile))) add(std::move(piece), paint, std::exchange(search, 0));
    }
    // A mask's tile stays in one part, and its colour only fills the field.
    void add_to_mask(std::span<const Line> lines) {
        if (auto tile = cover(lines)) add(*std::move(tile), Color(), 0);
    }

    std::vector<Part> parts;

private:
    // Looks at what earlier parts cost, not at the next one, so the part that crosses the limit is
    // kept and those after it are dropped. At 1280 x 720 the limit is 32 * 921600 = 29491200. The
    // product is computed as size_t because the constant comes first.
    std::optional<Tile> cover(std::span<const Line> lines) const {
        constexpr std::size_t most_canvases = 32;
        return cost_ > most_canvases * width_ * height_ ? std::nullopt : raster::cover(width_, height_, lines);
    }
    void add(Tile tile, const Paint& paint, std::size_t search) {
        // Read before the tile is moved away.
        const std::size_t cost = tile.coverage.size() + search;
        cost_ += cost;
        parts.push_back({std::move(tile), paint, cost});
    }

    int width_, height_;
    std::size_t cost_ = 0;  // of all parts
};

void add_shape(PartList& list, const std::vector<Group>& groups, const Matrix& to_canvas, const Bitmaps& bitmaps,
               const RenderOptions& options, RenderStats& stats) {
    // Shapes are stored in twips: 200 of them make 10 pixels before to_canvas scales them.
    const Matrix from_twips = to_canvas.with_unit(twip);
    // Within a group the lines come after the fills and so lie on top of them, and a later group
    // covers an earlier one.
    for (const Group& group : groups) {
        for (std::size_t i = 0; i < group.fills.size(); ++i) {
            if (group.fill_edges[i].empty()) continue;
            // Counted before the paint is looked up, so that fills without a bitmap are included.
            if (std::holds_alternative<formats::BitmapFill>(group.fills[i])) ++stats.bitmap_fills;
            if (const auto paint = paint::from_fill(group.fills[i], from_twips, bitmaps, options.placeholder))
                list.add(shape::flatten(group.fill_edges[i], from_twips), *paint);
        }
        for (std::size_t i = 0; i < group.lines.size(); ++i) {
            if (group.line_edges[i].empty()) continue;
            const formats::LineStyle& style = group.lines[i];
            // The lines are in canvas pixels from here on, so the pen's width is given the scale
            // of the canvas too.
            const auto lines = shape::flatten(group.line_edges[i], from_twips);
            list.add(shape::stroke(lines, shape::half_pen_width(style, to_canvas.scale())),
                     style.fill ? Color{1, 1, 1, 1} : Color::of(style.color));  // patterns are not drawn along lines
        }
    }
}

// Only fills open a mask; the lines of its shape add nothing.
void add_mask(PartList& list, const std::vector<Group>& groups, const Matrix& to_canvas) {
    for (const Group& group : groups)
        for (const auto& edges : group.fill_edges) list.add_to_mask(shape::flatten(edges, to_canvas.with_unit(twip)));
}

// Follows a drawing that a script made. Lengths are pixels of its clip.
class Pen {
public:
    // Keeps references to both, which must outlive the pen.
    Pen(PartList& list, const Matrix& to_canvas) : list_(list), to_canvas_(to_canvas) {}

    void follow(const qv_gfx_vm::DrawingCommand& command) {
        // Arguments that a script left out count as 0.
        const auto number = [&](std::size_t i) {
            return i < command.args.size() ? static_cast<float>(command.args[i]) : 0;
        };
        const Point first{number(0), number(1)};
        if (command.name == "moveTo") {
            at_ = start_ = first;
        } else if (command.name == "lineTo") {
            // exchange hands out the old position as the start of the segment and moves the pen to
            // its end in one step.
            path_.push_back({Seg::Kind::straight, std::exchange(at_, first), first, {}});
        } else if (command.name == "curveTo") {
            const Point to{number(2), number(3)};
            // The command names the control point first and the end second, while a segment takes
            // the control point last.
            path_.push_back({Seg::Kind::curve, std::exchange(at_, to), to, first});
        } else if (command.name == "beginFill") {
            // The path so far belongs to the previous fill and must be painted before the colour
            // changes.
            finish();
            const auto rgb = qv_base::to_int<std::uint32_t>(number(0));
            // 0xFF8000 gives 1, 128 / 255 and 0. Colours of 24 bits pass through a float
            // unchanged.
            const auto channel = [rgb](int shift) { return static_cast<float>(rgb >> shift & 0xFF) / 255; };
            fill_ = Color{channel(16), channel(8), channel(0), command.args.size() > 1 ? number(1) / 100 : 1};
        } else if (command.name == "endFill") {
            finish();
            fill_.reset();
        }
    }

    // Closes the outline and fills it.
    void finish() {
        // Without a fill the path is dropped unpainted, so segments drawn outside of beginFill and
        // endFill leave no trace.
        if (at_ != start_) path_.push_back({Seg::Kind::straight, at_, start_, {}});
        if (fill_) list_.add(shape::flatten(path_, to_canvas_), *fill_);
        path_.clear();
    }

private:
    PartList& list_;
    const Matrix& to_canvas_;
    std::vector<Seg> path_;
    Point at_, start_;
    std::optional<Color> fill_;
};

// What was drawn before the last clear() is gone.
void add_drawing(PartList& list, const std::vector<qv_gfx_vm::DrawingCommand>& commands, const Matrix& to_canvas) {
    // The search runs from the back, and base() is the command after the clear that it finds. If
    // there is none, base() is the first command and all are followed.
    const auto last_clear =
        std::ranges::find(commands.rbegin(), commands.rend(), "clear", &qv_gfx_vm::DrawingCommand::name);
    Pen pen(list, to_canvas);
    for (auto command = last_clear.base(); command != commands.end(); ++command) pen.follow(*command);
    // Paints a fill that the script never ended.
    pen.finish();
}

}  // namespace

std::vector<Part> Artwork::parts(const qv_gfx_vm::Node& node, const Matrix& to_canvas, int width, int height,
                                 const RenderOptions& options, RenderStats& stats) const {
    const auto* const of_shape = std::get_if<qv_gfx_vm::ShapeNode>(&node.kind);
    if (node.mask && !of_shape) return {};  // lets nothing be seen
    PartList list(width, height);
    if (of_shape) {
        const auto shape = shapes_.find(of_shape->character_id);
        // An id that the file does not define paints nothing; the same holds for text fields
        // below.
        if (shape == shapes_.end()) return {};
        if (node.mask)
            add_mask(list, shape->second.groups, to_canvas);
        else
            add_shape(list, shape->second.groups, to_canvas, bitmaps, options, stats);
    } else if (const auto* of_text = std::get_if<qv_gfx_vm::TextNode>(&node.kind)) {
        const auto field = fields_.find(of_text->character_id);
        if (field == fields_.end()) return {};
        const text::Laid laid =
            text::lay_out(*field->second, of_text->text.view(), fonts_, localizer ? *localizer : Localizer());
        stats.missing_glyphs += laid.missing_glyphs;
        list.add(shape::flatten(laid.outline, to_canvas), text::color(*field->second));
    } else {
        add_drawing(list, *std::get<qv_gfx_vm::DrawingNode>(node.kind).commands, to_canvas);
    }
    // A member is not moved by a plain return, which would copy all tiles.
    return std::move(list.parts);
}

}  // namespace qv_hud
