#pragma once

#include "diagnostics/build_transfer/build_transfer_service.h"
#include "recommendation/gene_recommendation_module.h"

namespace game {

// Recommends for a board that is not on screen: an exported build.
class BuildGeneRecommendationUtility {
public:
    using BuildData = BuildTransferService::BuildData;

    // Nothing without a build or a catalogue. Units that the catalogue doesn't know are left out.
    static std::optional<GeneRecommendationSnapshot> BuildSnapshotFromBuildData(
        const BuildData* buildData, const GeneRecommendationOptions& options = {});
    // Creates the managers that no scene has. The main save is loaded only into a save manager made here, so
    // that a running game keeps its progress.
    static bool EnsureOfflineRecommendationEnvironment(bool loadMainSave, std::string& initializationLog);
    static bool TryRecommendFromBuildData(const BuildData* buildData,
                                          const GeneRecommendationOptions& options, bool loadMainSave,
                                          std::optional<GeneRecommendationResult>& result,
                                          std::string& initializationLog, std::string& errorMessage);
};

}  // namespace game
