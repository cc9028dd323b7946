#include "skills/services/timed_skill_service.h"

#include "combat/ability_system/component/ability_system_component.h"
#include "combat/statuses/effects/skill_statuses.h"
#include "combat/statuses/status_session.h"
#include "field/entities/tower_base.h"
#include "field/obstacles/obstacle_runtime_service.h"
#include "skills/services/timed_skill_projection_service.h"

namespace game {
namespace {

SceneObject* ObjectOf(const TowerBase* tower) {
    return tower ? &tower->Object() : nullptr;
}

}  // namespace

struct TimedSkillService::Target {
    // Null when the unit can take no effect.
    AbilitySystemComponent* system = nullptr;
    Ref<SceneObject> owner;
    EntityHandle entity;
    GameplaySource source;
};

TimedSkillService::TimedSkillService(const StatusSession& session,
                                     std::shared_ptr<const TimedSkillStatusContent> content,
                                     const TimedSkillProjectionService& projections,
                                     std::function<bool(SceneObject*)> hasLinkedTargetChasing)
    : session_(session),
      definitions(std::move(content)),
      projections_(projections),
      hasLinkedTargetChasing_(std::move(hasLinkedTargetChasing)) {}

TimedSkillService::Target TimedSkillService::Resolve(SceneObject* owner, std::string_view sourceKey) const {
    AbilitySystemComponent* system = disposed || !owner ? nullptr : session_.Ensure(owner);
    if (disposed || !system || !system->IsOperational()) return {};
    return {system, owner, system->Owner(), session_.SourceForKey(session_.environment, sourceKey)};
}

// The first of two effects may have ended the unit.
bool TimedSkillService::IsCurrent(const Target& target) const {
    return Find(target.owner.Get()) == target.system && target.system->Owner() == target.entity;
}

AbilitySystemComponent* TimedSkillService::Find(const SceneObject* owner) const {
    AbilitySystemComponent* system = disposed || !owner ? nullptr : session_.Find(owner);
    return system && system->IsOperational() ? system : nullptr;
}

void TimedSkillService::ApplyCoalTimedBuff(TowerBase* tower, float magnitude, float duration) {
    const Target target = Resolve(ObjectOf(tower), "Skill.Coal");
    if (!target.system) return;
    target.system->ApplyEffect(definitions->CreateCoalAttackSpec(target.source, duration, magnitude));
    if (IsCurrent(target))
        target.system->ApplyEffect(
            definitions->CreateCoalAttackSpeedSpec(target.source, duration, magnitude));
}

void TimedSkillService::ApplyEdibleOilTimedBuff(TowerBase* tower, float magnitude, float duration) {
    if (const Target target = Resolve(ObjectOf(tower), "Skill.EdibleOil"); target.system)
        target.system->ApplyEffect(definitions->CreateEdibleOilSpec(target.source, duration, magnitude));
}

void TimedSkillService::ApplyGildedFireTimedBuff(TowerBase* tower, float magnitude, float duration) {
    if (const Target target = Resolve(ObjectOf(tower), "SkillBond.GildedFire"); target.system)
        target.system->ApplyEffect(definitions->CreateGildedFireSpec(target.source, duration, magnitude));
}

void TimedSkillService::RemoveGildedFire(TowerBase* tower) {
    AbilitySystemComponent* system = Find(ObjectOf(tower));
    if (const ActiveGameplayEffect* effect =
            system ? system->TryGetTargetEffect(definitions->GildedFire) : nullptr)
        system->RemoveEffect(effect->handle, GameplayEffectRemovalReason::SourceRemoved);
}

bool TimedSkillService::HasGildedFire(const TowerBase* tower) const {
    const AbilitySystemComponent* system = Find(ObjectOf(tower));
    return system && system->TryGetTargetEffect(definitions->GildedFire);
}

bool TimedSkillService::TracksWithoutRadar(TowerBase& tower, const AbilitySystemComponent& system) const {
    if (hasLinkedTargetChasing_ && hasLinkedTargetChasing_(&tower.Object())) return true;
    if (tower.Obstacles() && tower.Obstacles()->HasSeekerTracking(&tower.Object())) return true;
    bool tracks = tower.isChaseTarget;
    if (const ActiveGameplayEffect* radar = system.TryGetTargetEffect(definitions->RadarTracking))
        projections_.TryGetOriginalTracking(system.Owner(), radar->handle, tracks);
    return tracks;
}

void TimedSkillService::ApplyRadarTracking(TowerBase* tower, float duration,
                                           float existingTrackingDamageBonusPercent) {
    const Target target = Resolve(ObjectOf(tower), "Skill.Radar");
    if (!target.system) return;
    const float bonus =
        TracksWithoutRadar(*tower, *target.system) ? std::max(existingTrackingDamageBonusPercent, 0.0f) : 0;
    target.system->ApplyEffect(definitions->CreateRadarDamageSpec(target.source, duration, bonus));
    if (IsCurrent(target))
        target.system->ApplyEffect(definitions->CreateRadarTrackingSpec(target.source, duration));
}

bool TimedSkillService::HasRadarTracking(const SceneObject* owner) const {
    return definitions->HasRadarTracking(Find(owner));
}

bool TimedSkillService::TryGetRadarDamageBonus(const TowerBase* tower, float& bonusPercent) const {
    const AbilitySystemComponent* system = Find(ObjectOf(tower));
    const ActiveGameplayEffect* effect =
        system ? system->TryGetTargetEffect(definitions->RadarDamage) : nullptr;
    bonusPercent = effect ? std::max(0.0f, effect->magnitude) : 0;
    return bonusPercent > 0;
}

void TimedSkillService::ApplyPuffSpikes(SceneObject* owner, std::int32_t stack, float duration) {
    if (const Target target = Resolve(owner, "Skill.PuffSpikes"); target.system)
        target.system->ApplyEffect(definitions->CreatePuffSpikesSpec(target.source, duration, stack));
}

}  // namespace game
