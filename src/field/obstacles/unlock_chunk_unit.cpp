#include "field/obstacles/unlock_chunk_unit.h"
#include "engine/registry/register.h"
#include "engine/render/sprite_renderer.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit.h"
#include "field/grid/input/mouse_input_manager.h"
#include "field/obstacles/unlock_chunk_manager.h"
#include "presentation/audio/audio_manager.h"
#include "ui/widgets/motion/hover_target_arrow.h"

// UNBUILT: the bodies of this file follow with the classes that they call.
#pragma GCC diagnostic ignored "-Wunused-parameter"

namespace game {

REGISTER_TYPE(UnlockChunkUnit)
    .Base<ClickableUnit>()
    .Field("tipCanSelect", &UnlockChunkUnit::tipCanSelect)
    .Field("tipIsSelected", &UnlockChunkUnit::tipIsSelected);
void UnlockChunkUnit::OnCreate() {}
void UnlockChunkUnit::OnEnable() {}
void UnlockChunkUnit::OnDisable() {}
void UnlockChunkUnit::OnDestroy() {}
bool UnlockChunkUnit::IsChosen(const ClickableUnit* unit) const {
    return {};
}
void UnlockChunkUnit::SetInteractable(bool interactable) {}
void UnlockChunkUnit::SetHovered(bool hovered) {}
SpriteRenderer* UnlockChunkUnit::CanSelectRenderer() const {
    return {};
}
SpriteRenderer* UnlockChunkUnit::SelectedRenderer() const {
    return {};
}
void UnlockChunkUnit::UpdateTipState() {}
void UnlockChunkUnit::Open(bool playFeedback, bool countTowardsPhase) {}
void UnlockChunkUnit::ClearGridTileReferences() {}
AudioKey UnlockChunkUnit::GetOpenAudioKey() {
    return {};
}

}  // namespace game
