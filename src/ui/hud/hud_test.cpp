#include "engine/ui/graphics/image.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/progress_bar.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "run/loop/time_manager.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "ui/hud/base_info_panel.h"
#include "ui/hud/boss_health_bar_manager.h"
#include "ui/hud/hover_info_bubble_panel.h"
#include "ui/hud/item_status_bar_layout_calculator.h"
#include "ui/hud/item_status_bar_view.h"
#include "ui/hud/item_status_bar_warning_view.h"

namespace game {
namespace {

// Rows from the top, as one draws them.
IntMatrix Shape(const std::vector<std::string>& rows) {
    const int width = static_cast<int>(rows[0].size()), height = static_cast<int>(rows.size());
    IntMatrix cells(width, height);
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            cells.At(x, y) =
                rows[static_cast<std::size_t>(height - 1 - y)][static_cast<std::size_t>(x)] == '#';
    return cells;
}

TEST(ItemStatusBarLayout, ArmorTakesTheNarrowPartOfAFootprint) {
    const std::pair<std::vector<std::string>, ItemStatusBarLayoutResult> cases[] = {
        {{"#"}, {0.5f, -0.5f, 0, true, 0, false}},
        {{"##", "##"}, {1, -1, 0, true, 0, false}},
        {{"#.", "##"}, {1, -1, -0.5f, true, 0, false}},
        {{"###", ".#."}, {1, -1, 0, false, 0, true}},
        {{".#.", "###", ".#."}, {1.5f, -1.5f, 0, true, 0, false}}};
    for (const auto& [rows, layout] : cases)
        EXPECT_EQ(ItemStatusBarLayoutCalculator::TryCalculate(Shape(rows)), layout) << rows[0];
}

class Hud : public PlayFixture {
protected:
    void SetUp() override { StartOnOpenBoard(*this); }

    std::vector<BossHealthBarView*> BossBars() {
        return Find<BossHealthBarManager>().Object().GetAllBelow<BossHealthBarView>();
    }
};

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
    EXPECT_FALSE(wallBar.hpForeground->IsEnabled());
    DamageInfo hit;
    hit.damage = wall.MaxHp() / 4;
    wall.TakeCombatDamageWithResult(hit);
    MoveTo(gun);
    Run(1.4);
    SavePicture("status_bars");
    EXPECT_TRUE(wallBar.hpForeground->IsEnabled());
    EXPECT_NEAR(wallBar.hpForeground->FillAmount(), 0.75f, 0.02f);
    EXPECT_EQ(gunBar.armorText->Text(), "12");
    EXPECT_TRUE(gunBar.armorRoot->IsActive() && gunBar.damageRoot->IsActive() &&
                gunBar.warningView->IsWarningVisible());
    EXPECT_FALSE(wallBar.armorRoot->IsActive());
    EXPECT_FALSE(DragonUnit().Object().TryGetBelow<ItemStatusBarView>()->damageRoot->IsActive());
    gun.SetArmor(0);
    Run(1);
    EXPECT_FALSE(wallBar.hpForeground->IsEnabled() || gunBar.armorRoot->IsActive());
}

TEST_F(Hud, EachHeroHasABarUntilItLeaves) {
    StartEmptyFight(*this);
    CeaseFire(*this);
    PutEnemy(*this, "Common", {9, 0});
    EnemyBase& first = PutEnemy(*this, "B_ShieldHero", {7, 0});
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
    ASSERT_EQ(BossBars().size(), 2u);
    for (const BossHealthBarView* bar : BossBars()) EXPECT_EQ(bar->Get<ProgressBar>().Value(), 1);
    archer.Recycle();
    Run(1);
    EXPECT_EQ(BossBars().size(), 1u);
}

TEST_F(Hud, TheSpeedButtonSwitchesTheSpeedAndExplainsItself) {
    auto& button = Find<SwitchSpeedButton>();
    Click(button);
    EXPECT_FLOAT_EQ(Find<TimeManager>().GameSpeed(), 1.5f);
    EXPECT_EQ(button.Object().TryGetBelow<Label>()->Text(), "x1.5");
    Click(button);
    EXPECT_FLOAT_EQ(Find<TimeManager>().GameSpeed(), 1);

    MoveTo(Find<RankingButton>());
    Run(1);
    SavePicture("hud_hint");
    const auto& hint = Find<HoverInfoBubblePanel>();
    EXPECT_EQ(hint.Object().TryGetBelow<Label>()->Text(), "Damage ranking");
    MoveTo(DragonUnit());
    Run(0.5);
    EXPECT_FALSE(hint.body->IsActive());
}

}  // namespace
}  // namespace game
