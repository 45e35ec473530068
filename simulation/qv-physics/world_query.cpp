// What a world answers between its steps: rays and phantoms.
#include <algorithm>

#include "qv-base/fatal.hpp"
#include "qv-physics/ray_shape.hpp"
#include "qv-physics/world.hpp"

namespace qv_physics {

struct World::Ray {
    V3 start;
    // Not of unit length, so that a fraction of 1 is the end: from x = 2 to x = 10 it is 8, and a
    // hit at 0.25 lies at x = 4.
    V3 direction;  // to the end
    Aabb box;      // around the whole segment
    std::uint32_t filter_info = 0;
    std::optional<BodyId> skip;

    Ray(const V3& from, const V3& to, std::uint32_t word, std::optional<BodyId> skipped)
        : start(from), direction(to - from), box{min(from, to), max(from, to)}, filter_info(word), skip(skipped) {}
};

// Goes through the ids in rising order, so of bodies hit at the same fraction the lowest id wins.
// Empty when nothing is hit.
std::optional<RayHit> World::cast_ray(const V3& start, const V3& end, std::uint32_t filter_info,
                                      std::optional<BodyId> skip) const {
    const Ray ray(start, end, filter_info, skip);
    std::optional<RayHit> nearest;
    for (BodyId id = 0; id < bodies_.size(); ++id) try_ray(ray, id, nearest);
    return nearest;
}

// Here the order of the list decides between equals. Ids past the last body are passed over, and
// one that is listed twice changes nothing.
std::optional<RayHit> World::cast_ray_among(std::span<const BodyId> among, const V3& start, const V3& end,
                                            std::uint32_t filter_info, std::optional<BodyId> skip) const {
    const Ray ray(start, end, filter_info, skip);
    std::optional<RayHit> nearest;
    for (const BodyId id : among) {
        if (id < bodies_.size()) try_ray(ray, id, nearest);
    }
    return nearest;
}

// Looks whether the ray meets the body before `nearest`, the first of equals.
void World::try_ray(const Ray& ray, BodyId id, std::optional<RayHit>& nearest) const {
    // The cheapest test comes first, as this runs for each body of a cast. The id is not checked
    // here: callers keep it below the number of bodies.
    if (!boxes_[id].overlaps(ray.box)) return;
    if (!present_[id] || id == ray.skip) return;
    const Body& body = bodies_[id];
    if (!filter_.is_collision_enabled(ray.filter_info, body.filter_info)) return;
    // The box around a slanting ray is far wider than the ray: from (0, 0) to (10, 10) it also
    // covers (9, 1). This tests the line itself before the costlier shape.
    if (!boxes_[id].ray(ray.start, ray.direction, 1)) return;

    const Tf& placement = body.transform;
    // The ray goes into the body's space. Its direction is turned but not scaled, so the fraction
    // found there also holds in the world.
    const auto hit = ray_shape(body.shape, placement.apply_inv(ray.start), placement.q.rotate_inverse(ray.direction), 1,
                               {filter_, ray.filter_info, body.filter_info});
    if (!hit || (nearest && hit->fraction >= nearest->fraction)) return;

    nearest = RayHit{
        .body = id,
        .fraction = hit->fraction,
        .normal = placement.q.rotate(hit->normal),
        .point = ray.start + hit->fraction * ray.direction,
        .key = hit->key,
    };
}

PhantomId World::add_phantom(const Aabb& box, std::uint32_t filter_info, std::unique_ptr<PhantomListener> listener) {
    expect_no_telling();
    // This may move the phantoms in memory, so it must not happen while update_phantoms() walks
    // them and calls listeners. The new one has nothing inside until the next update.
    phantoms_.push_back({.box = box, .filter_info = filter_info, .listener = std::move(listener)});
    return static_cast<PhantomId>(phantoms_.size() - 1);
}

void World::set_phantom_aabb(PhantomId id, const Aabb& box) {
    expect_no_telling();
    qv_base::at(phantoms_, id, "phantom").box = box;
}

// A view of the phantom's own list, in rising order and without refused bodies. It answers for the
// last update, even if the box was set since.
std::span<const BodyId> World::phantom_overlaps(PhantomId id) const {
    return qv_base::at(phantoms_, id, "phantom").inside;
}

void World::update_phantoms() {
    expect_no_telling();
    // The binary search needs sorted lists: find_overlaps() collects by rising id, and new ids are
    // inserted in their place.
    const auto contains = [](const std::vector<BodyId>& ids, BodyId id) { return std::ranges::binary_search(ids, id); };
    for (Phantom& phantom : phantoms_) {
        find_overlaps(phantom, overlaps_);

        const auto has_left = [&](BodyId id) { return !contains(overlaps_, id); };
        if (phantom.listener) {
            for (const BodyId id : phantom.inside) {
                if (has_left(id)) tell([&] { phantom.listener->collidable_removed(id); });
            }
        }
        std::erase_if(phantom.inside, has_left);
        // A refused body leaves without a call, and being forgotten here it is offered again when
        // it comes back.
        std::erase_if(phantom.refused, has_left);

        for (const BodyId id : overlaps_) {
            if (contains(phantom.inside, id) || contains(phantom.refused, id)) continue;
            // Stays true without a listener, so such a phantom takes in everything that its filter
            // lets through.
            bool accept = true;
            if (phantom.listener) tell([&] { phantom.listener->collidable_added(id, accept); });
            std::vector<BodyId>& ids = accept ? phantom.inside : phantom.refused;
            ids.insert(std::ranges::lower_bound(ids, id), id);
        }
    }
}

void World::find_overlaps(const Phantom& phantom, std::vector<BodyId>& found) const {
    found.clear();
    for (BodyId id = 0; id < boxes_.size(); ++id) {
        if (boxes_[id].overlaps(phantom.box) && present_[id] &&
            filter_.is_collision_enabled(phantom.filter_info, bodies_[id].filter_info)) {
            found.push_back(id);
        }
    }
}

}  // namespace qv_physics
