/*
 * Adds the princess's extra effects to a bullet about to be spawned, and lets a lens around her
 * act on shots that start beyond its glass. AppendEffects puts the effects into the capture; the
 * lens effect then does its work in OnSpawn, where IsWithinMuzzleReach sorts out shots that begin
 * too far from her body.
 */
#include "player/princess_shots.h"

#include "camp/camp_food_run_effect_controller.h"
#include "engine/base/scratch_list.h"
#include "field/bullets/bullet_collision_relays.h"
#include "field/bullets/bullet_runtime_spawn_capture.h"
#include "field/entities/player_controller.h"
#include "field/physics2d/light_collider.h"
#include "field/physics2d/light_physics_system.h"
#include "player/weapon_base.h"

namespace game {
namespace {

constexpr float kBodyRadius = 0.1f;
// So far she goes in a frame.
constexpr float kStep = 0.3f;

// Her muzzle reaches out of a lens in which she stands, so that the shot itself would never pass the glass.
class FiredFromWithinLensEffect final : public IBulletRuntimeEffect {
public:
    // One shared instance is enough, as the effect has no state, and it lets AppendOnce recognise
    // it.
    static const BulletEffectPtr& Instance() {
        static const BulletEffectPtr instance = std::make_shared<FiredFromWithinLensEffect>();
        return instance;
    }
    void OnSpawn(BulletRuntime& bullet, BulletWorld&) override {
        const PlayerController* player = PlayerController::MainPlayer();
        LightPhysicsSystem* physics = LightPhysicsSystem::Instance();
        if (!player || !physics || !PrincessShots::IsWithinMuzzleReach(bullet.Motion.Position)) return;
        const ScratchList<Ref<LightCollider2D>> colliders;
        // The small circle lies at her body, not at the bullet: what counts is whether she stands
        // in the lens.
        physics->Queries().OverlapCircle(player->BodyPosition(), kBodyRadius, {Layers::kGridUnit},
                                         *colliders);
        for (const Ref<LightCollider2D>& collider : colliders)
            if (auto* lens = collider->Object().TryGetAbove<FocusLensCollisionRelay>();
                lens && lens->IsActiveAndEnabled())
                lens->TryHandleRuntimeBullet(bullet, bullet.Motion.Position);
    }
};

// Skips null and compares pointers, so only the very same instance counts as a duplicate.
void AppendOnce(std::vector<BulletEffectPtr>& effects, BulletEffectPtr effect) {
    if (effect && std::ranges::find(effects, effect) == effects.end()) effects.push_back(std::move(effect));
}

}  // namespace

// Separates her own shots from those of distant phantoms. With a muzzle 0.7 from her body, starts
// up to 1.0 away pass; kStep allows for her movement.
bool PrincessShots::IsWithinMuzzleReach(Vector2 start) {
    const PlayerController* player = PlayerController::MainPlayer();
    if (!player) return false;
    // A gun in her hands has no phantoms.
    const auto* weapon = player->Object().TryGetBelow<WeaponBase>();
    if (!weapon || !weapon->firePoint) return true;
    const Vector2 body = player->BodyPosition();
    return Distance(body, start) <= Distance(body, weapon->firePoint->Position().XY()) + kStep;
}

void PrincessShots::AppendEffects(SceneObject* source, BulletRuntimeSpawnCapture& capture) {
    // Shots of another side, or from a source without a PlayerController above it, stay as they
    // are.
    if (!source || capture.Info->standPoint != UnitStandPoint::Player) return;
    auto* player = source->TryGetAbove<PlayerController>();
    if (!player) return;
    AppendOnce(capture.RuntimeEffects, CampFoodRunEffectController::GetPlayerAttackRuntimeEffect(player));
    AppendOnce(capture.RuntimeEffects, FiredFromWithinLensEffect::Instance());
}

}  // namespace game
