// From a fresh profile to a camp that has nothing left to sell. Nothing is written to the save by hand:
// people are met and guarded in runs, crystals come home through the settlement, and goods are bought with
// the pointer.

#include "camp/altars/weapon_stand.h"
#include "camp/altars/weapon_token_panel.h"
#include "camp/npcs/camp_npc_controller.h"
#include "camp/npcs/camp_npc_function_unlock_panel.h"
#include "economy/currency_manager.h"
#include "engine/base/test_mode.h"
#include "engine/bodies/collider.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "meta/achievements/achievement_manager.h"
#include "meta/skin_selection_panel.h"
#include "meta/skin_selection_save_service.h"
#include "meta/unlocks/meta_progress_panel.h"
#include "meta/unlocks/open_item_unlocker.h"
#include "run/loop/level_manager.h"
#include "run/loop/transition_manager.h"
#include "testing/machine_player.h"
#include "testing/play_camp.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_profile.h"
#include "testing/play_run.h"
#include "testing/play_shop.h"
#include "tutorials/guide_system_toggle_resolver.h"

namespace game {
namespace {

using Rescues = InRunEventPersistence;

class Journey : public PlayFixture {
protected:
    void SetUp() override {
        StartAtTitle(*this, {}, true);
        GuideSystemToggleResolver::MarkTutorialCompletedAndSave();
        Click(Find("Entries/Start"));
        WaitForScene(*this, TransitionManager::Instance()->campIndex);
        for (const AreaTrigger* area : World().FindAll<AreaTrigger>())
            if (area->TriggerID().ends_with("Guide") || area->TriggerID() == "ItemUnlock") {
                PutPrincessAt(*this, area->Get<Collider>().Bounds().center.XY());
                WaitForControls();
            }
    }

    static std::int32_t Crystals() { return CurrencyManager::Instance()->Currency(); }
    static bool IsIn(LevelState state) { return LevelManager::CurrentState() == state; }

    void WaitForControls() {
        Run(0.3);
        if (!RunUntil([] { return !IsCampInteractionBlocked(); }, 90)) {
            SavePicture("journey_stuck");
            ThrowInvalidOperation("The controls don't come back.");
        }
        Run(0.3);
    }

    // ---- runs

    void PlayRun() {
        SetOut(*this, {});
        MachinePlayer player(*this, ++runs_, PlayerSkill::Good);
        while (player.PlayRound()) continue;
        player.LeaveSettlement();
    }

    // Every fight is won at once, so that the way doesn't depend on the balance. `crystals` stands for the
    // drops of many runs. The dragon falls as soon as `isEnough` holds.
    void HurryRun(
        const RunChoice& choice, std::int32_t crystals, FunctionRef<bool()> isEnough = [] { return false; }) {
        SetOut(*this, choice);
        MachinePlayer player(*this, ++runs_);
        CurrencyManager::Instance()->GetCurrency(crystals);
        while (!IsIn(LevelState::Settlement)) {
            WaitForShop(*this);
            StartFight(*this);
            isEnough() ? DragonUnit().Get<TowerBase>().Dead() : WinFight(*this);
            player.PlayToShopOrEnd();
        }
        player.LeaveSettlement();
    }

    // ---- the camp

    void HearEverybody() {
        for (const CampNpcController* npc : World().FindAll<CampNpcController>())
            for (int talk = 0; talk < 3 && npc->ShouldShowExclamation(); ++talk) {
                TalkTo(*this, npc->NpcId());
                const auto* request = World().FindFirst<CampNpcFunctionUnlockPanel>();
                const bool asks = request && request->IsOpen();
                if (asks && request->confirmButton->IsInteractable()) {
                    Click(*request->confirmButton);
                    Run(1);
                } else if (asks) {
                    PressKey(key::kEscape);
                }
                WaitForControls();
                EXPECT_TRUE(RunUntil([&] { return !npc->IsBusy(); }));
            }
    }

    void StandAt(const WeaponStand& altar) {
        PutPrincessAt(*this, altar.Transform().Position().XY() - Vector2{0, 0.5f});
    }

    void RepairAltars() {
        for (const WeaponStand* altar : WeaponStand::GetOrderedStands()) {
            if (altar->CanRepair()) {
                StandAt(*altar);
                PressKey('e');
                WaitForControls();
            }
            if (altar->IsBroken()) wanted_.push_back(altar->AltarId() + " altar");
        }
    }

    UnlockWindow& OpenWindow() {
        for (UnlockWindow* window : World().FindAll<UnlockWindow>())
            if (window->IsOpen()) return *window;
        ThrowInvalidOperation("No window is open.");
    }

    void BuyListed(UnlockWindow& window, FunctionRef<void()> open) {
        std::vector<std::string> ids;
        for (const UnlockCard* card : window.Object().GetAllBelow<UnlockCard>())
            if (!card->Id.empty()) ids.push_back(card->Id);
        EXPECT_FALSE(ids.empty());
        const Button& buy = *window.unlockButton;
        for (const std::string& id : ids) {
            for (window.Select(id); buy.IsActiveAndEnabled() && buy.IsInteractable(); window.Select(id)) {
                const std::int32_t before = Crystals();
                Click(buy);
                if (Crystals() >= before) ThrowInvalidOperation(id + " is offered but not sold.");
                if (window.IsOpen() && !GameplayInputGate::IsLocked()) continue;
                // The smith goes to his anvil.
                WaitForControls();
                open();
            }
            if (buy.IsActiveAndEnabled()) wanted_.push_back(id);
        }
    }

    void Shop(FunctionRef<void()> open) {
        open();
        UnlockWindow& window = OpenWindow();
        auto* pages = dynamic_cast<MetaProgressPanel*>(&window);
        do {
            BuyListed(window, open);
            if (pages) Click(*pages->rightArrowButton);
        } while (pages && pages->Page() != 1);
        PressKey(key::kEscape);
        WaitForControls();
    }

    void BuySkins() {
        TalkTo(*this, "Illusionist");
        const auto& wardrobe = Find<SkinSelectionPanel>();
        for (const Ref<Button>& tab : {wardrobe.dragonTab, wardrobe.princessTab}) {
            Click(*tab);
            for (std::size_t page = 0; page < SkinSelectionCatalog::Load()->definitions.size(); ++page) {
                Run(0.3);
                if (wardrobe.actionButton->IsInteractable()) Click(*wardrobe.actionButton);
                Click(*wardrobe.nextPageButton);
            }
        }
        PressKey(key::kEscape);
        WaitForControls();
    }

    // Buys what it can, and notes the rest in `wanted_`.
    void VisitCamp() {
        wanted_.clear();
        HearEverybody();
        for (const InRunEventDefinition& event : InRunEventCatalog::All())
            if (!Rescues::IsCampIntroductionCompleted(event.NpcId) ||
                !Rescues::IsNpcFunctionUnlocked(event.NpcId))
                wanted_.push_back(event.NpcId);
        RepairAltars();
        for (const char* keeper : {"BlackSmith", "Antiquarian", "Mage"})
            if (Rescues::IsNpcFunctionUnlocked(keeper)) Shop([&] { TalkTo(*this, keeper); });
        if (Rescues::IsAssistantRobotAvailable()) Shop([&] { TalkTo(*this, "AssistantRobot"); });
        if (Rescues::IsAssistantRobotBoxInteractionUnlocked())
            Shop([&] { Use(*this, Find<CampWeaponSkillBox>()); });
        else
            wanted_.emplace_back("the robot's box");
        Shop([&] { Use(*this, Find<OpenItemUnlocker>()); });
        if (Rescues::IsNpcFunctionUnlocked("Illusionist")) BuySkins();
        for (const SkinDefinition& skin : SkinSelectionCatalog::Load()->definitions)
            if (!SkinSelectionSaveService::IsOwned(&skin)) wanted_.push_back(skin.id);
    }

    // False while no altar gives it.
    bool TryTake(const char* weapon) {
        const WeaponStand* altar = WeaponStand::FindByWeaponId(weapon);
        if (!altar || !altar->CanTakeWeapon()) return altar && altar->IsTaken();
        StandAt(*altar);
        PressKey('e');
        return altar->IsTaken();
    }

    bool IsWanted(std::string_view what) const { return std::ranges::count(wanted_, what) > 0; }

    std::vector<std::string> wanted_;
    std::uint64_t runs_ = 0;
};

TEST_F(Journey, TheSmithIsFoundInTheSecondRunAndForgesAtHome) {
    const auto isRescued = [] { return Rescues::IsNpcRescued("BlackSmith"); };
    HurryRun({}, 200, [] { return true; });
    EXPECT_EQ(CampNpcController::Find("BlackSmith"), nullptr);
    HurryRun({}, 200, isRescued);
    ASSERT_TRUE(isRescued());
    VisitCamp();
    EXPECT_FALSE(IsWanted("BlackSmith"));
    EXPECT_NE(WeaponStand::FindByWeaponId("Bow"), nullptr);
}

TEST_F(Journey, EverybodyComesAndEverythingIsBought) {
    if (!LongTests()) GTEST_SKIP() << "It takes dozens of runs.";
    // These three are counted over all runs, won or lost.
    const auto hasDiligenceSkins = [] {
        using enum AchievementKey;
        return std::ranges::all_of(
            std::array{Kill5000Enemies, Spend1000Gold, TotalCombine50},
            [](AchievementKey key) { return AchievementManager::IsAchievementCompleted(key); });
    };
    while (!hasDiligenceSkins()) {
        ASSERT_LT(runs_, 60u);
        PlayRun();
        VisitCamp();
    }
    const std::uint64_t playedRuns = runs_;
    for (int hurried = 0; hurried < 12 && !wanted_.empty(); ++hurried) {
        const char* weapon = hurried % 2 == 0 ? "SwordAndShield" : "MagicWand";
        TryTake(weapon);
        HurryRun({.tier = std::min(hurried, 1)}, 3000);
        VisitCamp();
    }
    EXPECT_EQ(wanted_, std::vector<std::string>());
    RecordProperty("runs", Format("{0} played, {1} hurried", playedRuns, runs_ - playedRuns));

    // Nothing of it was only in memory.
    StartInCamp(*this);
    const std::int32_t crystals = Crystals();
    VisitCamp();
    EXPECT_EQ(wanted_, std::vector<std::string>());
    EXPECT_EQ(Crystals(), crystals);
    SavePicture("camp_after_journey");
}

}  // namespace
}  // namespace game
