#pragma once

#include <vector>
#include "combat/ability_system/values/handles.h"
#include "combat/statuses/status_session.h"

namespace game {

enum class EItemTag : std::int32_t;
struct TowerTagConfiguration;
class TowerBase;
class GeneBase;
class ILinkable;
struct ConnectorGeneConfiguration;
struct ConnectorTowerConfiguration;
struct DamageInfo;

struct ConnectorRules {
    static bool IsConnectorGeneId(std::string_view id) {
        return id.starts_with("P_Connector") || id == "P_ArmorConnector";
    }
    // UNBUILT: must refuse the genes whose effects never travel through a connector.
    static bool IsSourceAllowed(const SceneObject* source, bool /*allowRootMechanic*/) {
        return source != nullptr;
    }
};

// Joins everything that is linked to a connector into one network.
class ConnectorRuntimeService {
public:
    explicit ConnectorRuntimeService(const StatusSession&) {}

    // UNBUILT: must register a connector gene.
    bool TryRegisterGene(GeneBase*, const ConnectorGeneConfiguration&) { return false; }
    // UNBUILT: must register the dragon or an armor connector.
    bool TryRegisterTower(TowerBase*, const ConnectorTowerConfiguration&) { return false; }
    // UNBUILT: must forget the connector.
    void RemoveSource(std::int32_t /*objectId*/, EntityHandle /*expected*/) {}
    // UNBUILT: must say whether the dragon works as a connector.
    bool IsActiveDragon(const SceneObject*, const LinkManager*) const { return false; }
    // UNBUILT: must rebuild all networks.
    void ApplyConnectorNetworks(LinkManager*) {}
    // UNBUILT: must pass the damage on to a linked armor connector.
    bool TryTransferPostArmorDamage(ILinkable*, DamageInfo&) { return false; }
    // UNBUILT: must refresh an armor connector's chance to negate damage.
    void RefreshTag(TowerBase*) {}
    // UNBUILT: must drop everything and do nothing from then on.
    void Dispose() {}
    // UNBUILT: must let the weapon skill's connector work so many times.
    void SetWeaponSkillEffectApplicationCount(std::int32_t /*count*/) {}
    // UNBUILT: must let the dragon work as a connector.
    void SetDragonConnectable(bool /*isConnectable*/) {}
    // UNBUILT: these two must switch the entity's part on and off.
    void Activate(EntityHandle) {}
    void Deactivate(EntityHandle) {}
    // UNBUILT: these two must answer true for a tower whose tag effect is this service's.
    bool TryConfigureTag(TowerBase*, const TowerTagConfiguration&, std::vector<EItemTag>& /*affectedTags*/) {
        return false;
    }
    bool TryGetTagEffectState(const TowerBase*, std::int32_t /*applyIndex*/, std::int32_t& /*state*/) const {
        return false;
    }
};

}  // namespace game
