#pragma once

#include "core/prelude.h"
#include "engine/scene/routine.h"
#include "engine/ui/pointer/pointer_event.h"
#include "engine/ui/widgets/dropdown.h"

namespace engine {
class HitTester;
}

namespace game {

// A dropdown whose list lies above every window, and that keeps still itself while the list is open.
class FuckDropdown : public Dropdown {
public:
    std::string targetSortingLayerName = "SettingUI";
    // The blocker lies one below.
    std::int32_t targetSortingOrder = 30000;
    Event<> DropdownOpened, DropdownClosed;

    void OnPointerEnter(PointerEvent* event) override;
    void OnUpdate() override;

protected:
    SceneObject* CreateBlocker(Canvas& rootCanvas) override;
    SceneObject* CreateDropdownList(SceneObject& listTemplate) override;
    void DestroyDropdownList(SceneObject& list) override;

private:
    struct Item {
        Ref<Toggle> toggle;
        Ref<Image> image;
        Ref<Sprite> normalSprite;
    };
    struct RootInteraction {
        bool isPointerTarget;
        LookTransition transition;
    };

    void SortAt(SceneObject& object, std::int32_t order) const;
    void DisableRootInteraction();
    void RestoreRootInteraction();
    void ClearRootVisualState() { ShowLook(WidgetLook::Normal, false); }
    void FixDropdownListRaycast(SceneObject& list);
    void UpdateHoveredItemFromListRaycast();
    static void ApplyToggleHoverState(const Item& item, bool isHovered);
    void ScheduleClearParentSelectedState();
    void ClearParentSelectedState();
    Routine ClearParentSelectedStateNextFrame();

    std::vector<Item> currentListToggles_;
    Ref<HitTester> currentListRaycaster_;
    std::vector<PointerHit> raycastResults_;
    std::optional<RootInteraction> savedRoot_;
    RoutineHandle cleanUp_;
};

// Turns the arrow of the dropdown on its object: one way as the list opens, and back as it closes.
class DropdownArrowAnimator : public Component {
public:
    Ref<engine::Transform> arrow;
    float duration = 0.16f;
    float closedZ = 0, openedZ = 180;

    void PlayRotate(float targetZ, bool turnsCounterClockwise);

    void OnEnable() override;
    void OnDisable() override;

private:
    Routine Rotate(float targetZ, bool turnsCounterClockwise);

    RoutineHandle turn_;
};

// Clicks when its object is pressed.
class DropdownPointerDownAudioHook : public Component, public PointerDownHandler {
public:
    void OnPointerDown(PointerEvent* event) override;
};

// Fills the dropdown on its object, and gives it, its items and the blocker around its list their sound.
class DropdownInitializer : public DropdownPointerDownAudioHook {
public:
    void OnUpdate() override;

protected:
    Dropdown& List() const { return Get<Dropdown>(); }
    void SetupItemPointerDownAudio() const;

private:
    void BindBlockerCloseAudio() const;

    bool wasExpanded_ = false;
};

}  // namespace game
