/*
 * Works out how much armor units keep, pays walls armor for being hit and gives units a chance to
 * cancel an enemy's attack. Amounts meant for one unit live as effects on its ability system,
 * under a source made from the caller's key; global amounts and percentages, wall hits and sandbag
 * hits are counted in maps owned by the services. DamageNegationRules stands in front of
 * DamageNegationService and reaches it through the unit that is hit. Each of the three services
 * has a disposed flag that Dispose sets for good, and several methods read it again after a call
 * that may run foreign code.
 */
#include <algorithm>

#include "combat/ability_system/component/ability_system_component.h"
#include "combat/statuses/armor_retention_service.h"
#include "combat/statuses/damage_negation_service.h"
#include "combat/statuses/effects/armor_statuses.h"
#include "combat/statuses/effects/protection_statuses.h"
#include "combat/statuses/stable_gameplay_provider_id.h"
#include "combat/statuses/status_session.h"
#include "combat/statuses/wall_hit_armor_service.h"
#include "core/language/localization_kit.h"
#include "engine/base/random.h"
#include "field/entities/base_register.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/entities/tower_stat_limits.h"
#include "presentation/floating_text/floating_text_manager.h"
#include "skills/bonds/skill_bond_combat_effects.h"

namespace game {
namespace {

// An object with a TowerBase is judged by that alone: without a grid unit, or as the basement, it
// is refused and the gene test is not reached.
bool IsGlobalArmorTarget(const SceneObject& owner) {
    if (const auto* tower = owner.TryGet<TowerBase>()) return tower->gridUnit && !tower->IsBasement();
    return owner.TryGet<GeneBase>() != nullptr;
}

// Null for a null owner, for an object without unit data and for a unit without the service. The
// rules below take null as a chance of 0.
DamageNegationService* NegationOf(const SceneObject* owner) {
    const auto* unit = owner ? owner->TryGet<EntityWithData>() : nullptr;
    return unit ? unit->DamageNegation() : nullptr;
}

}  // namespace

// ---- ArmorRetentionService

ArmorRetentionService::ArmorRetentionService(const StatusSession& session,
                                             std::shared_ptr<ArmorStatusContent> content,
                                             std::function<float(SceneObject*)> mechanicPercent)
    : session_(session), content_(std::move(content)), mechanicPercent_(std::move(mechanicPercent)) {}

// The flag makes a Register or SetGlobalKeepArmor loop that is still running stop at its next
// step. Effects already applied stay on their units.
void ArmorRetentionService::Dispose() {
    disposed_ = true;
    targets_.clear();
    globalAmounts_.clear();
    globalPercents_.clear();
}

// After Dispose no unit is found any more, so the getters built on this one give 0.
AbilitySystemComponent* ArmorRetentionService::TryFind(const SceneObject* owner) const {
    return disposed_ ? nullptr : session_.Find(owner);
}

// A target counts only while its object still has a system, that system still belongs to the
// registered entity, and targets_ still holds the same entity under that id. This drops units that
// were released or registered anew during a loop.
AbilitySystemComponent* ArmorRetentionService::TryGetCurrent(const Target& target) const {
    AbilitySystemComponent* system = TryFind(target.Owner.Get());
    const Target* stored = targets_.Find(target.Owner.Id());
    const bool isCurrent =
        system && system->Owner() == target.Entity && stored && stored->Entity == target.Entity;
    return isCurrent ? system : nullptr;
}

// The target is stored before anything is applied, because TryGetCurrent looks it up there, and so
// that a global amount set from inside an application reaches this unit too.
void ArmorRetentionService::Register(SceneObject* owner, AbilitySystemComponent* system) {
    if (disposed_ || !owner || !system || !IsGlobalArmorTarget(*owner)) return;
    const Target target{owner, system->Owner()};
    targets_.InsertOrAssign(owner->InstanceId(), target);
    // Applying runs foreign code, which may change the amounts.
    for (const auto& entry : OrderedMap(globalAmounts_)) {
        if (!TryGetCurrent(target)) return;
        // The loop takes only the keys from its copy and reads the amount afresh. If a key was
        // copied with 5 and has since become 8, 8 is applied; if it has since been removed, 0
        // skips it.
        if (const std::int32_t amount = GetGlobalAmount(entry.first))
            ApplyGlobal(*system, entry.first, amount);
    }
}

// Only forgets the unit, so later global changes pass it by. Effects it already has are not
// touched.
void ArmorRetentionService::Release(const SceneObject* owner) {
    if (owner) targets_.Remove(owner->InstanceId());
}

// Gives the unit a system if it can, and returns an empty handle for amounts below 1. Taking a
// share away is the work of SetKeepArmor.
ArmorContributionHandle ArmorRetentionService::ApplyKeepArmor(SceneObject* owner, std::string_view sourceKey,
                                                              std::int32_t amount) {
    if (disposed_ || amount < 1 || sourceKey.empty()) return {};
    AbilitySystemComponent* system = session_.Ensure(owner);
    if (!system) return {};
    return ApplyContribution(system, session_.SourceForKey(system->Owner(), sourceKey),
                             ArmorContributionKind::Keep, amount);
}

// Unlike ApplyKeepArmor, this accepts an amount of 0; only negative ones are refused.
ArmorContributionHandle ArmorRetentionService::ApplyContribution(AbilitySystemComponent* target,
                                                                 const GameplaySource& source,
                                                                 ArmorContributionKind kind,
                                                                 std::int32_t amount) {
    if (disposed_ || amount < 0 || !target || !target->IsOperational()) return {};
    // Shared ownership keeps the component alive while the effect is applied, and then passes into
    // the handle.
    const auto held = target->shared_from_this();
    const EntityHandle entity = target->Owner();
    const EffectApplyResult result = target->ApplyEffect(content_->CreateSpec(kind, source, amount));
    // Applying may have disposed this service, shut the component down or given it to another
    // entity. The caller then gets an empty handle even if the effect itself succeeded.
    if (disposed_ || !result.Succeeded() || !target->IsOperational() || target->Owner() != entity) return {};
    return {content_, held, source, kind, result.handle};
}

// Removal builds the source from the same entity and key as ApplyKeepArmor, so that it names the
// same share. It only looks for a system and does not create one for a unit that has none.
void ArmorRetentionService::SetKeepArmor(SceneObject* owner, std::string_view sourceKey,
                                         std::int32_t amount) {
    if (sourceKey.empty()) return;
    if (amount >= 1)
        ApplyKeepArmor(owner, sourceKey, amount);
    else if (AbilitySystemComponent* system = TryFind(owner))
        content_->RemoveContribution(*system, ArmorContributionKind::Keep,
                                     session_.SourceForKey(system->Owner(), sourceKey), {});
}

// 0 can stand for a missing key, since SetGlobalKeepArmor stores nothing below 1.
std::int32_t ArmorRetentionService::GetGlobalAmount(std::string_view sourceKey) const {
    const std::int32_t* amount = globalAmounts_.Find(sourceKey);
    return amount ? *amount : 0;
}

// The source is built on the session's environment instead of the unit's own entity, and removal
// must use the same one.
void ArmorRetentionService::ApplyGlobal(AbilitySystemComponent& target, std::string_view sourceKey,
                                        std::int32_t amount) {
    const GameplaySource source = session_.SourceForKey(session_.environment, sourceKey);
    if (amount < 1)
        content_->RemoveContribution(target, ArmorContributionKind::Keep, source, {});
    else
        target.ApplyEffect(content_->CreateKeepArmorSpec(source, amount));
}

// The map changes first, so a unit that registers during the loop already gets the new amount.
void ArmorRetentionService::SetGlobalKeepArmor(std::string_view sourceKey, std::int32_t amount) {
    if (disposed_ || sourceKey.empty()) return;
    if (amount < 1)
        globalAmounts_.Remove(sourceKey);
    else
        globalAmounts_.InsertOrAssign(std::string(sourceKey), amount);
    // Runs over a copy, as applying may register or release units. An amount of -3 removes the key
    // and is then compared as 0, so the loop still goes on to take the share from each current
    // target.
    for (const auto& entry : OrderedMap(targets_)) {
        // A call from inside an application has given everybody a newer amount.
        if (disposed_ || GetGlobalAmount(sourceKey) != std::max(0, amount)) return;
        if (AbilitySystemComponent* system = TryGetCurrent(entry.second))
            ApplyGlobal(*system, sourceKey, amount);
    }
}

// Percentages are not applied as effects. They are summed when asked for, so no unit has to be
// visited here.
void ArmorRetentionService::SetGlobalKeepArmorPercent(std::string_view sourceKey, float percent) {
    if (disposed_ || sourceKey.empty()) return;
    if (percent > 0)
        globalPercents_.InsertOrAssign(std::string(sourceKey), percent);
    else
        globalPercents_.Remove(sourceKey);
}

std::int32_t ArmorRetentionService::GetKeepArmor(const SceneObject* owner) const {
    const AbilitySystemComponent* system = TryFind(owner);
    return system ? TowerStatLimits::ClampArmor(content_->GetKeepArmor(*system)) : 0;
}

// The global sum and the mechanic's share are added before clamping: 70 and 50 give 100. A unit
// without a system gets 0, and the mechanic is not asked.
float ArmorRetentionService::GetKeepArmorPercent(SceneObject* owner) const {
    if (!TryFind(owner)) return 0;
    return Clamp(GetGlobalKeepArmorPercent(owner) + mechanicPercent_(owner), 0.0f, 100.0f);
}

// The sum over all keys is not clamped here, so 60 and 60 give 120.
float ArmorRetentionService::GetGlobalKeepArmorPercent(const SceneObject* owner) const {
    if (!TryFind(owner) || !IsGlobalArmorTarget(*owner)) return 0;
    float sum = 0;
    for (const auto& entry : globalPercents_) sum += entry.second;
    return sum;
}

float ArmorRetentionService::GetGlobalKeepArmorPercent(std::string_view sourceKey) const {
    const float* percent = globalPercents_.Find(sourceKey);
    return percent ? *percent : 0;
}

// ---- WallHitArmorService

void WallHitArmorService::Dispose() {
    // Must come before the flag is set, because Configure does nothing once the service is
    // disposed.
    Configure(0, 0);
    disposed_ = true;
    hits_.clear();
}

// If either value is 0, hits are neither counted nor paid. Counts already collected stay: a wall
// with 3 hits is paid on its next one if the threshold drops from 5 to 2.
void WallHitArmorService::Configure(std::int32_t threshold, std::int32_t armor) {
    if (disposed_) return;
    threshold_ = std::max(0, threshold);
    armor_ = std::max(0, armor);
}

// The count runs from 0 to threshold - 1 and falls back to 0 on the hit that pays. With a
// threshold of 3 it goes 1, 2, 0, so the third hit earns the armor; with 1, each hit does.
std::int32_t WallHitArmorService::CountHit(EntityHandle entity) {
    if (threshold_ < 1 || armor_ < 1) return 0;
    std::int32_t& hits = hits_[entity];
    hits = hits >= threshold_ - 1 ? 0 : hits + 1;
    return hits == 0 ? armor_ : 0;
}

void WallHitArmorService::RecordHit(SceneObject* owner) {
    if (threshold_ < 1 || armor_ < 1 || !owner) return;
    const Ref<TowerBase> wall = owner->TryGet<TowerBase>();
    const AbilitySystemComponent* system = session_.Find(owner);
    if (!wall || !wall->IsWall() || !system) return;
    const EntityHandle entity = system->Owner();
    const std::int32_t earned = CountHit(entity);
    if (earned < 1) return;

    // The bond effect is only told when the armor really rose, for instance not when the wall was
    // already full. The other checks are repeated because adding armor may have ended the service,
    // the wall or its entity. The hits are used up either way.
    const std::int32_t before = wall->Armor();
    wall->AddArmor(earned);
    if (!disposed_ && wall && session_.IsCurrent(owner, entity) && wall->Armor() > before)
        SkillBondCombatEffects::OnKunaiArmorGranted(owner);
}

// ---- DamageNegationService

void DamageNegationService::Dispose() {
    sandbagMaximum_ = 0;
    disposed_ = true;
    sandbagHits_.clear();
}

// A chance of 0 or less removes the key's share, found by the provider id that the key resolves
// to. Only a positive chance may create a system.
void DamageNegationService::SetChancePercent(SceneObject* owner, std::string_view sourceKey, float chance) {
    if (disposed_ || sourceKey.empty()) return;
    if (chance > 0) {
        if (AbilitySystemComponent* system = session_.Ensure(owner); system && !disposed_)
            system->ApplyEffect(
                content_->CreateSpec(session_.SourceForKey(system->Owner(), sourceKey), chance));
    } else if (AbilitySystemComponent* system = session_.Find(owner)) {
        content_->RemoveProvider(*system, StableGameplayProviderId::Resolve(sourceKey));
    }
}

// In percent, while the sandbag chance below is a fraction from 0 to 1.
float DamageNegationService::GetChancePercent(const SceneObject* owner) const {
    return disposed_ ? 0 : content_->GetChancePercent(session_.Find(owner));
}

void DamageNegationService::SetSandbagMaximum(float maximum) {
    if (!disposed_) sandbagMaximum_ = Clamp01(maximum);
}

float DamageNegationService::SandbagChanceAfter(std::int32_t hits) const {
    return std::min(sandbagMaximum_, static_cast<float>(hits) / 100);
}

float DamageNegationService::GetSandbagChance(const SceneObject* owner) const {
    const AbilitySystemComponent* system = sandbagMaximum_ > 0 ? session_.Find(owner) : nullptr;
    const auto hits = system ? sandbagHits_.find(system->Owner()) : sandbagHits_.end();
    return hits != sandbagHits_.end() ? SandbagChanceAfter(hits->second) : 0;
}

// True only if the hit raised the chance. With a maximum of 0.03 the first three hits count and
// the fourth does not, so the count stops there and goes on from 3 if the maximum is raised later.
bool DamageNegationService::RecordSandbagHit(const SceneObject* owner) {
    const AbilitySystemComponent* system = sandbagMaximum_ > 0 ? session_.Find(owner) : nullptr;
    if (!system) return false;
    std::int32_t& hits = sandbagHits_[system->Owner()];
    if (SandbagChanceAfter(hits + 1) <= SandbagChanceAfter(hits)) return false;
    ++hits;
    return true;
}

// ---- DamageNegationRules

void DamageNegationRules::SetDamageNegateChance(SceneObject* owner, std::string_view sourceKey,
                                                float chance) {
    if (auto* negation = NegationOf(owner)) negation->SetChancePercent(owner, sourceKey, chance);
}

float DamageNegationRules::GetDamageNegateChance(const SceneObject* owner) {
    const auto* negation = NegationOf(owner);
    return negation ? negation->GetChancePercent(owner) : 0;
}

float DamageNegationRules::GetSandbagChance(const SceneObject* owner) {
    const auto* negation = NegationOf(owner);
    return negation && CanReceiveSandbagEffect(owner) ? negation->GetSandbagChance(owner) : 0;
}

// Units that are not towers qualify; among towers, the basement and the dragon do not.
bool DamageNegationRules::CanReceiveSandbagEffect(const SceneObject* owner) {
    if (!owner) return false;
    const auto* tower = owner->TryGet<TowerBase>();
    return !tower || (!tower->IsBasement() && !BaseRegister::IsDragonTowerId(tower->ContentId()));
}

void DamageNegationRules::RecordSandbagHit(SceneObject* owner) {
    auto* negation = NegationOf(owner);
    // The order matters: RecordSandbagHit changes the count, so it runs only for a unit that may
    // have the effect. The text appears only when the chance went up.
    if (!negation || !CanReceiveSandbagEffect(owner) || !negation->RecordSandbagHit(owner)) return;
    if (auto* texts = FloatingTextManager::TryGetExisting())
        texts->ShowStatBuffChange(owner->Transform().Position(),
                                  LocalizationKit::GetLocalizedText("FloatingText", "SandbagHit"));
}

void DamageNegationRules::TryNegateIncomingDamage(const SceneObject* owner, DamageInfo& hit) {
    if (!owner || hit.damage < 1 || hit.sourceKind != DamageSourceKind::EnemyAttack) return;
    // Brings both chances to percent before adding: 20 and a sandbag fraction of 0.15 make 35.
    const float chance = Clamp(GetDamageNegateChance(owner) + 100 * GetSandbagChance(owner), 0.0f,
                               DamageNegateStatusContent::MaximumChancePercent);
    // Without a chance, no random number is drawn.
    if (chance <= 0 || !Random::Shared().Chance(chance)) return;
    hit.damage = 0;
    hit.showZeroDamageText = true;
    hit.triggerDamagedEventWhenZeroDamage = true;
}

}  // namespace game
