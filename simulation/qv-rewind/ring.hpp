#pragma once

#include <cstddef>
#include <vector>

#include "qv-base/fatal.hpp"

namespace qv_rewind {

// The newest so many items. All its memory is taken when it is made.
template <typename T>
class Ring {
public:
    explicit Ring(std::size_t capacity) : slots_(capacity) {
        if (capacity == 0) qv_base::fatal("assertion failed: capacity > 0");
    }

    std::size_t size() const { return count_; }

    // Number 0 is the oldest item; null behind the newest.
    const T* get(std::size_t number) const { return number < count_ ? &slots_[slot(number)] : nullptr; }

    // Takes the place of the oldest item when the ring is full.
    void push(const T& item) {
        slots_[slot(count_)] = item;
        if (count_ < slots_.size()) {
            ++count_;
        } else {
            oldest_ = slot(1);
        }
    }

    // Forgets the newest items, down to `count` of them.
    void cut(std::size_t count) {
        if (count < count_) count_ = count;
    }

private:
    std::size_t slot(std::size_t number) const { return (oldest_ + number) % slots_.size(); }

    std::vector<T> slots_;
    std::size_t oldest_ = 0;
    std::size_t count_ = 0;
};

}  // namespace qv_rewind
