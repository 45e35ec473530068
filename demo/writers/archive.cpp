/*
 * Writes archives: a header, a table of records sorted by path hash, then the contents in the
 * order given. Each entry goes through stored_form(), which compresses it if its packing asks for
 * that and puts the unpacked size in front. compress() walks the input once, asks EarlierMatches
 * for the longest earlier copy and hands Stream either that copy or a plain byte. Stream and
 * EarlierMatches both count positions from the start of the input; only Stream turns them into
 * places in the ring.
 */
#include "writers/archive.hpp"

#include <algorithm>
#include <array>
#include <limits>
#include <stdexcept>

namespace demo::archive {

namespace {

// Unpackers keep the last 4096 bytes in a ring. The stream names a place in that ring, and the first byte lands at
// 4078, so that is where both sides start to count.
constexpr std::size_t ring_size = 4096;
constexpr std::size_t ring_start = 4078;
constexpr std::size_t shortest_copy = 3;
// The length has four bits and is stored less 3, so it reaches from 3 to 3 + 15 = 18.
constexpr std::size_t longest_copy = 18;

// The stream: groups of a flag byte and up to eight items, a set bit for a plain byte, a clear one for a copy.
class Stream {
public:
    void literal(std::uint8_t byte) {
        begin_item(true);
        out_.push_back(byte);
    }

    void copy(std::size_t source, std::size_t length) {
        begin_item(false);
        // Twelve bits of place and four of length fill two bytes: the low eight bits of the place,
        // then its high four above the length. Source 0 with length 5 gives place 4078 = 0xFEE and
        // the bytes 0xEE, 0xF2.
        const std::size_t place = (ring_start + source) % ring_size;
        out_.push_back(static_cast<std::uint8_t>(place));
        out_.push_back(static_cast<std::uint8_t>((place >> 8) << 4 | (length - shortest_copy)));
    }

    Bytes take() { return std::move(out_); }

private:
    void begin_item(bool literal) {
        // Every ninth item opens a new group. Its flag byte is kept by index, since a pointer
        // would not survive the growth of the vector.
        if (items_ % 8 == 0) {
            flags_ = out_.size();
            out_.push_back(0);
        }
        // The first item of a group has the lowest bit, so a plain byte in third place adds 4.
        if (literal) out_[flags_] = static_cast<std::uint8_t>(out_[flags_] | 1 << items_ % 8);
        ++items_;
    }

    Bytes out_;
    std::size_t flags_ = 0;  // where the current group's flag byte lies
    std::size_t items_ = 0;
};

// Finds earlier places that begin with the same bytes, newest first, through a chain for each hash of three bytes.
class EarlierMatches {
public:
    struct Match {
        std::size_t source = 0;
        std::size_t length = 0;
    };

    explicit EarlierMatches(std::span<const std::uint8_t> input) : input_(input) { newest_.fill(none); }

    // Call this before adding the position itself, so that the matches found start earlier. A
    // match may run past the position: in a run of equal bytes, one plain byte and a copy from it
    // are enough, because unpackers read bytes that the same copy has just written.
    Match longest(std::size_t position) const {
        Match best;
        const std::size_t limit = std::min(longest_copy, input_.size() - position);
        if (limit < shortest_copy) return best;
        std::size_t source = newest_[bucket(position)];
        // The distance check also protects the chain: a slot of older_ is reused 4096 positions
        // later, so only links from within the ring are still the right ones.
        for (int tries = 0; tries < most_tries && source != none && position - source < ring_size; ++tries) {
            std::size_t length = 0;
            while (length < limit && input_[source + length] == input_[position + length]) ++length;
            // Of equally long matches the newest stays, because only a longer one replaces it.
            if (length > best.length) best = {source, length};
            if (length == limit) break;
            source = older_[source % ring_size];
        }
        return best;
    }

    void add(std::size_t position) {
        // The last two positions have no three bytes to hash and could not begin a copy anyway.
        if (input_.size() - position < shortest_copy) return;
        std::size_t& newest = newest_[bucket(position)];
        older_[position % ring_size] = newest;
        newest = position;
    }

private:
    static constexpr std::size_t none = std::numeric_limits<std::size_t>::max();
    static constexpr int most_tries = 64;  // keeps long runs of equal bytes fast; more would save hardly a byte

    std::size_t bucket(std::size_t position) const {
        const std::uint32_t three =
            input_[position] | input_[position + 1] << 8 | static_cast<std::uint32_t>(input_[position + 2]) << 16;
        // The shift leaves 12 bits, one of the 4096 buckets. Different bytes can share a bucket,
        // so longest() compares from the first byte on.
        return three * 2654435761u >> 20;
    }

    std::span<const std::uint8_t> input_;
    std::array<std::size_t, 4096> newest_;           // by bucket
    std::array<std::size_t, ring_size> older_ = {};  // by position: the one before it in the same chain
};

char lower(char c) {
    return c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c;
}

Bytes with_size(std::size_t size, const Bytes& stream) {
    return ByteBuilder().u32(static_cast<std::uint32_t>(size)).append(stream).bytes;
}

Bytes stored_form(const ArchiveEntry& entry) {
    switch (entry.packing) {
        case Packing::lzss:
            return with_size(entry.contents.size(), compress(entry.contents));
        case Packing::literals:
            return with_size(entry.contents.size(), compress_as_literals(entry.contents));
        case Packing::none:
        case Packing::prepared:
            break;
    }
    return entry.contents;
}

std::uint32_t unpacked_size(const ArchiveEntry& entry) {
    if (entry.packing != Packing::prepared) return static_cast<std::uint32_t>(entry.contents.size());
    // A prepared block begins with its unpacked size, low byte first; where it is shorter than
    // four bytes, the rest counts as 0.
    std::uint32_t size = 0;
    for (std::size_t i = 0; i < 4 && i < entry.contents.size(); ++i) size |= std::uint32_t{entry.contents[i]} << 8 * i;
    return size;
}

}  // namespace

Bytes write(const std::vector<ArchiveEntry>& entries) {
    constexpr std::size_t header_size = 24;
    constexpr std::size_t record_size = 20;

    struct Record {
        std::uint32_t flag, offset, stored, size, hash;
    };
    std::vector<Record> table;
    Bytes data;
    for (const ArchiveEntry& entry : entries) {
        const Bytes stored = stored_form(entry);
        // Contents start after the whole table: with two entries the first lies at 24 + 2 * 20 =
        // 64. Offsets are fixed here, so sorting the records later moves no contents.
        const std::size_t offset = header_size + record_size * entries.size() + data.size();
        if (offset + stored.size() > std::numeric_limits<std::uint32_t>::max()) {
            throw std::length_error("an archive ends at 4 GB, and " + entry.path + " would pass it");
        }
        table.push_back({entry.packing == Packing::none ? 0u : 1u, static_cast<std::uint32_t>(offset),
                         static_cast<std::uint32_t>(stored.size()), unpacked_size(entry), path_hash(entry.path)});
        data.insert(data.end(), stored.begin(), stored.end());
    }
    // Readers search the table by halves.
    std::ranges::stable_sort(table, {}, &Record::hash);

    ByteBuilder file;
    file.u32(0x00010000).u32(0).u32(static_cast<std::uint32_t>(table.size())).fill(12);
    for (const Record& record : table) {
        file.u32(record.flag).u32(record.offset).u32(record.stored).u32(record.size).u32(record.hash);
    }
    return file.append(data).bytes;
}

std::uint32_t path_hash(std::string_view path) {
    std::uint32_t hash = 0;
    // Unsigned arithmetic wraps at 32 bits. "ab" and "AB" both give 97 * 31 + 98 = 3105.
    for (const char c : path) hash = hash * 31 + static_cast<std::uint8_t>(lower(c));
    return hash;
}

Bytes compress(std::span<const std::uint8_t> input) {
    Stream stream;
    EarlierMatches matches(input);
    for (std::size_t position = 0; position < input.size();) {
        const auto match = matches.longest(position);
        std::size_t covered = 1;
        if (match.length >= shortest_copy) {
            stream.copy(match.source, match.length);
            covered = match.length;
        } else {
            stream.literal(input[position]);
        }
        // Bytes inside a copy are added too, so that later matches can start in the middle of it.
        // This loop is also what moves the position forward.
        for (; covered > 0; --covered) matches.add(position++);
    }
    return stream.take();
}

Bytes compress_as_literals(std::span<const std::uint8_t> input) {
    Stream stream;
    // Eight bytes take nine, as each group has its flag byte: 16 bytes become 18.
    for (const std::uint8_t byte : input) stream.literal(byte);
    return stream.take();
}

}  // namespace demo::archive
