/*
 * Narrows the catalogue to the items that can be on sale, draws one by weight and makes its
 * object. Ids come from the owned token tags, or from the whole catalogue when the token rule is
 * off, and then pass the ban list, the tag data, the runtime filters and the unlocks. What is left
 * is weighted by rarity, owned tags, recipes and copies already on offer, and the drawn id goes to
 * SpawnShopItem. OnCreate must run first, since it fills the bans and the unlocks that these
 * checks read. Token changes meet in one notification, and the reward pickers use the same checks
 * but draw evenly.
 */
#include "economy/shop_item_pool.h"

#include "catalog/black_board/game_black_board.h"
#include "core/hooks/game_telemetry.h"
#include "core/hooks/run_rules.h"
#include "economy/combinable_unit.h"
#include "economy/combination_manager.h"
#include "economy/item_record.h"
#include "economy/item_tag_manager.h"
#include "economy/shop_controller.h"
#include "economy/shop_item.h"
#include "economy/shop_slot.h"
#include "engine/base/exact_math.h"
#include "engine/base/holds.h"
#include "engine/base/random.h"
#include "engine/content/instantiate.h"
#include "engine/registry/register.h"
#include "engine/scene/process_hooks.h"
#include "run/loop/level_manager.h"
#include "run/modes/survivor_weapon_slot.h"
#include "run/waves/endless_level_manager.h"
#include "save/save_manager.h"
#include "skills/catalogue/global_bonus_skills.h"

namespace game {

Event<> ShopItemPool::TokenStateChanged;

// The quoted names are the keys of the registered fields, so renaming a member needn't touch its
// key. The switch of the token system already goes by a key unlike its member name.
REGISTER_TYPE(ShopItemPool)
    .Field("shopItemPrefab", &ShopItemPool::shopItemPrefab)
    .Field("tagFactor", &ShopItemPool::tagFactor)
    .Field("baseTagWeight", &ShopItemPool::baseTagWeight)
    .Field("maxTagWeight", &ShopItemPool::maxTagWeight)
    .Field("tagWeightscalingFactor", &ShopItemPool::tagWeightscalingFactor)
    .Field("baseCombinationWeight", &ShopItemPool::baseCombinationWeight)
    .Field("maxCombinationWeight", &ShopItemPool::maxCombinationWeight)
    .Field("combinationWeightscalingFactor", &ShopItemPool::combinationWeightscalingFactor)
    .Field("sameItemWeightFactor", &ShopItemPool::sameItemWeightFactor)
    .Field("itemRarityToWeights", &ShopItemPool::itemRarityToWeights)
    .Field("信物系统开关", &ShopItemPool::tokenSystemEnabled)
    .Field("tokenList", &ShopItemPool::tokenList);

namespace {

using IdSet = ShopItemPool::IdSet;

// The event is static and outlives any one pool, so its listeners are dropped at the reset stage
// and not in OnDestroy.
REGISTER_HOOK(ProcessStage::Reset, "ShopItemPool", [] { ShopItemPool::TokenStateChanged.Clear(); });

// No value means that tokens don't limit anything, because there is no pool or the system is off.
// That differs from an empty list, which would mean that no tag is owned. The caller gets a copy.
std::optional<std::vector<EItemTag>> OwnedTokenTags() {
    const ShopItemPool* pool = ShopItemPool::TryFind();
    if (!pool || !pool->tokenSystemEnabled) return std::nullopt;
    return pool->tokenList;
}

std::vector<std::string> ToList(const IdSet& ids) {
    return {ids.begin(), ids.end()};
}

// Grows by `factor` with each doubling of the count.
float WeightByCount(std::int32_t count, float base, float factor, float most) {
    // The 1 added to the count makes a count of 0 give exactly `base`. With base 1, factor 2 and a
    // cap of 10, counts of 0, 1 and 3 give 1, 3 and 5, and the cap is reached at 22.
    const double weight = static_cast<double>(base) + static_cast<double>(factor) * exact::Log2(count + 1.0);
    return std::min(static_cast<float>(weight), most);
}

std::int32_t CountOnOffer(const std::string& id) {
    const ShopController* shop = ShopController::TryGetExisting();
    if (!shop) return 0;
    // Only active slots that hold an item count, so an empty or hidden slot doesn't push a weight
    // down.
    return static_cast<std::int32_t>(std::ranges::count_if(shop->Slots(), [&](const Ref<ShopSlot>& slot) {
        return slot && slot->Object().IsActive() && slot->ShopItem() && slot->ShopItem()->ID() == id;
    }));
}

// Each bonus is a share of the total that the weights had before any bonus.
std::vector<ItemRarityToWeight> WithLoyaltyBonuses(std::vector<ItemRarityToWeight> weights) {
    // The shares are fractions, and a negative one lowers its rarity. With weights of 60 and 40
    // the total is 100, so a share of 0.1 adds 10 and a share of -0.2 takes 20 away.
    const ItemRarityToWeight bonuses[] = {
        {EItemRarity::Rank1, Skill_LoyaltyCard::GlobalCommonWeightBonus},
        {EItemRarity::Rank2, Skill_LoyaltyCard::GlobalExcellentWeightBonus},
        {EItemRarity::Rank3, Skill_LoyaltyCard::GlobalRareWeightBonus},
        {EItemRarity::Rank4, Skill_LoyaltyCard::GlobalEpicWeightBonus},
        {EItemRarity::Rank5, Skill_LoyaltyCard::GlobalLegendaryWeightBonus}};
    // The total is taken before any bonus is applied, so the order of the bonuses doesn't change
    // the result.
    float total = 0;
    for (const auto& entry : weights) total += entry.weight;
    if (total <= 0 || std::ranges::all_of(bonuses, [](const auto& bonus) { return bonus.weight == 0; }))
        return weights;

    // The map lets a bonus bring in a rarity that the weights didn't name: it starts at 0 and gets
    // its share of the total. Bonuses of 0 are skipped so that they add no empty entries.
    OrderedMap<EItemRarity, float> byRarity;
    for (const auto& [rarity, weight] : weights) byRarity[rarity] = weight;
    for (const auto& [rarity, share] : bonuses)
        if (share != 0) byRarity[rarity] = std::max(0.0f, byRarity[rarity] + total * share);
    weights.clear();
    for (const auto& [rarity, weight] : byRarity) weights.push_back({rarity, weight});
    return weights;
}

// A survivor's only weapon is the gun in her hand, and she can't hold a guard.
bool IsGunForPlayer(const std::string& id) {
    // The record can be null for an id that is no tower, and then the answer is false.
    // SpawnRandomTower relies on this when it reads the record of a gun.
    const auto record = GameBlackBoard::Instance()->GetTowerData(id);
    return record && record->IsGun() &&
           (!SurvivorWeaponSlot::IsSurvivorMode() || SurvivorWeaponSlot::IsEquippable(record.Get()));
}

bool PlayerOwnsGun() {
    // Without a combination manager the player counts as having no gun, so SpawnRandomTower offers
    // one where it can.
    const auto* combinations = CombinationManager::TryGetExisting();
    if (!combinations) return false;
    return std::ranges::any_of(combinations->PlayerTakenUnits, [](const Ref<CombinableUnit>& unit) {
        return unit && IsGunForPlayer(unit->ID());
    });
}

EItemRarity RarityOf(const std::string& id) {
    // An item without tag data counts as Rank1 here, while GetSellableIDsByExactRarity leaves such
    // an item out.
    const ItemTag* tag = ShopItemPool::TryGetItemTag(id);
    return tag ? tag->rarity : EItemRarity::Rank1;
}

// When all weights are 0, this is the first candidate.
std::string WeightedRandomSelectID(const IdSet& candidates, const std::vector<float>& weights) {
    // The weights must match the candidates in number and order, because the two are walked side
    // by side. With weights 2, 3 and 5 the roll lies between 0 and 10; a roll of 4 passes the
    // first sum, 2, and stops at the second, 5.
    float total = 0;
    for (const float weight : weights) total += weight;
    const float roll = Random::Shared().Range(0.0f, total);
    float sum = 0;
    auto weight = weights.begin();
    for (const std::string& id : candidates) {
        sum += *weight++;
        if (roll <= sum) return id;
    }
    // Reached when there are no candidates or the roll lies above the last sum. The caller takes
    // the empty id as a failed draw.
    return {};
}

}  // namespace

ShopItemPool* ShopItemPool::TryFind() {
    // The pool that the shop itself uses goes first, so that callers and the shop agree on one
    // pool. The search through the world is for when there is no shop or it has no pool.
    if (const auto* shop = ShopController::TryGetExisting(); shop && shop->ItemPool())
        return shop->ItemPool();
    const auto* world = engine::World::TryCurrent();
    return world ? world->FindFirst<ShopItemPool>(true) : nullptr;
}

void ShopItemPool::OnCreate() {
    // An id whose record is null is banned as well, so later steps don't offer something without
    // data.
    for (const auto& [id, tower] : GameBlackBoard::TowersSO)
        if (!tower || !tower->CanSell) unsellableIds_.Add(id);
    for (const auto& [id, gene] : GameBlackBoard::GenesSO)
        if (!gene || !gene->CanSell) unsellableIds_.Add(id);
    RefreshUnlockedItems();
    // The hook is a free function that looks up the pool at each call. It keeps no pointer to this
    // one, so it can stay set after the pool is gone.
    RunRules::ownedTokenTags = OwnedTokenTags;
}

void ShopItemPool::OnDestroy() {
    ClearRuntimeRules();
}

const ItemTag* ShopItemPool::TryGetItemTag(std::string_view id) {
    const auto* tags = ItemTagManager::TryGetExisting();
    // The pointer leads into the manager's own table, so use it at once and don't store it. Null
    // stands for both a missing manager and an unknown id.
    return tags ? tags->TagsDic().Find(id) : nullptr;
}

void ShopItemPool::RefreshUnlockedItems() {
    // Cleared before the save is asked: without active progress the set stays empty, and only
    // items that have no unlock cost count as unlocked. The set is a snapshot, so a later unlock
    // shows up only after another refresh.
    unlockedItemIds_.clear();
    if (const auto* inputs = SaveManager::ActiveProgressInputs())
        for (const std::string& id : CopyOf(inputs->UnlockedItems())) unlockedItemIds_.Add(id);
}

bool ShopItemPool::IsItemUnlocked(const std::string& id) const {
    return !ItemRecord::HasUnlockCost(id) || unlockedItemIds_.Contains(id);
}

bool ShopItemPool::IsUnsellableByCurrentRules(const std::string& id) const {
    // One allowance is enough to lift a ban, including the ban that a Unique item gets when it is
    // drawn.
    return unsellableIds_.Contains(id) && !IsRuntimeUnsellableAllowed(id);
}

bool ShopItemPool::IsRuntimeUnsellableAllowed(const std::string& id) const {
    // Allowances are joined by "or", while the filters below are joined by "and". With no
    // allowance registered nothing is lifted, and with no filter registered every id but the empty
    // one passes.
    return !id.empty() &&
           std::any_of(runtimeUnsellableAllowances_.begin(), runtimeUnsellableAllowances_.end(),
                       [&](const auto& rule) { return rule.second(id); });
}

bool ShopItemPool::PassesRuntimeItemFilters(const std::string& id) const {
    return !id.empty() && std::all_of(runtimeItemFilters_.begin(), runtimeItemFilters_.end(),
                                      [&](const auto& rule) { return rule.second(id); });
}

void ShopItemPool::RegisterRuntimeItemFilter(const void* source, IdRule filter) {
    // A source has one filter at most: registering again replaces the former one. An empty
    // function is turned away here, because calling it later would throw.
    if (source && filter) runtimeItemFilters_.InsertOrAssign(source, std::move(filter));
}

void ShopItemPool::RegisterRuntimeUnsellableAllowance(const void* source, IdRule allowance) {
    if (source && allowance) runtimeUnsellableAllowances_.InsertOrAssign(source, std::move(allowance));
}

void ShopItemPool::RegisterRuntimeIgnoreTokenRule(const void* source) {
    // Sources form a set, so registering one twice counts once and a single unregister takes it
    // back. The token rule returns when the last source is gone.
    if (source) runtimeIgnoreTokenRuleSources_.Add(source);
}

void ShopItemPool::ClearRuntimeRules() {
    // Only the rules of game modes go. The bans in unsellableIds_ stay, also those added during
    // play.
    runtimeItemFilters_.clear();
    runtimeUnsellableAllowances_.clear();
    runtimeIgnoreTokenRuleSources_.clear();
}

bool ShopItemPool::IsSellable(const std::string& id) const {
    // Tokens are not asked here; callers add that rule themselves. The check for tag data also
    // lets Sells read the tags of an id that passed without testing for null.
    return !IsUnsellableByCurrentRules(id) && HasItemTagData(id) && PassesRuntimeItemFilters(id) &&
           IsItemUnlocked(id);
}

bool ShopItemPool::Sells(const std::string& id, std::span<const EItemTag> families) const {
    if (!IsSellable(id)) return false;
    // The families given by the caller are compared, not tokenList, so this can answer for tokens
    // that the player doesn't own yet. Under the token rule an item without tags is never sold.
    return !AppliesTokenRule() ||
           std::ranges::any_of(TryGetItemTag(id)->tags, [&](EItemTag tag) { return Holds(families, tag); });
}

IdSet ShopItemPool::KeepSellable(std::span<const std::string> ids) const {
    // A set, because an item can be listed under several owned tags. Kept twice, it would be
    // weighed twice in the draw.
    IdSet sellable;
    for (const std::string& id : ids)
        if (IsSellable(id)) sellable.Add(id);
    return sellable;
}

IdSet ShopItemPool::GetAllSellableTowerIDs() const {
    const GameBlackBoard& board = *GameBlackBoard::Instance();
    if (!AppliesTokenRule()) return KeepSellable(board.GetAllTowersID());
    std::vector<std::string> ids;
    for (const EItemTag tag : tokenList)
        std::ranges::move(board.GetTowersByTag(tag), std::back_inserter(ids));
    return KeepSellable(ids);
}

IdSet ShopItemPool::GetAllSellableGeneIDs() const {
    const GameBlackBoard& board = *GameBlackBoard::Instance();
    if (!AppliesTokenRule()) return KeepSellable(board.GetAllGenesID());
    std::vector<std::string> ids;
    for (const EItemTag tag : tokenList) std::ranges::move(board.GetGenesByTag(tag), std::back_inserter(ids));
    return KeepSellable(ids);
}

IdSet ShopItemPool::GetAllSellableIDs() const {
    IdSet ids = GetAllSellableTowerIDs();
    for (const std::string& id : GetAllSellableGeneIDs()) ids.Add(id);
    return ids;
}

ShopItem* ShopItemPool::SpawnShopItem(const std::string& id) {
    // Bans, unlocks and tokens are not asked for a named id. SpawnRandomItemWithWeights depends on
    // that, as it bans a Unique id just before it asks for its object.
    if (PassesRuntimeItemFilters(id)) {
        auto& item =
            Instantiate(*shopItemPrefab, Vector3{}, Quaternion::Identity(), &Object()).Get<ShopItem>();
        item.Init(id);
        return &item;
    }
    // A filtered id is replaced by one of its own kind if possible, and otherwise by anything on
    // sale. The substitutes have passed the runtime filters already, so the call that comes back
    // here with the drawn id makes the object and doesn't look for a substitute again.
    IdSet substitutes = IsGeneId(id)    ? GetAllSellableGeneIDs()
                        : IsTowerId(id) ? GetAllSellableTowerIDs()
                                        : IdSet();
    if (substitutes.empty()) substitutes = GetAllSellableIDs();
    if (!substitutes.empty()) return SpawnRandomItemWithWeights(substitutes);
    GameLog::LogWarning("[ShopItemPool] 商店物品 " + id + " 被过滤后没有可替代候选");
    return nullptr;
}

std::vector<ItemRarityToWeight> ShopItemPool::GetCurrentWaveRarityWeights() const {
    const auto* level = LevelManager::TryGetExisting();
    auto* rounds = EndlessLevelManager::TryGetExisting();
    if (level && rounds) {
        // A round's own distribution replaces the pool's weights as a whole and isn't mixed with
        // them. The loyalty bonuses apply to either.
        const auto round = rounds->GetCurrentRoundData(level->Round());
        if (round && !round->ShopRarityDistribution().empty())
            return WithLoyaltyBonuses(round->ShopRarityDistribution());
    }
    return WithLoyaltyBonuses(itemRarityToWeights);
}

float ShopItemPool::GetRawWeight(const std::string& id) const {
    float byTags = baseTagWeight;
    if (const ItemTag* data = TryGetItemTag(id)) {
        // The tag data came from this same manager, so it exists here.
        const auto& taken = ItemTagManager::TryGetExisting()->PlayerTakenTagCountDic();
        for (const EItemTag tag : data->tags) {
            const std::int32_t* count = taken.Find(tag);
            if (!count) continue;
            // Nearly every gun carries Bullet, so that tag says nothing about the player's plan.
            const float weight =
                tag == EItemTag::Bullet
                    ? 1
                    : WeightByCount(*count, baseTagWeight, tagWeightscalingFactor, maxTagWeight);
            // The strongest tag decides, and tags don't add up, so an item with many tags has no
            // edge by their number. With the default values, owned counts of 1 and 3 give 3 and 5,
            // and the item gets 5.
            byTags = std::max(byTags, weight);
        }
    }
    const auto* combinations = CombinationManager::TryGetExisting();
    const float byRecipes =
        WeightByCount(combinations ? combinations->GetCanCombineCountWithPlayerTaken(id) : 0,
                      baseCombinationWeight, combinationWeightscalingFactor, maxCombinationWeight);
    // With the default values, 5 by tags and 3 by one recipe blend to 4, and one copy already on
    // offer halves that to 2.
    return exact::Pow(sameItemWeightFactor, CountOnOffer(id)) * Lerp(byTags, byRecipes, tagFactor);
}

std::vector<float> ShopItemPool::GetOfferWeights(const IdSet& candidates) const {
    std::vector<float> weights;
    OrderedMap<EItemRarity, float> rawSums;
    // The first pass stores the raw weights and sums them by rarity. The second pass needs both,
    // so the two can't be joined.
    for (const std::string& id : candidates) rawSums[RarityOf(id)] += weights.emplace_back(GetRawWeight(id));

    // A rarity is drawn by its own weight, however many items it has.
    const auto wanted = GetCurrentWaveRarityWeights();
    // Where the shop sells nothing but the player's own picks, each of them can come in every round.
    constexpr float kLeastForPicks = 2;
    // The floor holds for a whole rarity, not for an item: a rarity with weight 0, or with no
    // entry, gets 2 to divide among its candidates.
    const float least = ShouldIgnoreTokenRule() ? kLeastForPicks : 0;
    auto weight = weights.begin();
    for (const std::string& id : candidates) {
        const EItemRarity rarity = RarityOf(id);
        // A rarity of weight 60 whose two candidates have raw weights 1 and 3 gives them 15 and
        // 45. A rarity without an entry gets the floor. The weight of a rarity that has no
        // candidates goes to nobody, so the others become likelier in proportion.
        const auto entry = std::ranges::find(wanted, rarity, &ItemRarityToWeight::rarity);
        const float share = std::max(least, entry != wanted.end() ? entry->weight : 0);
        *weight++ *= rawSums[rarity] > 0 ? share / rawSums[rarity] : 0;
    }
    return weights;
}

ShopItem* ShopItemPool::SpawnRandomItemWithWeights(const IdSet& candidates) {
    if (candidates.empty()) {
        GameLog::LogWarning("[ShopItemPool] 当前没有可生成的商店物品候选");
        return nullptr;
    }
    const std::string id = WeightedRandomSelectID(candidates, GetOfferWeights(candidates));
    if (id.empty()) {
        GameLog::LogWarning("[ShopItemPool] 权重选择失败，未生成商店物品");
        return nullptr;
    }
    // A Unique item is banned when it is drawn, not when it is bought, so it doesn't come back
    // even if the player passes it by, unless an allowance lifts the ban.
    if (RarityOf(id) == EItemRarity::Unique) AddUnsellableID(id);
    return SpawnShopItem(id);
}

ShopItem* ShopItemPool::SpawnRandomShopItem() {
    return SpawnRandomItemWithWeights(GetAllSellableIDs());
}

ShopItem* ShopItemPool::SpawnRandomShopItemExcluding(const IdSet& excluded) {
    IdSet others = GetAllSellableIDs();
    for (const std::string& id : excluded) others.Remove(id);
    // The exclusion gives way when it would leave nothing: a repeated item is preferred to an
    // empty offer.
    return others.empty() ? SpawnRandomShopItem() : SpawnRandomItemWithWeights(others);
}

ShopItem* ShopItemPool::SpawnRandomTower() {
    const IdSet towers = GetAllSellableTowerIDs();
    IdSet guns, plainGuns, fighters;
    // The sets overlap, and the order of the tests matters: an id in `guns` is known to have a
    // record, so the next test can read its tags.
    for (const std::string& id : towers) {
        const auto record = GameBlackBoard::Instance()->GetTowerData(id);
        if (IsGunForPlayer(id)) guns.Add(id);
        if (guns.Contains(id) && Holds(record->Tags, EItemTag::Normal)) plainGuns.Add(id);
        if (record && record->IsWall <= 0) fighters.Add(id);
    }
    // Traps alone don't win a fight: whoever has nothing that shoots is offered something that does. A plain
    // gun, where there is one: many of those that come with a weapon's token lose the first fight alone.
    if (!guns.empty() && !PlayerOwnsGun())
        return SpawnRandomItemWithWeights(plainGuns.empty() ? guns : plainGuns);
    // Walls are left out as long as anything else is on sale.
    return SpawnRandomItemWithWeights(fighters.empty() ? towers : fighters);
}

void ShopItemPool::NotifyTokenStateChanged() {
    // The version goes up before the event, so a listener that reads it sees the new number.
    // Callers must have set the switch and the list by then.
    ++tokenStateVersion_;
    TokenStateChanged.Raise();
    GameTelemetry::Record("token_pool_changed", [this] {
        JsonValue::Array names;
        for (const EItemTag tag : tokenList) names.emplace_back(EnumName(tag));
        return JsonValue(JsonValue::Object{{"enabled", tokenSystemEnabled},
                                           {"owned_tags", std::move(names)},
                                           {"revision", tokenStateVersion_}});
    });
}

bool ShopItemPool::AddTokenTags(std::span<const EItemTag> tags) {
    // Built on a copy so that a call without news changes nothing and tells nobody. Checking
    // against the growing copy also drops repeats within `tags`: {Normal} with {Defend, Defend,
    // None} becomes {Normal, Defend}.
    std::vector<EItemTag> extended = tokenList;
    for (const EItemTag tag : tags)
        if (tag != EItemTag::None && !Holds(extended, tag)) extended.push_back(tag);
    if (extended == tokenList) return false;
    tokenList = std::move(extended);
    NotifyTokenStateChanged();
    return true;
}

bool ShopItemPool::ResetTokenTagsToDefault() {
    // The empty list becomes {Normal} in RestoreTokenState. The switch keeps its state.
    return RestoreTokenState(tokenSystemEnabled, {});
}

bool ShopItemPool::SetTokenSystemEnabled(bool enabled) {
    // The list of tags is left alone, so switching the system off and on again brings back the
    // same tokens.
    if (std::exchange(tokenSystemEnabled, enabled) == enabled) return false;
    NotifyTokenStateChanged();
    return true;
}

bool ShopItemPool::RestoreTokenState(bool enabled, std::span<const EItemTag> tags) {
    // Old saves hold this number for what is Defend today.
    constexpr auto kRetiredDefendTag = static_cast<EItemTag>(7);
    std::vector<EItemTag> restored;
    for (EItemTag tag : tags) {
        // Translated before the checks for known and repeated tags, so a save that holds both the
        // old number and Defend yields one Defend.
        if (tag == kRetiredDefendTag) tag = EItemTag::Defend;
        const bool isKnown = EnumOf<EItemTag>().TryName(static_cast<std::int64_t>(tag));
        if (isKnown && tag != EItemTag::None && !Holds(restored, tag)) restored.push_back(tag);
    }
    // The list never ends up empty here, since the token rule would then leave nothing on sale.
    if (restored.empty()) restored = {EItemTag::Normal};
    // The order of the tags counts in this comparison, so the same tags in another order are a
    // change and raise the event.
    if (restored == tokenList && enabled == tokenSystemEnabled) return false;
    tokenSystemEnabled = enabled;
    tokenList = std::move(restored);
    NotifyTokenStateChanged();
    return true;
}

std::string ShopItemPool::GetRandomIDFromCandidates(std::span<const std::string> candidates) {
    return candidates.empty() ? std::string() : Random::Shared().Pick(candidates);
}

std::string ShopItemPool::GetRandomIDBalancedByCategory(std::span<const std::string> towers,
                                                        std::span<const std::string> genes) {
    // The kind is drawn first, so the longer list doesn't crowd out the shorter. With 30 towers
    // and 10 genes, a given tower comes once in 60 draws and a given gene once in 20. If one list
    // is empty the other is used, and if both are, the id is empty.
    const bool takesTower = !towers.empty() && (genes.empty() || Random::Shared().Unit() < 0.5f);
    return GetRandomIDFromCandidates(takesTower ? towers : genes);
}

std::vector<std::string> ShopItemPool::GetSellableIDsByExactRarity(const IdSet& ids, EItemRarity rarity) {
    std::vector<std::string> found;
    for (const std::string& id : ids)
        if (const ItemTag* tag = TryGetItemTag(id); tag && tag->rarity == rarity) found.push_back(id);
    return found;
}

std::string ShopItemPool::GetRandomSellableGeneIDByCurrentRules() {
    // Rewards can be asked for long after OnCreate, so the unlocks are read again before the
    // candidates are listed.
    RefreshUnlockedItems();
    return GetRandomIDFromCandidates(ToList(GetAllSellableGeneIDs()));
}

std::string ShopItemPool::GetRandomSellableItemIDByExactRarity(EItemRarity rarity) {
    RefreshUnlockedItems();
    return GetRandomIDFromCandidates(GetSellableIDsByExactRarity(GetAllSellableIDs(), rarity));
}

std::string ShopItemPool::GetRandomLockedSafeRewardID() {
    RefreshUnlockedItems();
    // The two kinds are kept apart so that the balanced draw can choose between them.
    const auto towers = GetSellableIDsByExactRarity(GetAllSellableTowerIDs(), EItemRarity::Rank2);
    const auto genes = GetSellableIDsByExactRarity(GetAllSellableGeneIDs(), EItemRarity::Rank2);
    std::string id = GetRandomIDBalancedByCategory(towers, genes);
    GameLog::LogFormat("[LockedSafe] Rank2 reward selected={0}, towerCandidates={1}, geneCandidates={2}", id,
                       towers.size(), genes.size());
    return id;
}

std::string ShopItemPool::GetRandomTowerID() const {
    // Bans, filters and unlocks still apply. Being const, this doesn't refresh the unlocks and
    // goes by the last snapshot.
    return GetRandomIDFromCandidates(ToList(KeepSellable(GameBlackBoard::Instance()->GetAllTowersID())));
}

std::string ShopItemPool::GetRandomGeneID() const {
    return GetRandomIDFromCandidates(ToList(KeepSellable(GameBlackBoard::Instance()->GetAllGenesID())));
}

}  // namespace game
