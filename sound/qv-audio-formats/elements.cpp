/*
 * Looks things up in an XML tree for callers that check for errors once, at the end. A failed
 * lookup is noted through `expect` and answered with 0 or an empty node, so reading can go on.
 */
#include "qv-audio-formats/elements.hpp"

#include "qv-base/byte_cursor.hpp"
#include "qv-base/numbers.hpp"
#include "qv-base/text.hpp"

namespace qv_audio_formats {

Elements::Node Elements::parse(std::string_view text) {
    auto root = qv_level::xml::parse(qv_base::bytes_of(text));
    expect(root.has_value(), "{}", root ? "" : root.error().text());
    return root ? *std::move(root) : Node{};
}

float Elements::num(const Node& element, std::string_view attribute) {
    const std::string* text = element.attr(attribute);
    expect(text != nullptr, "<{}> has no {} attribute", element.name, attribute);
    // `expect` only notes the failure, so the null pointer has to be caught here.
    if (!text) return 0;
    const auto number = qv_base::parse_f32(qv_base::trim(*text));
    expect(number.has_value(), "<{}> {}=\"{}\" is not a number", element.name, attribute, *text);
    return number.value_or(0.0f);
}

const Elements::Node& Elements::child(const Node& element, std::string_view name) {
    // Static, because the caller gets a reference that must outlive this call.
    static const Node none;
    const Node* found = element.child(name);
    expect(found != nullptr, "missing <{}>", name);
    return found ? *found : none;
}

}  // namespace qv_audio_formats
