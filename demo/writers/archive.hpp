#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "writers/bytes.hpp"

namespace demo {

// How an entry's bytes lie in the archive.
enum class Packing {
    none,      // as they are
    lzss,      // compressed
    literals,  // in compressed form, but without saving a byte: the longest form an entry can have
    prepared,  // `contents` is a compressed block already: the unpacked size as u32, then the stream
};

struct ArchiveEntry {
    std::string path;  // any case; archives know only the hash of the lower-case path
    Bytes contents;
    Packing packing = Packing::none;
};

namespace archive {

// An `.ark` file. The contents follow the table without gaps, in the order given here.
Bytes write(const std::vector<ArchiveEntry>& entries);

// The key under which the table lists a path.
std::uint32_t path_hash(std::string_view path);

// LZSS streams, without the unpacked size that stands before them in an archive.
Bytes compress(std::span<const std::uint8_t> input);
Bytes compress_as_literals(std::span<const std::uint8_t> input);

}  // namespace archive
}  // namespace demo
