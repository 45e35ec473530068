/*
 * Reads the header of a video file into a Bink and later cuts single frames out of its bytes.
 * parse takes words through Header, which keeps the first failure, and gives a video only if there
 * was none. packets leans on the offsets that parse stored and gives spans into the caller's
 * bytes.
 */
#include "qv-gfx-formats/bink.hpp"

#include <algorithm>
#include <string_view>
#include <utility>

namespace qv_gfx_formats {
namespace {

// Bit 0 is a flag and no part of the place: 0x1235 begins at 0x1234.
constexpr std::uint32_t frame_start(std::uint32_t offset) {
    return offset & ~1U;
}

// Reads words at fixed places of the header.
class Header : public FirstFailure {
public:
    explicit Header(std::span<const std::uint8_t> file) : file_(file) {}

    std::uint32_t word(std::uint64_t offset) {
        Reader in(file_);
        in.seek(offset);
        const std::uint32_t value = in.u32();
        expect(in.ok(), "bink: truncated at {:#x}", offset);
        return value;
    }

private:
    std::span<const std::uint8_t> file_;
};

}  // namespace

std::expected<Bink, FormatError> Bink::parse(std::span<const std::uint8_t> bytes) {
    constexpr std::uint32_t most_pixels = 0x4000, most_frames = 0x100000, most_tracks = 32;
    constexpr std::uint32_t header_size = 44;  // then three words for each track
    if (bytes.size() < 3 || !std::ranges::equal(bytes.first(3), std::string_view("BIK")))
        return std::unexpected(FormatError{"bink: bad signature"});

    Header in(bytes);
    Bink video;
    video.data = bytes;
    video.frames = in.word(8);
    video.width = in.word(20);
    video.height = in.word(24);
    const std::uint32_t tracks = in.word(40);
    const auto is_plausible = [](std::uint32_t value, std::uint32_t most) { return value >= 1 && value <= most; };
    if (!is_plausible(video.width, most_pixels) || !is_plausible(video.height, most_pixels) ||
        !is_plausible(video.frames, most_frames) || tracks > most_tracks)
        in.fail("bink: implausible header");
    // Must come before bytes[3] is read: the signature test asked for only three bytes, while the
    // words read above prove that there are 44.
    if (in.error()) return std::unexpected(*in.error());

    video.revision = static_cast<char>(bytes[3]);
    video.largest_frame = in.word(12);
    video.rate_num = in.word(28);
    video.rate_den = in.word(32);
    video.flags = in.word(36);
    for (std::uint32_t i = 0; i < tracks; ++i) {
        // With 2 tracks the three tables begin at 44, 52 and 60, and the frame offsets at 68.
        const std::uint32_t sound = in.word(header_size + 4 * (tracks + i));
        video.tracks.push_back({in.word(header_size + 4 * (2 * tracks + i)), static_cast<std::uint16_t>(sound),
                                static_cast<std::uint16_t>(sound >> 16)});
    }
    // Stops at the first word that cannot be read, so a false frame count does not fill the list.
    for (std::uint32_t i = 0; i <= video.frames && in.ok(); ++i)
        video.offsets.push_back(in.word(header_size + 4 * (std::uint64_t{3} * tracks + i)));
    if (!std::ranges::is_sorted(video.offsets, {}, frame_start)) in.fail("bink: frame offsets not increasing");
    return in.result(std::move(video));
}

std::optional<Bink::Packets> Bink::packets(std::size_t frame) const {
    if (frame + 1 >= offsets.size()) return std::nullopt;
    const std::uint32_t start = frame_start(offsets[frame]), end = frame_start(offsets[frame + 1]);
    // parse checks the order of the offsets, but not that they lie within the file.
    if (start > end || end > data.size()) return std::nullopt;
    Reader in(data.subspan(start, end - start));
    Packets packets;
    // Each track's packet follows its own length in bytes; what is left after the last is the
    // picture.
    for (std::size_t track = 0; track < tracks.size(); ++track) packets.audio.push_back(in.raw(in.u32()));
    if (!in.ok()) return std::nullopt;
    packets.video = in.raw(in.remaining());
    return packets;
}

}  // namespace qv_gfx_formats
