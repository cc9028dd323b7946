/*
 * Exercises a unit's state from its creation to its release: health, attributes, bonus sources,
 * context, host leases and observers. Each test starts from a fresh TestUnits, which holds the
 * world, the schema and the unit registry. Calls from a test body act before they return, while
 * those made inside InFlush wait their turn in the command queue. Version rises by one with an
 * accepted change of sources or resources, and UnitListener.Take hands over what was told since
 * the last Take, so together they show whether a change was one step. The last test makes random
 * nested changes and recomputes the values from the sources that remain.
 */
#include "combat/unit_state/state/unit_state.h"

#include "combat/unit_state/test_units.h"
#include "engine/base/test_mode.h"

#include <limits>

namespace game {
namespace {

using Operation = AttributeModifierOperation;
constexpr float kInfinity = std::numeric_limits<float>::infinity();
constexpr char kReleased[] = "单位状态已释放或尚未提交。";
constexpr char kMaximumHealth[] = "Combat.MaximumHealth";

// ---- the beginning

TEST(UnitState, StartsWithFullHealthWithinItsLimits) {
    TestUnits test;
    auto definition = TestUnits::Tower();
    // Both starting values lie above their limits, so creation has to clamp them: armor 30 reads
    // as 20, and the base attack of 10 reads as 8.
    definition.armor = 30;
    definition.armorMaximum = 20;
    definition.attackMaximum = 8;
    // The limits are infinite, so only the bonus cap can bind: base 10 plus at most 18 gives 28,
    // which is what a request for 100 is cut to below.
    definition.additionalAttributes = {{EUnitProperty::BulletSpeed, 10, -kInfinity, kInfinity, 18}};
    const UnitStatePtr unit = test.AddUnit(definition);
    EXPECT_EQ(unit->ReadHealth(), 100);
    EXPECT_EQ(unit->ReadMaximumHealth(), 100);
    EXPECT_EQ(unit->ReadArmor(), 20);
    EXPECT_EQ(unit->ReadScalar(EUnitProperty::Atk), 8);
    EXPECT_EQ(unit->ClampScalarValue(EUnitProperty::BulletSpeed, 100), 28) << "base and its most bonus";
    EXPECT_EQ(unit->Version(), 0);
}

TEST(UnitState, IsCreatedAtASafePointOrInsideACommand) {
    TestUnits test;
    const auto definition = TestUnits::Tower().Build();
    const auto create = [&](CombatAttributeSchemaPtr schema, UnitId id, UnitContext context) {
        return UnitState::Create(*test.world, std::move(schema), id, definition, context);
    };
    // A schema built from another catalog set is refused even though its type is right; a unit
    // must be created with the schema that belongs to its world.
    const auto foreign =
        std::make_shared<const CombatAttributeSchema>(std::make_shared<GameplayCatalogSet>());
    // Each case spoils one argument and keeps the other two valid: a zero context, an empty id, a
    // foreign schema. The count afterwards shows that a refused creation leaves no entity behind.
    for (const auto& bad :
         std::vector<std::function<void()>>{[&] { create(test.schema, UnitId::Create(), {}); },
                                            [&] { create(test.schema, UnitId(), UnitContext::Field); },
                                            [&] { create(foreign, UnitId::Create(), UnitContext::Field); }})
        ExpectError(ErrorKind::Argument, "单位状态创建参数无效。", bad);
    EXPECT_EQ(test.world->Entities().ActiveCount(), 0);

    UnitStatePtr made;
    test.InFlush([&](const GameplayStateCommandContext& context) {
        // The arguments are valid here, so the refusal comes from the moment alone. During a
        // flush, creation works only when the running command's context is passed along, as the
        // next call does.
        ExpectError(ErrorKind::InvalidOperation, "单位创建必须在提交安全点进行。",
                    [&] { create(test.schema, UnitId::Create(), UnitContext::Field); });
        made = UnitState::Create(*test.world, test.schema, UnitId::Create(), definition, UnitContext::Field,
                                 nullptr, context);
    });
    EXPECT_EQ(made->ReadHealth(), 100);
    made->Dispose();
    EXPECT_EQ(test.world->Entities().ActiveCount(), 0);
    // A second Dispose does nothing, but a read after release throws. Owners may therefore release
    // twice, yet must not use the values of a released unit.
    made->Dispose();
    ExpectError(ErrorKind::InvalidOperation, kReleased, [&] { made->ReadHealth(); });
}

// ---- bonuses

TEST(UnitState, ABonusFromInsideAFlushIsOneStepAndOneNotification) {
    TestUnits test;
    const UnitStatePtr unit = test.AddUnit();
    unit->SetSource(TestUnits::Source(*unit, {.attribute = kMaximumHealth, .value = 50}));
    // Health must lie above the coming maximum, or the clamp would have nothing to do. It is 140
    // of 150 now, and the maximum is about to fall to 120.
    unit->SetResource(UnitResource::Health, 140, TestUnits::Reason(*unit));
    UnitListener listener(*unit);
    const std::int64_t version = unit->Version();
    test.InFlush([&] {
        // This has the same key as the source above, so 20 replaces 50 rather than adding to it:
        // the maximum becomes 100 + 20 = 120. Inside the flush the call only queues the change,
        // hence the old 150 on the next line.
        unit->SetSource(TestUnits::Source(*unit, {.attribute = kMaximumHealth, .value = 20}));
        EXPECT_EQ(unit->ReadMaximumHealth(), 150) << "its turn has not come";
    });
    EXPECT_EQ(unit->ReadMaximumHealth(), 120);
    EXPECT_EQ(unit->ReadHealth(), 120);
    // The lower maximum and the health clamp that follows from it count as one version, so no
    // reader can see health 140 with maximum 120 between two versions.
    EXPECT_EQ(unit->Version(), version + 1);
    EXPECT_EQ(listener.Take(), "Health:140>120 MaxHp Hp");
    // The clamp replaces the caller's reason with its own rule, so the drop in health isn't blamed
    // on whoever set it to 140.
    EXPECT_EQ(unit->LastResourceReason()->RuleId().Text(), "Resource.MaximumClamp");
}

TEST(UnitState, SettingASourceAgainChangesItInPlace) {
    TestUnits test;
    const UnitStatePtr unit = test.AddUnit();
    const auto source = TestUnits::Source(*unit, {.value = 5.0f});
    unit->SetSource(source);
    const std::int32_t effects = unit->AbilitySystem()->ActiveEffectCount();
    // WithValue keeps the stable id, so the stored source is changed: attack is 10 + 7.5 = 17.5,
    // not 10 + 5 + 7.5 = 22.5. The effect count stays the same because the old effect doesn't
    // linger beside the new one.
    unit->SetSource(source->WithValue(7.5f, 1));
    EXPECT_EQ(unit->AbilitySystem()->ActiveEffectCount(), effects);
    EXPECT_EQ(unit->ReadScalar(EUnitProperty::Atk), 17.5f);
    EXPECT_EQ(unit->Version(), 2);
    EXPECT_TRUE(unit->RemoveSource(source->StableId()));
    EXPECT_EQ(unit->ReadScalar(EUnitProperty::Atk), 10);
    EXPECT_EQ(unit->AbilitySystem()->ActiveEffectCount(), 0);
    // Removing an absent key is no error and no change: the version stays at 3, from one set, one
    // update and one removal.
    unit->RemoveSource(source->StableId());
    EXPECT_EQ(unit->Version(), 3) << "nothing was left to remove";
}

TEST(UnitState, RefusedSourcesLeaveNoTrace) {
    TestUnits test;
    const UnitStatePtr unit = test.AddUnit();
    const UnitStatePtr other = test.AddUnit();
    const UnitStatePtr stored = test.AddUnit(TestUnits::Tower(), UnitContext::Stored);
    // Sources with the Definition save policy belong to the unit's base definition, so SetSource
    // refuses them from callers.
    const auto definition = TestUnits::Source(
        *unit, {.scope = kPermanentScope, .savePolicy = AttributeSourceSavePolicy::Definition});
    const auto refuse = [](UnitState& target, const UnitAttributeSourcePtr& source, ErrorKind kind,
                           const char* message) {
        ExpectError(kind, message, [&] { target.SetSource(source); });
        // Version 0 and an empty table show that the checks come before any write. It also means
        // that a target can be used for several refusals in a row.
        EXPECT_EQ(target.Version(), 0);
        EXPECT_TRUE(target.CaptureSources().empty());
    };
    refuse(*unit, definition, ErrorKind::Argument, "业务不能修改基础定义来源。");
    refuse(*unit, TestUnits::Source(*other, {}), ErrorKind::Argument, "来源目标不属于当前单位。");
    refuse(*stored, TestUnits::Source(*stored, {}), ErrorKind::Argument, "收纳状态不接受场上或临时来源。");
    refuse(*unit, TestUnits::Source(*unit, {.attribute = "Combat.Unknown"}), ErrorKind::KeyNotFound, "");
    // Maximum health is an integer attribute, so a bonus of 0.5 is refused rather than rounded.
    refuse(*unit, TestUnits::Source(*unit, {.attribute = kMaximumHealth, .value = 0.5f}), ErrorKind::Argument,
           "");
}

// Somebody else's effect holds the place of the source that is called "Taken": the unit can't apply it.
void OccupyPlace(TestUnits& test, UnitState& unit, const TestUnits::Bonus& bonus) {
    const auto taken = TestUnits::Source(unit, bonus);
    GameplayEffectSpec spec;
    // The runtime id is resolved just as for a real source, so the two collide. The effect goes
    // straight to the ability system: the unit's table doesn't know it, and as it carries no
    // modifier, attack stays as it was.
    spec.effectRuntimeId = test.schema->ResolveSourceOperation(*taken);
    spec.source = GameplaySource(unit.Entity(), 0, 0, taken->StableId());
    unit.AbilitySystem()->ApplyEffect(spec);
}

TEST(UnitState, AFailedChangeRestoresTableAndEffects) {
    TestUnits test;
    const UnitStatePtr unit = test.AddUnit();
    const TestUnits::Bonus taken{.rule = "Taken", .value = 100.0f};
    OccupyPlace(test, *unit, taken);
    const auto own = TestUnits::Source(*unit, {.rule = "Own", .value = 1.0f});
    unit->SetSource(own);
    UnitListener listener(*unit);
    const auto expectUnchanged = [&](std::int64_t version) {
        EXPECT_EQ(unit->Version(), version);
        // Base 10 plus 1 from "Own". Neither the 100 of "Taken" nor a half-applied batch may show
        // here.
        EXPECT_EQ(unit->ReadScalar(EUnitProperty::Atk), 11);
        EXPECT_TRUE(unit->Metadata().PermanentSources().empty());
        EXPECT_EQ(listener.Take(), "");
    };
    ExpectError(ErrorKind::InvalidOperation, "",
                [&] { unit->SetSource(TestUnits::Permanent(*unit, taken)); });
    expectUnchanged(1);
    EXPECT_EQ(unit->CaptureSources().size(), 1u);
    ExpectError(ErrorKind::InvalidOperation, "", [&] {
        // The colliding source stands last, after a new one and an update of "Own" to 50. If the
        // batch fails there, the changes before it have to be taken back too, or attack would not
        // read 11.
        unit->ChangeSources({TestUnits::Source(*unit, {.rule = "New"}), own->WithValue(50.0f, 1),
                             TestUnits::Source(*unit, taken)});
    });
    expectUnchanged(1);

    // In combat one more source would act, and can't: the unit stays out.
    TestUnits::Bonus inCombat = taken;
    // Outside combat a Combat source is stored without being applied, so this one is accepted
    // despite the occupied place. The collision comes only when ChangeContext tries to put it into
    // effect.
    inCombat.scope = AttributeSourceScope::Combat;
    unit->SetSource(TestUnits::Source(*unit, inCombat));
    unit->SetSource(TestUnits::Source(*unit, {.rule = "Fight", .scope = AttributeSourceScope::Combat}));
    ExpectError(ErrorKind::InvalidOperation, "", [&] { unit->ChangeContext(UnitContext::Field, true); });
    // Version 3 counts "Own" and the two combat sources. The failed move into combat adds nothing,
    // and "Fight", which could have acted, must not stay applied.
    expectUnchanged(3);
    EXPECT_FALSE(unit->InCombat());
}

TEST(UnitState, ABatchIsOneStepAndRefusesContradictions) {
    TestUnits test;
    const UnitStatePtr unit = test.AddUnit();
    const auto attack = TestUnits::Source(*unit, {.rule = "A"});
    const auto percent =
        TestUnits::Source(*unit, {.rule = "B", .operation = Operation::BasePercentAdd, .value = 1.0f});
    unit->SetSource(attack);
    UnitListener listener(*unit);
    // "B" comes and "A" goes in a single step. A BasePercentAdd of 1.0 means 100 percent, so
    // attack is 10 * (1 + 1) = 20, and observers hear of it once.
    unit->ChangeSources({percent}, {attack->StableId()});
    EXPECT_EQ(unit->ReadScalar(EUnitProperty::Atk), 20);
    EXPECT_EQ(unit->Version(), 2);
    EXPECT_EQ(listener.Take(), "Atk");
    // An empty batch is accepted but is no change, so the version doesn't move.
    unit->ChangeSources({});
    EXPECT_EQ(unit->Version(), 2);

    constexpr char kRemovals[] = "来源批次包含重复、同时增删或不可删除的来源键。";
    ExpectError(ErrorKind::Argument, "来源批次包含定义来源或重复更新。", [&] {
        unit->ChangeSources({attack, attack});
    });
    // Setting and removing one key in the same batch has no clear order, so it is refused as a
    // whole, as are a doubled update and an empty removal key.
    ExpectError(ErrorKind::Argument, kRemovals, [&] { unit->ChangeSources({attack}, {attack->StableId()}); });
    ExpectError(ErrorKind::Argument, kRemovals, [&] { unit->ChangeSources({}, {InternedText("")}); });
    EXPECT_EQ(unit->Version(), 2);
}

// ---- where it is

TEST(UnitState, BonusesActWhereTheyBelong) {
    TestUnits test;
    const UnitStatePtr unit = test.AddUnit();
    unit->SetSource(TestUnits::Source(*unit, {.rule = "Field", .value = 1.0f}));
    unit->SetSource(
        TestUnits::Source(*unit, {.rule = "Combat", .value = 10.0f, .scope = AttributeSourceScope::Combat}));
    unit->SetSource(TestUnits::Permanent(*unit, {.rule = "Own", .value = 100.0f}));
    const auto attack = [&] { return unit->ReadScalar(EUnitProperty::Atk); };
    // 10 + 1 + 100: the Combat source is in the table but doesn't count yet. Once combat starts,
    // its 10 makes 121.
    EXPECT_EQ(attack(), 111);
    unit->ChangeContext(UnitContext::Field, true);
    EXPECT_EQ(attack(), 121);
    const std::int64_t version = unit->Version();
    // Asking for the context that already holds is no change and leaves the version alone.
    unit->ChangeContext(UnitContext::Field, true);
    EXPECT_EQ(unit->Version(), version);
    ExpectError(ErrorKind::Argument, "单位上下文无效。",
                [&] { unit->ChangeContext(UnitContext::Stored, true); });
    unit->ChangeContext(UnitContext::Field, false);
    EXPECT_EQ(attack(), 111);
    // Leaving combat only stops the Combat source from acting; it stays in the table and would act
    // again in the next fight.
    EXPECT_EQ(unit->CaptureSources().size(), 3u);
    unit->ChangeContext(UnitContext::Stored, false);
    // Storing the unit, in contrast, deletes the field and combat sources. Only the permanent one
    // survives, which gives 10 + 100, and returning to the field brings nothing back.
    EXPECT_EQ(attack(), 110);
    EXPECT_EQ(unit->CaptureSources().size(), 1u);
    unit->ChangeContext(UnitContext::Field, false);
    EXPECT_EQ(attack(), 110) << "what acted on the field is gone for good";
}

TEST(UnitState, AContextRequestWinsOverOneThatStillWaits) {
    TestUnits test;
    const UnitStatePtr unit = test.AddUnit();
    test.InFlush([&] {
        unit->ChangeContext(UnitContext::Field, true);
        // The unit is still out of combat when this is asked, as the first request only waits in
        // the queue. If the request were compared with the current context and dropped as no
        // change, the first one would win and the unit would end up in combat.
        unit->ChangeContext(UnitContext::Field, false);
    });
    EXPECT_FALSE(unit->InCombat());
}

TEST(UnitState, LeasesEndWithTheStayOnTheField) {
    TestUnits test;
    const UnitStatePtr unit = test.AddUnit();
    const UnitBindingLease lease = unit->CaptureHostLease();
    // Within one stay on the field the lease is the same, so several holders can compare and share
    // it.
    EXPECT_EQ(unit->CaptureHostLease(), lease);
    const auto bonus = [&](const UnitBindingLease& by, float value) {
        return unit->SubmitFieldAttribute(by, TestUnits::Reason(*unit), EUnitProperty::Atk,
                                          EPropertyBonusType::Percent, value);
    };
    // The value is in percent: 25 turns attack 10 into 12.5. Submitting 0 for the same rule takes
    // the bonus away again.
    EXPECT_TRUE(bonus(lease, 25));
    EXPECT_EQ(unit->ReadScalar(EUnitProperty::Atk), 12.5f);
    EXPECT_TRUE(bonus(lease, 0));
    EXPECT_EQ(unit->ReadScalar(EUnitProperty::Atk), 10);

    test.InFlush([&] {
        unit->ChangeContext(UnitContext::Stored, false);
        // True means only that the lease held when the bonus was handed in. The move queued before
        // it runs first, so by its own turn the bonus finds the unit stored and leaves no source.
        EXPECT_TRUE(bonus(lease, 50)) << "still on the field";
    });
    EXPECT_TRUE(unit->CaptureSources().empty()) << "the unit had moved when the bonus came";
    ExpectError(ErrorKind::InvalidOperation, "只有有效场上宿主可以捕获来源租约。",
                [&] { unit->CaptureHostLease(); });
    unit->ChangeContext(UnitContext::Field, false);
    // Being on the field again doesn't revive the old lease. A late caller from the earlier stay
    // gets false instead of an error, and must capture a new lease.
    EXPECT_FALSE(bonus(lease, 50));
    const UnitBindingLease next = unit->CaptureHostLease();
    EXPECT_NE(next, lease);
    // Binding a host ends the current lease as well, without the unit leaving the field.
    unit->BindHost();
    EXPECT_FALSE(unit->Accepts(next));
    ExpectError(ErrorKind::Argument, "宿主绑定身份无效。", [&] { UnitBindingLease(unit->Id(), 0); });
}

TEST(UnitState, PercentagesOfEnemiesScaleTheTotal) {
    TestUnits test;
    // The same 25 percent bonus is submitted for both roles; only the operation differs. An Enemy
    // gets a share of the total, a Boss a share of the base.
    for (const auto& [role, operation] : {std::pair{GameplayUnitRole::Enemy, Operation::TotalPercentAdd},
                                          std::pair{GameplayUnitRole::Boss, Operation::BasePercentAdd}}) {
        auto definition = TestUnits::Tower();
        definition.id = "E_" + std::to_string(static_cast<int>(role));
        definition.role = role;
        const UnitStatePtr unit = test.AddUnit(definition);
        unit->SubmitFieldAttribute(unit->CaptureHostLease(), TestUnits::Reason(*unit), EUnitProperty::Atk,
                                   EPropertyBonusType::Percent, 25);
        EXPECT_EQ(unit->CaptureSources().at(0)->Operation(), operation);
        // The sum is given in the percent that was submitted, 25 and not 0.25, whichever operation
        // the role led to.
        EXPECT_EQ(
            unit->SumActiveAttributeSources("Test.Rule", EUnitProperty::Atk, EPropertyBonusType::Percent),
            25);
    }
}

// ---- observers

TEST(UnitState, TellsChangesFromOutsideOnceAtTheNextSafePoint) {
    TestUnits test;
    const UnitStatePtr unit = test.AddUnit();
    UnitListener listener(*unit);
    AttributeSet& attributes = unit->AbilitySystem()->Attributes();
    // RunOperation holds back the safe point until its body ends, which is why the listener has
    // heard nothing inside.
    test.world->RunOperation([&] {
        attributes.SetBaseValue(test.schema->Attack, 20);
        attributes.SetBaseValue(test.schema->AttackSpeed, 2);
        // Attack changes twice, but observers are told the property and not each step, so "Atk"
        // appears once. The Mana change adds nothing to the listener's record.
        attributes.SetBaseValue(test.schema->Attack, 30);
        unit->AbilitySystem()->IntegerAttributes().Set(test.schema->Mana, 5);
        EXPECT_EQ(listener.Take(), "");
    });
    EXPECT_EQ(listener.Take(), "Atk AttackSpeed");
}

TEST(UnitState, AFailingObserverStopsNobody) {
    TestUnits test;
    const UnitStatePtr unit = test.AddUnit();
    const auto failing =
        unit->propertyChanged.Subscribe([](EUnitProperty) { ThrowInvalidOperation("first"); });
    // It subscribes after the failing observer, so its record shows that a throw doesn't end the
    // round of notifications.
    UnitListener listener(*unit);
    int completed = 0;
    const Error error = ExpectError(ErrorKind::Aggregate, "属性观察者失败，其余订阅已执行。", [&] {
        unit->ChangeResource(UnitResource::Health, -10, TestUnits::Reason(*unit), [&](const auto& change) {
            ++completed;
            EXPECT_EQ(change.after, 90);
            ThrowInvalidOperation("second");
        });
    });
    // One error from the property observer and one from the completion, in that order. Both are
    // gathered and thrown once everybody has been told.
    ASSERT_EQ(error.Inner().size(), 2u);
    EXPECT_EQ(ToError(error.Inner()[1]).Message(), "second");
    EXPECT_EQ(listener.Take(), "Health:100>90 Hp");
    EXPECT_EQ(completed, 1);
    EXPECT_EQ(unit->ReadHealth(), 90) << "the change stays";
}

TEST(UnitState, AnObserverMayReleaseItsUnit) {
    TestUnits test;
    UnitStatePtr unit = test.AddUnit();
    const UnitId id = unit->Id();
    std::string log;
    const auto first = unit->propertyChanged.Subscribe([&](EUnitProperty) {
        log += "first ";
        // The unit is released while it is still telling its observers. The test's own pointer is
        // emptied as well, so the running SetSource can't rely on its caller to keep the unit
        // alive. This callback must run just once, since it reads the pointer that it then clears.
        test.units->RemoveByEntity(unit->Entity());
        unit = nullptr;
    });
    const auto second = unit->propertyChanged.Subscribe([&](EUnitProperty) { log += "second "; });
    // The reference names the unit without the pointer that the observer resets during the call.
    // It must not be used after SetSource; the checks below go through the id and the world.
    UnitState& raw = *unit;
    raw.SetSource(TestUnits::Permanent(raw, {}));
    EXPECT_EQ(log, "first second ");
    EXPECT_EQ(test.units->TryGet(id), nullptr);
    EXPECT_EQ(test.world->Entities().ActiveCount(), 0);
    // The next unit gets clean tables.
    EXPECT_TRUE(test.AddUnit()->CaptureSources().empty());
}

TEST(UnitState, WhatObserversChangeIsToldAfterwards) {
    TestUnits test;
    const UnitStatePtr unit = test.AddUnit();
    const auto reaction = unit->propertyChanged.Subscribe([&](EUnitProperty property) {
        // Reacting to Atk alone keeps this from looping, because its own change is told as Hp.
        if (property == EUnitProperty::Atk)
            unit->ChangeResource(UnitResource::Health, -1, TestUnits::Reason(*unit));
    });
    UnitListener listener(*unit);
    unit->SetSource(TestUnits::Source(*unit, {}));
    // The reaction subscribed first and changes health before the listener has heard of Atk. The
    // listener still gets Atk first, so a nested change waits until the current one has been told
    // to everybody.
    EXPECT_EQ(listener.Take(), "Atk Health:100>99 Hp");
    EXPECT_EQ(unit->Version(), 2);
}

// The failure drops all queued commands, the unit's own notification among them.
TEST(UnitState, StillTellsChangesAfterAFailedFlush) {
    TestUnits test;
    const UnitStatePtr unit = test.AddUnit();
    UnitListener listener(*unit);
    AttributeSet& attributes = unit->AbilitySystem()->Attributes();
    ExpectError(ErrorKind::InvalidOperation, "boom", [&] {
        test.InFlush([&] {
            attributes.SetBaseValue(test.schema->Attack, 20);
            ThrowInvalidOperation("boom");
        });
    });
    // This later change makes the unit look again at what it has not yet told. The lost "Atk" is
    // made up for together with "AttackSpeed".
    attributes.SetBaseValue(test.schema->AttackSpeed, 2);
    EXPECT_EQ(listener.Take(), "Atk AttackSpeed");
}

TEST(UnitState, IsDeafWhileItsWorldEnds) {
    TestUnits test;
    const UnitStatePtr unit = test.AddUnit();
    UnitListener listener(*unit);
    // Leaves an active bonus in place, so the world ends with a unit that still has something to
    // lose. Take then clears the record, and whatever came after it would be due to Dispose.
    unit->SetSource(TestUnits::Source(*unit, {}));
    listener.Take();
    EXPECT_NO_THROW(test.world->Dispose());
    EXPECT_EQ(listener.Take(), "");
    EXPECT_FALSE(unit->HasCurrentEntity());
}

TEST(UnitState, TheLastVersionAcceptsNoChange) {
    TestUnits test;
    const UnitStatePtr unit = test.AddUnit();
    UnitPersistentSnapshot snapshot = unit->CapturePersistent();
    snapshot.Revision = std::numeric_limits<std::int64_t>::max();
    // Puts the version at the largest 64-bit value, so the next change has no number to take. It
    // must fail before anything is written: attack stays 10 and the table stays empty.
    unit->PrepareResourceRestore(snapshot);
    ExpectError(ErrorKind::Overflow, "", [&] { unit->SetSource(TestUnits::Source(*unit, {})); });
    EXPECT_EQ(unit->ReadScalar(EUnitProperty::Atk), 10);
    EXPECT_TRUE(unit->CaptureSources().empty());
}

// ---- everything at once

// Two units whose observers, completions and commands change and release both of them at any moment, and
// sometimes fail.
class Turmoil {
public:
    explicit Turmoil(Random& random) : random_(random) {
        for (const UnitStatePtr& unit : units) {
            observers_.push_back(unit->propertyChanged.Subscribe([this](EUnitProperty) { Act(); }));
            observers_.push_back(
                unit->resourceChanged.Subscribe([this](const UnitResourceChange&) { Act(); }));
        }
        // Act lowers the counter before it can throw, so the loop ends even if every act fails. An
        // error ends only the current outermost act, with those nested in it.
        while (actsLeft_ > 0) try {
                Act();
            } catch (const Error&) {
                // Refusals and failures reach whoever caused them.
            }
        // The checks made after construction change the units again, and must not set off further
        // acts.
        observers_.clear();
    }

    TestUnits test;
    // Needs test, so it has to be declared after it. The pointers keep released units readable:
    // acts may still pick them and be refused, and the checks can ask IsDisposed.
    const std::vector<UnitStatePtr> units = {test.AddUnit(), test.AddUnit()};

private:
    UnitAttributeSourcePtr AnySource(const UnitState& unit) {
        constexpr const char* kRules[] = {"A", "B", "C"};
        // The upper bound of Range is excluded, so 0 to 3 picks one of the three rules. So few
        // rules make new sources often meet earlier ones, and small whole values keep the float
        // sums exact in any order.
        TestUnits::Bonus bonus{.rule = kRules[random_.Range(0, 3)],
                               .value = static_cast<float>(random_.Range(1, 9))};
        if (random_.Range(0, 3) == 0) {
            bonus.attribute = kMaximumHealth;
            bonus.value = random_.Range(-60, 60);
        }
        if (random_.Range(0, 3) == 0) bonus.scope = AttributeSourceScope::Combat;
        return TestUnits::Source(unit, bonus);
    }

    void Act() {
        // One budget covers nested acts too, which bounds the recursion through observers,
        // completions and commands.
        if (actsLeft_-- <= 0) return;
        const UnitStatePtr unit = units[static_cast<std::size_t>(random_.Range(0, 2))];
        const UnitAttributeSourcePtr source = AnySource(*unit);
        const auto reason = TestUnits::Reason(*unit);
        // Gives 0 to 10; 10 has no case of its own and falls to the default, a plain SetSource.
        switch (random_.Range(0, 11)) {
            case 0: return unit->ChangeSources({source});
            case 1: unit->RemoveSource(source->StableId()); return;
            case 2: return unit->ChangeContext(UnitContext::Field, random_.Range(0, 2) == 0);
            case 3:
                return unit->ChangeResource(UnitResource::Health, random_.Range(-30, 30), reason,
                                            [this](const auto&) { Act(); });
            case 4:
                // Health may be drawn above the maximum, for example 150 with 40. The test below
                // explains the maximum by sources alone, so a maximum set here must be held as a
                // source too.
                return unit->SetMaximumAndHealth(random_.Range(1, 200), random_.Range(0, 200), "Key", reason);
            case 5:
                return test.world->RunOperation([this] {
                    Act();
                    Act();
                });
            case 6:
                return test.InFlush([this, unit, source](const GameplayStateCommandContext& context) {
                    // Passes the running command's context, unlike the other acts, and then acts
                    // again within the same command. The captures are copies, so unit and source
                    // outlive the call to Act that drew them.
                    unit->SetSource(source, &context);
                    Act();
                });
            case 7:
                if (random_.Range(0, 6) == 0) test.units->RemoveByEntity(unit->Entity());
                return;
            case 8:
                if (random_.Range(0, 3) == 0) ThrowInvalidOperation("An observer fails.");
                return;
            case 9:
                // Not by the unit's own commands, as a status does it.
                return unit->AbilitySystem()->Attributes().SetBaseValue(
                    test.schema->AttackSpeed, static_cast<float>(random_.Range(1, 9)));
            default: return unit->SetSource(source);
        }
    }

    Random& random_;
    int actsLeft_ = 60;
    std::vector<Subscription> observers_;
};

TEST(UnitState, ValuesAreThoseOfTheBonusesWhateverObserversDo) {
    for (RandomTest run(4'000); run.Next();) {
        Turmoil turmoil(run.Source());
        for (const UnitStatePtr& unit : turmoil.units) {
            if (unit->IsDisposed()) continue;
            float attack = 10;
            std::int64_t maximumHealth = 100;
            std::int32_t effects = 0;
            for (const UnitAttributeSourcePtr& source : unit->CaptureSources()) {
                // Stored sources that don't act in the present context, such as combat ones
                // outside combat, must be left out of the expected values.
                if (!source->AppliesTo(unit->Context(), unit->InCombat())) continue;
                if (source->AttributeKey().Text() == kMaximumHealth) {
                    // Maximum health sources are summed but not counted as effects, as the ability
                    // system's count covers only the others.
                    maximumHealth += source->Value().GetInteger();
                } else {
                    attack += source->Value().GetFloat();
                    ++effects;
                }
            }
            ASSERT_EQ(unit->ReadScalar(EUnitProperty::Atk), attack) << run.Run();
            // Negative bonuses can outweigh the base of 100: three of -60 give -80, and the
            // maximum must then read as 0.
            ASSERT_EQ(unit->ReadMaximumHealth(), std::max<std::int64_t>(0, maximumHealth)) << run.Run();
            ASSERT_LE(unit->ReadHealth(), unit->ReadMaximumHealth()) << run.Run();
            ASSERT_EQ(unit->AbilitySystem()->ActiveEffectCount(), effects) << run.Run();
            // An ordinary change first lets the unit tell whatever a failed flush left untold. The
            // listener joins only afterwards, so a single "AttackSpeed" shows that the unit still
            // notifies and has nothing left over.
            unit->SetSource(TestUnits::Source(*unit, {.rule = "Last"}));
            UnitListener listener(*unit);
            // The acts set at most 8 here, so 100 is sure to be a real change.
            unit->AbilitySystem()->Attributes().SetBaseValue(turmoil.test.schema->AttackSpeed, 100);
            ASSERT_EQ(listener.Take(), "AttackSpeed") << run.Run();
        }
        turmoil.test.world->Validate();
    }
}

}  // namespace
}  // namespace game
