/*
 * Builds the table of classes from which the packfile writer takes member names, types, parents
 * and enumerations. Small helpers make the members that refer to other classes, and one function
 * for each field of use appends its classes to a shared list. Classes refer to each other by name
 * only, so a name must be spelled the same wherever it appears. havok_physics_classes calls these
 * functions in turn and finally lengthens the rigid body if asked to.
 */
#include "writers/havok_classes.hpp"

#include <algorithm>
#include <string_view>

namespace demo {
namespace {

using enum HavokType;

// The value is an object added to the pack. The writer does not compare its class with the one
// named here, so a pointer to "hkpShape" takes a box as well.
HavokMember pointer_to(std::string name, std::string class_name) {
    return {std::move(name), pointer, structure, std::move(class_name)};
}

// The subtype is what the array holds, so its value is a list of objects, each getting a fixup of
// its own.
HavokMember pointers_to(std::string name, std::string class_name) {
    return {std::move(name), array, pointer, std::move(class_name)};
}

// The structure's bytes lie within the object that has the member, and its value is a Struct. A
// class must therefore not contain itself this way, only through a pointer.
HavokMember inside(std::string name, std::string class_name) {
    return {std::move(name), structure, none, std::move(class_name)};
}

// A class name is needed only when the elements are structures. Elements made of numbers can be
// given in one flat list.
HavokMember array_of(std::string name, HavokType element, std::string class_name = {}) {
    return {std::move(name), array, element, std::move(class_name)};
}

// A class that names a parent takes over its members: "userData" can be set on a "hkpBoxShape",
// and "scaling" on a "hkpStorageExtendedMeshShape", whose parent is itself derived from
// "hkpShape".
void add_shapes(std::vector<HavokClass>& classes) {
    const std::vector<HavokClass> shapes = {
        {"hkpShape", "", {{"userData", unsigned_long}}},
        {"hkpBoxShape", "hkpShape", {{"halfExtents", vector4}}},
        {"hkpCylinderShape", "hkpShape", {{"cylRadius", real}, {"vertexA", vector4}, {"vertexB", vector4}}},
        // Four points at a time: all their x, all their y, all their z.
        {"hkpFourPoints", "", {{"x", vector4}, {"y", vector4}, {"z", vector4}}},
        {"hkpConvexVerticesShape",
         "hkpShape",
         {array_of("rotatedVertices", structure, "hkpFourPoints"), {"numVertices", int32}}},
        // A simple shape around a detailed one.
        {"hkpBvShape",
         "hkpShape",
         {pointer_to("boundingVolumeShape", "hkpShape"), pointer_to("childShape", "hkpShape")}},
        {"hkpSingleShapeContainer", "", {pointer_to("childShape", "hkpShape")}},
        {"hkpMoppBvTreeShape", "hkpShape", {inside("child", "hkpSingleShapeContainer")}},
        {"hkpTrianglesSubpart",
         "",
         {{"numTriangleShapes", int32},
          {"numVertices", int32},
          {"flipAlternateTriangles", int32},
          {"triangleOffset", int32}}},
        {"hkpExtendedMeshShape",
         "hkpShape",
         {{"scaling", vector4},
          {"aabbHalfExtents", vector4},
          {"aabbCenter", vector4},
          array_of("trianglesSubparts", structure, "hkpTrianglesSubpart")}},
        // An extended mesh that carries its triangles itself, in groups of four indices of which the last is unused.
        {"hkpStorageExtendedMeshShapeMeshSubpartStorage",
         "",
         {array_of("vertices", vector4), array_of("indices16", uint16), array_of("indices32", uint32)}},
        {"hkpStorageExtendedMeshShape",
         "hkpExtendedMeshShape",
         {pointers_to("meshstorage", "hkpStorageExtendedMeshShapeMeshSubpartStorage")}},
    };
    classes.insert(classes.end(), shapes.begin(), shapes.end());
}

// The type of "hkpMotion" is an enumeration kept in one byte: it may be given by name,
// "MOTION_KEYFRAMED" being stored as 2, or as a number. Left out, it stays 0, which is none of the
// three items.
void add_bodies(std::vector<HavokClass>& classes) {
    const std::vector<HavokClass> bodies = {
        {"hkpCollidable", "", {pointer_to("shape", "hkpShape")}},
        {"hkpMaterial", "", {{"friction", real}, {"restitution", real}}},
        {"hkMotionState", "", {{"transform", transform}}},
        {"hkpMotion",
         "",
         {{"type", enumeration, uint8, "", "MotionType"},
          inside("motionState", "hkMotionState"),
          {"inertiaAndMassInv", vector4}},  // the inverse mass is the fourth value
         {{"MotionType", {{"MOTION_DYNAMIC", 1}, {"MOTION_KEYFRAMED", 2}, {"MOTION_FIXED", 3}}}}},
        {"hkpRigidBody",
         "",
         {{"name", text},
          inside("collidable", "hkpCollidable"),
          inside("material", "hkpMaterial"),
          inside("motion", "hkpMotion")}},
        {"hkpPhysicsSystem", "", {{"name", text}, pointers_to("rigidBodies", "hkpRigidBody")}},
    };
    classes.insert(classes.end(), bodies.begin(), bodies.end());
}

// Lists of objects, such as "bones", and lists of numbers, such as "parentIndices", are separate
// arrays. The writer does not compare their lengths, so whoever fills them must keep them in step.
// The bytes of "data" may be given as numbers from -128 to 255.
void add_animations(std::vector<HavokClass>& classes) {
    const std::vector<HavokClass> animations = {
        {"hkaBone", "", {{"name", text}}},
        {"hkaSkeleton",
         "",
         {{"name", text},
          array_of("parentIndices", int16),
          pointers_to("bones", "hkaBone"),
          array_of("referencePose", scaled_transform)}},
        {"hkaSkeletalAnimation", "", {{"duration", real}, {"numberOfTransformTracks", int32}}},
        {"hkaSplineSkeletalAnimation",
         "hkaSkeletalAnimation",
         {{"numFrames", int32},
          {"maxFramesPerBlock", int32},
          {"maskAndQuantizationSize", int32},
          {"blockDuration", real},
          {"frameDuration", real},
          array_of("blockOffsets", uint32),
          array_of("floatBlockOffsets", uint32),
          array_of("data", uint8)}},
        {"hkaAnimationBinding",
         "",
         {pointer_to("animation", "hkaSkeletalAnimation"), array_of("transformTrackToBoneIndices", int16)}},
        {"hkaAnimationContainer",
         "",
         {pointers_to("skeletons", "hkaSkeleton"), pointers_to("animations", "hkaSkeletalAnimation"),
          pointers_to("bindings", "hkaAnimationBinding")}},
    };
    classes.insert(classes.end(), animations.begin(), animations.end());
}

// The triangles of the level's mesh, as the level editor exports them: one object for each subpart.
void add_mesh_exports(std::vector<HavokClass>& classes) {
    // Member names are compared letter by letter, so the mixed capitals here, "SubpartIndex"
    // beside "rigidBody", have to be kept when values are set.
    classes.push_back({"cHavokMeshMaterial", "", {{"filterInfo", uint32}, {"type", uint32}}});
    classes.push_back({"HavokMaterialExport",
                       "",
                       {{"SubpartIndex", int32},
                        array_of("Vertices", vector4),
                        array_of("Indices", uint32),
                        pointer_to("MeshMaterial", "cHavokMeshMaterial"),
                        pointer_to("rigidBody", "hkpRigidBody")}});
}

void add_user_data(std::vector<HavokClass>& classes) {
    const std::vector<HavokClass> user_data = {
        {"HavokRespotBoxExportUserData", "", {pointer_to("rigidBody", "hkpRigidBody"), {"forceCrash", boolean}}},
        {"HavokTriggerPhantomExportUserData",
         "",
         {{"eventName", text},
          {"triggeredBy", text},
          {"triggeredByDelay", real},
          pointer_to("trigger", "hkpRigidBody")}},
        {"HavokAreaOfEffectExportUserData",
         "",
         {{"eventName", text},
          {"centerImpulse", real},
          {"boundaryImpulse", real},
          {"delay", real},
          {"looped", boolean},
          {"duration", real},
          pointer_to("area", "hkpRigidBody")}},
        {"HavokAnimatedSystemExportUserData",
         "",
         {{"fileName", text},
          {"eventName", text},
          {"id", int32},
          array_of("boneIndices", int32),
          pointer_to("animContainer", "hkaAnimationContainer")}},
        {"HavokAnimatedRigidBodyExportUserData",
         "",
         {pointer_to("rigidBody", "hkpRigidBody"),
          {"animationDataIndex", int32},
          {"powerplayIndex", int32},
          {"AvoidedByAI", boolean}}},
        {"SingleBody_UD", "", {{"instanceName", text}, array_of("bodyIds", int32)}},
        {"CompoundBody_UD", "", {{"instanceName", text}, array_of("bodyIds", int32)}},
    };
    // Each class is followed by a second one that holds a list of pointers to it. For
    // "SingleBody_UD" that is "SingleBody_UD Container", with a space in the name, so the 7
    // entries above give 14 classes.
    for (const HavokClass& data : user_data) {
        classes.push_back(data);
        classes.push_back({data.name + " Container", "", {pointers_to("userDatas", data.name)}});
    }
}

}  // namespace

// Returns a new table on each call, so lengthening the rigid body in one does not affect another.
// With more_of_bodies at 0 or below, the body keeps its four members.
std::vector<HavokClass> havok_physics_classes(int more_of_bodies) {
    std::vector<HavokClass> classes;
    add_shapes(classes);
    add_bodies(classes);
    add_animations(classes);
    add_mesh_exports(classes);
    add_user_data(classes);
    // Must come after add_bodies, which puts the class in the list; the result is used without a
    // test for that.
    const auto body = std::ranges::find(classes, "hkpRigidBody", &HavokClass::name);
    // With 3 the body gains "number0", "number1" and "number2" behind "motion". The other classes
    // only point to bodies and embed none, so their own members keep their places.
    for (int i = 0; i < more_of_bodies; ++i) body->members.push_back({"number" + std::to_string(i), HavokType::real});
    return classes;
}

}  // namespace demo
