/*
 * Checks that a passive event ability hears kills just while its execution runs, and that the
 * gameplay clock follows the engine's time service. The first test grants, activates and cancels
 * the ability with kills in between; the second steps the time by hand.
 */
#include "combat/ability_system/test_world.h"
#include "combat/ability_system/values/engine_services.h"
#include "engine/time/time_service.h"

#include <gtest/gtest.h>

namespace game {
namespace {

struct CountKills final : GameplayEventAbility {
    CountKills() : GameplayEventAbility(GameplayEventType::KillConfirmed) {}
    void ReceiveGameplayEvent(AbilitySystemComponent&, GameplayEvent&) override { ++kills; }
    int kills = 0;
};

TEST(EventAbility, HearsItsEventUntilItIsCancelled) {
    TestWorld game;
    // The definition shares this object with the test, which can so read the counter directly.
    const auto logic = std::make_shared<CountKills>();
    const AbilityRuntimeId id = game.Register(
        GameplayAbilityDefinitionBuilder{.assetId = "Ability.CountKills",
                                         .executionPolicy = GameplayAbilityExecutionPolicy::Passive,
                                         .logic = logic});
    game.Start();
    const auto hunter = game.AddUnit();
    // Every kill needs a new victim, made with 5 and hit for 10.
    const auto kill = [&] { game.world->SubmitDamage(TestWorld::Hit(*hunter, *game.AddUnit(5), 10)); };
    const AbilityHandle ability =
        hunter->GrantAbility({.abilityRuntimeId = id, .source = {hunter->Owner(), 0, 0}});
    // Not counted: the ability is granted but not yet active. That is why three kills so far give
    // 2 below.
    kill();
    const AbilityActivationResult activation = hunter->ActivateAbility(ability);
    EXPECT_EQ(activation.status, AbilityActivationStatus::Activated);
    kill();
    kill();
    EXPECT_EQ(logic->kills, 2);
    EXPECT_TRUE(hunter->CancelExecution(activation.execution, AbilityEndReason::Cancelled));
    kill();
    EXPECT_EQ(logic->kills, 2);
    // Cancelling has to remove the listener itself, not merely leave the counter alone.
    EXPECT_EQ(hunter->Events().ActiveListenerCount(), 0);
}

TEST(EngineGameplayClock, FollowsScaledGameTime) {
    engine::TimeService time;
    EngineGameplayClock clock;
    // Quarters are exact in binary, so the times can be compared with EXPECT_EQ.
    time.Step(0.25);
    EXPECT_EQ(clock.Time(), 0.25);
    // Starts at 0.25 and is due at 0.75: the step to 0.5 leaves it waiting, the next one completes
    // it.
    const engine::Task<void> delay = clock.DelayAsync(0.5, {});
    time.Step(0.25);
    EXPECT_FALSE(delay.IsCompleted());
    time.Step(0.25);
    EXPECT_TRUE(delay.IsCompleted());
}

}  // namespace
}  // namespace game
