/*
 * Places a person to be protected on the grid, takes monster damage for them and sees them off the
 * board. Create checks map, shape and prefab before it spawns anything, then wires the object step
 * by step and destroys it if a step throws. TryTakeDamage lowers the HP and reports to the event
 * manager. Defeat and success both pass through LeaveBoard, which frees the cells and switches off
 * the colliders, before a routine moves the figure away and destroys the object. Once isDead_ or
 * isLeaving_ is set, no more damage is taken.
 */
#include "camp/protection_event_objective.h"

#include "camp/event_objective_grid_unit.h"
#include "camp/in_run_event_manager.h"
#include "camp/npcs/npc_presentation_view.h"
#include "camp/rescue/in_run_event_panel.h"
#include "catalog/damage/damage_info.h"
#include "core/logging/game_log.h"
#include "engine/audio/sound_system.h"
#include "engine/bodies/collider.h"
#include "engine/content/assets.h"
#include "engine/content/instantiate.h"
#include "engine/registry/register.h"
#include "engine/render/camera.h"
#include "engine/render/sorting_group.h"
#include "engine/render/sprite.h"
#include "engine/render/sprite_renderer.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit_manager.h"
#include "field/physics2d/light_body.h"
#include "field/physics2d/light_composite_collider.h"
#include "presentation/floating_text/floating_text_manager.h"

namespace game {

REGISTER_TYPE(EventObjectiveGridUnit).Base<GridUnit>();
REGISTER_TYPE(ProtectionEventObjective);

namespace {

constexpr std::string_view ItemStatusBarPrefabPath = "Prefabs/UI/ItemStatusBar";
constexpr std::int32_t FieldObjectSortingOrder = 2;
// A success hop of 18 units at speed 6 takes about 3 seconds. The timeouts limit RunOff to about
// 12 units on success and 30 in flight.
constexpr float SuccessExitSpeed = 6, kSuccessExitDistance = 18, kSuccessExitTimeout = 2;
constexpr float FleeSpeed = 10, FleeTimeout = 3;
// In screen widths and heights.
constexpr float kScreenMargin = 0.15f;

// Create refuses other sizes, such as 2x2, and logs them.
std::optional<GridCellsShape> TryResolveCellsShape(std::int32_t width, std::int32_t height) {
    if (width == 1 && height == 1) return GridCellsShape::s1x1;
    if (width == 1 && height == 2) return GridCellsShape::s1x2;
    if (width == 2 && height == 1) return GridCellsShape::s2x1;
    return std::nullopt;
}

bool IsDamageFromMonster(const DamageInfo& hit) {
    // A hit without a source object is judged by its kind alone. With one, the unit it belongs to
    // decides, and a source that has no unit doesn't count, whatever its kind says.
    if (!hit.sourceObj) return hit.sourceKind == DamageSourceKind::EnemyAttack;
    const IUnit* source = hit.sourceObj->TryGetAbove<IUnit>();
    return source && source->StandPoint() == UnitStandPoint::Monster;
}

std::optional<Vector3> ViewportPositionOf(const Component& component) {
    const Camera* camera = component.World().Module<Cameras>().Main();
    return camera ? std::optional(camera->WorldToViewport(component.Transform().Position())) : std::nullopt;
}

bool IsOutsideScreen(const Component& component) {
    const std::optional<Vector3> place = ViewportPositionOf(component);
    // The limit is 0.65 from the middle, so x or y must be below -0.15 or above 1.15. Without a
    // main camera nothing counts as outside, and the exits then end by time or distance.
    return place && std::max(std::abs(place->x - 0.5f), std::abs(place->y - 0.5f)) > 0.5f + kScreenMargin;
}

}  // namespace

bool EventObjectiveGridUnit::ConfigureRuntime(GridCellsShape shape) {
    unitTypeProp = GridUnitType::Prop;
    // Keep the order: this Init precedes the request for the cells group, and the second one
    // follows once the cells have been reloaded in their new shape.
    Init();
    GridCellsGroup* cells = CellsGroup();
    if (!cells) return false;
    cells->SetTarget(&Transform(), &Transform());
    cells->SetCellsShape(shape);
    cells->ReloadCells();
    Init();
    cells->DisableOverlay();
    cells->ShowOutline();
    return cells->CellsCount() > 0;
}

// ---- coming

ProtectionEventObjective* ProtectionEventObjective::Create(InRunEventManager& manager,
                                                           const InRunEventDefinition& definition,
                                                           const ActiveProtectionEventState& state) {
    const GridMapManager* map = GridMapManager::TryGetExisting();
    GridUnitManager* units = GridUnitManager::TryGetExisting();
    // A missing map, unit manager or tile gives null without a log entry; a bad shape or prefab
    // below is logged as an error.
    if (!map || !units || !map->GetTileByGridPos(state.BaseGridPosition)) return nullptr;
    const auto shape = TryResolveCellsShape(definition.ObjectiveWidth, definition.ObjectiveHeight);
    const Ref<SceneObject> model = Load<SceneObject>(ObjectivePrefabPath);
    if (!shape || !model) {
        GameLog::LogError(
            shape ? Format("[InRunEvent] Missing protection objective prefab: {0}", ObjectivePrefabPath)
                  : Format("[InRunEvent] Unsupported objective shape: {0}x{1}", definition.ObjectiveWidth,
                           definition.ObjectiveHeight));
        return nullptr;
    }

    // From here on an object exists, so whatever can fail sits inside the try, and the catch
    // destroys it.
    SceneObject& object = Instantiate(*model);
    object.SetName("EventObjective_" + definition.NpcId);
    try {
        auto* objective = object.TryGet<ProtectionEventObjective>();
        auto* unit = object.TryGet<EventObjectiveGridUnit>();
        const SceneObject* body = object.FindPath("BodyHolder/Body");
        // Later steps fetch these parts without testing for them, so a prefab that lacks one has
        // to be turned away here.
        if (!objective || !unit || !object.TryGet<LightCompositeCollider2D>() ||
            !object.TryGet<LightBody2D>() || !body || !body->TryGet<SpriteRenderer>())
            ThrowInvalidOperation("Protection objective prefab is missing required components.");
        // Has to come before StandOn, which rotates the cells and reads their offset.
        if (!unit->ConfigureRuntime(*shape))
            ThrowInvalidOperation("Protection objective GridCellsGroup was not initialized.");
        objective->eventManager_ = manager;
        objective->eventId_ = definition.EventId;
        objective->gridUnit_ = unit;
        objective->maxHp_ = std::max(1, definition.ObjectiveMaxHp);
        // A stored value below 1 means a start at full health. With a maximum of 50, a stored 30
        // stays 30, 80 becomes 50, and 0 becomes 50.
        objective->hp_ =
            state.CurrentHp >= 1 ? std::min(state.CurrentHp, objective->maxHp_) : objective->maxHp_;
        objective->BuildLook(definition);
        objective->StandOn(map->GridPosToWorldPos(state.BaseGridPosition), state.RotationTimes);
        objective->CreateHealthBar();
        objective->OnUnitInit.Raise();
        // ReleaseGrid gives the cells back only while this is set.
        objective->holdsCells_ = true;
        units->RegisterUnitToGridTile(unit);
        return objective;
    } catch (const std::exception& failure) {
        GameLog::LogError(Format("[InRunEvent] Failed to create protection objective {0}: {1}",
                                 definition.EventId, failure.what()));
        object.World().Destroy(object);
        return nullptr;
    }
}

void ProtectionEventObjective::BuildLook(const InRunEventDefinition& definition) {
    // The view brings its own sorting group, so the one on this object is switched off.
    if (auto* group = TryGet<SortingGroup>()) group->SetEnabled(false);
    if (SpriteRenderer* outline = gridUnit_->CellsGroup()->SR()) {
        outline->SetSortingLayerName("Unit");
        // One below the person, so the cell outline is drawn beneath them.
        outline->SetSortingOrder(FieldObjectSortingOrder - 1);
    }
    presentationView_ = NpcPresentationView::Create(definition.NpcId, Object().FindChild("BodyHolder"));
    presentationView_->SetCharacterRenderingLayer("GridUnit");
    presentationView_->SetCharacterSortingOrder(FieldObjectSortingOrder);

    // For somebody who has no picture yet.
    auto& placeholder = Object().FindPath("BodyHolder/Body")->Get<SpriteRenderer>();
    // Asks the catalog for an entry, not for a picture: an entry whose BodySprite is empty hides
    // the placeholder too.
    placeholder.SetEnabled(!InRunEventNpcVisualCatalog::Get(definition.NpcId));
    if (placeholder.IsEnabled())
        placeholder.SetSprite(InRunEventPlaceholderVisuals::GetNpcSprite(&definition));
}

void ProtectionEventObjective::StandOn(Vector2 baseTilePosition, std::int32_t rotationTimes) {
    // The double remainder brings negative turns into 0 to 3: -1 becomes 3, and 5 becomes 1.
    gridUnit_->CellsGroup()->Rotate90Clockwise((rotationTimes % 4 + 4) % 4);
    // The offset is read after the rotation, because turning a 1x2 shape can move its bottom left
    // corner. Subtracting it puts that corner on the base tile.
    gridUnit_->SetPosition(baseTilePosition - gridUnit_->CellsGroup()->BottomLeftOffset());
    // The rotation is for the cells; the person stays upright.
    Object().FindChild("BodyHolder")->Transform().SetRotation(Quaternion::Identity());
    auto& collider = Get<LightCompositeCollider2D>();
    collider.EnsureRuntimeColliders();
    // Comes after the move and the turn, so the colliders are refreshed for the final pose.
    collider.RefreshRuntimeColliders();
    if (collider.RuntimeColliders().empty())
        ThrowInvalidOperation("Protection objective did not create any runtime colliders.");
}

void ProtectionEventObjective::CreateHealthBar() {
    const Ref<SceneObject> model = Load<SceneObject>(ItemStatusBarPrefabPath);
    // A missing bar is no reason to give up the event: it is logged, healthBarObject_ stays empty,
    // and LeaveBoard tests for that.
    if (!model)
        return GameLog::LogWarning(
            Format("[InRunEvent] Missing NPC health bar prefab: {0}", ItemStatusBarPrefabPath));
    healthBarObject_ = Instantiate(*model, Object());
    healthBarObject_->SetName("NpcHealthBar");
}

SceneObject& ProtectionEventObjective::DialogueAnchor() const {
    return presentationView_ ? presentationView_->DialogueAnchor() : Object();
}

// ---- damage

bool ProtectionEventObjective::CanBeHurtBy(const DamageInfo& hit) const {
    return !isDead_ && !isLeaving_ && IsDamageFromMonster(hit);
}

// Healing changes nothing, so lost HP stays lost.
UnitHealingResult ProtectionEventObjective::RecoverHpWithResult(std::int32_t /*amount*/) {
    return {};
}

HostDamageResult ProtectionEventObjective::TakeCombatDamageWithResult(DamageInfo& hit) {
    // Read before the hit so that the loss can be told from the damage. With 5 HP and a hit of 8,
    // ResolvedDamage is 8, AppliedDamage is 3 and Killed is true.
    const std::int32_t before = hp_;
    hit.combatDamage = true;
    if (!TryTakeDamage(hit)) return {};
    return {.ResolvedDamage = std::max(0, hit.damage),
            .AppliedDamage = before - hp_,
            .Killed = isDead_,
            .Committed = hit.damage > 0};
}

bool ProtectionEventObjective::TryTakeDamage(DamageInfo& hit) {
    if (hit.damage <= 0 || !CanBeHurtBy(hit)) return false;
    // combatDamage picks which hook may veto the hit. The resolved flags keep a hook from running
    // again for a hit that has already been through it.
    if (hit.combatDamage ? !hit.combatBeforeHitResolved && !BeforeCombatDamage(hit)
                         : !hit.beforeHitResolved && !BeforeHitted(hit))
        return false;
    if (!hit.combatDamage) OnUnitHurt.Raise(hit);
    OnCombatDamageResolving.Raise(hit);
    // The clamp holds whatever the handlers above leave in hit.damage: a negative amount takes
    // nothing, and 8 against 5 HP stops at 0.
    hp_ -= Clamp(hit.damage, 0, hp_);
    OnHpChanged.Raise();
    if (FloatingTextManager* texts = FloatingTextManager::TryGetExisting())
        texts->ShowNpcHurtText(Transform().Position(), static_cast<float>(hit.damage));
    if (eventManager_) eventManager_->OnProtectionObjectiveHpChanged(this, hp_);
    // The keeper may be looking elsewhere.
    static const SoundEventId cry = SoundEventId::OfPath("event:/Fight/GuestHurt"),
                              loss = SoundEventId::OfPath("event:/Fight/ItemLost");
    SoundSystem::Shared().PlayOnce(hp_ >= 1 ? cry : loss);
    if (hp_ >= 1) return true;

    // Set before the events go out, so a handler that deals damage in turn is refused by
    // CanBeHurtBy.
    isDead_ = true;
    OnUnitDead.Raise();
    if (eventManager_) eventManager_->OnProtectionObjectiveFailed(this);
    // Makes the figure hop, since RunOff just slides the whole object along.
    if (presentationView_) presentationView_->SetTraveling(true);
    // LeaveBoard is called first, as an argument: it clears the board and returns the direction in
    // which to flee.
    StartRoutine(RunOff(LeaveBoard(), FleeSpeed, FleeTimeout));
    return true;
}

// ---- going

void ProtectionEventObjective::ReleaseGrid() {
    GridUnitManager* units = GridUnitManager::TryGetExisting();
    // The flag is cleared even when the manager is gone, so a second call does nothing.
    if (std::exchange(holdsCells_, false) && units && gridUnit_)
        units->UnregisterUnitFromGridTile(gridUnit_.Get());
}

Vector3 ProtectionEventObjective::LeaveBoard() {
    // Set first, so nothing that follows can let in more damage or a second success exit.
    isLeaving_ = true;
    ReleaseGrid();
    gridUnit_->CellsGroup()->SetCellVisualsHidden(true);
    Get<LightCompositeCollider2D>().SetRuntimeCollidersActive(false);
    Get<LightBody2D>().SetEnabled(false);
    if (auto* pointerBox = TryGet<Collider>()) pointerBox->SetEnabled(false);
    if (healthBarObject_) healthBarObject_->SetActive(false);
    const std::optional<Vector3> place = ViewportPositionOf(*this);
    // Heads for the nearer side: a figure at 0.3 of the screen's width goes left and one at 0.7
    // goes right. Without a camera it goes right.
    const Vector3 direction{place && place->x <= 0.5f ? -1.0f : 1.0f, 0, 0};
    if (presentationView_) presentationView_->SetFacingDirection(direction);
    return direction;
}

void ProtectionEventObjective::BeginSuccessExit() {
    // Someone already in flight has isLeaving_ set, so a late success can't start a second exit.
    if (isLeaving_ || !IsActiveAndEnabled()) return;
    const Vector3 direction = LeaveBoard();
    // With a view, the figure hops off by itself and this object stays where it is. Without one,
    // the object itself has to move.
    StartRoutine(presentationView_ ? HopOff(direction)
                                   : RunOff(direction, SuccessExitSpeed, kSuccessExitTimeout));
}

Routine ProtectionEventObjective::RunOff(Vector3 direction, float speed, float longestSeconds) {
    for (float seconds = 0; seconds < longestSeconds && !IsOutsideScreen(*this);
         seconds += Clock().UnscaledDelta()) {
        // Waits before it moves, so the step uses the new frame's delta. Unscaled time lets the
        // exit finish while the game is paused.
        co_await NextFrame();
        Transform().Translate(direction * (speed * Clock().UnscaledDelta()));
    }
    World().Destroy(Object());
}

// The controls are locked until it is gone, so it takes no step that nobody sees.
Routine ProtectionEventObjective::HopOff(Vector3 direction) {
    // MoveHoppingTo moves the view and not this object, so the loop below tests the view against
    // the screen. The wait ends on arrival or once the view is out of sight, whichever comes
    // first.
    const RoutineHandle hop = StartRoutine(presentationView_->MoveHoppingTo(
        Transform().Position() + direction * kSuccessExitDistance, SuccessExitSpeed));
    while (hop.IsRunning() && !IsOutsideScreen(*presentationView_)) co_await NextFrame();
    // Destroys the objective's own object and not just the view, which may have hopped far away
    // from it.
    World().Destroy(Object());
}

}  // namespace game
