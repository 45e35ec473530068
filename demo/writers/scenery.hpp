#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "writers/route.hpp"

// Small lists of what stands, moves and is marked in a level.
namespace demo {

// A path of a camera, straight from point to point.
struct CameraPath {
    std::uint32_t id;
    std::vector<Point> points;
};
Bytes camera_splines(const std::vector<CameraPath>& paths);  // camerasplines.xml

// Points drivers to a power play.
struct HighlightTag {
    std::string id;
    std::string icon;
    std::string powerplay;
    Point position;
};
Bytes highlight_tags(const std::vector<HighlightTag>& tags);  // .highlighttags

// An object that stands on one subtrack only.
struct Instance {
    std::string name;
    Point position;
};
Bytes instances(const std::vector<Instance>& instances);  // tl.xml

// A model that turns about its y axis.
struct TurningModel {
    std::string folder;  // with its last slash
    std::string name;    // without ".model"
    Point position;
    float speed;
};
Bytes moving_assets(const std::vector<TurningModel>& models);  // moving_assets.xml

}  // namespace demo
