/*
 * Collects what the car's chassis touched as a list of events told from the car's side, whichever
 * body of the contact the car was. add drops contacts that do not count, unpacks the user words of
 * both bodies into Pieces and works out the layer and part that were touched. The questions on a
 * ContactEvent then need only its layer and its other piece. Events and touching_ pile up until
 * clear.
 */
#include "qv-vehicle/chassis_contact.hpp"

namespace qv_vehicle {

using enum qv_physics::PairClass;

namespace {

// Among pieces the kind of the meeting tells what was touched, whichever of the two the car is.
std::uint32_t touched_layer(qv_physics::PairClass pair, const Piece& car, std::uint32_t other) {
    if (pair == PropAndPiece) return layer::loose_prop;
    if (pair == PieceAndRemains) return layer::remains;
    // Against a wreck the layer becomes that of wrecks only if the car's own piece is live
    // wreckage; otherwise the other body keeps its own layer.
    return pair == PieceAndWreck && car.is_live(Piece::Type::Wreckage) ? layer::wreck : other;
}

int touched_part(qv_physics::PairClass pair, const Piece& other) {
    // A keyframed body names its part by any number above 0. Part 0 of an environment that has
    // parts gives 2, and whatever is left gives 3.
    constexpr int unknown = 3, none_of_them = 2;
    if (pair == VehicleAndKeyframed && other.part > 0) return other.part;
    return pair == VehicleAndEnvironment && other.has_parts && other.part == 0 ? none_of_them : unknown;
}

}  // namespace

// The type in the lowest byte, then the flags, then the part.
Piece Piece::from_word(std::uint32_t user_word) {
    // 0x20301 reads as type 1, live, with parts, part 2.
    return {.type = static_cast<Type>(user_word & 0xFF),
            .live = (user_word & 0x100) != 0,
            .has_parts = (user_word & 0x200) != 0,
            .part = static_cast<std::uint8_t>(user_word >> 16)};
}

// Packs the same bits that from_word reads, so the two must change together. Bits 10 to 15 and the
// top byte come out as 0.
std::uint32_t Piece::word() const {
    return static_cast<std::uint32_t>(type) | (live ? 0x100u : 0u) | (has_parts ? 0x200u : 0u) |
           static_cast<std::uint32_t>(part) << 16;
}

void ChassisContacts::add(const qv_physics::ContactEvent& contact, qv_physics::BodyId car,
                          const ContactVelocities& velocities, float friction) {
    // Without an impulse a contact still counts if the bodies touch or overlap; across a gap it
    // does not.
    if (contact.disabled || (contact.impulse <= 0 && contact.separation > 0)) return;
    // The car has to be one of the two bodies, as it is taken for body_b whenever it is not
    // body_a.
    const bool car_is_a = contact.body_a == car;

    const qv_physics::PairClass pair = contact.pair_class;
    // Loose props, remains and wrecks make an event but do not count as touching.
    touching_ |= pair == Vehicles || pair == VehicleAndEnvironment || pair == VehicleAndKeyframed;

    const Piece own = Piece::from_word(car_is_a ? contact.user_a : contact.user_b);
    const Piece other = Piece::from_word(car_is_a ? contact.user_b : contact.user_a);
    // A mass of 0 means that the other body does not give way. The normal is turned over when the
    // car is body_a, so that it has the same sense from the car in all events.
    events.push_back({.layer = touched_layer(pair, own, car_is_a ? contact.layer_b : contact.layer_a),
                      .gives_way = (car_is_a ? contact.mass_b : contact.mass_a) > 0,
                      .position = contact.position,
                      .normal = car_is_a ? -contact.normal : contact.normal,
                      .velocities = velocities,
                      .friction = friction,
                      .part = touched_part(pair, other),
                      .car = own,
                      .other = other});
}

bool ContactEvent::is_vehicle() const {
    return layer == layer::car || layer == layer::traffic || layer == layer::truck || layer == layer::other_car;
}

bool ContactEvent::is_hazard() const {
    return layer == layer::loose_prop &&
           (other.is_live(Piece::Type::Hazard) || other.is_live(Piece::Type::OtherHazard));
}

// A barrier that says nothing of itself is one.
bool ContactEvent::is_barrier() const {
    // A live barrier counts on whatever layer it lies; a plain piece needs the barrier layer, but
    // need not be live.
    return other.is_live(Piece::Type::Barrier) || (layer == layer::barrier && other.type == Piece::Type::Plain);
}

void ChassisContacts::clear() {
    events.clear();
    // Has to go along with the events, because add can only set it and never takes it back.
    touching_ = false;
}

}  // namespace qv_vehicle
