/*
 * Checks the XML parsers for camera splines, highlight tags and subtrack instances against files
 * from the demo writers. Each test compares a good file field by field, runs
 * expect_survives_damage on it, and then works through a table of changes. A change swaps one
 * piece of the text, and the expected error shows whether the parser needs that piece or can do
 * without it.
 */
#include "writers/scenery.hpp"

#include <gmock/gmock.h>

#include "files.hpp"
#include "qv-base/hashes.hpp"
#include "qv-base/testing/damage.hpp"
#include "qv-level/highlights.hpp"
#include "qv-level/moving.hpp"
#include "qv-level/splines.hpp"
#include "qv-level/tl.hpp"

namespace qv_level {
namespace {

using qv_math::V4;

// A piece of a file, what stands there instead, and the error that this gives.
using Change = std::tuple<std::string_view, std::string_view, std::string_view>;

TEST(CameraSplines, AreReadFieldByField) {
    // The two points differ only in z, so the length is 15.5 - 3 = 12.5. The second spline has no
    // points and must still be read.
    const auto file = demo::camera_splines({{7, {{1, 2, 3}, {1, 2, 15.5f}}}, {8, {}}});
    const auto read = splines::parse(file);
    ASSERT_EQ(error_of(read), "no error");
    ASSERT_EQ(read->size(), 2u);
    const splines::Spline& spline = read->front();
    EXPECT_EQ(spline.id, 7u);
    EXPECT_EQ(spline.length, 12.5f);
    EXPECT_EQ(spline.transform.rows[1], (V4{0, 1, 0, 0}));
    ASSERT_EQ(spline.points.size(), 2u);
    EXPECT_EQ(spline.points[0].segment_length, 12.5f);
    EXPECT_EQ(spline.points[1].id, 1u);
    // Matrices are kept by rows and the position is in the last one, with 1 in its fourth place.
    EXPECT_EQ(spline.points[1].transform.rows[3], (V4{1, 2, 15.5f, 1}));
    EXPECT_TRUE(read->back().points.empty());
    qv_base::expect_survives_damage(file, splines::parse);

    // A byte order mark and spaces around a number are accepted. The space in front of Length
    // matters: without it the piece would also match the end of SegmentLength.
    const Change changes[] = {
        {"<?xml", "\xEF\xBB\xBF<?xml", "no error"},
        {"Length=\"12.5\"", "Length=\" 12.5 \"", "no error"},
        {"ID=\"7\"", "", "missing spline ID @0x0"},
        {" Length=\"12.5\"", " Length=\"long\"", "missing Length @0x0"},
        {"<Row3 ", "<Row4 ", "missing transform @0x0"},
        {"Control_Point ID=\"0\"", "Control_Point ID=\"x\"", "missing point ID @0x0"},
        {"SegmentLength", "Segment", "missing SegmentLength @0x0"},
    };
    for (const auto& [piece, by, error] : changes) {
        // The replacement is printed on failure, as the error text alone does not tell which
        // change was at work.
        EXPECT_EQ(error_of(splines::parse(changed(file, piece, by))), error) << by;
    }
}

TEST(HighlightTags, NameTheirPowerPlay) {
    const auto file = demo::highlight_tags({{"crane_tag", "arrow", "crane", {4, 5, 6}}});
    const auto read = highlights::parse(file);
    ASSERT_EQ(error_of(read), "no error");
    ASSERT_EQ(read->size(), 1u);
    const highlights::HighlightTag& tag = read->front();
    EXPECT_EQ(tag.icon, "arrow");
    EXPECT_EQ(tag.id, "crane_tag");
    EXPECT_EQ(tag.id_crc, qv_base::crc32_register("crane_tag"));
    // A tag written without a relative transform gives an empty string, not an error.
    EXPECT_EQ(tag.relative_transform, "");
    EXPECT_EQ(tag.powerplay_id, "crane");
    EXPECT_EQ(tag.powerplay_crc, qv_base::crc32_register("crane"));
    EXPECT_EQ(tag.transformation.rows[3], (V4{4, 5, 6, 1}));
    qv_base::expect_survives_damage(file, highlights::parse);

    // Renaming icon shows that it may be absent. The plain idCRC piece hits the tag's own hash,
    // which stands before that of the Powerplay element; to reach the second one, the piece has to
    // include the id in front of it.
    const Change changes[] = {
        {"icon=", "relative_transform=", "no error"},
        {"<Powerplay ", "<Play ", "no Powerplay @0x0"},
        {" id=\"crane_tag\"", "", "no id @0x0"},
        {"idCRC", "crc", "no idCRC @0x0"},
        {"id=\"crane\" idCRC", "crc", "no Powerplay idCRC @0x0"},
        {"Row0", "Row", "no transformation @0x0"},
    };
    for (const auto& [piece, by, error] : changes) {
        EXPECT_EQ(error_of(highlights::parse(changed(file, piece, by))), error) << by;
    }
}

TEST(SubtrackInstances, StandWhereTheirMatrixSays) {
    const auto file = demo::instances({{"ramp", {1, 2, 3}}, {"sign", {4, 5, 6}}});
    const auto read = tl::parse(file);
    ASSERT_EQ(error_of(read), "no error");
    ASSERT_EQ(read->size(), 2u);
    EXPECT_EQ(read->at(0).name, "ramp");
    EXPECT_EQ(read->at(0).transform, qv_math::M4::translation({1, 2, 3}));
    EXPECT_EQ(read->at(1).transform.rows[3], (V4{4, 5, 6, 1}));
    qv_base::expect_survives_damage(file, tl::parse);

    // An instance may lack its name but not its transform. An empty Instances element put in front
    // is not made up for by the full one behind it, and a header that promises 3 instances does
    // not fit the 2 in the file.
    const Change changes[] = {
        {"InstanceData_Name", "Name", "no error"},
        {"<Instances ", "<Instances/><Instances ", "instance count differs from the header @0x0"},
        {"NumberInstances=\"2\"", "NumberInstances=\"3\"", "instance count differs from the header @0x0"},
        {"<InstanceData_Transform", "<Transform", "no transform @0x0"},
        {"Matrix31", "Matrix13", "missing matrix element @0x0"},
    };
    for (const auto& [piece, by, error] : changes) {
        EXPECT_EQ(error_of(tl::parse(changed(file, piece, by))), error) << by;
    }
    // No instances at all is a valid file as long as the Instances element is there.
    EXPECT_EQ(error_of(tl::parse(demo::instances({}))), "no error");
    EXPECT_EQ(error_of(tl::parse(demo::to_bytes("<t/>"))), "no Instances element @0x0");
}

}  // namespace
}  // namespace qv_level
