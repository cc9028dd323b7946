#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "combat/unit_state/contributions/attribute_contribution_service.h"
#include "core/prelude.h"
#include "engine/base/function_ref.h"
#include "engine/base/ordered_map.h"

namespace game {

class CombatHostServices;
class FieldItem;
class GameplayCatalogSet;
class TowerBase;
struct StatusSession;

// What the live mechanism of a mana tower and that of a mana weapon have in common: it can be switched on and
// off, has one stat bonus, and shares mana with its neighbours.
class ManaTowerBinding : public Receiver, public std::enable_shared_from_this<ManaTowerBinding> {
public:
    ManaTowerBinding(const StatusSession& session, TowerBase& tower, EntityHandle entity);
    virtual ~ManaTowerBinding() = default;

    const Ref<SceneObject> OwnerObject;
    const std::int32_t OwnerId;
    const EntityHandle Entity;
    const Ref<TowerBase> Tower;

    void Activate();
    // Takes away all that it has given, whatever fails.
    void Deactivate();
    bool IsActive() const;
    // Tells one activation from the next.
    std::uint64_t ActivationVersion() const { return activationVersion_; }

    virtual void OnManaChanged(std::int32_t delta, std::int32_t total) = 0;
    virtual void OnManaRestored(std::int32_t total) = 0;
    // Each gets the whole amount.
    void GrantManaToSelfAndAdjacent(std::int32_t amount);
    float CurrentAttributeInput() const;

protected:
    virtual void OnActivate() = 0;
    virtual void OnDeactivate() = 0;

    const CombatHostServices& Services() const;
    std::int32_t Mana() const;
    void AddOwnMana(std::int32_t amount) const;
    // The living ones, in link order.
    std::vector<Ref<FieldItem>> LinkedUnits(bool onlyAdjacent) const;
    // Without a unit it is a number of the formula.
    static AttributeDependencyInput Input(const FieldItem* unit, std::string_view key,
                                          GameplayModifierValue value);
    void SetAttributeSource(std::string_view ruleId, EUnitProperty property, EPropertyBonusType bonus,
                            float value, std::span<const AttributeDependencyInput> inputs);
    void RemoveAttributeSource();
    // Until the binding is switched off. It outlives the call, whatever that does to the tower.
    template <class List, class Handler>
    void Listen(List& event, Handler handler) {
        subscriptions_.Add(event.Subscribe([this, handler](auto... args) {
            const auto self = shared_from_this();
            handler(args...);
        }));
    }

    AttributeContributionHandle runtimeAttributeSource_;

private:
    const StatusSession& session_;
    SubscriptionBag subscriptions_;
    std::uint64_t activationVersion_ = 0;
    bool isActive_ = false;
};

// Keeps one binding for each tower while its passive ability runs, and tells it of its tower's mana.
class ManaTowerService {
public:
    // Ends the binding that it was made for, and leaves a newer one alone. Empty when none was made.
    using ReleaseAction = std::function<void()>;

    void Initialize();
    void Shutdown();
    bool IsSessionCurrent() const;
    void OnEntityReleased(std::int32_t objectId);
    // The binding rests until the tower gets its configuration again.
    void PrepareManaTowerForReload(const TowerBase* tower);

protected:
    using BindingPtr = std::shared_ptr<ManaTowerBinding>;

    explicit ManaTowerService(const StatusSession& session) : session_(session) {}
    ~ManaTowerService() = default;

    static AbilityRuntimeId RegisterAbility(GameplayCatalogSet& catalogs, std::string assetId, bool isWeapon);
    ReleaseAction Install(EntityHandle entity, FunctionRef<BindingPtr(TowerBase&)> make);
    BindingPtr FindBinding(const TowerBase* tower) const;
    BindingPtr FindBinding(EntityHandle entity) const;

    const StatusSession& session_;
    // By the id of the tower's object.
    OrderedMap<std::int32_t, BindingPtr> bindings_;

private:
    SubscriptionBag manaEvents_;
    bool isRunning_ = false;
};

}  // namespace game
