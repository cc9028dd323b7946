#include "mechanics/towers/guard_detached_body.h"

#include "core/logging/game_log.h"
#include "engine/base/exact_math.h"
#include "engine/content/assets.h"
#include "engine/content/instantiate.h"
#include "engine/render/material.h"
#include "engine/render/sprite.h"
#include "engine/render/sprite_renderer.h"
#include "field/bullets/bullet_collision_relays.h"
#include "field/entities/tower_attack_solver_bullet.h"
#include "field/entities/tower_base.h"
#include "field/entities/unit_damage_mask_utility.h"
#include "field/grid/grid_cells_group.h"
#include "field/grid/grid_unit.h"
#include "mechanics/towers/guard_runtime_configuration.h"
#include "mechanics/towers/guard_tower_runtime_query.h"
#include "presentation/effects/particle_manager.h"
#include "run/loop/level_manager.h"

#include <numbers>

namespace game {
namespace {

constexpr float kPi = std::numbers::pi_v<float>;
constexpr std::string_view GuardBaseSpriteResourceFolder = "Sprites/Guard_Base";
constexpr std::string_view kFigureFolder = "Sprites/Guards";
// Smaller moves end on whole pixels, so that a resting guard doesn't shimmer.
constexpr float DetachedVisualSnapMovementThreshold = 0.01f;
constexpr float TumblerMinStartAngle = 0.5f;
constexpr float TumblerOvershootLarge = 12, TumblerOvershootSmall = 5;
constexpr std::int32_t kOrderAboveBase = 2;

const PropertyId kMaskMaxHeight = PropertyIdOf(UnitDamageMaskUtility::MaskMaxHeightProperty);
const PropertyId kFeedbackProperties[] = {PropertyIdOf("_OverlayColor"), PropertyIdOf("_OverlayAmount"),
                                          PropertyIdOf("_ShaftAmount")};

// Degrees are in the direction of the first tilt.
struct WobbleStep {
    float degrees, seconds;
    float (*ease)(float);
};
float InOutSine(float t) {
    return (1 - exact::Cos(kPi * t)) / 2;
}
constexpr WobbleStep kWobbleSteps[] = {{-TumblerOvershootLarge, 0.22f, [](float t) { return t * (2 - t); }},
                                       {TumblerOvershootSmall, 0.14f, InOutSine},
                                       {-2, 0.1f, InOutSine},
                                       {0, 0.08f, [](float t) { return exact::Sin(t * kPi / 2); }}};

float DegreesOf(const engine::Transform& transform) {
    const Vector3 right = transform.Right();
    return exact::Atan2(right.y, right.x) * 180 / kPi;
}

void FitDamageMask(SpriteRenderer& renderer) {
    const Vector2 size = renderer.Sprite()->Size();
    const Vector3 right = renderer.Transform().Right();
    const float height = std::abs(size.x * right.y) + std::abs(size.y * right.x);
    if (Material& material = renderer.OwnMaterial(); material.Has(kMaskMaxHeight))
        material.SetFloat(kMaskMaxHeight, height * 0.5f / 1.125f + 0.1f);
}

void MoveKeepingDepth(engine::Transform& transform, Vector2 position) {
    transform.SetPosition({position.x, position.y, transform.Position().z});
}

}  // namespace

std::unique_ptr<GuardDetachedBody> GuardDetachedBody::TryCreate(TowerBase& tower) {
    const SpriteRenderer* renderer = tower.BaseVisualRenderer();
    const GuardTraits* guard = GuardTraits::Find(tower.ContentId());
    if (!renderer || !renderer->Sprite() || !guard) return nullptr;
    const std::string path = Format("{0}/{1}", GuardBaseSpriteResourceFolder, guard->baseSprite);
    const Ref<Sprite> base = Load<Sprite>(path);
    if (!base)
        GameLog::LogWarning(
            Format("Guard base sprite missing for {0}. Expected Resources/{1}.", guard->id, path));
    const Ref<SceneObject> model = Load<SceneObject>(kTemplatePath);
    if (!base || !model) return nullptr;

    SceneObject* holder = renderer->Object().Parent();
    auto body = std::make_unique<GuardDetachedBody>();
    body->Detach(tower, Instantiate(*model, holder ? *holder : tower.Object()).Get<SpriteRenderer>(), base);
    return body;
}

void GuardDetachedBody::Detach(TowerBase& tower, SpriteRenderer& body, const Ref<Sprite>& base) {
    tower_ = tower;
    towerSpriteRenderer_ = tower.BaseVisualRenderer();
    guardBodyVisualRenderer_ = body;
    // Only phantoms are lenses. On a guard it could count as his body, and he would be hit where it flies.
    if (auto* lens = body.Object().TryGetBelow<FocusLensCollisionRelay>(true))
        body.World().DestroyNow(lens->Object());
    guardBodySprite_ = towerSpriteRenderer_->Sprite();
    figureSprite_ = Load<Sprite>(Format("{0}/{1}", kFigureFolder, tower.ContentId()));
    const engine::Transform& original = towerSpriteRenderer_->Transform();
    body.Object().SetLayer(original.Object().Layer());
    body.Transform().SetLocalPosition(original.LocalPosition());
    body.Transform().SetLocalRotation(original.LocalRotation());
    body.Transform().SetLocalScale(original.LocalScale());
    body.CopyLookFrom(*towerSpriteRenderer_);
    body.SetSortingOrder(towerSpriteRenderer_->SortingOrder() + kOrderAboveBase);
    towerSpriteRenderer_->SetSprite(base);
    FitDamageMask(*towerSpriteRenderer_);
    FitDamageMask(body);
    SyncDetachedGuardDamageMask();

    if (tower.attackSolver && &tower.attackSolver->Object() != &tower.Object()) {
        attackRigTransform_ = tower.attackSolver->Transform();
        rigPose_ = {attackRigTransform_->LocalPosition(), attackRigTransform_->LocalRotation()};
    }
    position_ = GuardTowerRuntimeQuery::GetPhysicalPosition(tower);
    MoveTo(position_);
    tower.SetAttackVisualTransform(&body.Transform());
    tower.SetBodyVisualRenderer(&body);
}

void GuardDetachedBody::Restore() {
    ParticleManager* particles = ParticleManager::TryGetExisting();
    if (particles && tower_ && tower_->IsDead() && LevelManager::CurrentState() == LevelState::Combat)
        particles->PlayOneShot(ParticleEffectId::OnTowerDie, position_);
    if (towerSpriteRenderer_) towerSpriteRenderer_->SetSprite(guardBodySprite_);
    if (tower_) {
        tower_->SetAttackVisualTransform(nullptr);
        tower_->SetBodyVisualRenderer(nullptr);
        tower_->SetBodySkillFeedbackEnabled(true);
    }
    if (guardBodyVisualRenderer_)
        guardBodyVisualRenderer_->World().Destroy(guardBodyVisualRenderer_->Object());
    if (attackRigTransform_) {
        attackRigTransform_->SetLocalPosition(rigPose_.localPosition);
        attackRigTransform_->SetLocalRotation(rigPose_.localRotation);
    }
}

void GuardDetachedBody::MoveTo(Vector2 position) {
    const bool isResting =
        (position - std::exchange(position_, position)).Length() <= DetachedVisualSnapMovementThreshold;
    if (!guardBodyVisualRenderer_) return;
    if (isResting && guardBodySprite_) {
        const float scale = std::abs(guardBodyVisualRenderer_->Transform().WorldScale().x);
        const float pixel = (scale > 0 ? scale : 1) / std::max(guardBodySprite_->PixelsPerUnit(), 1.0f);
        position.x = pixel * RoundHalfToEven(position.x / pixel);
    }
    MoveKeepingDepth(guardBodyVisualRenderer_->Transform(), position);
    if (attackRigTransform_) MoveKeepingDepth(*attackRigTransform_, position);
}

// ---- standing upright

float GuardDetachedBody::UprightDegrees() const {
    const GridCellsGroup* cells = tower_->gridUnit ? tower_->gridUnit->CellsGroup() : nullptr;
    return DeltaAngle(cells && cells->rotTarget ? DegreesOf(*cells->rotTarget) : 0,
                      DegreesOf(towerSpriteRenderer_->Transform()));
}

void GuardDetachedBody::StandUp(bool wobbles) {
    wobble_.reset();
    if (!wobbles || !tower_ || !towerSpriteRenderer_ || !guardBodyVisualRenderer_) return;
    const float tilt = DeltaAngle(UprightDegrees(), DegreesOf(guardBodyVisualRenderer_->Transform()));
    if (std::abs(tilt) >= TumblerMinStartAngle) wobble_ = Wobble{tilt, tower_->Clock().Time()};
}

float GuardDetachedBody::WobbleDegrees() {
    if (!wobble_) return 0;
    auto seconds = static_cast<float>(tower_->Clock().Time() - wobble_->startTime);
    float from = wobble_->startDegrees;
    for (const WobbleStep& step : kWobbleSteps) {
        const float to = wobble_->startDegrees < 0 ? -step.degrees : step.degrees;
        if (seconds < step.seconds) return Lerp(from, to, step.ease(seconds / step.seconds));
        seconds -= step.seconds;
        from = to;
    }
    wobble_.reset();
    return 0;
}

void GuardDetachedBody::SyncGuardRotation(bool isAway) {
    if (!tower_ || !towerSpriteRenderer_ || !guardBodyVisualRenderer_) return;
    const bool isUpright = isAway || wobble_;
    const Quaternion rotation = isUpright ? Quaternion::FromZ(UprightDegrees() + WobbleDegrees())
                                          : towerSpriteRenderer_->Transform().Rotation();
    guardBodyVisualRenderer_->Transform().SetRotation(rotation);
    if (attackRigTransform_) attackRigTransform_->SetLocalRotation(rigPose_.localRotation);
    // While the player holds a copy of it, the token is as dim as its base.
    guardBodyVisualRenderer_->SetColor(isAway ? Color::White() : towerSpriteRenderer_->Color());
    const Ref<Sprite>& look = isAway && figureSprite_ ? figureSprite_ : guardBodySprite_;
    if (look == guardBodyVisualRenderer_->Sprite()) return;
    guardBodyVisualRenderer_->SetSprite(look);
    FitDamageMask(*guardBodyVisualRenderer_);
}

// ---- what the body shows of the tower

void GuardDetachedBody::SyncDetachedGuardDamageMask() {
    if (!tower_ || !guardBodyVisualRenderer_) return;
    const std::pair health{tower_->Hp(), tower_->MaxHp()};
    if (std::exchange(shownHealth_, health) != health)
        UnitDamageMaskUtility::ApplyDamageMask(&guardBodyVisualRenderer_->OwnMaterial(), health.first,
                                               health.second);
}

void GuardDetachedBody::SyncDetachedGuardSkillFeedback(bool isFollowing) {
    if (!tower_ || !towerSpriteRenderer_ || !guardBodyVisualRenderer_) return;
    tower_->SetBodySkillFeedbackEnabled(!isFollowing);
    const Material* material =
        isFollowing ? guardBodyVisualRenderer_->SharedMaterial() : towerSpriteRenderer_->SharedMaterial();
    if (!material) return;
    PropertySet overrides;
    if (!isFollowing) towerSpriteRenderer_->ReadProperties(overrides);
    guardBodyVisualRenderer_->ReadProperties(properties_);
    for (const PropertyId id : kFeedbackProperties)
        if (const PropertyValue* value = overrides.Has(id) ? overrides.TryGet(id) : material->TryGet(id))
            properties_.Set(id, *value);
    guardBodyVisualRenderer_->ApplyProperties(properties_);
}

}  // namespace game
