/*
 * Turns the bytes of Havok packfiles into plain structs for bodies, meshes, triggers and props.
 * The functions for respot boxes, powerplay parts and props work alike: open() parses the file and
 * its reflection data, an ObjectReader finds the export data by class name and follows pointers to
 * bodies where needed, and result() decides at the end whether everything was read within the
 * memory limit. world_mesh decodes a single object without a reader, and summarize needs no
 * reflection data.
 */
#include "qv-level/collision.hpp"

#include <algorithm>
#include <map>

namespace qv_level::collision {

namespace {

using hkx::Object;
using hkx::Packfile;
using hkx::Place;
using hkx::reflect::Reflection;
using hkx::reflect::Value;

constexpr std::uint32_t object_section = 2;  // the sections before it hold class names and class descriptions

read::Error file_error(std::string_view what) {
    return {what, 0};
}

// An ObjectReader keeps references to both parts, so the OpenPack must outlive it.
struct OpenPack {
    Packfile pack;
    Reflection reflection;
};

read::Result<OpenPack> open(std::span<const std::uint8_t> file) {
    auto pack = Packfile::parse(file);
    if (!pack) return std::unexpected(file_error("not a readable Havok packfile"));
    auto reflection = Reflection::from_packfile(*pack);
    if (!reflection) return std::unexpected(file_error("no reflection data"));
    return OpenPack{std::move(*pack), std::move(*reflection)};
}

// Further numbers are ignored, such as the fourth in each group of a transform.
std::optional<V3> first_three(std::span<const float> numbers) {
    if (numbers.size() < 3) return std::nullopt;
    return V3{numbers[0], numbers[1], numbers[2]};
}

// Takes the member as a flag or, failing that, as an integer that is not 0; a member that is
// neither counts as false.
bool is_true(const Value& value, std::string_view member) {
    return value.flag(member).value_or(value.integer(member).value_or(0) != 0);
}

// Reads a file's objects, all of them under one limit: any number of them may point to the same large one.
class ObjectReader {
public:
    ObjectReader(const Packfile& pack, const Reflection& reflection)
        : pack_(pack), reflection_(reflection), limit_(pack) {}
    explicit ObjectReader(const OpenPack& open) : ObjectReader(open.pack, open.reflection) {}

    std::vector<Value> user_datas(std::string_view class_name);
    std::optional<BodyPose> body(std::optional<Place> pointer);

    // What was read, unless the limit ended the reading before all was there.
    template <typename T>
    read::Result<T> result(T value) const {
        // An object that cannot be decoded under the limit looks like a missing one to the other
        // methods, so only this check at the end tells a cut-off result from a complete one.
        if (limit_.is_spent()) return std::unexpected(file_error("contents too large for the file"));
        return value;
    }

private:
    std::optional<Value> follow(std::optional<Place> pointer, std::string_view class_name);
    std::optional<BodyPose> read_body(Place place);
    void describe_shape(Place shape, BodyPose& pose);

    const Packfile& pack_;
    const Reflection& reflection_;
    hkx::reflect::MemoryLimit limit_;
    // Also remembers the places that hold no readable body, so that they are not tried again.
    std::map<Place, std::optional<BodyPose>> bodies_;
};

// Decodes what a pointer leads to. Nothing when it is null or its target is no such object.
std::optional<Value> ObjectReader::follow(std::optional<Place> pointer, std::string_view class_name) {
    if (!pointer) return std::nullopt;
    auto value = reflection_.decode_object(pack_, *pointer, class_name, limit_);
    if (!value) return std::nullopt;
    return std::move(*value);
}

std::vector<Value> ObjectReader::user_datas(std::string_view class_name) {
    std::vector<Value> found;
    const auto keep = [&](std::optional<Value> value) {
        if (value) found.push_back(std::move(*value));
    };
    for (const Object& object : pack_.objects) {
        if (object.class_name == class_name) keep(follow(object.place, class_name));
    }
    // Containers are searched only when no object of the class stands on its own; otherwise data
    // reached both ways would be listed twice.
    if (!found.empty()) return found;

    // Both spellings are accepted: for SingleBody_UD, either "SingleBody_UDContainer" or
    // "SingleBody_UD Container".
    const std::string container_classes[] = {std::string(class_name) + "Container",
                                             std::string(class_name) + " Container"};
    for (const Object& object : pack_.objects) {
        if (std::ranges::find(container_classes, object.class_name) == std::end(container_classes)) continue;
        const auto container = follow(object.place, object.class_name);
        const Value::Array* entries = container ? container->array("userDatas") : nullptr;
        if (!entries) continue;
        for (const Value& entry : entries->values()) {
            // An entry may hold the data itself or point to it.
            if (entry.get<Value::Struct>()) keep(entry);
            keep(follow(entry.pointer(), class_name));
        }
    }
    return found;
}

// Many events may happen at the same body. It is decoded once; what each of them costs is a copy of its texts.
std::optional<BodyPose> ObjectReader::body(std::optional<Place> pointer) {
    if (!pointer) return std::nullopt;
    // try_emplace puts an empty pose at a new place, and is_new tells whether it still has to be
    // read. The reference stays valid because a std::map does not move its elements.
    const auto [known, is_new] = bodies_.try_emplace(*pointer);
    std::optional<BodyPose>& pose = known->second;
    if (is_new) pose = read_body(*pointer);
    // Each request pays for its copy, the first one too: a body with a name of 20 characters and
    // the class hkpBoxShape takes 20 + 11 = 31 from the limit.
    if (pose && !limit_.take(pose->name.size() + pose->shape_class.size())) return std::nullopt;
    return pose;
}

std::optional<BodyPose> ObjectReader::read_body(Place place) {
    const auto rigid_body = follow(place, "hkpRigidBody");
    if (!rigid_body) return std::nullopt;
    const std::span<const float> transform = rigid_body->floats("motion", "motionState", "transform");
    // The sixteen floats are three rotation vectors at 0, 4 and 8 and the position at 12, each
    // followed by one float that is dropped. This check is what makes the dereferences below
    // valid.
    if (transform.size() < 16) return std::nullopt;

    BodyPose pose;
    pose.name = rigid_body->text("name");
    for (std::size_t axis = 0; axis < 3; ++axis) pose.rotation[axis] = *first_three(transform.subspan(4 * axis));
    pose.position = *first_three(transform.subspan(12));
    // A body without a shape is still returned, with no shape described.
    if (const auto shape = rigid_body->pointer("collidable", "shape")) describe_shape(*shape, pose);
    return pose;
}

// A detailed shape may stand inside a simple one; then the simple one describes the body.
void ObjectReader::describe_shape(Place shape, BodyPose& pose) {
    if (pack_.class_at(shape) == "hkpBvShape") {
        const auto wrapper = follow(shape, "hkpBvShape");
        // If the wrapper cannot be decoded or leads nowhere, shape stays the wrapper, and its
        // class is what the pose reports. Only one layer is taken off.
        if (const auto inner = wrapper ? wrapper->pointer("boundingVolumeShape") : std::nullopt) shape = *inner;
    }
    pose.shape_class = pack_.class_at(shape);
    if (pose.shape_class != "hkpBoxShape") return;
    if (const auto box = follow(shape, "hkpBoxShape")) pose.box_half_extents = first_three(box->floats("halfExtents"));
}

}  // namespace

std::vector<Value> user_datas(const Packfile& pack, const Reflection& reflection, std::string_view class_name) {
    // The reader lasts for this one call, so each call begins with a fresh limit and no remembered
    // bodies.
    return ObjectReader(pack, reflection).user_datas(class_name);
}

std::optional<BodyPose> body(const Packfile& pack, const Reflection& reflection, Place place) {
    return ObjectReader(pack, reflection).body(place);
}

read::Result<std::optional<MeshSummary>> world_mesh(std::span<const std::uint8_t> file) {
    const auto opened = open(file);
    if (!opened) return std::unexpected(opened.error());
    const auto& [pack, reflection] = *opened;
    const Object* object = pack.first_object("hkpExtendedMeshShape");
    // A file without a mesh is no failure: the result then holds an empty optional, unlike the
    // errors for a file that cannot be read.
    if (!object) return std::nullopt;
    const auto mesh = reflection.decode_object(pack, *object);
    if (!mesh) return std::unexpected(file_error("undecodable mesh shape"));

    MeshSummary summary;
    // Asks for the members themselves first, to tell a box that is absent from one with fewer than
    // three numbers.
    if (!mesh->get<Value::Floats>("aabbCenter") || !mesh->get<Value::Floats>("aabbHalfExtents"))
        return std::unexpected(file_error("mesh without box"));
    const auto center = first_three(mesh->floats("aabbCenter"));
    const auto half_extents = first_three(mesh->floats("aabbHalfExtents"));
    if (!center || !half_extents) return std::unexpected(file_error("short vector"));
    summary.center = *center;
    summary.half_extents = *half_extents;

    const auto count = [](const Value& subpart, std::string_view member) {
        // Clamps before the cast, since a count of -1 would otherwise become 18446744073709551615.
        // A missing count adds nothing.
        return static_cast<std::uint64_t>(std::max<std::int64_t>(0, subpart.integer(member).value_or(0)));
    };
    if (const Value::Array* subparts = mesh->array("trianglesSubparts")) {
        summary.subparts = subparts->size();
        for (const Value& subpart : subparts->values()) {
            summary.triangles += count(subpart, "numTriangleShapes");
            summary.vertices += count(subpart, "numVertices");
        }
    }
    // Counts the material objects in the whole file, whether or not this mesh refers to them.
    summary.materials =
        static_cast<std::size_t>(std::ranges::count(pack.objects, "cHavokMeshMaterial", &Object::class_name));
    return summary;
}

read::Result<std::vector<RespotBox>> respot_boxes(std::span<const std::uint8_t> file) {
    const auto opened = open(file);
    if (!opened) return std::unexpected(opened.error());
    ObjectReader reader(*opened);
    std::vector<RespotBox> boxes;
    for (const Value& data : reader.user_datas("HavokRespotBoxExportUserData")) {
        auto pose = reader.body(data.pointer("rigidBody"));
        // Here a missing body fails the whole file, while powerplay_parts leaves the body of a
        // trigger or area empty.
        if (!pose) return std::unexpected(file_error("respot box without body"));
        boxes.push_back({std::move(*pose), is_true(data, "forceCrash")});
    }
    return reader.result(std::move(boxes));
}

read::Result<PowerplayParts> powerplay_parts(std::span<const std::uint8_t> file) {
    const auto opened = open(file);
    if (!opened) return std::unexpected(opened.error());
    // One reader serves all four classes, so a body shared by triggers and areas is decoded once,
    // and everything counts against one limit.
    ObjectReader reader(*opened);
    // Makes a string of its own, because the decoded values end with their loops while the parts
    // live on.
    const auto text = [](const Value& data, std::string_view member) { return std::string(data.text(member)); };

    PowerplayParts parts;
    for (const Value& data : reader.user_datas("HavokTriggerPhantomExportUserData")) {
        parts.triggers.push_back({.event_name = text(data, "eventName"),
                                  .triggered_by = text(data, "triggeredBy"),
                                  .triggered_by_delay = data.real("triggeredByDelay").value_or(0),
                                  .trigger = reader.body(data.pointer("trigger"))});
    }
    for (const Value& data : reader.user_datas("HavokAreaOfEffectExportUserData")) {
        parts.areas.push_back({.event_name = text(data, "eventName"),
                               .center_impulse = data.real("centerImpulse").value_or(0),
                               .boundary_impulse = data.real("boundaryImpulse").value_or(0),
                               .delay = data.real("delay").value_or(0),
                               .looped = data.flag("looped").value_or(false),
                               .duration = data.real("duration").value_or(0),
                               .area = reader.body(data.pointer("area"))});
    }
    for (const Value& data : reader.user_datas("HavokAnimatedSystemExportUserData")) {
        parts.systems.push_back({.file_name = text(data, "fileName"),
                                 .event_name = text(data, "eventName"),
                                 .id = static_cast<std::int32_t>(data.integer("id").value_or(0))});
    }
    const std::vector<Value> bodies = reader.user_datas("HavokAnimatedRigidBodyExportUserData");
    parts.animated_bodies = bodies.size();
    // A missing flag compares unequal to true, so such a body does not count as avoided.
    parts.avoided_by_ai = static_cast<std::size_t>(
        std::ranges::count_if(bodies, [](const Value& data) { return data.flag("AvoidedByAI") == true; }));
    return reader.result(std::move(parts));
}

read::Result<std::vector<PropGroup>> props(std::span<const std::uint8_t> file) {
    const auto opened = open(file);
    if (!opened) return std::unexpected(opened.error());
    ObjectReader reader(*opened);
    std::vector<PropGroup> groups;
    // Lists all single bodies before the compound ones. A group without bodyIds is kept, with 0
    // bodies.
    for (const bool compound : {false, true}) {
        const char* class_name = compound ? "CompoundBody_UD" : "SingleBody_UD";
        for (const Value& data : reader.user_datas(class_name)) {
            const Value::Array* bodies = data.array("bodyIds");
            groups.push_back({std::string(data.text("instanceName")), bodies ? bodies->size() : 0, compound});
        }
    }
    return reader.result(std::move(groups));
}

read::Result<PackSummary> summarize(std::span<const std::uint8_t> file) {
    // Does without open(), so a file that lacks reflection data can still be summarized.
    const auto pack = Packfile::parse(file);
    if (!pack) return std::unexpected(file_error("not a readable Havok packfile"));
    PackSummary summary;
    summary.contents_version = pack->contents_version;
    summary.user_tag = pack->user_tag;
    if (const Object* contents = pack->contents()) summary.contents_class = contents->class_name;
    for (const Object& object : pack->objects) {
        if (object.place.section == object_section) ++summary.class_counts[std::string(object.class_name)];
    }
    return summary;
}

}  // namespace qv_level::collision
