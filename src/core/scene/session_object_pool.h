#pragma once

#include "engine/base/error.h"

#include <cstddef>
#include <memory>
#include <vector>

namespace game {

// Short-lived objects of one combat session, kept for the next use. The last one returned comes out first. It
// has no upper bound while it is open; a closed pool refuses to lend and drops what it is given.
template <class T>
class SessionObjectPool {
public:
    using Pointer = std::unique_ptr<T>;

    explicit SessionObjectPool(int initialCapacity) {
        if (initialCapacity > 0) items_.reserve(static_cast<std::size_t>(initialCapacity));
    }

    // Opens the pool with fresh objects.
    template <class Factory>
    void Initialize(int initialCount, Factory&& factory) {
        items_.clear();
        isOpen_ = true;
        for (int i = 0; i < initialCount; ++i) items_.push_back(factory());
    }

    template <class Factory>
    Pointer Rent(Factory&& factory) {
        if (!isOpen_) engine::ThrowInvalidOperation("会话对象池尚未初始化或已经停机。");
        if (items_.empty()) return factory();
        Pointer item = std::move(items_.back());
        items_.pop_back();
        return item;
    }

    // False, and the item stays with its owner, when the pool is closed.
    bool TryReturn(Pointer&& item) {
        if (!isOpen_) return false;
        items_.push_back(std::move(item));
        return true;
    }

    void Shutdown() {
        isOpen_ = false;
        items_.clear();
    }

    std::size_t Count() const { return items_.size(); }

private:
    std::vector<Pointer> items_;
    bool isOpen_ = false;
};

}  // namespace game
