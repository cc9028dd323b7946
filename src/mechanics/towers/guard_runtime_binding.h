#pragma once

#include "combat/unit_state/contributions/attribute_contribution_service.h"
#include "field/enemies/enemy_base.h"
#include "mechanics/towers/guard_formation_service.h"
#include "mechanics/towers/guard_laser_network_service.h"
#include "mechanics/towers/guard_phantom_service.h"
#include "mechanics/towers/guard_runtime_configuration.h"

namespace game {

class GuardRuntimeService;

// One guard while its mechanism runs: its formation, phantoms and lasers, and the rules that are its alone.
class GuardRuntimeBinding final : private IGuardPhantomLifecycleListener {
public:
    using AddTemporaryRage = std::function<void(TowerBase*, SceneObject* source, std::int32_t stack,
                                                std::int32_t rounds, bool isGreater)>;

    GuardRuntimeBinding(GuardRuntimeService& runtime,
                        std::shared_ptr<GuardRuntimeConfiguration> configuration, EntityHandle entity,
                        AddTemporaryRage addTemporaryRage);

    const GuardRuntimeConfiguration& Config() const { return *config_; }
    EntityHandle Entity() const { return entity_; }
    bool IsActive() const;

    void Start();
    void Tick();
    void Dispose();

    // What its neighbours' tags give it now.
    void ApplyTag(float magnitude);
    void SeedsActivated(std::int32_t count);
    // A guard without phantoms of its own gets a spawner without a timer.
    GuardPhantomService& EnsurePhantoms();

    // For the event bus.
    const engine::Life& GetLife() const { return life_; }

private:
    void StartPhantoms();
    SceneObject* CreateSplitProxy(SceneObject* parent) const;
    void OnGuardShadowPhantomCreated(GuardPhantomService&, TowerBase&, std::int32_t,
                                     SceneObject& visual) override;
    void OnKilledEnemy(EnemyBase* enemy, std::int32_t killerEntityId);
    void OnOverheal(std::int32_t amount);
    void ResetRound() { overhealProgress_ = seedProgress_ = 0; }
    void RefreshSheepSuppression();

    GuardRuntimeService& runtime_;
    std::shared_ptr<GuardRuntimeConfiguration> config_;
    EntityHandle entity_;
    AddTemporaryRage addTemporaryRage_;
    std::shared_ptr<GuardFormationService> formation_;
    std::shared_ptr<GuardPhantomService> phantoms_;
    std::optional<GuardLaserNetworkService> lasers_;

    SubscriptionBag subscriptions_;
    AttributeContributionService* contributions_;
    AttributeContributionHandle rangeSource_;
    // Those of its phantoms go with their objects.
    Ref<SceneObject> selfSplitProxy_;
    std::vector<EnemyLife> suppressedSheep_;
    // What has not made a whole step yet.
    std::int64_t overhealProgress_ = 0, seedProgress_ = 0;
    bool disposed_ = false;
    engine::Life life_;
};

}  // namespace game
