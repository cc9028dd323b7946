#pragma once

#include "engine/base/event.h"
#include "engine/scene/component.h"
#include "field/bullets/bullet_runtime.h"

#include <functional>
#include <limits>
#include <unordered_map>

// Things on the field that change bullets in place of being hurt by them. A relay acts on what touches a
// collider on its object or below, before any damage.

namespace game {

class FocusLensCollisionRelay;
class GridUnit;
class LightBoxCollider2D;
class LightCompositeCollider2D;

// A relay that remembers bullets. It forgets them when a combat ends and when it is disabled.
class BulletMemoryRelay : public Component {
public:
    virtual void ResetState() = 0;

    void OnEnable() override { SubscribeCombatEnd(); }
    void OnDisable() override;

protected:
    // Also called at each use, since the level may come after the relay.
    void SubscribeCombatEnd();

private:
    std::optional<Subscription> combatEnd_;
};

// Handlers and providers leave their lens before they are destroyed.
class IFocusLensPassThroughHandler {
public:
    virtual ~IFocusLensPassThroughHandler() = default;
    virtual void OnRuntimeBulletPass(FocusLensCollisionRelay& relay, BulletRuntime& bullet,
                                     Vector2 contactPoint) = 0;
};

class ISplitLensExtraRuntimeEffectProvider {
public:
    virtual ~ISplitLensExtraRuntimeEffectProvider() = default;
    virtual void AppendSplitRuntimeEffects(std::vector<BulletEffectPtr>& effects) = 0;
};

// The shots of towers and the princess pass through it and gain damage, once for each direction.
class FocusLensCollisionRelay final : public BulletMemoryRelay {
public:
    // Takes the place of the stored percent.
    using BonusProvider = std::function<float()>;

    // Also lets the colliders on its object meet bullets.
    void Initialize(float bonusPercent, BonusProvider provider = {});
    void Configure(float bonusPercent, BonusProvider provider = {});
    void SetSourceDamageBonus(std::int32_t sourceKey, float percent);
    void RemoveSourceDamageBonus(std::int32_t sourceKey) { SetSourceDamageBonus(sourceKey, 0); }
    void AddPassThroughHandler(IFocusLensPassThroughHandler* handler);
    void RemovePassThroughHandler(IFocusLensPassThroughHandler* handler) {
        std::erase(passThroughHandlers_, handler);
    }
    // How often the bonus is applied in one pass.
    void SetStackCount(std::int32_t count) { stackCount_ = std::max(1, count); }

    float ResolveDamageBonusPercent() const;
    bool HasAnyDamageBonus() const { return ResolveDamageBonusPercent() > 0; }
    bool TryHandleRuntimeBullet(BulletRuntime& bullet, Vector2 contactPoint);
    void ResetState() override { lastHandledDirectionByBullet_.clear(); }

private:
    // False for a pass in nearly the direction of the last.
    bool BeginHandle(std::int32_t bulletId, Vector2 direction);

    std::unordered_map<std::int32_t, Vector2> lastHandledDirectionByBullet_;
    std::vector<std::pair<std::int32_t, float>> damageBonusPercentBySource_;
    std::vector<IFocusLensPassThroughHandler*> passThroughHandlers_;
    BonusProvider damageBonusProvider_;
    float damageBonusPercent_ = 0;
    std::int32_t stackCount_ = 1;
};

// An absorbed bullet only loses this one contact, and flies on.
enum class ShadePlateResult : std::int32_t { NotHandled, Reflected, Absorbed };

// Reflects each bullet a number of times, and makes it stronger each time.
class ShadePlateCollisionRelay final : public BulletMemoryRelay {
public:
    // As a number of bounces.
    static constexpr std::int32_t kWithoutEnd = std::numeric_limits<std::int32_t>::max();

    // Also lets the composite collider on its object meet the layer "Bullet".
    void Initialize(float bonusPercent, std::int32_t maximumBounces, bool reflectPlayerProjectiles = true);
    void Configure(float bonusPercent, std::int32_t maximumBounces, bool reflectPlayerProjectiles = true);

    // The normal points from the bullet to the plate.
    ShadePlateResult TryHandleRuntimeBullet(BulletRuntime& bullet, Vector2 normal, Vector2 contactPoint);
    void ResetState() override;

private:
    struct Memory {
        std::int32_t bounceCount = 0;
        std::int32_t lastHandledFrame = -1;
    };

    std::unordered_map<std::int32_t, Memory> bullets_;
    float damageBonusPercent_ = 0;
    std::int32_t maxBounceCount_ = 0;
    bool reflectPlayerProjectiles_ = true;
};

enum class SplitLensResult : std::int32_t { NotHandled, Split, PassedAgain };

// Splits a shot of a tower or the princess into a fan; what was split once is not split again. It works
// while somebody retains it.
class SplitLensCollisionRelay final : public Component {
public:
    using SplitCallback = std::function<void()>;

    // The lens on the collider's object or above, while it works.
    static SplitLensCollisionRelay* ResolveForHit(const LightCollider2D* collider);

    // These two also let the colliders below meet bullets, until the last release.
    void Retain(float damageReductionPercent, std::int32_t splitCount, SplitCallback onSplit = {});
    void RetainWithDamageBonus(float bonusPercent, std::int32_t splitCount, SplitCallback onSplit = {},
                               bool damageOnRepeatedPass = false);
    // For an object whose colliders meet bullets already.
    void RetainFromTemplate(float damageReductionPercent, std::int32_t splitCount);
    void Release();

    void SetDamageBonusPercent(float percent) { damageMultiplier_ = std::max(0.0f, 1 + percent / 100); }
    void SetSplitCount(std::int32_t count) { splitCount_ = std::max(1, count); }
    void AddExtraRuntimeEffectProvider(ISplitLensExtraRuntimeEffectProvider* provider);
    void RemoveExtraRuntimeEffectProvider(ISplitLensExtraRuntimeEffectProvider* provider) {
        std::erase(extraRuntimeEffectProviders_, provider);
    }

    SplitLensResult TryHandleRuntimeBullet(BulletRuntime& bullet, Vector2 contactPoint, BulletWorld& world);

    // The rules of a split, also for lasers that are no bullets.
    std::int32_t GetEffectiveSplitCount() const;
    static Vector2 ComputeSplitDirection(Vector2 baseDirection, std::int32_t index, std::int32_t count);
    std::int32_t ComputeChildDamage(std::int32_t damage) const;
    void NotifySplitTriggered() const;
    static bool IsPlayerOwnedStandPoint(UnitStandPoint side) {
        return side == UnitStandPoint::Player || side == UnitStandPoint::Gun;
    }
    static bool HasSplitMarker(const BulletRuntime& bullet) {
        return bullet.HasFlag(BulletFlags::SplitLensDerived);
    }

    void OnCreate() override;

private:
    void RetainWithDamageMultiplier(float multiplier, std::int32_t splitCount, SplitCallback onSplit,
                                    bool damageOnRepeatedPass, bool areMasksSet);
    void WidenMasks();
    bool SpawnChildren(BulletRuntime& bullet, Vector2 contactPoint, BulletWorld& world);

    std::vector<std::pair<Ref<LightCompositeCollider2D>, LayerMask>> compositeOriginalMasks_;
    std::vector<std::pair<Ref<LightCollider2D>, LayerMask>> colliderOriginalMasks_;
    std::vector<ISplitLensExtraRuntimeEffectProvider*> extraRuntimeEffectProviders_;
    SplitCallback onSplitTriggered_;
    float damageMultiplier_ = 1;
    std::int32_t splitCount_ = 1, retainCount_ = 0;
    bool applyDamageOnRepeatedPass_ = false;
};

// A child of a grid unit with a trigger box over all its cells, so that bullets touch it. The relay that acts
// on them sits on the unit.
class BulletProxy : public Component {
public:
    static LayerMask GetBulletCollisionMask();
    // In the space of the unit's cells; nothing without cells.
    static std::optional<LightAABB> ResolveProxyBounds(const GridUnit* gridUnit);

protected:
    static SceneObject& FindOrMakeObject(SceneObject& owner, std::string_view name, int layer);
    void Configure(const GridUnit* gridUnit, Vector2 sizeWithoutCells);
    void Disable();

private:
    Ref<LightBoxCollider2D> proxyCollider_;
};

// It lies on the enemies' layer, which all friendly shots meet. It works while somebody retains it.
class FissionWallBulletProxy final : public BulletProxy {
public:
    // Retains it too. Null without an owner.
    static FissionWallBulletProxy* AttachTo(SceneObject* owner);
    void Retain(const GridUnit* gridUnit);
    void Release();

    void OnCreate() override { SetEnabled(retainCount_ > 0); }

private:
    std::int32_t retainCount_ = 0;
};

class MirrorCrystalBulletProxy final : public BulletProxy {
public:
    // Null without an owner.
    static MirrorCrystalBulletProxy* AttachTo(SceneObject* owner);
    void Release() { Disable(); }
};

}  // namespace game
