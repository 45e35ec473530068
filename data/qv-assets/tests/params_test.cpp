/*
 * Feeds short texts to the parameter parser and compares the entries that come back, each spelled
 * out on one line by describe, with the expected spelling. Parsing runs in two ways: the default
 * reading, and Reading::AsMeant, which takes more number forms and copes with odd lines. Several
 * tests also check the counters that tell what was left out. The last two use a very long group
 * path and a damaged text.
 */
#include "qv-assets/params.hpp"

#include <gmock/gmock.h>

#include "qv-base/byte_cursor.hpp"
#include "qv-base/debug.hpp"
#include "qv-base/testing/damage.hpp"
#include "writers/params.hpp"

namespace qv_assets::params {

// "x/a = Ints[1, 2] (0.0, 10.0)"
static std::string describe(const Entry& entry) {
    // Indexed by the variant's alternative, so the order must match that of the value type. The
    // list kinds have no blank at the end because their bracket follows directly: "Int 1" but
    // "Ints[1, 2]".
    constexpr const char* kinds[] = {"Int ", "Float ", "Bool ", "Str ", "Ints", "Floats"};
    std::string text = entry.path() + " = " + kinds[entry.value.index()];
    text += std::visit([](const auto& value) { return qv_base::debug(value); }, entry.value);
    if (entry.range) text += " " + qv_base::debug(std::pair(entry.range->minimum, entry.range->maximum));
    return text;
}

}  // namespace qv_assets::params

namespace {

using qv_assets::params::Params;
using qv_assets::params::parse;
using testing::ElementsAre;

std::vector<std::string> entries(std::string_view text) {
    std::vector<std::string> list;
    for (const auto& entry : parse(text).entries) list.push_back(describe(entry));
    return list;
}

// An entry before the first group has an empty group, hence "/early", while a group's own path
// loses its leading slash. The commented-out entry must not show up, so three remain of four.
TEST(ParameterText, PutsEntriesIntoTheirGroups) {
    const Params params = parse(
        "!directory: /Vehicles/Config/\r\n"
        "\t'early' = 1;\r\n"
        "/Vehicles/Color Palettes/3:\r\n"
        "\t'Paint Color' = 0.5;  # half\r\n"
        "\t# 'gone' = 1;\r\n"
        "\tplain = -12;\r\n");
    EXPECT_THAT(params.directives, ElementsAre("/Vehicles/Config/"));
    ASSERT_EQ(params.entries.size(), 3u);
    EXPECT_EQ(describe(params.entries[0]), "/early = Int 1");
    EXPECT_EQ(describe(params.entries[1]), "Vehicles/Color Palettes/3/Paint Color = Float 0.5");
    EXPECT_EQ(describe(params.entries[2]), "Vehicles/Color Palettes/3/plain = Int -12");
}

TEST(ParameterText, ReadsValuesOfAllKinds) {
    // In the default reading the first element decides the type of a list, so [1 2.5 3] cuts 2.5
    // to 2, and a comma ends it, so [1, 2, 3] keeps only 1. The number 4294967295 wraps to -1 in
    // 32 bits. The range end 16777217 is 2^24 + 1, which a 32-bit float would round to 16777216.
    const struct {
        const char* text;
        const char* entry;
    } cases[] = {
        {"'a' = 5 (0, 16777217);", "/a = Int 5 (0.0, 16777217.0)"},
        {"'a' = 4294967295;", "/a = Int -1"},
        {"'a' = 0.25 (0.0, 0.5);", "/a = Float 0.25 (0.0, 0.5)"},
        {"'a' = true;", "/a = Bool true"},
        {"'a' = 'false';", "/a = Bool false"},
        {"'a' = 1e5;", "/a = Str \"1e5\""},
        {R"('it\'s' = 'a \\ b \n "é"';)", R"(/it's = Str "a \\ b \\n \"é\"")"},
        {"'a' = [1 2.5 3];", "/a = Ints[1, 2, 3]"},
        {"'a' = [0.5 2];", "/a = Floats[0.5, 2.0]"},
        {"'a' = [1, 2, 3];", "/a = Ints[1]"},
        {"'a' = [];", "/a = Floats[]"},
    };
    for (const auto& [text, entry] : cases) EXPECT_THAT(entries(text), ElementsAre(entry)) << text;
}

TEST(ParameterText, ReadsTuningAsItWasMeant) {
    const struct {
        const char* text;
        const char* entry;
    } cases[] = {
        {"'a' = [0 1e-05 .5 -2.5E+1 3];", "/a = Floats[0.0, 1e-5, 0.5, -25.0, 3.0]"},
        {"'a' = 1e3;", "/a = Float 1000.0"},
        {"'a' = 3.40282347e+38;", "/a = Float 3.4028235e38"},
        {"'a' = 5 (-1.#INF, 1.#INF);", "/a = Int 5"},
        {"'a' = 0.5 (float);", "/a = Float 0.5"},
        {"'a' = true (off, on);", "/a = Bool true"},
        {"'a' = 5 (0, 10;", "/a = Int 5"},
        {"'a' = 5e;", "/a = Str \"5e\""},
    };
    for (const auto& [text, entry] : cases) {
        // The entry appended behind each text shows that the parser finds its way back afterwards,
        // as in the case whose range is never closed.
        const Params params = parse(std::string(text) + "'next' = 1;", qv_assets::params::Reading::AsMeant);
        ASSERT_EQ(params.entries.size(), 2u) << text;
        EXPECT_EQ(describe(params.entries[0]), entry);
        EXPECT_EQ(params.skipped + params.bad_values, 0u) << text;
    }
}

// The apostrophe in the first line must not open a quoted name, the bare remark must not swallow
// the group line after it, and a list may run over a line break.
TEST(ParameterText, LosesNoTuningToAnOddLine) {
    const Params params = parse(
        "// don't touch\n"
        "/Brake:\n"
        "\t'a' = 1;\n"
        "remark\n"
        "/Drift:\n"
        "\t'b' = [1\n"
        "\t2];\n",
        qv_assets::params::Reading::AsMeant);
    ASSERT_EQ(params.entries.size(), 2u);
    EXPECT_EQ(describe(params.entries[0]), "Brake/a = Int 1");
    EXPECT_EQ(describe(params.entries[1]), "Drift/b = Floats[1.0, 2.0]");
}

TEST(ParameterText, CountsWhatItCannotRead) {
    const std::string long_word(1025, 'x');
    const struct {
        std::string text;
        std::size_t empty_values = 0;
        std::size_t skipped = 0;
        std::size_t bad_values = 0;
        std::size_t lex_errors = 0;
    } cases[] = {
        {.text = "'a' = ;", .empty_values = 1},
        {.text = "'a' 5;", .skipped = 1},
        {.text = "'a' = 5 (0 10);", .bad_values = 1},
        {.text = "'a' = [x];", .bad_values = 1},
        {.text = "'a' = /a/b ;", .bad_values = 1},
        {.text = long_word + " ;", .lex_errors = 1},
        {.text = "'a' = 12"},  // the text breaks off inside the number
    };
    // All four counters are compared in each case, so a fault counted twice or in the wrong place
    // fails too.
    for (const auto& wanted : cases) {
        const Params params = parse(wanted.text);
        EXPECT_EQ(params.entries.size(), 0u) << wanted.text;
        EXPECT_EQ(params.empty_values, wanted.empty_values) << wanted.text;
        EXPECT_EQ(params.skipped, wanted.skipped) << wanted.text;
        EXPECT_EQ(params.bad_values, wanted.bad_values) << wanted.text;
        EXPECT_EQ(params.lex_errors, wanted.lex_errors) << wanted.text;
    }
    // A name of 600 characters is cut to 512; its entry is kept.
    EXPECT_EQ(parse("'" + std::string(600, 'n') + "' = 1;").entries.at(0).name.size(), 512u);
}

TEST(ParameterText, ShowsNamesWithoutTheirOrder) {
    // A short prefix goes together with its semicolon and the blank behind it. "Paint" is too long
    // to count as one, and without a semicolon nothing is cut.
    const std::pair<const char*, const char*> cases[] = {
        {"01;Paint Color", "Paint Color"}, {"3b; Flake", "Flake"},     {"x;y", "y"},
        {"Paint;Color", "Paint;Color"},    {"12 inches", "12 inches"}, {"7", "7"},
    };
    for (const auto& [name, shown] : cases) {
        EXPECT_EQ((qv_assets::params::Entry{{}, "", name, 0}).display_name(), shown);
    }
}

TEST(ParameterText, KeepsAGroupsPathOnce) {
    // A copy of the 500-character path in each of 20,000 entries would take 10 MB for a text of
    // about 80 KB.
    std::string text = "/" + std::string(500, 'g') + ":\n";
    for (int i = 0; i < 20'000; ++i) text += "a=b ";
    qv_base::expect_reads_cheaply(qv_base::bytes_of(text),
                                  [](auto bytes) { return parse(qv_base::text_of(bytes)).entries.size() > 19'000; });
}

TEST(ParameterText, SurvivesDamage) {
    const auto text = demo::params::write(
        "/Race",
        {{"Rules", {{"Laps", 3, {{1, 9}}}, {"Grip", 0.5}, {"Way", std::vector{1, 2}}, {"Name", "Short cut"}}}});
    // The undamaged text is checked first: if it gave no entries, the damaged ones would prove
    // little.
    ASSERT_EQ(parse(qv_base::text_of(text)).entries.size(), 4u);
    qv_base::expect_survives_damage(text, [](auto bytes) { return parse(qv_base::text_of(bytes)).bad_values < 99; });
}

}  // namespace
