#pragma once

#include "combat/statuses/effects/status_hosts.h"
#include "core/prelude.h"
#include "engine/base/ref.h"

#include <functional>
#include <vector>

namespace engine {
class SceneObject;
}

namespace game {

class GameplayEntityMap;
class SpikeTargetRegistry;
class TowerBase;

// Carries two timed effects out of the ability system: while one lasts a tower's shots track their target,
// and while the other lasts a unit has more spikes. It is made before the session, and bound to it.
class TimedSkillProjectionService final : public ITimedSkillStatusHost {
public:
    void Bind(GameplayEntityMap* entityMap, SpikeTargetRegistry* spikes);
    void Clear();
    void Dispose();
    std::int32_t Count() const { return static_cast<std::int32_t>(radars_.size() + puffs_.size()); }
    // Whether the tower tracked before this effect made it.
    bool TryGetOriginalTracking(EntityHandle target, EffectHandle effect, bool& tracking) const;

    bool CanApplyRadarTracking(EntityHandle target) override;
    void AddRadarTracking(EntityHandle target, EffectHandle effect) override;
    void RemoveRadarTracking(EntityHandle target, EffectHandle effect) override;
    // Only a unit that has spikes gains more.
    bool CanApplyPuffSpikes(EntityHandle target, std::int32_t stack) override;
    void AddPuffSpikes(EntityHandle target, EffectHandle effect, std::int32_t stack) override;
    void RemovePuffSpikes(EntityHandle target, EffectHandle effect) override;

private:
    struct TimedSkillProjectionKey {
        EntityHandle Target;
        EffectHandle Effect;
        bool operator==(const TimedSkillProjectionKey&) const = default;
    };
    struct RadarTrackingProjection {
        TimedSkillProjectionKey key;
        Ref<TowerBase> Tower;
        bool OriginalTracking = false;
    };
    struct PuffSpikesProjection {
        TimedSkillProjectionKey key;
        Ref<SceneObject> Owner;
        // Takes the added stacks back and tells the change.
        std::function<std::int32_t()> Release;
    };

    TowerBase* TryGetTower(EntityHandle target) const;
    SceneObject* TryGetObject(EntityHandle target) const;
    void Undo(const RadarTrackingProjection& projection) const;
    static void Undo(const PuffSpikesProjection& projection);

    GameplayEntityMap* entityMap_ = nullptr;
    SpikeTargetRegistry* spikes_ = nullptr;
    std::vector<RadarTrackingProjection> radars_;
    std::vector<PuffSpikesProjection> puffs_;
    bool disposed = false;
};

}  // namespace game
