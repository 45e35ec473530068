#pragma once

#include <map>
#include <string>
#include <utility>
#include <vector>

#include "writers/params.hpp"

// What the game's texts say of cameras: of those in and behind a car, and of those that film a scene.
namespace demo::cameras {

using Values = std::map<std::string, ParameterValue>;  // by group and key: {"BasicPosition/Height", 2.0}

ParameterCurve curve(std::vector<double> samples, double last_x = 100, double scale = 1);

// A chase camera must have every one of its 263 values. Those that are not given here make it follow the car quietly.
// Throws for a name that no chase camera has.
Bytes chase(const std::string& name, const Values& values = {});

// A camera in the car has defaults for what is not given.
Bytes bonnet(const std::string& name, const Values& values);
Bytes bumper(const std::string& name, const Values& values);

// A camera of a scene. Each kind, of camera and of behaviour, has its settings in the data group that is named beside
// it: "/Cameras/Data/<data>".
struct Cinematic {
    std::string kind;  // "FixedToWorldCamera"
    std::string data;
    std::string name;  // by which shots call it
    std::vector<std::pair<std::string, std::string>> behaviors =
        {};  // kinds and their data, in the order of their work
};
Bytes cinematics(const std::vector<Cinematic>& cameras);  // their paths: camera_splines, in scenery.hpp

}  // namespace demo::cameras
