/*
 * Tells the type registry which members the session records have and under which text keys,
 * pairing each key with a pointer to member. Records are listed before the ones that hold them:
 * values, tags and effects first, then units and roots, and last the session that gathers them. As
 * the chains stand at namespace scope, no function here has to be called to register them.
 */
#include "combat/unit_state/records/gameplay_session_state.h"

#include "core/prelude.h"
#include "engine/registry/register.h"

namespace game {

REGISTER_TYPE(GameplayBaseValue)
    .Field("Id", &GameplayBaseValue::Id)
    .Field("Value", &GameplayBaseValue::Value);
REGISTER_TYPE(GameplayIntegerValue)
    .Field("Id", &GameplayIntegerValue::Id)
    .Field("Value", &GameplayIntegerValue::Value);
REGISTER_TYPE(GameplayLooseTagState)
    .Field("Id", &GameplayLooseTagState::Id)
    .Field("Count", &GameplayLooseTagState::Count);
// The keys begin with a capital while the members do not: "CodecId" stands for codecId. Keys are
// texts of their own, so renaming a member leaves its key as it was, while editing a key changes
// the exchanged form.
REGISTER_TYPE(GameplayCustomEffectStateSnapshot)
    .Field("CodecId", &GameplayCustomEffectStateSnapshot::codecId)
    .Field("Version", &GameplayCustomEffectStateSnapshot::version)
    .Field("Data", &GameplayCustomEffectStateSnapshot::data);
// The list is written by hand, so a member added to GameplayEffectState stays unregistered until
// it gets a line here.
REGISTER_TYPE(GameplayEffectState)
    .Field("DefinitionId", &GameplayEffectState::DefinitionId)
    .Field("ConfigId", &GameplayEffectState::ConfigId)
    .Field("SourceId", &GameplayEffectState::SourceId)
    .Field("InitialGrant", &GameplayEffectState::InitialGrant)
    .Field("LinkId", &GameplayEffectState::LinkId)
    .Field("Stacks", &GameplayEffectState::Stacks)
    .Field("Level", &GameplayEffectState::Level)
    .Field("Magnitude", &GameplayEffectState::Magnitude)
    .Field("Duration", &GameplayEffectState::Duration)
    .Field("RemainingDuration", &GameplayEffectState::RemainingDuration)
    .Field("Period", &GameplayEffectState::Period)
    .Field("RemainingPeriod", &GameplayEffectState::RemainingPeriod)
    .Field("CustomState", &GameplayEffectState::CustomState);
REGISTER_TYPE(GameplayUnitState)
    .Field("PersistentId", &GameplayUnitState::PersistentId)
    .Field("ContentId", &GameplayUnitState::ContentId)
    .Field("Health", &GameplayUnitState::Health)
    .Field("MaximumHealth", &GameplayUnitState::MaximumHealth)
    .Field("Armor", &GameplayUnitState::Armor)
    .Field("Mana", &GameplayUnitState::Mana)
    .Field("BaseAttack", &GameplayUnitState::BaseAttack)
    .Field("BaseAttackSpeed", &GameplayUnitState::BaseAttackSpeed)
    .Field("Effects", &GameplayUnitState::Effects)
    .Field("Tags", &GameplayUnitState::Tags)
    .Field("AdditionalAttributes", &GameplayUnitState::AdditionalAttributes)
    .Field("AdditionalIntegers", &GameplayUnitState::AdditionalIntegers);
// A link names its ends by text id and nests no unit.
REGISTER_TYPE(GameplayLinkState)
    .Field("Id", &GameplayLinkState::Id)
    .Field("SourceId", &GameplayLinkState::SourceId)
    .Field("TargetId", &GameplayLinkState::TargetId)
    .Field("ContentId", &GameplayLinkState::ContentId);
REGISTER_TYPE(GameplayRetiredSourceState)
    .Field("PersistentId", &GameplayRetiredSourceState::PersistentId)
    .Field("ContentId", &GameplayRetiredSourceState::ContentId);
// The first two are integers in the record and the last three are strings, so a tool has to treat
// the two groups differently.
REGISTER_TYPE(GameplayBattleStatisticsState)
    .Field("CommittedHits", &GameplayBattleStatisticsState::CommittedHits)
    .Field("Kills", &GameplayBattleStatisticsState::Kills)
    .Field("HealthLost", &GameplayBattleStatisticsState::HealthLost)
    .Field("ArmorAbsorbed", &GameplayBattleStatisticsState::ArmorAbsorbed)
    .Field("Overkill", &GameplayBattleStatisticsState::Overkill);
// Attributes and Integers hold the same record types as a unit's AdditionalAttributes and
// AdditionalIntegers, but under other keys, so the two shapes cannot be swapped.
REGISTER_TYPE(GameplayRootState)
    .Field("Effects", &GameplayRootState::Effects)
    .Field("Attributes", &GameplayRootState::Attributes)
    .Field("Integers", &GameplayRootState::Integers)
    .Field("Tags", &GameplayRootState::Tags);
// CurrentVersion is a static constant and has no entry; the Version member is what gets
// registered.
REGISTER_TYPE(GameplaySessionState)
    .Field("Version", &GameplaySessionState::Version)
    .Field("RandomState", &GameplaySessionState::RandomState)
    .Field("CombatPhase", &GameplaySessionState::CombatPhase)
    .Field("Units", &GameplaySessionState::Units)
    .Field("RetiredSources", &GameplaySessionState::RetiredSources)
    .Field("Links", &GameplaySessionState::Links)
    .Field("Session", &GameplaySessionState::Session)
    .Field("Player", &GameplaySessionState::Player)
    .Field("Statistics", &GameplaySessionState::Statistics);

}  // namespace game
