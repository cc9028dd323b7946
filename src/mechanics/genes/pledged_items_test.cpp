// What a mortgage contract has taken stops working, whatever it is.

#include "combat/session/combat_host_services.h"
#include "economy/coin_manager.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "mechanics/links/link_manager.h"
#include "mechanics/towers/guard_phantom_service.h"
#include "run/loop/level_manager.h"
#include "testing/family_trial.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_units.h"

namespace game {
namespace {

// The contract and the pledged unit stand on neighbouring cells. The tests depend on the contract
// reaching that cell, and most of them check the effect by comparing with a unit that is free.
class PledgedItems : public PlayFixture {
protected:
    static constexpr Vector2Int kContract{4, 5}, kPledged{4, 6};

    // Enemies stand on a trap, lean on any other tower, and stand a little off. The first one attacks.
    std::string DescribeWhatItDoes(TowerBase& tower) {
        // Held by a reference that can be tested, since the tower may be gone before the last hit.
        const Ref<TowerBase> pledged = tower;
        const Vector2 at = tower.Transform().Position().XY();
        std::vector<Ref<EnemyBase>> enemies;
        for (const Vector2 offset : {Vector2{0, 0.3f}, Vector2{0.9f, 0}, Vector2{0, 1.6f}})
            enemies.emplace_back(PutDummy(*this, NearestPlaceToStand(*this, at + offset, {0, 1})));
        std::int64_t damage = 0;
        // The health of all the enemies is summed up here and taken off again at the end, so what
        // remains is the damage they took together.
        for (const Ref<EnemyBase>& enemy : enemies) damage += enemy->Health();
        const std::int32_t coins = CoinManager::Instance()->Coin();
        // Twelve rounds give the tower time to fire by itself, and each ends with a hit of 1
        // damage credited to the first enemy, so that a tower which only answers attacks gets its
        // chance as well.
        for (int hits = 0; hits < 12; ++hits) {
            Run(0.5);
            DamageInfo hit{.damage = 1};
            hit.sourceObj = enemies[0]->Object();
            hit.sourceKind = DamageSourceKind::EnemyAttack;
            hit.combatDamage = true;
            if (pledged) pledged->TakeDamage(hit);
        }
        for (const Ref<EnemyBase>& enemy : enemies) {
            // Health has to be read before the enemy is recycled.
            damage -= enemy->Health();
            enemy->Recycle();
        }
        const std::int32_t paid = CoinManager::Instance()->Coin() - coins;
        // Text comes back only if there is something to report. Coins that were lost count as a
        // fault too, not just those that were paid.
        return damage == 0 && paid == 0 ? "" : Format("{0} damage, {1} coins", damage, paid);
    }
};

TEST_F(PledgedItems, DealNoDamageAndPayNothing) {
    StartOnOpenBoard(*this);
    PutGene(*this, "P_MortgageContract", kContract);
    StartQuietFight(*this);
    CeaseFire(*this);
    std::vector<std::string> towers = MembersOf(Family::Towers);
    std::erase_if(towers,
                  [](const std::string& id) { return !id.starts_with("T_") || id == "T_MiniDragon"; });
    const auto trial = [&](const std::string& id) {
        const Ref<TowerBase> tower = PutTower(*this, id, kPledged);
        // The links are brought up to date by hand, so that the contract has taken the new tower
        // before IsMortgaged is asked.
        LinkManager::Instance()->UpdateLinks();
        Step(2);
        // A tower that the contract missed is reported at once, because trying it would say
        // nothing about pledged ones.
        const std::string fault = tower->IsMortgaged() ? DescribeWhatItDoes(*tower) : "it isn't pledged";
        // Each trial uses the same cell, so it has to be cleared for the next tower, unless the
        // tower has already gone by itself.
        if (tower) tower->gridUnit->Destroy();
        Run(1);
        return fault;
    };
    // One of each kind: a gun, a mine, spikes, walls that answer a hit, and guards with phantoms and lasers.
    EXPECT_EQ(FaultsAmong(SomeOf(towers, 0,
                                 {"T_BasicMine", "T_GoldenBarrier", "T_LavaFalls", "T_Pistol",
                                  "T_PrismMarshal", "T_RustySpikes", "T_ShadowHunter"}),
                          trial),
              "");
}

TEST_F(PledgedItems, AStorageForCoinsPaysOnlyWhileItIsFree) {
    StartOnOpenBoard(*this);
    auto& storage = PutTower(*this, "T_CoinStorage", kPledged);
    const auto payOf = [&] {
        const std::int32_t before = CoinManager::Instance()->Coin();
        // Raises the change of round directly instead of playing a round, then gives the payment
        // time to arrive before the coins are counted.
        LevelManager::OnSwitchRound.Raise(1, 12);
        Run(3);
        return CoinManager::Instance()->Coin() - before;
    };
    const std::int32_t pay = payOf();
    // Shows that the storage does pay while it is free; without this the zero at the end would
    // prove nothing.
    EXPECT_GT(pay, 0);
    PutGene(*this, "P_MortgageContract", kContract);
    LinkManager::Instance()->UpdateLinks();
    ASSERT_TRUE(storage.IsMortgaged());
    EXPECT_EQ(payOf(), 0);
}

TEST_F(PledgedItems, WorkAgainWhenTheContractIsDestroyedInAFight) {
    StartOnOpenBoard(*this);
    GeneBase& contract = PutGene(*this, "P_MortgageContract", kContract);
    const TowerBase& guard = PutTower(*this, "T_ShadowHunter", kPledged);
    StartQuietFight(*this);
    const auto hasPhantoms = [&] { return guard.Services()->GuardPhantoms()->CountAllActivePhantoms() > 0; };
    // The wait is as long as the one after the contract's end, where phantoms do appear, so their
    // absence here can be put down to the pledge.
    EXPECT_FALSE(RunUntil(hasPhantoms, 8));
    contract.Dead();
    EXPECT_TRUE(RunUntil(hasPhantoms, 8));
}

TEST_F(PledgedItems, AGoldenWallGetsNoArmorForCoins) {
    StartOnOpenBoard(*this);
    // Gives the walls coins to draw armor from. The second wall stands away from the contract and
    // has to gain some, which shows that the zero of the pledged one doesn't come from a lack of
    // coins.
    CoinManager::Instance()->SetCoin(50);
    PutGene(*this, "P_MortgageContract", kContract);
    const TowerBase &pledged = PutTower(*this, "T_GoldenWall", kPledged),
                    &free = PutTower(*this, "T_GoldenWall", {0, 1});
    StartQuietFight(*this);
    EXPECT_EQ(pledged.Armor(), 0);
    EXPECT_GT(free.Armor(), 0);
}

}  // namespace
}  // namespace game
