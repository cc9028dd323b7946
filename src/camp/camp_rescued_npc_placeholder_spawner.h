#pragma once

#include "camp/food/camp_food_run_state.h"
#include "core/prelude.h"
#include "engine/scene/component.h"
#include "engine/scene/routine.h"

#include <map>

namespace game {

struct InRunEventPermanentState;
struct NpcPresentationEntry;
struct RescuedNpcRecord;

// Where somebody stands in the camp, in place of the catalog's position.
class CampNpcSpawnMarker : public Component {
public:
    static constexpr const char* AssistantRobotBoxId = "AssistantRobotBox";

    std::string npcId;
    Ref<SceneObject> campNpcPrefabOverride;
};

// Puts the rescued people into the camp, and keeps them in step with the save.
class CampRescuedNpcPlaceholderSpawner : public Component {
public:
    bool useSceneSpawnMarkers = true;
    // Otherwise somebody without a marker is left out.
    bool fallbackToCatalogPositions = true;
    // Left open, every active marker of the scene counts.
    Ref<SceneObject> markerRoot;

    // In the camp it makes one when there is none.
    static CampRescuedNpcPlaceholderSpawner* FindForCamp();
    static bool IsCampSceneActive();
    static bool CanReadCampProgress();
    static bool ShouldSpawnInCamp(const NpcPresentationEntry& entry,
                                  const InRunEventPermanentState& progress);
    bool HasSceneSpawnMarkers() const { return markerRoot.Get() != nullptr; }
    void PrepareForSceneReveal();
    void SpawnCampNpcs(bool beforeSceneReveal);
    // False when the people who are there are not those who should be.
    bool TryRefreshExistingCampNpcs();
    void ClearCampNpcs();

    // For the developer's console.
    bool DebugSpawnNpc(const std::string& npcId, std::string& message);
    bool DebugSpawnAssistantRobotBox(std::string& message);
    bool DebugSpawnFood(CampFoodType food, std::string& message);
    std::int32_t DebugDeleteNpcInstances(const std::string& npcId);
    std::int32_t DebugDeleteAllNpcInstances();

    void OnEnable() override;
    void OnStart() override { StartRoutine(SpawnOnceRevealed()); }
    void OnDisable() override { subscriptions_.Clear(); }

private:
    using MarkerMap = std::map<std::string, const CampNpcSpawnMarker*>;

    Routine SpawnOnceRevealed();
    void OnAfterTransition();
    void OnPermanentStateChanged();
    SceneObject& EnsureNpcRoot();
    MarkerMap BuildMarkerMap() const;
    bool HasPlaceFor(const CampNpcSpawnMarker* marker) const {
        return marker || !useSceneSpawnMarkers || fallbackToCatalogPositions;
    }
    SceneObject& CreateCampNpc(const NpcPresentationEntry& entry, const RescuedNpcRecord* rescueRecord,
                               const CampNpcSpawnMarker* marker, bool spawnAssociatedObjects);
    SceneObject* SpawnAssistantRobotBox(const engine::Transform& robot);
    std::int32_t DebugDeleteAssistantRobotBoxes() const;
    static std::int32_t DebugDeleteCampFoodPickups();

    Ref<SceneObject> npcRoot_;
    SubscriptionBag subscriptions_;
};

}  // namespace game
