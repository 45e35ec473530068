/*
 * Times the drawing of a fixed head-up display with Google Benchmark: its shapes, its texts, and
 * both together as a whole frame. Two smaller cases measure a filter on a text and the filling of
 * a box with a bitmap. The scene and its font are built at their first use and kept, so later
 * rounds measure drawing alone.
 */
#include <benchmark/benchmark.h>

#include <cmath>
#include <numbers>

#include "qv-hud/filter.hpp"
#include "qv-hud/text.hpp"
#include "writers/display_font.hpp"
#include "writers/movie.hpp"

// What a head-up display asks of its canvas at 1280 x 720, step by step.
namespace {

using namespace qv_hud;

constexpr int width = 1280, height = 720;

std::vector<Seg> outline(const std::vector<Point>& corners) {
    std::vector<Seg> edges;
    // The modulo joins the last corner to the first: four corners give four edges. Without corners
    // the loop does not run, so nothing is divided by zero.
    for (std::size_t i = 0; i < corners.size(); ++i) {
        edges.push_back({.from = corners[i], .to = corners[(i + 1) % corners.size()]});
    }
    return edges;
}

std::vector<Seg> box(float x, float y, float w, float h) {
    return outline({{x, y}, {x + w, y}, {x + w, y + h}, {x, y + h}});
}

// Three quarters of a ring, as dials have them.
std::vector<Seg> dial(float x, float y, float radius, float thickness) {
    std::vector<Point> corners;
    constexpr int steps = 36;
    // Walks the outer arc forwards and the inner one back, so that both form one closed outline.
    // With 36 steps of 7.5 degrees, i from 0 to 36 is outside, and 37 to 73 counts the steps from
    // 36 down to 0 inside.
    for (int i = 0; i <= 2 * steps + 1; ++i) {
        const bool is_outer = i <= steps;
        const float angle =
            1.5F * std::numbers::pi_v<float> * static_cast<float>(is_outer ? i : 2 * steps + 1 - i) / steps;
        const float r = is_outer ? radius : radius - thickness;
        corners.push_back({x + r * std::cos(angle), y + r * std::sin(angle)});
    }
    return outline(corners);
}

Paint gradient(float x, float w) {
    constexpr float square = 32768;
    // Before it is inverted, the matrix maps -16384 to 16384 onto x to x + w. For gradient(40,
    // 260) the centre is 170 and the ends are 40 and 300.
    return GradientPaint{Matrix{w / square, 0, 0, 1, x + w / 2, 0}.inverse(),
                         {{{0.04F, 0.06F, 0.09F, 0.9F}, 0}, {{0.04F, 0.06F, 0.09F, 0}, 255}}};
}

struct Fill {
    std::vector<Seg> edges;
    Paint paint;
    Look look;
};

const std::vector<Fill>& shapes() {
    static const std::vector<Fill> shapes{
        {box(40, 40, 260, 90), gradient(40, 260), {}},
        {box(980, 40, 260, 60), gradient(980, 260), {}},
        {dial(1120, 580, 110, 14), Color{0.1F, 0.12F, 0.15F, 0.8F}, {}},
        {dial(1120, 580, 108, 10), Color{0, 0.8F, 0.9F, 1}, {.blend = blend_add}},
        {box(440, 670, 400, 12), Color{0.1F, 0.12F, 0.15F, 0.8F}, {}},
        {box(440, 670, 250, 12), gradient(440, 400), {.add = {0, 200, 230}}},
    };
    return shapes;
}

const FontLib& fonts() {
    static const FontLib fonts(
        qv_gfx_formats::GfxFile::parse(
            demo::movie({},
                        demo::MovieTags().font(1, "Display", demo::display_font()).export_as({{1, "Display"}}).frame()))
            .value());
    return fonts;
}

void draw_shapes(Canvas& canvas) {
    for (const Fill& fill : shapes()) paint::fill(canvas, fill.edges, {}, fill.paint, fill.look, {});
}

void draw_texts(Canvas& canvas) {
    const auto draw = [&](std::string_view text, float x, float y, float size) {
        fonts().draw_text(canvas, "Display", text, x, y, size, {1, 1, 1, 1});
    };
    draw("LAP", 60, 50, 18);
    draw("2/3", 60, 70, 44);
    draw("POSITION", 170, 50, 18);
    draw("4/8", 170, 70, 44);
    draw("01:23.456", 1010, 50, 36);
    draw("247", 1060, 540, 72);
    draw("KM/H", 1090, 620, 18);
}

void hud_shapes(benchmark::State& state) {
    Canvas canvas(width, height);
    // The canvas is not cleared between rounds, so each paints over the last and only the drawing
    // is timed.
    for (auto _ : state) draw_shapes(canvas);
}
void hud_texts(benchmark::State& state) {
    Canvas canvas(width, height);
    for (auto _ : state) draw_texts(canvas);
}
void hud_frame(benchmark::State& state) {
    Canvas canvas(width, height);
    for (auto _ : state) {
        canvas.clear();
        draw_shapes(canvas);
        draw_texts(canvas);
        // Keeps the compiler from dropping the conversion, whose result nobody reads.
        benchmark::DoNotOptimize(&canvas.to_overlay());
    }
}

// The dark edge of a text of 200 x 80 pixels.
void glow(benchmark::State& state) {
    const qv_gfx_formats::Filter soft_edge{2, {0, 0, 0, 255, 0, 0, 5, 0, 0, 0, 5, 0, 0, 1, 0x22}};
    Canvas canvas(200, 80);
    for (auto _ : state) {
        // Without this the filter would work on the glow of the previous round as well.
        canvas.clear();
        fonts().draw_text(canvas, "Display", "247", 10, 4, 72, {1, 1, 1, 1});
        filter::apply(canvas, {&soft_edge, 1}, 1);
    }
}

void bitmap_256_x_256(benchmark::State& state) {
    const Image image{std::vector<std::uint8_t>(256 * 256 * 4, 200), 256, 256};
    // The shift by a fraction of a pixel puts samples between the image's pixels, so that
    // smoothing has something to blend. The benchmark's argument switches it on.
    const BitmapPaint paint{{1, 0, 0, 1, 0.3F, 0.3F}, std::make_shared<Image>(image), false, state.range(0) != 0};
    Canvas canvas(width, height);
    const auto edges = box(0, 0, 256, 256);
    for (auto _ : state) paint::fill(canvas, edges, {}, paint, {}, {});
}

BENCHMARK(hud_shapes)->Unit(benchmark::kMicrosecond);
BENCHMARK(hud_texts)->Unit(benchmark::kMicrosecond);
BENCHMARK(hud_frame)->Unit(benchmark::kMicrosecond);
BENCHMARK(glow)->Unit(benchmark::kMicrosecond);
BENCHMARK(bitmap_256_x_256)->ArgName("smooth")->Arg(0)->Arg(1)->Unit(benchmark::kMicrosecond);

}  // namespace
