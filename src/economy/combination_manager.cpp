#include "economy/combination_manager.h"
#include "economy/coin_manager.h"

#include "core/events/events_manager.h"
#include "core/hooks/game_telemetry.h"
#include "economy/combinable_unit.h"
#include "economy/item_record.h"
#include "economy/shop_goods.h"
#include "economy/shop_item.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_grid_unit.h"
#include "economy/storage_box_item.h"
#include "economy/unit_moves.h"
#include "engine/base/random.h"
#include "engine/base/text.h"
#include "engine/scene/process_hooks.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/entities/unit_persistence_binding.h"
#include "field/grid/grid_unit_manager.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/obstacles/obstacle_placement_rules.h"
#include "mechanics/links/link_manager.h"
#include "meta/achievement_events.h"
#include "meta/meta_progress_runtime.h"
#include "player/weapon_skill_3d_printer.h"
#include "presentation/effects/feedback_manager.h"
#include "presentation/effects/particle_manager.h"
#include "presentation/floating_text/floating_text_manager.h"
#include "run/waves/spawn_manager.h"
#include "skills/catalogue/shared_skills.h"

#include <unordered_set>

namespace game {

namespace {

// Instance ids of the objects whose deaths are no losses.
std::unordered_set<std::int32_t> combinationConsumedUnitIds;

REGISTER_HOOK(ProcessStage::Reset, "CombinationConsumedUnitIds", [] { combinationConsumedUnitIds.clear(); });

UnitLineagePtr LineageOf(const Component& main, const Component& sub) {
    const UnitId mainId = CombinationManager::GetCombinationPersistence(&main)->LogicalId();
    const UnitId subId = CombinationManager::GetCombinationPersistence(&sub)->LogicalId();
    return UnitLineage::Create(UnitCreationKind::Combination, {mainId, subId});
}

void RecordCombination(const JsonValue& ingredients, const JsonValue& result, std::string_view destination,
                       JsonMember preservation) {
    GameTelemetry::Record("combination_committed", [&] {
        return JsonValue(JsonValue::Object{{"transaction_id", GameTelemetry::NewTransactionId()},
                                           {"ingredients", ingredients},
                                           {"result", result},
                                           {"destination", destination},
                                           preservation});
    });
}

JsonValue DescribeIngredients(const Component& main, const Component& sub) {
    return JsonValue::Array{GameTelemetry::DescribeUnit(&main), GameTelemetry::DescribeUnit(&sub)};
}

void ConsumeCombinationIngredient(CombinableUnit& ingredient) {
    CombinationManager::MarkUnitAsCombinationConsumed(&ingredient.Object());
    CombatCleanupBatch batch;
    if (auto* tower = ingredient.TryGet<TowerBase>())
        batch.Run([&] { tower->Dead(); });
    else if (auto* gene = ingredient.TryGet<GeneBase>())
        batch.Run([&] { gene->Dead(); });
    if (auto* entity = ingredient.TryGet<EntityWithData>())
        batch.Run([&] { unit_moves::ReleaseEntity(*entity); });
    if (auto* unit = ingredient.TryGet<GridUnit>()) batch.Run([&] { unit->Destroy(); });
    CombinationManager::UnmarkUnitAsCombinationConsumed(&ingredient.Object());
    batch.ThrowIfFailed();
}

void GiveTilesBack(CombatCleanupBatch& batch, std::span<CombinableUnit* const> units) {
    for (const CombinableUnit* unit : units)
        if (unit && unit->Object().IsActive())
            batch.Run([&] { GridUnitManager::Instance()->RegisterUnitToGridTile(unit->TryGet<GridUnit>()); });
}

// The dropped unit has taken the tiles of those under it. Without a combination they get them back, and the
// dropped one, which has no place on the board now, goes into the storage box.
void UndoDrop(CombinableUnit& dropped, std::span<CombinableUnit* const> covered) {
    CombatCleanupBatch batch;
    auto* box = StorageBoxController::TryGetExisting();
    if (box && dropped.Object().IsActive() && dropped.TryGet<EntityWithData>())
        batch.Run([&] { box->StoreFromField(dropped.TryGet<GridUnit>()); });
    GiveTilesBack(batch, covered);
    batch.Run(LinkManager::UpdateBoardLinks);
    unit_moves::LogIfFailed(batch);
}

// A result sells for the sum of its parts, but for those that a guide has given.
void TakeGiftsFromReward(const Component& result, const Component& main, const Component& sub) {
    auto* salable = result.TryGet<ISalable>();
    float gifts = 0;
    for (const Component* part : {&main, &sub}) {
        const auto* combinable = part->TryGet<CombinableUnit>();
        const auto record =
            combinable && ShopGoods::IsGift(*part) ? ItemRecord::TryFind(combinable->ID()) : std::nullopt;
        if (record) gifts += static_cast<float>(record->sellCost);
    }
    if (!salable || gifts <= 0) return;
    salable->SetReward(std::max(0.0f, salable->Reward() - gifts));
    if (salable->Reward() <= 0) ShopGoods::MarkAsGift(result);
}

// The result of a field combination before its commit, and the ingredient that a skill has saved, if any.
struct PreparedResult {
    EntityWithData* entity = nullptr;
    GridUnit* unit = nullptr;
    CombinableUnit* preserved = nullptr;
};

PreparedResult PrepareFieldResult(const std::string& resultId, CombinableUnit& main, CombinableUnit& sub,
                                  const UnitLineagePtr& lineage, const std::optional<ProductPlace>& place) {
    Ref<EntityWithData> spawned;
    try {
        spawned = SpawnManager::Instance()->SpawnEntity(resultId, [&](EntityWithData* entity) {
            spawned = entity;
            UnitPersistenceBinding& binding = *CombinationManager::GetCombinationPersistence(entity);
            CombinationManager::ApplyCombinationLineage(binding, lineage);
            ShopGoods::MarkResult(binding, main, sub);
        });
        if (!spawned) ThrowInvalidOperation("合成结果 " + resultId + " 生成失败。");
        GridUnit* unit = spawned->TryGet<GridUnit>();
        if (!unit) ThrowInvalidOperation("合成结果 " + resultId + " 缺少格子宿主。");
        if (place) {
            unit->CellsGroup()->Rotate90Clockwise(place->quarterTurns);
            unit->SetPosition(place->center);
        } else {
            // Nobody could turn a guard back.
            const bool canBeTurned = !RotationLockedGridUnitHelper::IsRotationLockedUnitId(resultId);
            GridUnitManager::Instance()->AlignUnitToGridTile(
                unit, canBeTurned ? main.Transform().Up().XY() : Vector2{0, 1},
                main.Transform().Position().XY());
        }

        TakeGiftsFromReward(*spawned, main, sub);
        auto* meta = MetaProgressRuntime::TryGetExisting();
        if (meta) meta->ApplyCombinationResult(unit);
        CombinableUnit* preserved = WeaponSkill_3DPrinter::TryStoreRandomIngredient(&main, &sub);
        if (!preserved) preserved = Skill_3DPrinter::TryStoreRandomIngredient(&main, &sub);
        if (!preserved && meta) meta->TryPreserveCraftingIngredient(&main, &sub);
        return {spawned.Get(), unit, preserved};
    } catch (...) {
        CombatCleanupBatch rollback;
        unit_moves::DiscardPreparedHost(rollback, spawned.Get());
        unit_moves::LogIfFailed(rollback);
        throw;
    }
}

// What a warp portal has saved must be repaired before it is of use, in the tray as on the board.
std::int32_t RepairPriceOf(const StorageBoxItem& item) {
    return item.WasWarpPortalDestroyed() ? item.WarpPortalRepairCost() : 0;
}

// Credits the coins that it takes. `price` is what must be paid for the other ingredient.
bool CollectRepair(const StorageBoxItem& item, std::int32_t price) {
    CoinManager* coins = CoinManager::TryGetExisting();
    const std::int32_t repair = RepairPriceOf(item);
    if (repair == 0 || (coins && coins->CollectFor(repair + price))) return true;
    if (auto* texts = FloatingTextManager::TryGetExisting())
        texts->ShowItemActionFailure(item.Transform().Position(), "WarpPortalRepairInsufficientCoins");
    return false;
}

}  // namespace

bool CombinationManager::IsUnitBeingConsumedInCombination(const SceneObject* object) {
    return object && combinationConsumedUnitIds.contains(object->InstanceId());
}

void CombinationManager::MarkUnitAsCombinationConsumed(const SceneObject* object) {
    if (object) combinationConsumedUnitIds.insert(object->InstanceId());
}

void CombinationManager::UnmarkUnitAsCombinationConsumed(const SceneObject* object) {
    if (object) combinationConsumedUnitIds.erase(object->InstanceId());
}

UnitPersistenceBinding* CombinationManager::GetCombinationPersistence(const Component* ingredient) {
    UnitPersistenceBinding* binding = unit_moves::BindingOf(ingredient);
    if (!binding) ThrowInvalidOperation("合成材料没有单位状态。");
    return binding;
}

void CombinationManager::ApplyCombinationLineage(UnitPersistenceBinding& binding,
                                                 const UnitLineagePtr& lineage) {
    binding.RestorePersistentIdentity(binding.LogicalId(),
                                      binding.PersistenceMetadata()->WithLineage(lineage));
}

void CombinationManager::Combine(CombinableUnit* main, std::span<CombinableUnit* const> subs,
                                 const std::optional<ProductPlace>& place) {
    if (!main) return;
    const Units covered(subs.begin(), subs.end());
    Units remaining = covered;
    // Tentacles were minded before the drop. By now the dropped unit has taken its partner's tiles, and what
    // stands beside it would seem to hold them both.
    const auto partner = std::ranges::find_if(remaining, [&](const CombinableUnit* sub) {
        return sub && !ObstaclePlacementRules::HasCementBucketLock(&sub->Object()) && HaveRecipe(*main, *sub);
    });
    if (partner == remaining.end()) {
        std::vector<std::string> names;
        for (const CombinableUnit* sub : covered) names.push_back(sub ? sub->Name() : "");
        GameLog::LogError("[CombinationManager] 没有可合成对象: main=" + main->Name() +
                          " subs=" + Join(names, ", "));
        return UndoDrop(*main, covered);
    }
    CombinableUnit* first = main;
    CombinableUnit* second = *partner;
    remaining.erase(partner);
    if (!CheckUnitIsMain(first->ID())) std::swap(first, second);
    try {
        if (ExecuteCombination(first, second, remaining, place)) return;
    } catch (...) {
        UndoDrop(*main, covered);
        throw;
    }
    UndoDrop(*main, covered);
}

// False, like a failure that leaves it, means that no ingredient was touched.
bool CombinationManager::ExecuteCombination(CombinableUnit* main, CombinableUnit* sub, const Units& remaining,
                                            const std::optional<ProductPlace>& place) {
    GameLog::LogInfo("[CombinationManager] 开始合成: main=" + main->Name() + " sub=" + sub->Name());
    const CombinableData* recipe = FindRecipeWithMain(main->ID(), sub->ID());
    if (!recipe) {
        recipe = FindRecipeWithMain(sub->ID(), main->ID());
        if (!recipe) {
            GameLog::LogError("[CombinationManager] 没有可用的合成配方: A=" + main->ID() + " B=" + sub->ID());
            return false;
        }
        std::swap(main, sub);
    }
    const UnitLineagePtr lineage = LineageOf(*main, *sub);
    const JsonValue ingredients = DescribeIngredients(*main, *sub);

    auto transition = StorageBoxController::Instance()->BeginUnitTransition();
    const PreparedResult result = PrepareFieldResult(recipe->targetID, *main, *sub, lineage, place);
    // The hand takes it through the storage box, which gives its identity to another object.
    const JsonValue product = GameTelemetry::DescribeUnit(result.unit);
    const Vector2 position = result.unit->GetPosition();

    CombatCleanupBatch commit;
    Units consumed{main, sub};
    std::erase(consumed, result.preserved);
    for (CombinableUnit* unit : consumed)
        commit.Run(
            [&] { GridUnitManager::Instance()->UnregisterUnitFromGridTile(unit->TryGet<GridUnit>()); });
    for (CombinableUnit* unit : consumed) commit.Run([&] { ConsumeCombinationIngredient(*unit); });
    GiveTilesBack(commit, remaining);
    commit.Run([&] { GridUnitPlaceHolder::Instance()->OnCombination(result.unit); });
    if (unit_moves::RejectIfFailed(commit)) return true;
    transition.Dispose();

    RecordCombination(ingredients, product, "field", {"preservation_coverage", "unavailable"});
    CombatCleanupBatch announcement;
    announcement.Run([&] { SpawnManager::Instance()->PublishPreparedSpawn(result.entity); });
    if (auto* particles = ParticleManager::TryGetExisting())
        announcement.Run([&] { particles->PlayOneShot("OnTowerCombination", position); });
    AnnounceCombination(announcement, recipe->targetID);
    return true;
}

void CombinationManager::AnnounceCombination(CombatCleanupBatch& batch, const std::string& resultId) {
    if (auto* feedback = FeedbackManager::TryGetExisting())
        batch.Run([&] { feedback->PlayCombinationFeedback(); });
    batch.Run([] { unit_moves::PlaySound(AudioKey::_SFX_Level_Item_Synthesis); });
    batch.Run([&] { ClearCombinationWhenHover(); });
    batch.Run([] { EventsManager::CallEvent<EventType::T0_OnCombination>(); });
    batch.Run([&] { AchievementEvents::TriggerCombinationComplete(resultId); });
    unit_moves::LogIfFailed(batch);
}

const CombinableData* CombinationManager::GetStorageBoxCombinationData(GridUnit* source,
                                                                       StorageBoxItem* target) const {
    if (!source || !target || source == target->GridUnit()) return nullptr;
    auto* main = source->TryGet<CombinableUnit>();
    CombinableUnit* sub = target->CombinableUnit();
    return CheckCanCombine(main, sub) ? FindRecipe(main->ID(), sub->ID()) : nullptr;
}

bool CombinationManager::CanCombineWithStorageBoxItem(GridUnit* source, StorageBoxItem* target) const {
    return GetStorageBoxCombinationData(source, target) != nullptr;
}

bool CombinationManager::CanCombineStorageBoxItems(StorageBoxItem* main, StorageBoxItem* sub) const {
    return main && CanCombineWithStorageBoxItem(main->GridUnit(), sub);
}

bool CombinationManager::TryCombineStorageBoxItems(StorageBoxItem* main, StorageBoxItem* sub) {
    const CombinableData* recipe = main ? GetStorageBoxCombinationData(main->GridUnit(), sub) : nullptr;
    auto* box = StorageBoxController::TryGetExisting();
    if (!recipe || !box || !CollectRepair(*main, 0) || !CollectRepair(*sub, RepairPriceOf(*main)))
        return false;
    auto transition = box->BeginUnitTransition();
    StorageBoxItem* result = PrepareStorageCombinationResult(*main->GridUnit(), *sub, *recipe);
    if (result) CompleteStorageCombination(*main, *sub, *result, recipe->targetID, transition);
    return result != nullptr;
}

bool CombinationManager::TryCombineExternalItemWithStorageBox(GridUnit* source, StorageBoxItem* target) {
    const CombinableData* recipe = GetStorageBoxCombinationData(source, target);
    auto* box = StorageBoxController::TryGetExisting();
    const auto* offer = source ? source->TryGet<ShopItem>() : nullptr;
    if (!recipe || !box || !CollectRepair(*target, offer ? offer->Cost() : 0)) return false;
    auto transition = box->BeginUnitTransition();
    StorageBoxItem* result = PrepareStorageCombinationResult(*source, *target, *recipe);
    if (!result) return false;

    StorageBoxItem* stored = nullptr;
    try {
        stored = box->StoreForImmediateCombination(source);
    } catch (...) {
        unit_moves::DestroyAndLog(result->GridUnit());
        throw;
    }
    if (stored)
        CompleteStorageCombination(*stored, *target, *result, recipe->targetID, transition);
    else
        result->GridUnit()->Destroy();
    return stored != nullptr;
}

StorageBoxItem* CombinationManager::PrepareStorageCombinationResult(GridUnit& main, StorageBoxItem& sub,
                                                                    const CombinableData& recipe) {
    const UnitLineagePtr lineage = LineageOf(main, sub);
    const auto binding = StorageBoxController::CreatePersistenceBinding(recipe.targetID);
    if (!binding) return nullptr;
    ApplyCombinationLineage(*binding, lineage);
    ShopGoods::MarkResult(*binding, main, sub);

    const Random randomBefore = Random::Shared();
    StorageBoxItem* item = nullptr;
    try {
        item = StorageBoxController::Instance()->Store(recipe.targetID, binding.get());
        if (item) TakeGiftsFromReward(*item, main, sub);
        if (auto* meta = MetaProgressRuntime::TryGetExisting(); meta && item)
            meta->ApplyCombinationResult(item);
        return item;
    } catch (...) {
        Random::Shared() = randomBefore;
        if (item) unit_moves::DestroyAndLog(item->GridUnit());
        throw;
    }
}

void CombinationManager::CompleteStorageCombination(StorageBoxItem& main, StorageBoxItem& sub,
                                                    StorageBoxItem& result, const std::string& resultId,
                                                    UnitStateService::TransitionScope& transition) {
    const JsonValue ingredients = DescribeIngredients(main, sub);
    StorageBoxItem* preserved = nullptr;
    try {
        preserved = WeaponSkill_3DPrinter::TryPreserveStorageBoxIngredient(&main, &sub);
        if (!preserved) preserved = Skill_3DPrinter::TryPreserveStorageBoxIngredient(&main, &sub);
        if (auto* meta = MetaProgressRuntime::TryGetExisting(); meta && !preserved)
            preserved = meta->TryPreserveStorageBoxCraftingIngredient(&main, &sub);
    } catch (...) {
        unit_moves::DestroyAndLog(result.GridUnit());
        throw;
    }

    CombatCleanupBatch commit;
    for (StorageBoxItem* item : {&main, &sub}) {
        if (item == preserved) continue;
        if (const std::int32_t repair = RepairPriceOf(*item); repair > 0)
            commit.Run([&] { CoinManager::Instance()->ConsumeCoin(repair); });
        commit.Run([&] { item->GridUnit()->Destroy(); });
    }
    commit.Run([&] { StorageBoxController::Instance()->SetStorageBoxOnSpawnPoint(result.GridUnit()); });
    if (unit_moves::RejectIfFailed(commit)) return;
    transition.Dispose();

    RecordCombination(
        ingredients, GameTelemetry::DescribeUnit(&result), "storage",
        {"preserved_ingredient", preserved ? GameTelemetry::DescribeUnit(preserved) : JsonValue()});
    constexpr float kPopSpreadDegrees = 30;
    CombatCleanupBatch announcement;
    announcement.Run([&] { result.PlayCombinationResultEffect(); });
    announcement.Run([&] { result.ApplyPopForce({0, 1}, kPopSpreadDegrees, 0, 0); });
    AnnounceCombination(announcement, resultId);
}

}  // namespace game
