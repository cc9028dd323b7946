#pragma once

#include "skills/skill.h"

namespace game {

// For a few seconds enemies attack faster, and do no damage. A cast while they do adds to the time.
class Skill_ClownMask : public ActiveSkill {
public:
    // For a record that names none.
    static constexpr float EffectDuration = 3;
    static bool IsEffectActive() { return runningEffects > 0; }

    explicit Skill_ClownMask(SkillDataSO& data);
    ~Skill_ClownMask() override;
    using ActiveSkill::Execute;
    void Execute() override;
    void LogicUpdate() override;
    void ResetResources() override;
    void Cleanup() override { RemoveEffectFromAllEnemies(); }

private:
    struct Effect;
    void RemoveEffectFromAllEnemies();

    // The Dice may have become a second mask.
    static inline std::int32_t runningEffects = 0;
    // Null while the mask rests.
    std::shared_ptr<Effect> effect;
};

}  // namespace game
