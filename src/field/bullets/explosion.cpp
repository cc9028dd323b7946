/*
 * Works out the radius, damage and critical state of an explosion once, when it is made, and turns
 * the result into an area of fire. Make lets Origin find the tower and the shot and asks it for
 * the bonuses; both ToArea then take over the finished numbers. Show and NotifyExplosionKill also
 * serve blasts that strike without an area.
 */
#include "field/bullets/explosion.h"

#include "catalog/damage/damage_int_math.h"
#include "combat/statuses/damage_lifecycle_service.h"
#include "engine/content/assets.h"
#include "field/bullets/bullet_effect_manager.h"
#include "field/bullets/projectile_runtime_service.h"
#include "field/entities/tower_base.h"
#include "meta/achievement_events.h"
#include "skills/catalogue/global_bonus_skills.h"
#include "skills/catalogue/skill_rocket_model.h"

namespace game {
namespace {

// However much widens it.
constexpr float kLargestRadius = 10;

// The tower that an explosion belongs to, and the shot whose speed and criticals count for it.
class Origin {
public:
    // A tower given by the caller wins over the one that fired the shot. Without a shot, a tower
    // that has its unit state fills next_, and shot_ points there.
    Origin(TowerBase* tower, const BulletInfo* shot) : tower_(tower), shot_(shot) {
        if (!tower_ && shot_ && shot_->sourceObj) tower_ = shot_->sourceObj->TryGet<TowerBase>();
        if (shot_ || !tower_ || !tower_->UnitState()) return;
        tower_->FillBulletInfo(next_);
        shot_ = &next_;
    }
    // shot_ may point at this object's own next_, and a copy would still point into the first one.
    Origin(const Origin&) = delete;
    Origin& operator=(const Origin&) = delete;

    TowerBase* Tower() const { return tower_; }

    // The flat bonus comes before the relative one: base 2 with 0.5 flat and a bonus of 0.5 gives
    // 2.5 * 1.5 = 3.75. The firework counts even without a tower.
    float Radius(float base) const {
        float flat = 0, percent = Skill_Firework::GlobalExplosionRadiusBonus;
        if (ProjectileRuntimeService* items = Items())
            items->AccumulateExplosionRadiusBonuses(tower_, shot_, flat, percent);
        return std::min(kLargestRadius, std::max(0.0f, base + flat) * std::max(0.0f, 1 + percent));
    }

    // The order is flat bonus, relative bonus, critical multiplier, rocket model: 10 with 2 flat,
    // a bonus of 0.5 and a critical of 2 gives 12, 18, then 36 before the last. Without a tower or
    // its service the base comes back without bonuses, and isCritical keeps its value.
    std::int32_t Damage(std::int32_t base, bool& isCritical) const {
        ProjectileRuntimeService* items = Items();
        if (base < 1 || !items) return std::max(0, base);
        float percent = 0, multiplier = 1;
        items->AccumulateExplosionDamageBonuses(tower_, percent);
        std::int32_t damage = DamageIntMath::Multiply(
            DamageIntMath::Add(base, items->ResolveExplosionFlatDamage(tower_)), 1 + percent);
        isCritical = items->TryRollExplosionCritical(tower_, shot_, multiplier);
        if (isCritical) damage = DamageIntMath::Multiply(damage, std::max(1.0f, multiplier));
        return Skill_RocketModel::GetModifiedExplosionDamage(damage, &tower_->Object());
    }

private:
    ProjectileRuntimeService* Items() const { return tower_ ? tower_->ProjectileRuntime() : nullptr; }

    TowerBase* tower_;
    const BulletInfo* shot_;
    BulletInfo next_;
};

// What both kinds of area have in common.
template <class Area>
void Fill(const Explosion& explosion, Area& area) {
    area.scale = explosion.radius;
    area.isExplosion = true;
}

}  // namespace

Explosion Explosion::Make(TowerBase* tower, const BulletInfo* shot, float baseRadius,
                          std::int32_t baseDamage) {
    const Origin origin(tower, shot);
    Explosion made{.tower = origin.Tower(), .radius = origin.Radius(baseRadius)};
    made.damage = origin.Damage(baseDamage, made.isCritical);
    return made;
}

float Explosion::ResolveFinalRadius(TowerBase* tower, const BulletInfo* shot, float baseRadius) {
    return Origin(tower, shot).Radius(baseRadius);
}

RuntimeAreaSpawn Explosion::ToArea() const {
    RuntimeAreaSpawn area{.damage = damage, .damageType = DamageType::Fire, .isCritical = isCritical};
    Fill(*this, area);
    return area;
}

AreaBulletSpawn Explosion::ToArea(BulletInfo& info) const {
    // The new value is built in full before it is assigned, so the id can be moved out of the old
    // info; the rest of that info is lost. A rate of 100 with a multiplier of 1 marks the hit as
    // critical without raising the damage a second time. The area below points at info, which must
    // therefore outlive it.
    info = {.standPoint = UnitStandPoint::Gun,
            .damage = damage,
            .sourceID = std::move(info.sourceID),
            .CriHitRate = isCritical ? 100.0f : 0.0f,
            .CriHitDamage = 1,
            .damageType = DamageType::Fire};
    AreaBulletSpawn area{.info = &info,
                         .sourceObject = tower ? &tower->Object() : nullptr,
                         .sourceTower = tower,
                         .useProvidedBulletInfoDirectly = true};
    Fill(*this, area);
    return area;
}

void Explosion::Show(Vector3 position, float radius) {
    const Ref<SceneObject> blast = Load<SceneObject>("Prefabs/Effect/BulletRuntime/FX_Bullet_Explosion");
    if (BulletEffectManager* effects = BulletEffectManager::Instance())
        effects->Play({.Config = BulletVisualEffectConfig::CreateAreaPulse(blast.Get()),
                       .BulletPosition = position,
                       .RootScale = {radius, radius, 1}});
}

// A null tower skips only its own listeners; the achievement hears of the kills in either case.
void Explosion::NotifyExplosionKill(TowerBase* tower, EnemyBase* enemy, std::int32_t killCount) {
    if (DamageLifecycleService* items = tower ? tower->DamageLifecycle() : nullptr)
        items->NotifyDamageLifecycleExplosionKill(tower, enemy);
    AchievementEvents::TriggerExplosionKillCount(killCount);
}

}  // namespace game
