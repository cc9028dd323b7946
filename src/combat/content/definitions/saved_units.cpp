// Saved units against the content of today.

#include "combat/content/definitions/unit_definition_factory.h"
#include "combat/content/obstacles/coating_configuration.h"
#include "combat/unit_state/persistence/unit_snapshot_codec.h"
#include "combat/unit_state/schema/combat_attribute_schema.h"
#include "combat/unit_state/state/unit_state.h"

namespace game {
namespace {

// Evaluates saved values where there is no combat.
const CombatAttributeSchema& PersistenceSchema() {
    // Built on first use and then shared by later calls. The schema receives the catalogs while
    // they are still open; sealing comes after.
    static const CombatAttributeSchemaPtr schema = [] {
        auto catalogs = std::make_shared<GameplayCatalogSet>();
        auto made = std::make_shared<const CombatAttributeSchema>(catalogs);
        catalogs->Seal();
        return made;
    }();
    return *schema;
}

// Attachments in other slots pass. The version is compared as text, so "1" is accepted and "01" is
// not. An unsupported coating fails the whole snapshot instead of being dropped from it.
void CheckCoating(const UnitAttachment& attachment, const std::string& unitId) {
    if (attachment.slot != UnitAttachmentSlot::Coating) return;
    if (attachment.contentVersion != "1" ||
        !CoatingRuntimeConfiguration::CreateDefault(attachment.contentId).isSupported)
        ThrowInvalidOperation("单位 " + unitId + " 的涂层内容或版本不可恢复。");
}

void CheckNotedHealth(const UnitAttachment& attachment, const UnitPersistenceMetadata& metadata) {
    if (!CoatingRuntimeConfiguration::CreateDefault(attachment.contentId).notesHealth) return;
    // The value must be present and a whole number; 0 is accepted, -1 is not.
    const GameplayModifierValue* input =
        metadata.TryGetMechanismValue(UnitFacts::DiamondCoatingHealthInputKey);
    if (!input || !input->IsInteger() || input->GetInteger() < 0)
        ThrowInvalidOperation("钻石涂层缺少有效的首次上限输入。");
}

}  // namespace

void UnitDefinitionFactory::ValidateSnapshot(UnitPersistentSnapshot& snapshot,
                                             std::string_view expectedContentId) {
    ValidateSnapshot(snapshot, Create(expectedContentId));
}

// The checks run on the restored copy and its metadata, not on the metadata passed in. Health and
// armor are written back only after all attachments have passed; a failed check throws before
// that.
void UnitDefinitionFactory::ValidateSnapshot(UnitPersistentSnapshot& snapshot,
                                             const GameplayUnitDefinitionPtr& definition) {
    const UnitPersistentSnapshot restored =
        UnitState::PrepareContentRestore(&PersistenceSchema(), definition.get(), snapshot);
    const UnitPersistenceMetadataPtr metadata = UnitSnapshotCodec::DecodeMetadata(restored.Metadata);
    for (const UnitAttachment& attachment : metadata->Attachments()) {
        CheckCoating(attachment, definition->Id());
        CheckNotedHealth(attachment, *metadata);
    }
    snapshot.Health = restored.Health;
    snapshot.Armor = restored.Armor;
}

// Lowers values and never raises them: with a maximum of 400, a saved health of 500 becomes 400
// and 300 stays. Armor is capped in every context.
void UnitDefinitionFactory::NormalizeSnapshotResources(UnitPersistentSnapshot& snapshot,
                                                       std::string_view contentId) {
    const GameplayUnitDefinitionPtr definition = Create(contentId);
    snapshot.Armor = std::min(snapshot.Armor, definition->ArmorMaximum());
    // The maximum below is evaluated for stored units, so health in another context is left alone.
    if (snapshot.Context != UnitContext::Stored) return;
    const UnitPersistenceMetadataPtr metadata = UnitSnapshotCodec::DecodeMetadata(snapshot.Metadata);
    // Permanent sources from the metadata count towards the maximum, so the metadata must be
    // decoded first.
    const std::int64_t maximumHealth =
        PersistenceSchema().EvaluateMaximumHealth(definition->Health(), metadata->PermanentSources(),
                                                  definition->MaximumHealthRounding(), UnitContext::Stored);
    snapshot.Health = std::min(snapshot.Health, maximumHealth);
}

}  // namespace game
