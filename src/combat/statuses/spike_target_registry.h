#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "catalog/damage/damage_info.h"
#include "combat/content/rules/spike_contributions.h"
#include "engine/base/event.h"
#include "engine/base/ordered_map.h"
#include "field/bullets/bullet_info.h"

namespace game {

class FieldItem;
struct StatusSession;

// The spikes of one tower or gene. They come from its own mechanism, from linked genes, and from whatever
// adds stacks while the game runs.
struct SpikeTargetRegistration {
    static constexpr std::int32_t BaseDamagePerStack = 5;
    static constexpr double kNever = -1e30;

    // What the tower's own mechanism gives.
    struct Mechanism {
        std::int32_t SelfBaseStack = 0;
        std::int32_t SelfArmorStep = 0;
        std::int32_t SelfStackPerArmorStep = 0;
        std::int32_t SelfDamagePerStackBonus = 0;
        float AreaRadius = 0;  // 0: no burst at the attacker
        float AreaCooldown = 0;
        std::int32_t DamagePerArmorGain = 0;
        std::int32_t ArmorGainPerStep = 0;
        std::int64_t PendingArmorDamage = 0;
        double LastAreaTime = kNever;
        double LastArmorGainTime = kNever;
    };

    // False, and both 0, without any spikes.
    bool TryGetState(std::int32_t& stack, std::int32_t& damage) const;

    Ref<SceneObject> OwnerObject;
    Ref<FieldItem> OwnerUnit;
    EntityHandle Entity;
    std::vector<LinkedSpikeProvider> Contributions;
    std::int32_t RuntimeStack = 0;
    // The part of RuntimeStack that was set under each name.
    OrderedMap<std::string, std::int32_t> NamedRuntimeStacks;
    Mechanism mechanism;

    DamageInfo ReusableDamageInfo;
    BulletInfo ReusableAreaBulletInfo;
    bool ResolvingDamage = false;
    Subscription hurt;
};

// Every unit that answers a hit with one of its own. Commands tell by how much the stacks really changed.
class SpikeTargetRegistry {
public:
    using Registrations = OrderedMap<std::int32_t, std::shared_ptr<SpikeTargetRegistration>>;

    explicit SpikeTargetRegistry(const StatusSession& session) : session_(session) {}

    // By SetNamedStack, which needs no change of the links.
    Event<const FieldItem*> namedStacksChanged;

    // A registration for another entity begins anew.
    SpikeTargetRegistration& Ensure(SceneObject& targetObject, EntityHandle entity);
    // Null unless it belongs to the object's present entity.
    SpikeTargetRegistration* TryGet(const SceneObject* owner) const;
    // By the object's id; also those that are not live.
    const Registrations& Values() const { return targets_; }

    std::int32_t ApplyRuntimeStack(SceneObject* owner, std::int32_t delta);
    // What these three return takes the stacks back, once; it is empty when there is nothing to take back.
    std::function<void()> AddTemporary(SceneObject* owner, std::int32_t stacks);
    std::function<void()> CaptureRemoval(SceneObject* owner, std::int32_t applied);
    std::function<std::int32_t()> CaptureRemovalWithResult(SceneObject* owner, std::int32_t applied);
    std::int32_t SetNamedStack(SceneObject* owner, std::string_view source, std::int32_t stacks);
    void ClearNamedStacks(const SceneObject* owner);

    void ConfigureSelf(TowerBase& tower, EntityHandle entity, std::int32_t baseStack, std::int32_t armorStep,
                       std::int32_t stackPerArmorStep, std::int32_t damagePerStackBonus);
    void ConfigureArea(TowerBase& tower, EntityHandle entity, float radius, float cooldown,
                       std::int32_t damagePerArmorGain, std::int32_t armorGainPerStep);
    void ClearSelf(const SceneObject* towerObject, EntityHandle entity);
    void ClearLinks(const SceneObject* targetObject);
    void Release(std::int32_t objectId, bool forgetReusableState);
    void Clear();

private:
    SpikeTargetRegistration* TryGetAttached(const SceneObject* owner) const;
    SpikeTargetRegistration* TryGetForGain(SceneObject* owner, bool gains);
    void HandleDamage(const std::shared_ptr<SpikeTargetRegistration>& registration, const DamageInfo& hit);

    const StatusSession& session_;
    Registrations targets_;
};

// These two are for whoever has only the unit's object.
struct SpikeHostCommands {
    static std::int32_t Apply(SceneObject* owner, std::int32_t delta);
    static std::function<void()> AddTemporary(SceneObject* owner, std::int32_t stacks);
};

struct SpikeHostQuery {
    static bool TryGetState(const SceneObject* owner, std::int32_t& stack, std::int32_t& damage);
    // Only what links give: their stacks, and their damage bonus without the part that follows the armor.
    static bool TryGetLinkedSnapshot(const SceneObject* owner, std::int32_t& stack, std::int32_t& damage);
    static std::int32_t GetSelfDamagePerStackBonus(const SceneObject* owner);
};

// What items and bonds add to spike damage of every kind.
struct SpikeDamageRuntimeUtility {
    static void ApplyModifiers(DamageInfo& hit, FieldItem* spikeOwnerUnit);
    static std::int32_t ResolveClownSpikesDamage(std::int32_t damage, const TowerBase* tower);
};

}  // namespace game
