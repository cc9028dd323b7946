/*
 * Adapts the kinds of units that can carry a status bar to one interface of health, armor, damage
 * and events. The resolver searches upwards from the bar and wraps the unit it finds. Subscribe
 * then ties the unit's own events to the four callbacks, whose subscriptions live in the caller's
 * bag. An empty unit reference reads as 0 and subscribes to nothing. The bag must be cleared
 * before the target is destroyed, since some handlers point back into the target.
 */
#include "ui/hud/item_status_bar_target.h"

#include "camp/protection_event_objective.h"
#include "core/logging/game_log.h"
#include "field/entities/base_register.h"
#include "field/entities/gene_base.h"
#include "field/entities/obstacle_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "run/modes/survivor_weapon_slot.h"
#include "skills/catalogue/decoy_puppet_armor.h"

namespace game {
namespace {

template <class Unit>
class LivingTarget : public ItemStatusBarTarget {
public:
    explicit LivingTarget(Unit& unit) : unit_(unit) {}
    std::int32_t Hp() const override { return unit_ ? unit_->Hp() : 0; }
    std::int32_t MaxHp() const override { return unit_ ? unit_->MaxHp() : 0; }

    // Does the part common to living units, then hands over to SubscribeChanges, which may
    // therefore rely on unit_ being set.
    void Subscribe(const Callbacks& callbacks, SubscriptionBag& bag) final {
        if (!unit_) return;
        bag += unit_->OnUnitInit.Subscribe(callbacks.onInitialized);
        bag += unit_->OnUnitDead.Subscribe(callbacks.onDead);
        SubscribeChanges(callbacks, bag);
    }

protected:
    virtual void SubscribeChanges(const Callbacks& callbacks, SubscriptionBag& bag) = 0;
    Ref<Unit> unit_;
};

template <class Item>
class ArmoredTarget : public LivingTarget<Item> {
public:
    using LivingTarget<Item>::LivingTarget;
    // The base depends on the template parameter, so unit_ is found only through this->.
    std::int32_t Armor() const override { return this->unit_ ? this->unit_->Armor() : 0; }
    bool SupportsArmor() const override { return true; }

protected:
    // Narrows the general property event down to armor. The callback is captured by value because
    // the handler outlives this call.
    Subscription SubscribeArmor(std::function<void()> onArmorChanged) {
        return this->unit_->UnitPropertyChanged.Subscribe([onArmorChanged](EUnitProperty property, float) {
            if (property == EUnitProperty::Armor) onArmorChanged();
        });
    }
};

class TowerItemStatusBarTarget final : public ArmoredTarget<TowerBase> {
public:
    using ArmoredTarget::ArmoredTarget;

    // The unit's own object must not be held in a survivor weapon slot, and neither a tower on a
    // basement grid unit nor one with a dragon tower id shows damage. A tower without a grid unit
    // counts as not being a basement.
    bool CanShowDamage() const override {
        if (!unit_ || SurvivorWeaponSlot::IsHeld(&unit_->Object())) return false;
        const bool isBase = unit_->gridUnit && unit_->gridUnit->UnitType() == GridUnitType::Basement;
        return !isBase && !BaseRegister::IsDragonTowerId(unit_->specifiedID);
    }
    std::int32_t DamageEntityId() const override { return unit_ ? unit_->Persistence()->EntityID() : 0; }
    // Compares the attack in the tower's data with its current value: 20 in the data and 0 now
    // warns, while a tower whose data says 0 does not. State and data are checked first, since
    // either may still be null.
    bool NeedsAttackWarning() const override {
        return unit_ && unit_->UnitState() && unit_->StandPoint() == UnitStandPoint::Gun && unit_->Data() &&
               unit_->Data()->Atk > 0 && unit_->ReadPropertyValue(EUnitProperty::Atk) <= 0;
    }

private:
    void SubscribeChanges(const Callbacks& callbacks, SubscriptionBag& bag) override {
        bag += unit_->OnDamaged.Subscribe(callbacks.onDamaged);
        bag += SubscribeArmor(callbacks.onArmorChanged);
    }
};

class GeneItemStatusBarTarget final : public ArmoredTarget<GeneBase> {
public:
    using ArmoredTarget::ArmoredTarget;

private:
    void SubscribeChanges(const Callbacks& callbacks, SubscriptionBag& bag) override {
        // Hits below 1 do not bring up the bar. The handler keeps its own copy of the callback, as
        // the Callbacks reference need not last beyond Subscribe.
        bag += unit_->OnCombatDamageResolving.Subscribe([onDamaged = callbacks.onDamaged](DamageInfo& hit) {
            if (hit.damage >= 1) onDamaged();
        });
        bag += SubscribeArmor(callbacks.onArmorChanged);
    }
};

class ObstacleItemStatusBarTarget final : public LivingTarget<ObstacleBase> {
public:
    using LivingTarget::LivingTarget;

private:
    void SubscribeChanges(const Callbacks& callbacks, SubscriptionBag& bag) override {
        // An obstacle's damage is deduced from its health, so the last value must be known before
        // the first change arrives. It is taken anew when the unit is initialized, or a lower
        // starting health could pass for a hit.
        lastHp_ = Hp();
        bag += unit_->OnUnitInit.Subscribe([this] { lastHp_ = Hp(); });
        bag += unit_->UnitPropertyChanged.Subscribe([this, callbacks](EUnitProperty property, float) {
            if (property != EUnitProperty::Hp && property != EUnitProperty::MaxHp) return;
            // The exchange returns the old health and stores the new one: from 10 to 7 is a drop,
            // and 7 is kept for the next comparison. A rise, a change of the maximum or a drop
            // during restoring goes to onInitialized instead, which lets the listener take over
            // the new state without treating it as a hit.
            const bool hasDropped = Hp() < std::exchange(lastHp_, Hp());
            const bool isDamage = property == EUnitProperty::Hp && hasDropped && !unit_->IsRestoringHp();
            (isDamage ? callbacks.onDamaged : callbacks.onInitialized)();
        });
    }

    std::int32_t lastHp_ = 0;
};

class ProtectionEventObjectiveItemStatusBarTarget final : public LivingTarget<ProtectionEventObjective> {
public:
    using LivingTarget::LivingTarget;

private:
    void SubscribeChanges(const Callbacks& callbacks, SubscriptionBag& bag) override {
        // Each raise of this event counts as damage, whichever way the health went.
        bag += unit_->OnHpChanged.Subscribe(callbacks.onDamaged);
    }
};

// A puppet has armor in place of health.
class DecoyPuppetItemStatusBarTarget final : public ItemStatusBarTarget {
public:
    explicit DecoyPuppetItemStatusBarTarget(DecoyPuppetArmor& puppet) : puppet_(puppet) {}
    // With a maximum of 0 the view's health share is 0 as well, without a division.
    std::int32_t Hp() const override { return 0; }
    std::int32_t MaxHp() const override { return 0; }
    std::int32_t Armor() const override { return puppet_ ? puppet_->Armor() : 0; }
    bool SupportsArmor() const override { return true; }

    void Subscribe(const Callbacks& callbacks, SubscriptionBag& bag) override {
        if (!puppet_) return;
        bag += puppet_->OnInitialized.Subscribe(callbacks.onInitialized);
        bag += puppet_->OnDead.Subscribe(callbacks.onDead);
        bag += puppet_->OnArmorChanged.Subscribe(
            [onArmorChanged = callbacks.onArmorChanged](std::int32_t, std::int32_t) { onArmorChanged(); });
    }

private:
    Ref<DecoyPuppetArmor> puppet_;
};

}  // namespace

std::unique_ptr<ItemStatusBarTarget> ItemStatusBarTargetResolver::ResolveFrom(const SceneObject& bar) {
    // The order decides when several kinds stand above the bar: a tower is taken before a gene,
    // even if the gene is nearer.
    if (auto* tower = bar.TryGetAbove<TowerBase>()) return std::make_unique<TowerItemStatusBarTarget>(*tower);
    if (auto* gene = bar.TryGetAbove<GeneBase>()) return std::make_unique<GeneItemStatusBarTarget>(*gene);
    if (auto* obstacle = bar.TryGetAbove<ObstacleBase>())
        return std::make_unique<ObstacleItemStatusBarTarget>(*obstacle);
    if (auto* objective = bar.TryGetAbove<ProtectionEventObjective>())
        return std::make_unique<ProtectionEventObjectiveItemStatusBarTarget>(*objective);
    if (auto* puppet = bar.TryGetAbove<DecoyPuppetArmor>())
        return std::make_unique<DecoyPuppetItemStatusBarTarget>(*puppet);
    GameLog::LogError("ItemStatusBarView: 未找到可显示状态的单位组件。", &bar);
    return nullptr;
}

}  // namespace game
