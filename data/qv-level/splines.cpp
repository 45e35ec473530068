/*
 * Reads splines and their control points from XML by way of tables, each row of which ties a name
 * in the file to the member it fills and the error for its absence. parse hands the Spline nodes
 * to read_spline, which hands its Control_Point children to read_point.
 */
#include "qv-level/splines.hpp"

#include "qv-level/fields.hpp"

namespace qv_level::splines {

using read::Result;
using xml::Node;

namespace {

constexpr xml::Field<Spline> spline_fields[] = {
    {"ID", &Spline::id, "missing spline ID"},
    {"Length", &Spline::length, "missing Length"},
    {"Transform", &Spline::transform, "missing transform"},
};

constexpr xml::Field<ControlPoint> point_fields[] = {
    {"ID", &ControlPoint::id, "missing point ID"},
    {"SegmentLength", &ControlPoint::segment_length, "missing SegmentLength"},
    {"Transform", &ControlPoint::transform, "missing transform"},
};

Result<ControlPoint> read_point(const Node& node) {
    return xml::read_record<ControlPoint>(node, point_fields);
}

Result<Spline> read_spline(const Node& node) {
    Spline spline;
    if (const auto read = xml::read_fields(node, spline_fields, spline); !read) return std::unexpected(read.error());
    // The points are a list of children, not a single field, so the table above cannot fill them.
    // A bad point fails the whole spline.
    auto points = xml::read_children<ControlPoint>(node, "Control_Point", read_point);
    if (!points) return std::unexpected(points.error());
    spline.points = std::move(*points);
    return spline;
}

}  // namespace

Result<std::vector<Spline>> parse(std::span<const std::uint8_t> file) {
    return xml::read_list<Spline>(file, "Spline", read_spline);
}

}  // namespace qv_level::splines
