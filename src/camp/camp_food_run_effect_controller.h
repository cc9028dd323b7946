#pragma once

#include "camp/food/camp_food_run_state.h"
#include "core/prelude.h"
#include "engine/scene/component.h"
#include "skills/skill_event_manager.h"

#include <memory>

namespace game {

struct DamageInfo;
class FieldItem;
class IBulletRuntimeEffect;
class IDamageable;
class PlayerController;

// What the dish that the player has eaten in the camp does during the first combats of a run.
class CampFoodRunEffectController : public Component {
public:
    // The princess's speed and damage, and the cooldowns of active skills. `baseValue` is the value before
    // any skill has changed it.
    static SkillValue ModifySkillEventValue(ESkillTriggerType trigger, const SkillValue& value,
                                            const SkillValue& baseValue);
    static std::int32_t ResolveActiveSkillUseTimes(std::int32_t baseUseTimes);
    // Cold coffee lets her shots and her blows freeze.
    static std::shared_ptr<IBulletRuntimeEffect> GetPlayerAttackRuntimeEffect(PlayerController* player);
    static void TryApplyColdCafeDirectWeaponHit(SceneObject* source, IDamageable* target);
    static void ResetStaticState();

    void OnEnable() override;
    void OnStart() override;
    void OnDisable() override;

    bool IsActive() const { return dish_.Food != CampFoodType::None; }
    const CampFoodRuntimeSaveData& Dish() const { return dish_; }
    // Gives the dish to every weapon on the board.
    void RefreshAffectedUnits();
    void QueueRefreshAffectedUnits();
    void SaveRuntimeState() const { CampFoodRunState::SaveGameplayRun(dish_.Food, dish_.RemainingRounds); }
    bool DebugSetActiveFood(CampFoodType food, std::string& message);

private:
    Routine TakeOver();
    Routine RefreshNextFrame();
    void SetDish(CampFoodRuntimeSaveData dish);
    void BeginDish(CampFoodRuntimeSaveData dish);
    void HandleCombatStart();
    void HandleCombatEnd();
    void HandleSkillTriggered(ESkillTriggerType trigger);
    void HandleItemHurt(DamageInfo& hit);
    void TrackDamage();
    void StopTrackingDamage();

    // It is none once its rounds are used up.
    CampFoodRuntimeSaveData dish_;
    std::vector<Ref<FieldItem>> damageTrackedItems_;
    SubscriptionBag events_, damageEvents_;
    bool initialized_ = false;
    bool anyItemDamagedThisCombat_ = false;
    bool refreshAffectedUnitsQueued_ = false;
    bool refreshingAffectedUnits_ = false;
};

}  // namespace game
