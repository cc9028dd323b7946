#pragma once

#include "combat/content/genes/attribute_contributions.h"
#include "combat/statuses/status_session.h"
#include "combat/unit_state/contributions/contribution_handles.h"
#include "combat/unit_state/values/attribute_source.h"
#include "engine/base/event.h"
#include "engine/base/function_ref.h"
#include "engine/base/ordered_map.h"

#include <span>
#include <unordered_map>

namespace game {

class EntityWithData;
class FieldItem;
class LevelManager;
class UnitState;
struct DamageInfo;

// A gene that raises the numbers of what it is linked to.
struct AttributeProviderRegistration {
    Ref<SceneObject> OwnerObject;
    EntityHandle Entity;
    AttributeContributionSet Provider;
};

// One number of a unit, as link updates compare it. The default one stands for "has none".
struct GameplaySnapshotValue {
    std::int32_t stack = 0;
    float value = 0;
};

// Turns a link into effects: it finds out what the source provides, applies its bonuses, and hands every
// other kind of effect to the service that owns it. It remembers what it gave a unit, to take it back.
class AttributeRuntimeService {
public:
    // Three kinds of bonus for each property from Hp to MoveSpeed.
    static constexpr std::size_t kAttributeKeyCount = 54;
    using Providers = std::unordered_map<std::int32_t, AttributeProviderRegistration>;

    explicit AttributeRuntimeService(const StatusSession& session) : session_(session) {}
    void Initialize();
    void Dispose();

    void SetAttributeProvider(std::int32_t objectId, AttributeProviderRegistration registration);
    void RemoveAttributeProvider(std::int32_t objectId) { attributeProviders_.erase(objectId); }
    const Providers& AttributeProviders() const { return attributeProviders_; }
    void ReleaseObject(std::int32_t objectId, bool forgetReusableState);

    // ---- links

    // A "root mechanic" is one that acts only on direct neighbours. `route` names the connectors in between.
    void ApplyLinkEffects(SceneObject* target, SceneObject* source, std::int32_t applicationCount,
                          bool allowRootMechanic, bool fromConnector, std::span<const UnitId> route = {});
    void ApplyConnectorLinkEffects(SceneObject* target, SceneObject* source, std::int32_t applicationCount,
                                   bool allowRootMechanic, std::span<const UnitId> route);
    bool HasConnectorLinkProvider(SceneObject* source, bool allowRootMechanic) const;
    void ClearLinkEffects(SceneObject* target);
    // The update clears the link effects of many units and applies them again. A link that it finds again
    // goes on with all that it has gathered.
    void RunLinkUpdate(FunctionRef<void()> update) const;
    // The bonus lasts until the tower's link effects are next cleared.
    void ApplyTowerTagAttributeModifier(TowerBase* tower, EUnitProperty property,
                                        EPropertyBonusType bonusType, float magnitude, std::string_view slot);

    // ---- critical damage that grows with hits

    void ApplyRoundCriticalDamageGrowth(TowerBase* tower, EntityHandle expectedEntity, float growth);
    void ApplyPersistentCriticalDamageGrowth(TowerBase* tower, EntityHandle expectedEntity,
                                             const DamageInfo* damageInfo, float growthPercent);
    void ClearRoundCriticalDamageGrowth();

    // ---- for the texts that tell what a placement changed

    // Writes the sum of the host's bonuses under each key that it supports, and leaves the others alone.
    void AppendAttributeSnapshots(const EntityWithData* host,
                                  std::span<GameplaySnapshotValue, kAttributeKeyCount> values) const;
    // For example "Unit.Attribute.Atk.Percent".
    static const std::string& AttributeSnapshotKey(std::size_t index);
    bool TryResolveAttributeSnapshotKey(std::string_view key, EUnitProperty& property,
                                        EPropertyBonusType& bonusType) const;

private:
    // The kinds of effect that one source has.
    struct LinkProviders {
        const AttributeProviderRegistration* attribute = nullptr;
        bool projectile = false, combat = false, spike = false, sheepKill = false, manaGene = false;
        bool towerMechanic = false, dynamic = false, economy = false, damageLifecycle = false;

        bool Any() const;
    };
    struct CriticalDamageGrowthRegistration {
        EntityHandle entity;
        AttributeContributionHandle roundSource;
    };
    // Those of one unit's link bonuses. They are dear to make, and an update gives nearly all the bonuses
    // again that it took away.
    struct LinkIdentities {
        std::vector<AttributeSourceIdentityPtr> inUse, beforeLastClear;
    };

    bool IsRunning() const { return !disposed_ && session_.isActive(); }
    LinkProviders ResolveLinkProviders(SceneObject& source, bool allowRootMechanic) const;
    // False when the target's link effects were cleared meanwhile.
    bool ApplyAttributes(FieldItem& target, EntityWithData& source, AttributeProviderRegistration provider,
                         std::int32_t applicationCount, std::span<const UnitId> route);
    AttributeSourceIdentityPtr GetLinkIdentity(std::int32_t targetId, const UnitState& source,
                                               std::string_view slot, std::span<const UnitId> route);
    bool IsCurrentTower(const TowerBase* tower, EntityHandle entity) const;
    CriticalDamageGrowthRegistration& GetCriticalDamageGrowthRegistration(const TowerBase& tower,
                                                                          EntityHandle entity);
    void RemoveCriticalDamageGrowth(std::int32_t objectId);

    const StatusSession& session_;
    // All by the instance id of the unit's object, which is never reused.
    Providers attributeProviders_;
    std::unordered_map<std::int32_t, std::vector<InternedText>> contributionKeys_;
    std::unordered_map<std::int32_t, LinkIdentities> linkIdentities_;
    OrderedMap<std::int32_t, CriticalDamageGrowthRegistration> criticalDamageGrowth_;
    Ref<LevelManager> growthLevel_;
    Subscription combatEnd_;
    bool disposed_ = false;
};

}  // namespace game
