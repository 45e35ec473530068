#pragma once

#include <cstdint>
#include <expected>
#include <filesystem>
#include <span>
#include <string>

#include "qv-gpu/gpu.hpp"
#include "qv-native/args.hpp"

// What the options say of the files that the program is asked to write. Errors are for people.
namespace qv_native::sandbox {

std::expected<void, std::string> create_folder(const std::filesystem::path& folder);  // with those above it
std::expected<void, std::string> write_output(const std::filesystem::path& path, std::span<const std::uint8_t> bytes);

// As large as asked for, if the graphics card can draw that.
std::expected<PictureSize, std::string> picture_size(const Args& args, const qv_gpu::Limits& limits);

}  // namespace qv_native::sandbox
