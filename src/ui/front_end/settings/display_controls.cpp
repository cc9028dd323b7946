/*
 * Ties the dropdowns and toggles of the display page to DisplaySetting and to the stored
 * preferences. Stored values are put into the widgets without notice, so showing a setting doesn't
 * apply it again. A choice in the mode dropdown goes to DisplaySetting, which stores it, and comes
 * back through RefreshDisplaySettingUI to rebuild the resolution list. The perspective toggle
 * writes its preference itself and tells the camera.
 */
#include "ui/front_end/settings/display_controls.h"

#include "core/language/localization_kit.h"
#include "engine/language/language.h"
#include "engine/registry/register.h"
#include "engine/storage/preferences.h"
#include "engine/ui/widgets/toggle.h"
#include "presentation/audio/audio_manager.h"
#include "presentation/camera/camera_controller.h"

namespace game {

REGISTER_TYPE(InitializeDropdownWithResolution);
REGISTER_TYPE(InitializeDropdownWithFullScreenMode);
REGISTER_TYPE(InitializeDropdownWithFPS);
REGISTER_TYPE(VsyncToggle);
REGISTER_TYPE(FixedPerspectiveToggle);

namespace {

constexpr std::string_view kFixedPerspectiveKey = "FixedPerspective";
// By ScreenMode.
constexpr std::string_view kModeKeys[] = {"ExclusiveFullScreen", "FullScreenWindow", "Windowed"};

// Null when the world has none, so callers test the result before using it.
DisplaySetting* FindDisplaySetting() {
    return World::Current().FindFirst<DisplaySetting>();
}

}  // namespace

void InitializeDropdownWithResolution::OnStart() {
    displaySetting_ = FindDisplaySetting();
    List().valueChanged.listeners.Add(this, [this](std::int32_t index) {
        // The index of a row is a position in resolutions_, so options and vector must be filled
        // together, as RefreshByMode does.
        if (displaySetting_ && index >= 0 && index < std::ssize(resolutions_))
            displaySetting_->SetResolution(resolutions_[static_cast<std::size_t>(index)]);
    });
    RefreshByMode(DisplayPreferences::GetFullScreenMode());
    SetupItemPointerDownAudio();
}

void InitializeDropdownWithResolution::RefreshByMode(WindowMode mode) {
    if (!displaySetting_) return;
    List().SetInteractable(DisplaySetting::ShouldShowResolution(mode));
    // A mode without a choice of resolution leaves the greyed list with its former rows.
    if (!List().InteractableSelf()) return;
    resolutions_ = displaySetting_->GetAvailableResolutions(mode);
    // Must be set before the two calls that read it: one adds this size to the rows, the other
    // ticks it.
    shown_ = displaySetting_->GetResolutionInUse();
    AddResolutionInUse();
    std::vector<std::string> names;
    for (const DisplayMode& size : resolutions_) names.push_back(Format("{0}x{1}", size.width, size.height));
    List().SetOptions(names);
    TickResolutionInUse();
}

void InitializeDropdownWithResolution::TickResolutionInUse() const {
    // An index of −1 becomes row 0. That happens when the size in use has no width and so was not
    // added.
    const std::int32_t index = std::max(0, DisplaySetting::FindResolutionIndex(resolutions_, shown_));
    // This runs each frame while the list is closed, so the widget is touched only when the tick
    // is on the wrong row.
    if (List().Value() != index) List().SetValueWithoutNotice(index);
}

// A window may have any size. If another one were ticked, choosing that would change nothing.
void InitializeDropdownWithResolution::AddResolutionInUse() {
    if (shown_.width < 1 || DisplaySetting::FindResolutionIndex(resolutions_, shown_) >= 0) return;
    const auto areaOf = [](const DisplayMode& size) { return std::int64_t{size.width} * size.height; };
    // The rows run from the largest area to the smallest, and this keeps that order: 1600x900
    // (1,440,000) goes between 1920x1080 (2,073,600) and 1280x720 (921,600).
    resolutions_.insert(std::ranges::upper_bound(resolutions_, areaOf(shown_), std::greater(), areaOf),
                        shown_);
}

// A window takes its size some frames after its mode, another one when somebody drags its edge, and none
// where the desktop decides.
void InitializeDropdownWithResolution::OnUpdate() {
    DropdownInitializer::OnUpdate();
    // An open list isn't rebuilt under the player's pointer.
    if (!displaySetting_ || List().IsExpanded()) return;
    const DisplayMode inUse = displaySetting_->GetResolutionInUse();
    if (inUse.width != shown_.width || inUse.height != shown_.height)
        RefreshByMode(DisplayPreferences::GetFullScreenMode());
    else
        TickResolutionInUse();
}

void InitializeDropdownWithFullScreenMode::OnStart() {
    const Ref<DisplaySetting> display = FindDisplaySetting();
    if (!display) {
        GameLog::LogError("DisplaySetting 未找到，全屏模式下拉被禁用");
        return SetEnabled(false);
    }
    RefreshOptions();
    List().valueChanged.listeners.Add(this, [display](std::int32_t index) {
        // Rows stand in the order of ScreenMode, so the index is the mode itself; kModeKeys and
        // the enum must change together.
        const WindowMode mode = DisplayPreferences::ToFullScreenMode(static_cast<ScreenMode>(index));
        display->SetFullScreenMode(mode);
        // Comes after the mode is stored, because the resolution list reads the stored mode to
        // find the size in use.
        display->RefreshDisplaySettingUI(mode);
    });
    // The rows are translated texts, so they are filled again when the language changes.
    Language::Shared().selectedLocaleChanged.Add(this, [this](const Locale*) { RefreshOptions(); });
    SetupItemPointerDownAudio();
}

void InitializeDropdownWithFullScreenMode::RefreshOptions() const {
    std::vector<std::string> names;
    for (const std::string_view key : kModeKeys)
        names.push_back(LocalizationKit::GetLocalizedText("UI_Setting", key));
    List().SetOptions(names);
    List().SetValueWithoutNotice(
        static_cast<std::int32_t>(DisplayPreferences::ToScreenMode(DisplayPreferences::GetFullScreenMode())));
}

void InitializeDropdownWithFPS::OnStart() {
    List().SetOptions(std::vector<std::string>{"60", "30"});
    // The comparison serves as the index: 30 gives row 1, anything else row 0, so a stored 45
    // shows as 60.
    List().SetValueWithoutNotice(DisplayPreferences::GetFrameType() == FrameType::Fps30);
    List().valueChanged.listeners.Add(this, [](std::int32_t index) {
        if (DisplaySetting* display = FindDisplaySetting())
            display->SetTargetFrameRate(index == 0 ? FrameType::Fps60 : FrameType::Fps30);
    });
    SetupItemPointerDownAudio();
}

void VsyncToggle::OnCreate() {
    Toggle& toggle = Get<Toggle>();
    // Set before the listener is added and without notice, so building the page neither plays the
    // sound nor applies the setting.
    toggle.SetOnWithoutNotice(DisplayPreferences::GetVSyncEnabled());
    toggle.valueChanged.listeners.Add(this, [](bool isOn) {
        Audio::AudioManager::Instance().PlayCheckBoxSFX(isOn);
        if (DisplaySetting* display = FindDisplaySetting()) display->SetVSync(isOn);
    });
}

void FixedPerspectiveToggle::OnCreate() {
    Toggle& toggle = Get<Toggle>();
    toggle.SetOnWithoutNotice(Preferences::Shared().GetInt(kFixedPerspectiveKey) == 1);
    toggle.valueChanged.listeners.Add(this, [](bool isOn) {
        Audio::AudioManager::Instance().PlayCheckBoxSFX(isOn);
        Preferences::Shared().SetInt(kFixedPerspectiveKey, isOn);
        Preferences::Shared().Flush();
        // Without a camera only the preference changes.
        if (auto* camera = CameraController::TryGetExisting()) camera->ApplyFixedPerspectiveSetting();
    });
}

}  // namespace game
