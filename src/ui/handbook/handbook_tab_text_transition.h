#pragma once

#include "core/prelude.h"
#include "engine/scene/object.h"
#include "engine/tween/tween.h"

#include <vector>

namespace engine {
class ScrollView;
}

namespace game {

// Hides the titles and the right page when the tab changes, and pops them back in once the new tab has
// something to show. Their lists stand still meanwhile.
class HandbookTabTextTransition {
public:
    ~HandbookTabTextTransition() { sequence_.Kill(); }

    // A target inside another takes no part.
    void Prepare(const std::vector<SceneObject*>& targets, const std::vector<ScrollView*>& scrollRects);
    // Gives them their size back, to be measured; the pop is still to come.
    void RestoreForLayout() const;
    // In real time. Nothing unless it was prepared.
    void Play(float duration);
    void Reset();

private:
    void RestoreScales() const;
    void ResetScrollPositions() const;

    std::vector<std::pair<Ref<SceneObject>, Vector3>> scales_;
    // With whether it was enabled.
    std::vector<std::pair<Ref<ScrollView>, bool>> scrollStates_;
    Tween sequence_;
    bool pending_ = false;
};

}  // namespace game
