// Whoever combines two things must not be worse off for it. Three guns of a recipe fight a real wave, and
// then three of each of its parts, which stand side by side.
#include "catalog/records/tower_data.h"
#include "engine/content/assets.h"
#include "field/entities/tower_stats.h"
#include "field/grid/grid_unit.h"
#include "run/loop/level_manager.h"
#include "testing/family_trial.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_next_run.h"
#include "testing/play_run.h"

namespace game {
namespace {

class RecipesInWaves : public PlayFixture {
protected:
    static constexpr int kCopies = 3, kSeconds = 45, kFights = 3;

    // The first two ranks fight in round 4, each further one a round later.
    double DamageIn(const std::vector<std::string>& units, EItemRarity rank) {
        const UnwatchedTime wait(*this);
        double damage = 0;
        for (std::uint32_t seed = 1; seed <= kFights; ++seed) {
            StartOnOpenBoard(*this, {.seed = seed});
            LevelManager::Instance()->SkipRound(3 + std::max(0, static_cast<int>(rank) - 1));
            WaitForOpenShop(*this);
            for (int copy = 0; copy < kCopies; ++copy) {
                Vector2 place = DragonUnit().GetPosition();
                for (const std::string& id : units) place = PutUnitNear(*this, id, place).GetPosition();
            }
            StartFight(*this);
            CeaseFire(*this);
            for (int second = 0; second < kSeconds && LevelManager::CurrentState() == LevelState::Combat;
                 ++second)
                Run(1);
            damage += static_cast<double>(Find<TowerStats>().CaptureDamageStatistics().TotalDamage);
        }
        return damage;
    }
};

TEST_F(RecipesInWaves, WhatIsCombinedDealsNoLessThanItsParts) {
    constexpr double kLeastShare = 0.8;
    const auto trial = [&](const std::string& id) -> std::string {
        const Ref<TowerDataSO> gun = Load<TowerDataSO>("SO/Towers/" + id);
        const double parts = DamageIn({gun->CombFormula.begin(), gun->CombFormula.end()}, gun->RankLevel);
        const double whole = DamageIn({id}, gun->RankLevel);
        return whole < kLeastShare * parts ? Format("{0}, where its parts deal {1}", whole, parts) : "";
    };
    std::vector<std::string> guns = MembersOf(Family::Guns);
    std::erase_if(guns, [](const std::string& id) {
        return Load<TowerDataSO>("SO/Towers/" + id)->CombFormula.size() != 2;
    });
    EXPECT_EQ(FaultsAmong(SomeOf(guns, 1, {"T_SheepGun"}), trial), "");
}

}  // namespace
}  // namespace game
