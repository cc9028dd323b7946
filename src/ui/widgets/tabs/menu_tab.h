#pragma once

#include "core/prelude.h"
#include "engine/registry/operations.h"
#include "engine/scene/component.h"
#include "engine/ui/pointer/pointer_handlers.h"

#include <vector>

namespace engine {
class FeedbackPlayer;
class Image;
class Sprite;
}  // namespace engine

namespace game {

class MenuTab;
class MenuTabGroup;
using MenuTabEvent = Operations<Ref<MenuTab>>;
using MenuTabChangedEvent = Operations<Ref<MenuTab>, std::int32_t>;

// One picture in a strip of tabs.
class MenuTab : public Component,
                public PointerEnterHandler,
                public PointerExitHandler,
                public PointerClickHandler {
public:
    Ref<Sprite> normalSprite, hoverSprite, highlightSprite;
    Ref<MenuTabGroup> tabGroup;
    // Unless another has been chosen by then.
    bool startsSelected = false;
    Ref<FeedbackPlayer> clickFeedback;
    // On every click, also on the chosen tab.
    OperationList onTabClicked;
    MenuTabEvent onTabClickedWithParam;

    OperationList& OnTabClicked() { return onTabClicked; }
    MenuTabEvent& OnTabClickedWithParam() { return onTabClickedWithParam; }
    bool IsHighlighted() const { return _isHighlighted; }
    void SetHighlight(bool isHighlighted);
    void SetSprite(Ref<Sprite> sprite);

    void OnPointerEnter(PointerEvent* event) override;
    void OnPointerExit(PointerEvent* event) override;
    void OnPointerClick(PointerEvent* event) override;

    void OnCreate() override;
    void OnStart() override;
    void OnDestroy() override;

private:
    Ref<Image> _image;
    bool _isHighlighted = false;
};

// Of its tabs one at most is chosen.
class MenuTabGroup : public Component {
public:
    std::vector<Ref<MenuTab>> tabs;
    // Only when another one is chosen. −1 for a tab that isn't in the list.
    Operations<std::int32_t> onTabIndexChanged;
    MenuTabChangedEvent onTabChanged;

    Operations<std::int32_t>& OnTabIndexChanged() { return onTabIndexChanged; }
    MenuTabChangedEvent& OnTabChanged() { return onTabChanged; }
    MenuTab* CurrentSelected() const { return _currentSelected.Get(); }

    void RegisterTab(MenuTab* tab);
    void UnregisterTab(MenuTab* tab);
    void SelectTab(MenuTab* tab);
    // Nothing when there is no such tab.
    void SelectTabByIndex(std::int32_t index);
    void ClearAllHighlights();

private:
    Ref<MenuTab> _currentSelected;
};

}  // namespace game
