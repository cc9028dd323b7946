#include "meta/character_weapon_unlock_state.h"

#include "save/save_manager.h"

namespace game {

Event<> CharacterWeaponUnlockState::Changed;

namespace {

using Weapons = CharacterWeaponUnlockState;

// The run's weapon goes before the one that was last chosen in the camp.
std::string SelectedWeaponInForce() {
    if (const RunCheckpointData* run = SaveManager::ActiveRunCheckpoint(); run && !run->WeaponId().empty())
        return run->WeaponId();
    const MainProgressData* main = SaveManager::ActiveMainProgress();
    return main ? main->SelectedWeaponId() : "";
}

Weapons::Ids WithStarters(Weapons::Ids ids) {
    ids.emplace(Weapons::DefaultWeaponId);
    ids.emplace(Weapons::StarterSwordWeaponId);
    return ids;
}

}  // namespace

bool CharacterWeaponUnlockState::IsWeaponUnlocked(std::string_view id) {
    return IsWeaponUnlocked(SaveManager::ActiveProgressInputs(), SelectedWeaponInForce(), id);
}

bool CharacterWeaponUnlockState::IsWeaponUnlocked(const MainProgressData* record, std::string_view id) {
    return record ? IsWeaponUnlocked(&record->Inputs, record->SelectedWeaponId(), id) : IsStarterWeapon(id);
}

bool CharacterWeaponUnlockState::IsWeaponUnlocked(const RunProgressInputs* inputs,
                                                  std::string_view selectedId, std::string_view id) {
    if (IsStarterWeapon(id)) return true;
    if (const IdList* saved = inputs ? inputs->UnlockedWeapons() : nullptr) return ListHolds(saved, id);
    return !id.empty() && id == selectedId;
}

CharacterWeaponUnlockState::Ids CharacterWeaponUnlockState::LoadUnlocked(Ids defaults) {
    const RunProgressInputs* inputs = SaveManager::ActiveProgressInputs();
    if (const IdList* saved = inputs ? inputs->UnlockedWeapons() : nullptr)
        return WithStarters({saved->begin(), saved->end()});
    if (std::string selected = SelectedWeaponInForce(); !selected.empty())
        defaults.insert(std::move(selected));
    return WithStarters(std::move(defaults));
}

bool CharacterWeaponUnlockState::Save(Ids unlocked, bool replaceUnlocked) {
    SaveManager* saves = SaveManager::TryGetExisting();
    if (!saves) return false;
    unlocked = WithStarters(std::move(unlocked));
    saves->MainProgress().Inputs.SetUnlockedWeapons(IdList(unlocked.begin(), unlocked.end()));
    const SaveManager::Fields fields{MainProgressField::UnlockedWeapons};
    const bool isSaved =
        replaceUnlocked ? saves->ReplaceMainProgress(fields) : saves->SaveMainProgress(fields);
    Changed.Raise();
    return isSaved;
}

}  // namespace game
