/*
 * Checks that a ghost coating on a lens or a charm alters neither the gun beside it, nor the
 * damage to the target, nor the player's coins. The fixture finds the lenses by placing items and
 * looking for collision relays on them. The test then plays the same short fight with the item
 * bare and with it coated, and compares the numbers.
 */
#include "economy/virtual_coin_manager.h"
#include "engine/base/random.h"
#include "field/bullets/bullet_collision_relays.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "mechanics/links/gameplay_coating_service.h"
#include "testing/board_numbers.h"
#include "testing/family_trial.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_units.h"

namespace game {
namespace {

class GhostCoating : public PlayFixture {
protected:
    // What shots meet on their way. Any item may be one.
    std::vector<std::string> FindLenses() {
        StartOnOpenBoard(*this);
        std::vector<std::string> lenses;
        for (const Family family : {Family::Charms, Family::Walls})
            for (const std::string& id : MembersOf(family)) {
                const GridUnit& unit = PutUnit(*this, id, {1, 1});
                if (unit.TryGet<FocusLensCollisionRelay>() || unit.TryGet<SplitLensCollisionRelay>() ||
                    unit.TryGet<ShadePlateCollisionRelay>())
                    lenses.push_back(id);
                // The next item goes onto the same tile, so this one has to be gone first.
                World().Destroy(unit.Object());
                Step(2);
            }
        return lenses;
    }
};

// It hides them from enemies, and takes nothing from the player: neither what they do to his shots nor what
// they give to the gun beside them.
TEST_F(GhostCoating, LeavesLensesAndCharmsTheirWork) {
    const std::vector<std::string> lenses = FindLenses();
    // Guards the search itself: if it found nothing, the comparison would pass without having
    // tried a lens.
    ASSERT_GT(lenses.size(), 8u);
    const auto fight = [&](const std::string& id, bool isCoated) {
        StartOnOpenBoard(*this);
        TowerBase& gun = PutTower(*this, "T_Pistol", {4, 3});
        auto& item = PutUnit(*this, id, {3, 3}).Get<FieldItem>();
        if (isCoated) item.Coatings()->ApplyCoating(item.gridUnit.Get(), "P_GhostCoating", false);
        StartQuietFight(*this);
        CeaseFire(*this);
        // Seeded anew in each fight, so that the bare and the coated run start from the same
        // random numbers.
        Random::Shared() = Random(1);
        // The target stands 3.2 to the left of the gun, on the item's side, so that shots have to
        // cross the item's tile.
        const EnemyBase& target = PutDummy(*this, gun.Transform().Position().XY() - Vector2{3.2f, 0});
        Run(8);
        BoardNumbers numbers{{"gun", ReadNumbers(gun)}};
        numbers["target"]["health"] = Format("{0}", target.Health());
        numbers["purse"]["coins"] = Format("{0}", VirtualCoinManager::EffectiveCoin());
        return numbers;
    };
    std::vector<std::string> items = MembersOf(Family::Charms);
    // A lens that is also a charm is in the list already and must not be added twice.
    std::ranges::copy_if(lenses, std::back_inserter(items),
                         [&](const std::string& id) { return std::ranges::count(items, id) == 0; });
    const auto trial = [&](const std::string& id) {
        return DescribeDifferences(fight(id, false), fight(id, true));
    };
    EXPECT_EQ(FaultsAmong(SomeOf(items, 4, lenses), trial), "");
}

}  // namespace
}  // namespace game
