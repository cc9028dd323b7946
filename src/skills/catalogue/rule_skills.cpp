// Skills that change a rule of the run through the system that keeps it.

#include "combat/statuses/armor_retention_service.h"
#include "combat/statuses/damage_negation_service.h"
#include "mechanics/links/link_manager.h"
#include "mechanics/weight/destroyed_item_weight_growth_service.h"
#include "skills/catalogue/skill_kit.h"
#include "skills/loot/skill_selection_system.h"
#include "skills/new_meta_skill_runtime.h"
#include "skills/services/player_rule_service.h"
#include "skills/skill_manager.h"
#include "skills/skill_ui_manager.h"

namespace game::skill_kit {
namespace {

// Enemies stay frozen for longer.
class Skill_FrostEye : public StandingSkill, public IPlayerRulesConsumer {
public:
    using StandingSkill::StandingSkill;
    void UpdateValues() override {
        if (playerRules) playerRules->SetFrostEye(Value(0, 0.3f));
    }
    void BindPlayerRules(PlayerRuleService* service) override {
        if (PlayerRuleService* old = std::exchange(playerRules, service)) old->ClearFrostEye();
        UpdateValues();
    }
    void Cleanup() override { BindPlayerRules(nullptr); }

private:
    PlayerRuleService* playerRules = nullptr;
};
REGISTER_SKILL(Skill_FrostEye);

// Chests offer one more card, for the rest of the run.
class Skill_Telescope : public StandingSkill {
public:
    using StandingSkill::StandingSkill;
    void UpdateValues() override {
        if (const SkillUIManager* ui = SkillUIManager::TryGetExisting(); ui && ui->SkillSelectionSystem())
            ui->SkillSelectionSystem()->SetExtraOptionCount(ToInt32(Value(0, 1)));
    }
};
REGISTER_SKILL(Skill_Telescope);

// Every few casts, the first active skill that can use it gets a use back or loses its cooldown.
class Skill_WoodenAbacus : public CastCountingSkill {
public:
    using CastCountingSkill::CastCountingSkill;

private:
    void OnThresholdReached() override {
        if (const SkillManager* skills = SkillManager::TryGetExisting())
            for (const auto& skill : SkillList(skills->ActiveSkills()))
                // The dice only mirrors the resources of the skill that it has rolled.
                if (skill->GetResourceConsumptionSkill()->GrantExtraUseOrRefreshCooldown())
                    return PlayBounce();
    }
};
REGISTER_SKILL(Skill_WoodenAbacus);

// The dragon takes part in links, for the rest of the run.
class Skill_PocketDimension : public PassiveSkill {
public:
    explicit Skill_PocketDimension(SkillDataSO& data) : PassiveSkill(data) {
        if (LinkManager* links = LinkManager::TryGetExisting()) links->SetDragonConnectable(true);
    }
    using PassiveSkill::Execute;
    SkillValue Execute(const SkillValue& value) override {
        PassiveSkill::Execute();
        return value;
    }
};
REGISTER_SKILL(Skill_PocketDimension);

// Units that are hit often learn to shrug hits off.
class Skill_BufferSandbag : public StandingSkill, public IDamageNegationConsumer {
public:
    using StandingSkill::StandingSkill;
    void UpdateValues() override {
        if (negation) negation->SetSandbagMaximum(Clamp01(Value(0, 0.5f)));
    }
    void BindDamageNegation(DamageNegationService* service) override {
        if (service == negation) return;
        if (DamageNegationService* old = std::exchange(negation, service)) old->SetSandbagMaximum(0);
        UpdateValues();
    }
    void Cleanup() override { BindDamageNegation(nullptr); }

private:
    DamageNegationService* negation = nullptr;
};
REGISTER_SKILL(Skill_BufferSandbag);

// A share of all armor outlasts the combat.
class Skill_ConchShell : public PassiveSkill, public IArmorRetentionConsumer {
public:
    explicit Skill_ConchShell(SkillDataSO& data) : PassiveSkill(data) {
        listeners.OnLevelState([this](LevelState state) {
            if (state == LevelState::Shop) PlayBounce();
        });
    }
    void UpdateValues() override { Keep(Clamp01(Value(0, 0.1f)) * 100); }
    void BindArmorRetention(ArmorRetentionService* service) override {
        if (service == armorRetention) return;
        Keep(0);
        armorRetention = service;
        UpdateValues();
    }
    void Cleanup() override {
        listeners.Clear();
        BindArmorRetention(nullptr);
    }

private:
    static constexpr std::string_view KeepArmorSourceKey = "ConchShell";
    void Keep(float percent) {
        if (armorRetention) armorRetention->SetGlobalKeepArmorPercent(KeepArmorSourceKey, percent);
    }

    ArmorRetentionService* armorRetention = nullptr;
    SkillListeners listeners;
};
REGISTER_SKILL(Skill_ConchShell);

// What grows heavier with each destroyed item also gains that item's weight, once for each level.
class Skill_StarDust : public StandingSkill, public IWeightGrowthConsumer {
public:
    using StandingSkill::StandingSkill;
    void UpdateValues() override {
        if (weightGrowth) weightGrowth->SetBonus(this, static_cast<float>(Stack()));
    }
    void BindWeightGrowth(DestroyedItemWeightGrowthService* service) override {
        if (auto* old = std::exchange(weightGrowth, service)) old->RemoveBonus(this);
        UpdateValues();
    }
    void Cleanup() override { BindWeightGrowth(nullptr); }

private:
    DestroyedItemWeightGrowthService* weightGrowth = nullptr;
};
REGISTER_SKILL(Skill_StarDust);

// The guards and the princess move faster with each guard.
class Skill_ChargeBanner : public StandingSkill {
public:
    explicit Skill_ChargeBanner(SkillDataSO& data) : StandingSkill(data) {
        listeners.OnTrigger(ESkillTriggerType::OnCombatStart, [this] { UpdateValues(); });
        listeners.OnTrigger(ESkillTriggerType::OnTowerSpawned, [this] { UpdateValues(); });
        listeners.OnItemDead([this](FieldItem*) { UpdateValues(); });
    }
    void UpdateValues() override {
        SetMultiplier(1 + std::max(0.0f, Value(0, 0.05f)) * static_cast<float>(Helpers::CountGuardTowers()));
    }
    void Cleanup() override {
        listeners.Clear();
        SetMultiplier(1);
    }

private:
    static void SetMultiplier(float multiplier) {
        NewMetaSkillRuntime::SetGuardMoveSpeedMultiplier(multiplier);
        NewMetaSkillRuntime::SetPlayerMoveSpeedMultiplier(multiplier);
    }

    SkillListeners listeners;
};
REGISTER_SKILL(Skill_ChargeBanner);

}  // namespace
}  // namespace game::skill_kit
