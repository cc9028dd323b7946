/*
 * Puts coatings on units, swaps them and takes them off, keeping the effect in the coating
 * runtime, the attachment in the unit's state and the listeners of OnCoatingChanged in step.
 * ApplyCoating turns down what it can early, then lets Replace swap the effect or restore the old
 * one, and only afterwards writes the attachment, offers the old coating for recycling and raises
 * the event. Which coating a unit has is asked of the runtime, not of the attachment. After
 * Dispose, lookups find no coating and requests to change one do nothing.
 */
#include "mechanics/links/gameplay_coating_service.h"

#include "catalog/black_board/game_black_board.h"
#include "combat/content/obstacles/coating_configuration.h"
#include "combat/session/combat_host_services.h"
#include "combat/unit_state/state/unit_state.h"
#include "core/logging/game_log.h"
#include "economy/coin_manager.h"
#include "economy/storage_box_controller.h"
#include "economy/unit_moves.h"
#include "field/entities/gene_base.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_tile.h"
#include "field/grid/grid_unit.h"
#include "field/grid/grid_unit_manager.h"
#include "mechanics/links/coating_runtime_service.h"
#include "mechanics/links/link_manager.h"
#include "run/waves/spawn_manager.h"

namespace game {

namespace {

// The attachment is all that a save keeps of a coating.
void SetCoatingAttachment(const SceneObject& unit, const std::string& coatingId) {
    const auto* item = unit.TryGet<FieldItem>();
    UnitState* state = item ? item->UnitState() : nullptr;
    // Without a state there is nowhere to note the coating. The caller isn't told, and the effect
    // stays on.
    if (!state) return;
    if (coatingId.empty())
        state->RemoveAttachment(UnitAttachmentSlot::Coating);
    else
        state->SetAttachmentContent(UnitAttachmentSlot::Coating, coatingId, "1");
}

// In square rings; within a ring the leftmost, then the lowest.
GridTile* FindNearestEmptyTile(Vector3 position) {
    const GridMapManager* map = GridMapManager::TryGetExisting();
    if (!map) return nullptr;
    const Vector2Int center = map->WorldPosToGridPos(position.XY());
    // From a centre on the map the last ring reaches past the edges: on a 9 by 5 map, rings 0 to 9
    // are tried.
    for (int ring = 0; ring <= std::max(map->mapSize.x, map->mapSize.y); ++ring)
        for (int x = -ring; x <= ring; ++x)
            for (int y = -ring; y <= ring; ++y) {
                // Keeps only the edge of the square, as the inside belonged to smaller rings. In
                // ring 2, (1, 0) is skipped, while (2, 0) and (-1, 2) are looked at.
                if (std::abs(x) != ring && std::abs(y) != ring) continue;
                if (GridTile* tile = map->GetTileByGridPos(center + Vector2Int{x, y});
                    tile && !tile->gridUnit)
                    return tile;
            }
    return nullptr;
}

void SetDownOn(GridUnit& unit, GridTile& tile) {
    const Vector3 place = tile.Transform().Position();
    // Only x and y come from the tile; the unit keeps its own z. The manager below is given the
    // unit without the tile, so the unit has to be in place first.
    unit.Transform().SetPosition({place.x, place.y, unit.Transform().Position().z});
    if (auto* units = GridUnitManager::TryGetExisting())
        units->RegisterUnitToGridTile(&unit);
    else
        tile.SetGridUnit(&unit);
    LinkManager::UpdateBoardLinks();
}

}  // namespace

// The session must have a coating runtime at each call, for the pointer is followed untested.
// GetExistingCoatingID and the setters ask disposed_ before they come here.
CoatingRuntimeService& GameplayCoatingService::Runtime() const {
    return *session_.services.CoatingRuntime();
}

void GameplayCoatingService::Dispose() {
    // There is no way back from this: BindRecycleHandler takes no new handler once it is set.
    disposed_ = true;
    recycleHandler_ = nullptr;
    OnCoatingChanged.Clear();
}

bool GameplayCoatingService::IsCoatingItem(std::string_view id) {
    // A record that is found but null counts as none, so such an id is judged by its name too.
    const Ref<GeneDataSO>* record = GameBlackBoard::GenesSO.Find(id);
    // The name counts only without a record: P_SmoothCoating is a plain gene.
    if (record && *record) return std::ranges::count((*record)->Tags, EItemTag::Coating) > 0;
    // Matches anywhere in the id, the beginning included, and is case-sensitive.
    return id.find("Coating") != id.npos;
}

GameplayCoatingService::CoatingApplyResult GameplayCoatingService::ApplyCoating(GridUnit* unit,
                                                                                const std::string& coatingId,
                                                                                bool preserveCurrentHp) {
    if (disposed_ || !unit) return {};
    SceneObject& owner = unit->Object();
    auto* body = owner.TryGet<IDamageable>();
    // Noted before the swap, which may change both the health and its maximum.
    const std::int32_t health = body ? body->Hp() : 0;
    if (!configurations_->Resolve(coatingId).isSupported) {
        GameLog::LogWarning("[GameplayCoatingService] 未知的涂层ID: " + coatingId);
        return {};
    }
    // A copy, because recycling and the event still need the old id after the runtime has let go
    // of that coating.
    const std::string oldId = GetExistingCoatingID(&owner);
    if (oldId == coatingId) {
        // Written even though the effect stays as it is, so that an attachment that had fallen out
        // of step names the coating again.
        SetCoatingAttachment(owner, coatingId);
        GameLog::Log("[GameplayCoatingService] " + owner.Name() + " 已有相同涂层 " + coatingId + "，跳过");
        return {.IsSameCoating = true};
    }
    // Leaves before the attachment is rewritten, so after a refusal it still names the old
    // coating. An exception from Replace goes on to the caller.
    if (!session_.Ensure(&owner) || !Replace(owner, oldId, coatingId, preserveCurrentHp)) return {};
    SetCoatingAttachment(owner, coatingId);
    // The health is cut to the new maximum: 80 noted and a maximum of 60 give 60. The inner max
    // keeps the upper bound from falling below 0, which std::clamp doesn't allow.
    if (preserveCurrentHp && body) body->SetHp(std::clamp(health, 0, std::max(0, body->MaxHp())));
    // Only now is it certain that the old one has come off. The coating is on whatever fails from here,
    // and the caller must learn that, to use up the item.
    CombatCleanupBatch announcement;
    // The handler's answer is dropped, and its failure is logged instead of thrown, so that the
    // event is still raised and the caller still gets Success.
    if (!preserveCurrentHp && !oldId.empty()) announcement.Run([&] { TryRecycleCoating(unit, oldId); });
    unit_moves::LogIfFailed(announcement);
    OnCoatingChanged.RaiseLogged(&owner, oldId, coatingId);
    GameLog::Log("[GameplayCoatingService] 对 " + owner.Name() + " 施加涂层: " + coatingId);
    return {.Success = true};
}

// Changes nothing, and also asks IsWastedOn, which ApplyCoating does not ask itself. A true answer
// is no promise, as the session or the runtime may still refuse.
bool GameplayCoatingService::CanApplyCoating(const GridUnit& unit, const std::string& coatingId) const {
    return !disposed_ && configurations_->Resolve(coatingId).isSupported &&
           GetExistingCoatingID(&unit.Object()) != coatingId &&
           !CoatingRuntimeService::IsWastedOn(unit.Object(), coatingId);
}

// When the change fails, the unit gets back its health and the old coating, which its attachment still names.
bool GameplayCoatingService::Replace(SceneObject& unit, const std::string& oldId, const std::string& newId,
                                     bool isRestoring) {
    const Ref<IDamageable> body = unit.TryGet<IDamageable>();
    const std::int32_t health = body ? body->Hp() : 0;
    // Serves both a refusal and an exception. The steps run in a batch so that one that fails
    // doesn't keep the later ones from running.
    const auto putBack = [&] {
        CombatCleanupBatch batch;
        // Whoever was refused has not lost it.
        if (!oldId.empty() && GetExistingCoatingID(&unit) != oldId)
            batch.Run([&] { Runtime().StartCoating(&unit, configurations_->Resolve(oldId), true); });
        // Also drops the health that a diamond coating noted before it failed.
        batch.Run([&] { SetCoatingAttachment(unit, oldId); });
        // Comes after the old coating is back on, because the maximum may depend on it.
        if (body) batch.Run([&] { body->SetHp(std::min(health, body->MaxHp())); });
        batch.Run(LinkManager::UpdateBoardLinks);
        unit_moves::LogIfFailed(batch);
    };
    try {
        if (Runtime().ApplyNewCoating(&unit, configurations_->Resolve(newId), isRestoring)) return true;
    } catch (...) {
        // Failures while putting back are only logged, so the error that reaches the caller is the
        // one that stopped the change.
        putBack();
        throw;
    }
    putBack();
    return false;
}

void GameplayCoatingService::RemoveCoating(SceneObject* unit, bool notifyChange) {
    const std::string oldId = GetExistingCoatingID(unit);
    if (oldId.empty()) return;
    // The coating is off also when the link update after it fails, and a save must not bring it back.
    CombatCleanupBatch batch;
    batch.Run([&] { Runtime().RemoveNewCoating(unit); });
    batch.Run([&] { SetCoatingAttachment(*unit, {}); });
    if (notifyChange) batch.Run([&] { OnCoatingChanged.Raise(unit, oldId, {}); });
    // Passed on only now, when the effect, the attachment and the listeners have all had their
    // turn.
    batch.ThrowIfFailed();
}

std::string GameplayCoatingService::GetExistingCoatingID(const SceneObject* unit) const {
    return disposed_ ? std::string() : Runtime().GetExistingCoatingId(unit);
}

std::int32_t GameplayCoatingService::GetLinkedCoatingArmor(const SceneObject* unit) const {
    return disposed_ ? 0 : Runtime().GetLinkedCoatingArmor(unit);
}

// ---- for skills

void GameplayCoatingService::BindRecycleHandler(RecycleHandler handler) {
    if (!disposed_) recycleHandler_ = std::move(handler);
}

bool GameplayCoatingService::TryRecycleCoating(GridUnit* unit, const std::string& coatingId) {
    // A copy is called, so the running handler stays alive even if it binds another one or
    // disposes of the service.
    const RecycleHandler handler = recycleHandler_;
    return handler && handler(unit, coatingId);
}

// The gene is spawned first and a place is sought afterwards, so each way out has to leave it
// placed or destroy it. An id that spawns nothing gives false without a refund.
bool GameplayCoatingService::SpawnRecycledCoating(const std::string& coatingId, Vector3 position) {
    SpawnManager* spawns = SpawnManager::TryGetExisting();
    GeneBase* gene = spawns && !coatingId.empty() ? spawns->SpawnGene(coatingId) : nullptr;
    if (!gene) return false;
    // A gene without a GridUnit can't be placed; it skips this block and is destroyed without a
    // refund.
    if (GridUnit* unit = gene->TryGet<GridUnit>()) {
        if (auto* storage = StorageBoxController::TryGetExisting(); storage && storage->Store(unit)) {
            GameLog::Log("[GameplayCoatingService] 回收旧涂料 " + coatingId + " 到储物箱");
            return true;
        }
        if (GridTile* tile = FindNearestEmptyTile(position)) {
            SetDownOn(*unit, *tile);
            GameLog::Log("[GameplayCoatingService] 回收旧涂料 " + coatingId + " 到地块");
            return true;
        }
        const auto refund = static_cast<std::int32_t>(gene->Data()->SellCost);
        if (auto* coins = CoinManager::TryGetExisting(); coins && refund > 0) coins->GetCoin(refund);
        GameLog::LogFormat("[GameplayCoatingService] 无法放置回收涂料 {0}，改为退还金币: {1}", coatingId,
                           refund);
    }
    // Taken off the list before it is destroyed, so that the spawner doesn't go on listing a gene
    // that is gone.
    std::erase(spawns->GeneList(), Ref(gene));
    gene->World().Destroy(gene->Object());
    return false;
}

bool GameplayCoatingService::IsCoatingDiamondTagOverrideDisabled() const {
    return Runtime().DiamondCoatingKeepsOriginalTags();
}

// The setting lives in the runtime and no copy is kept here.
void GameplayCoatingService::SetCoatingDiamondKeepTags(bool keepsTags) {
    if (!disposed_) Runtime().SetCoatingDiamondKeepTags(keepsTags);
}

void GameplayCoatingService::SetCoatingArmorAttackRatio(float ratio) {
    if (!disposed_) Runtime().SetCoatingArmorAttackRatio(ratio);
}

}  // namespace game
