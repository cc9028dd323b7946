#include "skills/skill_manager.h"

#include "core/language/localization_kit.h"
#include "economy/coin_manager.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "presentation/floating_text/floating_text_manager.h"
#include "presentation/floating_text/mesh_floating_text_renderer.h"
#include "skills/hud/skill_inventory_system.h"
#include "skills/hud/skill_item_ui.h"
#include "skills/skill_registry.h"
#include "testing/family_trial.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"
#include "testing/play_shop.h"
#include "testing/play_skills.h"
#include "testing/play_units.h"

#include <gmock/gmock.h>

namespace game {
namespace {

class Skill_ThatThrows : public ActiveSkill {
public:
    using ActiveSkill::ActiveSkill;
    void LogicUpdate() override { throw Error(ErrorKind::InvalidOperation, "Out of order"); }
};
REGISTER_SKILL(Skill_ThatThrows);

class OwnedSkills : public PlayFixture {
protected:
    void SetUp() override {
        PlayFixture::SetUp();
        StartAtFirstShop(*this);
    }
    static SkillManager& Skills() { return *SkillManager::Instance(); }
    SkillInventorySystem& Inventory() { return Find<SkillInventorySystem>(); }
};

TEST_F(OwnedSkills, OneThatThrowsIsLoggedOnceAndStopsNoOther) {
    const LogCapture log;
    const std::string proper = std::exchange(SkillRecord("S_Fan").SkillClassName, "Skill_ThatThrows");
    GrantSkill(*this, "S_Fan");
    SkillRecord("S_Fan").SkillClassName = proper;
    const Skill& coal = GrantSkill(*this, "S_Coal");
    StartEmptyFight(*this);
    PressKey(key::kSpace);
    const float cooldown = coal.Cooldown();
    Run(1);

    EXPECT_NEAR(coal.Cooldown(), cooldown - 1, 0.05);
    EXPECT_EQ(log.Count(LogType::Error) + log.Count(LogType::Exception), 1);
}

// What a cast does is often not to be seen on the field, and who gets no answer takes the key for broken.
TEST_F(OwnedSkills, EachActiveOnePressedInAFirstFightWorksOrSaysWhyNot) {
    const std::string kRefusals[] = {LocalizationKit::GetLocalizedText("FloatingText", "SkillWithoutTarget"),
                                     LocalizationKit::GetLocalizedText("FloatingText", "SkillTooDear")};
    const UnwatchedTime wait(*this);
    const auto press = [&](const std::string& id) -> std::string {
        StartAtFirstShop(*this);
        for (int i = 0; i < 3; ++i) {
            const Vector2 spot = FreeSpot();
            GridUnit* gun = BuyOnto(*this, "T_Pistol", spot);
            if (!gun) return "no gun stands on the board";
            Hurt(gun->Get<TowerBase>(), 3);
        }
        Skill& skill = GrantSkill(*this, id);
        StartFight(*this);
        if (!RunUntil([] { return !EnemiesOnField().empty(); }, 30)) return "nobody came";
        Run(1);
        const Skill& payer = *skill.GetResourceConsumptionSkill();
        const float cooldown = payer.Cooldown();
        const std::int32_t uses = payer.UseTimes();
        bool isRefused = false;
        const Subscription watching = FloatingTextManager::Instance()->textShown.Subscribe(
            [&](std::string_view text, auto) { isRefused |= std::ranges::count(kRefusals, text) > 0; });
        PressKey(key::kSpace);
        Step(2);
        const auto* interactive = dynamic_cast<const IInteractiveActiveSkill*>(&skill);
        const bool hasWorked = payer.UseTimes() < uses || payer.Cooldown() > cooldown ||
                               (interactive && interactive->IsAwaitingInput());
        return hasWorked != isRefused ? "" : isRefused ? "it works, and says that it doesn't" : "no answer";
    };
    EXPECT_EQ(FaultsAmong(MembersOf(Family::ActiveSkills), press), "");
}

TEST_F(OwnedSkills, AGoldIngotBesideAGunSaysThatItIsTheCoinsThatDontSuffice) {
    const Skill& ingot = GrantSkill(*this, "S_GoldIngot");
    const TowerBase& gun = PutTower(*this, "T_Pistol", {3, 3});
    StartQuietFight(*this);
    PlayerController::MainPlayer()->Transform().SetPosition(gun.Transform().Position());
    Run(0.3);
    std::vector<std::string> texts;
    const Subscription watching = FloatingTextManager::Instance()->textShown.Subscribe(
        [&](std::string_view text, auto) { texts.emplace_back(text); });
    const auto price = static_cast<std::int32_t>(ingot.SkillData()->GetSkillAttributeValues(1).at(0));
    CoinManager::Instance()->SetCoin(price - 1);
    PressKey(key::kSpace);
    EXPECT_THAT(texts, testing::ElementsAre("Not enough coins"));
    CoinManager::Instance()->SetCoin(price);
    PressKey(key::kSpace);
    EXPECT_EQ(CoinManager::Instance()->Coin(), 0);

    // Used up, it is no longer what the key is pressed for.
    GrantSkill(*this, "S_FirstAidKit");
    texts.clear();
    Run(1);
    PressKey(key::kSpace);
    EXPECT_THAT(texts, testing::ElementsAre("Nothing to use it on here"));
}

// Each stays until it is read, and a trail of them covered the way behind her.
TEST_F(OwnedSkills, WhoPressesInVainWhileSheWalksReadsTheRefusalInOnePlace) {
    StartOnOpenBoard(*this);
    GrantSkill(*this, "S_FirstAidKit");
    const auto& texts = *Find<FloatingTextManager>().meshTextRenderer;
    // The dragon's skill waits for a fight, and hers for an item that she touches.
    for (const std::int32_t key : {std::int32_t{'q'}, key::kSpace}) {
        if (key == key::kSpace) StartQuietFight(*this);
        PlayerController::MainPlayer()->TeleportTo({-6, key == key::kSpace ? -4.4f : -3.5f});
        Run(3);
        HoldKey('d');
        for (int press = 0; press < 4; ++press) {
            PressKey(key);
            Run(0.5);
            EXPECT_EQ(texts.ActiveCount(), 1) << key;
        }
        ReleaseKey('d');
    }
}

TEST_F(OwnedSkills, TheMagneticJarsFreePressIsNoRefusal) {
    const Skill& jar = GrantSkill(*this, "S_MagneticJar");
    TowerBase& wall = PutTower(*this, "T_SapphireWall", {1, 1});
    StartQuietFight(*this);
    std::vector<std::string> texts;
    const Subscription watching = FloatingTextManager::Instance()->textShown.Subscribe(
        [&](std::string_view text, auto) { texts.emplace_back(text); });
    wall.SetArmor(5);
    PlayerController::MainPlayer()->Transform().SetPosition(wall.Transform().Position());
    Run(0.3);
    texts.clear();
    PressKey(key::kSpace);
    Run(0.3);
    EXPECT_EQ(wall.Armor(), 0);
    EXPECT_EQ(jar.UseTimes(), jar.UseTimesMax());
    EXPECT_THAT(texts, testing::Not(testing::Contains("Nothing to use it on here")));
}

TEST_F(OwnedSkills, AHastyBurstOfPressesSpendsOneUseAndALaterPressAnother) {
    for (const char* id :
         {"S_TrashCan", "S_TurtleShell", "S_CompoundEye", "S_InfinityMirror", "S_MagneticJar"}) {
        SCOPED_TRACE(id);
        StartOnOpenBoard(*this);
        TowerBase& wall = PutTower(*this, "T_SapphireWall", {1, 1});
        const Skill& skill = GrantSkill(*this, id, 3);
        StartEmptyFight(*this);
        wall.SetArmor(5);
        PlayerController::MainPlayer()->TeleportTo(wall.Transform().Position().XY());
        Run(0.3);
        const std::int32_t most = skill.UseTimes();
        for (int press = 0; press < 4; ++press) {
            PressKey(key::kSpace);
            Run(0.15);
        }
        // The jar's first press is free.
        const std::int32_t isFree = id == std::string_view("S_MagneticJar");
        EXPECT_EQ(skill.UseTimes(), most - 1 + isFree);
        Run(0.4);
        PressKey(key::kSpace);
        EXPECT_EQ(skill.UseTimes(), most - 2 + isFree);
    }
}

TEST_F(OwnedSkills, WhoGoesOnPressingMeansIt) {
    StartOnOpenBoard(*this);
    TowerBase& wall = PutTower(*this, "T_SapphireWall", {1, 1});
    const Skill& skill = GrantSkill(*this, "S_TrashCan", 3);
    StartEmptyFight(*this);
    PlayerController::MainPlayer()->TeleportTo(wall.Transform().Position().XY());
    const std::int32_t most = skill.UseTimes();
    for (int press = 0; press < 10; ++press) {
        PressKey(key::kSpace);
        Run(0.35);
    }
    EXPECT_LE(skill.UseTimes(), most - 3);
}

TEST_F(OwnedSkills, AStoredLevelIsKeptWithinBoundsAndAnUnknownIdIsPassedOver) {
    const LogCapture log;
    SkillNumbers stored;
    stored["S_Thorns"] = std::numeric_limits<std::int32_t>::max();
    stored["S_NoSuchSkill"] = 1;
    stored["S_Coal"] = -5;
    Skills().LoadSkillsFromDict(stored);

    EXPECT_EQ(Skills().FindSkillById("S_Thorns")->Stack(), SkillInventorySystem::kHighestLevel);
    EXPECT_EQ(Skills().FindSkillById("S_Coal")->Stack(), 1);
    EXPECT_EQ(GrantSkill(*this, "S_Fan").Stack(), 1);
}

TEST_F(OwnedSkills, ASkillGoesOnlyWithItsLastLevel) {
    GrantSkill(*this, "S_Thorns", 3);
    Inventory().RemoveSkillItem(&SkillRecord("S_Thorns"), 2);
    ASSERT_TRUE(Skills().HasSkillById("S_Thorns"));
    EXPECT_EQ(Skills().FindSkillById("S_Thorns")->Stack(), 1);
    EXPECT_EQ(Inventory().GetSkillItemByID("S_Thorns")->Stack(), 1);

    Inventory().RemoveSkillItem(&SkillRecord("S_Thorns"), 1);
    EXPECT_FALSE(Skills().HasSkillById("S_Thorns"));
    EXPECT_FALSE(Inventory().GetSkillItemByID("S_Thorns"));
}

}  // namespace
}  // namespace game
