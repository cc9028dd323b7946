#pragma once

#include "combat/unit_state/values/attribute_source.h"
#include "engine/base/event.h"
#include "engine/base/ordered_map.h"

#include <functional>
#include <memory>
#include <span>
#include <vector>

namespace engine {
class SceneObject;
}

namespace game {

class AttributeContributionService;
struct DamageInfo;
class FieldItem;
class ObstacleRuntimeBinding;
class TowerBase;
class UnitState;

using ObstacleBindingPtr = std::shared_ptr<ObstacleRuntimeBinding>;

// What bushes, remains, seeker crystals and universal clay do to the towers and genes beside them.
class BiomeObstacleAdjacency {
public:
    explicit BiomeObstacleAdjacency(AttributeContributionService& contributions)
        : attributes(contributions) {}

    void Refresh(std::span<const ObstacleBindingPtr> bindings);
    void Clear() { Refresh({}); }

    bool HasUniversalTags(const SceneObject* unit) const;
    bool HasSeekerTracking(const SceneObject* unit) const;
    bool ReduceIncomingDamage(const SceneObject* unit, DamageInfo& hit) const;
    // True when the reduction absorbs the whole hit.
    static bool ApplyDamageReduction(DamageInfo& hit, std::int32_t reduction);

private:
    struct Target {
        Ref<FieldItem> Host;
        // A unit that was stored and placed again has another state, and is judged afresh.
        std::weak_ptr<UnitState> State;
        std::int32_t Reduction = 0;
        bool Universal = false, Tracking = false;
        // The bonus is flat, the penalty in percent.
        float AttackBonus = 0, AttackPenalty = 0;
    };

    const Target* TryGetTarget(const SceneObject* unit) const;
    void Apply(const Target& target);

    AttributeContributionService& attributes;
    // By the instance id of the unit's object.
    OrderedMap<std::int32_t, Target> targets;
};

// Works out from scratch what all obstacles do to their neighbours, whenever the field has changed.
class ObstacleAdjacencyService : public Receiver {
public:
    // `requestRefresh` is called when the attack of a tower beside a magic stone has changed.
    ObstacleAdjacencyService(AttributeContributionService& contributions,
                             std::function<void()> requestRefresh);

    // A call from inside a refresh is ignored: the refresh's own changes ask for one. In the middle of a
    // combat operation, aetheriums and magic stones are left for the owner's next tick.
    void Refresh(std::vector<ObstacleBindingPtr> bindings);
    bool IsRefreshOwed() const { return isRefreshOwed_; }
    void Clear();

    const BiomeObstacleAdjacency& Biome() const { return biome; }
    bool TryGetWineDamageRange(TowerBase* tower, const OrderedMap<std::int32_t, ObstacleBindingPtr>& bindings,
                               std::int32_t& minimum, std::int32_t& maximum);

private:
    using Towers = std::vector<Ref<TowerBase>>;
    struct TowerContribution {
        // Both are in percent.
        float Range = 0, SpeedPenalty = 0;
        std::vector<AttributeDependencyInput> Inputs, magicStoneInputs;
    };

    void ClearContributions();
    TowerContribution& ContributionOf(TowerBase& tower);
    void AddAetherium(const ObstacleRuntimeBinding& binding);
    Towers AddMagicStone(const ObstacleRuntimeBinding& binding);
    void ShareAttack(Towers network);

    AttributeContributionService& attributeContributions;
    BiomeObstacleAdjacency biome;
    std::function<void()> refreshRequested;
    OrderedMap<Ref<TowerBase>, TowerContribution> contributions;
    SubscriptionBag attackChanges_;
    // Every shot asks for its tower's wine buckets, so they are kept until the next refresh.
    OrderedMap<Ref<TowerBase>, std::vector<ObstacleBindingPtr>> wineNeighbors;
    bool refreshing = false, isRefreshOwed_ = false;
};

}  // namespace game
