/*
 * Draws the skills or tokens of an offer from the catalogue in SkillDataManager. A skill takes two
 * steps, a roll for the rarity and then a pick among the candidates of that rarity, while tokens
 * are picked directly from those not owned. The deterministic functions take each number from the
 * seed context and a list of keys, the random ones from the shared generator. Both kinds use the
 * same candidate lists, which have already passed the runtime filters. Without a SkillDataManager
 * every offer is empty.
 */
#include "skills/loot/skill_spawn_kit.h"

#include "economy/shop_item_pool.h"
#include "engine/base/random.h"
#include "engine/base/text.h"
#include "meta/token_unlock_state.h"
#include "player/weapon_skill_reward_catalog.h"
#include "skills/hud/skill_inventory_system.h"
#include "skills/hud/skill_item_ui.h"
#include "skills/loot/loot_chest_determinism.h"
#include "skills/loot/skill_needs.h"
#include "skills/skill_manager.h"
#include "skills/skill_ui_manager.h"

#include <algorithm>
#include <numeric>

namespace game {
namespace {

// The first key of each kind of draw. Saved chests rely on them.
constexpr std::int32_t kRarityDraw = 0, kSkillDraw = 1, kTokenDraw = 100;
// An attempt fails when the roll gives no rarity or the rarity has no candidates left. The limits
// make the loops end even so: three options get at most 24 seeded attempts or 9 random ones.
constexpr std::int32_t kSeededAttemptsPerOption = 8, kRandomAttemptsPerOption = 3;

// Signed, so that comparing with a negative count works as expected; against an unsigned size it
// would turn into a huge number.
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

// Capped means that the held stack has reached MaxStack, such as 3 of 3. When the UI, the
// inventory or the slot is missing, the skill counts as not capped and stays on offer.
bool IsCapped(const SkillDataSO& record) {
    const SkillUIManager* ui = SkillUIManager::TryGetExisting();
    const SkillInventorySystem* inventory = ui ? ui->SkillInventorySystem() : nullptr;
    const SkillItemUI* slot = inventory ? inventory->GetSkillItemByID(record.ID) : nullptr;
    return slot && slot->Stack() >= record.MaxStack;
}

// From 1; 0 when the roll lies above all chances together. Chances that make more than 1 together, such as
// the percentages of the level's rounds, are taken as shares.
std::int32_t RarityOf(float roll, std::span<const float> rarities) {
    // Chances of 60, 30 and 10 add up to 100, so a roll of 0.75 becomes 75; the running sums are
    // 60 and 90, which gives rarity 2. Chances of 0.5 and 0.3 leave the roll as it is, and 0.9
    // lies above their 0.8, which gives 0.
    roll *= std::max(1.0f, std::accumulate(rarities.begin(), rarities.end(), 0.0f));
    float sum = 0;
    for (std::size_t i = 0; i < rarities.size(); ++i) {
        sum += rarities[i];
        if (roll <= sum) return static_cast<std::int32_t>(i) + 1;
    }
    return 0;
}

// Taking out what is already offered keeps a skill from appearing twice in one offer.
SkillDataList CandidatesFor(std::int32_t rarity, const SkillDataList& offered) {
    if (rarity == 0) return {};
    SkillDataList candidates = SkillSpawnKit::GetSkillDataListByRarity(rarity);
    std::erase_if(candidates,
                  [&](const auto& record) { return HoldsId(offered, record->ID) || IsCapped(*record); });
    return candidates;
}

// Without a SkillManager every token counts as not owned. The order is that of the store's
// dictionary, so a seeded draw has to sort the result first.
SkillDataList TokensNotOwned() {
    SkillDataList tokens;
    const SkillManager* skills = SkillManager::TryGetExisting();
    if (const SkillDataManager* store = SkillDataManager::TryGetExisting())
        for (const auto& [id, token] : store->TokenDataDict())
            if (!skills || !skills->HasSkillById(id)) tokens.push_back(token);
    return SkillSpawnKit::ApplyRuntimeSkillFilters(std::move(tokens));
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
    // Clamping before the product keeps it from overflowing: the most is 8 * 1000 = 8000 attempts.
    // A negative count gives none.
    const std::int32_t attempts = store ? kSeededAttemptsPerOption * std::clamp(count, 0, kMostOptions) : 0;
    // The attempt number runs on through the whole offer and is part of both key lists. Without
    // it, a failed attempt would repeat the same roll for the same slot and fail until the
    // attempts ran out.
    for (std::int32_t attempt = 1; attempt <= attempts && CountOf(offer) < count; ++attempt) {
        const std::int32_t rarityKeys[] = {kRarityDraw, CountOf(offer), attempt};
        const std::int32_t rarity =
            RarityOf(LootChestDeterminism::ContextValue01(context, rarityKeys), rarities);
        SkillDataList candidates = CandidatesFor(rarity, offer);
        if (candidates.empty()) continue;
        // The draw yields an index, which means the same skill again only if the candidates stand
        // in the same order.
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
    // Past this line there are more candidates than `count`, so the loop below cannot run out of
    // them. For 2 of 5 tokens it draws from 5, then from 4.
    if (count >= CountOf(candidates)) return candidates;
    SkillDataList offer;
    while (CountOf(offer) < count) {
        // Every attempt succeeds, so its number is the number of tokens drawn.
        const std::int32_t keys[] = {kTokenDraw, CountOf(offer), CountOf(offer)};
        const auto drawn =
            candidates.begin() + LootChestDeterminism::ContextRange(context, 0, CountOf(candidates), keys);
        // Copied before the erase, which invalidates the iterator.
        offer.push_back(*drawn);
        candidates.erase(drawn);
    }
    return offer;
}

SkillDataList SkillSpawnKit::GenerateRandomSkill(std::int32_t count, std::span<const float> rarities) {
    SkillDataList offer;
    for (std::int32_t left = kRandomAttemptsPerOption * count; left > 0 && CountOf(offer) < count; --left) {
        // The candidates are not sorted here, as this draw need not be repeatable.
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
    // Picked tokens stay among the candidates, so a repeated pick uses up an attempt and the offer
    // may end up shorter than `count`.
    for (std::int32_t left = kRandomAttemptsPerOption * count; left > 0 && CountOf(offer) < count; --left)
        if (const auto& token = Random::Shared().Pick(candidates); !HoldsId(offer, token->ID))
            offer.push_back(token);
    return offer;
}

SkillDataList SkillSpawnKit::GetSkillDataListByRarity(std::int32_t rarity) {
    const SkillDataManager* store = SkillDataManager::TryGetExisting();
    const SkillDataList* records = store ? store->RaritySkillDataDict().Find(rarity) : nullptr;
    // The filters take their list by value, so the store's own list stays whole. A rarity without
    // an entry gives an empty list.
    return records ? ApplyRuntimeSkillFilters(FilterByTokenSystem(*records)) : SkillDataList();
}

// Leaves out the check of token tags that GetSkillDataListByRarity makes as well, and the stack
// limit that CandidatesFor applies.
bool SkillSpawnKit::PassesRuntimeSkillFilters(const SkillDataSO* skillData) {
    SkillNeeds needs;
    return Passes(skillData, needs);
}

// The null test has to come first, because the later checks dereference the record. Without a
// SkillManager its own filter is skipped and the skill passes.
bool SkillSpawnKit::Passes(const SkillDataSO* skillData, SkillNeeds& needs) {
    if (!skillData || skillData->DebugOnly) return false;
    if (WeaponSkillRewardCatalog::IsReward(skillData) && !WeaponSkillRewardCatalog::CanOffer(skillData->ID))
        return false;
    if (!TokenUnlockState::IsTokenAvailable(skillData->ID) || !needs.AreMetFor(*skillData)) return false;
    const SkillManager* skills = SkillManager::TryGetExisting();
    return !skills || skills->PassesRuntimeSkillFilters(*skillData);
}

SkillDataList SkillSpawnKit::ApplyRuntimeSkillFilters(SkillDataList records) {
    // One object serves the whole list, handed by reference to each check.
    SkillNeeds needs;
    std::erase_if(records, [&](const auto& record) { return !Passes(record.Get(), needs); });
    return records;
}

SkillDataList SkillSpawnKit::FilterByTokenSystem(SkillDataList records) {
    // With no pool, or with the token system switched off, the list passes unchanged.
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
