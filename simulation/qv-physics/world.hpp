#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "qv-physics/body.hpp"
#include "qv-physics/broadphase.hpp"
#include "qv-physics/constraint.hpp"
#include "qv-physics/contact.hpp"
#include "qv-physics/filter.hpp"
#include "qv-physics/islands.hpp"
#include "qv-physics/math.hpp"
#include "qv-physics/roomy.hpp"
#include "qv-physics/solver.hpp"

namespace qv_physics {

// What happens to a body that leaves the playable space.
enum class BorderMode : std::uint8_t { Freeze, Remove, Ignore };

// The defaults are the game's own.
struct WorldSettings {
    std::optional<float> sleep_time;             // s below rest_speed before a group sleeps; none: nothing sleeps
    std::optional<float> restitution_threshold;  // m/s; none: twice the speed that gravity adds in a step
    V3 gravity{0, -16, 0};                       // m/s2
    float erp = 0.9f;                            // share of a penetration removed per step
    float relaxation = 1.1f;
    std::uint32_t iterations = 8;
    float margin = 0.05f;  // m: contacts are seen this far ahead
    float border = 3500;   // m from the origin, on any axis
    float rest_speed = 0.1f;
    float max_push_speed = 5;  // m/s at which penetrating bodies part at most
    bool sleeping = true;
    bool continuous = true;
    bool classic_integration = false;
    bool island_pipeline = false;
    BorderMode border_mode = BorderMode::Freeze;
    std::uint8_t solver_mode = 2;  // of the island pipeline
};

struct RayHit {
    BodyId body = 0;
    float fraction = 0;  // 0 at the start of the segment, 1 at its end
    V3 normal;           // unit, world space
    V3 point;
    std::uint32_t key = 0;  // the triangle of a mesh, else 0
};

// Decides which bodies count as inside a phantom, and hears of those that leave. Like all listeners it may ask the
// world but not change it.
class PhantomListener {
public:
    virtual ~PhantomListener() = default;
    virtual void collidable_added(BodyId body, bool& accept) = 0;
    virtual void collidable_removed(BodyId) {}
};

// Keeps one body from ever counting.
class RejectBody final : public PhantomListener {
public:
    explicit RejectBody(BodyId body) : body_(body) {}
    void collidable_added(BodyId body, bool& accept) override { accept = accept && body != body_; }

private:
    BodyId body_;
};

using PhantomId = std::uint32_t;

// The rigid bodies of a race, stepped 60 times a second. An id that the world never gave out is a broken invariant, and
// so is a listener that changes the world while it is told of something: both end the program.
class World {
public:
    static constexpr float dt = 1.0f / 60.0f;

    World() : World(WorldSettings{}, CollisionFilter::shipped()) {}  // the game's world
    World(const WorldSettings& settings, const CollisionFilter& filter);

    BodyId add_body(BodyDesc desc);
    void remove_body(BodyId id);  // the record stays readable, and the id is not used again
    const Body& body(BodyId id) const;
    Body& body_mut(BodyId id);  // wakes nothing; only set_transform may move the body
    bool is_present(BodyId id) const;
    std::size_t body_count() const { return bodies_.size(); }
    const Aabb& aabb_of(BodyId id) const;  // world space, without the margin

    // These wake the body and what rests on it.
    void set_velocity(BodyId id, const V3& linear, const V3& angular);
    void set_transform(BodyId id, const Tf& transform);
    void apply_force(BodyId id, const V3& force);
    void apply_impulse(BodyId id, const V3& impulse, const V3& point);
    void set_filter_info(BodyId id, std::uint32_t filter_info);
    void activate(BodyId id);

    // With a value, the body falls with that acceleration (m/s2) in place of the world's gravity.
    void set_undo_gravity(BodyId id, std::optional<float> acceleration);

    std::uint32_t add_constraint(BodyId a, BodyId b, Constraint constraint);
    void remove_constraint(std::uint32_t index);

    void add_listener(std::unique_ptr<ContactListener> listener);  // for as long as the world lives
    const Manifold* manifold(BodyId a, BodyId b) const;            // null when the pair does not touch; else its first

    // What the body touched in the last step: the contacts that do something, then what it ran into on its way. They
    // are told as they were when the bodies pushed each other, at the place on the body where it is now.
    void contacts_of(BodyId id, std::vector<ContactEvent>& found) const;

    // What fast bodies ran into on their way through the last step, in the order in which it was found.
    struct ToiEvent {
        BodyId body = 0, other = 0;
        float time = 0;  // share of the step
        V3 normal;       // unit, towards the other body
    };
    std::span<const ToiEvent> toi_events() const { return toi_events_; }

    void step();
    std::uint64_t steps() const { return steps_; }
    const WorldSettings& settings() const { return settings_; }
    const CollisionFilter& filter() const { return filter_; }

    // The nearest body between two points that the filter word admits.
    std::optional<RayHit> cast_ray(const V3& start, const V3& end, std::uint32_t filter_info,
                                   std::optional<BodyId> skip = {}) const;
    std::optional<RayHit> cast_ray_among(std::span<const BodyId> among, const V3& start, const V3& end,
                                         std::uint32_t filter_info, std::optional<BodyId> skip = {}) const;

    // A phantom is a box that knows, after each step, which bodies overlap it.
    PhantomId add_phantom(const Aabb& box, std::uint32_t filter_info, std::unique_ptr<PhantomListener> listener = {});
    void set_phantom_aabb(PhantomId id, const Aabb& box);
    std::span<const BodyId> phantom_overlaps(PhantomId id) const;  // ascending ids
    void update_phantoms();

private:
    struct Joint {
        Constraint constraint;
        BodyId a = 0, b = 0;
        bool removed = false;
    };

    struct Phantom {
        Aabb box;
        std::uint32_t filter_info = 0;
        std::unique_ptr<PhantomListener> listener;
        std::vector<BodyId> inside = roomy<BodyId>(64);  // ascending
        std::vector<BodyId> refused =
            roomy<BodyId>(64);  // ascending: overlap it too, but the listener did not want them
    };

    struct Ray;
    void try_ray(const Ray& ray, BodyId id, std::optional<RayHit>& nearest) const;
    void find_overlaps(const Phantom& phantom, std::vector<BodyId>& found) const;

    // The manifolds of a pair, by their places in manifolds_: one for each direction in which the two face each other.
    // What slides along a floor into a wall of the same mesh is held by both, and with one plane of friction for the
    // two it would climb the wall.
    struct Sides {
        static constexpr std::size_t most = 3;  // a floor and the walls of a corner

        std::array<std::uint32_t, most> places{};
        std::size_t count = 1;  // the first is always there, if need be without points

        auto begin() const { return places.begin(); }
        auto end() const { return places.begin() + count; }
    };

    // Two bodies whose boxes overlap and that may collide.
    struct Pair {
        BodyPair bodies;
        Sides sides = {};

        // Where the two were when their contacts were found. While neither has moved since, there is no need to look
        // again: most of a race's props just lie there.
        bool is_settled = false;
        Tf seen_a = {}, seen_b = {};
    };

    // A manifold that takes part in the solve, with the places of its rows: three of friction, one per enabled point.
    struct Touching {
        BodyPair bodies;
        std::uint32_t manifold = 0;
        std::uint32_t friction_row = 0;
        std::uint32_t normal_row = 0;
        std::uint32_t normal_count = 0;
    };

    struct Impact;

    // Working memory of a step, kept so that a step allocates nothing.
    struct Scratch {
        std::vector<BodyPair> changed_pairs = roomy<BodyPair>(64);
        std::vector<Pair> opened_pairs = roomy<Pair>(64);
        std::vector<RawContact> contacts = roomy<RawContact>(64);
        std::vector<WorldPoint> known = roomy<WorldPoint>(64);  // the pair's contact points of the step before
        std::vector<RawContact> side = roomy<RawContact>(64);   // the contacts of one manifold
        ManifoldChanges changes;
        std::vector<BodyId> waking;
        std::vector<Touching> touching = roomy<Touching>(64);
        std::vector<SolverRow> rows = roomy<SolverRow>(256);
        solver::Scratch solver;
        std::vector<Tf> starts;  // by id: where the bodies were before any of them moved
        std::vector<BodyId> in_the_way = roomy<BodyId>(64);
        std::vector<std::uint8_t> restless;  // by id: may not sleep, or touches one that may not
    };

    // The parts of step(), in their order.
    void apply_forces();
    void update_broadphase();
    void sync_pairs();  // also after a body or its filter word has changed between steps
    void narrow_phase();
    void build_rows();
    void build_joint_rows();
    void find_touching();
    void store_impulses();
    void confirm_contacts();
    void integrate();
    void border();
    void deactivate();

    // The other pipeline.
    void step_islands();
    void solve_islands();
    bool is_classic() const { return settings_.classic_integration || settings_.island_pipeline; }

    // Tells a listener something.
    template <typename Tell>
    void tell(Tell&& tell_it);
    void expect_no_telling() const;

    bool may_collide(const BodyPair& bodies) const;
    bool has_moved(const Pair& pair) const;
    void close_pair(Pair& pair);
    void merge_in(std::vector<Pair>& opened);
    std::uint32_t take_manifold();
    void release_manifold(std::uint32_t place);
    void find_contacts(const Pair& pair);
    void take_side(Pair& pair, std::size_t side);
    bool update_side(const BodyPair& bodies, Manifold& manifold);
    void report_contacts(const BodyPair& bodies, Manifold& manifold);
    ContactEvent event_of(const ContactPoint& point, const BodyPair& bodies) const;
    float bounce_speed() const;
    float stop_at_impacts(BodyId id);
    std::optional<Impact> first_impact(BodyId id, float time);
    void bounce(Body& body, const Impact& impact);

    WorldSettings settings_;
    CollisionFilter filter_;
    std::vector<Body> bodies_;  // by id
    std::vector<std::uint8_t> present_;
    std::vector<Aabb> boxes_;  // by id: the world boxes, renewed with the transforms
    Broadphase broadphase_;
    std::vector<Joint> joints_;
    std::vector<Phantom> phantoms_;
    std::vector<BodyId> overlaps_ = roomy<BodyId>(64);  // of the phantom that is being updated
    ContactListeners listeners_;
    std::uint64_t steps_ = 0;
    bool is_telling_ = false;  // a listener is being told something at this moment

    std::vector<Pair> pairs_ = roomy<Pair>(64);                              // in order; never two fixed bodies
    std::vector<Manifold> manifolds_ = roomy<Manifold>(64);                  // of the sides of pairs_, in any order
    std::vector<std::uint32_t> free_manifolds_ = roomy<std::uint32_t>(256);  // places in manifolds_ that no pair uses
    std::vector<ToiEvent> toi_events_ = roomy<ToiEvent>(64);
    std::vector<BodyId> changed_bodies_;  // whose filter word or motion type may have changed since sync_pairs
    Scratch scratch_;
    Islands islands_;
};

template <typename Tell>
void World::tell(Tell&& tell_it) {
    struct Telling {
        bool& flag;
        explicit Telling(bool& is_telling) : flag(is_telling) { flag = true; }
        ~Telling() { flag = false; }
    } telling(is_telling_);
    tell_it();
}

}  // namespace qv_physics
