#pragma once

#include <gtest/gtest.h>

#include <array>
#include <bit>
#include <cstring>
#include <map>
#include <string>
#include <vector>

#include "writers/bytes.hpp"

namespace demo {

// Looks into a packfile's bytes by its header and its fixup tables, for the writers' own tests. It believes the file;
// a place outside of it throws.
struct PackfileView {
    struct Place {
        std::uint32_t section;
        std::uint32_t offset;
        auto operator<=>(const Place&) const = default;
    };

    const Bytes& file;
    std::map<Place, Place> pointers;
    std::vector<std::pair<std::string, Place>> objects;

    explicit PackfileView(const Bytes& bytes) : file(bytes) {
        for (std::uint32_t section = 0; section < word(20); ++section) {
            const auto table = [&](int first_field, std::uint32_t words, auto use) {
                const std::uint32_t end = header(section, first_field + 1);
                for (std::uint32_t at = header(section, first_field); at + 4 * words <= end; at += 4 * words) {
                    const std::uint32_t record = header(section, 0) + at;
                    if (word(record) == 0xFFFFFFFF) break;
                    use(word(record), word(record + 4), words == 3 ? word(record + 8) : 0);
                }
            };
            table(1, 2, [&](auto from, auto to, auto) { pointers[{section, from}] = {section, to}; });
            table(2, 3, [&](auto from, auto where, auto to) { pointers[{section, from}] = {where, to}; });
            table(3, 3, [&](auto from, auto where, auto name) {
                objects.push_back({text({where, name}), {section, from}});
            });
        }
    }

    std::uint32_t word(std::size_t at) const {
        return file.at(at) | file.at(at + 1) << 8 | file.at(at + 2) << 16 |
               static_cast<std::uint32_t>(file.at(at + 3)) << 24;
    }
    // Field 0 is where the section's data starts; the next six are offsets from there.
    std::uint32_t header(std::uint32_t section, int field) const { return word(64 + 48 * section + 20 + 4 * field); }

    std::size_t position(Place place) const { return header(place.section, 0) + place.offset; }
    std::uint32_t u32(Place place, std::uint32_t offset = 0) const { return word(position(place) + offset); }
    float f32(Place place, std::uint32_t offset = 0) const { return std::bit_cast<float>(u32(place, offset)); }
    std::string text(Place place) const {
        std::string result;
        for (std::size_t at = position(place); file.at(at) != 0; ++at) result += static_cast<char>(file[at]);
        return result;
    }
    Place follow(Place place, std::uint32_t offset = 0) const {
        return pointers.at({place.section, place.offset + offset});
    }

    // The place of the only object, or of the `number`th one, of a class.
    Place object(const std::string& class_name, int number = 0) const {
        for (const auto& [name, place] : objects)
            if (name == class_name && number-- == 0) return place;
        throw std::out_of_range("no object of class " + class_name);
    }
    // The description of a class.
    Place class_record(const std::string& class_name) const {
        for (const auto& [name, place] : objects)
            if (name == "hkClass" && text(follow(place)) == class_name) return place;
        throw std::out_of_range("no description of class " + class_name);
    }
    // The place of a member inside an object, found through the class's description (not its parents').
    Place member(Place object_place, const std::string& class_name, const std::string& member_name) const {
        const Place record = class_record(class_name);
        const Place members = follow(record, 24);
        for (std::uint32_t i = 0; i < u32(record, 28); ++i) {
            const Place member_record = {members.section, members.offset + 24 * i};
            if (text(follow(member_record)) == member_name)
                return {object_place.section, object_place.offset + (u32(member_record, 16) >> 16)};
        }
        throw std::out_of_range("class " + class_name + " has no member " + member_name);
    }
};

}  // namespace demo
