/*
 * Checks the reader of moving scenery on XML trees built in memory. One helper makes a node with
 * the attributes that a valid one needs, and the other puts it under a root beside an unrelated
 * element, so a case spells out only what it is about. One test reads a rich tree field by field;
 * the other pairs trees with the exact error each must give.
 */
#include "qv-level/moving.hpp"

#include <gmock/gmock.h>

#include "files.hpp"
#include "qv-base/testing/damage.hpp"
#include "writers/powerplay.hpp"

namespace qv_level::moving {
namespace {

using demo::XmlElement;

// A file with one tree.
demo::Bytes tree(const XmlElement& node) {
    return demo::xml::write(XmlElement("assets", {}, {XmlElement("OTHER"), node}));
}

// NumberOfChildren stays "0" whatever children are passed; the tests still expect nested nodes to
// be found, so the reader must not go by that number.
XmlElement node(std::vector<XmlElement> children, const std::string& type = "1") {
    return XmlElement("NODE_FACTORY", {{"Type", type}, {"NumberOfInstances", "1"}, {"NumberOfChildren", "0"}},
                      std::move(children));
}

const XmlElement control_point("CP", {}, {demo::powerplay::matrix("Trans", {1, 2, 3})});
// Copies control_point, so it has to stay below it: objects in one source file are initialised in
// the order of their definitions.
const XmlElement spline("SPLINEPOSITIONER", {{"Speed", "4.5"}, {"IsClosed", "true"}, {"TraversalType", "2"}},
                        {control_point, control_point});

TEST(MovingScenery, IsReadFieldByField) {
    const auto file =
        tree(node({XmlElement("INSTANCE", {{"Name", "Boat"}, {"Path", "Props\\"}, {"Id", "7"}}),
                   XmlElement("ROTATION_POSITIONER", {{"Axis", "y"}}), spline,
                   XmlElement("STATIC_POSITION", {}, {demo::powerplay::matrix("node_transform", {4, 5, 6})}),
                   node({XmlElement("OSCILLATION_POSITIONER", {{"MaxArcAngle", "30"}})}, "-3")},
                  "+7"));
    const auto nodes = parse(file);
    ASSERT_EQ(error_of(nodes), "no error");
    ASSERT_EQ(nodes->size(), 1u);
    const MovingNode& boat = nodes->front();
    EXPECT_EQ(boat.node_type, 7);
    EXPECT_FALSE(boat.starting_cp);
    // Path "Props\\" and name "Boat" are joined, with lower case and forward slashes.
    EXPECT_EQ(boat.model_stem(), "props/boat");
    EXPECT_EQ(boat.instance->id, 7u);
    // The position ends up in the last row, with 1 as its fourth number.
    EXPECT_EQ(boat.static_transform->rows[3], (qv_math::V4{4, 5, 6, 1}));
    // The last positioner counts.
    const auto& path = std::get<SplinePositioner>(*boat.positioner);
    EXPECT_EQ(path.control_points.size(), 2u);
    EXPECT_EQ(path.speed, 4.5f);
    EXPECT_EQ(path.traversal_type, 2);
    EXPECT_TRUE(path.closed);
    ASSERT_EQ(boat.children.size(), 1u);
    EXPECT_EQ(boat.children[0].node_type, -3);
    EXPECT_EQ(std::get<OscillationPositioner>(*boat.children[0].positioner).max_arc_angle, 30);

    std::vector<std::int32_t> visited;
    // walk visits a node before its children, so 7 comes ahead of -3.
    boat.walk([&](const MovingNode& visit) { visited.push_back(visit.node_type); });
    EXPECT_THAT(visited, testing::ElementsAre(7, -3));
    qv_base::expect_survives_damage(file, parse);
}

TEST(MovingScenery, ErrorsSayWhatIsMissing) {
    XmlElement deep = node({});
    // 33 nodes inside each other are accepted; the second case wraps one more around them and is
    // refused.
    for (int i = 0; i < 32; ++i) deep = node({deep});
    // 2147483648 is one more than a signed 32-bit number can hold. The last two cases show an
    // order: a positioner without Speed but with a bad CP reports the CP, so the control points
    // are read first.
    const std::pair<XmlElement, std::string_view> cases[] = {
        {deep, "no error"},
        {node({deep}), "NODE_FACTORY nesting too deep @0x0"},
        {node({}, "7x"), "no Type @0x0"},
        {node({}, "2147483648"), "no Type @0x0"},
        {XmlElement("NODE_FACTORY", {{"Type", "1"}}), "no NumberOfInstances @0x0"},
        {node({XmlElement("INSTANCE")}), "no instance Id @0x0"},
        {node({XmlElement("SPLINEPOSITIONER")}), "no Speed @0x0"},
        {node({XmlElement("SPLINEPOSITIONER", {}, {XmlElement("CP")})}), "bad CP @0x0"},
    };
    for (const auto& [element, error] : cases) EXPECT_EQ(error_of(parse(tree(element))), error);
}

}  // namespace
}  // namespace qv_level::moving
