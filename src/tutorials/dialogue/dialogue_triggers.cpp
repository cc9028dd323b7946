// When the princess and the dragon speak during a run. Each trigger sits beside the scene's dialogue manager.

#include "tutorials/dialogue/dialogue_trigger_base.h"

#include "camp/in_run_event_manager.h"
#include "catalog/black_board/game_black_board.h"
#include "core/events/events_manager.h"
#include "engine/base/random.h"
#include "engine/base/text.h"
#include "engine/registry/register.h"
#include "engine/scene/process_hooks.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/gene_base.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "field/grid/input/input_helper.h"
#include "field/grid/input/key_board_manager.h"
#include "player/weapon_manager.h"
#include "run/loop/level_manager.h"
#include "run/modes/survivor_weapon_slot.h"
#include "run/waves/endless_level_manager.h"
#include "run/waves/round_runtime_data.h"
#include "run/waves/spawn_manager.h"
#include "skills/dragon/dragon_skill_runtime.h"
#include "skills/skill.h"
#include "skills/skill_manager.h"
#include "tutorials/camp_dialogue_trigger.h"
#include "tutorials/dialogue/dialogue_manager.h"

namespace game {
namespace {

using Mode = DialoguePlayMode;

DialogueLine Princess(DialogueType type, SceneObject* over = nullptr) {
    return DialogueLine::FromType(type, DialogueSpeaker::Player, over);
}

DialogueLine Dragon(DialogueType type) {
    return DialogueLine::FromType(type, DialogueSpeaker::LongLong);
}

// Enemies strike on around the fallen dragon, but nothing can be mended or won any more.
bool IsInCombat() {
    return LevelManager::CurrentState() == LevelState::Combat && !LevelManager::IsRunBeingSettled();
}

bool IsBase(const Component& unit) {
    const GridUnit* grid = unit.TryGet<GridUnit>();
    return grid && grid->UnitType() == GridUnitType::Basement;
}

}  // namespace

void DialogueTriggerBase::OnCreate() {
    manager_ = Object().TryGetAbove<DialogueManager>();
}

DialogueManager* DialogueTriggerBase::Manager() const {
    return manager_.Get();
}

// Listens to the run while it is enabled.
class RunDialogueTrigger : public DialogueTriggerBase {
public:
    void OnEnable() override {
        listening_ += LevelManager::OnSwitchLevelState.Subscribe([this](LevelState state) {
            if (state == LevelState::Loot) DropUnsaid();
            OnLevelState(state);
        });
        busReceiver_.emplace();
        Listen();
    }
    void OnDisable() override {
        listening_.Clear();
        busReceiver_.reset();
    }

protected:
    virtual void Listen() {}
    virtual void OnLevelState(LevelState /*state*/) {}
    void Say(Mode mode, const std::vector<DialogueLine>& lines) {
        if (Manager()) said_.push_back(Manager()->Play(DialogueData(mode, lines)));
    }

    // The bus keeps a listener for as long as its receiver lives, which here is until the trigger is
    // disabled.
    template <EventType event, class Function>
    void Hear(Function function) {
        EventsManager::AddEventListening<event>(&*busReceiver_, std::move(function));
    }

    SubscriptionBag listening_;

private:
    // Of a fight that is won it would no longer be true.
    void DropUnsaid() {
        for (const DialoguePlayback& playback : std::exchange(said_, {}))
            if (Manager()) Manager()->DropUnsaid(playback);
    }

    std::optional<Receiver> busReceiver_;
    // Since the last win.
    std::vector<DialoguePlayback> said_;
};

class CombinationDialogueTrigger : public RunDialogueTrigger {
    void Listen() override {
        Hear<EventType::T0_OnCombination>(
            [this] { Say(Mode::Interrupt, {Princess(DialogueType::Combination)}); });
    }
};

class GuguGagaDialogueTrigger : public RunDialogueTrigger {
    void Listen() override {
        Hear<EventType::T0_OnPenguinSuitTransformed>(
            [this] { Say(Mode::Simultaneous, {Princess(DialogueType::GuguGaga)}); });
    }
};

// Several units lost in a short time frighten the dragon, once in a combat, and he is relieved when it is
// won. The first time in a combat that he is frightened, or badly hurt himself, he offers his help if it can
// be had just then.
class CrisisDialogueTrigger : public RunDialogueTrigger {
    static constexpr double CRISIS_TIME_WINDOW = 20;
    static constexpr std::size_t CRISIS_THRESHOLD = 3;
    // Of the health with which he entered the combat. From whole to fallen it can take him ten seconds.
    static constexpr float BADLY_HURT = 0.5f;

    void Listen() override {
        Hear<EventType::T1_OnTowerDead>([this](TowerBase* tower) {
            if (tower && !IsBase(*tower)) CountLoss();
        });
        Hear<EventType::T1_OnGeneDead>([this](GeneBase*) { CountLoss(); });
        listening_ += TowerBase::OnAnyHpDamaged.Subscribe(this, [this](TowerBase* tower, auto&&...) {
            if (tower && IsBase(*tower)) OnDragonHurt(*tower);
        });
    }
    bool CanOffer() const {
        const DragonSkillRuntime* skill = DragonSkillRuntime::Current();
        return !hasOffered_ && skill && skill->CanHelp();
    }
    DialogueLine Offer() {
        hasOffered_ = true;
        const KeyBoardManager* keys = KeyBoardManager::TryGetExisting();
        const bool hasKey = !InputHelper::IsTouchInUse() && keys &&
                            keys->GetKeyHint(EKeyBoardType::DragonSkill) != KeyBoardManager::kNoKey;
        return DialogueLine::FromKeyPrefix(hasKey ? "Dialogue_Crisis_Offer" : "Dialogue_Crisis_Offer_Button",
                                           DialogueSpeaker::LongLong);
    }
    void OnDragonHurt(const TowerBase& dragon) {
        const auto health = static_cast<float>(dragon.Hp());
        if (IsInCombat() && health > 0 && health < BADLY_HURT * healthBefore_ && CanOffer())
            Say(Mode::Simultaneous, {Offer()});
    }
    void CountLoss() {
        if (!IsInCombat()) return;
        const double now = Clock().Time();
        recentDestroyTimes_.push_back(now);
        std::erase_if(recentDestroyTimes_, [&](double time) { return now - time > CRISIS_TIME_WINDOW; });
        if (recentDestroyTimes_.size() < CRISIS_THRESHOLD || std::exchange(crisisTriggered_, true)) return;
        Say(Mode::Queue, {CanOffer() ? Offer() : Dragon(DialogueType::Crisis_LongLong),
                          Princess(DialogueType::Crisis_Princess)});
    }
    void OnLevelState(LevelState state) override {
        if (state == LevelState::Loot && crisisTriggered_)
            Say(Mode::Queue, {Dragon(DialogueType::Clutch_Win)});
        if (state != LevelState::Loot && state != LevelState::Combat) return;
        recentDestroyTimes_.clear();
        crisisTriggered_ = hasOffered_ = false;
        const GameBlackBoard* board = GameBlackBoard::TryGetExisting();
        const SceneObject* base =
            board ? board->GetGameData<SceneObject>(EGameData::BasementTower_GO) : nullptr;
        const TowerBase* dragon = base ? base->TryGet<TowerBase>() : nullptr;
        healthBefore_ = dragon ? static_cast<float>(dragon->Hp()) : 0;
    }

    std::vector<double> recentDestroyTimes_;
    bool crisisTriggered_ = false, hasOffered_ = false;
    float healthBefore_ = 0;
};

// The princess has a word for each shop, each fight and each win.
class StateDialogueTrigger : public RunDialogueTrigger {
    static constexpr float WEAPON_DIALOGUE_CHANCE = 0.3f;

    // Nobody chats on over the fallen dragon.
    void Listen() override {
        Hear<EventType::T1_OnTowerDead>([this](TowerBase* tower) {
            if (tower && IsBase(*tower) && Manager()) Manager()->CancelAll();
        });
    }
    static bool IsNight() {
        const LevelManager* level = LevelManager::TryGetExisting();
        EndlessLevelManager* rounds = EndlessLevelManager::TryGetExisting();
        const auto round = level && rounds ? rounds->GetCurrentRoundData(level->Round()) : nullptr;
        return round && round->Night();
    }
    static DialogueLine CombatLine() {
        const WeaponManager* weapons = WeaponManager::TryGetExisting();
        // In survivor mode she has left her own weapon at home, and can't praise it.
        if (Random::Shared().Unit() < WEAPON_DIALOGUE_CHANCE && weapons &&
            !SurvivorWeaponSlot::IsSurvivorMode()) {
            const std::string prefix = "Dialogue_Weapon_" + weapons->CurrentWeaponID();
            if (DialogueLine::CountEntries(prefix) > 0)
                return DialogueLine::FromKeyPrefix(prefix, DialogueSpeaker::Player);
        }
        return Princess(DialogueType::Combat);
    }
    void OnLevelState(LevelState state) override {
        if (state == LevelState::Shop)
            Say(Mode::Interrupt, {Princess(IsNight() ? DialogueType::Night : DialogueType::Shop)});
        if (state == LevelState::Combat) Say(Mode::Interrupt, {CombatLine()});
        if (state != LevelState::Loot) return;
        InRunEventManager* rescues = InRunEventManager::TryGetExisting();
        if (!rescues || !rescues->ConsumeRoundEndDialogueSuppression())
            Say(Mode::Queue, {Princess(DialogueType::Win)});
    }
};

// A badly hurt unit calls for help, once in a combat, when the princess could give it.
class RepairDialogueTrigger : public RunDialogueTrigger {
    static constexpr float LOW_DURABILITY_THRESHOLD = 0.25f;

    void Listen() override {
        listening_ += TowerBase::OnAnyHpDamaged.Subscribe(this, [this](TowerBase* tower, auto&&...) {
            if (tower && !IsBase(*tower)) OnHurt(*tower, "Tower");
        });
        listening_ += GeneBase::OnAnyHpDamaged.Subscribe(this, [this](GeneBase* gene, auto&&...) {
            if (gene) OnHurt(*gene, "Gene");
        });
    }
    void OnLevelState(LevelState state) override {
        if (state == LevelState::Combat) triggeredUnits_.clear();
    }
    static bool CanRepair() {
        SkillManager* skills = SkillManager::TryGetExisting();
        if (!skills) return false;
        const Skill* kit = skills->FindSkillById("S_FirstAidKit");
        return (kit && kit->UseTimes() > 0) || skills->FindSkillById("S_Wrench");
    }
    void OnHurt(FieldItem& unit, const std::string& kind) {
        const float share = static_cast<float>(unit.Hp()) / static_cast<float>(std::max(1, unit.MaxHp()));
        if (unit.Hp() < 1 || !IsInCombat() || share >= LOW_DURABILITY_THRESHOLD) return;
        if (!Manager()) return GameLog::LogWarning("[RepairDialogue] Manager is null!");
        if (!CanRepair() || !triggeredUnits_.insert(unit.InstanceId()).second) return;
        GameLog::LogInfo("[RepairDialogue] Triggering FirstAid dialogue for " + kind + " " + unit.Name() +
                         "!");
        Say(Mode::Simultaneous, {Princess(DialogueType::FirstAid, &unit.Object())});
    }

    std::set<std::int32_t> triggeredUnits_;
};

// Reminds a player who has a skill on a key and hasn't used it well into a combat, then keeps quiet for a
// while.
class ActiveSkillReminderDialogueTrigger : public RunDialogueTrigger {
public:
    void OnUpdate() override {
        if (!triggerTimer_ || combatCount_ < nextCheckCombat_) return;
        *triggerTimer_ -= Clock().Delta();
        if (*triggerTimer_ > 0 || !MayUseManualSkill()) return;
        triggerTimer_.reset();
        nextCheckCombat_ = combatCount_ + Random::Shared().RangeInclusive(SKIP_WAVES_MIN, SKIP_WAVES_MAX);
        Say(Mode::Simultaneous, {Princess(DialogueType::ActiveSkill_Reminder)});
    }

private:
    static constexpr float TRIGGER_DELAY_MIN = 30, TRIGGER_DELAY_MAX = 40;
    static constexpr int SKIP_WAVES_MIN = 2, SKIP_WAVES_MAX = 3;

    void Listen() override {
        listening_ +=
            SkillManager::OnActiveSkillUsed.Subscribe(this, [this](auto&&...) { triggerTimer_.reset(); });
    }
    void OnLevelState(LevelState state) override {
        triggerTimer_.reset();
        if (state != LevelState::Combat) return;
        ++combatCount_;
        triggerTimer_ = Random::Shared().Range(TRIGGER_DELAY_MIN, TRIGGER_DELAY_MAX);
    }
    // Beside a pillar of silence the reminder waits until it has fallen.
    static bool MayUseManualSkill() {
        SkillManager* skills = SkillManager::TryGetExisting();
        return skills && !skills->AreActiveSkillsSilenced() && !skills->GetManualActiveSkills().empty();
    }

    // None outside combat, and once the skill was used or the reminder given.
    std::optional<float> triggerTimer_;
    int combatCount_ = 0, nextCheckCombat_ = 1;
};

// Where nothing reaches the enemies that are left, and they come no nearer, a player could wait for minutes.
// The nearest of them shows himself by boasting of it, and the princess says what to do.
class StandstillDialogueTrigger : public RunDialogueTrigger {
public:
    void OnUpdate() override {
        if (!IsInCombat()) return;
        const Enemies now = Look();
        if (now.health != seen_.health || std::abs(now.ways - seen_.ways) > STEP) {
            seen_ = now;
            stillSeconds_ = 0;
        }
        stillSeconds_ += Clock().Delta();
        if (!now.nearest || stillSeconds_ < PATIENCE) return;
        stillSeconds_ -= SECONDS_BETWEEN;
        constexpr auto kPrincess = DialogueSpeaker::Player;
        Say(Mode::Simultaneous,
            {DialogueLine::FromKeyPrefix("Dialogue_OutOfReach", kPrincess, &now.nearest->Object()),
             DialogueLine::FromKeyPrefix("Dialogue_OutOfReach_Princess", kPrincess)});
    }

private:
    static constexpr float PATIENCE = 12, SECONDS_BETWEEN = 30, STEP = 0.5f;

    struct Enemies {
        // Of all together; their ways lead to the dragon.
        std::int64_t health = 0;
        float ways = 0;
        const EnemyBase* nearest = nullptr;
    };

    static Enemies Look() {
        Enemies found;
        const SpawnManager* units = SpawnManager::TryGetExisting();
        const PlayerController* princess = PlayerController::MainPlayer();
        const Vector3 from = princess ? princess->Transform().Position() : Vector3();
        const auto wayTo = [&](const EnemyBase& enemy) {
            return Distance(enemy.Transform().Position(), from);
        };
        if (!units) return found;
        for (const Ref<EnemyBase>& enemy : units->EnemyList()) {
            if (!EnemyBase::IsAliveOnField(enemy.Get())) continue;
            found.health += enemy->Health();
            found.ways += enemy->Transform().Position().XY().Length();
            if (!found.nearest || wayTo(*enemy) < wayTo(*found.nearest)) found.nearest = enemy.Get();
        }
        return found;
    }

    Enemies seen_;
    float stillSeconds_ = 0;
};

REGISTER_TYPE(CombinationDialogueTrigger);
REGISTER_TYPE(GuguGagaDialogueTrigger);
REGISTER_TYPE(CrisisDialogueTrigger);
REGISTER_TYPE(StateDialogueTrigger);
REGISTER_TYPE(RepairDialogueTrigger);
REGISTER_TYPE(ActiveSkillReminderDialogueTrigger);
REGISTER_TYPE(StandstillDialogueTrigger);

// ---- installing them

namespace {

REGISTER_HOOK(ProcessStage::AfterFirstScene, "DialogueTriggerInstaller",
              DialogueTriggerInstaller::Initialize);

template <class Trigger>
void EnsureTrigger(DialogueManager& manager) {
    if (!manager.TryGet<Trigger>()) manager.Object().Add<Trigger>();
}

}  // namespace

void DialogueTriggerInstaller::Initialize() {
    World& world = World::Current();
    world.sceneLoaded.Remove(OnSceneLoaded);
    world.sceneLoaded.Add(OnSceneLoaded);
    for (DialogueManager* manager : world.FindAll<DialogueManager>()) InstallForManager(*manager);
}

void DialogueTriggerInstaller::OnSceneLoaded(Scene& scene) {
    for (DialogueManager* manager : World::Current().FindAll<DialogueManager>())
        if (manager->Object().Scene() == &scene) InstallForManager(*manager);
}

void DialogueTriggerInstaller::InstallForManager(DialogueManager& manager) {
    const std::string& scene = manager.Object().Scene()->Name();
    if (EqualsIgnoringCase(scene, "Camp")) EnsureTrigger<CampDialogueTrigger>(manager);
    if (!EqualsIgnoringCase(scene, "Gameplay")) return;
    EnsureTrigger<CombinationDialogueTrigger>(manager);
    EnsureTrigger<CrisisDialogueTrigger>(manager);
    EnsureTrigger<StateDialogueTrigger>(manager);
    EnsureTrigger<RepairDialogueTrigger>(manager);
    EnsureTrigger<GuguGagaDialogueTrigger>(manager);
    EnsureTrigger<ActiveSkillReminderDialogueTrigger>(manager);
    EnsureTrigger<StandstillDialogueTrigger>(manager);
}

}  // namespace game
