#include "camp/altars/camp_weapon_unlock_presentation.h"
#include "camp/altars/weapon_stand.h"
#include "camp/rescue/in_run_event_persistence.h"
#include "catalog/black_board/game_black_board.h"
#include "core/language/localization_kit.h"
#include "economy/currency_manager.h"
#include "economy/shop_item_pool.h"
#include "engine/base/log.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
#include "engine/ui/widgets/scroll_view.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "meta/character_weapon_unlock_state.h"
#include "meta/item_unlocker_panel.h"
#include "meta/token_unlock_state.h"
#include "meta/unlocks/collection_unlock_panel.h"
#include "meta/unlocks/meta_progress_panel.h"
#include "meta/unlocks/open_item_unlocker.h"
#include "meta/unlocks/scene_unlocker_panel.h"
#include "meta/unlocks/skill_bond_unlocker_item_list.h"
#include "meta/unlocks/unlocker_item.h"
#include "meta/unlocks/unlocker_item_list.h"
#include "meta/unlocks/weapon_skill_unlocker_panel.h"
#include "player/weapon_manager.h"
#include "run/modes/game_mode_unlock_progress.h"
#include "save/save_manager.h"
#include "skills/bonds/skill_bond_data.h"
#include "testing/play_camp.h"
#include "testing/play_fixture.h"
#include "testing/play_profile.h"
#include "testing/play_skills.h"
#include "testing/play_texts.h"
#include "ui/handbook/canvas_grid_unit.h"
#include "ui/hud/hover_info_bubble_panel.h"

namespace game {
namespace {

using Mode = CollectionUnlockPanel::CollectionMode;

class UnlockWindows : public PlayFixture {
protected:
    static SaveManager& Saves() { return *Ref(SaveManager::TryGetExisting()); }
    static std::int32_t Crystals() { return CurrencyManager::Instance()->Currency(); }
    static MainProgressData Stored() { return *Saves().TryReadMainSaveSnapshot(); }

    void Arrive(std::int32_t crystals, const PlayOptions& options = {}) {
        StartInCamp(*this, options, [crystals] {
            MainProgressData patch;
            patch.SetCurrencyBalance(crystals);
            ASSERT_TRUE(Saves().SaveMainProgressFrom(patch, {MainProgressField::CurrencyBalance}));
        });
    }
    template <class Window>
    Window& Open() {
        Window& window = *World().FindFirst<Window>(true);
        window.Object().template TryGetAbove<ItemUnlockerPanel>()->Open();
        Run(0.6);
        return window;
    }
    CollectionUnlockPanel& Open(Mode mode, const std::string& keeper) {
        CollectionUnlockPanel& window = *CollectionUnlockPanel::FindOrCreate(mode);
        window.Open();
        EXPECT_FALSE(window.IsOpen());
        InRunEventPersistence::State state = InRunEventPersistence::LoadPermanentState();
        RescuedNpcRecord& npc = state.RescuedNpcs.emplace_back();
        npc.NpcId = keeper;
        npc.CampFunctionUnlocked = true;
        InRunEventPersistence::SavePermanentState(state, false);
        window.Open();
        Run(0.6);
        return window;
    }
};

TEST_F(UnlockWindows, ALandIsBoughtAndTheCallerHearsOfTheClosingOnce) {
    Arrive(999);
    int closings = 0;
    ASSERT_TRUE(SceneUnlockerPanel::Show("desert", [&closings] { ++closings; }));
    EXPECT_FALSE(SceneUnlockerPanel::Show("Snow", [&closings] { closings += 10; }));
    Run(0.6);
    auto& window = Find<SceneUnlockerPanel>();
    EXPECT_EQ(window.SelectedId(), "Forest");
    EXPECT_TRUE(GameplayInputGate::IsLocked());

    Click(*window.FindCard("Desert"));
    SavePicture("unlock_lands");
    Click(*window.unlockButton);
    EXPECT_TRUE(SceneUnlockProgress::Load().IsUnlocked("Desert"));
    EXPECT_EQ(Crystals(), 499);
    // The lock goes, then the line, also while the game is paused.
    const UnlockCard& desert = *window.FindCard("Desert");
    Run(0.25);
    EXPECT_TRUE(desert.Lock->Object().IsActive());
    SavePicture("unlock_lands_bought");
    Run(0.5);
    EXPECT_TRUE(!desert.Lock->Object().IsActive() && desert.IsUnlockAnimating());
    Run(0.5);
    EXPECT_FALSE(desert.IsUnlockAnimating());
    Click(*window.FindCard("Snow"));
    EXPECT_FALSE(window.unlockButton->IsInteractable());

    Click(*window.closeButton);
    Run(1);
    EXPECT_EQ(closings, 1);
    EXPECT_FALSE(GameplayInputGate::IsLocked());

    StartInCamp(*this);
    EXPECT_TRUE(SceneUnlockProgress::Load().IsUnlocked("Desert"));
    EXPECT_EQ(Crystals(), 499);
}

TEST_F(UnlockWindows, ARefusedBondOrSkillLevelChangesNothing) {
    Arrive(5000);
    Saves().SetCurrentRun({});
    const LogCapture log;
    auto& bonds = Open<SkillBondUnlockerItemList>();
    Click(*bonds.unlockButton);
    EXPECT_FALSE(bonds.FindCard(bonds.SelectedId())->Get<SkillBondUnlockerItem>().IsUnlocked());
    bonds.ClosePanel();
    Run(0.5);
    auto& skills = Open<WeaponSkillUnlockerPanel>();
    Click(*skills.unlockButton);
    EXPECT_EQ(skills.GetSavedLevel(skills.SelectedId()), 0);
    EXPECT_EQ(Crystals(), 5000);
    EXPECT_EQ(Stored().CurrencyBalance(), 5000);
}

TEST_F(UnlockWindows, KeysAndTheWheelReachEveryWeaponSkill) {
    Arrive(5000);
    auto& window = Open<WeaponSkillUnlockerPanel>();
    const std::string first = window.SelectedId();
    MoveTo(*window.selectedIcon);
    Wheel(-3);
    EXPECT_LT(window.scrollRect->VerticalPosition(), 0.99f);
    PressKey('w');
    const std::string last = window.SelectedId();
    const std::int32_t price = std::stoi(window.actionCostText->Text());
    PressKey(key::kSpace);
    EXPECT_EQ(window.GetSavedLevel(last), 1);
    EXPECT_EQ(Crystals(), 5000 - price);
    PressKey('s');
    EXPECT_EQ(window.SelectedId(), first);
    EXPECT_NE(last, first);
}

TEST_F(UnlockWindows, AWeaponSkillIsBoughtUpToItsThirdLevel) {
    Arrive(5000);
    auto& window = Open<WeaponSkillUnlockerPanel>();
    const std::string id = window.SelectedId();
    Click(*window.unlockButton);
    Run(1.2);
    SavePicture("unlock_weapon_skills");
    window.UnlockSelected();
    window.UnlockSelected();
    const std::int32_t left = Crystals();
    window.UnlockSelected();
    EXPECT_EQ(Crystals(), left);
    EXPECT_EQ(Stored().CurrencyBalance(), left);
    EXPECT_EQ(window.GetSavedLevel(id), 3);
    const MainProgressData stored = Stored();
    ASSERT_TRUE(stored.Inputs.MetaProgressLevels());
    ASSERT_EQ(stored.Inputs.MetaProgressLevels()->size(), 1u);
    EXPECT_EQ(stored.Inputs.MetaProgressLevels()->front().Level, 3);
}

TEST_F(UnlockWindows, ABoughtBondLeavesTheListOfLockedOnes) {
    Arrive(5000);
    auto& list = Open<SkillBondUnlockerItemList>();
    const SkillBondDataSO* bond = SkillBondDataCatalog::GetSkillBondData(list.SelectedId());
    ASSERT_TRUE(bond);
    MoveTo(*list.sourceSkill1Image);
    Run(0.1);
    EXPECT_TRUE(list.sourceSkill1Image->Preview());
    SavePicture("unlock_bonds");

    Click(Find<SkillBondUnlockerOnlyLockedSwitch>());
    EXPECT_FALSE(list.sourceSkill1Image->Preview());
    Click(*list.unlockButton);
    EXPECT_TRUE(SkillBondAvailability::IsUnlocked(bond));
    EXPECT_EQ(Stored().CurrencyBalance(), 5000 - bond->UnlockCost);
    EXPECT_EQ(CopyOf(Stored().Inputs.UnlockedItems()), IdList{bond->ID});
    EXPECT_NE(list.SelectedId(), bond->ID);

    // Once the last is bought, the empty list says so.
    for (int more = 0; more < 10 && !list.SelectedId().empty(); ++more) {
        Run(0.3);
        Click(*list.unlockButton);
    }
    EXPECT_EQ(list.SelectedId(), "");
    EXPECT_NE(list.selectedNameText->Text(), "");
}

TEST_F(UnlockWindows, AnItemIsBoughtOnceAndStoredWithItsPrice) {
    Arrive(500);
    PutPrincessAt(*this, Find<OpenItemUnlocker>().Transform().Position().XY());
    auto& list = Open<UnlockerItemList>();
    const std::string id = list.SelectedId();
    MoveTo(*list.unlockButton);
    SavePicture("unlock_items");
    Click(*list.unlockButton);
    const std::int32_t left = Crystals();
    list.UnlockItem();
    EXPECT_LT(left, 500);
    EXPECT_EQ(Crystals(), left);
    EXPECT_EQ(Stored().CurrencyBalance(), left);
    EXPECT_EQ(CopyOf(Stored().Inputs.UnlockedItems()), IdList{id});

    Click(Find<ItemUnlocker_OnlyLockedSwitch>());
    EXPECT_NE(list.SelectedId(), id);
    EXPECT_FALSE(list.FindCard(id)->Object().IsActive());
    CurrencyManager::Instance()->SetCurrency(0);
    EXPECT_FALSE(list.unlockButton->InteractableSelf());
    Click(*list.closeButton);
    EXPECT_FALSE(list.IsOpen());
}

// A new player can pay for things of families whose tokens he doesn't own, and would wait for them in vain.
TEST_F(UnlockWindows, AnItemSaysWhenNoTokenOfThePlayersBringsItToTheShop) {
    Arrive(0);
    auto& list = Open<UnlockerItemList>();
    std::map<std::string, bool> isTold;
    IdList all;
    for (const UnlockerItem* item : World().FindAll<UnlockerItem>()) {
        list.Select(item->ID);
        Step();
        SceneObject* note = TryFind("TokenNote");
        isTold[all.emplace_back(item->ID)] = note != nullptr;
        if (!note) continue;
        Label& text = note->Get<Label>();
        EXPECT_LE(text.DrawnSize().y, text.Transform().MakeRect().Size().y) << text.Text();
    }
    MainProgressData patch;
    patch.Inputs.SetUnlockedItems(all);
    ASSERT_TRUE(Saves().SaveMainProgressFrom(patch, {MainProgressField::UnlockedItems}));
    const TokenUnlockState::Ids tokens = TokenUnlockState::LoadUnlocked();

    Click(*list.closeButton);
    Run(0.6);
    SetOut(*this, {});
    for (const std::string& token : tokens) GrantSkill(*this, token);
    const ShopItemPool::IdSet sold = ShopItemPool::TryFind()->GetAllSellableIDs();
    EXPECT_TRUE(isTold["P_NeonTail"]);
    for (const auto& [id, isMissing] : isTold) EXPECT_NE(sold.Contains(id), isMissing) << id;
}

// There are some sixty items.
TEST_F(UnlockWindows, EachNotchOfTheWheelBringsTheNextCard) {
    StartInFullCamp(*this, true, 0);
    const auto openCollection = [this](Mode mode) -> UnlockWindow& {
        CollectionUnlockPanel& window = *CollectionUnlockPanel::FindOrCreate(mode);
        window.Open();
        Run(0.6);
        return window;
    };
    const std::function<UnlockWindow&()> windows[] = {
        [&]() -> UnlockWindow& { return Open<UnlockerItemList>(); },
        [&]() -> UnlockWindow& { return Open<SkillBondUnlockerItemList>(); },
        [&]() -> UnlockWindow& { return Open<WeaponSkillUnlockerPanel>(); },
        [&]() -> UnlockWindow& { return openCollection(Mode::CharacterWeapon); },
        [&]() -> UnlockWindow& { return openCollection(Mode::Token); }};
    for (const auto& open : windows) {
        const ScrollView& list = *open().scrollRect;
        SCOPED_TRACE(list.Object().Path());
        const auto heightOf = [&](int card) { return list.Content()->Child(card).Transform().Position().y; };
        const float top = heightOf(0);
        MoveTo(list);
        Wheel(-1);
        Run(0.2);
        EXPECT_NEAR(heightOf(1), top, 0.01f);
        PressKey(key::kEscape);
        Run(0.6);
    }
}

TEST_F(UnlockWindows, TagsNarrowTheItemsAndTheChosenOneShowsItsRecipes) {
    Arrive(0);
    auto& list = Open<UnlockerItemList>();
    const std::size_t all = World().FindAll<UnlockerItem>().size();
    const auto has = [](const UnlockerItem* item, EItemTag tag) {
        return std::ranges::count(item->Tags, tag) > 0;
    };
    const auto either = [&](const UnlockerItem* item) {
        return has(item, EItemTag::Poison) || has(item, EItemTag::Mana);
    };
    const auto wanted = std::ranges::count_if(World().FindAll<UnlockerItem>(), either);
    Click(Find("TagButtons_Row1/Tag_Poison"));
    Click(Find("TagButtons_Row2/Tag_Mana"));
    const std::vector<UnlockerItem*> shown = World().FindAll<UnlockerItem>();
    EXPECT_EQ(std::ssize(shown), wanted);
    EXPECT_TRUE(std::ranges::all_of(shown, either));

    const auto recipeOf = [](const UnlockerItem* item) {
        const auto tower = GameBlackBoard::Instance()->GetTowerData(item->ID);
        return tower ? tower->CombFormula : std::vector<std::string>();
    };
    const auto crafted =
        std::ranges::find_if(shown, [&](const auto* item) { return recipeOf(item).size() >= 2; });
    ASSERT_NE(crafted, shown.end());
    list.Select((*crafted)->ID);
    Step(2);
    EXPECT_NE(TryFind("Need_Title_Label"), nullptr);
    const auto& second = Find("CombinationSlot_Sprite_Source2").Get<CanvasCombUnitMouseHandler>();
    EXPECT_EQ(second.ID, recipeOf(*crafted)[1]);
    MoveTo(second);
    Run(0.6);
    SavePicture("unlock_items_filtered");

    Click(Find("TagButtons_Row1/Tag_Poison"));
    Click(Find("TagButtons_Row2/Tag_Mana"));
    EXPECT_EQ(World().FindAll<UnlockerItem>().size(), all);

    GameBlackBoard::ComboData->Add({{"P_Spring", "P_FlameCrystal", "P_VolcanicAsh"}, "P_SmoothCoating"});
    list.Select("P_FlameCrystal");
    Step(2);
    EXPECT_EQ(Find("CombinationSlot_Sprite_Source3").Get<CanvasCombUnitMouseHandler>().ID, "P_VolcanicAsh");
    list.CombList->SetVerticalPosition(0);
    Step();
    SavePicture("unlock_items_three_parts");
}

TEST_F(UnlockWindows, EachSymbolThatNarrowsTheItemsSaysItsFamily) {
    Arrive(0);
    const auto& list = Open<UnlockerItemList>();
    std::set<std::string> names;
    for (const Button* family : list.tagFilterRoot->GetAllBelow<Button>()) {
        SCOPED_TRACE(family->Name());
        MoveTo(*family);
        Run(0.5);
        const SceneObject* bubble = TryFind("HoverInfoBubble/Text");
        ASSERT_TRUE(bubble);
        EXPECT_TRUE(names.insert(bubble->Get<Label>().Text()).second);
        EXPECT_FALSE(names.contains(family->Name()));
    }
    EXPECT_GT(names.size(), 10u);
    SavePicture("unlock_items_family");
}

TEST_F(UnlockWindows, APurchaseThatTheSaveRefusesCostsNothing) {
    Arrive(500);
    auto& list = Open<UnlockerItemList>();
    // No balance is stored while a run is loaded.
    Saves().SetCurrentRun({});
    const LogCapture log;
    list.UnlockItem();
    EXPECT_EQ(Crystals(), 500);
    EXPECT_FALSE(list.IsItemUnlocked(list.SelectedId()));
    EXPECT_TRUE(CopyOf(Stored().Inputs.UnlockedItems()).empty());
}

TEST_F(UnlockWindows, AnUpgradeRisesToItsMaximumAndABoughtLevelSwitchesItOn) {
    Arrive(9000);
    auto& window = Open<MetaProgressPanel>();
    window.MovePage(-1);
    EXPECT_EQ(window.Page(), 6);
    const auto& records = GameBlackBoard::MetaProgressSO;
    const auto tall =
        std::ranges::find_if(records, [](const auto& entry) { return entry.second->GetMaxLevel() > 1; });
    ASSERT_NE(tall, records.end());
    const MetaProgressDataSO& data = *tall->second;
    window.SelectTab(data.TabIdx);
    window.Select(data.ID);
    std::int32_t paid = 0;
    for (std::int32_t level = 1; level <= data.GetMaxLevel(); ++level) {
        paid += window.GetNextLevelCost(&data);
        Click(*window.unlockButton);
        Run(1.2);
        EXPECT_EQ(window.GetSavedLevel(data.ID), level);
        EXPECT_TRUE(CopyOf(Stored().Inputs.DisabledMetaProgress()).empty());
        if (level == 1) SavePicture("unlock_upgrades");
        Click(*window.FindCard(data.ID)->EnableSwitch);
        EXPECT_EQ(CopyOf(Stored().Inputs.DisabledMetaProgress()), IdList{data.ID});
    }
    EXPECT_FALSE(window.unlockButton->Object().IsActive());
    EXPECT_EQ(Stored().CurrencyBalance(), 9000 - paid);
}

TEST_F(UnlockWindows, WhoPressesOnPaysForEachLevelWhatHeHasReadAndWaitsNoLonger) {
    Arrive(99999);
    auto& window = Open<MetaProgressPanel>();
    for (const auto& [id, data] : GameBlackBoard::MetaProgressSO) {
        SCOPED_TRACE(id);
        window.SelectTab(data->TabIdx);
        window.Select(id);
        const UnlockCard& card = *window.FindCard(id);
        std::string read;
        for (int press = 0; press < 10 * data->GetMaxLevel(); ++press) {
            if (card.CurrencyCanvasGroup->Alpha() > 0.9f) read = card.CurrencyText->Text();
            const std::int32_t before = Crystals();
            Click(*window.unlockButton);
            if (Crystals() < before) EXPECT_EQ(ToText(before - Crystals()), read);
            Run(0.05);
        }
        EXPECT_EQ(window.GetSavedLevel(id), data->GetMaxLevel());
    }
}

TEST_F(UnlockWindows, AListThatWasRefreshedBeforeItsFirstOpeningShowsItsPrices) {
    Arrive(0);
    World().FindFirst<UnlockerItemList>(true)->RefreshUnlockStatesFromSave();
    auto& list = Open<UnlockerItemList>();
    for (const UnlockerItem* item : World().FindAll<UnlockerItem>()) {
        ASSERT_EQ(item->Card().CurrencyText->Text(), ToText(item->UnlockCost));
        ASSERT_EQ(item->Card().greyMask->IsActive(), item->ID != list.SelectedId());
    }
}

TEST_F(UnlockWindows, APriceIsRedWhileTheCrystalsDontSuffice) {
    Arrive(60);
    auto& list = Open<UnlockerItemList>();
    const auto expectColors = [this] {
        std::map<bool, std::set<std::string>> colors;
        for (const UnlockerItem* item : World().FindAll<UnlockerItem>())
            if (const Label& price = *item->Card().CurrencyText; !price.Text().empty())
                colors[item->UnlockCost <= Crystals()].insert(ToText(price.Color().r));
        EXPECT_EQ(colors[true].size(), 1u);
        EXPECT_EQ(colors[false].size(), 1u);
        EXPECT_NE(colors[true], colors[false]);
    };
    expectColors();
    Click(*list.unlockButton);
    Run(1.2);
    EXPECT_LT(Crystals(), 60);
    expectColors();
}

// Locked things then say in addition where tokens come from.
TEST_F(UnlockWindows, EachTextFitsWhileTheAntiquarianIsYetToBeMet) {
    for (const std::string language : {"en", "zh-Hans"}) {
        Arrive(0, {.language = language});
        InRunEventPersistence::ResetNpcRescueProgress();
        const auto readAll = [&](auto& window) {
            int read = 0;
            for (const UnlockCard* card : window.Object().template GetAllBelow<UnlockCard>(true)) {
                window.Select(card->Id);
                Step(2);
                EXPECT_EQ(DescribeTextFaults(*this), "") << language;
                ++read;
            }
            EXPECT_GT(read, 7);
            Click(*window.closeButton);
            Run(1);
        };
        readAll(Open(Mode::CharacterWeapon, "BlackSmith"));
        readAll(Open<UnlockerItemList>());
    }
}

TEST_F(UnlockWindows, TheWheelMovesTheTokensFromAnywhereOnTheirWindow) {
    Arrive(0);
    CollectionUnlockPanel& window = Open(Mode::Token, "Antiquarian");
    MoveTo(*window.selectedIcon);
    Wheel(-3);
    EXPECT_LT(window.scrollRect->VerticalPosition(), 0.99f);
}

TEST_F(UnlockWindows, FiveTokensAlwaysStayOn) {
    Arrive(100, {.language = "zh-Hans"});
    CollectionUnlockPanel& window = Open(Mode::Token, "Antiquarian");
    window.Select("S_WealthToken");
    window.UnlockSelected();
    Run(1.2);
    EXPECT_EQ(Crystals(), 0);
    for (const char* id : {"S_PoisonToken", "S_FreezeToken"}) Click(*window.FindCard(id)->EnableSwitch);
    Run(0.5);
    SavePicture("unlock_tokens");
    EXPECT_TRUE(TokenUnlockState::IsTokenAvailable("S_WealthToken"));
    EXPECT_FALSE(TokenUnlockState::IsTokenAvailable("S_PoisonToken"));
    EXPECT_TRUE(TokenUnlockState::IsTokenAvailable("S_FreezeToken"));
    EXPECT_TRUE(window.FindCard("S_FreezeToken")->EnableSwitch->IsOn());
    // A finger that only taps is told why.
    Tap(*window.FindCard("S_FreezeToken")->EnableSwitch);
    Run(0.5);
    EXPECT_TRUE(HoverInfoBubblePanel::Instance()->bubbleRoot->IsActive());
    SavePicture("unlock_tokens_limit");
    Run(3);
    EXPECT_FALSE(HoverInfoBubblePanel::Instance()->bubbleRoot->IsActive());
    Click(*window.FindCard("S_PoisonToken")->EnableSwitch);
    EXPECT_TRUE(CopyOf(Stored().Inputs.DisabledTokens()).empty());
}

TEST_F(UnlockWindows, AWeaponIsForgedOnlyWhileAnAltarIsFree) {
    Arrive(5000);
    CollectionUnlockPanel& window = Open(Mode::CharacterWeapon, "BlackSmith");
    window.Select("Bow");
    SavePicture("unlock_weapons");
    // Without the scene of forging the window stays open.
    World().DestroyNow(Find<CampWeaponUnlockPresentation>());
    std::int32_t forged = 0;
    for (const char* id : {"Bow", "SledgeHammer", "Shovel", "MagicWand", "Laser", "Orb"}) {
        const bool hasAltar = WeaponStand::HasFreeForgeAltar();
        window.Select(id);
        window.UnlockSelected();
        EXPECT_EQ(CharacterWeaponUnlockState::IsWeaponUnlocked(id), hasAltar) << id;
        EXPECT_EQ(WeaponStand::FindByWeaponId(id) != nullptr, hasAltar) << id;
        forged += hasAltar;
    }
    EXPECT_GT(forged, 0);
    EXPECT_EQ(Stored().CurrencyBalance(), 5000 - 150 * forged);
}

TEST_F(UnlockWindows, TheForgeNamesTheTokenWithoutWhichAWeaponStaysOnItsAltar) {
    Arrive(5000);
    CollectionUnlockPanel& window = Open(Mode::CharacterWeapon, "BlackSmith");
    const auto namesTheToken = [&](const std::string& weapon, const std::string& token) {
        window.Select(weapon == "Gun" ? "Bow" : "Gun");
        window.Select(weapon);
        return window.selectedDescriptionText->Text().find(
                   LocalizationKit::GetLocalizedText("Skill", token + "_Name")) != std::string::npos;
    };
    for (const char* weapon :
         {"Gun", "SwordAndShield", "Bow", "SledgeHammer", "Shovel", "MagicWand", "Laser", "Orb"}) {
        const std::string token(WeaponManager::GetConfiguredTokenSkillIDs(weapon).at(0));
        EXPECT_EQ(namesTheToken(weapon, token), !TokenUnlockState::IsStarterToken(token)) << weapon;
        ASSERT_TRUE(TokenUnlockState::Save({token}, {}));
        EXPECT_FALSE(namesTheToken(weapon, token)) << weapon;
    }
}

}  // namespace
}  // namespace game
