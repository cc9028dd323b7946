/*
 * Plays two camp scenes as coroutines: a blacksmith forging an unlocked weapon, and a restorer
 * mending a weapon stand. Each checks its conditions, locks the gameplay input and then alternates
 * between moves behind a lowered curtain and what the player watches. WithCleanup undoes the
 * changes after a normal end or an exception, and OnDisable does so when the routine is stopped.
 * Clean-up may come twice, so what must be undone is taken out of its field as it is undone. A
 * repair is paid before its scene starts and can be refunded until it has been shown.
 */
#include "camp/altars/camp_weapon_unlock_presentation.h"

#include "camp/altars/weapon_stand.h"
#include "camp/altars/weapon_token_panel.h"
#include "camp/grounds/camp_vc_controller.h"
#include "camp/grounds/ship_effects.h"
#include "camp/npcs/camp_npc_controller.h"
#include "engine/base/random.h"
#include "engine/content/instantiate.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/render/particle_system.h"
#include "engine/render/sprite_renderer.h"
#include "field/entities/player_controller.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "meta/unlocks/collection_unlock_panel.h"
#include "presentation/audio/audio_manager.h"
#include "run/loop/transition_manager.h"
#include "tutorials/dialogue/dialogue_manager.h"
#include "ui/widgets/prompt/interact_btn_manager.h"

namespace game {

REGISTER_TYPE(CampBlacksmithForgePresentation)
    .Field("hammer", &CampBlacksmithForgePresentation::hammer)
    .Field("anvil", &CampBlacksmithForgePresentation::anvil)
    .Field("playerDialogueAnchor", &CampBlacksmithForgePresentation::playerDialogueAnchor)
    .Field("defaultHitCount", &CampBlacksmithForgePresentation::defaultHitCount)
    .Field("sparkCount", &CampBlacksmithForgePresentation::sparkCount)
    .Field("windupDuration", &CampBlacksmithForgePresentation::windupDuration)
    .Field("strikeDuration", &CampBlacksmithForgePresentation::strikeDuration)
    .Field("reboundDuration", &CampBlacksmithForgePresentation::reboundDuration)
    .Field("intervalBetweenHits", &CampBlacksmithForgePresentation::intervalBetweenHits)
    .Field("sparkSpreadAngle", &CampBlacksmithForgePresentation::sparkSpreadAngle)
    .Field("sparkDirectionAngle", &CampBlacksmithForgePresentation::sparkDirectionAngle)
    .Field("sparkSpeedRange", &CampBlacksmithForgePresentation::sparkSpeedRange)
    .Field("sparkSpawnRadius", &CampBlacksmithForgePresentation::sparkSpawnRadius);
// OnCreate looks for these three itself when the content leaves them empty. Without
// playerDialogueAnchor the player is placed at a fixed distance from the blacksmith.
MAY_STAY_EMPTY(CampBlacksmithForgePresentation, "anvil", "hammer", "playerDialogueAnchor");
REGISTER_TYPE(CampWeaponUnlockPresentation)
    .Field("panelCloseDelay", &CampWeaponUnlockPresentation::panelCloseDelay)
    .Field("cameraBlendDuration", &CampWeaponUnlockPresentation::cameraBlendDuration)
    .Field("weaponRevealDuration", &CampWeaponUnlockPresentation::weaponRevealDuration)
    .Field("weaponHoldDuration", &CampWeaponUnlockPresentation::weaponHoldDuration)
    .Field("forgeHitCount", &CampWeaponUnlockPresentation::forgeHitCount);
REGISTER_TYPE(CampAltarRepairPresentation)
    .Field("restorerPlayerOffset", &CampAltarRepairPresentation::restorerPlayerOffset)
    .Field("repairedAltarHoldDuration", &CampAltarRepairPresentation::repairedAltarHoldDuration);

namespace {

DialogueLine LineOver(SceneObject* speaker, std::string_view key, std::string_view fallback) {
    return DialogueLine::Over(speaker, CampNpcFunctionUnlockDefinition::TryLocalize(key, fallback));
}

// Both scenes need the fades and the player, so neither begins during a change of scene or while
// one of the two is absent.
bool IsStageFree() {
    const TransitionManager* scenes = TransitionManager::TryGetExisting();
    return scenes && !scenes->IsTransition() && PlayerController::MainPlayer();
}

// Covers a scene that ends or throws, but not one that is stopped from outside, since a stopped
// coroutine reaches neither call; OnDisable takes care of that. Both parameters are taken by
// value, so that they live in the coroutine's frame across the wait.
Routine WithCleanup(Routine scene, std::function<void()> cleanUp) {
    try {
        co_await std::move(scene);
    } catch (...) {
        cleanUp();
        // Passed on, so that cleaning up doesn't swallow the error.
        throw;
    }
    // Outside the try block, so that an exception from cleanUp itself can't make it run a second
    // time.
    cleanUp();
}

}  // namespace

// A plain function that returns the fade's routine, so the flag is set before the fade begins. A
// scene broken off in the middle of it still has its curtain raised by RaiseIfLowered.
Routine CampCurtain::Lower() {
    isLowered_ = true;
    return TransitionManager::Instance()->PlayScreenFadeToBlack();
}

Routine CampCurtain::Raise() {
    isLowered_ = false;
    return TransitionManager::Instance()->PlayScreenFadeFromBlack();
}

// A change of scene has fades of its own.
void CampCurtain::RaiseIfLowered() {
    TransitionManager* scenes = TransitionManager::TryGetExisting();
    // The exchange stands first, so the flag is cleared whatever the other conditions say, and a
    // second call does nothing. The fade runs as a routine of the TransitionManager because the
    // caller may just be getting disabled.
    if (std::exchange(isLowered_, false) && scenes && scenes->IsActiveAndEnabled() && !scenes->IsTransition())
        scenes->StartRoutine(scenes->PlayScreenFadeFromBlack());
}

// ---- the forge

void CampBlacksmithForgePresentation::OnCreate() {
    if (!hammer) hammer = Object().FindPath("BodyHolder/Visual/Tool");
    if (!anvil) anvil = Object().FindChild("Blacksmith_Tools2");
    if (!playerDialogueAnchor) playerDialogueAnchor = Object().FindChild("WeaponUnlockPlayerAnchor");
    if (!hammer) return;
    // The idle pose is noted before the first swing. The angles of all swings count from it, and
    // ResetPresentation returns to it.
    hammerIdlePosition_ = hammer->Transform().LocalPosition();
    hammerIdleAngle_ = hammer->Transform().LocalAngle();
}

// The sequence is killed first, or it could move the hammer again after it was put back. This runs
// before each forging as well as in the clean-up, so sparks and hammer may be missing.
void CampBlacksmithForgePresentation::ResetPresentation() {
    forgeSequence_.Kill();
    if (sparkParticle_) sparkParticle_->StopAndClear();
    if (!hammer) return;
    hammer->Transform().SetLocalPosition(hammerIdlePosition_);
    hammer->Transform().SetLocalAngle(hammerIdleAngle_);
}

// Borrows the look of the sparks from a ShipSpark in the world and makes a copy that emits only on
// demand. If no model is found, the forge works without sparks, and the next forging looks again.
void CampBlacksmithForgePresentation::EnsureSparkParticle() {
    if (sparkParticle_) return;
    const std::vector<ShipSpark*> showers = World().FindAll<ShipSpark>();
    // The member function serves as the condition: a ShipSpark whose particle system is null is
    // passed over.
    const auto model = std::ranges::find_if(showers, &ShipSpark::SparkParticle);
    if (model == showers.end()) return;
    SceneObject& copy = Instantiate((*model)->SparkParticle()->Object(), Object());
    copy.SetName("ForgeSpark");
    // The copy brings the model's ShipSpark along. It goes at once, so that it neither acts on the
    // copy nor offers it as a model later.
    if (auto* timer = copy.TryGet<ShipSpark>()) World().DestroyNow(*timer);
    copy.Transform().SetLocalPosition({});
    copy.Transform().SetLocalRotation({});
    copy.Transform().SetLocalScale(Vector3::One());
    sparkParticle_ = copy.Get<ParticleSystem>();
    // Unscaled time matches the hammer's sequence, and simulating in the world fits the world
    // positions that PlaySpark hands to Emit.
    sparkParticle_->usesUnscaledTime = sparkParticle_->simulatesInWorld = true;
    // With no rate and no bursts, particles come from Emit alone.
    sparkParticle_->rate = 0;
    sparkParticle_->bursts.clear();
    sparkParticle_->StopAndClear();
}

// The point lies 85% of the way from the centre of the anvil's picture to its top: with the centre
// at y 1 and a height of 2, at y 1.85. The anvil must not be null, so PlayForge asks IsReady
// first.
Vector3 CampBlacksmithForgePresentation::GetImpactWorldPosition() const {
    const auto* picture = anvil->TryGetBelow<SpriteRenderer>(true);
    if (!picture) return anvil->Transform().Position() + Vector3{0, 0.35f, 0};
    return picture->Bounds().center + Vector3{0, 0.85f * picture->Bounds().Size().y / 2, 0};
}

Routine CampBlacksmithForgePresentation::PlayForge(std::int32_t hitCount) {
    if (!IsReady()) co_return;
    ResetPresentation();
    EnsureSparkParticle();
    // Adds a move and a turn that run together. The degrees count from the idle angle, not from
    // the current one, so going from 58 to -48 turns the hammer by 106 degrees.
    const auto swing = [this](Sequence& steps, Vector3 place, float degrees, float seconds, Ease ease) {
        steps.Append(LocalMoveTo(hammer->Transform(), place, seconds).SetEase(ease))
            .Join(LocalTurnTo(hammer->Transform(), hammerIdleAngle_ + degrees, seconds).SetEase(ease));
    };
    const Vector3 impact = GetImpactWorldPosition(), raised = hammerIdlePosition_ + Vector3{-0.18f, 0.38f, 0};
    // The hammer moves within its parent's space, so the world point must be converted. The raised
    // place needs no conversion, as it is derived from the local idle position.
    const Vector3 struck = hammer->Parent()->Transform().PointToLocal(impact + Vector3{-0.12f, 0.2f, 0});
    // A count below 1 means the default, which itself counts as at least 1: 0 with a default of -2
    // gives one blow.
    const std::int32_t hits = hitCount >= 1 ? hitCount : std::max(1, defaultHitCount);
    Sequence work;
    for (std::int32_t hit = 0; hit < hits; ++hit) {
        // Pauses lie only between blows, so 3 blows have 2 of them.
        if (hit > 0) work.AppendInterval(std::max(intervalBetweenHits, 0.0f));
        swing(work, raised, 58, windupDuration, Ease::OutQuad);
        swing(work, struck, -48, strikeDuration, Ease::InQuad);
        // The sparks are called after the strike has been appended, so they fly when the hammer
        // lands and not when the sequence is built.
        work.AppendCall([this, impact] { PlaySpark(impact); });
        swing(work, raised, 38, reboundDuration, Ease::OutQuad);
    }
    swing(work, hammerIdlePosition_, 0, reboundDuration, Ease::OutQuad);
    // Stored before the wait, so that ResetPresentation can kill it when the scene is broken off
    // halfway.
    forgeSequence_ = work.SetUnscaled().LinkTo(Object());
    co_await forgeSequence_;
}

void CampBlacksmithForgePresentation::PlaySpark(Vector3 position) const {
    if (!sparkParticle_) return;
    // What is left of the blow before is cleared first, so showers don't pile up when blows follow
    // quickly.
    sparkParticle_->StopAndClear();
    sparkParticle_->Play(false);
    Random& random = Random::Shared();
    // One particle at a time, because each gets a place, direction and speed of its own. A
    // sparkCount of 0 or less still gives one.
    for (std::int32_t spark = 0; spark < std::max(1, sparkCount); ++spark) {
        const Vector2 offset = random.InsideUnitCircle() * sparkSpawnRadius;
        // The spread lies evenly on both sides of the main direction: with 60 degrees, a spark
        // strays by at most 30.
        const Quaternion direction =
            Quaternion::FromZ(sparkDirectionAngle + (random.Unit() - 0.5f) * sparkSpreadAngle);
        const float speed = std::lerp(sparkSpeedRange.x, sparkSpeedRange.y, random.Unit());
        sparkParticle_->Emit(1, {.position = position + Vector3{offset.x, offset.y, 0},
                                 .velocity = direction * Vector3{speed, 0, 0}});
    }
}

// ---- a new weapon

bool CampWeaponUnlockPresentation::TryPlay(const std::string& weaponId, CollectionUnlockPanel* sourcePanel) {
    // The presentation sits on the same object as the CampVCController. Where either is absent,
    // nothing plays and the caller gets false.
    const auto* cameras = CampVCController::TryGetExisting();
    auto* presentation = cameras ? cameras->TryGet<CampWeaponUnlockPresentation>() : nullptr;
    return presentation && presentation->TryBegin(weaponId, sourcePanel);
}

bool CampWeaponUnlockPresentation::TryBegin(const std::string& weaponId, CollectionUnlockPanel* sourcePanel) {
    // All conditions are checked before the stand is hidden and the input locked, so a refusal
    // leaves both as they were.
    if (IsPlaying() || weaponId.empty() || !sourcePanel || !IsStageFree() ||
        !CampVCController::TryGetExisting())
        return false;
    WeaponStand* stand = WeaponStand::FindByWeaponId(weaponId);
    CampNpcController* blacksmith = CampNpcController::Find(InRunEventCatalog::BlacksmithNpcId);
    if (!stand || !blacksmith) return false;
    auto* forge = blacksmith->Object().TryGetBelow<CampBlacksmithForgePresentation>(true);
    // Added to the prefab root because OnCreate searches for the tool and the anvil from the
    // component's own object.
    if (!forge && blacksmith->PrefabRoot())
        forge = &blacksmith->PrefabRoot()->Object().Add<CampBlacksmithForgePresentation>();
    if (!forge || !forge->IsReady()) return false;

    // Set before the routine starts, since the clean-up and OnDisable read these fields to learn
    // what must be undone.
    pendingStand_ = stand;
    pendingForge_ = forge;
    stand->SetPresentationHidden(true);
    // The lock is held under this object and must be released under the same one, which both
    // CleanupPresentation and OnDisable do.
    GameplayInputGate::LockAll(this);
    presentationCoroutine_ = StartRoutine(
        WithCleanup(PlayPresentation(sourcePanel, blacksmith), [this] { CleanupPresentation(); }));
    return true;
}

DialogueData CampWeaponUnlockPresentation::CreateDialogue(SceneObject* blacksmithAnchor,
                                                          SceneObject* player) {
    return {DialoguePlayMode::Interrupt,
            {LineOver(blacksmithAnchor, "WeaponUnlock_BlackSmith", "我会帮你好好打造这件武器的！"),
             LineOver(player, "WeaponUnlock_Player", "那就拜托你了。")}};
}

// The panel, the blacksmith, the stand and the forge may vanish during the waits. They are held as
// Refs and checked again before use; a missing one skips its step, and the scene goes on.
Routine CampWeaponUnlockPresentation::PlayPresentation(Ref<CollectionUnlockPanel> sourcePanel,
                                                       Ref<CampNpcController> blacksmith) {
    // One frame passes before the first look at the panel, which gives the unlock feedback time to
    // begin. The wait also ends when the panel closes or is destroyed.
    do co_await NextFrame();
    while (sourcePanel && sourcePanel->IsOpen() && sourcePanel->IsUnlockFeedbackPlaying());
    // The panel closes and the player is moved while the screen is black, so that neither jump is
    // seen.
    co_await curtain_.Lower();
    if (sourcePanel) sourcePanel->CloseForPresentation();
    co_await RealDelay(panelCloseDelay);
    if (blacksmith) MovePlayerToDialoguePosition(*blacksmith);
    CampVCController::Instance()->EndTemporaryFocus();
    co_await curtain_.Raise();

    if (DialogueManager::TryGetExisting() && blacksmith && PlayerController::MainPlayer())
        co_await DialogueManager::HearOut(DialogueManager::Instance()->Play(
            CreateDialogue(&blacksmith->DialogueAnchor(), &PlayerController::MainPlayer()->Object())));
    if (pendingForge_) co_await pendingForge_->PlayForge(forgeHitCount);
    // Lowered a second time to hide the player's way back.
    co_await curtain_.Lower();
    RestorePlayerPosition();
    co_await curtain_.Raise();

    // If the camera doesn't take the new focus, there is no blend to wait for, and the weapon is
    // revealed at once.
    if (pendingStand_ &&
        CampVCController::Instance()->BeginTemporaryFocus(&pendingStand_->PresentationFocusTarget()))
        co_await RealDelay(cameraBlendDuration);
    if (pendingStand_) co_await pendingStand_->RevealUnlockedWeapon(weaponRevealDuration);
    co_await RealDelay(weaponHoldDuration);
    CampVCController::Instance()->EndTemporaryFocus();
    // The input stays locked during the camera's way back, because the clean-up begins only after
    // this wait.
    co_await RealDelay(cameraBlendDuration);
}

void CampWeaponUnlockPresentation::MovePlayerToDialoguePosition(const CampNpcController& blacksmith) {
    PlayerController* princess = PlayerController::MainPlayer();
    if (!princess) return;
    // He may still face the place from which she spoke to him, with his back to the anvil.
    if (CampNpcPrefabRoot* body = blacksmith.PrefabRoot()) body->PlayDefaultFacingTurn();
    const Vector2 smith = blacksmith.Transform().Position().XY();
    // Without an anchor she stands to the lower left of the blacksmith: for a smith at (10, 5)
    // that is (8.75, 3.45).
    const Vector2 place = pendingForge_ && pendingForge_->playerDialogueAnchor
                              ? pendingForge_->playerDialogueAnchor->Transform().Position().XY()
                              : smith + Vector2{-1.25f, -1.55f};
    // Noted before the teleport. That it holds a value also tells RestorePlayerPosition that there
    // is a way back.
    playerOriginalPosition_ = princess->Transform().Position().XY();
    princess->StopMovement();
    princess->TeleportTo(place);
    playerSprite_ = princess->Object().TryGetBelow<SpriteRenderer>(true);
    if (!playerSprite_) return;
    playerOriginalFlipX_ = playerSprite_->FlipX();
    // Mirrored only when the smith stands to her left, so that she faces him during the dialogue.
    playerSprite_->SetFlipX(smith.x < place.x);
}

void CampWeaponUnlockPresentation::RestorePlayerPosition() {
    PlayerController* princess = PlayerController::MainPlayer();
    // Emptied even if the player is gone. After a complete scene the clean-up calls this again,
    // and she must not be moved a second time.
    const std::optional<Vector2> place = std::exchange(playerOriginalPosition_, std::nullopt);
    if (!place || !princess) return;
    princess->StopMovement();
    princess->TeleportTo(*place);
    if (playerSprite_) playerSprite_->SetFlipX(playerOriginalFlipX_);
}

// Runs after a normal end, after an error and from OnDisable. The player is put back before the
// curtain rises, and the input is released last.
void CampWeaponUnlockPresentation::CleanupPresentation() {
    if (const auto forge = std::exchange(pendingForge_, {})) forge->ResetPresentation();
    if (const auto stand = std::exchange(pendingStand_, {})) stand->SetPresentationHidden(false);
    RestorePlayerPosition();
    if (auto* cameras = CampVCController::TryGetExisting()) cameras->EndTemporaryFocus();
    curtain_.RaiseIfLowered();
    GameplayInputGate::UnlockAll(this);
}

void CampWeaponUnlockPresentation::OnDisable() {
    // The routine may have been stopped with its object already.
    presentationCoroutine_.Stop();
    if (pendingStand_ || pendingForge_) CleanupPresentation();
    // Stands outside the condition, so that the lock also goes when both Refs are empty.
    GameplayInputGate::UnlockAll(this);
}

// ---- a broken altar

bool CampAltarRepairPresentation::TryPlay(WeaponStand* stand) {
    if (IsPlaying() || !stand || !stand->CanRepair() || !IsStageFree()) return false;
    CampNpcController* restorer = CampNpcController::Find(InRunEventCatalog::AltarRestorerNpcId);
    // Paying is the last condition. By then the stand, the stage and the restorer are known to be
    // ready, so a refusal for one of those reasons costs the player nothing.
    if (!restorer || !CampAltarRepairState::TryPayRepair(stand->AltarId(), stand->RepairCost())) return false;
    // Already paid for, the stand keeps waiting until ShowRepairAsSaved lifts this mark behind the
    // curtain.
    stand->SetAwaitsRestorer(true);
    activeStand_ = stand;
    // Id and cost are kept here, so that a refund matches the payment even if the stand is gone by
    // then. A filled id means that the payment can still be taken back.
    paidAltarId_ = stand->AltarId();
    paidCost_ = stand->RepairCost();
    WeaponTokenTrigger::HideCurrent();
    if (auto* prompt = InteractBtnManager::TryGetExisting()) prompt->SetSuppressed(this, true);
    GameplayInputGate::LockAll(this);
    presentationCoroutine_ =
        StartRoutine(WithCleanup(PlayPresentation(restorer), [this] { CleanupPresentation(); }));
    return true;
}

DialogueData CampAltarRepairPresentation::CreateDialogue(SceneObject* restorerAnchor) {
    return {DialoguePlayMode::Interrupt,
            {LineOver(restorerAnchor, "AltarRepair_AltarRestorer", "交给我吧。")}};
}

// The curtain falls twice: first to bring the restorer to the player, then to show the repair and
// send him back.
Routine CampAltarRepairPresentation::PlayPresentation(Ref<CampNpcController> restorer) {
    co_await curtain_.Lower();
    if (restorer && activeStand_) MoveRestorerBesidePlayer(*restorer, *activeStand_);
    co_await curtain_.Raise();
    if (DialogueManager::TryGetExisting() && restorer)
        co_await DialogueManager::HearOut(
            DialogueManager::Instance()->Play(CreateDialogue(&restorer->DialogueAnchor())));
    co_await curtain_.Lower();
    // From here on the payment is final: the id is emptied, so a scene broken off later gives no
    // refund.
    ShowRepairAsSaved();
    RestoreRestorerPosition();
    Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Interact_ItemUnlocker_UnlockItem);
    co_await curtain_.Raise();
    co_await RealDelay(repairedAltarHoldDuration);
}

// The stand's mark is lifted before Changed is raised, so that listeners already find it no longer
// waiting.
void CampAltarRepairPresentation::ShowRepairAsSaved() {
    paidAltarId_.clear();
    if (const auto stand = std::exchange(activeStand_, {})) stand->SetAwaitsRestorer(false);
    CampAltarRepairState::Changed.Raise();
}

void CampAltarRepairPresentation::MoveRestorerBesidePlayer(const CampNpcController& restorer,
                                                           const WeaponStand& stand) {
    if (!PlayerController::MainPlayer()) return;
    const Vector3 princess = PlayerController::MainPlayer()->Transform().Position();
    // He appears on the side where the stand is. With the stand at x 2, the player at x 5 and an
    // offset of 1.5, he stands at x 3.5.
    const float side = stand.Transform().Position().x < princess.x ? -1 : 1;
    const CampNpcPrefabRoot* root = restorer.PrefabRoot();
    SceneObject &body = root ? root->CharacterRoot() : restorer.Object(), &anchor = restorer.DialogueAnchor();
    // One shift serves both body and dialogue anchor, which keeps the distance between them.
    const Vector3 shift = princess + Vector3{side * restorerPlayerOffset.x, restorerPlayerOffset.y, 0} -
                          body.Transform().Position();
    restorerOriginalPositions_ = {{&body, body.Transform().Position()}};
    // An anchor below the body moves along with it. Moving it as well would shift it twice.
    if (&anchor != &body && !anchor.IsBelow(body))
        restorerOriginalPositions_.emplace_back(&anchor, anchor.Transform().Position());
    for (const auto& [part, position] : restorerOriginalPositions_)
        part->Transform().SetPosition(position + shift);
    restorerSprite_ = root ? root->BodyRenderer() : body.TryGetBelow<SpriteRenderer>(true);
    if (!restorerSprite_) return;
    restorerOriginalFlipX_ = restorerSprite_->FlipX();
    // The body's position is read after the move, so he turns to the player from his new place.
    restorerSprite_->SetFlipX(princess.x < body.Transform().Position().x);
}

void CampAltarRepairPresentation::RestoreRestorerPosition() {
    // The list is taken out of its field, so a second call moves nothing. A part may have been
    // destroyed since and is then passed over.
    for (const auto& [part, position] : std::exchange(restorerOriginalPositions_, {}))
        if (part) part->Transform().SetPosition(position);
    if (const auto sprite = std::exchange(restorerSprite_, {})) sprite->SetFlipX(restorerOriginalFlipX_);
}

void CampAltarRepairPresentation::CleanupPresentation() {
    RestoreRestorerPosition();
    curtain_.RaiseIfLowered();
    if (auto* prompt = InteractBtnManager::TryGetExisting()) prompt->SetSuppressed(this, false);
    GameplayInputGate::UnlockAll(this);
    // Empty when no payment is open, either because the repair has been shown or because no scene
    // was begun.
    if (paidAltarId_.empty()) return;
    // When the save refuses to take it back, the player keeps the repair.
    CampAltarRepairState::TryRefundRepair(paidAltarId_, paidCost_);
    // Needed whether or not the refund succeeded: the stand stops waiting, and Changed lets
    // listeners read the saved state again.
    ShowRepairAsSaved();
}

// Needs no condition, since the fields that tell what to undo are empty when no scene is under
// way.
void CampAltarRepairPresentation::OnDisable() {
    presentationCoroutine_.Stop();
    CleanupPresentation();
}

}  // namespace game
