/*
 * Keeps one binding for each active mana tower and turns fight events into mana, and mana into
 * bonuses. Kills, freezes and overheal reach a binding as events and are paid out as mana.
 * OnManaChanged then updates state_, from which the round percentage, the temporary weight and the
 * rules of a shot are worked out. The service holds the configurations by entity, and one has to
 * be stored before ActivateManaMechanic can install a binding. Weight signals only mark a binding
 * as dirty, and FlushWeightConsumers does the sum later.
 */
#include "mechanics/genes/mana_mechanic_runtime_service.h"

#include <cmath>

#include "combat/content/rules/lifesteal_stack_limit.h"
#include "combat/statuses/combat_runtime_utility.h"
#include "combat/statuses/freezing_service.h"
#include "combat/statuses/projectile_status_service.h"
#include "core/events/events_manager.h"
#include "engine/base/cleanup_batch.h"
#include "engine/base/numbers.h"
#include "field/bullets/bullet_runtime_spawn_capture.h"
#include "field/entities/tower_base.h"
#include "mechanics/genes/mana_mechanic_runtime_binding.h"
#include "mechanics/towers/tower_mechanic_math.h"
#include "mechanics/weight/weight_manager.h"
#include "presentation/floating_text/floating_text_manager.h"
#include "run/loop/level_manager.h"
#include "save/save_manager.h"

namespace game {
namespace {

using namespace mechanic_math;
using Binding = ManaMechanicRuntimeBinding;

constexpr float kLifestealChancePercent = 15;
constexpr float kMaximumAttackSpeed = 4;

}  // namespace

// The configuration is copied, but the service is kept by reference, so it has to outlive its
// bindings.
Binding::ManaMechanicRuntimeBinding(ManaMechanicRuntimeService& service, TowerBase& tower,
                                    EntityHandle entity, const ManaMechanicConfiguration& configuration)
    : ManaTowerBinding(service.session_, tower, entity), Config(configuration), service_(service) {}

// The last name is also the fallback for kinds that set no attribute here. The callers reach this
// with the gun, the saw or the storm.
std::string_view Binding::RuleId() const {
    if (Config.kind == Kind::HeavyManaGun) return "Tower.ManaMechanic.HeavyManaGun";
    return Config.kind == Kind::ManaBloodSaw ? "Tower.ManaMechanic.ManaBloodSaw"
                                             : "Tower.ManaMechanic.VeskmanaStorm";
}

// None has a second use: OnActivate listens for kills only when the kind has no round property.
EUnitProperty Binding::RoundPercentProperty() const {
    if (Config.kind == Kind::VeskmanaStorm) return EUnitProperty::Atk;
    return Config.kind == Kind::ManaBloodSaw ? EUnitProperty::AttackSpeed : EUnitProperty::None;
}

void Binding::OnActivate() {
    LevelManager* level = LevelManager::TryGetExisting();
    // This resets all other fields as well. It has to come before RestartRoundBonus and the gun's
    // first step, since both start from currentMana.
    state_ = {.currentMana = Mana()};
    if (RoundPercentProperty() != EUnitProperty::None) {
        // Without a level manager the tower counts as being in combat, so its bonus can grow at
        // once.
        RestartRoundBonus(!level || level->State() == LevelState::Combat);
        if (level) Listen(level->OnCombatStart, [this] { RestartRoundBonus(true); });
        if (level) Listen(level->OnCombatEnd, [this] { RestartRoundBonus(false); });
    } else {
        EventsManager::AddEventListening<EventType::T2_OnEnemyDeadIndividual>(this, &Binding::OnEnemyKilled);
    }

    if (Config.kind == Kind::VeskmanaStorm) {
        Listen(Services().Freezing()->EnemyFrozenBySource,
               [this](const EnemyBase*, const SceneObject* source) {
                   // The signal also reports freezes by other sources, so the source is compared
                   // with the owner.
                   if (source == OwnerObject.Get())
                       AddOwnMana(SaturatingAddPositive(Config.manaOnFreeze, state_.tagIntegerBonus));
               });
    } else if (Config.kind == Kind::ManaBloodSaw) {
        Listen(Tower->OnOverheal, [this](std::int32_t amount) { OnOverheal(amount); });
    } else if (Config.kind == Kind::HeavyManaGun) {
        // Mana held at activation pays nothing. With a threshold of 10 and 25 mana the step starts
        // at 2, so the first bonus comes at 30.
        state_.lastManaThresholdStep = state_.currentMana / Config.manaThreshold;
        // One frame can bring many weight changes, so the signal only sets the flag.
        Listen(WeightManager::OnWeightChanged, [this] { state_.weightAttackDirty = true; });
        if (level) Listen(level->OnCombatEnd, [this] { RemoveTemporaryWeight(); });
        // The fixed weight goes in before the first calculation, which reads the tower's own
        // weight.
        WeightManager::SetFixedWeight(OwnerObject.Get(), Config.fixedWeight);
        RecalculateWeightAttackBonus();
    } else {
        ActivateOrbit();
    }
}

// Undoes what OnActivate set up, while Config still has the kind it was activated with. The
// temporary weight has to go before state_ is cleared, because its amount tells whether there is a
// contribution to remove. ThrowIfFailed comes last, so the state is reset before a failure is
// reported.
void Binding::OnDeactivate() {
    EventsManager::RemoveEvent<EventType::T2_OnEnemyDeadIndividual>(this, &Binding::OnEnemyKilled);
    CombatCleanupBatch batch;
    batch.Run([&] { DeactivateOrbit(); });
    batch.Run([&] { RemoveTemporaryWeight(); });
    if (Config.kind == Kind::HeavyManaGun)
        batch.Run([&] { WeightManager::RemoveFixedWeight(OwnerObject.Get()); });
    state_ = {};
    batch.ThrowIfFailed();
}

// ---- earning mana

void Binding::OnEnemyKilled(EnemyBase*, std::int32_t killerEntityId) {
    if (!IsActive() || Tower->Persistence()->EntityID() != killerEntityId) return;
    // Keeps the binding alive while the mana it grants takes effect. That may end its activity,
    // which is why IsActive is asked again before armor is given.
    const auto self = shared_from_this();
    // The gun keeps the mana for itself and adds the tag bonus; the other kinds share the plain
    // amount.
    if (Config.kind == Kind::HeavyManaGun)
        return AddOwnMana(SaturatingAddPositive(Config.killMana, state_.tagIntegerBonus));
    GrantManaToSelfAndAdjacent(Config.killMana);
    if (Config.kind != Kind::AstralAegis || Config.killMana < 1 || !IsActive()) return;
    // The aegis gives armor equal to the mana of the kill to itself and its linked units. Its own
    // armor is also what earns its tracks.
    Tower->AddArmor(Config.killMana);
    for (const Ref<FieldItem>& unit : LinkedUnits(true))
        if (unit) unit->AddArmor(Config.killMana);
}

void Binding::OnOverheal(std::int32_t amount) {
    // Overheal is gathered over several calls in overhealAccumulator, and manaOnOverheal is paid
    // for each whole unit reached.
    const std::int32_t units =
        CombatRuntimeUtility::ConsumeThreshold(state_.overhealAccumulator, amount, Config.overhealUnit);
    GrantManaToSelfAndAdjacent(SaturatingMultiplyPositive(Config.manaOnOverheal, units));
}

// ---- what mana does

void Binding::OnManaChanged(std::int32_t delta, std::int32_t total) {
    state_.currentMana = std::max(0, total);
    // Spending lowers the baseline, so mana earned back counts again. With a threshold of 10,
    // going from 30 to 10 and then to 50 gives 4 steps, not 2. This has to precede the
    // recalculation, which reads the difference.
    state_.roundManaBaseline = std::min(state_.roundManaBaseline, state_.currentMana);
    if (state_.roundBonusActive) RecalculateRoundPercentBonus();
    if (Config.kind == Kind::HeavyManaGun && delta > 0) ApplyHeavyManaThresholdProgress();
}

// Restored mana is not earned mana. The round bonus starts again from the new total, and the gun
// treats the steps up to it as already paid.
void Binding::OnManaRestored(std::int32_t total) {
    state_.currentMana = std::max(0, total);
    if (RoundPercentProperty() != EUnitProperty::None) RestartRoundBonus(state_.roundBonusActive);
    if (Config.kind == Kind::HeavyManaGun)
        state_.lastManaThresholdStep = state_.currentMana / Config.manaThreshold;
}

void Binding::RestartRoundBonus(bool isInCombat) {
    state_.roundBonusActive = isInCombat;
    // With the baseline at the current mana the difference is 0, so the old attribute source is
    // removed to match.
    state_.roundManaBaseline = state_.currentMana;
    RemoveAttributeSource();
}

void Binding::RecalculateRoundPercentBonus() {
    const EUnitProperty property = RoundPercentProperty();
    const AttributeContributionService& contributions = *Services().AttributeContributions();
    const float base = Tower->ReadAttributeInput(property, EPropertyBonusType::BaseValue);
    const float previous = CurrentAttributeInput();
    // Whole steps only, by integer division. With a baseline of 20, 47 mana, a threshold of 10 and
    // 5 percent per step, 27 / 10 gives 2 steps and 10 percent.
    float percent = CappedProduct((state_.currentMana - state_.roundManaBaseline) / Config.manaThreshold,
                                  Config.thresholdPercentPerStep);
    // Only a rise in attack speed is limited; a fall or an unchanged value passes as it is.
    if (Config.kind == Kind::ManaBloodSaw && percent > previous && base > 0)
        percent = contributions.LimitBasePercentSource(*Tower, property, runtimeAttributeSource_, percent,
                                                       kMaximumAttackSpeed);

    const TowerBase* tower = Tower.Get();
    // Values read from the tower name it as their unit, while configuration values and the speed
    // limit pass null.
    const AttributeDependencyInput inputs[] = {
        Input(tower, "Mana.Current", state_.currentMana),
        Input(tower, "Mana.RoundBaseline", state_.roundManaBaseline),
        Input(nullptr, "Mana.Threshold", Config.manaThreshold),
        Input(nullptr, "Mana.PercentPerStep", Config.thresholdPercentPerStep),
        Input(tower, "Attribute.Base", base),
        Input(tower, "Attribute.FlatAdd", tower->ReadAttributeInput(property, EPropertyBonusType::AddValue)),
        Input(tower, "Attribute.WithoutThisSource",
              contributions.ReadWithoutSource(*tower, property, runtimeAttributeSource_)),
        Input(nullptr, "AttackSpeed.Maximum", kMaximumAttackSpeed)};
    SetAttributeSource(RuleId(), property, EPropertyBonusType::Percent, percent, inputs);

    FloatingTextManager* texts = FloatingTextManager::TryGetExisting();
    // Shows the change and not the total, and nothing while a saved run is being restored.
    if (texts && !Approximately(percent, previous) && !SaveManager::IsRunBeingRestored())
        texts->ShowMergedStatPercentChange(OwnerObject.Get(), property, percent - previous);
}

void Binding::RecalculateWeightAttackBonus() {
    // Cleared before the work, so that a weight change during the calculation marks the binding
    // again for the next flush.
    state_.weightAttackDirty = false;
    if (Config.kind != Kind::HeavyManaGun || !IsActive()) return;
    std::vector<AttributeDependencyInput> inputs;
    double total = 0;
    const auto weigh = [&](const FieldItem& unit, std::string_view key) {
        const float weight = WeightManager::GetWeight(&unit.Object());
        // A negative weight counts as 0 in the sum, though the input below records it as read.
        total += static_cast<double>(std::max(0.f, weight));
        inputs.push_back(Input(&unit, key, weight));
    };
    weigh(*Tower, "Weight.Self");
    for (const Ref<FieldItem>& unit : LinkedUnits(false)) weigh(*unit, "Weight.Linked");
    inputs.push_back(Input(nullptr, "Weight.Unit", Config.weightUnitForAttack));
    inputs.push_back(Input(nullptr, "Weight.AttackPerStep", Config.attackPerWeightStep));
    // The weights are summed before rounding down, so remainders of several units can make a step
    // together. Weights of 12, 7 and 6 with a unit of 10 give 25 and thus 2 steps; at 3 attack per
    // step that is 6.
    const float attack = CappedProduct(std::floor(total / static_cast<double>(Config.weightUnitForAttack)),
                                       Config.attackPerWeightStep);
    SetAttributeSource(RuleId(), EUnitProperty::Atk, EPropertyBonusType::AddValue, attack, inputs);
}

// Only a step above the highest one so far counts, so spending and earning again adds nothing.
void Binding::ApplyHeavyManaThresholdProgress() {
    // One gain may cross several steps. With a threshold of 10 and a last step of 2, reaching 47
    // mana gives 4 - 2 = 2 new steps, all paid now.
    const std::int32_t newSteps = state_.currentMana / Config.manaThreshold - state_.lastManaThresholdStep;
    if (newSteps < 1) return;
    state_.lastManaThresholdStep += newSteps;
    state_.weightDamageArmed = true;
    state_.temporaryWeightBonus =
        CappedSum(state_.temporaryWeightBonus, CappedProduct(newSteps, Config.weightPerManaStep));
    // Passes the whole bonus so far and not just the new part, because the key stays the same for
    // this owner.
    WeightManager::SetBonusWeightContribution(OwnerObject.Get(), TemporaryWeightSourceKey(),
                                              state_.temporaryWeightBonus);
}

// Runs at the end of combat and again on deactivation. The exchange zeroes the bonus, so a
// repeated call leaves the weight manager alone. lastManaThresholdStep is kept, so steps paid in
// one fight are not paid again in the next.
void Binding::RemoveTemporaryWeight() {
    state_.weightDamageArmed = false;
    if (std::exchange(state_.temporaryWeightBonus, 0.f) > 0)
        WeightManager::RemoveBonusWeightContribution(OwnerObject.Get(), TemporaryWeightSourceKey());
}

std::int32_t Binding::CurrentLifestealStack() const {
    // Added in 64 bits, so the sum cannot overflow before it is clamped.
    return Config.kind == Kind::ManaBloodSaw
               ? LifestealStackLimit::Clamp(std::int64_t{Config.lifestealStack} + state_.tagIntegerBonus)
               : 0;
}

void Binding::AppendProjectileRules(GameplayEvent& event) {
    if (!IsActive()) return;
    // May be null, so rules are added only after a check. Freeze and wound go through
    // projectileEffects and do not need it.
    ProjectileHitRuleWriter* rules = ProjectileHitRuleWriter::Of(event);
    ProjectileStatusService& statuses = *Services().ProjectileStatuses();
    if (Config.kind == Kind::VeskmanaStorm) {
        statuses.TryAppendProjectileFrozen(event.projectileEffects, Tower.Get(), OwnerObject.Get(),
                                           Config.freezeDuration);
    } else if (Config.kind == Kind::ManaBloodSaw) {
        if (rules && CurrentLifestealStack() > 0)
            rules->Add({.Type = ProjectileHitRuleType::LifeSteal,
                        .Chance = kLifestealChancePercent,
                        .Amount = CurrentLifestealStack(),
                        .SourceTower = Tower});
        statuses.TryAppendProjectileWound(event.projectileEffects, Tower.Get(), OwnerObject.Get(),
                                          Config.woundStack);
    } else if (const float factor = Config.weightDamageFactor + state_.tagFloatBonus;
               rules && state_.weightDamageArmed && factor > 0) {
        // Other kinds may reach this branch too, but only the gun ever arms weightDamageArmed.
        rules->Add(
            {.Type = ProjectileHitRuleType::WeightBonusDamage, .Factor = factor, .SourceTower = Tower});
        const ProjectileSpawnModifierWriter* shot = ProjectileSpawnModifierWriter::Of(event);
        // A shot uses up the arming, and the next mana step sets it again. An event that is only a
        // question leaves it armed for the real shot.
        state_.weightDamageArmed = shot && shot->IsQuestion();
    }
}

// ---- the service

ManaMechanicRuntimeService::ManaMechanicRuntimeService(const StatusSession& session)
    : ManaTowerService(session),
      orbitEffectPool_(std::make_unique<BulletEffectPool<ManaOrbitRuntimeEffect>>()) {
    orbitEffectPool_->Initialize(ManaOrbitRuntimeEffect::InitialPoolCount);
}

// Defined here because the header only declares the pool and effect types, and unique_ptr needs
// them complete to delete them.
ManaMechanicRuntimeService::~ManaMechanicRuntimeService() = default;

template <class Key>
std::shared_ptr<Binding> ManaMechanicRuntimeService::Find(Key key) const {
    // The cast is unchecked and relies on ActivateManaMechanic installing nothing but this binding
    // type. The result is null when there is no binding.
    return std::static_pointer_cast<Binding>(FindBinding(key));
}

void ManaMechanicRuntimeService::SetManaMechanicPassiveConfig(
    EntityHandle entity, const ManaMechanicConfiguration& configuration) {
    configurations_.insert_or_assign(entity, configuration);
    if (const auto binding = Find(entity)) {
        // The old configuration has to be in place during Deactivate, which undoes things by kind.
        // All of state_ starts anew, tag bonuses included.
        binding->Deactivate();
        binding->Config = configuration;
        binding->Activate();
    }
}

ManaTowerService::ReleaseAction ManaMechanicRuntimeService::ActivateManaMechanic(EntityHandle entity) {
    if (!configurations_.contains(entity)) return {};
    // The binding gets its own copy, so erasing the stored configuration later does not affect a
    // running one.
    return Install(entity, [&, configuration = configurations_.at(entity)](TowerBase& tower) -> BindingPtr {
        return std::make_shared<Binding>(*this, tower, entity, configuration);
    });
}

void ManaMechanicRuntimeService::RefreshLinkedObjects(const TowerBase* tower) {
    // Computes at once without waiting for the flag, since a change of links alters the sum even
    // if no weight changed.
    if (const auto binding = Find(tower)) binding->RecalculateWeightAttackBonus();
}

void ManaMechanicRuntimeService::FlushWeightConsumers() {
    // Collected first, because setting attributes might change bindings_ during the walk. The
    // shared pointers keep each binding alive until its turn, and one that has become inactive by
    // then returns early.
    std::vector<std::shared_ptr<Binding>> dirty;
    for (const auto& [id, binding] : bindings_)
        if (static_cast<const Binding&>(*binding).IsWeightAttackDirty())
            dirty.push_back(std::static_pointer_cast<Binding>(binding));
    for (const auto& binding : dirty) binding->RecalculateWeightAttackBonus();
}

void ManaMechanicRuntimeService::AppendManaMechanicProjectileRules(EntityHandle entity,
                                                                   GameplayEvent& event) {
    if (const auto binding = Find(entity)) binding->AppendProjectileRules(event);
}

void ManaMechanicRuntimeService::SetManaMechanicTagIntegerBonus(const TowerBase* tower, std::int32_t bonus) {
    // Without a binding the bonus is dropped, and each activation starts at 0, so it has to be set
    // again afterwards.
    if (const auto binding = Find(tower)) binding->SetTagIntegerBonus(bonus);
}

void ManaMechanicRuntimeService::SetHeavyManaTagDamageFactor(const TowerBase* tower, float bonus) {
    if (const auto binding = Find(tower)) binding->SetTagFloatBonus(bonus);
}

std::int32_t ManaMechanicRuntimeService::GetCurrentLifestealStack(const TowerBase* tower) const {
    const auto binding = Find(tower);
    return binding ? binding->CurrentLifestealStack() : 0;
}

std::int32_t ManaMechanicRuntimeService::GetOrbitTrackCount(const TowerBase* tower) const {
    const auto binding = Find(tower);
    // The kind has to be asked, as OrbitTrackCount gives at least 1 for any binding.
    return binding && binding->IsOrbitKind() ? binding->OrbitTrackCount() : 0;
}

std::optional<float> ManaMechanicRuntimeService::TryGetManaThresholdBonus(const TowerBase* tower,
                                                                          EUnitProperty property) const {
    const auto binding = Find(tower);
    // None is ruled out by itself, because it would otherwise match the kinds that have no round
    // property.
    if (!binding || property == EUnitProperty::None || binding->RoundPercentProperty() != property)
        return std::nullopt;
    return std::max(0.f, binding->CurrentAttributeInput());
}

std::optional<float> ManaMechanicRuntimeService::TryGetManaTemporaryWeight(const TowerBase* tower) const {
    const auto binding = Find(tower);
    // A gun without a bonus gives 0, while other towers give an empty result.
    if (!binding || binding->Config.kind != ManaMechanicKind::HeavyManaGun) return std::nullopt;
    return binding->TemporaryWeight();
}

}  // namespace game
