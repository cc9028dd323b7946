/*
 * Drives the running game through the PlayFixture helpers to check the lands, their special tiles,
 * and the light and weather over them. A typical test starts a run, switches the land with GoTo,
 * lays special tiles on known cells with RestorePositions, puts guns and genes on or beside them
 * and compares the gain with that on plain ground. Row 0 usually holds the special tiles and row 5
 * is the plain one. Other tests look at pictures, continued runs or the registered types. Tests
 * that start the board again inside a loop look its components up anew afterwards.
 */
#include "combat/statuses/gameplay_tooltip_service.h"
#include "core/language/localization_kit.h"
#include "economy/coin_manager.h"
#include "engine/base/test_mode.h"
#include "engine/base/text.h"
#include "engine/language/language.h"
#include "engine/registry/type_info.h"
#include "engine/render/light.h"
#include "engine/render/occluder.h"
#include "engine/render/sprite_renderer.h"
#include "field/bullets/bullet_runtime_spawn_capture.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_cells_group.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit.h"
#include "field/maps/day_night_transition.h"
#include "field/maps/desert_mirage_tiles.h"
#include "field/maps/gameplay_map_theme_controller.h"
#include "field/maps/map_atmosphere.h"
#include "field/maps/procedural_snow_weather.h"
#include "field/obstacles/obstacle_spawner.h"
#include "field/obstacles/unlock_chunk_manager.h"
#include "mechanics/genes/mana_resource_service.h"
#include "mechanics/links/link_manager.h"
#include "mechanics/towers/guard_phantom_service.h"
#include "player/projector_phantom_controller.h"
#include "run/loop/level_manager.h"
#include "testing/family_trial.h"
#include "testing/play_camp.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_profile.h"
#include "testing/play_run.h"
#include "testing/play_shop.h"
#include "testing/play_units.h"
#include "ui/tooltips/tooltip_buff_badges.h"

#include <algorithm>
#include <array>
#include <set>

namespace game {
namespace {

class Maps : public PlayFixture {
protected:
    // ASSERT_TRUE leaves only this helper when the land is refused, so the calling test goes on in
    // whatever land it had, with the failure recorded.
    void GoTo(std::string_view mapId) {
        ASSERT_TRUE(GameplayMapThemeController::Instance()->ApplyMap(mapId))
            << "'availableMaps' has no land " << mapId << " that can be shown.";
        Step(2);
    }
    // Takes the predicate as a pointer to a member function, so one count serves conduits,
    // amplifiers and mirages alike.
    static std::ptrdiff_t CountTiles(bool (GridTile::*isSpecial)() const) {
        return std::ranges::count_if(Board().gridTiles,
                                     [&](const auto& tile) { return (*tile.*isSpecial)(); });
    }
};

// The lands are visited in one run without a restart, so the zeros matter as much as the counts:
// Crystal's 4 conduits must be gone once Snow is applied, and the Forest at the end must have lost
// the Desert's 6 mirages.
TEST_F(Maps, EachLandMarksItsOwnTilesAndTheForestComesBack) {
    struct Land {
        std::string id;
        std::ptrdiff_t conduits, amplifiers, mirages;
    };
    StartAtFirstShop(*this);
    for (const Land& land :
         {Land{"Crystal", 4, 0, 0}, {"Snow", 0, 6, 0}, {"Desert", 0, 0, 6}, {"Forest", 0, 0, 0}}) {
        SCOPED_TRACE(land.id);
        GoTo(land.id);
        EXPECT_EQ(CountTiles(&GridTile::IsCrystalConduit), land.conduits);
        EXPECT_EQ(CountTiles(&GridTile::IsSnowAmplifier), land.amplifiers);
        EXPECT_EQ(CountTiles(&GridTile::IsDesertMirage), land.mirages);
        // Night comes first, so each land is left by day before the next one is applied.
        for (const bool isDay : {false, true}) {
            DayNightTransition::Instance()->SwitchDayNight(isDay);
            Run(3);
            SavePicture("map_" + land.id + (isDay ? "_day" : "_night"));
        }
    }
    // An unknown id must be refused without side effects: the Forest from the last round stays the
    // current land.
    EXPECT_FALSE(GameplayMapThemeController::Instance()->ApplyMap("Moon"));
    EXPECT_EQ(GameplayMapThemeController::Instance()->CurrentMapId(), "Forest");
}

TEST_F(Maps, SpecialTilesComeBackFromASaveUnlessItIsDamaged) {
    StartAtFirstShop(*this);
    GoTo("Crystal");
    auto& conduits = Find<CrystalConduitTiles>();
    // The order counts as well, since the captured positions are compared with this list element
    // by element.
    const std::vector<Vector2> saved{{0, 0}, {3, 3}, {11, 7}, {4, 2}};
    conduits.RestorePositions(saved);
    EXPECT_EQ(conduits.CapturePositions(), saved);
    EXPECT_TRUE(Board().GetTileByGridPos({11, 7})->IsCrystalConduit());
    EXPECT_EQ(CountTiles(&GridTile::IsCrystalConduit), 4);

    // Each value replaces the last good position, {4, 2}, and breaks another rule: {0, 0} repeats
    // the first entry, {12, 0} lies one column beyond the 11 accepted above, and {1.5, 1} is not a
    // whole cell.
    for (const Vector2 last : {Vector2{0, 0}, Vector2{12, 0}, Vector2{1.5f, 1}}) {
        std::vector<Vector2> damaged = saved;
        damaged.back() = last;
        EXPECT_THROW(conduits.RestorePositions(damaged), Error);
        // Restoring is all or nothing: after the error the four earlier positions must still
        // stand, not a mixture with the damaged list.
        EXPECT_EQ(conduits.CapturePositions(), saved);
    }
}

// A number that is greater in a row of such tiles than in one of plain ground.
struct Gain {
    // Must equal the registered type name, because the test finds the row by comparing it with
    // TypeInfo::Name().
    std::string_view kind;
    // A plain function pointer, so the lambdas in the table can capture nothing and get the game
    // and the row as arguments.
    double (*measure)(GameDriver& game, int row);
};

// A newly registered kind of tiles needs a row here, or EveryKindOfTilesDoesSomething fails for
// it.
constexpr Gain kGains[] = {
    {"CrystalConduitTiles",
     [](GameDriver& game, int row) -> double {
         // The range is read from the gun in column 0, while the gene stands in column 2 with
         // another gun between them. A greater range in the conduit row therefore shows that the
         // gene's effect reached across.
         const TowerBase& gun = PutTower(game, "T_Pistol", {0, row});
         PutTower(game, "T_BloodPistol", {1, row});
         PutGene(game, "P_Scope", {2, row});
         return gun.ReadPropertyValue(EUnitProperty::AttackRange);
     }},
    {"DesertMirageTiles",
     [](GameDriver& game, int row) -> double {
         // One gun and a fight without enemies are enough here: what counts is how many phantom
         // controllers exist shortly after the start.
         PutTower(game, "T_Pistol", {0, row});
         StartEmptyFight(game);
         game.Run(0.5);
         return static_cast<double>(game.World().FindAll<ProjectorPhantomController>().size());
     }},
    {"SnowAmplifierTiles",
     [](GameDriver& game, int row) -> double {
         // Asks the tiles themselves for the unit's multiplier, so no gun is needed to show the
         // gain.
         return SnowAmplifierTiles::GetMultiplier(&PutUnit(game, "P_Spring", {0, row}).Object());
     }},
};

TEST_F(Maps, EveryKindOfTilesDoesSomething) {
    StartOnOpenBoard(*this);
    std::vector<const TypeInfo*> kinds;
    // Keeps the types and not the components, because measureInRow starts the board again for
    // every measurement and then has to find the component of that type anew. Dereferencing inside
    // typeid gives the type of the actual object, not SpecialTerrainTiles.
    for (const auto* tiles : Find<GameplayMapThemeController>().Object().GetAll<SpecialTerrainTiles>())
        kinds.push_back(&TypeInfo::Get(typeid(*tiles)));
    for (const TypeInfo* kind : kinds) {
        SCOPED_TRACE(kind->Name());
        const auto* gain = std::ranges::find(kGains, kind->Name(), &Gain::kind);
        if (gain == std::end(kGains)) {
            ADD_FAILURE() << kind->Name() << " has no row in kGains, which shows what such a tile does.";
            // ADD_FAILURE does not end the test, so the remaining kinds are still measured.
            continue;
        }
        // Sets up a fresh board whose row 0 starts with tiles of this kind, then measures in the
        // given row. A kind that needs 6 tiles gets {0, 0} to {5, 0}, which leaves row 5 plain.
        const auto measureInRow = [&](int row) {
            StartOnOpenBoard(*this);
            for (auto* tiles : Find<GameplayMapThemeController>().Object().GetAll<SpecialTerrainTiles>()) {
                if (&TypeInfo::Get(typeid(*tiles)) != kind) continue;
                // The land is applied before the positions are restored, so the chosen cells
                // replace those that the land came with.
                GoTo(tiles->MapId());
                std::vector<Vector2> places;
                for (int x = 0; x < tiles->RequiredTileCount(); ++x)
                    places.push_back(Vector2Int{x, 0}.ToFloat());
                tiles->RestorePositions(places);
            }
            return gain->measure(*this, row);
        };
        // The comparison is strict, so a kind whose tiles change nothing fails even though it has
        // a row in the table.
        EXPECT_GT(measureInRow(0), measureInRow(5)) << "On such a tile it is as on plain ground.";
    }
}

TEST_F(Maps, ALinkedGunGainsTwiceAsMuchFromAGeneOnAnAmplifier) {
    StartOnOpenBoard(*this);
    GoTo("Snow");
    Find<SnowAmplifierTiles>().RestorePositions(
        std::vector<Vector2>{{0, 0}, {1, 0}, {2, 0}, {3, 0}, {4, 0}, {5, 0}});
    // Puts the gun one cell above the gene, so only the gene stands on the given cell. With {0, 0}
    // the gene is on an amplifier and the gun at {0, 1} is on plain ground. Reading the range
    // before and after leaves the gene's share alone.
    const auto gainOfGunAbove = [&](Vector2Int cell) {
        const TowerBase& gun = PutTower(*this, "T_Pistol", cell + Vector2Int{0, 1});
        const float before = gun.ReadPropertyValue(EUnitProperty::AttackRange);
        PutGene(*this, "P_Scope", cell);
        return gun.ReadPropertyValue(EUnitProperty::AttackRange) - before;
    };
    const float usual = gainOfGunAbove({0, 5});
    // Without this check a gene that gives nothing would pass the next one, as twice 0 is 0.
    EXPECT_GT(usual, 0);
    EXPECT_NEAR(gainOfGunAbove({0, 0}), 2 * usual, 0.001);
}

// Of some charms only the strongest counts, however many there are.
TEST_F(Maps, WhicheverOfFourCharmsStandsOnAnAmplifierCountsTwice) {
    // The gun stands in row 1, with charms below, left, right and above it. Amplifiers in row 0
    // are under the charm put first, at {1, 0}; those in row 2 are under the one put last, at {1,
    // 2}. So a rule that merely keeps the first or the last charm fails in one of the rounds.
    for (const float amplified : {0.0f, 2.0f})
        for (const char* id : {"P_BloodIcePillar", "P_GildedShadow"}) {
            SCOPED_TRACE(id);
            StartOnOpenBoard(*this);
            GoTo("Snow");
            Find<SnowAmplifierTiles>().RestorePositions(std::vector<Vector2>{{0, amplified},
                                                                             {1, amplified},
                                                                             {2, amplified},
                                                                             {3, amplified},
                                                                             {4, amplified},
                                                                             {5, amplified}});
            CoinManager::Instance()->SetCoin(99);
            TowerBase& gun = PutTower(*this, "T_Revolver", {1, 1});
            // The right neighbour's column depends on how wide the gun is: with a width of 2 it
            // covers columns 1 and 2, and the charm goes to column 3.
            const int width = gun.gridUnit->CellsGroup()->Width();
            for (const Vector2Int cell : {Vector2Int{1, 0}, {0, 1}, {1 + width, 1}, {1, 2}})
                PutGene(*this, id, cell);
            // No frame is run here between putting the charms and asking for the shot, so the
            // links are brought up to date by hand.
            LinkManager::UpdateBoardLinks();
            BulletRuntimeSpawnCapture shot;
            BulletRuntimeSpawnCaptureBuilder::Ask(gun, shot);
            // The percentage must be the same 100 in both rounds, whether the doubled charm was
            // put first or last.
            for (const ProjectileHitRuleSpec& rule : shot.HitRules)
                if (rule.Type == ProjectileHitRuleType::FrozenWoundPercentBonus) EXPECT_EQ(rule.Percent, 100);
            StartQuietFight(*this);
            // Wrapping the id compares the text; two char pointers would be compared by address.
            if (std::string_view(id) == "P_GildedShadow")
                // With 99 coins each of the two rolls brings another one.
                EXPECT_TRUE(RunUntil([&] { return gun.GuardPhantoms()->CountAllActivePhantoms() == 3; }, 7));
        }
}

// "Twice their effect", says the tile's card, so the charm's own must name the number that its gun gains.
TEST_F(Maps, TheCardOfACharmOnAnAmplifierSaysWhatAGunGains) {
    // Returns the mismatches as text, so that one charm can report several numbers in both rows,
    // and an empty string when card and gun agree.
    const auto trial = [&](const std::string& id) {
        StartOnOpenBoard(*this);
        GoTo("Snow");
        Find<SnowAmplifierTiles>().RestorePositions(
            std::vector<Vector2>{{0, 0}, {1, 0}, {2, 0}, {3, 0}, {4, 0}, {5, 0}});
        std::string faults;
        // Row 0 is amplified and row 5 is plain, so the card has to be right in both cases and
        // cannot simply name the doubled number.
        for (const int row : {0, 5}) {
            TowerBase& gun = PutTower(*this, "T_Pistol", {1, row + 1});
            const auto read = [](const FieldItem& unit) {
                return unit.Tooltip()->ReadGameplayTooltip(&unit.Object());
            };
            // Taken before the charm is put, so that subtracting it later removes what the gun has
            // by itself.
            const GameplayTooltipSnapshot alone = read(gun);
            const GeneBase& charm = PutGene(*this, id, {1, row});
            const GameplayTooltipSnapshot now = read(gun), card = read(charm);
            using Shot = GameplayTooltipSnapshot;
            // Pointers to members let one subtraction serve all six numbers. If the gun's Poison
            // goes from 1 to 3, the charm's card has to say 2.
            for (const auto number : {&Shot::Poison, &Shot::Wound, &Shot::Lifesteal, &Shot::Bounce,
                                      &Shot::ExtraBullet, &Shot::TargetCount})
                if (now.*number - alone.*number != card.*number)
                    faults += Format("row {0}: {1} on the card, the gun gains {2}; ", row, card.*number,
                                     now.*number - alone.*number);
        }
        return faults;
    };
    EXPECT_EQ(FaultsAmong(SomeOf(MembersOf(Family::Charms), 8, {"P_Manablight"}), trial), "");
}

TEST_F(Maps, ManaCountsTwiceOnAnAmplifierAndNotFourTimes) {
    StartOnOpenBoard(*this);
    GoTo("Snow");
    Find<SnowAmplifierTiles>().RestorePositions(
        std::vector<Vector2>{{0, 0}, {1, 0}, {2, 0}, {3, 0}, {4, 0}, {5, 0}});
    StartQuietFight(*this);
    for (const char* id : {"P_BloodWhip", "P_SagePaddle"}) {
        // Indexed by isAmplified: element 0 is the plain round, element 1 the amplified one.
        std::int32_t gains[2], cards[2];
        for (const bool isAmplified : {false, true}) {
            // The third letter of the id picks the column, 1 for P_BloodWhip and 3 for
            // P_SagePaddle, because both charms are tried on the same board without a restart.
            // Their guns go one cell above, in row 1 or 6.
            const Vector2Int place{id[2] == 'B' ? 1 : 3, isAmplified ? 0 : 5};
            const TowerBase& gun = PutTower(*this, "T_Pistol", place + Vector2Int{0, 1});
            GeneBase& charm = PutGene(*this, id, place);
            Step(2);
            // Both rounds add the same 6 mana, so only the tile can make the difference.
            charm.ManaResources()->AddMana(&charm.Object(), 6);
            Step(2);
            const GameplayTooltipSnapshot shot = gun.Tooltip()->ReadGameplayTooltip(&gun.Object());
            // Adding the two numbers lets one formula serve both charms. The gun's own values are
            // not subtracted, so the checks below rely on a plain pistol having neither.
            gains[isAmplified] = shot.Lifesteal + shot.Bounce;
            TooltipBuffBadges badges;
            TooltipBuffBadgeUtility::BuildForGene(&charm, nullptr, badges);
            cards[isAmplified] = 0;
            // A badge holds its number as text. std::stoi reads the leading digits and ignores
            // what follows, but throws if the text does not start with a number.
            for (const TooltipBuffBadgeData& badge : badges) cards[isAmplified] += std::stoi(badge.Value);
        }
        EXPECT_GT(gains[0], 0) << id;
        // The doubling may be applied at one point only. A plain gain of 3 has to become 6;
        // doubling both the mana and its effect would make it 12.
        EXPECT_EQ(gains[1], 2 * gains[0]) << id;
        for (const bool isAmplified : {false, true}) EXPECT_EQ(cards[isAmplified], gains[isAmplified]) << id;
    }
}

TEST_F(Maps, AMirageFiresFromTheEmptyTileOfItsPatternUntilThatIsTaken) {
    StartOnOpenBoard(*this);
    GoTo("Desert");
    // The first two cells are the pair that matters: the gun goes on {0, 0}, and its mirage is
    // expected on the empty {10, 6}. The others fill the list up to the 6 tiles of the Desert.
    Find<DesertMirageTiles>().RestoreState(
        std::vector<Vector2>{{0, 0}, {10, 6}, {2, 0}, {3, 0}, {4, 0}, {5, 0}}, {});
    PutTower(*this, "T_Pistol", {0, 0});
    StartEmptyFight(*this);
    CeaseFire(*this);
    const EnemyBase& enemy = PutDummy(*this, {6.5f, 2.5f});
    Run(1.5);
    // An ASSERT, because the lines below look that one phantom up and mean nothing without it.
    ASSERT_EQ(World().FindAll<ProjectorPhantomController>().size(), 1u);
    EXPECT_LT(Distance(Find<ProjectorPhantomController>().Transform().Position().XY(),
                       Board().GridPosToWorldPos({10, 6})),
              0.1f);
    EXPECT_LT(enemy.Health(), enemy.MaximumHealth());
    SavePicture("map_Desert_mirage");

    // Takes the very tile from which the mirage fires, so the phantom has to go although the fight
    // and the gun remain.
    PutGene(*this, "P_Scope", {10, 6});
    Run(0.3);
    EXPECT_EQ(World().FindFirst<ProjectorPhantomController>(), nullptr);
}

TEST_F(Maps, ALandAndItsTilesAreTheSameAfterContinuing) {
    // Writes the land and, for each tile in the board's order, whether it is special and which
    // mirage pattern it has. A tile that moved or changed its pattern therefore shows up as a
    // different string.
    const auto describe = [] {
        std::string tiles = GameplayMapThemeController::Instance()->CurrentMapId();
        for (const Ref<GridTile>& tile : Board().gridTiles)
            tiles +=
                Format(" {0}{1}", SpecialTerrainTiles::TryFind(*tile) != nullptr, tile->MiragePatternId());
        return tiles;
    };
    StartAtFirstShop(*this);
    // The ids are copied before the loop, since the rounds leave the run for the title and come
    // back.
    std::vector<std::string> lands;
    for (const Ref<GameplayMapTheme>& theme : GameplayMapThemeController::Instance()->AvailableMaps())
        lands.push_back(theme->mapId);
    // A round starts from the run that the round before continued, so this also covers changing
    // the land after a continue.
    for (const std::string& land : lands) {
        SCOPED_TRACE(land);
        GoTo(land);
        const std::string before = describe();
        // Called for the save that it makes; the description that it returns is not used.
        SaveAndDescribeRun();
        StartAtTitle(*this, {.seed = 5});
        ContinueFromTitle(*this);
        Run(1);
        EXPECT_EQ(describe(), before);
    }
}

// Nothing lists the kinds but their registration.
TEST_F(Maps, EveryKindOfTilesIsSeenOnItsLandAndHasItsWords) {
    StartOnOpenBoard(*this);
    const auto& themes = Find<GameplayMapThemeController>();
    const auto kinds = themes.Object().GetAll<SpecialTerrainTiles>();
    for (const Ref<GameplayMapTheme>& theme : themes.AvailableMaps()) {
        // The projection compares each kind's MapId() with the theme's id. With the three checks
        // below, a land has either one kind and a picture for it, or neither.
        const auto count = std::ranges::count(kinds, theme->mapId, &SpecialTerrainTiles::MapId);
        const bool hasPicture = theme->specialTileSprite || !theme->mirageTileSprites.empty();
        EXPECT_LE(count, 1) << theme->mapId << " has several kinds of tiles, which may fall on one another.";
        EXPECT_GE(count, hasPicture) << theme->mapId << " has a 'specialTileSprite', but no registered kind.";
        EXPECT_GE(hasPicture, count > 0)
            << theme->mapId << " has a kind of tiles, but no 'specialTileSprite'.";
    }
    std::set<std::string_view> keys;
    // Goes by index, because every round starts a new run and fetches the component from it. This
    // relies on GetAll giving the kinds in the same order each time.
    for (std::size_t i = 0; i < kinds.size(); ++i) {
        StartAtFirstShop(*this);
        const SpecialTerrainTiles* kind =
            Find<GameplayMapThemeController>().Object().GetAll<SpecialTerrainTiles>()[i];
        SCOPED_TRACE(TypeInfo::Get(typeid(*kind)).Name());
        EXPECT_FALSE(EqualsIgnoringCase(kind->MapId(), GameplayMapThemeController::OriginalMapId))
            << "The forest has no theme, and so no special tiles.";
        // Save keys and tooltip keys share one set, so a save key may not equal a tooltip key
        // either, not even that of its own kind.
        for (const std::string_view key : {kind->SaveKey(), kind->TooltipKey()})
            EXPECT_TRUE(keys.insert(key).second) << "Another kind has the key " << key << ", too.";
        GoTo(kind->MapId());
        // Most of them come to light only when their chunks are opened.
        Find<UnlockChunkManager>().OpenAllChunks();
        Run(0.5);
        int seen = 0;
        for (const Ref<GridTile>& tile : Board().gridTiles) {
            if (SpecialTerrainTiles::TryFind(*tile) != kind) continue;
            const auto pictures = tile->SR()->Object().GetAllBelow<SpriteRenderer>();
            // A tile counts once, however many renderers it has, and only if a live one shows
            // something other than the tile's own picture.
            seen += std::ranges::any_of(pictures, [&](const SpriteRenderer* it) {
                return it->IsLive() && it->Sprite() != tile->SR()->Sprite();
            });
        }
        EXPECT_EQ(seen, kind->RequiredTileCount())
            << "So many are marked on the open land " << kind->MapId()
            << ". An OnCreate or OnLateUpdate of its own also calls that of SpecialTerrainTiles.";
        // A text that equals its key counts as missing. Each kind needs a name and a description
        // in every language.
        for (const Locale& locale : Language::Shared().Locales())
            for (const char* part : {"_Name", "_Desc"}) {
                const std::string key = std::string(kind->TooltipKey()) + part;
                EXPECT_NE(LocalizationKit::GetLocalizedText("Grid", key, &locale), key) << locale.code;
            }
    }
    // The loops above find kinds through their registered base and would miss one registered
    // without it. Here an object of each remaining concrete component type is made and asked by
    // dynamic_cast, which goes by the C++ class and not by the registration.
    for (const TypeInfo* type : TypeInfo::All()) {
        if (!type->Component() || type->IsAbstract() || type->IsA<SpecialTerrainTiles>()) continue;
        const auto made = type->Create<Component>();
        EXPECT_FALSE(dynamic_cast<const SpecialTerrainTiles*>(made.get()))
            << type->Name() << " is registered without .Base<SpecialTerrainTiles>().";
    }
}

// They stand some four tiles above the uppermost row, and trees hide who is behind them.
TEST_F(Maps, NoTreeHidesWhoShootsAtTheUppermostRow) {
    StartAtFirstShop(*this);
    for (const char* land : {"Forest", "Crystal", "Snow", "Desert"}) {
        GoTo(land);
        int trees = 0;
        for (const Occluder* tree : World().FindAll<Occluder>()) {
            const auto& picture = tree->Get<SpriteRenderer>();
            // Hidden pictures cover nobody and must not count toward the trees either.
            if (!picture.IsLive()) continue;
            ++trees;
            const Vector3 low = picture.Bounds().Min(), high = picture.Bounds().Max();
            // Tries 13 points from x -6 to 6 at height 7.6. A point on the very edge of a
            // picture's bounds does not count as hidden.
            for (Vector2 body{-6, 7.6f}; body.x <= 6; ++body.x)
                EXPECT_FALSE(low.x < body.x && body.x < high.x && low.y < body.y && body.y < high.y)
                    << land << ", " << body.x;
        }
        // Keeps the test from passing merely because no trees were found.
        EXPECT_GT(trees, 50);
    }
}

// Whoever arranges the board or watches it in a fight has the princess anywhere.
TEST_F(Maps, TheBoardIsAsBrightWhereverThePrincessStands) {
    StartAtFirstShop(*this);
    // On the right, since she and what she says are on the left.
    const auto brightness = [&] {
        const Bitmap picture = Picture();
        // The world rectangle from {1, -3} to {5, 3} is turned into pixels. The loops count upward
        // from low to high, so they need pixel rows that grow with the world's y.
        const Vector2 low = Aim::InWorld({1, -3, 0}).Pixel(World()),
                      high = Aim::InWorld({5, 3, 0}).Pixel(World());
        double sum = 0;
        for (int y = static_cast<int>(low.y); y < static_cast<int>(high.y); ++y)
            for (int x = static_cast<int>(low.x); x < static_cast<int>(high.x); ++x) {
                const Color32 pixel = picture.At(x, y);
                sum += pixel.r + pixel.g + pixel.b;
            }
        return sum;
    };
    for (const char* land : {"Forest", "Crystal", "Snow", "Desert"}) {
        GoTo(land);
        PutPrincessAt(*this, {-1.5f, 0});
        const double beside = brightness();
        PutPrincessAt(*this, {-9, -4});
        // Both sums cover the same pixels in the same land, so their ratio may differ from 1 by at
        // most 3 percent, however bright the land is.
        EXPECT_NEAR(brightness() / beside, 1, 0.03) << land;
    }
}

TEST_F(Maps, ADuskThatIsCalledOffEndsInDaylight) {
    StartAtFirstShop(*this);
    DayNightTransition& sky = *DayNightTransition::Instance();
    // A reference, so later reads see the changing light, while day below keeps a copy of its
    // value at the start.
    const Light& sun = *sky.dayLightList.front();
    const Color day = sun.color * sun.intensity;
    sky.SwitchDayNight(false);
    Run(1);
    // Proves that dusk had really begun before it is called off; otherwise the last check would
    // hold trivially.
    EXPECT_LT(sun.color.r * sun.intensity, day.r);
    sky.SwitchDayNight(true);
    Run(2.1);
    EXPECT_NEAR(sun.color.r * sun.intensity, day.r, 0.001);
}

// Needs no running game, since Carry is a static function of its arguments.
TEST(SnowWeather, FlakesStaySpreadWhileTheViewZoomsIn) {
    constexpr int kFlakes = 200, kColumns = 10;
    Rect view{-10, -5, 20, 10};
    std::vector<Vector2> flakes;
    // Puts the flakes in the middle of 200 equal strips: the first at -9.95, the last at 9.95.
    for (int i = 0; i < kFlakes; ++i)
        flakes.push_back({view.x + view.width * (static_cast<float>(i) + 0.5f) / kFlakes, 0});
    for (int frame = 0; frame < 60; ++frame) {
        // Over 60 frames the view narrows from 20 to 14 and its left edge moves from -10 to -5.8,
        // so it pans and zooms at once.
        const Rect next{view.x + 0.07f, view.y + 0.02f, view.width - 0.1f, view.height - 0.05f};
        for (Vector2& flake : flakes) flake = ProceduralSnowWeather::Carry(flake, view, next);
        view = next;
    }
    std::array<int, kColumns> columns{};
    // The factor just below 1 keeps a flake on the right edge in column 9 instead of indexing past
    // the array.
    for (const Vector2 flake : flakes)
        ++columns[static_cast<std::size_t>((flake.x - view.x) / view.width * kColumns * 0.9999f)];
    // An even spread gives 20 flakes a column, so 40 in one column already fails.
    EXPECT_LT(std::ranges::max(columns), 2 * kFlakes / kColumns);
}

// For the eye: units, shots and numbers must stay readable in every land and light.
TEST_F(Maps, AFightInEachLandByDayAndByNight) {
    // Long because it plays every land in both lights. It checks no numbers; its result is the
    // pictures.
    if (!LongTests()) GTEST_SKIP() << "One of the long tests.";
    for (const std::string land : {"Forest", "Crystal", "Snow", "Desert"}) {
        StartAtFirstShop(*this);
        GoTo(land);
        Find<ObstacleSpawner>().RespawnObstaclesByRule(4);
        for (const char* id : {"T_Pistol", "T_BloodPistol", "P_Scope", "T_SeedSower"})
            PutUnit(*this, id, Board().WorldPosToGridPos(FreeSpot()));
        StartEmptyFight(*this);
        for (const Vector2 place : {Vector2{-4, 1}, {-4.5f, -1}, {4, 1.5f}, {4.5f, -2}, {8, 3}, {-8, -3}})
            PutDummy(*this, place);
        for (const bool isDay : {true, false}) {
            DayNightTransition::Instance()->SwitchDayNight(isDay);
            Run(4.15);
            SavePicture("fight_" + land + (isDay ? "_day" : "_night"));
        }
    }
}

TEST_F(Maps, OnlyTheDesertsWindPushesWalkers) {
    StartAtFirstShop(*this);
    const Scene* scene = Board().Object().Scene();
    GoTo("Desert");
    // The wind is not strong all the time, so the test waits for a gust that speeds up walking to
    // the right by more than a fifth.
    ASSERT_TRUE(RunUntil([&] { return MapAtmosphere::MovementMultiplier(scene, {1, 0}) > 1.2f; }, 30));
    // Asked in the same moment, without running on, so the gust that helps one direction must
    // hinder the opposite one.
    EXPECT_LT(MapAtmosphere::MovementMultiplier(scene, {-1, 0}), 0.8f);
    SavePicture("map_Desert_gust");

    GoTo("Forest");
    // Exactly 1, with no tolerance: the Forest must leave walking speed untouched, even right
    // after a gust.
    EXPECT_EQ(MapAtmosphere::MovementMultiplier(scene, {1, 0}), 1);
}

}  // namespace
}  // namespace game
