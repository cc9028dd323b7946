// What a tower's card promises, in a real wave: each of its numbers is changed alone, and the same wave must
// go another way. Round the tower stand others of its families, as on the board of a player who has chosen
// them. The princess walks to the enemies, and nobody is given armor, mana, frost or a better place.
#include "catalog/records/gene_data.h"
#include "catalog/records/tower_data.h"
#include "economy/coin_manager.h"
#include "engine/base/random.h"
#include "engine/base/scope_exit.h"
#include "engine/base/test_mode.h"
#include "engine/base/text.h"
#include "engine/content/assets.h"
#include "field/bullets/bullet_runtime.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/field_item.h"
#include "field/entities/player_controller.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit.h"
#include "run/loop/level_manager.h"
#include "run/waves/wave_manager.h"
#include "testing/family_trial.h"
#include "testing/fight_outcome.h"
#include "testing/machine_player.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_next_run.h"
#include "testing/play_run.h"

namespace game {
namespace {

// The longest that a wave is watched, at 60 steps a second: 2400 steps.
constexpr int kSeconds = 40;

// One number of "float,1.5;int,3", or of the text for the neighbors.
struct Number {
    // A pointer to the member says which of the tower's two texts is meant, and `index` counts
    // within that text alone.
    std::string TowerDataSO::*text;
    std::size_t index;
};

// Only the entry at `index` changes, and it must exist. An int is rounded and kept at 1 or more: a
// third of 1 is 1 again, so the text may come back as it was, which the caller has to check.
std::string Changed(const std::string& numbers, std::size_t index, FunctionRef<double(double)> change) {
    std::vector<std::string> entries = Split(numbers, ";");
    const std::vector<std::string> typeAndValue = Split(entries[index], ",");
    const double value = change(std::stod(typeAndValue[1]));
    entries[index] = Format("{0},{1}", typeAndValue[0],
                            typeAndValue[0] == "int" ? std::max(1.0, std::round(value)) : value);
    std::string text;
    for (const std::string& entry : entries) text += (text.empty() ? "" : ";") + entry;
    return text;
}

// The gun's own numbers come first, then those for the neighbors. With three of its own, places 3
// and 4 are entries 0 and 1 of `TagParams`. `SilentNumbers` and the faults use these places, so
// the order must stay. An empty text adds nothing.
std::vector<Number> NumbersOf(const TowerDataSO& tower) {
    std::vector<Number> numbers;
    for (const auto text : {&TowerDataSO::MechParams, &TowerDataSO::TagParams})
        for (std::size_t i = 0; !(tower.*text).empty() && i < Split(tower.*text, ";").size(); ++i)
            numbers.push_back({text, i});
    return numbers;
}

// What a shop may bring to a player with the tokens of these tags.
struct Company {
    // Only `charms` may be empty, which `Build` allows for. The other two are filled up in
    // `CompanyOf`, so that there is something to pick.
    std::vector<std::string> charms, small, large;
};
template <class Record>
bool IsOfFamily(const Record& record, const TowerDataSO& tower) {
    // Normal links two items only if it is the tower's single tag: a tower with Normal and Freeze
    // has its family by Freeze alone. The tower isn't its own company.
    return record.ID != tower.ID && std::ranges::any_of(tower.Tags, [&](EItemTag tag) {
               return (tag != EItemTag::Normal || tower.Tags.size() == 1) &&
                      std::ranges::count(record.Tags, tag) > 0;
           });
}
Company CompanyOf(const TowerDataSO& tower) {
    Company company;
    // A charm must fit the one cell left for it beside the tower, and one whose link mask is
    // `None` is passed over.
    for (const std::string& id : MembersOf(Family::Charms))
        if (const auto charm = Load<GeneDataSO>("SO/Genes/" + id);
            charm->Shape == GridCellsShape::s1x1 &&
            charm->LinkEffectTargetMask != LinkEffectTargetMask::None && IsOfFamily(*charm, tower))
            company.charms.push_back(id);
    for (const std::string& id : MembersOf(Family::Guns)) {
        const auto gun = Load<TowerDataSO>("SO/Towers/" + id);
        if (!IsOfFamily(*gun, tower)) continue;
        if (gun->Shape == GridCellsShape::s1x1) company.small.push_back(id);
        if (gun->Shape == GridCellsShape::s2x1) company.large.push_back(id);
    }
    // The pistol only fills a gap, while the two guns below join the large ones in any case.
    if (company.small.empty()) company.small = {"T_Pistol"};
    for (const char* id : {"T_DoublePistol", "T_BurstRifle"}) company.large.emplace_back(id);
    return company;
}

class NumbersInWaves : public PlayFixture {
protected:
    // A wave and the shop after it. It ends early once it has gone another way than `before`.
    FightOutcome Play(const TowerDataSO& tower, int board, const FightOutcome& before = {}) {
        // Stronger towers and later boards meet later rounds, up to 10. With a rank of 1, boards
        // 0, 1 and 2 give rounds 3, 5 and 7, and board 3 gives 3 again.
        StartWave(tower, board, std::min(10, 2 + static_cast<int>(tower.RankLevel) + 2 * (board % 3)));
        MachinePlayer hand(*this, 1);
        FightOutcome outcome;
        const auto hasParted = [&] {
            return !before.empty() && std::ranges::mismatch(outcome, before).in1 != outcome.end();
        };
        for (int frame = 1; frame <= 60 * kSeconds && LevelManager::CurrentState() == LevelState::Combat;
             ++frame) {
            // She is steered at frames 1, 21, 41 and so on, three times a second.
            if (frame % 20 == 1) hand.WalkTowards(WayToEnemy());
            Step();
            // The field is noted four times a second and compared once, after the fourth note.
            if (frame % 15 == 0) NoteField(items_, outcome);
            if (frame % 60 == 0 && hasParted()) return outcome;
        }
        // A lost one has ended its wave already, but the dragon is still falling.
        if (LevelManager::CurrentState() == LevelState::Combat &&
            !LevelManager::Instance()->WaveManager()->IsWaveRunning())
            EXPECT_TRUE(RunUntil([] { return LevelManager::CurrentState() != LevelState::Combat; }));
        // Time is up and enemies are left, so the wave is won by force to reach the shop.
        if (LevelManager::CurrentState() == LevelState::Combat) WinFight(*this);
        // A run that has come to its settlement has no next shop to play to, so what was noted so
        // far is the outcome.
        if (LevelManager::CurrentState() == LevelState::Settlement) return outcome;
        PlayToNextShop(*this);
        NoteField(items_, outcome);
        for (const Ref<FieldItem>& item : items_)
            if (item && item->UnitState()) NoteNumbers(*item, outcome);
        return outcome;
    }

    // Rounds count from 0.
    void StartWave(const TowerDataSO& tower, int board, int round) {
        // The seed hangs on the board alone, so the usual wave and the changed one start alike,
        // and other boards bring other waves.
        StartOnOpenBoard(*this, {.seed = static_cast<std::uint32_t>(board + 1)});
        LevelManager::Instance()->SkipRound(round);
        WaitForOpenShop(*this);
        CoinManager::Instance()->SetCoin(35);
        // `Build` takes `items_[0]` for the tower, so the list has to be empty before it.
        items_.clear();
        Build(tower, board);
        StartFight(*this);
    }

private:
    void Put(const std::string& id, Vector2Int cell) {
        items_.emplace_back(PutUnit(*this, id, cell).Get<FieldItem>());
    }
    // The bounds are tested first, so `UnitOnCell` is asked only about cells on the board.
    static bool IsFree(Vector2Int cell) {
        return cell.x >= 0 && cell.y >= 0 && cell.x < Board().mapSize.x && cell.y < Board().mapSize.y &&
               !UnitOnCell(cell);
    }

    // The tower stands at the dragon's side, among charms and small guns; the large ones stand farther off.
    void Build(const TowerDataSO& tower, int board) {
        const Company company = CompanyOf(tower);
        // The lot is seeded with the board and picks by tags and shapes, which no trial changes.
        // So the neighbors are the same whatever the numbers are.
        Random lot(board);
        // A tower four cells long starts one cell farther left.
        Put(tower.ID, {tower.Shape == GridCellsShape::s4x1 ? 1 : 2, 3});
        int neighbors = 0;
        // The tower's own cells aren't free, so only those around it are filled. A cell that
        // touches two of its cells is filled once, since it is taken by the second time.
        for (const Vector2Int cell : CellsHeldBy(*items_[0]->gridUnit))
            for (const Vector2Int side : {Vector2Int{0, 1}, {0, -1}, {-1, 0}, {1, 0}})
                if (IsFree(cell + side))
                    Put(lot.Pick(neighbors++ % 2 == 0 || company.charms.empty() ? company.small
                                                                                : company.charms),
                        cell + side);
        // Even boards get up to 4 large guns and odd ones up to 8. Only those that find room are
        // counted.
        int others = 4 + 4 * (board % 2);
        // Each gun takes two cells and the next is tried four cells on. Rows begin at 0, 1 or 2 in
        // turn, so row 1 tries 1, 5, 9.
        for (int y = 0; y < Board().mapSize.y; ++y)
            for (int x = y % 3; x + 1 < Board().mapSize.x && others > 0; x += 4)
                if (IsFree({x, y}) && IsFree({x + 1, y})) Put(lot.Pick(company.large), {x, y}), --others;
    }

    // Up to where her weapon reaches the nearest.
    static Vector2 WayToEnemy() {
        const PlayerController* princess = PlayerController::MainPlayer();
        if (!princess) return {};
        std::optional<Vector2> nearest;
        for (const EnemyBase* enemy : EnemiesOnField())
            if (const Vector2 way = enemy->Transform().Position().XY() - princess->BodyPosition();
                !nearest || way.Length() < nearest->Length())
                nearest = way;
        // Between 1.5 and 2.5 she stays where she is. At 1.2 she backs away, at 4 she comes
        // closer. The 2 in the next line only tells these two sides apart, as what lies between
        // has returned.
        if (!nearest || (nearest->Length() > 1.5f && nearest->Length() < 2.5f)) return {};
        return *nearest * (nearest->Length() < 2 ? -1.0f : 1.0f);
    }

    std::vector<Ref<FieldItem>> items_;
};

// The numbers that may change nothing in these waves, by their places; those for neighbors follow the gun's
// own.
struct SilentNumbers {
    // The places count through both texts, as `NumbersOf` lists them.
    std::string_view id;
    std::vector<std::size_t> places;
};
std::vector<SilentNumbers> NumbersThatNeedMore() {
    const std::pair<const char*, std::vector<SilentNumbers>> kinds[] = {
        {"it ends with the fight, however many rounds it says",
         {{"T_BloodLaserRifle", {3}},
          {"T_BloodPistol", {3}},
          {"T_BloodboundSentry", {6}},
          {"T_BloodlettingHand", {3}},
          {"T_CrimsonDetonator", {6}},
          {"T_CrimsonStorm", {3}},
          {"T_CrimsonVineGun", {3}},
          {"T_HeavyBloodWheel", {3}},
          {"T_HeavyManaGun", {6}}}},
        {"no rule reads it, nor does the card say it",
         {{"T_BlastPiercer", {0}}, {"T_CrystalCannon", {0}}, {"T_GlassBloodSaw", {4}}}},
        {"it needs the mana of several fights",
         {{"T_ArcPrism", {4, 5}}, {"T_ArcaneFissionBlaster", {3, 4}}, {"T_MagPolestar", {0, 1, 2, 3}}}},
        {"it needs more armor or weight than one fight brings",
         {{"T_ImmortalFurnace", {0, 1}}, {"T_ImpactGenerator", {3}}, {"T_PrismAegis", {3, 4}}}},
        {"among so many heavy neighbors it has reached its most before the first shot",
         {{"T_CrushDestroyer", {1}}}},
        {"it needs frozen enemies", {{"T_FrostCrystalGun", {1, 2}}, {"T_Icebreaker", {0, 1}}}},
        {"it needs armor on freezing neighbors when the fight ends", {{"T_FrostAegis", {2}}}},
        {"it needs guns that were hurt", {{"T_BloodyReaper", {2, 3}}, {"T_SawBladeGun", {0}}}},
        {"it needs guards far from each other", {{"T_SentryOverlord", {0, 1}}}},
        {"it needs enemies behind each other", {{"T_CoinRicochet", {2}}}},
        {"it only says that the rage is of the greater kind",
         {{"T_BloodboundSentry", {7}}, {"T_CrimsonDetonator", {7}}}},
        {"with so many neighbors another promise takes its place",
         {{"T_BloodyReaper", {4, 5}}, {"T_PolarVortex", {2}}}},
    };
    // The reasons are for the reader and are dropped here. A gun may stand under several, as
    // "T_BloodyReaper" does, and keeps a row for each.
    std::vector<SilentNumbers> all;
    for (const auto& [reason, guns] : kinds) all.insert(all.end(), guns.begin(), guns.end());
    return all;
}

TEST_F(NumbersInWaves, EachOfAGunMakesADifferenceOrHasAReason) {
    const std::vector<SilentNumbers> known = NumbersThatNeedMore();
    const auto trial = [&](const std::string& id) -> std::string {
        TowerDataSO& tower = *Load<TowerDataSO>("SO/Towers/" + id);
        // Both texts are copied before the first change and put back however the trial ends,
        // because the record is shared by all the waves that follow.
        const ScopeExit restore([&tower, mech = tower.MechParams, tag = tower.TagParams] {
            tower.MechParams = mech, tower.TagParams = tag;
        });
        const std::vector<Number> numbers = NumbersOf(tower);
        std::vector<std::size_t> silent;
        for (std::size_t i = 0; i < numbers.size(); ++i) {
            // A place that is listed is never played, so it goes unnoticed if it comes to matter.
            const bool needsMore = std::ranges::any_of(known, [&](const SilentNumbers& one) {
                return one.id == id && std::ranges::count(one.places, i) > 0;
            });
            if (!needsMore) silent.push_back(i);
        }
        // Only what none has shown goes on to the next one.
        constexpr int kBoards = 8;
        for (int board = 0; board < kBoards && !silent.empty(); ++board) {
            // Each board needs its own usual wave, played while all numbers are the tower's own.
            const FightOutcome usual = Play(tower, board);
            const auto isFelt = [&](std::size_t place) {
                const auto [text, index] = numbers[place];
                // This number is put back before the next place is tried, so that a difference can
                // only come from one of them.
                const ScopeExit back([&, own = tower.*text] { tower.*text = own; });
                const std::string own = tower.*text;
                // A float of 1.5 is tried as 3, 100 and 0.5, each made from `own` and not from the
                // change before.
                for (const auto& change :
                     {+[](double value) { return 2 * value; }, +[](double) { return 100.0; },
                      +[](double value) { return value / 3; }}) {
                    tower.*text = Changed(own, index, change);
                    // A change that leaves the text as it was, such as a third of an int of 1, is
                    // skipped without playing a wave.
                    if (tower.*text != own && Play(tower, board, usual) != usual) return true;
                }
                return false;
            };
            // The waves are fought inside this call: each silent place is played, and leaves the
            // list once it is felt.
            std::erase_if(silent, isFelt);
        }
        std::string fault;
        for (const std::size_t place : silent)
            fault += Format("{0}{1}", fault.empty() ? "nothing depends on its numbers " : ", ", place);
        return fault;
    };
    EXPECT_EQ(FaultsAmong(SomeOf(MembersOf(Family::Guns), 0, {"T_BlackHoleMaker"}), trial), "");
}

// A rule that waits for what hardly any hit brings is as good as none.
TEST_F(NumbersInWaves, AShotKeepsItsPromiseWithAThirdOfItsHitsAtLeast) {
    using IsKept = bool (*)(const DamageInfo& hit, const EnemyBase& enemy);
    const IsKept endsTheShot = [](const DamageInfo& hit, const EnemyBase&) {
        return hit.sourceBulletFinalHit;
    };
    // The dead turn into nothing.
    const IsKept leavesHimAlive = [](const DamageInfo&, const EnemyBase& enemy) {
        return enemy.Health() > 0;
    };
    // `growth` names entries within one text, unlike the places in `SilentNumbers`. Most rows
    // leave it empty.
    struct {
        std::string id;
        IsKept isKept;
        // What it gains for good is taken away: the more a shepherd has grown, the more often it kills at
        // once, and nobody minds that.
        std::vector<Number> growth = {};
    } rows[] = {{"T_BlackHoleMaker", endsTheShot},
                {"T_IceAge", endsTheShot},
                {"T_MutationBlaster", leavesHimAlive},
                {"T_RamsHornMagicGun", leavesHimAlive},
                {"T_ShepherdsWhisper",
                 leavesHimAlive,
                 {{&TowerDataSO::MechParams, 2}, {&TowerDataSO::TagParams, 0}}}};
    // A single wave, with some ten hits, would leave it to chance.
    const int boards = LongTests() ? 8 : 1;
    // The usual run tries only the first row on one board, the long one all five on eight.
    for (const auto& [id, isKept, growth] : std::span(rows).first(LongTests() ? std::size(rows) : 1)) {
        constexpr int kRound = 8;
        TowerDataSO& tower = *Load<TowerDataSO>("SO/Towers/" + id);
        // The copies have to be taken before the growth is changed below.
        const ScopeExit restore([&tower, mech = tower.MechParams, tag = tower.TagParams] {
            tower.MechParams = mech, tower.TagParams = tag;
        });
        for (const auto& [text, index] : growth)
            tower.*text = Changed(tower.*text, index, [](double) { return 0.0; });
        int hits = 0, kept = 0;
        for (int board = 0; board < boards; ++board) {
            StartWave(tower, board, kRound);
            // A new map for each board, so that no enemy of an earlier wave passes for one already
            // watched.
            std::map<const EnemyBase*, Subscription> watches;
            // `hits` runs on over all boards: the first stops at 12, the second at 24. A board
            // that brings fewer leaves the rest to the next.
            for (int frame = 0; frame < 60 * kSeconds && hits < 12 * (board + 1); ++frame) {
                Step();
                // Newcomers are looked for after each step, and each is subscribed to once, or its
                // hits would count twice. The handler keeps its own copy of `enemy`, since the
                // loop's goes on to the next.
                for (EnemyBase* enemy : EnemiesOnField())
                    if (!watches.contains(enemy))
                        watches[enemy] =
                            enemy->OnHPChanged.Subscribe([&, enemy, isKept = isKept](DamageInfo& hit) {
                                // Only hits by this tower's own bullets count, not those of areas
                                // or those without a bullet.
                                if (hit.sourceID != id || !hit.sourceRuntimeBullet ||
                                    hit.sourceRuntimeBullet->Identity.Kind == BulletKind::Area)
                                    return;
                                ++hits;
                                kept += isKept(hit, *enemy);
                            });
            }
        }
        // Without enough hits the next check would mean little: with none at all, 0 is at least 0
        // and it would pass.
        EXPECT_GE(hits, 4 * boards) << id;
        // A third, without dividing: 12 hits need 4 that kept the promise, and 13 need 5.
        EXPECT_GE(3 * kept, hits) << id;
    }
}

}  // namespace
}  // namespace game
