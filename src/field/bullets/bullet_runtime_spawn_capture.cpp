/*
 * Gathers what a shot consists of before its bullet exists: info, hit rules, effects, scale and
 * lava events. The builder empties a capture, fills in the basics, and lets the projectile service
 * and the skills add theirs; ToRequest then passes the result on. Ask builds a capture only to
 * look at it, without touching the shared dice. Finished captures leave their buffers on a small
 * stack, from which new ones take them.
 */
#include "field/bullets/bullet_runtime_spawn_capture.h"

#include "combat/ability_system/definitions/projectile_effects.h"
#include "engine/base/random.h"
#include "engine/base/scope_exit.h"
#include "engine/scene/process_hooks.h"
#include "field/bullets/bullet_effect_pool.h"
#include "field/bullets/projectile_runtime_service.h"
#include "field/entities/tower_attack_solver_bullet.h"
#include "field/entities/tower_base.h"
#include "skills/bonds/skill_bond_thaw_verdict.h"
#include "skills/missing_skill_runtime.h"

namespace game {
namespace {

// The memory of a finished capture, for the next one.
struct CaptureBuffers {
    std::vector<ProjectileHitRuleSpec> hitRules;
    std::vector<BulletEffectPtr> runtimeEffects;
    std::string sourceId;
};
// More than captures ever nest.
constexpr std::size_t kMostSpareBuffers = 16;

std::array<CaptureBuffers, kMostSpareBuffers> spareBuffers;
std::size_t spareCount = 0;
std::int32_t spawnSequence = 0;
// Only the keys start over; the spare buffers hold nothing but memory. TryBuild counts up before
// use, so the first key is 1, and 0 marks a released capture.
REGISTER_HOOK(ProcessStage::Reset, "BulletSpawnCaptures", [] { spawnSequence = 0; });

}  // namespace

BulletRuntimeSpawnCapture::BulletRuntimeSpawnCapture() {
    if (spareCount == 0) return;
    CaptureBuffers& spare = spareBuffers[--spareCount];
    HitRules = std::move(spare.hitRules);
    RuntimeEffects = std::move(spare.runtimeEffects);
    ownInfo_.sourceID = std::move(spare.sourceId);
}

BulletRuntimeSpawnCapture::~BulletRuntimeSpawnCapture() {
    // Must run before the buffers are handed on, so that they go to the stack emptied. When the
    // stack is full, they are simply freed.
    BulletRuntimeSpawnCaptureBuilder::Release(*this);
    if (spareCount < kMostSpareBuffers)
        spareBuffers[spareCount++] = {std::move(HitRules), std::move(RuntimeEffects),
                                      std::move(ownInfo_.sourceID)};
}

// The effect specs go as a pointer into this capture, which must therefore outlive the use of the
// request.
BulletSpawnRequest BulletRuntimeSpawnCapture::ToRequest(BulletTemplateAsset* bulletTemplate) {
    return {.Template = bulletTemplate,
            .Info = Info,
            .HitRules = HitRules,
            .RuntimeEffects = RuntimeEffects,
            .HitEffectSpecs = &HitEffectSpecs,
            .RootScale = RootScale,
            .LavaSpawnEvents = LavaSpawnEvents};
}

bool BulletRuntimeSpawnCaptureBuilder::TryBuild(BulletInfo* info, TowerBase* sourceTower,
                                                SceneObject* sourceObject,
                                                const BulletTemplateAsset* bulletTemplate, bool takeOwnership,
                                                BulletRuntimeSpawnCapture& capture,
                                                bool skipProjectileBuilding) {
    Release(capture);
    if (!sourceObject && sourceTower) sourceObject = &sourceTower->Object();
    // With ownership the caller's info is used in place, so it must live as long as the capture
    // needs it, and additions show in it. Otherwise the capture works on a copy.
    capture.Info = info && takeOwnership ? info : &capture.ownInfo_;
    if (info && !takeOwnership) capture.ownInfo_ = *info;
    // A source that the info already names wins over the one passed in.
    if (!capture.Info->sourceObj) capture.Info->sourceObj = sourceObject;
    capture.RootScale = ResolveInitialRootScale(bulletTemplate);
    capture.SpawnKey = ++spawnSequence;
    if (sourceTower) capture.LavaSpawnEvents = sourceTower->LavaSpawns();
    if (skipProjectileBuilding) return true;

    if (ProjectileRuntimeService* projectiles = sourceTower ? sourceTower->ProjectileRuntime() : nullptr)
        projectiles->BuildSpawnCapture(sourceTower, capture);
    SkillBond_ThawVerdict::AppendNewHitRules(sourceTower, capture.HitRules);
    MissingSkillRuntime::AppendProjectileModifiers(capture);
    return true;
}

// The shared dice are swapped for some with a fixed seed and put back on every way out, so a
// question doesn't shift the rolls of real shots.
void BulletRuntimeSpawnCaptureBuilder::Ask(TowerBase& tower, BulletRuntimeSpawnCapture& capture) {
    // Some of what is added to a shot is rolled for.
    const ScopeExit putBack([dice = std::exchange(Random::Shared(), Random(1))] { Random::Shared() = dice; });
    // Set before the build, so that whatever adds to the shot can tell a question. Release leaves
    // it set, so the destructor still recycles the pooled effects.
    capture.IsQuestion = true;
    BulletInfo info = tower.attackSolver ? tower.attackSolver->AskNextBullet() : tower.GetBulletInfo();
    // The info is a local here, so the capture must copy it rather than take it over.
    TryBuild(&info, &tower, nullptr, nullptr, false, capture);
}

void BulletRuntimeSpawnCaptureBuilder::Release(BulletRuntimeSpawnCapture& capture) {
    // No bullet will bring them back.
    if (capture.IsQuestion)
        for (const BulletEffectPtr& effect : capture.RuntimeEffects)
            if (auto* pooled = dynamic_cast<PooledBulletEffect*>(effect.get())) pooled->Recycle();
    // Clearing keeps the vectors' capacity, which is what the next capture inherits.
    capture.HitRules.clear();
    capture.RuntimeEffects.clear();
    capture.HitEffectSpecs.Release();
    capture.Info = nullptr;
    capture.ownInfo_ = {};
    capture.RootScale = {};
    capture.SpawnKey = 0;
    capture.LavaSpawnEvents = nullptr;
}

Vector3 BulletRuntimeSpawnCaptureBuilder::ResolveInitialRootScale(const BulletTemplateAsset* bulletTemplate) {
    return bulletTemplate ? ScaleOrOne(bulletTemplate->defaultRootScale) : Vector3::One();
}

ProjectileSpawnModifierWriter* ProjectileSpawnModifierWriter::Of(const GameplayEvent& event) {
    // Gives null both for an event without modifiers and for a writer of another type.
    return dynamic_cast<ProjectileSpawnModifierWriter*>(event.projectileModifiers);
}

void ProjectileSpawnModifierWriter::AddUniformScalePercent(float percent) {
    // Percentages add up instead of multiplying: twice 50 on a scale of 1 gives 2, not 2.25.
    rootScale_ += Vector3::One() * (percent / 100);
}

void ProjectileSpawnModifierWriter::AddImpulseStrength(float strength) {
    if (info_) info_->strenth += strength;
}

void ProjectileSpawnModifierWriter::EnableTargetChasing() {
    if (info_) info_->isChaseTarget = true;
}

bool ProjectileSpawnModifierWriter::AddRuntimeEffect(BulletEffectPtr effect) {
    // A refused effect isn't handed back; true means that the list now holds it.
    if (!effect || !runtimeEffects_) return false;
    runtimeEffects_->push_back(std::move(effect));
    return true;
}

}  // namespace game
