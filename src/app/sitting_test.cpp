// Nothing of a run may stay behind in the next one.

#include "engine/storage/persistent_directory.h"
#include "engine/storage/preferences.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "run/loop/level_manager.h"
#include "run/loop/transition_manager.h"
#include "skills/hud/skill_inventory_system.h"
#include "skills/skill_data_manager.h"
#include "skills/skill_manager.h"
#include "testing/machine_player.h"
#include "testing/play_camp.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"
#include "testing/play_shop.h"
#include "testing/play_skills.h"
#include "testing/play_texts.h"
#include "testing/play_units.h"

#include <filesystem>

namespace game {
namespace {

// The helpers hand the game on to one another: SetOut goes from the camp to a run's first shop,
// and PlayWithEverySkillAndLose ends by leaving the settlement, so that SetOut can be called
// again.
class Sitting : public PlayFixture {
protected:
    // Every run has the same luck.
    void SetOut() {
        OpenTeleporter(*this);
        PressKey(key::kReturn);
        const TransitionManager& scenes = *TransitionManager::Instance();
        // The condition sets the shared generator anew every time it is checked. However many
        // numbers the camp and the change of scene drew, the run goes on from seed 7.
        ASSERT_TRUE(RunUntil([&] {
            Random::Shared() = Random(7);
            return scenes.CurSceneIndex() == scenes.gameplayIndex;
        }));
        WaitForShop(*this);
    }
    std::vector<std::set<std::string>> LookAtShopAndFight() {
        SetOut();
        // The pointer rests at the same place before both looks, so that hovering can't make two
        // runs differ.
        MoveTo(Aim::OnScreen({1, 1}));
        Run(2);
        std::vector<std::set<std::string>> seen{ThingsOnScreen(*this)};
        StartFight(*this);
        MoveTo(Aim::OnScreen({1, 1}));
        Run(2);
        seen.push_back(ThingsOnScreen(*this));
        return seen;
    }
    void PlayWithEverySkillAndLose() {
        SetOut();
        for (const std::string& id : SkillManager::Instance()->SkillDataManager()->GetAllSkillsID())
            Find<SkillInventorySystem>().AddSkillItem(&SkillRecord(id), 1);
        Click(Find("Buttons/SpeedButton"));
        StartFight(*this);
        Run(4);
        // Some of the skills save him a few times.
        ASSERT_TRUE(RunUntil([] {
            // Each check strikes again until the run is being settled, since one blow may not be
            // the last.
            if (!LevelManager::IsRunBeingSettled()) Hurt(DragonUnit().Get<TowerBase>(), 1'000'000);
            return LevelManager::IsRunBeingSettled();
        }));
        MachinePlayer(*this, 1).LeaveSettlement();
    }
};

// Plays a run to defeat and looks at the one after it, then starts the game again from a profile
// copied between the two and looks once more. The seed is the same, so a difference points to
// something that outlived the first run in memory.
TEST_F(Sitting, TheSecondRunLooksAsInAFreshlyStartedGame) {
    StartInCamp(*this);
    ASSERT_NO_FATAL_FAILURE(PlayWithEverySkillAndLose());

    // The profile remembers the second run too, so the fresh game gets a copy from before it.
    Preferences::Shared().Flush();
    const FilePath profile = PersistentDirectory();
    const TemporaryDataFolder copy;
    std::filesystem::copy(profile, copy.Path(), std::filesystem::copy_options::recursive);
    // The second run goes on with the original profile; the copy stays as it was until the fresh
    // game opens it.
    SetPersistentDirectory(profile);
    const auto second = LookAtShopAndFight();

    // Quitting comes before the change of folder, so that the game still running doesn't go on
    // with the copy.
    Quit();
    SetPersistentDirectory(copy.Path());
    StartInCamp(*this);
    const auto fresh = LookAtShopAndFight();
    // Index 0 is the shop and 1 the fight, in the order in which LookAtShopAndFight stored them.
    EXPECT_EQ(DescribeDifferences(fresh[0], second[0]), "");
    EXPECT_EQ(DescribeDifferences(fresh[1], second[1]), "");
    // Before its folder goes.
    Quit();
}

}  // namespace
}  // namespace game
