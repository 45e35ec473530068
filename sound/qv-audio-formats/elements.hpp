#pragma once

#include <string_view>

#include "qv-audio-formats/bytes.hpp"
#include "qv-level/xml.hpp"

namespace qv_audio_formats {

// Reads the elements of an XML file, and keeps the first thing that is missing or wrong.
class Elements : public FirstFailure {
public:
    using Node = qv_level::xml::Node;

    // The root of the document, without anything in it when the text is no XML.
    Node parse(std::string_view text);

    float num(const Node& element, std::string_view attribute);
    const Node& child(const Node& element, std::string_view name);  // the first of this name
};

}  // namespace qv_audio_formats
