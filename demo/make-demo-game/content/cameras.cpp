/*
 * Builds the demo game's camera files. add_cameras is the way in: it gives each of the two cars a
 * chase, a bonnet and a bumper camera in the resident archive, and puts the three files of the
 * fly-by into the first level's archive. Those three are tied together by names and numbers alone:
 * shots name cameras, cameras name their data and behaviours, and the crane's data names its path
 * by number. A change to one of these has to be made on both sides.
 */
#include "writers/cameras.hpp"

#include <string>

#include "make-demo-game/content/content.hpp"
#include "make-demo-game/content/track.hpp"
#include "writers/scenery.hpp"

// How the cars are filmed: from behind, from the bonnet and the bumper, and on the start grid before a race.
namespace demo {

namespace {

using cameras::curve;

// Behind the car, at the height of a standing driver. It hangs back when the car speeds up, comes near when it brakes,
// and looks into slides.
cameras::Values chase_values() {
    // Keys are whole paths, with the groups split by slashes. Distances count forwards: -5.9 is
    // behind the car, while the bonnet and bumper cameras have positive ones, and the change with
    // speed, -0.5, points further back. Keep the point in measures such as 140.0; without it the
    // literal is an int, as the numbers of octaves are. The loops below add more keys, and one
    // that is already listed here would be overwritten by them.
    cameras::Values values = {
        {"BasicPosition/Distance", -5.9},
        {"BasicPosition/Height", 1.6},
        {"SpeedDependence/MaximumSpeed", 140.0},
        {"SpeedDependence/DistanceChangeMaximum", -0.5},
        {"SpeedDependence/HeightChangeMaximum", 0.15},
        {"VerticalFov/SpeedToFOVCurve", curve({50, 51, 53, 56, 60, 64}, 150)},
        {"VerticalFov/VerticalFovChangeFractionRate", 3.0},
        {"VerticalFov/FreeLookFieldOfView", 55.0},
        {"VerticalFov/ApproxDistanceBetweenFocalPointAndCarRear", 4.0},
        {"FocalPoint/Distance", 6.0},
        {"FocalPoint/Height", 0.6},
        {"FocalPoint/ChangeWithSpeed/MaximumSpeed", 100.0},
        {"FocalPoint/ChangeWithSpeed/MaximumChange", 0.2},

        // Above 0.5 the camera would turn round at once whenever the car begins to roll backwards. Already at 0.4 it
        // jerks aside by up to 20 degrees when the car hits a wall.
        {"CourseFollow/Look Vs Velocity Heading Interpolation (0-align to look, 1-align to velocity)", 0.2},
        {"InAirCourseFollow/MinimumTimeToLanding", 0.75},
        {"InAirCourseFollow/InterpolationRate", 1.5},
        {"YawChangeRate/YawChangeFractionRateVsAngle", curve({5, 6, 8, 10}, 90)},
        {"YawChangeRate/YawChangeFractionRateVsAngleDrifting", curve({4, 5, 7, 10}, 90)},
        {"YawChangeRate/PowerslideBehavior/TimeToMaxAngle", 0.6},
        {"YawChangeRate/PowerslideBehavior/MaxSlipAngle", 40.0},
        {"YawChangeRate/PowerslideBehavior/MaxYawChange", 6.0},
        {"LookYaw/LookYawVsSideSpeed", curve({0, 0, 2, 5, 7, 8}, 50)},
        {"LookYaw/LookYawScaleVsForwardSpeed", curve({0, 0.5, 1, 1}, 60)},
        {"LookYaw/LookYawChangeRateMaximum", 12.0},
        {"Roll/RollVsSideSpeed", curve({0, 0, 0.8, 1.6, 2}, 40)},
        {"Roll/RollScaleVsForwardSpeed", curve({0, 0.5, 1, 1}, 60)},
        {"Roll/ChangeRateMaximum", 5.0},

        {"VerticalPositionChangeFractions/UpwardsOnGround", 12.0},
        {"VerticalPositionChangeFractions/DownwardsOnGround", 12.0},
        {"VerticalPositionChangeFractions/UpwardsInAir", 7.0},
        {"VerticalPositionChangeFractions/DownwardsInAir", 7.0},
        {"VerticalPositionChangeFractions/InterpolationRate", 15.0},
        {"Elevation/Position/HeightChange/UphillMaximumAngle", 15.0},
        {"Elevation/Position/HeightChange/UphillMaximumChange", -0.4},
        {"Elevation/Position/HeightChange/DownhillMaximumAngle", 15.0},
        {"Elevation/Position/HeightChange/DownhillMaximumChange", 0.7},
        {"Elevation/Position/ChangeFraction", 3.0},
        {"Elevation/Position/MaximumChangeRate", 1.5},
        {"LandingSpring/SpringStrength", 45.0},
        {"LandingSpring/SpringDampening", 0.12},
        {"LandingSpring/SpringMaxVelocity", 3.0},
        {"LandingSpring/SpringMaxDisplacement", 0.6},
        {"LandingSpring/TimeInAirToRestLength", 0.35},
        {"LandingSpring/MaxRestLength", 0.4},
        {"LandingSpring/RestLengthToPitch", 0.08},

        {"Shake/SpeedShake/SpeedToRotationalAmplitudeCurve", curve({0, 0, 0.1, 0.35, 0.8}, 160)},
        {"Shake/SpeedShake/LowRevPersistence", 0.5},
        {"Shake/SpeedShake/HighRevPersistence", 0.7},
        {"Shake/SpeedShake/NumberOfOctaves", 3},
        {"Shake/SpeedShake/Frequency", 12.0},
        {"Shake/SpeedShake/ShakeOriginDistance", 5.0},
        {"Shake/SpeedShake/MaxTotalAmplitude", 1.0},

        {"FreeLook/FieldOfView", 55.0},
        {"FreeLook/InputThreshold", 0.67},
        {"FreeLook/YawChangeFractionRate", 60.0},
        {"FreeLook/UpInterpolationRate", 5.0},
        {"FreeLook/UpInterpolationRateInAirScale", 0.5},
        {"FreeLook/WorldUpMinimumInAirTime", 0.2},
        {"FreeLook/InterpolationTime", 0.3},
        {"FreeLook/PositionHeight", 1.8},
        {"FreeLook/PositionDistance", 5.5},
        {"FreeLook/FocalPointHeight", 0.7},
        {"LookBack/Distance", 5.0},
        {"LookBack/Height", 1.5},
        {"InterestPoint/Max Rotation Pitch Change", 10.0},
        {"InterestPoint/Max Rotation Yaw Change", 25.0},

        {"Shake/PowerplayAudio/MinPowerplayAudioThreshold", 0.2},
        {"Shake/PowerplayAudio/MaxPowerplayAudioThreshold", 0.5},
        {"Shake/PowerplayAudio/Shake Decay Threshold", 0.5},
        {"Shake/PowerplayAudio/Shake Decay Time Min Threshold", 1.0},
        {"Shake/PowerplayAudio/Shake Decay Time Max Threshold", 1.5},
        {"Collision/Bump/Enabled", true},
        {"Collision/CarVsVarLean/Enabled", true},
        {"Collision/CarVsVarLean/MinLeanTime", 0.2},
        {"Collision/CarVsVarLean/MaxLeanTime", 0.8},
        {"Collision/CarVsVarLean/MaxTimeBetweenCollisions", 0.5},
        {"Collision/CarVsVarLean/LeanDecay", 2.0},
        {"Collision/CarVsVarLean/LeanOffset.x", -0.4},
        {"Nemesis Proximity/Min Distance", 5.0},
        {"Nemesis Proximity/Max Distance", 25.0},
        {"Nemesis Proximity/Shake Max Distance", 20.0},
        {"Nemesis Proximity/Shake NoisePersistance", 0.5},
        {"Nemesis Proximity/Shake NoiseNumberOfOctaves", 4},
        {"Nemesis Proximity/Collisions/Time For Collision Shake To Decay", 0.4},
        {"Nemesis Proximity/Collisions/Collision Shake Magnitude", 4.0},
        {"Nemesis Proximity/Collisions/CameraRoll/mBankInheritanceFactorFromLateralBump", 0.1},
    };
    // Makes keys such as "Nemesis Proximity/Shake Roll Rate", with equal values for the three
    // axes. The loop variable is a std::string because the list holds plain pointers, which +
    // cannot join to a literal.
    for (const std::string axis : {"Roll", "Yaw", "Pitch"}) {
        values["Nemesis Proximity/Shake " + axis + " Max Magnitude"] = 0.05;
        values["Nemesis Proximity/Shake " + axis + " Rate"] = 20.0;
    }
    // Normal driving and drifting get the same spring, under keys such as
    // "SpeedToPositionSpring/Drift/LongStrength". The slash belongs to the set's name, so the
    // parts join without another one. To tell the two apart, a value has to leave this loop.
    for (const std::string set : {"Standard/", "Drift/"}) {
        const std::string spring = "SpeedToPositionSpring/" + set;
        values[spring + "LongStrength"] = 30.0;
        values[spring + "LongMaxVelocity"] = 4.0;
        values[spring + "LongMaxDisplacement"] = 0.8;
        values[spring + "SpeedToLongAccelToSpringRestLengthCurve"] = curve({0.05, 0.05});
        values[spring + "SpeedToLongDecelToSpringRestLengthCurve"] = curve({0, 0.03, 0.03});
        values[spring + "MaxLatMovementPerSecond"] = 1.5;
        values[spring + "AngleToSideMovementCurve"] = curve({0, 0, 0.3, 0.6, 0.8, 0.9}, 60);
        values[spring + "SpeedToSideMovementScaleCurve"] = curve({0, 1, 1}, 60);
    }
    // Whatever the car hits, the camera's spring is the same. Each kind gets six keys by axis,
    // "Collision/Bump/Car/SpringStrengthX" for instance, and three more that do not depend on the
    // loop over the axes.
    for (const std::string kind : {"Car", "Environment", "Furniture", "NemesisTruck"}) {
        const std::string bump = "Collision/Bump/" + kind + "/";
        for (const char axis : {'X', 'Y', 'Z'}) {
            // bump has to stand first: the sum is then a string from the start, and the char is
            // appended as a letter.
            values[bump + "SpringStrength" + axis] = 6.25;
            values[bump + "MaximumSpringVelocity" + axis] = 20.0;
        }
        // Aside and ahead, as riding() below uses X and Z, get the same amount with opposite
        // signs. For Y, which is up, no multiplier is set.
        values[bump + "VelocityMultiplierX"] = -0.3;
        values[bump + "VelocityMultiplierZ"] = 0.3;
        values[bump + "SpringCriticality"] = 1.0;
    }
    // Four sorts of collision and the sound share one kind of shake. With "PowerplayAudio" the
    // prefix becomes "Shake/PowerplayAudio/", the same group that already has its thresholds in
    // the list above, so names used there must not come up again here.
    for (const std::string cause : {"Collisions_Car", "Collisions_Environment", "Collisions_Collidable",
                                    "Collisions_Nemesis_Truck", "PowerplayAudio"}) {
        const std::string shake = "Shake/" + cause + "/";
        // The sound has no impulse to limit; its strength is bounded by those thresholds instead.
        if (cause != "PowerplayAudio") values[shake + "MaximumImpulse"] = 20.0;
        values[shake + "MaximumAngle"] = 2.0;
        values[shake + "DecayRate"] = 6.0;
        values[shake + "NoisePersistence"] = 0.5;
        values[shake + "NoiseNumberOfOctaves"] = 4;
        values[shake + "NoiseRate"] = 10.0;
        values[shake + "PitchScale"] = 1.0;
        values[shake + "YawScale"] = 1.0;
        values[shake + "Smoothing"] = 1.0;
    }
    return values;
}

// Over the bonnet; the car's middle is half a metre above the ground.
cameras::Values bonnet_values() {
    // From the car's middle, 0.65 up makes 1.15 m above the ground. The focal point lies 20 ahead
    // and 0.3 lower than the camera, so the view tips down by a little less than one degree. Roll
    // and look yaw begin with two zeros in their curves, so small sideways speeds leave the
    // picture still.
    cameras::Values values = {
        {"BasicPosition/Distance", 0.7},
        {"BasicPosition/Height", 0.65},
        {"FocalPoint/Distance", 20.0},
        {"FocalPoint/Height", 0.35},
        {"Pitch/Copy pitch from car factor (0-keep vertical, 1-full copy)", 1.0},
        {"Roll/ChangeRateMaximum", 5.0},
        {"Roll/RollVsSideSpeed", curve({0, 0, 1, 2}, 40)},
        {"LookYaw/LookYawVsSideSpeed", curve({0, 0, 3, 6}, 40)},
    };
    // The chase camera has 12 and 7 under these four keys and so trails behind bumps. Over the
    // bonnet such a delay would show as the car moving up and down in the picture, hence the same
    // high rate for both directions, on the ground and in the air.
    for (const std::string way : {"UpwardsOnGround", "UpwardsInAir", "DownwardsOnGround", "DownwardsInAir"})
        values["VerticalPositionChangeFractions/" + way] = 60.0;  // at once
    return values;
}

cameras::Values bumper_values() {
    // Only a place and a pitch: 2.25 ahead of the car's middle and 0.1 above it, about 0.6 m over
    // the ground. Focal point, roll and look yaw are not set here, unlike for the other two
    // cameras.
    return {{"BasicPosition/Distance", 2.25}, {"BasicPosition/Height", 0.1}, {"BasicPosition/Additional Pitch", 1.0}};
}

// The fly-by: a crane over the grid, a look at the player's car from ahead and from behind, then over to the driver.
constexpr double crane_time = 3, front_time = 1.8, rear_time = 1.8, handover_time = 0.8;  // s

ParameterGroup shot(int number, double start, const std::string& camera, double transition = 0) {
    // The number becomes part of the group's name, as in
    // "PowerplaySequenceDirector/startline_p/Shot2". start counts from the beginning of the
    // sequence, not from the shot before, so the caller adds up the earlier times. An empty camera
    // switches the friendly name off and leaves its entry out; the last shot uses this to hand
    // over to the driver, and it is the only one with a transition.
    ParameterGroup group = {"PowerplaySequenceDirector/startline_p/Shot" + std::to_string(number),
                            {{"Enabled", true},
                             {"Start Time", start},
                             {"Transition Length", transition},
                             {"Non Linear Transition", true},
                             {"zb; Use Friendly Name", !camera.empty()}}};
    if (!camera.empty()) group.entries.push_back({"zc; Friendly Name", camera});
    return group;
}

// A camera that rides on the player's car, at a place measured from its middle.
ParameterGroup riding(const std::string& name, double aside, double up, double ahead, double fov) {
    // fov is meant for 16 to 9. For 4 to 3 it is scaled by 0.75, which is 4/3 divided by 16/9: 38
    // becomes 28.5, the pair that the crane has written out. A negative ahead puts the camera
    // behind the car's middle, as GridRear does with -4.6. Subject 0 is the same car that AtTheCar
    // looks at.
    return {"Data/" + name,
            {{"FieldOfView16To9", fov},
             {"FieldOfView4To3", 0.75 * fov},
             {"Offset.x", aside},
             {"Offset.y", up},
             {"Offset.z", ahead},
             {"OffsetScale", 1.0},
             {"Orientation.qs", 1.0},
             {"SubjectID", 0}}};
}

Bytes intro_data() {
    // The shots start at 0, 3, 4.8 and 6.6 s, and the sequence lasts 7.4 s, so the last shot is
    // exactly as long as its transition. The crane needs 3.5 s for its path but is shown for 3, so
    // it is still moving when the picture changes. Its SplineID is the number that crane_path()
    // gives to its curve. Each camera name passed to shot() has to appear in intro_cameras().
    return params::write(
        "/Cameras",
        {{"Data/GridCrane",
          {{"FieldOfView16To9", 38.0},
           {"FieldOfView4To3", 28.5},
           {"Animate", true},
           {"SplineID", 1},
           {"TimeToTraverse", crane_time + 0.5}}},
         riding("GridFront", 2.2, 0.2, 6, 38),
         riding("GridRear", -1.7, 0.6, -4.6, 42),
         {"Data/AtTheCar", {{"SubjectID", 0}}},
         {"Data/Rising", {{"Direction.y", 1.0}, {"Speed", 0.3}}},
         {"Data/HeldByHand",
          {{"Amplitude.x", 0.5},
           {"Amplitude.y", 0.5},
           {"Frequency", 0.7},
           {"Lacunarity", 2.0},
           {"Octaves", 3},
           {"Roughness", 0.5},
           {"Seed", 3}}},
         {"PowerplaySequenceDirector/startline_p",
          {{"Sequence Length", crane_time + front_time + rear_time + handover_time}, {"Loop Sequence", false}}},
         shot(1, 0, "FarLookat1"),
         shot(2, crane_time, "BumperShot1"),
         shot(3, crane_time + front_time, "RearShot1"),
         shot(4, crane_time + front_time + rear_time, "", handover_time)});
}

Bytes intro_cameras() {
    // In each camera the second text is the name of a group in intro_data() without its "Data/",
    // and the third is the friendly name by which a shot calls it. The behaviours AtTheCar,
    // HeldByHand and Rising are such groups as well. All three cameras look at the car; only the
    // front one sways, and only the rear one rises.
    return cameras::cinematics({
        {"FixedToSplineCamera", "GridCrane", "FarLookat1", {{"LookAtBehavior", "AtTheCar"}}},
        {"FixedToSubjectCamera",
         "GridFront",
         "BumperShot1",
         {{"LookAtBehavior", "AtTheCar"}, {"NoiseRotationBehavior", "HeldByHand"}}},
        {"FixedToSubjectCamera",
         "GridRear",
         "RearShot1",
         {{"LinearMovementBehavior", "Rising"}, {"LookAtBehavior", "AtTheCar"}}},
    });
}

Bytes crane_path() {
    // near_start() takes the distance with the opposite sign, hence the minus before ahead. The
    // height is added to the point that it returns, so the path follows the start if the road is
    // moved.
    const auto above = [](float ahead, float to_the_right, float height) {
        return near_start(-ahead, to_the_right) + Point{0, height, 0};
    };
    // The crane passes the points in this order: from 32 ahead of the start to 10 behind it, in
    // steps of 14, while it sinks from 13 to 3.5 and draws in from 13 to 9 on the right.
    return camera_splines({{1, {above(32, 13, 13), above(18, 12, 9), above(4, 10, 6), above(-10, 9, 3.5f)}}});
}

}  // namespace

void add_cameras(Game& game) {
    auto& resident = game.archives[resident_archive];
    // Both cars get the same values. The name goes into the path and also to the function that
    // writes the file, so the two cannot differ.
    for (const std::string car : {first_car, second_car}) {
        const std::string folder = "vehicles/cameras/";
        resident.push_back({folder + "chasecameras/" + car + ".params", cameras::chase(car, chase_values())});
        resident.push_back({folder + "bonnetcameras/" + car + ".params", cameras::bonnet(car, bonnet_values())});
        resident.push_back({folder + "bumpercameras/" + car + ".params", cameras::bumper(car, bumper_values())});
    }
    // The fly-by belongs to this one level, since its path is laid out around the start of a
    // track. The three entries only work as a set: the first has the cameras, the second the
    // crane's path, the third their data and the order of the shots.
    auto& level = game.archives[level_archive(first_level)];
    level.push_back({"cameras/startline.xml", intro_cameras()});
    level.push_back({"cameras/camerasplines.xml", crane_path()});
    level.push_back({"cameras/startline.params", intro_data()});
}

}  // namespace demo
