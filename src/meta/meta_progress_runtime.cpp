/*
 * Turns the upgrades a player owns into numbers and effects for the run, the shop, the chunks, the
 * loot and the combining of units. ReloadUnlockedIds copies ids, levels and parsed parameters from
 * the save into owned_ and disabledIds_, and the queries read those copies, so a change in the
 * save counts only after a reload. Amount and Rolls give nothing for an upgrade that is not
 * enabled, which lets callers add their result without asking first. One-time effects keep a flag
 * or a counter: a new run clears them, and the checkpoint carries those that must outlive a
 * reload.
 */
#include "meta/meta_progress_runtime.h"

#include "catalog/black_board/game_black_board.h"
#include "catalog/records/meta_progress_data.h"
#include "combat/unit_state/contributions/attribute_contribution_binding.h"
#include "combat/unit_state/state/unit_state.h"
#include "economy/coin_manager.h"
#include "economy/combinable_unit.h"
#include "economy/shop_controller.h"
#include "economy/shop_item_pool.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_item.h"
#include "engine/base/numbers.h"
#include "engine/base/random.h"
#include "engine/registry/register.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "meta/meta_progress_crafted_item_runtime.h"
#include "meta/token_unlock_state.h"
#include "player/weapon_skill_data.h"
#include "run/loop/level_manager.h"
#include "run/modes/game_mode_manager.h"
#include "run/waves/round_runtime_data.h"
#include "save/format/save_fields.h"
#include "save/save_manager.h"
#include "skills/skill_manager.h"

namespace game {

REGISTER_TYPE(MetaProgressRuntime);

using namespace MetaNode;

namespace {

constexpr std::string_view kIsRefreshFree = "ShopRefreshIsFree", kRestocksLeft = "ShopRestocksLeft";
REGISTER_SAVE_FIELDS({SaveField::Of<bool>(kIsRefreshFree, {.run = 62}, RunOnlyKeys),
                      SaveField::Of<std::int32_t>(kRestocksLeft, {.run = 63}, RunOnlyKeys)});

// A key that is absent and one that holds another type are treated alike: both give the fallback.
template <class T>
T ValueOr(const RunCheckpointData& run, std::string_view key, T fallback) {
    const SaveValue* value = run.TryGetValue(key);
    const T* held = value ? value->TryGet<T>() : nullptr;
    return held ? *held : fallback;
}

const MetaProgressDataSO* RecordOf(std::string_view id) {
    const Ref<MetaProgressDataSO>* record = GameBlackBoard::MetaProgressSO.Find(id);
    return record ? record->Get() : nullptr;
}

// The token's id is built from the tag's name, so renaming a tag changes the id that is looked up.
// Either the skill held in this run or the player's saved progress is enough.
bool HasTokenFor(EItemTag tag, const RunProgressInputs* inputs) {
    if (tag == EItemTag::None || tag == EItemTag::Normal || tag == EItemTag::AllPowerful) return true;
    const std::string token = "S_" + EnumName(tag) + "Token";
    const SkillManager* skills = SkillManager::TryGetExisting();
    return (skills && skills->HasSkillById(token)) || TokenUnlockState::IsTokenAvailable(inputs, token);
}

// A missing record counts as not cheap. IsBasicItem reads its item without a check and relies on
// this having been asked first.
template <class Record>
bool IsCheap(const Ref<Record>& item) {
    constexpr std::int32_t kHighestRank = 2;
    return item && static_cast<std::int32_t>(item->RankLevel) <= kHighestRank;
}

// What the shop could sell, and what is made of nothing else.
template <class Record>
bool IsBasicItem(const Ref<Record>& item, const RunProgressInputs* inputs) {
    return item->CanSell && item->CombFormula.empty() &&
           (item->UnlockCost < 1 || (inputs && ListHolds(inputs->UnlockedItems(), item->ID))) &&
           std::ranges::all_of(item->Tags, [&](EItemTag tag) { return HasTokenFor(tag, inputs); });
}

// With both present each has an even chance. If one is null the other is taken, and two nulls give
// null.
template <class Ingredient>
Ingredient* PickIngredient(Ingredient* main, Ingredient* sub) {
    return !main || (sub && Random::Shared().Below(2) == 1) ? sub : main;
}

}  // namespace

MetaProgressRuntime::MetaProgressRuntime()
    : sideBySideSource_(std::make_unique<AttributeContributionBinding>(
          "MetaProgress.SideBySide.Attack", EUnitProperty::Atk, EPropertyBonusType::AddValue, "Primary")) {}

MetaProgressRuntime::~MetaProgressRuntime() = default;

void MetaProgressRuntime::OnCreate() {
    Singleton::OnCreate();
    // The provider is registered only for the instance the singleton has settled on, so a second
    // one can't replace it.
    if (TryGetExisting() == this) WeaponSkillLevelService::RegisterProvider(this);
    ReloadUnlockedIds();
}

void MetaProgressRuntime::OnDestroy() {
    WeaponSkillLevelService::UnregisterProvider(this);
    Singleton::OnDestroy();
}

// ---- what the player owns

void MetaProgressRuntime::ReloadUnlockedIds() {
    owned_.clear();
    disabledIds_.clear();
    const RunProgressInputs* inputs = SaveManager::ActiveProgressInputs();
    if (!inputs) return;
    // Ids that are empty or have a saved level below 1 are passed over, so such an entry neither
    // adds an upgrade nor removes one already taken in.
    const auto own = [&](const std::string& id, std::int32_t savedLevel) {
        if (id.empty() || savedLevel < 1) return;
        const std::int32_t level = ResolveClampedLevel(id, savedLevel);
        const MetaProgressDataSO* record = RecordOf(id);
        owned_[id] = {level, MetaProgressDataSO::ParseAttributeValues(
                                 record ? record->GetMechParamsForLevel(level) : "")};
    };
    // The plain list goes first, at level 1, and the list with levels then overwrites it. An id
    // that is in both, with level 3 in the second, ends at 3 or at its maximum if that is lower.
    for (const std::string& id : CopyOf(inputs->UnlockedMetaProgress())) own(id, 1);
    if (const auto* levels = inputs->MetaProgressLevels())
        for (const MetaProgressLevelSaveEntry& entry : *levels) own(entry.ID, entry.Level);
    // This must come after both lists, because an id is only kept as disabled when it is owned.
    for (const std::string& id : CopyOf(inputs->DisabledMetaProgress()))
        if (owned_.contains(id)) disabledIds_.insert(id);
}

std::int32_t MetaProgressRuntime::ResolveClampedLevel(std::string_view id, std::int32_t level) {
    if (level < 1) return 0;
    // The record's own maximum comes first. Without a record, a weapon skill is held to the common
    // maximum, and an unknown id keeps the level it was saved with.
    if (const MetaProgressDataSO* record = RecordOf(id)) return std::min(level, record->GetMaxLevel());
    return WeaponSkillDataCatalog::IsWeaponSkillId(id) ? std::min(level, WeaponSkillDataSO::MaxLevel) : level;
}

std::int32_t MetaProgressRuntime::GetLevel(std::string_view id) const {
    const auto found = owned_.find(id);
    return found == owned_.end() ? 0 : found->second.level;
}

float MetaProgressRuntime::GetParam(std::string_view id, std::size_t index, float fallback) const {
    const auto pick = [&](const std::vector<float>& params) {
        return index < params.size() ? params[index] : fallback;
    };
    // Being switched off makes no difference here, so callers that care must ask IsEnabled. What
    // isn't owned is read from its record at level 0 and parsed on each call. An index past the
    // end gives the fallback in both cases.
    if (const auto found = owned_.find(id); found != owned_.end()) return pick(found->second.params);
    const MetaProgressDataSO* record = RecordOf(id);
    return record ? pick(MetaProgressDataSO::ParseAttributeValues(record->GetMechParamsForLevel(0)))
                  : fallback;
}

std::int32_t MetaProgressRuntime::GetUnlockedLevel(std::string_view weaponSkillId) const {
    return WeaponSkillDataCatalog::IsWeaponSkillId(weaponSkillId) && IsEnabled(weaponSkillId)
               ? GetLevel(weaponSkillId)
               : 0;
}

float MetaProgressRuntime::NormalizeChance(float value) {
    // Exactly 1 is not divided, so it means certainty and not one percent. 150 becomes 1.5 and is
    // then cut to 1.
    return Clamp01(value > 1 ? value / 100 : value);
}

std::int32_t MetaProgressRuntime::Amount(std::string_view id, float fallback) const {
    return IsEnabled(id) ? RoundToInt(GetParam(id, 0, fallback)) : 0;
}

bool MetaProgressRuntime::Rolls(std::string_view id, float fallback) const {
    // The order matters: an upgrade that isn't enabled draws no random number.
    return IsEnabled(id) && Random::Shared().Unit() < NormalizeChance(GetParam(id, 0, fallback));
}

// ---- the run

void MetaProgressRuntime::OnNewRunStarted() {
    // The reload comes first and the grant last, because the grant reads its count from the
    // reloaded upgrades and does nothing while its flag from the run before is still set.
    ReloadUnlockedIds();
    wingCycloneTriggered_ = eternalFireUsed_ = false;
    initialChunkBonusAppliedThisRun_ = royalExpressGrantedThisRun_ = firstShopRefreshFreeAvailable = false;
    eternalFireEndTime_ = 0;
    autoRestockRemaining_ = 0;
    healingAccumulator_ = 0;
    TryGrantRoyalExpressItem();
}

void MetaProgressRuntime::TryGrantRoyalExpressItem() {
    auto* storage = StorageBoxController::TryGetExisting();
    const GameBlackBoard* board = GameBlackBoard::TryGetExisting();
    const std::int32_t count = Amount(RoyalExpress, 1);
    if (royalExpressGrantedThisRun_ || count < 1 || !storage || !board) return;
    // The mode may keep items out of the run, or bring the player's picks alone, which need no token.
    if (auto* modes = GameModeManager::TryGetExisting()) modes->Init(false);
    const ShopItemPool* pool = ShopItemPool::TryFind();
    const RunProgressInputs* inputs = SaveManager::ActiveProgressInputs();
    std::vector<std::string> candidates;
    // Shared by towers and genes, which therefore end up in one list and are drawn from together.
    const auto consider = [&](const std::string& id, const auto& item) {
        if (!IsCheap(item) || (pool && !pool->PassesRuntimeItemFilters(id))) return;
        // When the pool ignores the token rule, the whole basic check is left out, along with its
        // tests for sale, formula and unlocking.
        if ((pool && pool->ShouldIgnoreTokenRule()) || IsBasicItem(item, inputs)) candidates.push_back(id);
    };
    for (const std::string& id : board->GetAllTowersID()) consider(id, board->GetTowerData(id));
    for (const std::string& id : board->GetAllGenesID()) consider(id, board->GetGeneData(id));
    if (candidates.empty()) return;
    // Set only now, so a call that found no candidates doesn't count as a grant.
    royalExpressGrantedThisRun_ = true;
    // Each item is a draw of its own from the full list, so the same id can come up more than
    // once.
    for (std::int32_t i = 0; i < count; ++i) storage->StoreNew(Random::Shared().Pick(candidates));
}

void MetaProgressRuntime::CaptureCheckpoint(RunCheckpointData& checkpoint) const {
    checkpoint.SetWingCycloneUsed(wingCycloneTriggered_);
    checkpoint.SetEternalFireUsed(eternalFireUsed_);
    checkpoint.Apply(kIsRefreshFree, SaveValue(firstShopRefreshFreeAvailable));
    checkpoint.Apply(kRestocksLeft, SaveValue(autoRestockRemaining_));
}

void MetaProgressRuntime::RestoreCheckpoint(const RunCheckpointData& checkpoint) {
    wingCycloneTriggered_ = checkpoint.WingCycloneUsed();
    eternalFireUsed_ = checkpoint.EternalFireUsed();
    // The next shop sets them anew, but until then they are saved again as they were.
    firstShopRefreshFreeAvailable = ValueOr(checkpoint, kIsRefreshFree, false);
    autoRestockRemaining_ = ValueOr(checkpoint, kRestocksLeft, 0);
    // The end time isn't part of the checkpoint, so a restored run starts without one, even if the
    // effect has been used.
    eternalFireEndTime_ = 0;
}

// ---- the shop

void MetaProgressRuntime::OnEnterShopState(const RoundRuntimeData* /*round*/) {
    // The upgrades are read again on each visit, before the two allowances below are worked out
    // from them.
    ReloadUnlockedIds();
    firstShopRefreshFreeAvailable = IsEnabled(FirstRollDiscount);
    autoRestockRemaining_ = Amount(AutoRestock, 1);
    // What was saved in the middle of a visit goes on with what that had left. Its wage tells that it had
    // begun.
    const RunCheckpointData* run =
        SaveManager::IsRunBeingRestored() ? SaveManager::ActiveRunCheckpoint() : nullptr;
    // If the checkpoint is at round 4 and the wage was settled for round 4, the visit had begun
    // and the lines below apply. If the last settled round is 3, the visit is new and keeps its
    // full allowance.
    if (!run || run->ShopRewardSettledRound() != run->Round()) return;
    // The saved value can only take the free refresh away, never give it to a player whose upgrade
    // is off. Without a saved value the fresh one stands.
    firstShopRefreshFreeAvailable &= ValueOr(*run, kIsRefreshFree, true);
    // With 2 restocks allowed and 1 saved as left, 1 remains. The smaller number also wins if the
    // upgrade now allows fewer than were saved.
    autoRestockRemaining_ =
        std::min(autoRestockRemaining_, ValueOr(*run, kRestocksLeft, autoRestockRemaining_));
}

std::int32_t MetaProgressRuntime::ResolveWaveCoins(std::int32_t coins) const {
    return coins + Amount(ExtraAllowance, 1);
}

std::int32_t MetaProgressRuntime::ResolveShopDiscountLimit(std::int32_t baseLimit) const {
    // The parameter is a floor and not an addition: with 5, a base limit of 2 becomes 5 and one of
    // 7 stays 7.
    return IsEnabled(ClearanceSale) ? std::max(baseLimit, Amount(ClearanceSale, 3)) : baseLimit;
}

float MetaProgressRuntime::ResolveShopDiscountChance(float baseChance) const {
    return IsEnabled(ClearanceSale) ? std::max(baseChance, GetParam(ClearanceSale, 1, 0)) : baseChance;
}

void MetaProgressRuntime::OnManualShopRefresh() {
    // The flag is read and cleared in one step, before the display asks for the cost again.
    // Whoever charges for this refresh must therefore call ResolveShopRefreshCost before this
    // method.
    if (!std::exchange(firstShopRefreshFreeAvailable, false)) return;
    if (auto* shop = ShopController::TryGetExisting()) shop->RefreshRefreshCostDisplay();
}

void MetaProgressRuntime::OnShopItemPurchased(ShopSlot* slot) {
    auto* shop = ShopController::TryGetExisting();
    if (!slot || !shop || autoRestockRemaining_ <= 0 || !IsEnabled(AutoRestock)) return;
    // Counted down before the slot is filled, so anything the restocking sets off already sees the
    // lower number.
    --autoRestockRemaining_;
    shop->RestockPurchasedSlot(slot);
}

// ---- chunks

std::int32_t MetaProgressRuntime::ResolveRequiredChunksToOpen(std::int32_t baseCount) const {
    const LevelManager* level = LevelManager::TryGetExisting();
    const auto round = level && IsEnabled(MoonlightCall) ? level->CurrentRoundRuntimeData() : nullptr;
    // A negative base counts as 0. With a base of 3 and a parameter of 1, a night round needs 4
    // and a day round 3.
    return std::max(0, baseCount) + (round && round->Night() ? Amount(MoonlightCall, 1) : 0);
}

std::int32_t MetaProgressRuntime::ResolveMaxSelectedChunks(std::int32_t baseCount) const {
    return std::max(0, baseCount) + Amount(LineExtension, 4);
}

std::int32_t MetaProgressRuntime::ConsumeInitialChunkBonusCount() {
    const SaveManager* saves = SaveManager::TryGetExisting();
    const LevelManager* level = LevelManager::TryGetExisting();
    // These cases return before the flag is touched, so asking during a reload doesn't use up the
    // bonus.
    if (!IsEnabled(BorderPioneer) || (saves && saves->IsReloadingScene()) || (level && level->Round() >= 1))
        return 0;
    // The exchange sets the flag and hands back its old value: the first call gets the amount,
    // later ones get 0 until OnNewRunStarted clears it.
    return std::exchange(initialChunkBonusAppliedThisRun_, true) ? 0 : Amount(BorderPioneer, 4);
}

std::int32_t MetaProgressRuntime::ResolveSkipChunkCoinReward(std::int32_t remainingChunks) const {
    return std::max(0, remainingChunks) * std::max(0, Amount(LandSlimming, 1));
}

// ---- loot

std::int32_t MetaProgressRuntime::GetLootRerollCost() const {
    // This gives a price even when the upgrade isn't enabled. TryConsumeLootRerollCost is what
    // checks that.
    return std::max(0, RoundToInt(GetParam(RoyalSelection, 0, 1)));
}

bool MetaProgressRuntime::TryConsumeLootRerollCost() {
    auto* coins = CoinManager::TryGetExisting();
    const std::int32_t cost = GetLootRerollCost();
    if (!CanRerollLootSelection() || !coins || !coins->CheckCoin(cost)) return false;
    // A price of 0 still counts as a successful reroll, but no coins are touched.
    if (cost > 0) coins->ConsumeCoin(cost);
    return true;
}

// ---- combining

bool MetaProgressRuntime::TryPreserveCraftingIngredient(CombinableUnit* main, CombinableUnit* sub) {
    auto* storage = StorageBoxController::TryGetExisting();
    // The storage is checked before the roll, and the roll before the choice, so no random number
    // is drawn without a box to put the copy in.
    const CombinableUnit* kept = storage && Rolls(AdvancedForge, 0.1f) ? PickIngredient(main, sub) : nullptr;
    GridUnit* unit = kept ? kept->TryGet<GridUnit>() : nullptr;
    return unit && storage->StoreCopyFromField(unit);
}

StorageBoxItem* MetaProgressRuntime::TryPreserveStorageBoxCraftingIngredient(StorageBoxItem* main,
                                                                             StorageBoxItem* sub) {
    // No copy is made here: the caller gets one of its own two items back, or null when the roll
    // fails.
    return Rolls(AdvancedForge, 0.1f) ? PickIngredient(main, sub) : nullptr;
}

// Writes only to the state and the reward, so it serves units on the field and items in the box
// alike.
void MetaProgressRuntime::GiveCraftingGifts(UnitState& state, ISalable* salable) const {
    // A failed roll leaves the tag as it is, so a unit that already has it keeps it.
    if (Rolls(PerfectFusion, 0.1f)) state.SetMetaUniversalTag(true);
    if (IsEnabled(CriticalShield)) {
        state.SetMetaCriticalShieldDuration(std::max(0.0f, GetParam(CriticalShield, 0, 3)));
        // Combining again renews a shield that was already spent.
        state.SetMetaCriticalShieldUsed(false);
    }
    if (IsEnabled(MasterworkCraft))
        salable->SetReward(salable->Reward() + std::max(0.0f, GetParam(MasterworkCraft, 0, 1)));
}

void MetaProgressRuntime::ApplyCombinationResult(GridUnit* unit) {
    FieldItem* item = unit ? unit->TryGet<FieldItem>() : nullptr;
    if (!item || !item->UnitState()) return;
    GiveCraftingGifts(*item->UnitState(), item);
    // This has to follow the gifts, because it reads the tag and the shield they have just
    // written.
    MetaProgressCraftedItemRuntime::ApplyState(&item->Object());
}

// The gifts take effect when it is set down.
void MetaProgressRuntime::ApplyCombinationResult(StorageBoxItem* item) {
    if (item && item->Persistence() && item->UnitState()) GiveCraftingGifts(*item->UnitState(), item);
}

}  // namespace game
