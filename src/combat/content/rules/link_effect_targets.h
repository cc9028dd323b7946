#pragma once

#include "core/content/entity_data.h"
#include "core/vocabulary/link_effect_target_mask.h"

namespace game {

// Whom a unit's link effects reach, by the content records of both.
struct LinkEffectTargetRules {
    // The kinds that the record's effects are meant for; none for what is neither tower nor gene.
    static LinkEffectTargetMask GetSourceMask(const EntityDataSO* record);
    // The kind that the record itself is.
    static LinkEffectTargetMask GetTargetMask(const EntityDataSO* record);
    // Guns that strike all round them at once. What helps bullets passes them by.
    static bool SendsWaves(std::string_view towerId);
    // Guns whose bullets circle them, so nothing makes those bounce or pursue.
    static bool SendsBulletsRound(std::string_view towerId);
    static bool IsConnectorGene(std::string_view contentId);
    static bool CanApply(const EntityDataSO* source, const EntityDataSO* target);
};

}  // namespace game
