#pragma once

#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/definitions/catalog_set.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "combat/session/gameplay_entity_map.h"
#include "combat/statuses/combat_runtime_utility.h"
#include "combat/statuses/damage_negation_service.h"
#include "combat/statuses/frozen_effect_service.h"
#include "combat/statuses/poison_runtime_service.h"
#include "combat/statuses/spike_target_registry.h"
#include "combat/statuses/status_runtime_service.h"
#include "combat/statuses/status_session.h"
#include "combat/statuses/wound_runtime_service.h"
#include "field/enemies/attacks/enemy_attack_controller.h"
#include "field/enemies/enemy_teleporter.h"
#include "testing/play_mechanisms.h"

namespace game {

// A fight in which a test gives statuses and reads them.
class StatusFixture : public MechanismFixture {
protected:
    static constexpr std::string_view kPoison = "GameplayEffect.Poison", kFrozen = "GE_Frozen",
                                      kSlow = "GE_SlowDown", kWound = "State.Wound";

    void SetUp() override {
        MechanismFixture::SetUp();
        // Dummies stand beyond the field.
        Find<EnemyTeleporter>().SetEnabled(false);
    }

    static const StatusSession& Session() { return Services().StatusRuntime()->Session(); }
    static const GameplayStatusCatalog& Catalog() { return Services().StatusRuntime()->Definitions(); }
    static AbilitySystemComponent& SystemOf(const Component& unit) { return *Session().Find(&unit.Object()); }
    static GameplaySource SourceOf(const Component& unit) {
        return Session().SourceOf(SystemOf(unit).Owner());
    }

    // Null when the unit doesn't carry it; good until the next frame.
    static const ActiveGameplayEffect* Carried(const Component& unit, std::string_view assetId) {
        const EffectRuntimeId id = Session().world.Catalogs().effects.Resolve(assetId);
        const ActiveGameplayEffect* found = nullptr;
        if (const AbilitySystemComponent* system = Session().Find(&unit.Object()))
            system->Effects().ForEach([&](const ActiveGameplayEffect& effect) {
                if (effect.effectRuntimeId == id) found = &effect;
            });
        return found;
    }
    static std::int32_t Stacks(const Component& unit, std::string_view assetId) {
        const ActiveGameplayEffect* effect = Carried(unit, assetId);
        return effect ? effect->stackCount : 0;
    }
    static double SecondsLeft(const Component& unit, std::string_view assetId) {
        const ActiveGameplayEffect* effect = Carried(unit, assetId);
        return effect ? effect->expirationTime - Session().Time() : 0;
    }
    // "T_Pistol:3 T_AK47:1", the most recent source last.
    static std::string PoisonShares(const EnemyBase& enemy) {
        std::string text;
        if (const auto poison = Services().PoisonRuntime()->TryGetPoisonEffect(&enemy))
            for (const PoisonSourceContribution& share : poison.state->Sources())
                text += Format("{0}{1}:{2}", text.empty() ? "" : " ",
                               Session().entityMap.ResolveSourceId(share.Source), share.Stacks);
        return text;
    }
    // The asset ids of its statuses. Plain bonuses to its attributes are effects too, and are left out.
    static std::vector<std::string> EffectsOf(const Component& unit) {
        std::vector<std::string> ids;
        SystemOf(unit).Effects().ForEach([&](const ActiveGameplayEffect& effect) {
            ids.push_back(Session().world.Catalogs().effects.Get(effect.effectRuntimeId).AssetId());
        });
        std::erase_if(ids, [](const std::string& id) { return id.starts_with("Combat.Source."); });
        return ids;
    }
    static float Attack(const EnemyBase& enemy) {
        return enemy.AttackController()->GetFinalAttackValue(EnemyAttackType::Melee);
    }
    static std::int32_t SpikesOf(const FieldItem& unit) {
        std::int32_t stacks = 0, damage = 0;
        SpikeHostQuery::TryGetState(&unit.Object(), stacks, damage);
        return stacks;
    }

    static void Poison(EnemyBase& enemy, std::int32_t stacks, TowerBase* source = nullptr, float seconds = 2,
                       float damagePerStack = 1) {
        Services().PoisonRuntime()->TryApplyPoison(&enemy, source, nullptr, stacks, seconds, damagePerStack);
    }
    static bool Freeze(EnemyBase& enemy, float seconds, float massFactor = 2, bool accumulate = false) {
        bool applied = false;
        Services().FrozenEffects()->TryApply(&enemy, nullptr, nullptr, seconds, massFactor, accumulate,
                                             applied);
        return applied;
    }
    static bool Wound(EnemyBase& enemy, std::int32_t stacks) {
        bool applied = false;
        Services().Wounds()->TryApplyWound(&enemy, nullptr, nullptr, stacks, applied);
        return applied;
    }
    static bool Apply(const Component& unit, const GameplayEffectSpec& spec) {
        return SystemOf(unit).ApplyEffect(spec).Succeeded();
    }

    // It stands far from every gun, and from the other dummies.
    EnemyBase& Dummy() {
        const int n = dummies_++;
        return DummyNear(DragonUnit(),
                         {12 + 2 * static_cast<float>(n / 8), 2 * static_cast<float>(n % 8) - 8});
    }
    // A wall of that name, without any mechanism and without the chance of walls to ignore a blow.
    TowerBase& Wall(const std::string& id, Vector2Int cell) {
        TowerBase& wall = Tower({.id = id, .isWall = true}, cell);
        DamageNegationRules::SetDamageNegateChance(&wall.Object(), "Wall", 0);
        return wall;
    }

private:
    int dummies_ = 0;
};

}  // namespace game
