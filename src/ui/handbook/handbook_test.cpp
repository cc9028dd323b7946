/*
 * Drives the handbook in a running game by keys, clicks and fingers, and checks its grid, right
 * page and tooltips against the content's records. The scene tests start a run or the camp, open
 * the window and wait through Settle, because a change of tab or filter refreshes the grid over
 * several frames. Units are found by ID among those placed, and a later refresh may give them back
 * to the pool, so tests look them up again or copy the ID. The last three tests need no scene:
 * they check how placeholders are filled and how shapes are packed.
 */
#include "camp/rescue/in_run_event_persistence.h"
#include "catalog/black_board/game_black_board.h"
#include "catalog/records/enemy_data.h"
#include "catalog/records/enemy_tag.h"
#include "catalog/records/gene_data.h"
#include "catalog/records/obstacle_data.h"
#include "catalog/records/skill_data.h"
#include "catalog/records/tower_data.h"
#include "economy/combination_manager.h"
#include "economy/shop_item_pool.h"
#include "engine/base/holds.h"
#include "engine/base/log.h"
#include "engine/base/scope_exit.h"
#include "engine/base/text.h"
#include "engine/content/assets.h"
#include "engine/language/language.h"
#include "engine/registry/type_info.h"
#include "engine/render/material.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/canvas/points.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/text/label.h"
#include "engine/ui/text/sprite_sheet.h"
#include "engine/ui/widgets/toggle.h"
#include "field/entities/base_register.h"
#include "meta/enemy_handbook_progress.h"
#include "meta/item_unlocker_panel.h"
#include "meta/unlocks/open_item_unlocker.h"
#include "player/weapon_manager.h"
#include "player/weapon_skill_data.h"
#include "player/weapon_skill_data_catalog.h"
#include "run/loop/time_manager.h"
#include "run/loop/transition_manager.h"
#include "save/save_manager.h"
#include "skills/skill_texts.h"
#include "testing/family_trial.h"
#include "testing/finger.h"
#include "testing/play_camp.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"
#include "testing/play_shop.h"
#include "testing/play_texts.h"
#include "ui/handbook/canvas_grid_tile.h"
#include "ui/handbook/canvas_grid_unit.h"
#include "ui/handbook/hand_book_panel.h"
#include "ui/handbook/handbook_info_page.h"
#include "ui/handbook/handbook_sheet.h"
#include "ui/handbook/handbook_texts.h"
#include "ui/tooltips/tooltip_manager.h"
#include "ui/widgets/lists/scrolling.h"

#include <gmock/gmock.h>

namespace game {
namespace {

using Tab = HandbookTabType;
using Discoveries = EnemyHandbookProgress;
using Ids = std::set<std::string>;

// FastChangesOfTabLeaveOnlyTheLast draws an index from 0 to 4 into this list, so another tab here
// needs a wider range there.
constexpr Tab kAllTabs[] = {Tab::Item, Tab::Loot, Tab::Enemy, Tab::EnemyTag, Tab::Obstacle};

// Gathers bare pointers to the records of a folder. They own nothing, so the records must stay
// loaded for as long as the pointers are used.
template <class Record>
std::vector<const Record*> AllOf(std::string_view folder) {
    std::vector<const Record*> all;
    for (const Ref<Record>& record : LoadAll<Record>(folder)) all.push_back(record.Get());
    return all;
}

// Straight from the content, so that no rule of the handbook can hide an entry from the test too.
Ids CatalogueOf(Tab tab) {
    Ids ids;
    // Takes any list of record pointers with a rule of its own. The IDs go into a set, so one
    // found in two folders counts once.
    const auto add = [&](const auto& records, auto isWanted) {
        for (const auto* record : records)
            if (isWanted(*record)) ids.insert(record->ID);
    };
    const auto always = [](const auto&) { return true; };
    // The folders of towers and genes also hold records that are not asked of the item tab: those
    // of type DIABLE, the dragon towers, the Gun and the player.
    const auto isObtainable = [](const auto& item) {
        return static_cast<EItemType>(item.ItemType) != EItemType::DIABLE &&
               !BaseRegister::IsDragonTowerId(item.ID) && item.ID != "Gun" &&
               item.ID != GameBlackBoard::PLAYER_ID;
    };
    switch (tab) {
        case Tab::Item:
            add(AllOf<TowerDataSO>("SO/Towers"), isObtainable);
            add(AllOf<GeneDataSO>("SO/Genes"), isObtainable);
            break;
        case Tab::Loot:
            // Skills for debugging and those of weapons are not demanded of the loot tab.
            add(AllOf<SkillDataSO>("SO/Skill"), [](const auto& it) {
                return !it.DebugOnly && !WeaponSkillDataCatalog::IsWeaponSkillId(it.ID);
            });
            break;
        case Tab::Enemy:
            add(AllOf<EnemyDataSO>("SO/Enemys"), [](const auto& it) { return it.ID != "EnemyBody"; });
            break;
        case Tab::EnemyTag: add(AllOf<EnemyTagSO>("SO/Enemys/EnemyTags"), always); break;
        case Tab::Obstacle: add(AllOf<ObstacleDataSO>("SO/Obstacles"), always); break;
    }
    return ids;
}

// The accessors search the scene at each call instead of keeping a pointer, so they still hold
// after a test has started the game a second time.
class Handbook : public PlayFixture {
protected:
    HandbookScript& Book() { return Find<HandbookScript>(); }
    HandbookSheet& Sheet() { return *Book().sheet; }
    HandBookPanel& Window() { return Find<HandBookPanel>(); }
    HandbookInfoPage& Page() { return *Book().rightPageContent; }
    // Answers an empty text when the tip can't be found, so a comparison with an empty text checks
    // that no tip is up.
    std::string LockTip() {
        const SceneObject* text = TryFind("LockTip/Text");
        return text ? text->Get<Label>().Text() : "";
    }
    static bool IsTooltipShown() {
        const TooltipManager& tooltips = *TooltipManager::Instance();
        return tooltips.towerTooltipDisplayer->IsShown() || tooltips.geneTooltipDisplayer->IsShown();
    }

    // Joins the lines of the right page into one text, then shows the tooltip of the same record
    // and asks that each of its lines occurs in that text. The page must already show this unit.
    // Both sides go through the same conversion, which also turns non-breaking spaces into common
    // ones, so that only the words are compared.
    void ExpectThePageSaysWhatTheTooltipSays(const CanvasGridUnit& unit) {
        const auto plain = [](std::string_view text) { return ReplaceAll(PlainText(text), "\u00A0", " "); };
        std::string page;
        for (const Label* line : Page().Object().GetAllBelow<Label>()) page += plain(line->Text()) + "\n";
        TooltipManager& tooltips = *TooltipManager::Instance();
        EntityDataSO* record = unit.UnitData().DataSO.Get();
        // Whatever isn't a tower is taken for a gene, so the unit has to be an item; a skill or an
        // enemy would give a null record here.
        const auto* tower = dynamic_cast<TowerDataSO*>(record);
        if (tower)
            tooltips.ShowByTowerDataSO(tower, &unit.Object());
        else
            tooltips.ShowByGeneDataSO(dynamic_cast<GeneDataSO*>(record), &unit.Object());
        const TooltipDisplayer& tip =
            tower ? *tooltips.towerTooltipDisplayer : *tooltips.geneTooltipDisplayer;
        // The tooltip's line on how to hide it has no counterpart on the page.
        for (const Label* line : tip.UIPanel->GetAllBelow<Label>())
            if (line->Name() != "Text_HideTips") EXPECT_THAT(page, ::testing::HasSubstr(plain(line->Text())));
        // Otherwise the tooltip would stay up for the next entry and for checks of IsTooltipShown.
        tooltips.ForceHide();
    }

    // Waits for the end of the refresh, then half a second more for pops, fades and scrolling that
    // outlast it. A fatal assertion leaves just the function it stands in, so a refresh that
    // doesn't end is reported here while the test itself goes on.
    void Settle() {
        ASSERT_TRUE(RunUntil([&] { return !Book().IsRefreshing(); }));
        Run(0.5);
    }
    void Open() {
        PressKey(key::kTab);
        Settle();
    }
    void Press(std::string_view name) {
        Click(Find(name));
        Settle();
    }
    // Goes straight to the script rather than through the tab's button, as Press does.
    void Turn(Tab tab) {
        Book().ChangeTab(tab);
        Settle();
    }
    // Saves the BookSpirit as rescued and introduced. Tests that visit enemies, traits or
    // obstacles call this before opening the window: without it the first test finds no EnemyTab.
    static void MeetTheBookSpirit() {
        auto state = InRunEventPersistence::LoadPermanentState();
        RescuedNpcRecord& spirit = state.RescuedNpcs.emplace_back();
        spirit.NpcId = "BookSpirit";
        spirit.CampIntroductionCompleted = true;
        ASSERT_TRUE(InRunEventPersistence::SavePermanentState(state, true));
    }
    // Throws instead of answering null, so a test that names an entry which isn't placed stops
    // there with the ID in the message.
    CanvasGridUnit& Unit(std::string_view id) {
        if (CanvasGridUnit* unit = Sheet().FindPlaced(id)) return *unit;
        ThrowInvalidOperation(Format("'{0}' is not on the grid.", id));
    }
    // Goes by the units below the sheet in the scene, not by its list of placed ones. A unit that
    // an interrupted refresh left behind would therefore be noticed.
    Ids Shown() {
        Ids ids;
        for (const CanvasGridUnit* unit : Sheet().Object().GetAllBelow<CanvasGridUnit>())
            ids.insert(unit->UnitData().ID);
        return ids;
    }
    // Scrolls to it, and answers one of its cells.
    Aim Reveal(const CanvasGridUnit& unit) {
        // The scroll is a tween, and a tile aimed at before it ends would move away from the
        // pointer. A tile is answered rather than the unit because the middle of a bent shape may
        // lie on a cell that isn't its own.
        Sheet().ScrollTo(unit);
        Run(0.4);
        return *unit.OccupiedTiles().front();
    }
    // Searched anew at each call, since another page may bring other slots.
    std::vector<CanvasCombUnitMouseHandler*> RecipeSlots() {
        return Page().Object().GetAllBelow<CanvasCombUnitMouseHandler>();
    }
    // Brings the slot to the middle of the view before clicking it, as a slot outside the view
    // can't be hit.
    void ClickInRecipe(const CanvasCombUnitMouseHandler& slot) {
        ScrollView& list = *Page().CombList;
        const RectTransform& content = list.Content()->Transform().MakeRect();
        // The distance from the top of the content down to the middle of the slot.
        const float above =
            content.LocalRect().YMax() - BoundsIn(content, slot.Transform().MakeRect()).Center().y;
        const float view = list.ViewRect().Size().y, hidden = content.Size().y - view;
        // A position of 1 is the top and 0 the bottom. With a content of 1000, a view of 400 and a
        // slot at 500, 600 are hidden and (500 - 200) / 600 gives a position of 0.5. The clamp
        // serves slots near either end, and a content that fits its view is left alone, which also
        // avoids dividing by zero.
        if (hidden > 0) list.SetVerticalPosition(1 - Clamp01((above - view / 2) / hidden));
        // Gives the list a frame to move the slot before the pointer aims at it.
        Step();
        Click(slot);
    }
    // Clicks every picture in the recipes of these entries of the grid.
    std::string DescribeDeadLinks(const std::vector<std::string>& ids) {
        // Turns to each entry, clicks one slot, notes a fault if the wrong page came up, and turns
        // back for the next slot. An open slot must lead to its own ID, a locked one must leave
        // the reader on the entry. Callers compare the answer with an empty text.
        return FaultsAmong(ids, [&](const std::string& id) {
            std::string faults;
            Book().TurnToItem(id, false);
            for (std::size_t i = 0; i < RecipeSlots().size(); ++i) {
                // The ID and the lock are copied before the click, because the click may replace
                // the slots they are read from.
                const std::string aim = RecipeSlots()[i]->ID;
                const bool isLocked = RecipeSlots()[i]->IsLocked();
                ClickInRecipe(*RecipeSlots()[i]);
                if (Page().ShownID() != (isLocked ? id : aim)) faults += " no page of " + aim;
                Book().TurnToItem(id, false);
            }
            return faults;
        });
    }
    // In the order of placing, and without the locked entries, whose pages have no recipe to
    // follow.
    std::vector<std::string> UnlockedOnGrid() {
        std::vector<std::string> ids;
        for (const Ref<CanvasGridUnit>& unit : Book().PlacedUnits())
            if (!unit->UnitData().IsLocked) ids.push_back(unit->UnitData().ID);
        return ids;
    }
    // Takes the first match in the order of placing and throws if there is none, so callers
    // needn't check for null.
    CanvasGridUnit& FirstWhere(FunctionRef<bool(const CanvasGridUnitData&)> isWanted) {
        for (const Ref<CanvasGridUnit>& unit : Book().PlacedUnits())
            if (isWanted(unit->UnitData())) return *unit;
        ThrowInvalidOperation("No such unit is on the grid.");
    }
};

TEST_F(Handbook, ItsKeyOpensItOnALayoutThatIsReady) {
    StartAtFirstShop(*this);
    Settle();
    // Units taken from the pool are counted for good, so an equal count after the key shows that
    // opening placed nothing anew: the layout was made while the window was closed.
    const std::int32_t taken = Sheet().PoolCounts().taken;
    PressKey(key::kTab);
    EXPECT_FALSE(Book().IsRefreshing());
    EXPECT_EQ(Sheet().PoolCounts().taken, taken);
    EXPECT_EQ(Book().HighlightObj(), Book().PlacedUnits().at(0).Get());
    EXPECT_TRUE(TimeManager::Instance()->IsPaused());
    // The BookSpirit hasn't been met in this start, so the tab for enemies is missing.
    EXPECT_EQ(TryFind("EnemyTab"), nullptr);

    // The right page stays with the entry in focus until a click.
    Run(0.5);
    const std::string first = Page().nameText->Text();
    MoveTo(Unit("T_Revolver"));
    Run(0.5);
    EXPECT_TRUE(IsTooltipShown());
    EXPECT_EQ(Page().nameText->Text(), first);
    SavePicture("handbook_hover");
    Click(Unit("T_Revolver"));
    EXPECT_NE(Page().nameText->Text(), first);

    // Kept to be compared with what is listed once the token has been added.
    const Ids before = Shown();
    PressKey(key::kTab);
    Run(0.5);
    EXPECT_FALSE(Window().IsOpen() || TimeManager::Instance()->IsPaused() || IsTooltipShown());

    // A new token is taken up in the background.
    const EItemTag poison[] = {EItemTag::Poison};
    ASSERT_TRUE(Find<ShopItemPool>().AddTokenTags(poison));
    // Long enough for the refresh to run its course behind the closed window. The key then has to
    // find it finished, and the grid has to hold more than before.
    Run(1);
    PressKey(key::kTab);
    EXPECT_FALSE(Book().IsRefreshing());
    EXPECT_GT(Shown().size(), before.size());
}

TEST_F(Handbook, ThisRunHasAllThatTheShopMaySellAndWhatCanBeMadeOfIt) {
    StartAtFirstShop(*this);
    Open();
    SavePicture("handbook_this_run");
    const Ids shown = Shown();
    // Checked one way only: the page may list more than the shop sells, namely what can be
    // combined from it.
    for (const std::string& id : Find<ShopItemPool>().GetAllSellableIDs())
        EXPECT_TRUE(shown.contains(id)) << id;
    // A wall and a bottle, both on sale, make an item of a family that is not.
    EXPECT_TRUE(shown.contains("T_AegisWall"));
    EXPECT_FALSE(shown.contains("T_PoisonGun"));
    // The list of recipes must not say of it that it needs another token.
    const CombinationManager& combinations = *CombinationManager::Instance();
    const auto recipe =
        std::ranges::find(combinations.CombinableDatas(), "T_AegisWall", &CombinableData::targetID);
    // Fatal, since the next check dereferences the iterator.
    ASSERT_NE(recipe, combinations.CombinableDatas().end());
    EXPECT_TRUE(combinations.IsRecipeFullyAvailableForDisplay(&*recipe));
    // Nor is anything locked on the other page that the shop sells.
    Press("AllTab");
    // The same IDs again, now on the page of all items, where entries that can't be had are listed
    // as locked.
    for (const std::string& id : Find<ShopItemPool>().GetAllSellableIDs())
        EXPECT_FALSE(Unit(id).UnitData().IsLocked) << id;
}

TEST_F(Handbook, ASkillWhoseLevelsDontDifferIsDescribedOnce) {
    StartAtFirstShop(*this);
    const auto count = [](const char* path) {
        return HandbookTexts::GetSkillDescriptions(*Load<SkillDataSO>(path)).size();
    };
    // The levels of the first skill read alike and fold into one description, while those of the
    // second differ and keep three.
    EXPECT_EQ(count("SO/Skill/S_BagofGold"), 1u);
    EXPECT_EQ(count("SO/Skill/S_Firework"), 3u);
}

TEST_F(Handbook, InTheCampItsButtonClosesAPurchaseWindowAndKnowsWhatWasBought) {
    StartInCamp(*this);
    // The button's notice must be missing before the spirit is met and appear right after, without
    // a restart of the camp.
    EXPECT_EQ(TryFind("HandbookButton/UnlockNotice"), nullptr);
    MeetTheBookSpirit();
    EXPECT_NE(TryFind("HandbookButton/UnlockNotice"), nullptr);
    Settle();
    // Looks for an item that is locked but has a price, so that buying it is possible at all. The
    // ID is copied, since the unit may serve another entry after the next refresh.
    const std::string id =
        FirstWhere([](const auto& it) { return it.IsLocked && HandbookItem::Find(it.ID)->unlockCost > 0; })
            .UnitData()
            .ID;
    MainProgressData patch;
    patch.Inputs.SetUnlockedItems({id});
    // Names the one field to take from the patch, whose other fields were left empty.
    ASSERT_TRUE(SaveManager::Instance()->SaveMainProgressFrom(patch, {MainProgressField::UnlockedItems}));

    // Opened first so that the button has a window to close; both windows can't stay open
    // together.
    ItemUnlockerPanel& shop = *Find<OpenItemUnlocker>().panel;
    shop.Open();
    Run(0.5);
    SavePicture("handbook_button");
    Press("HandbookButton");
    EXPECT_FALSE(shop.IsOpen());
    ASSERT_TRUE(Window().IsOpen());
    EXPECT_FALSE(Unit(id).UnitData().IsLocked);
    EXPECT_EQ(TryFind("HandbookButton/UnlockNotice"), nullptr);
    // The camp has no run whose items could be told from all the others, so there is no switch
    // between the two views.
    EXPECT_EQ(TryFind("AllTab"), nullptr);

    // A locked entry answers the pointer with the lock tip in place of the item's tooltip.
    MoveTo(Reveal(FirstWhere([](const auto& it) { return it.IsLocked; })));
    EXPECT_EQ(LockTip(), "Locked");
    EXPECT_FALSE(IsTooltipShown());
    SavePicture("handbook_camp");
    Click(*Window().closeButton);
    EXPECT_FALSE(Window().IsOpen() || TimeManager::Instance()->IsPaused());
}

TEST_F(Handbook, EveryEntryFindsRoomAndHasItsWords) {
    for (const char* language : {"en", "zh-Hans"}) {
        StartAtFirstShop(*this, {.language = language});
        MeetTheBookSpirit();
        // With everything discovered no page is withheld. A locked enemy shows an empty name, as
        // the test of discoveries checks, and would fail the checks of words below.
        Discoveries::UnlockAll(AllOf<EnemyDataSO>("SO/Enemys"), AllOf<EnemyTagSO>("SO/Enemys/EnemyTags"));
        Discoveries::UnlockAllObstacles(AllOf<ObstacleDataSO>("SO/Obstacles"));
        Open();
        Press("AllTab");
        for (const Tab tab : kAllTabs) {
            SCOPED_TRACE(static_cast<int>(tab));
            Turn(tab);
            // A superset, since a tab may list more than the content rules above demand.
            EXPECT_THAT(Shown(), ::testing::IsSupersetOf(CatalogueOf(tab)));
            // Equal counts mean that no candidate was dropped for want of room on the grid.
            EXPECT_EQ(Book().LastRefreshPerformance().PlacedUnitCount,
                      Book().LastRefreshPerformance().CandidateUnitCount);
            SavePicture(Format("handbook_{0}_{1}", language, static_cast<int>(tab)));
            for (const Ref<CanvasGridUnit>& unit : Book().PlacedUnits()) {
                const CanvasGridUnitData& entry = unit->UnitData();
                SCOPED_TRACE(entry.ID);
                // The page is filled directly, without a click, which spares scrolling to each
                // entry.
                EXPECT_TRUE(entry.Sprite);
                Book().ShowInfo(entry);
                const std::vector<Label*> lines = Page().Object().GetAllBelow<Label>();
                EXPECT_GE(lines.size(), 3u);
                EXPECT_THAT(Page().nameText->Text(),
                            ::testing::StartsWith(HandbookTexts::Word("Name_Title")));
                // Reads as: on the tab of traits the tag line must be visible; the other tabs are
                // free to hide it.
                EXPECT_TRUE(tab != Tab::EnemyTag || Page().textTag->Object().IsActive());
                // A brace or an underscore in a shown line points to a placeholder that wasn't
                // filled or a key that wasn't translated.
                for (const Label* line : lines)
                    EXPECT_EQ(line->Text().find_first_of("{_"), std::string::npos) << line->Text();
                // Empty for entries that are no items, so skills, enemies, traits and obstacles
                // skip the checks of price, recipe and tooltip.
                if (const auto item = HandbookItem::Of(entry.DataSO.Get())) {
                    // All that can be had belongs to a family.
                    EXPECT_FALSE(entry.Tags.empty());
                    EXPECT_THAT(Page().textCost->Text(), ::testing::HasSubstr(ToText(item->buyCost)));
                    const auto slots = Page().Object().GetAllBelow<CanvasCombUnitMouseHandler>();
                    // Each part of the formula needs at least one slot on the page; the slots also
                    // hold other recipes, so their number isn't compared.
                    for (const std::string& part : item->combFormula)
                        EXPECT_GT(std::ranges::count(slots, part, &CanvasCombUnitMouseHandler::ID), 0)
                            << part;
                    ExpectThePageSaysWhatTheTooltipSays(*unit);
                }
            }
            Step();
        }
    }
}

// Each cell as it is drawn, coarsely: what differs only in a few pixels looks the same.
TEST_F(Handbook, WhatIsNotKnownYetCanBeToldApart) {
    StartAtFirstShop(*this);
    MeetTheBookSpirit();
    Open();
    for (const Tab tab : {Tab::Enemy, Tab::EnemyTag, Tab::Obstacle}) {
        SCOPED_TRACE(static_cast<int>(tab));
        Turn(tab);
        // The pointer goes to a corner, so that no entry is drawn as hovered and differs for that
        // reason alone.
        MoveTo(Aim::OnScreen({1, 1}));
        Run(0.5);
        // One picture serves the whole tab, so it has to be taken before any entry is scrolled or
        // focused.
        const Bitmap screen = Picture();
        SavePicture(Format("handbook_unknown_{0}", static_cast<int>(tab)));
        // 24 by 24 samples make 576 for each unit, whatever its size on the screen. That keeps the
        // lists equally long for the comparison below.
        constexpr int kSamples = 24;
        std::map<std::string, std::vector<int>> looks;
        for (const Ref<CanvasGridUnit>& unit : Book().PlacedUnits()) {
            // Corner 0 is the lower left and corner 2 the upper right, so their difference on the
            // screen is the unit's size.
            const auto corners = unit->Transform().MakeRect().WorldCorners();
            Camera* camera = CameraOf(unit->Transform());
            const Vector2 least = WorldToScreen(camera, corners[0]),
                          size = WorldToScreen(camera, corners[2]) - least;
            std::vector<int>& look = looks[unit->UnitData().ID];
            for (int i = 0; i < kSamples * kSamples; ++i) {
                // Samples lie in the middle of their squares. For i = 25 both column and row are
                // 1, which gives a share of 1.5 / 24 each way and stays clear of the borders.
                const Vector2 share{(0.5f + static_cast<float>(i % kSamples)) / kSamples,
                                    (0.5f + static_cast<float>(i / kSamples)) / kSamples};
                const Vector2 at = least + share * size;
                // One colour channel is enough to tell brightness and shape apart.
                look.push_back(screen.At(static_cast<int>(at.x), static_cast<int>(at.y)).g);
            }
        }
        // Starting the inner loop after the outer entry compares each pair once and no entry with
        // itself.
        for (auto one = looks.begin(); one != looks.end(); ++one)
            for (auto other = std::next(one); other != looks.end(); ++other) {
                int differing = 0;
                // A sample counts as different when its greens are more than 24 of 255 apart,
                // which passes over faint shading.
                for (std::size_t i = 0; i < one->second.size(); ++i)
                    differing += std::abs(one->second[i] - other->second[i]) > 24;
                // At least 13 of the 576 samples, a little over two in a hundred, have to differ.
                EXPECT_GT(differing, 12) << one->first << " and " << other->first;
            }
    }
}

TEST_F(Handbook, NoFrameOfARefreshGoesOverItsBudget) {
    StartAtFirstShop(*this);
    Open();
    Press("AllTab");
    // Set low so that a tab needs many frames, each of which can be checked.
    Book().refreshUnitsPerFrame = 10;
    // Both counters only grow, so the difference between two readings is the work done in between,
    // be it placing or giving back.
    const auto work = [&] { return Sheet().PoolCounts().taken + Sheet().PoolCounts().released; };
    for (const Tab tab : {Tab::Loot, Tab::Item}) {
        std::int32_t before = work();
        Book().ChangeTab(tab);
        // The exchange stores the present count for the next round. The first check thus covers
        // what ChangeTab did at once, and the later ones cover a single frame each.
        for (; Book().IsRefreshing(); Step()) EXPECT_LE(work() - std::exchange(before, work()), 10);
    }

    // Lifts the limit by number out of the way, so that the time budget alone ends a slice.
    Book().refreshUnitsPerFrame = 100000;
    Book().refreshWorkBudgetMilliseconds = 1;
    // Two turns, so that the measured one has a full tab to clear as well as one to fill.
    Turn(Tab::Loot);
    Turn(Tab::Item);
    // The tests' clock goes on by this much whenever it is read, which is a few times for a unit at most.
    const double reading = GetElapsedMilliseconds(GetTimestamp());
    const HandbookRefreshPerformanceSample& sample = Book().LastRefreshPerformance();
    // With one or two slices the work would have fitted the budget anyway and the limits below
    // would prove little.
    EXPECT_GT(sample.PlacementSliceCount, 3);
    // The budget is 1 millisecond. A slice may run over by the clock readings of its last unit,
    // for which five are allowed.
    EXPECT_LE(sample.MaxPlacementSliceMilliseconds, 1 + 5 * reading);
    EXPECT_LE(sample.MaxReleaseSliceMilliseconds, 1 + 5 * reading);
}

TEST_F(Handbook, FastChangesOfTabLeaveOnlyTheLast) {
    StartAtFirstShop(*this);
    MeetTheBookSpirit();
    Open();
    Press("AllTab");
    // The seed is fixed, so the same changes come in every run and a failure can be repeated.
    Random dice(3);
    for (const Tab last : kAllTabs) {
        SCOPED_TRACE(static_cast<int>(last));
        Turn(last);
        // What the tab shows when nothing disturbs it is the measure for the hurried changes that
        // follow.
        const Ids alone = Shown();
        for (int change = 0; change < 12; ++change) {
            Book().ChangeTab(kAllTabs[dice.RangeInclusive(0, 4)]);
            // Between zero and nine frames pass, so a refresh is cut off at different stages:
            // while clearing, fading, placing or popping.
            Step(dice.RangeInclusive(0, 9));
        }
        // Asks for the tab once more and waits; whatever the interrupted refreshes left must be
        // gone by then.
        Turn(last);
        EXPECT_EQ(Shown(), alone);
        // The cells are summed over the shapes of the placed units, while taken and hidden are
        // counted on the tiles. A tile that an old unit still held would make the two disagree.
        std::size_t cells = 0, taken = 0, hidden = 0;
        for (const Ref<CanvasGridUnit>& unit : Book().PlacedUnits()) cells += unit->ShapeCells().size();
        const auto tiles = Sheet().Object().GetAllBelow<CanvasGridTile>();
        for (const CanvasGridTile* tile : tiles) {
            taken += tile->IsOccupied();
            hidden += tile->Get<Image>().Color().a == 0;
        }
        EXPECT_EQ(taken, cells);
        // Enemies lie on a grid with all backgrounds hidden, items and skills on one with all
        // shown. Under traits and obstacles just the occupied tiles are hidden, as many as there
        // are cells.
        EXPECT_EQ(hidden, last == Tab::Enemy                       ? tiles.size()
                          : last == Tab::Item || last == Tab::Loot ? 0
                                                                   : cells);
        // A fade or a pop that was stopped midway must not leave the grid faint or the page small.
        EXPECT_EQ(Sheet().Get<CanvasGroup>().Alpha(), 1);
        EXPECT_EQ(Page().Transform().LocalScale(), Vector3::One());
    }
}

TEST_F(Handbook, OnlyTheEnemiesPageFadesAndEveryPagePopsIn) {
    StartAtFirstShop(*this);
    MeetTheBookSpirit();
    Open();
    // The order matters: the fade depends on the tab one comes from. Items to skills keeps the
    // kind of layout, skills to enemies changes it, and so does enemies to items.
    for (const auto& [tab, fades] : {std::pair(Tab::Loot, false), {Tab::Enemy, true}, {Tab::Item, true}}) {
        Book().ChangeTab(tab);
        // Checked before any frame passes, so the old page can't be seen under the new tab for
        // even one.
        EXPECT_EQ(Page().Transform().LocalScale().x, 0);
        // Answers whether the grid became more than half transparent within half a second. For a
        // change without a fade the wait has to run out, which gives false.
        EXPECT_EQ(RunUntil([&] { return Sheet().Get<CanvasGroup>().Alpha() < 0.5f; }, 0.5), fades);
        Settle();
        // The pop has to end on the full scale and not on its dip of 0.97.
        EXPECT_EQ(Page().Transform().LocalScale().x, 1);
    }
}

TEST_F(Handbook, DiscoveriesAreCountedAndSurviveARestart) {
    // Starts the game afresh at each call, so whatever a later call finds must have outlasted the
    // start.
    const auto openAt = [&](const char* tab) {
        StartAtFirstShop(*this);
        MeetTheBookSpirit();
        Open();
        Press(tab);
    };
    openAt("EnemyTab");
    // The tab just opened has lost its notice, while the one not yet visited keeps its own.
    EXPECT_EQ(TryFind("EnemyTab/UnlockNotice"), nullptr);
    EXPECT_NE(TryFind("ObstacleTab/UnlockNotice"), nullptr);
    // Functions rather than variables, so that the records are loaded again after each new start.
    const auto archer = [] { return Load<EnemyDataSO>("SO/Enemys/E_3_Archer").Get(); };
    const auto rock = [] { return AllOf<ObstacleDataSO>("SO/Obstacles").front(); };
    // Three of the ten kills that the tip below asks for, together with one of three obstacles and
    // a single meeting with a trait.
    for (int kill = 0; kill < 3; ++kill) Discoveries::RecordKill(archer());
    Discoveries::RecordObstacleDestroyed(rock());
    const std::string trait = AllOf<EnemyTagSO>("SO/Enemys/EnemyTags").front()->ID;
    Discoveries::RecordEnemyTagEncounter(trait);

    openAt("ObstacleTab");
    MoveTo(Reveal(Unit(rock()->ID)));
    EXPECT_EQ(LockTip(), "Locked (1 of 3 cleared)");
    Press("EnemyTagTab");
    // One encounter is enough for a trait, and the tab opens on the newly known entry.
    EXPECT_EQ(Book().HighlightObj(), &Unit(trait));
    Press("EnemyTab");
    Click(Unit("Archer"));
    EXPECT_EQ(LockTip(), "Locked (3 of 10 kills)");
    // As long as the enemy is locked its page keeps the name back.
    EXPECT_EQ(Page().nameText->Text(), "");
    // Counts from 3 to 9, seven kills more, which makes ten with the earlier three and so unlocks
    // the archer.
    for (int kill = 3; kill < 10; ++kill) Discoveries::RecordKill(archer());

    openAt("EnemyTab");
    // The enemy discovered last takes the focus, not the first on the grid.
    EXPECT_EQ(Book().HighlightObj(), &Unit("Archer"));
    MoveTo(Reveal(Unit("Knight")));
    SavePicture("handbook_enemy");
}

TEST_F(Handbook, FiltersNarrowTheGridAndAShortPressOnARecipeLeadsToItsResult) {
    StartAtFirstShop(*this);
    Open();
    Press("AllTab");
    Press("Tag_Normal");
    // Compares the whole list of tags, so an entry of this family and a second one would fail as
    // well.
    for (const Ref<CanvasGridUnit>& unit : Book().PlacedUnits())
        EXPECT_EQ(unit->UnitData().Tags, std::vector{EItemTag::Normal});
    // A narrow filter needs far fewer units than lie on the grid. The surplus is given back after
    // the refresh, and Settle leaves enough time for all of it.
    EXPECT_GT(Book().LastRefreshPerformance().DeferredPoolReleaseUnitCount, 0);
    EXPECT_FALSE(Sheet().HasDeferredPoolReleases());

    // A second press switches the family off again, so that the pistol and its results are all
    // listed.
    Press("Tag_Normal");
    Book().UpdateFocus("T_Pistol", false, true);
    Run(0.5);
    SavePicture("handbook_recipes");
    // A recipe of two parts fills three slots, the parts first and the result last, so index 2 is
    // the result of the first recipe.
    const auto* result = Page().Object().GetAllBelow<CanvasCombUnitMouseHandler>().at(2);
    // Copied, since the click below replaces the page that holds the slot.
    const std::string id = result->ID;
    MoveTo(*result);
    HoldKey(key::kMouse0);
    // Held too long for a short press, so letting go must not follow the link.
    Run(0.4);
    ReleaseKey(key::kMouse0);
    // Nor does a drag that scrolls the list lead there.
    BeginDrag(*result);
    Drop();
    EXPECT_EQ(Book().HighlightObj(), &Unit("T_Pistol"));
    Click(*result);
    // The same slot answers a short click, which shows that the two checks before didn't pass on a
    // dead slot.
    EXPECT_EQ(Book().HighlightObj(), &Unit(id));

    // Adds a recipe with three parts for the sake of its picture, to see a row longer than the
    // usual one.
    GameBlackBoard::ComboData->Add({{"P_VortexVane", "P_Spring", "P_Lubricant"}, "P_SmoothCoating"});
    Book().UpdateFocus("P_SmoothCoating", false, true);
    Run(0.5);
    SavePicture("handbook_three_parts");

    // The box was on, so this press takes the first rank off the grid, and the pistol with it.
    Press("Check_Rank1");
    EXPECT_FALSE(Book().HasPlacedUnit("T_Pistol"));
}

// What an item is made of is mostly less rare than itself.
TEST_F(Handbook, EveryPictureInARecipeLeadsToItsPageWhateverIsFiltered) {
    // The same walk with the mouse on the plain grid and with a finger on cards. The layout is set
    // before the window opens.
    for (const bool isPhone : {false, true}) {
        StartAtFirstShop(*this);
        Sheet().useMobileCompactLayout = isPhone;
        PlayByFinger(isPhone);
        // Puts the mouse back when the round ends, also when a lookup throws midway, so that later
        // tests don't play by finger.
        const ScopeExit mouse([] { PlayByFinger(false); });
        Open();
        for (const char* view : {"AvailableTab", "AllTab"}) {
            Press(view);
            // Presses toggle. All five ranks go off first, then one at a time goes on while its
            // entries are read, and the last loop switches them all on again. With a single rank
            // listed, parts of another rank aren't on the grid and must be reached all the same.
            for (int rank = 1; rank <= 5; ++rank) Press(Format("Check_Rank{0}", rank));
            for (int rank = 1; rank <= 5; ++rank) {
                SCOPED_TRACE(Format("{0}, rank {1}", view, rank));
                Press(Format("Check_Rank{0}", rank));
                const std::vector<std::string> ids = UnlockedOnGrid();
                // Guards the next check, which would pass on an empty list.
                EXPECT_FALSE(ids.empty());
                EXPECT_EQ(DescribeDeadLinks(SomeOf(ids, 3)), "");
                Press(Format("Check_Rank{0}", rank));
            }
            for (int rank = 1; rank <= 5; ++rank) Press(Format("Check_Rank{0}", rank));
        }
    }
}

TEST_F(Handbook, ThePageThatIsReadStaysWhileItsEntryIsListed) {
    StartAtFirstShop(*this);
    Open();
    Press("AllTab");
    // Each row names a tab, an entry, a box that hides others but not this entry, and the box that
    // hides the entry itself.
    for (const auto& [tab, id, others, own] :
         {std::tuple("ItemTab", "T_MetalTorrent", "Check_Rank1", "Check_Rank5"),
          {"LootTab", "S_BagofGold", "Check_ActiveSkill", "Check_PassiveSkill"}}) {
        SCOPED_TRACE(tab);
        Press(tab);
        Click(Reveal(Unit(id)));
        // Two presses take the others away and bring them back; neither may move the reader.
        for (int press = 0; press < 2; ++press) {
            Press(others);
            EXPECT_EQ(Page().ShownID(), id);
            EXPECT_EQ(Book().HighlightObj(), &Unit(id));
        }
        // Now the entry itself leaves the grid, so the focus has nothing to stay on and falls to
        // the first one placed.
        Press(own);
        EXPECT_EQ(Book().HighlightObj(), Book().PlacedUnits().at(0).Get());
        EXPECT_EQ(Page().ShownID(), Book().PlacedUnits().at(0)->UnitData().ID);
        // Switches the box on again, so that the next row starts with full filters.
        Press(own);
    }

    // Whom a recipe has led to something that isn't listed goes on reading too, also with the pointer on the
    // grid.
    Press("ItemTab");
    // Leaves the fifth rank alone on the grid, which keeps the entry but hides its parts.
    for (int rank = 1; rank <= 4; ++rank) Press(Format("Check_Rank{0}", rank));
    Click(Reveal(Unit("T_MetalTorrent")));
    const std::string part = RecipeSlots().at(0)->ID;
    ClickInRecipe(*RecipeSlots().at(0));
    EXPECT_FALSE(Book().HasPlacedUnit(part));
    // The page shows a part that has no unit on the grid, so nothing is highlighted.
    EXPECT_EQ(Book().HighlightObj(), nullptr);
    // With the pointer resting on a unit, the refresh that follows could take that unit for the
    // new focus.
    MoveTo(*Book().PlacedUnits().at(0));
    Press("Check_Rank1");
    EXPECT_EQ(Page().ShownID(), part);
    // A change of language, unlike a filter, starts over with the first entry.
    Language::Shared().Select(Language::Shared().FindLocale("zh-Hans"));
    EXPECT_EQ(Book().HighlightObj(), Book().PlacedUnits().at(0).Get());
    // Opens the hidden part again, since the change of language has closed it.
    Book().TurnToItem(part, false);
    for (int rank = 2; rank <= 4; ++rank) Press(Format("Check_Rank{0}", rank));
    // With all ranks back the part has a unit, and the highlight finds it although nobody clicked
    // it.
    EXPECT_EQ(Book().HighlightObj(), &Unit(part));
    // Another tab doesn't carry the page along.
    Press("LootTab");
    EXPECT_EQ(Book().HighlightObj(), Book().PlacedUnits().at(0).Get());
}

// No item is of the Energy family alone, so its switch leaves none.
TEST_F(Handbook, AShortOrEmptyGridSaysWhatItsFamilyStillHas) {
    for (const char* language : {"en", "zh-Hans"}) {
        StartAtFirstShop(*this, {.language = language});
        Open();
        Press("AllTab");
        for (const char* tab : {"ItemTab", "LootTab"}) {
            Press(tab);
            // Counts the bearers of each tag before any family is chosen, under the names of the
            // switches, so that a switch can look up its own number. An entry with two tags counts
            // for both.
            std::map<std::string, std::size_t> members;
            for (const Ref<CanvasGridUnit>& unit : Book().PlacedUnits())
                for (const EItemTag tag : unit->UnitData().Tags) ++members["Tag_" + EnumName(tag)];
            for (const Toggle* family : Find("Filters/Tags").GetAllBelow<Toggle>()) {
                SCOPED_TRACE(family->Name());
                Press(family->Name());
                const SceneObject* note = TryFind("Grid/EmptyNote");
                // The note on an empty grid appears exactly when nothing is shown.
                EXPECT_EQ(note != nullptr, Shown().empty());
                if (note) {
                    EXPECT_EQ(DescribeTextFaults(*note), "");
                    SavePicture(Format("handbook_empty_{0}", language));
                }
                const SceneObject* more = TryFind("Grid/FamiliesNote");
                // Entries that bear the tag but fell to the filter because of another family. If
                // 12 bear it and 5 are shown, 7 are hidden.
                const std::size_t hidden = members[family->Name()] - Shown().size();
                // The second note is for grids that still show something; an empty one has its own
                // note instead.
                EXPECT_EQ(more != nullptr, hidden > 0 && !note);
                if (more) {
                    EXPECT_THAT(more->Get<Label>().Text(), ::testing::HasSubstr(std::to_string(hidden)));
                    // Corner 1 is the upper left of the note, corner 0 the lower left of the view.
                    // The note has to start below the view's edge, with a little slack for
                    // rounding.
                    const Vector3 top = more->Get<Label>().Rect().WorldCorners()[1],
                                  bottom = Sheet().gridScrollRect->ViewRect().WorldCorners()[0];
                    EXPECT_LE(top.y, bottom.y + 0.001f) << "lies on the entries";
                }
                // Switches the family off again, so that the next one is looked at alone.
                Press(family->Name());
            }
        }
        Press("ItemTab");
        Press("Tag_Freeze");
        EXPECT_EQ(DescribeTextFaults(*this), "");
        SavePicture(Format("handbook_families_{0}", language));
    }
}

// Cards speak of "Energy items", and show only the family's symbol.
TEST_F(Handbook, TheSwitchOfAFamilySaysItsNameAsItsTokenDoes) {
    for (const char* language : {"en", "zh-Hans"}) {
        StartAtFirstShop(*this, {.language = language});
        Open();
        // Collects the names to find duplicates: insert answers false in second when two families
        // share one.
        std::set<std::string> names;
        for (const Toggle* family : Find("Filters/Tags").GetAllBelow<Toggle>()) {
            SCOPED_TRACE(family->Name());
            MoveTo(*family);
            const std::string name = LockTip();
            EXPECT_TRUE(!name.empty() && names.insert(name).second) << name;
            // Cuts off the four letters of the prefix, so Tag_Freeze leads to
            // SO/Skill/S_FreezeToken.
            const std::string token = "SO/Skill/S_" + family->Name().substr(4) + "Token";
            // A family without such a record is passed over; for the others the token's name must
            // begin with the name on the switch.
            if (const Ref<SkillDataSO> record = Load<SkillDataSO>(token))
                EXPECT_THAT(SkillTexts::Name(*record), ::testing::StartsWith(name));
        }
        SavePicture(Format("handbook_family_{0}", language));
        // Moving off the switches has to take the tip away.
        MoveTo(Page());
        EXPECT_EQ(LockTip(), "");
    }
}

// Its name says so in both languages.
TEST_F(Handbook, WhateverBearsTheOrdinarySymbolNeedsNoToken) {
    StartAtFirstShop(*this);
    // Set before the window opens, so that the lists of this run are made with this one family in
    // the pool.
    Find<ShopItemPool>().tokenList = {EItemTag::Normal};
    Open();
    const Ids available = Shown();
    Press("LootTab");
    const Ids skills = Shown();
    Press("AllTab");
    // Goes through all that is on the grid now and asks that each unlocked entry with this tag was
    // also listed for the run. Locked entries are left out, as a run can't offer them.
    const auto expectAllAmong = [&](const Ids& found) {
        int count = 0;
        for (const Ref<CanvasGridUnit>& unit : Book().PlacedUnits())
            if (const CanvasGridUnitData& entry = unit->UnitData();
                Holds(entry.Tags, EItemTag::Normal) && !entry.IsLocked) {
                ++count;
                EXPECT_TRUE(found.contains(entry.ID)) << entry.ID;
            }
        // Keeps the check from passing on a grid that holds hardly any such entries.
        EXPECT_GT(count, 20);
    };
    // The change of view has kept the tab of skills open, so they are compared first and the items
    // after the press.
    expectAllAmong(skills);
    Press("ItemTab");
    expectAllAmong(available);
}

TEST_F(Handbook, AFamilyHasOneSymbolOnItsSwitchAndOnThePages) {
    StartAtFirstShop(*this);
    Open();
    const SpriteSheet& symbols = *Load<SpriteSheet>("Sprite Assets/Tag_Sheet");
    for (const Toggle* family : Find("Filters/Tags").GetAllBelow<Toggle>()) {
        // The name of a switch after its prefix is the name of the tag's enumerator, which gives
        // the way from the switch to the sprite sheet.
        EItemTag tag{};
        ASSERT_TRUE(TryParseEnum(family->Name().substr(4), tag));
        const auto symbol = std::ranges::find(symbols.characters, HandbookTexts::GetTagSpriteName(tag),
                                              &SheetCharacter::name);
        // Fatal, because the line after it dereferences the iterator.
        ASSERT_NE(symbol, symbols.characters.end());
        // Compares the sprite itself and not its name, so a switch with a copy of the picture
        // would fail.
        EXPECT_EQ(symbol->sprite, family->Object().FindChild("Icon")->Get<Image>().Sprite())
            << family->Name();
    }
}

// Two of them are never sold in another run.
TEST_F(Handbook, APureRunListsEveryPick) {
    StartInCamp(*this);
    const std::vector<std::string> picks{"T_Pistol", "T_AK47",           "T_ShotGun",
                                         "P_Spring", "P_MechanicalSeed", "P_RedFruit"};
    // The mode and the picks have to be set before the change of scene, since the run is built
    // from them.
    GameBlackBoard::Instance()->SetGameMode(EGameMode::Pure);
    GameBlackBoard::Instance()->SetPureModeSelectedItemIds(picks);
    ChangeScene(*this, TransitionManager::Instance()->gameplayIndex);
    WaitForShop(*this);
    Open();
    // Exactly the picks: the page may neither drop one nor add what they could be combined into.
    EXPECT_EQ(Shown(), Ids(picks.begin(), picks.end()));
    Press("AllTab");
    for (const std::string& id : picks) EXPECT_FALSE(Unit(id).UnitData().IsLocked) << id;
}

TEST_F(Handbook, EachBoxStandsForItsOwnItems) {
    StartAtFirstShop(*this);
    Open();
    Press("AllTab");
    const Ids all = Shown();
    // Takes one box off, notes what is missing from the full list, and puts the box on again, so
    // that each call starts from the same grid. The set difference needs sorted input, which the
    // sets provide.
    const auto without = [&](const char* box) {
        Press(box);
        const Ids left = Shown();
        Press(box);
        Ids gone;
        std::ranges::set_difference(all, left, std::inserter(gone, gone.end()));
        return gone;
    };
    const Ids sold = without("Check_ShopItem"), combined = without("Check_CombItem"),
              made = without("Check_SpawnItem");
    EXPECT_TRUE(sold.contains("T_Pistol") && sold.contains("P_Spring"));
    EXPECT_TRUE(combined.contains("T_DoublePistol") && made.contains("P_GoldRing"));
    // An item that went with two boxes would be counted twice and make the sum too large; one that
    // belongs to none would make it too small.
    EXPECT_EQ(sold.size() + combined.size() + made.size(), all.size());
    // What the shop sells directly must not also have a formula.
    for (const std::string& id : sold) EXPECT_TRUE(HandbookItem::Find(id)->combFormula.empty()) << id;

    // With every rank off nothing is left, which also shows that each item has one of the five
    // ranks.
    for (int rank = 1; rank <= 5; ++rank) Press(Format("Check_Rank{0}", rank));
    EXPECT_EQ(Shown(), Ids());
}

TEST_F(Handbook, TheClockworkSeedIsListedWithTheSkillThatFindsIt) {
    StartAtFirstShop(*this);
    Open();
    Press("AllTab");
    // Without the skill learnt the seed is locked, which makes the later checks meaningful.
    EXPECT_TRUE(Unit("P_MechanicalSeed").UnitData().IsLocked);
    SaveManager::ActiveProgressInputs()->SetMetaProgressLevels({{"WS_MechanicalSeed", 1}});
    // In the first round the skill is learnt but not carried, in the second it is carried.
    // Learning unlocks the seed among all items; only carrying puts it on the list of this run.
    for (const bool isCarried : {false, true}) {
        if (isCarried)
            WeaponManager::Instance()->DebugEquipWeaponSkill(
                WeaponSkillDataCatalog::GetSkillData("WS_MechanicalSeed"), 1);
        Press("AvailableTab");
        EXPECT_EQ(Book().HasPlacedUnit("P_MechanicalSeed"), isCarried);
        Press("AllTab");
        EXPECT_FALSE(Unit("P_MechanicalSeed").UnitData().IsLocked);
    }
}

TEST_F(Handbook, TheSkillsCountWhatTheFiltersLetThrough) {
    StartAtFirstShop(*this);
    Open();
    Press("AllTab");
    Turn(Tab::Loot);
    const std::size_t all = Shown().size();
    Press("Check_PassiveSkill");
    // Makes sure that the filter took something away; with equal numbers the text below couldn't
    // tell the two counts apart.
    ASSERT_LT(Shown().size(), all);
    EXPECT_TRUE(Book().unlockedText->Object().IsActive());
    // The first number follows the filters while the second stays at the full count, as in Skills:
    // 12/30.
    EXPECT_EQ(Book().unlockedText->Text(), Format("Skills: {0}/{1}", Shown().size(), all));
}

TEST_F(Handbook, ABentShapeAnswersOnItsOwnCellsAlone) {
    StartAtFirstShop(*this);
    Open();
    Press("AllTab");
    // A shape is bent when it has fewer cells than the box around it: three cells in a box of 2 by
    // 2 qualify, a straight bar doesn't.
    CanvasGridUnit& bent = FirstWhere([](const auto& it) {
        return !it.IsLocked && std::ssize(it.Shape) < ShapeSize(it.Shape).x * ShapeSize(it.Shape).y;
    });
    Reveal(bent);
    // Both the box and the tiles are measured in the sheet's own space, so scrolling doesn't
    // matter.
    const Rect box = BoundsIn(Sheet().Transform().MakeRect(), bent.Transform().MakeRect());
    for (const CanvasGridTile* tile : Sheet().Object().GetAllBelow<CanvasGridTile>()) {
        // Just the tiles whose middle lies in the unit's box are of interest, that is its own
        // cells and the gaps beside them.
        if (!box.Contains(BoundsIn(Sheet().Transform().MakeRect(), tile->RT()).Center())) continue;
        // Moves the highlight elsewhere before each click; otherwise it would still be on the bent
        // unit from the click before, and a gap would seem to answer.
        Book().UpdateFocus("T_Pistol", false, false);
        Click(*tile);
        // True on both sides for its own cells and false on both for the gaps, which may be empty
        // or belong to a neighbour.
        EXPECT_EQ(Book().HighlightObj() == &bent, tile->OccupantUnit() == &bent) << tile->Name();
    }
}

TEST_F(Handbook, OnAPhoneEntriesAreCardsAndATapPinsTheTooltip) {
    StartAtFirstShop(*this, {.width = 1560, .height = 720});
    MeetTheBookSpirit();
    // Set before the window opens, so that the first layout seen is the one with cards.
    Sheet().useMobileCompactLayout = true;
    Open();
    Press("AllTab");
    EXPECT_THAT(Shown(), ::testing::IsSupersetOf(CatalogueOf(Tab::Item)));
    // The second entry, because the first has the focus on opening and a tap on it would show no
    // change of highlight.
    CanvasGridUnit& second = *Book().PlacedUnits().at(1);
    Tap(second);
    Run(0.5);
    EXPECT_TRUE(IsTooltipShown());
    EXPECT_EQ(Book().HighlightObj(), &second);
    SavePicture("handbook_cards");
    // A second tap on the same card lets the tooltip go.
    Tap(second);
    EXPECT_FALSE(IsTooltipShown());

    Tap(Reveal(FirstWhere([](const auto& it) { return it.IsLocked; })));
    Step(2);
    EXPECT_EQ(LockTip(), "Locked");
    SavePicture("handbook_cards_locked");

    // Enemies lie on the plain grid again.
    Turn(Tab::Enemy);
    EXPECT_EQ(Shown(), CatalogueOf(Tab::Enemy));
    // Cards give the tiles another size. After the change of tab the tile has to measure one plain
    // cell again.
    EXPECT_EQ(Unit("Archer").OccupiedTiles().front()->RT().Size(), Sheet().GridSize());
    // The lock tip from the card must not outlive the change of tab.
    EXPECT_EQ(LockTip(), "");
}

TEST_F(Handbook, AsAPickListItShowsTheCandidatesAndLeavesThePicksToItsHost) {
    StartAtFirstShop(*this);
    Ids picks;
    bool isCancelled = false;
    // The candidates, the question whether an ID is picked, and the call for a click on one. The
    // picks themselves stay in this test's set.
    HandbookScript::Selection selection{{"T_Pistol", "P_Spring"},
                                        [&](const std::string& id) { return picks.contains(id); },
                                        [&](const std::string& id) { picks.insert(id); }};
    ASSERT_TRUE(Window().BeginSelection(Find("Settlement"), selection, [&] { isCancelled = true; }));
    Settle();
    EXPECT_EQ(Shown(), (Ids{"T_Pistol", "P_Spring"}));
    // Unlike the handbook opened by its key, the pick list doesn't stop the game.
    EXPECT_FALSE(TimeManager::Instance()->IsPaused());
    Click(Unit("P_Spring"));
    EXPECT_EQ(picks, Ids{"P_Spring"});
    PressKey(key::kEscape);
    // Escape is passed to the host through the callback, and the window stays until the host ends
    // the selection.
    EXPECT_TRUE(isCancelled && Window().IsOpen());

    Window().EndSelection();
    // After that the key opens the common handbook again, with more than the two candidates.
    Open();
    EXPECT_GT(Book().PlacedUnits().size(), 2u);
}

TEST_F(Handbook, InAPickListRecipesAreReadWithoutPickingAndThoseOfThePicksComeFirst) {
    StartAtFirstShop(*this);
    Open();
    Press("AllTab");
    // Read from the common handbook first, to offer everything unlocked as a candidate.
    const std::vector<std::string> all = UnlockedOnGrid();
    PressKey(key::kTab);
    Run(1);
    Ids picks;
    int toggles = 0;
    HandbookScript::Selection selection{{all.begin(), all.end()},
                                        [&](const std::string& id) { return picks.contains(id); },
                                        [&](const std::string& id) {
                                            // Counts the calls, and not just the picks, since a
                                            // pick made and undone would leave the set as it was.
                                            ++toggles;
                                            if (picks.erase(id) == 0) picks.insert(id);
                                        }};
    ASSERT_TRUE(Window().BeginSelection(Find("Settlement"), selection, [] {}));
    Settle();
    // The recipe looked for must not come first by itself, or the check after the two picks would
    // prove nothing.
    ASSERT_NE(HandbookCatalog::RecipesWith("P_Weight").at(0).result, "T_HeavyShotgun");
    // With the shotgun picked, the page of the weight has to put the recipe that the two share at
    // the top, where its result is the third slot.
    Click(Reveal(Unit("T_ShotGun")));
    Click(Reveal(Unit("P_Weight")));
    EXPECT_EQ(RecipeSlots().at(2)->ID, "T_HeavyShotgun");
    // Takes three ranks off the grid, so that some links lead to entries that aren't listed.
    for (int rank = 1; rank <= 3; ++rank) Press(Format("Check_Rank{0}", rank));
    EXPECT_EQ(DescribeDeadLinks(SomeOf(UnlockedOnGrid(), 5)), "");
    // Just the two clicks on the grid have toggled; the many clicks in recipes were for reading.
    EXPECT_EQ(toggles, 2);
}

TEST(HandbookWords, EachPlaceholderTakesOneValueInReadingOrder) {
    const float values[] = {2.5f, 0.25f, 0.5f, 3.5f};
    const auto red = [](const char* text) { return Format("<color=#E30000>{0}</color>", text); };
    // Each placeholder uses up the next value: 2.5 as it is, 0.25 and 0.5 as percentages, 3.5
    // rounded to 4. The fifth finds no value left and stays in the text.
    EXPECT_EQ(HandbookTexts::FormatSkillDescription(
                  "<SkillAttributeValue> <SkillAttributeValue:percent> <SkillAttributeValue:percent> "
                  "<SkillAttributeValue:int> <SkillAttributeValue>",
                  values),
              red("2.5") + " " + red("25%") + " " + red("50%") + " " + red("4") + " <SkillAttributeValue>");
    // Numbered placeholders count from zero, so 3 takes the fourth value, and 4 is beyond the end
    // and is kept.
    EXPECT_EQ(HandbookTexts::FormatLocalizedDescription("{3} {4}", values, {}), red("3.5") + " {4}");
}

TEST(HandbookPacking, PiecesNeverOverlapAndGroupsKeepApart) {
    std::vector<HandbookPacker::Piece> pieces;
    // Each of the 21 shapes comes three times. The groups go 2, 1, 0 by turns, so the packer has
    // to sort them itself.
    for (int i = 0; i < 63; ++i)
        pieces.push_back({EnumToShape(static_cast<GridCellsShape>(i % 21)), 2 - i % 3});
    // What was laid out before is remembered, each for its own grid.
    for (const std::int32_t rows : {100, 12, 100, 12}) {
        HandbookPacker packer(pieces, {7, rows}, HandbookPacker::Layout::TagGroups);
        // A second grid repeats each placement, so the packer's answers are checked against
        // occupied cells and not against its own record.
        HandbookGrid grid({7, rows});
        std::set<std::size_t> placed;
        for (std::int32_t group = -1, baseline = 0; const auto at = packer.Next();) {
            const auto& [shape, own] = pieces[at->piece];
            // Groups must come in rising order, whatever the order of the pieces was.
            ASSERT_GE(own, group);
            // When a group begins, the rows used so far become its baseline, and none of its
            // pieces may start above it. The first group starts from row 0.
            if (std::exchange(group, own) != own) baseline = grid.UsedRows();
            EXPECT_GE(at->origin.y, baseline);
            // The piece has to fit into free cells, and insert answers false for one that was
            // already placed.
            ASSERT_TRUE(grid.CanFit(at->origin, shape) && placed.insert(at->piece).second);
            grid.Occupy(at->origin, shape);
        }
        // A hundred rows have room for all 63 pieces and twelve don't, so the two sides must agree
        // in both cases.
        EXPECT_EQ(placed.size() == pieces.size(), rows == 100);
    }
}

TEST(HandbookPacking, FullRowsAndColumnsCountMost) {
    const HandbookShape bar = EnumToShape(GridCellsShape::s3x1);
    EXPECT_EQ(HandbookGrid({4, 10}).EvaluatePlacementScoreEnhanced({}, EnumToShape(GridCellsShape::s1x1)),
              14);
    // The bar fills a row of a grid three wide, which weighs far more than the 14 of a lone cell.
    EXPECT_EQ(HandbookGrid({3, 10}).EvaluatePlacementScoreEnhanced({}, bar), 130);
    // A quarter turn makes x = 0, 1, 2 into y = 2, 1, 0 and keeps the order of the cells.
    EXPECT_EQ(RotateOffsets(bar, 1), (HandbookShape{{0, 2}, {0, 1}, {0, 0}}));
    // Upright, the same bar fills a column of a grid three high, which scores a little less than a
    // full row.
    EXPECT_EQ(HandbookGrid({10, 3}).EvaluatePlacementScoreEnhanced({}, RotateOffsets(bar, -1)), 110);
    // The search scores a piece once it lies there, as its own neighbour.
    HandbookGrid taken({3, 10});
    taken.Occupy({}, bar);
    // On the empty grid the same place gave 130; with its own cells occupied it gains another 48.
    EXPECT_EQ(taken.EvaluatePlacementScoreEnhanced({}, bar), 178);
}

}  // namespace
}  // namespace game
