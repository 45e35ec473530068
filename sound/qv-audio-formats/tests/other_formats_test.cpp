#include <gmock/gmock.h>

#include <cmath>
#include <numbers>

#include "qv-audio-formats/bink_audio.hpp"
#include "qv-audio-formats/mixer.hpp"
#include "qv-base/byte_cursor.hpp"
#include "qv-base/testing/damage.hpp"

namespace qv_audio_formats {
namespace {

using testing::Each;
using testing::ElementsAre;
using testing::SizeIs;

// Bits of a packet, the lowest of each number first.
struct Packet {
    std::vector<bool> bits = std::vector<bool>(34);  // its head

    Packet& put(std::uint32_t value, unsigned count) {
        for (unsigned i = 0; i < count; ++i) bits.push_back(value >> i & 1);
        return *this;
    }
    std::vector<std::uint8_t> bytes() const {
        std::vector<std::uint8_t> packed((bits.size() + 31) / 32 * 4);
        for (std::size_t i = 0; i < bits.size(); ++i) packed[i / 8] |= static_cast<std::uint8_t>(bits[i] << i % 8);
        return packed;
    }
};

// In mono at 22050 Hz: one frequency from 2 to 9 sounds, if any.
Packet one_frequency(unsigned which) {
    constexpr unsigned bands = 23;
    Packet packet;
    packet.put(0, 29).put(0, 29);
    for (unsigned i = 0; i < bands; ++i) packet.put(40, 8);
    packet.put(0, 1).put(which ? 1 : 0, 4);  // eight frequencies, of one bit each
    for (unsigned i = 2; which && i < 10; ++i) {
        packet.put(i == which, 1);
        if (i == which) packet.put(0, 1);
    }
    for (int i = 0; i < 2; ++i) packet.put(1, 1).put(15, 4).put(0, 4);  // the rest is silent
    return packet;
}

TEST(BinkAudio, TakesTracksThatAreCodedByCosines) {
    struct Case {
        std::uint32_t rate;
        std::size_t frame_len, bands;
    };
    for (const auto& [rate, frame_len, bands] :
         {Case{22049, 512, 23}, Case{22050, 1024, 23}, Case{44099, 1024, 25}, Case{44100, 2048, 25}}) {
        const auto audio = BinkAudio::create(rate, BinkAudio::cosine_transform);
        ASSERT_TRUE(audio);
        EXPECT_EQ(audio->frame_len(), frame_len) << rate;
        EXPECT_THAT(audio->bands(), SizeIs(bands + 1)) << rate;
    }
    const auto audio = BinkAudio::create(44100, BinkAudio::cosine_transform | BinkAudio::stereo);
    EXPECT_EQ(audio->channels(), 2u);
    EXPECT_THAT(audio->bands().first(7), ElementsAre(2, 8, 18, 26, 36, 46, 58));
    EXPECT_THAT(audio->bands().last(2), ElementsAre(1438, 2048));
    EXPECT_FALSE(BinkAudio::create(44100, BinkAudio::stereo));
}

TEST(BinkAudio, TurnsFrequenciesIntoSound) {
    for (const unsigned frequency : {2u, 5u, 9u}) {
        auto audio = BinkAudio::create(22050, BinkAudio::cosine_transform);
        const auto sound = audio->decode_packet(one_frequency(frequency).bytes());
        ASSERT_THAT(sound, SizeIs(960));
        const double loudness = 2 / 1024.0 * std::exp(0.15289164787221954 * 40) * 32 / 32768;
        for (std::size_t i = 0; i < sound.size(); ++i)
            ASSERT_NEAR(sound[i], loudness * std::cos(std::numbers::pi * frequency * (2 * i + 1) / 2048), 1e-7);
    }
}

TEST(BinkAudio, FadesFromBlockToBlock) {
    auto audio = BinkAudio::create(22050, BinkAudio::cosine_transform);
    EXPECT_THAT(audio->decode_packet(one_frequency(0).bytes()), Each(0.0f));
    const auto sound = audio->decode_packet(one_frequency(2).bytes());
    EXPECT_EQ(sound[0], 0);
    EXPECT_NEAR(sound[32] / sound[64],
                0.5 * std::cos(std::numbers::pi * 65 / 1024) / std::cos(std::numbers::pi * 129 / 1024), 1e-4);
    EXPECT_THAT(audio->decode_packet(std::vector<std::uint8_t>(4)), SizeIs(0));
}

TEST(BinkAudio, SurvivesDamage) {
    qv_base::expect_survives_damage(one_frequency(5).bytes(), [](auto bytes) {
        return !BinkAudio::create(22050, BinkAudio::cosine_transform)->decode_packet(bytes).empty();
    });
}

std::string mixer_file(const std::string& preset) {
    return R"(<Mixer FileVersion="2">
        <Global MasterVolume="0.5" MasterPitch=" 1.5 "><Scalers><Music Value="0.8"/></Scalers></Global>
        <AudioGroups><Engine><DSP><LowPass/><Echo/></DSP></Engine></AudioGroups>
        <DefaultPresets/><Stacks/><PresetPriorities><Crash/><Race/></PresetPriorities>
        <Presets>)" +
           preset + "</Presets></Mixer>";
}
constexpr const char* fades = R"( FadeInTime="1" FadeInCurve="2" FadeOutTime="3" FadeOutCurve="4"/>)";

TEST(DynamicMixer, ReadsPresets) {
    const std::string modifier = std::string("Value=\"0.25\"") + fades;
    const auto mixer = DynamicMixer::parse(
        mixer_file("<Crash Priority=\"+12\"><Transition Time=\"1\" Curve=\"2\"/><ReverbPreset Blend=\"0.5\"/>"
                   "<AudioGroups><Engine><Volume " +
                   modifier + "<DSP><Slot3><Cutoff " + modifier +
                   "</Slot3></DSP></Engine></AudioGroups></Crash>"
                   "<Race Priority=\"NOTUSED\"/><Menu/>"));
    ASSERT_TRUE(mixer) << mixer.error().message;
    EXPECT_EQ(mixer->file_version, "2");
    EXPECT_EQ(mixer->master_pitch, 1.5f);
    EXPECT_THAT(mixer->scalers, ElementsAre(testing::Pair("Music", 0.8f)));
    EXPECT_THAT(mixer->groups.at(0).dsp, ElementsAre("LowPass", "Echo"));
    EXPECT_THAT(mixer->priorities, ElementsAre("Crash", "Race"));
    ASSERT_THAT(mixer->presets, SizeIs(3));
    const Preset& crash = mixer->presets[0];
    EXPECT_EQ(std::get<std::int32_t>(crash.priority), 12);
    EXPECT_EQ(crash.transition->curve, 2);
    EXPECT_EQ(crash.reverb->blend, 0.5f);
    EXPECT_EQ(crash.groups.at(0).modifiers.at(0).fade_out_time, 3);
    EXPECT_EQ(crash.groups.at(0).slots.at(0).slot, 3u);
    EXPECT_EQ(crash.groups.at(0).slots.at(0).modifiers.at(0).value, 0.25f);
    EXPECT_TRUE(std::holds_alternative<Preset::NotUsed>(mixer->presets[1].priority));
    EXPECT_TRUE(std::holds_alternative<std::monostate>(mixer->presets[2].priority));
}

TEST(DynamicMixer, SaysWhatIsWrongWithAFile) {
    const auto dsp = [](const std::string& slot) {
        return mixer_file("<Crash><AudioGroups><Engine><DSP><" + slot + "/></DSP></Engine></AudioGroups></Crash>");
    };
    const std::pair<std::string, std::string> cases[] = {
        {"<Mixer/>", "missing <Global>"},
        {"<Mixer><Global/></Mixer>", "missing <Scalers>"},
        {"<Mixer><Global><Scalers/></Global><AudioGroups/></Mixer>", "<Global> has no MasterVolume attribute"},
        {mixer_file("<Crash Priority=\"1.5\"/>"), "bad priority 1.5"},
        {mixer_file("<Crash><Fade/></Crash>"), "unexpected <Fade> in preset Crash"},
        {dsp("Slot"), "unexpected <Slot> in <DSP>"},
        {dsp("Slot-1"), "unexpected <Slot-1> in <DSP>"},
        {dsp("Place1"), "unexpected <Place1> in <DSP>"},
        {mixer_file("<Crash><AudioGroups><Engine><Volume Value=\"loud\"/></Engine></AudioGroups></Crash>"),
         "<Volume> Value=\"loud\" is not a number"},
    };
    for (const auto& [text, message] : cases) {
        const auto mixer = DynamicMixer::parse(text);
        ASSERT_FALSE(mixer) << text;
        EXPECT_EQ(mixer.error().message, message);
    }
}

TEST(DynamicMixer, SurvivesDamage) {
    qv_base::expect_survives_damage(qv_base::bytes_of(mixer_file("<Crash Priority=\"1\"/>")),
                                    [](auto bytes) { return DynamicMixer::parse(qv_base::text_of(bytes)); });
}

}  // namespace
}  // namespace qv_audio_formats
