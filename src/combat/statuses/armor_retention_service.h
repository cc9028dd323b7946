#pragma once

#include <functional>
#include <memory>
#include <string>

#include "combat/unit_state/contributions/contribution_handles.h"
#include "core/prelude.h"
#include "engine/base/ordered_map.h"
#include "engine/base/ref.h"

namespace engine {
class SceneObject;
}

namespace game {

class ArmorStatusContent;
struct StatusSession;

// How much armor a unit keeps when a fight is over. Each key stands for one source, whose amount a later call
// replaces. What is global reaches every gene and every tower but the dragon, also those that come later.
class ArmorRetentionService {
public:
    ArmorRetentionService(const StatusSession& session, std::shared_ptr<ArmorStatusContent> content,
                          std::function<float(SceneObject*)> mechanicPercent);
    void Dispose();

    void Register(SceneObject* owner, AbilitySystemComponent* system);
    void Release(const SceneObject* owner);

    ArmorContributionHandle ApplyKeepArmor(SceneObject* owner, std::string_view sourceKey,
                                           std::int32_t amount);
    ArmorContributionHandle ApplyContribution(AbilitySystemComponent* target, const GameplaySource& source,
                                              ArmorContributionKind kind, std::int32_t amount);
    // In these three, 0 takes the key's share away.
    void SetKeepArmor(SceneObject* owner, std::string_view sourceKey, std::int32_t amount);
    void SetGlobalKeepArmor(std::string_view sourceKey, std::int32_t amount);
    void SetGlobalKeepArmorPercent(std::string_view sourceKey, float percent);
    void RemoveKeepArmor(SceneObject* owner, std::string_view sourceKey) {
        SetKeepArmor(owner, sourceKey, 0);
    }

    std::int32_t GetKeepArmor(const SceneObject* owner) const;
    float GetKeepArmorPercent(SceneObject* owner) const;
    float GetGlobalKeepArmorPercent(const SceneObject* owner) const;
    float GetGlobalKeepArmorPercent(std::string_view sourceKey) const;

private:
    struct Target {
        Ref<SceneObject> Owner;
        EntityHandle Entity;
    };

    AbilitySystemComponent* TryFind(const SceneObject* owner) const;
    AbilitySystemComponent* TryGetCurrent(const Target& target) const;
    std::int32_t GetGlobalAmount(std::string_view sourceKey) const;
    void ApplyGlobal(AbilitySystemComponent& target, std::string_view sourceKey, std::int32_t amount);

    const StatusSession& session_;
    std::shared_ptr<ArmorStatusContent> content_;
    std::function<float(SceneObject*)> mechanicPercent_;
    OrderedMap<std::string, std::int32_t> globalAmounts_;
    OrderedMap<std::string, float> globalPercents_;
    // By the owner's id.
    OrderedMap<std::int32_t, Target> targets_;
    bool disposed_ = false;
};

}  // namespace game
