/*
 * Each tab swaps its sprite under the pointer and passes a click on to its group, which keeps the
 * chosen tab highlighted and turns the one before it plain. A tab joins its group's list when it
 * starts and leaves it when it is destroyed. On a click the group comes first: it moves the
 * highlight and runs its change events, and then the tab's feedback and its own click events
 * follow. A tab without a group just highlights itself and stays so until somebody calls
 * SetHighlight.
 */
#include "ui/widgets/tabs/menu_tab.h"

#include "engine/animation/feedback_player.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"
#include "engine/scene/object.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/pointer/pointer_event.h"
#include "presentation/audio/audio_manager.h"

#include <algorithm>

namespace game {

REGISTER_TYPE(MenuTab)
    .Field("normalSprite", &MenuTab::normalSprite)
    .Field("hoverSprite", &MenuTab::hoverSprite)
    .Field("highlightSprite", &MenuTab::highlightSprite)
    .Field("tabGroup", &MenuTab::tabGroup)
    .Field("startsSelected", &MenuTab::startsSelected)
    .Field("clickFeedback", &MenuTab::clickFeedback)
    .Field("onTabClicked", &MenuTab::onTabClicked)
    .Field("onTabClickedWithParam", &MenuTab::onTabClickedWithParam)
    .Operation("SetHighlight", &MenuTab::SetHighlight);
MAY_STAY_EMPTY(MenuTab, "clickFeedback");
REGISTER_TYPE(MenuTabGroup)
    .Field("tabs", &MenuTabGroup::tabs)
    .Field("onTabIndexChanged", &MenuTabGroup::onTabIndexChanged)
    .Field("onTabChanged", &MenuTabGroup::onTabChanged)
    .Operation("SelectTab", &MenuTabGroup::SelectTab)
    .Operation("SelectTabByIndex", &MenuTabGroup::SelectTabByIndex)
    .Operation("ClearAllHighlights", &MenuTabGroup::ClearAllHighlights);

// ---- one tab

void MenuTab::OnCreate() {
    _image = TryGet<Image>();
}
void MenuTab::OnStart() {
    if (tabGroup) tabGroup->RegisterTab(this);
    // Of several tabs that ask to start selected the first to start wins, since the group has a
    // choice by then. This choice runs the group's change events as a click would.
    if (tabGroup && startsSelected && !tabGroup->CurrentSelected()) tabGroup->SelectTab(this);
}
void MenuTab::OnDestroy() {
    if (tabGroup) tabGroup->UnregisterTab(this);
}

void MenuTab::SetSprite(Ref<Sprite> sprite) {
    // A missing sprite leaves the picture as it is, so a tab without a hover sprite keeps its
    // normal one.
    if (_image && sprite) _image->SetSprite(std::move(sprite));
}

void MenuTab::SetHighlight(bool isHighlighted) {
    _isHighlighted = isHighlighted;
    SetSprite(isHighlighted ? highlightSprite : normalSprite);
}

void MenuTab::OnPointerEnter(PointerEvent*) {
    if (!_isHighlighted) SetSprite(hoverSprite);
}
void MenuTab::OnPointerExit(PointerEvent*) {
    if (!_isHighlighted) SetSprite(normalSprite);
}

void MenuTab::OnPointerClick(PointerEvent* event) {
    if (event && event->button != PointerButton::Left) return;
    Audio::AudioManager::Instance().PlayOneShotSFX(Audio::AudioKey::_SFX_Interact_OnButtonClick);
    if (tabGroup)
        tabGroup->SelectTab(this);
    else
        SetHighlight(true);
    if (clickFeedback) clickFeedback->Play();
    onTabClicked.Run();
    onTabClickedWithParam.Run(this);
}

// ---- the strip

void MenuTabGroup::RegisterTab(MenuTab* tab) {
    if (tab && std::ranges::find(tabs, Ref<MenuTab>(tab)) == tabs.end()) tabs.emplace_back(tab);
}

void MenuTabGroup::UnregisterTab(MenuTab* tab) {
    if (!tab || std::erase(tabs, Ref<MenuTab>(tab)) == 0) return;
    if (_currentSelected == tab) _currentSelected = nullptr;
}

void MenuTabGroup::SelectTab(MenuTab* tab) {
    if (!tab || _currentSelected == tab) return;
    if (_currentSelected) _currentSelected->SetHighlight(false);
    // Stored before the events run, so a listener that asks CurrentSelected already gets the new
    // tab.
    _currentSelected = tab;
    tab->SetHighlight(true);

    const Ref<MenuTab> selected = tab;
    const auto place = std::ranges::find(tabs, selected);
    const auto index = place == tabs.end() ? -1 : static_cast<std::int32_t>(place - tabs.begin());
    onTabIndexChanged.Run(index);
    onTabChanged.Run(selected, index);
}

void MenuTabGroup::SelectTabByIndex(std::int32_t index) {
    if (index >= 0 && index < static_cast<std::int32_t>(tabs.size()))
        SelectTab(tabs[static_cast<std::size_t>(index)].Get());
}

void MenuTabGroup::ClearAllHighlights() {
    for (const Ref<MenuTab>& tab : tabs)
        if (tab) tab->SetHighlight(false);
    // With the choice forgotten, SelectTab accepts the same tab again instead of ignoring it. The
    // change events stay silent here.
    _currentSelected = nullptr;
}

}  // namespace game
