#pragma once

#include "combat/statuses/status_session.h"

#include <memory>
#include <unordered_map>

// What the services share whose genes provide something over links.
namespace game {

// The genes that provide one kind of thing, by the instance ids of their objects.
template <class Provided>
class LinkSources {
public:
    struct Registration {
        Ref<SceneObject> OwnerObject;
        EntityHandle Entity;
        Provided Providers;
    };
    using RegistrationPtr = std::shared_ptr<const Registration>;

    explicit LinkSources(const StatusSession& session) : session_(session) {}

    void Add(SceneObject& owner, EntityHandle entity, const Provided& providers) {
        sources_[owner.InstanceId()] =
            std::make_shared<Registration>(Registration{&owner, entity, providers});
    }
    bool Remove(std::int32_t objectId) { return sources_.erase(objectId) > 0; }
    void Clear() { sources_.clear(); }

    // Null unless the gene is still the one that was registered.
    RegistrationPtr FindLive(std::int32_t objectId) const {
        const auto found = sources_.find(objectId);
        if (found == sources_.end()) return nullptr;
        const Registration& source = *found->second;
        return source.OwnerObject && session_.IsCurrent(source.OwnerObject.Get(), source.Entity)
                   ? found->second
                   : nullptr;
    }

private:
    const StatusSession& session_;
    std::unordered_map<std::int32_t, RegistrationPtr> sources_;
};

// A unit that receives, and the passive ability through which it hears of events.
struct LinkTarget {
    Ref<SceneObject> OwnerObject;
    EntityHandle Entity;
    AbilityHandle Ability;

    // Granting runs ability code, which may release the unit: the ability is taken back when it has.
    bool EnsureAbility(const StatusSession& session, AbilitySystemComponent& system, std::string_view assetId,
                       std::string_view displayName);
};

}  // namespace game
