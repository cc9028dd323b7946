/*
 * Shows one page of scene objects at a time, lets it grow in with a tween and marks its place in a
 * row of dots. A click on either button reaches Turn, which wraps the index around and hands it to
 * ShowPage. That hides every page, shows the wanted one, repaints the dots and tells the listeners
 * last. The dots are copies of a template, made on creation; when the number of pages changes,
 * GenerateIndicators and then UpdateIndicators have to be called again.
 */
#include "ui/widgets/tabs/ui_page_controller.h"

#include "engine/content/instantiate.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"
#include "engine/scene/world.h"
#include "engine/tween/tween.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/pointer/event_trigger.h"
#include "engine/ui/widgets/button.h"
#include "presentation/audio/audio_manager.h"

namespace game {

REGISTER_TYPE(PageData).Field("pageObjects", &PageData::pageObjects);
REGISTER_TYPE(UIPageController)
    .Field("leftButton", &UIPageController::leftButton)
    .Field("rightButton", &UIPageController::rightButton)
    .Field("pages", &UIPageController::pages)
    .Field("zoomDuration", &UIPageController::zoomDuration)
    .Field("zoomScale", &UIPageController::zoomScale)
    .Field("UsePageIndicator", &UIPageController::UsePageIndicator)
    .Field("pageIndicatorParent", &UIPageController::pageIndicatorParent)
    .Field("indicatorTemplate", &UIPageController::indicatorTemplate)
    .Field("currentPageSprite", &UIPageController::currentPageSprite)
    .Field("otherPageSprite", &UIPageController::otherPageSprite)
    .Field("currentPage", &UIPageController::currentPage)
    .Operation("ShowPage", &UIPageController::ShowPage)
    .Operation("ShowPreviousPage", &UIPageController::ShowPreviousPage)
    .Operation("ShowNextPage", &UIPageController::ShowNextPage);

void UIPageController::OnCreate() {
    BindEvents();
    if (!UsePageIndicator) return;
    GenerateIndicators();
    UpdateIndicators();
}

void UIPageController::BindEvents() {
    if (leftButton) leftButton->clicked.listeners.Add(this, &UIPageController::ShowPreviousPage);
    if (rightButton) rightButton->clicked.listeners.Add(this, &UIPageController::ShowNextPage);
    BindHoverAudio(leftButton.Get());
    BindHoverAudio(rightButton.Get());
}

void UIPageController::BindHoverAudio(Button* button) {
    if (!button) return;
    button->Object().GetOrAdd<EventTrigger>().Add(
        PointerEventKind::Enter, [button = Ref(button)](PointerEvent*) {
            // Asked at each entry and not once when bound, so a button that is disabled later
            // falls silent.
            if (button && button->IsInteractable())
                Audio::AudioManager::Instance().PlayOneShotSFX(Audio::AudioKey::_SFX_Interact_MouseHover);
        });
}

// ---- dots

void UIPageController::GenerateIndicators() {
    indicators.clear();
    if (!pageIndicatorParent || !indicatorTemplate) return;
    // From the last child to the first, so the remaining indices hold even if a child leaves its
    // parent at once.
    for (int i = pageIndicatorParent->ChildCount() - 1; i >= 0; --i)
        World().Destroy(pageIndicatorParent->Child(i));
    for (std::size_t i = 0; i < pages.size(); ++i) {
        SceneObject& dot = Instantiate(*indicatorTemplate, *pageIndicatorParent);
        if (auto* image = dot.TryGet<Image>()) indicators.emplace_back(image);
    }
}

void UIPageController::UpdateIndicators() {
    for (std::size_t i = 0; i < indicators.size(); ++i)
        if (indicators[i])
            indicators[i]->SetSprite(static_cast<std::int32_t>(i) == currentPage ? currentPageSprite
                                                                                 : otherPageSprite);
}

// ---- pages

void UIPageController::ShowPage(std::int32_t index) {
    // Checked before anything is hidden, so a bad index leaves the old page in place.
    if (index < 0 || index >= static_cast<std::int32_t>(pages.size())) ThrowOutOfRange("index");
    // All pages are hidden and not just the current one, since several may be active before the
    // first call. The wanted page follows afterwards, so an object that it shares with another
    // page ends up visible.
    for (const PageData& page : pages) SetPageActive(page.pageObjects, false);
    currentPage = index;
    const PageData& shown = pages[static_cast<std::size_t>(index)];
    SetPageActive(shown.pageObjects, true);
    PlayZoomInAnimation(shown.pageObjects);
    if (UsePageIndicator) UpdateIndicators();
    OnPageChanged.Raise(currentPage);
}

void UIPageController::Turn(std::int32_t step) {
    const auto count = static_cast<std::int32_t>(pages.size());
    if (count == 0) return;
    // The count is added because a negative number would leave a negative remainder. With three
    // pages, back from 0 gives (0 + 3 - 1) % 3 = 2, and on from 2 gives (2 + 3 + 1) % 3 = 0.
    ShowPage((currentPage + count + step) % count);
    Audio::AudioManager::Instance().PlayOneShotSFX(Audio::AudioKey::_SFX_Interact_Setting_TurnPage);
}

void UIPageController::SetPageActive(const std::vector<Ref<SceneObject>>& pageObjects, bool isActive) {
    for (const Ref<SceneObject>& object : pageObjects)
        if (object) object->SetActive(isActive);
}

void UIPageController::PlayZoomInAnimation(const std::vector<Ref<SceneObject>>& pageObjects) const {
    for (const Ref<SceneObject>& object : pageObjects) {
        if (!object) continue;
        auto& place = object->Transform();
        // Pages can be turned faster than they grow.
        KillTweens(place, "PageZoom");
        place.SetLocalScale({0.5f, 0.5f, 0.5f});
        // Unscaled, so that pages also grow while the game's clock stands still. The id is the one
        // that KillTweens looks for above.
        ScaleTo(place, zoomScale, zoomDuration).SetEase(Ease::OutBack).SetUnscaled().SetId("PageZoom");
    }
}

}  // namespace game
