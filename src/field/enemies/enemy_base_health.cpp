/*
 * Reads and changes an enemy's health, and passes hits, heals and deaths on to its combat
 * controller. Each health write first asks health_ whether it may happen, then goes through the
 * unit state when there is one. Without one, the setters write straight into health_ while it
 * still accepts initial values, whereas damage and recovery do nothing. The percent helpers turn a
 * share of health into a damage number and change nothing.
 */
#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "combat/unit_state/state/unit_state.h"
#include "core/hooks/game_telemetry.h"
#include "field/enemies/enemy_base.h"
#include "field/enemies/enemy_combat_controller.h"

#include <algorithm>
#include <limits>

namespace game {
namespace {

constexpr std::string_view kMaximumHealthKey = "Enemy.MaximumHealth";

// The journal reports what ends inside it, a wave or the run, only after the damage.
class DamageCommitScope {
public:
    DamageCommitScope() { GameTelemetry::BeginDamageCommit(); }
    // A copy would call EndDamageCommit a second time for a single BeginDamageCommit.
    DamageCommitScope(const DamageCommitScope&) = delete;
    ~DamageCommitScope() { GameTelemetry::EndDamageCommit(); }
};

// Inside an operation of the ability system, as when poison ticks, health falls only once that has ended:
// whoever asks right after the hit finds the enemy alive, and after the last tick nobody else would notice.
UnitResourceCallback DeathByDelayedLoss(EnemyBase& enemy, const DamageInfo& hit) {
    // Needs a unit state, which ApplyHealthDamage has checked before it calls this.
    if (enemy.UnitState()->AbilitySystem()->World().IsAtSafePoint()) return {};
    // Copies what the death needs out of the hit, since the callback can run after the hit record
    // is gone. EnemyLife ties it to this life, as the pooled object may by then be another enemy.
    return [life = EnemyLife(&enemy), sourceId = hit.sourceID, source = hit.sourceObj,
            tower = hit.sourceTower, seed = hit.sourceSeedRuntimeId](const UnitResourceChange& change) {
        // Get gives null if the enemy has meanwhile died or been recycled, so a late callback
        // can't kill it twice or kill its successor.
        EnemyBase* dying = change.after <= 0 ? life.Get() : nullptr;
        if (dying && dying->CombatController())
            dying->CombatController()->Dead(sourceId, source.Get(), seed, tower.Get());
    };
}

// 5 percent of 130 health is 6.5 and becomes 7; 3 percent of 10 is 0.3 and becomes 1. The sum is
// done in float, so health above about 16.7 million is no longer exact.
std::int32_t ShareAsDamage(std::int64_t health, float percent) {
    if (percent <= 0 || health < 1) return 0;
    return EnemyBase::ClampDoubleToDamageInt(
        static_cast<double>(static_cast<float>(health) * percent * 0.01f));
}

}  // namespace

void EnemyBase::BindCombatHealth(const std::shared_ptr<AbilitySystemComponent>& abilitySystem,
                                 const CombatAttributeSchema& schema) {
    health_.Bind(abilitySystem, schema);
}

AttributeSourceIdentityPtr EnemyBase::CreateResourceReason(std::string_view reason,
                                                           std::string_view resource) const {
    // Uses the unit state unchecked, so call it only once UnitState() is known not to be null.
    return UnitState()->GetResourceReason(reason, resource);
}

float EnemyBase::GetHpRatio() const {
    const std::int64_t maximum = MaximumHealth();
    // Health can exceed the maximum, and 150 of 100 still gives 1.
    return maximum < 1 ? 0 : Clamp01(static_cast<float>(Health()) / static_cast<float>(maximum));
}

void EnemyBase::SetHp(std::int32_t hp) {
    SetCurrentHealth(hp, "Resource.Enemy.HealthSetter");
}

void EnemyBase::SetMaxHp(std::int32_t maxHp) {
    SetMaximumHealth(maxHp, false, "Resource.Enemy.MaxHealthSetter");
}

void EnemyBase::SetMaxHp(std::int64_t value, bool fillCurrent) {
    SetMaximumHealth(value, fillCurrent, "Resource.Enemy.SetMaxHp");
}

void EnemyBase::SetCurrentHealth(std::int64_t value, std::string_view reason) {
    if (!health_.CanWrite()) return;
    // The game:: prefix is needed because inside the class UnitState means the method, which hides
    // the type.
    if (game::UnitState* state = UnitState())
        state->SetResource(UnitResource::Health, value, CreateResourceReason(reason, "Health"));
    else if (health_.CanInitialize())
        health_.SetCurrent(value);
}

void EnemyBase::SetMaximumHealth(std::int64_t value, bool fillCurrent, std::string_view reason) {
    if (!health_.CanWrite()) return;
    const std::int64_t maximum = std::max<std::int64_t>(1, value);
    // Without fillCurrent the present health goes along unscaled and uncut: lowering the maximum
    // to 50 at 80 health passes 50 and 80.
    if (game::UnitState* state = UnitState())
        state->SetMaximumAndHealth(maximum, fillCurrent ? maximum : Health(), kMaximumHealthKey,
                                   CreateResourceReason(reason, "MaximumHealth"));
    else if (health_.CanInitialize())
        health_.SetMaximum(maximum, fillCurrent);
}

void EnemyBase::SetHp(std::int64_t current, std::int64_t maximum) {
    if (!health_.CanWrite()) return;
    maximum = std::max<std::int64_t>(1, maximum);
    if (game::UnitState* state = UnitState())
        state->SetMaximumAndHealth(maximum, current, kMaximumHealthKey,
                                   CreateResourceReason("Resource.Enemy.SetHp", "MaximumHealth"));
    else if (health_.CanInitialize())
        health_.Set(current, maximum);
}

void EnemyBase::MultiplyHp(float multiplier, bool refill) {
    const std::int64_t maximum = EnemyHealthArithmetic::Scale(MaximumHealth(), multiplier);
    // Both products are worked out before anything is written. Doubling 80 of 100 gives 160 of
    // 200, or 200 of 200 with refill.
    SetHp(refill ? maximum : EnemyHealthArithmetic::Scale(Health(), multiplier), maximum);
}

std::int32_t EnemyBase::ApplyHealthDamage(std::int32_t amount, const DamageInfo& hit) {
    game::UnitState* state = UnitState();
    if (!health_.CanWrite() || !state) return 0;
    // Overkill isn't counted: 50 damage on 30 health removes and reports 30.
    const std::int32_t removed = ClampLongToInt(std::min<std::int64_t>(amount, Health()));
    // Must open before the loss and last until the return, so that a death set off inside
    // ChangeResource still falls within it.
    const DamageCommitScope commit;
    GameTelemetry::DamageCommitted(hit.sourceID, removed, false, true);
    state->ChangeResource(UnitResource::Health, -removed, CreateDamageResourceReason(hit, "Health"),
                          DeathByDelayedLoss(*this, hit));
    return removed;
}

std::int64_t EnemyBase::RecoverHealthResource(std::int64_t amount, bool clipExistingOverflow) {
    game::UnitState* state = UnitState();
    if (!health_.CanWrite() || amount <= 0 || !state) return 0;
    const std::int64_t health = Health(), maximum = MaximumHealth();
    const AttributeSourceIdentityPtr reason = CreateResourceReason("Resource.Enemy.Recover", "Health");
    if (health < maximum) {
        // 25 healing at 90 of 100 gives 10. Comparing with the gap also avoids adding amount to
        // health, which could overflow.
        const std::int64_t gained = std::min(amount, maximum - health);
        state->ChangeResource(UnitResource::Health, gained, reason);
        return gained;
    }
    // SetResources takes all three values, so armor and mana are handed back as read. The answer
    // stays 0, since cutting an excess heals nothing.
    if (health > maximum && clipExistingOverflow)
        state->SetResources(maximum, state->ReadArmor(), state->ReadMana(), reason);
    return 0;
}

std::int32_t EnemyBase::CalculateDamageFromMaxHpPercent(float percent) const {
    return ShareAsDamage(MaximumHealth(), percent);
}

std::int32_t EnemyBase::CalculateDamageFromCurrentHpPercent(float percent) const {
    return ShareAsDamage(Health(), percent);
}

std::int32_t EnemyBase::ClampDoubleToDamageInt(double value) {
    // Zero, negative values and NaN all fail the test and give 0.
    return value > 0 ? ToInt32(std::ceil(value)) : 0;
}

void EnemyBase::RecordLastDamage(std::int32_t amount, const DamageInfo& hit) {
    lastDamageAmount_ = amount;
    lastDamage_.id = hit.sourceID;
    lastDamage_.object = hit.sourceObj;
    lastDamage_.seedRuntimeId = hit.sourceSeedRuntimeId;
}

void EnemyBase::SetDeathSource(const std::string& id, SceneObject* object, std::int32_t seedRuntimeId) {
    lastDeath_ = {id, object, seedRuntimeId};
}

void EnemyBase::TakeDamage(DamageInfo& hit) {
    if (combatController_) combatController_->TakeDamage(hit);
}

HostDamageResult EnemyBase::TakeCombatDamageWithResult(DamageInfo& hit) {
    // The mark stays on the caller's record after the call, even when there is no controller to
    // take the hit.
    hit.combatDamage = true;
    return combatController_ ? combatController_->TakeDamageWithResult(hit) : HostDamageResult();
}

void EnemyBase::Executed(DamageInfo& hit) {
    if (combatController_) combatController_->Executed(hit);
}

UnitHealingResult EnemyBase::RecoverHpWithResult(std::int32_t amount) {
    return combatController_ ? combatController_->RecoverHpWithResult(amount) : UnitHealingResult();
}

void EnemyBase::RecoverHp(std::int64_t amount) {
    if (combatController_) combatController_->RecoverHp(amount);
}

void EnemyBase::Dead(const std::string& sourceId, SceneObject* sourceObject) {
    // Passes no seed id or tower, unlike the death in DeathByDelayedLoss, which hands over both.
    if (combatController_) combatController_->Dead(sourceId, sourceObject);
}

}  // namespace game
