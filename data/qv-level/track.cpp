/*
 * Decodes the binary route network into nodes, links and sections, and derives positions on the
 * road from them. parse_lip checks the header, reads all records as plain words, and then walks
 * them again in the same order, joining each with its extra from later in the file. One Reader is
 * passed through every step and gathers failures; a failed check doesn't leave the function, so
 * the steps after it must still stay in bounds. The outcome is settled by the reader's result at
 * the end.
 */
#include "qv-level/track.hpp"

namespace qv_level::track {

using read::Reader;
using read::Result;

namespace {

template <std::size_t N>
using Record = std::array<std::uint32_t, N>;

// In words. What an element's record leaves out comes later in the file, as an extra.
constexpr std::size_t node_words = 20, link_words = 64, section_words = 13;
constexpr std::size_t node_extra_words = 12, link_extra_words = 2, section_extra_words = 4;

// In bytes, as the file begins with them.
constexpr Record<6> record_sizes = {4 * node_words,       4 * link_words,       4 * section_words,
                                    4 * node_extra_words, 4 * link_extra_words, 4 * section_extra_words};

float to_float(std::uint32_t word) {
    return std::bit_cast<float>(word);
}

// Byte 0 is the lowest: 0x0302 gives 2 for i = 0 and 3 for i = 1. i must be from 0 to 3.
std::uint32_t byte_of(std::uint32_t word, int i) {
    return word >> (8 * i) & 0xFF;
}

template <std::size_t N>
std::vector<Record<N>> read_records(Reader& in, std::uint32_t count) {
    // Once the reader has failed, the count is ignored, so no memory is taken for it.
    std::vector<Record<N>> records(in.ok() ? count : 0);
    for (Record<N>& record : records) record = in.u32s<N>();
    return records;
}

template <std::size_t N>
Record<N> read_extra(Reader& in) {
    // N counts words, so a node's extra needs 48 bytes and a link's 8.
    in.expect(in.remaining() >= 4 * N, "read past end");
    return in.u32s<N>();
}

// The list whose four slots begin at word `at`.
template <std::size_t N>
IndexList list(Reader& in, const Record<N>& record, std::size_t at, std::uint32_t count) {
    // The check only marks the reader as failed. The count must still be cut to 4, because
    // IndexList copies that many of its four slots.
    in.expect(count <= IndexList::most, "link list longer than 4", 0);
    return IndexList(std::span(record).subspan(at).template first<IndexList::most>(), std::min(count, IndexList::most));
}

Node read_node(Reader& in, const Record<node_words>& record) {
    // Word 17 packs both counts: 0x0102 means two links in and one link out.
    const std::uint32_t in_count = byte_of(record[17], 0), out_count = byte_of(record[17], 1);
    in.expect(in_count <= IndexList::most && out_count <= IndexList::most, "node link count above 4");
    NodeExtra extra;
    // This moves the reader on by one extra, so it must happen exactly once for each node, in node
    // order.
    std::ranges::transform(read_extra<node_extra_words>(in), extra.values.begin(), to_float);
    return {.links_in = list(in, record, 8, in_count),
            .links_out = list(in, record, 12, out_count),
            .orientation = {to_float(record[0]), to_float(record[1]), to_float(record[2]), to_float(record[3])},
            .extra = extra,
            .position = {to_float(record[4]), to_float(record[5]), to_float(record[6])},
            .width = to_float(record[16]),
            .word = record[18]};
}

Link read_link(Reader& in, const Record<link_words>& record) {
    // The whole record is kept because Link's accessors decode their words on demand. Only the
    // lists are unpacked here: slots from words 52 and 56, counts from the two low bytes of word
    // 60.
    const auto extra = read_extra<link_extra_words>(in);
    return {.previous = list(in, record, 52, byte_of(record[60], 0)),
            .next = list(in, record, 56, byte_of(record[60], 1)),
            .record = record,
            .extra = extra};
}

Section read_section(Reader& in, const Record<section_words>& record) {
    const auto extra = read_extra<section_extra_words>(in);
    // Word 3 is shared: its two low bytes are the list lengths and its upper half is kept as word.
    // 0x00050201 means one previous, two next and a word of 5.
    return {.previous = list(in, record, 4, byte_of(record[3], 0)),
            .next = list(in, record, 8, byte_of(record[3], 1)),
            .first_link = record[0],
            .last_link = record[1],
            .length = to_float(record[2]),
            .word = record[3] >> 16,
            .weight = to_float(extra[0]),
            .chance_low = to_float(extra[1]),
            .chance_high = to_float(extra[2]),
            .flags = extra[3]};
}

}  // namespace

Result<Lip> parse_lip(std::span<const std::uint8_t> file) {
    Reader in(file);
    // The six sizes must be exactly 80, 256, 52, 48, 8 and 16 bytes, since the word positions used
    // above hold for no other layout.
    in.expect(in.u32s<6>() == record_sizes, "unexpected record sizes", 0);
    const auto counts = in.u32s<3>();
    // An entry costs its record plus its extra, 80 + 48 = 128 bytes for a node. The counts go to
    // the reader before read_records allocates anything by them.
    for (std::size_t i = 0; i < counts.size(); ++i) in.count(counts[i], record_sizes[i] + record_sizes[i + 3]);

    // All records come first, then an extra for each of them.
    const auto nodes = read_records<node_words>(in, counts[0]);
    const auto links = read_records<link_words>(in, counts[1]);
    const auto sections = read_records<section_words>(in, counts[2]);
    Lip lip;
    // The extras lie in the order nodes, links, sections, so these three loops can't be swapped.
    for (const auto& record : nodes) lip.nodes.push_back(read_node(in, record));
    for (const auto& record : links) lip.links.push_back(read_link(in, record));
    for (const auto& record : sections) lip.sections.push_back(read_section(in, record));
    in.expect(in.remaining() == 0, "trailing bytes after the section extras");
    return in.result(std::move(lip));
}

// Nodes are visited in rising order and later ones overwrite: if nodes 2 and 5 both list link 7,
// entry 7 is 5. A link that no node lists stays empty.
std::vector<std::optional<std::uint32_t>> Lip::start_nodes() const {
    std::vector<std::optional<std::uint32_t>> starts(links.size());
    for (std::uint32_t i = 0; i < nodes.size(); ++i) {
        for (const std::uint32_t link : nodes[i].links_out) {
            // A node may name a link that doesn't exist; such an index is passed over.
            if (link < starts.size()) starts[link] = i;
        }
    }
    return starts;
}

// The middle is shifted sideways by half the width times t: on a road 10 m wide, t = 1 lies 5 m
// from the middle. t is not clamped, so larger values lie beside the road.
V3 Node::edge(float t) const {
    return position + side() * (width * 0.5f * t);
}

// Fraction 0 is edge(-1) and 1 is edge(1). With a width of 10 and a fraction of 0.25, the point
// lies 2.5 m from the low edge, the same as edge(-0.5).
V3 Node::racing_point() const {
    const V3 low = edge(-1), high = edge(1);
    return low + (high - low) * extra.racing_fraction();
}

}  // namespace qv_level::track
