#include "qv-level/track.hpp"

namespace qv_level::track {

using read::Error;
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

std::uint32_t byte_of(std::uint32_t word, int i) {
    return word >> (8 * i) & 0xFF;
}

template <std::size_t N>
Result<std::vector<Record<N>>> read_records(Reader& in, std::uint32_t count) {
    std::vector<Record<N>> records(count);
    for (Record<N>& record : records) {
        const auto next = read::words<N>(in);
        if (!next) return std::unexpected(next.error());
        record = *next;
    }
    return records;
}

template <std::size_t N>
Result<Record<N>> read_extra(Reader& in) {
    if (in.remaining() < 4 * N) return std::unexpected(in.error("read past end"));
    return read::words<N>(in);
}

// The list whose four slots begin at word `at`.
template <std::size_t N>
Result<IndexList> list(const Record<N>& record, std::size_t at, std::uint32_t count) {
    if (count > IndexList::most) return std::unexpected(Error{"link list longer than 4", 0});
    return IndexList(std::span(record).subspan(at).template first<IndexList::most>(), count);
}

Result<Node> read_node(Reader& in, const Record<node_words>& record) {
    const std::uint32_t in_count = byte_of(record[17], 0), out_count = byte_of(record[17], 1);
    if (in_count > IndexList::most || out_count > IndexList::most) {
        return std::unexpected(in.error("node link count above 4"));
    }
    const auto extra = read_extra<node_extra_words>(in);
    if (!extra) return std::unexpected(extra.error());

    Node node;
    node.orientation = {to_float(record[0]), to_float(record[1]), to_float(record[2]), to_float(record[3])};
    node.position = {to_float(record[4]), to_float(record[5]), to_float(record[6])};
    node.links_in = *list(record, 8, in_count);
    node.links_out = *list(record, 12, out_count);
    node.width = to_float(record[16]);
    node.word = record[18];
    std::ranges::transform(*extra, node.extra.values.begin(), to_float);
    return node;
}

Result<Link> read_link(Reader& in, const Record<link_words>& record) {
    const auto extra = read_extra<link_extra_words>(in);
    if (!extra) return std::unexpected(extra.error());
    const auto previous = list(record, 52, byte_of(record[60], 0));
    if (!previous) return std::unexpected(previous.error());
    const auto next = list(record, 56, byte_of(record[60], 1));
    if (!next) return std::unexpected(next.error());
    return Link{.previous = *previous, .next = *next, .record = record, .extra = *extra};
}

Result<Section> read_section(Reader& in, const Record<section_words>& record) {
    const auto extra = read_extra<section_extra_words>(in);
    if (!extra) return std::unexpected(extra.error());
    const auto previous = list(record, 4, byte_of(record[3], 0));
    if (!previous) return std::unexpected(previous.error());
    const auto next = list(record, 8, byte_of(record[3], 1));
    if (!next) return std::unexpected(next.error());
    return Section{.previous = *previous,
                   .next = *next,
                   .first_link = record[0],
                   .last_link = record[1],
                   .length = to_float(record[2]),
                   .word = record[3] >> 16,
                   .weight = to_float(extra->at(0)),
                   .chance_low = to_float(extra->at(1)),
                   .chance_high = to_float(extra->at(2)),
                   .flags = extra->at(3)};
}

// The second half of the file: an extra for each record, from which the element is made.
template <typename Element, std::size_t N>
Result<void> read_elements(Reader& in, const std::vector<Record<N>>& records,
                           Result<Element> (*read)(Reader&, const Record<N>&), std::vector<Element>& elements) {
    elements.reserve(records.size());
    for (const Record<N>& record : records) {
        auto element = read(in, record);
        if (!element) return std::unexpected(element.error());
        elements.push_back(std::move(*element));
    }
    return {};
}

}  // namespace

Result<Lip> parse_lip(std::span<const std::uint8_t> file) {
    Reader in(file);
    const auto sizes = read::words<6>(in);
    if (!sizes) return std::unexpected(sizes.error());
    if (*sizes != record_sizes) return std::unexpected(Error{"unexpected record sizes", 0});

    const auto counts = read::words<3>(in);
    if (!counts) return std::unexpected(counts.error());
    for (std::size_t i = 0; i < counts->size(); ++i) {
        const std::uint64_t size = record_sizes[i] + record_sizes[i + 3];
        if (counts->at(i) * size > in.remaining()) return std::unexpected(in.error("count exceeds data"));
    }

    const auto nodes = read_records<node_words>(in, counts->at(0));
    if (!nodes) return std::unexpected(nodes.error());
    const auto links = read_records<link_words>(in, counts->at(1));
    if (!links) return std::unexpected(links.error());
    const auto sections = read_records<section_words>(in, counts->at(2));
    if (!sections) return std::unexpected(sections.error());

    Lip lip;
    auto read = read_elements(in, *nodes, read_node, lip.nodes);
    if (read) read = read_elements(in, *links, read_link, lip.links);
    if (read) read = read_elements(in, *sections, read_section, lip.sections);
    if (!read) return std::unexpected(read.error());
    if (in.remaining() != 0) return std::unexpected(in.error("trailing bytes after the section extras"));
    return lip;
}

std::vector<std::optional<std::uint32_t>> Lip::start_nodes() const {
    std::vector<std::optional<std::uint32_t>> starts(links.size());
    for (std::uint32_t i = 0; i < nodes.size(); ++i) {
        for (const std::uint32_t link : nodes[i].links_out) {
            if (link < starts.size()) starts[link] = i;
        }
    }
    return starts;
}

Vector Node::edge(float t) const {
    const Vector across = side();
    const float distance = width * 0.5f * t;
    return {position[0] + across[0] * distance, position[1] + across[1] * distance, position[2] + across[2] * distance};
}

Vector Node::racing_point() const {
    const Vector low = edge(-1), high = edge(1);
    const float fraction = extra.racing_fraction();
    return {low[0] + (high[0] - low[0]) * fraction, low[1] + (high[1] - low[1]) * fraction,
            low[2] + (high[2] - low[2]) * fraction};
}

Vector rotate(const Quaternion& q, const Vector& v) {
    const auto& [x, y, z, w] = q;
    // v + 2w (q × v) + 2 q × (q × v), with twice the inner product taken once.
    const Vector t = {2 * (y * v[2] - z * v[1]), 2 * (z * v[0] - x * v[2]), 2 * (x * v[1] - y * v[0])};
    return {v[0] + w * t[0] + y * t[2] - z * t[1], v[1] + w * t[1] + z * t[0] - x * t[2],
            v[2] + w * t[2] + x * t[1] - y * t[0]};
}

}  // namespace qv_level::track
