#include "skills/focus_lens_temporary_controller.h"

#include "catalog/black_board/game_black_board.h"
#include "catalog/records/gene_data.h"
#include "core/logging/game_log.h"
#include "core/tables/table_row_parser.h"
#include "engine/base/format.h"
#include "engine/base/numbers.h"
#include "engine/content/assets.h"
#include "engine/content/instantiate.h"
#include "engine/registry/register.h"
#include "engine/render/material.h"
#include "engine/render/sprite_renderer.h"
#include "field/bullets/bullet_collision_relays.h"
#include "run/loop/level_manager.h"

namespace game {

REGISTER_TYPE(FocusLensTemporaryController)
    .Field("spriteRenderer", &FocusLensTemporaryController::spriteRenderer)
    .Field("spawnFadeDuration", &FocusLensTemporaryController::spawnFadeDuration)
    .Field("exitFadeDuration", &FocusLensTemporaryController::exitFadeDuration);

namespace {

constexpr float MinDuration = 0.1f, MinFadeDuration = 0.05f;
constexpr float SpawnScaleOvershoot = 1.08f, ExitScaleTarget = 0.9f, GhostAlphaFactor = 0.35f;
constexpr std::int32_t DefaultSortingOrder = 1;
constexpr float SpawnGhostOffsetX = -0.06f, SpawnGhostOffsetY = 0.08f;
constexpr std::string_view HologramMaterialResourcePath = "Materials/M_Hologram";

constexpr std::pair<const char*, float> kHologramValues[] = {{"_Outline", 0},
                                                             {"_OutlineWidth", 0},
                                                             {"_OutlineAlpha", 0},
                                                             {"_Overlay", 0},
                                                             {"_OverlayAmount", 0},
                                                             {"_HologramBlend", 1},
                                                             {"_HologramStripesAmount", 0.06f},
                                                             {"_HologramStripesSpeed", 4.5f},
                                                             {"_DistortAmount", 0.16f},
                                                             {"_WarpStrength", 0.012f},
                                                             {"_Glow", 2.4f},
                                                             {"_GlowGlobal", 0.65f}};
constexpr Color kStripeColor{0.22f, 0.95f, 1, 1};

// A picture of light: it wavers sideways, and bright stripes climb through it.
constexpr const char* kHologramFragment = R"(
vec4 Shade() {
    float waver = sin(vWorld.y * 24.0 + uTime * 7.0) * _WarpStrength * _DistortAmount;
    vec4 c = texture(_MainTex, vUv0.xy + vec2(waver, 0.0));
    float place = (vWorld.y - uTime * _HologramStripesSpeed * 0.05) / max(_HologramStripesAmount, 0.001);
    float stripe = pow(0.5 + 0.5 * sin(place * 3.1416), 3.0);
    vec3 own = c.rgb / max(c.a, 0.001);
    vec3 light = _HologramStripeColor.rgb * (0.35 + dot(own, vec3(0.3, 0.59, 0.11)) * _GlowGlobal) + stripe * _Glow * 0.15;
    float cover = mix(1.0, 0.6 + 0.4 * stripe, _HologramBlend);
    return vec4(min(mix(own, light, _HologramBlend), 1.0), 1.0) * c.a * cover * vTint.a;
}
)";

REGISTER_SHADER({.name = "Custom/Hologram",
                 .properties = {{"_MainTex", Ref<Texture>()},
                                {"_HologramBlend", 0.0f},
                                {"_HologramStripesAmount", 0.1f},
                                {"_HologramStripesSpeed", 1.0f},
                                {"_HologramStripeColor", Color::White()},
                                {"_DistortAmount", 0.0f},
                                {"_WarpStrength", 0.0f},
                                {"_Glow", 0.0f},
                                {"_GlowGlobal", 1.0f}},
                 .fragment = kHologramFragment});

}  // namespace

SceneObject* FocusLensTemporaryController::SpawnTemporaryLens(std::string_view skillClass, Vector2 position,
                                                              float duration, float damageBonusPercent) {
    constexpr std::string_view kTemplate = "Prefabs/Skills/FocusLensTemporary";
    constexpr float FadeInDuration = 0.35f, FadeOutDuration = 0.28f;
    const Ref<SceneObject> model = Load<SceneObject>(kTemplate);
    if (!model) {
        GameLog::LogError(Format("[{0}] 找不到临时镜片预制体: {1}", skillClass, kTemplate));
        return nullptr;
    }
    if (!model->TryGet<FocusLensTemporaryController>()) {
        GameLog::LogError(Format("[{0}] 临时镜片预制体缺少 FocusLensTemporaryController。", skillClass));
        return nullptr;
    }
    SceneObject& lens = Instantiate(*model, Placement{.position = Vector3(position, 0)});
    lens.Get<FocusLensTemporaryController>().Initialize(duration, FadeInDuration, FadeOutDuration,
                                                        damageBonusPercent);
    return &lens;
}

float FocusLensTemporaryController::ResolveDamageBonusPercent() {
    constexpr float DefaultDamageBonusPercent = 30;
    const Ref<GeneDataSO>* gene = GameBlackBoard::GenesSO.Find("P_FocusLens");
    const std::vector<TableValue> values = TableRowParser::ParseMechData(gene ? (*gene)->MechParams : "");
    float percent = 0;
    return !values.empty() && values[0].TryToFloat(percent) ? percent : DefaultDamageBonusPercent;
}

void FocusLensTemporaryController::OnCreate() {
    levelState_ = LevelManager::OnSwitchLevelState.Subscribe([this](LevelState state) {
        if (state != LevelState::Combat) World().Destroy(Object());
    });
}

void FocusLensTemporaryController::PrepareVisuals() {
    if (!spriteRenderer->AssignedMaterial())
        spriteRenderer->SetSharedMaterial(Load<Material>(HologramMaterialResourcePath));
    Material& material = spriteRenderer->OwnMaterial();
    for (const auto& [name, value] : kHologramValues)
        if (const PropertyId id = PropertyIdOf(name); material.Has(id)) material.SetFloat(id, value);
    if (const PropertyId id = PropertyIdOf("_HologramStripeColor"); material.Has(id))
        material.SetColor(id, kStripeColor);
}

void FocusLensTemporaryController::Initialize(float duration, float fadeIn, float, float damageBonusPercent) {
    PrepareVisuals();
    if (auto* relay = TryGet<FocusLensCollisionRelay>())
        relay->Initialize(damageBonusPercent);
    else
        GameLog::LogError("[FocusLensTemporaryController] 缺少 FocusLensCollisionRelay。");
    const Vector3 position = Transform().Position();
    stackKey = Vector2Int{RoundToInt(position.x * 100), RoundToInt(position.y * 100)};
    RefreshStack(*stackKey);
    PlaySpawnAnimation(std::max(MinFadeDuration, fadeIn));
    const float stay = std::max(MinDuration, duration) - std::max(MinFadeDuration, exitFadeDuration);
    DelayedCall(*this, "FadeOut", std::max(0.0f, stay), [this] { BeginFadeOut(); });
}

// The newest lens lies on top, and each applies its bonus as often as there are lenses.
void FocusLensTemporaryController::RefreshStack(Vector2Int key) const {
    std::vector<FocusLensTemporaryController*> members = World().FindAll<FocusLensTemporaryController>();
    std::erase_if(members, [&](const FocusLensTemporaryController* lens) { return lens->stackKey != key; });
    std::ranges::sort(members, {}, &Tracked::InstanceId);
    for (std::int32_t order = DefaultSortingOrder; FocusLensTemporaryController * lens : members) {
        if (auto* relay = lens->TryGet<FocusLensCollisionRelay>())
            relay->SetStackCount(static_cast<std::int32_t>(members.size()));
        lens->spriteRenderer->SetSortingOrder(order++);
    }
}

void FocusLensTemporaryController::LeaveStack() {
    if (const std::optional<Vector2Int> key = std::exchange(stackKey, std::nullopt)) RefreshStack(*key);
}

void FocusLensTemporaryController::PlaySpawnAnimation(float seconds) {
    ShowAfterImage();
    Transform().SetLocalScale(Vector3::One() * 0.78f);
    Transform().SetLocalAngle(-8);
    spriteRenderer->SetColor(spriteRenderer->Color().WithAlpha(0));
    spawnSequence =
        Sequence()
            .Append(FadeTo(*spriteRenderer, 1, seconds).SetEase(Ease::OutSine))
            .Join(ScaleTo(Transform(), SpawnScaleOvershoot, 0.7 * seconds).SetEase(Ease::OutCubic))
            .Join(LocalTurnTo(Transform(), 0, seconds).SetEase(Ease::OutSine))
            .Append(ScaleTo(Transform(), 1.0f, 0.45 * seconds).SetEase(Ease::OutQuad));
    spawnSequence.LinkTo(Object());
}

void FocusLensTemporaryController::ShowAfterImage() {
    SceneObject& ghost = Instantiate(spriteRenderer->Object(), Object());
    ghost.SetName("LensGhost");
    auto& picture = ghost.Get<SpriteRenderer>();
    picture.SetSharedMaterial(spriteRenderer->SharedMaterial());
    picture.SetSortingOrder(spriteRenderer->SortingOrder() - 1);
    picture.SetColor(picture.Color().WithAlpha(GhostAlphaFactor));
    ghost.Transform().SetLocalPosition({SpawnGhostOffsetX, SpawnGhostOffsetY, 0});
    ghost.Transform().SetLocalScale(Vector3::One() * 0.94f);
    LocalMoveTo(ghost.Transform(), {}, spawnFadeDuration).SetEase(Ease::OutSine);
    FadeTo(picture, 0, spawnFadeDuration).SetEase(Ease::OutQuad).OnComplete([&ghost, this] {
        World().Destroy(ghost);
    });
}

void FocusLensTemporaryController::BeginFadeOut() {
    LeaveStack();
    spawnSequence.Kill();
    const float seconds = std::max(MinFadeDuration, exitFadeDuration);
    ScaleTo(Transform(), ExitScaleTarget, seconds).SetEase(Ease::InQuad);
    LocalTurnTo(Transform(), 6, seconds).SetEase(Ease::InSine);
    FadeTo(*spriteRenderer, 0, seconds).SetEase(Ease::InSine).OnComplete([this] {
        World().Destroy(Object());
    });
}

}  // namespace game
