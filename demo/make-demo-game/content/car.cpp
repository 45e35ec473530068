#include "make-demo-game/content/content.hpp"
#include "writers/params.hpp"

namespace demo {

namespace {

using Curve = ParameterCurve;

ParameterGroup chassis() {
    return {"Chassis",
            {{"Mass", 1500},
             {"COM.x", 0},
             {"COM.y", 0.5},
             {"COM.z", 0},
             {"AngularDamping", 0.05},
             {"ChassisLengthForInertia", 4},
             {"ChassisWidthForInertia", 1.8},
             {"ChassisHeightForInertia", 1.2},
             {"InertiaScale", 1}}};
}

ParameterGroup axle(const std::string& path) {
    return {path,
            {{"SuspensionSpringLength", 0.4},
             {"WheelRadius", 0.35},
             {"RaycastNormalClippingAngle", 0.1},
             {"MaxSuspensionVelocity", 5},
             {"MaxSuspensionLength", 0.4},
             {"MaxGraphicalSuspensionLengths", 0.35},
             {"SuspensionForceVsExtension", Curve{"Extension(metres)", "SuspensionForce", {100, 100}, 1}},
             {"SuspensionRelaxVsSuspVelocity", Curve{"Velocity(m per s)", "SuspensionRelax", {5, 5}, 10}}}};
}

ParameterGroup wheels(const std::string& path) {
    return {path,
            {{"WheelInertia", 100},
             {"LongAdhesiveLimit", 1},
             {"LatAdhesiveLimit", 1},
             {"LongSlipRatioToGripCurve", Curve{"Slip Ratio", "Grip", {1, 1}, 1}},
             {"LatSlipAngleToGripCurve", Curve{"Slip Ratio", "Grip", {1, 1}, 1}},
             {"VerticalLoadToLateralForce", Curve{"Load(newtons)", "LateralForce", {20000, 20000}, 20000}}}};
}

ParameterGroup engine() {
    return {"Engine",
            {{"000;AccelerationVsSpeed", Curve{"Speed(mph)", "Acceleration(mph per sec)", {15, 15, 15, 0}, 150}},
             {"003;EngineBrakingVsSpeed", Curve{"Speed(mph)", "EngineBraking(mph per sec)", {0, 3, 3}, 100}},
             {"004;ReversingVsSpeed", Curve{"Speed(mph)", "Reversing(mph per sec)", {8, 0}, 30}},
             {"005;RearWheelPower", 1}}};
}

// Traction control scales the drive: a curve of zeros would leave the car standing.
ParameterGroup traction_control() {
    const Curve full_drive = {"WheelSpin", "TractionControl", {1, 1}, 100};
    return {"Engine/TractionControl",
            {{"000;StandardDrivingWheelSpinTractionControlCurve", full_drive},
             {"001;StabaliseWheelSpinTractionControlCurve", full_drive}}};
}

ParameterGroup brake() {
    return {"Brake",
            {{"BrakingVsSpeed", Curve{"Speed(mph)", "Braking(mph per sec)", {30, 30}, 150}},
             {"FrontAxleBrakePercent", 0.6}}};
}

ParameterGroup steering() {
    return {"Steering",
            {{"MaxSteeringAngle(deg)", 30},
             {"MaxSteeringRate(deg per second)", 120},
             {"MaxCounterSteeringRate(deg per second)", 200},
             {"SpeedToAdditionalSteeringAngle(mph to deg)", Curve{"Speed", "SteeringAngle", {20, 5}, 150}},
             {"TimeSteeringToSensitivity", Curve{"Time", "Sensitivity", {1, 1}, 1}},
             {"MaxSteeringGrip", 400}}};
}

ParameterGroup oversteer() {
    const Curve unchanged = {"SkidAngleRatio", "Factor", {1, 1}, 1};
    return {"Steering/OverSteer",
            {{"SkidAngleRatioToSteeringInFactor", unchanged}, {"SkidAngleRatioToCounterSteeringFactor", unchanged}}};
}

// Below these side slips of the rear wheels the car does not count as drifting.
ParameterGroup drift() {
    return {"Drift/SlipSpeedsToApplyEffects",
            {{"RearLatSlipToApplyAdhesiveLimitScale", 10},
             {"RearLatSlipToApplyExtraAcceleration", 10},
             {"RearLatSlipToApplyExtraTorque", 10},
             {"RearLatSlipToApplyDampening", 10}}};
}

// A drifting car is held to this speed sideways: without it a slide would end at once.
ParameterGroup side_speed() {
    return {"Drift/Side Speed", {{"AtSpeedToMaxSideSpeed", Curve{"AtSpeed", "MaxSideSpeed", {60, 60}, 150}}}};
}

// A change of speed, in mph, that wrecks the car.
ParameterGroup crash_criterion() {
    return {"Collision/CrashCriterion",
            {{"Area of affect increases crash vulnerability by", 1},
             {"Speed Change On Collision For Crash - Forward - Keyframed bodies", 30},
             {"Speed Change On Collision For Crash - Lateral - Keyframed bodies", 30},
             {"Speed Change On Collision For Crash - Forward - Custom bodies", 30},
             {"Speed Change On Collision For Crash - Lateral - Custom bodies", 30},
             {"Speed Change On Collision For Crash - Forward - Environment", 30},
             {"Speed Change On Collision For Crash - Lateral - Environment", 30}}};
}

Bytes handling() {
    std::vector<ParameterGroup> groups = {
        chassis(),
        {"Suspension", {{"WheelRayCastDisallowCosAngle", 0.3}}},
        axle("Suspension/FrontAxle"),
        axle("Suspension/RearAxle"),
        wheels("Front Wheels"),
        wheels("Rear Wheels"),
        engine(),
        traction_control(),
        brake(),
        steering(),
        oversteer(),
        drift(),
        side_speed(),
        {"HighSpeedEffects", {{"mHighSpeedMPH", 100}, {"mTimeAtHighSpeedForFullScale", 1}}},
        crash_criterion(),
    };
    // Grip counts only when all twelve surfaces have it.
    for (const char* surface : {"track", "wettrack", "concrete", "wetconcrete", "dirt", "sand", "metal", "wet metal",
                                "cobbles", "wood", "water", "not driveable"}) {
        groups.push_back({"HandlingModifiers/SurfaceMaterials/handling " + std::string(surface), {{"Friction", 1}}});
    }
    return params::write("/Vehicles/Config/" + std::string(first_car), groups);
}

// Where the wheels sit, in metres from the middle of the car: x sideways, y up, z ahead.
Bytes wheel_centres() {
    struct Centre {
        float x, y, z;
    };
    ByteBuilder out;
    out.u32(1).u32(4);
    for (const auto& [x, y, z] : {Centre{0.8f, 0.35f, 1.3f}, Centre{-0.8f, 0.35f, 1.3f}, Centre{0.8f, 0.35f, -1.3f},
                                  Centre{-0.8f, 0.35f, -1.3f}}) {
        out.f32(x).f32(y).f32(z);
    }
    return out.bytes;
}

}  // namespace

void add_car(Game& game) {
    const std::string path = "vehicles/handling/configs/" + std::string(first_car);
    auto& resident = game.archives[resident_archive];
    resident.push_back({path + ".params", handling()});
    resident.push_back({path + ".rdata", wheel_centres()});
}

}  // namespace demo
