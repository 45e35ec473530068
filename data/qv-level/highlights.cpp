/*
 * Turns an XML file of HighlightTag elements into records. Each record draws on two elements, the
 * tag itself and its Powerplay child, through three tables that pair a name in the file with a
 * member. parse hands read_tag to the shared list reader.
 */
#include "qv-level/highlights.hpp"

#include "qv-level/fields.hpp"

namespace qv_level::highlights {

using read::Result;
using xml::Node;

namespace {

constexpr xml::Field<HighlightTag> tag_fields[] = {
    {"icon", &HighlightTag::icon},
    {"id", &HighlightTag::id, "no id"},
    {"idCRC", &HighlightTag::id_crc, "no idCRC"},
    {"relative_transform", &HighlightTag::relative_transform},
};

constexpr xml::Field<HighlightTag> powerplay_fields[] = {
    {"id", &HighlightTag::powerplay_id},
    {"idCRC", &HighlightTag::powerplay_crc, "no Powerplay idCRC"},
};

constexpr xml::Field<HighlightTag> place_fields[] = {
    {"transformation", &HighlightTag::transformation, "no transformation"},
};

Result<HighlightTag> read_tag(const Node& node) {
    const Node* powerplay = node.child("Powerplay");
    if (!powerplay) return std::unexpected(read::Error{"no Powerplay", 0});
    HighlightTag tag;
    // The tag's own tables stand on both sides of the Powerplay one, so a tag that lacks both the
    // Powerplay idCRC and transformation fails with the former.
    const std::pair<const Node*, std::span<const xml::Field<HighlightTag>>> parts[] = {
        {&node, tag_fields}, {powerplay, powerplay_fields}, {&node, place_fields}};
    for (const auto& [element, fields] : parts) {
        if (const auto read = xml::read_fields(*element, fields, tag); !read) return std::unexpected(read.error());
    }
    return tag;
}

}  // namespace

Result<std::vector<HighlightTag>> parse(std::span<const std::uint8_t> file) {
    return xml::read_list<HighlightTag>(file, "HighlightTag", read_tag);
}

}  // namespace qv_level::highlights
