#pragma once

#include <expected>
#include <string>
#include <string_view>

#include "qv-base/reader.hpp"

namespace qv_materials {

using Error = qv_base::ByteError;

template <typename T>
using Result = std::expected<T, Error>;

namespace reader {

// What the three kinds of material records have in common beside numbers.
class Rd : public qv_base::Reader {
public:
    using Reader::Reader;

    // The four letters that open or close a part of the record.
    void tag(std::string_view expected);

    // A text: its length with a closing zero, the text, the zero, and as many more zeros as the length modulo 4 says.
    std::string str();

    // The record has to end here.
    void end() { expect(remaining() == 0, "trailing bytes"); }
};

}  // namespace reader
}  // namespace qv_materials
