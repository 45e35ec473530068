/*
 * Unpacks a scrambled save into a tree of nodes and leaves and packs it into the same bytes again.
 * Save::read first unscrambles with the built-in table; if the version then comes out wrong, it
 * derives a table from the file itself and parses once more. Parsing keeps the header bytes and
 * the end marker beside the items, because encoding needs both. The table stays in the Save, so
 * that writing scrambles the way the file was read.
 */
#include "qv-career/bin.hpp"

#include <fmt/format.h>

#include <cstring>
#include <optional>
#include <utility>

#include "qv-base/byte_cursor.hpp"
#include "qv-career/hash.hpp"

namespace qv_career {

using qv_base::load_u16;
using qv_base::load_u32;

// A begin marker is followed by the node's tag. What stands between markers is a leaf; nothing tells its length.
static constexpr std::uint32_t begin_marker = 0xCDAB0DF0;
static constexpr std::size_t marker_size = 4, header_size = 4;
static constexpr std::uint16_t version = 3;
// The stack in Tree::parse also holds an entry for the file, so 64 nested nodes pass and a 65th is
// refused.
static constexpr std::size_t deepest_nesting = 64;

std::string bin::Error::text() const {
    switch (kind) {
        case HeaderMissing:
            return "file shorter than its header";
        case WrongVersion:
            return fmt::format("bin version {}, expected {}", value, version);
        case UnbalancedMarkers:
            break;
    }
    return fmt::format("unbalanced begin/end markers near byte {}", value);
}

const bin::Node* bin::Node::child(std::uint32_t child_tag) const {
    for (const Item& item : items)
        if (item.node() && item.node()->tag == child_tag) return item.node();
    return nullptr;
}

const bin::Node* bin::Node::child(std::string_view name) const {
    return child(hash::node(name));
}

const bin::Node* bin::Tree::root() const {
    for (const Item& item : items)
        if (item.node()) return item.node();
    return nullptr;
}

// Goes byte by byte, since leaves may have any length and a marker can begin at any offset after
// the header.
static bool contains(std::span<const std::uint8_t> bytes, std::uint32_t marker) {
    for (std::size_t at = header_size; at + marker_size <= bytes.size(); ++at)
        if (load_u32(&bytes[at]) == marker) return true;
    return false;
}

std::expected<bin::Tree, bin::Error> bin::Tree::parse(std::span<const std::uint8_t> bytes) {
    if (bytes.size() < header_size) return std::unexpected(Error{Error::HeaderMissing});
    if (const std::uint16_t found = load_u16(&bytes[2]); found != version)
        return std::unexpected(Error{Error::WrongVersion, found});

    // The other marker is chosen only when it occurs and the usual one does not. If both occur,
    // the usual one closes nodes and the other is plain leaf data.
    const std::uint32_t end =
        contains(bytes, other_end_marker) && !contains(bytes, end_marker) ? other_end_marker : end_marker;
    // With fewer than four bytes left this gives 0, which equals none of the markers, so a short
    // tail ends up in a leaf.
    const auto marker_at = [&](std::size_t at) { return bytes.size() - at >= marker_size ? load_u32(&bytes[at]) : 0; };
    const auto unbalanced = [](std::size_t at) { return std::unexpected(Error{Error::UnbalancedMarkers, at}); };

    std::vector<Node> open(1);  // the first one stands for the file
    std::size_t at = header_size;
    while (at < bytes.size()) {
        const std::uint32_t marker = marker_at(at);
        if (marker == begin_marker) {
            if (bytes.size() - at < 2 * marker_size || open.size() > deepest_nesting) return unbalanced(at);
            open.push_back({{}, load_u32(&bytes[at + marker_size])});
            at += 2 * marker_size;
        } else if (marker == end) {
            if (open.size() == 1) return unbalanced(at);
            // The node moves out before the pop destroys its place on the stack; after that the
            // back is its parent, or the entry for the file.
            Node node = std::move(open.back());
            open.pop_back();
            open.back().items.push_back({std::move(node)});
            at += marker_size;
        } else {
            // No marker starts at this byte, so a leaf holds at least one byte. It runs up to the
            // next marker or the end of the file, so parsing never puts two leaves side by side.
            const std::size_t begin = at++;
            while (at < bytes.size() && marker_at(at) != begin_marker && marker_at(at) != end) ++at;
            const auto leaf = bytes.subspan(begin, at - begin);
            open.back().items.push_back({Bytes(leaf.begin(), leaf.end())});
        }
    }
    if (open.size() > 1) return unbalanced(bytes.size());
    return Tree{std::move(open.front().items), load_u32(bytes.data()), end};
}

static void append(bin::Bytes& out, std::uint32_t value) {
    for (int shift = 0; shift < 32; shift += 8) out.push_back(static_cast<std::uint8_t>(value >> shift));
}

static void append(bin::Bytes& out, const std::vector<bin::Item>& items, std::uint32_t end) {
    for (const bin::Item& item : items) {
        if (const bin::Bytes* leaf = item.leaf()) {
            out.insert(out.end(), leaf->begin(), leaf->end());
            continue;
        }
        append(out, begin_marker);
        append(out, item.node()->tag);
        append(out, item.node()->items, end);
        append(out, end);
    }
}

bin::Bytes bin::Tree::encode() const {
    Bytes bytes;
    append(bytes, head);
    append(bytes, items, end);
    return bytes;
}

// The byte at position 5 is XORed with 5 and table[1], which is 0x05 ^ 0xC6 = 0xC3 for our own
// table. Only the low byte of the position counts, so position 256 acts as 0 again.
bin::Bytes bin::scramble(std::span<const std::uint8_t> bytes, const ScrambleTable& table) {
    Bytes scrambled(bytes.begin(), bytes.end());
    for (std::size_t i = 0; i < scrambled.size(); ++i)
        scrambled[i] ^= static_cast<std::uint8_t>(i) ^ table[i % table.size()];
    return scrambled;
}

// The marker of the first node is known, but not what stands before it. In the right place it also gives the version.
static std::optional<bin::ScrambleTable> table_of(std::span<const std::uint8_t> file) {
    for (std::size_t begin = header_size; begin + marker_size <= file.size(); ++begin) {
        bin::ScrambleTable table;
        // Four neighbouring positions fill all four entries: from position 5 on, these are entries
        // 1, 2, 3 and 0. XORing the scrambled byte with its position and the expected marker byte
        // leaves the entry.
        for (std::size_t i = 0; i < marker_size; ++i) {
            const std::size_t at = begin + i;
            table[at % table.size()] = static_cast<std::uint8_t>(file[at] ^ at ^ (begin_marker >> (8 * i)));
        }
        if (load_u16(&bin::scramble(file.first(header_size), table)[2]) == version) return table;
    }
    return std::nullopt;
}

std::expected<bin::Save, bin::Error> bin::Save::read(std::span<const std::uint8_t> file) {
    Save save;
    auto tree = Tree::parse(scramble(file));
    // Only a wrong version hints at another table; other errors are returned as they are. If no
    // table is found, the first error stays, otherwise the second attempt decides.
    if (!tree && tree.error().kind == Error::WrongVersion) {
        if (const auto table = table_of(file)) {
            save.table = *table;
            tree = Tree::parse(scramble(file, save.table));
        }
    }
    if (!tree) return std::unexpected(tree.error());
    save.tree = *std::move(tree);
    return save;
}

}  // namespace qv_career
