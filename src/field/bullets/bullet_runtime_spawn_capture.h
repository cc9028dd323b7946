#pragma once

#include "field/bullets/bullet_spawn_request.h"

namespace game {

// One shot while it is being put together: its numbers, and all that towers, genes and skills add to it. It
// lives on the stack of the spawn call, and gives back what it holds when it ends.
class BulletRuntimeSpawnCapture {
public:
    BulletRuntimeSpawnCapture();
    BulletRuntimeSpawnCapture(const BulletRuntimeSpawnCapture&) = delete;
    BulletRuntimeSpawnCapture& operator=(const BulletRuntimeSpawnCapture&) = delete;
    ~BulletRuntimeSpawnCapture();

    BulletInfo* Info = nullptr;
    std::vector<ProjectileHitRuleSpec> HitRules;
    std::vector<BulletEffectPtr> RuntimeEffects;
    ProjectileEffectSpecs HitEffectSpecs;
    Vector3 RootScale;
    std::int32_t SpawnKey = 0;
    LavaSpawnEventService* LavaSpawnEvents = nullptr;
    // It will never be fired: whoever adds to it spends nothing.
    bool IsQuestion = false;

    // A request with this capture's info, rules, effects, specs, root scale and lava service. It looks into
    // the capture, so add to that first.
    BulletSpawnRequest ToRequest(BulletTemplateAsset* bulletTemplate);

private:
    friend class BulletRuntimeSpawnCaptureBuilder;
    BulletInfo ownInfo_;
};

class BulletRuntimeSpawnCaptureBuilder {
public:
    // Fills the capture and, unless that is skipped, lets the source tower's projectile runtime and the
    // skills add to it. With `takeOwnership` they change the given record itself, else a copy. Gives true, or
    // throws what a contributor threw.
    static bool TryBuild(BulletInfo* info, TowerBase* sourceTower, SceneObject* sourceObject,
                         const BulletTemplateAsset* bulletTemplate, bool takeOwnership,
                         BulletRuntimeSpawnCapture& capture, bool skipProjectileBuilding = false);
    // What the tower's next shot would be, for who only wants to know: it throws none of the game's dice, and
    // what waits for a shot goes on waiting.
    static void Ask(TowerBase& tower, BulletRuntimeSpawnCapture& capture);
    // The capture's destructor does this too.
    static void Release(BulletRuntimeSpawnCapture& capture);
    static Vector3 ResolveInitialRootScale(const BulletTemplateAsset* bulletTemplate);
};

// Lets those who build a shot change its size, knockback, chase and effects. It lives on the stack for one
// building step.
class ProjectileSpawnModifierWriter final : public IProjectileModifierWriter {
public:
    explicit ProjectileSpawnModifierWriter(BulletRuntimeSpawnCapture& capture)
        : info_(capture.Info),
          runtimeEffects_(&capture.RuntimeEffects),
          rootScale_(capture.RootScale),
          isQuestion_(capture.IsQuestion) {}
    // The writer of a ProjectileBuilding event; null for any other event.
    static ProjectileSpawnModifierWriter* Of(const GameplayEvent& event);

    // True for a shot that is never fired.
    bool IsQuestion() const { return isQuestion_; }
    Vector3 RootScale() const { return rootScale_; }
    std::int32_t Damage() const { return info_ ? info_->damage : 0; }
    void AddUniformScalePercent(float percent);
    void AddImpulseStrength(float strength);
    void EnableTargetChasing();
    // False when the shot takes no effects.
    bool AddRuntimeEffect(BulletEffectPtr effect);

private:
    BulletInfo* info_;
    std::vector<BulletEffectPtr>* runtimeEffects_;
    Vector3 rootScale_;
    bool isQuestion_;
};

}  // namespace game
