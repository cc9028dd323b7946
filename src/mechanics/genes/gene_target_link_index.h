#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <unordered_map>
#include <vector>

#include "core/prelude.h"
#include "engine/base/error.h"

namespace game {

// The links that point at each unit, by the id of its object, oldest first.
template <class Link>
class GeneTargetLinkIndex {
public:
    using LinkPtr = std::shared_ptr<Link>;

    void Add(std::int32_t targetId, LinkPtr link) {
        if (!link) ThrowArgumentNull("link");
        links_[targetId].push_back(std::move(link));
    }
    void Remove(std::int32_t targetId, const LinkPtr& link) {
        const auto found = links_.find(targetId);
        if (found != links_.end() && std::erase(found->second, link) > 0 && found->second.empty())
            links_.erase(found);
    }
    // Good until the next change of that unit's links.
    std::span<const LinkPtr> Get(std::int32_t targetId) const {
        const auto found = links_.find(targetId);
        return found != links_.end() ? found->second : std::span<const LinkPtr>();
    }
    void Clear() { links_.clear(); }

private:
    std::unordered_map<std::int32_t, std::vector<LinkPtr>> links_;
};

}  // namespace game
