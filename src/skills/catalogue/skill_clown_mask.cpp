#include "skills/catalogue/skill_clown_mask.h"

#include "field/enemies/attacks/enemy_attack_controller.h"
#include "skills/catalogue/skill_kit.h"

namespace game {

using namespace skill_kit;

REGISTER_SKILL(Skill_ClownMask);

struct Skill_ClownMask::Effect {
    Effect() { ++runningEffects; }
    ~Effect() { --runningEffects; }
    void Affect(EnemyBase* enemy) {
        if (!enemy || !enemy->IsActiveAndEnabled() || !enemy->AttackController()) return;
        enemy->AttackController()->SetClownMaskAttackDamageMultiplier(0);
        attackSpeed.Set(*enemy, activationAttackSpeedPercent);
        controllers.Add(Ref(enemy->AttackController()));
    }

    float activationAttackSpeedPercent = 0, effectTimer = 0;
    UnitBonusSet attackSpeed{"Skill.ClownMask.AttackSpeed", EUnitProperty::AttackSpeed,
                             EPropertyBonusType::Percent};
    OrderedSet<Ref<EnemyAttackController>> controllers;
    SkillListeners listeners;
};

Skill_ClownMask::Skill_ClownMask(SkillDataSO& data) : ActiveSkill(data) {}
Skill_ClownMask::~Skill_ClownMask() = default;

void Skill_ClownMask::Execute() {
    if (!CheckCanExecute() || Helpers::LivingEnemies().empty()) return;
    ActiveSkill::Execute();
    if (!effect) {
        effect = std::make_shared<Effect>();
        effect->activationAttackSpeedPercent = Value(0, 2) * 100;
        effect->listeners.OnEnemySpawned(
            [running = effect.get()](EnemyBase* enemy) { running->Affect(enemy); });
    }
    effect->effectTimer += Value(1, EffectDuration);
    for (const Ref<EnemyBase>& enemy : Helpers::LivingEnemies()) effect->Affect(enemy.Get());
}

void Skill_ClownMask::LogicUpdate() {
    ActiveSkill::LogicUpdate();
    if (!effect) return;
    for (const Ref<EnemyBase>& enemy : EnemySnapshot()) effect->Affect(enemy.Get());
    effect->effectTimer -= FrameSeconds();
    if (effect->effectTimer <= 0) RemoveEffectFromAllEnemies();
}

void Skill_ClownMask::ResetResources() {
    ActiveSkill::ResetResources();
    RemoveEffectFromAllEnemies();
}

void Skill_ClownMask::RemoveEffectFromAllEnemies() {
    const std::shared_ptr<Effect> ended = std::exchange(effect, nullptr);
    if (!ended) return;
    ended->listeners.Clear();
    if (runningEffects == 1)
        for (const Ref<EnemyAttackController>& controller : ended->controllers)
            if (controller) controller->ResetClownMaskAttackDamageMultiplier();
    ended->attackSpeed.Clear();
}

}  // namespace game
