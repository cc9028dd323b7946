/*
 * Plays the game in a test world and checks what the player then sees of it: bars over units,
 * heroes' bars, hints, speech bubbles, notices about saves and the badge of the difficulty. A test
 * puts units and enemies in place, lets time run with `Step` or `Run`, and then reads labels,
 * alphas and corners from the scene. Questions of cover are settled with rectangles, in world
 * units or, where two cameras may be involved, in pixels of the screen. A speech bubble is found
 * by a path that holds the name given to `ShowLine`, so both must be spelled alike.
 */
#include "engine/base/enumerators.h"
#include "engine/language/language.h"
#include "engine/render/camera.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/canvas/points.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
#include "engine/ui/widgets/progress_bar.h"
#include "engine/ui/widgets/scroll_view.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_base.h"
#include "field/entities/tower_stats.h"
#include "field/entities/unit_persistence_binding.h"
#include "field/grid/grid_unit.h"
#include "presentation/effects/status_marks.h"
#include "run/hud/enemy_enhance_progress_tooltip.h"
#include "run/hud/enemy_spawn_point_tips.h"
#include "run/loop/time_manager.h"
#include "run/loop/transition_manager.h"
#include "run/setup/custom_difficulty_selection_panel.h"
#include "run/waves/spawn_manager.h"
#include "save/save_troubles.h"
#include "skills/loot/skill_chest.h"
#include "testing/play_camp.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_profile.h"
#include "testing/play_run.h"
#include "testing/play_shop.h"
#include "testing/play_skills.h"
#include "testing/play_texts.h"
#include "testing/play_units.h"
#include "tutorials/dialogue/dialogue_panel.h"
#include "ui/hud/base_info_panel.h"
#include "ui/hud/boss_health_bar_manager.h"
#include "ui/hud/difficulty_indicator.h"
#include "ui/hud/hover_info_bubble_panel.h"
#include "ui/hud/item_status_bar_layout_calculator.h"
#include "ui/hud/item_status_bar_view.h"
#include "ui/hud/item_status_bar_warning_view.h"
#include "ui/hud/item_warning_dialogue_panel.h"
#include "ui/widgets/messages/message_pip_panel.h"

namespace game {
namespace {

// Rows from the top, as one draws them.
IntMatrix Shape(const std::vector<std::string>& rows) {
    // The first row gives the width, so there must be at least one row, and no later row may be
    // shorter than it.
    const int width = static_cast<int>(rows[0].size()), height = static_cast<int>(rows.size());
    IntMatrix cells(width, height);
    // The matrix counts y upwards while the rows are listed downwards. Of {"#.", "##"}, y = 0
    // reads the second row, "##", and y = 1 the first, "#.".
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            cells.At(x, y) =
                rows[static_cast<std::size_t>(height - 1 - y)][static_cast<std::size_t>(x)] == '#';
    return cells;
}

TEST(ItemStatusBarLayout, ArmorTakesTheNarrowPartOfAFootprint) {
    // The results are compared as a whole. Cases that leave out the last two values expect the
    // defaults of these fields.
    const std::pair<std::vector<std::string>, ItemStatusBarLayoutResult> cases[] = {
        {{"#"}, {0.5f, -0.5f, 0, true, 0, false}},
        {{"##", "##"}, {1, -1, 0, true, 0, false}},
        {{"#.", "##"}, {1, -1, -0.5f, true, 0, false, 0, 0.5f}},
        {{"###", ".#."}, {1, -1, 0, false, 0, true}},
        {{".#..", "####"}, {1, -1, -0.5f, true, 0, false, 0.25f, 0.5f}},
        {{".#.", "###", ".#."}, {1.5f, -1.5f, 0, true, 0, false, 1 / 3.0f, 2 / 3.0f}}};
    // The top row is enough to name a case that fails, since no two of the six cases share it. A
    // new case should keep to that.
    for (const auto& [rows, layout] : cases)
        EXPECT_EQ(ItemStatusBarLayoutCalculator::TryCalculate(Shape(rows)), layout) << rows[0];
}

class Hud : public PlayFixture {
protected:
    // Tests that need another beginning, such as the first shop, start once more from within their
    // body.
    void SetUp() override { StartOnOpenBoard(*this); }

    // Looked up anew at each call, because bars come and go while time runs. Don't keep the
    // pointers across a `Run`.
    std::vector<BossHealthBarView*> BossBars() {
        return Find<BossHealthBarManager>().Object().GetAllBelow<BossHealthBarView>();
    }
};

// The gun is given armor and loses its attack, which brings up its warning, while the wall only
// loses health. So each part of the bar is seen on one unit and can be missed on the other.
TEST_F(Hud, AUnitShowsItsHealthForAMomentAndItsArmorAndWarningForAsLongAsTheyLast) {
    auto& gun = PutUnit(*this, "T_AK47", {2, 2}, 1).Get<TowerBase>();
    auto& wall = PutUnit(*this, "T_SapphireWall", {8, 2}).Get<TowerBase>();
    auto &gunBar = *gun.Object().TryGetBelow<ItemStatusBarView>(),
         &wallBar = *wall.Object().TryGetBelow<ItemStatusBarView>();
    ItemStatusBarDamageDisplaySettings::SetShowTotalDamage(true);
    StartEmptyFight(*this);
    gun.SetArmor(12);
    gun.AttributeContributions()->Add(&gun.Object(), EUnitProperty::Atk, EPropertyBonusType::AddValue, -1000);
    Step(2);
    // Unhurt, the wall shows no health. Without this check the bar could have been there all
    // along, and the one after the hit would prove little.
    EXPECT_FALSE(wallBar.hpForeground->IsEnabled());
    DamageInfo hit;
    // A quarter of the health is taken, so the bar should be filled to 0.75. The tolerance of 0.02
    // leaves room for rounding when the health isn't divisible by four.
    hit.damage = wall.MaxHp() / 4;
    wall.TakeCombatDamageWithResult(hit);
    MoveTo(gun);
    // Short enough for the health to be still in view. The further second below makes it 2.4 after
    // the hit, by when it has to be gone.
    Run(1.4);
    SavePicture("status_bars");
    EXPECT_TRUE(wallBar.hpForeground->IsEnabled());
    EXPECT_NEAR(wallBar.hpForeground->FillAmount(), 0.75f, 0.02f);
    EXPECT_EQ(gunBar.armorText->Text(), "12");
    EXPECT_TRUE(gunBar.armorRoot->IsActive() && gunBar.damageRoot->IsActive() &&
                gunBar.warningView->IsWarningVisible());
    EXPECT_FALSE(wallBar.armorRoot->IsActive());
    // The setting is on for all, but the dragon's bar keeps its figures hidden.
    EXPECT_FALSE(DragonUnit().Object().TryGetBelow<ItemStatusBarView>()->damageRoot->IsActive());
    // Armor is shown by its amount and not by time: it has to vanish because it is zero, while the
    // health vanishes because its moment is over.
    gun.SetArmor(0);
    Run(1);
    EXPECT_FALSE(wallBar.hpForeground->IsEnabled() || gunBar.armorRoot->IsActive());
}

TEST_F(Hud, DamageOfGunsSideBySideStaysApartLateInARun) {
    ItemStatusBarDamageDisplaySettings::SetShowTotalDamage(true);
    ItemStatusBarDamageDisplaySettings::SetShowRoundDamage(true);
    // One cell wide, three, and one that is turned.
    std::vector<TowerBase*> guns;
    // From left to right on neighbouring columns, x = 1 to 4. The comparison below relies on this
    // order.
    for (const auto& [id, x, turns] :
         {std::tuple{"T_Revolver", 1, 0}, {"T_Revolver", 2, 0}, {"T_AK47", 3, 1}, {"T_AK47", 4, 1}})
        guns.push_back(&PutUnit(*this, id, {x, 2}, turns).Get<TowerBase>());
    const auto isShown = [&] {
        // The alpha is asked, not whether the object is active: idle figures keep their object
        // active and are only made transparent.
        return guns[0]->Object().TryGetBelow<ItemStatusBarView>()->damageText->Color().a > 0;
    };
    Run(0.5);
    EXPECT_FALSE(isShown()) << "Before a fight, new guns have no figures.";
    // Nothing has been dealt yet, so the text is the same as before. The fight alone makes it
    // visible.
    StartEmptyFight(*this);
    Run(0.5);
    EXPECT_TRUE(isShown());
    // From one digit to six, so that the pair of figures outgrows a narrow gun at some point and
    // has to be broken into two lines.
    for (const std::int32_t damage : {7, 480, 9100, 38'000, 290'000}) {
        for (TowerBase* gun : guns)
            Find<TowerStats>().OnEnemyTakeDamageIndividual(gun->Persistence()->EntityID(), damage);
        // The figures are rewritten at intervals and not in each frame, so the new damage needs
        // some time to appear.
        Run(0.5);
        SavePicture(Format("damage_side_by_side_{0}", damage));
        // The right end of the text before, in world units. It starts far to the left, so that the
        // first gun passes in any case.
        float end = -1e6f;
        for (TowerBase* gun : guns) {
            Label& label = *gun->Object().TryGetBelow<ItemStatusBarView>()->damageText;
            // The drawn bounds count from the lower left corner of the label's rectangle, so that
            // corner is added before the point is taken to the world. The letters are measured
            // rather than the rectangle, which may be wider or narrower than they are.
            const Vector2 corner = label.Rect().LocalRect().Min();
            const Rect drawn = label.Layout().DrawnBounds();
            EXPECT_GT(label.Transform().PointToWorld(corner + drawn.Min()).x, end) << label.Text();
            end = label.Transform().PointToWorld(corner + drawn.Max()).x;
        }
    }
}

TEST_F(Hud, AHealthBarLiesOverItsOwnUnitAlone) {
    StartEmptyFight(*this);
    // The footprint changes with each quarter turn, and the bar has to find a place on all four.
    for (int turns = 0; turns < 4; ++turns) {
        auto& gun = PutUnit(*this, "T_AegisGuard", {1, 1}, turns).Get<TowerBase>();
        Hurt(gun, 5);
        Step(2);
        const auto bar = gun.Object().TryGetBelow<ItemStatusBarView>()->hpBackground->Rect().WorldCorners();
        // These are the lower left and the lower right corner. A spot 0.1 beneath each must belong
        // to the gun itself: an end that sticks out would lie over a neighbour or over nothing.
        for (const Vector3 end : {bar[0], bar[3]})
            EXPECT_EQ(UnitAtSpot(end.XY() - Vector2{0, 0.1f}), gun.gridUnit.Get())
                << turns << " turns, at " << end.x;
        // The next turn uses the same cell, so the gun has to be gone first. The steps let the
        // removal take effect.
        World().Destroy(gun.Object());
        Step(2);
    }
}

TEST_F(Hud, EachHeroHasABarUntilItLeaves) {
    StartEmptyFight(*this);
    CeaseFire(*this);
    // An ordinary enemy is there as well, so that the count of one below also shows that it gets
    // no bar.
    PutEnemy(*this, "Common", {9, 0});
    EnemyBase& first = PutEnemy(*this, "B_ShieldHero", {7, 0});
    // The hero has 550 health: 550 - 110 leaves 440, which is 0.8 of it. Both the fill and the
    // text are checked against that.
    HitEnemy(first, 110);
    Run(1);
    SavePicture("boss_bar");
    ASSERT_EQ(BossBars().size(), 1u);
    EXPECT_NEAR(BossBars()[0]->Get<ProgressBar>().ShownValue(), 0.8f, 0.001f);
    EXPECT_EQ(BossBars()[0]->Get<ProgressBar>().Text()->Text(), "440");

    // The pool gives the dead hero's object to the next one while its bar is still leaving.
    first.Dead();
    PutEnemy(*this, "B_ShieldHero", {7, 0});
    EnemyBase& archer = PutEnemy(*this, "B_BowHero", {-8, 0});
    Run(1);
    // Two and not three: the dead hero's bar has left within the second. Both must be full, so the
    // new shield hero hasn't taken over the 0.8 of the one whose object it may have got.
    ASSERT_EQ(BossBars().size(), 2u);
    for (const BossHealthBarView* bar : BossBars()) EXPECT_EQ(bar->Get<ProgressBar>().Value(), 1);
    // A hero can also go without dying, and its bar has to leave then too.
    archer.Recycle();
    Run(1);
    EXPECT_EQ(BossBars().size(), 1u);
}

TEST_F(Hud, AHerosBarRisesWithWhatAPriestHeals) {
    StartEmptyFight(*this);
    CeaseFire(*this);
    EnemyBase& hero = PutEnemy(*this, "B_SwordHero", {9, 1});
    PutEnemy(*this, "Priest", {9.5f, 2});
    // Makes room for healing; at full health the wait below would never see a rise.
    HitEnemy(hero, 300);
    for (int heal = 0; heal < 3; ++heal) {
        // Taken anew for each heal, so that every pass waits for a further rise and not for the
        // one it has already seen.
        const std::int64_t before = hero.Health();
        ASSERT_TRUE(RunUntil([&] { return hero.Health() > before; }));
        // The bar follows the health a little later, hence the steps before its text is read.
        Step(2);
        EXPECT_EQ(BossBars().at(0)->Get<ProgressBar>().Text()->Text(), ToText(hero.Health()));
    }
}

// As many as the last round can have.
TEST_F(Hud, TheBarsOfTwelveHeroesLeaveTheDragonInSight) {
    StartEmptyFight(*this);
    CeaseFire(*this);
    // Six stand on each side, at heights from -2.5 to 2.5, with the two kinds in turn. Number 0 is
    // at (8, -2.5) and number 11 at (-8, 2.5).
    for (int hero = 0; hero < 12; ++hero)
        PutEnemy(*this, hero % 2 ? "B_BowHero" : "B_ShieldHero", {hero < 6 ? 8.0f : -8.0f, hero % 6 - 2.5f});
    Run(2);
    SavePicture("boss_bars_crowded");
    ASSERT_EQ(BossBars().size(), 12u);
    // Pixels count from the bottom of the screen. A bar must lie lower than half the dragon's
    // height there, which keeps the whole stack well beneath him.
    const Vector2 dragon = Aim(DragonUnit()).Pixel(World());
    for (const BossHealthBarView* bar : BossBars()) EXPECT_LT(Aim(*bar).Pixel(World()).y, dragon.y / 2);
}

TEST_F(Hud, TheSpeedButtonSwitchesTheSpeedAndExplainsItself) {
    auto& button = Find<SwitchSpeedButton>();
    // The button goes round: the first click leads from 1 to 1.5, the second back to 1.
    Click(button);
    EXPECT_FLOAT_EQ(Find<TimeManager>().GameSpeed(), 1.5f);
    EXPECT_EQ(button.Object().TryGetBelow<Label>()->Text(), "x1.5");
    Click(button);
    EXPECT_FLOAT_EQ(Find<TimeManager>().GameSpeed(), 1);

    MoveTo(Find<RankingButton>());
    Run(1);
    SavePicture("hud_hint");
    // Asked for only after the pointer has rested, as the panel can be created on demand by the
    // first element that needs it.
    const auto& hint = Find<HoverInfoBubblePanel>();
    EXPECT_EQ(hint.Object().TryGetBelow<Label>()->Text(), "Damage ranking");
    MoveTo(DragonUnit());
    // Leaves time for the fade, which takes 0.15 seconds by default. The body is switched off only
    // when the bubble is gone.
    Run(0.5);
    EXPECT_FALSE(hint.body->IsActive());
}

TEST_F(Hud, TheSkillKeyDoesNotPressTheButtonThatWasClickedLastNorDoesThatStayLit) {
    const auto check = [this] {
        const auto& button = Find<SwitchSpeedButton>();
        Click(button);
        // Read after the click, which has changed the speed itself. Only a change through the key
        // would make the two values differ.
        const float speed = Find<TimeManager>().GameSpeed();
        PressKey(key::kSpace);
        EXPECT_EQ(Find<TimeManager>().GameSpeed(), speed);
        // Under the pointer the button would look hovered, and whether the click has left it lit
        // couldn't be told.
        MoveTo(AimAtCell({8, 1}));
        EXPECT_EQ(button.Get<Button>().Look(), WidgetLook::Normal);
    };
    // Checked in the shop and in a fight, since the key may be handled differently in the two.
    StartAtFirstShop(*this);
    check();
    StartEmptyFight(*this);
    check();
}

TEST_F(Hud, ASpeechBubbleNeverCoversTheDragonOrHisBar) {
    auto& dialogue = Find<DialoguePanel>();
    auto& dragon = DragonUnit().Get<TowerBase>();
    // Corner 0 is the lower left and corner 2 the upper right, which describes the whole area only
    // as long as the rectangle isn't rotated.
    const auto areaOf = [](const RectTransform& rect) {
        const auto corners = rect.WorldCorners();
        return Rect::FromMinMax(corners[0].XY(), corners[2].XY());
    };
    // The dragon and his bar are measured once, before the loop, which holds because neither moves
    // while the lines are spoken.
    const Rect body = Rect::FromMinMax(dragon.sr->Bounds().Min().XY(), dragon.sr->Bounds().Max().XY());
    const Rect bar = areaOf(dragon.Object().TryGetBelow<ItemStatusBarView>()->hpBackground->Rect());
    SceneObject& speaker = World().Create("Speaker");
    Run(6);
    int picture = 0;
    // Offsets from the middle of the dragon's body. With {0, 0} the speaker stands right on him,
    // and the bubble still has to keep clear.
    for (const Vector2 place :
         {Vector2{-1.5f, -0.5f}, {1.5f, 0}, {0, 0}, {0.3f, -1.5f}, {-1.2f, -1.4f}, {0, 1.5f}}) {
        SCOPED_TRACE(picture);
        speaker.Transform().SetPosition(body.Center() + place);
        dialogue.StopAllTracks();
        dialogue.ShowLine("Test", "Hold on, I am coming as fast as I can!", speaker, {});
        // The first 26 frames are left out while the bubble opens and finds its place. The other
        // 104 are checked one by one, so that a short crossing isn't missed.
        for (int frame = 0; frame < 130; ++frame) {
            Step();
            const Rect plate = areaOf(Find("Bubble_Test/Body/Bounce/Plate").Transform().MakeRect());
            // The hops of the letters may touch his edge, and the plate takes a frame to follow the text.
            const Rect inner =
                Rect::FromMinMax(plate.Min() + Vector2{0.15f, 0}, plate.Max() - Vector2{0.15f, 0.15f});
            if (frame > 25) ASSERT_FALSE(inner.Overlaps(body) || inner.Overlaps(bar)) << frame;
        }
        SavePicture(Format("bubble_{0}", picture++));
    }
}

// Neither the gun that she speaks of, nor whoever attacks the dragon.
TEST_F(Hud, ASpeechBubbleLeavesItemsAndEnemiesInSight) {
    PlayerController& princess = *PlayerController::MainPlayer();
    SpawnManager& units = Find<SpawnManager>();
    // Lets the princess speak at a place and counts the frames in which her bubble covers
    // something. It looks at whatever stands on the board at that time, so it serves both the shop
    // and the fight.
    const auto expectClear = [&](Vector2 place) {
        SCOPED_TRACE(Format("{0}, {1}", place.x, place.y));
        princess.TeleportTo(place);
        Run(0.5);
        auto& dialogue = Find<DialoguePanel>();
        dialogue.StopAllTracks();
        dialogue.ShowLine("Test", "Are things supposed to break like that?", princess.Object(), {});
        int hidden = 0;
        for (int frame = 0; frame < 130; ++frame) {
            Step();
            const auto corners = Find("Bubble_Test/Body/Bounce/Plate").Transform().MakeRect().WorldCorners();
            const Rect plate = Rect::FromMinMax(corners[0].XY(), corners[2].XY());
            // Only the middle of a unit counts, so the plate may touch its edge. Entries of the
            // lists can be empty and are passed over.
            const auto hides = [&](const auto& unit) {
                return unit && plate.Contains(unit->Transform().Position().XY());
            };
            // Adds one for a frame, however many units are covered in it. The limit below is thus
            // fewer than 10 of 104 frames.
            hidden += frame > 25 && (std::ranges::any_of(units.TowerList(), hides) ||
                                     std::ranges::any_of(units.EnemyList(), hides));
        }
        // One may run through beneath it.
        EXPECT_LT(hidden, 10);
    };
    // Spread over three rows: (3, 2), (4, 4), (5, 6), (6, 2) and (7, 4).
    for (int i = 0; i < 5; ++i) PutTower(*this, "T_Pistol", {3 + i, 2 + i % 3 * 2});
    constexpr Vector2 kPlaces[] = {{-1.5f, -0.5f}, {1.5f, 0}, {0, -1.5f}, {-1.5f, 1.5f}};
    for (const Vector2 place : kPlaces) expectClear(place);
    SavePicture("bubble_shop");
    StartEmptyFight(*this);
    // The dragon and the enemies have to outlive four lines of speech, or the later places would
    // be tested on an emptier board.
    DragonUnit().Get<TowerBase>().SetMaxHp(1'000'000);
    DragonUnit().Get<TowerBase>().SetHp(1'000'000);
    for (int i = 0; i < 10; ++i) {
        // Ten steps of 0.63 make 6.3, about a full circle, so the enemies surround the dragon on
        // an ellipse.
        const auto angle = static_cast<float>(i) * 0.63f;
        PutEnemy(*this, i % 2 ? "Common" : "Knight", {6 * std::cos(angle), 4 * std::sin(angle)})
            .FillHpTo(100'000);
    }
    for (const Vector2 place : kPlaces) expectClear(place);
    SavePicture("bubble_fight");
}

TEST_F(Hud, ASpeechBubbleLeavesTheSignsForTheEnemiesInSight) {
    PlayerController& princess = *PlayerController::MainPlayer();
    EnemySpawnPointTipUI& sign = *Find<EnemySpawnPointTipManager>().ActiveTips().front();
    Run(3);
    // The bubble and the sign may be drawn by different cameras, so both are taken to the screen,
    // each through its own.
    const auto areaOf = [](const SceneObject& part) {
        const auto corners = part.Transform().TryRect()->WorldCorners();
        const auto onScreen = [&](int corner) {
            return WorldToScreen(CameraOf(part.Transform()), corners[corner]);
        };
        // The least and the most of all four corners are taken, because the arrow is turned with
        // its direction and corners 0 and 2 alone wouldn't enclose it.
        Vector2 least = onScreen(0), most = least;
        for (int corner = 1; corner < 4; ++corner) {
            least = {std::min(least.x, onScreen(corner).x), std::min(least.y, onScreen(corner).y)};
            most = {std::max(most.x, onScreen(corner).x), std::max(most.y, onScreen(corner).y)};
        }
        return Rect::FromMinMax(least, most);
    };
    // One sign is sent round the whole edge in twelve steps, and at each the princess speaks close
    // to it and a bit further inwards.
    for (int degrees = 0; degrees < 360; degrees += 30)
        for (const float inwards : {0.9f, 0.7f}) {
            SCOPED_TRACE(Format("{0} degrees, {1}", degrees, inwards));
            const Vector2 edge = EnemySpawnPointTipUI::EdgePoint(static_cast<float>(degrees));
            sign.Initialize(static_cast<float>(degrees), {});
            princess.TeleportTo(edge * inwards);
            Find<DialoguePanel>().StopAllTracks();
            Find<DialoguePanel>().ShowLine("Test", "Who sells such a thing? Perfect.", princess.Object(), {});
            Run(2.2);
            const Rect plate = areaOf(Find("Bubble_Test/Body/Bounce/Plate"));
            // Body and arrow are compared one at a time. A rectangle around both would include the
            // empty space between them.
            for (const SceneObject* part : {&sign.body->Object(), sign.arrowAnchor->FindChild("Picture")})
                EXPECT_FALSE(plate.Overlaps(areaOf(*part))) << part->Name();
        }
    SavePicture("bubble_sign");
}

TEST_F(Hud, ASpeechBubbleAtRestMakesWayForWhatIsPutBeneathIt) {
    Run(6);
    SceneObject& speaker = World().Create("Speaker");
    speaker.Transform().SetPosition(DragonUnit().Transform().Position() + Vector3{2, -2, 0});
    Find<DialoguePanel>().ShowLine("Test", "Nothing here.", speaker, {});
    // Looks the plate up at each call, so that the same question can be asked before and after the
    // bubble has moved.
    const auto hides = [this](Vector2 pixel) {
        const auto corners = Find("Bubble_Test/Body/Bounce/Plate").Transform().MakeRect().WorldCorners();
        return Rect::FromMinMax(Aim::InWorld(corners[0]).Pixel(World()),
                                Aim::InWorld(corners[2]).Pixel(World()))
            .Contains(pixel);
    };
    Run(1.5);
    std::optional<Vector2Int> covered;
    // Goes through five columns and five rows from (3, 2), for example to (5, 3) at i = 7, and
    // stops at the first free cell whose middle lies beneath the plate.
    for (int i = 0; i < 25 && !covered; ++i)
        if (const Vector2Int cell{3 + i % 5, 2 + i / 5};
            !UnitOnCell(cell) && hides(AimAtCell(cell).Pixel(World())))
            covered = cell;
    // Without a covered cell there is nothing to make way for, and the value couldn't be read
    // below.
    ASSERT_TRUE(covered);
    PutTower(*this, "T_Pistol", *covered);
    Run(0.5);
    EXPECT_FALSE(hides(AimAtCell(*covered).Pixel(World())));
}

TEST_F(Hud, ASpeechBubbleLeavesTheChestInSight) {
    StartOnOpenBoard(*this);
    // The chest exists only at this stage, so the run is first brought there.
    SkipToLoot(*this);
    PlayerController& princess = *PlayerController::MainPlayer();
    princess.TeleportTo({-4, 1});
    SkillChest& chest = Find<SkillChest>();
    for (const Vector2 beside : {Vector2{-0.8f, 1.3f}, {0.9f, 1.2f}, {1.2f, 0.6f}}) {
        SCOPED_TRACE(beside.x);
        // The chest is moved to her and not she to the chest. Each offset is a spot above or
        // beside her, where a bubble would like to be.
        chest.Transform().SetPosition(princess.BodyPosition() + beside);
        Find<DialoguePanel>().StopAllTracks();
        Find<DialoguePanel>().ShowLine("Test", "Still asleep? Good.", princess.Object(), {});
        Run(1.5);
        const auto corners = Find("Bubble_Test/Body/Bounce/Plate").Transform().MakeRect().WorldCorners();
        EXPECT_FALSE(
            Rect::FromMinMax(corners[0].XY(), corners[2].XY()).Contains(chest.Transform().Position().XY()));
    }
    SavePicture("bubble_chest");
}

TEST_F(Hud, TwoWhoSpeakAtOnceCanBothBeRead) {
    Run(6);
    auto& dialogue = Find<DialoguePanel>();
    dialogue.ShowLine("Dragon", "I had a dream about soup, and then they came.", DragonUnit().Object(), {});
    dialogue.ShowLine("Princess", "Hold on, I am coming as fast as I can!",
                      PlayerController::MainPlayer()->Object(), {});
    Run(2);
    SavePicture("bubble_two");
    // `part` is appended to the path, so "/Tail" gives the tail of the same bubble instead of its
    // plate.
    const auto plate = [this](const char* speaker, const char* part = "") {
        const auto corners = Find(Format("Bubble_{0}/Body/Bounce/Plate{1}", speaker, part))
                                 .Transform()
                                 .MakeRect()
                                 .WorldCorners();
        return Rect::FromMinMax(corners[0].XY(), corners[2].XY());
    };
    EXPECT_FALSE(plate("Dragon").Overlaps(plate("Princess")));
    // Nor does a tail run through the other's words.
    EXPECT_FALSE(plate("Dragon").Overlaps(plate("Princess", "/Tail")));
}

TEST_F(Hud, WhatIsSaidAtTheScreensEdgeCanBeRead) {
    auto& dialogue = Find<DialoguePanel>();
    SceneObject& speaker = World().Create("Speaker");
    Run(6);
    const Camera& camera = *World().Module<Cameras>().Main();
    const float bars = Aim(Find("Flags")).Pixel(World()).y - 20;
    // Places close to the left, the right, the upper and the lower edge of a screen that is 1280
    // pixels wide.
    for (const Vector2 pixel : {Vector2{150, 640}, {640, 630}, {130, 300}, {1230, 640}, {1240, 100}}) {
        SCOPED_TRACE(Format("{0}, {1}", pixel.x, pixel.y));
        speaker.Transform().SetPosition(camera.ScreenToWorld({pixel.x, pixel.y, 0}).XY());
        dialogue.StopAllTracks();
        dialogue.ShowLine("Test", "Hold on, I am coming as fast as I can!", speaker, {});
        Run(2);
        SavePicture(Format("bubble_edge_{0}_{1}", pixel.x, pixel.y));
        const auto corners = Find("Bubble_Test/Body/Bounce/Plate").Transform().MakeRect().WorldCorners();
        const Vector3 least = camera.WorldToScreen(corners[0]), most = camera.WorldToScreen(corners[2]);
        // A speaker in the left half needs 72 pixels kept free at that side, for the others the
        // edge itself is the limit. So 150 asks for more than 72, and 1230 for more than 0.
        EXPECT_GT(least.x, pixel.x < 640 ? 72 : 0);
        EXPECT_LT(most.x, 1280);
        EXPECT_LT(most.y, bars);
    }
}

// However far it would have to go to cover nothing.
TEST_F(Hud, ABubblesTailPointsAtWhoSpeaksOnAFullBoardToo) {
    StartOnOpenBoard(*this);
    // Fills twelve columns and eight rows; i = 13 is the cell (1, 1). Cells that already hold
    // something, such as the dragon, are skipped.
    for (int i = 0; i < 96; ++i)
        if (const Vector2Int cell{i % 12, i / 12}; !UnitOnCell(cell)) PutUnit(*this, "P_Scope", cell);
    Run(3);
    auto& dialogue = Find<DialoguePanel>();
    SceneObject& speaker = World().Create("Speaker");
    const auto corner = [](const Transform& thing, int which) {
        return WorldToScreen(CameraOf(thing), thing.TryRect()->WorldCorners()[which]);
    };
    // The left edge of the storage in pixels. No bubble may reach it with its right side, even
    // though the board offers no free place.
    const float storage = corner(Find("StorageBox/StoragePanel/Tray").Transform(), 0).x;
    int picture = 0;
    for (const Vector2 place :
         {Vector2{0, 0}, {-1, 3.4f}, {4, 3.4f}, {-6, 0}, {6.3f, 2.5f}, {6.3f, -1}, {1, -3}}) {
        SCOPED_TRACE(picture);
        speaker.Transform().SetPosition(place);
        dialogue.StopAllTracks();
        dialogue.ShowLine("Test", "Side by side, they work better.", speaker, {});
        Run(0.5);
        // Nor does it point elsewhere while the words come.
        for (int letter = 0; letter < 20; ++letter) {
            Run(0.1);
            EXPECT_NEAR(Find("Bubble_Test/Body/Bounce/Plate/Tail").Transform().Position().x, place.x, 0.6f)
                << letter;
        }
        SavePicture(Format("bubble_full_{0}", picture++));
        const Transform& plate = Find("Bubble_Test/Body/Bounce/Plate").Transform();
        const Transform& tail = Find("Bubble_Test/Body/Bounce/Plate/Tail").Transform();
        EXPECT_NEAR(tail.Position().x, place.x, 0.6f);
        EXPECT_LT(corner(plate, 2).x, storage);
    }
}

// It is said once, and nowhere else.
TEST_F(Hud, WhatIsSaidOfASaveStaysUntilASlowReaderHasReadIt) {
    // The same message differs in length from one language to the other, so the time it stays must
    // follow the words that are really shown.
    for (const char* language : {"en", "zh-Hans"}) {
        Language::Shared().Select(Language::Shared().FindLocale(language));
        for (const SaveTrouble trouble : kEvery<SaveTrouble>) {
            SaveTroubles::Occurred.Raise(trouble);
            Step();
            const auto& notice = Find("SaveTroubleNotice/Message").Get<MessagePipPanel>();
            const std::string& words = notice.messageText->Text();
            // Five percent are allowed for rounding: words that take 10 seconds to read must stay
            // for more than 9.5.
            EXPECT_GT(notice.stayDuration, SecondsToRead(words) * 0.95) << words;
        }
    }
}

TEST_F(Hud, WhatIsSaidOfASaveWaitsForWhoeverLooksAway) {
    SaveTroubles::Occurred.Raise(SaveTrouble::NotWritten);
    // The pointer doesn't move in this minute, so nobody is known to be looking, and the notice
    // has to wait in full view.
    Run(60);
    const auto& notice = Find("SaveTroubleNotice/Message").Get<MessagePipPanel>();
    EXPECT_TRUE(notice.IsPlaying());
    EXPECT_EQ(notice.canvasGroup->Alpha(), 1);
    // The first sign of a player. From here the time counts: a second before its end the notice is
    // still there, and two seconds after it, with its leaving included, it is not.
    MoveTo(Aim::OnScreen({300, 300}));
    Run(notice.stayDuration - 1);
    EXPECT_TRUE(notice.IsPlaying());
    Run(3);
    EXPECT_FALSE(notice.IsPlaying());
}

TEST_F(Hud, AGunWithoutAttackSaysSoUnderThePointer) {
    TowerBase& gun = PutTower(*this, "T_Pistol", {2, 2});
    gun.AttributeContributions()->Add(&gun.Object(), EUnitProperty::Atk, EPropertyBonusType::AddValue, -1000);
    Step(2);
    MoveTo(gun);
    Run(3);
    SavePicture("status_warning");
    const SceneObject& bubbles = Find<ItemWarningDialoguePanel>().Object();
    // The label exists only while a bubble is shown, so its presence is checked before its text is
    // read.
    ASSERT_NE(bubbles.TryGetBelow<Label>(), nullptr);
    // Asks for a sentence of some length and not for its wording, which may change.
    EXPECT_GT(bubbles.TryGetBelow<Label>()->Text().size(), 10u);
    EXPECT_EQ(DescribeTextFaults(bubbles), "");
    MoveTo(AimAtCell({8, 6}));
    // Two steps are enough: the bubble leaves with the pointer and doesn't linger.
    Step(2);
    EXPECT_EQ(bubbles.TryGetBelow<Label>(), nullptr);
}

TEST_F(Hud, ATowerThatAWizardHasSilencedWearsABadge) {
    TowerBase& gun = PutTower(*this, "T_Pistol", {9, 3});
    // The gun and the wizard both need to last until the badge has come and gone again.
    gun.SetMaxHp(100'000);
    gun.SetHp(100'000);
    StartEmptyFight(*this);
    CeaseFire(*this);
    PutEnemy(*this, "Wizard", gun.Transform().Position().XY() + Vector2{2.5f, 0}).FillHpTo(100'000);
    // A badge is matched to the gun by its distance, less than 0.7 from the gun's middle. Another
    // unit that close by would confuse the two.
    const auto isMarked = [&] {
        return std::ranges::any_of(Find<StatusMarks>().Shown(), [&](const SpriteRenderer* badge) {
            return Distance(badge->Transform().Position().XY(), gun.Transform().Position().XY()) < 0.7f;
        });
    };
    ASSERT_TRUE(RunUntil(isMarked, 20));
    Run(0.5);
    SavePicture("status_silenced");
    // The badge has to go again by itself, while the wizard is still there.
    EXPECT_TRUE(RunUntil([&] { return !isMarked(); }, 6));
}

// Has no board to begin with. These tests choose the difficulty on their way through the title or
// the camp.
class DifficultyBadge : public PlayFixture {};

TEST_F(DifficultyBadge, ItShowsTheTierAndListsWhatIsHarder) {
    const RunChoice choice{.tier = 15};
    StartAtTitle(*this);
    // The tier has to be unlocked before the run is set up, or it couldn't be chosen.
    UnlockForChoice(choice, false);
    Click(Find("Entries/Start"));
    WaitForScene(*this, TransitionManager::Instance()->campIndex);
    SetOut(*this, choice);
    auto& badge = Find<DifficultyIndicator>();
    EXPECT_EQ(badge.levelText->Text(), "15");
    MoveTo(badge);
    Run(0.5);
    SavePicture("hud_difficulty");
    // The list may be spread over several labels, so their texts are joined before the lines are
    // counted: 15 breaks for tier 15.
    std::string shown;
    for (const Label* label : badge.tooltip->Object().GetAllBelow<Label>()) shown += label->Text();
    EXPECT_EQ(std::ranges::count(shown, '\n'), 15) << shown;
    EXPECT_EQ(DescribeTextFaults(*this), "");
    // The content is no taller than its window, so all is in view without scrolling.
    const ScrollView& list = *badge.tooltip->Object().TryGetBelow<ScrollView>();
    EXPECT_LE(list.Content()->Transform().MakeRect().Size().y, list.Transform().MakeRect().Size().y);

    // A finger leaves it open, for reading, until the next touch.
    MoveTo(Aim::OnScreen({1, 1}));
    EXPECT_FALSE(badge.tooltip->tooltip->IsActive());
    // The first tap opens the list and the second closes it. That is why the pointer was led away
    // before: the taps have to start from a closed one.
    for (const bool isShown : {true, false}) {
        Tap(badge);
        Run(0.5);
        EXPECT_EQ(badge.tooltip->tooltip->IsActive(), isShown);
    }
}

TEST_F(DifficultyBadge, ItListsAllCustomRulesAtOnce) {
    StartInCamp(*this, {}, [] { UnlockForChoice({}, false); });
    OpenTeleporter(*this);
    Click(Find("DifficultyPrevButton"));
    Run(0.5);
    Click(Find("CustomDifficultyButton"));
    Run(0.5);
    // With every rule raised, the list is as long as it gets.
    for (CustomDifficultyModifierItem* rule : World().FindAll<CustomDifficultyModifierItem>())
        rule->SetLevel(100);
    Click(Find("Panel/Confirm"));
    Run(0.5);
    PressKey(key::kReturn);
    WaitForShop(*this);
    const auto& badge = Find<DifficultyIndicator>();
    MoveTo(badge);
    // The list stays open while the language changes, so it must fit anew with the other texts and
    // not only when it is opened.
    for (const char* language : {"en", "zh-Hans"}) {
        Language::Shared().Select(Language::Shared().FindLocale(language));
        Run(0.5);
        const ScrollView& list = *badge.tooltip->Object().TryGetBelow<ScrollView>();
        EXPECT_LE(list.Content()->Transform().MakeRect().Size().y, list.Transform().MakeRect().Size().y)
            << language;
    }
}

}  // namespace
}  // namespace game
