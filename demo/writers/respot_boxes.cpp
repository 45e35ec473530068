/*
 * Writes a Havok pack in which each respot box is a fixed body, followed by an object that refers
 * to it and holds its crash flag.
 */
#include "writers/respot_boxes.hpp"

#include "writers/havok_box.hpp"

namespace demo {

Bytes respot_boxes(const std::vector<RespotBox>& boxes) {
    Havok pack(havok_physics_classes());
    for (const RespotBox& box : boxes) {
        const HavokObject body = add_fixed_box(pack, box.name, box.center, box.half_extents);
        pack.add("HavokRespotBoxExportUserData", {{"rigidBody", body}, {"forceCrash", box.force_crash}});
    }
    return pack.write();
}

}  // namespace demo
