/*
 * Keeps a dish in force for a number of combats and applies what it does. After the start a
 * routine loads or begins the dish and passes it through BeginDish to SetDish, which stores, shows
 * and saves it. From there it acts in three ways: weapons on the field are given the food, static
 * queries change values for callers that have no controller at hand, and the start and end of a
 * combat hand out armor, health or coins. Each combat's end also uses up a round. The static copy
 * of the food must follow the stored dish, which SetDish sees to.
 */
#include "camp/camp_food_run_effect_controller.h"

#include "camp/food/camp_food_skill_display.h"
#include "catalog/damage/damage_int_math.h"
#include "economy/coin_manager.h"
#include "engine/base/scope_exit.h"
#include "engine/registry/register.h"
#include "engine/scene/process_hooks.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/base_register.h"
#include "field/entities/gene_base.h"
#include "field/entities/obstacle_base.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_base.h"
#include "field/obstacles/obstacle_spawner.h"
#include "mechanics/genes/gene_runtime_utility.h"
#include "run/loop/level_manager.h"
#include "save/save_manager.h"
#include "skills/new_meta_skill_helpers.h"
#include "skills/services/camp_food_service.h"
#include "skills/skill_manager.h"

namespace game {

REGISTER_TYPE(CampFoodRunEffectController);

using enum CampFoodType;
using Controller = CampFoodRunEffectController;
using Helpers = NewMetaSkillHelpers;

namespace {

// The speeds and the damage are factors. The soup's share is a part of the base cooldown that gets
// taken off.
constexpr float kColdCafeSpeed = 1.5f, kWineSpeed = 0.6f, kWineDamage = 2, kMushroomSoupCooldownShare = 0.3f;
constexpr std::int32_t kHardtackHealth = 5, kHoneyPancakeCoins = 2, kNutEnergyBarArmorPerObstacle = 3;

// The dish of the running controller, for the static queries.
CampFoodType currentFood = None;
REGISTER_HOOK(ProcessStage::Reset, "CampFoodRunEffectController", &Controller::ResetStaticState);

bool IsReloading() {
    const SaveManager* saves = SaveManager::TryGetExisting();
    return saves && saves->IsReloadingScene();
}

std::vector<Ref<FieldItem>> LivingItems() {
    std::vector<Ref<FieldItem>> items;
    for (const Ref<TowerBase>& tower : Helpers::LivingTowers()) items.emplace_back(tower.Get());
    for (const Ref<GeneBase>& gene : Helpers::LivingGenes()) items.emplace_back(gene.Get());
    return items;
}

void RemoveTowerFood() {
    for (const Ref<TowerBase>& tower : Helpers::LivingTowers())
        if (tower && tower->CampFood()) tower->CampFood()->Set(tower.Get(), None);
}

// The armor grows with the obstacles still standing: with four of them, every living tower and
// gene gets 3 * 4 = 12.
void GiveNutArmor(World& world) {
    const auto* spawner = world.FindFirst<ObstacleSpawner>();
    if (!spawner) return;
    const auto standing = std::ranges::count_if(
        spawner->GetSpawnedObstacleEntities(), [](const ObstacleBase* one) { return one && !one->IsDead(); });
    if (standing == 0) return;
    for (const Ref<FieldItem>& item : LivingItems())
        if (item) item->AddArmor(kNutEnergyBarArmorPerObstacle * static_cast<std::int32_t>(standing));
}

void GiveHardtackHealth() {
    // The basement and the dragon's towers are left out, but the genes below have no such
    // exception.
    for (const Ref<TowerBase>& tower : Helpers::LivingTowers())
        if (tower && !tower->IsBasement() && !BaseRegister::IsDragonTowerId(tower->ContentId()))
            tower->RecoverHpShowingAppliedAmount(kHardtackHealth);
    for (const Ref<GeneBase>& gene : Helpers::LivingGenes())
        if (gene) gene->RecoverHp(kHardtackHealth);
}

void GivePancakeCoins() {
    auto* coins = CoinManager::TryGetExisting();
    const PlayerController* player = Helpers::MainPlayer();
    // Pays one coin at a time, so that each flies on its own. Without a coin manager the loop
    // doesn't start, and without a player the coins come from the origin.
    for (std::int32_t i = 0; coins && i < kHoneyPancakeCoins; ++i)
        coins->GetCoinWithAnimation(player ? player->Transform().Position() : Vector3(), 1);
}

}  // namespace

// ---- queries

SkillValue Controller::ModifySkillEventValue(ESkillTriggerType trigger, const SkillValue& value,
                                             const SkillValue& baseValue) {
    // The type of the value matters as much as the trigger: movement and cooldown are changed as
    // floats, damage as an integer. A pair that doesn't match passes through unchanged.
    if (const float* number = std::get_if<float>(&value)) {
        if (trigger == ESkillTriggerType::OnPlayerMoved && currentFood == ColdCafe)
            return *number * kColdCafeSpeed;
        if (trigger == ESkillTriggerType::OnPlayerMoved && currentFood == Wine) return *number * kWineSpeed;
        if (trigger == ESkillTriggerType::OnActiveSkillCooldownConsumed && currentFood == MushroomSoup) {
            const float* base = std::get_if<float>(&baseValue);
            // The share is taken from the base, not from what is left. With a base of 10, a value
            // of 8 becomes 8 - 3 = 5 and a value of 2 stops at 0. If the base is no float, the
            // value stands in for it and 8 becomes 5.6.
            return std::max(0.0f, *number - kMushroomSoupCooldownShare * (base ? *base : *number));
        }
    }
    const auto* damage = std::get_if<std::int32_t>(&value);
    if (damage && trigger == ESkillTriggerType::OnPlayerAttacked && currentFood == Wine)
        return DamageIntMath::Multiply(*damage, kWineDamage);
    return value;
}

// A negative count is raised to 0 before the soup adds its one, so -1 gives 1 with the soup and 0
// without it.
std::int32_t Controller::ResolveActiveSkillUseTimes(std::int32_t baseUseTimes) {
    return std::max(baseUseTimes, 0) + (currentFood == MushroomSoup ? 1 : 0);
}

std::shared_ptr<IBulletRuntimeEffect> Controller::GetPlayerAttackRuntimeEffect(PlayerController* player) {
    return currentFood == ColdCafe && player && player->CampFood()
               ? player->CampFood()->FreezeProjectileEffect()
               : nullptr;
}

void Controller::TryApplyColdCafeDirectWeaponHit(SceneObject* source, IDamageable* target) {
    if (currentFood != ColdCafe || !source) return;
    auto* enemy = dynamic_cast<EnemyBase*>(target);
    // The source may be an object below the player, such as something she holds, so the search
    // goes upwards.
    const auto* player = source->TryGetAbove<PlayerController>();
    if (enemy && player && player->CampFood())
        player->CampFood()->TryApplyFreezeToDirectWeaponHit(enemy, &player->Object());
}

void Controller::ResetStaticState() {
    currentFood = None;
    CampFoodSkillDisplay::ResetState();
}

// ---- the dish

void Controller::OnEnable() {
    if (LevelManager* level = LevelManager::TryGetExisting()) {
        events_ += level->OnCombatStart.Subscribe(this, &Controller::HandleCombatStart);
        events_ += level->OnCombatEnd.Subscribe(this, &Controller::HandleCombatEnd);
    }
    events_ += SkillEventManager::OnSkillTriggered.Subscribe(this, &Controller::HandleSkillTriggered);
}

void Controller::OnStart() {
    StartRoutine(TakeOver());
}

void Controller::OnDisable() {
    events_.Clear();
    // The flag has to fall here, because if the waiting routine doesn't run to its end, no later
    // refresh could be queued.
    refreshAffectedUnitsQueued_ = false;
    // The static queries must stop changing values as soon as the controller is off, although
    // dish_ itself is kept.
    currentFood = None;
    StopTrackingDamage();
    if (!IsActive()) return;
    RemoveTowerFood();
    CampFoodSkillDisplay::Hide();
}

Routine Controller::TakeOver() {
    // Asked before the wait and again after it, so a reload that ends within that one frame still
    // loads the saved dish and doesn't begin a new one.
    const bool isContinued = IsReloading();
    co_await NextFrame();
    initialized_ = true;
    BeginDish(isContinued || IsReloading() ? CampFoodRunState::LoadGameplayRun()
                                           : CampFoodRunState::BeginGameplayRun());
    if (!IsReloading()) co_return;
    // Towers that are restored later get their share too.
    while (IsReloading()) co_await NextFrame();
    RefreshAffectedUnits();
}

void Controller::SetDish(CampFoodRuntimeSaveData dish) {
    // A dish without rounds or without food becomes the empty dish, which is how the last round
    // ends it.
    if (dish.RemainingRounds < 1 || dish.Food == None) dish = {};
    // Has to come before dish_ is replaced, because it compares the new food with the old. The
    // same food with fewer rounds leaves the towers as they are.
    if (IsActive() && dish.Food != dish_.Food) RemoveTowerFood();
    dish_ = dish;
    currentFood = dish.Food;
    StopTrackingDamage();
    if (IsActive())
        CampFoodSkillDisplay::Show(dish.Food, dish.RemainingRounds);
    else
        CampFoodSkillDisplay::Hide();
    SaveRuntimeState();
}

void Controller::BeginDish(CampFoodRuntimeSaveData dish) {
    // Comes first, because it ends the old damage tracking and sets the food that the later steps
    // read. The use times are refreshed last, since the soup adds one to them.
    SetDish(dish);
    anyItemDamagedThisCombat_ = false;
    RefreshAffectedUnits();
    TrackDamage();
    if (auto* skills = SkillManager::TryGetExisting()) skills->RefreshUseTimesSkillResources();
}

bool Controller::DebugSetActiveFood(CampFoodType food, std::string& message) {
    if (!initialized_ || food == None) {
        message = initialized_ ? "无效食物: " + EnumName(food) : "食物效果控制器尚未初始化";
        return false;
    }
    BeginDish({food, CampFoodRunState::GetDurationRounds(food)});
    message = Format("已获得食物: {0}（{1}回合）", EnumName(food), dish_.RemainingRounds);
    GameLog::LogInfo("[CampFood] " + message);
    return true;
}

void Controller::RefreshAffectedUnits() {
    // Giving food to a tower can raise events that lead back here. The inner call returns without
    // touching the flag, and the outer one clears it on leaving. An inactive dish returns before
    // the flag is set.
    if (!IsActive() || std::exchange(refreshingAffectedUnits_, true)) return;
    const ScopeExit end([this] { refreshingAffectedUnits_ = false; });
    for (const Ref<TowerBase>& tower : Helpers::LivingTowers())
        if (tower && tower->CampFood() && GeneRuntimeUtility::IsWeapon(tower.Get()))
            tower->CampFood()->Set(tower.Get(), dish_.Food);
}

void Controller::QueueRefreshAffectedUnits() {
    // However many changes come in one frame, the flag lets just the first start a routine.
    if (IsActiveAndEnabled() && !std::exchange(refreshAffectedUnitsQueued_, true))
        StartRoutine(RefreshNextFrame());
}

Routine Controller::RefreshNextFrame() {
    co_await NextFrame();
    // Cleared before the refresh, so that a change from now on can queue the next one.
    refreshAffectedUnitsQueued_ = false;
    RefreshAffectedUnits();
}

void Controller::HandleSkillTriggered(ESkillTriggerType trigger) {
    const bool isBoardChange = trigger == ESkillTriggerType::OnTowerSpawned ||
                               trigger == ESkillTriggerType::OnPropSpawned ||
                               trigger == ESkillTriggerType::OnLinkChanged;
    if (!isBoardChange || !IsActive() || refreshingAffectedUnits_) return;
    QueueRefreshAffectedUnits();
    // Items that appear during a combat can be hurt in it too, so they are tracked at once and
    // don't wait for the next frame.
    if (Helpers::IsInCombat()) TrackDamage();
}

// ---- combats

void Controller::HandleCombatStart() {
    RefreshAffectedUnits();
    anyItemDamagedThisCombat_ = false;
    TrackDamage();
    if (dish_.Food == NutEnergyBar) GiveNutArmor(World());
}

void Controller::HandleCombatEnd() {
    if (!IsActive()) return;
    // The rewards come before the round is taken off. With one round left the dish still pays, and
    // SetDish then gets 0 and empties it.
    if (dish_.Food == HoneyPancake && !anyItemDamagedThisCombat_) GivePancakeCoins();
    if (dish_.Food == Hardtack) GiveHardtackHealth();
    SetDish({dish_.Food, dish_.RemainingRounds - 1});
}

// The pancake pays only after a combat in which nothing got through any armor.
void Controller::TrackDamage() {
    if (dish_.Food != HoneyPancake) return;
    for (const Ref<FieldItem>& item : LivingItems()) {
        // This method runs again with each change on the field, and a second subscription to the
        // same item would be left over from every run.
        if (std::ranges::count(damageTrackedItems_, item) > 0) continue;
        damageTrackedItems_.push_back(item);
        damageEvents_ += item->OnCombatDamageResolving.Subscribe(this, &Controller::HandleItemHurt);
    }
}

void Controller::HandleItemHurt(DamageInfo& hit) {
    if (hit.damage > 0) anyItemDamagedThisCombat_ = true;
}

// The list and the subscriptions go together. An item left in the list would be taken for tracked
// and not be subscribed again.
void Controller::StopTrackingDamage() {
    damageEvents_.Clear();
    damageTrackedItems_.clear();
}

}  // namespace game
