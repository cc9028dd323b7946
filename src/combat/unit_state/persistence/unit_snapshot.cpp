#include "combat/unit_state/persistence/unit_snapshot.h"

#include "engine/registry/register.h"

namespace game {

// The names and their order are the file format.
REGISTER_ENUM(GameplayModifierValueKind).All();
REGISTER_ENUM(AttributeModifierOperation).All();
REGISTER_ENUM(AttributeSourceScope)
    .Flags()
    .Value("Stored", AttributeSourceScope::Stored)
    .Value("Field", AttributeSourceScope::Field)
    .Value("Combat", AttributeSourceScope::Combat);
REGISTER_ENUM(AttributeSourceSavePolicy).All();
REGISTER_ENUM(UnitContext).Value("Stored", UnitContext::Stored).Value("Field", UnitContext::Field);
REGISTER_ENUM(UnitProgressKind)
    .Value("PhoenixAshRevivalUsed", UnitProgressKind::PhoenixAshRevivalUsed)
    .Value("ScrapClaimTriggerCount", UnitProgressKind::ScrapClaimTriggerCount)
    .Value("CementBucketLocked", UnitProgressKind::CementBucketLocked)
    .Value("MetaCriticalShieldUsed", UnitProgressKind::MetaCriticalShieldUsed)
    .Value("LanolinVialSheepKillProgress", UnitProgressKind::LanolinVialSheepKillProgress)
    .Value("ManablightAccumulatedMana", UnitProgressKind::ManablightAccumulatedMana)
    .Value("ManafireTntAccumulatedMana", UnitProgressKind::ManafireTntAccumulatedMana)
    .Value("IcePiercerFrozenKillProgress", UnitProgressKind::IcePiercerFrozenKillProgress)
    .Value("MechanicalSeedPlacedRoundCount", UnitProgressKind::MechanicalSeedPlacedRoundCount)
    .Value("BloodPactAbsorbedRageStacks", UnitProgressKind::BloodPactAbsorbedRageStacks)
    .Value("ShadowBellAccumulatedMana", UnitProgressKind::ShadowBellAccumulatedMana)
    .Value("CursedBladeUsed", UnitProgressKind::CursedBladeUsed);
REGISTER_ENUM(UnitAttachmentSlot).Value("Coating", UnitAttachmentSlot::Coating);
REGISTER_ENUM(UnitCreationKind)
    .Value("Original", UnitCreationKind::Original)
    .Value("Copy", UnitCreationKind::Copy)
    .Value("Combination", UnitCreationKind::Combination);

REGISTER_TYPE(ModifierValueSnapshot)
    .Field("Kind", &ModifierValueSnapshot::Kind)
    .Field("IntegerValue", &ModifierValueSnapshot::IntegerValue)
    .Field("FloatValue", &ModifierValueSnapshot::FloatValue)
    .Field("Numerator", &ModifierValueSnapshot::Numerator)
    .Field("Denominator", &ModifierValueSnapshot::Denominator);
REGISTER_TYPE(AttributeDependencySnapshot)
    .Field("UnitId", &AttributeDependencySnapshot::UnitId)
    .Field("AttributeKey", &AttributeDependencySnapshot::AttributeKey)
    .Field("Version", &AttributeDependencySnapshot::Version)
    .Field("Value", &AttributeDependencySnapshot::Value);
REGISTER_TYPE(AttributeIdentitySnapshot)
    .Field("RuleId", &AttributeIdentitySnapshot::RuleId)
    .Field("InstanceKey", &AttributeIdentitySnapshot::InstanceKey)
    .Field("OriginalUnit", &AttributeIdentitySnapshot::OriginalUnit)
    .Field("RunSourceId", &AttributeIdentitySnapshot::RunSourceId)
    .Field("ContentId", &AttributeIdentitySnapshot::ContentId)
    .Field("ContentVersion", &AttributeIdentitySnapshot::ContentVersion)
    .Field("Route", &AttributeIdentitySnapshot::Route);
REGISTER_TYPE(AttributeSourceSnapshot)
    .Field("Target", &AttributeSourceSnapshot::Target)
    .Field("RuleId", &AttributeSourceSnapshot::RuleId)
    .Field("InstanceKey", &AttributeSourceSnapshot::InstanceKey)
    .Field("OriginalUnit", &AttributeSourceSnapshot::OriginalUnit)
    .Field("RunSourceId", &AttributeSourceSnapshot::RunSourceId)
    .Field("ContentId", &AttributeSourceSnapshot::ContentId)
    .Field("ContentVersion", &AttributeSourceSnapshot::ContentVersion)
    .Field("Route", &AttributeSourceSnapshot::Route)
    .Field("AttributeKey", &AttributeSourceSnapshot::AttributeKey)
    .Field("Operation", &AttributeSourceSnapshot::Operation)
    .Field("Value", &AttributeSourceSnapshot::Value)
    .Field("Priority", &AttributeSourceSnapshot::Priority)
    .Field("Scope", &AttributeSourceSnapshot::Scope)
    .Field("SavePolicy", &AttributeSourceSnapshot::SavePolicy)
    .Field("Occurrences", &AttributeSourceSnapshot::Occurrences)
    .Field("Dependencies", &AttributeSourceSnapshot::Dependencies);
REGISTER_TYPE(UnitProgressSnapshot)
    .Field("Kind", &UnitProgressSnapshot::Kind)
    .Field("Value", &UnitProgressSnapshot::Value);
REGISTER_TYPE(UnitAttachmentSnapshot)
    .Field("Slot", &UnitAttachmentSnapshot::Slot)
    .Field("ContentId", &UnitAttachmentSnapshot::ContentId)
    .Field("ContentVersion", &UnitAttachmentSnapshot::ContentVersion);
REGISTER_TYPE(UnitMechanismValueSnapshot)
    .Field("Key", &UnitMechanismValueSnapshot::Key)
    .Field("Value", &UnitMechanismValueSnapshot::Value)
    .Field("Source", &UnitMechanismValueSnapshot::Source);
REGISTER_TYPE(UnitPersistenceMetadataSnapshot)
    .Field("Progress", &UnitPersistenceMetadataSnapshot::Progress)
    .Field("Attachments", &UnitPersistenceMetadataSnapshot::Attachments)
    .Field("PermanentSources", &UnitPersistenceMetadataSnapshot::PermanentSources)
    .Field("MechanismValues", &UnitPersistenceMetadataSnapshot::MechanismValues)
    .Field("CreationKind", &UnitPersistenceMetadataSnapshot::CreationKind)
    .Field("ParentUnits", &UnitPersistenceMetadataSnapshot::ParentUnits);
REGISTER_TYPE(UnitPersistentSnapshot)
    .Field("FormatVersion", &UnitPersistentSnapshot::FormatVersion)
    .Field("UnitId", &UnitPersistentSnapshot::UnitId)
    .Field("DefinitionId", &UnitPersistentSnapshot::DefinitionId)
    .Field("Context", &UnitPersistentSnapshot::Context)
    .Field("Revision", &UnitPersistentSnapshot::Revision)
    .Field("Health", &UnitPersistentSnapshot::Health)
    .Field("Armor", &UnitPersistentSnapshot::Armor)
    .Field("Mana", &UnitPersistentSnapshot::Mana)
    .Field("Metadata", &UnitPersistentSnapshot::Metadata);

}  // namespace game
