/*
 * Reads four kinds of power-play file: definitions, timelines, placed models and collision
 * timelines. The placed models are binary and go through a Reader; the others are XML, where
 * tables of fields fill the plain values and small functions read the nested elements. Definitions
 * hold events, timeline uses and ambient scenery, the last of which comes from moving::from_node.
 * Mostly an error in a nested element fails the whole element around it; ambient scenery is the
 * exception.
 */
#include "qv-level/powerplay.hpp"

#include "qv-base/numbers.hpp"
#include "qv-base/text.hpp"
#include "qv-level/fields.hpp"
#include "qv-level/names.hpp"

namespace qv_level::powerplay {

using read::Error;
using read::Result;
using xml::Field;
using xml::Node;

namespace {

constexpr Field<Event> event_fields[] = {
    {"idString", &Event::id_string},
    {"id", &Event::id, "bad Event id"},
};

constexpr Field<TimelineUse> timeline_use_fields[] = {
    {"name", &TimelineUse::name},
    {"id", &TimelineUse::id},
    {"idCRC", &TimelineUse::id_crc, "bad Timeline idCRC"},
    {"transform", &TimelineUse::transform, "bad Timeline transform"},
};

constexpr Field<PowerplayDef> definition_fields[] = {
    {"name", &PowerplayDef::name},
    {"NiceName", &PowerplayDef::nice_name},
    {"id", &PowerplayDef::id, "no id"},
    {"idCRC", &PowerplayDef::id_crc, "no idCRC"},
    {"Repeatable", &PowerplayDef::repeatable, "missing boolean attribute"},
    {"AICanTrigger", &PowerplayDef::ai_can_trigger, "missing boolean attribute"},
    {"RouteChanging", &PowerplayDef::route_changing, "missing boolean attribute"},
    {"RouteChangerIconType", &PowerplayDef::route_changer_icon_type},
    {"OpenShortcut", &PowerplayDef::open_shortcut, "missing boolean attribute"},
    {"TotallyUndriveable", &PowerplayDef::totally_undriveable, "missing boolean attribute"},
    {"MasterMaterial", &PowerplayDef::master_material, "missing integer attribute"},
    {"PowerLevel", &PowerplayDef::power_level, "missing integer attribute"},
    {"RubberneckRestriction", &PowerplayDef::rubberneck_restriction, "missing integer attribute"},
    {"CrashIsMessy", &PowerplayDef::crash_is_messy, "missing integer attribute"},
    {"contextual", &PowerplayDef::contextual, "missing integer attribute"},
    {"worldmtx", &PowerplayDef::world, "no worldmtx"},
};

constexpr Field<Effect> effect_fields[] = {
    {"Effect_Name", &Effect::name},
    {"Effect_Type", &Effect::type, "bad Effect_Type"},
    {"Effect_EventIDString", &Effect::event_id_string},
    {"Effect_EventID", &Effect::event_id},
    {"Effect_Transform", &Effect::transform, "no Effect_Transform"},
};

// These values sit on the Effect_Timer child but fill the same Effect as the table above, so
// read_effect applies both tables to one object.
constexpr Field<Effect> effect_timer_fields[] = {
    {"Timer_Start", &Effect::start, "no Timer_Start"},
    {"Timer_End", &Effect::end, "no Timer_End"},
    {"Effect_Stretch", &Effect::stretch},
};

constexpr Field<Timeline> timeline_fields[] = {
    {"TimeLine_ID", &Timeline::id},
    {"TimeLine_Total_Time", &Timeline::total_time, "no total time"},
    {"TimeLine_Looping", &Timeline::looping},
    {"TimeLine_Number_Effects", &Timeline::effect_count, "no effect count"},
};

constexpr Field<CollisionTimeline> collision_timeline_fields[] = {
    {"name", &CollisionTimeline::name},
    {"activateOnInitialCollision", &CollisionTimeline::activate_on_initial_collision, "bad flag"},
    {"hasFixedPosition", &CollisionTimeline::has_fixed_position, "bad flag"},
    {"hideComponentOnBreakOff", &CollisionTimeline::hide_component_on_break_off, "bad flag"},
    {"parentComponent", &CollisionTimeline::parent_component, "bad parentComponent"},
    {"singleUse", &CollisionTimeline::single_use, "bad flag"},
    {"collisionMagnitude", &CollisionTimeline::collision_magnitude, "bad magnitude"},
    {"useContactTransform", &CollisionTimeline::use_contact_transform, "bad flag"},
    {"transform", &CollisionTimeline::transform, "no transform"},
};

// Type decides how Value is read: 1 as a signed integer, 2 as a float, 5 and 6 as a hash. A
// missing Name only leaves the name empty, but a missing or unreadable Type or Value fails the
// parameter, and with it the event.
Result<EventParam> read_param(const Node& node) {
    const auto type = node.i32("Type");
    if (!type) return std::unexpected(Error{"bad Param Type", 0});
    EventParam param{.name = xml::value_of<std::string>(node, "Name").value_or(""), .type = *type, .value = {}};
    switch (*type) {
        case 1: {
            const std::string* value = node.attr("Value");
            const auto number = value ? qv_base::parse_i32(qv_base::trim(*value)) : std::nullopt;
            if (!number) return std::unexpected(Error{"bad integer Param", 0});
            // The C++ type of the assigned number picks the variant's alternative, so it must stay
            // a 32-bit signed integer here, a float for type 2 and an unsigned one for the hashes.
            param.value = *number;
            return param;
        }
        case 2: {
            const auto number = node.f32("Value");
            if (!number) return std::unexpected(Error{"bad float Param", 0});
            param.value = *number;
            return param;
        }
        case 5:
        case 6: {
            const auto hash = node.u32("Value");
            if (!hash) return std::unexpected(Error{"bad hash Param", 0});
            param.value = *hash;
            return param;
        }
        default:
            // An unlisted type cannot be skipped quietly: there is no telling which alternative
            // its value belongs in.
            return std::unexpected(Error{"unknown Param type", 0});
    }
}

Result<Event> read_event(const Node& node) {
    Event event;
    // The parameters come before the event's own values, so if both are bad, the error of the
    // parameter is the one reported.
    auto params = xml::read_children<EventParam>(node, "Param", read_param);
    if (!params) return std::unexpected(params.error());
    event.params = std::move(*params);
    if (const auto read = xml::read_fields(node, event_fields, event); !read) return std::unexpected(read.error());
    return event;
}

Result<PowerplayDef> read_definition(const Node& node) {
    PowerplayDef definition;
    // The events lie one level down, inside EventParams, whereas the Timeline elements are direct
    // children. A definition without EventParams is valid and has no events.
    if (const Node* events = node.child("EventParams")) {
        auto read = xml::read_children<Event>(*events, "Event", read_event);
        if (!read) return std::unexpected(read.error());
        definition.events = std::move(*read);
    }
    auto timelines = xml::read_children<TimelineUse>(
        node, "Timeline", [](const Node& use) { return xml::read_record<TimelineUse>(use, timeline_use_fields); });
    if (!timelines) return std::unexpected(timelines.error());
    definition.timelines = std::move(*timelines);

    if (const Node* ambient = node.child("Ambient")) {
        // Each NODE_FACTORY here is the top of its own tree, so from_node starts at its default
        // depth of 0.
        for (const Node& child : ambient->children) {
            if (child.name != "NODE_FACTORY") continue;
            // Scenery that does not read is left out; the power play works without it.
            if (auto moving = moving::from_node(child)) definition.ambient.push_back(std::move(*moving));
        }
    }
    // Reading the definition's own values last means that a broken event or timeline is reported
    // before a missing id.
    const auto read = xml::read_fields(node, definition_fields, definition);
    if (!read) return std::unexpected(read.error());
    return definition;
}

Result<Effect> read_effect(const Node& node) {
    const Node* timer = node.child("Effect_Timer");
    // Checked first because the second table below reads from this element and the pointer must
    // not be null.
    if (!timer) return std::unexpected(Error{"no Effect_Timer", 0});
    Effect effect;
    if (const auto read = xml::read_fields(node, effect_fields, effect); !read) return std::unexpected(read.error());
    const auto read = xml::read_fields(*timer, effect_timer_fields, effect);
    if (!read) return std::unexpected(read.error());
    // Copies, so that the effect does not depend on the parsed tree, which is gone once
    // parse_timeline returns. The copied children include Effect_Timer, though its values are in
    // the members too.
    effect.attributes = node.attributes;
    effect.elements = node.children;
    return effect;
}

}  // namespace

Result<std::vector<PowerplayDef>> parse_definitions(std::span<const std::uint8_t> file) {
    return xml::read_list<PowerplayDef>(file, "Powerplay", read_definition);
}

Result<Timeline> parse_timeline(std::span<const std::uint8_t> file) {
    const auto root = xml::parse(file);
    if (!root) return std::unexpected(root.error());
    // Points into root, which therefore has to live until the last read from the node below.
    const Node* node = root->child("TimeLine");
    if (!node) return std::unexpected(Error{"no TimeLine element", 0});

    Timeline timeline;
    auto effects = xml::read_children<Effect>(*node, "TimeLine_Effect", read_effect);
    if (!effects) return std::unexpected(effects.error());
    timeline.effects = std::move(*effects);
    const auto read = xml::read_fields(*node, timeline_fields, timeline);
    if (!read) return std::unexpected(read.error());
    return timeline;
}

std::optional<std::string> Effect::model_path() const {
    constexpr std::int32_t model_type = 5;
    // Type 5 with the name "Bridge" gives "bridge.model"; an effect of another type gives no path,
    // since its name does not mean a model.
    return type == model_type ? std::optional(names::model_path(name)) : std::nullopt;
}

Result<std::vector<PlacedModel>> parse_info(std::span<const std::uint8_t> file) {
    // The sum of the fixed parts: 4 bytes for word, 4 for the length of the name, 48 for four rows
    // of three floats, 4 for pre and 4 for subtracks. It has to change with the layout that the
    // loop reads.
    constexpr std::uint64_t smallest_entry = 64;  // of a model without a name
    read::Reader in(file);
    std::vector<PlacedModel> models(in.count(in.u32(), smallest_entry));
    for (PlacedModel& model : models) {
        model.word = in.u32();
        // The name is stored as its length in bytes and then its text, without a fixed width, so
        // every later field of the entry depends on reading this length correctly.
        model.name = qv_base::repair_utf8(qv_base::text_of(in.bytes(in.count(in.u32(), 1))));
        // The file holds three floats a row, big-endian. The fourth component, w, is not in the
        // file and keeps the value that a new M4 gives it.
        for (qv_math::V4& row : model.transform.rows) {
            row.x = in.f32_be();
            row.y = in.f32_be();
            row.z = in.f32_be();
        }
        const std::uint32_t pre = in.u32();
        model.pre = pre == 1;
        model.subtracks = in.u32();
        // Any value but 0 and 1 counts as an error and not as true, as it suggests that the
        // reading has lost its place in the entry.
        in.expect(pre <= 1, "pre flag is not 0 or 1");
        // After a failure there is no point in filling the other entries, as their positions
        // follow from this one.
        if (!in.ok()) break;
    }
    // The entries must use up the file exactly; bytes left over mean that the count or the layout
    // does not fit.
    in.expect(in.remaining() == 0, "trailing bytes after the placed models");
    return in.result(std::move(models));
}

std::string PlacedModel::stem() const {
    // The test for the ending also guarantees at least four characters, so the subtraction cannot
    // wrap. It minds the case: "Crane.cat" becomes "Crane", but "Crane.CAT" stays whole.
    return name.ends_with(".cat") ? name.substr(0, name.size() - 4) : name;
}

std::array<std::string, 2> PlacedModel::candidate_paths(std::string_view folder) const {
    // For the folder "downtown" and a pre model "Crane.cat" the paths are
    // "powerplays/animations/downtown/pre/crane.model" and then
    // "powerplays/animations/downtown/crane.model". The folder is used as given; only the file
    // name is put into lower case.
    const std::string animations = "powerplays/animations/" + std::string(folder) + "/";
    const std::string file = qv_base::ascii_lower(stem()) + ".model";
    return {animations + (pre ? "pre/" : "post/") + file, animations + file};
}

Result<std::vector<CollisionTimeline>> parse_collision_timelines(std::span<const std::uint8_t> file) {
    const auto root = xml::parse(file);
    if (!root) return std::unexpected(root.error());
    std::vector<CollisionTimeline> timelines;
    // Flattens two levels into one list, in file order: an object with three timelines gives three
    // entries, and one without any gives none.
    for (const Node& object : root->children) {
        if (object.name != "object") continue;
        for (const Node& node : object.children) {
            if (node.name != "timeline") continue;
            auto timeline = xml::read_record<CollisionTimeline>(node, collision_timeline_fields);
            if (!timeline) return std::unexpected(timeline.error());
            // The name belongs to the enclosing object, out of reach of the field table, so it is
            // added after the record is read. An object without a name leaves it empty and is no
            // error.
            timeline->object = xml::value_of<std::string>(object, "name").value_or("");
            timelines.push_back(std::move(*timeline));
        }
    }
    return timelines;
}

}  // namespace qv_level::powerplay
