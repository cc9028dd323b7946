#pragma once

#include <cstddef>

namespace engine {

// Asks the processor for memory that will be read soon. A loop over thousands of scattered objects spends
// most of its time waiting for them one by one; asked for ahead, they come side by side. Nothing is read, so
// any address will do, null too.
inline void Prefetch(const void* address) {
    __builtin_prefetch(address);
}

// The same for all of an object, as far as its static type reaches.
template <class T>
void PrefetchWhole(const T* object) {
    constexpr std::size_t kCacheLine = 64;
    if (!object) return;
    const auto* bytes = reinterpret_cast<const char*>(object);
    for (std::size_t offset = 0; offset < sizeof(T); offset += kCacheLine) Prefetch(bytes + offset);
    Prefetch(bytes + sizeof(T) - 1);
}

// For a value whose address is private: reading it fetches it, and this keeps the compiler from dropping the
// read.
template <class T>
void ReadNow(T value) {
    [[maybe_unused]] volatile T kept = value;
}

}  // namespace engine
