#include "diagnostics/bug_report/bug_report_settings.h"
#include "diagnostics/bug_report/bug_reporter.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/ui/pointer/pointer_handlers.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
#include "presentation/audio/audio_manager.h"
#include "ui/tooltips/mobile_tooltip_interaction.h"

namespace game {

// Starts a report; a build without an address for reports doesn't show it. Under the pointer its text lights
// up, and a bubble says what will be sent. A finger is never over it without pressing: its first tap leaves
// the bubble standing, and only the second one sends.
class BugReporterButton : public Component, public PointerEnterHandler, public PointerExitHandler {
public:
    Color highlightColor{1, 0.95f, 0.6f, 1};
    float highlightScale = 1.08f;
    // None: the first one of the loaded scenes.
    Ref<BugReporter> bugReporter;
    // None: the child "Bubble".
    Ref<SceneObject> bubble;

    void OnCreate() override {
        const BugReportSettings settings = BugReportSettings::Read();
        if (settings.serverUrl.empty() && settings.chineseFeedbackFormUrl.empty() &&
            settings.globalFeedbackFormUrl.empty())
            return Object().SetActive(false);
        Get<Button>().clicked.listeners.Add(this, &BugReporterButton::OnClick);
        if (!bubble) bubble = Object().FindChild("Bubble");
        SetBubbleVisible(false);
        label_ = Object().TryGetBelow<Label>(true);
        if (!label_) return;
        normalColor_ = label_->Color();
        normalScale_ = label_->Transform().LocalScale();
    }

    void OnPointerEnter(PointerEvent*) override {
        Audio::AudioManager::Instance().PlayOneShotSFX(Audio::AudioKey::_SFX_Interact_MouseHover);
        isPointerInside_ = true;
        SetAnnounced(true);
    }

    void OnPointerExit(PointerEvent*) override {
        isPointerInside_ = false;
        if (!MobileTooltipInteraction::IsPinned(this)) SetAnnounced(false);
    }

    // A touch elsewhere says no.
    void OnLateUpdate() override {
        if (!isPointerInside_ && !MobileTooltipInteraction::IsPinned(this)) hasAsked_ = false;
    }

    void OnDisable() override {
        if (MobileTooltipInteraction::IsPinned(this)) MobileTooltipInteraction::CancelGesture();
        hasAsked_ = isPointerInside_ = false;
        SetAnnounced(false);
    }

private:
    // Whether a tap may send. The touch of an answering tap has unpinned the bubble already.
    bool IsAnswer() {
        if (MobileTooltipInteraction::Toggle(this, [self = Ref(this)] {
                if (self) self->SetAnnounced(false);
            })) {
            hasAsked_ = true;
            SetAnnounced(true);
            return false;
        }
        return std::exchange(hasAsked_, false);
    }

    void OnClick() {
        Audio::AudioManager::Instance().PlayOneShotSFX(Audio::AudioKey::_SFX_Interact_OnButtonClick);
        if (MobileTooltipInteraction::Enabled() && !IsAnswer()) return;
        if (!bugReporter) bugReporter = World().FindFirst<BugReporter>();
        if (!bugReporter) return GameLog::LogError("BugReporterButton 未找到 BugReporter，无法提交 Bug 反馈");
        bugReporter->ReportBug();
    }

    void SetAnnounced(bool isAnnounced) {
        SetBubbleVisible(isAnnounced);
        SetHighlight(isAnnounced);
    }

    void SetBubbleVisible(bool isVisible) {
        if (bubble) bubble->SetActive(isVisible);
    }

    void SetHighlight(bool isOn) {
        if (!label_) return;
        label_->SetColor(isOn ? highlightColor : normalColor_);
        label_->Transform().SetLocalScale(isOn ? normalScale_ * highlightScale : normalScale_);
    }

    bool isPointerInside_ = false, hasAsked_ = false;
    Ref<Label> label_;
    Color normalColor_;
    Vector3 normalScale_;
};

REGISTER_TYPE(BugReporterButton)
    .Field("highlightColor", &BugReporterButton::highlightColor)
    .Field("highlightScale", &BugReporterButton::highlightScale)
    .Field("bugReporter", &BugReporterButton::bugReporter)
    .Field("bubble", &BugReporterButton::bubble);
MAY_STAY_EMPTY(BugReporterButton, "bubble", "bugReporter");

}  // namespace game
