/*
 * Holds an event's parameters and works out through curves what they do to its pitch and volume.
 * Values are set by name and kept within their ranges; product then multiplies the curves bound to
 * one target. The engine's event is built here from its specification, with revs and load as
 * parameters.
 */
#include "qv-audio/event_instance.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "qv-base/fatal.hpp"

namespace qv_audio {

// The points must be sorted by x. Outside of them the nearest end's value holds, in between a
// straight line. No points give 1, which changes nothing in a product.
float Curve::eval(float x) const {
    if (points.empty()) return 1;
    const auto next = std::ranges::find_if(points, [&](const Point& point) { return x <= point.x; });
    if (next == points.begin()) return next->y;
    if (next == points.end()) return points.back().y;
    const Point& before = next[-1];
    return before.y + (next->y - before.y) * (x - before.x) / std::max(next->x - before.x, 1e-9f);
}

// Values stand in the order of the definition's parameters, and get, set and the bindings rely on
// the shared index.
EventInstance::EventInstance(EventDef definition) : definition_(std::move(definition)) {
    for (const ParamDef& parameter : definition_.parameters) values_.push_back(parameter.initial);
}

std::optional<float> EventInstance::get(std::string_view name) const {
    const auto found = std::ranges::find(definition_.parameters, name, &ParamDef::name);
    if (found == definition_.parameters.end()) return std::nullopt;
    return values_[found - definition_.parameters.begin()];
}

bool EventInstance::set(std::string_view name, float value) {
    const auto found = std::ranges::find(definition_.parameters, name, &ParamDef::name);
    if (found == definition_.parameters.end()) return false;
    values_[found - definition_.parameters.begin()] = std::clamp(value, found->minimum, found->maximum);
    return true;
}

// Without a binding for the target the result is 1.
float EventInstance::product(Binding::Target target) const {
    float product = 1;
    for (const Binding& binding : definition_.bindings)
        if (binding.target == target) product *= binding.curve.eval(values_[binding.parameter]);
    return product;
}

EventDef engine_event(const EngineEventSpec& spec) {
    // The clamp below needs its limits in order.
    if (spec.pitch_max < spec.pitch_min)
        qv_base::fatal(fmt::format("engine pitches from {} to {}", spec.pitch_min, spec.pitch_max));
    // These are indices into the parameters listed below and must keep the same order.
    enum { rpm, load };
    const auto pitch = [&](float revs) { return std::clamp(revs / spec.base_rpm, spec.pitch_min, spec.pitch_max); };
    // Only the two ends are clamped, and the curve runs straight between them. With idle 1000, top
    // 6000, base 4000 and pitches from 0.5 to 2, the ends are 0.5 and 1.5, so 3500 revs give 1.0
    // and not 3500 / 4000.
    const Curve pitch_by_rpm{{{spec.idle_rpm, pitch(spec.idle_rpm)}, {spec.max_rpm, pitch(spec.max_rpm)}}};
    const Curve volume_by_rpm{{{spec.idle_rpm, 0.6f}, {spec.max_rpm, 1}}};
    const Curve volume_by_load{{{0, spec.load_volume_min}, {1, spec.load_volume_max}}};
    // Both volume bindings are multiplied: at idle without load the volume is 0.6 times the lowest
    // load volume.
    return {.name = "engine",
            .parameters = {{"rpm", 0, spec.max_rpm, spec.idle_rpm}, {"load", 0, 1, 0}},
            .bindings = {{pitch_by_rpm, rpm, Binding::Target::Pitch},
                         {volume_by_rpm, rpm, Binding::Target::Volume},
                         {volume_by_load, load, Binding::Target::Volume}}};
}

}  // namespace qv_audio
