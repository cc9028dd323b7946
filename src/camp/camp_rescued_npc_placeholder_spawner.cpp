/*
 * Fills the camp with the people that the saved progress calls for, and gives the developer's
 * console ways to add and delete people, dishes and the robot's box. SpawnCampNpcs builds the
 * whole set below npcRoot_, and a filled npcRoot_ tells the scene-change paths that the work is
 * done. When the saved progress changes, the people present are refreshed in place if they are
 * still the right ones, and otherwise the set is cleared and built anew. Markers in the scene can
 * override the place, rotation and prefab that the catalog gives a person.
 */
#include "camp/camp_rescued_npc_placeholder_spawner.h"

#include "camp/altars/weapon_token_panel.h"
#include "camp/food/camp_food_pickup.h"
#include "camp/food/camp_food_skill_display.h"
#include "camp/npcs/camp_npc_controller.h"
#include "core/logging/game_log.h"
#include "engine/base/text.h"
#include "engine/bodies/collider.h"
#include "engine/content/assets.h"
#include "engine/content/instantiate.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/scene.h"
#include "engine/scene/world.h"
#include "field/entities/player_controller.h"
#include "run/loop/transition_manager.h"
#include "save/save_manager.h"

#include <set>

namespace game {

REGISTER_TYPE(CampNpcSpawnMarker)
    .Field("npcId", &CampNpcSpawnMarker::npcId)
    .Field("campNpcPrefabOverride", &CampNpcSpawnMarker::campNpcPrefabOverride);
// Without an override CreateCampNpc takes the prefab from the catalog entry.
MAY_STAY_EMPTY(CampNpcSpawnMarker, "campNpcPrefabOverride");
REGISTER_TYPE(CampRescuedNpcPlaceholderSpawner)
    .Field("useSceneSpawnMarkers", &CampRescuedNpcPlaceholderSpawner::useSceneSpawnMarkers)
    .Field("fallbackToCatalogPositions", &CampRescuedNpcPlaceholderSpawner::fallbackToCatalogPositions)
    .Field("markerRoot", &CampRescuedNpcPlaceholderSpawner::markerRoot);

namespace {

using Spawner = CampRescuedNpcPlaceholderSpawner;
using People = InRunEventCatalog;
using Saved = InRunEventPersistence;

constexpr const char* kBoxPath = "Prefabs/Level/InRunEvents/CampNPC/Box";
constexpr const char* kNotInCamp = "当前不在 Camp 场景";

// Switching the object off first takes it out of play at once, whenever the destruction itself is
// carried out.
void Remove(SceneObject& object) {
    object.SetActive(false);
    object.World().Destroy(object);
}

// Always answers false, so that a console command can set its message and give up in one return.
bool Refuse(std::string& message, std::string reason) {
    message = std::move(reason);
    return false;
}

}  // namespace

// A spawner with markers wins over one without, whichever is found first. A new one is created
// only in the camp, so callers elsewhere have to expect null.
Spawner* Spawner::FindForCamp() {
    const auto spawners = engine::World::Current().FindAll<Spawner>(true);
    for (Spawner* spawner : spawners)
        if (spawner->HasSceneSpawnMarkers()) return spawner;
    if (!spawners.empty()) return spawners.front();
    return IsCampSceneActive() ? &engine::World::Current().Create("CampNpcSpawnManager").Add<Spawner>()
                               : nullptr;
}

bool Spawner::IsCampSceneActive() {
    return engine::World::Current().ActiveScene().Name() == "Camp";
}

// Without a TransitionManager there is no reveal to wait for, so the progress may be read at once.
bool Spawner::CanReadCampProgress() {
    const TransitionManager* scenes = TransitionManager::TryGetExisting();
    return !scenes || scenes->IsSceneRevealComplete();
}

// The robot follows its own flag and needs no rescue record. Everybody else comes with a record,
// or without one if the entry says AlwaysInCamp; the book spirit is the exception and needs the
// record even then.
bool Spawner::ShouldSpawnInCamp(const NpcPresentationEntry& entry, const InRunEventPermanentState& progress) {
    if (entry.NpcId == People::AssistantRobotNpcId) return progress.AssistantRobotUnlocked;
    return progress.TryGetRescueRecord(entry.NpcId) ||
           (entry.AlwaysInCamp && entry.NpcId != People::BookSpiritNpcId);
}

// ---- when

void Spawner::OnEnable() {
    // The event passes a number that isn't needed here. If PrepareForSceneReveal has already
    // placed the people, this call finds npcRoot_ filled and does nothing.
    subscriptions_ +=
        TransitionManager::OnAfterTransAfterFade.Subscribe([this](std::int32_t) { OnAfterTransition(); });
    subscriptions_ += Saved::PermanentStateChanged.Subscribe([this] { OnPermanentStateChanged(); });
}

// Runs while the scene is still hidden, when CanReadCampProgress may still say no. Passing true
// skips that test, so the people can stand in their places before the picture appears.
void Spawner::PrepareForSceneReveal() {
    if (!npcRoot_) SpawnCampNpcs(true);
}

// Waits at least one frame, then for the end of the reveal. Leaving the camp also ends the wait,
// and SpawnCampNpcs then turns back at its own scene check.
Routine Spawner::SpawnOnceRevealed() {
    do co_await NextFrame();
    while (IsCampSceneActive() && !CanReadCampProgress());
    OnAfterTransition();
}

void Spawner::OnAfterTransition() {
    if (!npcRoot_) SpawnCampNpcs(false);
}

// Refreshing comes first because it keeps the objects; a rebuild would replace everybody at each
// change of the save.
void Spawner::OnPermanentStateChanged() {
    if (IsCampSceneActive() && CanReadCampProgress() && !TryRefreshExistingCampNpcs()) SpawnCampNpcs(false);
}

// ---- placing

void Spawner::SpawnCampNpcs(bool beforeSceneReveal) {
    // All the ways to give up come before ClearCampNpcs, so a missing catalog or a failed load
    // leaves the people present as they are.
    if (!IsCampSceneActive() || (!beforeSceneReveal && !CanReadCampProgress())) return;
    const InRunEventNpcVisualCatalog* catalog = InRunEventNpcVisualCatalog::Instance();
    if (!catalog)
        return GameLog::LogError(
            "[InRunEvent] Missing NPC visual catalog at Resources/InRunEventNpcVisualCatalog.");
    InRunEventPermanentState progress;
    if (!Saved::TryLoadPermanentState(progress)) return;
    CampFoodRunState::EnsureCampOfferSession();
    // What was eaten before a look at the title still counts.
    const CampFoodType eaten = CampFoodRunState::EatenThisVisit();
    CampFoodSkillDisplay::Show(eaten, CampFoodRunState::GetDurationRounds(eaten));
    ClearCampNpcs();
    EnsureNpcRoot();
    // Looking up an id without a marker adds a null entry to this local map. HasPlaceFor and
    // CreateCampNpc therefore both have to cope with null.
    MarkerMap markers = BuildMarkerMap();
    for (const NpcPresentationEntry& entry : catalog->Entries)
        if (ShouldSpawnInCamp(entry, progress) && HasPlaceFor(markers[entry.NpcId]))
            CreateCampNpc(entry, progress.TryGetRescueRecord(entry.NpcId), markers[entry.NpcId], true);
}

// False means that nothing was refreshed and the caller has to rebuild: there is no root, no
// catalog or no readable progress, or the wrong people are present.
bool Spawner::TryRefreshExistingCampNpcs() {
    const InRunEventNpcVisualCatalog* catalog = InRunEventNpcVisualCatalog::Instance();
    InRunEventPermanentState progress;
    if (!npcRoot_ || !catalog || !Saved::TryLoadPermanentState(progress)) return false;
    // Multisets count duplicates. With Cook and Mage expected, a camp that holds Cook twice and
    // Mage once is unequal and gets rebuilt, where plain sets would call it right.
    std::multiset<std::string> expected, present;
    for (const NpcPresentationEntry& entry : catalog->Entries)
        if (ShouldSpawnInCamp(entry, progress)) expected.insert(entry.NpcId);
    const auto people = npcRoot_->GetAllBelow<CampNpcController>(true);
    for (const CampNpcController* npc : people) present.insert(npc->NpcId());
    if (present != expected) return false;
    for (CampNpcController* npc : people)
        npc->RefreshPersistentState(progress.TryGetRescueRecord(npc->NpcId()));
    return true;
}

void Spawner::ClearCampNpcs() {
    // The member is emptied before the root is destroyed, so EnsureNpcRoot makes a fresh one
    // afterwards and never hands out the old.
    if (const Ref<SceneObject> root = std::exchange(npcRoot_, {})) World().Destroy(*root);
}

// Made on first need, because the console can place a person or a box before the regular spawning
// has run.
SceneObject& Spawner::EnsureNpcRoot() {
    if (!npcRoot_) npcRoot_ = World().Create("CampNpcs", &Object());
    return *npcRoot_;
}

Spawner::MarkerMap Spawner::BuildMarkerMap() const {
    MarkerMap markers;
    if (!useSceneSpawnMarkers) return markers;
    // A markerRoot narrows the search to what lies below it. For an id that occurs twice the first
    // marker found is kept and the others only cause a warning; blank ids are passed over.
    for (const CampNpcSpawnMarker* marker : markerRoot ? markerRoot->GetAllBelow<CampNpcSpawnMarker>(true)
                                                       : World().FindAll<CampNpcSpawnMarker>())
        if (!IsBlank(marker->npcId) && !markers.emplace(marker->npcId, marker).second)
            GameLog::LogWarning("[InRunEvent] Multiple camp spawn markers found for NPC '" + marker->npcId +
                                "'.");
    return markers;
}

SceneObject& Spawner::CreateCampNpc(const NpcPresentationEntry& entry, const RescuedNpcRecord* rescueRecord,
                                    const CampNpcSpawnMarker* marker, bool spawnAssociatedObjects) {
    // The marker may be null, and then the catalog's position and no rotation apply. An override
    // on the marker replaces only the prefab, while the id and the rest still come from the entry.
    const Vector3 position = marker ? marker->Transform().Position() : entry.CampPosition;
    const Quaternion rotation = marker ? marker->Transform().Rotation() : Quaternion::Identity();
    const Ref<SceneObject> model =
        marker && marker->campNpcPrefabOverride ? marker->campNpcPrefabOverride : entry.CampPrefab;
    // With no prefab at all a plain view is made from the id.
    SceneObject& npc = model ? Instantiate(*model, position, rotation, &EnsureNpcRoot())
                             : NpcPresentationView::Create(entry.NpcId, &EnsureNpcRoot()).Object();
    // The plain view was made without a position, so it gets one here; for an instantiated prefab
    // this sets the same values again.
    npc.Transform().SetPositionAndRotation(position, rotation);
    auto* root = npc.TryGetBelow<CampNpcPrefabRoot>(true);
    // A CampNpcPrefabRoot takes precedence, so the controller gets a root or a view but not both.
    // A view made by Create was already given the id, which is why only one that came with a
    // prefab is initialized below.
    auto* view = root ? nullptr : npc.TryGetBelow<NpcPresentationView>(true);
    if (root) root->Initialize(entry.NpcId);
    if (view && model) view->Initialize(entry.NpcId);

    const bool isRobot = entry.NpcId == People::AssistantRobotNpcId;
    const InRunEventDefinition* event = People::GetByNpcId(entry.NpcId);
    npc.GetOrAdd<CampNpcController>().Initialize(
        event, entry, view, root, Saved::NeedsCampIntroduction(rescueRecord),
        isRobot ? Saved::GetPendingAssistantRobotDialogueStage() : 0);
    // The event may be null. The robot, the magician and people with a function to unlock have
    // something to offer even without one.
    const bool hasBusiness = event || isRobot || entry.NpcId == People::MagicianNpcId ||
                             CampNpcFunctionUnlockCatalog::TryGet(entry.NpcId);
    // A prefab with a collider on its top object keeps it. Otherwise a trigger is added that
    // reaches 0.75 to each side, and from 0.75 below to 1.45 above the person's origin.
    if (entry.CampInteractable && hasBusiness && !npc.TryGet<Collider>()) {
        auto& reach = npc.Add<BoxCollider>();
        reach.SetTrigger(true);
        reach.SetSize({1.5f, 2.2f});
        reach.SetOffset({0, 0.35f});
    }
    // DebugSpawnNpc passes false here. DebugSpawnAssistantRobotBox puts down a box and then calls
    // it for the robot, and with true a second box could appear.
    if (spawnAssociatedObjects && isRobot && Saved::IsAssistantRobotBoxAvailable())
        SpawnAssistantRobotBox(npc.Transform());
    return npc;
}

SceneObject* Spawner::SpawnAssistantRobotBox(const engine::Transform& robot) {
    const Ref<SceneObject> model = Load<SceneObject>(kBoxPath);
    if (!model) {
        GameLog::LogWarning(
            Format("[InRunEvent] Missing assistant robot box prefab at Resources/{0}.", kBoxPath));
        return nullptr;
    }
    // The box's own marker decides where it goes. Without one it stands beside the robot, turned
    // with it: for an unrotated robot at (2, 1) that is (3.65, 1.6).
    if (const CampNpcSpawnMarker* marker = BuildMarkerMap()[CampNpcSpawnMarker::AssistantRobotBoxId])
        return &Instantiate(*model, marker->Transform().Position(), marker->Transform().Rotation(),
                            &EnsureNpcRoot());
    return &Instantiate(*model, robot.Position() + robot.Rotation() * Vector3{1.65f, 0.6f, 0},
                        robot.Rotation(), &EnsureNpcRoot());
}

// ---- the developer's console

bool Spawner::DebugSpawnNpc(const std::string& npcId, std::string& message) {
    if (!IsCampSceneActive()) return Refuse(message, kNotInCamp);
    const NpcPresentationEntry* entry = InRunEventNpcVisualCatalog::Get(npcId);
    if (!entry) return Refuse(message, "找不到 NPC: " + npcId);
    if (CampNpcController::Find(entry->NpcId)) return Refuse(message, "NPC 已经存在于 Camp: " + npcId);
    // The map is gone after this line, but the pointer stays good because the marker belongs to
    // the scene.
    const CampNpcSpawnMarker* marker = BuildMarkerMap()[entry->NpcId];
    if (!HasPlaceFor(marker)) return Refuse(message, "NPC 没有配置 Camp 出现位置: " + npcId);
    const InRunEventPermanentState progress = Saved::LoadPermanentState();
    // ShouldSpawnInCamp isn't asked, so somebody who was never rescued can be placed, with a null
    // record. The next change of the saved progress finds one person too many and rebuilds the
    // camp without them.
    const SceneObject& npc = CreateCampNpc(*entry, progress.TryGetRescueRecord(npcId), marker, false);
    std::int32_t sprites = 0;
    for (const SpriteRenderer* part : npc.GetAllBelow<SpriteRenderer>(true))
        sprites += part->Sprite() != nullptr;
    // An object that exists may still show nothing, so the command reports success only if it is
    // active and at least one renderer has a sprite. The person stays in the camp either way.
    if (!npc.IsActive() || sprites == 0) {
        message = Format("NPC 已创建但不可见: {0} (active={1}, sprites={2})", npcId,
                         npc.IsActive() ? "True" : "False", sprites);
        GameLog::LogWarning("[InRunEvent] " + message);
        return false;
    }
    const Vector3 at = npc.Transform().Position();
    message = Format("已在 Camp 生成 NPC: {0} ({1}, sprites={2}, pos=({3}, {4}))", npcId, npc.Name(), sprites,
                     at.x, at.y);
    GameLog::LogInfo("[InRunEvent] " + message);
    return true;
}

bool Spawner::DebugSpawnAssistantRobotBox(std::string& message) {
    if (!IsCampSceneActive()) return Refuse(message, kNotInCamp);
    if (!SaveManager::ActiveMainProgress()) return Refuse(message, "机器人箱子生成失败：当前存档不存在");
    const std::string robotId(People::AssistantRobotNpcId);
    const bool replaces = DebugDeleteAssistantRobotBoxes() > 0;
    // Only a fallback: SpawnAssistantRobotBox looks for the box's own marker first and uses this
    // transform when there is none.
    const CampNpcSpawnMarker* marker = BuildMarkerMap()[robotId];
    if (!SpawnAssistantRobotBox(marker ? marker->Transform() : Transform()))
        return Refuse(message, "机器人箱子生成失败：缺少 Box 预制体");
    InRunEventPermanentState progress = Saved::LoadPermanentState();
    // The flags are set only once the box stands, so a missing prefab leaves the saved progress
    // alone.
    progress.AssistantRobotUnlockStateInitialized = progress.AssistantRobotBoxDebugAvailable =
        progress.AssistantRobotUnlocked = true;
    Saved::SavePermanentState(progress, false);
    // The answer is ignored on purpose of the flow: a robot already present makes this refuse, and
    // the message is overwritten below. The refresh that follows serves the robot in both cases.
    DebugSpawnNpc(robotId, message);
    if (CampNpcController* robot = CampNpcController::Find(robotId))
        robot->RefreshPersistentState(progress.TryGetRescueRecord(robotId));
    message = replaces ? "已替换机器人箱子" : "已生成机器人箱子";
    message += progress.AssistantRobotDialogueStage < 2 ? "；请先与机器人完成工具箱介绍对话" : "；可直接交互";
    GameLog::LogInfo("[InRunEvent] " + message);
    return true;
}

bool Spawner::DebugSpawnFood(CampFoodType food, std::string& message) {
    if (!IsCampSceneActive()) return Refuse(message, kNotInCamp);
    const std::string name(EnumName(food));
    // Tested before the old dishes are deleted, so a food without a picture leaves them where they
    // are.
    if (!InRunEventNpcVisualCatalog::GetFoodSprite(food))
        return Refuse(message, "食物未配置可用图片: " + name);
    const bool replaces = DebugDeleteCampFoodPickups() > 0;
    // The old dishes have given back their reservations by now; a new session begins, and the food
    // is reserved in it before the pickup is made.
    CampFoodRunState::BeginCampOfferSession();
    if (!CampFoodRunState::TryReserveOffer(food))
        return Refuse(message, "食物生成失败，无法登记本次选择: " + name);
    const CampNpcController* cook = CampNpcController::Find(People::CookNpcId);
    const PlayerController* princess = PlayerController::MainPlayer();
    // The dish lands beside the cook, else beside the princess, else beside the spawner. With a
    // base at (4, 2) it ends at (5.35, 1.9), and without a cook it starts above the base at (4,
    // 3.4).
    const Vector3 base = (cook       ? cook->Transform()
                          : princess ? princess->Transform()
                                     : Transform())
                             .Position();
    const Vector3 start = cook ? cook->DialogueAnchor().Transform().Position() + Vector3{0, 0.25f, 0}
                               : base + Vector3{0, 1.4f, 0};
    if (!CampFoodPickup::Spawn(food, start, base + Vector3{1.35f, -0.1f, 0})) {
        // Otherwise the food would stay reserved with no dish in the camp to show for it.
        CampFoodRunState::ReleaseReservedOffer(food);
        return Refuse(message, "食物生成失败: " + name);
    }
    message = (replaces ? "已替换场上食物并在 Camp 生成: " : "已在 Camp 生成食物: ") + name;
    GameLog::LogInfo("[CampFood] " + message);
    return true;
}

std::int32_t Spawner::DebugDeleteNpcInstances(const std::string& npcId) {
    if (!IsCampSceneActive() || IsBlank(npcId)) return 0;
    // The box has an id among the markers but is no person, so it takes a way of its own.
    if (npcId == CampNpcSpawnMarker::AssistantRobotBoxId) return DebugDeleteAssistantRobotBoxes();
    auto* facility = CampNpcSceneFacilityAnchor::Find(npcId);
    std::int32_t associated = facility ? facility->SetUnlocked(false) : 0, people = 0;
    if (npcId == People::CookNpcId) associated += DebugDeleteCampFoodPickups();
    if (npcId == People::AssistantRobotNpcId) associated += DebugDeleteAssistantRobotBoxes();
    // Find is asked again after each removal, so duplicates go too. The loop ends only because a
    // removed person is no longer found.
    for (; CampNpcController* npc = CampNpcController::Find(npcId); ++people) Remove(npc->Object());
    if (people + associated > 0)
        GameLog::LogInfo(
            Format("[InRunEvent] Debug deleted {0} Camp NPC instance(s) and {1} associated object(s): {2}",
                   people, associated, npcId));
    return people + associated;
}

std::int32_t Spawner::DebugDeleteAllNpcInstances() {
    if (!IsCampSceneActive()) return 0;
    // Counted before ClearCampNpcs empties the root. The robot's box goes with the root, while the
    // dishes are searched for in the whole world and deleted on their own. Only the people are
    // returned, and the next change of the saved progress brings back those who belong here.
    const auto people =
        static_cast<std::int32_t>(npcRoot_ ? npcRoot_->GetAllBelow<CampNpcController>(true).size() : 0);
    const std::int32_t facilities = CampNpcSceneFacilityAnchor::SetAllUnlocked(false),
                       dishes = DebugDeleteCampFoodPickups();
    ClearCampNpcs();
    GameLog::LogInfo(
        Format("[InRunEvent] Debug deleted all Camp NPC instances: {0}; hidden facilities: {1}; deleted food "
               "pickups: {2}",
               people, facilities, dishes));
    return people;
}

std::int32_t Spawner::DebugDeleteAssistantRobotBoxes() const {
    if (!npcRoot_) return 0;
    // Boxes are made below npcRoot_, so it is enough to search there.
    const auto boxes = npcRoot_->GetAllBelow<CampWeaponSkillBox>(true);
    for (const CampWeaponSkillBox* box : boxes) Remove(box->Object());
    return static_cast<std::int32_t>(boxes.size());
}

std::int32_t Spawner::DebugDeleteCampFoodPickups() {
    const auto dishes = engine::World::Current().FindAll<CampFoodPickup>(true);
    for (const CampFoodPickup* dish : dishes) {
        // Each reservation is given back before its dish goes, since the dish is what tells which
        // food was reserved.
        CampFoodRunState::ReleaseReservedOffer(dish->Food());
        Remove(dish->Object());
    }
    return static_cast<std::int32_t>(dishes.size());
}

}  // namespace game
