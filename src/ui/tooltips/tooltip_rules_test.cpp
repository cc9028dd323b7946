/*
 * Pins down the arithmetic and text rules behind the tooltips with hand-worked numbers, from
 * damage per second to panel placement. The cases call their functions directly on plain records
 * and rectangles, so no scene or manager is set up. In the snapshot case the order of calls
 * matters, since an Update is judged against what was stored before it.
 */
#include "ui/tooltips/item_tooltip_displayers.h"
#include "ui/tooltips/mechanism_explanations.h"
#include "ui/tooltips/tooltip_buff_badges.h"
#include "ui/tooltips/tooltip_layout.h"

#include <gtest/gtest.h>

namespace game {
namespace {

using Mechanism = MechanismExplanationType;

TEST(TooltipFigures, DamagePerSecondCountsReloadsCritsAndCharges) {
    // Six shots at 2 a second take 3 s, and loading takes 1.5 s: 60 damage in 4.5 s is 13.333, and
    // a 10% chance of double damage makes it 14.667.
    const TowerCombatFigures gun{.attack = 10,
                                 .attackSpeed = 2,
                                 .loadDuration = 1.5f,
                                 .critRate = 10,
                                 .clipCapacity = 6,
                                 .critDamage = 2};
    const auto dps = [&](auto change, const char* id = "T_Gun", bool charges = false) {
        TowerTooltipData record;
        record.ID = id;
        if (charges) record.MechanismExplanationTypes = {Mechanism::Charging};
        TowerCombatFigures figures = gun;
        change(figures);
        TowerTooltipCombatUtility::SetCombatStats(record, figures);
        return record.AttackDPS;
    };
    EXPECT_NEAR(dps([](auto&) {}), 14.667f, 0.001f);
    // The chance counts as 100 at most, so 13.333 doubles and goes no higher.
    EXPECT_NEAR(dps([](auto& f) { f.critRate = 150; }), 26.667f, 0.001f);
    EXPECT_NEAR(dps([](auto& f) { f.attackSpeed = 0; }), 0, 0.01f);
    EXPECT_EQ(dps([](auto& f) { f.clipCapacity = -1; }), 0);
    EXPECT_NEAR(dps([](auto& f) { f.bulletNum = 3; }), 44, 0.001f);
    EXPECT_NEAR(dps([](auto& f) { f.targetNumToAttack = 3; }, "T_ForceWaveGun"), 14.667f, 0.001f);
    // A charging tower is reckoned as one shot per load, 50 / 2 = 25, with clip and attack speed
    // left at their defaults.
    EXPECT_EQ(dps([](auto& f) { f = {.attack = 50, .loadDuration = 2}; }, "T_Gun", true), 25);
    EXPECT_EQ(TowerTooltipCombatUtility::FormatAttack(3e9f, "F1"), "2147483647.0");
}

TEST(TooltipFigures, BadgesRoundHalvesToEvenAndDropAnEmptyDecimal) {
    for (const auto& [value, text] : {std::pair{0.25f, "0.2"}, {0.75f, "0.8"}, {2.96f, "3"}, {12.0f, "12"}})
        EXPECT_EQ(TooltipBuffBadgeUtility::FormatNumber(value), text);
}

TEST(TooltipFigures, TheFirstDescriptionTakesValuesUpToItsHighestPlaceholder) {
    // The count is the highest index plus one, so a lone {3} asks for four values.
    for (const auto& [text, count] : {std::pair{"{0} and {1}", 2}, {"none {}{x}{", 0}, {"only {3}", 4}})
        EXPECT_EQ(TowerTooltipDisplayer::CountPlaceholders(text), count) << text;
}

TEST(TooltipSnapshot, FiguresAreNoChangeButTagsAndKindsAre) {
    TooltipStaticContentSnapshot snapshot;
    TowerTooltipData tower;
    tower.Tags = {EItemTag::Poison, EItemTag::Heavy};
    EXPECT_TRUE(snapshot.Update(tower, 1));
    tower.Hp = 5;
    tower.BuffBadges = {{.Key = "Rage"}};
    EXPECT_FALSE(snapshot.Update(tower, 1));
    // The same tags in another order count as a change.
    std::swap(tower.Tags[0], tower.Tags[1]);
    EXPECT_TRUE(snapshot.Update(tower, 1));
    EXPECT_TRUE(snapshot.Update(tower, 2));
    EXPECT_TRUE(snapshot.Update(GeneTooltipData(), 2));
    EXPECT_TRUE(snapshot.Update(ObstacleTooltipData(), 2));
}

TEST(TooltipLayout, APanelShrinksOrMovesIntoTheSafeArea) {
    const Rect safe{-100, -50, 200, 100}, panel{0, -40, 80, 40};
    // The right edge would lie at 170 and the bottom at -70, so the pivot moves 70 left and 20 up.
    EXPECT_EQ(tooltip_fit::ClampPivot({90, -30}, panel, {1, 1}, safe), Vector2(20, -10));
    // Five times as wide, the panel needs 400 where 200 are free, so it is centred from -200 to
    // 200.
    EXPECT_EQ(tooltip_fit::ClampPivot({90, 0}, panel, {5, 1}, safe), Vector2(-200, 0));
    EXPECT_FLOAT_EQ(tooltip_fit::MaxScale({0, 0, 100, 400}, safe), 0.25f);
    EXPECT_FLOAT_EQ(tooltip_fit::MaxScaleAt({60, 0}, panel, safe), 0.5f);
    EXPECT_EQ(tooltip_fit::MaxScaleAt({100, 0}, panel, safe), 0);
}

TEST(TooltipLayout, TheSecondPanelTakesTheSideWithMostRoom) {
    // Equal room on both sides goes to the right, with the tops level. In the fifth case the gap
    // leaves 100 of the 200 units needed, so the panel halves to 100 by 50. A primary that fills
    // the area leaves an empty rectangle.
    const Rect safe{0, 0, 1000, 600};
    const struct {
        Rect primary, expected;
    } cases[] = {{{400, 100, 200, 400}, {610, 400, 200, 100}}, {{780, 100, 200, 400}, {570, 400, 200, 100}},
                 {{50, 0, 900, 400}, {50, 410, 200, 100}},     {{50, 200, 900, 400}, {50, 90, 200, 100}},
                 {{110, 0, 780, 600}, {900, 550, 100, 50}},    {safe, {}}};
    for (const auto& [primary, expected] : cases)
        EXPECT_EQ(TerrainTooltipLayout::PlaceSecondary(primary, {200, 100}, safe, 10), expected) << primary.x;
}

TEST(MechanismExplanations, RelatedMechanismsShareABox) {
    // Both acid pools give one box at the place of the first, and the second Rage is dropped,
    // while GreaterRage keeps a box of its own.
    const Mechanism listed[] = {Mechanism::ToxicAcidPool, Mechanism::Rage, Mechanism::AcidPool,
                                Mechanism::GreaterRage, Mechanism::Rage};
    std::string keys;
    for (const Mechanism type : MechanismExplanationTypeExtensions::GetDistinctDisplayTypes(listed))
        keys += MechanismExplanationTypeExtensions::GetLocalizationKey(type) + " ";
    EXPECT_EQ(keys, "ME_AcidPool ME_Rage ME_Rage+ ");
}

}  // namespace
}  // namespace game
