#pragma once

#include <cstdint>
#include <string>

namespace game {

class EnemyBase;
class GeneBase;
class ILinkable;
class TowerBase;

// What happens in play and is told to whoever listens. The prefix says how many arguments an event has: T0
// and TO none, T1 one, T2 two or three.
enum class EventType : std::int32_t {
    // The dragon's tower has died; comes before T1_OnTowerDead.
    TO_OnBasementDead,
    T0_OnShowHoverTip,
    // A dragged unit was turned by 90 degrees.
    T0_OnTowerDragRotate,
    T0_OnTowerClickPowerUp,
    T0_OnCombination,
    // An obstacle became the target of the princess's weapon.
    T0_OnObstacleClick,
    T0_OnPenguinSuitTransformed,
    // The neighbour that a tower or gene is linked to from now on.
    T1_OnAddLink,
    T1_OnTowerDead,
    T1_OnGeneDead,
    // The enemy, and the id of what killed it; empty when it killed itself.
    T2_OnEnemyDead,
    // The id of the damage's source, and the damage.
    T2_OnEnemyTakeDamage,
    // The id of the poison's source, the damage, and that source's stacks.
    T2_OnPoisonDamage,
    // The three above, with the number that the source tower has in the saved run in place of its id.
    T2_OnEnemyDeadIndividual,
    T2_OnEnemyTakeDamageIndividual,
    T2_OnPoisonDamageIndividual,
};

template <class... Args>
struct EventArguments {};

// The exact arguments of each event.
template <EventType event>
struct ArgumentsOf {
    using List = EventArguments<>;
};
#define GAME_EVENT_ARGUMENTS(event, ...)          \
    template <>                                   \
    struct ArgumentsOf<EventType::event> {        \
        using List = EventArguments<__VA_ARGS__>; \
    }
GAME_EVENT_ARGUMENTS(T1_OnAddLink, ILinkable*);
GAME_EVENT_ARGUMENTS(T1_OnTowerDead, TowerBase*);
GAME_EVENT_ARGUMENTS(T1_OnGeneDead, GeneBase*);
GAME_EVENT_ARGUMENTS(T2_OnEnemyDead, EnemyBase*, const std::string&);
GAME_EVENT_ARGUMENTS(T2_OnEnemyTakeDamage, const std::string&, std::int32_t);
GAME_EVENT_ARGUMENTS(T2_OnPoisonDamage, const std::string&, std::int32_t, std::int32_t);
GAME_EVENT_ARGUMENTS(T2_OnEnemyDeadIndividual, EnemyBase*, std::int32_t);
GAME_EVENT_ARGUMENTS(T2_OnEnemyTakeDamageIndividual, std::int32_t, std::int32_t);
GAME_EVENT_ARGUMENTS(T2_OnPoisonDamageIndividual, std::int32_t, std::int32_t);
#undef GAME_EVENT_ARGUMENTS

}  // namespace game
