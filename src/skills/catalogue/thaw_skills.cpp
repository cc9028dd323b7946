/*
 * Two standing skills that answer to enemies in ice. The first hears of enemy deaths and rolls for
 * a water puddle where a frozen enemy fell; the header's direct call reaches the same spawning
 * code without the roll. The second compares the frozen enemies of one update with those of the
 * last and damages the ones that have thawed in between.
 */
#include "skills/catalogue/thaw_skills.h"

#include "combat/statuses/water_puddle_service.h"
#include "core/events/events_manager.h"

namespace game {

using namespace skill_kit;

REGISTER_SKILL(Skill_Funnel);
REGISTER_SKILL(Skill_SnowSalt);

Skill_Funnel::Skill_Funnel(SkillDataSO& data) : StandingSkill(data) {
    EventsManager::AddEventListening<EventType::T2_OnEnemyDead>(this, &Skill_Funnel::OnEnemyDead);
}

void Skill_Funnel::Cleanup() {
    EventsManager::RemoveEvent<EventType::T2_OnEnemyDead>(this, &Skill_Funnel::OnEnemyDead);
}

void Skill_Funnel::OnEnemyDead(EnemyBase* enemy, const std::string&) {
    constexpr float kRadius = 0.65f;
    // Skill_Deicer marks its victims and asks for their puddle itself; consuming that mark here
    // keeps them from rolling for a second one.
    if (!enemy || BondEffects::TryConsumeMeltwaterExecution(enemy)) return;
    const bool wasFrozen = enemy->IsDead() ? enemy->WasFrozenWhenKilled() : enemy->HasFrozenStatus();
    const float waterPuddleChance = Value(0);
    if (WaterPuddleService* puddles = enemy->WaterPuddles(); puddles && wasFrozen && Rolls(waterPuddleChance))
        SpawnPuddle(enemy->Transform().Position(), puddles->ResolveWaterScaleFromRadius(kRadius), puddles);
}

bool Skill_Funnel::SpawnPuddle(Vector3 position, float scale, WaterPuddleService* puddles) {
    constexpr float kSeconds = 3;
    BulletInfo shot = PrincessShot(*this, 0, DamageType::Normal);
    if (!puddles || !puddles->SpawnWaterPuddle(position, scale, kSeconds, &shot, PlayerObject(), nullptr)) {
        GameLog::LogWarning("[Skill_Funnel] 未能生成水渍区域！");
        return false;
    }
    PlayBounce();
    return true;
}

void Skill_SnowSalt::LogicUpdate() {
    StandingSkill::LogicUpdate();
    // Taking the old set out leaves an empty one to refill, so a thaw is punished once, and an
    // enemy missing from the snapshot is forgotten unharmed.
    const auto wereFrozen = std::exchange(frozenEnemies, {});
    for (const Ref<EnemyBase>& enemy : EnemySnapshot()) {
        if (!enemy) continue;
        if (enemy->HasFrozenStatus())
            frozenEnemies.Add(enemy->CombatEntity());
        else if (wereFrozen.Contains(enemy->CombatEntity()))
            ApplyThawDamage(enemy.Get(), 1);
    }
}

bool Skill_SnowSalt::ApplyThawDamage(EnemyBase* enemy, float multiplier) {
    return enemy && TakeShareOfHealth(*this, *enemy, Value(0, 0.03f) * multiplier, DamageType::Ice);
}

}  // namespace game
