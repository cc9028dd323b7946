/*
 * Plays a full-screen advice splash at most once to its end per session, and keeps a footer line
 * placed inside the visible part of the title. PlayOnce drives the splash: it loads the prefab,
 * lets a guard object lock gameplay input, then waits through fade in, reading time and fade out.
 * Two flags shared by the whole file let concurrent callers wait for each other and are cleared by
 * the reset hook. The footer works apart from this and computes its rectangle anew on each late
 * update.
 */
#include "ui/front_end/start/healthy_gaming_splash.h"

#include "engine/content/assets.h"
#include "engine/content/instantiate.h"
#include "engine/registry/register.h"
#include "engine/render/camera.h"
#include "engine/scene/process_hooks.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/canvas/points.h"
#include "engine/ui/text/label.h"
#include "engine/window/screen.h"
#include "field/grid/input/gameplay_input_gate.h"

namespace game {

using Splash = HealthyGamingSplash;

REGISTER_TYPE(HealthyGamingSplash)
    .Field("textGroup", &Splash::textGroup)
    .Field("safeArea", &Splash::safeArea)
    .Field("message", &Splash::message)
    .Field("fadeInDuration", &Splash::fadeInDuration)
    .Field("readingDuration", &Splash::readingDuration)
    .Field("fadeOutDuration", &Splash::fadeOutDuration);
REGISTER_TYPE(MainMenuHealthAdvice);

namespace {

constexpr float kFooterHeight = 36, kFooterSideMargin = 24, kFooterBottomMargin = 12;

// hasPlayed is set after the last fade, so a showing that was stopped midway leaves it false and
// the next call plays again.
bool hasPlayed = false, isPlaying = false;

REGISTER_HOOK(ProcessStage::Reset, "HealthyGamingSplash", Splash::ResetSession);

// The splash on the screen; it goes also when its routine is stopped.
class Showing {
public:
    explicit Showing(Splash& view) : view_(view), locker_(&view) {
        isPlaying = true;
        GameplayInputGate::LockAll(locker_);
    }
    Showing(const Showing&) = delete;
    ~Showing() {
        GameplayInputGate::UnlockAll(locker_);
        isPlaying = false;
        // The view may already be gone here, for example with its scene, hence the test.
        if (view_) view_->World().Destroy(view_->Object());
    }

private:
    Ref<Splash> view_;
    Locker locker_;
};

void Centre(Label& label) {
    label.SetHorizontal(HorizontalAlign::Center);
    label.SetVertical(VerticalAlign::Middle);
    label.SetMargins({});
}

// Converts two opposite corners, so the size comes out in the units of space. When either corner
// fails, local stays unwritten.
bool TryToLocal(const RectTransform& space, const Rect& pixels, Camera* camera, Rect& local) {
    Vector2 low, high;
    if (!ScreenToLocal(space, {pixels.x, pixels.y}, camera, low) ||
        !ScreenToLocal(space, {pixels.x + pixels.width, pixels.y + pixels.height}, camera, high))
        return false;
    local = {low.x, low.y, high.x - low.x, high.y - low.y};
    return true;
}

}  // namespace

void Splash::ResetSession() {
    hasPlayed = isPlaying = false;
}

Routine Splash::PlayOnce() {
    while (isPlaying) co_await NextFrame();
    // A caller that waited above ends here if the other showing finished, and plays the splash
    // itself if that one was stopped.
    if (hasPlayed) co_return;
    const Ref<Splash> original = Load<Splash>(PrefabPath);
    if (!original) {
        GameLog::LogError("健康游戏忠告开屏预制体缺失：Prefabs/UI/HealthyGamingSplash");
        co_return;
    }
    Splash& view = Instantiate(*original);
    const Showing showing(view);
    co_await view.FadeText(0, 1, view.fadeInDuration);
    co_await RealDelay(view.readingDuration);
    co_await view.FadeText(1, 0, view.fadeOutDuration);
    // Set before showing is destroyed at the closing brace, so a waiting caller that sees
    // isPlaying false also sees this flag.
    hasPlayed = true;
}

Routine Splash::FadeText(float from, float to, float duration) {
    textGroup->SetAlpha(from);
    // A duration of zero skips the loop, and with it the division, and jumps to the end value.
    for (float elapsed = 0; elapsed < duration;) {
        elapsed += Clock().UnscaledDelta();
        textGroup->SetAlpha(Lerp(from, to, SmoothStep(elapsed / duration)));
        co_await NextFrame();
    }
    // The last step can overshoot the duration, so the exact end value is set here.
    textGroup->SetAlpha(to);
}

void Splash::OnCreate() {
    textGroup->SetAlpha(0);
    Centre(*message);
    message->Rect().SetAnchors({0.08f, 0.2f}, {0.92f, 0.9f});
    message->Rect().SetOffsets({}, {});
    FitSafeArea();
}

// The larger notch decides both sides, so that the text stays in the middle.
void Splash::FitSafeArea() {
    if (!safeArea) return;
    const Screen& screen = World().Module<Screen>();
    const Rect safe = screen.SafeArea();
    const Vector2 size = screen.Size();
    // The inset is a share of the screen. With a width of 2000 and a safe area from 100 to 1960,
    // the gaps are 100 and 40, so the inset is 0.05 and the anchors run from 0.05 to 0.95.
    const Vector2 inset{std::max(safe.x, size.x - safe.x - safe.width) / size.x,
                        std::max(safe.y, size.y - safe.y - safe.height) / size.y};
    RectTransform& rect = safeArea->Transform().MakeRect();
    rect.SetAnchors(inset, Vector2::One() - inset);
    rect.SetOffsets({}, {});
}

void MainMenuHealthAdvice::OnCreate() {
    Label& label = Get<Label>();
    label.SetPointerTarget(false);
    Centre(label);
    // Anchors and pivot sit at the bottom middle, and the position set in OnLateUpdate is measured
    // from there.
    label.Rect().SetAnchors({0.5f, 0}, {0.5f, 0});
    label.Rect().SetPivot({0.5f, 0});
}

Rect MainMenuHealthAdvice::CalculateFooterRect(const Rect& parent, const Rect& viewport, const Rect& safe) {
    const float centre = viewport.x + viewport.width / 2;
    const float left = std::max({parent.x, viewport.x, safe.x});
    const float right = std::min({parent.x + parent.width, viewport.x + viewport.width, safe.x + safe.width});
    // The nearer edge limits both halves: edges at -900 and 960 around centre 0 give 900 - 24 =
    // 876, a width of 1752. The floor of 0.5 keeps the width at 1 or more when the overlap is too
    // narrow.
    const float half = std::max(0.5f, std::min(centre - left, right - centre) - kFooterSideMargin);
    return {centre - half, std::max({parent.y, viewport.y, safe.y}) + kFooterBottomMargin, 2 * half,
            kFooterHeight};
}

void MainMenuHealthAdvice::OnLateUpdate() {
    const RectTransform* parent = Transform().Parent() ? Transform().Parent()->TryRect() : nullptr;
    if (!parent) return;
    const Screen& screen = World().Module<Screen>();
    Camera* camera = CameraOf(Transform());
    const Rect pixels = camera ? camera->PixelRect() : Rect{0, 0, screen.Size().x, screen.Size().y};
    Rect safe, viewport;
    if (!TryToLocal(*parent, screen.SafeArea(), camera, safe) ||
        !TryToLocal(*parent, pixels, camera, viewport))
        return;
    const Rect around = parent->LocalRect();
    const Rect footer = CalculateFooterRect(around, viewport, safe);
    RectTransform& rect = Transform().MakeRect();
    // Turns the footer's bottom middle into an offset from the parent's bottom middle. For a
    // parent from -960 to 960 and a footer from -876 to 876, x is 0.
    rect.SetAnchoredPosition(
        {footer.x + footer.width / 2 - around.x - around.width / 2, footer.y - around.y});
    rect.SetSizeDelta({footer.width, footer.height});
}

}  // namespace game
