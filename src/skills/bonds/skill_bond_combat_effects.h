#pragma once

#include "core/prelude.h"
#include "engine/base/ordered_map.h"
#include "engine/base/ref.h"
#include "engine/base/vector.h"

#include <memory>
#include <span>
#include <string>
#include <vector>

namespace engine {
class SceneObject;
class Transform;
}  // namespace engine

namespace game {

class BulletRuntime;
class EnemyBase;
class IBulletRuntimeEffect;
class ILinkable;
class PlayerController;
class SkillDataSO;
class TowerBase;
class UnitState;
struct BulletInfo;
struct DamageInfo;
struct LootChestSeedContext;

// The places where bonds between skills change the game. A mechanic calls its hook at the right moment,
// whatever is owned: while its bond is not active, a hook changes nothing and gives its neutral answer.
class SkillBondCombatEffects {
public:
    using BulletEffects = std::vector<std::shared_ptr<IBulletRuntimeEffect>>;

    static constexpr std::string_view BountyKillCoinCountStateKey = "SkillBond_BountyKillCoinCount";
    static constexpr std::string_view BountyKillRoundStateKey = "SkillBond_BountyKillRound";
    // The armed gun's number follows.
    static constexpr std::string_view TwinFireworksStatePrefix = "SkillBond_TwinFireworks_";

    // ---- dashes and thorns
    static void OnFeatherDashStarted(PlayerController* player);
    static void OnFeatherDashMoved(PlayerController* player, Vector2 from, Vector2 to);
    static void OnFeatherDashCompleted(PlayerController* player, float actualDistance);
    static std::int32_t ResolveThornsDamage(EnemyBase* enemy, std::int32_t fixedDamage, float multiplier);
    static void ApplyThornBloomDamage(EnemyBase* enemy, DamageInfo& info, TowerBase* sourceTower);

    // ---- shots, hits and statuses
    static void ApplySonicLockPenetrationBonus(BulletInfo& bulletInfo, bool templateChasesTarget);
    static void ApplyTwinFireworksToTower(TowerBase* tower);
    static void ApplyEndlessRefractionDamage(BulletRuntime& bullet);
    static void OnLuckyBallExecutionSucceeded();
    static void ApplySaltedSpinesDamageBonus(EnemyBase* enemy, DamageInfo& damageInfo);
    static float ResolveToxicDragDamageMultiplier(std::int32_t poisonStack);
    static void OnIceCubeFrozen(EnemyBase* enemy, PlayerController* player);
    static bool BeginMeltwaterExecution(EnemyBase* enemy);
    static bool TryConsumeMeltwaterExecution(EnemyBase* enemy);
    static void CancelMeltwaterExecution(EnemyBase* enemy);
    static void OnKunaiArmorGranted(SceneObject* target);
    static void ClearBountyKillState();

    // ---- lava and acid
    static void OnGravityGrenadeExploded(Vector3 position, PlayerController* player);
    static float ResolveScorchTrackLavaSpacing(float normalSpacing);
    static BulletEffects CreateScorchTrackLavaEffects(Vector2 trailDirection);
    static void ClearScorchTrackStates();
    static float ResolveAcidFloodDuration(float defaultDuration);
    static BulletEffects CreateAcidFloodLifetimeEffects();

    // ---- clouds and walls
    static void OnFanUsed(PlayerController* player, float radius);
    static void OnInvisibleHandActivated(float duration);

    // ---- extra levels on the skills that a chest offers
    static void PrepareFarTreasureOffers(std::span<const Ref<SkillDataSO>> options,
                                         const LootChestSeedContext* seedContext);
    static std::int32_t GetFarTreasureOfferLevelBonus(SkillDataSO* skillData);
    // Discards what was prepared for the others too.
    static std::int32_t ConsumeFarTreasureOfferLevelBonus(SkillDataSO* skillData);
    static void ClearFarTreasureOffers();

    // ---- fruit, aid and money
    static void MarkEthyleneEnhancedFruit(std::int32_t seedRuntimeId);
    static std::int32_t GetFruitAidRecoveryAmount(const DamageInfo* info, bool enhancedFruit);
    // True when the bond has dealt with the unit, so that the kit must leave it alone.
    static bool OnFirstAidKitApplied(ILinkable* source, std::vector<ILinkable*>* healedTargets = nullptr,
                                     bool* appliedEffect = nullptr);
    static void OnTrashCanExpired(Transform* trashCan);
    static void OnGreedyHandApplied(std::int32_t affectedItemCount);
    static void OnGoldIngotApplied(TowerBase* tower);
    static void OnCementBucketApplied(SceneObject* target, UnitState* state, bool grantMassLockBonus);
    static void CopyMassLockTargets(std::vector<Ref<SceneObject>>& results);
    static bool IsMassLockTarget(SceneObject* target);

    // ---- for the skill manager and the bond service
    static void ExportRuntimeStates(OrderedMap<std::string, std::int32_t>& runtimeStates);
    static void RestoreRuntimeStates(const OrderedMap<std::string, std::int32_t>& runtimeStates);
    static void LogicUpdate();
    static void Cleanup();
};

}  // namespace game
