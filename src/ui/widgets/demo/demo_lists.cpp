/*
 * Two demo widgets: a list to choose from and a key that can be rebound. WidgetsDemoList clones
 * one row per entry at the start; clicks and keys both end in Select, which marks the row and
 * fills the detail widgets, and Take reports the chosen entry through taken. WidgetsDemoKey shows
 * the primary key of its action, and after Listen it waits in OnUpdate for the next key press.
 */
#include "ui/widgets/demo/demo_lists.h"

#include "engine/content/instantiate.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"
#include "engine/scene/object.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
#include "engine/ui/widgets/scroll_view.h"
#include "field/grid/input/key_board_manager.h"
#include "ui/widgets/lists/vertical_list_keyboard_navigation.h"
#include "ui/widgets/looks/rarity_color_controller.h"
#include "ui/widgets/looks/skill_level_ring.h"

namespace game {

REGISTER_TYPE(WidgetsDemoEntry)
    .Field("name", &WidgetsDemoEntry::name)
    .Field("picture", &WidgetsDemoEntry::picture)
    .Field("rarity", &WidgetsDemoEntry::rarity)
    .Field("level", &WidgetsDemoEntry::level);
REGISTER_TYPE(WidgetsDemoList)
    .Field("entries", &WidgetsDemoList::entries)
    .Field("rowTemplate", &WidgetsDemoList::rowTemplate)
    .Field("view", &WidgetsDemoList::view)
    .Field("takeButton", &WidgetsDemoList::takeButton)
    .Field("nameText", &WidgetsDemoList::nameText)
    .Field("picture", &WidgetsDemoList::picture)
    .Field("card", &WidgetsDemoList::card)
    .Field("ring", &WidgetsDemoList::ring)
    .Field("taken", &WidgetsDemoList::taken)
    .Operation("Take", &WidgetsDemoList::Take);
REGISTER_TYPE(WidgetsDemoKey)
    .Field("action", &WidgetsDemoKey::action)
    .Field("keyText", &WidgetsDemoKey::keyText)
    .Operation("Listen", &WidgetsDemoKey::Listen);

using Navigation = VerticalListKeyboardNavigation;

// ---- the list

void WidgetsDemoList::OnStart() {
    // Rows follow the order of entries, so one index serves both rows_ and entries. The rows
    // aren't rebuilt if entries change later.
    for (std::size_t i = 0; i < entries.size(); ++i) AddRow(static_cast<std::int32_t>(i));
    Navigation::DisableAutomaticButtonNavigation(Object());
    Select(0);
}

void WidgetsDemoList::AddRow(std::int32_t index) {
    const WidgetsDemoEntry& entry = entries[static_cast<std::size_t>(index)];
    SceneObject& row = Instantiate(*rowTemplate, *view->Content());
    // The index is captured by value, so each row goes on choosing its own entry.
    row.Get<Button>().clicked.listeners.Add(this, [this, index] { Select(index); });
    row.FindChild("Picture")->Get<Image>().SetSprite(entry.picture);
    row.FindChild("Text")->Get<Label>().SetText(entry.name);
    rows_.emplace_back(row.Get<Button>());
}

void WidgetsDemoList::Select(std::int32_t index) {
    selected_ = index;
    // A negative index means no choice: it is remembered, the widgets keep what they show, and
    // Take then does nothing.
    if (index < 0) return;
    // Every row is set, not just the new one, which also clears the old mark: with three rows and
    // index 1 they become off, on, off.
    for (std::size_t i = 0; i < rows_.size(); ++i)
        rows_[i]->Object().FindChild("Chosen")->SetActive(static_cast<std::int32_t>(i) == index);
    Navigation::ScrollIntoView(view.Get(), &rows_[static_cast<std::size_t>(index)]->Object());

    const WidgetsDemoEntry& entry = entries[static_cast<std::size_t>(index)];
    nameText->SetText(entry.name);
    picture->SetSprite(entry.picture);
    card->SetRarity(entry.rarity);
    constexpr std::int32_t kLevels = 5;
    ring->SetLevel(entry.level, kLevels);
}

void WidgetsDemoList::OnUpdate() {
    const auto count = static_cast<std::int32_t>(entries.size());
    if (std::int32_t step; Navigation::TryGetDirection(step))
        Select(Navigation::GetNextIndex(selected_, count, step));
    // Confirming clicks the button itself, so a key runs the same listeners as the mouse.
    if (Navigation::TryConfirm(takeButton.Get())) takeButton->Click();
}

void WidgetsDemoList::Take() {
    if (selected_ >= 0) taken.Run(entries[static_cast<std::size_t>(selected_)].name + " taken");
}

// ---- one key

void WidgetsDemoKey::ShowKey() {
    const KeyBoardManager* keys = KeyBoardManager::TryGetExisting();
    if (!keyText || !keys) return;
    const std::string name = KeyBoardData::GetKeyDisplayName(keys->GetKeyCode(action, EKeySlot::Primary));
    // Waiting comes first, then an action without a key name, then the name itself.
    keyText->SetText(isListening_ ? "…" : name.empty() ? "–" : name);
}

void WidgetsDemoKey::Listen() {
    isListening_ = true;
    ShowKey();
}

void WidgetsDemoKey::OnUpdate() {
    KeyBoardManager* keys = KeyBoardManager::TryGetExisting();
    if (!isListening_ || !keys || !Input::Shared().AnyWentDown()) return;
    // The first listed code that went down in this frame wins. A key that isn't in the list leaves
    // the widget waiting.
    for (const std::int32_t code : KeyBoardData::AvailableKeyCodes) {
        if (!Input::Shared().WentDown(code)) continue;
        // Cleared before the binding is set, because the change event leads back to ShowKey, which
        // would still show the waiting sign.
        isListening_ = false;
        if (code != key::kEscape) keys->SetKeyBinding(action, EKeySlot::Primary, code, true);
        // Needed after Escape too, where no binding changes and no event would refresh the label.
        ShowKey();
        return;
    }
}

void WidgetsDemoKey::OnEnable() {
    KeyBoardManager::OnKeyBindingChanged.Add(this, &WidgetsDemoKey::OnKeyBindingChanged);
    // Catches up with bindings changed while this was disabled and not subscribed.
    ShowKey();
}
void WidgetsDemoKey::OnDisable() {
    KeyBoardManager::OnKeyBindingChanged.Remove(this, &WidgetsDemoKey::OnKeyBindingChanged);
    // Otherwise a wait cut short by closing would take the first key pressed after reopening.
    isListening_ = false;
}

}  // namespace game
