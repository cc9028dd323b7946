// The upgrades that act in combat.

#include "catalog/black_board/game_black_board.h"
#include "catalog/damage/damage_int_math.h"
#include "combat/statuses/status_runtime_service.h"
#include "combat/unit_state/contributions/attribute_contribution_binding.h"
#include "core/pools/object_pool.h"
#include "economy/coin_manager.h"
#include "engine/base/numbers.h"
#include "engine/base/random.h"
#include "engine/bodies/collider.h"
#include "engine/content/assets.h"
#include "engine/render/material.h"
#include "field/bullets/bullet_effect_manager.h"
#include "field/enemies/enemy_base.h"
#include "field/enemies/movement/enemy_movement_controller.h"
#include "field/entities/gene_base.h"
#include "field/entities/obstacle_base.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_tile.h"
#include "field/grid/grid_unit.h"
#include "field/grid/grid_unit_manager.h"
#include "meta/meta_progress_runtime.h"
#include "player/weapon_base.h"
#include "presentation/effects/particle_manager.h"
#include "run/loop/level_manager.h"
#include "run/modes/survivor_weapon_slot.h"
#include "run/waves/spawn_manager.h"
#include "skills/new_meta_skill_helpers.h"
#include "skills/new_meta_skill_runtime.h"

namespace game {

using namespace MetaNode;

namespace {

constexpr float kWingCyclonePushOutBuffer = 0.5f;
constexpr std::int32_t kWingCycloneMaxDamage = 9999;
constexpr std::string_view kWingCycloneEffectPath = "Prefabs/Effect/BulletRuntime/FX_Bullet_DragonWave";
constexpr std::string_view kShrapnelImpactEffectPath =
    "Prefabs/Effect/BulletRuntime/FX_Bullet_BlastCrystalExplosion";
constexpr float kShrapnelImpactRadius = 3, kShrapnelKnockbackStrength = 12;
constexpr std::string_view kWeaponAttackSourceKey = "MetaProgress.SideBySide.WeaponAttack";
constexpr Color ShrapnelImpactEffectColor{0.82f, 0.84f, 0.86f, 0.67f};
constexpr float kUsualNearness = 1.5f;
constexpr float kNoDirection = 0.0001f;
constexpr Vector2Int kDirectNeighborDirections[] = {{0, 1}, {1, 0}, {0, -1}, {-1, 0}};
constexpr std::string_view kPrincessSourceIds[] = {"T_Princess", "T_SwordAndShield", "T_Shovel", "T_Bow",
                                                   "T_LaserGlove"};

TowerBase* ResolveBaseTower() {
    const GameBlackBoard* board = GameBlackBoard::TryGetExisting();
    if (const auto* base = board ? board->GetGameData<SceneObject>(EGameData::BasementTower_GO) : nullptr)
        return base->TryGet<TowerBase>();
    if (SpawnManager* spawns = SpawnManager::TryGetExisting())
        for (const Ref<TowerBase>& tower : spawns->TowerList())
            if (tower && tower->IsBasement()) return tower.Get();
    return nullptr;
}

float GetDistanceToBase(const TowerBase& base, Vector2 from) {
    const auto* outline = base.Object().TryGetBelow<Collider>();
    return Distance(from, outline && outline->IsActiveAndEnabled() ? outline->ClosestPoint(from)
                                                                   : base.Transform().Position().XY());
}

// At least 1.
std::int32_t ShareOfHealth(const FieldItem& item, float fraction) {
    return std::max(1, DamageIntMath::CeilMultiply(item.MaxHp(), fraction));
}

DamageInfo MakeBlast(std::int32_t damage, std::string_view sourceId, SceneObject& source,
                     const EnemyBase& enemy) {
    DamageInfo hit;
    hit.damage = damage;
    hit.sourceID = sourceId;
    hit.sourceObj = source;
    hit.sourceKind = DamageSourceKind::Skill;
    hit.hitObj = hit.targetObj = enemy.Object();
    hit.hitPosition = enemy.Transform().Position();
    return hit;
}

std::vector<ObstacleBase*> GetDirectlyAdjacentObstacles(const GridUnit& unit) {
    const GridMapManager* map = GridMapManager::TryGetExisting();
    std::vector<ObstacleBase*> obstacles;
    if (!map) return obstacles;
    for (const Vector2Int cell : GridUnitManager::GetMapGridPosList(&unit))
        for (const Vector2Int direction : kDirectNeighborDirections) {
            const GridTile* tile = map->GetTileByGridPos(cell + direction);
            auto* obstacle = tile && tile->OccupantType() == GridUnitType::Obstacle
                                 ? tile->gridUnit->TryGet<ObstacleBase>()
                                 : nullptr;
            if (obstacle && !obstacle->IsDead() && std::ranges::count(obstacles, obstacle) == 0)
                obstacles.push_back(obstacle);
        }
    return obstacles;
}

// It keeps what the hit is and where it came from, but nothing of what has been resolved on the first target.
DamageInfo CloneDamageForObstacle(const DamageInfo& hit, const ObstacleBase& obstacle) {
    DamageInfo moved;
    const auto copy = [&](auto... members) { ((moved.*members = hit.*members), ...); };
    using D = DamageInfo;
    copy(&D::damage, &D::CriHitDamage, &D::CriHitRate, &D::damageType, &D::dir, &D::sourceID, &D::sourceObj,
         &D::sourceTower, &D::isCrit, &D::sourceKind, &D::sourceBulletIsGrounded, &D::sourceBulletAtGround,
         &D::sourceBulletFinalHit, &D::sourceBulletPenetrationUsed, &D::sourceBulletPenetrationLimit,
         &D::sourceRuntimeBullet, &D::sourceRuntimeWorld, &D::sourceRuntimeHitSink, &D::sourceSeedRuntimeId,
         &D::isDotDamage, &D::ignoreArmor);
    moved.hitObj = moved.targetObj = obstacle.Object();
    moved.hitPosition = obstacle.Transform().Position();
    return moved;
}

void Negate(DamageInfo& hit) {
    hit.damage = 0;
    hit.showZeroDamageText = true;
}

}  // namespace

// ---- hooks

void MetaProgressRuntime::OnEnable() {
    if (LevelManager* level = LevelManager::TryGetExisting()) {
        levelEvents_ += level->OnCombatStart.Subscribe(this, &MetaProgressRuntime::OnCombatStart);
        levelEvents_ += level->OnCombatEnd.Subscribe(this, &MetaProgressRuntime::OnCombatEnd);
    }
    levelEvents_ += LevelManager::OnSwitchLevelState.Subscribe(this, [this](LevelState state) {
        if (state != LevelState::Combat) EndNearBaseEffects();
    });
}

void MetaProgressRuntime::OnUpdate() {
    BindBaseTowerIfNeeded();
    UpdatePrincessNearBaseEffects();
}

void MetaProgressRuntime::OnDisable() {
    levelEvents_.Clear();
    baseEvents_.Clear();
    baseTower_ = nullptr;
    EndNearBaseEffects();
}

void MetaProgressRuntime::OnCombatStart() {
    baseDamagedThisWave_ = false;
    healingAccumulator_ = 0;
    BindBaseTowerIfNeeded();
}

void MetaProgressRuntime::OnCombatEnd() {
    eternalFireEndTime_ = 0;
    if (!baseDamagedThisWave_) RepairRandomDamagedItems();
    EndNearBaseEffects();
}

// ---- the dragon

void MetaProgressRuntime::BindBaseTowerIfNeeded() {
    if (baseTower_ && !baseTower_->IsDead()) return;
    TowerBase* base = ResolveBaseTower();
    if (!base || base == baseTower_.Get()) return;
    baseEvents_.Clear();
    baseTower_ = base;
    baseEvents_ += base->OnCombatDamageResolving.Subscribe(this, &MetaProgressRuntime::OnBaseHurt);
    baseEvents_ += base->OnDamaged.Subscribe(this, &MetaProgressRuntime::OnBaseDamaged);
    baseEvents_ += base->OnUnitDeadBefore.Subscribe(this, &MetaProgressRuntime::TryTriggerEternalFire);
}

void MetaProgressRuntime::OnBaseHurt(DamageInfo& hit) {
    if (hit.damage > 0 && (Clock().Time() < eternalFireEndTime_ || Rolls(ThickSkin, 0.2f))) Negate(hit);
}

void MetaProgressRuntime::OnBaseDamaged() {
    baseDamagedThisWave_ = true;
    if (IsEnabled(WingCyclone) && baseTower_ && baseTower_->MaxHp() > 0 &&
        baseTower_->Hp() <= baseTower_->MaxHp() / 2 && !std::exchange(wingCycloneTriggered_, true))
        TriggerWingCyclone();
    if (baseTower_ && baseTower_->Hp() <= 1) TryTriggerEternalFire();
}

// Bosses are only pushed.
void MetaProgressRuntime::TriggerWingCyclone() {
    const float radius = GetParam(WingCyclone, 0, 10), fraction = GetParam(WingCyclone, 1, 0.5f);
    const float leastSpeed = GetParam(WingCyclone, 2, 12),
                seconds = std::max(Clock().FixedDelta(), GetParam(WingCyclone, 3, 0.35f));
    const Ref<SceneObject> dragon = baseTower_->Object();
    const Vector3 center = dragon->Transform().Position();
    const Ref<SceneObject> effect = Load<SceneObject>(kWingCycloneEffectPath);
    if (auto* pool = ObjectPool::TryGetExisting(); pool && effect && radius > 0) {
        SceneObject* wave = pool->GetObject(effect.Get(), center, {}, false);
        wave->Transform().SetLocalScale(Vector3::One() * radius);
        wave->SetActive(true);
    }
    for (const Ref<EnemyBase>& enemy : NewMetaSkillHelpers::LivingEnemies()) {
        if (!enemy || enemy->IsDead() || !dragon) continue;
        const Vector2 offset = (enemy->Transform().Position() - center).XY();
        if (offset.Length() > radius) continue;
        if (!enemy->Data() || !enemy->Data()->IsBoss) {
            const std::int32_t damage =
                std::min(enemy->CalculateDamageFromMaxHpPercent(fraction * 100), kWingCycloneMaxDamage);
            DamageInfo hit = MakeBlast(damage, GameBlackBoard::BASEMENT_TOWER_ID, *dragon, *enemy);
            hit.ignoreArmor = true;
            enemy->TakeCombatDamage(hit);
        }
        // One that the blast has killed is back in its pool, and must not come out of it still flying.
        if (!enemy || enemy->IsDead() || !enemy->MovementController()) continue;
        const Vector2 direction =
            (offset.SquaredLength() > kNoDirection ? offset : Random::Shared().InsideUnitCircle())
                .Normalized();
        const float speed =
            std::max(leastSpeed, (radius + kWingCyclonePushOutBuffer - offset.Length()) / seconds);
        enemy->MovementController()->ApplyPush(direction, speed, seconds);
    }
    if (auto* particles = ParticleManager::TryGetExisting())
        particles->PlayOneShot(ParticleEffectId::OnTowerHit, center.XY());
}

bool MetaProgressRuntime::TryTriggerEternalFire() {
    if (!IsEnabled(EternalFire) || !baseTower_ || baseTower_->MaxHp() < 1 ||
        std::exchange(eternalFireUsed_, true))
        return false;
    const float seconds = std::max(0.01f, GetParam(EternalFire, 0, 5));
    eternalFireEndTime_ = Clock().Time() + seconds;
    if (baseTower_->Hp() < 1) {
        baseTower_->SetHp(1);
        baseTower_->RefreshDamageMask();
    }
    baseTower_->RecoverHp(ShareOfHealth(*baseTower_, NormalizeChance(GetParam(EternalFire, 1, 0.25f))));
    if (auto* statuses = baseTower_->StatusRuntime())
        statuses->ApplyInvincible(&baseTower_->Object(), seconds,
                                  Load<Material>(EternalFireRainbowMaterialPath).Get());
    return true;
}

void MetaProgressRuntime::RepairRandomDamagedItems() {
    SpawnManager* spawns = SpawnManager::TryGetExisting();
    if (!spawns || !IsEnabled(DragonBlessing)) return;
    std::vector<Ref<FieldItem>> candidates;
    const auto isDamaged = [](const FieldItem* item) {
        return item && !item->IsDead() && item->Hp() < item->MaxHp();
    };
    for (const Ref<TowerBase>& tower : spawns->TowerList())
        if (isDamaged(tower.Get()) && tower->gridUnit && !tower->IsBasement())
            candidates.emplace_back(tower.Get());
    for (const Ref<GeneBase>& gene : spawns->GeneList())
        if (isDamaged(gene.Get())) candidates.emplace_back(gene.Get());
    Random::Shared().Shuffle(candidates);
    candidates.resize(
        std::min(candidates.size(), static_cast<std::size_t>(std::max(0, Amount(DragonBlessing, 2)))));
    for (const Ref<FieldItem>& item : candidates)
        if (item) item->RecoverHp(ShareOfHealth(*item, GetParam(DragonBlessing, 1, 0.15f)));
}

// ---- the princess beside the dragon

void MetaProgressRuntime::UpdatePrincessNearBaseEffects() {
    if (LevelManager::CurrentState() != LevelState::Combat ||
        !(IsEnabled(HealingHand) || IsEnabled(SidebySide)))
        return;
    const PlayerController* player = NewMetaSkillHelpers::MainPlayer();
    if (!baseTower_ || !player) return EndNearBaseEffects();
    const float distance = GetDistanceToBase(*baseTower_, player->Transform().Position().XY());
    const auto isNear = [&](std::string_view id) {
        return IsEnabled(id) && distance <= std::max(0.0f, GetParam(id, 1, kUsualNearness));
    };
    UpdateHealingHand(isNear(HealingHand));
    if (isNear(SidebySide))
        UpdateSideBySide(*player);
    else
        ApplyPrincessWeaponBonus(nullptr, nullptr, 0);
}

void MetaProgressRuntime::UpdateHealingHand(bool isNear) {
    const std::int32_t missing = baseTower_->MaxHp() - baseTower_->Hp();
    healingAccumulator_ = isNear && missing > 0 ? healingAccumulator_ + Clock().Delta() : 0;
    const float wholeSeconds = std::floor(healingAccumulator_);
    if (wholeSeconds < 1) return;
    healingAccumulator_ -= wholeSeconds;
    const std::int32_t amount =
        std::min(missing, RoundToInt(std::max(0.0f, GetParam(HealingHand, 0, 1)) * wholeSeconds));
    if (amount >= 1) baseTower_->RecoverHp(amount);
}

void MetaProgressRuntime::UpdateSideBySide(const PlayerController& player) {
    WeaponBase* weapon = player.Object().TryGetBelow<WeaponBase>();
    const SurvivorWeaponSlot* slot =
        SurvivorWeaponSlot::IsSurvivorMode() ? SurvivorWeaponSlot::Current() : nullptr;
    TowerBase* tower = slot ? slot->HeldTower() : weapon ? weapon->TryGet<TowerBase>() : nullptr;
    const float ratio = GetParam(SidebySide, 0, 0.5f);
    if (!tower)
        return ApplyPrincessWeaponBonus(nullptr, weapon,
                                        weapon ? ratio * static_cast<float>(weapon->damage) : 0);
    // Without its own bonus, or that would grow with every frame.
    const float attack = tower->ReadPropertyValue(EUnitProperty::Atk) - sideBySideSource_->GetValue(tower);
    ApplyPrincessWeaponBonus(tower, nullptr, ratio * std::max(0.0f, attack));
}

void MetaProgressRuntime::ApplyPrincessWeaponBonus(TowerBase* tower, WeaponBase* weapon, float bonus) {
    if (tower)
        sideBySideSource_->Set(tower, bonus);
    else
        sideBySideSource_->Clear();
    if (appliedWeapon_ && appliedWeapon_.Get() != weapon)
        appliedWeapon_->RemoveAttackContribution(kWeaponAttackSourceKey);
    appliedWeapon_ = weapon;
    if (weapon) weapon->SetAttackContribution(kWeaponAttackSourceKey, bonus);
}

void MetaProgressRuntime::EndNearBaseEffects() {
    healingAccumulator_ = 0;
    ApplyPrincessWeaponBonus(nullptr, nullptr, 0);
}

// ---- obstacles

bool MetaProgressRuntime::IsPrincessDamage(const DamageInfo& hit) {
    return (hit.sourceTower && hit.sourceTower->StandPoint() == UnitStandPoint::Player) ||
           (hit.sourceObj && hit.sourceObj->TryGetAbove<PlayerController>()) ||
           std::ranges::count(kPrincessSourceIds, hit.sourceID) > 0;
}

void MetaProgressRuntime::ModifyObstacleIncomingDamage(ObstacleBase* obstacle, DamageInfo& hit,
                                                       bool allowZeroDamage) {
    if (!obstacle || hit.damage < (allowZeroDamage ? 0 : 1) || !IsEnabled(PrecisionSalvage)) return;
    if (IsPrincessDamage(hit) || SurvivorWeaponSlot::IsHeld(hit.sourceObj.Get()))
        hit.damage = DamageIntMath::ClampToDamageInt(std::int64_t{hit.damage} +
                                                     std::max(0, Amount(PrecisionSalvage, 1)));
}

void MetaProgressRuntime::ModifyItemIncomingDamage(GridUnit* unit, DamageInfo& hit) {
    if (!unit || hit.damage <= 0 || !IsEnabled(StressConduit)) return;
    const std::vector<ObstacleBase*> obstacles = GetDirectlyAdjacentObstacles(*unit);
    if (obstacles.empty() || !Rolls(StressConduit, 0.2f)) return;
    ObstacleBase& obstacle = *Random::Shared().Pick(obstacles);
    DamageInfo moved = CloneDamageForObstacle(hit, obstacle);
    Negate(hit);
    obstacle.TakeCombatDamage(moved);
}

void MetaProgressRuntime::OnObstacleDestroyed(ObstacleBase* obstacle) {
    if (!obstacle) return;
    const Vector3 position = obstacle->Transform().Position();
    if (auto* coins = CoinManager::TryGetExisting(); Rolls(MineralAssay, 0.3f) && coins)
        coins->GetCoinWithAnimation(position, 1);
    TriggerShrapnelImpact(*obstacle, position);
}

void MetaProgressRuntime::TriggerShrapnelImpact(ObstacleBase& obstacle, Vector3 center) {
    const std::int32_t damage = Amount(ShrapnelImpact, 50);
    if (damage < 1) return;
    BulletVisualEffectRequest burst;
    burst.Config =
        BulletVisualEffectConfig::CreateAreaPulse(Load<SceneObject>(kShrapnelImpactEffectPath).Get());
    burst.Config.RotationMode = BulletEffectRotationMode::RandomZ;
    burst.Config.ScaleMode = BulletEffectScaleMode::CustomMultiplier;
    burst.Config.ScaleMultiplier = kShrapnelImpactRadius;
    burst.BulletPosition = burst.HitPosition = center;
    burst.RootScale = Vector3::One();
    burst.WorldZ = center.z;
    auto* effects = BulletEffectManager::Instance();
    if (SceneObject* shards = effects ? effects->Play(burst) : nullptr)
        BulletEffectManager::Tint(*shards, ShrapnelImpactEffectColor);

    for (const Ref<EnemyBase>& enemy : NewMetaSkillHelpers::LivingEnemies()) {
        if (!enemy || enemy->IsDead()) continue;
        const Vector2 offset = (enemy->Transform().Position() - center).XY();
        if (offset.Length() > kShrapnelImpactRadius) continue;
        const Vector2 direction = offset.SquaredLength() > kNoDirection ? offset.Normalized() : Vector2{0, 1};
        DamageInfo hit = MakeBlast(damage, ShrapnelImpact, obstacle.Object(), *enemy);
        hit.dir = direction;
        enemy->TakeCombatDamage(hit);
        if (enemy && !enemy->IsDead() && enemy->MovementController())
            enemy->MovementController()->ApplyKnockback(
                direction,
                NewMetaSkillRuntime::ModifyKnockbackStrength(enemy.Get(), kShrapnelKnockbackStrength));
    }
}

}  // namespace game
