#pragma once

#include "combat/unit_state/contributions/attribute_contribution_binding.h"
#include "combat/unit_state/values/attribute_source.h"
#include "engine/base/numbers.h"
#include "engine/base/scratch_list.h"
#include "field/bullets/bullet_info.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/gene_base.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_base.h"
#include "run/loop/level_manager.h"
#include "skills/bonds/skill_bond_combat_effects.h"
#include "skills/bonds/skill_bond_runtime_service.h"
#include "skills/new_meta_skill_helpers.h"
#include "skills/skill_interfaces.h"
#include "skills/skill_manager.h"
#include "skills/skill_registry.h"
#include "skills/skill_utils.h"

// What the files of the catalogue build their skills from.
namespace game::skill_kit {

using Helpers = NewMetaSkillHelpers;
using Bonds = SkillBondRuntimeService;
using BondEffects = SkillBondCombatEffects;

float FrameSeconds();
// A chance of 1 never fails.
bool Rolls(float chance);
// From the x axis, against the clock.
float DegreesOf(Vector2 direction);
// For the log.
std::string Describe(Vector3 position);
// Rounded half to even, and never below `least`.
inline std::int32_t Count(float value, std::int32_t least = 0) {
    return std::max(least, RoundToInt(value));
}

// Living towers on the grid, without the dragon; and those of them that are walls, or are none.
std::vector<Ref<TowerBase>> FieldTowers();
std::vector<Ref<TowerBase>> FieldWalls();
std::vector<Ref<TowerBase>> FieldWeapons();
bool IsFieldTower(const TowerBase* tower);
bool IsFieldWall(const TowerBase* tower);
bool IsFieldWeapon(const TowerBase* tower);
// The same lists for work that runs in every frame. They are copies too, in borrowed storage.
struct TowerSnapshot : ScratchList<Ref<TowerBase>> {
    // The living towers that pass; without a test all of them, the dragon too.
    explicit TowerSnapshot(bool (*pass)(const TowerBase*) = nullptr);
};
struct FieldItemSnapshot : ScratchList<Ref<FieldItem>> {
    FieldItemSnapshot();
};
struct TouchSnapshot : ScratchList<Ref<FieldItem>> {
    TouchSnapshot();
};
struct EnemySnapshot : ScratchList<Ref<EnemyBase>> {
    EnemySnapshot();
};

// The living towers and genes that share an edge with the item, without the dragon.
std::vector<FieldItem*> NeighboursOf(const FieldItem& item);
// Among its present tags or those of its record.
bool Carries(const FieldItem& item, EItemTag tag);

// The living towers and genes that the player has placed, and the dragon.
std::vector<Ref<FieldItem>> PlacedItems();
// The towers and genes that the princess touches, the dragon among them; each once.
std::vector<Ref<FieldItem>> TouchedItems();
std::vector<Ref<EnemyBase>> EnemiesAroundPlayer(float radius);
std::vector<Ref<EnemyBase>> EnemiesInCircle(Vector2 center, float radius);
std::vector<Ref<EnemyBase>> EnemiesInBox(Vector2 center, Vector2 size, float degrees);
SceneObject* PlayerObject();

// Null unless the player owns the skill and it is of this class.
template <class T>
T* Owned(std::string_view id) {
    const SkillManager* skills = SkillManager::TryGetExisting();
    return skills ? dynamic_cast<T*>(skills->FindSkillById(id)) : nullptr;
}

SpriteRenderer* PlayerBodyRenderer();
void PlayChangeSkinFeedback();
// The open tiles on which nothing stands.
std::int32_t CountEmptyTiles();

// The numbers of an area that the princess's skill leaves.
BulletInfo PrincessShot(const Skill& skill, std::int32_t damage, DamageType type);
// Takes this share of what health the enemy has left, unless it is a boss. False when that is nothing.
bool TakeShareOfHealth(const Skill& skill, EnemyBase& enemy, float share, DamageType type);
// By no more than it lacks, as some guns live on what is too much. True when that has helped.
bool HealFully(FieldItem& item);
// By what the bond of the blasts multiplies them.
float BackupBlastFactor();
// What every unit weighs more is the sum over the skills that add to it.
void SetWeightOfAllUnits(std::string_view skillClass, float weight);
// Adds to a count, and takes out as many whole steps as it holds then.
std::int32_t TakeSteps(std::int32_t& progress, std::int32_t amount, std::int32_t step);
void DestroyAll(std::vector<Ref<SceneObject>>& objects);

// For what a skill gives to a unit for good.
AttributeSourceIdentityPtr RunSource(const Skill& skill, std::string_view ruleId,
                                     std::string_view instanceKey);
void ShowSpikeChange(SceneObject& unit, std::int32_t change);

// Raises the flag now, and whenever a coating changes. The service may be null.
[[nodiscard]] Subscription FlagCoatingChanges(GameplayCoatingService* service, bool& flag);

// All that one skill listens to. Nothing is heard after Clear.
class SkillListeners : public Receiver {
public:
    ~SkillListeners() { Clear(); }

    void operator+=(Subscription subscription) { subscriptions_ += std::move(subscription); }
    void OnLevelState(std::function<void(LevelState)> handler);
    // Every level state but the combat.
    void OnPeace(std::function<void()> handler);
    void OnTrigger(ESkillTriggerType trigger, std::function<void()> handler);
    void OnPlaced(std::function<void()> handler);
    void OnEnemySpawned(std::function<void(EnemyBase*)> handler);
    // One handler for towers and genes.
    void OnItemDead(std::function<void(FieldItem*)> handler);
    // Raises the flag after a placement, a death, and a change of the level's state.
    void FlagBoardChanges(bool& flag);
    void Clear();

private:
    void TowerDied(TowerBase* tower);
    void GeneDied(GeneBase* gene);

    SubscriptionBag subscriptions_;
    std::function<void(FieldItem*)> itemDead_;
};

// One kind of bonus, with an amount of its own on each unit. A unit that was made anew has none.
class UnitBonusSet {
public:
    using Inputs = std::span<const AttributeDependencyInput>;
    using Changed = FunctionRef<void(TowerBase& tower, float change)>;

    UnitBonusSet(std::string_view ruleId, EUnitProperty property, EPropertyBonusType bonus)
        : ruleId_(ruleId), property_(property), bonus_(bonus) {}

    float Get(const EntityWithData& unit) const;
    // These answer by how much the unit's bonus has changed. 0 takes it away.
    float Set(EntityWithData& unit, float value, Inputs inputs = {});
    float Add(EntityWithData& unit, float amount) { return Set(unit, Get(unit) + amount); }
    float Remove(const EntityWithData& unit);
    // Gives each living tower what `desired` says, and takes the bonus from all others.
    void FollowTowers(FunctionRef<float(TowerBase&)> desired, Inputs inputs = {});
    void FollowTowers(FunctionRef<float(TowerBase&)> desired, Changed changed, Inputs inputs = {});
    void RemoveIf(FunctionRef<bool(EntityWithData* unit)> isStale);
    // Every bonus is taken away, also when one of them fails.
    void Clear();

private:
    struct Entry {
        Ref<EntityWithData> unit;
        // Shared, as a listener of the change may come back and drop the entry.
        std::shared_ptr<AttributeContributionBinding> binding;
    };

    std::string_view ruleId_;
    EUnitProperty property_;
    EPropertyBonusType bonus_;
    OrderedMap<std::int32_t, Entry> entries_;
    // Counts the clearings, so that a pass which one of them interrupts gives nothing more.
    std::int32_t version_ = 0;
};

// For a skill that hears of the mana that units gain.
class ManaListener : public IManaEventConsumer {
public:
    void BindManaSession(CombatSession* session) override;

protected:
    ~ManaListener() = default;
    virtual void OnManaGained(SceneObject& unit, std::int32_t amount) = 0;

private:
    Subscription mana_;
};

// Tells of each enemy that dies in combat, while it still has its statuses.
class EnemyDeathWatch {
public:
    explicit EnemyDeathWatch(std::function<void(EnemyBase&)> onDead);
    void Stop();

private:
    void Follow(EnemyBase* enemy);
    void FollowAll(bool isInCombat);

    std::function<void(EnemyBase&)> onDead_;
    OrderedMap<std::int32_t, Subscription> enemyDeadHandlers;
    SkillListeners listeners_;
};

// A skill that keeps one bonus on the towers. Any number of changes to the board cost one pass, a frame
// later.
class BoardBonusSkill : public PassiveSkill {
public:
    BoardBonusSkill(SkillDataSO& data, UnitBonusSet bonus);
    void UpdateValues() override { Execute(); }
    void LogicUpdate() override;
    using PassiveSkill::Execute;
    void Execute() override;
    void Cleanup() override;

protected:
    // The inputs are recorded with each bonus, as what it was computed from.
    void Refresh(UnitBonusSet::Inputs inputs = {});
    virtual float BonusFor(TowerBase& tower) = 0;
    virtual void ShowChange(TowerBase& /*tower*/, float /*change*/) {}

    bool refreshPending = true;
    UnitBonusSet towerSources;
    SkillListeners listeners;
};

// An active skill that a new level makes ready, and whose cooldown is told to the other skills twice.
class CooldownSkill : public ActiveSkill {
public:
    using ActiveSkill::ActiveSkill;
    void UpdateValues() override { SetCooldown(0); }
    void ConsumeResources() override {
        ActiveSkill::ConsumeResources();
        StartCooldown(CooldownSeconds());
    }

protected:
    virtual float CooldownSeconds() const { return SkillData()->SkillCastLimitValue; }
};

// An active skill whose number of uses grows with its level.
class CountedSkill : public ActiveSkill {
public:
    using ActiveSkill::ActiveSkill;
    std::int32_t UseTimesMax() const override { return ToInt32(useTimesValue); }
    void ResetResources() override;
    float UpdateUseTimesRatioUI() override;

protected:
    // Also fills the uses up.
    void SetUsesPerWave(float uses);

private:
    float useTimesValue = 0;
};

// A skill that does something after every few casts of an active skill, and keeps its count in a saved run.
class CastCountingSkill : public StandingSkill, public ICheckpointSkillProgress {
public:
    explicit CastCountingSkill(SkillDataSO& data);
    void UpdateValues() override { threshold = Count(Value(0, 3), 1); }
    void Cleanup() override { casts_.Disconnect(); }
    std::int32_t CheckpointProgress() const override { return counter; }
    void SetCheckpointProgress(std::int32_t value) override;

protected:
    virtual void OnThresholdReached() = 0;

private:
    std::int32_t threshold = 1, counter = 0;
    Subscription casts_;
};

}  // namespace game::skill_kit
