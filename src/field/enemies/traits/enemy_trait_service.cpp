/*
 * Keeps one trait state per enemy in a map keyed by the object's instance id, and is the single
 * door through which other code asks about traits, tells them of events and lets them apply
 * statuses. Register stores a state and activates it, and Release, Clear and Dispose take states
 * out of the map before ending them. A state may end itself or others from inside a callback, so
 * the methods work on shared copies and check again after each call that can run foreign code.
 * Queries count a trait only while the session runs, its enemy is in the same life and it is not
 * used up.
 */
#include "field/enemies/traits/enemy_trait_service.h"

#include "catalog/damage/damage_info.h"
#include "combat/ability_system/component/ability_system_component.h"
#include "combat/session/gameplay_entity_map.h"
#include "combat/statuses/effects/enemy_statuses.h"
#include "combat/statuses/effects/healing_statuses.h"
#include "combat/statuses/effects/poison_companions.h"
#include "combat/statuses/effects/protection_statuses.h"
#include "combat/statuses/effects/wound_status.h"
#include "combat/statuses/status_session.h"
#include "engine/base/cleanup_batch.h"
#include "engine/base/random.h"
#include "engine/base/scratch_list.h"
#include "field/enemies/traits/enemy_trait_refraction.h"
#include "field/enemies/traits/enemy_trait_state.h"
#include "field/physics2d/light_body.h"
#include "mechanics/genes/plunder_debt_service.h"
#include "mechanics/weight/weight_manager.h"

namespace game {
namespace {

// This floor keeps the division in ApplyHeatPowerBoost away from zero: an enemy that stands still
// counts as 0.01 fast and gets a bonus of 0.02.
constexpr float kLeastHeatPowerSpeed = 0.01f;
constexpr float kShortestHeatPowerSeconds = 0.05f, kLongestHeatPowerSeconds = 1.5f;

// An enemy is the source of its own trait's status.
template <class Content, class... Values>
OwnedStatusEffect ApplyOwnStatus(AbilitySystemComponent* target, const Content& content, Values... values) {
    if (!target) return {};
    return OwnedStatusEffect::Apply(*target, content.CreateSpec({target->Owner(), 0, 0}, values...));
}

}  // namespace

// The session is kept by reference, so it must outlive the service.
EnemyTraitService::EnemyTraitService(const StatusSession& session, GameplayStatusCatalog statuses,
                                     std::shared_ptr<const PoisonResistanceStatusContent> poisonResistance)
    : session_(session),
      statusDefinitions_(std::move(statuses)),
      poisonResistance_(std::move(poisonResistance)),
      plunderDebt_(std::make_unique<PlunderDebtService>()),
      refraction_(std::make_unique<RefractionProcessor>()) {}

// Defined here because the header only declares PlunderDebtService and RefractionProcessor, and a
// unique_ptr needs the complete type to delete it.
EnemyTraitService::~EnemyTraitService() = default;

bool EnemyTraitService::Supports(std::string_view id) {
    return EnemyTraitRule::Find(id) != nullptr;
}

bool EnemyTraitService::IsActive() const {
    return !disposed_ && session_.isActive();
}

// Asks the session but not disposed_. While Dispose runs, disposed_ is already set, yet the ending
// states must still be able to match their enemy to its entity in order to undo their changes.
EntityHandle EnemyTraitService::FindEntity(const EnemyBase* enemy) const {
    return enemy && session_.isActive() ? session_.entityMap.GetRegisteredEntity(&enemy->Object())
                                        : EntityHandle();
}

EnemyTraitService::StatePtr EnemyTraitService::Find(const EnemyBase* enemy) const {
    const StatePtr* state = enemy ? traits_.Find(enemy->Object().InstanceId()) : nullptr;
    return state ? *state : nullptr;
}

// A consumed trait stays in the map until Tick releases it, so being found there is not enough to
// be held.
EnemyTraitService::StatePtr EnemyTraitService::FindHeld(const EnemyBase* enemy, std::string_view id) const {
    StatePtr state = Find(enemy);
    return state && state->Id() == id && IsActive() && state->IsCurrent() && !state->Consumed() ? state
                                                                                                : nullptr;
}

void EnemyTraitService::CopyStatesTo(std::vector<StatePtr>& states) const {
    for (const auto& [objectId, state] : traits_) states.push_back(state);
}

bool EnemyTraitService::Register(EnemyBase* enemy, std::string_view id,
                                 const EnemyTraitConfiguration& configuration) {
    const EnemyTraitRule* rule = EnemyTraitRule::Find(id);
    if (!IsActive() || !rule || !FindEntity(enemy).IsValid()) return false;
    // A current trait wins, whatever its id. One left over from an earlier life of the object is
    // released first, and as that can run foreign code, the service, the enemy and the map are all
    // checked again.
    if (const StatePtr previous = Find(enemy)) {
        if (previous->IsCurrent()) return true;
        const Ref<EnemyBase> kept(enemy);
        Release(&enemy->Object());
        if (!IsActive() || !kept) return false;
        if (Find(enemy)) return true;
    }
    // Looked up anew, because the release above may have changed the enemy's registration.
    const EntityHandle entity = FindEntity(enemy);
    if (!entity.IsValid()) return false;

    const std::int32_t objectId = enemy->Object().InstanceId();
    const auto state = std::make_shared<TraitState>(*this, *enemy, entity, *rule, configuration);
    // Stored before activation, so that a rule which asks for its own trait, or ends it, finds it
    // in the map.
    traits_[objectId] = state;
    try {
        state->Activate();
    } catch (...) {
        // Removes the entry only if it is still this state, because activation may have led to
        // another one being stored under the same id.
        if (const StatePtr* stored = traits_.Find(objectId); stored && *stored == state)
            traits_.Remove(objectId);
        CombatCleanupBatch batch;
        // The activation error goes in first, so that a second failure in Dispose is reported
        // along with it. If Dispose succeeds, the original exception goes on unchanged.
        batch.Record(std::current_exception());
        try {
            state->Dispose();
        } catch (...) {
            batch.Record(std::current_exception());
            batch.ThrowIfFailed();
        }
        throw;
    }
    // False when the trait ended itself during its own activation.
    return state->IsCurrent();
}

// ---- what others ask and tell

float EnemyTraitService::GetRefractionRadius(const EnemyBase* enemy) const {
    return HasTrait(enemy, "GE_ET_Refraction") ? EnemyTraitConfiguration::RefractionRadius : 0;
}

float EnemyTraitService::GetPhantomLifetimeReduction(const EnemyBase* enemy) const {
    const StatePtr state = FindHeld(enemy, "GE_ET_ShadowPurge");
    return state ? state->Configuration().phantomLifetimeReduction : 0;
}

void EnemyTraitService::ResolveCriticalImmunity(EnemyBase* enemy, DamageInfo& hit) {
    // The flag is set even for a hit that isn't critical, so one hit gets at most one roll however
    // often it passes through here.
    if (std::exchange(hit.criticalImmunityResolved, true) || !hit.isCrit) return;
    const StatePtr state = FindHeld(enemy, "GE_ET_RattanArmor");
    if (state && Random::Shared().Unit() < Clamp01(state->Configuration().criticalImmunityChance))
        hit.isCrit = false;
}

void EnemyTraitService::NotifyMagicProtectionConsumed(EnemyBase* enemy, bool isDepleted) {
    if (const StatePtr state = Find(enemy); state && state->Id() == "GE_ET_MagicProtection")
        state->NotifyMagicProtectionConsumed(isDepleted);
}

void EnemyTraitService::SetCommanderMarked(EnemyBase* enemy, bool isMarked) {
    if (const StatePtr state = FindHeld(enemy, "GE_ET_FrenzyMark")) state->SetMarked(isMarked);
}

Vector2 EnemyTraitService::Forward(const EnemyBase& enemy) {
    // This is a squared length, so anything up to 0.01 long counts as no direction. The order is
    // towards the base, then along the movement, then the way the enemy faces, and the answer has
    // length 1 in each case.
    constexpr float kLeastSquaredLength = 0.0001f;
    if (const SceneObject* base = enemy.BasementTower()) {
        const Vector2 toBase = (base->Transform().Position() - enemy.Transform().Position()).XY();
        if (toBase.SquaredLength() > kLeastSquaredLength) return toBase.Normalized();
    }
    const Vector2 velocity = enemy.Rb() ? enemy.Rb()->LinearVelocity() : Vector2{};
    if (velocity.SquaredLength() > kLeastSquaredLength) return velocity.Normalized();
    return {enemy.FacingLeft() ? -1.0f : 1.0f, 0};
}

// ---- statuses

AbilitySystemComponent* EnemyTraitService::TryGetStatusTarget(const EnemyBase* enemy) const {
    return IsActive() ? session_.Find(enemy) : nullptr;
}

OwnedStatusEffect EnemyTraitService::ApplyMagicProtection(EnemyBase* enemy, std::int32_t protectionHits) {
    // Fewer than one hit would be a ward with nothing to give, so no status is applied.
    if (protectionHits < 1) return {};
    return ApplyOwnStatus(TryGetStatusTarget(enemy), *statusDefinitions_.MagicProtection, protectionHits);
}

OwnedStatusEffect EnemyTraitService::ApplyDebridement(EnemyBase* enemy, float period,
                                                      float maximumHealthFraction,
                                                      std::int32_t woundStacksPerPeriod) {
    return ApplyOwnStatus(TryGetStatusTarget(enemy), *statusDefinitions_.Debridement, period,
                          maximumHealthFraction, woundStacksPerPeriod);
}

OwnedStatusEffect EnemyTraitService::ApplyCorrosion(EnemyBase* enemy, float healPercent) {
    return ApplyOwnStatus(TryGetStatusTarget(enemy), *statusDefinitions_.Corrosion, healPercent);
}

OwnedStatusEffect EnemyTraitService::ApplyPoisonResistance(EnemyBase* enemy, float cleansePeriod,
                                                           float cleansePercent) {
    return ApplyOwnStatus(TryGetStatusTarget(enemy), *poisonResistance_, cleansePeriod, cleansePercent);
}

OwnedStatusEffect EnemyTraitService::ApplyStoneSkin(EnemyBase* enemy, std::int32_t immuneWoundStacks) {
    AbilitySystemComponent* target = TryGetStatusTarget(enemy);
    if (!target) return {};
    return OwnedStatusEffect::Apply(*target, statusDefinitions_.Wound->CreateStoneSkinSpec(
                                                 session_.SourceOf(target->Owner()), immuneWoundStacks));
}

// The boost triples the enemy's speed for as long as it takes to gain the distance.
OwnedStatusEffect EnemyTraitService::ApplyHeatPowerBoost(EnemyBase* enemy, float dashDistanceEquivalent) {
    AbilitySystemComponent* target = TryGetStatusTarget(enemy);
    if (!target || dashDistanceEquivalent <= 0) return {};
    // The speed read below includes a boost that is still running. Without taking it off, a second
    // trigger would build on the first and the speed would grow each time.
    const ActiveGameplayEffect* running =
        target->TryGetTargetEffect(statusDefinitions_.HeatPower->SpeedBoost);
    const float boost = running ? std::max(0.0f, running->magnitude) : 0;
    const float bonusSpeed =
        2 * std::max(enemy->ReadPropertyValue(EUnitProperty::MoveSpeed) - boost, kLeastHeatPowerSpeed);
    // At speed 0.55 and distance 1 the bonus is 1.1 and lasts 1 / 1.1 = 0.91 seconds. At speed 0.1
    // the bonus of 0.2 would need 5 seconds, which is cut to 1.5, so a slow enemy gains less than
    // the full distance.
    const float seconds =
        Clamp(dashDistanceEquivalent / bonusSpeed, kShortestHeatPowerSeconds, kLongestHeatPowerSeconds);
    return ApplyOwnStatus(target, *statusDefinitions_.HeatPower, bonusSpeed, seconds);
}

bool EnemyTraitService::HasHeatPowerBoost(const EnemyBase* enemy) const {
    const AbilitySystemComponent* target = TryGetStatusTarget(enemy);
    return target && target->TryGetTargetEffect(statusDefinitions_.HeatPower->SpeedBoost);
}

bool EnemyTraitService::TryConsumeMagicProtection(EnemyBase* enemy, float incomingDamage) {
    AbilitySystemComponent* target = TryGetStatusTarget(enemy);
    bool isDepleted = false;
    return target &&
           statusDefinitions_.MagicProtection->Logic->TryConsume(target, incomingDamage, isDepleted);
}

// ---- the session's calls

void EnemyTraitService::Tick(float deltaTime) {
    // The consumed states are collected first, because their Tick can call Release and so change
    // the map during the loop.
    ScratchList<StatePtr> consumed;
    for (const auto& [objectId, state] : traits_)
        if (state->Consumed()) consumed->push_back(state);
    // Asked again for each state, since an earlier one in the list may have ended it. IsCurrent
    // must come before Enemy, which needs a living reference.
    for (const StatePtr& state : consumed)
        if (state->IsCurrent() && !state->Enemy().IsDead()) state->Tick(deltaTime);
}

void EnemyTraitService::FlushWeightConsumers() {
    // The flag is cleared before the work, so a request made while the states recalculate is kept
    // for the next flush.
    if (disposed_ || !std::exchange(weightConsumersDirty_, false)) return;
    const float totalWeight = WeightManager::GetTotalWeight();
    ScratchList<StatePtr> states;
    CopyStatesTo(*states);
    for (const StatePtr& state : states) state->FlushWeightConsumer(totalWeight);
}

void EnemyTraitService::Release(SceneObject* owner) {
    const StatePtr* stored = owner ? traits_.Find(owner->InstanceId()) : nullptr;
    if (!stored) return;
    // The copy keeps the state alive once its map entry, to which stored points, is gone. Removing
    // before disposing means that a nested Release for the same owner finds nothing and returns.
    const StatePtr state = *stored;
    traits_.Remove(owner->InstanceId());
    state->Dispose();
}

void EnemyTraitService::Clear() {
    std::vector<StatePtr> states;
    CopyStatesTo(states);
    // The map is emptied before any state ends, so callbacks see no half-ended traits. The batch
    // lets each state end even if another one throws, and reports the failures afterwards.
    traits_.clear();
    CombatCleanupBatch batch;
    for (const StatePtr& state : states) batch.Dispose(state);
    batch.Run([&] { plunderDebt_->Clear(); });
    batch.ThrowIfFailed();
}

void EnemyTraitService::Dispose() {
    // Set before Clear, so that Register refuses new traits while the old ones end. A second call
    // does nothing.
    if (std::exchange(disposed_, true)) return;
    CombatCleanupBatch batch;
    batch.Run([&] { Clear(); });
    batch.Dispose(plunderDebt_);
    batch.ThrowIfFailed();
}

}  // namespace game
