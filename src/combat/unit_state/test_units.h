/*
 * Gives tests a started world with a unit service, plus ready-made definitions, identities and
 * bonuses, so that a test states only what it varies. AddUnit registers a definition when it is
 * needed and creates the unit; Source and Permanent build bonuses for that unit on top of Reason.
 * Code that must run inside the world's queue goes through InFlush, which wraps it in a state
 * command. A listener on a unit gathers its change events as one line of text to compare.
 */
#pragma once

#include "combat/ability_system/abilities/ability_set.h"
#include "combat/ability_system/error_expectations.h"
#include "combat/ability_system/test_world.h"
#include "combat/unit_state/inspection/unit_attribute_inspection.h"
#include "combat/unit_state/persistence/unit_snapshot.h"
#include "combat/unit_state/schema/combat_attribute_schema.h"
#include "combat/unit_state/service/unit_state_service.h"
#include "engine/registry/values.h"

// A world with units in it, for tests.
namespace game {

// Runs a function as a state command of the world.
class TestStateCommand final : public IGameplayStateCommand {
public:
    using Function = std::function<void(const GameplayStateCommandContext&)>;
    explicit TestStateCommand(Function function) : function_(std::move(function)) {}
    void Execute(const GameplayStateCommandContext& context) override { function_(context); }

private:
    Function function_;
};

class TestUnits : public TestWorld {
public:
    CombatAttributeSchemaPtr schema = std::make_shared<const CombatAttributeSchema>(catalogs);
    std::shared_ptr<UnitStateService> units;

    TestUnits() {
        Start();
        // Start() has to come first, because the service is built on the dereferenced world.
        units = std::make_shared<UnitStateService>(*world, schema);
    }
    ~TestUnits() {
        // A test may have disposed the world itself; the service is then left alone. This body
        // runs before members and base are destroyed, so world can still be asked.
        if (!world->IsDisposed()) units->Dispose();
    }

    // 100 health, 10 attack, 1 shot a second.
    static GameplayUnitDefinitionBuilder Tower() {
        return {.id = "T_Test",
                .version = "1",
                .health = 100,
                .attack = 10,
                .attackSpeed = 1,
                .criticalMultiplier = 2,
                .role = GameplayUnitRole::Tower,
                .abilities = std::make_shared<const GameplayAbilitySet>("Tower.Definition.T_Test",
                                                                        std::vector<AbilitySetAbility>(),
                                                                        std::vector<GameplayEffectSpec>())};
    }
    UnitStatePtr AddUnit(const GameplayUnitDefinitionBuilder& definition = Tower(),
                         UnitContext context = UnitContext::Field) {
        // Id and version decide, not the numbers: a changed Tower() still named "T_Test" and "1"
        // gets the definition registered first. Other stats need another id or version.
        if (!units->TryGetDefinition(definition.id, definition.version))
            units->RegisterDefinition(definition.Build());
        return units->Create(definition.id, definition.version, context);
    }
    // Runs `function` while the world works through its queue: whatever it submits has to wait.
    void InFlush(TestStateCommand::Function function) {
        world->SubmitStateCommand(MakeStateCommand<TestStateCommand>(std::move(function)));
    }
    void InFlush(std::function<void()> function) {
        // This lambda takes a context, so it fits only the overload above, which keeps the call
        // from recursing.
        InFlush([=](const GameplayStateCommandContext&) { function(); });
    }

    static AttributeSourceIdentityPtr Reason(const UnitState& unit, std::string_view rule = "Test.Rule",
                                             std::string_view slot = "Slot") {
        // No run source is given, as an identity has exactly one owner.
        return AttributeSourceIdentity::Create({.ruleId = rule,
                                                .instanceKey = slot,
                                                .originalUnit = unit.Id(),
                                                .contentId = "T_Test",
                                                .contentVersion = "1"});
    }
    // Left as it is, adds a flat 5 to attack on the field and is not saved.
    struct Bonus {
        std::string_view rule = "Test.Rule";
        const char* attribute = "Combat.Attack";
        AttributeModifierOperation operation = AttributeModifierOperation::FlatAdd;
        GameplayModifierValue value = 5.0f;
        AttributeSourceScope scope = AttributeSourceScope::Field;
        AttributeSourceSavePolicy savePolicy = AttributeSourceSavePolicy::None;
    };
    // Only the rule reaches Reason and the slot keeps its default, so two bonuses of a unit with
    // the same rule, attribute and operation share a stable id even if their values differ.
    static UnitAttributeSourcePtr Source(const UnitState& unit, const Bonus& bonus) {
        return UnitAttributeSource::Create({.target = unit.Id(),
                                            .identity = Reason(unit, bonus.rule),
                                            .attributeKey = bonus.attribute,
                                            .operation = bonus.operation,
                                            .value = bonus.value,
                                            .scope = bonus.scope,
                                            .savePolicy = bonus.savePolicy});
    }
    // Overwrites scope and policy in its own copy, whatever the caller set. They go together:
    // Create refuses the Unit policy with any scope but kPermanentScope.
    static UnitAttributeSourcePtr Permanent(const UnitState& unit, Bonus bonus) {
        bonus.scope = kPermanentScope;
        bonus.savePolicy = AttributeSourceSavePolicy::Unit;
        return Source(unit, bonus);
    }
};

// Writes down what a unit tells: "Atk Hp Health:100>90".
class UnitListener {
public:
    // Both callbacks keep this, so the listener must stay at its address while they are
    // subscribed.
    explicit UnitListener(UnitState& unit)
        : properties_(unit.propertyChanged.Subscribe([this](EUnitProperty property) {
              Note(EnumOf<EUnitProperty>().ToText(static_cast<std::int64_t>(property)));
          })),
          resources_(unit.resourceChanged.Subscribe([this](const UnitResourceChange& change) {
              static constexpr const char* kNames[] = {"Health", "Armor", "Mana"};
              Note(std::string(kNames[static_cast<int>(change.resource)]) + ":" +
                   std::to_string(change.before) + ">" + std::to_string(change.after));
          })) {}
    // What was told since the last call.
    std::string Take() { return std::exchange(log_, {}); }

private:
    void Note(const std::string& text) { log_ += (log_.empty() ? "" : " ") + text; }

    // Declared before the subscriptions, so it exists before a callback can write to it and is
    // destroyed after them.
    std::string log_;
    Subscription properties_;
    Subscription resources_;
};

}  // namespace game
