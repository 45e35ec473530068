#include "make-demo-game/content/triangulation.hpp"

#include <algorithm>
#include <cmath>
#include <set>

namespace demo {

namespace {

struct Place {
    double x, z;
};

// Above 0 when a, b and c face up.
double doubled_area(const Place& a, const Place& b, const Place& c) {
    return (b.z - a.z) * (c.x - a.x) - (b.x - a.x) * (c.z - a.z);
}

// A triangle with the circle through its corners.
struct Candidate {
    Triangle corners;
    Place middle;
    double squared_radius;

    bool encloses(const Place& place) const {
        const double x = place.x - middle.x, z = place.z - middle.z;
        return x * x + z * z < squared_radius;
    }
};

Candidate with_circle(const Triangle& corners, const std::vector<Place>& places) {
    const Place &a = places[corners[0]], &b = places[corners[1]], &c = places[corners[2]];
    const double bx = b.x - a.x, bz = b.z - a.z, cx = c.x - a.x, cz = c.z - a.z;
    const double b_square = bx * bx + bz * bz, c_square = cx * cx + cz * cz;
    const double scale = 2 * (bx * cz - bz * cx);
    const double x = (cz * b_square - bz * c_square) / scale, z = (bx * c_square - cx * b_square) / scale;
    return {corners, {a.x + x, a.z + z}, x * x + z * z};
}

// Four points on one circle could be joined in two ways. Moved by some hundredths of a millimetre, they never are.
double nudge(std::uint32_t number) {
    return static_cast<double>((number * 2654435761u) >> 16) * 1e-9;
}

}  // namespace

// Bowyer's and Watson's way: each new point takes the place of all triangles whose circles it lies in.
std::vector<Triangle> triangulate(const std::vector<Point>& points) {
    std::vector<Place> places;
    for (const auto& [x, y, z] : points) {
        const auto number = static_cast<std::uint32_t>(places.size());
        places.push_back({x + nudge(2 * number), z + nudge(2 * number + 1)});
    }
    const auto count = static_cast<std::uint32_t>(places.size());
    constexpr double far = 1e6;
    places.insert(places.end(), {{-far, -far}, {0, far}, {far, -far}});
    std::vector<Candidate> triangles = {with_circle({count, count + 1, count + 2}, places)};

    for (std::uint32_t number = 0; number < count; ++number) {
        std::set<std::array<std::uint32_t, 2>> rim;  // the edges of what is taken away, unless two share them
        std::erase_if(triangles, [&](const Candidate& triangle) {
            if (!triangle.encloses(places[number])) return false;
            for (std::size_t i = 0; i < 3; ++i) {
                const std::uint32_t from = triangle.corners[i], to = triangle.corners[(i + 1) % 3];
                if (rim.erase({to, from}) == 0) rim.insert({from, to});
            }
            return true;
        });
        for (const auto& [from, to] : rim) triangles.push_back(with_circle({from, to, number}, places));
    }

    constexpr double smallest = 0.01;  // m²; along the outer edge there are some without any area
    std::vector<Triangle> result;
    for (const auto& [corners, middle, squared_radius] : triangles) {
        if (std::ranges::max(corners) >= count) continue;
        if (doubled_area(places[corners[0]], places[corners[1]], places[corners[2]]) > 2 * smallest)
            result.push_back(corners);
    }
    return result;
}

}  // namespace demo
