#pragma once

#include "camp/rescue/in_run_event_states.h"
#include "engine/base/event.h"

namespace game {

enum class CampNpcFunctionUnlockResult : std::int32_t {
    Cancelled,
    Success,
    AlreadyUnlocked,
    NpcNotRescued,
    PrerequisiteLocked,
    InsufficientCurrency,
    SaveUnavailable
};

// Reads and writes the rescues of the profile. Every answer comes from the file and the live record together;
// without a save manager nobody is rescued and nothing is saved.
class InRunEventPersistence {
public:
    using State = InRunEventPermanentState;
    static constexpr std::string_view PermanentSaveKey = "InRunEventPermanentState",
                                      RunSaveKey = "InRunEventRunState";

    static Event<> PermanentStateChanged;
    // With the id of the one who has just been introduced.
    static Event<const std::string&> CampIntroductionCompleted;

    // False when the file can't be read; the state is then the live one alone.
    static bool TryLoadPermanentState(State& state);
    static State LoadPermanentState();
    // Replacing makes this state's people and robot win over all that is stored.
    static bool SavePermanentState(State& state, bool notifyListeners, bool replaceNpcProgress = false);
    static void NotifyPermanentStateChanged() { PermanentStateChanged.Raise(); }

    static bool IsNpcRescued(std::string_view npcId);
    static bool IsCampIntroductionCompleted(std::string_view npcId);
    static bool NeedsCampIntroduction(const RescuedNpcRecord* record) {
        return record && !record->CampIntroductionCompleted;
    }
    // True the first time.
    static bool MarkCampIntroductionCompleted(std::string_view npcId);
    static void MarkCampWeaponGuideCompleted();
    static bool IsNpcFunctionUnlocked(std::string_view npcId);
    // Crystals and function change in one commit, or not at all.
    static CampNpcFunctionUnlockResult TryUnlockNpcFunction(std::string_view npcId);

    static bool IsAssistantRobotAvailable() { return LoadPermanentState().AssistantRobotUnlocked; }
    static bool IsAssistantRobotBoxAvailable() { return IsAssistantRobotBoxAvailable(LoadPermanentState()); }
    static bool IsAssistantRobotBoxAvailable(const State& state);
    static bool IsAssistantRobotBoxInteractionUnlocked();
    // 0 when it has nothing new to say.
    static std::int32_t GetPendingAssistantRobotDialogueStage();
    static bool MarkAssistantRobotDialogueCompleted(std::int32_t dialogueStage);
    static bool CanUnlockAssistantRobotBoxAfterVictory(const State& state, std::int32_t battleOrdinal);
    static bool MarkAssistantRobotPostIntroductionVictory(std::int32_t battleOrdinal);

    // For the developer's tools. Victories, battles and the weapon guide stay.
    static void ResetNpcRescueProgress();
};

}  // namespace game
