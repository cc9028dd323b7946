// Skills that act on the princess, or on the enemies around her.

#include "combat/statuses/frozen_effect_service.h"
#include "combat/statuses/host_damage_commit.h"
#include "field/enemies/movement/enemy_movement_controller.h"
#include "skills/catalogue/skill_kit.h"

namespace game::skill_kit {
namespace {

// Her attacks do more damage.
class Skill_MagicStaff : public PassiveSkill {
public:
    using PassiveSkill::Execute;
    using PassiveSkill::PassiveSkill;
    SkillValue Execute(const SkillValue& value) override {
        if (!CheckCanExecute()) return value;
        ConsumeResources();
        const std::int32_t* damage = std::get_if<std::int32_t>(&value);
        // Rounded up, so any real bonus adds at least 1 to a positive hit: with 0.25 a damage of
        // 10 becomes 13, and 1 becomes 2.
        return damage ? SkillValue(ToInt32(std::ceil((Value(0) + 1) * static_cast<float>(*damage)))) : value;
    }
};
REGISTER_SKILL(Skill_MagicStaff);

// She is heavy enough to shove enemies aside.
class Skill_ProteinPowder : public StandingSkill {
public:
    // The mass is read here, before UpdateValues replaces it, since Cleanup gives it back.
    explicit Skill_ProteinPowder(SkillDataSO& data)
        : StandingSkill(data), player(Helpers::MainPlayer()), originalMass(player ? player->BodyMass() : 0) {}
    void UpdateValues() override {
        targetMass = Value(0, 100);
        ApplyMass();
    }
    void ApplyMass() {
        if (player) player->SetBodyMass(targetMass);
    }
    void Cleanup() override {
        // The exchange empties the reference, so a second Cleanup or a late ApplyMass changes
        // nothing.
        if (const Ref<PlayerController> held = std::exchange(player, nullptr))
            held->SetBodyMass(originalMass);
    }

private:
    // Must stay declared before originalMass, whose initializer reads it; members are initialized
    // in the order of their declaration.
    Ref<PlayerController> player;
    float originalMass, targetMass = 0;
};
REGISTER_SKILL(Skill_ProteinPowder);

// Freezes the enemies around her.
class Skill_IceCube : public ActiveSkill {
public:
    using ActiveSkill::ActiveSkill;
    using ActiveSkill::Execute;
    void Execute() override {
        if (!CheckCanExecute()) return;
        ActiveSkill::Execute();
        const float freezeRange = Value(0);
        GameLog::LogFormat("[Skill_IceCube] Execute, freezeRange: {0}", freezeRange);
        // With the bond the range does not matter and all living enemies are taken.
        for (const Ref<EnemyBase>& enemy : Bonds::IsActive("B_AbsoluteZero")
                                               ? Helpers::LivingEnemies()
                                               : EnemiesAroundPlayer(freezeRange)) {
            // Effects on one enemy may reach others in the list, so each is tested again when its
            // turn comes.
            if (!enemy || enemy->IsDead() || !enemy->IsActiveAndEnabled()) continue;
            bool applied = false;
            if (FrozenEffectService* frost = enemy->FrozenEffects())
                frost->TryApply(enemy.Get(), nullptr, PlayerObject(), Value(1, 2), kMassFactor, true,
                                applied);
            // Called whether or not the frost took hold, as the result in applied is not looked
            // at.
            BondEffects::OnIceCubeFrozen(enemy.Get(), Helpers::MainPlayer());
        }
    }

private:
    static constexpr float kMassFactor = 2;
};
REGISTER_SKILL(Skill_IceCube);

// Blows the enemies around her away, in three gusts.
class Skill_Fan : public ActiveSkill {
public:
    using ActiveSkill::ActiveSkill;
    using ActiveSkill::Execute;
    void Execute() override {
        if (!CheckCanExecute()) return;
        ActiveSkill::Execute();
        // Blow takes one off at once, so the other two come from LogicUpdate, about 0.2 and 0.4
        // seconds after the cast. A cast while gusts are left starts again at three.
        gustsLeft = executeTimes;
        Blow();
        PlayerController* player = Helpers::MainPlayer();
        BondEffects::OnFanUsed(player, Value(0));
        if (player) player->PlayBlowFeedback();
    }
    void LogicUpdate() override {
        ActiveSkill::LogicUpdate();
        if (gustsLeft < 1) return;
        executeTimer += FrameSeconds();
        if (executeTimer >= executeInterval) Blow();
    }

private:
    static constexpr float pushForce = 3.5f, executeInterval = 0.2f;
    static constexpr std::int32_t executeTimes = 3;

    void Blow() {
        --gustsLeft;
        executeTimer = 0;
        const float pushRadius = Value(0);
        // The enemies are gathered anew for each gust, so one that came near in the meantime is
        // pushed as well.
        for (const Ref<EnemyBase>& enemy : EnemiesAroundPlayer(pushRadius)) {
            const Vector2 away =
                (enemy->Transform().Position() - PlayerObject()->Transform().Position()).XY();
            // The direction has length 1, so the push is as strong at the edge as close by. It
            // lasts as long as the gap between gusts, so that each push runs on into the next.
            if (EnemyMovementController* movement = enemy->MovementController())
                movement->ApplyPush(away.Normalized(), pushForce, executeInterval);
        }
    }

    std::int32_t gustsLeft = 0;
    float executeTimer = 0;
};
REGISTER_SKILL(Skill_Fan);

// She dashes.
class Skill_Feather : public CooldownSkill {
public:
    using CooldownSkill::CooldownSkill;
    using CooldownSkill::Execute;
    void Execute() override {
        if (!CheckCanExecute()) return;
        ActiveSkill::Execute();
        // A counted reference, because the callbacks below keep her beyond this call.
        const Ref<PlayerController> player = Helpers::MainPlayer();
        if (!player) return;
        const bool crushes = Bonds::IsActive("B_CrushRoller");
        // Stays empty without the bond, so the steps of the dash are then not reported.
        PlayerController::DashMoved moved;
        if (crushes) {
            BondEffects::OnFeatherDashStarted(player.Get());
            moved = [player](Vector2 from, Vector2 to) {
                BondEffects::OnFeatherDashMoved(player.Get(), from, to);
            };
        }
        // With a distance of 3 and 0.25 seconds she moves at 12 units a second on average.
        player->DashDistance(
            Value(0, 3), dashDuration,
            [player](float distance) { BondEffects::OnFeatherDashCompleted(player.Get(), distance); },
            std::move(moved), crushes);
    }

private:
    static constexpr float dashDuration = 0.25f;

    // A dash that is cast while another lasts would be lost. The Dice may have become a second feather.
    bool CheckCanExecute() const override {
        const PlayerController* player = Helpers::MainPlayer();
        // A missing player does not forbid the cast here; Execute looks for her itself.
        return CooldownSkill::CheckCanExecute() && !(player && player->IsDashing());
    }
    float CooldownSeconds() const override { return Value(1, SkillData()->SkillCastLimitValue); }
};
REGISTER_SKILL(Skill_Feather);

// For a while she touches all that stands on the field.
class Skill_InvisibleHand : public ActiveSkill {
public:
    using ActiveSkill::ActiveSkill;
    bool HelpsOthersToReach() const override { return true; }
    using ActiveSkill::Execute;
    void Execute() override {
        if (!CheckCanExecute()) return;
        ActiveSkill::Execute();
        PlayerController* player = Helpers::MainPlayer();
        if (!player) return;
        // Starts from the present radius, so the skill can widen her reach but not shrink it.
        float radius = player->TouchRadius();
        for (const Ref<FieldItem>& item : PlacedItems()) {
            const Vector2 way = (item->Transform().Position() - player->Transform().Position()).XY();
            // The farthest item decides: one that lies 3 across and 4 up is 5 away and asks for a
            // radius of 7.
            radius = std::max(radius, way.Length() + expandRadiusPadding);
        }
        const float expandDuration = Value(0);
        player->ExpandTouchRadius(radius, expandDuration);
        BondEffects::OnInvisibleHandActivated(expandDuration);
    }

private:
    // The radius is worked out once, at the cast. The padding gives her some room to walk before
    // the farthest item falls out of reach.
    static constexpr float expandRadiusPadding = 2;
};
REGISTER_SKILL(Skill_InvisibleHand);

// Enemies that touch her are hurt.
class Skill_Thorns : public PassiveSkill {
public:
    using PassiveSkill::Execute;
    using PassiveSkill::PassiveSkill;
    // The incoming value goes back unchanged in every case; the harm to the enemies is a side
    // effect of the call.
    SkillValue Execute(const SkillValue& value) override {
        if (!CheckCanExecute()) return value;
        const std::vector<Ref<EnemyBase>> enemies = EnemiesAroundPlayer(touchRadius);
        // Spent once for each call, however many enemies are hit, and not at all when none is
        // near.
        if (!enemies.empty()) ConsumeResources();
        for (const Ref<EnemyBase>& enemy : enemies) {
            if (!enemy || enemy->IsDead()) continue;
            DamageInfo hit;
            // A negative value counts as 0 before the bond works out the damage for this enemy.
            hit.damage = BondEffects::ResolveThornsDamage(enemy.Get(), std::max(0, ToInt32(Value(0))), 1);
            hit.sourceID = "T_Princess";
            hit.hitPosition = enemy->Transform().Position();
            HostDamageCommit::CommitDamage(enemy.Get(), hit);
        }
        return value;
    }

private:
    static constexpr float touchRadius = 0.5f;
};
REGISTER_SKILL(Skill_Thorns);

}  // namespace
}  // namespace game::skill_kit
