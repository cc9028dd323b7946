/*
 * Turns a spec that a shot carries into the one its target gets, or into none. TryResolve checks
 * that the spec belongs to the current pass; Resolve settles acid and chance poison and hands what
 * is meant for enemies to ResolveForEnemy, while other effects come back unchanged. Freezes end in
 * ResolveFreeze and poisons in AsPoison. Specs are passed by value, so the caller's stays as it
 * was, and the answer depends on the target's state at that moment and on shared random numbers.
 */
#include <algorithm>

#include "combat/statuses/freezing_service.h"
#include "combat/statuses/gameplay_status_host_service.h"
#include "combat/statuses/poison_runtime_service.h"
#include "engine/base/numbers.h"
#include "engine/base/random.h"
#include "field/enemies/enemy_base.h"
#include "skills/services/player_rule_service.h"

// Which of a shot's statuses its target gets.
namespace game {
namespace {

using Flags = GameplayEffectSpecFlags;

// Duration and flag have to agree: -1 sets the infinite flag, and 3 clears it even when the shot
// carried it.
GameplayEffectSpec WithDuration(GameplayEffectSpec spec, float duration) {
    spec.duration = duration;
    spec.flags = duration < 0 ? spec.flags | Flags::InfiniteDuration : spec.flags & ~Flags::InfiniteDuration;
    return spec;
}

// A placeholder keeps its chance and its threshold where a status has its magnitude and its level.
GameplayEffectSpec WithoutCondition(GameplayEffectSpec placeholder, float magnitude) {
    // Left in place, a threshold of 5 stacks would turn into a status of level 5.
    placeholder.level = 1;
    placeholder.magnitude = magnitude;
    return placeholder;
}

}  // namespace

bool GameplayStatusHostService::TryResolve(EntityHandle target, const GameplayEffectSpec& source,
                                           GameplayEffectSpecResolveContext context,
                                           GameplayEffectSpec& resolved) {
    // A spec with AfterCriticalHit passes only after the critical hit, and one without it only in
    // the other pass, so a hit that makes both passes does not apply a spec twice.
    const bool isItsPass = context.IsAfterCriticalHit() == HasAny(source.flags, Flags::AfterCriticalHit);
    const auto result = isItsPass && world_ ? Resolve(target, source, context) : std::nullopt;
    // A refusal leaves the source spec in `resolved`; the return value alone tells whether to
    // apply it.
    resolved = result.value_or(source);
    return result.has_value();
}

std::optional<GameplayEffectSpec> GameplayStatusHostService::Resolve(
    EntityHandle target, GameplayEffectSpec spec, GameplayEffectSpecResolveContext context) const {
    const GameplayStatusCatalog& known = definitions_;
    const EffectRuntimeId effect = spec.effectRuntimeId;
    if (effect == known.AcidPoisonEffectId) {
        const AbilitySystemComponent* system = TryGetAbilitySystem(target);
        // Corrosion blocks this poison, and without an ability system it cannot be asked about, so
        // that is a refusal as well.
        if (!system || known.Corrosion->IsActive(*system) || spec.stackDelta <= 0) return {};
        return AsPoison(spec);
    }
    if (effect == known.ChancePoisonEffectId) {
        // Stacks are tested first, so an empty spec uses up no random number.
        if (spec.stackDelta <= 0 || !Random::Shared().Chance(spec.magnitude)) return {};
        // The magnitude was the chance, and 0.3 must not live on as the strength of the poison.
        return AsPoison(WithoutCondition(spec, 1));
    }
    // These need an enemy: on another target they come to nothing, whereas an effect outside this
    // list is returned as it is.
    const EffectRuntimeId forEnemies[] = {known.FrozenOnSlowDownEffectId, known.FrozenOnCriticalHitEffectId,
                                          known.FrozenOnPoisonEffectId,   known.ConditionalPoisonEffectId,
                                          known.Frozen->Effect,           known.Slow->Effect,
                                          known.Plagued->Effect};
    if (std::ranges::find(forEnemies, effect) == std::end(forEnemies)) return spec;
    EnemyBase* enemy = TryGetEnemy(target);
    return enemy ? ResolveForEnemy(target, *enemy, spec, context) : std::nullopt;
}

std::optional<GameplayEffectSpec> GameplayStatusHostService::ResolveForEnemy(
    EntityHandle target, EnemyBase& enemy, GameplayEffectSpec spec,
    GameplayEffectSpecResolveContext context) const {
    const GameplayStatusCatalog& known = definitions_;
    const EffectRuntimeId effect = spec.effectRuntimeId;
    if (effect == known.Frozen->Effect) return ResolveFreeze(target, enemy, spec);
    if (effect == known.Slow->Effect) {
        if (!PassesSlowCheck(target, enemy)) return {};
        // A magnitude of 0.4 and a strength of 1.5 give 0.6.
        if (const PlayerRuleService* rules = enemy.PlayerRules()) spec.magnitude *= rules->SlowStrength();
        return spec;
    }
    if (effect == known.Plagued->Effect) {
        // Zero means no plague; an endless one has a negative duration.
        if (HasDebuffImmunity(target) || ApproximatelyZero(spec.duration)) return {};
        return WithDuration(spec, spec.duration);
    }
    if (effect == known.ConditionalPoisonEffectId) {
        if (spec.stackDelta <= 0) return {};
        // With a threshold of 5, a magnitude of 2 and 3 stacks, a target with five wounds gets 6
        // stacks and one with four gets 3. A threshold of 0 never multiplies.
        if (spec.level > 0 && GetRegisteredWoundStack(target) >= spec.level)
            spec.stackDelta = MultiplySaturating(spec.stackDelta,
                                                 std::max(1, ToInt32(static_cast<double>(spec.magnitude))));
        return AsPoison(WithoutCondition(spec, 1));
    }

    bool freezes = false;
    if (effect == known.FrozenOnSlowDownEffectId) {
        EffectHandle slow;
        std::int32_t stacks = 0;
        freezes =
            TryGetSlowDown(target, slow, stacks) && stacks >= 1 && Random::Shared().Chance(spec.magnitude);
    } else if (effect == known.FrozenOnCriticalHitEffectId) {
        freezes = context.IsCriticalHit() && Random::Shared().Chance(spec.magnitude);
    } else if (const PoisonRuntimeService* poison = enemy.PoisonRuntime()) {
        // FrozenOnPoison is the one effect left for this branch. The minimum of 1 keeps an enemy
        // without poison from being frozen.
        freezes = poison->GetPoisonStack(&enemy) >= std::max(1, spec.level);
    }
    if (!freezes) return {};
    // From here on the spec is an ordinary freeze: the placeholder's config handle is dropped, and
    // the mass factor takes the place of the chance.
    spec.effectRuntimeId = known.Frozen->Effect;
    spec.effectConfigHandle = {};
    spec.stackDelta = 1;
    return ResolveFreeze(target, enemy, WithoutCondition(spec, FrozenStatusContent::DefaultMassFactor));
}

std::optional<GameplayEffectSpec> GameplayStatusHostService::ResolveFreeze(EntityHandle target,
                                                                           EnemyBase& enemy,
                                                                           GameplayEffectSpec spec) const {
    if (!PassesFreezeCheck(target, enemy)) return {};
    // The service may bring the duration down to zero, which refuses the freeze. The result counts
    // as resolved and must not go through it again.
    const float duration = freezing_->ResolveIncomingFrozenDuration(&enemy, spec.duration);
    if (ApproximatelyZero(duration)) return {};
    return WithDuration(spec, duration);
}

GameplayEffectSpec GameplayStatusHostService::AsPoison(GameplayEffectSpec spec) const {
    // Id and config handle change together; stacks and duration stay those of the shot.
    spec.effectRuntimeId = poisonEffectId_;
    spec.effectConfigHandle = poisonConfigHandle_;
    spec.flags |= Flags::PeriodicDamage;
    return spec;
}

}  // namespace game
