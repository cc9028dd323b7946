/*
 * Answers which skins are owned, claimable and worn, and writes changes to them into the permanent
 * progress. Questions ask the catalog and the inputs in force at each call. Claims, ordinary
 * choices and the worn skin all depend on IsOwned, which default skins pass without being in the
 * saved list. Most writers change the main progress, save the fields concerned and only then raise
 * an event, so that listeners find the new state; a claim is saved from separate data and raises
 * none.
 */
#include "meta/skin_selection_save_service.h"

#include "camp/rescue/in_run_event_catalog.h"
#include "camp/rescue/in_run_event_persistence.h"
#include "economy/currency_manager.h"
#include "save/achievement_save_manager.h"
#include "save/save_manager.h"

namespace game {

Event<SkinSelectionOwner> SkinSelectionSaveService::OnSkinSelected;
Event<> SkinSelectionSaveService::OnCollectionChanged;

namespace {

using Field = MainProgressField;

constexpr SkinSelectionOwner kOwners[] = {SkinSelectionOwner::Princess, SkinSelectionOwner::Dragon};

// Works on a copy, so the stored list stays as it is until the caller saves the result. An id that
// is already there isn't added twice.
IdList OwnedWith(SaveManager& saves, const std::string& id) {
    IdList owned = CopyOf(saves.ProgressInputs().UnlockedSkinIds());
    if (!ListHolds(&owned, id)) owned.push_back(id);
    return owned;
}

// Fills only the caller's list; storing it is up to the caller. True when the list grew, so a list
// that already holds the gifts gives false.
bool AddEligibleIllusionistGifts(IdList& owned, const SkinSelectionCatalog& catalog) {
    if (!InRunEventPersistence::IsCampIntroductionCompleted(InRunEventCatalog::IllusionistNpcId))
        return false;
    const std::size_t before = owned.size();
    for (const SkinDefinition& skin : catalog.definitions)
        if (skin.autoUnlockWithIllusionist && !ListHolds(&owned, skin.id)) owned.push_back(skin.id);
    return owned.size() > before;
}

// A run that has a checkpoint carries its own copy of the skins.
void RewriteCheckpoint(SaveManager& saves) {
    const RunCheckpointData* run = saves.CurrentRun();
    // A checkpoint in another format version is left as it is.
    if (run && run->AttributeSourceFormatVersion() == SaveManager::CurrentRunAttributeSourceFormatVersion)
        saves.SaveAutoSave(false);
}

}  // namespace

bool SkinSelectionSaveService::IsOwned(const SkinDefinition* skin) {
    const RunProgressInputs* inputs = SaveManager::ActiveProgressInputs();
    // A default skin is owned even when no inputs are in force; any other needs its id in the
    // list. Null counts as not owned, so the result of a failed lookup can be passed in.
    return skin && (skin->isDefault || (inputs && ListHolds(inputs->UnlockedSkinIds(), skin->id)));
}

bool SkinSelectionSaveService::IsAchievementCompleted(const SkinDefinition* skin) {
    // An empty key means that no achievement is asked for, so the condition counts as met.
    return skin && (skin->isDefault || skin->achievementKey.empty() ||
                    AchievementSaveManager::IsAchievementCompleted(skin->achievementKey));
}

bool SkinSelectionSaveService::CanClaim(const SkinDefinition* skin) {
    // The illusionist's skins come through GrantIllusionistGifts, never by a claim. The null test
    // has to stay first, since the next one reads the skin.
    if (!skin || skin->autoUnlockWithIllusionist || IsOwned(skin) || !IsAchievementCompleted(skin))
        return false;
    const CurrencyManager* wallet = CurrencyManager::TryGetExisting();
    // A skin without a price needs no wallet; a priced one can't be claimed while no wallet
    // exists.
    return !skin->UsesCurrencyUnlock() || (wallet && wallet->CheckCurrency(skin->UnlockCost()));
}

bool SkinSelectionSaveService::TryClaim(const SkinDefinition* skin) {
    SaveManager* saves = SaveManager::TryGetExisting();
    if (!CanClaim(skin) || !saves) return false;
    // The claim is put together apart from the live progress, so the code here changes neither the
    // list nor the wallet in memory before the save has succeeded.
    MainProgressData claim;
    claim.Inputs.SetUnlockedSkinIds(OwnedWith(*saves, skin->id));
    if (!skin->UsesCurrencyUnlock()) return saves->SaveMainProgressFrom(claim, {Field::UnlockedSkinIds});
    // A priced skin isn't sold while there is a current run, even if CanClaim says yes. A free one
    // has already returned above.
    if (saves->CurrentRun()) return false;
    // For a priced skin CanClaim has just found a wallet, so the pointer isn't null here.
    CurrencyManager& wallet = *CurrencyManager::TryGetExisting();
    claim.SetCurrencyBalance(wallet.Currency() - skin->UnlockCost());
    if (!saves->SaveMainProgressFrom(claim, {Field::UnlockedSkinIds, Field::CurrencyBalance})) return false;
    // The wallet follows the commit. With 300 in it and a price of 120, 180 is saved and then set
    // here; after a failed save it still shows 300.
    wallet.SetCurrency(claim.CurrencyBalance());
    return true;
}

std::int32_t SkinSelectionSaveService::GetOwnedCount(SkinSelectionOwner owner) {
    const SkinSelectionCatalog* catalog = SkinSelectionCatalog::Load();
    return catalog ? static_cast<std::int32_t>(std::ranges::count_if(catalog->GetSkins(owner), IsOwned)) : 0;
}

// A saved choice that can't be used is passed over but not overwritten, so it counts again once
// its skin is owned.
const SkinDefinition* SkinSelectionSaveService::GetSelectedDefinition(SkinSelectionOwner owner) {
    const SkinSelectionCatalog* catalog = SkinSelectionCatalog::Load();
    if (!catalog) return nullptr;
    const RunProgressInputs* inputs = SaveManager::ActiveProgressInputs();
    const SkinDefinition* chosen = inputs ? catalog->FindSkin(inputs->GetSelectedSkin(owner)) : nullptr;
    return chosen && chosen->owner == owner && IsOwned(chosen) ? chosen : catalog->GetDefaultSkin(owner);
}

std::string SkinSelectionSaveService::GetSelectedSkinId(SkinSelectionOwner owner) {
    const SkinDefinition* skin = GetSelectedDefinition(owner);
    return skin ? skin->id : "";
}

MainProgressField SkinSelectionSaveService::GetSelectedProgressField(SkinSelectionOwner owner) {
    return owner == SkinSelectionOwner::Dragon ? Field::SelectedDragonSkinId : Field::SelectedPrincessSkinId;
}

bool SkinSelectionSaveService::Select(const SkinDefinition* skin) {
    SaveManager* saves = SaveManager::TryGetExisting();
    if (!IsOwned(skin) || !saves) return false;
    saves->MainProgress().Inputs.SetSelectedSkin(skin->owner, skin->id);
    saves->SaveMainProgress({GetSelectedProgressField(skin->owner)});
    OnSkinSelected.Raise(skin->owner);
    return true;
}

// Changes several choices with one save. If two skins have the same owner, the later one stays,
// and the event is still raised once for that owner.
void SkinSelectionSaveService::SelectTogether(std::span<const SkinDefinition* const> skins) {
    SaveManager* saves = SaveManager::TryGetExisting();
    if (!saves) return;
    RunProgressInputs& inputs = saves->MainProgress().Inputs;
    std::set<SkinSelectionOwner> changed;
    for (const SkinDefinition* skin : skins) {
        // Ownership is tested first because it also rejects null, which the second test would
        // dereference.
        if (!IsOwned(skin) || inputs.GetSelectedSkin(skin->owner) == skin->id) continue;
        inputs.SetSelectedSkin(skin->owner, skin->id);
        changed.insert(skin->owner);
    }
    if (changed.empty()) return;
    saves->SaveMainProgress({Field::SelectedPrincessSkinId, Field::SelectedDragonSkinId});
    // Raised after the loop and the save, so a listener for one owner already sees the other
    // owner's new choice too.
    for (const SkinSelectionOwner owner : changed) OnSkinSelected.Raise(owner);
}

// Asks about ownership alone, so it can be true before the introduction, when
// GrantIllusionistGifts still adds nothing.
bool SkinSelectionSaveService::HasMissingIllusionistGifts() {
    const SkinSelectionCatalog* catalog = SkinSelectionCatalog::Load();
    return catalog && std::ranges::any_of(catalog->definitions, [](const SkinDefinition& skin) {
               return skin.autoUnlockWithIllusionist && !IsOwned(&skin);
           });
}

void SkinSelectionSaveService::GrantIllusionistGifts() {
    SaveManager* saves = SaveManager::TryGetExisting();
    const SkinSelectionCatalog* catalog = SkinSelectionCatalog::Load();
    if (!saves || !catalog) return;
    IdList owned = CopyOf(saves->ProgressInputs().UnlockedSkinIds());
    // With nothing new to give, there is neither a save nor an event, so repeated calls are
    // harmless.
    if (!AddEligibleIllusionistGifts(owned, *catalog)) return;
    saves->MainProgress().Inputs.SetUnlockedSkinIds(std::move(owned));
    saves->SaveMainProgress({Field::UnlockedSkinIds});
    OnCollectionChanged.Raise();
}

bool SkinSelectionSaveService::UnlockAndSelectForDebug(const SkinDefinition* skin) {
    SaveManager* saves = SaveManager::TryGetExisting();
    if (!skin || !saves) return false;
    RunProgressInputs& inputs = saves->MainProgress().Inputs;
    // Default skins are owned without an entry, so their ids are kept out of the list.
    if (!skin->isDefault) inputs.SetUnlockedSkinIds(OwnedWith(*saves, skin->id));
    inputs.SetSelectedSkin(skin->owner, skin->id);
    saves->SaveMainProgress({Field::UnlockedSkinIds, GetSelectedProgressField(skin->owner)});
    RewriteCheckpoint(*saves);
    OnSkinSelected.Raise(skin->owner);
    return true;
}

bool SkinSelectionSaveService::SetAllSkinsForDebug(bool unlock) {
    SaveManager* saves = SaveManager::TryGetExisting();
    const SkinSelectionCatalog* catalog = SkinSelectionCatalog::Load();
    if (!saves || !catalog) return false;
    IdList owned;
    if (unlock) {
        for (const SkinDefinition& skin : catalog->definitions)
            if (!skin.isDefault) owned.push_back(skin.id);
    } else {
        // Locking starts from an empty list, but gifts already earned through the introduction are
        // put back. The choices return to the defaults, as the skins worn may no longer be owned.
        AddEligibleIllusionistGifts(owned, *catalog);
        for (const SkinSelectionOwner owner : kOwners) {
            const SkinDefinition* standard = catalog->GetDefaultSkin(owner);
            saves->MainProgress().Inputs.SetSelectedSkin(owner, standard ? standard->id : "");
        }
    }
    saves->MainProgress().Inputs.SetUnlockedSkinIds(std::move(owned));
    // The list can get shorter here, unlike in the other writers, which only add ids and use
    // SaveMainProgress.
    const bool isSaved = saves->ReplaceMainProgress(
        {Field::UnlockedSkinIds, Field::SelectedPrincessSkinId, Field::SelectedDragonSkinId});
    RewriteCheckpoint(*saves);
    OnCollectionChanged.Raise();
    // Both owners are announced, even after unlocking, which leaves the choices as they were.
    for (const SkinSelectionOwner owner : kOwners) OnSkinSelected.Raise(owner);
    return isSaved;
}

}  // namespace game
