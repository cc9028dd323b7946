#include "combat/content/rules/link_effect_targets.h"

#include "catalog/records/gene_data.h"
#include "catalog/records/tower_data.h"

namespace game {

LinkEffectTargetMask LinkEffectTargetRules::GetSourceMask(const EntityDataSO* record) {
    if (const auto* tower = dynamic_cast<const TowerDataSO*>(record))
        return static_cast<LinkEffectTargetMask>(tower->LinkEffectTargetMask);
    if (const auto* gene = dynamic_cast<const GeneDataSO*>(record)) return gene->LinkEffectTargetMask;
    return LinkEffectTargetMask::None;
}

LinkEffectTargetMask LinkEffectTargetRules::GetTargetMask(const EntityDataSO* record) {
    using Mask = LinkEffectTargetMask;
    if (const auto* tower = dynamic_cast<const TowerDataSO*>(record))
        return tower->IsWall < 1 ? Mask::WeaponTower : Mask::WallTower;
    if (const auto* gene = dynamic_cast<const GeneDataSO*>(record))
        return IsConnectorGene(gene->ID) ? Mask::ConnectorGene : Mask::NonConnectorGene;
    return Mask::None;
}

bool LinkEffectTargetRules::IsConnectorGene(std::string_view contentId) {
    return contentId.starts_with("P_Connector") || contentId == "P_ArmorConnector";
}

bool LinkEffectTargetRules::CanApply(const EntityDataSO* source, const EntityDataSO* target) {
    return (static_cast<std::int32_t>(GetSourceMask(source)) &
            static_cast<std::int32_t>(GetTargetMask(target))) != 0;
}

}  // namespace game
