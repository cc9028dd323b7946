#pragma once

#include "engine/scene/component.h"

#include <compare>

namespace engine {

// The place of a component in every hook: by order number, then by age.
struct HookPlace {
    int order;
    std::int32_t id;
    auto operator<=>(const HookPlace&) const = default;
    static HookPlace Of(const Component& component) {
        return {component.Class().Order(), component.InstanceId()};
    }
};

// The live components that want one kind of update. Components may join and leave while it is walked: who
// joins waits for the next walk, who leaves is not called any more.
class HookList {
public:
    void Join(Component& component) { joining_.push_back({HookPlace::Of(component), &component}); }
    void Leave(Component& component);

    // Calls run(component) for each. `run` must not throw.
    template <class Run>
    void Walk(Run&& run) {
        Tidy();
        for (std::size_t i = 0; i < members_.size(); ++i)
            if (Component* component = members_[i].component) run(*component);
    }
    std::size_t Count() const { return members_.size() - holes_ + joining_.size(); }
    bool Has(const Component& component) const;

private:
    // The place is kept beside the pointer, so that a member whose component is gone still sorts.
    struct Member {
        HookPlace place;
        Component* component;
    };
    void Tidy();

    std::vector<Member> members_;
    std::vector<Member> joining_;
    std::size_t holes_ = 0;
};

}  // namespace engine
