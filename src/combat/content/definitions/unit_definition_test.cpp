/*
 * Tests how content records become unit definitions, how saved units are fitted to them and what
 * the content catalog knows. Fixed version sums guard the fields, their order and their encoding.
 * Small records made by hand check rounding, limits and error texts, and then the shipped records
 * are all run through the factory. The saved units are built with too much health and armor, to
 * show that limits are applied while a coating that can't be restored is refused. The last tests
 * compare the catalog with itself and with the coating table.
 */
#include "catalog/black_board/game_black_board.h"
#include "catalog/records/enemy_data.h"
#include "catalog/records/gene_data.h"
#include "catalog/records/obstacle_data.h"
#include "catalog/records/tower_data.h"
#include "combat/content/definitions/content_catalog.h"
#include "combat/content/definitions/unit_definition_factory.h"
#include "combat/content/obstacles/coating_configuration.h"
#include "combat/content/towers/tower_mechanism_definition.h"
#include "combat/unit_state/persistence/unit_snapshot_codec.h"
#include "engine/base/error.h"
#include "engine/base/log.h"
#include "engine/base/testing/failures.h"

#include <gtest/gtest.h>

#include <cmath>
#include <set>

namespace game {
namespace {

using Factory = UnitDefinitionFactory;

// The sums were worked out apart from the game, from the list of what goes into them.
TEST(ContentVersion, IsTheSameOnEveryMachine) {
    // Fields that aren't set here keep their defaults, so a changed default can alter a sum below
    // just as a changed field order can.
    EnemyDataSO enemy;
    enemy.ID = "E_Test";
    enemy.Hp = 10.5f;
    enemy.MoveSpeed = 1.5f;
    enemy.MeleeDamage = 2;
    enemy.RangedDamage = 3;
    enemy.DisableProjectileDamage = 4;
    enemy.SuicideDamage = 5;
    enemy.IsBoss = true;
    EXPECT_EQ(Factory::Create(&enemy)->Version(),
              "enemy-v1-3accea80bc155736080c0509775e2cddaed9273b77bae765b63858da05a2418e");

    GeneDataSO gene;
    gene.ID = "P_Test";
    gene.Hp = 10;
    gene.MechParams = "float,1.5";
    gene.Shape = GridCellsShape::s3x2_111111;
    gene.RankLevel = 3;
    gene.BuyCost = 5;
    gene.SellCost = 2;
    gene.CanSell = true;
    gene.ItemType = EItemType::Sellable;
    gene.UnlockCost = 40;
    gene.Tags = {EItemTag::Poison, EItemTag::Heavy};
    gene.CombFormula = {"P_Other"};
    EXPECT_EQ(Factory::Create(&gene)->Version(),
              "gene-v1-993b70f12fa4204b658cd5fe24acfc8335cfb3f2a7b4501e49784eb1024f7ca0");

    TowerDataSO tower;
    tower.ID = "T_" + std::string(198, 'x');  // long enough for two bytes of length
    tower.Hp = 20;
    tower.Atk = 3;
    tower.AttackSpeed = 1.5f;
    tower.CriHitRate = 10;
    tower.AttackRange = 7.5f;
    tower.BulletNum = 2;
    tower.TagParams = "float,2";
    // One character outside ASCII, so that the sum also depends on how such text is turned into
    // bytes.
    tower.MechDescription = "一";
    tower.BuyCost = 7;
    tower.SellCost = 3;
    tower.Tags = {EItemTag::Bullet};
    // The empty mechanism brings no weight, so the mass in this sum comes from the shape.
    EXPECT_EQ(Factory::Create(&tower, {})->Version(),
              "tower-v1-1fda8db6dbdac9e4965feb7c9419552c2e9915f45fcf8b059fb55df4bc747de5");
}

TEST(UnitDefinitions, EnemiesAreMadeOncePerState) {
    EnemyDataSO enemy;
    enemy.ID = "E_Test";
    enemy.Hp = 10.2f;
    // A mass that is no number doesn't stop an enemy from being made: it is expected to weigh 1.
    enemy.RbMass = std::nanf("");
    const auto first = Factory::Create(&enemy);
    // 10.2 is rounded up to the next whole number.
    EXPECT_EQ(first->Health(), 11);
    EXPECT_EQ(first->Mass(), 1);
    // Compares the pointers: an unchanged record has to give back the same definition, not merely
    // an equal one.
    EXPECT_EQ(Factory::Create(&enemy), first);
    // Changing the same record in place must be noticed, so the definition made before can't be
    // handed out again.
    enemy.MeleeDamage = 5;
    EXPECT_NE(Factory::Create(&enemy)->Version(), first->Version());
    // NaN is refused as health, though it is accepted as mass above.
    enemy.Hp = std::nanf("");
    EXPECT_EQ(FailureOf([&] { Factory::Create(&enemy); }), "敌人基础生命必须是非负有限内容输入。");
}

TEST(UnitDefinitions, HealthAndMassComeFromTheRecord) {
    GeneDataSO gene;
    gene.ID = "P_Test";
    gene.Hp = 10.5f;
    // A gene's health isn't rounded like an enemy's; a fraction is an error.
    EXPECT_EQ(FailureOf([&] { Factory::Create(&gene); }), "因子基础生命必须是非负整数内容输入。");
    // Zero is the lowest health that a gene may have.
    gene.Hp = 0;
    EXPECT_EQ(Factory::Create(&gene)->Health(), 0);
    ObstacleDataSO obstacle;
    obstacle.ID = "O_Test";
    // An obstacle's negative health is raised to 0, where a gene's would be refused.
    obstacle.Hp = -5;
    EXPECT_EQ(Factory::Create(&obstacle)->Health(), 0);
    EXPECT_EQ(Factory::Create(&obstacle)->Version(), "1");

    TowerDataSO tower;
    tower.ID = "T_HeavyShotgun";
    // The mask has three ones, and 3 cells of mass 2 make 6.
    tower.Shape = GridCellsShape::s2x2_1101;
    EXPECT_EQ(Factory::Create(&tower, {})->Mass(), 6);
    TowerMechanismDefinition mechanism;
    TowerMechanismDefinition::TryParse(tower.ID, "int,5;int,1;int,1", mechanism);
    const auto heavy = Factory::Create(&tower, mechanism);
    // The parsed weight of 5 replaces the 6 that the shape would give.
    EXPECT_EQ(heavy->Mass(), 5);
    EXPECT_TRUE(heavy->SupportsProperty(EUnitProperty::AttackRange));
    EXPECT_EQ(Factory::ResolveShapeMass(GridCellsShape::s1x3), 6);
    // 99 names no shape, so there are no cells to count.
    EXPECT_EQ(FailureOf([] { Factory::ResolveShapeMass(static_cast<GridCellsShape>(99)); }),
              "单位定义包含未知格子形状。");
}

TEST(UnitDefinitions, EveryShippedRecordMakesAUnit) {
    LogCapture log;
    World world;
    // Creating by id asks GameBlackBoard::Instance(), so the board is put into a world before the
    // first id is looked up.
    const auto& board = world.Create("Board").Add<GameBlackBoard>();
    for (const auto& [id, tower] : GameBlackBoard::TowersSO) {
        // Does by hand what the overload for ids does for a tower: parse the mechanism, then pass
        // it on with the record.
        TowerMechanismDefinition mechanism;
        TowerMechanismDefinition::TryParse(id, tower->MechParams, mechanism);
        EXPECT_EQ(Factory::Create(tower.Get(), mechanism)->Id(), id);
    }
    EXPECT_EQ(Factory::Create("T_Pistol")->Role(), GameplayUnitRole::Tower);
    for (const std::string& id : board.GetAllGenesID()) EXPECT_EQ(Factory::Create(id)->Id(), id);
    for (const auto& [id, enemy] : GameBlackBoard::EnemysSO)
        EXPECT_EQ(Factory::Create(enemy.Get())->Id(), id);
    for (const auto& [id, obstacle] : GameBlackBoard::ObstaclesSO)
        EXPECT_EQ(Factory::Create(obstacle.Get())->Id(), id);
    EXPECT_TRUE(CoatingRuntimeConfigurationCatalog::Build().Resolve("P_GhostCoating").isSupported);
    EXPECT_EQ(FailureOf([] { Factory::Create("T_None"); }), "塔内容不存在：T_None。");
    // The id is refused for its first letter, before a record is looked for: only towers and genes
    // can be made by id.
    EXPECT_EQ(FailureOf([] { Factory::Create("E_1_Common"); }), "不支持的持久单位内容：E_1_Common。");
    EXPECT_EQ(FailureOf([] { Factory::Create(""); }), "单位内容身份或内容目录缺失。");
}

TEST(SavedUnits, AreFittedToTheContentOrRefused) {
    GeneDataSO gene;
    gene.ID = "P_Test";
    // This is the limit that the saved health of 50 is brought down to.
    gene.Hp = 10;
    const auto definition = Factory::Create(&gene);
    // Makes a snapshot whose health and armor are both above the limits. An empty coating leaves
    // the unit without an attachment.
    const auto saved = [&](const std::string& coating, const std::string& version) {
        UnitPersistentSnapshot snapshot{.FormatVersion = UnitPersistentSnapshot::CurrentFormatVersion,
                                        .UnitId = std::string(32, 'a'),
                                        .DefinitionId = "P_Test",
                                        .Context = UnitContext::Stored,
                                        .Health = 50,
                                        .Armor = 200000};
        std::vector<UnitAttachment> attachments;
        if (!coating.empty()) attachments.emplace_back(UnitAttachmentSlot::Coating, coating, version);
        snapshot.Metadata = UnitSnapshotCodec::EncodeMetadata(
            UnitPersistenceMetadata::Create({}, attachments, UnitLineage::Original(), {}, {}));
        return snapshot;
    };
    UnitPersistentSnapshot good = saved("P_GlassCoating", "1");
    Factory::ValidateSnapshot(good, definition);
    // 50 is cut to the definition's 10, and 200000 to the armor limit of 99999. The snapshot
    // itself is changed.
    EXPECT_EQ(good.Health, 10);
    EXPECT_EQ(good.Armor, 99999);
    // Differs from the good one in the coating's version alone, which is enough to refuse it.
    UnitPersistentSnapshot old = saved("P_GlassCoating", "2");
    EXPECT_EQ(FailureOf([&] { Factory::ValidateSnapshot(old, definition); }),
              "单位 P_Test 的涂层内容或版本不可恢复。");
    // The version is accepted here, but this coating needs a further value that the metadata
    // doesn't hold.
    UnitPersistentSnapshot diamond = saved("P_DiamondCoating", "1");
    EXPECT_EQ(FailureOf([&] { Factory::ValidateSnapshot(diamond, definition); }),
              "钻石涂层缺少有效的首次上限输入。");
}

TEST(ContentCatalog, KnowsEachIdOnceAndInItsOwnSpelling) {
    using Catalog = CombatContentDefinitionCatalog;
    const std::span<const std::string_view> ids = Catalog::AllContentIds();
    // A set drops duplicates, so the sizes match only if no id is listed twice.
    EXPECT_EQ(std::set(ids.begin(), ids.end()).size(), ids.size());
    for (const std::string_view coating : Catalog::CoatingIds()) EXPECT_TRUE(Catalog::IsKnown(coating));
    EXPECT_TRUE(Catalog::IsKnown("P_RedFruit"));
    // Upper and lower case count: the same letters in lower case are a different id.
    EXPECT_FALSE(Catalog::IsKnown("p_redfruit"));
    EXPECT_TRUE(Catalog::IsLifecycleFree("P_ConvertCoating"));
    // The ending of the name doesn't make it a coating; the catalog's own list decides.
    EXPECT_FALSE(Catalog::IsCoating("P_ConvertCoating"));
    EXPECT_TRUE(Catalog::IsLifecycleFree("P_LaserCoating"));
}

// One that is missing there can be bought, and never be put on.
TEST(ContentCatalog, ListsEachCoatingThatHasARow) {
    // Starts from the table's rows and not from the catalog's list, since a coating absent from
    // the list could never be noticed by walking that list. The id is printed on failure, as one
    // row can hold several.
    for (const MechanismRow* row : CoatingRuntimeConfiguration::Table().Rows())
        for (const std::string_view id : row->ids)
            EXPECT_TRUE(CombatContentDefinitionCatalog::IsCoating(id)) << id;
}

}  // namespace
}  // namespace game
