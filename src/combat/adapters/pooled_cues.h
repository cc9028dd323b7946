#pragma once

#include "combat/ability_system/cues/cue_request.h"
#include "combat/ability_system/values/service_set.h"
#include "core/prelude.h"
#include "engine/scene/component.h"

#include <functional>
#include <queue>
#include <unordered_map>

namespace engine {
class AudioSource;
class ParticleSystem;
}  // namespace engine

namespace game {

class GameplayCueCatalog;

// What a cue looks and sounds like. It comes out of the pool as it was made, whatever its animations did.
class GameplayCueView : public Component {
public:
    std::vector<Ref<ParticleSystem>> particles;
    std::vector<Ref<AudioSource>> sounds;

    // Notes the places and looks of all its parts; only the first call counts.
    void Initialize();
    void Play();
    void ResetForPool();

private:
    std::vector<std::function<void()>> restorers_;
};

struct GameplayCuePrefabDefinition {
    std::string Id;
    // Carries a GameplayCueView.
    Ref<SceneObject> Prefab;
    // Seconds for which a cue that is executed stays.
    float ExecuteLifetime = 0;
    bool AttachToTarget = false;
};

// Shows cues as scene objects, with one pool for each cue.
class PooledGameplayCueService final : public IGameplayCueService {
public:
    // Null for an entity that is gone.
    using ResolveTarget = std::function<Transform*(EntityHandle)>;

    // Each cue of the catalog needs a definition.
    PooledGameplayCueService(const GameplayCueCatalog& catalog,
                             std::span<const GameplayCuePrefabDefinition> definitions,
                             const IGameplayClock& clock, ResolveTarget resolveTarget);
    ~PooledGameplayCueService() override { Dispose(); }

    void Execute(const GameplayCueRequest& request) override;
    std::int32_t Start(const GameplayCueRequest& request) override;
    void Update(std::int32_t handle, const GameplayCueRequest& request) override;
    // A view that went with the unit that it was attached to counts as stopped.
    void Stop(std::int32_t handle, const GameplayCueRequest& request) override;

    // Stops the executed cues whose time is over.
    void Tick();
    std::size_t ActiveCount() const { return active_.size(); }
    void Dispose();

private:
    struct Pool {
        GameplayCuePrefabDefinition Definition;
        std::vector<Ref<GameplayCueView>> Idle;
    };
    struct Lease {
        Pool* pool = nullptr;
        Ref<GameplayCueView> view;
    };
    // The time, then the handle.
    using Expiry = std::pair<double, std::int32_t>;

    void Position(const Lease& lease, const GameplayCueRequest& request) const;

    std::unordered_map<std::int32_t, Pool> pools_;
    std::unordered_map<std::int32_t, Lease> active_;
    ResolveTarget resolveTarget_;
    const IGameplayClock& clock_;
    Ref<SceneObject> poolRoot_;
    std::priority_queue<Expiry, std::vector<Expiry>, std::greater<>> expiries_;
    std::int32_t nextHandle_ = 0;
    bool disposed_ = false;
};

}  // namespace game
