// A small fight, as the game will play it: through abilities, hits and effects together.

#include "combat/ability_system/abilities/ability_context.h"
#include "combat/ability_system/diagnostics/gameplay_diagnostics.h"
#include "combat/ability_system/test_world.h"

#include <gtest/gtest.h>

namespace game {
namespace {

// Waits until its owner is hit, gathers strength for two seconds, and strikes back.
class Counterstrike final : public GameplayAbility {
public:
    explicit Counterstrike(std::string& log) : log_(log) {}
    // The loop has no exit of its own, so the execution ends only from outside, as when its owner
    // dies. No event wait is open between a hit and its strike, so a hit landing in those two
    // seconds starts no strike of its own.
    engine::Task<void> ActivateAsync(AbilityContext context, engine::CancellationToken token) override {
        for (;;) {
            auto wait = context.Tasks().WaitGameplayEventAsync(context.executionScope,
                                                               GameplayEventType::DamageCommitted, 0, token);
            const GameplayEvent hit = co_await wait;
            log_ += "hit ";
            auto strength = context.Tasks().WaitDelayAsync(2, token);
            co_await strength;
            log_ += "strike ";
            GameplayDamageRequest strike;
            strike.source = context.Owner();
            strike.target = hit.source;
            // Twice what landed: a hit of 10 is answered with 20.
            strike.baseDamage = hit.value * 2;
            context.Commands().SubmitDamage(strike);
        }
    }

private:
    std::string& log_;
};

// Hurts its owner once a second for each stack.
class Poison final : public GameplayEffectLogic {
public:
    void OnPeriodic(const Context& context) override {
        // The effect must still be active while its tick runs, as the result is used without a
        // null test. Its fields are copied into the request before the damage is submitted.
        const ActiveGameplayEffect& poison = *context.target->TryGetActiveEffect(context.effect);
        GameplayDamageRequest damage;
        damage.source = poison.source.entity;
        damage.target = context.target->Owner();
        damage.effect = context.effect;
        // With magnitude 7, one stack costs 7 a tick and three stacks 21.
        damage.baseDamage = poison.magnitude * static_cast<float>(poison.stackCount);
        damage.flags = GameplayEventFlags::Periodic;
        context.Commands().SubmitDamage(damage);
    }
};

struct Fight : testing::Test {
    // Must stay above the tag, which is initialized from it.
    TestWorld test;
    std::string log;
    GameplayTagId poisoned = test.Tag("State.Poisoned");
    EffectRuntimeId poison;
    AbilityRuntimeId counterstrike;
    std::shared_ptr<AbilitySystemComponent> tower, enemy;

    void SetUp() override {
        GameplayEffectDefinitionBuilder effect;
        effect.assetId = "Test.Poison";
        effect.durationType = GameplayEffectDurationType::Duration;
        effect.duration = 3;
        effect.period = 1;
        effect.grantedTags = {poisoned};
        effect.effectTags = {poisoned};
        // Takes a quarter off: a base of 20 reads 15 while the poison lasts.
        effect.modifiers = {{test.power, AttributeModifierOperation::PercentAdd, -0.25f}};
        effect.logic = std::make_shared<Poison>();
        poison = test.Register(effect);
        GameplayAbilityDefinitionBuilder ability;
        ability.assetId = "Test.Counterstrike";
        ability.executionPolicy = GameplayAbilityExecutionPolicy::Passive;
        ability.logic = std::make_shared<Counterstrike>(log);
        counterstrike = test.Register(ability);
        test.Start();
        // The order matters: the tower gets entity index 0 and the enemy 1, and the text test asks
        // for index 1.
        tower = test.AddUnit();
        enemy = test.AddUnit(50);
        for (const auto& unit : {tower, enemy}) unit->Attributes().SetBaseValue(test.power, 20);
        const GameplaySource source(enemy->Owner(), 0, 0);
        // A passive ability is not left to start by itself here. Once activated it is already
        // waiting when a test lands its first hit.
        enemy->ActivateAbility(
            enemy->GrantAbility({.abilityRuntimeId = counterstrike, .source = source, .level = 1}));
    }
    void Strike(float damage) { test.world->SubmitDamage(TestWorld::Hit(*tower, *enemy, damage)); }
    std::int64_t Health(const AbilitySystemComponent& unit) { return test.combat->health[unit.Owner()]; }
};

// The enemy has 50 health. The first 10 is answered after two seconds, the second 10 leaves 30,
// and the 100 then kills it one second into the next wait.
TEST_F(Fight, AbilityWaitsStrikesBackAndEndsWithItsOwner) {
    Strike(10);
    test.Advance(1);
    EXPECT_EQ(Health(*tower), 100);
    test.Advance(1);
    EXPECT_EQ(Health(*tower), 80);
    Strike(10);
    test.Advance(1);
    Strike(100);
    EXPECT_FALSE(enemy->IsOperational());
    EXPECT_EQ(enemy->ActiveExecutionCount(), 0);
    // Far more than the one second left of the delay, so a strike that outlived its owner would
    // show in the log and in the tower's health.
    test.Advance(5);
    EXPECT_EQ(log, "hit strike hit ");
    EXPECT_EQ(Health(*tower), 80);
    EXPECT_TRUE(test.log->failures.empty());
}

TEST_F(Fight, PoisonTicksTwiceAndExpires) {
    GameplayEffectSpec spec = TestWorld::Spec(poison, *tower);
    spec.magnitude = 7;
    enemy->ApplyEffect(spec);
    EXPECT_TRUE(enemy->Tags().HasTag(poisoned));
    // From 50, ticks of 7 at one and two seconds leave 43 and 36. At three seconds the poison
    // expires without a third tick.
    const std::int64_t healthAfter[] = {43, 36, 36};
    for (const std::int64_t health : healthAfter) {
        test.Advance(1);
        EXPECT_EQ(Health(*enemy), health);
    }
    EXPECT_FALSE(enemy->Tags().HasTag(poisoned));
    EXPECT_EQ(enemy->ActiveEffectCount(), 0);
    // The modifier goes with the effect, so power is back at its base.
    EXPECT_EQ(enemy->Attributes().GetCurrentValue(test.power), 20);
}

TEST_F(Fight, OneUnitReadsAsText) {
    // Turned on before anything worth recording. Task records cover only waits begun afterwards,
    // so the delay started by the hit is listed and the event wait opened in SetUp is not.
    test.world->Rejections().SetEnabled(true);
    test.world->TaskDiagnostics().SetEnabled(true);
    // Moves the clock off zero, so that world time, 1.500 at the end, differs from the poison's
    // age of 0.5, which leaves 2.500 of its 3 seconds.
    test.Advance(1);
    enemy->ApplyEffect(TestWorld::Spec(poison, *tower));
    Strike(10);
    test.Advance(0.5);
    // No such ability was granted; this makes the InvalidHandle line at the end of the report.
    enemy->ActivateAbility({9, 9});
    std::vector<std::string> lines;
    GameplayDiagnostics::CaptureEntity(*test.world, 1, lines);
    const std::string world = std::to_string(test.world->Id());
    std::string text;
    // Taken by value, as it is edited. "Entity(" has 7 characters, so the number starts at + 7,
    // and the search ends because a replaced number no longer matches.
    for (std::string line : lines) {
        // The world's number depends on the tests before this one.
        for (std::size_t at; (at = line.find("Entity(" + world + ":")) != line.npos;)
            line.replace(at + 7, world.size(), "W");
        text += line + "\n";
    }
    // Compared as a whole: a changed word, number or order of lines in the report must be changed
    // here too.
    EXPECT_EQ(text, R"(Entity(W:1:1) GAS时间=1.500 Operational=True 属性版本=2 资源版本=0
AbilitySet=0 Ability=1 Execution=1 Listener=0 Cue=0
Test.Power: Base=20 Current=15
有效基础 = 20 + 基础加值 0 = 20
(有效基础 20 × (1 + 基础百分比 0) + 固定加值 0) × 总百分比系数 0.75 × 乘法 1
先下限 -Infinity，再上限 Infinity
无生效覆盖；优先级 int.MinValue 的覆盖不生效（当前聚合规则）
定义限幅 [0, 1000000] → 15
  PercentAdd -0.25 Priority=0 Order=运行期施加序号 Sequence=1 GE=Effect(0:4)
Test.Mana: Base=0 Current=0 Version=0
当前资源的精确提交值；不从汇总属性减历史伤害重算。
Test.Poison Effect(0:4) 层数=1 强度=1 等级=0 抑制=False 剩余=2.500
来源=Entity(W:0:1) StableId= Type=0 Provider=0
逻辑 game::(anonymous namespace)::Poison；自定义状态 无（未展开）
叠层 Target；时长刷新 OnSuccessfulApplication；周期刷新 Never；来源失效 Keep
本阶段未读取自定义状态中的来源拆分，GE 汇总来源不代表全部贡献；持久化状态未声明
施加条件：空查询
持续条件：空查询
移除条件：空查询
阻止条件：空查询
授予标签 State.Poisoned
效果标签 State.Poisoned
配置修饰 Test.Power PercentAdd -0.25 优先级=0；实际幅度见属性页
Tag State 显式=0 层级=1 Loose=0 GE=0 其他/执行期=0 免疫显式=0 免疫层级=0
Tag State.Poisoned 显式=1 层级=1 Loose=0 GE=1 其他/执行期=0 免疫显式=0 免疫层级=0
任务仅记录启用后启动的等待；没有记录不代表没有任务。拒绝记录为 World 范围。瞬时与已移除 GE 历史尚未接入。
Task Delay Execution=Execution(0:2) Elapsed=0.500
1.500 Ability Ability(9:9) Owner=Entity(W:1:1) Rejected=InvalidHandle
)");
}

}  // namespace
}  // namespace game
