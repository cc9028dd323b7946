/*
 * Builds repeatable sample units, each with a chosen number of bonuses, and registers a key under
 * which a buffer can hold them. All ids and values are derived from the unit's index and the
 * bonus's number, so equal arguments give equal data.
 */
#pragma once

#include "combat/unit_state/persistence/unit_snapshot.h"
#include "save/format/save_fields.h"

// Units of a late run, for tests and benchmarks.
namespace game {

constexpr std::string_view kSampleUnitsKey = "Sample.Units";
// Each source file that includes this header registers the key, and AddSaveFields throws on a
// repeat, so one program can include it in a single source file. Without places the key is in
// neither ordered list, but its type can still be looked up.
REGISTER_SAVE_FIELDS({SaveField::Of<std::vector<UnitPersistentSnapshot>>(kSampleUnitsKey, {}, NoKeySet)});

// Pads the number on the left to 32 characters: 7 becomes 31 letters and "7", 12 becomes 30
// letters and "12".
inline std::string SampleId(int number) {
    std::string id = std::to_string(number);
    return std::string(32 - id.size(), 'a') + id;
}

// For unit 5 and number 3, Target ends in 5, OriginalUnit in 8, the value is about 0.3 and
// Occurrences is 4.
inline AttributeSourceSnapshot SampleBonus(int unit, int number) {
    AttributeSourceSnapshot source;
    source.Target = SampleId(unit);
    source.RuleId = "Gene.Link.AttackSpeed";
    source.InstanceKey = std::to_string(number);
    source.OriginalUnit = SampleId(unit + number);
    source.ContentId = "P_Spring";
    source.ContentVersion = "3";
    source.Route.emplace().push_back(SampleId(number));
    source.AttributeKey = "Combat.AttackSpeed";
    source.Operation = AttributeModifierOperation::PercentAdd;
    source.Value =
        ModifierValueSnapshot{GameplayModifierValueKind::Float, 0, 0.1f * static_cast<float>(number)};
    source.Scope = AttributeSourceScope::Field;
    source.SavePolicy = AttributeSourceSavePolicy::Unit;
    source.Occurrences = number + 1;
    source.Dependencies.emplace();
    return source;
}

// Neither argument may be negative in a sensible call: count is cast to an unsigned size. 300
// units with 8 bonuses give 2400 sources.
inline std::vector<UnitPersistentSnapshot> MakeSampleUnits(int count, int bonuses) {
    std::vector<UnitPersistentSnapshot> units(static_cast<std::size_t>(count));
    for (int i = 0; i < count; ++i) {
        UnitPersistentSnapshot& unit = units[static_cast<std::size_t>(i)];
        unit.FormatVersion = UnitPersistentSnapshot::CurrentFormatVersion;
        unit.UnitId = SampleId(i);
        unit.DefinitionId = "T_BurstRifle";
        unit.Context = UnitContext::Field;
        unit.Health = 120;
        UnitPersistenceMetadataSnapshot& metadata = unit.Metadata.emplace();
        metadata.Progress.emplace().push_back(
            UnitProgressSnapshot{UnitProgressKind::ScrapClaimTriggerCount, i});
        metadata.Attachments.emplace();
        metadata.PermanentSources.emplace();
        metadata.MechanismValues.emplace();
        metadata.CreationKind = UnitCreationKind::Original;
        metadata.ParentUnits.emplace();
        for (int number = 0; number < bonuses; ++number)
            metadata.PermanentSources->push_back(SampleBonus(i, number));
    }
    return units;
}

}  // namespace game
