#pragma once

#include "combat/statuses/status_session.h"

#include <map>

namespace game {

class GeneBase;
class GridTile;
class GridUnit;
class LinkManager;

// The genes that act by where they stand. Towers joined by reinforced beams all attack like the strongest of
// them; an electronic scale adds the weight of the unit in front of it to the unit behind it.
class TopologyGeneService : public Receiver {
public:
    static constexpr std::string_view BeamAttackSource = "Gene.ReinforcedBeam";
    static constexpr std::string_view ScaleWeightSource = "Gene.ElectronicScale";

    explicit TopologyGeneService(const StatusSession& session) : session_(session) {}

    static bool Supports(std::string_view contentId);
    bool Register(GeneBase* gene, std::string_view contentId);
    void Remove(std::int32_t objectId);
    std::int32_t Count() const { return static_cast<std::int32_t>(genes_.size()); }
    void Tick();
    void Dispose();

private:
    // Towers that a chain of beams joins.
    struct BeamComponent {
        std::vector<Ref<TowerBase>> towers;
        std::vector<Ref<GeneBase>> beams;
    };
    struct ScaleTransfer {
        Ref<GeneBase> gene;
        Vector2Int position;
        Ref<SceneObject> source, target;
    };
    using Weights = std::vector<std::pair<Ref<SceneObject>, float>>;

    void EnsureLinkSubscription();
    void Refresh();
    void RebuildBeamTopology();
    void ReleaseBeamTowers(const std::vector<BeamComponent>& components);
    void RequestBeamRefresh();
    void RecalculateBeamAttack();
    std::vector<ScaleTransfer> FindScaleTransfers() const;
    void RecalculateScaleWeights();
    void SetScaleWeights(Weights next);

    const StatusSession& session_;
    std::map<std::int32_t, Ref<GeneBase>> genes_;
    std::vector<BeamComponent> beamComponents_;
    Weights scaleWeights_;
    Ref<LinkManager> linkManager_;
    Subscription linkUpdates_, weightChanges_;
    SubscriptionBag attackChanges_;
    // Changes of attack are gathered, and answered once in a later frame than this one.
    std::optional<std::int64_t> beamRefreshFrame_;
    // Its own changes of weight and attack come back as events, and are not answered.
    bool recalculating_ = false;
    bool disposed_ = false;
};

}  // namespace game
