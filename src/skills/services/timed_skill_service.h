#pragma once

#include "core/prelude.h"

#include <functional>
#include <memory>
#include <string_view>

namespace engine {
class SceneObject;
}

namespace game {

class AbilitySystemComponent;
class TimedSkillProjectionService;
class TowerBase;
struct StatusSession;
struct TimedSkillStatusContent;

// Gives units the bonuses of skills that last some seconds. They hold only in combat and end with it.
// Magnitudes are percentages; a second application adds its time, but for edible oil, which keeps its end.
class TimedSkillService {
public:
    TimedSkillService(const StatusSession& session, std::shared_ptr<const TimedSkillStatusContent> content,
                      const TimedSkillProjectionService& projections,
                      std::function<bool(SceneObject*)> hasLinkedTargetChasing = {});
    // Effects that were applied stay with the ability system.
    void Dispose() { disposed = true; }

    // Attack and attack speed.
    void ApplyCoalTimedBuff(TowerBase* tower, float magnitude, float duration);
    // Attack speed.
    void ApplyEdibleOilTimedBuff(TowerBase* tower, float magnitude, float duration);
    // Attack.
    void ApplyGildedFireTimedBuff(TowerBase* tower, float magnitude, float duration);
    void RemoveGildedFire(TowerBase* tower);
    bool HasGildedFire(const TowerBase* tower) const;
    // The tower's shots track. One that tracked already gains attack instead.
    void ApplyRadarTracking(TowerBase* tower, float duration, float existingTrackingDamageBonusPercent);
    bool HasRadarTracking(const SceneObject* owner) const;
    bool TryGetRadarDamageBonus(const TowerBase* tower, float& bonusPercent) const;
    void ApplyPuffSpikes(SceneObject* owner, std::int32_t stack, float duration);

private:
    struct Target;
    Target Resolve(SceneObject* owner, std::string_view sourceKey) const;
    bool IsCurrent(const Target& target) const;
    AbilitySystemComponent* Find(const SceneObject* owner) const;
    bool TracksWithoutRadar(TowerBase& tower, const AbilitySystemComponent& system) const;

    const StatusSession& session_;
    std::shared_ptr<const TimedSkillStatusContent> definitions;
    const TimedSkillProjectionService& projections_;
    std::function<bool(SceneObject*)> hasLinkedTargetChasing_;
    bool disposed = false;
};

}  // namespace game
