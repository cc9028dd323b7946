#include <algorithm>
#include <cmath>
#include <numbers>

#include "combat/statuses/combat_runtime_utility.h"
#include "combat/statuses/wound_runtime_service.h"
#include "engine/base/exact_math.h"
#include "engine/base/random.h"
#include "engine/time/frame_clock.h"
#include "field/entities/gene_base.h"
#include "mechanics/links/grid_adjacency_rules.h"
#include "mechanics/towers/tower_mechanic_runtime_binding.h"
#include "mechanics/weight/weight_manager.h"
#include "player/weapon_skill_artificial_heart.h"

namespace game {
namespace {

using namespace mechanic_math;
using Binding = TowerMechanicRuntimeBinding;

constexpr double kGoldConeRecountSeconds = 1;
constexpr std::int32_t kMostSingleRolls = 1024;

}  // namespace

// ---- overheal

void Binding::OnOverheal(std::int32_t amount) {
    if (!IsWorking()) return;
    if (IsOverhealRageKind()) return GrantOverhealRage(amount);
    if (Is(Kind::OverhealWeight)) return GrantOverhealWeight(amount);
    // A blood wall passes on only what is left of its own timed heal, so two of them don't heal each other
    // for ever.
    const bool isWall = IsWall(WallMechanicKind::Blood);
    if (isWall && !state_.processingPeriodicSelfHeal) return;
    const std::int32_t eachTime = Is(Kind::OverhealArmor)
                                      ? DamageIntMath::Multiply(Config.overhealArmorGain, tagMagnitude_ + 1)
                                  : isWall ? Config.wallMechanic.neighborHeal
                                           : Config.neighborHeal;
    if (eachTime < 1) return;
    const std::int32_t unit = isWall ? Config.wallMechanic.overflowThreshold : Config.overhealUnit;
    const std::int32_t total = SaturatingMultiplyPositive(
        eachTime, CombatRuntimeUtility::ConsumeThreshold(state_.overhealAccumulator, amount, unit));
    if (Is(Kind::OverhealArmor))
        GrantArmorToSelfAndAdjacent(total);
    else
        HealNeighbors(total);
}

void Binding::HealNeighbors(std::int32_t amount) {
    if (amount < 1) return;
    AdjacentRecoverTargetUtility::ForEachAdjacentRecoverable(
        Tower.Get(),
        [amount](TowerBase* tower) {
            if (!tower->IsDead() && tower->gridUnit &&
                (!tower->IsBasement() || WeaponSkill_ArtificialHeart::CanTreatBasement()))
                tower->RecoverHp(amount);
        },
        [amount](GeneBase* gene) {
            if (!gene->IsDead()) gene->RecoverHp(amount);
        });
}

std::int32_t Binding::RollCrimsonStormBonusStack(std::int64_t triggers, float chancePercent) {
    const std::int32_t rolls = DamageIntMath::ClampToDamageInt(triggers);
    if (chancePercent <= 0) return 0;
    if (chancePercent >= 100) return rolls;
    Random& random = Random::Shared();
    if (rolls <= kMostSingleRolls) {
        std::int32_t hits = 0;
        for (std::int32_t i = 0; i < rolls; ++i) hits += random.Chance(chancePercent);
        return hits;
    }
    // So many rolls are as good as one draw from their bell curve.
    const double chance = static_cast<double>(chancePercent) / 100;
    const double length = std::sqrt(-2 * exact::Log(1 - random.UnitDouble()));
    const double deviation = length * exact::Cos(2 * std::numbers::pi * random.UnitDouble());
    return std::min(rolls, DamageIntMath::RoundToDamageInt(
                               rolls * chance + deviation * std::sqrt(rolls * chance * (1 - chance))));
}

void Binding::GrantOverhealRage(std::int32_t amount) {
    if (!GameplayRuntimeUtility::IsCombat() || Config.rageStack < 1 || Config.rageDurationRounds < 1) return;
    const std::int32_t triggers =
        CombatRuntimeUtility::ConsumeThreshold(state_.overhealAccumulator, amount, Config.overhealUnit);
    if (triggers < 1) return;
    std::int32_t stack = SaturatingMultiplyPositive(
        SaturatingAddPositive(Config.rageStack, Is(Kind::CrimsonVineRage) ? RoundedTag() : 0), triggers);
    if (Is(Kind::CrimsonStormGreaterRage))
        stack = SaturatingAddPositive(stack, RollCrimsonStormBonusStack(triggers, tagMagnitude_));
    const bool isGreater =
        Is(Kind::CrimsonStormGreaterRage) || (Is(Kind::CrimsonDetonatorRageExplosion) && tagMagnitude_ > 0);
    const auto grant = [&](TowerBase* tower) {
        service_.modifiers_.AddTemporaryRage(tower, OwnerObject.Get(), stack, Config.rageDurationRounds,
                                             isGreater);
    };
    grant(Tower.Get());

    if (Is(Kind::CrimsonDetonatorRageExplosion))
        state_.crimsonDetonatorRadiusBonusPct =
            CappedSum(state_.crimsonDetonatorRadiusBonusPct,
                      CappedProduct(triggers, Config.explosionRadiusBonusPerOverhealPct));
    if (Is(Kind::BloodLaserRage)) RefreshBloodLaserBouncePresentation();
    ForEachAdjacent([&](FieldItem& item) {
        if (Config.SharesRageWith(item.Tags())) grant(dynamic_cast<TowerBase*>(&item));
    });
}

void Binding::GrantOverhealWeight(std::int32_t amount) {
    if (!GameplayRuntimeUtility::IsCombat() || Config.temporaryWeightDurationRounds < 1) return;
    const std::int32_t triggers =
        CombatRuntimeUtility::ConsumeThreshold(state_.overhealAccumulator, amount, Config.overhealUnit);
    const float weight = CappedProduct(
        triggers, static_cast<float>(SaturatingAddPositive(Config.overhealWeightGain, RoundedTag())));
    if (weight <= 0) return;
    const auto grant = [&](FieldItem& item) {
        service_.modifiers_.AddTemporaryWeight(&item.Object(), OwnerId, state_.weightSourceKey, weight,
                                               Config.temporaryWeightDurationRounds);
    };
    WeightManager::RunWeightChangeBatch([&] {
        grant(*Tower);
        ForEachAdjacent(grant);
    });
}

// ---- kills

void Binding::HandleEnemyKilled(EnemyBase* enemy) {
    if (!IsWorking()) return;
    if (Is(Kind::BloodlettingLifesteal)) return GrantBloodlettingLifeSteal(enemy);
    if (Config.killArmor < 1) return;
    Random& random = Random::Shared();
    if (random.Chance(Config.killArmorChancePct))
        GrantKillArmor(SaturatingAddPositive(
            Config.killArmor, Rounded(tagMagnitude_ * static_cast<float>(Config.killArmorPerTagStack))));
    if (Is(Kind::AdjacentArmorOnKill) && Config.tagKillArmor > 0 && random.Chance(tagMagnitude_))
        GrantKillArmor(Config.tagKillArmor);
}

void Binding::GrantKillArmor(std::int32_t amount) {
    if (!IsAlive()) return;
    Tower->AddArmorFromAttack(amount);
    if (Is(Kind::AdjacentArmorOnKill)) GrantArmorToAdjacent(amount);
}

void Binding::GrantBloodlettingLifeSteal(const EnemyBase* enemy) {
    if (!enemy || Services().Wounds()->GetWoundStack(enemy) < Config.requiredWoundStack) return;
    const auto grant = [&](TowerBase* tower) {
        service_.modifiers_.AddTemporaryLifeSteal(tower, OwnerId, Config.temporaryLifeStealStack,
                                                  Config.temporaryEffectDurationRounds);
    };
    grant(Tower.Get());
    ForEachAdjacent([&](FieldItem& item) {
        if (item.HasTag(EItemTag::Blood)) grant(dynamic_cast<TowerBase*>(&item));
    });
}

// ---- armor for the neighbours

void Binding::GrantArmorToSelfAndAdjacent(std::int32_t amount) {
    if (amount < 1 || !IsAlive()) return;
    Tower->AddArmor(amount);
    GrantArmorToAdjacent(amount);
}

// It is plain armor, so that it isn't passed on by a neighbour who shares what he earns.
void Binding::GrantArmorToAdjacent(std::int32_t amount) {
    if (amount < 1 || !IsAlive()) return;
    ForEachAdjacent([amount](FieldItem& item) {
        const auto* tower = dynamic_cast<TowerBase*>(&item);
        if (!tower || !tower->IsBasement()) item.AddArmor(amount);
    });
}

// ---- seeds and fruits

void Binding::HandleFruitCreated() {
    if (Config.fruitArmorGain < 1) return;
    const std::int32_t grants = CombatRuntimeUtility::ConsumeThreshold(state_.fruitCreatedCounter, 1,
                                                                       Config.fruitThreshold - RoundedTag());
    GrantArmorToSelfAndAdjacent(SaturatingMultiplyPositive(Config.fruitArmorGain, grants));
}

void Binding::HandleActivatedSeeds(std::int32_t count, std::span<const SeedHandle> createdHandles) {
    if (Is(Kind::BastionGrove)) {
        std::int32_t grants = CombatRuntimeUtility::ConsumeThreshold(state_.activatedSeedCounter, count,
                                                                     Config.fruitThreshold - RoundedTag());
        while (grants-- > 0) GrantArmorToSelfAndAdjacent(Config.fruitArmorGain);
    } else if (Is(Kind::GoldConeGun)) {
        state_.goldConeExtraCoinPerFruit = RoundedTag();
        for (const SeedHandle& handle : createdHandles)
            if (std::ranges::find(state_.goldConeHandles, handle) == state_.goldConeHandles.end())
                state_.goldConeHandles.push_back(handle);
        RefreshGoldConeCoin(state_.registeredVirtualCoin < 1);
    }
}

void Binding::RefreshGoldConeCoin(bool force) {
    const double now = Tower->Clock().UnscaledTime();
    if (!force && now - state_.goldConeRefreshTime < kGoldConeRecountSeconds) return;
    state_.goldConeRefreshTime = now;
    const SeedManager* seeds = SeedManager::TryGetExisting();
    std::erase_if(state_.goldConeHandles, [&](const SeedHandle& handle) {
        SeedReadonlyData seed;
        return !seeds || !seeds->TryGetReadonly(handle, seed) || !seed.IsFruit;
    });
    const std::int32_t coins = SaturatingMultiplyPositive(
        SaturatingAddPositive(state_.goldConeExtraCoinPerFruit, 1), std::ssize(state_.goldConeHandles));
    GameplayRuntimeUtility::UpdateVirtualCoin(state_.registeredVirtualCoin, state_.virtualCoinSourceKey,
                                              coins, OwnerId);
}

void Binding::ClearSeedActivationState() {
    state_.activatedSeedCounter = 0;
    state_.goldConeExtraCoinPerFruit = 0;
    state_.goldConeHandles.clear();
    state_.goldConeRefreshTime = kNever;
    if (Is(Kind::GoldConeGun))
        GameplayRuntimeUtility::ClearVirtualCoin(state_.registeredVirtualCoin, state_.virtualCoinSourceKey);
}

}  // namespace game
