/*
 * Builds nested unit records from two counts, with the same output for the same arguments. A Unit
 * holds Metadata, which holds Progress and Source entries, and a Source in turn holds a Number and
 * Dependency entries. The structs have defaulted equality, so comparing two units compares the
 * whole tree. Field names are registered beside each struct, and the list of units is registered
 * as a save field under kUnitsKey.
 */
#pragma once

#include "engine/registry/register.h"
#include "save/save_fields.h"

#include <optional>

// Records of the size and shape of saved units, for tests and benchmarks only.
namespace game::sample {

// Equality tells three states apart: no list, an empty list and a list with entries, which may
// themselves be empty.
template <class T>
using List = std::optional<std::vector<std::optional<T>>>;
using Texts = std::optional<std::vector<std::string>>;

enum class Kind : std::int32_t { None, Integer, Float, Ratio };
REGISTER_ENUM(Kind)
    .Value("None", Kind::None)
    .Value("Integer", Kind::Integer)
    .Value("Float", Kind::Float)
    .Value("Ratio", Kind::Ratio);

struct Number {
    // Qualified because the member has the same name as its type and hides it inside the struct;
    // the Progress list in Metadata and the Metadata in Unit need the same.
    game::sample::Kind Kind{};
    std::int64_t IntegerValue = 0;
    float FloatValue = 0;
    std::int64_t Numerator = 0, Denominator = 0;
    bool operator==(const Number&) const = default;
};
// Registration is separate from the struct, so a new member counts in equality at once but is
// unknown here until it gets its own Field line.
REGISTER_TYPE(Number)
    .Field("Kind", &Number::Kind)
    .Field("IntegerValue", &Number::IntegerValue)
    .Field("FloatValue", &Number::FloatValue)
    .Field("Numerator", &Number::Numerator)
    .Field("Denominator", &Number::Denominator);

struct Dependency {
    std::string UnitId, AttributeKey;
    std::int64_t Version = 0;
    std::optional<Number> Value;
    bool operator==(const Dependency&) const = default;
};
REGISTER_TYPE(Dependency)
    .Field("UnitId", &Dependency::UnitId)
    .Field("AttributeKey", &Dependency::AttributeKey)
    .Field("Version", &Dependency::Version)
    .Field("Value", &Dependency::Value);

struct Source {
    std::string Target, RuleId, InstanceKey, OriginalUnit, RunSourceId, ContentId, ContentVersion;
    Texts Route;
    std::string AttributeKey;
    std::int32_t Operation = 0;
    std::optional<Number> Value;
    std::int32_t Priority = 0, Scope = 0, SavePolicy = 0;
    std::int64_t Occurrences = 0;
    List<Dependency> Dependencies;
    bool operator==(const Source&) const = default;
};
REGISTER_TYPE(Source)
    .Field("Target", &Source::Target)
    .Field("RuleId", &Source::RuleId)
    .Field("InstanceKey", &Source::InstanceKey)
    .Field("OriginalUnit", &Source::OriginalUnit)
    .Field("RunSourceId", &Source::RunSourceId)
    .Field("ContentId", &Source::ContentId)
    .Field("ContentVersion", &Source::ContentVersion)
    .Field("Route", &Source::Route)
    .Field("AttributeKey", &Source::AttributeKey)
    .Field("Operation", &Source::Operation)
    .Field("Value", &Source::Value)
    .Field("Priority", &Source::Priority)
    .Field("Scope", &Source::Scope)
    .Field("SavePolicy", &Source::SavePolicy)
    .Field("Occurrences", &Source::Occurrences)
    .Field("Dependencies", &Source::Dependencies);

struct Progress {
    std::int32_t Kind = 0;
    std::int64_t Value = 0;
    bool operator==(const Progress&) const = default;
};
REGISTER_TYPE(Progress).Field("Kind", &Progress::Kind).Field("Value", &Progress::Value);

struct Metadata {
    List<game::sample::Progress> Progress;
    List<Source> PermanentSources;
    std::int32_t CreationKind = 0;
    Texts ParentUnits;
    bool operator==(const Metadata&) const = default;
};
REGISTER_TYPE(Metadata)
    .Field("Progress", &Metadata::Progress)
    .Field("PermanentSources", &Metadata::PermanentSources)
    .Field("CreationKind", &Metadata::CreationKind)
    .Field("ParentUnits", &Metadata::ParentUnits);

struct Unit {
    std::int32_t FormatVersion = 0;
    std::string UnitId, DefinitionId;
    std::int32_t Context = 0;
    std::int64_t Revision = 0, Health = 0, Armor = 0, Mana = 0;
    std::optional<game::sample::Metadata> Metadata;
    bool operator==(const Unit&) const = default;
};
REGISTER_TYPE(Unit)
    .Field("FormatVersion", &Unit::FormatVersion)
    .Field("UnitId", &Unit::UnitId)
    .Field("DefinitionId", &Unit::DefinitionId)
    .Field("Context", &Unit::Context)
    .Field("Revision", &Unit::Revision)
    .Field("Health", &Unit::Health)
    .Field("Armor", &Unit::Armor)
    .Field("Mana", &Unit::Mana)
    .Field("Metadata", &Unit::Metadata);

inline constexpr std::string_view kUnitsKey = "Sample.Units";
REGISTER_SAVE_FIELDS({SaveField::Of<std::vector<Unit>>(kUnitsKey, {}, NoKeySet)});

// Pads to 32 characters: 42 becomes 30 times 'a' followed by "42". An int prints as at most 11
// characters, sign included, so the subtraction can't wrap.
inline std::string IdOf(int number) {
    std::string id = std::to_string(number);
    return std::string(32 - id.size(), 'a') + id;
}

// Each with `sources` bonuses from other units.
inline std::vector<Unit> MakeUnits(int count, int sources) {
    std::vector<Unit> units;
    for (int i = 0; i < count; ++i) {
        // Positional, so it depends on the member order of Unit: format version 8, context 2,
        // revision i * 7 (21 for i = 3), health 120, armor 3, mana 0. The trailing Metadata()
        // fills the optional that the lines below dereference.
        Unit unit{8, IdOf(i), "T_BurstRifle", 2, i * 7LL, 120, 3, 0, Metadata()};
        unit.Metadata->Progress.emplace().push_back(Progress{1, i});
        unit.Metadata->CreationKind = 1;
        unit.Metadata->ParentUnits.emplace();
        unit.Metadata->PermanentSources.emplace();
        for (int s = 0; s < sources; ++s) {
            // The original unit is number i + s: for i = 2 and s = 3 it is 5, which lies outside
            // the result when count is 5 or less, and for s = 0 it is the unit itself.
            Source source{IdOf(i), "Gene.Link.AttackSpeed", std::to_string(s), IdOf(i + s), "", "P_Spring",
                          "3"};
            source.Route.emplace().push_back(IdOf(s));
            source.AttributeKey = "Combat.AttackSpeed";
            source.Operation = 1;
            // Grows with s: 0 gives 0.05 and 2 gives about 0.25. Only the float member is filled,
            // to match the kind.
            source.Value = Number{Kind::Float, 0, 0.1f * static_cast<float>(s) + 0.05f, 0, 0};
            source.Scope = 6;
            source.SavePolicy = 1;
            source.Occurrences = s + 1;
            source.Dependencies.emplace();
            unit.Metadata->PermanentSources->push_back(std::move(source));
        }
        units.push_back(std::move(unit));
    }
    return units;
}

}  // namespace game::sample
