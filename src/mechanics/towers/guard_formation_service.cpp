#include "mechanics/towers/guard_formation_service.h"

#include "engine/base/exact_math.h"
#include "engine/base/smoothing.h"
#include "engine/render/sprite_renderer.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit.h"
#include "field/physics2d/light_body.h"
#include "mechanics/towers/guard_detached_body.h"
#include "run/loop/level_manager.h"
#include "skills/catalogue/skill_patrol_map.h"
#include "skills/new_meta_skill_runtime.h"

#include <algorithm>
#include <numbers>

namespace game {
namespace {

constexpr float kTurn = 2 * std::numbers::pi_v<float>;
constexpr float ReturnSnapDistance = 0.05f;
constexpr float FormationArcStartDegrees = 150, FormationArcEndDegrees = 30;
// In one frame.
constexpr float FollowAnchorStationaryThreshold = 0.02f;
constexpr float kPatrolSnapCells = 0.12f;

float MoveSpeed() {
    return GuardFormationService::DefaultMoveSpeed * NewMetaSkillRuntime::GuardMoveSpeedMultiplier();
}

Vector2 OffsetOf(GuardFormationSlot slot) {
    const float share =
        slot.count > 1 ? static_cast<float>(slot.index) / static_cast<float>(slot.count - 1) : 0.5f;
    const float angle = Lerp(FormationArcStartDegrees, FormationArcEndDegrees, share) / 360 * kTurn;
    return Vector2{exact::Cos(angle), exact::Sin(angle)} * GuardFormationService::DefaultFormationRadius;
}

}  // namespace

// ---- the registry

bool GuardFormationRegistry::Register(TowerBase* tower, GuardFormationService* service) {
    if (disposed_ || !tower || !service) return false;
    if (const Entry* old = entries_.Find(tower->InstanceId())) {
        if (old->Service == service) return true;
        Unregister(tower->InstanceId(), old->Service);
    }
    entries_[tower->InstanceId()] = {tower, service};
    ServiceAdded.Raise(service, tower);
    return true;
}

void GuardFormationRegistry::Unregister(std::int32_t towerId, GuardFormationService* service) {
    RemoveActive(service);
    const Entry* entry = entries_.Find(towerId);
    if (!entry || entry->Service != service) return;
    TowerBase* tower = entry->Tower.Get();
    entries_.Remove(towerId);
    ServiceRemoved.Raise(service, tower);
}

GuardFormationService* GuardFormationRegistry::TryGet(const TowerBase* tower) const {
    const Entry* entry = tower ? entries_.Find(tower->InstanceId()) : nullptr;
    return entry ? entry->Service : nullptr;
}

void GuardFormationRegistry::AddActive(GuardFormationService* service) {
    if (service && !disposed_ && std::ranges::find(activeGuards_, service) == activeGuards_.end())
        activeGuards_.push_back(service);
}

std::optional<GuardFormationSlot> GuardFormationRegistry::TryGetActiveSlot(
    const GuardFormationService* service) {
    std::erase_if(activeGuards_,
                  [](const GuardFormationService* guard) { return !guard->IsActiveFormationMember(); });
    if (activeGuards_.empty()) return {};
    const auto found = std::ranges::find(activeGuards_, service);
    return GuardFormationSlot{
        found == activeGuards_.end() ? 0 : static_cast<std::int32_t>(found - activeGuards_.begin()),
        static_cast<std::int32_t>(activeGuards_.size())};
}

void GuardFormationRegistry::Dispose() {
    disposed_ = true;
    activeGuards_.clear();
    entries_.clear();
    ServiceAdded.Clear();
    ServiceRemoved.Clear();
}

// ---- one guard

GuardFormationService::GuardFormationService(GuardFormationRegistry& registry) : registry_(registry) {}
GuardFormationService::~GuardFormationService() = default;

void GuardFormationService::Start(TowerBase& tower) {
    if (registry_.IsDisposed()) return;
    tower_ = tower;
    towerInstanceId_ = tower.InstanceId();
    homePosition_ = GuardTowerRuntimeQuery::GetPhysicalPosition(tower);
    // Not by the instance id: shots leave from the floating body, and a seed must give the same fight each
    // time.
    floatPhaseOffset_ = std::fmod(std::abs(homePosition_.x * 2.3f + homePosition_.y * 3.7f), kTurn);
    body_ = GuardDetachedBody::TryCreate(tower);
    SyncDetachedGuardSkillFeedback();
    if (LevelManager* level = LevelManager::TryGetExisting()) {
        subscriptions_ += level->OnCombatStart.Subscribe([this] { HandleCombatStart(); });
        subscriptions_ += level->OnCombatEnd.Subscribe([this] { HandleCombatEnd(); });
    }
    if (LevelManager::IsInCombat()) HandleCombatStart();
    registry_.Register(&tower, this);
}

void GuardFormationService::Dispose() {
    registry_.Unregister(towerInstanceId_, this);
    subscriptions_.Clear();
    if (const auto body = std::move(body_)) body->Restore();
    tower_ = nullptr;
}

bool GuardFormationService::IsAlive() const {
    return tower_ && !tower_->IsDead();
}

bool GuardFormationService::IsStationaryForGuardEffects() const {
    return IsAlive() && LevelManager::IsInCombat() &&
           (IsStationaryWhileFollowing() || IsCombatFollowSuppressed());
}

std::optional<Vector2> GuardFormationService::TryGetCurrentWorldPosition() const {
    return IsAlive() ? std::optional(GetFollowPosition()) : std::nullopt;
}

SpriteRenderer* GuardFormationService::TryGetCurrentVisualSpriteRenderer() const {
    return IsAlive() ? tower_->BodyVisualRenderer() : nullptr;
}

PlayerController* GuardFormationService::FindPlayer() {
    if (!player_) player_ = tower_->World().FindFirst<PlayerController>();
    return player_.Get();
}

void GuardFormationService::SyncDetachedGuardSkillFeedback() const {
    if (body_) body_->SyncDetachedGuardSkillFeedback(IsCombatFollowActive());
}

// ---- joining and leaving

void GuardFormationService::LeaveFormation() {
    isCombatActive_ = isStationaryWhileFollowing_ = false;
    lastFollowAnchorPosition_.reset();
    followVelocity_ = {};
    registry_.RemoveActive(this);
}

void GuardFormationService::HandleCombatStart() {
    if (!IsAlive()) return;
    LeaveFormation();
    isReturningHome_ = false;
    homePosition_ = GuardTowerRuntimeQuery::GetPhysicalPosition(*tower_);
    SetFollowPosition(homePosition_);
    if (!IsCombatFollowSuppressed()) {
        isCombatActive_ = true;
        if (const PlayerController* player = FindPlayer()) lastFollowAnchorPosition_ = player->BodyPosition();
        registry_.AddActive(this);
        if (body_) body_->StandUp(NewMetaSkillRuntime::AllowGuardPlacementRotation());
    }
    SyncDetachedGuardSkillFeedback();
}

void GuardFormationService::HandleCombatEnd() {
    if (body_) body_->StopTumblerStandUpEffect();
    LeaveFormation();
    isReturningHome_ = true;
    SyncDetachedGuardSkillFeedback();
}

void GuardFormationService::AddCombatFollowSuppression(bool animateReturnHome) {
    ++combatFollowSuppressionCount_;
    if (isCombatActive_ || (animateReturnHome && LevelManager::IsInCombat()))
        isReturningHome_ = animateReturnHome && IsAwayFromHome();
    LeaveFormation();
    SyncDetachedGuardSkillFeedback();
}

void GuardFormationService::RemoveCombatFollowSuppression() {
    if (!IsCombatFollowSuppressed()) return;
    --combatFollowSuppressionCount_;
    SyncDetachedGuardSkillFeedback();
}

// ---- moving

void GuardFormationService::Tick() {
    const PlayerController* player = IsActiveFormationMember() ? FindPlayer() : nullptr;
    if (!player) {
        isStationaryWhileFollowing_ = false;
        lastFollowAnchorPosition_.reset();
    }
    if (!IsAlive()) return;
    if (body_) body_->SyncDetachedGuardDamageMask();
    SyncDetachedGuardSkillFeedback();
    if (!isCombatActive_)
        TickAtHome();
    else if (player)
        TickFollowing(*player);
    if (body_) body_->SyncGuardRotation(isCombatActive_ || isReturningHome_);
}

// In the shop its home goes wherever the tower is carried.
void GuardFormationService::TickAtHome() {
    if (body_ || !(isReturningHome_ || (IsCombatFollowSuppressed() && LevelManager::IsInCombat())))
        homePosition_ = GuardTowerRuntimeQuery::GetPhysicalPosition(*tower_);
    if (isReturningHome_) MoveFollowTowards(homePosition_, MoveSpeed() * DefaultReturnSpeedMultiplier);
    isReturningHome_ = isReturningHome_ && IsAwayFromHome();
    if (!isReturningHome_) SetFollowPosition(homePosition_);
}

void GuardFormationService::TickFollowing(const PlayerController& player) {
    const Vector2 anchor = player.BodyPosition();
    const std::optional<Vector2> last = std::exchange(lastFollowAnchorPosition_, anchor);
    isStationaryWhileFollowing_ = last && (anchor - *last).Length() <= FollowAnchorStationaryThreshold;

    const CombatTarget target = ResolveCombatTargetPosition(player);
    if (target.patrolSpeed) {
        const GridMapManager* map = GridMapManager::TryGetExisting();
        const float snapDistance =
            std::max(ReturnSnapDistance, (map ? map->cellSize() : 1) * kPatrolSnapCells);
        const bool isBehind = (target.position - GetFollowPosition()).Length() > snapDistance;
        followVelocity_ = {};
        MoveFollowTowards(target.position,
                          isBehind ? std::max(*target.patrolSpeed, MoveSpeed()) : *target.patrolSpeed);
    } else if (MoveSpeed() <= 0) {
        followVelocity_ = {};
        SetFollowPosition(target.position);
    } else if (const float seconds = tower_->Clock().Delta(); seconds > 0) {
        SetFollowPosition(SmoothDamp(GetFollowPosition(), target.position, followVelocity_,
                                     DefaultFollowSmoothTime, seconds, MoveSpeed()));
    }
}

GuardFormationService::CombatTarget GuardFormationService::ResolveCombatTargetPosition(
    const PlayerController& player) {
    const std::optional<GuardFormationSlot> slot = registry_.TryGetActiveSlot(this);
    if (slot)
        if (const auto patrol = Skill_PatrolMap::TryResolvePatrolTarget(slot->index, slot->count,
                                                                        player.EffectiveMoveSpeed()))
            return {patrol->position, patrol->speed};
    const auto cycles = static_cast<float>(
        std::fmod(tower_->Clock().Time() * static_cast<double>(DefaultVerticalFloatFrequency), 1.0));
    const float bob = DefaultVerticalFloatAmplitude * exact::Sin(floatPhaseOffset_ + cycles * kTurn);
    return {player.BodyPosition() + (slot ? OffsetOf(*slot) : Vector2{}) + Vector2{0, bob}, std::nullopt};
}

bool GuardFormationService::IsAwayFromHome() const {
    return tower_ && (GetFollowPosition() - homePosition_).Length() > ReturnSnapDistance;
}

Vector2 GuardFormationService::GetFollowPosition() const {
    return body_ ? body_->Position() : GuardTowerRuntimeQuery::GetPhysicalPosition(*tower_);
}

void GuardFormationService::SetFollowPosition(Vector2 position) {
    if (body_)
        body_->MoveTo(position);
    else if (tower_->Rb)
        tower_->Rb->SetPosition(position);
    else
        tower_->Transform().SetPosition({position.x, position.y, tower_->Transform().Position().z});
}

void GuardFormationService::MoveFollowTowards(Vector2 target, float speed) {
    SetFollowPosition(speed > 0 ? MoveTowards(GetFollowPosition(), target, speed * tower_->Clock().Delta())
                                : target);
}

}  // namespace game
