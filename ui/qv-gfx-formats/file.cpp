/*
 * Parses a GFX movie's header and tags, and finds things in the parsed tags. The header is read
 * straight through, as the reader remembers a failure and the result reports it at the end.
 */
#include "qv-gfx-formats/file.hpp"

#include <algorithm>
#include <string_view>

namespace qv_gfx_formats {

std::expected<GfxFile, FormatError> GfxFile::parse(std::span<const std::uint8_t> bytes) {
    Reader in(bytes);
    const auto signature = in.raw(3);
    if (!std::ranges::equal(signature, std::string_view("GFX"))) in.fail("not a GFX file");
    GfxFile file;
    file.version = in.u8();
    // The length counts the whole file, with the signature and this field.
    if (in.u32() != bytes.size()) in.fail("GFX length field differs from the file size");
    file.frame_size = Rect::read(in);
    // Fixed point with 8 fractional bits: 0x1880 is 6272, or 24.5 frames a second.
    file.frame_rate = in.u16() / 256.0F;
    file.frame_count = in.u16();
    if (in.ok()) file.tags = in.take(tags::tags(in.raw(in.remaining())));
    return in.result(std::move(file));
}

std::vector<std::pair<BlockKind, std::span<const Action>>> GfxFile::action_blocks() const {
    std::vector<std::pair<BlockKind, std::span<const Action>>> blocks;
    // The walk enters sprites too, so their scripts are included. The spans are views into the
    // tags' own lists and copy no actions.
    walk([&](const Tag& tag) {
        if (const auto* frame = tag.as<DoAction>()) blocks.emplace_back(BlockKind::Frame, frame->actions);
        if (const auto* init = tag.as<DoInitAction>()) blocks.emplace_back(BlockKind::Init, init->actions);
        if (const auto* place = tag.as<Place>())
            for (const ClipAction& event : place->clip_actions)
                blocks.emplace_back(BlockKind::ClipEvent, event.actions);
        if (const auto* button = tag.as<DefineButton2>())
            for (const ButtonCondAction& event : button->actions) blocks.emplace_back(BlockKind::Button, event.actions);
    });
    return blocks;
}

const ExporterInfo* GfxFile::exporter_info() const {
    // Looks at the outermost tags, not into sprites.
    for (const Tag& tag : tags)
        if (const auto* info = tag.as<ExporterInfo>()) return info;
    return nullptr;
}

}  // namespace qv_gfx_formats
