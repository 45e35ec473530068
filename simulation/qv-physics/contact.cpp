/*
 * Carries the contacts of a pair of bodies from one step to the next and describes them to
 * listeners. `update` matches fresh contacts to the stored points, refreshes those in place,
 * gathers the new ones, and thins the result to what the manifold can hold. Points are stored in
 * the bodies' frames, so `eval` can place them again after the bodies have moved, and `event_of`
 * builds its report on that. The mixing functions combine the surface values of two bodies into
 * one.
 */
#include "qv-physics/contact.hpp"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <limits>

#include "qv-base/fatal.hpp"
#include "qv-base/numbers.hpp"
#include "qv-physics/filter.hpp"

namespace qv_physics {

namespace {

constexpr float match_distance = 0.02f;  // m, on A's surface: a contact this close to an old point is that point

// How much a point can be spared: shallow ones that crowd another point come first.
float spareness(std::span<const ContactPoint> points, std::size_t index) {
    float nearest = std::numeric_limits<float>::infinity();
    for (std::size_t other = 0; other < points.size(); ++other) {
        if (other == index) continue;
        nearest = std::min(nearest, length_squared(points[index].local_a - points[other].local_a));
    }
    // The weight makes spread count more than depth: a neighbour 0.1 m away is worth 1 m of
    // separation. A point 0.03 deep with a neighbour at 0.02 m scores -0.07, one 0.01 deep with
    // its neighbour at 0.1 m scores -1.01, so the deeper but crowded one goes first.
    return points[index].separation - 100.0f * nearest;
}

// Needs at least one point; of equal scores the first wins.
std::size_t most_spare(std::span<const ContactPoint> points) {
    std::size_t most = 0;
    float highest = spareness(points, 0);
    for (std::size_t index = 1; index < points.size(); ++index) {
        const float score = spareness(points, index);
        if (score > highest) {
            highest = score;
            most = index;
        }
    }
    return most;
}

}  // namespace

void Manifold::update(std::span<const RawContact> contacts, const Tf& a, const Tf& b, float friction, float restitution,
                      ManifoldChanges& changes) {
    auto& [kept, removed] = changes;
    kept.clear();
    removed.clear();
    // A view of the stored points themselves: what is written through it below changes the
    // manifold at once.
    const std::span<ContactPoint> old = points();
    std::array<bool, max_points> matched{};

    // New points gather in `kept`; the old ones that live on are put before them afterwards.
    for (const RawContact& contact : contacts) {
        // The position lies midway, so each surface is half the separation away. At a separation
        // of -0.02, A's surface point lies 0.01 further along the normal than the middle, and B's
        // 0.01 before it.
        const V3 to_surface = contact.normal * contact.separation * 0.5f;
        const V3 local_a = a.apply_inv(contact.position - to_surface);
        const auto same = std::ranges::find_if(old, [&](const ContactPoint& point) {
            return length_squared(point.local_a - local_a) < match_distance * match_distance &&
                   point.key_a == contact.key_a && point.key_b == contact.key_b;
        });
        const bool is_old = same != old.end();
        // A second contact that falls on the same old point is dropped, not made into a new point.
        if (is_old && std::exchange(matched[static_cast<std::size_t>(same - old.begin())], true)) continue;

        ContactPoint& point = is_old ? *same : kept.emplace_back();
        point.local_a = local_a;
        point.local_b = b.apply_inv(contact.position + to_surface);
        point.local_normal = a.q.rotate_inverse(contact.normal);
        point.separation = contact.separation;
        // An old point has only its geometry renewed. Its id, impulse, friction and restitution
        // stay, and so do its flags.
        if (is_old) continue;
        point.id = next_id++;
        point.key_a = contact.key_a;
        point.key_b = contact.key_b;
        point.friction = friction;
        point.restitution = restitution;
    }

    std::size_t survivors = 0;
    for (std::size_t index = 0; index < old.size(); ++index) {
        if (matched[index]) {
            // Survivors go in front in their old order. If A, B and C were stored, B is not found
            // again and D is new, `kept` grows from D to A D to A C D, and B goes to `removed`.
            kept.insert(kept.begin() + static_cast<std::ptrdiff_t>(survivors++), old[index]);
        } else {
            removed.push_back(old[index]);
        }
    }
    // Scores are worked out afresh for each removal, because a point whose crowding neighbour has
    // gone is no longer crowded. Old points can be dropped here as well as new ones.
    while (kept.size() > max_points) {
        const auto spare = kept.begin() + static_cast<std::ptrdiff_t>(most_spare(kept));
        removed.push_back(*spare);
        kept.erase(spare);
    }
    // This must come after the old points have been read, since it overwrites them.
    std::ranges::copy(kept, points_.begin());
    count_ = kept.size();

    // Nobody was told of new points, and disabled ones are none of the listeners' business.
    std::erase_if(removed, [](const ContactPoint& point) { return point.is_new || point.disabled; });
}

WorldPoint Manifold::eval(const ContactPoint& point, const Tf& a, const Tf& b) {
    const V3 on_a = a.apply(point.local_a);
    const V3 on_b = b.apply(point.local_b);
    const V3 normal = a.q.rotate(point.local_normal);
    // The separation is measured from where the bodies stand now, not taken from the stored value.
    // The normal turns with A alone, and sliding at right angles to it leaves the separation
    // unchanged.
    return {.position = (on_a + on_b) * 0.5f, .normal = normal, .separation = dot(on_b - on_a, normal)};
}

namespace contact {

// The root of the product, rounded up to the next value of the table.
float mix_friction(float a, float b) {
    // The search needs the table in ascending order.
    const float* const value = std::lower_bound(std::begin(value_table), std::end(value_table), std::sqrt(a * b));
    // A root above the whole table gets its last value.
    return value == std::end(value_table) ? value[-1] : *value;
}

// The root of the product in steps of 1/128, kept in one byte: 2 and more wrap round.
float mix_restitution(float a, float b) {
    // For 0.4 and 0.9 the root is 0.6, or 76.8 steps, which rounds to 77 and gives about 0.602.
    const float steps = std::nearbyint(std::sqrt(a * b) * 128.0f);
    // A root of 2.5 makes 320 steps, of which the byte keeps 64: the result is 0.5.
    return static_cast<float>(qv_base::to_int<std::int32_t>(steps) & 0xff) / 128.0f;
}

// Mass scales, `disabled` and `touching` are left at their defaults; a caller that needs others
// sets them afterwards.
ContactEvent event_of(const ContactPoint& point, BodyId id_a, const Body& a, BodyId id_b, const Body& b) {
    const WorldPoint world = Manifold::eval(point, a.transform, b.transform);
    const std::uint32_t layer_a = layer_of(a.filter_info);
    const std::uint32_t layer_b = layer_of(b.filter_info);
    return {.mass_a = a.mass(),
            .mass_b = b.mass(),
            .body_a = id_a,
            .body_b = id_b,
            .user_a = a.user_word,
            .user_b = b.user_word,
            .layer_a = layer_a,
            .layer_b = layer_b,
            .position = world.position,
            .normal = world.normal,
            .separation = world.separation,
            .key_a = point.key_a,
            .key_b = point.key_b,
            .friction = point.friction,
            .restitution = point.restitution,
            .impulse = point.impulse,
            .motion_a = a.motion,
            .motion_b = b.motion,
            .pair_class = pair_class(layer_a, layer_b)};
}

}  // namespace contact

}  // namespace qv_physics
