/*
 * Adds up the armor that several sources give a unit, under three infinite effects that share one
 * kind of state. The constructor registers the effects; CreateSpec packs an amount into a spec,
 * the effect logic writes it into the list of shares, and the queries read that list through the
 * unit's ability system. Keep armor is only a figure that ClampAfterCombat compares with the
 * host's, while the other two effects listen for their event and pay the host. An effect's stack
 * count must equal its number of shares, which the logic keeps up on changes and checks on
 * loading.
 */
#include "combat/statuses/effects/armor_statuses.h"

#include <algorithm>

#include "combat/statuses/effects/status_parts.h"

namespace game {

using namespace status_parts;

namespace {

// All three effects use it, since they share Capture and Restore; a change to the saved fields
// needs a new number.
constexpr std::int32_t kSavedStateVersion = 2;

struct ArmorContributionState final : ICustomEffectState {
    struct Contribution {
        GameplaySource Source;
        std::int32_t Armor = 0;
    };
    std::vector<Contribution> Sources;

    std::int32_t SourceCount() const { return static_cast<std::int32_t>(Sources.size()); }
    // The pointer goes into the vector, so it is good only until a share is added or removed.
    Contribution* Find(const GameplaySource& source) {
        const auto found = std::ranges::find(Sources, source, &Contribution::Source);
        return found != Sources.end() ? &*found : nullptr;
    }
    // Summed in 64 bits because the shares are 32-bit: two of 2,000,000,000 already pass the
    // 32-bit limit.
    std::int64_t TotalArmor() const {
        std::int64_t total = 0;
        for (const Contribution& share : Sources) total += share.Armor;
        return total;
    }
    // Replaces and never adds up. With A at 5 and B at 3, a new 2 from A makes the total 5, not
    // 10.
    void Set(const GameplaySource& source, std::int32_t armor) {
        if (Contribution* known = Find(source))
            known->Armor = armor;
        else
            Sources.push_back({source, armor});
    }
    void Reset() override { Sources.clear(); }
    std::string Capture(IGameplayPersistentEntityResolver& entities) const {
        SavedSourcesWriter writer(entities);
        for (const Contribution& share : Sources) {
            JsonValue& entry = writer.Add(share.Source.entity);
            entry.Set("SourceTypeId", share.Source.sourceTypeId);
            entry.Set("ProviderId", share.Source.providerId);
            entry.Set("Armor", share.Armor);
        }
        return writer.Text();
    }
    // Drops the present shares first, then rebuilds them from the saved ids, which must resolve to
    // live entities in this run.
    void Restore(const std::string& data, IGameplayPersistentEntityResolver& entities) {
        const JsonValue::Array entries = ReadSavedSources(data, "护甲状态存档缺少来源贡献。");
        Reset();
        for (const JsonValue& entry : entries) {
            const std::string id = ReadSavedSourceId(entry);
            const std::int32_t armor = ReadSavedInt(entry, "Armor");
            if (id.empty() || armor < 0) ThrowInvalidOperation("护甲状态存档来源或数值无效。");
            const GameplaySource source(entities.ResolvePersistentId(id), ReadSavedInt(entry, "SourceTypeId"),
                                        ReadSavedInt(entry, "ProviderId"));
            // Duplicates have to be caught before Set, which would quietly overwrite the earlier
            // share and leave fewer shares than saved entries.
            if (!source.entity.IsValid() || Find(source))
                ThrowInvalidOperation("护甲状态存档来源失效或重复。");
            Set(source, armor);
        }
    }
};
using ArmorContributionStateFactory = SavedStatePool<ArmorContributionState>;

ArmorContributionState* TryGetState(const AbilitySystemComponent& owner, EffectRuntimeId definition) {
    return TryStateOf<ArmorContributionState>(owner.TryGetTargetEffect(definition));
}

// One stack for each source.
class ArmorContributionEffectLogic : public GameplayEffectLogic {
public:
    using State = ArmorContributionState;

    // NaN fails these comparisons too. Zero passes, so a source can hold a share, and a stack,
    // that is worth no armor.
    bool CanApply(const Context&, const GameplayEffectSpec& spec) override {
        return spec.magnitude >= 0 && spec.magnitude <= kMostStacksAsFloat;
    }
    // Without state this is the first application, hence one stack. Later only an unknown source
    // adds one, so this must run before OnMerged records the source; afterwards every newcomer
    // would look known.
    std::int32_t CalculateCustomStack(const Context& context, const GameplayEffectSpec& spec,
                                      std::int32_t currentStacks) override {
        if (!context.customState) return 1;
        return StateOf<State>(context).Find(spec.source) ? currentStacks : currentStacks + 1;
    }
    void OnAdded(const Context& context, const GameplayEffectSpec& spec) override {
        StateOf<State>(context).Set(spec.source, RoundToInt(spec.magnitude));
    }
    void OnMerged(const Context& context, const GameplayEffectSpec& spec, std::int32_t,
                  std::int32_t) override {
        StateOf<State>(context).Set(spec.source, RoundToInt(spec.magnitude));
    }
    void OnRestored(const Context& context, const GameplayEffectSpec&) override {
        const State& state = StateOf<State>(context);
        const ActiveGameplayEffect* effect = ActiveOf(context);
        // The stack count and the shares are restored apart from each other, so a save in which
        // they differ is refused before any source is retained.
        if (!effect || effect->stackCount != state.SourceCount())
            ThrowInvalidOperation("护甲状态存档的来源数量与活动效果层数不一致。");
        for (const auto& share : state.Sources) context.RetainSource(share.Source.entity);
    }
    // A stack stands for a certain source's share, so a count set from outside, with no share
    // added or removed, is an error.
    void OnStackAdjusted(const Context& context, std::int32_t, std::int32_t current) override {
        if (current != StateOf<State>(context).SourceCount())
            ThrowInvalidOperation("护甲贡献层数与来源数量不一致。");
    }
    // Takes every share of the entity, whatever its type and provider ids, and returns what is
    // left as the new stack count.
    std::int32_t OnSourceInvalidated(const Context& context, EntityHandle source, std::int32_t) override {
        State& state = StateOf<State>(context);
        std::erase_if(state.Sources, [&](const auto& share) { return share.Source.entity == source; });
        return state.SourceCount();
    }
    // Narrower than the loss of an entity: only the share of this exact source goes, and others
    // from the same entity stay.
    std::int32_t OnSourceContributionRemoved(const Context& context, const GameplaySource& source,
                                             std::int32_t) override {
        State& state = StateOf<State>(context);
        std::erase_if(state.Sources, [&](const auto& share) { return share.Source == source; });
        return state.SourceCount();
    }
};

// Gives the sum each time that its event comes.
class CombatArmorGrantEffectLogic final : public ArmorContributionEffectLogic, public IGameplayEventReceiver {
public:
    // The logic belongs to the definition, not to a unit, so it keeps the effect's id and looks up
    // the state of the unit whose event arrives.
    CombatArmorGrantEffectLogic(GameplayEventType trigger, IArmorStatusHost& host, EffectRuntimeId definition)
        : trigger_(trigger), host_(host), definition_(definition) {}

    // Registers once, with the first share. Merges need no registration of their own, as the
    // handler reads the current total when the event comes.
    void OnAdded(const Context& context, const GameplayEffectSpec& spec) override {
        ArmorContributionEffectLogic::OnAdded(context, spec);
        context.RegisterEvent(trigger_, 0, 0, this);
    }
    // The base call comes first, so a save that fails its check throws before the effect listens.
    void OnRestored(const Context& context, const GameplayEffectSpec& spec) override {
        ArmorContributionEffectLogic::OnRestored(context, spec);
        context.RegisterEvent(trigger_, 0, 0, this);
    }
    void ReceiveGameplayEvent(AbilitySystemComponent& owner, GameplayEvent& event) override {
        const State* state = TryGetState(owner, definition_);
        // Only events aimed at this unit count, and a total of 0 doesn't reach the host.
        if (event.target == owner.Owner() && state && state->TotalArmor() >= 1)
            host_.AddArmor(owner.Owner(), state->TotalArmor());
    }

private:
    GameplayEventType trigger_;
    IArmorStatusHost& host_;
    EffectRuntimeId definition_;
};

}  // namespace

ArmorStatusContent::ArmorStatusContent(GameplayCatalogSet& catalogs, IArmorStatusHost& host) : host_(host) {
    const auto registerArmor = [&](std::string assetId, std::string persistenceId,
                                   std::shared_ptr<GameplayEffectLogic> logic) {
        return Register(catalogs, {.assetId = std::move(assetId),
                                   .durationType = DurationType::Infinite,
                                   .stacking = SharedBySources(),
                                   .logic = std::move(logic),
                                   .customStateFactory = std::make_shared<ArmorContributionStateFactory>(
                                       std::move(persistenceId), kSavedStateVersion)});
    };
    // The logic needs its effect's id before Register returns it. The id is taken while the
    // arguments are built, so no other effect may be registered between this call and its own
    // registration.
    const auto grantOn = [&](GameplayEventType trigger) {
        return std::make_shared<CombatArmorGrantEffectLogic>(trigger, host, NextEffectId(catalogs));
    };
    KeepArmor =
        registerArmor("GE_KeepArmor", "Status.Armor.Keep", std::make_shared<ArmorContributionEffectLogic>());
    ArmorOnCombatStart = registerArmor("GE_GetArmorOnCombatStart", "Status.Armor.CombatStart",
                                       grantOn(GameplayEventType::CombatStarted));
    ArmorOnCombatEnd = registerArmor("GE_GetArmorOnCombatEnd", "Status.Armor.CombatEnd",
                                     grantOn(GameplayEventType::CombatEnded));
}

// The armor travels as the spec's magnitude, which the logic rounds back to a whole number.
GameplayEffectSpec ArmorStatusContent::CreateSpec(ArmorContributionKind kind, const GameplaySource& source,
                                                  std::int32_t armor) const {
    if (armor < 0) ThrowArgument("护甲贡献不能为负数。");
    return MakeSpec(ResolveDefinition(kind), source, -1, static_cast<float>(armor));
}

EffectRuntimeId ArmorStatusContent::ResolveDefinition(ArmorContributionKind kind) const {
    switch (kind) {
        case ArmorContributionKind::Keep: return KeepArmor;
        case ArmorContributionKind::CombatStart: return ArmorOnCombatStart;
        case ArmorContributionKind::CombatEnd: return ArmorOnCombatEnd;
    }
    ThrowOutOfRange("kind");
}

std::int64_t ArmorStatusContent::GetKeepArmor(const AbilitySystemComponent& owner) const {
    const ArmorContributionState* state = TryGetState(owner, KeepArmor);
    return state ? state->TotalArmor() : 0;
}

// Gives 0 both for a source without a share and for one whose share is 0.
std::int32_t ArmorStatusContent::GetContribution(const AbilitySystemComponent& owner,
                                                 ArmorContributionKind kind,
                                                 const GameplaySource& source) const {
    ArmorContributionState* state = TryGetState(owner, ResolveDefinition(kind));
    const auto* share = state ? state->Find(source) : nullptr;
    return share ? share->Armor : 0;
}

bool ArmorStatusContent::RemoveContribution(AbilitySystemComponent& owner, ArmorContributionKind kind,
                                            const GameplaySource& source, EffectHandle expectedEffect) {
    const ActiveGameplayEffect* effect = owner.TryGetTargetEffect(ResolveDefinition(kind));
    auto* state = TryStateOf<ArmorContributionState>(effect);
    // The state is tested before the handle is read, since there may be no effect. A valid
    // expected handle keeps a caller that remembers an earlier effect from taking a share out of
    // its successor.
    if (!state || (expectedEffect.IsValid() && expectedEffect != effect->handle) || !state->Find(source))
        return false;
    return owner.RemoveEffectSourceContribution(effect->handle, source);
}

// Only ever lowers: with 3 to keep, 10 armor becomes 3 but 2 stays 2. A unit without the keep
// effect keeps 0 and loses all that is above it.
void ArmorStatusContent::ClampAfterCombat(const AbilitySystemComponent& owner) const {
    const std::int64_t keep = GetKeepArmor(owner);
    if (keep < host_.GetArmor(owner.Owner())) host_.SetArmor(owner.Owner(), keep);
}

}  // namespace game
