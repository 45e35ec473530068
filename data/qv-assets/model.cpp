/*
 * Turns an entry's bytes into a Model and works out where its buffer data begin. A reader walks
 * the header, the declarations and the node table in turn, moving one position along, and so finds
 * the root block; nodes, sections and bounds are then reached by offsets from that block. The
 * steps fill one shared model, and the first error ends the reading. Bindings come last, as they
 * need the nodes and both record sections. Locating the buffer data is a separate call on the
 * finished model, with the same entry.
 */
#include "qv-assets/model.hpp"

#include <algorithm>
#include <cmath>

#include "qv-base/reader.hpp"

namespace qv_assets::model {

namespace {

using bytes::Error;
using bytes::Result;
using bytes::u32_at;
using qv_base::load_u32;

constexpr std::uint32_t magic = 0x00080001;
constexpr std::size_t smallest_entry = 48;
constexpr std::uint32_t plain_header_size = 16;  // what the header gives as its size when there is no prefix

constexpr std::uint64_t decl_head_size = 12;
constexpr std::uint64_t element_size = 20;
constexpr std::uint32_t highest_element_count = 16;

constexpr std::uint64_t node_size = 80;
constexpr std::uint32_t node_tag = 0x88888888;
constexpr std::uint32_t bounds_offset = 48;
constexpr std::uint64_t bound_size = 64;
constexpr std::uint64_t pass_size = 36;
constexpr std::uint64_t member_size = 32;
constexpr std::uint64_t stream_record_size = 28;
constexpr std::uint64_t index_record_size = 16;

qv_math::V3 point(const std::array<float, 12>& floats, std::size_t first) {
    return {floats[first], floats[first + 1], floats[first + 2]};
}
std::array<float, 4> four(const std::array<float, 12>& floats, std::size_t first) {
    return {floats[first], floats[first + 1], floats[first + 2], floats[first + 3]};
}

// Judges seven words by how they fit together. The product is taken in 64 bits so that it cannot
// wrap. With a stride of 32 and 3 vertices 96 bytes are used, so sizes from 96 to 111 pass; a
// record of zeros fails by its stride.
bool is_stream_record(const std::uint8_t* record) {
    const auto word = [&](std::size_t index) { return load_u32(record + 4 * index); };
    const std::uint64_t size = word(2);
    const std::uint32_t stride = word(3);
    const std::uint64_t used = std::uint64_t{stride} * word(4);
    return word(0) == 0 && word(5) == 0 && word(6) == 0 && stride >= 4 && stride <= 256 && stride % 4 == 0 &&
           used <= size && size < used + 16;
}

// Far weaker than the stream test, as two zero words are enough; sections() therefore tries it
// second.
bool is_index_record(const std::uint8_t* record) {
    return load_u32(record) == 0 && load_u32(record + 8) == 0;
}

// Follows an entry from section to section. `position_` stands at the next one.
class ModelReader {
public:
    // The budget for nested_records(): an entry of 1000 bytes allows 4000 bytes of pass and member
    // records in all.
    explicit ModelReader(std::span<const std::uint8_t> entry) : entry_(entry), unread_(entry.size() * 4) {}

    Result<Model> read();

private:
    Result<void> header();
    Result<void> decls();
    Result<void> node_table();
    Result<void> nodes();
    void sections();
    std::span<const std::uint8_t> section(const RootPair& pair, std::uint64_t size,
                                          bool (*test)(const std::uint8_t*)) const;
    Result<void> bounds();
    Result<Bound> bound(std::uint64_t start);
    Result<PassRecord> pass(std::uint64_t start);

    // `count` records from `start` on, or an error at the place where they would end.
    Result<std::span<const std::uint8_t>> records(std::uint64_t start, std::uint64_t count, std::uint64_t size,
                                                  std::string_view what) const;
    Result<std::span<const std::uint8_t>> nested_records(std::uint64_t start, std::uint64_t count, std::uint64_t size,
                                                         std::string_view what);

    std::span<const std::uint8_t> entry_;
    std::uint64_t position_ = 0;
    std::uint64_t unread_;
    Model model_;
};

Result<Model> ModelReader::read() {
    // The order is fixed: header() and decls() leave position_ where the next step starts, and
    // nodes() needs the root block and the positions that node_table() stored.
    for (const auto step : {&ModelReader::header, &ModelReader::decls, &ModelReader::node_table, &ModelReader::nodes}) {
        if (const auto read = (this->*step)(); !read) return std::unexpected(read.error());
    }
    sections();
    if (const auto read = bounds(); !read) return std::unexpected(read.error());
    model_.resolve_bindings(entry_);
    return std::move(model_);
}

Result<std::span<const std::uint8_t>> ModelReader::records(std::uint64_t start, std::uint64_t count, std::uint64_t size,
                                                           std::string_view what) const {
    // A count has at most 32 bits and a record at most 80 bytes, so the product cannot overflow 64
    // bits.
    const auto range = qv_base::sub_range(entry_, start, count * size);
    if (!range) return std::unexpected(Error{what, start + count * size});
    return *range;
}

// Records below records could all be the same ones, and so multiply without end. Honest files share few.
Result<std::span<const std::uint8_t>> ModelReader::nested_records(std::uint64_t start, std::uint64_t count,
                                                                  std::uint64_t size, std::string_view what) {
    const auto range = records(start, count, size, what);
    if (!range) return range;
    // Bytes are charged again each time they are named. Once the sum would pass the budget the
    // whole parse fails, which bounds both time and memory.
    if (range->size() > unread_) return std::unexpected(Error{what, start});
    unread_ -= range->size();
    return range;
}

Result<void> ModelReader::header() {
    if (entry_.size() < smallest_entry || load_u32(entry_.data()) != magic) return std::unexpected(Error{"magic", 0});
    const std::uint32_t size = load_u32(&entry_[4]);
    if (size != plain_header_size) {
        auto prefix = parse_prefix(entry_);
        if (!prefix) return std::unexpected(prefix.error());
        model_.prefix = std::move(*prefix);
    }
    // The size counts from byte 8: a plain header of 16 ends at 24. It is not compared with the
    // entry here; the records() call that opens decls() does that.
    position_ = std::uint64_t{size} + 8;
    return {};
}

Result<void> ModelReader::decls() {
    const auto count = records(position_, 1, 4, "header");
    if (!count) return std::unexpected(count.error());
    position_ += 4;
    // A false count cannot keep the loop going for long: each round takes at least the 12 bytes of
    // a head, and records() fails at the end of the entry.
    for (std::uint32_t left = load_u32(count->data()); left > 0; --left) {
        const auto head = records(position_, 1, decl_head_size, "decl");
        if (!head) return std::unexpected(head.error());
        const std::uint32_t element_count = load_u32(&(*head)[8]);
        if (load_u32(&(*head)[4]) != 0 || element_count > highest_element_count)
            return std::unexpected(Error{"decl", position_});
        const auto elements = records(position_ + decl_head_size, element_count, element_size, "decl");
        if (!elements) return std::unexpected(elements.error());

        Decl decl = {load_u32(head->data()), {}};
        decl.elements.reserve(element_count);
        for (std::size_t at = 0; at < elements->size(); at += element_size) {
            const auto word = [&](std::size_t index) { return load_u32(&(*elements)[at + 4 * index]); };
            decl.elements.push_back({word(0), word(1), word(2), word(3), word(4)});
        }
        model_.decls.push_back(std::move(decl));
        position_ += decl_head_size + elements->size();
    }
    return {};
}

// The positions of the nodes, and behind them, from the next multiple of 16 on, the root block.
Result<void> ModelReader::node_table() {
    const auto count = records(position_, 1, 4, "n_nodes");
    if (!count) return std::unexpected(count.error());
    const auto positions = records(position_ + 4, load_u32(count->data()), 4, "node table");
    if (!positions) return std::unexpected(positions.error());
    for (std::size_t at = 0; at < positions->size(); at += 4)
        model_.node_positions.push_back(load_u32(&(*positions)[at]));

    // Setting the low four bits and adding one gives the next multiple of 16 past the table's end:
    // 100 becomes 112, and so does 96, though it is a multiple already. Everything read after this
    // is placed relative to the result.
    model_.root = ((position_ + 4 + positions->size()) | 15) + 1;
    const auto root = records(model_.root, 1, 32, "root");
    if (!root) return std::unexpected(root.error());
    for (std::size_t i = 0; i < model_.root_pairs.size(); ++i)
        model_.root_pairs[i] = {load_u32(&(*root)[8 * i]), load_u32(&(*root)[8 * i + 4])};
    return {};
}

Result<void> ModelReader::nodes() {
    for (const std::uint32_t position : model_.node_positions) {
        const std::uint64_t start = model_.root + position;
        const auto record = records(start, 1, node_size, "node");
        if (!record) return std::unexpected(record.error());
        if (load_u32(record->data()) != node_tag) return std::unexpected(Error{"node", start});
        // Twelve floats from byte 16 end at 64, inside the 80 bytes that records() has checked, so
        // there is a value to take. The binding is the word right behind them.
        const auto numbers = floats(*record, 16).value();
        model_.nodes.push_back({.index_record = {},
                                .stream_record = {},
                                .box = {point(numbers, 0), point(numbers, 4)},
                                .sphere = four(numbers, 8),
                                .binding = load_u32(&(*record)[64])});
    }
    return {};
}

// The root block does not say what its sections hold, but their records give them away.
void ModelReader::sections() {
    // A pair that fits neither test is passed over without an error, and the first section of each
    // kind wins. The section offsets are kept for resolve_bindings(), which turns record offsets
    // into indices.
    for (const RootPair& pair : model_.root_pairs) {
        if (pair.count == 0 || pair.offset == bounds_offset) continue;
        if (const auto streams = section(pair, stream_record_size, is_stream_record); !streams.empty()) {
            if (model_.stream_section) continue;
            model_.stream_section = pair.offset;
            for (std::size_t at = 0; at < streams.size(); at += stream_record_size) {
                const auto word = [&](std::size_t index) { return load_u32(&streams[at + 4 * index]); };
                model_.stream_records.push_back({word(1), word(2), word(3), word(4)});
            }
        } else if (const auto indices = section(pair, index_record_size, is_index_record); !indices.empty()) {
            if (model_.index_section) continue;
            model_.index_section = pair.offset;
            for (std::size_t at = 0; at < indices.size(); at += index_record_size)
                model_.index_records.push_back({load_u32(&indices[at + 4]), load_u32(&indices[at + 12])});
        }
    }
}

// The section's records when all of them pass the test, else nothing.
std::span<const std::uint8_t> ModelReader::section(const RootPair& pair, std::uint64_t size,
                                                   bool (*test)(const std::uint8_t*)) const {
    // A range beyond the entry counts as a failed test, not as an error, since the record size is
    // only being tried out.
    const auto range = records(model_.root + pair.offset, pair.count, size, "section");
    if (!range) return {};
    for (std::size_t at = 0; at < range->size(); at += size) {
        if (!test(&(*range)[at])) return {};
    }
    return *range;
}

// The bounds need no test, as their place is fixed: the pair whose offset is 48. A model without
// such a pair is read with no bounds.
Result<void> ModelReader::bounds() {
    const auto pair = std::ranges::find_if(
        model_.root_pairs, [](const RootPair& root) { return root.count > 0 && root.offset == bounds_offset; });
    if (pair == model_.root_pairs.end()) return {};
    for (std::uint64_t i = 0; i < pair->count; ++i) {
        auto next = bound(model_.root + bounds_offset + bound_size * i);
        if (!next) return std::unexpected(next.error());
        model_.bounds.push_back(std::move(*next));
    }
    return {};
}

// A bound holds its pass count, the offset of its passes from the root block, and from byte 16 to
// its end twelve floats: the sphere, then the two corners of the box, each with a fourth float
// that is left out.
Result<Bound> ModelReader::bound(std::uint64_t start) {
    const auto record = records(start, 1, bound_size, "bounds");
    if (!record) return std::unexpected(record.error());
    const auto numbers = floats(*record, 16).value();
    Bound bound = {{}, four(numbers, 0), {point(numbers, 4), point(numbers, 8)}};

    const std::uint64_t passes = model_.root + load_u32(&(*record)[4]);
    const std::uint32_t count = load_u32(record->data());
    // Claims all the passes at once. This also makes sure that they lie in the entry, which pass()
    // relies on.
    if (const auto range = nested_records(passes, count, pass_size, "records"); !range)
        return std::unexpected(range.error());
    for (std::uint64_t i = 0; i < count; ++i) {
        auto next = pass(passes + pass_size * i);
        if (!next) return std::unexpected(next.error());
        bound.passes.push_back(std::move(*next));
    }
    return bound;
}

// The caller must have checked that the 36 bytes at `start` lie in the entry. Members draw on the
// same budget as passes, since many passes may name the same ones.
Result<PassRecord> ModelReader::pass(std::uint64_t start) {
    const std::uint8_t* record = &entry_[start];
    if (load_u32(record + 8) != 0xFFFFFFFF) return std::unexpected(Error{"record", start});
    const auto members = nested_records(model_.root + load_u32(record), load_u32(record + 12), member_size, "members");
    if (!members) return std::unexpected(members.error());
    PassRecord pass = {{}, load_u32(record + 28)};
    pass.members.reserve(members->size() / member_size);
    for (std::size_t at = 0; at < members->size(); at += member_size) {
        const std::uint8_t* member = &(*members)[at];
        pass.members.push_back({load_u32(member + 8), load_u32(member + 16), load_u32(member + 20)});
    }
    return pass;
}

}  // namespace

// fmin and fmax return the other operand when one is not a number; with std::min and std::max the
// result would depend on the order of the operands.
qv_math::Aabb unite(const qv_math::Aabb& a, const qv_math::Aabb& b) {
    return {{std::fmin(a.min.x, b.min.x), std::fmin(a.min.y, b.min.y), std::fmin(a.min.z, b.min.z)},
            {std::fmax(a.max.x, b.max.x), std::fmax(a.max.y, b.max.y), std::fmax(a.max.z, b.max.z)}};
}

Result<Model> Model::parse(std::span<const std::uint8_t> entry) {
    return ModelReader(entry).read();
}

// A binding is 16 bytes: a zero, the offsets of an index and a stream record, and a 4. A node
// whose binding has another form, or points at no record, is left as it is, without an error.
void Model::resolve_bindings(std::span<const std::uint8_t> entry) {
    if (!index_section || !stream_section) return;
    // The index of the record that lies at `offset`, if one does.
    const auto record_at = [](std::uint64_t offset, std::uint64_t section, std::uint64_t size,
                              std::size_t count) -> std::optional<std::uint32_t> {
        // The comparison comes first because the subtraction is unsigned and would wrap. With a
        // section at 112 and records of 28 bytes, offset 168 gives index 2, while 170 lies inside
        // a record and gives nothing.
        if (offset < section || (offset - section) % size != 0 || (offset - section) / size >= count)
            return std::nullopt;
        return static_cast<std::uint32_t>((offset - section) / size);
    };
    for (ModelNode& node : nodes) {
        const auto binding = qv_base::sub_range(entry, root + node.binding, 16);
        if (!binding || load_u32(binding->data()) != 0 || load_u32(&(*binding)[12]) != 4) continue;
        const auto index = record_at(load_u32(&(*binding)[4]), *index_section, index_record_size, index_records.size());
        const auto stream =
            record_at(load_u32(&(*binding)[8]), *stream_section, stream_record_size, stream_records.size());
        if (!index || !stream) continue;
        node.index_record = index;
        node.stream_record = stream;
    }
}

StreamLocation Model::stream_loc(std::span<const std::uint8_t> entry) const {
    using enum StreamLocation::Where;
    if (prefix) return {InEntry, prefix->streams_end};

    // Buffer data in the entry are its last bytes, eight bytes behind their own size. That size may differ a little
    // from where the last vertex ends.
    if (!stream_records.empty()) {
        // The furthest end of a stream is the first guess at the size. It is signed because the
        // search below may go under zero.
        std::int64_t end = 0;
        for (const StreamRecord& stream : stream_records)
            end = std::max(end, std::int64_t{stream.offset} + stream.size);
        constexpr std::int64_t tolerance = 40;
        const auto length = static_cast<std::int64_t>(entry.size());
        // Tries 81 sizes and takes the smallest that confirms itself. In an entry of 10000 bytes a
        // size of 3990 would begin at 6010, so the word at 6002 must be 3990.
        for (std::int64_t size = end - tolerance; size <= end + tolerance; ++size) {
            const std::int64_t start = length - size;
            if (size < 0 || start < 8) continue;
            if (load_u32(&entry[static_cast<std::size_t>(start - 8)]) == size)
                return {InEntry, static_cast<std::uint64_t>(start)};
        }
    }
    if (entry.size() < 8) return {};
    const std::uint8_t* tail = entry.data() + entry.size() - 8;
    // Two words of 1 at the very end mark buffer data that are kept in the companion entry;
    // anything else leaves the place unknown.
    return load_u32(tail) == 1 && load_u32(tail + 4) == 1 ? StreamLocation{Companion} : StreamLocation{};
}

Result<Prefix> parse_prefix(std::span<const std::uint8_t> entry) {
    constexpr std::uint64_t a_size = 24;
    constexpr std::uint64_t b_size = 36;
    qv_base::Reader in(entry, 4);
    const auto [size, a_count, a_offset, b_count, b_offset] = in.u32s<5>();
    // The offsets count from byte 8, so the first records begin at 24, right behind these five
    // words. With 2 of the first kind and 3 of the second, the second begin at 16 + 48 = 64 and
    // the size must be 64 + 108 = 172. ModelReader::header() then goes on at 180.
    in.expect(
        a_offset == 16 && b_count != 0 && b_offset == 16 + a_size * a_count && size == b_offset + b_size * b_count,
        "prefix B", 4);

    Prefix prefix;
    for (std::uint32_t left = a_count; left > 0 && in.ok(); --left) prefix.a_records.push_back(in.u32s<6>());
    std::uint64_t streams_size = 0;
    for (std::uint32_t left = b_count; left > 0 && in.ok(); --left) {
        const auto w = in.u32s<9>();
        prefix.b_records.push_back({{w[0], w[1], w[2]}, {w[3], w[5], w[7]}, {w[4], w[6], w[8]}});
        // The furthest end of a third piece is taken as the length of the buffer data. Ends of 300
        // and 400 in an entry of 1000 bytes put their start at 600.
        streams_size = std::max(streams_size, std::uint64_t{w[7]} + w[8]);
    }
    in.expect(streams_size <= entry.size(), "prefix B stream", streams_size);
    prefix.streams_end = entry.size() - streams_size;
    return in.result(std::move(prefix));
}

std::optional<std::array<std::span<const std::uint8_t>, 3>> PrefixRecord::aux(
    std::span<const std::uint8_t> data) const {
    std::array<std::span<const std::uint8_t>, 3> pieces;
    for (std::size_t i = 0; i < pieces.size(); ++i) {
        const auto piece = qv_base::sub_range(data, offsets[i], sizes[i]);
        if (!piece) return std::nullopt;
        pieces[i] = *piece;
    }
    return pieces;
}

Result<std::array<float, 12>> floats(std::span<const std::uint8_t> bytes, std::uint64_t position) {
    return qv_base::ByteCursor(bytes, position).f32s<12>();
}

}  // namespace qv_assets::model
