// Who only looks changes nothing: the same fight is played with nobody at the mouse, and with somebody
// curious.

#include "field/enemies/enemy_base.h"
#include "field/entities/field_item.h"
#include "field/grid/grid_unit.h"
#include "run/loop/time_manager.h"
#include "testing/fight_outcome.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"

namespace game {
namespace {

// Play sets up the same seeded board and wave each time and runs them to fixed times on the game
// clock, with a look at the start of either phase. The outcomes can then be compared directly.
class Looking : public PlayFixture {
protected:
    // By the game's clock, which stands still under a window.
    double Now() const { return World().Clock().Time(); }
    bool IsPaused() const { return Find<TimeManager>().IsPaused(); }

    // The pause must hold right after the key, while closing may take some frames. The last half
    // second runs on the game clock and counts towards the time that Play compares.
    void OpenAndClose(std::int32_t key) {
        PressKey(key);
        ASSERT_TRUE(IsPaused());
        Run(0.7);
        PressKey(key);
        ASSERT_TRUE(RunUntil([this] { return !IsPaused(); }));
        Run(0.5);
    }
    template <class T>
    void HoverOverAll() {
        // The pixels are collected before the pointer moves, because things may move or vanish
        // while time runs; no pointer to them is used after the first step.
        std::vector<Vector2> pixels;
        for (const T* thing : World().FindAll<T>())
            pixels.push_back(Aim(dynamic_cast<const Component&>(*thing)).Pixel(World()));
        for (const Vector2 pixel : pixels) {
            MoveTo(Aim::OnScreen(pixel));
            Run(0.05);
        }
    }
    // Ends on the pixel where it began, so the item is dropped over the cell it came from.
    void PickUpAndPutBack(Vector2Int cell) {
        const Vector2 pixel = AimAtCell(cell).Pixel(World());
        BeginDrag(Aim::OnScreen(pixel));
        DragTo(Aim::OnScreen({640, 500}));
        DragTo(Aim::OnScreen(pixel));
        Drop();
    }

    FightOutcome Play(FunctionRef<void()> lookInShop, FunctionRef<void()> lookInFight) {
        constexpr double kSecondsInShop = 4, kSecondsOfFight = 15;
        StartOnOpenBoard(*this, {.seed = 5});
        std::vector<Ref<FieldItem>> items;
        for (const auto& [id, cell] : {std::pair<const char*, Vector2Int>{"T_ShotGun", {2, 4}},
                                       {"P_Spring", {2, 6}},
                                       {"T_Revolver", {8, 4}},
                                       {"P_Scope", {8, 6}}})
            items.emplace_back(PutUnit(*this, id, cell).Get<FieldItem>());
        // The caller works out the end before the look starts, so the time spent looking is part
        // of the phase and doesn't lengthen it.
        const auto playUntil = [this](double end, FunctionRef<void()> look) {
            look();
            // Every play goes on with the pointer in the same corner.
            MoveTo(Aim::OnScreen({1, 1}));
            EXPECT_LT(Now(), end) << "It looked for longer than the time that is compared.";
            while (Now() < end - kFrameSeconds / 2) Step();
        };
        playUntil(Now() + kSecondsInShop, lookInShop);
        StartWaveOf(*this, {{.ID = "Common", .Count = 12, .Interval = 0.5f}, {.ID = "Archer", .Count = 3}});
        playUntil(Now() + kSecondsOfFight, lookInFight);
        FightOutcome outcome;
        NoteField(items, outcome);
        return outcome;
    }
};

TEST_F(Looking, LeavesAFightAsItIs) {
    const auto nothing = [] {};
    const FightOutcome unseen = Play(nothing, nothing);
    // Comes first because the comparisons below mean nothing unless two untouched plays agree.
    EXPECT_EQ(Play(nothing, nothing), unseen) << "The fight itself doesn't repeat.";

    const auto openWindows = [this] {
        // Takes about 1 + 2 * 0.5 = 2 seconds of the game clock, well within the 4 of the shop, as
        // the time under a window doesn't count.
        Run(1);
        for (const int key : {static_cast<int>(key::kEscape), static_cast<int>(key::kTab)}) OpenAndClose(key);
    };
    EXPECT_EQ(Play(openWindows, openWindows), unseen) << "with windows";
    EXPECT_EQ(Play([this] { HoverOverAll<GridUnit>(); },
                   [this] {
                       // Twelve enemies at intervals of 0.5 seconds need 5.5 from the first to the
                       // last, so by now there are some to hover over.
                       Run(6);
                       HoverOverAll<GridUnit>();
                       HoverOverAll<EnemyBase>();
                   }),
              unseen)
        << "with a pointer that reads everything";
    // Moves T_ShotGun and P_Scope, in the shop phase alone; the fight then runs untouched.
    EXPECT_EQ(Play(
                  [this] {
                      PickUpAndPutBack({2, 4});
                      PickUpAndPutBack({8, 6});
                  },
                  nothing),
              unseen)
        << "with items that were picked up and put back";
}

}  // namespace
}  // namespace game
