#include "presentation/camera/screen_aspect_adapter.h"

#include "core/logging/game_log.h"
#include "engine/registry/register.h"
#include "engine/render/camera.h"
#include "engine/scene/process_hooks.h"
#include "engine/scene/world.h"
#include "engine/window/screen.h"
#include "engine/window/window.h"
#include "run/loop/transition_manager.h"

namespace game {

REGISTER_TYPE(ScreenAspectAdapter);
REGISTER_TYPE(ScreenDisplayApiTest);

namespace {

Ref<ScreenAspectAdapter> instance;

REGISTER_HOOK(ProcessStage::AfterFirstScene, "ScreenAspectAdapter",
              [] { ScreenAspectAdapter::EnsureInstance(); });

double RefreshRate(const DisplayMode& mode) {
    return mode.rateDenominator == 0 ? 0 : static_cast<double>(mode.rateNumerator) / mode.rateDenominator;
}

}  // namespace

ScreenAspectAdapter& ScreenAspectAdapter::EnsureInstance() {
    engine::World& world = engine::World::Current();
    if (!instance) instance = world.FindFirst<ScreenAspectAdapter>(true);
    if (!instance) world.Create("ScreenAspectAdapter").Add<ScreenAspectAdapter>();
    return *instance;
}

void ScreenAspectAdapter::RefreshNow() {
    EnsureInstance().RefreshAdaptation(true);
}

Rect ScreenAspectAdapter::CalculateViewportRect(float aspect) {
    const float width = aspect > MaxAspect ? MaxAspect / aspect : 1;
    const float height = aspect < MinAspect ? aspect / MinAspect : 1;
    return {(1 - width) / 2, (1 - height) / 2, width, height};
}

void ScreenAspectAdapter::RefreshAdaptation(bool forceCollect) {
    const Screen& screen = World().Module<Screen>();
    if (screen.Width() <= 0 || screen.Height() <= 0) return;
    if (forceCollect)
        CollectTargetCameras();
    else if (screen.Width() == lastWidth_ && screen.Height() == lastHeight_)
        return;
    lastWidth_ = screen.Width();
    lastHeight_ = screen.Height();
    const Rect viewport = CalculateViewportRect(screen.Size().x / screen.Size().y);
    for (const Ref<Camera>& camera : targetCameras_)
        if (camera) camera->viewport = viewport;
}

void ScreenAspectAdapter::CollectTargetCameras() {
    targetCameras_.clear();
    for (Camera* camera : World().FindAll<Camera>())
        if (camera->Object().Tag() != Tags::kBackgroundCamera) targetCameras_.emplace_back(camera);
}

void ScreenAspectAdapter::OnCreate() {
    if (instance && instance != this) return World().Destroy(Object());
    instance = this;
    World().KeepAcrossScenes(Object());
}

void ScreenAspectAdapter::OnEnable() {
    TransitionManager::OnAfterTransAfterFade.Add(this, [this](std::int32_t) { RefreshAdaptation(true); });
    World().sceneLoaded.Add(this, [this](Scene&) { RefreshAdaptation(true); });
}

void ScreenAspectAdapter::OnDisable() {
    TransitionManager::OnAfterTransAfterFade.RemoveAll(this);
    World().sceneLoaded.RemoveAll(this);
}

void ScreenDisplayApiTest::OnStart() {
    PrintScreenInfo();
    PrintDisplayInfo();
}

void ScreenDisplayApiTest::PrintScreenInfo() const {
    const Screen& screen = World().Module<Screen>();
    const Window& window = screen.Window();
    const std::vector<DisplayMode> modes = window.SupportedModes();
    const Vector2Int desktop = window.DesktopSize();
    double desktopRate = 0;
    for (const DisplayMode& mode : modes)
        if (mode.width == desktop.x && mode.height == desktop.y)
            desktopRate = std::max(desktopRate, RefreshRate(mode));
    const Rect safe = screen.SafeArea();

    std::string text = "[ScreenDisplayApiTest] Screen 信息\n";
    text += Format("width: {0}\nheight: {1}\n", screen.Width(), screen.Height());
    text += Format("fullScreen: {0}\nmode: {1}\n", window.Mode() <= WindowMode::FullScreenWindow,
                   static_cast<int>(window.Mode()));
    text += Format("desktop: {0}x{1} @ {2:F2}Hz\n", desktop.x, desktop.y, desktopRate);
    text += Format("dpi: {0}\n", screen.DotsPerInch());
    text += Format("safeArea: {0}, {1}, {2}x{3}\n", safe.x, safe.y, safe.width, safe.height);
    text += Format("orientation: {0}\n", screen.Width() >= screen.Height() ? "Landscape" : "Portrait");
    text += Format("resolutions: {0}\n", modes.size());
    for (std::size_t i = 0; i < modes.size(); ++i)
        text +=
            Format("  [{0}] {1}x{2} @ {3:F2}Hz\n", i, modes[i].width, modes[i].height, RefreshRate(modes[i]));
    GameLog::LogInfo(text, this);
}

// The engine knows only the display that holds the window.
void ScreenDisplayApiTest::PrintDisplayInfo() const {
    const Window& window = World().Module<Screen>().Window();
    const Vector2Int drawn = window.PixelSize(), system = window.DesktopSize();
    GameLog::LogFormat(
        LogContext(this),
        "[ScreenDisplayApiTest] Display 信息\ndisplays: 1\n[0] rendering: {0}x{1}\n[0] system: "
        "{2}x{3}\n[0] active: {4}\n[0] main: True",
        drawn.x, drawn.y, system.x, system.y, window.IsVisible());
}

}  // namespace game
