/*
 * Turns the footprint cells below the object into as few box colliders as MergeCells yields and
 * keeps those boxes in step with its own settings, owner and enabled state. EnsureRuntimeColliders
 * is the gate: it finds the group, reads its cells into a matrix and has Rebuild replace the
 * boxes. Enabling, binding a body, collecting and syncing a pose pass through it, so whichever
 * comes first builds them. The settings live here and are copied to the boxes, which lets them
 * survive a rebuild.
 */
#include "field/physics2d/light_composite_collider.h"

#include "engine/registry/register.h"
#include "engine/scene/object.h"
#include "engine/scene/world.h"
#include "field/physics2d/footprint.h"
#include "field/physics2d/light_body.h"

#include <algorithm>

namespace game {

REGISTER_TYPE(LightCompositeCollider2D)
    .Property("collisionMask", &LightCompositeCollider2D::CollisionMask,
              &LightCompositeCollider2D::SetCollisionMask)
    .Property("isStatic", &LightCompositeCollider2D::IsStatic, &LightCompositeCollider2D::SetStatic)
    .Property("isTrigger", &LightCompositeCollider2D::IsTrigger, &LightCompositeCollider2D::SetTrigger);

void LightCompositeCollider2D::SetCollisionMask(LayerMask mask) {
    if (mask == collisionMask_) return;
    collisionMask_ = mask;
    ApplyProperties();
}

void LightCompositeCollider2D::SetStatic(bool isStatic) {
    if (isStatic == isStatic_) return;
    isStatic_ = isStatic;
    ApplyProperties();
}

void LightCompositeCollider2D::SetTrigger(bool isTrigger) {
    if (isTrigger == isTrigger_) return;
    isTrigger_ = isTrigger;
    ApplyProperties();
}

void LightCompositeCollider2D::SetRuntimeCollidersActive(bool areActive) {
    if (areActive == areActive_) return;
    // Remembered as well as applied, because Rebuild and OnEnable read it for boxes that are made
    // or switched on later.
    areActive_ = areActive;
    EnableBoxes(areActive);
}

void LightCompositeCollider2D::CollectRuntimeColliders(std::vector<Ref<LightCollider2D>>& colliders) {
    EnsureRuntimeColliders();
    for (const Ref<LightBoxCollider2D>& box : boxes_)
        if (box && box->IsActiveAndEnabled()) colliders.push_back(box);
}

bool LightCompositeCollider2D::ContainsRuntimeCollider(const LightCollider2D* collider) const {
    return collider &&
           std::any_of(boxes_.begin(), boxes_.end(), [&](const auto& box) { return box.Get() == collider; });
}

bool LightCompositeCollider2D::FindCellsGroup() {
    // Searched for only while the reference is empty, so a group that appears later is still
    // found.
    if (!cellsGroup_) cellsGroup_ = Object().TryGetBelow<IFootprint>(true);
    return static_cast<bool>(cellsGroup_);
}

// Needs a group found by FindCellsGroup. Positions are taken into the group's local space, so the
// matrix is the same wherever the unit stands and however it is turned.
CellMatrix LightCompositeCollider2D::ReadCells() const {
    const SceneObject& group = cellsGroup_.As<Component>()->Object();
    const Matrix4 toLocal = group.Transform().WorldToLocal();
    std::vector<Vector2> places;
    // Breadth first: the order decides nothing, since each cell is marked once.
    for (const IFootprintCell* cell : group.GetAllBelow<IFootprintCell>(true)) {
        // The interface knows nothing of Component, so the way across is a dynamic cast. A cell
        // type must therefore be a component as well, since its transform is read from the result.
        const auto* component = dynamic_cast<const Component*>(cell);
        const Vector2 position = component->Transform().Position().XY();
        places.push_back(toLocal.MultiplyPoint(position).XY());
    }
    return MakeCellMatrix(places);
}

void LightCompositeCollider2D::EnsureRuntimeColliders() {
    // Templates get no boxes. The second test stops the hooks of a box that is just being added
    // from starting another build inside the running one.
    if (Object().IsTemplate() || isBuilding_) return;
    if (!FindCellsGroup()) {
        DestroyBoxes();
        // Without a group the boxes go, and the mark makes a group found later count as new.
        isDirty_ = true;
        return;
    }
    // Has to precede ReadCells, which would find nothing in a group that hasn't made its cells
    // yet.
    if (!cellsGroup_->HasCells()) cellsGroup_->Init();
    // While there are no boxes the cells are read again on each call, even when the mark is off.
    if (!isDirty_ && !boxes_.empty()) return;
    isDirty_ = false;
    CellMatrix cells = ReadCells();
    if (!boxes_.empty() && cells == cells_) return;
    cells_ = std::move(cells);
    Rebuild();
}

void LightCompositeCollider2D::Rebuild() {
    DestroyBoxes();
    // Clears the flag on every way out, an exception included; left set, it would block all later
    // builds. It holds to the end of the method, so the enabling and binding below are covered
    // too.
    const struct Guard {
        explicit Guard(bool& flag_) : flag(flag_) { flag = true; }
        ~Guard() { flag = false; }
        bool& flag;
    } guard(isBuilding_);
    for (const CompositeRect& rectangle : MergeCells(cells_)) {
        const Vector2 corner = Vector2Int{rectangle.X, rectangle.Y}.ToFloat() + cells_.origin;
        const Vector2 size = Vector2Int{rectangle.Width, rectangle.Height}.ToFloat();
        boxes_.push_back(Object().Add<LightBoxCollider2D>([&](LightBoxCollider2D& box) {
            box.SetSize(size);
            // The corner is the centre of the rectangle's lowest cell, and the box is placed by
            // its middle, hence half of the size less one cell. Three cells in a row at x -1, 0
            // and 1 give corner -1 and size 3, so the offset is -1 + (3 - 1) / 2 = 0 and the box
            // reaches from -1.5 to 1.5.
            box.SetOffset(corner + (size - Vector2::One()) / 2);
        }));
    }
    // A new box starts as a moving trigger that meets all layers, so the settings have to be
    // written before it is of use.
    ApplyProperties();
    // The boxes may be built while this component is off, for instance by BindOwnerBody, and must
    // then stay off.
    EnableBoxes(areActive_ && IsActiveAndEnabled());
    if (ownerBody_)
        for (const Ref<LightBoxCollider2D>& box : boxes_) box->BindOwnerBody(ownerBody_.Get());
    RefreshRuntimeColliders();
}

void LightCompositeCollider2D::DestroyBoxes() {
    for (const Ref<LightBoxCollider2D>& box : boxes_) {
        if (!box) continue;
        // Only the box lets go of the body; ownerBody_ stays, so that Rebuild can bind the
        // successors to it.
        if (ownerBody_) box->UnbindOwnerBody(ownerBody_.Get());
        // Its end comes later in the frame; until then it must not collide beside its successor.
        box->SetEnabled(false);
        World().Destroy(*box);
    }
    boxes_.clear();
    worldBounds_ = {};
}

void LightCompositeCollider2D::ApplyProperties() {
    for (const Ref<LightBoxCollider2D>& box : boxes_) {
        if (!box) continue;
        box->SetCollisionMask(collisionMask_);
        box->SetStatic(isStatic_);
        box->SetTrigger(isTrigger_);
        // Brings each box back to the transform, whatever pose it was synced to before.
        box->RefreshWorldShape();
    }
}

void LightCompositeCollider2D::EnableBoxes(bool areEnabled) {
    for (const Ref<LightBoxCollider2D>& box : boxes_)
        if (box) box->SetEnabled(areEnabled);
}

// Places each box and joins their bounds. Boxes from 5 to 6 and from 7 to 9 on an axis give 5 to
// 9.
template <class Place>
void LightCompositeCollider2D::PlaceBoxes(Place place) {
    bool isFirst = true;
    worldBounds_ = {};
    for (const Ref<LightBoxCollider2D>& box : boxes_) {
        if (!box) continue;
        place(*box);
        const LightAABB& bounds = box->WorldBounds();
        const Vector2 a = worldBounds_.Min(), b = bounds.Min(), c = worldBounds_.Max(), d = bounds.Max();
        // The first box replaces the cleared bounds instead of being joined to them, or the
        // cleared value would count as a place of its own.
        worldBounds_ = isFirst ? bounds
                               : LightAABB::FromMinMax({std::min(a.x, b.x), std::min(a.y, b.y)},
                                                       {std::max(c.x, d.x), std::max(c.y, d.y)});
        isFirst = false;
    }
}

void LightCompositeCollider2D::RefreshRuntimeColliders() {
    PlaceBoxes([](LightBoxCollider2D& box) { box.RefreshWorldShape(); });
}

void LightCompositeCollider2D::SyncRuntimeState(const LightColliderTransformData& pose) {
    EnsureRuntimeColliders();
    // All boxes get the same pose; their own offsets spread them over the footprint.
    PlaceBoxes([&](LightBoxCollider2D& box) { box.SyncRuntimeState(pose); });
}

void LightCompositeCollider2D::BindOwnerBody(LightBody2D* body) {
    if (!body) return;
    // Stored before the build so that new boxes are bound at once. The loop below is for boxes
    // that existed already; binding a new one twice merely marks the state again.
    ownerBody_ = body;
    EnsureRuntimeColliders();
    for (const Ref<LightBoxCollider2D>& box : boxes_)
        if (box) box->BindOwnerBody(body);
}

void LightCompositeCollider2D::UnbindOwnerBody(const LightBody2D* body) {
    if (!body || ownerBody_.Get() != body) return;
    for (const Ref<LightBoxCollider2D>& box : boxes_)
        if (box) box->UnbindOwnerBody(body);
    ownerBody_ = nullptr;
}

void LightCompositeCollider2D::OnEnable() {
    EnsureRuntimeColliders();
    // Needed for boxes kept from an earlier enabling, which the call above leaves as they are.
    EnableBoxes(areActive_);
    RefreshRuntimeColliders();
}

void LightCompositeCollider2D::OnDisable() {
    // The boxes are kept and areActive_ is left alone, so OnEnable can restore them without a
    // rebuild.
    EnableBoxes(false);
}
void LightCompositeCollider2D::OnDestroy() {
    // The boxes are separate components on the object and would outlive this one if it alone were
    // removed.
    DestroyBoxes();
}

}  // namespace game
