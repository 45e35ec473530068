/*
 * Reads the directory of a sound bank: the file header, then a header for each sample with its
 * optional sync points. The sound data itself is not touched; `parse` only works out where each
 * sample lies in it. Nested readers confine the header block and each extension to their own
 * bytes, and their failures are handed up to the reader around them. `codec` is asked later, with
 * the bytes of a sample.
 */
#include "qv-audio-formats/fsb.hpp"

#include <algorithm>

#include "qv-audio-formats/mpeg.hpp"
#include "qv-base/byte_cursor.hpp"
#include "qv-base/text.hpp"

namespace qv_audio_formats {

namespace {

constexpr std::uint32_t fixed_header_size = 80;
constexpr std::uint64_t data_alignment = 32;

// A text in a field of fixed size, which it may fill.
std::string field_text(std::span<const std::uint8_t> field) {
    // Without a zero byte `find` gives npos, and `substr` then takes the whole field.
    const auto text = qv_base::text_of(field);
    return qv_base::from_latin1(text.substr(0, text.find('\0')));
}

// Marks in the sound, with their names or without.
void read_sync_points(std::span<const std::uint8_t> extension, std::size_t index, FsbSample& sample, Reader& in) {
    constexpr std::uint64_t name_size = 256;
    Reader part(extension);
    part.expect(qv_base::text_of(part.raw(4)) == "SYNC", "sample {}: unknown header extension", index);
    const std::uint32_t count = part.u32();
    sample.sync_points = part.list(count, [](Reader& r) { return r.u32(); });
    // Names are there only if exactly 256 bytes per point remain. With 3 points, 12 bytes of
    // positions are followed by 768 bytes of names or by nothing; any other rest fails below.
    if (part.remaining() == count * name_size)
        sample.sync_names = part.list(count, [](Reader& r) { return field_text(r.raw(name_size)); });
    part.expect(part.remaining() == 0, "sample {}: {} unexplained bytes after the sync points", index,
                part.remaining());
    // `part` keeps its own first failure, which would be lost with it if it were not passed on.
    in.expect(part);
}

FsbSample read_sample(Reader& in, std::size_t index) {
    const std::uint64_t start = in.position();
    const std::uint16_t size = in.u16();
    FsbSample sample;
    sample.name = field_text(in.raw(30));
    sample.length = in.u32();
    sample.compressed_size = in.u32();
    sample.loop_start = in.u32();
    sample.loop_end = in.u32();
    sample.mode = in.u32();
    sample.frequency = in.u32();
    sample.volume = in.u16();
    sample.pan = in.u16();
    sample.priority = in.u16();
    sample.channels = in.u16();
    sample.min_distance = in.f32();
    sample.max_distance = in.f32();
    sample.frequency_variation = in.u32();
    sample.volume_variation = in.u16();
    sample.pan_variation = in.u16();
    in.expect(size >= fixed_header_size, "sample {}: header size {} < 0x50", index, size);
    // The size counts from the start of the header, of which 80 bytes are read by now. A size of
    // 100 leaves 20 bytes for the extension.
    if (in.ok() && size > fixed_header_size) read_sync_points(in.raw(start + size - in.position()), index, sample, in);
    return sample;
}

}  // namespace

Result<Fsb> Fsb::parse(std::span<const std::uint8_t> file) {
    Reader in(file);
    in.expect(qv_base::text_of(in.raw(4)) == "FSB4", "not an FSB4 file");
    Fsb bank;
    bank.sample_count = in.u32();
    bank.header_block_size = in.u32();
    bank.data_size = in.u32();
    bank.version = in.u32();
    bank.mode = in.u32();
    bank.bytes24 = in.u64();
    std::ranges::copy(in.raw(bank.bytes32.size()), bank.bytes32.begin());

    // Sample headers cannot run on into the sound data, since this reader ends with the header
    // block.
    Reader block(in.raw(bank.header_block_size));
    std::uint64_t data_offset = 0;
    // After a failure the count means nothing, so no sample is read.
    bank.samples = block.list(in.ok() ? bank.sample_count : 0, [&, index = std::size_t{0}](Reader& r) mutable {
        FsbSample sample = read_sample(r, index++);
        sample.data_offset = data_offset;
        // The file stores no offsets. They follow from the sizes, each rounded up to a multiple of
        // 32: 100 bytes take up 128, and 64 stay 64.
        data_offset += (sample.compressed_size + data_alignment - 1) / data_alignment * data_alignment;
        return sample;
    });
    // Whatever the samples leave of the header block has to be zeros. This also catches a sample
    // count that is too small for the headers that are there.
    const auto padding = block.raw(block.remaining());
    const bool data_is_aligned = (header_size + bank.header_block_size) % data_alignment == 0;
    block.expect(data_is_aligned && std::ranges::all_of(padding, [](std::uint8_t byte) { return byte == 0; }),
                 "header block padding is not zero or the data block is not 32-byte aligned");
    in.expect(block);
    return in.result(std::move(bank));
}

Codec Fsb::codec(std::size_t index, std::span<const std::uint8_t> sample_bytes) const {
    if (index >= samples.size()) return Codec::Other;
    // The bytes are asked before the mode: a sample that starts with a valid MPEG frame header is
    // MPEG even if its mode has the ADPCM bit.
    if (FrameHeader::parse(sample_bytes)) return Codec::Mpeg;
    return samples[index].mode & FsbSample::ima_adpcm ? Codec::ImaAdpcm : Codec::Other;
}

}  // namespace qv_audio_formats
