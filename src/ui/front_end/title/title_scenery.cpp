/*
 * Small helpers that dress the title scene. Some act once as they are created or started: they
 * read the hour, choose the day or night operations, scatter and turn children, or give a canvas
 * its camera. Others work in each frame, because what they follow can change: depth sets a
 * sprite's order, a text's width sets its background's, and the screen's aspect sets the height of
 * the shot. The day and night parts are linked through the DayNightManager singleton; the rest
 * stand alone.
 */
#include "ui/front_end/title/title_scenery.h"

#include "engine/base/date_time.h"
#include "engine/base/random.h"
#include "engine/language/language.h"
#include "engine/registry/register.h"
#include "engine/render/camera.h"
#include "engine/render/sprite_renderer.h"
#include "engine/render/virtual_camera.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/canvas.h"

namespace game {

REGISTER_TYPE(DayNightManager)
    .Field("dayStartHour", &DayNightManager::dayStartHour)
    .Field("nightStartHour", &DayNightManager::nightStartHour)
    .Field("debugMode", &DayNightManager::debugMode)
    .Field("debugHour", &DayNightManager::debugHour);
REGISTER_TYPE(DayNightLight)
    .Field("onDaytime", &DayNightLight::onDaytime)
    .Field("onNighttime", &DayNightLight::onNighttime);
REGISTER_TYPE(RandomOffsetZ)
    .Field("minOffset", &RandomOffsetZ::minOffset)
    .Field("maxOffset", &RandomOffsetZ::maxOffset);
REGISTER_TYPE(RandomRotateWithCounter)
    .Field("minAngle", &RandomRotateWithCounter::minAngle)
    .Field("maxAngle", &RandomRotateWithCounter::maxAngle)
    .Field("rotateOnAwake", &RandomRotateWithCounter::rotateOnAwake);
REGISTER_TYPE(ZSorting)
    .Field("sortPrecision", &ZSorting::sortPrecision)
    .Field("sortingOrderOffset", &ZSorting::sortingOrderOffset)
    .Field("spriteRenderer", &ZSorting::spriteRenderer);
REGISTER_TYPE(FindCameraForCanvas);
REGISTER_TYPE(MatchRectWidthWithOffset)
    .Field("targetRect", &MatchRectWidthWithOffset::targetRect)
    .Field("widthOffset", &MatchRectWidthWithOffset::widthOffset);
REGISTER_TYPE(StageFraming).Field("halfSize", &StageFraming::halfSize);

void DayNightManager::OnCreate() {
    Singleton::OnCreate();
    UpdateTimeState();
}

void DayNightManager::UpdateTimeState() {
    currentHour_ = debugMode ? debugHour : LocalHour();
}

// The start hour belongs to the day, the end hour to the night. With 6 and 18, 18 is night. If the
// day runs past midnight, as from 20 to 4, both 23 and 2 are day and 12 is night. Equal hours make
// it day all round.
bool DayNightManager::IsHourInDaytime(std::int32_t hour) const {
    if (dayStartHour < nightStartHour) return hour >= dayStartHour && hour < nightStartHour;
    return hour >= dayStartHour || hour < nightStartHour;
}

// Asks on start, not on creation: until the manager's OnCreate has run, its hour is 0. Without a
// manager neither list runs.
void DayNightLight::OnStart() {
    if (const auto* clock = DayNightManager::TryGetExisting())
        (clock->IsDaytime() ? onDaytime : onNighttime).Run();
}

void RandomOffsetZ::OnCreate() {
    for (int i = 0; i < Transform().ChildCount(); ++i) {
        engine::Transform& child = Transform().Child(i);
        // Added to the place each child already has, so the layout in x and y stays.
        child.SetLocalPosition(child.LocalPosition() +
                               Vector3{0, 0, Random::Shared().Range(minOffset, maxOffset)});
    }
}

void RandomRotateWithCounter::OnCreate() {
    if (rotateOnAwake) ApplyRandomRotation();
}

void RandomRotateWithCounter::ApplyRandomRotation() {
    for (int i = 0; i < Transform().ChildCount(); ++i) {
        engine::Transform& child = Transform().Child(i);
        const float angle = Random::Shared().Range(minAngle, maxAngle);
        child.Rotate(angle);
        // Turning the grandchildren back by the same angle cancels the turn: 90 and -90 leave them
        // as they were, only moved round their parent.
        for (int k = 0; k < child.ChildCount(); ++k) child.Child(k).Rotate(-angle);
    }
}

void ZSorting::OnUpdate() {
    if (!spriteRenderer) spriteRenderer = TryGet<SpriteRenderer>();
    if (!spriteRenderer) return;
    // A larger z gives a lower order: at a precision of 100, z = 1.5 gives -150. The sum
    // saturates, so an extreme offset can't wrap round to the other end.
    const std::int32_t depth = RoundToInt(-Transform().Position().z * sortPrecision);
    spriteRenderer->SetSortingOrder(AddSaturating(sortingOrderOffset, depth));
}

void FindCameraForCanvas::OnCreate() {
    Canvas& canvas = Get<Canvas>();
    if (canvas.Mode() == CanvasMode::World) canvas.SetCamera(World().Module<Cameras>().Main());
}

void MatchRectWidthWithOffset::ApplyWidth() {
    const RectTransform* target = targetRect ? targetRect->Transform().TryRect() : nullptr;
    if (target) Transform().MakeRect().SetWidth(target->Size().x + widthOffset);
}

// Fits the width as soon as the language changes, besides the fit in each update.
void MatchRectWidthWithOffset::OnEnable() {
    Language::Shared().selectedLocaleChanged.Add(this, [this](const Locale*) { ApplyWidth(); });
}

void MatchRectWidthWithOffset::OnDisable() {
    Language::Shared().selectedLocaleChanged.RemoveAll(this);
}

void StageFraming::OnUpdate() {
    if (const Camera* camera = World().Module<Cameras>().Main())
        Get<VirtualCamera>().halfHeight = std::max(halfSize.y, halfSize.x / camera->Aspect());
}

}  // namespace game
