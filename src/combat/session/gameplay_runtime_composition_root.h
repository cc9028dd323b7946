#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"

#include <memory>
#include <vector>

namespace game {

class BulletWorldDriver;
class CombatSession;
class EntityWithData;
class GameplayAbilitySystemWorld;
class GameplayBullets;
class GameplayEntityMap;
class LightPhysicsSystem;
struct CombatRuntimeRow;
struct CombatRuntimeServiceCounts;

// Owns the combat runtime of the gameplay scene: the bullet world and the session. It builds them when it is
// enabled, hands the session to the scene's managers, ticks it, and releases all of it when it is disabled.
class GameplayRuntimeCompositionRoot final : public Component {
public:
    // The session is there before any unit or manager is enabled.
    static constexpr int kOrder = -900;

    Ref<LightPhysicsSystem> lightPhysicsSystem;
    Ref<BulletWorldDriver> bulletWorldDriver;
    // Bullets made ahead; the pool is topped up only during the shop.
    std::int32_t bulletPrewarmCount = 2048;
    std::int32_t bulletReserveCount = 1024;
    std::int32_t bulletPrewarmPerFrame = 256;
    std::int32_t maxSnapshotsPerBullet = 4;

    GameplayRuntimeCompositionRoot();
    ~GameplayRuntimeCompositionRoot() override;

    // Null without a session.
    CombatSession* Session() const { return gameplaySession_.get(); }
    GameplayAbilitySystemWorld* GameplayWorld() const;
    game::GameplayEntityMap* GameplayEntityMap() const;

    // For a unit that loads its content before the level manager has the session.
    void BindEntityForContentLoad(EntityWithData* host);

    bool TryCaptureRuntimeRows(std::vector<CombatRuntimeRow>& rows) const;
    CombatRuntimeServiceCounts CaptureRuntimeServiceCounts() const;

    void OnEnable() override;
    void OnUpdate() override;
    void OnDisable() override;

private:
    class ManagerBindings;

    void Compose();
    void InitializeGameplayAbilitySystem();
    void TopUpBulletPools();
    void FlushWeightConsumersAfterProjectiles();
    void DisposeRuntimeSystems();
    void ReleaseRuntimeDependencies();

    std::unique_ptr<GameplayBullets> bullets_;
    std::shared_ptr<CombatSession> gameplaySession_;
    std::unique_ptr<ManagerBindings> bindings_;
    // The driver has accepted the bullet world.
    bool initialized_ = false;
    bool shutdownRequested_ = false;
    bool releasingDependencies_ = false;
};

}  // namespace game
