#include "field/obstacles/unlock_chunk_unit.h"

#include "engine/registry/register.h"
#include "engine/render/sprite_renderer.h"
#include "engine/ui/pointer/press_times.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit.h"
#include "field/grid/input/mouse_input_manager.h"
#include "field/maps/gameplay_map_theme_controller.h"
#include "field/obstacles/unlock_chunk_manager.h"
#include "presentation/audio/audio_manager.h"
#include "presentation/effects/particle_manager.h"
#include "ui/widgets/motion/hover_target_arrow.h"

namespace game {

REGISTER_TYPE(UnlockChunkUnit)
    .Base<ClickableUnit>()
    .Field("tipCanSelect", &UnlockChunkUnit::tipCanSelect)
    .Field("tipIsSelected", &UnlockChunkUnit::tipIsSelected);

void UnlockChunkUnit::OnCreate() {
    ClickableUnit::OnCreate();
    chunkManager = Object().TryGetAbove<UnlockChunkManager>();
    if (chunkManager) chunkManager->RegisterChunk(this);
    UpdateTipState();
}

void UnlockChunkUnit::OnEnable() {
    if (auto* themes = GameplayMapThemeController::TryGetExisting()) themes->RefreshChunkVisuals(this);
    ClickManager::OnEnterClickableUnit.Add(this, [this](ClickableUnit* unit) {
        if (IsChosen(unit)) SetHovered(true);
    });
    ClickManager::OnExitClickableUnit.Add(this, [this](ClickableUnit* unit) {
        if (unit == this) SetHovered(false);
    });
    ClickManager::OnPressClickableUnit.Add(this, [this](ClickableUnit* unit) {
        // Whoever presses sooner hasn't seen the offer: he goes on clicking where a card's button lay.
        if (IsChosen(unit) && Clock().UnscaledTime() >= offeredAt_ + kSecondsToRead) Open(true, true);
    });
}

void UnlockChunkUnit::OnDisable() {
    isHovered = false;
    if (hoverArrow) hoverArrow->Hide();
    ClickManager::OnEnterClickableUnit.RemoveAll(this);
    ClickManager::OnExitClickableUnit.RemoveAll(this);
    ClickManager::OnPressClickableUnit.RemoveAll(this);
}

void UnlockChunkUnit::OnDestroy() {
    if (chunkManager) chunkManager->UnregisterChunk(this);
    ClickableUnit::OnDestroy();
}

bool UnlockChunkUnit::IsChosen(const ClickableUnit* unit) const {
    const MouseInputManager* input = MouseInputManager::TryGetExisting();
    return unit == this && isInteractable && input && input->IgnoreLevelStateInputEnabled();
}

void UnlockChunkUnit::OnOverlayMouseOver() {
    if (isHovered || !IsChosen(this)) return;
    Exit();
    Enter();
}

void UnlockChunkUnit::SetInteractable(bool interactable) {
    if (interactable && !isInteractable) offeredAt_ = Clock().UnscaledTime();
    isInteractable = interactable;
    if (!interactable) isHovered = false;
    UpdateTipState();
}

void UnlockChunkUnit::SetHovered(bool hovered) {
    if (!isInteractable) return;
    isHovered = hovered;
    UpdateTipState();
}

SpriteRenderer* UnlockChunkUnit::CanSelectRenderer() const {
    return tipCanSelect ? tipCanSelect->TryGet<SpriteRenderer>() : nullptr;
}

SpriteRenderer* UnlockChunkUnit::SelectedRenderer() const {
    return tipIsSelected ? tipIsSelected->TryGet<SpriteRenderer>() : nullptr;
}

void UnlockChunkUnit::UpdateTipState() {
    if (tipCanSelect) tipCanSelect->SetActive(isInteractable && !isHovered);
    if (tipIsSelected) tipIsSelected->SetActive(isInteractable && isHovered);
    if (IsActiveAndEnabled() && isInteractable && isHovered) {
        if (!hoverArrow) hoverArrow = HoverTargetArrow::Create(&Object());
        if (hoverArrow) hoverArrow->ShowAbove(SelectedRenderer() ? SelectedRenderer() : CanSelectRenderer());
    } else if (hoverArrow) {
        hoverArrow->Hide();
    }
}

void UnlockChunkUnit::Open(bool playFeedback, bool countTowardsPhase) {
    if (isOpened_) return;
    SetInteractable(false);
    ClearGridTileReferences();
    if (countTowardsPhase) OnChunkOpened.Raise(this);
    if (playFeedback) {
        const Vector3 at = Transform().Position();
        if (auto* particles = ParticleManager::TryGetExisting())
            particles->PlayOneShot("OnChunkOpen", at.XY());
        Audio::AudioManager::Instance().PlayOneShotSFX(GetOpenAudioKey());
    }
    World().Destroy(Object());
}

void UnlockChunkUnit::ClearGridTileReferences() {
    const GridMapManager* board = GridMapManager::TryGetExisting();
    if (const GridCellsGroup* cells = _gridUnit ? _gridUnit->CellsGroup() : nullptr; board && cells)
        for (const Vector2Int cell : cells->GetAllValidGridPos()) {
            GridTile* tile = board->GetTileByWorldPos(cells->GridPosToWorldPos(cell));
            if (tile && tile->gridUnit == _gridUnit) tile->ResetGridUnit();
            if (tile && tile->gridUnitProperty == _gridUnit) tile->gridUnitProperty = nullptr;
        }
    isOpened_ = true;
    if (chunkManager) chunkManager->RefreshCenterConnectedOpenPositions();
}

AudioKey UnlockChunkUnit::GetOpenAudioKey() {
    const GameplayMapThemeController* themes = GameplayMapThemeController::TryGetExisting();
    const std::string map = themes ? themes->CurrentMapId() : "";
    if (map == "Snow") return AudioKey::_SFX_Level_Grid_Open_Snow;
    if (map == "Crystal") return AudioKey::_SFX_Level_Grid_Open_Crystal;
    if (map == "Desert") return AudioKey::_SFX_Level_Grid_Open_Desert;
    return AudioKey::_SFX_Level_Grid_Open;
}

}  // namespace game
