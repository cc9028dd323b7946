#include "combat/statuses/frozen_effect_service.h"
#include "combat/statuses/wound_runtime_service.h"
#include "economy/virtual_coin_manager.h"
#include "engine/render/sprite_renderer.h"
#include "field/enemies/attacks/enemy_attack_controller.h"
#include "field/enemies/enemy_base.h"
#include "field/enemies/traits/enemy_trait_queries.h"
#include "field/enemies/traits/enemy_trait_refraction.h"
#include "field/enemies/traits/enemy_trait_state.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "field/physics2d/light_body.h"
#include "field/physics2d/light_collider.h"
#include "mechanics/towers/guard_commander_mark_service.h"
#include "mechanics/weight/weight_manager.h"
#include "run/waves/wave_manager.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"

namespace game {
namespace {

constexpr const char* kTraits[] = {"Angry",
                                   "AntiCold",
                                   "AntiMagic",
                                   "BounceSink",
                                   "Burden",
                                   "CoatingPeel",
                                   "Corrosion",
                                   "Crippling",
                                   "Debridement",
                                   "DevilBlade",
                                   "DiffuseReflection",
                                   "Flash",
                                   "Fly",
                                   "FrenzyMark",
                                   "Giant",
                                   "GoldPlating",
                                   "Grit",
                                   "HeatPower",
                                   "IceArmor",
                                   "IronCutting",
                                   "MagicProtection",
                                   "ManaDevour",
                                   "Pests",
                                   "Plunder",
                                   "PoisonResist",
                                   "RattanArmor",
                                   "Refraction",
                                   "ShadowPurge",
                                   "Shield",
                                   "Shockwave",
                                   "StoneSkin",
                                   "Wilt"};

class EnemyTraits : public PlayFixture {
protected:
    void SetUp() override {
        StartOnOpenBoard(*this);
        StartEmptyFight(*this);
        CeaseFire(*this);
    }

    // A knight has 180 health, 8 attack and a speed of 0.55.
    EnemyBase& KnightWith(const std::string& trait, Vector2 position = {10, 1}) {
        EnemyBase& knight = PutEnemy(*this, "Knight", position);
        GiveTrait(knight, "GE_ET_" + trait);
        return knight;
    }

    static bool Holds(const EnemyBase& enemy, const std::string& trait) {
        return EnemyTraitQueries::HasTrait(&enemy, "GE_ET_" + trait);
    }

    static void Freeze(EnemyBase& enemy, float seconds) {
        bool isApplied = false;
        enemy.FrozenEffects()->TryApply(&enemy, nullptr, nullptr, seconds, 1, false, isApplied);
    }

    static DamageInfo Bullet(std::int32_t damage) {
        DamageInfo hit;
        hit.damage = damage;
        hit.sourceKind = DamageSourceKind::Bullet;
        return hit;
    }

    static float Attack(const EnemyBase& enemy) {
        return enemy.AttackController()->GetFinalAttackValue(EnemyAttackType::Melee);
    }

    static float AttackRate(const EnemyBase& enemy) {
        return enemy.AttackController()->GetFinalAttackSpeed(EnemyAttackType::Melee);
    }

    // All that a trait may change about the object.
    static std::string Describe(const EnemyBase& enemy) {
        return Format("health {0} attack {1} speed {2} rate {3} mass {4} size {5:F3} trigger {6} parts {7}",
                      enemy.MaximumHealth(), Attack(enemy), enemy.ReadPropertyValue(EUnitProperty::MoveSpeed),
                      AttackRate(enemy), enemy.Rb()->Mass(), enemy.BodyRoot()->LocalScale().y,
                      enemy.Rb()->AttachedCollider()->IsTrigger(),
                      enemy.Object().GetAllBelow<engine::SpriteRenderer>().size());
    }
};

TEST_F(EnemyTraits, EachIsUndoneBeforeTheObjectsNextLife) {
    EnemyBase& plain = PutEnemy(*this, "Knight", {10, 1});
    const std::string fresh = Describe(plain);
    plain.Recycle();
    for (const std::string trait : kTraits)
        for (const bool isKilled : {true, false}) {
            SCOPED_TRACE(trait + (isKilled ? " killed" : " recycled"));
            EnemyBase& knight = KnightWith(trait);
            EXPECT_TRUE(Holds(knight, trait));
            Step(5);
            isKilled ? knight.Dead() : knight.Recycle();
            EnemyBase& next = PutEnemy(*this, "Knight", {10, 1});
            ASSERT_EQ(&next, &knight);
            EXPECT_EQ(Describe(next), fresh);
            EXPECT_EQ(next.EnemyTraits()->TraitCount(), 0);
            EXPECT_EQ(HitEnemy(next, Bullet(10)), 10);
            for (EnemyBase* enemy : EnemiesOnField()) enemy->Recycle();
        }
}

TEST_F(EnemyTraits, ASecondTraitIsAcceptedButNotGiven) {
    EnemyBase& knight = KnightWith("AntiMagic");
    EXPECT_TRUE(knight.EnemyTraits()->Register(&knight, "GE_ET_Fly", {}));
    EXPECT_FALSE(Holds(knight, "Fly"));
    EXPECT_TRUE(EnemyTraitQueries::IsShapeShiftImmune(&knight));
    EXPECT_FALSE(knight.EnemyTraits()->Register(&knight, "GE_ET_Nothing", {}));
}

TEST_F(EnemyTraits, AttributesFollowTheTable) {
    EXPECT_NEAR(KnightWith("Angry").ReadPropertyValue(EUnitProperty::MoveSpeed), 0.55f * 1.4f, 0.001f);
    EXPECT_NEAR(KnightWith("CoatingPeel").ReadPropertyValue(EUnitProperty::MoveSpeed), 0.55f * 1.2f, 0.001f);
    EXPECT_NEAR(AttackRate(KnightWith("DevilBlade")), 0.6f * 1.5f, 0.001f);
    EXPECT_FLOAT_EQ(Attack(KnightWith("IronCutting")), 10);
    const EnemyBase& giant = KnightWith("Giant");
    EXPECT_EQ(giant.Health(), 270);
    EXPECT_FLOAT_EQ(giant.Rb()->Mass(), 9);

    const EnemyBase& burdened = KnightWith("Burden");
    const float before = Attack(burdened);
    WeightManager::AddBonusWeight(&DragonUnit().Object(), 100);
    Step(2);
    EXPECT_NEAR(Attack(burdened), before + 5, 0.001f);
}

TEST_F(EnemyTraits, ArmorsSoftenOnlyTheirOwnKindOfHit) {
    EnemyBase& wicker = KnightWith("RattanArmor");
    EXPECT_EQ(HitEnemy(wicker, 10), 7);
    EXPECT_EQ(HitEnemy(wicker, 10, DamageType::Fire), 10);

    EnemyBase& iced = KnightWith("IceArmor");
    EXPECT_EQ(HitEnemy(iced, 5), 5);
    Freeze(iced, 5);
    // Halves go to the even number.
    EXPECT_EQ(HitEnemy(iced, 5), 2);
    EXPECT_EQ(HitEnemy(iced, 7), 4);

    EXPECT_EQ(HitEnemy(KnightWith("DiffuseReflection"), Bullet(10)), 7);
    EXPECT_EQ(HitEnemy(KnightWith("BounceSink"), Bullet(10)), 10);

    EnemyBase& shielded = KnightWith("Shield");
    DamageInfo piercing = Bullet(11);
    piercing.sourceBulletPenetrationUsed = piercing.sourceBulletPenetrationLimit = 1;
    EXPECT_EQ(HitEnemy(shielded, piercing), 11);
    piercing.sourceBulletPenetrationLimit = 2;
    EXPECT_EQ(HitEnemy(shielded, piercing), 7);

    EnemyBase& winged = KnightWith("Fly");
    DamageInfo puddle = Bullet(10);
    puddle.sourceBulletIsGrounded = puddle.sourceBulletAtGround = true;
    EXPECT_EQ(HitEnemy(winged, puddle), 0);
    EXPECT_EQ(HitEnemy(winged, Bullet(10)), 10);

    VirtualCoinManager::Register(1, 100000);
    EXPECT_EQ(HitEnemy(KnightWith("GoldPlating"), 100), 60);
}

TEST_F(EnemyTraits, AWardSwallowsItsChargesAndIsGone) {
    EnemyBase& knight = KnightWith("MagicProtection");
    EXPECT_EQ(HitEnemy(knight, 0), 0);
    EXPECT_EQ(HitEnemy(knight, 10), 0);
    EXPECT_TRUE(Holds(knight, "MagicProtection"));
    EXPECT_EQ(HitEnemy(knight, 10), 0);
    EXPECT_FALSE(Holds(knight, "MagicProtection"));
    EXPECT_EQ(HitEnemy(knight, 10), 10);
    Step(2);
    EXPECT_EQ(knight.EnemyTraits()->TraitCount(), 0);
}

TEST_F(EnemyTraits, AFlashHappensOnceAndLandsOnNothingSolid) {
    for (const auto& [start, landing] : {std::pair{8.0f, 6.0f}, std::pair{2.5f, 1.35f}}) {
        EnemyBase& knight = KnightWith("Flash", {start, 0});
        Step(2);
        HitEnemy(knight, 1);
        HitEnemy(knight, 1);
        EXPECT_NEAR(knight.Rb()->Position().x, landing, 0.12f);
        EXPECT_FALSE(Holds(knight, "Flash"));
        Run(0.4);
        EXPECT_EQ(knight.EnemyTraits()->TraitCount(), 0);
    }
}

TEST_F(EnemyTraits, StatusesActOverTime) {
    EnemyBase &medic = KnightWith("Debridement"), &warm = KnightWith("AntiCold", {10, 3});
    EnemyBase &hot = KnightWith("HeatPower", {-10, 0}), &stone = KnightWith("StoneSkin", {10, -3});
    HitEnemy(medic, 50);
    Freeze(warm, 3);
    EXPECT_TRUE(stone.Wounds()->HasStoneSkin(&stone));
    HitEnemy(hot, 1);
    EXPECT_FALSE(hot.EnemyTraits()->HasHeatPowerBoost(&hot));
    HitEnemy(hot, 1, DamageType::Fire);
    EXPECT_TRUE(hot.EnemyTraits()->HasHeatPowerBoost(&hot));
    Run(2.2);
    EXPECT_GE(medic.Health(), 139);
    EXPECT_FALSE(warm.HasFrozenStatus());
    // Its own walk, and the one tile of the dash.
    EXPECT_NEAR(hot.Transform().Position().x, -10 + 2.2f * 0.55f + 1, 0.25f);
}

TEST_F(EnemyTraits, AMarkMakesADefiantEnemyFasterUntilItIsTakenOff) {
    EnemyBase& knight = KnightWith("FrenzyMark");
    knight.GuardCommanderMarks()->Apply(&knight);
    EXPECT_NEAR(knight.ReadPropertyValue(EUnitProperty::MoveSpeed), 0.55f * 1.4f, 0.001f);
    Run(0.5);
    knight.GuardCommanderMarks()->Remove(&knight.Object());
    EXPECT_NEAR(knight.ReadPropertyValue(EUnitProperty::MoveSpeed), 0.55f, 0.001f);
}

TEST_F(EnemyTraits, AttacksCutArmorAndWeight) {
    auto& dragon = DragonUnit().Get<TowerBase>();
    const float weight = WeightManager::GetWeight(&dragon.Object());
    dragon.SetArmor(50);
    EnemyBase& blade = KnightWith("DevilBlade", {1.4f, 0});
    ASSERT_TRUE(RunUntil([&] { return dragon.Armor() < 42; }));
    EXPECT_EQ(dragon.Armor(), 50 - 1 - 8);
    blade.Recycle();
    dragon.SetArmor(0);
    KnightWith("IronCutting", {1.4f, 0});
    ASSERT_TRUE(RunUntil([&] { return WeightManager::GetWeight(&dragon.Object()) < weight; }));
    EXPECT_FLOAT_EQ(WeightManager::GetWeight(&dragon.Object()), weight - 1);
}

TEST_F(EnemyTraits, DeathsLeaveACorpseADebtAndBrokenArmor) {
    KnightWith("Grit").Dead();
    ASSERT_EQ(EnemiesOnField("EnemyBody").size(), 1u);
    EXPECT_TRUE(EnemiesOnField("EnemyBody")[0]->IgnoreWaveClearRequirementKill());

    auto& dragon = DragonUnit().Get<TowerBase>();
    dragon.SetArmor(11);
    KnightWith("Shockwave", {1.6f, 0}).Dead();
    EXPECT_EQ(dragon.Armor(), 11);
    KnightWith("Shockwave", {1.5f, 0}).Dead();
    EXPECT_EQ(dragon.Armor(), 7);

    KnightWith("Plunder").Dead();
    EXPECT_EQ(VirtualCoinManager::TotalVirtualCoin(), -3);
    Run(WaveManager::CombatStartDelay + 0.1);
    WinFight(*this);
    EXPECT_EQ(VirtualCoinManager::TotalVirtualCoin(), 0);
    for (const EnemyBase* left : EnemiesOnField())
        ADD_FAILURE() << left->Data()->ID << " is left on the field.";
}

TEST_F(EnemyTraits, AllCanBeSeenTogether) {
    int place = 0;
    for (const std::string trait : kTraits) {
        const Vector2 position{static_cast<float>(place % 8) * 2 - 7,
                               place < 16 ? 3.6f - 1.5f * static_cast<float>(place / 8)
                                          : 0.8f - 1.5f * static_cast<float>(place / 8)};
        GiveTrait(PutEnemy(*this, "Common", position), "GE_ET_" + trait);
        ++place;
    }
    Run(0.7);
    SavePicture("enemy_traits");
    EXPECT_EQ(EnemiesOnField().at(0)->EnemyTraits()->TraitCount(), 32);
}

TEST(RefractionContact, FindsWhereASegmentEntersTheTurnedBox) {
    using Contact = EnemyTraitService::RefractionContact;
    const Contact::Box box{{0, 2}, {0.5f, 1}};
    const Vector2 up{0, 1};
    EXPECT_EQ(Contact::TryGetSegmentOrientedBoxContact({0.75f, 3.5f}, {0.75f, -0.5f}, box, up),
              Vector2(0.75f, 2.5f));
    EXPECT_EQ(Contact::TryGetSegmentOrientedBoxContact({0.5f, 2}, {9, 9}, box, up), Vector2(0.5f, 2));
    EXPECT_FALSE(Contact::TryGetSegmentOrientedBoxContact({1.1f, 4}, {1.1f, 0}, box, up));
    EXPECT_FALSE(Contact::TryGetSegmentOrientedBoxContact({0, 4}, {0, 2.6f}, box, up));
}

}  // namespace
}  // namespace game
