/*
 * Tests what the diagnostics may read, when, and how it adds up. The fixture runs a world with one
 * unit under one infinite effect, whose known tags and modifier give the numbers that the tests
 * expect. They cover refusal in the middle of an operation, the sources of tag counts, the limited
 * history of refusals and the list of live worlds.
 */
#include "combat/ability_system/diagnostics/debug_registry.h"
#include "combat/ability_system/diagnostics/gameplay_diagnostics.h"
#include "combat/ability_system/error_expectations.h"
#include "combat/ability_system/test_world.h"

namespace game {
namespace {

struct Diagnostics : testing::Test {
    TestWorld test;
    std::shared_ptr<AbilitySystemComponent> unit;
    // Uses `test`, which therefore has to be declared before it. It also runs before SetUp(), and
    // so before the world starts.
    GameplayTagId marked = test.Tag("Marked");
    EffectRuntimeId effect;

    void SetUp() override {
        GameplayEffectDefinitionBuilder builder;
        builder.assetId = "Test.Effect";
        builder.durationType = GameplayEffectDurationType::Infinite;
        // The same tag twice, so that one effect accounts for two grants in the tag test.
        builder.grantedTags = {marked, marked};
        builder.modifiers = {{test.power, AttributeModifierOperation::FlatAdd, 1}};
        effect = test.Register(builder);
        test.Start();
        unit = test.AddUnit();
        unit->ApplyEffect(TestWorld::Spec(effect, *unit));
    }
    std::vector<std::string> Text(std::int32_t slot) {
        // The old line has to vanish: CaptureEntity() replaces the contents.
        std::vector<std::string> lines{"old"};
        GameplayDiagnostics::CaptureEntity(*test.world, slot, lines);
        return lines;
    }
};

TEST_F(Diagnostics, ReadOnlyAtASafePoint) {
    GameplayAbilitySystemWorld& world = *test.world;
    // One entry to begin with, to show that a refused capture leaves the caller's list alone.
    std::vector<EntityHandle> entities{EntityHandle()};
    // Inside an operation the world isn't at a safe point, so the Try functions come back empty
    // and Capture() throws.
    world.RunOperation([&] {
        EXPECT_FALSE(GameplayDiagnostics::TryCaptureEntity(world, unit->Owner()));
        EXPECT_FALSE(GameplayDiagnostics::TryCaptureAttribute(world, unit->Owner(), test.power));
        EXPECT_FALSE(GameplayDiagnostics::TryCaptureEntities(world, entities));
        EXPECT_EQ(entities.size(), 1u);
        EXPECT_EQ(Text(0), std::vector<std::string>{"World 忙碌，保留上次快照"});
        ExpectError(engine::ErrorKind::InvalidOperation, "诊断只能在 World 安全点采样。",
                    [&] { GameplayDiagnostics::Capture(world); });
    });
    const GameplayWorldDebugSnapshot counts = GameplayDiagnostics::Capture(world);
    EXPECT_EQ(counts.entityCount, 1);
    EXPECT_EQ(counts.effectCount, 1);
    EXPECT_EQ(counts.modifierCount, 1);
    // The only unit isn't in slot 7, which so stands for an empty slot.
    EXPECT_EQ(Text(7), std::vector<std::string>{"实体不存在或已回收"});
    // An id beyond the catalog gives no snapshot rather than an error.
    EXPECT_FALSE(GameplayDiagnostics::TryCaptureAttribute(world, unit->Owner(), GameplayAttributeId(99)));
    // The effect's flat 1 has reached the current value.
    EXPECT_EQ(GameplayDiagnostics::TryCaptureAttribute(world, unit->Owner(), test.power)->currentValue, 1);
}

TEST_F(Diagnostics, TagsTellWhoHoldsThem) {
    unit->AddLooseTag(marked);
    const auto snapshot = GameplayDiagnostics::TryCaptureEntity(*test.world, unit->Owner());
    ASSERT_EQ(snapshot->tags.size(), 1u);
    const GameplayTagDebugSnapshot& tag = snapshot->tags[0];
    // One loose tag and two grants from the effect make 3, so nothing is left for Other().
    EXPECT_EQ(tag.explicitCount, 3);
    EXPECT_EQ(tag.loose, 1);
    EXPECT_EQ(tag.effects, 2);
    EXPECT_EQ(tag.Other(), 0);
    // A dead unit can still be captured, but it isn't operational and its tags are gone.
    unit->MarkDead();
    const auto dead = GameplayDiagnostics::TryCaptureEntity(*test.world, unit->Owner());
    EXPECT_FALSE(dead->operational);
    EXPECT_TRUE(dead->tags.empty());
}

// The refusals come last in a unit's snapshot. They must not take the lines before them away.
TEST_F(Diagnostics, RefusalsAreAddedToWhatIsThere) {
    test.world->Rejections().SetEnabled(true);
    // These abilities were never granted, so all 130 attempts are refused. The history keeps the
    // last 128, those with index 2 to 129.
    for (std::int32_t i = 0; i < 130; ++i) unit->ActivateAbility({i, 1});
    const auto snapshot = GameplayDiagnostics::TryCaptureEntity(*test.world, unit->Owner());
    // One fixed notice and 128 refusals. With fewer, the refusals would have replaced the notice.
    ASSERT_EQ(snapshot->diagnostics.size(), 129u);
    EXPECT_TRUE(snapshot->diagnostics[0].starts_with("任务仅记录启用后启动的等待"));
    EXPECT_NE(snapshot->diagnostics[1].find("Ability(2:1)"), std::string::npos);
    EXPECT_NE(snapshot->diagnostics[128].find("Ability(129:1)"), std::string::npos);
    std::vector<std::string> alone{"old"};
    test.world->Rejections().CopyTo(alone);
    // CopyTo() replaces the contents, unlike the append used for the snapshot: with "old" still
    // there it would be 129.
    EXPECT_EQ(alone.size(), 128u);
    test.world->Rejections().Clear();
    test.world->Rejections().SetEnabled(false);
    // Refused as well, but not recorded while the history is switched off.
    unit->ActivateAbility({1, 1});
    EXPECT_EQ(test.world->Rejections().Count(), 0);
}

TEST_F(Diagnostics, LiveWorldsAreListed) {
    // Other worlds may be alive, so the test counts from here. This fixture's world registered
    // last and has the last index.
    const std::int32_t before = GameplayDebugRegistry::WorldCount();
    EXPECT_EQ(&GameplayDebugRegistry::GetWorld(before - 1), test.world.get());
    // Disposing must take the world off the list while the fixture still holds the object.
    test.world->Dispose();
    EXPECT_EQ(GameplayDebugRegistry::WorldCount(), before - 1);
}

}  // namespace
}  // namespace game
