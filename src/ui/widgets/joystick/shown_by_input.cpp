#include "core/prelude.h"
#include "engine/registry/register.h"
#include "engine/scene/component.h"
#include "engine/ui/canvas/canvas_group.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "field/grid/input/input_helper.h"

namespace game {

// Shows its part of the interface only to one kind of player: the stick to fingers, key caps to the others.
// It follows what was used last, since a laptop has both, and takes the fingers' things away while a scene
// plays or a window is open. It fades the object and leaves it active, so whoever else switches that on and
// off isn't disturbed.
class ShownByInput final : public Component {
public:
    bool isForTouch = true;

    void OnEnable() override { OnUpdate(); }
    void OnUpdate() override {
        const bool isShown = isForTouch ? InputHelper::IsTouchInUse() && !GameplayInputGate::IsLocked()
                                        : !InputHelper::IsTouchInUse();
        if (std::exchange(isShown_, isShown) == isShown) return;
        CanvasGroup& group = Object().GetOrAdd<CanvasGroup>();
        group.SetAlpha(isShown ? 1 : 0);
        group.SetBlocksPointer(isShown);
    }

private:
    std::optional<bool> isShown_;
};

REGISTER_TYPE(ShownByInput).Field("isForTouch", &ShownByInput::isForTouch);

}  // namespace game
