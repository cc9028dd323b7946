#pragma once

#include "presentation/effects/pooled_laser_line_visual.h"

#include <map>
#include <optional>

namespace game {

class TowerBase;

// The template of the lasers between guards. It is loaded once, also when that fails.
class GuardLaserLineResource {
public:
    SceneObject* GetTemplate();
    void Dispose();

private:
    Ref<SceneObject> template_;
    bool loaded_ = false;
};

// Lasers from one guard to every other guard on the field, and to all their phantoms. Each hurts the enemies
// along it by a share of the mean attack of all who take part.
class GuardLaserNetworkService {
public:
    static constexpr float DefaultDamageHitRadius = 0.65f;

    GuardLaserNetworkService(GuardLaserLineResource& lines, TowerBase& sourceTower, float damagePercent,
                             float tickInterval);

    void Tick();
    void AddBonusDamageMultiplier(float delta) {
        bonusDamageMultiplier_ = std::max(0.0f, bonusDamageMultiplier_ + delta);
    }
    void Dispose();

    static bool IsValidGuardLaserSource(const TowerBase* tower);
    // None when the point is farther from the segment than the radius.
    static std::optional<Vector2> TryGetClosestPointOnSegment(Vector2 point, Vector2 start, Vector2 end,
                                                              float hitRadius);

private:
    struct LinkedGuardLaserEndpoint {
        // Of the tower's or the phantom's object.
        std::int32_t InstanceId = 0;
        Ref<TowerBase> SourceTower;
        Vector2 Position;
    };

    // Answers the attack of all participants together.
    float CollectEndpoints();
    void RefreshLines(Vector2 start);
    void ApplySegmentDamage(Vector2 start, Vector2 end, std::int32_t damage) const;

    GuardLaserLineResource& laserLineResource_;
    Ref<TowerBase> sourceTower_;
    float damagePercent_, tickInterval_;
    float bonusDamageMultiplier_ = 0, tickTimer_ = 0;
    std::vector<LinkedGuardLaserEndpoint> linkedGuardEndpoints_;
    // By the id of the far end.
    std::map<std::int32_t, PooledLaserLineVisual> activeLaserLines_;
};

}  // namespace game
