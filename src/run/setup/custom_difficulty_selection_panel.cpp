/*
 * Turns single modifiers into a custom difficulty. Open copies the modifiers of a profile, sorts
 * them, maps the earlier choice to a level per selection key and builds one row for each modifier.
 * A click on a row ends in its SetLevel, which redraws and animates the row and then calls
 * OnLevelChanged, where the window updates its map, the total and its listener. Confirm builds the
 * result from that map, not from the rows. Closing plays a tween, switches the window off and only
 * then runs the callback for confirm or cancel.
 */
#include "run/setup/custom_difficulty_selection_panel.h"

#include "engine/base/text.h"
#include "engine/language/language.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/render/sprite.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/layout/layouts.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
#include "engine/ui/widgets/scroll_view.h"
#include "run/setup/teleport_ui_localization.h"

namespace game {
namespace {

using Item = CustomDifficultyModifierItem;
using Panel = CustomDifficultySelectionPanel;
using Texts = TeleportUILocalization;

// The position in this list decides the order of the rows and of the modifiers in the result. A
// key that is not listed still gets its row, after the listed ones.
constexpr std::string_view DisplayOrder[] = {"Enemy_Damage_Resist_Add",
                                             "Enemy_HP_Add",
                                             "Enemy_MoveSpeed_Add",
                                             "Enemy_ATKSpeed_Add",
                                             "Enemy_Tag_Buff",
                                             "Enemy_Num_Night_Add",
                                             "EnhanceEnemy_Proportion_Add",
                                             "Enemy_Boss_Num_Add",
                                             "New_EnemyBoss",
                                             "New_Enemy",
                                             "New_Enemy_2",
                                             "New_Enemy_3",
                                             "New_Enemy_4",
                                             "New_Obstacle",
                                             "Obstacle_Num_Add",
                                             "Obstacle_HP_Add",
                                             "Item_Durability_Sub",
                                             "Weapon_Range_Sub",
                                             "Dragon_MaxHP_Set"};

// Both bars come out equally wide: 56.25 + 60 for two segments and 2 * 37.5 + 41.25 for three both
// give 116.25. Each spacing is 3.75 less than its width, so neighbours overlap by that much.
// Change width and spacing together.
constexpr float TwoLevelProgressWidth = 60, TwoLevelProgressSpacing = 56.25f;
constexpr float ThreeLevelProgressWidth = 41.25f, ThreeLevelProgressSpacing = 37.5f;
constexpr float LevelProgressHeight = 11.25f, LevelProgressOffsetY = -22.5f;

void SetScale(Transform& transform, float scale) {
    transform.SetLocalScale({scale, scale, 1});
}

// Leaves the other colour channels alone, so a fade is undone by setting alpha back to 1.
template <class T>
void SetAlpha(T& graphic, float alpha) {
    graphic.SetColor(graphic.Color().WithAlpha(alpha));
}

}  // namespace

REGISTER_TYPE(CustomDifficultyRowLayout)
    .Base<LineLayout>()
    .Field("description", &CustomDifficultyRowLayout::description)
    .Field("minimumRowHeight", &CustomDifficultyRowLayout::minimumRowHeight)
    .Field("descriptionVerticalPadding", &CustomDifficultyRowLayout::descriptionVerticalPadding);
REGISTER_TYPE(CustomDifficultyModifierItem)
    .Field("modifierNameText", &Item::modifierNameText)
    .Field("switchStateText", &Item::switchStateText)
    .Field("levelText", &Item::levelText)
    .Field("switchRoot", &Item::switchRoot)
    .Field("levelControlRoot", &Item::levelControlRoot)
    .Field("switchDotRect", &Item::switchDotRect)
    .Field("switchButton", &Item::switchButton)
    .Field("decreaseButton", &Item::decreaseButton)
    .Field("increaseButton", &Item::increaseButton)
    .Field("switchBackground", &Item::switchBackground)
    .Field("switchOnSprite", &Item::switchOnSprite)
    .Field("switchOffSprite", &Item::switchOffSprite)
    .Field("levelProgressImages", &Item::levelProgressImages)
    .Field("levelProgressFilledSprites", &Item::levelProgressFilledSprites)
    .Field("levelProgressEmptySprites", &Item::levelProgressEmptySprites)
    .Field("switchDotOffX", &Item::switchDotOffX)
    .Field("switchDotOnX", &Item::switchDotOnX)
    .Field("switchDuration", &Item::switchDuration)
    .Field("levelRevealDuration", &Item::levelRevealDuration)
    .Field("segmentDuration", &Item::segmentDuration)
    .Field("revealStartScale", &Item::revealStartScale)
    .Field("segmentStartScale", &Item::segmentStartScale);
REGISTER_TYPE(CustomDifficultySelectionPanel)
    .Field("scrollView", &Panel::scrollView)
    .Field("contentRoot", &Panel::contentRoot)
    .Field("itemTemplate", &Panel::itemTemplate)
    .Field("panelRect", &Panel::panelRect)
    .Field("emptyText", &Panel::emptyText)
    .Field("difficultyTotalText", &Panel::difficultyTotalText)
    .Field("confirmButton", &Panel::confirmButton)
    .Field("maskCloseButton", &Panel::maskCloseButton)
    .Field("backdropGroup", &Panel::backdropGroup)
    .Field("panelGroup", &Panel::panelGroup)
    .Field("openDuration", &Panel::openDuration)
    .Field("closeDuration", &Panel::closeDuration)
    .Field("openStartScale", &Panel::openStartScale)
    .Field("closeEndScale", &Panel::closeEndScale);
// RebuildRows loads a prefab by its path when no template is set.
MAY_STAY_EMPTY(CustomDifficultySelectionPanel, "itemTemplate");

// ---- a row's height

void CustomDifficultyRowLayout::SetDescription(std::string_view text) {
    if (description) description->SetText(text);
    // New text may wrap into another number of lines, so the height has to be worked out again.
    MarkLayoutOf(Object());
}

// Raises the vertical sizes to what the wrapped text needs. That depends on the width of the
// label, which is read as it stands; while it is still 0 the text is left out. With the default
// padding of 20, a text 30 high asks for 70 and the minimum of 78 wins, while one 50.2 high asks
// for 90.2, rounded up to 91.
void CustomDifficultyRowLayout::CalculateLayoutInput(LayoutAxis axis) {
    HorizontalLayout::CalculateLayoutInput(axis);
    if (axis != LayoutAxis::Vertical) return;
    LayoutSizes sizes = Measure(axis);
    sizes.min = std::max(sizes.min, minimumRowHeight);
    sizes.preferred = std::max(sizes.preferred, minimumRowHeight);
    if (const float width = description ? description->Transform().MakeRect().Size().x : 0; width > 0)
        sizes.preferred = std::max(
            sizes.preferred, std::ceil(description->PreferredHeight(width) + 2 * descriptionVerticalPadding));
    SetTotal(axis, sizes);
}

// Under an active vertical layout that controls heights, the height is the parent's to set, and
// the row must not write it too. Otherwise the row sizes itself, before its children are placed in
// that height.
void CustomDifficultyRowLayout::Arrange(LayoutAxis axis) {
    const auto* list = Object().Parent() ? Object().Parent()->TryGet<VerticalLayout>() : nullptr;
    if (axis == LayoutAxis::Vertical && !(list && list->IsActiveAndEnabled() && list->ControlsHeight()))
        Transform().MakeRect().SetHeight(Measure(axis).preferred);
    HorizontalLayout::Arrange(axis);
}

// ---- a row

void Item::OnCreate() {
    switchButton->clicked.listeners.Add(this, &Item::ToggleSwitch);
    decreaseButton->clicked.listeners.Add(this, &Item::DecreaseLevel);
    increaseButton->clicked.listeners.Add(this, &Item::IncreaseLevel);
}

// Catches up on a language change missed while the row was disabled. This may run before Bind, in
// which case Refresh returns at once.
void Item::OnEnable() {
    localeChanges_ = Language::Shared().selectedLocaleChanged.Subscribe([this](const Locale*) { Refresh(); });
    Refresh();
}

// Keeps a row from coming back half faded or scaled. The dot and the switch sprite are not reset
// here; the Refresh in OnEnable puts them right.
void Item::OnDisable() {
    localeChanges_ = {};
    ResetAnimatedParts();
}

// The row keeps its own copy of the definition, for later texts and limits. It has to be stored
// before the clamp, because MaxLevel reads it.
void Item::Bind(const Definition& definition, std::int32_t level, LevelChanged onLevelChanged) {
    definition_ = definition;
    onLevelChanged_ = std::move(onLevelChanged);
    currentLevel_ = std::clamp(level, 0, MaxLevel());
    Refresh();
}

// The three buttons all end here. Before Bind, MaxLevel gives 0, so the level is clamped to 0,
// nothing changes and the method returns before it reads definition_.
void Item::SetLevel(std::int32_t level) {
    level = std::clamp(level, 0, MaxLevel());
    const std::int32_t before = std::exchange(currentLevel_, level);
    if (level == before) return;
    // The order matters: the reset stops the old animation, Refresh draws the final state, and
    // only then does the new tween set its starting values. Without the reset, a quick second
    // click would start from parts left half scaled or faded.
    ResetAnimatedParts();
    Refresh();
    // With three levels, going from 0 to 1 reveals the bar and from 1 to 0 the switch. Both 2 to 3
    // and 3 to 2 pop segment 3, the one that has just filled or emptied.
    stateTween_ = MaxLevel() == 1 ? AnimateSwitch(level > 0)
                  : before == 0   ? Reveal(*levelControlRoot)
                  : level == 0    ? Reveal(*switchRoot)
                                  : AnimateSegment(std::max(before, level));
    stateTween_.SetUnscaled().LinkTo(Object());
    // Called last, when the row already shows the new level.
    if (onLevelChanged_) onLevelChanged_(*definition_, level);
}

void Item::Refresh() {
    if (!definition_) return;
    const bool isOn = currentLevel_ > 0, showsLevels = isOn && MaxLevel() > 1;
    switchRoot->SetActive(!showsLevels);
    levelControlRoot->SetActive(showsLevels);
    ShowSwitch(isOn);
    decreaseButton->SetInteractable(isOn);
    increaseButton->SetInteractable(currentLevel_ < MaxLevel());
    levelText->SetText(Format("Lv.{0}", currentLevel_));
    ShowSegments();
    // While the modifier is off, the text describes level 1, the level that a click on the switch
    // would give.
    modifierNameText->SetText(
        Texts::GetCustomDifficultyDescription(*definition_, std::max(1, currentLevel_)));
    MarkLayoutOf(Object());
}

// Takes the state as an argument and does not read currentLevel_, because AnimateSwitch also uses
// it to bring back the old look.
void Item::ShowSwitch(bool isOn) {
    switchBackground->SetSprite(isOn ? switchOnSprite : switchOffSprite);
    switchDotRect->Transform().MakeRect().SetAnchoredPosition({isOn ? switchDotOnX : switchDotOffX, 0});
    switchStateText->SetText(isOn ? Texts::Get("CustomDifficultyEnabled", "已启用")
                                  : Texts::Get("CustomDifficultyDisabled", "未启用"));
}

void Item::ShowSegments() {
    // Levels beyond the number of images get no segment of their own: with five levels and three
    // images, the bar is full from level 3 on.
    const int count = std::min(MaxLevel(), static_cast<int>(levelProgressImages.size()));
    const float spacing = count == 2 ? TwoLevelProgressSpacing : ThreeLevelProgressSpacing;
    for (int index = 0; const Ref<Image>& segment : levelProgressImages) {
        const auto& sprites = index < currentLevel_ ? levelProgressFilledSprites : levelProgressEmptySprites;
        segment->Object().SetActive(count > 1 && index < count);
        // Two levels take entry 1 of the list, three take entry 2, and a bar longer than the list
        // takes the last entry. An empty list is caught first, since 0 - 1 would wrap around to a
        // huge index.
        segment->SetSprite(sprites.empty() ? nullptr
                                           : sprites[std::min<std::size_t>(MaxLevel(), sprites.size()) - 1]);
        RectTransform& rect = segment->Transform().MakeRect();
        rect.SetSizeDelta(
            {count == 2 ? TwoLevelProgressWidth : ThreeLevelProgressWidth, LevelProgressHeight});
        // Centres the bar: two segments lie at -28.125 and 28.125, three at -37.5, 0 and 37.5. The
        // index is stepped here, so no path through the loop may skip this line.
        rect.SetAnchoredPosition({spacing * (index++ - (count - 1) / 2.0f), LevelProgressOffsetY});
    }
}

// Kill comes first, since a running tween would write over the values set below. Each part that an
// animation scales or fades has to be reset here, or an interrupted animation leaves it that way.
void Item::ResetAnimatedParts() {
    stateTween_.Kill();
    for (const Ref<SceneObject>& group : {switchRoot, levelControlRoot}) {
        SetScale(group->Transform(), 1);
        group->Get<CanvasGroup>().SetAlpha(1);
    }
    SetScale(levelText->Transform(), 1);
    SetScale(switchBackground->Transform(), 1);
    SetAlpha(*switchStateText, 1);
    for (const Ref<Image>& segment : levelProgressImages) {
        SetScale(segment->Transform(), 1);
        SetAlpha(*segment, 1);
    }
}

// Refresh has already drawn the new state, so the old one is put back first to give the dot a way
// to travel. The sprite and the text change in the call between the two steps, where the text is
// made invisible so that it can fade in with its new words.
Tween Item::AnimateSwitch(bool isOn) {
    ShowSwitch(!isOn);
    return Sequence()
        .Append(ScaleTo(switchBackground->Transform(), 1.1f, switchDuration / 2).SetEase(Ease::OutCubic))
        .Join(AnchoredMoveXTo(switchDotRect->Transform(), isOn ? switchDotOnX : switchDotOffX, switchDuration)
                  .SetEase(Ease::OutCubic))
        .AppendCall([this, isOn] {
            ShowSwitch(isOn);
            SetAlpha(*switchStateText, 0);
        })
        .Append(ScaleTo(switchBackground->Transform(), 1, switchDuration / 2).SetEase(Ease::OutBack))
        .Join(FadeTo(*switchStateText, 1, switchDuration * 0.75f));
}

// The start values are set at once and not left to the tween, as Refresh has just activated the
// group at full size.
Tween Item::Reveal(SceneObject& group) const {
    SetScale(group.Transform(), revealStartScale);
    group.Get<CanvasGroup>().SetAlpha(0);
    return Sequence()
        .Append(FadeTo(group.Get<CanvasGroup>(), 1, levelRevealDuration))
        .Join(ScaleTo(group.Transform(), 1, levelRevealDuration).SetEase(Ease::OutBack));
}

// The level counts from 1, and SetLevel passes the higher of two levels above 0, so the index
// cannot drop below 0. A level beyond the images pops the last one: level 5 with three images
// gives index 2. Without images the sequence stays empty.
Tween Item::AnimateSegment(std::int32_t level) {
    Sequence pop;
    if (levelProgressImages.empty()) return pop;
    Image& segment = *levelProgressImages[std::min<std::size_t>(level, levelProgressImages.size()) - 1];
    SetScale(segment.Transform(), segmentStartScale);
    SetScale(levelText->Transform(), segmentStartScale);
    SetAlpha(segment, 0.35f);
    return pop.Append(ScaleTo(segment.Transform(), 1, segmentDuration).SetEase(Ease::OutBack))
        .Join(FadeTo(segment, 1, segmentDuration))
        .Join(ScaleTo(levelText->Transform(), 1, segmentDuration).SetEase(Ease::OutBack));
}

// ---- the window

void Panel::OnCreate() {
    confirmButton->clicked.listeners.Add(this, &Panel::Confirm);
    maskCloseButton->clicked.listeners.Add(this, &Panel::Cancel);
}

void Panel::OnEnable() {
    localeChanges_ =
        Language::Shared().selectedLocaleChanged.Subscribe([this](const Locale*) { RefreshLabels(); });
    RefreshLabels();
}

// The killed tween can no longer finish a closing, so the flag must be cleared with it; left set,
// it would make CloseAnimated return at once.
void Panel::OnDisable() {
    localeChanges_ = {};
    panelTween_.Kill();
    isClosing_ = false;
}

// Needs a child called Title with a label, and a label below the confirm button. The total is a
// bare number and is not translated.
void Panel::RefreshLabels() {
    panelRect->FindChild("Title")->Get<Label>().SetText(Texts::Get("CustomDifficultyName", "自定义难度"));
    confirmButton->Object().TryGetBelow<Label>()->SetText(Texts::Get("Confirm", "确认"));
    emptyText->SetText(Texts::Get("CustomDifficultyEmpty", "暂无可选词条"));
}

void Panel::Open(const DifficultyProfile* profile, const DifficultySelectionState* initialState,
                 Selected onConfirm, std::function<void()> onCancel, Selected onSelectionChanged) {
    onConfirm_ = std::move(onConfirm);
    onCancel_ = std::move(onCancel);
    onSelectionChanged_ = std::move(onSelectionChanged);
    BuildWorkingData(profile, initialState);
    RefreshTotal();
    RebuildRows();
    Object().SetActive(true);
    // The new rows are laid out now, not later, so that the scroll position is applied to the
    // final height of the list.
    Layouts::RebuildNow(*contentRoot);
    scrollView->SetVerticalPosition(1);

    // The window may be opened again while it is still closing. It is active then, so OnDisable
    // has not cleared the flag.
    isClosing_ = false;
    backdropGroup->SetAlpha(0);
    panelGroup->SetAlpha(0);
    SetScale(panelRect->Transform(), openStartScale);
    // FadeAndScale turns input off; it comes back only when the window is fully open.
    FadeAndScale(1, 1, openDuration, Ease::OutBack).OnComplete([this] { SetPanelInput(true); });
}

void Panel::BuildWorkingData(const DifficultyProfile* profile, const DifficultySelectionState* initialState) {
    definitions_.clear();
    levelBySelectionKey_.clear();
    if (profile) definitions_.assign(profile->CustomModifiers().begin(), profile->CustomModifiers().end());
    // Sorts by place in DisplayOrder, then by key. The search gives the end of the list for an
    // unknown key, so those come last, in alphabetical order among themselves.
    std::ranges::sort(definitions_, {}, [](const Definition& definition) {
        return std::pair(std::ranges::find(DisplayOrder, definition.SelectionKey), definition.SelectionKey);
    });
    if (!initialState) return;
    for (const DifficultyModifierSelection& chosen : initialState->SelectedModifiers) {
        auto found = std::ranges::find(definitions_, chosen.GetSelectionKey(), &Definition::SelectionKey);
        // A choice whose selection key is not found is matched by its modifier id instead; one
        // that matches neither is dropped.
        if (found == definitions_.end())
            found = std::ranges::find(definitions_, chosen.ModifierId, &Definition::ModifierId);
        // Uses the same limit as the rows: a saved level 5 becomes 3 when the maximum is 3, and a
        // maximum of 0 counts as 1. Level 0 is left out, since the map holds only what is on.
        if (found != definitions_.end() && chosen.Level > 0)
            levelBySelectionKey_[found->SelectionKey] = std::min(chosen.Level, std::max(1, found->MaxLevel));
    }
}

void Panel::RebuildRows() {
    // The loop ends only because DestroyNow lowers the child count at once; a delayed destruction
    // would keep it running forever.
    while (contentRoot->ChildCount() > 0)
        World().DestroyNow(contentRoot->Child(contentRoot->ChildCount() - 1));
    emptyText->Object().SetActive(definitions_.empty());
    if (definitions_.empty()) return;
    const Ref<SceneObject> row =
        itemTemplate ? itemTemplate : Load<SceneObject>("Prefabs/UI/Teleport/CustomDifficultyModifierItem");
    if (!row || !row->TryGet<Item>())
        return GameLog::LogError(
            "[CustomDifficulty] 词条数据已加载，但无法加载 CustomDifficultyModifierItem 预制体组件。");
    for (const Definition& definition : definitions_) {
        const auto level = levelBySelectionKey_.find(definition.SelectionKey);
        Instantiate(*row, *contentRoot)
            .Get<Item>()
            .Bind(definition, level == levelBySelectionKey_.end() ? 0 : level->second,
                  std::bind_front(&Panel::OnLevelChanged, this));
    }
}

void Panel::OnLevelChanged(const Definition& definition, std::int32_t level) {
    // Changes during the closing tween are ignored, as Confirm has copied its selection by then. A
    // blank key cannot name an entry in the map.
    if (isClosing_ || IsBlank(definition.SelectionKey)) return;
    if (level < 1)
        levelBySelectionKey_.erase(definition.SelectionKey);
    else
        levelBySelectionKey_[definition.SelectionKey] = level;
    RefreshTotal();
    if (onSelectionChanged_) onSelectionChanged_(BuildSelection());
}

DifficultySelectionState Panel::BuildSelection() const {
    DifficultySelectionState selection{.Mode = DifficultyMode::Custom};
    // Walks the definitions and not the map, so the result follows the display order instead of
    // the alphabetical order of the keys.
    for (const Definition& definition : definitions_)
        if (const auto level = levelBySelectionKey_.find(definition.SelectionKey);
            level != levelBySelectionKey_.end())
            selection.SelectedModifiers.push_back(
                {definition.SelectionKey, definition.ModifierId, level->second});
    return selection;
}

void Panel::RefreshTotal() {
    std::int32_t total = 0;
    // A plain sum without weights: levels 2, 1 and 3 give 6.
    for (const auto& [key, level] : levelBySelectionKey_) total += level;
    difficultyTotalText->SetText(std::to_string(total));
}

void Panel::Confirm() {
    // Callback and selection are copied now, because CloseSilently clears onConfirm_ before the
    // closing code runs.
    CloseAnimated([confirmed = onConfirm_, selection = BuildSelection()] {
        if (confirmed) confirmed(selection);
    });
}

void Panel::CloseAnimated(std::function<void()> onClosed) {
    // A second press during the closing is dropped together with its callback, so only the first
    // of confirm and cancel counts. The flag is not touched when the window is shut already.
    if (!IsOpen() || std::exchange(isClosing_, true)) return;
    FadeAndScale(0, closeEndScale, closeDuration, Ease::InBack)
        .OnComplete([this, onClosed = std::move(onClosed)] {
            // CloseSilently disables the window, and OnDisable kills the very tween whose callback
            // is running, so the function is first copied to the stack. It is called last so that
            // it can open the window again without having its new callbacks cleared.
            const std::function<void()> closed = onClosed;
            CloseSilently();
            if (closed) closed();
        });
}

// Reports neither confirm nor cancel.
void Panel::CloseSilently() {
    onConfirm_ = onSelectionChanged_ = nullptr;
    onCancel_ = nullptr;
    Object().SetActive(false);
}

void Panel::SetPanelInput(bool takesInput) {
    panelGroup->SetInteractable(takesInput);
    panelGroup->SetBlocksPointer(takesInput);
}

// Replaces the tween in progress and starts from the values it had reached. Unscaled time lets the
// window move while the game is paused.
Tween Panel::FadeAndScale(float alpha, float scale, float seconds, Ease ease) {
    panelTween_.Kill();
    SetPanelInput(false);
    panelTween_ = Sequence()
                      .Append(FadeTo(*backdropGroup, alpha, seconds))
                      .Join(FadeTo(*panelGroup, alpha, seconds))
                      .Join(ScaleTo(panelRect->Transform(), {scale, scale, 1}, seconds).SetEase(ease));
    return panelTween_.SetUnscaled().LinkTo(Object());
}

}  // namespace game
