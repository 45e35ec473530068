/*
 * Reads splines from text and gives the camera's pose at a place along them. A lookup first picks
 * a segment by the stated segment lengths, then measures the curve itself to find the parameter t,
 * and blends four neighbouring points there: catmull_rom for the position, squad for the
 * orientation. sample takes metres and walks in small steps, while sample_fraction takes a share
 * of the stated length and measures chords. Points are brought into the world before any blending,
 * so measured lengths are world lengths.
 */
#include "qv-camera/spline.hpp"

#include <array>
#include <optional>
#include <string>

#include "qv-base/numbers.hpp"

namespace qv_camera {

namespace spline {

V3 catmull_rom(std::span<const V3, 4> points, float t) {
    // The weights add up to 1. At t = 0 only the second point counts, at 1 only the third, and at
    // 0.5 they are -0.0625, 0.5625, 0.5625 and -0.0625. t is not limited here, and the sampling
    // below can go outside 0 to 1.
    const float t2 = t * t, t3 = t2 * t;
    return points[0] * (t2 - 0.5f * t3 - 0.5f * t) + points[1] * (1.5f * t3 - 2.5f * t2 + 1) +
           points[2] * (2 * t2 - 1.5f * t3 + 0.5f * t) + points[3] * (0.5f * t3 - 0.5f * t2);
}

namespace {

// Below this length an axis has no usable direction, and dividing by it would spoil the result.
constexpr float no_turn = 1e-9f;

Quat conjugate(const Quat& q) {
    return {-q.x, -q.y, -q.z, q.w};
}

// Half the turn that a quaternion stands for, as an axis of that length; and back.
V3 log(const Quat& q) {
    const V3 axis = {q.x, q.y, q.z};
    const float sine = length(axis);
    // A quarter turn has a sine and a w of 0.707 each, which gives an axis of length 0.785, half
    // of the turn in radians.
    return sine < no_turn ? V3{} : axis * (math::atan2_x(sine, q.w) / sine);
}
Quat exp(const V3& half_turn) {
    const float angle = length(half_turn);
    if (angle < no_turn) return {};
    const V3 axis = half_turn * (qv_math::sine(angle) / angle);
    return {axis.x, axis.y, axis.z, qv_math::cosine(angle)};
}

float dot(const Quat& a, const Quat& b) {
    return a.x * b.x + a.y * b.y + a.z * b.z + a.w * b.w;
}

}  // namespace

Quat ctrl(const Quat& previous, const Quat& current, const Quat& next) {
    const Quat back = conjugate(current);
    // When the turn is even, the two logarithms cancel and the result is the current orientation
    // itself.
    return current * exp((log(back * next) + log(back * previous)) * -0.25f);
}

Quat squad(std::span<const Quat, 4> orientations, float t) {
    std::array<Quat, 4> q;
    std::ranges::copy(orientations, q.begin());
    for (std::size_t i = 1; i < 4; ++i) {
        // A quaternion and its negative are the same orientation. Giving neighbours matching signs
        // makes the blends take the shorter turn. It must run from front to back, since each is
        // compared with a predecessor already adjusted.
        if (dot(q[i - 1], q[i]) < 0) q[i] = {-q[i].x, -q[i].y, -q[i].z, -q[i].w};
    }
    const Quat pulled = math::slerp(ctrl(q[0], q[1], q[2]), ctrl(q[1], q[2], q[3]), t);
    // The weight of the pull is 0 at both ends, so the curve meets the points' own orientations
    // there, and 0.5 in the middle.
    return math::slerp(math::slerp(q[1], q[2], t), pulled, 2 * t * (1 - t));
}

}  // namespace spline

// The curve from one control point to the next, with the neighbours that shape it.
struct Spline::Segment {
    std::array<V3, 4> positions;
    std::array<Quat, 4> orientations;

    V3 position(float t) const { return spline::catmull_rom(positions, t); }
    Pose pose(float t) const { return {position(t), math::basis_of(spline::squad(orientations, t))}; }
};

Pose Spline::placed(std::size_t point) const {
    return transform.to_world(points[point].local);
}

Spline::Segment Spline::segment(std::size_t index) const {
    // An end point stands in for a neighbour that does not exist: of four points, segment 0 uses
    // 0, 0, 1, 2 and segment 2 uses 1, 2, 3, 3. There must be a point at index + 1.
    const std::size_t neighbours[] = {index == 0 ? 0 : index - 1, index, index + 1,
                                      std::min(index + 2, points.size() - 1)};
    Segment segment;
    for (std::size_t i = 0; i < 4; ++i) {
        const Pose pose = placed(neighbours[i]);
        segment.positions[i] = pose.position;
        segment.orientations[i] = math::from_basis(pose.basis);
    }
    return segment;
}

// Walks along the curve in small steps until the distance is reached. A segment that is stated too long is walked on
// beyond its end.
Pose Spline::sample(float distance) const {
    if (points.empty()) return {};
    float begin = 0;
    std::size_t index = 0;
    // With segments of 10 m and 20 m, a distance of 15 m leaves begin at 10 and index at 1. A
    // distance exactly at a segment's end stays in that segment.
    while (index + 1 < points.size() && distance > begin + points[index].segment_length)
        begin += points[index++].segment_length;
    if (index + 1 >= points.size()) return placed(points.size() - 1);

    const Segment curve = segment(index);
    if (distance <= begin) return curve.pose(0);
    constexpr float stride = 0.01f, farthest = 2;
    V3 previous = curve.position(0);
    float walked = begin, t = 0, step = 0;
    for (float next = stride;; next += stride) {
        t = next;
        const V3 place = curve.position(t);
        step = qv_math::length(place - previous);
        walked += step;
        if (next + stride > farthest || walked >= distance) break;
        previous = place;
    }
    // Takes back the overshoot as a share of the last step: 0.1 m too far in a step of 0.4 m
    // lowers t by 0.0025. If the walk ended at its bound instead, the same line moves t further
    // on.
    if (step != 0 && walked != distance) t -= stride * (walked - distance) / step;
    return curve.pose(t);
}

// Measures the segment with chords and finds the one on which the distance lies.
Pose Spline::sample_fraction(float fraction) const {
    if (points.size() < 2) return sample(0);
    constexpr float near = 0.0001f;  // m
    const float distance = fraction * length;
    float begin = 0;
    std::size_t index = 0;
    // Stops at the last segment at the latest, so that a distance beyond the end still has a curve
    // to be measured on.
    for (; index + 2 < points.size(); ++index) {
        const float end = begin + points[index].segment_length;
        if (distance < end || std::abs(end - distance) < near) break;
        begin = end;
    }

    constexpr std::size_t chord_count = 29;
    constexpr float chord_share = 1.0f / chord_count;
    const Segment curve = segment(index);
    std::array<float, chord_count> chords;
    float total = 0;
    V3 previous = curve.position(0);
    for (std::size_t i = 0; i < chord_count; ++i) {
        const V3 place = curve.position(static_cast<float>(i + 1) / chord_count);
        total += chords[i] = qv_math::length(place - previous);
        previous = place;
    }

    // Control points that share a place are a stop, not a division by zero.
    const float segment_length = points[index].segment_length;
    if (segment_length == 0 || total == 0) return curve.pose(0);
    // Turns stated metres into measured ones: 5 m of a stated 10 m, on chords of 9.8 m in all,
    // become 4.9 m. Only the upper end is capped, so a negative fraction leads to a negative t.
    const float wanted = std::min((distance - begin) / segment_length, 1.0f) * total;
    float walked = 0;
    for (std::size_t i = 0; i < chord_count; ++i) {
        const float end = walked + chords[i];
        if (end > wanted || std::abs(wanted - end) < near) {
            // A distance accepted through the tolerance may lie just past this chord, hence the
            // cap at 1.
            const float share = chords[i] == 0 ? 0 : std::min((wanted - walked) / chords[i], 1.0f);
            return curve.pose((static_cast<float>(i) + share) * chord_share);
        }
        walked = end;
    }
    return curve.pose(1);
}

// The text is XML, but it is cut at the tags' names: nothing in it depends on how they are nested.
namespace spline {

namespace {

std::optional<std::string_view> attribute(std::string_view text, std::string_view name) {
    const std::string begin = std::string(name) + "=\"";
    const auto place = text.find(begin);
    if (place == text.npos) return std::nullopt;
    text.remove_prefix(place + begin.size());
    return text.substr(0, text.find('"'));
}

std::optional<float> number(std::string_view text, std::string_view name) {
    return attribute(text, name).and_then(qv_base::parse_f32);
}

// What follows each tag of this name, up to the next one.
std::vector<std::string_view> pieces(std::string_view text, std::string_view tag) {
    std::vector<std::string_view> result;
    for (auto place = text.find(tag); place != text.npos;) {
        text.remove_prefix(place + tag.size());
        place = text.find(tag);
        result.push_back(text.substr(0, place));
    }
    return result;
}

// <Row0 X="1" Y="0" Z="0"/> and so on: the images of the axes, then the position. Nothing when one of them is broken.
std::optional<Pose> rows(std::string_view text, const Pose& without_any) {
    const auto parts = pieces(text, "<Row");
    if (parts.empty()) return without_any;
    // Starting from zeros means that a row which is not given leaves zeros, not a default axis.
    Pose pose = {{}, {{}, {}, {}}};
    V3* const places[] = {&pose.basis.side, &pose.basis.up, &pose.basis.forward, &pose.position};
    for (std::size_t i = 0; i < std::min<std::size_t>(parts.size(), 4); ++i) {
        const std::string_view part = parts[i];
        const auto x = number(part, "X"), y = number(part, "Y"), z = number(part, "Z");
        // The character right after the tag is the row's number. Digits above 3 also stand for the
        // position.
        if (part.empty() || part[0] < '0' || part[0] > '9' || !x || !y || !z) return std::nullopt;
        *places[std::min(part[0] - '0', 3)] = {*x, *y, *z};
    }
    return pose;
}

std::optional<Spline> read_spline(std::string_view text) {
    const std::string_view tag = text.substr(0, text.find('>'));
    const auto id = attribute(tag, "ID").and_then(qv_base::parse_i64);
    const auto length = number(tag, "Length");
    if (!id || !length) return std::nullopt;

    constexpr std::string_view point_tag = "<Control_Point ";
    const std::string_view body = text.substr(0, text.find("</Spline>"));
    Spline spline = {.id = static_cast<std::int32_t>(*id), .length = *length};
    // Only the text before the first point is searched, or a point's rows would be taken for the
    // spline's frame. A broken row gives the default pose.
    spline.transform = rows(body.substr(0, body.find(point_tag)), {}).value_or(Pose{});
    for (const std::string_view part : pieces(body, point_tag)) {
        const auto pose = rows(part, {{}, {{}, {}, {}}});
        // A point with a broken row is dropped, while one without any rows is kept with zeros.
        if (!pose) continue;
        const float segment_length = number(part.substr(0, part.find('>')), "SegmentLength").value_or(0);
        spline.points.push_back({*pose, segment_length});
    }
    return spline;
}

}  // namespace

std::vector<Spline> parse(std::string_view text) {
    std::vector<Spline> splines;
    // The space that ends the tag keeps longer tag names with the same beginning from matching.
    for (const std::string_view part : pieces(text, "<Spline ")) {
        if (auto spline = read_spline(part)) splines.push_back(*std::move(spline));
    }
    return splines;
}

}  // namespace spline
}  // namespace qv_camera
