/*
 * Turns lists of level objects into XML documents. Each public function makes a root element, adds
 * one child for each entry in the order of the list, and hands the tree to `xml::write`. An empty
 * list still gives a document with its root.
 */
#include "writers/scenery.hpp"

#include "writers/name_crc.hpp"
#include "writers/powerplay.hpp"
#include "writers/xml.hpp"

namespace demo {

using powerplay::matrix;
using xml::number;

namespace {

XmlElement spline_element(const CameraPath& path) {
    XmlElement spline("Spline", {{"ID", std::to_string(path.id)}}, {matrix("Transform", {})});
    float path_length = 0;
    for (std::size_t i = 0; i < path.points.size(); ++i) {
        const bool is_last = i + 1 == path.points.size();
        // The way to the next point; the last point has none and gets 0. Points at 0, 10 and 25 m
        // on a line give 10, 15 and 0, and a path length of 25.
        const float segment = is_last ? 0 : length(path.points[i + 1] - path.points[i]);
        spline.children.push_back(XmlElement("Control_Point",
                                             {{"ID", std::to_string(i)}, {"SegmentLength", number(segment)}},
                                             {matrix("Transform", path.points[i])}));
        path_length += segment;
    }
    // Known only after the loop, so it is added behind the attributes that are there already.
    spline.attributes.emplace_back("Length", number(path_length));
    return spline;
}

XmlElement instance_element(const Instance& instance) {
    // Three unit axes and the position, so an instance is never turned or scaled. They become
    // Matrix00 to Matrix32, the row first and then the column; Matrix30 is the x of the position.
    const Point rows[] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, instance.position};
    XmlElement transform("InstanceData_Transform");
    for (std::size_t row = 0; row < 4; ++row) {
        for (std::size_t column = 0; column < 3; ++column) {
            transform.attributes.emplace_back("Matrix" + std::to_string(row) + std::to_string(column),
                                              number(rows[row][column]));
        }
    }
    return XmlElement("InstanceData", {{"InstanceData_Name", instance.name}}, {transform});
}

}  // namespace

Bytes camera_splines(const std::vector<CameraPath>& paths) {
    XmlElement root("Splines");
    for (const CameraPath& path : paths) root.children.push_back(spline_element(path));
    return xml::write(root);
}

Bytes highlight_tags(const std::vector<HighlightTag>& tags) {
    XmlElement root("HighlightTags");
    for (const HighlightTag& tag : tags) {
        // Names and hashes are made from the same text, so they cannot disagree.
        const XmlElement play("Powerplay", {{"id", tag.powerplay}, {"idCRC", std::to_string(name_crc(tag.powerplay))}});
        root.children.push_back(XmlElement(
            "HighlightTag", {{"icon", tag.icon}, {"id", tag.id}, {"idCRC", std::to_string(name_crc(tag.id))}},
            {play, matrix("transformation", tag.position)}));
    }
    return xml::write(root);
}

Bytes instances(const std::vector<Instance>& instances) {
    XmlElement list("Instances", {{"Instances_NumberInstances", std::to_string(instances.size())}});
    for (const Instance& instance : instances) list.children.push_back(instance_element(instance));
    // The list is copied into the outer element, so its children must be complete by now.
    return xml::write(XmlElement("TrackLayout", {}, {list}));
}

Bytes moving_assets(const std::vector<TurningModel>& models) {
    XmlElement root("MovingAssets");
    for (std::size_t i = 0; i < models.size(); ++i) {
        const auto& [folder, name, position, speed] = models[i];
        // The Id is the place in the list: moving or removing an entry renumbers those behind it.
        root.children.push_back(
            XmlElement("NODE_FACTORY", {{"Type", "0"}, {"NumberOfInstances", "1"}, {"NumberOfChildren", "0"}},
                       {XmlElement("INSTANCE", {{"Name", name}, {"Path", folder}, {"Id", std::to_string(i)}}),
                        XmlElement("STATIC_POSITION", {}, {matrix("node_transform", position)}),
                        XmlElement("ROTATION_POSITIONER", {{"Axis", "y"}, {"Speed", number(speed)}})}));
    }
    return xml::write(root);
}

}  // namespace demo
