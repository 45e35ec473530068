#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <utility>
#include <vector>

#include "qv-physics/body.hpp"
#include "qv-physics/layers.hpp"
#include "qv-physics/math.hpp"
#include "qv-physics/roomy.hpp"

namespace qv_physics {

// One touching pair of features, as the narrow phase finds it in this step. World space.
struct RawContact {
    V3 position;                         // midway between the two surfaces
    V3 normal;                           // unit, from body A towards body B
    float separation = 0;                // along the normal, negative when they overlap
    std::uint32_t key_a = 0, key_b = 0;  // triangle or compound child that touches
};

// A contact that lives on from step to step, kept in the bodies' own frames.
struct ContactPoint {
    std::uint32_t id = 0;
    V3 local_a, local_b;  // the surface points, each in its body's frame
    V3 local_normal;      // in A's frame
    float separation = 0;
    std::uint32_t key_a = 0, key_b = 0;
    float friction = 0, restitution = 0;
    float impulse = 0;  // along the normal, of the last solve: the next one starts from it
    bool disabled = false;
    bool is_new = true;  // not yet reported
};

struct WorldPoint {
    V3 position, normal;
    float separation = 0;
};

struct MassScales {
    float a = 1, b = 1;
};

// The working lists of Manifold::update, kept by the caller so that an update allocates nothing.
struct ManifoldChanges {
    std::vector<ContactPoint> kept = roomy<ContactPoint>(64);
    std::vector<ContactPoint> removed =
        roomy<ContactPoint>(64);  // after an update: the points whose end listeners must hear of
};

// The contact state of one pair of bodies: at most four points, none while the two do not touch.
class Manifold {
public:
    static constexpr std::size_t max_points = 4;

    MassScales mass_scales;  // a listener may change them
    V3 friction_impulse;     // first tangent, second tangent, twist: the next solve starts from it
    std::uint32_t next_id = 0;

    std::span<ContactPoint> points() { return {points_.data(), count_}; }
    std::span<const ContactPoint> points() const { return {points_.data(), count_}; }

    // Merges this step's contacts: a point that is found again keeps its identity and its impulse, one that is not
    // goes. Points created now get the given friction and restitution.
    void update(std::span<const RawContact> contacts, const Tf& a, const Tf& b, float friction, float restitution,
                ManifoldChanges& changes);

    static WorldPoint eval(const ContactPoint& point, const Tf& a, const Tf& b);

private:
    std::array<ContactPoint, max_points> points_;
    std::size_t count_ = 0;
};

// What a listener is told of a contact point. World space.
struct ContactEvent {
    float mass_a = 0, mass_b = 0;    // kg, 0 for what cannot be pushed
    float scale_a = 1, scale_b = 1;  // contact_added may change them: how much each side's mass counts
    BodyId body_a = 0, body_b = 0;
    std::uint32_t user_a = 0, user_b = 0;
    std::uint32_t layer_a = 0, layer_b = 0;
    V3 position, normal;
    float separation = 0;
    std::uint32_t key_a = 0, key_b = 0;
    float friction = 0, restitution = 0;  // contact_added may change them
    float impulse = 0;
    MotionType motion_a = MotionType::Fixed, motion_b = MotionType::Fixed;
    PairClass pair_class{};
    bool disabled = false;  // contact_added may set it: the point then does nothing

    // Everywhere the two bodies touch now. Only contact_added is told, and only for as long as it runs.
    std::span<const WorldPoint> touching = {};
};

// Called from inside World::step. It may ask the world, but a listener that changes it ends the program.
class ContactListener {
public:
    virtual ~ContactListener() = default;
    virtual void contact_added(ContactEvent& event) = 0;
    virtual void contact_confirmed(const ContactEvent&) {}  // a solved point that carries a load
    virtual void contact_removed(const ContactEvent&) {}
};

// Passes everything on to several listeners, in the order in which they came. What one of them changes about a contact
// the next ones see.
class ContactListeners final : public ContactListener {
public:
    void add(std::unique_ptr<ContactListener> listener) { listeners_.push_back(std::move(listener)); }
    bool empty() const { return listeners_.empty(); }

    void contact_added(ContactEvent& event) override {
        for (const auto& listener : listeners_) listener->contact_added(event);
    }
    void contact_confirmed(const ContactEvent& event) override {
        for (const auto& listener : listeners_) listener->contact_confirmed(event);
    }
    void contact_removed(const ContactEvent& event) override {
        for (const auto& listener : listeners_) listener->contact_removed(event);
    }

private:
    std::vector<std::unique_ptr<ContactListener>> listeners_;
};

namespace contact {

float mix_friction(float a, float b);
float mix_restitution(float a, float b);

// 256 ascending values that a byte can name.
extern const float value_table[256];

ContactEvent event_of(const ContactPoint& point, BodyId id_a, const Body& a, BodyId id_b, const Body& b);

}  // namespace contact

}  // namespace qv_physics
