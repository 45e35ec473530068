#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "writers/bytes.hpp"

namespace demo {

using Colour = std::array<std::uint8_t, 4>;  // red, green, blue, alpha

struct Picture {
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    std::vector<Colour> pixels;  // rows from top to bottom

    // Asks for the colour of every pixel.
    static Picture paint(std::uint32_t width, std::uint32_t height,
                         const std::function<Colour(std::uint32_t x, std::uint32_t y)>& colour);
    // The same picture in half the size.
    Picture half() const;
};

enum class Pixels {
    bc1,    // opaque, 4 bits for a pixel
    bc3,    // with alpha, 8 bits for a pixel
    plain,  // 32 bits for a pixel
};

// What the header of a DDS file says. The payload is every face, each with its levels from the largest on.
struct DdsHeader {
    std::uint32_t width = 4;
    std::uint32_t height = 4;
    std::uint32_t mips = 1;
    std::uint32_t depth = 0;    // of a volume; 0 for a flat image
    std::string code = "DXT1";  // empty for uncompressed pixels
    bool cube = false;
};

namespace textures {

Bytes dds(const DdsHeader& header, const Bytes& payload);
Bytes dds(const Picture& picture, Pixels pixels);              // with all its levels, down to a single pixel
Bytes dds(const std::vector<Picture>& levels, Pixels pixels);  // each half as large as the one before

struct Texture {
    std::uint32_t identifier;  // by which models name it
    std::string name;
    Bytes dds;
};

// A texture container: everything in one entry.
Bytes container(const std::vector<Texture>& all);

// Small images in the container, the full-size ones in its companion.
struct Streamed {
    Bytes container;
    Bytes companion;
};
struct StreamedTexture {
    Texture small;
    Bytes full_size;
};
Streamed streamed_container(const std::vector<StreamedTexture>& all);

}  // namespace textures
}  // namespace demo
