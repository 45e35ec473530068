#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "qv-level/read.hpp"

// Chunk files: trees of 32-bit words. A chunk begins with a word that names it, and a field in it is a pair of words,
// a name and a value. The names are hashes, qv_base::crc32_register of a text.
namespace qv_level::serial {

struct Item;

struct Chunk {
    std::vector<Item> items;

    // The first chunk directly inside that begins with this name, or null.
    const Chunk* find(std::uint32_t tag) const;

    // The value of a field directly inside.
    std::optional<std::uint32_t> word_after(std::uint32_t tag) const;

    // How many of the words directly inside mark the end of something.
    std::size_t footers() const;
};

// A word, or a chunk when there is one.
struct Item {
    std::uint32_t word = 0;
    std::unique_ptr<Chunk> chunk = nullptr;

    bool is(std::uint32_t value) const { return !chunk && word == value; }
};

// The root chunk.
read::Result<Chunk> parse(std::span<const std::uint8_t> file);

}  // namespace qv_level::serial
