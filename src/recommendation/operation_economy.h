#pragma once

#include "recommendation/board_profile.h"

#include <array>

namespace game {

// The chain of items that earn in place of fighting, in the order in which a tie of needs is decided.
enum class OperationEconomyRole { Entry, Asset, Payout, Recovery, Operation, Shop };

// How much a board needs each role, and how much of it is there already. It lends the snapshot and the
// profile.
class OperationEconomy {
public:
    using Role = OperationEconomyRole;

    OperationEconomy(const GeneRecommendationSnapshot& snapshot,
                     const GeneRecommendationBoardProfile& profile);

    // Payout, recovery and operation can be below 0.
    float Need(Role role) const { return needs_[static_cast<std::size_t>(role)]; }
    // The units that serve it, and the levels of the skills that do.
    std::int32_t Evidence(Role role) const { return evidence_[static_cast<std::size_t>(role)]; }
    // From 0 to 5.2.
    float EvaluateOperationEconomyTargetValue(const std::string& itemId) const;
    // A crowded role counts less, unless it is needed badly.
    static float GetOperationEconomyRoleScale(std::int32_t evidenceCount, float need, float baseScale = 1);

    // For reports.
    std::string_view BuildOperationEconomyRoleHeadline(Role role) const;
    std::string_view BuildOperationEconomyBoardSummary() const;
    std::string BuildOperationEconomyBoardEvidenceSummary() const;

private:
    std::string BuildOperationEconomyEvidenceLabel(Role role, std::string_view label) const;
    std::string BuildOperationEconomyAssetSourceSummary() const;
    std::string BuildOperationEconomyRecoveryStructureSummary() const;

    const GeneRecommendationSnapshot& snapshot_;
    const GeneRecommendationBoardProfile& profile_;
    std::array<float, 6> needs_;
    std::array<std::int32_t, 6> evidence_{};
};

}  // namespace game
