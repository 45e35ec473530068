/*
 * Plays a movie with no game around it, for a plain count of ticks or along a script of steps, and
 * turns the outcome into text. The script path hands each useful line to one Scenario, which
 * echoes it, acts on the Vm, writes the answer or error and then takes out the host's events, so a
 * step's events stand below its answer. Errors from calling into the movie become part of the
 * transcript and the script goes on. A step that cannot be read ends the run, and the transcript
 * so far is dropped.
 */
#include "qv-gfx-vm/runner.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <limits>
#include <optional>
#include <span>

#include "qv-base/debug.hpp"
#include "qv-base/numbers.hpp"
#include "qv-base/text.hpp"

namespace qv_gfx_vm {

std::string Run::trace() const {
    std::string text;
    for (const auto& [tick, event] : events) text += fmt::format("f{} {}\n", tick, event.line());
    return text;
}

namespace runner {
namespace {

// A quoted word runs to the next quotation mark and keeps both.
std::vector<std::string_view> words_of(std::string_view line) {
    // For example, `call add "a b" 2e0` gives four words, the third being "a b" with its quotation
    // marks. A mark in the middle of a word opens nothing.
    std::vector<std::string_view> words;
    for (line = qv_base::trim_start(line); !line.empty(); line = qv_base::trim_start(line)) {
        std::size_t length = line.find(' ');
        if (line.front() == '"') {
            const std::size_t closing = line.find('"', 1);
            length = closing == std::string_view::npos ? closing : closing + 1;
        }
        // The length may be npos, for the last word or a quotation that is not closed; substr then
        // takes the rest. That is why the next line goes by the size of the word and not by the
        // length.
        words.push_back(line.substr(0, length));
        line.remove_prefix(words.back().size());
    }
    return words;
}

// Why a text is not a whole number from 0 to `most`.
std::expected<std::uint32_t, std::string_view> whole_number(std::string_view text, std::uint32_t most) {
    if (text.empty()) return std::unexpected("cannot parse integer from empty string");
    const std::string_view digits = text.substr(text.starts_with('+') && text.size() > 1);
    if (digits.find_first_not_of("0123456789") != std::string_view::npos)
        return std::unexpected("invalid digit found in string");
    const auto number = qv_base::parse_u32(text);
    // Only digits have come this far, so a failure here can only mean a number that is too large.
    if (!number || *number > most) return std::unexpected("number too large to fit in target type");
    return *number;
}

class Scenario {
public:
    explicit Scenario(Vm& vm) : vm_(vm) {
        transcript_ = "load\n";
        flush_events();
    }

    // Gives an error for a step that it does not know.
    std::optional<std::string> step(std::string_view line) {
        transcript_ += fmt::format("> {}\n", line);
        const std::vector<std::string_view> words = words_of(line);
        // Needs a line with at least one word; scenario() passes over the empty ones.
        const std::string_view what = words[0];
        const auto number = [&](std::size_t word, std::uint32_t most) -> std::optional<std::uint32_t> {
            const auto parsed = whole_number(words[word], most);
            if (!parsed) error_ = fmt::format("{}: {}", line, parsed.error());
            return parsed ? std::optional(*parsed) : std::nullopt;
        };

        if (what == "get" && words.size() == 2) {
            answer(qv_base::debug(vm_.get_path(words[1])));
        } else if (what == "tick" && words.size() == 2) {
            // A bad number counts as 0, so nothing runs, and error_ carries the reason to the end
            // of the step.
            for (std::uint32_t left = number(1, std::numeric_limits<std::uint32_t>::max()).value_or(0); left > 0;
                 --left)
                vm_.tick();
        } else if (what == "call" && words.size() >= 2) {
            std::vector<Arg> args;
            for (const std::string_view word : std::span(words).subspan(2)) args.push_back(parse_arg(word));
            const auto result = vm_.invoke(words[1], args);
            result ? answer(debug(*result)) : fail(result.error());
        } else if (what == "tree" && words.size() == 1) {
            transcript_ += vm_.dump_tree();
        } else if (what == "fire" && words.size() == 3) {
            if (const auto result = vm_.fire_clip_event(words[1], words[2]); !result) fail(result.error());
        } else if (what == "set" && words.size() == 3) {
            vm_.set_path(words[1], parse_arg(words[2]));
        } else if (what == "key" && words.size() == 3) {
            if (const auto code = number(2, 255))
                vm_.key_event(words[1] == "down", static_cast<std::uint8_t>(*code), 0);
        } else {
            error_ = fmt::format("unknown step: {}", line);
        }
        flush_events();
        return error_;
    }

    // With the movie's own complaints at the end, each once.
    std::string finish() {
        // The views point into vm_.diags, which must not change until the transcript is written.
        // The list keeps the order in which the complaints first came.
        std::vector<std::pair<std::string_view, int>> counted;
        for (const std::string& diag : vm_.diags) {
            const auto known = std::ranges::find(counted, diag, &std::pair<std::string_view, int>::first);
            if (known == counted.end())
                counted.emplace_back(diag, 1);
            else
                ++known->second;
        }
        for (const auto& [diag, count] : counted)
            transcript_ += fmt::format("diag: {}{}\n", diag, count > 1 ? fmt::format(" (x{})", count) : "");
        // Moves the text out, so the Scenario is spent after this.
        return std::move(transcript_);
    }

private:
    void answer(std::string_view text) { transcript_ += fmt::format("  = {}\n", text); }
    void fail(const VmError& error) { transcript_ += fmt::format("  error: {}\n", error.message); }
    void flush_events() {
        // The exchange leaves the host with an empty list, so that no event is told twice.
        for (const auto& [tick, event] : std::exchange(vm_.host.events, {}))
            transcript_ += fmt::format("  f{} {}\n", tick, event.line());
    }

    Vm& vm_;
    std::string transcript_;
    std::optional<std::string> error_;
};

}  // namespace

Run run(const qv_gfx_formats::GfxFile& movie, std::uint32_t ticks) {
    Vm vm;
    vm.load(movie);
    for (; ticks > 0; --ticks) vm.tick();
    return {std::move(vm.host.events), std::move(vm.diags)};
}

std::expected<std::string, std::string> scenario(const qv_gfx_formats::GfxFile& movie, std::string_view script) {
    Vm vm;
    vm.load(movie);
    return scenario(vm, script);
}

std::expected<std::string, std::string> scenario(Vm& vm, std::string_view script) {
    Scenario scenario(vm);
    for (const std::string_view whole_line : qv_base::lines(script)) {
        const std::string_view line = qv_base::trim(whole_line);
        // Lines that begin with "movie " are passed over too, and like the others here they are
        // not echoed.
        if (line.empty() || line.starts_with('#') || line.starts_with("movie ")) continue;
        if (auto error = scenario.step(line)) return std::unexpected(*std::move(error));
    }
    return scenario.finish();
}

Arg parse_arg(std::string_view text) {
    if (text == "true" || text == "false") return text == "true";
    if (text == "null") return Arg::null();
    if (text == "undefined") return {};
    // Quotes are looked at before numbers, so "12.5" in quotes stays text. The size matters for a
    // lone quotation mark, which both begins and ends with one and would otherwise come out as
    // empty text.
    if (text.size() >= 2 && text.starts_with('"') && text.ends_with('"'))
        return Arg::str(text.substr(1, text.size() - 2));
    if (const auto number = qv_base::parse_f64(text)) return *number;
    return Arg::str(text);
}

}  // namespace runner
}  // namespace qv_gfx_vm
