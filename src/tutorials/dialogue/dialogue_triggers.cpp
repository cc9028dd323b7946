// When the princess and the dragon speak during a run. Each trigger sits beside the scene's dialogue manager.

#include "camp/in_run_event_manager.h"
#include "core/events/events_manager.h"
#include "engine/base/random.h"
#include "engine/registry/register.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "player/weapon_manager.h"
#include "run/loop/level_manager.h"
#include "run/waves/endless_level_manager.h"
#include "run/waves/round_runtime_data.h"
#include "skills/skill.h"
#include "skills/skill_manager.h"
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

bool IsInCombat() {
    return LevelManager::CurrentState() == LevelState::Combat;
}

bool IsBase(const Component& unit) {
    const GridUnit* grid = unit.TryGet<GridUnit>();
    return grid && grid->UnitType() == GridUnitType::Basement;
}

}  // namespace

class DialogueTriggerBase : public Component {
public:
    void OnEnable() override {
        listening_ += LevelManager::OnSwitchLevelState.Subscribe(this, &DialogueTriggerBase::OnLevelState);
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
    void Say(Mode mode, const std::vector<DialogueLine>& lines) const {
        if (auto* manager = Object().TryGetAbove<DialogueManager>()) manager->Play(DialogueData(mode, lines));
    }

    // The bus keeps a listener for as long as its receiver lives, which here is until the trigger is
    // disabled.
    template <EventType event, class Function>
    void Hear(Function function) {
        EventsManager::AddEventListening<event>(&*busReceiver_, std::move(function));
    }

    SubscriptionBag listening_;

private:
    std::optional<Receiver> busReceiver_;
};

class CombinationDialogueTrigger : public DialogueTriggerBase {
    void Listen() override {
        Hear<EventType::T0_OnCombination>(
            [this] { Say(Mode::Interrupt, {Princess(DialogueType::Combination)}); });
    }
};

class GuguGagaDialogueTrigger : public DialogueTriggerBase {
    void Listen() override {
        Hear<EventType::T0_OnPenguinSuitTransformed>(
            [this] { Say(Mode::Simultaneous, {Princess(DialogueType::GuguGaga)}); });
    }
};

// Several units lost in a short time frighten the dragon, once in a combat, and he is relieved when it is
// won.
class CrisisDialogueTrigger : public DialogueTriggerBase {
    static constexpr double kWindowSeconds = 20;
    static constexpr std::size_t kLossesOfACrisis = 3;

    void Listen() override {
        Hear<EventType::T1_OnTowerDead>([this](TowerBase* tower) {
            if (tower && !IsBase(*tower)) CountLoss();
        });
        Hear<EventType::T1_OnGeneDead>([this](GeneBase*) { CountLoss(); });
    }
    void CountLoss() {
        if (!IsInCombat()) return;
        const double now = Clock().Time();
        lossTimes_.push_back(now);
        std::erase_if(lossTimes_, [&](double time) { return now - time > kWindowSeconds; });
        if (lossTimes_.size() < kLossesOfACrisis || std::exchange(isInCrisis_, true)) return;
        Say(Mode::Queue, {Dragon(DialogueType::Crisis_LongLong), Princess(DialogueType::Crisis_Princess)});
    }
    void OnLevelState(LevelState state) override {
        if (state == LevelState::Loot && isInCrisis_) Say(Mode::Queue, {Dragon(DialogueType::Clutch_Win)});
        if (state != LevelState::Loot && state != LevelState::Combat) return;
        lossTimes_.clear();
        isInCrisis_ = false;
    }

    std::vector<double> lossTimes_;
    bool isInCrisis_ = false;
};

// The princess has a word for each shop, each fight and each win.
class StateDialogueTrigger : public DialogueTriggerBase {
    static constexpr float kWeaponLineChance = 0.3f;

    static bool IsNight() {
        const LevelManager* level = LevelManager::TryGetExisting();
        EndlessLevelManager* rounds = EndlessLevelManager::TryGetExisting();
        const auto round = level && rounds ? rounds->GetCurrentRoundData(level->Round()) : nullptr;
        return round && round->Night();
    }
    static DialogueLine CombatLine() {
        const WeaponManager* weapons = WeaponManager::TryGetExisting();
        if (Random::Shared().Unit() < kWeaponLineChance && weapons) {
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
class RepairDialogueTrigger : public DialogueTriggerBase {
    static constexpr float kLowHealthShare = 0.25f;

    void Listen() override {
        listening_ += TowerBase::OnAnyHpDamaged.Subscribe(this, [this](TowerBase* tower, auto&&...) {
            if (tower && !IsBase(*tower)) OnHurt(*tower, "Tower");
        });
        listening_ += GeneBase::OnAnyHpDamaged.Subscribe(this, [this](GeneBase* gene, auto&&...) {
            if (gene) OnHurt(*gene, "Gene");
        });
    }
    void OnLevelState(LevelState state) override {
        if (state == LevelState::Combat) haveCalled_.clear();
    }
    static bool CanRepair() {
        SkillManager* skills = SkillManager::TryGetExisting();
        if (!skills) return false;
        const Skill* kit = skills->FindSkillById("S_FirstAidKit");
        return (kit && kit->UseTimes() > 0) || skills->FindSkillById("S_Wrench");
    }
    void OnHurt(FieldItem& unit, const std::string& kind) {
        const float share = static_cast<float>(unit.Hp()) / static_cast<float>(std::max(1, unit.MaxHp()));
        if (unit.Hp() < 1 || !IsInCombat() || share >= kLowHealthShare || !CanRepair()) return;
        if (!haveCalled_.insert(unit.InstanceId()).second) return;
        GameLog::LogInfo("[RepairDialogue] Triggering FirstAid dialogue for " + kind + " " + unit.Name() +
                         "!");
        Say(Mode::Simultaneous, {Princess(DialogueType::FirstAid, &unit.Object())});
    }

    std::set<std::int32_t> haveCalled_;
};

// Reminds a player who has a skill on a key and hasn't used it well into a combat, then keeps quiet for a
// while.
class ActiveSkillReminderDialogueTrigger : public DialogueTriggerBase {
public:
    void OnUpdate() override {
        if (!secondsLeft_ || combatCount_ < nextCheckCombat_) return;
        *secondsLeft_ -= Clock().Delta();
        if (*secondsLeft_ > 0 || !HasManualSkill()) return;
        secondsLeft_.reset();
        nextCheckCombat_ =
            combatCount_ + Random::Shared().RangeInclusive(kFewestCombatsBetween, kMostCombatsBetween);
        Say(Mode::Simultaneous, {Princess(DialogueType::ActiveSkill_Reminder)});
    }

private:
    static constexpr float kEarliestSeconds = 30, kLatestSeconds = 40;
    static constexpr int kFewestCombatsBetween = 2, kMostCombatsBetween = 3;

    void Listen() override {
        listening_ +=
            SkillManager::OnActiveSkillUsed.Subscribe(this, [this](auto&&...) { secondsLeft_.reset(); });
    }
    void OnLevelState(LevelState state) override {
        secondsLeft_.reset();
        if (state != LevelState::Combat) return;
        ++combatCount_;
        secondsLeft_ = Random::Shared().Range(kEarliestSeconds, kLatestSeconds);
    }
    static bool HasManualSkill() {
        SkillManager* skills = SkillManager::TryGetExisting();
        return skills && !skills->GetManualActiveSkills().empty();
    }

    // None outside combat, and once the skill was used or the reminder given.
    std::optional<float> secondsLeft_;
    int combatCount_ = 0, nextCheckCombat_ = 1;
};

REGISTER_TYPE(CombinationDialogueTrigger);
REGISTER_TYPE(GuguGagaDialogueTrigger);
REGISTER_TYPE(CrisisDialogueTrigger);
REGISTER_TYPE(StateDialogueTrigger);
REGISTER_TYPE(RepairDialogueTrigger);
REGISTER_TYPE(ActiveSkillReminderDialogueTrigger);

}  // namespace game
