// Where and how the chests of a loot phase are placed.

#include "engine/base/numbers.h"
#include "engine/bodies/collider.h"
#include "engine/content/instantiate.h"
#include "engine/render/camera.h"
#include "field/grid/airwall_controller.h"
#include "meta/token_unlock_state.h"
#include "presentation/camera/camera_controller.h"
#include "skills/loot/skill_chest.h"
#include "skills/loot/skill_selection_system.h"
#include "skills/loot/skill_spawn_kit.h"
#include "skills/skill_ui_manager.h"

namespace game {
namespace {

// `reach` is the half size of the allowed box on each axis, and z passes through untouched. With a
// centre at x 10 and a reach of 4, an x of 20 becomes 14 and an x of 11 stays.
Vector3 ClampAround(Vector3 position, Vector3 center, Vector2 reach) {
    return {Clamp(position.x, center.x - reach.x, center.x + reach.x),
            Clamp(position.y, center.y - reach.y, center.y + reach.y), position.z};
}

}  // namespace

// Every chest of this file is made here, so a saved position is clamped to the play area just as a
// fresh one is. The chest comes back without its contents: the caller has to follow with one of
// the two initialising calls.
SkillChest& SkillSelectionSystem::PlaceChest(bool isTokenChest, Vector3 position) {
    return Instantiate(isTokenChest ? *tokenChestTemplate : *skillChestTemplate,
                       {.parent = &Ref(SkillUIManager::Instance())->Object(),
                        .position = GetModifiedByCollider2D(position),
                        .rotation = Quaternion::Identity()});
}

void SkillSelectionSystem::SpawnSkillChest(Vector3 position, std::vector<float> rarities,
                                           std::int32_t optionCount, const LootChestSeedContext& context,
                                           bool isNight) {
    PlaceChest(false, position).InitializeSkillChest(std::move(rarities), optionCount, context, isNight);
}

void SkillSelectionSystem::SpawnTokenChest(Vector3 position, std::int32_t optionCount,
                                           const LootChestSeedContext& context, bool isNight) {
    // Asked before the chest is placed, since a return after that would leave an uninitialised one
    // in the scene.
    if (!SkillUIManager::TokenChestsAllowed()) return;
    PlaceChest(true, position)
        .Initialize(SkillSpawnKit::GenerateDeterministicToken(optionCount, &context), context, isNight);
}

// A skill chest is handed its rarities, count and seed context again, whereas a token chest is
// rebuilt from the ids of its options. The same permission as for a new token chest applies, so a
// saved one may not come back.
void SkillSelectionSystem::SpawnChestFromSaveData(const LootChestSaveData& data) {
    if (data.IsTokenChest && !SkillUIManager::TokenChestsAllowed()) return;
    SkillChest& chest = PlaceChest(data.IsTokenChest, data.Position);
    if (!data.IsTokenChest)
        return chest.InitializeSkillChest(data.RarityList, data.OptionCount, data.SeedContext,
                                          data.IsNightChest);
    // When none of its tokens is available any more, it draws others.
    if (SkillDataList tokens = BuildSkillListFromIds(data.FixedOptionIds); !tokens.empty())
        chest.Initialize(std::move(tokens), data.SeedContext, data.IsNightChest);
    else
        chest.InitializeSkillChest({}, data.OptionCount, data.SeedContext, data.IsNightChest);
}

// Keeps the order of the ids, and an id given twice yields two entries. Without a data manager the
// list is empty, which SpawnChestFromSaveData treats like tokens that are all unavailable.
SkillDataList SkillSelectionSystem::BuildSkillListFromIds(std::span<const std::string> ids) {
    SkillDataList records;
    if (const SkillDataManager* store = SkillDataManager::TryGetExisting())
        for (const std::string& id : ids)
            if (SkillDataSO* data = store->GetSkillData(id); data && TokenUnlockState::IsTokenAvailable(id))
                records.emplace_back(data);
    return records;
}

Vector3 SkillSelectionSystem::GetModifiedByCollider2D(Vector3 position) {
    AirwallController* walls = GetAirwallController();
    Bounds area;
    // Chests fall while the walls still stand as wide as in the fight.
    if (!walls || !walls->TryGetShopPlayerWorldBounds(area)) return position;
    // Extents are half sizes. With a half width of 10 and a borderOffset of 0.725, x stays within
    // 7.25 of the centre.
    return ClampAround(position, area.center, Vector2{area.extents.x, area.extents.y} * borderOffset);
}

Vector3 SkillSelectionSystem::GetModifiedByCameraPosition(Vector3 position) const {
    const Camera* camera = CameraController::GameplayCamera();
    if (!camera) return position;
    const float halfHeight = camera->halfHeight;
    // The half width follows from the half height: 5 at an aspect of 2 gives 10, and borderOffset
    // then leaves 7.25 sideways and 3.625 upwards.
    return ClampAround(position, camera->Transform().Position(),
                       Vector2{halfHeight * camera->Aspect(), halfHeight} * borderOffset);
}

AirwallController* SkillSelectionSystem::GetAirwallController() {
    // A search that finds nothing is repeated at the next call, so callers must be ready for null.
    if (!cachedAirwallController) cachedAirwallController = World().FindFirst<AirwallController>();
    return cachedAirwallController.Get();
}

void SkillSelectionSystem::SetChestRaycasterEnabled(bool isEnabled) {
    // The child is found by its name; a chest that has none of that name is passed over silently.
    for (const SkillChest* chest : World().FindAll<SkillChest>(true))
        if (const SceneObject* raycaster = chest->Object().FindChild("Raycaster"))
            raycaster->Get<BoxCollider>().SetEnabled(isEnabled);
}

}  // namespace game
