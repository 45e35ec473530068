/*
 * Runs a movie's scripts and draws what they show, keeping the costly part of each node's look
 * between renders. Frames and calls change the state of `vm`, whose render_nodes() lists what is
 * to be seen. render() places each node on the canvas, finds or draws its picture in `pictures_`,
 * and only then applies masks, fading and blending. `nodes_` remembers the list last rendered, for
 * has_changed(). Whatever alters how an unchanged node looks, such as new bitmaps, must call
 * forget_pictures().
 */
#include "qv-hud/movie.hpp"

#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>
#include <map>

#include "qv-base/numbers.hpp"
#include "qv-hud/filter.hpp"

namespace qv_hud {

using qv_gfx_vm::Node;

// Without a slash find_last_of gives npos, and npos + 1 is 0, so nothing is cut off; without a dot
// substr takes all the rest. "a/b.c.dds" becomes "b.c". The result points into the characters of
// `path`.
std::string_view movie::stem(std::string_view path) {
    path.remove_prefix(path.find_last_of("/\\") + 1);
    return path.substr(0, path.rfind('.'));
}

// The file measures its stage in twips, 20 to a pixel: 25,600 become 1280. A frame rate below 1
// counts as 1, which also avoids dividing by 0.
Movie::Movie(const qv_gfx_formats::GfxFile& file, const FontLib& library)
    : artwork_(file, library),
      width_(static_cast<float>(file.frame_size.x_max - file.frame_size.x_min) / 20),
      height_(static_cast<float>(file.frame_size.y_max - file.frame_size.y_min) / 20),
      frame_time_(1 / std::max<double>(file.frame_rate, 1)) {
    for (const qv_gfx_formats::Tag& tag : file.tags)
        if (const auto* image = tag.as<qv_gfx_formats::DefineExternalImage>()) external_images_.push_back(*image);
    vm.host.metrics.measure = text::metrics(artwork_.fonts());  // the first frame's scripts may already ask
    vm.load(file);
}

// At 25 frames a second a frame takes 0.04 s: a `dt` of 0.1 plays two and leaves 0.02, and a
// further 0.03 then makes 0.05, enough for one more. A long `dt` plays all its frames at once.
std::uint32_t Movie::advance(double dt) {
    std::uint32_t frames = 0;
    for (time_left_ += dt; time_left_ >= frame_time_; time_left_ -= frame_time_) {
        vm.tick();
        vm.host.events.clear();  // nobody here answers them
        ++frames;
    }
    return frames;
}

// ---- What the game adds to it

std::size_t Movie::attach_bitmaps(const BitmapSource& source) {
    // A picture that the source does not have leaves an earlier one in place, so several sources
    // can be attached one after the other.
    for (const auto& known : external_images_)
        if (auto image = source(movie::stem(known.file_name)))
            artwork_.bitmaps[known.character_id] = {std::move(image), known.target_width, known.target_height};
    forget_pictures();
    return artwork_.bitmaps.size();
}

std::vector<std::string> Movie::external_stems() const {
    std::vector<std::string> stems;
    for (const auto& known : external_images_) stems.emplace_back(movie::stem(known.file_name));
    return stems;
}

void Movie::set_localizer(std::shared_ptr<const Localizer> localizer) {
    artwork_.localizer = std::move(localizer);
    forget_pictures();
}

void Movie::call(std::string_view function, std::initializer_list<qv_gfx_vm::Arg> args) {
    const auto called = vm.invoke(function, args);
    // Remembered by name alone: a function that fails again later for another reason is not
    // reported a second time.
    if (!called && refused_.emplace(function).second) vm.diag({called.error().message});
}

// With 4 diagnostics the first call returns all 4; once there are 13, the next returns the fifth
// to the tenth, and later ones nothing. This relies on `vm.diags` never shrinking. The span points
// into it, so it should be read before the movie goes on.
std::span<const std::string> Movie::new_diags() {
    constexpr std::size_t most = 10;
    const auto first_few = std::span(vm.diags).first(std::min(vm.diags.size(), most));
    return first_few.subspan(std::exchange(told_diags_, first_few.size()));
}

// ---- Rendering

bool Movie::has_changed() {
    // After forget_pictures() `nodes_` is empty and equals no list, so the movie counts as
    // changed. A different view or canvas is not noticed here.
    return vm.render_nodes() != nodes_;
}

using MasksById = std::map<std::uint32_t, Mask>;

// An id without a mask so far is passed over. As render() collects masks on its way through the
// list, a mask only acts on nodes that come after it.
static std::vector<const Mask*> masks_over(const Node& node, const MasksById& masks) {
    std::vector<const Mask*> over_it;
    if (!node.masks) return over_it;
    for (const std::uint32_t id : *node.masks) {
        if (const auto mask = masks.find(id); mask != masks.end()) over_it.push_back(&mask->second);
    }
    return over_it;
}

RenderStats Movie::render(Canvas& canvas, const Matrix& view, const RenderOptions& options) {
    constexpr std::size_t most_kept = std::size_t{64} << 20;  // bytes
    constexpr std::size_t most_layers = 200;                  // full canvases; movies that ask for more take seconds
    // Kept parts were made for one canvas size and one set of options, neither of which is in the
    // key of `pictures_`.
    if (canvas.width() != canvas_width_ || canvas.height() != canvas_height_ || options != options_) {
        forget_pictures();
        canvas_width_ = canvas.width();
        canvas_height_ = canvas.height();
        options_ = options;
    }
    ++renders_;
    nodes_ = vm.render_nodes();
    RenderStats stats{.nodes = nodes_->size()};
    MasksById masks;
    std::size_t pixels_left = most_layers * canvas.width() * canvas.height();
    for (const Node& node : *nodes_) {
        // A mask counts even when fully faded, as only its coverage is used.
        if (!node.mask && node.alpha <= 0) continue;
        const auto kept = picture_of(placed(node, view));
        const Picture& picture = kept->second;
        stats += picture.stats;
        // Ends the whole render, not just this node: what is drawn so far stays, and the nodes
        // after it are missing. On 1920 x 1080 the budget is about 415 million pixels.
        if (picture.cost() > pixels_left) break;
        pixels_left -= picture.cost();
        if (node.mask) {
            // Nodes with the same mask id add up to one mask.
            Mask& mask = masks[*node.mask];
            for (const Part& part : picture.parts) mask.add(part.tile);
        } else {
            const std::vector<const Mask*> over_it = masks_over(node, masks);
            // Taken from the original node, since placed() has set alpha and blending to neutral
            // values.
            const Look look = Look::of(node);
            if (picture.filtered) paint::composite(canvas, *picture.filtered, picture.x, picture.y, look, over_it);
            for (const Part& part : picture.parts) paint::composite(canvas, part.tile, part.paint, look, over_it);
        }
        // Over the limit the picture just drawn is given up, and those kept earlier stay. Its
        // bytes must be subtracted before erase(), which ends the life of `picture`.
        if (kept_bytes_ > most_kept) {
            kept_bytes_ -= picture.bytes();
            pictures_.erase(kept);
        }
    }
    // Whatever this render did not use goes, so a moving node does not leave a picture behind for
    // every place it was in.
    std::erase_if(pictures_, [this](const auto& entry) {
        const bool is_unused = entry.second.last_use != renders_;
        if (is_unused) kept_bytes_ -= entry.second.bytes();
        return is_unused;
    });
    return stats;
}

void Movie::draw_node(Canvas& canvas, const Node& node, const Matrix& to_canvas, Masks masks,
                      const RenderOptions& options, RenderStats& stats) const {
    for (const Part& part : artwork_.parts(node, to_canvas, canvas.width(), canvas.height(), options, stats))
        paint::composite(canvas, part.tile, part.paint, Look::of(node), masks);
}

// `kept_bytes_` is the sum of bytes() over `pictures_`, so the two are reset together.
void Movie::forget_pictures() {
    nodes_.reset();
    pictures_.clear();
    kept_bytes_ = 0;
}

// ---- Pictures of single nodes

namespace {

Matrix matrix_of(const Node& node) {
    const auto& [a, b, c, d, tx, ty] = node.matrix;
    return {a, b, c, d, tx, ty};
}

}  // namespace

std::size_t Movie::Picture::cost() const {
    std::size_t sum = filtered ? filtered->normal().size() : 0;
    for (const Part& part : parts) sum += part.cost;
    return sum;
}

// Added when a picture is kept and subtracted when it goes. Code that changes a kept picture must
// subtract before and add after, or the unsigned sum drifts and may wrap around.
std::size_t Movie::Picture::bytes() const {
    std::size_t sum = sizeof(Picture) + (filtered ? filtered->normal().size_bytes() : 0);
    for (const Part& part : parts) {
        sum += sizeof(Part) + part.tile.coverage.size() * sizeof(float);
        if (const auto* kept = std::get_if<TilePaint>(&part.paint)) sum += kept->colors.size() * sizeof(Color);
    }
    return sum;
}

// Leaves out colours and filters: nodes that differ only there collide and are told apart by ==.
// Equal nodes still get equal hashes.
std::size_t Movie::Hash::operator()(const Node& node) const {
    std::size_t hash = node.kind.index();
    if (const auto* shape = std::get_if<qv_gfx_vm::ShapeNode>(&node.kind)) hash += 4 * shape->character_id;
    for (const float value : node.matrix) hash = hash * 31 + std::hash<float>()(value);
    return hash;
}

// Filters see a node's colours, but not how it is faded and blended: these come last.
Node Movie::placed(const Node& node, const Matrix& view) const {
    // The result is the key of `pictures_`. A node that only fades therefore finds its picture
    // again, and so does one without filters that only changes colour.
    const auto [a, b, c, d, tx, ty] = view * matrix_of(node);
    Node placed{
        .kind = node.kind, .matrix = {a, b, c, d, tx, ty}, .mult = {1, 1, 1}, .alpha = 1, .blend = blend_normal};
    if (node.mask) {
        // One id for all masks: the key has to say that it is a mask, but not which. Its filters
        // and colours are left out.
        placed.mask = 0;
    } else if (node.filters && artwork_.bounds(node.kind)) {
        placed.filters = node.filters;
        placed.mult = node.mult;
        placed.add = node.add;
    }
    return placed;
}

Movie::Pictures::iterator Movie::picture_of(const Node& placed) {
    const auto [kept, is_new] = pictures_.try_emplace(placed);
    Picture& picture = kept->second;
    if (is_new) {
        if (placed.filters)
            draw_filtered(picture, placed);
        else
            picture.parts =
                artwork_.parts(placed, matrix_of(placed), canvas_width_, canvas_height_, options_, picture.stats);
        // Only now is the picture complete, so only now is its size known.
        kept_bytes_ += picture.bytes();
    } else if (!placed.mask) {  // it stands still, so its colours are worth keeping too
        kept_bytes_ -= picture.bytes();
        for (Part& part : picture.parts) part.paint = paint::for_tile(part.tile, std::move(part.paint));
        kept_bytes_ += picture.bytes();
    }
    picture.last_use = renders_;
    return kept;
}

// On a canvas of its own, as large as the node and what the filters spread around it.
void Movie::draw_filtered(Picture& picture, const Node& placed) const {
    constexpr float infinity = std::numeric_limits<float>::infinity();
    Matrix to_canvas = matrix_of(placed);
    // A blur of 4 pixels has a margin of 4 * 1.5 + 2 = 8; at a scale of 1.5 the border is 12
    // canvas pixels.
    const float scale = to_canvas.scale(), border = filter::margin(*placed.filters) * scale;
    // Never empty here, as placed() keeps filters only on nodes with bounds.
    const qv_gfx_formats::Rect& bounds = *artwork_.bounds(placed.kind);
    Point low{infinity, infinity}, high{-infinity, -infinity};
    // All four corners are needed, because a turned or mirrored node can have any of them
    // outermost.
    for (const std::int32_t x : {bounds.x_min, bounds.x_max})
        for (const std::int32_t y : {bounds.y_min, bounds.y_max}) {
            const Point corner = to_canvas({static_cast<float>(x) / 20, static_cast<float>(y) / 20});
            low = {std::min(low.x, corner.x), std::min(low.y, corner.y)};
            high = {std::max(high.x, corner.x), std::max(high.y, corner.y)};
        }
    const int x0 = std::max(qv_base::to_int<int>(std::floor(low.x - border)), 0);
    const int y0 = std::max(qv_base::to_int<int>(std::floor(low.y - border)), 0);
    const int x1 = std::min(qv_base::to_int<int>(std::ceil(high.x + border)), canvas_width_);
    const int y1 = std::min(qv_base::to_int<int>(std::ceil(high.y + border)), canvas_height_);
    // Nothing of it lies on the canvas. The empty picture is kept all the same and costs no
    // pixels.
    if (x0 >= x1 || y0 >= y1) return;

    picture.x = x0;
    picture.y = y0;
    // Moves the origin to the small canvas's corner: with x0 at 88, a node at 100 is drawn at 12,
    // and render() adds the 88 again.
    to_canvas.tx -= static_cast<float>(x0);
    to_canvas.ty -= static_cast<float>(y0);
    Canvas& canvas = picture.filtered.emplace(x1 - x0, y1 - y0);
    // Drawn without masks, which are not part of the key; render() applies them to the filtered
    // result.
    draw_node(canvas, placed, to_canvas, {}, options_, picture.stats);
    filter::apply(canvas, *placed.filters, scale);
}

}  // namespace qv_hud
