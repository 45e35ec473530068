/*
 * Checks which adapter is chosen, the words of the report, and how a preference is read. The
 * adapters are made-up descriptions, varied by `with`, so no graphics interface is needed.
 */
#include "qv-display/adapter.hpp"

#include <gtest/gtest.h>

namespace qv_display {
namespace {

const AdapterDesc card{"Speedster 9", "sp 1.2", 0x10de, true, Kind::Discrete, Api::Vulkan};
const AdapterDesc chip{"Board Graphics", "bg", 0x8086, true, Kind::Integrated, Api::Vulkan};
// Calls itself discrete, but its name makes it `Cpu`. Its rank is (4, 2), behind the chip's (1,
// 2).
const AdapterDesc software{"LLVMpipe (256 bits)", "mesa", 0x10005, true, Kind::Discrete, Api::Vulkan};

// Works on its own copy, so the shared constants stay as they are.
AdapterDesc with(AdapterDesc adapter, Api api, bool compatible = true) {
    adapter.api = api;
    adapter.compatible = compatible;
    return adapter;
}

TEST(AdapterChoice, TakesTheBestThatCanPresentAndSaysWhy) {
    struct Case {
        std::vector<AdapterDesc> adapters;
        const char* preference;
        std::size_t index;
        // Only the end is compared. It starts at the colon after the adapter's own line, which has
        // a test of its own.
        const char* end_of_report;
    };
    // The first case is decided by the interface: both entries are discrete, and Dx12 ranks 1
    // against 2 for Vulkan. The last one gathers two notes, since the wished adapter is also the
    // best one overall, and neither wish nor rank can make it present.
    const Case cases[] = {
        {{card, with(card, Api::Dx12)}, "", 1, ": discrete GPU preferred"},
        {{chip, card}, "", 1, ": hybrid system, discrete GPU preferred over integrated Board Graphics"},
        {{with(card, Api::Vulkan, false), chip},
         "",
         1,
         ": [0] Speedster 9 cannot present to the surface, falling back, best available is an integrated GPU"},
        {{software, chip}, "auto", 1, ": best available is an integrated GPU"},
        {{software}, "", 0, ": best available is Cpu"},
        {{chip, card, with(card, Api::Dx12)}, "speedster", 2, ": selected by override Name(\"speedster\")"},
        {{card, chip}, " +1 ", 1, ": selected by override Index(1)"},
        {{card, chip},
         "nothing",
         0,
         ": override \"nothing\" matches no surface-compatible adapter, hybrid system, discrete GPU preferred over "
         "integrated Board Graphics"},
        {{card}, "7", 0, ": override index 7 out of range, discrete GPU preferred"},
        {{with(card, Api::Vulkan, false), chip},
         "0",
         1,
         ": override [0] cannot present to the surface, [0] Speedster 9 cannot present to the surface, falling back, "
         "best available is an integrated GPU"},
    };
    for (const auto& [adapters, preference, index, end_of_report] : cases) {
        const auto selection = select(adapters, Pref::parse(preference));
        ASSERT_TRUE(selection) << end_of_report;
        EXPECT_EQ(selection->index, index) << end_of_report;
        EXPECT_TRUE(selection->report.ends_with(end_of_report)) << selection->report;
    }
    // An empty list and a list where nothing can present are different errors.
    EXPECT_EQ(select({}, {}).error(), SelectError::Empty);
    EXPECT_EQ(select(std::vector{with(card, Api::Vulkan, false)}, {}).error(), SelectError::NoneCompatible);
}

TEST(AdapterChoice, DescribesAnAdapterInOneLine) {
    // The second vendor number has five digits: the format pads to four but does not cut. The kind
    // shown is the effective one.
    EXPECT_EQ(listing(std::vector{card, with(software, Api::Gl, false)}),
              (std::vector<std::string>{
                  "[0] Speedster 9 (vendor 0x10de, Discrete, Vulkan, driver \"sp 1.2\", surface ok)",
                  "[1] LLVMpipe (256 bits) (vendor 0x10005, Cpu, Gl, driver \"mesa\", surface rejected)"}));
}

TEST(AdapterPreference, ReadsNumbersAsIndicesAndTheRestAsNames) {
    EXPECT_EQ(Pref::parse(" 2 ").wish, (decltype(Pref::wish){Pref::Index{2}}));
    // A sign, a trailing letter and a number above 64 bits each make the text a name.
    for (const auto* name : {"-1", "2a", "99999999999999999999"}) {
        EXPECT_EQ(Pref::parse(name).wish, (decltype(Pref::wish){Pref::Name{name}}));
    }
    // The empty first source hides the "3"; only a missing one lets it through.
    EXPECT_EQ(Pref::from_sources("", "3"), Pref{});
    EXPECT_EQ(Pref::from_sources({}, "3").wish, (decltype(Pref::wish){Pref::Index{3}}));
}

}  // namespace
}  // namespace qv_display
