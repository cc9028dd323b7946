// What enemies lose is what the run's statistics count.

#include "field/enemies/enemy_base.h"
#include "field/entities/gene_base.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_base.h"
#include "field/entities/tower_stats.h"
#include "field/entities/unit_persistence_binding.h"
#include "field/grid/grid_map_manager.h"
#include "skills/skill.h"
#include "testing/family_trial.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_skills.h"
#include "testing/play_units.h"
#include "ui/settlement/damage_source.h"

namespace game {
namespace {

class DamageCounted : public PlayFixture {
protected:
    static constexpr std::int32_t kHealth = 1'000'000;
    static constexpr int kTargets = 6;
    static constexpr Vector2Int kCell{8, 3};

    void SetUp() override { StartOnOpenBoard(*this); }

    // Those for whom a unit leaves no room stand before it, on its outer side.
    void PutTargets(Vector2 place) {
        for (int i = 0; i < kTargets; ++i) {
            const Vector2 offset{0.3f * static_cast<float>(i % 3), 0.4f * static_cast<float>(i / 3)};
            PutDummy(*this, NearestPlaceToStand(*this, place + offset, {place.x < 0 ? -1.0f : 1.0f, 0}),
                     kHealth);
        }
    }

    // Empties the field. Empty when the numbers agree.
    std::string Settle(std::int32_t towerId = 0) {
        std::int64_t lost = std::int64_t{kTargets} * kHealth;
        bool hasNewSheep = false;
        for (EnemyBase* enemy : EnemiesOnField()) {
            lost -= enemy->Hp();
            hasNewSheep |= enemy->Data()->ID.ends_with("Sheep") && enemy->Hp() < kHealth / 2;
            enemy->Recycle();
        }
        auto& statistics = Find<TowerStats>();
        const TowerDamageStatisticsSnapshot snapshot = statistics.CaptureDamageStatistics();
        const auto counted = static_cast<std::int64_t>(snapshot.TotalDamage);
        const std::int64_t own = towerId > 0 ? statistics.GetTowerDamage(towerId) : lost;
        std::string faults;
        // Whoever becomes a sheep leaves his health behind.
        if (!hasNewSheep && (counted != lost || own != lost))
            faults = Format("lost {0}, counted {1}, over the tower {2}. ", lost, counted, own);
        for (const TowerSourceDamageSnapshot& source : snapshot.Sources)
            if (DamageSource::Resolve(source.SourceId).kind == DamageSource::Kind::Unknown)
                faults += Format("{0} has no name. ", source.SourceId);
        statistics.ResetStats();
        return faults;
    }
};

TEST_F(DamageCounted, OfEveryTower) {
    const UnwatchedTime wait(*this);
    StartQuietFight(*this);
    CeaseFire(*this);
    const auto trial = [&](const std::string& id) {
        const Ref<TowerBase> tower = PutTower(*this, id, kCell);
        const std::int32_t towerId = tower->Persistence()->EntityID();
        PutTargets(tower->Transform().Position().XY() + Vector2{1.6f, 0});
        for (int second = 0; second < 8; ++second) {
            Run(1);
            if (tower) tower->SetHp(tower->MaxHp());
        }
        // Some wear themselves out, and nobody reads the number over a tower that is gone.
        const std::string faults = Settle(tower ? towerId : 0);
        if (tower) tower->Dead();
        // Until nothing of it lies on the ground any more.
        Run(8);
        Find<TowerStats>().ResetStats();
        return faults;
    };
    std::vector<std::string> towers = MembersOf(Family::Towers);
    // The sheep that they make die or burst, and then nobody can tell what they lost.
    constexpr std::array<std::string_view, 5> kShepherds{
        "T_MagicWand", "T_MutationBlaster", "T_RamsHornMagicGun", "T_SheepGun", "T_ShepherdsWhisper"};
    std::erase_if(towers, [&](const std::string& id) { return std::ranges::count(kShepherds, id) > 0; });
    EXPECT_EQ(FaultsAmong(SomeOf(towers, 8, {"T_BlackHoleMaker"}), trial), "");
}

// A charm that is struck strikes back with what its neighbor gives it: spikes, poison, frost ….
TEST_F(DamageCounted, OfACharmUnderAttackBesideEachOther) {
    StartQuietFight(*this);
    CeaseFire(*this);
    const auto trial = [&](const std::string& id) {
        const Ref<GeneBase> charm = &PutGene(*this, "P_Scope", kCell);
        const Ref<GeneBase> neighbour = &PutGene(*this, id, kCell + Vector2Int{0, 1});
        for (int i = 0; i < kTargets; ++i)
            PutEnemy(*this, "Knight", charm->Transform().Position().XY() + Vector2{0.8f, -0.3f})
                .FillHpTo(kHealth);
        for (int second = 0; second < 6; ++second) {
            Run(1);
            for (const Ref<GeneBase>& struck : {charm, neighbour})
                if (struck) struck->SetHp(struck->MaxHp());
        }
        const std::string faults = Settle();
        for (const Ref<GeneBase>& left : {charm, neighbour})
            if (left) left->Dead();
        Run(3);
        Find<TowerStats>().ResetStats();
        return faults;
    };
    std::vector<std::string> charms = MembersOf(Family::Charms);
    std::erase(charms, "P_HandGrenade");
    EXPECT_EQ(FaultsAmong(SomeOf(charms, 6, {"P_CorrosiveSpike"}), trial), "");
}

TEST_F(DamageCounted, OfWhatSheepSufferMore) {
    const TowerBase& gun = PutTower(*this, "T_ShepherdsWhisper", kCell);
    StartQuietFight(*this);
    for (int i = 0; i < kTargets; ++i)
        PutEnemy(*this, "Sheep", gun.Transform().Position().XY() + Vector2{2, 0}).FillHpTo(kHealth);
    Run(5);
    EXPECT_GT(Find<TowerStats>().GetTowerDamage("T_ShepherdsWhisper"), 0);
    EXPECT_EQ(Settle(gun.Persistence()->EntityID()), "");
}

TEST_F(DamageCounted, OfLasersBetweenGuns) {
    PutTower(*this, "T_LaserGun", kCell);
    PutGene(*this, "P_IRLaser", kCell + Vector2Int{0, 1});
    PutTower(*this, "T_LaserGun", kCell + Vector2Int{0, 2});
    StartQuietFight(*this);
    PutTargets(Board().GridPosToWorldPos(kCell) + Vector2{0, 1});
    Run(8);
    EXPECT_EQ(Settle(), "");
}

TEST_F(DamageCounted, OfThePrincessesPoison) {
    auto& sprayer = dynamic_cast<ActiveSkill&>(GrantSkill(*this, "S_AcidSprayer"));
    StartQuietFight(*this);
    PutTargets(PlayerController::MainPlayer()->BodyPosition());
    sprayer.Execute();
    Run(10);
    EXPECT_GT(Find<TowerStats>().GetTowerDamage("S_AcidSprayer"), 0);
    EXPECT_EQ(Settle(), "");
}

}  // namespace
}  // namespace game
