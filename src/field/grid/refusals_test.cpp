#include "core/language/localization_kit.h"
#include "economy/coin_manager.h"
#include "economy/shop_item.h"
#include "economy/shop_slot.h"
#include "engine/render/line_renderer.h"
#include "engine/render/sprite_renderer.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/obstacle_base.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_tile.h"
#include "field/grid/grid_unit.h"
#include "field/obstacles/unlock_chunk_manager.h"
#include "player/weapon_base.h"
#include "presentation/floating_text/floating_text_manager.h"
#include "skills/loot/skill_chest.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"
#include "testing/play_shop.h"
#include "testing/play_skills.h"
#include "testing/play_units.h"

namespace game {
namespace {

// What the field says when a hand can't have its way.
class RefusedOnTheField : public PlayFixture {
protected:
    void SetUp() override { StartOnOpenBoard(*this); }

    // The keys of the table's refusals that are said within a moment.
    std::string AnswerTo(FunctionRef<void()> act) {
        constexpr const char* kRefusals[] = {
            "CoatingOnlyForGuns", "CoatingAlreadyThere", "ItemMovesInShop",      "ItemFixedCannotMove",
            "OfferIsDragged",     "WeaponPicksTargets",  "ObstacleBreaksInFight"};
        std::string answer;
        const Subscription watching =
            FloatingTextManager::Instance()->textShown.Subscribe([&](std::string_view text, auto) {
                for (const char* key : kRefusals)
                    if (text == LocalizationKit::GetLocalizedText("FloatingText", key)) answer += key;
            });
        act();
        Step(3);
        return answer;
    }
    std::string AnswerToOffer(const GridUnit& target) {
        return AnswerTo([&] { Drag(*ShopSlotAt(0).ShopItem(), target); });
    }
};

TEST_F(RefusedOnTheField, ACoatingSaysWhyItComesBack) {
    const GridUnit &gun = PutUnit(*this, "T_Pistol", {1, 2}), &charm = PutUnit(*this, "P_Scope", {1, 5});
    for (const char* coating : {"P_AlloyCoating", "P_GildedCoating", "P_KineticCoating", "P_LegendCoating"}) {
        SCOPED_TRACE(coating);
        CoinManager::Instance()->SetCoin(20);
        StockShop(*this, {coating});
        EXPECT_EQ(AnswerToOffer(charm), "CoatingOnlyForGuns");
        EXPECT_EQ(AnswerToOffer(gun), "");
        StockShop(*this, {coating});
        EXPECT_EQ(AnswerToOffer(gun), "CoatingAlreadyThere");
    }
}

TEST_F(RefusedOnTheField, TheDashedFrameHoldsTheTilesThatTakeWhatIsInTheHand) {
    const Vector2Int stones[] = {{2, 2}, {3, 2}, {9, 6}}, locked{9, 2}, free{3, 5};
    for (const Vector2Int cell : stones) PutObstacle(*this, "O_Stone", cell);
    Find<UnlockChunkManager>().CreateChunk(Board().GridPosToWorldPos(locked));
    const auto isFramed = [&](Vector2Int cell) {
        const Vector2 middle = Board().GridPosToWorldPos(cell);
        // A line to the right leaves the frame as often as it enters it, and once more from within.
        int crossings = 0;
        for (const LineRenderer* line : World().FindAll<LineRenderer>()) {
            if (line->Object().Name() != "MarchingAntsLine") continue;
            const std::vector<Vector3>& points = line->Points();
            for (std::size_t i = 0; i < points.size(); ++i) {
                const Vector3 from = points[i], to = points[(i + 1) % points.size()];
                crossings += from.x > middle.x && (from.y > middle.y) != (to.y > middle.y);
            }
        }
        return crossings % 2 == 1;
    };
    int framed = 0;
    for (const std::string id : {"T_Pistol", "P_HandGrenade"}) {
        StockShop(*this, {id});
        BeginDrag(*ShopSlotAt(0).ShopItem());
        for (const Vector2Int cell : {stones[0], stones[1], stones[2], locked, free}) {
            DragTo(AimAtCell(cell));
            const GridTile& tile = *Board().GetTileByGridPos(cell);
            EXPECT_EQ(isFramed(cell), tile.placeMark->Sprite() == tile.canPlaceSprite.Get())
                << Format("{0} at {1}, {2}", id, cell.x, cell.y);
            framed += isFramed(cell);
        }
        DragTo(*ShopSlotAt(0).ShopItem());
        SavePicture("drag_frame_" + id);
        Drop();
    }
    EXPECT_EQ(framed, 1 + 3);
}

TEST_F(RefusedOnTheField, ACoatingIsShownRedWhereItWouldComeBack) {
    PutUnit(*this, "T_Pistol", {1, 2});
    PutUnit(*this, "P_Scope", {1, 5});
    PutUnit(*this, "T_SapphireWall", {3, 5});
    for (const char* coating : {"P_AlloyCoating", "P_GhostCoating", "P_GhostCoating"})
        for (const Vector2Int cell : {Vector2Int{1, 2}, {1, 5}, {3, 5}, {5, 5}}) {
            SCOPED_TRACE(Format("{0} at {1}, {2}", coating, cell.x, cell.y));
            CoinManager::Instance()->SetCoin(20);
            StockShop(*this, {coating});
            BeginDrag(*ShopSlotAt(0).ShopItem());
            DragTo(AimAtCell(cell));
            Run(0.3);
            const GridTile& tile = *Board().GetTileByGridPos(cell);
            const bool isGreen = tile.placeMark->Sprite() == tile.canPlaceSprite.Get();
            Drop();
            EXPECT_EQ(isGreen, CoinManager::Instance()->Coin() < 20);
        }
}

// A click lifts a unit on the board, but no offer.
TEST_F(RefusedOnTheField, AClickedOfferTellsHowItIsBought) {
    const auto shakesWhenClicked = [&] {
        const Ref<ShopItem> offer = ShopSlotAt(0).ShopItem();
        const Vector3 before = offer->Transform().Position();
        const std::string answer = AnswerTo([&] { Click(*offer); });
        return std::pair(answer, offer->Transform().Position() != before);
    };
    StockShop(*this, {"T_Pistol"});
    CoinManager::Instance()->SetCoin(20);
    EXPECT_EQ(shakesWhenClicked(), std::pair(std::string("OfferIsDragged"), false));
    // Who puts it back knows how to.
    EXPECT_EQ(AnswerTo([&] { Drag(*ShopSlotAt(0).ShopItem(), ShopSlotAt(0)); }), "");
    CoinManager::Instance()->SetCoin(0);
    EXPECT_EQ(shakesWhenClicked(), std::pair(std::string(), true));
}

TEST_F(RefusedOnTheField, WhatCantBeMovedNowSaysSo) {
    const GridUnit& gun = PutUnit(*this, "T_Pistol", {1, 2});
    const ObstacleBase& stone = PutObstacle(*this, "O_Stone", {6, 6});
    const Aim elsewhere = AimAtCell({3, 5});
    EXPECT_EQ(AnswerTo([&] { Drag(stone, elsewhere); }), "ObstacleBreaksInFight");
    EXPECT_EQ(AnswerTo([&] { Click(stone); }), "ObstacleBreaksInFight");
    EXPECT_EQ(AnswerTo([&] { Drag(DragonUnit(), elsewhere); }), "ItemFixedCannotMove");
    EXPECT_EQ(AnswerTo([&] { Drag(gun, AimAtCell({1, 3})); }), "");

    StartQuietFight(*this, "Gun");
    EXPECT_EQ(AnswerTo([&] { Drag(gun, elsewhere); }), "ItemMovesInShop");
    EXPECT_EQ(AnswerTo([&] { Click(gun); }), "ItemMovesInShop");
    // She breaks stones on a click, and aims at an enemy in front of a gun.
    EXPECT_EQ(AnswerTo([&] { Click(stone); }), "");
    const Vector2 before = NearestPlaceToStand(*this, gun.Transform().Position().XY(), {0, -1});
    PutDummy(*this, before);
    Run(0.5);
    const Vector2 head = before + Vector2{0, 0.3f};
    EXPECT_EQ(AnswerTo([&] { Click(Aim::InWorld(head)); }), "");

    SkipToLoot(*this);
    EXPECT_EQ(AnswerTo([&] { Drag(gun, elsewhere); }), "ItemMovesInShop");
    EXPECT_EQ(AnswerTo([&] { Drag(stone, elsewhere); }), "ObstacleBreaksInFight");
    EXPECT_EQ(AnswerTo([&] { Click(stone); }), "ObstacleBreaksInFight");
    // A click that opens a chest is meant for nothing below it.
    const SkillChest& chest = Find<SkillChest>();
    PutUnit(*this, "T_Pistol", {9, 6}).SetPosition(chest.Transform().Position().XY());
    Run(0.2);
    EXPECT_EQ(AnswerTo([&] { Click(chest); }), "");
}

// The crosshair promises an aim with all of them.
TEST_F(RefusedOnTheField, AClickInAFightIsAimedOrAnswered) {
    for (const char* weapon :
         {"Gun", "Bow", "Laser", "MagicWand", "Orb", "Shovel", "SledgeHammer", "SwordAndShield"}) {
        SCOPED_TRACE(weapon);
        StartOnOpenBoard(*this);
        const ObstacleBase& stone = PutObstacle(*this, "O_Stone", {3, 3});
        StartQuietFight(*this, weapon);
        const EnemyBase& enemy = PutDummy(*this, {5.5f, -1});
        Run(0.5);
        const bool isShovel = weapon == std::string_view("Shovel");
        for (const Component* target :
             {static_cast<const Component*>(&stone), static_cast<const Component*>(&enemy)}) {
            const std::string answer = AnswerTo([&] { Click(*target); });
            const bool isAimed = PrincessWeapon().ManualLockedTarget() == &target->Object();
            // Over an enemy the shovel's pointer stays an arrow.
            const bool isPromised = target == &stone || !isShovel;
            EXPECT_EQ(answer, isAimed || !isPromised ? "" : "WeaponPicksTargets") << target->Name();
            Run(6);
        }
    }
}

}  // namespace
}  // namespace game
