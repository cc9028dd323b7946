#include "camp/rescue/in_run_event_persistence.h"
#include "catalog/records/enemy_data.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/text/label.h"
#include "run/loop/time_manager.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "ui/handbook/canvas_grid_unit.h"
#include "ui/handbook/enemy_handbook_progress.h"
#include "ui/handbook/hand_book_panel.h"
#include "ui/handbook/handbook_info_page.h"
#include "ui/handbook/handbook_texts.h"

namespace game {
namespace {

using Tab = HandbookTabType;

class Handbook : public PlayFixture {
protected:
    HandbookScript& Book() { return Find<HandbookScript>(); }
    HandBookPanel& Window() { return Find<HandBookPanel>(); }
    const std::string& ShownName() { return Find<HandbookInfoPage>().nameText->Text(); }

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
    static void MeetTheBookSpirit() {
        auto state = InRunEventPersistence::LoadPermanentState();
        RescuedNpcRecord& spirit = state.RescuedNpcs.emplace_back();
        spirit.NpcId = "BookSpirit";
        spirit.CampIntroductionCompleted = true;
        ASSERT_TRUE(InRunEventPersistence::SavePermanentState(state, true));
    }
    CanvasGridUnit& Unit(std::string_view id) {
        for (const Ref<CanvasGridUnit>& unit : Book().PlacedUnits())
            if (unit->UnitData().ID == id) return *unit;
        ThrowInvalidOperation(Format("'{0}' is not on the grid.", id));
    }
};

TEST_F(Handbook, ItsKeyOpensAndClosesIt) {
    StartAtFirstShop(*this);
    Open();
    EXPECT_TRUE(TimeManager::Instance()->IsPaused());
    EXPECT_EQ(TryFind("EnemyTab"), nullptr);
    MoveTo(*Book().PlacedUnits()[3]);
    Run(0.5);
    SavePicture("handbook_items");
    PressKey(key::kTab);
    Run(0.5);
    EXPECT_FALSE(Window().IsOpen());
    EXPECT_FALSE(TimeManager::Instance()->IsPaused());
}

TEST_F(Handbook, EveryEntryFindsRoomAndHasItsWords) {
    for (const char* language : {"en", "zh-Hans"}) {
        StartAtFirstShop(*this, {.language = language});
        MeetTheBookSpirit();
        Open();
        Press("AllTab");
        for (const Tab tab : {Tab::Item, Tab::Loot, Tab::Enemy, Tab::EnemyTag, Tab::Obstacle}) {
            SCOPED_TRACE(static_cast<int>(tab));
            Book().ChangeTab(tab);
            Settle();
            EXPECT_EQ(std::ssize(Book().PlacedUnits()), HandbookCatalog().List(tab, {}).total);
            for (const Ref<CanvasGridUnit>& unit : Book().PlacedUnits()) {
                const HandbookTexts texts = HandbookTexts::Of(unit->UnitData());
                EXPECT_FALSE(texts.name.empty() || texts.name.ends_with("_Name")) << unit->UnitData().ID;
                EXPECT_EQ(texts.description.find_first_of("{_"), std::string::npos) << texts.description;
            }
            SavePicture(Format("handbook_{0}_{1}", language, static_cast<int>(tab)));
        }
    }
}

TEST_F(Handbook, FastChangesOfTabLeaveOnlyTheLast) {
    StartAtFirstShop(*this);
    MeetTheBookSpirit();
    Open();
    Book().refreshUnitsPerFrame = 2;
    for (const Tab tab : {Tab::Loot, Tab::Item, Tab::Enemy}) {
        Book().ChangeTab(tab);
        EXPECT_LE(Book().PlacedUnits().size(), 2u);
        Step();
    }
    Settle();
    EXPECT_EQ(Book().Object().GetAllBelow<CanvasGridUnit>().size(),
              HandbookCatalog().List(Tab::Enemy, {}).entries.size());
}

TEST_F(Handbook, AnEnemyIsUnknownUntilItsTenthKill) {
    StartAtFirstShop(*this);
    MeetTheBookSpirit();
    Open();
    EXPECT_NE(TryFind("EnemyTab/UnlockNotice"), nullptr);
    Press("EnemyTab");
    EXPECT_EQ(TryFind("EnemyTab/UnlockNotice"), nullptr);
    const auto& enemy = dynamic_cast<EnemyDataSO&>(*Unit("Archer").UnitData().DataSO);
    for (int kill = 0; kill < 3; ++kill) EnemyHandbookProgress::RecordKill(&enemy);
    Click(Unit("Archer"));
    EXPECT_EQ(Find("LockTip/Text").Get<Label>().Text(), "Locked (3 of 10 kills)");
    EXPECT_EQ(ShownName(), "");

    for (int kill = 3; kill < 10; ++kill) EnemyHandbookProgress::RecordKill(&enemy);
    Book().InvalidateCache();
    Settle();
    EXPECT_EQ(Book().HighlightObj(), &Unit("Archer"));
    MoveTo(Unit("Knight"));
    Step();
    SavePicture("handbook_enemy");
}

TEST_F(Handbook, FiltersNarrowTheGridAndARecipeLeadsToItsResult) {
    StartAtFirstShop(*this);
    Open();
    Press("AllTab");
    Press("Tag_Normal");
    for (const Ref<CanvasGridUnit>& unit : Book().PlacedUnits())
        EXPECT_EQ(unit->UnitData().Tags, std::vector{EItemTag::Normal});

    Press("Tag_Normal");
    Book().UpdateFocus("T_Pistol", true);
    Run(0.5);
    SavePicture("handbook_recipes");
    const auto* result = Book().Object().GetAllBelow<CanvasCombUnitMouseHandler>().at(2);
    const std::string id = result->UnitData().ID;
    Click(*result);
    EXPECT_EQ(Book().HighlightObj(), &Unit(id));

    Press("Check_Rank1");
    EXPECT_FALSE(Book().HasPlacedUnit("T_Pistol"));
}

TEST_F(Handbook, AsAPickListItShowsTheCandidatesAndLeavesThePicksToItsHost) {
    StartAtFirstShop(*this);
    std::set<std::string> picks;
    bool isCancelled = false;
    HandbookScript::Selection selection{{"T_Pistol", "P_Spring"},
                                        [&](const std::string& id) { return picks.contains(id); },
                                        [&](const std::string& id) { picks.insert(id); }};
    ASSERT_TRUE(Window().BeginSelection(Find("Settlement"), selection, [&] { isCancelled = true; }));
    Settle();
    EXPECT_EQ(Book().PlacedUnits().size(), 2u);
    EXPECT_FALSE(TimeManager::Instance()->IsPaused());
    Click(Unit("P_Spring"));
    EXPECT_EQ(picks, std::set<std::string>{"P_Spring"});
    PressKey(key::kEscape);
    EXPECT_TRUE(isCancelled && Window().IsOpen());

    Window().EndSelection();
    Open();
    EXPECT_GT(Book().PlacedUnits().size(), 2u);
}

TEST(HandbookPacking, PiecesNeverOverlapAndGroupsKeepApart) {
    std::vector<HandbookPacker::Piece> pieces;
    for (int i = 0; i < 63; ++i)
        pieces.push_back({EnumToShape(static_cast<GridCellsShape>(i % 21)), 2 - i % 3});
    HandbookPacker packer(pieces, 7, HandbookPacker::Layout::TagGroups);
    HandbookGrid grid(7);
    std::set<std::size_t> placed;
    for (std::int32_t group = -1, baseline = 0; const auto at = packer.Next();) {
        const auto& [shape, own] = pieces[at->piece];
        ASSERT_GE(own, group);
        if (std::exchange(group, own) != own) baseline = grid.UsedRows();
        EXPECT_GE(at->origin.y, baseline);
        ASSERT_TRUE(grid.CanFit(at->origin, shape) && placed.insert(at->piece).second);
        grid.Occupy(at->origin, shape);
    }
    EXPECT_EQ(placed.size(), pieces.size());
}

TEST(HandbookPacking, AFullRowCountsMost) {
    EXPECT_EQ(HandbookGrid(4).EvaluatePlacementScore({}, EnumToShape(GridCellsShape::s1x1)), 14);
    EXPECT_EQ(HandbookGrid(3).EvaluatePlacementScore({}, EnumToShape(GridCellsShape::s3x1)), 130);
}

}  // namespace
}  // namespace game
