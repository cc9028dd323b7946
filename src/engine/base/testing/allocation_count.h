#pragma once

#include <cstdint>
#include <cstdlib>
#include <new>

// For benchmarks: counts what is allocated. Include it in one file of a program, since it replaces new and
// delete.
namespace engine {
inline std::int64_t allocationCount = 0;
}

// Not inlined: g++ 12 would take malloc and delete for a mismatched pair.
[[gnu::noinline]] void* operator new(std::size_t size) {
    ++engine::allocationCount;
    if (void* memory = std::malloc(size)) return memory;
    throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* memory) noexcept {
    std::free(memory);
}
[[gnu::noinline]] void operator delete(void* memory, std::size_t) noexcept {
    std::free(memory);
}
