/*
 * Works out which entries each handbook tab lists, which of them are locked, and which recipes an
 * item takes part in. The constructor takes a snapshot: it gathers towers and genes as items,
 * notes what is bought, on sale or being made in this run, then spreads locks along the recipes
 * until nothing changes. List reads that snapshot, counts entries and applies the filter; enemies,
 * traits and obstacles ignore the filter. Not everything is frozen: loot, discoveries and recipes
 * ask the live managers on each call, so a catalog should be made anew when progress or the run
 * changes.
 */
#include "ui/handbook/handbook_catalog.h"

#include "catalog/black_board/game_black_board.h"
#include "catalog/black_board/tower_gene_sprite_cache.h"
#include "catalog/records/enemy_data.h"
#include "catalog/records/enemy_tag.h"
#include "catalog/records/gene_data.h"
#include "catalog/records/obstacle_data.h"
#include "catalog/records/skill_data.h"
#include "catalog/records/tower_data.h"
#include "core/content/combinable_data.h"
#include "core/variants/content_variant.h"
#include "economy/combination_manager.h"
#include "economy/shop_item_pool.h"
#include "engine/content/assets.h"
#include "engine/render/sprite.h"
#include "engine/render/sprite_renderer.h"
#include "field/entities/base_register.h"
#include "field/entities/obstacle_base.h"
#include "field/entities/tower_stat_limits.h"
#include "meta/enemy_handbook_progress.h"
#include "meta/token_unlock_state.h"
#include "player/weapon_manager.h"
#include "player/weapon_skill_data.h"
#include "player/weapon_skill_data_catalog.h"
#include "player/weapon_skill_reward_catalog.h"
#include "player/weapon_skill_runtime.h"
#include "run/loop/level_manager.h"
#include "run/modes/game_mode_data.h"
#include "save/save_manager.h"
#include "skills/bonds/skill_bond_data.h"
#include "skills/bonds/skill_bond_runtime_service.h"
#include "skills/skill_data_manager.h"
#include "skills/skill_manager.h"
#include "ui/handbook/handbook_records.h"

namespace game {
namespace {

using Catalog = HandbookCatalog;

// Genes that a run makes and never sells, and what makes them.
constexpr const char *kPiggyBank = "P_PiggyBank", *kMechanicalSeed = "P_MechanicalSeed",
                     *kRedFruit = "P_RedFruit";
constexpr const char *kNightMarket = "B_NightMarket", *kSeedSkill = "WS_MechanicalSeed",
                     *kFruitBush = "O_RedFruitBush";

// These skip the usual test of what a run can offer; RefreshGeneratedItemState decides on them
// instead.
bool IsGeneratedItem(std::string_view id) {
    return id == kPiggyBank || id == kMechanicalSeed || id == kRedFruit;
}

// Either source is enough: a saved level above 0, or a place in the list of unlocked progress. An
// entry with level 0 doesn't settle it, as the list is still asked. Without progress to read, the
// answer is locked.
bool IsWeaponSkillPermanentlyUnlocked(std::string_view id) {
    const RunProgressInputs* inputs = SaveManager::ActiveProgressInputs();
    if (!inputs) return false;
    if (const auto* levels = inputs->MetaProgressLevels())
        for (const MetaProgressLevelSaveEntry& entry : *levels)
            if (entry.ID == id && entry.Level > 0) return true;
    return ListHolds(inputs->UnlockedMetaProgress(), id);
}

// The skill can sit in either of the weapon manager's two slots or among the skills of the skill
// manager, so both places are asked. Empty slots are passed over.
bool HasSeedSkill() {
    if (const WeaponManager* weapons = WeaponManager::TryGetExisting())
        for (const WeaponSkillRuntime* skill :
             {weapons->ActiveWeaponSkillRuntime(), weapons->ActiveSurvivorSkillRuntime()})
            if (skill && skill->SkillData() && skill->SkillData()->ID == kSeedSkill) return true;
    const SkillManager* skills = SkillManager::TryGetExisting();
    return skills && skills->HasSkillById(kSeedSkill);
}

// Searches the living obstacles of the current world; a dead bush may still be found there, but
// doesn't count.
bool HasFruitBush() {
    return std::ranges::any_of(World::Current().FindAll<ObstacleBase>(), [](const ObstacleBase* obstacle) {
        return !obstacle->IsDead() && obstacle->Data() && obstacle->Data()->ID == kFruitBush;
    });
}

// A view into the loaded table, not a copy: it must not be kept beyond the table. Empty while no
// table is loaded, so callers simply find no recipes.
std::span<const CombinableData> AllRecipes() {
    if (!GameBlackBoard::ComboData) return {};
    return GameBlackBoard::ComboData->data;
}

bool Uses(const CombinableData& recipe, std::string_view id) {
    return std::ranges::find(recipe.sourceIDs, id) != recipe.sourceIDs.end();
}

// An ID that belongs to no tower or gene counts as shown, since only a record can mark itself as
// hidden.
bool IsHiddenInHandbookCombList(const std::string& id) {
    const std::optional<HandbookItem> item = HandbookItem::Find(id);
    return item && item->type == EItemType::DIABLE;
}

// A single hidden part is enough to drop the recipe, as is a hidden result.
bool ShouldShowCombListRecipe(const CombinableData& recipe) {
    return !IsHiddenInHandbookCombList(recipe.targetID) &&
           std::ranges::none_of(recipe.sourceIDs, IsHiddenInHandbookCombList);
}

// A type other than these three passes under no filter setting.
bool PassItemTypeFilter(const HandbokFilter& filter, EItemType type) {
    return (type == EItemType::Combination && filter.FilterCombItem) ||
           (type == EItemType::Sellable && filter.FilterSellable) ||
           (type == EItemType::Spawnable && filter.FilterSpawnItem);
}

// Tokens are asked about first, so their own skill type never matters. Whatever is neither a token
// nor active goes by the passive switch.
bool PassLootTypeFilter(const HandbokFilter& filter, const SkillDataSO& skill) {
    if (SkillDataManager::IsToken(&skill)) return filter.FilterToken;
    return skill.SkillType == ESkillType::Active ? filter.FilterActiveSkill : filter.FilterPassiveSkill;
}

// The last of an entry's filters, so that only what the tags alone hide is counted.
bool PassTagFilterOrCount(const HandbokFilter& filter, std::span<const EItemTag> tags,
                          Catalog::Listing& listing) {
    // With only tag A chosen, an entry tagged A and B fails but is counted, because A is chosen
    // and B stands in the way. One tagged only B fails uncounted. Each entry adds at most 1,
    // however many of its tags are chosen.
    if (filter.PassTagFilter(tags)) return true;
    listing.hiddenForOtherTags +=
        std::ranges::any_of(tags, [&](EItemTag tag) { return filter.FilterTags.contains(tag); });
    return false;
}

// Loot has its own rarity numbers: 2 is judged as Rank4, 3 as Rank5, 5 as Unique and any other as
// Rank3. Nothing maps to Rank1 or Rank2, so a filter with those two alone lets no loot through.
bool PassRarityFilterForLoot(const HandbokFilter& filter, std::int32_t rarity) {
    return filter.FilterRarities.contains(rarity == 2   ? EItemRarity::Rank4
                                          : rarity == 3 ? EItemRarity::Rank5
                                          : rarity == 5 ? EItemRarity::Unique
                                                        : EItemRarity::Rank3);
}

// recordCount is the size of the list handed in. It can exceed total, which grows only with the
// entries that the caller doesn't skip.
template <class Record>
Catalog::Listing ListingOf(const std::vector<Record>& records, HandbookTabType tab) {
    return {.recordCount = static_cast<std::int32_t>(records.size()), .tab = tab};
}

// The prefab test is also what lets ResolveEnemySprite use the prefab without asking; keep it
// ahead of that call.
bool IsVisibleHandbookEnemy(const EnemyDataSO& enemy) {
    return enemy.EnemyPrefab && EnemyHandbookProgress::IsTrackable(&enemy);
}

// Tries the picture made for the handbook, then the renderer on the body, then one elsewhere in
// the prefab. The last search runs only if the body has no renderer, not if its renderer lacks a
// sprite. An enemy without a picture is still listed, with a null sprite and a warning in the log.
Ref<Sprite> ResolveEnemySprite(const EnemyDataSO& enemy) {
    if (enemy.HandbookSprite) return enemy.HandbookSprite;
    const SceneObject* body = enemy.EnemyPrefab->FindPath("BodyHolder/Body");
    const auto* renderer = body ? body->TryGet<SpriteRenderer>() : nullptr;
    if (!renderer) renderer = enemy.EnemyPrefab->TryGetBelow<SpriteRenderer>(true);
    if (renderer && renderer->Sprite()) return renderer->Sprite();
    GameLog::LogWarning("[Handbook] Enemy '" + enemy.ID + "' has no display sprite.");
    return nullptr;
}

// A cached picture wins. The fallback goes through the content variant, so the record's own sprite
// is not necessarily the one shown.
Ref<Sprite> GetCachedItemSprite(const std::string& id, const Ref<Sprite>& fallback) {
    const TowerGeneSpriteCache* cache = TowerGeneSpriteCache::TryGetExisting();
    const Ref<Sprite> cached = cache ? cache->GetSprite(id) : nullptr;
    return cached ? cached : ContentVariantRuntime::ResolveSprite(fallback);
}

// A black silhouette would be lost on the bare tiles.
void AddDiscovery(Catalog::Listing& listing, CanvasGridUnitData entry) {
    entry.UseSingleScaledBackground = true;
    ++listing.total;
    listing.unlocked += !entry.IsLocked;
    listing.entries.push_back(std::move(entry));
}

// Takes the list by value because it sorts it; the records keep their order. False sorts before
// true, so bosses come last, and within each group the name decides, then the ID.
Catalog::Listing LoadAllEnemies(std::vector<Ref<EnemyDataSO>> enemies) {
    std::ranges::sort(enemies, {},
                      [](const Ref<EnemyDataSO>& it) { return std::tie(it->IsBoss, it->Name, it->ID); });
    Catalog::Listing listing = ListingOf(enemies, HandbookTabType::Enemy);
    for (const Ref<EnemyDataSO>& enemy : enemies) {
        if (!IsVisibleHandbookEnemy(*enemy)) continue;
        // A boss takes 3 by 3 cells, any other enemy 2 by 2.
        const std::int32_t edge = enemy->IsBoss ? 3 : 2;
        AddDiscovery(listing, {enemy->ID,
                               CreateRectangleShape(edge, edge),
                               ResolveEnemySprite(*enemy),
                               {},
                               enemy.Get(),
                               {},
                               !EnemyHandbookProgress::IsUnlocked(enemy.Get())});
    }
    return listing;
}

// Each trait takes one cell. It carries the tags it requires, and its record goes into
// EnemyTagDataSO while DataSO stays empty, which is how IsDiscovery knows it.
Catalog::Listing LoadAllEnemyTags(const std::vector<Ref<EnemyTagSO>>& tags) {
    Catalog::Listing listing = ListingOf(tags, HandbookTabType::EnemyTag);
    for (const Ref<EnemyTagSO>& tag : tags)
        AddDiscovery(listing, {tag->ID,
                               {{0, 0}},
                               tag->Icon,
                               EnemyTagTokenRequirementHelper::GetRequiredTags(tag.Get()),
                               {},
                               tag,
                               !EnemyHandbookProgress::IsEnemyTagUnlocked(tag.Get())});
    std::ranges::sort(listing.entries, {}, &CanvasGridUnitData::ID);
    return listing;
}

// An obstacle fills its whole tile, so what isn't known yet needs a picture that has an outline.
Ref<Sprite> ObstaclePicture(const ObstacleDataSO& obstacle, bool isLocked) {
    return isLocked ? Load<Sprite>("Sprites/Obstacles/" + obstacle.ID + "_Stencil") : obstacle.Sprite;
}

Catalog::Listing LoadAllObstacles(const std::vector<Ref<ObstacleDataSO>>& obstacles) {
    Catalog::Listing listing = ListingOf(obstacles, HandbookTabType::Obstacle);
    for (const Ref<ObstacleDataSO>& it : obstacles) {
        // Asked once, as both the choice of picture and the entry's lock depend on it and must
        // agree.
        const bool isLocked = !EnemyHandbookProgress::IsObstacleUnlocked(it.Get());
        AddDiscovery(listing, {it->ID,
                               EnumToShape(it->Shape),
                               ObstaclePicture(*it, isLocked),
                               {EItemTag::Normal},
                               it.Get(),
                               {},
                               isLocked});
    }
    std::ranges::sort(listing.entries, {}, &CanvasGridUnitData::ID);
    return listing;
}

}  // namespace

// A dynamic_cast of null gives null, so an entry without any record is simply no discovery.
bool CanvasGridUnitData::IsDiscovery() const {
    return EnemyTagDataSO || dynamic_cast<EnemyDataSO*>(DataSO.Get()) ||
           dynamic_cast<ObstacleDataSO*>(DataSO.Get());
}

EItemTag CanvasGridUnitData::GetSortTag() const {
    const auto first = std::ranges::find_if(Tags, [](EItemTag tag) { return tag != EItemTag::None; });
    return first == Tags.end() ? EItemTag::None : *first;
}

// With A and B chosen, tags A or A and B pass, and A and C fails. None is ignored beside a chosen
// tag, but an entry without any chosen tag fails as soon as something is chosen, even if it has no
// tags at all.
bool HandbokFilter::PassTagFilter(std::span<const EItemTag> tags) const {
    const auto isChosen = [this](EItemTag tag) { return FilterTags.contains(tag); };
    return FilterTags.empty() ||
           (std::ranges::any_of(tags, isChosen) &&
            std::ranges::all_of(tags, [&](EItemTag tag) { return tag == EItemTag::None || isChosen(tag); }));
}

// Towers and genes share field names but are read through their own types, hence the generic
// lambda. The tags and the formula are views into the record; the Ref held in the item keeps it
// alive for them. A null record ends as none.
std::optional<HandbookItem> HandbookItem::Of(EntityDataSO* record) {
    const auto from = [record](const auto& it) {
        return HandbookItem{record,
                            GetCachedItemSprite(it.ID, it.Sprite),
                            it.Shape,
                            it.Tags,
                            it.CombFormula,
                            static_cast<EItemRarity>(it.RankLevel),
                            static_cast<EItemType>(it.ItemType),
                            it.BuyCost,
                            it.UnlockCost};
    };
    if (const auto* tower = dynamic_cast<TowerDataSO*>(record)) return from(*tower);
    if (const auto* gene = dynamic_cast<GeneDataSO*>(record)) return from(*gene);
    return std::nullopt;
}

std::optional<HandbookItem> HandbookItem::Find(std::string_view id) {
    const GameBlackBoard* board = GameBlackBoard::TryGetExisting();
    return board && !id.empty() ? Of(board->GetEntityData(id).Get()) : std::nullopt;
}

// ---- how things stand

Catalog::HandbookCatalog(const HandbookRecords& records, bool onlyAvailable, std::optional<Ids> candidates)
    : records_(records), onlyAvailable_(onlyAvailable && !candidates), candidates_(std::move(candidates)) {
    // The results are used without a test, so both lists may hold nothing but towers and genes,
    // and no null.
    for (const auto& tower : records.cachedTowerData) items_.push_back(*HandbookItem::Of(tower.Get()));
    for (const auto& gene : records.cachedGeneData) items_.push_back(*HandbookItem::Of(gene.Get()));
    if (SaveManager* saves = SaveManager::TryGetExisting())
        if (const auto* bought = saves->ProgressInputs().UnlockedItems())
            unlockedItemIds_ = {bought->begin(), bought->end()};
    // Already false if candidates were given, whatever the caller asked for: a pick list gets no
    // run filters.
    if (onlyAvailable_) PrepareTokenFilter();
    // On both pages: what can be bought isn't locked on either.
    if (const auto* pool = World::Current().FindFirst<ShopItemPool>(true);
        pool && LevelManager::TryGetExisting()) {
        const auto onSale = pool->GetAllSellableIDs();
        itemIdsOnSale_ = {onSale.begin(), onSale.end()};
    }
    // The order matters. The second step asks IsItemDirectlyUnlocked, which reads the bought items
    // filled in above and the locked generated ones that the first step fills in.
    RefreshGeneratedItemState();
    CalculateEffectivelyLockedItems();
}

// A set left without a value means no such limit, which differs from an empty one: an empty set of
// pure picks would let no item through.
void Catalog::PrepareTokenFilter() {
    const double start = GetTimestamp();
    // Null outside a run, so that neither mode's rules apply there.
    const GameBlackBoard* board = LevelManager::TryGetExisting() ? GameBlackBoard::TryGetExisting() : nullptr;
    const auto toIds = [](const auto& list) { return Ids(list.begin(), list.end()); };
    if (board && board->GetGameMode() == EGameMode::NoConnector)
        refreshNoConnectorItemIds_ = toIds(NoConnectorModeRules::BuildExcludedItemIds());
    if (board && board->GetGameMode() == EGameMode::Pure)
        refreshPureItemIds_ = toIds(board->GetPureModeSelectedItemIds());
    const ShopItemPool* pool = World::Current().FindFirst<ShopItemPool>(true);
    if (pool && pool->tokenSystemEnabled) refreshTokenTags_ = pool->tokenList;
    // Covers this method alone, not the work on locks, and stays 0 for a catalog that isn't
    // limited to the run.
    snapshotMilliseconds_ = GetElapsedMilliseconds(start);
}

// Keeps two questions apart: whether the player has unlocked the source for good, and whether it
// is at work in this run. A source that is unlocked but idle puts its item in neither set, so the
// item shows as unlocked yet isn't offered.
void Catalog::RefreshGeneratedItemState() {
    const bool isInRun = LevelManager::TryGetExisting() != nullptr;
    if (!SkillBondAvailability::IsUnlocked(SkillBondDataCatalog::GetSkillBondData(kNightMarket)))
        lockedGeneratedItemIds_.insert(kPiggyBank);
    else if (isInRun && SkillBondRuntimeService::IsActive(kNightMarket))
        availableGeneratedItemIds_.insert(kPiggyBank);
    if (!IsWeaponSkillPermanentlyUnlocked(kSeedSkill))
        lockedGeneratedItemIds_.insert(kMechanicalSeed);
    else if (isInRun && HasSeedSkill())
        availableGeneratedItemIds_.insert(kMechanicalSeed);
    // The fruit has no lock of its own here; only its presence in the run is noted.
    if (isInRun && HasFruitBush()) availableGeneratedItemIds_.insert(kRedFruit);
}

void Catalog::CalculateEffectivelyLockedItems() {
    Ids locked;
    for (const HandbookItem& item : items_)
        if (!IsItemDirectlyUnlocked(item)) locked.insert(item.record->ID);
    // One recipe with a locked part locks its result, even where another recipe would make it too.
    const auto isLocked = [&](const std::string& id) {
        return locked.contains(id) || effectivelyLockedIds_.contains(id);
    };
    // Repeats until a pass adds nothing, because recipes come in no promised order. Say A is
    // locked and the table holds C+D=E before A+B=C: the first pass locks C, the second E, the
    // third finds nothing new and ends it. Each further pass needs a new ID, so recipes that form
    // a circle end too.
    for (bool isChanged = true; std::exchange(isChanged, false);)
        for (const CombinableData& recipe : AllRecipes())
            if (std::ranges::any_of(recipe.sourceIDs, isLocked))
                isChanged |= effectivelyLockedIds_.insert(recipe.targetID).second;
}

// A cost below 1 means that nothing has to be bought. The lock on a generated item comes first, so
// a free one can still be locked.
bool Catalog::IsItemDirectlyUnlocked(const HandbookItem& item) const {
    const std::string& id = item.record->ID;
    return !lockedGeneratedItemIds_.contains(id) && (item.unlockCost < 1 || unlockedItemIds_.contains(id));
}

// The order of the tests is the rule: candidates settle it alone, then a pure run's picks and the
// shop's goods override every lock below them.
bool Catalog::IsItemUnlocked(std::string_view id) const {
    if (candidates_) return candidates_->contains(id);
    // A pure run sells its picks, also those that other runs only make.
    if (refreshPureItemIds_ && refreshPureItemIds_->contains(id)) return true;
    // The shop doesn't ask whether the player could also make it.
    if (itemIdsOnSale_.contains(id)) return true;
    if (lockedGeneratedItemIds_.contains(id)) return false;
    const std::optional<HandbookItem> item = HandbookItem::Find(id);
    // Both tests are needed: the set holds only results of recipes with a locked part, not items
    // locked by themselves. An ID without a tower or gene record is unlocked unless a recipe locks
    // it.
    return !effectivelyLockedIds_.contains(id) && (!item || IsItemDirectlyUnlocked(*item));
}

// Tokens have their own unlock state, and weapon skill rewards go by saved progress. All other
// loot is unlocked from the start.
bool Catalog::IsLootUnlocked(const SkillDataSO& skill) {
    if (SkillDataManager::IsToken(&skill)) return TokenUnlockState::IsTokenUnlocked(skill.ID);
    return !WeaponSkillRewardCatalog::IsReward(&skill) || IsWeaponSkillPermanentlyUnlocked(skill.ID);
}

// Earlier tests win. What a run without connectors excludes is out at once, and a pure pick is in
// before the test for generated items, so it needs no source at work.
bool Catalog::IsItemAvailableByToken(const HandbookItem& item) const {
    const std::string& id = item.record->ID;
    if (!onlyAvailable_) return true;
    if (refreshNoConnectorItemIds_ && refreshNoConnectorItemIds_->contains(id)) return false;
    if (refreshPureItemIds_ && refreshPureItemIds_->contains(id)) return true;
    if (IsGeneratedItem(id)) return availableGeneratedItemIds_.contains(id);
    return IsItemAvailableForRun(item);
}

// In a pure run the picks alone decide. Otherwise an item without tags is never offered, and one
// with tags is offered if no combination manager is there to object.
bool Catalog::IsItemAvailableForRun(const HandbookItem& item) const {
    if (refreshPureItemIds_) return refreshPureItemIds_->contains(item.record->ID);
    const CombinationManager* combinations = CombinationManager::TryGetExisting();
    return !item.tags.empty() &&
           (!combinations || combinations->IsItemAvailableByTokenForDisplay(item.record->ID));
}

// Every test can only refuse: a reward must be on offer, the run's skill filters must agree, and
// the owned tokens must suffice where the token system is on.
bool Catalog::IsLootAvailableByToken(const SkillDataSO& skill) const {
    if (!onlyAvailable_) return true;
    if (WeaponSkillRewardCatalog::IsReward(&skill) && !WeaponSkillRewardCatalog::CanOffer(skill.ID))
        return false;
    // These filters also keep the connectors' skills out of a run without connectors.
    const SkillManager* skills = SkillManager::TryGetExisting();
    if (skills && !skills->PassesRuntimeSkillFilters(skill)) return false;
    return !refreshTokenTags_ ||
           SkillTokenRequirementHelper::IsAvailableByOwnedTokenTags(&skill, &*refreshTokenTags_);
}

// ---- the tabs

Catalog::Listing Catalog::List(HandbookTabType tab, const HandbokFilter& filter) const {
    switch (tab) {
        case HandbookTabType::Item: return LoadAllTowers(filter);
        case HandbookTabType::Loot: return LoadAllLoots(filter);
        case HandbookTabType::Enemy: return LoadAllEnemies(records_.cachedEnemyData);
        case HandbookTabType::EnemyTag: return LoadAllEnemyTags(records_.cachedEnemyTagData);
        case HandbookTabType::Obstacle: return LoadAllObstacles(records_.cachedObstacleData);
    }
    // Reached only by a value outside the enum; the listing then has no tab.
    return {};
}

// Items leave at two points. Those skipped before the count are no part of the tab, while those
// the filter or the run turns away later still count in total and unlocked.
Catalog::Listing Catalog::LoadAllTowers(const HandbokFilter& filter) const {
    Listing listing = ListingOf(items_, HandbookTabType::Item);
    for (const HandbookItem& item : items_) {
        const std::string& id = item.record->ID;
        if (BaseRegister::IsDragonTowerId(id) || item.type == EItemType::DIABLE) continue;
        // These records only hold numbers of the princess and her own attack; nobody can have them as items.
        if (id == "Gun" || id == GameBlackBoard::PLAYER_ID) continue;
        const bool isUnlocked = IsItemUnlocked(id);
        // Only the full handbook shows locked items. In the other two lists they are left out of
        // the count as well, so unlocked equals total there.
        if (!isUnlocked && (candidates_ || onlyAvailable_)) continue;
        ++listing.total;
        listing.unlocked += isUnlocked;
        if (!filter.FilterRarities.contains(item.rarity) || !PassItemTypeFilter(filter, item.type) ||
            !IsItemAvailableByToken(item))
            continue;
        if (PassTagFilterOrCount(filter, item.tags, listing))
            listing.entries.push_back({id,
                                       EnumToShape(item.shape),
                                       item.sprite,
                                       {item.tags.begin(), item.tags.end()},
                                       item.record,
                                       {},
                                       !isUnlocked});
    }
    return listing;
}

Catalog::Listing Catalog::LoadAllLoots(const HandbokFilter& filter) const {
    std::vector<Ref<SkillDataSO>> skills = records_.cachedSkillData;
    // Weapon skills are taken out of the copied records before the rewards are added from their
    // own catalog, so one that is in both isn't listed twice.
    std::erase_if(skills, [](const Ref<SkillDataSO>& it) {
        return it->DebugOnly || WeaponSkillDataCatalog::IsWeaponSkillId(it->ID);
    });
    for (const Ref<SkillDataSO>& reward : WeaponSkillRewardCatalog::GetAll()) skills.push_back(reward);
    Listing listing = ListingOf(skills, HandbookTabType::Loot);
    for (const Ref<SkillDataSO>& skill : skills) {
        // Unlike an item, loot isn't dropped for being locked, not even in the list of what the
        // run can offer.
        const bool isUnlocked = IsLootUnlocked(*skill);
        ++listing.total;
        listing.unlocked += isUnlocked;
        if (!PassLootTypeFilter(filter, *skill) || !PassRarityFilterForLoot(filter, skill->Rarity) ||
            !IsLootAvailableByToken(*skill))
            continue;
        const std::vector<EItemTag> tags = SkillTokenRequirementHelper::GetRequiredTags(skill.Get());
        if (PassTagFilterOrCount(filter, tags, listing))
            listing.entries.push_back({skill->ID, {{0, 0}}, skill->Icon, tags, skill.Get(), {}, !isUnlocked});
    }
    return listing;
}

// ---- recipes

// From the recipes that the game really uses: a record's own list doesn't tell where one of them ends.
std::vector<Catalog::Recipe> Catalog::RecipesFor(std::string_view id) {
    std::vector<Recipe> recipes;
    for (const CombinableData& data : AllRecipes())
        if (data.targetID == id && ShouldShowCombListRecipe(data))
            recipes.push_back({data.sourceIDs, data.targetID});
    return recipes;
}

// The first recipe that may be shown stands for its result. If X+A and X+B both make R, only X+A
// is answered; if A is hidden, X+B takes its place, since a hidden recipe is never added and so
// doesn't block the next.
std::vector<Catalog::Recipe> Catalog::RecipesWith(std::string_view id) {
    std::vector<Recipe> recipes;
    for (const CombinableData& data : AllRecipes())
        if (Uses(data, id) && std::ranges::count(recipes, data.targetID, &Recipe::result) == 0 &&
            ShouldShowCombListRecipe(data))
            recipes.push_back({data.sourceIDs, data.targetID});
    return recipes;
}

}  // namespace game
