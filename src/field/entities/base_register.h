#pragma once

#include "core/prelude.h"
#include "core/vocabulary/level_state.h"
#include "engine/base/vector.h"
#include "engine/scene/component.h"

#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace game {

class GridTile;
class GridUnit;
class TowerBase;

// Sits on the dragon and makes it known to the run when the level starts. With the small dragon's skin it
// first puts the small dragon in its own place.
class BaseRegister final : public Component {
public:
    static constexpr std::string_view StandardTowerId = "T_1000";
    static constexpr std::string_view MiniTowerId = "T_MiniDragon";
    // The saved dragon's id while a run is being restored: it counts instead of the chosen skin.
    static std::optional<std::string> RestoringTowerId;

    void OnStart() override;

    static bool IsDragonTowerId(std::string_view id);
    static bool IsFreeMovementSkin(std::string_view skinId);
    bool CanMoveFreely() const;
    static bool CanMoveInPhase(LevelState state, bool freelyMovable);
    static Vector3 MiniPosition(Vector3 center) { return {center.x - 0.5f, center.y + 0.5f, center.z}; }
    // Throws unless this dragon can wear this skin.
    static void ValidateSkin(const std::string& towerId, const std::string& skinId);

    // For a dragon that a save has placed, before it starts.
    void PrepareRestoredBase(const std::string& skinId);
    void Register(TowerBase* tower);
    // Frees the tiles of the one, and gives the other the tile under it. False when that tile isn't free.
    static bool TryTransferMiniGridOccupancy(GridUnit* previous, GridUnit* replacement,
                                             std::span<const Ref<GridTile>> tiles);
    // The small dragon has taken over, and this one is about to be destroyed.
    bool IsReplaced() const { return isReplaced_; }
    void SetIsReplaced(bool isReplaced) { isReplaced_ = isReplaced; }

private:
    void ReplaceByMiniDragon(TowerBase& tower);

    bool restoredBase_ = false;
    bool isReplaced_ = false;
};

}  // namespace game
