/*
 * Declares an onlooker as a set of states, settings that are registered by name, and errands. An
 * errand is a Move with a completion: at most one is under way and one more waits while a letter
 * is being avoided. Delays are routines whose steps look at the state again when they wake, since
 * a death or a letter may have come in between. The public calls kill it, stop it or turn it.
 */
#pragma once

#include "engine/base/event.h"
#include "engine/scene/component.h"
#include "engine/scene/routine.h"
#include "ui/front_end/title/letter_zones.h"

namespace engine {
class FeedbackPlayer;
class SolidBox;
class SpriteRenderer;
}  // namespace engine

namespace game {

class Letter;

// A Stationary one has no patrol timer, but it notices bodies, flees and avoids letters like the
// other.
enum class MainMenuEnemyType : std::int32_t { Stationary, Patrol };
// A body found leads through Alerted, the walk up to it, to Panicked; a death in sight leads there
// directly.
enum class MainMenuEnemyState : std::int32_t { Idle, Patrolling, Alerted, Panicked, Dead };

// Somebody who stands or strolls where the logo comes down. A falling letter kills; who sees that, or finds
// the body, runs. They walk on x and z, and face left or right.
class MainMenuEnemy : public Component {
public:
    static constexpr std::int32_t ShadowSortingOrderOffset = -100;
    // Shared by all enemies, which listen only while they are enabled.
    static Event<Vector3, MainMenuEnemy*> OnEnemyDeath;

    // Left open: "BodyHolder/Body" and "BodyHolder/Shadow".
    Ref<SpriteRenderer> bodySpriteRenderer, shadowSpriteRenderer;
    MainMenuEnemyType enemyType = MainMenuEnemyType::Stationary;
    // Mirrored to face left; left open, the whole object.
    Ref<engine::Transform> visionDirectionTransform;
    // The angle is that of the whole cone: 90 means 45 degrees to either side of the facing.
    float visionRange = 10, visionAngle = 90;
    // The shortest and the longest wait before a patrol action, in seconds.
    Vector2 patrolIntervalRange{2, 5};
    float patrolStepDistance = 1, patrolMoveSpeed = 2, patrolZOffset = 0.5f;
    float moveTowardsCorpseProbability = 0.3f;
    float alertReactionDelay = 0.5f, stopDistanceFromCorpse = 1.5f;
    float panicReactionDelay = 0.3f, panicRunDistance = 5, panicRunSpeed = 5;
    // The distance is the smallest radius of a zone. The padding is extra room, both inside a
    // large letter's radius and beyond the edge when a way out is chosen.
    float groundedLetterAvoidDistance = 5, groundedLetterAvoidPadding = 0.75f, groundedLetterEscapeSpeed = 3;
    Ref<SceneObject> alertMark;
    Ref<FeedbackPlayer> onDead, onWalk, onAlert, onPanic;
    bool enableDebugLog = false;

    MainMenuEnemyState CurrentState() const { return currentState_; }
    bool IsDead() const { return currentState_ == MainMenuEnemyState::Dead; }
    static void BroadcastDeath(Vector3 position, MainMenuEnemy* enemy) {
        OnEnemyDeath.Raise(position, enemy);
    }
    void OnHit(SolidBox& other);
    void Die();
    void StopAndShowQuestion();

    Vector3 GetFacingDirection() const;
    void SetFacingDirection(Vector3 direction);
    void FlipFacingDirection();

    void OnCreate() override;
    void OnEnable() override;
    void OnUpdate() override;
    void OnFixedUpdate() override;
    void OnLateUpdate() override;
    void OnDisable() override;

private:
    using Step = std::function<void()>;
    // The completion runs once on arrival, and not at all if the move is replaced or stopped.
    struct Move {
        Vector2 target;
        float speed = 0;
        Step onComplete;
    };

    Vector2 Place() const;
    Vector2 Facing() const { return GetFacingDirection().XY(); }
    Vector2 AwayFrom(Vector2 point) const;
    bool Sees(Vector2 point) const;
    bool IsPatrolling() const;
    Routine After(float seconds, Step step);
    void ShowMark(bool isShown);
    void Trace(std::string_view text, bool isWarning = false) const;

    void ResumeRoutine();
    void StartPatrolTimer();
    void PerformPatrolAction();
    void LookForCorpses();
    void OnCorpseDiscovered(Vector2 corpse);
    void AlertAndFlee(Vector2 corpse);
    void OnOtherDied(Vector3 position, MainMenuEnemy* dead);
    void Flee(Vector2 direction);

    void StartRigidbodyMove(Vector2 target, float speed, Step onComplete);
    void StopRigidbodyMove() { move_.reset(); }
    float OwnReach() const;
    LetterZone ZoneOf(const Letter& letter, float ownReach) const;
    LetterZones Zones() const;
    void OnLetterContact(LetterZone zone);
    void StartLetterMove(Vector2 target, float leastSpeed);
    void FinishLetterMove();

    MainMenuEnemyState currentState_ = MainMenuEnemyState::Idle;
    // Bodies that have had their effect, so that none alarms this enemy twice.
    std::vector<Ref<MainMenuEnemy>> knownCorpses_;
    RoutineHandle patrolTimer_;
    // The height at creation, at which each step of a move keeps the body, and the speed of the
    // latest move, which stays after that has ended.
    float initialY_ = 0, currentMoveSpeed_ = 0;
    std::optional<Move> move_;
    // While it walks around or out of a letter's zone, the move that this has interrupted waits.
    bool isResolvingGroundedLetter_ = false;
    std::optional<Move> deferredMove_;
};

}  // namespace game
