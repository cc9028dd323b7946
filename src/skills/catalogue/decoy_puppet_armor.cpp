#include "skills/catalogue/decoy_puppet_armor.h"

#include "catalog/damage/damage_int_math.h"
#include "engine/content/instantiate.h"
#include "engine/registry/register.h"
#include "skills/catalogue/skill_kit.h"

namespace game {

using namespace skill_kit;

REGISTER_TYPE(DecoyPuppetArmor);

namespace {

// Every enemy asks in every frame, so they are listed. The oldest comes first.
std::vector<Ref<DecoyPuppetArmor>> ActivePuppets;

// Drops a puppet at the princess's feet. Under its bond, the mana that units gain mends the puppets.
class Skill_DecoyDoll : public ActiveSkill, public ManaListener {
public:
    explicit Skill_DecoyDoll(SkillDataSO& data) : ActiveSkill(data) {
        listeners.OnPeace([this] { DestroyAll(puppets); });
    }
    using ActiveSkill::Execute;
    void Execute() override {
        const PlayerController* player = Helpers::MainPlayer();
        const Ref<SceneObject> puppetTemplate = Load<SceneObject>("Prefabs/Skills/DecoyPuppet");
        if (!CheckCanExecute() || !player || !puppetTemplate) return;
        ActiveSkill::Execute();
        std::erase_if(puppets, [](const Ref<SceneObject>& puppet) { return !puppet; });
        if (puppets.empty()) manaProgress = 0;
        SceneObject& puppet =
            Instantiate(*puppetTemplate, Placement{.position = Vector3{player->BodyPosition(), 0}});
        puppet.SetName("Skill_DecoyDoll_Runtime");
        puppets.emplace_back(&puppet);
        const std::int32_t puppetArmor = Count(Value(0, 200));
        puppet.Get<DecoyPuppetArmor>().Initialize(puppetArmor);
    }
    void Cleanup() override {
        listeners.Clear();
        BindManaSession(nullptr);
        DestroyAll(puppets);
    }

private:
    static constexpr std::string_view kBond = "B_ManaPuppet";

    void OnManaGained(SceneObject&, std::int32_t amount) override {
        std::erase_if(puppets, [](const Ref<SceneObject>& puppet) { return !puppet; });
        if (puppets.empty() || !Bonds::IsActive(kBond)) return;
        const std::int32_t times =
            TakeSteps(manaProgress, amount, Count(Bonds::GetAttributeValue(kBond, 0, 20), 1));
        if (times < 1) return;
        for (const Ref<SceneObject>& puppet : puppets)
            puppet->Get<DecoyPuppetArmor>().AddArmor(DamageIntMath::Multiply(
                Count(Bonds::GetAttributeValue(kBond, 1, 20)), static_cast<float>(times)));
        PlayBounce();
    }

    std::vector<Ref<SceneObject>> puppets;
    std::int32_t manaProgress = 0;
    SkillListeners listeners;
};
REGISTER_SKILL(Skill_DecoyDoll);

}  // namespace

SceneObject* DecoyPuppetArmor::TryGetTauntTarget(const EnemyBase* enemy) {
    if (!enemy || enemy->IsDead()) return nullptr;
    SceneObject* nearest = nullptr;
    float reach = TauntRangeInCells * TauntRangeInCells;
    for (const Ref<DecoyPuppetArmor>& puppet : ActivePuppets) {
        if (!puppet || puppet->IsDead() || !puppet->IsActiveAndEnabled()) continue;
        const float gap =
            (puppet->Transform().Position() - enemy->Transform().Position()).XY().SquaredLength();
        if (gap > reach) continue;
        reach = gap;
        nearest = &puppet->Object();
    }
    return nearest;
}

void DecoyPuppetArmor::Initialize(std::int32_t armor) {
    armor_ = std::max(armor, 0);
    SwitchStandPoint(side_);
    ActivePuppets.emplace_back(this);
    OnInitialized.Raise();
    if (armor_ < 1) Die();
}

void DecoyPuppetArmor::SwitchStandPoint(UnitStandPoint side) {
    side_ = side;
    Object().SetLayer(GetIUnitLayer(side));
}

void DecoyPuppetArmor::AddArmor(std::int32_t amount) {
    if (amount < 1 || isDead_) return;
    const std::int32_t before = std::exchange(armor_, AddSaturating(armor_, amount));
    OnArmorChanged.Raise(before, armor_);
}

void DecoyPuppetArmor::TakeDamage(DamageInfo& hit) {
    if (hit.damage < 1 || isDead_) return;
    if (hit.combatDamage ? !hit.combatBeforeHitResolved && !BeforeCombatDamage(hit)
                         : !hit.beforeHitResolved && !BeforeHitted(hit))
        return;
    if (!hit.combatDamage) OnUnitHurt.Raise(hit);
    OnCombatDamageResolving.Raise(hit);
    const std::int32_t before = std::exchange(armor_, armor_ - Clamp(hit.damage, 0, armor_));
    if (before != armor_) OnArmorChanged.Raise(before, armor_);
    if (armor_ < 1) Die();
}

HostDamageResult DecoyPuppetArmor::TakeCombatDamageWithResult(DamageInfo& hit) {
    const bool wasDead = isDead_;
    const std::int32_t before = armor_;
    hit.combatDamage = true;
    TakeDamage(hit);
    return {.ResolvedDamage = std::max(hit.damage, 0),
            .AppliedDamage = std::max(before - armor_, 0),
            .Killed = isDead_ && !wasDead,
            .Committed = armor_ < before};
}

void DecoyPuppetArmor::Die() {
    if (std::exchange(isDead_, true)) return;
    OnDead.Raise();
    World().Destroy(Object());
}

void DecoyPuppetArmor::OnDestroy() {
    std::erase(ActivePuppets, Ref(this));
}

}  // namespace game
