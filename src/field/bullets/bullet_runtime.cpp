#include "field/bullets/bullet_runtime.h"

#include "combat/ability_system/definitions/projectile_effects.h"
#include "engine/base/cleanup_batch.h"
#include "engine/base/numbers.h"
#include "field/bullets/bullet_effect_pool.h"
#include "field/bullets/bullet_world.h"
#include "field/entities/tower_base.h"
#include "field/physics2d/world/physics_math.h"

namespace game {

void BulletEffectList::Add(BulletEffectPtr effect) {
    IBulletRuntimeEffect* added = effect.get();
    if (!added) return;
    slots_.push_back({std::move(effect), dynamic_cast<IBulletRuntimeTickEffect*>(added),
                      dynamic_cast<IBulletRuntimeBoundaryBounceHandler*>(added),
                      dynamic_cast<IBulletRuntimeValidatedHitHandler*>(added),
                      dynamic_cast<IBulletRuntimeBeforeDamageEffect*>(added)});
}

void BulletEffectList::Recycle() {
    CombatCleanupBatch cleanup;
    for (const Slot& slot : slots_)
        if (auto* recycling = dynamic_cast<IBulletRuntimeRecycleEffect*>(slot.effect.get()))
            cleanup.Run([&] { recycling->OnBulletRuntimeRecycled(); });
    slots_.clear();
    cleanup.ThrowIfFailed();
}

void PooledBulletEffect::Recycle() {
    if (!isRented_) return;
    isRented_ = false;
    ++rentalVersion_;
    CombatCleanupBatch cleanup;
    cleanup.Run([&] { Reset(); });
    if (const auto shelf = std::exchange(ownerPool_, {}).lock()) shelf->push_back(shared_from_this());
    cleanup.ThrowIfFailed();
}

Vector3 BulletVisual::GetRenderRootScale(float age) const {
    if (!(SpawnScaleDuration > 0) || age >= SpawnScaleDuration) return RootScale;
    const float left = Clamp01(age / SpawnScaleDuration) - 1;
    const float backOut = 1 + 2.70158f * left * left * left + 1.70158f * left * left;
    return {RootScale.XY() * (0.01f + 0.99f * backOut), RootScale.z};
}

bool BulletTargetSet::Add(std::int32_t id) {
    // Enough for the thickest crowd at once, so that a set doesn't grow in the middle of a fight.
    constexpr std::size_t kFirstRoom = 16;
    ids_.reserve(kFirstRoom);
    const auto place = std::ranges::lower_bound(ids_, id);
    if (place != ids_.end() && *place == id) return false;
    ids_.insert(place, id);
    return true;
}

bool BulletTargetSet::Contains(std::int32_t id) const {
    return std::ranges::binary_search(ids_, id);
}

SceneObject* BulletRuntime::SourceObjectOrTower() const {
    if (Refs.SourceObject) return Refs.SourceObject.Get();
    return Refs.SourceTower ? &Refs.SourceTower->Object() : nullptr;
}

LightColliderSnapshot BulletRuntime::ShapeAt(Vector2 position) const {
    const Vector2 center = position + BulletWorld::RotateOffset(Collision.Offset, Visual.Rotation);
    return Collision.ShapeType == LightColliderShapeType::Box
               ? LightPhysicsMath::CreateBoxQuery(center, Collision.Size, Visual.Rotation)
               : LightPhysicsMath::CreateCircleQuery(center, Collision.Radius);
}

void BulletRuntime::ResetForReuse() {
    HitEffectSpecs.Release();
    DirectHitReceiver = nullptr;
    Identity = {};
    Motion = {};
    Combat = {};
    Collision = {};
    Visual = {};
    ScaleGrowth = {};
    Refs = {};
    Template = nullptr;
    HitRules.Clear();
    HitTargetIdsThisFrame.Clear();
    IgnoreTargetIdSet.Clear();
    KnockbackedTargetIds.Clear();
    Active = false;
    Effects.Recycle();
}

}  // namespace game
