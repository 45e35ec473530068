// The records in the game's own save.
#include <fmt/format.h>

#include <unordered_map>

#include "qv-base/byte_cursor.hpp"
#include "qv-career/hash.hpp"
#include "qv-career/leaf.hpp"
#include "qv-career/records.hpp"

namespace qv_career::records {

static std::string key_name(std::size_t slot) {
    return fmt::format("LH{}", slot);
}
static std::string value_name(std::size_t slot) {
    return fmt::format("RS{}", slot);
}

// A field that is missing or not 8 bytes long reads as 0; a slot lacking both its fields is
// therefore free.
Records Records::from_fields(const leaf::Fields& fields) {
    const auto number = [&](const std::string& name) {
        const auto bytes = fields.as<leaf::Bytes>(name);
        return bytes && bytes->size() == 8 ? qv_base::load_u64(bytes->data()) : 0;
    };
    Records records;
    for (std::size_t i = 0; i < records.slots.size(); ++i)
        records.slots[i] = {number(key_name(i)), number(value_name(i))};
    return records;
}

using Values = std::unordered_map<std::uint32_t, std::uint64_t>;  // by tag

// Writes over the bytes in place, the lowest byte of the value first. The leaf keeps its size, so
// the offsets from the scan stay valid throughout the loop.
static void overwrite(bin::Bytes& leaf, const Values& values) {
    const auto kind_of = [](std::uint32_t tag) {
        const auto known = leaf::kinds().find(tag);
        return known == leaf::kinds().end() ? leaf::Kind::Unknown : known->second;
    };
    for (const leaf::Field& field : leaf::scan(leaf, kind_of).fields) {
        const auto value = values.find(field.tag);
        if (value == values.end()) continue;
        for (std::size_t i = field.start; i < field.end; ++i)
            leaf[i] = static_cast<std::uint8_t>(value->second >> (8 * (i - field.start)));
    }
}

// `are_records` tells whether these items stand directly in a "TrackRecords" node. It is worked
// out anew for each node on the way down, so leaves elsewhere in the tree stay as they are.
static void overwrite_records(std::vector<bin::Item>& items, bool are_records, const Values& values) {
    for (bin::Item& item : items) {
        auto* leaf = std::get_if<bin::Bytes>(&item.content);
        if (leaf && are_records) overwrite(*leaf, values);
        if (auto* node = std::get_if<bin::Node>(&item.content))
            overwrite_records(node->items, node->tag == hash::node("TrackRecords"), values);
    }
}

std::expected<bin::Bytes, bin::Error> export_(std::span<const std::uint8_t> save_file, const Records& records) {
    auto save = bin::Save::read(save_file);
    if (!save) return std::unexpected(save.error());
    Values values;
    // Free slots are entered too, so that an old record in the save does not outlive the slot it
    // stood in. The key goes in whole, with its upper half.
    for (std::size_t i = 0; i < records.slots.size(); ++i) {
        values[hash::crc(key_name(i))] = records.slots[i].key;
        values[hash::crc(value_name(i))] = records.slots[i].value;
    }
    overwrite_records(save->tree.items, false, values);
    return save->write();
}

}  // namespace qv_career::records
