/*
 * Wraps folder creation, file writing and the check of the picture's size so that a failure comes
 * back as a text in std::expected instead of an error code or a clipped picture.
 */
#include "qv-native/output.hpp"

#include <fmt/format.h>

#include "qv-base/files.hpp"

namespace qv_native::sandbox {

std::expected<void, std::string> create_folder(const std::filesystem::path& folder) {
    std::error_code error;
    // A folder that is there already sets no error, so a second run can use it again.
    std::filesystem::create_directories(folder, error);
    if (error) return std::unexpected(qv_base::describe(folder, error));
    return {};
}

std::expected<void, std::string> write_output(const std::filesystem::path& path, std::span<const std::uint8_t> bytes) {
    const auto written = qv_base::write_file(path, bytes);
    if (!written) return std::unexpected(qv_base::describe(path, written.error()));
    return {};
}

std::expected<PictureSize, std::string> picture_size(const Args& args, const qv_gpu::Limits& limits) {
    // Without --size the default of PictureSize is checked too. A side equal to the limit passes.
    const PictureSize size = args.size.value_or(PictureSize{});
    const std::uint32_t largest = limits.texture_2d_side;
    if (size.width <= largest && size.height <= largest) return size;
    return std::unexpected(
        fmt::format("--size {}x{}: this GPU draws at most {}x{}", size.width, size.height, largest, largest));
}

}  // namespace qv_native::sandbox
