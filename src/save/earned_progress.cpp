/*
 * Holds in memory the permanent progress that a save did not write, and tries it again later. Save
 * goes to the SaveManager first and, on failure, merges the refused fields into one debt shared by
 * the whole process. SaveOwed takes that debt and passes it back through Save, so another refusal
 * makes it owed again.
 */
#include "save/earned_progress.h"

#include "camp/rescue/in_run_event_states.h"
#include "catalog/black_board/game_black_board.h"
#include "engine/scene/process_hooks.h"
#include "save/save_manager.h"

namespace game {
namespace {

struct Debt {
    MainProgressData progress;
    std::vector<MainProgressField> fields;
};
Debt debt;
REGISTER_HOOK(ProcessStage::Reset, "EarnedProgress", [] { debt = {}; });

}  // namespace

bool EarnedProgress::Save(SaveManager& saves, MainProgressData& earned,
                          std::vector<MainProgressField> fields) {
    if (saves.SaveMainProgressFrom(earned, fields)) return true;
    // While the profile is being reset nothing becomes owed, so this false leaves the debt as it
    // was.
    if (saves.IsResettingProfile()) return false;
    const std::string& profile = saves.MainProgress().ProfileId;
    // A debt belongs to one profile; progress owed by another is dropped here, not mixed in.
    if (debt.progress.ProfileId != profile) debt = {};
    SaveManager::Keys keys;
    // The list gathers fields over several failures without repeats: owing A and B, then B and C,
    // leaves A, B, C.
    for (const MainProgressField field : fields) {
        keys.push_back(ProgressFieldKey(field));
        if (std::ranges::find(debt.fields, field) == debt.fields.end()) debt.fields.push_back(field);
    }
    debt.progress = SaveManager::BuildMainProgressPatchFields(debt.progress, earned, keys, false);
    debt.progress.ProfileId = profile;
    return false;
}

void EarnedProgress::SaveOwed(SaveManager& saves) {
    // The debt is emptied before the retry, since a failing Save fills it again. A debt of another
    // profile is thus dropped.
    Debt due = std::exchange(debt, {});
    if (due.fields.empty() || due.progress.ProfileId != saves.MainProgress().ProfileId ||
        !Save(saves, due.progress, due.fields))
        return;
    GameBlackBoard* board = GameBlackBoard::TryGetExisting();
    const DifficultyFileData* difficulty = due.progress.DifficultyProgress();
    if (!board || !difficulty) return;
    board->SetMaxUnlockedLinearTierIndex(difficulty->MaxUnlockedLinearTierIndex);
    board->SetCustomModeUnlocked(difficulty->CustomModeUnlocked);
}

}  // namespace game
