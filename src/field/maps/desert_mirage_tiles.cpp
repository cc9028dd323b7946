#include "field/maps/desert_mirage_tiles.h"

#include "economy/combinable_unit.h"
#include "engine/base/random.h"
#include "engine/base/scratch_list.h"
#include "engine/registry/register.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_tile.h"
#include "field/grid/grid_unit.h"
#include "field/maps/gameplay_map_theme_controller.h"
#include "mechanics/towers/guard_tower_rules.h"
#include "player/projector_phantom_controller.h"
#include "run/loop/level_manager.h"
#include "save/run_checkpoint_data.h"
#include "save/save_manager.h"

#include <algorithm>

namespace game {

REGISTER_TYPE(DesertMirageTiles).Base<SpecialTerrainTiles>();

namespace {

constexpr float kUntilCombatEnds = -1;

bool IsPattern(std::int32_t id) {
    return id >= 0 && id < DesertMirageTiles::PatternCount;
}

}  // namespace

// A pattern is only ever given by its index.
void DesertMirageTiles::SetEffect(GridTile& tile, bool) const {
    tile.SetMiragePatternId(-1);
}

void DesertMirageTiles::SetEffectAtIndex(GridTile& tile, bool value, std::size_t index) const {
    tile.SetMiragePatternId(value ? PatternAt(index) : -1);
}

Sprite* DesertMirageTiles::GetMarkerSprite(const GridTile& tile) const {
    const GameplayMapTheme* theme = CurrentTheme();
    const auto pattern = static_cast<std::size_t>(tile.MiragePatternId());
    return theme && pattern < theme->mirageTileSprites.size() ? theme->mirageTileSprites[pattern].Get()
                                                              : nullptr;
}

std::int32_t DesertMirageTiles::PatternAt(std::size_t index) const {
    return index < patterns.size() ? patterns[index] : static_cast<std::int32_t>(index / 2) % PatternCount;
}

std::vector<std::int32_t> DesertMirageTiles::CapturePatterns() const {
    std::vector<std::int32_t> saved;
    for (std::size_t i = 0; i < Positions().size(); ++i) saved.push_back(PatternAt(i));
    return saved;
}

void DesertMirageTiles::Capture(RunCheckpointData& checkpoint) const {
    SpecialTerrainTiles::Capture(checkpoint);
    checkpoint.SetDesertMiragePatterns(CapturePatterns());
}

void DesertMirageTiles::Restore(const RunCheckpointData& checkpoint) {
    const std::vector<std::int32_t>* saved = checkpoint.DesertMiragePatterns();
    RestoreState(SavedPositions(checkpoint), saved ? std::span(*saved) : std::span<const std::int32_t>());
}

void DesertMirageTiles::ValidatePatterns(std::size_t positionCount,
                                         std::span<const std::int32_t> savedPatterns) {
    if (savedPatterns.empty()) return;
    if (std::ssize(savedPatterns) < TileCount || positionCount != savedPatterns.size())
        ThrowInvalidOperation("海市蜃楼检查点的图案与地块数量不匹配。");
    if (!std::ranges::all_of(savedPatterns, IsPattern)) ThrowInvalidOperation("海市蜃楼检查点图案无效。");
    for (std::int32_t pattern = 0; pattern < PatternCount; ++pattern)
        if (std::ranges::count(savedPatterns, pattern) < 2)
            ThrowInvalidOperation("海市蜃楼的每种图案至少需要两块地形。");
}

void DesertMirageTiles::RestoreState(std::span<const Vector2> savedPositions,
                                     std::span<const std::int32_t> savedPatterns) {
    ValidatePatterns(savedPositions.size(), savedPatterns);
    patterns.assign(savedPatterns.begin(), savedPatterns.end());
    RestorePositions(savedPositions);
}

bool DesertMirageTiles::TryAddMirageTile(Vector2Int position, std::int32_t patternId) {
    if (!IsPattern(patternId) || std::ssize(Positions()) < TileCount) return false;
    patterns = CapturePatterns();
    patterns.push_back(patternId);
    if (TryAddPosition(position)) return true;
    patterns.pop_back();
    return false;
}

bool DesertMirageTiles::IsCombatActive() const {
    return IsActiveAndEnabled() && !effectTiles.empty() &&
           LevelManager::CurrentState() == LevelState::Combat && !SaveManager::IsRunBeingRestored();
}

bool DesertMirageTiles::CanReceiveProjection(const GridTile* tile) {
    return tile && tile->IsDesertMirage() && !tile->gridUnit;
}

bool DesertMirageTiles::IsEligibleSource(TowerBase* tower) {
    if (!tower || !GuardTowerRules::IsLinkableWeaponTower(tower)) return false;
    const auto* owned = tower->TryGet<CombinableUnit>();
    return tower->StandPoint() == UnitStandPoint::Gun && tower->attackSolver && tower->gridUnit && owned &&
           owned->isPlaced && owned->isPlayerTaken;
}

void DesertMirageTiles::CollectSources(std::int32_t pattern, Tiles tiles, std::vector<TowerBase*>& result) {
    result.clear();
    for (const Ref<GridTile>& tile : tiles) {
        if (!tile || tile->MiragePatternId() != pattern || !tile->gridUnit) continue;
        auto* tower = tile->gridUnit->TryGet<TowerBase>();
        if (IsEligibleSource(tower) && std::ranges::count(result, tower) == 0) result.push_back(tower);
    }
}

bool DesertMirageTiles::IsProjectionValid(const GridTile* tile, TowerBase* source) const {
    if (!IsCombatActive() || !CanReceiveProjection(tile)) return false;
    const ScratchList<TowerBase*> sources;
    CollectSources(tile->MiragePatternId(), effectTiles, *sources);
    return std::ranges::count(*sources, source) > 0;
}

void DesertMirageTiles::OnLateUpdate() {
    SpecialTerrainTiles::OnLateUpdate();
    if (!IsCombatActive()) return ClearProjections();
    const ScratchList<TowerBase*> sources;
    for (const Ref<GridTile>& tile : effectTiles) {
        if (const Projection* projection = projections.Find(tile)) {
            if (projection->Visual && IsProjectionValid(tile.Get(), projection->Source.Get())) continue;
            RemoveProjection(tile.Get());
        }
        if (!CanReceiveProjection(tile.Get())) continue;
        CollectSources(tile->MiragePatternId(), effectTiles, *sources);
        if (!sources->empty()) Project(*tile, *Random::Shared().Pick(*sources));
    }
}

void DesertMirageTiles::Project(GridTile& tile, TowerBase& source) {
    SceneObject& object = Object().AddChild("DesertMiragePhantom");
    object.Transform().SetPosition(tile.Transform().Position());
    auto& phantom = object.Add<ProjectorPhantomController>();
    phantom.Initialize(&source, kUntilCombatEnds, [self = Ref(this), place = Ref(tile), tower = Ref(source)] {
        return self && self->IsProjectionValid(place.Get(), tower.Get());
    });
    projections.InsertOrAssign(Ref(tile), Projection{source, phantom});
}

void DesertMirageTiles::RemoveProjection(GridTile* tile) {
    const Projection* projection = projections.Find(Ref(tile));
    if (projection && projection->Visual) projection->Visual->BeginFadeOut();
    projections.Remove(Ref(tile));
}

void DesertMirageTiles::ClearProjections() {
    for (const auto& [tile, projection] : projections)
        if (projection.Visual) projection.Visual->BeginFadeOut();
    projections.clear();
}

}  // namespace game
