/*
 * Checks a heal of 4 by both of its routes: at once, when a critical projectile hit makes the
 * passive ability apply it, and repeatedly, as a lasting effect with a period. Both parts share
 * one world, so the health left by the hits is where the periodic check begins.
 */
#include "combat/statuses/effects/healing_statuses.h"

#include "combat/ability_system/test_world.h"

#include <gtest/gtest.h>

namespace game {
namespace {

TEST(FixedHealing, ComesWithEachPeriodAndWithCriticalProjectileHits) {
    TestWorld test;
    // Both effects share this one logic object; their duration settings decide which of its two
    // hooks runs.
    const auto healing = std::make_shared<HealingEffectLogic>(4.f);
    const EffectRuntimeId once =
        test.Register(GameplayEffectDefinitionBuilder{.assetId = "Once", .logic = healing});
    const EffectRuntimeId lasting =
        test.Register(GameplayEffectDefinitionBuilder{.assetId = "Lasting",
                                                      .durationType = GameplayEffectDurationType::Infinite,
                                                      .period = 1,
                                                      .logic = healing});
    const AbilityRuntimeId thirst = test.Register(
        GameplayAbilityDefinitionBuilder{.assetId = "Thirst",
                                         .executionPolicy = GameplayAbilityExecutionPolicy::Passive,
                                         .logic = std::make_shared<CriticalHitHealingAbility>(once)});
    test.Start();
    const auto owner = test.AddUnit(), target = test.AddUnit();
    owner->ActivateAbility(
        owner->GrantAbility({.abilityRuntimeId = thirst, .source = {owner->Owner(), 0, 0}, .level = 1}));

    // Only the third case has both a certain critical and a projectile, so health stays at 100
    // twice and then becomes 104.
    for (const auto& [chance, projectile, health] : {std::tuple{0.f, ProjectileHandle(0, 1), 100},
                                                     {100.f, ProjectileHandle(), 100},
                                                     {100.f, ProjectileHandle(0, 1), 104}}) {
        GameplayDamageRequest hit = TestWorld::Hit(*owner, *target, 1);
        hit.criticalChance = chance;
        hit.projectile = projectile;
        target->SubmitDamage(hit);
        EXPECT_EQ(test.combat->health[owner->Owner()], health);
    }
    owner->ApplyEffect(TestWorld::Spec(lasting, *owner));
    test.Advance(2);
    // Two periods of 1 add 4 each: 104 + 8 = 112.
    EXPECT_EQ(test.combat->health[owner->Owner()], 112);
}

}  // namespace
}  // namespace game
