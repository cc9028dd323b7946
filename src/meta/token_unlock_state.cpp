/*
 * Decides which tokens are owned and which may be used, and stores both lists. Starter tokens are
 * added on loading and again on saving, so they count as owned whatever the saved list holds.
 * Availability builds on ownership and then leaves out the tokens switched off.
 */
#include "meta/token_unlock_state.h"

#include "engine/registry/register.h"
#include "save/save_manager.h"

namespace game {

Event<> TokenUnlockState::Changed;

bool TokenUnlockState::IsStarterToken(std::string_view id) {
    return std::ranges::find(StarterTokenIds, id) != std::end(StarterTokenIds);
}

bool TokenUnlockState::IsTokenUnlocked(std::string_view id) {
    return IsTokenUnlocked(SaveManager::ActiveProgressInputs(), id);
}

bool TokenUnlockState::IsTokenUnlocked(const RunProgressInputs* inputs, std::string_view id) {
    // An id that doesn't end in "Token" passes at once. Without inputs, only the starters are
    // unlocked among the tokens.
    return !id.ends_with("Token") || IsStarterToken(id) ||
           (inputs && ListHolds(inputs->UnlockedTokens(), id));
}

bool TokenUnlockState::IsTokenAvailable(std::string_view id) {
    return IsTokenAvailable(SaveManager::ActiveProgressInputs(), id);
}

bool TokenUnlockState::IsTokenAvailable(const RunProgressInputs* inputs, std::string_view id) {
    return IsTokenUnlocked(inputs, id) && !(inputs && ListHolds(inputs->DisabledTokens(), id));
}

std::vector<std::string> TokenUnlockState::MissingTokensOf(std::span<const EItemTag> families) {
    std::vector<std::string> missing;
    for (const EItemTag family : families) {
        if (family == EItemTag::None) continue;
        // These two need no token, so one of them among the families clears whatever was gathered
        // before it.
        if (family == EItemTag::Normal || family == EItemTag::AllPowerful) return {};
        // The id is built from the family's enum name and noted as missing before it is tested; a
        // single owned token empties the whole answer.
        if (IsTokenUnlocked(missing.emplace_back("S_" + EnumName(family) + "Token"))) return {};
    }
    return missing;
}

TokenUnlockState::Ids TokenUnlockState::LoadUnlocked() {
    Ids ids(std::begin(StarterTokenIds), std::end(StarterTokenIds));
    if (const RunProgressInputs* inputs = SaveManager::ActiveProgressInputs())
        for (std::string& id : CopyOf(inputs->UnlockedTokens())) ids.insert(std::move(id));
    return ids;
}

TokenUnlockState::Ids TokenUnlockState::LoadDisabled() {
    const RunProgressInputs* inputs = SaveManager::ActiveProgressInputs();
    const IdList ids = CopyOf(inputs ? inputs->DisabledTokens() : nullptr);
    return {ids.begin(), ids.end()};
}

bool TokenUnlockState::Save(Ids unlocked, const Ids& disabled, bool replaceUnlocked) {
    SaveManager* saves = SaveManager::TryGetExisting();
    if (!saves) return false;
    // Added before the switched-off ids are filtered, so that starters count towards the minimum
    // and can be switched off themselves.
    for (const std::string_view starter : StarterTokenIds) unlocked.emplace(starter);
    IdList off;
    // Ids that aren't owned are dropped. The set is sorted, so the first ones stay off: with 7
    // owned and 4 switched off, two are accepted, then 7 - 2 is no longer above 5 and the other
    // two stay on. With just the five starters, none can be switched off.
    for (const std::string& id : disabled)
        if (unlocked.contains(id) && unlocked.size() - off.size() > DefaultMinimumEnabledCount)
            off.push_back(id);

    RunProgressInputs& inputs = saves->MainProgress().Inputs;
    inputs.SetUnlockedTokens({unlocked.begin(), unlocked.end()});
    inputs.SetDisabledTokens(std::move(off));
    const SaveManager::Fields fields{MainProgressField::UnlockedTokens, MainProgressField::DisabledTokens};
    const bool isSaved =
        replaceUnlocked ? saves->ReplaceMainProgress(fields) : saves->SaveMainProgress(fields);
    // Raised even when the save failed, since the inputs in memory have changed by then.
    Changed.Raise();
    return isSaved;
}

}  // namespace game
