#include "catalog/black_board/game_black_board.h"
#include "core/helpers/game_utils.h"
#include "economy/coin_manager.h"
#include "economy/combination_manager.h"
#include "economy/shop_controller.h"
#include "economy/shop_item.h"
#include "economy/shop_sell_slot.h"
#include "economy/shop_slot.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_grid_unit.h"
#include "economy/storage_box_item.h"
#include "economy/storage_box_slot.h"
#include "engine/base/test_mode.h"
#include "engine/input/input.h"
#include "engine/render/camera.h"
#include "engine/render/material.h"
#include "engine/render/sprite_renderer.h"
#include "field/entities/obstacle_base.h"
#include "field/entities/tower_base.h"
#include "field/entities/unit_templates.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit_enhance_mark_controller.h"
#include "field/grid/grid_unit_manager.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "field/grid/input/input_helper.h"
#include "field/grid/input/key_board_manager.h"
#include "field/grid/input/mouse_input_manager.h"
#include "field/obstacles/obstacle_spawner.h"
#include "field/obstacles/unlock_chunk_manager.h"
#include "mechanics/links/gameplay_coating_service.h"
#include "meta/enemy_handbook_progress.h"
#include "run/loop/level_manager.h"
#include "run/loop/transition_manager.h"
#include "testing/finger_fixture.h"
#include "testing/onlooker.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_shop.h"
#include "ui/hud/item_status_bar_layout_calculator.h"

#include <algorithm>
#include <array>
#include <random>
#include <set>

namespace game {
namespace {

class Dragging : public PlayFixture {
protected:
    static GridUnitPlaceHolder& Hand() { return *GridUnitPlaceHolder::Instance(); }
    static Aim Handle(const GridUnit& unit) { return Aim::InWorld(unit.CellsGroup()->GetValidWorldPos()); }
    static Aim SellSlot() { return *ShopController::Instance()->SellSlot(); }
    static Aim Tray() { return *StorageBoxController::Instance()->Slot(); }
    // Units ignore the pointer for a moment after every drop.
    void Settle() { Run(0.4); }
    static std::vector<StorageBoxItem*> Stored() { return StorageBoxController::Instance()->Items(); }
    // The records must outlive their units.
    void TearDown() override { Quit(); }

    // Brings the middle of the held unit there, wherever it was grabbed.
    void Carry(Vector2 center) {
        const Vector2 pointer =
            World().Module<Cameras>().Main()->ScreenToWorld(InputHelper::InputPosition()).XY();
        MoveTo(Aim::InWorld(center + pointer - Hand().modifiedMousePos()));
    }
    void SellHeld() {
        KeyBoardManager::Instance()->SetKeyBinding(EKeyBoardType::Sell, EKeySlot::Primary, 'x', false);
        PressKey('x');
        Step();
    }
    // Adds a plain wall of this shape to the catalogue, and gives its id.
    std::string AddWallOf(GridCellsShape shape) {
        TowerDataSO& record = *records_.emplace_back(std::make_unique<TowerDataSO>());
        record.ID = "T_Wall_" + EnumName(shape);
        record.Shape = shape;
        record.IsWall = 1;
        record.Sprite = GameBlackBoard::Instance()->GetTowerData("T_Pistol")->Sprite;
        GameBlackBoard::TowersSO.InsertOrAssign(record.ID, &record);
        UnitTemplates::CompleteRecords();
        // The status bar has no layout for U and S shapes.
        record.TowerTemplate->FindPath("ItemStatusBar")->SetActive(false);
        return record.ID;
    }

private:
    std::vector<std::unique_ptr<TowerDataSO>> records_;
};

TEST_F(Dragging, EveryShapeInEveryTurnLandsOrReturnsByWhatLiesUnderIt) {
    StartOnOpenBoard(*this);
    for (int number = 0; number <= static_cast<int>(GridCellsShape::s3x2_111111); ++number) {
        const auto shape = static_cast<GridCellsShape>(number);
        const std::string id = AddWallOf(shape);
        for (int turns = 0; turns < 4; ++turns) {
            SCOPED_TRACE(Format("{0}, {1} turns", EnumName(shape), turns));
            GridUnit& unit = PutUnit(*this, id, {0, 4});
            // The cells as the test turns them, row by row from the bottom.
            IntMatrix matrix = GridCellsGroup::MatrixOf(shape);
            for (int turn = 0; turn < turns; ++turn) matrix = GameUtils::Rotate90Clockwise(matrix);
            const Vector2Int size{matrix.Rows(), matrix.Columns()};
            const auto cellsAt = [&](Vector2Int corner) {
                std::vector<Vector2Int> cells;
                for (int y = 0; y < size.y; ++y)
                    for (int x = 0; x < size.x; ++x)
                        if (matrix.At(x, y) == 1) cells.push_back(corner + Vector2Int{x, y});
                return cells;
            };
            // A little beside the middle of the cells, as a hand would.
            const auto dropAt = [&](Vector2Int corner) {
                BeginDrag(Handle(unit));
                for (int turn = unit.GetRotationTimes(); turn < turns; ++turn) PressKey('r');
                Carry(Board().CaptureCoordinateSpace().CellCenter(corner) +
                      (size - Vector2Int{1, 1}).ToFloat() / 2 + Vector2{0.3f, -0.3f});
                Drop();
            };

            const Vector2Int middle{8, 2};
            const std::vector<Vector2Int> home = CellsHeldBy(unit);
            const Vector2Int locked = cellsAt(middle).back();
            Find<UnlockChunkManager>().CreateChunk(Board().GridPosToWorldPos(locked));
            Step();
            for (const Vector2Int refused : {middle, Vector2Int{-1, 1}, Vector2Int{8, 9 - size.y}}) {
                dropAt(refused);
                ASSERT_EQ(CellsHeldBy(unit), home);
                ASSERT_EQ(unit.GetRotationTimes(), 0);
            }
            Find<UnlockChunkManager>().OpenAllChunks();
            Step(2);

            for (const Vector2Int free : {Vector2Int{0, 0}, Board().mapSize - size}) {
                dropAt(free);
                ASSERT_EQ(CellsHeldBy(unit), cellsAt(free));
                ASSERT_EQ(unit.GetRotationTimes(), turns);
            }

            PutUnit(*this, "P_Spring", cellsAt(middle).front());
            dropAt(middle);
            ASSERT_EQ(CellsHeldBy(unit), cellsAt(middle));
            ASSERT_EQ(GridUnitManager::GetUnitID(Hand().SelectedUnit()), "P_Spring");
            SellHeld();
            ASSERT_EQ(DescribeBoardFaults(), "");
            unit.Get<TowerBase>().Dead();
            Settle();
        }
    }
}

TEST_F(Dragging, EveryUnitHasAShapeOnWhichItsStatusBarFindsRoom) {
    Start();
    const auto check = [](const auto& records) {
        for (const auto& [id, record] : records) {
            IntMatrix cells = GridCellsGroup::MatrixOf(record->Shape);
            for (int turn = 0; turn < 4; ++turn, cells = GameUtils::Rotate90Clockwise(cells))
                EXPECT_TRUE(ItemStatusBarLayoutCalculator::TryCalculate(cells)) << id;
        }
    };
    check(GameBlackBoard::TowersSO);
    check(GameBlackBoard::GenesSO);
    check(GameBlackBoard::ObstaclesSO);
}

TEST_F(Dragging, EachOutcomeIsAnnouncedOnceAndDoesItsWork) {
    StartOnOpenBoard(*this);
    CoinManager::Instance()->SetCoin(50);
    std::string heard;
    const Subscription listener =
        GridUnitPlaceHolder::OnPlaceGridUnit.Subscribe([&](const PlaceContext& drop) {
            constexpr const char* kResults[] = {"Placement", "Store", "Sell", "Combine", "Coating"};
            heard += Format("{0}{1} {2};", drop.isSuccess ? "" : "no ",
                            kResults[static_cast<int>(drop.result)], drop.rotateTimes);
        });
    const auto drop = [&](const Aim& from, const Aim& to, int turns = 0) {
        heard.clear();
        BeginDrag(from);
        for (; turns > 0; --turns) PressKey(key::kMouse1);
        DragTo(to);
        Drop();
        Run(1.5);
        EXPECT_EQ(DescribeBoardFaults(), "");
        return heard;
    };
    const auto idOn = [](Vector2Int cell) { return GridUnitManager::GetUnitID(UnitOnCell(cell)); };
    const auto put = [&](const std::string& id) { return Handle(PutUnit(*this, id, {1, 1})); };

    EXPECT_EQ(drop(put("T_Pistol"), AimAtCell({8, 6}), 1), "Placement 1;");
    EXPECT_EQ(drop(AimAtCell({8, 6}), DragonUnit(), 3), "no Placement 3;");
    EXPECT_EQ(idOn({8, 6}), "T_Pistol");

    EXPECT_EQ(drop(put("P_AlloyCoating"), AimAtCell({8, 6})), "Coating 0;");
    const auto& coated = UnitOnCell({8, 6})->Get<TowerBase>();
    EXPECT_EQ(coated.Coatings()->GetExistingCoatingID(&coated.Object()), "P_AlloyCoating");
    EXPECT_EQ(idOn({1, 1}), "");
    EXPECT_EQ(drop(put("P_AlloyCoating"), AimAtCell({8, 6})), "no Placement 0;");
    // It would do nothing there.
    PutUnit(*this, "P_Scope", {9, 6});
    EXPECT_EQ(drop(AimAtCell({1, 1}), AimAtCell({9, 6})), "no Placement 0;");

    const std::int32_t coins = CoinManager::Instance()->Coin();
    const auto worth = static_cast<std::int32_t>(UnitOnCell({1, 1})->Get<ISalable>().Reward());
    EXPECT_EQ(drop(AimAtCell({1, 1}), SellSlot(), 1), "Sell 0;");
    Run(1);
    EXPECT_EQ(CoinManager::Instance()->Coin(), coins + worth);

    // The drop that combines is announced, and then its product.
    PutUnit(*this, "T_Pistol", {9, 2});
    EXPECT_EQ(drop(put("T_Pistol"), AimAtCell({9, 2})), "Placement 0;Placement 0;");
    EXPECT_EQ(idOn({9, 2}), "T_DoublePistol");

    EXPECT_EQ(drop(put("T_Pistol"), Tray(), 1), "Store 0;");
    ASSERT_EQ(Stored().size(), 1u);
    Run(1);
    EXPECT_EQ(drop(put("T_Pistol"), *Stored().front()), "");
    ASSERT_EQ(Stored().size(), 1u);
    EXPECT_EQ(Stored().front()->ID(), "T_DoublePistol");
    EXPECT_EQ(idOn({1, 1}), "");
    if (Hand().IsHoldingUnit()) SellHeld();

    const Ref<ObstacleBase> stone = PutObstacle(*this, "O_Stone", {2, 5});
    StockShop(*this, {std::string(GameBlackBoard::OBSTACLE_CLEANER_ID)});
    EXPECT_EQ(drop(*ShopSlotAt(0).ShopItem(), AimAtCell({2, 2})), "no Placement 0;");
    const ObstacleDataSO* const record = stone->Data();
    EXPECT_EQ(drop(*ShopSlotAt(0).ShopItem(), AimAtCell({2, 5})), "Placement 0;");
    EXPECT_FALSE(stone);
    EXPECT_EQ(EnemyHandbookProgress::GetObstacleDestroyCount(record), 1);
}

TEST_F(Dragging, OfTheUnitsUnderADropTheLargestIsTakenUpAndTheOthersMakeRoom) {
    StartOnOpenBoard(*this);
    GridUnit& bar = PutUnit(*this, AddWallOf(GridCellsShape::s4x1), {0, 6});
    PutUnit(*this, "T_ShotGun", {0, 0});
    const GridUnit& shifted = PutUnit(*this, "P_Spring", {2, 0});
    PutUnit(*this, "P_TransparentCrystal", {3, 0});
    for (const Vector2Int cell : {Vector2Int{3, 1}, Vector2Int{4, 0}}) PutObstacle(*this, "O_Stone", cell);
    Drag(Handle(bar), AimAtCell({0, 0}));

    EXPECT_EQ(UnitOnCell({0, 0}), &bar);
    EXPECT_EQ(UnitOnCell({2, 1}), &shifted);
    EXPECT_EQ(GridUnitManager::GetUnitID(Hand().SelectedUnit()), "T_ShotGun");
    SellHeld();
    ASSERT_EQ(Stored().size(), 1u);
    EXPECT_EQ(Stored().front()->ID(), "P_TransparentCrystal");
    EXPECT_EQ(DescribeBoardFaults(), "");
}

// Also counts what else a drag shows on the board.
class DragOnlooker final : public Onlooker {
public:
    using Onlooker::Onlooker;
    int ranges = 0, dashes = 0;

    void BeginPicture(int width, int height, float time, const PostProfile* profile) override {
        Onlooker::BeginPicture(width, height, time, profile);
        places.clear();
        ranges = dashes = 0;
    }
    void Draw(const DrawView& view, const DrawSink& sink) override {
        Onlooker::Draw(view, sink);
        for (const DrawSink::Batch& batch : sink.Batches()) {
            ranges += batch.mesh != nullptr;
            dashes += batch.state.material && batch.state.material->ShaderName() == "Custom/MarchingAnts";
        }
    }
    // Cards show the same picture, far away.
    std::vector<Vector2> Near(Vector2 pixel) const {
        std::vector<Vector2> near = places;
        std::erase_if(near, [&](Vector2 at) { return Distance(at, pixel) > 120; });
        return near;
    }
};

// On its way to the board it goes through the tray and the hand, which is none of the player's business.
TEST_F(Dragging, TheProductOfACombinationIsThereFromTheDropOnWithItsRange) {
    const std::pair<const char*, const char*> pairs[] = {
        {"T_BasicMine", "T_BasicMine"},
        {"T_Pistol", "T_Pistol"},
        {"T_AK47", "T_Pistol"},
        {"T_BloodPistol", "T_DoublePistol"},
        {"T_GrenadeLauncher", "T_GrenadeLauncher"},
        {"T_BurstRifle", "T_DoublePistol"},
    };
    for (const auto& [carriedId, partnerId] : pairs)
        for (const bool isHemmedIn : {false, true}) {
            SCOPED_TRACE(std::string(carriedId) + " on " + partnerId + (isHemmedIn ? " among charms" : ""));
            StartOnOpenBoard(*this);
            PutUnit(*this, partnerId, {2, 4});
            for (int cell = 0; cell < 28 && isHemmedIn; ++cell)
                if (const Vector2Int at{cell % 7, 3 + cell / 7}; !UnitOnCell(at))
                    PutUnit(*this, "P_Spring", at);
            BeginDrag(Handle(PutUnit(*this, carriedId, {9, 1})));
            DragTo(AimAtCell({2, 4}));
            Run(0.3);
            const std::string* product = nullptr;
            for (const CombinableData& recipe : CombinationManager::Instance()->CombinableDatas())
                if (std::ranges::is_permutation(recipe.sourceIDs,
                                                std::array<std::string, 2>{carriedId, partnerId}))
                    product = &recipe.targetID;
            ASSERT_TRUE(product);
            DragOnlooker eye(World(), GameBlackBoard::Instance()->GetTowerData(*product)->Sprite);
            const Vector2 drop = AimAtCell({2, 4}).Pixel(World());
            ReleaseKey(key::kMouse0);
            std::optional<Vector2> before;
            std::set<int> ranges;
            int dashChanges = 0, dashes = 0, cardChanges = 0;
            bool hasCard = false;
            const Subscription drawing = World().Module<DrawSystem>().beforePicture.Subscribe([&] {
                const bool showsCard = TryFind("Panel_Tooltip_Tower/Panel") != nullptr;
                cardChanges += showsCard != std::exchange(hasCard, showsCard);
            });
            for (int frame = 0; frame < 12; ++frame, Step()) {
                SCOPED_TRACE("frame " + std::to_string(frame));
                const std::vector<Vector2> seen = eye.Near(drop);
                ASSERT_EQ(seen.size(), 1u);
                // No farther than a hand that has just taken it lifts it.
                EXPECT_LT(Distance(seen[0], before.value_or(seen[0])), 40);
                before = seen[0];
                ranges.insert(eye.ranges);
                dashChanges += eye.dashes != std::exchange(dashes, eye.dashes);
            }
            EXPECT_EQ(ranges.size(), 1u);
            EXPECT_EQ(dashChanges, Hand().IsHoldingUnit());
            EXPECT_EQ(cardChanges, !Hand().IsHoldingUnit());
        }
}

// Or it would miss the fight in the tray.
TEST_F(Dragging, NoFightBeginsWhileADropPushesAUnitIntoTheHand) {
    for (int frame = 0; frame < 4; ++frame) {
        SCOPED_TRACE(frame);
        StartOnOpenBoard(*this);
        KeyBoardManager::Instance()->SetKeyBinding(EKeyBoardType::Start, EKeySlot::Primary, 'x', true);
        PutUnit(*this, "T_ShotGun", {5, 1});
        BeginDrag(Handle(PutUnit(*this, "T_GrenadeLauncher", {1, 1})));
        DragTo(AimAtCell({6, 1}));
        Run(0.3);
        // In the very frame of the drop, or in one of the next.
        if (frame == 0) Input::Shared().Push(KeyInput{'x', true});
        ReleaseKey(key::kMouse0);
        if (frame > 0) {
            Step(frame - 1);
            HoldKey('x');
        }
        ReleaseKey('x');
        Run(1);
        EXPECT_EQ(LevelManager::CurrentState(), LevelState::Shop);
        EXPECT_EQ(GridUnitManager::GetUnitID(Hand().SelectedUnit()), "T_ShotGun");
    }
}

TEST_F(Dragging, AUnitThatIsPushedIntoTheHandIsSeenNowhereElse) {
    StartOnOpenBoard(*this);
    PutUnit(*this, "T_ShotGun", {5, 1});
    BeginDrag(Handle(PutUnit(*this, "T_GrenadeLauncher", {1, 1})));
    DragTo(AimAtCell({6, 1}));
    Run(0.3);
    DragOnlooker eye(World(), GameBlackBoard::Instance()->GetTowerData("T_ShotGun")->Sprite);
    const Vector2 drop = AimAtCell({6, 1}).Pixel(World());
    ReleaseKey(key::kMouse0);
    int seen = 0;
    for (int frame = 0; frame < 12; ++frame) {
        const bool wasInHand = Hand().IsHoldingUnit();
        if (frame > 0) Step();
        EXPECT_EQ(eye.Near(drop).size(), frame > 0 && wasInHand) << "frame " << frame;
        seen += wasInHand;
    }
    EXPECT_GT(seen, 8);
}

TEST_F(Dragging, APressThatAWindowSwallowedPicksNothingLater) {
    StartOnOpenBoard(*this);
    PutUnit(*this, "T_Pistol", {1, 1});
    MoveTo(AimAtCell({1, 1}));
    HoldKey(key::kMouse0);
    GameplayInputGate::LockAll(this);
    ReleaseKey(key::kMouse0);
    GameplayInputGate::UnlockAll(this);
    MoveTo(Aim::InWorld(Board().GridPosToWorldPos({1, 1}) + Vector2{0.3f, 0}));
    Step(2);
    EXPECT_FALSE(Hand().IsHoldingUnit());
}

TEST_F(Dragging, TheSellKeyWorksDuringADragAndTheStartKeyDoesNot) {
    StartOnOpenBoard(*this);
    KeyBoardManager::Instance()->SetKeyBinding(EKeyBoardType::Start, EKeySlot::Primary, 'f', false);
    KeyBoardManager::Instance()->SetKeyBinding(EKeyBoardType::Sell, EKeySlot::Primary, 'x', false);
    const Ref<GridUnit> unit = PutUnit(*this, "T_Pistol", {1, 1});
    BeginDrag(*unit);
    PressKey('f');
    Run(1.5);
    EXPECT_EQ(LevelManager::CurrentState(), LevelState::Shop);
    PressKey('x');
    Drop();
    EXPECT_FALSE(unit);
    PressKey('f');
    EXPECT_TRUE(RunUntil([] { return LevelManager::CurrentState() == LevelState::Combat; }));
}

TEST_F(Dragging, TheCopyFloatsAboveTheFingerAndASecondFingerTurnsIt) {
    StartOnOpenBoard(*this);
    GridUnit& unit = PutUnit(*this, "T_ShotGun", {1, 1});
    const auto touch = [&](std::int64_t finger, TouchInput::Kind kind, const Aim& aim) {
        Input::Shared().Push(TouchInput{finger, kind, aim.Pixel(World())});
        Step(2);
    };
    Tap(Handle(unit));
    EXPECT_FALSE(Hand().IsHoldingUnit());

    const Vector2 finger = Board().GridPosToWorldPos({9, 3});
    touch(1, TouchInput::Kind::Begin, unit);
    touch(1, TouchInput::Kind::Move, Aim::InWorld(finger));
    Settle();
    EXPECT_GT(Hand().modifiedMousePos().y, finger.y + 0.3f);
    touch(2, TouchInput::Kind::Begin, AimAtCell({2, 6}));
    touch(2, TouchInput::Kind::End, AimAtCell({2, 6}));
    // The button for it turns once a tap, though that is a second finger too.
    for (int tap = 0; tap < 2; ++tap) {
        touch(2, TouchInput::Kind::Begin, Find("Canvas/Turn"));
        touch(2, TouchInput::Kind::End, Find("Canvas/Turn"));
    }
    std::vector<Vector2Int> shown;
    ASSERT_TRUE(Hand().TryGetCurrentPreviewFootprintGridPositions(shown));
    touch(1, TouchInput::Kind::End, Aim::InWorld(finger));
    EXPECT_EQ(unit.GetRotationTimes(), 3);
    EXPECT_EQ(CellsHeldBy(unit), shown);
}

TEST_F(Dragging, AButtonHidesTheUnitUnderIt) {
    StartOnOpenBoard(*this);
    GridUnit& unit = PutUnit(*this, "T_Pistol", {1, 1});
    const Aim button = Find("SpeedButton");
    unit.SetPosition(World().Module<Cameras>().Main()->ScreenToWorld(button.Pixel(World())).XY());
    Settle();
    Click(button);
    Step(2);
    EXPECT_FALSE(Hand().IsHoldingUnit());
    Find("Hud/Buttons").SetActive(false);
    Click(unit);
    EXPECT_TRUE(Hand().IsHoldingUnit());
}

TEST_F(Dragging, AGeneLightsOneMarkOnEachNeighbourThatGains) {
    StartOnOpenBoard(*this);
    PutUnit(*this, "T_ShotGun", {8, 3});
    PutUnit(*this, "T_SapphireWall", {9, 2});
    PutObstacle(*this, "O_Stone", {7, 2});
    BeginDrag(PutUnit(*this, "P_Spring", {1, 1}));
    DragTo(AimAtCell({8, 2}));
    Settle();
    SavePicture("drag_marks");

    const auto& marks = *Hand().enhanceMarkController;
    const auto spriteAt = [&](const char* name) {
        const SceneObject* mark = TryFind(name);
        return mark && mark->Get<SpriteRenderer>().IsEnabled() ? &*mark->Get<SpriteRenderer>().Sprite()
                                                               : nullptr;
    };
    EXPECT_EQ(spriteAt("EnhanceMark_8_3"), marks.propEnhanceSprite.Get());
    EXPECT_EQ(spriteAt("EnhanceMark_9_2"), marks.propEnhanceEmptySprite.Get());
    EXPECT_EQ(spriteAt("EnhanceMark_8_1"), marks.propEnhanceEmptySprite.Get());
    EXPECT_EQ(spriteAt("EnhanceMark_7_2"), nullptr);
    EXPECT_NE(TryFind("MarchingAntsLine"), nullptr);
    Drop();
    EXPECT_EQ(TryFind("MarchingAntsLine"), nullptr);
}

// What the player sees of a unit: its picture, and the coating on it.
TEST_F(Dragging, TheHandHoldsWhatStoodOnTheBoardWhichIsDimUntilTheDrop) {
    const auto look = [](const SpriteRenderer& picture) {
        std::string seen = picture.Sprite()->AssetName();
        for (const auto* layer : picture.Object().GetAllBelow<SpriteRenderer>())
            if (layer != &picture) seen += " in " + layer->SharedMaterial()->Name();
        return seen;
    };
    StartOnOpenBoard(*this);
    for (const std::string id : {"T_Pistol", "T_StdSentry", "T_SapphireWall"}) {
        SCOPED_TRACE(id);
        GridUnit& unit = PutUnit(*this, id, {2, 4});
        auto& tower = unit.Get<TowerBase>();
        tower.Coatings()->ApplyCoating(&unit, "P_GildedCoating", false);
        Settle();
        const SpriteRenderer& stands = *tower.BodyVisualRenderer();
        const std::string before = look(stands);
        BeginDrag(Handle(unit));
        DragTo(Tray());
        EXPECT_EQ(look(Hand().dragBodyRenderer->Object().Get<SpriteRenderer>()), before);
        EXPECT_LT(stands.Color().r, 1);
        Drop();
        Settle();
        BeginDrag(*Stored().back());
        DragTo(AimAtCell({2, 4}));
        EXPECT_EQ(look(Hand().dragBodyRenderer->Object().Get<SpriteRenderer>()), before);
        Drop();
        Settle();
        EXPECT_EQ(UnitOnCell({2, 4})->Get<TowerBase>().BodyVisualRenderer()->Color(), Color::White());
        UnitOnCell({2, 4})->Get<TowerBase>().Dead();
        Step(2);
    }
}

TEST_F(Dragging, ARefusedDropLeavesTheUnitAsItStood) {
    StartAtFirstShop(*this);
    Find<ObstacleSpawner>().ClearAllSpawnedObstacles();
    Step();
    PutObstacle(*this, "O_Stone", {8, 3});
    GridUnit& unit = PutUnit(*this, "T_Pistol", {3, 3});
    const auto before = CellsHeldBy(unit);
    const Vector2Int stone{8, 3}, locked{0, 0}, beyond{5, 8};
    for (const Vector2Int target : {stone, locked, beyond, CellsHeldBy(DragonUnit()).front()}) {
        Settle();
        BeginDrag(Handle(unit));
        DragTo(AimAtCell(target));
        PressKey('r');
        ASSERT_TRUE(Hand().IsHoldingUnit());
        if (target == stone) {
            Settle();
            SavePicture("drag_refused");
        }
        Drop();
        EXPECT_EQ(CellsHeldBy(unit), before);
        EXPECT_EQ(unit.GetRotationTimes(), 0);
        EXPECT_EQ(DescribeBoardFaults(), "");
    }
}

TEST_F(Dragging, AClickPicksAndTheNextOneSetsDown) {
    StartOnOpenBoard(*this);
    GridUnit& unit = PutUnit(*this, "P_Spring", {1, 1});
    Settle();
    Click(Handle(unit));
    MoveTo(AimAtCell({9, 5}));
    Settle();
    ASSERT_EQ(Hand().SelectedUnit(), &unit);
    Click(AimAtCell({9, 5}));
    Step(2);
    EXPECT_FALSE(Hand().IsHoldingUnit());
    EXPECT_EQ(UnitOnCell({9, 5}), &unit);

    StorageBoxController::Instance()->StoreNew("T_Pistol");
    Run(1);
    Click(*Stored().front());
    ASSERT_EQ(Hand().SelectedUnit(), Stored().front()->GridUnit());
    Click(AimAtCell({8, 2}));
    EXPECT_EQ(GridUnitManager::GetUnitID(UnitOnCell({8, 2})), "T_Pistol");
    EXPECT_EQ(Stored().size(), 0u);
}

// The board, the tray and the counter lie under the windows.
TEST_F(Dragging, AClickInAWindowDropsNothingThatIsInTheHand) {
    StartOnOpenBoard(*this);
    const Ref<GridUnit> unit = PutUnit(*this, "T_Pistol", {1, 1});
    Click(*unit);
    ASSERT_EQ(Hand().SelectedUnit(), unit.Get());
    for (const int key : {static_cast<int>(key::kTab), static_cast<int>(key::kEscape)}) {
        SCOPED_TRACE(key);
        PressKey(key);
        Run(0.6);
        ASSERT_TRUE(GameplayInputGate::IsLocked());
        Click(SellSlot());
        Click(AimAtCell({8, 6}));
        PressKey(key);
        Run(0.6);
        ASSERT_FALSE(GameplayInputGate::IsLocked());
        ASSERT_TRUE(unit && Hand().SelectedUnit() == unit.Get());
    }
    Click(AimAtCell({8, 6}));
    EXPECT_EQ(UnitOnCell({8, 6}), unit.Get());
    EXPECT_EQ(DescribeBoardFaults(), "");
}

TEST_F(Dragging, WhatADropHasPutIntoTheHandStaysThereWhileAWindowIsOpenedAndClicked) {
    StartOnOpenBoard(*this);
    PutUnit(*this, "T_ShotGun", {5, 1});
    Drag(Handle(PutUnit(*this, "T_GrenadeLauncher", {1, 1})), AimAtCell({6, 1}));
    Run(0.5);
    const Ref<GridUnit> pushedOut = Hand().SelectedUnit();
    ASSERT_TRUE(pushedOut);
    const std::function<void()> openers[] = {[this] { PressKey(key::kTab); },
                                             [this] { Click(Find("SettingsButton")); }};
    for (const auto& open : openers) {
        open();
        Run(0.6);
        ASSERT_TRUE(GameplayInputGate::IsLocked());
        Click(AimAtCell({8, 6}));
        PressKey(key::kEscape);
        Run(0.6);
        ASSERT_FALSE(GameplayInputGate::IsLocked());
        ASSERT_TRUE(pushedOut && Hand().SelectedUnit() == pushedOut.Get());
    }
}

TEST_F(Dragging, ADoubleClickPutsDownWhatADropHasPutIntoTheHand) {
    for (const double pause : {0.1, 0.25})
        for (std::size_t place = 0; place < 3; ++place) {
            SCOPED_TRACE(Format("{0} s, place {1}", pause, place));
            StartOnOpenBoard(*this);
            PutUnit(*this, "T_ShotGun", {5, 1});
            Drag(Handle(PutUnit(*this, "T_GrenadeLauncher", {1, 1})), AimAtCell({6, 1}));
            Run(0.5);
            ASSERT_TRUE(Hand().IsHoldingUnit());
            MoveTo(std::array{Aim::OnScreen({230, 300}), Tray(), AimAtCell({8, 6})}.at(place));
            Run(0.5);
            for (int click = 0; click < 2; ++click) {
                HoldKey(key::kMouse0);
                Run(0.07);
                ReleaseKey(key::kMouse0);
                Run(pause);
            }
            EXPECT_FALSE(Hand().IsHoldingUnit());
            Settle();
            Drag(AimAtCell({6, 1}), AimAtCell({9, 3}));
            EXPECT_TRUE(UnitOnCell({9, 3}));
        }
}

// The second half would push it back at once.
TEST_F(Dragging, ADoubleClickOnAnotherUnitTakesItsPlace) {
    StartOnOpenBoard(*this);
    PutUnit(*this, "T_ShotGun", {5, 1});
    PutUnit(*this, "T_AK47", {8, 6});
    Drag(Handle(PutUnit(*this, "T_GrenadeLauncher", {1, 1})), AimAtCell({6, 1}));
    Run(0.5);
    ASSERT_TRUE(Hand().IsHoldingUnit());
    MoveTo(AimAtCell({8, 6}));
    for (int click = 0; click < 2; ++click) {
        PressKey(key::kMouse0);
        Run(0.1);
    }
    EXPECT_EQ(GridUnitManager::GetUnitID(UnitOnCell({8, 6})), "T_ShotGun");
    Click(AimAtCell({8, 3}));
    EXPECT_EQ(GridUnitManager::GetUnitID(UnitOnCell({8, 3})), "T_AK47");
}

TEST_F(Dragging, WhoHasPutDownWhatADropPushedOutCanDragTheNextUnitAtOnce) {
    StartOnOpenBoard(*this);
    PutUnit(*this, "T_ShotGun", {5, 1});
    const Ref<GridUnit> next = PutUnit(*this, "T_Pistol", {3, 6});
    Drag(Handle(PutUnit(*this, "T_GrenadeLauncher", {1, 1})), AimAtCell({6, 1}));
    Run(0.5);
    ASSERT_TRUE(Hand().IsHoldingUnit());
    Click(AimAtCell({8, 6}));
    Drag(*next, AimAtCell({3, 3}));
    EXPECT_EQ(UnitOnCell({3, 3}), next.Get());
}

// Minimised, or called away by the phone, the game hears that everything was let go.
TEST_F(Dragging, AHandThatIsCalledAwayBuysNothing) {
    StartOnOpenBoard(*this);
    StockShop(*this, {"T_Pistol"});
    const std::int32_t coins = CoinManager::Instance()->Coin();
    const auto goAway = [&](bool isAway) {
        Input::Shared().Push(FocusInput{!isAway});
        World().NotifyFocus(!isAway);
        Step(3);
    };
    BeginDrag(*ShopSlotAt(0).ShopItem());
    DragTo(AimAtCell({8, 2}));
    goAway(true);
    goAway(false);
    EXPECT_EQ(CoinManager::Instance()->Coin(), coins);
    EXPECT_EQ(UnitOnCell({8, 2}), nullptr);

    EXPECT_FALSE(Hand().IsHoldingUnit());
    EXPECT_NE(ShopSlotAt(0).ShopItem(), nullptr);
}

TEST_F(Dragging, ARunThatIsLeftWithAFullHandLeavesThePointerInOrder) {
    StartOnOpenBoard(*this);
    Click(PutUnit(*this, "T_Pistol", {1, 1}));
    ASSERT_TRUE(Hand().IsHoldingUnit());
    TransitionManager& scenes = *TransitionManager::Instance();
    scenes.TransByIndex(scenes.campIndex);
    ASSERT_TRUE(RunUntil([&] { return !LevelManager::TryGetExisting() && scenes.IsSceneRevealComplete(); }));
    EXPECT_TRUE(MouseInputManager::Instance()->DragUnitInputEnabled());
}

TEST_F(Dragging, AHandThatMovesOnWithinTheFrameStillPicksAndDropsWhereItPressed) {
    StartOnOpenBoard(*this);
    GridUnit& unit = PutUnit(*this, "T_Pistol", {1, 1});
    const auto changeButtonAndMoveOn = [&](bool isDown, Vector2Int cell) {
        Input::Shared().Push(KeyInput{key::kMouse0, isDown});
        Input::Shared().Push(PointerInput{AimAtCell(cell).Pixel(World())});
        Settle();
    };
    MoveTo(unit);
    changeButtonAndMoveOn(true, {9, 3});
    ASSERT_TRUE(Hand().IsHoldingUnit());
    changeButtonAndMoveOn(false, {2, 6});
    EXPECT_EQ(CellsHeldBy(unit), (std::vector<Vector2Int>{{9, 3}}));
}

// At few frames a second, press and release are all that the game sees of it.
TEST_F(Dragging, AQuickDragWithinOneFrameMovesStoresAndBuys) {
    StartOnOpenBoard(*this);
    CoinManager::Instance()->SetCoin(50);
    const auto drag = [&](const Aim& from, const Aim& to, bool isByFinger) {
        const Vector2 start = from.Pixel(World()), end = to.Pixel(World());
        if (isByFinger) {
            using enum TouchInput::Kind;
            for (const auto& [kind, place] : {std::pair(Begin, start), {Move, end}, {End, end}})
                Input::Shared().Push(TouchInput{1, kind, place});
        } else {
            MoveTo(from);
            Input::Shared().Push(KeyInput{key::kMouse0, true});
            Input::Shared().Push(PointerInput{end});
            Input::Shared().Push(KeyInput{key::kMouse0, false});
        }
        StepFor(0.25);
        Settle();
        return Hand().IsHoldingUnit();
    };
    for (const bool isByFinger : {false, true}) {
        SCOPED_TRACE(isByFinger ? "by finger" : "by mouse");
        GridUnit& unit = PutUnit(*this, "T_Pistol", {1, 1});
        Settle();
        EXPECT_FALSE(drag(unit, AimAtCell({9, 3}), isByFinger));
        EXPECT_EQ(CellsHeldBy(unit), (std::vector<Vector2Int>{{9, 3}}));
        EXPECT_FALSE(drag(unit, Tray(), isByFinger));
        ASSERT_EQ(Stored().size(), 1u);
        Run(1);
        EXPECT_FALSE(drag(*Stored().front(), AimAtCell({1, 1}), isByFinger));
        EXPECT_TRUE(Stored().empty());

        StockShop(*this, {"T_AK47"});
        EXPECT_FALSE(drag(*ShopSlotAt(0).ShopItem(), AimAtCell({1, 3}), isByFinger));
        const GridUnit* bought = UnitOnCell({1, 3});
        ASSERT_EQ(GridUnitManager::GetUnitID(bought), "T_AK47");
        for (const Vector2Int cell : {Vector2Int{1, 1}, {1, 3}}) {
            GridUnit& old = *UnitOnCell(cell);
            GridUnitManager::Instance()->UnregisterUnitFromGridTile(&old);
            old.Destroy();
        }
        Settle();
    }
    EXPECT_EQ(DescribeBoardFaults(), "");
}

TEST_F(Dragging, AFingerMovesAUnitToo) {
    StartOnOpenBoard(*this);
    GridUnit& unit = PutUnit(*this, "P_Spring", {1, 1});
    Settle();
    Swipe(Handle(unit), AimAtCell({9, 4}));
    Step(2);
    EXPECT_EQ(CellsHeldBy(unit).front().x, 9);
    EXPECT_EQ(DescribeBoardFaults(), "");
}

TEST_F(Dragging, SellsStoresAndTakesBack) {
    StartOnOpenBoard(*this);
    const Ref<GridUnit> sold = PutUnit(*this, "T_Pistol", {1, 1});
    const Ref<GridUnit> stored = PutUnit(*this, "T_ShotGun", {1, 5});
    const std::int32_t coins = CoinManager::Instance()->Coin();
    Settle();
    Drag(Handle(*sold), SellSlot());
    Run(2);
    EXPECT_FALSE(sold);
    EXPECT_GT(CoinManager::Instance()->Coin(), coins);

    Drag(Handle(*stored), Tray());
    Run(2);
    EXPECT_FALSE(stored);
    ASSERT_EQ(StorageBoxController::Instance()->Items().size(), 1u);

    Drag(Handle(StorageBoxController::Instance()->Items().front()->Get<GridUnit>()), AimAtCell({8, 6}));
    Settle();
    EXPECT_TRUE(StorageBoxController::Instance()->Items().empty());
    EXPECT_EQ(World().FindAll<TowerBase>().size(), 2u);
    EXPECT_EQ(DescribeBoardFaults(), "");
}

// The middle of a long unit may lie beside the slot that the hand is on.
TEST_F(Dragging, SellsAndStoresAUnitByWhicheverEndItIsHeld) {
    StartOnOpenBoard(*this);
    constexpr Vector2Int kCorner{1, 1};
    constexpr float kOffCenter = 80;
    const Vector2 tray = Tray().Pixel(World());
    const std::pair<const char*, Aim> goals[] = {
        {"the sell slot", SellSlot()},
        {"the tray's near end", Aim::OnScreen(tray - Vector2(kOffCenter, 0))},
        {"the tray's far end", Aim::OnScreen(tray + Vector2(kOffCenter, 0))}};
    for (const char* id : {"T_SapphireWall_Extend", "T_MetalTorrent"})
        for (const auto& [goal, aim] : goals) {
            const std::vector<Vector2Int> cells = CellsHeldBy(PutUnit(*this, id, kCorner));
            for (const Vector2Int cell : cells) {
                SCOPED_TRACE(Format("{0} to {1}, held at {2}, {3}", id, goal, cell.x, cell.y));
                if (!UnitOnCell(kCorner)) PutUnit(*this, id, kCorner);
                Settle();
                Drag(AimAtCell(cell), aim);
                EXPECT_FALSE(UnitOnCell(kCorner));
            }
            if (GridUnit* left = UnitOnCell(kCorner)) left->Destroy();
            for (const StorageBoxItem* stored : Stored()) stored->GridUnit()->Destroy();
            Settle();
        }
}

// A long gun that is held at the box's edge still reaches onto the board.
TEST_F(Dragging, NoTileIsRedUnderWhatTheBoxWouldTake) {
    StartOnOpenBoard(*this);
    CoinManager::Instance()->SetCoin(40);
    StockShop(*this, {"T_LaserGun"});
    const GridTile& tile = *Board().GetTileByGridPos({Board().mapSize.x - 1, 3});
    BeginDrag(*ShopSlotAt(0).ShopItem());
    for (const bool isOverBox : {false, true}) {
        DragTo(Aim::InWorld(tile.Transform().Position() + Vector3{isOverBox ? 1.0f : 0.6f, 0, 0}));
        Run(0.3);
        EXPECT_EQ(GridUnitPlaceHolder::Instance()->CheckCanStore(), isOverBox);
        EXPECT_EQ(tile.placeMark->IsEnabled(), !isOverBox);
    }
    Drop();
    EXPECT_EQ(StorageBoxController::Instance()->Items().size(), 1u);
}

TEST_F(Dragging, TheDragonAndObstaclesMoveOnlyWhenASkillAllowsIt) {
    StartOnOpenBoard(*this);
    GridUnit& stone = *PutObstacle(*this, "O_Stone", {2, 2}).gridUnit;
    Settle();
    Drag(Handle(stone), AimAtCell({2, 5}));
    EXPECT_EQ(UnitOnCell({2, 2}), &stone);

    int moves = 0;
    const Subscription counter = GridUnit::OnObstacleMoved.Subscribe([&](GridUnit*) { ++moves; });
    LevelManager::Instance()->SetMoveGrant(this, true);
    Settle();
    Drag(Handle(stone), AimAtCell({2, 5}));
    EXPECT_EQ(UnitOnCell({2, 5}), &stone);
    EXPECT_EQ(moves, 1);

    GridUnit& dragon = DragonUnit();
    for (const Aim& target : {SellSlot(), Tray()}) {
        Settle();
        Drag(Handle(dragon), target);
        Step(2);
        EXPECT_EQ(&DragonUnit(), &dragon);
    }
    EXPECT_EQ(DescribeBoardFaults(), "");
}

TEST_F(Dragging, TheHandEmptiesWhenItsUnitIsDestroyed) {
    StartOnOpenBoard(*this);
    GridUnit& unit = PutUnit(*this, "T_Pistol", {1, 1});
    Settle();
    BeginDrag(Handle(unit));
    DragTo(AimAtCell({8, 2}));
    unit.Destroy();
    Step(2);
    EXPECT_FALSE(Hand().IsHoldingUnit());
    Drop();
    EXPECT_EQ(DescribeBoardFaults(), "");
}

TEST_F(Dragging, NoUnitIsLostOrDoubledHoweverItIsDragged) {
    StartOnOpenBoard(*this);
    PutObstacle(*this, "O_Stone", {3, 3});
    // The ids of all that the player should own. None of them combine.
    std::multiset<std::string> expected;
    std::vector<std::string> kinds;
    using enum GridCellsShape;
    for (const GridCellsShape shape : {s1x1, s1x2, s2x2_1101, s3x1, s3x2_111010, s4x1, s3x2_111111})
        kinds.push_back(AddWallOf(shape));
    const Subscription sales = GridUnitPlaceHolder::OnPlaceGridUnit.Subscribe([&](const PlaceContext& drop) {
        if (drop.result == PlaceResult::Sell)
            expected.erase(expected.find(GridUnitManager::GetUnitID(drop.unit)));
    });
    const auto owned = [&] {
        std::vector<GridUnit*> units;
        for (const TowerBase* tower : World().FindAll<TowerBase>())
            if (!tower->IsBasement()) units.push_back(tower->gridUnit.Get());
        for (const StorageBoxItem* item : Stored()) units.push_back(&item->Get<GridUnit>());
        return units;
    };
    std::mt19937 random(7);
    const auto below = [&](std::size_t count) { return static_cast<int>(random() % count); };
    const auto anywhere = [&] {
        const int x = below(14) - 1, y = below(10) - 1, kind = below(12);
        return kind == 0 ? SellSlot() : kind == 1 ? Tray() : AimAtCell({x, y});
    };
    int sold = 0, exchanged = 0;
    for (int move = 0; move < (LongTests() ? 2000 : 200); ++move) {
        SCOPED_TRACE(move);
        while (expected.size() < 12) {
            StorageBoxController::Instance()->StoreNew(*expected.insert(kinds.begin()[below(kinds.size())]));
            Settle();
        }
        // Some moves begin while the units still ignore the pointer.
        Step(below(30));
        // A grab may miss its unit and catch an offer.
        CoinManager::Instance()->SetCoin(0);
        const Aim from = Handle(*owned().begin()[below(expected.size())]);
        if (below(5) == 0) {
            Swipe(from, anywhere());
        } else {
            BeginDrag(from);
            DragTo(anywhere());
            for (int turns = below(3); turns > 0; --turns) PressKey(key::kMouse1);
            Drop();
        }
        Step(3);
        // A unit that had to give way is in the hand now, and follows the pointer until a click.
        for (int clicks = 0; Hand().IsHoldingUnit() && clicks < 50; ++clicks, ++exchanged) {
            Settle();
            Click(anywhere());
            Step(3);
        }
        sold += expected.size() < 12;
        std::multiset<std::string> found;
        for (const GridUnit* unit : owned()) found.insert(GridUnitManager::GetUnitID(unit));
        ASSERT_EQ(found, expected);
        ASSERT_EQ(DescribeBoardFaults(), "");
    }
    EXPECT_GT(sold, 0);
    EXPECT_GT(exchanged, 0);
}

ALSO_BY_FINGER(Dragging, SellsStoresAndTakesBack);
ALSO_BY_FINGER(Dragging, AHandThatIsCalledAwayBuysNothing);
LONG_ALSO_BY_FINGER(Dragging, EachOutcomeIsAnnouncedOnceAndDoesItsWork);
LONG_ALSO_BY_FINGER(Dragging, AGeneLightsOneMarkOnEachNeighbourThatGains);
LONG_ALSO_BY_FINGER(Dragging, ARefusedDropLeavesTheUnitAsItStood);
LONG_ALSO_BY_FINGER(Dragging, TheDragonAndObstaclesMoveOnlyWhenASkillAllowsIt);
LONG_ALSO_BY_FINGER(Dragging, TheHandEmptiesWhenItsUnitIsDestroyed);

}  // namespace
}  // namespace game
