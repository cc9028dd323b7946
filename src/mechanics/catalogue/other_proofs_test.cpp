#include "mechanics/catalogue/other_proofs.h"

#include "catalog/black_board/game_black_board.h"
#include "catalog/records/enemy_tag.h"
#include "combat/content/definitions/content_catalog.h"
#include "economy/coin_manager.h"
#include "economy/shop_controller.h"
#include "economy/shop_item.h"
#include "economy/shop_sell_slot.h"
#include "economy/shop_slot.h"
#include "engine/base/text.h"
#include "engine/content/assets.h"
#include "engine/language/language.h"
#include "engine/storage/files.h"
#include "field/entities/base_register.h"
#include "field/entities/gene_base.h"
#include "field/grid/grid_unit.h"
#include "field/grid/grid_unit_manager.h"
#include "meta/skin_selection_catalog.h"
#include "meta/skin_selection_save_service.h"
#include "skills/bonds/skill_bond_data.h"
#include "skills/night_market_piggy_bank.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"
#include "testing/play_shop.h"
#include "testing/play_units.h"

#include <filesystem>

namespace game {
namespace {

std::string ReadAllTests() {
    std::string text;
    for (const auto& entry : std::filesystem::recursive_directory_iterator("src"))
        if (entry.path().string().ends_with("_test.cpp")) text += ReadTextFile(entry.path());
    return text;
}

// The tests are read as text, since a program may hold those of one folder only.
TEST(CatalogueProofs, EachNamesATestThatPlaysItsIds) {
    const std::string tests = ReadAllTests();
    for (const CatalogueProof& proof : OtherProofs()) {
        std::string heading = "TEST_F(" + std::string(proof.test) + ")";
        const std::size_t begin = tests.find(heading.replace(heading.find('.'), 1, ", "));
        ASSERT_NE(begin, std::string::npos) << "there is no test " << proof.test;
        const std::string body = tests.substr(begin, tests.find("\n}\n", begin) - begin);
        for (std::string_view id : proof.ids) {
            if (id.starts_with("GE_ET_")) id.remove_prefix(6);
            EXPECT_NE(body.find(std::string(id) + '"'), std::string::npos) << proof.test << " lacks " << id;
        }
    }
}

// Any other tower or gene is played by `EveryUnit` as soon as the code knows its id.
TEST(CatalogueProofs, NoTraitAndNoCoatingIsWithoutOne) {
    const std::vector<Ref<EnemyTagSO>> traits = LoadAll<EnemyTagSO>("SO/Enemys/EnemyTags");
    EXPECT_FALSE(traits.empty());
    for (const Ref<EnemyTagSO>& trait : traits) EXPECT_TRUE(IsProvedElsewhere(trait->ID)) << trait->ID;
    for (const Ref<GeneDataSO>& gene : LoadAll<GeneDataSO>("SO/Genes"))
        EXPECT_TRUE(std::ranges::count(gene->Tags, EItemTag::Coating) == 0 || IsProvedElsewhere(gene->ID))
            << gene->ID;
}

// How docs/catalogue.md begins the line of a tower or gene, and the recipe in it.
template <class Record>
std::pair<std::string, std::string> LineOf(const Record& record, std::string_view name) {
    std::vector<std::string> tags;
    for (const EItemTag tag : record.Tags) tags.push_back(EnumName(tag));
    const auto rank = static_cast<EItemRarity>(record.RankLevel);
    return {Format("|{0}|{1}|{2}|{3}|", record.ID, name, Join(tags, ", "),
                   rank == EItemRarity::Unique ? "Unique" : std::to_string(static_cast<int>(rank) + 1)),
            Join(record.CombFormula, " + ")};
}

TEST(CatalogueProofs, ThePageTellsOfEachUnitWhatItsRecordSays) {
    const std::vector<std::string> lines = Split(ReadTextFile("docs/catalogue.md"), "\n");
    Language english(&GameContent());
    english.Select(english.FindLocale("en"));
    for (const std::string_view id : CombatContentDefinitionCatalog::AllContentIds()) {
        const std::string path(id);
        const Ref<TowerDataSO> tower = Load<TowerDataSO>("SO/Towers/" + path);
        const Ref<GeneDataSO> gene = Load<GeneDataSO>("SO/Genes/" + path);
        // The dragons are no items, and obstacles have no line.
        if ((!tower && !gene) || id == BaseRegister::StandardTowerId || id == BaseRegister::MiniTowerId)
            continue;
        const std::string_view name = english.Find(tower ? "Tower" : "Prop", path + "_Name").text;
        const auto [begin, recipe] = tower ? LineOf(*tower, name) : LineOf(*gene, name);
        const auto line =
            std::ranges::find_if(lines, [&](const std::string& text) { return text.starts_with(begin); });
        ASSERT_NE(line, lines.end()) << "docs/catalogue.md has no line that begins with " << begin;
        EXPECT_NE(line->find(recipe), line->npos) << *line << " lacks the recipe " << recipe;
    }
}

class CatalogueItems : public PlayFixture {
protected:
    void DragCell(Vector2Int from, const Aim& to) {
        Run(0.5);
        Drag(AimAtCell(from), to);
        Run(1.5);
    }
};

TEST_F(CatalogueItems, AChargeBlowsAnObstacleAway) {
    StartOnOpenBoard(*this);
    PutObstacle(*this, "O_Stone", {2, 1});
    StockShop(*this, {"P_HandGrenade"});
    Drag(*ShopSlotAt(0).ShopItem(), AimAtCell({2, 1}));
    Run(1.5);
    EXPECT_EQ(UnitOnCell({2, 1}), nullptr);
}

TEST_F(CatalogueItems, TwoFruitsMakeATree) {
    StartOnOpenBoard(*this);
    for (const Vector2Int cell : {Vector2Int{2, 1}, {9, 6}}) PutUnit(*this, "P_RedFruit", cell);
    DragCell({9, 6}, AimAtCell({2, 1}));
    EXPECT_EQ(GridUnitManager::GetUnitID(UnitOnCell({2, 1})), "P_RedFruitTree");
}

TEST_F(CatalogueItems, LeftoversSellAndAPiggyBankSellsBetterEachRound) {
    StartOnOpenBoard(*this);
    for (const char* id : {"P_UniversalCoating", "P_ConvertCoating"}) {
        const std::int32_t before = CoinManager::Instance()->Coin();
        PutUnit(*this, id, {9, 6});
        DragCell({9, 6}, *ShopController::Instance()->SellSlot());
        EXPECT_GT(CoinManager::Instance()->Coin(), before) << id;
    }
    SkillBondDataSO market;
    market.MechParams = "int,1;int,2";
    ASSERT_TRUE(NightMarketPiggyBankFactory::Spawn(market));
    const auto& bank = Find<GeneBase>();
    ASSERT_EQ(bank.Data()->ID, "P_PiggyBank");
    const float price = bank.Reward();
    StartFight(*this);
    WinFight(*this);
    PlayToNextShop(*this);
    EXPECT_EQ(bank.Reward(), price + 2);
}

TEST_F(CatalogueItems, TheRunEndsWithEitherDragon) {
    for (const std::string id : {"T_1000", "T_MiniDragon"}) {
        StartOnOpenBoard(*this);
        ASSERT_EQ(GridUnitManager::GetUnitID(&DragonUnit()), id);
        StartQuietFight(*this);
        Hurt(DragonUnit().Get<FieldItem>(), 100000);
        EXPECT_NO_THROW(WaitForState(*this, LevelState::Settlement)) << id;
        ASSERT_TRUE(SkinSelectionSaveService::UnlockAndSelectForDebug(
            SkinSelectionCatalog::Load()->FindSkin("Dragon_Mini")));
    }
}

}  // namespace
}  // namespace game
