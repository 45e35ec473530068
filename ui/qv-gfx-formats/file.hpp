#pragma once

#include <cstdint>
#include <expected>
#include <span>
#include <utility>
#include <vector>

#include "qv-gfx-formats/tags.hpp"

namespace qv_gfx_formats {

// Where a block of actions sits: on a frame, before the movie, at a placement, or at a button.
enum class BlockKind : std::uint8_t { Frame, Init, ClipEvent, Button };

// A movie of the user interface: menus, the head-up display, or the library of their fonts.
struct GfxFile {
    std::uint8_t version = 0;
    Rect frame_size;       // twips
    float frame_rate = 0;  // frames per second
    std::uint16_t frame_count = 0;
    std::vector<Tag> tags;  // the End tag is the last

    static std::expected<GfxFile, FormatError> parse(std::span<const std::uint8_t> bytes);

    // Shows the visitor every tag in order, a sprite before its own tags.
    template <typename Visitor>
    void walk(Visitor&& visitor) const {
        walk(tags, visitor);
    }

    std::vector<std::pair<BlockKind, std::span<const Action>>> action_blocks() const;
    const ExporterInfo* exporter_info() const;  // null when the file has none

private:
    template <typename Visitor>
    static void walk(const std::vector<Tag>& tags, Visitor& visitor) {
        for (const Tag& tag : tags) {
            visitor(tag);
            if (const auto* sprite = tag.as<Sprite>()) walk(sprite->tags, visitor);
        }
    }
};

}  // namespace qv_gfx_formats
