#include "ui/handbook/handbook_script.h"

#include "camp/rescue/in_run_event_persistence.h"
#include "core/language/localization_kit.h"
#include "economy/shop_item_pool.h"
#include "engine/content/instantiate.h"
#include "engine/language/language.h"
#include "engine/registry/register.h"
#include "engine/scene/process_hooks.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/points.h"
#include "engine/ui/layout/layouts.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/scroll_view.h"
#include "field/entities/tower_stat_limits.h"
#include "presentation/audio/audio_manager.h"
#include "run/loop/level_manager.h"
#include "ui/handbook/canvas_grid_unit.h"
#include "ui/handbook/enemy_handbook_progress.h"
#include "ui/handbook/handbook_filter_panel.h"
#include "ui/handbook/handbook_info_page.h"
#include "ui/handbook/handbook_texts.h"
#include "ui/widgets/tabs/menu_tab.h"

#include <chrono>

namespace game {

using Script = HandbookScript;
using Tab = HandbookTabType;
using Progress = EnemyHandbookProgress;

REGISTER_TYPE(HandbookScript)
    .Field("columns", &Script::columns)
    .Field("cellSize", &Script::cellSize)
    .Field("gridScrollRect", &Script::gridScrollRect)
    .Field("unitTemplate", &Script::unitTemplate)
    .Field("tabGroup", &Script::tabGroup)
    .Field("tabGroup_Type", &Script::tabGroup_Type)
    .Field("leftTitleText", &Script::leftTitleText)
    .Field("unlockedText", &Script::unlockedText)
    .Field("filters", &Script::filters)
    .Field("rightPage", &Script::rightPage)
    .Field("lockTip", &Script::lockTip)
    .Field("refreshUnitsPerFrame", &Script::refreshUnitsPerFrame)
    .Field("refreshWorkBudgetMilliseconds", &Script::refreshWorkBudgetMilliseconds);

Event<bool> Script::OnArchiveStateChanged;

namespace {

// By HandbookTabType. Only the tabs of discoveries are ever new to the player.
struct TabInfo {
    std::string_view titleKey;
    bool (*hasSeen)() = nullptr;
    void (*markSeen)() = nullptr;
};
constexpr TabInfo kTabs[] = {
    {"Item_Title"},
    {"Loot_Title"},
    {"Enemy_Title", Progress::HasSeenEnemyTab, Progress::MarkEnemyTabSeen},
    {"EnemyTag_Title", Progress::HasSeenEnemyTagTab, Progress::MarkEnemyTagTabSeen},
    {"Obstacle_Title", Progress::HasSeenObstacleTab, Progress::MarkObstacleTabSeen},
};

constexpr double kScrollSeconds = 0.35;
// A long list appears as quickly as this many entries do.
constexpr float kItemAppearDurationReferenceCount = 25;

const ProcessHook reset(ProcessStage::Reset, "HandbookScript", [] { Script::OnArchiveStateChanged.Clear(); });

const TabInfo& InfoOf(Tab tab) {
    return kTabs[static_cast<std::size_t>(tab)];
}

// The tags of the display order first, then the others by their value.
std::int32_t GroupOf(EItemTag tag) {
    const std::int32_t index = ItemTagDisplayOrder::GetIndex(tag);
    return index < std::ssize(ItemTagDisplayOrder::Tags) ? index : index + static_cast<std::int32_t>(tag);
}

}  // namespace

// ---- showing and hiding

void Script::OnEnable() {
    isInRun_ = LevelManager::TryGetExisting() != nullptr;
    showOnlyAvailable_ = isInRun_ && !selection_;
    currentTab_ = Tab::Item;
    tabGroup->SelectTabByIndex(0);
    tabGroup_Type->SelectTabByIndex(0);
    subscriptions_ += tabGroup->onTabIndexChanged.listeners.Subscribe(
        [this](std::int32_t i) { ShowOnlyAvailable(i == 0); });
    subscriptions_ += tabGroup_Type->onTabIndexChanged.listeners.Subscribe(
        [this](std::int32_t i) { ChangeTab(static_cast<Tab>(i)); });
    subscriptions_ += filters->Changed.Subscribe([this] { RequestAsyncRefresh(); });
    subscriptions_ += ShopItemPool::TokenStateChanged.Subscribe([this] { InvalidateCache(); });
    for (Event<>* changed : {&InRunEventPersistence::PermanentStateChanged, &Progress::DiscoveryStateChanged})
        subscriptions_ += changed->Subscribe([this] { RefreshBookSpiritFeatureState(); });
    subscriptions_ += Language::Shared().selectedLocaleChanged.Subscribe([this](const Locale*) {
        ShowTitles();
        ShowInfo(highlightObj_ ? &highlightObj_->UnitData() : nullptr);
    });
    RefreshBookSpiritFeatureState();
    CloseLockTip();
    ShowPage();
    if (isInRun_) OnArchiveStateChanged.Raise(true);
}

void Script::OnDisable() {
    subscriptions_.Clear();
    refresh_.Stop();
    gridScrollTween_.Kill();
    if (isInRun_) OnArchiveStateChanged.Raise(false);
}

// ---- tabs

bool Script::IsBookSpiritFeatureUnlocked() {
    return InRunEventPersistence::IsCampIntroductionCompleted("BookSpirit");
}

void Script::RefreshBookSpiritFeatureState() {
    const bool isUnlocked = IsBookSpiritFeatureUnlocked();
    for (std::size_t i = 0; i < std::min(std::size(kTabs), tabGroup_Type->tabs.size()); ++i) {
        if (!kTabs[i].hasSeen) continue;
        SceneObject& button = tabGroup_Type->tabs[i]->Object();
        button.SetActive(isUnlocked);
        if (SceneObject* notice = button.FindChild("UnlockNotice"))
            notice->SetActive(isUnlocked && !kTabs[i].hasSeen());
    }
    if (!isUnlocked && InfoOf(currentTab_).hasSeen) ChangeTab(Tab::Item);
}

void Script::ChangeTab(Tab tab) {
    if (const auto markSeen = InfoOf(tab).markSeen) {
        if (!IsBookSpiritFeatureUnlocked()) return;
        markSeen();
        RefreshBookSpiritFeatureState();
    }
    if (std::exchange(currentTab_, tab) == tab) return;
    tabGroup_Type->SelectTabByIndex(static_cast<std::int32_t>(tab));
    ShowPage();
    for (engine::Transform* page : {&leftTitleText->Transform(), &rightPage->Transform()}) {
        KillTweens(*page);
        page->SetLocalScale(Vector3::One() * 0.9f);
        ScaleTo(*page, 1.0f, tabTextAppearDuration).SetEase(Ease::OutBack).SetUnscaled();
    }
}

void Script::ShowOnlyAvailable(bool isOnly) {
    if (std::exchange(showOnlyAvailable_, isOnly) == isOnly) return;
    tabGroup->SelectTabByIndex(isOnly ? 0 : 1);
    InvalidateCache();
}

void Script::ShowPage() {
    tabGroup->Object().SetActive(isInRun_ && !selection_ && !InfoOf(currentTab_).hasSeen);
    tabGroup_Type->Object().SetActive(!selection_);
    filters->ShowFor(currentTab_, IsSelectionMode());
    InvalidateCache();
}

void Script::ShowTitles() {
    leftTitleText->SetText(selection_ ? LocalizationKit::GetLocalizedText("UI_Teleport", "PureSelectTitle")
                                      : HandbookTexts::Word(InfoOf(currentTab_).titleKey));
    const bool countsLocks = currentTab_ != Tab::Loot && !(currentTab_ == Tab::Item && showOnlyAvailable_);
    unlockedText->Object().SetActive(countsLocks && !selection_);
    unlockedText->SetText(
        HandbookTexts::Word("Unlocked_Title", {Format("{0}/{1}", listing_.unlocked, listing_.total)}));
}

// ---- the grid

void Script::InvalidateCache() {
    if (!IsActiveAndEnabled()) return;
    catalog_.emplace(showOnlyAvailable_, selection_ ? std::optional(selection_->candidates) : std::nullopt);
    RequestAsyncRefresh();
}

void Script::RequestAsyncRefresh() {
    HandbookCatalog::Listing listing = catalog_->List(currentTab_, filters->Filter());
    isLaidOut_ = isLaidOut_ && listing.entries == listing_.entries;
    refresh_.Stop();
    listing_ = std::move(listing);
    ShowTitles();
    gridScrollTween_.Kill();
    gridScrollRect->StopMovement();
    gridScrollRect->SetVerticalPosition(1);
    highlightObj_ = nullptr;
    if (isLaidOut_)
        FocusFirstItem();
    else
        refresh_ = StartRoutine(RefreshAllRoutine());
}

HandbookPacker Script::MakePacker() const {
    std::vector<HandbookPacker::Piece> pieces;
    for (const CanvasGridUnitData& entry : listing_.entries)
        pieces.push_back({entry.Shape, GroupOf(entry.SortTag())});
    const bool hasGroups = currentTab_ == Tab::Item || currentTab_ == Tab::Obstacle;
    return {std::move(pieces), columns,
            hasGroups ? HandbookPacker::Layout::TagGroups : HandbookPacker::Layout::Shelves};
}

Routine Script::RefreshAllRoutine() {
    using Timer = std::chrono::steady_clock;
    const std::chrono::duration<float, std::milli> budget(std::max(refreshWorkBudgetMilliseconds, 0.1f));
    for (const Ref<CanvasGridUnit>& unit : PlacedUnits()) unit->Object().SetActive(false);
    placedCount_ = 0;
    ShowInfo(nullptr);

    const auto count = static_cast<float>(listing_.entries.size());
    const float appearSeconds =
        unitAppearDuration * std::min(1.0f, kItemAppearDurationReferenceCount / std::max(count, 1.0f));
    RectTransform& sheet = gridScrollRect->Content()->Transform().MakeRect();
    sheet.SetHeight(0);
    HandbookPacker packer = MakePacker();
    Timer::time_point sliceStart = Timer::now();
    for (std::int32_t inSlice = 1; const auto placement = packer.Next(); ++inSlice) {
        CanvasGridUnit& unit = GetUnitFromPool();
        unit.SetUnitData(listing_.entries[placement->piece]);
        unit.Place(placement->origin, cellSize);
        unit.PlayAppearAnimation(unitAppearStartScale, appearSeconds);
        sheet.SetHeight(cellSize * static_cast<float>(packer.UsedRows()));
        if (!highlightObj_ && !unit.UnitData().IsLocked) UpdateFocus(unit.UnitData().ID, false);
        if (inSlice < refreshUnitsPerFrame && Timer::now() - sliceStart < budget) continue;
        co_await NextFrame();
        inSlice = 0;
        sliceStart = Timer::now();
    }
    isLaidOut_ = true;
}

CanvasGridUnit& Script::GetUnitFromPool() {
    if (placedCount_ == units_.size())
        units_.emplace_back(Instantiate(*unitTemplate, {.parent = gridScrollRect->Content()}));
    CanvasGridUnit& unit = *units_[placedCount_++];
    unit.Object().SetActive(true);
    return unit;
}

// ---- the focus

CanvasGridUnit* Script::HighlightObj() const {
    return highlightObj_.Get();
}

CanvasGridUnit* Script::FindPlaced(std::string_view id) const {
    for (const Ref<CanvasGridUnit>& unit : PlacedUnits())
        if (unit->UnitData().ID == id) return unit.Get();
    return nullptr;
}

void Script::FocusFirstItem() {
    RefreshLoadoutHighlights();
    for (const Ref<CanvasGridUnit>& unit : PlacedUnits())
        if (!unit->UnitData().IsLocked) return UpdateFocus(unit->UnitData().ID, false);
    ShowInfo(nullptr);
}

void Script::UpdateFocus(std::string_view id, bool scrollToItem) {
    CanvasGridUnit* unit = FindPlaced(id);
    if (!unit || unit->UnitData().IsLocked) return;
    if (const Ref<CanvasGridUnit> before = std::exchange(highlightObj_, unit)) before->RefreshLook();
    unit->RefreshLook();
    ShowInfo(&unit->UnitData());
    if (scrollToItem) ScrollTo(*unit);
}

void Script::ShowInfo(const CanvasGridUnitData* entry) {
    rightPage->Show(entry, *catalog_);
}

void Script::ScrollTo(const CanvasGridUnit& unit) {
    const float view = gridScrollRect->ViewRect().Size().y;
    const float scrollable = gridScrollRect->Content()->Transform().MakeRect().Size().y - view;
    if (scrollable <= 0) return;
    const float fromTop = -unit.Transform().MakeRect().AnchoredPosition().y;
    const float from = gridScrollRect->VerticalPosition(),
                to = 1 - Clamp01((fromTop - view / 2) / scrollable);
    gridScrollTween_.Kill();
    gridScrollTween_ =
        engine::Progress(kScrollSeconds,
                         [=, this](float t) { gridScrollRect->SetVerticalPosition(Lerp(from, to, t)); })
            .SetEase(Ease::OutCubic)
            .SetUnscaled();
}

// Above the entry, and within the window.
void Script::ShowLockTip(const HandbookEntryView& entry) {
    lockTip->SetActive(true);
    lockTip->TryGetBelow<Label>()->SetText(HandbookTexts::LockTip(entry.UnitData()));
    Layouts::RebuildNow(*lockTip);
    const RectTransform& page = lockTip->Parent()->Transform().MakeRect();
    const Rect beside = BoundsIn(page, entry.Transform().MakeRect());
    const Vector2 half = lockTip->Transform().MakeRect().Size() / 2, room = page.Size() / 2 - half;
    lockTip->Transform().SetLocalPosition({Clamp(beside.x + beside.width / 2, -room.x, room.x),
                                           Clamp(beside.y + beside.height + half.y, -room.y, room.y)});
}

void Script::CloseLockTip() {
    if (lockTip) lockTip->SetActive(false);
}

// ---- the pick list

void Script::BeginLoadoutSelection(Selection selection) {
    selection_ = std::move(selection);
    filters->ResetSelectionChoices();
}

void Script::ToggleLoadoutItem(std::string id) {
    if (!selection_ || !selection_->candidates.contains(id)) return;
    const bool wasSelected = IsLoadoutSelected(id);
    // A copy: the other window may end the selection from inside it.
    const auto toggle = selection_->toggle;
    toggle(id);
    if (IsLoadoutSelected(id) != wasSelected) Audio::AudioManager::Instance().PlayCheckBoxSFX(!wasSelected);
    RefreshLoadoutHighlights();
}

void Script::RefreshLoadoutHighlights() {
    for (const Ref<CanvasGridUnit>& unit : PlacedUnits()) unit->RefreshLook();
}

}  // namespace game
