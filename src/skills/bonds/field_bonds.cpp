// The bonds that give the princess a cloud of poison, and a wall to push with.

#include "combat/statuses/poison_runtime_service.h"
#include "engine/base/exact_math.h"
#include "field/enemies/movement/enemy_movement_controller.h"
#include "field/physics2d/light_body.h"
#include "field/physics2d/light_collider.h"
#include "skills/bonds/bond_kit.h"
#include "skills/bonds/new_skill_bond_effects.h"
#include "skills/bonds/skill_bond_visual_effects.h"

namespace game {

using namespace skill_kit;
using Visuals = SkillBondVisualEffects;

namespace {

// Runs poison clouds and a pushing wall from frame to frame. Using the fan adds a cloud to a
// shared list, which UpdateToxicAir ages, pulses and prunes. Activating the invisible hand only
// moves a shared end time; UpdateInvisibleWall shows the wall and pushes enemies while that time
// lasts, a combat is on and the player moves. Both updates count on running once a frame, since
// clouds age by frame time and the contact set stands for the frame before.
constexpr Bond kToxicAir{"B_ToxicAir"}, kInvisibleWall{"B_InvisibleWall"};
constexpr float ToxicAirTickInterval = 1;
constexpr float InvisibleWallPushDuration = 0.1f, InvisibleWallPushDistance = 1;
constexpr float InvisibleWallCollisionHalfDepth = 0.45f;

struct ToxicAirState {
    Ref<PlayerController> Player;
    Vector2 Origin;
    float Duration = 0;
    std::int32_t PoisonStacks = 1;
    float Elapsed = 0, TickElapsed = 0;

    // Grows fast at first and slows towards the end. For a Duration of 6 at Elapsed 3 it adds 6 *
    // (1 - 0.5^3) = 5.25 to the initial radius, and 6 at the end. Duration must be above zero,
    // which OnFanUsed checks.
    float Radius() const {
        return Visuals::ToxicAirInitialRadius +
               Duration * (1 - exact::Pow(1 - Clamp01(Elapsed / Duration), 3.0f));
    }
};

std::vector<ToxicAirState> toxicAirStates;
float invisibleWallActiveUntil = 0;
// Who touched the wall in the last frame.
OrderedSet<EntityHandle> invisibleWallContacts;

void ApplyToxicAirPoison(const ToxicAirState& cloud) {
    for (const Ref<EnemyBase>& enemy : EnemiesInCircle(cloud.Origin, cloud.Radius()))
        if (enemy && !enemy->IsDead() && enemy->PoisonRuntime())
            enemy->PoisonRuntime()->ApplySkillPoison(*enemy, "S_Fan", cloud.PoisonStacks);
}

// Measures the enemy's bounds across the wall (cross product) and along its push (dot product),
// which needs a direction of length one. For a push to the right, width 3 and half bounds of 0.5,
// the enemy may be 1.5 + 0.5 = 2 away vertically. An enemy without a body counts as a point.
bool Touches(const EnemyBase& enemy, const Visuals::Wall& wall, float width) {
    const LightCollider2D* body = enemy.Rb() ? enemy.Rb()->AttachedCollider() : nullptr;
    const Vector2 half = body ? body->WorldBounds().size / 2 : Vector2();
    const Vector2 way = (body ? body->WorldCenter() : enemy.Transform().Position().XY()) - wall.center;
    const Vector2 u = wall.direction;
    return std::abs(u.x * way.y - u.y * way.x) <=
               std::max(width / 2, 0.5f) + half.x * std::abs(u.y) + half.y * std::abs(u.x) &&
           std::abs(u.x * way.x + u.y * way.y) <= std::max(wall.halfDepth, InvisibleWallCollisionHalfDepth) +
                                                      half.x * std::abs(u.x) + half.y * std::abs(u.y);
}

}  // namespace

void SkillBondCombatEffects::OnFanUsed(PlayerController* player, float radius) {
    if (!player) return;
    // Passed on before the bond check, so these effects don't depend on Toxic Air.
    NewSkillBondEffects::OnFanUsed(player, radius);
    const float duration = kToxicAir.Number(0, 6);
    if (!kToxicAir || duration <= 0) return;
    toxicAirStates.push_back(
        {player, player->VisualCenterPosition().XY(), duration, kToxicAir.Whole(1, 3, 1)});
    Visuals::StartToxicAir(player->VisualCenterPosition(), duration);
}

void skill_kit::UpdateToxicAir() {
    const float seconds = FrameSeconds();
    // Clouds age and expire before they pulse, so one of 6 seconds pulses after seconds 1 to 5 and
    // is gone at 6.
    std::erase_if(toxicAirStates, [&](ToxicAirState& cloud) {
        cloud.Elapsed += seconds;
        return !cloud.Player || !kToxicAir || cloud.Elapsed >= cloud.Duration;
    });
    // Pulses are copied out first, so poison lands without a loop over the shared list being open.
    // A long frame can give one cloud several pulses, all with the same radius.
    std::vector<ToxicAirState> pulses;
    for (ToxicAirState& cloud : toxicAirStates)
        for (cloud.TickElapsed += seconds; cloud.TickElapsed >= ToxicAirTickInterval;
             cloud.TickElapsed -= ToxicAirTickInterval)
            pulses.push_back(cloud);
    for (const ToxicAirState& cloud : pulses) ApplyToxicAirPoison(cloud);
    Visuals::UpdateToxicAir(seconds);
}

void SkillBondCombatEffects::OnInvisibleHandActivated(float duration) {
    // Time adds up: at 10 with an end of 12, another 3 seconds give 15; with an end already past,
    // 13.
    if (duration > 0)
        invisibleWallActiveUntil = std::max(invisibleWallActiveUntil, Helpers::Now()) + duration;
}

static void EndInvisibleWall() {
    if (!invisibleWallContacts.empty()) invisibleWallContacts.clear();
    Visuals::HideInvisibleWall();
}

void skill_kit::UpdateInvisibleWall() {
    PlayerController* player = PlayerController::MainPlayer();
    // Zero ends the wall for good, so leftover time does not carry into the next combat. It also
    // makes the next test stop before it reads a missing player.
    if (!kInvisibleWall || !player || !Helpers::IsInCombat()) invisibleWallActiveUntil = 0;
    // Standing still hides the wall and forgets its contacts, but its time runs on.
    if (Helpers::Now() >= invisibleWallActiveUntil || player->GetMoveInput().SquaredLength() <= 0.0001f)
        return EndInvisibleWall();

    const auto touchedBefore = std::exchange(invisibleWallContacts, {});
    const float width = kInvisibleWall.Number(0, 3);
    const Visuals::Wall wall = Visuals::UpdateInvisibleWall(*player, player->GetMoveInput(), width);
    for (const Ref<EnemyBase>& enemy : EnemiesAroundPlayer(width)) {
        if (!Touches(*enemy, wall, width)) continue;
        invisibleWallContacts.Add(enemy->CombatEntity());
        // Only a new contact is pushed, at 1 / 0.1 = 10 for 0.1 seconds, a distance of 1. An enemy
        // that leaves the wall and touches it again gets another push.
        if (!touchedBefore.Contains(enemy->CombatEntity()) && enemy->MovementController())
            enemy->MovementController()->ApplyPush(wall.direction,
                                                   InvisibleWallPushDistance / InvisibleWallPushDuration,
                                                   InvisibleWallPushDuration);
    }
}

void skill_kit::ClearFieldEffects() {
    toxicAirStates.clear();
    invisibleWallActiveUntil = 0;
    invisibleWallContacts.clear();
}

}  // namespace game
