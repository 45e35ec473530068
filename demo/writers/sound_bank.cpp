/*
 * Packs a list of sounds into the bytes of one bank. A single pass fills two buffers side by side,
 * one of fixed-size headers and one of encoded streams, so a header and its stream have the same
 * place in both. The file's own header is put together last, because it gives the sizes of both
 * buffers.
 */
#include "writers/sound_bank.hpp"

#include <stdexcept>

namespace demo::sound_bank {

Bytes write(const std::vector<Sound>& sounds) {
    constexpr std::size_t name_size = 30, header_size = 80, alignment = 32, file_header_size = 48;
    ByteBuilder headers, data;
    for (const Sound& sound : sounds) {
        if (sound.name.size() > name_size) throw std::invalid_argument("too long for a sound's name: " + sound.name);
        const Bytes stream = mpeg_audio::write(sound);
        const auto length = static_cast<std::uint32_t>(sound.frames());
        headers.u16(header_size)
            .text(sound.name)
            .fill(name_size - sound.name.size())
            .u32(length)
            .u32(static_cast<std::uint32_t>(stream.size()))
            .u32(0)
            .u32(length - 1)                    // the loop's last frame
            .u32(sound.loops ? 0x80000000 : 0)  // mode
            .u32(44100)                         // Hz
            .u16(255)                           // volume
            .u16(128)                           // pan: the middle
            .u16(128)                           // priority
            .u16(static_cast<std::uint16_t>(sound.channels))
            .f32(1)  // distances
            .f32(10000)
            .fill(8);  // no variations
        // The sound's header holds the length without this padding. The area of the streams must
        // itself start at a multiple of 32: with two sounds 48 + 2 * 80 = 208, so 16 zeros follow
        // the headers.
        data.append(stream).align(alignment);
    }
    while ((file_header_size + headers.size()) % alignment != 0) headers.u8(0);
    return ByteBuilder()
        .text("FSB4")
        .u32(static_cast<std::uint32_t>(sounds.size()))
        .u32(static_cast<std::uint32_t>(headers.size()))
        .u32(static_cast<std::uint32_t>(data.size()))
        .u32(0x00040000)  // version
        .fill(28)
        .append(headers.bytes)
        .append(data.bytes)
        .bytes;
}

}  // namespace demo::sound_bank
