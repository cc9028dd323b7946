/*
 * Provides a complete ability world whose time, combat and logging are in the test's hands. A test
 * registers tags, effects and abilities on TestWorld, calls Start once, adds units and then moves
 * time with Advance, which completes due waits and ticks the world once. The clock, combat and log
 * objects are shared with the service set, so a test can change their switches or read their
 * counters while the world runs. TestEffectLogic and TestReceiver let it record or react to what
 * happens inside.
 */
#pragma once

#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/definitions/ability.h"
#include "combat/ability_system/definitions/ability_definition.h"
#include "combat/ability_system/definitions/catalog_set.h"
#include "combat/ability_system/definitions/effect_application.h"
#include "combat/ability_system/definitions/effect_definition.h"
#include "combat/ability_system/definitions/effect_logic.h"
#include "combat/ability_system/diagnostics/rejection_history.h"
#include "combat/ability_system/diagnostics/task_diagnostics.h"
#include "combat/ability_system/values/service_set.h"
#include "combat/ability_system/values/system_options.h"
#include "combat/ability_system/world/effect_restoration.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"

#include <functional>
#include <map>
#include <string>

// A world to test rules in: the test turns its clock, its units have plain health, and what happens is
// written down.
namespace game {

// Time moves only through Advance or by setting `now`; setting `now` alone completes no waits.
class TestClock final : public IGameplayClock {
public:
    double now = 0;

    double Time() const override { return now; }
    engine::Task<void> DelayAsync(double seconds, engine::CancellationToken token) override {
        // A token cancelled beforehand gets a finished task, and no wait is stored.
        if (token.IsCancelled()) return engine::CancelledTask<void>();
        auto wait = std::make_shared<Wait>();
        wait->end = now + seconds;
        // Weak: the wait holds the registration, so it must not hold itself.
        wait->registration = token.Register([weak = std::weak_ptr(wait)] {
            // The wait may be gone or completed by now, hence the lock and the Try form.
            if (const auto cancelled = weak.lock()) cancelled->source.TrySetCancelled();
        });
        waits_.push_back(wait);
        return wait->source.GetTask();
    }
    void Advance(double seconds) {
        // Time jumps in one step. From 1, Advance(2) gives 3: a wait ending at 3 completes, one
        // ending at 3.5 stays. Code resumed by a wait reads 3, even if that wait was due at 2.
        now += seconds;
        // Goes by index and copies the pointer because completing a wait may run code that calls
        // DelayAsync and grows the vector. Such a new wait is visited in the same pass, and
        // completes at once if its delay is zero.
        for (std::size_t i = 0; i < waits_.size(); ++i)
            if (const auto wait = waits_[i]; wait->end <= now) wait->source.TrySetResult();
        // Removal waits until the loop is over, so indices stay valid in it. It also drops waits
        // that were cancelled since the last call.
        std::erase_if(waits_, [](const auto& wait) { return wait->source.IsCompleted(); });
    }

private:
    struct Wait {
        double end = 0;
        engine::TaskSource<void> source;
        engine::CancellationRegistration registration;
    };
    std::vector<std::shared_ptr<Wait>> waits_;
};

// Whole health points, no armor, and a critical hit whenever the chance is 100.
class TestCombat final : public IGameplayCombatService {
public:
    // A target without an entry gets one with 0 health on first access.
    std::unordered_map<EntityHandle, std::int64_t> health;
    // Each accepted calculation adds one; its commit or cancellation takes it away. A value other
    // than 0 at the end means that a calculation was left open.
    int openContexts = 0;
    int calculations = 0;
    bool rejectsAll = false;
    bool failsToCommit = false;

    GameplayDamageCalculation CalculateDamage(const GameplayDamageRequest& request, float prepared) override {
        ++calculations;
        // The context index of -1 marks that nothing was opened, so a later commit or cancel
        // leaves the counter alone.
        if (rejectsAll) return {prepared, false, true, -1, 0};
        ++openContexts;
        const bool isCritical = request.criticalChance >= 100;
        return {isCritical ? prepared * request.criticalMultiplier : prepared, isCritical, false, 0, 1};
    }
    GameplayDamageResult CommitDamage(const GameplayDamageRequest& request,
                                      const GameplayDamageCalculation& calculation) override {
        if (calculation.serviceContextIndex < 0) return {};
        // Throws before the context is closed, so the caller still has to call CancelDamage to
        // bring the counter back.
        if (failsToCommit) engine::ThrowInvalidOperation("commit failed");
        --openContexts;
        if (calculation.rejected) return {};
        std::int64_t& left = health[request.target];
        const auto damage = static_cast<std::int64_t>(calculation.damage);
        // With 30 health and 50.9 damage, 50 whole points count: 30 are lost, 20 are left over,
        // and the last argument is true. A target already at 0 loses nothing, so that argument is
        // false for it.
        const std::int64_t lost = std::min(left, damage);
        left -= lost;
        return GameplayDamageResult(lost, 0, damage - lost, lost > 0 && left == 0);
    }
    void CancelDamage(const GameplayDamageCalculation& calculation) override {
        if (calculation.serviceContextIndex >= 0) --openContexts;
    }
    // No maximum is kept, so healing can lift a unit above the health it started with.
    GameplayHealingResult CommitHealing(EntityHandle, EntityHandle target, float amount) override {
        health[target] += static_cast<std::int64_t>(amount);
        return {amount, amount, 0};
    }
};

// Keeps only the message texts, in the order reported; owner, ability and cue are not recorded.
class TestLog final : public IGameplaySystemLog {
public:
    std::vector<std::string> failures;

    void ReportAbilityException(EntityHandle, AbilityHandle, std::exception_ptr failure) override {
        failures.push_back(engine::ToError(failure).Message());
    }
    void ReportCueException(EntityHandle, const GameplayCueRequest&, std::exception_ptr failure) override {
        failures.push_back(engine::ToError(failure).Message());
    }
};

// Calls a function for each event, whoever gets it.
class TestReceiver final : public IGameplayEventReceiver {
public:
    // Must be set before the first event arrives, since calling an empty std::function throws.
    std::function<void(AbilitySystemComponent&, GameplayEvent&)> onEvent;

    TestReceiver() = default;
    explicit TestReceiver(std::function<void(AbilitySystemComponent&, GameplayEvent&)> function)
        : onEvent(std::move(function)) {}
    void ReceiveGameplayEvent(AbilitySystemComponent& owner, GameplayEvent& event) override {
        onEvent(owner, event);
    }
};

// Writes down every hook, and runs the test's own function in it.
class TestEffectLogic final : public GameplayEffectLogic {
public:
    std::string log;
    // Keyed by the bare hook name given to Note, without the detail: the key is "merged" where the
    // log says "merged1>2".
    std::map<std::string, std::function<void(const Context&)>> on;
    // Left empty, every spec is accepted.
    std::function<bool(const GameplayEffectSpec&)> canApply;
    // Left empty, the stack count stays at its current value whatever comes in.
    std::function<std::int32_t(std::int32_t current, std::int32_t incoming)> customStack;

    bool CanApply(const Context&, const GameplayEffectSpec& spec) override {
        return !canApply || canApply(spec);
    }
    std::int32_t CalculateCustomStack(std::int32_t current, std::int32_t incoming, std::int32_t) override {
        return customStack ? customStack(current, incoming) : current;
    }
    void OnInstant(const Context& c, const GameplayEffectSpec&) override { Note(c, "instant"); }
    void OnAdded(const Context& c, const GameplayEffectSpec&) override { Note(c, "added"); }
    void OnAddedRollback(const Context& c) override { Note(c, "added-rollback"); }
    void OnRestored(const Context& c, const GameplayEffectSpec&) override { Note(c, "restored"); }
    void OnRestoreRollback(const Context& c) override { Note(c, "restore-rollback"); }
    void OnMerged(const Context& c, const GameplayEffectSpec&, std::int32_t previous,
                  std::int32_t current) override {
        Note(c, "merged", std::to_string(previous) + ">" + std::to_string(current));
    }
    void OnStackAdjusted(const Context& c, std::int32_t previous, std::int32_t current) override {
        Note(c, "adjusted", std::to_string(previous) + ">" + std::to_string(current));
    }
    void OnOverflow(const Context& c, const GameplayEffectSpec&) override { Note(c, "overflow"); }
    void OnPeriodic(const Context& c) override { Note(c, "periodic"); }
    void OnInhibitionChanged(const Context& c, bool isInhibited) override {
        Note(c, isInhibited ? "inhibited" : "revived");
    }
    void OnRemoved(const Context& c, GameplayEffectRemovalReason reason) override {
        // The reason is logged as its enum number, so reordering that enum changes the expected
        // logs.
        Note(c, "removed", std::to_string(static_cast<int>(reason)));
    }
    // What was written since the last call.
    std::string TakeLog() { return std::exchange(log, {}); }

private:
    void Note(const Context& context, const std::string& hook, const std::string& detail = {}) {
        // Written before the test's function runs, so hooks set off by that function appear after
        // the one that caused them. Entries are parted by one space, as in "added merged1>2".
        log += (log.empty() ? "" : " ") + hook + detail;
        // Looks up with find, so hooks without a function add no empty entries to the map.
        if (const auto function = on.find(hook); function != on.end() && function->second)
            function->second(context);
    }
};

class TestWorld {
public:
    // Has to be declared before `power` and `mana`, whose initializers register in it; members are
    // initialized in declaration order.
    std::shared_ptr<GameplayCatalogSet> catalogs = std::make_shared<GameplayCatalogSet>();
    std::shared_ptr<TestClock> clock = std::make_shared<TestClock>();
    std::shared_ptr<TestCombat> combat = std::make_shared<TestCombat>();
    std::shared_ptr<TestLog> log = std::make_shared<TestLog>();
    std::shared_ptr<GameplayServiceSet> services = std::make_shared<GameplayServiceSet>();
    std::shared_ptr<GameplaySystemOptions> options = std::make_shared<GameplaySystemOptions>();
    // Null until Start, so units can't be added and time can't be advanced before it.
    std::shared_ptr<GameplayAbilitySystemWorld> world;
    // Without upper limits that matter here.
    GameplayAttributeId power = catalogs->attributes.Register({"Test.Power", 0, 1e6f, false, 0, false});
    IntegerAttributeId mana = catalogs->integerAttributes.Register("Test.Mana", 0, 1000, false);

    TestWorld() {
        services->clock = clock;
        services->combat = combat;
        services->log = log;
    }
    // A known name gives back its existing id, so a test may ask for the same tag repeatedly
    // before Start.
    GameplayTagId Tag(const std::string& name) { return catalogs->tags.Register(name); }
    EffectRuntimeId Register(const GameplayEffectDefinitionBuilder& builder) {
        return catalogs->effects.Register(builder.Build());
    }
    AbilityRuntimeId Register(const GameplayAbilityDefinitionBuilder& builder) {
        return catalogs->abilities.Register(builder.Build());
    }
    // No registration after this.
    void Start() {
        // Sealing comes before the world is created, because tag containers refuse an unsealed tag
        // catalog.
        catalogs->Seal();
        world = GameplayAbilitySystemWorld::Create(catalogs, services, options);
    }
    std::shared_ptr<AbilitySystemComponent> AddUnit(std::int64_t health = 100) {
        auto unit = world->CreateAbilitySystem();
        // Health is kept by the combat service under the unit's handle, which exists only once the
        // unit does.
        combat->health[unit->Owner()] = health;
        return unit;
    }
    void Advance(double seconds) {
        // The clock goes first so that the tick sees the new time. There is one tick however long
        // the step: Advance(5) is not five ticks of one second.
        clock->Advance(seconds);
        world->Tick();
    }
    static GameplayEffectSpec Spec(EffectRuntimeId effect, const AbilitySystemComponent& source,
                                   std::int32_t stacks = 1) {
        GameplayEffectSpec spec;
        spec.effectRuntimeId = effect;
        spec.source.entity = source.Owner();
        spec.stackDelta = stacks;
        spec.magnitude = 1;
        return spec;
    }
    // Sets only source, target and base damage; a test that wants a critical hit sets
    // criticalChance and criticalMultiplier on the result.
    static GameplayDamageRequest Hit(const AbilitySystemComponent& source,
                                     const AbilitySystemComponent& target, float damage) {
        GameplayDamageRequest request;
        request.source = source.Owner();
        request.target = target.Owner();
        request.baseDamage = damage;
        return request;
    }
    // Calls `function` for each event of this type on the unit, as long as the unit lives.
    void Listen(AbilitySystemComponent& unit, GameplayEventType type,
                std::function<void(AbilitySystemComponent&, GameplayEvent&)> function) {
        // The world is given a raw pointer, so each receiver has its own allocation and keeps its
        // address when the vector grows. It lives as long as this TestWorld.
        receivers_.push_back(std::make_unique<TestReceiver>(std::move(function)));
        unit.Events().Register(type, 0, 0, GameplayEventListenerOwner::External(), receivers_.back().get());
    }

private:
    std::vector<std::unique_ptr<TestReceiver>> receivers_;
};

}  // namespace game
