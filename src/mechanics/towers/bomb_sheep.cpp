#include "mechanics/towers/bomb_sheep.h"

#include "catalog/black_board/game_black_board.h"
#include "catalog/damage/damage_int_math.h"
#include "engine/base/random.h"
#include "engine/base/scratch_list.h"
#include "field/bullets/bullet_runtime.h"
#include "field/bullets/explosion.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/tower_base.h"
#include "field/physics2d/light_collider.h"
#include "field/physics2d/light_physics_system.h"
#include "mechanics/towers/sheep_runtime_service.h"

#include <algorithm>

namespace game {
namespace {

constexpr const char* kDefaultSourceId = "BombSheep";
constexpr const char* kExplosionTemplate = "Bullet/Bullet_Explosion";

// A blast lingers, and the infected are replaced within it a frame later. Their sheep are spared too.
class SpareNewSheepEffect final : public IBulletRuntimeEffect, public IBulletRuntimeRecycleEffect {
public:
    void Spare(const EnemyBase* sheep) const {
        if (blast_) blast_->IgnoreTargetIdSet.Add(sheep->Object().InstanceId());
    }
    void OnSpawn(BulletRuntime& bullet, BulletWorld& /*world*/) override { blast_ = &bullet; }
    void OnBulletRuntimeRecycled() override { blast_ = nullptr; }

private:
    BulletRuntime* blast_ = nullptr;
};

}  // namespace

BombSheepSnapshot BombSheepSnapshot::FromHitRule(const ProjectileHitRuleSpec& rule) {
    BombSheepSnapshot bomb;
    bomb.Radius = std::max(0.0f, rule.Radius);
    bomb.Damage = std::max(0, rule.Damage);
    bomb.DamagePercent = std::max(0.0f, rule.Percent);
    bomb.InfectChance = Clamp(rule.InfectChance, 0.0f, 100.0f);
    bomb.DamageType = rule.DamageType;
    bomb.sourceTower_ = rule.SourceTower;
    if (rule.SourceTower) bomb.sourceEntity_ = rule.SourceTower->CombatEntity();
    return bomb;
}

std::string BombSheepSnapshot::ResolveSheepSourceId(const TowerBase* tower, const std::string& fallback) {
    return tower && tower->Data() && !tower->Data()->ID.empty() ? tower->Data()->ID : fallback;
}

TowerBase* BombSheepSnapshot::SourceTower() const {
    return sourceTower_ && sourceEntity_.IsValid() && sourceTower_->CombatEntity() == sourceEntity_
               ? sourceTower_.Get()
               : nullptr;
}

BombSheepSnapshot BombSheepSnapshot::FreezeForArm() const {
    BombSheepSnapshot frozen = *this;
    const TowerBase* tower = SourceTower();
    if (Damage < 1 && DamagePercent > 0 && tower && tower->UnitState())
        frozen.Damage = DamageIntMath::RoundToDamageInt(
            static_cast<double>(tower->ReadPropertyValue(EUnitProperty::Atk)) *
            static_cast<double>(DamagePercent) / 100);
    frozen.DamagePercent = 0;
    if (SourceId.empty()) frozen.SourceId = ResolveSheepSourceId(tower, kDefaultSourceId);
    return frozen;
}

// ---- arming

bool BombSheepRegistry::IsArmed(std::int32_t objectId, EntityHandle entity) const {
    const auto entry = entries_.find(objectId);
    return entry != entries_.end() && entry->second.first == entity;
}

void BombSheepRegistry::Arm(const EnemyBase* sheep, const BombSheepSnapshot& snapshot) {
    if (!sheep || !sheep->CombatEntity().IsValid()) return;
    const std::int32_t objectId = sheep->Object().InstanceId();
    if (!IsArmed(objectId, sheep->CombatEntity()))
        entries_[objectId] = {sheep->CombatEntity(), snapshot.FreezeForArm()};
}

std::optional<BombSheepSnapshot> BombSheepRegistry::TryConsume(std::int32_t objectId, EntityHandle entity) {
    if (!IsArmed(objectId, entity)) return {};
    return std::move(entries_.extract(objectId).mapped().second);
}

void BombSheepInfectionService::Set(const TowerBase* tower, float chance) {
    if (!runtime_.IsInPlay(tower)) return;
    if (chance > 0)
        bonuses_[tower->Object().InstanceId()] = {tower->CombatEntity(), chance};
    else
        Remove(tower->Object().InstanceId());
}

float BombSheepInfectionService::Resolve(const TowerBase* tower, float baseChance) const {
    const auto bonus =
        runtime_.IsInPlay(tower) ? bonuses_.find(tower->Object().InstanceId()) : bonuses_.end();
    if (bonus != bonuses_.end() && bonus->second.first == tower->CombatEntity())
        baseChance += bonus->second.second;
    return Clamp(baseChance, 0.0f, 100.0f);
}

// ---- the explosion

void BombSheepExplosionService::Infect(Vector2 center, float radius, const BombSheepSnapshot& snapshot,
                                       const std::function<void(EnemyBase*)>& onTransformed,
                                       std::vector<SceneObject*>& infected) {
    LightPhysicsSystem* physics = LightPhysicsSystem::Instance();
    if (!physics) return;
    ScratchList<Ref<LightCollider2D>> colliders;
    physics->Queries().OverlapCircle(center, radius, LayerMask{Layers::kEnemy}, *colliders);
    // An enemy has several colliders, and is rolled for once.
    ScratchList<EnemyLife> candidates, turned;
    for (const Ref<LightCollider2D>& collider : colliders) {
        const EnemyLife life(collider ? collider->Object().TryGetAbove<EnemyBase>() : nullptr);
        if (life.IsCurrent() &&
            std::ranges::find(*candidates, life.Entity(), &EnemyLife::Entity) == candidates->end())
            candidates->push_back(life);
    }
    for (const EnemyLife& life : candidates) {
        if (!life.IsCurrent() || runtime_.IsSheep(life.Get()) ||
            !Random::Shared().Chance(snapshot.InfectChance))
            continue;
        if (runtime_.SheepTransformRequests()->Begin(life.Get(), snapshot.SourceTower(),
                                                     snapshot.SheepEnemyId, onTransformed, snapshot))
            turned->push_back(life);
    }
    for (const EnemyLife& life : turned)
        if (life.IsCurrent()) infected.push_back(&life.Get()->Object());
}

void BombSheepExplosionService::ExplodeAndInfect(SceneObject* fallbackSource, Vector3 position,
                                                 const BombSheepSnapshot& snapshot) {
    if (!runtime_.IsActive()) return;
    const Explosion explosion =
        Explosion::Make(snapshot.SourceTower(), nullptr, snapshot.Radius, snapshot.Damage);
    ScratchList<SceneObject*> infected;
    const auto sparing = std::make_shared<SpareNewSheepEffect>();
    if (snapshot.InfectChance > 0)
        Infect(
            position.XY(), explosion.radius, snapshot, [sparing](EnemyBase* sheep) { sparing->Spare(sheep); },
            *infected);
    const Ref<SceneObject> model = GameBlackBoard::GetOrLoadTemplateByPath(kExplosionTemplate);
    if (!runtime_.IsActive() || !model) return;

    BulletInfo info{.sourceID = snapshot.SourceId.empty() ? kDefaultSourceId : snapshot.SourceId};
    AreaBulletSpawn blast = explosion.ToArea(info);
    info.damageType = snapshot.DamageType;
    if (!blast.sourceObject) blast.sourceObject = fallbackSource;
    blast.objectTemplate = model.Get();
    blast.position = position;
    blast.ignoreTargetObjects = *infected;
    const BulletEffectPtr effects[] = {sparing};
    blast.extraRuntimeEffects = effects;
    BulletRuntimeSpawnUtility::SpawnAreaBullet(blast);
}

}  // namespace game
