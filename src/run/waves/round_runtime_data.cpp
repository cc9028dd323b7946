/*
 * Turns an editable snapshot of a round into a shared read-only round and back, and registers the
 * types involved under their saved names. New rounds are built straight from a snapshot, while
 * saved ones go through FromSnapshot, which also repairs some factors. Both ways run the same
 * constructor, so point keys and tag flags get the same treatment. CreateSnapshot hands out a
 * copy, and an edited copy has to become a new round before the edits count.
 */
#include "run/waves/round_runtime_data.h"

#include "engine/base/format.h"
#include "engine/base/text.h"
#include "engine/registry/register.h"
#include "save/format/save_fields.h"

namespace game {

REGISTER_TYPE(RandomTagData)
    .Field("TagID", &RandomTagData::TagID)
    .Field("weight", &RandomTagData::weight)
    .Field("Probability", &RandomTagData::Probability)
    .Field("ForceApplyByDebug", &RandomTagData::ForceApplyByDebug);

REGISTER_TYPE(EnemySpawnDataPerPoint)
    .Field("ID", &EnemySpawnDataPerPoint::ID)
    .Field("Count", &EnemySpawnDataPerPoint::Count)
    .Field("Wait", &EnemySpawnDataPerPoint::Wait)
    .Field("Interval", &EnemySpawnDataPerPoint::Interval)
    .Field("RandomTagDatas", &EnemySpawnDataPerPoint::RandomTagDatas)
    .Field("RuntimePointKey", &EnemySpawnDataPerPoint::RuntimePointKey)
    .Field("RuntimeSpawnFamilyKey", &EnemySpawnDataPerPoint::RuntimeSpawnFamilyKey)
    .Field("EnableDistributionControl", &EnemySpawnDataPerPoint::EnableDistributionControl)
    .Field("DistributionList", &EnemySpawnDataPerPoint::DistributionList);

REGISTER_TYPE(EnemySpawnDataPerWave)
    .Field("Points", &EnemySpawnDataPerWave::Points)
    .Field("Night", &EnemySpawnDataPerWave::Night)
    .Field("Coins", &EnemySpawnDataPerWave::Coins)
    .Field("LootRarityDistribution", &EnemySpawnDataPerWave::LootRarityDistribution)
    .Field("ShopRarityDistribution", &EnemySpawnDataPerWave::ShopRarityDistribution)
    .Field("EnableDistributionControl", &EnemySpawnDataPerWave::EnableDistributionControl)
    .Field("DistributionList", &EnemySpawnDataPerWave::DistributionList)
    .Field("PickTagNum", &EnemySpawnDataPerWave::PickTagNum)
    .Field("TagPool", &EnemySpawnDataPerWave::TagPool);

REGISTER_TYPE(EnemySpawnDataPerLevel)
    .Field("DifficultyWaveFactor", &EnemySpawnDataPerLevel::DifficultyWaveFactor)
    .Field("DifficultyCurve", &EnemySpawnDataPerLevel::DifficultyCurve)
    .Field("Waves", &EnemySpawnDataPerLevel::Waves);

// The remembered enemy counts are not registered, so they are not saved with the fields. A
// snapshot filled from these fields counts anew from Points when it is first asked.
REGISTER_TYPE(RoundRuntimeDataSnapshot)
    .Field("RoundIndex", &RoundRuntimeDataSnapshot::RoundIndex)
    .Field("Points", &RoundRuntimeDataSnapshot::Points)
    .Field("Night", &RoundRuntimeDataSnapshot::Night)
    .Field("Coins", &RoundRuntimeDataSnapshot::Coins)
    .Field("LootRarityDistribution", &RoundRuntimeDataSnapshot::LootRarityDistribution)
    .Field("ShopRarityDistribution", &RoundRuntimeDataSnapshot::ShopRarityDistribution)
    .Field("DistributionList", &RoundRuntimeDataSnapshot::DistributionList)
    .Field("PickTagNum", &RoundRuntimeDataSnapshot::PickTagNum)
    .Field("TagPool", &RoundRuntimeDataSnapshot::TagPool)
    .Field("HealthFactor", &RoundRuntimeDataSnapshot::HealthFactor)
    .Field("EnemyAttackFactor", &RoundRuntimeDataSnapshot::EnemyAttackFactor)
    .Field("EnemySpeedFactor", &RoundRuntimeDataSnapshot::EnemySpeedFactor)
    .Field("EnemyMassFactor", &RoundRuntimeDataSnapshot::EnemyMassFactor)
    .Field("IsBossWave", &RoundRuntimeDataSnapshot::IsBossWave)
    .Field("HasFiniteEnd", &RoundRuntimeDataSnapshot::HasFiniteEnd)
    .Field("RoundDisplayText", &RoundRuntimeDataSnapshot::RoundDisplayText);

// Both entries hold snapshots, not RoundRuntimeData, so a loaded value must pass through
// FromSnapshot to become a round again.
REGISTER_SAVE_FIELDS(
    {SaveField::Of<std::vector<RoundRuntimeDataSnapshot>>("RoundRuntimeCache", {.run = 34}, RunOnlyKeys),
     SaveField::Of<RoundRuntimeDataSnapshot>("CurrentRoundRuntimeData", {.run = 35}, RunOnlyKeys)});

std::int32_t RoundRuntimeDataSnapshot::GetEnemyCountBeforeReplacements(std::string_view enemyId) {
    // An empty map also counts as remembered, so a round without enemies is not counted again.
    // Points edited after the first call no longer change the answer.
    if (!enemyCountsBeforeReplacements_) {
        auto& counts = enemyCountsBeforeReplacements_.emplace();
        // Points of the same kind add up: counts of 3 and 4 under one ID give 7. A sum that is too
        // large stays at the limit instead of wrapping, and negative counts are skipped so that
        // they can't lower it.
        for (const EnemySpawnDataPerPoint& point : Points)
            if (point.Count > 0 && !IsBlank(point.ID))
                counts[point.ID] = AddSaturating(counts[point.ID], point.Count);
    }
    // The map's std::less<> lets the view be looked up without building a string. A kind that no
    // point planned gives 0.
    const auto found = enemyCountsBeforeReplacements_->find(enemyId);
    return found == enemyCountsBeforeReplacements_->end() ? 0 : found->second;
}

// Field by field, so that the counts which the snapshot remembered stay behind.
RoundRuntimeData::RoundRuntimeData(const RoundRuntimeDataSnapshot& values) {
    values_.RoundIndex = values.RoundIndex;
    for (const EnemySpawnDataPerPoint& original : values.Points) {
        EnemySpawnDataPerPoint point = ClonePoint(original);
        // The point isn't in the list yet, so the list's size is its index: the third point of
        // round 4 gets "round:4:point:2". A key that is already there is kept, so a round rebuilt
        // from its own snapshot has the same keys.
        if (point.RuntimePointKey.empty())
            point.RuntimePointKey = Format("round:{0}:point:{1}", values.RoundIndex, values_.Points.size());
        // This must follow the step above, since the point key, given or just made, is the
        // fallback for the family.
        if (point.RuntimeSpawnFamilyKey.empty()) point.RuntimeSpawnFamilyKey = point.RuntimePointKey;
        values_.Points.push_back(std::move(point));
    }
    values_.Night = values.Night;
    values_.Coins = values.Coins;
    values_.LootRarityDistribution = values.LootRarityDistribution;
    values_.ShopRarityDistribution = values.ShopRarityDistribution;
    values_.DistributionList = values.DistributionList;
    values_.PickTagNum = values.PickTagNum;
    values_.TagPool = CloneTagPool(values.TagPool);
    values_.HealthFactor = values.HealthFactor;
    values_.EnemyAttackFactor = values.EnemyAttackFactor;
    values_.EnemySpeedFactor = values.EnemySpeedFactor;
    values_.EnemyMassFactor = values.EnemyMassFactor;
    values_.IsBossWave = values.IsBossWave;
    values_.HasFiniteEnd = values.HasFiniteEnd;
    values_.RoundDisplayText = values.RoundDisplayText;
}

RoundRuntimeDataPtr RoundRuntimeData::FromSnapshot(const RoundRuntimeDataSnapshot& snapshot) {
    auto round = std::make_shared<RoundRuntimeData>(snapshot);
    RoundRuntimeDataSnapshot& values = round->values_;
    // The negated comparison also catches NaN, which "<= 0" would let through. HealthFactor is not
    // in this list, so a stored 0 stays 0. The round can still be edited here because nobody else
    // holds the pointer yet.
    for (float* factor : {&values.EnemyAttackFactor, &values.EnemySpeedFactor, &values.EnemyMassFactor})
        if (!(*factor > 0)) *factor = 1;
    return round;
}

// A missing snapshot gives a null round, not a default one.
RoundRuntimeDataPtr RoundRuntimeData::FromSnapshot(const RoundRuntimeDataSnapshot* snapshot) {
    return snapshot ? FromSnapshot(*snapshot) : nullptr;
}

std::vector<RandomTagData> RoundRuntimeData::CloneTagPool(std::span<const RandomTagData> tags) {
    std::vector<RandomTagData> copies(tags.begin(), tags.end());
    for (RandomTagData& tag : copies) tag.ForceApplyByDebug = false;
    return copies;
}

std::vector<DistributionData> RoundRuntimeData::CloneDistributionList(
    std::span<const DistributionData> directions) {
    return {directions.begin(), directions.end()};
}

// The plain copy would carry forced tags along, so the point's own tag list is replaced by an
// unforced clone.
EnemySpawnDataPerPoint RoundRuntimeData::ClonePoint(const EnemySpawnDataPerPoint& point) {
    EnemySpawnDataPerPoint copy = point;
    copy.RandomTagDatas = CloneTagPool(point.RandomTagDatas);
    return copy;
}

}  // namespace game
