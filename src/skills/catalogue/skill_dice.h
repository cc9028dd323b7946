#pragma once

#include "skills/skill.h"
#include "skills/skill_interfaces.h"

namespace game {

// For each combat it becomes another active skill, drawn by lot, at its own level. Under the bond of fate the
// player is asked after the combat whether to keep that skill for the next one.
class Skill_Dice : public ActiveSkill, public IInteractiveActiveSkill {
public:
    static constexpr std::string_view FateChoiceLockedSkillSaveKey = "SkillDice_FateChoiceLockedSkillId";
    static constexpr std::string_view FateChoiceAskedSkillSaveKey = "SkillDice_FateChoiceAskedSkillId";

    explicit Skill_Dice(SkillDataSO& data);

    // Empty unless the bond is active and a skill is kept.
    std::string GetFateChoiceLockedSkillId() const;
    // The rolled skill about which the player is being asked, or will be. Empty without a question.
    std::string GetFateChoiceAskedSkillId() const;
    // Also makes the answer to an open question count for nothing.
    void ClearBondLock();
    void ClearDeferredFateChoice() { deferredFateChoiceSkillData = nullptr; }

    SkillDataSO* DisplayData() const override;
    std::int32_t UseTimesMax() const override;
    void LevelUp() override;
    void LogicUpdate() override;
    void ResetResources() override;
    Skill* GetResourceConsumptionSkill() override { return transformedSkill ? transformedSkill.get() : this; }
    bool HelpsOthersToReach() const override {
        return transformedSkill && transformedSkill->HelpsOthersToReach();
    }
    void UpdateResourceRatioUI() override;
    using ActiveSkill::Execute;
    void Execute() override;
    bool IsAwaitingInput() const override;
    void SubmitInput() override;
    void Cleanup() override;

private:
    bool CheckCanExecute() const override;
    void RestoreChoice();
    SkillDataSO* Roll();
    void Transform();
    void Revert();
    void ShowInSlot(SkillDataSO* shown);
    void OnCombatEnd();
    void Ask(SkillDataSO* rolled);
    void AskAgain();
    void OnAnswer(SkillDataSO* rolled, bool keeps);

    std::shared_ptr<Skill> transformedSkill;
    Ref<SkillDataSO> lockedSkillData;
    // Whoever leaves the game while the question is open is asked again when he continues.
    Ref<SkillDataSO> askedSkillData;
    // The question after the last wave waits for the player to go on without end.
    Ref<SkillDataSO> deferredFateChoiceSkillData;
    std::int32_t fateChoiceRequestVersion = 0;
    SubscriptionBag subscriptions;
};

}  // namespace game
