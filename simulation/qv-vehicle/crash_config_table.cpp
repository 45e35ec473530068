/*
 * Lays the crash tuning out as one flat list of parameters, each with a text section and key, a
 * pointer into a CrashConfig and a byte offset in the packed image. all_parameters walks the
 * config in image order through the add functions, and List moves the offset along, so the order
 * of the calls is the layout. crash_parameters hands out the entries that have a name, with their
 * ranges; from_image goes through the full list and copies the values out of the image. The
 * pointers hold for as long as that config stays where it is.
 */
#include <initializer_list>
#include <utility>

#include "qv-base/byte_cursor.hpp"
#include "qv-base/fatal.hpp"
#include "qv-vehicle/crash_config.hpp"

namespace qv_vehicle {

namespace {

using Value = decltype(CrashParameter::value);

// The values in the order in which the game's image holds them, packed: flags take a byte, everything else four.
struct List {
    std::vector<CrashParameter> parameters;
    std::uint16_t offset = 0;  // of the next value
    bool named = true;         // off for values that no text sets

    // Continues where the call before stopped. Swapping two calls, or two entries of one call,
    // changes what from_image reads for them without any error.
    void add(const std::string& section, std::initializer_list<std::pair<std::string, Value>> values) {
        for (const auto& [key, value] : values) {
            const bool is_flag = std::holds_alternative<bool*>(value);
            // Flags may stand at any byte, but a four-byte value starts at a multiple of four:
            // after three flags at 176, 177 and 178 the offset is 179, and the next float goes to
            // 180.
            if (!is_flag) offset = static_cast<std::uint16_t>((offset + 3) / 4 * 4);
            // A value without a name still gets its entry and its room, or everything behind it
            // would be read from the wrong place.
            parameters.push_back({named ? section : "", named ? key : "", value, offset});
            offset = static_cast<std::uint16_t>(offset + (is_flag ? 1 : 4));
        }
    }

    void add(const std::string& section, Ramp& ramp, const std::string& axis = "") {
        add(section, {{"Initial value" + axis, &ramp.initial_value},
                      {"Final value" + axis, &ramp.final_value},
                      {"Hold time" + axis, &ramp.hold_time},
                      {"Change time" + axis, &ramp.change_time}});
    }

    void add(const std::string& section, Ramp3& ramps) {
        add(section, ramps.x, ".x");
        add(section, ramps.y, ".y");
        add(section, ramps.z, ".z");
    }

    // Takes sixteen bytes. The centre of mass, which follows the 336 selection weights, has x at
    // 1344, y at 1348 and z at 1352, and the next value starts at 1360.
    void add(const std::string& section, const std::string& key, qv_math::V3& vector) {
        add(section, {{key + ".x", &vector.x}, {key + ".y", &vector.y}, {key + ".z", &vector.z}});
        offset += 4;  // vectors have room for a fourth number
    }

    void add(const std::string& section, const std::string& spin, SpinUpkeep& upkeep) {
        const std::string maintain = "Maintain " + spin + " - ";
        add(section, {{maintain + "minimum revs", &upkeep.minimum_revs},
                      {maintain + "hold time", &upkeep.hold_time},
                      {maintain + "decay time", &upkeep.decay_time}});
    }
};

struct Name {
    std::string selection;  // as a way to crash that may be drawn
    std::string section;    // with its tuning; none for what another machine decides
};

// The 28 ways to crash. A name's index here serves as its crash_mode number and as its index in
// config.modes, so this order has to agree with those constants, and a new name in the middle
// moves the offsets behind it.
std::vector<Name> mode_names() {
    std::vector<Name> names = {{"Simple", "Simple"}, {"Head-on", "HeadOn"}};
    const auto add = [&](const std::string& name) { names.push_back({name, name}); };
    const auto add_three = [&](const std::string& name) {
        for (const char* variant : {" 1", " 2", " 3"}) add(name + variant);
    };
    add_three("Collision yaw and slide");
    add_three("Explosion yaw and slide");
    add_three("Collision yaw then roll");
    add_three("Explosion yaw then roll");
    add("Forward flip");
    add("Backward flip");
    add_three("Collision roll");
    add_three("Explosion roll");
    add_three("Collision corner roll");
    add("Drone takedown");
    add("Crushed");
    names.push_back({"Remote", ""});
    return names;
}

// Fills the start of the image with one row of weights per driver and cause, and in it one weight
// per mode. Twelve rows of 28 make 336 weights, so config.selection must have at least that shape.
void add_selection(List& list, const std::vector<Name>& modes, CrashConfig& config) {
    auto weights = config.selection.begin();
    for (const std::string driver : {"Human", "AI"}) {
        for (const char* cause : {"Simple", "Explosion", "Collision", "Crushed", "Drone takedown", "Remote"}) {
            // Takes this row and moves on to the next. Human rows are 0 to 5 and AI rows 6 to 11:
            // AI/Collision is row 8, and its first weight lies at 8 * 28 * 4 = 896.
            auto weight = weights++->begin();
            for (const Name& mode : modes) {
                list.add("Selection - " + driver + "/" + cause, {{mode.selection, &*weight++}});
            }
        }
    }
}

void add_common(List& list, crash::Common& common, crash::CornerDetection& corner) {
    list.add("Common", "Centre of mass", common.center_of_mass);
    list.add("Common", "Default revs limits", common.revs_limits);
    list.add("Common", {{"Centre of mass change time", &common.center_of_mass_change_time},
                        {"In-air upwards extra linear damping", &common.in_air_upwards_damping},
                        {"At explosion epicenter tolerance", &common.explosion_epicenter_tolerance},
                        {"Minimum angle to epicenter for side explosion", &common.min_angle_for_side_explosion},
                        {"Glancing collision minimum look-normal angle", &common.min_angle_for_glancing},
                        {"Ground axes maximum ungrounded wheel time", &common.max_ungrounded_time_for_ground}});
    // The image holds the three lengths before the three angles, while the config keeps both with
    // their ray, so the entries jump between the rays.
    list.add("Common/CornerDetection",
             {{"Ray length - Center", &corner.center.length},
              {"Ray length - Off-center", &corner.off_center.length},
              {"Ray length - Diagonal", &corner.diagonal.length},
              {"Ray min angle to normal - Center", &corner.center.min_angle_to_normal},
              {"Ray min angle to normal - Off-center", &corner.off_center.min_angle_to_normal},
              {"Ray min angle to normal - Diagonal", &corner.diagonal.min_angle_to_normal},
              {"Diagonal ray azimuth angle", &corner.diagonal_azimuth},
              {"Lateral position offset", &corner.lateral_offset},
              {"Forward position offset", &corner.forward_offset}});
}

// The block that every mode has, 180 bytes with the padding behind its last three flags. Without
// has_triggers the seven trigger values keep their room but lose their names.
void add_mode(List& list, const std::string& section, crash::Mode& mode, bool has_triggers) {
    list.add(section + "/AngularDamping", mode.angular_damping);
    list.add(section + "/LinearDamping", mode.linear_damping);
    list.add(section + "/Friction", mode.friction);
    list.add(section + "/WheelFrictionScale", mode.wheel_friction_scale);
    list.add(section + "/ExtraDownAcceleration", mode.extra_down_acceleration);
    list.add(section + "/ExtraDownAcceleration", {{"Delay time", &mode.extra_down_delay}});
    list.add(section, {{"Restitution", &mode.restitution},
                       {"Linear speed maximum (mph)", &mode.max_speed},
                       {"Linear speed initial decel (mph per s)", &mode.max_speed_deceleration}});
    // Joined with the old value, because for Remote the names are off already and must not come
    // back here.
    list.named = list.named && has_triggers;
    list.add(section, {{"Triggering collision speed minimum", &mode.min_collision_speed},
                       {"Triggering collision speed maximum", &mode.max_collision_speed},
                       {"Triggering linear speed fraction minimum", &mode.min_speed_fraction},
                       {"Triggering linear speed fraction maximum", &mode.max_speed_fraction},
                       {"Triggering collision - Glancing", &mode.glancing},
                       {"Triggering collision - Head-on", &mode.head_on},
                       {"Triggering collision - corner", &mode.corner}});
    list.named = true;
}

void add_own(List& list, const std::string& section, crash::HeadOn& head_on) {
    list.add(section, {{"Initial linear velocity scale", &head_on.linear_scale},
                       {"Initial angular velocity scale", &head_on.angular_scale}});
    list.add(section + "/RevLimits", head_on.revs_limits);
}

void add_own(List& list, const std::string& section, crash::YawAndSlide& slide) {
    list.add(section, {{"Initial angular velocity scale", &slide.angular_scale},
                       {"Initial yaw revs", &slide.yaw_revs},
                       {"Slide speed", &slide.slide_speed},
                       {"Contact speed for max slide", &slide.contact_speed_for_max_slide},
                       {"Maintain yaw revs time", &slide.maintain_yaw_time},
                       {"Maintain yaw revs max angle to ground up", &slide.maintain_yaw_max_angle_to_ground}});
    list.add(section + "/RevLimits", slide.revs_limits);
}

void add_own(List& list, const std::string& section, crash::YawThenRoll& roll) {
    list.add(section, {{"Min trigger speed mph", &roll.min_trigger_speed},
                       {"Cancel speed mph", &roll.cancel_speed},
                       {"Min yaw speed for yaw sign", &roll.min_yaw_speed_for_sign},
                       {"Initial angular velocity scale", &roll.angular_scale},
                       {"Initial yaw revs", &roll.yaw_revs},
                       {"Number of yaw half rotations", &roll.yaw_half_rotations},
                       {"Min sideslip for roll", &roll.min_sideslip_for_roll},
                       {"Angular scale at transition", &roll.angular_scale_at_transition},
                       {"Initial roll revs", &roll.roll_revs}});
    list.add(section, "roll", roll.roll_upkeep);
    list.add(section, {{"Use ground up for yaw", &roll.yaw_about_ground_up},
                       {"Use ground look for roll", &roll.roll_about_ground_look}});
    list.add(section + "/RevsLimits", "While yawing", roll.yawing_revs_limits);
    list.add(section + "/RevsLimits/While rolling", roll.rolling_revs_limits);
}

// The end that flips and rolls have in common. The ramps start at a multiple of four, so the lone
// flag before them takes up four bytes.
void add_delays(List& list, const std::string& section, crash::Tumble& tumble) {
    list.add(section, {{"Flip delay", &tumble.flip_delay},
                       {"Roll delay", &tumble.roll_delay},
                       {"Initially use ground axes", &tumble.about_ground_axes}});
    list.add(section + "/RevLimits", tumble.revs_limits);
}

// A flip and a roll share the Tumble type but not the layout. The flip damping is not listed for
// flips, so from_image leaves those fields as CrashConfig starts them.
void add_flip(List& list, const std::string& section, crash::Tumble& flip) {
    list.add(section, "flip", flip.flip_upkeep);
    list.add(section, "roll", flip.roll_upkeep);
    list.add(section, {{"Initial angular velocity scale", &flip.angular_scale},
                       {"Initial flip revs", &flip.flip_revs},
                       {"Initial roll revs", &flip.roll_revs},
                       {"Launch angle", &flip.launch_angle},
                       {"Launch speed", &flip.launch_speed}});
    add_delays(list, section, flip);
}

void add_roll(List& list, const std::string& section, crash::Tumble& roll) {
    list.add(section, "roll", roll.roll_upkeep);
    list.add(section, {{"Initial angular velocity scale", &roll.angular_scale},
                       {"Initial roll revs", &roll.roll_revs},
                       {"Launch angle", &roll.launch_angle},
                       {"Launch speed", &roll.launch_speed}});
    list.add(section, "flip", roll.flip_upkeep);
    list.add(section, {{"Initial flip revs", &roll.flip_revs},
                       {"Flip damping delay time", &roll.flip_damping_delay},
                       {"Flip damping maximum time", &roll.flip_damping_max_time},
                       {"Flip damping off revs", &roll.flip_damping_off_revs},
                       {"Flip damping scale", &roll.flip_damping_scale}});
    add_delays(list, section, roll);
}

void add_own(List& list, const std::string& section, crash::CornerRoll& roll) {
    list.add(section, {{"Initial linear velocity scale", &roll.linear_scale},
                       {"Initial angular velocity scale", &roll.angular_scale},
                       {"Initial flip revs", &roll.flip_revs},
                       {"Initial yaw revs", &roll.yaw_revs},
                       {"Initial roll revs", &roll.roll_revs},
                       {"Slide speed", &roll.slide_speed}});
    list.add(section, "flip", roll.flip_upkeep);
    list.add(section, "yaw", roll.yaw_upkeep);
    list.add(section, "roll", roll.roll_upkeep);
    list.add(section, {{"Maintain yaw - damp at look to pre-crash course angle", &roll.yaw_damping_angle},
                       {"Maintain yaw - damping", &roll.yaw_damping},
                       {"Forward flip", &roll.forward_flip}});
    // Written out instead of passed as a Ramp, because the keys differ: "Initial speed" for
    // "Initial value", and "Hold Time" with a capital.
    list.add(section + "/ContinuationTargetSpeed", {{"Initial speed", &roll.continuation_speed.initial_value},
                                                    {"Final speed", &roll.continuation_speed.final_value},
                                                    {"Hold Time", &roll.continuation_speed.hold_time},
                                                    {"Change time", &roll.continuation_speed.change_time},
                                                    {"Acceleration (mph per s)", &roll.continuation_acceleration}});
    list.add(section + "/RollStart", {{"Max current to pre-crash course angle", &roll.roll_max_course_angle},
                                      {"Min look to pre-crash course angle", &roll.roll_min_look_angle},
                                      {"Min sideslip angle", &roll.roll_min_sideslip}});
    list.add(section + "/RollStart", "Angular velocity scale", roll.roll_angular_scale);
    list.add(section + "/Revs limits", roll.revs_limits);
}

void add_own(List& list, const std::string& section, crash::DroneTakedown& takedown) {
    list.add(section, {{"Minimum push speed (mph)", &takedown.min_push_speed},
                       {"Maximum push speed (mph)", &takedown.max_push_speed},
                       {"Initial yaw revs", &takedown.yaw_revs},
                       {"Use ground up for yaw", &takedown.yaw_about_ground_up},
                       {"Deceleration - minimum angle with trigger look angle", &takedown.deceleration_angle},
                       {"Deceleration - mph per second", &takedown.deceleration},
                       {"Deceleration - cut-off speed (mph)", &takedown.deceleration_cut_off}});
}

// The parts add up to this: 1344 bytes of weights, 92 of common values, 28 modes of 180 and 2692
// for the tunings of single modes. It has to change together with the list.
constexpr std::size_t image_size = 9168;

// Named and unnamed values alike, in image order: the weights, the common values, the block of
// every mode, then the extra tuning that some modes have. Nothing is written to the config here;
// that is done through the pointers.
std::vector<CrashParameter> all_parameters(CrashConfig& config) {
    const std::vector<Name> modes = mode_names();
    // A variant's section is found by counting on from the first mode of its kind: yaw_and_slide
    // with variant 4 gives "Explosion yaw and slide 2".
    const auto section = [&](int first, std::size_t variant = 0) { return modes[first + variant].section; };

    List list;
    add_selection(list, modes, config);
    add_common(list, config.common, config.corner_detection);
    for (std::size_t mode = 0; mode < modes.size(); ++mode) {
        // The mode before ended in three flags, 179 bytes into its block, and this closes the gap:
        // the first block runs from 1436 to 1615, and the second starts at 1616.
        list.offset = static_cast<std::uint16_t>((list.offset + 3) / 4 * 4);
        list.named = mode != crash_mode::remote;
        add_mode(list, modes[mode].section, config.modes[mode], mode != crash_mode::crushed);
    }

    add_own(list, section(crash_mode::head_on), config.head_on);
    for (std::size_t i = 0; i < 6; ++i) add_own(list, section(crash_mode::yaw_and_slide, i), config.yaw_and_slide[i]);
    for (std::size_t i = 0; i < 6; ++i) add_own(list, section(crash_mode::yaw_then_roll, i), config.yaw_then_roll[i]);
    for (std::size_t i = 0; i < 2; ++i) add_flip(list, section(crash_mode::forward_flip, i), config.flips[i]);
    for (std::size_t i = 0; i < 6; ++i) add_roll(list, section(crash_mode::roll, i), config.rolls[i]);
    for (std::size_t i = 0; i < 3; ++i) add_own(list, section(crash_mode::corner_roll, i), config.corner_rolls[i]);
    add_own(list, section(crash_mode::drone_takedown), config.drone_takedown);
    list.add(section(crash_mode::crushed) + "/RevLimits", config.crushed.revs_limits);
    // A plain return does not move a member out of a local; it would copy the vector.
    return std::move(list.parameters);
}

// Decides by the texts alone, so a renamed section or key loses its range without notice. The
// range is just handed out; nothing here clamps a value to it.
std::optional<std::pair<float, float>> range_of(const CrashParameter& parameter) {
    if (parameter.section.starts_with("Selection")) return std::pair(0.0f, 1.0f);
    // The dot matters: it takes in the three coordinates and leaves out "Centre of mass change
    // time".
    if (parameter.key.starts_with("Centre of mass.")) return std::pair(-2.0f, 2.0f);
    if (parameter.key == "Lateral position offset") return std::pair(-1.0f, 0.0f);
    if (parameter.key == "Min sideslip for roll") return std::pair(45.0f, 89.0f);
    return std::nullopt;
}

void read(const std::uint8_t* from, float& value) {
    value = qv_base::load_f32(from);
}
// Any byte other than zero is true, not just 1.
void read(const std::uint8_t* from, bool& value) {
    value = *from != 0;
}
void read(const std::uint8_t* from, std::int32_t& value) {
    value = qv_base::load_i32(from);
}

}  // namespace

std::vector<CrashParameter> crash_parameters(CrashConfig& config) {
    std::vector<CrashParameter> parameters = all_parameters(config);
    // Done after the offsets are given out, so the entries that remain keep their right places in
    // the image. Out go Remote's block and the seven triggers of Crushed.
    std::erase_if(parameters, [](const CrashParameter& parameter) { return parameter.key.empty(); });
    for (CrashParameter& parameter : parameters) parameter.range = range_of(parameter);
    return parameters;
}

// Uses the full list and not crash_parameters, so values without a name are filled from the image
// as well.
CrashConfig CrashConfig::from_image(std::span<const std::uint8_t> image) {
    // The offsets come from the list and not from the image, so the size has to match before the
    // first read: the last value, at 9164, ends exactly at the end.
    if (image.size() != image_size) qv_base::fatal("a crash image has another size");
    CrashConfig config;
    // The pointers lead into the local config, so they are used up before it is returned.
    for (const CrashParameter& parameter : all_parameters(config))
        std::visit([&](auto* value) { read(&image[parameter.offset], *value); }, parameter.value);
    return config;
}

}  // namespace qv_vehicle
