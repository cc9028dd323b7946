/*
 * Places towers, genes, obstacles and coatings on a test board and checks what link updates do to
 * attack, range, armor, mana, weight and tags. A typical test reads a number, changes the
 * placement or the coating, lets time pass where the effect needs it and compares, often once more
 * after the source is lifted. The first fixture holds the shared steps and collects floating
 * texts. The second builds on it with one gun whose attack is stored before it gets a coating, so
 * that later readings can be compared with it.
 */
#include "catalog/black_board/game_black_board.h"
#include "combat/content/towers/tower_tag_configuration.h"
#include "combat/session/combat_host_services.h"
#include "combat/statuses/damage_negation_service.h"
#include "combat/statuses/freezing_service.h"
#include "combat/statuses/spike_target_registry.h"
#include "combat/unit_state/state/unit_state.h"
#include "economy/coin_manager.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_grid_unit.h"
#include "economy/storage_box_item.h"
#include "engine/base/log.h"
#include "engine/base/text.h"
#include "field/entities/detect_target_comp_base.h"
#include "field/entities/field_item.h"
#include "field/entities/player_controller.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit_manager.h"
#include "mechanics/genes/mana_resource_service.h"
#include "mechanics/links/connector_runtime_service.h"
#include "mechanics/links/gameplay_coating_service.h"
#include "mechanics/links/link_manager.h"
#include "mechanics/weight/durability_decay.h"
#include "mechanics/weight/weight_manager.h"
#include "presentation/floating_text/floating_text_manager.h"
#include "run/modes/survivor_weapon_slot.h"
#include "testing/family_trial.h"
#include "testing/play_grid.h"
#include "testing/play_mechanisms.h"
#include "testing/play_shop.h"
#include "testing/play_skills.h"
#include "testing/play_units.h"

#include <gmock/gmock.h>

namespace game {
namespace {

using ::testing::Contains;
using ::testing::HasSubstr;
using ::testing::Not;

class LinkRules : public MechanismFixture {
protected:
    using Texts = std::vector<std::string>;

    static LinkManager& Links() { return *LinkManager::Instance(); }
    // Takes the unit off its tiles but doesn't destroy it, so the caller's reference stays usable.
    // The explicit update is what makes the neighbours lose the links; unregistering alone is not
    // relied on for that.
    static void Lift(FieldItem& unit) {
        GridUnitManager::Instance()->UnregisterUnitFromGridTile(unit.gridUnit.Get());
        Links().UpdateLinks();
    }
    static std::int32_t ManaOf(const FieldItem& unit) {
        return Services().ManaResources()->GetMana(&unit.Object());
    }
    TowerBase& Gun(Vector2Int cell = kHere) { return Tower({.id = "T_TestGun"}, cell); }
    // Far from all guns, so that only the test kills.
    void Kill(const std::string& enemyId, TowerBase& killer) {
        // The damage equals a dummy's whole health, and both the object and the tower are named as
        // the source, so that rules about a tower's own kills can find the killer. The steps
        // afterwards let the death take effect before the caller reads anything.
        EnemyBase& enemy = PutEnemy(*this, enemyId, {5, 3});
        DamageInfo hit;
        hit.damage = kDummyHealth;
        hit.sourceObj = killer.Object();
        hit.sourceTower = killer;
        HitEnemy(enemy, hit);
        Step(10);
    }
    // The half second before subscribing lets texts from the setup rise unrecorded, so the first
    // TakeTexts holds only what the test caused. Call it once the units that shouldn't count are
    // placed.
    void ReadRisingTexts() {
        Run(0.5);
        reader_ = Find<FloatingTextManager>().textShown.Subscribe(
            [this](std::string_view text, EFloatingTextType) { texts_.emplace_back(text); });
    }
    // Waits for texts that are still due, then hands out the list and leaves an empty one. Calling
    // it and ignoring the result is therefore the way to discard old texts.
    Texts TakeTexts() {
        Run(0.5);
        return std::exchange(texts_, {});
    }

private:
    // Declared before the subscription and so destroyed after it: the callback writes into this
    // list.
    Texts texts_;
    Subscription reader_;
};

// ---- updates

TEST_F(LinkRules, ARequestDuringAnUpdateRunsOneMorePassAndEndlessRequestsFail) {
    Gun();
    int calls = 0, requests = 1;
    // With one request, the first call asks for another pass and the second finds the counter at
    // 0, which makes two calls. With 100, each pass asks again until the limit of passes is
    // reached and the update throws.
    const Subscription listener = Links().OnUpdateLinks.Subscribe([&] {
        ++calls;
        if (requests-- > 0) Links().UpdateLinks();
    });
    Links().UpdateLinks();
    EXPECT_EQ(calls, 2);
    calls = 0;
    requests = 100;
    EXPECT_THROW(Links().UpdateLinks(), Error);
    EXPECT_EQ(calls, LinkManager::MaxLinkPropagationPasses);
    // The flag has to come down on the way out of the exception too, or the manager would still
    // count as being inside an update.
    EXPECT_FALSE(Links().IsUpdatingLinks());
}

TEST_F(LinkRules, NoWeightRisesFromLockedGround) {
    StartAtFirstShop(*this);
    GrantSkill(*this, "S_Cotton");
    ReadRisingTexts();
    std::ptrdiff_t told = 0;
    for (int bought = 0; bought < 5; ++bought) {
        Drag(DropIntoTray(*this, "T_Pistol"), Aim::InWorld(FreeSpot()));
        const Texts texts = TakeTexts();
        const std::ptrdiff_t now = std::ranges::count(texts, "Weight -1");
        // There may be at most one such text for each item in the world. A higher count would mean
        // that something other than the placed items, such as locked tiles, had raised texts.
        EXPECT_LE(now, std::ssize(World().FindAll<FieldItem>()));
        told += now;
    }
    // Guards the limit above against passing for nothing: over the five purchases, at least one
    // weight text must have appeared.
    EXPECT_GT(told, 0);
}

TEST_F(LinkRules, WeightRisesInWholeNumbersAndOncePerMove) {
    SceneObject& gun = Gun().Object();
    ReadRisingTexts();
    // Half a unit shows no text but isn't forgotten. The next two changes add 2 and 0.5, and 0.5 +
    // 2 + 0.5 gives the single text of +3.
    WeightManager::AddBonusWeight(&gun, 0.5f);
    EXPECT_EQ(TakeTexts(), Texts());
    WeightManager::AddBonusWeight(&gun, 2);
    WeightManager::AddBonusWeight(&gun, 0.5f);
    EXPECT_EQ(TakeTexts(), Texts{"Weight +3"});

    // Two nested scopes. Ending the inner one shows nothing, and the outer end shows the net
    // change of both: +5 and -7 give -2.
    Links().BeginSuppressAuxiliaryFloatingText();
    Links().BeginSuppressAuxiliaryFloatingText();
    WeightManager::AddBonusWeight(&gun, 5);
    Links().EndSuppressAuxiliaryFloatingText();
    EXPECT_EQ(TakeTexts(), Texts());
    WeightManager::RemoveBonusWeight(&gun, 7);
    Links().EndSuppressAuxiliaryFloatingText();
    EXPECT_EQ(TakeTexts(), Texts{"Weight -2"});
    // The dragon's weight changes without a text.
    WeightManager::AddBonusWeight(&DragonUnit().Object(), 4);
    EXPECT_EQ(TakeTexts(), Texts());
}

TEST_F(LinkRules, EachKindOfGainHasItsTextAndSoHasItsLoss) {
    Gun();
    ReadRisingTexts();
    // Each gain and loss is the part of the gene's values that reaches the gun: the paddle's
    // "10,4" shows its second number, the spring's "12.5,0" its first.
    const struct {
        TestUnit gene;
        std::string gain, loss;
    } rows[] = {{{.id = "P_IronThorn", .values = "2"}, "+2", "-2"},
                {{.id = "P_VampireFang", .values = "3"}, "+3", "-3"},
                {{.id = "P_TTPaddle", .values = "10,4"}, "+4", "-4"},
                {{.id = "P_Spring", .values = "12.5,0"}, "+12.5%", "-12.5%"}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.gene.id);
        GeneBase& gene = Gene(row.gene, {8, 6});
        // Drops the texts that placing the gene caused, so that the loop below sees only those of
        // its two moves.
        TakeTexts();
        // The first move brings the gene to the gun and expects the gain; the second takes it back
        // to where it started and expects the same amount as a loss.
        for (const auto& [cell, amount] :
             {std::pair(kBeside, row.gain), std::pair(Vector2Int{8, 6}, row.loss)}) {
            Drag(gene, AimAtCell(cell));
            const Texts texts = TakeTexts();
            // Only the end of the text is compared, so the label in front of the number may be
            // anything.
            EXPECT_TRUE(std::ranges::any_of(texts, [&](const std::string& text) {
                return text.ends_with(amount);
            })) << ::testing::PrintToString(texts);
        }
        Remove(gene);
    }
}

// Another target is no other wave, but another bullet is.
TEST_F(LinkRules, AGunThatSendsWavesIsToldOfMoreBulletsAndNotOfMoreTargets) {
    for (const char* gun : {"T_ForceWaveGun", "T_FrozenForcewave"}) {
        SCOPED_TRACE(gun);
        StartOnOpenBoard(*this);
        PutTower(*this, gun, kAbove);
        ReadRisingTexts();
        // Collects the texts that one gene causes at the gun. The first TakeTexts clears what came
        // before, including the loss from removing the previous gene, and the gene is gone again
        // before the next one is tried.
        const auto textsOf = [&](const char* id) {
            TakeTexts();
            GeneBase& gene = PutGene(*this, id, kHere);
            const Texts texts = TakeTexts();
            Remove(gene);
            return texts;
        };
        EXPECT_THAT(textsOf("P_LuckyClip"), Contains("Bullets +1"));
        EXPECT_THAT(textsOf("P_MultiBarrel"), Not(Contains(HasSubstr("Targets"))));
    }
}

TEST_F(LinkRules, OldBonesBesideAGunCutItOffFromGenes) {
    const TowerBase& gun = Gun();
    const float plain = Stat(gun, EUnitProperty::AttackRange);
    PutObstacle(*this, "O_Remains", kAbove);
    PutGene(*this, "P_Spring", kBeside);
    // The spring stands beside the gun and would raise its range, as other tests here rely on. An
    // unchanged range shows that the remains keep the gene from working on it.
    EXPECT_EQ(Stat(gun, EUnitProperty::AttackRange), plain);
}

// ---- armor, mana, spikes and sheep

TEST_F(LinkRules, ArmorComesWithEachFightFromTheGenesThatAreStillLinked) {
    const TowerBase& gun = Gun();
    Gene({.id = "P_GlassBottle", .values = "7"});
    Gene({.id = "P_IceCream", .values = "20,5,5,1"}, kAbove);
    Gene({.id = "P_LanolinVial", .values = "100,4,1"}, {0, 1});
    // This gene is lifted before the fight. If it still counted, its 1000 would show up in the sum
    // below.
    Lift(Gene({.id = "P_BottledPoison", .values = "1000,5,1"}, {1, 0}));
    EXPECT_EQ(gun.Armor(), 0);
    Fight();
    // The first number of each gene that is still linked: 7 + 20 + 100 = 127. Before the fight
    // starts the same links give no armor at all.
    EXPECT_EQ(gun.Armor(), 127);
}

TEST_F(LinkRules, ACoilGivesManaInCombatOnlyAndUntilItIsLifted) {
    const TowerBase& gun = Gun();
    // The values mean 5 mana every 2 seconds. The 2.5 seconds before the fight would be long
    // enough for one payment, so a 0 there shows that the time outside combat doesn't count.
    GeneBase& coil = Gene({.id = "P_ManaCoil", .values = "2,5"});
    Run(2.5);
    EXPECT_EQ(ManaOf(gun), 0);
    Fight();
    ASSERT_TRUE(RunUntil([&] { return ManaOf(gun) > 0; }, 3));
    EXPECT_EQ(ManaOf(gun), 5);
    // Measured from the first payment, 1.9 seconds are too short for another, and 0.2 more pass
    // the 2 second mark.
    Run(1.9);
    EXPECT_EQ(ManaOf(gun), 5);
    Run(0.2);
    EXPECT_EQ(ManaOf(gun), 10);
    Lift(coil);
    Run(2.5);
    EXPECT_EQ(ManaOf(gun), 10);
}

TEST_F(LinkRules, OrbsGiveManaForATowersOwnKillsAndForAnyFreeze) {
    TowerBase &gun = Gun(), &other = Gun({1, 6});
    GeneBase& orb = Gene({.id = "P_ManaOrb", .values = "3,4"});
    GeneBase& frostOrb = Gene({.id = "P_VeskManaOrb", .values = "10"}, kAbove);
    Fight();
    // The orb's values mean 4 mana for every 3 kills. The gun has 2 of these four kills, so it
    // gets nothing yet; if the other tower's kills counted, it would have been paid. Its next kill
    // is its third.
    for (TowerBase* killer : {&gun, &other, &gun, &other}) Kill("Common", *killer);
    EXPECT_EQ(ManaOf(gun), 0);
    Kill("Common", gun);
    EXPECT_EQ(ManaOf(gun), 4);
    EnemyBase& enemy = DummyNear(gun, {9, 0});
    // The second orb adds its 10 to the 4, although no tower of the test is named in the call.
    Services().Freezing()->NotifyEnemyFrozen(&enemy, nullptr, false);
    EXPECT_EQ(ManaOf(gun), 14);

    Lift(orb);
    Lift(frostOrb);
    // Three kills and one freeze would have paid both orbs again. With both lifted the mana stays
    // at 14.
    for (int kill = 0; kill < 3; ++kill) Kill("Common", gun);
    Services().Freezing()->NotifyEnemyFrozen(&enemy, nullptr, false);
    EXPECT_EQ(ManaOf(gun), 14);
}

TEST_F(LinkRules, ABellsTowerGrowsWithItsOwnSheepAndKeepsWhatItGained) {
    TowerBase &gun = Gun(), &other = Gun({1, 6});
    GeneBase& bell = Gene({.id = "P_ShepherdsBell", .values = "2"});
    const float plain = Stat(gun);
    Fight();
    // Neither condition is enough alone: the first kill is the gun's but no sheep, the second is a
    // sheep but the other tower's.
    Kill("Common", gun);
    Kill("Sheep", other);
    EXPECT_EQ(Stat(gun), plain);
    Kill("Sheep", gun);
    EXPECT_EQ(Stat(gun), plain + 2);
    Lift(bell);
    // The 2 gained earlier stay after the bell is gone, but a further sheep adds nothing.
    Kill("Sheep", gun);
    EXPECT_EQ(Stat(gun), plain + 2);
}

TEST_F(LinkRules, SpikesAddUpAndGoWithTheirGenes) {
    TowerBase& gun = Gun();
    const auto spikes = [&] {
        std::int32_t stacks = 0, damage = 0;
        SpikeHostQuery::TryGetState(&gun.Object(), stacks, damage);
        return std::pair(stacks, damage);
    };
    GeneBase& thorn = Gene({.id = "P_IronThorn", .values = "2"});
    // The state with the thorn alone is the baseline. The spear may raise the damage above it, and
    // lifting the spear has to bring back exactly this damage.
    const auto [stacks, damage] = spikes();
    EXPECT_EQ(stacks, 2);
    GeneBase& spear = Gene({.id = "P_SpearHead", .values = "3,5,1"}, kAbove);
    EXPECT_GT(spikes().second, damage);
    Lift(spear);
    EXPECT_EQ(spikes().second, damage);
    Remove(thorn);
    EXPECT_EQ(spikes().first, 0);
}

// ---- connectors, beams and scales

TEST_F(LinkRules, AHitGoesToTheSturdiestArmorConnectorAndNoFurther) {
    TowerBase& gun = Gun();
    GeneBase &healthy = PutGene(*this, "P_ArmorConnector", kBeside),
             &armored = PutGene(*this, "P_ArmorConnector", kAbove);
    Fight();
    armored.SetHp(5);
    armored.SetArmor(2);
    gun.SetArmor(4);
    // The gun's own armor of 4 takes all of this hit, so nothing is passed on and the connector
    // keeps its 2 armor.
    Hurt(gun, 4);
    EXPECT_EQ(armored.Armor(), 2);
    // Now the gun has no armor and the hit goes to the connector that has some: 2 of the 3 points
    // take its armor, 1 its health, from 5 to 4. The connector at full health is left alone.
    Hurt(gun, 3);
    EXPECT_EQ(armored.Hp(), 4);
    EXPECT_EQ(healthy.Hp(), healthy.MaxHp());
    // With the armor used up, the other connector is the sturdier one, by health, and takes all 3.
    // The gun itself never loses health.
    Hurt(gun, 3);
    EXPECT_EQ(healthy.Hp(), healthy.MaxHp() - 3);
    EXPECT_EQ(gun.Hp(), gun.MaxHp());
}

TEST_F(LinkRules, AChainWallIgnoresMoreHitsBesideThreeDefenders) {
    TowerBase& wall = PutTower(*this, "T_ArmorConnector", kHere);
    const auto chance = [&] { return DamageNegationRules::GetDamageNegateChance(&wall.Object()); };
    const float base = chance();
    EXPECT_GT(base, 0);
    TowerTagConfiguration tag;
    tag.contentId = "T_ArmorConnector";
    tag.primaryMagnitude = 5;
    ASSERT_TRUE(Services().Connectors()->TryConfigureTag(&wall, tag, wall.Tags_BeAffected));
    // Two genes are one short of the three the tag needs, so the chance stays at its base and the
    // state reads inactive. The third adds the 5 set above, and lifting it takes the 5 away.
    for (const int x : {1, 2}) PutGene(*this, "P_GlassBottle", {x, 0});
    EXPECT_EQ(chance(), base);
    EXPECT_EQ(LinkManager::GetTagEffectState(&wall, 0), -1);
    GeneBase& third = PutGene(*this, "P_GlassBottle", {3, 0});
    EXPECT_EQ(chance(), base + 5);
    EXPECT_EQ(LinkManager::GetTagEffectState(&wall, 0), 0);
    Lift(third);
    EXPECT_EQ(chance(), base);
}

TEST_F(LinkRules, ChainWallsAndConnectorGenesFormSeparateNetworks) {
    const TowerBase& gun = Gun({0, 0});
    const float plain = Stat(gun, EUnitProperty::AttackRange);
    PutGene(*this, "P_Connector1", {1, 0});
    PutTower(*this, "T_ArmorConnector", {2, 0});
    GeneBase& far = PutGene(*this, "P_Spring", {5, 0});
    // A connector gene and a chain wall stand between the gun and the spring. If the two kinds
    // joined into one network, the spring would be linked to the gun and raise its range.
    EXPECT_FALSE(gun.HasLink(&far));
    EXPECT_EQ(Stat(gun, EUnitProperty::AttackRange), plain);
}

TEST_F(LinkRules, ThePrincessGunSharesTheConnectableDragonsNeighbours) {
    GivePrincess(*this, "MagicWand");
    Step(2);
    const Vector2Int dragon = CellsHeldBy(DragonUnit()).front();
    GeneBase& spring = PutGene(*this, "P_Spring", dragon + Vector2Int{-1, 0});
    GeneBase& coated = PutGene(*this, "P_Scope", dragon + Vector2Int{0, -1});
    const TowerBase* gun = PlayerController::MainPlayer()->Object().TryGetBelow<TowerBase>();
    ASSERT_NE(gun, nullptr);
    // Read while the dragon isn't connectable yet, so the spring beside the dragon doesn't count
    // for the gun she holds.
    const float plain = Stat(*gun, EUnitProperty::AttackRange);
    GameplayCoatingService& coatings = *Services().Coatings();
    coatings.ApplyCoating(coated.gridUnit.Get(), "P_LaserCoating", false);

    Services().Connectors()->SetDragonConnectable(true);
    EXPECT_TRUE(gun->HasLink(&spring) && spring.HasLink(&coated) && spring.ConnectByConnector());
    EXPECT_GT(Stat(*gun, EUnitProperty::AttackRange), plain);
    // The network and the coating each hold the flag, whichever ends first.
    coatings.RemoveCoating(&coated.Object(), true);
    EXPECT_TRUE(coated.ConnectByConnector());
    Services().Connectors()->SetDragonConnectable(false);
    EXPECT_FALSE(coated.ConnectByConnector() || spring.ConnectByConnector() || gun->HasLink(&spring));
    EXPECT_EQ(Stat(*gun, EUnitProperty::AttackRange), plain);
}

TEST_F(LinkRules, OldBonesThatASurvivorPassesLeaveHerGunItsGenes) {
    GameBlackBoard::Instance()->SetGameMode(EGameMode::Survivor);
    TowerBase& held = PutTower(*this, "T_Pistol", kHere);
    Ref(SurvivorWeaponSlot::Ensure(PlayerController::MainPlayer()))->Attach(&held);
    Step(2);
    const float plain = Stat(held);
    PutGene(*this, "P_PoisonPowder", CellsHeldBy(DragonUnit()).front() + Vector2Int{-1, 0});
    Gun();
    PutObstacle(*this, "O_Remains", kAbove);
    // In her hands it may hang over a unit that they touch.
    held.Transform().SetPosition(Board().GridPosToWorldPos(kHere));
    Links().UpdateLinks();
    // The powder beside the dragon lowers attack, so a value under the old one proves that the
    // gene still reaches her gun while it hangs over the unit beside the remains.
    EXPECT_LT(Stat(held), plain);
}

TEST_F(LinkRules, ABeamFollowsItsStrongestTowerUntilItIsLifted) {
    const TowerBase& weak = Gun({0, 0});
    GeneBase& beam = PutGene(*this, "P_ReinforcedBeam", {1, 0});
    TowerBase& strong = Gun({1, 1});
    const float plain = Stat(weak);
    Services().Coatings()->ApplyCoating(strong.gridUnit.Get(), "P_GildedCoating", false);
    // The gilded coating turns coins into attack, which makes this tower the stronger one. The
    // beam then lifts the weak tower to the same attack.
    CoinManager::Instance()->SetCoin(50);
    Step(2);
    EXPECT_GT(Stat(strong), plain);
    EXPECT_FLOAT_EQ(Stat(weak), Stat(strong));
    Lift(beam);
    EXPECT_EQ(Stat(weak), plain);
}

TEST_F(LinkRules, ScalesInARowPassOnWhatTheyReceived) {
    SceneObject &low = Gun({0, 0}).Object(), &middle = Gun({0, 2}).Object(), &top = Gun({0, 4}).Object();
    PutGene(*this, "P_ElectronicScale", {0, 1});
    GeneBase& upper = PutGene(*this, "P_ElectronicScale", {0, 3});
    WeightManager::AddBonusWeight(&top, 10);
    // The numbers fit a gun weight of 2, with each scale adding the weight of the tower above to
    // the one below: the top has 12, the middle 2 + 12 = 14, the low one 2 + 14 = 16. Without the
    // upper scale the middle is back at 2 and the low one has 2 + 2 = 4.
    EXPECT_EQ(WeightManager::GetWeight(&middle), 14);
    EXPECT_EQ(WeightManager::GetWeight(&low), 16);
    Lift(upper);
    EXPECT_EQ(WeightManager::GetWeight(&low), 4);
}

TEST_F(LinkRules, DecayTakesAShareOfHealthPastArmor) {
    TowerBase& gun = Gun();
    Fight();
    gun.SetArmor(50);
    DurabilityDecay::Apply(&gun.Object(), nullptr, 2.5f);
    DurabilityDecay::Apply(&gun.Object(), nullptr, 0.1f);
    // The two shares, 2.5 and 0.1, cost 3 of the gun's 100 health together. Its armor of 50 is
    // neither used nor any help.
    EXPECT_EQ(gun.Hp(), 97);
    EXPECT_EQ(gun.Armor(), 50);
}

// ---- coatings

class Coatings : public LinkRules {
protected:
    void SetUp() override {
        LinkRules::SetUp();
        gun = Gun();
        plain = Stat(*gun);
    }
    static GameplayCoatingService& Service() { return *Services().Coatings(); }
    void Coat(const std::string& id) {
        // A fatal assertion leaves only this helper, so the test goes on after a failed coating
        // and may report further failures.
        ASSERT_TRUE(Service().ApplyCoating(gun->gridUnit.Get(), id, false).Success);
    }
    void Peel() { Service().RemoveCoating(&gun->Object(), true); }
    // Reads a coating's number from the game data, so that the tests follow a change of balance.
    // Entries are split at ";" and the number is the second field of its entry: with "a,5;b,2",
    // index 1 gives 2. A missing entry or field throws.
    float Number(const std::string& id, std::size_t index) const {
        const std::string entry =
            Split(GameBlackBoard::Instance()->GetGeneData(id)->MechParams, ";").at(index);
        return std::stof(Split(entry, ",").at(1));
    }
    float BonusPercent() const { return (Stat(*gun) / plain - 1) * 100; }

    Ref<TowerBase> gun;
    float plain = 0;
};

TEST_F(Coatings, ThoseThatRaiseAttackFollowWhatTheyCount) {
    Coat("P_AlloyCoating");
    EXPECT_NEAR(BonusPercent(), Number("P_AlloyCoating", 0), 0.01f);

    Coat("P_GildedCoating");
    for (const std::int32_t coins : {0, 12}) {
        CoinManager::Instance()->SetCoin(coins);
        // Only full groups of coins pay, hence the floor: if 5 coins gave 2 percent, 12 coins
        // would make two groups and give 4 percent.
        EXPECT_NEAR(BonusPercent(),
                    std::floor(static_cast<float>(coins) / Number("P_GildedCoating", 0)) *
                        Number("P_GildedCoating", 1),
                    0.01f);
    }

    Coat("P_LegendCoating");
    // There are still 12 coins, so an unchanged attack also shows that the gilded coating stopped
    // counting when it was replaced.
    EXPECT_EQ(Stat(*gun), plain);
    TowerBase& legend = PutTower(*this, "T_AegisBulwark", {7, 0});
    Drag(legend, AimAtCell({9, 5}));
    Step(3);
    EXPECT_NEAR(BonusPercent(), Number("P_LegendCoating", 0), 0.01f);
    Remove(legend);
    EXPECT_EQ(Stat(*gun), plain);

    Coat("P_GlassCoating");
    gun->SetArmor(40);
    EXPECT_EQ(Stat(*gun), plain);
    // The attack gained is armor times ratio, 40 * 0.5 = 20. Before the ratio is set, the same
    // armor adds nothing.
    Service().SetCoatingArmorAttackRatio(0.5f);
    EXPECT_EQ(Stat(*gun), plain + 20);

    Coat("P_KineticCoating");
    StartQuietFight(*this);
    // The first number is the time in seconds for which movement counts. Waiting a little longer
    // than that makes sure no earlier step is in the sum.
    Run(Number("P_KineticCoating", 0) + 0.5f);
    Transform& princess = PlayerController::MainPlayer()->Transform();
    Vector3 last = princess.Position();
    princess.SetPosition(last + Vector3(2, 0));
    // Bodies in her way push her on, and that counts as well.
    float way = 0;
    for (int frame = 0; frame < 60; ++frame) {
        Step(1);
        // Adds up the length of each frame's movement rather than the distance between start and
        // end, since a detour counts in full.
        way += (princess.Position() - std::exchange(last, princess.Position())).Length();
    }
    EXPECT_GT(way, 1);
    // One second less than the span, so the movement measured above should still count; the
    // tolerance of 2 allows for what falls out at the edge.
    Run(Number("P_KineticCoating", 0) - 1);
    EXPECT_NEAR(BonusPercent(), way * Number("P_KineticCoating", 1), 2);
    // She has stood still since.
    Run(Number("P_KineticCoating", 0));
    EXPECT_NEAR(BonusPercent(), 0, 0.5f);
    Peel();
    CoinManager::Instance()->SetCoin(30);
    EXPECT_EQ(Stat(*gun), plain);
}

TEST_F(Coatings, DiamondHardensAndChromaCountsAsEveryTag) {
    gun->SetTags({EItemTag::Poison});
    Coat("P_ChromaCoating");
    EXPECT_EQ(gun->Tags(), std::vector{EItemTag::AllPowerful});
    gun->SetHp(10);
    Coat("P_DiamondCoating");
    // The coating raises the maximum above 100 and fills the health up to it, although the gun had
    // only 10 left.
    EXPECT_EQ(gun->Hp(), 100 + static_cast<std::int32_t>(Number("P_DiamondCoating", 0)));
    EXPECT_EQ(gun->Tags(), std::vector{EItemTag::Normal});
    Service().SetCoatingDiamondKeepTags(true);
    // Keeping tags brings back the gun's own tag, not the one that the replaced chroma coating had
    // put in its place.
    EXPECT_EQ(gun->Tags(), std::vector{EItemTag::Poison});
    EXPECT_TRUE(Service().ApplyCoating(gun->gridUnit.Get(), "P_DiamondCoating", false).IsSameCoating);
    Peel();
    EXPECT_EQ(gun->Hp(), 100);
    EXPECT_EQ(gun->MaxHp(), 100);
}

TEST_F(Coatings, RegenHealsInCombatAndAGhostTakesNoBlows) {
    Coat("P_RegenCoating");
    gun->SetHp(10);
    Run(2.5);
    EXPECT_EQ(gun->Hp(), 10);
    Fight();
    ASSERT_TRUE(RunUntil([&] { return gun->Hp() > 10; }));
    const std::int32_t healed = gun->Hp();
    // The wait ends at the first rise in health, so exactly one portion has been added.
    EXPECT_EQ(healed, 10 + static_cast<std::int32_t>(Number("P_RegenCoating", 1)));

    Coat("P_GhostCoating");
    EnemyBase& enemy = DummyNear(*gun, {9, 0});
    // The blow takes nothing while the ghost coating is on. The wait that follows would also
    // reveal healing left over from the regen coating.
    Strike(*gun, enemy, 5);
    Run(2.5);
    EXPECT_EQ(gun->Hp(), healed);
    EXPECT_TRUE(DetectTargetCompBase::IsGhosted(&gun->Object()));
    Peel();
    Strike(*gun, enemy, 5);
    EXPECT_EQ(gun->Hp(), healed - 5);
}

TEST_F(Coatings, AGhostlyTrapStrikesAndWearsLikeAPlainOne) {
    Remove(*gun);
    struct Pair {
        Ref<TowerBase> plain, coated;
    };
    std::map<std::string, Pair> traps;
    for (const std::string& id : MembersOf(Family::Traps)) {
        // Must be read before traps[id] below adds an entry, so that the first pair gets column 0
        // and the others follow two columns apart. Plain traps stand in row 0 and coated ones in
        // row 6.
        const int column = 2 * static_cast<int>(traps.size());
        Pair& pair = traps[id];
        pair = {PutTower(*this, id, {column, 0}), PutTower(*this, id, {column, 6})};
        ASSERT_TRUE(Service().ApplyCoating(pair.coated->gridUnit.Get(), "P_GhostCoating", false).Success);
    }
    Fight();
    for (const auto& [id, pair] : traps) {
        SCOPED_TRACE(id);
        const EnemyBase &on = DummyNear(*pair.plain, {}), &onCoated = DummyNear(*pair.coated, {});
        Run(2.5);
        EXPECT_GT(HealthLost(on), 0);
        // The plain trap is the measure for its coated twin, both for the damage dealt and for the
        // health that working costs the trap.
        EXPECT_EQ(HealthLost(onCoated), HealthLost(on));
        EXPECT_EQ(pair.coated->Hp(), pair.plain->Hp());
        // Clears the field so that these enemies can't take part in the next pair's trial.
        for (EnemyBase* enemy : EnemiesOnField()) enemy->Recycle();
    }
}

TEST_F(Coatings, GlassGivesItsArmorOnceThroughANetwork) {
    PutGene(*this, "P_Connector1", kBeside);
    PutGene(*this, "P_Connector1", kAbove);
    const TowerBase& far = Gun({2, 2});
    Coat("P_GlassCoating");
    Fight();
    // The gun touches both connectors, so the armor could come back to it or reach the far gun by
    // more than one way. Each gun may get it only once.
    EXPECT_EQ(gun->Armor(), static_cast<std::int32_t>(Number("P_GlassCoating", 0)));
    EXPECT_EQ(far.Armor(), gun->Armor());
}

TEST_F(Coatings, ABeaconMakesAConnectorOfItsUnit) {
    const GeneBase& bottle = PutGene(*this, "P_GlassBottle", kBeside);
    PutGene(*this, "P_Spring", kBeside + Vector2Int{1, 0});
    const float range = Stat(*gun, EUnitProperty::AttackRange);
    Service().ApplyCoating(bottle.gridUnit.Get(), "P_LaserCoating", false);
    // The spring touches the bottle and not the gun. Its range bonus arrives only because the
    // coated bottle passes links on, and it ends with the coating.
    EXPECT_GT(Stat(*gun, EUnitProperty::AttackRange), range);
    Service().RemoveCoating(&bottle.Object(), true);
    EXPECT_EQ(Stat(*gun, EUnitProperty::AttackRange), range);
}

TEST_F(Coatings, OneThatFailsLeavesTheOldOneAndGivesNothingBack) {
    Texts recycled;
    // Records the id of each coating handed back and returns true, because the id just added isn't
    // empty.
    Service().BindRecycleHandler(
        [&](GridUnit*, const std::string& id) { return !recycled.emplace_back(id).empty(); });
    Coat("P_DiamondCoating");
    const std::int32_t health = gun->Hp();
    // A change updates the links twice: without the old coating, and with the new one.
    for (const int failingUpdate : {1, 2}) {
        int updates = 0;
        const Subscription failing = Links().OnUpdateLinks.Subscribe([&] {
            if (++updates == failingUpdate) ThrowInvalidOperation("planted");
        });
        // Whichever of the two updates throws, the old coating must be back with its health, and
        // nothing of the new one may remain in the attack.
        EXPECT_THROW(Service().ApplyCoating(gun->gridUnit.Get(), "P_AlloyCoating", false), Error);
        EXPECT_EQ(Service().GetExistingCoatingID(&gun->Object()), "P_DiamondCoating");
        EXPECT_EQ(gun->Hp(), health);
        EXPECT_EQ(Stat(*gun), plain);
    }
    {
        const LogCapture log;
        // This coating is refused by its result instead of by an exception. That must not give the
        // old one back either.
        EXPECT_FALSE(Service().ApplyCoating(gun->gridUnit.Get(), "P_ConvertCoating", false).Success);
    }
    EXPECT_EQ(recycled, Texts());
    Coat("P_AlloyCoating");
    EXPECT_EQ(recycled, Texts{"P_DiamondCoating"});
    // The handler refers to a local list, so it has to be unbound before the test ends.
    Service().BindRecycleHandler({});
}

TEST_F(Coatings, AGeneThatIsOnlyNamedLikeOneIsSetDownAsAGene) {
    constexpr Vector2Int kTaken{9, 5};
    Remove(*gun);
    PutTower(*this, "T_Pistol", kTaken);
    GeneBase& gene = PutGene(*this, "P_SmoothCoating", {7, 0});
    Drag(gene, AimAtCell(kTaken));
    // A real coating would have gone onto the pistol. This one takes the cell like any other gene.
    EXPECT_EQ(UnitOnCell(kTaken), gene.gridUnit.Get());
}

TEST_F(Coatings, OneTravelsThroughTheTray) {
    TowerBase& pistol = PutTower(*this, "T_Pistol", {8, 6});
    Service().ApplyCoating(pistol.gridUnit.Get(), "P_DiamondCoating", false);
    // Read before storing, with the coating's extra health included. After the tray the unit is
    // looked up on its cell again, since the old reference may no longer name what stands there.
    const std::int32_t most = pistol.MaxHp();
    pistol.SetHp(7);
    StorageBoxItem& stored = *StorageBoxController::Instance()->StoreFromField(pistol.gridUnit.Get());
    Run(1.5);
    Drag(stored, AimAtCell({8, 6}));
    const TowerBase& placed = Ref(UnitOnCell({8, 6}))->Get<TowerBase>();
    EXPECT_EQ(Service().GetExistingCoatingID(&placed.Object()), "P_DiamondCoating");
    EXPECT_EQ(placed.MaxHp(), most);
    EXPECT_EQ(placed.Hp(), 7);
}

}  // namespace
}  // namespace game
