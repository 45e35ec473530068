/*
 * Keeps up to N elements in an array inside the object, of which the first size_ count. Adding to
 * a full list does nothing, while reading and removing check no bounds, so the caller must keep to
 * places below size(). Removed elements are not destroyed but stay in the array until overwritten.
 */
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <initializer_list>

namespace qv_ai {

// A list with room for N elements of its own: it never allocates. What finds no room is left out.
template <typename T, std::size_t N>
class BoundedList {
public:
    using value_type = T;
    using const_iterator = const T*;

    constexpr BoundedList() = default;
    constexpr BoundedList(std::initializer_list<T> elements) {
        for (const T& element : elements) push_back(element);
    }

    constexpr T* begin() { return elements_.data(); }
    constexpr T* end() { return elements_.data() + size_; }
    constexpr const T* begin() const { return elements_.data(); }
    constexpr const T* end() const { return elements_.data() + size_; }
    constexpr T* data() { return begin(); }
    constexpr const T* data() const { return begin(); }
    constexpr std::size_t size() const { return size_; }
    constexpr bool empty() const { return size_ == 0; }
    constexpr bool is_full() const { return size_ == N; }

    constexpr T& operator[](std::size_t i) { return elements_[i]; }
    constexpr const T& operator[](std::size_t i) const { return elements_[i]; }
    constexpr const T& front() const { return elements_[0]; }
    // Needs a list that is not empty, as does pop_back(): size_ is unsigned and would wrap below
    // 0.
    constexpr const T& back() const { return elements_[size_ - 1]; }

    constexpr void clear() { size_ = 0; }
    constexpr void pop_back() { --size_; }
    constexpr void push_back(const T& element) {
        if (!is_full()) elements_[size_++] = element;
    }
    constexpr void insert(std::size_t place, const T& element) {
        if (is_full()) return;
        // Copies from the back, because the ranges overlap: inserting 3 at place 2 of {1, 2, 4}
        // moves the 4 up before the 3 is written. The place may equal size(), which appends.
        std::copy_backward(begin() + place, end(), end() + 1);
        elements_[place] = element;
        ++size_;
    }
    constexpr void erase(std::size_t place) {
        std::copy(begin() + place + 1, end(), begin() + place);
        --size_;
    }

private:
    std::array<T, N> elements_ = {};
    std::size_t size_ = 0;
};

}  // namespace qv_ai
