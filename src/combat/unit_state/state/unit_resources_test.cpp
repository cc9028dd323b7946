/*
 * Writes of health, armor and mana are checked through three channels: the completion callback,
 * the listener's events and the version. A single write is cut to its bounds, while a write of all
 * three is refused if it lies outside them. The last test holds saved resources back between
 * PrepareResourceRestore and RestoreResourceSnapshot, during which captures are refused.
 */
#include "combat/unit_state/test_units.h"

#include <limits>

namespace game {
namespace {

constexpr std::int64_t kMost = std::numeric_limits<std::int64_t>::max();

TEST(UnitResources, ValuesEndAtTheirBounds) {
    struct Case {
        UnitResource resource;
        bool additive;
        std::int64_t value, after;
    };
    // Health starts at 100 of 100, armor at 20 of 50, mana at 3. Adding the largest integer must
    // stop at the bound instead of wrapping round. Armor has no floor at 0, so -5 stays and the
    // smallest integer plus 20 is exact; mana stops at 0 and at the largest integer.
    const Case cases[] = {
        {UnitResource::Health, true, -150, 0},   {UnitResource::Health, true, kMost, 100},
        {UnitResource::Health, false, 500, 100}, {UnitResource::Armor, false, 99, 50},
        {UnitResource::Armor, false, -5, -5},    {UnitResource::Armor, true, -kMost - 1, -kMost - 1 + 20},
        {UnitResource::Mana, false, -5, 0},      {UnitResource::Mana, true, kMost, kMost},
    };
    for (const Case& each : cases) {
        TestUnits test;
        auto definition = TestUnits::Tower();
        definition.armor = 20;
        definition.armorMaximum = 50;
        definition.mana = 3;
        const UnitStatePtr unit = test.AddUnit(definition);
        UnitResourceChange change;
        const auto reason = TestUnits::Reason(*unit);
        const auto note = [&](const UnitResourceChange& told) { change = told; };
        if (each.additive)
            unit->ChangeResource(each.resource, each.value, reason, note);
        else
            unit->SetResource(each.resource, each.value, reason, note);
        EXPECT_EQ(change.after, each.after);
        EXPECT_EQ(change.version, 1);
        EXPECT_EQ(change.reason, reason);
    }
}

TEST(UnitResources, WritingTheSameValueIsAStepButNoEvent) {
    TestUnits test;
    const UnitStatePtr unit = test.AddUnit();
    UnitListener listener(*unit);
    const auto first = unit->GetResourceReason("Test.Heal", "Health");
    const auto second = unit->GetResourceReason("Test.Heal", "Health", "Skill.Heal");
    // The same rule and slot give back the same object, so reasons can be compared by pointer. A
    // run source makes it another reason.
    EXPECT_EQ(unit->GetResourceReason("Test.Heal", "Health"), first);
    EXPECT_NE(first, second);
    EXPECT_EQ(second->ContentVersion().Text(), "1");
    unit->SetResource(UnitResource::Health, 90, first);
    int completed = 0;
    unit->SetResource(UnitResource::Health, 90, second, [&](const auto& change) {
        ++completed;
        EXPECT_EQ(change.before, change.after);
    });
    EXPECT_EQ(listener.Take(), "Health:100>90 Hp");
    EXPECT_EQ(completed, 1);
    EXPECT_EQ(unit->Version(), 2);
    // The second write moved nothing from 90, yet it counts as version 2 and its reason is the
    // latest. The last change still is the one from 100 to 90, with the first reason.
    EXPECT_EQ(unit->LastResourceReason(), second);
    EXPECT_EQ(unit->LastResourceChange().reason, first);
}

TEST(UnitResources, AllThreeAreOneStep) {
    TestUnits test;
    const UnitStatePtr unit = test.AddUnit();
    UnitListener listener(*unit);
    unit->SetResources(100, 0, 5, TestUnits::Reason(*unit));
    EXPECT_EQ(listener.Take(), "Mana:0>5");
    unit->SetResources(50, -2, 5, TestUnits::Reason(*unit));
    // Resource events come before the property events, and unchanged mana is not told.
    EXPECT_EQ(listener.Take(), "Health:100>50 Armor:0>-2 Hp Armor");
    EXPECT_EQ(unit->Version(), 2);
    // SetResource would cut 101 to 100; the joint write refuses it and leaves all three values as
    // they were.
    ExpectError(ErrorKind::Argument, "资源命令缺少原因或超出当前资源边界。",
                [&] { unit->SetResources(101, 0, 0, TestUnits::Reason(*unit)); });
    int completed = 0;
    EXPECT_EQ(ExpectError(ErrorKind::ArgumentOutOfRange, "",
                          [&] {
                              // The enum has a fixed underlying type, so 7 is a valid value in C++
                              // without being a resource. It is refused before the callback can
                              // run.
                              unit->SetResource(UnitResource(7), 1, TestUnits::Reason(*unit),
                                                [&](const auto&) { ++completed; });
                          })
                  .Parameter(),
              "resource");
    EXPECT_EQ(completed, 0);
    EXPECT_EQ(listener.Take(), "");
}

TEST(UnitResources, PreparedValuesComeBackWhateverTheLaterSnapshotSays) {
    TestUnits test;
    const UnitStatePtr unit = test.AddUnit();
    UnitPersistentSnapshot saved = unit->CapturePersistent();
    saved.Revision = 40;
    saved.Health = 30;
    saved.Armor = 4;
    unit->PrepareResourceRestore(saved);
    // Preparing takes over the saved revision at once, while health and armor wait.
    EXPECT_EQ(unit->Version(), 40);
    constexpr char kTwice[] = "资源恢复输入与当前绑定不一致或重复准备。";
    ExpectError(ErrorKind::Argument, kTwice, [&] { unit->PrepareResourceRestore(saved); });
    ExpectError(ErrorKind::InvalidOperation, "资源恢复尚未提交，不能采集检查点。",
                [&] { unit->CapturePersistent(); });
    ExpectError(ErrorKind::InvalidOperation, "单位恢复尚未提交，不能采集部分属性详情。",
                [&] { unit->CaptureReadView(); });
    UnitPersistentSnapshot other = saved;
    other.Health = 99;
    // The 99 is ignored, because the prepared 30 and 4 take precedence over the snapshot given
    // here.
    unit->RestoreResourceSnapshot(other);
    EXPECT_EQ(unit->ReadHealth(), 30);
    EXPECT_EQ(unit->ReadArmor(), 4);
    EXPECT_FALSE(unit->HasPendingResourceRestore());
    other.UnitId = UnitId::Create().ToString();
    ExpectError(ErrorKind::Argument, "资源快照与当前单位身份或定义不一致。",
                [&] { unit->RestoreResourceSnapshot(other); });
}

}  // namespace
}  // namespace game
