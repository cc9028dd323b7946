// The way from a fresh profile to a full camp, in short. `autoplay journey` goes all of it by playing alone.

#include "camp/npcs/camp_npc_controller.h"
#include "economy/currency_manager.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "meta/skin_selection_catalog.h"
#include "run/loop/level_manager.h"
#include "run/loop/transition_manager.h"
#include "testing/camp_goods.h"
#include "testing/camp_visitor.h"
#include "testing/machine_player.h"
#include "testing/play_camp.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"
#include "testing/play_shop.h"
#include "tutorials/guide_system_toggle_resolver.h"

#include <gmock/gmock.h>

namespace game {
namespace {

class Journey : public PlayFixture {
protected:
    // Every fight is won at once, so that the way doesn't depend on the balance, and `crystals` stands for
    // the drops. The dragon falls as soon as `isEnough` holds.
    void HurryRun(std::int32_t crystals, FunctionRef<bool()> isEnough) {
        visitor_.SetOut({});
        CurrencyManager::Instance()->GetCurrency(crystals);
        while (LevelManager::CurrentState() != LevelState::Settlement) {
            WaitForShop(*this);
            StartFight(*this);
            isEnough() ? DragonUnit().Get<TowerBase>().Dead() : WinFight(*this);
            player_.PlayToShopOrEnd();
        }
        player_.LeaveSettlement();
    }

    MachinePlayer player_{*this, 1};
    CampVisitor visitor_{*this, player_};
};

TEST_F(Journey, TheSmithIsFoundInTheSecondRunAndForgesAtHome) {
    const UnwatchedTime wait(*this);
    StartAtTitle(*this, {}, true);
    GuideSystemToggleResolver::MarkTutorialCompletedAndSave();
    Click(Find("Entries/Start"));
    WaitForScene(*this, TransitionManager::Instance()->campIndex);
    visitor_.HearGuides();

    const auto isRescued = [] { return InRunEventPersistence::IsNpcRescued("BlackSmith"); };
    HurryRun(200, [] { return true; });
    EXPECT_EQ(CampNpcController::Find("BlackSmith"), nullptr);
    HurryRun(200, isRescued);
    ASSERT_TRUE(isRescued());
    visitor_.HearEverybody();
    visitor_.BuyGoods();
    EXPECT_THAT(CampGoods::OfProfile().had,
                testing::IsSupersetOf({"BlackSmith", "BlackSmith's facility", "Bow"}));
}

TEST_F(Journey, AllThatHasAPriceIsSoldToOneWhoComesOnFoot) {
    const UnwatchedTime wait(*this);
    // A purse holds less than all of it costs, and weapons wait for their altars.
    for (int visit = 0; visit < 2; ++visit) {
        StartInFullCamp(*this, true, CurrencyManager().currencyRange.y);
        visitor_.BuyLands();
        visitor_.BuyGoods();
        visitor_.Rest();
    }
    std::vector<std::string> earnedInRuns{"NoConnector", "Survivor", "Pure"};
    for (const SkinDefinition& skin : SkinSelectionCatalog::Load()->definitions)
        if (!skin.achievementKey.empty()) earnedInRuns.push_back(skin.id);
    EXPECT_EQ(CampGoods::OfProfile().wanted, earnedInRuns);
}

}  // namespace
}  // namespace game
