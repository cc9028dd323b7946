#pragma once

#include "tutorials/first_run/tutorial_logic_base.h"

// The tutorials of the first four shops. Each keeps the fight sign away while it runs.
namespace game {

class StorageBoxItem;

class ShopTutorialLogic : public TutorialLogicBase {
public:
    // Real seconds for which a player who can afford nothing is still asked to buy.
    float coinAffordabilityFailSafeDelay = 2;

protected:
    explicit ShopTutorialLogic(std::int32_t round) : round_(round) {}
    // Stocks the shop; false when this run has no use for the tutorial.
    virtual bool Prepare() = 0;

    static void StockShop(std::vector<std::string> ids);
    // Pops up in the storage box, and sells for nothing. Null when none could be made.
    static StorageBoxItem* GrantTutorialCombineGene(const std::string& id);
    // Ends the step for a player who can afford nothing.
    void TryRegisterCoinAffordabilityFailSafe();
    void OnTutorialStart() override { TakeFightButton(); }

private:
    void SubscribeGameEvents(SubscriptionBag& whileEnabled) override;
    void OnLevelState(LevelState state, std::int32_t round) override;
    static bool CanAffordAnyShopItem();
    void TestAffordability();
    void CancelCoinAffordabilityFailSafe() { coinAffordabilityFailSafe_.Stop(); }

    std::int32_t round_;
    bool hasStartedTutorial_ = false;
    RoutineHandle coinAffordabilityFailSafe_;
};

// Buying a gun, and turning it.
class BasicOperationTutorialLogic : public ShopTutorialLogic {
public:
    std::string enterShopStepName = "商店介绍", placeTowerStepName = "物品放置指引",
                rotateTowerStepName = "旋转物品指引";

    BasicOperationTutorialLogic() : ShopTutorialLogic(0) {}

private:
    bool Prepare() override;
    void OnStepEnter(TutorialStep& step) override;
    void OnStepExit(TutorialStep& step) override;
    void CleanupAllHandlers() override;
    void OnTutorialStart() override;
    void OnRotated() { NextStep(); }
    std::vector<ScriptedStep> ScriptedSteps() const override {
        return {{enterShopStepName}, {placeTowerStepName}, {rotateTowerStepName}};
    }
};

// Genes and their links, the handbook and the ranking.
class LinkTutorialLogic : public ShopTutorialLogic {
public:
    std::string placeGeneStepName = "放置道具", geneAddLinkStepName = "规划防线";
    std::string openHandbookStepName = "打开图鉴", closeHandbookStepName = "关闭图鉴";
    std::string openRankingStepName = "点击排行榜", viewDamageNumberStepName = "查看伤害数字",
                closeRankingStepName = "关闭排行榜";

    LinkTutorialLogic() : ShopTutorialLogic(1) {}

private:
    bool Prepare() override;
    void OnStepEnter(TutorialStep& step) override;
    // Also the first time, for it is long; but not while the handbook or the ranking is open.
    bool OffersSkip(const TutorialStep& step) const override;
    std::vector<ScriptedStep> ScriptedSteps() const override {
        return {{placeGeneStepName},     {geneAddLinkStepName}, {openHandbookStepName},
                {closeHandbookStepName}, {openRankingStepName}, {viewDamageNumberStepName},
                {closeRankingStepName}};
    }
    void WaitForHandbook(bool toOpen);
    void PointAtRanking(TutorialStep& step);
    void StopWhenRankingCloses();
};

// The storage box, combining, and locking an offer.
class Wave3TutorialLogic : public ShopTutorialLogic {
public:
    static constexpr const char* TutorialGiftGeneIdA = "P_TransparentCrystal";
    static constexpr const char* TutorialGiftGeneIdB = "P_SparkleFiber";
    static constexpr float TutorialGiftSecondItemDelay = 0.75f;

    std::string storageboxStepName = "储藏箱提示", combineIntroStepName = "合成物品",
                combineStorageBoxItemsStepName = "合成储物箱物品", lockShopItemStepName = "锁定商店物品";

    Wave3TutorialLogic() : ShopTutorialLogic(2) {}

private:
    bool Prepare() override;
    void OnStepEnter(TutorialStep& step) override;
    void OnStepExit(TutorialStep& step) override;
    // The gifts are his either way.
    void CutShort() override;
    std::vector<ScriptedStep> ScriptedSteps() const override {
        return {{storageboxStepName},
                {combineIntroStepName, true},
                {combineStorageBoxItemsStepName},
                {lockShopItemStepName}};
    }
    // Empty when no recipe joins the two gifts.
    static std::string ResolveCombineGeneResultId();
    void EnterCombineStep(TutorialStep& step);
    void GiveNextGift();
    void ReplaceUsedGifts();
    void EnterLockStep(TutorialStep& step);
    void TryAutoCompleteLockShopItemStep(const TutorialStep& step);
    void ApplyLockShopItemHighlight(const TutorialStep& step, bool isOn) const;

    std::size_t givenGifts_ = 0;
};

// Gives the run's one free connector.
class ConnectorTutorialLogic : public ShopTutorialLogic {
public:
    static constexpr const char* TutorialGiftConnectorId = "P_Connector1";

    std::string connectorPlacementStepName = "连接道具与枪械";

    ConnectorTutorialLogic() : ShopTutorialLogic(3) {}

private:
    bool Prepare() override;
    void OnStepEnter(TutorialStep& step) override;
    std::vector<ScriptedStep> ScriptedSteps() const override { return {{connectorPlacementStepName, true}}; }
};

}  // namespace game
