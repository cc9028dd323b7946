#pragma once

#include "core/prelude.h"
#include "engine/base/vector.h"
#include "engine/scene/component.h"

#include <array>

namespace game {

class VeskContext;

// The base of whatever draws with the widgets. Each frame it reads pointer and keys, lets OnVeskUI issue its
// widgets, and keeps from the game what was meant for them. Who overrides a hook calls this one too.
class VeskController : public Component {
public:
    // Before everything of the game that reads the pointer.
    static constexpr int kOrder = -3000;
    static constexpr double KeyRepeatDelay = 0.4, KeyRepeatRate = 0.035;

    static bool IsMouseOverUI();

    void OnCreate() override;
    void OnUpdate() override;
    void OnDisable() override;

protected:
    virtual void OnVeskUI() {}

private:
    void SamplePointer(VeskContext& context);
    void SampleKeys(VeskContext& context);
    bool HandleKeyRepeat(std::size_t slot, std::int32_t key);
    void ShieldGame(const VeskContext& context);
    void SetTyping(bool isTyping);
    void ShowSystemCursor(bool isShown);

    Vector2 lastMousePosition_;
    double lastClickTime_ = 0;
    std::array<double, 4> keyRepeatTimers_{};
    // A button went down over the interface, and hasn't come up yet.
    bool ownsPress_ = false;
    bool isTyping_ = false;
    bool hasShownCursor_ = false;
};

// The mouse for code beside the interface: no button is down while the pointer is over it. The first
// controller makes the one instance, which outlives the scenes.
class VeskInputManager : public Component {
public:
    static constexpr int kOrder = VeskController::kOrder - 1;

    static bool IsMouseBlocked();
    static bool GetMouseButtonDown(int button);
    static bool GetMouseButton(int button);
    static bool GetMouseButtonUp(int button);
    // From the bottom left corner, as the platform counts.
    static Vector2 mousePosition();

    void OnCreate() override;
    void OnUpdate() override;
};

}  // namespace game
