// What the card of a gun promises for its shots is what they bring, whoever adds to it.

#include "catalog/black_board/game_black_board.h"
#include "catalog/records/skill_data.h"
#include "combat/content/rules/link_effect_targets.h"
#include "combat/statuses/gameplay_tooltip_service.h"
#include "combat/statuses/poison_runtime_service.h"
#include "combat/statuses/wound_runtime_service.h"
#include "core/language/localization_kit.h"
#include "engine/registry/type_info.h"
#include "field/bullets/bullet_runtime.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/gene_base.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_attack_solver_bullet.h"
#include "field/entities/tower_base.h"
#include "field/entities/tower_stat_limits.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit_manager.h"
#include "field/obstacles/obstacle_spawner.h"
#include "mechanics/links/gameplay_coating_service.h"
#include "mechanics/links/link_manager.h"
#include "run/loop/transition_manager.h"
#include "run/modes/survivor_weapon_slot.h"
#include "skills/services/camp_food_service.h"
#include "skills/skill_data_manager.h"
#include "skills/skill_manager.h"
#include "testing/family_trial.h"
#include "testing/play_camp.h"
#include "testing/play_mechanisms.h"
#include "testing/play_run.h"
#include "testing/play_shop.h"
#include "testing/play_skills.h"
#include "testing/play_units.h"

namespace game {
namespace {

// Plays fights in which a gun shoots at a dummy, and holds the gun's tooltip snapshot against what
// the shot brings. Some tests know the right number beforehand; they put a set count of neighbours
// around the gun. The others take the card as a forecast: they read it, let one hit land, gather
// that hit from the dummy's health event and from its stacks, and get back a text of differences,
// empty when both agree. Their trials run per catalog id, so one failure can list several ids. The
// gun and what adds to it must stand, and a few frames pass, before the card is read.
class ShotBadges : public MechanismFixture {
protected:
    // Three touch a gun of three cells in a row, and the fourth a corner too.
    TowerBase& PutBeside(const std::string& gun, EItemTag family, int neighbours) {
        // Rows of one test share a fight, so the gun and neighbours of the row before have to go
        // before {1,1} is used again.
        ClearField();
        TowerBase& tower = PutTower(*this, gun, {1, 1});
        // The gun covers {1,1} to {3,1}: the first two cells lie along its side, {0,1} at its end,
        // and {0,2} meets only its corner. The count takes cells from the front of this list, so
        // it may be 4 at most.
        constexpr Vector2Int kRound[] = {{1, 0}, {2, 0}, {0, 1}, {0, 2}};
        for (int i = 0; i < neighbours; ++i) Gene({.id = "P_UniversalClay", .tags = {family}}, kRound[i]);
        // Links are worked out once, after the last neighbour stands, and callers read the card
        // only after the two frames.
        LinkManager::UpdateBoardLinks();
        Step(2);
        return tower;
    }
};

// Comparing the card with the dummy alone would also pass if both said nothing, so the last check
// pins the number: 1 for a bare gun, 3 with neighbours.
TEST_F(ShotBadges, SayWhatTheNextHitAddsWithNeighbours) {
    struct Row {
        const char* gun;
        EItemTag family;
        int neighbours;
    };
    Fight();
    for (const Row& row : {Row{"T_VenomSprayer", EItemTag::Poison, 0},
                           {"T_VenomSprayer", EItemTag::Poison, 3},
                           {"T_BurstRedArrow", EItemTag::Blood, 0},
                           {"T_BurstRedArrow", EItemTag::Blood, 4}}) {
        TowerBase& gun = PutBeside(row.gun, row.family, row.neighbours);
        // Taken before the dummy exists, so the card can't draw on the hit it is compared with.
        const GameplayTooltipSnapshot badges = gun.Tooltip()->ReadGameplayTooltip(&gun.Object());
        const EnemyBase& dummy = DummyNear(gun, {2.5f, 0});
        EXPECT_TRUE(RunUntil([&] { return HealthLost(dummy) > 0; }));
        Step(3);
        EXPECT_EQ(dummy.PoisonRuntime()->GetPoisonStack(&dummy), badges.Poison) << row.gun << row.neighbours;
        EXPECT_EQ(dummy.Wounds()->GetWoundStack(&dummy), badges.Wound) << row.gun << row.neighbours;
        // Adding both kinds lets one line serve the poison guns and the blood guns.
        EXPECT_EQ(badges.Poison + badges.Wound, row.neighbours > 0 ? 3 : 1) << row.gun;
    }
}

// Something is added to a gun. What its card says is then compared with the first hit on somebody who stands
// in front of it.
class NextHits : public MechanismFixture {
protected:
    // The dummy is put to the left of the gun, so a charm on its right stays out of the line of
    // fire.
    static constexpr Vector2Int kGun{3, 5};
    // For a crown on its right.
    static constexpr int kTowardGun = 1;

    // By chance a hit may bring more, so a card is wrong only if it never tells what comes. What a gun's own
    // text adds to its damage isn't in the figure.
    std::string Compare(TowerBase& gun, bool hasOwnDamage = false) {
        // One agreeing try is enough, and the text returned is that of the last try. If chance
        // spoiled one hit in two, eight independent tries would fail together about once in 256
        // runs.
        constexpr int kTries = 8;
        std::string fault;
        for (int i = 0; i < kTries; ++i) {
            // Read anew for each try, since an earlier try may have changed what the gun will do
            // next.
            const GameplayTooltipSnapshot card = gun.Tooltip()->ReadGameplayTooltip(&gun.Object());
            Deeds seen = HitOnce(gun);
            // Zero damage tells Describe to leave the damage out of the comparison.
            if (hasOwnDamage) seen.damage = 0;
            fault = Describe(card, seen);
            if (fault.empty()) break;
        }
        return fault;
    }

    // Holds the stacks on a dummy, and after HitOnce has subtracted the earlier ones, only what
    // was gained.
    struct Stacks {
        std::int32_t poison = 0, wounds = 0;
    };
    // One left at its defaults stands for a try without a counted hit, which Describe accepts as
    // no fault.
    struct Deeds {
        // The first counted hit sets this, and hits by bullets of another template are then
        // ignored.
        const BulletTemplateAsset* shot = nullptr;
        int hits = 0;
        // Both come from the first counted hit alone, however many pellets follow. A damage of 0
        // means that it can't be compared.
        std::int32_t damage = 0, lifesteal = 0;
        // As the shot strikes, and a moment later. Between the two, explosions bring theirs, and so does what
        // it leaves on the ground.
        Stacks atOnce, later;
        bool leavesArea = false;
    };
    static Stacks StacksOn(const EnemyBase& dummy) {
        return {dummy.PoisonRuntime()->GetPoisonStack(&dummy), dummy.Wounds()->GetWoundStack(&dummy)};
    }
    // The greeting hit, the stacks before, the subscription and the shot must come in this order:
    // so neither the greeting nor what it leaves on the dummy is credited to the gun.
    Deeds HitOnce(TowerBase& gun) {
        // A gun that lands no counted hit within these 480 frames ends with zero hits and passes.
        constexpr int kMostFrames = 60 * 8;
        EnemyBase& dummy = DummyNear(gun, {-2.2f, 0});
        // A skill greets each new enemy, whoever strikes him first.
        HitEnemy(dummy, 1);
        const Stacks before = StacksOn(dummy);
        Deeds deeds;
        // The subscription is held through the frames below and writes into deeds, so hits that
        // follow the first are counted too.
        const Subscription hits =
            dummy.OnHPChanged.Subscribe([&](const DamageInfo& hit) { Note(hit, gun, dummy, deeds); });
        for (int frame = 0; frame < kMostFrames && deeds.hits == 0; ++frame) Step();
        // These frames let the rest of a volley land and give delayed effects time to show in the
        // later stacks.
        Step(3);
        // A dummy that is gone has no stacks worth reading, so the try counts as one without a
        // hit.
        if (!dummy.Object().IsActive()) return {};
        deeds.later = StacksOn(dummy);
        // With 2 stacks before and 5 after, 3 are the gun's.
        for (Stacks* stacks : {&deeds.atOnce, &deeds.later}) {
            stacks->poison -= before.poison;
            stacks->wounds -= before.wounds;
        }
        // They add to the damage.
        if (before.wounds > 0) deeds.damage = 0;
        // A lasting area goes on adding stacks that no single hit promised, so Describe must allow
        // a range. Explosions don't count here, since the card has to answer for theirs.
        deeds.leavesArea = std::ranges::any_of(
            Bullets(true), [](const BulletRuntime* area) { return !area->HasFlag(BulletFlags::Explosion); });
        // The next try puts its dummy on the same spot and needs one without old stacks.
        dummy.Recycle();
        return deeds;
    }

private:
    // Counts a hit only if a bullet of this very gun made it. Damage from other towers, or from
    // something that isn't a bullet, would blur the comparison.
    static void Note(const DamageInfo& hit, const TowerBase& gun, const EnemyBase& dummy, Deeds& deeds) {
        const BulletRuntime* bullet = hit.sourceRuntimeHitSink ? hit.sourceRuntimeBullet : nullptr;
        if (!bullet || hit.sourceTower != &gun || (deeds.shot && bullet->Template != deeds.shot)) return;
        // Damage is compared per hit, so the first one suffices. A critical hit is stored as 0,
        // because its damage is not the card's figure.
        if (++deeds.hits == 1) {
            deeds.shot = bullet->Template.Get();
            deeds.damage = hit.isCrit ? 0 : hit.damage;
            // Lifesteal is summed from the rules that the bullet carries, so it doesn't depend on
            // whether anybody was healed.
            const auto rules = bullet->HitRules.GetStage(ProjectileHitRuleStage::LifeSteal);
            for (int i = 0; i < rules.Count(); ++i) deeds.lifesteal += rules.Item(i).Amount;
        }
        // Written again at each counted hit, so it ends as the stacks at the last one, to match
        // the number of hits.
        deeds.atOnce = StacksOn(dummy);
    }
    static std::string Describe(const GameplayTooltipSnapshot& card, const Deeds& seen) {
        // Some only pull, freeze or burn the ground, or leave a sheep in his place.
        if (seen.hits == 0) return "";
        // Gives a text only when the card lies outside the range; equal bounds demand the exact
        // number.
        const auto compare = [](const char* what, std::int32_t said, std::int32_t least, std::int32_t most) {
            return least <= said && said <= most
                       ? ""
                       : Format("{0} {1} on the card, {2} to {3} in the hit; ", what, said, least, most);
        };
        // Say the card promises 2 poison and three pellets hit, which makes 6. If an area then
        // raises 6 to 8, the range is 6 to 8 and the card is right; without an area both bounds
        // are 8 and it is wrong.
        const Stacks& least = seen.leavesArea ? seen.atOnce : seen.later;
        // Stacks grow with each pellet and are multiplied by the hits, while lifesteal and damage
        // belong to one hit.
        return compare("poison", card.Poison * seen.hits, least.poison, seen.later.poison) +
               compare("wounds", card.Wound * seen.hits, least.wounds, seen.later.wounds) +
               compare("lifesteal", card.Lifesteal, seen.lifesteal, seen.lifesteal) +
               (seen.damage > 0 ? compare("damage", card.Damage, seen.damage, seen.damage) : "");
    }
};

TEST_F(NextHits, BringWhatTheCardSaysBesideEachCharmAndUnderEachCoating) {
    Fight();
    const std::vector<std::string> always{"P_BlightCrown", "P_Manablight", "P_PoisonPowder", "P_RotPotion"};
    // A sample of the charms is tried, and the four named above are passed along as ones to keep
    // in it.
    const std::vector<std::string> charms = SomeOf(MembersOf(Family::Charms), 15, always);
    for (const char* gunId : {"T_Revolver", "T_BurstRedArrow"})
        EXPECT_EQ(FaultsAmong(charms,
                              [&](const std::string& id) {
                                  ClearField();
                                  TowerBase& gun = PutTower(*this, gunId, kGun);
                                  const int width = gun.gridUnit->CellsGroup()->Width();
                                  // A coating is applied to the gun itself and takes no cell.
                                  // Anything else goes into the first free column: a gun 2 wide at
                                  // {3,5} has its charm at {5,5}.
                                  if (!GameplayCoatingService::IsCoatingItem(id))
                                      PutGene(*this, id, kGun + Vector2Int{width, 0}, kTowardGun);
                                  else
                                      gun.Coatings()->ApplyCoating(gun.gridUnit.Get(), id, false);
                                  LinkManager::UpdateBoardLinks();
                                  Step(2);
                                  return Compare(gun);
                              }),
                  "")
            << gunId;
}

TEST_F(NextHits, BringWhatTheCardSaysAfterEachDish) {
    Fight();
    // The list comes from the enum itself, so a dish added there is tried without a change here.
    for (const EnumInfo::Member& dish : EnumOf<CampFoodType>().Members()) {
        ClearField();
        TowerBase& gun = PutTower(*this, "T_Revolver", kGun);
        gun.CampFood()->Set(&gun, static_cast<CampFoodType>(dish.value));
        Step(2);
        EXPECT_EQ(Compare(gun), "") << dish.name;
    }
}

TEST_F(NextHits, BringWhatTheCardSaysWithEachSkill) {
    const auto trial = [&](const std::string& id) {
        // Each trial starts over, so the skill granted in one doesn't add to the numbers of the
        // next.
        StartOnOpenBoard(*this);
        const SkillDataSO* skill = SkillManager::Instance()->SkillDataManager()->GetSkillData(id);
        // The active ones wait for the key.
        if (!skill || skill->SkillType == ESkillType::Active) return std::string();
        // Granted at its full stack and before the fight, so what a skill does when a fight begins
        // is included.
        GrantSkill(*this, id, skill->MaxStack);
        Fight();
        std::string faults;
        for (const char* gunId : {"T_Revolver", "T_PoisonGun", "T_BloodPistol", "T_PhotonRifle"}) {
            ClearField();
            TowerBase& gun = PutTower(*this, gunId, kGun);
            Step(2);
            // Faults are collected, so one failing gun doesn't hide the other three.
            if (const std::string fault = Compare(gun); !fault.empty())
                faults += Format("{0}: {1}", gunId, fault);
        }
        return faults;
    };
    EXPECT_EQ(FaultsAmong(SomeOf(MembersOf(Family::Skills), 6, {"S_Catalyst", "S_AirPump"}), trial), "");
}

class NextHitsOfASurvivor : public NextHits {
protected:
    // Replaces the inherited start, because the test sets the mode in camp and then changes the
    // scene itself.
    void SetUp() override { StartInCamp(*this); }
};

TEST_F(NextHitsOfASurvivor, BringWhatTheCardSays) {
    // The mode has to be set before the scene changes, so that the run is entered as a survivor's.
    GameBlackBoard::Instance()->SetGameMode(EGameMode::Survivor);
    ChangeScene(*this, TransitionManager::Instance()->gameplayIndex);
    WaitForShop(*this);
    Find<ObstacleSpawner>().ClearAllSpawnedObstacles();
    // What stands beside the dragon strengthens her gun.
    PutUnitNear(*this, "P_PoisonPowder", DragonUnit().Transform().Position().XY() + Vector2{1.5f, 0});
    StartEmptyFight(*this);
    // Note ignores the dragon's own hits, but any stacks they left on the dummy would still be
    // counted as the gun's.
    if (auto* breath = DragonUnit().Object().TryGetBelow<TowerAttackSolverBase>()) breath->SetEnabled(false);
    SurvivorWeaponSlot& slot = *Ref(SurvivorWeaponSlot::Current());
    const auto trial = [&](const std::string& id) -> std::string {
        // A gun that the slot refuses is passed over, not reported.
        if (!slot.CanEquip(id)) return "";
        GridUnit* unit = GridUnitManager::Instance()->SpawnUnit(nullptr, id, {}, false);
        slot.Attach(&unit->Get<TowerBase>());
        PlayerController::MainPlayer()->TeleportTo(Board().GridPosToWorldPos({4, 5}));
        LinkManager::UpdateBoardLinks();
        Step(2);
        return Compare(*slot.HeldTower(), true);
    };
    EXPECT_EQ(FaultsAmong(SomeOf(MembersOf(Family::Guns), 6), trial), "");
    // Shows that the powder beside the dragon reaches the held gun; otherwise the trials could
    // agree on no poison at all. It reads the gun left by the last trial, so at least one must
    // have been equipped.
    EXPECT_GT(slot.HeldTower()->Tooltip()->ReadGameplayTooltip(&slot.HeldTower()->Object()).Poison, 0);
}

// A card asks four times a second, also in a fight.
TEST_F(NextHits, AreTheSameForAllThatIsAskedAboutThem) {
    Fight();
    // Plays the same gun twice, and the readings of the card are the only difference between the
    // two rounds.
    const auto trial = [&](const std::string& id) {
        std::string hits[2];
        for (const bool isAsked : {false, true}) {
            ClearField();
            // Seeded before the gun is placed, so the throws from its placement onward are alike
            // in both rounds.
            Random::Shared() = Random(7);
            TowerBase& gun = PutTower(*this, id, kGun);
            // Some wait for mana to make one shot stronger.
            GiveMana(gun, 40);
            // Comparing the generator itself catches a throw even when it would not have changed
            // this hit.
            const Random dice = Random::Shared();
            for (int i = 0; isAsked && i < 20; ++i) gun.Tooltip()->ReadGameplayTooltip(&gun.Object());
            if (Random::Shared() != dice) return std::string("The card throws the game's dice");
            const Deeds seen = HitOnce(gun);
            // The flag serves as the index: 0 is the round without readings, 1 the one with
            // twenty.
            hits[isAsked] = Format("{0} hits for {1}, lifesteal {2}, poison {3}, wounds {4}", seen.hits,
                                   seen.damage, seen.lifesteal, seen.later.poison, seen.later.wounds);
        }
        return hits[0] == hits[1] ? "" : hits[0] + " becomes " + hits[1];
    };
    EXPECT_EQ(FaultsAmong(SomeOf(MembersOf(Family::Guns), 15, {"T_HeavyManaGun"}), trial), "");
}

TEST_F(NextHits, BringWhatTheCardOfEachGunSays) {
    Fight();
    const auto trial = [&](const std::string& id) {
        ClearField();
        TowerBase& gun = PutTower(*this, id, kGun);
        Step(2);
        // Damage is left out, so this judges stacks and lifesteal only.
        return Compare(gun, true);
    };
    EXPECT_EQ(FaultsAmong(SomeOf(MembersOf(Family::Guns), 20, {"T_BurstRedArrow"}), trial), "");
}

TEST_F(ShotBadges, NameTheLimitOfAttackSpeed) {
    for (const char* language : {"en", "zh-Hans"}) {
        Start({.language = language});
        // The number is taken from the constant, so changing the limit without changing the text
        // fails in either language.
        EXPECT_NE(LocalizationKit::GetLocalizedText("Tooltip", "Attack Speed")
                      .find(ToText(TowerStatLimits::MaxAttackSpeed)),
                  std::string::npos);
    }
}

TEST_F(ShotBadges, PromiseNoBouncesToWaves) {
    Fight();
    const auto trial = [&](const std::string& id) -> std::string {
        ClearField();
        TowerBase& gun = PutTower(*this, id, {3, 3});
        // The dish is what could bring bounces to a gun, and no shot is needed, as only the card
        // is judged.
        gun.CampFood()->Set(&gun, CampFoodType::PopRocks);
        Step(2);
        const bool bounces = gun.Tooltip()->ReadGameplayTooltip(&gun.Object()).Bounce > 0;
        // Judged one way only: a gun without waves may have a card that tells of no bounces.
        return bounces && LinkEffectTargetRules::SendsWaves(id) ? "its card tells of bounces" : "";
    };
    EXPECT_EQ(FaultsAmong(MembersOf(Family::Guns), trial), "");
}

// Half a bullet is none.
TEST_F(ShotBadges, CountWholeBullets) {
    TowerBase& gun = PutBeside("T_FrostVenomInjector", EItemTag::Freeze, 3);
    // Exactly 1 is expected, so a card that rounds a leftover fraction up fails here.
    EXPECT_EQ(gun.Tooltip()->ReadGameplayTooltip(&gun.Object()).ExtraBullet, 1);
}

}  // namespace
}  // namespace game
