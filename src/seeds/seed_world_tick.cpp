/*
 * Advances the seed world by one frame and settles contact between ripe fruits and walking
 * enemies. Animations run first, then ripening and expiry, so the contact passes see landed
 * positions and current phases. Blocking fruits push enemies away before the other fruits are
 * tested for touch and consumed. Damage and removal can call out to code that changes the store,
 * so these passes gather handles first and resolve them again before acting.
 */
#include "catalog/damage/damage_info.h"
#include "core/events/events_manager.h"
#include "engine/base/scratch_list.h"
#include "field/enemies/enemy_base.h"
#include "field/enemies/traits/enemy_trait_queries.h"
#include "field/entities/tower_base.h"
#include "field/physics2d/light_body.h"
#include "field/physics2d/light_collider.h"
#include "field/physics2d/light_composite_collider.h"
#include "field/physics2d/light_physics_queries.h"
#include "run/waves/spawn_manager.h"
#include "seeds/fruit_activation_service.h"
#include "seeds/seed_manager.h"
#include "seeds/seed_world.h"
#include "skills/new_meta_skill_runtime.h"

namespace game {
namespace {

// Applied to the fruit and to the enemy alike, so the contact distance for a push is at least 0.1.
constexpr float kSmallestContactRadius = 0.05f;

bool CanBeTouched(const Ref<EnemyBase>& enemy) {
    return enemy && !enemy->IsDead() && enemy->Object().IsActive();
}

// Refreshes the shapes before reading them, as the blocking pass may have moved the body since the
// last time. A body with no collider, or with bounds of no width and no height, answers false and
// is not visited.
bool TryResolveEnemyCollisionBounds(LightBody2D& body, LightAABB& bounds) {
    if (LightCompositeCollider2D* composite = body.AttachedCompositeCollider()) {
        composite->RefreshRuntimeColliders();
        bounds = composite->WorldBounds();
    } else if (LightCollider2D* collider = body.AttachedCollider()) {
        collider->RefreshWorldShape();
        bounds = collider->WorldBounds();
    } else {
        return false;
    }
    return bounds.size.x > 0 || bounds.size.y > 0;
}

// By position in the live list, which the visit may change.
template <class Visit>
void ForEachWalkingEnemy(Visit visit) {
    const Ref<SpawnManager> spawner = SpawnManager::TryGetExisting();
    for (std::size_t i = 0; spawner && i < spawner->EnemyList().size(); ++i) {
        // Holds its own reference, because the visit may change the list this came from.
        const Ref<EnemyBase> enemy = spawner->EnemyList()[i];
        if (!CanBeTouched(enemy) || !enemy->Rb() || EnemyTraitQueries::HasTrait(enemy.Get(), "GE_ET_Fly"))
            continue;
        if (LightAABB bounds; TryResolveEnemyCollisionBounds(*enemy->Rb(), bounds)) visit(enemy, bounds);
    }
}

// Without a composite the single collider is used. ForEachWalkingEnemy has already passed over
// bodies that have neither.
bool Touches(const LightBody2D& body, Vector2 center, float radius) {
    const LightCompositeCollider2D* composite = body.AttachedCompositeCollider();
    if (!composite) return LightCollisionUtility::OverlapCircle(center, radius, body.AttachedCollider());
    return std::ranges::any_of(composite->RuntimeColliders(), [&](const auto& box) {
        return box && box->IsActiveAndEnabled() &&
               LightCollisionUtility::OverlapCircle(center, radius, box.Get());
    });
}

// For an enemy whose middle is on the fruit's.
Vector2 ResolveFallbackBlockingNormal(const LightBody2D& body, Vector2 fruit) {
    // The body's position can differ from the middle of its bounds, so that offset is tried first,
    // then the way back against its movement. A velocity of (2, 0) gives (-1, 0). If both are near
    // zero it goes up.
    for (const Vector2 way : {body.Position() - fruit, -body.LinearVelocity()})
        if (way.SquaredLength() > 0.0001f) return way.Normalized();
    return {0, 1};
}

// Treats the enemy as a circle of half its longer side. With a fruit radius of 0.4 and bounds of 1
// by 0.6, contact is 0.4 + 0.5 = 0.9; an enemy 0.6 to the right is pushed 0.3 further right.
void TryPushEnemyOutOfBlockingFruit(LightBody2D& body, LightAABB& bounds, Vector2 fruit, float fruitRadius) {
    const float contact = std::max(fruitRadius, kSmallestContactRadius) +
                          std::max(std::max(bounds.size.x, bounds.size.y) / 2, kSmallestContactRadius);
    const Vector2 outward = bounds.center - fruit;
    if (outward.SquaredLength() >= contact * contact) return;
    const Vector2 normal =
        outward.SquaredLength() > 0.0001f ? outward.Normalized() : ResolveFallbackBlockingNormal(body, fruit);
    const Vector2 push = normal * contact - outward;
    if (push.SquaredLength() <= 0.000001f) return;
    body.SetPosition(body.Position() + push);
    // The caller goes on to the next fruit with these bounds, so they must follow the body.
    bounds.center += push;
    // Takes away just the part of the velocity that points at the fruit, so the enemy can slide
    // along it. With normal (1, 0), a velocity of (-2, 1) becomes (0, 1).
    if (const float inward = Dot(body.LinearVelocity(), normal); inward < 0)
        body.SetLinearVelocity(body.LinearVelocity() - normal * inward);
}

void Hurt(EnemyBase& enemy, const SeedReadonlyData& fruit) {
    DamageInfo hit;
    hit.damage = fruit.FruitDamage;
    hit.damageType = DamageType::Normal;
    hit.CriHitDamage = 1;
    hit.sourceID = fruit.FruitSourceID;
    // Falls back to the recorded source object when the tower is gone.
    hit.sourceObj = fruit.FruitSourceTower ? &fruit.FruitSourceTower->Object() : fruit.SourceObject.Get();
    hit.targetObj = enemy.Object();
    hit.hitPosition = enemy.Transform().Position();
    hit.dir = (hit.hitPosition.XY() - fruit.Position).Normalized();
    hit.sourceKind = DamageSourceKind::Seed;
    hit.sourceSeedRuntimeId = fruit.RuntimeId;
    const HostDamageResult result = enemy.TakeCombatDamageWithResult(hit);
    NewMetaSkillRuntime::OnFruitDamagedEnemy(&enemy, &hit, fruit.IsEnhanced, result.AppliedDamage);

    // The enemy credits a tower that still stands. One that is gone is credited here.
    if (fruit.FruitSourceTower || fruit.FruitSourceEntityID < 1) return;
    if (result.AppliedDamage > 0)
        EventsManager::CallEvent<EventType::T2_OnEnemyTakeDamageIndividual>(fruit.FruitSourceEntityID,
                                                                            result.AppliedDamage);
    if (result.Killed)
        EventsManager::CallEvent<EventType::T2_OnEnemyDeadIndividual>(&enemy, fruit.FruitSourceEntityID);
}

}  // namespace

void SeedWorld::Tick() {
    // Read once, so that animation, ripening and expiry agree on the time.
    const double now = now_();
    UpdateAnimations(now);
    PromoteReadyFruits(now);
    ExpireActivePartition(activeSeedIndices_, now, SeedLifetime);
    ExpireActivePartition(activeAnimatingFruitIndices_, now, FruitLifetime);
    ExpireActivePartition(activeReadyFruitIndices_, now, FruitLifetime);
    if (hasBlockingFruits_ && !activeReadyFruitIndices_.empty()) ProcessBlockingFruitCollisions();
    if (!activeReadyFruitIndices_.empty()) ProcessReadyFruitCollisions();
    // Waits for the fades too, as RuntimeCount includes rows that are disappearing.
    if (resetStorageWhenEmpty_ && RuntimeCount() == 0) ClearAllImmediate();
}

void SeedWorld::UpdateAnimations(double now) {
    // Nothing called in here may add to or remove from activeAnimationIndices_, which is being
    // compacted meanwhile. A finished row leaves by returning true, with IsAnimated cleared to
    // match.
    std::erase_if(activeAnimationIndices_, [&](Row row) {
        SeedAnimationState& animation = animationStates_[row];
        const bool wasInTheAir = animation.IsInTheAir();
        animation.Advance(now, renderStates_[row]);
        // In the air the logic position is still the starting point. It moves to the target in the
        // one step where the flight ends.
        if (wasInTheAir && !animation.IsInTheAir()) CommitLogicPosition(row, animation.LaunchTarget);
        if (animation.Kind != SeedAnimationKind::None) return false;
        hotStates_[row].IsAnimated = false;
        if (hotStates_[row].IsEnding) CompleteDisappearAtIndex(row);
        SyncChunk(row);
        return true;
    });
    // Swept before the end of the tick, since rows left here would still count in RuntimeCount and
    // hold back the reset.
    std::erase_if(activeDisappearingIndices_,
                  [&](Row row) { return hotStates_[row].VisualState == SeedVisualState::Consumed; });
}

void SeedWorld::PromoteReadyFruits(double now) {
    // Runs backwards because promoting a row takes it out of this very list.
    for (std::size_t i = activeAnimatingFruitIndices_.size(); i-- > 0;) {
        const Row row = activeAnimatingFruitIndices_[i];
        // A fruit with spawn time 10 is passed over at 10.4 and promoted at 10.5.
        if (hotStates_[row].SpawnTime + ContactCooldown > now) continue;
        // Widens the search around enemies, so it must cover the fruit before the contact passes
        // run.
        maxReadyFruitRadius_ = std::max(maxReadyFruitRadius_, hotStates_[row].Radius);
        // EnterPhase needs a row that is in no list and no grid, so this comes first.
        RemoveFromGameplayCollections(row);
        EnterPhase(row, SeedVisualState::FruitReadyStatic);
        SyncChunk(row);
    }
}

void SeedWorld::ExpireActivePartition(const Rows& list, double now, float lifetime) {
    const auto isDue = [&](Row row) { return now - hotStates_[row].SpawnTime >= lifetime; };
    // Ending an entity edits the list being read, so the due ones are noted by handle first and
    // ended afterwards.
    const ScratchList<SeedHandle> due;
    for (std::size_t i = list.size(); i-- > 0;)
        if (isDue(list[i])) due->push_back(coldStates_[list[i]].Handle);
    // A listener may have ended it, or made a fresh fruit of it.
    for (const SeedHandle handle : due)
        if (const std::optional<Row> row = ResolveLive(handle); row && isDue(*row))
            RemoveResolvedIndex(*row, SeedEndReason::Expired);
}

void SeedWorld::ProcessBlockingFruitCollisions() {
    const ScratchList<Row> near;
    ForEachWalkingEnemy([&](const Ref<EnemyBase>& enemy, LightAABB bounds) {
        // The grid finds fruits by their middles, so the enemy's half size is widened by the
        // largest ripe radius. Bounds of 1 by 0.6 and a radius of 0.4 reach 0.9 sideways and 0.7
        // up and down.
        const Vector2 reach = bounds.size / 2 + Vector2::One() * maxReadyFruitRadius_;
        fruitReadyGrid_.QueryAabbNonAlloc(bounds.center - reach, bounds.center + reach, *near);
        for (const Row row : near)
            if (hotStates_[row].BlocksEnemy)
                TryPushEnemyOutOfBlockingFruit(*enemy->Rb(), bounds, hotStates_[row].Position,
                                               hotStates_[row].Radius);
    });
}

void SeedWorld::ProcessReadyFruitCollisions() {
    const Ref<SeedManager> manager = SeedManager::TryGetExisting();
    const ScratchList<Row> near;
    const ScratchList<SeedHandle> touching;
    ForEachWalkingEnemy([&](const Ref<EnemyBase>& enemy, const LightAABB& bounds) {
        const Vector2 reach = bounds.size / 2 + Vector2::One() * maxReadyFruitRadius_;
        fruitReadyGrid_.QueryAabbNonAlloc(bounds.center - reach, bounds.center + reach, *near);
        // Touching fruits are collected before one is consumed, as consuming can change the rows
        // and the grid.
        touching->clear();
        for (const Row row : near)
            if (!hotStates_[row].BlocksEnemy &&
                Touches(*enemy->Rb(), hotStates_[row].Position, hotStates_[row].Radius))
                touching->push_back(coldStates_[row].Handle);
        for (const SeedHandle handle : touching)
            if (manager && CanBeTouched(enemy)) ConsumeReadyFruit(handle, *enemy, *manager);
    });
}

void SeedWorld::ConsumeReadyFruit(SeedHandle handle, EnemyBase& enemy, SeedManager& manager) {
    // A copy taken before any effect runs. Damage and split values come from it, even if the
    // activation changes the fruit. A handle that an earlier hit has ended stops here.
    SeedReadonlyData fruit;
    if (!TryGetReadonly(handle, fruit)) return;
    if (fruitActivations_) fruitActivations_->ApplyOnFruitHit(handle, &enemy);
    // A fruit without damage skips the hit but is still used up below.
    if (fruit.FruitDamage > 0) Hurt(enemy, fruit);
    // The kill that ends the combat clears the field, and then nothing is left to burst.
    if (!Resolve(handle)) return;
    if (fruit.IsEnhanced && fruit.SplitFruitDamage > 0)
        manager.SpawnSplitFruits({fruit.Position, 0}, fruit.SplitFruitDamage, fruit.SourceOfFruit(),
                                 fruit.SplitFruitBaseDamage, fruit.FruitDamageBonusPercent);
    // Comes last, so that the handle still names the fruit while the activation, the hit and the
    // split take place.
    manager.NotifyFruitConsumed(handle);
}

}  // namespace game
