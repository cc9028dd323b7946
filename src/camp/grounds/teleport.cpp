#include "camp/grounds/teleport.h"

#include "catalog/black_board/game_black_board.h"
#include "engine/animation/animator.h"
#include "engine/bodies/collider.h"
#include "engine/tween/tween.h"
#include "field/entities/player_controller.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "presentation/audio/audio_manager.h"
#include "run/difficulty/difficulty_profile.h"
#include "run/loop/transition_manager.h"
#include "run/setup/teleport_panel.h"
#include "save/save_manager.h"
#include "tutorials/guide_system_toggle_resolver.h"

namespace game {
namespace {

constexpr std::string_view kDeparture = "PlayerTeleport";
// The middle of the beam that comes down on the princess.
constexpr Vector3 kBeamOffset{0, 10.85f, 0};

bool IsPlayer(const BodyContact& contact) {
    return contact.otherName.find("Player") != std::string_view::npos;
}

void StoreChoice(const TeleportPanel::TeleportSelectionResult& result) {
    GameBlackBoard* board = GameBlackBoard::TryGetExisting();
    if (!board) return;
    board->SetDifficultySelectionState(&result.DifficultySelectionState);
    board->SetGameMode(result.GameMode);
    if (result.GameMode != EGameMode::Pure) board->ClearPureModeSelectedItemIds();
}

}  // namespace

REGISTER_TYPE(Teleport).Field("delay", &Teleport::delay);
REGISTER_TYPE(TeleportHint).Base<InteractionSpot>().Operation("OnInteract", &TeleportHint::OnInteract);

void Teleport::OnTriggerEntered(const BodyContact& contact) {
    if (IsPlayer(contact)) playerCollider_ = contact.other;
}

void Teleport::OnTriggerLeft(const BodyContact& contact) {
    if (IsPlayer(contact)) playerCollider_ = nullptr;
}

void Teleport::StartTeleport() {
    if (GameplayInputGate::IsLocked() || !playerCollider_ || IsBusy()) return;
    const Ref<PlayerController> player = playerCollider_->Object().TryGetAbove<PlayerController>();
    if (!player || !player->IsActiveAndEnabled()) return;
    GuideSystemToggleResolver::ApplySavedCompletion();
    if (GameBlackBoard* board = GameBlackBoard::TryGetExisting(); board && board->GuideSystemEnabled) {
        board->SetGameplayMapId("Forest");
        return BeginTeleport(player.Get());
    }

    const auto confirmed = [self = Ref(this), player](const TeleportPanel::TeleportSelectionResult& result) {
        if (!self) return;
        self->isSelectingDifficulty_ = false;
        StoreChoice(result);
        self->BeginTeleport(player.Get());
    };
    const auto cancelled = [self = Ref(this)] {
        if (self) self->isSelectingDifficulty_ = false;
    };
    const auto profile = DifficultyProfile::LoadRuntimeProfile();
    isSelectingDifficulty_ = profile && TeleportPanel::ShowPanel(profile, confirmed, cancelled);
}

void Teleport::BeginTeleport(PlayerController* player) {
    const Ref<TransitionManager> scenes = TransitionManager::TryGetExisting();
    if (!IsActiveAndEnabled() || isTeleporting_ || !player || !player->IsActiveAndEnabled() || !scenes)
        return;
    isTeleporting_ = true;
    SaveManager::BackupMainSaveBeforeRun();
    Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Level_Camp_Tele);
    player->SetMovementEnabled(false);

    float showSeconds = delay;
    if (Animator* beam = Object().Parent() ? Object().Parent()->TryGetBelow<Animator>() : nullptr) {
        beam->Transform().SetPosition(player->Transform().Position() + kBeamOffset);
        if (beam->Controller()) beam->Play(kDeparture);
        if (const float length = beam->ClipLength(kDeparture); length > 0) showSeconds = length;
    }
    // The beam is narrower than she is with a hammer.
    for (int part = 0; part < player->Object().ChildCount(); ++part)
        ScaleTo(player->Object().Child(part).Transform(), {0, 1, 1}, showSeconds / 2).SetEase(Ease::InQuad);
    DelayedCall(*this, "HidePlayer", showSeconds / 2, [princess = Ref(player)] {
        if (princess) princess->Object().SetActive(false);
    });
    DelayedCall(*this, "Depart", delay, [scenes] {
        if (scenes) scenes->TransByIndex(scenes->gameplayIndex);
    });
}

bool TeleportHint::CanInteract() {
    const Teleport* teleport = Object().TryGetAbove<Teleport>();
    return teleport && !teleport->IsBusy();
}

void TeleportHint::Interact() {
    if (Teleport* teleport = Object().TryGetAbove<Teleport>()) teleport->StartTeleport();
}

}  // namespace game
