/*
 * Settles which dragon stands as the base and makes it known to the rest of the game. On start a
 * tower either registers itself, with the spawner's tower list and the blackboard, or gives way to
 * a mini dragon that takes over its grid tile and is registered in its place. A restored base has
 * to go through PrepareRestoredBase before OnStart, which then leaves it as it is.
 */
#include "field/entities/base_register.h"

#include "catalog/black_board/game_black_board.h"
#include "combat/session/combat_entity_lifecycle.h"
#include "engine/content/assets.h"
#include "engine/content/instantiate.h"
#include "engine/registry/register.h"
#include "engine/scene/process_hooks.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_tile.h"
#include "field/grid/grid_unit.h"
#include "meta/skin_selection_owner_applier.h"
#include "meta/skin_selection_save_service.h"
#include "run/waves/spawn_manager.h"

namespace game {

REGISTER_TYPE(BaseRegister);

// While this is set it overrules the saved skin choice in WantsMiniDragon. Empty means that the
// saved choice decides.
std::optional<std::string> BaseRegister::RestoringTowerId;

namespace {

constexpr std::string_view kMiniSkin = "Dragon_Mini";
constexpr std::string_view kGhostSkin = "Dragon_Ghost";
// Half a tile, squared (0.5 * 0.5), to be compared with squared distances.
constexpr float kHalfTileSquared = 0.25f;

REGISTER_HOOK(ProcessStage::Reset, "BaseRegister", [] { BaseRegister::RestoringTowerId.reset(); });

bool WantsMiniDragon() {
    if (BaseRegister::RestoringTowerId) return *BaseRegister::RestoringTowerId == BaseRegister::MiniTowerId;
    return SkinSelectionSaveService::GetSelectedSkinId(SkinSelectionOwner::Dragon) == kMiniSkin;
}

void PublishBase(TowerBase& tower) {
    if (auto* board = GameBlackBoard::Instance())
        board->SetGameData(EGameData::BasementTower_GO, &tower.Object());
}

}  // namespace

bool BaseRegister::IsDragonTowerId(std::string_view id) {
    return id == StandardTowerId || id == MiniTowerId;
}

bool BaseRegister::IsFreeMovementSkin(std::string_view skinId) {
    return skinId == kGhostSkin;
}

bool BaseRegister::CanMoveFreely() const {
    const auto* skin = TryGet<SkinSelectionOwnerApplier>();
    return skin && IsFreeMovementSkin(skin->AppliedSkinId());
}

bool BaseRegister::CanMoveInPhase(LevelState state, bool freelyMovable) {
    return state == LevelState::Shop || (state == LevelState::Combat && freelyMovable);
}

// The mini tower and the mini skin go together: both or neither. A standard tower with Dragon_Mini
// throws, and so does a skin that is unknown or has another owner, or a catalog that can't be
// loaded.
void BaseRegister::ValidateSkin(const std::string& towerId, const std::string& skinId) {
    const SkinSelectionCatalog* skins = SkinSelectionCatalog::Load();
    const SkinDefinition* skin = skins ? skins->FindSkin(skinId) : nullptr;
    const bool fits = IsDragonTowerId(towerId) && skin && skin->owner == SkinSelectionOwner::Dragon &&
                      (towerId == MiniTowerId) == (skinId == kMiniSkin);
    if (!fits) ThrowInvalidOperation("基地类型 " + towerId + " 与龙皮肤 " + skinId + " 不相容。");
}

void BaseRegister::PrepareRestoredBase(const std::string& skinId) {
    auto& tower = Get<TowerBase>();
    // Checked first, so a mismatch throws before anything is changed.
    ValidateSkin(tower.specifiedID, skinId);
    restoredBase_ = true;
    if (auto* skin = TryGet<SkinSelectionOwnerApplier>()) skin->RestoreDragonSkin(skinId);
    PublishBase(tower);
}

void BaseRegister::OnStart() {
    auto& tower = Get<TowerBase>();
    if (restoredBase_ || tower.specifiedID != StandardTowerId || !WantsMiniDragon()) return Register(&tower);
    try {
        ReplaceByMiniDragon(tower);
    } catch (...) {
        // The enemies need somebody to walk to.
        if (!isReplaced_) Register(&tower);
        throw;
    }
}

void BaseRegister::Register(TowerBase* tower) {
    if (!tower) return;
    // Looks before it adds, so registering the same tower again leaves one entry. Without a
    // spawner the tower is still published.
    if (auto* spawner = SpawnManager::Instance()) {
        auto& towers = spawner->TowerList();
        if (std::ranges::find(towers, Ref(tower)) == towers.end()) towers.emplace_back(tower);
    }
    PublishBase(*tower);
}

void BaseRegister::ReplaceByMiniDragon(TowerBase& tower) {
    const auto pattern = Load<SceneObject>("Prefabs/Towers/T_MiniDragon");
    if (!pattern) ThrowInvalidOperation("缺少迷你龙预制体：T_MiniDragon");
    SceneObject& mini = Instantiate(*pattern, MiniPosition(Transform().Position()), Quaternion::Identity(),
                                    Object().Parent());
    mini.SetName(std::string(MiniTowerId));
    const auto* map = GridMapManager::Instance();
    if (!map || !TryTransferMiniGridOccupancy(TryGet<GridUnit>(), mini.TryGet<GridUnit>(), map->gridTiles)) {
        // Switched off, or it would start and register itself before it is gone.
        mini.SetActive(false);
        World().Destroy(mini);
        ThrowInvalidOperation("迷你龙替换失败：目标地块不存在或已被其他物品占用。");
    }
    // The tile now belongs to the mini dragon. If a later step throws, OnStart must not register
    // the old tower again.
    isReplaced_ = true;
    if (auto* lifecycle = tower.EntityLifecycle()) lifecycle->ReleaseEntity(&Object(), true);
    if (auto* spawner = SpawnManager::Instance()) std::erase(spawner->TowerList(), Ref(tower));
    Object().SetActive(false);
    // Registered before the old base is destroyed, so the blackboard no longer points at it by
    // then.
    mini.Get<BaseRegister>().Register(mini.TryGet<TowerBase>());
    World().Destroy(Object());
}

// Gives the replacement the nearest tile within half a tile of its centre. An offset of (0.3, 0.3)
// is 0.18 squared and fits; (0.5, 0) is 0.25 and doesn't. On a tie the earlier tile stays.
bool BaseRegister::TryTransferMiniGridOccupancy(GridUnit* previous, GridUnit* replacement,
                                                std::span<const Ref<GridTile>> tiles) {
    if (!previous || !replacement) return false;
    const Vector2 position = replacement->Transform().Position().XY();
    GridTile* nearest = nullptr;
    float nearestSquared = kHalfTileSquared;
    for (const Ref<GridTile>& tile : tiles) {
        if (!tile) continue;
        const float squared = (tile->Transform().Position().XY() - position).SquaredLength();
        if (squared >= nearestSquared) continue;
        nearest = tile.Get();
        nearestSquared = squared;
    }
    if (!nearest) return false;
    const GridUnit* occupant = nearest->gridUnit.Get();
    // The last refusal. Nothing has been changed up to here, so after false the previous unit
    // still holds its tiles.
    if (occupant && occupant != previous && occupant != replacement) return false;
    for (const Ref<GridTile>& tile : tiles)
        if (tile && tile->gridUnit.Get() == previous) tile->ResetGridUnit();
    nearest->SetGridUnit(replacement);
    return true;
}

}  // namespace game
