#include "economy/coin_manager.h"
#include "economy/combination_manager.h"
#include "economy/shop_item.h"
#include "economy/shop_slot.h"
#include "economy/storage_box_item.h"
#include "engine/input/input.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/points.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/text/label.h"
#include "field/entities/gene_base.h"
#include "field/grid/grid_unit.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "field/grid/input/key_board_manager.h"
#include "mechanics/genes/mana_resource_service.h"
#include "meta/achievement_events.h"
#include "save/save_manager.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"
#include "testing/play_shop.h"
#include "testing/play_units.h"
#include "ui/front_end/settings/setting_panel.h"
#include "ui/recipe_help/hover_combine_recipe_manager.h"
#include "ui/recipe_help/hover_combine_recipe_panel.h"
#include "ui/recipe_help/quick_combine_preview.h"
#include "ui/recipe_help/recipe_rows.h"
#include "ui/recipe_help/storage_recipe_button.h"

namespace game {
namespace {

class RecipeHelp : public PlayFixture {
protected:
    void SetUp() override {
        Start();
        WaitForShop(*this);
        CoinManager::Instance()->SetCoin(40);
    }
    void PressRecipeKey() {
        PressKey(
            KeyBoardManager::Instance()->GetKeyCode(EKeyBoardType::HoverCombineRecipe, EKeySlot::Primary));
        Run(0.5);
    }
    HoverCombineRecipeManager& Manager() { return Find<HoverCombineRecipeManager>(); }
};

TEST_F(RecipeHelp, TheKeyPinsAListWhosePicturesLeadToOtherLists) {
    StockShop(*this, {"T_DoublePistol"});
    MoveTo(*ShopSlotAt(0).ShopItem());
    Run(0.5);
    EXPECT_FALSE(Manager().IsRecipePanelOpen());
    PressRecipeKey();
    ASSERT_TRUE(Manager().IsRecipePanelOpen());
    EXPECT_TRUE(GameplayInputGate::IsActionLocked());
    EXPECT_TRUE(Manager().recipePanel->ShowOnRight());
    const RecipeRows& rows = Manager().recipePanel->ShownRows();
    EXPECT_EQ(rows.front().RightSourceId, "T_DoublePistol");
    EXPECT_EQ(rows.back().TargetId, "T_DoublePistol");

    MoveTo(Find("Ingredients/Left"));
    Run(0.5);
    SavePicture("recipe_list");
    Click(Find("Ingredients/Left"));
    EXPECT_EQ(Manager().GetCurrentDisplayItemId(), "T_Pistol");
    PressRecipeKey();
    EXPECT_FALSE(Manager().IsRecipePanelOpen());
    EXPECT_FALSE(GameplayInputGate::IsActionLocked());
}

TEST_F(RecipeHelp, ACardSpeaksOfRecipesWhereTheKeyShowsThem) {
    const GridUnit* units[] = {BuyOnto(*this, "T_Pistol", FreeSpot()), &DragonUnit()};
    for (const bool isFight : {false, true}) {
        if (isFight) {
            StartEmptyFight(*this);
            // Until the camera stands still.
            Run(3);
        }
        for (const GridUnit* unit : units) {
            SCOPED_TRACE(unit->Name() + (isFight ? " in a fight" : " in the shop"));
            MoveTo(*unit);
            Run(0.5);
            ASSERT_TRUE(TryFind("Panel_Tooltip_Tower/Panel"));
            const SceneObject* hint = TryFind("Body_HideTips/Text_HideTips");
            const bool isPromised = hint && hint->Get<Label>().Text().find("recipes") != std::string::npos;
            PressRecipeKey();
            EXPECT_EQ(Manager().IsRecipePanelOpen(), isPromised);
            if (Manager().IsRecipePanelOpen()) PressRecipeKey();
        }
    }
}

TEST_F(RecipeHelp, TheTraysButtonListsTheLastDraggedUnitUntilAClickOutside) {
    BuyOnto(*this, "T_Pistol", FreeSpot());
    Click(Find<StorageRecipeButton>());
    Run(0.5);
    EXPECT_EQ(Manager().GetCurrentDisplayItemId(), "T_Pistol");
    Click(Aim::OnScreen({640, 20}));
    EXPECT_FALSE(Manager().IsRecipePanelOpen());
}

// A card says that the button shows its item's recipes. On the way there the pointer crosses others.
TEST_F(RecipeHelp, TheTraysButtonListsTheItemThatWasReadAndNoneThatLayOnTheWay) {
    StartOnOpenBoard(*this);
    const GridUnit& read = PutUnit(*this, "T_Pistol", {2, 4});
    for (const Vector2Int cell : {Vector2Int{7, 5}, {9, 5}, {7, 4}, {9, 6}}) PutUnit(*this, "T_AK47", cell);
    const Vector2 from = Aim(read).Pixel(World()),
                  way = Aim(Find<StorageRecipeButton>()).Pixel(World()) - from;
    MoveTo(read);
    Run(1);
    bool hasCrossedAnother = false;
    for (int frame = 1; frame <= 30; ++frame) {
        MoveTo(Aim::OnScreen(from + way * (static_cast<float>(frame) / 30)));
        hasCrossedAnother |= Manager().GetCurrentDisplayItemId() == "T_AK47";
    }
    EXPECT_TRUE(hasCrossedAnother);
    Click(Find<StorageRecipeButton>());
    EXPECT_EQ(Manager().GetCurrentDisplayItemId(), "T_Pistol");
}

TEST_F(RecipeHelp, EscapeClosesTheListAndOpensNothingInItsPlace) {
    BuyOnto(*this, "T_Pistol", FreeSpot());
    Click(Find<StorageRecipeButton>());
    Run(0.5);
    ASSERT_TRUE(Manager().IsRecipePanelOpen());
    PressKey(key::kEscape);
    Run(0.5);
    EXPECT_FALSE(Manager().IsRecipePanelOpen());
    EXPECT_FALSE(SettingPanel::Find()->IsOpen());
}

TEST_F(RecipeHelp, WhoLeavesByAltTabFindsNoListWhenHeComesBack) {
    StockShop(*this, {"T_DoublePistol"});
    MoveTo(*ShopSlotAt(0).ShopItem());
    Run(0.5);
    HoldKey(key::kLeftAlt);
    Run(0.2);
    for (const bool hasFocus : {false, true}) {
        World().NotifyFocus(hasFocus);
        Input::Shared().Push(FocusInput{hasFocus});
        Run(0.5);
    }
    EXPECT_FALSE(Manager().IsRecipePanelOpen());
    EXPECT_FALSE(GameplayInputGate::IsActionLocked());
}

TEST_F(RecipeHelp, ADragOverAPartnerPreviewsTheResult) {
    const Vector2 spot = FreeSpot(3);
    BuyOnto(*this, "T_Pistol", spot);
    StockShop(*this, {"T_Pistol"});
    auto& preview = Find<QuickCombinePreviewPanel>();
    BeginDrag(*ShopSlotAt(0).ShopItem());
    DragTo(Aim::InWorld(spot));
    Run(0.6);
    EXPECT_TRUE(preview.IsShowing());
    EXPECT_EQ(preview.TargetID(), "T_DoublePistol");
    SavePicture("recipe_preview");
    DragTo(Aim::InWorld(spot + Vector2{1, 0}));
    Run(0.6);
    EXPECT_FALSE(preview.IsShowing());
    Drop();
}

// A release takes no offer that wasn't bought, but the player reads what it would be good for.
TEST_F(RecipeHelp, AnOfferUnderADragIsPreviewedToo) {
    const Vector2 spot = FreeSpot(3);
    BuyOnto(*this, "T_Pistol", spot);
    StockShop(*this, {"T_Pistol"});
    BeginDrag(Aim::InWorld(spot));
    DragTo(*ShopSlotAt(0).ShopItem());
    Run(0.6);
    EXPECT_TRUE(Find<QuickCombinePreviewPanel>().IsShowing());
    EXPECT_EQ(Find<QuickCombinePreviewPanel>().TargetID(), "T_DoublePistol");
    SavePicture("recipe_preview_offer");
    DragTo(Aim::InWorld(spot));
    Drop();
}

TEST_F(RecipeHelp, APreviewSaysWhatAPartLosesByCombining) {
    const Vector2 spot = FreeSpot(3);
    BuyOnto(*this, "T_Pistol", spot);
    const auto title = [&] {
        StockShop(*this, {"T_Pistol"});
        BeginDrag(*ShopSlotAt(0).ShopItem());
        DragTo(Aim::InWorld(spot));
        Run(0.6);
        std::string text = Find("QuickCombinePreview/Content/Card/Title").Get<Label>().Text();
        SavePicture("recipe_preview_loss");
        DragTo(*ShopSlotAt(0).ShopItem());
        Drop();
        Run(0.5);
        return text;
    };
    EXPECT_EQ(title(), "Combines into");
    BuyOnto(*this, "P_AlloyCoating", spot);
    EXPECT_EQ(title(), "Combines, but loses its coating");
    BuyOnto(*this, "P_WateringCan", spot + Vector2{1, 0});
    StartFight(*this);
    WinFight(*this);
    PlayToNextShop(*this);
    WaitForShop(*this);
    EXPECT_EQ(title(), "Combines, but loses its growth");
}

TEST_F(RecipeHelp, InNoRowOfTheListDoPicturesTouchTheArrowOrTheRowsEnds) {
    StartAtFirstShop(*this);
    auto& panel = Find<HoverCombineRecipePanel>();
    for (const CombinableData& recipe : CombinationManager::Instance()->CombinableDatas()) {
        HoverCombineRecipeViewData shown;
        shown.LeftSourceId = recipe.sourceIDs.at(1);
        shown.RightSourceId = recipe.sourceIDs.at(0);
        shown.TargetId = recipe.targetID;
        shown.SourceSpacing = CalculateSourceSpacing(shown.LeftSourceId, shown.RightSourceId);
        panel.Show({shown}, false, true);
        Step(2);
        const auto& row = Find<HoverCombineRecipeItemUI>();
        const RectTransform& whole = *row.Transform().TryRect();
        const auto place = [&](const SceneObject& part) {
            return BoundsIn(whole, *part.Transform().TryRect());
        };
        const Rect arrow = place(*row.Object().FindChild("Arrow")), result = place(row.targetImage->Object());
        const float gaps[] = {place(row.leftSourceImage->Object()).x - whole.LocalRect().x,
                              arrow.x - place(row.rightSourceImage->Object()).XMax(), result.x - arrow.XMax(),
                              whole.LocalRect().XMax() - result.XMax()};
        EXPECT_GT(std::ranges::min(gaps), 5) << recipe.targetID;
    }
}

TEST_F(RecipeHelp, NoResultHidesWhatItsTitleWarnsOf) {
    for (const char* language : {"en", "zh-Hans"}) {
        StartAtFirstShop(*this, {.language = language});
        auto& preview = Find<QuickCombinePreviewPanel>();
        preview.SetTitle("QuickCombine_TitleGrown");
        for (const CombinableData& recipe : CombinationManager::Instance()->CombinableDatas()) {
            preview.Show("T_Pistol", "T_Pistol", recipe.targetID, false);
            Label& title = *preview.title;
            const float wordsEnd = title.Transform().LocalPosition().y - title.DrawnSize().y / 2,
                        pictureBegins = preview.targetImage->Transform().LocalPosition().y +
                                        preview.targetImage->Rect().Size().y / 2;
            ASSERT_GE(wordsEnd, pictureBegins) << language << ", " << recipe.targetID;
            ASSERT_LE(title.DrawnSize().x, title.Rect().Size().x);
        }
        preview.Show("T_Pistol", "T_Pistol", "T_PrismAegis", false);
        Run(0.6);
        SavePicture(std::string("recipe_preview_warning_") + language);
    }
}

// The keg explodes harder for good with the mana that it gains, but none of its own numbers rises.
TEST_F(RecipeHelp, APreviewAlsoSaysThatACharmLosesWhatItLearned) {
    StartOnOpenBoard(*this);
    SaveManager::ActiveProgressInputs()->SetUnlockedItems(IdList{"T_SheepGun", "T_MutationBlaster"});
    CombinationManager& combinations = *CombinationManager::Instance();
    combinations.LoadRecipes(std::vector(combinations.CombinableDatas()));
    PutUnit(*this, "T_SheepGun", {8, 5});
    GeneBase& keg = PutGene(*this, "P_ManafireTNT", {2, 5});
    const auto title = [&] {
        BeginDrag(AimAtCell({2, 5}));
        DragTo(AimAtCell({8, 5}));
        Run(0.6);
        std::string text = Find("QuickCombinePreview/Content/Card/Title").Get<Label>().Text();
        DragTo(AimAtCell({2, 5}));
        Drop();
        Run(0.5);
        return text;
    };
    EXPECT_EQ(title(), "Combines into");
    keg.ManaResources()->AddMana(&keg.Object(), 20);
    Step(2);
    EXPECT_EQ(title(), "Combines, but loses its growth");
}

// By whichever end the unit is held.
TEST_F(RecipeHelp, OfTwoPartnersUnderADragThePreviewNamesTheOneThatIsUsed) {
    for (const bool isInTray : {false, true})
        for (const float end : {-0.85f, 0.85f}) {
            StartOnOpenBoard(*this);
            const Vector2 handle = PutUnit(*this, "T_ShotGun", {1, 5}).GetPosition() + Vector2{end, 0};
            Aim target = Aim::InWorld(handle + Vector2{6, 0});
            if (isInTray) {
                target = DropIntoTray(*this, "P_Weight");
                DropIntoTray(*this, "P_LuckyClip");
            } else {
                PutUnit(*this, "P_Weight", {7, 5});
                PutUnit(*this, "P_LuckyClip", {8, 5});
            }
            std::string made;
            const Subscription combinations = AchievementEvents::OnCombinationComplete.Subscribe(
                [&](const std::string& result) { made = result; });
            BeginDrag(Aim::InWorld(handle));
            DragTo(target);
            Run(0.6);
            const std::string shown = Find<QuickCombinePreviewPanel>().TargetID();
            Drop();
            EXPECT_NE(made, "");
            EXPECT_EQ(shown, made) << (isInTray ? "in the tray" : "on the board") << ", held at " << end;
        }
}

TEST_F(RecipeHelp, ThePreviewCanBeSwitchedOff) {
    const Vector2 spot = FreeSpot(3);
    BuyOnto(*this, "T_Pistol", spot);
    PressKey(key::kEscape);
    Run(0.5);
    SavePicture("recipe_preview_switch");
    Click(Find("QuickCombinePreview/Switch"));
    PressKey(key::kEscape);
    Run(0.5);
    StockShop(*this, {"T_Pistol"});
    BeginDrag(*ShopSlotAt(0).ShopItem());
    DragTo(Aim::InWorld(spot));
    Run(0.6);
    EXPECT_FALSE(Find<QuickCombinePreviewPanel>().IsShowing());
    Drop();
    Run(0.5);
    EXPECT_EQ(GridUnitPlaceHolder::GetGridUnitLinkedID(UnitAtSpot(spot)), "T_DoublePistol");
}

}  // namespace
}  // namespace game
