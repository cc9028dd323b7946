/*
 * Draws a coating over its unit and keeps a ghost-coated unit out of reach. Each tick looks for
 * the unit's current picture, builds a new overlay when that picture has changed, and copies
 * sprite, sorting, colour and wear onto it, so the owner must go on calling Tick. The ghost body
 * needs no ticks: it enters the unit in the detectors' static ghost list and lets level state
 * events switch its collider. Both have to be ended with Dispose.
 */
#include "mechanics/links/coating_companions.h"

#include "engine/base/numbers.h"
#include "engine/content/assets.h"
#include "engine/render/material.h"
#include "engine/render/shader.h"
#include "engine/render/sprite_renderer.h"
#include "engine/tween/tween.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/detect_target_comp_base.h"
#include "field/entities/field_item.h"
#include "field/entities/tower_base.h"
#include "field/entities/unit_damage_mask_utility.h"
#include "field/physics2d/light_composite_collider.h"
#include "run/loop/level_manager.h"
#include "run/waves/spawn_manager.h"

namespace game {

namespace {

// All coatings share one shader. The picture takes on the tint; a pattern of the material's choice runs over
// it in the gleam's colour.
constexpr const char* kCoatingFragment = R"(
vec4 Shade() {
    vec4 c = ShadeSprite();
    float light = dot(c.rgb, vec3(0.3, 0.59, 0.11)) / max(c.a, 0.001);
    float slant = vWorld.x * 0.7 + vWorld.y * 0.5;
    vec3 rainbow = 0.6 + 0.4 * cos(6.2832 * (slant * 0.8 - uTime * 0.35 + vec3(0.0, 0.33, 0.67)));
    vec3 tint = mix(_TintColor.rgb, rainbow, _Rainbow);
    vec3 color = mix(c.rgb / max(c.a, 0.001), tint * (0.25 + light) * _Brightness, _TintAmount * smoothstep(0.12, 0.3, light));

    float sweep = 1.0 - smoothstep(0.0, 0.1, abs(vUv1.x * 0.7 + vUv1.y * 0.3 - (_ShineLocation * 2.0 - 0.5)));
    float bands = pow(0.5 + 0.5 * sin(slant * 5.0 - uTime * 2.5), 8.0);
    float lines = pow(0.5 + 0.5 * sin(vWorld.y * 50.0 - uTime * 5.0), 3.0);
    float veins = 1.0 - smoothstep(0.0, 0.05, abs(Noise(vWorld * 4.0 + vec2(uTime * 1.3, -uTime)) - 0.5));
    vec2 cell = floor(vWorld * 4.0), inCell = abs(fract(vWorld * 4.0) - 0.5);
    float twinkle = max(sin(uTime * 2.5 + Hash(cell) * 40.0), 0.0);
    float sparks = 1.0 - smoothstep(0.0, 0.15, sqrt(inCell.x) + sqrt(inCell.y) - twinkle * twinkle * 0.6 + 0.05);
    float gleam = sweep * _Sweep + bands * _Bands + lines * _Lines + veins * _Veins + sparks * _Sparks;
    return vec4(mix(color, _GleamColor.rgb, clamp(gleam, 0.0, 1.0)), 1.0) * c.a * _AlphaMultiplier;
}
)";

// The five pattern weights start at 0, which makes the gleam 0 and leaves only the tint, so a
// material shows a pattern only if it raises a weight.
REGISTER_SHADER(WithSpriteEffects({.name = "Custom/Coating",
                                   .properties = {{"_TintColor", Color::White()},
                                                  {"_TintAmount", 0.6f},
                                                  {"_Brightness", 1.0f},
                                                  {"_AlphaMultiplier", 1.0f},
                                                  {"_Rainbow", 0.0f},
                                                  {"_GleamColor", Color::White()},
                                                  {"_ShineLocation", 0.0f},
                                                  {"_Sweep", 0.0f},
                                                  {"_Bands", 0.0f},
                                                  {"_Lines", 0.0f},
                                                  {"_Veins", 0.0f},
                                                  {"_Sparks", 0.0f}},
                                   .fragment = kCoatingFragment}));

// The laser coating has none: it is only a red film.
constexpr std::pair<std::string_view, std::string_view> kMaterials[] = {
    {"P_ChromaCoating", "M_RainbowOutline"},  {"P_GildedCoating", "M_GoldenCoating"},
    {"P_GlassCoating", "M_Hologram"},         {"P_LegendCoating", "M_Legendary"},
    {"P_DiamondCoating", "M_DiamondShining"}, {"P_RegenCoating", "M_GreenOutline"},
    {"P_AlloyCoating", "M_MetalShine"},       {"P_KineticCoating", "M_EnergyCoating"},
    {"P_GhostCoating", "M_GhostCoating"}};
constexpr Color kLaserTint{1, 0.2f, 0.2f, 0.25f};
// The share of the overlay that is gone at no health.
constexpr float kWear = 0.65f;
constexpr double kFadeSeconds = 0.3;

const PropertyId kMaskIntensity = PropertyIdOf(UnitDamageMaskUtility::MaskIntensityProperty);
const PropertyId kShineLocation = PropertyIdOf("_ShineLocation");

}  // namespace

// ---- the overlay

CoatingOverlayView::CoatingOverlayView(SceneObject& owner, std::string_view coatingId)
    : owner_(owner), tower_(owner.TryGet<TowerBase>()), damageable_(owner.TryGet<IDamageable>()) {
    for (const auto& [id, material] : kMaterials)
        if (id == coatingId) material_ = Load<Material>(std::string("Materials/").append(material));
    if (coatingId == "P_LaserCoating") color_ = kLaserTint;
    if (coatingId == "P_AlloyCoating") shine_ = 0;
    // Last, because it builds the overlay at once from the material and colour chosen above.
    Tick(0);
}

// Takes the old overlay away before it makes one, so a null picture just removes it. A Tick after
// that would find the picture again and bring the overlay back.
void CoatingOverlayView::LieOn(SpriteRenderer* picture) {
    if (overlay_) overlay_->World().Destroy(overlay_->Object());
    overlay_ = nullptr;
    // Kept even if the template does not load, so that Tick does not try again each frame.
    main_ = picture;
    const Ref<SceneObject> overlayTemplate = Load<SceneObject>("Prefabs/CoatingOverlay");
    if (!main_ || !overlayTemplate) return;
    overlay_ = Instantiate(*overlayTemplate, main_->Object()).Get<SpriteRenderer>();
    overlay_->Transform().SetLocalPosition({0, 0, -0.001f});
    if (material_) overlay_->SetSharedMaterial(material_);
}

void CoatingOverlayView::Tick(float seconds) {
    if (!owner_) return;
    // A guard's own picture is the empty base under it.
    SpriteRenderer* seen = tower_ ? tower_->BodyVisualRenderer() : main_.Get();
    if (!seen) seen = owner_->TryGetBelow<SpriteRenderer>();
    if (seen != main_.Get()) LieOn(seen);
    if (!main_ || !overlay_) return;
    overlay_->SetEnabled(main_->IsEnabled());
    overlay_->SetSprite(main_->Sprite());
    overlay_->SetFlipX(main_->FlipX());
    overlay_->SetFlipY(main_->FlipY());
    overlay_->SetSortingLayer(main_->SortingLayer());
    overlay_->SetSortingOrder(main_->SortingOrder());
    // Without a positive maximum the unit counts as unhurt, which also avoids dividing by zero.
    // With 30 of 120 health, 0.75 is missing.
    const std::int32_t most = damageable_ ? damageable_->MaxHp() : 0;
    const float missing =
        most > 0 ? Clamp01(1 - static_cast<float>(damageable_->Hp()) / static_cast<float>(most)) : 0;
    const Color& light = main_->Color();
    // At 0.75 missing the alpha factor is 1 - 0.65 * 0.75 = 0.5125. The picture's own colour
    // multiplies in, so a unit that is tinted or faded takes its coating along.
    overlay_->SetColor({color_.r * light.r, color_.g * light.g, color_.b * light.b,
                        (1 - kWear * missing) * color_.a * light.a});
    overlay_->OwnMaterial().SetFloat(kMaskIntensity, missing);
    if (!shine_) return;
    // Wraps around once a second: 0.98 + 0.05 gives 0.03.
    shine_ = Repeat(*shine_ + seconds, 1);
    overlay_->OwnMaterial().SetFloat(kShineLocation, *shine_);
}

// Letting go of the overlay first makes a second call do nothing, and keeps Tick off the picture
// that is fading.
void CoatingOverlayView::Dispose() {
    const Ref<SpriteRenderer> overlay = std::exchange(overlay_, nullptr);
    if (!overlay) return;
    Color clear = overlay->Color();
    clear.a = 0;
    // The callback holds its own reference and not the view, which may be gone before the fade
    // ends. The overlay may be gone too, if its unit was destroyed.
    ColorTo(*overlay, clear, kFadeSeconds).OnComplete([overlay] {
        if (overlay) overlay->World().Destroy(overlay->Object());
    });
}

// ---- the ghost

CoatingGhostBody::CoatingGhostBody(SceneObject& owner)
    : owner_(owner), originallyGhosted_(DetectTargetCompBase::IsGhosted(&owner)) {
    // Whether the unit was a ghost already had to be read before this, or its own entry could be
    // taken for an older one.
    DetectTargetCompBase::GhostedUnits.Add(owner_);
    // What it does may cost it health.
    if (auto* unit = owner.TryGet<FieldItem>())
        events_ += unit->OnCombatDamageBefore.Subscribe(
            this, [this](DamageInfo& hit) { return hit.sourceObj == owner_; });
    events_ += LevelManager::OnSwitchLevelState.Subscribe(
        this, [this](LevelState state) { SetGhost(state == LevelState::Combat); });
    // No switch event comes for a state that has already begun, so a coating put on in combat
    // needs this call.
    SetGhost(LevelManager::CurrentState() == LevelState::Combat);

    const SpawnManager* spawns = SpawnManager::TryGetExisting();
    if (!spawns) return;
    // An enemy may have picked the unit as a target before it became a ghost, so it is struck off
    // the detectors by hand.
    for (const Ref<EnemyBase>& enemy : spawns->EnemyList())
        if (enemy)
            for (DetectTargetCompBase* detector : enemy->Object().GetAllBelow<DetectTargetCompBase>(true))
                detector->RemoveTarget(&owner);
}

void CoatingGhostBody::SetGhost(bool isGhost) {
    auto* body = owner_ ? owner_->TryGet<LightCompositeCollider2D>() : nullptr;
    if (body) body->SetTrigger(isGhost);
}

// The subscriptions go first, so that a change of level state cannot turn the trigger on again. A
// unit that was a ghost before the coating stays in the list.
void CoatingGhostBody::Dispose() {
    events_.Clear();
    if (originallyGhosted_) return;
    SetGhost(false);
    DetectTargetCompBase::GhostedUnits.Remove(owner_);
}

}  // namespace game
