// A unit's beginning and end, its leases, and the run of its commands.

#include "combat/unit_state/state/unit_state.h"

#include "combat/unit_state/state/state_workspace.h"
#include "combat/unit_state/state/unit_state_command.h"
#include "engine/base/error.h"

#include <algorithm>
#include <atomic>

namespace game {
namespace {

// One counter for the whole process: a lease never fits another unit's host by chance.
std::atomic<std::int64_t> nextBindingGeneration = 0;

}  // namespace

// ---- the beginning

UnitStatePtr UnitState::Create(GameplayAbilitySystemWorld& world, CombatAttributeSchemaPtr schema, UnitId id,
                               GameplayUnitDefinitionPtr definition, UnitContext context,
                               const std::shared_ptr<AbilitySystemComponent>& released,
                               const GameplayStateCommandContext& creationContext) {
    // Everything is checked before a component is created, so a refusal leaves nothing to clean
    // up.
    if (!schema || !schema->BelongsTo(world.Catalogs()) || !definition || !IsDefined(context) ||
        !id.IsValid())
        ThrowArgument("单位状态创建参数无效。");
    // A running command may create units in its own world only; without one, the world must be at
    // a safe point.
    if (creationContext.IsExecuting())
        creationContext.RequireWorld(world);
    else if (!world.IsAtSafePoint())
        ThrowInvalidOperation("单位创建必须在提交安全点进行。");

    const auto asc = world.CreateReusableAbilitySystem(released);
    const EntityHandle entity = asc->Owner();
    // Until the state is returned nobody owns the new component, so a throw from the constructor
    // or Initialize has to destroy it here.
    try {
        const auto state =
            std::make_shared<UnitState>(Key{}, std::move(schema), id, std::move(definition), context, asc);
        state->Initialize();
        return state;
    } catch (...) {
        FirstFailure failure;
        // The exception is kept before the cleanup runs. The bare throw at the end makes sure that
        // the handler can't be left without one.
        failure.Keep(std::current_exception());
        failure.Run([&] { world.DestroyAbilitySystem(entity); });
        failure.ThrowIfAny();
        throw;
    }
}

// The component lived before this call, so unlike in Create a failure does not destroy it.
UnitStatePtr UnitState::Attach(GameplayAbilitySystemWorld& world, CombatAttributeSchemaPtr schema, UnitId id,
                               GameplayUnitDefinitionPtr definition, UnitContext context,
                               std::shared_ptr<AbilitySystemComponent> existing) {
    if (!schema || !schema->BelongsTo(world.Catalogs()) || !definition || !existing || !IsDefined(context) ||
        !id.IsValid() || &existing->World() != &world || !existing->IsOperational() ||
        !world.Entities().IsValid(existing->Owner()))
        ThrowArgument("单位状态接管参数无效。");
    const auto state = std::make_shared<UnitState>(Key{}, std::move(schema), id, std::move(definition),
                                                   context, std::move(existing));
    state->Initialize();
    return state;
}

// Members are set in the order of their declaration. By the time entity_ is set, the parameter asc
// has been moved from, so the owner must be read through asc_, which is declared earlier.
UnitState::UnitState(Key, CombatAttributeSchemaPtr schema, UnitId id, GameplayUnitDefinitionPtr definition,
                     UnitContext context, std::shared_ptr<AbilitySystemComponent> asc)
    : schema_(std::move(schema)),
      asc_(std::move(asc)),
      workspace_(StateWorkspace::Rent()),
      id_(id),
      definition_(std::move(definition)),
      context_(context),
      entity_(asc_->Owner()),
      metadata_(UnitPersistenceMetadata::Empty()) {}

// Letting go of the last owner does not destroy the component; that takes Dispose. The handlers
// must still be removed, since they point to this object.
UnitState::~UnitState() {
    if (!disposed_) StopListening();
    ReleaseWorkspace();
}

void UnitState::Initialize() {
    const GameplayUnitDefinition& definition = *definition_;
    // The rounding is set before the schema writes the first maximum.
    asc_->IntegerAttributes().SetRounding(schema_->MaximumHealth, definition.MaximumHealthRounding());
    schema_->Initialize(*asc_, {.health = definition.Health(),
                                .maximumHealth = definition.Health(),
                                .armor = definition.Armor(),
                                .mana = definition.Mana(),
                                .attack = definition.Attack(),
                                .attackSpeed = definition.AttackSpeed(),
                                .criticalChance = definition.CriticalChance(),
                                .criticalMultiplier = definition.CriticalMultiplier(),
                                .moveSpeed = definition.MoveSpeed(),
                                .mass = definition.Mass()});
    InAttributeTransactions(*asc_, [&] {
        constexpr float kInfinity = std::numeric_limits<float>::infinity();
        for (const UnitAttributeBase& attribute : definition.AdditionalAttributes()) {
            asc_->Attributes().SetBaseValue(schema_->GetScalar(attribute.property), attribute.value);
            SetDefinitionLimits(attribute.property, attribute.minimum, attribute.maximum, attribute.value,
                                attribute.maximumBonus);
        }
        // Attack and attack speed get an upper limit alone; the infinities leave the lower end and
        // the size of the bonus open.
        SetDefinitionLimits(EUnitProperty::Atk, -kInfinity, definition.AttackMaximum(), 0, kInfinity);
        SetDefinitionLimits(EUnitProperty::AttackSpeed, -kInfinity, definition.AttackSpeedMaximum(), 0,
                            kInfinity);
    });
    // The schema was given the uncapped armor, so it is cut here: 60 with a maximum of 50 becomes
    // 50.
    asc_->IntegerAttributes().Set(schema_->Armor, std::min(definition.Armor(), definition.ArmorMaximum()));
    // Listening starts last, so the starting values reach no handler and a new unit stands at
    // version 0.
    asc_->Attributes().changed.Add(this, &UnitState::OnAttributeChanged);
    asc_->IntegerAttributes().changed.Add(this, &UnitState::OnIntegerAttributeChanged);
}

void UnitState::SetDefinitionLimits(EUnitProperty property, float minimum, float maximum, float bonusBase,
                                    float maximumBonus) {
    constexpr float kInfinity = std::numeric_limits<float>::infinity();
    // A property without limits gets no entry. Limits that a component already has are not removed
    // here; DetachForReplacement clears them.
    if (minimum == -kInfinity && maximum == kInfinity && maximumBonus == kInfinity) return;
    asc_->Attributes().SetFinalLimits(schema_->GetScalar(property),
                                      {minimum, maximum, bonusBase, maximumBonus});
}

// ---- the end

void UnitState::StopListening() {
    asc_->Attributes().changed.Remove(this, &UnitState::OnAttributeChanged);
    asc_->IntegerAttributes().changed.Remove(this, &UnitState::OnIntegerAttributeChanged);
}

void UnitState::ReleaseWorkspace() {
    StateWorkspace::Return(std::move(workspace_));
}

void UnitState::Dispose() {
    if (disposed_) return;
    // If the component has gone to another owner, its transactions say nothing about this unit, so
    // only the unit's own commit and the world are checked.
    if (HasCurrentEntity())
        RequireCommitted();
    else if (changing_ || !World().IsAtSafePoint())
        ThrowInvalidOperation("单位释放必须在提交安全点进行。");

    // Clearing the observers may drop the last outside reference to the unit.
    const auto self = shared_from_this();
    resourceChanged.Clear();
    // Set before the component goes, so that a call arriving during the teardown finds the unit
    // released: leases are refused and commands return at once.
    disposed_ = true;
    StopListening();
    // The entity remembered from construction is destroyed, not the component's present owner,
    // which may belong to another unit.
    RunBracketed(
        [this] {
            propertyChanged.Clear();
            // While observers are being told, their round still needs the lists, and gives them back.
            if (!notifying_) return ReleaseWorkspace();
            workspace_->sources.clear();
            workspace_->materialized.clear();
        },
        [this] { World().DestroyAbilitySystem(entity_); });
}

void UnitState::DetachForReplacement() {
    if (disposed_) return;
    if (changing_ || !World().IsAtSafePoint()) ThrowInvalidOperation("单位状态替换必须在提交安全点进行。");
    const auto self = shared_from_this();
    // With the handlers gone, taking the bonuses off the component tells nobody.
    StopListening();
    // SortedSources returns its own list, so removing entries during the loop is no problem. The
    // workspace holds the sources and is therefore given back last.
    for (const auto& source : SortedSources()) RemoveMaterialized(source->StableId());
    asc_->Attributes().ClearFinalLimits();
    propertyChanged.Clear();
    resourceChanged.Clear();
    disposed_ = true;
    generation_ = 0;
    ReleaseWorkspace();
}

bool UnitState::HasCurrentEntity() const {
    // Components are reused, so a live one may serve another unit by now; the owner must still be
    // the entity seen at construction.
    return asc_->Owner() == entity_ && asc_->IsOperational();
}

GameplayAbilitySystemWorld& UnitState::World() const {
    return asc_->World();
}

// ---- leases

UnitBindingLease UnitState::NextLease() {
    const std::int64_t next = ++nextBindingGeneration;
    // The first lease is 1, because 0 stands for none. An atomic counter wraps to negative numbers
    // when it runs out, and the check comes before generation_ changes.
    if (next < 1) ThrowInvalidOperation("宿主租约代次已耗尽。");
    generation_ = next;
    return {id_, generation_};
}

UnitBindingLease UnitState::CaptureHostLease() {
    if (!IsActiveFieldHost()) ThrowInvalidOperation("只有有效场上宿主可以捕获来源租约。");
    // Repeated captures give the same lease, say generation 5, until BindHost moves on to 6 and
    // the holders of 5 are refused.
    return generation_ == 0 ? NextLease() : UnitBindingLease(id_, generation_);
}

UnitBindingLease UnitState::BindHost() {
    RequireCommitted();
    if (retired_) ThrowInvalidOperation("退休状态不能重新绑定宿主。");
    return NextLease();
}

bool UnitState::Accepts(const UnitBindingLease& lease) const {
    // The context is not checked here, so a lease from BindHost is accepted in the storage box
    // too, though CaptureHostLease works on the field alone.
    return !disposed_ && !retired_ && HasCurrentEntity() && lease.IsValid() && lease.unit == id_ &&
           lease.generation == generation_;
}

void UnitState::RetireHost() {
    generation_ = 0;
    retired_ = true;
}

// ---- commands

void UnitState::RequireCommitted() const {
    if (disposed_ || changing_ || !HasCurrentEntity() || !asc_->Attributes().IsCommitted() ||
        !asc_->IntegerAttributes().IsCommitted())
        ThrowInvalidOperation("单位状态已释放或尚未提交。");
}

void UnitState::RunCommand(const GameplayStateCommandContext& context, const UnitBindingLease& lease,
                           FunctionRef<void()> commit) {
    // A command may have waited while its unit was released or retired. That is no error: it does
    // nothing.
    if (disposed_ || retired_ || !HasCurrentEntity()) return;
    // An invalid lease means that the command was submitted without one, so there is no host to
    // compare.
    if (lease.IsValid() && !Accepts(lease)) return;

    // An observer may let go of the unit's last owner.
    const auto self = shared_from_this();
    // Inside another command of this unit: that one tells everything at its end.
    const bool isNested = IsRunningCommand();
    // isNested has to be read before this line, since afterwards the new context would make every
    // command look nested.
    const GameplayStateCommandContext outer = std::exchange(commandContext_, context);
    FirstFailure failure;
    const bool isCommitted = failure.Run(commit);
    // Restored before observers are told, so a change made by an observer runs as a command of its
    // own and not as a nested one.
    commandContext_ = outer;
    // A nested failure goes up through the outer commit. Whether the pending notifications are
    // told or dropped is decided there.
    if (isNested) return failure.ThrowIfAny();
    if (!isCommitted) {
        // Nothing was committed, so observers must not hear of it. A disposed unit has let go of
        // its observers already.
        if (!disposed_) DropPendingNotifications();
        failure.ThrowIfAny();
    }
    FlushPropertyChanges();
}

}  // namespace game
