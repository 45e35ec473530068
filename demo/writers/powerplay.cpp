/*
 * Builds the XML and binary data for power plays: timelines of effects, the plays that use them,
 * the triggers that set them off, models placed in the level and timelines started by collisions.
 * Small functions turn one item into an element, and the public ones gather these under a root and
 * write it. The parts refer to each other by id together with its hash, so an id must be spelt the
 * same wherever it appears.
 */
#include "writers/powerplay.hpp"

#include "writers/name_crc.hpp"

namespace demo::powerplay {

using xml::flag;
using xml::number;

namespace {

// The hash as a decimal number. Taking it from the id on the spot keeps the two from drifting
// apart.
std::string crc_of(const std::string& name) {
    return std::to_string(name_crc(name));
}

XmlElement effect_element(const Effect& effect) {
    XmlElement element(
        "TimeLine_Effect", {{"Effect_Name", effect.name}, {"Effect_Type", std::to_string(effect.type)}},
        {XmlElement("Effect_Timer", {{"Timer_Start", number(effect.start)}, {"Timer_End", number(effect.end)}}),
         matrix("Effect_Transform", effect.position)});
    // Relies on the timer being the first child above. A stretch of 1 is left out, as is an empty
    // event below.
    if (effect.stretch != 1) element.children[0].attributes.emplace_back("Effect_Stretch", number(effect.stretch));
    if (!effect.event.empty()) element.attributes.emplace_back("Effect_EventIDString", effect.event);
    // Extra elements follow the timer and the transform, in the order given.
    element.children.insert(element.children.end(), effect.more.begin(), effect.more.end());
    return element;
}

XmlElement powerplay_element(const PowerPlay& play) {
    // The name is the id behind a prefix: "bridge" becomes powerplays\bridge.
    XmlElement element("Powerplay", {{"name", "powerplays\\" + play.id},
                                     {"NiceName", play.title},
                                     {"id", play.id},
                                     {"idCRC", crc_of(play.id)},
                                     {"Repeatable", flag(play.repeatable)},
                                     {"AICanTrigger", "true"},
                                     {"RouteChanging", flag(play.changes_route)},
                                     {"OpenShortcut", "false"},
                                     {"TotallyUndriveable", "false"},
                                     {"MasterMaterial", "0"},
                                     {"PowerLevel", std::to_string(play.power_level)},
                                     {"RubberneckRestriction", "0"},
                                     {"CrashIsMessy", "0"},
                                     {"contextual", "0"}});
    element.children.push_back(matrix("worldmtx", play.position));
    for (const std::string& path : play.timelines) {
        element.children.emplace_back(
            "Timeline", decltype(XmlElement::attributes){{"name", path}, {"id", path}, {"idCRC", crc_of(path)}},
            std::vector{matrix("transform", {})});
    }
    return element;
}

XmlElement trigger_element(const Trigger& trigger) {
    // Must carry the id of a play from `definitions`. Its timelines are named by path and hash
    // alone, without the transform they have there.
    XmlElement play("Powerplay", {{"id", trigger.powerplay}, {"idCRC", crc_of(trigger.powerplay)}});
    for (const std::string& path : trigger.timelines) {
        play.children.push_back(XmlElement("Timeline", {{"id", path}, {"idCRC", crc_of(path)}}));
    }
    // The scale travels as the fourth coordinate, W, beside the position.
    const auto& [x, y, z] = trigger.position;
    return XmlElement("Trigger",
                      {{"id", trigger.id},
                       {"nameCRC", crc_of(trigger.id)},
                       {"idCRC", crc_of(trigger.id)},
                       {"triggerType", "Box"},
                       {"enabled", flag(trigger.enabled)},
                       {"autoTrigger", flag(trigger.automatic)},
                       {"enableForOwningPlayer", "true"},
                       {"enableForOpponents", "true"},
                       {"dontSetOwner", "false"},
                       {"notActiveOnLastLap", "false"}},
                      {XmlElement("posAndScale",
                                  {{"X", number(x)}, {"Y", number(y)}, {"Z", number(z)}, {"W", number(trigger.scale)}}),
                       play});
}

}  // namespace

// The number of effects is written beside the effects themselves; both come from the same vector,
// so they agree.
Bytes timeline(const Timeline& timeline) {
    XmlElement element("TimeLine", {{"TimeLine_ID", timeline.id},
                                    {"TimeLine_Total_Time", number(timeline.seconds)},
                                    {"TimeLine_Looping", flag(timeline.looping)},
                                    {"TimeLine_Number_Effects", std::to_string(timeline.effects.size())}});
    for (const Effect& effect : timeline.effects) element.children.push_back(effect_element(effect));
    return xml::write(XmlElement("TimeLines", {}, {element}));
}

Bytes definitions(const std::vector<PowerPlay>& plays) {
    XmlElement root("Powerplays");
    for (const PowerPlay& play : plays) root.children.push_back(powerplay_element(play));
    return xml::write(root);
}

Bytes triggers(const std::vector<Trigger>& triggers) {
    XmlElement root("Triggers");
    for (const Trigger& trigger : triggers) root.children.push_back(trigger_element(trigger));
    return xml::write(root);
}

// Each model takes 64 bytes plus its name, which has its length in front and no end mark: a name
// of 10 letters makes 74.
Bytes placed_models(const std::vector<PlacedModel>& models) {
    ByteBuilder out;
    out.u32(static_cast<std::uint32_t>(models.size()));
    for (const PlacedModel& model : models) {
        out.u32(0).u32(static_cast<std::uint32_t>(model.name.size())).text(model.name);
        // Three rows of an unturned, unscaled orientation, followed by the position. These twelve
        // floats go through f32_big, unlike the whole numbers around them.
        for (const float axis : {1, 0, 0, 0, 1, 0, 0, 0, 1}) out.f32_big(axis);
        for (const float coordinate : model.position) out.f32_big(coordinate);
        out.u32(model.before).u32(model.subtracks);
    }
    return out.bytes;
}

// Every entry gets an object element of its own, even when several name the same object.
Bytes collision_timelines(const std::vector<CollisionTimeline>& timelines) {
    XmlElement root("collision_timelines");
    for (const CollisionTimeline& timeline : timelines) {
        const XmlElement element("timeline",
                                 {{"name", timeline.timeline},
                                  {"activateOnInitialCollision", "true"},
                                  {"hasFixedPosition", "false"},
                                  {"hideComponentOnBreakOff", "false"},
                                  {"parentComponent", "-1"},
                                  {"singleUse", flag(timeline.single_use)},
                                  {"collisionMagnitude", number(timeline.magnitude)},
                                  {"useContactTransform", "true"}},
                                 {matrix("transform", {})});
        root.children.push_back(XmlElement("object", {{"name", timeline.object}}, {element}));
    }
    return xml::write(root);
}

// Parameters keep their order, and a name given twice appears twice.
XmlElement event(const std::string& type, const std::vector<std::pair<std::string, std::string>>& params) {
    XmlElement element("Event", {{"Type", type}});
    for (const auto& [name, value] : params)
        element.children.push_back(XmlElement("Param", {{"Name", name}, {"Value", value}}));
    return element;
}

// A transform that only moves: Row0 to Row2 are the unturned axes and Row3 is the position. For
// (2, 0, 5) the last row has X 2, Y 0 and Z 5; an empty position gives the identity.
XmlElement matrix(const std::string& name, Point position) {
    const Point rows[] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, position};
    XmlElement element(name);
    for (int i = 0; i < 4; ++i) {
        const auto& [x, y, z] = rows[i];
        element.children.push_back(
            XmlElement("Row" + std::to_string(i), {{"X", number(x)}, {"Y", number(y)}, {"Z", number(z)}}));
    }
    return element;
}

}  // namespace demo::powerplay
