// What a text promises for all guns holds for those that fire beams, circling bullets and waves too.
#include "catalog/black_board/game_black_board.h"
#include "catalog/black_board/unit_texts.h"
#include "combat/unit_state/state/unit_state.h"
#include "field/bullets/bullet_runtime.h"
#include "field/bullets/bullet_world_driver.h"
#include "field/entities/tower_attack_solver_bullet.h"
#include "field/physics2d/light_body.h"
#include "save/save_manager.h"
#include "seeds/seed_manager.h"
#include "skills/bonds/skill_bond_data.h"
#include "skills/extra_bullet_decorator.h"
#include "skills/skill_manager.h"
#include "testing/family_trial.h"
#include "testing/play_mechanisms.h"
#include "testing/play_skills.h"
#include "testing/play_units.h"
#include "testing/skill_stage.h"
#include "ui/tooltips/tooltip_data.h"

namespace game {
namespace {

// Holds the stage that the tests share: a gun stands at {1, 3}, is given a hero to shoot at, and
// its shots are counted or its numbers read. A trial answers with an empty string when the gun
// keeps the promise and with a short text of what went wrong otherwise, which is why the tests
// compare the gathered text with "".
class EveryGun : public MechanismFixture {
protected:
    void SetUp() override {
        MechanismFixture::SetUp();
        // The heroes mustn't end the run meanwhile.
        auto& dragon = DragonUnit().Get<TowerBase>();
        // The maximum goes up first, so that health of the same size has room under it.
        dragon.SetMaxHp(kDummyHealth);
        dragon.SetHp(kDummyHealth);
    }
    // Without the records that only tell a weapon's damage apart.
    static std::vector<std::string> Some(const std::vector<std::string>& always) {
        // The records of unique rank are erased before the sample is drawn, so they take none of
        // its eight places.
        std::vector<std::string> guns = MembersOf(Family::Guns);
        std::erase_if(guns, [](const std::string& id) {
            return GameBlackBoard::Instance()->GetTowerData(id)->RankLevel == EItemRarity::Unique;
        });
        return SomeOf(guns, 8, always);
    }
    // The first two fields are counts, so following == count means that the whole attack chases.
    // The third isn't a sum: it is the limit of the last shot looked at.
    struct Shots {
        int count = 0, following = 0, piercing = 0;
    };
    // Those that leave the gun with its next attack. Until then the skill is cast again and again.
    Shots NextAttack(const TowerBase& gun, Skill* cast = nullptr) {
        // Holds the keys of shots already looked at. The first look fills it with what is in
        // flight and its counts are thrown away, but the keys stay, so a bullet of an earlier
        // attack isn't counted when the next one leaves. The same set lets look run many times
        // over one shot.
        std::set<std::int64_t> known;
        Shots shots;
        const auto look = [&] {
            for (const BulletRuntime* shot : BulletWorldDriver::Instance()->ActiveBullets()) {
                // The pools and blasts of earlier hits are no shots, but a wave is.
                if (shot->Identity.Kind == BulletKind::Area &&
                    !shot->HasFlag(BulletFlags::CountsAsDirectWeaponHit))
                    continue;
                // The version fills the upper 32 bits and the instance id the lower ones: version
                // 2 of instance 5 gives 8589934597. A bullet object that is used again under a new
                // version therefore counts as a new shot.
                const std::int64_t id =
                    std::int64_t{shot->Identity.Version} << 32 | shot->Identity.InstanceId;
                // The owner is tested before the insertion, so shots of other guns don't enter the
                // set.
                if (shot->Refs.SourceTower != &gun || !known.insert(id).second) continue;
                ++shots.count;
                shots.following += shot->HasFlag(BulletFlags::ChaseTarget);
                shots.piercing = shot->Combat.PenetrationLimit;
            }
        };
        look();
        shots = {};
        // Looking at the moment of the attack finds its shots before they can hit something and
        // vanish. The subscription ends with this method.
        const Subscription attack = gun.attackSolver->parentTower->OnTowerAttack.Subscribe(look);
        // Fifteen rounds of at most one second, left as soon as a shot is counted. A gun that
        // doesn't fire in that time gives a count of zero, which the trials have to expect.
        for (int seconds = 0; seconds < 15 && shots.count == 0; ++seconds) {
            if (cast) {
                // The resources are filled up before each cast, so that the cast of one second
                // doesn't hold back that of the next.
                cast->ResetResources();
                cast->Execute();
            }
            (void)RunUntil([&] { return shots.count > 0; }, 1);
        }
        // Those of a line come one after another.
        gun.attackSolver->SuppressAutomaticAttacks();
        // Automatic attacks are held back by now, so the frames that follow add the rest of this
        // line and not the start of another attack.
        const bool isLine = gun.attackSolver->BulletSpawnArrangeType == EMutilBulletSpawnArrange::aline;
        for (int frame = 0; isLine && frame < 30; ++frame) {
            Step();
            look();
        }
        // Without this the gun would stay silent, and a second call for it would run out of time.
        gun.attackSolver->RestoreAutomaticAttacks();
        return shots;
    }
    // Nothing ends a hero or turns it into a sheep.
    void PutHeroNear(const TowerBase& gun) {
        // Before the end of a long gun.
        const Vector2 place =
            NearestPlaceToStand(*this, gun.Transform().Position().XY() + Vector2{-1.8f, 0}, {-1, 0});
        EnemyBase& hero = PutEnemy(*this, "B_SwordHero", place + Vector2{-0.2f, 0});
        hero.FillHpTo(kDummyHealth);
        // A static body isn't pushed away by hits, so the gun keeps its target in the same place
        // through both measurements.
        hero.Rb()->SetBodyType(LightBodyType::Static);
    }
    // Runs the trial for one gun after another in a single fight. The fight begins here, so a test
    // that needs skills beforehand grants them before the call.
    std::string FaultsAmongSome(FunctionRef<std::string(TowerBase& gun)> trial) {
        Fight();
        return FaultsAmong(Some(
                               // One of each kind of shot, whatever the sample holds.
                               {"T_Pistol", "T_LaserGun", "T_BloodLaserRifle", "T_MagFlowGun",
                                "T_ForceWaveGun", "T_MetalTorrent"}),
                           [&](const std::string& id) {
                               TowerBase& gun = PutTower(*this, id, {1, 3});
                               PutHeroNear(gun);
                               // The answer is kept as a string because the gun is gone after the
                               // next line.
                               const std::string fault = trial(gun);
                               Remove(gun);
                               // The next gun goes to the same cells and its hero to the same
                               // ground, so whoever stands there has to leave first.
                               for (EnemyBase* enemy : EnemiesOnField()) enemy->Recycle();
                               return fault;
                           });
    }
};

TEST_F(EveryGun, FiresOneMoreBullet) {
    // A mere declaration is enough, since the type serves as the template argument that tells this
    // decorator from others.
    class Copier;
    EXPECT_EQ(FaultsAmongSome([&](TowerBase& gun) -> std::string {
                  const int usual = NextAttack(gun).count;
                  // One bullet is added and nothing is multiplied: a gun with 3 shots has to fire
                  // 4.
                  gun.attackSolver->AddAttackModifier(
                      std::make_shared<ExtraBulletDecorator<Copier>>(nullptr, nullptr, 1));
                  const int more = NextAttack(gun).count;
                  return more == usual + 1 ? "" : Format("{0} shots after {1}", more, usual);
              }),
              "");
}

// What its tooltip shows, too.
TEST_F(EveryGun, DealsAsMuchMoreAsItHasMoreBullets) {
    // Fills the record from the gun's content and then lays the unit's present stats over it, so a
    // boost shows in the result though the content hasn't changed.
    const auto shownDamage = [](const TowerBase& gun) {
        TowerTooltipData record;
        record.Fill(*gun.Data());
        TowerTooltipCombatUtility::SetCommittedStats(record, gun.UnitState()->CaptureReadView());
        return record.AttackDPS;
    };
    EXPECT_EQ(FaultsAmongSome([&](TowerBase& gun) -> std::string {
                  // Both first readings are taken before the boost, which stays on the gun.
                  const int usual = NextAttack(gun).count;
                  const float damage = shownDamage(gun);
                  SkillStage::Boost(gun, EUnitProperty::BulletNum, 1);
                  // Compares two ratios. A gun that goes from 2 shots to 3 gives 1.5, and the
                  // shown damage has to grow 1.5 times as well, within 0.01. If the first attack
                  // had no shots, the division gives infinity or no number, the comparison fails
                  // and the gun is reported.
                  const float shots = static_cast<float>(NextAttack(gun).count) / static_cast<float>(usual),
                              shown = shownDamage(gun) / damage;
                  return std::abs(shots - shown) < 0.01f
                             ? ""
                             : Format("{0:0.##} times the shots, and {1:0.##} times the damage", shots,
                                      shown);
              }),
              "");
}

TEST_F(EveryGun, FollowsItsTargetsUnderTheRadarAndThenPiercesMore) {
    SkillBondDataSO& bond = *Ref(SkillBondDataCatalog::GetSkillBondData("B_SonicLock"));
    // The bond is unlocked before its source skills are granted. The radar is looked up after
    // that, because the result is dereferenced at once and so has to be among the skills held.
    SaveManager::ActiveProgressInputs()->SetUnlockedItems({bond.ID});
    for (const SkillDataSO* skill : bond.GetSourceSkillDatas()) GrantSkill(*this, skill->ID);
    Skill& radar = *SkillManager::Instance()->FindSkillById("S_Radar");
    EXPECT_EQ(FaultsAmongSome([&](TowerBase& gun) -> std::string {
                  const int usual = NextAttack(gun).piercing;
                  const Shots shots = NextAttack(gun, &radar);
                  // This has to come first: with no shots, 0 < 0 is false and the next check would
                  // let the gun pass.
                  if (shots.count == 0) return "no shot";
                  if (shots.following < shots.count) return "some shots don't follow";
                  // A limit of 1 has to become 4. Guns whose usual limit is negative are left out
                  // of this comparison.
                  if (usual >= 0 && shots.piercing != usual + 3)
                      return Format("pierces {0} after {1}", shots.piercing, usual);
                  return "";
              }),
              "");
}

// It turns shots that miss. Those that circle their gun only went on circling for longer.
TEST_F(EveryGun, KeepsItsCirclingBulletsNoLongerWithABoomerang) {
    const TowerBase& gun = PutTower(*this, "T_MagFlowGun", {1, 3});
    Fight();
    PutHeroNear(gun);
    // Ends the bullets in flight and waits for a new one, so the life span read belongs to a
    // bullet fired under the skills held at that moment. An old bullet would still carry the
    // earlier value.
    const auto life = [&] {
        for (BulletRuntime* shot : Bullets()) BulletWorldDriver::RequestEnd(shot);
        Step(2);
        EXPECT_TRUE(RunUntil([] { return !Bullets().empty(); }));
        return Bullets().front()->Motion.LifeSpan;
    };
    const float usual = life();
    GrantSkill(*this, "S_Boomerang");
    // Exact equality is meant: the skill must leave the number untouched, not merely near.
    EXPECT_EQ(life(), usual);
}

TEST_F(EveryGun, FiresTwiceItsShotsInADoublePop) {
    Skill& pop = GrantSkill(*this, "S_DoublePop");
    EXPECT_EQ(FaultsAmongSome([&](TowerBase& gun) -> std::string {
                  // The declarators are evaluated from left to right, so the usual count is taken
                  // before the first cast. A gun of 3 shots has to fire 6 here, not 4.
                  const int usual = NextAttack(gun).count, more = NextAttack(gun, &pop).count;
                  return more == 2 * usual ? "" : Format("{0} shots after {1}", more, usual);
              }),
              "");
}

// A burst, a pool, a splinter or a seed: beside a gun that sends waves, too.
TEST_F(EveryGun, SetsOffWhatCharmsAddToHits) {
    const std::vector<std::string> charms = {
        "P_ExplosiveGunpowder", "P_FissionCore",        "P_FlowerBud",     "P_VolcanicAsh",
        "P_BurstfrostGem",      "P_DiffusionToxicDust", "P_GravityMatter", "P_ManafireTNT",
        "P_PyroclasticCore",    "P_SanguineMist",       "P_Singularity",   "P_SplinteringCaustic",
        "P_ToxicSludge",        "P_VoidMatter"};
    // The guns below send waves that are areas counting as direct weapon hits. A bullet of another
    // sort, or a seed, therefore comes from the charm.
    const auto hasSetOff = [] {
        const auto isNoWave = [](const BulletRuntime* shot) {
            return shot->Identity.Kind != BulletKind::Area ||
                   !shot->HasFlag(BulletFlags::CountsAsDirectWeaponHit);
        };
        return std::ranges::any_of(BulletWorldDriver::Instance()->ActiveBullets(), isNoWave) ||
               SeedManager::Instance()->SeedCount() > 0;
    };
    Fight();
    for (const char* id : {"T_ForceWaveGun", "T_FrozenForcewave", "T_FortressArrayCannon",
                           "T_ImpactGenerator", "T_RevivingGale"}) {
        SCOPED_TRACE(id);
        const auto shoots = [&](const std::string& charm, double seconds) {
            TowerBase& gun = PutTower(*this, id, {1, 3});
            // The charm takes the cell under the first one that the gun holds, so the gun has to
            // be placed before it.
            if (!charm.empty()) PutGene(*this, charm, CellsHeldBy(*gun.gridUnit).front() - Vector2Int{0, 1});
            PutHeroNear(gun);
            // The answer is stored before the field is cleared, since clearing takes away what it
            // rests on.
            const bool isSeen = RunUntil(hasSetOff, seconds);
            ClearField();
            // A black hole closes in its own time.
            EXPECT_TRUE(RunUntil([] { return BulletWorldDriver::Instance()->ActiveBullets().empty(); }));
            return isSeen;
        };
        // The counter-check: with no charm nothing may appear. If it did, the trials with charms
        // would prove nothing.
        EXPECT_FALSE(shoots("", 3));
        const FamilyException exceptions[] = {
            {"P_FissionCore", "its fragments strike as they are born, and are gone with that frame"}};
        // Forty seconds are a limit and not a fixed wait, because the run stops when something
        // appears.
        EXPECT_EQ(FaultsAmong(
                      SomeOf(charms, 4),
                      [&](const std::string& charm) { return shoots(charm, 40) ? "" : "sets nothing off"; },
                      exceptions),
                  "");
    }
}

// The way that a bullet has flown round its gun makes no long shot of it.
TEST_F(EveryGun, HitsNoHarderWithCirclingBulletsInLongshotGloves) {
    const TowerBase& gun = PutTower(*this, "T_MagFlowGun", {1, 3});
    Fight();
    std::int32_t hardest = 0;
    // Declared after the number that the listeners write to, so it is destroyed first and no
    // listener outlives that number.
    SubscriptionBag hits;
    for (float distance = 2; distance < 5; distance += 0.5f)
        hits += DummyNear(gun, {-distance, 0}).OnHPChanged.Subscribe([&](const DamageInfo& hit) {
            // Critical hits are left out, as one of them by chance would raise the maximum in
            // either run.
            if (!hit.isCrit) hardest = std::max(hardest, hit.damage);
        });
    Run(10);
    // Takes the first reading and sets the maximum back to zero, so the second run starts afresh.
    const std::int32_t usual = std::exchange(hardest, 0);
    // Had nothing been hit, the last comparison would be 0 against 0 and pass.
    EXPECT_GT(usual, 0);
    GrantSkill(*this, "S_LongshotGloves", 3);
    Run(10);
    EXPECT_EQ(hardest, usual);
}

// Bullets that circle pass over whoever has come up to their gun, and its card has to tell that.
TEST_F(EveryGun, HurtsWhoBitesItUnlessItsCardSaysThatItsBulletsStayAway) {
    Fight();
    EXPECT_EQ(
        FaultsAmong(
            Some({"T_MagFlowGun", "T_MagPolestar", "T_MagVortexCannon", "T_AstralAegis"}),
            [&](const std::string& id) -> std::string {
                TowerBase& gun = PutTower(*this, id, {1, 3});
                gun.SetMaxHp(kDummyHealth);
                gun.SetHp(kDummyHealth);
                const Vector2 place = NearestPlaceToStand(*this, gun.Transform().Position().XY(), {-1, 0});
                // Nothing ends a hero or turns it into a sheep, but it is thicker.
                EnemyBase& biter = PutEnemy(*this, "B_SwordHero", place - Vector2{0.2f, 0});
                biter.FillHpTo(kDummyHealth);
                biter.Rb()->SetBodyType(LightBodyType::Static);
                // The card's wording decides what is expected, so a change to this phrase in the
                // descriptions has to be made here too.
                const bool staysAway =
                    UnitTexts::Description(id).find("at the edge of its range") != std::string::npos;
                const bool isHurt = RunUntil([&] { return HealthLost(biter) > 0; }, 10);
                // The gun goes before the wait below, so it can't add new bullets to those that
                // have to end.
                Remove(gun);
                biter.Recycle();
                // The next gun's biter stands on the same ground, and an acid gun's pools outlast it.
                if (!RunUntil([] { return BulletWorldDriver::Instance()->ActiveBullets().empty(); }, 60))
                    return "leaves something that never ends";
                // The two flags have to differ: hurt with no such phrase is right, and so is
                // unhurt with it. The fault names what happened instead.
                return isHurt != staysAway ? "" : isHurt ? "hurts him" : "doesn't hurt him";
            }),
        "");
}

TEST_F(EveryGun, IsMadeFasterByEachCharmForAttackSpeed) {
    const char* charms[] = {"P_Lubricant", "P_BalanceBooster", "P_VortexVane", "P_ZeroResistancePotion",
                            "P_TurboCharger"};
    EXPECT_EQ(FaultsAmong(Some({"T_Gatling", "T_MetalTorrent"}),
                          [&](const std::string& id) {
                              TowerBase& gun = PutTower(*this, id, {1, 3});
                              // Read with no charm in place. The test starts no fight, since it
                              // compares stats and not shots.
                              const float usual = Stat(gun, EUnitProperty::AttackSpeed);
                              const Vector2Int below = CellsHeldBy(*gun.gridUnit).front() - Vector2Int{0, 1};
                              std::string faults;
                              for (const char* charm : charms) {
                                  GeneBase& gene = PutGene(*this, charm, below);
                                  const float speed = Stat(gun, EUnitProperty::AttackSpeed);
                                  // A tenth more is the least that counts: from 2 the speed has to
                                  // reach 2.2.
                                  if (speed < 1.1f * usual)
                                      faults += Format("{0} after {1} beside {2}. ", speed, usual, charm);
                                  // Removed before the next charm comes, so their effects don't
                                  // add up and hide a weak one.
                                  Remove(gene);
                              }
                              Remove(gun);
                              return faults;
                          }),
              "");
}

}  // namespace
}  // namespace game
