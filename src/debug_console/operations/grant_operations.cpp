#include "catalog/records/skill_data.h"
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

// `source` is "离线" or "在线".
bool CanGrantRecommendation(const std::string& source) {
    if (CanSpawnUnits()) return true;
    Warn(Format("未找到 {0}，无法发放{1}推荐道具",
                SpawnManager::TryGetExisting() ? "StorageBoxController" : "SpawnManager", source));
    return false;
}

void GrantRecommendation(const GeneRecommendationResult& result, const std::string& source) {
    constexpr std::int32_t kReasonsInLog = 3;
    const auto& best = result.BestCandidate;
    if (!best || !best->GeneData) return Warn(source + "推荐模块没有返回可用 Gene");
    if (best->GeneID.empty()) return Warn(source + "推荐结果缺少有效 Gene ID");
    if (!TrySpawnIntoHand(best->GeneID)) return Warn("生成" + source + "推荐 Gene 失败: " + best->GeneID);
    Report(Format("已获得{0}推荐道具: {1} | 总分={2:F2} | {3}", source, best->GeneID, best->TotalScore,
                  GeneRecommendationModule::BuildReasonSummary(&*best, kReasonsInLog)));
    GameLog::LogInfo(GeneRecommendationModule::BuildStructuredDebugReport(&result, 0));
}

BuildTransferService::BuildData ResolveRecommendationBuildData(const std::string& code) {
    if (!code.empty()) {
        std::optional<BuildTransferService::BuildData> build;
        std::string error;
        if (BuildTransferService::TryDecodeBuildCodeToData(code, build, error)) return *std::move(build);
        Warn("当前 Build码 解码失败，改为导出运行时盘面继续离线推荐: " + error);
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
    if (!CanSpawnUnits()) return Warn("缺少生成或储物箱管理器，无法获得 " + itemType + ": " + id);
    if (!TrySpawnIntoHand(id)) Warn("生成 " + itemType + " 失败: " + id);
}

void TryDuplicateHeldItem() {
    const auto* hand = GridUnitPlaceHolder::TryGetExisting();
    if (!hand || !hand->IsHoldingUnit() || !CanSpawnUnits()) return;
    const std::string id = GridUnitManager::GetUnitID(hand->SelectedUnit());
    if (!StorageBoxController::IsTowerUnitId(id) && !StorageBoxController::IsGeneUnitId(id)) return;
    GridUnit* copy = SpawnUnit(id);
    if (copy && StorageBoxController::Instance()->Store(copy)) Report("复制物品: " + id);
}

int OpenAllFieldClassifiedSafes() {
    const std::vector<GeneBase*> found = World::Current().FindAll<GeneBase>();
    int opened = 0;
    for (const auto& gene : std::vector<Ref<GeneBase>>(found.begin(), found.end()))
        if (gene && gene->EconomyCharge() && gene->EconomyCharge()->OpenSafe(&gene->Object())) ++opened;
    return opened;
}

void TryGrantOfflineRecommendedGene(ConsoleState& state) {
    if (!CanGrantRecommendation("离线")) return;
    const GeneRecommendationOptions options = RecommendationOptions();
    const auto build = ResolveRecommendationBuildData(state.buildCode);
    auto snapshot = BuildGeneRecommendationUtility::BuildSnapshotFromBuildData(&build, options);
    if (!snapshot) return Warn("BuildData 快照构建失败，无法发放离线推荐道具");
    GeneRecommendationResult result;
    result.Snapshot = *std::move(snapshot);
    result.Candidates =
        GeneRecommendationModule::RecommendGenes(result.Snapshot, &options, &result.FilterSummary);
    if (!result.Candidates.empty()) result.BestCandidate = result.Candidates.front();
    GrantRecommendation(result, "离线");
}

void TryGrantOnlineRecommendedGene() {
    if (CanGrantRecommendation("在线"))
        GrantRecommendation(GeneRecommendationModule::RecommendBestGene(RecommendationOptions()), "在线");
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
    Report(granted == 0 ? "当前已拥有全部普通被动技能"
                        : Format("已一键获得全部被动技能，新增 {0} 个", granted));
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
    Report(Format("已清除 {0} 个信物", removed));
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
