#pragma once

#include "core/prelude.h"
#include "engine/base/quaternion.h"
#include "engine/render/property_set.h"

#include <memory>
#include <optional>

namespace engine {
class Sprite;
class SpriteRenderer;
class Transform;
}  // namespace engine

namespace game {

class TowerBase;

// The picture of a guard that leaves its cell, with the rig that finds targets and fires. The tower stays
// where it is, can be hit there, and shows an empty base.
class GuardDetachedBody {
public:
    static constexpr std::string_view kTemplatePath = "Prefabs/Effect/GuardRuntimeVisual";

    // Null when the tower has no picture or no base.
    static std::unique_ptr<GuardDetachedBody> TryCreate(TowerBase& tower);
    // Gives the tower its own picture back.
    void Restore();

    Vector2 Position() const { return position_; }
    void MoveTo(Vector2 position);

    // A guard that was placed on its side rights itself, with a wobble or at once.
    void StandUp(bool wobbles);
    void StopTumblerStandUpEffect() { wobble_.reset(); }
    // Away from home it is an upright figure; at home it is a token that lies as its footprint does.
    void SyncGuardRotation(bool isAway);

    void SyncDetachedGuardDamageMask();
    // At home the body shows the glow that skills put on the tower.
    void SyncDetachedGuardSkillFeedback(bool isFollowing);

private:
    struct Wobble {
        float startDegrees = 0;
        double startTime = 0;
    };
    struct RigPose {
        Vector3 localPosition;
        Quaternion localRotation;
    };

    void Detach(TowerBase& tower, SpriteRenderer& body, const Ref<Sprite>& base);
    float UprightDegrees() const;
    float WobbleDegrees();

    Ref<TowerBase> tower_;
    Ref<SpriteRenderer> towerSpriteRenderer_, guardBodyVisualRenderer_;
    // The tower's token, and the smaller figure that flies in its place.
    Ref<Sprite> guardBodySprite_, figureSprite_;
    Ref<engine::Transform> attackRigTransform_;
    RigPose rigPose_;
    Vector2 position_;
    std::optional<Wobble> wobble_;
    // Health and maximum, as the mask shows them.
    std::optional<std::pair<std::int32_t, std::int32_t>> shownHealth_;
    PropertySet properties_;
};

}  // namespace game
