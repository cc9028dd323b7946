#pragma once

#include "combat/content/reader/mechanism_table.h"
#include "core/vocabulary/item_tag.h"
#include "engine/base/function_ref.h"

#include <optional>
#include <unordered_map>

namespace game {

class GeneDataSO;
class UnitState;

// How strong a coating is. Not supported, and empty, for what is no coating.
struct CoatingRuntimeConfiguration {
    std::string contentId = {};
    bool isSupported = false;
    float firstMagnitude = 0;
    float secondMagnitude = 0;
    // It hardens by the health that the unit has when it is put on, and notes that with the unit.
    bool notesHealth = false;
    // Stands in place of all tags of the unit.
    std::optional<EItemTag> onlyTag = {};

    // What it adds to the health of a unit that has it on the board. The tray doesn't count that.
    float HealthFor(const UnitState& unit) const;

    // By its record, as it is now.
    static CoatingRuntimeConfiguration ReadRecord(std::string_view contentId);
    static CoatingRuntimeConfiguration Parse(std::string_view contentId, std::string_view mechanismText);
    static CoatingRuntimeConfiguration Parse(std::string_view contentId, MechanismValues values);
    // As it is without a record.
    static CoatingRuntimeConfiguration CreateDefault(std::string_view contentId) {
        return Parse(contentId, MechanismValues());
    }

    static const MechanismTable<CoatingRuntimeConfiguration>& Table();
};

// The coatings of one combat runtime.
class CoatingRuntimeConfigurationCatalog {
public:
    // Null for an unknown id.
    using GeneLookup = engine::FunctionRef<const GeneDataSO*(std::string_view id)>;

    // By the content registry's records, or without them when there is no registry.
    static CoatingRuntimeConfigurationCatalog Build();
    // Each coating but the laser's must have a record: an invalid-operation error names the one that hasn't.
    static CoatingRuntimeConfigurationCatalog Build(GeneLookup findGene);
    static CoatingRuntimeConfigurationCatalog CreateDefaults();

    // The empty one for what is no coating.
    const CoatingRuntimeConfiguration& Resolve(std::string_view coatingId) const;

private:
    std::unordered_map<std::string_view, CoatingRuntimeConfiguration> configurations_;
};

}  // namespace game
