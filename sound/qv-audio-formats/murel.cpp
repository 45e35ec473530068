/*
 * Reads a bank of ADPCM sounds and decodes them on request. `parse` takes the header with its
 * three counts, then the sweeps, one-shots and loops in that order; a sweep consists of grains
 * with one item for each channel. Items keep their coded bytes until `decode` turns them into
 * 16-bit samples.
 */
#include "qv-audio-formats/murel.hpp"

#include <algorithm>
#include <bit>

#include "qv-audio-formats/ima_adpcm.hpp"
#include "qv-base/byte_cursor.hpp"

namespace qv_audio_formats {

// Sounds come in blocks: the first step and the value to start from, high byte first, then two codes in each byte.
static constexpr std::size_t block_size = 32, block_head = 4;
// 56 samples. The 64-bit type keeps the rounding up in `read_item` from overflowing when a count
// is near the 32-bit limit.
static constexpr std::uint64_t block_samples = 2 * (block_size - block_head);

static MurelItem read_item(Reader& in) {
    MurelItem item;
    item.samples = in.u32();
    const std::uint32_t size = in.u32();
    for (std::uint32_t& word : item.words) word = in.u32();
    // Whole blocks are stored even if the last is partly used: 100 samples need 2 blocks, so 64
    // bytes.
    in.expect(size == (item.samples + block_samples - 1) / block_samples * block_size,
              "item of {} samples cannot be {} bytes", item.samples, size);
    item.data = in.raw(size);
    return item;
}

static MurelBank::Sweep read_sweep(Reader& in) {
    const std::uint32_t grains = in.u32();
    MurelBank::Sweep sweep;
    sweep.channels = in.u32();
    sweep.id = in.u32();
    sweep.grains = in.list(grains, [&](Reader& r) {
        const std::uint32_t items = r.u32();
        r.expect(items == sweep.channels, "grain of {} items in a {}-channel sweep", items, sweep.channels);
        return r.list(items, read_item);
    });
    return sweep;
}

Result<MurelBank> MurelBank::parse(std::span<const std::uint8_t> file) {
    constexpr std::uint32_t known_version = 8;
    Reader in(file);
    const std::uint32_t version = in.u32();
    in.u32();
    // Declarators are evaluated from left to right, so their order is that of the words in the
    // file.
    const std::uint32_t sweeps = in.u32(), one_shots = in.u32(), loops = in.u32();
    MurelBank bank;
    bank.sample_rate = in.u32();
    const std::uint32_t padding = in.u32();
    in.expect(version == known_version && padding == 0, "not a Murel bank: version {} padded {}", version, padding);

    bank.sweeps = in.list(sweeps, read_sweep);
    bank.one_shots = in.list(one_shots, read_item);
    bank.loops = in.list(loops, read_item);
    in.expect(in.remaining() == 0, "{} trailing bytes", in.remaining());
    return in.result(std::move(bank));
}

// Gives the first sweep with this id, or null. The pointer leads into `sweeps` and holds only as
// long as that vector is unchanged.
const MurelBank::Sweep* MurelBank::sweep(std::uint32_t id) const {
    const auto found = std::ranges::find(sweeps, id, &Sweep::id);
    return found == sweeps.end() ? nullptr : &*found;
}

// Reinterprets the bits of the three words; their values are not converted.
std::array<float, 3> MurelItem::floats() const {
    return std::bit_cast<std::array<float, 3>>(words);
}

std::vector<std::int16_t> MurelItem::decode() const {
    std::vector<std::int16_t> decoded;
    decoded.reserve(samples);
    for (std::size_t block = 0; block + block_size <= data.size(); block += block_size) {
        const std::uint8_t* const in = data.data() + block;
        // Each block starts the decoder afresh from its own head. The starting value itself is not
        // put out.
        ImaAdpcm adpcm(static_cast<std::int16_t>(qv_base::load_u16_be(in + 2)), qv_base::load_u16_be(in));
        // The low half of a byte comes first: 0x5A gives code 10, then 5. The count also ends the
        // last block early, so that of 100 samples it yields 44.
        for (std::size_t i = 0; i < block_samples && decoded.size() < samples; ++i)
            decoded.push_back(adpcm.next(in[block_head + i / 2] >> (i % 2 * 4) & 15u));
    }
    return decoded;
}

}  // namespace qv_audio_formats
