#include "qv-assets/deform.hpp"

namespace qv_assets::deform {

bytes::Result<std::vector<Point>> points(std::span<const std::uint8_t> file) {
    constexpr std::uint32_t magic = 0x44464D02;
    constexpr std::uint64_t header_size = 32;
    const auto first = bytes::u32_at(file, 0);
    if (!first) return std::unexpected(first.error());
    if (*first != magic) return std::unexpected(bytes::Error{"deform magic", 0});
    const auto count = bytes::u32_at(file, 4);
    if (!count) return std::unexpected(count.error());
    const auto data = qv_base::sub_range(file, header_size, std::uint64_t{*count} * sizeof(Point));
    if (!data) return std::unexpected(bytes::Error{"deform points", 4});

    std::vector<Point> points(*count);
    for (std::size_t i = 0; i < points.size(); ++i)
        points[i] = qv_base::load_little_endian<Point>(data->data() + i * sizeof(Point));
    return points;
}

}  // namespace qv_assets::deform
