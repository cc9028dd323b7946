#include "skills/catalogue/skill_kit.h"
#include "skills/extra_bullet_decorator.h"

namespace game::skill_kit {
namespace {

using CopierExtraBulletDecorator = ExtraBulletDecorator<class Skill_Copier>;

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
            solver->RemoveModifiersByType<CopierExtraBulletDecorator>();
            if (chance > 0)
                solver->AddAttackModifier(
                    std::make_shared<CopierExtraBulletDecorator>(nullptr, solver, chance));
        }
    }

    SkillListeners listeners;
};
REGISTER_SKILL(Skill_Copier);

}  // namespace
}  // namespace game::skill_kit
