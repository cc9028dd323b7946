// What the player was offered, and what became of it.

#include "catalog/records/skill_data.h"
#include "diagnostics/telemetry/telemetry_build_snapshot.h"
#include "diagnostics/telemetry/telemetry_recorder.h"
#include "economy/coin_manager.h"
#include "economy/shop_item.h"
#include "economy/shop_slot.h"
#include "economy/unit_moves.h"
#include "engine/registry/records.h"
#include "field/entities/entity_with_data.h"
#include "field/entities/unit_persistence_binding.h"
#include "skills/bonds/skill_bond_combat_effects.h"
#include "skills/skill.h"
#include "skills/skill_manager.h"

namespace game {
namespace {

// Empty for a null offer or one without a persistence binding. TextOrNull turns that into null in
// the events, and ObserveShopSlot then draws a fresh option id.
std::string LogicalIdOf(const ShopItem* offer) {
    return offer && offer->Persistence() ? offer->Persistence()->LogicalId().ToString() : "";
}

JsonValue UnitDescription(std::string_view unitId, std::string_view contentId, std::string_view context) {
    return JsonValue::Object{
        {"logical_unit_id", TextOrNull(unitId)}, {"content_id", TextOrNull(contentId)}, {"context", context}};
}

// Tries the richest source first: a unit state knows the id, content and context; a shop item
// knows its id and content and is given the context "shop". What is neither gets a null logical
// id, the context "unknown", and a content id only if it has EntityWithData.
JsonValue DescribeComponent(const Component& unit) {
    if (const UnitState* state = unit_moves::StateOf(unit.Object()))
        return UnitDescription(state->Id().ToString(), state->Definition().Id(), EnumName(state->Context()));
    if (const auto* offer = unit.TryGet<ShopItem>())
        return UnitDescription(LogicalIdOf(offer), offer->ID(), "shop");
    const auto* entity = unit.TryGet<EntityWithData>();
    return UnitDescription({}, entity ? entity->SpecifiedID() : "", "unknown");
}

// The level preview is worked out before anything is granted. With an owned level of 2 and a bonus
// of 1 it is 2 + 1 + 1 = 4, and a MaxStack of 3 brings it down to 3. A MaxStack of 0 or less means
// no cap. A skill that is not owned, or a missing skill manager, counts as level 0.
JsonValue DescribeSkillOption(SkillDataSO& skill, const std::string& optionId, std::size_t slot) {
    const SkillManager* skills = SkillManager::TryGetExisting();
    const Skill* owned = skills ? skills->FindSkillById(skill.ID) : nullptr;
    const std::int32_t level = owned ? owned->Stack() : 0;
    const std::int32_t granted =
        AddSaturating(level, 1 + SkillBondCombatEffects::GetFarTreasureOfferLevelBonus(&skill));
    return JsonValue::Object{
        {"option_id", optionId},
        {"content_id", skill.ID},
        {"slot_index", slot},
        {"candidate_kind", EnumName(skill.SkillType)},
        {"owned_level_before", level},
        {"grant_level_preview", skill.MaxStack > 0 ? std::min(granted, skill.MaxStack) : granted},
        {"rarity", std::to_string(skill.Rarity)}};
}

// Expects an offer whose id lists are already filled, because it takes the front of both. Coins
// equal to the price count as affordable: 30 coins for a price of 30 gives true.
JsonValue DescribeShopOption(const TelemetryChoice& offer, const ShopSlot& slot) {
    const CoinManager* coins = CoinManager::TryGetExisting();
    // Affordability can't be told without coins, so this throws instead of writing a guess. The
    // guard in ObserveShopSlot counts the failure.
    if (!coins) throw Error(ErrorKind::NullReference, "An offer was shown without the run's coins.");
    return JsonValue::Object{{"option_id", offer.OptionIds.front()},
                             {"content_id", offer.ContentIds.front()},
                             {"logical_unit_id", TextOrNull(offer.UnitId)},
                             {"price_amount", offer.Price},
                             {"price_currency", "run_coin"},
                             {"affordability_at_show", coins->Coin() >= offer.Price},
                             {"retained_on_reroll", slot.Locked()},
                             {"placement_feasibility", "unknown"}};
}

// Turns the indices of a choice into its option ids, in the order given. With three options, the
// indices 2, 0 give the third id and then the first, while 0, 0 or 3 throws. No indices give an
// empty list, which is valid and fits a skipped choice.
JsonValue::Array SelectedOptions(const TelemetryChoice& choice, std::span<const int> indices) {
    JsonValue::Array selected;
    std::set<int> seen;
    for (const int index : indices) {
        if (index < 0 || index >= std::ssize(choice.OptionIds) || !seen.insert(index).second)
            ThrowArgument("Invalid telemetry option index.");
        selected.emplace_back(choice.OptionIds[static_cast<std::size_t>(index)]);
    }
    // Checked after the loop, so repeats have already been refused and the size is the number of
    // different options.
    if (std::ssize(selected) > choice.MaxSelect) ThrowArgument("Selection exceeds limit.");
    return selected;
}

}  // namespace

// Stamps the choice with the current session and segment. ResolveChoice compares both later, so a
// choice must be made through here to be resolvable.
TelemetryChoice TelemetryRecorder::NewChoice(std::string kind, std::int32_t maxSelect) const {
    return {.Id = TelemetrySession::NewId(),
            .Kind = std::move(kind),
            .MaxSelect = maxSelect,
            .SessionId = session_.SessionId(),
            .SegmentId = session_.SegmentId()};
}

JsonValue TelemetryRecorder::DescribeUnit(const Component* unit) {
    JsonValue description;
    // The description stays null when nothing is being captured, when the unit is null or when
    // describing it throws. Callers can put the result into a payload without a check.
    if (IsCapturing() && unit) Guarded([&] { description = DescribeComponent(*unit); });
    return description;
}

// Returns the choice that the caller must hand back to ResolveChoice. It is null while nothing is
// being captured, and ResolveChoice accepts that.
std::shared_ptr<TelemetryChoice> TelemetryRecorder::PresentSkills(std::span<const Ref<SkillDataSO>> options,
                                                                  int maxSelect, bool canSkip) {
    std::shared_ptr<TelemetryChoice> presented;
    Record("choice_presented", [&] {
        TelemetryChoice choice = NewChoice("skill_or_token", maxSelect);
        JsonValue::Array candidates;
        for (const Ref<SkillDataSO>& skill : options) {
            // Null options leave no hole. From A, null, B the lists hold A at 0 and B at 1, and
            // the indices given to ResolveChoice count in that shortened list.
            if (!skill) continue;
            choice.ContentIds.push_back(skill->ID);
            choice.OptionIds.push_back(TelemetrySession::NewId());
            // The size is read before the push, so slot_index equals the candidate's place in
            // OptionIds.
            candidates.push_back(DescribeSkillOption(*skill, choice.OptionIds.back(), candidates.size()));
        }
        // From here on choice is moved from, so the payload reads its id and kind through
        // presented.
        presented = std::make_shared<TelemetryChoice>(std::move(choice));
        return JsonValue(JsonValue::Object{{"choice_set_id", presented->Id},
                                           {"choice_kind", presented->Kind},
                                           {"candidates", std::move(candidates)},
                                           {"max_select", maxSelect},
                                           {"allow_skip", canSkip},
                                           {"coin_at_show", TelemetryBuildSnapshot::Coins()},
                                           {"visibility_coverage", "panel_entrance_complete"}});
    });
    return presented;
}

// Reports the answer to a choice at most once. A null choice, one already resolved, or one from
// another session or segment is dropped without an event or a counted error. BeginSegment draws a
// new segment id, so a new run closes old choices just as a completed restore does.
void TelemetryRecorder::ResolveChoice(const std::shared_ptr<TelemetryChoice>& choice, std::string_view action,
                                      std::span<const int> indices) {
    if (!choice || choice->Resolved || choice->SessionId != session_.SessionId() ||
        choice->SegmentId != session_.SegmentId())
        return;
    Record("choice_resolved", [&] {
        JsonValue::Array selected = SelectedOptions(*choice, indices);
        // Set only after the selection has passed its checks. A bad index throws above and leaves
        // the choice open, so a later valid call can still resolve it.
        choice->Resolved = true;
        return JsonValue(JsonValue::Object{{"decision_id", TelemetrySession::NewId()},
                                           {"choice_set_id", choice->Id},
                                           {"action", action},
                                           {"selected_option_ids", std::move(selected)},
                                           {"max_select", choice->MaxSelect},
                                           {"grant_status", "callback_returned"},
                                           {"coin_at_decision", TelemetryBuildSnapshot::Coins()}});
    });
}

// May be called again and again for the same slot: an event goes out only when the offer differs
// from the last one remembered for that slot.
void TelemetryRecorder::ObserveShopSlot(ShopSlot& slot) {
    const ShopItem* item = slot.ShopItem();
    if (!IsCapturing() || !slot.Object().IsActive() || !item) return;
    Guarded([&] {
        const std::string unitId = LogicalIdOf(item);
        // The lookup creates an empty entry for a slot not seen before; its empty Id marks it as
        // never presented.
        TelemetryChoice& offer = shopOffers_[slot.Object().InstanceId()];
        // The same unit at the same price is the same offer. A unit that goes from 30 to 25 coins
        // is presented anew, under a new choice id.
        if (!offer.Id.empty() && offer.UnitId == unitId && offer.Price == item->Cost()) return;
        // The whole entry is swapped, not just its id, so no content or option of the old offer
        // survives. The old id goes into the event and is null for the first offer of a slot.
        const std::string replaced = std::exchange(offer, NewChoice("shop_slot", 1)).Id;
        offer.UnitId = unitId;
        offer.Price = item->Cost();
        offer.ContentIds = {item->ID()};
        // The unit id serves as the option id where there is one, which ties the offer to the
        // unit. Otherwise a fresh id is drawn.
        offer.OptionIds = {unitId.empty() ? TelemetrySession::NewId() : unitId};
        session_.Emit("choice_presented",
                      {{"choice_set_id", offer.Id},
                       {"choice_kind", offer.Kind},
                       {"replaces_choice_set_id", TextOrNull(replaced)},
                       {"max_select", 1},
                       {"allow_skip", true},
                       {"candidates", JsonValue::Array(1, DescribeShopOption(offer, slot))},
                       {"visibility_coverage", "active_hierarchy_occlusion_unverified"}});
    });
}

// Links the purchase to the offer last seen in its slot. The event goes out even without a link,
// with null choice and option ids and the exposure marked as missing.
void TelemetryRecorder::Purchase(const PurchaseReport& purchase) {
    Record("purchase_committed", [&] {
        const auto seen =
            purchase.slot ? shopOffers_.find(purchase.slot->Object().InstanceId()) : shopOffers_.end();
        // Slot alone is not enough, since it may have been refilled. If the last offer seen was
        // unit A at 30 and A is bought at 25, the prices differ and no link is claimed.
        const bool isLinked = seen != shopOffers_.end() && seen->second.UnitId == purchase.unitId &&
                              seen->second.Price == purchase.price;
        return JsonValue(
            JsonValue::Object{{"transaction_id", TextOrNull(purchase.transactionId)},
                              {"choice_set_id", TextOrNull(isLinked ? seen->second.Id : "")},
                              {"option_id", TextOrNull(isLinked ? seen->second.OptionIds.at(0) : "")},
                              {"content_id", purchase.contentId},
                              {"logical_unit_id", TextOrNull(purchase.unitId)},
                              {"price_amount", purchase.price},
                              {"destination", purchase.destination},
                              {"price_currency", "run_coin"},
                              {"exposure_coverage", isLinked ? "linked" : "missing"},
                              {"economy_link_coverage", "transaction_id"}});
    });
}

}  // namespace game
