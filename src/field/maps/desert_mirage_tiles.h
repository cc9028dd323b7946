#pragma once

#include "field/maps/special_terrain_tiles.h"

namespace game {

class ProjectorPhantomController;
class TowerBase;

// The desert: its special tiles come in pairs of one pattern. In combat an empty one shows a phantom of the
// gun on its partner, and the phantom fires too.
class DesertMirageTiles : public SpecialTerrainTiles {
public:
    static constexpr std::int32_t TileCount = 6, PatternCount = 3;

    std::string_view MapId() const override { return "Desert"; }
    std::int32_t RequiredTileCount() const override { return TileCount; }
    std::string_view SaveKey() const override { return "DesertMiragePositions"; }
    void Capture(RunCheckpointData& checkpoint) const override;
    void Restore(const RunCheckpointData& checkpoint) override;
    std::string_view TooltipKey() const override { return "Grid_DesertMirage"; }

    std::int32_t PatternAt(std::size_t index) const;
    std::vector<std::int32_t> CapturePatterns() const;
    // Throws for damaged lists. Without patterns the tiles are paired in their order.
    void RestoreState(std::span<const Vector2> savedPositions, std::span<const std::int32_t> savedPatterns);
    static void ValidatePatterns(std::size_t positionCount, std::span<const std::int32_t> savedPatterns);
    bool TryAddMirageTile(Vector2Int position, std::int32_t patternId);

    bool IsCombatActive() const;
    bool IsProjectionValid(const GridTile* tile, TowerBase* source) const;
    static bool CanReceiveProjection(const GridTile* tile);
    static bool IsEligibleSource(TowerBase* tower);
    static void CollectSources(std::int32_t pattern, Tiles tiles, std::vector<TowerBase*>& result);
    void RemoveProjection(GridTile* tile);
    void ClearProjections();

    void OnLateUpdate() override;
    void OnDisable() override { ClearProjections(); }

protected:
    void SetEffect(GridTile& tile, bool value) const override;
    void SetEffectAtIndex(GridTile& tile, bool value, std::size_t index) const override;
    Sprite* GetMarkerSprite(const GridTile& tile) const override;
    bool GetMarkerFlipX(const GridTile&) const override { return false; }
    bool IsValidSavedCount(std::int32_t count) const override { return count >= TileCount; }
    void OnTilesApplied() override { ClearProjections(); }

private:
    struct Projection {
        Ref<TowerBase> Source;
        Ref<ProjectorPhantomController> Visual;
    };

    void Project(GridTile& tile, TowerBase& source);

    // By the index of the position; it may be shorter than they are.
    std::vector<std::int32_t> patterns;
    OrderedMap<Ref<GridTile>, Projection> projections;
};

}  // namespace game
