// The weapon skills that act in combat.

#include "core/events/events_manager.h"
#include "core/logging/game_log.h"
#include "economy/combinable_unit.h"
#include "economy/combination_manager.h"
#include "engine/base/random.h"
#include "engine/content/assets.h"
#include "engine/scene/process_hooks.h"
#include "field/entities/tower_attack_solver_bullet.h"
#include "field/entities/tower_base.h"
#include "mechanics/links/connector_runtime_service.h"
#include "mechanics/towers/guard_tower_rules.h"
#include "player/gameplay_player_controller.h"
#include "player/projector_phantom_controller.h"
#include "player/weapon_skill_artificial_heart.h"
#include "run/loop/level_manager.h"
#include "run/modes/survivor_weapon_slot.h"
#include "run/waves/spawn_manager.h"
#include "skills/extra_bullet_decorator.h"
#include "skills/focus_lens_temporary_controller.h"
#include "skills/new_meta_skill_helpers.h"
#include "skills/skill_event_manager.h"
#include "skills/skill_interfaces.h"

namespace game {

namespace {

// Heart skills between construction and their first Cleanup. As a count rather than a flag, it
// keeps basement repairs allowed when one of two instances ends.
std::int32_t activeSkillCount = 0;
REGISTER_HOOK(ProcessStage::Reset, "WeaponSkill_ArtificialHeart", [] { activeSkillCount = 0; });

double GameTime() {
    const LevelManager* level = LevelManager::TryGetExisting();
    // Without a level the time is 0, which is not below an end time of 0, so no heart bonus runs.
    return level ? level->Clock().Time() : 0;
}

// ---- copier

using WeaponSkillCopierExtraBulletDecorator = ExtraBulletDecorator<class WeaponSkill_Copier>;

// Each attack of a tower may fire one projectile more.
class WeaponSkill_Copier final : public WeaponSkillRuntime {
public:
    WeaponSkill_Copier(WeaponSkillDataSO& data, std::int32_t level)
        : WeaponSkillRuntime(data, level), extraBulletChance_(Chance(0)) {
        SkillEventManager::OnSkillTriggered.Add(this, &WeaponSkill_Copier::OnSkillTriggered);
        EventsManager::AddEventListening<EventType::T1_OnTowerDead>(this, &WeaponSkill_Copier::OnTowerDead);
        // Towers that already stand are equipped at once; later ones follow when the spawn trigger
        // fires.
        RefreshTrackedSolvers();
    }

    void LogicUpdate() override {
        // This just lets go of solvers whose object was switched off. New towers are not looked
        // for here.
        Untrack([](const TowerAttackSolver_Bullet& solver) { return !solver.Object().IsActive(); });
    }

    void Cleanup() override {
        SkillEventManager::OnSkillTriggered.Remove(this, &WeaponSkill_Copier::OnSkillTriggered);
        EventsManager::RemoveEvent<EventType::T1_OnTowerDead>(this, &WeaponSkill_Copier::OnTowerDead);
        // Matches each solver still tracked, so no tower keeps the extra projectile after the
        // skill ends.
        Untrack([](const TowerAttackSolver_Bullet&) { return true; });
    }

private:
    struct TrackedModifier {
        Ref<TowerAttackSolver_Bullet> solver;
        // Removal from the solver goes by this ID, so it is kept beside the solver.
        std::string modifierId;
    };

    // Solvers that are gone are forgotten on the way.
    void Untrack(FunctionRef<bool(const TowerAttackSolver_Bullet&)> isMeant) {
        std::erase_if(trackedModifiers_, [&](const TrackedModifier& tracked) {
            // An entry stays only if its solver still exists and isn't meant. For the others the
            // modifier is taken off while the solver can still be reached, and then the entry is
            // erased.
            if (tracked.solver && !isMeant(*tracked.solver)) return false;
            if (tracked.solver) tracked.solver->RemoveModifierByID(tracked.modifierId);
            return true;
        });
    }

    void OnTowerDead(TowerBase* tower) {
        Untrack([&](const TowerAttackSolver_Bullet& solver) {
            // For a null tower nothing matches, and the call merely drops the solvers that are
            // gone.
            return tower && tower->attackSolver.Get() == &solver;
        });
    }

    void OnSkillTriggered(ESkillTriggerType trigger) {
        if (trigger == ESkillTriggerType::OnTowerSpawned) RefreshTrackedSolvers();
    }

    void RefreshTrackedSolvers() {
        LogicUpdate();
        for (const Ref<TowerBase>& tower : NewMetaSkillHelpers::LivingTowers()) {
            if (!tower->attackSolver) continue;
            // Takes off the modifier from an earlier refresh before adding a new one. Every
            // spawned tower triggers a refresh of all living towers, so without this the first of
            // four towers would carry four modifiers instead of one.
            Untrack(
                [&](const TowerAttackSolver_Bullet& solver) { return tower->attackSolver.Get() == &solver; });
            const auto modifier = std::make_shared<WeaponSkillCopierExtraBulletDecorator>(
                nullptr, tower->attackSolver.Get(), extraBulletChance_);
            tower->attackSolver->AddAttackModifier(modifier);
            trackedModifiers_.push_back({tower->attackSolver, modifier->ModifierID()});
        }
    }

    float extraBulletChance_;
    std::vector<TrackedModifier> trackedModifiers_;
};

// ---- lenses and phantoms

// Leaves something where the princess stands, once in every interval of a combat.
class PeriodicWeaponSkill : public WeaponSkillRuntime {
public:
    // The lower bound on the interval also lets the loop that winds the timer forward end, since
    // each step adds at least 0.1.
    static constexpr float MinInterval = 0.1f, MinDuration = 0.1f;

    void LogicUpdate() override {
        if (!LevelManager::IsInCombat()) {
            // Outside combat the timer is kept full, so each combat begins with a whole interval
            // of waiting.
            timer_ = spawnInterval_;
            return;
        }
        auto* player = dynamic_cast<GameplayPlayerController*>(PlayerController::MainPlayer());
        if (!player) return;
        timer_ -= player->Clock().Delta();
        // The loop below adds to the timer instead of setting it, which carries the overshoot
        // over: with an interval of 10, a timer at -0.03 goes to 9.97. A long frame still leaves
        // one object: with 0.1, a timer at -0.15 takes two steps to 0.05, and Spawn runs once.
        if (timer_ > 0) return;
        while (timer_ <= 0) timer_ += spawnInterval_;
        // Objects that ended by themselves leave empty references behind; dropping them keeps the
        // list short.
        std::erase_if(spawned_, [](const Ref<SceneObject>& object) { return !object; });
        if (SceneObject* object = Spawn(player->World(), player->BodyPosition()))
            spawned_.emplace_back(object);
    }

    void Cleanup() override {
        // The list is emptied before the objects are dismissed, so a repeated Cleanup finds
        // nothing to do.
        for (const Ref<SceneObject>& object : std::exchange(spawned_, {}))
            if (object) Dismiss(*object);
    }

protected:
    // The record's first number is the interval, 10 if it is missing; the second is the duration,
    // with the subclass's usual one as its fallback.
    PeriodicWeaponSkill(WeaponSkillDataSO& data, std::int32_t level, float usualDuration)
        : WeaponSkillRuntime(data, level),
          duration_(std::max(MinDuration, Value(1, usualDuration))),
          spawnInterval_(std::max(MinInterval, Value(0, 10))),
          timer_(spawnInterval_) {}

    // May return null when there is nothing to leave; the interval is used up all the same.
    virtual SceneObject* Spawn(World& world, Vector2 position) = 0;
    // Removes the object outright. A subclass whose objects should go more gently overrides it.
    virtual void Dismiss(SceneObject& object) { object.World().Destroy(object); }

    float duration_;

private:
    // Must stay declared before timer_, whose initialiser reads it.
    float spawnInterval_;
    float timer_;
    std::vector<Ref<SceneObject>> spawned_;
};

class WeaponSkill_HoloLens final : public PeriodicWeaponSkill {
public:
    // The third number is a fraction, so 0.25 becomes 25 percent; a negative one counts as 0.
    WeaponSkill_HoloLens(WeaponSkillDataSO& data, std::int32_t level)
        : PeriodicWeaponSkill(data, level, 6), damageBonusPercent_(std::max(0.0f, Value(2) * 100)) {}

private:
    SceneObject* Spawn(World& /*world*/, Vector2 position) override {
        return FocusLensTemporaryController::SpawnTemporaryLens("WeaponSkill_HoloLens", position, duration_,
                                                                damageBonusPercent_);
    }

    float damageBonusPercent_;
};

class WeaponSkill_Projector final : public PeriodicWeaponSkill {
public:
    WeaponSkill_Projector(WeaponSkillDataSO& data, std::int32_t level)
        : PeriodicWeaponSkill(data, level, 5) {}

    // A survivor may own no gun but that in her hands, and of that no phantom comes.
    static bool IsOfUse() { return !SurvivorWeaponSlot::IsSurvivorMode() || !SourceTowers().empty(); }

private:
    // Expects a tower that isn't null; SourceTowers checks that before it asks.
    static bool IsValidSource(const TowerBase* tower) {
        return GuardTowerRules::IsLinkableWeaponTower(tower) && tower->StandPoint() == UnitStandPoint::Gun &&
               tower->attackSolver && !tower->IsWall();
    }

    static std::vector<TowerBase*> SourceTowers() {
        std::vector<TowerBase*> sources;
        const auto* combinations = CombinationManager::TryGetExisting();
        if (!combinations) return sources;
        for (const Ref<CombinableUnit>& unit : combinations->PlayerTakenUnits) {
            // Passes over units that the player has taken but not placed, and those whose object
            // is switched off.
            if (!unit || !unit->isPlayerTaken || !unit->isPlaced || !unit->Object().IsActive()) continue;
            if (auto* tower = unit->TryGet<TowerBase>(); tower && IsValidSource(tower))
                sources.push_back(tower);
        }
        return sources;
    }

    SceneObject* Spawn(World& world, Vector2 position) override {
        // Gathered afresh for each phantom, so it follows what the player has placed by now.
        const std::vector<TowerBase*> sources = SourceTowers();
        // Leaves before the random pick, which needs at least one entry.
        if (sources.empty()) return nullptr;
        TowerBase* source = Random::Shared().Pick(sources);
        SceneObject& phantom = world.Create("WeaponSkillProjectorPhantom");
        phantom.Transform().SetPosition({position.x, position.y, 0});
        phantom.Add<ProjectorPhantomController>().Initialize(source, duration_);
        return &phantom;
    }

    // Relies on Spawn having put the controller on each object that is tracked.
    void Dismiss(SceneObject& phantom) override { phantom.Get<ProjectorPhantomController>().BeginFadeOut(); }
};

// ---- pocket dimension

// The dragon works as a connector.
class WeaponSkill_PocketDimension final : public WeaponSkillRuntime, public IConnectorServiceConsumer {
public:
    using WeaponSkillRuntime::WeaponSkillRuntime;

    void BindConnectorService(ConnectorRuntimeService* service) override {
        // For null, the service still held here is told to stop before the pointer is lost. The
        // last call then finds no service and returns at once.
        if (!service) SetDragonConnectable(false);
        connectorService_ = service;
        SetDragonConnectable(true);
    }

    // The manager hands over null once more after this; by then no service is held, so nothing
    // happens twice.
    void Cleanup() override { BindConnectorService(nullptr); }

private:
    void SetDragonConnectable(bool isConnectable) const {
        if (!connectorService_) return;
        connectorService_->SetWeaponSkillEffectApplicationCount(1);
        connectorService_->SetDragonConnectable(isConnectable);
    }

    ConnectorRuntimeService* connectorService_ = nullptr;
};

// Each name registered here is what a record's RuntimeClassName has to match. The macro also takes
// the class's IsOfUse: the projector brings its own check, and the others inherit the one that
// returns true.
REGISTER_WEAPON_SKILL(WeaponSkill_ArtificialHeart);
REGISTER_WEAPON_SKILL(WeaponSkill_Copier);
REGISTER_WEAPON_SKILL(WeaponSkill_HoloLens);
REGISTER_WEAPON_SKILL(WeaponSkill_Projector);
REGISTER_WEAPON_SKILL(WeaponSkill_PocketDimension);

}  // namespace

// ---- artificial heart

using Heart = WeaponSkill_ArtificialHeart;

bool Heart::CanTreatBasement() {
    return activeSkillCount > 0;
}

// The first number is the duration in clock time and the second a fraction, so 0.3 becomes 30
// percent. Negative numbers count as 0.
Heart::WeaponSkill_ArtificialHeart(WeaponSkillDataSO& data, std::int32_t level)
    : WeaponSkillRuntime(data, level),
      bonusDuration_(std::max(0.0f, Value(0))),
      damageBonusPercent_(std::max(0.0f, Value(1) * 100)) {
    ++activeSkillCount;
    EventsManager::AddEventListening<EventType::T1_OnTowerDead>(this, &Heart::OnTowerDead);
    LevelManager::OnSwitchLevelState.Add(this, &Heart::OnLevelStateChanged);
    RefreshBasementSubscriptions();
}

void Heart::LogicUpdate() {
    // Looks for basements at every update, so one that appears after the skill began is still
    // heard.
    RefreshBasementSubscriptions();
    // No event tells that the bonus has run out, so the time is compared here.
    Recalculate();
}

void Heart::Cleanup() {
    // The reset hook may have set the count to 0 while this skill was alive, so the result is kept
    // from going negative.
    if (std::exchange(isSubscribed_, false)) activeSkillCount = std::max(0, activeSkillCount - 1);
    EventsManager::RemoveEvent<EventType::T1_OnTowerDead>(this, &Heart::OnTowerDead);
    LevelManager::OnSwitchLevelState.Remove(this, &Heart::OnLevelStateChanged);
    for (const Ref<TowerBase>& tower : std::exchange(basementTowers_, {}))
        if (tower) tower->OnRecovered.Remove(this, &Heart::OnBasementRecovered);
    bonusEndTime_ = 0;
    bonus_.Clear();
}

void Heart::RefreshBasementSubscriptions() {
    auto* spawns = SpawnManager::TryGetExisting();
    if (!spawns) return;
    for (const Ref<TowerBase>& tower : spawns->TowerList()) {
        // Each tower gets the handler once. Without the search in the list, every update would add
        // it again.
        if (!tower || !tower->IsBasement() || std::ranges::count(basementTowers_, tower) > 0) continue;
        tower->OnRecovered.Add(this, &Heart::OnBasementRecovered);
        basementTowers_.push_back(tower);
    }
}

void Heart::Recalculate() {
    // The end itself is excluded: with a recovery at 20 and a duration of 5, the bonus holds at
    // 24.9 and is gone at 25.
    if (LevelManager::IsInCombat() && GameTime() < bonusEndTime_)
        bonus_.Set(damageBonusPercent_);
    else
        bonus_.Clear();
}

void Heart::OnBasementRecovered(std::int32_t amount) {
    if (amount <= 0) return;
    // Another recovery restarts the time rather than adding to it: with a duration of 5,
    // recoveries at 20 and 23 end the bonus at 28, not 30.
    bonusEndTime_ = GameTime() + bonusDuration_;
    Recalculate();
}

void Heart::OnLevelStateChanged(LevelState state) {
    // Entering combat refreshes at once instead of waiting for the next update. Any other state
    // drops the bonus together with its remaining time.
    if (state == LevelState::Combat) return LogicUpdate();
    bonusEndTime_ = 0;
    bonus_.Clear();
}

void Heart::OnTowerDead(TowerBase* tower) {
    // The handler is removed just from a tower that was in the list, and the null check keeps a
    // null tower from being read.
    if (std::erase(basementTowers_, Ref(tower)) > 0 && tower)
        tower->OnRecovered.Remove(this, &Heart::OnBasementRecovered);
}

}  // namespace game
