/*
 * Plays effects in a running game and checks that they show, that they look right and that they go
 * again. The fixture puts up an open board; a test then finds a manager in the world, sets off its
 * effect and lets time pass with Step for frames or Run for seconds. What shows is judged by live
 * particle counts, by comparing pictures pixel by pixel, or by drawing the letters into a sink and
 * reading their vertices. Pictures only compare well if nothing else moves, so the first one is
 * taken after earlier effects have had time to go. Saved pictures are for the eye and decide
 * nothing.
 */
#include "economy/shop_slot.h"
#include "engine/content/assets.h"
#include "engine/content/instantiate.h"
#include "engine/language/language.h"
#include "engine/render/camera.h"
#include "engine/render/line_renderer.h"
#include "engine/render/particle_system.h"
#include "engine/render/sprite_renderer.h"
#include "field/bullets/bullet_effect_manager.h"
#include "field/bullets/bullet_runtime_spawn_utility.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/player_controller.h"
#include "field/entities/procedural_attack_range_signer.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "presentation/camera/camera_controller.h"
#include "presentation/effects/armor_effect_pool.h"
#include "presentation/effects/blackhole_controller.h"
#include "presentation/effects/classified_safe_open_effect.h"
#include "presentation/effects/ghost_trail.h"
#include "presentation/effects/lightning_fx.h"
#include "presentation/effects/muzzle_flashes.h"
#include "presentation/effects/particle_manager.h"
#include "presentation/effects/pooled_laser_line_visual.h"
#include "presentation/effects/sprite_glow_controller.h"
#include "presentation/effects/tower_base_switch_sprite.h"
#include "presentation/effects/wrecks.h"
#include "presentation/floating_text/floating_text_manager.h"
#include "presentation/floating_text/mesh_floating_text_renderer.h"
#include "run/loop/level_manager.h"
#include "save/save_manager.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_shop.h"
#include "testing/play_texts.h"
#include "testing/play_units.h"

#include <map>
#include <set>

namespace game {
namespace {

class Effects : public PlayFixture {
protected:
    Effects() { StartOnOpenBoard(*this); }
    // How many pixels within a tile of the place differ between the two pictures.
    int ChangedAround(Vector2 place, const Bitmap& before, const Bitmap& after) {
        const Vector2 middle = Aim::InWorld(place).Pixel(World());
        // Projecting a second point 0.7 to the right makes the reach follow the zoom: the square
        // always covers the same piece of the world, however many pixels that is.
        const auto reach =
            static_cast<int>(Aim::InWorld(place + Vector2{0.7f, 0}).Pixel(World()).x - middle.x);
        int changed = 0;
        for (int y = -reach; y <= reach; ++y)
            for (int x = -reach; x <= reach; ++x) {
                const int px = static_cast<int>(middle.x) + x, py = static_cast<int>(middle.y) + y;
                // There is no tolerance, so even the slightest change of colour counts, and a
                // result of 0 means that the square is exactly as before.
                changed += before.At(px, py) != after.At(px, py);
            }
        return changed;
    }
    // A fight with nothing to see but the board.
    void ClearStage() {
        // The six seconds give whatever the start of the fight shows time to go, so that the next
        // picture can serve as the empty one.
        StartEmptyFight(*this);
        CeaseFire(*this);
        Run(6);
    }
    // Lays indices out in rows of nine from the upper left. Index 13 is column 4 of row 1, which
    // gives x = 5.6 - 5.6 = 0 and y = 3.4 - 1.6 = 1.8.
    static Vector2 Spot(int index) {
        return {static_cast<float>(index % 9) * 1.4f - 5.6f, 3.4f - static_cast<float>(index / 9) * 1.6f};
    }
};

TEST_F(Effects, EveryParticleEffectShowsAndIsUsedAgain) {
    ParticleManager& particles = Find<ParticleManager>();
    std::vector<ParticleSystem*> played;
    // The size is read before the new system is added, so each effect gets the next spot, and its
    // index in the list is that of its template.
    for (const Ref<ParticleSystem>& original : particles.particleTemplates)
        played.push_back(particles.PlayOneShot(original->Name(), Spot(static_cast<int>(played.size()))));
    Step(8);
    SavePicture("effects-particles");
    for (const ParticleSystem* system : played) EXPECT_GT(system->LiveCount(), 0) << system->Name();

    Run(5);
    for (const ParticleSystem* system : played) EXPECT_EQ(system->LiveCount(), 0) << system->Name();
    // The id serves as an index into what was played, so its values must follow the order of the
    // templates. Getting the same pointer back shows that a finished system is used again and no
    // new one is made.
    const auto id = ParticleEffectId::OnTowerPlace;
    EXPECT_EQ(particles.PlayOneShot(id, {}), played[static_cast<std::size_t>(id)]);
}

TEST_F(Effects, RubbleShowsEachOfItsShapesEquallyOften) {
    const ParticleSystem* rubble = Find<ParticleManager>().PlayOneShot("Particle_OnObstacleDestroy", {});
    Step(3);
    std::map<std::uint32_t, int> countByShape;
    // A chip's seed stands for its shape here, so the map gets one entry for each seed that
    // occurs.
    for (const Particle& chip : rubble->Particles()) ++countByShape[chip.seed];
    ASSERT_EQ(std::ssize(countByShape), rubble->sheetColumns * rubble->sheetRows);
    // Shape 0 is the measure for the rest. If no chip had it, the lookup would add it with a count
    // of 0 and the other shapes would fail against it.
    for (const auto& [shape, count] : countByShape) EXPECT_EQ(count, countByShape[0]) << shape;
}

TEST_F(Effects, TheDragonGrowsWithTheRunUnlessSheWearsASkin) {
    const auto stages = DragonUnit().Get<TowerBaseSwitchSprite>().sprites;
    // Looks the sprite up anew at each call, so the same expression can be compared before and
    // after a change.
    const auto shown = [&] { return DragonUnit().Object().TryGetBelow<SpriteRenderer>()->Sprite(); };
    const auto skipTo = [&](std::int32_t round) {
        LevelManager::Instance()->SkipRound(round);
        Run(3);
    };
    EXPECT_EQ(shown(), stages.front());
    const std::int32_t rounds = LevelManager::Instance()->MaxRound();
    skipTo(rounds / 2);
    EXPECT_EQ(shown(), stages.at(1));
    SavePicture("effects-dragon-middle");

    // The skin is put on before the skip to the last round, so that the change of stage happens
    // under it and must not show.
    const Ref<Sprite> skin = Load<Sprite>("Sprites/Towers/T_MiniDragon");
    DragonUnit().Get<TowerBaseSwitchSprite>().SetSkinOverride(skin.Get());
    skipTo(rounds - 1);
    EXPECT_EQ(shown(), skin);
    // No frame passes before the next check: taking the skin off has to bring back the sprite of
    // the present stage at once, not that of the round in which the skin was put on.
    DragonUnit().Get<TowerBaseSwitchSprite>().ClearSkinOverride();
    EXPECT_EQ(shown(), stages.back());
    SavePicture("effects-dragon-last");

    // Loading must lead to the same stage as playing did, so the dragon may not fall back to her
    // first sprite.
    SaveManager::Instance()->SaveLevel();
    SaveManager::Instance()->LoadLevel();
    Run(5);
    EXPECT_EQ(shown(), stages.back());
}

TEST_F(Effects, AWreckIsAsLargeAsWhatWasLostAndTheDragonsFillsItsSlowMotion) {
    TowerBase &small = PutTower(*this, "T_Pistol", {1, 1}),
              &large = PutTower(*this, "T_GrenadeLauncher", {4, 1});
    StartQuietFight(*this);
    // Measures how far the pieces within 2 of the centre reach from left to right, with half a
    // piece's size added at each edge. Both edges start at the centre, so with no piece near the
    // width is exactly 0.
    const auto width = [this](const Bounds& place) {
        float left = place.center.x, right = left;
        for (const ParticleSystem* system : Find<Wrecks>().Object().GetAllBelow<ParticleSystem>())
            for (const Particle& piece : system->Particles())
                if (Distance(piece.position, place.center) < 2) {
                    left = std::min(left, piece.position.x - piece.startSize / 2);
                    right = std::max(right, piece.position.x + piece.startSize / 2);
                }
        return right - left;
    };
    // The bounds are copied while the towers still stand, because they are needed after the towers
    // are lost.
    const Bounds smallPlace = small.sr->Bounds(), largePlace = large.sr->Bounds();
    Hurt(small, 1'000'000);
    Hurt(large, 1'000'000);
    Run(0.15);
    EXPECT_GT(width(smallPlace), smallPlace.Size().x);
    EXPECT_GT(width(largePlace), largePlace.Size().x);
    // By now the pieces must have gone altogether, since even one left near the place would give
    // the width its own extent.
    Run(2);
    EXPECT_EQ(width(smallPlace), 0);

    // The princess is far away, and still the picture comes to him.
    PlayerController::MainPlayer()->TeleportTo({8, 5});
    Run(2);
    const Bounds dragon = DragonUnit().Get<TowerBase>().sr->Bounds();
    Hurt(DragonUnit().Get<TowerBase>(), 1'000'000);
    // Samples 25 times at steps of 0.1. The first nine samples ask for just 0.3 of the sprite's
    // width, as the wreck is still spreading; from the tenth, after 1.0 in all, it must be wider
    // than the whole sprite.
    for (int tenth = 0; tenth < 25; ++tenth) {
        Run(0.1);
        EXPECT_GT(width(dragon), dragon.Size().x * (tenth < 9 ? 0.3f : 1)) << tenth;
    }
    // Only x and y are compared, since the camera stands off from the board in depth.
    const Vector3 eye = CameraController::GameplayCamera()->Transform().Position();
    EXPECT_NEAR(Distance(eye.XY(), dragon.center.XY()), 0, 0.5f);
}

TEST_F(Effects, ATowersRangeBreathes) {
    MoveTo(PutUnit(*this, "T_Pistol", {1, 3}));
    Run(0.5);
    const auto& ring = Find<ProceduralAttackRangeSigner>();
    // The ring can only breathe between two different alphas; how it looks is left to the picture.
    EXPECT_LT(ring.minAlpha, ring.maxAlpha);
    SavePicture("effects-range");
}

TEST_F(Effects, BlackHolesAreCappedAndOutlastAnIdleClearWhileTheyComeIn) {
    BlackholeController& holes = Find<BlackholeController>();
    // Holes last for one frame and must be added again for the next, so the count after the step
    // tells how many of this frame's holes were taken.
    const auto drawnOf = [&](std::size_t count) {
        for (std::size_t i = 0; i < count; ++i) holes.AddBlackhole({}, 1, 1, 1, 1);
        Step();
        return holes.DrawnCount();
    };
    holes.ResumeBlackhole();
    // One more than the maximum is offered, and the surplus one has to be dropped.
    EXPECT_EQ(drawnOf(BlackholeController::MaxBlackholes + 1), BlackholeController::MaxBlackholes);
    // This clear waits for a frame without holes. While one comes in each frame they go on being
    // drawn; the first empty frame completes the clear, and from then on new holes are refused
    // until ResumeBlackhole.
    holes.ClearBlackholeWhenIdle();
    for (int frame = 0; frame < 4; ++frame) EXPECT_EQ(drawnOf(1), 1u);
    EXPECT_EQ(drawnOf(0), 0u);
    EXPECT_EQ(drawnOf(1), 0u);
    holes.ResumeBlackhole();
    EXPECT_EQ(drawnOf(1), 1u);
}

TEST_F(Effects, FloatingTextsOfEveryKindRiseAndGo) {
    FloatingTextManager& texts = Find<FloatingTextManager>();
    int next = 0;
    // Moves on by two spots before each text, so neighbours don't touch and half of `next` is the
    // number of texts so far.
    const auto spot = [&] { return Vector3(Spot(next += 2), 0); };
    for (const DamageType type : {DamageType::Normal, DamageType::Fire, DamageType::Poison, DamageType::Ice})
        for (const bool isCritical : {false, true})
            texts.ShowEnemyHurtText(spot(), type, 40 * next + 5, isCritical);
    texts.ShowExecuteText(spot());
    texts.ShowGeneHurtText(spot(), 12);
    texts.ShowObstacleHurtText(spot(), 12);
    texts.ShowUnitRecoveryText(spot(), 8);
    texts.ShowManaGainText(spot(), 3);
    texts.ShowItemActionFailure(spot(), "ItemFixedCannotMove");
    Run(0.25);
    SavePicture("effects-texts");
    // Four damage types, each plain and critical, make 8 texts, and the six calls after them make
    // 14. By then `next` is 28, and half of it is 14.
    EXPECT_EQ(texts.meshTextRenderer->ActiveCount(), next / 2);
    Run(2);
    EXPECT_EQ(texts.meshTextRenderer->ActiveCount(), 0);
    // Glyphs are counted apart from texts, so that no letter can stay behind when its text has
    // ended.
    EXPECT_EQ(texts.meshTextRenderer->VisibleGlyphCount(), 0);
}

// What is said of an offer, or of a thing in the tray, once lay behind their panels, and so did what the
// dragon's skill brings, where the princess stands beside them.
TEST_F(Effects, RefusalsAndNoticesAreReadWhereverTheyAreSaid) {
    FloatingTextManager& texts = Find<FloatingTextManager>();
    const std::function<void(Vector3)> says[] = {
        [&](Vector3 place) { texts.ShowItemActionFailure(place, "ItemFixedCannotMove"); },
        [&](Vector3 place) { texts.ShowDragonSkillNotice(place, "No coins this round", true); },
        [&](Vector3 place) { texts.ShowNews(place, "A boss was paid"); }};
    const SceneObject* places[] = {&ShopSlotAt(2).Object(), &Find("StoragePanel/Tray"),
                                   &DragonUnit().Object()};
    for (const SceneObject* place : places)
        for (const auto& say : says) {
            // Lets the text of the round before go first. Otherwise it would be in the picture
            // taken before, and its going would count as a change.
            Run(3);
            const Bitmap before = Picture();
            say(place->Transform().Position());
            Run(0.25);
            EXPECT_GT(ChangedAround(place->Transform().Position().XY(), before, Picture()), 300)
                << place->Path();
        }
}

TEST_F(Effects, WordsStayUntilASlowReaderHasReadThem) {
    FloatingTextManager& texts = Find<FloatingTextManager>();
    MeshFloatingTextRenderer& renderer = *texts.meshTextRenderer;
    // Keeps the text as it was shown in the chosen language, not its key, because the reading time
    // depends on the words on the screen. The view is copied, as it need not outlast the call.
    std::string words;
    const Subscription listening =
        texts.textShown.Subscribe([&](std::string_view text, EFloatingTextType) { words = text; });
    for (const char* language : {"en", "zh-Hans"})
        for (const float speed : {1.0f, 1.5f}) {
            Language::Shared().Select(Language::Shared().FindLocale(language));
            World().Clock().SetTimeScale(speed);
            Step();
            texts.ShowItemActionFailure(Vector3(Spot(13), 0), "CoatingAlreadyThere");
            Step(2);
            int frames = 0;
            // Goes on frame by frame until the text has ended, so the time is measured in frames
            // on the screen and not in game time, which runs faster at speed 1.5.
            for (; renderer.ActiveCount() > 0; Step()) {
                DrawSink sink;
                for (Renderer* letters : renderer.Object().GetAllBelow<Renderer>()) letters->Draw(sink);
                // A frame counts only while the first corner is nearly opaque, so that fading in
                // and out isn't taken for reading time.
                frames += !sink.Vertices().empty() && sink.Vertices()[0].color.a > 0.9f;
            }
            // Leaves 5% for whole frames and the fade: words that take 2 seconds to read must
            // stand for more than 1.9.
            EXPECT_GT(frames * kFrameSeconds, SecondsToRead(words) * 0.95) << words << " at speed " << speed;
        }
}

// They stand in the shop too, where nothing needs to hurry.
TEST_F(Effects, WhatAPurchaseChangesIsShownAsLongInAFasterGame) {
    FloatingTextManager& texts = Find<FloatingTextManager>();
    const auto secondsAt = [&](float speed) {
        World().Clock().SetTimeScale(speed);
        Step();
        texts.ShowStatBuffChange(Vector3(Spot(13), 0), "Range +30%");
        Step(2);
        int frames = 0;
        for (; texts.meshTextRenderer->ActiveCount() > 0; Step()) ++frames;
        return frames * kFrameSeconds;
    };
    // The normal speed is measured first and is the measure for the faster one, so the test holds
    // whatever the length of the text's life.
    const double usual = secondsAt(1);
    EXPECT_NEAR(secondsAt(1.5f), usual, 0.05);
}

TEST_F(Effects, WordsThatAreSaidAgainTakeTheirOwnPlace) {
    FloatingTextManager& texts = Find<FloatingTextManager>();
    for (int i = 0; i < 4; ++i) {
        // Said again after 0.3, while the earlier text still stands, the same words at the same
        // place must replace it and not pile up.
        texts.ShowItemActionFailure(Vector3(Spot(13), 0), "OfferIsDragged");
        Run(0.3);
        EXPECT_EQ(texts.meshTextRenderer->ActiveCount(), 1);
    }
    // Spot 16 lies 4.2 to the right of spot 13, so the same words there are a text of their own
    // and leave the first one standing.
    texts.ShowItemActionFailure(Vector3(Spot(16), 0), "OfferIsDragged");
    Run(0.1);
    EXPECT_EQ(texts.meshTextRenderer->ActiveCount(), 2);
}

TEST_F(Effects, ANumberGivesWayToOneThatIsThere) {
    FloatingTextManager& texts = Find<FloatingTextManager>();
    constexpr int kPairs = 300;
    // Halving the index puts two texts on each place: 0 and 1 at x = 0, 2 and 3 at x = 3, and so
    // on. The gap of 3 keeps the pairs clear of each other.
    for (int i = 0; i < 2 * kPairs; ++i)
        texts.ShowEnemyHurtText({3 * static_cast<float>(i / 2), 0, 0}, DamageType::Normal, 8, false);
    Run(0.25);
    DrawSink sink;
    for (Renderer* letters : texts.meshTextRenderer->Object().GetAllBelow<Renderer>()) letters->Draw(sink);
    // Each text is one digit of four corners, so a pair has 8. The loop below relies on this and
    // on pairs lying one after the other in the sink.
    ASSERT_EQ(sink.Vertices().size(), 8u * kPairs);
    // A letter lies in a margin.
    constexpr float kBare = 0.7f;
    int overlapping = 0;
    for (std::size_t i = 0; i < sink.Vertices().size(); i += 8) {
        const Vertex* corners = &sink.Vertices()[i];
        // Corners 0 and 2 are opposite ones of the first digit, and corner 4 is the first of the
        // second digit, so `apart` is the shift between the two. They overlap only if it is small
        // in both directions.
        const Vector3 size = corners[2].position - corners[0].position,
                      apart = corners[4].position - corners[0].position;
        overlapping += std::abs(apart.x) < size.x * kBare && std::abs(apart.y) < size.y * kBare;
    }
    // Scattered at random, every fifth would.
    EXPECT_LT(overlapping, kPairs / 10);
}

TEST_F(Effects, StatChangesInQuickSuccessionBecomeOneText) {
    FloatingTextManager& texts = Find<FloatingTextManager>();
    std::vector<std::string> shown;
    const Subscription listening = texts.textShown.Subscribe(
        [&](std::string_view text, EFloatingTextType) { shown.emplace_back(text); });
    SceneObject* dragon = &DragonUnit().Object();
    // The two attack changes add up to 5, while the armor changes cancel to 0. The list must hold
    // the attack text alone, so a sum of nothing has to stay unsaid.
    for (const float change : {2.0f, 3.0f}) texts.ShowMergedStatChange(dragon, EUnitProperty::Atk, change);
    for (const float change : {1.0f, -1.0f}) texts.ShowMergedStatChange(dragon, EUnitProperty::Armor, change);
    Run(0.5);
    EXPECT_EQ(shown, std::vector<std::string>{"Attack +5"});
}

// In the far picture of a late fight, too, where they are larger.
TEST_F(Effects, NoticesOfOnePlaceStandInLinesOfTheirOwn) {
    const Vector3 place{-4, -1, 0};
    for (const bool isFar : {false, true}) {
        if (isFar) {
            // The round is set before the fight starts, so that the camera takes the far view of
            // that round. The place is projected after that, because its pixel column depends on
            // the view.
            LevelManager::Instance()->SetRound(11);
            ClearStage();
            EXPECT_GT(CameraController::MarkScale(), 1.2f);
        }
        // The rows of the picture in which anything but the bare board shows, in a strip over the place.
        const int middle = static_cast<int>(Aim::InWorld(place).Pixel(World()).x);
        // Each view needs a bare picture of its own, taken once what came before has gone.
        Run(2);
        const Bitmap bare = Picture();
        const auto rowsOf = [&](int notices) {
            for (int i = 0; i < notices; ++i)
                Find<FloatingTextManager>().ShowStatBuffChange(place, "ATTACK +10");
            Run(0.5);
            const Bitmap shown = Picture();
            // Lets these notices go before the function returns, so that the next call starts from
            // the bare board again.
            Run(2);
            int rows = 0;
            for (int y = 0; y < shown.height; ++y) {
                bool isWritten = false;
                // Looks at 60 columns about the place. One differing pixel is enough for the row
                // to count, and it counts once however many there are.
                for (int x = middle - 30; x < middle + 30; ++x) isWritten |= shown.At(x, y) != bare.At(x, y);
                rows += isWritten;
            }
            return rows;
        };
        // One notice gives the height of a line in this view. Nine must then take up at least nine
        // times as many rows, which they can't if two of them share a line.
        const int one = rowsOf(1);
        ASSERT_GT(one, 0);
        // A charm with two effects gives eight to its four guns.
        EXPECT_GE(rowsOf(9), one * 9) << (isFar ? "far" : "near");
    }
}

// As where a charm with two effects is taken from the four guns round it.
TEST_F(Effects, NoticesOfNeighboursAreNotWrittenOverEachOther) {
    const Vector3 charm{-4, -1, 0};
    FloatingTextManager& texts = Find<FloatingTextManager>();
    // Each gun shows both texts, the second 0.1 later and 0.25 lower. For the gun on the left they
    // start at (-5, -1) and (-5, -1.25), close enough to collide if nothing moved them apart.
    for (const auto& [text, lower] : {std::pair{"Range -15%", 0.0f}, {"Bullet speed -3", 0.25f}}) {
        for (const Vector3 gun : {Vector3{-1, 0, 0}, {0, 1, 0}, {1, 0, 0}, {0, -1, 0}})
            texts.ShowStatDebuffChange(charm + gun - Vector3{0, lower, 0}, text);
        Run(0.1);
    }
    Run(0.4);
    DrawSink sink;
    for (Renderer* letters : texts.meshTextRenderer->Object().GetAllBelow<Renderer>()) letters->Draw(sink);
    // A letter lies in a margin, and may reach into those of the two before it.
    constexpr float kBare = 0.85f;
    int letters = 0, overlapping = 0;
    // Takes each letter, four corners long, against those before it except the nearest two. The
    // letter at 12 is compared with the one at 0 only, as 4 + 8 is not less than 12.
    for (std::size_t i = 0; i < sink.Vertices().size(); i += 4, ++letters)
        for (std::size_t other = 0; other + 8 < i; other += 4) {
            const Vertex *one = &sink.Vertices()[i], *two = &sink.Vertices()[other];
            const Vector3 size = one[2].position - one[0].position, apart = two[0].position - one[0].position;
            overlapping += std::abs(apart.x) < size.x * kBare && std::abs(apart.y) < size.y * kBare;
        }
    // Guards against passing with nothing drawn. Without spaces the texts have 9 and 13 letters,
    // which makes 88 for four guns.
    EXPECT_GT(letters, 80);
    // Margins alone may touch.
    EXPECT_LT(overlapping, 3);
}

TEST_F(Effects, ArmorCountsWhenItsTokenArrivesAndNotForATowerThatIsGone) {
    auto &tower = PutUnit(*this, "T_Pistol", {1, 3}).Get<TowerBase>(),
         &doomed = PutUnit(*this, "T_Pistol", {1, 5}).Get<TowerBase>();
    // Both towers are sent 4 armor from the same point, so the only difference between them is
    // that one is gone before its token arrives.
    for (TowerBase* receiver : {&tower, &doomed})
        ArmorEffectPool::Play(receiver, &receiver->Transform(), ArmorEffectPool::LoadDefaultPrefab(), 4,
                              {3, 0, 0}, receiver->Transform().Position());
    Run(0.2);
    EXPECT_EQ(tower.Armor(), 0);
    // Its token is still on the way and must get along without a receiver, while the other one has
    // to arrive as usual.
    World().Destroy(doomed.Object());
    Run(1);
    EXPECT_EQ(tower.Armor(), 4);
}

TEST_F(Effects, WavesLightningAndConfettiTakeThemselvesAway) {
    // Remembers the roots that had renderers beforehand, so that later only what the effects
    // brought is examined.
    std::set<const SceneObject*> standing;
    for (const Renderer* renderer : World().FindAll<Renderer>(true))
        standing.insert(&renderer->Object().Root());
    BulletEffectManager::Instance()->Play(
        {.Config = BulletVisualEffectConfig::CreateAreaPulse(
             Load<SceneObject>("Prefabs/Effect/BulletRuntime/FX_Bullet_FrozenForcewave").Get()),
         .BulletPosition = {-4, 2, 0},
         .RootScale = {1.5f, 1.5f, 1.5f}});
    for (int tier = 0; tier < 5; ++tier)
        ClassifiedSafeOpenEffect::Play({Spot(36 + 2 * tier), 0}, static_cast<ClassifiedSafeEffectTier>(tier),
                                       DragonUnit().Get<TowerBase>().sr.Get());
    Run(0.15);
    const Vector3 struck[] = {{5, 3, 0}, {4, 0, 0}};
    Instantiate(*Load<SceneObject>("Prefabs/Effect/Lightning"))
        .Get<LightningFx>()
        .SetManualLinks({2, 2, 0}, struck, 0.3f);
    Step(5);
    SavePicture("effects-others");
    // References are kept instead of plain pointers because they can tell that their renderer has
    // been destroyed by the time of the last check.
    std::vector<Ref<Renderer>> made;
    for (Renderer* renderer : World().FindAll<Renderer>())
        if (!standing.contains(&renderer->Object().Root())) made.emplace_back(renderer);
    // Without this the last loop could pass on an empty list.
    EXPECT_GT(made.size(), 20u);
    // Afterwards an effect may be either destroyed or kept but switched off; only one that is
    // still live fails.
    Run(6);
    for (const Ref<Renderer>& renderer : made)
        EXPECT_FALSE(renderer && renderer->IsLive()) << renderer->Name();
}

TEST_F(Effects, EveryTemplateOfAHitOrBlastIsDrawn) {
    ClearStage();
    const Bitmap empty = Picture();
    const std::vector<Ref<SceneObject>> templates = LoadAll<SceneObject>("Prefabs/Effect/BulletRuntime");
    ASSERT_GT(templates.size(), 20u);
    // Seven to a row, 2.2 apart, with the middle of the board left free: indices 0 to 13 fill the
    // rows at 3.6 and 1.9, and index 14 starts the one at -1.9. The squares compared are 1.4 wide,
    // so neighbours don't share pixels.
    const auto spot = [](std::size_t index) {
        return Vector2{static_cast<float>(index % 7) * 2.2f - 7,
                       index < 14 ? 3.6f - static_cast<float>(index / 7) * 1.7f
                                  : -1.9f - static_cast<float>(index / 7 - 2) * 1.7f};
    };
    for (std::size_t i = 0; i < templates.size(); ++i)
        BulletEffectManager::Instance()->Play(
            {.Config = BulletVisualEffectConfig::CreateAreaPulse(templates[i].Get()),
             .BulletPosition = spot(i),
             .RootScale = Vector3::One()});
    Step(5);
    SavePicture("effects-hits");
    const Bitmap shown = Picture();
    for (std::size_t i = 0; i < templates.size(); ++i)
        EXPECT_GT(ChangedAround(spot(i), empty, shown), 30) << templates[i]->Name();
    Run(3);
    // All must be gone to the last pixel, since the comparison has no tolerance.
    const Bitmap later = Picture();
    for (std::size_t i = 0; i < templates.size(); ++i)
        EXPECT_EQ(ChangedAround(spot(i), empty, later), 0) << templates[i]->Name();
}

TEST_F(Effects, ABlastOrFogAsWideAsTheFieldHidesLittleOfIt) {
    ClearStage();
    const Bitmap empty = Picture();
    // Adds up the change of the three channels, so a light tint doesn't count as hiding: 30 in
    // each makes 90 and passes, 40 in each makes 120 and is hidden.
    const auto isHidden = [](Color32 before, Color32 after) {
        return std::abs(after.r - before.r) + std::abs(after.g - before.g) + std::abs(after.b - before.b) >
               100;
    };
    for (const char* area : {"Explosion", "SlowdownFog", "PoisonFog"}) {
        // Handed over by pointer, so it is declared where it lives until this area has run its
        // course.
        BulletInfo info{.standPoint = UnitStandPoint::Gun};
        BulletRuntimeSpawnUtility::SpawnAreaBullet(
            {.objectTemplate = Load<SceneObject>(Format("Prefabs/Bullet/Bullet_{0}", area)).Get(),
             .info = &info,
             .sourceTower = &DragonUnit().Get<TowerBase>(),
             .scale = 8});
        // Samples every second frame of the first twelve, as a blast may cover most for a moment
        // only.
        for (int frame = 0; frame < 6; ++frame) {
            Step(2);
            const Bitmap shown = Picture();
            int hidden = 0;
            for (int y = 0; y < shown.height; ++y)
                for (int x = 0; x < shown.width; ++x) hidden += isHidden(empty.At(x, y), shown.At(x, y));
            // At no sample may a twelfth of the picture be hidden, yet something has to differ, or
            // an area that isn't drawn would pass.
            EXPECT_LT(hidden, shown.width * shown.height / 12) << area << ", frame " << frame;
            EXPECT_NE(shown, empty);
        }
        // The one empty picture serves all three areas, so each must be gone before the next
        // begins.
        Run(3);
    }
}

TEST_F(Effects, BlackHoleGlowLaserAndArmorTokenAreDrawn) {
    // Placed before the first picture, so that the tower is in both and only its glow makes a
    // difference.
    auto& tower = PutUnit(*this, "T_Pistol", {8, 2}).Get<TowerBase>();
    ClearStage();
    const Bitmap before = Picture();
    constexpr Vector2 kHole{-4, 2}, kLaser{-4, -2}, kToken{4, 2};
    tower.sr->Object().GetOrAdd<SpriteGlowController>().ShowGlow();
    PooledLaserLineVisual laser(&Instantiate(*Load<SceneObject>("Prefabs/Effect/LaserLine")));
    laser.Show(kLaser - Vector2{1.5f, 0}, kLaser + Vector2{1.5f, 0.5f});
    ArmorEffectPool::Play(&tower, &tower.Transform(), ArmorEffectPool::LoadDefaultPrefab(), 4, kToken,
                          tower.Transform().Position());
    auto& holes = Find<BlackholeController>();
    for (int frame = 0; frame < 8; ++frame) {
        // A hole that isn't added again in a frame isn't drawn in it, so it is renewed up to the
        // picture.
        holes.AddBlackhole(kHole, 1.5f, holes.distortStrength, holes.falloff, holes.edgeGlow);
        Step();
    }
    SavePicture("effects-lasting");
    const Bitmap shown = Picture();
    for (const Vector2 place : {kHole, kLaser, kToken, tower.Transform().Position().XY()})
        EXPECT_GT(ChangedAround(place, before, shown), 100) << place.x << ", " << place.y;

    // Unlike the clear that waits for an idle frame, this one works at once: the hole added right
    // after it must not be drawn.
    holes.ClearBlackhole();
    holes.AddBlackhole(kHole, 1.5f, holes.distortStrength, holes.falloff, holes.edgeGlow);
    laser.PrepareForPool();
    Step();
    const Bitmap after = Picture();
    // Only the hole and the laser were ended, so only their places have to look as they did at
    // first.
    for (const Vector2 place : {kHole, kLaser}) EXPECT_EQ(ChangedAround(place, before, after), 0);
}

TEST_F(Effects, ABlackHoleBendsTheFieldButNotTheInterfaceAboveIt) {
    ClearStage();
    const Vector2 button = Aim(Find("SettingsButton")).Pixel(World());
    // Takes the button's pixel back into the world, so that the hole lies exactly beneath the
    // button.
    const Vector2 hole = World().Module<Cameras>().Main()->ScreenToWorld(Vector3(button)).XY();
    const Bitmap before = Picture();
    auto& holes = Find<BlackholeController>();
    holes.AddBlackhole(hole, 2, holes.distortStrength, holes.falloff, holes.edgeGlow);
    Step();
    SavePicture("effects-hole-below-button");
    const Bitmap shown = Picture();
    // Looks 1.4 below the centre, inside the hole's radius of 2 but away from the button, to make
    // sure that the field is bent at all.
    EXPECT_GT(ChangedAround(hole - Vector2{0, 1.4f}, before, shown), 1000);
    // Makes a square of 25 by 25 pixels about the button's centre, in which not one may change.
    constexpr int kHalfIcon = 12;
    int changed = 0;
    for (int y = -kHalfIcon; y <= kHalfIcon; ++y)
        for (int x = -kHalfIcon; x <= kHalfIcon; ++x) {
            const int px = static_cast<int>(button.x) + x, py = static_cast<int>(button.y) + y;
            changed += before.At(px, py) != shown.At(px, py);
        }
    EXPECT_EQ(changed, 0);
}

TEST_F(Effects, GhostsFadeAlsoWhenTheirOwnerIsSwitchedOff) {
    auto& trail = *PlayerController::MainPlayer()->Object().TryGetBelow<GhostTrail>();
    StartEmptyFight(*this);
    HoldKey('a');
    Run(0.3);
    // With a ghost every 0.1, three fit into the 0.33 that follows.
    trail.StartContinuousGhostByDuration(0.1f, 0.35f);
    Run(0.33);
    SavePicture("effects-ghosts");
    const auto ghosts = [&] {
        // Ghosts are known by their material, which tells them from the other sprites in the
        // world.
        return std::ranges::count(World().FindAll<SpriteRenderer>(), trail.ghostMaterial.Get(),
                                  [](const SpriteRenderer* picture) { return picture->SharedMaterial(); });
    };
    EXPECT_GE(ghosts(), 3);
    // The trail can't run any more, so its ghosts have to end by themselves within their lifetime.
    trail.Object().SetActive(false);
    Run(trail.ghostTrailLifetime + 0.1);
    EXPECT_EQ(ghosts(), 0);
}

TEST_F(Effects, LightningWithoutTargetsLinksTheEnemiesAroundIt) {
    StartQuietFight(*this);
    CeaseFire(*this);
    constexpr Vector2 kHere{5, 2};
    // The enemies are 0.5, 1 and 3 away from the lightning. The single link must run from the
    // nearest to the second, and the third is too far off to get one.
    const Vector2 places[] = {kHere + Vector2{0.5f, 0}, kHere - Vector2{1, 0}, kHere - Vector2{0, 3}};
    for (const Vector2 place : places) PutDummy(*this, place);
    Step(2);
    const Ref<SceneObject> lightning = Instantiate(*Load<SceneObject>("Prefabs/Effect/Lightning"));
    // Set before the next step, since the lightning looks for enemies around the place where it
    // then is.
    lightning->Transform().SetPosition(kHere);
    Step(2);
    const std::vector<LineRenderer*> links = lightning->GetAllBelow<LineRenderer>();
    ASSERT_EQ(links.size(), 1u);
    EXPECT_LT(Distance(links[0]->Points().front().XY(), places[0]), 0.5f);
    EXPECT_LT(Distance(links[0]->Points().back().XY(), places[1]), 0.5f);
    Run(0.3);
    // The reference turns false once the object is destroyed, so the lightning has removed itself.
    EXPECT_FALSE(lightning);
}

TEST_F(Effects, HitsOfOneFrameBecomeOneNumberAndTrueDamageIsAnOrdinaryOne) {
    StartQuietFight(*this);
    CeaseFire(*this);
    EnemyBase& dummy = PutDummy(*this, {4, 0});
    std::vector<std::pair<std::string, EFloatingTextType>> shown;
    const Subscription listening = Find<FloatingTextManager>().textShown.Subscribe(
        [&](std::string_view text, EFloatingTextType type) { shown.emplace_back(text, type); });
    HitEnemy(dummy, 7);
    HitEnemy(dummy, 5);
    // Ends the frame, so that the 7 and the 5 become one 12 and the later hits can't join them.
    Step();
    // These two share a frame but not a damage type, so they stay two numbers. True damage comes
    // out with the look of a normal hit.
    HitEnemy(dummy, 30, DamageType::True);
    HitEnemy(dummy, 4, DamageType::Poison);
    Step(2);
    using enum EFloatingTextType;
    EXPECT_EQ(shown,
              (decltype(shown){{"12", EnemyNormalHurt}, {"30", EnemyNormalHurt}, {"4", EnemyPoisonHurt}}));
}

TEST_F(Effects, AFanOfShotsFlashesOnceAtTheEdgeOfItsGun) {
    const Vector2 middle = PutTower(*this, "T_ShotGun", {2, 6}).Transform().Position().XY();
    StartQuietFight(*this);
    CeaseFire(*this);
    // Stands 2 to the left of the tower, so that the gun fires that way and its flash is expected
    // at x - 1.
    PutDummy(*this, middle - Vector2{2, 0});
    const MuzzleFlashes& flashes = Find<MuzzleFlashes>();
    ASSERT_TRUE(RunUntil([&] { return flashes.glow->LiveCount() > 0; }));
    // Checked in the first frame that has a glow: the whole fan may add just one, not one for each
    // shot.
    ASSERT_EQ(flashes.glow->LiveCount(), 1);
    EXPECT_NEAR(flashes.glow->Particles().front().position.x, middle.x - 1, 0.1);
    EXPECT_TRUE(RunUntil([&] { return flashes.glow->LiveCount() + flashes.flame->LiveCount() == 0; }, 0.5));
}

}  // namespace
}  // namespace game
