/*
 * Picks the special tiles of a land, flags them on the board, draws markers over them and carries
 * their places through a checkpoint. A changed map, a board that gets ready and a restored list
 * all meet in OnMapChanged, which works out whether this land is active, fills `positions` if it
 * is still empty and calls ApplyTiles. `positions` is the lasting choice; `effectTiles` and the
 * tiles' flags are rebuilt from it. The rules for relays and doubled genes read those flags and
 * the units on the tiles, so they need ApplyTiles to have run.
 */
#include "field/maps/special_terrain_tiles.h"

#include "combat/content/rules/link_effect_targets.h"
#include "engine/base/ordered_set.h"
#include "engine/base/random.h"
#include "engine/base/text.h"
#include "engine/registry/register.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/process_hooks.h"
#include "field/entities/gene_base.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit.h"
#include "field/maps/gameplay_map_theme_controller.h"
#include "save/run_checkpoint_data.h"

#include <algorithm>

namespace game {

REGISTER_TYPE(SpecialTerrainTiles);
REGISTER_TYPE(CrystalConduitTiles).Base<SpecialTerrainTiles>();
REGISTER_TYPE(SnowAmplifierTiles).Base<SpecialTerrainTiles>();

namespace {

// Genes that keep the multiplier 1 even on an amplifier tile. IsEligible compares whole ids with
// case, so an id that is renamed elsewhere but not here would count double.
constexpr std::string_view uniqueEffects[] = {
    "P_CrownofGuns",     "P_BottledPoison",   "P_Harden",      "P_MortgageContract", "P_SafeKey",
    "P_EternalTentacle", "P_NeonTail",        "P_BloodElixir", "P_IronbloodCage",    "P_GravityAnchor",
    "P_SpaceEngine",     "P_SanguineMist",    "P_BlightCrown", "P_MidasClip",        "P_LuckyKey",
    "P_AstralAnchor",    "P_WindborneBarrel", "P_ShadowBell",  "P_DominionCrown",    "P_ManaFruit"};

Ref<SnowAmplifierTiles> snowInstance;
// A static would outlive the world it points into, so it is emptied at Reset.
REGISTER_HOOK(ProcessStage::Reset, "SnowAmplifierTiles", [] { snowInstance = nullptr; });

// The board can exist before its tile map does; until both are there, callers treat it as no board
// at all.
const GridMapManager* TryGetReadyBoard() {
    const GridMapManager* board = GridMapManager::TryGetExisting();
    return board && board->gridTilesMap ? board : nullptr;
}

std::vector<Vector2Int> PositionsWhere(const GridMapManager& board, bool (*holds)(const GridTile*)) {
    std::vector<Vector2Int> found;
    for (int i = 0; i < std::ssize(board.gridTiles); ++i)
        if (holds(board.GetTileByGridPos(board.IndexToGridPos(i)))) found.push_back(board.IndexToGridPos(i));
    return found;
}

// One special tile that holds the unit is enough. The tile's flag is asked as well as the list, so
// a tile whose effect was cleared no longer matches even if `tiles` still has it.
bool StandsOn(const GridUnit* unit, SpecialTerrainTiles::Tiles tiles, bool (GridTile::*isSpecial)() const) {
    return unit && std::ranges::any_of(tiles, [&](const Ref<GridTile>& tile) {
               return tile && (*tile.*isSpecial)() && tile->gridUnit == unit;
           });
}

}  // namespace

std::vector<Vector2Int> CrystalConduitPlacement::ChoosePositions(std::span<const Vector2Int> all,
                                                                 std::span<const Vector2Int> initial,
                                                                 Random& random, std::int32_t count) {
    // The sets only drop repeats; the vectors keep the input order, so that one seed gives the
    // same picks for the same lists. `open` takes only those initial positions that are also
    // candidates.
    OrderedSet<Vector2Int> seen, seenOpen;
    std::vector<Vector2Int> candidates, open;
    for (const Vector2Int position : all)
        if (seen.Add(position)) candidates.push_back(position);
    for (const Vector2Int position : initial)
        if (seen.Contains(position) && seenOpen.Add(position)) open.push_back(position);
    if (count <= 0 || std::ssize(candidates) < count || open.empty())
        ThrowInvalidOperation(
            Format("特殊地块需要至少 {0} 块候选地形，且初始区域至少有一块已开启地形。", count));

    std::vector<Vector2Int> chosen{random.Pick(open)};
    // The last choice leaves the candidates before the next pick, so none comes twice. With count
    // 4 and exactly 4 candidates, the later picks see 3, 2 and 1 left; the check above keeps the
    // list from running empty.
    while (std::ssize(chosen) < count) {
        std::erase(candidates, chosen.back());
        chosen.push_back(random.Pick(candidates));
    }
    return chosen;
}

void SpecialTerrainTiles::AddAllKindsTo(SceneObject& object) {
    std::vector<const TypeInfo*> kinds = TypeInfo::All();
    std::erase_if(
        kinds, [](const TypeInfo* type) { return type->IsAbstract() || !type->IsA<SpecialTerrainTiles>(); });
    // The order in which classes register depends on the build.
    std::ranges::sort(kinds, {}, &TypeInfo::Name);
    for (const TypeInfo* kind : kinds) object.AddComponent(*kind->Component());
}

const SpecialTerrainTiles* SpecialTerrainTiles::TryFind(const GridTile& tile) {
    const auto* themes = GameplayMapThemeController::TryGetExisting();
    if (themes)
        for (const auto* tiles : themes->Object().GetAll<SpecialTerrainTiles>())
            if (tiles->HasEffect(tile)) return tiles;
    return nullptr;
}

bool SpecialTerrainTiles::HasEffect(const GridTile& tile) const {
    return std::ranges::any_of(effectTiles, [&](const Ref<GridTile>& it) { return it == &tile; });
}

bool SpecialTerrainTiles::IsRevealed(const GridTile* tile) {
    return tile && tile->IsUnlocked();
}

bool SpecialTerrainTiles::CanGenerateOn(const GridTile* tile) {
    return tile && tile->OccupantType() != GridUnitType::Basement;
}

void SpecialTerrainTiles::OnCreate() {
    themes = Get<GameplayMapThemeController>();
    subscriptions_ += themes->MapChanged.Subscribe(this, &SpecialTerrainTiles::OnMapChanged);
    subscriptions_ += GridMapManager::OnGridMapInitialized.Subscribe(this, &SpecialTerrainTiles::OnGridReady);
    // The board or the map may have been ready before the subscriptions, and then no event would
    // come for it.
    OnGridReady();
}

void SpecialTerrainTiles::OnDestroy() {
    subscriptions_.Clear();
    effectTiles.clear();
    for (const auto& [tile, marker] : markers) {
        if (tile) SetEffect(*tile, false);
        if (marker) World().Destroy(marker->Object());
    }
}

const GameplayMapTheme* SpecialTerrainTiles::CurrentTheme() const {
    return themes ? themes->CurrentTheme() : nullptr;
}

void SpecialTerrainTiles::OnGridReady() {
    OnMapChanged(CurrentTheme());
}

void SpecialTerrainTiles::OnMapChanged(const GameplayMapTheme* theme) {
    // This is set even without a board, and OnGridReady comes back here once there is one.
    active = theme && EqualsIgnoringCase(theme->mapId, MapId());
    const GridMapManager* board = TryGetReadyBoard();
    if (!board) return;
    // Taken once and kept, so tiles unlocked later don't count as open from the start.
    if (initialOpenPositions.empty()) initialOpenPositions = PositionsWhere(*board, IsRevealed);
    // Positions already chosen or restored are kept when the land comes back; only an empty list
    // is filled.
    if (active && positions.empty()) {
        Random random(Random::Shared().Next());
        positions = CrystalConduitPlacement::ChoosePositions(
            PositionsWhere(*board, CanGenerateOn), initialOpenPositions, random, RequiredTileCount());
    }
    ApplyTiles();
}

void SpecialTerrainTiles::ApplyTiles() {
    const GridMapManager& board = *TryGetReadyBoard();
    // The flag is cleared on the whole board before new ones are set, so a tile that left
    // `positions`, or a land that is no longer active, keeps no effect.
    for (const Ref<GridTile>& tile : board.gridTiles)
        if (tile) SetEffect(*tile, false);
    effectTiles.clear();
    for (std::size_t i = 0; active && i < positions.size(); ++i) {
        GridTile* tile = board.GetTileByGridPos(positions[i]);
        if (!tile) continue;
        // `i` counts positions, not entries of `effectTiles`: a position without a tile is
        // skipped, so the two can differ.
        SetEffectAtIndex(*tile, true, i);
        effectTiles.emplace_back(tile);
        if (tile->SR() && !markers.Contains(Ref(tile))) CreateMarker(*tile);
    }
    RefreshMarkers();
    OnTilesApplied();
}

void SpecialTerrainTiles::CreateMarker(GridTile& tile) {
    const SpriteRenderer& ground = *tile.SR();
    SceneObject& object = ground.Object().AddChild(std::string(MapId()) + "SpecialTileMarker");
    object.SetLayer(tile.Object().Layer());
    SpriteRenderer& marker = object.Add<SpriteRenderer>();
    marker.CopyLookFrom(ground);
    marker.SetSortingOrder(ground.SortingOrder() + 1);
    markers.InsertOrAssign(Ref(tile), Ref(marker));
}

// Runs on every late update as well, so markers follow the ground's colour and visibility as these
// change. Multiplying by the ground's colour makes a faded tile fade its marker too.
void SpecialTerrainTiles::RefreshMarkers() {
    for (const auto& [tile, marker] : markers) {
        if (!tile || !marker) continue;
        const SpriteRenderer& ground = *tile->SR();
        // The ground is hidden while the board drops into place.
        marker->SetEnabled(active && HasEffect(*tile) && IsRevealed(tile.Get()) && ground.IsEnabled());
        Sprite* sprite = GetMarkerSprite(*tile);
        marker->SetSprite(sprite ? sprite : ground.Sprite());
        marker->SetColor(MarkerColor() * ground.Color());
        marker->SetFlipX(GetMarkerFlipX(*tile));
        marker->Transform().SetLocalScale(Vector3::One() * MarkerScale());
    }
}

Sprite* SpecialTerrainTiles::MarkerSprite() const {
    return CurrentTheme() ? CurrentTheme()->specialTileSprite.Get() : nullptr;
}

bool SpecialTerrainTiles::GetMarkerFlipX(const GridTile& tile) const {
    return tile.SR() && tile.SR()->FlipX();
}

bool SpecialTerrainTiles::TryAddPosition(Vector2Int position) {
    const GridMapManager* board = TryGetReadyBoard();
    if (!active || !board || !CanGenerateOn(board->GetTileByGridPos(position))) return false;
    if (std::ranges::count(positions, position) > 0) return false;
    positions.push_back(position);
    ApplyTiles();
    return true;
}

void SpecialTerrainTiles::Capture(RunCheckpointData& checkpoint) const {
    checkpoint.Apply(SaveKey(), SaveValue(CapturePositions()));
}

void SpecialTerrainTiles::Restore(const RunCheckpointData& checkpoint) {
    RestorePositions(SavedPositions(checkpoint));
}

// A missing key or a value of another type gives an empty span, which makes RestorePositions
// choose anew. The span points into the checkpoint's own list, so it is valid only while that list
// stays as it is.
std::span<const Vector2> SpecialTerrainTiles::SavedPositions(const RunCheckpointData& checkpoint) const {
    const SaveValue* saved = checkpoint.TryGetValue(SaveKey());
    const auto* places = saved ? saved->TryGet<std::vector<Vector2>>() : nullptr;
    return places ? std::span(*places) : std::span<const Vector2>();
}

std::vector<Vector2> SpecialTerrainTiles::CapturePositions() const {
    std::vector<Vector2> saved;
    for (const Vector2Int position : positions) saved.push_back(position.ToFloat());
    return saved;
}

// Everything is checked before `positions` is replaced, so a throw leaves the old choice in place.
// An entry must be a whole position on a ready board: (2.4, 3) rounds to (2, 3), differs from it
// and is refused. A list that isn't empty must also pass IsValidSavedCount, by default exactly
// RequiredTileCount.
void SpecialTerrainTiles::RestorePositions(std::span<const Vector2> saved) {
    std::vector<Vector2Int> restored;
    const GridMapManager* board = TryGetReadyBoard();
    for (const Vector2 entry : saved) {
        const Vector2Int position{RoundToInt(entry.x), RoundToInt(entry.y)};
        if (!Approximately(position.ToFloat(), entry) || !board || !board->GetTileByGridPos(position) ||
            std::ranges::count(restored, position) > 0)
            ThrowInvalidOperation("特殊地块的检查点坐标无效或重复。");
        restored.push_back(position);
    }
    if (!saved.empty() && !IsValidSavedCount(static_cast<std::int32_t>(saved.size())))
        ThrowInvalidOperation(Format("{0} 特殊地块检查点数量无效：{1}。", MapId(), saved.size()));
    positions = std::move(restored);
    OnMapChanged(CurrentTheme());
}

void CrystalConduitTiles::SetEffect(GridTile& tile, bool value) const {
    tile.SetIsCrystalConduit(value);
}

bool CrystalConduitTiles::IsRelayHost(const GridUnit* unit) {
    const GridMapManager* board = GridMapManager::TryGetExisting();
    return board && IsRelayHost(unit, board->gridTiles);
}

bool CrystalConduitTiles::IsRelayHost(const GridUnit* unit, Tiles tiles) {
    return unit && unit->UnitType() != GridUnitType::Basement && unit->TryGet<FieldItem>() &&
           StandsOn(unit, tiles, &GridTile::IsCrystalConduit);
}

void SnowAmplifierTiles::OnCreate() {
    snowInstance = this;
    SpecialTerrainTiles::OnCreate();
}

void SnowAmplifierTiles::SetEffect(GridTile& tile, bool value) const {
    tile.SetIsSnowAmplifier(value);
}

bool SnowAmplifierTiles::IsEligible(std::string_view contentId) {
    return contentId.starts_with("P_") && !LinkEffectTargetRules::IsConnectorGene(contentId) &&
           std::ranges::count(uniqueEffects, contentId) == 0;
}

// Gives 1 for a null source, for one without a GeneBase and when no snow tiles were created, so a
// caller can multiply without asking first.
std::int32_t SnowAmplifierTiles::GetMultiplier(const SceneObject* source) {
    const GeneBase* gene = source && snowInstance ? source->TryGet<GeneBase>() : nullptr;
    return gene ? ResolveMultiplier(gene->ContentId(), gene->gridUnit.Get(), snowInstance->effectTiles) : 1;
}

std::int32_t SnowAmplifierTiles::ResolveMultiplier(std::string_view contentId, const GridUnit* unit,
                                                   Tiles tiles) {
    return StandsOn(unit, tiles, &GridTile::IsSnowAmplifier) && IsEligible(contentId) ? 2 : 1;
}

}  // namespace game
