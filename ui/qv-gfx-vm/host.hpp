#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <variant>
#include <vector>

// What passes between a movie and the game. A movie asks for things; nothing here opens or runs what it names.
namespace qv_gfx_vm {

template <typename T>
concept Number = std::is_arithmetic_v<T> && !std::same_as<T, bool>;

class Arg {
public:
    enum class Kind : std::uint8_t { Undefined, Null, Bool, Num, Str };

    Arg() = default;                                 // undefined
    Arg(std::same_as<bool> auto is) : value_(is) {}  // no pointers, which turn into a plain bool
    Arg(Number auto number) : value_(static_cast<double>(number)) {}
    Arg(std::string text) : value_(std::move(text)) {}
    Arg(std::string_view text) : value_(std::string(text)) {}
    Arg(const char* text) : value_(std::string(text)) {}
    static Arg null() {
        Arg arg;
        arg.value_ = Null{};
        return arg;
    }
    static Arg str(std::string_view text) { return std::string(text); }

    Kind kind() const { return static_cast<Kind>(value_.index()); }
    // What is inside, or null for another kind.
    const bool* boolean() const { return std::get_if<bool>(&value_); }
    const double* number() const { return std::get_if<double>(&value_); }
    const std::string* text() const { return std::get_if<std::string>(&value_); }
    bool operator==(const Arg&) const = default;

private:
    struct Null {
        bool operator==(const Null&) const = default;
    };
    std::variant<std::monostate, Null, bool, double, std::string> value_;
};
std::string debug(const Arg& arg);  // Undefined, Bool(true), Num(3.0), Str("text")

// One thing that a movie asked for or said.
struct Event {
    struct FsCommand {
        std::string command, arguments;
    };
    struct PlaySound {
        std::string name;
    };
    struct GetUrl {
        std::string url, target;
    };
    struct Trace {
        std::string message;
    };
    struct External {  // a call of a function that the movie does not have
        std::string name;
        std::vector<Arg> arguments;
    };

    std::variant<FsCommand, PlaySound, GetUrl, Trace, External> what;

    std::string line() const;
    std::size_t bytes() const;  // of memory, about
};

// Measures a text: font, size in pixels, text to width and height in pixels. It must not call the machine.
struct Metrics {
    std::function<std::pair<double, double>(std::uint16_t font, double size, std::string_view text)> measure;
};
std::string debug(const Metrics& metrics);  // Metrics(set) or Metrics(none)

// The machine's view of the game: it keeps what the movie asked for, with the tick in which it did. The owner of
// the machine takes the events out; a movie whose events pile up runs out of memory.
class Recorder {
public:
    std::vector<std::pair<std::uint32_t, Event>> events;
    Metrics metrics;
    std::uint32_t tick = 0;

    void fs_command(std::string_view command, std::string_view arguments);
    void play_sound(std::string_view name);
    void get_url(std::string_view url, std::string_view target);
    void trace(std::string_view message);
    std::optional<Arg> call_external(std::string_view name, std::vector<Arg> arguments);  // none: there is none
    std::optional<std::pair<double, double>> text_metrics(std::uint16_t font, double size, std::string_view text) const;
};

}  // namespace qv_gfx_vm
