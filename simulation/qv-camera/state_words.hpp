#pragma once

#include <array>
#include <bit>
#include <cstdint>
#include <map>
#include <utility>
#include <vector>

#include "qv-base/fatal.hpp"

// A driving camera keeps all that it remembers in one struct without gaps. These show and set it word by word, so that
// two cameras can be compared, or one be put into a recorded state.
namespace qv_camera::state_words {

using Word = std::pair<std::uint32_t, std::uint32_t>;  // its place in bytes, and its bits

template <class State>
using Block = std::array<std::uint32_t, sizeof(State) / 4>;

// The words from byte `begin` up to byte `end` that are not 0.
template <class State>
std::vector<Word> list(const State& state, std::uint32_t begin, std::uint32_t end) {
    const auto block = std::bit_cast<Block<State>>(state);
    std::vector<Word> words;
    for (std::uint32_t place = begin; place < end; place += 4) {
        if (const std::uint32_t bits = qv_base::at(block, place / 4, "state word")) words.emplace_back(place, bits);
    }
    return words;
}

template <class State>
void load(State& state, const std::map<std::uint32_t, std::uint32_t>& words) {
    auto block = std::bit_cast<Block<State>>(state);
    for (const auto& [place, bits] : words) {
        if (place % 4 != 0) qv_base::fatal("a state word lies across two");
        qv_base::at(block, place / 4, "state word") = bits;
    }
    state = std::bit_cast<State>(block);
}

}  // namespace qv_camera::state_words
