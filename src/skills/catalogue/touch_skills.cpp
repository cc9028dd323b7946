// Active skills for what the princess touches or stands near. A cast that finds nothing is free.

#include "combat/session/combat_session.h"
#include "combat/statuses/status_runtime_service.h"
#include "combat/unit_state/service/unit_state_service.h"
#include "combat/unit_state/state/unit_state.h"
#include "engine/render/material.h"
#include "field/enemies/movement/enemy_movement_controller.h"
#include "mechanics/genes/mana_resource_service.h"
#include "mechanics/towers/guard_tower_rules.h"
#include "mechanics/towers/sheep_identity.h"
#include "mechanics/towers/sheep_runtime_integration_service.h"
#include "mechanics/towers/trap_adjacency_utility.h"
#include "mechanics/weight/weight_manager.h"
#include "presentation/audio/audio_manager.h"
#include "presentation/audio/clips/clip_audio_manager.h"
#include "presentation/effects/particle_manager.h"
#include "presentation/floating_text/floating_text_manager.h"
#include "seeds/seed_manager.h"
#include "seeds/seed_world_driver.h"
#include "skills/catalogue/skill_kit.h"
#include "skills/catalogue/thaw_skills.h"
#include "skills/missing_skill_runtime.h"

namespace game::skill_kit {
namespace {

// For casts that must leave the dragon out: whatever Helpers::IsBasement recognises is dropped,
// and the rest keep their order.
std::vector<Ref<FieldItem>> TouchedWithoutDragon() {
    std::vector<Ref<FieldItem>> items = TouchedItems();
    std::erase_if(items, [](const Ref<FieldItem>& item) { return Helpers::IsBasement(item.Get()); });
    return items;
}

std::vector<Ref<TowerBase>> TouchedWeapons() {
    std::vector<Ref<TowerBase>> towers;
    // The cast yields null for an item that is no tower, so the rule has to turn null down as
    // well.
    for (const Ref<FieldItem>& item : TouchedItems())
        if (auto* tower = dynamic_cast<TowerBase*>(item.Get()); GuardTowerRules::IsLinkableWeaponTower(tower))
            towers.emplace_back(tower);
    return towers;
}

bool IsTower(const FieldItem& item) {
    return dynamic_cast<const TowerBase*>(&item) != nullptr;
}

void ShowAttack(TowerBase& tower, float change) {
    Helpers::ShowFlatStat(&tower.Object(), EUnitProperty::Atk, change);
}

void ClearAndShow(UnitBonusSet& attack) {
    // Aiming for a bonus of 0 on the towers reports what each one loses, so the loss can be shown.
    // Clear alone has no such callback, which is why it comes second.
    attack.FollowTowers([](TowerBase&) { return 0.0f; },
                        [](TowerBase& tower, float change) { ShowAttack(tower, change); });
    attack.Clear();
}

// A weapon gives all but one of its health for double attack. Each can do so once in a wave.
class Skill_CursedBlade : public CountedSkill {
public:
    explicit Skill_CursedBlade(SkillDataSO& data) : CountedSkill(data) {
        // The attack lasts until peace, while the mark that a weapon has paid is taken off in
        // ResetResources.
        listeners.OnPeace([this] { ClearAndShow(sources); });
    }
    void UpdateValues() override { SetUsesPerWave(static_cast<float>(Count(Value(0, 1), 1))); }
    void ResetResources() override {
        CountedSkill::ResetResources();
        // The marks sit in the unit states and not in this skill, so they have to be reset there
        // too. Without a session there is nothing to reset.
        if (const CombatSession* session = LevelManager::CurrentSession(); session && session->UnitStates())
            session->UnitStates()->ResetProgress(UnitProgressKind::CursedBladeUsed);
    }
    using CountedSkill::Execute;
    void Execute() override {
        if (!CheckCanExecute()) return;
        // One cast serves one weapon: the first that qualifies ends the loop. If none does, the
        // base Execute isn't reached.
        for (const Ref<TowerBase>& tower : TouchedWeapons()) {
            // With 1 health a trap would never strike again.
            if (TrapAdjacencyUtility::IsTrap(tower.Get()) || !tower->UnitState() ||
                tower->UnitState()->GetProgress(UnitProgressKind::CursedBladeUsed) != 0)
                continue;
            // Marked before anything is paid, so that the next cast passes this weapon over and
            // takes another one she touches.
            tower->UnitState()->SetProgress(UnitProgressKind::CursedBladeUsed, 1);
            // An old bonus has to go before the attack is read, or it would be doubled along with
            // the rest. A weapon of 10 with a bonus of 10 would read 20 and be given 20 more; this
            // way it reads 10 and ends at 20.
            ShowAttack(*tower, sources.Remove(*tower));
            // A weapon with 30 health pays 29. One that has only 1 left pays nothing and still
            // gets the attack.
            if (const std::int32_t price = tower->Hp() - 1; price > 0) {
                tower->SetHp(1);
                if (auto* texts = FloatingTextManager::TryGetExisting())
                    texts->ShowTowerHurtText(tower.Get(), static_cast<float>(price));
            }
            // The bonus equals the attack just read, which doubles it. A negative attack gives 0,
            // so the blade never makes a weapon weaker.
            ShowAttack(*tower,
                       sources.Set(*tower, std::max(0.0f, tower->ReadPropertyValue(EUnitProperty::Atk))));
            tower->RefreshAttackSolverRuntimeState();
            return CountedSkill::Execute();
        }
    }
    void Cleanup() override {
        listeners.Clear();
        ClearAndShow(sources);
    }

private:
    UnitBonusSet sources{"Skill.CursedBlade.Attack", EUnitProperty::Atk, EPropertyBonusType::AddValue};
    SkillListeners listeners;
};
REGISTER_SKILL(Skill_CursedBlade);

// For a while weapons gain attack from their weight. A new cast moves the bonus to those touched then.
class Skill_IronHourglass : public ActiveSkill {
public:
    explicit Skill_IronHourglass(SkillDataSO& data) : ActiveSkill(data) {
        listeners.OnPeace([this] { RemoveSources(); });
    }
    using ActiveSkill::Execute;
    void Execute() override {
        const std::vector<Ref<TowerBase>> touched = TouchedWeapons();
        if (!CheckCanExecute() || touched.empty()) return;
        // A new cast starts the full time again; what was left of the last one isn't added.
        remaining = Duration;
        sources.FollowTowers(
            [&](TowerBase& tower) {
                // Towers that aren't touched now get 0, which takes the bonus of an earlier cast
                // from them in the same pass.
                if (std::ranges::find(touched, Ref(&tower)) == touched.end()) return 0.0f;
                tower.PlayClickPowerUpFeedback();
                // A weight of 10 at a share of 0.6 adds 6 attack. The weight is read at the cast,
                // and nothing here follows it afterwards.
                return std::max(0.0f, WeightManager::GetWeight(&tower.Object()) * Value(0, 0.6f));
            },
            [](TowerBase& tower, float change) { ShowAttack(tower, change); });
        ActiveSkill::Execute();
    }
    void LogicUpdate() override {
        ActiveSkill::LogicUpdate();
        // Once the time is up this returns early, so the bonus is removed a single time and not in
        // each later frame.
        if (remaining <= 0) return;
        remaining -= FrameSeconds();
        if (remaining <= 0) RemoveSources();
    }
    void Cleanup() override {
        listeners.Clear();
        RemoveSources();
    }

private:
    static constexpr float Duration = 4;

    void RemoveSources() {
        // Peace and Cleanup come through here as well; with the time at 0, the next update has
        // nothing left to run out.
        remaining = 0;
        ClearAndShow(sources);
    }

    float remaining = 0;
    UnitBonusSet sources{"Skill.IronHourglass.Attack", EUnitProperty::Atk, EPropertyBonusType::AddValue};
    SkillListeners listeners;
};
REGISTER_SKILL(Skill_IronHourglass);

// Items grow heavier for good.
class Skill_CementBucket : public CountedSkill {
public:
    using CountedSkill::CountedSkill;
    using CountedSkill::Execute;
    void UpdateValues() override {
        SetUsesPerWave(static_cast<float>(Count(SkillData()->SkillCastLimitValue, 1)));
    }
    void Execute() override {
        const std::vector<Ref<FieldItem>> touched = TouchedWithoutDragon();
        if (!CheckCanExecute() || touched.empty()) return;
        for (const Ref<FieldItem>& item : touched) {
            UnitState* state = item ? item->UnitState() : nullptr;
            if (!state) continue;
            // Must be read before the lock is set in the next line, otherwise no application would
            // ever count as the first.
            const bool isFirst = !state->CementBucketLocked();
            state->SetCementBucketLocked(true);
            WeightManager::AddPersistentBonusWeight(
                &item->Object(), state, std::max(0.0f, Value(0, 5)),
                RunSource(*this, "Growth.CementBucket.Weight", "Permanent"));
            BondEffects::OnCementBucketApplied(&item->Object(), state, isFirst);
        }
        CountedSkill::Execute();
    }
};
REGISTER_SKILL(Skill_CementBucket);

// The ripe fruits around her grow larger and stronger.
class Skill_SunlightMirror : public ActiveSkill {
public:
    using ActiveSkill::ActiveSkill;
    using ActiveSkill::Execute;
    void Execute() override {
        const PlayerController* player = Helpers::MainPlayer();
        SeedWorldDriver* seeds = SeedWorldDriver::Current();
        if (!CheckCanExecute() || !player || !seeds) return;
        // The same bonus goes out in two forms: 0.5 becomes a factor of 1.5 and a figure of 50
        // percent.
        const float bonus = std::max(0.0f, Value(1, 0.5f));
        std::vector<SeedHandle> fruits;
        seeds->QueryReadyFruitsInRadiusNonAlloc(player->BodyPosition(), std::max(0.0f, Value(0, 4)), fruits);
        bool hasAmplified = false;
        // All fruits are tried, even after one has grown. A cast that changes none doesn't reach
        // the base Execute.
        for (const SeedHandle& fruit : fruits)
            if (seeds->TryAmplifyFruit(fruit, 1 + bonus, bonus * 100)) hasAmplified = true;
        if (hasAmplified) ActiveSkill::Execute();
    }
};
REGISTER_SKILL(Skill_SunlightMirror);

// Gives mana.
class Skill_MoonTray : public CountedSkill {
public:
    using CountedSkill::CountedSkill;
    using CountedSkill::Execute;
    void UpdateValues() override {
        SetUsesPerWave(static_cast<float>(Count(SkillData()->SkillCastLimitValue)));
    }
    void Execute() override {
        const std::int32_t manaAmount = Count(Value(0, 200));
        if (!CheckCanExecute() || manaAmount < 1) return;
        bool hasGiven = false;
        for (const Ref<FieldItem>& item : TouchedWithoutDragon()) {
            if (!item || !item->ManaResources()) continue;
            // The amount isn't shared out: three items with mana get 200 each, not 200 between
            // them.
            item->ManaResources()->AddMana(&item->Object(), manaAmount);
            hasGiven = true;
        }
        if (hasGiven) CountedSkill::Execute();
    }
};
REGISTER_SKILL(Skill_MoonTray);

// For a while all mana that is made goes to one item.
class Skill_ManaFunnel : public ActiveSkill {
public:
    // The target is kept in MissingSkillRuntime and not in this skill, so it has to be cleared
    // there, on peace as well as in Cleanup.
    explicit Skill_ManaFunnel(SkillDataSO& data) : ActiveSkill(data) { listeners.OnPeace(&EndRedirect); }
    using ActiveSkill::Execute;
    void Execute() override {
        const std::vector<Ref<FieldItem>> touched = TouchedItems();
        if (!CheckCanExecute() || touched.empty()) return;
        // Of several touched items, the first in the list gets the mana. A later cast sets a new
        // target and a new time.
        MissingSkillRuntime::SetManaFunnelTarget(&touched.front()->Object(), std::max(0.0f, Value(0, 3)));
        ActiveSkill::Execute();
    }
    void Cleanup() override {
        listeners.Clear();
        EndRedirect();
    }

private:
    static void EndRedirect() { MissingSkillRuntime::SetManaFunnelTarget(nullptr, 0); }

    SkillListeners listeners;
};
REGISTER_SKILL(Skill_ManaFunnel);

// One cast drains all armor into the jar, for free; the next pours it into one item.
class Skill_MagneticJar : public CountedSkill {
public:
    using CountedSkill::CountedSkill;
    using CountedSkill::Execute;
    void UpdateValues() override { SetUsesPerWave(std::trunc(Value(0, 1))); }
    void ResetResources() override {
        CountedSkill::ResetResources();
        // Armor that hasn't been poured out by then is lost.
        storedArmor = 0;
        lastPour = -1;
    }
    void Execute() override {
        // The jar's content decides which half runs. When that half finds nothing to do, there is
        // no feedback and no use is spent.
        if (!CheckCanExecute() || !(IsHoldingArmor() ? TryRelease() : TryAbsorb())) return;
        if (SkillManager* skills = SkillManager::TryGetExisting()) skills->PlaySkillCastFeedback();
        // Only the draining has a sound.
        if (IsHoldingArmor()) {
            // The same question now has the opposite meaning: after draining the jar is full,
            // after pouring it is empty.
            game::AudioManager::PlayOneShot("OnSkillCast");
            Burst().Begin(World::Current().Clock().UnscaledTime());
        }
        PlayBounce();
    }

private:
    bool IsHoldingArmor() const { return storedArmor > 0; }
    // Draining costs no use but needs one to be left; the use is spent on pouring. A full jar can
    // be poured without asking for one, so that stored armor is never stuck.
    bool CheckCanExecute() const override { return IsHoldingArmor() || UseTimes() > 0; }

    bool TryAbsorb() {
        // The Dice may have become a second jar, and the same press would drain what the first has poured.
        if (lastPour == Helpers::Now()) return false;
        for (const Ref<FieldItem>& item : TouchedWithoutDragon()) {
            if (!item || item->Armor() < 1) continue;
            // The sum stops at the largest number instead of wrapping, which could turn it
            // negative and make a full jar look empty.
            storedArmor = AddSaturating(storedArmor, item->Armor());
            item->SetArmor(0);
        }
        if (storedArmor > 0) GameLog::LogFormat("[Skill_MagneticJar] Absorbed {0} armor", storedArmor);
        // Stays false when no item had armor, and the cast ends without feedback.
        return storedArmor > 0;
    }
    // Towers come before genes; among them, the one with the least armor. Nothing harms a trap, so it needs
    // none.
    bool TryRelease() {
        const std::vector<Ref<FieldItem>> touched = TouchedWithoutDragon();
        if (touched.empty()) return false;
        for (const Ref<FieldItem>& item : touched)
            GameLog::LogFormat(IsTower(*item) ? "[Skill_MagneticJar] Tower Name: {0}, Armor: {1}"
                                              : "[Skill_MagneticJar] Gene Name: {0}, Armor: {1}",
                               item->Object().Name(), item->Armor());
        // Tuples compare from left to right, and false comes before true. A tower with 5 armor
        // therefore wins over a gene with 0, and a trap is chosen only when nothing else is
        // touched. Among equals the first one is taken.
        FieldItem& receiver = **std::ranges::min_element(touched, {}, [](const Ref<FieldItem>& item) {
            return std::tuple(TrapAdjacencyUtility::IsTrap(item.Get()), !IsTower(*item), item->Armor());
        });
        GameLog::LogFormat(IsTower(receiver) ? "[Skill_MagneticJar] Released {0} armor to tower {1}"
                                             : "[Skill_MagneticJar] Released {0} armor to gene {1}",
                           storedArmor, receiver.Object().Name());
        // Handing over the armor and emptying the jar is one step. It has to follow the log line,
        // which still reads the stored amount.
        receiver.AddArmor(std::exchange(storedArmor, 0));
        lastPour = Helpers::Now();
        SetUseTimes(UseTimes() - 1);
        return true;
    }

    // Shared by all jars, so that a second one sees the pour of the first. -1 means that none has
    // happened yet.
    static inline float lastPour = -1;
    std::int32_t storedArmor = 0;
};
REGISTER_SKILL(Skill_MagneticJar);

// The look of a bubble: bands of colour that drift over the item.
constexpr const char* kRainbowFragment = R"(
vec4 Shade() {
    float cover = texture(_MainTex, vUv0.xy).a * vTint.a * 0.5 * clamp(_Alpha, 0.0, 1.0);
    float place = (gl_FragCoord.x + gl_FragCoord.y) * 0.012 - uTime * 0.8;
    return vec4(0.6 + 0.4 * cos(6.2832 * (place + vec3(0.0, 0.33, 0.67))), 1.0) * cover;
}
)";

// Colour and opacity are both multiplied by the cover, so the result is premultiplied, and at most
// half opaque. The three channels are a third of a band apart and swing between 0.2 and 1, so no
// band turns black. A band repeats about every 83 pixels of x + y.
REGISTER_SHADER({.name = "Custom/RainbowGradient",
                 .properties = {{"_MainTex", Ref<Texture>()}, {"_Alpha", 1.0f}},
                 .fragment = kRainbowFragment});

// For a while items can't be hurt.
class Skill_Bubble : public CountedSkill {
public:
    using CountedSkill::CountedSkill;
    using CountedSkill::Execute;
    void UpdateValues() override { SetUsesPerWave(std::trunc(SkillData()->SkillCastLimitValue)); }
    void ResetResources() override {
        CountedSkill::ResetResources();
        // A reset also ends the bubbles that are still up, so none is carried over.
        Cleanup();
    }
    void Execute() override {
        const std::vector<Ref<FieldItem>> touched = TouchedWithoutDragon();
        if (!CheckCanExecute() || touched.empty()) return;
        const float invincibleDuration = Value(0, 6);
        for (const Ref<FieldItem>& item : touched) {
            if (StatusRuntimeService* statuses = item->StatusRuntime())
                statuses->ApplyInvincible(&item->Object(), invincibleDuration, rainbowMaterial.Get());
            // A set, so an item covered by two casts is listed once. Items without a status
            // service are listed too; Cleanup passes them over.
            _affectedTargets.Add(item);
            if (IsTower(*item))
                Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Interact_OnTowerPowerUp);
        }
        GameLog::LogFormat("[Skill_Bubble] Execute, invincibleDuration: {0}", invincibleDuration);
        CountedSkill::Execute();
    }
    void Cleanup() override {
        // The set is emptied before the loop, so a second Cleanup finds nothing to remove. An item
        // may have gone since the cast, which is why the reference is checked.
        for (const Ref<FieldItem>& item : std::exchange(_affectedTargets, {}))
            if (item && item->StatusRuntime()) item->StatusRuntime()->RemoveInvincible(&item->Object());
    }

private:
    Ref<Material> rainbowMaterial = Load<Material>("Materials/M_RainbowGradient");
    OrderedSet<Ref<FieldItem>> _affectedTargets;
};
REGISTER_SKILL(Skill_Bubble);

// Turns enemies into sheep.
class Skill_MagicBroom : public CooldownSkill {
public:
    using CooldownSkill::CooldownSkill;
    using CooldownSkill::Execute;
    void Execute() override {
        if (!CheckCanExecute()) return;
        bool hasTransformed = false;
        for (const Ref<EnemyBase>& enemy : EnemiesAroundPlayer(Value(0, 3))) {
            SheepRuntimeIntegrationService* sheep = enemy ? enemy->SheepIntegration() : nullptr;
            // An enemy that is a sheep already, or about to become one, doesn't count. Casting
            // again at the same group therefore doesn't start the cooldown.
            if (sheep && !SheepIdentity::IsActualSheep(enemy.Get()) &&
                !sheep->IsPendingSheepTransform(enemy.Get()) &&
                sheep->TryBeginSheepTransform(enemy.Get(), nullptr, {}, {}))
                hasTransformed = true;
        }
        if (!hasTransformed) return;
        CooldownSkill::Execute();
        if (ParticleManager* particles = ParticleManager::TryGetExisting())
            particles->PlayOneShot("OnMagicBroom", Helpers::MainPlayer()->BodyPosition());
    }
};
REGISTER_SKILL(Skill_MagicBroom);

// Executes frozen enemies.
class Skill_Deicer : public CooldownSkill {
public:
    using CooldownSkill::CooldownSkill;
    using CooldownSkill::Execute;
    void Execute() override {
        if (!CheckCanExecute()) return;
        const float executeRadius = Value(0, 3);
        bool hasExecuted = false;
        for (const Ref<EnemyBase>& enemy : EnemiesAroundPlayer(executeRadius)) {
            // Frozen is asked of the movement controller here, while the skills in thaw_skills.cpp
            // ask for the frozen status. An enemy without a controller is passed over.
            if (!enemy || enemy->IsDead() || !enemy->MovementController() ||
                !enemy->MovementController()->IsFrozen())
                continue;
            ExecuteEnemy(*enemy);
            hasExecuted = true;
        }
        // The cooldown starts only after at least one execution.
        if (!hasExecuted) return;
        CooldownSkill::Execute();
        GameLog::LogFormat("[Skill_Deicer] Execute, executeRadius: {0}", executeRadius);
    }

private:
    static void ExecuteEnemy(EnemyBase& enemy) {
        // Position and puddle service are read while the enemy still lives, since its object may
        // be put to other use after its death.
        const Vector3 position = enemy.Transform().Position();
        WaterPuddleService* puddles = enemy.WaterPuddles();
        // The mark must be set before the kill. Skill_Funnel consumes it when it hears of the
        // death and then skips its own roll, so the puddle asked for below is the only one from
        // that skill.
        const bool melts = BondEffects::BeginMeltwaterExecution(&enemy);
        DamageInfo hit;
        hit.damageType = DamageType::True;
        hit.sourceID = "T_Princess";
        enemy.Executed(hit);
        // The mark has done its work, and must not pass to the next enemy that gets this object.
        BondEffects::CancelMeltwaterExecution(&enemy);
        // Needs the funnel to be owned, the mark to have been set and the enemy to be really dead;
        // an enemy that survives leaves no water. This puddle isn't rolled for, and its scale is
        // 1.
        if (auto* funnel = Owned<Skill_Funnel>("S_Funnel"); funnel && melts && enemy.IsDead())
            funnel->TrySpawnMeltwaterPuddle(position, puddles);
        GameLog::LogInfo("[Skill_Deicer] 处决冰冻敌人: " + enemy.Object().Name());
    }
};
REGISTER_SKILL(Skill_Deicer);

}  // namespace
}  // namespace game::skill_kit
