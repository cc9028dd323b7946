#pragma once

#include <cstdint>

namespace game {

class ArmorRetentionService;
class CombatSession;
class ConnectorRuntimeService;
class DamageNegationService;
class DestroyedItemWeightGrowthService;
class ElectronicScaleModifierService;
class EntityWithData;
class GameplayCoatingService;
class IceCreamArmorRule;
class ManaRuntimeService;
class PlayerRuleService;
class WallHitArmorService;

// A skill with a counter that its level alone does not restore.
class ICheckpointSkillProgress {
public:
    virtual std::int32_t CheckpointProgress() const = 0;
    virtual void SetCheckpointProgress(std::int32_t value) = 0;
    // False leaves the skill's entry out of the saved run.
    virtual bool HasCheckpointProgress() const { return true; }

protected:
    ~ICheckpointSkillProgress() = default;
};

// An active skill that takes further presses of its key after it was cast.
class IInteractiveActiveSkill {
public:
    virtual bool IsAwaitingInput() const = 0;
    virtual void SubmitInput() = 0;

protected:
    ~IInteractiveActiveSkill() = default;
};

// A skill that must hear of the units which a saved run puts back on the field.
class IRuntimeUnitRestoredHandler {
public:
    virtual void OnRuntimeUnitRestored(EntityWithData* unit) = 0;

protected:
    ~IRuntimeUnitRestoredHandler() = default;
};

// A skill that needs a service of the combat session derives from that service's consumer. The manager hands
// it the service when either of the two arrives, and null before the service goes.
#define GAME_SERVICE_CONSUMER(Interface, Bind, Service) \
    class Interface {                                   \
    public:                                             \
        virtual void Bind(Service* service) = 0;        \
                                                        \
    protected:                                          \
        ~Interface() = default;                         \
    }
GAME_SERVICE_CONSUMER(IManaEventConsumer, BindManaSession, CombatSession);
GAME_SERVICE_CONSUMER(IManaOrbitTrackBonusConsumer, BindManaRuntime, ManaRuntimeService);
GAME_SERVICE_CONSUMER(ICoatingServiceConsumer, BindCoatingService, GameplayCoatingService);
GAME_SERVICE_CONSUMER(IConnectorServiceConsumer, BindConnectorService, ConnectorRuntimeService);
GAME_SERVICE_CONSUMER(IPlayerRulesConsumer, BindPlayerRules, PlayerRuleService);
GAME_SERVICE_CONSUMER(IWallHitArmorConsumer, BindWallHitArmor, WallHitArmorService);
GAME_SERVICE_CONSUMER(IDamageNegationConsumer, BindDamageNegation, DamageNegationService);
GAME_SERVICE_CONSUMER(IArmorRetentionConsumer, BindArmorRetention, ArmorRetentionService);
GAME_SERVICE_CONSUMER(IWeightGrowthConsumer, BindWeightGrowth, DestroyedItemWeightGrowthService);
GAME_SERVICE_CONSUMER(IElectronicScaleConsumer, BindElectronicScaleModifiers, ElectronicScaleModifierService);
GAME_SERVICE_CONSUMER(IIceCreamArmorConsumer, BindIceCreamArmorRule, IceCreamArmorRule);
#undef GAME_SERVICE_CONSUMER

}  // namespace game
