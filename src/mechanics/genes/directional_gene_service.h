#pragma once

#include <memory>
#include <string>
#include <vector>

#include "combat/statuses/status_session.h"
#include "core/prelude.h"
#include "engine/base/event.h"
#include "mechanics/towers/bullet_count_multiplier_service.h"

namespace game {

class GeneBase;
class LinkManager;
class ProjectileEffectSpecWriter;
struct DirectionalGeneConfiguration;

// Crowns: genes that act on the one tower they face. Of several equal crowns on a tower only one counts.
class DirectionalGeneService final : public IBaseBulletCountProvider {
public:
    static constexpr std::string_view RuleId = "Gene.DirectionalProjectiles";

    explicit DirectionalGeneService(const StatusSession& session) : session_(session) {}

    void Start();
    bool IsRunning() const { return initialized_ && !disposed_; }
    // Until the next Start it takes no genes.
    void Clear();
    void Dispose();

    void Register(GeneBase* gene, const DirectionalGeneConfiguration& configuration);
    void Remove(std::int32_t objectId);
    bool ContainsSource(std::int32_t objectId) const;
    // Finds every crown's tower anew, and moves the bonuses along.
    void Tick();

    // For a shot of the tower that is being built.
    void AppendPoison(TowerBase* tower, ProjectileEffectSpecWriter*& effects) const;
    // Without what crowns add.
    float ResolveBaseBulletCount(const TowerBase& tower) const override;
    void RefreshBulletCountEffects() override { Tick(); }

private:
    class DirectionalGeneRegistration;
    using RegistrationPtr = std::shared_ptr<DirectionalGeneRegistration>;

    void FollowLinkManager();
    void Refresh(DirectionalGeneRegistration& crown, std::int32_t guardCount);

    const StatusSession& session_;
    // In the order of their unit ids, which a saved run keeps.
    std::vector<RegistrationPtr> sources_;
    std::vector<RegistrationPtr> sourceBuffer_;
    // The towers that got a bonus in this refresh, and the content that gave it.
    std::vector<std::pair<const TowerBase*, std::string_view>> claimedTargets_;
    Ref<LinkManager> linkManager_;
    Subscription linkUpdates_;
    bool initialized_ = false;
    bool refreshing_ = false;
    bool disposed_ = false;
};

}  // namespace game
