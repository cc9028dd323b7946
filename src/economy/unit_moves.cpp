/*
 * Gathers the steps that moves of a unit between shop, tray and board share. Lookups find the
 * binding or state behind whichever component a unit has. Cleanup steps run inside a
 * CombatCleanupBatch, which collects failures so that later steps still happen. The caller then
 * decides what a failure means: RejectIfFailed hands it to the save manager, LogIfFailed only
 * records it.
 */
#include "economy/unit_moves.h"

#include "combat/session/combat_entity_lifecycle.h"
#include "core/variants/content_variant.h"
#include "economy/combinable_unit.h"
#include "economy/combination_manager.h"
#include "economy/shop_item.h"
#include "economy/storage_box_item.h"
#include "engine/render/sprite_renderer.h"
#include "field/entities/field_item.h"
#include "field/entities/obstacle_base.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_tile.h"
#include "field/grid/grid_unit_manager.h"
#include "mechanics/links/link_manager.h"
#include "meta/enemy_handbook_progress.h"
#include "presentation/audio/audio_manager.h"
#include "presentation/effects/particle_manager.h"
#include "run/loop/level_manager.h"
#include "save/save_manager.h"

namespace game::unit_moves {

const CoatingNoteKey kHealthBeyondTray("Coating.Diamond.HealthBeyondTray", "P_DiamondCoating");

namespace {

// The batch gives its failures away by throwing, so they are caught here to get a pointer that can
// be passed on. Null when nothing failed.
std::exception_ptr FailureOf(const CombatCleanupBatch& batch) {
    try {
        batch.ThrowIfFailed();
    } catch (...) {
        return std::current_exception();
    }
    return nullptr;
}

}  // namespace

bool IsShopPhase() {
    const LevelManager* level = LevelManager::TryGetExisting();
    return level && level->State() == LevelState::Shop;
}

void PlaySound(AudioKey key) {
    Audio::AudioManager::Instance().PlayOneShotSFX(key);
}

// The first component found decides: a field item without a binding gives null, and the others
// aren't tried.
UnitPersistenceBinding* BindingOf(const Component* unit) {
    if (!unit) return nullptr;
    if (auto* placed = unit->TryGet<FieldItem>()) return placed->GetPersistenceBinding();
    if (const auto* stored = unit->TryGet<StorageBoxItem>()) return stored->Persistence();
    const auto* offer = unit->TryGet<ShopItem>();
    return offer ? offer->Persistence() : nullptr;
}

UnitState* StateOf(const SceneObject& unit) {
    if (const auto* entity = unit.TryGet<EntityWithData>()) return entity->UnitState();
    const auto* stored = unit.TryGet<StorageBoxItem>();
    return stored ? stored->UnitState() : nullptr;
}

void ReleaseEntity(EntityWithData& entity) {
    if (auto* lifecycle = entity.EntityLifecycle()) lifecycle->ReleaseEntity(&entity.Object(), true);
}

// The unit's id and its content's id and version are filled in here; callers tell their moves
// apart by ruleId and instanceKey, such as "Storage.Resources" with "Set".
AttributeSourceIdentityPtr ResourceReason(const UnitState& state, std::string_view ruleId,
                                          std::string_view instanceKey) {
    return AttributeSourceIdentity::Create({.ruleId = ruleId,
                                            .instanceKey = instanceKey,
                                            .originalUnit = state.Id(),
                                            .runSourceId = {},
                                            .contentId = state.Definition().Id(),
                                            .contentVersion = state.Definition().Version()});
}

// Each step runs on its own, so a failure in one doesn't stop the next. Tiles and lifecycle need
// the unit alive, so the destruction comes last. A host without a grid unit is destroyed through
// its world.
void DiscardPreparedHost(CombatCleanupBatch& batch, EntityWithData* host) {
    if (!host) return;
    GridUnit* unit = host->TryGet<GridUnit>();
    auto* grid = GridUnitManager::TryGetExisting();
    if (unit && grid) batch.Run([&] { grid->UnregisterUnitFromGridTile(unit); });
    batch.Run([&] { ReleaseEntity(*host); });
    batch.Run([&] { unit ? unit->Destroy() : host->World().Destroy(host->Object()); });
}

void ClearObstaclesUnder(CombatCleanupBatch& batch, GridUnit& cleaner) {
    auto* grid = GridUnitManager::TryGetExisting();
    auto* map = GridMapManager::TryGetExisting();
    if (!grid || !map) return;
    for (const Vector2Int cell : GridUnitManager::GetMapGridPosList(&cleaner)) {
        GridTile* tile = map->GetTileByGridPos(cell);
        GridUnit* obstacle = tile ? tile->gridUnit.Get() : nullptr;
        // An obstacle under several of these cells is handled once: the first cell takes it off
        // all its tiles, and the next ones find nothing.
        if (!obstacle || obstacle->UnitType() != GridUnitType::Obstacle) continue;
        // The handbook counts what was cleared, in whatever way.
        if (const auto* cleared = obstacle->TryGet<ObstacleBase>())
            batch.Run([&] { EnemyHandbookProgress::RecordObstacleDestroyed(cleared->Data()); });
        // An obstacle of several cells leaves all its tiles, also those that the grenade doesn't cover.
        batch.Run([&] { grid->UnregisterUnitFromGridTile(obstacle); });
        // A step of its own, so that this tile is emptied even if the call above failed.
        batch.Run([&] { tile->ResetGridUnit(); });
        batch.Run([&] { obstacle->Destroy(); });
    }
    // Once for the whole footprint, after the loop has dealt with its obstacles.
    batch.Run(LinkManager::UpdateBoardLinks);
    if (auto* particles = ParticleManager::TryGetExisting())
        batch.Run([&] { particles->PlayOneShot("OnObstacleDestroy", cleaner.GetPosition()); });
}

// On the board the hover passes on only between two combinable units; otherwise it stays as it is.
void HandOverHover(const GridUnit& from, const GridUnit& to, bool isInWeaponSlot) {
    auto* combinations = CombinationManager::TryGetExisting();
    if (!combinations) return;
    if (isInWeaponSlot) return combinations->ClearCombinationWhenHover();
    auto* before = from.TryGet<CombinableUnit>();
    auto* after = to.TryGet<CombinableUnit>();
    if (before && after) combinations->ReplaceHoverTarget(before, after);
}

// The manager is looked up once, so the end of the suppression goes to the one that began it.
// Without the call in the catch, a failed move would leave the texts off.
void WithoutAuxiliaryTexts(FunctionRef<void()> move) {
    const Ref<LinkManager> links = LinkManager::TryGetExisting();
    if (links) links->BeginSuppressAuxiliaryFloatingText();
    try {
        move();
    } catch (...) {
        if (links) links->EndSuppressAuxiliaryFloatingText();
        throw;
    }
    if (links) links->EndSuppressAuxiliaryFloatingText();
}

// Without a save manager the failure is only logged, and the game isn't paused from here.
void Reject(const std::exception_ptr& failure) {
    if (auto* saves = SaveManager::TryGetExisting()) return saves->RejectIncompleteUnitTransition(failure);
    GameLog::LogException(failure);
}

// Belongs after the last step of the batch, since failures that come later aren't seen.
bool RejectIfFailed(const CombatCleanupBatch& batch) {
    if (batch.HasFailures()) Reject(FailureOf(batch));
    return batch.HasFailures();
}

void LogIfFailed(const CombatCleanupBatch& batch) {
    if (batch.HasFailures()) GameLog::LogException(FailureOf(batch));
}

void DestroyAndLog(GridUnit* unit) {
    CombatCleanupBatch batch;
    if (unit) batch.Run([&] { unit->Destroy(); });
    LogIfFailed(batch);
}

// The shape is set before the cells are reloaded and initialized. OnCellsRotate comes last, also
// for a unit without a cells group, so that its handler meets the new footprint.
void ShowFace(GridUnit& unit, const Ref<Sprite>& sprite, GridCellsShape shape) {
    if (SpriteRenderer* body = unit.SR()) body->SetSprite(ContentVariantRuntime::ResolveSprite(sprite));
    if (GridCellsGroup* cells = unit.CellsGroup()) {
        cells->SetCellsShape(shape);
        cells->ReloadCells();
        cells->Init();
    }
    unit.OnCellsRotate();
}

}  // namespace game::unit_moves
