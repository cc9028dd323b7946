/*
 * Measures how often laser shots change direction with and without each of three cards, and
 * expects more bounces with a card. The direction of each live bullet is followed frame by frame,
 * and a sharp turn counts as a bounce. The first test takes guns from the catalog and compares
 * them with their own earlier count; the second does the same for shots fired from the main
 * player. In both, the count without a card must come first, since the later runs are measured
 * against it.
 */
#include "catalog/black_board/game_black_board.h"
#include "economy/coin_manager.h"
#include "engine/base/text.h"
#include "field/bullets/bullet_runtime.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_attack_solver_bullet.h"
#include "skills/skill.h"
#include "skills/skill_manager.h"
#include "skills/skill_utils.h"
#include "testing/family_trial.h"
#include "testing/play_mechanisms.h"
#include "testing/play_skills.h"
#include "testing/play_units.h"

namespace game {
namespace {

// The cards for bounces speak of lasers, and mean every gun of that family.
class BouncingLasers : public MechanismFixture {
protected:
    // Keeps the guns with the tag Laser, and drops those that are also in the family Guards.
    static std::vector<std::string> Lasers() {
        std::vector<std::string> guns = MembersOf(Family::Guns);
        const std::vector<std::string> guards = MembersOf(Family::Guards);
        std::erase_if(guns, [&](const std::string& id) {
            const TowerDataSO& gun = *GameBlackBoard::Instance()->GetTowerData(id);
            return std::ranges::count(gun.Tags, EItemTag::Laser) == 0 || std::ranges::count(guards, id) > 0;
        });
        return guns;
    }
    int MostBounces(const std::string& id) {
        ClearField();
        TowerBase& gun = PutTower(*this, id, {1, 3});
        PutGene(*this, "P_TTPaddle", CellsHeldBy(*gun.gridUnit).front() - Vector2Int{0, 1});
        return MostBouncesAt(DummyNear(gun, {-2, 0.5f}));
    }
    // Of the shot whose target is gone before it is reached.
    int MostBouncesAt(EnemyBase& enemy) {
        const Ref<EnemyBase> target = &enemy;
        std::map<std::int32_t, std::pair<Vector2, int>> shots;
        int most = 0;
        for (int frame = 0; frame < 400; ++frame) {
            Step();
            for (const BulletRuntime* shot : Bullets()) {
                // A shot seen for the first time is entered with its present direction, so its
                // first comparison is with itself and counts nothing.
                const auto [known, isNew] =
                    shots.try_emplace(shot->Identity.InstanceId, shot->Motion.Direction, 0);
                auto& [direction, bounces] = known->second;
                // A turn of more than about 8 degrees within one frame is a bounce; a slower curve
                // isn't, since the direction is renewed each frame.
                if (Dot(direction, shot->Motion.Direction) < 0.99f) most = std::max(most, ++bounces);
                direction = shot->Motion.Direction;
            }
            if (target && !shots.empty()) target->Recycle();
        }
        return most;
    }
    Skill* TakeCard(const char* id) { return &GrantSkill(*this, id, SkillRecord(id).MaxStack); }
    static void UseAnew(Skill* card) {
        if (card->SkillData()->SkillType != ESkillType::Active) return;
        // The reset comes first because the same card may be used up to ten times in a row.
        card->ResetResources();
        card->Execute();
    }

    // One of the cards leaves it to chance, so it may try again.
    static int MostOfSeveralShots(int usual, Skill* card, FunctionRef<int()> shoot) {
        int most = 0;
        // Stops at the first shot that beats the usual count. Earlier results may be overwritten,
        // as none of them was above it.
        for (int shot = 0; shot < 10 && most <= usual; ++shot) {
            UseAnew(card);
            most = shoot();
        }
        return most;
    }

    static constexpr const char* kCards[] = {"S_Skillet", "S_Kaleidoscope", "S_InfinityMirror"};
};

TEST_F(BouncingLasers, BounceMoreOftenWithEachCardForThem) {
    const std::vector<std::string> guns = SomeOf(Lasers(), 1, {"T_CoinRicochet", "T_BloodLaserRifle"});
    std::map<std::string, int> usual;
    const auto playAll = [&](const char* card) {
        StartOnOpenBoard(*this);
        CoinManager::Instance()->SetCoin(26);
        Fight();
        Skill* taken = card ? TakeCard(card) : nullptr;
        return FaultsAmong(guns, [&](const std::string& gun) -> std::string {
            // The run without a card only fills the table, so it reports no fault.
            if (!card) return usual[gun] = MostBounces(gun), "";
            const int bounces = MostOfSeveralShots(usual[gun], taken, [&] { return MostBounces(gun); });
            return bounces > usual[gun] ? ""
                                        : Format("{0} bounces without it, {1} with it", usual[gun], bounces);
        });
    };
    playAll(nullptr);
    for (const char* card : kCards) EXPECT_EQ(playAll(card), "") << card;
}

TEST_F(BouncingLasers, OfTheGloveToo) {
    const auto shoot = [&] {
        return MostBouncesAt(
            PutDummy(*this, PlayerController::MainPlayer()->BodyPosition() + Vector2{-2, 0.5f}));
    };
    const auto fight = [&] {
        StartOnOpenBoard(*this);
        StartQuietFight(*this, "Laser");
    };
    fight();
    const int usual = shoot();
    // Makes sure that there are bounces to compare with before the cards are tried.
    EXPECT_GT(usual, 0);
    for (const char* card : kCards) {
        fight();
        EXPECT_GT(MostOfSeveralShots(usual, TakeCard(card), shoot), usual) << card;
    }
}

}  // namespace
}  // namespace game
