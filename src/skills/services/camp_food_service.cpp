/*
 * Books one food per tower and turns it into attribute bonuses at once and into hit rules, poison
 * or bounces when a shot is built. Set makes a booking, Release and Dispose undo it, and readers
 * go through TryGet, which answers only for the tower and entity that were booked. Changing a
 * tower's values can call back into the service, so Set checks its state again after such steps.
 * The freeze chance stands apart from the bookings and is one effect object shared by shots and
 * direct hits.
 */
#include "skills/services/camp_food_service.h"

#include "combat/content/rules/link_effect_targets.h"
#include "combat/statuses/projectile_status_service.h"
#include "combat/statuses/status_session.h"
#include "combat/unit_state/contributions/attribute_contribution_binding.h"
#include "engine/base/cleanup_batch.h"
#include "engine/base/random.h"
#include "engine/registry/register.h"
#include "field/bullets/bullet_runtime.h"
#include "field/bullets/bullet_runtime_spawn_capture.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/tower_base.h"
#include "skills/new_meta_skill_helpers.h"
#include "skills/services/life_steal_rule.h"

#include <list>

namespace game {

namespace {

// One row is one attribute bonus. A food may have several rows, as HeartySkewer does with 30
// percent more range and 15 percent less attack speed, or none when it works through shots alone.
struct FoodBonus {
    CampFoodType food;
    EUnitProperty property;
    float percent;
    // Set then skips the row for towers of Rank3 and above.
    bool isForCommonTowersOnly = false;
};
constexpr FoodBonus kFoodBonuses[] = {
    {.food = CampFoodType::HeartySkewer, .property = EUnitProperty::AttackRange, .percent = 30},
    {.food = CampFoodType::HeartySkewer, .property = EUnitProperty::AttackSpeed, .percent = -15},
    {.food = CampFoodType::Sashimi,
     .property = EUnitProperty::Atk,
     .percent = 20,
     .isForCommonTowersOnly = true},
};

constexpr float kCrayfishRadius = 1.5f, kCrayfishDamagePercent = 25;
constexpr float kFreezeChancePercent = 50, kFreezeSeconds = 2, kFreezeMassFactor = 2;

}  // namespace

// The booking of one tower's food. It is shared so that Set can go on using it after a listener
// has dropped it from the map.
struct CampFoodService::Registration {
    void Remove() {
        // Marked before the bonuses are cleared, so that a Set still adding bonuses to this
        // booking sees that it has ended. That Set then calls Remove a second time to clear the
        // bonus it had just added.
        Removed = true;
        CombatCleanupBatch batch;
        for (AttributeContributionBinding& bonus : Contributions) batch.Run([&] { bonus.Clear(); });
        batch.ThrowIfFailed();
    }

    Ref<TowerBase> Tower;
    EntityHandle Entity;
    CampFoodType Food = CampFoodType::None;
    bool Removed = false;
    // A list, because its elements keep their address while further bonuses are added.
    std::list<AttributeContributionBinding> Contributions;
};

// Shots that carry it may outlive the service.
class CampFoodService::CampFoodFreezeRuntimeEffect final : public IBulletRuntimeEffect {
public:
    // Dispose turns this off, which also silences the shots already in flight, since they share
    // the object.
    bool isActive = true;

    void OnHit(BulletRuntime& bullet, const BulletHitContext& hit, BulletWorld&) override {
        if (hit.TargetObject)
            Roll(hit.TargetObject->TryGetAbove<EnemyBase>(), bullet.Refs.SourceObject.Get());
    }

    // The chance is rolled last, so a missing or dead enemy uses up no random number.
    void Roll(EnemyBase* enemy, SceneObject* source) const {
        if (isActive && enemy && !enemy->IsDead() && Random::Shared().Chance(kFreezeChancePercent))
            NewMetaSkillHelpers::Freeze(*enemy, source, kFreezeSeconds, kFreezeMassFactor);
    }
};

CampFoodService::CampFoodService(const StatusSession& session, Hooks hooks)
    : session_(session),
      hooks_(std::move(hooks)),
      freezeEffect(std::make_shared<CampFoodFreezeRuntimeEffect>()) {}

CampFoodService::~CampFoodService() = default;

// Both flags change before the first booking is undone, and the map is emptied before the loop
// runs. A listener that calls Set or TryGet meanwhile therefore finds a service that has ended and
// holds no food.
void CampFoodService::Dispose() {
    disposed = true;
    freezeEffect->isActive = false;
    CombatCleanupBatch batch;
    for (const auto& entry : std::exchange(providers, {})) batch.Run([&] { entry.second->Remove(); });
    batch.ThrowIfFailed();
}

// Replaces a tower's food by releasing the old booking and building a new one, even when the food
// is the same. A refused call, with an invalid entity for a real food, returns before the release
// and so leaves the earlier food in place.
void CampFoodService::Set(TowerBase* tower, CampFoodType food) {
    if (disposed || !tower) return;
    // Held as a Ref because the release below runs listeners, after which the tower is tested
    // again.
    const Ref<TowerBase> fed = tower;
    const std::int32_t id = tower->Object().InstanceId();
    // Taking food away needs no entity, so None doesn't ask the session for one.
    const EntityHandle entity =
        food == CampFoodType::None ? EntityHandle() : session_.EnsureEntity(&tower->Object());
    if (food != CampFoodType::None && !entity.IsValid()) return;
    Release(&tower->Object());
    // Listeners of the tower's values may have ended the service or fed the tower themselves.
    if (disposed || !fed || providers.Contains(id)) return;
    if (food == CampFoodType::None) return tower->RefreshAttackSolverRuntimeState();

    const auto booking =
        std::make_shared<Registration>(Registration{.Tower = tower, .Entity = entity, .Food = food});
    // Booked before the first bonus is set, so that a listener's Release or Dispose can find and
    // end it.
    providers.TryAdd(id, booking);
    for (const FoodBonus& bonus : kFoodBonuses) {
        if (bonus.food != food || (bonus.isForCommonTowersOnly && tower->Rarity() >= EItemRarity::Rank3))
            continue;
        // The property is part of the rule's name, so two bonuses of one food don't share a name.
        const std::string rule = Format("CampFood.{0}.{1}", EnumName(food), EnumName(bonus.property));
        booking->Contributions.emplace_back(rule, bonus.property, EPropertyBonusType::Percent, "Primary")
            .Set(tower, bonus.percent);
        // Setting the bonus may have led to this booking's end. The bonus was perhaps applied
        // after that clearing, so everything is cleared once more and the refresh is left to
        // whoever ended it.
        if (booking->Removed) return booking->Remove();
    }
    tower->RefreshAttackSolverRuntimeState();
}

void CampFoodService::Release(const SceneObject* owner) {
    const auto* found = owner ? providers.Find(owner->InstanceId()) : nullptr;
    if (!found) return;
    // A copy, since removing the map entry would otherwise destroy the booking before its Remove
    // runs.
    const std::shared_ptr<Registration> booking = *found;
    // Out of the map first, so that listeners find the tower unfed and a new booking of theirs
    // isn't removed here.
    providers.Remove(owner->InstanceId());
    booking->Remove();
}

// The instance id alone doesn't count as a match: the tower must be the booked one and its entity
// still current. Otherwise food becomes None.
bool CampFoodService::TryGet(const TowerBase* tower, CampFoodType& food) const {
    const auto* found = tower && !providers.empty() ? providers.Find(tower->Object().InstanceId()) : nullptr;
    const bool isCurrent =
        found && (*found)->Tower == tower && session_.IsCurrent(&tower->Object(), (*found)->Entity);
    food = isCurrent ? (*found)->Food : CampFoodType::None;
    return isCurrent;
}

CampFoodProjectileBonuses CampFoodService::GetProjectileBonuses(const TowerBase* tower) const {
    // The result can be ignored, because a failed TryGet leaves None, which gives three zeros.
    CampFoodType food{};
    TryGet(tower, food);
    return {.Poison = food == CampFoodType::Salad ? SaladPoisonStacks : 0,
            .Lifesteal = food == CampFoodType::SlowCookedSoup ? SlowCookedSoupLifestealStacks : 0,
            .Bounce = food == CampFoodType::PopRocks ? PopRocksBounceCount : 0};
}

// Adds what the tower's food does to a shot that is being built. Foods that only change attributes
// fall through without adding anything.
void CampFoodService::Append(TowerBase* tower, ProjectileHitRuleWriter& writer,
                             BulletRuntimeSpawnCapture& capture) const {
    CampFoodType food{};
    if (!TryGet(tower, food)) return;
    // The explosion's damage is worked out from the shot's own, so nothing is added without the
    // capture's Info.
    if (food == CampFoodType::SpicyCrayfish && hooks_.appendExplosion && capture.Info)
        hooks_.appendExplosion(writer, tower, capture.Info->damage, kCrayfishRadius, kCrayfishDamagePercent);
    if (food == CampFoodType::Salad)
        tower->ProjectileStatuses()->TryAppendProjectilePoison(capture, tower, &tower->Object(),
                                                               SaladPoisonStacks);
    if (food == CampFoodType::SlowCookedSoup)
        writer.Add(MakeSkillLifeStealRule(tower, SlowCookedSoupLifestealStacks));
    if (food != CampFoodType::PopRocks || !hooks_.rentBoundaryBounce) return;
    // These towers and those that send waves get no bounce effect on the shot. GetBounceCount
    // still reports the bounce for them.
    const bool countsItsOwnBounces =
        (hooks_.isLaser && hooks_.isLaser(tower)) || tower->specifiedID == "T_BloodLaserRifle";
    if (!countsItsOwnBounces && !LinkEffectTargetRules::SendsWaves(tower->ContentId()))
        capture.RuntimeEffects.push_back(hooks_.rentBoundaryBounce(0, PopRocksBounceCount));
}

// Null after Dispose, so new shots don't pick up an effect that has been turned off.
std::shared_ptr<IBulletRuntimeEffect> CampFoodService::FreezeProjectileEffect() const {
    return disposed ? nullptr : freezeEffect;
}

// Needs no check of its own after Dispose, since Roll does nothing once the effect is inactive.
void CampFoodService::TryApplyFreezeToDirectWeaponHit(EnemyBase* enemy, SceneObject* source) const {
    freezeEffect->Roll(enemy, source);
}

}  // namespace game
