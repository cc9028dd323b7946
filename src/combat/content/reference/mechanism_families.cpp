/*
 * Ties each mechanism text of a class of records to the tables that read it and to a function that
 * parses it. The checker, the reference text and the row tests all loop over MechanismSources, so
 * a new text reaches them through one entry there. The parse functions throw away what they read;
 * only the Error that they let through matters.
 */
#include "combat/content/reference/mechanism_families.h"

#include "combat/content/enemies/enemy_trait_configuration.h"
#include "combat/content/genes/gene_definition.h"
#include "combat/content/obstacles/coating_configuration.h"
#include "combat/content/obstacles/obstacle_configuration.h"
#include "combat/content/towers/tower_mechanism_definition.h"
#include "combat/content/towers/tower_tag_configuration.h"

namespace game {
namespace {

using Families = std::vector<const MechanismFamily*>;

// A coating is a gene that a second table reads.
Families GeneFamilies() {
    // Works on a local list, so the coating table isn't added to the gene definition's own
    // families.
    Families families = GeneRuntimeDefinition::Families();
    families.push_back(&CoatingRuntimeConfiguration::Table());
    return families;
}

void ParseTower(std::string_view id, MechanismValues values) {
    TowerMechanismDefinition definition;
    // What TryParse returns is dropped, so an id without a row has to be noticed through the
    // families.
    TowerMechanismDefinition::TryParse(id, values, definition);
}

void ParseTags(std::string_view id, MechanismValues values) {
    TowerTagConfiguration configuration;
    TowerTagConfiguration::TryParse(id, values, configuration);
}

void ParseGene(std::string_view id, MechanismValues values) {
    GeneRuntimeDefinition definition;
    // Genes come before coatings as in GeneFamilies. The row tests compare the first failure of
    // this function with the first fault of the families, so both orders must agree.
    GeneRuntimeDefinition::TryParse(id, values, definition);
    CoatingRuntimeConfiguration::Parse(id, values);
}

void ParseObstacle(std::string_view id, MechanismValues values) {
    ObstacleRuntimeConfiguration::Parse(id, values);
}

void ParseTrait(std::string_view id, MechanismValues values) {
    EnemyTraitConfiguration::Parse(id, values);
}

}  // namespace

const std::vector<MechanismSource>& MechanismSources() {
    // Built on the first call and kept until the program ends, so callers may hold on to the
    // reference.
    static const std::vector<MechanismSource> sources{
        {"TowerDataSO", "MechParams", &TowerMechanismDefinition::Families, &ParseTower},
        {"TowerDataSO", "TagParams", [] { return Families{&TowerTagConfiguration::Table()}; }, &ParseTags},
        {"GeneDataSO", "MechParams", &GeneFamilies, &ParseGene},
        {"ObstacleDataSO", "MechParams", [] { return Families{&ObstacleRuntimeConfiguration::Table()}; },
         &ParseObstacle},
        {"EnemyTag", "Params", [] { return Families{&EnemyTraitConfiguration::Table()}; }, &ParseTrait},
        {"EnemyTag", "BuffParams", [] { return Families{&EnemyTraitConfiguration::Table()}; }, &ParseTrait},
    };
    return sources;
}

}  // namespace game
