/*
 * Measures how much health an enemy loses while its neighbour bears a trait, and compares that
 * with the loss beside a neighbour without one. The test first records the usual loss for every
 * gun and trap, then repeats the same staging for each chosen trait. LossBeside builds each
 * staging from an emptied field, so that nothing of one run is left to disturb the next.
 */
#include "engine/base/random.h"
#include "engine/base/text.h"
#include "testing/family_trial.h"
#include "testing/play_mechanisms.h"
#include "testing/play_units.h"

namespace game {
namespace {

// What an enemy's trait does to a shot is its own affair: who stands beside it loses as much as ever.
class Bystander : public MechanismFixture {
protected:
    // They strike whoever steps on them.
    static constexpr std::string_view kTraps[]{"T_BasicMine", "T_RustySpikes"};

    std::int64_t LossBeside(const std::string& trait, const std::string& gunId) {
        ClearField();
        // The same seed before each run, so that a difference in loss comes from the trait and not
        // from other rolls.
        Random::Shared() = Random(7);
        const TowerBase& gun = PutTower(*this, gunId, {1, 1});
        const bool isTrap = std::ranges::count(kTraps, gunId) > 0;
        EnemyBase &target = DummyNear(gun, isTrap ? Vector2{-0.1f, 0} : Vector2{2, 0}),
                  &bystander = DummyNear(gun, isTrap ? Vector2{0.1f, 0} : Vector2{2.6f, 0.5f});
        for (EnemyBase* enemy : {&target, &bystander}) Freeze(*enemy);
        if (!trait.empty()) GiveTrait(target, trait);
        Run(5);
        return HealthLost(bystander);
    }
};

TEST_F(Bystander, LosesAsMuchBesideAnyTrait) {
    Fight();
    std::vector<std::string> guns{"T_GrenadeLauncher", "T_FrostLauncher", "T_LavaGun", "T_AcidGun"};
    guns.insert(guns.end(), std::begin(kTraps), std::end(kTraps));
    std::map<std::string, std::int64_t> usual;
    for (const std::string& gun : guns) {
        usual[gun] = LossBeside("", gun);
        EXPECT_GT(usual[gun], 0) << gun;
    }
    const auto trial = [&](const std::string& trait) {
        std::string faults;
        // A fifth of the usual loss is allowed either way: of 100 usual, 80 to 120 pass. The
        // division is of integers, so a usual loss below 5 must be matched exactly.
        for (const std::string& gun : guns)
            if (const std::int64_t loss = LossBeside(trait, gun);
                std::abs(loss - usual[gun]) > usual[gun] / 5)
                faults += Format("{0} takes {1} and not {2}; ", gun, loss, usual[gun]);
        return faults;
    };
    const FamilyException exceptions[]{{"GE_ET_Flash", "it jumps away, and the next shots are for the other"},
                                       {"GE_ET_MagicProtection", "what it swallows is fired at the other"}};
    const std::vector<std::string> traits =
        SomeOf(MembersOf(Family::Traits), 4, {"GE_ET_Shield", "GE_ET_DiffuseReflection"});
    EXPECT_EQ(FaultsAmong(traits, trial, exceptions), "");
}

}  // namespace
}  // namespace game
