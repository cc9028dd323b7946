// Each dish is measured twice in a real fight, without it and with it.

#include "camp/camp_food_run_effect_controller.h"
#include "camp/food/camp_food_pickup.h"
#include "camp/npcs/camp_npc_controller.h"
#include "economy/coin_manager.h"
#include "field/bullets/bullet_runtime.h"
#include "field/entities/obstacle_base.h"
#include "field/entities/player_controller.h"
#include "meta/achievement_events.h"
#include "skills/skill.h"
#include "testing/play_camp.h"
#include "testing/play_mechanisms.h"
#include "testing/play_profile.h"
#include "testing/play_run.h"
#include "testing/play_skills.h"
#include "testing/play_units.h"

namespace game {
namespace {

using enum CampFoodType;

// The measures run in the order of their list, first all without a dish and then each with its
// own. So a measure has to build its scene anew and must not count on what the one before it left
// behind.
class Dishes : public MechanismFixture {
protected:
    struct Trial {
        CampFoodType dish;
        // Higher with the dish.
        std::function<double()> measure;
    };

    // A dish can be replaced but not taken away, so all go without one first.
    void Compare(const std::vector<Trial>& trials) {
        // One baseline for each row, in the same order as the trials. A second Compare in a test
        // takes its baselines with whatever dish is active by then.
        std::vector<double> without;
        for (const Trial& trial : trials) without.push_back(trial.measure());
        for (std::size_t row = 0; row < trials.size(); ++row) {
            std::string message;
            // A dish that cannot be set ends the comparison, as the second measure would then say
            // nothing about it.
            ASSERT_TRUE(Find<CampFoodRunEffectController>().DebugSetActiveFood(trials[row].dish, message));
            EXPECT_GT(trials[row].measure(), without[row])
                << "row " << row << ", " << EnumName(trials[row].dish);
        }
    }

    // It is set down after the meal, like one that is bought in a later shop.
    TowerBase& NewGun() {
        ClearField();
        TowerBase& gun = Tower({"T_TestGun"});
        // It got its share under its former record; a neighbour has the dish handed out again.
        Plain({9, 0});
        return gun;
    }
    // Reads the loss at the first moment there is one. A target that is not hit within the limit
    // of 1.5 scores 0, so this also tells whether a shot arrives at all.
    double DamageOfOneShot(const EnemyBase& target) {
        return RunUntil([&] { return HealthLost(target) > 0; }, 1.5) ? static_cast<double>(HealthLost(target))
                                                                     : 0;
    }
};

TEST_F(Dishes, ThoseForTowersChangeTheirShots) {
    Fight();
    Compare({
        {HeartySkewer,
         [&] {
             // This row is about reach: if the gun cannot hit at 4.9 without the dish, the
             // baseline is 0 and any hit with it passes.
             return DamageOfOneShot(DummyNear(NewGun(), {4.9f, 0}));
         }},
        {Sashimi, [&] { return DamageOfOneShot(DummyNear(NewGun())); }},
        {SpicyCrayfish,
         [&] {
             // Only the loss of the second dummy counts. Shots that spend themselves on the first
             // one score 0.
             const TowerBase& gun = NewGun();
             DummyNear(gun);
             return DamageOfOneShot(DummyNear(gun, {-2, 0.9f}));
         }},
        {Salad,
         [&] {
             // Keeps the highest stack that was reported during the shot. The damage itself is
             // dropped here, and the call only lets the fight run until the hit.
             std::int32_t most = 0;
             const Subscription poison = AchievementEvents::OnPoisonStackChanged.Subscribe(
                 [&](EnemyBase*, std::int32_t stacks) { most = std::max(most, stacks); });
             DamageOfOneShot(DummyNear(NewGun()));
             return most;
         }},
        {SlowCookedSoup,
         [&] {
             TowerBase& gun = NewGun();
             // The wound has to leave the gun at 50 or less, or the wait would succeed at once
             // without the dish too. True counts as 1 and false as 0, so the row passes only if
             // the gun heals with the dish alone.
             Hurt(gun, 50);
             DummyNear(gun);
             return RunUntil([&] { return gun.Hp() > 50; }, 20);
         }},
        {PopRocks,
         [&] {
             // The shot goes left, at somebody who is gone when it arrives.
             EnemyBase& target = DummyNear(NewGun(), {-3, 0});
             // The target may go only once the shot is under way, or there would be nothing left
             // to shoot at. As the shot starts to the left, a direction with x above 0 means that
             // it has turned round.
             EXPECT_TRUE(RunUntil([] { return !Bullets().empty(); }));
             target.Recycle();
             return RunUntil([] { return !Bullets().empty() && Bullets().front()->Motion.Direction.x > 0; },
                             3);
         }},
    });
}

TEST_F(Dishes, ThoseForThePrincessChangeHerPaceShotsAndSkills) {
    const Skill& kit = GrantSkill(*this, "S_FirstAidKit");
    Compare({{MushroomSoup, [&] { return kit.UseTimes(); }}});
    StartQuietFight(*this, "Gun");
    PlayerController& princess = *PlayerController::MainPlayer();
    // She starts from the same place and walks right for the same time, so the x where she ends
    // stands for her speed.
    const auto pace = [&] {
        ClearField();
        princess.TeleportTo({-4, 2});
        HoldKey('d');
        Run(0.3);
        ReleaseKey('d');
        return princess.Transform().Position().x;
    };
    const auto target = [&]() -> EnemyBase& {
        ClearField();
        princess.TeleportTo({-3, 2});
        Step(2);
        return DummyNear(princess);
    };
    // The wine is expected to slow her, so its pace is negated to read higher when she is slower:
    // ending at -3 instead of -2.5 gives 3 against 2.5.
    Compare({
        {Wine, [&] { return -pace(); }},
        {Wine,
         [&] {
             // The least of some shots, since one may be critical.
             double least = kDummyHealth;
             for (int shot = 0; shot < 3; ++shot) least = std::min(least, DamageOfOneShot(target()));
             return least;
         }},
        {ColdCafe, pace},
        {ColdCafe,
         [&] {
             // Another yes or no row: the enemy must freeze within the limit with the dish and
             // must not without it.
             const EnemyBase& enemy = target();
             return RunUntil([&] { return enemy.HasFrozenStatus(); }, 8);
         }},
    });
}

TEST_F(Dishes, ThoseOfWholeFightsActAtTheirStartOrEnd) {
    TowerBase& wall = Plain();
    PutObstacle(*this, "O_Stone", {9, 6});
    // Measures what the end of a fight brings. The wall is made whole first, so that wounds do not
    // add up over the calls, and the walk to the next shop lets the following call begin a fight
    // again.
    const auto afterFight = [&](std::int32_t wound, FunctionRef<double()> read) {
        wall.SetHp(wall.MaxHp());
        Fight();
        Hurt(wall, wound);
        Run(1);
        // Read after the wound and before the win, so that the wound itself does not lower the
        // gain.
        const double before = read();
        WinFight(*this);
        Run(2);
        const double gain = read() - before;
        PlayToNextShop(*this);
        return gain;
    };
    const auto coins = [] { return static_cast<double>(CoinManager::Instance()->Coin()); };
    Compare({
        {Hardtack, [&] { return afterFight(40, [&] { return static_cast<double>(wall.Hp()); }); }},
        {NutEnergyBar,
         [&] {
             Fight();
             const std::int32_t armor = wall.Armor();
             EndFight();
             return armor;
         }},
        {HoneyPancake, [&] { return afterFight(0, coins); }},
    });
    // This relies on the pancake being the last row above, since its dish is still active here.
    EXPECT_EQ(afterFight(40, coins), 0) << "The pancake pays only when nothing was hurt.";
}

class CooksDish : public PlayFixture {};

TEST_F(CooksDish, IsEatenInTheCampAndWorksInTheRun) {
    StartInFullCamp(*this, true, 0);
    TalkTo(*this, "Cook");
    // From afar, or it might land at her feet and be gone at once.
    PlayerController::MainPlayer()->TeleportTo({2, -1.5f});
    // Noted while the dish still lies there, because the pickup is gone once she has eaten it.
    const CampFoodType dish = Find<CampFoodPickup>().Food();
    Run(0.5);
    PutPrincessAt(*this, Find<CampFoodPickup>().Transform().Position().XY());
    EXPECT_EQ(World().FindFirst<CampFoodPickup>(), nullptr);
    SetOut(*this, {});
    // The same dish must come out of the run's controller, which shows that the camp handed it
    // over.
    EXPECT_EQ(Find<CampFoodRunEffectController>().Dish().Food, dish);
}

}  // namespace
}  // namespace game
