/*
 * Puts bonuses on test units and reads the outcome from the units themselves, mostly as attack,
 * which is 10 without a bonus. A TestHost ties a scene object to a unit state and to the one
 * service of the fixture; bonuses go in by name, by handle, through a batch or through a binding,
 * and arrive in the state as sources. Where it matters, the service's own record is compared with
 * what the unit shows. Each test ends with Validate, and the last one drives the same calls at
 * random, checking after every step.
 */
#include "combat/unit_state/contributions/attribute_contribution_binding.h"
#include "combat/unit_state/contributions/unit_host.h"
#include "combat/unit_state/test_units.h"
#include "engine/base/test_mode.h"
#include "engine/scene/object.h"

#include <gmock/gmock.h>

namespace game {
namespace {

using Bonus = EPropertyBonusType;
using Property = EUnitProperty;
constexpr Property kAttack = Property::Atk;

// A field unit's component, as far as bonuses need it.
class TestHost final : public Component, public IUnitHost {
public:
    // May be exchanged while the scene object stays, which is how a restored unit is played
    // through.
    UnitStatePtr state;
    // A binding is given only a host, so it gets to the service through this.
    AttributeContributionService* service = nullptr;

    UnitState* TryUnitState() const override { return state.get(); }
    AttributeContributionService* TryAttributeContributions() const override { return service; }
    // A state can outlive its entity; the invalid handle then stands for "no entity", and Entity()
    // isn't asked.
    EntityHandle CombatEntity() const override {
        return state && state->HasCurrentEntity() ? state->Entity() : EntityHandle();
    }
    // The interface wants a mutable object from a const host. AddHost makes the hosts non-const,
    // so the cast is well defined.
    SceneObject& HostObject() const override { return const_cast<TestHost*>(this)->Object(); }
};

class Contributions : public testing::Test {
protected:
    TestUnits test;
    // Held by pointer, so the references that AddHost returned stay good when the vector grows.
    std::vector<std::unique_ptr<SceneObject>> objects;
    // Declared last and therefore destroyed first, while the units and objects that its two
    // callbacks look into are still there. The first callback leads from a scene object to its
    // component, the second from an entity to its unit state.
    std::shared_ptr<AttributeContributionService> service = AttributeContributionService::Create(
        *test.world,
        [](SceneObject& owner) {
            const TestHost* host = owner.TryGet<TestHost>();
            // An object without a host or without a state has no component, and that is answered
            // with null.
            return host && host->state ? host->state->AbilitySystem().get() : nullptr;
        },
        [this](EntityHandle entity) { return test.units->TryGetByEntity(entity); });

    // Runs before any member is destroyed. A test may have disposed the service by then, so the
    // indices have to agree in that state too.
    ~Contributions() override { service->Validate(); }

    // Each call makes a new scene object with a new unit, but all share one service, so bonuses
    // can go from one host to another.
    TestHost& AddHost(const GameplayUnitDefinitionBuilder& definition = TestUnits::Tower()) {
        objects.push_back(SceneObject::CreateTemplate("Unit"));
        TestHost& host = objects.back()->Add<TestHost>();
        host.state = test.AddUnit(definition);
        host.service = service.get();
        return host;
    }
    static float Attack(const TestHost& host) { return host.state->ReadScalar(kAttack); }
    // Takes the entity at the moment of the call. After a host has got another unit, a new request
    // must be made for it.
    static AttributeContributionRequest Request(TestHost& host, GameplayModifierValue value,
                                                std::string_view rule = "Test.Rule") {
        return {.objectId = host.Object().InstanceId(),
                .entity = host.CombatEntity(),
                .ruleId = rule,
                .property = kAttack,
                .bonus = Bonus::AddValue,
                .value = value};
    }
};

TEST_F(Contributions, ANamedBonusIsAddedChangedReplacedAndRemoved) {
    TestHost& tower = AddHost();
    SceneObject* const owner = &tower.Object();
    const auto set = [&](Bonus bonus, float value) {
        service->Set(owner, "Obstacle.Bush.Attack", kAttack, bonus, value);
    };
    set(Bonus::Percent, 0);
    // Zero for a name that has no bonus yet creates nothing, so the unit sees no change at all.
    EXPECT_EQ(tower.state->Version(), 0);
    set(Bonus::Percent, -30);
    // 10 * (1 - 0.3) = 7, as a tower takes percentages on its base.
    EXPECT_EQ(Attack(tower), 7);
    const auto source = tower.state->CaptureSources().at(0);
    EXPECT_EQ(source->Scope(), AttributeSourceScope::Field | AttributeSourceScope::Combat);
    // No origin was given, so the bonus stands in the tower's own name and the content is the id
    // of its definition.
    EXPECT_EQ(source->Identity().ContentId().Text(), "T_Test");
    // The service answers with -30 as it was given, although the unit works with a share.
    EXPECT_EQ(service->GetSourceValue(owner, "Obstacle.Bush.Attack"), -30);
    set(Bonus::Percent, -50);
    EXPECT_EQ(Attack(tower), 5);
    // The value changed within the same source. A new stable id would mean that the old one was
    // removed and another added.
    EXPECT_EQ(tower.state->CaptureSources().at(0)->StableId(), source->StableId());
    const std::int64_t version = tower.state->Version();
    set(Bonus::Percent, -50);
    // Setting the same value again must not count as a change of the unit.
    EXPECT_EQ(tower.state->Version(), version);
    set(Bonus::AddValue, 2);
    // 10 + 2 = 12 holds only when the -50 percent is gone; one name never has two kinds at once.
    EXPECT_EQ(Attack(tower), 12) << "another kind of bonus takes its place";
    set(Bonus::AddValue, 0);
    // Zero removes an existing bonus instead of keeping a source that adds nothing.
    EXPECT_TRUE(tower.state->CaptureSources().empty());
}

// Follows single values through ScaleContribution and OperationOf to the source on the unit, then
// tries two that must be refused.
TEST_F(Contributions, ValuesStayExactOnTheirWay) {
    using Value = GameplayModifierValue;
    using Operation = AttributeModifierOperation;
    struct Case {
        Property property;
        Bonus bonus;
        Value value;
        GameplayUnitRole role;
        Operation operation;
        Value expected;
    };
    // The two flat health values show that the cut goes towards zero: -2.5 becomes -2, not -3. The
    // last one shows that even a whole 50 percent is stored as a fraction of millionths,
    // 50000000/100000000, and that an enemy's health gets PercentAdd where its attack gets
    // TotalPercentAdd.
    const Case cases[] = {
        {kAttack, Bonus::Percent, 30.0f, GameplayUnitRole::Tower, Operation::BasePercentAdd, 0.3f},
        {kAttack, Bonus::Percent, 30.0f, GameplayUnitRole::Enemy, Operation::TotalPercentAdd, 0.3f},
        {kAttack, Bonus::Percent, 30.0f, GameplayUnitRole::Boss, Operation::BasePercentAdd, 0.3f},
        {kAttack, Bonus::Percent, {1, 3}, GameplayUnitRole::Tower, Operation::BasePercentAdd, {1, 300}},
        {Property::MaxHp, Bonus::AddValue, 50.9f, GameplayUnitRole::Tower, Operation::FlatAdd, 50},
        {Property::MaxHp, Bonus::AddValue, -2.5f, GameplayUnitRole::Tower, Operation::FlatAdd, -2},
        {Property::MaxHp,
         Bonus::Percent,
         12.5f,
         GameplayUnitRole::Tower,
         Operation::BasePercentAdd,
         {12500000, 100000000}},
        {Property::MaxHp,
         Bonus::Percent,
         50,
         GameplayUnitRole::Enemy,
         Operation::PercentAdd,
         {50000000, 100000000}},
    };
    for (const Case& each : cases) {
        auto definition = TestUnits::Tower();
        // Definitions that differ in role get different ids, so that no id stands for two of them.
        definition.id = "Role" + std::to_string(static_cast<int>(each.role));
        definition.role = each.role;
        TestHost& host = AddHost(definition);
        auto request = Request(host, each.value);
        request.property = each.property;
        request.bonus = each.bonus;
        AttributeContributionHandle handle;
        service->SetSourceValue(handle, request);
        // The host is new for each case, so the first source is the only one.
        const auto source = host.state->CaptureSources().at(0);
        EXPECT_EQ(source->Operation(), each.operation);
        EXPECT_EQ(source->Value(), each.expected);
        EXPECT_EQ(service->GetSourceValue(handle), each.value.ToApproximateFloat());
    }
    TestHost& host = AddHost();
    AttributeContributionHandle handle;
    auto request = Request(host, 1.0f);
    request.property = Property::Armor;
    // Armor is neither maximum health nor between Atk and MoveSpeed, so CreateStateSource turns it
    // down.
    ExpectError(ErrorKind::Argument, "属性贡献不能写入资源或未知属性。",
                [&] { service->SetSourceValue(handle, request); });
    // Dividing by 100 multiplies the denominator, and the largest std::int64_t times 100 doesn't
    // fit.
    request = Request(host, {1, std::numeric_limits<std::int64_t>::max()});
    request.bonus = Bonus::Percent;
    ExpectError(ErrorKind::Overflow, "", [&] { service->SetSourceValue(handle, request); });
    // Both refusals used this handle, and neither left a bonus in it.
    EXPECT_FALSE(handle.IsValid());
}

// Walks through the branches of CreateIdentity: a rule that stands for itself, a coating, a known
// unit with and without a route, and an entity without a unit state.
TEST_F(Contributions, TheRuleDecidesInWhoseNameABonusStands) {
    TestHost& tower = AddHost();
    TestHost& gene = AddHost();
    const UnitId route[] = {UnitId(1, 1)};
    service->SetLinkRoute(tower.state->Id(), gene.state->Id(), route);
    // Removes the bonus again, so that the next call finds its own source in first place. The
    // identity is shared and outlives the source.
    const auto identityOf = [&](std::string_view rule, EntityHandle origin = {}) {
        service->Set(&tower.Object(), rule, kAttack, Bonus::AddValue, 1, origin);
        const AttributeSourceIdentityPtr identity = tower.state->CaptureSources().at(0)->IdentityPtr();
        service->Remove(&tower.Object(), rule);
        return identity;
    };
    // The gene is given as origin and has a unit, yet a "Skill." rule drops it and puts its own
    // name in as run source.
    const auto skill = identityOf("Skill.Alarm.Attack", gene.CombatEntity());
    EXPECT_FALSE(skill->OriginalUnit().IsValid());
    EXPECT_EQ(skill->RunSourceId().Text(), "Skill.Alarm.Attack");
    EXPECT_EQ(skill->ContentVersion().Text(), "1");
    EXPECT_EQ(identityOf("Coating.P_Gilded/Slot/Primary")->ContentId().Text(), "P_Gilded");
    // This rule has no special start, so the known origin is kept, and with it the route stored
    // for gene to tower.
    const auto link = identityOf("Gene.Link", gene.CombatEntity());
    EXPECT_EQ(link->OriginalUnit(), gene.state->Id());
    EXPECT_THAT(link->Route(), testing::ElementsAre(UnitId(1, 1)));
    // The route is stored under the tower, with the gene as origin. It goes only because of the
    // true; with false only routes that lead to the gene would be cleared.
    service->ClearLinkRoutes(gene.state->Id(), true);
    EXPECT_TRUE(identityOf("Gene.Link", gene.CombatEntity())->Route().empty());
    // This entity has a component but no unit, so the lookup finds no state and the run source
    // must spell out the entity.
    const auto stranger = test.world->CreateAbilitySystem();
    const EntityHandle entity = stranger->Owner();
    EXPECT_EQ(identityOf("Gene.Link", entity)->RunSourceId().Text(),
              "AttributeContribution:Gene.Link|" + std::to_string(entity.worldId) + ":" +
                  std::to_string(entity.index) + ":" + std::to_string(entity.generation));
}

TEST_F(Contributions, EachAddIsABonusOfItsOwn) {
    TestHost& tower = AddHost();
    // Both calls use the same rule. Set would change one bonus under a name, whereas Add makes a
    // second: 10 + 2 + 2 = 14.
    const auto add = [&] { return service->Add(&tower.Object(), kAttack, Bonus::AddValue, 2, "Tower.Test"); };
    const AttributeContributionHandle first = add();
    add();
    EXPECT_EQ(Attack(tower), 14);
    // The handle is good, but the owner named with it is not the one that has the bonus, so
    // nothing is removed.
    service->Remove(&AddHost().Object(), first);
    EXPECT_EQ(Attack(tower), 14) << "another owner's";
    service->Remove(&tower.Object(), first);
    EXPECT_EQ(Attack(tower), 12);
    EXPECT_EQ(service->GetSourceTotal(tower.Object().InstanceId(), kAttack, Bonus::AddValue), 2);
    // The old handle reads 0 although an equal bonus of the same rule is still there.
    EXPECT_EQ(service->GetSourceValue(first), 0);
}

// A handle may change its value but neither its unit nor its rule. To move on, it has to be
// emptied first, which a value of zero does.
TEST_F(Contributions, AHandleStaysWithItsUnitAndRule) {
    TestHost& tower = AddHost();
    TestHost& other = AddHost();
    AttributeContributionHandle handle;
    service->SetSourceValue(handle, Request(tower, 5.0f));
    constexpr char kMoved[] = "属性来源句柄不能转移到其他实体或规则。";
    ExpectError(ErrorKind::InvalidOperation, kMoved,
                [&] { service->SetSourceValue(handle, Request(other, 5.0f)); });
    ExpectError(ErrorKind::InvalidOperation, kMoved,
                [&] { service->SetSourceValue(handle, Request(tower, 5.0f, "Other")); });
    // 10 + 5: the two refused calls neither removed the bonus nor changed it.
    EXPECT_EQ(Attack(tower), 15);
    service->SetSourceValue(handle, Request(tower, 0.0f));
    EXPECT_FALSE(handle.IsValid());
    EXPECT_EQ(Attack(tower), 10);
}

TEST_F(Contributions, FixedGrowthLosesNothing) {
    TestHost& tower = AddHost();
    AttributeContributionHandle handle;
    for (int i = 0; i < 3; ++i)
        service->AddFixedGrowth(handle, &tower.Object(), tower.CombatEntity(), "Growth",
                                Property::CriHitDamage, 0.1f);
    // Three times 0.1 is exactly 300000 millionths. Adding up floats would carry along the
    // rounding error of 0.1f.
    EXPECT_EQ(tower.state->CaptureSources().at(0)->Value(), GameplayModifierValue(300000, 1000000));
}

// The record used to run ahead of the unit: the same call again then counted as "no change".
TEST_F(Contributions, ARefusedChangeCanBeTriedAgain) {
    TestHost& tower = AddHost();
    AttributeContributionHandle handle;
    service->SetSourceValue(handle, Request(tower, 5.0f));
    // In the storage box the unit refuses it.
    const auto refuse = [&] {
        ExpectError(ErrorKind::Argument, "收纳状态不接受场上或临时来源。",
                    [&] { service->SetSourceValue(handle, Request(tower, 8.0f)); });
    };
    // Only the context changes; the bonus of 5 stays on record, which the reads below rely on.
    tower.state->ChangeContext(UnitContext::Stored, false);
    refuse();
    EXPECT_EQ(service->GetSourceValue(handle), 5);
    // The second try has to fail like the first. If the record already said 8, the call would find
    // nothing to do and return quietly.
    refuse();
    tower.state->ChangeContext(UnitContext::Field, false);
    service->SetSourceValue(handle, Request(tower, 8.0f));
    // 10 + 8 = 18: once the unit is back on the field, the same call goes through.
    EXPECT_EQ(Attack(tower), 18);

    // The unit takes it, then an observer fails: the record must not fall back.
    const auto failing =
        tower.state->propertyChanged.Subscribe([](Property) { ThrowInvalidOperation("no"); });
    // The error comes from the observer, after the unit has taken the 9. Unlike the refusal above,
    // it doesn't undo the change, so record and unit must both say 9.
    ExpectError(ErrorKind::Aggregate, "", [&] { service->SetSourceValue(handle, Request(tower, 9.0f)); });
    EXPECT_EQ(Attack(tower), 19);
    EXPECT_EQ(service->GetSourceValue(handle), 9);
}

TEST_F(Contributions, ARefusedNewBonusLeavesNoRecord) {
    TestHost& tower = AddHost();
    tower.state->ChangeContext(UnitContext::Stored, false);
    AttributeContributionHandle handle;
    ExpectError(ErrorKind::Argument, "收纳状态不接受场上或临时来源。",
                [&] { service->SetSourceValue(handle, Request(tower, 5.0f)); });
    // A new bonus has no earlier value to fall back to, so after the refusal neither the handle
    // nor the list of the object may show one.
    EXPECT_EQ(service->GetSourceValue(handle), 0);
    EXPECT_EQ(service->GetSourceTotal(tower.Object().InstanceId(), kAttack, Bonus::AddValue), 0);
}

TEST_F(Contributions, EndWithTheirOwnerTheirUnitAndTheirOrigin) {
    TestHost& tower = AddHost();
    TestHost& gene = AddHost();
    // Three ties to tell apart: A is on the tower but comes from the gene, B is the tower's own, C
    // is on the gene.
    service->Set(&tower.Object(), "Gene.A", kAttack, Bonus::AddValue, 1, gene.CombatEntity());
    service->Set(&tower.Object(), "Gene.B", kAttack, Bonus::AddValue, 2);
    service->Set(&gene.Object(), "Gene.C", kAttack, Bonus::AddValue, 4);
    EXPECT_EQ(Attack(tower), 13);
    // Ends A through its origin and C through its unit. Only B is left on the tower: 10 + 2 = 12.
    test.units->Remove(gene.state->Id());
    EXPECT_EQ(Attack(tower), 12);
    EXPECT_EQ(service->GetSourceValue(&gene.Object(), "Gene.C"), 0);
    service->Release(&tower.Object());
    EXPECT_EQ(Attack(tower), 10);
    service->Set(&tower.Object(), "Gene.D", kAttack, Bonus::AddValue, 1);
    // Disposing takes bonuses off the units as well. After that Set does nothing and doesn't
    // throw.
    service->Dispose();
    EXPECT_EQ(Attack(tower), 10);
    service->Set(&tower.Object(), "Gene.D", kAttack, Bonus::AddValue, 1);
    EXPECT_EQ(Attack(tower), 10);
}

// A restored unit takes over a host that already has bonuses.
TEST_F(Contributions, ComeBackOnceTheirHostHasANewState) {
    TestHost& tower = AddHost();
    SceneObject* const owner = &tower.Object();
    AttributeContributionHandle handle;
    AttributeContributionBinding binding("Skill.Test", kAttack, Bonus::AddValue, "Primary");
    // The three ways to give a bonus add 1, 10 and 100, so each digit of the attack shows which of
    // them are in force.
    const auto setAll = [&] {
        service->Set(owner, "Obstacle.Bush.Attack", kAttack, Bonus::AddValue, 1);
        service->SetSourceValue(handle, Request(tower, 10));
        binding.Set(&tower, 100);
    };
    setAll();
    // Growth adds to what the handle has: 10 + 10 = 20, and the attack is 10 + 1 + 20 + 100 = 131.
    service->AddFixedGrowth(handle, owner, tower.CombatEntity(), "Test.Rule", kAttack, 10);
    EXPECT_EQ(Attack(tower), 131);

    // The component is passed on while the unit id and the state are new, so a bonus has to notice
    // the change of state and not just a change of component.
    tower.state = test.units->AttachExisting(UnitId::Create(), tower.state->DefinitionPtr(),
                                             UnitContext::Field, tower.state->AbilitySystem());
    EXPECT_EQ(Attack(tower), 10);
    EXPECT_EQ(binding.GetValue(&tower), 0);
    service->AddFixedGrowth(handle, owner, tower.CombatEntity(), "Test.Rule", kAttack, 10);
    // The record still had 20, the growth makes it 30, and 10 + 30 = 40. The named bonus and the
    // one from the binding are not back yet.
    EXPECT_EQ(Attack(tower), 40) << "what had grown is not lost";
    setAll();
    // SetSourceValue replaces the 30 with 10, so the sum is 10 + 1 + 10 + 100 = 121.
    EXPECT_EQ(Attack(tower), 121);
    service->Release(owner);
    EXPECT_EQ(Attack(tower), 10);
}

TEST_F(Contributions, ABatchIsOneChangeForItsUnit) {
    TestHost& tower = AddHost();
    TestHost& other = AddHost();
    AttributeContributionHandle old, added, foreign;
    service->SetSourceValue(old, Request(tower, 5.0f, "Old"));
    service->SetSourceValue(foreign, Request(other, 5.0f, "Foreign"));
    // Starts listening after the first bonus is set, so that it hears only the batch.
    UnitListener listener(*tower.state);
    auto batch = service->CreateSourceChangeBatch(tower.CombatEntity());
    batch.SetSource(added, &tower.Object(), "New", kAttack, Bonus::AddValue, 1);
    batch.Remove(old);
    // A batch belongs to one entity. The wrong handle is refused at once, and what was gathered
    // before can still be committed.
    ExpectError(ErrorKind::InvalidOperation, "来源批次不能撤销其他实体的贡献。",
                [&] { batch.Remove(foreign); });
    // Before Commit the unit still shows 10 + 5, while the service already answers with the new
    // bonus.
    EXPECT_EQ(Attack(tower), 15);
    EXPECT_EQ(service->GetSourceValue(added), 1);
    batch.Commit();
    EXPECT_EQ(Attack(tower), 11);
    // One bonus came and one went, but the observers hear of attack once.
    EXPECT_EQ(listener.Take(), "Atk");
    batch.Commit();
    // One version for the bonus set at the start and one for the batch; the second Commit has
    // nothing left to do.
    EXPECT_EQ(tower.state->Version(), 2);
}

TEST_F(Contributions, TotalsStandByPropertyAndKind) {
    TestHost& tower = AddHost();
    service->Set(&tower.Object(), "A", Property::AttackSpeed, Bonus::Percent, 20);
    service->Set(&tower.Object(), "B", Property::AttackSpeed, Bonus::Percent, 5);
    service->Set(&tower.Object(), "C", kAttack, Bonus::AddValue, 3);
    std::array<float, 54> totals;
    // Any number but 0 will do: it shows that cells without a bonus are cleared and not just left
    // alone.
    totals.fill(7);
    service->CopySourceTotals(tower.Object().InstanceId(), totals);
    // Cell 17 is property 6, kind 3: (6 - 1) * 3 + 3 - 1. Both percentages share it, 20 + 5 = 25,
    // and with cell 10 that leaves 52 of the 54 at zero.
    EXPECT_EQ(totals[17], 25);
    EXPECT_EQ(totals[10], 3);
    EXPECT_EQ(std::count(totals.begin(), totals.end(), 0.0f), 52);
    // The attack is 13; without C it is 10, while an unknown name leaves nothing out.
    EXPECT_EQ(service->ReadWithoutSource(tower, kAttack, "C"), 10);
    EXPECT_EQ(service->ReadWithoutSource(tower, kAttack, "unknown"), 13);
}

// ---- bindings

TEST_F(Contributions, ABindingMovesFromUnitToUnit) {
    TestHost& first = AddHost();
    TestHost& second = AddHost();
    AttributeContributionBinding binding("Coating.P_Gilded", kAttack, Bonus::AddValue, "Primary");
    binding.Set(&first, 5);
    // The value is the same but the host is another, so the binding must take the bonus off the
    // first unit before it counts as set.
    binding.Set(&second, 5);
    EXPECT_EQ(Attack(first), 10);
    EXPECT_EQ(Attack(second), 15);
    EXPECT_EQ(binding.GetValue(&first), 0);
    EXPECT_EQ(binding.GetValue(&second), 5);
    EXPECT_EQ(second.state->CaptureSources().at(0)->Identity().ContentId().Text(), "P_Gilded");
    // Takes the bonus away without telling the binding, which must not go on with its old handle.
    service->Release(&second.Object());
    binding.Set(&second, 6);
    EXPECT_EQ(Attack(second), 16) << "taken away by others, made anew";
    // Without a host the binding only gives up what it had, here the bonus on the second unit.
    binding.Set(nullptr, 6);
    EXPECT_EQ(Attack(second), 10);
    ExpectError(ErrorKind::Argument, "来源输入必须有限。",
                [&] { binding.Set(&first, std::numeric_limits<float>::infinity()); });
    ExpectError(ErrorKind::Argument, "属性绑定必须声明规则、实例槽位、属性和操作。",
                [] { AttributeContributionBinding("Rule", kAttack, Bonus::None, "Primary"); });
}

TEST_F(Contributions, AWaitingChangeLapsesWhenItIsOvertaken) {
    TestHost& tower = AddHost();
    // Optional, so that a binding can be destroyed while its change is still waiting.
    std::optional<AttributeContributionBinding> binding(std::in_place, "Rule", kAttack, Bonus::AddValue,
                                                        "Primary");
    std::string log;
    const auto queue = [&](float value) {
        binding->SetAndThen(
            &tower, value, [&] { log += "before "; }, [&] { log += "committed "; },
            [&] { log += "failed "; });
    };
    // Outside a flush nothing has to wait, and both callbacks have run by the time the call
    // returns.
    queue(1);
    EXPECT_EQ(log, "before committed ");
    const std::pair<const char*, std::function<void()>> overtaking[] = {
        {"Set", [&] { binding->Set(&tower, 7); }},
        {"Clear", [&] { binding->Clear(); }},
        {"CancelPendingChanges", [&] { binding->CancelPendingChanges(); }},
        {"the end of the binding", [&] { binding.reset(); }},
    };
    for (const auto& [name, overtake] : overtaking) {
        log.clear();
        // Within a flush the change waits, which leaves room to overtake it before it runs.
        test.InFlush([&, &run = overtake] {
            queue(99);
            run();
        });
        // A change that lapsed calls none of its callbacks, not even the one for failure.
        EXPECT_EQ(log, "") << name;
        // Had the 99 been applied, the attack would be 109. The limit is loose because a Set
        // leaves a bonus of 7 behind, and the others may leave less.
        EXPECT_LT(Attack(tower), 99) << name;
    }
    // The last case destroyed the binding, so a new one is needed from here on.
    binding.emplace("Rule", kAttack, Bonus::AddValue, "Second");
    test.InFlush([&] {
        queue(2);
        queue(3);
    });
    EXPECT_EQ(binding->GetValue(&tower), 3) << "both run, the later one stays";
    log.clear();
    binding->ClearAndThen(&tower, [&] { log += "cleared"; });
    EXPECT_EQ(log, "cleared");
    EXPECT_EQ(binding->GetValue(&tower), 0);
}

// ---- everything at once

TEST_F(Contributions, RandomChangesNeverTearTheIndices) {
    // Bonuses pass between four units, so that changes to one also reach into the indices of the
    // others.
    std::vector<TestHost*> hosts;
    for (int i = 0; i < 4; ++i) hosts.push_back(&AddHost());
    constexpr int kRules = 5;
    // One handle for each host and rule. The first two rules work by name and leave theirs unused.
    std::vector<std::array<AttributeContributionHandle, kRules>> handles(hosts.size());
    for (RandomTest run(200'000); run.Next();) {
        Random& random = run.Source();
        // The upper end of Range is not included, so the index always fits.
        const auto index = static_cast<std::size_t>(random.Range(0, static_cast<int>(hosts.size())));
        TestHost& host = *hosts[index];
        const auto rule = static_cast<std::size_t>(random.Range(0, kRules));
        const std::string name = "Rule" + std::to_string(rule);
        // From 0 to 3. Zero makes many of the calls a removal, and rule 0 also uses the number to
        // pick the origin, so it must stay below the number of hosts.
        const float value = static_cast<float>(random.Range(0, 4));
        const auto change = [&, name, value, rule, index] {
            switch (rule) {
                case 0:
                    return service->Set(&host.Object(), name, kAttack, Bonus::AddValue, value,
                                        hosts[static_cast<std::size_t>(value)]->CombatEntity());
                // Removes by name what rule 0 has set, and does so just as often when there is
                // nothing to remove.
                case 1: return service->Remove(&host.Object(), "Rule0");
                default: return service->SetSourceValue(handles[index][rule], Request(host, value, name));
            }
        };
        // Three of the twelve numbers are special: a release, a change of unit and a change during
        // a flush. The other nine make the change directly, so bonuses pile up between releases.
        switch (random.Range(0, 12)) {
            case 0: service->Release(&host.Object()); break;
            case 1:
                // Also ends bonuses that this unit gave to other hosts through rule 0.
                test.units->Remove(host.state->Id());
                host.state = test.AddUnit();
                // The old unit's bonuses are gone with its entity.
                handles[index] = {};
                break;
            case 2: test.InFlush(change); break;
            default: change();
        }
        // Done after every step, so that a failure points to the step that caused it.
        service->Validate();
        // Looks at all hosts and not only at the one just changed, since the end of a unit can
        // lower another's attack. All bonuses here are flat, so the attack must be 10 plus their
        // sum.
        for (const TestHost* each : hosts)
            ASSERT_EQ(Attack(*each),
                      10 + service->GetSourceTotal(const_cast<TestHost*>(each)->Object().InstanceId(),
                                                   kAttack, Bonus::AddValue))
                << run.Run();
    }
}

}  // namespace
}  // namespace game
