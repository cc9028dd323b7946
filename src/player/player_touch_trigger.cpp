/*
 * Finds what the princess's circle overlaps and reports it to the skills. OnUpdate and
 * GetActiveTouchTargets both go through Refresh, which queries the physics at most once a frame
 * unless a new radius or a clearing voids the result. The list holds each object once, with the
 * kind of event it causes, and is emptied when combat ends or the component is disabled. Objects
 * may be switched off after the query, so both readers check that again.
 */
#include "player/player_touch_trigger.h"

#include "engine/base/scratch_list.h"
#include "engine/registry/register.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/field_item.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_base.h"
#include "field/physics2d/light_physics_system.h"
#include "player/bullet_interception.h"
#include "run/loop/level_manager.h"
#include "run/modes/survivor_weapon_slot.h"
#include "skills/skill_event_manager.h"

namespace game {

REGISTER_TYPE(PlayerTouchTrigger).Field("dispatchSkillEvents", &PlayerTouchTrigger::dispatchSkillEvents);

namespace {

// Her body stops at a unit's edge, so the circle must reach a little beyond it.
constexpr float kReach = 0.1f;

}  // namespace

void PlayerTouchTrigger::Initialize() {
    // Marked as done before the checks, so a missing component is logged once and not in every
    // frame in which Refresh calls this.
    if (std::exchange(isInitialized_, true)) return;
    triggerCollider_ = TryGet<LightCircleCollider2D>();
    if (!triggerCollider_)
        return GameLog::LogError("[PlayerTouchTrigger] " + Name() + " 缺少 LightCircleCollider2D 组件!");
    triggerCollider_->SetTrigger(true);
    triggerCollider_->SetStatic(false);
    triggerCollider_->SetCollisionMask(
        {Layers::kEnemy, Layers::kGridUnit, Layers::kObstacle, Layers::kBase, Layers::kEnemyBullet});
    playerController_ = Object().TryGetAbove<PlayerController>();
    if (playerController_)
        FollowTouchRadius(playerController_->TouchRadius());
    else
        GameLog::LogError("[PlayerTouchTrigger] " + Name() + " 无法找到 PlayerController 组件!");
}

void PlayerTouchTrigger::OnEnable() {
    // Read anew here, because changes of state go unheard while the component is disabled.
    isInCombat_ = LevelManager::CurrentState() == LevelState::Combat;
    subscriptions_ +=
        LevelManager::OnSwitchLevelState.Subscribe(this, &PlayerTouchTrigger::OnLevelStateChanged);
    if (!playerController_) return;
    subscriptions_ +=
        playerController_->OnTouchRadiusChanged.Subscribe(this, &PlayerTouchTrigger::FollowTouchRadius);
    // The radius too may have changed in the meantime.
    FollowTouchRadius(playerController_->TouchRadius());
}

void PlayerTouchTrigger::OnDisable() {
    subscriptions_.Clear();
    ClearTouches();
}

void PlayerTouchTrigger::FollowTouchRadius(float radius) {
    if (triggerCollider_) triggerCollider_->SetRadius(radius + kReach);
    // Voids this frame's result, which was found with the old radius.
    lastRefreshFrame_ = -1;
}

void PlayerTouchTrigger::OnLevelStateChanged(LevelState state) {
    isInCombat_ = state == LevelState::Combat;
    if (!isInCombat_) ClearTouches();
}

void PlayerTouchTrigger::ClearTouches() {
    touches_.clear();
    lastRefreshFrame_ = -1;
}

// True means that touches_ is valid for this frame, though it may be empty, as it is without a
// physics system.
bool PlayerTouchTrigger::Refresh() {
    Initialize();
    if (!isInCombat_ || !playerController_ || !triggerCollider_) return false;
    // Stores the current frame and compares the former one in a single step; a second call in the
    // same frame reuses touches_.
    if (std::exchange(lastRefreshFrame_, Clock().Frame()) == Clock().Frame()) return true;
    touches_.clear();
    LightPhysicsSystem* physics = LightPhysicsSystem::Instance();
    if (!physics) return true;

    // The world centre and radius read below must match where the princess stands now.
    triggerCollider_->RefreshWorldShape();
    const ScratchList<Ref<LightCollider2D>> colliders;
    physics->Queries().OverlapCircle(triggerCollider_->WorldCenter(), triggerCollider_->WorldRadius(),
                                     triggerCollider_->CollisionMask(), *colliders);
    // A unit with several colliders in the circle is noted only once, with the type it was first
    // found under.
    const auto note = [this](const Component& unit, ESkillTriggerType type) {
        const Ref<SceneObject> object = unit.Object();
        if (std::ranges::count(touches_, object, &TouchTargetState::object) == 0)
            touches_.push_back({object, type});
    };
    for (const Ref<LightCollider2D>& collider : colliders) {
        if (!collider) continue;
        // Items are looked for first, so an object with both a FieldItem and an EnemyBase above it
        // counts as an item.
        if (const auto* item = collider->Object().TryGetAbove<FieldItem>())
            note(*item, ESkillTriggerType::OnItemTouched);
        else if (const auto* enemy = collider->Object().TryGetAbove<EnemyBase>())
            note(*enemy, ESkillTriggerType::OnEnemyTouched);
    }
    return true;
}

void PlayerTouchTrigger::OnUpdate() {
    if (!Refresh() || !dispatchSkillEvents) return;
    // A copy: a skill may end the combat, which clears the touches.
    const ScratchList<TouchTargetState> touches;
    *touches = touches_;
    for (const auto& [object, type] : touches)
        if (object && object->IsActive())
            SkillEventManager::TriggerSkillEvent(type, Ref(object->Transform()));
    // All colliders of a gun in her hands are off, and yet she touches it.
    const SurvivorWeaponSlot* hands = SurvivorWeaponSlot::Current();
    if (const TowerBase* held = hands ? hands->HeldTower() : nullptr)
        SkillEventManager::TriggerSkillEvent(ESkillTriggerType::OnItemTouched, Ref(held->Transform()));
}

// Old contents of `results` are dropped even when nothing can be touched. The gun in her hands
// isn't included.
void PlayerTouchTrigger::GetActiveTouchTargets(std::vector<Ref<SceneObject>>& results) {
    results.clear();
    if (!Refresh()) return;
    for (const TouchTargetState& touch : touches_)
        if (touch.object && touch.object->IsActive()) results.push_back(touch.object);
}

// Neither refreshes the touches nor asks for combat; the utility's answer alone decides between
// the circle and null.
LightCircleCollider2D* PlayerTouchTrigger::TryGetRuntimeInterceptionCollider(const LightBody2D* rootBody) {
    return PrincessEnemyBulletInterceptionUtility::TrySyncWithBody(triggerCollider_.Get(), rootBody)
               ? triggerCollider_.Get()
               : nullptr;
}

}  // namespace game
