/*
 * Reads the Trigger elements of an XML file, each through from_node, which can also be called
 * alone for a node already at hand. Plain attributes are described by two tables that pair an
 * attribute's name with a member, and read_fields fills the trigger from them. Position, scale and
 * timelines don't fit that scheme and are read by hand.
 */
#include "qv-level/triggers.hpp"

#include "qv-level/fields.hpp"

namespace qv_level::triggers {

using read::Error;
using read::Result;
using xml::Node;

namespace {

// The third entry is the error for a field that can't be read, which makes the field required.
constexpr xml::Field<Trigger> trigger_fields[] = {
    {"nameCRC", &Trigger::name_crc, "missing nameCRC"},
    {"id", &Trigger::id, "missing attribute"},
    {"idCRC", &Trigger::id_crc, "missing idCRC"},
    {"triggerType", &Trigger::trigger_type, "missing attribute"},
    {"enabled", &Trigger::enabled, "missing boolean"},
    {"autoTrigger", &Trigger::auto_trigger, "missing boolean"},
    {"enableForOwningPlayer", &Trigger::enable_for_owning_player, "missing boolean"},
    {"enableForOpponents", &Trigger::enable_for_opponents, "missing boolean"},
    {"dontSetOwner", &Trigger::dont_set_owner, "missing boolean"},
    {"notActiveOnLastLap", &Trigger::not_active_on_last_lap, "missing boolean"},
};

// These attribute names also occur in the table above, but they are read from the Powerplay
// element and go to other members. Without an error text they are optional.
constexpr xml::Field<Trigger> powerplay_fields[] = {
    {"id", &Trigger::powerplay_id},
    {"idCRC", &Trigger::powerplay_id_crc},
};

}  // namespace

Result<std::vector<Trigger>> parse(std::span<const std::uint8_t> file) {
    return xml::read_list<Trigger>(file, "Trigger", from_node);
}

Result<Trigger> from_node(const Node& node) {
    const Node* place = node.child("posAndScale");
    if (!place) return std::unexpected(Error{"missing posAndScale", 0});
    // One element holds both: X, Y and Z are the position and W is the scale. All four must be
    // numbers.
    const auto x = place->f32("X"), y = place->f32("Y"), z = place->f32("Z"), scale = place->f32("W");
    if (!x || !y || !z || !scale) return std::unexpected(Error{"bad posAndScale", 0});

    Trigger trigger;
    trigger.position = {*x, *y, *z};
    trigger.scale = *scale;
    if (const auto read = xml::read_fields(node, trigger_fields, trigger); !read) return std::unexpected(read.error());

    // A trigger without this element is still accepted, with an empty power play id, a hash of 0
    // and no timelines.
    if (const Node* powerplay = node.child("Powerplay")) {
        // Nothing is required here, so nothing can fail.
        static_cast<void>(xml::read_fields(*powerplay, powerplay_fields, trigger));
        for (const Node& child : powerplay->children) {
            if (child.name != "Timeline") continue;
            const std::string* id = child.attr("id");
            const auto id_crc = child.u32("idCRC");
            // A Timeline lacking its id or a readable idCRC is left out without an error, so the
            // list can be shorter than the number of elements.
            if (id && id_crc) trigger.timelines.push_back({*id, *id_crc});
        }
    }
    return trigger;
}

}  // namespace qv_level::triggers
