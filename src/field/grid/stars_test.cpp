// A star beside the unit under the pointer is lit exactly where the neighbour gains.

#include "catalog/black_board/game_black_board.h"
#include "catalog/records/gene_data.h"
#include "economy/shop_item.h"
#include "economy/shop_slot.h"
#include "engine/render/sprite_renderer.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_cells_group.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit.h"
#include "field/grid/grid_unit_enhance_mark_controller.h"
#include "field/grid/grid_unit_place_holder.h"
#include "mechanics/genes/dynamic_gene_records.h"
#include "mechanics/links/attribute_runtime_service.h"
#include "mechanics/links/link_manager.h"
#include "mechanics/towers/tower_tag_runtime_service.h"
#include "seeds/seed_data.h"
#include "seeds/seed_manager.h"
#include "testing/board_numbers.h"
#include "testing/family_trial.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_profile.h"
#include "testing/play_run.h"
#include "testing/play_shop.h"
#include "testing/play_skills.h"
#include "testing/play_units.h"

namespace game {
namespace {

// Charms that only make more of what a gun does already, a charm that makes any gun do it, and a gun that
// does.
struct AddsToDeed {
    const char *charm, *bringer, *doer;
};
constexpr AddsToDeed kAddToDeeds[] = {
    {"P_FlameCrystal", "P_ExplosiveGunpowder", "T_RocketLauncher"},
    {"P_PowderCompressor", "P_ExplosiveGunpowder", "T_GrenadeLauncher"},
    {"P_FragGrenade", "P_PyroclasticCore", "T_RocketLauncher"},
    {"P_BlastFruit", "P_VoidMatter", "T_Obliterator"},
    {"P_BlastLeadBag", "P_SanguineMist", "T_BasicMine"},
    {"P_TriangleRuler", "P_TTPaddle", "T_DazzleSphere"},
    {"P_IronRuler", "P_ToxicRicochet", "T_RefractLaser"},
    {"P_ShadowClip", "P_ShadowMaker", "T_ShadowSentry"},
    {"P_ShadowRefraction", "P_LeadShadow", "T_ShadowHunter"},
    {"P_ShadowBell", "P_GildedShadow", "T_ShadowSentry"},
    {"P_BouquetVase", "P_FlowerBud", "T_SeedSower"},
    {"P_GrowthHormone", "P_WindborneBarrel", "T_SpikeBallGun"},
    {"P_FrozenBloom", "P_BlossomMirror", "T_GoldConeGun"},
    {"P_BloodPact", "P_IronBloodfang", "T_BloodPistol"},
    {"P_RainforestCycler", "P_FlowerBud", "T_BastionGrove"},
};

class Stars : public PlayFixture {
protected:
    // Points at the unit, as a player does.
    bool IsLit(const GridUnit& unit, const GridUnit& neighbour) {
        MoveTo(Aim::OnScreen({2, 2}));
        MoveTo(Aim::InWorld(unit.CellsGroup()->GetValidWorldPos()));
        Step(2);
        return ShowsLitMark(neighbour);
    }
    bool ShowsLitMark(const GridUnit& neighbour) {
        const auto& marks = *GridUnitPlaceHolder::Instance()->enhanceMarkController;
        return std::ranges::any_of(CellsHeldBy(neighbour), [&](Vector2Int cell) {
            const SceneObject* mark = TryFind(Format("EnhanceMark_{0}_{1}", cell.x, cell.y));
            const auto* renderer = mark ? mark->TryGet<SpriteRenderer>() : nullptr;
            return renderer && renderer->IsEnabled() &&
                   (renderer->Sprite() == marks.propEnhanceSprite.Get() ||
                    renderer->Sprite() == marks.synergyEnhanceSprite.Get());
        });
    }
    void Remove(GridUnit& unit) {
        unit.Destroy();
        Step();
        LinkManager::Instance()->UpdateLinks();
        Step();
    }
    GridUnit& PutLinked(const std::string& id, Vector2Int cell) {
        GridUnit& unit = PutUnit(*this, id, cell);
        LinkManager::Instance()->UpdateLinks();
        Step();
        return unit;
    }
    static std::vector<std::string> CharmsForTheBoard() {
        std::vector<std::string> charms = MembersOf(Family::Charms);
        std::erase_if(charms, [](const std::string& id) {
            return id == "P_HandGrenade" || (id.ends_with("Coating") && id != "P_SmoothCoating");
        });
        return charms;
    }

    // How many neighbours the tower's tag effect counts.
    static std::int32_t Counted(const TowerBase& tower) {
        const auto stacks = tower.TowerTags()->TryGetStackState(&tower.Object());
        return stacks ? stacks->PrimaryStack + stacks->SecondaryStack : 0;
    }
    // The first charm of one cell that has a tag which the tower heeds, or that has none.
    static std::string CharmFor(const TowerBase& tower, bool isHeeded) {
        for (const std::string& id : CharmsForTheBoard()) {
            const GeneDataSO& record = *GameBlackBoard::Instance()->GetGeneData(id);
            const bool matches = std::ranges::any_of(record.Tags, [&](EItemTag tag) {
                return std::ranges::count(tower.Tags_BeAffected, tag) > 0;
            });
            if (record.Shape == GridCellsShape::s1x1 && matches == isHeeded) return id;
        }
        return {};
    }

    // What a trap does in some seconds to three enemies in its reach.
    std::int64_t DamageOf(const std::string& trap, const std::string& charm) {
        StartOnOpenBoard(*this);
        const TowerBase& tower = PutTower(*this, trap, {8, 4});
        if (!charm.empty()) PutLinked(charm, {8, 5});
        StartQuietFight(*this);
        CeaseFire(*this);
        std::vector<EnemyBase*> enemies;
        for (const Vector2 offset : {Vector2{0.3f, -0.1f}, Vector2{0.4f, -0.3f}, Vector2{-0.2f, -0.2f}})
            enemies.push_back(&PutDummy(*this, tower.Transform().Position().XY() + offset));
        std::int64_t damage = 0;
        for (const EnemyBase* enemy : enemies) damage += enemy->Health();
        Run(3);
        for (const EnemyBase* enemy : enemies) damage -= enemy->Health();
        return damage;
    }
};

TEST_F(Stars, OfATowerAreLitWhereItsTagsCount) {
    const FamilyException kNeedsSeveral[] = {
        {"T_BloodboundSentry", "Its effect begins with several of them"},
        {"T_FrostEffigy", "Its effect begins with several of them"},
        {"T_GroveWarden", "Its effect begins with several of them"},
        {"T_MartyrSpikes", "Its effect begins with several of them"},
        {"T_SentryOverlord", "Its effect begins with several of them"},
    };
    StartOnOpenBoard(*this);
    const auto trial = [&](const std::string& id) {
        std::string fault;
        if (!id.starts_with("T_") || id == "T_MiniDragon") return fault;
        const TowerBase& tower = PutLinked(id, {1, 4}).Get<TowerBase>();
        const Vector2Int above = CellsHeldBy(*tower.gridUnit).back() + Vector2Int{0, 1};
        for (const bool isHeeded : {true, false}) {
            const std::string charm = tower.Tags_BeAffected.empty() ? "" : CharmFor(tower, isHeeded);
            if (charm.empty()) continue;
            GridUnit& neighbour = PutLinked(charm, above);
            const bool counts = Counted(tower) > 0 ||
                                tower.TowerTags()->GetEffectState(const_cast<TowerBase*>(&tower), 0) > 0;
            if (counts != IsLit(*tower.gridUnit, neighbour))
                fault += Format("{0} {1}, but its star tells otherwise. ", charm,
                                counts ? "counts" : "doesn't count");
            Remove(neighbour);
        }
        Remove(*tower.gridUnit);
        return fault;
    };
    EXPECT_EQ(FaultsAmong(SomeOf(MembersOf(Family::Towers), 6, {"T_BalloonGun"}), trial, kNeedsSeveral), "");
}

// What a charm gives may need a fight to be seen. So lit means that the gun has changed, or that the charm
// acts on such a gun as time passes; and dull that the gun is as it was.
TEST_F(Stars, OfACharmAreLitWhereItGivesSomething) {
    // They act between two units, or weigh nothing until seeds are sown.
    const char* kShowNothing[] = {"P_ArmorConnector", "P_BlastLaserHub",  "P_BogLaserHub",
                                  "P_Connector1",     "P_Connector2",     "P_ElectronicScale",
                                  "P_IRLaser",        "P_ReinforcedBeam", "P_YggdrasilSeed"};
    std::vector<std::string> charms = CharmsForTheBoard();
    std::erase_if(charms, [&](const std::string& id) {
        return std::ranges::count(kShowNothing, id) > 0 ||
               std::ranges::count(kAddToDeeds, id, &AddsToDeed::charm) > 0;
    });
    const std::string_view needCriticalHits[] = {"P_SparkleFiber", "P_NeonTail", "P_CrystalKnot"};
    // The last four send waves, or bullets that circle.
    for (const char* id :
         {"T_Pistol", "T_CoinGunJackpot", "T_StoneBreaker", "T_StdSentry", "T_RustySpikes", "T_BasicMine",
          "T_VenomGun", "T_ForceWaveGun", "T_FrozenForcewave", "T_RevivingGale", "T_MagFlowGun"}) {
        SCOPED_TRACE(id);
        StartOnOpenBoard(*this);
        TowerBase& gun = PutTower(*this, id, {5, 4});
        const auto numbers = [&] {
            UnitNumbers all = ReadNumbers(gun);
            all.erase("links");
            return all;
        };
        const UnitNumbers plain = numbers();
        const Vector2Int above = CellsHeldBy(*gun.gridUnit).back() + Vector2Int{0, 1};
        const auto trial = [&](const std::string& charmId) -> std::string {
            GridUnit& charm = PutLinked(charmId, above);
            const bool isChanged = numbers() != plain;
            const bool acts = gun.AttributeRuntime()->HasConnectorLinkProvider(&charm.Object(), true) &&
                              DynamicGeneTraits::Of(charmId).Accepts(&gun, nullptr);
            const bool isLit = IsLit(charm, *gun.gridUnit);
            Remove(charm);
            if (std::ranges::count(needCriticalHits, charmId) > 0 &&
                gun.ReadPropertyValue(EUnitProperty::CriHitRate) <= 0)
                return isLit ? "it is lit beside a gun that is never critical" : "";
            if (isLit) return isChanged || acts ? "" : "it is lit, but gives nothing";
            return isChanged ? "it is dull, but changes the gun" : "";
        };
        const std::vector<std::string> always{"P_UniversalClay", "P_GoldRing",     "P_Weight",
                                              "P_MultiBarrel",   "P_SparkleFiber", "P_Tracker"};
        EXPECT_EQ(FaultsAmong(SomeOf(charms, 20, always), trial), "");
    }
}

TEST_F(Stars, AreDullBesideAGunThatOldBonesCutOff) {
    StartOnOpenBoard(*this);
    const GridUnit& gun = PutUnit(*this, "T_Pistol", {5, 4});
    const GridUnit& charm = PutLinked("P_Spring", {5, 5});
    EXPECT_TRUE(IsLit(charm, gun));
    PutObstacle(*this, "O_Remains", {4, 4});
    EXPECT_FALSE(IsLit(charm, gun));
}

TEST_F(Stars, AreDullWhereSomethingIsPledged) {
    StartOnOpenBoard(*this);
    const GridUnit& gun = PutUnit(*this, "T_Pistol", {5, 4});
    const GridUnit& charm = PutLinked("P_Spring", {5, 5});
    EXPECT_TRUE(IsLit(charm, gun));
    PutLinked("P_MortgageContract", {5, 6});
    EXPECT_FALSE(IsLit(charm, gun));
}

// It leaves the contract that it stands beside, or comes to one.
TEST_F(Stars, OfWhatIsDraggedTellWhatTheyWillAfterTheDrop) {
    for (const bool goesToContract : {false, true}) {
        StartOnOpenBoard(*this);
        const Vector2Int home{8, 5}, goal{2, 5};
        const GridUnit& gun = PutUnit(*this, "T_Pistol", goal - Vector2Int{0, 1});
        const GridUnit& charm = PutLinked("P_Spring", home);
        PutLinked("P_MortgageContract", (goesToContract ? goal : home) + Vector2Int{0, 1});
        Run(0.4);
        BeginDrag(AimAtCell(home));
        DragTo(AimAtCell(goal));
        const bool isLitBefore = ShowsLitMark(gun);
        Drop();
        Run(0.5);
        EXPECT_EQ(isLitBefore, !goesToContract);
        EXPECT_EQ(isLitBefore, IsLit(charm, gun));
    }
}

// What was won in a fight is worth as much as the gun's own numbers, and a crystal is dull without it.
TEST_F(Stars, OfCriticalCharmsAreLitOnceTheGunCanBeCritical) {
    StartOnOpenBoard(*this);
    const GridUnit& gun = PutUnit(*this, "T_GrenadeLauncher", {4, 4}, 1);
    const GridUnit& crystal = PutLinked("P_FlameCrystal", {5, 5});
    EXPECT_FALSE(IsLit(crystal, gun));
    PutLinked("P_TransparentCrystal", {3, 4});
    EXPECT_TRUE(IsLit(crystal, gun));
}

// Nobody buys wider explosions for a gun whose shots don't explode, if its star tells him.
TEST_F(Stars, OfCharmsThatAddToADeedAreLitOnceTheGunDoesIt) {
    StartOnOpenBoard(*this);
    for (const auto& [charmId, bringerId, doerId] : kAddToDeeds) {
        SCOPED_TRACE(charmId);
        GridUnit &gun = PutLinked("T_Pistol", {5, 4}), &charm = PutLinked(charmId, {5, 5});
        EXPECT_FALSE(IsLit(charm, gun));
        GridUnit& bringer = PutLinked(bringerId, {5, 3});
        EXPECT_TRUE(IsLit(charm, gun));
        for (GridUnit* unit : {&gun, &bringer}) Remove(*unit);
        GridUnit& doer = PutLinked(doerId, {5, 6});
        EXPECT_TRUE(IsLit(charm, doer));
        for (GridUnit* unit : {&charm, &doer}) Remove(*unit);
    }
}

// Two more guns, which the charm doesn't touch, sow and ripen near the same enemies.
TEST_F(Stars, OfCharmsForSeedsAndFruitAreLitBesideTheGunsThatTheyHelp) {
    for (const char* charmId : {"P_BouquetVase", "P_GrowthHormone", "P_FrozenBloom", "P_RainforestCycler"})
        for (const char* gunId : {"T_ClusterSower", "T_SpikeBallGun", "T_Pistol"}) {
            SCOPED_TRACE(Format("{0} beside {1}", charmId, gunId));
            StartOnOpenBoard(*this);
            TowerBase& gun = PutTower(*this, gunId, {4, 5});
            const Vector2 place = gun.Transform().Position().XY();
            PutUnitNear(*this, "T_ClusterSower", place + Vector2{2.5f, 0});
            PutUnitNear(*this, "T_SpikeBallGun", place + Vector2{2.5f, -1.5f});
            const bool isLit = IsLit(PutLinked(charmId, {4, 4}), *gun.gridUnit);
            gun.AddArmor(100);
            const float attack = gun.ReadPropertyValue(EUnitProperty::Atk);
            bool isHelped = false;
            const Subscription listening = SeedManager::OnFruitCreated.Subscribe(
                [&](const auto& fruit, bool) { isHelped |= fruit.FruitDamageBonusPercent > 0; });
            const UnwatchedTime quick(*this);
            StartQuietFight(*this);
            CeaseFire(*this);
            std::vector<const EnemyBase*> enemies;
            for (const float x : {1.5f, 2.0f, 2.5f})
                enemies.push_back(&PutDummy(*this, place + Vector2{x, 2.4f}));
            for (int i = 0; i < 100 && !isHelped; ++i) {
                Run(0.2);
                isHelped |= gun.ReadPropertyValue(EUnitProperty::Atk) > attack ||
                            std::ranges::any_of(enemies, &EnemyBase::HasFrozenStatus);
            }
            EXPECT_EQ(isLit, isHelped);
        }
}

TEST_F(Stars, OfCharmsThatAddToADeedAreLitWhereAMirrorOrASkillBringsItToAllGuns) {
    const std::pair<const char*, std::function<void()>> bringers[] = {
        {"P_TriangleRuler",
         [&] {
             PutUnit(*this, "P_ShadePlate", {1, 1});
         }},
        {"P_IronRuler",
         [&] {
             PutObstacle(*this, "O_MirrorCrystal", {1, 1});
         }},
        {"P_BouquetVase", [&] { GrantSkill(*this, "S_Beetle"); }}};
    for (const auto& [charmId, bring] : bringers) {
        SCOPED_TRACE(charmId);
        StartOnOpenBoard(*this);
        const GridUnit &gun = PutLinked("T_Pistol", {5, 4}), &charm = PutLinked(charmId, {5, 5});
        EXPECT_FALSE(IsLit(charm, gun));
        bring();
        EXPECT_TRUE(IsLit(charm, gun));
    }
}

TEST_F(Stars, OfCharmsThatAddToADeedAreDullWhereANeighbourOnlySpeaksOfIt) {
    StartOnOpenBoard(*this);
    for (const auto& [charmId, neighbour] : {std::pair{"P_PowderCompressor", "P_FirepowerSpring"},
                                             {"P_ShadowClip", "P_PhantomRecycler"},
                                             {"P_ShadowBell", "P_PhantomWeight"},
                                             {"P_BouquetVase", "P_YggdrasilSeed"}}) {
        GridUnit &gun = PutLinked("T_Pistol", {5, 4}), &charm = PutLinked(charmId, {5, 5}),
                 &other = PutLinked(neighbour, {5, 3});
        EXPECT_FALSE(IsLit(charm, gun)) << charmId << " with " << neighbour;
        for (GridUnit* unit : {&gun, &charm, &other}) Remove(*unit);
    }
}

TEST_F(Stars, BetweenTwoHourglassesAreDull) {
    StartOnOpenBoard(*this);
    const GridUnit& hourglass = PutLinked("P_AccelHourglass", {2, 2});
    EXPECT_TRUE(IsLit(hourglass, PutLinked("T_ChargeGun", {2, 3})));
    EXPECT_FALSE(IsLit(hourglass, PutLinked("P_AccelHourglass", {2, 1})));
}

// The same fight with a gun on each side, which fires more often than one that stands apart where the star is
// lit. A fork hurries nobody unless something charges above it.
TEST_F(Stars, OfCharmsThatHurryChargesAreLitOnTheSidesThatFireMoreOften) {
    constexpr Vector2Int kCharm{3, 5}, kApart{7, 6}, kSides[] = {{3, 6}, {3, 4}, {1, 5}, {4, 5}};
    const auto describe = [&](const char* id, int turns, std::span<const Vector2Int> sides) {
        const UnwatchedTime quick(*this);
        StartOnOpenBoard(*this);
        const GridUnit& charm = PutUnit(*this, id, kCharm, turns);
        std::map<const TowerBase*, int> shots;
        SubscriptionBag listening;
        const auto put = [&](Vector2Int cell) -> const TowerBase* {
            TowerBase& gun = PutTower(*this, "T_ChargeGun", cell);
            listening += gun.OnTowerAttack.Subscribe([&shots, &gun] { ++shots[&gun]; });
            return &gun;
        };
        const TowerBase* apart = put(kApart);
        std::vector<const TowerBase*> guns;
        for (const Vector2Int side : sides) guns.push_back(put(side));
        std::string lit, faster;
        for (const TowerBase* gun : guns) lit += IsLit(charm, *gun->gridUnit) ? '*' : '.';
        StartQuietFight(*this);
        PutDummy(*this, Board().CaptureCoordinateSpace().CellCenter({3, 7}));
        Run(16);
        for (const TowerBase* gun : guns) faster += shots[gun] > shots[apart] ? '*' : '.';
        return lit == faster ? lit : Format("{0} are lit, and {1} fire more often", lit, faster);
    };
    const auto withoutAbove = std::span(kSides).subspan(1);
    EXPECT_EQ(describe("P_AccelHourglass", 0, kSides), "**..");
    EXPECT_EQ(describe("P_AccelHourglass", 1, kSides), "..**");
    EXPECT_EQ(describe("P_Resonator", 0, kSides), "****");
    EXPECT_EQ(describe("P_Resonator", 0, withoutAbove), "...");
    EXPECT_EQ(describe("P_Resonator", 2, withoutAbove), "***");
}

TEST_F(Stars, OfACrownThatFacesTwoGunsAreLitOnTheOneThatItHelps) {
    constexpr Vector2Int kFacing[] = {{0, -1}, {-1, 0}, {0, 1}, {1, 0}};
    for (int turns = 0; turns < 4; ++turns) {
        SCOPED_TRACE(turns);
        StartOnOpenBoard(*this);
        PutUnit(*this, "T_StdSentry", {9, 1});
        const GridUnit& crown = PutUnit(*this, "P_DominionCrown", {2, 5}, turns);
        std::vector<TowerBase*> guns;
        for (const Vector2Int cell : CellsHeldBy(crown))
            guns.push_back(&PutTower(*this, "T_Pistol", cell + kFacing[turns]));
        Step(2);
        int lit = 0;
        for (const TowerBase* gun : guns) {
            const bool isLit = IsLit(crown, *gun->gridUnit);
            EXPECT_EQ(isLit, gun->ReadPropertyValue(EUnitProperty::BulletNum) > 1);
            lit += isLit;
        }
        EXPECT_EQ(lit, 1);
    }
}

// What differs once the detonator has lost a fifth of its health, for the neighbour, for whom a thorn arms
// and for an enemy beside them.
TEST_F(Stars, OfAChainDetonatorAreLitWhereItSetsSomethingOff) {
    const auto trial = [&](const std::string& id) -> std::string {
        std::string outcomes[2];
        bool isLit = false;
        for (const bool isHurt : {false, true}) {
            const UnwatchedTime quick(*this);
            StartOnOpenBoard(*this);
            GridUnit& neighbour = PutUnit(*this, id, {2, 5});
            GridUnit& detonator = PutUnit(*this, "P_ChainedDetonator", {2, 4});
            const GridUnit& armed = PutUnit(*this, "T_SapphireWall", {0, 5});
            isLit = IsLit(detonator, neighbour);
            StartQuietFight(*this);
            CeaseFire(*this);
            const EnemyBase& enemy = PutDummy(
                *this, NearestPlaceToStand(*this, neighbour.GetPosition(), {0, 1}) + Vector2{0, 0.3f});
            if (isHurt) Hurt(detonator.Get<FieldItem>(), 5);
            Step();
            outcomes[isHurt] =
                Format("{0} {1} ", enemy.Health(), ReadNumbers(armed.Get<FieldItem>())["spikes"]);
            for (const char* number : {"Atk", "health", "spikes"})
                outcomes[isHurt] += ReadNumbers(neighbour.Get<FieldItem>())[number] + " ";
        }
        const bool isSetOff = outcomes[0] != outcomes[1];
        return isLit == isSetOff ? "" : isLit ? "it is lit, and nothing happens" : "it is dull, but set off";
    };
    const std::vector<std::string> items{
        "T_Pistol",       "T_BasicMine",   "T_BerserkMine", "T_ChainTerminator", "T_FracturedSpike",
        "T_MartyrSpikes", "T_RustySpikes", "T_IceWall",     "P_GlitchyThorn",    "P_Spring"};
    EXPECT_EQ(FaultsAmong(items, trial), "");
}

TEST_F(Stars, OfASpearheadAreLitWhereThereAreSpikesToSharpen) {
    StartOnOpenBoard(*this);
    for (const char* id : {"T_Pistol", "T_SapphireWall", "T_ThornsWall", "P_Spring", "P_IronThorn"})
        for (const char* other : {"P_Scope", "P_IronThorn"}) {
            GridUnit& item = PutLinked(id, {2, 5});
            GridUnit& thorn = PutLinked(other, {2, 6});
            const auto spikes = [&] { return ReadNumbers(item.Get<FieldItem>())["spikes"]; };
            const std::string before = spikes();
            GridUnit& spear = PutLinked("P_SpearHead", {2, 4});
            EXPECT_EQ(IsLit(spear, item), spikes() != before) << id << " with " << other;
            for (GridUnit* unit : {&item, &thorn, &spear}) Remove(*unit);
        }
    // This thorn gives its spikes in the fight.
    const GridUnit& gun = PutLinked("T_Pistol", {2, 5});
    PutLinked("P_GlitchyThorn", {2, 6});
    EXPECT_TRUE(IsLit(PutLinked("P_SpearHead", {2, 4}), gun));
}

TEST_F(Stars, TellTheTruthOfCharmsThatGiveWithoutALink) {
    // Armor with time, and protection from a hit.
    const auto describe = [&](const char* obstacle) {
        StartOnOpenBoard(*this);
        auto& gun = PutTower(*this, "T_Pistol", {5, 4});
        PutObstacle(*this, obstacle, {4, 4});
        PutLinked("P_EnergyShield", {5, 5});
        PutLinked("P_ArmorConnector", {6, 4});
        StartQuietFight(*this);
        Run(12);
        const std::int32_t armor = gun.Armor(), health = gun.Hp();
        gun.SetArmor(0);
        Hurt(gun, 3);
        return Format("{0} armor, {1} lost", armor > 0 ? "some" : "no", health - gun.Hp());
    };
    EXPECT_EQ(describe("O_Stone"), "some armor, 0 lost");
    EXPECT_EQ(describe("O_Remains"), "no armor, 3 lost");
}

// A gun that adds up prices gains from whatever is set down beside it, and a grenade can't be.
TEST_F(Stars, OfAnOfferTellWhatItWillGive) {
    for (const char* id : {"P_GoldRing", "P_HandGrenade"}) {
        StartOnOpenBoard(*this);
        WaitForShop(*this);
        const TowerBase& gun = PutTower(*this, "T_CoinGunJackpot", {3, 3});
        const float attack = gun.ReadPropertyValue(EUnitProperty::Atk);
        StockShop(*this, {id});
        BeginDrag(*ShopSlotAt(0).ShopItem());
        DragTo(AimAtCell({3, 4}));
        Step(2);
        const bool isLit = ShowsLitMark(*gun.gridUnit);
        Drop();
        Run(0.5);
        EXPECT_EQ(isLit, gun.ReadPropertyValue(EUnitProperty::Atk) > attack) << id;
    }
}

// Whatever the star beside a trap promises for hits.
TEST_F(Stars, BesideATrapHoldForItsStrikes) {
    const auto trial = [&](const std::string& trap) {
        std::string faults;
        const std::int64_t plain = DamageOf(trap, {});
        for (const char* charm : {"P_ExplosiveGunpowder", "P_RotPotion"})
            if (const std::int64_t damage = DamageOf(trap, charm); damage <= plain)
                faults += Format("{0}: {1} damage, {2} without it. ", charm, damage, plain);
        return faults;
    };
    EXPECT_EQ(FaultsAmong(SomeOf(MembersOf(Family::Traps), 0, {"T_BasicMine", "T_RustySpikes"}), trial), "");
}

// The records say whom a charm reaches, and units are saved with the version of their record.
TEST_F(Stars, MayChangeWithoutHarmToASavedRun) {
    constexpr Vector2Int kGun{2, 2};
    StartOnOpenBoard(*this);
    PutUnit(*this, "T_Pistol", kGun);
    PutUnit(*this, "P_WateringCan", {2, 3});
    const auto attack = [&] {
        return UnitOnCell(kGun)->Get<TowerBase>().ReadPropertyValue(EUnitProperty::Atk);
    };
    const auto attackInNextShop = [&] {
        StartFight(*this);
        WinFight(*this);
        PlayToNextShop(*this);
        return attack();
    };
    const float first = attack(), grown = attackInNextShop();
    EXPECT_GT(grown, first);
    SaveAndDescribeRun();

    StartAtTitle(*this);
    GeneDataSO& record = *GameBlackBoard::Instance()->GetGeneData("P_WateringCan");
    const auto before = std::exchange(record.LinkEffectTargetMask, LinkEffectTargetMask{9});
    ContinueFromTitle(*this);
    WaitForShop(*this);
    EXPECT_EQ(attack(), grown);
    EXPECT_EQ(attackInNextShop() - grown, grown - first);
    record.LinkEffectTargetMask = before;
}

}  // namespace
}  // namespace game
