#include "field/maps/gameplay_map_theme_controller.h"

#include "catalog/black_board/game_black_board.h"
#include "engine/base/text.h"
#include "engine/content/instantiate.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/render/camera.h"
#include "engine/render/particle_system.h"
#include "engine/render/post_volume.h"
#include "engine/render/sprite_renderer.h"
#include "field/grid/grid_map_manager.h"
#include "field/maps/day_night_transition.h"
#include "field/maps/map_atmosphere.h"
#include "field/maps/procedural_snow_weather.h"
#include "field/maps/special_terrain_tiles.h"
#include "field/obstacles/unlock_chunk_unit.h"
#include "mechanics/links/link_manager.h"
#include "run/waves/spawn_manager.h"
#include "save/save_manager.h"

namespace game {

REGISTER_TYPE(GameplayMapTheme)
    .Field("mapId", &GameplayMapTheme::mapId)
    .Field("displayName", &GameplayMapTheme::displayName)
    .Field("environmentPrefab", &GameplayMapTheme::environmentPrefab)
    .Field("gridSprites", &GameplayMapTheme::gridSprites)
    .Field("allowHorizontalTileFlip", &GameplayMapTheme::allowHorizontalTileFlip)
    .Field("specialTileSprite", &GameplayMapTheme::specialTileSprite)
    .Field("mirageTileSprites", &GameplayMapTheme::mirageTileSprites)
    .Field("unlockChunkSprite", &GameplayMapTheme::unlockChunkSprite)
    .Field("unlockChunkCanChooseSprite", &GameplayMapTheme::unlockChunkCanChooseSprite)
    .Field("unlockChunkCanChooseHighlightSprite", &GameplayMapTheme::unlockChunkCanChooseHighlightSprite)
    .Field("unlockChunkParticleTexture", &GameplayMapTheme::unlockChunkParticleTexture)
    .Field("backgroundColor", &GameplayMapTheme::backgroundColor)
    .Field("lightTint", &GameplayMapTheme::lightTint)
    .Field("lightIntensityMultiplier", &GameplayMapTheme::lightIntensityMultiplier)
    .Field("hideOriginalLightShafts", &GameplayMapTheme::hideOriginalLightShafts)
    .Field("volumeProfile", &GameplayMapTheme::volumeProfile)
    .Field("volumePriority", &GameplayMapTheme::volumePriority);
REGISTER_TYPE(GameplayMapThemeController)
    .Field("originalEnvironment", &GameplayMapThemeController::originalEnvironment)
    .Field("originalLightShaftRoots", &GameplayMapThemeController::originalLightShaftRoots)
    .Field("backgroundCamera", &GameplayMapThemeController::backgroundCamera)
    .Field("originalUnlockChunkSprite", &GameplayMapThemeController::originalUnlockChunkSprite)
    .Field("availableMaps", &GameplayMapThemeController::availableMaps);
MAY_STAY_EMPTY(GameplayMapThemeController, "backgroundCamera", "originalLightShaftRoots");

namespace {

// Looks random, and is the same in every run.
bool IsMirrored(std::uint32_t tileIndex) {
    return (tileIndex + 1) * 2654435761u >> 31 != 0;
}

}  // namespace

bool GameplayMapTheme::IsValid(std::string& reason) const {
    reason.clear();
    if (Trim(mapId).empty() || !environmentPrefab)
        reason = "地图 ID 或环境预制体未配置";
    else if (gridSprites.size() != 2 || !gridSprites[0] || !gridSprites[1])
        reason = "需要配置两张 Grid 图片";
    return reason.empty();
}

void GameplayMapThemeController::OnCreate() {
    Singleton::OnCreate();
    // Before the special tiles, which must find the map applied.
    GridMapManager::OnGridMapInitialized.Add(this, &GameplayMapThemeController::OnGridMapInitialized);
    SpecialTerrainTiles::AddAllKindsTo(Object());
}

void GameplayMapThemeController::OnStart() {
    if (auto* dayNight = DayNightTransition::TryGetExisting())
        dayNight->SetForestNightParticlesEnabled(!currentTheme_);
    OnGridMapInitialized();
}

void GameplayMapThemeController::OnDestroy() {
    GridMapManager::OnGridMapInitialized.Remove(this, &GameplayMapThemeController::OnGridMapInitialized);
    if (!currentTheme_ || !originalEnvironment) return;
    currentTheme_ = nullptr;
    if (environmentInstance) World().Destroy(*environmentInstance);
    ShowCurrentTheme(true);
}

void GameplayMapThemeController::OnGridMapInitialized() {
    const GridMapManager* board = GridMapManager::TryGetExisting();
    if (!board || !board->gridTilesMap || board->Object().Scene() != Object().Scene()) return;
    // A continued run brings its own map.
    if (!std::exchange(initialSelectionApplied, true) && !SaveManager::IsRunBeingRestored()) {
        const GameBlackBoard* choices = GameBlackBoard::TryGetExisting();
        ApplyMap(choices ? choices->SelectedGameplayMapId() : OriginalMapId);
    }
    RefreshMapVisuals();
}

std::string GameplayMapThemeController::CurrentMapId() const {
    return currentTheme_ ? currentTheme_->mapId : std::string(OriginalMapId);
}

bool GameplayMapThemeController::ApplyMap(std::string_view mapId) {
    if (EqualsIgnoringCase(mapId, OriginalMapId)) return ApplyTheme(nullptr);
    for (const Ref<GameplayMapTheme>& theme : availableMaps)
        if (theme && EqualsIgnoringCase(theme->mapId, mapId)) return ApplyTheme(theme.Get());
    GameLog::LogWarning("[MapTheme] 未配置地图：" + std::string(mapId));
    return false;
}

bool GameplayMapThemeController::ApplyTheme(GameplayMapTheme* theme) {
    if (std::string reason; theme && !theme->IsValid(reason)) {
        GameLog::LogWarning("[MapTheme] " + theme->AssetName() + ": " + reason);
        return false;
    }
    if (!TryCaptureOriginal()) return false;
    if (currentTheme_ == theme) return true;

    ReplaceEnvironment(theme);
    const bool hadTheme = static_cast<bool>(std::exchange(currentTheme_, theme));
    ShowCurrentTheme(hadTheme);
    MapChanged.Raise(theme);
    if (auto* links = LinkManager::TryGetExisting();
        links && SpawnManager::TryGetExisting() && !SaveManager::IsRunBeingRestored())
        links->UpdateLinks();
    return true;
}

bool GameplayMapThemeController::TryCaptureOriginal() {
    if (captured) return true;
    const GridMapManager* board = GridMapManager::TryGetExisting();
    if (!backgroundCamera) backgroundCamera = World().Module<Cameras>().Main();
    if (!originalEnvironment || !backgroundCamera || !board || board->Object().Scene() != Object().Scene()) {
        GameLog::LogWarning("[MapTheme] Gameplay 的环境、摄像机或 GridMap 尚未准备好。");
        return false;
    }
    originalGridSprites = board->tileSprites;
    originalBackgroundColor = backgroundCamera->clearColor;
    for (SpriteRenderer* picture : originalEnvironment->Object().GetAllBelow<SpriteRenderer>(true))
        environmentVisibility.TryAdd(Ref(picture), picture->IsEnabled());
    for (ParticleSystem* particles : originalEnvironment->Object().GetAllBelow<ParticleSystem>(true))
        environmentParticles.TryAdd(Ref(particles), particles->IsPlaying());
    for (const Ref<SceneObject>& shafts : originalLightShaftRoots)
        if (shafts) lightShaftVisibility.TryAdd(shafts, shafts->IsActiveSelf());
    return captured = true;
}

void GameplayMapThemeController::ReplaceEnvironment(const GameplayMapTheme* theme) {
    if (const Ref<SceneObject> previous = std::exchange(environmentInstance, nullptr)) {
        previous->SetActive(false);
        World().Destroy(*previous);
    }
    if (!theme) return;
    SceneObject& environment = Instantiate(*theme->environmentPrefab, originalEnvironment->Position(),
                                           originalEnvironment->Rotation(), &Object());
    environmentInstance = environment;
    environment.SetName("MapEnvironment_" + theme->mapId);
    environment.Transform().SetLocalScale(originalEnvironment->LocalScale());
    if (auto* snow = environment.TryGet<ProceduralSnowWeather>()) snow->SetCamera(backgroundCamera.Get());
    if (auto* atmosphere = environment.TryGet<MapAtmosphere>()) atmosphere->SetCamera(backgroundCamera.Get());
    if (theme->volumeProfile)
        environment.Add<PostVolume>([&](PostVolume& volume) {
            volume.profile = theme->volumeProfile;
            volume.priority = theme->volumePriority;
        });
}

void GameplayMapThemeController::ShowCurrentTheme(bool hadTheme) {
    const GameplayMapTheme* theme = CurrentTheme();
    for (const auto& [picture, wasShown] : environmentVisibility)
        if (picture) picture->SetEnabled(wasShown && !theme);
    for (const auto& [shafts, wasShown] : lightShaftVisibility)
        if (shafts) shafts->SetActive(wasShown && !(theme && theme->hideOriginalLightShafts));
    for (const auto& [particles, wasPlaying] : environmentParticles) {
        if (particles && theme) particles->StopAndClear(false);
        if (particles && !theme && hadTheme && wasPlaying && particles->Object().IsActive())
            particles->Play(false);
    }
    if (auto* dayNight = DayNightTransition::TryGetExisting()) {
        dayNight->SetForestNightParticlesEnabled(!theme);
        dayNight->SetMapLighting(theme ? theme->lightTint : Color::White(),
                                 theme ? theme->lightIntensityMultiplier : 1);
    }
    if (backgroundCamera)
        backgroundCamera->clearColor = theme ? theme->backgroundColor : originalBackgroundColor;
    RefreshMapVisuals();
}

void GameplayMapThemeController::RefreshMapVisuals() {
    GridMapManager* board = GridMapManager::TryGetExisting();
    if (!captured || !board) return;
    board->tileSprites = currentTheme_ ? currentTheme_->gridSprites : originalGridSprites;
    board->SetGridTileSprites();
    const bool mirrors = currentTheme_ && currentTheme_->allowHorizontalTileFlip;
    for (std::uint32_t i = 0; i < board->gridTiles.size(); ++i) {
        const Ref<SpriteRenderer> ground = board->gridTiles[i] ? board->gridTiles[i]->SR() : nullptr;
        if (!ground) continue;
        originalTileFlipX.TryAdd(ground, ground->FlipX());
        ground->SetFlipX(mirrors ? IsMirrored(i) : *originalTileFlipX.Find(ground));
    }
    for (UnlockChunkUnit* chunk : World().FindAll<UnlockChunkUnit>(true)) RefreshChunkVisuals(chunk);
}

void GameplayMapThemeController::RefreshChunkVisuals(UnlockChunkUnit* chunk) {
    if (!captured || !chunk || chunk->Object().Scene() != Object().Scene()) return;
    for (SpriteRenderer* part : chunk->Object().GetAllBelow<SpriteRenderer>(true)) {
        const bool isOffer = part == chunk->CanSelectRenderer(), isHover = part == chunk->SelectedRenderer();
        if (isOffer || isHover || (originalUnlockChunkSprite && originalUnlockChunkSprite == part->Sprite()))
            chunkSprites.TryAdd(Ref(part), Ref(part->Sprite()));
        const Ref<Sprite>* own = chunkSprites.Find(Ref(part));
        if (!own) continue;
        Ref<Sprite> themed;
        if (currentTheme_)
            themed = isOffer   ? currentTheme_->unlockChunkCanChooseSprite
                     : isHover ? currentTheme_->unlockChunkCanChooseHighlightSprite
                               : currentTheme_->unlockChunkSprite;
        part->SetSprite(themed ? themed : *own);
    }
}

}  // namespace game
