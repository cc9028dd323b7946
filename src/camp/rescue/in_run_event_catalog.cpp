/*
 * Turns the rows of the event table into rescue definitions and answers lookups, eligibility
 * questions and dialogue texts from them. The list is built when it is first asked for, and the
 * lookups hand out pointers into it, so these hold only until the reset hook drops the list.
 * Numbers are clamped while a row is converted. Texts are not stored in a definition: each request
 * joins the localization key with a suffix and looks the result up anew.
 */
#include "camp/rescue/in_run_event_catalog.h"

#include "camp/rescue/in_run_event_persistence.h"
#include "core/language/localization_kit.h"
#include "core/logging/game_log.h"
#include "core/tables/data_table_utils.h"
#include "core/tables/rows/run_rows.h"
#include "engine/base/enumerators.h"
#include "engine/base/format.h"
#include "engine/base/holds.h"
#include "engine/base/text.h"
#include "engine/scene/process_hooks.h"

namespace game {
namespace {

using TextResolver = FunctionRef<std::optional<std::string>(const std::string& suffix)>;

// A failed load leaves an empty list here rather than no list, so the table isn't read again
// before the next reset.
std::optional<std::vector<InRunEventDefinition>> definitions;
REGISTER_HOOK(ProcessStage::Reset, "InRunEventCatalog", [] { definitions.reset(); });

InRunEventDefinition DefinitionOf(const InRunEventData& row) {
    const auto kind = static_cast<InRunEventKind>(row.Kind);
    // A kind outside the enum becomes Protection, and a blank localization key gives way to the
    // row's ID. The wave range can't be turned round: a minimum of 5 with a maximum of 2 gives 5
    // to 5, and 0 with 0 gives 1 to 1.
    InRunEventDefinition definition{
        .EventId = row.ID,
        .Kind = Holds(kEvery<InRunEventKind>, kind) ? kind : InRunEventKind::Protection,
        .NpcId = row.NpcId,
        .LocalizationKey = IsBlank(row.LocalizationKey) ? row.ID : row.LocalizationKey,
        .EarliestBattleOrdinal = std::max(1, row.EarliestBattleOrdinal),
        .MinimumDifficulty = std::max(0, row.MinimumDifficulty),
        .MinimumVictories = std::max(0, row.MinimumVictories),
        .RequiredRescuedNpcIds = InRunEventCatalog::ParseIdList(row.RequiredRescuedNpcIds),
        .BattlesAfterLatestPrerequisite = std::max(0, row.BattlesAfterLatestPrerequisite),
        .MinimumWave = std::max(1, row.MinimumWave),
        .MaximumWave = std::max({1, row.MinimumWave, row.MaximumWave}),
        .Guaranteed = row.Guaranteed,
        .CanDecline = row.CanDecline,
        .ObjectiveWidth = std::max(1, row.ObjectiveWidth),
        .ObjectiveHeight = std::max(1, row.ObjectiveHeight),
        .ObjectiveMaxHp = std::max(1, row.ObjectiveMaxHp),
        .RequiredSurvivalRounds = std::max(1, row.RequiredSurvivalRounds)};
    // Without a usable color the definition keeps its default grey. Only text that isn't blank
    // earns a warning, so a row may simply leave the color out.
    if (Color color; TryParseColor(row.PlaceholderColor, color))
        definition.PlaceholderColor = color;
    else if (!IsBlank(row.PlaceholderColor))
        GameLog::LogWarning("[InRunEvent] Invalid PlaceholderColor '" + row.PlaceholderColor + "' for " +
                            row.ID + ".");
    return definition;
}

std::vector<InRunEventDefinition> BuildDefaultDefinitions() {
    const auto table = DataTableUtils::DeserializeJsonData<InRunEventData>();
    if (!table || table->empty()) {
        GameLog::LogError("[InRunEvent] Failed to load InRunEventData.");
        return {};
    }
    std::vector<const InRunEventData*> rows;
    // These pointers lead into the table, which lives until the function ends; the definitions
    // copy what they need before that.
    for (const auto& [id, row] : *table)
        if (!IsBlank(id)) rows.push_back(&row);
    // Rows with the same Order are sorted by ID, so their sequence doesn't hang on how the table
    // stores them.
    std::ranges::sort(rows, {}, [](const InRunEventData* row) { return std::tie(row->Order, row->ID); });
    std::vector<InRunEventDefinition> built;
    for (const InRunEventData* row : rows) built.push_back(DefinitionOf(*row));
    return built;
}

// The numbers may have gaps, and the first line may go without one.
InRunEventDefinition::DialogueGroups ResolveDialogueGroups(const std::string& npcSuffix,
                                                           const std::string& playerSuffix,
                                                           TextResolver resolve) {
    InRunEventDefinition::DialogueGroups groups;
    for (int number = 1; number <= InRunEventDefinition::MaximumNumberedDialogueGroups; ++number) {
        // For number 1 "IntroNpc01" is tried first and the bare "IntroNpc" only when that is
        // missing; number 2 asks for "IntroNpc02" alone. A missing text becomes an empty one.
        const auto textOf = [&](const std::string& suffix) {
            std::optional<std::string> text = resolve(suffix + Format("{0:00}", number));
            if (!text && number == 1) text = resolve(suffix);
            return text.value_or("");
        };
        InRunEventDialogueGroup group{textOf(npcSuffix), textOf(playerSuffix)};
        // One side with words is enough to keep a group. Groups close up over the gaps: with texts
        // for 1 and 3 only, the third lands at index 1.
        if (!IsBlank(group.NpcText) || !IsBlank(group.PlayerText)) groups.push_back(std::move(group));
    }
    return groups;
}

}  // namespace

std::string InRunEventLocalization::Get(std::string_view key, const TextArguments& arguments) {
    return LocalizationKit::GetLocalizedText(TableName, key, arguments);
}

std::optional<std::string> InRunEventLocalization::TryGet(std::string_view key) {
    if (IsBlank(key)) return std::nullopt;
    // The language answers with the key itself when it has no entry.
    std::string text = Language::Shared().Text(TableName, key);
    // An entry whose text is the same as its key therefore counts as missing too.
    return text == key ? std::nullopt : std::optional(std::move(text));
}

// Each check can only refuse, and the event is eligible when none has. Without progress the answer
// is no, as it is for an event that isn't guaranteed or whose NPC has already been rescued.
bool InRunEventDefinition::IsEligibleForRun(const InRunEventPermanentState* progress,
                                            std::int32_t battleOrdinal, std::int32_t difficulty) const {
    if (!progress || !Guaranteed || progress->TryGetRescueRecord(NpcId)) return false;
    // The clamps repeat those made on loading and matter only to a definition filled in some other
    // way.
    if (battleOrdinal < std::max(1, EarliestBattleOrdinal) || difficulty < std::max(0, MinimumDifficulty))
        return false;
    if (progress->TotalVictories() < MinimumVictories) return false;
    // For the antiquarian it isn't enough that the blacksmith is rescued: his introduction in the
    // camp must be over as well.
    if (NpcId == InRunEventCatalog::AntiquarianNpcId) {
        const RescuedNpcRecord* smith = progress->TryGetRescueRecord(InRunEventCatalog::BlacksmithNpcId);
        if (!smith || !smith->CampIntroductionCompleted) return false;
    }
    // The weapon guide must have been finished in an earlier battle. Finished at battle count 3,
    // it still bars the blacksmith from battle 3 and lets him into battle 4.
    if (NpcId == InRunEventCatalog::BlacksmithNpcId &&
        (!progress->CampWeaponGuideCompleted ||
         progress->CampWeaponGuideCompletedBattleOrdinal >= battleOrdinal))
        return false;
    // The latest rescue among the prerequisites counts: rescues in battles 4 and 7 with a gap of 2
    // open the event from battle 9. With no prerequisites the gap is counted from 0. The sum is
    // made in 64 bits, so a large gap can't overflow it.
    std::int64_t latest = 0;
    for (const std::string& required : RequiredRescuedNpcIds) {
        const RescuedNpcRecord* record = progress->TryGetRescueRecord(required);
        if (!record) return false;
        latest = std::max<std::int64_t>(latest, record->BattleOrdinal);
    }
    return battleOrdinal >= latest + std::max(0, BattlesAfterLatestPrerequisite);
}

InRunEventDefinition::DialogueGroups InRunEventDefinition::GetIntroDialogueGroups() const {
    return ResolveDialogueGroups("IntroNpc", "IntroPlayer",
                                 [&](const std::string& suffix) { return TryLocalize(suffix); });
}

InRunEventDefinition::DialogueGroups InRunEventDefinition::GetSuccessDialogueGroups() const {
    return ResolveDialogueGroups("SuccessNpc", "SuccessPlayer",
                                 [&](const std::string& suffix) { return TryLocalize(suffix); });
}

InRunEventDefinition::DialogueGroups InRunEventDefinition::GetCampDialogueGroups() const {
    std::string branch;
    // Only the blacksmith's lines depend on saved progress, so only for him is the permanent state
    // loaded.
    if (NpcId == InRunEventCatalog::BlacksmithNpcId)
        branch = InRunEventPersistence::LoadPermanentState().AssistantRobotDialogueStage > 0 ? "AfterRobot"
                                                                                             : "BeforeRobot";
    return ResolveDialogueGroups("CampDialogue", "CampDialoguePlayer", [&](const std::string& suffix) {
        // The suffix ends either in two digits or in letters, and the branch goes before the
        // digits: "CampDialogue01" is first tried as "CampDialogueBeforeRobot01", then as it
        // stands. This is decided text by text, so a branch needs entries only where its words
        // differ.
        const std::size_t numberAt = suffix.size() - 2;
        if (!branch.empty() && std::isdigit(static_cast<unsigned char>(suffix[numberAt])))
            if (auto text = TryLocalize(std::string(suffix).insert(numberAt, branch))) return text;
        return TryLocalize(suffix);
    });
}

InRunEventDialogueGroup InRunEventDefinition::GetFirstDialogueGroup(const DialogueGroups& groups) {
    return groups.empty() ? InRunEventDialogueGroup() : groups.front();
}

std::string InRunEventDefinition::GetCampInteractDialogue(int dialogueNumber) const {
    // Numbers below 1 ask for the first line, "CampInteractDialogue01".
    return Localize(Format("CampInteractDialogue{0:00}", std::max(1, dialogueNumber)));
}

std::string InRunEventDefinition::Localize(std::string_view suffix) const {
    return InRunEventLocalization::Get(
        Format("{0}_{1}", LocalizationKey.empty() ? EventId : LocalizationKey, suffix));
}

std::optional<std::string> InRunEventDefinition::TryLocalize(std::string_view suffix) const {
    return InRunEventLocalization::TryGet(
        Format("{0}_{1}", LocalizationKey.empty() ? EventId : LocalizationKey, suffix));
}

std::span<const InRunEventDefinition> InRunEventCatalog::All() {
    if (!definitions) definitions = BuildDefaultDefinitions();
    return *definitions;
}

const InRunEventDefinition* InRunEventCatalog::Get(std::string_view eventId) {
    const auto all = All();
    const auto found = std::ranges::find(all, eventId, &InRunEventDefinition::EventId);
    return found == all.end() ? nullptr : &*found;
}

const InRunEventDefinition* InRunEventCatalog::GetByNpcId(std::string_view npcId) {
    const auto all = All();
    // Only the name asked for is normalized, so a row must carry the current name to be found. An
    // empty name answers null even if some row has no NpcId.
    const auto found = std::ranges::find(all, NormalizeNpcId(npcId), &InRunEventDefinition::NpcId);
    return npcId.empty() || found == all.end() ? nullptr : &*found;
}

// A name that isn't an old one comes back as the caller's own view, so the result mustn't outlive
// the text passed in.
std::string_view InRunEventCatalog::NormalizeNpcId(std::string_view npcId) {
    if (npcId == "Groya") return BlacksmithNpcId;
    if (npcId == "Morna") return AntiquarianNpcId;
    if (npcId == "Velka") return AltarRestorerNpcId;
    return npcId == "Ink" ? BookSpiritNpcId : npcId;
}

std::vector<std::string> InRunEventCatalog::ParseIdList(std::string_view text) {
    std::vector<std::string> ids;
    // Blank pieces are dropped and the others trimmed: "A; ;B" gives "A" and "B".
    for (const std::string& piece : Split(text, ";"))
        if (!IsBlank(piece)) ids.emplace_back(Trim(piece));
    return ids;
}

}  // namespace game
