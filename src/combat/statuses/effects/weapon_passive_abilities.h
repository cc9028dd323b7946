/*
 * Lets tower weapons add a status or an area to a projectile while it is being built.
 * WeaponPassiveAbility listens for the building event and hands it to a private hook that the four
 * final classes fill in. Each of those holds just a reference to a runtime interface, looks up the
 * config by tower there and passes it back to be appended, so the abilities carry no state per
 * tower.
 */
#pragma once

#include <optional>

#include "combat/ability_system/definitions/ability.h"
#include "combat/content/towers/weapon_passives.h"

// The weapons of towers that put statuses and areas on their shots. One object serves every tower that has
// the weapon: the numbers stay with the runtime, under the tower's entity.
namespace game {

// Three weapons share this interface, each through its own pair: the lookup returns a config by
// value or nothing, and the append takes that config together with the event it may change.
class IProjectileAreaPassiveRuntime {
public:
    virtual ~IProjectileAreaPassiveRuntime() = default;
    virtual std::optional<PlagueGunPassiveConfig> TryGetPlagueGunConfig(EntityHandle tower) const = 0;
    virtual void AppendPlagueGunConfiguration(GameplayEvent& event, EntityHandle tower,
                                              const PlagueGunPassiveConfig& config) = 0;
    virtual std::optional<AcidPoolWeaponPassiveConfig> TryGetAcidPoolConfig(EntityHandle tower) const = 0;
    virtual void AppendAcidPoolConfiguration(GameplayEvent& event, EntityHandle tower,
                                             const AcidPoolWeaponPassiveConfig& config) = 0;
    virtual std::optional<LavaPoolWeaponPassiveConfig> TryGetLavaPoolConfig(EntityHandle tower) const = 0;
    virtual void AppendLavaPoolConfiguration(GameplayEvent& event, EntityHandle tower,
                                             const LavaPoolWeaponPassiveConfig& config) = 0;
};

class IProjectileStatusPassiveRuntime {
public:
    virtual ~IProjectileStatusPassiveRuntime() = default;
    virtual std::optional<ProjectileStatusPassiveConfig> TryGetConfig(EntityHandle tower) const = 0;
    virtual void AppendConfiguration(GameplayEvent& event, EntityHandle tower,
                                     const ProjectileStatusPassiveConfig& config) = 0;
};

// Adds something to each shot that its tower builds.
class WeaponPassiveAbility : public GameplayEventAbility {
public:
    // The type given here and the check in ReceiveGameplayEvent must stay the same, or the hook is
    // never reached.
    WeaponPassiveAbility() : GameplayEventAbility(GameplayEventType::ProjectileBuilding) {}

    // Final, so that a subclass can change what is appended but not when.
    void ReceiveGameplayEvent(AbilitySystemComponent& owner, GameplayEvent& event) final;

private:
    virtual void AppendToShot(GameplayEvent& shot, EntityHandle tower) = 0;
};

class PlagueGunPassiveAbility final : public WeaponPassiveAbility {
public:
    explicit PlagueGunPassiveAbility(IProjectileAreaPassiveRuntime& runtime) : runtime_(runtime) {}

private:
    void AppendToShot(GameplayEvent& shot, EntityHandle tower) override;

    // Not owned: the runtime must outlive the ability.
    IProjectileAreaPassiveRuntime& runtime_;
};

class AcidPoolWeaponPassiveAbility final : public WeaponPassiveAbility {
public:
    explicit AcidPoolWeaponPassiveAbility(IProjectileAreaPassiveRuntime& runtime) : runtime_(runtime) {}

private:
    void AppendToShot(GameplayEvent& shot, EntityHandle tower) override;

    IProjectileAreaPassiveRuntime& runtime_;
};

class LavaPoolWeaponPassiveAbility final : public WeaponPassiveAbility {
public:
    explicit LavaPoolWeaponPassiveAbility(IProjectileAreaPassiveRuntime& runtime) : runtime_(runtime) {}

private:
    void AppendToShot(GameplayEvent& shot, EntityHandle tower) override;

    IProjectileAreaPassiveRuntime& runtime_;
};

class ProjectileStatusPassiveAbility final : public WeaponPassiveAbility {
public:
    explicit ProjectileStatusPassiveAbility(IProjectileStatusPassiveRuntime& runtime) : runtime_(runtime) {}

private:
    void AppendToShot(GameplayEvent& shot, EntityHandle tower) override;

    // Borrowed like the area runtimes, so this one too has to outlive the object.
    IProjectileStatusPassiveRuntime& runtime_;
};

}  // namespace game
