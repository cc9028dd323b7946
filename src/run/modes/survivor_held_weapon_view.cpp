#include "run/modes/survivor_held_weapon_view.h"

#include <algorithm>
#include <cmath>

#include "engine/base/exact_math.h"
#include "engine/base/numbers.h"
#include "engine/bodies/collider.h"
#include "engine/registry/register.h"
#include "engine/render/sorting_group.h"
#include "engine/render/sprite.h"
#include "engine/render/sprite_renderer.h"
#include "engine/time/frame_clock.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_attack_solver_bullet.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_cells_group.h"
#include "field/grid/grid_unit.h"
#include "run/modes/survivor_weapon_slot.h"
#include "ui/hud/item_status_bar_view.h"
#include "ui/tooltips/tooltip_manager.h"

namespace game {
namespace {

// A token in its size on the board would hide her.
constexpr float kHeldScale = 0.65f;
constexpr float kGapToPrincess = 0.3f;
// From the gun's upper edge to the middle of its armor sign, which is as large as on the board.
constexpr float kGapToSign = 0.2f;
constexpr float kTurnRate = 10;
// A target right on top of her has no direction.
constexpr float kShortestAim = 0.01f;

// The middle of the foremost cell; the upper one of several, or the lower.
Vector3 ResolveMuzzleLocalPosition(const IntMatrix& cells, bool prefersBottom) {
    const int width = cells.Rows(), height = cells.Columns();
    for (int x = width - 1; x >= 0; --x) {
        for (int step = 0; step < height; ++step) {
            const int y = prefersBottom ? step : height - 1 - step;
            if (cells.At(x, y) != 0)
                return {static_cast<float>(2 * x - width + 1) / 2, static_cast<float>(2 * y - height + 1) / 2,
                        0};
        }
    }
    return {};
}

}  // namespace

REGISTER_TYPE(SurvivorHeldWeaponView);

float SurvivorHeldWeaponView::ResolveAttackRangeScale(float worldRadius, float muzzleOffset) {
    return worldRadius > 0 ? 1 + std::max(muzzleOffset, 0.f) / worldRadius : 1;
}

void SurvivorHeldWeaponView::Initialize(TowerBase& tower, const PlayerController& player) {
    if (hoverCollider_) hoverCollider_->SetEnabled(true);
    SceneObject* holder = Object().FindChild("BodyHolder");
    const SpriteRenderer* body = tower.gridUnit->SR();
    if (visualPivot_ || !holder || !body || !body->Sprite()) return;
    tower_ = &tower;
    visualPivot_ = &holder->Transform();
    body->Transform().SetLocalAngle(0);
    muzzleLocalPosition_ =
        ResolveMuzzleLocalPosition(GridCellsGroup::MatrixOf(tower.gridUnit->CellsGroup()->shape),
                                   tower.ContentId() == "T_FrostAssaultCannon");
    if (const auto* bar = Object().TryGetBelow<ItemStatusBarView>()) {
        statusBar_ = bar->Transform().Parent();
        armorSign_ = bar->armorRoot->Transform();
    }
    orbitRadius_ = body->Sprite()->Size().x * kHeldScale / 2 + kGapToPrincess;
    signHeight_ = body->Sprite()->Size().y / 2 + kGapToSign / kHeldScale;
    ApplyOrbitPose();

    playerRenderer_ = player.Object().TryGetBelow<SpriteRenderer>();
    RefreshSorting();

    SceneObject& hover = body->Object().AddChild("SurvivorGunHover");
    hover.SetLayer(Layers::kUI);
    hover.Transform().SetLocalPosition({0, 0, -0.1f});
    auto& box = hover.GetOrAdd<BoxCollider>();
    box.SetTrigger(true);
    box.SetSize(body->Sprite()->Size());
    hoverCollider_ = &box;
}

// Just above her, wherever her own order has gone.
void SurvivorHeldWeaponView::RefreshSorting() {
    if (!visualPivot_ || !playerRenderer_) return;
    auto& group = visualPivot_->Object().GetOrAdd<SortingGroup>();
    const auto follow = [&](const auto& princess) {
        group.SetSortingLayer(princess.SortingLayer());
        group.SetSortingOrder(princess.SortingOrder() + 1);
    };
    const auto* ownGroup = playerRenderer_->Object().TryGetAbove<SortingGroup>();
    ownGroup ? follow(*ownGroup) : follow(*playerRenderer_);
}

SceneObject* SurvivorHeldWeaponView::ChooseTarget() const {
    const TowerAttackSolverBase* solver = tower_->attackSolver.Get();
    if (!solver || !solver->IsActiveAndEnabled()) return nullptr;
    for (const Ref<SceneObject>& target : solver->lockedTargets)
        if (target && target->IsActive()) return target.Get();
    SceneObject* manual = solver->ManualLockedTarget();
    if (manual && solver->IsTargetInAttackRange(manual)) return manual;
    DetectTargetCompBase* detector = solver->TargetDetector.Get();
    if (!detector) return nullptr;
    return manual                     ? detector->GetNearestLivingEnemy()
           : detector->EnableDetect() ? detector->GetFirstTarget()
                                      : nullptr;
}

void SurvivorHeldWeaponView::Tick(bool isInCombat, float deltaTime) {
    if (!visualPivot_) return;
    RefreshSorting();
    if (const SceneObject* target = isInCombat ? ChooseTarget() : nullptr)
        ApplyAimForFrame((target->Transform().Position() - Transform().Position()).XY(), deltaTime,
                         Clock().Frame());
    ApplyOrbitPose();
}

void SurvivorHeldWeaponView::ApplyAimForFrame(Vector2 direction, float deltaTime, std::int32_t frame) {
    if (direction.Length() < kShortestAim || std::exchange(lastAimFrame_, frame) == frame) return;
    const float turn = DeltaAngle(aimAngle_, exact::Atan2(direction.y, direction.x) * kRadiansToDegrees);
    aimAngle_ = DeltaAngle(0, aimAngle_ + turn * std::clamp(deltaTime * kTurnRate, 0.f, 1.f));
}

void SurvivorHeldWeaponView::ApplyOrbitPose() {
    visualPivot_->SetAngle(aimAngle_);
    visualPivot_->SetLocalScale({kHeldScale, std::abs(aimAngle_) > 90 ? -kHeldScale : kHeldScale, 1});
    visualPivot_->SetPosition(Transform().Position() + visualPivot_->Right() * orbitRadius_);
    // Its armor isn't hers, and would hide a small gun that it lay on.
    if (statusBar_)
        statusBar_->SetPosition(visualPivot_->PointToWorld({0, signHeight_, 0}) + statusBar_->Position() -
                                armorSign_->Position());
}

Vector3 SurvivorHeldWeaponView::MuzzlePosition() const {
    return visualPivot_ ? visualPivot_->PointToWorld(muzzleLocalPosition_) : Transform().Position();
}

bool HeldGunOutline::Covers(Vector2 place) const {
    // She may have been moved a little since.
    constexpr float kMargin = 0.1f;
    const auto isWithin = [&](Vector2 half) {
        const float length = half.Length();
        return std::abs(Dot(place - center, half)) <= length * (length + kMargin);
    };
    return isWithin(halfWidth) && isWithin(halfHeight);
}

HeldGunOutline SurvivorHeldWeaponView::OutlineFrom(Vector2 princess) const {
    const SpriteRenderer& body = *tower_->gridUnit->SR();
    const Vector2 half = body.Sprite()->Size() / 2;
    return {.center = body.Transform().Position().XY() - princess,
            .halfWidth = body.Transform().VectorToWorld({half.x, 0, 0}).XY(),
            .halfHeight = body.Transform().VectorToWorld({0, half.y, 0}).XY()};
}

void SurvivorHeldWeaponView::OnOverlayMouseDown() {
    if (SurvivorWeaponSlot* slot = SurvivorWeaponSlot::Current()) slot->BeginHeldWeaponPress(tower_.Get());
}

void SurvivorHeldWeaponView::OnDisable() {
    lastAimFrame_ = -1;
    if (!tower_) return;
    tower_->OnOverlayMouseExit();
    if (TooltipManager* tooltips = TooltipManager::TryGetExisting()) tooltips->ForceHide();
}

}  // namespace game
