/*
 * Runs the camp's weapon altars and the armory around them. The stands enter themselves in one
 * shared list, and a change in unlocks, repairs or tokens leads to RefreshAllWeaponAssignments,
 * which works out from the save what each stand shows and then redraws it. A key press goes from
 * OnUpdate through Interact either to TakeWeapon, which equips the weapon, updates the altars and
 * saves the choice, or to the repair scene when the altar is broken. Repairs are stored by altar
 * id, which stays fixed while the weapon on a forge altar may change. A weapon has to be unlocked
 * before it is registered as forged, since the refresh places unlocked weapons only.
 */
#include "camp/altars/weapon_stand.h"

#include "camp/altars/camp_weapon_unlock_presentation.h"
#include "camp/altars/weapon_token_panel.h"
#include "camp/grounds/area_trigger.h"
#include "camp/grounds/camp_vc_controller.h"
#include "camp/rescue/in_run_event_catalog.h"
#include "camp/rescue/in_run_event_persistence.h"
#include "catalog/records/weapon_data.h"
#include "economy/currency_manager.h"
#include "engine/base/exact_math.h"
#include "engine/input/key_codes.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/render/particle_system.h"
#include "engine/render/sprite.h"
#include "engine/render/sprite_renderer.h"
#include "field/grid/input/key_board_manager.h"
#include "meta/character_weapon_unlock_state.h"
#include "meta/token_unlock_state.h"
#include "player/weapon_manager.h"
#include "presentation/audio/audio_manager.h"
#include "run/loop/transition_manager.h"
#include "save/save_manager.h"
#include "ui/widgets/prompt/interact_btn_manager.h"

namespace game {

const std::string_view WeaponStand::ForgeOrderSaveKey = ProgressFieldKey(MainProgressField::WeaponForgeOrder);

Event<> CampAltarRepairState::Changed;

namespace {

using Field = MainProgressField;
using Unlocks = CharacterWeaponUnlockState;

constexpr std::string_view kRestorer = "AltarRestorer";

// Plain pointers that own nothing, in order of creation. A stand enters in OnCreate and leaves in
// OnDestroy. An empty list also means that the shared listener isn't attached.
std::vector<WeaponStand*> allStands;

// Both go together: the next stand to be created finds the list empty and adds the listener again,
// so one left in the event would be there twice.
REGISTER_HOOK(ProcessStage::Reset, "WeaponStand", [] {
    allStands.clear();
    CampAltarRepairState::Changed.Clear();
});

void SaveSelectedWeapon(const std::string& weaponId) {
    SaveManager* saves = SaveManager::TryGetExisting();
    if (!saves) return;
    saves->MainProgress().SetSelectedWeaponId(weaponId);
    saves->SaveMainProgress({Field::SelectedWeaponId});
}

// The wallet follows only when the save has taken the new balance. It may have gone with the scene already.
bool TryCommitRepairs(const std::set<std::string>& repaired, std::int32_t crystals) {
    SaveManager* saves = SaveManager::TryGetExisting();
    if (!saves) return false;
    CurrencyManager* wallet = CurrencyManager::TryGetExisting();
    MainProgressData patch;
    patch.SetRepairedWeaponIds({repaired.begin(), repaired.end()});
    // The amount is signed. With a balance of 250, a payment of 100 comes in as -100 and stores
    // 150; its refund comes in as 100 and stores 250 again. Without a wallet the saved balance is
    // the base.
    patch.SetCurrencyBalance((wallet ? wallet->Currency() : saves->MainProgress().CurrencyBalance()) +
                             crystals);
    // Balance and repairs travel in one patch, so the save can't hold the payment without the
    // repair. On refusal the wallet is left as it was.
    if (!saves->CommitMainProgress(
            patch, {ProgressFieldKey(Field::CurrencyBalance), ProgressFieldKey(Field::RepairedWeaponIds)},
            true))
        return false;
    if (wallet) wallet->GetCurrency(crystals);
    return true;
}

}  // namespace

REGISTER_TYPE(WeaponStand)
    .Field("weaponName", &WeaponStand::weaponName)
    .Field("weaponTransform", &WeaponStand::weaponTransform)
    .Field("fireEffect", &WeaponStand::fireEffect)
    .Field("lock", &WeaponStand::lock)
    .Field("requiresRepair", &WeaponStand::requiresRepair)
    .Field("repairCost", &WeaponStand::repairCost)
    .Field("altarSpriteRenderer", &WeaponStand::altarSpriteRenderer)
    .Field("brokenAltarSprite", &WeaponStand::brokenAltarSprite)
    .Field("floatHeight", &WeaponStand::floatHeight)
    .Field("floatSpeed", &WeaponStand::floatSpeed)
    .Field("waveFrequency", &WeaponStand::waveFrequency)
    .Field("shadowColor", &WeaponStand::shadowColor)
    .Field("shadowFadeDuration", &WeaponStand::shadowFadeDuration);
// It may be empty because OnCreate then looks for a renderer by itself.
MAY_STAY_EMPTY(WeaponStand, "altarSpriteRenderer");
REGISTER_TYPE(Armory);

// ---- repairs

bool CampAltarRepairState::IsRepaired(std::string_view altarId) {
    const MainProgressData* main = SaveManager::ActiveMainProgress();
    return main && !altarId.empty() && ListHolds(main->RepairedWeaponIds(), altarId);
}

std::set<std::string> CampAltarRepairState::GetRepairedIds() {
    const MainProgressData* main = SaveManager::ActiveMainProgress();
    const IdList ids = CopyOf(main ? main->RepairedWeaponIds() : nullptr);
    return {ids.begin(), ids.end()};
}

// Only ids that are new and not empty count. If "A" isn't mended yet, the list "A", "A", "" gives
// 1. With nothing new, nothing is saved and no listener is called.
std::int32_t CampAltarRepairState::MarkRepaired(std::span<const std::string> altarIds) {
    SaveManager* saves = SaveManager::TryGetExisting();
    std::set<std::string> repaired = GetRepairedIds();
    std::int32_t added = 0;
    for (const std::string& id : altarIds) added += !id.empty() && repaired.insert(id).second;
    MainProgressData patch;
    patch.SetRepairedWeaponIds({repaired.begin(), repaired.end()});
    if (!saves || added == 0 || !saves->SaveMainProgressFrom(patch, {Field::RepairedWeaponIds})) return 0;
    Changed.Raise();
    return added;
}

std::int32_t CampAltarRepairState::ClearRepaired() {
    SaveManager* saves = SaveManager::TryGetExisting();
    // Counted before the commit, because afterwards the saved list is empty. A result of 0 can
    // thus mean either that the save refused or that no altar was mended.
    const auto removed = static_cast<std::int32_t>(GetRepairedIds().size());
    MainProgressData patch;
    patch.SetRepairedWeaponIds({});
    if (!saves || !saves->CommitMainProgress(patch, {RepairedAltarsSaveKey}, true)) return 0;
    if (removed > 0) Changed.Raise();
    return removed;
}

// An altar that is already in the set fails at the insert, so it can't be charged twice. The
// balance isn't checked here; ask CanAffordRepair before.
bool CampAltarRepairState::TryPayRepair(const std::string& altarId, std::int32_t cost) {
    std::set<std::string> repaired = GetRepairedIds();
    return repaired.insert(altarId).second && TryCommitRepairs(repaired, -cost);
}

// Gives crystals back only if the save still lists the altar as mended, so a second refund of the
// same payment fails at the erase.
bool CampAltarRepairState::TryRefundRepair(const std::string& altarId, std::int32_t cost) {
    std::set<std::string> repaired = GetRepairedIds();
    return repaired.erase(altarId) > 0 && TryCommitRepairs(repaired, cost);
}

// ---- one altar

void WeaponStand::OnCreate() {
    // Fixed before the first refresh, which overwrites weaponName. From here on AltarId tells
    // which altar this is, whatever it shows.
    altarId_ = weaponName;
    if (!altarSpriteRenderer) altarSpriteRenderer = TryGet<SpriteRenderer>();
    if (!repairPresentation) repairPresentation = TryGet<CampAltarRepairPresentation>();
    // The sprite set in the scene is taken for the mended look, so the scene must not show the
    // broken one here.
    if (altarSpriteRenderer) repairedAltarSprite_ = altarSpriteRenderer->Sprite();
    if (weaponTransform) {
        weaponStartPos_ = weaponTransform->LocalPosition();
        weaponStartScale_ = weaponTransform->LocalScale();
        weaponSprite_ = weaponTransform->Object().TryGet<SpriteRenderer>();
    }
    if (weaponSprite_) {
        originalColor_ = weaponSprite_->Color();
        originalWeaponSprite_ = weaponSprite_->Sprite();
        // An altar without a picture of its own borrows one. originalWeaponSprite_ stays empty
        // then, so ResolveWeaponSprite doesn't offer the borrowed picture as this altar's own.
        if (!originalWeaponSprite_ && IsOccupied()) weaponSprite_->SetSprite(ResolveWeaponSprite(weaponName));
    }
    // One listener answers for all altars.
    if (allStands.empty())
        for (Event<>* changed :
             {&Unlocks::Changed, &CampAltarRepairState::Changed, &TokenUnlockState::Changed})
            changed->Add(&RefreshAllWeaponAssignments);
    // Joins the list before the refresh, or this stand would get no weapon from it. Later stands
    // shift the assignment again, since each creation refreshes them all.
    allStands.push_back(this);
    RefreshAllWeaponAssignments();
}

void WeaponStand::OnDestroy() {
    // Leaves the list first, so that the last stand to go finds it empty and takes the listener
    // away.
    std::erase(allStands, this);
    if (allStands.empty())
        for (Event<>* changed :
             {&Unlocks::Changed, &CampAltarRepairState::Changed, &TokenUnlockState::Changed})
            changed->Remove(&RefreshAllWeaponAssignments);
}

void WeaponStand::OnUpdate() {
    if (weaponTransform) {
        // At the default speed of 2 one float cycle takes about 3.14 seconds. With a wave
        // frequency of 1, altars 3 units apart are 3 radians out of step, nearly opposite.
        const float phase =
            static_cast<float>(Clock().Time()) * floatSpeed + Transform().Position().x * waveFrequency;
        // Counted from the stored start position and not from the current one, so the weapon can't
        // drift away over time.
        weaponTransform->SetLocalPosition(weaponStartPos_ + Vector3{0, floatHeight * exact::Sin(phase), 0});
    }
    if (IsCampInteractionBlocked() || WeaponTokenTrigger::CurrentStand() != this) return;
    // Enter counts only while CanRepair holds, which needs a broken altar. It can therefore start
    // a repair but doesn't take a weapon.
    if (InteractBtnManager::GetInteractionDown(TryGet<WeaponTokenTrigger>()) ||
        ((KeyBoardManager::IsUnboundKeyDown(key::kReturn) ||
          KeyBoardManager::IsUnboundKeyDown(key::kKeypadEnter)) &&
         CanRepair()))
        Interact();
}

// An altar that needs no repair counts as mended whatever the save says. One that waits for the
// restorer counts as broken, so the refresh gives it no forged weapon until the wait ends.
bool WeaponStand::IsRepaired() const {
    return !requiresRepair || (!awaitsRestorer_ && CampAltarRepairState::IsRepaired(AltarId()));
}

bool WeaponStand::IsForgeSlot() const {
    return !Unlocks::IsStarterWeapon(AltarId());
}

bool WeaponStand::IsRestorerRescued() {
    return InRunEventPersistence::IsNpcRescued(kRestorer);
}

bool WeaponStand::CanMeetRestorer() {
    const InRunEventDefinition* rescue = InRunEventCatalog::GetByNpcId(kRestorer);
    if (IsRestorerRescued() || !rescue) return true;
    const InRunEventPermanentState state = InRunEventPersistence::LoadPermanentState();
    // The count of started battles plus one is the number of the next battle. If the earliest is
    // 3, two battles must have been started: 2 + 1 >= 3.
    return state.TotalVictories() >= rescue->MinimumVictories &&
           state.TotalBattleStarts + 1 >= rescue->EarliestBattleOrdinal;
}

bool WeaponStand::IsRestorerFunctionUnlocked() {
    return InRunEventPersistence::IsNpcFunctionUnlocked(kRestorer);
}

bool WeaponStand::IsAvailable() const {
    return IsRepaired() && IsOccupied() && Unlocks::IsWeaponUnlocked(weaponName);
}

bool WeaponStand::CanAffordRepair() const {
    const CurrencyManager* wallet = CurrencyManager::TryGetExisting();
    return wallet && wallet->CheckCurrency(RepairCost());
}

bool WeaponStand::HasUnlockedRequiredToken() const {
    const WeaponManager* weapons = WeaponManager::TryGetExisting();
    // Without a weapon manager the token counts as unlocked and the lock stays hidden, yet
    // CanTakeWeapon still refuses, since it needs the manager.
    return !weapons || weapons->HasUnlockedRequiredToken(weaponName);
}

bool WeaponStand::CanTakeWeapon() const {
    return !isTaken_ && IsAvailable() && WeaponManager::TryGetExisting() && HasUnlockedRequiredToken();
}

void WeaponStand::Interact() {
    // Asked again although OnUpdate has just done so, because Interact is public and can be called
    // from elsewhere.
    if (IsCampInteractionBlocked() || WeaponTokenTrigger::CurrentStand() != this) return;
    if (IsRepaired()) return TakeWeapon();
    if (CanRepair() && repairPresentation) repairPresentation->TryPlay(this);
}

void WeaponStand::TakeWeapon() {
    if (!CanTakeWeapon()) return;
    // A copy, because the refresh inside ApplySelectedWeapon may rewrite weaponName while the id
    // is still needed for the comparison and the save.
    const std::string weaponId = weaponName;
    WeaponManager::Instance()->ChangeWeapon(weaponId);
    ApplySelectedWeapon(weaponId);
    Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Interact_Char_ChangeWeapon);
    SaveSelectedWeapon(weaponId);
}

void WeaponStand::AssignWeapon(const std::string& weaponId) {
    // The same weapon changes nothing, so frequent refreshes leave a running fade and the hidden
    // state alone. A different weapon clears both flags, so an altar must be hidden after its
    // weapon is assigned, not before.
    if (std::exchange(weaponName, weaponId) == weaponId) return;
    presentationHidden_ = isTaken_ = false;
    if (weaponTransform) {
        weaponTransform->SetLocalScale(weaponStartScale_);
        weaponTransform->Object().SetName(IsOccupied() ? weaponId : "Weapon");
    }
    if (!weaponSprite_) return;
    // A fade still running would go on writing its colour over the one restored below.
    KillTweens(*weaponSprite_);
    weaponSprite_->SetColor(originalColor_);
    // An emptied altar keeps its old picture; RefreshRepairState switches the weapon object off
    // instead.
    if (IsOccupied()) weaponSprite_->SetSprite(ResolveWeaponSprite(weaponId));
}

void WeaponStand::RefreshRepairState() {
    // A broken altar for which no broken sprite is set keeps the mended look.
    if (altarSpriteRenderer)
        altarSpriteRenderer->SetSprite(IsBroken() && brokenAltarSprite ? brokenAltarSprite
                                                                       : repairedAltarSprite_);
    const bool isVisible = IsAvailable() && !presentationHidden_;
    if (weaponTransform) weaponTransform->Object().SetActive(isVisible);
    // The lock depends on the token alone, so it can show even while the weapon is hidden.
    if (lock) lock->SetActive(!HasUnlockedRequiredToken());
    const WeaponManager* weapons = WeaponManager::TryGetExisting();
    if (isVisible)
        ShowTaken(weapons && weapons->CurrentWeaponID() == weaponName);
    else if (fireEffect)
        fireEffect->StopEmitting();
}

// A weapon that is taken is a shadow; under one that waits, flames burn.
void WeaponStand::ShowTaken(bool isTaken) {
    // The flames are set before the early return below, so they are put right even when the weapon
    // was already taken or already waiting. The colour fades only on a real change.
    if (fireEffect && isTaken) fireEffect->StopEmitting();
    if (fireEffect && !isTaken && !fireEffect->IsEmitting()) fireEffect->Play();
    if (!weaponSprite_ || std::exchange(isTaken_, isTaken) == isTaken) return;
    KillTweens(*weaponSprite_);
    ColorTo(*weaponSprite_, isTaken ? shadowColor : originalColor_, shadowFadeDuration);
}

void WeaponStand::SetPresentationHidden(bool isHidden) {
    presentationHidden_ = isHidden;
    RefreshRepairState();
}

Tween WeaponStand::RevealUnlockedWeapon(float seconds) {
    // Shown first, because this switches the weapon object on again; the scale is then set to zero
    // before it grows.
    SetPresentationHidden(false);
    if (!weaponTransform) return {};
    KillTweens(*weaponTransform);
    weaponTransform->SetLocalScale({});
    if (fireEffect) fireEffect->Play();
    // Unscaled, so the weapon still appears while game time is slowed or stopped. The length is at
    // least 0.01 seconds, even for zero or a negative value.
    return ScaleTo(*weaponTransform, weaponStartScale_, std::max(seconds, 0.01f))
        .SetEase(Ease::OutBack)
        .SetUnscaled();
}

// ---- all altars

std::vector<WeaponStand*> WeaponStand::GetOrderedStands() {
    // Sorts a copy, so the shared list keeps its order. The id breaks ties between altars at the
    // same place, which keeps the assignment stable.
    std::vector<WeaponStand*> stands = allStands;
    std::ranges::sort(stands, {}, [](const WeaponStand* stand) {
        const Vector3 at = stand->Transform().Position();
        return std::tuple(at.x, at.y, stand->AltarId());
    });
    return stands;
}

std::vector<std::string> WeaponStand::GetForgeOrder() {
    const MainProgressData* main = SaveManager::ActiveMainProgress();
    return CopyOf(main ? main->WeaponForgeOrder() : nullptr);
}

void WeaponStand::SaveForgeOrder(std::vector<std::string> order) {
    SaveManager* saves = SaveManager::TryGetExisting();
    if (!saves) return;
    saves->MainProgress().SetWeaponForgeOrder(std::move(order));
    saves->SaveMainProgress({Field::WeaponForgeOrder});
}

// Puts the saved order first and all unlocked weapons after it, then keeps the first mention of
// each that is unlocked and no starter. With the saved order C, A and A, B, C unlocked, the
// candidates C, A, A, B, C give C, A, B.
std::vector<std::string> WeaponStand::ResolveOrderedForgedWeapons(const std::set<std::string>& unlocked) {
    IdList candidates = GetForgeOrder(), forged;
    candidates.insert(candidates.end(), unlocked.begin(), unlocked.end());
    for (const std::string& id : candidates)
        if (!Unlocks::IsStarterWeapon(id) && unlocked.contains(id) && !ListHolds(&forged, id))
            forged.push_back(id);
    return forged;
}

// Deals the forged weapons out from left to right. With C, A, B forged and three forge altars of
// which the first is broken, the altars show nothing, C and A, and B has no place. Mending the
// first one moves them all: C, A, B.
void WeaponStand::RefreshAllWeaponAssignments() {
    const std::set<std::string> unlocked = Unlocks::LoadUnlocked();
    const IdList forged = ResolveOrderedForgedWeapons(unlocked);
    auto next = forged.begin();
    for (WeaponStand* stand : GetOrderedStands()) {
        std::string weaponId;
        // A starter weapon shows only on its own altar and doesn't use up a place in the forged
        // list.
        if (!stand->IsForgeSlot() && unlocked.contains(stand->AltarId())) weaponId = stand->AltarId();
        if (stand->IsForgeSlot() && stand->IsRepaired() && next != forged.end()) weaponId = *next++;
        stand->AssignWeapon(weaponId);
        stand->RefreshRepairState();
    }
}

void WeaponStand::ApplySelectedWeapon(std::string_view weaponId) {
    // Refreshes first, as this may move weapons between altars. The loop then marks the given
    // weapon as taken, even if the weapon manager doesn't report it as current.
    RefreshAllWeaponAssignments();
    for (WeaponStand* stand : allStands)
        if (stand->IsAvailable() && !stand->presentationHidden_)
            stand->ShowTaken(stand->weaponName == weaponId);
}

// Goes by the last assignment, so it can be called without moving weapons or clearing flags. An
// empty id finds the first altar that shows nothing.
WeaponStand* WeaponStand::FindAssignedStandWithoutRefresh(std::string_view weaponId) {
    const auto found = std::ranges::find(allStands, weaponId, &WeaponStand::weaponName);
    return found == allStands.end() ? nullptr : *found;
}

WeaponStand* WeaponStand::FindByWeaponId(std::string_view weaponId) {
    RefreshAllWeaponAssignments();
    return FindAssignedStandWithoutRefresh(weaponId);
}

// An altar is free only when there are more mended forge altars than forged weapons, since the
// refresh fills them from the left without gaps.
bool WeaponStand::HasFreeForgeAltar() {
    RefreshAllWeaponAssignments();
    return std::ranges::any_of(allStands, [](const WeaponStand* stand) {
        return stand->IsForgeSlot() && stand->IsRepaired() && !stand->IsOccupied();
    });
}

WeaponStand* WeaponStand::RegisterForgedWeapon(const std::string& weaponId) {
    WeaponStand* stand = FindByWeaponId(weaponId);
    // Starters keep their own altar and need no place in the order. A weapon that is already shown
    // goes on even when no altar is free, since it needs no new place.
    if (Unlocks::IsStarterWeapon(weaponId) || (!stand && !HasFreeForgeAltar())) return stand;
    // Saves the whole resolved list, so weapons that the old order didn't name get a fixed place
    // too. The new one goes last: with A and C unlocked and no saved order, registering A stores
    // C, A.
    IdList order = ResolveOrderedForgedWeapons(Unlocks::LoadUnlocked());
    std::erase(order, weaponId);
    order.push_back(weaponId);
    SaveForgeOrder(std::move(order));
    return FindByWeaponId(weaponId);
}

Ref<Sprite> WeaponStand::ResolveWeaponSprite(const std::string& weaponId) {
    // The picture that the scene placed on the weapon's own altar wins. Otherwise the weapon's
    // record decides, with its UI sprite before the plain one, and without a record the result is
    // null.
    for (const WeaponStand* stand : allStands)
        if (stand->AltarId() == weaponId && stand->originalWeaponSprite_) return stand->originalWeaponSprite_;
    const Ref<WeaponDataSO> record = Load<WeaponDataSO>("SO/Weapons/" + weaponId);
    return !record ? nullptr : record->UISprite ? record->UISprite : record->Sprite;
}

// ---- the armory

void Armory::OnEnable() {
    arrivals_ = TransitionManager::OnAfterTransAfterFade.Subscribe(this, &Armory::OnAfterTransAfterFade);
}

Routine Armory::ApplyDefaultWeaponNextFrame() {
    co_await NextFrame();
    ApplyDefaultWeapon();
}

void Armory::OnAfterTransAfterFade(std::int32_t sceneIndex) {
    const TransitionManager* scenes = TransitionManager::TryGetExisting();
    // Without a transition manager the scene can't be compared, so any arrival counts as the camp.
    if (!scenes || sceneIndex == scenes->campIndex) ApplyDefaultWeapon();
}

std::string Armory::ResolveDefaultWeaponID() {
    return WeaponManager::ResolveSavedWeaponID(SaveManager::ActiveMainProgress());
}

void Armory::ApplyDefaultWeapon() {
    SaveManager* saves = SaveManager::TryGetExisting();
    // Both OnStart and the end of a transition lead here, and the first that succeeds wins. If the
    // progress can't be loaded the flag stays unset, so the other call can still try.
    if (initialWeaponApplied_ || (saves && !saves->LoadMainProgress())) return;
    const std::string weaponId = ResolveDefaultWeaponID();
    // Equipped before the altars are refreshed, because the refresh asks the weapon manager which
    // weapon is taken.
    if (WeaponManager* weapons = WeaponManager::TryGetExisting()) weapons->ChangeWeapon(weaponId);
    SaveSelectedWeapon(weaponId);
    WeaponStand::ApplySelectedWeapon(weaponId);
    initialWeaponApplied_ = true;
}

void Armory::OnTriggerEntered(const BodyContact& contact) {
    if (auto* cameras = CampVCController::TryGetExisting(); cameras && contact.otherTag == "Player")
        cameras->SwitchToNearWeaponStandVC();
}

void Armory::OnTriggerLeft(const BodyContact& contact) {
    if (auto* cameras = CampVCController::TryGetExisting(); cameras && contact.otherTag == "Player")
        cameras->SwitchToFollowPlayerVC();
}

}  // namespace game
