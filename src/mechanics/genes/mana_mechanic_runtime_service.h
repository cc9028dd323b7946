#pragma once

#include <optional>
#include <unordered_map>

#include "combat/content/towers/mana_configuration.h"
#include "mechanics/genes/mana_tower_service.h"

namespace game {

class ManaMechanicRuntimeBinding;
class ManaOrbitRuntimeEffect;
struct GameplayEvent;
template <class>
class BulletEffectPool;

// Towers that earn mana by kills, freezes or overheal, and turn it into orbits, attack, speed or weight.
class ManaMechanicRuntimeService final : public ManaTowerService {
public:
    static AbilityRuntimeId RegisterPassiveAbility(GameplayCatalogSet& catalogs) {
        return RegisterAbility(catalogs, "GameplayAbility.Passive.ManaMechanic", false);
    }

    explicit ManaMechanicRuntimeService(const StatusSession& session);
    ~ManaMechanicRuntimeService();

    void SetManaMechanicPassiveConfig(EntityHandle entity, const ManaMechanicConfiguration& configuration);
    void RemoveManaMechanicPassiveConfig(EntityHandle entity) { configurations_.erase(entity); }
    ReleaseAction ActivateManaMechanic(EntityHandle entity);
    void RefreshLinkedObjects(const TowerBase* tower);
    // What depends on weight is computed here, once a frame.
    void FlushWeightConsumers();
    void AppendManaMechanicProjectileRules(EntityHandle entity, GameplayEvent& event);

    // By its kind the tower gains so many tracks, life steal, or mana for a kill or a freeze.
    void SetManaMechanicTagIntegerBonus(const TowerBase* tower, std::int32_t bonus);
    void SetHeavyManaTagDamageFactor(const TowerBase* tower, float bonus);
    void SetGlobalManaOrbitTrackBonus(std::int32_t bonus) { globalManaOrbitTrackBonus_ = std::max(0, bonus); }
    std::int32_t GlobalManaOrbitTrackBonus() const { return globalManaOrbitTrackBonus_; }

    // ---- each is empty or 0 for a tower that has no such value
    std::int32_t GetCurrentLifestealStack(const TowerBase* tower) const;
    std::int32_t GetOrbitTrackCount(const TowerBase* tower) const;
    std::optional<float> TryGetManaThresholdBonus(const TowerBase* tower, EUnitProperty property) const;
    std::optional<float> TryGetManaTemporaryWeight(const TowerBase* tower) const;
    // All tracks follow from mana, armor, tags and skills, so a save holds none.
    std::optional<std::int32_t> TryGetManaOrbitExtraTrackBonus(const TowerBase* tower) const {
        return GetOrbitTrackCount(tower) > 0 ? std::optional(0) : std::nullopt;
    }
    bool TryRestoreManaOrbitExtraTrackBonus(const TowerBase* tower, std::int32_t) const {
        return GetOrbitTrackCount(tower) > 0;
    }

private:
    friend class ManaMechanicRuntimeBinding;

    template <class Key>
    std::shared_ptr<ManaMechanicRuntimeBinding> Find(Key key) const;

    std::unordered_map<EntityHandle, ManaMechanicConfiguration> configurations_;
    std::unique_ptr<BulletEffectPool<ManaOrbitRuntimeEffect>> orbitEffectPool_;
    std::int32_t globalManaOrbitTrackBonus_ = 0;
};

}  // namespace game
