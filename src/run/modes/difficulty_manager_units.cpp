/*
 * Turns the values of the run's difficulty modifiers into changes on single units. For towers and
 * genes, each method works out a bonus from the unit's record and hands it to UnitSources, which
 * remembers one binding or subscription per unit, so that repeated calls replace a bonus instead
 * of stacking it. Methods that walk the live units first go through BeginRefresh, which drops the
 * entries of units that are gone. Enemies and obstacles bypass that store: enemies get named
 * bonuses on their own contribution service, obstacles a new maximum directly. Listeners may run
 * in the middle of a change, so shared pointers and lists are copied before anything is called.
 */
#include <algorithm>

#include "catalog/damage/damage_int_math.h"
#include "combat/unit_state/contributions/attribute_contribution_binding.h"
#include "combat/unit_state/contributions/attribute_contribution_service.h"
#include "engine/base/cleanup_batch.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/gene_base.h"
#include "field/entities/obstacle_base.h"
#include "field/entities/tower_base.h"
#include "field/obstacles/obstacle_spawner.h"
#include "run/difficulty/difficulty_parameters.h"
#include "run/difficulty/wave_expression_evaluator.h"
#include "run/modes/difficulty_manager.h"
#include "run/waves/endless_level_manager.h"
#include "run/waves/spawn_manager.h"

// What the difficulty does to single units.
namespace game {
namespace {

// Setting and removing must use the same key, so both go through these constants.
constexpr std::string_view kEnemyMoveSpeedSource = "Difficulty.EnemyMoveSpeed";
constexpr std::string_view kEnemyAttackSpeedSource = "Difficulty.EnemyAttackSpeed";
constexpr std::string_view kSlot = "Primary";
// No reduction takes durability or range below this share.
constexpr float kLeastShare = 0.1f;

// Never yields less than 1: a computed 0.3 rounds to 0 and becomes 1.
std::int32_t ToHealth(float health) {
    return std::max(1, RoundToInt(health));
}

bool IsAlive(const FieldItem* item) {
    return item && !item->IsDead();
}

// May run after the change was requested, so it checks that the object still stands for the same
// combat entity. It only lowers health to the new maximum, never raises it.
void ClipHealth(FieldItem* item, EntityHandle entity) {
    if (item && item->CombatEntity() == entity && item->UnitState() && item->Hp() > item->MaxHp())
        item->SetHp(item->MaxHp());
}

// Adds the hit to itself, so 40 becomes 80.
bool ModifyFragileDamage(DamageInfo& hit) {
    hit.damage = DamageIntMath::Add(hit.damage, hit.damage);
    return true;
}

}  // namespace

class DifficultyManager::UnitSources {
public:
    // 0 takes the bonus away.
    void SetWeaponRange(const Ref<TowerBase>& tower, float bonus) {
        Set(weaponRange_, tower, bonus, "Difficulty.WeaponRange", EUnitProperty::AttackRange,
            EPropertyBonusType::BaseValue);
    }
    void SetShopWeaponAttack(const Ref<TowerBase>& tower, float percent) {
        Set(shopWeapon_, tower, percent, "Difficulty.Shop.WeaponAttack", EUnitProperty::Atk,
            EPropertyBonusType::Percent);
    }
    void SetFragile(FieldItem& item, bool isFragile) {
        // Removing first makes the call repeatable: a unit holds at most one doubling handler, and
        // none after a call with false.
        fragile_.Remove(Ref(item));
        if (isFragile) fragile_.TryAdd(item, item.OnCombatDamageBefore.Subscribe(ModifyFragileDamage));
    }

    std::vector<Ref<FieldItem>> FragileItems() const { return KeysOf(fragile_); }
    std::vector<Ref<TowerBase>> WeakenedTowers() const { return KeysOf(shopWeapon_); }

    // The change may wait for the ability system's next safe point; health follows it down.
    void SetMaximumHealth(FieldItem& item, float bonus, std::string_view ruleId) {
        if (!item.UnitState()) return;
        const Ref<FieldItem> owner = item;
        const EntityHandle entity = item.CombatEntity();
        // A binding is built for one rule, and its registration for one entity. When either
        // differs, the old bonus must be cleared before a new binding takes its place.
        if (const auto* old = maximumHealth_.Find(owner);
            old && (old->Entity != entity || old->RuleId != ruleId)) {
            // Removing the entry destroys what old points to, so the binding is copied out first.
            // It leaves the map before Clear, so a listener of that change no longer finds it.
            const auto source = old->Source;
            maximumHealth_.Remove(owner);
            source->Clear();
        }
        if (!maximumHealth_.Contains(owner))
            maximumHealth_.TryAdd(owner,
                                  {entity, ruleId,
                                   std::make_shared<AttributeContributionBinding>(
                                       ruleId, EUnitProperty::MaxHp, EPropertyBonusType::BaseValue, kSlot)});
        // Captures copies of the reference and the entity, since it may run after this call has
        // returned.
        const auto clip = [owner, entity] { ClipHealth(owner.Get(), entity); };
        // The temporary shared pointer keeps the binding alive through the call, even if a
        // listener removes its map entry meanwhile.
        std::shared_ptr(maximumHealth_.At(owner).Source)->SetAndThen(&item, bonus, {}, clip, clip);
    }

    // Of units that are destroyed or no longer in the spawner's lists.
    void DropUnlisted(SpawnManager& spawner) {
        // A destroyed unit tests as null and counts as unlisted without a search.
        const auto isListed = [&](const auto& unit) {
            const auto holdsIt = [&](const auto& units) {
                return std::ranges::any_of(units, [&](const auto& listed) { return listed == unit; });
            };
            return unit && (holdsIt(spawner.TowerList()) || holdsIt(spawner.GeneList()));
        };
        // Loops over a copy of the keys, because setting 0 erases from the map being walked.
        for (const auto& tower : KeysOf(weaponRange_))
            if (!isListed(tower)) SetWeaponRange(tower, 0);
        // Dead towers lose the attack debuff even while still listed. The listing test must come
        // first, as it keeps a null reference from reaching IsDead.
        for (const auto& tower : KeysOf(shopWeapon_))
            if (!isListed(tower) || tower->IsDead()) SetShopWeaponAttack(tower, 0);
        for (const auto& item : KeysOf(fragile_))
            if (!isListed(item)) fragile_.Remove(item);
        for (const auto& item : KeysOf(maximumHealth_))
            if (!isListed(item)) RemoveMaximumHealth(item);
    }

    void Clear() {
        // Each removal is a step of its own in the batch, and failures are raised only after the
        // last one has been run.
        CombatCleanupBatch batch;
        fragile_.clear();
        for (const auto& tower : KeysOf(shopWeapon_)) batch.Run([&] { SetShopWeaponAttack(tower, 0); });
        for (const auto& tower : KeysOf(weaponRange_)) batch.Run([&] { SetWeaponRange(tower, 0); });
        for (const auto& item : KeysOf(maximumHealth_)) batch.Run([&] { RemoveMaximumHealth(item); });
        batch.ThrowIfFailed();
    }

private:
    // Shared: a listener of the change may take the binding out of its map.
    using Binding = std::shared_ptr<AttributeContributionBinding>;
    using TowerBindings = OrderedMap<Ref<TowerBase>, Binding>;
    // Entity and RuleId record what the binding was made for, so that SetMaximumHealth can tell
    // whether it may be reused.
    struct MaximumHealthRegistration {
        EntityHandle Entity;
        std::string_view RuleId;
        Binding Source;
    };

    template <class Key, class Value>
    static std::vector<Key> KeysOf(const OrderedMap<Key, Value>& map) {
        std::vector<Key> keys;
        for (const auto& entry : map) keys.push_back(entry.first);
        return keys;
    }

    // An entry exists only while its bonus is not 0. Setting 0 on a tower without an entry does
    // nothing, and on one with an entry it ends the bonus.
    static void Set(TowerBindings& bindings, const Ref<TowerBase>& tower, float value,
                    std::string_view ruleId, EUnitProperty property, EPropertyBonusType bonus) {
        if (value == 0 && !bindings.Contains(tower)) return;
        if (!bindings.Contains(tower))
            bindings.TryAdd(tower,
                            std::make_shared<AttributeContributionBinding>(ruleId, property, bonus, kSlot));
        // This copy keeps the binding alive once its entry is gone. The entry goes before the
        // value changes, so a listener already sees the tower as having no bonus.
        const Binding binding = bindings.At(tower);
        if (value == 0) bindings.Remove(tower);
        binding->Set(tower.Get(), value);
    }

    void RemoveMaximumHealth(const Ref<FieldItem>& owner) {
        const MaximumHealthRegistration* found = maximumHealth_.Find(owner);
        if (!found) return;
        // Copied because the removal below invalidates found.
        const MaximumHealthRegistration registration = *found;
        maximumHealth_.Remove(owner);
        // The callback holds the binding, or the removal would lapse with it.
        registration.Source->ClearAndThen(
            owner.Get(), [owner, registration] { ClipHealth(owner.Get(), registration.Entity); });
    }

    TowerBindings shopWeapon_;
    TowerBindings weaponRange_;
    // Unlike the two maps above, an entry stays here even when its bonus is 0, until the unit is
    // dropped or everything is cleared.
    OrderedMap<Ref<FieldItem>, MaximumHealthRegistration> maximumHealth_;
    OrderedMap<Ref<FieldItem>, Subscription> fragile_;
};

void DifficultyManager::EnableAttributeSources() {
    sources_ = std::make_shared<UnitSources>();
}

void DifficultyManager::ClearDifficultyAttributeSources() {
    // The member becomes null before the clearing starts, so listeners that call back into the
    // manager find no sources and cannot add new bonuses.
    if (const auto sources = std::exchange(sources_, nullptr)) sources->Clear();
}

template <class Unit, class Visit>
void DifficultyManager::ForEachUnit(const std::vector<Ref<Unit>>& units, Visit visit) {
    // Holding the sources keeps them alive and identifies this enabling: if a visit disables the
    // manager, or disables and enables it again, the comparison fails and the remaining units are
    // skipped. The list is copied because a visit may change it.
    const auto sources = sources_;
    for (const Ref<Unit>& unit : std::vector(units))
        if (sources && sources == sources_ && unit && unit->Data()) visit(*unit);
}

// ---- enemies

std::int32_t DifficultyManager::LimitToFiniteRounds(std::int32_t roundIndex) {
    // With 20 finite rounds, endless round index 25 becomes 19. Outside endless mode the index
    // passes through, except that negative ones become 0.
    const EndlessLevelManager* rounds = EndlessLevelManager::TryGetExisting();
    const bool isEndless = rounds && rounds->IsEndlessMode() && rounds->FiniteRoundCount() >= 1;
    return std::max(0, isEndless ? std::min(roundIndex, rounds->FiniteRoundCount() - 1) : roundIndex);
}

float DifficultyManager::GetEnemyWaveStatPercent(std::string_view id) const {
    const Entry* entry = FindActive(id);
    std::string formula;
    if (!entry || !DifficultyParameterUtility::TryGetStringParam(entry->ParamValues, 0, formula)) return 0;
    // Only a text with an equals sign is evaluated against the current round; otherwise the
    // modifier's resolved value is the percentage. Without the modifier or its first parameter the
    // result is 0.
    if (formula.find('=') == std::string::npos) return GetResolvedValue(id);
    float percent = 0;
    std::string error;
    if (!WaveExpressionEvaluator::TryEvaluateFloat(formula, LimitToFiniteRounds(CurrentRound()), percent,
                                                   error))
        GameLog::LogWarningFormat("[Difficulty] 敌人数值词条 {0} 的波次公式无效: {1}。{2}", id, formula,
                                  error);
    return percent;
}

void DifficultyManager::ApplyEnemyDifficultyModifiers(EnemyBase* enemy) {
    if (!enemy || !enemy->Data()) return;
    const float allPower = GetResolvedValue("Enemy_Allpower_Add");
    // Comes before the check for the contribution service, so an enemy without one still gets this
    // part. A value of 25 gives the factor 1.25.
    if (allPower > 0) enemy->ApplySpawnDifficultyStats("Difficulty.EnemyAllPower", 1 + allPower / 100, 1);
    AttributeContributionService* bonuses = enemy->AttributeContributions();
    if (!bonuses) return;

    // The percentages add up instead of multiplying: 10 from the formula and 25 from all-power
    // make 35.
    const float speedPercent = GetEnemyWaveStatPercent("Enemy_MoveSpeed_Add") + allPower;
    const float speed = enemy->Data()->MoveSpeed * enemy->RuntimeEnemySpeedFactor();
    // The bonus is the difference to the record's speed times the runtime factor. At speed 2 and
    // 35 percent it is 2.7 - 2 = 0.7. Starting from the record keeps repeated calls from
    // compounding, and a total of 0 or less sets the bonus to 0.
    bonuses->Set(&enemy->Object(), kEnemyMoveSpeedSource, EUnitProperty::MoveSpeed,
                 EPropertyBonusType::BaseValue,
                 speedPercent > 0 ? (1 + speedPercent / 100) * speed - speed : 0);
    bonuses->Set(&enemy->Object(), kEnemyAttackSpeedSource, EUnitProperty::AttackSpeed,
                 EPropertyBonusType::Percent,
                 std::max(GetEnemyWaveStatPercent("Enemy_ATKSpeed_Add") + allPower, 0.0f));
}

// Takes back the two speed bonuses only; the stats from ApplySpawnDifficultyStats are not touched
// here.
void DifficultyManager::ClearEnemySpawnAttributeSources(EnemyBase* enemy) {
    AttributeContributionService* bonuses = enemy ? enemy->AttributeContributions() : nullptr;
    if (!bonuses) return;
    CombatCleanupBatch batch;
    for (const std::string_view source : {kEnemyMoveSpeedSource, kEnemyAttackSpeedSource})
        batch.Run([&] { bonuses->Remove(&enemy->Object(), source); });
    batch.ThrowIfFailed();
}

double DifficultyManager::ModifyIncomingEnemyDamage(double damage) const {
    const float resistance = GetResolvedValue("Enemy_Damage_Resist_Add");
    if (damage <= 0 || resistance <= 0) return damage;
    // A resistance of 25 turns 200 damage into 150; from 100 upward nothing is left, and the
    // result never turns negative.
    return std::max(0.0, damage * (1 - static_cast<double>(resistance) / 100));
}

// ---- towers, genes and obstacles

float DifficultyManager::GetItemRepairMultiplier() const {
    // A value of 30 leaves 0.7 of a heal, and 100 or more leaves nothing.
    return Clamp01(1 - GetResolvedValue("Item_Repair_Sub") / 100);
}

std::int32_t DifficultyManager::ScaleRepair(const EntityWithData& unit, std::int32_t amount) {
    const float multiplier = GetRepairAmountMultiplierForLiveUnits();
    if (multiplier == 1 || amount < 1) return amount;
    // The unit's first heal starts its balance at 0. With a multiplier of 0.4, five heals of 1
    // return 0, 1, 0, 1, 0: the balance goes to 0.4, then 0.8, which pays 1 and leaves -0.2, and
    // so on. The total of 2 is exactly 0.4 of 5.
    double& owed = owedRepairs_[unit.Object().InstanceId()];
    owed += static_cast<double>(multiplier) * amount;
    const std::int32_t repaired = ToInt32(RoundHalfToEven(owed));
    owed -= repaired;
    return repaired;
}

float DifficultyManager::GetItemDurabilityMultiplier() const {
    // A value of 30 gives 0.7 and 95 gives 0.1. The upper limit of 1 keeps a negative value from
    // adding durability.
    return Clamp(1 - GetResolvedValue("Item_Durability_Sub") / 100, kLeastShare, 1.0f);
}

float DifficultyManager::GetWeaponRangeMultiplier() const {
    return Clamp(1 - GetResolvedValue("Weapon_Range_Sub") / 100, kLeastShare, 1.0f);
}

void DifficultyManager::ApplyDragonMaxHpModifier(TowerBase& dragon) {
    constexpr std::string_view kModifier = "Dragon_MaxHP_Set";
    const std::int32_t health = dragon.Data()->Hp;
    // The modifier sets an absolute maximum, while the binding takes a difference: a record of 100
    // and a value of 30 give -70. Without the modifier the difference is 0 for a record of at
    // least 1, which undoes an earlier change.
    const std::int32_t target =
        HasModifier(kModifier) ? ToHealth(GetResolvedValue(kModifier)) : std::max(health, 1);
    if (const auto sources = sources_)
        sources->SetMaximumHealth(dragon, static_cast<float>(target - health),
                                  "Difficulty.DragonMaximumHealth");
}

void DifficultyManager::ApplyItemDurability(FieldItem& item, float recordHealth) {
    // With a record of 50 and a multiplier of 0.7 the target is 35 and the bonus -15. The target
    // is rounded before subtracting, so the maximum stays whole and at least 1.
    const auto target = static_cast<float>(ToHealth(recordHealth * GetItemDurabilityMultiplier()));
    if (const auto sources = sources_)
        sources->SetMaximumHealth(item, target - recordHealth, "Difficulty.ItemDurability");
}

void DifficultyManager::ApplyWeaponRange(TowerBase& tower) {
    const float range = tower.Data()->AttackRange;
    // Dead towers and the basement get 0, which also removes a bonus set earlier. For others,
    // range 5 at 0.7 gives -1.5.
    const bool isShortened = !tower.IsDead() && !tower.IsBasement();
    if (const auto sources = sources_)
        sources->SetWeaponRange(tower, isShortened ? range * GetWeaponRangeMultiplier() - range : 0);
}

void DifficultyManager::ApplyPassiveModifiersToTower(TowerBase* tower) {
    if (!tower || !tower->Data()) return;
    // The basement's maximum comes from the dragon modifier alone; item durability must not be
    // applied to it as well, since both use the same entry per unit.
    if (tower->IsBasement())
        ApplyDragonMaxHpModifier(*tower);
    else
        ApplyItemDurability(*tower, static_cast<float>(tower->Data()->Hp));
    ApplyWeaponRange(*tower);
}

void DifficultyManager::ApplyPassiveModifiersToGene(GeneBase* gene) {
    if (gene && gene->Data()) ApplyItemDurability(*gene, gene->Data()->Hp);
}

// Hands over the whole new maximum instead of a bonus: 40 health with a value of 50 becomes 60.
// Nothing is kept in sources_, so clearing the sources does not take this back.
void DifficultyManager::ApplyPassiveModifiersToObstacle(ObstacleBase* obstacle) const {
    if (obstacle && obstacle->Data())
        obstacle->ApplyDifficultyMaximumHealth(
            ToHealth((1 + GetResolvedValue("Obstacle_HP_Add") / 100) * obstacle->Data()->Hp));
}

void DifficultyManager::ApplyPassiveModifiersToLiveUnits() {
    ApplyDragonMaxHpModifierToBasement();
    ApplyWeaponRangeDebuffToExistingUnits();
    ApplyObstacleHpModifierToExistingObstacles();
    ApplyDurabilityModifierToExistingUnits();
}

SpawnManager* DifficultyManager::BeginRefresh() {
    ResolveDependencies();
    // The local copy keeps the sources alive if dropping a bonus leads a listener to disable the
    // manager.
    const auto sources = sources_;
    if (sources && context_.spawnManager) sources->DropUnlisted(*context_.spawnManager);
    return context_.spawnManager.Get();
}

void DifficultyManager::ApplyDragonMaxHpModifierToBasement() {
    SpawnManager* spawner = BeginRefresh();
    if (!spawner) return;
    ForEachUnit(spawner->TowerList(), [&](TowerBase& tower) {
        if (tower.IsBasement()) ApplyDragonMaxHpModifier(tower);
    });
}

void DifficultyManager::ApplyWeaponRangeDebuffToExistingUnits() {
    if (SpawnManager* spawner = BeginRefresh())
        ForEachUnit(spawner->TowerList(), [&](TowerBase& tower) { ApplyWeaponRange(tower); });
}

void DifficultyManager::ApplyObstacleHpModifierToExistingObstacles() {
    ResolveDependencies();
    if (!context_.obstacleSpawner) return;
    // Obstacles are found as children of the spawner's object; children without an ObstacleBase
    // are passed over by the null check in the callee.
    const SceneObject& holder = context_.obstacleSpawner->Object();
    for (int child = 0; child < holder.ChildCount(); ++child)
        ApplyPassiveModifiersToObstacle(holder.Child(child).TryGet<ObstacleBase>());
}

void DifficultyManager::ApplyDurabilityModifierToExistingUnits() {
    SpawnManager* spawner = BeginRefresh();
    if (!spawner) return;
    ForEachUnit(spawner->TowerList(), [&](TowerBase& tower) {
        if (!tower.IsBasement()) ApplyItemDurability(tower, static_cast<float>(tower.Data()->Hp));
    });
    // Genes have no basement case, so the whole passive step for them is durability.
    ForEachUnit(spawner->GeneList(), [&](GeneBase& gene) { ApplyPassiveModifiersToGene(&gene); });
}

// The targets are those of this round, so the debuffs of the last one end here.
void DifficultyManager::ApplyShopDebuffsToLiveUnits() {
    SpawnManager* spawner = BeginRefresh();
    if (!spawner) return;
    // Every living unit is visited, not just the targets, because a unit that is no longer a
    // target has its debuff removed by the same call.
    ForEachUnit(spawner->TowerList(), [&](TowerBase& tower) { ApplyShopDebuffsToUnit(tower); });
    ForEachUnit(spawner->GeneList(), [&](GeneBase& gene) { ApplyShopDebuffsToUnit(gene); });
}

std::vector<Ref<FieldItem>> DifficultyManager::FragileItems() const {
    return sources_ ? sources_->FragileItems() : std::vector<Ref<FieldItem>>();
}

std::vector<Ref<TowerBase>> DifficultyManager::WeakenedTowers() const {
    return sources_ ? sources_->WeakenedTowers() : std::vector<Ref<TowerBase>>();
}

void DifficultyManager::ApplyShopDebuffsToUnit(FieldItem& item) {
    const auto sources = sources_;
    // Dead units are left alone here; DropUnlisted takes the attack debuff from dead towers.
    if (!sources || !context_.levelManager || !IsAlive(&item)) return;
    const std::int32_t id = item.GetPersistenceBinding()->EntityID();
    // Targets are recorded by this persistent entity id, not by the object's instance id that
    // ScaleRepair uses.
    sources->SetFragile(item, IsShopDebuffTarget("Shop_Item_Fragile", id));
    // Genes can only become fragile; the attack debuff, -30 percent, is for towers. A tower that
    // is no target gets 0, which ends an earlier debuff.
    if (auto* tower = dynamic_cast<TowerBase*>(&item))
        sources->SetShopWeaponAttack(
            *tower, IsShopDebuffTarget("Shop_Weapon_Debuff", id) ? -ShopWeaponDebuffPercent : 0);
}

}  // namespace game
