/*
 * Checks how the states of a race change its picture. PostStateMachine moves each state's weight
 * frame by frame towards what is wanted, and PostLooks mixes the looks of the active states into
 * the base settings by such weights. StartGrid keeps one machine through a test, so each call of
 * `after` goes on from where the last one ended, and the order of the calls matters. Looks are
 * built from a base table and a database written in the test, and the last test chooses a set of
 * colour cubes by the files that exist.
 */
#include "qv-world/post.hpp"

#include <gmock/gmock.h>

#include "qv-world/colour_cubes.hpp"
#include "race_files.hpp"

using namespace qv_world;
using testing::FloatNear;

namespace {

// Places in the list of states, as are the 5 and the 19 further down. They have to follow the
// order of post_states::names.
constexpr std::size_t crash = 0, start_grid = 7;
constexpr float frame = 1.0f / 60;

struct Timing {
    // A time that a test leaves out is 0, so that step happens at once.
    double fade_in = 0, fade_out = 0, wait_in = 0, wait_out = 0;
};

class StartGrid {
public:
    explicit StartGrid(const Timing& timing)
        : machine_(
              table_of(demo::params::write("/PostProcessDatabase", {{"Start Grid",
                                                                     {{"b; Fade In Time", timing.fade_in},
                                                                      {"c; Fade Out Time", timing.fade_out},
                                                                      {"ca; Wait In Time", timing.wait_in},
                                                                      {"ca; Wait Out Time", timing.wait_out}}}}))) {}

    // What is seen after so many frames.
    float after(int frames, float wanted) {
        // Only this one state is ever wanted; the weights of the others stay 0.
        PostWeights weights = {};
        weights[start_grid] = wanted;
        // Comes back only if no frame is asked for, and no real weight is negative.
        float seen = -1;
        for (int i = 0; i < frames; ++i) seen = machine_.step(frame, weights)[start_grid];
        return seen;
    }

private:
    PostStateMachine machine_;
};

// What every picture needs, with the exposure key as given.
demo::Bytes settings(double exposure_key, bool with_threshold = true, double blurs = 2) {
    std::vector<demo::ParameterEntry> bloom = {{"c; Tone_r", 1.0}, {"c; Tone_g", 1.0},        {"c; Tone_b", 1.0},
                                               {"f; Curve", 0.5},  {"d; Blur Passes", blurs}, {"e; Blur Amount", 1.0}};
    // Left out on request, to show that a picture without it is refused.
    if (with_threshold) bloom.push_back({"b; Threshold", 1.0});
    return demo::params::write("/PostProcess", {{"QVToneMapper",
                                                 {{"b; White Luminance", 4.0},
                                                  {"c; Exposure Key", exposure_key},
                                                  {"d; Exposure Speed", 0.1},
                                                  {"e; Exposure Scale", 1.0},
                                                  {"f; Min Average Luminance", 0.1},
                                                  {"g; Max Average Luminance", 2.0}}},
                                                {"QVBloom", bloom}});
}

}  // namespace

TEST(PostStates, FadeInAndGoOnFromTheSameWeightWhenTheyEnd) {
    StartGrid state({.fade_in = 0.5, .fade_out = 1});
    // 15 frames are 0.25 s, half of the fade-in.
    EXPECT_THAT(state.after(15, 1), FloatNear(0.5f, 1e-5f));
    // Going takes a whole second, so a frame takes off 1 / 60, from 0.5 and not from 1.
    EXPECT_THAT(state.after(1, 0), FloatNear(0.48333f, 1e-5f));
    EXPECT_THAT(state.after(1, 1), FloatNear(0.46667f, 1e-5f)) << "it goes first, then it comes anew";
    // 0.46667 is 28 / 60, so 28 frames are enough and one is left over for rounding. The weight
    // stops at 0.
    EXPECT_EQ(state.after(29, 0), 0);
    // 60 frames are twice the fade-in, so the weight must stop at the 0.7 that is wanted and not
    // run on to 1.
    EXPECT_THAT(state.after(60, 0.7f), FloatNear(0.7f, 1e-5f));
}

TEST(PostStates, WaitBeforeTheyComeAndGo) {
    StartGrid waiting({.wait_in = 0.5, .wait_out = 0.5});
    // The wait of 0.5 s is 30 frames: after 29 nothing has changed, after 34 it is over. The exact
    // frame is left open because sums of 1 / 60 are rounded. Without a fade the weight then jumps.
    EXPECT_EQ(waiting.after(29, 1), 0);
    EXPECT_EQ(waiting.after(5, 1), 1);
    EXPECT_EQ(waiting.after(29, 0), 1);
    EXPECT_EQ(waiting.after(5, 0), 0);

    StartGrid at_once({});
    EXPECT_EQ(at_once.after(1, 1), 1);
    EXPECT_EQ(at_once.after(1, 0), 0);
}

TEST(PostLooks, MixTheStatesOneAfterTheOther) {
    const auto state = [](const std::string& name, double key) {
        return std::vector<demo::ParameterGroup>{{name, {{"d; Overwrite Tone Mapping Configuration", true}}},
                                                 {name + "/QVToneMapper", {{"c; Exposure Key", key}}}};
    };
    std::vector<demo::ParameterGroup> groups = state("Crash", 3);
    for (const auto& group : state("High_Speed", 5)) groups.push_back(group);
    const auto database = table_of(demo::params::write("/PostProcessDatabase", groups));
    const auto base = table_of(settings(1));
    const auto key = [&](const std::vector<std::string>& skipped) {
        const PostLooks looks(base, &database, "PostProcessDatabase", post_states::names, skipped);
        constexpr std::size_t high_speed = 5;
        // The order counts: with the crash first, the key would go from 1 to 2 and then all the
        // way to 5.
        const PostLooks::Active active[] = {{high_speed, 1}, {crash, 0.5f}};
        return looks.blend(active)->tone.exposure.key;
    };
    EXPECT_FLOAT_EQ(key({}), 4) << "from 1 to 5, then half-way to 3";
    EXPECT_FLOAT_EQ(key({"Tone"}), 1) << "no state may change these";
}

TEST(PostLooks, TheEyeNeverGoesBeyondTheLightThatItSees) {
    const auto base = table_of(settings(1));
    const auto database = table_of(
        demo::params::write("/PostProcessDatabase", {{"Crash", {{"d; Overwrite Tone Mapping Configuration", true}}},
                                                     {"Crash/QVToneMapper", {{"d; Exposure Speed", 2.5}}}}));
    const PostLooks looks(base, &database, "PostProcessDatabase", post_states::names);
    const PostLooks::Active active[] = {{crash, 1}};
    // The rate is a share of the way to the new brightness, so the 2.5 of the file would overshoot
    // and is cut to 1.
    EXPECT_EQ(looks.blend(active)->adaptation.rate, 1);
}

TEST(PostLooks, MayColourTheMiddleOfThePictureInPlaceOfItsEdge) {
    const auto base = table_of(settings(1));
    const auto outer_end = [&](double inner, double outer) {
        const auto glow = table_of(
            demo::params::write("/PostProcessDatabase",
                                {{"Explosion Flash", {{"d; Overwrite Vignette Configuration", true}}},
                                 {"Explosion Flash/Vignette",
                                  {{"a; Vignette Inner Distance", inner}, {"a; Vignette Outer Distance", outer}}}}));
        constexpr std::size_t explosion_flash = 19;
        const PostLooks::Active active[] = {{explosion_flash, 1}};
        return PostLooks(base, &glow, "PostProcessDatabase", post_states::names).blend(active)->grade->vignette_outer;
    };
    // An outer distance below the inner one is kept as it is, since that is what turns the
    // vignette inside out. Only equal distances are moved apart.
    EXPECT_EQ(outer_end(0.75, 0.25), 0.25f);
    EXPECT_GT(outer_end(0.5, 0.5), 0.5f) << "shaders divide by the difference";
}

TEST(PostLooks, NeedWhatNoPictureCanDoWithout) {
    const auto blend = [](const demo::Bytes& text) {
        // No database is needed as long as no state is active.
        return PostLooks(table_of(text), nullptr, "", post_states::names).blend({});
    };
    const auto params = blend(settings(1));
    ASSERT_TRUE(params);
    // The settings ask for a curve of 0.5, which is raised to 1.
    EXPECT_EQ(params->tone.bloom_power, 1) << "at least";
    // The settings do not name this number, so it is the usual one.
    EXPECT_EQ(params->luminance_blurs, 4);
    EXPECT_EQ(params->bloom_blurs, 2);
    // 4e9 would still fit into 32 bits without a sign, so it takes a limit to bring it down.
    EXPECT_LT(blend(settings(1, true, 4e9))->bloom_blurs, 100) << "a frame has to end";
    EXPECT_FALSE(blend(settings(1, false)));
}

TEST(ColourCubes, ComeFromTheFirstSetThatHasThem) {
    const RaceFiles files({{"colorcubes/morning/default.textures", demo::to_bytes("cube")}});
    const auto set = [&](const char* preferred, const char* fallback) {
        return colour_cubes::choose_set(files.archives, preferred, fallback);
    };
    EXPECT_EQ(set("Morning", "dusk"), "morning");
    // The fallback is given back as it was written, even though no file exists for it.
    EXPECT_EQ(set("", "Dusk"), "Dusk");
    // Nothing is there for noon, and Sunrise leads to the files of morning.
    EXPECT_EQ(set("noon", "Sunrise"), "morning") << "its other name";
}
