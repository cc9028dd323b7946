/*
 * Checks tag registration, counted containers, upward coverage and queries against one small
 * sealed catalog. The fixture builds that catalog anew for each test, and the tests then create
 * their own containers and, where world operations matter, a fake callback world. Expected error
 * texts are compared too, so rewording a message means changing it here.
 */
#include "combat/ability_system/callback_world_fake.h"
#include "combat/ability_system/error_expectations.h"
#include "combat/ability_system/tags/tag_catalog.h"
#include "combat/ability_system/tags/tag_container.h"
#include "combat/ability_system/tags/tag_query.h"

#include <gtest/gtest.h>

namespace game {
namespace {

using engine::ErrorKind;

// Registering "State.Debuff.Frozen" first gives "State" id 1, "State.Debuff" id 2 and the full
// name id 3. The second call therefore finds id 2 already there. Sealing has to follow the last
// registration and come before any container is built.
struct Tags : testing::Test {
    Tags() {
        frozen = catalog.Register("State.Debuff.Frozen");
        debuff = catalog.Register("State.Debuff");
        phase = catalog.Register("Phase");
        catalog.Seal();
    }
    GameplayTagCatalog catalog;
    GameplayTagId frozen, debuff, phase;
};

TEST_F(Tags, ParentsComeFirstAndNamesMustHoldTogether) {
    EXPECT_EQ(frozen.value, 3);
    EXPECT_EQ(debuff.value, 2);
    EXPECT_EQ(catalog.GetName(GameplayTagId(1)), "State");
    const auto lineage = catalog.GetLineage(frozen);
    EXPECT_EQ(std::vector(lineage.begin(), lineage.end()),
              (std::vector{GameplayTagId(3), GameplayTagId(2), GameplayTagId(1)}));
    EXPECT_TRUE(catalog.IsSameOrChild(debuff, frozen));
    EXPECT_FALSE(catalog.IsSameOrChild(frozen, debuff));
    for (const char* name : {"", " ", ".A", "A.", "A..B"})
        ExpectError(ErrorKind::Argument, "Gameplay Tag 必须是以点分隔的非空层级名称。",
                    [&] { GameplayTagCatalog().Register(name); });
    ExpectError(ErrorKind::InvalidOperation, "GameplayTagCatalog 已封存，不能继续注册标签。",
                [&] { catalog.Register("New"); });
    ExpectError(ErrorKind::KeyNotFound, "Gameplay Tag 未注册：state", [&] { catalog.Resolve("state"); });
    // The fixture's catalog is sealed already, so the lineage error needs a fresh, open one.
    GameplayTagCatalog open;
    const GameplayTagId tag = open.Register("A");
    ExpectError(ErrorKind::InvalidOperation, "GameplayTagCatalog 必须先封存再创建运行时容器。",
                [&] { open.GetLineage(tag); });
}

TEST_F(Tags, CountsEachAdditionAndItsParents) {
    FakeCallbackWorld world;
    GameplayTagContainer tags(catalog, &world);
    std::string log;
    bool wasBusy = true;
    const auto subscription = tags.changed.Subscribe([&](const GameplayTagChange& change) {
        log += std::to_string(change.previousCount) + ">" + std::to_string(change.currentCount) + " ";
        // Stays true only if every call found the world busy, so one idle call is enough to fail
        // the test.
        wasBusy = wasBusy && !world.IsIdle();
    });
    tags.AddTag(frozen);
    tags.AddTag(frozen);
    EXPECT_TRUE(tags.RemoveTag(frozen));
    // The debuff is present only through its child. Its exact count is 0, so nothing is removed
    // and the log gets no entry.
    EXPECT_FALSE(tags.RemoveTag(debuff));
    EXPECT_FALSE(tags.RemoveTag(GameplayTagId(99)));
    EXPECT_EQ(log, "0>1 1>2 2>1 ");
    EXPECT_TRUE(wasBusy);
    EXPECT_TRUE(tags.HasTag(frozen) && tags.HasTag(debuff) && tags.HasTag(GameplayTagId(1)));
    EXPECT_EQ(tags.ReadDebugCounts(debuff).explicitCount, 0);
    EXPECT_EQ(tags.ExplicitTagCount(), 1);
    // One addition is still in place here, so an event from Clear would show up in the log below.
    tags.Clear();
    EXPECT_FALSE(tags.HasTag(debuff));
    EXPECT_EQ(log, "0>1 1>2 2>1 ");
}

TEST_F(Tags, CoverageLooksUpwards) {
    GameplayTagContainer immunities(catalog);
    immunities.AddTag(debuff);
    // Frozen is covered because its parent was added; phase alone is not, as the last line shows.
    EXPECT_TRUE(immunities.CoversAny({{phase, frozen}}));
    EXPECT_FALSE(immunities.HasTag(frozen));
    EXPECT_FALSE(immunities.CoversAny({{phase}}));
}

TEST_F(Tags, FailingListenerLeavesTheCountAndTheWorldInOrder) {
    FakeCallbackWorld world;
    GameplayTagContainer tags(catalog, &world);
    const auto subscription =
        tags.changed.Subscribe([](const GameplayTagChange&) { engine::ThrowArgument("no"); });
    ExpectError(ErrorKind::Argument, "no", [&] { tags.AddTag(phase); });
    // The count changes before listeners run, so the addition stands although the call threw.
    EXPECT_TRUE(tags.HasTag(phase));
    EXPECT_TRUE(world.IsIdle());
}

TEST_F(Tags, QueriesAskForAllAnyAndNone) {
    GameplayTagContainer tags(catalog);
    tags.AddTag(frozen);
    // The repeated id is dropped and the rest sorted, which leaves ids 2 and 3 with debuff in
    // front.
    const GameplayTagQuery query({frozen, frozen, debuff});
    EXPECT_EQ(query.All().size(), 2u);
    EXPECT_EQ(query.All()[0], debuff);
    EXPECT_TRUE(query.Matches(tags));
    // The first demand holds, but phase is not carried, so the "any" part fails the whole query.
    EXPECT_FALSE(GameplayTagQuery({frozen}, {phase}).Matches(tags));
    EXPECT_TRUE(GameplayTagQuery({}, {phase, debuff}).Matches(tags));
    // Debuff was never added itself; carrying its child is enough to break a "none" demand.
    EXPECT_FALSE(GameplayTagQuery({}, {}, {debuff}).Matches(tags));
    EXPECT_TRUE(GameplayTagQuery::Empty().Matches(tags));
    ExpectError(ErrorKind::Argument, "GameplayTagQuery 不能包含无效标签。",
                [] { GameplayTagQuery({}, {}, {GameplayTagId()}); });
    std::vector<std::string> lines;
    GameplayTagQuery({frozen}, {}, {phase}).CopyDebugDescription("条件", catalog, lines);
    GameplayTagQuery().CopyDebugDescription("条件", catalog, lines);
    EXPECT_EQ(lines,
              (std::vector<std::string>{"条件 All State.Debuff.Frozen", "条件 None Phase", "条件：空查询"}));
}

}  // namespace
}  // namespace game
