#pragma once

#include "engine/base/ref.h"

#include <functional>
#include <unordered_set>
#include <vector>

namespace engine {

// Keeps released components, or other things that a Ref remembers, for the next use. The last released one is
// handed out first.
template <class T>
class ComponentPool {
public:
    struct Callbacks {
        std::function<T&()> create;
        // Before an item is handed out, new ones too.
        std::function<void(T&)> get;
        // Before it is kept or destroyed.
        std::function<void(T&)> release;
        // For what is released while the pool is full, and by Clear.
        std::function<void(T&)> destroy;
    };

    ComponentPool(Callbacks callbacks, std::size_t initialCapacity, std::size_t mostKept)
        : callbacks_(std::move(callbacks)), mostKept_(mostKept) {
        if (mostKept == 0) ThrowArgument("A pool must keep at least one item.", "mostKept");
        kept_.reserve(initialCapacity);
    }

    T& Get() {
        Ref<T> item;
        // What died in the meantime is passed over.
        while (!item && !kept_.empty()) {
            item = kept_.back();
            kept_.pop_back();
            keptIds_.erase(item.Id());
        }
        if (!item) item = callbacks_.create();
        T& taken = *item;
        if (callbacks_.get) callbacks_.get(taken);
        return taken;
    }

    // Releasing what is already here is an invalid-operation error, and nothing changes.
    void Release(T& item) {
        const Ref<T> ref(item);
        if (keptIds_.contains(ref.Id())) ThrowInvalidOperation("The item was already released to the pool.");
        if (callbacks_.release) callbacks_.release(item);
        if (kept_.size() < mostKept_) {
            kept_.push_back(ref);
            keptIds_.insert(ref.Id());
        } else if (callbacks_.destroy) {
            callbacks_.destroy(item);
        }
    }

    void Clear() {
        keptIds_.clear();
        for (const Ref<T>& item : std::exchange(kept_, {}))
            if (item && callbacks_.destroy) callbacks_.destroy(*item);
    }
    std::size_t KeptCount() const { return kept_.size(); }

private:
    Callbacks callbacks_;
    std::size_t mostKept_;
    std::vector<Ref<T>> kept_;
    std::unordered_set<std::int32_t> keptIds_;
};

}  // namespace engine
