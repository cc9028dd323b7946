#pragma once

#include "core/vocabulary/item_tag.h"
#include "engine/base/color.h"
#include "engine/base/vector.h"
#include "engine/render/property_set.h"
#include "engine/scene/component.h"

#include <span>
#include <string>
#include <unordered_map>
#include <vector>

namespace engine {
class Sprite;
class SpriteRenderer;
}  // namespace engine

namespace game {

class GridTile;
class GridUnit;
class GridUnitPlaceHolder;

// Genes and items show Prop marks; towers that boost neighbours by their tags show Synergy marks.
enum class EnhanceMarkVisualKind : std::int32_t { None, Prop, Synergy };
// Which sides of a unit its effect leaves by. The local ones turn with the unit.
enum class EnhanceMarkDirectionRule : std::int32_t { AllAdjacent, LocalVertical, LocalDown };

// Lays a small star on each tile that the dragged or hovered unit's link effect reaches. On every neighbour
// that would gain from it one star is lit.
class GridUnitEnhanceMarkController : public Component {
public:
    Ref<GridUnitPlaceHolder> placeHolder;
    // It must carry a sprite renderer.
    Ref<SceneObject> enhanceMarkTemplate;
    Ref<Sprite> propEnhanceSprite, propEnhanceEmptySprite;
    Ref<Sprite> synergyEnhanceSprite, synergyEnhanceEmptySprite;
    float enhanceMarkZOffset = 0.01f;
    std::string enhanceMarkSortingLayerName = "Unit";
    std::int32_t enhanceMarkSortingOrder = 999;
    Color activeEnhanceMarkColor{1.15f, 1.15f, 1.15f, 1}, inactiveEnhanceMarkColor;
    float activeEnhanceMarkGlow = 8;
    Color activePropGlowColor{2.4f, 1.9f, 0.35f, 1}, activeSynergyGlowColor{0.35f, 1.6f, 2.6f, 1};

    // Not shown while the hand holds a unit, but remembered: when a drop on it is refused, the pointer is
    // there already and won't come again.
    void SetHoveredUnit(GridUnit* unit);
    void ClearHoveredUnit(GridUnit* unit);

    // The lowest rank is lit: from the top left corner down, and on round the box of the unit's cells.
    static int GetEnhanceActivePositionPriority(Vector2Int candidate,
                                                std::span<const Vector2Int> unitPositions);

    void OnUpdate() override;

private:
    EnhanceMarkVisualKind ResolveEnhanceMarkVisualKind(const GridUnit& unit);
    std::span<const EItemTag> ResolveTowerAffectedTags(const GridUnit& unit);
    bool TryCollectFootprint(const GridUnit& unit, bool isDragged);
    // Clockwise quarter turns, with those that the hand has given it.
    int TurnsOf(const GridUnit& unit, bool isDragged) const;
    bool HasChargeAbove(const GridUnit& unit, bool isDragged) const;
    void CollectAdjacentPositions(const GridUnit& unit, bool isDragged);
    bool CheckEnhanceMarkActive(const GridUnit& source, const GridUnit& target, EnhanceMarkVisualKind kind);
    bool IsLitPosition(Vector2Int position, const GridUnit& target);
    void RefreshMarksByFootprint(const GridUnit& source, EnhanceMarkVisualKind kind);
    SpriteRenderer* GetOrCreateEnhanceMarkRenderer(Vector2Int position);
    void ApplyEnhanceMarkRenderer(SpriteRenderer& mark, const GridTile& tile, EnhanceMarkVisualKind kind,
                                  bool isLit);
    Sprite* SpriteFor(EnhanceMarkVisualKind kind, bool isLit) const;
    void HideAllMarks();
    void HideUnusedMarks();

    Ref<GridUnit> hoveredUnit;
    // Marks are made once for each position, and then only shown and hidden.
    std::unordered_map<Vector2Int, Ref<SpriteRenderer>> enhanceMarks;
    std::unordered_map<std::string, std::vector<EItemTag>> cachedTowerAffectedTags;
    std::vector<Vector2Int> footprintBuffer, targetPositions, adjacentPositions, visiblePositions;
    PropertySet enhanceMarkPropertyBlock;
};

}  // namespace game
