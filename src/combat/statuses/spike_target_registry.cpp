/*
 * Keeps a registration of spikes for each unit object, works out from it how many stacks the unit
 * has and how hard they strike, and answers an enemy's hit. Stacks are summed on each read from
 * three sources: links, the tower's own mechanism, and a stored runtime count. Ensure subscribes
 * to the unit's hits; HandleDamage passes each one to a short-lived executor, which strikes the
 * attacker, may turn the damage into armor and may set off a burst. Commands and queries go
 * through TryGet, which finds nothing once the registration's entity is no longer the object's
 * current one. The host structs at the end reach the same registry from a bare object.
 */
#include "combat/statuses/spike_target_registry.h"

#include <algorithm>

#include "catalog/damage/damage_int_math.h"
#include "combat/statuses/damage_lifecycle_service.h"
#include "combat/statuses/host_damage_commit.h"
#include "combat/statuses/status_session.h"
#include "engine/base/scope_exit.h"
#include "engine/content/assets.h"
#include "field/bullets/bullet_runtime_spawn_utility.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/tower_base.h"
#include "field/entities/tower_stat_limits.h"
#include "meta/achievement_events.h"
#include "skills/bonds/skill_bond_combat_effects.h"
#include "skills/bonds/skill_bond_runtime_service.h"
#include "skills/catalogue/skill_clown_mask.h"

namespace game {
namespace {

constexpr std::string_view kSpikeRangeBulletResourcePath = "Prefabs/Bullet/Bullet_SpikeRange";
constexpr double kSpikeArmorGainCooldown = 1;
// The fallback when the bond gives no value of its own; 50 makes damage 1.5 times as high.
constexpr float kDefaultClownSpikesPercent = 50;
constexpr float kGeneCriticalMultiplier = 2;

std::int32_t ArmorOf(const SpikeTargetRegistration& spikes) {
    return spikes.OwnerUnit ? spikes.OwnerUnit->Armor() : 0;
}

// Tells the change that was made.
std::int32_t ChangeRuntimeStack(SpikeTargetRegistration& spikes, std::int64_t delta) {
    // The sum is 64 bits wide because delta is, so it can't wrap before the clamp. With 3 stacks,
    // a delta of -5 leaves 0 and returns -3. Whoever means to undo a change must keep this result
    // and not the delta that was asked for.
    const std::int32_t before = spikes.RuntimeStack;
    spikes.RuntimeStack = SpikeContributionRules::ClampNonNegativeInt(before + delta);
    return spikes.RuntimeStack - before;
}

// Leaves the owner and the subscription alone, so that the same object can go on with a new
// entity. Resetting the mechanism also puts its times back to kNever, so the first burst and the
// first armor gain wait for no cooldown.
void ForgetSpikes(SpikeTargetRegistration& spikes) {
    spikes.Contributions.clear();
    spikes.RuntimeStack = 0;
    spikes.NamedRuntimeStacks.clear();
    spikes.mechanism = {};
}

// The registration may live on after this, in the map or in the hands of a running answer. A null
// OwnerObject hides it from TryGetAttached, and a null OwnerUnit tells Ensure to bind and
// subscribe again.
void Detach(SpikeTargetRegistration& spikes) {
    ForgetSpikes(spikes);
    spikes.hurt.Disconnect();
    spikes.OwnerObject = nullptr;
    spikes.OwnerUnit = nullptr;
    spikes.Entity = {};
}

// Null for no owner, for an object without EntityWithData, and for a unit that has no registry;
// callers treat the three alike.
SpikeTargetRegistry* RegistryOf(const SceneObject* owner) {
    const auto* unit = owner ? owner->TryGet<EntityWithData>() : nullptr;
    return unit ? unit->Spikes() : nullptr;
}

const SpikeTargetRegistration* SpikesOf(const SceneObject* owner) {
    const SpikeTargetRegistry* registry = RegistryOf(owner);
    return registry ? registry->TryGet(owner) : nullptr;
}

// One answer to one hit. Any step may end the unit, so it is looked up again for each.
class SpikeRetaliationExecutor {
public:
    // The time is fixed for the whole answer, so the armor gain and the burst measure their
    // cooldowns from the same moment.
    SpikeRetaliationExecutor(SpikeTargetRegistration& spikes, double now) : spikes_(spikes), now_(now) {}

    void Resolve(const DamageInfo& incoming) {
        const FieldItem* owner = spikes_.OwnerUnit.Get();
        // A hit that comes back to this unit during its own answer gets none. It would overwrite
        // ReusableDamageInfo while that is in use, and answers could nest without end.
        if (spikes_.ResolvingDamage || !owner || owner->IsMortgaged() || owner->IsTemporarilyDisabled())
            return;
        // Stack and damage are read once, before the strike. Armor gained from the strike
        // therefore sharpens the next answer, not the burst of this one.
        std::int32_t stack = 0, damage = 0;
        SceneObject* attacker = incoming.sourceObj.Get();
        if (!attacker || !spikes_.TryGetState(stack, damage) || damage < 1) return;
        // A trap that pays for its strike, or a charm that wears its neighbour down, is no attacker.
        auto* target = attacker->TryGetAbove<IDamageable>();
        if (!target || !attacker->TryGetAbove<EnemyBase>()) return;

        spikes_.ResolvingDamage = true;
        // Runs on an exception too. HandleDamage swallows those, so a flag left standing would
        // silence these spikes for good.
        const ScopeExit done([&] {
            spikes_.ReusableDamageInfo.Reset();
            spikes_.ResolvingDamage = false;
        });
        // Taken before the strike, which may end the attacker; the burst still needs the place.
        const Vector3 position = attacker->Transform().Position();
        const HostDamageResult result = Strike(*attacker, *target, position, damage);
        if (result.Committed) RecordSpikeDamageForArmorGain(result.ResolvedDamage);
        // The burst doesn't depend on whether the strike was committed, while the armor gain and
        // the achievement do.
        TryTriggerSpikeArea(position, damage);
        if (result.Committed) AchievementEvents::TriggerSpikeDamage(result.ResolvedDamage);
    }

private:
    // Null for a gene, which is a FieldItem but no tower, and for a unit that is gone. Callers
    // after the strike must test it again.
    TowerBase* Tower() const { return dynamic_cast<TowerBase*>(spikes_.OwnerUnit.Get()); }

    std::string_view ResolveSpikeSourceId() const {
        const FieldItem* owner = spikes_.OwnerUnit.Get();
        // The id of the entity data comes first; a tower without such data falls back to its
        // SpecifiedID.
        if (owner && owner->GetEntityData()) return owner->ContentId();
        return Tower() ? std::string_view(Tower()->SpecifiedID()) : "Unknown";
    }

    HostDamageResult Strike(SceneObject& attacker, IDamageable& target, Vector3 position,
                            std::int32_t damage) {
        DamageInfo& hit = spikes_.ReusableDamageInfo;
        hit.damage = damage;
        hit.sourceID = ResolveSpikeSourceId();
        hit.sourceObj = spikes_.OwnerObject;
        hit.sourceTower = Tower();
        hit.hitObj = hit.targetObj = &attacker;
        hit.hitPosition = position;
        hit.sourceKind = DamageSourceKind::Skill;
        auto* enemy = attacker.TryGetAbove<EnemyBase>();
        // The modifiers work on the filled hit, so damage and source must be set before this. The
        // owner's bonuses come first, and the salted spines then build on their result.
        SpikeDamageRuntimeUtility::ApplyModifiers(hit, spikes_.OwnerUnit.Get());
        SkillBondCombatEffects::ApplySaltedSpinesDamageBonus(enemy, hit);
        return enemy ? enemy->TakeCombatDamageWithResult(hit) : HostDamageCommit::CommitDamage(&target, hit);
    }

    // What can't become armor yet stays for a later hit.
    void RecordSpikeDamageForArmorGain(std::int32_t committedDamage) {
        auto& own = spikes_.mechanism;
        // A 0 in either setting turns the gain off, and no damage is saved up meanwhile.
        if (own.DamagePerArmorGain < 1 || own.ArmorGainPerStep < 1 || committedDamage < 1) return;
        // With 100 damage per step, 2 armor per step and 30 pending, a strike of 250 makes 280:
        // that is 2 steps, worth 4 armor, and 80 stay pending.
        own.PendingArmorDamage += committedDamage;
        const std::int64_t steps = own.PendingArmorDamage / own.DamagePerArmorGain;
        // Returning here leaves the pending sum whole. Strikes during the cooldown thus add up and
        // are paid out together by the first one after it.
        if (steps < 1 || now_ - own.LastArmorGainTime < kSpikeArmorGainCooldown || !Tower()) return;
        own.PendingArmorDamage %= own.DamagePerArmorGain;
        own.LastArmorGainTime = now_;
        // Armor sharpens spikes, so without an end each would feed the other.
        const std::int64_t room = std::max(0, Tower()->MaxHp() - Tower()->Armor());
        // Armor stops at MaxHp: with 100 MaxHp and 97 armor, a gain of 4 becomes 3. Armor already
        // above MaxHp gives a room of 0, so none is taken away. The product of two 32-bit numbers
        // fits into 64 bits.
        Tower()->AddArmor(TowerStatLimits::ClampArmor(
            std::min(room, std::int64_t{ClampToInt32(steps)} * own.ArmorGainPerStep)));
    }

    // Takes the plain spike damage from before the strike's modifiers, and so applies the Clown
    // Spikes bonus itself.
    void TryTriggerSpikeArea(Vector3 position, std::int32_t damage) {
        auto& own = spikes_.mechanism;
        const FieldItem* owner = spikes_.OwnerUnit.Get();
        if (!owner || own.AreaRadius <= 0 || now_ - own.LastAreaTime < static_cast<double>(own.AreaCooldown))
            return;
        SceneObject* burst = Load<SceneObject>(kSpikeRangeBulletResourcePath).Get();
        if (!burst) return;
        // Set only once the prefab is there, so a failed load doesn't use up the cooldown.
        own.LastAreaTime = now_;

        TowerBase* tower = Tower();
        const DamageLifecycleService* lifecycle = owner->DamageLifecycle();
        BulletInfo& info = spikes_.ReusableAreaBulletInfo;
        info.standPoint = UnitStandPoint::Gun;
        info.damage = SpikeDamageRuntimeUtility::ResolveClownSpikesDamage(damage, tower);
        info.sourceID = ResolveSpikeSourceId();
        info.sourceObj = spikes_.OwnerObject;
        info.PenetrationNum = -1;
        info.CriHitRate = lifecycle ? lifecycle->GetCrystalSpikeCriticalChancePercent(&owner->Object()) : 0;
        // A tower's own value counts from 1 upwards, so a critical hit can't weaken the burst. A
        // gene has no such property and uses the constant.
        info.CriHitDamage = tower ? std::max(1.0f, tower->ReadPropertyValue(EUnitProperty::CriHitDamage))
                                  : kGeneCriticalMultiplier;
        BulletRuntimeSpawnUtility::SpawnAreaBullet({.objectTemplate = burst,
                                                    .info = &info,
                                                    .sourceObject = spikes_.OwnerObject.Get(),
                                                    .sourceTower = tower,
                                                    .position = position,
                                                    .scale = own.AreaRadius,
                                                    .useProvidedBulletInfoDirectly = true});
    }

    SpikeTargetRegistration& spikes_;
    double now_;
};

}  // namespace

// Both outputs are written even when the result is false. With 2 linked stacks, 3 of its own and 4
// at runtime there are 9; a linked damage bonus of 1 makes each worth 5 + 1 = 6, so the damage is
// 54. Armor is read once, so links and mechanism reckon with the same value.
bool SpikeTargetRegistration::TryGetState(std::int32_t& stack, std::int32_t& damage) const {
    const std::int32_t armor = ArmorOf(*this);
    const auto linked = SpikeContributionRules::CalculateLinkedSpikeContribution(Contributions, armor);
    const std::int32_t own = SpikeContributionRules::CalculateSelfSpikeStack(
        mechanism.SelfBaseStack, mechanism.SelfArmorStep, mechanism.SelfStackPerArmorStep, armor);
    stack = SpikeContributionRules::ClampNonNegativeInt(std::int64_t{linked.stack} + own + RuntimeStack);
    const std::int32_t perStack = SpikeContributionRules::ClampNonNegativeInt(
        std::int64_t{BaseDamagePerStack} + mechanism.SelfDamagePerStackBonus + linked.damageBonus);
    damage = MultiplySaturating(stack, perStack);
    return stack > 0;
}

// Creates, binds or rebinds as needed. The reference points to a shared object and not into the
// map, so it stays good while other units are added, until this one is removed.
SpikeTargetRegistration& SpikeTargetRegistry::Ensure(SceneObject& targetObject, EntityHandle entity) {
    auto& spikes = targets_[targetObject.InstanceId()];
    if (!spikes) spikes = std::make_shared<SpikeTargetRegistration>();
    if (!spikes->OwnerUnit) {
        spikes->OwnerObject = &targetObject;
        spikes->OwnerUnit = targetObject.TryGet<FieldItem>();
        // Without a FieldItem there is nothing to listen to, and the next Ensure tries again. The
        // handler holds a weak pointer because the registration owns the subscription; a shared
        // one would keep it alive in a circle.
        if (spikes->OwnerUnit)
            spikes->hurt = spikes->OwnerUnit->OnCombatDamageResolving.Subscribe(
                [this, weak = std::weak_ptr(spikes)](DamageInfo& hit) { HandleDamage(weak.lock(), hit); });
    }
    // An object may come back with another entity. It must not inherit stacks, links or pending
    // damage, whereas a repeated call with the same entity keeps them.
    if (std::exchange(spikes->Entity, entity) != entity) ForgetSpikes(*spikes);
    return *spikes;
}

// The caller's locked pointer keeps the registration alive throughout, even if the answer makes
// the registry release this unit.
void SpikeTargetRegistry::HandleDamage(const std::shared_ptr<SpikeTargetRegistration>& registration,
                                       const DamageInfo& hit) {
    if (!registration || !session_.IsCurrent(registration->OwnerObject.Get(), registration->Entity)) return;
    try {
        SpikeRetaliationExecutor(*registration, session_.Time()).Resolve(hit);
    } catch (...) {
        // The unit must still take its own hit.
        const Error failure = ToError(std::current_exception());
        GameLog::LogError("[正式战斗] 尖刺反伤结算失败：" + failure.Message() + "\n" + failure.StackTrace());
    }
}

// Doesn't ask whether the entity is current, so ClearSelf and ClearLinks also reach a unit whose
// entity has already ended. A detached registration that waits for reuse counts as missing.
SpikeTargetRegistration* SpikeTargetRegistry::TryGetAttached(const SceneObject* owner) const {
    const auto* spikes = owner ? targets_.Find(owner->InstanceId()) : nullptr;
    return spikes && (*spikes)->OwnerObject ? spikes->get() : nullptr;
}

SpikeTargetRegistration* SpikeTargetRegistry::TryGet(const SceneObject* owner) const {
    SpikeTargetRegistration* spikes = TryGetAttached(owner);
    return spikes && session_.IsCurrent(owner, spikes->Entity) ? spikes : nullptr;
}

SpikeTargetRegistration* SpikeTargetRegistry::TryGetForGain(SceneObject* owner, bool gains) {
    // Only a gain may create an entity and a registration. A loss on a unit without spikes has
    // nothing to take and leaves no empty entry behind.
    if (const EntityHandle entity = gains ? session_.EnsureEntity(owner) : EntityHandle(); entity.IsValid())
        Ensure(*owner, entity);
    return TryGet(owner);
}

std::int32_t SpikeTargetRegistry::ApplyRuntimeStack(SceneObject* owner, std::int32_t delta) {
    SpikeTargetRegistration* spikes = TryGetForGain(owner, delta > 0);
    return spikes ? ChangeRuntimeStack(*spikes, delta) : 0;
}

std::function<void()> SpikeTargetRegistry::AddTemporary(SceneObject* owner, std::int32_t stacks) {
    // Captures what was really added and not what was asked for, so a gain cut short by the clamp
    // doesn't later take stacks from other sources.
    return stacks >= 1 ? CaptureRemoval(owner, ApplyRuntimeStack(owner, stacks)) : nullptr;
}

std::function<void()> SpikeTargetRegistry::CaptureRemoval(SceneObject* owner, std::int32_t applied) {
    const auto removal = CaptureRemovalWithResult(owner, applied);
    return removal ? std::function<void()>(removal) : nullptr;
}

std::function<std::int32_t()> SpikeTargetRegistry::CaptureRemovalWithResult(SceneObject* owner,
                                                                            std::int32_t applied) {
    // The entity is remembered along with the registration, because the same registration can
    // later serve another entity, which owes nothing.
    const SpikeTargetRegistration* captured = applied >= 1 ? TryGet(owner) : nullptr;
    if (!captured) return nullptr;
    // All copies of the function share the amount. It may outlive the registry, but the registration can't.
    return [this, weak = std::weak_ptr(targets_.At(owner->InstanceId())), entity = captured->Entity,
            left = std::make_shared<std::int32_t>(applied)] {
        // Emptied before any test, so a second call takes nothing, and neither does a retry after
        // the entity has changed.
        const std::int32_t amount = std::exchange(*left, 0);
        const auto spikes = weak.lock();
        // The order matters: TryGet goes through this, which may be used only after the lock has
        // shown that the registration still exists.
        const bool isSame =
            spikes && spikes->Entity == entity && TryGet(spikes->OwnerObject.Get()) == spikes.get();
        return isSame ? ChangeRuntimeStack(*spikes, -amount) : 0;
    };
}

// Sets a total for one source and passes on only the difference. If the source holds 3 of 10
// runtime stacks and is set to 5, the change is 2, RuntimeStack becomes 12 and the source's record
// 5.
std::int32_t SpikeTargetRegistry::SetNamedStack(SceneObject* owner, std::string_view source,
                                                std::int32_t stacks) {
    SpikeTargetRegistration* spikes = TryGetForGain(owner, stacks > 0);
    if (!spikes) return 0;
    if (const std::int32_t* known = spikes->NamedRuntimeStacks.Find(source); known && *known == stacks)
        return 0;
    std::int32_t& named = spikes->NamedRuntimeStacks[std::string(source)];
    const std::int32_t change = ChangeRuntimeStack(*spikes, std::max(0, stacks) - named);
    // Adds the real change, so the record matches what went into RuntimeStack even when the clamp
    // cut it.
    named += change;
    // A source at 0 keeps no entry. This ends the reference above, so nothing below may use it.
    if (named < 1) spikes->NamedRuntimeStacks.Remove(source);
    // Raised last, when the total and the record agree, since a listener may read the spikes at
    // once.
    if (change != 0) namedStacksChanged.Raise(spikes->OwnerUnit.Get());
    return change;
}

void SpikeTargetRegistry::ClearNamedStacks(const SceneObject* owner) {
    SpikeTargetRegistration* spikes = TryGet(owner);
    if (!spikes) return;
    // Takes back only the named part: 12 stacks with names holding 5 and 3 leave 4. Unlike
    // SetNamedStack it raises no event.
    for (const auto& named : spikes->NamedRuntimeStacks) ChangeRuntimeStack(*spikes, -named.second);
    spikes->NamedRuntimeStacks.clear();
}

// Writes only the four Self fields, so for the same entity it may come before or after
// ConfigureArea. Negative settings count as 0.
void SpikeTargetRegistry::ConfigureSelf(TowerBase& tower, EntityHandle entity, std::int32_t baseStack,
                                        std::int32_t armorStep, std::int32_t stackPerArmorStep,
                                        std::int32_t damagePerStackBonus) {
    auto& own = Ensure(tower.Object(), entity).mechanism;
    own.SelfBaseStack = std::max(0, baseStack);
    own.SelfArmorStep = std::max(0, armorStep);
    own.SelfStackPerArmorStep = std::max(0, stackPerArmorStep);
    own.SelfDamagePerStackBonus = std::max(0, damagePerStackBonus);
}

// Pending damage and the two times stay as they are, so configuring again doesn't shorten a
// running cooldown.
void SpikeTargetRegistry::ConfigureArea(TowerBase& tower, EntityHandle entity, float radius, float cooldown,
                                        std::int32_t damagePerArmorGain, std::int32_t armorGainPerStep) {
    auto& own = Ensure(tower.Object(), entity).mechanism;
    own.AreaRadius = std::max(0.0f, radius);
    own.AreaCooldown = std::max(0.0f, cooldown);
    own.DamagePerArmorGain = std::max(0, damagePerArmorGain);
    own.ArmorGainPerStep = std::max(0, armorGainPerStep);
    // Now, and not in the middle of a fight.
    if (own.AreaRadius > 0) Load<SceneObject>(kSpikeRangeBulletResourcePath);
}

void SpikeTargetRegistry::ClearSelf(const SceneObject* towerObject, EntityHandle entity) {
    // The entity is compared so that a late call for an earlier entity can't wipe the mechanism of
    // its successor. Links and runtime stacks stay.
    if (auto* spikes = TryGetAttached(towerObject); spikes && spikes->Entity == entity)
        spikes->mechanism = {};
}

void SpikeTargetRegistry::ClearLinks(const SceneObject* targetObject) {
    if (auto* spikes = TryGetAttached(targetObject)) spikes->Contributions.clear();
}

void SpikeTargetRegistry::Release(std::int32_t objectId, bool forgetReusableState) {
    // Detached before removal, because a running answer may still hold the registration; removing
    // the entry alone would then leave its subscription connected.
    if (const auto* spikes = targets_.Find(objectId)) Detach(**spikes);
    // Otherwise the emptied registration stays under its id, and Ensure takes it up again with its
    // reusable hit and bullet data.
    if (forgetReusableState) targets_.Remove(objectId);
}

void SpikeTargetRegistry::Clear() {
    // The map is emptied before the first Detach, so a lookup made during the loop finds nothing
    // half torn down.
    for (const auto& entry : std::exchange(targets_, {})) Detach(*entry.second);
}

std::int32_t SpikeHostCommands::Apply(SceneObject* owner, std::int32_t delta) {
    SpikeTargetRegistry* registry = RegistryOf(owner);
    return registry ? registry->ApplyRuntimeStack(owner, delta) : 0;
}

std::function<void()> SpikeHostCommands::AddTemporary(SceneObject* owner, std::int32_t stacks) {
    SpikeTargetRegistry* registry = RegistryOf(owner);
    return registry ? registry->AddTemporary(owner, stacks) : nullptr;
}

bool SpikeHostQuery::TryGetState(const SceneObject* owner, std::int32_t& stack, std::int32_t& damage) {
    // Set first, so that the outputs are 0 for a unit without a registration.
    stack = damage = 0;
    const SpikeTargetRegistration* spikes = SpikesOf(owner);
    return spikes && spikes->TryGetState(stack, damage);
}

bool SpikeHostQuery::TryGetLinkedSnapshot(const SceneObject* owner, std::int32_t& stack,
                                          std::int32_t& damage) {
    stack = damage = 0;
    const SpikeTargetRegistration* spikes = SpikesOf(owner);
    if (!spikes) return false;
    const auto linked =
        SpikeContributionRules::CalculateLinkedSpikeContribution(spikes->Contributions, ArmorOf(*spikes));
    stack = linked.stack;
    damage = linked.fixedDamageBonus;
    // Links that give only damage and no stacks are reported too.
    return stack >= 1 || damage != 0;
}

std::int32_t SpikeHostQuery::GetSelfDamagePerStackBonus(const SceneObject* owner) {
    const SpikeTargetRegistration* spikes = SpikesOf(owner);
    return spikes ? spikes->mechanism.SelfDamagePerStackBonus : 0;
}

void SpikeDamageRuntimeUtility::ApplyModifiers(DamageInfo& hit, FieldItem* spikeOwnerUnit) {
    if (!spikeOwnerUnit) return;
    // The lifecycle changes the hit first, so the Clown Spikes percentage also raises what it
    // added.
    if (auto* lifecycle = spikeOwnerUnit->DamageLifecycle())
        lifecycle->ModifyDamageLifecycleSpike(hit, spikeOwnerUnit);
    hit.damage = ResolveClownSpikesDamage(hit.damage, dynamic_cast<const TowerBase*>(spikeOwnerUnit));
}

std::int32_t SpikeDamageRuntimeUtility::ResolveClownSpikesDamage(std::int32_t damage,
                                                                 const TowerBase* tower) {
    constexpr std::string_view kBond = "B_ClownSpikes";
    // The bonus needs a wall, the active bond and the mask's effect all at once; otherwise the
    // damage comes back unchanged.
    if (damage < 1 || !tower || !tower->IsWall() || !SkillBondRuntimeService::IsActive(kBond) ||
        !Skill_ClownMask::IsEffectActive())
        return damage;
    const float bonus = SkillBondRuntimeService::GetAttributeValue(kBond, 0, kDefaultClownSpikesPercent);
    // A bonus of 50 turns 54 into 81. A negative bonus counts as 0, so the bond can't lower the
    // damage.
    return DamageIntMath::Multiply(damage, 1 + std::max(0.0f, bonus) / 100);
}

}  // namespace game
