#include "recommendation/board_profile.h"

namespace game {
namespace {

using Profile = GeneRecommendationBoardProfile;
using Snapshot = GeneRecommendationSnapshot;
using Tag = EItemTag;
using Mechanism = MechanismExplanationType;
using Playstyle = RecommendationPlaystyleSignal;

constexpr float kLowHpRatio = 0.65f;
constexpr float kWeaponWeight = 0.7f, kLongWeaponRange = 8;
constexpr float kExpectedDpsPerTower = 3.2f;

// The demand that something on the board raises: so much for each of its weight, and a fixed amount.
template <class From, class To>
struct FollowUp {
    From present;
    float leastWeight;
    To wanted;
    float perWeight, fixed;
};

constexpr FollowUp<Tag, Tag> kTagFollowUps[] = {
    {Tag::Mana, 0, Tag::Mana, 0.6f, 2},         {Tag::Mana, 0, Tag::Energy, 0.4f, 2.5f},
    {Tag::Energy, 0, Tag::Energy, 0.6f, 2},     {Tag::Energy, 0, Tag::Mana, 0.35f, 1.5f},
    {Tag::Poison, 0, Tag::Poison, 0.65f, 2.5f}, {Tag::Poison, 0, Tag::Nature, 0.2f, 1.25f},
    {Tag::Freeze, 0, Tag::Freeze, 0.65f, 2.5f}, {Tag::Laser, 0, Tag::Laser, 0.65f, 2.5f},
    {Tag::Laser, 0, Tag::Energy, 0.25f, 1.2f},  {Tag::Connect, 0, Tag::Connect, 0.55f, 2},
    {Tag::Connect, 0, Tag::Guard, 0.2f, 1.5f},  {Tag::Guard, 0, Tag::Guard, 0.55f, 2},
    {Tag::Guard, 0, Tag::Defend, 0.25f, 1.5f},  {Tag::Bullet, 0, Tag::Bullet, 0.45f, 1.5f},
    {Tag::Bullet, 0, Tag::Explosive, 0.2f, 1},  {Tag::Wealth, 0, Tag::Wealth, 0.5f, 2},
    {Tag::Heavy, 0, Tag::Heavy, 0.45f, 2},      {Tag::Heavy, 0, Tag::Defend, 0.2f, 1},
};

constexpr FollowUp<Mechanism, Mechanism> kMechanismFollowUps[] = {
    {Mechanism::Slow, 0.75f, Mechanism::Freeze, 0.62f, 0.7f},
    {Mechanism::Freeze, 0.8f, Mechanism::Execute, 0.68f, 0.78f},
    {Mechanism::Seed, 0.75f, Mechanism::Fruit, 0.58f, 0.62f},
    {Mechanism::Mana, 0.8f, Mechanism::Sheep, 0.54f, 0.58f},
    {Mechanism::Sheep, 0.8f, Mechanism::Mana, 0.54f, 0.58f},
    {Mechanism::Weight, 0.8f, Mechanism::Charging, 0.56f, 0.62f},
    {Mechanism::Charging, 0.8f, Mechanism::Weight, 0.48f, 0.55f},
    {Mechanism::Wound, 0.75f, Mechanism::Lifesteal, 0.58f, 0.6f},
    {Mechanism::Lifesteal, 0.75f, Mechanism::Wound, 0.58f, 0.6f},
};

constexpr FollowUp<Tag, Mechanism> kTagMechanismFollowUps[] = {
    {Tag::Explosive, 0.9f, Mechanism::Lava, 0.52f, 0.65f},
    {Tag::Explosive, 0.9f, Mechanism::Explosion, 0.36f, 0.45f},
    {Tag::Poison, 0.9f, Mechanism::Poisoned, 0.56f, 0.68f},
};

template <class From, class To, std::size_t count>
void AddFollowUps(const FollowUp<From, To> (&rules)[count], const ScoreMap<From>& weights,
                  ScoreMap<To>& demand) {
    for (const auto& rule : rules)
        if (const float weight = weights[rule.present]; weight > 0 && weight >= rule.leastWeight)
            demand.Add(rule.wanted, rule.perWeight * weight + rule.fixed);
}

void AccumulateRarityProfile(Profile& p, EItemRarity rarity, float weight) {
    if (weight <= kNoScore) return;
    const float value = Profile::ConvertRarityToNumericValue(rarity);
    p.RaritySampleWeight += weight;
    p.RarityValueSum += value * weight;
    p.RarityValueSquareSum += value * value * weight;
}

void FinalizeRarityProfile(Profile& p) {
    if (p.RaritySampleWeight <= kNoScore) return;
    const float mean = p.AverageRarityValue = p.RarityValueSum / p.RaritySampleWeight;
    p.RarityStdDeviation =
        std::sqrt(std::max(p.RarityValueSquareSum / p.RaritySampleWeight - mean * mean, 0.0f));
}

float GetOwnedSkillProfileWeight(const GeneRecommendationSkillSnapshot& skill) {
    return 0.38f + 0.12f * static_cast<float>(std::clamp(skill.Stack - 1, 0, 4));
}

float SumTopDemandTags(const ScoreMap<Tag>& demand, std::size_t count) {
    const auto wanted = demand.Sorted();
    float sum = 0;
    for (std::size_t i = 0; i < std::min(count, wanted.size()); ++i) sum += wanted[i].second;
    return sum;
}

float GetTagDemandScale(Tag tag) {
    return tag == Tag::Normal ? 0.18f : 1;
}

float EvaluateCoinScalingStateScore(std::int32_t coins) {
    constexpr std::pair<std::int32_t, float> kFromCoins[] = {{60, 1.45f}, {40, 1.1f}, {25, 0.82f},
                                                             {12, 0.48f}, {6, 0.22f}, {1, 0.06f}};
    for (const auto& [least, score] : kFromCoins)
        if (coins >= least) return score;
    return 0;
}

void AddSignals(Profile& p, const RecommendationSignals& signals, float weight) {
    p.MechanismWeights.Add(signals.Mechanisms, weight);
    p.PlaystyleWeights.Add(signals.Playstyles, weight);
}

void FillProfileFromUnits(Profile& p, const Snapshot& snapshot) {
    p.FieldTowerCount = static_cast<std::int32_t>(snapshot.FieldTowers.size());
    p.FieldGeneCount = static_cast<std::int32_t>(snapshot.FieldGenes.size());
    p.StoredTowerCount = static_cast<std::int32_t>(snapshot.StoredTowers.size());
    p.StoredGeneCount = static_cast<std::int32_t>(snapshot.StoredGenes.size());
    float totalHpRatio = 0;
    for (const auto* units :
         {&snapshot.FieldTowers, &snapshot.FieldGenes, &snapshot.StoredTowers, &snapshot.StoredGenes}) {
        for (const auto& unit : *units) {
            if (unit.IsWall) p.WallWeight += unit.Weight;
            if (unit.IsTower)
                p.TotalTowerDpsEstimate +=
                    unit.Weight * Profile::EstimateTowerDps(unit.Atk, unit.AttackSpeed, unit.BulletNum);
            p.TotalUnitWeight += unit.Weight;
            totalHpRatio += unit.Weight * unit.HpRatio;
            if (unit.HpRatio < kLowHpRatio) p.LowHpUnitWeight += unit.Weight;
            AccumulateRarityProfile(p, unit.Rarity, unit.Weight);
            p.TagWeights.Add(unit.Tags, unit.Weight);
            AddSignals(p, unit.Signals(), unit.Weight);
        }
    }
    if (p.TotalUnitWeight > 0.001f) p.AverageHpRatio = totalHpRatio / p.TotalUnitWeight;
}

void FillProfileFromCurrentWeapon(Profile& p, const Snapshot& snapshot) {
    AddSignals(p, snapshot.CurrentWeaponSignals, kWeaponWeight);
    if (snapshot.CurrentWeaponRange >= kLongWeaponRange)
        p.PlaystyleWeights.Add(Playstyle::DistanceScaling, 0.14f);
}

void FillProfileFromCurrentCoinState(Profile& p, const Snapshot& snapshot) {
    p.CoinScalingStateScore = EvaluateCoinScalingStateScore(snapshot.CurrentEffectiveCoin);
    if (snapshot.CurrentEffectiveCoin > 0) {
        p.PlaystyleWeights.Add(Playstyle::CoinScaling, p.CoinScalingStateScore * 0.2f + 0.12f);
        if (snapshot.CurrentVirtualCoin > 9) p.PlaystyleWeights.Add(Playstyle::StorageValue, 0.1f);
    }
}

void FillProfileFromOwnedSkills(Profile& p, const Snapshot& snapshot) {
    for (const auto& skill : snapshot.OwnedSkills) {
        if (IsSkillTokenId(skill.ID)) continue;
        const float weight = GetOwnedSkillProfileWeight(skill);
        AccumulateRarityProfile(p, skill.Rarity, weight);
        p.TagWeights.Add(skill.RequiredTags, weight);
        AddSignals(p, skill.Signals, weight);
    }
}

float OffenseGap(const Profile& p) {
    return std::max(static_cast<float>(p.FieldTowerCount) * kExpectedDpsPerTower - p.TotalTowerDpsEstimate,
                    0.0f);
}

void BuildExistingArchetypeDemand(Profile& p) {
    for (const auto& [tag, weight] : p.TagWeights)
        p.TagDemand.Add(tag, GetTagDemandScale(tag) * (std::sqrt(weight) * 4));
    AddFollowUps(kTagFollowUps, p.TagWeights, p.TagDemand);
}

void BuildMissingRoleDemand(Profile& p) {
    const float defenders = p.TagWeights[Tag::Defend] + p.WallWeight + p.TagWeights[Tag::Guard];
    const float defenseGap =
        std::max(std::max(static_cast<float>(p.FieldTowerCount) * 0.35f, 1.0f) - defenders, 0.0f);
    const float defense = p.LowHpUnitWeight * 0.6f * 2.5f + defenseGap * 6;
    p.TagDemand.Add(Tag::Defend, defense);
    p.TagDemand.Add(Tag::Guard, 0.7f * defense);
}

void BuildOffenseDemand(Profile& p) {
    constexpr std::pair<Tag, float> kOffenseShares[] = {
        {Tag::Bullet, 1},     {Tag::Explosive, 0.75f}, {Tag::Laser, 0.75f}, {Tag::Poison, 0.65f},
        {Tag::Freeze, 0.55f}, {Tag::Mana, 0.5f},       {Tag::Energy, 0.5f}};
    for (const auto& [tag, share] : kOffenseShares)
        p.TagDemand.Add(tag, share * std::min(0.7f * OffenseGap(p), 12.0f));
}

// Only what is there raises demand, so the follow-ups don't chain.
void BuildMechanismDemand(Profile& p) {
    using enum MechanismExplanationType;
    const auto& weights = p.MechanismWeights;
    auto& demand = p.MechanismDemand;
    for (const auto& [mechanism, weight] : weights) {
        float factor = IsAmong(mechanism, {Explosion, Slow, Freeze, Shadow, Mark}) ? 0.96f : 1;
        if (IsAmong(mechanism, {Execute, Lava, Poisoned, Spike, Shield, Wound, Trap, Lifesteal, Connector,
                                Weight, Seed, Sheep}))
            factor = 1.08f;
        demand.Add(mechanism, std::sqrt(weight) * 1.55f * factor);
    }
    AddFollowUps(kMechanismFollowUps, weights, demand);
    AddFollowUps(kTagMechanismFollowUps, p.TagWeights, demand);

    const float defense = p.GetDefenseNeedScore();
    if (weights[Guard] >= 0.75f || defense >= 4) {
        const float shelter = 0.4f * weights[Guard] + 0.45f + 0.12f * defense;
        demand.Add(Shield, shelter);
        demand.Add(Spike, 0.92f * shelter);
        demand.Add(Shadow, 0.72f * shelter);
    }
    if (weights[Fragile] >= 0.8f || defense >= 3)
        demand.Add(Trap, 0.08f * defense + (0.52f * weights[Fragile] + 0.52f));
    const float adjacency = p.PlaystyleWeights[Playstyle::AdjacencyScaling],
                connect = p.TagWeights[Tag::Connect];
    if (adjacency >= 0.8f || connect >= 0.9f)
        demand.Add(Connector, 0.62f * adjacency + 0.55f + 0.34f * connect);
    if (OffenseGap(p) >= 1.25f) {
        const float offense = std::min(0.26f * OffenseGap(p), 3.2f);
        demand.Add(Execute, 0.9f * offense);
        demand.Add(Explosion, 0.8f * offense);
        demand.Add(Poisoned, 0.68f * offense);
    }
}

void BuildArchetypeModeProfile(Profile& p) {
    auto tags = p.TagWeights.Sorted();
    std::erase_if(tags, [](const auto& entry) { return !IsStrategicTag(entry.first); });
    if (tags.empty()) return;
    std::tie(p.PrimaryArchetypeTag, p.PrimaryArchetypeWeight) = tags[0];
    if (tags.size() < 2) return;
    std::tie(p.SecondaryArchetypeTag, p.SecondaryArchetypeWeight) = tags[1];
    p.IsComboArchetype = p.SecondaryArchetypeWeight / p.PrimaryArchetypeWeight >= 0.72f ||
                         p.PrimaryArchetypeWeight - p.SecondaryArchetypeWeight <= 1.8f;
}

}  // namespace

Profile BuildBoardProfile(const Snapshot& snapshot) {
    Profile p{AssetProfile::Build(snapshot)};
    FillProfileFromUnits(p, snapshot);
    FillProfileFromCurrentWeapon(p, snapshot);
    FillProfileFromCurrentCoinState(p, snapshot);
    FillProfileFromOwnedSkills(p, snapshot);
    BuildExistingArchetypeDemand(p);
    BuildMissingRoleDemand(p);
    BuildOffenseDemand(p);
    BuildMechanismDemand(p);
    BuildArchetypeModeProfile(p);
    FinalizeRarityProfile(p);
    return p;
}

float Profile::ConvertRarityToNumericValue(EItemRarity rarity) {
    return rarity > EItemRarity::Rank1 && rarity <= EItemRarity::Unique ? static_cast<float>(rarity) + 1 : 1;
}

float Profile::EstimateTowerDps(float attack, float attackSpeed, float bulletNum) {
    return std::max(attack, 0.0f) * std::max(attackSpeed, 0.0f) * std::max(bulletNum, 1.0f);
}

float Profile::GetTagCommitmentScore(Tag tag) const {
    if (!IsStrategicTag(tag) || TagWeights[tag] < 2.5f) return 0;
    const float score = std::min(0.9f * (TagWeights[tag] - 2), 12.0f);
    if (tag == Tag::Bullet) return score * 1.15f;
    return IsAmong(tag, {Tag::Freeze, Tag::Defend, Tag::Guard}) ? score * 0.95f : score;
}

float Profile::GetMechanismCommitmentScore(Mechanism mechanism) const {
    using enum MechanismExplanationType;
    if (MechanismWeights[mechanism] < 1.15f) return 0;
    const float score = std::min((MechanismWeights[mechanism] - 0.85f) * 1.7f, 7.5f);
    if (IsAmong(mechanism, {Execute, Spike, Shield, Wound, Charging, Trap, Lifesteal, Connector, Weight, Seed,
                            Mana, Sheep, Guard}))
        return score * 1.1f;
    return IsAmong(mechanism, {Lava, Explosion, Poisoned, Slow, Freeze, Shadow, Mark}) ? score * 1.02f
                                                                                       : score;
}

float Profile::GetMechanismDemandScore(Mechanism mechanism) const {
    using enum MechanismExplanationType;
    if (MechanismDemand[mechanism] < 1) return 0;
    const float score = std::min((MechanismDemand[mechanism] - 0.72f) * 1.45f, 6.2f);
    if (IsAmong(mechanism, {Execute, Lava, Poisoned, Freeze, Spike, Shield, Wound, Charging, Trap, Lifesteal,
                            Weight, Sheep}))
        return score * 1.08f;
    return IsAmong(mechanism, {Explosion, Shadow, Mark}) ? score * 0.95f : score;
}

float Profile::EstimateStaticTagDemandScore(const std::vector<Tag>& tags) const {
    if (IsAmong(Tag::AllPowerful, tags)) return 0.75f * SumTopDemandTags(TagDemand, 3);
    float sum = 0;
    for (const Tag tag : tags) sum += TagDemand[tag] * GetTagDemandScale(tag);
    return tags.size() >= 3 ? sum * 0.9f : sum;
}

float Profile::EstimatePlaystyleDemandScore(const std::string& itemId) const {
    float sum = 0;
    for (const Playstyle playstyle : RecommendationSignals::CollectEntitySignals(itemId).Playstyles) {
        if (PlaystyleWeights[playstyle] <= kNoScore) continue;
        sum += std::min(0.9f * PlaystyleWeights[playstyle], 4.5f) *
               (playstyle == Playstyle::CoinScaling ? 0.7f + 0.4f * CoinScalingStateScore : 1);
    }
    return sum;
}

}  // namespace game
