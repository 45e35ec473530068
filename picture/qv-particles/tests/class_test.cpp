/*
 * Writes particle files with a writer made for tests, reads them back and compares the values. One
 * class with telling values goes through both versions of the format, so that a value read from
 * the wrong place shows up. Further tests change single words or lengths to find the border
 * between files that are accepted and refused, and others pin down how unknown enum values and
 * envelopes behave.
 */
#include "qv-particles/class.hpp"

#include <gmock/gmock.h>

#include "qv-base/testing/damage.hpp"
#include "writers/particles.hpp"

namespace qv_particles {
namespace {

using demo::Bytes;
namespace written = demo::particles;
using testing::ElementsAre;

void expect_envelope(const Envelope& read, const written::Envelope& envelope) {
    // Lines up the reader's six values with the writer's, whose middle value is called `held`. The
    // comparison is exact, which suits the whole numbers and binary fractions used here.
    EXPECT_THAT(
        (std::array{read.start, read.hold_value, read.end, read.attack, read.hold, read.decay}),
        ElementsAre(envelope.start, envelope.held, envelope.end, envelope.attack, envelope.hold, envelope.decay));
}

// No two of its values are alike.
written::Class smoke() {
    // The two influences stand in the first and last of four places with empty ones between, so
    // that the test also sees how gaps are treated.
    return {
        .name = "SMOKE",
        .life = 2,
        .life_randomness = 0.25f,
        .rate = 90,
        .starts_full = true,
        .volume = written::Volume::sphere,
        .volume_size = {3, 4, 5},
        .surface_velocity = 1,
        .surface_variance = 6,
        .least_speed = 7,
        .speed_range = 8,
        .emitter_velocity = 0.75f,
        .spread = {9, 10},
        .waves = {{{written::rate, 1, 11, 12, 13, 14}, {written::drag, 4, 15, 16, 17, 18}, {}}},
        .width = {19, 20},
        .height = {21, 22},
        .rotation = {23, 24},
        .turning = written::Turning::velocity,
        .acceleration = {25, 26, 27},
        .wind = {28, 29, 30},
        .drag = 31,
        .drag_direction = {32, 33, 34},
        .width_factor = {35, 36, 37, 38, 39, 40},
        .height_factor = {41, 42, 43, 44, 45, 46},
        .turned = {47, 48, 49, 50, 51, 52},
        .alpha = {53, 54, 55, 56, 57, 58},
        .colour = {{59, 60, 61}, {62, 63, 64}, {65, 66, 67}, 68, 69, 70},
        .emissivity = {71, 72, 73, 74, 75, 76},
        .tint_mode = 3,
        .tint = {77, 78, 79, 80, 81, 82},
        .influences = {{3, written::alpha_held, {83, 84, 85, 86, 87, 88}},
                       {},
                       {},
                       {1, written::life, {89, 90, 91, 92, 93, 94}}},
        .light = written::Light::volumetric,
        .animated = true,
        .light_amount = 95,
        .fade_in = 96,
        .fade_out = 97,
        .near_clip = 98,
        .far_clip = 99,
        .soft = true,
        .soft_scale = 100,
        .low_resolution = true,
        .blend = written::Blend::subtractive,
        .sorting = 4,
        .facing = written::Facing::along_screen_way,
    };
}

class BothVersions : public testing::TestWithParam<std::uint32_t> {};
// Each test of this suite runs once with files of version 2 and once with version 3.
INSTANTIATE_TEST_SUITE_P(ParticleClass, BothVersions, testing::Values(2, 3));

TEST_P(BothVersions, HoldAllValuesOfAClass) {
    // The class under test comes second, so a wrong record size would shift all its values. The
    // bytes need a name of their own, because the parsed records only point into them.
    const Bytes bytes = written::file(GetParam(), {{.name = "FIRST"}, smoke()});
    const auto file = data::parse(bytes);
    ASSERT_TRUE(file);
    const std::vector<Params> classes = Params::all(*file);
    ASSERT_EQ(classes.size(), 2u);
    EXPECT_EQ(classes[0].name, "FIRST");

    const Params& read = classes[1];
    EXPECT_EQ(read.name, "SMOKE");
    EXPECT_THAT((std::array{read.life_span, read.life_span_randomise, read.rate}), ElementsAre(2, 0.25f, 90));
    EXPECT_TRUE(read.emit_on_construction);
    EXPECT_EQ(read.emitter_volume_type, VolumeType::Sphere);
    EXPECT_EQ(read.emitter_volume, (V3{3, 4, 5}));
    EXPECT_EQ(read.emitter_surface_velocity, 1u);
    EXPECT_THAT((std::array{read.emitter_surface_variance, read.initial_velocity_base, read.initial_velocity_rand,
                            read.velocity_from_emitter, read.spread[0], read.spread[1]}),
                ElementsAre(6, 7, 8, 0.75f, 9, 10));
    const auto wave_values = [](const Lfo& lfo) {
        return std::array{lfo.rate, lfo.amount, lfo.amplitude, lfo.phase_offset};
    };
    // The file gives a wave as destination, shape, then four numbers. Shape 1 must come out as a
    // sawtooth and 4 as noise, and the empty third wave as one that is switched off.
    EXPECT_EQ(read.lfos[0].destination, destination::rate);
    EXPECT_EQ(read.lfos[0].wave, Lfo::Wave::Sawtooth);
    EXPECT_THAT(wave_values(read.lfos[0]), ElementsAre(11, 12, 13, 14));
    EXPECT_EQ(read.lfos[1].destination, destination::drag);
    EXPECT_EQ(read.lfos[1].wave, Lfo::Wave::Noise);
    EXPECT_THAT(wave_values(read.lfos[1]), ElementsAre(15, 16, 17, 18));
    EXPECT_EQ(read.lfos[2].destination, destination::off);
    EXPECT_THAT(read.size_range_x, ElementsAre(19, 20));
    EXPECT_THAT(read.size_range_y, ElementsAre(21, 22));
    EXPECT_THAT(read.rotation_range, ElementsAre(23, 24));
    EXPECT_EQ(read.rotation_direction, RotationDirection::Velocity);
    EXPECT_EQ(read.acceleration, (V3{25, 26, 27}));
    EXPECT_EQ(read.fixed_velocity, (V3{28, 29, 30}));
    EXPECT_EQ(read.drag, 31);
    EXPECT_EQ(read.drag_direction, (V3{32, 33, 34}));
    expect_envelope(read.size_envelope_x, {35, 36, 37, 38, 39, 40});
    expect_envelope(read.size_envelope_y, {41, 42, 43, 44, 45, 46});
    expect_envelope(read.rotation_envelope, {47, 48, 49, 50, 51, 52});
    expect_envelope(read.alpha_envelope, {53, 54, 55, 56, 57, 58});
    // The file holds three whole colours and one set of times, while the reader has an envelope
    // for each channel. Red therefore takes the first number of each colour, 59, 62 and 65, and
    // all three channels share the times 68, 69 and 70.
    expect_envelope(read.colour[0], {59, 62, 65, 68, 69, 70});
    expect_envelope(read.colour[1], {60, 63, 66, 68, 69, 70});
    expect_envelope(read.colour[2], {61, 64, 67, 68, 69, 70});
    expect_envelope(read.emissivity_envelope, {71, 72, 73, 74, 75, 76});
    EXPECT_EQ(read.tint_mode, 3u);
    expect_envelope(read.tint_amount, {77, 78, 79, 80, 81, 82});
    EXPECT_EQ(read.light_mode, LightMode::Volumetric);
    EXPECT_THAT((std::array{read.light_amount, read.fade_in_distance, read.fade_out_distance, read.near_clip_distance,
                            read.far_clip_distance, read.soft_scale}),
                ElementsAre(95, 96, 97, 98, 99, 100));
    EXPECT_TRUE(read.animated_texture_over_life && read.soft_rendered && read.render_low_res);
    EXPECT_EQ(read.blend_mode, BlendMode::Subtractive);
    EXPECT_EQ(read.sort_type, 4u);
    EXPECT_EQ(read.sprite_type, SpriteType::ScreenVelocityAligned);

    // Version 3 has no room for influences, so those of `smoke` must leave no trace, and the
    // checks below apply to version 2 alone.
    if (GetParam() == 3) {
        EXPECT_TRUE(read.modulations.empty());
        return;
    }
    // Four places are written, two of them empty. Only the filled ones arrive, in their old order.
    ASSERT_EQ(read.modulations.size(), 2u);
    EXPECT_EQ(read.modulations[0].source, 3u);
    // The held value comes one after the start value of its envelope. `System::create` counts on
    // this order when it copies the factors.
    EXPECT_EQ(read.modulations[0].destination, destination::alpha_envelope + 1);
    expect_envelope(read.modulations[0].factor, {83, 84, 85, 86, 87, 88});
    EXPECT_EQ(read.modulations[1].source, 1u);
    EXPECT_EQ(read.modulations[1].destination, destination::life_span);
    expect_envelope(read.modulations[1].factor, {89, 90, 91, 92, 93, 94});
}

TEST_P(BothVersions, SurviveDamage) {
    qv_base::expect_survives_damage(written::file(GetParam(), {{.name = "A"}, {.name = "B"}}), [](auto bytes) {
        const auto file = data::parse(bytes);
        // Files that `parse` accepts in spite of a change go on to `Params::all`, so that this
        // step has to cope with odd values as well.
        if (file) Params::all(*file);
        return file;
    });
}

TEST(ParticleClassFile, IsToldFromOtherFiles) {
    // Replaces one 32-bit word of a valid file that holds a single version 2 class. Position 0 is
    // the version, 4 the size and 20 the header mark.
    const auto changed = [](std::size_t position, std::uint32_t word) {
        return demo::ByteBuilder{written::file(2, {{.name = "A"}})}.patch_u32(position, word).bytes;
    };
    // The header takes 32 bytes and the name stands at 0x2c0 of the first record, so this is 736.
    constexpr std::size_t name = 32 + 0x2c0;
    // Both start as the same valid file; the second must be copied before the first loses its
    // byte.
    Bytes too_short = written::file(2, {{.name = "A"}}), with_more = too_short;
    too_short.pop_back();
    with_more.push_back(1);
    // The size word of one version 2 class must be 896 + 12 = 908, so 909 is refused. A version 3
    // class would need 736 + 12 = 748, which is why changing the version alone fails too. Bytes
    // behind the records are not counted and do no harm, but a missing byte leaves the last record
    // short.
    const struct {
        const char* what;
        Bytes file;
        bool is_one;
    } cases[] = {
        {"no classes", written::file(3, {}), true},
        {"something behind the records", with_more, true},
        {"a byte is missing", too_short, false},
        {"version 1", changed(0, 1), false},
        {"version 3 with records of version 2", changed(0, 3), false},
        {"another size", changed(4, 896 + 13), false},
        {"another header", changed(20, 15), false},
        {"a name with a control character behind its end", changed(name + 28, 0x1f000000), false},
        {"a name of 32 letters", written::file(2, {{.name = std::string(32, 'x')}}), true},
        {"4096 classes", written::file(3, std::vector<written::Class>(4096)), true},
        {"4097 classes", written::file(3, std::vector<written::Class>(4097)), false},
    };
    for (const auto& [what, file, is_one] : cases) EXPECT_EQ(data::parse(file).has_value(), is_one) << what;
    // Index 8 is the case with 32 letters, so a case put in before it would shift this check to
    // another file. The name fills its field without a closing zero and must come back whole.
    EXPECT_EQ(data::record_name(2, data::parse(cases[8].file)->records[0]), std::string(32, 'x'));
}

TEST(ParticleClass, ReadsUnknownWaysOfDrawingAsTheFirst) {
    written::Class odd{.name = "ODD"};
    odd.blend = written::Blend{7};
    odd.facing = written::Facing{8};
    odd.turning = written::Turning{9};
    const Bytes file = written::file(2, {odd});
    const Params read = Params::all(*data::parse(file)).front();
    EXPECT_EQ(read.blend_mode, BlendMode::Alpha);
    EXPECT_EQ(read.sprite_type, SpriteType::ViewplaneAligned);
    // Unlike the other two, this value is kept as it was read. `System::create` treats it like any
    // way of turning it does not list and draws the direction at random.
    EXPECT_EQ(read.rotation_direction, RotationDirection{9});
}

TEST(Envelope, GoesFromValueToValue) {
    const Envelope envelope{.start = 1, .hold_value = 3, .end = 11, .attack = 0.25f, .hold = 0.5f, .decay = 0.75f};
    // Attack, hold and decay are places on one axis, not lengths. 0.5625 lies a quarter of the way
    // from 0.5 to 0.75, so the value is 3 + 0.25 * (11 - 3) = 5. Places outside keep the first or
    // last value.
    const std::pair<float, float> values[] = {{-1, 1},   {0, 1},       {0.125f, 2}, {0.25f, 3},
                                              {0.4f, 3}, {0.5625f, 5}, {0.75f, 11}, {2, 11}};
    for (const auto& [place, value] : values) EXPECT_FLOAT_EQ(envelope.at(place), value) << place;
    // The factors apply to the start, held and end values before blending: halfway between 1 * 2
    // and 3 * 1 lies 2.5.
    EXPECT_FLOAT_EQ(envelope.at(0.125f, {2, 1, 0}), 2.5f);
    EXPECT_EQ((Envelope{.start = 1, .hold_value = 3}.at(0)), 3) << "without an attack the start value is never seen";
}

}  // namespace
}  // namespace qv_particles
