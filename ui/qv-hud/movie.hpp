#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "qv-gfx-formats/file.hpp"
#include "qv-gfx-vm/vm.hpp"
#include "qv-hud/artwork.hpp"

namespace qv_hud {

// Gives a picture by its name without folders and ending, or null.
using BitmapSource = std::function<std::shared_ptr<const Image>(std::string_view stem)>;

// One running movie of the user interface. It stays where it was made.
//
//   Movie movie(file, fonts);
//   movie.call("SetLap", {lap});
//   movie.advance(dt);
//   if (movie.has_changed()) {
//       canvas.clear();
//       movie.render(canvas, view);
//   }
class Movie {
public:
    Movie(const qv_gfx_formats::GfxFile& file, const FontLib& library);

    // Plays as many frames as fit into so many seconds and what was left over before. Returns how many.
    std::uint32_t advance(double dt);

    // Whether it looks different from when it was last rendered. Much faster than rendering it.
    bool has_changed();

    // Draws the movie over what is on the canvas; `view` leads from the stage's pixels to the canvas's. What the nodes
    // look like is kept until the next time, so it pays to render at one size.
    RenderStats render(Canvas& canvas, const Matrix& view, const RenderOptions& options = {});

    // Draws one node where `to_canvas` puts it, without its filters, and keeps nothing.
    void draw_node(Canvas& canvas, const qv_gfx_vm::Node& node, const Matrix& to_canvas, Masks masks,
                   const RenderOptions& options, RenderStats& stats) const;

    // Looks for the pictures that lie outside of the movie's file. Returns how many it has by now.
    std::size_t attach_bitmaps(const BitmapSource& source);
    std::vector<std::string> external_stems() const;  // the names that it looks for

    void set_localizer(std::shared_ptr<const Localizer> localizer);

    // Tells its scripts something. The game goes on without a function that fails or is not there.
    void call(std::string_view function, std::initializer_list<qv_gfx_vm::Arg> args);

    // What went wrong in its scripts since the last call, for the log. Only a movie's first few are ever told.
    std::span<const std::string> new_diags();

    float width() const { return width_; }  // of the stage, in pixels
    float height() const { return height_; }

    qv_gfx_vm::Vm vm;  // its scripts and clips: the way to talk to it

private:
    // What a node looks like before it is masked, faded and blended: all that takes long to find out.
    struct Picture {
        std::vector<Part> parts;
        std::optional<Canvas> filtered;  // in place of the parts, with its upper left corner at (x, y)
        int x = 0, y = 0;
        RenderStats stats;
        std::uint64_t last_use = 0;  // the number of that render()

        std::size_t cost() const;   // of drawing it, in pixels
        std::size_t bytes() const;  // of memory, about
    };
    struct Hash {
        std::size_t operator()(const qv_gfx_vm::Node& node) const;
    };
    // By what they show: nodes placed on the canvas, without what comes later.
    using Pictures = std::unordered_map<qv_gfx_vm::Node, Picture, Hash>;

    qv_gfx_vm::Node placed(const qv_gfx_vm::Node& node, const Matrix& view) const;
    Pictures::iterator picture_of(const qv_gfx_vm::Node& placed);
    void draw_filtered(Picture& picture, const qv_gfx_vm::Node& placed) const;
    void forget_pictures();

    Artwork artwork_;
    std::vector<qv_gfx_formats::DefineExternalImage> external_images_;
    float width_, height_;
    double frame_time_;     // seconds
    double time_left_ = 0;  // seconds that no frame was played for yet
    std::size_t told_diags_ = 0;
    std::set<std::string, std::less<>> refused_;  // functions; some are called in every tick, and told only once

    // How it was rendered the last time.
    std::optional<std::vector<qv_gfx_vm::Node>> nodes_;
    Pictures pictures_;
    std::size_t kept_bytes_ = 0;
    std::uint64_t renders_ = 0;
    int canvas_width_ = 0, canvas_height_ = 0;
    RenderOptions options_;
};

namespace movie {

// The name in a path, without folders and without what follows its last dot.
std::string_view stem(std::string_view path);

}  // namespace movie
}  // namespace qv_hud
