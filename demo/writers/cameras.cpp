/*
 * Writes the parameter files of chase, bonnet and bumper cameras, and the XML list of cinematic
 * cameras. Values are named by place, a group path and a key joined by a slash, such as
 * "FocalPoint/Height". A chase camera starts from a full set: all_chase_values() gives each place
 * in chase_keys a neutral value, quiet_values replaces some of them, and the caller's values come
 * last. Bonnet and bumper cameras take the caller's values as they are. All three end in write(),
 * which sorts the values back into groups; cinematics() has a path of its own through the XML
 * writer.
 */
#include "writers/cameras.hpp"

#include <algorithm>
#include <stdexcept>

#include "writers/xml.hpp"

namespace demo::cameras {

namespace {

// One row of the table below. Groups that share the same keys share a row, and each group is
// combined with each key: the row of the three Elevation changes has three groups and four
// decimals, so it stands for twelve places.
struct Keys {
    std::vector<std::string> groups;  // that have these keys
    // The list a key stands in decides the type of its starting value: 0.0, 0, false or a curve
    // with the single sample 0. The empty defaults let a row name only the lists it uses.
    std::vector<std::string> decimals = {}, integers = {}, flags = {}, curves = {};
};

// This is also the list of what chase() accepts: a place that is not here makes it throw, and each
// place that is here ends up in every chase file. The names are written out letter for letter, so
// their spaces, dots and odd spellings are part of the key. A key must not contain a slash,
// because write() splits a place at its last one. Like quiet_values, the table is built when the
// program starts, so a static initializer in another source file cannot count on it.
const std::vector<Keys> chase_keys = {
    {.groups = {"BasicPosition"}, .decimals = {"Distance", "Height"}},
    {.groups = {"VerticalFov"},
     .decimals = {"VerticalFovChangeFractionRate", "FreeLookFieldOfView", "ApproxDistanceBetweenFocalPointAndCarRear",
                  "ExtraHighSpeedFOV"},
     .flags = {"AutoCorrectFov"},
     .curves = {"SpeedToFOVCurve"}},
    {.groups = {"FreeLook"},
     .decimals = {"FieldOfView", "InputThreshold", "YawChangeFractionRate", "YawChangeRateMaximum",
                  "UpInterpolationRate", "UpInterpolationRateInAirScale", "WorldUpMinimumInAirTime",
                  "DisableAtLessThanLeftRightInput", "InterpolationTime", "PositionHeight", "PositionDistance",
                  "FocalPointHeight", "FocalPointDistance"},
     .flags = {"UseMaximumRate", "UseLastInput", "FollowCourseInAir"}},
    {.groups = {"FocalPoint"}, .decimals = {"Distance", "Height", "Offset"}},
    {.groups = {"FocalPoint/ChangeWithSpeed"}, .decimals = {"MaximumSpeed", "MaximumChange"}},
    {.groups = {"LookYaw"},
     .decimals = {"LookYawChangeFractionRate", "LookYawChangeRateMaximum"},
     .curves = {"LookYawVsSideSpeed", "LookYawScaleVsForwardSpeed"}},
    {.groups = {"Roll"},
     .decimals = {"ChangeFractionRate", "ChangeRateMaximum"},
     .flags = {"FlipDirection"},
     .curves = {"RollVsSideSpeed", "RollScaleVsForwardSpeed"}},
    {.groups = {"CameraCollision"}, .decimals = {"SphereRadius"}, .flags = {"Enabled"}},
    {.groups = {"YawChangeRate"},
     .flags = {"UseForwardSpeed"},
     .curves = {"YawChangeFractionRateVsAngle", "YawChangeFractionRateVsAngleDrifting", "RateMaximumVsSpeed"}},
    {.groups = {"SpeedDependence"},
     .decimals = {"MaximumSpeed", "DistanceChangeMaximum", "HeightChangeMaximum", "HighSpeedDistanceChange",
                  "HighSpeedHeightChange"}},
    {.groups = {"Elevation/Position/DistanceChange", "Elevation/Position/HeightChange",
                "Elevation/FocalPoint/HeightChange"},
     .decimals = {"UphillMaximumAngle", "UphillMaximumChange", "DownhillMaximumAngle", "DownhillMaximumChange"}},
    {.groups = {"Elevation/Position", "Elevation/FocalPoint"}, .decimals = {"ChangeFraction", "MaximumChangeRate"}},
    {.groups = {"YawChangeRate/PowerslideBehavior"}, .decimals = {"TimeToMaxAngle", "MaxSlipAngle", "MaxYawChange"}},
    {.groups = {"InAirCourseFollow"}, .decimals = {"MinimumTimeToLanding", "InterpolationRate", "MinimumOffUpAngle"}},
    {.groups = {"CourseFollow"},
     .decimals = {"Look Vs Velocity Heading Interpolation (0-align to look, 1-align to velocity)"}},
    {.groups = {"VerticalPositionChangeFractions"},
     .decimals = {"UpwardsOnGround", "UpwardsInAir", "DownwardsOnGround", "DownwardsInAir", "InterpolationRate"}},
    {.groups = {"Shake/SpeedShake"},
     .decimals = {"HighSpeedAmplitude", "LowRevPersistence", "HighRevPersistence", "Frequency", "ShakeOriginDistance",
                  "InAirAmplitude", "MaxTotalAmplitude"},
     .integers = {"NumberOfOctaves"},
     .curves = {"SpeedToRotationalAmplitudeCurve"}},
    {.groups = {"Shake/Collisions_Car", "Shake/Collisions_Environment", "Shake/Collisions_Collidable",
                "Shake/Collisions_Nemesis_Truck"},
     .decimals = {"MinimumImpulse", "MaximumImpulse", "MaximumAngle", "DecayRate", "NoisePersistence", "NoiseRate",
                  "PitchScale", "YawScale", "RollScale", "Smoothing"},
     .integers = {"NoiseNumberOfOctaves"}},
    {.groups = {"Shake/PowerplayAudio"},
     .decimals = {"MinPowerplayAudioThreshold", "MaxPowerplayAudioThreshold", "MaximumAngle", "DecayRate",
                  "NoisePersistence", "NoiseRate", "PitchScale", "YawScale", "RollScale", "Smoothing",
                  "Shake Decay Threshold", "Shake Decay Time Min Threshold", "Shake Decay Time Max Threshold"},
     .integers = {"NoiseNumberOfOctaves"}},
    {.groups = {"Collision/Bump"}, .flags = {"Enabled"}},
    {.groups = {"Collision/Bump/Car", "Collision/Bump/Environment", "Collision/Bump/Furniture",
                "Collision/Bump/NemesisTruck"},
     .decimals = {"SpringStrengthX", "SpringStrengthY", "SpringStrengthZ", "VelocityMultiplierX", "VelocityMultiplierY",
                  "VelocityMultiplierZ", "SpringCriticality", "MaximumSpringVelocityX", "MaximumSpringVelocityY",
                  "MaximumSpringVelocityZ"}},
    {.groups = {"Collision/CarVsVarLean"},
     .decimals = {"MinLeanTime", "MaxLeanTime", "MaxTimeBetweenCollisions", "LeanDecay", "LeanOffset.x", "LeanOffset.y",
                  "LeanOffset.z"},
     .flags = {"Enabled"}},
    {.groups = {"LookBack"}, .decimals = {"Distance", "Height", "Pitch"}, .flags = {"SpeedShake"}},
    {.groups = {"InterestPoint"},
     .decimals = {"Max Orbit Pitch Change", "Max Orbit Yaw Change", "Max Rotation Pitch Change",
                  "Max Rotation Yaw Change"}},
    {.groups = {"Nemesis Proximity"},
     .decimals = {"Min Distance", "Max Distance", "Camera Height Offset", "Camera Height Damping",
                  "Camera Distance Offset", "Camera Distance Damping", "Focal Point Height Offset",
                  "Focal Point Height Damping", "Shake Max Distance", "Shake Roll Max Magnitude", "Shake Roll Rate",
                  "Shake Yaw Max Magnitude", "Shake Yaw Rate", "Shake Pitch Max Magnitude", "Shake Pitch Rate",
                  "Shake NoisePersistance"},
     .integers = {"Shake NoiseNumberOfOctaves"}},
    {.groups = {"Nemesis Proximity/Collisions"},
     .decimals = {"Time For Collision Shake To Grow", "Time For Collision Shake To Decay",
                  "Collision Shake Magnitude"}},
    {.groups = {"Nemesis Proximity/Collisions/CameraRoll"}, .decimals = {"mBankInheritanceFactorFromLateralBump"}},
    {.groups = {"SpeedToPositionSpring/Standard", "SpeedToPositionSpring/Drift"},
     .decimals = {"AtScaleFactor", "UpScaleFactor", "MaxLatMovementPerSecond", "LongStrength", "LongDampening",
                  "LongMaxVelocity", "LongMaxDisplacement", "PitchStrength", "PitchDampening", "PitchMaxVelocity",
                  "PitchMaxDisplacement"},
     .curves = {"AngleToSideMovementCurve", "SpeedToSideMovementScaleCurve", "SpeedToLongAccelToSpringRestLengthCurve",
                "SpeedToLongDecelToSpringRestLengthCurve", "SpeedToLongAccelToPitchSpringRestLengthCurve",
                "SpeedToLongDecelToPitchSpringRestLengthCurve"}},
    {.groups = {"LandingSpring"},
     .decimals = {"SpringStrength", "SpringDampening", "SpringMaxVelocity", "SpringMaxDisplacement",
                  "TimeInAirToRestLength", "MaxRestLength", "RestLengthToPitch"}},
};

// At 0, each of these would leave the camera standing somewhere, or without a picture.
const Values quiet_values = {
    {"BasicPosition/Distance", -6.0},
    {"BasicPosition/Height", 2.0},
    {"VerticalFov/SpeedToFOVCurve", curve({60})},
    {"VerticalFov/VerticalFovChangeFractionRate", 10.0},
    {"FocalPoint/Distance", 3.0},
    {"FocalPoint/Height", 1.0},
    {"SpeedDependence/MaximumSpeed", 100.0},
    {"SpeedDependence/DistanceChangeMaximum", -2.0},
    {"SpeedDependence/HeightChangeMaximum", 1.0},
    {"YawChangeRate/YawChangeFractionRateVsAngle", curve({5})},
    {"YawChangeRate/YawChangeFractionRateVsAngleDrifting", curve({5})},
    {"YawChangeRate/RateMaximumVsSpeed", curve({360})},
    {"YawChangeRate/PowerslideBehavior/TimeToMaxAngle", 1.0},
    {"YawChangeRate/PowerslideBehavior/MaxSlipAngle", 45.0},
    {"YawChangeRate/PowerslideBehavior/MaxYawChange", 10.0},
    {"FreeLook/YawChangeFractionRate", 60.0},
    {"FreeLook/InterpolationTime", 0.5},
    {"VerticalPositionChangeFractions/UpwardsOnGround", 10.0},
    {"VerticalPositionChangeFractions/UpwardsInAir", 10.0},
    {"VerticalPositionChangeFractions/DownwardsOnGround", 10.0},
    {"VerticalPositionChangeFractions/DownwardsInAir", 10.0},
    {"VerticalPositionChangeFractions/InterpolationRate", 10.0},
    {"SpeedToPositionSpring/Standard/LongDampening", 0.1},
    {"SpeedToPositionSpring/Standard/LongMaxVelocity", 1.0},
    {"SpeedToPositionSpring/Standard/LongMaxDisplacement", 1.0},
    {"SpeedToPositionSpring/Standard/PitchDampening", 0.1},
    {"SpeedToPositionSpring/Standard/PitchMaxVelocity", 1.0},
    {"SpeedToPositionSpring/Standard/PitchMaxDisplacement", 1.0},
    {"SpeedToPositionSpring/Drift/LongDampening", 0.1},
    {"SpeedToPositionSpring/Drift/LongMaxVelocity", 1.0},
    {"SpeedToPositionSpring/Drift/LongMaxDisplacement", 1.0},
    {"SpeedToPositionSpring/Drift/PitchDampening", 0.1},
    {"SpeedToPositionSpring/Drift/PitchMaxVelocity", 1.0},
    {"SpeedToPositionSpring/Drift/PitchMaxDisplacement", 1.0},
    {"LandingSpring/SpringDampening", 0.1},
    {"LandingSpring/SpringMaxVelocity", 1.0},
    {"LandingSpring/SpringMaxDisplacement", 1.0},
};

// Goes in two rounds, and their order matters: first a neutral value for each place, then the
// quiet ones on top. BasicPosition/Distance, for example, starts as 0.0 and ends as -6.0, while
// Roll/ChangeRateMaximum stays at 0.0. The set is built anew on each call, so a caller may change
// its copy freely.
Values all_chase_values() {
    Values all;
    for (const Keys& keys : chase_keys) {
        for (const std::string& group : keys.groups) {
            // The literals in these four lines differ for a reason: 0.0, 0 and false set the type
            // of the value as well as its amount. The same holds for quiet_values, where 10.0
            // keeps a decimal a decimal.
            for (const auto& key : keys.decimals) all[group + "/" + key] = 0.0;
            for (const auto& key : keys.integers) all[group + "/" + key] = 0;
            for (const auto& key : keys.flags) all[group + "/" + key] = false;
            for (const auto& key : keys.curves) all[group + "/" + key] = curve({0});
        }
    }
    // With at(), a place in quiet_values that chase_keys does not know throws std::out_of_range.
    // Indexing with brackets would add it as a new key instead, and a misspelled name would go
    // unnoticed into the file.
    for (const auto& [place, value] : quiet_values) all.at(place) = value;
    return all;
}

// Gathers the flat list of places into groups. The last slash divides a place, since group paths
// have slashes too: "Shake/SpeedShake/Frequency" belongs to the group "Shake/SpeedShake" under the
// key "Frequency". Each place therefore needs at least one slash.
Bytes write(const std::string& directory, const std::string& name, const Values& values) {
    std::map<std::string, ParameterGroup> groups;
    for (const auto& [place, value] : values) {
        const auto slash = place.rfind('/');
        // The first value of a group creates it here, and later ones find it again, so a group is
        // written once even if its values do not stand next to each other.
        ParameterGroup& group = groups[place.substr(0, slash)];
        group.path = place.substr(0, slash);
        group.entries.push_back({place.substr(slash + 1), value});
    }
    std::vector<ParameterGroup> list;
    // The map hands out its groups sorted by path, which keeps the file the same for the same
    // values. Each group carries its own copy of the path, so the map's key is no longer needed.
    for (auto& [path, group] : groups) list.push_back(std::move(group));
    return params::write("/Vehicles/Cameras/" + directory + "/" + name + ".params", list);
}

}  // namespace

// Names the two axes the same way for all curves, so that callers give only samples and, where
// they need to, the last x and the scale. A single sample, as in curve({60}), is enough for a
// curve.
ParameterCurve curve(std::vector<double> samples, double last_x, double scale) {
    return {"Abscissa", "Ordinate", std::move(samples), last_x, scale};
}

// The values given are changes to the full set: with only BasicPosition/Distance at -8.0, the file
// still holds all other places at their quiet or neutral values. With no values at all it
// describes the quiet camera.
Bytes chase(const std::string& name, const Values& values) {
    Values all = all_chase_values();
    for (const auto& [place, value] : values) {
        const auto found = all.find(place);
        // An unknown place is an error of the caller, and the message names it. Nothing has been
        // written by then.
        if (found == all.end()) throw std::invalid_argument("no chase camera has " + place);
        // This replaces the whole value, its type included, so a decimal has to be given as -8.0
        // and not as -8.
        found->second = value;
    }
    return write("ChaseCameras", name, all);
}

// Unlike chase(), this has no table of keys behind it: the file holds just the values given,
// nothing is filled in, and a misspelled place is written like any other.
Bytes bonnet(const std::string& name, const Values& values) {
    return write("BonnetCameras", name, values);
}

// Differs from bonnet() only in the directory that the file's path names.
Bytes bumper(const std::string& name, const Values& values) {
    return write("BumperCameras", name, values);
}

// Builds one tree, Root with a Camera for each entry and a Behavior in it for each of the entry's
// behaviors. Cameras and behaviors keep the order in which they are given, and an empty list
// leaves a Root without children.
Bytes cinematics(const std::vector<Cinematic>& cameras) {
    XmlElement root("Root");
    // The names are bound by position, so they have to follow the order of the fields in
    // Cinematic. Swapping two text fields there would still compile and put them into the wrong
    // attributes.
    for (const auto& [kind, data, name, behaviors] : cameras) {
        XmlElement camera("Camera", {{"Type", kind}, {"Data", data}, {"FriendlyName", name}});
        for (const auto& [behavior, settings] : behaviors)
            camera.children.push_back(XmlElement("Behavior", {{"Type", behavior}, {"Data", settings}}));
        // The camera is moved into the root, so its behaviors have to be complete before this
        // line.
        root.children.push_back(std::move(camera));
    }
    // Readers tell this file by its first element, so there is no XML declaration.
    Bytes bytes = xml::write(root);
    // Cuts everything up to and including the first line break. This counts on xml::write()
    // putting the declaration on a line of its own, so that the text then begins with the Root
    // element; without a line break there would be nothing valid to step past.
    bytes.erase(bytes.begin(), std::ranges::find(bytes, '\n') + 1);
    return bytes;
}

}  // namespace demo::cameras
