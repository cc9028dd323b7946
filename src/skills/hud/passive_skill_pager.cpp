#include "skills/hud/passive_skill_pager.h"

#include "core/logging/game_log.h"
#include "engine/base/numbers.h"
#include "engine/registry/register.h"
#include "engine/scene/rect_transform.h"
#include "engine/scene/world.h"
#include "engine/ui/canvas/points.h"
#include "engine/ui/layout/layouts.h"
#include "engine/ui/layout/line_layout.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
#include "skills/hud/skill_item_ui.h"

namespace game {

REGISTER_TYPE(PassiveSkillPager)
    .Field("viewport", &PassiveSkillPager::viewport)
    .Field("pagesRoot", &PassiveSkillPager::pagesRoot)
    .Field("itemStagingRoot", &PassiveSkillPager::itemStagingRoot)
    .Field("nextPageButton", &PassiveSkillPager::nextPageButton)
    .Field("pageText", &PassiveSkillPager::pageText)
    .Field("backdrop", &PassiveSkillPager::backdrop)
    .Field("fallbackItemHeight", &PassiveSkillPager::fallbackItemHeight)
    .Field("slideDuration", &PassiveSkillPager::slideDuration)
    .Field("slideEase", &PassiveSkillPager::slideEase)
    .Field("nextPageButtonDistanceToLastSkill", &PassiveSkillPager::nextPageButtonDistanceToLastSkill);

namespace {

// A page that is meant to hold five must not hold four because of a rounding.
constexpr float SizeEpsilon = 0.01f;
constexpr Vector2 kTopLeft{0, 1};

RectTransform& RectOf(SceneObject& object) {
    return object.Transform().MakeRect();
}

}  // namespace

void PassiveSkillPager::OnEnable() {
    MarkLayoutDirty();
    if (nextPageButton)
        subscriptions_ += nextPageButton->clicked.listeners.Subscribe(this, &PassiveSkillPager::ShowNextPage);
    if (viewport)
        subscriptions_ += RectOf(*viewport).sizeChanged.Subscribe(this, &PassiveSkillPager::MarkLayoutDirty);
}

void PassiveSkillPager::OnDisable() {
    subscriptions_.Clear();
    _slideSequence.Kill();
}

void PassiveSkillPager::OnLateUpdate() {
    if (_isLayoutDirty && HasReferences()) Rebuild();
}

bool PassiveSkillPager::HasReferences() const {
    if (viewport && pagesRoot && itemStagingRoot) return true;
    GameLog::LogError("PassiveSkillPager 缺少必要引用。", this);
    return false;
}

void PassiveSkillPager::Refresh(std::span<const Ref<SkillItemUI>> items) {
    if (!HasReferences()) return;
    _cachedItems.assign(items.begin(), items.end());
    MarkLayoutDirty();
}

void PassiveSkillPager::Rebuild() {
    _slideSequence.Kill();
    std::erase_if(_cachedItems, [](const auto& item) { return !item || item->Object().IsDoomed(); });
    for (const Ref<SkillItemUI>& item : _cachedItems) item->Object().SetParent(itemStagingRoot.Get(), false);

    const Vector2 item = MeasureItem();
    const float rootWidth = RectOf(*pagesRoot).Size().x;
    const Vector2 pageSize{rootWidth > 0 ? rootWidth : item.x, PageHeight()};
    RectOf(*pagesRoot).SetAll({0, 0}, kTopLeft, kTopLeft, {}, {pageSize.x, 0});
    const std::int32_t itemsPerPage = std::max(1, FloorToInt((pageSize.y + SizeEpsilon) / item.y));
    const auto itemCount = static_cast<std::int32_t>(_cachedItems.size());
    SetPageCount((itemCount + itemsPerPage - 1) / itemsPerPage);
    _currentPageIndex = Clamp(_currentPageIndex, 0, std::max(PageCount() - 1, 0));

    for (std::size_t i = 0; i < _cachedItems.size(); ++i)
        _cachedItems[i]->Object().SetParent(_pages[i / static_cast<std::size_t>(itemsPerPage)].Get(), false);
    for (const Ref<SceneObject>& page : _pages) {
        RectOf(*page).SetAll(kTopLeft, kTopLeft, kTopLeft, {}, pageSize);
        Layouts::RebuildNow(*page);
    }
    PositionPages();
    UpdateButtonState(PageCount());
    PlaceButtonAndBackdrop(static_cast<float>(std::min(itemCount, itemsPerPage)) * item.y);
    _isLayoutDirty = false;
}

Vector2 PassiveSkillPager::MeasureItem() const {
    for (const Ref<SkillItemUI>& item : _cachedItems) {
        Vector2 size = RectOf(item->Object()).Size();
        if (size.x <= 0) size.x = Layouts::PreferredSize(item->Object(), LayoutAxis::Horizontal);
        if (size.y <= 0) size.y = Layouts::PreferredSize(item->Object(), LayoutAxis::Vertical);
        if (size.x > 0 && size.y > 0) return size;
    }
    return {fallbackItemHeight, fallbackItemHeight};
}

float PassiveSkillPager::PageHeight() const {
    for (SceneObject* measure : {viewport.Get(), pagesRoot.Get()})
        if (const float height = RectOf(*measure).Size().y; height > 0) return height;
    return fallbackItemHeight;
}

void PassiveSkillPager::SetPageCount(std::int32_t count) {
    for (; PageCount() > count; _pages.pop_back()) World().DestroyNow(*_pages.back());
    while (PageCount() < count) {
        SceneObject& page = pagesRoot->AddChild(Format("Page_{0}", PageCount()));
        page.SetLayer(pagesRoot->Layer());
        page.Add<VerticalLayout>([](VerticalLayout& column) {
            column.SetExpandsWidth(false);
            column.SetExpandsHeight(false);
        });
        _pages.emplace_back(page);
    }
}

void PassiveSkillPager::PositionPages() {
    std::int32_t offset = -_currentPageIndex;
    for (const Ref<SceneObject>& page : _pages)
        RectOf(*page).SetAnchoredPosition({0, static_cast<float>(-offset++) * PageHeight()});
}

void PassiveSkillPager::UpdateButtonState(std::int32_t pageCount) {
    if (pageText) pageText->SetText(Format("{0}/{1}", _currentPageIndex + 1, pageCount));
    if (!nextPageButton) return;
    nextPageButton->Object().SetActive(pageCount > 1);
    nextPageButton->SetInteractable(pageCount > 1);
}

void PassiveSkillPager::PlaceButtonAndBackdrop(float firstPageLength) {
    if (backdrop) {
        backdrop->SetActive(firstPageLength > 0);
        // It reaches as far past the last slot as it does past the first.
        RectTransform& plate = RectOf(*backdrop);
        const float margin =
            BoundsIn(RectOf(*viewport), plate).Max().y - RectOf(*viewport).LocalRect().Max().y;
        plate.SetHeight(firstPageLength + 2 * margin);
    }
    if (!nextPageButton) return;
    engine::Transform& button = nextPageButton->Transform();
    const float top = BoundsIn(RectOf(button.Parent()->Object()), RectOf(*viewport)).Max().y;
    Vector3 place = button.LocalPosition();
    place.y = top - firstPageLength + nextPageButtonDistanceToLastSkill;
    button.SetLocalPosition(place);
}

void PassiveSkillPager::ShowNextPage() {
    if (_slideSequence.IsActive() || PageCount() < 2) return;
    const std::int32_t nextIndex = (_currentPageIndex + 1) % PageCount();
    SceneObject& current = *_pages[static_cast<std::size_t>(_currentPageIndex)];
    SceneObject& next = *_pages[static_cast<std::size_t>(nextIndex)];
    RectOf(current).SetAnchoredPosition({});
    RectOf(next).SetAnchoredPosition({0, -PageHeight()});
    if (nextPageButton) nextPageButton->SetInteractable(false);
    _slideSequence =
        Sequence()
            .Append(AnchoredMoveYTo(current.Transform(), PageHeight(), slideDuration).SetEase(slideEase))
            .Join(AnchoredMoveYTo(next.Transform(), 0, slideDuration).SetEase(slideEase))
            .SetUnscaled()
            .SetTarget(*this)
            .OnComplete([this, nextIndex] {
                _currentPageIndex = nextIndex;
                PositionPages();
                UpdateButtonState(PageCount());
            });
}

}  // namespace game
