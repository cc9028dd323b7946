#include "economy/coin_manager.h"
#include "engine/render/sorting_layers.h"
#include "engine/render/sprite_renderer.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/text/label.h"
#include "field/entities/player_controller.h"
#include "field/grid/airwall_controller.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "meta/meta_progress_runtime.h"
#include "run/loop/level_manager.h"
#include "run/waves/round_runtime_data.h"
#include "run/waves/wave_manager.h"
#include "save/save_manager.h"
#include "skills/bonds/skill_bond_runtime_service.h"
#include "skills/hud/active_skill_btn.h"
#include "skills/hud/skill_inventory_system.h"
#include "skills/loot/skill_chest.h"
#include "skills/loot/skill_needs.h"
#include "skills/loot/skill_option_ui.h"
#include "skills/loot/skill_selection_animator.h"
#include "skills/loot/skill_selection_system.h"
#include "skills/loot/skill_spawn_kit.h"
#include "skills/skill_data_manager.h"
#include "skills/skill_interfaces.h"
#include "skills/skill_manager.h"
#include "skills/skill_ui_manager.h"
#include "testing/play_camp.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_profile.h"
#include "testing/play_run.h"
#include "testing/play_skills.h"
#include "testing/play_texts.h"
#include "testing/play_units.h"

namespace game {
namespace {

class Loot : public PlayFixture {
protected:
    // As if the wave of this round, counted from 0, had just been cleared.
    void StartAtLoot(std::int32_t round, const PlayOptions& options = {}) {
        StartAtFirstShop(*this, options);
        LevelManager::Instance()->SetRound(round);
        SkipToLoot(*this);
    }
    // And the board takes the player's input again.
    bool LootEnds() {
        return RunUntil([] {
            return LevelManager::CurrentState() != LevelState::Loot && !GameplayInputGate::IsLocked();
        });
    }
    std::vector<std::string> OfferedIds() {
        std::vector<std::string> ids;
        for (const SkillOptionUI* card : OfferedCards(*this)) ids.push_back(card->SkillData()->ID);
        return ids;
    }
    void Offer(std::initializer_list<std::string_view> ids) {
        SkillDataList options;
        for (const std::string_view id : ids) options.emplace_back(&SkillRecord(id));
        Find<SkillChest>().Initialize(std::move(options), {}, false);
        OpenChest(*this);
    }
    static SkillManager& Skills() { return *SkillManager::Instance(); }
};

TEST_F(Loot, ThePrincessOpensAChestByWalkingIntoIt) {
    StartOnOpenBoard(*this);
    SkipToLoot(*this);
    SkillChest& chest = Find<SkillChest>();
    chest.Transform().SetPosition({-4, 2, 0});
    PlayerController::MainPlayer()->TeleportTo({-4, 0});
    Run(0.5);
    ASSERT_FALSE(SkillUIManager::Instance()->IsChestOpening());
    HoldKey('w');
    EXPECT_TRUE(RunUntil([] { return SkillUIManager::Instance()->IsChestOpening(); }, 1));
}

// It lets frozen enemies be knocked back, which no item of the Freeze family does.
TEST_F(Loot, TheFrostYoYoIsOfferedToWhoHasOrCanBuyWhatKnocksBack) {
    const auto isOffered = [] {
        return SkillSpawnKit::PassesRuntimeSkillFilters(&SkillRecord("S_FrostYoYo"));
    };
    for (const char* heavy : {"S_HeavyToken", "T_HeavyShotgun"}) {
        StartOnOpenBoard(*this);
        GrantSkill(*this, "S_FreezeToken");
        PutUnit(*this, "T_IceShooter", {1, 1});
        EXPECT_FALSE(isOffered());
        if (heavy[0] == 'S')
            GrantSkill(*this, heavy);
        else
            PutUnit(*this, heavy, {1, 4});
        EXPECT_TRUE(isOffered()) << heavy;
    }
}

// What one needs is on sale with the token that brings the skill itself.
TEST_F(Loot, AStandardRunOffersEverySkill) {
    const RunChoice choice{.weapon = "MagicWand"};
    StartInCamp(*this, {}, [&] {
        UnlockForChoice(choice, true);
        UnlockFamily(EItemTag::Mana, choice);  // Its pot is one of the dearest goods.
    });
    SetOut(*this, choice);
    GrantSkill(*this, "S_HeavyToken");
    const auto& store = Find<SkillDataManager>();
    for (const auto& [id, record] : store.SkillDataDict())
        EXPECT_TRUE(record->DebugOnly || SkillNeeds().AreMetFor(*record)) << id;
}

TEST_F(Loot, AChestThatIsClickedWhileItSlidesOpensWhenItLiesStill) {
    StartAtFirstShop(*this);
    StartFight(*this);
    PlayerController::MainPlayer()->TeleportTo({-4, 3});
    LevelManager::Instance()->WaveManager()->SetSpawnPosition({4, 3, 0});
    EndWave(*this);
    ASSERT_TRUE(RunUntil([&] { return World().FindFirst<SkillChest>() != nullptr; }));
    Run(0.3);
    Click(Find<SkillChest>());
    EXPECT_FALSE(SkillUIManager::Instance()->IsChestOpening());
    EXPECT_TRUE(RunUntil([] { return SkillUIManager::Instance()->IsChestOpening(); }, 1));
}

TEST_F(Loot, ThePrincessWalksRoundTheBoardToAChest) {
    StartOnOpenBoard(*this);
    // From top to bottom, and behind it the chest on a gun.
    for (int y = 0; y < Board().mapSize.y; ++y) PutUnit(*this, "P_Spring", {2, y});
    PutUnit(*this, "T_Pistol", {3, 2});
    SkipToLoot(*this);
    Find<SkillChest>().Transform().SetPosition(Board().GridPosToWorldPos({3, 2}));
    PlayerController::MainPlayer()->TeleportTo(Board().GridPosToWorldPos({1, 1}));
    Run(2);
    const auto walk = [&](char way, double seconds) {
        HoldKey(way);
        Run(seconds);
        ReleaseKey(way);
    };
    walk('s', 0.6);
    walk('d', 0.48);
    EXPECT_FALSE(SkillUIManager::Instance()->IsChestOpening());
    walk('w', 0.6);
    EXPECT_TRUE(SkillUIManager::Instance()->IsChestOpening());
}

TEST_F(Loot, AChestFromTheFieldsEdgeLiesWherePrincessAndPointerReachIt) {
    StartOnOpenBoard(*this, {.width = 1024, .height = 768});
    LevelManager& level = *LevelManager::Instance();
    AirwallController& walls = Find<AirwallController>();
    for (const Vector2 corner : {Vector2{1, 1}, {1, -1}, {-1, -1}, {-1, 1}}) {
        SCOPED_TRACE(Format("{0}, {1}", corner.x, corner.y));
        StartEmptyFight(*this);
        Run(walls.moveDuration);
        level.WaveManager()->SetSpawnPosition(corner * 15);
        level.CombatWaveClear();
        WaitForState(*this, LevelState::Loot);
        SkillChest& chest = Find<SkillChest>();
        const Vector2 fallen = chest.Transform().Position().XY();
        Run(3);
        // It slides in any direction; these are the worst.
        const float slide = chest._initialSpeed * chest._moveDuration / 2;
        const Vector2 farthest = fallen + corner * slide,
                      room = walls.CurrentPlayerWorldBounds().extents.XY();
        EXPECT_LT(std::abs(farthest.x), room.x);
        EXPECT_LT(std::abs(farthest.y), room.y);
        chest.Transform().SetPosition(farthest);
        Run(0.2);
        TakeAllLoot(*this);
        ASSERT_TRUE(LootEnds());
        level.SkipRound(0);
    }
}

TEST_F(Loot, AChestHidesTheSignsOfTheItemUnderIt) {
    StartOnOpenBoard(*this);
    const SceneObject& gun = PutUnit(*this, "T_Pistol", {1, 1}).Object();
    SkipToLoot(*this);
    const auto rank = [](const auto& drawn) {
        return std::pair(sorting_layers::RankOf(drawn.SortingLayer()), drawn.SortingOrder());
    };
    EXPECT_GT(rank(*Find<SkillChest>()._rendererBody), rank(*gun.TryGetBelow<Canvas>()));
}

TEST_F(Loot, TheChosenCardBecomesASkillAndTheRunGoesOn) {
    StartAtLoot(0);
    SavePicture("loot_chest");
    const std::int32_t owned = Skills().GetSkillCount();
    OpenChest(*this);
    const std::vector<std::string> ids = OfferedIds();
    ASSERT_EQ(ids.size(), 3u);
    Click(*OfferedCards(*this)[1]);
    Run(0.5);
    SavePicture("loot_cards");
    TakeCard(*this, 2);

    EXPECT_TRUE(Skills().HasSkillById(ids[2]));
    EXPECT_EQ(Skills().GetSkillCount(), owned + 1);
    EXPECT_TRUE(LootEnds());
}

TEST_F(Loot, SkippingPaysCoinsInPlaceOfASkill) {
    StartAtLoot(0);
    const std::int32_t owned = Skills().GetSkillCount(), coins = CoinManager::Instance()->Coin();
    OpenChest(*this);
    Click(Find("Content/Skip"));
    ASSERT_TRUE(LootEnds());
    Run(3);

    EXPECT_EQ(Skills().GetSkillCount(), owned);
    EXPECT_GT(CoinManager::Instance()->Coin(), coins);
}

// The last enemy may have fallen where a button of the panel will stand.
TEST_F(Loot, ClicksThatGoOnAtAChestDecideNothing) {
    const auto start = [&] {
        StartAtLoot(0);
        SaveManager::ActiveProgressInputs()->SetUnlockedMetaProgress(IdList{"RoyalSelection"});
        MetaProgressRuntime::Instance()->ReloadUnlockedIds();
        CoinManager::Instance()->SetCoin(90);
    };
    start();
    OpenChest(*this);
    const Vector2 skip = Aim(Find("Content/Skip")).Pixel(World()),
                  reroll = Aim(Find("Content/Reroll")).Pixel(World());
    const auto play = [&](Vector2 place, bool isHeld) {
        start();
        Click(Find<SkillChest>());
        const auto clickOn = [&] {
            Run(0.2);
            Click(Aim::OnScreen(place));
        };
        const SkillSelectionSystem& panel = Find<SkillSelectionSystem>();
        const auto isDealt = [&] {
            return !panel.CurrentOptions().empty() && panel.uiAnimator->mainCanvasGroup->IsInteractable();
        };
        const auto isTimeToHold = [&] { return isHeld && !panel.CurrentOptions().empty(); };
        for (int clicks = 0; clicks < 30 && !isDealt() && !isTimeToHold(); ++clicks) clickOn();
        if (isHeld) {
            // This press is no double click, and ends when the cards have just come to rest.
            Run(0.5);
            HoldKey(key::kMouse0);
            ASSERT_TRUE(RunUntil(isDealt));
        }
        ASSERT_TRUE(isDealt());
        const SkillDataList offer = panel.CurrentOptions();
        if (isHeld) ReleaseKey(key::kMouse0);
        for (int clicks = 0; clicks < 3; ++clicks) clickOn();
        EXPECT_EQ(panel.CurrentOptions(), offer);
        EXPECT_EQ(CoinManager::Instance()->Coin(), 90);
        // By then he has seen what he does.
        Run(0.6);
        Click(Aim::OnScreen(place));
        EXPECT_NE(panel.CurrentOptions(), offer);
    };
    for (const Vector2 place : {skip, reroll})
        for (const bool isHeld : {false, true}) play(place, isHeld);
}

TEST_F(Loot, ARerollNeedsItsUpgradeAndCostsCoins) {
    StartAtLoot(0);
    OpenChest(*this);
    Run(1);
    EXPECT_FALSE(TryFind("Content/Reroll"));

    MetaProgressRuntime& meta = *MetaProgressRuntime::Instance();
    SaveManager::ActiveProgressInputs()->SetUnlockedMetaProgress(IdList{"RoyalSelection"});
    meta.ReloadUnlockedIds();
    ASSERT_GT(meta.GetLootRerollCost(), 0);
    CoinManager::Instance()->SetCoin(meta.GetLootRerollCost());
    Run(1);
    SavePicture("loot_reroll");
    const std::vector<std::string> first = OfferedIds();
    Click(Find("Content/Reroll"));
    Run(3);
    const std::vector<std::string> second = OfferedIds();
    ASSERT_EQ(second.size(), 3u);
    EXPECT_NE(second, first);
    EXPECT_EQ(CoinManager::Instance()->Coin(), 0);

    Click(Find("Content/Reroll"));
    Run(3);
    EXPECT_EQ(OfferedIds(), second);
    TakeCard(*this);
    EXPECT_TRUE(Skills().HasSkillById(second[0]));
    EXPECT_TRUE(LootEnds());
}

class TokenRerolls : public Loot {
protected:
    void OpenWithTokensLeft(std::size_t count) {
        StartAtFirstShop(*this);
        SaveManager::ActiveProgressInputs()->SetUnlockedMetaProgress(IdList{"RoyalSelection"});
        MetaProgressRuntime::Instance()->ReloadUnlockedIds();
        IdList left{"S_DefendToken", "S_PoisonToken", "S_FreezeToken"};
        left.resize(count);
        Skills().RegisterRuntimeSkillFilter(this, [left](const SkillDataSO& record) {
            return !record.ID.ends_with("Token") || std::ranges::count(left, record.ID) > 0;
        });
        LevelManager::Instance()->SetRound(2);
        SkipToLoot(*this);
        OpenChest(*this, true);
        Run(3);
    }
    // What it has cost.
    std::int32_t Reroll() {
        CoinManager::Instance()->SetCoin(90);
        Click(Find("Content/Reroll"));
        Run(3);
        return 90 - CoinManager::Instance()->Coin();
    }
};

TEST_F(TokenRerolls, OfTheLastTokensCostNothing) {
    OpenWithTokensLeft(2);
    const std::vector<std::string> offer = OfferedIds();
    EXPECT_EQ(Reroll(), 0);
    EXPECT_EQ(OfferedIds(), offer);
}

TEST_F(TokenRerolls, ThatArePaidForAlwaysBringAnotherToken) {
    OpenWithTokensLeft(3);
    for (int reroll = 0; reroll < 12; ++reroll) {
        const std::vector<std::string> offer = OfferedIds();
        ASSERT_EQ(offer.size(), 2u);
        EXPECT_GT(Reroll(), 0);
        EXPECT_FALSE(std::ranges::is_permutation(OfferedIds(), offer)) << reroll;
    }
}

TEST_F(Loot, TheEyeFreesTheFieldAndBringsTheSameCardsBack) {
    StartAtLoot(0);
    OpenChest(*this);
    Run(1);
    const std::vector<std::string> ids = OfferedIds();
    Click(Find("HideButton/OpenEye"));
    Run(1);
    EXPECT_FALSE(TryFind("Content/Skip"));
    EXPECT_FALSE(GameplayInputGate::IsLocked());
    SavePicture("loot_hidden");

    // Whoever comes back to the empty field reads there why nothing goes on.
    Click(Find("HideButton/CloseEye/HiddenHint"));
    Run(1);
    EXPECT_TRUE(GameplayInputGate::IsLocked());
    EXPECT_EQ(OfferedIds(), ids);
    TakeCard(*this);
    EXPECT_TRUE(LootEnds());
}

TEST_F(Loot, AClickOnAnotherChestBringsHiddenCardsBackFirst) {
    StartAtLoot(2);
    OpenChest(*this);
    const std::vector<std::string> ids = OfferedIds();
    Click(Find("HideButton/OpenEye"));
    Run(1);
    ASSERT_FALSE(GameplayInputGate::IsLocked());
    Click(Find<SkillChest>());
    Run(1);
    EXPECT_TRUE(GameplayInputGate::IsLocked());
    EXPECT_EQ(OfferedIds(), ids);
    TakeCard(*this);
    OpenChest(*this, true);
    TakeCard(*this);
    EXPECT_TRUE(LootEnds());
}

TEST_F(Loot, TheLootLastsUntilTheTokenChestIsOpenedToo) {
    StartAtLoot(2, {.language = "zh-Hans"});
    SavePicture("loot_two_chests");
    OpenChest(*this);
    TakeCard(*this);
    Run(1);
    ASSERT_EQ(LevelManager::CurrentState(), LevelState::Loot);

    OpenChest(*this, true);
    SavePicture("loot_tokens");
    EXPECT_FALSE(TryFind("Content/Skip"));
    const std::string token = OfferedIds().at(0);
    EXPECT_TRUE(token.ends_with("Token"));
    TakeCard(*this);
    EXPECT_TRUE(Skills().HasSkillById(token));
    EXPECT_TRUE(LootEnds());
}

TEST_F(Loot, ACardShowsTheTagsThatItsSkillIsFor) {
    StartAtLoot(1);
    OpenChest(*this);
    SkillOptionUI& card = *OfferedCards(*this).at(0);
    for (const auto& [id, record] : Skills().SkillDataManager()->SkillDataDict()) {
        if (SkillDataManager::IsToken(record.Get())) continue;
        card.SetSkillData(*record, false, nullptr);
        auto tags = SkillTokenRequirementHelper::GetRequiredTags(record.Get());
        std::erase(tags, EItemTag::None);
        const int shown =
            card.skillTokenIcon->Object().IsActive() + card.skillTokenIcon1->Object().IsActive();
        EXPECT_EQ(shown, std::min<int>(2, static_cast<int>(tags.size()))) << id;
    }
}

// A run finds two of fourteen, so hardly anybody would ever see a skill that needs a certain pair.
TEST_F(Loot, OneTokenIsEnoughForEachSkill) {
    StartAtFirstShop(*this);
    for (const auto& [id, record] : Skills().SkillDataManager()->SkillDataDict()) {
        if (SkillDataManager::IsToken(record.Get())) continue;
        std::vector<EItemTag> tokens{EItemTag::Normal};
        if (!record->ItemTags.empty()) tokens.push_back(record->ItemTags.front());
        EXPECT_TRUE(SkillTokenRequirementHelper::IsAvailableByOwnedTokenTags(record.Get(), &tokens)) << id;
    }
}

TEST_F(Loot, TheCardOfAnActiveSkillNamesTheKeyThatFiresIt) {
    StartAtLoot(0);
    Offer({"S_Coal", "S_Thorns"});
    SavePicture("loot_active_key");
    const std::vector<SkillOptionUI*> cards = OfferedCards(*this);
    EXPECT_TRUE(cards[0]->activeText->Object().IsActive());
    EXPECT_NE(cards[0]->activeText->Text().find("Space"), std::string::npos);
    EXPECT_FALSE(cards[1]->activeText->Object().IsActive());
}

// The settings open over the cards, too.
TEST_F(Loot, TheSignsOfAnActiveSkillFollowItsKey) {
    const auto bind = [&](std::string_view slot, std::int32_t code) {
        PressKey(key::kEscape);
        Run(0.5);
        Click(Find("KeysTab"));
        Run(0.5);
        Click(Find("Keys/ActiveSkill/" + std::string(slot)));
        Run(0.5);
        PressKey(code);
        Run(0.5);
        PressKey(key::kEscape);
        Run(0.5);
    };
    StartAtLoot(0);
    Offer({"S_Coal", "S_Thorns"});
    const Label& sign = *OfferedCards(*this)[0]->activeText;
    bind("Primary", 'u');
    EXPECT_EQ(PlainText(sign.Text()), "Press U to use it");
    // Escape frees the slot.
    bind("Primary", key::kEscape);
    EXPECT_EQ(PlainText(sign.Text()), "Active skill");
    bind("Secondary", 'k');
    EXPECT_EQ(PlainText(sign.Text()), "Press K to use it");
    // A finger has a button for it.
    Tap(Aim::OnScreen({3, 300}));
    EXPECT_EQ(PlainText(sign.Text()), "Active skill");
    MoveTo(Aim::OnScreen({3, 300}));
    Step();
    EXPECT_EQ(PlainText(sign.Text()), "Press K to use it");

    TakeCard(*this);
    PlayToNextShop(*this);
    StartEmptyFight(*this);
    EXPECT_EQ(PlainText(Find<ActiveSkillBtn>().keyText->Text()), "K");
}

TEST_F(Loot, ASecondActiveSkillIsAskedAboutAndMayBeRefused) {
    StartAtLoot(0);
    GrantSkill(*this, "S_Coal");
    Offer({"S_IceCube", "S_Coal"});
    Click(*OfferedCards(*this)[0]);
    // A double click doesn't answer the question too.
    Click(Find("Content/Confirm"));
    Run(0.15);
    PressKey(key::kMouse0);
    Run(1);
    SavePicture("loot_second_active");
    Click(Find("ActiveConfirm/Cancel"));
    Run(2);
    EXPECT_FALSE(Skills().HasSkillById("S_IceCube"));

    TakeCard(*this, 1);
    EXPECT_EQ(Skills().FindSkillById("S_Coal")->Stack(), 2);
    EXPECT_TRUE(LootEnds());
}

TEST_F(Loot, AFourthActiveSkillSaysWhichOneItReplaces) {
    StartAtLoot(0);
    for (const char* id : {"S_Coal", "S_Fan"}) GrantSkill(*this, id);
    Offer({"S_IceCube", "S_Thorns"});
    const auto ask = [this] {
        Click(*OfferedCards(*this)[0]);
        Click(Find("Content/Confirm"));
        Run(0.5);
        return Find("ActiveConfirm/Description/Text_Description").Get<Label>().Text();
    };
    const std::string whetherToAdd = ask();
    for (const char* name : {"Coal", "Fan", "Ice"})
        EXPECT_NE(whetherToAdd.find(name), std::string::npos) << whetherToAdd;
    EXPECT_NE(TryFind("ActiveConfirm/Plus"), nullptr);
    Click(Find("ActiveConfirm/Cancel"));
    Run(0.5);
    GrantSkill(*this, "S_Feather");
    EXPECT_NE(ask(), whetherToAdd);
    SavePicture("loot_fourth_active");
    EXPECT_EQ(TryFind("ActiveConfirm/Plus"), nullptr);
    Click(Find("ActiveConfirm/Confirm"));
    Run(1);
    EXPECT_TRUE(Skills().HasSkillById("S_IceCube"));
    EXPECT_FALSE(Skills().HasSkillById("S_Coal"));
}

TEST_F(Loot, TheTelescopeAddsAFourthCardThatFitsANarrowScreen) {
    StartAtFirstShop(*this, {.width = 1024, .height = 768});
    GrantSkill(*this, "S_Telescope");
    SkipToLoot(*this);
    OpenChest(*this);
    SavePicture("loot_four_cards");

    const std::string last = OfferedIds().at(3);
    TakeCard(*this, 3);
    EXPECT_TRUE(Skills().HasSkillById(last));
}

TEST_F(Loot, AContinuedRunHasTheSameSkillsAndTheSameOffer) {
    StartAtFirstShop(*this);
    GrantSkill(*this, "S_BagofGold");
    GrantSkill(*this, "S_Thorns", 3);
    GrantSkill(*this, "S_Feather");
    dynamic_cast<ICheckpointSkillProgress&>(GrantSkill(*this, "S_OrnamentalFan")).SetCheckpointProgress(2);
    SkipToLoot(*this);
    OpenChest(*this);
    const std::vector<std::string> offer = OfferedIds();
    const SkillNumbers levels = Skills().GetSkillIdAndLevel(), progress = Skills().GetSkillRuntimeStates();

    Start({.scene = "MainMenu", .seed = 99});
    SaveManager::Instance()->ContinueGame();
    ASSERT_TRUE(RunUntil([] { return !SaveManager::Instance()->IsReloadingScene(); }));
    Run(3);
    OpenChest(*this);
    EXPECT_EQ(OfferedIds(), offer);
    for (const auto& [id, level] : levels) EXPECT_EQ(Skills().FindSkillById(id)->Stack(), level) << id;
    for (const auto& [id, count] : progress) EXPECT_EQ(Skills().GetSkillRuntimeStates()[id], count) << id;
    EXPECT_TRUE(SkillBondRuntimeService::IsActive("B_ThornRush"));
    TakeCard(*this);
    EXPECT_TRUE(LootEnds());
}

TEST_F(Loot, AContinuedPhaseEndsWhateverNumberOfChestsWasLeft) {
    for (const int left : {2, 1, 0}) {
        SCOPED_TRACE(left);
        StartAtLoot(2);
        if (left < 2) {
            OpenChest(*this);
            TakeCard(*this);
        }
        if (left < 1) World().Destroy(Find<SkillChest>().Object());
        Run(1);
        if (left < 2) {
            ASSERT_TRUE(SaveManager::Instance()->SaveLevel() && SaveManager::Instance()->SaveAutoSave());
        }

        Start({.scene = "MainMenu", .seed = 99});
        SaveManager::Instance()->ContinueGame();
        ASSERT_TRUE(RunUntil([] { return !SaveManager::Instance()->IsReloadingScene(); }));
        Run(3);
        // The princess may stand at one, and then its cards lie open.
        EXPECT_EQ(std::ssize(World().FindAll<SkillChest>()) + SkillUIManager::Instance()->IsChestOpening(),
                  left);
        TakeAllLoot(*this);
        EXPECT_TRUE(LootEnds());
    }
}

TEST_F(Loot, ItEndsOnceAndOnlyWithItsLastChest) {
    StartAtFirstShop(*this);
    SkipToLoot(*this);
    SkillUIManager& loot = *SkillUIManager::Instance();
    int ends = 0;
    const Subscription counting = SkillUIManager::OnAllSkillSelected.Subscribe([&] { ++ends; });
    loot.SpawnSkillChest({-4, -2, 0});
    // A choice without a chest, and an answer for a chest that there never was.
    loot.CallSkillSelected(&SkillRecord("S_Thorns"));
    loot.CallSkillSelected(99, &SkillRecord("S_Coal"));
    EXPECT_TRUE(Skills().HasSkillById("S_Thorns"));
    EXPECT_FALSE(Skills().HasSkillById("S_Coal"));
    OpenChest(*this);
    TakeCard(*this);
    EXPECT_EQ(ends, 0);

    loot.CallSkillSelected(Find<SkillChest>().LootChestId(), nullptr);
    loot.CallSkillSelected(nullptr);
    EXPECT_EQ(ends, 1);
    EXPECT_TRUE(LootEnds());
}

TEST_F(Loot, ChestsDealTheRaritiesOfTheirRound) {
    StartAtFirstShop(*this);
    constexpr std::int32_t kRuns = 400, kCards = 3;
    LevelManager& level = *LevelManager::Instance();
    for (std::int32_t round = 0; round < level.MaxRound(); ++round) {
        SCOPED_TRACE(round);
        level.SetRound(round);
        const std::vector<float> told = level.CurrentRoundData()->LootRarityDistribution();
        std::map<std::int32_t, float> dealt;
        for (std::int32_t run = 1; run <= kRuns; ++run) {
            const LootChestSeedContext chest{.RunSeed = run, .Round = round};
            for (const auto& card : SkillSpawnKit::GenerateDeterministicSkill(kCards, told, &chest))
                dealt[card->Rarity] += 100.0f / (kRuns * kCards);
        }
        for (std::int32_t rarity = 1; rarity <= std::ssize(told); ++rarity)
            EXPECT_NEAR(dealt[rarity], told[static_cast<std::size_t>(rarity) - 1], 6) << rarity;
    }
}

TEST_F(Loot, EveryChestOfARunHasAFullOffer) {
    StartAtFirstShop(*this);
    for (std::int32_t round = 0; round < LevelManager::Instance()->MaxRound() - 1; ++round) {
        SCOPED_TRACE(round);
        ASSERT_EQ(LevelManager::Instance()->Round(), round);
        SkipToLoot(*this);
        OpenChest(*this);
        EXPECT_GE(OfferedIds().size(), 3u);
        TakeCard(*this);
        TakeAllLoot(*this);
        PlayToNextShop(*this);
        Run(2);
    }
    SavePicture("loot_after_a_run");
}

}  // namespace
}  // namespace game
