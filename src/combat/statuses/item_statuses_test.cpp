// The numbers of what towers and genes carry: armor, protection, spikes, and the genes that act on damage.

#include "combat/statuses/armor_retention_service.h"
#include "combat/statuses/damage_lifecycle_service.h"
#include "combat/statuses/host_damage_commit.h"
#include "combat/statuses/invincibility_service.h"
#include "combat/statuses/life_steal_recovery_service.h"
#include "combat/statuses/simulated_destruction_dispatcher.h"
#include "combat/statuses/stable_gameplay_provider_id.h"
#include "combat/statuses/status_test_fixture.h"
#include "combat/statuses/wall_hit_armor_service.h"
#include "economy/coin_manager.h"
#include "engine/content/assets.h"
#include "engine/render/material.h"
#include "mechanics/links/link_manager.h"
#include "presentation/floating_text/floating_text_manager.h"
#include "testing/play_skills.h"
#include "testing/play_units.h"

namespace game {
namespace {

class ItemStatuses : public StatusFixture {
protected:
    // The health that the attacker loses during the blow itself; what reaches it later isn't
    // counted.
    static std::int64_t Retaliation(FieldItem& unit, EnemyBase& attacker) {
        const std::int64_t before = attacker.Health();
        Strike(unit, attacker);
        return before - attacker.Health();
    }
};

TEST_F(ItemStatuses, KeptArmorIsTheSumOfItsSources) {
    TowerBase& gun = Tower({"T_TestGun"});
    ArmorRetentionService& armor = *Services().ArmorRetention();
    // Each row builds on the one before. A repeated key replaces its amount, so A going from 10 to
    // 4 beside B's 15 gives 19. An amount of 0 removes the source and its stack, and the sum stops
    // at 99,999.
    for (const auto& [key, amount, kept, stacks] : {std::tuple{"A", 10, 10, 1},
                                                    {"B", 15, 25, 2},
                                                    {"A", 4, 19, 2},
                                                    {"B", 0, 4, 1},
                                                    {"A", 200'000, 99'999, 1},
                                                    {"A", 0, 0, 0}}) {
        armor.SetKeepArmor(&gun.Object(), key, amount);
        EXPECT_EQ(armor.GetKeepArmor(&gun.Object()), kept);
        EXPECT_EQ(Stacks(gun, "GE_KeepArmor"), stacks);
    }

    armor.SetGlobalKeepArmor("Everybody", 10);
    // Placed after the global amount was set, to show that units that come later get it too. The
    // dragon gets none.
    const GeneBase& latecomer = PutGene(*this, "P_Spring", kAbove);
    EXPECT_EQ(armor.GetKeepArmor(&gun.Object()), 10);
    EXPECT_EQ(armor.GetKeepArmor(&latecomer.Object()), 10);
    EXPECT_EQ(armor.GetKeepArmor(&DragonUnit().Object()), 0);
    armor.SetGlobalKeepArmor("Everybody", 0);
    EXPECT_EQ(armor.GetKeepArmor(&latecomer.Object()), 0);
}

TEST_F(ItemStatuses, ArmorComesWithTheFightAndOnlyWhatIsKeptOutlastsIt) {
    TowerBase &byAmount = Tower({"T_TestGun"}), &byShare = Wall("T_TestWall", {1, 4}),
              &bare = Tower({"T_TestGun"}, {4, 1});
    ArmorRetentionService& armor = *Services().ArmorRetention();
    // The percentage and the fixed 20 don't add up; the larger one holds. Of 50 armor 30% is 15,
    // so byAmount keeps 20. Of 100 it is 30, so byShare keeps 30.
    armor.SetGlobalKeepArmorPercent("Shell", 30);
    for (TowerBase* tower : {&byAmount, &byShare, &bare}) armor.SetKeepArmor(&tower->Object(), "Fridge", 20);
    armor.ApplyContribution(&SystemOf(byAmount), SourceOf(byAmount), ArmorContributionKind::CombatStart, 30);
    armor.ApplyContribution(&SystemOf(byAmount), SourceOf(byShare), ArmorContributionKind::CombatStart, 20);
    // Given at the end of the fight, yet before the cut to what is kept: byShare has 0 during the
    // fight and 30 after it.
    armor.ApplyContribution(&SystemOf(byShare), SourceOf(byShare), ArmorContributionKind::CombatEnd, 100);
    Fight();
    EXPECT_EQ(byAmount.Armor(), 50);
    EXPECT_EQ(byShare.Armor(), 0);
    EndFight();
    EXPECT_EQ(byAmount.Armor(), 20);
    EXPECT_EQ(byShare.Armor(), 30);
    EXPECT_EQ(bare.Armor(), 0) << "keeping armor gives none";
}

TEST_F(ItemStatuses, AWallEarnsArmorWithEveryThirdBlow) {
    TowerBase &wall = Wall("T_TestWall", kHere), &gun = Tower({"T_TestGun"}, {1, 4});
    Fight();
    EnemyBase& enemy = Dummy();
    Services().WallHitArmor()->Configure(3, 50);
    for (int blow = 1; blow <= 6; ++blow) {
        // Cleared before each blow, so that any armor seen comes from this one.
        wall.SetArmor(0);
        Strike(wall, enemy);
        // The gun is struck just as often. If its blows counted for the wall, the wall would have
        // its armor by its second blow.
        Strike(gun, enemy);
        EXPECT_EQ(wall.Armor() > 0, blow % 3 == 0) << blow;
        EXPECT_EQ(gun.Armor(), 0);
    }
}

TEST_F(ItemStatuses, InvincibilityAddsUpAndFadesAfterItsEnd) {
    TowerBase& gun = Tower({"T_TestGun"});
    Fight();
    EnemyBase& enemy = Dummy();
    const auto shield = [&] {
        Services().StatusRuntime()->ApplyInvincible(&gun.Object(), 3,
                                                    Load<Material>("Materials/Invincible").Get());
    };
    // Three seconds, and three more after the first has passed, end at second 6. The blow at 5.9
    // is blocked and the one at 6.1 takes 30.
    shield();
    Run(1);
    shield();
    Run(4.9);
    Strike(gun, enemy, 30);
    EXPECT_EQ(gun.Hp(), 100);
    Run(0.2);
    Strike(gun, enemy, 30);
    EXPECT_EQ(gun.Hp(), 70);
    // The veil is still fading, though the gun has already been hurt. It takes half a second and
    // so is gone by 6.6.
    EXPECT_EQ(Services().Invincibility()->Count(), 1);
    Run(0.5);
    EXPECT_EQ(Services().Invincibility()->Count(), 0);

    // A removed unit gets no fade: projection and overlay are gone at once.
    shield();
    Remove(gun);
    EXPECT_EQ(Services().Invincibility()->Count(), 0);
    EXPECT_EQ(TryFind("InvincibleOverlay"), nullptr);
}

TEST_F(ItemStatuses, ChancesToIgnoreABlowAddUpToAHalf) {
    TowerBase& wall = Plain();
    Fight();
    EXPECT_EQ(DamageNegationRules::GetDamageNegateChance(&wall.Object()), 20);
    // The wall starts with 20, and 20 + 40 = 60 is cut to 50.
    DamageNegationRules::SetDamageNegateChance(&wall.Object(), "Other", 40);
    EXPECT_EQ(DamageNegationRules::GetDamageNegateChance(&wall.Object()), 50);
    // Half of 2000 tries is 1000 with a standard deviation of about 22, so 90 leaves room for four
    // of them. Bullets are not ignored even once, hence no tolerance.
    for (const auto& [kind, expected, tolerance] :
         {std::tuple{DamageSourceKind::EnemyAttack, 1000, 90}, {DamageSourceKind::Bullet, 0, 0}}) {
        int ignored = 0;
        for (int i = 0; i < 2000; ++i) {
            DamageInfo hit;
            // With a damage of 1, a hit that comes back with 0 is one that was ignored.
            hit.damage = 1;
            hit.sourceKind = kind;
            DamageNegationRules::TryNegateIncomingDamage(&wall.Object(), hit);
            ignored += hit.damage == 0;
        }
        EXPECT_NEAR(ignored, expected, tolerance);
    }
}

TEST_F(ItemStatuses, TheSandbagGrowsByAPercentWithEachBlowOfOneFight) {
    TowerBase &wall = Plain(), &dragon = DragonUnit().Get<TowerBase>();
    GrantSkill(*this, "S_BufferSandbag");
    Fight();
    EnemyBase& enemy = Dummy();
    int texts = 0;
    // Subscribed before the first blow, so the text of that blow is in the count below.
    const Subscription shown = Find<FloatingTextManager>().textShown.Subscribe(
        [&](std::string_view text, EFloatingTextType) { texts += text == "Ignores hits +1%"; });
    Strike(wall, enemy);
    EXPECT_EQ(DamageNegationRules::GetSandbagChance(&wall.Object()), 0.01f);

    Services().DamageNegation()->SetSandbagMaximum(0.1f);
    for (int blow = 0; blow < 14; ++blow, Run(0.5)) {
        Strike(wall, enemy);
        Strike(dragon, enemy);
    }
    // Ten steps of 1% reach the maximum of 0.1: one from the first blow and nine from the loop.
    // The other five blows show no text.
    EXPECT_EQ(texts, 10);
    EXPECT_EQ(DamageNegationRules::GetSandbagChance(&wall.Object()), 0.1f);
    EXPECT_EQ(DamageNegationRules::GetSandbagChance(&dragon.Object()), 0);
    EndFight();
    EXPECT_EQ(DamageNegationRules::GetSandbagChance(&wall.Object()), 0);
}

TEST_F(ItemStatuses, TimedBuffsAddTheirTimeButOilKeepsItsEnd) {
    TowerBase& gun = Tower({"T_TestGun"});
    Fight();
    const TimedSkillStatusContent& timed = *Catalog().TimedSkills;
    const GameplaySource self = SourceOf(gun);
    EXPECT_FALSE(Apply(gun, timed.CreatePuffSpikesSpec(self, 4, 3))) << "It has no spikes to puff.";
    SpikeHostCommands::Apply(&gun.Object(), 2);
    // The second round comes a second later. Coal has 3 seconds left and gains 4, which makes 7;
    // oil still ends after its first 4 and has 3 left.
    for (const std::int32_t round : {1, 2}) {
        if (round == 2) Run(1);
        Apply(gun, timed.CreateCoalAttackSpec(self, 4, 25));
        Apply(gun, timed.CreateEdibleOilSpec(self, 4, 10 * static_cast<float>(round)));
        Apply(gun, timed.CreatePuffSpikesSpec(self, 4, 3 * round));
    }
    EXPECT_NEAR(SecondsLeft(gun, "GameplayEffect.Skill.Coal.Attack"), 7, 0.02);
    EXPECT_NEAR(SecondsLeft(gun, "GameplayEffect.Skill.EdibleOil"), 3, 0.02);
    EXPECT_FLOAT_EQ(Stat(gun), 12.5f);
    EXPECT_FLOAT_EQ(Stat(gun, EUnitProperty::AttackSpeed), 2.4f);
    // The second puff asks for 6 but brings only time: the gun's own 2 and the first 3 make 5.
    // When the puff ends, the 2 remain.
    EXPECT_EQ(SpikesOf(gun), 5);
    Run(7.1);
    EXPECT_EQ(SpikesOf(gun), 2);
}

TEST_F(ItemStatuses, StolenLifeHealsTwiceASecondAtMost) {
    TowerBase& gun = Tower({"T_TestGun"});
    gun.SetHp(10);
    // The waits add up: the try at 0.3 seconds is refused and the one at 0.5 heals again. The
    // refused try doesn't restart the wait and isn't made up for, or the last health would not be
    // 20.
    for (const auto& [wait, health] : {std::pair{0.0, 15}, {0.3, 15}, {0.2, 20}}) {
        Run(wait);
        Services().LifeStealRecovery()->TryRecover(&gun, 5);
        EXPECT_EQ(gun.Hp(), health);
    }
}

TEST_F(ItemStatuses, SpikesAnswerARealBlowWithFiveForEachStack) {
    TowerBase& wall = PutTower(*this, "T_ThornsWall", kHere);
    const std::int32_t stacks = SpikesOf(wall);
    // With no stacks there would be no answer to wait for.
    ASSERT_GT(stacks, 0);
    Fight();
    EnemyBase& enemy = PutEnemy(*this, "Common", wall.Transform().Position().XY() + Vector2(-1.6f, -0.5f));
    enemy.FillHpTo(kDummyHealth);
    // The enemy attacks by itself here, without Strike. The run stops at its first loss, so that
    // only one answer is measured.
    ASSERT_TRUE(RunUntil([&] { return HealthLost(enemy) > 0; }));
    EXPECT_EQ(HealthLost(enemy), 5 * stacks);
    EXPECT_EQ(enemy.LastDamageSourceID(), "T_ThornsWall");
}

TEST_F(ItemStatuses, SpikesOfAllSourcesAddUpAndAreTakenBackOnce) {
    TowerBase& wall = Wall("T_TestWall", kHere);
    SceneObject* object = &wall.Object();
    SpikeTargetRegistry& spikes = *Services().Spikes();
    Fight();
    EnemyBase& enemy = Dummy();
    EXPECT_EQ(spikes.ApplyRuntimeStack(object, 4), 4);
    // Returns the change that was really made: only 4 were there to take, so -10 becomes -4.
    EXPECT_EQ(spikes.ApplyRuntimeStack(object, -10), -4);
    EXPECT_EQ(spikes.SetNamedStack(object, "Skin", 3), 3);
    EXPECT_EQ(Retaliation(wall, enemy), 15);
    // The 3 stacks now answer with 7 each instead of 5, which makes 21.
    spikes.ConfigureSelf(wall, wall.CombatEntity(), 0, 0, 0, 2);
    EXPECT_EQ(Retaliation(wall, enemy), 21);

    const auto takeBack = spikes.AddTemporary(object, 2);
    spikes.ApplyRuntimeStack(object, 1);
    // The second call must do nothing. Of 3 named, 2 temporary and 1 runtime stack, 1 is left once
    // the temporary and the named ones are gone; taking the 2 twice would cost that one as well.
    takeBack();
    takeBack();
    EXPECT_EQ(spikes.SetNamedStack(object, "Skin", 0), -3);
    EXPECT_EQ(SpikesOf(wall), 1);

    TowerBase& gun = Tower({"T_TestGun"}, {1, 4});
    spikes.ApplyRuntimeStack(&gun.Object(), 3);
    // A disabled unit keeps its spikes but doesn't answer with them.
    Services().StatusRuntime()->ApplyDisabledItem(&gun.Object(), 1);
    EXPECT_EQ(Retaliation(gun, enemy), 0);
}

TEST_F(ItemStatuses, SpikesBurstAndEarnArmorWithTheirOwnCooldowns) {
    TowerBase& wall = Wall("T_TestWall", kHere);
    Fight();
    EnemyBase &attacker = DummyNear(wall, {-3, 0}), &bystander = DummyNear(wall, {-3, 0.6f});
    Services().Spikes()->ConfigureArea(wall, wall.CombatEntity(), 1.5f, 2, 10, 2);
    SpikeHostCommands::Apply(&wall.Object(), 5);
    // Each answer deals 25; what is left over of ten waits, and so does all that comes within a second.
    for (const auto& [armor, burst, wait] : {std::tuple{4, 25, 0.5}, {0, 25, 1.6}, {10, 50, 0.5}}) {
        wall.SetArmor(0);
        Strike(wall, attacker);
        EXPECT_EQ(wall.Armor(), armor);
        Run(wait);
        EXPECT_EQ(HealthLost(bystander), burst);
    }
}

TEST_F(ItemStatuses, LinkedSpikesPoisonAndCritAndASeaUrchinWounds) {
    TowerBase& wall = Wall("T_TestWall", {1, 1});
    for (const auto& [gene, cell] : {std::pair{TestUnit{"P_CorrosiveSpike", "2"}, Vector2Int(0, 1)},
                                     {{"P_CrystalSpike", "1,60"}, {1, 2}},
                                     {{"P_CrystalSpike", "1,50"}, {1, 0}}})
        Gene(gene, cell).Data()->LinkEffectTargetMask = LinkEffectTargetMask::WallTower;
    // The masks were changed after the genes were placed, so the links are worked out again before
    // the fight.
    LinkManager::Instance()->UpdateLinks();
    GrantSkill(*this, "S_SeaUrchin");
    Fight();
    EnemyBase& enemy = Dummy();
    // 60 and 50 are cut to 100, which makes the critical hit certain and the next number exact.
    EXPECT_EQ(Services().DamageLifecycle()->GetCrystalSpikeCriticalChancePercent(&wall.Object()), 100);
    // The genes bring 2 + 1 + 1 = 4 stacks, and 4 times 5 is 20 before the critical factor. The
    // poison is 4 as well.
    EXPECT_EQ(Retaliation(wall, enemy),
              RoundToInt(20 * std::max(1.f, Stat(wall, EUnitProperty::CriHitDamage))));
    EXPECT_EQ(PoisonShares(enemy), "T_TestWall:4");
    EXPECT_GT(Stacks(enemy, kWound), 0);
}

TEST_F(ItemStatuses, TwoMidasClipsPayOnceForTheirTowersKill) {
    TowerBase& gun = Tower({"T_TestGun"});
    Gene({"P_MidasClip", "100,3"}, kBeside);
    Gene({"P_MidasClip", "100,3"}, kAbove);
    Fight();
    const std::int32_t coins = CoinManager::Instance()->Coin();
    // Dies without the tower's doing and must pay nothing. Only the second enemy, left with 5
    // health for the gun to finish, brings coins: 3, not 3 from each clip.
    Dummy().Dead();
    DummyNear(gun, {-2.5f, 0}).FillHpTo(5);
    Run(5);
    EXPECT_EQ(CoinManager::Instance()->Coin() - coins, 3);
}

TEST_F(ItemStatuses, AMeltdownCoreWearsItsNeighbourDownToItsLimit) {
    TowerBase& gun = Tower({"T_TestGun"});
    Gene({"P_MeltdownCore", "1,10,50"});
    // Outside a fight nothing is worn down.
    Run(2);
    EXPECT_EQ(gun.Hp(), 100);
    Fight();
    Run(8);
    // The step that starts at 50 is still taken, and the one that would start at 40 is not. Eight
    // steps of 10 without a limit would leave 20.
    EXPECT_EQ(gun.Hp(), 40);
}

TEST_F(ItemStatuses, ADetonatorBurstsForEachFifthAndSparesItsKind) {
    TowerBase& gun = Tower({"T_TestGun"}, kHere);
    GeneBase& detonator = Gene({"P_ChainedDetonator", "3"}, kBeside);
    GeneBase& other = Gene({"P_ChainedDetonator", "3"}, {3, 1});
    Fight();
    std::map<const SceneObject*, int> bursts;
    const Subscription counted =
        Services().SimulatedDestruction()->Destroyed.Subscribe([&](SceneObject* unit) { ++bursts[unit]; });
    // Of the 45, 40 make two whole fifths of a health of 100, hence two bursts, which strike both
    // the detonator and the gun beside it.
    Strike(detonator, Dummy(), 45);
    EXPECT_EQ(bursts[&detonator.Object()], 2);
    EXPECT_EQ(bursts[&gun.Object()], 2);
    // Its removal sets off 3 more bursts, the number in its data. The other detonator is spared
    // throughout.
    Remove(detonator);
    EXPECT_EQ(bursts[&gun.Object()], 2 + 3);
    EXPECT_EQ(bursts[&other.Object()], 0);
}

TEST_F(ItemStatuses, AFragGrenadeGrowsItsGunByExplosionKillsInAFight) {
    TowerBase &gun = Tower({"T_TestGun"}), &wall = Wall("T_TestWall", {3, 1});
    Gene({"P_FragGrenade", "2"}, kBeside);
    DamageLifecycleService& lifecycle = *Services().DamageLifecycle();
    EXPECT_FALSE(lifecycle.HasDamageLifecycleExplosionListener(&wall));
    // Read before the kill outside the fight. If that one counted, the end would be 6 higher
    // instead of 4.
    const float attack = Stat(gun);
    lifecycle.NotifyDamageLifecycleExplosionKill(&gun, nullptr);
    Fight();
    for (int kill = 0; kill < 2; ++kill) lifecycle.NotifyDamageLifecycleExplosionKill(&gun, &Dummy());
    EXPECT_EQ(Stat(gun), attack + 4);
}

TEST_F(ItemStatuses, AHitIsVetoedOrCommittedAndTellsWhatItDid) {
    Fight();
    EnemyBase& enemy = Dummy();
    enemy.FillHpTo(15);
    // Goes straight to CommitDamage, with a new hit each time, since the call takes it by
    // reference and may change it.
    const auto commit = [&] {
        DamageInfo hit;
        hit.damage = 10;
        const HostDamageResult result = HostDamageCommit::CommitDamage(&enemy, hit);
        return std::tuple{result.ResolvedDamage, result.AppliedDamage, result.Killed, result.Committed};
    };
    DamageInfo offered;
    Subscription veto = enemy.OnCombatDamageBefore.Subscribe([](DamageInfo&) { return false; });
    EXPECT_FALSE(HostDamageCommit::BeforeDamage(&enemy, offered));
    veto.Disconnect();
    EXPECT_TRUE(HostDamageCommit::BeforeDamage(&enemy, offered));
    // All 15 health are still there, as the two offers took none. The first hit leaves 5, so the
    // second resolves to 10 but applies 5 and kills. The third meets a dead target and gets the
    // default result.
    EXPECT_EQ(commit(), std::tuple(10, 10, false, true));
    EXPECT_EQ(commit(), std::tuple(10, 5, true, true));
    EXPECT_EQ(commit(), std::tuple(0, 0, false, false));

    EnemyBase& doomed = Dummy();
    // The listener agrees to the hit but kills its target, so BeforeDamage has to ask again
    // afterwards and answers false.
    veto = doomed.OnCombatDamageBefore.Subscribe([&](DamageInfo&) {
        doomed.Dead();
        return true;
    });
    EXPECT_FALSE(HostDamageCommit::BeforeDamage(&doomed, offered));
}

TEST(StatusNumbers, KeysAndCountersComeOutTheSameInEveryRun) {
    EXPECT_EQ(StableGameplayProviderId::Resolve(""), 18'652'613);
    // Each UTF-16 unit is one step of the hash.
    EXPECT_EQ(StableGameplayProviderId::Resolve("墙"),
              static_cast<std::int32_t>(((2166136261u ^ 0x5899u) * 16777619u) & 0x7fffffffu));
    std::int64_t accumulated = 7;
    // 7 + 8 = 15 holds three whole fives, and the remainder of 0 stays in accumulated.
    EXPECT_EQ(CombatRuntimeUtility::ConsumeThreshold(accumulated, 8, 5), 3);
    EXPECT_EQ(accumulated, 0);
    // The product, 4,900,000,000, doesn't fit into 32 bits and stops at the largest value instead
    // of wrapping round.
    EXPECT_EQ(CombatRuntimeUtility::SaturatingMultiply(70'000, 70'000), INT32_MAX);
}

}  // namespace
}  // namespace game
