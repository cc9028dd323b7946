#pragma once

#include "core/prelude.h"
#include "engine/base/color.h"
#include "engine/base/function_ref.h"
#include "engine/base/ref.h"
#include "engine/language/language.h"

#include <optional>
#include <span>
#include <string>
#include <vector>

namespace game {

struct InRunEventPermanentState;

// Only protection events are played; the others can be defined, and fail when they are due.
enum class InRunEventKind : std::int32_t { Protection, Challenge, Exchange, Chance };

// What the rescued one says and what the princess answers; either may be empty.
struct InRunEventDialogueGroup {
    std::string NpcText, PlayerText;
};

// The texts of the camp's people.
class InRunEventLocalization {
public:
    static constexpr std::string_view TableName = "Dialogue_NPC";

    static std::string Get(std::string_view key, const TextArguments& arguments = {});
    static std::optional<std::string> TryGet(std::string_view key);
};

// One rescue: who, from when on, and how hard.
struct InRunEventDefinition {
    using DialogueGroups = std::vector<InRunEventDialogueGroup>;
    static constexpr int MaximumNumberedDialogueGroups = 99;

    std::string EventId;
    InRunEventKind Kind = InRunEventKind::Protection;
    std::string NpcId, LocalizationKey;
    std::int32_t EarliestBattleOrdinal = 1;
    std::int32_t MinimumDifficulty = 0;
    std::int32_t MinimumVictories = 0;
    std::vector<std::string> RequiredRescuedNpcIds;
    std::int32_t BattlesAfterLatestPrerequisite = 0;
    std::int32_t MinimumWave = 3, MaximumWave = 9;
    bool Guaranteed = true;
    bool CanDecline = false;
    std::int32_t ObjectiveWidth = 1, ObjectiveHeight = 1;
    std::int32_t ObjectiveMaxHp = 20;
    std::int32_t RequiredSurvivalRounds = 2;
    Color PlaceholderColor{0.5f, 0.5f, 0.5f, 1};

    bool IsEligibleForRun(const InRunEventPermanentState* progress, std::int32_t battleOrdinal,
                          std::int32_t difficulty) const;

    std::string NpcName() const { return Localize("NpcName"); }
    DialogueGroups GetIntroDialogueGroups() const;
    DialogueGroups GetSuccessDialogueGroups() const;
    // The blacksmith has other words once the robot has spoken.
    DialogueGroups GetCampDialogueGroups() const;
    static InRunEventDialogueGroup GetFirstDialogueGroup(const DialogueGroups& groups);
    std::string CampDialogue() const { return GetFirstDialogueGroup(GetCampDialogueGroups()).NpcText; }
    std::string GetCampInteractDialogue(int dialogueNumber) const;
    std::string CampInteractDialogue() const { return GetCampInteractDialogue(1); }
    std::string Localize(std::string_view suffix) const;
    std::optional<std::string> TryLocalize(std::string_view suffix) const;
};

// All rescues, from the table "InRunEventData".
class InRunEventCatalog {
public:
    static constexpr std::string_view BlacksmithNpcId = "BlackSmith", AntiquarianNpcId = "Antiquarian",
                                      AltarRestorerNpcId = "AltarRestorer", BookSpiritNpcId = "BookSpirit",
                                      CookNpcId = "Cook", MagicianNpcId = "Mage",
                                      IllusionistNpcId = "Illusionist",
                                      AssistantRobotNpcId = "AssistantRobot";

    static std::span<const InRunEventDefinition> All();
    static const InRunEventDefinition* Get(std::string_view eventId);
    static const InRunEventDefinition* GetByNpcId(std::string_view npcId);
    // Old saves call four people by other names.
    static std::string_view NormalizeNpcId(std::string_view npcId);
    static std::vector<std::string> ParseIdList(std::string_view text);
};

}  // namespace game
