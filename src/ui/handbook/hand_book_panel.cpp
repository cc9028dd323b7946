#include "ui/handbook/hand_book_panel.h"

#include "camp/rescue/in_run_event_persistence.h"
#include "economy/shop_item_pool.h"
#include "engine/registry/register.h"
#include "engine/scene/process_hooks.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/widgets/button.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "field/grid/input/key_board_manager.h"
#include "meta/enemy_handbook_progress.h"
#include "presentation/audio/audio_manager.h"
#include "run/loop/level_manager.h"
#include "run/loop/time_manager.h"
#include "ui/tooltips/tooltip_manager.h"
#include "ui/widgets/motion/closing_window.h"

namespace game {

REGISTER_TYPE(HandBookPanel)
    .Field("content", &HandBookPanel::content)
    .Field("bg", &HandBookPanel::bg)
    .Field("closeButton", &HandBookPanel::closeButton)
    .Field("animationDuration", &HandBookPanel::animationDuration)
    .Field("openEase", &HandBookPanel::openEase)
    .Field("closeEase", &HandBookPanel::closeEase)
    .Operation("Close", &HandBookPanel::Close);
REGISTER_TYPE(HandbookBtn);

Event<bool> HandBookPanel::OnHandbookStateChanged;

namespace {

constexpr const char* kMuffle = "snapshot:/UI_Open_Filter";
// Below this something else holds the game: a window, or a slow motion.
constexpr float kLeastTimeScale = 0.5f;

REGISTER_HOOK(ProcessStage::Reset, "HandBookPanel", [] { HandBookPanel::OnHandbookStateChanged.Clear(); });

}  // namespace

// ---- the window

void HandBookPanel::OnStart() {
    tokenChanges_ = ShopItemPool::TokenStateChanged.Subscribe([this] {
        if (content) content->InvalidateCache(IsOpen() && !content->IsRefreshing());
    });
    RequestCachePrewarm();
}

void HandBookPanel::RequestCachePrewarm() {
    if (!cachePrewarmRoutine_.IsRunning() && !embeddedSelection_)
        cachePrewarmRoutine_ = StartRoutine(PrewarmHandbookCache());
}

Routine HandBookPanel::PrewarmHandbookCache() {
    co_await NextFrame();
    co_await NextFrame();
    // One that is still shrinking away mustn't change its page.
    while (!IsOpen() && content && content->Object().IsActive()) co_await NextFrame();
    if (!IsOpen() && content) content->PrewarmCache();
}

void HandBookPanel::Open() {
    TimeManager* time = TimeManager::TryGetExisting();
    if (IsOpen() || LevelManager::IsRunBeingSettled() || (time && time->IsPaused())) return;
    place_.Enter();
    GameplayInputGate::LockAll(this);
    if (time) time->PauseGame();
    Hide();
    bg->SetActive(true);
    // At its full size, so that the pages can be measured.
    content->Transform().SetLocalScale(Vector3::One());
    content->Object().SetActive(true);
    content->Transform().SetLocalScale({});
    scaleTween_ = ScaleTo(content->Transform(), 1.0f, animationDuration).SetEase(openEase).SetUnscaled();
    Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Interact_BaseInfo_Handbook_Open);
    Audio::AudioManager::Instance().StartSnapshot(kMuffle, 1);
    if (HandbookScript::IsBookSpiritFeatureUnlocked()) EnemyHandbookProgress::MarkHandbookFeatureSeen();
    OnHandbookStateChanged.Raise(true);
}

void HandBookPanel::Close() {
    if (embeddedSelection_) {
        if (const auto cancel = embeddedCancel_) cancel();
        return;
    }
    if (!IsOpen()) return;
    ReleaseGame();
    closedFrame_ = Clock().Frame();
    closing_window::LetClicksThrough(*bg, content->Object());
    scaleTween_.Kill();
    scaleTween_ = ScaleTo(content->Transform(), 0.0f, animationDuration).SetEase(closeEase).SetUnscaled();
    scaleTween_.OnComplete([this] {
        Hide();
        RequestCachePrewarm();
    });
    Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Interact_BaseInfo_Handbook_Close);
    OnHandbookStateChanged.Raise(false);
}

void HandBookPanel::CloseByKey() {
    GameLog::Log("Close HandbookUI");
    Close();
}

bool HandBookPanel::WasClosedThisFrame() const {
    return closedFrame_ == Clock().Frame();
}

void HandBookPanel::ReleaseGame() {
    place_.Leave();
    GameplayInputGate::UnlockAll(this);
    if (TimeManager* time = TimeManager::TryGetExisting()) time->ResumeGame();
    Audio::AudioManager::Instance().StopSnapshot(kMuffle, true);
}

void HandBookPanel::Hide() {
    scaleTween_.Kill();
    content->Object().SetActive(false);
    bg->SetActive(false);
    closing_window::TakeClicks(*bg, content->Object());
}

void HandBookPanel::OnDestroy() {
    scaleTween_.Kill();
    if (IsOpen() && !embeddedSelection_) ReleaseGame();
    place_.Leave();
}

// ---- the pick list

void HandBookPanel::RaiseTooltipsAbove(const SceneObject& host) {
    const TooltipManager* tooltips = TooltipManager::TryGetExisting();
    Canvas* canvas = tooltips ? tooltips->TryGet<Canvas>() : nullptr;
    const Canvas* below = host.TryGetAbove<Canvas>();
    if (!canvas || !below) return;
    tooltipPlace_ = {canvas, canvas->Mode(), canvas->SortingLayer(), canvas->SortingOrder()};
    canvas->SetMode(below->Root().Mode());
    canvas->SetSortingLayer(below->SortingLayer());
    canvas->SetSortingOrder(std::max(below->SortingOrder() + 1, canvas->SortingOrder()));
}

void HandBookPanel::LowerTooltips() {
    const std::optional<CanvasPlace> place = std::exchange(tooltipPlace_, std::nullopt);
    if (!place || !place->canvas) return;
    place->canvas->SetMode(place->mode);
    place->canvas->SetSortingLayer(place->layer);
    place->canvas->SetSortingOrder(place->order);
}

bool HandBookPanel::BeginSelection(SceneObject& host, HandbookScript::Selection selection,
                                   std::function<void()> cancel) {
    if (IsOpen() || !content) return false;
    place_.Enter();
    embeddedSelection_ = true;
    embeddedCancel_ = std::move(cancel);
    cachePrewarmRoutine_.Stop();
    RaiseTooltipsAbove(host);
    Hide();
    content->BeginLoadoutSelection(std::move(selection));
    closeButton->SetActive(false);
    content->Object().SetParent(&host, false);
    const Vector2 room = host.Transform().MakeRect().Size(), own = content->Transform().MakeRect().Size();
    content->Transform().SetLocalScale(Vector3::One() * std::min({1.0f, room.x / own.x, room.y / own.y}));
    content->Object().SetActive(true);
    return true;
}

void HandBookPanel::EndSelection() {
    if (!std::exchange(embeddedSelection_, false)) return;
    place_.Leave();
    embeddedCancel_ = nullptr;
    LowerTooltips();
    // It goes with its host when the scene ends.
    if (!content) return;
    Hide();
    content->EndLoadoutSelection();
    content->Object().SetParent(&Object(), false);
    closeButton->SetActive(true);
    RequestCachePrewarm();
}

// ---- the button

void HandbookBtn::OnEnable() {
    subscriptions_ += Get<Button>().clicked.listeners.Subscribe([this] { Toggle(); });
    for (Event<>* changed :
         {&InRunEventPersistence::PermanentStateChanged, &EnemyHandbookProgress::DiscoveryStateChanged})
        subscriptions_ += changed->Subscribe([this] { RefreshUnlockNotice(); });
    subscriptions_ += InRunEventPersistence::CampIntroductionCompleted.Subscribe(
        [this](const std::string&) { RefreshUnlockNotice(); });
    RefreshUnlockNotice();
}

void HandbookBtn::RefreshUnlockNotice() {
    if (SceneObject* notice = Object().FindChild("UnlockNotice"))
        notice->SetActive(HandbookScript::IsBookSpiritFeatureUnlocked() &&
                          !EnemyHandbookProgress::HasSeenHandbookFeature());
}

void HandbookBtn::OnUpdate() {
    Button& button = Get<Button>();
    if (LevelManager::TryGetExisting()) button.SetInteractable(!LevelManager::IsRunBeingSettled());
    // With a canvas of its own it stands above the shade of the windows that it closes.
    if (Canvas* own = TryGet<Canvas>())
        own->SetOverridesSorting(Clock().TimeScale() == 0 && OpenWindow::IsAny() && OpenWindow::MayMakeWay());
    const KeyBoardManager* keys = KeyBoardManager::TryGetExisting();
    if (!keys || !keys->GetKeyDown(EKeyBoardType::HandBook) || !button.CanBeUsed() ||
        Clock().TimeScale() < kLeastTimeScale)
        return;
    GameLog::LogInfo("HandbookBtn Invoke");
    button.Click();
}

void HandbookBtn::Toggle() {
    HandBookPanel* window = World().FindFirst<HandBookPanel>(true);
    // The same press of the key may just have closed it.
    if (!window || window->WasClosedThisFrame() || LevelManager::IsRunBeingSettled()) return;
    // Time runs on behind some, so nothing else would hold the handbook back; but beneath it they would still
    // hear the keys, and buy or set out unseen.
    if (!OpenWindow::MayMakeWay()) return;
    const bool closesAnother = OpenWindow::IsAny();
    OpenWindow::CloseAll();
    if (closesAnother || Clock().TimeScale() >= kLeastTimeScale) window->Toggle();
}

void HandbookBtn::OnPointerEnter(PointerEvent*) {
    if (Get<Button>().CanBeUsed())
        Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Interact_MouseHover);
}

}  // namespace game
