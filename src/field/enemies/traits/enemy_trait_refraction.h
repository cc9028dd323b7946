#pragma once

#include "field/bullets/bullet_world_ports.h"
#include "field/enemies/traits/enemy_trait_service.h"

#include <optional>

namespace game {

class RefractionVisual;

// The mirror that one enemy carries before it.
class EnemyTraitService::RefractionContact {
public:
    // Its half depth lies along the way it faces, its half width across.
    struct Box {
        Vector2 center, halfExtents;
    };
    struct Contact {
        Vector2 position, reflectedDirection;
    };

    explicit RefractionContact(TraitState& state);

    const TraitState& State() const { return *state_; }
    bool IsShieldActive() const;
    bool TryReflectRuntime(BulletRuntime& bullet);
    std::optional<Contact> TryResolveShieldContact(Vector2 previousPosition, Vector2 position,
                                                   Vector2 direction, float projectileRadius) const;
    // Where the segment enters the box; its start when that is inside.
    static std::optional<Vector2> TryGetSegmentOrientedBoxContact(Vector2 start, Vector2 end, const Box& box,
                                                                  Vector2 forward);

private:
    Box ResolveShieldCollisionBox(Vector2 forward) const;

    std::shared_ptr<TraitState> state_;
    Ref<RefractionVisual> refractionVisual_;
    std::int32_t remainingCharges_;
};

// Shows each bullet to the mirrors before it can hit. The bullet world knows of it only while there is one.
class EnemyTraitService::RefractionProcessor final : public IBulletRuntimePreCollisionProcessor,
                                                     public IBulletRuntimePreCollisionModifier {
public:
    ~RefractionProcessor() override;

    void Add(TraitState& state);
    void Remove(const TraitState& state);

    bool ShouldProcess(float /*deltaTime*/) override { return !refractionShields_.empty(); }
    bool ShouldRecycle(BulletRuntime& /*bullet*/) override { return false; }
    void Process(BulletRuntime& bullet) override;

private:
    // Shared, because a bounce may kill the mirror's bearer.
    std::vector<std::shared_ptr<RefractionContact>> refractionShields_;
};

}  // namespace game
