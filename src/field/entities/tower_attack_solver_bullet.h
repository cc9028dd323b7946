#pragma once

#include "engine/base/function_ref.h"
#include "field/entities/tower_attack_solver_base.h"

#include <optional>

namespace game {

class BulletTemplateAsset;
struct BulletInfo;
class BulletRuntimeSpawnCapture;

// How the bullets of one shot leave: all at once in a fan, or one after another.
enum class EMutilBulletSpawnArrange : std::int32_t { split, aline };

// The solver of every tower that shoots. An attack runs through a chain: the decorators in the order in which
// they were added, then the base strategy, which fires bullets unless a mechanism has replaced it.
class TowerAttackSolver_Bullet final : public TowerAttackSolverBase {
public:
    Ref<SceneObject> BulletPrefab;
    Ref<BulletTemplateAsset> runtimeTemplate;
    EMutilBulletSpawnArrange BulletSpawnArrangeType = EMutilBulletSpawnArrange::split;
    // Seconds between the bullets of an in-line shot, which leave from `shootPosition` when it is set.
    float alineShootInterval = 0.1f;
    Ref<engine::Transform> shootPosition;

    // Each listener may replace the bullet template of a shot; null keeps it.
    Filter<SceneObject*> OnResolveBulletPrefab;
    // Raised for each bullet before it is spawned, with its template.
    Event<BulletRuntimeSpawnCapture&, SceneObject*> OnRuntimeSpawnCaptureBuilt;

    TowerAttackSolver_Bullet();
    ~TowerAttackSolver_Bullet() override;
    void OnCreate() override;
    void OnUpdate() override;
    void OnDisable() override;

    // ---- the chain; each change rebuilds it

    void AddAttackModifier(std::shared_ptr<AttackDecorator> modifier);
    void RemoveModifiers(FunctionRef<bool(const AttackDecorator&)> match);
    void RemoveModifierByID(std::string id);
    // Derived classes don't match.
    template <class T>
    void RemoveModifiersByType() {
        RemoveModifiers([](const AttackDecorator& modifier) { return modifier.ModifierType() == typeid(T); });
    }
    void SetBaseAttackOverride(std::string_view overrideId, AttackSolverPtr solver);
    // An owner whose override has been replaced since can't clear the newer one.
    void ClearBaseAttackOverride(std::string_view overrideId, const IAttackSolver* expectedSolver);
    // For the next attack only.
    void TempReplaceBaseStrategy(AttackSolverPtr solver);
    void RebuildStrategyChain();

    // ---- attacks

    void ExecuteAttack() override;
    // For decorators. Counts, percentages and impulses of nested calls add up; the innermost template wins.
    void ExecuteWithAdditionalProjectiles(IAttackSolver& wrapped, std::int32_t count);
    void ExecuteWithShotModifiers(IAttackSolver& wrapped, float baseAttackPercent, float impulse,
                                  SceneObject* bulletTemplate);
    // Fires the tower's attack from another place, without using its timer or its clip.
    void ExecuteExternalAttack(const TargetList& externalTargets, Vector3 spawnPosition,
                               engine::Transform* attackVisualTransform, const BulletInfo* overrideBulletInfo,
                               std::int32_t additionalProjectileCount);
    // These three answer none outside an external attack.
    std::optional<Vector3> TryGetExternalAttackSpawnPosition() const;
    const BulletInfo* GetExternalAttackOverrideBulletInfo() const { return scope_.overrideBulletInfo; }
    engine::Transform* GetExternalAttackVisualTransform() const { return scope_.visualTransform.Get(); }
    // The bullets that decorators and an external attack add to this attack.
    std::int64_t AdditionalProjectileCount() const;

    // ---- shots

    // The numbers of this attack: an external attack's own, or the tower's with the shot modifiers.
    void FillExternalAttackBulletInfo(BulletInfo& destination);
    void ApplyShotModifiers(BulletInfo& destination) const;
    // What the next bullet would have; one of a fan has the middle of its speeds. Nothing is fired.
    BulletInfo AskNextBullet();
    static void CopyBulletInfo(const BulletInfo& source, BulletInfo& destination);
    SceneObject* ResolveBulletPrefabForShot() const;
    void NotifyRuntimeSpawnCaptureBuilt(BulletRuntimeSpawnCapture& capture, SceneObject* bulletTemplate);
    // True when the source has a bullet template.
    bool TryCopyProjectileConfigFrom(const TowerAttackSolver_Bullet* source);
    BulletTemplateAsset* RuntimeTemplate() const { return runtimeTemplate.Get(); }
    Vector3 ResolveSpawnPosition(bool preferShootPosition) const;
    Vector3 ResolveDefaultSpawnPosition() const { return ResolveSpawnPosition(false); }
    static Vector2 ResolveDirectionToTarget(const SceneObject* target, Vector3 origin, Vector2 fallback);
    // How many steps counter-clockwise bullet `index` of a fan lies from the aim. One always flies along it.
    static constexpr std::int32_t FanStep(std::int32_t index, std::int32_t count) {
        return index - (count - 1) / 2;
    }
    // The default base strategy.
    void ShootBulletBase();
    // Logs a warning when the bullet can't be made. Without `bulletInfo` it takes this attack's numbers.
    void SpawnBulletAuto(SceneObject* bulletTemplate, Vector3 spawnPosition, SceneObject* target,
                         Vector2 direction, bool isRandomSpeed, const BulletInfo* bulletInfo);

private:
    // What the calls that are under way have changed about the current attack.
    struct AttackScope {
        std::optional<Vector3> externalPosition;
        Ref<engine::Transform> visualTransform;
        const BulletInfo* overrideBulletInfo = nullptr;
        std::int32_t externalProjectileCount = 0;
        std::int32_t decoratorProjectileCount = 0;
        float baseAttackPercent = 0;
        float impulse = 0;
        Ref<SceneObject> bulletTemplate;
    };
    struct AttackExecutionSnapshot;
    struct AlineAttackSequence;

    void RunChain();
    AttackExecutionSnapshot CaptureExecutionSnapshot();
    bool HasValidTargetForExecution(const AttackExecutionSnapshot& snapshot);
    bool IsTargetValidForExecution(const SceneObject* target, const AttackExecutionSnapshot& snapshot) const;
    Vector3 ResolveSpawnPosition(const std::optional<Vector3>& external, bool preferShootPosition) const;
    Vector2 ResolveAim(const SceneObject& target, Vector3 origin) const;
    void StartAlineAttackSequence(AlineAttackSequence sequence);
    bool TryFireAlineShot(AlineAttackSequence& sequence);
    void TickAlineAttackSequences();
    float GetAlineShootInterval() const;
    bool TrySpawnRuntimeBullet(SceneObject* bulletTemplate, Vector3 spawnPosition, SceneObject* target,
                               Vector2 direction, bool isRandomSpeed, const BulletInfo* bulletInfo,
                               std::string& unsupportedReason);
    BulletInfo BuildShotBulletInfo(bool isRandomSpeed, const BulletInfo* bulletInfo);
    // With what skills make of it.
    void GiveSpeed(BulletInfo& info, float extra) const;

    AttackSolverPtr currentStrategy_;
    AttackSolverPtr baseAttack_;
    AttackSolverPtr baseAttackOverride_;
    std::string baseAttackOverrideId_;
    std::vector<std::shared_ptr<AttackDecorator>> modifiers_;
    AttackScope scope_;
    std::vector<AlineAttackSequence> activeAlineAttackSequences_;
};

}  // namespace game
