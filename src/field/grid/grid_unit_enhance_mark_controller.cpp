#include "field/grid/grid_unit_enhance_mark_controller.h"
#include <algorithm>
#include "catalog/black_board/game_black_board.h"
#include "combat/content/rules/link_effect_targets.h"
#include "combat/content/towers/tower_tag_configuration.h"
#include "engine/content/instantiate.h"
#include "engine/registry/register.h"
#include "engine/render/sprite_renderer.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit_manager.h"
#include "field/grid/grid_unit_place_holder.h"

// UNBUILT: the bodies of this file follow with the classes that they call.
#pragma GCC diagnostic ignored "-Wunused-parameter"

namespace game {

using MarkController = GridUnitEnhanceMarkController;
REGISTER_TYPE(GridUnitEnhanceMarkController)
    .Field("placeHolder", &MarkController::placeHolder)
    .Field("enhanceMarkTemplate", &MarkController::enhanceMarkTemplate)
    .Field("propEnhanceSprite", &MarkController::propEnhanceSprite)
    .Field("propEnhanceEmptySprite", &MarkController::propEnhanceEmptySprite)
    .Field("synergyEnhanceSprite", &MarkController::synergyEnhanceSprite)
    .Field("synergyEnhanceEmptySprite", &MarkController::synergyEnhanceEmptySprite)
    .Field("enhanceMarkZOffset", &MarkController::enhanceMarkZOffset)
    .Field("enhanceMarkSortingLayerName", &MarkController::enhanceMarkSortingLayerName)
    .Field("enhanceMarkSortingOrder", &MarkController::enhanceMarkSortingOrder)
    .Field("activeEnhanceMarkColor", &MarkController::activeEnhanceMarkColor)
    .Field("inactiveEnhanceMarkColor", &MarkController::inactiveEnhanceMarkColor)
    .Field("activeEnhanceMarkGlow", &MarkController::activeEnhanceMarkGlow)
    .Field("activePropGlowColor", &MarkController::activePropGlowColor)
    .Field("activeSynergyGlowColor", &MarkController::activeSynergyGlowColor);
void MarkController::SetHoveredUnit(GridUnit* unit) {}
void MarkController::ClearHoveredUnit(GridUnit* unit) {}
void MarkController::OnUpdate() {}
EnhanceMarkVisualKind MarkController::ResolveEnhanceMarkVisualKind(const GridUnit& unit) {
    return {};
}
std::span<const EItemTag> MarkController::ResolveTowerAffectedTags(const GridUnit& unit) {
    return {};
}
bool MarkController::TryCollectFootprint(const GridUnit& unit, bool isDragged) {
    return {};
}
void MarkController::CollectAdjacentPositions(const GridUnit& unit, bool isDragged) {}
bool MarkController::CheckEnhanceMarkActive(const GridUnit& sourceUnit, const GridUnit& targetUnit,
                                            EnhanceMarkVisualKind kind) {
    return {};
}
int MarkController::GetEnhanceActivePositionPriority(Vector2Int candidate,
                                                     std::span<const Vector2Int> unitPositions) {
    return {};
}
bool MarkController::IsLitPosition(Vector2Int position, const GridUnit& target) const {
    return {};
}
void MarkController::RefreshMarksByFootprint(const GridUnit& source, EnhanceMarkVisualKind kind) {}
Sprite* MarkController::SpriteFor(EnhanceMarkVisualKind kind, bool isLit) const {
    return {};
}
SpriteRenderer* MarkController::GetOrCreateEnhanceMarkRenderer(Vector2Int position) {
    return {};
}
void MarkController::ApplyEnhanceMarkRenderer(SpriteRenderer& mark, const GridTile& tile,
                                              EnhanceMarkVisualKind kind, bool isLit) {}
void MarkController::HideAllMarks() {}
void MarkController::HideUnusedMarks() {}

}  // namespace game
