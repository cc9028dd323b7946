// The circle under the pointer, that in the hand and the card speak of one range.

#include "field/entities/procedural_attack_range_signer.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "mechanics/links/link_manager.h"
#include "testing/family_trial.h"
#include "testing/play_difficulty.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_units.h"

namespace game {
namespace {

class RangeCircles : public PlayFixture {
protected:
    static constexpr Vector2Int kHere{3, 5}, kThere{7, 6}, kNowhere{0, 0};

    // Of all circles that are seen: two would be one too many.
    float Width() {
        float width = 0;
        for (const auto* ring : World().FindAll<ProceduralAttackRangeSigner>())
            if (ring->IsActiveAndEnabled()) width += ring->Transform().WorldScale().x;
        return width;
    }
    float WidthUnderPointer(const GridUnit& unit) {
        MoveTo(AimAtCell(kNowhere));
        Run(0.2);
        MoveTo(AimAtCell(CellsHeldBy(unit)[0]));
        Run(0.3);
        return Width();
    }
    float WidthInHand(const GridUnit& unit) {
        BeginDrag(AimAtCell(CellsHeldBy(unit)[0]));
        DragTo(AimAtCell(kNowhere));
        Run(0.3);
        const float width = Width();
        DragTo(AimAtCell(kThere));
        ReleaseKey(key::kMouse0);
        Run(0.6);
        return width;
    }
};

TEST_F(RangeCircles, InTheHandItIsTheOneThatTheGunWillHave) {
    std::vector<std::string> towers = MembersOf(Family::Guns);
    const std::vector<std::string> traps = MembersOf(Family::Traps);
    towers.insert(towers.end(), traps.begin(), traps.end());
    const auto trial = [&](const std::string& id) -> std::string {
        StartOnOpenBoard(*this);
        ImposeDifficulty(*this, {{"Weapon_Range_Sub", "30"}});
        const GridUnit& unit = PutUnit(*this, id, kHere);
        // It stays behind, and so does what it adds.
        PutUnit(*this, "P_Scope", kHere - Vector2Int{1, 0});
        LinkManager::UpdateBoardLinks();
        Run(0.3);
        const auto range = [&] {
            return unit.Get<TowerBase>().ReadPropertyValue(EUnitProperty::AttackRange);
        };
        const float before = WidthUnderPointer(unit), rangeBefore = range(), inHand = WidthInHand(unit),
                    after = WidthUnderPointer(unit);
        const auto differ = [](float width, float radius) { return std::abs(width - 2 * radius) > 0.01f; };
        return differ(before, rangeBefore) || differ(inHand, range()) || differ(after, range())
                   ? Format("{0}, {1} in the hand, {2} there; the ranges are {3} and {4}", before, inHand,
                            after, rangeBefore, range())
                   : "";
    };
    EXPECT_EQ(FaultsAmong(SomeOf(towers, 5, {"T_BasicMine", "T_RustySpikes"}), trial), "");
}

}  // namespace
}  // namespace game
