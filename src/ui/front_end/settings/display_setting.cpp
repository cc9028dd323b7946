/*
 * Applies the display choices to the window, stores them, and fits them again when the monitor
 * changes. DisplayPreferences turns stored numbers into modes, sizes and rates; DisplaySetting
 * builds on it. ApplyAll runs at creation, and later the controls call the single setters, which
 * change the window and then save. Off phones, a timer compares the monitor with the snapshot in
 * last_, while a return of focus skips the comparison and refits at once. Setters for mode and
 * resolution renew the snapshot, so their own changes aren't taken for the monitor's.
 */
#include "ui/front_end/settings/display_setting.h"

#include "engine/platform/platform.h"
#include "engine/registry/register.h"
#include "engine/storage/preferences.h"
#include "engine/window/screen.h"
#include "presentation/camera/screen_aspect_adapter.h"
#include "ui/front_end/settings/display_controls.h"

namespace game {

REGISTER_TYPE(DisplaySetting);

namespace {

using Stored = DisplayPreferences;

// A rate is a fraction: 60000/1000 is 60. A denominator of 0 gives 0 instead of a division by
// zero.
double GetRefreshRate(const DisplayMode& mode) {
    return mode.rateDenominator ? static_cast<double>(mode.rateNumerator) / mode.rateDenominator : 0;
}

// On a 16:9 display (1.778) 1366x768 passes with 1.779, while 1920x1200 with 1.6 is outside the
// tolerance.
bool HasAspect(const DisplayMode& mode, float aspect) {
    return mode.height > 0 && std::abs(static_cast<float>(mode.width) / static_cast<float>(mode.height) -
                                       aspect) <= DisplaySetting::AspectTolerance;
}

}  // namespace

// ---- what is stored

ScreenMode Stored::ToScreenMode(WindowMode mode) {
    if (mode == WindowMode::ExclusiveFullScreen) return ScreenMode::ExclusiveFullScreen;
    // A maximized window has no stored form and becomes FullScreenWindow. ShouldShowResolution
    // relies on this.
    return mode == WindowMode::Windowed ? ScreenMode::Windowed : ScreenMode::FullScreenWindow;
}

WindowMode Stored::ToFullScreenMode(ScreenMode mode) {
    if (mode == ScreenMode::ExclusiveFullScreen) return WindowMode::ExclusiveFullScreen;
    // GetScreenMode casts the stored number unchecked; a value outside the enum, such as 7, ends
    // here as FullScreenWindow.
    return mode == ScreenMode::Windowed ? WindowMode::Windowed : WindowMode::FullScreenWindow;
}

ScreenMode Stored::GetScreenMode() {
    const Preferences& stored = Preferences::Shared();
    if (stored.Has(ScreenModeKey)) return static_cast<ScreenMode>(stored.GetInt(ScreenModeKey, 1));
    // The older key holds a WindowMode, not a ScreenMode, so it has to be converted. It counts
    // only until the newer key is written.
    return ToScreenMode(static_cast<WindowMode>(stored.GetInt(LegacyFullScreenModeKey, 1)));
}

void Stored::SetScreenMode(ScreenMode mode) {
    Preferences::Shared().SetInt(ScreenModeKey, static_cast<std::int32_t>(mode));
}

bool Stored::HasResolution() {
    // The width stands for all four values, because SetResolution writes them together.
    return Preferences::Shared().Has(ResolutionWidthKey);
}

// Without a stored choice this gives 1920x1080 at 60 Hz, so whoever must know if the player chose
// has to ask HasResolution.
DisplayMode Stored::GetResolution() {
    const Preferences& stored = Preferences::Shared();
    return {stored.GetInt(ResolutionWidthKey, 1920), stored.GetInt(ResolutionHeightKey, 1080),
            static_cast<std::uint32_t>(stored.GetInt(RefreshRateNumeratorKey, 60000)),
            static_cast<std::uint32_t>(stored.GetInt(RefreshRateDenominatorKey, 1000))};
}

void Stored::SetResolution(const DisplayMode& resolution) {
    Preferences& stored = Preferences::Shared();
    stored.SetInt(ResolutionWidthKey, resolution.width);
    stored.SetInt(ResolutionHeightKey, resolution.height);
    stored.SetInt(RefreshRateNumeratorKey, static_cast<std::int32_t>(resolution.rateNumerator));
    stored.SetInt(RefreshRateDenominatorKey, static_cast<std::int32_t>(resolution.rateDenominator));
}

bool Stored::GetVSyncEnabled() {
    return Preferences::Shared().GetInt(VSyncKey) == 1;
}

void Stored::SetVSyncEnabled(bool isEnabled) {
    Preferences::Shared().SetInt(VSyncKey, isEnabled);
}

FrameType Stored::GetFrameType() {
    // At a damaged rate of 1 nobody could even open the settings.
    return static_cast<FrameType>(Clamp(Preferences::Shared().GetInt(FrameRateKey, 60), 30, 60));
}

void Stored::SetFrameType(FrameType type) {
    Preferences::Shared().SetInt(FrameRateKey, static_cast<std::int32_t>(type));
}

void Stored::Save() {
    Preferences::Shared().Flush();
}

// ---- what the display offers

bool DisplaySetting::IsMobilePlatform() {
    return Platform::IsMobile();
}

bool DisplaySetting::ShouldShowResolution(WindowMode mode) {
    // A mode that doesn't survive the way to ScreenMode and back isn't offered: Maximized comes
    // back as FullScreenWindow.
    return !IsMobilePlatform() && Stored::ToFullScreenMode(Stored::ToScreenMode(mode)) == mode;
}

Window& DisplaySetting::Window() const {
    return World().Module<Screen>().Window();
}

Vector2Int DisplaySetting::GetCurrentMainWindowDisplaySize() const {
    // The desktop's size counts first, then the window's own. The fixed 16:9 at the end keeps the
    // aspect from dividing by zero.
    for (const Vector2Int size : {Window().DesktopSize(), Window().PixelSize()})
        if (size.x > 0 && size.y > 0) return size;
    return {16, 9};
}

float DisplaySetting::GetCurrentMainWindowDisplayAspect() const {
    const Vector2 size = GetCurrentMainWindowDisplaySize().ToFloat();
    return size.x / size.y;
}

std::int32_t DisplaySetting::FindResolutionIndex(std::span<const DisplayMode> resolutions,
                                                 const DisplayMode& wanted) {
    for (std::size_t i = 0; i < resolutions.size(); ++i)
        if (resolutions[i].width == wanted.width && resolutions[i].height == wanted.height)
            return static_cast<std::int32_t>(i);
    return -1;
}

// From 1920x1080 at 60, 1280x720 at 60 and 1920x1080 at 144 it keeps two: 1920x1080 at 144, then
// 1280x720. The result may be empty when no mode has the aspect.
std::vector<DisplayMode> DisplaySetting::SelectResolutions(std::span<const DisplayMode> supported,
                                                           std::optional<float> aspect) {
    std::vector<DisplayMode> kept;
    for (const DisplayMode& mode : supported) {
        if (aspect && !HasAspect(mode, *aspect)) continue;
        const std::int32_t index = FindResolutionIndex(kept, mode);
        // A size seen before keeps its place and only takes the better rate; at equal rates the
        // first one stays.
        if (index < 0)
            kept.push_back(mode);
        else if (DisplayMode& same = kept[static_cast<std::size_t>(index)];
                 GetRefreshRate(mode) > GetRefreshRate(same))
            same = mode;
    }
    // Callers take the front as the largest, and the resolution dropdown inserts by this order.
    // The areas are 64-bit so that the product can't overflow.
    std::stable_sort(kept.begin(), kept.end(), [](const DisplayMode& a, const DisplayMode& b) {
        return std::int64_t{a.width} * a.height > std::int64_t{b.width} * b.height;
    });
    return kept;
}

std::vector<DisplayMode> DisplaySetting::GetAvailableResolutions(WindowMode mode) const {
    if (!ShouldShowResolution(mode)) return {};
    const bool isExclusive = mode == WindowMode::ExclusiveFullScreen;
    // Exclusive full screen offers only sizes of the display's shape; the other modes offer every
    // supported size.
    return SelectResolutions(Window().SupportedModes(),
                             isExclusive ? std::optional(GetCurrentMainWindowDisplayAspect()) : std::nullopt);
}

DisplayMode DisplaySetting::GetResolutionInUse() const {
    // A window may have been dragged to another size since.
    if (Stored::HasResolution() && Stored::GetFullScreenMode() != WindowMode::Windowed)
        return Stored::GetResolution();
    const Vector2Int size = Window().DrawnSize();
    return {size.x, size.y};
}

// ---- applying

void DisplaySetting::ApplyAll() {
    if (!IsMobilePlatform()) {
        SetFullScreenMode(Stored::GetFullScreenMode());
        SetVSync(Stored::GetVSyncEnabled());
        RefreshDisplaySettingUI(Stored::GetFullScreenMode());
    }
    // With vertical sync handled above, SetVSync has already done this once; on a phone it is the
    // only call.
    SetTargetFrameRate(Stored::GetFrameType());
}

void DisplaySetting::ApplyMode(WindowMode mode, Vector2Int size, double rate) {
    // Pictures that are taken without a display keep the size that was asked for.
    if (Window().HasContext() && !Window().IsVisible()) return;
    // Only exclusive full screen passes a rate on; the other modes get 0.
    Window().SetMode(mode, size, ShouldUseRefreshRate(mode) ? rate : 0);
}

void DisplaySetting::SetFullScreenMode(WindowMode mode) {
    if (IsMobilePlatform()) return;
    // Read before ApplyMode changes the window's mode, or a switch to exclusive full screen could
    // not be recognized below.
    const WindowMode previous = Window().Mode();
    // The window remembers no size between two starts or two modes, so the player's choice is given again.
    const DisplayMode chosen = Stored::HasResolution() ? Stored::GetResolution() : DisplayMode();
    ApplyMode(mode, {chosen.width, chosen.height}, GetRefreshRate(chosen));
    // Must precede the two corrections below: they may call SetResolution, which applies the size
    // in the stored mode.
    Stored::SetFullScreenMode(mode);
    Stored::Save();
    TryFixResolutionWhenSwitchingToExclusiveFullScreen(previous, mode);
    EnsureCurrentResolutionSupported(mode);
    RefreshDisplayMonitorSnapshot();
}

void DisplaySetting::TryFixResolutionWhenSwitchingToExclusiveFullScreen(WindowMode previousMode,
                                                                        WindowMode currentMode) {
    if (currentMode != WindowMode::ExclusiveFullScreen || previousMode == currentMode) return;
    // A choice of 1280x1024 (1.25) doesn't fit a 16:9 display and gives way to the largest size
    // that does.
    if (HasAspect(Stored::GetResolution(), GetCurrentMainWindowDisplayAspect())) return;
    if (const auto available = GetAvailableResolutions(currentMode); !available.empty())
        SetResolution(available.front());
}

// A choice of 2560x1440 on a monitor that offers at most 1920x1080 is replaced by 1920x1080. When
// the choice is offered, or nothing is, the window isn't touched.
void DisplaySetting::EnsureCurrentResolutionSupported(WindowMode mode) {
    const std::vector<DisplayMode> available = GetAvailableResolutions(mode);
    if (!available.empty() && FindResolutionIndex(available, Stored::GetResolution()) < 0)
        SetResolution(available.front());
}

void DisplaySetting::SetResolution(const DisplayMode& resolution) {
    if (IsMobilePlatform() || resolution.width < 1 || resolution.height < 1) return;
    ApplyMode(Stored::GetFullScreenMode(), {resolution.width, resolution.height}, GetRefreshRate(resolution));
    Stored::SetResolution(resolution);
    Stored::Save();
    RefreshDisplayMonitorSnapshot();
}

void DisplaySetting::SetVSync(bool isEnabled) {
    Window().SetSyncCount(isEnabled);
    Stored::SetVSyncEnabled(isEnabled);
    // Comes after the sync count is set, because the frame rate depends on it.
    SetTargetFrameRate(Stored::GetFrameType());
}

void DisplaySetting::SetTargetFrameRate(FrameType option) {
    // While vertical sync is on, the window gets −1 instead of a rate. The option is stored all
    // the same, so it takes effect again when sync is turned off.
    Window().SetTargetFrameRate(Window().SyncCount() != 0 ? -1 : static_cast<std::int32_t>(option));
    Stored::SetFrameType(option);
    // This also flushes the sync choice, which SetVSync leaves to this call.
    Stored::Save();
}

void DisplaySetting::RefreshDisplaySettingUI(WindowMode mode) const {
    if (auto* list = World().FindFirst<InitializeDropdownWithResolution>(true)) list->RefreshByMode(mode);
}

// ---- watching the monitor

DisplaySetting::MonitorSnapshot DisplaySetting::LookAtMonitor() const {
    return {GetCurrentMainWindowDisplaySize(), Stored::GetFullScreenMode(), Window().SupportedModes()};
}

void DisplaySetting::RefreshDisplayMonitorSnapshot() {
    // Taken after a change has been applied, so that the next check compares with the new state.
    last_ = LookAtMonitor();
    // At the start the adapter is still to come, and then looks for itself.
    if (WasStarted()) ScreenAspectAdapter::RefreshNow();
}

void DisplaySetting::OnUpdate() {
    // Unscaled, so the check goes on while the game's time is stopped or slowed.
    monitorCheckTimer_ += Clock().UnscaledDelta();
    if (IsMobilePlatform() || monitorCheckTimer_ < MonitorCheckInterval) return;
    monitorCheckTimer_ = 0;
    if (LookAtMonitor() != last_) OnMonitorChanged();
}

void DisplaySetting::OnApplicationFocus(bool hasFocus) {
    if (!hasFocus || IsMobilePlatform()) return;
    // Starts the interval anew, since the work of a check is done right here.
    monitorCheckTimer_ = 0;
    OnMonitorChanged();
}

void DisplaySetting::OnMonitorChanged() {
    // The order matters: the resolution is corrected first, the list then shows the corrected one,
    // and the snapshot takes in the result.
    EnsureCurrentResolutionSupported(Stored::GetFullScreenMode());
    RefreshDisplaySettingUI(Stored::GetFullScreenMode());
    RefreshDisplayMonitorSnapshot();
}

}  // namespace game
