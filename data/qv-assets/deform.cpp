/*
 * Reads a table of four-word points that follows a 32-byte header, with the magic in its first
 * word and the count in its second.
 */
#include "qv-assets/deform.hpp"

#include "qv-base/reader.hpp"

namespace qv_assets::deform {

bytes::Result<std::vector<Point>> points(std::span<const std::uint8_t> file) {
    constexpr std::uint32_t magic = 0x44464D02;
    constexpr std::uint64_t header_size = 32;
    qv_base::Reader in(file);
    in.expect(in.u32() == magic, "deform magic", 0);
    // Widened to 64 bits, so that the product in the next check cannot wrap.
    const std::uint64_t count = in.u32();
    in.expect(header_size + count * sizeof(Point) <= file.size(), "deform points", 4);
    in.seek(header_size);
    // A count that failed the check must not decide how much memory is taken.
    std::vector<Point> points(in.ok() ? count : 0);
    for (Point& point : points) point = in.u32s<4>();
    return in.result(std::move(points));
}

}  // namespace qv_assets::deform
