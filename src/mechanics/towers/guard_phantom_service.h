#pragma once

#include "field/bullets/bullet_info.h"
#include "mechanics/towers/guard_phantom_registry.h"

#include <map>

namespace game {

// Adds phantoms to those that a spawner makes.
class IGuardPhantomSpawnModifier {
public:
    virtual std::int32_t GetExtraPhantomCount(GuardPhantomService& spawner, TowerBase& tower) = 0;

protected:
    ~IGuardPhantomSpawnModifier() = default;
};

// Follows the phantoms of one spawner. Ticks and expiries are told only in combat.
class IGuardPhantomLifecycleListener {
public:
    virtual void OnGuardShadowPhantomCreated(GuardPhantomService&, TowerBase&, std::int32_t /*phantomId*/,
                                             SceneObject& /*visual*/) {}
    virtual void OnGuardShadowPhantomTick(GuardPhantomService&, TowerBase&, std::int32_t /*phantomId*/,
                                          float /*age*/) {}
    virtual void OnGuardShadowPhantomExpired(GuardPhantomService&, TowerBase&, std::int32_t /*phantomId*/,
                                             float /*age*/) {}

protected:
    ~IGuardPhantomLifecycleListener() = default;
};

// Makes the phantoms of one tower: short-lived copies that hover where they were made and fire its attack. It
// lives in a shared_ptr; its owner starts it, ticks it in every frame and disposes it.
class GuardPhantomService : public std::enable_shared_from_this<GuardPhantomService> {
public:
    static constexpr float DefaultSideOffset = 0.85f;

    struct Settings {
        // Seconds.
        float spawnInterval = 1, phantomDuration = 0;
        float sideOffset = DefaultSideOffset;
        // A phantom's shots gain so many percent for each step between it and its tower.
        float distanceStep = 0, damageBonusPercentPerStep = 0;
        // It has no timer, and spawns only when it is told to.
        bool manualOnly = false;
    };

    // Each listener adds its further bullets to the count.
    Event<TowerBase&, std::int32_t&> ProjectileCountModifier;
    Event<BulletInfo&> BulletInfoModifier;

    GuardPhantomService(GuardPhantomRegistry& registry, const Settings& settings);
    ~GuardPhantomService();

    void Start(TowerBase* tower);
    void Tick();
    void Dispose();

    // A lifetime of 0 means the spawner's own.
    void SpawnPhantom(float lifetime, bool includeGlobalDurationBonus, std::int32_t guaranteedExtraCount,
                      bool allowDoubleYolkExtra);
    void SpawnManualPhantom(float lifetime, bool includeGlobalDurationBonus) {
        SpawnPhantom(lifetime, includeGlobalDurationBonus, 0, true);
    }
    void SpawnShadowPetPhantoms(float lifetime, std::int32_t guaranteedExtraCount) {
        SpawnPhantom(lifetime, true, guaranteedExtraCount, guaranteedExtraCount < 1);
    }

    // Living phantoms follow each change. Of the unique bonuses only the largest counts.
    void AddBonusDuration(float delta);
    void SetUniqueDurationBonus(std::int32_t sourceId, float bonus);
    void RemoveUniqueDurationBonus(std::int32_t sourceId) { SetUniqueDurationBonus(sourceId, 0); }
    float CurrentPhantomDuration() const { return settings_.phantomDuration + bonusDuration_; }
    // Of several paces the quickest counts, and without any the spawner's own. 0 takes one back.
    void SetPace(const IGuardPhantomSpawnModifier* source, float spawnInterval);
    float SpawnInterval() const;

    // Each leaves before it is destroyed.
    void AddSpawnModifier(IGuardPhantomSpawnModifier* modifier);
    void RemoveSpawnModifier(const IGuardPhantomSpawnModifier* modifier) {
        std::erase(spawnModifiers_, modifier);
    }
    void AddLifecycleListener(IGuardPhantomLifecycleListener* listener, bool replayAlivePhantoms);
    void RemoveLifecycleListener(const IGuardPhantomLifecycleListener* listener) {
        std::erase(lifecycleListeners_, listener);
    }

    TowerBase* OwnerTower() const { return tower_.Get(); }
    bool IsActive() const;
    std::int32_t CountActivePhantoms() const;
    void AppendActivePhantoms(std::vector<GuardShadowPhantomSnapshot>& results) const;

private:
    struct ShadowPhantomInstance;

    void HandleCombatStart();
    void HandleCombatEnd();
    void DestroyPhantoms();
    void AddPhantom(Vector2 position, float lifetime);
    void TickPhantoms(float seconds);
    void TickPhantomAttack(ShadowPhantomInstance& phantom, float seconds);
    std::int32_t ClipCapacity() const;
    std::optional<BulletInfo> BuildBulletInfo(Vector2 origin) const;
    template <class Tell>
    void TellListeners(Tell tell);

    GuardPhantomRegistry& registry_;
    Settings settings_;
    Ref<TowerBase> tower_;
    // Shared, because a phantom's shot may end the spawner.
    std::vector<std::shared_ptr<ShadowPhantomInstance>> phantoms_;
    std::vector<IGuardPhantomSpawnModifier*> spawnModifiers_;
    std::vector<IGuardPhantomLifecycleListener*> lifecycleListeners_;
    std::map<std::int32_t, float> uniqueDurationBonuses_;
    std::map<const IGuardPhantomSpawnModifier*, float> paces_;
    SubscriptionBag subscriptions_;
    float spawnTimer_ = 0, bonusDuration_ = 0, appliedUniqueDurationBonus_ = 0;
    std::int64_t lastShadowPurgeFixedTick_ = -1;
    bool isCombatActive_ = false;
    bool disposed_ = false;
};

}  // namespace game
