#include "catalog/damage/damage_int_math.h"
#include "engine/base/exact_math.h"
#include "engine/content/instantiate.h"
#include "engine/render/camera.h"
#include "engine/render/sprite_renderer.h"
#include "field/bullets/bullet_runtime.h"
#include "field/bullets/bullet_world_driver.h"
#include "player/princess_shots.h"
#include "skills/catalogue/skill_kit.h"

#include <numbers>

namespace game::skill_kit {
namespace {

// A line of glass through the princess's place. It strengthens each shot that crosses it, once.
class Skill_PrismRail : public ActiveSkill {
public:
    explicit Skill_PrismRail(SkillDataSO& data) : ActiveSkill(data) {
        listeners.OnPeace([this] { ClearMirrors(); });
    }
    using ActiveSkill::Execute;
    void Execute() override {
        const PlayerController* player = Helpers::MainPlayer();
        if (!CheckCanExecute() || !player) return;
        ActiveSkill::Execute();
        CreateMirror(player->VisualCenterPosition().XY());
    }
    void LogicUpdate() override {
        ActiveSkill::LogicUpdate();
        for (MirrorInstance& mirror : mirrors) {
            mirror.Elapsed += FrameSeconds();
            UpdateMirrorAppearance(mirror);
            ProcessCrossingBullets(mirror);
        }
        DestroyMirrors(Duration);
    }
    void Cleanup() override {
        listeners.Clear();
        ClearMirrors();
    }

private:
    static constexpr float Duration = 6, VerticalHalfLength = 6, HorizontalHalfLength = 9,
                           ScreenEdgePadding = 1, BodyHalfWidth = 0.25f;
    static constexpr float BaseOpacity = 0.7f, FadeInDuration = 0.2f, FadeOutDuration = 0.3f,
                           BreathPeriod = 1.4f;
    static constexpr float kPi = std::numbers::pi_v<float>, kSplitDegrees = 12;
    static constexpr std::string_view kBond = "B_KaleidoRail";

    struct MirrorInstance {
        OrderedSet<std::int64_t> ProcessedBullets;
        Vector2 Center;
        bool IsVertical = false;
        float Elapsed = 0;
        Ref<SceneObject> Visual;

        // Across the line, and along it.
        Vector2 ToLocal(Vector2 point) const {
            const Vector2 way = point - Center;
            return IsVertical ? way : Vector2{way.y, way.x};
        }
    };

    // Without its picture it works all the same.
    void CreateMirror(Vector2 center) {
        MirrorInstance& mirror = mirrors.emplace_back();
        mirror.Center = center;
        mirror.IsVertical = Rolls(0.5f);
        const Ref<SceneObject> look = Load<SceneObject>("Prefabs/Skills/PrismRailMirror");
        if (!look || !look->TryGet<SpriteRenderer>())
            return GameLog::LogError(
                "[Skill_PrismRail] Missing mirror visual prefab at "
                "Resources/Prefabs/Skills/PrismRailMirror.");
        mirror.Visual = &Instantiate(*look, {.position = Vector3{center, -1},
                                             .rotation = Quaternion::FromZ(mirror.IsVertical ? 0 : 90)});
        mirror.Visual->SetName(Format("Skill_PrismRail_Mirror_{0}", mirrors.size()));
        UpdateMirrorAppearance(mirror);
    }
    // It always reaches past the edge of the view.
    static float HalfLength(const MirrorInstance& mirror) {
        const float least = mirror.IsVertical ? VerticalHalfLength : HorizontalHalfLength;
        const Camera* camera = World::Current().Module<Cameras>().Main();
        if (!camera) return least;
        return std::max(least, camera->halfHeight * (mirror.IsVertical ? 1 : camera->Aspect()) +
                                   ScreenEdgePadding +
                                   std::abs(mirror.ToLocal(camera->Transform().Position().XY()).y));
    }
    static void UpdateMirrorAppearance(const MirrorInstance& mirror) {
        if (!mirror.Visual) return;
        const float in = SmoothStep(mirror.Elapsed / FadeInDuration),
                    out = SmoothStep((Duration - mirror.Elapsed) / FadeOutDuration);
        const float pulse = 0.5f + 0.5f * exact::Sin(2 * kPi * mirror.Elapsed / BreathPeriod);
        auto &line = mirror.Visual->Get<SpriteRenderer>(),
             &glow = mirror.Visual->Child(0).Get<SpriteRenderer>();
        for (SpriteRenderer* part : {&line, &glow})
            part->SetSize({part->Sprite()->Bounds().Size().x, 2 * HalfLength(mirror)});
        line.SetColor({1, 1, 1, BaseOpacity * std::min(in, out)});
        line.Transform().SetLocalScale(
            {((1 - in) * 0.08f * exact::Sin(kPi * in) + 0.65f + 0.35f * in) * (0.72f + 0.28f * out), 1, 1});
        glow.SetColor({0.9f, 0.97f, 1, (0.045f + 0.095f * pulse) * std::min(in, out)});
        glow.Transform().SetLocalScale({1.14f + 0.08f * pulse, 1.002f + 0.006f * pulse, 1});
    }
    void ProcessCrossingBullets(MirrorInstance& mirror) const {
        const BulletWorldDriver* driver = BulletWorldDriver::Current();
        if (!driver) return;
        const float halfLength = HalfLength(mirror), damageBonusFraction = std::max(0.0f, Value(0, 0.2f));
        // Splitting adds to the list.
        for (std::size_t i = 0, count = driver->ActiveBullets().size(); i < count; ++i) {
            BulletRuntime& bullet = *driver->ActiveBullets()[i];
            // The enemies' arrows gain nothing from it.
            if (!bullet.IsFlying() || bullet.Combat.Damage < 1 ||
                bullet.Collision.Layer == Layers::kEnemyBullet)
                continue;
            const Vector2 from = bullet.Motion.PrevPosition, to = bullet.Motion.Position;
            const float before = mirror.ToLocal(from).x, after = mirror.ToLocal(to).x;
            const bool crosses = std::abs(before - after) > 0.0001f && before * after <= 0;
            if (!crosses && !IsFiredFromWithin(mirror, bullet)) continue;
            const Vector2 crossing = crosses ? from + (to - from) * Clamp01(before / (before - after)) : from;
            const std::int64_t key = std::int64_t{bullet.Identity.Version} << 32 |
                                     static_cast<std::uint32_t>(bullet.Identity.InstanceId);
            if (std::abs(mirror.ToLocal(crossing).y) > halfLength || !mirror.ProcessedBullets.Add(key))
                continue;
            bullet.Combat.Damage = DamageIntMath::Multiply(bullet.Combat.Damage, 1 + damageBonusFraction);
            if (Bonds::IsActive(kBond))
                Split(bullet, crossing, Count(Bonds::GetAttributeValue(kBond, 0, 2), 1));
        }
    }
    // While she stands in the glass, her muzzle reaches out of it, and her shots begin beyond.
    static bool IsFiredFromWithin(const MirrorInstance& mirror, const BulletRuntime& bullet) {
        const BulletMotion& motion = bullet.Motion;
        const bool hasJustLeft =
            motion.TraveledDistance <= Distance(motion.PrevPosition, motion.Position) + 0.001f;
        const PlayerController* player = Helpers::MainPlayer();
        return hasJustLeft && player && bullet.Refs.StandPoint == UnitStandPoint::Player &&
               PrincessShots::IsWithinMuzzleReach(motion.PrevPosition) &&
               std::abs(mirror.ToLocal(player->VisualCenterPosition().XY()).x) <= BodyHalfWidth;
    }
    static void Split(BulletRuntime& bullet, Vector2 place, std::int32_t count) {
        if (count < 2 || bullet.HasFlag(BulletFlags::SplitLensDerived)) return;
        const BulletFlags flags =
            std::exchange(bullet.Identity.Flags, bullet.Identity.Flags | BulletFlags::SplitLensDerived);
        bullet.Motion.SplitLensLastPassDirection = bullet.Motion.Direction;
        bool hasSplit = false;
        for (std::int32_t i = 1; i < count; ++i) {
            const float degrees = (static_cast<float>(i) - static_cast<float>(count - 1) / 2) * kSplitDegrees;
            const Vector3 direction = Quaternion::FromZ(degrees) * Vector3{bullet.Motion.Direction, 0};
            if (BulletWorldDriver::TrySpawnDerived(&bullet, direction.XY(), {place, bullet.Visual.WorldZ},
                                                   bullet.Combat.Damage))
                hasSplit = true;
        }
        if (!hasSplit) bullet.Identity.Flags = flags;
    }
    void ClearMirrors() { DestroyMirrors(0); }
    void DestroyMirrors(float leastAge) {
        std::erase_if(mirrors, [&](const MirrorInstance& mirror) {
            if (mirror.Elapsed >= leastAge && mirror.Visual) World::Current().Destroy(*mirror.Visual);
            return mirror.Elapsed >= leastAge;
        });
    }

    std::vector<MirrorInstance> mirrors;
    SkillListeners listeners;
};
REGISTER_SKILL(Skill_PrismRail);

}  // namespace
}  // namespace game::skill_kit
