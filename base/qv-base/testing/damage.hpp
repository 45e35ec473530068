#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <exception>
#include <span>
#include <vector>

#include "qv-base/fatal.hpp"

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/common_interface_defs.h>
extern "C" int __sanitizer_install_malloc_and_free_hooks(void (*on_malloc)(const volatile void*, std::size_t),
                                                         void (*on_free)(const volatile void*));
#endif

namespace qv_base {

namespace damage_detail {

// What the reader is being fed, for the message of whatever ends the program.
inline std::array<char, 80> current_case;

// Bytes that the running read may still ask for. No read runs when it is negative.
inline thread_local std::int64_t memory_left = -1;

#ifdef __SANITIZE_ADDRESS__
inline void print_current_case() {
    std::fprintf(stderr, "damage test: %s\n", current_case.data());
}

// Ends the program before the memory is filled, which could take all that the machine has.
inline void count_allocation(const volatile void*, std::size_t size) {
    if (memory_left < 0) return;
    if (size <= static_cast<std::uint64_t>(memory_left)) {
        memory_left -= static_cast<std::int64_t>(size);
        return;
    }
    memory_left = -1;
    std::fprintf(stderr, "damage test: too much memory asked for, %zu bytes in this call\n", size);
    print_current_case();
    __sanitizer_print_stack_trace();
    std::abort();
}

inline const bool hooks_are_installed = [] {
    __sanitizer_set_death_callback(print_current_case);
    return __sanitizer_install_malloc_and_free_hooks(count_allocation, [](const volatile void*) {}) != 0;
}();
#endif

// Whether the reader accepts the bytes. What it may not do fails the test.
template <typename Read>
bool accepts(Read& read, std::span<const std::uint8_t> bytes) {
    // Room for fixed tables, and for files that unpack to many times their size.
    const auto allowance = (std::int64_t{1} << 20) + 100 * static_cast<std::int64_t>(bytes.size());
    const std::clock_t start = std::clock();
    bool accepted = false;
    try {
        memory_left = allowance;
        accepted = static_cast<bool>(read(bytes));
        memory_left = -1;
    } catch (const std::exception& exception) {
        memory_left = -1;
        ADD_FAILURE() << current_case.data() << ": the reader throws: " << exception.what();
    }
    const auto seconds = static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
    EXPECT_LT(seconds, 1.0) << current_case.data() << ": the reader takes too much processor time";
    return accepted;
}

}  // namespace damage_detail

// For a file that was crafted to cost a reader more time or memory than its size explains: it is read once, within the
// same limits as in the damage test, and may be accepted or refused.
template <typename Read>
void expect_reads_cheaply(std::span<const std::uint8_t> crafted, Read read) {
    const FatalThrows fatal_throws;
    std::snprintf(damage_detail::current_case.data(), damage_detail::current_case.size(), "crafted file of %zu bytes",
                  crafted.size());
    damage_detail::accepts(read, crafted);
}

// The test that every reader of a file format takes part in: it reads a valid file cut at every length, and with every
// byte changed to several values (samples of both when the file is large). Each time the reader has to give a value or
// an error, quickly, and without far more memory than the file's size explains. Reads outside the bytes and too much
// memory are seen in builds with address checks; they end the program with the case that led there.
//
// `read` takes the bytes and returns what can be asked whether they were accepted, such as a std::expected. It has to
// accept the undamaged file: otherwise the damage would not get far into the reader.
template <typename Read>
void expect_survives_damage(std::span<const std::uint8_t> valid, Read read) {
    using namespace damage_detail;
    const FatalThrows fatal_throws;  // a file can never be the reason to end the program
    const auto next = [&](std::size_t position) {
        constexpr std::size_t header_size = 512;  // where every byte counts
        return position + (position < header_size ? 1 : std::max<std::size_t>(1, valid.size() / 1000));
    };
    const auto describe = [](const char* format, auto... values) {
        std::snprintf(current_case.data(), current_case.size(), format, values...);
    };

    // Memory of exactly the right size lets the address checks see the first byte read too many.
    std::vector<std::uint8_t> changed(valid.begin(), valid.end());
    describe("undamaged, %zu bytes", valid.size());
    ASSERT_TRUE(accepts(read, changed)) << "the reader refuses the undamaged file";

    for (std::size_t length = 0; length < valid.size(); length = next(length)) {
        const std::vector<std::uint8_t> cut(valid.begin(), valid.begin() + static_cast<std::ptrdiff_t>(length));
        describe("cut to %zu of %zu bytes", length, valid.size());
        accepts(read, cut);
        if (testing::Test::HasFailure()) return;
    }
    for (std::size_t position = 0; position < valid.size(); position = next(position)) {
        const std::uint8_t original = valid[position];
        for (const int value : {0x00, 0x7F, 0x80, 0xFF, original + 1, original - 1}) {
            changed[position] = static_cast<std::uint8_t>(value);
            describe("byte %zu changed from 0x%02x to 0x%02x", position, unsigned{original},
                     unsigned{changed[position]});
            accepts(read, changed);
            if (testing::Test::HasFailure()) return;
        }
        changed[position] = original;
    }
}

}  // namespace qv_base
