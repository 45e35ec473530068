#pragma once

#include <string_view>
#include <vector>

#include "qv-gamepad/gamepad.hpp"

namespace qv_gamepad {

// Where the controls of a standard pad sit on one pad model, and so what a change of a physical control means.
//
// On a pad with a known layout, a control without a place in it is a second report of one that has a place (a trigger's
// switch, a button's pressure). It is dropped, or a player who binds controls would bind that one twice.
class Layout {
public:
    Layout() = default;  // a joystick or a wheel that nobody has described: each control is `Other`

    // From a line of SDL's controller database: "id,name,a:b0,leftx:a0,lefttrigger:a2,dpup:h0.1,".
    explicit Layout(std::string_view mapping);

    bool is_known() const { return !places_.empty(); }

    // Both append the events of one change.
    void button_changed(std::uint32_t pad, std::uint32_t code, bool pressed, std::vector<Event>& events) const;
    void axis_changed(std::uint32_t pad, std::uint32_t code, float position, std::vector<Event>& events) const;

private:
    struct Place {
        std::uint32_t code;
        Control control;
        // Axes only: the positions, in -1 .. 1, that stand for the values 0 and 1.
        float zero = 0;
        float one = 1;
    };

    void add(std::string_view name, std::string_view input);

    std::vector<Place> places_;
};

}  // namespace qv_gamepad
