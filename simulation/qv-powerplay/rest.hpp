#pragma once

#include <functional>
#include <map>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "qv-powerplay/bodies.hpp"

namespace qv_powerplay {

// A model that stands in the level for a power play.
struct RestPiece {
    std::string model;       // its path
    std::size_t system = 0;  // the library's: what animates it
    Pose pose;               // the start of the animation
    Affine transform;
};

// What power plays leave in a level: the things that they move, as they stand when nothing happens. Some of them carry
// the road.
class Rest {
public:
    // Chooses power plays by their index in the library.
    using Selection = std::function<bool(std::size_t)>;

    static Rest pieces_of(const Library& library, const Selection& selection);
    static Rest bind(World& world, const Library& library, const Selection& selection);  // with their bodies

    // Puts the bodies of all pieces into the world, where they never move. Once.
    void add_bodies(World& world, const Library& library);

    // Takes those bodies away again that lie under one of the points, with their upper side at most `tolerance` (m)
    // higher or lower. Returns their names.
    std::vector<std::string> keep_carrying(World& world, std::span<const V3> points, float tolerance);

    // Removes a model with its bodies: its power play moves it now.
    void release(World& world, std::string_view model);

    void clear(World& world);  // removes everything

    const std::vector<RestPiece>& pieces() const { return pieces_; }
    std::size_t body_count() const { return bodies_.size(); }

private:
    struct RestBody {
        std::string model;
        std::string name;  // for people
    };

    void walk(const Library& library, std::size_t timeline, const Affine& transform, std::set<std::size_t>& visited,
              int depth, int& left);

    std::vector<RestPiece> pieces_;
    std::map<BodyId, RestBody> bodies_;
};

}  // namespace qv_powerplay
