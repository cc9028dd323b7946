#pragma once

#include "engine/base/vector.h"
#include "engine/scene/component.h"
#include "engine/ui/pointer/pointer_event.h"

#include <vector>

namespace engine {

class Camera;

// Without one on its canvas a graphic can't be hit; an inner canvas needs one of its own.
class HitTester : public Component {
public:
    // Graphics seen from behind count too.
    bool IgnoresReversed() const { return ignoresReversed_; }
    void SetIgnoresReversed(bool ignores) { ignoresReversed_ = ignores; }

    // What the pointer would hit on this canvas alone, topmost first. Replaces `hits`.
    void CollectHits(Vector2 screenPoint, std::vector<PointerHit>& hits) const;

    void OnLiveChanged(bool isLive) override;

private:
    bool ignoresReversed_ = false;
};

// On a graphic or above it: all of them must agree to a hit there. A refusal lets the pointer through to what
// lies behind.
class HitFilter {
public:
    virtual bool IsRaycastLocationValid(Vector2 screenPoint, Camera* camera) = 0;

protected:
    ~HitFilter() = default;
};

}  // namespace engine
