#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"
#include "engine/ui/pointer/pointer_handlers.h"

namespace engine {
class Image;
class RawImage;
class Selectable;
class Sprite;
}  // namespace engine

namespace game {

// A picture for on and one for off.
class SwichButton : public Component {
public:
    // None: the picture on its own object.
    Ref<Image> img;
    bool defaultOnOff = false;
    Ref<Sprite> onSprite, offSprite;

    Sprite* OnSprite() const { return onSprite.Get(); }
    Sprite* OffSprite() const { return offSprite.Get(); }
    void SetIsOnWithoutNotify(bool isOn);
    // The other way round.
    void OnClick() { SetIsOnWithoutNotify(!defaultOnOff); }

    void OnStart() override { SetIsOnWithoutNotify(defaultOnOff); }
};

// A child that is hit in its parent's place: the parent looks pressed and gets the click.
class SyncStateToParent : public Component,
                          public PointerDownHandler,
                          public PointerUpHandler,
                          public PointerEnterHandler,
                          public PointerExitHandler,
                          public PointerClickHandler {
public:
    void OnPointerDown(PointerEvent* event) override;
    void OnPointerUp(PointerEvent* event) override;
    void OnPointerEnter(PointerEvent* event) override;
    void OnPointerExit(PointerEvent* event) override;
    void OnPointerClick(PointerEvent* event) override;

    void OnCreate() override;

private:
    Ref<Selectable> parentSelectable;
    Ref<PointerClickHandler> parentClickHandler;
};

// A background that wanders: how much of its texture passes in a second of the game's time.
class UIScroller : public Component {
public:
    float xSpeed = 0, ySpeed = 0;

    void OnCreate() override;
    void OnUpdate() override;

private:
    Ref<RawImage> image;
};

}  // namespace game
