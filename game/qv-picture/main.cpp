// qv-picture FILE: draws the test frame into a PNG file, for machines without a screen.

#include <cstdio>
#include <expected>
#include <string>

#include "qv-base/files.hpp"
#include "qv-base/png.hpp"
#include "qv-gpu/gpu.hpp"
#include "qv-render/test_frame.hpp"
#include "qv-system/system.hpp"

namespace {

// Texture, depth buffer and PNG have to agree on this size, so all three take it from here.
constexpr std::uint32_t width = 1280, height = 720;

// Draws one frame into a texture, reads its pixels back and writes them out. Each step that can
// fail ends the work with a text for the user.
std::expected<void, std::string> draw(const std::string& file) {
    const auto adapters = qv_gpu::Instance().adapters();
    if (adapters.empty()) return std::unexpected("no GPU adapter");
    const auto device = adapters.front().create_device({.label = "main"});
    if (!device) return std::unexpected(device.error().text);
    // Drawing needs the first usage, reading the pixels back the second.
    const auto picture =
        device->create_texture({.label = "picture",
                                .usage = qv_gpu::TextureUsage::RenderTarget | qv_gpu::TextureUsage::CopySource,
                                .width = width,
                                .height = height});
    const auto frame = qv_render::TestFrame::create(*device, picture.format());
    if (!frame) return std::unexpected(frame.error());
    // The depth texture is a temporary, which lasts until this statement ends and so through the
    // whole call.
    frame->draw(*device, picture.view(), qv_render::create_depth(*device, width, height).view());
    const auto pixels = device->read_rgba8(picture);
    if (!pixels) return std::unexpected(pixels.error().text);
    // Asked before the file is written, so a frame that drew with errors leaves no picture behind.
    // Of several errors the first is told.
    if (const auto errors = device->take_errors(); !errors.empty()) return std::unexpected(errors.front().text);
    const auto written =
        qv_base::write_file(qv_base::path_from_utf8(file), qv_base::encode_png(width, height, *pixels));
    if (!written) return std::unexpected(file + ": " + written.error().message());
    return {};
}

}  // namespace

int main(int argument_count, char** argument_values) {
    const auto arguments = qv_system::arguments(argument_count, argument_values);
    // A wrong call ends with 2, a picture that failed with 1, so scripts can tell them apart.
    if (arguments.size() != 1) {
        std::fputs("usage: qv-picture FILE\n", stderr);
        return 2;
    }
    const auto drawn = draw(arguments[0]);
    if (!drawn) std::fprintf(stderr, "%s\n", drawn.error().c_str());
    return drawn ? 0 : 1;
}
