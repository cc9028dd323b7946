/*
 * Gives coatings their settings, from defaults in a table that a gene's mechanism text can
 * override. Building a catalog starts with defaults for the known coating ids and then replaces
 * those whose gene is found; Resolve looks the result up by id. The text version of Parse splits
 * the text into values and hands them to the other version, which asks the table. HealthFor is the
 * one step that looks at a live unit.
 */
#include "combat/content/obstacles/coating_configuration.h"

#include "catalog/black_board/game_black_board.h"
#include "combat/content/definitions/content_catalog.h"
#include "combat/content/reader/configuration_snapshot.h"
#include "combat/unit_state/state/unit_state.h"
#include "engine/base/error.h"

#include <cmath>

namespace game {

const MechanismTable<CoatingRuntimeConfiguration>& CoatingRuntimeConfiguration::Table() {
    using namespace reads;
    using C = CoatingRuntimeConfiguration;
    const auto first = Number<&C::firstMagnitude>(0);
    const auto second = Number<&C::secondMagnitude>(1);
    constexpr float kSecond = 6;
    // AtMost lets the text leave values out, and OrElse supplies the number used then. Rows with
    // AtMost(0) preset both magnitudes instead. secondMagnitude is a fixed 6 except for
    // P_KineticCoating, P_RegenCoating and P_GildedCoating, which read it from position 1.
    static const MechanismTable<C> table(
        {.title = "coating"},
        {
            {"P_DiamondCoating",
             AtMost(1),
             {first.OrElse(50)},
             {.isSupported = true,
              .secondMagnitude = kSecond,
              .notesHealth = true,
              .onlyTag = EItemTag::Normal}},
            {"P_LegendCoating",
             AtMost(1),
             {first.OrElse(50)},
             {.isSupported = true, .secondMagnitude = kSecond}},
            {{"P_GlassCoating", "P_AlloyCoating"},
             AtMost(1),
             {first.OrElse(60)},
             {.isSupported = true, .secondMagnitude = kSecond}},
            {"P_KineticCoating", AtMost(2), {first.OrElse(5), second.OrElse(10)}, {.isSupported = true}},
            {"P_RegenCoating", AtMost(2), {first.OrElse(1), second.OrElse(3)}, {.isSupported = true}},
            {"P_GildedCoating", AtMost(2), {first.OrElse(1), second.OrElse(kSecond)}, {.isSupported = true}},
            {"P_ChromaCoating",
             AtMost(0),
             {},
             {.isSupported = true,
              .firstMagnitude = 1,
              .secondMagnitude = kSecond,
              .onlyTag = EItemTag::AllPowerful}},
            {{"P_GhostCoating", "P_LaserCoating"},
             AtMost(0),
             {},
             {.isSupported = true, .firstMagnitude = 1, .secondMagnitude = kSecond}},
        });
    return table;
}

// With a first magnitude of 50 and a health input of 125, 62.5 is rounded up to 63. Among the
// table's rows only P_DiamondCoating sets notesHealth.
float CoatingRuntimeConfiguration::HealthFor(const UnitState& unit) const {
    if (!notesHealth) return 0;
    return std::ceil(firstMagnitude * static_cast<float>(unit.DiamondCoatingHealthInput()) / 100);
}

CoatingRuntimeConfiguration CoatingRuntimeConfiguration::ReadRecord(std::string_view contentId) {
    // Both a missing entry and an empty reference are ruled out before MechParams is read.
    const Ref<GeneDataSO>* record = GameBlackBoard::GenesSO.Find(contentId);
    return Parse(contentId, record && *record ? (*record)->MechParams : "");
}

CoatingRuntimeConfiguration CoatingRuntimeConfiguration::Parse(std::string_view contentId,
                                                               std::string_view mechanismText) {
    const auto snapshot = CombatConfigurationSnapshot::Parse(std::string(contentId), mechanismText);
    return Parse(contentId, snapshot.Values());
}

CoatingRuntimeConfiguration CoatingRuntimeConfiguration::Parse(std::string_view contentId,
                                                               MechanismValues values) {
    return Table().ReadOrEmpty(contentId, values);
}

CoatingRuntimeConfigurationCatalog CoatingRuntimeConfigurationCatalog::Build() {
    const GameBlackBoard* registry = GameBlackBoard::Instance();
    // Without a blackboard the catalog still gets an entry for each known coating id.
    if (!registry) return CreateDefaults();
    // The lambda refers to the local registry pointer, so it may be called during this build but
    // not kept.
    return Build([&](std::string_view id) -> const GeneDataSO* { return registry->GetGeneData(id).Get(); });
}

CoatingRuntimeConfigurationCatalog CoatingRuntimeConfigurationCatalog::Build(GeneLookup findGene) {
    // Starting from the defaults leaves an entry in place for ids that turn out to have no gene.
    CoatingRuntimeConfigurationCatalog catalog = CreateDefaults();
    for (const std::string_view id : CombatContentDefinitionCatalog::CoatingIds()) {
        // A found gene replaces the default, a missing one is accepted for default-only ids, and
        // otherwise the build ends with an exception. The catalog is a local, so a failed build
        // hands out nothing half-filled.
        const GeneDataSO* gene = findGene(id);
        if (gene)
            catalog.configurations_[id] = CoatingRuntimeConfiguration::Parse(id, gene->MechParams);
        else if (!CombatContentDefinitionCatalog::IsDefaultOnlyCoating(id))
            ThrowInvalidOperation(std::string(id) + " 缺少涂层内容定义。");
    }
    return catalog;
}

CoatingRuntimeConfigurationCatalog CoatingRuntimeConfigurationCatalog::CreateDefaults() {
    CoatingRuntimeConfigurationCatalog catalog;
    for (const std::string_view id : CombatContentDefinitionCatalog::CoatingIds())
        catalog.configurations_[id] = CoatingRuntimeConfiguration::CreateDefault(id);
    return catalog;
}

const CoatingRuntimeConfiguration& CoatingRuntimeConfigurationCatalog::Resolve(
    std::string_view coatingId) const {
    // The static empty record lets an unknown id return a valid reference. For a known id the
    // reference points into the catalog and must not outlive it.
    static const CoatingRuntimeConfiguration kNone;
    const auto found = configurations_.find(coatingId);
    return found == configurations_.end() ? kNone : found->second;
}

}  // namespace game
