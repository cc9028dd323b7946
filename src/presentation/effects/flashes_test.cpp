/*
 * Stages a fight and measures how much of the view flashes in it. A trial puts four towers of one
 * kind on an open board in a given land, doubles their reach, rings them with twelve dummies and
 * then films 150 frames while a wave prefab joins in. It returns an empty string when both the
 * general and the red share stay within the limit, otherwise a sentence with the two shares.
 */
#include "core/pools/object_pool.h"
#include "engine/base/text.h"
#include "engine/content/assets.h"
#include "engine/render/virtual_camera.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "field/maps/gameplay_map_theme_controller.h"
#include "run/loop/time_manager.h"
#include "testing/family_trial.h"
#include "testing/flash_meter.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_units.h"
#include "testing/skill_stage.h"

namespace game {
namespace {

// Films the game at its highest speed, to see whether it may harm people with photosensitive epilepsy.
class Flashes : public PlayFixture {
protected:
    // Runs after each dummy and before each filmed step, so that damage doesn't add up over the
    // fight. A tower that is already dead stays so.
    void KeepItemsAlive() {
        for (TowerBase* tower : World().FindAll<TowerBase>())
            if (!tower->IsDead()) tower->SetHp(tower->MaxHp());
    }
    // They come one after another, so that the bells don't strike together.
    void Surround(int enemies) {
        for (int i = 0; i < enemies; ++i) {
            const float angle = static_cast<float>(i) * 2 * kPi / static_cast<float>(enemies);
            const Vector2 way{std::cos(angle), std::sin(angle)};
            // The places lie on an ellipse: of 12 enemies, number 3 comes at 90 degrees, near (0,
            // 2.9).
            PutDummy(*this, NearestPlaceToStand(*this, {way.x * 3.6f, way.y * 2.9f}, way));
            // The waits go 0, 3, 6, 9, 12 and start over, 63 in all for 12 enemies.
            Step(i % 5 * 3);
            KeepItemsAlive();
        }
    }
    void SendDragonWave() {
        const auto effect = Load<SceneObject>("Prefabs/Effect/BulletRuntime/FX_Bullet_DragonWave");
        SceneObject* wave =
            ObjectPool::Instance()->GetObject(effect.Get(), DragonUnit().Transform().Position(), {}, false);
        // Scaled while still inactive, so that it is never active at its prefab size.
        wave->Transform().SetLocalScale(Vector3::One() * 10);
        wave->SetActive(true);
    }
    FlashMeter Film() {
        Find<TimeManager>().SetTimeScaleTo(1.5f);
        Find<CameraBrain>().SetEnabled(false);
        FlashMeter meter;
        for (int frame = 0; frame < 150; ++frame) {
            // The first 45 frames show the towers alone, the other 105 follow the wave's start.
            if (frame == 45) SendDragonWave();
            KeepItemsAlive();
            Step();
            meter.Add(Picture());
        }
        return meter;
    }
};

// A ring that is as bright as one land's ground may flash on another's.
TEST_F(Flashes, OfFourHeavyBellsAndTheDragonsWaveAreSafeInEveryLand) {
    for (const std::string& land : SomeOf({"Crystal", "Desert", "Forest", "Snow"}, 1, {"Snow"})) {
        SCOPED_TRACE(land);
        const auto trial = [&](const std::string& id) {
            StartOnOpenBoard(*this, {.width = 640, .height = 360});
            GameplayMapThemeController::Instance()->ApplyMap(land);
            for (const Vector2 place : {Vector2{-2, 1.5f}, {2, 1.5f}, {-2, -1.5f}, {2, -1.5f}})
                // As far as its weight takes it in a long fight.
                SkillStage::Boost(PutUnitNear(*this, id, place).Get<TowerBase>(), EUnitProperty::AttackRange,
                                  2);
            StartQuietFight(*this);
            CeaseFire(*this);
            Surround(12);
            const FlashMeter meter = Film();
            return meter.General() <= FlashMeter::kSafeShare && meter.Red() <= FlashMeter::kSafeShare
                       ? std::string()
                       : Format("{0:F0} % of the view flash, {1:F0} % in red", 100 * meter.General(),
                                100 * meter.Red());
        };
        EXPECT_EQ(FaultsAmong(SomeOf({"T_ForceWaveGun", "T_FortressArrayCannon", "T_FrozenForcewave",
                                      "T_ImpactGenerator", "T_RevivingGale"},
                                     1),
                              trial),
                  "");
    }
}

}  // namespace
}  // namespace game
