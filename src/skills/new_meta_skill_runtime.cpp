/*
 * Applies the numbers that skills have written into one shared static state to hits, armor gains,
 * knockback, pools on the ground and boss spawns. Callers hand over a value and get the changed
 * one back, or hand over a hit record that is rewritten in place. Thresholds such as "above 0" or
 * "multiplier above 1" switch an effect off while its number is at the default. Only the timed
 * mirror keeps more than that state: a window with tokens, and a routine for an activation that
 * drops the flag when the window runs out.
 */
#include "skills/new_meta_skill_runtime.h"

#include "catalog/black_board/game_black_board.h"
#include "catalog/damage/damage_info.h"
#include "catalog/damage/damage_int_math.h"
#include "combat/statuses/damage_negation_service.h"
#include "combat/statuses/wall_hit_armor_service.h"
#include "core/language/localization_kit.h"
#include "economy/coin_manager.h"
#include "engine/base/numbers.h"
#include "engine/base/random.h"
#include "engine/base/text.h"
#include "engine/scene/routine.h"
#include "field/enemies/enemy_base.h"
#include "field/enemies/movement/enemy_movement_controller.h"
#include "field/entities/gene_base.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_base.h"
#include "field/entities/tower_stat_limits.h"
#include "mechanics/towers/sheep_identity.h"
#include "presentation/floating_text/floating_text_manager.h"
#include "run/loop/level_manager.h"
#include "run/waves/round_runtime_data.h"
#include "skills/bonds/skill_bond_combat_effects.h"
#include "skills/bonds/skill_bond_runtime_service.h"
#include "skills/hud/skill_item_ui.h"
#include "skills/new_meta_skill_helpers.h"
#include "skills/services/reverse_movement_service.h"
#include "skills/skill.h"
#include "skills/skill_effect_window.h"
#include "skills/skill_manager.h"
#include "skills/skill_registry.h"
#include "skills/skill_utils.h"

namespace game {

NewMetaSkillState NewMetaSkillRuntime::state;

namespace {

using Runtime = NewMetaSkillRuntime;

constexpr float kGlacierFreezeSeconds = 1, kGlacierFreezeMassFactor = 2;
// Floor for the acid tick, so that a full reduction can't bring the interval down to zero.
constexpr float kShortestAcidInterval = 0.05f;

// Holds the timing, while the state holds the flag; the two must be changed together.
SkillEffectWindow infinityMirrorWindow;

const GlobalSkillEffect reset(&Runtime::ResetGlobalState);

// The first test keeps a chance of zero from drawing a number out of the shared random source. At
// 0.25, draws below 0.25 succeed.
bool Rolls(float chance) {
    return chance > 0 && Random::Shared().Unit() < chance;
}

bool IsFrozen(const EnemyBase& enemy) {
    return enemy.HasFrozenStatus();
}

// Nobody sees a boss who never comes, only the purse that is emptied for him.
void TellOfPaidBoss(std::int32_t coins) {
    const SkillManager* skills = SkillManager::TryGetExisting();
    const Skill* idol = skills ? skills->FindSkillById("S_GoldenIdol") : nullptr;
    // The bounce and the text are independent: a missing skill or slot skips just the bounce, a
    // missing princess or text manager just the text.
    if (SkillItemUI* slot = idol ? idol->LinkedItemUI() : nullptr) slot->PlayBounceFeedback();
    const PlayerController* princess = NewMetaSkillHelpers::MainPlayer();
    FloatingTextManager* texts = FloatingTextManager::TryGetExisting();
    if (!princess || !texts) return;
    texts->ShowNews(princess->Transform().Position(),
                    LocalizationKit::GetLocalizedText("FloatingText", "BossPaid", {coins}));
}

// What a gun fires doesn't change when it is made to belong to every family.
bool IsMadeFor(const TowerBase* tower, EItemTag tag) {
    return tower && tower->Data() && SkillUtils::HasItemTag(tower->Data()->Tags, tag);
}

// Both bonuses add up in one multiplier and don't compound. With 0.1 per penetration, 3
// penetrations used and 0.5 against wounded enemies it is 1 + 0.3 + 0.5 = 1.8, so 100 damage
// becomes 180.
void ApplyLaserBonuses(EnemyBase& enemy, DamageInfo& hit, const TowerBase* tower) {
    const float perPenetration = Runtime::MagnifierLaserDamagePerPenetration();
    const float onWounded = Runtime::LaserScalpelDamageBonus();
    if (perPenetration <= 0 && onWounded <= 0) return;
    // The source ID is tried as well, so that a laser hit without a tower can qualify.
    if (!IsMadeFor(tower, EItemTag::Laser) && !ContainsIgnoringCase(hit.sourceID, "Laser")) return;
    float multiplier = 1;
    if (perPenetration > 0 && hit.sourceBulletPenetrationUsed > 0)
        multiplier += perPenetration * static_cast<float>(hit.sourceBulletPenetrationUsed);
    if (onWounded > 0 && SkillUtils::GetWoundStack(&enemy) > 0) multiplier += onWounded;
    if (multiplier > 1) hit.damage = DamageIntMath::Multiply(hit.damage, multiplier);
}

void ApplyFrostMirror(const EnemyBase& enemy, DamageInfo& hit, const FieldItem* source) {
    if (Runtime::FrostMirrorArmorDamageRatio() <= 0 || !IsFrozen(enemy)) return;
    // The caller passes only towers; a gene has to be looked up on the source object.
    if (!source && hit.sourceObj) source = hit.sourceObj->TryGet<GeneBase>();
    if (!source) return;
    // Goes by the armor the source has now: 5 armor at a ratio of 0.25 gives 1.25, rounded to 1.
    const std::int32_t bonus =
        RoundToInt(static_cast<float>(source->Armor()) * Runtime::FrostMirrorArmorDamageRatio());
    if (bonus > 0) hit.damage = DamageIntMath::Add(hit.damage, bonus);
}

// Bullets of towers that are no mana towers count, and the blows of the princess's melee weapons.
bool IsFullMoonSource(const DamageInfo& hit, const TowerBase* tower) {
    // A tower settles the matter alone: if its hit fails here, the direct weapon flag is not
    // consulted.
    if (tower)
        return !IsMadeFor(tower, EItemTag::Mana) &&
               (hit.sourceKind == DamageSourceKind::Bullet || hit.sourceRuntimeBullet);
    return hit.isDirectWeaponHit;
}

void ApplyFullMoon(EnemyBase& enemy, DamageInfo& hit, const TowerBase* tower) {
    const float fraction = Runtime::FullmoonFlaskSheepMaxHealthDamageFraction();
    if (fraction <= 0 || hit.isDotDamage || !IsFullMoonSource(hit, tower)) return;
    const LevelManager* level = LevelManager::TryGetExisting();
    const auto round = level ? level->CurrentRoundData() : nullptr;
    if (!round || !round->Night()) return;
    // An active bond lets the bonus reach enemies that are no sheep.
    if (!SheepIdentity::IsActualSheep(&enemy) && !SkillBondRuntimeService::IsActive("B_MoonFlock")) return;
    // Taken in double, so the product isn't cut to float precision. 2000 health at 0.05 gives 100,
    // which goes to the wound bonus and leaves the hit's main damage alone.
    const double bonus = static_cast<double>(enemy.MaximumHealth()) * fraction;
    hit.woundBonusDamage = DamageIntMath::Add(hit.woundBonusDamage, DamageIntMath::RoundToDamageInt(bonus));
}

void OnItemHit(FieldItem* item, const DamageInfo& hit) {
    if (!item || hit.sourceKind != DamageSourceKind::EnemyAttack) return;
    // Read before the services below run, so that the freeze is judged by the armor the item had
    // when the hit came.
    const bool hadArmor = item->Armor() >= 1;
    // Recorded even for a hit without damage; the freeze and the wall record need at least 1.
    DamageNegationRules::RecordSandbagHit(&item->Object());
    if (hit.damage < 1) return;
    if (hadArmor && Rolls(Runtime::GlacierShardFreezeChance()))
        if (EnemyBase* attacker = hit.sourceObj ? hit.sourceObj->TryGetAbove<EnemyBase>() : nullptr)
            NewMetaSkillHelpers::Freeze(*attacker, &item->Object(), kGlacierFreezeSeconds,
                                        kGlacierFreezeMassFactor);
    if (WallHitArmorService* armor = item->WallHitArmor()) armor->RecordHit(&item->Object());
}

Routine EndInfinityMirror(std::int32_t token) {
    while (infinityMirrorWindow.IsPending(token, NewMetaSkillHelpers::Now())) co_await NextFrame();
    // Leaving the loop doesn't prove that this window ran out. The flag falls only when TryExpire
    // accepts the token.
    if (infinityMirrorWindow.TryExpire(token, NewMetaSkillHelpers::Now()))
        Runtime::SetInfinityMirrorBouncePreserveActive(false);
}

}  // namespace

// A fresh state brings back the proper defaults, which are 1 for multipliers and not 0. The window
// goes too, so that a routine still waiting can't act on the new state.
void NewMetaSkillRuntime::ResetGlobalState() {
    state = {};
    infinityMirrorWindow.Cancel();
}

// Clears just the mark of the paid boss. The cost and the other modifiers outlast a combat.
void NewMetaSkillRuntime::ResetCombatState() {
    state.GoldenIdolSkipConsumedThisCombat = false;
}

SkillValue NewMetaSkillRuntime::ModifySkillEventValue(ESkillTriggerType trigger, const SkillValue& value) {
    // A move event that carries no float gives null here, and its value passes through unchanged.
    // A negative multiplier is held at 0, so it can't reverse the speed.
    const float* speed = trigger == ESkillTriggerType::OnPlayerMoved ? std::get_if<float>(&value) : nullptr;
    return speed ? SkillValue(*speed * std::max(state.PlayerMoveSpeedMultiplier, 0.0f)) : value;
}

void NewMetaSkillRuntime::ModifyEnemyIncomingDamage(EnemyBase* enemy, DamageInfo& damageInfo) {
    if (!enemy || damageInfo.damage <= 0) return;
    TowerBase* tower = damageInfo.sourceTower.Get();
    if (!tower && damageInfo.sourceObj) tower = damageInfo.sourceObj->TryGet<TowerBase>();
    // The laser multiplier comes before the flat frost bonus: 100 damage at 1.5 plus 10 is 160,
    // while the other order would give 165.
    ApplyLaserBonuses(*enemy, damageInfo, tower);
    ApplyFrostMirror(*enemy, damageInfo, tower);
    ApplyFullMoon(*enemy, damageInfo, tower);
    SkillBondCombatEffects::ApplyThornBloomDamage(enemy, damageInfo, tower);
}

// Starts reactions only: OnItemHit takes the hit as const, so its damage comes back unchanged.
void NewMetaSkillRuntime::ModifyItemIncomingDamage(TowerBase* tower, DamageInfo& damageInfo) {
    OnItemHit(tower, damageInfo);
}

void NewMetaSkillRuntime::ModifyItemIncomingDamage(GeneBase* gene, DamageInfo& damageInfo) {
    OnItemHit(gene, damageInfo);
}

void NewMetaSkillRuntime::OnFruitDamagedEnemy(EnemyBase* enemy, const DamageInfo* damageInfo,
                                              bool enhancedFruit, std::int32_t appliedDamage) {
    if (!enemy || appliedDamage < 1) return;
    // Aid from the bond replaces the berry's roll, so one fruit never heals through both.
    if (const std::int32_t aid = SkillBondCombatEffects::GetFruitAidRecoveryAmount(damageInfo, enhancedFruit);
        aid > 0)
        HealAllFieldItems(aid);
    else if (Rolls(state.JuicyBerryHealChance))
        HealAllFieldItems(1);
    // Healing stands above this line so that a killing fruit still heals; wounds and reversal need
    // a living enemy.
    if (enemy->IsDead()) return;
    SceneObject* source = damageInfo ? damageInfo->sourceObj.Get() : nullptr;
    if (enhancedFruit && state.StingingCactusWoundStacks > 0)
        NewMetaSkillHelpers::Wound(*enemy, source, state.StingingCactusWoundStacks);
    if (state.GarlicReverseDuration > 0 && enemy->ReverseMovement())
        enemy->ReverseMovement()->Apply(enemy, source, state.GarlicReverseDuration,
                                        GarlicReverseSpeedMultiplier, GarlicReverseMaxSpeed,
                                        damageInfo ? damageInfo->dir : Vector2());
}

float NewMetaSkillRuntime::ModifyKnockbackStrength(EnemyBase* enemy, float strength) {
    const bool isBoosted = state.FrostYoYoKnockbackMultiplier > 1 && enemy && IsFrozen(*enemy);
    return isBoosted ? strength * state.FrostYoYoKnockbackMultiplier : strength;
}

// Asks for the same multiplier above 1 as ModifyKnockbackStrength, so the permission and the extra
// strength come and go together. Immunity to knockback still wins.
bool NewMetaSkillRuntime::CanKnockbackFrozenEnemy(EnemyBase* enemy) {
    if (state.FrostYoYoKnockbackMultiplier <= 1 || !enemy || !enemy->MovementController()) return false;
    return !enemy->MovementController()->IsKnockbackImmune() && IsFrozen(*enemy);
}

std::int32_t NewMetaSkillRuntime::ModifyArmorGain(TowerBase* tower, std::int32_t delta) {
    // Losses and zero pass unchanged, so the extra armor rides only on a real gain to a wall. The
    // sum below is made in 64 bits, since a large gain could overflow before it is clamped.
    if (delta <= 0 || state.AmberExtraArmor <= 0 || !SkillUtils::IsWallTower(tower)) return delta;
    return TowerStatLimits::ClampArmor(std::int64_t{delta} + state.AmberExtraArmor);
}

std::int32_t NewMetaSkillRuntime::ModifyArmorGain(GeneBase*, std::int32_t delta) {
    return delta;
}

void NewMetaSkillRuntime::HealAllFieldItems(std::int32_t amount) {
    if (amount < 1) return;
    for (const Ref<FieldItem>& item : NewMetaSkillHelpers::FieldItems())
        if (item && !item->IsDead()) item->RecoverHp(amount);
}

float NewMetaSkillRuntime::ModifyLavaDuration(float duration) {
    // A duration of the largest float stays exactly that after a bonus of some seconds, which is
    // far below its precision. TryGetLavaScaleGrowth relies on this when it compares for equality.
    return std::max(0.0f, duration + state.ScorchedArmorLavaDurationBonus);
}

float NewMetaSkillRuntime::ModifyLavaScale(float scale) {
    return std::max(0.0f, scale);
}

bool NewMetaSkillRuntime::TryGetLavaScaleGrowth(float duration, float& growthDuration, float& maxMultiplier) {
    const bool grows = duration > 0 && state.ScorchedArmorLavaDurationBonus > 0;
    // Lava that stays until the fight ends would never be seen to grow over its whole life.
    constexpr float kEndlessLavaGrowthSeconds = 5;
    const bool isEndless = duration == std::numeric_limits<float>::max();
    // Both outputs are set even when the result is false, to 0 seconds and a multiplier of 1,
    // which mean no growth.
    growthDuration = !grows ? 0 : isEndless ? kEndlessLavaGrowthSeconds : duration;
    maxMultiplier = grows ? ScorchedArmorLavaMaxScaleMultiplier : 1;
    return grows;
}

float NewMetaSkillRuntime::ModifyAcidDamageInterval(float interval) {
    if (state.CobraEyeAcidIntervalReduction <= 0) return interval;
    // 0.5 seconds at a reduction of 0.4 gives 0.3; at 0.95 it would give 0.025 and is raised to
    // 0.05.
    return std::max(kShortestAcidInterval, interval * (1 - Clamp01(state.CobraEyeAcidIntervalReduction)));
}

void NewMetaSkillRuntime::ActivateInfinityMirror(float duration) {
    state.InfinityMirrorBouncePreserveActive = true;
    // The routine gets the token of this activation, by which it can later tell whether its window
    // still counts.
    const std::int32_t token = infinityMirrorWindow.Extend(NewMetaSkillHelpers::Now(), duration);
    if (SkillManager* host = SkillManager::TryGetExisting()) host->StartRoutine(EndInfinityMirror(token));
}

// Both halves are needed: without the cancel a routine would go on waiting, and without the second
// line the flag would stay up, because a cancelled window isn't there to expire.
void NewMetaSkillRuntime::ClearInfinityMirror() {
    infinityMirrorWindow.Cancel();
    state.InfinityMirrorBouncePreserveActive = false;
}

bool NewMetaSkillRuntime::TryConsumeGoldenIdolBossSkip(std::string_view enemyId) {
    const std::int32_t cost = state.GoldenIdolBossSkipCost;
    if (state.GoldenIdolSkipConsumedThisCombat || cost <= 0) return false;
    const Ref<EnemyDataSO>* enemy = GameBlackBoard::EnemysSO.Find(enemyId);
    CoinManager* coins = CoinManager::TryGetExisting();
    // Every condition is tested before a coin is taken, so a refusal leaves the purse and the mark
    // as they were.
    if (!enemy || !(*enemy)->IsBoss || !coins || !coins->CollectFor(cost)) return false;
    coins->ConsumeCoin(cost);
    state.GoldenIdolSkipConsumedThisCombat = true;
    TellOfPaidBoss(cost);
    return true;
}

// Draws anew at each call, so ask once for each phantom.
bool NewMetaSkillRuntime::ShouldSpawnExtraGuardPhantom() {
    return Rolls(state.DoubleYolkExtraPhantomChance);
}

std::string NewMetaSkillRuntime::FormatPercent(float chance) {
    // Clamped before scaling: 0.333 gives "33%", and 1.7 gives "100%".
    return Format("{0}%", RoundToInt(Clamp01(chance) * 100));
}

}  // namespace game
