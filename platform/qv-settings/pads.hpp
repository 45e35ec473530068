#pragma once

#include <array>
#include <compare>
#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// Which controls of a pad do what.
namespace qv_settings {

// What a control can be bound to, in the order of the settings file and of the rebinding.
enum class Action : std::uint8_t {
    Throttle,
    Brake,
    SteerLeft,
    SteerRight,
    Handbrake,
    Rewind,
    Respawn,
    NextCamera,
    LookBack,
    Pause,
    MenuUp,
    MenuDown,
    MenuLeft,
    MenuRight,
    MenuAccept,
    MenuBack,
};
inline constexpr std::size_t action_count = 16;

namespace pads {
std::string_view file_name(Action action);     // "steer_left"
std::string_view screen_label(Action action);  // "Steer left"
std::optional<Action> action_from_name(std::string_view file_name);
std::span<const Action> all_actions();
}  // namespace pads

// The keys that menus understand; their numbers are shared by keyboard, pads and every menu.
enum class Key : std::uint8_t { Up, Down, Left, Right, Accept, Back };
inline constexpr std::size_t menu_key_count = 6;

// One control of a device, as the device reports it.
struct RawKey {
    enum class Kind : std::uint8_t { Button, Axis, Keyboard };

    Kind kind = Kind::Button;
    std::uint32_t number = 0;
    std::string name;  // of a keyboard key

    auto operator<=>(const RawKey&) const = default;
    static RawKey button(std::uint32_t number) { return {Kind::Button, number, {}}; }
    static RawKey axis(std::uint32_t number) { return {Kind::Axis, number, {}}; }
    static RawKey keyboard(std::string name) { return {Kind::Keyboard, 0, std::move(name)}; }
};

// A control has a new level: 1 or 0 for buttons and keys, the position for axes.
struct RawEvent {
    RawKey key;
    std::uint32_t pad = 0;
    float value = 0;
};

// One control bound to an action. An axis is bound by the half that lies on one side of its rest.
struct Source {
    RawKey control;
    float rest = 0;
    bool positive = true;

    bool operator==(const Source&) const = default;
    static std::optional<Source> parse(std::string_view text);  // "btn:3", "axis:5:+:-1", "key:Space"
    std::string to_text() const;
};

// The bindings of one pad model.
class Profile {
public:
    std::string name;

    bool operator==(const Profile&) const = default;
    std::span<const Source> get(Action action) const;  // none when unbound
    void set(Action action, std::vector<Source> sources);

    struct Read;
    static Read from_pairs(std::span<const std::pair<std::string, std::string>> entries);
    std::string to_text() const;  // its lines in the settings file

    static const Profile& default_standard();  // for the numbering that all well-known pads share
    static const Profile& default_keyboard();

private:
    std::map<Action, std::vector<Source>> bindings_;
};

struct Profile::Read {
    Profile profile;
    std::vector<std::string> warnings;
};

struct PadInfo {
    std::string name;
    std::uint32_t id = 0;                   // while the program runs
    std::uint16_t vendor = 0, product = 0;  // USB; 0 when unknown
    bool known_layout = true;

    bool operator==(const PadInfo&) const = default;
    std::string key() const;  // names the model in the settings file
};

// What a player does in a race, with any device.
struct PadDrive {
    float steer = 0;  // -1 to 1, right positive
    float throttle = 0, brake = 0;
    bool handbrake = false, rewind = false, respawn = false, look_back = false, pause = false, next_camera = false;

    bool operator==(const PadDrive&) const = default;
};

// The latest level of every control of every pad.
class PadTracker {
public:
    // A button that is let go before anybody has looked counts as held until end_of_look().
    void push(const RawEvent& event);
    void end_of_look();
    void disconnect(std::uint32_t pad);

    float action(std::uint32_t pad, const Profile& profile, Action action) const;  // 0 to 1
    bool pressed(std::uint32_t pad, const Profile& profile, Action action) const;
    PadDrive drive(std::uint32_t pad, const Profile& profile) const;
    std::vector<RawEvent> levels() const;  // as if every control reported anew

private:
    float level(std::uint32_t pad, const Source& source) const;

    std::map<std::pair<std::uint32_t, RawKey>, float> levels_;
    std::set<std::pair<std::uint32_t, RawKey>> new_;  // pressed since the last look
    std::vector<RawEvent> taps_;                      // their releases
};

// Turns held menu actions into single key presses.
class Nav {
public:
    std::vector<Key> poll(const PadTracker& tracker, std::uint32_t pad, const Profile& profile);

private:
    std::map<std::uint32_t, std::array<bool, menu_key_count>> held_;
};

// Builds a profile from a player who presses one control for each action in turn. Between two of them he lets go of
// all.
class Learner {
public:
    // `levels` are those of the pad's controls now: what rests there is not pressed.
    Learner(std::uint32_t pad, std::string profile_name, std::vector<Action> order,
            const std::vector<RawEvent>& levels = {});

    void feed(const RawEvent& event);
    void skip();  // leaves the awaited action unbound

    std::optional<Action> awaited() const;  // none once every action has had its turn
    std::size_t step() const { return step_; }
    std::size_t step_count() const { return order_.size(); }
    const Profile& profile() const { return profile_; }

private:
    std::optional<Source> pressed_source(const RawEvent& event);

    std::uint32_t pad_;
    std::vector<Action> order_;
    std::size_t step_ = 0;
    Profile profile_;
    std::map<std::uint32_t, float> rests_;  // by axis
    std::set<RawKey> held_;                 // controls that are down
};

}  // namespace qv_settings
