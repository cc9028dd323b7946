// What scene files and templates may say about widgets. Parts come after the values that they show: a copy
// shows them on its original's parts for a moment, where they change nothing.

#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
#include "engine/ui/widgets/dropdown.h"
#include "engine/ui/widgets/progress_bar.h"
#include "engine/ui/widgets/scroll_view.h"
#include "engine/ui/widgets/scrollbar.h"
#include "engine/ui/widgets/slider.h"
#include "engine/ui/widgets/text_field.h"
#include "engine/ui/widgets/toggle.h"

namespace engine {

REGISTER_ENUM(LookTransition).All();
REGISTER_ENUM(KeyNavigation).All();
REGISTER_TYPE(LookTints)
    .Field("normal", &LookTints::normal)
    .Field("highlighted", &LookTints::highlighted)
    .Field("pressed", &LookTints::pressed)
    .Field("selected", &LookTints::selected)
    .Field("disabled", &LookTints::disabled)
    .Field("multiplier", &LookTints::multiplier)
    .Field("fadeSeconds", &LookTints::fadeSeconds);
REGISTER_TYPE(LookSprites)
    .Field("highlighted", &LookSprites::highlighted)
    .Field("pressed", &LookSprites::pressed)
    .Field("selected", &LookSprites::selected)
    .Field("disabled", &LookSprites::disabled)
    .Field("pressedShift", &LookSprites::pressedShift);
REGISTER_TYPE(Selectable)
    .Property("isInteractable", &Selectable::InteractableSelf, &Selectable::SetInteractable)
    .Property("transition", &Selectable::Transition, &Selectable::SetTransition)
    .Property("tints", &Selectable::Tints, &Selectable::SetTints)
    .Property("sprites", &Selectable::Sprites, &Selectable::SetSprites)
    .Field("navigation", &Selectable::navigation)
    .Property("targetGraphic", &Selectable::TargetGraphic, &Selectable::SetTargetGraphic)
    .Operation("SetInteractable", &Selectable::SetInteractable)
    .Operation("Select", &Selectable::Select);

REGISTER_TYPE(Button)
    .Base<Selectable>()
    .Field("clicked", &Button::clicked)
    .Operation("Click", &Button::Click);

REGISTER_TYPE(Toggle)
    .Base<Selectable>()
    .Property("isOn", &Toggle::IsOn, &Toggle::SetOnWithoutNotice)
    .Property("mark", &Toggle::Mark, &Toggle::SetMark)
    .Field("valueChanged", &Toggle::valueChanged)
    .Operation("SetOn", &Toggle::SetOn);

REGISTER_ENUM(SlideDirection).All();
REGISTER_TYPE(Slider)
    .Base<Selectable>()
    .Property("direction", &Slider::Direction, &Slider::SetDirection)
    .Property("minValue", &Slider::MinValue, &Slider::SetMinValue)
    .Property("maxValue", &Slider::MaxValue, &Slider::SetMaxValue)
    .Property("usesWholeNumbers", &Slider::UsesWholeNumbers, &Slider::SetWholeNumbers)
    .Property("value", &Slider::Value, &Slider::SetValueWithoutNotice)
    .Property("fill", &Slider::Fill, &Slider::SetFill)
    .Property("handle", &Slider::Handle, &Slider::SetHandle)
    .Field("valueChanged", &Slider::valueChanged)
    .Operation("SetValue", &Slider::SetValue);

REGISTER_TYPE(Scrollbar)
    .Base<Selectable>()
    .Property("direction", &Scrollbar::Direction, &Scrollbar::SetDirection)
    .Property("size", &Scrollbar::Size, &Scrollbar::SetSize)
    .Property("value", &Scrollbar::Value, &Scrollbar::SetValueWithoutNotice)
    .Property("handle", &Scrollbar::Handle, &Scrollbar::SetHandle)
    .Field("valueChanged", &Scrollbar::valueChanged);

REGISTER_ENUM(ScrollMovement).All();
REGISTER_ENUM(ScrollbarVisibility).All();
REGISTER_TYPE(ScrollView)
    .Field("isHorizontal", &ScrollView::isHorizontal)
    .Field("isVertical", &ScrollView::isVertical)
    .Field("movement", &ScrollView::movement)
    .Field("elasticity", &ScrollView::elasticity)
    .Field("hasInertia", &ScrollView::hasInertia)
    .Field("decelerationRate", &ScrollView::decelerationRate)
    .Field("sensitivity", &ScrollView::sensitivity)
    .Field("scrollbarVisibility", &ScrollView::scrollbarVisibility)
    .Property("content", &ScrollView::Content, &ScrollView::SetContent)
    .Property("viewport", &ScrollView::Viewport, &ScrollView::SetViewport)
    .Property("horizontalScrollbar", &ScrollView::HorizontalScrollbar, &ScrollView::SetHorizontalScrollbar)
    .Property("verticalScrollbar", &ScrollView::VerticalScrollbar, &ScrollView::SetVerticalScrollbar)
    .Field("valueChanged", &ScrollView::valueChanged);
MAY_STAY_EMPTY(ScrollView, "horizontalScrollbar");

REGISTER_TYPE(DropdownOption).Field("text", &DropdownOption::text).Field("picture", &DropdownOption::picture);
REGISTER_TYPE(Dropdown)
    .Base<Selectable>()
    .Property("options", &Dropdown::Options,
              [](Dropdown& dropdown, std::vector<DropdownOption> options) {
                  dropdown.SetOptions(std::move(options));
              })
    .Property("value", &Dropdown::Value, &Dropdown::SetValueWithoutNotice)
    .Property("caption", &Dropdown::Caption, &Dropdown::SetCaption)
    .Property("captionPicture", &Dropdown::CaptionPicture, &Dropdown::SetCaptionPicture)
    .Property("template", &Dropdown::Template, &Dropdown::SetTemplate)
    .Field("valueChanged", &Dropdown::valueChanged);
MAY_STAY_EMPTY(Dropdown, "captionPicture");

REGISTER_TYPE(ProgressBar)
    .Field("animationSeconds", &ProgressBar::animationSeconds)
    .Field("initialFill", &ProgressBar::initialFill)
    .Field("setsInitialFill", &ProgressBar::setsInitialFill)
    .Field("textMultiplier", &ProgressBar::textMultiplier)
    .Property("text", &ProgressBar::Text, &ProgressBar::SetTextLabel)
    .Property("fill", &ProgressBar::Fill, &ProgressBar::SetFillObject)
    .Operation("SetFill", &ProgressBar::SetFill)
    .Operation("AnimateFill", &ProgressBar::AnimateFill);

REGISTER_TYPE(TextField);

}  // namespace engine
