// The two whetstones: for a few seconds every hit of a weapon is critical.

#include "engine/base/random.h"
#include "engine/content/instantiate.h"
#include "skills/catalogue/skill_kit.h"
#include "skills/catalogue/whetstone_qte_session.h"
#include "skills/hud/whetstone_qte_view.h"
#include "skills/skill_manager.h"

namespace game::skill_kit {
namespace {

class SureCriticalSkill : public ActiveSkill {
public:
    SureCriticalSkill(SkillDataSO& data, std::string_view rateRule)
        : ActiveSkill(data), rate(rateRule, EUnitProperty::CriHitRate, EPropertyBonusType::AddValue) {
        listeners.OnPeace([this] { Cancel(); });
    }
    void LogicUpdate() override {
        ActiveSkill::LogicUpdate();
        if (effectRemaining <= 0) return;
        effectRemaining -= FrameSeconds();
        if (effectRemaining > 0)
            RefreshTargets();
        else
            ClearEffect();
    }
    void Cleanup() override {
        listeners.Clear();
        Cancel();
    }

protected:
    void StartEffect(float seconds, float criticalDamage) {
        effectRemaining = seconds;
        damageBonus = criticalDamage;
        RefreshTargets();
    }
    virtual void Cancel() { ClearEffect(); }

private:
    // The rate's bonus is what the tower's other sources lack to 100.
    void RefreshTargets() {
        rate.FollowTowers(
            [&](TowerBase& tower) {
                if (!IsFieldWeapon(&tower)) return 0.0f;
                return std::max(0.0f,
                                rate.Get(tower) - tower.ReadPropertyValue(EUnitProperty::CriHitRate) + 100);
            },
            [&](TowerBase& tower, float change) {
                if (change == rate.Get(tower)) tower.PlayClickPowerUpFeedback();
            });
        damage.FollowTowers([&](TowerBase& tower) { return IsFieldWeapon(&tower) ? damageBonus : 0; });
    }
    void ClearEffect() {
        effectRemaining = 0;
        CombatCleanupBatch batch;
        batch.Run([&] { rate.Clear(); });
        batch.Run([&] { damage.Clear(); });
        batch.ThrowIfFailed();
    }

    float effectRemaining = 0, damageBonus = 0;
    UnitBonusSet rate;
    UnitBonusSet damage{"Skill.WhetstoneV2.CriticalDamage", EUnitProperty::CriHitDamage,
                        EPropertyBonusType::AddValue};
    SkillListeners listeners;
};

class Skill_Whetstone : public SureCriticalSkill {
public:
    explicit Skill_Whetstone(SkillDataSO& data) : SureCriticalSkill(data, "Skill.Whetstone.CriticalRate") {}
    using SureCriticalSkill::Execute;
    void Execute() override {
        if (!CheckCanExecute()) return;
        SureCriticalSkill::Execute();
        StartEffect(Value(0, 2), 0);
        GameLog::LogFormat("[Skill_Whetstone] Execute, duration: {0}", Value(0, 2));
    }
};
REGISTER_SKILL(Skill_Whetstone);

// Its cast opens a game of timing, whose hits add to the critical damage. It is paid when the game ends.
class Skill_WhetstoneV2 : public SureCriticalSkill, public IInteractiveActiveSkill {
public:
    explicit Skill_WhetstoneV2(SkillDataSO& data)
        : SureCriticalSkill(data, "Skill.WhetstoneV2.CriticalRate") {}

    using SureCriticalSkill::Execute;
    void Execute() override {
        PlayerController* player = Helpers::MainPlayer();
        if (!CheckCanExecute() || !player) return;
        const Ref<SceneObject> viewTemplate = Load<SceneObject>("Prefabs/UI/WhetstoneQte");
        if (!viewTemplate) return GameLog::LogError("[WhetstoneV2] Missing QTE prefab.");
        DestroyView();
        view = &Instantiate(*viewTemplate).Get<WhetstoneQteView>();
        qte->Begin(Random::Shared().Unit());
        lastInputFrame = World::Current().Clock().Frame();
        view->Bind(*player, qte);
        PlayBounce();
    }
    bool IsAwaitingInput() const override { return qte->Active; }
    void SubmitInput() override {
        const FrameClock& clock = World::Current().Clock();
        if (!qte->Active || clock.TimeScale() <= 0 || clock.Frame() == lastInputFrame) return;
        lastInputFrame = clock.Frame();
        const bool hits = qte->Submit(Random::Shared().Unit());
        if (view) view->ShowResult(hits, qte->Successes);
        if (!qte->Active) Resolve();
    }
    void LogicUpdate() override {
        SureCriticalSkill::LogicUpdate();
        if (qte->Active && !Helpers::MainPlayer()) Cancel();
        if (qte->Tick(FrameSeconds())) Resolve();
    }
    void ResetResources() override {
        Cancel();
        SureCriticalSkill::ResetResources();
    }

private:
    bool CheckCanExecute() const override {
        return !qte->Active && Helpers::IsInCombat() && SureCriticalSkill::CheckCanExecute();
    }
    void Resolve() {
        if (!Helpers::IsInCombat()) return Cancel();
        if (view) view->Finish();
        ConsumeResources();
        StartEffect(Value(0, 3), static_cast<float>(qte->Successes));
        SkillManager::Instance()->PlaySkillCastFeedback();
        SkillManager::Instance()->NotifyDeferredActiveSkillUsed();
    }
    void Cancel() override {
        qte->Cancel();
        DestroyView();
        SureCriticalSkill::Cancel();
    }
    void DestroyView() {
        if (const Ref<WhetstoneQteView> old = std::exchange(view, nullptr))
            World::Current().Destroy(old->Object());
    }

    const std::shared_ptr<WhetstoneQteSession> qte = std::make_shared<WhetstoneQteSession>();
    Ref<WhetstoneQteView> view;
    std::int32_t lastInputFrame = -1;
};
REGISTER_SKILL(Skill_WhetstoneV2);

}  // namespace
}  // namespace game::skill_kit
