#pragma once

#include "engine/base/curve.h"
#include "engine/base/json.h"
#include "engine/registry/asset.h"
#include "engine/registry/operations.h"

#include <memory>
#include <optional>

namespace engine {

// One value that a clip moves.
struct ClipTrack {
    // Below the animator's object, "Body/Head"; empty for that object itself.
    std::string object;
    // "position.x", "scale", "angle", "active", or a registered field: "SpriteRenderer.color.a",
    // "SpriteRenderer.sprite".
    std::string field;
    // For numbers; "scale" sets x and y alike.
    std::optional<Curve> curve;
    // For everything else: [[seconds, value], …], each holding until the next.
    std::shared_ptr<JsonValue> steps;
};

// A call at one moment of a clip, to components on the animator's object: "BossFight.OnStep", with the
// number.
struct ClipEvent {
    float time = 0;
    std::string call;
    std::int32_t number = 0;
};

// A piece of movement: "Animations/Princess/Walk".
class AnimationClip : public DataAsset {
public:
    // 0: as long as its longest track.
    float length = 0;
    std::vector<ClipTrack> tracks;
    std::vector<ClipEvent> events;

    void OnAssetEnabled() override;
};

// A clip tied to the objects that it moves.
class BoundClip {
public:
    // Moves nothing.
    BoundClip();
    // A track that fits nothing here is logged and left out: the others move all the same.
    BoundClip(const AnimationClip& clip, SceneObject& root);
    ~BoundClip();
    BoundClip(BoundClip&&) noexcept;

    // The whole pose at this moment.
    void Apply(float seconds);

private:
    class Target;
    std::vector<std::unique_ptr<Target>> targets_;
};

}  // namespace engine
