#pragma once

#include "catalog/damage/damage_info.h"
#include "combat/ability_system/damage/damage_records.h"
#include "combat/ability_system/values/service_set.h"

#include <deque>

namespace game {

class GameplayEntityMap;
class IDamageable;

// Brings the hits of the ability system to the field's units. Between its calculation and its commit a hit
// waits in a slot whose record is used again, so that hits allocate nothing.
class GameplayCombatService final : public IGameplayCombatService {
public:
    GameplayCombatService(GameplayEntityMap& entityMap, std::int32_t initialContextCapacity);

    // Asks the target whether it takes the hit, and rolls the critical hit.
    GameplayDamageCalculation CalculateDamage(const GameplayDamageRequest& request,
                                              float preparedDamage) override;
    // A calculation counts once; a stale one does nothing.
    GameplayDamageResult CommitDamage(const GameplayDamageRequest& request,
                                      const GameplayDamageCalculation& calculation) override;
    void CancelDamage(const GameplayDamageCalculation& calculation) override;
    GameplayHealingResult CommitHealing(EntityHandle source, EntityHandle target, float amount) override;

    void FillDamageInfo(DamageInfo& hit, const GameplayDamageRequest& request, float preparedDamage,
                        SceneObject* target, DamageSourceKind sourceKind) const;
    static DamageSourceKind ResolveSourceKind(const GameplayDamageRequest& request, bool isFromEnemy);
    static DamageType ResolveDamageType(std::int32_t id);

private:
    struct DamageContextSlot {
        bool Active = false;
        std::int32_t Generation = 1;
        Ref<IDamageable> Damageable;
        DamageInfo Hit;
    };

    std::int32_t RentContext();
    DamageContextSlot* TryGetContext(const GameplayDamageCalculation& calculation);
    bool Prepare(DamageContextSlot& slot, const GameplayDamageRequest& request, float preparedDamage);

    GameplayEntityMap& entityMap_;
    // A hit may cause more hits: growing must not move the records that are in use.
    std::deque<DamageContextSlot> contextSlots_;
    std::vector<std::int32_t> freeContexts_;
};

}  // namespace game
