#pragma once

#include <cstdint>
#include <expected>
#include <string>
#include <string_view>
#include <vector>

#include "qvark/archive.hpp"

namespace qvark {

// Where files lie of which only a piece is wanted: a folder, a server. Errors name the file and are texts for people.
class Storage {
public:
    virtual ~Storage() = default;
    // Exactly the bytes from `start` up to `end`.
    virtual std::expected<std::vector<std::uint8_t>, std::string> read_range(std::string_view name, std::uint64_t start,
                                                                             std::uint64_t end) const = 0;
};

// An archive's table, without the rest of the archive.
std::expected<std::vector<ArkEntry>, std::string> read_table(const Storage& storage, std::string_view name);

}  // namespace qvark
