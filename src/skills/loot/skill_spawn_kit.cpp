#include "skills/loot/skill_spawn_kit.h"

#include "catalog/black_board/game_black_board.h"
#include "combat/content/genes/gene_definition.h"
#include "combat/content/rules/link_effect_targets.h"
#include "combat/content/towers/tower_mechanism_definition.h"
#include "economy/combinable_unit.h"
#include "economy/combination_manager.h"
#include "economy/items_to_be_had.h"
#include "economy/shop_item_pool.h"
#include "economy/storage_box_controller.h"
#include "engine/base/holds.h"
#include "engine/base/random.h"
#include "engine/base/text.h"
#include "meta/token_unlock_state.h"
#include "player/tower_weapon.h"
#include "player/weapon_skill_reward_catalog.h"
#include "skills/hud/skill_inventory_system.h"
#include "skills/hud/skill_item_ui.h"
#include "skills/loot/loot_chest_determinism.h"
#include "skills/skill_manager.h"
#include "skills/skill_ui_manager.h"

#include <algorithm>
#include <numeric>

namespace game {
namespace {

// The first key of each kind of draw. Saved chests rely on them.
constexpr std::int32_t kRarityDraw = 0, kSkillDraw = 1, kTokenDraw = 100;
constexpr std::int32_t kSeededAttemptsPerOption = 8, kRandomAttemptsPerOption = 3;

std::int32_t CountOf(const SkillDataList& records) {
    return static_cast<std::int32_t>(records.size());
}

void SortById(SkillDataList& records) {
    std::ranges::stable_sort(records, OrdinalLess(),
                             [](const auto& record) { return std::string_view(record->ID); });
}

bool HoldsId(const SkillDataList& records, std::string_view id) {
    return std::ranges::any_of(records, [&](const auto& record) { return record->ID == id; });
}

bool IsCapped(const SkillDataSO& record) {
    const SkillUIManager* ui = SkillUIManager::TryGetExisting();
    const SkillInventorySystem* inventory = ui ? ui->SkillInventorySystem() : nullptr;
    const SkillItemUI* slot = inventory ? inventory->GetSkillItemByID(record.ID) : nullptr;
    return slot && slot->Stack() >= record.MaxStack;
}

// From 1; 0 when the roll lies above all chances together. Chances that make more than 1 together, such as
// the percentages of the level's rounds, are taken as shares.
std::int32_t RarityOf(float roll, std::span<const float> rarities) {
    roll *= std::max(1.0f, std::accumulate(rarities.begin(), rarities.end(), 0.0f));
    float sum = 0;
    for (std::size_t i = 0; i < rarities.size(); ++i) {
        sum += rarities[i];
        if (roll <= sum) return static_cast<std::int32_t>(i) + 1;
    }
    return 0;
}

SkillDataList CandidatesFor(std::int32_t rarity, const SkillDataList& offered) {
    if (rarity == 0) return {};
    SkillDataList candidates = SkillSpawnKit::GetSkillDataListByRarity(rarity);
    std::erase_if(candidates,
                  [&](const auto& record) { return HoldsId(offered, record->ID) || IsCapped(*record); });
    return candidates;
}

SkillDataList TokensNotOwned() {
    SkillDataList tokens;
    const SkillManager* skills = SkillManager::TryGetExisting();
    if (const SkillDataManager* store = SkillDataManager::TryGetExisting())
        for (const auto& [id, token] : store->TokenDataDict())
            if (!skills || !skills->HasSkillById(id)) tokens.push_back(token);
    return SkillSpawnKit::ApplyRuntimeSkillFilters(std::move(tokens));
}

// Cards that are about a single item.
constexpr std::pair<std::string_view, const char*> kItemOfCard[] = {
    {"S_BulletproofChip", "P_TemperedGlass"},  {"S_DamagedSensor", "P_ElectronicScale"},
    {"S_GoldenArmor", "P_CoinAmulet"},         {"S_ManaTube", "P_GoldenAlchemicPot"},
    {"S_PureWater", "P_DiamondCoating"},       {"S_StarDust", "P_BlackHoleDriver"},
    {"S_UnbreakableMirror", "P_GlassCoating"}, {"S_VenetianBlinds", "P_SplitLens"}};

// What an item is or does, as its mechanism says.
bool IsWall(const TowerDataSO* tower, const GeneDataSO*) {
    return tower && tower->IsWall > 0;
}
bool IsGuard(const TowerDataSO* tower, const GeneDataSO*) {
    return tower && GuardTowerConfiguration::Table().TryFindRow(tower->ID, 0);
}
bool Marks(const TowerDataSO* tower, const GeneDataSO* gene) {
    return IsGuard(tower, gene) && Holds(tower->MechanismExplanationTypes, MechanismExplanationType::Mark);
}
bool RaisesPhantoms(const TowerDataSO* tower, const GeneDataSO* gene) {
    if (tower)
        return IsGuard(tower, gene) &&
               Holds(tower->MechanismExplanationTypes, MechanismExplanationType::Shadow);
    GeneRuntimeDefinition definition;
    return GeneRuntimeDefinition::TryParse(gene->ID, gene->MechParams, definition) &&
           definition.definition.guard && definition.definition.guard->phantomSpawnInterval > 0;
}
bool FiresLasers(const TowerDataSO* tower, const GeneDataSO*) {
    return tower && LaserTowerConfiguration::Table().TryFindRow(tower->ID, 0);
}
bool Connects(const TowerDataSO* tower, const GeneDataSO* gene) {
    return tower ? ConnectorTowerConfiguration::Table().TryFindRow(tower->ID, 0) != nullptr
                 : LinkEffectTargetRules::IsConnectorGene(gene->ID);
}
bool HasOrbits(const TowerDataSO* tower, const GeneDataSO*) {
    using enum ManaMechanicKind;
    constexpr ManaMechanicKind kOrbits[] = {MagFlowGun, MagPolestar, MagVortexCannon, AstralAegis};
    TowerMechanismDefinition definition;
    return tower && TowerMechanismDefinition::TryParse(tower->ID, tower->MechParams, definition) &&
           definition.manaMechanic && Holds(kOrbits, definition.manaMechanic->kind);
}
bool IsFixedAsset(const TowerDataSO*, const GeneDataSO* gene) {
    std::int32_t coins = 0;
    return gene && StorageBoxController::TryResolveFixedAssetCoinValue(gene->ID, coins);
}

bool IsCommon(const TowerDataSO* tower, const GeneDataSO* gene) {
    return tower ? tower->RankLevel == EItemRarity::Rank1 : gene->RankLevel == 0;
}

// Cards that are about a kind of item. The family's token, which such a card needs, may have come with an
// item of another kind.
struct CardSubject {
    std::string_view card;
    bool (*isMeant)(const TowerDataSO* tower, const GeneDataSO* gene);
};
constexpr CardSubject kCardSubjects[] = {{"S_SorceryFragments", &HasOrbits},
                                         {"S_GiftVoucher", &IsCommon},
                                         {"S_Amber", &IsWall},
                                         {"S_HedgehogSkin", &IsWall},
                                         {"S_Kunai", &IsWall},
                                         {"S_PressedBrick", &IsWall},
                                         {"S_RustyKnife", &IsWall},
                                         {"S_SeaUrchin", &IsWall},
                                         {"S_Alarm", &IsGuard},
                                         {"S_ChargeBanner", &IsGuard},
                                         {"S_Nest", &IsGuard},
                                         {"S_PatrolMap", &IsGuard},
                                         {"S_ShadowPet", &IsGuard},
                                         {"S_SwarmNetwork", &IsGuard},
                                         {"S_TumblerToy", &IsGuard},
                                         {"S_WarDrum", &IsGuard},
                                         {"S_CommandWhistle", &Marks},
                                         {"S_DoubleYolk", &RaisesPhantoms},
                                         {"S_PuppetStrings", &RaisesPhantoms},
                                         {"S_InfinityMirror", &FiresLasers},
                                         {"S_Kaleidoscope", &FiresLasers},
                                         {"S_LaserScalpel", &FiresLasers},
                                         {"S_Magnifier", &FiresLasers},
                                         {"S_RemoteControl", &FiresLasers},
                                         {"S_Skillet", &FiresLasers},
                                         {"S_TwinStars", &Connects},
                                         {"S_BigPolicy", &IsFixedAsset},
                                         {"S_OffshoreVault", &IsFixedAsset}};

bool CanHave(const CardSubject& subject) {
    ItemsToBeHad items;
    return std::ranges::any_of(GameBlackBoard::TowersSO,
                               [&](const auto& tower) {
                                   return subject.isMeant(tower.second.Get(), nullptr) &&
                                          items.Contain(tower.first);
                               }) ||
           std::ranges::any_of(GameBlackBoard::GenesSO, [&](const auto& gene) {
               return subject.isMeant(nullptr, gene.second.Get()) && items.Contain(gene.first);
           });
}

bool KnocksBack(const std::string& id) {
    constexpr std::string_view kByRule[] = {"P_HeavyKettlebell", "P_Kettlebell", "P_MetalBubble",
                                            "T_BalloonGun"};
    const auto* gun = GameBlackBoard::TowersSO.Find(id);
    return (gun && (*gun)->BulletImpulseStrenth > 0) || std::ranges::find(kByRule, id) != std::end(kByRule);
}

// Hardly anything does but heavy items. A player without them may still own one of the others.
bool CanKnockBack() {
    const ShopItemPool* pool = SkillSpawnKit::GetShopItemPool();
    if (!pool || !pool->tokenSystemEnabled || Holds(pool->tokenList, EItemTag::Heavy)) return true;
    const CombinationManager* combinations = CombinationManager::TryGetExisting();
    return combinations && std::ranges::any_of(combinations->PlayerTakenUnits, [](const auto& unit) {
               return unit && KnocksBack(unit->ID());
           });
}

// What a card is about may be locked, or not among the picks of a pure run. The medal quickens only guns in
// her hands: her wand is one, and so is what a survivor holds.
bool HelpsNobody(const SkillDataSO& record) {
    const std::string_view id = record.ID;
    const auto* named = std::ranges::find(kItemOfCard, id, [](const auto& row) { return row.first; });
    if (named != std::end(kItemOfCard)) {
        const ShopItemPool* pool = SkillSpawnKit::GetShopItemPool();
        return pool && !(pool->IsItemUnlocked(named->second) && ItemsToBeHad().Contain(named->second));
    }
    const auto* subject = std::ranges::find(kCardSubjects, id, &CardSubject::card);
    if (subject != std::end(kCardSubjects)) return !CanHave(*subject);
    // It lets frozen enemies be knocked back, which no item of the Freeze family does.
    if (id == "S_FrostYoYo") return !CanKnockBack();
    if (id != "S_AtrocityMedal") return false;
    const GameBlackBoard* board = GameBlackBoard::TryGetExisting();
    const World* world = World::TryCurrent();
    return world && !world->FindFirst<TowerWeapon>(true) &&
           !(board && board->GetGameMode() == EGameMode::Survivor);
}

void LogOffer(const SkillDataList& offer) {
    std::vector<std::string> ids;
    for (const auto& record : offer) ids.push_back(record->ID);
    GameLog::LogInfo("skillOptions：" + Join(ids, ", "));
}

}  // namespace

SkillDataList SkillSpawnKit::GenerateDeterministicSkill(std::int32_t count, std::span<const float> rarities,
                                                        const LootChestSeedContext* context) {
    SkillDataList offer;
    // The count may come from a saved file; no offer is longer than the catalogue.
    const SkillDataManager* store = SkillDataManager::TryGetExisting();
    constexpr std::int32_t kMostOptions = 1000;
    const std::int32_t attempts = store ? kSeededAttemptsPerOption * std::clamp(count, 0, kMostOptions) : 0;
    for (std::int32_t attempt = 1; attempt <= attempts && CountOf(offer) < count; ++attempt) {
        const std::int32_t rarityKeys[] = {kRarityDraw, CountOf(offer), attempt};
        const std::int32_t rarity =
            RarityOf(LootChestDeterminism::ContextValue01(context, rarityKeys), rarities);
        SkillDataList candidates = CandidatesFor(rarity, offer);
        if (candidates.empty()) continue;
        SortById(candidates);
        const std::int32_t pickKeys[] = {kSkillDraw, rarity, CountOf(offer), attempt};
        const std::int32_t index =
            LootChestDeterminism::ContextRange(context, 0, CountOf(candidates), pickKeys);
        offer.push_back(candidates[static_cast<std::size_t>(index)]);
    }
    LogOffer(offer);
    return offer;
}

SkillDataList SkillSpawnKit::GenerateDeterministicToken(std::int32_t count,
                                                        const LootChestSeedContext* context) {
    SkillDataList candidates = TokensNotOwned();
    SortById(candidates);
    if (count >= CountOf(candidates)) return candidates;
    SkillDataList offer;
    while (CountOf(offer) < count) {
        // Every attempt succeeds, so its number is the number of tokens drawn.
        const std::int32_t keys[] = {kTokenDraw, CountOf(offer), CountOf(offer)};
        const auto drawn =
            candidates.begin() + LootChestDeterminism::ContextRange(context, 0, CountOf(candidates), keys);
        offer.push_back(*drawn);
        candidates.erase(drawn);
    }
    return offer;
}

SkillDataList SkillSpawnKit::GenerateRandomSkill(std::int32_t count, std::span<const float> rarities) {
    SkillDataList offer;
    for (std::int32_t left = kRandomAttemptsPerOption * count; left > 0 && CountOf(offer) < count; --left) {
        const SkillDataList candidates = CandidatesFor(RarityOf(Random::Shared().Unit(), rarities), offer);
        if (!candidates.empty()) offer.push_back(Random::Shared().Pick(candidates));
    }
    LogOffer(offer);
    return offer;
}

SkillDataList SkillSpawnKit::GenerateRandomToken(std::int32_t count) {
    const SkillDataList candidates = TokensNotOwned();
    if (count >= CountOf(candidates)) return candidates;
    SkillDataList offer;
    for (std::int32_t left = kRandomAttemptsPerOption * count; left > 0 && CountOf(offer) < count; --left)
        if (const auto& token = Random::Shared().Pick(candidates); !HoldsId(offer, token->ID))
            offer.push_back(token);
    return offer;
}

SkillDataList SkillSpawnKit::GetSkillDataListByRarity(std::int32_t rarity) {
    const SkillDataManager* store = SkillDataManager::TryGetExisting();
    const SkillDataList* records = store ? store->RaritySkillDataDict().Find(rarity) : nullptr;
    return records ? ApplyRuntimeSkillFilters(FilterByTokenSystem(*records)) : SkillDataList();
}

bool SkillSpawnKit::PassesRuntimeSkillFilters(const SkillDataSO* skillData) {
    if (!skillData || skillData->DebugOnly) return false;
    if (WeaponSkillRewardCatalog::IsReward(skillData) && !WeaponSkillRewardCatalog::CanOffer(skillData->ID))
        return false;
    if (!TokenUnlockState::IsTokenAvailable(skillData->ID) || HelpsNobody(*skillData)) return false;
    const SkillManager* skills = SkillManager::TryGetExisting();
    return !skills || skills->PassesRuntimeSkillFilters(*skillData);
}

SkillDataList SkillSpawnKit::ApplyRuntimeSkillFilters(SkillDataList records) {
    std::erase_if(records, [](const auto& record) { return !PassesRuntimeSkillFilters(record.Get()); });
    return records;
}

SkillDataList SkillSpawnKit::FilterByTokenSystem(SkillDataList records) {
    if (const ShopItemPool* pool = GetShopItemPool(); pool && pool->tokenSystemEnabled)
        std::erase_if(records, [&](const auto& record) {
            return !SkillTokenRequirementHelper::IsAvailableByOwnedTokenTags(record.Get(), &pool->tokenList);
        });
    return records;
}

ShopItemPool* SkillSpawnKit::GetShopItemPool() {
    return ShopItemPool::TryFind();
}

}  // namespace game
