#include "catalog/records/skill_data.h"
#include "engine/content/assets.h"
#include "engine/render/particle_system.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/points.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/text/label.h"
#include "field/entities/obstacle_base.h"
#include "field/entities/player_controller.h"
#include "skills/companions/doge_follower_controller.h"
#include "skills/dragon/dragon_skill_runtime.h"
#include "skills/hud/skill_inventory_system.h"
#include "skills/hud/skill_item_ui.h"
#include "skills/loot/skill_chest.h"
#include "skills/loot/skill_option_ui.h"
#include "skills/skill_manager.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"
#include "testing/play_skills.h"
#include "testing/play_texts.h"
#include "testing/skill_stage.h"

#include <gmock/gmock.h>

namespace game {
namespace {

class SkillHud : public PlayFixture {
protected:
    SkillInventorySystem& Inventory() { return Find<SkillInventorySystem>(); }
    static Rect BoundsOnScreen(const SceneObject& object) {
        const auto corners = object.Transform().TryRect()->WorldCorners();
        Camera* camera = CameraOf(object.Transform());
        return Rect::FromMinMax(WorldToScreen(camera, corners[0]), WorldToScreen(camera, corners[2]));
    }
};

TEST_F(SkillHud, AFourthActiveSkillPushesTheOldestOut) {
    StartAtFirstShop(*this);
    for (const char* id : {"S_Coal", "S_Fan", "S_Feather", "S_IceCube", "S_Thorns"}) GrantSkill(*this, id);
    EXPECT_EQ(Inventory().GetActiveSkillCount(), 3);
    EXPECT_FALSE(SkillManager::Instance()->HasSkillById("S_Coal"));

    const SkillItemUI& thorns = *Inventory().GetSkillItemByID("S_Thorns");
    MoveTo(thorns);
    Run(1);
    SavePicture("hud_tooltip");
    EXPECT_TRUE(thorns.tooltip->IsActive());
    EXPECT_EQ(DescribeTextFaults(*this), "");
}

TEST_F(SkillHud, ACrowdedShopKeepsTheSkillsLargeEnoughForAFingerAndClearOfTheTray) {
    StartAtFirstShop(*this);
    const Rect tray = BoundsOnScreen(Find("StoragePanel/Lip"));
    for (const char* id : {"S_Coal", "S_Fan", "S_Feather"}) {
        GrantSkill(*this, id);
        Step(2);
        for (const SkillItemUI* slot : Inventory().activeSkillPanel->GetAllBelow<SkillItemUI>()) {
            const Rect area = BoundsOnScreen(slot->Object());
            // Of 1080 units that the screen is high.
            EXPECT_GE(area.width * 1080 / PlayOptions().height, 88);
            EXPECT_FALSE(area.Overlaps(tray));
            if (!slot->activeTip->IsActive()) continue;
            for (const SkillItemUI* other : Inventory().activeSkillPanel->GetAllBelow<SkillItemUI>())
                EXPECT_FALSE(BoundsOnScreen(*slot->activeTip)
                                 .Overlaps(BoundsOnScreen(*other->stackText->Object().Parent())))
                    << "The key of " << slot->Name() << " hides a level.";
        }
    }
}

TEST_F(SkillHud, TheButtonCastsInCombat) {
    StartAtFirstShop(*this, {.width = 2520, .height = 1080});
    const Skill& coal = GrantSkill(*this, "S_Coal");
    StartEmptyFight(*this);
    for (const std::int32_t other : {key::kMouse1, key::kMouse2}) {
        Click(Find("SkillButton"), other);
        EXPECT_EQ(coal.Cooldown(), 0);
    }
    Click(Find("SkillButton"));
    EXPECT_GT(coal.Cooldown(), 0);
}

// Beside the dragon's dark skill it would promise a cast.
TEST_F(SkillHud, AnActiveSkillIsDarkWhereItCantBeCast) {
    StartAtFirstShop(*this);
    GrantSkill(*this, "S_Fan");
    GrantSkill(*this, "S_Feather");
    const Image& icon = *Inventory().GetSkillItemByID("S_Feather")->iconImage;
    const Color inShop = icon.Color();
    EXPECT_LT(inShop.r, 0.5f);
    StartEmptyFight(*this);
    EXPECT_EQ(icon.Color(), Color::White());
    EndWave(*this);
    EXPECT_EQ(icon.Color(), inShop);
}

// Beside the round button and the dragon's skill, which count theirs, a level would be taken for uses.
TEST_F(SkillHud, InAFightTheNumberOnASkillWithUsesIsHowOftenItStillCasts) {
    const std::vector<PlacedUnit> units{{"T_Pistol"}};
    for (const std::string_view id : {"S_Bubble", "S_TurtleShell", "S_TrashCan", "S_Dice"}) {
        SCOPED_TRACE(id);
        StartOnOpenBoard(*this);
        PutUnit(*this, units[0].id, units[0].cell);
        // One press fires both, so the first one rests.
        Skill& coal = GrantSkill(*this, "S_Coal");
        GrantSkill(*this, id, 3);
        SkillManager::Instance()->RegisterRuntimeSkillFilter(
            this, [](const SkillDataSO& record) { return record.ID == "S_TurtleShell"; });
        const Label& number = *Inventory().GetSkillItemByID(id)->stackText;
        EXPECT_EQ(number.Text(), "3");

        SkillStage stage(*this, units);
        stage.Fight();
        stage.Touch();
        coal.SetCooldown(900);
        std::vector<std::string> shown{number.Text()};
        const Subscription casts =
            SkillManager::OnActiveSkillUsed.Subscribe([&] { shown.push_back(number.Text()); });
        for (int presses = 0; presses < 10; ++presses) {
            stage.Cast();
            Run(1);
        }
        ASSERT_GT(shown.size(), 1u);
        for (std::size_t cast = 0; cast < shown.size(); ++cast)
            EXPECT_EQ(shown[cast], ToText(shown.size() - 1 - cast));
        EndWave(*this);
        EXPECT_EQ(number.Text(), "3");
    }
}

TEST_F(SkillHud, InAFightASkillThatOnlyRestsShowsNoNumber) {
    StartOnOpenBoard(*this);
    GrantSkill(*this, "S_Coal");
    GrantSkill(*this, "S_PrismRail", 2);
    const SceneObject& disc = *Inventory().GetSkillItemByID("S_PrismRail")->stackText->Object().Parent();
    EXPECT_TRUE(disc.IsActiveSelf());
    StartEmptyFight(*this);
    EXPECT_FALSE(disc.IsActiveSelf());
    EndWave(*this);
    EXPECT_TRUE(disc.IsActiveSelf());
}

// A fight has no other way to read the skill that one fires by hand.
TEST_F(SkillHud, TheButtonTellsWhatItFiresAndFiresItWhileItTells) {
    StartAtFirstShop(*this);
    const Skill& coal = GrantSkill(*this, "S_Coal");
    const SkillItemUI& slot = *Inventory().GetSkillItemByID("S_Coal");
    StartEmptyFight(*this);
    MoveTo(Find("SkillButton"));
    Step();
    EXPECT_TRUE(slot.tooltip->IsActive());
    Click(Find("SkillButton"));
    EXPECT_GT(coal.Cooldown(), 0);
    MoveTo(AimAtCell({8, 1}));
    Step();
    EXPECT_FALSE(slot.tooltip->IsActive());
}

TEST_F(SkillHud, EveryCastIsSeenRoundThePrincess) {
    StartOnOpenBoard(*this);
    PutUnit(*this, "T_Pistol", {5, 2});
    StartEmptyFight(*this);
    const auto& ring = Find("Cast/Ring").Get<ParticleSystem>();
    int casts = 0;
    for (const Ref<SkillDataSO>& record : LoadAll<SkillDataSO>("SO/Skill")) {
        if (record->DebugOnly || record->SkillType != ESkillType::Active) continue;
        SCOPED_TRACE(record->ID);
        const Skill& skill = GrantSkill(*this, record->ID);
        ASSERT_TRUE(RunUntil([&] { return ring.LiveCount() == 0; }));
        const float cooldown = skill.Cooldown();
        const std::int32_t uses = skill.UseTimes();
        PressKey(key::kSpace);
        Step();
        if (skill.Cooldown() > cooldown || skill.UseTimes() < uses) {
            ++casts;
            ASSERT_EQ(ring.LiveCount(), 1);
            EXPECT_LT(
                Distance(ring.Particles()[0].position.XY(), PlayerController::MainPlayer()->BodyPosition()),
                1);
        }
        Inventory().RemoveSkillItem(record.Get(), record->MaxStack);
    }
    EXPECT_GT(casts, 15);
}

TEST_F(SkillHud, ATooltipIsAsLargeInACrowdedShop) {
    StartAtFirstShop(*this);
    const auto widthOfTooltip = [this] {
        const SkillItemUI& slot = *Inventory().GetSkillItemByID("S_Feather");
        MoveTo(slot);
        Run(0.2);
        const auto corners = slot.tooltip->Transform().MakeRect().WorldCorners();
        return corners[2].x - corners[0].x;
    };
    GrantSkill(*this, "S_Feather");
    const float alone = widthOfTooltip();
    for (const char* id : {"S_Fan", "S_IceCube"}) GrantSkill(*this, id);
    EXPECT_NEAR(widthOfTooltip(), alone, alone / 100);
}

TEST_F(SkillHud, TheWhetstonesBarStaysBelowThePurseAndTheFlags) {
    for (const int width : {1280, 1024}) {
        StartOnOpenBoard(*this, {.width = width, .height = width == 1024 ? 768 : 720});
        GrantSkill(*this, "S_WhetstoneV2");
        StartEmptyFight(*this);
        // The picture takes them in, and moves her to its upper edge.
        for (float x = -10; x <= 10; x += 4) PutEnemy(*this, "B_ShieldHero", {x, -9});
        PlayerController::MainPlayer()->TeleportTo({-3, 8});
        Run(3);
        PressKey(key::kSpace);
        Run(0.5);
        SavePicture(Format("whetstone_top_{0}", width));
        const auto edgeOf = [](const SceneObject& part, int corner) {
            const auto corners = part.Transform().TryRect()->WorldCorners();
            return WorldToScreen(CameraOf(part.Transform()), corners[corner]).y;
        };
        EXPECT_LT(edgeOf(Find("Bar/Successes"), 1), edgeOf(Find("Wallet/Coins"), 0)) << width;
    }
}

TEST_F(SkillHud, TheDogsShadowLiesAsDeepAsHers) {
    StartAtFirstShop(*this);
    GrantSkill(*this, "S_Doge");
    Step();
    const auto* hers =
        PlayerController::MainPlayer()->Object().FindPath("BodyHolder/Shadow")->TryGetBelow<SpriteRenderer>();
    const SpriteRenderer& its = *Find<DogeFollowerController>().shadowRenderer;
    EXPECT_EQ(its.SortingLayer(), hers->SortingLayer());
    EXPECT_EQ(its.SortingOrder(), hers->SortingOrder());
}

TEST_F(SkillHud, TheDragonRaisesStonesTwiceInARunAndOnlyInCombat) {
    StartOnOpenBoard(*this);
    const auto stones = [&] { return World().FindAll<ObstacleBase>().size(); };
    PressKey('q');
    EXPECT_EQ(stones(), 0u);
    StartEmptyFight(*this);
    for (const std::size_t expected : {5u, 10u, 10u}) {
        PressKey('q');
        Run(1);
        EXPECT_EQ(stones(), expected);
    }
    EXPECT_EQ(DescribeBoardFaults(), "");
}

TEST_F(SkillHud, AHastyBurstOfPressesSpendsOneOfTheDragonsUses) {
    StartOnOpenBoard(*this);
    StartEmptyFight(*this);
    const auto stones = [&] { return World().FindAll<ObstacleBase>().size(); };
    for (int press = 0; press < 4; ++press) {
        PressKey('q');
        Run(0.2);
    }
    EXPECT_EQ(stones(), 5u);
    Run(0.5);
    Click(*Inventory().DragonSkillItem());
    EXPECT_EQ(stones(), 10u);
}

TEST_F(SkillHud, TheGreatHaulTakesSeveralCardsFromTheNextChest) {
    StartAtFirstShop(*this);
    Find<DragonSkillRuntime>().SetDebugSkill("DS_GreatHaul");
    StartEmptyFight(*this);
    Click(*Inventory().DragonSkillItem());
    const std::int32_t owned = SkillManager::Instance()->GetSkillCount();
    SkipToLoot(*this);
    OpenChest(*this);
    Click(*OfferedCards(*this).at(0));
    TakeCard(*this, 1);
    EXPECT_EQ(SkillManager::Instance()->GetSkillCount(), owned + 2);
}

TEST_F(SkillHud, AHaulAsksBeforeItPushesOutAnActiveSkill) {
    StartAtFirstShop(*this);
    for (const char* id : {"S_Coal", "S_Fan", "S_IceCube"}) GrantSkill(*this, id);
    Find<DragonSkillRuntime>().SetDebugSkill("DS_GreatHaul");
    StartEmptyFight(*this);
    Click(*Inventory().DragonSkillItem());
    SkipToLoot(*this);
    SkillChest& chest = Find<SkillChest>();
    chest.Initialize({SkillRecord("S_TrashCan"), SkillRecord("S_MagicStaff"), SkillRecord("S_Pepper")},
                     LootChestSeedContext(), false);
    OpenChest(*this);
    for (const SkillOptionUI* card : OfferedCards(*this)) Click(*card);
    Click(Find("Content/Confirm"));
    Run(0.5);
    // One question for each skill that would go; whoever declines still has them all.
    EXPECT_THAT(Find("ActiveConfirm/Description/Text_Description").Get<Label>().Text(),
                ::testing::HasSubstr("Coal"));
    Click(Find("ActiveConfirm/Cancel"));
    Run(0.5);
    EXPECT_TRUE(SkillManager::Instance()->HasSkillById("S_Coal"));
    for (const SkillOptionUI* card : OfferedCards(*this)) Click(*card);
    Click(Find("Content/Confirm"));
    Run(0.5);
    Click(Find("ActiveConfirm/Confirm"));
    Run(0.5);
    EXPECT_THAT(Find("ActiveConfirm/Description/Text_Description").Get<Label>().Text(),
                ::testing::HasSubstr("Fan"));
    EXPECT_TRUE(SkillManager::Instance()->HasSkillById("S_Coal"));
    Click(Find("ActiveConfirm/Confirm"));
    Run(1);
    for (const char* id : {"S_IceCube", "S_TrashCan", "S_MagicStaff", "S_Pepper"})
        EXPECT_TRUE(SkillManager::Instance()->HasSkillById(id)) << id;
    for (const char* id : {"S_Coal", "S_Fan"}) EXPECT_FALSE(SkillManager::Instance()->HasSkillById(id)) << id;
}

}  // namespace
}  // namespace game
