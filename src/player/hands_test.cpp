// What is promised to the princess holds for whatever she holds.
#include "camp/camp_food_run_effect_controller.h"
#include "catalog/black_board/game_black_board.h"
#include "catalog/records/skill_data.h"
#include "combat/statuses/wound_runtime_service.h"
#include "field/entities/player_controller.h"
#include "field/grid/grid_unit_manager.h"
#include "field/obstacles/obstacle_spawner.h"
#include "field/physics2d/light_body.h"
#include "player/melee_weapon.h"
#include "run/loop/transition_manager.h"
#include "run/modes/survivor_weapon_slot.h"
#include "skills/focus_lens_temporary_controller.h"
#include "skills/skill_manager.h"
#include "skills/skill_ui_manager.h"
#include "testing/family_trial.h"
#include "testing/play_camp.h"
#include "testing/play_mechanisms.h"
#include "testing/play_run.h"
#include "testing/play_shop.h"
#include "testing/play_skills.h"
#include "testing/play_units.h"
#include "testing/skill_scenes.h"

namespace game {
namespace {

// Compares the princess's hits on dummies before and after something strengthens her. The helpers
// return numbers or a text of faults, so one run over many weapons can report each of them that
// falls short.
class Hands : public MechanismFixture {
protected:
    // The target stands 1.6 to the left of this place, at the same height.
    static constexpr Vector2 kPlace{-6, 0};
    // Sideways of her, so that nothing she has stands between.
    static constexpr Vector2 kTarget{-7.6f, 0};

    // Left empty so that each test chooses its own start: two begin on an open board, one in the
    // camp.
    void SetUp() override {}

    // The large health is meant to outlast the hits, and the static body keeps the target at its
    // distance when it is struck.
    EnemyBase& Target(std::string_view id) {
        EnemyBase& enemy = PutEnemy(*this, id, kTarget);
        enemy.FillHpTo(kDummyHealth);
        enemy.Rb()->SetBodyType(LightBodyType::Static);
        return enemy;
    }
    // The half second afterwards gives the field time to settle before the next target is put
    // there.
    void ClearEnemies() {
        for (EnemyBase* enemy : EnemiesOnField()) enemy->Recycle();
        Run(0.5);
    }
    // The middle one of the first hits on three enemies, as one may be critical. Who is executed counts for
    // none. What a wound adds stays the same, whatever the hit.
    int FirstHit() {
        std::array<int, 3> hits{};
        // The index moves on only after a hit above zero. If an enemy dies without one, its slot
        // stays 0 and is tried again with a new enemy.
        for (std::size_t taken = 0; taken<hits.size(); taken += hits[taken]> 0) {
            int& first = hits[taken];
            EnemyBase& enemy = Target("Knight");
            // Later hits on the same enemy are ignored once the slot is filled. The subscription
            // ends with each round, before the references it holds go out of scope.
            const Subscription watch = enemy.OnHPChanged.Subscribe([&](DamageInfo& hit) {
                if (first != 0) return;
                const std::int32_t wounds = enemy.Wounds()->GetWoundStack(&enemy);
                // A hit of 120 of which 20 come from wounds is noted as 100, so that the factors
                // are compared on the weapon's own damage.
                first = hit.damage - (wounds > 0 ? WoundDamageRules::BonusDamage(enemy, wounds) : 0);
            });
            // A weapon that never hits would keep the loop going for good, so the time limit
            // records a failure and gives up with 0.
            if (!RunUntil([&] { return first > 0 || enemy.IsDead(); })) {
                ADD_FAILURE() << "She hits nobody.";
                return 0;
            }
            ClearEnemies();
        }
        // Sorted, 100, 200 and 100 become 100, 100 and 200, and the middle one is the plain hit.
        // This holds for one critical hit among the three, not for two.
        std::ranges::sort(hits);
        return hits[1];
    }
    // One frozen enemy among the four is enough, at any moment before the limit. The field is
    // cleared either way, so later checks start without them.
    bool Freezes() {
        for (int i = 0; i < 4; ++i) Target("Common");
        const bool isFrozen =
            RunUntil([] { return std::ranges::any_of(EnemiesOnField(), &EnemyBase::HasFrozenStatus); }, 10);
        ClearEnemies();
        return isFrozen;
    }
    // A failed ASSERT leaves only this helper. The caller goes on, and the message says why the
    // food wasn't accepted.
    void Eat(CampFoodType food) {
        std::string message;
        ASSERT_TRUE(Find<CampFoodRunEffectController>().DebugSetActiveFood(food, message)) << message;
    }
    // In the middle of a fight, as the bonuses come and go there too.
    std::string MissingBonuses(bool shoots) {
        PlayerController::MainPlayer()->TeleportTo(kPlace);
        std::string faults;
        // Taken before any bonus is given; each later factor is measured against this one number.
        const int usual = FirstHit();
        // A difference of 1 is allowed for rounding: with a usual hit of 15 and a factor of 1.5
        // the aim is 22.5, and both 22 and 23 pass.
        const auto expect = [&](std::string_view what, double factor) {
            if (const int hit = FirstHit(); std::abs(hit - factor * usual) > 1)
                faults += Format("{0}: {1} in place of {2}. ", what, hit, usual);
        };
        // Only weapons that shoot are asked for these two. Each bonus is removed before the next
        // is measured, or the factors would mix.
        if (shoots) {
            // She stands in the middle of the glass.
            const Ref<SceneObject> lens = FocusLensTemporaryController::SpawnTemporaryLens(
                "Hands", PlayerController::MainPlayer()->BodyPosition(), 60, 50);
            expect("A lens", 1.5);
            World().Destroy(*lens);
            GrantSkill(*this, "S_PrismRail").Execute();
            expect("Prism Rail", 1 + SkillRecord("S_PrismRail").GetSkillAttributeValues(1)[0]);
            SkillUIManager::Instance()->RemoveSkill(&SkillRecord("S_PrismRail"));
        }
        GrantSkill(*this, "S_MagicStaff");
        expect("Magic Staff", 1 + SkillRecord("S_MagicStaff").GetSkillAttributeValues(1)[0]);
        SkillUIManager::Instance()->RemoveSkill(&SkillRecord("S_MagicStaff"));
        // The last of the damage checks, since no food is taken away here; the next one is put in
        // its place, and then only freezing is looked at.
        Eat(CampFoodType::Wine);
        expect("Wine", 2);
        Eat(CampFoodType::ColdCafe);
        if (!Freezes()) faults += "Iced Coffee freezes nobody. ";
        return faults;
    }
};

TEST_F(Hands, EveryWeaponGainsFromWhatStrengthensThePrincess) {
    StartOnOpenBoard(*this);
    StartQuietFight(*this);
    // An empty text means no faults. Whatever isn't a MeleeWeapon is taken to shoot.
    EXPECT_EQ(FaultsAmong(MembersOf(Family::Weapons),
                          [&](const std::string& id) {
                              GivePrincess(*this, id);
                              return MissingBonuses(!dynamic_cast<MeleeWeapon*>(&PrincessWeapon()));
                          }),
              "");
}

// What she shoots doesn't count as a blow.
TEST_F(Hands, TheFullMoonIsInTheBlowsOfEveryMeleeWeapon) {
    StartOnOpenBoard(*this);
    StartQuietFight(*this);
    PlayerController::MainPlayer()->TeleportTo(kPlace);
    const auto trial = [&](const std::string& id) -> std::string {
        GivePrincess(*this, id);
        // Gives the health lost by the time the first loss is seen, or 0 when the sheep isn't hurt
        // in time.
        const auto hitSheep = [&] {
            const EnemyBase& sheep = Target("Sheep");
            const std::int64_t lost = RunUntil([&] { return HealthLost(sheep) > 0; }) ? HealthLost(sheep) : 0;
            ClearEnemies();
            return lost;
        };
        const std::int64_t usual = hitSheep();
        GrantSkill(*this, "S_FullmoonFlask");
        const std::int64_t atFullMoon = hitSheep();
        SkillUIManager::Instance()->RemoveSkill(&SkillRecord("S_FullmoonFlask"));
        const bool strikes = dynamic_cast<MeleeWeapon*>(&PrincessWeapon());
        // The gain must be more than a twentieth of the dummy's health, so small differences
        // between hits don't count. Were that health 1000, 120 after 100 wouldn't be enough, but
        // 160 would.
        const bool isStronger = atFullMoon > usual + kDummyHealth / 20;
        // Fails in both directions: a melee weapon that doesn't gain is a fault, and so is a
        // shooting one that does.
        return usual > 0 && isStronger == strikes ? "" : Format("{0} and then {1}", usual, atFullMoon);
    };
    skill_scenes::AtNight([&] {
        EXPECT_EQ(FaultsAmong(MembersOf(Family::Weapons), trial), "");
        return 0;
    });
}

TEST_F(Hands, ASurvivorsGunGainsFromWhatStrengthensThePrincess) {
    StartInCamp(*this);
    // The mode is set before the change of scene, so the run already starts in it.
    GameBlackBoard::Instance()->SetGameMode(EGameMode::Survivor);
    ChangeScene(*this, TransitionManager::Instance()->gameplayIndex);
    WaitForShop(*this);
    // Removes obstacles that might stand between the gun and its target.
    Find<ObstacleSpawner>().ClearAllSpawnedObstacles();
    StartEmptyFight(*this);
    // A bullet, beams and a wave.
    EXPECT_EQ(
        FaultsAmong(std::vector<std::string>{"T_Pistol", "T_LaserGun", "T_PhotonRifle", "T_ForceWaveGun"},
                    [&](const std::string& id) {
                        // The gun is spawned without a tile and goes straight into the survivor's
                        // slot. The wave gun isn't asked for the lens and the Prism Rail, which
                        // are tried only with what shoots.
                        GridUnit* unit = GridUnitManager::Instance()->SpawnUnit(nullptr, id, {}, false);
                        SurvivorWeaponSlot::Current()->Attach(&unit->Get<TowerBase>());
                        return MissingBonuses(id != "T_ForceWaveGun");
                    }),
        "");
}

}  // namespace
}  // namespace game
