#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "qv-gfx-formats/file.hpp"
#include "qv-gfx-vm/vm.hpp"
#include "writers/movie.hpp"

namespace qv_gfx_vm {

inline qv_gfx_formats::GfxFile parsed(const demo::MovieTags& tags) {
    return qv_gfx_formats::GfxFile::parse(demo::movie({}, tags)).value();
}

// Takes what the movie traced since the last time.
inline std::vector<std::string> traced(Vm& vm) {
    std::vector<std::string> messages;
    for (const auto& [tick, event] : std::exchange(vm.host.events, {}))
        if (const auto* trace = std::get_if<Event::Trace>(&event.what)) messages.push_back(trace->message);
    return messages;
}

// Runs source on the only frame of a movie. Gives the lines that it traced, then what went wrong.
inline std::string output(std::string_view source) {
    Vm vm;
    vm.load(parsed(demo::MovieTags().run(source).frame()));
    std::string all;
    for (const std::string& message : traced(vm)) all += (all.empty() ? "" : "|") + message;
    for (const std::string& diag : vm.diags) all += (all.empty() ? "" : "|") + diag;
    return all;
}

}  // namespace qv_gfx_vm
