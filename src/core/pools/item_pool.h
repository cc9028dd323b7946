#pragma once

#include "engine/base/error.h"
#include "engine/base/ref.h"

#include <algorithm>
#include <functional>
#include <vector>

namespace game {

// Keeps released components for the next use; the last released is the first to be used again. Releasing one
// twice fails and changes nothing.
template <class T>
class ItemPool {
public:
    struct Callbacks {
        std::function<T&()> create;
        std::function<void(T&)> get, release, destroy;
    };
    ItemPool(Callbacks callbacks, int capacity, int mostKept)
        : callbacks_(std::move(callbacks)), mostKept_(static_cast<std::size_t>(std::max(0, mostKept))) {
        kept_.reserve(static_cast<std::size_t>(std::max(0, capacity)));
    }

    T& Get() {
        T* item = nullptr;
        // What was destroyed while it lay here is dropped.
        while (!item && !kept_.empty()) {
            item = kept_.back().Get();
            kept_.pop_back();
        }
        if (!item) item = &callbacks_.create();
        callbacks_.get(*item);
        return *item;
    }
    void Release(T& item) {
        if (std::ranges::find(kept_, Ref<T>(item)) != kept_.end())
            engine::ThrowInvalidOperation(
                "Trying to release an object that has already been released to the pool.");
        callbacks_.release(item);
        if (kept_.size() < mostKept_)
            kept_.push_back(item);
        else
            callbacks_.destroy(item);
    }
    std::size_t CountKept() const { return kept_.size(); }

private:
    template <class U>
    using Ref = engine::Ref<U>;
    Callbacks callbacks_;
    std::size_t mostKept_;
    std::vector<Ref<T>> kept_;
};

}  // namespace game
