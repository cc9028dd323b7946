// What scene files and templates may say about the interface.

#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/render/camera.h"
#include "engine/render/material.h"
#include "engine/render/sprite.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/canvas/canvas_scaler.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/graphics/masks.h"
#include "engine/ui/graphics/raw_image.h"
#include "engine/ui/layout/grid_layout.h"
#include "engine/ui/layout/layout_element.h"
#include "engine/ui/layout/line_layout.h"
#include "engine/ui/layout/size_fitter.h"
#include "engine/ui/pointer/event_trigger.h"
#include "engine/ui/pointer/hit_tester.h"

namespace engine {
namespace {

// One value of a scaler's settings.
template <auto Member>
auto Get(CanvasScaler& scaler) {
    // Member is a pointer to one member, fixed at compile time. The value is returned as a copy,
    // so a reader can't change the scaler's settings behind its back.
    return scaler.Values().*Member;
}
// Value is a parameter of its own so that the macro below can name one definite function; nothing
// could be deduced from a bare address.
template <auto Member, class Value>
void Set(CanvasScaler& scaler, Value value) {
    // The settings go back as a whole, so the present ones are read first and a single member is
    // replaced. Setting "match", for example, keeps the reference resolution, and properties may
    // be set in any order.
    CanvasScaler::Settings values = scaler.Values();
    values.*Member = value;
    scaler.SetValues(values);
}
// Expands to the three arguments of Property: name, getter and setter. SCALER_VALUE(match) gives
// "match" and the two functions for Settings::match. The name is the member's own, so renaming a
// member also renames what files have to say.
#define SCALER_VALUE(member)                                                                  \
#member, &Get < &CanvasScaler::Settings::member>, &Set < &CanvasScaler::Settings::member, \
        decltype(CanvasScaler::Settings::member)>

}  // namespace

// ---- canvases

REGISTER_ENUM(CanvasMode).All();
// The quoted names are what files refer to, so they must stay when an accessor is renamed. Values
// pass through the setters and not straight into fields, so whatever a setter does also happens
// here.
REGISTER_TYPE(Canvas)
    .Property("mode", &Canvas::Mode, &Canvas::SetMode)
    .Property("camera", &Canvas::Camera, &Canvas::SetCamera)
    .Property("planeDistance", &Canvas::PlaneDistance, &Canvas::SetPlaneDistance)
    .Property("sortingLayer", &Canvas::SortingLayerName, &Canvas::SetSortingLayerName)
    .Property("sortingOrder", &Canvas::SortingOrder, &Canvas::SetSortingOrder)
    .Property("overridesSorting", &Canvas::OverridesSorting, &Canvas::SetOverridesSorting)
    .Property("isPixelPerfect", &Canvas::IsPixelPerfect, &Canvas::SetPixelPerfect);

REGISTER_ENUM(ScaleMode).All();
REGISTER_ENUM(ScreenMatch).All();
REGISTER_ENUM(PhysicalUnit).All();
// Unlike the other types, the scaler keeps its values in one struct, so each property set here is
// one call of SetValues.
REGISTER_TYPE(CanvasScaler)
    .Property(SCALER_VALUE(mode))
    .Property(SCALER_VALUE(referencePixelsPerUnit))
    .Property(SCALER_VALUE(scaleFactor))
    .Property(SCALER_VALUE(referenceResolution))
    .Property(SCALER_VALUE(screenMatch))
    .Property(SCALER_VALUE(match))
    .Property(SCALER_VALUE(physicalUnit))
    .Property(SCALER_VALUE(fallbackScreenDpi))
    .Property(SCALER_VALUE(defaultSpriteDpi))
    .Property(SCALER_VALUE(dynamicPixelsPerUnit));

// Three setters are listed twice: as properties, for a value that is stated, and as operations
// under the setter's name, for a call. Whether parents are ignored can only be stated.
REGISTER_TYPE(CanvasGroup)
    .Property("alpha", &CanvasGroup::Alpha, &CanvasGroup::SetAlpha)
    .Property("isInteractable", &CanvasGroup::IsInteractable, &CanvasGroup::SetInteractable)
    .Property("blocksPointer", &CanvasGroup::BlocksPointer, &CanvasGroup::SetBlocksPointer)
    .Property("ignoresParents", &CanvasGroup::IgnoresParents, &CanvasGroup::SetIgnoresParents)
    .Operation("SetAlpha", &CanvasGroup::SetAlpha)
    .Operation("SetInteractable", &CanvasGroup::SetInteractable)
    .Operation("SetBlocksPointer", &CanvasGroup::SetBlocksPointer);

// ---- graphics

REGISTER_TYPE(Graphic)
    .Property("color", &Graphic::Color, &Graphic::SetColor)
    .Property("material", &Graphic::Material, &Graphic::SetMaterial)
    .Property("isPointerTarget", &Graphic::IsPointerTarget, &Graphic::SetPointerTarget)
    .Property("isMaskable", &Graphic::IsMaskable, &Graphic::SetMaskable)
    .Operation("SetAlpha", &Graphic::SetAlpha);
// Refers to the property by its text, so it has to change together with the name in the
// registration above.
MAY_STAY_EMPTY(Graphic, "material");

REGISTER_ENUM(ImageKind).All();
REGISTER_ENUM(FillMethod).All();
// Color, material and the other properties of Graphic come through the base and are not repeated
// here; only what an image adds is listed.
REGISTER_TYPE(Image)
    .Base<Graphic>()
    .Property("sprite", &Image::Sprite, &Image::SetSprite)
    .Property("kind", &Image::Kind, &Image::SetKind)
    .Property("pixelsPerUnitMultiplier", &Image::PixelsPerUnitMultiplier, &Image::SetPixelsPerUnitMultiplier)
    .Property("fillsCenter", &Image::FillsCenter, &Image::SetFillsCenter)
    .Property("keepsAspect", &Image::KeepsAspect, &Image::SetKeepsAspect)
    .Property("fillMethod", &Image::FillMethod, &Image::SetFillMethod)
    .Property("fillAmount", &Image::FillAmount, &Image::SetFillAmount)
    .Property("isFillReversed", &Image::IsFillReversed, &Image::SetFillReversed)
    .Property("hitAlpha", &Image::HitAlpha, &Image::SetHitAlpha)
    .Operation("SetFillAmount", &Image::SetFillAmount);

REGISTER_TYPE(RawImage)
    .Base<Graphic>()
    .Property("texture", &RawImage::Texture, &RawImage::SetTexture)
    .Property(
        "uvRect",
        [](RawImage& image) {
            // A rectangle travels as four numbers in the order x, y, width, height.
            const Rect& rect = image.UvRect();
            return Vector4{rect.x, rect.y, rect.width, rect.height};
        },
        [](RawImage& image, const Vector4& rect) {
            // The reverse of the above: z is the width and w the height, not the far corner. (0.5,
            // 0, 0.5, 1) is the right half of a texture.
            image.SetUvRect({rect.x, rect.y, rect.z, rect.w});
        });

REGISTER_TYPE(RectMask).Property("padding", &RectMask::Padding, &RectMask::SetPadding);
REGISTER_TYPE(ImageMask).Property("showsImage", &ImageMask::ShowsImage, &ImageMask::SetShowsImage);

// ---- layouts

REGISTER_ENUM(LayoutAxis).All();
REGISTER_ENUM(LayoutAlignment).All();
// A plain value without setters, so its members are registered as fields. A layout gets it as a
// whole through its "padding" property, and thereby through SetPadding.
REGISTER_TYPE(LayoutPadding)
    .Field("left", &LayoutPadding::left)
    .Field("right", &LayoutPadding::right)
    .Field("top", &LayoutPadding::top)
    .Field("bottom", &LayoutPadding::bottom);

// The accessors of "priority" carry a longer name than the property; files use the short one.
REGISTER_TYPE(LayoutElement)
    .Property("minWidth", &LayoutElement::MinWidth, &LayoutElement::SetMinWidth)
    .Property("minHeight", &LayoutElement::MinHeight, &LayoutElement::SetMinHeight)
    .Property("preferredWidth", &LayoutElement::PreferredWidth, &LayoutElement::SetPreferredWidth)
    .Property("preferredHeight", &LayoutElement::PreferredHeight, &LayoutElement::SetPreferredHeight)
    .Property("flexibleWidth", &LayoutElement::FlexibleWidth, &LayoutElement::SetFlexibleWidth)
    .Property("flexibleHeight", &LayoutElement::FlexibleHeight, &LayoutElement::SetFlexibleHeight)
    .Property("ignoresLayout", &LayoutElement::IgnoresLayout, &LayoutElement::SetIgnoresLayout)
    .Property("priority", &LayoutElement::LayoutPriority, &LayoutElement::SetLayoutPriority);

// Holds what line and grid layouts share; both name it as their base below.
REGISTER_TYPE(LayoutGroup)
    .Property("padding", &LayoutGroup::Padding, &LayoutGroup::SetPadding)
    .Property("childAlignment", &LayoutGroup::ChildAlignment, &LayoutGroup::SetChildAlignment);
// Stands between the group and the two directions, so whatever is added here is open to horizontal
// and vertical layouts alike.
REGISTER_TYPE(LineLayout)
    .Base<LayoutGroup>()
    .Property("spacing", &LineLayout::Spacing, &LineLayout::SetSpacing)
    .Property("isReversed", &LineLayout::IsReversed, &LineLayout::SetReversed)
    .Property("controlsWidth", &LineLayout::ControlsWidth, &LineLayout::SetControlsWidth)
    .Property("controlsHeight", &LineLayout::ControlsHeight, &LineLayout::SetControlsHeight)
    .Property("expandsWidth", &LineLayout::ExpandsWidth, &LineLayout::SetExpandsWidth)
    .Property("expandsHeight", &LineLayout::ExpandsHeight, &LineLayout::SetExpandsHeight)
    .Property("usesScaleX", &LineLayout::UsesScaleX, &LineLayout::SetUsesScaleX)
    .Property("usesScaleY", &LineLayout::UsesScaleY, &LineLayout::SetUsesScaleY);
// Adds no property of its own: "spacing" comes from the line layout and "padding" from the group
// above that.
REGISTER_TYPE(HorizontalLayout).Base<LineLayout>();
REGISTER_TYPE(VerticalLayout).Base<LineLayout>();

REGISTER_ENUM(GridConstraint).All();
REGISTER_ENUM(GridCorner).All();
// Has its own "spacing", because it derives from the group directly and inherits nothing from the
// line layout.
REGISTER_TYPE(GridLayout)
    .Base<LayoutGroup>()
    .Property("cellSize", &GridLayout::CellSize, &GridLayout::SetCellSize)
    .Property("spacing", &GridLayout::Spacing, &GridLayout::SetSpacing)
    .Property("constraint", &GridLayout::Constraint, &GridLayout::SetConstraint)
    .Property("constraintCount", &GridLayout::ConstraintCount, &GridLayout::SetConstraintCount)
    .Property("startCorner", &GridLayout::StartCorner, &GridLayout::SetStartCorner)
    .Property("startAxis", &GridLayout::StartAxis, &GridLayout::SetStartAxis);

REGISTER_ENUM(FitMode).All();
REGISTER_TYPE(SizeFitter)
    .Property("horizontalFit", &SizeFitter::HorizontalFit, &SizeFitter::SetHorizontalFit)
    .Property("verticalFit", &SizeFitter::VerticalFit, &SizeFitter::SetVerticalFit);

// ---- the pointer

REGISTER_TYPE(HitTester).Property("ignoresReversed", &HitTester::IgnoresReversed,
                                  &HitTester::SetIgnoresReversed);
// Has no properties: its handlers are functions, which code adds with Add for one kind of event at
// a time.
REGISTER_TYPE(EventTrigger);

}  // namespace engine
