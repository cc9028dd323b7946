#pragma once

#include "catalog/records/skill_data.h"
#include "skills/press_burst.h"
#include "skills/skill_event_manager.h"

#include <memory>
#include <optional>

namespace game {

class SkillItemUI;

// One skill that the player owns: its record, its level, and the cooldown or uses that limit it.
//
// The manager makes a skill by the class name in its record, and then calls UpdateValues. Every class has a
// constructor that takes only the record, and is made known with REGISTER_SKILL (skill_registry.h).
class Skill : public Receiver, public std::enable_shared_from_this<Skill> {
public:
    explicit Skill(SkillDataSO& data) : data_(&data) {}
    Skill(const Skill&) = delete;
    Skill& operator=(const Skill&) = delete;
    virtual ~Skill() = default;

    SkillDataSO* SkillData() const { return data_.Get(); }
    // What the interface shows for it: the dice shows the skill that it rolled.
    virtual SkillDataSO* DisplayData() const { return SkillData(); }
    // The level, from 1.
    std::int32_t Stack() const { return stack_; }
    void SetStack(std::int32_t stack) { stack_ = stack; }
    virtual void LevelUp();
    // Reads the skill's numbers for its present level.
    virtual void UpdateValues() {}

    virtual void LogicUpdate() { UpdateCooldown(); }
    // The answer to a plain trigger, and to the key of an active skill.
    virtual void Execute();
    // The answer to a value trigger. What it returns goes on to the next skill.
    virtual SkillValue Execute(const SkillValue& value);
    // Takes back all that the skill did and listens to. It may be called more than once.
    virtual void Cleanup() {}
    // It was made again from a saved run, so what it gives once has been given.
    virtual void MarkAsLoadedFromSave() {}

    // ---- cooldown and uses
    float Cooldown() const { return _cooldown; }
    void SetCooldown(float seconds);
    // The length of the cooldown that is running, for dials.
    float CooldownMaxForUI() const { return _cooldownMaxForUI; }
    std::int32_t UseTimes() const { return _useTimes; }
    void SetUseTimes(std::int32_t uses);
    virtual std::int32_t UseTimesMax() const;
    // Empty while no cast spends any.
    virtual std::optional<std::int32_t> UsesLeft() const;
    bool CanExecute() const { return CheckCanExecute(); }
    // It lets the skills of the same press reach further, so it is cast before them.
    virtual bool HelpsOthersToReach() const { return false; }
    // A cast costs more coins than the player has.
    virtual bool IsTooDear() const { return false; }
    virtual void UpdateCooldown();
    virtual void ConsumeResources();
    virtual void ResetResources();
    // Whose cooldown or uses a cast of this skill spends.
    virtual Skill* GetResourceConsumptionSkill() { return this; }
    // Of the presses that cast it.
    PressBurst& Burst() { return burst_; }
    // False when it is passive, or has nothing to gain.
    bool GrantExtraUseOrRefreshCooldown();
    std::int32_t ResolveUseTimesWithGlobalBonus(float baseUseTimes) const;

    // ---- its slot among the player's skills
    SkillItemUI* LinkedItemUI() const;
    virtual void SetLinkedItemUI(SkillItemUI* itemUI);
    virtual void UpdateResourceRatioUI();
    // 1 is ready.
    virtual float UpdateCooldownRatioUI();
    virtual float UpdateUseTimesRatioUI();

protected:
    virtual bool CheckCanExecute() const;
    // The record's number at this place for the present level.
    float Value(std::size_t index, float fallback = 0) const;
    void PlayBounce() const;
    void PlayFlash() const;

private:
    Ref<SkillDataSO> data_;
    std::int32_t stack_ = 1;
    float _cooldown = 0;
    std::int32_t _useTimes = 0;
    Ref<SkillItemUI> linkedItemUI;
    float _cooldownMaxForUI = 0;
    PressBurst burst_;
};

// A skill that the player fires by hand.
class ActiveSkill : public Skill {
public:
    using Skill::Skill;

    // Spends the resource and plays the cast. Subclasses put their effect around it.
    void Execute() override;
    SkillValue Execute(const SkillValue& value) override;
    void ConsumeResources() override;

protected:
    // Starts a cooldown of this length, which other skills and the camp's food may shorten.
    void StartCooldown(float seconds);
    static void PlayCast();
};

// A skill that acts by itself: on triggers, on events, or just by being owned.
class PassiveSkill : public Skill {
public:
    using Skill::Skill;
};

// A skill that acts by being owned, and spends nothing when a trigger reaches it.
class StandingSkill : public PassiveSkill {
public:
    using PassiveSkill::Execute;
    using PassiveSkill::PassiveSkill;
    void Execute() override {}
};

// Its whole effect is a number of the run that another system reads where it needs it.
class GlobalBonusSkill : public StandingSkill {
public:
    using StandingSkill::StandingSkill;
    void UpdateValues() override { ApplyGlobalEffect(); }
    virtual void ApplyGlobalEffect() = 0;
};

}  // namespace game
