#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"
#include "engine/window/window.h"

namespace game {

// As it is stored and offered: the platform's modes without the maximized window.
enum class ScreenMode : std::int32_t { ExclusiveFullScreen, FullScreenWindow, Windowed };
enum class FrameType : std::int32_t { Fps30 = 30, Fps60 = 60 };

// The stored choices of the display page. The setters don't flush.
class DisplayPreferences {
public:
    static constexpr std::string_view ScreenModeKey = "ScreenMode",
                                      LegacyFullScreenModeKey = "FullScreenMode",
                                      ResolutionWidthKey = "ResolutionWidth",
                                      ResolutionHeightKey = "ResolutionHeight",
                                      RefreshRateNumeratorKey = "RefreshRateNumerator",
                                      RefreshRateDenominatorKey = "RefreshRateDenominator",
                                      VSyncKey = "VSync", FrameRateKey = "FrameRate";

    static ScreenMode ToScreenMode(WindowMode mode);
    static WindowMode ToFullScreenMode(ScreenMode mode);

    static ScreenMode GetScreenMode();
    static void SetScreenMode(ScreenMode mode);
    static WindowMode GetFullScreenMode() { return ToFullScreenMode(GetScreenMode()); }
    static void SetFullScreenMode(WindowMode mode) { SetScreenMode(ToScreenMode(mode)); }
    static bool HasResolution();
    static DisplayMode GetResolution();
    static void SetResolution(const DisplayMode& resolution);
    static bool GetVSyncEnabled();
    static void SetVSyncEnabled(bool isEnabled);
    // From 30 to 60, and not always one of the offered two.
    static FrameType GetFrameType();
    static void SetFrameType(FrameType type);
    static void Save();
};

// Applies the display's preferences when the game starts, and follows changes of the monitor. On phones only
// the frame rate is applied.
class DisplaySetting : public Component {
public:
    static constexpr float MonitorCheckInterval = 0.5f;
    static constexpr float AspectTolerance = 0.03f;

    static bool IsMobilePlatform();
    static bool ShouldShowResolution(WindowMode mode);
    static bool ShouldUseRefreshRate(WindowMode mode) { return mode == WindowMode::ExclusiveFullScreen; }
    // One for each size, at its best rate, the largest first; with an aspect, only those that have it.
    static std::vector<DisplayMode> SelectResolutions(std::span<const DisplayMode> supported,
                                                      std::optional<float> aspect);
    // By width and height; −1 when it isn't there.
    static std::int32_t FindResolutionIndex(std::span<const DisplayMode> resolutions,
                                            const DisplayMode& wanted);

    void ApplyAll();
    void SetFullScreenMode(WindowMode mode);
    void SetResolution(const DisplayMode& resolution);
    void SetVSync(bool isEnabled);
    void SetTargetFrameRate(FrameType option);

    std::vector<DisplayMode> GetAvailableResolutions(WindowMode mode) const;
    // The player's choice on a full screen. Until there is one, and in a window, the size that the window
    // has.
    DisplayMode GetResolutionInUse() const;
    void EnsureCurrentResolutionSupported(WindowMode mode);
    void RefreshDisplaySettingUI(WindowMode mode) const;
    Vector2Int GetCurrentMainWindowDisplaySize() const;
    float GetCurrentMainWindowDisplayAspect() const;

    void OnCreate() override { ApplyAll(); }
    void OnUpdate() override;
    void OnApplicationFocus(bool hasFocus) override;

private:
    struct MonitorSnapshot {
        Vector2Int size{-1, -1};
        WindowMode mode = WindowMode::Maximized;
        std::vector<DisplayMode> resolutions;
        bool operator==(const MonitorSnapshot&) const = default;
    };

    engine::Window& Window() const;
    void ApplyMode(WindowMode mode, Vector2Int size, double rate);
    void TryFixResolutionWhenSwitchingToExclusiveFullScreen(WindowMode previousMode, WindowMode currentMode);
    MonitorSnapshot LookAtMonitor() const;
    void RefreshDisplayMonitorSnapshot();
    void OnMonitorChanged();

    MonitorSnapshot last_;
    float monitorCheckTimer_ = 0;
};

}  // namespace game
