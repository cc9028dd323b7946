/*
 * Extends the engine's dropdown with its own sorting, row highlighting and clearing of the
 * selection, and adds a turning arrow and click sounds. Opening the list silences the root
 * control, collects the rows and raises DropdownOpened; closing undoes this and raises
 * DropdownClosed, and the arrow follows these two events. In between, OnUpdate asks the list's
 * HitTester each frame which row is under the pointer. DropdownInitializer puts the sound hook on
 * the template's item and, at each opening, on the blocker.
 */
#include "ui/front_end/settings/dropdown_widgets.h"

#include "engine/input/input.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/pointer/hit_tester.h"
#include "engine/ui/pointer/pointer_events.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/toggle.h"
#include "presentation/audio/audio_manager.h"

namespace game {

REGISTER_TYPE(FuckDropdown)
    .Base<Dropdown>()
    .Field("targetSortingLayerName", &FuckDropdown::targetSortingLayerName)
    .Field("targetSortingOrder", &FuckDropdown::targetSortingOrder);
REGISTER_TYPE(DropdownArrowAnimator)
    .Field("arrow", &DropdownArrowAnimator::arrow)
    .Field("duration", &DropdownArrowAnimator::duration)
    .Field("closedZ", &DropdownArrowAnimator::closedZ)
    .Field("openedZ", &DropdownArrowAnimator::openedZ);
REGISTER_TYPE(DropdownPointerDownAudioHook);

// ---- the list

void FuckDropdown::SortAt(SceneObject& object, std::int32_t order) const {
    Canvas* canvas = object.TryGet<Canvas>();
    // An object without a canvas keeps its place in the drawing order.
    if (!canvas) return;
    canvas->SetOverridesSorting(true);
    canvas->SetSortingLayerName(targetSortingLayerName);
    canvas->SetSortingOrder(order);
}

SceneObject* FuckDropdown::CreateBlocker(Canvas& rootCanvas) {
    SceneObject* blocker = Dropdown::CreateBlocker(rootCanvas);
    // One below the list: with a targetSortingOrder of 100 the list sorts at 100 and the blocker
    // at 99, so it doesn't cover the rows.
    SortAt(*blocker, targetSortingOrder - 1);
    return blocker;
}

void FuckDropdown::DisableRootInteraction() {
    Graphic* own = TargetGraphic();
    if (!own) return;
    ClearRootVisualState();
    // Saved before the next two lines overwrite both values; RestoreRootInteraction puts them
    // back.
    savedRoot_ = {own->IsPointerTarget(), Transition()};
    own->SetPointerTarget(false);
    SetTransition(LookTransition::None);
}

void FuckDropdown::RestoreRootInteraction() {
    // Emptied as it is read, so a second call without a new opening changes nothing.
    const auto saved = std::exchange(savedRoot_, std::nullopt);
    if (!saved || !TargetGraphic()) return;
    TargetGraphic()->SetPointerTarget(saved->isPointerTarget);
    SetTransition(saved->transition);
}

SceneObject* FuckDropdown::CreateDropdownList(SceneObject& listTemplate) {
    DisableRootInteraction();
    SceneObject* list = Dropdown::CreateDropdownList(listTemplate);
    SortAt(*list, targetSortingOrder);
    currentListRaycaster_ = list->GetOrAdd<HitTester>();
    FixDropdownListRaycast(*list);
    // A clean-up still waiting from the last closing could take the selection away from the list
    // just opened.
    cleanUp_.Stop();
    // Raised last, so listeners find the list finished.
    DropdownOpened.Raise();
    return list;
}

void FuckDropdown::FixDropdownListRaycast(SceneObject& list) {
    for (Image* image : list.GetAllBelow<Image>(true))
        if (image->Name() == "Viewport" || image->Name() == "Item Background") image->SetPointerTarget(true);
    for (Label* label : list.GetAllBelow<Label>(true)) label->SetPointerTarget(false);
    for (Toggle* toggle : list.GetAllBelow<Toggle>()) {
        // The rows' sprites are set by ApplyToggleHoverState, and a transition of the toggle's own
        // would compete with it.
        toggle->SetTransition(LookTransition::None);
        auto* image = dynamic_cast<Image*>(toggle->TargetGraphic());
        if (!image) continue;
        image->SetPointerTarget(true);
        // The present sprite is remembered as the plain look to return to.
        currentListToggles_.push_back({toggle, image, image->Sprite()});
    }
}

void FuckDropdown::OnUpdate() {
    if (currentListRaycaster_) UpdateHoveredItemFromListRaycast();
}

void FuckDropdown::UpdateHoveredItemFromListRaycast() {
    const Input& input = Input::Shared();
    raycastResults_.clear();
    // A finger points at nothing until it taps, and the unseen mouse may rest on any row.
    if (!input.IsTouchMode()) currentListRaycaster_->CollectHits(input.Pointer(), raycastResults_);
    // The first hit decides, and its row is the toggle above it. With no hit no row is hovered.
    const Toggle* hovered =
        raycastResults_.empty() ? nullptr : raycastResults_.front().object->TryGetAbove<Toggle>();
    // Goes through all the rows, so the one the pointer has left gets its former look back.
    for (const Item& item : currentListToggles_) ApplyToggleHoverState(item, item.toggle == hovered);
}

void FuckDropdown::ApplyToggleHoverState(const Item& item, bool isHovered) {
    const LookSprites& looks = item.toggle->Sprites();
    // Hovered comes before ticked, and ticked before plain. A missing sprite falls through: a
    // hovered, ticked row without a highlighted sprite shows the selected one.
    item.image->SetSprite(isHovered && looks.highlighted          ? looks.highlighted
                          : item.toggle->IsOn() && looks.selected ? looks.selected
                                                                  : item.normalSprite);
}

void FuckDropdown::OnPointerEnter(PointerEvent* event) {
    // While the list is open the root must not light up again.
    if (!IsExpanded()) Dropdown::OnPointerEnter(event);
}

void FuckDropdown::DestroyDropdownList(SceneObject& list) {
    DropdownClosed.Raise();
    // Rows and hit tester are forgotten before the list is destroyed, so OnUpdate can't reach into
    // it afterwards.
    currentListToggles_.clear();
    currentListRaycaster_ = nullptr;
    RestoreRootInteraction();
    // Cleared now and once more in the next frame.
    ClearParentSelectedState();
    ScheduleClearParentSelectedState();
    Dropdown::DestroyDropdownList(list);
}

void FuckDropdown::ClearParentSelectedState() {
    auto& pointer = World().Module<PointerEvents>();
    const SceneObject* selected = pointer.Selected();
    // A selection outside this dropdown is left alone.
    if (selected && (selected == &Object() || selected->IsBelow(Object()))) pointer.Select(nullptr);
    ClearRootVisualState();
}

// The click that closes the list may still select something in it.
void FuckDropdown::ScheduleClearParentSelectedState() {
    if (IsActiveAndEnabled() && IsLive()) cleanUp_ = StartRoutine(ClearParentSelectedStateNextFrame());
}

Routine FuckDropdown::ClearParentSelectedStateNextFrame() {
    co_await NextFrame();
    ClearParentSelectedState();
}

// ---- the arrow

void DropdownArrowAnimator::OnEnable() {
    if (auto* dropdown = TryGet<FuckDropdown>()) {
        dropdown->DropdownOpened.Add(this, [this] { PlayRotate(openedZ, false); });
        dropdown->DropdownClosed.Add(this, [this] { PlayRotate(closedZ, true); });
    }
    if (arrow) arrow->SetLocalAngle(closedZ);
}

void DropdownArrowAnimator::OnDisable() {
    turn_.Stop();
    auto* dropdown = TryGet<FuckDropdown>();
    if (!dropdown) return;
    // OnEnable adds the listeners each time, so without the removal they would pile up.
    dropdown->DropdownOpened.RemoveAll(this);
    dropdown->DropdownClosed.RemoveAll(this);
}

void DropdownArrowAnimator::PlayRotate(float targetZ, bool turnsCounterClockwise) {
    // A new turn starts from the angle the arrow has reached, so closing during the opening
    // doesn't make it jump.
    turn_.Stop();
    if (arrow && IsActiveAndEnabled()) turn_ = StartRoutine(Rotate(targetZ, turnsCounterClockwise));
}

Routine DropdownArrowAnimator::Rotate(float targetZ, bool turnsCounterClockwise) {
    const float start = arrow->LocalAngle();
    // The direction is fixed even where both ways are equally long: from 180 to 0 counterclockwise
    // the way is +180, from 0 to 180 clockwise it is −180.
    const float way = turnsCounterClockwise ? Repeat(targetZ - start, 360) : -Repeat(start - targetZ, 360);
    for (float elapsed = 0; elapsed < duration && !ApproximatelyZero(way);) {
        elapsed += Clock().UnscaledDelta();
        arrow->SetLocalAngle(start + way * Clamp01(elapsed / duration));
        co_await NextFrame();
    }
    // Sets the exact target, also when the loop was skipped because the duration or the way is
    // zero.
    arrow->SetLocalAngle(targetZ);
}

// ---- the sounds

void DropdownPointerDownAudioHook::OnPointerDown(PointerEvent*) {
    Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Interact_OnButtonClick);
}

void DropdownInitializer::SetupItemPointerDownAudio() const {
    const SceneObject* list = List().Template();
    if (Toggle* item = list ? list->TryGetBelow<Toggle>(true) : nullptr)
        item->Object().GetOrAdd<DropdownPointerDownAudioHook>();
}

void DropdownInitializer::OnUpdate() {
    const bool isExpanded = List().IsExpanded();
    // Stores the new state and tests the old one, so the sound is bound only in the frame that
    // first sees the list open. An override of OnUpdate has to call this one.
    if (!std::exchange(wasExpanded_, isExpanded) && isExpanded) BindBlockerCloseAudio();
}

void DropdownInitializer::BindBlockerCloseAudio() const {
    // The blocker is made on opening, so unlike the template's item it can't be given its hook
    // beforehand. It is searched from the root canvas, by name.
    for (SceneObject* blocker : Object().TryGetAbove<Canvas>()->Root().Object().FindAllByPrefix("Blocker"))
        if (blocker->IsActive()) blocker->GetOrAdd<DropdownPointerDownAudioHook>();
}

}  // namespace game
