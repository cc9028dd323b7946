/*
 * Brings the memory that enemy ticks will read into the processor's cache beforehand, in passes
 * over the whole list. It changes no enemy and only saves waiting time.
 */
#include "field/enemies/enemy_tick_prefetch.h"

#include "combat/ability_system/component/ability_system_component.h"
#include "combat/unit_state/schema/combat_attribute_schema.h"
#include "combat/unit_state/state/unit_state.h"
#include "engine/base/prefetch.h"
#include "field/enemies/attacks/enemy_attack_controller.h"
#include "field/enemies/attacks/enemy_attack_strategy.h"
#include "field/enemies/enemy_base.h"
#include "field/enemies/movement/enemy_movement_controller.h"
#include "field/enemies/movement/enemy_movement_strategy.h"
#include "field/physics2d/light_body.h"

namespace game {
namespace {

using engine::Prefetch;
using engine::PrefetchWhole;
using engine::ReadNow;

void FetchParts(const EnemyBase& enemy) {
    PrefetchWhole(&enemy.Object());
    PrefetchWhole(enemy.AttackController());
    PrefetchWhole(enemy.MovementController());
    PrefetchWhole(enemy.Rb());
    PrefetchWhole(enemy.UnitState());
}

// Reads the controllers and the unit state that FetchParts asked for, to reach what they point to.
// For the attacks it fetches just the arrays of pointers; what these point to is left to
// FetchAttacks.
void FetchMovementAndAttributes(const EnemyBase& enemy) {
    if (const EnemyAttackController* attacks = enemy.AttackController()) {
        Prefetch(attacks->AttackStrategies().data());
        Prefetch(attacks->AttackDetectors().data());
    }
    if (const EnemyMovementController* movement = enemy.MovementController())
        PrefetchWhole(movement->CurrentStrategy());
    if (const AbilitySystemComponent* system =
            enemy.UnitState() ? enemy.UnitState()->AbilitySystem().get() : nullptr) {
        PrefetchWhole(&system->Attributes());
        PrefetchWhole(&system->IntegerAttributes());
        ReadNow(system->IsOperational());
    }
}

void FetchAttacks(const EnemyBase& enemy) {
    const EnemyAttackController* attacks = enemy.AttackController();
    if (!attacks) return;
    for (const EnemyAttackStrategy* strategy : attacks->AttackStrategies()) PrefetchWhole(strategy);
    for (const Ref<DetectTargetCompBase>& detector : attacks->AttackDetectors())
        PrefetchWhole(detector.Get());
}

// This pass really looks up the move speed, so the lookup's own memory is touched as well. A
// disposed state is passed over, because its ability system is dereferenced here.
void FetchSpeed(const EnemyBase& enemy) {
    const UnitState* state = enemy.UnitState();
    if (state && !state->IsDisposed())
        ReadNow(state->AbilitySystem()->Attributes().GetCurrentValue(
            state->Schema().GetScalar(EUnitProperty::MoveSpeed)));
}

}  // namespace

// Each pass follows the pointers that the one before has fetched.
void PrefetchEnemyTicks(std::span<const Ref<EnemyBase>> enemies) {
    for (const Ref<EnemyBase>& enemy : enemies) PrefetchWhole(enemy.Get());
    // One step is done for all enemies before the next begins. While the later enemies are being
    // asked for, the memory of the earlier ones has time to arrive; going deep into one enemy at a
    // time would wait at every pointer.
    for (const auto fetch : {FetchParts, FetchMovementAndAttributes, FetchAttacks, FetchSpeed})
        for (const Ref<EnemyBase>& enemy : enemies)
            if (enemy) fetch(*enemy);
}

}  // namespace game
