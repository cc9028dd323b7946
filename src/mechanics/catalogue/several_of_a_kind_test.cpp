// Whoever sets the same thing down four times gets about four times what it gives once. Where such things
// feed each other, a few of them do what no other board can, and the shop sells nothing else to who knows it.
#include "catalog/records/gene_data.h"
#include "catalog/records/tower_data.h"
#include "economy/coin_manager.h"
#include "economy/virtual_coin_manager.h"
#include "engine/base/random.h"
#include "engine/content/assets.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_cells_group.h"
#include "field/grid/grid_unit.h"
#include "mechanics/genes/mana_resource_service.h"
#include "mechanics/links/link_manager.h"
#include "skills/new_meta_skill_helpers.h"
#include "testing/family_trial.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"
#include "testing/play_units.h"

#include <map>

namespace game {
namespace {

class SeveralOfAKind : public PlayFixture {
protected:
    using Yield = std::map<std::string, double>;
    static constexpr std::int32_t kCoins = 40;

    void StartRichFight() {
        CoinManager::Instance()->SetCoin(kCoins);
        LinkManager::UpdateBoardLinks();
        Step(2);
        StartQuietFight(*this);
        CeaseFire(*this);
        Random::Shared() = Random(1);
    }

    // Round a gun of one tile. The first stands between it and the enemies, where lenses work.
    Yield YieldOfCharms(const std::string& id, int count) {
        StartOnOpenBoard(*this);
        constexpr Vector2Int kGun{3, 3};
        TowerBase& gun = PutTower(*this, "T_Pistol", kGun);
        for (const Vector2Int side : {Vector2Int{-1, 0}, {0, 1}, {0, -1}, {1, 0}})
            if (count-- > 0) PutUnit(*this, id, kGun + side);
        StartRichFight();
        Yield yield;
        // Few enemies live longer than three seconds, and some charms work only now and then.
        for (int enemy = 0; enemy < 24; ++enemy) {
            EnemyBase& target = PutDummy(
                *this,
                NearestPlaceToStand(*this, gun.Transform().Position().XY() - Vector2{2.2f, 0}, {-1, 0}));
            const std::int64_t before = target.Health();
            Run(3);
            yield["damage"] += static_cast<double>(before - target.Health());
            HitEnemy(target, 2'000'000'000);
        }
        ReadBoard(yield);
        return yield;
    }
    // Side by side.
    Yield YieldOfTowers(const std::string& id, int count) {
        StartOnOpenBoard(*this);
        const IntMatrix shape = GridCellsGroup::MatrixOf(Load<TowerDataSO>("SO/Towers/" + id)->Shape);
        // Upright, four of the largest have room beside the dragon.
        const bool isTurned = shape.Rows() > 2 && shape.Columns() > 1;
        const int width = isTurned ? shape.Columns() : shape.Rows();
        const int height = isTurned ? shape.Rows() : shape.Columns();
        for (int i = 0; i < count; ++i)
            PutTower(*this, id, {i % 2 * width, i / 2 * height}, isTurned ? 1 : 0);
        StartRichFight();
        Run(5);
        Yield yield;
        ReadBoard(yield);
        return yield;
    }
    // Empty when four give no more than their share.
    static std::string Compare(const Yield& none, const Yield& one, const Yield& four) {
        std::string faults;
        for (const auto& [what, alone] : one) {
            const double bare = none.at(what), first = alone - bare, all = four.at(what) - bare;
            // Chance, and what a gun does by itself, make small gains uneven.
            if (all > kMost * std::max(first, 0.0) + bare / 2 + 5)
                faults += Format("{0}: one gives {1:F0}, and four {2:F0}. ", what, first, all);
        }
        return faults;
    }

private:
    static constexpr double kMost = 4 * 1.5;

    static void ReadBoard(Yield& yield) {
        yield["coins"] = VirtualCoinManager::EffectiveCoin() - kCoins;
        yield["armor"] = yield["mana"] = 0;
        for (const Ref<FieldItem>& item : NewMetaSkillHelpers::FieldItems()) {
            yield["armor"] += item->Armor();
            if (item->ManaResources()) yield["mana"] += item->ManaResources()->GetMana(&item->Object());
        }
    }
};

TEST_F(SeveralOfAKind, CharmsGiveNoMoreThanTheirShare) {
    std::vector<std::string> charms = MembersOf(Family::Charms);
    std::erase_if(charms, [](const std::string& id) {
        return Load<GeneDataSO>("SO/Genes/" + id)->Shape != GridCellsShape::s1x1;
    });
    const auto trial = [&](const std::string& id) {
        return Compare(YieldOfCharms(id, 0), YieldOfCharms(id, 1), YieldOfCharms(id, 4));
    };
    const FamilyException exceptions[] = {
        {"P_BlightCrown", "the first points past the gun"},
        {"P_CrownofGuns", "the first points past the gun"},
        {"P_GoldenFleece", "a sheep has little health, and few hits make one: chance decides"},
        {"P_CrystalGlass", "critical hits are more frequent, and bring more; the chance ends at 100%"},
        {"P_CrystalNecklace", "critical hits are more frequent, and stronger; the chance ends at 100%"},
        {"P_ShadePlate", "the first throws the gun's shots back at it, and only the others help them"}};
    EXPECT_EQ(FaultsAmong(SomeOf(charms, 4, {"P_GildedShadow", "P_BloodIcePillar"}), trial, exceptions), "");
}

TEST_F(SeveralOfAKind, TowersBeginAFightWithNoMoreThanTheirShare) {
    const auto trial = [&](const std::string& id) {
        return Compare(YieldOfTowers(id, 0), YieldOfTowers(id, 1), YieldOfTowers(id, 4));
    };
    EXPECT_EQ(FaultsAmong(SomeOf(MembersOf(Family::Towers), 4, {"T_GoldenBarrier"}), trial), "");
}

// Their armor counts as coins, and coins give them armor.
TEST_F(SeveralOfAKind, GatesThatKeepTheirArmorGiveTheirShareInTheEighthFightToo) {
    const auto coinsOf = [&](int gates) {
        StartOnOpenBoard(*this);
        for (const Vector2Int cell : {Vector2Int{0, 0}, {0, 4}, {10, 0}, {10, 4}}) {
            if (gates-- <= 0) break;
            PutTower(*this, "T_GoldenBarrier", cell);
            PutTower(*this, "T_AegisWall", cell + Vector2Int{0, 2});
        }
        for (int fight = 1;; ++fight) {
            CoinManager::Instance()->SetCoin(kCoins);
            StartQuietFight(*this);
            if (fight == 8) return VirtualCoinManager::EffectiveCoin() - kCoins;
            WinFight(*this);
            PlayToNextShop(*this);
        }
    };
    const std::int32_t one = coinsOf(1);
    EXPECT_GT(one, 0);
    EXPECT_EQ(coinsOf(4), 4 * one);
}

// Coils turn coins into mana, and an orb turns mana into coins.
TEST_F(SeveralOfAKind, EqualGroupsBeginAFightEqually) {
    StartOnOpenBoard(*this);
    std::vector<const GeneBase*> orbs;
    for (int column = 1; column < 12; column += 3) {
        orbs.push_back(&PutGene(*this, "P_ManaGoldOrb", {column, 1}));
        for (const int side : {-1, 1}) PutUnit(*this, "P_CoinCoil", {column + side, 1});
    }
    StartRichFight();
    std::vector<std::int32_t> mana;
    for (const GeneBase* orb : orbs) mana.push_back(orb->ManaResources()->GetMana(&orb->Object()));
    EXPECT_GT(mana[0], 0);
    EXPECT_EQ(mana, std::vector(mana.size(), mana[0]));
}

}  // namespace
}  // namespace game
