// Live effects come back from a saved game.

#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/definitions/catalog_set.h"
#include "combat/ability_system/effects/active_effect_container.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "engine/base/error.h"

#include <cmath>

namespace game {
namespace {

[[noreturn]] void ThrowNotSupported(const char* message) {
    throw engine::Error(engine::ErrorKind::NotSupported, message);
}

// Saved state and definition must agree both ways: without a factory there may be no saved state,
// and with one there must be saved state, a resolver and a codec of the same id. The version must
// be equal, not just older: a save of version 1 is refused by a codec of version 2.
void RequireMatchingState(const GameplayEffectDefinition& definition,
                          const GameplayCustomEffectStateSnapshot* saved,
                          const IGameplayPersistentEntityResolver* entities) {
    ICustomEffectStateFactory* const factory = definition.CustomStateFactory();
    if (!factory) {
        if (saved) engine::ThrowArgument("无自定义状态的效果不能接收领域存档数据。");
        return;
    }
    // Persistence is an optional second interface of the factory; the cast gives null where it
    // isn't implemented.
    const auto* codec = dynamic_cast<const ICustomEffectStatePersistence*>(factory);
    if (!codec || !saved || !entities || saved->codecId != codec->PersistenceId() ||
        saved->version != codec->PersistenceVersion())
        ThrowNotSupported("自定义效果存档缺少匹配的编码器、版本或实体解析器。");
}

// Zero is allowed: the time has then come at once. NaN and infinity are not.
bool IsRemainingTime(double seconds) {
    return std::isfinite(seconds) && seconds >= 0;
}

}  // namespace

// The checks all come before Add, so a save refused by them leaves the container as it was.
EffectApplyResult ActiveGameplayEffectContainer::Restore(const GameplayEffectSpec& spec,
                                                         double remainingDuration, double remainingPeriod,
                                                         const GameplayCustomEffectStateSnapshot* savedState,
                                                         IGameplayPersistentEntityResolver* entities) {
    const GameplayCatalogSet& catalogs = World().Catalogs();
    const Definition& definition = catalogs.effects.Get(spec.effectRuntimeId);
    if (!owner_.IsOperational() || !IsAcceptedSource(definition, spec.source.entity))
        engine::ThrowInvalidOperation("恢复效果的目标或来源策略不允许退场身份。");
    if (definition.DurationType() == GameplayEffectDurationType::Instant)
        ThrowNotSupported("该效果需要领域恢复编码器，不能使用普通持续效果恢复。");
    if (spec.effectConfigHandle.IsValid()) catalogs.effectConfigs.GetAssetId(spec.effectConfigHandle);
    RequireMatchingState(definition, savedState, entities);
    const bool isPeriodic = ResolvePeriod(spec, definition) > 0;
    // With a maximum of 3 stacks, 1 to 3 are accepted. The only negative time allowed is exactly
    // -1, for no end or no period; -0.5 is refused. A periodic effect needs a real remaining
    // period, and one without a period needs -1.
    if (spec.stackDelta < 1 || spec.stackDelta > definition.Stacking().maximumStacks ||
        !(IsRemainingTime(remainingDuration) || remainingDuration == -1) ||
        !(isPeriodic ? IsRemainingTime(remainingPeriod) : remainingPeriod == -1))
        engine::ThrowArgument("存档层数或剩余时序与当前效果定义不匹配。");
    const EffectStackKey key = MakeStackKey(spec, definition);
    // Applying to an existing stack would mix two states, so a second effect with the same key is
    // an error here.
    if (FindByKey(key)) engine::ThrowInvalidOperation("恢复效果与已有实例冲突，不能合并存档状态。");

    const RestoredState restored{remainingDuration, remainingPeriod, savedState, entities};
    const EffectApplyResult result = Add(spec, definition, key, &restored);
    // The restored effect may bring tags on which the requirements of other effects depend, so
    // these have to be judged again.
    World().RequestEffectReevaluation(owner_.Owner());
    return result;
}

}  // namespace game
