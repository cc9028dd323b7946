/*
 * Joins one guard tower by lasers to the other valid guards and to the phantoms of valid guards,
 * and hurts enemies close to those lines. Each Tick gathers the endpoints anew, brings the pooled
 * line visuals into step with them, and then spends the time saved up in damage ticks of fixed
 * length. The endpoint list is what the steps share: while it is empty the lines are given back
 * and no damage is dealt, and Dispose clears up by the same path.
 */
#include "mechanics/towers/guard_laser_network_service.h"

#include "catalog/damage/damage_info.h"
#include "core/helpers/game_utils.h"
#include "core/logging/game_log.h"
#include "core/pools/object_pool.h"
#include "engine/base/scratch_list.h"
#include "engine/content/assets.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/tower_base.h"
#include "mechanics/towers/guard_tower_rules.h"
#include "mechanics/towers/guard_tower_runtime_query.h"
#include "run/waves/spawn_manager.h"

#include <algorithm>

namespace game {
namespace {

constexpr float PathEpsilon = 0.0001f;
// The damage loop in Tick subtracts the interval until the timer falls below it, so an interval of
// zero would never let it end.
constexpr float kShortestTickInterval = 0.01f;

float AttackOf(const TowerBase& tower) {
    return std::max(0.0f, tower.ReadPropertyValue(EUnitProperty::Atk));
}

// The pool takes back only what is active.
void ReleaseLaserLine(PooledLaserLineVisual& line) {
    SceneObject* object = line.Object();
    if (!object) return;
    line.PrepareForPool();
    ObjectPool* pool = ObjectPool::TryGetExisting();
    if (!pool) return object->World().Destroy(*object);
    object->SetActive(true);
    pool->PushObject(object);
}

}  // namespace

SceneObject* GuardLaserLineResource::GetTemplate() {
    // The flag is set before loading, so a missing prefab is looked up and warned about once and
    // not in each frame.
    if (!std::exchange(loaded_, true)) {
        template_ = Load<SceneObject>("Prefabs/Effect/LaserLine");
        if (!template_) GameLog::LogWarning("GuardLaserLineResource 未能加载 LaserLine prefab");
    }
    return template_.Get();
}

void GuardLaserLineResource::Dispose() {
    // Counts as loaded from here on, so a later GetTemplate answers null and does not load the
    // prefab again.
    loaded_ = true;
    template_ = nullptr;
}

GuardLaserNetworkService::GuardLaserNetworkService(GuardLaserLineResource& lines, TowerBase& sourceTower,
                                                   float damagePercent, float tickInterval)
    : laserLineResource_(lines),
      sourceTower_(sourceTower),
      damagePercent_(std::max(damagePercent, 0.0f)),
      tickInterval_(std::max(tickInterval, kShortestTickInterval)) {}

void GuardLaserNetworkService::Dispose() {
    sourceTower_ = nullptr;
    // The list must be empty before the refresh: a line without an endpoint is released, so this
    // gives back every line.
    linkedGuardEndpoints_.clear();
    RefreshLines({});
}

bool GuardLaserNetworkService::IsValidGuardLaserSource(const TowerBase* tower) {
    return GuardTowerRules::IsGuardFamilyTower(tower) && tower->Object().IsActive() && !tower->IsDead() &&
           !tower->IsMortgaged() && tower->UnitState();
}

std::optional<Vector2> GuardLaserNetworkService::TryGetClosestPointOnSegment(Vector2 point, Vector2 start,
                                                                             Vector2 end, float hitRadius) {
    const float length = (end - start).Length();
    // So short a segment has no usable direction, and the division below would blow up. Two guards
    // on the same spot therefore hit nobody.
    if (length <= PathEpsilon) return {};
    const Vector2 along = (end - start) / length;
    // Projects the point onto the line and clamps to the two ends. From (0,0) to (4,0) with radius
    // 0.65, the point (3,0.5) lands on (3,0) and is hit, as 0.25 is at most 0.4225. The point
    // (5,0.3) is clamped to (4,0) and missed at 1.09.
    const Vector2 closest = start + along * Clamp(Dot(along, point - start), 0.0f, length);
    return (point - closest).SquaredLength() <= hitRadius * hitRadius ? std::optional(closest) : std::nullopt;
}

void GuardLaserNetworkService::Tick() {
    linkedGuardEndpoints_.clear();
    const float totalAttack =
        damagePercent_ > 0 && IsValidGuardLaserSource(sourceTower_.Get()) ? CollectEndpoints() : 0;
    const Vector2 start = GuardTowerRuntimeQuery::GetTowerPosition(sourceTower_.Get());
    RefreshLines(start);
    if (linkedGuardEndpoints_.empty()) return;

    // Time counts only while there are links; without them the timer keeps its remainder until the
    // next link.
    tickTimer_ += sourceTower_->Clock().Delta();
    // The one added is the source, whose attack is in the total though it is no endpoint. With
    // attack 100 and one other guard of 50 that has one phantom, the total is 200 over three, a
    // mean of 66.7; at 30 percent without bonus that makes 20 damage.
    const float meanAttack = totalAttack / static_cast<float>(linkedGuardEndpoints_.size() + 1);
    const float exactDamage = (1 + bonusDamageMultiplier_) * meanAttack * damagePercent_ / 100;
    const std::int32_t damage = std::isfinite(exactDamage) ? RoundToInt(exactDamage) : 0;
    // A long frame pays for several ticks: with an interval of 0.5, a timer of 1.2 gives two and
    // keeps 0.2. Damage below one hits nobody, but the timer is still drained.
    for (; tickTimer_ >= tickInterval_; tickTimer_ -= tickInterval_)
        // A kill may dispose the network, which empties the list.
        for (std::size_t i = 0; damage >= 1 && i < linkedGuardEndpoints_.size(); ++i)
            if (const auto& end = linkedGuardEndpoints_[i]; IsValidGuardLaserSource(end.SourceTower.Get()))
                ApplySegmentDamage(start, end.Position, damage);
}

// A phantom weighs as much as its tower.
float GuardLaserNetworkService::CollectEndpoints() {
    float totalAttack = AttackOf(*sourceTower_);
    SpawnManager* spawner = SpawnManager::TryGetExisting();
    if (!spawner) return totalAttack;
    for (const Ref<TowerBase>& tower : spawner->TowerList()) {
        if (!IsValidGuardLaserSource(tower.Get())) continue;
        ScratchList<GuardShadowPhantomSnapshot> ends;
        // The source gets no laser to itself, but its own phantoms are linked like those of other
        // guards.
        if (tower != sourceTower_)
            ends->push_back(
                {tower->Object().InstanceId(), GuardTowerRuntimeQuery::GetTowerPosition(tower.Get())});
        GuardTowerRuntimeQuery::AppendActiveShadowPhantomSnapshots(tower.Get(), *ends);
        for (const GuardShadowPhantomSnapshot& end : ends) {
            linkedGuardEndpoints_.push_back({end.InstanceId, tower, end.Position});
            totalAttack += AttackOf(*tower);
        }
    }
    return totalAttack;
}

void GuardLaserNetworkService::RefreshLines(Vector2 start) {
    for (auto line = activeLaserLines_.begin(); line != activeLaserLines_.end();) {
        const auto end =
            std::ranges::find(linkedGuardEndpoints_, line->first, &LinkedGuardLaserEndpoint::InstanceId);
        // A line whose visual object is gone is dropped too, and the loop below makes a new one
        // for the same endpoint.
        if (end != linkedGuardEndpoints_.end() && line->second.Object()) {
            ++line;
            continue;
        }
        ReleaseLaserLine(line->second);
        line = activeLaserLines_.erase(line);
    }
    for (const LinkedGuardLaserEndpoint& end : linkedGuardEndpoints_) {
        auto line = activeLaserLines_.find(end.InstanceId);
        if (line == activeLaserLines_.end()) {
            const SceneObject* model = laserLineResource_.GetTemplate();
            ObjectPool* pool = model ? ObjectPool::Instance() : nullptr;
            // Without a template or a pool the lasers stay unseen, yet Tick goes on to deal their
            // damage.
            if (!pool) return;
            line = activeLaserLines_.try_emplace(end.InstanceId, pool->GetObject(model, true)).first;
        }
        line->second.Show(start, end.Position);
    }
}

// Kills change the list of a side, so those who are hit are picked out first.
void GuardLaserNetworkService::ApplySegmentDamage(Vector2 start, Vector2 end, std::int32_t damage) const {
    // One call covers one segment, so an enemy near two lasers is hit by both in the same tick.
    const SpawnManager* spawner = SpawnManager::TryGetExisting();
    if (!spawner || !sourceTower_) return;
    ScratchList<std::pair<EnemyLife, Vector2>> victims;
    for (const UnitStandPoint side : GameUtils::GetOppsiteStandPoint(sourceTower_->StandPoint())) {
        if (side == UnitStandPoint::none) continue;
        for (const Ref<EnemyBase>& enemy : spawner->GetEnemiesByStandPoint(side)) {
            if (!enemy) continue;
            if (const auto point = TryGetClosestPointOnSegment(enemy->Transform().Position().XY(), start, end,
                                                               DefaultDamageHitRadius))
                victims->emplace_back(EnemyLife(enemy.Get()), *point);
        }
    }
    for (const auto& [life, point] : victims) {
        EnemyBase* enemy = life.Get();
        // An earlier victim's hit may have removed this enemy or the source tower, so both are
        // looked up again before each hit.
        if (!enemy || !sourceTower_) continue;
        DamageInfo hit;
        hit.damage = damage;
        hit.damageType = sourceTower_->GetResolvedBulletDamageType();
        hit.CriHitDamage = 1;
        hit.sourceID = sourceTower_->ContentId();
        hit.sourceObj = sourceTower_->Object();
        hit.sourceTower = sourceTower_;
        // Points from the source end of the laser to the enemy, not from the nearest point on the
        // line.
        hit.dir = (enemy->Transform().Position().XY() - start).Normalized();
        hit.hitObj = hit.targetObj = enemy->Object();
        hit.hitPosition = point;
        hit.sourceKind = DamageSourceKind::Seed;
        hit.isDotDamage = true;
        enemy->TakeCombatDamage(hit);
    }
}

}  // namespace game
