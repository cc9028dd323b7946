#include "catalog/black_board/game_black_board.h"
#include "catalog/black_board/unit_texts.h"
#include "engine/content/assets.h"
#include "field/enemies/enemy_base.h"
#include "field/grid/grid_unit.h"
#include "field/grid/grid_unit_manager.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"

#include <cmath>

namespace game {
namespace {

class CatalogueRecipes : public PlayFixture {};

TEST_F(CatalogueRecipes, AWallGrowsByAGeneAndThenByClay) {
    StartOnOpenBoard(*this);
    PutUnit(*this, "T_SapphireWall", {2, 1});
    for (const auto& [gene, result] :
         {std::pair{"P_IronThorn", "T_ThornsWall"}, {"P_UniversalClay", "T_ThornsWall_Extend"}}) {
        PutUnit(*this, gene, {9, 6});
        Run(0.5);
        Drag(AimAtCell({9, 6}), AimAtCell({2, 1}));
        Run(1.5);
        EXPECT_EQ(GridUnitManager::GetUnitID(UnitOnCell({2, 1})), result);
        EXPECT_EQ(DescribeBoardFaults(), "");
    }
}

TEST_F(CatalogueRecipes, DescriptionsTellTheValuesOfTheRecords) {
    for (const char* language : {"en", "zh-Hans"}) {
        Start({.language = language});
        for (const auto& [id, gene] : GameBlackBoard::GenesSO)
            EXPECT_EQ(UnitTexts::Description(id).find('{'), std::string::npos) << id;
        for (const auto& [id, tower] : GameBlackBoard::TowersSO)
            EXPECT_EQ(UnitTexts::Description(id).find('{'), std::string::npos) << id;
        EXPECT_NE(UnitTexts::Description("T_GrenadeLauncher").find("1.3"), std::string::npos);
    }
}

TEST_F(CatalogueRecipes, EnemiesFaceTheDragon) {
    StartOnOpenBoard(*this);
    StartEmptyFight(*this);
    CeaseFire(*this);
    std::vector<std::pair<Ref<EnemyBase>, float>> marching;
    for (const Ref<EnemyDataSO>& record : LoadAll<EnemyDataSO>("SO/Enemys")) {
        const auto angle = static_cast<float>(marching.size()) * 0.3f;
        const Vector2 place{6.5f * std::cos(angle), 4.2f * std::sin(angle)};
        marching.emplace_back(PutEnemy(*this, record->ID, place), record->MoveSpeed);
    }
    Run(0.8);
    SavePicture("catalogue_enemies");
    // Their pictures all look to the right.
    for (const auto& [enemy, speed] : marching) {
        const float x = enemy->Transform().Position().x;
        if (speed > 0 && std::abs(x) > 2 && !enemy->Data()->ID.ends_with("Sheep") &&
            enemy->Data()->ID != "Wolf") {
            EXPECT_EQ(enemy->FacingLeft(), x > 0) << enemy->Data()->ID;
        }
    }
}

TEST_F(CatalogueRecipes, ALateBoardOfAllFamiliesFights) {
    StartOnOpenBoard(*this);
    const std::pair<const char*, Vector2Int> board[] = {
        {"T_ExplosiveRocket", {2, 5}}, {"P_PowderCompressor", {3, 6}},
        {"P_FlameCrystal", {4, 6}},    {"T_IceAge", {7, 5}},
        {"T_HandOfDeath", {7, 3}},     {"P_PoisonPowder", {7, 4}},
        {"P_FlowerOfDeath", {9, 4}},   {"T_BloodySaw", {3, 3}},
        {"P_LizardTails", {1, 3}},     {"T_ThornsWall_Extend", {1, 2}},
        {"T_ClusterSower", {5, 2}},    {"T_SpikeBallGun", {7, 2}},
        {"T_MagPolestar", {5, 5}},     {"T_ShadowSentry", {5, 6}},
        {"T_RefractLaser", {4, 1}},    {"T_GoldenFury", {7, 0}},
        {"T_Earthshaker", {9, 1}},     {"P_ManaCoil", {6, 6}}};
    for (const auto& [id, cell] : board) PutUnit(*this, id, cell);
    ASSERT_EQ(DescribeBoardFaults(), "");
    MoveTo(AimAtCell({2, 5}));
    Run(1);
    SavePicture("catalogue_shop");

    MoveTo(Aim::OnScreen({1, 1}));
    StartEmptyFight(*this);
    for (int i = 0; i < 12; ++i) {
        const auto angle = static_cast<float>(i);
        PutEnemy(*this, "Knight", {7.5f * std::cos(angle), 5.5f * std::sin(angle)});
    }
    Run(3);
    SavePicture("catalogue_fight");
    EXPECT_TRUE(RunUntil([] { return EnemiesOnField("Knight").empty(); }, 30));
}

}  // namespace
}  // namespace game
