// The runtimes of the bonds. Most only mark their bond as active for the rules that ask.

#include "combat/statuses/damage_negation_service.h"
#include "combat/statuses/spike_target_registry.h"
#include "economy/virtual_coin_manager.h"
#include "engine/base/exact_math.h"
#include "field/bullets/bullet_runtime.h"
#include "field/bullets/bullet_runtime_spawn_utility.h"
#include "mechanics/towers/guard_phantom_service.h"
#include "mechanics/towers/guard_tower_rules.h"
#include "run/modes/survivor_held_weapon_view.h"
#include "run/modes/survivor_weapon_slot.h"
#include "skills/bonds/bond_kit.h"
#include "skills/bonds/skill_bond_data.h"
#include "skills/bonds/skill_bond_thaw_verdict.h"
#include "skills/catalogue/skill_dice.h"
#include "skills/catalogue/skill_gravity_grenade.h"
#include "skills/companions/compound_eye_temporary_view.h"
#include "skills/loot/fate_choice_selection_panel.h"
#include "skills/services/timed_skill_service.h"

#include <numbers>

namespace game {

using namespace skill_kit;

namespace {

// Bonds that need no code of their own here, so each name gets the plain SkillBondRuntime. The
// bonds with a class below are not in this list.
constexpr std::string_view kMarkerClasses[] = {
    "SkillBond_ThornRush",       "SkillBond_WindCourier",  "SkillBond_CrushRoller",
    "SkillBond_HeavyThorns",     "SkillBond_LinkedAid",    "SkillBond_InvisibleWall",
    "SkillBond_FieldRepair",     "SkillBond_ToxicAir",     "SkillBond_OiledClock",
    "SkillBond_SonicLock",       "SkillBond_RustEdge",     "SkillBond_TwinFireworks",
    "SkillBond_BarbedArmor",     "SkillBond_ArmorBond",    "SkillBond_MagneticShell",
    "SkillBond_SilverReach",     "SkillBond_SaltedSpines", "SkillBond_TrashBomb",
    "SkillBond_TrashStay",       "SkillBond_FrostVerdict", "SkillBond_MoltenCollapse",
    "SkillBond_ToxicDrag",       "SkillBond_AcidFlood",    "SkillBond_AbsoluteZero",
    "SkillBond_Meltwater",       "SkillBond_ThornBloom",   "SkillBond_FruitAid",
    "SkillBond_MassLock",        "SkillBond_BackupBlast",  "SkillBond_AlmsTrade",
    "SkillBond_GildedTuning",    "SkillBond_MoonFlock",    "SkillBond_EndlessRefraction",
    "SkillBond_MirrorReinforce", "SkillBond_FruitGust",    "SkillBond_Saltstorm",
    "SkillBond_ScrapClaim",      "SkillBond_ManaPuppet",   "SkillBond_Saltblade",
    "SkillBond_ChaliceLink",     "SkillBond_AceAirspace",  "SkillBond_KaleidoRail",
    "SkillBond_ClownSpikes"};

// Runs before main, as the initializer of a constant that nothing reads. The search serves as a
// loop and goes on only while AddRuntimeClass returns true.
[[maybe_unused]] const bool registered = std::ranges::all_of(kMarkerClasses, [](std::string_view name) {
    return Bonds::AddRuntimeClass(
        name, [](SkillBondDataSO& data) { return std::make_shared<SkillBondRuntime>(data); });
});

class SkillBond_FateChoice final : public SkillBondRuntime {
public:
    using SkillBondRuntime::SkillBondRuntime;
    void Cleanup() override {
        // Both may outlast the bond: a confirmation that is still open, and the lock on the dice,
        // if the player owns them.
        FateChoiceSelectionPanel::CancelActiveConfirmation();
        if (auto* dice = Owned<Skill_Dice>("S_Dice")) dice->ClearBondLock();
    }
};
REGISTER_SKILL_BOND(SkillBond_FateChoice);

// While coal burns, the coins in the purse add to the attack of the weapons.
class SkillBond_GildedFire final : public SkillBondRuntime {
public:
    using SkillBondRuntime::SkillBondRuntime;
    void OnCoalUsed(float duration, SceneObject*) override {
        if (duration <= 0) return;
        // Empties the set of affected towers too, so that ApplyToCurrentWeapons takes each of them
        // for new and gives it the bonus worked out below.
        RemoveAllEffects();
        // Only full steps count: 57 coins at 10 a step and 5 percent each give 5 steps and 25
        // percent. A step is at least 1 coin, which rules out a division by zero.
        const std::int32_t steps = VirtualCoinManager::EffectiveCoin() / kBond.Whole(0, 10, 1);
        const float bonusPerStep = kBond.Number(1, 5);
        activeBonusPercent = bonusPerStep * static_cast<float>(steps);
        // More coal adds to the time that is left. At 10, with the fire lasting until 14, another
        // 6 seconds make it 20; with no fire burning they make it 16.
        activeUntil = std::max(activeUntil, Helpers::Now()) + duration;
        ApplyToCurrentWeapons();
    }
    void LogicUpdate() override {
        // 0 stands for no fire, as ClearActiveState leaves it.
        if (activeUntil <= 0) return;
        if (Helpers::Now() >= activeUntil) return ClearActiveState();
        ApplyToCurrentWeapons();
    }
    void Cleanup() override { ClearActiveState(); }

private:
    static constexpr Bond kBond{"B_GildedFire"};

    // Also to those that have come since, for the time that is left.
    void ApplyToCurrentWeapons() {
        const float left = activeUntil - Helpers::Now();
        if (left <= 0 || activeBonusPercent <= 0) return;
        // A tower gets the buff when it is new to the set or has lost the buff since. The others
        // are passed over, so an update does not renew what they have. Removing before applying
        // keeps two buffs from adding up.
        for (const Ref<TowerBase>& tower : TowerSnapshot(&IsFieldWeapon))
            if (TimedSkillService* buffs = tower->TimedSkills();
                buffs && (affectedTowers.Add(tower) || !buffs->HasGildedFire(tower.Get()))) {
                buffs->RemoveGildedFire(tower.Get());
                buffs->ApplyGildedFireTimedBuff(tower.Get(), activeBonusPercent, left);
            }
    }
    void ClearActiveState() {
        RemoveAllEffects();
        activeUntil = activeBonusPercent = 0;
    }
    void RemoveAllEffects() {
        // The set is emptied before the loop begins. Towers in it may be gone by now, hence the
        // check.
        for (const Ref<TowerBase>& tower : std::exchange(affectedTowers, {}))
            if (tower && tower->TimedSkills()) tower->TimedSkills()->RemoveGildedFire(tower.Get());
    }

    OrderedSet<Ref<TowerBase>> affectedTowers;
    float activeUntil = 0, activeBonusPercent = 0;
};
REGISTER_SKILL_BOND(SkillBond_GildedFire);

// Makes the hits of a wave's spikes count as those of spikes, which other bonds add to.
class SkillBondSpikeWaveProjectileRule final : public IBulletRuntimeEffect {
public:
    void OnSpawn(BulletRuntime& bullet, BulletWorld&) override {
        bullet.HitRules.Add({.Type = ProjectileHitRuleType::SkillBondSpikeWave});
    }
};

// Walls that shrug off enough hits fire their spikes in rings.
class SkillBond_SpikeWave final : public SkillBondRuntime {
public:
    using SkillBondRuntime::SkillBondRuntime;
    void LogicUpdate() override {
        // Forgets the waiting times, so that each wall may fire at once in the next fight.
        if (!Helpers::IsInCombat()) return nextTriggerTimeByTower.clear();
        const TowerSnapshot activeWallTowers(&IsFieldWall);
        for (const Ref<TowerBase>& wall : activeWallTowers) {
            // The measured immunity is capped at 50, so the threshold is capped as well; a bond
            // that asked for 60 could otherwise never fire. A wall without an entry reads as time
            // 0 and need not wait.
            std::int32_t stack = 0, damage = 0;
            if (!wall ||
                GetCurrentDamageImmunityPercent(wall->Object()) <
                    std::min(kBond.Number(0, 50), kMostImmunity) ||
                !SpikeHostQuery::TryGetState(&wall->Object(), stack, damage) || damage < 1 ||
                nextTriggerTimeByTower[wall] > Helpers::Now())
                continue;
            // The wait begins only if a spike was really spawned; otherwise the next update tries
            // again. It lasts at least 0.05 seconds, even if the bond's number is 0.
            if (EmitSpikeWave(*wall, damage, kBond.Whole(2, 8, 1)))
                nextTriggerTimeByTower[wall] = Helpers::Now() + std::max(0.05f, kBond.Number(1, 1));
        }
    }

private:
    static constexpr Bond kBond{"B_SpikeWave"};
    static constexpr float kMostImmunity = 50, kSpikeSpeed = 4.5f;

    static float GetCurrentDamageImmunityPercent(const SceneObject& wall) {
        // The first chance is in percent and the second a share of 1, so 20 and 0.15 add up to 35.
        return Clamp(DamageNegationRules::GetDamageNegateChance(&wall) +
                         100 * DamageNegationRules::GetSandbagChance(&wall),
                     0.0f, kMostImmunity);
    }
    bool EmitSpikeWave(TowerBase& tower, std::int32_t damage, std::int32_t count) {
        if (!spikeTemplate) spikeTemplate = Load<SceneObject>("Prefabs/Bullet/SpikeNeedle Rain_Bullet");
        bool hasFired = false;
        for (std::int32_t i = 0; spikeTemplate && i < count; ++i) {
            BulletInfo shot;
            shot.standPoint = UnitStandPoint::Gun;
            shot.speed = kSpikeSpeed;
            shot.damage = damage;
            shot.sourceID = tower.ContentId();
            shot.sourceObj = &tower.Object();
            shot.CriHitDamage = 1;
            // Spreads the spikes evenly over the circle, beginning along the x axis: with 8 they
            // are 45 degrees apart.
            const float angle =
                2 * std::numbers::pi_v<float> * static_cast<float>(i) / static_cast<float>(count);
            BulletRuntimeSpawnOptions spike;
            spike.BulletObjectTemplate = spikeTemplate.Get();
            spike.BulletInfo = &shot;
            spike.SourceObject = &tower.Object();
            spike.SourceTower = &tower;
            spike.SpawnPosition = tower.Transform().Position();
            spike.Direction = {exact::Cos(angle), exact::Sin(angle)};
            spike.RootScale = Vector3::One();
            spike.OverrideRootScale = spike.SkipProjectileBuilding = true;
            spike.VisualSprite = Data()->RuntimeEffectSprite.Get();
            spike.OverrideVisualSprite = spike.VisualSprite != nullptr;
            // All spikes share this one object, so the rule must keep no state of its own for a
            // bullet.
            spike.ExtraRuntimeEffect = projectileRule;
            if (BulletRuntimeSpawnUtility::Spawn(spike)) hasFired = true;
        }
        return hasFired;
    }

    OrderedMap<Ref<TowerBase>, float> nextTriggerTimeByTower;
    Ref<SceneObject> spikeTemplate;
    BulletEffectPtr projectileRule = std::make_shared<SkillBondSpikeWaveProjectileRule>();
};
REGISTER_SKILL_BOND(SkillBond_SpikeWave);

// The phantom of a guard ends in the implosion of a gravity grenade.
class SkillBond_GravityPuppet final : public SkillBondRuntime {
public:
    using SkillBondRuntime::SkillBondRuntime;
    void Activate() override {
        if (!GuardPhantoms()) return;
        GuardPhantomRegistry::Spawners spawners;
        GuardPhantoms()->AppendAllServices(spawners);
        std::vector<GuardShadowPhantomSnapshot> alive;
        for (const auto& spawner : spawners) spawner->AppendActivePhantoms(alive);
        // Phantoms that stood before the bond became active are taken over with their place but
        // without a visual, so LogicUpdate leaves that place as it is.
        for (const GuardShadowPhantomSnapshot& phantom : alive)
            phantomRecords[phantom.InstanceId] = {{}, {phantom.Position.x, phantom.Position.y, 0}};
        subscriptions += GuardPhantoms()->PhantomCreated.Subscribe(
            [this](GuardPhantomService*, TowerBase*, std::int32_t id, SceneObject* visual) {
                if (visual) phantomRecords[id] = {visual, visual->Transform().Position()};
            });
        subscriptions += GuardPhantoms()->PhantomExpired.Subscribe(
            [this](GuardPhantomService*, TowerBase* tower, std::int32_t id, float) { Burst(tower, id); });
    }
    void LogicUpdate() override {
        if (!Helpers::IsInCombat()) phantomRecords.clear();
        // Follows the visuals while they exist. Once one is gone, its last place stays in the
        // record for Burst.
        for (auto&& [id, record] : phantomRecords)
            if (record.VisualRoot) record.Position = record.VisualRoot->Transform().Position();
    }
    // The handlers hold this, so they must not outlive the runtime.
    void Cleanup() override { subscriptions.Clear(); }

private:
    struct PhantomRecord {
        Ref<SceneObject> VisualRoot;
        Vector3 Position;
    };

    void Burst(TowerBase* tower, std::int32_t id) {
        auto* grenade = Owned<Skill_GravityGrenade>("S_GravityGrenade");
        if (!grenade || !Helpers::IsGuardTower(tower) || tower->IsDead()) return;
        const PhantomRecord* record = phantomRecords.Find(id);
        // The place is copied before the record it comes from is removed. A phantom without a
        // record bursts at its tower.
        const Vector3 center = record ? record->Position : tower->Transform().Position();
        phantomRecords.Remove(id);
        grenade->TriggerBondPhantomExplosion(tower, center, Bond{"B_GravityPuppet"}.Number(0, 100));
    }

    OrderedMap<std::int32_t, PhantomRecord> phantomRecords;
    SubscriptionBag subscriptions;
};
REGISTER_SKILL_BOND(SkillBond_GravityPuppet);

// Shots begin at the muzzle of a survivor's gun, and must still have the eyes before them.
float LeastOrbitRadius(const PlayerController* player) {
    constexpr float kEyeRadius = 0.45f;
    const SurvivorWeaponSlot* hands = player ? SurvivorWeaponSlot::Current() : nullptr;
    const TowerBase* gun = hands ? hands->HeldTower() : nullptr;
    const auto* view = gun ? gun->TryGet<SurvivorHeldWeaponView>() : nullptr;
    // With the muzzle 1.2 from the player's centre the eyes keep at least 1.65 away. Without a
    // held gun in view, 0 leaves their own radius as it is.
    return view ? Distance(view->MuzzlePosition().XY(), player->VisualCenterPosition().XY()) + kEyeRadius : 0;
}

// The compound eyes circle the princess, evenly spread.
class SkillBond_CompoundStorm final : public SkillBondRuntime {
public:
    using SkillBondRuntime::SkillBondRuntime;
    void LogicUpdate() override {
        std::vector<CompoundEyeTemporaryView*> eyes = World::Current().FindAll<CompoundEyeTemporaryView>();
        // Eyes that take no part in the orbit are released from it and get no place in the ring,
        // so they leave no gap.
        std::erase_if(eyes, [](CompoundEyeTemporaryView* eye) {
            if (!eye->IsOrbitDistributionActive()) eye->ClearOrbit();
            return !eye->IsOrbitDistributionActive();
        });
        // A fixed order keeps each eye at its place in the ring from one update to the next.
        std::ranges::sort(eyes, {}, &Tracked::InstanceId);
        PlayerController* player = PlayerController::MainPlayer();
        for (std::size_t i = 0; i < eyes.size(); ++i) {
            if (player && !eyes[i]->IsOrbiting()) eyes[i]->PlayOrbitEnterAnimation();
            // The radius only grows here, and does not shrink again when the gun is put away.
            eyes[i]->orbitRadius = std::max(eyes[i]->orbitRadius, LeastOrbitRadius(player));
            // Four eyes get the angles 0, 90, 180 and 270 degrees. They share one start time,
            // which keeps these distances while they circle.
            eyes[i]->ConfigureOrbit(
                player, Bond{"B_CompoundStorm"}.Number(0, 1.5f),
                2 * std::numbers::pi_v<float> * static_cast<float>(i) / static_cast<float>(eyes.size()),
                orbitStartTime);
        }
    }
    void Cleanup() override {
        for (auto* eye : World::Current().FindAll<CompoundEyeTemporaryView>()) eye->ClearOrbit();
    }

private:
    float orbitStartTime = Helpers::Now();
};
REGISTER_SKILL_BOND(SkillBond_CompoundStorm);

// In percent.
OrderedMap<Ref<TowerBase>, float> newExecuteChances;

}  // namespace

REGISTER_SKILL_BOND(SkillBond_ThawVerdict);

void SkillBond_ThawVerdict::LogicUpdate() {
    // The table is built anew in each update, so a tower that is no longer touched loses its
    // chance. Outside of combat it stays empty.
    newExecuteChances.clear();
    const float chance = std::min(Bond{"B_ThawVerdict"}.Number(0, 5), 100.0f);
    if (!Helpers::IsInCombat() || chance <= 0) return;
    for (const Ref<FieldItem>& item : TouchSnapshot())
        if (auto* tower = dynamic_cast<TowerBase*>(item.Get()); GuardTowerRules::IsLinkableWeaponTower(tower))
            newExecuteChances[Ref(tower)] = chance;
}

void SkillBond_ThawVerdict::Cleanup() {
    // The table belongs to the file and not to the runtime, so it would outlive the bond with its
    // last chances.
    newExecuteChances.clear();
}

void SkillBond_ThawVerdict::AppendNewHitRules(TowerBase* sourceTower,
                                              std::vector<ProjectileHitRuleSpec>& rules) {
    // Relies on the table of the latest LogicUpdate. A tower that is not in it gets no rule, and
    // the rules already in the list stay.
    const float* chance = newExecuteChances.Find(Ref(sourceTower));
    if (!chance) return;
    ProjectileHitRuleSpec& rule = rules.emplace_back();
    rule.Type = ProjectileHitRuleType::ExecuteOnFrozenByChance;
    rule.Chance = *chance;
}

}  // namespace game
