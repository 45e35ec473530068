/*
 * Checks the small parts around the renderer that need no graphics device: which frames are kept,
 * measures of pictures, letterbox bars, the profiler's report, lens switches and progress hooks.
 * Each test calls its part directly with plain values, and most of the cases are edges such as
 * zero, unreadable text or numbers out of range. The tests share no objects, but the progress
 * hooks outlast the test that sets them.
 */
#include <gmock/gmock.h>

#include "qv-visual/letterbox.hpp"
#include "qv-visual/offscreen.hpp"
#include "qv-visual/profiler.hpp"
#include "qv-visual/progress.hpp"
#include "qv-visual/visual.hpp"

using namespace qv_visual;
using testing::ElementsAre;
using testing::MatchesRegex;

TEST(OffScreen, TakesEveryFewFramesAndTheLast) {
    const auto shots = [](const offscreen::Request& request) {
        std::vector<std::uint32_t> frames;
        // Frames count from 1, so the last one has the number request.frames.
        for (std::uint32_t frame = 1; frame <= request.frames; ++frame) {
            if (offscreen::is_shot(request, frame)) frames.push_back(frame);
        }
        return frames;
    };
    EXPECT_THAT(shots({.frames = 10, .every = 4}), ElementsAre(4, 8, 10));
    // An interval of zero means every frame, beginning with the one in from.
    EXPECT_THAT(shots({.frames = 7, .every = 0, .from = 5}), ElementsAre(5, 6, 7));
    // Multiples are counted from zero and not from 60: 50 is too early, 100 fits, and 120 is kept
    // because it is the last.
    EXPECT_THAT(shots({.frames = 120, .every = 50, .from = 60}), ElementsAre(100, 120));
}

TEST(OffScreen, MeasuresItsPictures) {
    const std::uint8_t before[] = {0, 0, 0, 255, 0, 0, 9, 255}, now[] = {0, 0, 0, 255, 0, 16, 9, 255};
    EXPECT_FLOAT_EQ(offscreen::lit_share(before), 0.5f);
    // One byte of eight differs by 16, and 16 / 8 is 2, so alpha counts in the mean. Pictures of
    // different length give 0.
    EXPECT_FLOAT_EQ(offscreen::mean_change(before, now), 2);
    EXPECT_EQ(offscreen::mean_change({}, now), 0);
}

TEST(Letterbox, HasBarsOfWholePixels) {
    // 720 * 0.1275 is 91.8 and becomes 92; 3 * 0.1275 is 0.38 and leaves no bar. Negative shares
    // give none either.
    constexpr float share = 0.1275f;
    EXPECT_EQ(Letterbox::bar_height(720, share), 92);
    EXPECT_EQ(Letterbox::bar_height(100, share), 13);
    EXPECT_EQ(Letterbox::bar_height(3, share), 0);
    EXPECT_EQ(Letterbox::bar_height(720, -1), 0);
}

TEST(Profiler, ReportsMeansOverAPeriod) {
    for (const char* text : {"", "0", "abc", "+", "-5", "99999999999"}) EXPECT_EQ(profiler::period(text), 30) << text;
    EXPECT_EQ(profiler::period("+7"), 7);

    // Both frames note the same numbers, so their means are known exactly. Times vary from run to
    // run, so the pattern asks only for their form.
    Profiler profiler(2);
    for (int frame = 0; frame < 2; ++frame) {
        profiler.start();
        profiler.lap("levels");
        profiler.lap("post");
        profiler.note("calls", {10, 3, 0, 1});
    }
    EXPECT_THAT(profiler.report(),
                MatchesRegex("profile 2 frames, calls per frame \\(main phase, level scene\\) .10, 3, 0, 1.\n"
                             "profile 2 frames, ms per frame: total .+\\..+ \\| levels .+\\..+ \\| post .+\\..+\n"));
}

TEST(LensSettings, ComeFromTwoSwitches) {
    EXPECT_FALSE(LensSettings::parse({}, {}));
    EXPECT_EQ(LensSettings::parse("2.5", {})->motion_blur, 2.5f);
    EXPECT_EQ(LensSettings::parse("much", {})->motion_blur, 4);
    // A slope is the last number divided by the width of its zone: 2 / (3 - 1) gives 1, negative
    // on the near side. A zone without width counts as 0.001 wide, hence 2000. A space after a
    // comma makes the whole text unreadable, and the default values apply.
    const struct {
        const char* text;
        float near_end, far_start, near_slope, far_slope;
    } cases[] = {{"1,3,5,7,2", 3, 5, -1, 1},
                 {"1,1,5,5,2", 1, 5, -2000, 2000},
                 {"", 3, 5, -1.6f, 0.00016008f},
                 {"1, 3,5,7,2", 3, 5, -1.6f, 0.00016008f}};
    for (const auto& c : cases) {
        const auto dof = LensSettings::parse({}, c.text)->depth_of_field.value();
        EXPECT_FLOAT_EQ(dof.near_end, c.near_end) << c.text;
        EXPECT_FLOAT_EQ(dof.far_start, c.far_start) << c.text;
        EXPECT_FLOAT_EQ(dof.near_slope, c.near_slope) << c.text;
        EXPECT_FLOAT_EQ(dof.far_slope, c.far_slope) << c.text;
    }
}

TEST(Progress, CallsTheFirstHook) {
    // The hooks capture nothing, so what they write to must be static. The first hook stays for
    // good, and what is said before it is set is lost.
    static std::string heard;
    progress::say("too early");
    progress::set([](std::string_view text) { heard += text; });
    progress::set([](std::string_view) { heard += "?"; });
    progress::say("car");
    EXPECT_EQ(heard, "car");

    static int turns = 0;
    progress::yield_now();
    progress::set_yield([] { ++turns; });
    progress::set_yield([] { turns = -1; });
    progress::yield_now();
    EXPECT_EQ(turns, 1);
}
