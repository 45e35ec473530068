/*
 * Records what a movie asks of the game and describes it as text or by its size. The asking
 * methods of Recorder only append an Event with the current tick; whoever owns the machine takes
 * the events out later. Event::line and Event::bytes visit the same variant with Line and Letters,
 * so a new kind of event needs an overload in both before this compiles.
 */
#include "qv-gfx-vm/host.hpp"

#include <fmt/format.h>

#include "qv-base/debug.hpp"

namespace qv_gfx_vm {

using qv_base::debug_text;

// Arg::kind() is the index of the variant, so the pointer read in each case is not null. That
// holds only while the enum and the variant keep the same order.
std::string debug(const Arg& arg) {
    switch (arg.kind()) {
        case Arg::Kind::Undefined:
            return "Undefined";
        case Arg::Kind::Null:
            return "Null";
        case Arg::Kind::Bool:
            return fmt::format("Bool({})", *arg.boolean());
        case Arg::Kind::Num:
            return fmt::format("Num({})", qv_base::debug_number(*arg.number()));
        case Arg::Kind::Str:
            break;
    }
    return fmt::format("Str({})", debug_text(*arg.text()));
}

std::string debug(const Metrics& metrics) {
    return metrics.measure ? "Metrics(set)" : "Metrics(none)";
}

namespace {

// Free text goes through debug_text, while commands and names are written as they are.
struct Line {
    std::string operator()(const Event::FsCommand& event) const {
        return fmt::format("fscommand {} {}", event.command, debug_text(event.arguments));
    }
    std::string operator()(const Event::PlaySound& event) const { return "playsound " + event.name; }
    std::string operator()(const Event::GetUrl& event) const {
        return fmt::format("geturl {} {}", debug_text(event.url), debug_text(event.target));
    }
    std::string operator()(const Event::Trace& event) const { return "trace " + debug_text(event.message); }
    std::string operator()(const Event::External& event) const {
        std::string arguments;
        // The text is empty only before the first argument, so the comma goes between them:
        // external f(Num(3.0), Null).
        for (const Arg& argument : event.arguments) arguments += (arguments.empty() ? "" : ", ") + debug(argument);
        return fmt::format("external {}({})", event.name, arguments);
    }
};

// Counts what an event holds outside its own object; Event::bytes adds the object itself.
struct Letters {
    std::size_t operator()(const Event::FsCommand& event) const {
        return event.command.size() + event.arguments.size();
    }
    std::size_t operator()(const Event::PlaySound& event) const { return event.name.size(); }
    std::size_t operator()(const Event::GetUrl& event) const { return event.url.size() + event.target.size(); }
    std::size_t operator()(const Event::Trace& event) const { return event.message.size(); }
    std::size_t operator()(const Event::External& event) const {
        std::size_t size = event.name.size();
        // The arguments lie in the vector's own memory, so each counts in full. A name of 4
        // letters with Null and "abc" gives 4 + 2 * sizeof(Arg) + 3.
        for (const Arg& argument : event.arguments)
            size += sizeof(Arg) + (argument.text() ? argument.text()->size() : 0);
        return size;
    }
};

}  // namespace

std::string Event::line() const {
    return std::visit(Line{}, what);
}
std::size_t Event::bytes() const {
    return sizeof(Event) + std::visit(Letters{}, what);
}

// The views are copied into strings, because the event outlives the caller's text.
void Recorder::fs_command(std::string_view command, std::string_view arguments) {
    events.push_back({tick, {Event::FsCommand{std::string(command), std::string(arguments)}}});
}
void Recorder::play_sound(std::string_view name) {
    events.push_back({tick, {Event::PlaySound{std::string(name)}}});
}
void Recorder::get_url(std::string_view url, std::string_view target) {
    events.push_back({tick, {Event::GetUrl{std::string(url), std::string(target)}}});
}
void Recorder::trace(std::string_view message) {
    events.push_back({tick, {Event::Trace{std::string(message)}}});
}
// The answer is always none, so Vm::call_host reports an undefined function and the script goes on
// with undefined.
std::optional<Arg> Recorder::call_external(std::string_view name, std::vector<Arg> arguments) {
    events.push_back({tick, {Event::External{std::string(name), std::move(arguments)}}});
    return std::nullopt;
}

std::optional<std::pair<double, double>> Recorder::text_metrics(std::uint16_t font, double size,
                                                                std::string_view text) const {
    // Calling an empty std::function would throw, so a missing measure is answered with none.
    if (!metrics.measure) return std::nullopt;
    return metrics.measure(font, size, text);
}

}  // namespace qv_gfx_vm
