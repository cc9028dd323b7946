#pragma once

#include "core/prelude.h"
#include "core/vocabulary/enemy_kinds.h"
#include "engine/base/event.h"
#include "engine/base/vector.h"
#include "engine/scene/component.h"

#include <array>

namespace engine {
class SpriteRenderer;
}

namespace game {

class EnemyBase;
class EnemyBodyView;
class EnemyTagView;
class EnemyWeaponView;
struct DamageInfo;
struct EnemyAttackContext;

// The one way to an enemy's look. It passes on what happens to the enemy to the views on the same object;
// each of them may be missing.
class EnemyViewController : public Component {
public:
    void Bind(EnemyBase* enemy);
    EnemyBodyView* BodyView() const { return bodyView_.Get(); }
    EnemyTagView* TagView() const { return tagView_.Get(); }
    EnemyWeaponView* WeaponView() const { return weaponView_.Get(); }

    void ApplyDataVisuals();
    // Call it after changing the body's transforms from outside.
    void RefreshBaseTransforms();
    void SetFrozenVisual(bool isFrozen);
    void SetPlaguedVisual(bool isPlagued);
    void HandleFrozenStatusApplied();
    void HandleEnemyTraitChanged(std::string_view id, bool isApplied);
    void PlayAttackEffect(EnemyAttackType type);
    void StopAllEffects();

    // From the place where it stands to where its body is drawn: a flier hovers over his shadow.
    Vector2 BodyOffset() const;
    // Whether the point lies on its body, or on anything that it wears or holds.
    bool IsDrawnAt(Vector2 point) const;
    // False without a weapon that has a muzzle.
    bool TryGetRangedBulletSpawnPosition(Vector3& position) const;
    bool IsEmpoweredGlowFullyVisible() const;

    void OnEnable() override;
    void OnUpdate() override;
    void OnDisable() override { bindings_.Clear(); }

private:
    void RefreshEventBindings();
    void ClearFrozenLook();
    void HandleDamaged(DamageInfo& hit);
    void HandleDead();
    void HandleFlipChanged(bool facingLeft);
    void HandleAttackPerformed(const EnemyAttackContext& context);

    Ref<EnemyBase> owner_;
    Ref<EnemyBodyView> bodyView_;
    Ref<EnemyTagView> tagView_;
    Ref<EnemyWeaponView> weaponView_;
    std::array<Ref<SpriteRenderer>, 3> freezeSprites_;
    SubscriptionBag bindings_;
};

}  // namespace game
