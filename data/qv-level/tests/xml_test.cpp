/*
 * Runs the XML reader on small hand-written texts. Well-formed input goes through read_text, which
 * reports a parse failure and carries on with an empty node, and the tests then query the tree
 * through Node's lookups. Malformed input goes straight to parse, and its message is compared
 * together with the byte offset where reading stopped. The last test hands parse itself to the
 * damage helper.
 */
#include "qv-level/xml.hpp"

#include <gmock/gmock.h>

#include "files.hpp"
#include "qv-base/testing/damage.hpp"
#include "writers/powerplay.hpp"

namespace qv_level::xml {
namespace {

using testing::ElementsAre;
using testing::Optional;
using testing::Pair;

Node read_text(std::string_view text) {
    const auto root = parse(qv_base::bytes_of(text));
    EXPECT_EQ(error_of(root), "no error") << text;
    return root.value_or(Node{});
}

std::string nested(int levels) {
    std::string text;
    for (int i = 0; i < levels; ++i) text += "<a>";
    for (int i = 0; i < levels; ++i) text += "</a>";
    return text;
}

// The sample packs the tolerated oddities together: a byte order mark, a doctype, the short
// comment "<!-->", attributes with no space between them, both quote kinds and a space inside a
// closing tag.
TEST(Xml, KeepsElementsAndAttributesAndDropsTheRest) {
    const Node root = read_text(
        "\xEF\xBB\xBF<?xml version='1.0'?><!DOCTYPE d> <!-- <x/> --> <!-->\n"
        "<level a=\"1\"b = '2' a='3'>text<![CDATA[<no>]]><q1/>more<q2 c=''></q2 ></level> and <so> on");
    EXPECT_EQ(root.name, "level");
    // Duplicate attributes stay in the list in file order, and attr returns the first, so "a"
    // reads as 1 and not 3.
    EXPECT_THAT(root.attributes, ElementsAre(Pair("a", "1"), Pair("b", "2"), Pair("a", "3")));
    ASSERT_EQ(root.children.size(), 2u);
    EXPECT_EQ(*root.attr("a"), "1");
    EXPECT_EQ(root.child("q2")->attributes.size(), 1u);
    EXPECT_EQ(root.child("Q1"), nullptr);
    // The root counts too: level, q1 and q2. Reading ends with the root's closing tag, so the
    // unclosed <so> behind it causes no error.
    EXPECT_EQ(root.count(), 3u);
}

TEST(Xml, ResolvesCharacterReferencesOnce) {
    // A resolved character is not scanned again, so "&amp;lt;" ends as "&lt;". 1114112 is
    // 0x110000, one past the last code point, and stays as written, as do the surrogate and the
    // capital "&#X".
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"a&lt;b&#65;&#x42;&unknown;&", "a<bAB&unknown;&"},
        {"&amp;lt;&quot;&apos;&gt;", "&lt;\"'>"},
        {"&#X41;&#xD800;&#1114112;&#;&#x+e9;", "&#X41;&#xD800;&#1114112;&#;\u00E9"},
        {"\xFF&amp;", "\uFFFD&"},
    };
    for (const auto& [written, value] : cases) {
        EXPECT_EQ(*read_text("<a v='" + std::string(written) + "'/>").attr("v"), value);
    }
}

TEST(Xml, ErrorsNameTheirPlace) {
    // nested(65) fills depths 0 to 64, the deepest allowed. In nested(66) the last start tag comes
    // after 65 tags of three bytes, at 195 or 0xc3.
    const std::pair<std::string, std::string_view> cases[] = {
        {"", "no root element @0x0"},
        {" <!-- x --><?pi?> ", "no root element @0x0"},
        {" <!-- x ->", "unterminated markup @0x1"},
        {"<a><?x", "unterminated markup @0x3"},
        {"< a/>", "expected a name @0x1"},
        {"<a", "unterminated tag @0x2"},
        {"<a /b>", "expected '/>' @0x3"},
        {"<a b>", "expected '=' @0x4"},
        {"<a b=1/>", "expected a quote @0x5"},
        {"<a b='1/>", "unterminated attribute @0x6"},
        {"<a>", "unclosed element @0x3"},
        {"<a></b>", "mismatched closing tag @0x6"},
        {nested(65), "no error"},
        {nested(66), "xml nesting too deep @0xc3"},
    };
    for (const auto& [text, error] : cases) EXPECT_EQ(error_of(parse(qv_base::bytes_of(text))), error) << text;
}

TEST(Xml, ReadsNumbersAndFlags) {
    // u32 wraps modulo 2^32, so -1 becomes 4294967295 and 4294967296 becomes 0. i32 neither wraps
    // nor trims, which is why "most" and "blank" have no value there.
    const Node node = read_text(
        "<a hex='0x1F' minus='-1' wide='4294967296' blank=' 7 ' half='0x' unit='7x' yes='true' Yes='True' "
        "real=' 1.5e1 ' most='2147483648'/>");
    EXPECT_THAT(node.u32("hex"), Optional(31u));
    EXPECT_THAT(node.u32("minus"), Optional(4294967295u));
    EXPECT_THAT(node.u32("wide"), Optional(0u));
    EXPECT_THAT(node.u32("blank"), Optional(7u));
    EXPECT_THAT(node.i32("minus"), Optional(-1));
    EXPECT_THAT(node.f32("real"), Optional(15.0f));
    EXPECT_THAT(node.bool_("yes"), Optional(true));
    for (const char* name : {"half", "unit", "absent"}) EXPECT_FALSE(node.u32(name)) << name;
    for (const char* name : {"blank", "most", "absent"}) EXPECT_FALSE(node.i32(name)) << name;
    EXPECT_FALSE(node.bool_("Yes"));
}

TEST(Xml, ReadsAMatrixFromItsRows) {
    // Row3 comes first to show that rows are found by name and not by place.
    std::string rows = "<Row3 X='10' Y='11' Z='12'/><Row0 X='1' Y='2' Z='3'/><Row1 X='4' Y='5' Z='6'/>";
    EXPECT_FALSE(read_text("<m>" + rows + "<Row2 X='7' Y='8'/></m>").matrix4x3());
    EXPECT_EQ(read_text("<m>" + rows + "<Row2 X='7' Y='8' Z='9'/></m>").matrix4x3(),
              (qv_math::M4{{{1, 2, 3, 0}, {4, 5, 6, 0}, {7, 8, 9, 0}, {10, 11, 12, 1}}}));
}

TEST(Xml, SurvivesDamage) {
    const std::string text = "<?xml?><!--c--><a b='&#x41;&lt;'><c d=\"1\"/>t<e></e></a>";
    qv_base::expect_survives_damage(qv_base::bytes_of(text), parse);
}

}  // namespace
}  // namespace qv_level::xml
