// Skills that keep a bonus on the towers, and follow the board as it changes.

#include "combat/statuses/spike_target_registry.h"
#include "combat/statuses/wound_retaliation_service.h"
#include "combat/unit_state/state/unit_state.h"
#include "economy/storage_box_controller.h"
#include "economy/virtual_coin_manager.h"
#include "engine/base/random.h"
#include "field/grid/grid_unit.h"
#include "mechanics/links/gameplay_coating_service.h"
#include "mechanics/links/link_manager.h"
#include "skills/catalogue/skill_kit.h"
#include "skills/catalogue/skill_rocket_model.h"
#include "skills/lava_ground_bullet_utility.h"
#include "skills/services/passive_skill_projectile_service.h"

namespace game {
namespace {

using namespace skill_kit;

bool StandsBeside(const FieldItem& item, EItemTag tag) {
    return std::ranges::any_of(NeighboursOf(item),
                               [&](const FieldItem* other) { return Carries(*other, tag); });
}

void SetPoisonRule(TowerBase& tower, std::string_view source, float chancePercent, std::int32_t stacks) {
    if (auto* rules = tower.PassiveSkillProjectiles())
        rules->Set(&tower, source, chancePercent, stacks, 0, 0);
}

// Each coin in the purse adds to the attack of all towers.
class Skill_GoldenBullet : public PassiveSkill {
public:
    explicit Skill_GoldenBullet(SkillDataSO& data) : PassiveSkill(data) {
        listeners.OnTrigger(ESkillTriggerType::OnTowerSpawned, [this] { Execute(); });
        listeners.OnTrigger(ESkillTriggerType::OnCoinChanged, [this] { Execute(); });
    }
    void UpdateValues() override { Execute(); }
    using PassiveSkill::Execute;
    void Execute() override {
        const std::int32_t coins = VirtualCoinManager::EffectiveCoin();
        const float extraAttack = Value(0), bonus = extraAttack * static_cast<float>(coins);
        const AttributeDependencyInput inputs[] = {
            {{}, InternedText("Economy.EffectiveCoin"), 0, coins},
            {{}, InternedText("Skill.GoldenBullet.AttackPerCoin"), 0, extraAttack}};
        towerSources.FollowTowers([&](TowerBase& tower) { return Helpers::IsOnField(&tower) ? bonus : 0; },
                                  inputs);
    }
    void Cleanup() override {
        listeners.Clear();
        towerSources.Clear();
    }

private:
    UnitBonusSet towerSources{"Skill.GoldenBullet.Attack", EUnitProperty::Atk, EPropertyBonusType::AddValue};
    SkillListeners listeners;
};
REGISTER_SKILL(Skill_GoldenBullet);

// Gunners beside other gunners attack faster.
class Skill_Lubricant : public BoardBonusSkill, public IRuntimeUnitRestoredHandler {
public:
    explicit Skill_Lubricant(SkillDataSO& data)
        : BoardBonusSkill(data, {"Skill.Lubricant.AttackSpeed", EUnitProperty::AttackSpeed,
                                 EPropertyBonusType::AddValue}) {
        listeners += StorageBoxController::OnUnitStored.Subscribe([this](GridUnit* unit) {
            if (const TowerBase* tower = unit ? unit->Object().TryGet<TowerBase>() : nullptr)
                towerSources.Remove(*tower);
            refreshPending = true;
        });
    }
    void OnRuntimeUnitRestored(EntityWithData* unit) override {
        if (!dynamic_cast<TowerBase*>(unit)) return;
        towerSources.Remove(*unit);
        refreshPending = true;
    }

private:
    float BonusFor(TowerBase& tower) override {
        const bool qualifies = SkillUtils::IsAttackableTower(&tower) && Carries(tower, EItemTag::Bullet) &&
                               StandsBeside(tower, EItemTag::Bullet);
        return qualifies ? Value(0) : 0;
    }
    void ShowChange(TowerBase& tower, float change) override {
        Helpers::ShowFlatStat(&tower.Object(), EUnitProperty::AttackSpeed, change);
        PlayBounce();
    }
};
REGISTER_SKILL(Skill_Lubricant);

// Plants beside other plants reach farther.
class Skill_CoiledRoots : public BoardBonusSkill {
public:
    explicit Skill_CoiledRoots(SkillDataSO& data)
        : BoardBonusSkill(
              data, {"Skill.CoiledRoots.Range", EUnitProperty::AttackRange, EPropertyBonusType::Percent}) {}

private:
    static bool IsPlant(const FieldItem* item) {
        return dynamic_cast<const TowerBase*>(item) && Helpers::IsOnField(item) &&
               item->HasTag(EItemTag::Nature);
    }
    float BonusFor(TowerBase& tower) override {
        const float attackRangeBonusPercent = Value(0) * 100;
        return IsPlant(&tower) && std::ranges::any_of(NeighboursOf(tower), &IsPlant) ? attackRangeBonusPercent
                                                                                     : 0;
    }
    void ShowChange(TowerBase& tower, float change) override {
        Helpers::ShowPercentStat(&tower, EUnitProperty::AttackRange, change);
    }
};
REGISTER_SKILL(Skill_CoiledRoots);

// Each kind of coating on the board adds to the attack of the weapons.
class Skill_ColorCard : public BoardBonusSkill, public ICoatingServiceConsumer {
public:
    explicit Skill_ColorCard(SkillDataSO& data)
        : BoardBonusSkill(data, {"Skill.ColorCard.Attack", EUnitProperty::Atk, EPropertyBonusType::Percent}) {
    }
    void BindCoatingService(GameplayCoatingService* service) override {
        coatingService = service;
        coatings = FlagCoatingChanges(service, refreshPending);
    }
    using BoardBonusSkill::Execute;
    void Execute() override {
        coatingTypes.clear();
        for (const Ref<FieldItem>& item : Helpers::FieldItems())
            if (std::string id = coatingService ? coatingService->GetExistingCoatingID(&item->Object()) : "";
                !id.empty())
                coatingTypes.Add(std::move(id));
        BoardBonusSkill::Execute();
    }
    void Cleanup() override {
        BindCoatingService(nullptr);
        BoardBonusSkill::Cleanup();
    }

private:
    float BonusFor(TowerBase& tower) override {
        const float attackBonusPerCoatingType = Value(0);
        return SkillUtils::IsAttackableTower(&tower)
                   ? attackBonusPerCoatingType * static_cast<float>(coatingTypes.size()) * 100
                   : 0;
    }

    GameplayCoatingService* coatingService = nullptr;
    Subscription coatings;
    OrderedSet<std::string> coatingTypes;
};
REGISTER_SKILL(Skill_ColorCard);

// In combat, each empty cell adds to the attack of the weapons.
class Skill_AirFreshener : public PassiveSkill {
public:
    explicit Skill_AirFreshener(SkillDataSO& data) : PassiveSkill(data) {
        listeners.OnLevelState([this](LevelState state) {
            if (state == LevelState::Shop) attackSources.Clear();
            if (state != LevelState::Combat) return;
            ApplyToAllTowers();
            PlayBounce();
        });
    }
    void LevelUp() override {
        PassiveSkill::LevelUp();
        ApplyToAllTowers();
    }
    using PassiveSkill::Execute;
    void Execute() override {
        if (!CheckCanExecute()) return;
        ConsumeResources();
        ApplyToAllTowers();
    }
    void Cleanup() override {
        listeners.Clear();
        attackSources.Clear();
    }

private:
    void ApplyToAllTowers() {
        // Towers are bought in the shop, and a run that is continued there gets its skills back.
        if (LevelManager::CurrentState() == LevelState::Shop) return;
        float attackBonusPerEmptyCell = Value(0, 3);
        if (const LevelManager* level = LevelManager::TryGetExisting(); Bonds::IsActive("B_AceAirspace"))
            attackBonusPerEmptyCell += std::max(0.0f, Bonds::GetAttributeValue("B_AceAirspace", 0, 1)) *
                                       std::max(1.0f, level ? static_cast<float>(level->Round()) + 1 : 1);
        const std::int32_t cells = CountEmptyTiles();
        const float total = std::max(0.0f, attackBonusPerEmptyCell * static_cast<float>(cells));
        GameLog::LogFormat("[Skill_AirFreshener] Empty cells: {0}, bonus per cell: {1}, total: {2}", cells,
                           attackBonusPerEmptyCell, total);
        attackSources.FollowTowers([&](TowerBase& tower) { return IsFieldWeapon(&tower) ? total : 0; });
    }

    UnitBonusSet attackSources{"Skill.AirFreshener.Attack", EUnitProperty::Atk, EPropertyBonusType::AddValue};
    SkillListeners listeners;
};
REGISTER_SKILL(Skill_AirFreshener);

// Poisoners trade attack for more poison. A coating may make a tower one of them, or end it.
class Skill_Catalyst : public BoardBonusSkill, public ICoatingServiceConsumer {
public:
    explicit Skill_Catalyst(SkillDataSO& data)
        : BoardBonusSkill(
              data, {"Skill.Catalyst.AttackReduction", EUnitProperty::Atk, EPropertyBonusType::Percent}) {}
    void BindCoatingService(GameplayCoatingService* service) override {
        coatings = FlagCoatingChanges(service, refreshPending);
    }
    void Cleanup() override {
        BindCoatingService(nullptr);
        BoardBonusSkill::Cleanup();
        for (const Ref<TowerBase>& tower : Helpers::LivingTowers())
            SetPoisonRule(*tower, PoisonProjectileRule, 0, 0);
    }

private:
    static constexpr std::string_view PoisonProjectileRule = "Skill.Catalyst.PoisonProjectile";

    float BonusFor(TowerBase& tower) override {
        const bool isPoisoner = Helpers::IsOnField(&tower) && tower.HasTag(EItemTag::Poison);
        SetPoisonRule(tower, PoisonProjectileRule, isPoisoner ? 100 : 0,
                      isPoisoner ? ToInt32(Value(1, 1)) : 0);
        return isPoisoner ? Value(0, -0.4f) * 100 : 0;
    }

    Subscription coatings;
};
REGISTER_SKILL(Skill_Catalyst);

// Every weapon may poison.
class Skill_GreenPaint : public PassiveSkill {
public:
    explicit Skill_GreenPaint(SkillDataSO& data) : PassiveSkill(data) {
        listeners.OnLevelState([this](LevelState state) {
            if (state == LevelState::Combat) ApplyToAll();
        });
    }
    using PassiveSkill::Execute;
    void UpdateValues() override {
        poisonChance = Value(0, 0.08f);
        GameLog::LogFormat("[Skill_GreenPaint] UpdateValues: Stack={0}, poisonChance={1} ({2}%)", Stack(),
                           poisonChance, poisonChance * 100);
    }
    void LevelUp() override {
        PassiveSkill::LevelUp();
        GameLog::LogFormat("[Skill_GreenPaint] LevelUp: new Stack={0}, new poisonChance={1}%", Stack(),
                           poisonChance * 100);
        ApplyToAll();
    }
    void LogicUpdate() override {
        PassiveSkill::LogicUpdate();
        if (Helpers::IsInCombat()) ApplyToAll();
    }
    void Execute() override {
        if (!CheckCanExecute()) return;
        ConsumeResources();
        ApplyToAll();
    }
    void Cleanup() override {
        listeners.Clear();
        for (const Ref<TowerBase>& tower : TowerSnapshot()) SetPoisonRule(*tower, GE_ID, 0, 0);
    }

private:
    static constexpr std::string_view GE_ID = "GE_GreenPaint_Poison";

    void ApplyToAll() const {
        for (const Ref<TowerBase>& tower : TowerSnapshot(&IsFieldWeapon))
            SetPoisonRule(*tower, GE_ID, poisonChance * 100, 1);
    }

    float poisonChance = 0;
    SkillListeners listeners;
};
REGISTER_SKILL(Skill_GreenPaint);

// Walls have spikes.
class Skill_HedgehogSkin : public PassiveSkill {
public:
    using PassiveSkill::Execute;
    using PassiveSkill::PassiveSkill;
    void UpdateValues() override {
        spikeStack = ToInt32(Value(0, 1));
        ApplyToAllWalls();
    }
    void LogicUpdate() override {
        PassiveSkill::LogicUpdate();
        if (Helpers::IsInCombat() || LevelManager::CurrentState() == LevelState::Shop) ApplyToAllWalls();
    }
    void Execute() override {
        if (!CheckCanExecute()) return;
        ConsumeResources();
        ApplyToAllWalls();
    }
    void Cleanup() override {
        for (const Ref<TowerBase>& tower : Helpers::LivingTowers())
            if (tower->Spikes()) tower->Spikes()->SetNamedStack(&tower->Object(), SpikeSource, 0);
    }

private:
    static constexpr std::string_view SpikeSource = "Skill.HedgehogSkin";

    void ApplyToAllWalls() const {
        LinkManager* links = LinkManager::TryGetExisting();
        // While the links are updated, they announce the change themselves.
        const bool announces = !links || !links->IsUpdatingLinks();
        std::vector<SceneObject*> changedWalls;
        for (const Ref<TowerBase>& wall : TowerSnapshot(&IsFieldWall)) {
            const std::int32_t change =
                wall->Spikes() ? wall->Spikes()->SetNamedStack(&wall->Object(), SpikeSource, spikeStack) : 0;
            if (change == 0 || !announces) continue;
            changedWalls.push_back(&wall->Object());
            if (change > 0) ShowSpikeChange(wall->Object(), change);
        }
        if (links && !changedWalls.empty()) links->RefreshGameplaySnapshotBaseline(changedWalls);
    }

    std::int32_t spikeStack = 0;
};
REGISTER_SKILL(Skill_HedgehogSkin);

// In combat, walls wound whoever hits them.
class Skill_SeaUrchin : public StandingSkill {
public:
    explicit Skill_SeaUrchin(SkillDataSO& data) : StandingSkill(data) {
        listeners.OnLevelState([this](LevelState state) { Apply(state == LevelState::Combat); });
    }
    void UpdateValues() override { woundStacks = RoundToInt(Value(0)); }
    void LogicUpdate() override {
        StandingSkill::LogicUpdate();
        if (Helpers::IsInCombat()) Apply(true);
    }
    void Cleanup() override {
        listeners.Clear();
        Apply(false);
    }

private:
    void Apply(bool isOn) const {
        for (const Ref<TowerBase>& tower : TowerSnapshot(&IsFieldTower))
            if (auto* retaliations = tower->WoundRetaliations())
                retaliations->Set(&tower->Object(),
                                  isOn && SkillUtils::IsWallTower(tower.Get()) ? woundStacks : 0);
    }

    std::int32_t woundStacks = 0;
    SkillListeners listeners;
};
REGISTER_SKILL(Skill_SeaUrchin);

// Every tenth attack of a weapon adds to its attack, until the combat ends.
class Skill_Shuriken : public StandingSkill {
public:
    explicit Skill_Shuriken(SkillDataSO& data) : StandingSkill(data) {
        listeners.OnPeace([this] { UnsubscribeAll(); });
    }
    void UpdateValues() override { maxBonus = Count(Value(0, 10)); }
    void LogicUpdate() override {
        StandingSkill::LogicUpdate();
        RefreshSubscriptions();
    }
    void Cleanup() override {
        listeners.Clear();
        UnsubscribeAll();
    }

private:
    static constexpr std::int32_t kAttacksPerStep = 10;
    struct AttackRegistration {
        Ref<TowerBase> Tower;
        EntityHandle Entity;
        Subscription Handler;
    };

    void RefreshSubscriptions() {
        const TowerSnapshot weapons(&Helpers::CanBuffWeapon);
        for (const Ref<TowerBase>& tower : weapons) {
            const AttackRegistration* held = attackRegistrations.Find(tower->InstanceId());
            if (held && held->Entity == tower->CombatEntity()) continue;
            attack.Remove(*tower);
            attackRegistrations[tower->InstanceId()] = {
                tower, tower->CombatEntity(),
                tower->OnTowerAttack.Subscribe(
                    [this, tower, count = 0]() mutable { CountAttack(*tower, count); })};
        }
        if (attackRegistrations.size() > weapons->size()) DropFormerWeapons(*weapons);
    }
    void DropFormerWeapons(const std::vector<Ref<TowerBase>>& weapons) {
        for (auto held = attackRegistrations.begin(); held != attackRegistrations.end();)
            held = std::ranges::count(weapons, held->second.Tower) > 0 ? std::next(held)
                                                                       : attackRegistrations.Erase(held);
        attack.RemoveIf(
            [this](EntityWithData* unit) { return !attackRegistrations.Contains(unit->InstanceId()); });
    }
    void CountAttack(TowerBase& tower, std::int32_t& count) {
        if (maxBonus < 1 || !Helpers::CanBuffWeapon(&tower)) return;
        count = (count + 1) % kAttacksPerStep;
        if (count == 0 && attack.Get(tower) < static_cast<float>(maxBonus))
            Helpers::ShowFlatStat(&tower.Object(), EUnitProperty::Atk, attack.Add(tower, 1));
    }
    void UnsubscribeAll() {
        attackRegistrations.clear();
        attack.Clear();
    }

    // By the instance id of the tower.
    OrderedMap<std::int32_t, AttackRegistration> attackRegistrations;
    std::int32_t maxBonus = 0;
    UnitBonusSet attack{"Skill.Shuriken.RoundAttack", EUnitProperty::Atk, EPropertyBonusType::AddValue};
    SkillListeners listeners;
};
REGISTER_SKILL(Skill_Shuriken);

// Every ten mana that a weapon gains add to its attack, until the combat ends.
class Skill_ArcaneCore : public StandingSkill, public ManaListener {
public:
    explicit Skill_ArcaneCore(SkillDataSO& data) : StandingSkill(data) {
        listeners.OnPeace([this] { RemoveAllBonuses(); });
    }
    void Cleanup() override {
        listeners.Clear();
        BindManaSession(nullptr);
        RemoveAllBonuses();
    }

private:
    static constexpr std::int32_t kManaPerThreshold = 10;

    void OnManaGained(SceneObject& unit, std::int32_t amount) override {
        TowerBase* tower = unit.TryGet<TowerBase>();
        if (!Helpers::CanBuffWeapon(tower)) return;
        const std::int32_t thresholds =
            TakeSteps(progressByTower[tower->CombatEntity()], amount, kManaPerThreshold);
        if (thresholds < 1) return;
        const float bonusPercentPerThreshold = Value(0, 0.05f) * 100;
        Helpers::ShowPercentStat(
            tower, EUnitProperty::Atk,
            attack.Add(*tower, bonusPercentPerThreshold * static_cast<float>(thresholds)));
        PlayBounce();
    }
    void RemoveAllBonuses() {
        progressByTower.clear();
        attack.Clear();
    }

    OrderedMap<EntityHandle, std::int32_t> progressByTower;
    UnitBonusSet attack{"Skill.ArcaneCore.Attack", EUnitProperty::Atk, EPropertyBonusType::Percent};
    SkillListeners listeners;
};
REGISTER_SKILL(Skill_ArcaneCore);

// For every hundred mana that units gain, a weapon drawn by lot gains attack for good.
class Skill_MagicianHat : public StandingSkill, public ManaListener {
public:
    using StandingSkill::StandingSkill;
    void Cleanup() override { BindManaSession(nullptr); }

private:
    static constexpr std::int32_t kManaPerGrowth = 100;

    void OnManaGained(SceneObject&, std::int32_t amount) override {
        const float bonusPercent = Value(0, 0.05f) * 100;
        for (std::int32_t left = TakeSteps(accumulatedMana, amount, kManaPerGrowth); left > 0; --left) {
            std::vector<Ref<TowerBase>> weapons = Helpers::LivingTowers();
            std::erase_if(weapons, [](const auto& tower) {
                return !Helpers::CanBuffWeapon(tower.Get()) || !tower->UnitState() || tower->IsMortgaged();
            });
            if (weapons.empty()) return;
            TowerBase* tower = Random::Shared().Pick(weapons).Get();
            tower->UnitState()->AddPersistentAttributeSource(
                RunSource(*this, "Growth.MagicianHat", SkillData()->ID), EUnitProperty::Atk,
                EPropertyBonusType::Percent, bonusPercent);
            Helpers::ShowPercentStat(tower, EUnitProperty::Atk, bonusPercent);
            PlayBounce();
        }
    }

    std::int32_t accumulatedMana = 0;
};
REGISTER_SKILL(Skill_MagicianHat);

// In combat, each pool of lava adds to the attack of explosive weapons.
class Skill_CoreEmber : public BoardBonusSkill {
public:
    explicit Skill_CoreEmber(SkillDataSO& data)
        : BoardBonusSkill(data, {"Skill.CoreEmber.Attack", EUnitProperty::Atk, EPropertyBonusType::Percent}) {
    }
    void LogicUpdate() override {
        const std::int32_t pools =
            Helpers::IsInCombat() ? LavaGroundBulletUtility::CountActiveLavaGroundBullets() : 0;
        // While lava burns, a weapon may gain or lose its tag without any change to the board.
        if (std::exchange(lavaCount, pools) > 0 || pools > 0) refreshPending = true;
        BoardBonusSkill::LogicUpdate();
    }

private:
    static constexpr float kPercentPerPool = 2;

    float BonusFor(TowerBase& tower) override {
        const bool isExplosive = SkillUtils::IsAttackableTower(&tower) && Carries(tower, EItemTag::Explosive);
        const float maxAttackBonus = Value(0) * 100;
        return isExplosive ? Clamp(maxAttackBonus, 0.0f, kPercentPerPool * static_cast<float>(lavaCount)) : 0;
    }

    std::int32_t lavaCount = 0;
};
REGISTER_SKILL(Skill_CoreEmber);

const GlobalSkillEffect reset(&Skill_RocketModel::ResetGlobalState);

const TowerBase* FieldTowerOn(const SceneObject* object) {
    const TowerBase* tower = object ? object->TryGet<TowerBase>() : nullptr;
    return Helpers::IsOnField(tower) ? tower : nullptr;
}

}  // namespace

REGISTER_SKILL(Skill_RocketModel);

std::int32_t Skill_RocketModel::GetModifiedExplosionDamage(std::int32_t damage, const BulletInfo* shot,
                                                           SceneObject* source) {
    if (damage < 1 || GlobalExplosionDamageBonus <= 0) return damage;
    const TowerBase* tower = shot ? FieldTowerOn(shot->sourceObj.Get()) : nullptr;
    if (!tower) tower = FieldTowerOn(source);
    if (!tower || !StandsBeside(*tower, EItemTag::Explosive)) return damage;
    return RoundToInt((GlobalExplosionDamageBonus + 1) * static_cast<float>(damage));
}

}  // namespace game
