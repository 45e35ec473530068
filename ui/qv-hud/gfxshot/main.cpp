/*
 * Draws one movie to a PNG picture from the command line. The arguments become Options; run() then
 * loads the movie, takes it through the script of steps, then through the ticks, and draws it once
 * at the end. The transcript goes to stdout, diagnostics and errors to stderr. Errors travel
 * upwards as text, and those about a file already name it, so that main() only has to print them.
 */
#include <algorithm>
#include <cstdio>
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "qv-base/files.hpp"
#include "qv-base/numbers.hpp"
#include "qv-base/png.hpp"
#include "qv-gfx-vm/runner.hpp"
#include "qv-hud/movie.hpp"
#include "qv-system/system.hpp"

namespace {

constexpr std::string_view usage =
    "gfxshot MOVIE WIDTH HEIGHT PICTURE.png [OPTIONS]   draws a movie, as large as it fits\n"
    "  --ticks N       after so many frames\n"
    "  --steps FILE    after a script of steps, as gfxrun takes it, and prints what the movie did\n"
    "  --fonts MOVIE   with the fonts of this library\n";

// read_options() fills the first four by position, and width and height have no defaults. Swapping
// movie and picture would still compile, but mix up what is read and what is written.
struct Options {
    std::string movie, picture;
    int width, height;
    std::uint32_t ticks = 0;
    std::optional<std::string> steps, fonts;
};

// Options follow the four fixed arguments in pairs, so the count must be even: 6 means one option,
// 5 is refused. An option given twice keeps its last value.
std::optional<Options> read_options(const std::vector<std::string>& args) {
    constexpr std::uint32_t widest = 16'384;
    if (args.size() < 4 || args.size() % 2 != 0) return std::nullopt;
    const auto width = qv_base::parse_u32(args[1]), height = qv_base::parse_u32(args[2]);
    // The upper limit keeps the casts to int exact. At 16,384 each way the bytes in draw() already
    // take 1 GiB.
    if (!width || !height || std::min(*width, *height) == 0 || std::max(*width, *height) > widest) return std::nullopt;
    Options options{args[0], args[3], static_cast<int>(*width), static_cast<int>(*height)};
    for (std::size_t i = 4; i < args.size(); i += 2) {
        const std::string& value = args[i + 1];
        if (args[i] == "--steps") {
            options.steps = value;
        } else if (args[i] == "--fonts") {
            options.fonts = value;
        } else if (const auto ticks = qv_base::parse_u32(value); args[i] == "--ticks" && ticks) {
            options.ticks = *ticks;
        } else {
            // Also reached by --ticks with a value that is not a number, as the condition above
            // asks for both.
            return std::nullopt;
        }
    }
    return options;
}

std::expected<std::vector<std::uint8_t>, std::string> read(const std::string& name) {
    auto bytes = qv_base::read_file(qv_base::path_from_utf8(name));
    if (!bytes) return std::unexpected(name + ": " + bytes.error().message());
    return *std::move(bytes);
}

std::expected<qv_gfx_formats::GfxFile, std::string> read_movie(const std::string& name) {
    const auto bytes = read(name);
    if (!bytes) return std::unexpected(bytes.error());
    auto movie = qv_gfx_formats::GfxFile::parse(*bytes);
    if (!movie) return std::unexpected(name + ": " + movie.error().message);
    return *std::move(movie);
}

// The whole stage in the middle of the picture, before a grey on which both light and dark things are seen.
std::vector<std::uint8_t> draw(qv_hud::Movie& movie, int width, int height) {
    const auto w = static_cast<float>(width), h = static_cast<float>(height);
    // The tighter side decides. A stage of 1280 x 720 in a picture of 640 x 480 gives 0.5 and
    // 0.67, so it is drawn at 0.5 and leaves 60 pixels free above and below.
    const float scale = std::min(w / movie.width(), h / movie.height());
    qv_hud::Canvas canvas(width, height);
    movie.render(canvas, {scale, 0, 0, scale, (w - movie.width() * scale) / 2, (h - movie.height() * scale) / 2});
    std::vector<std::uint8_t> rgba(std::size_t{4} * width * height, 80);
    canvas.resolve_onto(rgba);
    return rgba;
}

std::expected<void, std::string> run(const Options& options) {
    const auto file = read_movie(options.movie);
    if (!file) return std::unexpected(file.error());
    qv_hud::FontLib fonts;
    if (options.fonts) {
        const auto library = read_movie(*options.fonts);
        if (!library) return std::unexpected(library.error());
        fonts = qv_hud::FontLib(*library);
    }
    qv_hud::Movie movie(*file, fonts);
    // draw() divides by both, so this must come before it.
    if (movie.width() <= 0 || movie.height() <= 0) return std::unexpected(options.movie + ": has no size");

    if (options.steps) {
        const auto steps = read(*options.steps);
        if (!steps) return std::unexpected(steps.error());
        const auto transcript =
            qv_gfx_vm::runner::scenario(movie.vm, {reinterpret_cast<const char*>(steps->data()), steps->size()});
        if (!transcript) return std::unexpected(transcript.error());
        std::fwrite(transcript->data(), 1, transcript->size(), stdout);
    }
    // One tick is one frame, whatever the movie's frame rate. Nothing here reads the events, which
    // are dropped so that they do not pile up.
    for (std::uint32_t tick = 0; tick < options.ticks; ++tick) {
        movie.vm.tick();
        movie.vm.host.events.clear();
    }
    for (const std::string& diag : movie.new_diags()) std::fprintf(stderr, "%s\n", diag.c_str());

    const auto png = qv_base::encode_png(options.width, options.height, draw(movie, options.width, options.height));
    const auto written = qv_base::write_file(qv_base::path_from_utf8(options.picture), png);
    if (!written) return std::unexpected(options.picture + ": " + written.error().message());
    return {};
}

}  // namespace

int main(int count, char** values) {
    const auto options = read_options(qv_system::arguments(count, values));
    // Bad arguments take the same way out as a failed run, with the usage as their error text.
    const auto result = options ? run(*options) : std::unexpected(std::string(usage));
    if (result) return 0;
    std::fprintf(stderr, "%s\n", result.error().c_str());
    return 1;
}
