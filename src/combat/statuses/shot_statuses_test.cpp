// What shots carry, what of it reaches their target, and the areas that they leave.

#include "combat/ability_system/definitions/projectile_effects.h"
#include "combat/statuses/frozen_fog_runtime_service.h"
#include "combat/statuses/gameplay_status_host_service.h"
#include "combat/statuses/gameplay_tooltip_service.h"
#include "combat/statuses/lava_spawn_event_service.h"
#include "combat/statuses/projectile_status_service.h"
#include "combat/statuses/status_test_fixture.h"
#include "combat/statuses/toxic_acid_pool_registry.h"
#include "combat/statuses/water_puddle_service.h"
#include "field/bullets/bullet_runtime.h"
#include "field/bullets/bullet_runtime_spawn_capture.h"
#include "field/entities/tower_attack_solver_bullet.h"
#include "mechanics/links/linked_projectile_contribution.h"
#include "testing/play_units.h"

namespace game {
namespace {

using Shot = BulletRuntimeSpawnCapture;

// Checks statuses at three stages: as specs and rules on a shot, as stacks on an enemy, and as
// areas left behind. Some tests fill a spawn capture through the projectile status service and
// land it by hand, so no bullet has to fly and no aim can spoil the result. Others let a tower
// fire once and watch the field, or read registered numbers and tooltips directly. Services are
// shared by the whole fixture, so rows that count pools, fogs or puddles depend on earlier rows
// having cleaned up.
class ShotStatuses : public StatusFixture {
protected:
    static ProjectileStatusService& Shots() { return *Services().ProjectileStatuses(); }
    // Both passes of one hit.
    static void Land(const Shot& shot, EnemyBase& enemy, bool isCritical) {
        using Pass = GameplayEffectSpecResolveContextFlags;
        // The second pass always runs, and only its CriticalHit flag depends on the hit.
        // Conditions judged there already see what the first pass applied.
        for (const Pass pass :
             {Pass::None, Pass::AfterCriticalHit | (isCritical ? Pass::CriticalHit : Pass::None)})
            for (const GameplayEffectSpec& carried : shot.HitEffectSpecs->Specs()) {
                // Resolving writes into a fresh spec, so the carried one enters the second pass
                // unchanged.
                GameplayEffectSpec spec;
                if (Services().StatusRuntime()->GameplayService()->TryResolve(enemy.CombatEntity(), carried,
                                                                              {pass}, spec))
                    Apply(enemy, spec);
            }
    }
    static std::string Describe(const EnemyBase& enemy) {
        // Names come in a fixed order and zero stacks are left out, so expected texts must keep
        // that order, and an empty one means no status at all.
        std::string text;
        for (const auto& [name, effect] :
             {std::pair{"poison", kPoison}, {"frozen", kFrozen}, {"slow", kSlow}, {"wound", kWound}})
            if (const std::int32_t stacks = Stacks(enemy, effect))
                text += Format("{0}{1} {2}", text.empty() ? "" : ", ", name, stacks);
        return text;
    }
    // Lets the gun fire until its first shot has hit.
    void HitOnce(TowerBase& gun, const EnemyBase& enemy) {
        // A failed assertion leaves only this helper; the calling test goes on.
        ASSERT_TRUE(RunUntil([&] { return HealthLost(enemy) > 0; }));
        // More shots would renew the areas and spoil counts that expect the work of a single one.
        gun.attackSolver->SuppressAutomaticAttacks();
    }
    static std::size_t AcidPools() {
        std::vector<ToxicAcidPoolSnapshot> pools;
        Services().ToxicAcidPools()->AppendActivePools(pools);
        return pools.size();
    }
};

// Each row builds a shot, lands it on a fresh dummy and compares the stacks as text, so a status
// nobody expected fails as well as an absent one.
TEST_F(ShotStatuses, EachConditionIsJudgedInItsOwnPass) {
    TowerBase* gun = &Plain();
    Fight();
    ProjectileStatusService& shots = Shots();
    // At 100 percent the 2 stacks must come and at 0 they must not, so the result never hangs on a
    // throw.
    const auto byChance = [&](Shot& shot, float percent) {
        const ProjectilePoisonChanceConfig chances[] = {{percent, 2}};
        shots.AppendProjectilePoisonChances(shot, gun, chances);
    };
    const auto slow = [&](Shot& shot) { shots.TryAppendProjectileSlowDown(shot, gun, nullptr, 1, 2); };
    // The first row lands this with a critical hit and still expects 2, not 4: a plain effect is
    // applied in one of the two passes only.
    const auto poison = [&](Shot& shot) { shots.TryAppendProjectilePoison(shot, gun, nullptr, 2); };
    // One row appends this before the slow itself and still expects the freeze. The order of
    // appending must not matter, because the condition waits for the later pass.
    const auto onSlow = [&](Shot& shot) {
        shots.TryAppendProjectileFrozenOnSlowDown(shot, gun, nullptr, 100, 1);
    };
    const auto onCritical = [&](Shot& shot) {
        shots.TryAppendProjectileFrozenOnCriticalHit(shot, gun, nullptr, 100, 1);
    };
    // Two stacks of poison satisfy a demand of 2 but not one of 3, and a demand of 0 freezes
    // nobody rather than everybody.
    const auto onPoison = [&](Shot& shot, std::int32_t stacks) {
        shots.TryAppendProjectileFrozenOnPoison(shot, gun, nullptr, 1, stacks);
    };
    // The shot brings the wounds itself, and they count at once: 2 stay under the required 3 and
    // poison ends at 4, while 3 reach it and poison ends at 8.
    const auto afterWounds = [&](Shot& shot, std::int32_t wounds) {
        shots.TryAppendProjectilePoisonAfterWound(shot, gun, nullptr, 4, wounds, 3, 2.5f);
    };
    const struct {
        std::string expected;
        std::function<void(Shot&)> build;
        bool isCritical = false;
    } kCases[] = {
        {"poison 2, slow 1", [&](Shot& shot) { poison(shot), slow(shot); }, true},
        {"poison 2", [&](Shot& shot) { byChance(shot, 100); }},
        {"", [&](Shot& shot) { byChance(shot, 0); }},
        {"", onSlow},
        {"frozen 1, slow 1", [&](Shot& shot) { onSlow(shot), slow(shot); }},
        {"", onCritical},
        {"frozen 1", onCritical, true},
        {"", [&](Shot& shot) { onPoison(shot, 0); }},
        {"poison 2", [&](Shot& shot) { onPoison(shot, 3), poison(shot); }},
        {"poison 2, frozen 1", [&](Shot& shot) { onPoison(shot, 2), poison(shot); }},
        {"poison 4, wound 2", [&](Shot& shot) { afterWounds(shot, 2); }},
        {"poison 8, wound 3", [&](Shot& shot) { afterWounds(shot, 3); }},
        {"poison 3", [&](Shot& shot) { shots.AppendSkillAcidEffects(shot, "S_AcidSprayer", 1, 3); }},
    };
    for (const auto& row : kCases) {
        Shot shot;
        row.build(shot);
        // A new enemy for each row, as stacks from the row before would meet the conditions of the
        // next.
        EnemyBase& enemy = Dummy();
        Land(shot, enemy, row.isCritical);
        // The reference points into the array, so the subtraction gives the number of the failing
        // row.
        EXPECT_EQ(Describe(enemy), row.expected) << "row " << &row - kCases;
    }
    // A chance is refused when applied as it is, even at 100. It has to be resolved first, as Land
    // does, and turns into poison there.
    EXPECT_FALSE(Apply(Dummy(), {.effectRuntimeId = Catalog().ChancePoisonEffectId,
                                 .source = SourceOf(*gun),
                                 .stackDelta = 1,
                                 .magnitude = 100}));
}

// Merging goes by source and kind: the same tower adds to its earlier spec, another tower gets its
// own.
TEST_F(ShotStatuses, WhatOneSourceAddsTwiceIsMerged) {
    TowerBase *first = &Wall("A", {0, 0}), *second = &Wall("B", {2, 0});
    ProjectileStatusService& shots = Shots();
    Shot shot;
    // A first number of 0 adds nothing, and the list of specs isn't even created for it.
    shots.TryAppendProjectilePoisonSettlement(shot, first, nullptr, 0, 1, 1);
    shots.TryAppendProjectileFrozen(shot, first, nullptr, 0);
    ASSERT_FALSE(shot.HitEffectSpecs);
    // The two become one spec with 1 + 2 = 3 stacks, and it keeps the duration 5, not the later 3.
    shots.TryAppendProjectilePoison(shot, first, nullptr, 1, 5);
    shots.TryAppendProjectilePoison(shot, first, nullptr, 2, 3);
    shots.TryAppendProjectilePoison(shot, second, nullptr, 5);
    // A repeat from the same source leaves one cold venom, which makes three specs with the two
    // poisons.
    for (int i = 0; i < 2; ++i) shots.TryAppendProjectileColdVenom(shot, first, nullptr, false);
    ASSERT_EQ(shot.HitEffectSpecs->Count(), 3);
    EXPECT_EQ(shot.HitEffectSpecs->Specs()[0].duration, 5);

    BulletRuntime bullet;
    // The specs move out of the shot here; after this only its hit rules are read.
    bullet.HitEffectSpecs = std::move(shot.HitEffectSpecs);
    bullet.HitEffectSpecs->TransferToProjectile();
    EXPECT_TRUE(shots.MultiplyRuntimeProjectilePoisonStacks(&bullet, 1.5f));
    // Halves go to the even number: 3 stacks times 1.5 are 4.5 and become 4, while 5 times 1.5 are
    // 7.5 and become 8.
    EXPECT_EQ(bullet.HitEffectSpecs->Specs()[0].stackDelta, 4);
    EXPECT_EQ(bullet.HitEffectSpecs->Specs()[1].stackDelta, 8);

    // Sizes 1, 2, 1 with times 3, 6, 3 tell a sum from a maximum. The acid pool adds up both, to 4
    // and 12. The toxic one keeps the greatest, 2 and 6, while its count grows to 6. Plague fog
    // ends with size 2 but time 3, and lava with size 1 but time 12.
    for (const float size : {1.f, 2.f, 1.f}) {
        shots.TryAppendProjectilePlagueFog(shot, first, nullptr, size, 3 * size);
        shots.TryAppendProjectileAcidPool(shot, first, nullptr, size, 0.5f, 1, 3 * size);
        shots.TryAppendProjectileToxicAcidPool(shot, first, nullptr, size, 0.5f, 1, 3 * size, 1, 2);
        shots.TryAppendProjectileLavaPool(shot, first, nullptr, size, 0.5f, 1, 3 * size);
    }
    std::string rules;
    // Joined into one text, this also checks that twelve calls leave four rules, in the order of
    // their first call.
    for (const ProjectileHitRuleSpec& rule : shot.HitRules)
        rules += Format("size {0} time {1} count {2}; ", rule.Radius, rule.Duration, rule.Count);
    EXPECT_EQ(
        rules,
        "size 2 time 3 count 0; size 4 time 12 count 3; size 2 time 6 count 6; size 1 time 12 count 0; ");
}

TEST_F(ShotStatuses, AWeaponThatLostItsNumbersAddsNothing) {
    TowerBase& gun = Tower({"T_IceShooter", "1"});
    // Builds a new capture on each call, as firing would, so it shows what the gun's present
    // config gives to a shot.
    const auto carried = [&] {
        Shot shot;
        BulletInfo info;
        BulletRuntimeSpawnCaptureBuilder::TryBuild(&info, &gun, &gun.Object(), nullptr, false, shot);
        return shot.HitEffectSpecs.Specs().size();
    };
    EXPECT_EQ(carried(), 1);
    // The tower stays on the field; only its registered numbers go, and its next shot must carry
    // nothing.
    Shots().RemoveConfig(gun.CombatEntity());
    EXPECT_EQ(carried(), 0);

    // A duration of -1 still yields a spec, unlike the 0 in the merging test, which is dropped.
    Shots().SetConfig(gun.CombatEntity(),
                      {.flags = ProjectileStatusPassiveFlags::Frozen, .frozenDuration = -1});
    EXPECT_EQ(carried(), 1);
    // With the four flags off, the config itself is removed, not just left without effect, as the
    // last check shows.
    Shots().SynchronizeAbilities(SystemOf(gun), SourceOf(gun), false, false, false, false);
    EXPECT_EQ(carried(), 0);
    EXPECT_FALSE(Shots().TryGetRegisteredConfig(gun.CombatEntity()));
}

TEST_F(ShotStatuses, AFirstHitLeavesItsAreasUnderItsTarget) {
    // Never reset between rows, so the order of the guns matters: the lava gun expects 1 and the
    // frostfire gun, which raises the same event, expects 2.
    int lavas = 0;
    const Subscription counted =
        Services().LavaSpawns()->Spawned.Subscribe([&](const LavaSpawnEventContext&) { ++lavas; });
    const auto under = [](const EnemyBase& enemy) { return enemy.Transform().Position().XY(); };
    const struct {
        TestUnit gun;
        // Must hold soon after the hit and no longer hold 8 seconds later, so it needs at least
        // one part that fades; the lava count alone would stay true.
        std::function<bool(EnemyBase& target, EnemyBase& neighbour)> isThere;
    } kCases[] = {
        {{"T_PlagueGun", "2,1"},
         [](auto&, auto& near) { return Carried(near, "GameplayEffect.Debuff.Plagued") != nullptr; }},
        {{"T_ToxicAcidGun", "1,0.5,1,2,1,3,0,0,0"}, [](auto&, auto&) { return AcidPools() == 3; }},
        {{"T_LavaGun", "2,0.5,4,2"},
         [&](auto&, auto& near) { return lavas == 1 && near.RuntimeFireDamageTakenBonusPercent() == 50; }},
        {{"T_EternalFrostfire", "2,0.5,4,2"},
         [&](auto&, auto& near) {
             // The ice bonus and the slow tell this area from the lava gun's, since the event
             // counter can't.
             return lavas == 2 && near.RuntimeIceDamageTakenBonusPercent() == 50 && Carried(near, kSlow);
         }},
        {{"T_HydroCannon", "1,2"},
         [&](auto& target, auto&) {
             // One puddle could lie anywhere, so the place is checked as well.
             return Services().WaterPuddles()->PuddleCount() == 1 &&
                    Services().WaterPuddles()->ContainsPoint(under(target));
         }},
    };
    Fight();
    for (const auto& row : kCases) {
        SCOPED_TRACE(row.gun.id);
        TowerBase& gun = Tower(row.gun);
        // The neighbour stands about 0.7 from the target, so what it receives shows the reach of
        // the area.
        EnemyBase &target = DummyNear(gun, {-2.5f, 0}), &neighbour = DummyNear(gun, {-2.9f, 0.6f});
        HitOnce(gun, target);
        Run(0.1);
        EXPECT_TRUE(row.isThere(target, neighbour));
        Run(8);
        EXPECT_FALSE(row.isThere(target, neighbour));
        // The gun and both enemies go before the next row, whose own shot must be the one that
        // hits and leaves the area.
        Remove(gun);
        for (EnemyBase* enemy : {&target, &neighbour}) enemy->Recycle();
    }
}

TEST_F(ShotStatuses, ADeathReleasesTheFogOfTheTowerThatCausedIt) {
    TowerBase *first = &Wall("A", {0, 0}), *second = &Wall("B", {2, 0});
    Fight();
    FrozenFogRuntimeService& fogs = *Services().StatusRuntime()->FrozenFogRuntime();
    // Fogs wait on a victim per tower. A killing tower releases its own, a death without a killer
    // releases those of both towers, 7 + 100, and a killer that registered none releases nothing.
    for (const auto& [killer, damage] : {std::pair<SceneObject*, int>{&first->Object(), 7},
                                         {nullptr, 7 + 100},
                                         {&DragonUnit().Object(), 0}}) {
        EnemyBase& victim = Dummy();
        EnemyBase& neighbour = DummyNear(victim, {0.7f, 0});
        // The first tower registers twice, yet two watchers are pending and its fog deals 7, so
        // the later 9 neither replaces nor joins the earlier one.
        for (const auto& [tower, fogDamage] : {std::pair{first, 7}, {first, 9}, {second, 100}})
            fogs.Register(&victim, {.Radius = 1, .Damage = fogDamage, .SourceTower = tower, .Duration = 1});
        EXPECT_EQ(fogs.PendingWatcherCount(), 2);
        victim.Dead("Test", killer);
        EXPECT_EQ(HealthLost(neighbour), damage);
        EXPECT_EQ(neighbour.HasFrozenStatus(), damage > 0);
        // The death clears what was waiting, also when no fog was released.
        EXPECT_EQ(fogs.PendingTargetCount(), 0);
    }
    // The victim lives on here; removing the tower alone must drop its pending fog.
    fogs.Register(&Dummy(), {.Radius = 1, .SourceTower = second});
    Remove(*second);
    EXPECT_EQ(fogs.PendingTargetCount(), 0);
}

TEST_F(ShotStatuses, NeighboursWithTheRightTagLengthenAWeaponsPools) {
    TowerBase& gun = Tower({"T_LavaLauncher", "1,0.5,4,3", "0.5"});
    // Looks the config up again on each call, since neighbours come and go between the checks.
    const auto seconds = [&] {
        return Shots().TryGetRegisteredLavaPoolConfig(gun.CombatEntity())->Duration();
    };
    EXPECT_EQ(seconds(), 3);
    // Explosive and AllPowerful lengthen the pool by 0.5 each and Poison doesn't, so 3 seconds
    // become 4.
    TowerBase& first = Plain(kBeside, {EItemTag::Explosive});
    Plain(kAbove, {EItemTag::AllPowerful});
    Plain({1, 0}, {EItemTag::Poison});
    EXPECT_EQ(seconds(), 4);
    // Registering again must start from the base of 3; adding to the lengthened time would give 5.
    gun.RegisterGameplay();
    EXPECT_EQ(seconds(), 4) << "after it was registered again";
    // One fitting neighbour is left, so 3 + 0.5 remain.
    Remove(first);
    EXPECT_EQ(seconds(), 3.5f);
}

TEST_F(ShotStatuses, TheTooltipKnowsTheWoundsOfBloodAndMana) {
    const TowerBase& saw = PutTower(*this, "T_ManaBloodSaw", {8, 3});
    EXPECT_EQ(Services().Tooltip()->ReadGameplayTooltip(&saw.Object()).Wound, 2);
    // The gun is given no numbers of its own, so its 3 poison and 2 wounds come from the potion,
    // whose own card must say the same.
    const TowerBase& gun = Tower({"T_TestGun"});
    const GeneBase& potion = Gene({"P_ToxicPotion", "3,2,5,3"});
    for (SceneObject* unit : {&gun.Object(), &potion.Object()}) {
        const GameplayTooltipSnapshot numbers = Services().Tooltip()->ReadGameplayTooltip(unit);
        EXPECT_EQ(numbers.Poison, 3);
        EXPECT_EQ(numbers.Wound, 2);
    }
}

TEST_F(ShotStatuses, TheTooltipCountsPoisonByWholeStepsOfArmor) {
    TowerBase& gun = Tower({"T_TestGun"});
    // Armor counts in whole tens with 2 poison for each: 35 holds three of them and gives 6, while
    // 9 holds none and gives 0.
    for (const auto& [armor, poison] : {std::pair{35, 6}, {9, 0}}) {
        gun.SetArmor(armor);
        // A fresh snapshot for each armor value keeps the poison of the first out of the second.
        GameplayTooltipSnapshot numbers;
        Services().Tooltip()->AddTooltipProvider(
            numbers, {.Kind = LinkedProjectileRuleKind::PoisonBySourceArmor, .Value = 2, .Requirement = 10},
            nullptr, &gun, 0);
        EXPECT_EQ(numbers.Poison, poison);
    }
}

}  // namespace
}  // namespace game
