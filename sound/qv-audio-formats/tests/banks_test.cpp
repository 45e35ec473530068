#include <gmock/gmock.h>

#include <cmath>

#include "qv-audio-formats/decode.hpp"
#include "qv-audio-formats/fsb.hpp"
#include "qv-audio-formats/murel.hpp"
#include "qv-base/testing/damage.hpp"
#include "writers/engine_bank.hpp"
#include "writers/sound_bank.hpp"

namespace qv_audio_formats {
namespace {

using demo::ByteBuilder;
using demo::Bytes;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

template <typename T>
std::string error_of(const Result<T>& result) {
    return result ? "no error" : result.error().message;
}

TEST(Reader, ReadsTextsByteByByte) {
    const auto read = [](const Bytes& bytes, auto member) {
        Reader in(bytes);
        const std::string text = (in.*member)();
        return error_of(in.result(text + "|" + std::to_string(in.position()))) == "no error"
                   ? text + "|" + std::to_string(in.position())
                   : error_of(in.result(0));
    };
    EXPECT_EQ(read({1, 0, 0, 0, 0}, &Reader::string), "|5");
    EXPECT_EQ(read({2, 0, 0, 0, 0xE9, 0}, &Reader::string), "é|6");
    EXPECT_EQ(read({0, 0, 0, 0}, &Reader::string_or_empty), "|4");
    EXPECT_EQ(read({0, 0, 0, 0}, &Reader::string), "bad string length 0 at 0x0");
    EXPECT_EQ(read({1, 16, 0, 0}, &Reader::string), "bad string length 4097 at 0x0");
    EXPECT_EQ(read({3, 0, 0, 0, 'a', 0, 0}, &Reader::string), "string at 0x0 is not NUL-terminated");
    EXPECT_EQ(read({2, 0, 0, 0, 'a', 'b'}, &Reader::string), "string at 0x0 is not NUL-terminated");
    EXPECT_EQ(read({3, 0, 0, 0, 'a'}, &Reader::string), "truncated: need 3 bytes at 0x4, file has 0x5");
}

Bytes two_sounds() {
    demo::Sound hum{.name = "hum", .samples = std::vector<float>(2 * 1152), .loops = true};
    for (std::size_t i = 0; i < hum.samples.size(); ++i) hum.samples[i] = 0.5f * std::sin(static_cast<float>(i) * 0.1f);
    demo::Sound click{.name = "a name of exactly 30 letters.", .samples = std::vector<float>(500, 0.1f)};
    return demo::sound_bank::write({hum, click});
}

TEST(SampleBank, TellsWhereItsSoundsLie) {
    const Bytes file = two_sounds();
    const auto bank = Fsb::parse(file);
    ASSERT_TRUE(bank) << error_of(bank);
    EXPECT_EQ(bank->header_block_size, 176u);
    ASSERT_THAT(bank->samples, SizeIs(2));

    const FsbSample& hum = bank->samples[0];
    EXPECT_EQ(hum.name, "hum");
    EXPECT_EQ(hum.frequency, 44100u);
    EXPECT_EQ(hum.loop_end, 2u * 1152 - 1);
    EXPECT_EQ(hum.data_offset, 0u);
    const FsbSample& click = bank->samples[1];
    EXPECT_EQ(click.name, "a name of exactly 30 letters.");
    EXPECT_EQ(click.mode & FsbSample::loops, 0u);
    EXPECT_EQ(click.data_offset, (hum.compressed_size + 31) / 32 * 32);

    const auto bytes = std::span(file).subspan(bank->position(1), click.compressed_size);
    EXPECT_EQ(bank->codec(1, bytes), Codec::Mpeg);
    EXPECT_EQ(bank->codec(1, {}), Codec::Other);
    EXPECT_EQ(bank->codec(2, bytes), Codec::Other);
    EXPECT_EQ(decode::decode_mpeg(bytes)->frames(), 1152u);
}

// A bank with one sample and this extension of its header.
Bytes bank_with_extension(const Bytes& extension) {
    ByteBuilder headers;
    headers.u16(static_cast<std::uint16_t>(80 + extension.size())).fill(78).append(extension);
    while (headers.size() % 32 != 16) headers.u8(0);
    return ByteBuilder()
        .text("FSB4")
        .u32(1)
        .u32(static_cast<std::uint32_t>(headers.size()))
        .fill(36)
        .append(headers.bytes)
        .bytes;
}

TEST(SampleBank, ReadsSyncPointsWithAndWithoutNames) {
    ByteBuilder points;
    points.text("SYNC").u32(2).u32(10).u32(20);
    const auto unnamed = Fsb::parse(bank_with_extension(points.bytes));
    ASSERT_TRUE(unnamed) << error_of(unnamed);
    EXPECT_THAT(unnamed->samples[0].sync_points, ElementsAre(10, 20));
    EXPECT_THAT(unnamed->samples[0].sync_names, IsEmpty());

    ByteBuilder named = points;
    named.text("drop").fill(252).text("end").fill(253);
    EXPECT_THAT(Fsb::parse(bank_with_extension(named.bytes))->samples[0].sync_names, ElementsAre("drop", "end"));
    EXPECT_EQ(error_of(Fsb::parse(bank_with_extension(points.u32(0).bytes))),
              "sample 0: 4 unexplained bytes after the sync points");
    EXPECT_EQ(error_of(Fsb::parse(bank_with_extension({'L', 'O', 'O', 'P'}))), "sample 0: unknown header extension");
}

TEST(SampleBank, SaysWhatIsWrongWithAFile) {
    const auto empty_bank = [](std::uint32_t block_size, std::uint8_t padding) {
        return ByteBuilder().text("FSB4").u32(0).u32(block_size).fill(36).fill(block_size, padding).bytes;
    };
    const std::string unaligned = "header block padding is not zero or the data block is not 32-byte aligned";
    EXPECT_TRUE(Fsb::parse(empty_bank(16, 0)));
    EXPECT_EQ(error_of(Fsb::parse(empty_bank(32, 0))), unaligned);
    EXPECT_EQ(error_of(Fsb::parse(empty_bank(16, 1))), unaligned);
    EXPECT_EQ(error_of(Fsb::parse(Bytes(3))), "truncated: need 4 bytes at 0x0, file has 0x3");
    EXPECT_EQ(error_of(Fsb::parse(Bytes(48))), "not an FSB4 file");

    Bytes short_header = two_sounds();
    short_header[48] = 79;
    EXPECT_EQ(error_of(Fsb::parse(short_header)), "sample 0: header size 79 < 0x50");
}

TEST(SampleBank, SurvivesDamage) {
    const Bytes file = two_sounds();
    qv_base::expect_survives_damage(std::span(file).first(48 + 176), Fsb::parse);
}

demo::EngineBank small_engine() {
    demo::EngineBank bank;
    for (int i = 0; i < 3; ++i) {
        const std::vector<float> cycle(100 - 20 * i, 0.25f);
        bank.under_load.push_back({cycle, cycle});
        bank.without_load.push_back({cycle, {}});
    }
    bank.shots = {{4, std::vector<float>(57, -0.5f)}};
    return bank;
}

TEST(EngineBank, HoldsSweepsShotsAndLoops) {
    const Bytes file = demo::engine_bank::write(small_engine());
    const auto bank = MurelBank::parse(file);
    ASSERT_TRUE(bank) << error_of(bank);
    EXPECT_EQ(bank->sample_rate, 22050u);
    EXPECT_THAT(bank->loops, SizeIs(2));
    ASSERT_THAT(bank->one_shots, SizeIs(1));
    EXPECT_EQ(bank->one_shots[0].kind(), 4u);
    EXPECT_THAT(bank->one_shots[0].data, SizeIs(64)) << "two blocks for 57 samples";
    EXPECT_THAT(bank->one_shots[0].decode(), SizeIs(57));

    const MurelBank::Sweep* sweep = bank->sweep(MurelBank::Sweep::without_load);
    ASSERT_TRUE(sweep);
    ASSERT_THAT(sweep->grains, SizeIs(3));
    EXPECT_EQ(sweep->grains[2][0].samples, 60u);
    for (const std::int16_t sample : sweep->grains[2][0].decode()) EXPECT_NEAR(sample, 0.25 * 32767, 3);
    EXPECT_FALSE(bank->sweep(2));
}

TEST(EngineBank, DecodesTheFileFormatsBlocks) {
    Bytes block(32);
    block[1] = 0xFF;         // steps beyond the last count as the last
    block[2] = 0x10;         // starts at 0x1000, which is not a sample itself
    block[4] = 0x80 | 0x01;  // the low half first
    const MurelItem item{.data = block, .samples = 2};
    EXPECT_THAT(item.decode(),
                ElementsAre(0x1000 + (32767 >> 3) + (32767 >> 2), 0x1000 + (32767 >> 2) + (32767 >> 3) - (29794 >> 3)));
}

TEST(EngineBank, SaysWhatIsWrongWithAFile) {
    const auto head = [](std::uint32_t version, std::uint32_t sweeps, std::uint32_t shots, std::uint32_t padding) {
        return ByteBuilder().u32(version).u32(0).u32(sweeps).u32(shots).u32(0).u32(22050).u32(padding);
    };
    EXPECT_TRUE(MurelBank::parse(head(8, 0, 0, 0).bytes));
    EXPECT_EQ(error_of(MurelBank::parse(head(7, 0, 0, 2).bytes)), "not a Murel bank: version 7 padded 2");
    EXPECT_EQ(error_of(MurelBank::parse(head(8, 0, 0, 0).u8(0).bytes)), "1 trailing bytes");
    EXPECT_EQ(error_of(MurelBank::parse(head(8, 1, 0, 0).u32(1).u32(2).u32(0).u32(1).bytes)),
              "grain of 1 items in a 2-channel sweep");
    EXPECT_EQ(error_of(MurelBank::parse(head(8, 0, 1, 0).u32(57).u32(32).fill(12 + 32).bytes)),
              "item of 57 samples cannot be 32 bytes");
}

TEST(EngineBank, SurvivesDamage) {
    qv_base::expect_survives_damage(demo::engine_bank::write(small_engine()), [](auto bytes) {
        const auto bank = MurelBank::parse(bytes);
        if (bank)
            for (const MurelItem& item : bank->one_shots) item.decode();
        return bank;
    });
}

}  // namespace
}  // namespace qv_audio_formats
