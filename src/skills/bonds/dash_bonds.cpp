// The bonds of the feather's dash and of the thorns.

#include "catalog/damage/damage_int_math.h"
#include "field/physics2d/light_physics_system.h"
#include "mechanics/weight/weight_manager.h"
#include "skills/bonds/bond_kit.h"
#include "skills/bonds/skill_bond_visual_effects.h"
#include "skills/catalogue/shared_skills.h"

namespace game {

using namespace skill_kit;
using Thorns = SkillBondThornRushGeometry;

namespace {

constexpr Bond kThornRush{"B_ThornRush"}, kWindCourier{"B_WindCourier"}, kCrushRoller{"B_CrushRoller"};
constexpr Bond kHeavyThorns{"B_HeavyThorns"}, kThornBloom{"B_ThornBloom"};
constexpr float ThornRushHitCooldown = 0.2f;

// Enemies are remembered by their entities, since the pool gives their objects to new ones.
struct CrushRollerDashState {
    std::int32_t Damage = 0;
    OrderedSet<EntityHandle> HitEnemies;
};

struct ThornRushState {
    Ref<PlayerController> Player;
    float RemainingDuration = 0, DamageMultiplier = 0;
    std::array<OrderedMap<EntityHandle, float>, Thorns::ThornCount> NextHitTimesByThorn;
};

// They are shared, as a hit may end the combat and with it all effects.
OrderedMap<Ref<PlayerController>, std::shared_ptr<CrushRollerDashState>> crushRollerDashStates;
std::vector<std::shared_ptr<ThornRushState>> thornRushStates;

// Empty without the thorns.
std::optional<std::int32_t> ThornDamage() {
    const Skill* thorns = Owned<Skill>("S_Thorns");
    if (!thorns || thorns->SkillData()->SkillAttributeConfigs.empty()) return {};
    return Count(Helpers::GetValue(thorns->SkillData(), thorns->Stack(), 0, 0));
}

void Hurt(EnemyBase& enemy, PlayerController& player, std::int32_t damage, Vector3 position) {
    DamageInfo hit;
    hit.damage = damage;
    hit.sourceID = "T_Princess";
    hit.sourceObj = &player.Object();
    hit.sourceKind = DamageSourceKind::Skill;
    hit.hitObj = hit.targetObj = &enemy.Object();
    hit.hitPosition = position;
    enemy.TakeDamage(hit);
}

void DealThornRushDamage(ThornRushState& state) {
    const std::optional<std::int32_t> damage = ThornDamage();
    if (!damage) return;
    const float now = Helpers::Now(), angle = Thorns::CurrentAngle();
    for (std::int32_t thorn = 0; thorn < Thorns::ThornCount; ++thorn) {
        const Vector3 position = Thorns::GetThornPosition(*state.Player, angle, thorn);
        for (const Ref<EnemyBase>& enemy :
             EnemiesInBox(position.XY(), Thorns::HitboxSize, Thorns::GetThornRotation(angle, thorn))) {
            if (!enemy || enemy->IsDead()) continue;
            float& next = state.NextHitTimesByThorn[static_cast<std::size_t>(thorn)][enemy->CombatEntity()];
            if (next > now) continue;
            next = now + ThornRushHitCooldown;
            Hurt(*enemy, *state.Player,
                 BondEffects::ResolveThornsDamage(enemy.Get(), std::max(1, *damage), state.DamageMultiplier),
                 position);
        }
    }
}

}  // namespace

void SkillBondCombatEffects::OnFeatherDashStarted(PlayerController* player) {
    if (!player || !kCrushRoller) return;
    auto state = std::make_shared<CrushRollerDashState>();
    state->Damage = DamageIntMath::RoundToDamageInt(static_cast<double>(kCrushRoller.Number(0, 50)) *
                                                    std::max(0.0f, WeightManager::GetTotalWeight()) / 100);
    crushRollerDashStates[Ref(player)] = std::move(state);
}

void SkillBondCombatEffects::OnFeatherDashMoved(PlayerController* player, Vector2 from, Vector2 to) {
    const auto* found = player && kCrushRoller ? crushRollerDashStates.Find(Ref(player)) : nullptr;
    LightPhysicsSystem* physics = LightPhysicsSystem::Instance();
    if (!found || (*found)->Damage < 1 || !physics) return;
    const std::shared_ptr state = *found;
    const float spacing = physics->Queries().ResolveSweepSampleSpacing(0.1f, 0.25f);
    const std::int32_t samples = std::max(1, ToInt32(std::ceil((to - from).Length() / spacing)));
    for (std::int32_t i = 0; i <= samples; ++i) {
        const Vector2 center = from + (to - from) * (static_cast<float>(i) / static_cast<float>(samples));
        for (const Ref<EnemyBase>& enemy : EnemiesInCircle(center, std::max(player->TouchRadius(), 0.1f)))
            if (enemy && !enemy->IsDead() && state->HitEnemies.Add(enemy->CombatEntity()))
                Hurt(*enemy, *player, state->Damage, {center, 0});
    }
}

void SkillBondCombatEffects::OnFeatherDashCompleted(PlayerController* player, float actualDistance) {
    if (!player) return;
    crushRollerDashStates.Remove(Ref(player));
    if (actualDistance <= 0) return;
    if (auto* plane = Owned<Skill_PaperAirplane>("S_PaperAirplane"); plane && kWindCourier)
        plane->AddTravelDistance(kWindCourier.Share(0, 100) * actualDistance);
    const float duration = kThornRush.Number(0, 1), multiplier = kThornRush.Share(1, 200);
    if (!kThornRush || duration <= 0 || multiplier <= 0) return;
    thornRushStates.push_back(
        std::make_shared<ThornRushState>(ThornRushState{player, duration, multiplier, {}}));
    SkillBondVisualEffects::StartThornRushOrbit(player, duration);
}

std::int32_t SkillBondCombatEffects::ResolveThornsDamage(EnemyBase* enemy, std::int32_t fixedDamage,
                                                         float multiplier) {
    multiplier = std::max(0.0f, multiplier);
    const std::int32_t damage = DamageIntMath::Multiply(std::max(0, fixedDamage), multiplier);
    if (!enemy || !enemy->Data() || enemy->Data()->IsBoss || !kHeavyThorns) return damage;
    return std::max(damage, enemy->CalculateDamageFromMaxHpPercent(multiplier * kHeavyThorns.Number(0, 2)));
}

void SkillBondCombatEffects::ApplyThornBloomDamage(EnemyBase* enemy, DamageInfo& info,
                                                   TowerBase* sourceTower) {
    if (!enemy || info.damage < 1 || info.sourceKind != DamageSourceKind::Bullet || !kThornBloom ||
        !SkillUtils::HasItemTag(sourceTower, EItemTag::Nature))
        return;
    if (const std::optional<std::int32_t> damage = ThornDamage())
        info.damage =
            AddSaturating(info.damage, ResolveThornsDamage(enemy, *damage, kThornBloom.Share(0, 100)));
}

void skill_kit::UpdateThornRush() {
    for (const std::shared_ptr<ThornRushState>& state : std::vector(thornRushStates)) {
        state->RemainingDuration =
            state->Player && kThornRush ? state->RemainingDuration - FrameSeconds() : 0;
        if (state->RemainingDuration > 0) DealThornRushDamage(*state);
    }
    std::erase_if(thornRushStates, [](const auto& state) { return state->RemainingDuration <= 0; });
    SkillBondVisualEffects::UpdateThornRushOrbit(FrameSeconds());
}

void skill_kit::ClearDashEffects() {
    thornRushStates.clear();
    crushRollerDashStates.clear();
}

}  // namespace game
