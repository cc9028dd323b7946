#pragma once

#include "core/prelude.h"
#include "engine/base/rect.h"
#include "engine/scene/component.h"

#include <vector>

namespace engine {
class Camera;
}

namespace game {

// Keeps the picture between 4:3 and 7:3: beyond these, every camera but the background's gets bars. There is
// one for the whole process.
class ScreenAspectAdapter : public Component {
public:
    static constexpr float MinAspect = 4.0f / 3, MaxAspect = 7.0f / 3;

    // After a change of the window's mode, and for cameras that were made since the scene was loaded.
    static void RefreshNow();
    static ScreenAspectAdapter& EnsureInstance();
    // In shares of the screen.
    static Rect CalculateViewportRect(float aspect);

    void RefreshAdaptation(bool forceCollect);

    void OnCreate() override;
    void OnEnable() override;
    void OnStart() override { RefreshAdaptation(true); }
    void OnUpdate() override { RefreshAdaptation(false); }
    void OnDisable() override;

private:
    void CollectTargetCameras();

    std::vector<Ref<Camera>> targetCameras_;
    int lastWidth_ = -1, lastHeight_ = -1;
};

// Logs what the platform says about the screen, for reports from devices that we don't have.
class ScreenDisplayApiTest : public Component {
public:
    void PrintScreenInfo() const;
    void PrintDisplayInfo() const;
    void OnStart() override;
};

}  // namespace game
