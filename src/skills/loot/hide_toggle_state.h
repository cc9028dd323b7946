#pragma once

#include "core/prelude.h"
#include "engine/base/event.h"
#include "engine/scene/object.h"

#include <functional>
#include <vector>

namespace game {

// The eye of one module of a panel, with which the player looks at the field. The open eye stands there while
// the module is shown and hides it; the closed one brings it back.
class HideToggleState {
public:
    // The eyes are the module's children "HideButton/OpenEye" and "HideButton/CloseEye". `toggled` hears of a
    // click, and `settled` of an eye that has come to rest.
    void Bind(SceneObject& module, std::function<void()> toggled, std::function<void()> settled);

    bool IsPanelVisible() const { return isPanelVisible_; }
    bool IsOpenEyeShown() const { return !OpenButton || OpenButton->IsActive(); }
    void Hide();
    void Show();
    void ShowAtOnce();
    // The eye stays away while the panel enters, and then grows in.
    void PrepareToggleEntrance();
    void PlayToggleEntrance();
    void SetHeight(float height);

private:
    void RestoreContents();
    void SetEyes(bool hasOpenEye, bool hasClosedEye);
    void SwapEyes(const Ref<SceneObject>& leaving, const Ref<SceneObject>& coming);
    void GrowIn(SceneObject& eye);

    Ref<SceneObject> ModuleRoot, holder_, OpenButton, CloseButton;
    std::vector<Ref<SceneObject>> ActiveContentsBeforeHide;
    bool isPanelVisible_ = true;
    std::function<void()> toggled_, settled_;
    SubscriptionBag clicks_;
};

}  // namespace game
