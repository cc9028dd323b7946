#pragma once

#include "core/content/difficulty_selection.h"

#include <optional>

// The difficulty of one run, as the run keeps it and as its saved game stores it. The names of the fields are
// the members of the saved records.
namespace game {

// One active modifier.
struct DifficultyModifierSnapshotEntry {
    std::string SelectionKey;  // Only of modifiers that the player picked one by one.
    std::string ModifierId;
    std::int32_t Level = 0;
    std::string ParamValues;  // Typed text: see DifficultyParameterUtility.
    float ResolvedValue = 0;  // The first of them as a number, when it is one.
    bool HasResolvedValue = false;
    bool operator==(const DifficultyModifierSnapshotEntry&) const = default;
};

// What was chosen, fixed when the run begins.
struct RunDifficultySnapshot {
    DifficultyMode Mode = DifficultyMode::Linear;
    std::int32_t SelectedLinearTierIndex = 0;
    std::vector<DifficultyModifierSnapshotEntry> ActiveModifiers;

    // By modifier; of two entries the later counts.
    OrderedMap<std::string, DifficultyModifierSnapshotEntry> BuildLookup() const;
    RunDifficultySnapshot Clone() const { return *this; }
    bool operator==(const RunDifficultySnapshot&) const = default;
};

// How often a roll was made.
struct DifficultyRandomCounter {
    std::string Key;
    std::int32_t Count = 0;
    bool operator==(const DifficultyRandomCounter&) const = default;
};

// What was picked, so that asking again gives the same.
struct DifficultyRandomResultRecord {
    std::string Key;
    std::int32_t IntValue = 0;
    std::string StringValue;
    std::vector<std::int32_t> IntList;
    std::vector<std::string> StringList;
    bool operator==(const DifficultyRandomResultRecord&) const = default;
};

struct RunDifficultyRandomState {
    std::int32_t RootSeed = 0;  // 0: no run has begun.
    std::vector<DifficultyRandomCounter> Counters;
    std::vector<DifficultyRandomResultRecord> ResultCache;
    bool operator==(const RunDifficultyRandomState&) const = default;
};

// The units that one debuff of the shop hit in one round.
struct DifficultyDebuffTargetRecord {
    std::string ModifierId;
    std::int32_t RoundIndex = 0;
    std::vector<std::int32_t> EntityIds;
    bool operator==(const DifficultyDebuffTargetRecord&) const = default;
};

struct DifficultyShopRuntimeState {
    bool IsInShop = false;
    std::vector<DifficultyDebuffTargetRecord> DebuffTargets;
    bool operator==(const DifficultyShopRuntimeState&) const = default;
};

struct RunDifficultyState {
    // Missing only in a damaged file, which is then refused.
    std::optional<RunDifficultySnapshot> RunSnapshot = RunDifficultySnapshot();
    RunDifficultyRandomState RandomState;
    DifficultyShopRuntimeState ShopState;

    // With a new snapshot in place of a missing one.
    RunDifficultyState Clone() const;
    bool operator==(const RunDifficultyState&) const = default;
};

// None gives a new default state.
struct DifficultySerializationUtility {
    static RunDifficultyRandomState CloneRandomState(const RunDifficultyRandomState* state);
    static DifficultyShopRuntimeState CloneShopState(const DifficultyShopRuntimeState* state);
};

struct DifficultyRuntimeScalarState {
    float RepairMultiplier = 1;
    float DurabilityMultiplier = 1;
    float WeaponRangeMultiplier = 1;
};

// What a harder run earns.
struct DifficultyRewardRules {
    static constexpr std::int32_t HighestRewardedLevel = 15;
    // The tier, or the levels of all chosen modifiers together. None is 0.
    static std::int32_t GetLevel(const RunDifficultySnapshot* snapshot);
    // 1 to 2.5, a tenth for each level.
    static float GetCrystalMultiplier(std::int32_t level);
    static float GetCrystalMultiplier(const RunDifficultySnapshot* snapshot);
};

}  // namespace game
