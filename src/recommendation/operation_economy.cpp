/*
 * Rates how badly a board lacks the six roles of its earning chain, and puts the result into
 * words. The constructor works everything out once: needs from the profile's weights, evidence
 * from the units and skills in the snapshot. Scoring an item then sums the needs of the roles its
 * signals serve, damped where evidence is already plentiful, while the report methods pick Chinese
 * phrases from the same needs, evidence and profile. Snapshot and profile are held by reference
 * and read again by later calls, so both must outlive the object and stay unchanged, or headlines
 * and needs will disagree.
 */
#include "recommendation/operation_economy.h"

#include "engine/base/format.h"

#include <numeric>

namespace game {

using namespace recommendation;

namespace {

using Profile = GeneRecommendationBoardProfile;
using Snapshot = GeneRecommendationSnapshot;
using Playstyle = RecommendationPlaystyleSignal;
using Role = OperationEconomyRole;

// Indexed by the numeric value of the role, so the order must follow the enum: Payout is 2 and
// finds CoinScaling. The constructor fills the evidence by the same index, and a swapped pair
// would still compile.
constexpr Playstyle kSignalOfRole[] = {Playstyle::TreasureAccess,   Playstyle::StorageValue,
                                       Playstyle::CoinScaling,      Playstyle::StorageRecovery,
                                       Playstyle::AdjacencyScaling, Playstyle::ShopGrowth};

// A pasted build can name any level, and the counts of all six roles are added up.
constexpr std::int64_t kMostSkillLevels = 1'000'000;

// The weights in the profile and the signals of items are keyed by playstyle, so a role is
// translated here before either is asked.
Playstyle SignalOf(Role role) {
    return kSignalOfRole[static_cast<std::size_t>(role)];
}

// Stops a surplus in one term from turning negative and eating into the terms added to it.
float Positive(float value) {
    return std::max(value, 0.0f);
}

// A unit counts once whatever its rank, but it is counted again for another playstyle if it has
// that signal too.
std::int32_t CountUnitsByPlaystyle(const Snapshot::Units& towers, const Snapshot::Units& genes,
                                   Playstyle playstyle) {
    const auto serves = [&](const auto& unit) { return unit.Signals().Has(playstyle); };
    return static_cast<std::int32_t>(std::ranges::count_if(towers, serves) +
                                     std::ranges::count_if(genes, serves));
}

// Each as often as its level.
std::int32_t CountOwnedSkillsByPlaystyle(const Snapshot& snapshot, Playstyle playstyle) {
    // Summed in 64 bits, so that a few skills with huge levels cannot overflow before the cap is
    // applied. A level of 0 or less counts as 1.
    std::int64_t count = 0;
    for (const auto& skill : snapshot.OwnedSkills)
        if (skill.Signals.Has(playstyle)) count += std::max(skill.Stack, 1);
    // With the cap, six roles add at most 6 million levels, which leaves the 32-bit total in the
    // board summary ample room.
    return static_cast<std::int32_t>(std::min(count, kMostSkillLevels));
}

// Two units on the field, one in storage and a skill of level 3 give 6.
std::int32_t CountOperationEconomyEvidenceByPlaystyle(const Snapshot& snapshot, Playstyle playstyle) {
    return CountUnitsByPlaystyle(snapshot.FieldTowers, snapshot.FieldGenes, playstyle) +
           CountUnitsByPlaystyle(snapshot.StoredTowers, snapshot.StoredGenes, playstyle) +
           CountOwnedSkillsByPlaystyle(snapshot, playstyle);
}

// Where it lies matters only for what holds value or brings it back.
std::string BuildOperationEconomyEvidenceSourceSummary(const Snapshot& snapshot, Playstyle playstyle) {
    // For the other four playstyles the empty result leaves the label with just its example.
    if (playstyle != Playstyle::StorageValue && playstyle != Playstyle::StorageRecovery) return {};
    // A count of 0 becomes an empty part, so a place that holds nothing is not named with a zero.
    const auto part = [](std::string_view format, std::int32_t count) {
        return count > 0 ? Format(format, count) : "";
    };
    return JoinParts(
        {part("场上{0}", CountUnitsByPlaystyle(snapshot.FieldTowers, snapshot.FieldGenes, playstyle)),
         part("仓库{0}", CountUnitsByPlaystyle(snapshot.StoredTowers, snapshot.StoredGenes, playstyle)),
         part("技能{0}", CountOwnedSkillsByPlaystyle(snapshot, playstyle))},
        "/");
}

// Takes the first match, field before storage and units before skills. It must search the same
// lists that the evidence count adds up, so that a role with evidence has an example to show.
std::string FindOwnedOperationEconomyExampleId(const Snapshot& snapshot, Playstyle playstyle) {
    for (const auto* units :
         {&snapshot.FieldGenes, &snapshot.FieldTowers, &snapshot.StoredGenes, &snapshot.StoredTowers})
        for (const auto& unit : *units)
            if (unit.Signals().Has(playstyle)) return unit.ID;
    for (const auto& skill : snapshot.OwnedSkills)
        if (skill.Signals.Has(playstyle)) return skill.ID;
    return {};
}

// Names the loss only once the carrier weight is above 0.65. On a tie entry goes before payout and
// payout before operation: losses of 1.0, 0 and 0.35 report the blocked entry.
std::string_view MortgageSource(const Profile& p) {
    if (p.MortgagedCarrierWeight <= 0.65f) return "抵押虚拟金币";
    if (p.MortgagedEntryLossWeight >= std::max(p.MortgagedPayoutLossWeight, p.MortgagedOperationLossWeight))
        return "抵押虚拟金币/入口被封";
    return p.MortgagedPayoutLossWeight >= p.MortgagedOperationLossWeight ? "抵押虚拟金币/兑现被封"
                                                                         : "抵押虚拟金币/邻位运营被封";
}

// Returns the needs in the order of the enum. Entry, asset and shop subtract what the board
// already has of their own role and stop at 0. Payout, recovery and operation do not subtract
// their own weight, so for them a crowded board tells through the evidence count in
// GetOperationEconomyRoleScale.
std::array<float, 6> ComputeOperationEconomyNeedScores(const Profile& p) {
    const auto weight = [&](Role role) { return p.PlaystyleWeights[SignalOf(role)]; };
    const float treasure = weight(Role::Entry), value = weight(Role::Asset), coin = weight(Role::Payout);
    const float recovery = weight(Role::Recovery), adjacency = weight(Role::Operation),
                shop = weight(Role::Shop);
    const float policy = p.BigPolicyRecoveryWeight, portal = p.WarpPortalRecoveryWeight;

    // The part of the value weight that neither field nor storage accounts for. A weight of 2.0
    // with 0.8 on the field and 0.5 stored leaves 0.7.
    const float excessValue = Positive(value - p.FieldStorageValueWeight - p.StoredStorageValueWeight);
    // Mortgaged neighbours make field value count for less, the more the board relies on
    // adjacency. A penalty of 1 with an adjacency of 0.8 takes off 0.5 * 0.34 = 0.17; from 1.6 on
    // the deduction stops growing.
    const float fieldValue =
        Positive(p.FieldStorageValueWeight - p.MortgageAdjacencyPenalty * Clamp01(adjacency / 1.6f) * 0.34f);
    const float totalValue = excessValue + p.StoredStorageValueWeight + fieldValue;
    // Comes out as the larger of the overall weight and the two places together: 1.0 against 0.3 +
    // 0.2 gives 1.0, against 0.9 + 0.5 it gives 1.4.
    const float totalRecovery =
        p.FieldStorageRecoveryWeight + p.StoredStorageRecoveryWeight +
        Positive(recovery - p.FieldStorageRecoveryWeight - p.StoredStorageRecoveryWeight);
    // What pays out by being destroyed does not come back, so it lowers the recovery used by the
    // recovery and operation needs. The payout need works with the undiminished total and adds
    // destruction as a term of its own.
    const float recoveryAfterDestruction = Positive(totalRecovery - 0.34f * p.DirectDestructionPayoutWeight);

    // Value without access to it is what calls for an entry: a value of 2.0 with a treasure weight
    // of 1.0 gives 1.28, and an entry loss of 0.5 raises that to 1.49.
    const float entryNeed = Positive(totalValue - 0.72f * treasure + 0.42f * p.MortgagedEntryLossWeight);
    // Treasure and coin weights ask for assets, and value already there answers them: 1.0 of each
    // gives 0.42 + 0.38 - 0.52 = 0.28.
    const float assetNeed =
        Positive(0.42f * treasure + 0.38f * coin + 0.12f * p.AssetLiquidityWeight - 0.52f * totalValue -
                 0.08f * p.FixedAssetCapitalWeight - 0.05f * p.FixedAssetQualityWeight +
                 0.28f * p.MortgagedCarrierWeight + 0.22f * p.MortgagedHighLeverageWeight);
    // The product in the middle joins recovery with the way it happens. With a total recovery of
    // 1, a policy weight of 1 and no portal it is 0.51 * 1.2 = 0.612; with a portal of 1 and no
    // policy just 0.27 * 0.62 = 0.167. The subtracted terms at the end can take the whole need
    // below 0.
    const float payoutNeed =
        0.52f * excessValue +
        p.StoredStorageValueWeight * (0.48f + 0.24f * p.OffshoreVaultStoredPayoutBoost) +
        fieldValue * (0.44f + 0.08f * policy) +
        (0.45f - 0.18f * portal + 0.06f * policy) *
            (0.34f * policy + Positive(totalRecovery - 0.38f * portal - 0.14f * policy)) +
        0.42f * p.DirectDestructionPayoutWeight + 0.24f * p.AssetLiquidityWeight +
        0.08f * p.FixedAssetQualityWeight - 0.12f * p.FixedAssetCapitalWeight + 0.18f * treasure +
        0.16f * p.SafeGeneratedAssetWeight + 0.12f * p.RecoveredStoredAssetWeight +
        0.22f * p.MortgageGeneratedAssetWeight + 0.26f * p.MortgageVirtualCoinValueWeight +
        0.36f * p.MortgagedPayoutLossWeight + 0.18f * p.OffshoreVaultOverflowValueWeight -
        0.08f * p.OffshoreVaultCoveredValueWeight - 0.18f * p.MortgagedCarrierWeight;
    // Value on the field weighs at least 0.56 here and stored value 0.26, since what is stored has
    // less need of being brought back.
    const float recoveryNeed = 0.42f * excessValue + 0.26f * p.StoredStorageValueWeight +
                               fieldValue * (0.56f + 0.06f * policy) +
                               0.18f * (0.24f * policy + 0.14f * portal + recoveryAfterDestruction) +
                               0.36f * adjacency + 0.24f * coin + 0.2f * p.MortgagedCarrierWeight +
                               0.1f * p.MortgagedFixedAssetValueWeight + 0.08f * p.NativeFixedAssetWeight;
    // A vault coverage below 0.8 adds to the need. Even a ratio of 0 adds just 0.144, which by
    // itself stays under the 0.18 at which the board summary starts to name a role.
    const float operationNeed =
        0.32f * treasure + 0.34f * recovery + 0.18f * coin + 0.08f * p.TreasureAssetWeight +
        0.12f * p.ConversionAssetWeight + 0.1f * p.SafeGeneratedAssetWeight +
        0.12f * recoveryAfterDestruction + 0.26f * p.MortgagedHighLeverageWeight +
        0.34f * p.MortgagedOperationLossWeight + 0.18f * Positive(0.8f - p.OffshoreVaultCoverageRatio);
    // Uses the plain playstyle weights, without the split by place. With all five at 1.0 the need
    // is 0.96 - 0.5 = 0.46.
    const float shopNeed =
        Positive(0.34f * treasure + 0.22f * value + 0.12f * recovery + 0.28f * coin - 0.5f * shop);
    return {entryNeed, assetNeed, payoutNeed, recoveryNeed, operationNeed, shopNeed};
}

bool RecoversNothing(const Profile& p) {
    return p.BigPolicyRecoveryWeight < 0.5f && p.WarpPortalRecoveryWeight < 0.5f;
}

// The first condition that holds decides, so special cases must stay above general ones. A safe
// weight of 1.0 against 0.5 native and 0.6 recovered takes the first text; with 0.7 native it
// falls through.
std::string_view AssetHeadline(const Profile& p) {
    if (p.SafeGeneratedAssetWeight >= p.NativeFixedAssetWeight + 0.4f &&
        p.SafeGeneratedAssetWeight >= p.RecoveredStoredAssetWeight + 0.3f)
        return "当前运营链更缺能接住开箱滚资产的资本池";
    if (p.NativeFixedAssetWeight < 0.9f && p.MortgageGeneratedAssetWeight >= 0.75f)
        return "当前运营链更缺能承受抵押运营的资产承载";
    // With a mortgage weight of 0.75 or more this is reached just when native assets are at 0.9 or
    // above, because the case before takes the rest.
    if (p.MortgageGeneratedAssetWeight >= 0.65f && p.MortgagedCarrierWeight >= 0.85f)
        return p.MortgagedEntryLossWeight >= p.MortgagedPayoutLossWeight
                   ? "当前盘面的开箱承载被抵押压住了，缺健康承载物"
                   : "当前盘面的资产承载被抵押压住了，缺健康承载物";
    return "当前运营链更缺资产承载";
}

// Works as a list of priorities too: several conditions can hold at once, and moving one changes
// the text that boards get.
std::string_view PayoutHeadline(const Profile& p) {
    const bool isIlliquid = p.AssetLiquidityWeight < 0.55f;
    if (p.FixedAssetCapitalWeight >= 1.1f && isIlliquid)
        return p.FixedAssetQualityWeight >= 1.8f ? "当前运营链更缺把大额核心资产转成流动性的兑现器"
                                                 : "当前运营链更缺把重资产转成流动性的兑现器";
    if (p.SafeGeneratedAssetWeight >= p.ConversionAssetWeight + 0.35f)
        return "当前运营链更缺承接保险箱资本池的兑现器";
    if (p.OffshoreVaultAssetCapacity >= 1 && p.OffshoreVaultOverflowValueWeight >= 0.55f)
        return "当前仓库资本池已经溢出，缺能继续承接高价值资产的兑现器";
    if (p.RecoveredStoredAssetWeight >= 0.65f && p.OffshoreVaultStoredPayoutBoost < 0.95f)
        return "当前运营链更缺把回仓保本资产兑现掉的承接件";
    if (p.MortgageGeneratedAssetWeight >= 0.75f && isIlliquid)
        return "当前运营链更缺把抵押虚拟金币转成真实流动性的兑现器";
    // A strong mortgage weight can still arrive here when the board is liquid, as the case above
    // asks for a liquidity under 0.55.
    if (p.MortgageVirtualCoinValueWeight >= 0.85f && p.MortgagedCarrierWeight >= 0.75f)
        return p.MortgagedPayoutLossWeight >= p.MortgagedOperationLossWeight
                   ? "当前卖价兑现件被抵押封住了，金币规模更多是压出来的"
                   : "当前金币规模更多是抵押压出来的，缺真实兑现与流动性";
    if (p.ConversionAssetWeight >= p.TreasureAssetWeight + 0.35f)
        return "当前运营链更缺承接回收转化资产的兑现器";
    if (p.DirectDestructionPayoutWeight >= 0.95f && RecoversNothing(p)) return "当前运营链更缺摧毁即兑现件";
    // The same boost of 0.95 divides this case from the one for recovered assets above, so the two
    // cannot both hold.
    if (p.OffshoreVaultStoredPayoutBoost >= 0.95f &&
        p.StoredStorageValueWeight > p.FieldStorageValueWeight + 0.4f)
        return p.OffshoreVaultCoverageRatio >= 0.75f ? "当前运营链更缺仓库资产兑现器"
                                                     : "当前离岸承接位偏紧，仍缺仓库资产兑现器";
    return "当前运营链更缺兑现器";
}

std::string_view RecoveryHeadline(const Profile& p) {
    const bool hasNoPolicy = p.BigPolicyRecoveryWeight < 0.5f;
    // Asks for storage when it holds less than 45% of the field's value: 0.8 stored against 2.0 on
    // the field qualifies, 1.0 does not.
    if (p.FixedAssetCapitalWeight >= 1 && p.StoredStorageValueWeight < p.FieldStorageValueWeight * 0.45f &&
        hasNoPolicy)
        return "当前运营链更缺把场上资本池保进仓库的回收件";
    if (p.MortgagedCarrierWeight >= 0.95f && RecoversNothing(p)) return "当前更缺把被抵押承载物保住的回收件";
    if (p.DirectDestructionPayoutWeight >= 0.95f && RecoversNothing(p)) return "当前运营链更缺保资产回仓件";
    if (p.WarpPortalRecoveryWeight >= 0.95f && hasNoPolicy) return "当前运营链更缺保值回仓件";
    return "当前运营链更缺回收变现件";
}

// Without content there is no title either, so an empty section vanishes from the line it is put
// into.
std::string Titled(std::string_view title, const std::vector<std::string>& parts,
                   std::string_view separator) {
    const std::string text = JoinParts(parts, separator);
    return text.empty() ? text : std::string(title) + text;
}

}  // namespace

OperationEconomy::OperationEconomy(const Snapshot& snapshot, const Profile& profile)
    : snapshot_(snapshot), profile_(profile), needs_(ComputeOperationEconomyNeedScores(profile)) {
    for (std::size_t role = 0; role < evidence_.size(); ++role)
        evidence_[role] = CountOperationEconomyEvidenceByPlaystyle(snapshot, kSignalOfRole[role]);
}

// Evidence beyond the first piece costs 0.4 * 0.22 = 0.088 apiece, up to 0.4 from six pieces on.
// Need wins that back in proportion and fully at 2.2. Three pieces with a need of 1.1 give 0.824 +
// 0.5 * 0.176 = 0.912, times the base. A negative need wins back nothing, and the result does not
// fall below 0.45.
float OperationEconomy::GetOperationEconomyRoleScale(std::int32_t evidenceCount, float need,
                                                     float baseScale) {
    const float base = Clamp(baseScale, 0.45f, 1.0f);
    if (evidenceCount < 2) return base;
    const float damped = 1 - 0.4f * std::min(static_cast<float>(evidenceCount - 1) * 0.22f, 1.0f);
    return Clamp((damped + Clamp01(need / 2.2f) * (1 - damped)) * base, 0.45f, 1.0f);
}

float OperationEconomy::EvaluateOperationEconomyTargetValue(const std::string& itemId) const {
    const RecommendationSignals& signals = RecommendationSignals::CollectEntitySignals(itemId);
    const auto serves = [&](Role role) { return signals.Has(SignalOf(role)); };
    const auto weight = [&](Role role) { return profile_.PlaystyleWeights[SignalOf(role)]; };
    // A role the item does not serve adds 0. A negative need makes the term negative, so it lowers
    // the sum of the item's other roles.
    const auto worth = [&](Role role, float factor, float baseScale = 1) {
        return serves(role)
                   ? Need(role) * factor * GetOperationEconomyRoleScale(Evidence(role), Need(role), baseScale)
                   : 0;
    };
    const std::int32_t virtualCoins = snapshot_.CurrentVirtualCoin;
    float value = serves(Role::Entry) ? worth(Role::Entry, 0.9f) + 0.18f * weight(Role::Operation) : 0;
    // Virtual coins in hand make further assets less urgent. With 45 coins, a need of 1 and no
    // evidence, this adds 1.15 * 0.84 = 0.966.
    value += worth(Role::Asset, 1.15f, virtualCoins >= 60 ? 0.72f : virtualCoins >= 30 ? 0.84f : 1);
    value += worth(Role::Payout, 0.92f);
    value += worth(Role::Recovery, 0.88f);
    value += worth(Role::Operation, 0.8f);
    // The brackets fix the order of the float additions; regrouping them can shift the last bits
    // of a score and with them a close ranking.
    if (serves(Role::Shop))
        value =
            0.08f * weight(Role::Shop) + (0.12f * weight(Role::Entry) + (value + worth(Role::Shop, 0.82f)));
    // A second copy of an entry, asset or recovery item is worth less. Items that serve just
    // payout, operation or shop keep their full value.
    if (snapshot_.OwnedItemCounts[itemId] > 0 &&
        (serves(Role::Entry) || serves(Role::Asset) || serves(Role::Recovery)))
        value *= 0.82f;
    return Clamp(value, 0.0f, 5.2f);
}

std::string_view OperationEconomy::BuildOperationEconomyRoleHeadline(Role role) const {
    switch (role) {
        case Role::Entry: return "当前运营链更缺入口";
        case Role::Asset: return AssetHeadline(profile_);
        case Role::Payout: return PayoutHeadline(profile_);
        case Role::Recovery: return RecoveryHeadline(profile_);
        case Role::Operation: return "当前运营链更缺操作放大器";
        case Role::Shop: break;
    }
    return "当前运营链更缺商店运营件";
}

std::string_view OperationEconomy::BuildOperationEconomyBoardSummary() const {
    // max_element returns the first of equal needs, which is how the order of the enum settles a
    // tie.
    const auto best = static_cast<Role>(std::ranges::max_element(needs_) - needs_.begin());
    // Low need has two meanings, told apart by evidence: with none the board is not in this chain
    // at all, with some the chain is closed. This must be asked first, or an empty board would be
    // called closed.
    if (Need(best) < 0.25f && std::reduce(evidence_.begin(), evidence_.end()) < 1)
        return "当前盘面对运营链投入较弱";
    return Need(best) < 0.18f ? "当前运营链相对闭环" : BuildOperationEconomyRoleHeadline(best);
}

// The asset sources and the recovery structure come from profile weights, not from evidence, so
// they can appear even where the label before them is empty.
std::string OperationEconomy::BuildOperationEconomyBoardEvidenceSummary() const {
    return Titled(
        "当前铺垫：",
        {BuildOperationEconomyEvidenceLabel(Role::Entry, "入口"),
         BuildOperationEconomyEvidenceLabel(Role::Asset, "资产"), BuildOperationEconomyAssetSourceSummary(),
         BuildOperationEconomyEvidenceLabel(Role::Recovery, "回收"),
         BuildOperationEconomyRecoveryStructureSummary(),
         BuildOperationEconomyEvidenceLabel(Role::Payout, "兑现"),
         BuildOperationEconomyEvidenceLabel(Role::Operation, "操作"),
         BuildOperationEconomyEvidenceLabel(Role::Shop, "商店运营")},
        "，");
}

std::string OperationEconomy::BuildOperationEconomyEvidenceLabel(Role role, std::string_view label) const {
    if (Evidence(role) < 1) return {};
    const std::string source = BuildOperationEconomyEvidenceSourceSummary(snapshot_, SignalOf(role));
    const std::string example =
        GetEntityDisplayName(FindOwnedOperationEconomyExampleId(snapshot_, SignalOf(role)));
    // Two field units and the example's name read as 资产x2(场上2，name).
    return Format("{0}x{1}({2})", label, Evidence(role), JoinParts({source, example}, "，"));
}

std::string OperationEconomy::BuildOperationEconomyAssetSourceSummary() const {
    const Profile& p = profile_;
    std::vector<std::string> parts;
    if (p.SafeGeneratedAssetWeight > kNoScore) parts.emplace_back("保险箱滚资产");
    if (p.RecoveredStoredAssetWeight > kNoScore) parts.emplace_back("回仓保本资产");
    if (p.MortgageGeneratedAssetWeight > kNoScore) parts.emplace_back(MortgageSource(p));
    // The limit here is 0.45, while the payout headline speaks of overflow from 0.55 on, so
    // between the two just this line calls the vault tight.
    if (p.OffshoreVaultAssetCapacity > 0)
        parts.emplace_back(p.OffshoreVaultOverflowValueWeight > 0.45f ? "离岸承接位偏紧" : "离岸承接已接通");
    // Four sources can stand before this one, so it is dropped just when all of them are present.
    // Equal weights count as field.
    if (p.NativeFixedAssetWeight > kNoScore && parts.size() <= 3)
        parts.emplace_back(p.FieldNativeFixedAssetWeight < p.StoredNativeFixedAssetWeight ? "仓库原生资本池"
                                                                                          : "场上原生资本池");
    return Titled("资产来源：", parts, "/");
}

std::string OperationEconomy::BuildOperationEconomyRecoveryStructureSummary() const {
    return Titled("回收结构：",
                  {profile_.BigPolicyRecoveryWeight > kNoScore ? "保资产回仓" : "",
                   profile_.WarpPortalRecoveryWeight > kNoScore ? "战损回收" : "",
                   profile_.DirectDestructionPayoutWeight > kNoScore ? "摧毁即兑现" : ""},
                  "/");
}

}  // namespace game
