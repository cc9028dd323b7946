// The bonds that leave lava and acid on the ground, or change how long it stays.

#include "core/pools/object_pool.h"
#include "engine/base/exact_math.h"
#include "engine/base/random.h"
#include "engine/render/sprite_renderer.h"
#include "field/bullets/bullet_runtime.h"
#include "field/bullets/bullet_world.h"
#include "field/bullets/bullet_world_driver.h"
#include "skills/bonds/bond_kit.h"
#include "skills/bonds/skill_bond_visual_effects.h"
#include "skills/lava_ground_bullet_utility.h"

#include <numbers>

namespace game {

using namespace skill_kit;

namespace {

// Changes how long ground bullets last and how they look, through effect objects attached to them.
// Molten Collapse spawns a ring of lava and Acid Flood lengthens acid; both swap the time limit
// for a count of finished combats. Scorch Track sets its lava closer together and draws each piece
// in layers. Its effects stay in a shared list from spawn to end, so that clearing the bond can
// end the bullets and return their layers to the pool.
constexpr Bond kMoltenCollapse{"B_MoltenCollapse"}, kScorchTrack{"B_ScorchTrack"}, kAcidFlood{"B_AcidFlood"};
constexpr float MoltenCollapseLavaSpreadRadius = 1.5f, ScorchTrackLavaSpacing = 0.6f;
// Three renderers, and the bullet's own picture on top.
constexpr std::int32_t ScorchTrackVisualLayerCount = 4, kTopLayer = ScorchTrackVisualLayerCount - 1;
// So long that the time limit plays no part; CombatRoundLifetimeEffect has to end the bullet.
constexpr float kEndless = std::numeric_limits<float>::max();

// Ends its bullet when it has seen the end of this many combats.
class CombatRoundLifetimeEffect final : public IBulletRuntimeEffect, public IBulletRuntimeTickEffect {
public:
    // With `hasSeenCombat` a bullet that appears outside a combat counts that as the end of one.
    CombatRoundLifetimeEffect(std::int32_t rounds, bool hasSeenCombat)
        : remainingRounds(std::max(1, rounds)), observedCombat(hasSeenCombat || Helpers::IsInCombat()) {}

    void OnTick(BulletRuntime& bullet, float, BulletWorld& world) override {
        const bool isInCombat = Helpers::IsInCombat();
        // The exchange stores this tick's state and yields the last one, so only the step from
        // combat to no combat counts. With 2 rounds the first such step leaves 1 and the second
        // ends the bullet.
        if (std::exchange(observedCombat, isInCombat) && !isInCombat && --remainingRounds <= 0 &&
            bullet.IsFlying())
            world.MarkPendingEnd(bullet, BulletEndReason::LifeExpired, nullptr, nullptr,
                                 bullet.WorldPosition());
    }

private:
    std::int32_t remainingRounds;
    bool observedCombat;
};

class ScorchTrackLavaRuntimeEffect;
// Shares ownership of the effects; OnSpawn adds them and OnEnd takes them out.
std::vector<std::shared_ptr<ScorchTrackLavaRuntimeEffect>> scorchTrackLavaEffects;

// Draws a piece of lava in layers, turned along the trail, so that neighbours melt into one track.
class ScorchTrackLavaRuntimeEffect final : public IBulletRuntimeEffect,
                                           public std::enable_shared_from_this<ScorchTrackLavaRuntimeEffect> {
public:
    explicit ScorchTrackLavaRuntimeEffect(Vector2 direction) : trailDirection(direction) {}

    void OnSpawn(BulletRuntime& bullet, BulletWorld&) override {
        Bullet = &bullet;
        // The layers are scaled once, so a bullet that kept growing would no longer match them.
        bullet.ScaleGrowth = {};
        const std::span<const Ref<Sprite>> sprites = Bonds::GetRuntimeEffectSprites(kScorchTrack.id);
        // With fewer than four sprites, or an empty one among them, the bullet keeps its own
        // picture and gets no layers. It still joins the list, so clearing reaches it.
        if (TryConfigureScorchTrackVisual(bullet.Visual, sprites)) ShowLayers(bullet, sprites);
        scorchTrackLavaEffects.push_back(shared_from_this());
    }
    void OnEnd(BulletRuntime&, const BulletEndContext&, BulletWorld&) override {
        Deactivate();
        // Finds nothing when ClearScorchTrackStates has already emptied the list, which does no
        // harm.
        std::erase(scorchTrackLavaEffects, shared_from_this());
    }
    void RequestEndAndDeactivate() {
        // Must come before Deactivate, which drops the reference to the bullet.
        if (Bullet && Bullet->IsFlying()) BulletWorldDriver::RequestEnd(Bullet.Get());
        Deactivate();
    }

private:
    bool TryConfigureScorchTrackVisual(BulletVisual& visual, std::span<const Ref<Sprite>> sprites) const {
        if (std::ssize(sprites) < ScorchTrackVisualLayerCount ||
            !std::ranges::all_of(sprites.first(ScorchTrackVisualLayerCount),
                                 [](const auto& s) { return bool(s); }))
            return false;
        visual.LocalRotation = visual.LocalRotation * Quaternion::FromZ(DegreesOf(trailDirection));
        // A scale of almost zero would leave nothing to see, so it is replaced by full size.
        if (visual.LocalScale.SquaredLength() < 1e-10f) visual.LocalScale = Vector3::One();
        // Random mirroring makes repeats of the same picture less plain. It is done before
        // ShowLayers reads the scale, so all layers flip together.
        if (Rolls(0.5f)) visual.LocalScale.x = -visual.LocalScale.x;
        if (Rolls(0.5f)) visual.LocalScale.y = -visual.LocalScale.y;
        visual.Sprite = sprites[kTopLayer];
        visual.SpriteId = visual.Sprite->InstanceId();
        visual.Size = sprites[0]->Bounds().Size().XY();
        visual.Width = std::max(visual.Size.x, visual.Size.y);
        // Makes room for the layers below: from an order of 10 the bullet's picture goes to 13,
        // and ShowLayers gives the others 10, 11 and 12.
        visual.SortingOrder += kTopLayer;
        return true;
    }
    // Lava does not move, so once is enough.
    void ShowLayers(const BulletRuntime& bullet, std::span<const Ref<Sprite>> sprites) {
        const BulletVisual& visual = bullet.Visual;
        const Quaternion turn = Quaternion::FromZ(visual.Rotation);
        // The pooled object is placed in world space, so the root scale and rotation of the bullet
        // are worked in by hand, scale first.
        const auto scaled = [&](Vector3 v) {
            return Vector3{v.x * visual.RootScale.x, v.y * visual.RootScale.y, v.z * visual.RootScale.z};
        };
        const Ref<SceneObject> layers = Load<SceneObject>("Prefabs/Effect/SkillBond/ScorchTrackLavaLayers");
        layerVisuals = ObjectPool::Instance()->GetObject(
            layers.Get(), bullet.WorldPosition() + turn * scaled(visual.LocalPosition),
            turn * visual.LocalRotation, true);
        if (!layerVisuals) return;
        layerVisuals->Transform().SetLocalScale(scaled(visual.LocalScale));
        for (std::int32_t i = 0; i < kTopLayer; ++i) {
            // The prefab needs at least three children, each with a SpriteRenderer, in order from
            // the lowest layer up.
            auto& renderer = layerVisuals->Child(i).Get<SpriteRenderer>();
            renderer.SetSprite(sprites[static_cast<std::size_t>(i)].Get());
            renderer.SetColor(visual.Color);
            renderer.SetSortingLayer(visual.SortingLayerId);
            renderer.SetSortingOrder(visual.SortingOrder + i - kTopLayer);
        }
    }
    // Can run twice for one piece, on request and again in OnEnd; the exchange makes sure the
    // layers go back to the pool just once.
    void Deactivate() {
        Bullet = nullptr;
        ObjectPool* pool = ObjectPool::TryGetExisting();
        if (const Ref<SceneObject> layers = std::exchange(layerVisuals, nullptr); layers && pool)
            pool->PushObject(layers.Get());
    }

    Ref<BulletRuntime> Bullet;
    Vector2 trailDirection;
    Ref<SceneObject> layerVisuals;
};

class SkillBond_ScorchTrack final : public SkillBondRuntime {
public:
    using SkillBondRuntime::SkillBondRuntime;
    void Cleanup() override { BondEffects::ClearScorchTrackStates(); }
};
REGISTER_SKILL_BOND(SkillBond_ScorchTrack);

}  // namespace

void SkillBondCombatEffects::OnGravityGrenadeExploded(Vector3 position, PlayerController* player) {
    if (!player || !Helpers::IsInCombat() || !kMoltenCollapse) return;
    SkillBondVisualEffects::PlayMoltenCollapse(position);
    const std::int32_t count = kMoltenCollapse.Whole(0, 3), combats = kMoltenCollapse.Whole(1, 1);
    // A random start turns the whole ring, and the pieces are spaced evenly on it: three lie 120
    // degrees apart. A single piece lands on the explosion itself.
    const float first = Random::Shared().Unit();
    for (std::int32_t i = 0; i < count && combats > 0; ++i) {
        const float angle =
            (first + static_cast<float>(i) / static_cast<float>(count)) * 2 * std::numbers::pi_v<float>;
        const float spread = count > 1 ? MoltenCollapseLavaSpreadRadius : 0;
        // Each piece needs its own counter. With a shared one, the first bullet to tick would use
        // up the end of the combat and the others would miss it.
        const BulletEffectPtr lifetime[] = {std::make_shared<CombatRoundLifetimeEffect>(combats, false)};
        LavaGroundBulletUtility::SpawnPrincessLava(
            *player, position + Vector3{exact::Cos(angle), exact::Sin(angle), 0} * spread, kEndless,
            lifetime);
    }
}

float SkillBondCombatEffects::ResolveScorchTrackLavaSpacing(float normalSpacing) {
    // A spacing of 1 becomes 0.6, 0.4 stays, and 0.05 is raised to 0.1.
    return kScorchTrack ? Clamp(normalSpacing, 0.1f, ScorchTrackLavaSpacing) : normalSpacing;
}

SkillBondCombatEffects::BulletEffects SkillBondCombatEffects::CreateScorchTrackLavaEffects(
    Vector2 trailDirection) {
    if (!kScorchTrack) return {};
    return {std::make_shared<ScorchTrackLavaRuntimeEffect>(trailDirection)};
}

void SkillBondCombatEffects::ClearScorchTrackStates() {
    // The list is taken out before the loop, because OnEnd erases from it and could otherwise
    // upset the iteration.
    for (const auto& effect : std::exchange(scorchTrackLavaEffects, {})) effect->RequestEndAndDeactivate();
}

float SkillBondCombatEffects::ResolveAcidFloodDuration(float defaultDuration) {
    // Belongs with CreateAcidFloodLifetimeEffects; without that effect the acid would have nothing
    // here to end it.
    return kAcidFlood ? kEndless : defaultDuration;
}

SkillBondCombatEffects::BulletEffects SkillBondCombatEffects::CreateAcidFloodLifetimeEffects() {
    if (!kAcidFlood) return {};
    // Acid laid during a combat goes when that combat ends; laid outside one, it goes on its first
    // tick there.
    return {std::make_shared<CombatRoundLifetimeEffect>(1, true)};
}

}  // namespace game
