// Skills that steal life, and one that cashes wounds in.

#include "combat/content/rules/lifesteal_stack_limit.h"
#include "core/language/localization_kit.h"
#include "presentation/floating_text/floating_text_manager.h"
#include "skills/catalogue/skill_kit.h"
#include "skills/services/passive_skill_projectile_service.h"

namespace game::skill_kit {
namespace {

// The gap stands between the word and the number.
void ShowLifestealFloatingText(const TowerBase& tower, std::int32_t change, std::string_view gap) {
    FloatingTextManager* texts = FloatingTextManager::TryGetExisting();
    if (!texts || SkillUtils::IsWallTower(&tower)) return;
    const std::string label =
        LocalizationKit::GetLocalizedText("FloatingText", "Lifesteal") + std::string(gap);
    if (change > 0)
        texts->ShowStatBuffChange(tower.Transform().Position(), Format("{0}+{1}", label, change));
    else
        texts->ShowStatDebuffChange(tower.Transform().Position(), Format("{0}{1}", label, change));
}

// Gives each living tower the stacks that it should have. True when any has changed.
bool ApplyLifesteal(std::string_view source, std::string_view gap,
                    FunctionRef<std::int32_t(TowerBase&)> desired) {
    bool hasChanged = false;
    for (const Ref<TowerBase>& tower : TowerSnapshot()) {
        PassiveSkillProjectileService* rules = tower->PassiveSkillProjectiles();
        if (!rules) continue;
        const std::int32_t stacks =
            SkillUtils::IsAttackableTower(tower.Get()) ? LifestealStackLimit::Clamp(desired(*tower)) : 0;
        const std::int32_t change = stacks - rules->GetLifesteal(tower.Get(), source);
        if (change == 0) continue;
        rules->Set(tower.Get(), source, 0, 0, stacks, 0);
        hasChanged = true;
        ShowLifestealFloatingText(*tower, change, gap);
    }
    return hasChanged;
}

// For a while all weapons steal life. A cast while they do adds to the time.
class Skill_BloodChalice : public ActiveSkill {
public:
    // What they give adds up. There are two when the Dice have become what the player owns.
    static inline std::vector<const Skill_BloodChalice*> running;

    explicit Skill_BloodChalice(SkillDataSO& data) : ActiveSkill(data) {
        listeners.OnPeace([this] { Run(0); });
    }
    ~Skill_BloodChalice() override { std::erase(running, this); }
    using ActiveSkill::Execute;
    void Execute() override {
        if (!CheckCanExecute()) return;
        ActiveSkill::Execute();
        Run(remainingDuration + Duration);
    }
    void LogicUpdate() override {
        ActiveSkill::LogicUpdate();
        Run(remainingDuration - FrameSeconds());
    }
    void Cleanup() override {
        listeners.Clear();
        Run(0);
    }

private:
    static constexpr float Duration = 10;
    static constexpr std::string_view EffectId = "GE_Skill_BloodChalice_LifeSteal";

    void Run(float seconds) {
        if (std::exchange(remainingDuration, std::max(0.0f, seconds)) <= 0 && seconds <= 0) return;
        std::erase(running, this);
        if (seconds > 0) running.push_back(this);
        std::int32_t lifestealStacks = 0;
        for (const Skill_BloodChalice* chalice : running) lifestealStacks += Count(chalice->Value(0, 10));
        ApplyLifesteal(EffectId, " ", [&](TowerBase&) { return lifestealStacks; });
    }

    float remainingDuration = 0;
    SkillListeners listeners;
};
REGISTER_SKILL(Skill_BloodChalice);

const GlobalSkillEffect reset([] { Skill_BloodChalice::running.clear(); });

// Blood weapons beside other blood items steal life.
class Skill_CrimsonChain : public StandingSkill, public ICoatingServiceConsumer {
public:
    explicit Skill_CrimsonChain(SkillDataSO& data) : StandingSkill(data) {
        listeners.FlagBoardChanges(refreshPending);
    }
    void UpdateValues() override { refreshPending = true; }
    void BindCoatingService(GameplayCoatingService* service) override {
        coatings = FlagCoatingChanges(service, refreshPending);
    }
    void LogicUpdate() override {
        StandingSkill::LogicUpdate();
        const bool isLinked = !Skill_BloodChalice::running.empty() && Bonds::IsActive(kBond);
        if (std::exchange(lastChaliceLinkActive, isLinked) != isLinked) refreshPending = true;
        if (!std::exchange(refreshPending, false)) return;
        const std::int32_t lifestealStacksOnAdjacentBlood =
            Count(Value(0)) + (isLinked ? Count(Bonds::GetAttributeValue(kBond, 0, 5)) : 0);
        const auto desired = [&](TowerBase& tower) {
            const bool isChained =
                Carries(tower, EItemTag::Blood) &&
                SkillUtils::CountAdjacentUnitsWithTag(tower.gridUnit.Get(), EItemTag::Blood) > 0;
            return isChained ? lifestealStacksOnAdjacentBlood : 0;
        };
        if (ApplyLifesteal(kSource, "", desired)) PlayBounce();
    }
    void Cleanup() override {
        listeners.Clear();
        coatings.Disconnect();
        ApplyLifesteal(kSource, "", [](TowerBase&) { return 0; });
    }

private:
    static constexpr std::string_view kBond = "B_ChaliceLink", kSource = "GE_Skill_CrimsonChain_LifeSteal";

    bool refreshPending = true, lastChaliceLinkActive = false;
    Subscription coatings;
    SkillListeners listeners;
};
REGISTER_SKILL(Skill_CrimsonChain);

// Every wounded enemy loses a share of its health for each wound. Bosses don't.
class Skill_DecayBlade : public ActiveSkill {
public:
    using ActiveSkill::ActiveSkill;
    using ActiveSkill::Execute;
    void Execute() override {
        std::vector<Ref<EnemyBase>> damageTargets = Helpers::LivingEnemies();
        std::erase_if(damageTargets, [](const Ref<EnemyBase>& enemy) {
            return !enemy->Data() || enemy->Data()->IsBoss || SkillUtils::GetWoundStack(enemy.Get()) < 1;
        });
        if (!CheckCanExecute() || damageTargets.empty()) return;
        ActiveSkill::Execute();
        const float factor =
            Bonds::IsActive(kBond) ? 1 + std::max(0.0f, Bonds::GetAttributeValue(kBond, 0, 50)) / 100 : 1;
        const float damageFractionPerWound = factor * Value(0, 0.02f);
        for (const Ref<EnemyBase>& enemy : damageTargets)
            if (enemy)
                TakeShareOfHealth(
                    *this, *enemy,
                    damageFractionPerWound * static_cast<float>(SkillUtils::GetWoundStack(enemy.Get())),
                    DamageType::Normal);
    }

private:
    static constexpr std::string_view kBond = "B_Saltblade";
};
REGISTER_SKILL(Skill_DecayBlade);

}  // namespace
}  // namespace game::skill_kit
