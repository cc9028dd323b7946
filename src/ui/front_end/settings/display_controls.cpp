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

DisplaySetting* FindDisplaySetting() {
    return World::Current().FindFirst<DisplaySetting>();
}

}  // namespace

void InitializeDropdownWithResolution::OnStart() {
    displaySetting_ = FindDisplaySetting();
    List().valueChanged.listeners.Add(this, [this](std::int32_t index) {
        if (displaySetting_ && index >= 0 && index < std::ssize(resolutions_))
            displaySetting_->SetResolution(resolutions_[static_cast<std::size_t>(index)]);
    });
    RefreshByMode(DisplayPreferences::GetFullScreenMode());
    SetupItemPointerDownAudio();
}

void InitializeDropdownWithResolution::RefreshByMode(WindowMode mode) {
    if (!displaySetting_) return;
    List().SetInteractable(DisplaySetting::ShouldShowResolution(mode));
    if (!List().InteractableSelf()) return;
    resolutions_ = displaySetting_->GetAvailableResolutions(mode);
    std::vector<std::string> names;
    for (const DisplayMode& size : resolutions_) names.push_back(Format("{0}x{1}", size.width, size.height));
    List().SetOptions(names);
    ShowResolutionInUse();
}

// A list that ticks another size than the window's can't give it: a choice of what is ticked changes nothing.
void InitializeDropdownWithResolution::ShowResolutionInUse() const {
    const std::int32_t index =
        std::max(0, DisplaySetting::FindResolutionIndex(resolutions_, displaySetting_->GetResolutionInUse()));
    if (List().Value() != index) List().SetValueWithoutNotice(index);
}

// A window takes its size some frames after its mode.
void InitializeDropdownWithResolution::OnUpdate() {
    DropdownInitializer::OnUpdate();
    if (displaySetting_) ShowResolutionInUse();
}

void InitializeDropdownWithFullScreenMode::OnStart() {
    const Ref<DisplaySetting> display = FindDisplaySetting();
    if (!display) {
        GameLog::LogError("DisplaySetting 未找到，全屏模式下拉被禁用");
        return SetEnabled(false);
    }
    RefreshOptions();
    List().valueChanged.listeners.Add(this, [display](std::int32_t index) {
        const WindowMode mode = DisplayPreferences::ToFullScreenMode(static_cast<ScreenMode>(index));
        display->SetFullScreenMode(mode);
        display->RefreshDisplaySettingUI(mode);
    });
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
    List().SetValueWithoutNotice(DisplayPreferences::GetFrameType() == FrameType::Fps30);
    List().valueChanged.listeners.Add(this, [](std::int32_t index) {
        if (DisplaySetting* display = FindDisplaySetting())
            display->SetTargetFrameRate(index == 0 ? FrameType::Fps60 : FrameType::Fps30);
    });
    SetupItemPointerDownAudio();
}

void VsyncToggle::OnCreate() {
    Toggle& toggle = Get<Toggle>();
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
        if (auto* camera = CameraController::TryGetExisting()) camera->ApplyFixedPerspectiveSetting();
    });
}

}  // namespace game
