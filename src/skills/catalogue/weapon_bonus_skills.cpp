// Skills that strengthen the princess's weapon in combat.

#include "mechanics/weight/weight_manager.h"
#include "player/princess_weapon_bonus.h"
#include "player/weapon_base.h"
#include "skills/catalogue/skill_kit.h"

namespace game::skill_kit {
namespace {

// Asks for its bonus in every frame of a combat. A tower that is carried as a weapon gets it as a tower does;
// a plain weapon gets it as added damage.
class WeaponBonusSkill : public StandingSkill {
public:
    // Without a key, plain weapons get nothing.
    WeaponBonusSkill(SkillDataSO& data, UnitBonusSet bonus, std::string_view weaponKey)
        : StandingSkill(data), weaponKey_(weaponKey), towerWeaponSource(std::move(bonus)) {
        listeners.OnPeace([this] { Apply(0); });
    }
    void LogicUpdate() override {
        StandingSkill::LogicUpdate();
        if (Helpers::IsInCombat()) Apply(Bonus());
    }
    void Cleanup() override {
        listeners.Clear();
        Apply(0);
    }

protected:
    virtual float Bonus() = 0;
    virtual void GiveTo(WeaponBase& weapon, float bonus) { weapon.SetAttackContribution(weaponKey_, bonus); }

    const std::string_view weaponKey_;
    SkillListeners listeners;

private:
    void Apply(float bonus) {
        const SceneObject* player = bonus != 0 ? PlayerObject() : nullptr;
        WeaponBase* weapon = player ? player->TryGetBelow<WeaponBase>() : nullptr;
        TowerBase* tower = player ? PrincessWeaponBonus::WeaponTower(weapon) : nullptr;
        if (tower || weaponKey_.empty()) weapon = nullptr;

        towerWeaponSource.RemoveIf([&](EntityWithData* unit) { return unit != tower; });
        if (tower) towerWeaponSource.Set(*tower, bonus);
        if (appliedWeapon && appliedWeapon.Get() != weapon)
            appliedWeapon->RemoveAttackContribution(weaponKey_);
        appliedWeapon = weapon;
        if (weapon) GiveTo(*weapon, bonus);
    }

    UnitBonusSet towerWeaponSource;
    Ref<WeaponBase> appliedWeapon;
};

// When the dragon is healed, her attack is doubled for a while.
class Skill_ArtificialHeart : public WeaponBonusSkill {
public:
    explicit Skill_ArtificialHeart(SkillDataSO& data)
        : WeaponBonusSkill(data,
                           {"Skill.ArtificialHeart.Attack", EUnitProperty::Atk, EPropertyBonusType::Percent},
                           "Skill.ArtificialHeart.WeaponAttack") {
        listeners.OnPeace([this] { bonusEndTime = 0; });
    }
    void LogicUpdate() override {
        for (const Ref<TowerBase>& tower : TowerSnapshot())
            if (Helpers::IsBasement(tower.Get()) && basementTowers.Add(tower))
                listeners += tower->OnRecovered.Subscribe([this](std::int32_t healed) {
                    if (healed > 0) bonusEndTime = Helpers::Now() + Value(0);
                });
        WeaponBonusSkill::LogicUpdate();
    }

private:
    float Bonus() override { return Helpers::Now() < bonusEndTime ? 100 : 0; }
    void GiveTo(WeaponBase& weapon, float percent) override {
        weapon.SetAttackPercentContribution(weaponKey_, percent);
    }

    float bonusEndTime = 0;
    OrderedSet<Ref<TowerBase>> basementTowers;
};
REGISTER_SKILL(Skill_ArtificialHeart);

// A tower that she carries attacks faster with each wound on the field.
class Skill_AtrocityMedal : public WeaponBonusSkill {
public:
    explicit Skill_AtrocityMedal(SkillDataSO& data)
        : WeaponBonusSkill(
              data,
              {"Skill.AtrocityMedal.AttackSpeed", EUnitProperty::AttackSpeed, EPropertyBonusType::Percent},
              {}) {}

private:
    static constexpr float kPercentPerWound = 2;

    float Bonus() override {
        float wounds = 0;
        for (const Ref<EnemyBase>& enemy : EnemySnapshot())
            wounds += static_cast<float>(SkillUtils::GetWoundStack(enemy.Get()));
        return std::min(kPercentPerWound * wounds, Value(0) * 100);
    }
};
REGISTER_SKILL(Skill_AtrocityMedal);

// The weight of everything on the field adds to her attack.
class Skill_ImpactDrill : public WeaponBonusSkill {
public:
    explicit Skill_ImpactDrill(SkillDataSO& data)
        : WeaponBonusSkill(data,
                           {"Skill.ImpactDrill.Attack", EUnitProperty::Atk, EPropertyBonusType::AddValue},
                           "Skill.ImpactDrill.WeaponAttack") {}

private:
    float Bonus() override { return std::floor(WeightManager::GetTotalWeight() * std::max(0.0f, Value(0))); }
};
REGISTER_SKILL(Skill_ImpactDrill);

// Each wounded enemy adds to her attack.
class Skill_BloodCollector : public WeaponBonusSkill {
public:
    explicit Skill_BloodCollector(SkillDataSO& data)
        : WeaponBonusSkill(data,
                           {"Skill.BloodCollector.Attack", EUnitProperty::Atk, EPropertyBonusType::AddValue},
                           "Skill.BloodCollector.WeaponAttack") {}

private:
    float Bonus() override {
        const auto wounded = std::ranges::count_if(*EnemySnapshot(), [](const Ref<EnemyBase>& enemy) {
            return SkillUtils::GetWoundStack(enemy.Get()) > 0;
        });
        return Value(0) * static_cast<float>(wounded);
    }
};
REGISTER_SKILL(Skill_BloodCollector);

}  // namespace
}  // namespace game::skill_kit
