// Skills for the guards.

#include "mechanics/towers/guard_combat_runtime_service.h"
#include "mechanics/towers/guard_formation_service.h"
#include "skills/catalogue/skill_kit.h"

namespace game::skill_kit {
namespace {

// Skills that turn what guards do, or how many there are, into attack, armor and phantoms. They
// gather the guards through one snapshot helper, and those that care where a guard stands ask its
// formation through another. Alarm and WarDrum poll in LogicUpdate and keep state for each guard,
// SwarmNetwork counts anew in Execute, Nest waits for the start of combat, and ShadowPet works on
// a cast. Alarm adds suppressions to a formation and must take back the ones it added; Nest only
// asks whether following is suppressed.
TowerSnapshot Guards() {
    return TowerSnapshot(&Helpers::IsGuardTower);
}

// Null stands for a missing guard as well as for one without a combat part, so callers test only
// the result.
GuardFormationService* FormationOf(const TowerBase* guard) {
    return guard && guard->GuardCombat() ? guard->GuardCombat()->TryGetGuardFormation(guard) : nullptr;
}

// A guard below half its health goes home and hits harder.
class Skill_Alarm : public StandingSkill {
public:
    using StandingSkill::StandingSkill;
    void LogicUpdate() override {
        StandingSkill::LogicUpdate();
        timer -= FrameSeconds();
        if (timer > 0) return;
        // The overshoot is not carried over: with frames of 0.15 seconds the refresh comes every
        // 0.3 seconds.
        timer = kRefreshSeconds;
        // Wanted bonus in percent, so a value of 0.5 asks for 50. A tower that is not in alarm
        // asks for 0.
        attack.FollowTowers([&](TowerBase& tower) { return IsInAlarm(tower) ? Value(0, 0.5f) * 100 : 0; },
                            [](TowerBase& tower, float change) {
                                // Only a rise is shown; the loss of the bonus passes silently.
                                if (change > 0) Helpers::ShowPercentStat(&tower, EUnitProperty::Atk, change);
                            });
        // This must come before the loop below. It drops the holds of guards that recovered or
        // changed their formation, and TryAdd then suppresses a guard only if it holds no entry
        // yet, so the additions and removals stay in balance.
        ReleaseHolds(false);
        for (const Ref<TowerBase>& guard : Guards())
            if (GuardFormationService* formation = FormationOf(guard.Get());
                formation && IsInAlarm(*guard) && holds.TryAdd(guard, Hold{guard->CombatEntity(), formation}))
                formation->AddCombatFollowSuppression(true);
    }
    // Releases even guards that are still in alarm, since no later update would do it.
    void Cleanup() override {
        ReleaseHolds(true);
        attack.Clear();
    }

private:
    static constexpr float kRefreshSeconds = 0.2f;
    // Remembers which entity and which formation got the suppression, so that it is taken back
    // from exactly these.
    struct Hold {
        EntityHandle Entity;
        // Only compared: a formation that is gone has taken its holds with it.
        const GuardFormationService* Follower = nullptr;
    };

    // The comparison is strict and in floats: with a maximum of 5, health 2 is below 2.5 and
    // counts, while 50 of 100 does not.
    static bool IsInAlarm(const TowerBase& tower) {
        return !tower.IsDead() && Helpers::IsGuardTower(&tower) &&
               static_cast<float>(tower.Hp()) < static_cast<float>(tower.MaxHp()) * 0.5f;
    }
    void ReleaseHolds(bool releasesAll) {
        // The map is emptied first and walked as a separate copy, so the holds that stay can be
        // put back during the loop.
        for (const auto& [guard, hold] : std::exchange(holds, {})) {
            GuardFormationService* formation = FormationOf(guard.Get());
            // A hold is stored only with a formation, so a guard that is gone yields null here,
            // differs from the follower and is skipped before it is dereferenced.
            if (formation != hold.Follower || guard->CombatEntity() != hold.Entity) continue;
            if (releasesAll || !IsInAlarm(*guard))
                formation->RemoveCombatFollowSuppression();
            else
                holds[guard] = hold;
        }
    }

    float timer = 0;
    UnitBonusSet attack{"Skill.Alarm.Attack", EUnitProperty::Atk, EPropertyBonusType::Percent};
    OrderedMap<Ref<TowerBase>, Hold> holds;
};
REGISTER_SKILL(Skill_Alarm);

// The way that a guard travels in a combat becomes attack.
class Skill_WarDrum : public StandingSkill {
public:
    explicit Skill_WarDrum(SkillDataSO& data) : StandingSkill(data) {
        // Peace forgets the positions too, so the way a guard makes between two combats earns
        // nothing.
        listeners.OnPeace([this] { ClearSources(); });
    }
    // The lower bound keeps the division by the step finite.
    void UpdateValues() override { distanceStep = std::max(0.1f, Value(0, 10)); }
    void LogicUpdate() override {
        StandingSkill::LogicUpdate();
        if (!Helpers::IsInCombat()) return;
        for (const Ref<TowerBase>& guard : Guards()) {
            const Vector2 position = GuardTowerRuntimeQuery::GetTowerPosition(guard.Get());
            // Only the first sighting adds an entry. It starts at the present position, so the
            // first frame measures no distance.
            states.TryAdd(guard->CombatEntity(), TravelState{position});
            TravelState& state = states[guard->CombatEntity()];
            // Sums the length of each frame's move, so walking to and fro counts in full.
            state.Distance += (position - std::exchange(state.Position, position)).Length();
            // With a step of 10 and a distance of 27 there are 2 steps, worth 10 percent, and 7
            // stays for later.
            const float steps = std::floor(state.Distance / distanceStep);
            state.Distance -= steps * distanceStep;
            if (steps >= 1) attack.Add(*guard, AttackPercentPerStep * steps);
        }
    }
    void Cleanup() override {
        listeners.Clear();
        ClearSources();
    }

private:
    static constexpr float AttackPercentPerStep = 5;
    struct TravelState {
        Vector2 Position;
        float Distance = 0;
    };

    void ClearSources() {
        states.clear();
        attack.Clear();
    }

    float distanceStep = 10;
    OrderedMap<EntityHandle, TravelState> states;
    UnitBonusSet attack{"Skill.WarDrum.TravelAttack", EUnitProperty::Atk, EPropertyBonusType::Percent};
    SkillListeners listeners;
};
REGISTER_SKILL(Skill_WarDrum);

// All guards cast their phantoms at once.
class Skill_ShadowPet : public CountedSkill {
public:
    using CountedSkill::CountedSkill;
    using CountedSkill::Execute;
    void UpdateValues() override {
        SetUsesPerWave(static_cast<float>(Count(SkillData()->SkillCastLimitValue, 1)));
    }
    void Execute() override {
        if (!CheckCanExecute()) return;
        // Without the bond there are no extra phantoms.
        const std::int32_t extra = Bonds::IsActive(kBond) ? Count(Bonds::GetAttributeValue(kBond, 0, 1)) : 0;
        bool hasSpawned = false;
        for (const Ref<TowerBase>& guard : Guards())
            if (guard && guard->GuardCombat() &&
                guard->GuardCombat()->TrySpawnGuardSkillPhantom(guard.Get(), Value(0, 6), extra))
                hasSpawned = true;
        // The base cast runs only when at least one guard made a phantom, however many did.
        if (hasSpawned) CountedSkill::Execute();
    }

private:
    static constexpr std::string_view kBond = "B_MirrorReinforce";
};
REGISTER_SKILL(Skill_ShadowPet);

// Each guard adds to the attack of all guards.
class Skill_SwarmNetwork : public BoardBonusSkill {
public:
    explicit Skill_SwarmNetwork(SkillDataSO& data)
        : BoardBonusSkill(data,
                          {"Skill.SwarmNetwork.Attack", EUnitProperty::Atk, EPropertyBonusType::Percent}) {
        // A new tower only sets the flag; the guards are counted in Execute.
        listeners.OnTrigger(ESkillTriggerType::OnTowerSpawned, [this] { refreshPending = true; });
    }

    using BoardBonusSkill::Execute;
    void Execute() override {
        const std::int32_t guards = Helpers::CountGuardTowers();
        const float bonusPerGuardPercent = Value(0, 0.05f) * 100;
        // Four guards at 0.05 make 5 * 4 = 20 percent for each guard. The number is stored before
        // Refresh because BonusFor just hands it out.
        bonus = bonusPerGuardPercent * static_cast<float>(guards);
        // The two factors of the bonus, named as the inputs it depends on.
        const AttributeDependencyInput inputs[] = {
            {{}, InternedText("Skill.SwarmNetwork.GuardCount"), 0, guards},
            {{}, InternedText("Skill.SwarmNetwork.PercentPerGuard"), 0, bonusPerGuardPercent}};
        Refresh(inputs);
    }

private:
    float BonusFor(TowerBase& tower) override { return Helpers::IsGuardTower(&tower) ? bonus : 0; }
    void ShowChange(TowerBase& tower, float change) override {
        Helpers::ShowPercentStat(&tower, EUnitProperty::Atk, change);
    }

    float bonus = 0;
};
REGISTER_SKILL(Skill_SwarmNetwork);

// Guards that stay at their post get armor when a combat begins.
class Skill_Nest : public StandingSkill {
public:
    explicit Skill_Nest(SkillDataSO& data) : StandingSkill(data) {
        if (LevelManager* level = LevelManager::TryGetExisting())
            combatStart = level->OnCombatStart.Subscribe([this] { OnCombatStart(); });
    }
    void Cleanup() override { combatStart.Disconnect(); }

private:
    void OnCombatStart() const {
        // An amount of zero or less gives no armor to anyone.
        const std::int32_t armorAmount = Count(Value(0, 3));
        for (const Ref<TowerBase>& guard : Guards())
            if (const GuardFormationService* formation = FormationOf(guard.Get());
                armorAmount > 0 && formation && formation->IsCombatFollowSuppressed())
                guard->AddArmor(armorAmount);
    }

    // The handler captures this skill, so Cleanup has to disconnect it.
    Subscription combatStart;
};
REGISTER_SKILL(Skill_Nest);

}  // namespace
}  // namespace game::skill_kit
