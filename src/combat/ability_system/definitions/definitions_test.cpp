/*
 * Tests the rules that effect and ability definitions, catalogs and the effect config store keep.
 * Most tests build something valid, spoil one thing and expect a certain error kind and message,
 * so a change of wording fails here too. The catalog tests also pin how ids are numbered and in
 * which order a set is checked.
 */
#include "combat/ability_system/definitions/ability.h"
#include "combat/ability_system/definitions/ability_definition.h"
#include "combat/ability_system/definitions/catalog_set.h"
#include "combat/ability_system/definitions/effect_definition.h"
#include "combat/ability_system/definitions/effect_logic.h"
#include "combat/ability_system/error_expectations.h"

#include <gtest/gtest.h>

#include <limits>

namespace game {
namespace {

using engine::ErrorKind;

// The asset id is all it sets, so tests that use it see the builder's defaults.
std::shared_ptr<const GameplayEffectDefinition> Effect(const char* assetId) {
    return GameplayEffectDefinitionBuilder{.assetId = assetId}.Build();
}

struct EmptyAbility final : GameplayAbility {};

GameplayAbilityDefinitionBuilder AbilityBuilder(const char* assetId) {
    return {.assetId = assetId, .logic = std::make_shared<EmptyAbility>()};
}

TEST(EffectDefinition, DefaultsMakeAnInstantEffect) {
    const auto effect = Effect("Effect.Plain");
    EXPECT_EQ(effect->DurationType(), GameplayEffectDurationType::Instant);
    EXPECT_EQ(effect->Stacking(), GameplayEffectStackingPolicy::SingleTarget());
    // Compares addresses: by default effects share one logic object and don't get a copy each.
    EXPECT_EQ(&effect->Logic(), EmptyGameplayEffectLogic::Instance().get());
    EXPECT_TRUE(effect->ApplicationRequirements().IsEmpty());
}

TEST(EffectDefinition, RefusesTimesThatMakeNoSense) {
    using Type = GameplayEffectDurationType;
    struct Case {
        Type type;
        float duration, period;
        const char* message;
    };
    // NaN fails every comparison, so it shows whether a check was written to catch it.
    constexpr float kNoNumber = std::numeric_limits<float>::quiet_NaN();
    const char* duration = "Duration Effect 必须配置正持续时间。";
    const char* period = "Instant Effect 不能配置 Period，Period 也不能为负数。";
    // Each case breaks one rule. An infinite effect may have a duration of 0 but not NaN, and the
    // last case has a valid duration of 1, so that only its period can be refused.
    for (const Case& c : {Case{Type::Duration, 0, 0, duration}, Case{Type::Infinite, kNoNumber, 0, duration},
                          Case{Type::Instant, 0, 0.5f, period}, Case{Type::Infinite, 0, -1, period},
                          Case{Type::Duration, 1, kNoNumber, period}})
        ExpectError(ErrorKind::Argument, c.message, [&] {
            GameplayEffectDefinitionBuilder{
                .assetId = "A", .durationType = c.type, .duration = c.duration, .period = c.period}
                .Build();
        });
    ExpectError(ErrorKind::Argument, "GameplayEffect AssetId 不能为空。", [] { Effect(" "); });
    GameplayEffectDefinitionBuilder infinite{.assetId = "A", .durationType = Type::Infinite};
    // Building once without an error proves that the stack limit set next is the sole cause of the
    // failure.
    infinite.Build();
    infinite.stacking.maximumStacks = 0;
    ExpectError(ErrorKind::Argument, "GameplayEffect 必须配置有效的叠层策略。", [&] { infinite.Build(); });
}

TEST(EffectApplyResult, OverflowSucceedsUnlessItRefused) {
    using Result = EffectApplyResult;
    EXPECT_TRUE(Result::Queued().Succeeded());
    EXPECT_FALSE(Result::Rejected(EffectRejectReason::Immunity).Succeeded());
    EXPECT_TRUE((Result{.status = EffectApplyStatus::Overflowed}).Succeeded());
    // The same status as above; the reject reason alone turns success into failure.
    EXPECT_FALSE(
        (Result{.status = EffectApplyStatus::Overflowed, .rejectReason = EffectRejectReason::Overflow})
            .Succeeded());
    EXPECT_EQ(EffectStackKey().GetHashCode(), 0);
}

TEST(AbilityDefinition, SumsUpCostsByAttribute) {
    const GameplayAttributeId mana(1), rage(2);
    const IntegerAttributeId gold(1);
    auto builder = AbilityBuilder("A");
    // Mana adds up to 3 + 2 = 5 and comes first, then rage with 1. Gold was named before rage but
    // goes last, as integer costs follow float ones. Mana and gold both have the number 1 yet stay
    // apart, because their id types differ.
    builder.costs = {{mana, 3.0f}, {gold, std::int64_t{5}}, {rage, 1.0f}, {mana, 2.0f}};
    const auto ability = builder.Build();
    ASSERT_EQ(ability->Costs().size(), 3u);
    EXPECT_EQ(ability->Costs()[0].attribute, mana);
    EXPECT_EQ(ability->Costs()[0].amount, 5);
    EXPECT_EQ(ability->Costs()[1].attribute, rage);
    EXPECT_EQ(ability->Costs()[2].integerAmount, 5);

    // The builder still holds its four costs, so gold becomes 5 plus the largest 64-bit value,
    // which must throw and not wrap around.
    builder.costs.emplace_back(gold, std::numeric_limits<std::int64_t>::max());
    ExpectError(ErrorKind::Overflow, "", [&] { builder.Build(); });
    // A cost without an attribute can be put in the list, as the default constructor checks
    // nothing; building the ability refuses it.
    builder.costs = {GameplayAbilityCost()};
    ExpectError(ErrorKind::Argument, "Ability Cost 必须引用有效 Attribute 且不能为负数。",
                [&] { builder.Build(); });
}

TEST(AbilityDefinition, NeedsLogicAndACooldownThatLasts) {
    ExpectError(ErrorKind::Argument, "Ability 必须绑定显式 Logic。",
                [] { GameplayAbilityDefinitionBuilder{.assetId = "A"}.Build(); });
    auto builder = AbilityBuilder("A");
    // The duration is left at 0, which is fine only while no cooldown effect is set.
    builder.cooldownEffect = EffectRuntimeId(1);
    ExpectError(ErrorKind::Argument, "配置 Cooldown Effect 时必须提供正持续时间。", [&] { builder.Build(); });
}

TEST(Catalogs, IdsCountUpAndNamesAreExact) {
    GameplayEffectCatalog effects;
    EXPECT_EQ(effects.Register(Effect("Effect.A")).value, 1);
    // Differs from the first only in case, yet counts as a new name.
    EXPECT_EQ(effects.Register(Effect("Effect.a")).value, 2);
    ExpectError(ErrorKind::InvalidOperation, "重复的 GameplayEffect AssetId：Effect.A",
                [&] { effects.Register(Effect("Effect.A")); });
    EXPECT_EQ(effects.Get(effects.Resolve("Effect.a")).AssetId(), "Effect.a");
    // The nearest ids outside the valid 1 and 2. That 3 is still unknown also shows that the
    // refused duplicate took no id.
    for (const std::int32_t id : {0, 3})
        EXPECT_EQ(ExpectError(ErrorKind::ArgumentOutOfRange, "", [&] { effects.Get(EffectRuntimeId(id)); })
                      .Parameter(),
                  "id");
    ExpectError(ErrorKind::KeyNotFound, "GameplayEffect 未注册：B", [&] { effects.Resolve("B"); });
    effects.Seal();
    ExpectError(ErrorKind::InvalidOperation, "GameplayEffectCatalog 已封存。",
                [&] { effects.Register(Effect("C")); });
    ExpectError(ErrorKind::Argument, "Cue AssetId 不能为空。", [] { GameplayCueCatalog().Register("   "); });
}

// Repairs a broken set step by step. The first Seal fails on the effect, the second on the
// ability, and the third succeeds.
TEST(Catalogs, ABrokenReferenceKeepsTheWholeSetOpen) {
    GameplayCatalogSet set;
    set.cues.Register("Cue.Only");
    auto ability = AbilityBuilder("Ability.Bad");
    // No tag is registered yet, so 9 is unknown until nine tags have been added below.
    ability.executionGrantedTags = {GameplayTagId(9)};
    set.abilities.Register(ability.Build());
    set.effects.Register(Effect("Effect.Good"));
    // Cue.Only has id 1, so 2 names nothing yet.
    set.effects.Register(
        GameplayEffectDefinitionBuilder{.assetId = "Effect.Bad", .cues = {.removed = GameplayCueId(2)}}
            .Build());
    // The ability is broken too and was registered earlier, but effects are checked first.
    const engine::Error error =
        ExpectError(ErrorKind::InvalidOperation, "Effect 加载依赖无效：Effect.Bad", [&] { set.Seal(); });
    ASSERT_EQ(error.Inner().size(), 1u);
    // The inner error comes from the cue lookup, whose parameter has this name.
    EXPECT_EQ(engine::ToError(error.Inner()[0]).Parameter(), "id");
    // These are the first and the last catalog that Seal closes, so neither end of the sequence
    // was reached.
    EXPECT_FALSE(set.tags.IsSealed() || set.effectConfigs.IsSealed());
    // Gets id 2, which mends the effect, so the next attempt gets as far as the ability.
    set.cues.Register("Cue.Second");
    ExpectError(ErrorKind::InvalidOperation, "Ability 加载依赖无效：Ability.Bad", [&] { set.Seal(); });
    for (int i = 1; i <= 9; ++i) set.tags.Register("T" + std::to_string(i));
    set.Seal();
    // Sealing again is allowed: it checks the references once more and changes nothing.
    set.Seal();
    EXPECT_TRUE(set.IsSealed());
}

struct Poison {
    int damage = 0;
};
struct Slow {
    float factor = 0;
};

// Callers may keep the address of a record while others are added, so the store must not move its
// records.
TEST(EffectConfigs, RecordsStayWhereTheyAre) {
    GameplayEffectConfigStore store;
    store.Register<Poison>(1);
    store.Register<Slow>();
    const EffectConfigHandle first = store.Add("Poison.I", Poison{3});
    const Poison* address = &store.GetTable<Poison>().Get(first);
    // Fifty more records would make a plain vector reallocate and move the first one.
    for (int i = 0; i < 50; ++i) store.Add("Poison." + std::to_string(i), Poison{i});
    EXPECT_EQ(address, &store.GetTable<Poison>().Get(first));
    // The second record added, after Poison.I.
    const EffectConfigHandle second = store.Resolve("Poison.0");
    EXPECT_EQ(second, EffectConfigHandle(1, 1, 1));
    EXPECT_EQ(store.GetAssetId(second), "Poison.0");
    // Compared with the handle above, one differs only in its last number and the other in its
    // first two. The Poison table must refuse both.
    for (const EffectConfigHandle foreign : {EffectConfigHandle(1, 1, 2), EffectConfigHandle(2, 0, 1)})
        ExpectError(ErrorKind::ArgumentOutOfRange, "EffectConfigHandle 与配置表不匹配。",
                    [&] { store.GetTable<Poison>().Get(foreign); });
    // The id belongs to a Poison record, and a record of another type can't take it either: ids
    // are unique across the whole store.
    ExpectError(ErrorKind::Argument, "效果配置稳定 ID 为空或重复。", [&] { store.Add("Poison.I", Slow{}); });
    ExpectError(ErrorKind::InvalidOperation, "效果配置类型已注册：Poison", [&] { store.Register<Poison>(); });
    ExpectError(ErrorKind::KeyNotFound, "效果配置类型未注册：int", [&] { store.Add("X", 1); });
    store.Seal();
    store.Seal();
    // The id is unused and Slow is registered, so only the seal can be the reason.
    ExpectError(ErrorKind::InvalidOperation, "效果配置目录已封存。", [&] { store.Add("New", Slow{}); });
}

}  // namespace
}  // namespace game
