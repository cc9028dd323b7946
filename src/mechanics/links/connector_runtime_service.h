#pragma once

#include "combat/statuses/status_session.h"
#include "engine/base/ordered_map.h"

#include <map>

namespace game {

class FieldItem;
class GeneBase;
class ILinkable;
class LevelManager;
class LinkManager;
enum class EItemTag : std::int32_t;
struct ConnectorGeneConfiguration;
struct ConnectorTowerConfiguration;
struct DamageInfo;
struct TowerTagConfiguration;

struct ConnectorRules {
    // Makes a connector of the unit that wears it.
    static constexpr std::string_view BeaconCoatingId = "P_LaserCoating";

    static std::int32_t GetApplicationCount(std::int32_t transmissionTimes) {
        return std::max(1, transmissionTimes);
    }
    static bool IsConnectorGeneId(std::string_view id);
    static bool IsConnectorGene(const GeneBase* gene);
    static bool MakesConnectors(std::string_view id) {
        return IsConnectorGeneId(id) || id == BeaconCoatingId;
    }
    // The effects of some genes never travel through a connector.
    static bool IsGeneConnectorOutputAllowed(std::string_view contentId);
    static bool IsSourceAllowed(const SceneObject* source, bool allowRootMechanic);
};

enum class ConnectorKind : std::int32_t { Gene, Dragon, ArmorTower, Terrain };

struct ConnectorSource {
    Ref<SceneObject> Owner;
    EntityHandle Entity;
    ConnectorKind Kind = ConnectorKind::Gene;
    // Of an armor connector tower, in percent.
    float BaseNegateChance = 0;
    float TagNegateChance = 0;
    // A tower waits for its mechanic.
    bool AbilityActive = false;
};

// Joins everything that is linked to a connector into one network, in which each member is linked to every
// other. It also carries what armor connectors do, and the armor that coated units share.
class ConnectorRuntimeService : public Receiver {
public:
    static constexpr std::string_view ConnectorNegateSourceKey = "QORU.Connector.ArmorRoot";

    explicit ConnectorRuntimeService(const StatusSession& session) : session_(session) {}
    void Dispose();

    // ---- connectors
    bool TryRegisterGene(GeneBase* gene, const ConnectorGeneConfiguration& configuration);
    bool TryRegisterTower(TowerBase* tower, const ConnectorTowerConfiguration& configuration);
    // A valid handle protects a newer registration of the same object.
    void RemoveSource(std::int32_t objectId, EntityHandle expectedEntity);
    void Activate(EntityHandle entity);
    void Deactivate(EntityHandle entity);
    void SetDragonConnectable(bool isConnectable);
    bool IsActiveDragon(const SceneObject* owner, const LinkManager* manager) const;
    void SetWeaponSkillEffectApplicationCount(std::int32_t count) {
        applicationCount_ = ConnectorRules::GetApplicationCount(count);
    }
    std::int32_t WeaponSkillEffectApplicationCount() const { return applicationCount_; }
    std::int32_t ApplicationCount() const { return applicationCount_; }

    // ---- networks
    // Once in each link update, after the direct links.
    void ApplyConnectorNetworks(LinkManager* manager);
    // The unit is in a network that reaches the dragon.
    bool IsInDragonNetwork(const SceneObject* unit) const;
    std::int32_t LinkedCoatingArmorGrantCount() const {
        return static_cast<std::int32_t>(linkedCoatingArmorGrants_.size());
    }

    // ---- armor connectors
    // Moves what the unit's armor has left of a hit onto the sturdiest linked armor connector gene.
    bool TryTransferPostArmorDamage(ILinkable* protectedUnit, DamageInfo& hit);
    bool TryConfigureTag(TowerBase* tower, const TowerTagConfiguration& configuration,
                         std::vector<EItemTag>& affectedTags);
    void RefreshTag(TowerBase* tower);
    bool TryGetTagEffectState(TowerBase* tower, std::int32_t applicationIndex, std::int32_t& state) const;
    std::int32_t GetConnectorTagEffectState(TowerBase* tower, std::int32_t applicationIndex) const;

private:
    class Networks;

    struct LinkedCoatingArmorGrant {
        Ref<SceneObject> Target, Source;
        EntityHandle TargetEntity, SourceEntity;
        std::int32_t Armor = 0;
    };

    ConnectorSource* FindByEntity(EntityHandle entity);
    // Null unless it is a registered armor connector tower, and still the same unit.
    const ConnectorSource* FindArmorTower(const TowerBase* tower) const;
    bool IsSameUnit(const ConnectorSource& source) const;
    bool IsActiveConnector(const ConnectorSource& source, const LinkManager& manager) const;
    ConnectorSource& Register(SceneObject& owner, ConnectorKind kind);
    void SetNegateChance(const ConnectorSource& source, float chance) const;
    void ClearDragonMarks();
    void ApplyPocketAdjacency(LinkManager& manager);
    void RegisterLinkedCoatingArmorGrant(SceneObject& target, SceneObject& source);
    void RegisterDirectCoatingArmorGrants(const LinkManager& manager);
    void EnsureConnectorLevelSubscription();
    void GrantLinkedCoatingArmor();

    const StatusSession& session_;
    // By the instance ids of their objects.
    std::map<std::int32_t, ConnectorSource> connectorSources_;
    std::map<std::int32_t, Ref<FieldItem>> connectorDragonMarks_;
    std::vector<LinkedCoatingArmorGrant> linkedCoatingArmorGrants_;
    Ref<LevelManager> connectorLevelManager_;
    Subscription combatStart_;
    std::int32_t applicationCount_ = 1;
    bool disposed_ = false;
};

}  // namespace game
