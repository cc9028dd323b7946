/*
 * Plays through the life of units in the service: creation, moves to the storage box and back,
 * batch restore, checkpoints and disposal. Store and Place make complete moves in the order the
 * service asks for, and the tests for given-up moves break off or disturb single steps of it. Many
 * expectations follow from a test tower with 10 attack and 100 maximum health, where a plain field
 * source adds 5 attack. The random test at the end mixes the moves and compares the service with a
 * small model.
 */
#include "combat/unit_state/service/unit_state_service.h"

#include "combat/unit_state/persistence/unit_snapshot_codec.h"
#include "combat/unit_state/test_units.h"
#include "engine/base/test_mode.h"
#include "engine/registry/records.h"

#include <gmock/gmock.h>

namespace game {
namespace {

constexpr char kBusy[] = "单位状态集合已释放或不在提交安全点。";
constexpr char kPlacement[] = "放置提交的原状态或准备状态已经改变。";

// The moves as the storage box makes them.
UnitStatePtr Store(TestUnits& test, const UnitStatePtr& unit) {
    const auto scope = test.units->BeginTransition();
    // Read before anything is prepared, so the commit would notice a change of the unit in
    // between.
    const std::int64_t version = unit->Version();
    const UnitStatePtr stored =
        test.units->PrepareStored(unit->CaptureStorageInput(), unit->DefinitionPtr(), false);
    test.units->CommitFieldStorage(unit, stored, version);
    // Ends the retired field host; without this the service would still report a pending
    // transition.
    test.units->RemoveByEntity(unit->Entity());
    return stored;
}

UnitStatePtr Place(TestUnits& test, const UnitStatePtr& stored) {
    const auto scope = test.units->BeginTransition();
    const auto host = test.world->CreateAbilitySystem();
    const UnitStatePtr placed =
        test.units->AttachExisting(stored->Id(), stored->DefinitionPtr(), UnitContext::Field, host);
    // Metadata goes first because it brings the permanent sources that maximum health counts. The
    // resources must be restored before the commit, which refuses while a restore is pending.
    placed->RestorePersistentMetadata(stored->MetadataPtr());
    placed->RestoreResourceSnapshot(stored->CapturePersistent());
    test.units->CommitStoredPlacement(stored, placed);
    // The stored state has been replaced but still has its own host, which ends here.
    test.units->ReleaseOwned(stored);
    return placed;
}

TEST(UnitStateService, GrowthSurvivesTheStorageBoxAndFieldBonusesDont) {
    TestUnits test;
    const UnitStatePtr unit = test.AddUnit();
    const UnitId id = unit->Id();
    // Taken on the first host, to show below that the state on the new host refuses it.
    const UnitBindingLease lease = unit->CaptureHostLease();
    unit->AddPersistentAttributeSource(TestUnits::Reason(*unit, "Growth.Test"), EUnitProperty::Atk,
                                       EPropertyBonusType::AddValue, 3);
    unit->SetPersistentMaximumHealthSource(
        TestUnits::Permanent(*unit, {.attribute = "Combat.MaximumHealth", .value = 50}), true);
    unit->SetSource(TestUnits::Source(*unit, {.rule = "Field"}));
    unit->SetSource(
        TestUnits::Source(*unit, {.rule = "Field", .attribute = "Combat.MaximumHealth", .value = 40}));
    // Health 185 fits only in the field, where the maximum is 100 + 50 + 40 = 190.
    unit->SetResources(185, 0, 7, TestUnits::Reason(*unit));
    // 10 from the tower, 3 from growth and 5 from the field source.
    EXPECT_EQ(unit->ReadScalar(EUnitProperty::Atk), 18);

    const UnitStatePtr stored = Store(test, unit);
    EXPECT_TRUE(unit->IsDisposed());
    EXPECT_EQ(&test.units->Get(id), stored.get());
    // The field source is gone: 10 + 3.
    EXPECT_EQ(stored->ReadScalar(EUnitProperty::Atk), 13);
    // The maximum has dropped to 100 + 50, and health with it. Placing the unit again doesn't
    // bring the lost 35 back.
    EXPECT_EQ(stored->ReadHealth(), 150) << "no more than in the box";
    EXPECT_EQ(stored->ReadMana(), 7);
    EXPECT_FALSE(test.units->HasPendingTransitions());

    const UnitStatePtr placed = Place(test, stored);
    EXPECT_EQ(&test.units->Get(id), placed.get());
    EXPECT_EQ(placed->ReadScalar(EUnitProperty::Atk), 13);
    EXPECT_EQ(placed->ReadHealth(), 150);
    EXPECT_FALSE(placed->Accepts(lease));
    EXPECT_FALSE(test.units->HasPendingTransitions());
    // One unit, one host: neither the first field host nor the one in the box is left.
    EXPECT_EQ(test.world->Entities().ActiveCount(), 1);
}

TEST(UnitStateService, AMoveGivenUpChangesNothing) {
    TestUnits test;
    const UnitStatePtr unit = test.AddUnit();
    const UnitStatePtr prepared =
        test.units->PrepareStored(unit->CaptureStorageInput(), unit->DefinitionPtr(), false);
    // The prepared state was made one version ahead of the unit at 0. This change moves the unit
    // on, so the distance no longer fits.
    unit->SetScrapClaimTriggerCount(1);
    constexpr char kStorage[] = "收纳提交的原状态或准备状态已经改变。";
    ExpectError(ErrorKind::InvalidOperation, kStorage,
                [&] { test.units->CommitFieldStorage(unit, prepared); });
    // Publishing is no way round the failed commit, as the unit still has a current state.
    ExpectError(ErrorKind::InvalidOperation, "箱内状态与当前逻辑身份冲突。",
                [&] { test.units->PublishPrepared(prepared); });
    // The prepared state shares the unit's id, yet releasing it must leave the registered state
    // alone.
    test.units->ReleaseOwned(prepared);
    EXPECT_EQ(&test.units->Get(unit->Id()), unit.get());

    const UnitStatePtr stored = Store(test, unit);
    const auto host = test.world->CreateAbilitySystem();
    const auto attach = [&] {
        return test.units->AttachExisting(stored->Id(), stored->DefinitionPtr(), UnitContext::Field, host);
    };
    const UnitStatePtr placed = attach();
    // No scope is open here; the prepared replacement alone makes the transition pending.
    EXPECT_TRUE(test.units->HasPendingTransitions());
    EXPECT_EQ(test.units->TryGetByEntity(host->Owner()), placed.get());
    ExpectError(ErrorKind::InvalidOperation, "转换尚未提交，不能采集混合检查点。",
                [&] { test.units->CapturePersistent(); });
    // Changes the stored version after the placement recorded it, so the commit must refuse.
    stored->SetScrapClaimTriggerCount(2);
    ExpectError(ErrorKind::InvalidOperation, kPlacement,
                [&] { test.units->CommitStoredPlacement(stored, placed); });
    // Ending the new host is how a placement is given up; the stored state was current all along.
    EXPECT_TRUE(test.units->RemoveByEntity(placed->Entity()));
    EXPECT_FALSE(test.units->HasPendingTransitions());
    EXPECT_EQ(&test.units->Get(unit->Id()), stored.get());
    EXPECT_TRUE(test.units->RemoveByEntity(stored->Entity())) << "known, but the box releases it itself";
    EXPECT_FALSE(stored->IsDisposed());
    // Removal by id does end a unit in the box, unlike the removal by entity above.
    EXPECT_TRUE(test.units->Remove(stored->Id()));
    EXPECT_EQ(test.units->Count(), 0);
}

TEST(UnitStateService, AFieldHostGetsANewStateOverItsOldValues) {
    TestUnits test;
    const UnitStatePtr first = test.AddUnit();
    first->SetSource(TestUnits::Source(*first, {}));
    const auto host = first->AbilitySystem();
    const UnitStatePtr second =
        test.units->AttachExisting(first->Id(), first->DefinitionPtr(), UnitContext::Field, host);
    EXPECT_TRUE(first->IsDisposed());
    EXPECT_EQ(second->Entity(), host->Owner());
    // 10 and not 15: the source set through the first state doesn't carry over to the second.
    EXPECT_EQ(second->ReadScalar(EUnitProperty::Atk), 10);
    // Another unit takes the host.
    const UnitStatePtr third =
        test.units->AttachExisting(UnitId::Create(), first->DefinitionPtr(), UnitContext::Field, host);
    // The new unit displaces the one that had the host, so the count stays at 1 although the id is
    // another.
    EXPECT_EQ(test.units->Count(), 1);
    EXPECT_EQ(test.units->TryGetByEntity(host->Owner()), third.get());
}

TEST(UnitStateService, AReleasedHostServesTheNextUnit) {
    TestUnits test;
    const UnitStatePtr first = test.AddUnit();
    first->SetSource(TestUnits::Source(*first, {}));
    const auto host = first->AbilitySystem();
    test.units->Remove(first->Id());
    // The host of the removed unit is passed in for reuse, and its old source must not show in the
    // attack below.
    const UnitStatePtr second = test.units->Create("T_Test", "1", UnitContext::Field, host);
    EXPECT_EQ(second->AbilitySystem(), host);
    EXPECT_EQ(second->ReadScalar(EUnitProperty::Atk), 10);
    EXPECT_FALSE(first->HasCurrentEntity());
    // Disposing the old state once more must not harm the host, which now belongs to the second
    // unit.
    first->Dispose();
    EXPECT_TRUE(second->HasCurrentEntity());
}

TEST(UnitStateService, ABatchIsRestoredWholeOrNotAtAll) {
    std::vector<UnitPersistentSnapshot> saved;
    std::vector<UnitAttributeSourcePtr> context;
    {
        TestUnits test;
        for (int i = 0; i < 3; ++i) {
            const UnitStatePtr unit = test.AddUnit();
            unit->SetScrapClaimTriggerCount(i + 1);
            context.push_back(TestUnits::Source(*unit, {.attribute = "Combat.MaximumHealth",
                                                        .value = 30,
                                                        .savePolicy = AttributeSourceSavePolicy::Run}));
            unit->SetSource(context.back());
            // Health 130 is only possible with the source of 30 on top of 100, so the snapshot
            // can't be restored without that source.
            unit->SetResource(UnitResource::Health, 130, TestUnits::Reason(*unit));
        }
        saved = test.units->CapturePersistent();
    }
    EXPECT_LT(saved[0].UnitId, saved[1].UnitId);
    EXPECT_LT(saved[1].UnitId, saved[2].UnitId);

    TestUnits test;
    test.units->RegisterDefinition(TestUnits::Tower().Build());
    const auto expectRefused = [&](ErrorKind kind, const char* message, const auto& snapshots,
                                   const auto& sources) {
        // Each refusal must leave no unit and no entity behind, also when earlier snapshots of the
        // batch were good.
        ExpectError(kind, message, [&] { test.units->RestoreBatch(snapshots, sources); });
        EXPECT_EQ(test.units->Count(), 0);
        EXPECT_EQ(test.world->Entities().ActiveCount(), 0);
    };
    const std::vector<UnitAttributeSourcePtr> none;
    // Without the sources the maximum is 100, below the saved 130.
    expectRefused(ErrorKind::Argument, "当前生命超过可从此快照重建的最大生命。", saved, none);
    // Two snapshots but sources for three units: the third source has no target in the batch.
    expectRefused(ErrorKind::Argument, "上下文来源指向恢复批次外的目标。", std::span(saved).first(2),
                  context);
    auto bad = saved;
    bad[2].UnitId = bad[0].UnitId;
    expectRefused(ErrorKind::Argument, "批量恢复包含已存在或重复的UnitId。", bad, context);
    bad = saved;
    bad[2].FormatVersion = 7;
    expectRefused(ErrorKind::Argument, "批量恢复包含不受支持的单位快照版本。", bad, context);

    // The same service accepts the good batch after all the refusals, so none of them left an id
    // registered.
    const auto states = test.units->RestoreBatch(saved, context);
    ASSERT_EQ(states.size(), 3u);
    for (std::size_t i = 0; i < 3; ++i) {
        // Restoring doesn't count as a change, so each state continues at its saved revision.
        EXPECT_EQ(states[i]->Version(), saved[i].Revision);
        EXPECT_EQ(states[i]->ReadHealth(), 130);
        EXPECT_TRUE(HaveEqualFields(states[i]->CapturePersistent(), saved[i]));
    }
}

TEST(UnitStateService, SnapshotsAreTakenAtCheckpointsOnly) {
    TestUnits test;
    const UnitStatePtr unit = test.AddUnit();
    std::string refusal;
    // The observer runs inside the property notification, where a snapshot must be refused.
    const auto observer = unit->propertyChanged.Subscribe([&](EUnitProperty) {
        refusal = ExpectError(ErrorKind::InvalidOperation, "", [&] { unit->CapturePersistent(); }).Message();
    });
    unit->SetSource(TestUnits::Source(*unit, {}));
    EXPECT_EQ(refusal, "属性通知期间不能采集检查点快照。");
    ExpectError(ErrorKind::InvalidOperation, "单位尚未切换到请求的持久化上下文。",
                [&] { unit->CapturePersistent(UnitContext::Stored); });
    // In combat no checkpoint can be taken, but the input for the storage box still can, one
    // revision ahead of the unit.
    unit->ChangeContext(UnitContext::Field, true);
    ExpectError(ErrorKind::InvalidOperation, "单位持久快照仅在检查点采集，不保存战斗中途状态。",
                [&] { unit->CapturePersistent(); });
    EXPECT_EQ(unit->CaptureStorageInput().Revision, unit->Version() + 1);
    // Inside a flush the look-up by id is refused, while event handlers can still find the unit by
    // its entity.
    test.InFlush([&] {
        ExpectError(ErrorKind::InvalidOperation, kBusy, [&] { test.units->TryGet(unit->Id()); });
        EXPECT_EQ(test.units->TryGetByEntity(unit->Entity()), unit.get());
    });
}

TEST(UnitStateService, SavedUnitsFollowTheirContent) {
    TestUnits test;
    const UnitStatePtr unit = test.AddUnit();
    unit->SetResources(100, 50, 0, TestUnits::Reason(*unit));
    UnitPersistentSnapshot saved = unit->CapturePersistent();
    saved.Context = UnitContext::Stored;
    auto weaker = TestUnits::Tower();
    // The tower now allows less than was saved: health 100 must come down to 60 and armor 50 to
    // 30.
    weaker.health = 60;
    weaker.armorMaximum = 30;
    const auto definition = weaker.Build();
    const auto prepared = UnitState::PrepareContentRestore(test.schema.get(), definition.get(), saved);
    EXPECT_EQ(prepared.Armor, 30);
    EXPECT_EQ(prepared.Health, 60);
    // The limits are applied to a copy.
    EXPECT_EQ(saved.Armor, 50);
    // The strict validation refuses the same snapshot instead of cutting its values down.
    ExpectError(ErrorKind::Argument, "单位快照与当前定义或检查点契约不匹配。",
                [&] { UnitState::ValidatePersistentInputs(*test.schema, definition.get(), saved); });

    const std::int32_t entities = test.world->Entities().ActiveCount();
    const auto inspection = UnitState::InspectPersistent(*test.world, test.schema, unit->DefinitionPtr(),
                                                         unit->CapturePersistent());
    EXPECT_EQ(inspection.Values().armor, 50);
    EXPECT_EQ(inspection.Values().context, UnitContext::Stored);
    // Whatever the inspection needed in the world is gone again when it returns.
    EXPECT_EQ(test.world->Entities().ActiveCount(), entities);
}

TEST(UnitStateService, CombinationsKnowTheirIngredients) {
    TestUnits test;
    const UnitId first = test.AddUnit()->Id(), second = test.AddUnit()->Id();
    const auto combine = [&](std::vector<UnitId> ingredients) {
        return test.units->CreateCombinationResult("T_Test", "1", UnitContext::Field, std::move(ingredients));
    };
    EXPECT_THAT(combine({first, second})->Metadata().Lineage()->Parents(),
                testing::ElementsAre(first, second));
    ExpectError(ErrorKind::Argument, "合成材料不属于当前单位集合。", [&] {
        combine({first, UnitId::Create()});
    });
    ExpectError(ErrorKind::KeyNotFound, "", [&] { test.units->Create("T_Test", "2", UnitContext::Field); });
    // Two ingredients, which stay, and one result. Neither the unknown ingredient nor the unknown
    // version added a unit.
    EXPECT_EQ(test.units->Count(), 3);
}

TEST(UnitStateService, ResetsACounterOnEveryUnitThatHasIt) {
    TestUnits test;
    const UnitStatePtr marked = test.AddUnit(), plain = test.AddUnit();
    marked->SetCementBucketLocked(true);
    test.units->ResetProgress(UnitProgressKind::CementBucketLocked);
    EXPECT_FALSE(marked->CementBucketLocked());
    // A unit without the counter isn't written at all, or its version would have moved.
    EXPECT_EQ(plain->Version(), 0);
}

TEST(UnitStateService, UnitsThatComeAndGoLeaveNoKeysBehind) {
    TestUnits test;
    const auto liveAndDie = [&] {
        const UnitStatePtr unit = test.AddUnit();
        unit->SetSource(TestUnits::Source(*unit, {}));
        test.units->Remove(unit->Id());
    };
    // A first few rounds create the keys that are meant to stay, so the count taken next is a
    // steady one.
    for (int i = 0; i < 10; ++i) liveAndDie();
    const std::size_t held = InternedText::Count();
    for (int i = 0; i < (LongTests() ? 100'000 : 500); ++i) liveAndDie();
    EXPECT_EQ(InternedText::Count(), held);
}

TEST(UnitStateService, EndsWithAllItsUnits) {
    TestUnits test;
    const UnitStatePtr unit = test.AddUnit();
    {
        auto scope = test.units->BeginTransition();
        const auto second = test.units->BeginTransition();
        scope.Dispose();
        // The second call must not count down again: the depth goes from 2 to 1 and stays there,
        // held by the other scope.
        scope.Dispose();
        EXPECT_TRUE(test.units->HasPendingTransitions());
    }
    EXPECT_FALSE(test.units->HasPendingTransitions());
    test.units->Dispose();
    EXPECT_TRUE(unit->IsDisposed());
    EXPECT_EQ(test.world->Entities().ActiveCount(), 0);
    // The tables are empty now, so the entity is unknown; this call doesn't throw even on a
    // disposed service.
    EXPECT_FALSE(test.units->RemoveByEntity(unit->Entity()));
    // Calls that need a safe point report a disposed service as busy, while the definition look-up
    // has its own error for it.
    ExpectError(ErrorKind::InvalidOperation, kBusy, [&] { test.units->Get(unit->Id()); });
    ExpectError(ErrorKind::ObjectDisposed, "", [&] { test.units->TryGetDefinition("T_Test", "1"); });
}

// Whatever a player does with towers: each keeps its id and its growth, and no host is left over.
TEST(UnitStateService, RandomMovesLoseNoUnitAndNoGrowth) {
    // The model to compare with: the state that should be current, the attack it has gained and
    // where it is.
    struct Known {
        UnitStatePtr state;
        int growth = 0;
        bool isStored = false;
    };
    for (RandomTest run(3'000); run.Next();) {
        Random& random = run.Source();
        TestUnits test;
        std::vector<Known> known;
        for (int step = 0; step < 40; ++step) {
            // Adds a unit when there is none, and otherwise about one time in four while there are
            // fewer than six. It continues before a reference into the vector is taken, as
            // push_back could invalidate one.
            if (known.empty() || (known.size() < 6 && random.Range(0, 4) == 0)) {
                known.push_back({test.AddUnit()});
                continue;
            }
            Known& unit = known[static_cast<std::size_t>(random.Range(0, static_cast<int>(known.size())))];
            switch (random.Range(0, 5)) {
                case 0:
                    unit.state = unit.isStored ? Place(test, unit.state) : Store(test, unit.state);
                    unit.isStored = !unit.isStored;
                    break;
                case 1:
                    unit.state->AddPersistentAttributeSource(TestUnits::Reason(*unit.state, "Growth.Test"),
                                                             EUnitProperty::Atk, EPropertyBonusType::AddValue,
                                                             1);
                    ++unit.growth;
                    break;
                case 2:
                    if (!unit.isStored)
                        unit.state->SetSource(TestUnits::Source(*unit.state, {.rule = "Field"}));
                    break;
                case 3:
                    if (!unit.isStored)
                        unit.state->ChangeContext(UnitContext::Field, !unit.state->InCombat());
                    break;
                case 4:
                    test.units->Remove(unit.state->Id());
                    // Fills the gap with the last entry; the order of the model doesn't matter.
                    std::swap(unit, known.back());
                    known.pop_back();
                    break;
            }
        }
        ASSERT_EQ(test.units->Count(), static_cast<std::int32_t>(known.size()));
        // Each unit has exactly one live host, so no move left an old one standing.
        ASSERT_EQ(test.world->Entities().ActiveCount(), test.units->Count()) << run.Run();
        ASSERT_FALSE(test.units->HasPendingTransitions());
        for (const Known& unit : known) {
            ASSERT_EQ(&test.units->Get(unit.state->Id()), unit.state.get());
            // Growth counts as one source however often it was raised, so a field source shows as
            // a second one, or as the first when there is no growth.
            const bool hasField = unit.state->CaptureSources().size() > (unit.growth > 0 ? 1u : 0u);
            // With a growth of 2 and a field source this is 10 + 2 + 5 = 17. Setting the field
            // source again doesn't add another 5.
            ASSERT_EQ(unit.state->ReadScalar(EUnitProperty::Atk),
                      static_cast<float>(10 + unit.growth + (hasField ? 5 : 0)));
        }
        test.world->Validate();
    }
}

}  // namespace
}  // namespace game
