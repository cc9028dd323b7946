#pragma once

#include "core/scene/singleton.h"
#include "engine/base/color.h"
#include "engine/base/event.h"
#include "engine/base/ordered_map.h"
#include "engine/content/assets.h"

#include <string>
#include <string_view>
#include <vector>

namespace engine {
class Camera;
class ParticleSystem;
class PostProfile;
class Sprite;
class SpriteRenderer;
}  // namespace engine

namespace game {

class UnlockChunkUnit;

// The look of one land other than the forest, in "SO/Maps". Pictures that are left open stay the forest's.
class GameplayMapTheme : public DataAsset {
public:
    std::string mapId, displayName;
    Ref<SceneObject> environmentPrefab;
    // The two tones of the checkerboard.
    std::vector<Ref<Sprite>> gridSprites;
    bool allowHorizontalTileFlip = false;
    Ref<Sprite> specialTileSprite;
    // One for each pattern.
    std::vector<Ref<Sprite>> mirageTileSprites;
    Ref<Sprite> unlockChunkSprite, unlockChunkCanChooseSprite, unlockChunkCanChooseHighlightSprite;
    Ref<Sprite> unlockChunkParticleTexture;
    Color backgroundColor, lightTint;
    float lightIntensityMultiplier = 1;
    bool hideOriginalLightShafts = false;
    Ref<PostProfile> volumeProfile;
    float volumePriority = 10;

    bool IsValid(std::string& reason) const;
};

// Lays the chosen land over the scene, and remembers what it replaced so that the forest can come back. Map
// ids are compared in any letter case.
class GameplayMapThemeController : public Singleton<GameplayMapThemeController> {
public:
    static constexpr std::string_view OriginalMapId = "Forest";

    Ref<engine::Transform> originalEnvironment;
    std::vector<Ref<SceneObject>> originalLightShaftRoots;
    // Left open, it is the main camera.
    Ref<Camera> backgroundCamera;
    // By this picture the cover of a chunk is told from its other parts.
    Ref<Sprite> originalUnlockChunkSprite;
    std::vector<Ref<GameplayMapTheme>> availableMaps;
    // Tells the new theme; null for the forest.
    Event<const GameplayMapTheme*> MapChanged;

    const std::vector<Ref<GameplayMapTheme>>& AvailableMaps() const { return availableMaps; }
    // Null in the forest.
    const GameplayMapTheme* CurrentTheme() const { return currentTheme_.Get(); }
    std::string CurrentMapId() const;
    bool InitialSelectionApplied() const { return initialSelectionApplied; }

    // False, with a warning, for a map that is unknown or can't be applied.
    bool ApplyMap(std::string_view mapId);
    void RefreshMapVisuals();
    void RefreshChunkVisuals(UnlockChunkUnit* chunk);

    void OnCreate() override;
    void OnStart() override;
    void OnDestroy() override;

private:
    void OnGridMapInitialized();
    bool ApplyTheme(GameplayMapTheme* theme);
    bool TryCaptureOriginal();
    void ReplaceEnvironment(const GameplayMapTheme* theme);
    void ShowCurrentTheme(bool hadTheme);

    Ref<GameplayMapTheme> currentTheme_;
    Ref<SceneObject> environmentInstance;
    // The forest as it was found.
    OrderedMap<Ref<SpriteRenderer>, bool> environmentVisibility, originalTileFlipX;
    OrderedMap<Ref<ParticleSystem>, bool> environmentParticles;
    OrderedMap<Ref<SceneObject>, bool> lightShaftVisibility;
    OrderedMap<Ref<SpriteRenderer>, Ref<Sprite>> chunkSprites;
    std::vector<Ref<Sprite>> originalGridSprites;
    Color originalBackgroundColor;
    bool captured = false, initialSelectionApplied = false;
};

}  // namespace game
