#pragma once

#include <atomic>
#include <cstdint>
#include <cstdlib>
#include <new>

// Counts what a benchmark's program allocates: once a race runs, that should be nothing. It replaces the operators of
// the whole program, so one source of it includes this.
namespace qv_base {

inline std::atomic<std::uint64_t> allocations = 0;

}  // namespace qv_base

[[gnu::noinline]] void* operator new(std::size_t size) {
    ++qv_base::allocations;
    if (void* memory = std::malloc(size)) return memory;
    throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* memory) noexcept {
    std::free(memory);
}
[[gnu::noinline]] void operator delete(void* memory, std::size_t) noexcept {
    std::free(memory);
}
