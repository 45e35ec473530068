/*
 * Reads an RDHS record into one block per shader, with its groups, lists and inputs. The reader
 * moves through the record once, so the order of the statements is the order of the data. Counts
 * and tags are checked on the way, and the loops stop at the first error.
 */
#include "qv-materials/rdhs.hpp"

namespace qv_materials::rdhs {

using reader::Rd;

namespace {

std::vector<Entry> group(Rd& in) {
    std::vector<Entry> entries;
    std::uint32_t left = in.u32();
    const std::uint32_t vectors = in.u32();
    // The sum has 64 bits so that it cannot wrap around: 0xFFFFFFFF and 2 would add up to 1 in 32
    // bits and could match a wrong total.
    std::uint64_t read = 0;
    for (; left > 0 && in.ok(); --left) {
        Entry entry = {.first = in.u32()};
        entry.vectors = in.u32();
        entry.name = in.str();
        read += entry.vectors;
        entries.push_back(std::move(entry));
    }
    in.expect(read == vectors, "group nvec");
    return entries;
}

std::vector<Item> list(Rd& in) {
    std::vector<Item> items;
    for (std::uint32_t left = in.u32(); left > 0 && in.ok(); --left) {
        Item item = {.value = in.u32()};
        item.name = in.str();
        items.push_back(std::move(item));
    }
    return items;
}

Block block(Rd& in) {
    Block block = {.name = in.str()};
    in.tag("BRDH");
    // The number of groups and of lists does not stand in the record; the fixed arrays of Block
    // set it to four each.
    for (auto& entries : block.groups) entries = group(in);
    for (auto& items : block.lists) items = list(in);
    for (std::uint32_t left = in.u32(); left > 0 && in.ok(); --left) {
        Input input = {.name = in.str()};
        input.words = in.u32s<3>();
        block.inputs.push_back(std::move(input));
    }
    in.tag("ERDH");
    for (int i = 0; i < 2; ++i) {
        in.tag("SRDS");
        const std::uint32_t count = in.u32();
        // Nothing here reads entries of this part, so a count other than 0 is an error instead of
        // being skipped.
        in.expect(count == 0, "SRDS not empty");
        in.tag("ERDS");
    }
    return block;
}

}  // namespace

Result<Rdhs> Rdhs::parse(std::span<const std::uint8_t> bytes) {
    Rd in(bytes);
    Rdhs rdhs;
    in.tag("RDHS");
    in.u32();
    for (std::uint32_t left = in.u32(); left > 0 && in.ok(); --left) rdhs.blocks.push_back(block(in));
    in.tag({"DNE\0", 4});
    in.end();
    return in.result(std::move(rdhs));
}

}  // namespace qv_materials::rdhs
