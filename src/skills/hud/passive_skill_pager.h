#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"
#include "engine/tween/tween.h"

#include <span>

namespace engine {
class Button;
class Label;
}  // namespace engine

namespace game {

class SkillItemUI;

// Lays the slots of passive skills out in pages of one column, and slides from page to page.
class PassiveSkillPager : public Component {
public:
    // What is seen; its height is the height of a page.
    Ref<SceneObject> viewport;
    Ref<SceneObject> pagesRoot;
    // Where new slots are made and wait for their page.
    Ref<SceneObject> itemStagingRoot;
    Ref<Button> nextPageButton;
    // "2/5": how many pages there are, and which of them is seen.
    Ref<Label> pageText;
    // The plate behind the column; it is as long as the first page.
    Ref<SceneObject> backdrop;
    float fallbackItemHeight = 76;
    float slideDuration = 0.2f;
    Ease slideEase = Ease::OutCubic;
    float nextPageButtonDistanceToLastSkill = 13;

    SceneObject* StagingRoot() const { return itemStagingRoot.Get(); }
    // Takes the slots in the order in which they are shown. The pages are made in the next late step.
    void Refresh(std::span<const Ref<SkillItemUI>> items);
    void MarkLayoutDirty() { _isLayoutDirty = true; }
    // After the last page comes the first.
    void ShowNextPage();
    void UpdateButtonState(std::int32_t pageCount);
    std::int32_t PageCount() const { return static_cast<std::int32_t>(_pages.size()); }

    void OnEnable() override;
    void OnLateUpdate() override;
    void OnDisable() override;

private:
    bool HasReferences() const;
    void Rebuild();
    Vector2 MeasureItem() const;
    float PageHeight() const;
    void SetPageCount(std::int32_t count);
    void PositionPages();
    void PlaceButtonAndBackdrop(float firstPageLength);

    std::vector<Ref<SceneObject>> _pages;
    std::vector<Ref<SkillItemUI>> _cachedItems;
    Tween _slideSequence;
    std::int32_t _currentPageIndex = 0;
    bool _isLayoutDirty = true;
    SubscriptionBag subscriptions_;
};

}  // namespace game
