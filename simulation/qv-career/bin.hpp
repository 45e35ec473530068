#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <expected>
#include <span>
#include <string>
#include <variant>
#include <vector>

// The file in which the game itself saves: a tree of tagged nodes, scrambled byte by byte. Its leaves hold the values;
// see leaf.hpp.
namespace qv_career::bin {

using Bytes = std::vector<std::uint8_t>;

struct Error {
    enum Kind : std::uint8_t { HeaderMissing, WrongVersion, UnbalancedMarkers };

    Kind kind;
    std::size_t value = 0;  // the version, or the byte near which the markers do not match

    std::string text() const;
    bool operator==(const Error&) const = default;
};

struct Item;

struct Node {
    std::vector<Item> items;  // leaves and nodes as they follow each other
    std::uint32_t tag = 0;    // hash::node of its name

    const Node* child(std::uint32_t child_tag) const;  // the first one; null when there is none
    const Node* child(std::string_view name) const;
};

struct Item {
    std::variant<Bytes, Node> content;

    const Bytes* leaf() const { return std::get_if<Bytes>(&content); }
    const Node* node() const { return std::get_if<Node>(&content); }
};

// What closes a node. Two markers are known; a save has one of them throughout.
inline constexpr std::uint32_t end_marker = 0xBADCADDE, other_end_marker = 0xBADCCADE;

struct Tree {
    std::vector<Item> items;
    std::uint32_t head = 0;  // the first bytes of the file, the version among them
    std::uint32_t end = end_marker;

    static std::expected<Tree, Error> parse(std::span<const std::uint8_t> bytes);  // not scrambled
    const Node* root() const;  // the first node at the top; null when there is none
    Bytes encode() const;      // the bytes that it was parsed from
};

// Scrambling twice gives the bytes back.
using ScrambleTable = std::array<std::uint8_t, 4>;
inline constexpr ScrambleTable scramble_table = {0x3B, 0xC6, 0x59, 0xA4};
Bytes scramble(std::span<const std::uint8_t> bytes, const ScrambleTable& table = scramble_table);

// A save file with the table that it was scrambled with. One that does not follow our own table tells its own: the
// marker that opens the first node is known.
struct Save {
    Tree tree;
    ScrambleTable table = scramble_table;

    static std::expected<Save, Error> read(std::span<const std::uint8_t> file);
    Bytes write() const { return scramble(tree.encode(), table); }
};

}  // namespace qv_career::bin
