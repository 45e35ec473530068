/*
 * Reads joysticks through SDL and reports them as Gamepads. Both pads() and take_events() first
 * call gather(), which moves SDL's waiting joystick events through take() into pads_ and events_.
 * Connecting opens the device and gives it a Layout, which then translates its buttons, hats and
 * axes. Events gathered by pads() stay queued until take_events() hands them out.
 */
#include <SDL.h>

#include <algorithm>
#include <map>
#include <utility>

#include "qv-base/text.hpp"
#include "qv-gamepad/gamepad.hpp"
#include "qv-gamepad/layout.hpp"
#include "qv-window/sdl_subsystem.hpp"

namespace qv_gamepad {

namespace {

struct CloseJoystick {
    void operator()(SDL_Joystick* joystick) const { SDL_JoystickClose(joystick); }
};

// Owns the open joystick, so erasing a pad from the list closes it.
struct Pad {
    std::unique_ptr<SDL_Joystick, CloseJoystick> joystick;
    PadInfo info;
    Layout layout;
    std::map<std::uint8_t, std::uint8_t> hats;  // the directions held on each hat, as SDL's bits
};

Layout layout_of(int device_index) {
    // SDL allocates this text, hence SDL_free. The layout keeps numbers and no views into it, so
    // the text may go when this returns. Null means that SDL has no mapping for the device.
    const std::unique_ptr<char, decltype(&SDL_free)> mapping(SDL_GameControllerMappingForDeviceIndex(device_index),
                                                             SDL_free);
    return mapping ? Layout(mapping.get()) : Layout();
}

class SdlGamepads final : public Gamepads {
public:
    bool has_driver() const { return gamepads_.runs(); }

    std::vector<PadInfo> pads() override {
        gather();
        std::vector<PadInfo> infos;
        for (const Pad& pad : pads_) infos.push_back(pad.info);
        return infos;
    }

    std::vector<Event> take_events() override {
        gather();
        return std::exchange(events_, {});
    }

private:
    // SDL's queue is shared with the window, which leaves this range to the gamepads.
    void gather() {
        // Makes SDL look at the devices and queue what changed. The range taken below also holds
        // SDL's game controller events, which take() discards; left in the queue they would pile
        // up.
        SDL_JoystickUpdate();
        SDL_Event event;
        while (SDL_PeepEvents(&event, 1, SDL_GETEVENT, SDL_JOYAXISMOTION, SDL_FINGERDOWN - 1) > 0) take(event);
    }

    void take(const SDL_Event& event) {
        switch (event.type) {
            case SDL_JOYDEVICEADDED:
                // Here `which` is a device index, while in the other joystick events it is the
                // instance id that find() expects.
                connect(event.jdevice.which);
                break;
            case SDL_JOYDEVICEREMOVED:
                disconnect(event.jdevice.which);
                break;
            case SDL_JOYBUTTONDOWN:
            case SDL_JOYBUTTONUP:
                if (const Pad* pad = find(event.jbutton.which)) {
                    pad->layout.button_changed(pad->info.id, native_code(InputKind::Button, event.jbutton.button),
                                               event.type == SDL_JOYBUTTONDOWN, events_);
                }
                break;
            case SDL_JOYHATMOTION:
                if (Pad* pad = find(event.jhat.which)) change_hat(*pad, event.jhat.hat, event.jhat.value);
                break;
            case SDL_JOYAXISMOTION:
                if (const Pad* pad = find(event.jaxis.which)) {
                    // The lowest value, -32768, divided by 32767 falls just below -1, so it is
                    // lifted to -1.
                    const float position = std::max(float(event.jaxis.value) / SDL_JOYSTICK_AXIS_MAX, -1.f);
                    pad->layout.axis_changed(pad->info.id, native_code(InputKind::Axis, event.jaxis.axis), position,
                                             events_);
                }
                break;
            default:
                break;
        }
    }

    void connect(int device_index) {
        Pad pad;
        pad.joystick.reset(SDL_JoystickOpen(device_index));
        if (!pad.joystick) return;  // gone again already
        const char* name = SDL_JoystickName(pad.joystick.get());
        // The mapping is looked up by device index, which can shift as devices come and go, so it
        // is fetched now. Later events are matched by the instance id.
        pad.layout = layout_of(device_index);
        pad.info = {.name = qv_base::repair_utf8(name ? name : ""),  // the system may have cut it off within a letter
                    .id = static_cast<std::uint32_t>(SDL_JoystickInstanceID(pad.joystick.get())),
                    .vendor = SDL_JoystickGetVendor(pad.joystick.get()),
                    .product = SDL_JoystickGetProduct(pad.joystick.get()),
                    .known_layout = pad.layout.is_known()};
        events_.push_back({EventKind::Connected, pad.info.id});
        pads_.push_back(std::move(pad));
    }

    void disconnect(SDL_JoystickID id) {
        const Pad* pad = find(id);
        if (!pad) return;
        // `pad` points into pads_, so its id is read before the erase.
        events_.push_back({EventKind::Disconnected, pad->info.id});
        pads_.erase(pads_.begin() + (pad - pads_.data()));
    }

    void change_hat(Pad& pad, std::uint8_t hat, std::uint8_t held) {
        // A hat not seen before starts at 0, with nothing held. The XOR keeps the directions that
        // changed: from right and up (3) to right (2) leaves 1, so up alone is reported as
        // released. Bit positions 0 to 3 match the indices that Layout::add() computes.
        const int changed = std::exchange(pad.hats[hat], held) ^ held;
        for (std::uint32_t direction = 0; direction < 4; ++direction) {
            if (!(changed >> direction & 1)) continue;
            pad.layout.button_changed(pad.info.id, native_code(InputKind::HatButton, hat * 4u + direction),
                                      held >> direction & 1, events_);
        }
    }

    // The pointer holds until pads_ next grows or shrinks.
    Pad* find(SDL_JoystickID id) {
        const auto pad =
            std::ranges::find(pads_, static_cast<std::uint32_t>(id), [](const Pad& p) { return p.info.id; });
        return pad == pads_.end() ? nullptr : &*pad;
    }

    // Declared before pads_ and so destroyed after it: the joysticks are closed while the
    // subsystem object still exists.
    qv_window::SdlSubsystem gamepads_{SDL_INIT_GAMECONTROLLER};
    std::vector<Pad> pads_;
    std::vector<Event> events_;
};

}  // namespace

std::expected<std::unique_ptr<Gamepads>, Error> open() {
    // Lets pads report while the window has no focus. Both hints are set before the subsystem is
    // started, so that they apply from the first device on.
    SDL_SetHint(SDL_HINT_JOYSTICK_ALLOW_BACKGROUND_EVENTS, "1");
    SDL_SetHint(SDL_HINT_GAMECONTROLLER_USE_BUTTON_LABELS,
                "0");  // south is the lower button, whatever is printed on it
    auto gamepads = std::make_unique<SdlGamepads>();
    // Error copies SDL's text before `gamepads` is destroyed on the way out.
    if (!gamepads->has_driver()) return std::unexpected(Error{SDL_GetError()});
    return gamepads;
}

}  // namespace qv_gamepad
