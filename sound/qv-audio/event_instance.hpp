#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Sounds whose loudness and pitch follow named values, such as an engine that follows its revs.
namespace qv_audio {

// Straight lines from point to point, held at both ends. Without points it is 1.
struct Curve {
    struct Point {
        float x, y;
    };
    std::vector<Point> points;  // x does not fall

    float eval(float x) const;
};

struct ParamDef {
    std::string name;
    float minimum = 0, maximum = 1;  // the minimum is not above the maximum
    float initial = 0;
};

struct Binding {
    enum class Target { Volume, Pitch };

    Curve curve;
    std::size_t parameter = 0;  // index: what drives it
    Target target = Target::Volume;
};

struct EventDef {
    std::string name;
    std::vector<ParamDef> parameters;
    std::vector<Binding> bindings;
};

class EventInstance {
public:
    explicit EventInstance(EventDef definition);

    std::optional<float> get(std::string_view name) const;
    bool set(std::string_view name, float value);  // keeps it in its range; false when there is no such parameter

    // What all bindings make of the values together.
    float volume() const { return product(Binding::Target::Volume); }
    float pitch() const { return product(Binding::Target::Pitch); }

private:
    float product(Binding::Target target) const;

    EventDef definition_;
    std::vector<float> values_;  // of each parameter
};

// How a short recording of an engine becomes one of any revs.
struct EngineEventSpec {
    float base_rpm = 900;  // of the recording
    float idle_rpm = 1000, max_rpm = 6500;
    float pitch_min = 0.5f, pitch_max = 6.5f;
    float load_volume_min = 0.55f, load_volume_max = 1;
};
EventDef engine_event(const EngineEventSpec& spec);  // with the parameters "rpm" and "load"

}  // namespace qv_audio
