#pragma once

#include "engine/base/ordered_map.h"
#include "mechanics/towers/guard_phantom_service.h"

namespace game {

class DynamicGeneLink;
class DynamicGeneRuntimeService;
class FocusLensCollisionRelay;

// Makes the phantoms of one tower into lenses that strengthen the bullets which pass through them.
class GeneShadowRefractionBinding final : private IGuardPhantomLifecycleListener {
public:
    explicit GeneShadowRefractionBinding(const DynamicGeneLink& link);

    void Attach(GuardPhantomService& spawner);
    void Refresh();
    void Dispose();

private:
    void OnGuardShadowPhantomCreated(GuardPhantomService&, TowerBase&, std::int32_t,
                                     SceneObject& visual) override;
    void Apply(FocusLensCollisionRelay& relay, float bonusPercent) const;
    float BonusPercent() const;

    const DynamicGeneLink& link_;
    std::vector<std::weak_ptr<GuardPhantomService>> spawners_;
    // Each goes with its phantom's object.
    std::vector<Ref<FocusLensCollisionRelay>> relays_;
};

// Runs the dynamic genes that make phantoms, hold guards in place or grow thorns. It also watches every
// phantom spawner of the session for the genes that count or strengthen phantoms.
class DynamicGeneGuardRuntimeService {
public:
    DynamicGeneGuardRuntimeService(GuardPhantomRegistry& phantomRegistry, DynamicGeneRuntimeService& genes)
        : phantomRegistry_(phantomRegistry), genes_(genes) {}

    void InitializeGenePhantomObservers();
    void RefreshGuardGeneLink(DynamicGeneLink& link, float deltaSeconds);
    // Takes back what the link gave to its guard's formation and to its spawner.
    static void ReleaseGuardGeneLink(DynamicGeneLink& link);
    // After the links.
    void TickGeneGuardServices();
    void RemoveGeneGuardTarget(std::int32_t objectId);
    void Dispose();

private:
    void Observe(GuardPhantomService* spawner, const TowerBase* tower);
    void RefreshMechaNest(DynamicGeneLink& link) const;
    void RefreshCup(DynamicGeneLink& link, float deltaSeconds) const;
    void RefreshShadowMaker(DynamicGeneLink& link);
    void RefreshThornNest(DynamicGeneLink& link, float deltaSeconds) const;

    GuardPhantomRegistry& phantomRegistry_;
    DynamicGeneRuntimeService& genes_;
    // Those that genes have made: one for each tower, by the instance id of its object.
    OrderedMap<std::int32_t, std::shared_ptr<GuardPhantomService>> phantomServices_;
    std::map<const GuardPhantomService*, Subscription> observedPhantoms_;
    SubscriptionBag subscriptions_;
    bool disposed_ = false;
};

}  // namespace game
