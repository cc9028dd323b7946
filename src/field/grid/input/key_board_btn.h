#pragma once

#include "core/prelude.h"
#include "engine/base/event.h"
#include "engine/scene/component.h"
#include "engine/time/task.h"
#include "engine/ui/pointer/pointer_handlers.h"
#include "field/grid/input/key_board_data.h"

namespace engine {
class Button;
class Label;
}  // namespace engine

namespace game {

class KeyBoardListener;

// Shows the key in one slot of an action. After a click it takes the next key for that slot: Escape empties
// the slot, and a mouse button leaves it as it is. A button that can't be clicked keeps the text it was
// given.
class KeyBoardBtn : public Component, public PointerEnterHandler {
public:
    // Whether a key that another slot holds is taken from there, or refused.
    bool replaceConflict = true;

    void Init(EKeyBoardType action, EKeySlot slot);
    // Stays true for the rest of the frame in which the key went down, so that a window can leave Escape
    // alone.
    bool IsListening() const { return isListening; }
    void RefreshDisplay();

    void OnPointerEnter(PointerEvent* event) override;
    void OnDisable() override;
    void OnDestroy() override { subscriptions_.Clear(); }

private:
    void OnKeyBindingChanged(EKeyBoardType action, EKeySlot slot, std::int32_t keyCode);
    void OnButtonClick();
    Task<> ListenKeyAsync();
    void CancelListening();
    void EndListening();
    void StartCooldown() const;
    void Deselect();
    void TakeKey(std::int32_t keyCode);

    Ref<KeyBoardListener> keyBoardListener;
    Ref<Button> btn;
    Ref<Label> text;
    EKeyBoardType keyBoardType = EKeyBoardType::Drag;
    EKeySlot keySlot = EKeySlot::Primary;
    bool isListening = false;
    SubscriptionBag subscriptions_;
};

// A row of the key page: one action with its two slots.
class KeyBind : public Component {
public:
    EKeyBoardType keyBoardType = EKeyBoardType::Drag;
    Ref<Label> text;
    Ref<KeyBoardBtn> primaryKeyBtn, secondaryKeyBtn;

    void OnStart() override;
};

}  // namespace game
