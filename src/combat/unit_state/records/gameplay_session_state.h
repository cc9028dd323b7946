/*
 * Declares the nested records of one session, from single values and tags up to
 * GameplaySessionState, which owns the rest through its members and vectors. The records declared
 * here refer to one another by text ids instead of pointers, so a copied session does not depend
 * on live units. Numbers start at zero and lists start empty, apart from the version and the
 * statistics texts.
 */
#pragma once

#include "combat/ability_system/definitions/active_effect.h"

#include <cstdint>
#include <string>
#include <vector>

// A whole combat session as plain data, for tools that exchange one. Fields are the members of the JSON.
namespace game {

struct GameplayBaseValue {
    std::string Id;
    float Value = 0;
};
struct GameplayIntegerValue {
    std::string Id;
    std::int64_t Value = 0;
};
struct GameplayLooseTagState {
    std::string Id;
    std::int32_t Count = 0;
};

struct GameplayEffectState {
    std::string DefinitionId;
    std::string ConfigId;
    std::string SourceId;
    bool InitialGrant = false;
    std::string LinkId;
    std::int32_t Stacks = 0;
    std::int32_t Level = 0;
    float Magnitude = 0;
    float Duration = 0;
    // A double, while the full Duration is a float: passing the remainder through a float would
    // drop digits.
    double RemainingDuration = 0;
    float Period = 0;
    double RemainingPeriod = 0;
    GameplayCustomEffectStateSnapshot CustomState;
};

struct GameplayUnitState {
    std::string PersistentId;
    std::string ContentId;
    std::int64_t Health = 0;
    std::int64_t MaximumHealth = 0;
    std::int64_t Armor = 0;
    std::int64_t Mana = 0;
    float BaseAttack = 0;
    float BaseAttackSpeed = 0;
    std::vector<GameplayEffectState> Effects;
    std::vector<GameplayLooseTagState> Tags;
    // Values that have no member of their own above, each found by its Id, so another attribute
    // needs no new field.
    std::vector<GameplayBaseValue> AdditionalAttributes;
    std::vector<GameplayIntegerValue> AdditionalIntegers;
};

struct GameplayLinkState {
    std::string Id;
    std::string SourceId;
    std::string TargetId;
    std::string ContentId;
};

struct GameplayRetiredSourceState {
    std::string PersistentId;
    std::string ContentId;
};

// Sums may exceed 64 bits: decimal texts.
struct GameplayBattleStatisticsState {
    std::int64_t CommittedHits = 0;
    std::int64_t Kills = 0;
    // Starts as the text of zero and not as an empty string, so an untouched record still reads as
    // a number.
    std::string HealthLost = "0";
    std::string ArmorAbsorbed = "0";
    std::string Overkill = "0";
};

struct GameplayRootState {
    std::vector<GameplayEffectState> Effects;
    std::vector<GameplayBaseValue> Attributes;
    std::vector<GameplayIntegerValue> Integers;
    std::vector<GameplayLooseTagState> Tags;
};

struct GameplaySessionState {
    static constexpr std::int32_t CurrentVersion = 12;

    // A default-made session carries 12; one filled from elsewhere keeps whatever number it was
    // given.
    std::int32_t Version = CurrentVersion;
    std::uint32_t RandomState = 0;
    bool CombatPhase = false;
    std::vector<GameplayUnitState> Units;
    std::vector<GameplayRetiredSourceState> RetiredSources;
    std::vector<GameplayLinkState> Links;
    GameplayRootState Session;
    GameplayRootState Player;
    GameplayBattleStatisticsState Statistics;
};

}  // namespace game
