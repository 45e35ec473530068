/*
 * Parses small scenes and checks the layers, models, placeholders and menus that Map makes of
 * them, where models end up in the world, and the messages for broken text. The parser is lenient
 * about names and numbers but strict about nesting, and the main scene holds oddities that must
 * not stop it.
 */
#include "qv-frontend/map.hpp"

#include <gmock/gmock.h>

#include "qv-base/testing/damage.hpp"

namespace qv_frontend::map {
namespace {

using testing::ElementsAre;

// The last tag closes <FrontEnd> under another name, which is accepted: tags must balance, but
// their names are not compared.
constexpr std::string_view menu_scene = R"(<?xml version="1.0"?>
<!-- A comment ends at its first bracket: -->
<FrontEnd>
  <Layer name="FE_main_menu">
    <worldOffset X="100" Y="0" Z="0"/>
    <CameraViewPoint name="Main"><worldOffset X="1" Y="2" Z="3"/><worldRotation X="0.5" Y="x" S="-1"/></CameraViewPoint>
    <Model name="town" fileName="fe_town" animAxis="+2" animSpeed="1.5" oscillator="true">
      <localOffset X="10" Y="0" Z="0"/>
      <localRotation><Row1 X="0" Y="3" Z="0"/></localRotation>
      <TextureSwap target="card" replacement="menu.gfx" id="7" type="flash"/>
      <TextureSwap target="screen" replacement="a.bik" type="bink"/>
      <Model name="lamp" animAxis="-1"><localOffset X="1" Y="1" Z="0"/></Model>
    </Model>
    <Placeholder name="car"><transform><Row3 X="0" Y="1" Z="-5"/><Row3 X="9"/></transform></Placeholder>
    <DynamicMenu>
      <Behaviour><Row maxItemsOnLeft="3.7" maxItemsOnASide="2"><left><Row3 X="-2"/></left></Row><Ring/></Behaviour>
      <Model name="card" fileName="fe_card"/>
    </DynamicMenu>
  </Layer>
  <Layer name="Empty"/>
</Anything>)";

TEST(FrontEndMap, ReadsWhatStandsOnAScreen) {
    const auto map = Map::parse(menu_scene);
    ASSERT_TRUE(map) << map.error();
    ASSERT_EQ(map->layers.size(), 2u);
    const Layer* layer = map->layer("fe_MAIN_menu");
    ASSERT_TRUE(layer);

    const ViewPoint* view = layer->viewpoint("main");
    ASSERT_TRUE(view);
    // S is the last part of the quaternion. Y="x" is no number and reads as 0, as does the Z that
    // is not there.
    EXPECT_EQ(view->rotation, (qv_math::Quat{0.5f, 0, 0, -1}));
    EXPECT_EQ(view->offset, (qv_math::V3{1, 2, 3}));

    const Model& town = layer->models.at(0);
    EXPECT_EQ(town.file_name, "fe_town");
    EXPECT_EQ(town.spin_axis, 2u);
    EXPECT_EQ(town.spin_speed, 1.5f);
    EXPECT_TRUE(town.oscillator);
    // A row in the file replaces that row alone; the others stay those of the identity.
    EXPECT_EQ(town.transform.rows[1], (qv_math::V4{0, 3, 0, 0}));
    EXPECT_EQ(town.transform.rows[2], (qv_math::V4{0, 0, 1, 0}));
    ASSERT_EQ(town.swaps.size(), 2u);
    EXPECT_EQ(town.swaps[0].replacement, "menu.gfx");
    EXPECT_FALSE(town.swaps[0].bink);
    EXPECT_TRUE(town.swaps[1].bink);
    // The lamp's axis "-1" comes out as 0.
    EXPECT_EQ(town.children.at(0).spin_axis, 0u);

    ASSERT_TRUE(layer->placeholder("CAR"));
    // Of two elements with the same name the first counts, else x would be 9.
    EXPECT_EQ(layer->placeholder("CAR")->transform.rows[3], (qv_math::V4{0, 1, -5, 1}));

    const DynamicMenu& row = layer->menus.at(0);
    EXPECT_EQ(row.kind, "Row");
    EXPECT_EQ(row.items.at(0).first, "left");
    EXPECT_EQ(row.items.at(0).second.rows[3].x, -2);
    // 3.7 is cut to 3. The limit for the left goes before the one for a side, which is left to set
    // the right.
    EXPECT_EQ(row.max_left, 3u);
    EXPECT_EQ(row.max_right, 2u);
    EXPECT_EQ(row.model->file_name, "fe_card");

    EXPECT_TRUE(map->layers[1].models.empty());
    EXPECT_EQ(map->layers[1].transform, M4());
}

TEST(FrontEndMap, PlacesEveryModelInTheWorldBeforeItsChildren) {
    const auto map = Map::parse(menu_scene);
    ASSERT_TRUE(map);
    const std::vector<Placement> placed = map->layers[0].placed();
    // The town and its lamp; the menu's card and the placeholder are not among the placed models.
    ASSERT_EQ(placed.size(), 2u);
    EXPECT_EQ(placed[0].model->name, "town");
    // 100 from the layer's offset and 10 from the model's.
    EXPECT_EQ(placed[0].world.point({}), (qv_math::V3{110, 0, 0}));
    EXPECT_EQ(placed[1].parent, placed[0].world);
    EXPECT_EQ(placed[1].world.point({}), (qv_math::V3{111, 3, 0}));  // the town is three times as high
}

TEST(FrontEndMap, TakesTheLastElementAsTheDocumentAndKnowsDoubleQuotesOnly) {
    const auto map = Map::parse("<a><Layer name=\"first\"/></a><b><Layer name='x' other=\"y\"></Layer></b>");
    ASSERT_TRUE(map) << map.error();
    ASSERT_EQ(map->layers.size(), 1u);
    // The layer in <a> is gone with its element, and the name in single quotes is not taken.
    EXPECT_EQ(map->layers[0].name, "");
}

TEST(FrontEndMap, SaysWhatIsWrong) {
    std::string deep;
    // None of these is closed, yet the error is about the depth: the limit applies while the
    // parser is still going down.
    for (int i = 0; i < 100'000; ++i) deep += "<Model>";
    const std::pair<std::string, std::string> cases[] = {
        {"<a", "unterminated tag"},        {"<a b=\"1></a>", "unterminated attribute"},
        {"</a>", "unbalanced close"},      {"<a><Layer></a>", "unbalanced tags"},
        {"no elements", "empty document"}, {"<a/>", "no Layer element"},
        {deep, "nested too deeply"},
    };
    for (const auto& [text, error] : cases) {
        const auto map = Map::parse(text);
        // The start of the text is enough to tell the cases apart and keeps the deep one out of
        // the output.
        EXPECT_EQ(map ? "no error" : map.error(), error) << text.substr(0, 40);
    }
}

TEST(FrontEndMap, SurvivesDamage) {
    qv_base::expect_survives_damage(qv_base::bytes_of(menu_scene),
                                    [](auto file) { return Map::parse(qv_base::text_of(file)); });
}

}  // namespace
}  // namespace qv_frontend::map
