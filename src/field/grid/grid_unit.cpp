#include "field/grid/grid_unit.h"

#include "catalog/black_board/game_black_board.h"
#include "engine/animation/feedback_player.h"
#include "engine/base/exact_math.h"
#include "engine/registry/register.h"
#include "engine/render/material.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/routine.h"
#include "engine/tween/tween.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/grid/input/cursor_manager.h"
#include "field/physics2d/light_collider.h"
#include "field/physics2d/light_composite_collider.h"
#include "mechanics/towers/guard_tower_rules.h"
#include "presentation/effects/particle_manager.h"
#include "run/loop/level_manager.h"
#include "run/waves/spawn_manager.h"
#include "skills/new_meta_skill_runtime.h"

#include <cmath>

namespace game {

REGISTER_TYPE(GridUnit)
    .Field("unitTypeProp", &GridUnit::unitTypeProp)
    .Field("bodyHolder", &GridUnit::bodyHolder)
    .Field("bodyRenderer", &GridUnit::bodyRenderer)
    .Field("_feedbackOnPlace", &GridUnit::_feedbackOnPlace)
    .Field("_feedbackOnCombination", &GridUnit::_feedbackOnCombination)
    .Field("dragStartDistanceThreshold", &GridUnit::dragStartDistanceThreshold)
    .Field("clickMaxDuration", &GridUnit::clickMaxDuration)
    .Field("longPressDuration", &GridUnit::longPressDuration);

Event<GridUnit*> GridUnit::OnObstacleMoved;
Event<GridUnit*> GridUnit::OnJackMovableUnitMoved;
Event<> GridUnit::OnEnemyNavigationChanged;

namespace {

constexpr float kUnitDepth = -0.1f;
constexpr float kCombinationShineSeconds = 1;
// Large enough to take the limit off the damage mask and the streak of light.
constexpr float kUnlimited = 99;

const PropertyId kShaftOffsetMultiplier = PropertyIdOf("_ShaftOffsetMultiplier");
const PropertyId kMaskMaxHeight = PropertyIdOf("_MaskMaxHeight");
const PropertyId kShaftIntensity = PropertyIdOf("_ShaftIntensity");

// The streak of light has further to run on a larger unit.
float ShaftOffsetFor(const GridCellsGroup& cells) {
    switch (cells.Width() * cells.Height()) {
        case 1: return 1.5f;
        case 2: return 2.0f;
        case 3:
        case 4: return 2.5f;
        case 6: return 3.0f;
        default: return 1.0f;
    }
}

}  // namespace

bool GridUnit::AffectsEnemyNavigation(const GridUnit* unit) {
    return unit && (unit->UnitType() == GridUnitType::Basement || unit->UnitType() == GridUnitType::Obstacle);
}

void GridUnit::NotifyEnemyNavigationChanged(const GridUnit* previous, const GridUnit* next) {
    if (previous != next && (AffectsEnemyNavigation(previous) || AffectsEnemyNavigation(next)))
        OnEnemyNavigationChanged.Raise();
}

void GridUnit::OnEnable() {
    GridUnitPlaceHolder::OnPlaceGridUnit.Add(this, &GridUnit::OnPlaceCallback);
    LevelManager::OnSwitchLevelState.Add(this, &GridUnit::OnPickPhaseChanged);
    if (!cellsGroup_) return;
    cellsGroup_->OnCellsRotate.Add(this, &GridUnit::OnCellsRotate);
    OnCellsRotate();
}

void GridUnit::OnStart() {
    InitBodyRenderer();
    OnCellsRotate();
}

void GridUnit::OnDisable() {
    GridUnitPlaceHolder::OnPlaceGridUnit.Remove(this, &GridUnit::OnPlaceCallback);
    LevelManager::OnSwitchLevelState.Remove(this, &GridUnit::OnPickPhaseChanged);
    if (cellsGroup_) cellsGroup_->OnCellsRotate.Remove(this, &GridUnit::OnCellsRotate);
}

void GridUnit::OnDestroy() {
    if (auto* cursor = CursorManager::TryGetExisting(); cursor && settingCrossCusor)
        cursor->SetCursorNormal();
    NotifyEnemyNavigationChanged(this, nullptr);
}

Transform* GridUnit::BodyRenderer() const {
    return bodyRenderer.Get();
}

SpriteRenderer* GridUnit::SR() const {
    return renderer_.Get();
}

SceneObject* GridUnit::GetSceneObject() const {
    return IsDestroyed() ? nullptr : &Object();
}

bool GridUnit::IsPlainUnit() const {
    return typeid(*this) == typeid(GridUnit);
}

void GridUnit::Init() {
    cellsGroup_ = Object().TryGetBelow<GridCellsGroup>();
    if (cellsGroup_) {
        if (!cellsGroup_->posTarget) cellsGroup_->posTarget = Transform();
        if (!cellsGroup_->rotTarget) cellsGroup_->rotTarget = Transform();
        if (!cellsGroup_->Object().TryGetBelow<GridCell>(true)) cellsGroup_->LoadCells();
        cellsGroup_->Init();
    }
    for (LightCompositeCollider2D* composite : Object().GetAllBelow<LightCompositeCollider2D>(true)) {
        composite->EnsureRuntimeColliders();
        composite->RefreshRuntimeColliders();
    }
    renderer_ = ResolveUnitSpriteRenderer();
    const std::vector<LightCollider2D*> colliders = Object().GetAllBelow<LightCollider2D>(true);
    colliders_.assign(colliders.begin(), colliders.end());
    if (!IsPlainUnit()) return;
    const float shaftOffset = ShaftOffsetFor(*cellsGroup_);
    if (renderer_) renderer_->OwnMaterial().SetFloat(kShaftOffsetMultiplier, shaftOffset);
}

SpriteRenderer* GridUnit::ResolveUnitSpriteRenderer() const {
    for (const SceneObject* body :
         {bodyRenderer ? &bodyRenderer->Object() : nullptr, Object().FindPath("BodyHolder/Body")})
        if (auto* renderer = body ? body->TryGet<SpriteRenderer>() : nullptr) return renderer;
    return Object().TryGetBelow<SpriteRenderer>();
}

void GridUnit::InitBodyRenderer() {
    if (!bodyRenderer) return;
    const std::optional<std::string> id = GetEntityID();
    if (!id) return GameLog::LogError("GridUnit " + Name() + " 没有实体ID");
    const bool isTower = id->starts_with('T') || id->starts_with('1');
    if (!isTower && !id->starts_with('P') && !id->starts_with('3')) return;

    Ref<SceneObject> model;
    if (const GameBlackBoard* records = GameBlackBoard::Instance()) {
        if (const auto tower = records->GetTowerData(*id); isTower && tower) model = tower->TowerTemplate;
        if (const auto gene = records->GetGeneData(*id); !isTower && gene) model = gene->GeneTemplate;
    }
    if (!model)
        return GameLog::LogError("GridUnit " + Name() + (isTower ? " 没有塔预制体" : " 没有因子预制体"));
    const auto* body = model->TryGetBelow<SpriteRenderer>();
    if (!body) return GameLog::LogError("GridUnit " + Name() + " 没有精灵渲染器组件");
    bodyRenderer->SetLocalPosition(body->Transform().LocalPosition());
}

std::optional<std::string> GridUnit::GetEntityID() const {
    const EntityWithData* entity = TryGet<TowerBase>();
    if (!entity) entity = TryGet<GeneBase>();
    if (!entity || !entity->GetEntityData()) return std::nullopt;
    return entity->GetEntityData()->ID;
}

Vector2 GridUnit::GetPosition() const {
    return Transform().Position().XY();
}

void GridUnit::SetPosition(Vector2 position) {
    Transform().SetPosition({position, kUnitDepth});
}

Vector3 GridUnit::GetRotation() const {
    return Transform().Rotation().EulerAngles();
}

void GridUnit::SetCollsEnable(bool enabled) {
    for (const Ref<LightCollider2D>& collider : colliders_)
        if (collider) collider->SetEnabled(enabled);
}

void GridUnit::SetCollsDisable(float duration) {
    StartRoutine(DisableCollidersFor(duration));
}

Routine GridUnit::DisableCollidersFor(float seconds) {
    SetCollsEnable(false);
    co_await Delay(seconds);
    SetCollsEnable(true);
}

void GridUnit::Destroy() {
    CombatCleanupBatch batch;
    batch.Run([&] { Object().SetActive(false); });
    batch.Run([&] {
        SpawnManager* spawner = SpawnManager::TryGetExisting();
        if (auto* gene = TryGet<GeneBase>()) {
            gene->SetIsDead(true);
            if (spawner) std::erase(spawner->GeneList(), gene);
        } else if (auto* tower = TryGet<TowerBase>()) {
            tower->SetIsDead(true);
            if (spawner) std::erase(spawner->TowerList(), tower);
        }
    });
    batch.Run([&] { KillRuntimeTweens(); });
    batch.Run([&] { World().Destroy(Object()); });
    batch.ThrowIfFailed();
}

void GridUnit::KillRuntimeTweens() {
    KillTweensBelow(Object());
}

void GridUnit::OnCellsRotate() {
    if (!renderer_ || !renderer_->Sprite()) return;
    const Vector2 size = renderer_->Sprite()->Size();
    const float angle = Transform().Angle() * kDegreesToRadians;
    const float height = std::abs(size.y * exact::Cos(angle)) + std::abs(size.x * exact::Sin(angle));
    Material& material = renderer_->OwnMaterial();
    material.SetFloat(kMaskMaxHeight, height * 0.5f / 1.125f + 0.1f);
    if (IsPlainUnit()) material.SetFloat(kShaftOffsetMultiplier, ShaftOffsetFor(*cellsGroup_) + 0.5f);
}

bool GridUnit::ShouldKeepBodyRotationOnPlace() const {
    return NewMetaSkillRuntime::AllowGuardPlacementRotation() &&
           GuardTowerRules::IsGuardFamilyTowerId(GetEntityID().value_or(""));
}

void GridUnit::PlayPlaceEffect() {
    if (_feedbackOnCombination) _feedbackOnCombination->Stop();
    if (bodyHolder && !ShouldKeepBodyRotationOnPlace()) bodyHolder->SetLocalRotation({});
    PlayFlashEffect();
    if (auto* particles = ParticleManager::TryGetExisting())
        particles->PlayOneShot("OnTowerPlace", GetPosition());
}

void GridUnit::PlayFlashEffect() {
    if (!_feedbackOnPlace) return;
    _feedbackOnPlace->Initialize();
    _feedbackOnPlace->Play();
}

void GridUnit::PlayCombinationEffect() {
    renderer_->OwnMaterial().SetFloat(kShaftIntensity, 0);
    if (_feedbackOnCombination) {
        _feedbackOnCombination->Initialize();
        _feedbackOnCombination->Play();
    }
    StartRoutine(ShineAfterCombination());
}

// Written every frame, since the unit's start and every turn would put the usual values back.
Routine GridUnit::ShineAfterCombination() {
    for (float elapsed = 0; elapsed < kCombinationShineSeconds && renderer_;) {
        renderer_->OwnMaterial().SetFloat(kMaskMaxHeight, kUnlimited);
        renderer_->OwnMaterial().SetFloat(kShaftOffsetMultiplier, kUnlimited);
        elapsed += Clock().Delta();
        co_await NextFrame();
    }
    OnCellsRotate();
}

}  // namespace game
