#pragma once

#include "core/prelude.h"
#include "core/vocabulary/item_tag.h"
#include "core/vocabulary/mechanism_explanation_type.h"
#include "engine/registry/type_info.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <string>
#include <vector>

namespace game {

class SkillDataSO;
class WeaponDataSO;

enum class RecommendationPlaystyleSignal : std::int32_t {
    None,
    Attraction,
    Pierce,
    Tracking,
    DistanceScaling,
    ShopGrowth,
    TreasureAccess,
    StorageValue,
    StorageRecovery,
    CoinScaling,
    Phantom,
    Critical,
    ArmorScaling,
    Bounce,
    Split,
    Propagation,
    AdjacencyScaling,
};

// What something works with and which ways of playing it serves, each once, in the order found.
struct RecommendationSignals {
    std::vector<MechanismExplanationType> Mechanisms;
    std::vector<RecommendationPlaystyleSignal> Playstyles;

    bool Has(RecommendationPlaystyleSignal playstyle) const {
        return std::ranges::count(Playstyles, playstyle) > 0;
    }
    void Add(MechanismExplanationType mechanism);
    void Add(RecommendationPlaystyleSignal playstyle);
    void InferMechanismSignalsFromText(std::string_view text);
    void AddPlaystyleSignalsFromText(std::string_view text);

    // Of a tower or gene; worked out once for each id. Nothing for any other.
    static const RecommendationSignals& CollectEntitySignals(const std::string& id);
    // The cheaper half of the next, for the hundreds of skills that are not owned.
    static std::vector<MechanismExplanationType> CollectSkillMechanismSignals(const SkillDataSO& skill);
    static RecommendationSignals CollectSkillSignals(const SkillDataSO& skill);
    static RecommendationSignals CollectWeaponSignals(const WeaponDataSO& weapon);
};

// A score of this size or less is none.
inline constexpr float kNoScore = 0.01f;

template <class List, class Value>
bool IsAmong(const Value& value, const List& list) {
    return std::ranges::find(list, value) != std::ranges::end(list);
}

template <class Value>
bool IsAmong(const Value& value, std::initializer_list<std::type_identity_t<Value>> list) {
    return std::ranges::find(list, value) != list.end();
}

constexpr bool IsStrategicTag(EItemTag tag) {
    return tag > EItemTag::Normal;
}

// Chests hand out the weapon skill; the run's own twin is the developers'.
inline bool IsWarpPortalId(std::string_view skillId) {
    return skillId == "WS_WarpPortal" || skillId == "S_WarpPortal";
}

inline bool IsSkillTokenId(std::string_view skillId) {
    return skillId.ends_with("Token");
}

// Sums by tag, mechanism or playstyle. The first member of each enumeration means nothing, and gets no sum.
template <class Key>
class ScoreMap {
public:
    float operator[](Key key) const {
        const auto found = scores_.find(key);
        return found == scores_.end() ? 0 : found->second;
    }
    void Add(Key key, float score) {
        if (key != Key{} && std::abs(score) > 0.0001f) scores_[key] += score;
    }
    void Add(const std::vector<Key>& keys, float score) {
        for (const Key key : keys) Add(key, score);
    }
    auto begin() const { return scores_.begin(); }
    auto end() const { return scores_.end(); }

    // Those that count, the highest first; equal ones in the order of their enumeration.
    std::vector<std::pair<Key, float>> Sorted() const {
        std::vector<std::pair<Key, float>> sorted(begin(), end());
        std::erase_if(sorted, [](const auto& entry) { return entry.second <= kNoScore; });
        std::ranges::stable_sort(sorted, std::greater(), &std::pair<Key, float>::second);
        return sorted;
    }

private:
    std::map<Key, float> scores_;
};

// As ScoreMap::Sorted, but equal ones by name. Sums over affinities are added in this order.
template <class Key>
std::vector<std::pair<Key, float>> GetSortedAffinityPairs(const ScoreMap<Key>& affinities) {
    auto sorted = affinities.Sorted();
    std::ranges::sort(sorted, [](const auto& a, const auto& b) {
        return a.second != b.second ? a.second > b.second : EnumName(a.first) < EnumName(b.first);
    });
    return sorted;
}

}  // namespace game
