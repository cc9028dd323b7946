/*
 * Describes the difficulty state of a run to the type registry and the save fields, and holds the
 * small rules that work on that state. The copying helpers turn a missing part into a default one,
 * so that their callers get a whole value back. The reward rules first reduce a snapshot to one
 * level and then turn the level into a multiplier.
 */
#include "run/difficulty/run_difficulty_state.h"

#include "engine/base/numbers.h"
#include "engine/base/text.h"
#include "engine/registry/register.h"
#include "save/format/save_fields.h"

#include <algorithm>

namespace game {

// The texts are the names under which the saved records keep their members. Changing one, here or
// below, changes the saved format, even if the C++ member keeps its name.
REGISTER_TYPE(DifficultyModifierSnapshotEntry)
    .Field("SelectionKey", &DifficultyModifierSnapshotEntry::SelectionKey)
    .Field("ModifierId", &DifficultyModifierSnapshotEntry::ModifierId)
    .Field("Level", &DifficultyModifierSnapshotEntry::Level)
    .Field("ParamValues", &DifficultyModifierSnapshotEntry::ParamValues)
    .Field("ResolvedValue", &DifficultyModifierSnapshotEntry::ResolvedValue)
    .Field("HasResolvedValue", &DifficultyModifierSnapshotEntry::HasResolvedValue);
REGISTER_TYPE(RunDifficultySnapshot)
    .Field("Mode", &RunDifficultySnapshot::Mode)
    .Field("SelectedLinearTierIndex", &RunDifficultySnapshot::SelectedLinearTierIndex)
    .Field("ActiveModifiers", &RunDifficultySnapshot::ActiveModifiers);
REGISTER_TYPE(DifficultyRandomCounter)
    .Field("Key", &DifficultyRandomCounter::Key)
    .Field("Count", &DifficultyRandomCounter::Count);
REGISTER_TYPE(DifficultyRandomResultRecord)
    .Field("Key", &DifficultyRandomResultRecord::Key)
    .Field("IntValue", &DifficultyRandomResultRecord::IntValue)
    .Field("StringValue", &DifficultyRandomResultRecord::StringValue)
    .Field("IntList", &DifficultyRandomResultRecord::IntList)
    .Field("StringList", &DifficultyRandomResultRecord::StringList);
REGISTER_TYPE(RunDifficultyRandomState)
    .Field("RootSeed", &RunDifficultyRandomState::RootSeed)
    .Field("Counters", &RunDifficultyRandomState::Counters)
    .Field("ResultCache", &RunDifficultyRandomState::ResultCache);
REGISTER_TYPE(DifficultyDebuffTargetRecord)
    .Field("ModifierId", &DifficultyDebuffTargetRecord::ModifierId)
    .Field("RoundIndex", &DifficultyDebuffTargetRecord::RoundIndex)
    .Field("EntityIds", &DifficultyDebuffTargetRecord::EntityIds);
REGISTER_TYPE(DifficultyShopRuntimeState)
    .Field("IsInShop", &DifficultyShopRuntimeState::IsInShop)
    .Field("DebuffTargets", &DifficultyShopRuntimeState::DebuffTargets);
REGISTER_TYPE(RunDifficultyState)
    .Field("RunSnapshot", &RunDifficultyState::RunSnapshot)
    .Field("RandomState", &RunDifficultyState::RandomState)
    .Field("ShopState", &RunDifficultyState::ShopState);
// Only the outermost state is named as a save field; the types registered above are reached
// through its members.
REGISTER_SAVE_FIELDS({SaveField::Of<RunDifficultyState>("RunDifficultyState", {.run = 22}, RunOnlyKeys)});

OrderedMap<std::string, DifficultyModifierSnapshotEntry> RunDifficultySnapshot::BuildLookup() const {
    // Keyed by ModifierId, not by SelectionKey: two picks of the same modifier end as one entry.
    // The entries are copies, so the lookup stays usable after the snapshot is gone.
    OrderedMap<std::string, DifficultyModifierSnapshotEntry> lookup;
    for (const DifficultyModifierSnapshotEntry& entry : ActiveModifiers)
        if (!IsBlank(entry.ModifierId)) lookup.InsertOrAssign(entry.ModifierId, entry);
    return lookup;
}

RunDifficultyState RunDifficultyState::Clone() const {
    // The copy has its own lists, so changing it leaves the source alone. A snapshot put in here
    // is the default one: linear mode, tier 0, no modifiers.
    RunDifficultyState clone = *this;
    if (!clone.RunSnapshot) clone.RunSnapshot.emplace();
    return clone;
}

RunDifficultyRandomState DifficultySerializationUtility::CloneRandomState(
    const RunDifficultyRandomState* state) {
    return state ? *state : RunDifficultyRandomState();
}

DifficultyShopRuntimeState DifficultySerializationUtility::CloneShopState(
    const DifficultyShopRuntimeState* state) {
    return state ? *state : DifficultyShopRuntimeState();
}

std::int32_t DifficultyRewardRules::GetLevel(const RunDifficultySnapshot* snapshot) {
    if (!snapshot) return 0;
    // Every mode but Custom is measured by its tier, whatever modifiers are active.
    if (snapshot->Mode != DifficultyMode::Custom) return std::max(snapshot->SelectedLinearTierIndex, 0);
    // A negative level counts as 0 and can't take away from the others: 3, -2 and 4 give 7. The
    // sum goes through AddSaturating because a plain signed addition could overflow.
    std::int32_t level = 0;
    for (const DifficultyModifierSnapshotEntry& entry : snapshot->ActiveModifiers)
        level = AddSaturating(level, std::max(entry.Level, 0));
    return level;
}

float DifficultyRewardRules::GetCrystalMultiplier(std::int32_t level) {
    // The level is limited before it is scaled: 7 gives about 1.7, while 40 counts as 15 and gives
    // 2.5. A negative level gives 1.
    return 1 + 0.1f * static_cast<float>(Clamp(level, 0, HighestRewardedLevel));
}

float DifficultyRewardRules::GetCrystalMultiplier(const RunDifficultySnapshot* snapshot) {
    // Without a snapshot the level is 0, so the multiplier is 1.
    return GetCrystalMultiplier(GetLevel(snapshot));
}

}  // namespace game
