/*
 * Describes XML as a tree of elements that own their children, and declares the functions that
 * turn it into bytes.
 */
#pragma once

#include <string>
#include <utility>
#include <vector>

#include "writers/bytes.hpp"

namespace demo {

// An element of an XML file: XmlElement("road", {{"width", "8"}}, {XmlElement("kerb")})
struct XmlElement {
    std::string name;
    std::vector<std::pair<std::string, std::string>> attributes;
    // A vector may hold the type that is still being defined; a plain member of that type could
    // not.
    std::vector<XmlElement> children;

    // Explicit, so that a bare string doesn't silently become an element.
    explicit XmlElement(std::string element_name,
                        std::vector<std::pair<std::string, std::string>> element_attributes = {},
                        std::vector<XmlElement> element_children = {})
        : name(std::move(element_name)),
          attributes(std::move(element_attributes)),
          children(std::move(element_children)) {}
};

namespace xml {

Bytes write(const XmlElement& root);

// Attribute values.
std::string number(float value);
std::string flag(bool value);

}  // namespace xml
}  // namespace demo
