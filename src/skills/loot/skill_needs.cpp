#include "skills/loot/skill_needs.h"

#include "catalog/black_board/game_black_board.h"
#include "catalog/records/brings.h"
#include "combat/content/genes/gene_definition.h"
#include "combat/content/rules/link_effect_targets.h"
#include "combat/content/towers/tower_mechanism_definition.h"
#include "core/vocabulary/item_family.h"
#include "economy/shop_item_pool.h"
#include "economy/storage_box_controller.h"
#include "engine/base/holds.h"
#include "engine/scene/world.h"
#include "player/tower_weapon.h"
#include "player/weapon_manager.h"
#include "player/weapon_skill_data_catalog.h"
#include "player/weapon_skill_runtime.h"
#include "skills/bonds/skill_bond_data.h"
#include "skills/skill_data_manager.h"
#include "skills/skill_manager.h"

#include <algorithm>

namespace game {
namespace {

using Explained = MechanismExplanationType;

// A gun, trap or wall, or else a charm.
struct Item {
    const TowerDataSO* tower = nullptr;
    const GeneDataSO* gene = nullptr;
    // Others bring what it only uses.
    bool isHelped = false;

    bool Brings(Explained deed) const {
        return tower ? game::Brings(*tower, deed, isHelped) : game::Brings(*gene, deed, isHelped);
    }
    GeneDefinition GeneRules() const {
        GeneRuntimeDefinition rules;
        GeneRuntimeDefinition::TryParse(gene->ID, gene->MechParams, rules);
        return rules.definition;
    }
    LinkedProjectileRuleSet ShotRules() const {
        if (gene) return GeneRules().linkedProjectiles;
        TowerMechanismDefinition rules;
        TowerMechanismDefinition::TryParse(tower->ID, tower->MechParams, rules);
        return rules.directTowerProjectile.value_or(LinkedProjectileRuleSet());
    }
};

bool IsGuard(const Item& item) {
    return item.tower && GuardTowerConfiguration::Table().TryFindRow(item.tower->ID, 0);
}

bool IsLaserGun(const Item& item) {
    return item.tower && item.tower->IsGun() && IsOfFamily(item.tower->Tags, EItemTag::Laser);
}

bool Explodes(const Item& item) {
    return item.Brings(Explained::Explosion);
}

bool IsFixedAsset(const Item& item) {
    std::int32_t coins = 0;
    return item.gene && StorageBoxController::TryResolveFixedAssetCoinValue(item.gene->ID, coins);
}

bool KnocksBack(const Item& item) {
    using enum LinkedProjectileRuleKind;
    if (item.tower && item.tower->BulletImpulseStrenth > 0) return true;
    if (item.gene) {
        const AttributeContributionSet attributes = item.GeneRules().attributes;
        for (std::int32_t i = 0; i < attributes.count; ++i)
            if (attributes.Get(i).property == EUnitProperty::BulletImpulseStrenth) return true;
    }
    const LinkedProjectileRuleSet shots = item.ShotRules();
    for (std::int32_t i = 0; i < shots.count; ++i)
        if (Holds(std::initializer_list{ImpulseStrength, ImpulseByProviderWeight, BalloonSizeExplosion,
                                        ExplosionKnockbackOnFirstHit},
                  shots.Get(i).kind))
            return true;
    return false;
}

struct Row {
    ESkillNeed need;
    bool (*isBroughtBy)(const Item& item);
};

// A gun in her hand is no item's to bring, and has a rule of its own.
constexpr Row kRows[] = {
    {ESkillNeed::Acid, [](const Item& item) { return item.Brings(Explained::AcidPool); }},
    {ESkillNeed::CommonItem,
     [](const Item& item) {
         return item.tower ? item.tower->RankLevel == EItemRarity::Rank1 : item.gene->RankLevel == 0;
     }},
    {ESkillNeed::Connector,
     [](const Item& item) {
         return item.tower ? ConnectorTowerConfiguration::Table().TryFindRow(item.tower->ID, 0) != nullptr
                           : LinkEffectTargetRules::IsConnectorGene(item.gene->ID);
     }},
    {ESkillNeed::Explosion, &Explodes},
    {ESkillNeed::FamilyGun, [](const Item& item) { return item.tower && item.tower->IsGun(); }},
    {ESkillNeed::FixedAsset, &IsFixedAsset},
    {ESkillNeed::Frost, [](const Item& item) { return item.Brings(Explained::Freeze); }},
    // A seed stays one until somebody ripens it.
    {ESkillNeed::Fruit, [](const Item& item) { return item.Brings(Explained::Fruit); }},
    {ESkillNeed::Guard, &IsGuard},
    // No bomb of the princess's is one.
    {ESkillNeed::GunExplosion, &Explodes},
    {ESkillNeed::Knockback, &KnocksBack},
    // What guards shoot hits like any laser, but neither pierces nor bounces.
    {ESkillNeed::Laser, [](const Item& item) { return IsLaserGun(item) && !IsGuard(item); }},
    {ESkillNeed::LaserHit, &IsLaserGun},
    {ESkillNeed::Lava, [](const Item& item) { return item.Brings(Explained::Lava); }},
    {ESkillNeed::Mana, [](const Item& item) { return item.Brings(Explained::Mana); }},
    {ESkillNeed::Mark, [](const Item& item) { return IsGuard(item) && item.Brings(Explained::Mark); }},
    {ESkillNeed::Orbit,
     [](const Item& item) { return item.tower && LinkEffectTargetRules::SendsBulletsRound(item.tower->ID); }},
    {ESkillNeed::Phantom, [](const Item& item) { return item.Brings(Explained::Shadow); }},
    {ESkillNeed::Poison, [](const Item& item) { return item.Brings(Explained::Poisoned); }},
    {ESkillNeed::Rage, [](const Item& item) { return item.Brings(Explained::Rage); }},
    {ESkillNeed::Seed, [](const Item& item) { return item.Brings(Explained::Seed); }},
    {ESkillNeed::Sheep, [](const Item& item) { return item.Brings(Explained::Sheep); }},
    {ESkillNeed::Spike, [](const Item& item) { return item.Brings(Explained::Spike); }},
    {ESkillNeed::StrayLaser,
     [](const Item& item) {
         const auto* laser =
             item.tower ? LaserTowerConfiguration::Table().TryFindFixed(item.tower->ID) : nullptr;
         return laser && laser->useRandomDirection;
     }},
    {ESkillNeed::Wall, [](const Item& item) { return item.tower && item.tower->IsWall > 0; }},
    {ESkillNeed::Wound, [](const Item& item) { return item.Brings(Explained::Wound); }},
};

// Her wand is one, and so is what a survivor holds.
bool HoldsGun() {
    const GameBlackBoard* board = GameBlackBoard::TryGetExisting();
    const World* world = World::TryCurrent();
    return !world || world->FindFirst<TowerWeapon>(true) ||
           (board && board->GetGameMode() == EGameMode::Survivor);
}

// A survivor has left it at home.
bool IsBroughtByWeapon(ESkillNeed need) {
    const GameBlackBoard* board = GameBlackBoard::TryGetExisting();
    const WeaponManager* weapons = WeaponManager::TryGetExisting();
    if (!board || !weapons || board->GetGameMode() == EGameMode::Survivor) return false;
    const Ref<WeaponDataSO> weapon = board->GetWeaponData(weapons->CurrentWeaponID());
    return weapon && Holds(weapon->Brings, need);
}

// A pick of a pure run brings the cards of its family, though it may be a charm.
bool IsOfFamilyOf(const SkillDataSO& skill, const std::string& gunId) {
    const auto gun = GameBlackBoard::TowersSO.Find(gunId);
    return gun && std::ranges::any_of(skill.ItemTags,
                                      [&](EItemTag family) { return IsOfFamily((*gun)->Tags, family); });
}

bool OwnsToken(EItemTag family) {
    const ShopItemPool* pool = ShopItemPool::TryFind();
    return !pool || !pool->tokenSystemEnabled || Holds(pool->tokenList, family);
}

bool IsBroughtBySkills(ESkillNeed need) {
    const SkillManager* skills = SkillManager::TryGetExisting();
    return skills && std::ranges::any_of(skills->GetAllSkills(), [&](const auto& skill) {
               return skill && skill->SkillData() && Holds(skill->SkillData()->Brings, need);
           });
}

}  // namespace

bool SkillNeeds::AreMetFor(const SkillDataSO& skill) {
    if (const WeaponSkillDataSO* ofWeapon = WeaponSkillDataCatalog::GetSkillData(skill.ID))
        return WeaponSkillRuntimeFactory::IsOfUse(*ofWeapon);
    return AreMetFor(skill, {}) ||
           std::ranges::any_of(SkillBondDataCatalog::GetAllSkillBondDatas(), [&](const auto& bond) {
               return !bond->Brings.empty() && Holds(bond->SkillIDs, skill.ID) &&
                      SkillBondAvailability::IsUnlocked(bond.Get()) && HelpsBond(skill, *bond);
           });
}

bool SkillNeeds::HelpsBond(const SkillDataSO& skill, const SkillBondDataSO& bond) {
    const SkillManager* owned = SkillManager::TryGetExisting();
    return AreMetFor(skill, bond.Brings) && std::ranges::all_of(bond.SkillIDs, [&](const std::string& id) {
               if (id == skill.ID || (owned && owned->FindSkillById(id))) return true;
               // One that is of use alone comes first.
               const SkillDataSO* other = SkillDataManager::GetPersistentSkillData(id);
               return other && !AreMetFor(*other, {}) && AreMetFor(*other, bond.Brings);
           });
}

bool SkillNeeds::AreMetFor(const SkillDataSO& skill, std::span<const ESkillNeed> brought) {
    if (skill.Needs.empty() && skill.NeededItem.empty()) return true;
    ItemsToBeHad items(skill.ItemTags);
    return (skill.NeededItem.empty() || Holds(brought, ESkillNeed::Anything) ||
            items.Contain(skill.NeededItem)) &&
           std::ranges::all_of(skill.Needs, [&](ESkillNeed need) {
               return Holds(brought, need) || IsMet(need, skill, items);
           });
}

bool SkillNeeds::IsMet(ESkillNeed need, const SkillDataSO& skill, ItemsToBeHad& items) {
    if (need == ESkillNeed::Anything) return true;
    if (need == ESkillNeed::GunInHand) return HoldsGun();
    // Few other items knock back, and who never buys heavy ones has hardly met any.
    const bool mustBeOwned = need == ESkillNeed::Knockback && !OwnsToken(EItemTag::Heavy);
    const auto helps = [&](const std::string& id) {
        return (need != ESkillNeed::FamilyGun || IsOfFamilyOf(skill, id)) &&
               (mustBeOwned ? items.IsOwned(id) : items.Contain(id));
    };
    // A skill that brings what it needs only wants somebody who uses that.
    return std::ranges::any_of(ItemsFor(need, Holds(skill.Brings, need)), helps) || IsBroughtBySkills(need) ||
           IsBroughtByWeapon(need);
}

const std::vector<std::string>& SkillNeeds::ItemsFor(ESkillNeed need, bool areHelped) {
    const auto [found, isNew] = items_.try_emplace({need, areHelped});
    const Row* row = std::ranges::find(kRows, need, &Row::need);
    if (!isNew || row == std::end(kRows)) return found->second;
    for (const auto& [id, tower] : GameBlackBoard::TowersSO)
        if (row->isBroughtBy({.tower = tower.Get(), .isHelped = areHelped})) found->second.push_back(id);
    for (const auto& [id, gene] : GameBlackBoard::GenesSO)
        if (row->isBroughtBy({.gene = gene.Get(), .isHelped = areHelped})) found->second.push_back(id);
    return found->second;
}

}  // namespace game
