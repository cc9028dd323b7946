#pragma once

#include "camp/food/camp_food_run_state.h"
#include "core/prelude.h"
#include "engine/base/vector.h"
#include "engine/registry/asset.h"

#include <vector>

namespace engine {
class Material;
class SceneObject;
class Sprite;
}  // namespace engine

namespace game {

// How one of the camp's people looks, and where it stands in the camp.
struct NpcPresentationEntry {
    std::string NpcId;
    std::string DisplayTitle, DisplayName;
    Ref<Sprite> BodySprite, ToolSprite;
    Ref<SceneObject> CampPrefab;
    Vector3 CampPosition;
    Vector2 BodyOffset, ToolOffset;
    // Where the tool is held, as a share of its picture.
    Vector2 ToolSpriteAnchor{0.5f, 0.5f};
    // From the body's feet; from the origin for one who floats.
    Vector2 ShadowOffset;
    float BodyScale = 1, ToolScale = 1;
    // Degrees.
    float ToolBaseAngle = 0;
    bool FlipToolOutward = false, ToolBehindBody = false;
    bool Floating = false;
    bool AlwaysInCamp = false, CampInteractable = true;
};

struct CampFoodPresentationEntry {
    CampFoodType Food = CampFoodType::None;
    Ref<engine::Sprite> Sprite;
};

// The pictures of the camp's people and of the cook's dishes.
class InRunEventNpcVisualCatalog : public DataAsset {
public:
    static constexpr std::string_view ResourcePath = "InRunEventNpcVisualCatalog";

    Ref<Sprite> CharacterShadow, ExclamationMark;
    Ref<Material> CharacterMaterial;
    std::vector<NpcPresentationEntry> Entries;
    std::vector<CampFoodPresentationEntry> Foods;

    // Each is null when there is no such thing.
    static const InRunEventNpcVisualCatalog* Instance();
    static const NpcPresentationEntry* Get(std::string_view npcId);
    static Sprite* GetFoodSprite(CampFoodType food);
};

}  // namespace game
