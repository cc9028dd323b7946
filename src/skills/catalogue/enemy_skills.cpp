// Skills that slow enemies, or feed on their wounds.

#include "combat/unit_state/contributions/attribute_contribution_service.h"
#include "combat/unit_state/state/unit_state.h"
#include "engine/base/random.h"
#include "field/enemies/movement/enemy_movement_controller.h"
#include "mechanics/towers/sheep_identity.h"
#include "skills/catalogue/skill_kit.h"

namespace game::skill_kit {
namespace {

float SpeedPenalty(const EnemyBase& enemy, float share) {
    if (share <= 0) return 0;
    return -share *
           std::max(0.0f, enemy.ReadAttributeInput(EUnitProperty::MoveSpeed, EPropertyBonusType::BaseValue));
}

// In combat, each freezing item slows all enemies.
class Skill_Permafrost : public StandingSkill, public ICoatingServiceConsumer {
public:
    explicit Skill_Permafrost(SkillDataSO& data) : StandingSkill(data) {
        listeners.FlagBoardChanges(refreshPending);
        listeners.OnPeace([this] { slows.Clear(); });
        listeners.OnEnemySpawned([this](EnemyBase* enemy) {
            if (enemy && Helpers::IsInCombat()) slows.Set(*enemy, SpeedPenalty(*enemy, SlowShare()));
        });
    }
    void UpdateValues() override { refreshPending = true; }
    void BindCoatingService(GameplayCoatingService* service) override {
        coatings = FlagCoatingChanges(service, refreshPending);
    }
    void LogicUpdate() override {
        StandingSkill::LogicUpdate();
        if (Helpers::IsInCombat() && std::exchange(refreshPending, false)) RefreshAffectedEnemies();
    }
    void Cleanup() override {
        listeners.Clear();
        coatings.Disconnect();
        slows.Clear();
    }

private:
    static constexpr float SlowPercentPerFreezeItem = 0.02f;

    void RefreshAffectedEnemies() {
        slows.RemoveIf([](EntityWithData* enemy) { return !enemy->IsActiveAndEnabled(); });
        const float share = SlowShare();
        for (const Ref<EnemyBase>& enemy : Helpers::LivingEnemies())
            if (enemy) slows.Set(*enemy, SpeedPenalty(*enemy, share));
    }
    float SlowShare() const {
        const auto count = std::ranges::count_if(Helpers::FieldItems(), [](const Ref<FieldItem>& item) {
            return Carries(*item, EItemTag::Freeze);
        });
        return std::min(static_cast<float>(count) * SlowPercentPerFreezeItem, Value(0));
    }

    bool refreshPending = true;
    UnitBonusSet slows{"Skill.Permafrost.MoveSpeed", EUnitProperty::MoveSpeed, EPropertyBonusType::AddValue};
    Subscription coatings;
    SkillListeners listeners;
};
REGISTER_SKILL(Skill_Permafrost);

// The slower an enemy walks, the slower it attacks.
class Skill_WinterHorn : public StandingSkill {
public:
    explicit Skill_WinterHorn(SkillDataSO& data) : StandingSkill(data) {
        listeners.OnLevelState([this](LevelState) { RefreshAllEnemies(); });
        listeners.OnEnemySpawned([this](EnemyBase* enemy) { ApplyOrUpdateEnemy(enemy); });
    }
    void UpdateValues() override { RefreshAllEnemies(); }
    void Cleanup() override {
        listeners.Clear();
        ClearSources();
    }

private:
    // One stage for each full tenth of the speed that is lost; the margin takes up rounding.
    static constexpr float kFrozenStages = 10, kStageShare = 0.1f, kMargin = 0.0001f;

    static float StagesOf(const EnemyBase& enemy) {
        const float base = enemy.ReadAttributeInput(EUnitProperty::MoveSpeed, EPropertyBonusType::BaseValue);
        if (base <= 0) return 0;
        if (enemy.MovementController() && enemy.MovementController()->IsFrozen()) return kFrozenStages;
        return std::floor((Clamp01(1 - enemy.ReadPropertyValue(EUnitProperty::MoveSpeed) / base) + kMargin) /
                          kStageShare);
    }
    // In percent; the record's value is negative.
    float CalculateAttackSpeedPenalty(const EnemyBase& enemy) const {
        const float attackSpeedPenaltyPerStage = Value(0);
        return StagesOf(enemy) * attackSpeedPenaltyPerStage * 100;
    }
    void ApplyOrUpdateEnemy(EnemyBase* enemy) {
        if (!enemy || !Helpers::IsInCombat()) return;
        // The pool may give the object to another enemy, which the old handlers must leave alone.
        const auto update = [this, enemy, entity = enemy->CombatEntity()] {
            if (!enemy->IsDead() && enemy->CombatEntity() == entity)
                attackSpeed.Set(*enemy, CalculateAttackSpeedPenalty(*enemy));
        };
        SubscriptionBag& handlers = enemyBindings[enemy->InstanceId()];
        handlers.Clear();
        handlers += enemy->UnitPropertyChanged.Subscribe([update](EUnitProperty property, float) {
            if (property == EUnitProperty::MoveSpeed) update();
        });
        if (EnemyMovementController* movement = enemy->MovementController())
            handlers += movement->OnFrozenStateChanged.Subscribe([update](EnemyBase*, bool) { update(); });
        update();
    }
    void RefreshAllEnemies() {
        ClearSources();
        for (const Ref<EnemyBase>& enemy : Helpers::LivingEnemies()) ApplyOrUpdateEnemy(enemy.Get());
    }
    void ClearSources() {
        enemyBindings.clear();
        attackSpeed.Clear();
    }

    OrderedMap<std::int32_t, SubscriptionBag> enemyBindings;
    UnitBonusSet attackSpeed{"Skill.WinterHorn.AttackSpeed", EUnitProperty::AttackSpeed,
                             EPropertyBonusType::Percent};
    SkillListeners listeners;
};
REGISTER_SKILL(Skill_WinterHorn);

// Sheep are slower.
class Skill_ShepherdsWhip : public StandingSkill {
public:
    explicit Skill_ShepherdsWhip(SkillDataSO& data) : StandingSkill(data) {
        listeners.OnEnemySpawned([this](EnemyBase* enemy) { Apply(enemy); });
    }
    void UpdateValues() override {
        for (const Ref<EnemyBase>& enemy : Helpers::LivingEnemies()) Apply(enemy.Get());
    }
    void Cleanup() override {
        listeners.Clear();
        for (const Ref<EnemyBase>& enemy : Helpers::LivingEnemies())
            if (auto* contributions = enemy->AttributeContributions())
                contributions->Remove(&enemy->Object(), kSource);
    }

private:
    static constexpr std::string_view kSource = "GE_Skill_ShepherdsWhipSheepSlow";

    void Apply(EnemyBase* enemy) const {
        if (!SheepIdentity::IsActualSheep(enemy) || enemy->IsDead() || !enemy->AttributeContributions())
            return;
        enemy->AttributeContributions()->Set(&enemy->Object(), kSource, EUnitProperty::MoveSpeed,
                                             EPropertyBonusType::AddValue, SpeedPenalty(*enemy, Value(0)));
    }

    SkillListeners listeners;
};
REGISTER_SKILL(Skill_ShepherdsWhip);

// The first hit on an enemy wounds it.
class Skill_BloodlustCharm : public StandingSkill {
public:
    explicit Skill_BloodlustCharm(SkillDataSO& data) : StandingSkill(data) {
        listeners.OnLevelState([this](LevelState) { WatchAll(); });
        listeners.OnEnemySpawned([this](EnemyBase* enemy) { Watch(enemy); });
        WatchAll();
    }
    void Cleanup() override {
        listeners.Clear();
        enemyHpChangedHandlers.clear();
    }

private:
    void WatchAll() {
        enemyHpChangedHandlers.clear();
        for (const Ref<EnemyBase>& enemy : Helpers::LivingEnemies()) Watch(enemy.Get());
    }
    void Watch(EnemyBase* enemy) {
        if (!enemy || !Helpers::IsInCombat() || enemy->LastDamageAmount() > 0) return;
        enemyHpChangedHandlers[enemy->InstanceId()] =
            enemy->OnHPChanged.Subscribe([this, enemy](DamageInfo& hit) {
                if (hit.damage < 0) return;
                enemyHpChangedHandlers.Remove(enemy->InstanceId());
                if (Count(Value(0)) < 1) return;
                Helpers::Wound(*enemy, nullptr, Count(Value(0)));
                PlayBounce();
            });
    }

    OrderedMap<std::int32_t, Subscription> enemyHpChangedHandlers;
    SkillListeners listeners;
};
REGISTER_SKILL(Skill_BloodlustCharm);

// The death of a wounded enemy heals a wall.
class Skill_RustyKnife : public StandingSkill {
public:
    explicit Skill_RustyKnife(SkillDataSO& data)
        : StandingSkill(data), deaths([this](EnemyBase& enemy) { OnEnemyDead(enemy); }) {}
    void Cleanup() override { deaths.Stop(); }

private:
    static constexpr std::string_view kBond = "B_RustEdge";

    void OnEnemyDead(EnemyBase& enemy) {
        const std::int32_t wounds = SkillUtils::GetWoundStack(&enemy);
        if (wounds < 1) return;
        if (Bonds::IsActive(kBond) && wounds >= Count(Bonds::GetAttributeValue(kBond, 0, 4), 1)) GrowAttack();
        const std::vector<Ref<TowerBase>> walls = FieldWalls();
        if (walls.empty()) return;
        std::vector<Ref<TowerBase>> damaged = walls;
        std::erase_if(damaged, [](const Ref<TowerBase>& wall) { return wall->Hp() >= wall->MaxHp(); });
        Random::Shared().Pick(damaged.empty() ? walls : damaged)->RecoverHp(RoundToInt(Value(0)));
        PlayBounce();
    }
    void GrowAttack() const {
        std::vector<Ref<TowerBase>> towers = Helpers::LivingTowers();
        std::erase_if(towers, [](const Ref<TowerBase>& tower) {
            return !SkillUtils::IsAttackableTower(tower.Get()) || !tower->UnitState() || tower->IsMortgaged();
        });
        const float growth = Bonds::GetAttributeValue(kBond, 1, 2);
        if (towers.empty() || growth <= 0) return;
        TowerBase* tower = Random::Shared().Pick(towers).Get();
        tower->UnitState()->AddPersistentAttributeSource(
            RunSource(*this, "Growth.RustyKnife", SkillData()->ID), EUnitProperty::Atk,
            EPropertyBonusType::Percent, growth);
        Helpers::ShowPercentStat(tower, EUnitProperty::Atk, growth);
    }

    EnemyDeathWatch deaths;
};
REGISTER_SKILL(Skill_RustyKnife);

}  // namespace
}  // namespace game::skill_kit
