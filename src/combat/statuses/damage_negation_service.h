#pragma once

#include <memory>
#include <string_view>
#include <unordered_map>

#include "combat/ability_system/values/handles.h"
#include "core/prelude.h"

namespace engine {
class SceneObject;
}

namespace game {

struct DamageInfo;
struct DamageNegateStatusContent;
struct StatusSession;

// The chance that an enemy's attack on a tower or gene does nothing. One part is set under keys; the
// sandbag's part grows with each attack of a fight.
class DamageNegationService {
public:
    DamageNegationService(const StatusSession& session,
                          std::shared_ptr<const DamageNegateStatusContent> content)
        : session_(session), content_(std::move(content)) {}
    void Dispose();

    // In percent; 0 takes the key's share away.
    void SetChancePercent(SceneObject* owner, std::string_view sourceKey, float chance);
    float GetChancePercent(const SceneObject* owner) const;

    // The sandbag's chances are fractions, 0 to 1.
    float GetSandbagChance(const SceneObject* owner) const;
    // True when the chance has grown.
    bool RecordSandbagHit(const SceneObject* owner);
    void SetSandbagMaximum(float maximum);
    void ResetSandbagCombatState() { sandbagHits_.clear(); }
    void Release(EntityHandle entity) { sandbagHits_.erase(entity); }

private:
    float SandbagChanceAfter(std::int32_t hits) const;

    const StatusSession& session_;
    std::shared_ptr<const DamageNegateStatusContent> content_;
    // Whole percents: a sum of hundredths would need one step too many to reach the maximum.
    std::unordered_map<EntityHandle, std::int32_t> sandbagHits_;
    float sandbagMaximum_ = 0;
    bool disposed_ = false;
};

// The same for whoever has only the unit's object.
struct DamageNegationRules {
    static void SetDamageNegateChance(SceneObject* owner, std::string_view sourceKey, float chance);
    static float GetDamageNegateChance(const SceneObject* owner);
    static float GetSandbagChance(const SceneObject* owner);
    static bool CanReceiveSandbagEffect(const SceneObject* owner);
    static void RecordSandbagHit(SceneObject* owner);
    // Rolls, and on success makes the hit one of no damage.
    static void TryNegateIncomingDamage(const SceneObject* owner, DamageInfo& hit);
};

}  // namespace game
