#include "skills/bonds/new_skill_bond_effects.h"

#include "combat/statuses/water_puddle_service.h"
#include "engine/content/instantiate.h"
#include "mechanics/towers/guard_combat_runtime_service.h"
#include "mechanics/towers/guard_formation_service.h"
#include "seeds/seed_manager.h"
#include "seeds/seed_world_driver.h"
#include "skills/bonds/bond_kit.h"
#include "skills/catalogue/skill_patrol_map.h"
#include "skills/catalogue/thaw_skills.h"

#include <set>

namespace game {

using namespace skill_kit;

namespace {

constexpr Bond kSaltstorm{"B_Saltstorm"}, kFruitGust{"B_FruitGust"};
constexpr float FruitRollDuration = 0.55f;

struct FruitRollState {
    SeedHandle Handle;
    Vector2 Start, End;
    float Elapsed = 0;
};

std::vector<FruitRollState> fruitRolls;

void TriggerSaltstorm(float radius) {
    auto* salt = Owned<Skill_SnowSalt>("S_SnowSalt");
    for (const Ref<EnemyBase>& enemy : EnemiesAroundPlayer(std::max(0.0f, radius)))
        if (salt && enemy && enemy->HasFrozenStatus())
            salt->ApplyThawDamage(enemy.Get(), kSaltstorm.Share(0, 100));
}

// Every fruit rolls away from the princess.
void StartFruitGust(Vector3 origin) {
    constexpr float kGoldenAngle = 137.508f;
    const SeedManager* seeds = SeedManager::TryGetExisting();
    const float radius = kFruitGust.Number(0, 6);
    if (!seeds || radius <= 0) return;
    if (const Ref<SceneObject> rings =
            Load<SceneObject>("Prefabs/Effect/SkillBond/SkillBond_FruitGust_Airflow"))
        Instantiate(*rings, Placement{.position = origin})
            .Transform()
            .SetLocalScale(Vector3::One() * std::max(1.0f, radius));
    std::vector<SeedHandle> handles;
    seeds->GetAllSeedFruitsNonAlloc(handles);
    for (const SeedHandle handle : handles) {
        SeedReadonlyData fruit;
        if (!seeds->TryGetReadonly(handle, fruit) || !fruit.IsFruit) continue;
        Vector2 away = fruit.Position - origin.XY();
        // Those at her feet fan out.
        if (away.SquaredLength() < 1e-4f)
            away = (Quaternion::FromZ(static_cast<float>(fruit.RuntimeId) * kGoldenAngle) * Vector3{1, 0, 0})
                       .XY();
        fruitRolls.push_back({handle, fruit.Position, fruit.Position + away.Normalized() * radius});
    }
}

// A seed that comes into water may sprout at once.
class SkillBond_Hydrothorn final : public SkillBondRuntime {
public:
    using SkillBondRuntime::SkillBondRuntime;
    void LogicUpdate() override {
        const auto wereInside = std::exchange(seedsInsideWater, {});
        SeedManager* seeds = SeedManager::TryGetExisting();
        const std::vector<Ref<TowerBase>> towers = Helpers::LivingTowers();
        WaterPuddleService* water = towers.empty() ? nullptr : towers.front()->WaterPuddles();
        if (!seeds || !water || water->PuddleCount() == 0) return;
        std::vector<SeedHandle> handles;
        seeds->GetAllSeedsNonAlloc(handles);
        for (const SeedHandle handle : handles) {
            SeedReadonlyData seed;
            if (!seeds->TryGetReadonly(handle, seed) || seed.IsFruit || !water->ContainsPoint(seed.Position))
                continue;
            seedsInsideWater.insert(handle);
            if (!wereInside.contains(handle) && Rolls(Bond{"B_Hydrothorn"}.Share(0, 100)))
                seeds->ActivateSeedFromStoredSource(handle, true);
        }
    }

private:
    std::set<SeedHandle> seedsInsideWater;
};
REGISTER_SKILL_BOND(SkillBond_Hydrothorn);

// Guards on patrol sow seeds along their way.
class SkillBond_PatrolSeedPouch final : public SkillBondRuntime {
public:
    using SkillBondRuntime::SkillBondRuntime;
    void LogicUpdate() override {
        // What they walk between two patrols doesn't count.
        if (!Skill_PatrolMap::IsActive() || !SeedManager::TryGetExisting()) return travelByGuard.clear();
        const float step = std::max(0.1f, kBond.Number(0, 4));
        for (const Ref<TowerBase>& guard : Helpers::LivingTowers()) {
            const auto* formation =
                guard->GuardCombat() ? guard->GuardCombat()->TryGetGuardFormation(guard.Get()) : nullptr;
            const auto position = formation && formation->IsCombatFollowActive()
                                      ? formation->TryGetCurrentWorldPosition()
                                      : std::nullopt;
            if (!position || travelByGuard.TryAdd(guard, GuardTravelState{*position})) continue;
            GuardTravelState& travel = travelByGuard[guard];
            const Vector2 from = std::exchange(travel.LastPosition, *position), way = *position - from;
            for (float next = step - travel.Distance; next <= way.Length(); next += step)
                Sow(*guard, from + way.Normalized() * next);
            travel.Distance = std::fmod(travel.Distance + way.Length(), step);
        }
    }

private:
    static constexpr Bond kBond{"B_PatrolSeedPouch"};
    struct GuardTravelState {
        Vector2 LastPosition;
        float Distance = 0;
    };

    static void Sow(TowerBase& guard, Vector2 place) {
        for (std::int32_t i = 0; i < kBond.Whole(1, 1, 1); ++i)
            SeedManager::Instance()->PlaceSeed({place, 0}, false,
                                               Count(guard.ReadPropertyValue(EUnitProperty::Atk)),
                                               guard.ContentId(), &guard, guard.Persistence()->EntityID());
    }

    OrderedMap<Ref<TowerBase>, GuardTravelState> travelByGuard;
};
REGISTER_SKILL_BOND(SkillBond_PatrolSeedPouch);

}  // namespace

void NewSkillBondEffects::OnFanUsed(PlayerController* player, float radius) {
    if (player && kFruitGust) StartFruitGust(player->VisualCenterPosition());
    if (player && kSaltstorm) TriggerSaltstorm(radius);
}

void NewSkillBondEffects::LogicUpdate() {
    std::erase_if(fruitRolls, [](FruitRollState& roll) {
        roll.Elapsed += FrameSeconds();
        const float t = Clamp01(roll.Elapsed / FruitRollDuration);
        return !SeedWorldDriver::TryUpdatePosition(roll.Handle,
                                                   roll.Start + (roll.End - roll.Start) * SmoothStep(t)) ||
               t >= 1;
    });
}

void NewSkillBondEffects::Cleanup() {
    fruitRolls.clear();
}

}  // namespace game
