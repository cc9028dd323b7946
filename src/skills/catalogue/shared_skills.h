#pragma once

#include "skills/catalogue/skill_kit.h"

// The skills that bonds and other systems call.
namespace game {

class CombinableUnit;
class StorageBoxItem;

// Whatever is destroyed explodes.
class Skill_BackupEnergy : public PassiveSkill {
public:
    using PassiveSkill::Execute;
    using PassiveSkill::PassiveSkill;
    SkillValue Execute(const SkillValue& value) override;
    void ExecuteAt(Transform* target, float radiusMultiplier);
    void ExecuteAtRadius(Transform* target, float radius);

private:
    static constexpr float explosionRadius = 3;
};

// The princess walks faster, and her way through a wave becomes attack for the towers.
class Skill_PaperAirplane : public PassiveSkill {
public:
    using PassiveSkill::Execute;
    using PassiveSkill::PassiveSkill;
    void UpdateValues() override;
    SkillValue Execute(const SkillValue& value) override;
    void LogicUpdate() override;
    void ResetResources() override;
    void Cleanup() override { towerSources.Clear(); }
    void AddTravelDistance(float distance);

private:
    float moveSpeedBonus = 0, distancePerAttackBonus = 5, attackBonusPerStep = 0.01f;
    float accumulatedDistance = 0;
    std::optional<Vector2> lastPosition;
    skill_kit::UnitBonusSet towerSources{"Skill.PaperAirplane.RoundAttack", EUnitProperty::Atk,
                                         EPropertyBonusType::Percent};
};

// Every item sold in the run adds to the attack of the weapons.
class Skill_AlmsBox : public StandingSkill, public ICheckpointSkillProgress {
public:
    explicit Skill_AlmsBox(SkillDataSO& data);
    void UpdateValues() override { RequestRefresh(); }
    void LogicUpdate() override;
    void Cleanup() override;

    std::int32_t GetSoldItemCount() const { return soldItemCount; }
    void RestoreSoldItemCount(std::int32_t count);
    void AddBondSaleCount(std::int32_t count) { CountSales(count, nullptr); }
    void RequestRefresh() { refreshPending = true; }

    std::int32_t CheckpointProgress() const override { return soldItemCount; }
    void SetCheckpointProgress(std::int32_t value) override { RestoreSoldItemCount(value); }
    bool HasCheckpointProgress() const override { return soldItemCount > 0; }

private:
    void CountSales(std::int32_t count, const GridUnit* sold);

    std::int32_t soldItemCount = 0;
    bool refreshPending = true;
    skill_kit::UnitBonusSet towerSources{"Skill.AlmsBox.Attack", EUnitProperty::Atk,
                                         EPropertyBonusType::AddValue};
    skill_kit::SkillListeners listeners;
};

// What the princess touches while she stands still grows heavier.
class Skill_PlumbBob : public PassiveSkill {
public:
    explicit Skill_PlumbBob(SkillDataSO& data);
    void UpdateValues() override;
    void LogicUpdate() override;
    using PassiveSkill::Execute;
    void Execute() override;
    void Cleanup() override;
    // Cement has set on the target: its weight for the moment gives way to twice as much for good.
    void ApplyMassLockBonus(SceneObject* target, UnitState* state, bool grantPermanentBonus);

private:
    static constexpr float IdleThresholdSeconds = 3, SlowestWalkPerSecond = 1;
    static constexpr float MassLockWeightMultiplier = 2;
    static constexpr std::string_view RuntimeWeightSourceKey = "Skill_PlumbBob";

    void Apply(FieldItem& item);
    void RemoveWhere(FunctionRef<bool(const FieldItem&)> isDropped);

    float weightBonus = 0, idleTimer = 0;
    std::optional<Vector2> lastPlayerPosition;
    std::vector<Ref<FieldItem>> appliedTargets;
    skill_kit::SkillListeners listeners;
};

// Connectors have more health, for good.
class Skill_TwinStars : public PassiveSkill, public IRuntimeUnitRestoredHandler {
public:
    explicit Skill_TwinStars(SkillDataSO& data);
    void UpdateValues() override { Execute(); }
    void LogicUpdate() override;
    using PassiveSkill::Execute;
    void Execute() override;
    void Cleanup() override { listeners.Clear(); }
    // Not at once: its own health is given back to it only after this.
    void OnRuntimeUnitRestored(EntityWithData*) override { refreshPending = true; }
    // The maximum rises, and the health by as much.
    void GrantNewConnectorHealth(UnitState* state);

private:
    static constexpr std::string_view MaximumHealthRule = "Skill.TwinStars.MaxHp";

    bool refreshPending = false;
    skill_kit::SkillListeners listeners;
};

// A combination may leave one of its ingredients in the storage box.
class Skill_3DPrinter : public GlobalBonusSkill {
public:
    static void ResetGlobalState();
    // The ingredient that went into the box; null when none did.
    static CombinableUnit* TryStoreRandomIngredient(CombinableUnit* main, CombinableUnit* sub);
    // The ingredient of a combination inside the box that is not used up; mostly null.
    static StorageBoxItem* TryPreserveStorageBoxIngredient(StorageBoxItem* main, StorageBoxItem* sub);
    static CombinableUnit* SelectRandomIngredient(CombinableUnit* main, CombinableUnit* sub);

    using GlobalBonusSkill::GlobalBonusSkill;
    ~Skill_3DPrinter() override { Skill_3DPrinter::Cleanup(); }
    void ApplyGlobalEffect() override;
    void Cleanup() override;
};

}  // namespace game
