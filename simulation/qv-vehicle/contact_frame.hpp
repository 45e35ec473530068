#pragma once

#include "qv-vehicle/interface.hpp"

// How a car feels a contact of its hull.
namespace qv_vehicle::contact_frame {

// What of `v` lies across the unit axis, at length 1; the zero vector when nothing does.
V3 reject_unit(const V3& axis, const V3& v);

// A normal that leans less than `limit` along the unit axis counts as lying across it. Others stay as they are.
V3 flatten(const V3& normal, const V3& axis, float limit);

// From the centre of mass, along the car's axes.
V3 locate(const V3& point, const RigidBodyView& body);

}  // namespace qv_vehicle::contact_frame
