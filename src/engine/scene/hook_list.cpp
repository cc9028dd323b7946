/*
 * Keeps members sorted by place and lets them come and go during a walk. Who leaves turns into a
 * hole, who joins waits in a second list, so neither shifts the indices of the walk. Tidy, which
 * runs as a walk begins, drops the holes and merges in the newcomers.
 */
#include "engine/scene/hook_list.h"

#include <algorithm>

namespace engine {

void HookList::Leave(Component& component) {
    const HookPlace place = HookPlace::Of(component);
    auto found =
        std::lower_bound(members_.begin(), members_.end(), place,
                         [](const Member& member, const HookPlace& key) { return member.place < key; });
    // A component that left and came back has a hole before its new entry.
    for (; found != members_.end() && found->place == place; ++found)
        if (found->component == &component) {
            found->component = nullptr;
            // Count subtracts the holes, so it is right even before the next Tidy.
            ++holes_;
            return;
        }
    std::erase_if(joining_, [&](const Member& member) { return member.component == &component; });
}

bool HookList::Has(const Component& component) const {
    const auto isIt = [&](const Member& member) { return member.component == &component; };
    return std::any_of(members_.begin(), members_.end(), isIt) ||
           std::any_of(joining_.begin(), joining_.end(), isIt);
}

void HookList::Tidy() {
    if (holes_ > 0) {
        std::erase_if(members_, [](const Member& member) { return !member.component; });
        holes_ = 0;
    }
    if (joining_.empty()) return;
    const auto precedes = [](const Member& a, const Member& b) { return a.place < b.place; };
    std::sort(joining_.begin(), joining_.end(), precedes);
    // Marks where the old sorted run ends; inplace_merge needs both runs sorted.
    const auto middle = static_cast<std::ptrdiff_t>(members_.size());
    members_.insert(members_.end(), joining_.begin(), joining_.end());
    joining_.clear();
    std::inplace_merge(members_.begin(), members_.begin() + middle, members_.end(), precedes);
}

}  // namespace engine
