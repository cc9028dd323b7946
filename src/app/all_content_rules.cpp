#include "app/all_content_rules.h"

#include "catalog/black_board/catalogue_rules.h"
#include "catalog/black_board/content_rules.h"
#include "combat/content/definitions/content_catalog.h"
#include "combat/content/enemies/enemy_trait_configuration.h"
#include "combat/content/reference/mechanism_reference.h"
#include "engine/content/content_check.h"
#include "run/difficulty/difficulty_content_rules.h"
#include "run/waves/wave_content_rules.h"
#include "skills/skill_registry.h"

#include <algorithm>
#include <functional>

namespace game {
namespace {

// The first two do nothing, and the records of the last are made from the weapon skills.
constexpr std::string_view kSkillsWithoutRecord[] = {"Skill_EnergyToken", "Skill_VValle",
                                                     "Skill_WeaponReward"};

KnownIds IdsOfTheCode() {
    KnownIds known;
    for (const std::string_view id : CombatContentDefinitionCatalog::AllContentIds())
        known.units.emplace_back(id);
    for (const MechanismRow* row : EnemyTraitConfiguration::Table().Rows())
        for (const std::string_view id : row->ids) known.traits.emplace_back(id);
    for (const std::string_view name : SkillRegistry::ClassNames())
        if (std::ranges::count(kSkillsWithoutRecord, name) == 0) known.skillClasses.emplace_back(name);
    return known;
}

}  // namespace

std::vector<std::string> CheckAllContent() {
    const ContentFiles& files = GameContent();
    std::vector<std::string> faults = CheckContent(files);
    const std::function<std::vector<std::string>()> checks[] = {
        [&] { return CheckGameContent(files); }, [&] { return CheckCatalogue(files, IdsOfTheCode()); },
        [&] { return CheckMechanisms(files); }, &CheckDifficultyContent, &CheckWaves};
    for (const auto& check : checks) {
        try {
            const std::vector<std::string> found = check();
            faults.insert(faults.end(), found.begin(), found.end());
        } catch (const Error& error) {
            // A file that holds no JSON ends the check that meets it. The first one has mostly told of it.
            if (std::ranges::count(faults, error.Message()) == 0) faults.push_back(error.Message());
        }
    }
    return faults;
}

}  // namespace game
