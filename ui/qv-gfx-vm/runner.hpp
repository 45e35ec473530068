#pragma once

#include <cstdint>
#include <expected>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "qv-gfx-formats/file.hpp"
#include "qv-gfx-vm/vm.hpp"

// Drives a movie without the game, to see what it does.
namespace qv_gfx_vm {

struct Run {
    std::vector<std::pair<std::uint32_t, Event>> events;
    std::vector<std::string> diags;

    std::string trace() const;  // a line for each event, with its tick
};

namespace runner {

Run run(const qv_gfx_formats::GfxFile& movie, std::uint32_t ticks);

// Follows a script of one step a line, and gives a transcript of all that the movie did:
//   tick 3                    three frames on
//   call SetLap 2 "Lap 2"     a function, with its arguments
//   get path, set path value  a variable
//   fire clip event           a clip's handler, such as "onRelease"
//   key down 13, key up 13    a key, by its code
//   tree                      all clips
// Empty lines and those that begin with "#" are passed over. A step that it does not know ends it.
std::expected<std::string, std::string> scenario(const qv_gfx_formats::GfxFile& movie, std::string_view script);
std::expected<std::string, std::string> scenario(Vm& vm, std::string_view script);  // with a movie that is loaded

Arg parse_arg(std::string_view text);  // true, null, 2.5, "quoted text" or plain text

}  // namespace runner
}  // namespace qv_gfx_vm
