#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"
#include "field/grid/grid_unit_type.h"

namespace engine {
class Sprite;
class SpriteRenderer;
}  // namespace engine

namespace game {

class GridUnit;

// One cell of the board. It has at most one occupant, and carries the marks of special terrain.
class GridTile : public Component {
public:
    // The tile adopts this unit when it is created.
    Ref<GridUnit> gridUnitProperty;
    // Read it freely, but write it through SetGridUnit and ResetGridUnit: enemies must hear of new walls.
    Ref<GridUnit> gridUnit;
    // Optional. It repeats the tint above the units, which hide the tile itself.
    Ref<SpriteRenderer> placeMark;
    Ref<Sprite> canPlaceSprite, cannotPlaceSprite;

    void SetGridUnit(GridUnit* unit);
    void ResetGridUnit() { SetGridUnit(nullptr); }
    // None for an empty tile.
    GridUnitType OccupantType() const;
    // A tile is locked exactly while the cover of a chunk stands on it.
    bool IsUnlocked() const { return OccupantType() != GridUnitType::UnlockChunk; }

    SpriteRenderer* SR() const;
    // Shows whether what a drop would set down can stand here: the held unit, or what it combines into.
    void SetCanPlaceColor(bool canPlace);
    void ResetCanPlaceColor();

    bool IsCrystalConduit() const { return isCrystalConduit_; }
    void SetIsCrystalConduit(bool isConduit) { isCrystalConduit_ = isConduit; }
    bool IsSnowAmplifier() const { return isSnowAmplifier_; }
    void SetIsSnowAmplifier(bool isAmplifier) { isSnowAmplifier_ = isAmplifier; }
    // −1 when the tile belongs to no mirage.
    std::int32_t MiragePatternId() const { return miragePatternId_; }
    void SetMiragePatternId(std::int32_t id) { miragePatternId_ = id; }
    bool IsDesertMirage() const { return miragePatternId_ >= 0; }

    void OnCreate() override;

private:
    mutable Ref<SpriteRenderer> renderer_;
    bool isCrystalConduit_ = false;
    bool isSnowAmplifier_ = false;
    std::int32_t miragePatternId_ = -1;
};

}  // namespace game
