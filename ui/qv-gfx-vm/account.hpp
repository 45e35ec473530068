#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <utility>

namespace qv_gfx_vm {

// What the scripts of one movie may use, so that a runaway or hostile movie ends with a message instead of taking the
// game down. Actions are counted one by one. Everything else whose cost a script can choose (texts, arrays, clips,
// searches) says beforehand how many bytes it is about to handle, and is left undone when there is no room for it.
//
// A script that overdraws fails at the next action, and so does everything after it until the game calls again.
class Account {
public:
    static constexpr std::uint64_t most_steps = 5'000'000;
    static constexpr std::size_t most_work = std::size_t{256} << 20;    // bytes handled in one call from the game
    static constexpr std::size_t most_memory = std::size_t{512} << 20;  // bytes of one movie

    // What things count as, beside the letters of texts.
    static constexpr std::size_t element = 16;  // of an array; also one operation of a frame, or one clip searched
    static constexpr std::size_t object = 64;
    static constexpr std::size_t clip = 4096;  // a clip also costs time in every later tick

    bool step() { return ++steps_ <= step_limit_; }

    // Whether there is room to read, compare or search so much; make() also counts it as held from now on.
    [[nodiscard]] bool spend(std::size_t bytes) {
        work_ += bytes;
        return work_ <= most_work || overdraw("step budget exhausted");
    }
    [[nodiscard]] bool make(std::size_t bytes) {
        made_ += bytes;
        return spend(bytes) && (held_ + made_ <= most_memory || overdraw("out of memory"));
    }
    // For the values that one action moves. A few are paid for with its step.
    [[nodiscard]] bool pay_for(std::size_t values) { return values <= few || spend(values * element); }
    // For small things, which are made even when there is no room: the script ends at its next action.
    void charge(std::size_t bytes) { static_cast<void>(make(bytes)); }
    void unmake(std::size_t bytes) { made_ -= bytes; }  // given back at once

    bool is_overdrawn() const { return steps_ > step_limit_; }
    bool has_room() const { return step_limit_ != 0; }  // even without steps left, timelines go on
    std::string_view reason() const { return reason_; }
    std::uint64_t steps() const { return steps_; }

    // Each call from the game starts with a fresh account of work, those that run scripts also with one of steps.
    void begin_call() {
        work_ = 0;
        step_limit_ = most_steps;
        reason_ = "step budget exhausted";
    }
    void reset_steps() { steps_ = 0; }

    // Collecting pays once as much was made as is held, but not for small change. It cannot wait for that when the next
    // call might run out of memory before.
    bool collection_is_due() const {
        const bool next_call_may_lack_room = held_ + made_ + most_work > most_memory;
        return made_ > smallest_collection && (made_ > held_ || next_call_may_lack_room);
    }
    // What is left is what scripts can reach, and the events that the game has not taken out yet.
    void collected(std::size_t held, std::size_t events) {
        held_ = held + events;
        events_ = events;
        made_ = 0;
    }
    void events_were_taken() { held_ -= std::exchange(events_, 0); }

private:
    static constexpr std::size_t few = 32;
    static constexpr std::size_t smallest_collection = std::size_t{1} << 20;

    bool overdraw(std::string_view reason) {
        if (step_limit_ != 0) reason_ = reason;
        step_limit_ = 0;
        if (steps_ == 0) steps_ = 1;  // even before the first action
        return false;
    }

    std::uint64_t steps_ = 0;
    std::uint64_t step_limit_ = most_steps;
    std::size_t work_ = 0;
    std::size_t made_ = 0;    // since the last collection
    std::size_t held_ = 0;    // after it
    std::size_t events_ = 0;  // of these, by events
    std::string_view reason_ = "step budget exhausted";
};

}  // namespace qv_gfx_vm
