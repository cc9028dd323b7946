#include "catalog/records/skill_data.h"
#include "core/logging/game_log.h"
#include "debug_console/console/console_lookups.h"
#include "debug_console/operations/operations.h"
#include "economy/shop_item_pool.h"
#include "economy/storage_box_controller.h"
#include "engine/base/text.h"
#include "field/entities/gene_base.h"
#include "field/grid/grid_unit.h"
#include "field/grid/grid_unit_manager.h"
#include "field/grid/grid_unit_place_holder.h"
#include "mechanics/genes/economy_charge_service.h"
#include "recommendation/build_gene_recommendation_utility.h"
#include "recommendation/gene_recommendation_module.h"
#include "run/waves/spawn_manager.h"
#include "skills/hud/skill_inventory_system.h"
#include "skills/loot/skill_selection_system.h"
#include "skills/skill_data_manager.h"
#include "skills/skill_event_manager.h"
#include "skills/skill_ui_manager.h"

namespace game::console {
namespace {

bool CanSpawnUnits() {
    return SpawnManager::TryGetExisting() && StorageBoxController::TryGetExisting();
}

GridUnit* SpawnUnit(const std::string& id) {
    const EntityWithData* entity = SpawnManager::Instance()->SpawnEntity(id);
    return entity ? entity->TryGet<GridUnit>() : nullptr;
}

bool TrySpawnIntoHand(const std::string& id) {
    GridUnit* unit = SpawnUnit(id);
    if (!unit) return false;
    StorageBoxController& box = *StorageBoxController::Instance();
    // The hand holds one unit: a second gift waits in the box.
    const auto* hand = GridUnitPlaceHolder::TryGetExisting();
    return (hand && hand->IsHoldingUnit() ? box.Store(unit) : box.StoreAndPick(unit)) != nullptr;
}

GeneRecommendationOptions RecommendationOptions() {
    GeneRecommendationOptions options;
    options.MaxResultCount = 0;
    return options;
}

// What each of the two recommenders says of its outcome.
struct RecommendationLines {
    const char *noSpawner, *noStorageBox, *noGene, *noGeneId, *spawnFailed, *granted;
};
constexpr RecommendationLines kOffline{"[DbgHelperVesk] 未找到 SpawnManager，无法发放离线推荐道具",
                                       "[DbgHelperVesk] 未找到 StorageBoxController，无法发放离线推荐道具",
                                       "[DbgHelperVesk] 离线推荐模块没有返回可用 Gene",
                                       "[DbgHelperVesk] 离线推荐结果缺少有效 Gene ID",
                                       "[DbgHelperVesk] 生成离线推荐 Gene 失败: ",
                                       "[DbgHelperVesk] 已获得离线推荐道具: {0} | 总分={1:F2} | {2}"};
constexpr RecommendationLines kOnline{"[DbgHelperVesk] 未找到 SpawnManager，无法发放在线推荐道具",
                                      "[DbgHelperVesk] 未找到 StorageBoxController，无法发放在线推荐道具",
                                      "[DbgHelperVesk] 在线推荐模块没有返回可用 Gene",
                                      "[DbgHelperVesk] 在线推荐结果缺少有效 Gene ID",
                                      "[DbgHelperVesk] 生成在线推荐 Gene 失败: ",
                                      "[DbgHelperVesk] 已获得在线推荐道具: {0} | 总分={1:F2} | {2}"};

bool CanGrantRecommendation(const RecommendationLines& lines) {
    if (CanSpawnUnits()) return true;
    GameLog::LogWarning(SpawnManager::TryGetExisting() ? lines.noStorageBox : lines.noSpawner);
    return false;
}

void GrantRecommendation(const GeneRecommendationResult& result, const RecommendationLines& lines) {
    constexpr std::int32_t kReasonsInLog = 3;
    const auto& best = result.BestCandidate;
    if (!best || !best->GeneData) return GameLog::LogWarning(lines.noGene);
    if (best->GeneID.empty()) return GameLog::LogWarning(lines.noGeneId);
    if (!TrySpawnIntoHand(best->GeneID)) return GameLog::LogWarning(lines.spawnFailed + best->GeneID);
    GameLog::LogFormat(lines.granted, best->GeneID, best->TotalScore,
                       GeneRecommendationModule::BuildReasonSummary(&*best, kReasonsInLog));
    GameLog::LogInfo(GeneRecommendationModule::BuildStructuredDebugReport(&result, 0));
}

BuildTransferService::BuildData ResolveRecommendationBuildData(const std::string& code) {
    if (!code.empty()) {
        std::optional<BuildTransferService::BuildData> build;
        std::string error;
        if (BuildTransferService::TryDecodeBuildCodeToData(code, build, error)) return *std::move(build);
        GameLog::LogWarning("[DbgHelperVesk] 当前 Build码 解码失败，改为导出运行时盘面继续离线推荐: " +
                            error);
    }
    return BuildTransferService::ExportCurrentBuild();
}

SkillInventorySystem* Inventory() {
    const SkillUIManager* skills = SkillUIManager::TryGetExisting();
    return skills && SkillDataManager::TryGetExisting() ? skills->SkillInventorySystem() : nullptr;
}

// The enemies' traits follow the player's tokens.
void ChangeTokens(FunctionRef<void(ShopItemPool*)> change) {
    ShopItemPool* pool = ShopItemPool::TryFind();
    const std::int32_t version = pool ? pool->TokenStateVersion() : 0;
    change(pool);
    if (pool && pool->TokenStateVersion() != version) RefreshEnemyTagsAfterDebugTokenChange();
}

}  // namespace

void TrySpawnItemForPickup(const std::string& id, const std::string& itemType) {
    if (id.empty()) return;
    if (!CanSpawnUnits())
        return GameLog::LogWarning("[DbgHelperVesk] 缺少生成或储物箱管理器，无法获得 " + itemType + ": " +
                                   id);
    if (!TrySpawnIntoHand(id)) GameLog::LogWarning("[DbgHelperVesk] 生成 " + itemType + " 失败: " + id);
}

void SpawnSelectedTower(ConsoleState& state, int option) {
    TrySpawnItemForPickup(state.options.towers.Take(option), "Tower");
}

void SpawnSelectedGene(ConsoleState& state, int option) {
    TrySpawnItemForPickup(state.options.genes.Take(option), "Gene");
}

void TryDuplicateHeldItem() {
    const auto* hand = GridUnitPlaceHolder::TryGetExisting();
    if (!hand || !hand->IsHoldingUnit() || !CanSpawnUnits()) return;
    const std::string id = GridUnitManager::GetUnitID(hand->SelectedUnit());
    if (!StorageBoxController::IsTowerUnitId(id) && !StorageBoxController::IsGeneUnitId(id)) return;
    GridUnit* copy = SpawnUnit(id);
    if (copy && StorageBoxController::Instance()->Store(copy))
        GameLog::LogInfo("[DbgHelperVesk] 复制物品: " + id);
}

int OpenAllFieldClassifiedSafes() {
    const std::vector<GeneBase*> found = World::Current().FindAll<GeneBase>();
    int opened = 0;
    for (const auto& gene : std::vector<Ref<GeneBase>>(found.begin(), found.end()))
        if (gene && gene->EconomyCharge() && gene->EconomyCharge()->OpenSafe(&gene->Object())) ++opened;
    return opened;
}

void TryGrantOfflineRecommendedGene(ConsoleState& state) {
    if (!CanGrantRecommendation(kOffline)) return;
    const GeneRecommendationOptions options = RecommendationOptions();
    const auto build = ResolveRecommendationBuildData(state.buildCode);
    auto snapshot = BuildGeneRecommendationUtility::BuildSnapshotFromBuildData(&build, options);
    if (!snapshot) return GameLog::LogWarning("[DbgHelperVesk] BuildData 快照构建失败，无法发放离线推荐道具");
    GeneRecommendationResult result;
    result.Snapshot = *std::move(snapshot);
    result.Candidates =
        GeneRecommendationModule::RecommendGenes(result.Snapshot, &options, &result.FilterSummary);
    if (!result.Candidates.empty()) result.BestCandidate = result.Candidates.front();
    GrantRecommendation(result, kOffline);
}

void TryGrantOnlineRecommendedGene() {
    if (CanGrantRecommendation(kOnline))
        GrantRecommendation(GeneRecommendationModule::RecommendBestGene(RecommendationOptions()), kOnline);
}

bool TryGrantSkill(SkillDataSO* skill) {
    if (!skill || !Inventory()) return false;
    ChangeTokens([&](ShopItemPool*) {
        Inventory()->AddSkillItem(skill, 1);
        SkillEventManager::TriggerSkillEvent(ESkillTriggerType::OnLootGot);
    });
    GameLog::LogInfo("通过调试获得技能: " + skill->ID);
    return true;
}

void TryGrantSkillById(const std::string& id) {
    if (!IsBlank(id) && Inventory()) TryGrantSkill(SkillDataManager::Instance()->GetSkillData(id));
}

void GrantSkillAt(ConsoleState& state, int option) {
    TryGrantSkillById(state.options.skills.Take(option));
}

void GrantTokenAt(ConsoleState& state, int option) {
    TryGrantSkillById(state.options.tokens.Take(option));
}

void TryGrantAllPassiveSkills() {
    if (!Inventory()) return;
    const SkillDataManager& data = *SkillDataManager::Instance();
    std::vector<std::string> ids;
    for (const auto& [id, skill] : data.SkillDataDict()) ids.push_back(id);
    std::ranges::sort(ids, [](const auto& a, const auto& b) { return CompareForDisplay(a, b) < 0; });
    int granted = 0;
    for (const std::string& id : ids) {
        SkillDataSO* skill = data.GetSkillData(id);
        if (skill && skill->SkillType == ESkillType::Passive && !SkillInventorySystem::IsTokenSkill(skill) &&
            !Inventory()->GetSkillItemByID(id) && TryGrantSkill(skill))
            ++granted;
    }
    GameLog::LogFormat(granted == 0 ? "[DbgHelperVesk] 当前已拥有全部普通被动技能"
                                    : "[DbgHelperVesk] 已一键获得全部被动技能，新增 {0} 个",
                       granted);
}

void ClearAllTokens() {
    constexpr std::int32_t kEveryLevel = 99;
    if (!Inventory()) return;
    int removed = 0;
    ChangeTokens([&](ShopItemPool* pool) {
        for (const auto& [id, token] : SkillDataManager::Instance()->TokenDataDict()) {
            if (!Inventory()->HasSkillItem(token.Get())) continue;
            Inventory()->RemoveSkillItem(token.Get(), kEveryLevel);
            ++removed;
        }
        if (pool) pool->ResetTokenTagsToDefault();
    });
    GameLog::LogFormat("[DbgHelperVesk] 已清除 {0} 个信物", removed);
}

ChestOutcome TrySpawnCustomSkillChest(ConsoleState& state) {
    ConsoleOptions& options = state.options;
    options.EnsureSkillOptions();
    const SkillDataManager* data = SkillDataManager::TryGetExisting();
    if (!data) return ChestOutcome::NoSkillData;
    SkillSelectionRequest request;
    for (const int index : options.chestSkillIndices)
        if (SkillDataSO* skill =
                options.skills.Holds(index) ? data->GetSkillData(options.skills.IdAt(index)) : nullptr)
            request.options.emplace_back(skill);
    if (request.options.empty()) return ChestOutcome::NothingChosen;
    const Ref<SkillUIManager> skills = SkillUIManager::TryGetExisting();
    if (!skills || !skills->SkillSelectionSystem()) return ChestOutcome::NoSelectionWindow;
    request.onSelected = [skills](SkillDataSO* chosen) {
        if (skills) skills->CallSkillSelected(chosen);
    };
    skills->SkillSelectionSystem()->ShowSkillSelection(std::move(request));
    SkillEventManager::TriggerSkillEvent(ESkillTriggerType::OnLootChestSpawned);
    return ChestOutcome::Shown;
}

}  // namespace game::console
