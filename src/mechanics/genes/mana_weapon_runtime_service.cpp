/*
 * Turns the mana of sheep-making towers into firepower. The service keeps one configuration for
 * each entity and, on activation, installs a binding that holds its own copy and hears of every
 * change of mana. Depending on the kind, the binding either saves up gains until it arms one
 * doubled volley, or derives a capped bonus from the mana held. Both ways write to the same
 * attribute source. The configuration has to be set before activation, and the hit rules for
 * projectiles are read from the live binding.
 */
#include "mechanics/genes/mana_weapon_runtime_service.h"

#include "combat/content/rules/sheep_projectile_rules.h"
#include "combat/session/gameplay_entity_map.h"
#include "combat/statuses/status_session.h"
#include "combat/unit_state/persistence/progress_arithmetic.h"
#include "field/bullets/projectile_hit_rule.h"
#include "field/entities/tower_base.h"
#include "mechanics/towers/bullet_count_multiplier_service.h"
#include "mechanics/towers/sheep_runtime_service.h"
#include "mechanics/towers/tower_mechanic_math.h"

namespace game {
namespace {

using Kind = ManaWeaponKind;

// In the order of ManaWeaponKind.
constexpr std::string_view kRuleIds[] = {
    "Tower.ManaWeapon.RamsHornMagicGun", "Tower.ManaWeapon.ShepherdsWhisper",
    "Tower.ManaWeapon.MutationBlaster", "Tower.ManaWeapon.ArcaneFissionBlaster"};
// Chances are in percent, so this one can't fail.
constexpr float kCertain = 100;

}  // namespace

// The progress and the armed flag matter only to the kinds that double volleys; the others work
// from the total mana and the maximum. Since both use one attribute source, each path has to keep
// its hands off the other's, which is why the methods below test the kind or the flag first.
class ManaWeaponRuntimeService::ManaWeaponRuntimeBinding final : public ManaTowerBinding {
public:
    ManaWeaponRuntimeBinding(const StatusSession& session, TowerBase& tower, EntityHandle entity,
                             const ManaWeaponConfiguration& configuration)
        : ManaTowerBinding(session, tower, entity), Config(configuration) {}

    bool DoublesVolleys() const {
        return Config.kind == Kind::RamsHornMagicGun || Config.kind == Kind::ShepherdsWhisper;
    }
    EUnitProperty Property() const {
        return Config.kind == Kind::MutationBlaster ? EUnitProperty::Atk : EUnitProperty::BulletNum;
    }

    // Mana that comes while a volley is waiting is lost for the next one.
    void OnManaChanged(std::int32_t delta, std::int32_t total) override {
        // Only gains count, so spending mana takes no progress away. With a threshold of 30, gains
        // of 10, 10 and 15 arm the volley at the third, and the 5 left over are dropped.
        if (delta > 0 && DoublesVolleys() && !doubleBulletArmed_) {
            accumulatedMana_ =
                ManaArithmetic::AccumulateToThreshold(accumulatedMana_, delta, Config.manaThreshold);
            if (accumulatedMana_ >= Config.manaThreshold) ArmVolley();
        }
        RecalculateThresholdBonus(total);
    }

    // Restored mana sets the steady bonus but isn't a gain, so it brings no volley closer.
    void OnManaRestored(std::int32_t total) override { RecalculateThresholdBonus(total); }

    // Serves both sorts of weapon: the disarming finds nothing armed on a bonus weapon, and the
    // recalculation returns at once on a volley weapon.
    void StartOver() {
        DisarmVolley();
        RecalculateThresholdBonus(Mana());
    }

    void SetLinkedMaximumBonus(float bonus) {
        linkedMaximumBonus_ = std::max(0.f, bonus);
        // The mana itself hasn't changed, so no other event would bring the new maximum into the
        // stat.
        RecalculateThresholdBonus(Mana());
    }

    ManaWeaponConfiguration Config;

private:
    void OnActivate() override {
        if (DoublesVolleys())
            Listen(Tower->OnTowerAttack, [this] {
                // The first attack after arming uses the doubled count up; without this the bonus
                // would stay for later volleys.
                if (doubleBulletArmed_) DisarmVolley();
            });
        if (Config.kind == Kind::ShepherdsWhisper)
            Services().SheepRuntime()->SheepKillGrowth()->Set(Tower.Get(), Config.sheepAttackPerKill, false);
        // Mana that the tower already holds counts from the start, not only from its next change.
        RecalculateThresholdBonus(Mana());
    }

    void OnDeactivate() override {
        // A new activation starts without the share of the links, also when
        // SetManaWeaponPassiveConfig restarts the same binding; it has to be set again.
        linkedMaximumBonus_ = 0;
        if (Config.kind == Kind::ShepherdsWhisper)
            Services().SheepRuntime()->SheepKillGrowth()->Remove(OwnerId);
        DisarmVolley();
    }

    // A maximum of 2 with 1.5 from the links gives 3.5.
    float MaximumBonus() const { return mechanic_math::CappedSum(Config.maximumBonus, linkedMaximumBonus_); }

    void SetBonus(float value, const AttributeDependencyInput& cause) {
        const AttributeDependencyInput inputs[] = {
            cause, Input(nullptr, "Mana.Threshold", Config.manaThreshold),
            Input(nullptr, "Mana.BonusPerThreshold", Config.bonusPerThreshold),
            Input(Tower.Get(), "Mana.MaximumWithLinks", MaximumBonus())};
        // The kind is the index into the table, so a new kind needs its own entry at the same
        // place, or this reads past the end.
        SetAttributeSource(kRuleIds[static_cast<std::size_t>(Config.kind)], Property(),
                           EPropertyBonusType::AddValue, value, inputs);
    }

    void RecalculateThresholdBonus(std::int32_t mana) {
        if (DoublesVolleys()) return;
        // For example, 65 mana with a threshold of 20 and 3 for each step gives three steps and a
        // bonus of 9, as long as the maximum allows it.
        SetBonus(ManaArithmetic::CalculateThresholdBonus(mana, Config.manaThreshold, Config.bonusPerThreshold,
                                                         MaximumBonus()),
                 Input(Tower.Get(), "Mana.Current", mana));
    }

    void ArmVolley() {
        accumulatedMana_ = 0;
        doubleBulletArmed_ = true;
        // The base count is added to itself, so 1 bullet becomes 2. It is read once, at arming; a
        // later change of the base doesn't alter the waiting volley.
        const float bullets = Services().BulletCountMultipliers()->GetBaseBulletCount(Tower.Get());
        SetBonus(bullets, Input(Tower.Get(), "Mana.ArmedBaseBulletCount", bullets));
        Services().BulletCountMultipliers()->Refresh();
    }

    void DisarmVolley() {
        accumulatedMana_ = 0;
        // Stops here for a weapon that isn't armed. Going on would strip a bonus weapon of the
        // source that its mana has earned.
        if (!std::exchange(doubleBulletArmed_, false)) return;
        RemoveAttributeSource();
        Services().BulletCountMultipliers()->Refresh();
    }

    std::int32_t accumulatedMana_ = 0;
    float linkedMaximumBonus_ = 0;
    bool doubleBulletArmed_ = false;
};

template <class Key>
std::shared_ptr<ManaWeaponRuntimeService::ManaWeaponRuntimeBinding> ManaWeaponRuntimeService::Find(
    Key key) const {
    // The cast isn't checked. It holds because ActivateManaWeapon installs no other type of
    // binding in this service; an empty result stays empty.
    return std::static_pointer_cast<ManaWeaponRuntimeBinding>(FindBinding(key));
}

void ManaWeaponRuntimeService::SetManaWeaponPassiveConfig(EntityHandle entity,
                                                          const ManaWeaponConfiguration& configuration) {
    configurations_.insert_or_assign(entity, configuration);
    if (const auto binding = Find(entity)) {
        // The old configuration has to be in place while the binding shuts down, because its kind
        // decides what is undone. Only then may the new one come in and start its own listeners.
        binding->Deactivate();
        binding->Config = configuration;
        binding->Activate();
    }
}

ManaTowerService::ReleaseAction ManaWeaponRuntimeService::ActivateManaWeapon(EntityHandle entity) {
    // Without a configuration nothing is installed and the returned action is empty. Removing a
    // configuration later stops new activations but not a live binding, which has its own copy.
    if (!configurations_.contains(entity)) return {};
    return Install(entity, [&, configuration = configurations_.at(entity)](TowerBase& tower) -> BindingPtr {
        return std::make_shared<ManaWeaponRuntimeBinding>(session_, tower, entity, configuration);
    });
}

void ManaWeaponRuntimeService::NotifyManaTowerRestored(const TowerBase* tower) {
    if (const auto binding = Find(tower)) binding->StartOver();
}

void ManaWeaponRuntimeService::SetManaThresholdMaximumBonus(const TowerBase* tower,
                                                            float linkedMaximumBonus) {
    if (const auto binding = Find(tower)) binding->SetLinkedMaximumBonus(linkedMaximumBonus);
}

void ManaWeaponRuntimeService::AppendManaWeaponRules(ProjectileHitRuleWriter& rules,
                                                     EntityHandle entity) const {
    const auto binding = Find(entity);
    if (!binding) return;
    using Type = ProjectileHitRuleType;
    const ManaWeaponConfiguration& weapon = binding->Config;
    const Ref<TowerBase>& tower = binding->Tower;
    const auto merge = [&](const ProjectileHitRuleSpec& rule) {
        SheepProjectileRules::AppendOrMergeInto(rules, rule);
    };
    if (binding->DoublesVolleys()) {
        merge({.Type = Type::SheepTransform, .Chance = kCertain, .SourceTower = tower});
        // A multiplier of 1 or less would add nothing to the damage, so no rule is written for it.
        if (weapon.sheepDamageMultiplier > 1)
            merge(
                {.Type = Type::DamageOnSheep, .Factor = weapon.sheepDamageMultiplier, .SourceTower = tower});
    } else if (weapon.kind == Kind::MutationBlaster) {
        // The chance to infect is looked up while the rules are written, so they carry its value
        // of that moment.
        merge(
            {.Type = Type::BombSheepTransform,
             .Radius = weapon.bombSheepExplosionRadius,
             .Chance = kCertain,
             .Percent = weapon.bombSheepDamagePercent,
             .SourceTower = tower,
             .InfectChance = session_.services.SheepRuntime()->BombSheepInfection()->Resolve(tower.Get(), 0),
             .DamageType = DamageType::Mana});
    } else {
        rules.Add({.Type = Type::GainManaOnSheepHit, .Amount = weapon.manaOnSheepHit, .SourceTower = tower});
    }
}

void ManaWeaponRuntimeService::ApplyManaOnSheepHit(const EnemyBase* enemy, const TowerBase* tower,
                                                   std::int32_t amount) {
    const auto binding = Find(tower);
    // The binding is looked up at the time of the hit, so a tower whose weapon is gone by then
    // earns nothing, nor does a hit on an enemy that isn't a sheep.
    if (binding && enemy && session_.services.SheepRuntime()->IsSheep(enemy))
        binding->GrantManaToSelfAndAdjacent(amount);
}

std::optional<float> ManaWeaponRuntimeService::TryGetManaThresholdBonus(const TowerBase* tower,
                                                                        EUnitProperty property) const {
    const auto binding = Find(tower);
    // Empty means that mana doesn't raise this property at all; a zero means that it does, but no
    // threshold has been reached yet.
    if (!binding || binding->DoublesVolleys() || binding->Property() != property) return std::nullopt;
    return std::max(0.f, binding->CurrentAttributeInput());
}

}  // namespace game
