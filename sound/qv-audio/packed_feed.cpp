/*
 * Turns flat runs of floats back into impacts, cues, car states and event cues. The four public
 * functions differ in how many numbers a record needs and which field each one fills; records()
 * walks the span for all of them. Names, kinds and flags travel as floats too and become integers
 * again on the way.
 */
#include "qv-audio/packed_feed.hpp"

#include <algorithm>

#include "qv-base/numbers.hpp"

namespace qv_audio::packed_feed {

namespace {

template <std::size_t needed, typename Read>
auto records(std::span<const float> numbers, std::size_t stride, Read read) {
    std::vector<decltype(read(numbers))> list;
    // The stride is raised to at least `needed`, so 0 cannot loop forever, and cut to what is
    // left, so subspan() stays in bounds. With needed 4, stride 6 and 10 numbers, records start at
    // 0 and 6; the last one may lack its padding.
    for (; numbers.size() >= needed; numbers = numbers.subspan(std::min(std::max(stride, needed), numbers.size())))
        list.push_back(read(numbers));
    return list;
}

// A float holds no more than 24 bits exactly, so a name's number comes in two halves.
std::uint32_t name_id(std::span<const float> numbers) {
    // The first number is the upper half: 1 and 2 give 65538.
    return qv_base::to_int<std::uint32_t>(numbers[0]) << 16 | qv_base::to_int<std::uint32_t>(numbers[1]);
}

}  // namespace

std::vector<Impact> impacts(std::span<const float> numbers, std::size_t stride) {
    return records<4>(numbers, stride, [](std::span<const float> in) {
        // Kinds from 4 up become Hit, so an unknown number is not cast to the enum.
        const auto kind = qv_base::to_int<std::uint8_t>(in[0]);
        return Impact{.strength = in[1],
                      .tangential = in[2],
                      .side = in[3],
                      .kind = kind < 4 ? static_cast<ImpactKind>(kind) : ImpactKind::Hit};
    });
}

std::vector<Cue> cues(std::span<const float> numbers, std::size_t stride) {
    return records<7>(numbers, stride, [](std::span<const float> in) {
        return Cue{.sound = name_id(in), .position = {in[2], in[3], in[4]}, .distances = {in[5], in[6]}};
    });
}

std::vector<AiCarState> ai_cars(std::span<const float> numbers, std::size_t stride) {
    return records<6>(numbers, stride, [](std::span<const float> in) {
        const auto flags = qv_base::to_int<std::uint8_t>(in[0]);
        return AiCarState{.position = {in[1], in[2], in[3]},
                          .speed_sum = in[4],
                          .mph = in[5],
                          .tilted = (flags & 1) != 0,
                          .taken_down = (flags & 2) != 0};
    });
}

std::vector<EventCue> event_cues(std::span<const float> numbers, std::size_t stride) {
    return records<9>(numbers, stride, [](std::span<const float> in) {
        return EventCue{.event = name_id(in),
                        .value = in[2],
                        .volume = in[3],
                        .position = {in[4], in[5], in[6]},
                        .distances = {in[7], in[8]}};
    });
}

}  // namespace qv_audio::packed_feed
