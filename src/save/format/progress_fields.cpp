// The keys whose values are plain, or records of this folder. All others are registered by their owners.

#include "core/vocabulary/item_tag.h"
#include "engine/base/vector.h"
#include "save/format/save_fields.h"
#include "save/format/save_format.h"

namespace game {
namespace {

using Text = std::string;
using Int = std::int32_t;
using Counts = OrderedMap<std::string, std::int32_t>;

// Describes a key from a row of profile_fields.inl. If Type is a pointer, the type it points to is
// registered. A row's trailing arguments are its places, then any further key sets: one ending in
// 7, 3 gets place 7 in the main file and 3 in a run's file, while a lone 7 leaves run at 0, so
// RunFileFields omits the key.
template <class Type>
SaveField Main(std::string_view key, SaveKeySet sets, int main, int run = 0, SaveKeySet more = NoKeySet) {
    return SaveField::Of<std::remove_pointer_t<Type>>(key, {main, run}, sets | more);
}
// The main place stays 0, so MainSaveFields doesn't list these keys.
template <class T>
SaveField Run(std::string_view key, int place) {
    return SaveField::Of<T>(key, {.run = place}, RunOnlyKeys);
}

// "Currency" is the balance of crystals; in a run's file, what the run has earned.
[[maybe_unused]] const bool hasProfileFields = AddSaveFields({
#define PROFILE_FIELD(Name, Type, key, ...) Main<Type>(key, MainProgressKeys, __VA_ARGS__),
#define PROFILE_INPUT(Name, Type, key, ...) Main<Type>(key, MainProgressKeys | RunInputKeys, __VA_ARGS__),
#define PROFILE_OWNED(...)
#define PROFILE_LEDGER(Name, key, place, sets) Main<Counts>(key, sets, place),
#include "save/format/profile_fields.inl"
});

// The numbers set the order in the run file, not the order of these lines. Gaps are harmless,
// because the fields are only sorted by place, but a number may be used once among all registered
// run fields: a second key with place 9 would clash with GameTime and throw during registration.
// The last two entries have place 0 and are left out of RunFileFields. ObstacleBiome still has a
// type to read its value with, while WaveProgressFlags has none and is known only by its key set.
REGISTER_SAVE_FIELDS({
    Run<Int>("Coin", 1),
    Run<Int>("Round", 2),
    Run<Int>("ShopRewardSettledRound", 3),
    Run<Int>("RunAttributeSourceFormatVersion", 4),
    Run<Int>("SingleRunRandomSeed", 5),
    Run<Int>("LootChestSequence", 6),
    Run<Int>("RunGameMode", 7),
    Run<std::int64_t>("CheckpointRevision", 8),
    Run<float>("GameTime", 9),
    Run<bool>("IsEndlessMode", 10),
    Run<bool>("TokenSystemEnabled", 11),
    Run<bool>("MetaProgress_WingCycloneUsed", 12),
    Run<bool>("MetaProgress_EternalFireUsed", 13),
    Run<bool>("TutorialConnectorGranted", 14),
    Run<Text>("SingleRunId", 15),
    Run<Text>("CurrentLevelState", 16),
    Run<Text>("SkillDice_FateChoiceLockedSkillId", 17),
    Run<Text>("GameplayMapId", 18),
    Run<Text>("Telemetry.Local.Checkpoint.v1", 19),
    Run<IdList>("RunPureModeItemIds", 20),
    Run<std::vector<Int>>("DesertMiragePatterns", 23),
    Run<std::vector<Vector2>>("UnopenedChunks", 24),
    Run<std::vector<Vector2>>("CrystalConduitPositions", 25),
    Run<std::vector<Vector2>>("SnowAmplifierPositions", 26),
    Run<std::vector<Vector2>>("DesertMiragePositions", 27),
    Run<std::vector<StringIntPair>>("Skills_List", 29),
    Run<std::vector<EItemTag>>("OwnedTokenTags", 30),
    Run<Counts>("SkillRuntimeStates", 31),
    Run<Vector3>("LootPosition", 42),
    Run<Vector2Int>("MapSize", 43),
    // Read from old files, never written.
    Run<Int>("ObstacleBiome", 0),
    {"WaveProgressFlags", nullptr, {}, RunOnlyKeys},
});

}  // namespace
}  // namespace game
