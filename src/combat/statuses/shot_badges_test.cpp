// What the tip of a gun promises for its shots is what they bring, with neighbors too.

#include "combat/statuses/gameplay_tooltip_service.h"
#include "combat/statuses/poison_runtime_service.h"
#include "combat/statuses/wound_runtime_service.h"
#include "core/language/localization_kit.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/entities/tower_stat_limits.h"
#include "mechanics/links/link_manager.h"
#include "testing/play_mechanisms.h"
#include "testing/play_units.h"

namespace game {
namespace {

class ShotBadges : public MechanismFixture {
protected:
    // Three touch a gun of three cells in a row, and the fourth a corner too.
    TowerBase& PutBeside(const std::string& gun, EItemTag family, int neighbours) {
        ClearField();
        TowerBase& tower = PutTower(*this, gun, {1, 1});
        constexpr Vector2Int kRound[] = {{1, 0}, {2, 0}, {0, 1}, {0, 2}};
        for (int i = 0; i < neighbours; ++i) Gene({.id = "P_UniversalClay", .tags = {family}}, kRound[i]);
        LinkManager::UpdateBoardLinks();
        Step(2);
        return tower;
    }
};

TEST_F(ShotBadges, SayWhatTheNextHitAddsWithNeighbours) {
    struct Row {
        const char* gun;
        EItemTag family;
        int neighbours;
    };
    Fight();
    for (const Row& row : {Row{"T_VenomSprayer", EItemTag::Poison, 0},
                           {"T_VenomSprayer", EItemTag::Poison, 3},
                           {"T_BurstRedArrow", EItemTag::Blood, 0},
                           {"T_BurstRedArrow", EItemTag::Blood, 4}}) {
        TowerBase& gun = PutBeside(row.gun, row.family, row.neighbours);
        const GameplayTooltipSnapshot badges = gun.Tooltip()->ReadGameplayTooltip(&gun.Object());
        const EnemyBase& dummy = DummyNear(gun, {2.5f, 0});
        EXPECT_TRUE(RunUntil([&] { return HealthLost(dummy) > 0; }));
        Step(3);
        EXPECT_EQ(dummy.PoisonRuntime()->GetPoisonStack(&dummy), badges.Poison) << row.gun << row.neighbours;
        EXPECT_EQ(dummy.Wounds()->GetWoundStack(&dummy), badges.Wound) << row.gun << row.neighbours;
        EXPECT_EQ(badges.Poison + badges.Wound, row.neighbours > 0 ? 3 : 1) << row.gun;
    }
}

TEST_F(ShotBadges, NameTheLimitOfAttackSpeed) {
    for (const char* language : {"en", "zh-Hans"}) {
        Start({.language = language});
        EXPECT_NE(LocalizationKit::GetLocalizedText("Tooltip", "Attack Speed")
                      .find(ToText(TowerStatLimits::MaxAttackSpeed)),
                  std::string::npos);
    }
}

// Half a bullet is none.
TEST_F(ShotBadges, CountWholeBullets) {
    const TowerBase& gun = PutBeside("T_FrostVenomInjector", EItemTag::Freeze, 3);
    EXPECT_EQ(gun.Tooltip()->ReadGameplayTooltip(&const_cast<TowerBase&>(gun).Object()).ExtraBullet, 1);
}

}  // namespace
}  // namespace game
