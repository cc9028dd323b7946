/*
 * Keeps what units are lent for a number of rounds (life steal, rage and weight) and which
 * neighbours protect their armor. Each kind has a map from the receiver's object id to the shares
 * of its sources, so one source's share can end without touching the rest. Rage, weight and the
 * negate chance are pushed out to other services whenever they change, while life steal and kept
 * armor are summed when asked for. A round's end ages the shares, and the release of an object
 * drops them whether it gave or received. Around a unit reload, PrepareForUnitReload must come
 * before NotifyUnitRestored, which puts the rage back.
 */
#include "mechanics/towers/tower_modifier_runtime_service.h"

#include <algorithm>

#include "combat/content/rules/lifesteal_stack_limit.h"
#include "combat/statuses/damage_negation_service.h"
#include "combat/statuses/status_session.h"
#include "combat/unit_state/state/unit_state.h"
#include "core/language/localization_kit.h"
#include "engine/base/cleanup_batch.h"
#include "field/bullets/projectile_hit_rule.h"
#include "field/entities/tower_base.h"
#include "mechanics/genes/dynamic_gene_runtime_service.h"
#include "mechanics/towers/guard_tower_rules.h"
#include "mechanics/towers/tower_mechanic_math.h"
#include "mechanics/towers/tower_mechanic_runtime_service.h"
#include "mechanics/weight/weight_manager.h"
#include "presentation/floating_text/floating_text_manager.h"
#include "skills/missing_skill_runtime.h"
#include "skills/skill_utils.h"

namespace game {
namespace {

using namespace mechanic_math;

// Rage that a tower has kept for itself is filed under this id, so that removing a giver's rage by
// the giver's object id doesn't take it.
constexpr std::int32_t kRetainedRageSourceId = std::numeric_limits<std::int32_t>::min();
constexpr float kLifeStealChancePercent = 15;

// No object has the id 0.
std::int32_t IdOf(const SceneObject* object) {
    // Lookups for a null therefore find nothing, while rage given without a source is filed under
    // 0 like any other source.
    return object ? object->InstanceId() : 0;
}
std::int32_t IdOf(const TowerBase* tower) {
    return tower ? tower->Object().InstanceId() : 0;
}

// The contribution that matches, or a new one, lasting at least these rounds.
template <class Contribution, class Match>
Contribution& Extend(std::vector<Contribution>& list, Contribution fresh, Match match) {
    // The caller adds its amount to the result, so a merged share has one duration for all of it:
    // 4 stacks with 1 round left, extended by 2 stacks for 3 rounds, become 6 stacks for 3 rounds.
    // A shorter grant never cuts the time. The reference is good only until the list changes
    // again.
    const auto found = std::ranges::find_if(list, [&](const Contribution& known) {
        return known.SourceObjectId == fresh.SourceObjectId && match(known);
    });
    if (found == list.end()) return list.emplace_back(std::move(fresh));
    found->RemainingRounds = std::max(found->RemainingRounds, fresh.RemainingRounds);
    return *found;
}

// The text shows what was just granted, not the total, and the amount is the one before the limit
// is applied.
void ShowTemporaryLifeStealChange(const TowerBase* tower, std::int32_t stack) {
    FloatingTextManager* texts = FloatingTextManager::TryGetExisting();
    if (texts && !SkillUtils::IsWallTower(tower))
        texts->ShowStatBuffChange(
            tower->Transform().Position(),
            LocalizationKit::GetLocalizedText("FloatingText", "Lifesteal") + " +" + std::to_string(stack));
}

// Takes any number of arguments, so it serves both as the match in Extend and as the "everything
// is over" test of the Remove methods.
constexpr auto kAny = [](const auto&...) { return true; };

}  // namespace

// Guards what is granted. The removing methods don't ask it, because shares must still be taken
// back when the session is no longer active.
bool TowerModifierRuntimeService::Active() const {
    return !disposed_ && session_.isActive();
}

void TowerModifierRuntimeService::Dispose() {
    // The flag is set before any cleanup, so a second or nested call returns at once. Active() is
    // false from here on, which makes the negate chances recomputed below come out as 0.
    if (std::exchange(disposed_, true)) return;
    lifeStealTargets_.clear();
    CombatCleanupBatch batch;
    batch.Run([&] { RemoveWeight(kAny); });
    // The map is emptied before the bonuses are taken off, so a lookup during the cleanup finds no
    // rage that is about to go. Each rage is a step of its own, and failures are raised only after
    // the last step.
    for (const auto& entry : std::exchange(rageTargets_, {}))
        batch.Run([&] { RemoveTemporaryRageSources(*entry.second); });
    batch.Run([&] { RemoveLinkProviders(kAny); });
    batch.ThrowIfFailed();
}

void TowerModifierRuntimeService::AdvanceTemporaryCombatModifiers() {
    if (disposed_) return;
    // A share granted for 1 round is gone at the next call. Life steal and weight are only counted
    // down here and removed below; rage counts down in ExpireRage, which must also decide what is
    // kept. Links have no rounds and stay.
    for (auto& [id, contributions] : lifeStealTargets_)
        for (auto& contribution : contributions) --contribution.RemainingRounds;
    for (auto& [id, target] : weightTargets_)
        for (auto& contribution : target.Contributions) --contribution.RemainingRounds;
    const auto hasRunOut = [](std::int32_t, const auto& contribution) {
        return contribution.RemainingRounds <= 0;
    };
    RemoveLifeSteal(hasRunOut);
    // Reports a change even if no stack was lost, because the remaining rounds are part of what
    // the attribute bonuses record and have to be written anew.
    ChangeRage([](std::int32_t, Rage& rage) {
        ExpireRage(rage);
        return true;
    });
    RemoveWeight(hasRunOut);
}

void TowerModifierRuntimeService::OnEntityReleased(std::int32_t objectId) {
    // An object may be a receiver, a giver or both, so both ids are compared. Rage that a weapon
    // has kept carries its own source id and survives the sale of its giver.
    const auto isTouched = [&](std::int32_t targetId, const auto& contribution) {
        return targetId == objectId || contribution.SourceObjectId == objectId;
    };
    RemoveLifeSteal(isTouched);
    ChangeRage([&](std::int32_t towerId, Rage& rage) {
        return std::erase_if(rage.Contributions,
                             [&](const auto& contribution) { return isTouched(towerId, contribution); }) > 0;
    });
    RemoveWeight(isTouched);
    RemoveLinkProviders([&](std::int32_t targetId, std::int32_t sourceId) {
        return targetId == objectId || sourceId == objectId;
    });
}

// ---- life steal

void TowerModifierRuntimeService::AddTemporaryLifeSteal(TowerBase* tower, std::int32_t sourceObjectId,
                                                        std::int32_t stack, std::int32_t durationRounds) {
    // Refusing comes before the map is touched, since the index operator would otherwise leave an
    // empty list behind.
    if (!Active() || !tower || tower->IsDead() || durationRounds < 1 || stack < 1) return;
    auto& contribution = Extend(lifeStealTargets_[IdOf(tower)], {sourceObjectId, durationRounds}, kAny);
    // The sum is made in 64 bits, so that two large stacks reach the clamp without overflowing
    // first.
    contribution.Stack = LifestealStackLimit::Clamp(std::int64_t{contribution.Stack} + stack);
    ShowTemporaryLifeStealChange(tower, stack);
}

std::int32_t TowerModifierRuntimeService::GetTemporaryLifeStealStack(const TowerBase* tower) const {
    // Each share is within the limit, but several together may exceed it, so the total is clamped
    // again.
    std::int64_t stacks = 0;
    if (const auto* contributions = lifeStealTargets_.Find(IdOf(tower)))
        for (const auto& contribution : *contributions) stacks += contribution.Stack;
    return LifestealStackLimit::Clamp(stacks);
}

// Extend merges by source, so there is at most one share from the tower itself and the first match
// is all of it.
std::int32_t TowerModifierRuntimeService::GetTemporaryLifeStealStackFromSelf(const TowerBase* tower) const {
    if (const auto* contributions = lifeStealTargets_.Find(IdOf(tower)))
        for (const auto& contribution : *contributions)
            if (contribution.SourceObjectId == IdOf(tower)) return contribution.Stack;
    return 0;
}

void TowerModifierRuntimeService::AppendTemporaryLifeStealRule(TowerBase* tower,
                                                               ProjectileHitRuleWriter& writer) const {
    // All sources go into a single rule, so a hit rolls once for the total and not once per
    // source. Without stacks no rule is written.
    if (const std::int32_t stacks = GetTemporaryLifeStealStack(tower); stacks > 0)
        writer.Add({.Type = ProjectileHitRuleType::LifeSteal,
                    .Chance = kLifeStealChancePercent,
                    .Amount = stacks,
                    .SourceTower = tower});
}

void TowerModifierRuntimeService::RemoveLifeSteal(
    FunctionRef<bool(std::int32_t, const TemporaryLifeStealContribution&)> isOver) {
    for (auto entry = lifeStealTargets_.begin(); entry != lifeStealTargets_.end();) {
        std::erase_if(entry->second,
                      [&](const auto& contribution) { return isOver(entry->first, contribution); });
        // A unit without shares has no entry. Erasing yields the next entry, which keeps the walk
        // valid.
        entry = entry->second.empty() ? lifeStealTargets_.Erase(entry) : std::next(entry);
    }
}

// ---- rage

bool TowerModifierRuntimeService::TemporaryRageTargetRegistration::IsCurrent() const {
    // The attribute bonuses hang on a combat entity. If the tower has since got another one, this
    // registration describes the old one and must not be refreshed.
    return Tower && Tower->CombatEntity() == Entity;
}

// The sum stops at the largest value instead of wrapping to a negative one.
std::int32_t TowerModifierRuntimeService::TemporaryRageTargetRegistration::Stacks(bool isGreater) const {
    std::int32_t stacks = 0;
    for (const auto& contribution : Contributions)
        if (contribution.IsGreater == isGreater) stacks = SaturatingAddPositive(stacks, contribution.Stack);
    return stacks;
}

// Returns a share in the ownership, so the rage stays alive for the caller even if its map entry
// is erased or replaced meanwhile.
std::shared_ptr<TowerModifierRuntimeService::Rage> TowerModifierRuntimeService::FindRage(
    const TowerBase* tower) const {
    const auto* rage = rageTargets_.Find(IdOf(tower));
    return rage ? *rage : nullptr;
}

// A current registration is reused. A stale one first has its bonuses taken off the old entity and
// is then replaced by an empty one, so its shares don't carry over.
std::shared_ptr<TowerModifierRuntimeService::Rage> TowerModifierRuntimeService::EnsureRage(TowerBase& tower) {
    std::shared_ptr<Rage> rage = FindRage(&tower);
    if (rage && rage->IsCurrent()) return rage;
    if (rage) RemoveTemporaryRageSources(*rage);
    rage = std::make_shared<Rage>();
    rage->Tower = &tower;
    rage->Entity = tower.CombatEntity();
    rageTargets_.InsertOrAssign(IdOf(&tower), rage);
    return rage;
}

void TowerModifierRuntimeService::AddTemporaryRage(TowerBase* tower, SceneObject* source, std::int32_t stack,
                                                   std::int32_t durationRounds, bool isGreater) {
    if (!Active() || !tower || tower->IsDead() || !tower->UnitState() || durationRounds < 1 || stack < 1)
        return;
    // A dynamic gene may take the rage instead; then nothing is recorded here and no bonus
    // changes.
    if (session_.services.DynamicGenes()->TryAbsorbGeneRage(tower, stack)) return;
    const auto* giver = source ? source->TryGet<EntityWithData>() : nullptr;
    // The bonus names a unit as its origin. A source that is missing or has no unit state is
    // replaced by the tower, whose own state was checked above.
    const UnitId giverId = (giver && giver->UnitState() ? giver : tower)->UnitState()->Id();
    const auto rage = EnsureRage(*tower);
    // Normal and greater rage from one source stay separate, because they feed different bonuses.
    // The new share starts at 0 stacks so that the line below serves new and known shares alike.
    auto& contribution = Extend(rage->Contributions, {IdOf(source), durationRounds, 0, isGreater, giverId},
                                [&](const auto& known) { return known.IsGreater == isGreater; });
    contribution.Stack = SaturatingAddPositive(contribution.Stack, stack);
    RefreshTemporaryRageBonuses(*rage);
}

// Sets the amount where AddTemporaryRage would add to it: with 5 held and 8 wanted, the 5 are
// erased first, or the result would be 13. An unchanged amount returns early and keeps its rounds.
// Setting 0 just removes, since AddTemporaryRage refuses fewer than 1 stack.
void TowerModifierRuntimeService::SetDynamicGeneTemporaryRage(TowerBase* tower, SceneObject* source,
                                                              std::int32_t stacks, bool isGreater) {
    if (const auto rage = FindRage(tower)) {
        const auto held = std::ranges::find_if(rage->Contributions, [&](const auto& contribution) {
            return contribution.SourceObjectId == IdOf(source) && contribution.IsGreater == isGreater;
        });
        if (held != rage->Contributions.end()) {
            if (held->Stack == stacks) return;
            rage->Contributions.erase(held);
            RefreshTemporaryRageBonuses(*rage);
        }
    }
    AddTemporaryRage(tower, source, stacks, 1, isGreater);
}

void TowerModifierRuntimeService::GetTemporaryRageStacks(const TowerBase* tower, std::int32_t& rageStack,
                                                         std::int32_t& greaterRageStack) const {
    const auto rage = FindRage(tower);
    rageStack = rage ? rage->Stacks(false) : 0;
    greaterRageStack = rage ? rage->Stacks(true) : 0;
}

void TowerModifierRuntimeService::RemoveTemporaryRageSource(std::int32_t sourceObjectId) {
    ChangeRage([&](std::int32_t, Rage& rage) {
        return std::erase_if(rage.Contributions, [&](const auto& contribution) {
                   return contribution.SourceObjectId == sourceObjectId;
               }) > 0;
    });
}

// Works in two passes: the shares and the map first, the attributes after, so nothing that an
// attribute change sets off can disturb the walk. The callback must return true whenever it
// empties the shares; otherwise the entry is erased while its bonuses stay on the entity.
void TowerModifierRuntimeService::ChangeRage(FunctionRef<bool(std::int32_t, Rage&)> change) {
    // Holds shared ownership, because an entry erased in the walk is still needed to take its
    // bonuses off.
    std::vector<std::shared_ptr<Rage>> changed;
    for (auto entry = rageTargets_.begin(); entry != rageTargets_.end();) {
        if (change(entry->first, *entry->second)) changed.push_back(entry->second);
        entry = entry->second->Contributions.empty() ? rageTargets_.Erase(entry) : std::next(entry);
    }
    CombatCleanupBatch batch;
    for (const auto& rage : changed)
        batch.Run([&] {
            rage->Contributions.empty() ? RemoveTemporaryRageSources(*rage)
                                        : RefreshTemporaryRageBonuses(*rage);
        });
    batch.ThrowIfFailed();
}

// A skill lets weapons keep some of the rage that would run out, the latest grants first. What is kept is the
// weapon's own: whoever gave it may be sold, or take back what it gives in a fight.
void TowerModifierRuntimeService::ExpireRage(Rage& rage) {
    // With no shares left, ChangeRage drops the entry and takes the bonuses off the old entity.
    if (!rage.IsCurrent()) return rage.Contributions.clear();
    std::int32_t budget = GuardTowerRules::IsLinkableWeaponTower(rage.Tower.Get())
                              ? std::max(0, MissingSkillRuntime::BerserkRetentionCap)
                              : 0;
    std::int32_t keptNormal = 0, keptGreater = 0;
    // Walks from the newest share to the oldest. With a cap of 5 and running out 3 old and 4 new
    // stacks, the new ones keep 4 and the old ones 1. Shares with rounds left use up none of the
    // cap.
    for (auto contribution = rage.Contributions.rbegin(); contribution != rage.Contributions.rend();
         ++contribution) {
        if (--contribution->RemainingRounds > 0) continue;
        const std::int32_t kept = std::min(budget, contribution->Stack);
        budget -= kept;
        (contribution->IsGreater ? keptGreater : keptNormal) += kept;
    }
    std::erase_if(rage.Contributions,
                  [](const auto& contribution) { return contribution.RemainingRounds <= 0; });
    // Saving comes last, so that it sees the tower without the expired shares and with the kept
    // ones.
    AddRetainedRage(rage, keptNormal, keptGreater);
    PersistRetainedRage(rage);
}

// It is the oldest rage that the tower has.
void TowerModifierRuntimeService::AddRetainedRage(Rage& rage, std::int32_t normal, std::int32_t greater) {
    // Kept rage names the tower itself as its origin, or an empty id if it has no unit state.
    const UnitId tower = rage.Tower->UnitState() ? rage.Tower->UnitState()->Id() : UnitId();
    // Each insert goes to the front, so normal ends up before greater. ExpireRage walks backwards
    // and thus offers the cap to greater rage first. The single round means that kept rage is
    // weighed against the cap anew at each round's end.
    for (const auto& [stacks, isGreater] : {std::pair{greater, true}, {normal, false}})
        if (stacks > 0)
            rage.Contributions.insert(rage.Contributions.begin(),
                                      {kRetainedRageSourceId, 1, stacks, isGreater, tower});
}

// The sums cover all shares the tower holds, those with rounds left included. RestoreRetainedRage
// later turns them into kept rage without their givers.
void TowerModifierRuntimeService::PersistRetainedRage(const Rage& rage) {
    if (UnitState* state = rage.Tower->UnitState()) {
        state->SetRetainedRageStacks(rage.Stacks(false));
        state->SetRetainedGreaterRageStacks(rage.Stacks(true));
    }
}

void TowerModifierRuntimeService::RefreshTemporaryRageBonuses(Rage& rage) const {
    if (!rage.IsCurrent()) return;
    // One pair of entries per share tells the attribute system whose stacks, and how many rounds,
    // are behind the bonus.
    std::vector<AttributeDependencyInput> inputs;
    for (const auto& contribution : rage.Contributions) {
        const bool isGreater = contribution.IsGreater;
        const std::string_view stacks = isGreater ? "Rage.Greater.Stacks" : "Rage.Normal.Stacks";
        const std::string_view rounds =
            isGreater ? "Rage.Greater.RemainingRounds" : "Rage.Normal.RemainingRounds";
        inputs.emplace_back(contribution.Source, InternedText(stacks), 0, contribution.Stack);
        inputs.emplace_back(contribution.Source, InternedText(rounds), 0, contribution.RemainingRounds);
    }
    // The three bonuses are committed together, so attack, speed and range change in one go.
    auto batch = session_.services.AttributeContributions()->CreateSourceChangeBatch(rage.Entity);
    const auto set = [&](AttributeContributionHandle& source, std::string_view ruleId, EUnitProperty property,
                         std::int32_t percent) {
        batch.SetSource(source, &rage.Tower->Object(), ruleId, property, EPropertyBonusType::Percent,
                        static_cast<float>(percent), inputs);
    };
    // One stack is one percent. Normal rage raises attack only, greater rage all three: 3 normal
    // and 2 greater stacks give 5 percent attack, 2 percent speed and 2 percent range.
    const std::int32_t greater = rage.Stacks(true);
    set(rage.AttackSource, "Tower.TemporaryRage.Attack", EUnitProperty::Atk,
        SaturatingAddPositive(rage.Stacks(false), greater));
    set(rage.SpeedSource, "Tower.TemporaryRage.Speed", EUnitProperty::AttackSpeed, greater);
    set(rage.RangeSource, "Tower.TemporaryRage.Range", EUnitProperty::AttackRange, greater);
    batch.Commit();
}

void TowerModifierRuntimeService::RemoveTemporaryRageSources(Rage& rage) const {
    auto changes = session_.services.AttributeContributions()->CreateSourceChangeBatch(rage.Entity);
    CombatCleanupBatch batch;
    // The handles are left empty, so a later refresh starts from fresh ones. The shares themselves
    // are untouched, which is what a reload depends on.
    for (auto* source : {&rage.AttackSource, &rage.SpeedSource, &rage.RangeSource})
        batch.Run([&] { changes.Remove(std::exchange(*source, {})); });
    batch.Run([&] { changes.Commit(); });
    batch.ThrowIfFailed();
}

// Takes off the bonuses but keeps the registration, so NotifyUnitRestored can set them again from
// the same shares.
void TowerModifierRuntimeService::PrepareForUnitReload(const TowerBase* tower) {
    if (const auto rage = FindRage(tower)) RemoveTemporaryRageSources(*rage);
}

// If the tower still has its old combat entity, the shares held here are enough. Otherwise the
// unit state's saved stacks are the source.
void TowerModifierRuntimeService::NotifyUnitRestored(TowerBase* tower) {
    if (const auto rage = FindRage(tower); rage && rage->IsCurrent())
        RefreshTemporaryRageBonuses(*rage);
    else
        RestoreRetainedRage(tower);
}

void TowerModifierRuntimeService::RestoreRetainedRage(TowerBase* tower) {
    const UnitState* state = Active() && tower && !tower->IsDead() ? tower->UnitState() : nullptr;
    if (!state || !GuardTowerRules::IsLinkableWeaponTower(tower)) return;
    const std::int32_t normal = state->RetainedRageStacks(), greater = state->RetainedGreaterRageStacks();
    if (normal < 1 && greater < 1) return;
    const auto rage = EnsureRage(*tower);
    // Saved stacks are a sum over shares, so adding them to a tower that already has some could
    // count the same rage twice.
    if (!rage->Contributions.empty()) return;
    AddRetainedRage(*rage, normal, greater);
    RefreshTemporaryRageBonuses(*rage);
}

// ---- weight

void TowerModifierRuntimeService::AddTemporaryWeight(SceneObject* target, std::int32_t sourceObjectId,
                                                     std::string_view sourceKey, float weight,
                                                     std::int32_t durationRounds) {
    // Checked before the map is indexed, so a refused grant leaves no empty entry.
    if (!Active() || !target || durationRounds < 1 || weight <= 0 || sourceKey.empty()) return;
    TemporaryWeightTargetRegistration& registration = weightTargets_[IdOf(target)];
    registration.OwnerObject = target;
    // Merging goes by source id alone, so a source's first key stays in use even if a later call
    // brings another. Different sources need different keys on one target, since the key is all
    // that WeightManager gets to tell them apart.
    auto& contribution =
        Extend(registration.Contributions, {sourceObjectId, durationRounds, 0, std::string(sourceKey)}, kAny);
    contribution.Weight = CappedSum(contribution.Weight, weight);
    // Hands over the source's whole sum, not the increase: 2 and then 3 are set as 5.
    WeightManager::SetBonusWeightContribution(target, std::string(contribution.SourceKey),
                                              contribution.Weight);
}

// Counts only what the tower has given itself; weight from neighbours is left out.
float TowerModifierRuntimeService::GetTemporaryWeightContribution(const TowerBase* tower) const {
    if (const auto* registration = weightTargets_.Find(IdOf(tower)))
        for (const auto& contribution : registration->Contributions)
            if (contribution.SourceObjectId == IdOf(tower)) return contribution.Weight;
    return 0;
}

void TowerModifierRuntimeService::RemoveWeight(
    FunctionRef<bool(std::int32_t, const TemporaryWeightContribution&)> isOver) {
    if (weightTargets_.empty()) return;
    // No listener runs before the batch ends, so the map stands still.
    WeightManager::RunWeightChangeBatch([&] {
        for (auto entry = weightTargets_.begin(); entry != weightTargets_.end();) {
            TemporaryWeightTargetRegistration& target = entry->second;
            // The test also takes the weight off. That works because erase_if asks exactly once
            // per element, so each removed share is reported once.
            std::erase_if(target.Contributions, [&](const auto& contribution) {
                if (!isOver(entry->first, contribution)) return false;
                WeightManager::RemoveBonusWeightContribution(target.OwnerObject.Get(),
                                                             contribution.SourceKey);
                return true;
            });
            entry = target.Contributions.empty() ? weightTargets_.Erase(entry) : std::next(entry);
        }
    });
}

// ---- neighbours that protect armor

void TowerModifierRuntimeService::ApplyTowerMechanicLinkProvider(SceneObject* target, SceneObject* source,
                                                                 std::int32_t applicationCount) {
    const std::int32_t sourceId = IdOf(source);
    if (!Active() || applicationCount < 1 || !target ||
        !mechanics_.HasTowerMechanicLinkProvider(sourceId, source))
        return;
    TowerModifierLinkTargetRegistration& registration = linkTargets_[IdOf(target)];
    registration.OwnerObject = target;
    // The source's earlier entries go first, so applying a link again replaces its count. A count
    // of 2 lists the source twice and its percentages are then added twice.
    std::erase_if(registration.Sources, [&](const auto& entry) { return entry.first == sourceId; });
    registration.Sources.insert(registration.Sources.end(), static_cast<std::size_t>(applicationCount),
                                {sourceId, source});
    RefreshDamageNegateChance(target);
}

void TowerModifierRuntimeService::ClearTowerMechanicLinkProviders(SceneObject* target) {
    // The entry is already gone when the chance is computed again, so it comes out as 0.
    if (linkTargets_.Remove(IdOf(target))) RefreshDamageNegateChance(target);
}

void TowerModifierRuntimeService::RemoveLinkProviders(FunctionRef<bool(std::int32_t, std::int32_t)> isOver) {
    // Targets are noted before their entries may be erased, and refreshed only after the walk,
    // because the refresh reads the same map.
    std::vector<Ref<SceneObject>> changed;
    for (auto entry = linkTargets_.begin(); entry != linkTargets_.end();) {
        if (std::erase_if(entry->second.Sources,
                          [&](const auto& source) { return isOver(entry->first, source.first); }) > 0)
            changed.push_back(entry->second.OwnerObject);
        entry = entry->second.Sources.empty() ? linkTargets_.Erase(entry) : std::next(entry);
    }
    for (const Ref<SceneObject>& target : changed) RefreshDamageNegateChance(target.Get());
}

// The chance is computed from all links and set as a whole, so repeated calls don't add up.
void TowerModifierRuntimeService::RefreshDamageNegateChance(SceneObject* target) const {
    DamageNegationRules::SetDamageNegateChance(target, TowerMechanicDamageNegateProvider,
                                               GetTowerMechanicDamageNegateChancePct(target));
}

// Starts with the owner's own share and adds one per link. There is no cap here: two links of 50
// give 100.
float TowerModifierRuntimeService::GetTowerMechanicKeepArmorPercent(const SceneObject* owner) const {
    if (!Active()) return 0;
    float percent = mechanics_.ResolveOrdinaryKeepArmorPercent(owner, owner);
    if (const auto* registration = linkTargets_.Find(IdOf(owner)))
        for (const auto& [id, source] : registration->Sources)
            percent += mechanics_.ResolveOrdinaryKeepArmorPercent(source.Get(), owner);
    return percent;
}

// Unlike kept armor, the target's own mechanic isn't counted, so a tower that protects its
// neighbours gets no chance from itself.
float TowerModifierRuntimeService::GetTowerMechanicDamageNegateChancePct(const SceneObject* target) const {
    float chance = 0;
    if (const auto* registration = Active() ? linkTargets_.Find(IdOf(target)) : nullptr)
        for (const auto& [id, source] : registration->Sources)
            chance += mechanics_.ResolveOrdinaryDamageNegateChance(source.Get());
    return chance;
}

}  // namespace game
