// Fifty units, and tens of thousands of things done to them at random, from outside and from inside hooks.
// After each of them all tables must agree; the same seed must give the same story.

#include "combat/ability_system/abilities/ability_context.h"
#include "combat/ability_system/test_world.h"
#include "engine/base/hash.h"
#include "engine/base/log.h"
#include "engine/base/random.h"
#include "engine/base/test_mode.h"

#include <gtest/gtest.h>

namespace game {
namespace {

// The size of units_ once the constructor is done. Refill gives a place to somebody new without
// adding or removing one, so Any can draw an index below this.
constexpr int kUnits = 50;

// Owns a world, the content registered in it and the one random source that outer steps and hooks
// both draw from. What happens is folded into a number, the story, by which two runs can be
// compared.
class Playground {
public:
    explicit Playground(std::uint64_t seed) : random_(seed) {
        // Content comes before Start and units after it. While units are added budget_ is still 0,
        // so Meddle returns at once and Any can't reach into a units_ that is not yet full.
        RegisterContent();
        test_.Start();
        for (int i = 0; i < kUnits; ++i) units_.push_back(AddUnit());
    }

    // The end of the world runs hooks too, which still need the rest of this.
    ~Playground() {
        // Hooks may have budget left and throw even now. A destructor is noexcept, so an exception
        // that got out would end the whole test program.
        try {
            test_.world->Dispose();
        } catch (const engine::Error&) {
            // Somebody meddled.
        }
    }

    // The work of one step ends at a safe point.
    void Step() {
        // Shared by everything in this step, the tick and the refill included: at most 12 calls of
        // Meddle get past its check, however deep they nest.
        budget_ = 12;
        try {
            Act();
        } catch (const engine::Error& error) {
            // A failure is part of the story too. The length of its message stands for it.
            Note(error.Message().size());
        }
        if (Chance(10)) Tick(random_.Range(0.0f, 1.5f));
        Refill();
        // A failed ASSERT only leaves this function; the caller has to ask for the failure itself.
        ASSERT_TRUE(test_.world->IsAtSafePoint());
        // Outside the try block, so that an exception from here reaches the test instead of being
        // noted as one more meddler's failure.
        test_.world->Validate();
        Note(static_cast<std::uint64_t>(test_.world->Scheduler().ActiveNodeCount()));
    }
    std::uint64_t Story() const { return story_; }
    const std::map<std::string, int>& Deeds() const { return deeds_; }

private:
    struct Logic;
    struct Cues;
    struct Run;
    struct Ability;

    // The upper end of an integer range is left out, so Chance(1) is true for 0 alone and
    // Chance(50) for 0 to 49.
    bool Chance(int percent) { return random_.Range(0, 100) < percent; }
    // The multiplication after each xor makes the order of the notes count, not just their values.
    // Unsigned arithmetic wraps, so a long story can't overflow.
    void Note(std::uint64_t value) { story_ = (story_ ^ value) * 0x100000001b3ull; }
    // May well be a unit that is dead or gone, as Refill looks at only one place a step. Deeds
    // done to such units are part of the test.
    AbilitySystemComponent& Any() { return *units_[static_cast<std::size_t>(random_.Range(0, kUnits))]; }
    template <class T>
    const T& AnyOf(const std::vector<T>& list) {
        // The list must not be empty. The reference points into it, so a caller that goes on to
        // run hooks should hold a copy.
        return list[static_cast<std::size_t>(random_.Range(0, static_cast<int>(list.size())))];
    }
    std::shared_ptr<AbilitySystemComponent> AddUnit() {
        auto unit = test_.AddUnit(200);
        Equip(*unit);
        return unit;
    }
    void Equip(AbilitySystemComponent& unit) {
        unit.Attributes().SetBaseValue(test_.power, 100);
        unit.IntegerAttributes().Set(test_.mana, 500);
        // Hooks may add other units to the map meanwhile; an unordered_map keeps references to its
        // values through that. A reused component has the same key, so the handles of its former
        // owner are cleared first.
        std::vector<AbilityHandle>& granted = granted_[&unit];
        granted.clear();
        for (const AbilityRuntimeId ability : abilities_)
            granted.push_back(unit.GrantAbility(
                {.abilityRuntimeId = ability, .source = GameplaySource(unit.Owner(), 0, 0)}));
        // One listener serves all units, and each of these events leads to Meddle.
        for (const GameplayEventType type :
             {GameplayEventType::DamageCommitted, GameplayEventType::EffectAdded,
              GameplayEventType::EffectRemoved, GameplayEventType::Custom})
            unit.Events().Register(type, 0, 0, GameplayEventListenerOwner::External(), &listener_);
        // Generic, as the four signals below need not pass the same kind of change.
        const auto meddle = [this](const auto&) { Meddle(); };
        subscriptions_.push_back(unit.Attributes().changed.Subscribe(meddle));
        subscriptions_.push_back(unit.IntegerAttributes().changed.Subscribe(meddle));
        subscriptions_.push_back(unit.Tags().changed.Subscribe(meddle));
        subscriptions_.push_back(unit.ImmunityTags().changed.Subscribe(meddle));
    }
    // Somebody new takes the place, and the component, of one who is dead or gone.
    void Refill() {
        // A reference to the place, which goes on holding the component while it is destroyed and
        // used again.
        const auto& unit = units_[static_cast<std::size_t>(random_.Range(0, kUnits))];
        if (unit->IsOperational()) return;
        // A dead or disabled owner still has its registration, which is given up before the
        // component is reused. One already destroyed comes through here as well.
        try {
            test_.world->DestroyAbilitySystem(unit->Owner());
        } catch (const engine::Error& error) {
            Note(error.Message().size());
        }
        const auto reused = test_.world->CreateReusableAbilitySystem(unit);
        // The component has a new owner now, and health is kept by owner, so it has to be set
        // anew. The 200 matches AddUnit.
        test_.combat->health[reused->Owner()] = 200;
        Equip(*reused);
    }
    void Tick(double seconds) {
        try {
            test_.Advance(seconds);
        } catch (const engine::Error& error) {
            Note(error.Message().size());
        }
    }
    // Something more from inside a hook, now and then, and now and then a failure.
    void Meddle() {
        // Act can set off hooks that come back here. Without the budget that could go on without
        // end.
        if (--budget_ < 0) return;
        if (Chance(50)) Act();
        // Thrown after the act, so a failure can follow changes already made inside the same hook.
        if (Chance(1)) engine::ThrowInvalidOperation("meddling");
    }

    // Gives the default handle when the unit has no effects. Most callers pass it straight on, so
    // calls with a handle to nothing are tried too.
    EffectHandle AnyEffect(AbilitySystemComponent& unit) {
        std::vector<EffectHandle> handles;
        unit.Effects().ForEach([&](const ActiveGameplayEffect& effect) { handles.push_back(effect.handle); });
        return handles.empty() ? EffectHandle() : AnyOf(handles);
    }
    void Act() {
        using Deed = std::pair<const char*, void (Playground::*)(AbilitySystemComponent&)>;
        // Repeated entries are weights: of 22, apply has three, damage and activate two each, the
        // others one.
        static constexpr Deed kDeeds[] = {
            {"apply", &Playground::Apply},        {"apply", &Playground::Apply},
            {"apply", &Playground::Apply},        {"remove", &Playground::Remove},
            {"stacks", &Playground::Stacks},      {"damage", &Playground::Damage},
            {"damage", &Playground::Damage},      {"tag", &Playground::Tag},
            {"untag", &Playground::Untag},        {"activate", &Playground::Activate},
            {"activate", &Playground::Activate},  {"cancel", &Playground::Cancel},
            {"event", &Playground::Event},        {"leave", &Playground::Leave},
            {"set", &Playground::Equipment},      {"restore", &Playground::Restore},
            {"transaction", &Playground::Change}, {"command", &Playground::Command},
            {"undo", &Playground::Undo},          {"withdraw", &Playground::Withdraw},
            {"time", &Playground::Retime},        {"receipt", &Playground::Receipt},
        };
        const auto& [name, deed] = kDeeds[random_.Range(0, static_cast<int>(std::size(kDeeds)))];
        // Counted before the deed is done, so one that throws counts as well.
        ++deeds_[name];
        (this->*deed)(Any());
    }

    void Apply(AbilitySystemComponent& unit) {
        GameplayEffectSpec spec = TestWorld::Spec(AnyOf(effects_), Any(), random_.Range(0, 4));
        spec.magnitude = random_.Range(0.5f, 2.0f);
        const EffectApplyResult result = unit.ApplyEffect(spec);
        // Puts two small numbers into one note: status 1 with reason 2 gives 9.
        Note(static_cast<std::uint64_t>(result.status) * 7 + static_cast<std::uint64_t>(result.rejectReason));
    }
    void Remove(AbilitySystemComponent& unit) {
        unit.RemoveEffect(AnyEffect(unit), GameplayEffectRemovalReason::Dispelled);
    }
    void Stacks(AbilitySystemComponent& unit) {
        const EffectHandle effect = AnyEffect(unit);
        // From -1 to 5, while the effects allow 1 to 4 stacks, so counts below zero, of zero and
        // above the maximum all come up. The effect may be gone by the time its magnitude is set.
        unit.SetEffectStackCount(effect, random_.Range(-1, 6), GameplayEffectRemovalReason::Consumed);
        unit.SetEffectMagnitude(effect, random_.Range(0.5f, 2.0f));
    }
    void Damage(AbilitySystemComponent& unit) {
        const GameplayDamageResult result =
            unit.SubmitDamage(TestWorld::Hit(Any(), unit, random_.Range(0.0f, 40.0f)));
        Note(static_cast<std::uint64_t>(result.healthLost));
    }
    void Tag(AbilitySystemComponent& unit) { unit.AddLooseTag(AnyOf(tags_)); }
    // The tag is drawn without asking whether the unit has it.
    void Untag(AbilitySystemComponent& unit) { unit.RemoveLooseTag(AnyOf(tags_)); }
    void Activate(AbilitySystemComponent& unit) {
        Note(static_cast<std::uint64_t>(unit.ActivateAbility(AnyOf(granted_[&unit])).status));
    }
    void Cancel(AbilitySystemComponent& unit) {
        test_.world->RunOperation([&] { unit.CancelAllExecutions(AbilityEndReason::Cancelled); });
    }
    void Event(AbilitySystemComponent& unit) {
        GameplayEvent event;
        // The type stays at its default, Custom, which the units' listener, Logic::OnAdded and
        // Run::Loop all register for.
        event.customEventId = random_.Range(1, 4);
        unit.SendEvent(event);
    }
    void Change(AbilitySystemComponent& unit) {
        unit.Attributes().RunTransaction([&] {
            unit.Attributes().SetBaseValue(test_.power, random_.Range(0.0f, 100.0f));
            // Whatever this does, or throws, happens while the attribute transaction is still
            // open.
            Meddle();
        });
    }
    void Command(AbilitySystemComponent& unit) {
        // Holds the unit by shared_ptr, as the command may run later than the deed that submitted
        // it.
        struct SetMana final : IGameplayStateCommand {
            Playground* owner = nullptr;
            std::shared_ptr<AbilitySystemComponent> unit;
            std::int64_t value = 0;
            void Execute(const GameplayStateCommandContext& context) override {
                // Asked when the command runs, not when it is made: the unit may have died in
                // between.
                if (!context.CanCommit(unit.get())) return;
                unit->IntegerAttributes().Set(owner->test_.mana, value);
                context.ApplyEffect(unit->Owner(), TestWorld::Spec(owner->effects_.front(), *unit));
            }
        };
        auto command = std::make_unique<SetMana>();
        command->owner = this;
        command->unit = unit.shared_from_this();
        command->value = random_.Range(0, 1000);
        // release hands the command over to the other pointer type, so that exactly one of them
        // owns it.
        test_.world->SubmitStateCommand(GameplayStateCommandPtr(command.release()));
    }
    // Grants a set, or revokes the one granted longest ago.
    void Equipment(AbilitySystemComponent& unit) {
        // Below 21 grants the choice is 40 to 60 for revoking, above that it is certain, and with
        // none there is nothing to revoke. This keeps the list short.
        if (sets_.size() > 20 || (!sets_.empty() && Chance(40))) {
            // Copied and erased before the call: revoking runs hooks, which may come back to this
            // method and change sets_ or revoke the same grant.
            const auto [owner, grant] = sets_.front();
            sets_.erase(sets_.begin());
            Note(owner->RevokeAbilitySet(grant));
            return;
        }
        // Effect 4 stands for itself and can be taken back.
        const auto set = std::make_shared<GameplayAbilitySet>(
            "Random.Set", std::vector<AbilitySetAbility>{{abilities_[1], true}, {abilities_[2], false}},
            std::vector<GameplayEffectSpec>{TestWorld::Spec(effects_[4], unit)});
        const AbilitySetHandle grant = unit.GrantAbilitySet(set, GameplaySource(unit.Owner(), 0, 0));
        sets_.emplace_back(unit.shared_from_this(), grant);
    }
    // Puts effects back as from a saved game, some of them by somebody who is gone.
    void Restore(AbilitySystemComponent& unit) {
        GameplayAbilitySystemWorld& world = *test_.world;
        const auto batch = world.BeginEffectRestoration();
        for (int i = 0; i < 3; ++i) {
            GameplayEffectSpec spec = TestWorld::Spec(AnyOf(effects_), unit);
            // A retired identity stands for a source that no longer exists in the world.
            if (Chance(30)) spec.source.entity = world.Entities().CreateRetiredSourceIdentity();
            unit.RestoreEffect(spec, Chance(50) ? 1 : -1, Chance(50) ? 0.1 : -1, nullptr, nullptr);
        }
        // One batch in five is dropped without Complete, as is one whose loop throws, so
        // unfinished restorations are covered too.
        if (Chance(80)) batch->Complete();
    }
    // Called at any moment, whether or not a restoration has failed before.
    void Undo(AbilitySystemComponent& unit) { unit.RollbackEffectsAfterFailedRestore(); }
    void Withdraw(AbilitySystemComponent& unit) {
        const ActiveGameplayEffect* effect = unit.TryGetActiveEffect(AnyEffect(unit));
        // Null when the unit has no effects, since AnyEffect then gives the default handle.
        if (!effect) return;
        // The two calls are different overloads: one names the source by its entity alone, the
        // other by the full source.
        if (Chance(50))
            unit.RemoveEffectSourceContribution(effect->handle, effect->source.entity);
        else
            unit.RemoveEffectSourceContribution(effect->handle, GameplaySource(effect->source));
    }
    void Retime(AbilitySystemComponent& unit) {
        // Both ranges reach below zero on purpose, so times already past are tried as well.
        unit.RestoreEffectTiming(AnyEffect(unit), random_.Range(-0.5f, 2.0f), random_.Range(-0.5f, 1.0f));
    }
    // Follows an application that may have to wait, and takes it back or changes it, sooner or later.
    void Receipt(AbilitySystemComponent& unit) {
        const auto receipt = GameplayEffectApplication::Create(unit);
        receipt->Apply(TestWorld::Spec(AnyOf(effects_), Any()));
        receipts_.push_back(receipt);
        // Copies the pointer, since hooks run by the next lines may add to receipts_ or erase from
        // it. The list can't be empty, as one was just added.
        const auto any = AnyOf(receipts_);
        any->SetMagnitude(random_.Range(0.5f, 2.0f));
        if (Chance(50)) Note(any->Remove(GameplayEffectRemovalReason::Consumed));
        if (receipts_.size() > 20) receipts_.erase(receipts_.begin());
    }
    void Leave(AbilitySystemComponent& unit) {
        GameplayAbilitySystemWorld& world = *test_.world;
        // Draws 0, 1 or 2, so each way of leaving is equally likely. The place is filled again
        // when Refill happens to draw it.
        switch (random_.Range(0, 3)) {
            case 0: world.MarkOwnerDead(unit.Owner()); return;
            case 1: world.DisableOwner(unit.Owner()); return;
            default: world.DestroyAbilitySystem(unit.Owner());
        }
    }

    void RegisterContent();

    // Declared first and so destroyed last, after the members that hooks use. That is why the
    // destructor disposes of the world beforehand.
    TestWorld test_;
    engine::Random random_;
    // Units and effects keep its address, so a Playground must stay where it was made.
    TestReceiver listener_{[this](auto&, auto&) { Meddle(); }};
    // Used by index: 0 is State.Debuff.Frozen, 1 its parent State.Debuff, 2 State.Buff and 3
    // Phase.
    std::vector<GameplayTagId> tags_;
    std::vector<EffectRuntimeId> effects_;
    std::vector<AbilityRuntimeId> abilities_;
    std::vector<std::shared_ptr<AbilitySystemComponent>> units_;
    // By component, not by owner, so a reused component finds its list replaced by Equip.
    std::unordered_map<AbilitySystemComponent*, std::vector<AbilityHandle>> granted_;
    // Oldest first.
    std::vector<std::pair<std::shared_ptr<AbilitySystemComponent>, AbilitySetHandle>> sets_;
    std::vector<std::shared_ptr<GameplayEffectApplication>> receipts_;
    std::vector<engine::Subscription> subscriptions_;
    std::map<std::string, int> deeds_;
    std::uint64_t story_ = 0xcbf29ce484222325ull;
    // Meddle calls left in this step. It may go below zero, and Step sets it again.
    int budget_ = 0;
};

// Meddles in every hook.
struct Playground::Logic final : GameplayEffectLogic {
    explicit Logic(Playground& owner_) : owner(owner_) {}
    Playground& owner;
    bool CanApply(const Context&, const GameplayEffectSpec&) override {
        owner.Meddle();
        return true;
    }
    std::int32_t CalculateCustomStack(const Context&, const GameplayEffectSpec&,
                                      std::int32_t stacks) override {
        owner.Meddle();
        // Adds -1 to 2, so the answer may fall below zero or exceed the maximum; the caller has to
        // cope with both.
        return stacks + owner.random_.Range(-1, 3);
    }
    std::int32_t OnSourceInvalidated(const Context&, EntityHandle, std::int32_t stacks) override {
        owner.Meddle();
        // Takes away 0 to 2, which may leave nothing.
        return stacks - owner.random_.Range(0, 3);
    }
    void OnStackAdjusted(const Context&, std::int32_t, std::int32_t) override { owner.Meddle(); }
    void OnInhibitionChanged(const Context&, bool) override { owner.Meddle(); }
    void OnRestored(const Context&, const GameplayEffectSpec&) override { owner.Meddle(); }
    void OnAddedRollback(const Context&) override { owner.Meddle(); }
    void OnRestoreRollback(const Context&) override { owner.Meddle(); }
    void OnInstant(const Context&, const GameplayEffectSpec&) override { owner.Meddle(); }
    void OnAdded(const Context& context, const GameplayEffectSpec&) override {
        // Every active effect listens too, so one Custom event can set off many hooks.
        context.RegisterEvent(GameplayEventType::Custom, 0, 0, &owner.listener_);
        owner.Meddle();
    }
    void OnMerged(const Context& context, const GameplayEffectSpec&, std::int32_t, std::int32_t) override {
        // Rude, but possible: the effect goes while it is being merged into.
        if (owner.Chance(5))
            context.target->RemoveEffectInternal(context.effect, GameplayEffectRemovalReason::Consumed);
        owner.Meddle();
    }
    void OnOverflow(const Context&, const GameplayEffectSpec&) override { owner.Meddle(); }
    void OnPeriodic(const Context& context) override {
        // Effects 7 and 11 tick and carry this tag among their effect tags, so effects may be
        // dispelled in the middle of a tick.
        if (owner.Chance(20)) context.DispelEffectsWithTag(owner.tags_.front());
        owner.Meddle();
    }
    void OnRemoved(const Context&, GameplayEffectRemovalReason) override { owner.Meddle(); }
};

struct Playground::Cues final : IGameplayCueService {
    explicit Cues(Playground& owner_) : owner(owner_) {}
    Playground& owner;
    std::int32_t last = 0;
    void Execute(const GameplayCueRequest&) override { owner.Meddle(); }
    std::int32_t Start(const GameplayCueRequest&) override {
        owner.Meddle();
        // Ids start at 1 and never repeat. Meddle runs before the count goes up, so a cue started
        // inside it gets the lower id.
        return ++last;
    }
    void Update(std::int32_t, const GameplayCueRequest&) override { owner.Meddle(); }
    void Stop(std::int32_t, const GameplayCueRequest&) override { owner.Meddle(); }
};

struct Playground::Run {
    // All parameters are values: the coroutine's frame keeps them while it is suspended, long
    // after the caller has returned.
    static engine::Task<void> Loop(Playground* owner, AbilityContext context,
                                   engine::CancellationToken token) {
        // Three rounds with half a second of rest each, so an execution that nobody cancels needs
        // three events and at least 1.5 seconds to end.
        for (int i = 0; i < 3; ++i) {
            auto wait = context.Tasks().WaitGameplayEventAsync(context.executionScope,
                                                               GameplayEventType::Custom, 0, token);
            co_await wait;
            context.AddTemporaryTag(owner->AnyOf(owner->tags_));
            owner->Meddle();
            auto rest = context.Tasks().WaitDelayAsync(0.5, token);
            co_await rest;
        }
    }
};
struct Playground::Ability final : GameplayAbility {
    explicit Ability(Playground& owner_) : owner(owner_) {}
    Playground& owner;
    void Execute(const AbilityContext&) override { owner.Meddle(); }
    engine::Task<void> ActivateAsync(AbilityContext context, engine::CancellationToken token) override {
        // Not a coroutine itself: it only hands over what Loop needs and returns its task.
        return Run::Loop(&owner, std::move(context), token);
    }
};

void Playground::RegisterContent() {
    for (const char* name : {"State.Debuff.Frozen", "State.Debuff", "State.Buff", "Phase"})
        tags_.push_back(test_.Tag(name));
    const GameplayCueId cue = test_.catalogs->cues.Register("Random.Cue");
    test_.services->cues = std::make_shared<Cues>(*this);
    const auto logic = std::make_shared<Logic>(*this);
    // Each setting takes its value from i by a different remainder. Over 12 effects every pair of
    // i % 3 and i % 4 comes up exactly once, so the settings mix without a random draw.
    for (int i = 0; i < 12; ++i) {
        GameplayEffectDefinitionBuilder builder;
        builder.assetId = "Random.Effect" + std::to_string(i);
        builder.durationType = static_cast<GameplayEffectDurationType>(i % 3);
        builder.duration = 2;
        // Only 1, 5, 7 and 11 get a period of 0.4; the other effects never have one above zero.
        if (i % 3 != 0) builder.period = i % 2 ? 0.4f : 0;
        builder.stacking.scope = static_cast<GameplayEffectStackingScope>(i % 5);
        builder.stacking.magnitudePolicy = static_cast<GameplayEffectStackMagnitudePolicy>(i % 5);
        builder.stacking.overflowPolicy = static_cast<GameplayEffectOverflowPolicy>(i % 4);
        builder.stacking.sourceInvalidationPolicy =
            static_cast<GameplayEffectSourceInvalidationPolicy>(i % 3);
        builder.stacking.durationRefreshPolicy = static_cast<GameplayEffectDurationRefreshPolicy>(i % 5);
        builder.stacking.periodRefreshPolicy = static_cast<GameplayEffectPeriodRefreshPolicy>(i % 2);
        builder.stacking.refreshDurationOnOverflow = i % 2 == 1;
        builder.stacking.maximumStacks = 1 + i % 4;
        // Changes every three effects, so each duration type meets both values: type 0 has effects
        // 0 and 6 with the first, 3 and 9 with the second.
        builder.periodExecutionPolicy = static_cast<GameplayEffectPeriodExecutionPolicy>(i / 3 % 2);
        builder.executePeriodicOnApplication = i % 3 == 1;
        builder.cues = {cue, cue, cue, cue, i % 2 == 0};
        builder.modifiers = {{test_.power, AttributeModifierOperation::FlatAdd, 1},
                             {test_.power, AttributeModifierOperation::Multiply, 1.01f}};
        builder.grantedTags = {tags_[static_cast<std::size_t>(i) % 4]};
        // Effects 0, 4 and 8 grant the very tag they give immunity to.
        if (i % 4 == 0) builder.immunityTags = {tags_[0]};
        // Effects 1, 5 and 9 grant the tag their own condition looks at, so applying one changes
        // its own condition.
        if (i % 4 == 1) builder.ongoingRequirements = GameplayTagQuery({}, {}, {tags_[1]});
        // Effects 2, 6 and 10 watch for the tag that 3, 7 and 11 grant, so one application can
        // bear on another effect.
        if (i % 4 == 2) builder.removalRequirements = GameplayTagQuery({tags_[3]});
        builder.effectTags = {tags_[static_cast<std::size_t>(i + 1) % 4]};
        builder.logic = logic;
        // The position counts: Command applies the first effect and Equipment grants number 4.
        effects_.push_back(test_.Register(builder));
    }
    const auto ability = std::make_shared<Ability>(*this);
    for (int i = 0; i < 4; ++i) {
        GameplayAbilityDefinitionBuilder builder;
        builder.assetId = "Random.Ability" + std::to_string(i);
        builder.executionPolicy = static_cast<GameplayAbilityExecutionPolicy>(i % 3);
        builder.reactivationPolicy = static_cast<GameplayAbilityReactivationPolicy>(i % 3);
        builder.cancellationQueries = {GameplayTagQuery({tags_[0]})};
        builder.executionGrantedTags = {tags_[2]};
        // One cost in the float attribute and one in the integer one, so an activation has to deal
        // with both tables.
        builder.costs = {{test_.power, 1.0f}, {test_.mana, std::int64_t{1}}};
        builder.logic = ability;
        abilities_.push_back(test_.Register(builder));
    }
}

TEST(RandomActions, AllTablesAgreeAfterEachStep) {
    // Listeners throw on purpose here, and some of that ends in the log.
    const engine::LogCapture log;
    for (engine::RandomTest test(40); test.Next();) {
        // The seed follows from the run's number, so the number printed with a failure is enough
        // to play the same run again.
        SCOPED_TRACE(test.Run());
        Playground playground(static_cast<std::uint64_t>(test.Run()) + 1);
        for (int i = 0; i < 2000; ++i) {
            ASSERT_NO_THROW(playground.Step()) << "step " << i;
            // Needed because a failed ASSERT inside Step returns from Step only; the loop would
            // otherwise go on with broken tables.
            if (testing::Test::HasFatalFailure()) return;
        }
        // A deed with one entry in 22 comes up about 91 times in 2000 steps, not counting those
        // done inside hooks, so 20 leaves ample room for chance.
        for (const auto& [deed, times] : playground.Deeds()) EXPECT_GT(times, 20) << deed;
    }
}

TEST(RandomActions, SameSeedTellsTheSameStory) {
    // Listeners throw on purpose here, and some of that ends in the log.
    const engine::LogCapture log;
    const auto play = [](std::uint64_t seed) {
        Playground playground(seed);
        for (int i = 0; i < 500; ++i) playground.Step();
        return playground.Story();
    };
    // Both stories come from this same process and are compared with each other, not with a stored
    // number, so new deeds need no change here. An order taken from addresses would break it.
    EXPECT_EQ(play(5), play(5));
    // Shows that the story depends on what happens; a constant would pass the line above.
    EXPECT_NE(play(5), play(6));
}

}  // namespace
}  // namespace game
