/*
 * Compares saved data with the content catalogues and repairs it in place. The field-level methods
 * edit a SaveFieldBuffer, mostly through its Change calls, while NormalizeUnit works on a single
 * decoded unit snapshot. Two policies run side by side: unknown ids and out-of-range numbers are
 * dropped, replaced or clamped, whereas structural damage throws. SanitizeMainProgress ties the
 * buffer steps together and checks the catalogue both before and after them.
 */
#include "save/save_content_sanitizer.h"

#include "camp/rescue/in_run_event_catalog.h"
#include "camp/rescue/in_run_event_states.h"
#include "catalog/black_board/game_black_board.h"
#include "combat/content/definitions/unit_definition_factory.h"
#include "combat/content/obstacles/coating_configuration.h"
#include "combat/unit_state/persistence/unit_snapshot_codec.h"
#include "engine/base/format.h"
#include "engine/base/text.h"
#include "meta/enemy_handbook_progress.h"
#include "meta/skin_selection_catalog.h"
#include "player/weapon_skill_data_catalog.h"
#include "run/difficulty/difficulty_profile.h"
#include "save/save_manager.h"
#include "skills/bonds/skill_bond_data.h"
#include "skills/skill_data_manager.h"

namespace game {
namespace {

using Board = GameBlackBoard;
using Field = MainProgressField;

bool SkillExists(std::string_view id) {
    return SkillDataManager::GetPersistentSkillData(id) != nullptr;
}

// Keeps the first occurrence of an id and the order of the survivors. The tests run left to right,
// so an id enters `kept` only once it is known to be non-blank and existing: with A and B known,
// [A, gone, B, A] becomes [A, B] and the warning counts 2.
void CleanIds(SaveFieldBuffer& buffer, Field field, FunctionRef<bool(std::string_view)> exists) {
    const std::string_view key = ProgressFieldKey(field);
    buffer.Change<IdList>(key, [&](IdList& ids) {
        std::set<std::string> kept;
        const auto removed = std::erase_if(ids, [&](const std::string& id) {
            return IsBlank(id) || !exists(id) || !kept.insert(id).second;
        });
        if (removed > 0)
            GameLog::LogWarning(Format("存档清理 {0}：跳过 {1} 个失效或重复 ID。", key, removed));
    });
}

// Expects an id that MetaProgressExists accepts, since one of the two lookups is then sure to
// succeed. An id in both catalogues takes the upgrade's limit.
std::int32_t MaxLevelOf(std::string_view id) {
    if (const auto* upgrade = Board::MetaProgressSO.Find(id)) return (*upgrade)->GetMaxLevel();
    return WeaponSkillProgression::GetMaxLevel(WeaponSkillDataCatalog::GetSkillData(id));
}

void CleanLevels(std::vector<MetaProgressLevelSaveEntry>& levels) {
    std::set<std::string> kept;
    std::erase_if(levels, [&](const MetaProgressLevelSaveEntry& entry) {
        return !SaveManager::MetaProgressExists(entry.ID) || !kept.insert(entry.ID).second;
    });
    // Must follow the removal above, because MaxLevelOf needs a known id. With a limit of 5,
    // levels -2, 3 and 9 become 0, 3 and 5. Of repeated ids the first entry has won, even if a
    // later one had a higher level.
    for (MetaProgressLevelSaveEntry& entry : levels)
        entry.Level = std::max(0, std::min(entry.Level, MaxLevelOf(entry.ID)));
}

void CleanHandbook(EnemyHandbookSaveData& handbook) {
    std::erase_if(handbook.enemies,
                  [](const auto& entry) { return !Board::EnemysSO.Contains(entry.enemyId); });
    std::erase_if(handbook.obstacles,
                  [](const auto& entry) { return !Board::ObstaclesSO.Contains(entry.obstacleId); });
    for (EnemyKillEntry& entry : handbook.enemies) entry.killCount = std::max(0, entry.killCount);
    for (ObstacleDestroyEntry& entry : handbook.obstacles)
        entry.destroyCount = std::max(0, entry.destroyCount);
}

void CleanRescues(InRunEventPermanentState& events) {
    std::erase_if(events.RescuedNpcs,
                  [](const auto& npc) { return !InRunEventCatalog::GetByNpcId(npc.NpcId); });
    events.TotalBattleStarts = std::max(0, events.TotalBattleStarts);
    events.RescueProgressRevision = std::max(0, events.RescueProgressRevision);
}

// `highestOpenTier` must not be negative, because std::clamp is undefined when its upper bound
// lies below the lower one; SanitizeSavedDifficulty ensures this by limiting the tier first.
void CleanSelection(DifficultySelectionState& selection, std::int32_t highestOpenTier,
                    const DifficultyProfile& profile) {
    selection.SelectedLinearTierIndex = std::clamp(selection.SelectedLinearTierIndex, 0, highestOpenTier);
    if (!IsDefinedEnum(selection.Mode)) selection.Mode = DifficultyMode::Linear;
    std::erase_if(selection.SelectedModifiers,
                  [&](const auto& chosen) { return !profile.GetCustomModifier(chosen.GetSelectionKey()); });
    // Only modifiers that the profile knows are left, which is why the lookup can be dereferenced
    // without a null check.
    for (DifficultyModifierSelection& chosen : selection.SelectedModifiers)
        chosen.Level = std::max(
            0, std::min(chosen.Level, profile.GetCustomModifier(chosen.GetSelectionKey())->MaxLevel));
}

// Id and slot are tested before CreateDefault is called, so no configuration is asked for an
// unknown unit. Attachments in other slots fail too, and NormalizeUnit drops them.
bool IsSupportedCoating(const UnitAttachmentSnapshot& attachment) {
    return SaveContentSanitizer::UnitExists(attachment.ContentId) &&
           attachment.Slot == UnitAttachmentSlot::Coating &&
           CoatingRuntimeConfiguration::CreateDefault(attachment.ContentId).isSupported;
}

}  // namespace

void SaveContentSanitizer::RequireCatalog() {
    if (!SaveManager::IsContentReady()) ThrowInvalidOperation("持久内容目录尚未完整加载，暂缓读档。");
}

bool SaveContentSanitizer::UnitExists(std::string_view id) {
    if (SaveManager::IsTowerUnitId(id)) return Board::TowersSO.Contains(id);
    const Board* board = Board::TryGetExisting();
    // The registry knows the former names of some genes.
    return SaveManager::IsGeneUnitId(id) && board && board->GetGeneData(id);
}

// Judges by prefix, and an id with none of these prefixes passes unchecked, the empty one
// included. The letter prefixes need their underscore here: "Tx" passes, although UnitExists would
// look it up as a tower.
bool SaveContentSanitizer::ContentExists(std::string_view id) {
    if (id.starts_with("T_") || id.starts_with("P_") || id.starts_with('1') || id.starts_with('3'))
        return UnitExists(id);
    return !id.starts_with("S_") || SkillExists(id);
}

// Edits in place, so after a throw the snapshot may be half changed and should be discarded, as
// CleanList does with an element whose check fails. Identity and metadata are tested first because
// everything below relies on them.
void SaveContentSanitizer::NormalizeUnit(UnitPersistentSnapshot& snapshot, std::string_view expectedId) {
    if (snapshot.DefinitionId != expectedId || !snapshot.Metadata)
        ThrowInvalidOperation("单位身份或持久来源缺失。");
    UnitSnapshotCodec::MigratePersistent(&snapshot);
    UnitPersistenceMetadataSnapshot& metadata = *snapshot.Metadata;
    if (!metadata.PermanentSources || !metadata.Attachments || !metadata.MechanismValues)
        ThrowInvalidOperation("单位持久来源集合缺失。");
    std::size_t removed = std::erase_if(*metadata.PermanentSources, [](const auto& source) {
        return !source || !ContentExists(source->ContentId);
    });
    // A value without a source is kept, as it has no content id to look up; a null entry is
    // removed.
    removed += std::erase_if(*metadata.MechanismValues, [](const auto& value) {
        return !value || (value->Source && !ContentExists(value->Source->ContentId));
    });
    removed += std::erase_if(*metadata.Attachments, [](const auto& attachment) {
        return !attachment || !IsSupportedCoating(*attachment);
    });
    if (removed > 0)
        GameLog::LogWarning(Format("存档清理单位 {0}：跳过 {1} 个失效来源或附件。", expectedId, removed));
    // Negative amounts are raised to 0 before the factory sees them, and validation comes last so
    // that it judges the cleaned and normalized result.
    snapshot.Health = std::max<std::int64_t>(0, snapshot.Health);
    snapshot.Mana = std::max<std::int64_t>(0, snapshot.Mana);
    UnitDefinitionFactory::NormalizeSnapshotResources(snapshot, expectedId);
    UnitDefinitionFactory::ValidateSnapshot(snapshot, expectedId);
}

// Decides whether CleanList drops one element and goes on, or rethrows and abandons the list.
// Adding a kind here makes more failures cost an entry instead of stopping the whole operation.
bool SaveContentSanitizer::IsFaultOfAnEntry(const Error& failure) {
    return failure.Is(ErrorKind::Argument) || failure.Is(ErrorKind::InvalidOperation) ||
           failure.Is(ErrorKind::Overflow) || failure.Is(ErrorKind::Format);
}

// ---- the fields of permanent progress

bool SaveManager::WeaponExists(std::string_view id) {
    return Board::WeaponsSO.Contains(id);
}

bool SaveManager::ItemExists(std::string_view id) {
    return SaveContentSanitizer::UnitExists(id) || SkillExists(id);
}

bool SaveManager::MetaProgressExists(std::string_view id) {
    return !id.empty() && (Board::MetaProgressSO.Contains(id) || WeaponSkillDataCatalog::GetSkillData(id));
}

void SaveManager::SanitizeProgressInputs(SaveFieldBuffer& buffer) {
    const auto skill = [](std::string_view id) { return SkillExists(id); };
    const auto upgrade = [](std::string_view id) { return MetaProgressExists(id); };
    // Bought skill bonds share this list.
    CleanIds(buffer, Field::UnlockedItems, [](std::string_view id) {
        return ItemExists(id) || SkillBondDataCatalog::GetSkillBondData(id);
    });
    // Unlocked and disabled lists are cleaned independently: a disabled id need not be unlocked.
    CleanIds(buffer, Field::UnlockedTokens, skill);
    CleanIds(buffer, Field::DisabledTokens, skill);
    CleanIds(buffer, Field::UnlockedWeapons, [](std::string_view id) { return WeaponExists(id); });
    CleanIds(buffer, Field::UnlockedMetaProgress, upgrade);
    CleanIds(buffer, Field::DisabledMetaProgress, upgrade);
    buffer.Change<std::vector<MetaProgressLevelSaveEntry>>(ProgressFieldKey(Field::MetaProgressLevels),
                                                           CleanLevels);
}

void SaveManager::SanitizeSkinInputs(SaveFieldBuffer& buffer) {
    const SkinSelectionCatalog* catalog = SkinSelectionCatalog::Load();
    if (!catalog) return;
    CleanIds(buffer, Field::UnlockedSkinIds,
             [&](std::string_view id) { return catalog->FindSkin(id) != nullptr; });
    // A selection must both exist and belong to the owner of its field: a dragon skin stored in
    // the princess field gives way to the princess default. An absent field is skipped, and an
    // empty value is saved when the owner has no default.
    for (const auto& [owner, field] : {std::pair(SkinSelectionOwner::Princess, Field::SelectedPrincessSkinId),
                                       std::pair(SkinSelectionOwner::Dragon, Field::SelectedDragonSkinId)}) {
        const std::string* id = buffer.TryGet<std::string>(ProgressFieldKey(field));
        const SkinDefinition* skin = id ? catalog->FindSkin(*id) : nullptr;
        if (!id || (skin && skin->owner == owner)) continue;
        const SkinDefinition* standard = catalog->GetDefaultSkin(owner);
        buffer.Save(ProgressFieldKey(field), standard ? SaveValue(standard->id) : SaveValue());
    }
}

void SaveManager::SanitizeSavedDifficulty(SaveFieldBuffer& buffer, bool isCheckpoint) {
    buffer.Change<DifficultyFileData>(
        ProgressFieldKey(Field::DifficultyProgress), [&](DifficultyFileData& saved) {
            const auto profile = DifficultyProfile::LoadRuntimeProfile();
            if (!profile) ThrowInvalidOperation("难度目录尚未加载。");
            // Limited before the selection, which it bounds. If the profile ends at tier 9, a
            // saved 12 becomes 9, and a checkpoint's selected tier 11 then becomes 9 too. A main
            // save loses its selection instead.
            saved.MaxUnlockedLinearTierIndex =
                std::max(0, std::min(saved.MaxUnlockedLinearTierIndex, profile->GetMaxLinearTierIndex()));
            if (!isCheckpoint) {
                saved.SelectionState.reset();
                return;
            }
            if (!saved.SelectionState) saved.SelectionState.emplace();
            CleanSelection(*saved.SelectionState, saved.MaxUnlockedLinearTierIndex, *profile);
        });
}

void SaveManager::SanitizeMainProgress(SaveFieldBuffer& buffer) {
    SaveContentSanitizer::RequireCatalog();
    for (const char* former :
         {"TutorialProgress", "CustomDifficultyPreferences", "TeleportSelectionPreferences"})
        buffer.Remove(former);
    buffer.Change<std::int32_t>(ProgressFieldKey(Field::CurrencyBalance),
                                [](std::int32_t& balance) { balance = std::max(0, balance); });
    SanitizeProgressInputs(buffer);
    for (const Field weapons : {Field::WeaponForgeOrder, Field::RepairedWeaponIds})
        CleanIds(buffer, weapons, [](std::string_view id) { return WeaponExists(id); });
    // The fallback is a literal that isn't looked up itself, so "Gun" has to stay in the weapon
    // catalogue.
    buffer.Change<std::string>(ProgressFieldKey(Field::SelectedWeaponId), [](std::string& id) {
        if (!WeaponExists(id)) id = "Gun";
    });
    SanitizeSkinInputs(buffer);
    SanitizeSavedDifficulty(buffer, false);
    buffer.Change<EnemyHandbookSaveData>(ProgressFieldKey(Field::EnemyHandbook), CleanHandbook);
    // The ledger is checked but not repaired: one blank run id or negative credit rejects the
    // whole record, while a credit of 0 passes.
    if (const auto* ledger = buffer.TryGet<SettlementLedger>("RunCurrencySettlements"))
        for (const auto& [runId, credited] : *ledger)
            if (IsBlank(runId) || credited < 0) ThrowInvalidOperation("结算凭据损坏。");
    buffer.Change<InRunEventPermanentState>(ProgressFieldKey(Field::PermanentEvents), CleanRescues);
    // Goes over the values after the cleaning, in the form they will keep. An entry without a
    // value has no data to inspect.
    for (const auto& [key, value] : buffer.Enumerate())
        if (value.HasValue()) CheckValues(*value.Type(), value.Data());
    // Some catalogues are first read by these very checks. One that is damaged knows less than the player
    // owns.
    SaveContentSanitizer::RequireCatalog();
}

}  // namespace game
