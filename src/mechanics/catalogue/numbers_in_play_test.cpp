// What a charm does for a player: the same fight is played with its numbers and with others. Enemies walk in
// from the edge of the field, and nobody is given armor, mana, frost or a helper that a rule would like. Two
// pistols and the first gun of its family stand beside it, as on any board.
#include "catalog/records/gene_data.h"
#include "catalog/records/tower_data.h"
#include "engine/base/scope_exit.h"
#include "engine/base/text.h"
#include "engine/content/assets.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/field_item.h"
#include "field/grid/grid_cells_group.h"
#include "field/grid/grid_unit.h"
#include "run/loop/level_manager.h"
#include "testing/family_trial.h"
#include "testing/fight_outcome.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_next_run.h"
#include "testing/play_run.h"

namespace game {
namespace {

// The others are placed by this cell: the pistols at {0, 4} and {1, 3}, and the gun of the family
// above the subject, at {1, 5} if that is one cell high.
constexpr Vector2Int kSubject{1, 4};
constexpr int kSeconds = 13;

// The first tag in the list that has a gun here decides. A `break` leaves only the switch, so a
// tag without a gun passes on to the next: Normal and then Freeze gives "T_IceShooter". With no
// match, or no tags, it is "T_AK47".
const char* FirstGunOf(const std::vector<EItemTag>& tags) {
    for (const EItemTag tag : tags) switch (tag) {
            case EItemTag::Poison: return "T_PoisonGun";
            case EItemTag::Freeze: return "T_IceShooter";
            case EItemTag::Explosive: return "T_GrenadeLauncher";
            case EItemTag::Defend: return "T_SapphireWall";
            case EItemTag::Blood: return "T_BloodPistol";
            case EItemTag::Nature: return "T_SeedSower";
            case EItemTag::Heavy: return "T_StoneBreaker";
            case EItemTag::Mana: return "T_MagPolestar";
            case EItemTag::Energy: return "T_ChargeGun";
            case EItemTag::Laser: return "T_PhotonRifle";
            case EItemTag::Guard: return "T_StdSentry";
            default: break;
        }
    return "T_AK47";
}

class NumbersInPlay : public PlayFixture {
protected:
    struct Record {
        // These point into the loaded record itself, so what a trial writes there is what the next
        // `Play` is fought with. They are used after the `Ref` that found them is gone, so the
        // record must stay loaded.
        std::string* numbers = nullptr;
        const std::vector<EItemTag>* tags = nullptr;
    };
    static Record RecordOf(const std::string& id) {
        // Whatever isn't a tower is taken for a gene, so the id must name one of the two.
        if (const Ref<TowerDataSO> tower = Load<TowerDataSO>("SO/Towers/" + id))
            return {&tower->MechParams, &tower->Tags};
        const Ref<GeneDataSO> gene = Load<GeneDataSO>("SO/Genes/" + id);
        return {&gene->MechParams, &gene->Tags};
    }

    // A fight and the shop after it. It ends early once it has gone another way than `before`.
    FightOutcome Play(const std::string& id, const FightOutcome& before = {}) {
        const UnwatchedTime wait(*this);
        StartOnOpenBoard(*this);
        // One test plays many fights on the same fixture. The order of the `Watch` calls below is
        // the order of the numbers in the outcome, and must be the same in both fights that are
        // compared.
        items_.clear();
        const GridUnit& subject = PutUnit(*this, id, kSubject);
        Watch(subject);
        Watch(PutUnit(*this, "T_Pistol", kSubject - Vector2Int{1, 0}));
        Watch(PutUnit(*this, "T_Pistol", kSubject - Vector2Int{0, 1}));
        Watch(PutUnit(*this, FirstGunOf(*RecordOf(id).tags),
                      kSubject + Vector2Int{0, subject.CellsGroup()->Height()}));
        FightOutcome outcome;
        const FightOutcome statsBefore = Stats();
        StartEmptyFight(*this);
        const auto hasParted = [&] {
            // Being shorter is no difference: {1, 2} against {1, 2, 3} has not parted, while {1,
            // 5} has. Without this, each fight would seem to part at its first look, as `before`
            // is already complete.
            return !before.empty() && std::ranges::mismatch(outcome, before).in1 != outcome.end();
        };
        for (int second = 0; second < kSeconds; ++second) {
            SendEnemy(second);
            for (int third = 0; third < 3; ++third) {
                Run(1.0 / 3);
                NoteField(items_, outcome);
            }
            // The outcome then lacks the shop and the growth, but it already differs from
            // `before`, which is all the caller asks.
            if (hasParted()) return outcome;
        }
        WinFight(*this);
        LevelManager::Instance()->SkipRound(1);
        WaitForOpenShop(*this);
        Run(2);
        NoteField(items_, outcome);
        // What it has grown by will show in the fights to come. Once an item is lost, the others' plain
        // numbers count too, so this part is lenient.
        const FightOutcome stats = Stats();
        // Only the change counts: a reward of 5 that has become 7 adds 2. A figure that merely
        // stands higher from the start cancels out, and doesn't pass for an effect of the fight.
        for (std::size_t i = 0; i < stats.size(); ++i) outcome.push_back(stats[i] - statsBefore[i]);
        return outcome;
    }

private:
    // An item may be destroyed during the fight, so it is held by a `Ref`, which `Stats` tests
    // before it reads.
    void Watch(const GridUnit& unit) { items_.emplace_back(unit.Get<FieldItem>()); }

    // They come in a broad stream. Some reach the guns.
    void SendEnemy(int second) {
        // The heights go round through -1.5, -0.2, 1.1 and 2.4.
        const float y = -1.5f + 1.3f * static_cast<float>(second % 4);
        // The archer is asked for first, so second 11, which fits both rules, brings an archer. In
        // 13 seconds archers come at 5 and 11, armored ones at 3 and 7.
        const char* kind = second % 6 == 5 ? "Archer" : second % 4 == 3 ? "Armor" : "Common";
        // Health grows from 1 time at the start to 2.5 times at second 12, while the extra enemy
        // of the even seconds keeps its own.
        PutEnemy(*this, kind, {-9, y}).MultiplyHp(1 + static_cast<float>(second) / 8, true);
        if (second % 2 == 0) PutEnemy(*this, "Common", {-8.5f, 2 - y});
    }

    // Lost items are left out rather than written as zeros, so the list gets shorter and the
    // numbers after them move up.
    FightOutcome Stats() const {
        FightOutcome stats;
        for (const Ref<FieldItem>& item : items_) {
            if (!item || !item->UnitState()) continue;
            stats.push_back(item->Reward());
            NoteNumbers(*item, stats);
        }
        return stats;
    }

    std::vector<Ref<FieldItem>> items_;
};

// The text "float,1.5;int,3" with all numbers changed.
std::string Changed(const std::string& numbers, FunctionRef<double(std::size_t index, double own)> change) {
    // With the factor `index + 2`, 1.5 and 3 become 3 and 9. An empty entry is dropped and uses up
    // no index.
    std::string text;
    std::size_t index = 0;
    for (const std::string& entry : Split(numbers, ";")) {
        if (entry.empty()) continue;
        const std::vector<std::string> typeAndValue = Split(entry, ",");
        text += Format("{0}{1},{2}", text.empty() ? "" : ";", typeAndValue[0],
                       change(index++, std::stod(typeAndValue[1])));
    }
    return text;
}

// Charms that wait for something which this fight doesn't have. `EveryUnit` and the tests of their rules
// bring it.
std::vector<FamilyException> CharmsThatNeedMore() {
    const std::pair<const char*, std::vector<const char*>> kinds[] = {
        {"it is a coating, and is dropped on a unit",
         {"P_AlloyCoating", "P_DiamondCoating", "P_GildedCoating", "P_GlassCoating", "P_KineticCoating",
          "P_LegendCoating", "P_RegenCoating"}},
        {"it needs seeds and fruit",
         {"P_BlastFruit", "P_FrozenBloom", "P_FruitBasket", "P_GrowthHormone", "P_ManaFruit",
          "P_RainforestCycler"}},
        {"it needs mana",
         {"P_BlightedManaOrb", "P_BloodWhip", "P_ManaNest", "P_ManaWateringCan", "P_ShadowBell"}},
        {"it needs frozen enemies",
         {"P_BloodIcePick", "P_GlacialCup", "P_IcePickel", "P_IcePrismMirror", "P_IcebreakerAxe",
          "P_VeskManaOrb"}},
        {"it needs rage", {"P_BloodPact"}},
        {"it needs armor", {"P_Harden", "P_IronBloodfang", "P_IronbloodCage", "P_GlassWateringCan"}},
        {"it needs overhealing", {"P_BloodleadIngot", "P_MidasBloodfang"}},
        {"it needs acid pools", {"P_BogLaserHub"}},
        {"it needs neighbors that act when they are destroyed", {"P_ChainedDetonator"}},
        {"it needs a safe and its key", {"P_ClassifiedSafe", "P_LuckyKey", "P_Safe"}},
        {"it needs critical hits", {"P_CrystalKnot"}},
        {"it needs kills by explosions", {"P_FragGrenade"}},
        {"it needs shots that reach the edge of the field",
         {"P_IronRuler", "P_SagePaddle", "P_ToxicRicochet", "P_TriangleRuler"}},
        {"it needs phantoms", {"P_PhantomRecycler", "P_PhantomWeight", "P_ShadowClip", "P_ShadowRefraction"}},
        {"it needs sheep", {"P_SheepShears", "P_ShepherdsBell"}},
        {"it needs spikes", {"P_SpearHead"}},
        {"it needs enemies behind each other", {"P_IcePiercer"}},
        {"it needs shots that fly at it", {"P_ShadePlate"}},
        {"it needs rare items", {"P_ValuationCube"}},
    };
    // The reasons and ids are literals, so they outlast the table they are copied from.
    std::vector<FamilyException> all;
    for (const auto& [reason, ids] : kinds)
        for (const char* id : ids) all.push_back({id, reason});
    return all;
}

TEST_F(NumbersInPlay, EachCharmMakesADifferenceOrHasAReason) {
    const auto trial = [&](const std::string& id) -> std::string {
        std::string& numbers = *RecordOf(id).numbers;
        if (numbers.empty()) return "";
        // `own` is a copy taken before anything is changed. The guard puts it back on the early
        // returns too, since later trials read the same record.
        const ScopeExit restore([&numbers, own = numbers] { numbers = own; });
        const FightOutcome usual = Play(id);
        // Numbers 1 and 4 become 2 and 12, then 2 and 1, then 100 and 100. A 0 stays 0 when
        // multiplied, but the other two change it.
        const std::string variations[] = {
            Changed(numbers,
                    [](std::size_t index, double own) { return own * static_cast<double>(index + 2); }),
            Changed(numbers, [](std::size_t, double own) { return own == 1 ? 2 : 1.0; }),
            Changed(numbers, [](std::size_t, double) { return 100.0; })};
        for (const std::string& variation : variations) {
            numbers = variation;
            // One variation that is felt is enough. All numbers change together, so this doesn't
            // tell which of them did it.
            if (Play(id, usual) != usual) return "";
        }
        return "whatever its numbers are, the fight is the same";
    };
    constexpr std::size_t kUsuallyTried = 8;
    EXPECT_EQ(FaultsAmong(SomeOf(MembersOf(Family::Charms), kUsuallyTried), trial, CharmsThatNeedMore()), "");
}

}  // namespace
}  // namespace game
