// Skills that strengthen the towers for a few seconds or a few attacks.

#include "combat/statuses/spike_target_registry.h"
#include "engine/base/random.h"
#include "skills/catalogue/global_bonus_skills.h"
#include "skills/catalogue/skill_kit.h"
#include "skills/new_meta_skill_runtime.h"
#include "skills/services/passive_skill_projectile_service.h"
#include "skills/services/timed_skill_service.h"

namespace game::skill_kit {
namespace {

// All weapons hit harder and faster.
class Skill_Coal : public ActiveSkill {
public:
    using ActiveSkill::ActiveSkill;
    using ActiveSkill::Execute;
    void Execute() override {
        if (!CheckCanExecute()) return;
        // The base Execute runs once per cast, before the loop, whether or not a weapon is found
        // to buff.
        ActiveSkill::Execute();
        const float attackBonus = Value(0, 0.3f);
        GameLog::LogFormat("[Skill_Coal] Execute, attackSpeedBonus: {0}", attackBonus);
        for (const Ref<TowerBase>& tower : FieldWeapons()) {
            if (!tower || !tower->TimedSkills()) continue;
            // The skill's value is a fraction and the buff takes percent, so 0.3 is passed on as
            // 30.
            tower->TimedSkills()->ApplyCoalTimedBuff(tower.Get(), attackBonus * 100, attackBonusDuration);
            tower->PlayClickPowerUpFeedback();
        }
        // Sent once per cast, not once per weapon, with the same duration that the buffs received.
        Bonds::NotifyCoalUsed(attackBonusDuration, PlayerObject());
    }

private:
    static constexpr float attackBonusDuration = 3;
};
REGISTER_SKILL(Skill_Coal);

// The weapons that the princess touches attack faster.
class Skill_EdibleOil : public PassiveSkill {
public:
    using PassiveSkill::Execute;
    using PassiveSkill::PassiveSkill;
    // Hands the value back unchanged on every path; the oiling is purely a side effect.
    SkillValue Execute(const SkillValue& value) override {
        if (!CheckCanExecute()) return value;
        const float attackSpeedBonusDuration = Value(0);
        bool hasOiled = false;
        for (const Ref<FieldItem>& item : TouchSnapshot()) {
            auto* tower = dynamic_cast<TowerBase*>(item.Get());
            // The cast yields null for an item that is no tower, so IsFieldWeapon has to turn it
            // down before the pointer is used.
            if (!IsFieldWeapon(tower) || !tower->TimedSkills()) continue;
            tower->TimedSkills()->ApplyEdibleOilTimedBuff(tower, kAttackSpeedPercent,
                                                          attackSpeedBonusDuration);
            tower->PlayClickPowerUpFeedback();
            hasOiled = true;
        }
        // Touching no weapon costs nothing, because ConsumeResources is not reached.
        if (!hasOiled) return value;
        ConsumeResources();
        // Has to follow ConsumeResources, so that the cut comes off the cooldown as this use
        // leaves it. The floor stops it from going negative: 0.6 less a cut of 1 gives 0.
        if (Bonds::IsActive("B_OiledClock"))
            SetCooldown(std::max(0.0f, Cooldown() - Bonds::GetAttributeValue("B_OiledClock", 0, 1)));
        GameLog::LogFormat("[Skill_EdibleOil] Execute, attackSpeedLifespan: {0}", attackSpeedBonusDuration);
        return value;
    }

private:
    static constexpr float kAttackSpeedPercent = 10;
};
REGISTER_SKILL(Skill_EdibleOil);

// Shots follow their targets; those that do so anyway hit harder.
class Skill_Radar : public ActiveSkill {
public:
    using ActiveSkill::ActiveSkill;
    using ActiveSkill::Execute;
    void Execute() override {
        if (!CheckCanExecute()) return;
        ActiveSkill::Execute();
        const float trackDuration = Value(0, 3), existingTrackDamageBonusPercent = Value(1, 0.4f) * 100;
        for (const Ref<TowerBase>& tower : FieldWeapons()) {
            if (!tower || !tower->TimedSkills()) continue;
            tower->TimedSkills()->ApplyRadarTracking(tower.Get(), trackDuration,
                                                     existingTrackDamageBonusPercent);
            // The lookup enters a new tower at 0 and leaves a known entry as it is. A recast is
            // therefore compared with the bonus already shown and does not show it a second time.
            announcedDamageBonuses[tower];
        }
        Announce();
    }
    void LogicUpdate() override {
        ActiveSkill::LogicUpdate();
        Announce();
    }

private:
    // Shows the bonus once when it begins and once when it ends.
    void Announce() {
        // The keys are copied because the loop below removes entries from the map, which must not
        // happen while iterating over it.
        const ScratchList<Ref<TowerBase>> announcedDamageTargets;
        for (const auto& entry : announcedDamageBonuses) announcedDamageTargets->push_back(entry.first);
        for (const Ref<TowerBase>& tower : announcedDamageTargets) {
            // Stays 0 for a tower that is dead or has no timed skills, so the lines below treat it
            // like a bonus that has run out.
            float bonus = 0;
            if (tower && !tower->IsDead() && tower->TimedSkills())
                tower->TimedSkills()->TryGetRadarDamageBonus(tower.Get(), bonus);
            // Stores the new bonus and yields the old one in one step. A bonus of 40 gives 40 - 0
            // = 40 at first, then 40 - 40 = 0 on later updates, and 0 - 40 = -40 when it ends.
            const float change = bonus - std::exchange(announcedDamageBonuses[tower], bonus);
            // The difference is already taken, so dropping the entry loses nothing. A tower that
            // gained tracking but no damage bonus leaves here too, without any text.
            if (bonus <= 0) announcedDamageBonuses.Remove(tower);
            if (!ApproximatelyZero(change)) Helpers::ShowPercentStat(tower.Get(), EUnitProperty::Atk, change);
        }
    }

    // The bonus last shown for each watched tower. Execute adds entries and Announce drops them.
    OrderedMap<Ref<TowerBase>, float> announcedDamageBonuses;
};
REGISTER_SKILL(Skill_Radar);

// Doubles all spikes. A cast that finds none is free.
class Skill_PuffSpikes : public CountedSkill {
public:
    using CountedSkill::CountedSkill;
    using CountedSkill::Execute;
    void UpdateValues() override { SetUsesPerWave(Value(0, 2)); }
    void Execute() override {
        if (!CheckCanExecute()) return;
        const float spikeDuration = Value(1, 8);
        bool hasDoubled = false;
        for (const Ref<FieldItem>& item : Helpers::FieldItems()) {
            // Read before the buff is applied, since it is both the amount to add and the base for
            // the text below.
            const std::int32_t spikes = item ? SpikesOf(*item) : 0;
            if (spikes < 1 || !item->TimedSkills()) continue;
            item->TimedSkills()->ApplyPuffSpikes(&item->Object(), spikes, spikeDuration);
            // Counts again instead of assuming the result: 3 spikes that became 6 show a change of
            // 3.
            ShowSpikeChange(item->Object(), SpikesOf(*item) - spikes);
            if (auto* tower = dynamic_cast<TowerBase*>(item.Get())) tower->PlayClickPowerUpFeedback();
            hasDoubled = true;
        }
        if (!hasDoubled) return;
        GameLog::LogFormat("[Skill_PuffSpikes] Execute, useTimes: {0}", UseTimes());
        // Comes after the early return, so that a fruitless cast never reaches the base class's
        // counting of uses.
        CountedSkill::Execute();
    }

private:
    // An item without spike state counts as 0, which Execute skips. The query also fills in a
    // damage figure that is not needed here.
    static std::int32_t SpikesOf(const FieldItem& item) {
        std::int32_t stack = 0, damage = 0;
        return SpikeHostQuery::TryGetState(&item.Object(), stack, damage) ? stack : 0;
    }
};
REGISTER_SKILL(Skill_PuffSpikes);

// A buff that each tower keeps for a number of its attacks, and at most until the wave is over.
class NextAttacksSkill : public CooldownSkill {
public:
    explicit NextAttacksSkill(SkillDataSO& data) : CooldownSkill(data) {
        // The dead item need not be a buffed tower, as End ignores an id that has no record.
        listeners.OnItemDead([this](FieldItem* dead) { End(dead->InstanceId()); });
    }
    void ResetResources() override {
        ActiveSkill::ResetResources();
        ClearAllEffects();
    }
    // The listeners go first, so that no death reaches End while the buffs are withdrawn. TakeFrom
    // is virtual, so this must run while the derived object is still whole; a base destructor
    // would be too late.
    void Cleanup() override {
        listeners.Clear();
        ClearAllEffects();
    }

protected:
    // Undoes what the derived class gave the tower. The record is already gone when this is
    // called, so it has to manage with the tower alone.
    virtual void TakeFrom(TowerBase& tower) = 0;

    std::vector<Ref<TowerBase>> WeaponsWithoutBuff() const {
        std::vector<Ref<TowerBase>> towers = FieldWeapons();
        std::erase_if(towers, [&](const Ref<TowerBase>& tower) {
            const AttackRegistration* held = registrations.Find(tower->InstanceId());
            // A record made for an earlier combat entity of the same tower does not count as held.
            // Such a tower is offered again, and Begin overwrites the old record.
            return !tower->CombatEntity().IsValid() || (held && held->Entity == tower->CombatEntity());
        });
        return towers;
    }
    void Begin(TowerBase& tower, std::int32_t attackCount) {
        const std::int32_t id = tower.InstanceId();
        // The callback captures the id, not the record, so it looks the record up afresh and does
        // nothing if the buff has ended.
        registrations[id] = {Ref(&tower), tower.CombatEntity(), attackCount,
                             tower.OnTowerAttack.Subscribe([this, id] { OnAttack(id); })};
        tower.PlayClickPowerUpFeedback();
    }

private:
    struct AttackRegistration {
        Ref<TowerBase> Tower;
        EntityHandle Entity;
        std::int32_t Remaining = 0;
        Subscription Callback;
    };

    void OnAttack(std::int32_t id) {
        // Counts down before comparing: with 3 attacks the third ends the buff, and a count of 0
        // or less ends it on the first.
        if (AttackRegistration* held = registrations.Find(id); held && --held->Remaining <= 0) End(id);
    }
    void End(std::int32_t id) {
        const AttackRegistration* held = registrations.Find(id);
        if (!held) return;
        // Copied because held points into the map and is invalid after Remove. The record goes
        // before TakeFrom runs, so a nested call to End for this id finds nothing to undo twice.
        const Ref<TowerBase> tower = held->Tower;
        registrations.Remove(id);
        if (tower) TakeFrom(*tower);
    }
    void ClearAllEffects() {
        CombatCleanupBatch batch;
        // The map is emptied before the first TakeFrom, so nothing called from there can find a
        // half-cleared record. Failures are raised after the loop, once all towers have had their
        // turn.
        for (const auto& entry : std::exchange(registrations, {}))
            if (const Ref<TowerBase>& tower = entry.second.Tower) batch.Run([&] { TakeFrom(*tower); });
        batch.ThrowIfFailed();
    }

    OrderedMap<std::int32_t, AttackRegistration> registrations;
    SkillListeners listeners;
};

// All weapons fire twice their shots.
class Skill_DoublePop : public NextAttacksSkill {
public:
    using NextAttacksSkill::Execute;
    using NextAttacksSkill::NextAttacksSkill;
    void Execute() override {
        if (!CheckCanExecute()) return;
        NextAttacksSkill::Execute();
        for (const Ref<TowerBase>& tower : WeaponsWithoutBuff())
            if (tower) ApplyDoublePopToTower(*tower);
    }

private:
    void ApplyDoublePopToTower(TowerBase& tower) {
        Begin(tower, ToInt32(Value(0, 1)));
        // Adding the number already there doubles it: 2 read plus 2 added makes 4. Towers still
        // buffed are left out by WeaponsWithoutBuff; otherwise a recast would read 4 and add 4.
        projectiles.Set(tower, std::max(0.0f, tower.ReadPropertyValue(EUnitProperty::BulletNum)));
        BondEffects::ApplyTwinFireworksToTower(&tower);
    }
    void TakeFrom(TowerBase& tower) override { projectiles.Remove(tower); }

    UnitBonusSet projectiles{"Skill.DoublePop.Projectiles", EUnitProperty::BulletNum,
                             EPropertyBonusType::AddValue};
};
REGISTER_SKILL(Skill_DoublePop);

// The next attack of a few weapons, drawn by lot, executes what it hits.
class Skill_LuckyBall : public NextAttacksSkill {
public:
    using NextAttacksSkill::Execute;
    using NextAttacksSkill::NextAttacksSkill;
    void Execute() override {
        // Gathered before the check, so that a cast without a fitting weapon returns ahead of the
        // base Execute.
        std::vector<Ref<TowerBase>> candidates = WeaponsWithoutBuff();
        // A trap strikes without a shot that could carry it, and a pledged gun has none.
        std::erase_if(candidates, [](const Ref<TowerBase>& tower) {
            return !tower->Data()->IsGun() || tower->IsMortgaged();
        });
        if (!CheckCanExecute() || candidates.empty()) return;
        NextAttacksSkill::Execute();
        // Shuffling and then keeping the front of the list draws weapons without repeats.
        Random::Shared().Shuffle(candidates);
        const auto weaponCount = static_cast<std::size_t>(Count(std::trunc(Value(0, 1))));
        // Taking the smaller number keeps resize from padding the list with empty references: 2
        // candidates and a count of 3 leave both.
        candidates.resize(std::min(candidates.size(), weaponCount));
        for (const Ref<TowerBase>& tower : candidates)
            if (tower) ApplyExecuteEffect(*tower);
    }

private:
    static constexpr std::string_view GE_ID = "GE_LuckyBall_Execute";

    // Granting and withdrawing share one rule id, so setting 0 replaces the earlier 100. A tower
    // without the projectile service is passed over.
    static void SetExecuteChance(TowerBase& tower, float percent) {
        if (auto* rules = tower.PassiveSkillProjectiles()) rules->Set(&tower, GE_ID, 0, 0, 0, percent);
    }
    void ApplyExecuteEffect(TowerBase& tower) {
        SetExecuteChance(tower, 100);
        // With a count of 1 the next attack brings it to 0, and End calls TakeFrom, which resets
        // the chance.
        Begin(tower, 1);
        GameLog::LogInfo("[Skill_LuckyBall] Applied to " + tower.Object().Name());
    }
    void TakeFrom(TowerBase& tower) override {
        SetExecuteChance(tower, 0);
        GameLog::LogInfo("[Skill_LuckyBall] Removed from " + tower.Object().Name());
    }
};
REGISTER_SKILL(Skill_LuckyBall);

// For a while lasers bounce without end.
class Skill_InfinityMirror : public CountedSkill {
public:
    explicit Skill_InfinityMirror(SkillDataSO& data) : CountedSkill(data) {
        listeners.OnPeace(&NewMetaSkillRuntime::ClearInfinityMirror);
    }
    // A record with only one value gives the uses.
    void UpdateValues() override {
        // With two or more values the first is the duration and the second the uses: 5 and 2 mean
        // 5 seconds, twice per wave. A lone 2 means 3 seconds, twice per wave.
        duration = SkillData()->SkillAttributeConfigs.size() > 1 ? Value(0) : 3;
        SetUsesPerWave(static_cast<float>(Count(Value(1, Value(0, 1)), 1)));
    }
    using CountedSkill::Execute;
    void Execute() override {
        if (!CheckCanExecute()) return;
        NewMetaSkillRuntime::ActivateInfinityMirror(duration);
        CountedSkill::Execute();
    }
    void Cleanup() override {
        listeners.Clear();
        // The effect lives in the runtime, not in this object, so it has to be ended explicitly
        // when the skill goes.
        NewMetaSkillRuntime::ClearInfinityMirror();
    }

private:
    float duration = 0;
    SkillListeners listeners;
};
REGISTER_SKILL(Skill_InfinityMirror);

// Explosions are wider. A cast while they are adds to the time.
class Skill_Pepper : public ActiveSkill {
public:
    explicit Skill_Pepper(SkillDataSO& data) : ActiveSkill(data) {
        listeners.OnPeace([this] { ClearEffect(); });
    }
    using ActiveSkill::Execute;
    void Execute() override {
        if (!CheckCanExecute()) return;
        SetActiveBonus(std::max(0.0f, Value(0, 0.6f)));
        // Extends from the later of the old end and now. A cast at 10 ends at 14, another at 12
        // moves that to 18, while one at 20 starts afresh and ends at 24.
        activeEndTime = std::max(activeEndTime, Helpers::Now()) + Duration;
        ActiveSkill::Execute();
    }
    void LogicUpdate() override {
        ActiveSkill::LogicUpdate();
        // An end time of 0 means that no effect is running, so an idle skill does not clear again
        // on each update.
        if (activeEndTime > 0 && Helpers::Now() >= activeEndTime) ClearEffect();
    }
    void Cleanup() override {
        listeners.Clear();
        ClearEffect();
    }

private:
    static constexpr float Duration = 4;

    // The radius total is held by Skill_Firework, so just the difference is sent: 0.6 on the first
    // cast, 0 on a recast with the same value, -0.6 on clearing. Calling it again with the same
    // bonus changes nothing.
    void SetActiveBonus(float bonus) {
        Skill_Firework::AddTemporaryRadiusBonus(bonus - std::exchange(activeBonus, bonus));
    }
    void ClearEffect() {
        SetActiveBonus(0);
        activeEndTime = 0;
    }

    float activeBonus = 0, activeEndTime = 0;
    SkillListeners listeners;
};
REGISTER_SKILL(Skill_Pepper);

}  // namespace
}  // namespace game::skill_kit
