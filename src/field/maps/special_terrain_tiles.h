#pragma once

#include "core/prelude.h"
#include "engine/base/color.h"
#include "engine/base/event.h"
#include "engine/base/ordered_map.h"
#include "engine/base/vector.h"
#include "engine/scene/component.h"

#include <span>
#include <string_view>
#include <vector>

namespace engine {
class Random;
class Sprite;
class SpriteRenderer;
}  // namespace engine

namespace game {

class GameplayMapTheme;
class GameplayMapThemeController;
class GridTile;
class GridUnit;
class RunCheckpointData;

struct CrystalConduitPlacement {
    // `count` different positions of `all`. The first is also one of `initial`, so that the player has a
    // special tile from the start. Throws when there are too few.
    static std::vector<Vector2Int> ChoosePositions(std::span<const Vector2Int> all,
                                                   std::span<const Vector2Int> initial, Random& random,
                                                   std::int32_t count);
};

// The tiles that one land makes special: it chooses them, writes their effect, marks them, and saves where
// they are. On any other land it marks nothing. Each kind is a class, and one of each sits beside the
// GameplayMapThemeController.
class SpecialTerrainTiles : public Component {
public:
    using Tiles = std::span<const Ref<GridTile>>;

    // All registered classes below this one.
    static void AddAllKindsTo(SceneObject& object);
    // Whose tile this is now; null for plain ground.
    static const SpecialTerrainTiles* TryFind(const GridTile& tile);

    // A special tile under a locked chunk is not shown.
    static bool IsRevealed(const GridTile* tile);
    static bool CanGenerateOn(const GridTile* tile);

    const std::vector<Vector2Int>& Positions() const { return positions; }
    std::vector<Vector2> CapturePositions() const;
    // Throws for a damaged list. An empty one chooses anew.
    void RestorePositions(std::span<const Vector2> saved);
    bool TryAddPosition(Vector2Int position);

    // The run's file has their places under this key, which is registered as a field of it.
    virtual std::string_view SaveKey() const = 0;
    virtual void Capture(RunCheckpointData& checkpoint) const;
    virtual void Restore(const RunCheckpointData& checkpoint);

    virtual std::string_view MapId() const = 0;
    virtual std::int32_t RequiredTileCount() const = 0;
    // With "_Name" and "_Desc" behind it, what the table "Grid" calls such a tile.
    virtual std::string_view TooltipKey() const = 0;

    void OnCreate() override;
    void OnLateUpdate() override { RefreshMarkers(); }
    void OnDestroy() override;

protected:
    // Tells the tile, for rules that ask it.
    virtual void SetEffect(GridTile&, bool /*value*/) const {}
    virtual void SetEffectAtIndex(GridTile& tile, bool value, std::size_t /*index*/) const {
        SetEffect(tile, value);
    }
    // Without one the marker shows the tile's own picture.
    virtual Sprite* MarkerSprite() const;
    virtual Sprite* GetMarkerSprite(const GridTile&) const { return MarkerSprite(); }
    virtual bool GetMarkerFlipX(const GridTile& tile) const;
    virtual Color MarkerColor() const { return Color::White(); }
    virtual float MarkerScale() const { return 1; }
    virtual bool IsValidSavedCount(std::int32_t count) const { return count == RequiredTileCount(); }
    virtual void OnTilesApplied() {}
    const GameplayMapTheme* CurrentTheme() const;
    std::span<const Vector2> SavedPositions(const RunCheckpointData& checkpoint) const;

    // The tiles that carry the effect now, in the order of the positions.
    std::vector<Ref<GridTile>> effectTiles;

private:
    bool HasEffect(const GridTile& tile) const;
    void OnGridReady();
    void OnMapChanged(const GameplayMapTheme* theme);
    void ApplyTiles();
    void CreateMarker(GridTile& tile);
    void RefreshMarkers();

    Ref<GameplayMapThemeController> themes;
    std::vector<Vector2Int> positions, initialOpenPositions;
    OrderedMap<Ref<GridTile>, Ref<SpriteRenderer>> markers;
    SubscriptionBag subscriptions_;
    bool active = false;
};

// The crystal caves: a tower or gene on such a tile relays links like a connector.
class CrystalConduitTiles : public SpecialTerrainTiles {
public:
    static bool IsRelayHost(const GridUnit* unit);
    static bool IsRelayHost(const GridUnit* unit, Tiles tiles);

    std::string_view MapId() const override { return "Crystal"; }
    std::int32_t RequiredTileCount() const override { return 4; }
    std::string_view SaveKey() const override { return "CrystalConduitPositions"; }
    std::string_view TooltipKey() const override { return "Grid_CrystalConduit"; }

protected:
    void SetEffect(GridTile& tile, bool value) const override;
};

// The snow fields: a gene on such a tile works twice.
class SnowAmplifierTiles : public SpecialTerrainTiles {
public:
    // Connectors, and genes whose effect can't be had twice, are not.
    static bool IsEligible(std::string_view contentId);
    // 2 for an eligible gene on an amplifier, else 1.
    static std::int32_t GetMultiplier(const SceneObject* source);
    static std::int32_t ResolveMultiplier(std::string_view contentId, const GridUnit* unit, Tiles tiles);

    std::string_view MapId() const override { return "Snow"; }
    std::int32_t RequiredTileCount() const override { return 6; }
    std::string_view SaveKey() const override { return "SnowAmplifierPositions"; }
    std::string_view TooltipKey() const override { return "Grid_SnowAmplifier"; }

    void OnCreate() override;

protected:
    void SetEffect(GridTile& tile, bool value) const override;
};

}  // namespace game
