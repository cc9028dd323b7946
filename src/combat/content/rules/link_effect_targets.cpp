#include "combat/content/rules/link_effect_targets.h"

#include "catalog/records/gene_data.h"
#include "catalog/records/tower_data.h"

#include <algorithm>

namespace game {
namespace {

// Genes whose whole gift is for what flies, or for the phantoms that fire it. Traps have neither.
constexpr std::string_view kGenesForShots[] = {
    "P_Balloon",    "P_CrownofGuns",   "P_DominionCrown", "P_GildedShadow",     "P_IcePrismMirror",
    "P_IronRuler",  "P_LeadShadow",    "P_LuckyClip",     "P_MultiBarrel",      "P_SagePaddle",
    "P_ShadowBell", "P_ShadowClip",    "P_ShadowMaker",   "P_ShadowRefraction", "P_SmoothCoating",
    "P_TTPaddle",   "P_ToxicRicochet", "P_Tracker",       "P_TriangleRuler",    "P_WindborneBarrel",
};

bool IsTrap(const EntityDataSO* record) {
    const auto* tower = dynamic_cast<const TowerDataSO*>(record);
    return tower && std::ranges::count(tower->MechanismExplanationTypes, MechanismExplanationType::Trap) > 0;
}

}  // namespace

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
    const bool isMeant = (static_cast<std::int32_t>(GetSourceMask(source)) &
                          static_cast<std::int32_t>(GetTargetMask(target))) != 0;
    return isMeant && !(IsTrap(target) && std::ranges::count(kGenesForShots, source->ID) > 0);
}

}  // namespace game
