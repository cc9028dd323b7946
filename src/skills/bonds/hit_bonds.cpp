// The bonds that change shots, hits and statuses.

#include "catalog/damage/damage_int_math.h"
#include "combat/statuses/frozen_effect_service.h"
#include "combat/statuses/spike_target_registry.h"
#include "economy/coin_manager.h"
#include "field/bullets/bullet_runtime.h"
#include "skills/bonds/bond_kit.h"
#include "skills/bonds/skill_bond_visual_effects.h"
#include "skills/new_meta_skill_runtime.h"
#include "skills/services/next_attack_explosion_service.h"

namespace game {

using namespace skill_kit;

namespace {

constexpr Bond kSonicLock{"B_SonicLock"}, kTwinFireworks{"B_TwinFireworks"}, kBountyKill{"B_BountyKill"};
constexpr Bond kEndlessRefraction{"B_EndlessRefraction"}, kSaltedSpines{"B_SaltedSpines"};
constexpr Bond kToxicDrag{"B_ToxicDrag"}, kFrostVerdict{"B_FrostVerdict"}, kMeltwater{"B_Meltwater"};
constexpr Bond kBarbedArmor{"B_BarbedArmor"};
constexpr std::int32_t kNoRound = std::numeric_limits<std::int32_t>::min();

OrderedMap<Ref<TowerBase>, std::function<void()>> twinFireworksReleases;
std::vector<std::function<void()>> barbedArmorSpikeReleases;
// A mark lives only from the deicer's execution to the death that it causes.
OrderedSet<Ref<EnemyBase>> pendingMeltwaterExecutions;
std::int32_t bountyKillCoinCount = 0, bountyKillRound = kNoRound;

std::string TwinFireworksStateKey(const TowerBase& tower) {
    return Format("{0}{1}", BondEffects::TwinFireworksStatePrefix, tower.Persistence()->EntityID());
}

std::int32_t GetHighestFieldArmor() {
    std::int32_t highest = 0;
    for (const Ref<FieldItem>& item : Helpers::FieldItems()) highest = std::max(highest, item->Armor());
    return highest;
}

class SkillBond_BountyKill final : public SkillBondRuntime {
public:
    using SkillBondRuntime::SkillBondRuntime;
    void Cleanup() override { BondEffects::ClearBountyKillState(); }
};
REGISTER_SKILL_BOND(SkillBond_BountyKill);

}  // namespace

// ---- shots

void SkillBondCombatEffects::ApplySonicLockPenetrationBonus(BulletInfo& bulletInfo,
                                                            bool templateChasesTarget) {
    if (bulletInfo.PenetrationNum >= 0 && (templateChasesTarget || bulletInfo.isChaseTarget) && kSonicLock)
        bulletInfo.PenetrationNum = AddSaturating(bulletInfo.PenetrationNum, kSonicLock.Whole(0, 3));
}

void SkillBondCombatEffects::ApplyTwinFireworksToTower(TowerBase* tower) {
    NextAttackExplosionService* explosions =
        tower && tower->attackSolver ? tower->NextAttackExplosions() : nullptr;
    float radius = 0, percent = 0;
    if (!explosions || !kTwinFireworks || explosions->TryGet(tower, radius, percent)) return;
    radius = kTwinFireworks.Number(0, 3);
    percent = kTwinFireworks.Number(1, 50);
    if (radius <= 0 || percent <= 0) return;
    if (auto release = explosions->Arm(tower, radius, percent,
                                       [armed = Ref(tower)] { twinFireworksReleases.Remove(armed); }))
        twinFireworksReleases[Ref(tower)] = std::move(release);
}

void skill_kit::ClearTwinFireworksEffects() {
    if (twinFireworksReleases.empty()) return;
    for (const auto& [tower, release] : std::exchange(twinFireworksReleases, {})) release();
}

void SkillBondCombatEffects::ApplyEndlessRefractionDamage(BulletRuntime& bullet) {
    if (NewMetaSkillRuntime::InfinityMirrorBouncePreserveActive() && kEndlessRefraction)
        bullet.Combat.Damage =
            DamageIntMath::Multiply(bullet.Combat.Damage, 1 + kEndlessRefraction.Share(0, 10));
}

// ---- the bounty

void SkillBondCombatEffects::OnLuckyBallExecutionSucceeded() {
    if (!kBountyKill) return;
    RefreshBountyKillWave();
    CoinManager* coins = CoinManager::TryGetExisting();
    if (!coins || bountyKillCoinCount >= kBountyKill.Whole(1, 5) || !Rolls(kBountyKill.Share(0, 10))) return;
    ++bountyKillCoinCount;
    coins->GetCoinWithAnimation(ECoinSpawnPos::Player, 1);
}

void skill_kit::RefreshBountyKillWave() {
    if (!Helpers::IsInCombat()) return BondEffects::ClearBountyKillState();
    const std::int32_t round = LevelManager::Instance()->Round();
    if (std::exchange(bountyKillRound, round) != round) bountyKillCoinCount = 0;
}

void SkillBondCombatEffects::ClearBountyKillState() {
    bountyKillCoinCount = 0;
    bountyKillRound = kNoRound;
}

void SkillBondCombatEffects::ExportRuntimeStates(OrderedMap<std::string, std::int32_t>& runtimeStates) {
    // Who had nothing to shoot at is still armed in the next fight.
    for (const auto& armed : twinFireworksReleases)
        if (armed.first) runtimeStates[TwinFireworksStateKey(*armed.first)] = 1;
    if (!kBountyKill) return;
    runtimeStates[std::string(BountyKillCoinCountStateKey)] = bountyKillCoinCount;
    runtimeStates[std::string(BountyKillRoundStateKey)] = bountyKillRound;
}

void SkillBondCombatEffects::RestoreRuntimeStates(
    const OrderedMap<std::string, std::int32_t>& runtimeStates) {
    for (const Ref<TowerBase>& tower : FieldWeapons())
        if (runtimeStates.Contains(TwinFireworksStateKey(*tower))) ApplyTwinFireworksToTower(tower.Get());
    if (!kBountyKill) return;
    if (const std::int32_t* count = runtimeStates.Find(BountyKillCoinCountStateKey))
        bountyKillCoinCount = std::max(0, *count);
    if (const std::int32_t* round = runtimeStates.Find(BountyKillRoundStateKey)) bountyKillRound = *round;
}

// ---- statuses

void SkillBondCombatEffects::ApplySaltedSpinesDamageBonus(EnemyBase* enemy, DamageInfo& damageInfo) {
    if (damageInfo.damage > 0 && kSaltedSpines && SkillUtils::GetWoundStack(enemy) > 0)
        damageInfo.damage = Count((1 + kSaltedSpines.Share(0, 30)) * static_cast<float>(damageInfo.damage));
}

float SkillBondCombatEffects::ResolveToxicDragDamageMultiplier(std::int32_t poisonStack) {
    if (poisonStack < 1 || !kToxicDrag) return 1;
    const std::int32_t steps = poisonStack / kToxicDrag.Whole(0, 10, 1);
    return 1 + kToxicDrag.Number(1, 10) * static_cast<float>(steps) / 100;
}

void SkillBondCombatEffects::OnIceCubeFrozen(EnemyBase* enemy, PlayerController* player) {
    FrozenStatusSnapshot frozen;
    if (!enemy || enemy->IsDead() || !player || !kFrostVerdict || !enemy->TryGetFrozenSnapshot(frozen) ||
        frozen.LastAppliedFrame != World::Current().Clock().Frame())
        return;
    DamageInfo hit;
    hit.damage = Count(kFrostVerdict.Share(0, 30) * static_cast<float>(GetHighestFieldArmor()));
    if (hit.damage < 1) return;
    // Rankings know skills, not bonds.
    hit.sourceID = "S_IceCube";
    hit.damageType = DamageType::Ice;
    hit.sourceObj = &player->Object();
    SkillBondVisualEffects::PlayFrostVerdict(enemy->Transform().Position());
    enemy->TakeDamage(hit);
}

bool SkillBondCombatEffects::BeginMeltwaterExecution(EnemyBase* enemy) {
    if (!enemy || !kMeltwater || !Rolls(kMeltwater.Share(0, 100))) return false;
    pendingMeltwaterExecutions.Add(Ref(enemy));
    return true;
}

bool SkillBondCombatEffects::TryConsumeMeltwaterExecution(EnemyBase* enemy) {
    return pendingMeltwaterExecutions.Remove(Ref(enemy)) && kMeltwater;
}

void SkillBondCombatEffects::CancelMeltwaterExecution(EnemyBase* enemy) {
    pendingMeltwaterExecutions.Remove(Ref(enemy));
}

void skill_kit::ClearMeltwaterMarks() {
    pendingMeltwaterExecutions.clear();
}

void SkillBondCombatEffects::OnKunaiArmorGranted(SceneObject* target) {
    const std::int32_t spikes = kBarbedArmor.Whole(0, 1);
    if (!target || !kBarbedArmor || spikes < 1) return;
    if (auto release = SpikeHostCommands::AddTemporary(target, spikes))
        barbedArmorSpikeReleases.push_back(std::move(release));
}

void skill_kit::ClearBarbedArmorSpikes() {
    if (barbedArmorSpikeReleases.empty()) return;
    CombatCleanupBatch batch;
    for (const auto& release : std::exchange(barbedArmorSpikeReleases, {})) batch.Run(release);
    batch.ThrowIfFailed();
}

}  // namespace game
