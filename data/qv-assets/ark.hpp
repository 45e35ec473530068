#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "qvark/archive.hpp"

// Opened archives, as every loader sees them.
namespace qv_assets::ark {

using qvark::ArkEntry;

class ArkSource {
public:
    virtual ~ArkSource() = default;

    virtual std::span<const ArkEntry> entries() const = 0;  // sorted by hash

    // An entry's contents, or nothing when they cannot be had.
    virtual std::optional<std::vector<std::uint8_t>> read(const ArkEntry& entry) const = 0;

    // At most the first `count` bytes of the contents. It reads only head_size(count) stored bytes, so it is the way to
    // look at a header or to tell what an entry is.
    virtual std::optional<std::vector<std::uint8_t>> head(const ArkEntry& entry, std::uint32_t count) const = 0;
};

// The first entry with this hash, or null.
const ArkEntry* find(std::span<const ArkEntry> entries, std::uint32_t hash);

// The hash of an entry's name with ".stream" behind it. A model keeps its buffers in such an entry.
std::uint32_t stream_hash(std::uint32_t hash);

// As many stored bytes as `count` bytes of contents can need: a flag byte for each eight of them, and the size in
// front.
constexpr std::uint64_t head_size(std::uint32_t count) {
    return std::uint64_t{count} + count / 8 + 20;
}

// The first `count` bytes of an entry's contents from the first of its stored bytes, fewer when those run out.
std::optional<std::vector<std::uint8_t>> decode_head(const ArkEntry& entry, std::span<const std::uint8_t> stored_start,
                                                     std::uint32_t count);

// What an entry holds. Irds, Rdhs and Cxf are material records, Sxet a texture container, Gfx a movie of the menus.
enum class Kind : std::uint8_t { Irds, Rdhs, Cxf, Sxet, Gfx, Havok, Model, Params, Text, Binary };

// Tells the kind by the first bytes; 16 are enough.
Kind sniff(std::span<const std::uint8_t> contents);

// An archive in memory, which must outlive it.
class MemArk final : public ArkSource {
public:
    static std::optional<MemArk> create(std::span<const std::uint8_t> archive);

    std::span<const ArkEntry> entries() const override { return entries_; }
    std::optional<std::vector<std::uint8_t>> read(const ArkEntry& entry) const override;
    std::optional<std::vector<std::uint8_t>> head(const ArkEntry& entry, std::uint32_t count) const override;

private:
    MemArk(std::span<const std::uint8_t> archive, std::vector<ArkEntry> entries)
        : archive_(archive), entries_(std::move(entries)) {}

    std::span<const std::uint8_t> archive_;
    std::vector<ArkEntry> entries_;
};

}  // namespace qv_assets::ark
