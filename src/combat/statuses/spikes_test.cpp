/*
 * Plays the same board twice, without spikes and with 4 stacks applied to each item, and expects
 * the same health at the end. HealthAfterAWhile builds the board, runs it and writes the health
 * down as text. Compare returns an empty string when the two texts match, and the tests gather its
 * answers for charms and towers, then for traps.
 */
#include "combat/statuses/spike_target_registry.h"
#include "field/entities/field_item.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit.h"
#include "testing/family_trial.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_units.h"

namespace game {
namespace {

// Spikes answer enemies. What an item does to itself or to its neighbours must cost the same with them.
class Spikes : public PlayFixture {
protected:
    static constexpr double kSeconds = 12;

    // The health of all items after a while, in the order of their cells.
    std::string HealthAfterAWhile(const std::string& id, bool isTrap, bool haveSpikes) {
        constexpr Vector2Int kCell{2, 2};
        StartOnOpenBoard(*this);
        const GridUnit& subject = PutUnit(*this, id, kCell);
        // The subject gets a neighbour on each of its four sides, among them a second copy of
        // itself. The offsets follow its size: if it is 2 wide, the wall stands at x = 4.
        if (!isTrap) {
            PutUnit(*this, "T_Pistol", kCell - Vector2Int{1, 0});
            PutUnit(*this, id, kCell - Vector2Int{0, subject.CellsGroup()->Height()});
            PutUnit(*this, "T_SapphireWall", kCell + Vector2Int{subject.CellsGroup()->Width(), 0}, 1);
            PutUnit(*this, "P_Spring", kCell + Vector2Int{0, subject.CellsGroup()->Height()});
        }
        StartQuietFight(*this);
        std::vector<Ref<FieldItem>> items;
        // An item that covers several cells is met on each of them but listed once. Both runs walk
        // the cells in the same order, so their texts can be compared.
        for (int index = 0; index < Board().mapSize.x * Board().mapSize.y; ++index)
            if (const GridUnit* unit = UnitOnCell(Board().IndexToGridPos(index)))
                if (const Ref<FieldItem> item = unit->TryGet<FieldItem>();
                    std::ranges::count(items, item) == 0)
                    items.push_back(item);
        if (haveSpikes)
            for (const Ref<FieldItem>& item : items) SpikeHostCommands::Apply(&item->Object(), 4);
        if (isTrap) PutDummy(*this, subject.GetPosition());
        Run(kSeconds);
        std::string health;
        // An item that is gone keeps its place in the text, so a loss in only one run shows as a
        // difference.
        for (const Ref<FieldItem>& item : items) health += item ? Format("{0} ", item->Hp()) : "destroyed ";
        return health;
    }
    std::string Compare(const std::string& id, bool isTrap) {
        const std::string without = HealthAfterAWhile(id, isTrap, false);
        const std::string with = HealthAfterAWhile(id, isTrap, true);
        return with == without ? "" : Format("health {0} becomes {1}", without, with);
    }
};

TEST_F(Spikes, OnAllItemsChangeNothingWithoutEnemies) {
    std::vector<std::string> items = MembersOf(Family::Charms);
    std::ranges::copy(MembersOf(Family::Towers), std::back_inserter(items));
    EXPECT_EQ(FaultsAmong(SomeOf(items, 4, {"P_MeltdownCore", "P_GlitchyThorn"}),
                          [&](const std::string& id) { return Compare(id, false); }),
              "");
}

TEST_F(Spikes, MakeNoTrapWearOutSooner) {
    EXPECT_EQ(FaultsAmong(MembersOf(Family::Traps), [&](const std::string& id) { return Compare(id, true); }),
              "");
}

}  // namespace
}  // namespace game
