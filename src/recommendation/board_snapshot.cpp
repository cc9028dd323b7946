/*
 * Builds the snapshot that gene scoring works on, out of the running world and its managers.
 * Capture takes the units on the field and, if the options ask for it, in storage, then the
 * weapon, coins, skills and tokens; a world or manager that is not there leaves its part at the
 * defaults. Units and skills go in through AddUnit and AddOwnedSkillSnapshotShared, which a build
 * read offline uses as well. The catalogue lookups underneath try a tower before a gene and answer
 * null or an empty optional for an id that is neither.
 */
#include "recommendation/board_snapshot.h"

#include "catalog/black_board/game_black_board.h"
#include "catalog/records/gene_data.h"
#include "catalog/records/skill_data.h"
#include "catalog/records/tower_data.h"
#include "catalog/records/weapon_data.h"
#include "combat/unit_state/inspection/unit_read_view.h"
#include "combat/unit_state/state/unit_state.h"
#include "core/tables/table_row_parser.h"
#include "economy/coin_manager.h"
#include "economy/shop_item_pool.h"
#include "economy/storage_box_item.h"
#include "economy/virtual_coin_manager.h"
#include "engine/base/numbers.h"
#include "engine/content/assets.h"
#include "engine/scene/world.h"
#include "field/entities/field_item.h"
#include "mechanics/genes/fixed_asset_service.h"
#include "player/weapon_manager.h"
#include "skills/skill.h"
#include "skills/skill_data_manager.h"
#include "skills/skill_manager.h"

namespace game {

using namespace recommendation;

namespace {

using Unit = GeneRecommendationUnitSnapshot;

// An empty id gives null without a load, so the bare folder is not asked for.
Ref<WeaponDataSO> LoadWeaponData(const std::string& weaponId) {
    return weaponId.empty() ? nullptr : Load<WeaponDataSO>("SO/Weapons/" + weaponId);
}

// A fixed asset's one parameter is its worth.
std::int32_t ExtractFixedAssetCoinValue(const GeneDataSO& gene) {
    const std::vector<TableValue> values = TableRowParser::ParseMechData(gene.MechParams);
    // Any other number of values, or one that is not a 32-bit integer, leaves the asset worth 0,
    // and so does a negative amount.
    const std::int32_t* coins = values.size() == 1 ? values.front().TryGet<std::int32_t>() : nullptr;
    return coins ? std::max(0, *coins) : 0;
}

// Without what the ground under it adds.
std::int32_t ResolveRuntimeFixedAssetCoinValue(const FieldItem& item) {
    // Starting from 0 means that an absent service and a lookup that writes nothing both end in
    // the record's figure.
    std::int32_t coins = 0;
    if (item.FixedAssets()) item.FixedAssets()->TryGet(&item.Object(), false, coins);
    return coins > 0 ? coins : ResolveConfiguredFixedAssetCoinValue(item.ContentId());
}

// Starts from the catalogue's record and overwrites what the live state knows better. Without a
// state the record's unit comes back as it is, with a health ratio of 1. An unknown id gives
// nothing, whatever the state.
std::optional<Unit> DescribeUnit(const std::string& id, const UnitState* state) {
    std::optional<Unit> unit = Unit::OfRecord(id);
    if (!unit || !state) return unit;
    const UnitReadViewPtr values = state->CaptureReadView();
    unit->HpRatio =
        BuildSnapshotHpRatio(static_cast<float>(values->health), static_cast<float>(values->maximumHealth));
    // A gene keeps the defaults, Atk 0 and BulletNum 1 among them.
    if (unit->IsTower) {
        unit->Atk = values->Read(EUnitProperty::Atk);
        unit->AttackSpeed = values->Read(EUnitProperty::AttackSpeed);
        unit->AttackRange = values->Read(EUnitProperty::AttackRange);
        unit->BulletNum = values->Read(EUnitProperty::BulletNum);
    }
    return unit;
}

void CaptureUnits(GeneRecommendationSnapshot& snapshot, World& world) {
    for (const FieldItem* item : world.FindAll<FieldItem>(true)) {
        // One without a state is not in play yet, or no more.
        std::optional<Unit> unit =
            item->UnitState() ? DescribeUnit(item->ContentId(), item->UnitState()) : std::nullopt;
        if (!unit) continue;
        unit->IsMortgaged = item->IsMortgaged();
        unit->FixedAssetCoinValue = ResolveRuntimeFixedAssetCoinValue(*item);
        // The item's own tags replace the record's only if a real one is left. A list that is
        // empty or holds just None keeps the tags from OfRecord.
        if (std::vector<EItemTag> tags = DistinctTags(item->Tags()); !tags.empty())
            unit->Tags = std::move(tags);
        snapshot.AddUnit(std::move(*unit));
    }
    // Units left out here are missing from OwnedItemCounts too, not only from the stored lists.
    if (!snapshot.Options.IncludeStoredUnits) return;
    for (const StorageBoxItem* item : world.FindAll<StorageBoxItem>(true)) {
        // Unlike a field item, a stored one without a state still counts, described by its record
        // alone.
        std::optional<Unit> unit = DescribeUnit(item->ID(), item->UnitState());
        if (!unit) continue;
        // AddUnit picks weight, counts and list by IsStored, so it has to be set before that call.
        unit->IsStored = true;
        unit->FixedAssetCoinValue = item->FixedAssetCoinValue;
        unit->WasWarpPortalDestroyed = item->WasWarpPortalDestroyed();
        snapshot.AddUnit(std::move(*unit));
    }
}

// Needs CurrentWeaponID filled in already. With an empty id no skill is recognised as the
// weapon's, and its tokens would be listed as owned.
void CaptureSkills(GeneRecommendationSnapshot& snapshot) {
    if (const SkillManager* skills = SkillManager::TryGetExisting())
        for (const auto& skill : skills->GetAllSkills())
            if (skill && skill->SkillData() &&
                !IsWeaponMappedSkillId(snapshot.CurrentWeaponID, skill->SkillData()->ID))
                snapshot.AddOwnedSkillSnapshotShared(*skill->SkillData(), skill->Stack());
    snapshot.AppendAllKnownSkills();
}

}  // namespace

GeneRecommendationSnapshot GeneRecommendationSnapshot::Capture(const GeneRecommendationOptions& options) {
    GeneRecommendationSnapshot snapshot{options};
    if (World* world = World::TryCurrent()) CaptureUnits(snapshot, *world);
    if (const WeaponManager* weapons = WeaponManager::TryGetExisting())
        snapshot.PopulateCurrentWeaponSnapshot(weapons->CurrentWeaponID());
    const CoinManager* coins = CoinManager::TryGetExisting();
    // Without a coin manager the real amount is 0, while the virtual and effective amounts are
    // still asked for.
    snapshot.PopulateCoinSnapshot(coins ? coins->Coin() : 0, VirtualCoinManager::TotalVirtualCoin(),
                                  VirtualCoinManager::EffectiveCoin());
    CaptureSkills(snapshot);
    // With no pool, or with the system switched off, the flag stays false and the tag list empty.
    if (const ShopItemPool* pool = ShopItemPool::TryFind(); pool && pool->tokenSystemEnabled) {
        snapshot.TokenSystemEnabled = true;
        snapshot.OwnedTokenTags = DistinctTags(pool->tokenList);
    }
    return snapshot;
}

// The weight set here replaces whatever the caller put in the unit.
void GeneRecommendationSnapshot::AddUnit(Unit unit) {
    unit.Weight = unit.IsStored ? Options.StoredUnitWeight : Options.FieldUnitWeight;
    // Both counts read the ID, so they come before the unit is moved into its list.
    OwnedItemCounts.AddItemCount(unit.ID);
    (unit.IsStored ? StoredItemCounts : FieldItemCounts).AddItemCount(unit.ID);
    Units& towers = unit.IsStored ? StoredTowers : FieldTowers;
    Units& genes = unit.IsStored ? StoredGenes : FieldGenes;
    (unit.IsTower ? towers : genes).push_back(std::move(unit));
}

// The first entry for an id wins, and a later one does not raise its stack. Rarities 2 to 6 become
// 1 to 5, so 4 turns into 3, while 1 and anything out of range become 0.
void GeneRecommendationSnapshot::AddOwnedSkillSnapshotShared(const SkillDataSO& skill, std::int32_t stack) {
    if (skill.ID.empty() || FindOwnedSkill(skill.ID)) return;
    // Skills count their rarities from 1.
    const auto rarity =
        static_cast<EItemRarity>(skill.Rarity >= 2 && skill.Rarity <= 6 ? skill.Rarity - 1 : 0);
    OwnedSkills.push_back({skill.ID, stack, rarity, skill.SkillType,
                           DistinctTags(SkillTokenRequirementHelper::GetRequiredTags(&skill)),
                           RecommendationSignals::CollectSkillSignals(skill)});
}

// Appends without clearing, so a second call on the same snapshot would list each skill twice.
// Null entries are dropped.
void GeneRecommendationSnapshot::AppendAllKnownSkills() {
    if (const SkillDataManager* catalogue = SkillDataManager::TryGetExisting())
        for (const auto* records : {&catalogue->SkillDataDict(), &catalogue->TokenDataDict()})
            for (const auto& [id, skill] : *records)
                if (skill) AllSkills.push_back(skill);
}

// The effective amount is taken as given, not worked out from the other two.
void GeneRecommendationSnapshot::PopulateCoinSnapshot(std::int32_t real, std::int32_t virtualCoins,
                                                      std::int32_t effective) {
    CurrentRealCoin = std::max(real, 0);
    CurrentVirtualCoin = std::max(virtualCoins, 0);
    CurrentEffectiveCoin = std::max(effective, 0);
}

// An id without a record leaves the weapon fields untouched, so on a fresh snapshot
// CurrentWeaponID stays empty.
void GeneRecommendationSnapshot::PopulateCurrentWeaponSnapshot(const std::string& weaponId) {
    const Ref<WeaponDataSO> weapon = LoadWeaponData(weaponId);
    if (!weapon) return;
    CurrentWeaponID = weapon->ID;
    CurrentWeaponName = weapon->Name;
    CurrentWeaponAttackSpeed = weapon->AttackSpeed;
    CurrentWeaponRange = weapon->Range;
    CurrentWeaponDamage = weapon->Damage;
    CurrentWeaponSignals = RecommendationSignals::CollectWeaponSignals(*weapon);
}

// The pointer leads into OwnedSkills and may dangle once another skill is added.
const GeneRecommendationSkillSnapshot* GeneRecommendationSnapshot::FindOwnedSkill(std::string_view id) const {
    const auto found = std::ranges::find(OwnedSkills, id, &GeneRecommendationSkillSnapshot::ID);
    return found == OwnedSkills.end() ? nullptr : &*found;
}

std::int32_t GeneRecommendationSnapshot::ResolveOwnedSkillPrimaryInt(std::string_view skillId) const {
    const GeneRecommendationSkillSnapshot* skill = FindOwnedSkill(skillId);
    const SkillDataManager* catalogue = SkillDataManager::TryGetExisting();
    const SkillDataSO* record = skill && catalogue ? catalogue->GetSkillData(skill->ID) : nullptr;
    if (!record) return 0;
    // A stack below 1 is read as level 1. A first value of 2.6 gives 3 and one of -1 gives 0;
    // callers may rely on the result not being negative.
    const std::vector<float> values = record->GetSkillAttributeValues(std::max(skill->Stack, 1));
    return values.empty() ? 0 : std::max(RoundToInt(values.front()), 0);
}

std::optional<Unit> Unit::OfRecord(const std::string& id) {
    const TowerDataSO* tower = FindTower(id);
    const GeneDataSO* gene = FindGene(id);
    if (!tower && !gene) return std::nullopt;
    // The ID is the record's, which need not be the one asked for when a gene was named by an old
    // id. One record was found above, so FindTags cannot return null here.
    return Unit{.ID = tower ? tower->ID : gene->ID,
                .IsTower = tower != nullptr,
                .IsWall = tower && tower->IsWall > 0,
                .Rarity = tower ? tower->RankLevel : static_cast<EItemRarity>(gene->RankLevel),
                .Tags = DistinctTags(*FindTags(id))};
}

std::int32_t Unit::ResolveUnitFixedAssetCoinValue() const {
    return FixedAssetCoinValue > 0 ? FixedAssetCoinValue : ResolveConfiguredFixedAssetCoinValue(ID);
}

// Unlike the map's own operator, this does not insert an id that it fails to find.
std::int32_t ItemCounts::operator[](std::string_view id) const {
    const auto found = counts_.find(id);
    return found == counts_.end() ? 0 : found->second;
}

void ItemCounts::AddItemCount(const std::string& id) {
    if (!id.empty()) ++counts_[id];
}

// An id is erased when its last unit goes, so size and iteration cover only what is still held. An
// id that is not held is ignored and cannot go below zero.
void ItemCounts::ConsumeItemCount(std::string_view id) {
    if (const auto found = counts_.find(id); found != counts_.end() && --found->second < 1)
        counts_.erase(found);
}

std::int32_t ItemCounts::CountRecipeMissing(const std::vector<std::string>& ingredients) const {
    std::int32_t missing = 0;
    // An ingredient is missing when the same id has come up before it at least as often as it is
    // owned. With one A owned, the recipe A, A, B lacks 2: the second A and the B.
    for (auto id = ingredients.begin(); id != ingredients.end(); ++id)
        if (!id->empty() && std::count(ingredients.begin(), id, *id) >= (*this)[*id]) ++missing;
    return missing;
}

const TowerDataSO* recommendation::FindTower(const std::string& id) {
    const Ref<TowerDataSO>* record = GameBlackBoard::TowersSO.Find(id);
    return record ? record->Get() : nullptr;
}

const GeneDataSO* recommendation::FindGene(const std::string& id) {
    // Old builds name some genes by ids that were given up.
    const GameBlackBoard* catalogue = GameBlackBoard::TryGetExisting();
    return catalogue ? catalogue->GetGeneData(id).Get() : nullptr;
}

const std::vector<EItemTag>* recommendation::FindTags(const std::string& id) {
    if (const TowerDataSO* tower = FindTower(id)) return &tower->Tags;
    return FindGene(id) ? &FindGene(id)->Tags : nullptr;
}

// Falls back to the id for an unknown entity and for one with an empty name.
std::string recommendation::GetEntityDisplayName(const std::string& id) {
    const EntityDataSO* record = FindTower(id);
    if (!record) record = FindGene(id);
    return record && !record->Name.empty() ? record->Name : id;
}

std::int32_t recommendation::ResolveConfiguredFixedAssetCoinValue(const std::string& id) {
    const GeneDataSO* gene = FindGene(id);
    // Only a gene of the fixed asset type that cannot be sold has a worth; the rest give 0.
    if (!gene || gene->ItemType != kFixedAssetItemType || gene->CanSell) return 0;
    return ExtractFixedAssetCoinValue(*gene);
}

float recommendation::BuildSnapshotHpRatio(float health, float maximumHealth) {
    // The guard keeps the division from a zero maximum. Past it, 50 of 200 gives 0.25, and health
    // above the maximum still gives 1.
    return maximumHealth <= kNoScore ? 1 : Clamp01(health / maximumHealth);
}

bool recommendation::IsWeaponMappedSkillId(const std::string& weaponId, const std::string& skillId) {
    const WeaponManager* weapons = WeaponManager::TryGetExisting();
    if (!weapons || weaponId.empty()) return false;
    const auto tokens = weapons->GetWeaponTokenSkillIDs(weaponId);
    return tokens && IsAmong(skillId, *tokens);
}

// Keeps the order of first appearance: B, None, A, B becomes B, A.
std::vector<EItemTag> recommendation::DistinctTags(const std::vector<EItemTag>& tags) {
    std::vector<EItemTag> distinct;
    for (const EItemTag tag : tags)
        if (tag != EItemTag::None && !IsAmong(tag, distinct)) distinct.push_back(tag);
    return distinct;
}

// The separator goes in only once there is text, so "a", "" and "b" joined by ", " give "a, b".
std::string recommendation::JoinParts(const std::vector<std::string>& parts, std::string_view separator) {
    std::string text;
    for (const std::string& part : parts)
        if (!part.empty()) text.append(text.empty() ? "" : separator).append(part);
    return text;
}

}  // namespace game
