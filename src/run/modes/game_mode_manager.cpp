#include "run/modes/game_mode_manager.h"

#include <algorithm>

#include "catalog/black_board/game_black_board.h"
#include "catalog/records/skill_data.h"
#include "economy/shop_controller.h"
#include "economy/shop_item_pool.h"
#include "engine/base/text.h"
#include "engine/registry/register.h"
#include "mechanics/links/connector_runtime_service.h"
#include "run/modes/gameplay_scene_entry.h"
#include "skills/skill_manager.h"

namespace game {

// Keeps the skills that are about connectors out of the chests.
class DisableConnectorSkillsEffect final : public GameModeEffect {
public:
    std::vector<std::string> DisabledSkillIds;

    void Apply(const GameModeContext& context) override {
        if (!context.skillManager)
            return GameLog::LogWarning(
                "[GameMode] NoConnector: 缺少当前场景 SkillManager，连接器技能过滤未启用。");
        context.skillManager->RegisterRuntimeSkillFilter(
            this, [this](const SkillDataSO& skill) { return AllowSkill(skill); });
        GameLog::LogInfo("[GameMode] NoConnector: 连接器相关技能 已禁用");
    }
    void Revert(const GameModeContext& context) override {
        if (context.skillManager) context.skillManager->UnregisterRuntimeSkillFilter(this);
    }

private:
    bool AllowSkill(const SkillDataSO& skill) const {
        const auto namesIt = [&](const std::string& id) {
            return !id.empty() && EqualsIgnoringCase(id, skill.ID);
        };
        return std::ranges::none_of(DisabledSkillIds, namesIt) && !IsConnectorRelatedSkill(skill);
    }
    static bool IsConnectorRelatedSkill(const SkillDataSO& skill) {
        if (skill.ID == "S_TwinStars" || std::ranges::count(skill.ItemTags, EItemTag::Connect) > 0)
            return true;
        for (const std::string* text : {&skill.ID, &skill.Name, &skill.Description, &skill.SkillClassName})
            if (ContainsIgnoringCase(*text, "Connector") || ContainsIgnoringCase(*text, "连接器"))
                return true;
        return false;
    }
};

class RemoveConnectorsFromShopEffect final : public GameModeEffect {
public:
    void Apply(const GameModeContext& context) override {
        if (!context.shopItemPool)
            return GameLog::LogWarning(
                "[GameMode] NoConnector: 缺少当前场景 ShopItemPool，商店连接器过滤未启用。");
        context.shopItemPool->RegisterRuntimeItemFilter(
            this, [excluded = NoConnectorModeRules::BuildExcludedItemIds()](const std::string& id) {
                return !id.empty() && !excluded.Contains(id);
            });
        GameLog::LogInfo("[GameMode] NoConnector: 商店连接器过滤 已启用");
    }
    void Revert(const GameModeContext& context) override {
        if (context.shopItemPool) context.shopItemPool->UnregisterRuntimeItemFilter(this);
    }
};

// The shop offers only what the player has picked at the teleporter, also what it never sells otherwise.
class PureModeShopWhitelistEffect final : public GameModeEffect {
public:
    std::int32_t MinSelectCount = 6;
    std::int32_t MaxSelectCount = 12;
    std::int32_t ShopSlotCount = 6;

    void Apply(const GameModeContext& context) override {
        const OrderedSet<std::string> picks = ReadPicks();
        const auto count = static_cast<std::int32_t>(picks.size());
        if (count < MinSelectCount || count > MaxSelectCount)
            return GameLog::LogWarningFormat(
                "[GameMode] Pure: 选择数量非法，期望 {0}-{1} 个，实际 {2} 个。商店白名单未启用。",
                MinSelectCount, MaxSelectCount, count);
        ShopItemPool* pool = context.shopItemPool.Get();
        if (!pool)
            return GameLog::LogWarning("[GameMode] Pure: 缺少当前场景 ShopItemPool，商店白名单未启用。");

        const auto isSelectedItem = [picks](const std::string& id) { return picks.Contains(id); };
        pool->RegisterRuntimeItemFilter(this, isSelectedItem);
        pool->RegisterRuntimeUnsellableAllowance(this, isSelectedItem);
        pool->RegisterRuntimeIgnoreTokenRule(this);
        // The mode is applied once more as the scene fades in, and must not take the offers away that the
        // shop has opened with.
        auto* shop = context.shopController.Get();
        const auto offered = shop ? shop->GetCurrentShopItemIdsExcept(nullptr) : OrderedSet<std::string>();
        if (shop && shop->IsOpen() && !std::ranges::all_of(offered, isSelectedItem))
            shop->RefreshAllShopItems();
        GameLog::LogFormat("[GameMode] Pure: 商店白名单刷新 已启用，候选 {0} 个，商店栏位 {1}", count,
                           ShopSlotCount);
    }
    void Revert(const GameModeContext& context) override {
        if (!context.shopItemPool) return;
        context.shopItemPool->UnregisterRuntimeItemFilter(this);
        context.shopItemPool->UnregisterRuntimeUnsellableAllowance(this);
        context.shopItemPool->UnregisterRuntimeIgnoreTokenRule(this);
    }

private:
    static OrderedSet<std::string> ReadPicks() {
        OrderedSet<std::string> picks;
        if (const GameBlackBoard* board = GameBlackBoard::TryGetExisting())
            for (const std::string& id : board->GetPureModeSelectedItemIds())
                if (!id.empty()) picks.Add(id);
        return picks;
    }
};

// These two only announce themselves: no mode of the teleporter has their rules.
class BloodCrystalDropMultiplierEffect final : public GameModeEffect {
public:
    float Multiplier = 1.5f;

    void Apply(const GameModeContext&) override {
        GameLog::LogFormat("[GameMode] 能源水晶掉落概率 x{0} 已启用 (待实现)", Multiplier);
    }
    void Revert(const GameModeContext&) override {}
};

class ConveyorModeRulesEffect final : public GameModeEffect {
public:
    std::int32_t ShopFixedItemCount = 6;

    void Apply(const GameModeContext&) override {
        GameLog::LogInfo("[GameMode] Conveyor: 传送带规则集合 已启用 (待实现)");
    }
    void Revert(const GameModeContext&) override {}
};

REGISTER_TYPE(GameModeManager).Field("profile", &GameModeManager::profile);
REGISTER_TYPE(GameModeProfile).Field("Modes", &GameModeProfile::Modes);
REGISTER_TYPE(GameModeData)
    .Field("Mode", &GameModeData::Mode)
    .Field("DisplayName", &GameModeData::DisplayName)
    .Field("Description", &GameModeData::Description)
    .Field("EntryBloodCrystalCost", &GameModeData::EntryBloodCrystalCost)
    .Field("Effects", &GameModeData::Effects);
REGISTER_TYPE(DisableConnectorSkillsEffect)
    .Field("DisabledSkillIds", &DisableConnectorSkillsEffect::DisabledSkillIds);
REGISTER_TYPE(RemoveConnectorsFromShopEffect);
REGISTER_TYPE(PureModeShopWhitelistEffect)
    .Field("MinSelectCount", &PureModeShopWhitelistEffect::MinSelectCount)
    .Field("MaxSelectCount", &PureModeShopWhitelistEffect::MaxSelectCount)
    .Field("ShopSlotCount", &PureModeShopWhitelistEffect::ShopSlotCount);
REGISTER_TYPE(BloodCrystalDropMultiplierEffect)
    .Field("Multiplier", &BloodCrystalDropMultiplierEffect::Multiplier);
REGISTER_TYPE(ConveyorModeRulesEffect)
    .Field("ShopFixedItemCount", &ConveyorModeRulesEffect::ShopFixedItemCount);

OrderedSet<std::string> NoConnectorModeRules::BuildExcludedItemIds() {
    OrderedMap<std::string, std::vector<std::string>> recipes;
    if (const GameBlackBoard* board = GameBlackBoard::TryGetExisting()) {
        for (const std::string& id : board->GetAllGenesID())
            recipes[id] = board->GetGeneData(id)->CombFormula;
        for (const std::string& id : board->GetAllTowersID())
            recipes[id] = board->GetTowerData(id)->CombFormula;
    }
    OrderedSet<std::string> excluded;
    for (const auto& [id, ingredients] : recipes) {
        if (ConnectorRules::MakesConnectors(id)) excluded.Add(id);
        for (const std::string& ingredient : ingredients)
            if (ConnectorRules::MakesConnectors(ingredient)) excluded.Add(ingredient);
    }
    const auto isExcluded = [&](const std::string& id) { return excluded.Contains(id); };
    for (std::size_t known = 0; known != excluded.size();) {
        known = excluded.size();
        for (const auto& [id, ingredients] : recipes)
            if (std::ranges::any_of(ingredients, isExcluded)) excluded.Add(id);
    }
    return excluded;
}

void GameModeContext::Init() {
    if (!shopController) shopController = ShopController::TryGetExisting();
    if (!shopItemPool && shopController)
        shopItemPool = shopController->Object().TryGetBelow<ShopItemPool>(true);
    if (!skillManager) skillManager = SkillManager::TryGetExisting();
}

GameModeData* GameModeProfile::Get(EGameMode mode) const {
    const auto found =
        std::ranges::find_if(Modes, [&](const auto& data) { return data && data->Mode == mode; });
    return found != Modes.end() ? found->Get() : nullptr;
}

void GameModeManager::OnEnable() {
    ListenForGameplayScene(World(), sceneEvents_, [this] { Init(true); });
}

void GameModeManager::Init(bool forceReapply) {
    const GameBlackBoard* board = GameBlackBoard::TryGetExisting();
    const EGameMode chosen = board ? board->GetGameMode() : EGameMode::Standard;
    if (forceReapply && applied_ && chosen == currentMode_) RevertCurrent();
    SetMode(chosen);
}

void GameModeManager::SetMode(EGameMode mode) {
    const bool isNew = !applied_ || mode != currentMode_;
    if (isNew) {
        RevertCurrent();
        GameModeData* data = profile ? profile->Get(mode) : nullptr;
        if (!profile)
            GameLog::LogWarningFormat(
                "[GameModeManager] 未配置 GameModeProfile，模式 {0} 将按无额外效果处理。", EnumName(mode));
        else if (!data)
            GameLog::LogWarningFormat("[GameModeManager] Profile 中未找到模式 {0} 的配置，按无效果处理。",
                                      EnumName(mode));
        context_.Init();
        if (data)
            for (const auto& effect : data->Effects) RunEffect(effect.Get(), &GameModeEffect::Apply, "Apply");
        currentModeData_ = data;
        currentMode_ = mode;
        applied_ = true;
    }
    if (auto* board = GameBlackBoard::TryGetExisting()) board->SetGameMode(mode);
    if (isNew) OnModeApplied.Raise(mode);
}

void GameModeManager::RevertCurrent() {
    applied_ = false;
    const Ref<GameModeData> data = std::exchange(currentModeData_, nullptr);
    if (!data) return;
    for (auto effect = data->Effects.rbegin(); effect != data->Effects.rend(); ++effect)
        RunEffect(effect->Get(), &GameModeEffect::Revert, "Revert");
}

void GameModeManager::RunEffect(GameModeEffect* effect, void (GameModeEffect::*step)(const GameModeContext&),
                                std::string_view stepName) {
    if (!effect) return;
    try {
        (effect->*step)(context_);
    } catch (...) {
        GameLog::LogErrorFormat("[GameModeManager] {0} 失败: {1} -> {2}", stepName, effect->AssetName(),
                                DescribeFailure(std::current_exception()));
    }
}

}  // namespace game
