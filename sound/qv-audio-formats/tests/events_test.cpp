#include <gmock/gmock.h>

#include "qv-audio-formats/engine_states.hpp"
#include "qv-audio-formats/fev.hpp"
#include "qv-base/testing/damage.hpp"
#include "writers/event_project.hpp"

namespace qv_audio_formats {
namespace {

using demo::Bytes;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;
using testing::SizeIs;

template <typename T>
std::string error_of(const Result<T>& result) {
    return result ? "no error" : result.error().message;
}

demo::SoundEvent simple_event(const std::string& name) {
    return {.name = name, .layers = {{.parameter = {}, .sounds = {{.choice = 0}}}}};
}

demo::EventProject tyres() {
    const demo::SoundEvent squeal = {
        .name = "squeal",
        .layers =
            {{.parameter = 0,
              .sounds = {{.choice = 0, .volume = 0.5f, .loops = true, .start = 0.25f, .length = 0.5f, .fade_in = 0.1f},
                         {.choice = 1}},
              .curves = {{.target = demo::LayerCurve::pitch, .parameter = 1, .points = {{0, 0.5f}, {1, 0.75f}}}}},
             {.parameter = {}, .sounds = {{.choice = 7}}}},
        .parameters = {{"slip", 0, 1}, {"speed", 10, 150}},
        .properties = {{"InnerRadius", 8}, {"InnerRadius", 9}},
        .volume = 0.75f,
        .nearest = 2,
        .farthest = 90,
    };
    return {.name = "Tyres",
            .folders = {{.name = "A", .events = {squeal}, .folders = {{.name = "B", .events = {simple_event("f")}}}}},
            .choices = {{"soft", {{"tyres", "soft_1", 3, 2}, {"tyres", "soft_2", 4, 1}}}, {"hard", {}}}};
}

TEST(EventProject, NamesItsEventsByTheirGroups) {
    const auto project = Fev::parse(demo::event_project::write(tyres()));
    ASSERT_TRUE(project) << error_of(project);
    EXPECT_EQ(project->name, "Tyres");
    EXPECT_THAT(project->event_paths(), ElementsAre("A/squeal", "A/B/f"));
    EXPECT_EQ(project->event_count(), 2u);
    EXPECT_THAT(project->category_names(), ElementsAre("master"));
}

TEST(EventProject, TellsHowAnEventSounds) {
    const auto project = Fev::parse(demo::event_project::write(tyres()));
    ASSERT_TRUE(project) << error_of(project);
    const Event& event = *project->events()[0].second;
    EXPECT_EQ(event.kind, Event::complex);
    EXPECT_FLOAT_EQ(event.props.volume(), 0.75f);
    EXPECT_FLOAT_EQ(event.props.min_distance(), 2);
    EXPECT_FLOAT_EQ(event.props.max_distance(), 90);
    EXPECT_THAT(event.param_names(), ElementsAre("slip", "speed"));
    EXPECT_FLOAT_EQ(event.params[1].minimum(), 10);
    EXPECT_FLOAT_EQ(event.params[1].maximum(), 150);
    EXPECT_EQ(event.property("InnerRadius"), 8) << "the first of a name counts";
    EXPECT_EQ(event.property("innerradius"), std::nullopt);
    EXPECT_THAT(event.sound_def_refs(), ElementsAre(0, 1, 7));

    EXPECT_EQ(event.layers[0].parameter, 0);
    EXPECT_EQ(event.layers[1].parameter, std::nullopt);
    const SoundInstance& sound = event.layers[0].instances[0];
    EXPECT_FLOAT_EQ(sound.start(), 0.25f);
    EXPECT_FLOAT_EQ(sound.length(), 0.5f);
    EXPECT_FLOAT_EQ(sound.volume(), 0.5f);
    EXPECT_THAT(sound.crossfade(), Pair(0.1f, 0.0f));
    EXPECT_EQ(sound.loop_mode(), 0u);
    const Envelope& curve = event.layers[0].envelopes[0];
    EXPECT_EQ(curve.kind(project->envelope_words), Envelope::pitch);
    EXPECT_EQ(curve.parameter(project->envelope_words), 1u);
    ASSERT_THAT(curve.points, SizeIs(2));
    EXPECT_FLOAT_EQ(curve.points[1].y, 0.75f);

    const Event& simple = *project->events()[1].second;
    ASSERT_TRUE(simple.single);
    EXPECT_THAT(simple.layers, IsEmpty());
    EXPECT_THAT(simple.sounds(), ElementsAre(&*simple.single));

    const Wave& wave = project->sound_defs[0].waves[0];
    EXPECT_EQ(wave.bank, "tyres.fsb");
    EXPECT_EQ(wave.file, "soft_1.wav");
    EXPECT_EQ(wave.index, 3u);
    EXPECT_EQ(wave.weight, 2u);
}

// Projects differ in where they keep them.
TEST(EventProject, FindsOutWhatCurvesChangeAndByWhichParameter) {
    demo::EventProject project = tyres();
    auto& curves = project.folders[0].events[0].layers[0].curves;
    curves = {{.target = demo::LayerCurve::volume, .parameter = 0, .points = {{0, 0}}},
              {.target = demo::LayerCurve::pitch, .parameter = 1, .points = {{0, 0.5f}}}};
    Bytes file = demo::event_project::write(project);
    for (const demo::LayerCurve& curve : curves) {
        demo::ByteBuilder kind_and_count;
        kind_and_count.u32(0).u32(0).u32(curve.target).u32(1);
        const auto at = std::ranges::search(file, kind_and_count.bytes).begin();
        ASSERT_NE(at, file.end());
        std::swap_ranges(at, at + 4, at + 8);         // the third word and the first
        std::swap_ranges(at + 28, at + 32, at + 32);  // the fourth, behind one point, and the fifth
    }

    const auto read = Fev::parse(file);
    ASSERT_TRUE(read) << error_of(read);
    const auto& found = read->events()[0].second->layers[0].envelopes;
    ASSERT_THAT(found, SizeIs(2));
    for (std::size_t i = 0; i < found.size(); ++i) {
        EXPECT_EQ(found[i].kind(read->envelope_words), curves[i].target);
        EXPECT_EQ(found[i].parameter(read->envelope_words), curves[i].parameter);
    }
}

TEST(EventProject, ReadsTheCompressionSettingsOfTheFirstChunkOnly) {
    const auto with_chunks = [](std::initializer_list<std::string_view> chunks) {
        demo::ByteBuilder file{demo::event_project::write(tyres())};
        for (const auto chunk : chunks) file.u32(static_cast<std::uint32_t>(chunk.size() + 8)).text("comp").text(chunk);
        return Fev::parse(file.bytes)->compression_settings();
    };
    const std::string_view settings("\1\0\0\0sett\2\0\0\0\3\0\0\0", 16);
    EXPECT_EQ(with_chunks({settings}), std::pair(2u, 3u));
    EXPECT_EQ(with_chunks({"short", settings}), std::nullopt);
    EXPECT_EQ(with_chunks({}), std::nullopt);
}

TEST(EventProject, SaysWhatIsWrongWithAFile) {
    EXPECT_EQ(error_of(Fev::parse(Bytes(3))), "truncated: need 4 bytes at 0x0, file has 0x3");
    EXPECT_EQ(error_of(Fev::parse(Bytes(8))), "not a FEV1 file");

    demo::EventProject many_layers = {.name = "P", .folders = {{.name = "A", .events = {{.name = "e"}}}}};
    many_layers.folders[0].events[0].layers.resize(65);
    Bytes file = demo::event_project::write(many_layers);
    EXPECT_THAT(error_of(Fev::parse(file)), testing::StartsWith("layer count 65 at 0x"));
    many_layers.folders[0].events[0].layers.resize(64);
    EXPECT_TRUE(Fev::parse(demo::event_project::write(many_layers)));

    demo::ByteBuilder chunk{demo::event_project::write(tyres())};
    const auto end = chunk.size();
    chunk.u32(7).u32(0);
    EXPECT_EQ(error_of(Fev::parse(chunk.bytes)), fmt::format("chunk of size 7 at {:#x}", end));

    // Folders in folders, the top one at depth 0.
    const auto nested = [](int depth) {
        demo::EventProject project = {.name = "P", .folders = {{.name = "A", .events = {}}}};
        demo::EventFolder* inner = &project.folders[0];
        for (int i = 0; i < depth; ++i) inner = &inner->folders.emplace_back(demo::EventFolder{"A", {}});
        return error_of(Fev::parse(demo::event_project::write(project)));
    };
    EXPECT_EQ(nested(16), "no error");
    EXPECT_EQ(nested(17), "group tree too deep");
}

TEST(EventProject, SurvivesDamage) {
    qv_base::expect_survives_damage(demo::event_project::write(tyres()), Fev::parse);
}

constexpr std::string_view states = R"(<?xml version="1.0"?>
<!-- -- two dashes, which XML would not allow -->
<Audio><AudioStates FileVersion="3">
  <Idle Priority="1.5" IsANDState="0">
    <SubStates><Cold Priority="2"><FloatParameters><Volume Value=" 0.25 "/></FloatParameters></Cold></SubStates>
    <FloatParameters><Volume Value="0.5"/><Pitch Value="-1"/></FloatParameters>
  </Idle>
  <Drive Priority="0"/>
</AudioStates></Audio> <!-- never closed)";

TEST(EngineStates, ReadsTheTreeAndItsSettingsInOrder) {
    const auto file = EngineStates::parse(states);
    ASSERT_TRUE(file) << error_of(file);
    EXPECT_EQ(file->file_version, "3");
    ASSERT_THAT(file->states, SizeIs(2));
    const AudioState& idle = file->states[0];
    EXPECT_FLOAT_EQ(idle.priority, 1.5f);
    EXPECT_EQ(idle.is_and, false);
    EXPECT_EQ(file->states[1].is_and, std::nullopt);
    EXPECT_THAT(idle.sub_states, SizeIs(1));
    EXPECT_THAT(file->settings, ElementsAre(FloatParameter{"Volume", 0.25f}, FloatParameter{"Volume", 0.5f},
                                            FloatParameter{"Pitch", -1}));
    EXPECT_EQ(engine_states::find(file->settings, "Volume"), 0.5f) << "the last of a name holds";
    EXPECT_EQ(engine_states::find(file->settings, "volume"), std::nullopt);
}

TEST(EngineStates, SaysWhatIsWrongWithAFile) {
    const std::pair<const char*, const char*> cases[] = {
        {"<Audio/>", "missing <AudioStates>"},
        {"<AudioStates><Idle/></AudioStates>", "<Idle> has no Priority attribute"},
        {"<AudioStates><Idle Priority=\"high\"/></AudioStates>", "<Idle> Priority=\"high\" is not a number"},
        {"<AudioStates><Idle Priority=\"1\"><Sound/></Idle></AudioStates>", "unexpected <Sound> in state Idle"},
        {"<AudioStates><Idle Priority=\"1\"><FloatParameters><Volume/></FloatParameters></Idle></AudioStates>",
         "<Volume> has no Value attribute"},
    };
    for (const auto& [text, message] : cases) EXPECT_EQ(error_of(EngineStates::parse(text)), message);
}

TEST(EngineStates, SurvivesDamage) {
    const std::string_view text = states;
    qv_base::expect_survives_damage(demo::to_bytes(text), [](std::span<const std::uint8_t> bytes) {
        return EngineStates::parse({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
    });
}

}  // namespace
}  // namespace qv_audio_formats
