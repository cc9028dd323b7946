#pragma once

#include <optional>
#include <unordered_map>

#include "combat/content/towers/mana_configuration.h"
#include "mechanics/genes/mana_tower_service.h"

namespace game {

class EnemyBase;
class ProjectileHitRuleWriter;

// The weapons that make sheep. For each threshold of mana, two of them double their next volley, and the
// other two gain attack or bullets.
class ManaWeaponRuntimeService final : public ManaTowerService {
public:
    static AbilityRuntimeId RegisterPassiveAbility(GameplayCatalogSet& catalogs) {
        return RegisterAbility(catalogs, "GameplayAbility.Passive.ManaWeapon", true);
    }

    explicit ManaWeaponRuntimeService(const StatusSession& session) : ManaTowerService(session) {}

    void SetManaWeaponPassiveConfig(EntityHandle entity, const ManaWeaponConfiguration& configuration);
    void RemoveManaWeaponPassiveConfig(EntityHandle entity) { configurations_.erase(entity); }
    ReleaseAction ActivateManaWeapon(EntityHandle entity);
    void NotifyManaTowerRestored(const TowerBase* tower);
    // From the tags of its neighbours.
    void SetManaThresholdMaximumBonus(const TowerBase* tower, float linkedMaximumBonus);

    void AppendManaWeaponRules(ProjectileHitRuleWriter& rules, EntityHandle entity) const;
    void ApplyManaOnSheepHit(const EnemyBase* enemy, const TowerBase* tower, std::int32_t amount);
    // Empty unless mana raises that property.
    std::optional<float> TryGetManaThresholdBonus(const TowerBase* tower, EUnitProperty property) const;

private:
    class ManaWeaponRuntimeBinding;

    template <class Key>
    std::shared_ptr<ManaWeaponRuntimeBinding> Find(Key key) const;

    std::unordered_map<EntityHandle, ManaWeaponConfiguration> configurations_;
};

}  // namespace game
