/*
 * Finds out whether the privacy agreement is accepted and, where the game itself must ask, shows
 * the window for it. HasAccepted puts the question to the platform once and keeps the answer, and
 * EnsureAccepted looks at that answer each frame until it is yes. Accept changes the kept answer,
 * which is how the waiting routine learns of it, while Decline quits. The kept answer and the
 * pointer to the open window are shared by the whole process; layout and closing belong to the
 * single window.
 */
#include "ui/front_end/start/privacy_agreement_panel.h"

#include "engine/content/assets.h"
#include "engine/content/instantiate.h"
#include "engine/language/language.h"
#include "engine/platform/links.h"
#include "engine/platform/platform.h"
#include "engine/registry/register.h"
#include "engine/scene/process_hooks.h"
#include "engine/scene/rect_transform.h"
#include "engine/storage/preferences.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/canvas/canvases.h"
#include "engine/ui/pointer/pointer_events.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
#include "engine/ui/widgets/scroll_view.h"
#include "engine/window/screen.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "ui/front_end/start/publisher_settings.h"

namespace game {

using Panel = PrivacyAgreementPanel;

REGISTER_TYPE(PrivacyAgreementPanel)
    .Field("safeArea", &Panel::safeArea)
    .Field("panel", &Panel::panel)
    .Field("panelGroup", &Panel::panelGroup)
    .Field("body", &Panel::body)
    .Field("agreement", &Panel::agreement)
    .Field("chineseAgreement", &Panel::chineseAgreement)
    .Field("scroll", &Panel::scroll)
    .Field("disagreeButton", &Panel::disagreeButton)
    .Field("agreeButton", &Panel::agreeButton);

namespace {

constexpr float kFadeSeconds = 0.2f;
// The screen margin is taken off once per direction, so it covers both sides together.
constexpr float kScreenMargin = 48, kBodyMargin = 24;

Ref<Panel> instance;
bool nativeConsentChecked = false, nativeConsentAccepted = false;

REGISTER_HOOK(ProcessStage::Reset, "PrivacyAgreementPanel", Panel::ResetSession);

ConsentSource& Source() {
    return engine::World::Current().Module<Platform>().Consent();
}

}  // namespace

void Panel::ResetSession() {
    instance = nullptr;
    nativeConsentChecked = nativeConsentAccepted = false;
}

bool Panel::IsOpen() {
    return instance != nullptr;
}

bool Panel::HasAccepted() {
    // Marked as asked before asking, so a read that throws isn't repeated: the answer stays no
    // until Accept or ResetSession changes it.
    if (std::exchange(nativeConsentChecked, true)) return nativeConsentAccepted;
    try {
        // Consent to another version of the agreement doesn't count.
        nativeConsentAccepted = Source().CurrentVersion() == CurrentVersion && Source().HasAccepted();
        if (nativeConsentAccepted) SaveAcceptance();
    } catch (const std::exception& failure) {
        GameLog::LogError(std::string("原生隐私协议状态读取失败，已阻止登录 SDK 初始化：") + failure.what());
    }
    return nativeConsentAccepted;
}

void Panel::SaveAcceptance() {
    Preferences::Shared().SetInt(ConsentKey, CurrentVersion);
    Preferences::Shared().Flush();
}

Routine Panel::EnsureAccepted() {
    if (HasAccepted()) co_return;
    // Without a window the loop below simply keeps waiting, so whatever waits for consent, such as
    // the login, doesn't begin.
    const Ref<SceneObject> window = Source().IsAskedInGame() ? Load<SceneObject>(PrefabPath) : nullptr;
    if (!window) GameLog::LogError("尚未通过原生隐私协议，请退出并从应用图标重新启动。");
    do {
        // A window that was made while the scene was loading may have gone with another scene.
        if (window && !IsOpen()) Instantiate(*window);
        co_await NextFrame();
    } while (!HasAccepted());
}

void Panel::OnCreate() {
    // A second window leaves before it locks input or becomes the instance.
    if (instance && instance != this) return World().Destroy(Object());
    instance = this;
    place_.Enter();
    // Held until OnDestroy unlocks it under the same key.
    GameplayInputGate::LockAll(this);
    agreeButton->clicked.listeners.Add(this, &Panel::Accept);
    disagreeButton->clicked.listeners.Add(this, &Panel::Decline);

    const Locale* locale = Language::Shared().Selected();
    const Ref<TextAsset> text =
        chineseAgreement && locale && locale->language == "zh" ? chineseAgreement : agreement;
    // A text of nothing but blanks and line breaks counts as missing.
    const bool hasText = text && text->Text().find_first_not_of(" \t\r\n") != std::string::npos;
    // Nobody can agree to a text that couldn't be shown; declining stays possible.
    agreeButton->SetInteractable(hasText);
    body->SetText(hasText ? text->Text() : "协议内容加载失败，请退出并重新启动游戏。");
    // Comes after the text is set, because the body's height is measured from it.
    FitLayout();
    panelGroup->SetAlpha(0);
    // Neither button works until FadeIn has finished.
    panelGroup->SetInteractable(false);
    World().Module<PointerEvents>().Select(nullptr);
}

Routine Panel::FadeIn() {
    // The scroll position refers to the laid out height, so the layout is brought up to date
    // first.
    World().Module<Canvases>().UpdateAll();
    scroll->SetVerticalPosition(1);
    for (float elapsed = 0; elapsed < kFadeSeconds; elapsed += Clock().UnscaledDelta()) {
        panelGroup->SetAlpha(elapsed / kFadeSeconds);
        co_await NextFrame();
    }
    panelGroup->SetAlpha(1);
    // An answer given in the meantime keeps the window locked.
    panelGroup->SetInteractable(!closing_);
}

void Panel::OnLateUpdate() {
    const Screen& screen = World().Module<Screen>();
    // FitLayout stores both values, so it runs once per change, for instance when the screen is
    // turned.
    if (screen.SafeArea() != lastSafeArea_ || screen.Size() != lastScreenSize_) FitLayout();
}

void Panel::FitLayout() {
    const Screen& screen = World().Module<Screen>();
    const Rect safe = lastSafeArea_ = screen.SafeArea();
    const Vector2 size = lastScreenSize_ = screen.Size();
    RectTransform& area = safeArea->Transform().MakeRect();
    // Anchors are fractions of the screen: with a width of 2000 and a safe area from 100 to 1900
    // they are 0.05 and 0.95. The zero offsets below make the area fill exactly that part.
    area.SetAnchors({safe.x / size.x, safe.y / size.y},
                    {(safe.x + safe.width) / size.x, (safe.y + safe.height) / size.y});
    area.SetOffsets({}, {});
    // The sizes read from here on depend on the new anchors.
    World().Module<Canvases>().UpdateAll();

    const Vector2 own = panel->Transform().MakeRect().Size();
    // The tighter direction decides. An area of 1000 by 600 and a panel of 800 by 1104 give 1.19
    // and 0.5, so the panel is halved.
    const float fit =
        std::min((area.Size().x - kScreenMargin) / own.x, (area.Size().y - kScreenMargin) / own.y);
    // The panel is never enlarged, and the lower bound also catches a negative fit from an area
    // smaller than the margin.
    panel->Transform().SetLocalScale(Vector3::One() * Clamp(fit, 0.1f, 1.0f));
    const Vector2 view = scroll->ViewRect().Size();
    // At least as tall as the view: for a view of 500, a text of 900 gives 924, while one of 300
    // gives 500.
    body->Rect().SetHeight(std::max(view.y, body->PreferredHeight(view.x) + kBodyMargin));
}

void Panel::Accept() {
    // The button's own switch is off when the text is missing, so a direct call can't accept then
    // either.
    if (closing_ || !agreeButton->InteractableSelf()) return;
    closing_ = true;
    SaveAcceptance();
    // Those who wait would never hear of it if the earlier answer stayed.
    if (Source().IsAskedInGame()) nativeConsentChecked = nativeConsentAccepted = true;
    World().Destroy(Object());
}

void Panel::Decline() {
    // From here on Accept does nothing, and a fade that is still running won't open the group
    // again.
    if (std::exchange(closing_, true)) return;
    panelGroup->SetInteractable(false);
    World().Quit();
}

void Panel::OnPointerClick(PointerEvent* event) {
    // Links answer only after the fade and before the player has decided.
    if (closing_ || !event || !panelGroup->IsInteractable()) return;
    const std::string* link = body->LinkAt(event->position);
    if (link && *link == "eula") OpenLink(PublisherSettings::Get().eulaUrl);
    if (link && *link == "privacy") OpenLink(PublisherSettings::Get().privacyUrl);
}

void Panel::OnDestroy() {
    place_.Leave();
    GameplayInputGate::UnlockAll(this);
    // A surplus window that goes must not clear the pointer to the one still open.
    if (instance == this) instance = nullptr;
}

}  // namespace game
