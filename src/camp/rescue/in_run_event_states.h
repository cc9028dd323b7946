#pragma once

#include "core/prelude.h"
#include "engine/base/vector.h"

#include <string>
#include <string_view>
#include <vector>

namespace game {

struct RescuedNpcRecord {
    std::string NpcId;
    // The battle of the rescue. Battles are counted from 1 over all runs of a profile.
    std::int32_t BattleOrdinal = 0;
    bool CampIntroductionCompleted = false;
    bool CampFunctionUnlocked = false;

    // Keeps the earlier rescue and all that either has reached.
    void MergeFrom(const RescuedNpcRecord& other);
    bool operator==(const RescuedNpcRecord&) const = default;
};

// The robot comes with the blacksmith, introduces itself, and opens its box after the next victory.
struct AssistantRobotProgress {
    // 1 once it has introduced itself, 2 once it has spoken of its box.
    std::int32_t AssistantRobotDialogueStage = 0;
    std::int32_t AssistantRobotIntroductionCompletedBattleOrdinal = -1;
    std::int32_t AssistantRobotBoxUnlockedBattleOrdinal = 0;
    bool AssistantRobotBoxDebugAvailable = false;
    bool AssistantRobotUnlocked = false;
    bool AssistantRobotUnlockStateInitialized = false;
    bool operator==(const AssistantRobotProgress&) const = default;
};

// The rescues of a profile. Merging only ever adds progress, unless one side has the higher revision: that is
// how a reset wins over older copies.
struct InRunEventPermanentState : AssistantRobotProgress {
    static constexpr std::int32_t kWavesOfAVictory = 12;

    std::int32_t RescueProgressRevision = 0;
    std::int32_t TotalBattleStarts = 0;
    bool CampWeaponGuideCompleted = false;
    std::int32_t CampWeaponGuideCompletedBattleOrdinal = 0;
    std::vector<std::int32_t> VictoriousBattleOrdinals;
    std::vector<RescuedNpcRecord> RescuedNpcs;

    std::int32_t TotalVictories() const { return static_cast<std::int32_t>(VictoriousBattleOrdinals.size()); }
    // Also finds people by their former names.
    const RescuedNpcRecord* TryGetRescueRecord(std::string_view npcId) const;
    RescuedNpcRecord* TryGetRescueRecord(std::string_view npcId);
    bool TryRecordVictory(std::int32_t battleOrdinal, std::int32_t completedWaves);
    void PreserveBattleOrdinalHighWaterMark();
    std::int32_t BeginNextBattle();
    void MergeVictoriesFrom(const InRunEventPermanentState* other);
    void MergeProgressFrom(const InRunEventPermanentState* other);
    // Makes the revision higher than its own and the given one. Throws when there is no higher number.
    void OutrankRevision(std::int32_t other);
    static std::int32_t EarliestOrdinal(std::int32_t left, std::int32_t right, std::int32_t unset);
    bool operator==(const InRunEventPermanentState&) const = default;
};

// ---- within one run

struct ScheduledInRunEventState {
    std::string EventId;
    // The event comes before this wave, counted from 1.
    std::int32_t TriggerWave = 0;
    std::int32_t Lifecycle = 0;
};

// The one who stands on the grid and must be kept alive. Without an event id there is none.
struct ActiveProtectionEventState {
    std::string EventId;
    Vector2Int BaseGridPosition;
    std::int32_t RotationTimes = 0;
    std::int32_t CurrentHp = 0;
    std::int32_t SurvivedRounds = 0;
    std::int32_t Lifecycle = 0;
};

struct InRunEventRunState {
    std::int32_t BattleOrdinal = 0;
    std::int32_t Difficulty = 0;
    std::vector<ScheduledInRunEventState> ScheduledEvents;
    std::vector<std::string> SeenEventIds;
    ActiveProtectionEventState ActiveProtection;
    // It has a place on the grid, and its presentation hasn't begun.
    std::string PendingEventId;
    Vector2Int PendingBaseGridPosition;
    std::int32_t PendingRotationTimes = 0;
};

}  // namespace game
