#include <algorithm>

#include "make-demo-game/content/cars.hpp"
#include "make-demo-game/content/content.hpp"
#include "writers/params.hpp"

namespace demo {

namespace {

using Curve = ParameterCurve;

// In what the cars drive differently.
struct Handling {
    const CarFrame& frame;
    double mass;                        // kg
    double ride_height;                 // m, by which the body sits higher on its wheels than its model says
    std::vector<double> acceleration;   // mph per second, at even steps up to 150 mph
    double cornering;                   // m/s² sideways at full lock
    double steering_rate;               // degrees per second
    double drift_start;                 // m/s of the rear tyres sideways
    std::vector<double> drift_turn_in;  // rad/s² at full lock, at even steps up to 60 degrees of skid
};

// Drifts only when it is made to, and not far.
const Handling muscle_handling = {.frame = muscle_car,
                                  .mass = 1500,
                                  .ride_height = 0,
                                  .acceleration = {15, 15, 15, 0},
                                  .cornering = 21,
                                  .steering_rate = 120,
                                  .drift_start = 1.8,
                                  .drift_turn_in = {2.5, 2.6, 2.2, 1, 0}};

// Turns in at once, and hangs its tail out at a touch of the handbrake.
const Handling coupe_handling = {.frame = coupe,
                                 .mass = 1200,
                                 .ride_height = 0.03,
                                 .acceleration = {17, 17, 13, 0},
                                 .cornering = 24,
                                 .steering_rate = 150,
                                 .drift_start = 1.2,
                                 .drift_turn_in = {2.2, 3, 3.2, 2.4, 0.6}};

std::vector<ParameterGroup> chassis(const Handling& car) {
    return {
        {"Chassis",
         {{"Mass", car.mass},
          {"COM.x", 0},
          {"COM.y", 0.5},
          {"COM.z", 0},
          {"AngularDamping", 0.05},
          {"ChassisLengthForInertia", 4},
          {"ChassisWidthForInertia", 1.8},
          {"ChassisHeightForInertia", 1.2},
          {"InertiaScale", 1}}},
        {"Chassis/LimitAngVelInCollisions",
         {{"PitchAngularVelocityLimit", 2},
          {"RollAngularVelocityLimit", 2},
          {"YawAngularVelocityLimit", 3},
          {"PitchAngularVelocityLimitCrashState", 8},
          {"RollAngularVelocityLimitCrashState", 8},
          {"YawAngularVelocityLimitCrashState", 8},
          {"CarCarYawVelocityLimit", 1.5}}},
        // A car that stands with its nose at a wall turns away from it when the driver steers and accelerates.
        {"Chassis/GreasedWall", {{"MaxSpeed", 4}, {"MinSteer", 0.3}, {"MinThrottle", 0.3}, {"TorqueMagnitude", 0.6}}},
        {"Chassis/CarCarCollisions",
         {{"Restitution", 0.2},
          {"Friction", 0.1},
          {"Make remote cars lighter on collisions by this amount", 1},
          {"Make shunted cars lighter on collisions by this amount", 2},
          {"Inverse mass scale if demolition boss vs drone", 0.5},
          {"Inverse mass scale if standard vs drone", 1},
          {"Inverse mass scale if standard vs crashed drone", 0.5},
          {"Inverse mass scale if drone vs demolition boss", 2},
          {"Inverse mass scale if drone vs standard", 1},
          {"Inverse mass scale if crashed drone vs standard", 2},
          {"Make this car lighter on collisions by this amount if it is AI", 1}}}};
}

ParameterGroup axle(const std::string& path, const Handling& car) {
    return {path,
            {{"SuspensionSpringLength", 0.4},
             {"Ride height adjustment", car.ride_height},
             {"WheelRadius", car.frame.wheel_radius},
             {"RaycastNormalClippingAngle", 0.1},
             {"MaxSuspensionVelocity", 5},
             {"MaxSuspensionLength", 0.4},
             {"MaxGraphicalSuspensionLengths", 0.35},
             {"SuspensionForceVsExtension", Curve{"Extension(metres)", "SuspensionForce", {100, 100}, 1}},
             {"SuspensionRelaxVsSuspVelocity", Curve{"Velocity(m per s)", "SuspensionRelax", {5, 5}, 10}}}};
}

// How the body leans on its springs, in degrees for each m/s² and at most: out of bends, back when the car speeds up,
// forward when it brakes.
ParameterGroup lean(const std::string& way, double degrees, double most) {
    constexpr double strength = 100, dampening = 0.2, fastest = 30;
    return {"BodyRoll/" + way,
            {{"001;SpringStrength", strength},
             {"002;SpringDampening", dampening},
             {"003;InputScale", degrees},
             {"004;MaxVelocity", fastest},
             {"005;MaxAngle", most},
             {"006;DriftSpringStrength", strength},
             {"007;DriftSpringDampening", dampening},
             {"008;DriftInputScale", degrees},
             {"009;MaxVelocity", fastest},
             {"010;DriftMaxAngle", most}}};
}

// The tyres of an axle. The road asks a tyre for up to `most`, along the car and across it. A tyre that is asked for
// more than it holds slides, squeals, and gives less both ways.
struct Tyres {
    double inertia;  // kg
    struct Way {
        double most, held;  // in the car's weight
    } ahead, aside;
};

// In a bend neither axle slides. But along the car the rear tyres hold little: the brake breaks them away, and the tail
// steps out.
constexpr Tyres front_tyres = {.inertia = 150, .ahead = {0.6, 1}, .aside = {0.75, 0.8}};
constexpr Tyres rear_tyres = {.inertia = 100, .ahead = {2.4, 0.5}, .aside = {1.2, 1.2}};

ParameterGroup wheels(const std::string& path, const Tyres& tyres, double mass) {
    constexpr double gravity = 9.81;
    const double most = tyres.aside.most * mass * gravity;
    const double ahead = tyres.ahead.most / tyres.aside.most;
    return {path,
            {{"WheelInertia", tyres.inertia},
             {"LongAdhesiveLimit", tyres.ahead.held},
             {"LatAdhesiveLimit", tyres.aside.held},
             {"LongSlipRatioToGripCurve", Curve{"Slip Ratio", "Grip", {ahead, ahead}, 1}},
             {"LatSlipAngleToGripCurve", Curve{"Slip Ratio", "Grip", {1, 1}, 1}},
             {"VerticalLoadToLateralForce", Curve{"Load(newtons)", "LateralForce", {most, most}, 20000}}}};
}

std::vector<ParameterGroup> engine(const Handling& car) {
    // Traction control scales the drive: a curve of zeros would leave the car standing.
    const Curve full_drive = {"WheelSpin", "TractionControl", {1, 1}, 100};
    return {{"Engine",
             {{"000;AccelerationVsSpeed", Curve{"Speed(mph)", "Acceleration(mph per sec)", car.acceleration, 150}},
              {"003;EngineBrakingVsSpeed", Curve{"Speed(mph)", "EngineBraking(mph per sec)", {0, 3, 3}, 100}},
              {"004;ReversingVsSpeed", Curve{"Speed(mph)", "Reversing(mph per sec)", {8, 0}, 30}},
              {"005;RearWheelPower", 0.2},
              {"006;FrontWheelPower", 0.8}}},
            {"Engine/TractionControl",
             {{"000;StandardDrivingWheelSpinTractionControlCurve", full_drive},
              {"001;StabaliseWheelSpinTractionControlCurve", full_drive}}}};
}

// Stronger than the engine, since many players never let go of the gas. At full lock only the rear wheels brake.
ParameterGroup brake() {
    return {
        "Brake",
        {{"BrakingVsSpeed", Curve{"Speed(mph)", "Braking(mph per sec)", {60, 60}, 150}}, {"FrontAxleBrakePercent", 0}}};
}

// At every speed full lock asks a little less of the tyres than they hold. So a stick can use all of its way, and a key
// that is held down does not make the car slide.
Curve full_lock(const Handling& car) {
    constexpr double fastest = 150, step = 10, widest = 30;  // mph, mph, degrees
    constexpr double metres_per_second = 0.447, degrees = 57.3;
    const double wheelbase = car.frame.front_axle - car.frame.rear_axle;
    std::vector<double> angles = {widest};
    for (double mph = step; mph <= fastest; mph += step) {
        const double speed = mph * metres_per_second;
        angles.push_back(std::min(widest, degrees * wheelbase * car.cornering / (speed * speed)));
    }
    return {"Speed", "SteeringAngle", angles, fastest};
}

std::vector<ParameterGroup> steering(const Handling& car) {
    const Curve unchanged = {"SkidAngleRatio", "Factor", {1, 1}, 1};
    return {{"Steering",
             {{"MaxSteeringAngle(deg)", 30},
              {"mMaxDriftBaseSteeringAngle(deg)", 28},
              {"MaxSteeringRate(deg per second)", car.steering_rate},
              {"MaxCounterSteeringRate(deg per second)", 200},
              {"SpeedToAdditionalSteeringAngle(mph to deg)", full_lock(car)},
              // A tap on a key corrects the line.
              {"TimeSteeringToSensitivity", Curve{"Time", "Sensitivity", {0.05, 0.25, 1}, 0.5}}}},
            // The front wheels turn into a slide by themselves.
            {"Steering/OverSteer",
             {{"SkidAngleRatioToSteeringInFactor", unchanged},
              {"SkidAngleRatioToCounterSteeringFactor", unchanged},
              {"MinSkidAngleToAlignToVelocity", 4},
              {"MaxSkidAngleToAlignToVelocity", 20},
              {"SkidAngleRatioToMatchVelocityCurve", Curve{"SkidAngleRatio", "MatchVelocity", {0, 1}, 1}},
              {"OnlyAlignWheelsOnceCountersteered", false}}}};
}

// The handbrake begins a drift. Full lock and power hold it at some thirty degrees and keep the speed, and the car runs
// straight again within a second after the driver lets the wheel go.
std::vector<ParameterGroup> drift(const Handling& car) {
    constexpr double widest = 60;  // degrees of skid at the end of the curves
    const auto by_skid = [&](const char* y_label, std::vector<double> samples) {
        return Curve{"Angle", y_label, std::move(samples), widest};
    };
    return {{"Drift/SlipSpeedsToApplyEffects",
             {{"RearLatSlipToApplyAdhesiveLimitScale", car.drift_start},
              {"RearLatSlipToApplyExtraAcceleration", car.drift_start},
              {"RearLatSlipToApplyExtraTorque", car.drift_start},
              {"RearLatSlipToApplyDampening", car.drift_start}}},
            {"Drift/GameLogicDrifingState", {{"MinSpeed", 30}, {"RearLatSlipThreshold", 4}}},
            // The dampening grows with the skid, so that the tail does not swing to and fro.
            {"Drift/Side Speed",
             {{"SkidAngleToLatAdhesiveLimitScaleCurve", by_skid("AdhesiveLimit", {0.5, 0.5})},
              {"SkidAngleToSideDampeningForce", by_skid("Acceleration", {0, 5, 12, 20, 30})},
              {"SkidAngleToSideDampeningWithoutGasCurve", by_skid("Acceleration", {6, 6})},
              {"AtSpeedToMaxSideSpeed", Curve{"AtSpeed", "MaxSideSpeed", {60, 60}, 150}}}},
            {"Drift/Speed Maintain",
             {{"SpeedToMaxMaintainAccel", Curve{"Speed (MPH)", "Accel (MPH)", {28, 28, 20, 0}, 160}}}},
            // Who brakes wants to slow down, not to drift.
            {"Drift/Extra Torque",
             {{"SkidAngleToGasTorqueCurve", by_skid("Acceleration", {-0.5, -1, -2, -4, -7})},
              {"SkidAngleToNoGasTorqueCurve", by_skid("Acceleration", {-3, -4, -6, -8, -10})},
              {"SkidAngleToSteeringTorqueCurve", by_skid("Acceleration", car.drift_turn_in)},
              {"SkidAngleToSteeringAndBrakeTorqueCurve", by_skid("Acceleration", {-2, -2})}}},
            {"Drift/Extra Counter Torque",
             {{"SkidAngleToCounterSteeringTorqueCurve", by_skid("Acceleration", {1, 2, 3, 3, 3})}}}};
}

std::vector<ParameterGroup> collision() {
    return {// After a hit the car does not turn into the wall again.
            {"Collision",
             {{"FrictionSpeedLossPerSecond", Curve{"Speed MPH", "deceleration MPH", {0, 18}, 150}},
              {"TimeToApplyYawCorrectionOnWorldCollisions", 0.35},
              {"TimeToApplyYawCorrectionOnCarCollisions", 0.2},
              {"UndersteerOnWorldCollisions", 0.3},
              {"UndersteerOnCarCollisions", 0.1},
              {"MinSpeedToApplySpeedLossAndYawCorrection", 15}}},
            // A change of speed, in mph, that wrecks the car.
            {"Collision/CrashCriterion",
             {{"Area of affect increases crash vulnerability by", 1},
              {"Speed Change On Collision For Crash - Forward - Keyframed bodies", 30},
              {"Speed Change On Collision For Crash - Lateral - Keyframed bodies", 30},
              {"Speed Change On Collision For Crash - Forward - Custom bodies", 30},
              {"Speed Change On Collision For Crash - Lateral - Custom bodies", 30},
              {"Speed Change On Collision For Crash - Forward - Environment", 30},
              {"Speed Change On Collision For Crash - Lateral - Environment", 30}}},
            {"Collision/Object Collisions",
             {{"SpeedToMaxDecelerationCurve", Curve{"Speed MPH", "deceleration MPH", {0, 4}, 150}},
              {"LightObjectEffectForFullDeceleration", 40},
              {"MediumObjectEffectForFullDeceleration", 20},
              {"HeavyObjectEffectForFullDeceleration", 10}}},
            {"Collision/CollisionsWithNemesis",
             {{"TimeToApplyIncreasedDampingOnNemesisCollision", 1}, {"DampingOnNemesisCollision", 0.95}}}};
}

std::vector<ParameterGroup> surroundings() {
    std::vector<ParameterGroup> groups = {
        {"HighSpeedEffects", {{"mHighSpeedMPH", 100}, {"mTimeAtHighSpeedForFullScale", 1}, {"mDecreaseScale", 2}}},
        {"Draft",
         {{"SpeedToDraftAccelerationCurve", Curve{"Speed MPH", "acceleration MPH", {0, 2, 4}, 150}},
          {"TimeForFullDraftAcceleration", 1.5}}},
        {"AreaOfEffect",
         {{"ForcedDriftSpeedMaintain", 0.8}, {"SideAcceleration", 4}, {"ForceDriftTime", 0.6}, {"DriftYaw", 0.5}}}};
    // Grip counts only when all twelve surfaces have it. Dirt is all that lies beside the road: who cannot hold a bend
    // is not to gain by driving wide, but whoever has hit the barrier must get back.
    for (const auto& [surface, friction] :
         std::initializer_list<std::pair<const char*, double>>{{"track", 1},
                                                               {"wettrack", 0.9},
                                                               {"concrete", 1},
                                                               {"wetconcrete", 0.9},
                                                               {"dirt", 0.5},
                                                               {"sand", 0.7},
                                                               {"metal", 0.9},
                                                               {"wet metal", 0.8},
                                                               {"cobbles", 0.95},
                                                               {"wood", 0.9},
                                                               {"water", 0.6},
                                                               {"not driveable", 1}}) {
        groups.push_back(
            {"HandlingModifiers/SurfaceMaterials/handling " + std::string(surface), {{"Friction", friction}}});
    }
    return groups;
}

Bytes handling_text(const Handling& car) {
    std::vector<ParameterGroup> groups = {{"Suspension", {{"WheelRayCastDisallowCosAngle", 0.3}}},
                                          axle("Suspension/FrontAxle", car),
                                          axle("Suspension/RearAxle", car),
                                          lean("Roll", 0.12, 2.2),
                                          lean("Pitch", 0.12, 1.2),
                                          wheels("Front Wheels", front_tyres, car.mass),
                                          wheels("Rear Wheels", rear_tyres, car.mass),
                                          brake()};
    for (const auto& more : {chassis(car), engine(car), steering(car), drift(car), collision(), surroundings()})
        groups.insert(groups.end(), more.begin(), more.end());
    return params::write("/Vehicles/Config/" + car.frame.name, groups);
}

// Where the wheels sit, in metres from the middle of the car: x sideways, y up, z ahead.
Bytes wheel_centres(const CarFrame& frame) {
    ByteBuilder out;
    out.u32(1).u32(4);
    for (const float axle : {frame.front_axle, frame.rear_axle}) {
        for (const float side : {frame.half_track, -frame.half_track}) out.f32(side).f32(frame.wheel_radius).f32(axle);
    }
    return out.bytes;
}

void add_handling(Game& game, const Handling& car) {
    const std::string path = "vehicles/handling/configs/" + car.frame.name;
    auto& resident = game.archives[resident_archive];
    resident.push_back({path + ".params", handling_text(car)});
    resident.push_back({path + ".rdata", wheel_centres(car.frame)});
}

}  // namespace

void add_car(Game& game) {
    add_handling(game, muscle_handling);
}

void add_second_car(Game& game) {
    add_handling(game, coupe_handling);
}

}  // namespace demo
