/*
 * Splits texture containers and their companions into byte ranges, one for each DDS image, and
 * leaves the pixels where they are. Sxet::parse drives a ContainerReader over the file in a fixed
 * order: the header gives the entry count and the start of the images, the walk over the images
 * gives their ranges and the start of the names, and the images are then tied to entries by
 * pairing or through the directory. The ranges are offsets, so Sxet::dds needs the same file bytes
 * again.
 */
#include <algorithm>

#include "qv-assets/texture.hpp"
#include "qv-base/reader.hpp"
#include "qv-base/text.hpp"

namespace qv_assets::texture {

namespace {

using bytes::Error;
using bytes::Range;
using bytes::Result;
using bytes::u32_at;

constexpr std::uint32_t container_version = 12;
constexpr std::uint64_t header_size = 40;
constexpr std::uint64_t entry_size = 64;
// Caps only the position that the table error names; what bounds the number of entries is the size
// of the file.
constexpr std::uint32_t highest_entry_count = 1 << 24;
constexpr std::uint64_t first_image_from_base = 16;
constexpr std::uint64_t directory_head_size = 16;
constexpr std::uint64_t directory_record_size = 12;

// A text that would reach past the end is no match, so callers may probe a position before they
// know that it exists.
bool text_at(std::span<const std::uint8_t> file, std::uint64_t position, std::string_view text) {
    const auto range = qv_base::sub_range(file, position, text.size());
    return range && qv_base::text_of(*range) == text;
}

// Reads a container from front to back into a Sxet.
class ContainerReader {
public:
    ContainerReader(std::span<const std::uint8_t> file, Sxet& sxet) : file_(file), sxet_(sxet) {}

    // The order of the steps matters, as each uses what earlier ones left in the fields: entries()
    // needs entry_count_, directory() needs the image ranges, and names() needs images_end_.
    Result<void> header();
    Result<void> entries();
    Result<void> images();
    void pair_halves();
    Result<void> directory();
    Result<void> names();

private:
    Result<std::size_t> image_at(std::uint64_t record, std::uint64_t directory_record) const;

    std::span<const std::uint8_t> file_;
    Sxet& sxet_;
    std::uint64_t first_image_ = 0;
    std::uint64_t images_end_ = 0;
    std::uint32_t entry_count_ = 0;
};

Result<void> ContainerReader::header() {
    if (!text_at(file_, 0, "SXET")) return std::unexpected(Error{"sxet magic", 0});
    const auto version = u32_at(file_, 4);
    if (!version) return std::unexpected(version.error());
    if (*version != container_version) return std::unexpected(Error{"sxet magic", 0});
    const auto count = u32_at(file_, 16);
    if (!count) return std::unexpected(count.error());
    entry_count_ = *count;
    // The words at 12 and 24 need no check of their own: the read at 16 reached past the first,
    // and by the time of the second the file is known to hold all 40 header bytes.
    first_image_ = u32_at(file_, 12).value() + first_image_from_base;

    const auto table_end = [](std::uint64_t entries) { return header_size + entry_size * entries; };
    if (file_.size() < table_end(entry_count_))
        return std::unexpected(Error{"sxet table", table_end(std::min(entry_count_, highest_entry_count))});
    // The doubling is done in 64 bits and cannot wrap. A word of 2 with 4 entries means halves, so
    // the entry count is even whenever this is set.
    sxet_.halves = entry_count_ > 0 && std::uint64_t{u32_at(file_, 24).value()} * 2 == entry_count_;
    return {};
}

Result<void> ContainerReader::entries() {
    sxet_.entries.reserve(entry_count_);
    for (std::uint64_t i = 0; i < entry_count_; ++i) {
        const std::uint64_t start = header_size + entry_size * i;
        // In bounds because header() has checked that the whole table fits.
        const std::uint8_t* record = &file_[start];
        const auto word = [&](std::size_t at) { return qv_base::load_u32(record + at); };
        if (word(0) != 0 || word(8) != 0xFFFF) return std::unexpected(Error{"sxet entry", start});
        sxet_.entries.push_back({word(4), {word(12), word(16), word(20), word(24), word(28), word(32)}});
    }
    sxet_.entry_image.resize(entry_count_);
    return {};
}

// Each image is a DDS file behind its length; the first record that is none ends them.
Result<void> ContainerReader::images() {
    std::uint64_t position = first_image_;
    // Finding the mark at position + 4 also proves that the length before it can be read. Each
    // round moves on by at least 4 bytes, even for a length of 0, so the walk ends and the starts
    // ascend, which image_at relies on.
    while (text_at(file_, position + 4, "DDS ")) {
        const std::uint64_t start = position + 4;
        const std::uint64_t end = start + u32_at(file_, position).value();
        if (end > file_.size()) return std::unexpected(Error{"sxet image", end});
        sxet_.images.push_back({start, end});
        position = end;
    }
    images_end_ = position;
    const std::size_t expected_count = sxet_.halves ? entry_count_ / 2 : entry_count_;
    if (sxet_.images.size() != expected_count) return std::unexpected(Error{"sxet image count", position});
    return {};
}

void ContainerReader::pair_halves() {
    for (std::size_t image = 0; image < sxet_.images.size(); ++image) {
        // Image k goes to entry 2k, but only if entry 2k + 1 carries the same identifier;
        // otherwise the entry stays without one.
        if (sxet_.is_streamed_half(2 * image + 1)) sxet_.entry_image[2 * image] = image;
    }
}

// Behind the entries: which image belongs to each of them.
Result<void> ContainerReader::directory() {
    const std::uint64_t start = header_size + entry_size * entry_count_;
    const std::uint64_t expected[] = {0, entry_count_, start};
    for (std::uint64_t i = 0; i < 3; ++i) {
        const auto word = u32_at(file_, start + 4 + 4 * i);
        if (!word) return std::unexpected(word.error());
        if (*word != expected[i]) return std::unexpected(Error{"sxet dir", start});
    }
    for (std::size_t i = 0; i < entry_count_; ++i) {
        const std::uint64_t record = start + directory_head_size + directory_record_size * i;
        const auto offset = u32_at(file_, record + 8);
        if (!offset) return std::unexpected(offset.error());
        // Offsets count from the first length word, not from the "DDS " mark behind it: offset 0
        // leads to the first image. Several entries may lead to the same one.
        const auto image = image_at(first_image_ + *offset, record);
        if (!image) return std::unexpected(image.error());
        sxet_.entry_image[i] = *image;
    }
    return {};
}

Result<std::size_t> ContainerReader::image_at(std::uint64_t record, std::uint64_t directory_record) const {
    // The range found must start exactly there: an offset into the middle of an image is an error,
    // not a match for the next one.
    const auto found = std::ranges::lower_bound(sxet_.images, record + 4, {}, &Range::start);
    if (found == sxet_.images.end() || found->start != record + 4)
        return std::unexpected(Error{"sxet dir offset", directory_record});
    return static_cast<std::size_t>(found - sxet_.images.begin());
}

Result<void> ContainerReader::names() {
    // Names are optional: a file may end with its last image.
    if (images_end_ >= file_.size()) return {};
    if (!text_at(file_, images_end_, "MN2C")) return std::unexpected(Error{"sxet tail", images_end_});
    qv_base::Reader in(file_, images_end_ + 4);
    while (in.remaining() > 0) {
        const std::uint64_t start = in.position();
        const std::uint32_t word = in.u32(), length = in.u32();
        in.expect(length <= in.remaining(), "sxet name", start);
        sxet_.names.emplace_back(word, qv_base::repair_utf8(qv_base::text_of(in.bytes(length))));
    }
    in.expect(sxet_.names.size() == sxet_.images.size(), "sxet name count", images_end_);
    return in.result();
}

}  // namespace

Result<Sxet> Sxet::parse(std::span<const std::uint8_t> file) {
    Sxet sxet;
    ContainerReader reader(file, sxet);
    for (const auto step : {&ContainerReader::header, &ContainerReader::entries, &ContainerReader::images}) {
        if (const auto read = (reader.*step)(); !read) return std::unexpected(read.error());
    }
    if (sxet.halves) {
        reader.pair_halves();
    } else if (!sxet.entries.empty()) {
        if (const auto read = reader.directory(); !read) return std::unexpected(read.error());
    }
    if (const auto read = reader.names(); !read) return std::unexpected(read.error());
    return sxet;
}

Result<Dds> Sxet::dds(std::span<const std::uint8_t> file, std::size_t image) const {
    const auto range = image < images.size()
                           ? qv_base::sub_range(file, images[image].start, images[image].end - images[image].start)
                           : std::nullopt;
    // The error carries the image index where others carry a byte position.
    if (!range) return std::unexpected(Error{"sxet image index", image});
    return Dds::parse(*range);
}

bool Sxet::has_streamtex_halves() const {
    const auto half = static_cast<std::ptrdiff_t>(entries.size() / 2);
    // Compares the list split in the middle: identifiers 5 6 5 6 pass, 5 5 6 6 do not.
    return halves && std::ranges::equal(entries.begin(), entries.begin() + half, entries.begin() + half,
                                        entries.begin() + 2 * half, {}, &SxetEntry::identifier, &SxetEntry::identifier);
}

bool Sxet::is_streamed_half(std::size_t entry) const {
    // The test for an odd number comes before entry - 1, which would wrap for entry 0.
    return halves && entry % 2 == 1 && entry < entries.size() &&
           entries[entry - 1].identifier == entries[entry].identifier;
}

Result<std::vector<Range>> streamtex_images(std::span<const std::uint8_t> file) {
    std::vector<Range> images;
    // Each round adds an image or returns, so back() exists when the loop steps on. An empty file
    // gives an empty list, and nothing but images may stand in the file.
    for (std::uint64_t position = 0; position < file.size(); position = images.back().end) {
        const auto length = u32_at(file, position);
        if (!length) return std::unexpected(length.error());
        const std::uint64_t start = position + 4;
        if (!text_at(file, start, "DDS ") || !qv_base::sub_range(file, start, *length))
            return std::unexpected(Error{"streamtex image", position});
        images.push_back({start, start + *length});
    }
    return images;
}

Result<Dds> streamed_bin(std::span<const std::uint8_t> file) {
    const auto length = u32_at(file, 0);
    if (!length) return std::unexpected(length.error());
    // The length could be read, so the file has at least 4 bytes and the subtraction cannot wrap.
    if (*length != file.size() - 4) return std::unexpected(Error{"stream bin size", 0});
    const auto image = Dds::parse(file.subspan(4));
    if (!image) return image;
    constexpr std::uint64_t dds_header_size = 128;
    if (*length != dds_header_size + image->payload.size()) return std::unexpected(Error{"stream bin dds size", 4});
    return image;
}

}  // namespace qv_assets::texture
