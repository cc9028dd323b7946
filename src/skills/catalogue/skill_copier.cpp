#include "field/entities/tower_attack_solver_bullet.h"
#include "skills/catalogue/skill_kit.h"

namespace game::skill_kit {
namespace {

class SkillCopierDecorator final : public AttackDecorator {
public:
    SkillCopierDecorator(AttackSolverPtr wrapped, TowerAttackSolver_Bullet* solver, float extraChance)
        : AttackDecorator(std::move(wrapped), solver), chance(extraChance) {}
    AttackSolverPtr Rebuild(AttackSolverPtr wrapped, TowerAttackSolver_Bullet* solver) override {
        return std::make_shared<SkillCopierDecorator>(std::move(wrapped), solver, chance);
    }
    void ExecuteAttack() override {
        if (_solver && Rolls(chance))
            _solver->ExecuteWithAdditionalProjectiles(*_wrapped, ExtraBulletBonus);
        else
            _wrapped->ExecuteAttack();
    }

private:
    static constexpr std::int32_t ExtraBulletBonus = 1;
    float chance;
};

// Each attack of a tower may fire one more shot.
class Skill_Copier : public StandingSkill {
public:
    explicit Skill_Copier(SkillDataSO& data) : StandingSkill(data) {
        listeners.OnTrigger(ESkillTriggerType::OnTowerSpawned, [this] { UpdateValues(); });
        listeners.OnTrigger(ESkillTriggerType::OnCombatStart, [this] { UpdateValues(); });
    }
    void UpdateValues() override { Attach(Value(0)); }
    void Cleanup() override {
        listeners.Clear();
        Attach(0);
    }

private:
    static void Attach(float chance) {
        for (const Ref<TowerBase>& tower : Helpers::LivingTowers()) {
            TowerAttackSolver_Bullet* solver = tower->attackSolver.Get();
            if (!solver) continue;
            solver->RemoveModifiersByType<SkillCopierDecorator>();
            if (chance > 0)
                solver->AddAttackModifier(std::make_shared<SkillCopierDecorator>(nullptr, solver, chance));
        }
    }

    SkillListeners listeners;
};
REGISTER_SKILL(Skill_Copier);

}  // namespace
}  // namespace game::skill_kit
