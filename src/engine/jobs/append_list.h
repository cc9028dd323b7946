#pragma once

#include <algorithm>
#include <atomic>
#include <cstddef>
#include <span>
#include <utility>
#include <vector>

namespace engine {

// Results that several jobs add to at once, into room reserved before. Their order differs from run to run:
// sort them by a total order before use.
template <class T>
class AppendList {
public:
    // Drops what is there.
    void Reset(std::size_t capacity) {
        items_.resize(capacity);
        count_.store(0, std::memory_order_relaxed);
    }
    // False when the room is used up.
    bool TryAppend(T item) {
        const std::size_t index = count_.fetch_add(1, std::memory_order_relaxed);
        if (index >= items_.size()) return false;
        items_[index] = std::move(item);
        return true;
    }
    // After the jobs are done.
    std::span<T> Items() { return {items_.data(), std::min(count_.load(), items_.size())}; }
    // How many were offered: more than Items() holds when the room was too small.
    std::size_t Offered() const { return count_.load(); }

private:
    std::vector<T> items_;
    std::atomic<std::size_t> count_ = 0;
};

}  // namespace engine
