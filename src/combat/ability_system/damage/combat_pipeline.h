#pragma once

#include "combat/ability_system/damage/damage_records.h"

namespace game {

class GameplayAbilitySystemWorld;
class IGameplayCombatService;

// Every hit and every healing goes through here. The pipeline knows no health and no armor: the game's combat
// service calculates and commits, and around that the pipeline asks and tells the listeners of both sides.
//
// A hit: DamagePreparing (may veto) → calculate → DamageCalculated (may change amount and flags) → commit →
// HealthCommitted, DamageCommitted, KillConfirmed, or DamageRejected when nothing came of it.
class GameplayCombatPipeline {
public:
    explicit GameplayCombatPipeline(GameplayAbilitySystemWorld& world) : world_(world) {}

    GameplayDamageResult SubmitDamage(const GameplayDamageRequest& request);
    // Raises no events.
    GameplayHealingResult SubmitHealing(EntityHandle source, EntityHandle target, float amount);

private:
    GameplayDamageResult Process(const GameplayDamageRequest& request);
    GameplayDamageCalculation AskListeners(const GameplayDamageRequest& request,
                                           const GameplayDamageCalculation& calculation);
    void Announce(const GameplayDamageRequest& request, const GameplayDamageCalculation& calculation,
                  const GameplayDamageResult& result);
    void NotifyDamageRejected(const GameplayDamageRequest& request);
    IGameplayCombatService& RequireService() const;

    GameplayAbilitySystemWorld& world_;
};

}  // namespace game
