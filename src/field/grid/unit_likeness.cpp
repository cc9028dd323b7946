#include "field/grid/unit_likeness.h"

#include "engine/content/instantiate.h"
#include "engine/render/camera.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/world.h"
#include "field/entities/detect_target_comp_base.h"
#include "field/entities/trap_range.h"
#include "field/grid/grid_unit.h"
#include "field/grid/input/input_helper.h"

namespace game {
namespace {

void CopyPart(const SpriteRenderer* part, SceneObject& to) {
    if (!part || !part->IsLive()) return;
    SceneObject& copy = to.AddChild(part->Name());
    copy.Transform().SetPositionAndRotation(part->Transform().Position(), part->Transform().Rotation());
    copy.Transform().SetLocalScale(part->Transform().WorldScale());
    copy.Add<SpriteRenderer>().CopyLookFrom(*part);
}

bool IsPointedAt(const SpriteRenderer* picture) {
    const Camera* camera = World::Current().Module<Cameras>().Main();
    if (!picture || !camera || InputHelper::IsTouchInUse()) return false;
    const Bounds bounds = picture->Bounds();
    const Vector2 pointer = camera->ScreenToWorld(InputHelper::InputPosition()).XY();
    return Rect::FromMinMax(bounds.Min().XY(), bounds.Max().XY()).Contains(pointer);
}

}  // namespace

UnitLikeness::UnitLikeness(const GridUnit& unit) {
    // Made below the unit, so that it belongs to the same scene.
    body_ = unit.Object().AddChild(unit.Name() + " (Likeness)");
    body_->SetParent(nullptr, false);
    CopyPart(unit.SR(), *body_);
    CopyPart(unit.CellsGroup() ? unit.CellsGroup()->SR() : nullptr, *body_);

    const auto* detector = unit.Object().TryGetBelow<DetectTargetCompBase>();
    const auto* trap = unit.TryGet<TrapRange>();
    const SceneObject* circle = detector ? detector->DetectorSigner() : trap ? &trap->SizedCircle() : nullptr;
    if (!circle || !IsPointedAt(unit.SR())) return;
    range_ = Instantiate(*circle, {.position = circle->Transform().Position(), .active = true});
    range_->Transform().SetLocalScale(circle->Transform().WorldScale());
}

UnitLikeness::~UnitLikeness() {
    for (const Ref<SceneObject>& part : {body_, range_})
        if (part) part->World().Destroy(*part);
}

void UnitLikeness::LeaveOnlyRange() {
    if (body_) body_->SetActive(false);
}

}  // namespace game
