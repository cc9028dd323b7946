/*
 * Decides by bit masks whether the link effects of one record reach another. The source side is
 * the mask stored in the record; the target side is one broad kind joined with narrower kinds
 * worked out from the record's stats and the configuration tables. One common bit is enough.
 * Records are told apart by dynamic_cast, so null or a record that is neither tower nor gene has
 * no bits and matches nothing.
 */
#include "combat/content/rules/link_effect_targets.h"

#include "catalog/records/gene_data.h"
#include "catalog/records/tower_data.h"
#include "combat/content/genes/item_configurations.h"
#include "combat/content/towers/mana_configuration.h"
#include "combat/content/towers/tower_mechanic_configuration.h"

#include <algorithm>

namespace game {
namespace {

bool Explains(const TowerDataSO& tower, MechanismExplanationType mechanism) {
    return std::ranges::count(tower.MechanismExplanationTypes, mechanism) > 0;
}

// The kinds that lie within those of GetTargetMask.
std::int32_t NarrowKindsOf(const EntityDataSO* record) {
    using Mask = LinkEffectTargetMask;
    std::int32_t kinds = 0;
    const auto add = [&](Mask kind, bool isOne) {
        if (isOne) kinds |= static_cast<std::int32_t>(kind);
    };
    if (const auto* tower = dynamic_cast<const TowerDataSO*>(record)) {
        // A tower with IsWall below 1 counts as a weapon. The next kinds narrow this step by step:
        // traps drop out of the shooters, wave senders out of those with bullets, and circling
        // bullets out of the free ones.
        const bool isWeapon = tower->IsWall < 1;
        const bool shoots = isWeapon && !Explains(*tower, MechanismExplanationType::Trap);
        const bool sendsBullets = shoots && !LinkEffectTargetRules::SendsWaves(tower->ID);
        add(Mask::ShootingTower, shoots);
        add(Mask::BulletTower, sendsBullets);
        add(Mask::FreeBulletTower, sendsBullets && !LinkEffectTargetRules::SendsBulletsRound(tower->ID));
        // Traps stay in here if they have a range, since this asks for a weapon and not for a
        // shooter.
        add(Mask::RangedTower, isWeapon && tower->AttackRange > 0);
        add(Mask::GuardTower, isWeapon && Explains(*tower, MechanismExplanationType::Guard));
        // Walls can be rare too. Towers compare with an enumerator and genes with a plain number,
        // so the two limits must be kept in step by hand.
        add(Mask::RareItem, tower->RankLevel > EItemRarity::Rank2);
    } else if (const auto* gene = dynamic_cast<const GeneDataSO*>(record)) {
        add(Mask::RareItem, gene->RankLevel > 1);
        // The result is null for genes that the table doesn't hold, hence the check before the
        // kind is read.
        const auto* economy = EconomyChargeConfiguration::Table().TryFindFixed(gene->ID);
        add(Mask::Safe, economy && economy->kind == EconomyGeneKind::Safe);
    }
    return kinds;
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

bool LinkEffectTargetRules::SendsWaves(std::string_view towerId) {
    const auto* mechanic = TowerMechanicConfiguration::Table().TryFindFixed(towerId);
    return mechanic && mechanic->SendsWaves();
}

bool LinkEffectTargetRules::SendsBulletsRound(std::string_view towerId) {
    const auto* mana = ManaMechanicConfiguration::Table().TryFindFixed(towerId);
    return mana && mana->SendsBulletsRound();
}

bool LinkEffectTargetRules::IsConnectorGene(std::string_view contentId) {
    // Case matters, and only the first test is by prefix: "P_Connector7" passes, while
    // "P_ArmorConnector" must match as a whole.
    return contentId.starts_with("P_Connector") || contentId == "P_ArmorConnector";
}

bool LinkEffectTargetRules::CanApply(const EntityDataSO* source, const EntityDataSO* target) {
    // A trap, for example, gets WeaponTower but no ShootingTower, so a source meant for weapons
    // reaches it and one meant for shooters alone doesn't.
    const std::int32_t kinds = static_cast<std::int32_t>(GetTargetMask(target)) | NarrowKindsOf(target);
    return (static_cast<std::int32_t>(GetSourceMask(source)) & kinds) != 0;
}

}  // namespace game
