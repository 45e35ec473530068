/*
 * Times a movie from its script to its pixels: each round ticks the script and redraws the canvas
 * only if something has changed. The movie is built before the timed loop, and the benchmarks at
 * the end differ only in the script that runs in every frame.
 */
#include <benchmark/benchmark.h>

#include "qv-hud/movie.hpp"
#include "writers/movie_sheet.hpp"

// A movie with the plates, gradients, glows and texts of a head-up display, redrawn at 1280 x 720.
namespace {

using namespace qv_hud;

qv_gfx_formats::GfxFile parsed(const demo::Bytes& file) {
    return qv_gfx_formats::GfxFile::parse(file).value();
}

void redraw(benchmark::State& state, std::string_view script) {
    const demo::Colour ink{6, 9, 18, 205}, no_ink{6, 9, 18, 0}, white{255, 255, 255, 255};
    const FontLib fonts(parsed(demo::movie({}, demo::MovieTags().font(1, "Bold").export_as({{1, "Bold"}}).frame())));
    demo::MovieSheet sheet;
    sheet.use_font("gfxfontlib.gfx", "Bold");
    const auto plate = sheet.shape(
        {{demo::GradientFill{{{0, ink}, {1, no_ink}}, {0, 0}, {220, 0}}, {{{0, 0}, {220, 0}, {220, 76}, {0, 76}}}}});
    std::vector<demo::Placement> things;
    for (int i = 0; i < 8; ++i) {
        // Two rows of four: the plate with i = 5 stands at x = 40 + 1 * 310 = 350 and y = 600.
        const double x = 40 + i % 4 * 310, y = i < 4 ? 40 : 600;
        const auto figures = sheet.text({.width = 200, .height = 70, .size = 48, .colour = white, .text = "12:34"});
        things.push_back(demo::at(x, y, plate));
        // The names t0 to t7 let a script reach a single text, as the timer's does with t1.
        things.push_back(demo::at(x + 10, y + 5, figures, "t" + std::to_string(i), {.effects = {{.radius = 5}}}));
    }
    Movie movie(parsed(sheet.movie({}, things, "var n = 0; function onEnterFrame() {" + std::string(script) + "}")),
                fonts);
    Canvas canvas(1280, 720);
    for (auto _ : state) {
        movie.vm.tick();
        // When nothing moves, a round costs just the tick and this question.
        if (!movie.has_changed()) continue;
        canvas.clear();
        movie.render(canvas, {});
    }
}

BENCHMARK_CAPTURE(redraw, nothing_moves, "")->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(redraw, a_timer_runs, "n++; t1.text = n;")->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(redraw, everything_moves, "this._x = this._x == 0 ? 1 : 0;")->Unit(benchmark::kMicrosecond);

}  // namespace
