#pragma once

#include "engine/base/event.h"
#include "engine/scene/component.h"
#include "engine/ui/pointer/pointer_handlers.h"
#include "ui/handbook/handbook_catalog.h"

namespace engine {
class Toggle;
}

namespace game {

// The switches that narrow down the items and the skills. They are found by name below it: "Check_Rank1",
// "Check_ShopItem", "Tag_Poison" and so on. Both tabs share the chosen tags; a pick list has choices of its
// own.
class HandbookFilterPanel : public Component {
public:
    Event<> Changed;

    void SetSharedFilterUIVisible(bool isVisible);
    // Shows the switches of the item or of the skill tab.
    void ShowFor(bool isItemTab, bool isSelection);
    HandbokFilter Filter() const;
    void ToggleCheckBox(const std::string& key);
    void ToggleTag(EItemTag tag);
    void ResetSelectionChoices() { selection_ = {}; }

    void OnCreate() override;

private:
    struct Choices {
        // The boxes that are off, by tab.
        std::set<std::string> off[2];
        std::set<EItemTag> tags;
    };

    Choices& InForce() { return isSelection_ ? selection_ : normal_; }
    Toggle* Box(const std::string& name) const;
    void SyncCheckBoxVisuals();
    void SyncRarity(const Choices& choices, HandbokFilter& filter) const;
    static void SyncFilterTagsFromCheckBoxes(const Choices& choices, HandbokFilter& filter);
    template <class T>
    void Flip(std::set<T>& set, const T& value, bool meansOn);

    Choices normal_, selection_;
    bool isLoot_ = false, isSelection_ = false;
};

// Names the family whose switch the pointer is on: cards speak of "Energy items", but show only the symbol.
class HandbookFamilyName : public Component, public PointerEnterHandler, public PointerExitHandler {
public:
    void OnPointerEnter(PointerEvent* event) override;
    void OnPointerExit(PointerEvent* event) override;
};

}  // namespace game
