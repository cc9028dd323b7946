/*
 * Checks how AttributeSet works out float values from a base, modifiers and limits, and how it
 * reports changes. The fixture registers four attributes, seals the catalog and builds the set
 * with a fake callback world, so a test starts with empty attributes. Tests then change bases and
 * modifiers and compare the values, the debug text or what listeners of the changed event heard
 * with results that can be followed by hand. The last test checks the set against a simple sorted
 * list over 5000 random steps.
 */
#include "combat/ability_system/attributes/attribute_set.h"

#include "combat/ability_system/callback_world_fake.h"
#include "combat/ability_system/error_expectations.h"
#include "engine/base/random.h"

#include <gtest/gtest.h>

#include <map>

namespace game {
namespace {

using engine::ErrorKind;
using Operation = AttributeModifierOperation;
using Change = const GameplayAttributeChange&;

// Far beyond the sums built here, so the definition's range doesn't cut them and a test sees the
// bare formula.
constexpr float kHuge = 1e9f;
const EffectHandle kEffect(0, 1);

struct Attributes : testing::Test {
    Attributes() {
        // Each of the other three differs from attack in the trait its tests need: range pools its
        // percentages, slow divides by a negative base percentage, and factor has a narrow range
        // and a floor of 0.1 for its percentage factor.
        attack = catalog.Register({"Combat.Attack", -kHuge, kHuge, false, 0, false});
        range = catalog.Register({"Combat.Range", -kHuge, kHuge, true, 0, false});
        slow = catalog.Register({"Combat.Slow", -kHuge, kHuge, false, 0, true});
        factor = catalog.Register({"Combat.Factor", 0, 100, false, 0.1f, false});
        catalog.Seal();
        set.emplace(catalog, 4, &world);
    }
    // Passes an empty previous handle, so each modifier starts a chain of its own. The default key
    // is not stable, which means order of arrival matters for such modifiers.
    ModifierHandle Add(GameplayAttributeId attribute, Operation operation, float magnitude,
                       std::int32_t priority = 0, GameplayModifierOrderKey key = {},
                       EffectHandle owner = kEffect) {
        return set->AddModifier({attribute, operation, magnitude, priority}, owner, {}, key);
    }
    // With base 100 this gives 120 after the base addition. An ordinary attribute then reaches
    // (120 × 1.5 + 10) × 1.25 = 237.5.
    void AddWorkedExample(GameplayAttributeId attribute) {
        set->SetBaseValue(attribute, 100);
        Add(attribute, Operation::BaseValueAdd, 20);
        Add(attribute, Operation::BasePercentAdd, 0.5f);
        Add(attribute, Operation::FlatAdd, 10);
        Add(attribute, Operation::PercentAdd, 0.25f);
    }

    GameplayAttributeCatalog catalog;
    GameplayAttributeId attack, range, slow, factor;
    FakeCallbackWorld world;
    // Optional because the set can be built only after the constructor body has filled and sealed
    // the catalog. Declared last, it is destroyed before the world and catalog it was given.
    std::optional<AttributeSet> set;
};

// The same modifiers give range 220, not 237.5: both percentages are pooled and the flat part
// stays unscaled, 120 × (1 + 0.5 + 0.25) + 10. Multiply scales the whole sum in both cases.
TEST_F(Attributes, FormulaSumsUpInItsOrder) {
    AddWorkedExample(attack);
    EXPECT_EQ(set->GetCurrentValue(attack), 237.5f);
    Add(attack, Operation::Multiply, 2);
    EXPECT_EQ(set->GetCurrentValue(attack), 475);
    AddWorkedExample(range);
    EXPECT_EQ(set->GetCurrentValue(range), 220);
    Add(range, Operation::Multiply, 2);
    EXPECT_EQ(set->GetCurrentValue(range), 440);
}

TEST_F(Attributes, NegativeBasePercentDividesWhereTheRuleSaysSo) {
    // For slow, -0.5 turns into a division by 1 + 0.5, so 120 becomes 80. For attack it is a plain
    // factor of 0.5, which gives 60.
    for (const auto& [attribute, expected] : {std::pair(slow, 80.0f), std::pair(attack, 60.0f)}) {
        set->SetBaseValue(attribute, 120);
        Add(attribute, Operation::BasePercentAdd, -0.5f);
        EXPECT_EQ(set->GetCurrentValue(attribute), expected);
    }
}

TEST_F(Attributes, BoundsAndOverrides) {
    set->SetBaseValue(factor, 60);
    // 1 - 2 would be a factor of -1. The floor in the definition raises it to 0.1, so the result
    // is 6 and not a negative value cut to 0.
    Add(factor, Operation::PercentAdd, -2);
    EXPECT_EQ(set->GetCurrentValue(factor), 60 * 0.1f);
    // The limits cross on purpose. The lower one is applied first, 6 to 50, then the upper one, 50
    // to 40, so the upper limit wins.
    Add(factor, Operation::ClampMinimum, 50);
    Add(factor, Operation::ClampMaximum, 40);
    EXPECT_EQ(set->GetCurrentValue(factor), 40);
    // The lowest possible priority counts as no override at all, so the value stays at 40.
    Add(factor, Operation::Override, 1, std::numeric_limits<std::int32_t>::min());
    EXPECT_EQ(set->GetCurrentValue(factor), 40);
    EXPECT_EQ(set->CaptureDebug(factor).steps[3],
              "无生效覆盖；优先级 int.MinValue 的覆盖不生效（当前聚合规则）");
    Add(factor, Operation::Override, 2, 3);
    Add(factor, Operation::Override, 3, 3);
    EXPECT_EQ(set->GetCurrentValue(factor), 3) << "the later one wins";
    // Within priority 3 the stable key decides, not arrival: b sorts after a, and both sort after
    // the empty key of the modifier added last.
    Add(factor, Operation::Override, 4, 3, {"b", "rule", 0});
    Add(factor, Operation::Override, 5, 3, {"a", "rule", 0});
    Add(factor, Operation::Override, 6, 3);
    EXPECT_EQ(set->GetCurrentValue(factor), 4) << "the greatest stable key wins";
    // 700 wins by priority and skips the ClampMaximum of 40, but is still cut to the definition's
    // 100.
    Add(factor, Operation::Override, 700, 5);
    EXPECT_EQ(set->GetCurrentValue(factor), 100) << "the definition's range holds for overrides too";
}

TEST_F(Attributes, TheSnapshotShowsEveryStep) {
    AddWorkedExample(attack);
    Add(attack, Operation::Override, 7, 2, {"unit", "rule", 0});
    // The arguments are the lower and upper limit, the base that the bonus is measured from, and
    // the largest bonus. The override's 7 is 6 above the base of 1, the bonus is cut to 5, and 1 +
    // 5 = 6.
    set->SetFinalLimits(attack, {0, 1000, 1, 5});
    const GameplayAttributeDebugSnapshot snapshot = set->CaptureDebug(attack);
    EXPECT_EQ(snapshot.steps,
              (std::vector<std::string>{
                  "有效基础 = 100 + 基础加值 20 = 120",
                  "(有效基础 120 × (1 + 基础百分比 0.5) + 固定加值 10) × 总百分比系数 1.25 × 乘法 1",
                  "先下限 -Infinity，再上限 Infinity",
                  "覆盖 7，优先级 2，稳定键 unit/rule/0；同优先级取稳定键最大项",
                  "定义限幅 [-1E+09, 1E+09] → 7",
                  "单位静态限幅 [0, 1000]；限幅前 7",
                  "额外加成：7 - 定义基础 1 = 6；额外加成上限 5",
                  "单位最终值 → 6",
              }));
    EXPECT_EQ(snapshot.modifiers.size(), 5u);
    EXPECT_EQ(snapshot.currentValue, 6);
    // A base passed to CaptureDebug stands in for the stored 100 in that snapshot.
    EXPECT_EQ(set->CaptureDebug(attack, 50.0f).baseValue, 50);
}

// Floats that don't add up the same in another order.
TEST_F(Attributes, StableModifiersGiveTheSameLastBitInAnyOrderOfArrival) {
    const float magnitudes[] = {1e8f, 3.3f, -1e8f, 0.7f};
    const char* sources[] = {"a", "b", "c", "d"};
    // Must start sorted, as next_permutation stops after the last ordering. From here it visits
    // all 24.
    std::vector<int> order{0, 1, 2, 3};
    const float expected = ((1e8f + 3.3f) + -1e8f) + 0.7f;
    do {
        set->Reset();
        for (const int i : order) Add(attack, Operation::FlatAdd, magnitudes[i], 0, {sources[i], "rule", 0});
        EXPECT_EQ(set->GetCurrentValue(attack), expected);
        set->Validate();
    } while (std::next_permutation(order.begin(), order.end()));
    // Those without a key come first, the latest in front.
    set->Reset();
    Add(attack, Operation::FlatAdd, 3.3f, 0, {"a", "rule", 0});
    Add(attack, Operation::FlatAdd, -1e8f);
    Add(attack, Operation::FlatAdd, 1e8f);
    // The two large values cancel before 3.3 is added. Were the keyed modifier summed first, its
    // 3.3 would be lost in -1e8 and the result would be 0.
    EXPECT_EQ(set->GetCurrentValue(attack), 3.3f);
}

TEST_F(Attributes, AStableKeyCountsOncePerAttribute) {
    const GameplayModifierOrderKey key{"unit", "rule", 1};
    Add(attack, Operation::FlatAdd, 5, 0, key);
    ExpectError(ErrorKind::InvalidOperation, "目标属性已存在稳定贡献：unit/rule/1",
                [&] { Add(attack, Operation::FlatAdd, 7, 0, key); });
    // The same key is free on another attribute. The rejected addition above left no trace, which
    // is why attack stays at 5 and two modifiers are counted.
    Add(range, Operation::FlatAdd, 7, 0, key);
    EXPECT_EQ(set->GetCurrentValue(attack), 5);
    EXPECT_EQ(set->ActiveModifierCount(), 2);
    set->Validate();
}

TEST_F(Attributes, AnEffectsModifiersLeaveTogetherAndOldHandlesDoNothing) {
    // Each AddModifier call receives the previous head and returns the new one, so the last handle
    // stands for all three modifiers, across both attributes.
    ModifierHandle head;
    set->RunTransaction([&] {
        for (const auto attribute : {attack, range, attack})
            head = set->AddModifier({attribute, Operation::FlatAdd, 1}, kEffect, head, {});
    });
    Add(attack, Operation::FlatAdd, 10);
    EXPECT_EQ(set->GetCurrentValue(attack), 12);
    set->RemoveModifierChain(head);
    EXPECT_EQ(set->GetCurrentValue(attack), 10);
    EXPECT_EQ(set->GetCurrentValue(range), 0);
    Add(range, Operation::FlatAdd, 3);
    // The chain is already gone, so this must leave alone the modifier added since then.
    set->RemoveModifierChain(head);
    EXPECT_EQ(set->GetCurrentValue(range), 3);
    set->Validate();
}

// The stored state gives 100 × 1.5 + 10 = 160. Each question works on a variation of it, and the
// unchanged value and version at the end prove that none was written back.
TEST_F(Attributes, QuestionsStoreNothing) {
    set->SetBaseValue(attack, 100);
    const EffectHandle first(1, 1), second(2, 1);
    Add(attack, Operation::FlatAdd, 10, 0, {}, first);
    Add(attack, Operation::BasePercentAdd, 0.5f, 0, {}, second);
    const auto version = set->CommittedVersion();
    EXPECT_EQ(set->GetCurrentValueWithBase(attack, 200), 310);
    // The shot brings 5 flat and 0.5 base percentage of its own: 100 × (1 + 0.5 + 0.5) + 10 + 5 =
    // 215.
    EXPECT_EQ(set->GetCurrentValueForShot(attack, 5, 0.5f), 215);
    // The candidate 1 replaces the 0.5 of the second effect and isn't added to it: 100 × 2 + 10 =
    // 210.
    EXPECT_EQ(set->GetCurrentValueWithCandidate(attack, second, 1), 210);
    EXPECT_EQ(set->GetCurrentValueWithoutEffect(attack, first), 150);
    // An empty effect handle matches no modifier, so nothing is left out.
    EXPECT_EQ(set->GetCurrentValueWithoutEffect(attack, {}), 160);
    EXPECT_EQ(set->GetCurrentValueWithoutEffects(attack, {{first, second}}), 100);
    EXPECT_EQ(set->GetModifierTotal(attack, Operation::FlatAdd), 10);
    EXPECT_EQ(set->GetCurrentValue(attack), 160);
    EXPECT_EQ(set->CommittedVersion(), version);
}

TEST_F(Attributes, FinalLimitsCapTheBonus) {
    set->SetBaseValue(attack, 300);
    // A base of 300 is a bonus of 200 over the reference 100. It is cut to 50, which gives 150,
    // although 300 lies well within 0 to 1000.
    set->SetFinalLimits(attack, {0, 1000, 100, 50});
    EXPECT_EQ(set->GetCurrentValue(attack), 150);
    EXPECT_EQ(set->ClampFinalValue(attack, 120), 120);
    // An infinite bonus limit switches the cap off and leaves the plain range.
    set->SetFinalLimits(attack, {0, 1000, 100, std::numeric_limits<float>::infinity()});
    EXPECT_EQ(set->GetCurrentValue(attack), 300);
    set->SetFinalLimits(attack, {0, 10, 0, 5});
    set->ClearFinalLimits();
    EXPECT_EQ(set->GetCurrentValue(attack), 300);
    ExpectError(ErrorKind::Argument, "单位属性边界无效。", [] { GameplayAttributeLimits(0, NAN, 0, 0); });
    ExpectError(ErrorKind::Argument, "单位属性边界无效。", [] { GameplayAttributeLimits(0, 1, 0, -1); });
}

TEST_F(Attributes, ATransactionTellsOnceAtItsOutermostEnd) {
    std::vector<float> heard;
    const auto subscription =
        set->changed.Subscribe([&](Change change) { heard.push_back(change.currentValue); });
    set->RunTransaction([&] {
        set->SetBaseValue(attack, 5);
        // Ending the inner transaction commits nothing. Readers still get the old 0, and listeners
        // later hear 7 alone, without the 5 in between.
        set->RunTransaction([&] { set->SetBaseValue(attack, 7); });
        EXPECT_EQ(set->GetCurrentValue(attack), 0);
        EXPECT_FALSE(set->IsCommitted());
        ExpectError(ErrorKind::InvalidOperation, "属性尚未提交，不能混合采集有效值与来源。",
                    [&] { set->CaptureDebug(attack); });
    });
    EXPECT_EQ(heard, std::vector{7.0f});
    EXPECT_EQ(set->CommittedVersion(), 1);
    // Writing the same base again still counts as a commit, so the version rises, but listeners
    // hear nothing because the value didn't change.
    set->SetBaseValue(attack, 7);
    EXPECT_EQ(heard.size(), 1u);
    EXPECT_EQ(set->CommittedVersion(), 2);
    // A transaction that is left by an exception must still close, or the set would stay
    // uncommitted and the world busy.
    ExpectError(ErrorKind::Argument, "inside",
                [&] { set->RunTransaction([] { engine::ThrowArgument("inside"); }); });
    EXPECT_TRUE(set->IsCommitted() && world.IsIdle());
}

TEST_F(Attributes, ListenersMayChangeTheSetWhileTheyHear) {
    std::string log;
    const auto subscription = set->changed.Subscribe([&](Change change) {
        // Cuts off the seven characters of "Combat." to keep the log short.
        log += catalog.Get(change.attribute).assetId.substr(7) + "=" +
               std::to_string(static_cast<int>(change.currentValue)) + " ";
        if (change.attribute == attack && change.currentValue < 3) {
            // All values of a pass are in place before the first of them is told.
            EXPECT_EQ(set->GetCurrentValue(range), 10);
            set->SetBaseValue(slow, change.currentValue);
            set->SetBaseValue(attack, change.currentValue + 1);
            // Writes made while listening wait for the next pass, so slow still holds the value of
            // the pass before.
            EXPECT_EQ(set->GetCurrentValue(slow), change.currentValue - 1);
        }
        // Submitted work must wait until the set has settled. Six changes are told, so six bars
        // follow in the log, after the last change.
        world.Submit([&] { log += set->IsCommitted() ? "| " : "unsettled "; });
    });
    set->RunTransaction([&] {
        set->SetBaseValue(attack, 1);
        set->SetBaseValue(range, 10);
    });
    EXPECT_EQ(log, "Attack=1 Range=10 Slow=1 Attack=2 Slow=2 Attack=3 | | | | | | ");
    // The passes started by listeners belong to the same commit, so the version rises once.
    EXPECT_EQ(set->CommittedVersion(), 1);
}

TEST_F(Attributes, AFailingListenerStopsNobody) {
    int heard = 0;
    const auto failing = set->changed.Subscribe([&](Change) { engine::ThrowArgument("first"); });
    const auto second = set->changed.Subscribe([&](Change change) {
        ++heard;
        if (change.attribute == range) engine::ThrowArgument("later");
    });
    // The second listener hears both changes although the first one throws each time. The caller
    // gets the earliest failure, and the one thrown later for range doesn't replace it.
    ExpectError(ErrorKind::Argument, "first", [&] {
        set->RunTransaction([&] {
            set->SetBaseValue(attack, 1);
            set->SetBaseValue(range, 1);
        });
    });
    EXPECT_EQ(heard, 2);
    EXPECT_TRUE(set->IsCommitted() && world.IsIdle());
    EXPECT_EQ(set->CommittedVersion(), 1);
}

TEST_F(Attributes, ResetForgetsEverythingButTheAgeOfItsHandles) {
    const ModifierHandle old = Add(attack, Operation::FlatAdd, 5);
    set->SetFinalLimits(attack, {0, 1, 0, 1});
    // Reset must tell nobody and must also drop its listeners, else the modifier added afterwards
    // would reach this one.
    const auto subscription = set->changed.Subscribe([](Change) { FAIL(); });
    set->Reset();
    EXPECT_EQ(set->GetCurrentValue(attack), 0);
    EXPECT_EQ(set->ActiveModifierCount(), 0);
    Add(attack, Operation::FlatAdd, 7);
    // The old handle must not match the modifier added after the reset. The value of 7 also shows
    // that the upper limit of 1 is gone.
    set->RemoveModifierChain(old);
    EXPECT_EQ(set->GetCurrentValue(attack), 7);
    set->Validate();
}

// Against a plain model that keeps all modifiers in one sorted list.
TEST_F(Attributes, RandomChangesMatchASimpleModel) {
    struct Entry {
        GameplayModifierOrderKey key;
        int arrival;
        float magnitude;
        ModifierHandle handle;
    };
    std::vector<Entry> model;
    engine::Random random(7);
    for (int step = 0; step < 5000; ++step) {
        // About two steps in five remove something, so the list grows slowly while removals from
        // any place in it stay frequent. The upper bound of Range is exclusive for integers, as
        // the index below needs.
        if (!model.empty() && random.Range(0, 5) < 2) {
            const auto victim = model.begin() + random.Range(0, static_cast<int>(model.size()));
            set->RemoveModifierChain(victim->handle);
            model.erase(victim);
        } else {
            GameplayModifierOrderKey key;
            if (random.Range(0, 2)) key = {"unit", "rule", random.Range(0, 1000)};
            const bool isTaken =
                key.IsStable() &&
                std::any_of(model.begin(), model.end(), [&](const Entry& entry) { return entry.key == key; });
            // The set refuses a stable key that the attribute already holds, so the model must
            // skip it.
            if (isTaken) continue;
            const float magnitude = random.Range(-1000.0f, 1000.0f);
            model.push_back({key, step, magnitude, Add(attack, Operation::FlatAdd, magnitude, 0, key)});
        }
        std::sort(model.begin(), model.end(), [](const Entry& a, const Entry& b) {
            // Equal keys can only be empty ones here, and among those the latest comes first.
            // Empty keys sort before stable ones, as in the set.
            return a.key == b.key ? a.arrival > b.arrival : a.key < b.key;
        });
        float sum = 0;
        for (const Entry& entry : model) sum += entry.magnitude;
        // Compared exactly, since the same floats added in the same order must give the same bits.
        ASSERT_EQ(set->GetCurrentValue(attack), sum) << "after step " << step;
    }
    set->Validate();
}

}  // namespace
}  // namespace game
