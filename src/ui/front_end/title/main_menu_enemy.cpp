/*
 * Drives the onlookers on the title, who stand or stroll, die under a falling letter, and run from
 * a death or a body they see. The per-frame update notices letters and bodies and picks an errand;
 * the fixed update carries out the one move in move_ and then calls its completion, which leads on
 * to the next wait, flight or change of mark. Enemies learn of each other through a shared list
 * and a shared death event. Landed letters form zones to be walked round, and doing so puts the
 * current move aside until the way is clear.
 */
#include "ui/front_end/title/main_menu_enemy.h"

#include "engine/animation/feedback_player.h"
#include "engine/base/random.h"
#include "engine/bodies/falling_boxes.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/render/sprite_renderer.h"
#include "presentation/audio/audio_manager.h"
#include "ui/front_end/title/letter.h"
#include "ui/front_end/title/multi_dir_blood_stain.h"

namespace game {

using Enemy = MainMenuEnemy;
using State = MainMenuEnemyState;

REGISTER_ENUM(MainMenuEnemyType).All();
REGISTER_TYPE(MainMenuEnemy)
    .Field("bodySpriteRenderer", &Enemy::bodySpriteRenderer)
    .Field("shadowSpriteRenderer", &Enemy::shadowSpriteRenderer)
    .Field("enemyType", &Enemy::enemyType)
    .Field("visionDirectionTransform", &Enemy::visionDirectionTransform)
    .Field("visionRange", &Enemy::visionRange)
    .Field("visionAngle", &Enemy::visionAngle)
    .Field("patrolIntervalRange", &Enemy::patrolIntervalRange)
    .Field("patrolStepDistance", &Enemy::patrolStepDistance)
    .Field("patrolMoveSpeed", &Enemy::patrolMoveSpeed)
    .Field("patrolZOffset", &Enemy::patrolZOffset)
    .Field("moveTowardsCorpseProbability", &Enemy::moveTowardsCorpseProbability)
    .Field("alertReactionDelay", &Enemy::alertReactionDelay)
    .Field("stopDistanceFromCorpse", &Enemy::stopDistanceFromCorpse)
    .Field("panicReactionDelay", &Enemy::panicReactionDelay)
    .Field("panicRunDistance", &Enemy::panicRunDistance)
    .Field("panicRunSpeed", &Enemy::panicRunSpeed)
    .Field("groundedLetterAvoidDistance", &Enemy::groundedLetterAvoidDistance)
    .Field("groundedLetterAvoidPadding", &Enemy::groundedLetterAvoidPadding)
    .Field("groundedLetterEscapeSpeed", &Enemy::groundedLetterEscapeSpeed)
    .Field("alertMark", &Enemy::alertMark)
    .Field("onDead", &Enemy::onDead)
    .Field("onWalk", &Enemy::onWalk)
    .Field("onAlert", &Enemy::onAlert)
    .Field("onPanic", &Enemy::onPanic)
    .Field("enableDebugLog", &Enemy::enableDebugLog);
MAY_STAY_EMPTY(MainMenuEnemy, "bodySpriteRenderer", "shadowSpriteRenderer");

Event<Vector3, Enemy*> Enemy::OnEnemyDeath;

namespace {

constexpr float kLongestFirstStepDelay = 0.8f;
constexpr float kTurnAroundChance = 0.2f, kTurnAroundSeconds = 0.3f;
// Squared, so a move counts as finished within 0.001 units of its target.
constexpr float kArrivedSquared = 1e-6f;

// Holds the enabled enemies, dead ones included, so a body can be found for as long as it stays
// enabled.
std::vector<Enemy*> allEnemies;

Vector2 OnGround(Vector3 point) {
    return {point.x, point.z};
}

// Half the diagonal of the box on the ground: extents of 3 and 4 give 5, the radius of a circle
// that takes in the corners too.
float Reach(const SolidBox& box) {
    return OnGround(box.Bounds().extents).Length();
}

void Play(const Ref<FeedbackPlayer>& feedback) {
    if (feedback) feedback->Play();
}

}  // namespace

// ---- life

void Enemy::OnCreate() {
    // Fills a renderer only if it was left open; a missing path or component leaves it empty,
    // which OnLateUpdate allows for.
    const auto find = [this](Ref<SpriteRenderer>& renderer, std::string_view path) {
        if (const SceneObject* part = renderer ? nullptr : Object().FindPath(path))
            renderer = part->TryGet<SpriteRenderer>();
    };
    find(bodySpriteRenderer, "BodyHolder/Body");
    find(shadowSpriteRenderer, "BodyHolder/Shadow");
    if (SolidBox* box = TryGet<SolidBox>()) box->triggerEntered.Add(this, &Enemy::OnHit);
    initialY_ = Transform().Position().y;
    if (!visionDirectionTransform) visionDirectionTransform = Transform();
    // The random wait keeps enemies created together from playing their first walk in step.
    StartRoutine(After(Random::Shared().Range(0.0f, kLongestFirstStepDelay), [this] {
        if (!IsDead()) Play(onWalk);
    }));
}

// Enabling starts the routine afresh, so a panicked enemy strolls or stands again. The dead must
// be passed over, since ResumeRoutine overwrites the state.
void Enemy::OnEnable() {
    allEnemies.push_back(this);
    OnEnemyDeath.Add(this, &Enemy::OnOtherDied);
    if (!IsDead()) ResumeRoutine();
}

void Enemy::OnDisable() {
    std::erase(allEnemies, this);
    OnEnemyDeath.RemoveAll(this);
    patrolTimer_.Stop();
}

// A letter's zone comes before bodies. Once OnLetterContact has set the flag, the early return
// keeps the escape from being started again in each frame.
void Enemy::OnUpdate() {
    if (IsDead() || isResolvingGroundedLetter_) return;
    const LetterZones zones = Zones();
    if (const LetterZone* zone = zones.Containing(Place()))
        OnLetterContact(*zone);
    else if (currentState_ != State::Panicked)
        LookForCorpses();
}

void Enemy::OnLateUpdate() {
    if (!bodySpriteRenderer || !shadowSpriteRenderer) return;
    // Copied in each late update, so the shadow follows any change of the body's order: a body at
    // 250 has its shadow at 150.
    shadowSpriteRenderer->SetSortingLayer(bodySpriteRenderer->SortingLayer());
    shadowSpriteRenderer->SetSortingOrder(bodySpriteRenderer->SortingOrder() + ShadowSortingOrderOffset);
}

// The step is taken by value, so it lives in the coroutine's frame until the delay is over; a
// reference to the caller's lambda would dangle by then. Steps check the state for themselves, as
// it may have changed meanwhile.
Routine Enemy::After(float seconds, Step step) {
    co_await Delay(seconds);
    step();
}

void Enemy::ShowMark(bool isShown) {
    if (alertMark) alertMark->SetActive(isShown);
}

void Enemy::Trace(std::string_view text, bool isWarning) const {
    if (!enableDebugLog) return;
    const std::string line = Format("[MainMenuEnemy:{0}] {1}", Name(), text);
    isWarning ? GameLog::LogWarning(line) : GameLog::Log(line);
}

// ---- looking

Vector2 Enemy::Place() const {
    return OnGround(Transform().Position());
}

Vector3 Enemy::GetFacingDirection() const {
    return {visionDirectionTransform && visionDirectionTransform->WorldScale().x < 0 ? -1.0f : 1.0f, 0, 0};
}

void Enemy::SetFacingDirection(Vector3 direction) {
    // A way that leads almost straight along z has no left or right, so the facing stays as it is.
    if (!visionDirectionTransform || std::abs(direction.x) < 1e-4f) return;
    if ((visionDirectionTransform->LocalScale().x < 0) != (direction.x < 0)) FlipFacingDirection();
}

void Enemy::FlipFacingDirection() {
    if (visionDirectionTransform)
        visionDirectionTransform->SetLocalScale(visionDirectionTransform->LocalScale() * Vector3{-1, 1, 1});
}

// On the very same spot there is no direction to normalize, so it backs off from where it faces.
Vector2 Enemy::AwayFrom(Vector2 point) const {
    const Vector2 way = (Place() - point).Normalized();
    return way == Vector2{} ? -Facing() : way;
}

// The angle is measured from the facing, and the absolute depth makes both sides alike. Facing
// left, a point 3 to the left and 2 deeper is at atan2(2, 3), about 34 degrees, and is seen with a
// cone of 90; facing right, it would be at about 146. Its own spot counts as seen.
bool Enemy::Sees(Vector2 point) const {
    const Vector2 way = point - Place();
    const float degrees = std::atan2(std::abs(way.y), way.x * Facing().x) * kRadiansToDegrees;
    return way.Length() <= visionRange && (way == Vector2{} || degrees <= visionAngle / 2);
}

// ---- strolling

bool Enemy::IsPatrolling() const {
    return currentState_ == State::Patrolling && !isResolvingGroundedLetter_;
}

void Enemy::ResumeRoutine() {
    currentState_ = enemyType == MainMenuEnemyType::Patrol ? State::Patrolling : State::Idle;
    StartPatrolTimer();
}

// Each patrol action ends by calling this again, which keeps the stroll going. It does nothing in
// any other state or while a letter is being avoided, and stopping the old timer first leaves a
// single one running.
void Enemy::StartPatrolTimer() {
    if (!IsPatrolling()) return;
    patrolTimer_.Stop();
    patrolTimer_ =
        StartRoutine(After(Random::Shared().Range(patrolIntervalRange.x, patrolIntervalRange.y), [this] {
            if (IsPatrolling()) PerformPatrolAction();
        }));
}

// One time in five it only turns round and waits a little; otherwise it takes a step, and the next
// wait begins when the step is completed.
void Enemy::PerformPatrolAction() {
    Random& random = Random::Shared();
    if (random.Unit() < kTurnAroundChance) {
        Trace("turns around");
        FlipFacingDirection();
        StartRoutine(After(kTurnAroundSeconds, [this] { StartPatrolTimer(); }));
        return;
    }
    // The nearest body counts here, whether or not it is in sight.
    const Enemy* corpse = nullptr;
    const auto distance = [this](const Enemy* to) {
        return Distance(Transform().Position(), to->Transform().Position());
    };
    for (const Enemy* other : allEnemies)
        if (other->IsDead() && (!corpse || distance(other) < distance(corpse))) corpse = other;
    // The second draw is made only if there is a body. A plain step goes 1 ahead and up to 0.5 to
    // either side in depth, with the default settings.
    const Vector2 step =
        corpse && random.Unit() < moveTowardsCorpseProbability
            ? (corpse->Place() - Place()).Normalized() * patrolStepDistance
            : Facing() * patrolStepDistance + Vector2{0, random.Range(-patrolZOffset, patrolZOffset)};
    Trace("takes a step");
    StartRigidbodyMove(Place() + step, patrolMoveSpeed, [this] { StartPatrolTimer(); });
    Play(onWalk);
}

// ---- death, and the sight of it

void Enemy::OnHit(SolidBox& other) {
    // A landed letter only pushes the enemy out of its zone; one still falling kills. The stain
    // gets the direction from the letter to the enemy, which is the way the blow went.
    const Letter* letter = other.TryGet<Letter>();
    if (IsDead() || !letter) return;
    if (letter->IsGrounded) return OnLetterContact(ZoneOf(*letter, OwnReach()));
    if (auto* stain = Object().TryGetBelow<MultiDirBloodStain>())
        stain->ShowBloodStain((Transform().Position() - letter->Transform().Position()).Normalized());
    Die();
}

// The state has to be Dead before the broadcast, because this enemy is subscribed to the event as
// well and would otherwise flee from its own death. Disabling the box also takes it out of
// OwnReach.
void Enemy::Die() {
    if (IsDead()) return Trace("is dead already", true);
    Trace("dies");
    Play(onDead);
    if (SolidBox* box = TryGet<SolidBox>()) box->SetEnabled(false);
    StopRigidbodyMove();
    currentState_ = State::Dead;
    patrolTimer_.Stop();
    ShowMark(false);
    Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Enemy_Enemy_OnKill);
    BroadcastDeath(Transform().Position(), this);
}

void Enemy::StopAndShowQuestion() {
    StopRigidbodyMove();
    currentState_ = State::Alerted;
    ShowMark(true);
}

// Takes up one new body per call. It is noted as known before the reaction, so one met while
// already alerted is used up without a second alarm.
void Enemy::LookForCorpses() {
    for (Enemy* other : allEnemies) {
        if (!other->IsDead() || !Sees(other->Place())) continue;
        if (std::find(knownCorpses_.begin(), knownCorpses_.end(), other) != knownCorpses_.end()) continue;
        knownCorpses_.emplace_back(other);
        return OnCorpseDiscovered(other->Place());
    }
}

// Walks up until stopDistanceFromCorpse is left: a body 4 away with a distance of 1.5 means a walk
// of 2.5. One that is already nearer starts the alarm at once.
void Enemy::OnCorpseDiscovered(Vector2 corpse) {
    if (currentState_ == State::Alerted || currentState_ == State::Panicked) return;
    Trace("has found a body");
    patrolTimer_.Stop();
    currentState_ = State::Alerted;
    const Vector2 way = corpse - Place();
    SetFacingDirection(way.Normalized());
    if (way.Length() <= stopDistanceFromCorpse) return AlertAndFlee(corpse);
    StartRigidbodyMove(corpse - way.Normalized() * stopDistanceFromCorpse, patrolMoveSpeed, [this, corpse] {
        // Something else may have changed the state on the way, in which case the alarm no longer
        // applies.
        if (currentState_ == State::Alerted) AlertAndFlee(corpse);
    });
}

// Panicked is set before the delay, so no other body or death interrupts the reaction. The
// direction is worked out only when the delay is over.
void Enemy::AlertAndFlee(Vector2 corpse) {
    ShowMark(true);
    Play(onAlert);
    currentState_ = State::Panicked;
    StartRoutine(After(alertReactionDelay, [this, corpse] { Flee(AwayFrom(corpse)); }));
}

// A death in sight skips the walk to the body. The body is noted even by someone already panicked,
// so it can't raise an alarm later.
void Enemy::OnOtherDied(Vector3 position, Enemy* dead) {
    if (IsDead() || isResolvingGroundedLetter_ || !Sees(OnGround(position))) return;
    knownCorpses_.emplace_back(dead);
    if (currentState_ == State::Panicked) return;
    Trace("has seen a death");
    patrolTimer_.Stop();
    StopRigidbodyMove();
    currentState_ = State::Panicked;
    ShowMark(true);
    Play(onPanic);
    // Found before turning, because AwayFrom falls back on the facing when both stand on one spot.
    const Vector2 away = AwayFrom(OnGround(position));
    SetFacingDirection(away);
    StartRoutine(After(panicReactionDelay, [this, away] { Flee(away); }));
}

// The end of the run only hides the mark; the state stays Panicked, so it neither strolls nor
// looks for bodies again. During a letter move the call is dropped, and FinishLetterMove makes up
// for it.
void Enemy::Flee(Vector2 direction) {
    if (IsDead() || isResolvingGroundedLetter_) return;
    Trace("runs");
    StartRigidbodyMove(Place() + direction * panicRunDistance, panicRunSpeed, [this] { ShowMark(false); });
}

// ---- walking among the letters

float Enemy::OwnReach() const {
    // The widest of its enabled solid boxes counts; triggers don't, and with no such box the reach
    // is 0.
    float reach = 0;
    for (const SolidBox* own : Object().GetAllBelow<SolidBox>())
        if (own->IsEnabled() && !own->isTrigger) reach = std::max(reach, Reach(*own));
    return reach;
}

// The zone grows with a large letter but never falls below the set distance. With the defaults,
// reaches of 5 and 0.5 give 5 + 0.5 + 0.75 = 6.25, while a letter of reach 1 keeps 5.
LetterZone Enemy::ZoneOf(const Letter& letter, float ownReach) const {
    const SolidBox* box = letter.TryGet<SolidBox>();
    if (!box) return {OnGround(letter.Transform().Position()), groundedLetterAvoidDistance};
    return {OnGround(box->Bounds().center),
            std::max(groundedLetterAvoidDistance, Reach(*box) + ownReach + groundedLetterAvoidPadding)};
}

// Built anew for each question, as letters land and enemies move in between. Falling letters are
// left out.
LetterZones Enemy::Zones() const {
    LetterZones all{{}, Letter::AllLetters().size(), Place(), Facing()};
    const float ownReach = OwnReach();
    for (const Letter* letter : Letter::AllLetters())
        if (letter->IsGrounded) all.zones.push_back(ZoneOf(*letter, ownReach));
    return all;
}

// Replaces any move under way without calling its completion. The target is first shifted out of
// the letters' zones. Without a body to move, the completion runs at once, so that whatever waits
// for it still goes on.
void Enemy::StartRigidbodyMove(Vector2 target, float speed, Step onComplete) {
    if (!TryGet<FallingBody>()) {
        Trace("has no body to move", true);
        return onComplete();
    }
    move_ = {Zones().SafePosition(target, groundedLetterAvoidPadding), speed, std::move(onComplete)};
    currentMoveSpeed_ = speed;
    SetFacingDirection(move_->target - Place());
}

void Enemy::OnFixedUpdate() {
    if (!move_ || IsDead()) return;
    const LetterZones zones = Zones();
    const Vector2 here = Place();
    // Checked in each fixed step, since a letter may land across a path already chosen. A letter
    // move isn't checked, or each detour would start another.
    if (const LetterZone* zone = isResolvingGroundedLetter_ ? nullptr : zones.Blocking(here, move_->target))
        return StartLetterMove(zones.DetourPoint(here, move_->target, *zone, groundedLetterAvoidPadding),
                               patrolMoveSpeed);
    const std::optional<Vector2> next =
        zones.FindSafeStep(here, MoveTowards(here, move_->target, move_->speed * Clock().FixedDelta()));
    // With no safe step the move stays in place and is tried again in the next fixed update.
    if (!next) return;
    SetFacingDirection(*next - here);
    Get<FallingBody>().MoveTo({next->x, initialY_, next->y});
    // move_ is emptied before the completion runs, because that may start a new move, which
    // clearing it afterwards would wipe out.
    if ((*next - move_->target).SquaredLength() <= kArrivedSquared)
        std::exchange(move_, std::nullopt)->onComplete();
}

// Heads for a point just beyond the edge: with a radius of 5 and a padding of 0.75, 5.75 from the
// centre. All zones are asked for the direction, not only this one.
void Enemy::OnLetterContact(LetterZone zone) {
    patrolTimer_.Stop();
    const Vector2 way = Zones().EscapeDirection(Place(), zone);
    StartLetterMove(zone.center + way * (zone.radius + groundedLetterAvoidPadding),
                    groundedLetterEscapeSpeed);
}

void Enemy::StartLetterMove(Vector2 target, float leastSpeed) {
    Trace("gives way to a letter");
    // Only the first letter move puts the errand aside. A further contact on the way replaces the
    // escape alone, so deferredMove_ must not be overwritten with it.
    if (!std::exchange(isResolvingGroundedLetter_, true)) deferredMove_ = std::move(move_);
    // A runner at 5 keeps its speed, while a stroller at 2 leaves a zone at 3.
    StartRigidbodyMove(target, std::max(currentMoveSpeed_, leastSpeed), [this] { FinishLetterMove(); });
}

// The flag has to go first, or Flee and StartPatrolTimer would refuse. An errand put aside starts
// again with its own speed and completion, and may meet the next letter. A panicked enemy with
// none runs on the way it faces; anyone else goes back to the routine.
void Enemy::FinishLetterMove() {
    isResolvingGroundedLetter_ = false;
    if (std::optional<Move> move = std::exchange(deferredMove_, std::nullopt))
        return StartRigidbodyMove(move->target, move->speed, std::move(move->onComplete));
    if (currentState_ == State::Panicked) return Flee(Facing());
    ShowMark(false);
    ResumeRoutine();
}

}  // namespace game
