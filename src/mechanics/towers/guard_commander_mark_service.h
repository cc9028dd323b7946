#pragma once

#include "core/prelude.h"
#include "engine/base/event.h"
#include "engine/base/ordered_map.h"

namespace engine {
class SceneObject;
class SpriteRenderer;
}  // namespace engine

namespace game {

class EnemyBase;
struct DamageInfo;

// The marks that make enemies take more damage from the bullets of guards. A mark lasts until its enemy is
// cleansed or leaves the field.
class GuardCommanderMarkService {
public:
    // The enemy, and whether it is marked now. Every refresh is told too.
    Event<EnemyBase*, bool> Changed;

    void Apply(EnemyBase* enemy);
    bool IsMarked(const EnemyBase* enemy) const;
    void Remove(SceneObject* target);
    // The icon on the enemy; null when its template has none.
    static SpriteRenderer* GetMarkRenderer(const EnemyBase* enemy);

    void Clear();
    void Dispose();

private:
    struct MarkState {
        Ref<EnemyBase> Enemy;
        Ref<SpriteRenderer> Renderer;
        Subscription Amplification;
        std::int32_t Stack = 1;
    };

    static void ModifyDamage(const MarkState& mark, DamageInfo& hit);

    // By the instance id of the enemy's object. Entries keep their address.
    OrderedMap<std::int32_t, MarkState> marks_;
    bool disposed_ = false;
};

}  // namespace game
