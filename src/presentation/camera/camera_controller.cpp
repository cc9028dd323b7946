#include "presentation/camera/camera_controller.h"

#include "catalog/black_board/game_black_board.h"
#include "engine/base/exact_math.h"
#include "engine/base/numbers.h"
#include "engine/registry/register.h"
#include "engine/storage/preferences.h"
#include "engine/window/screen.h"
#include "field/entities/player_controller.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_tile.h"
#include "field/physics2d/light_body.h"
#include "presentation/camera/fight_framing.h"
#include "presentation/camera/screen_aspect_adapter.h"
#include "run/loop/level_manager.h"

#include <limits>

namespace game {

REGISTER_TYPE(CameraController)
    .Field("standbyCamera", &CameraController::standbyCamera)
    .Field("combatCamera", &CameraController::combatCamera)
    .Field("shopCamera", &CameraController::shopCamera)
    .Field("lootFocusCamera", &CameraController::lootFocusCamera)
    .Field("lootEndCamera", &CameraController::lootEndCamera)
    .Field("openChunkCamera", &CameraController::openChunkCamera)
    .Field("lootFocusCameraSizeScale", &CameraController::lootFocusCameraSizeScale)
    .Field("lootFocusCameraMinSize", &CameraController::lootFocusCameraMinSize)
    .Field("lootFocusCameraMaxSize", &CameraController::lootFocusCameraMaxSize)
    .Field("lootFocusCameraLifespan", &CameraController::lootFocusCameraLifespan)
    .Field("smoothCombatFollowAnchor", &CameraController::smoothCombatFollowAnchor)
    .Field("combatFollowSmoothSharpness", &CameraController::combatFollowSmoothSharpness)
    .Field("combatFollowSnapDistance", &CameraController::combatFollowSnapDistance)
    .Field("combatGridScreenPadding", &CameraController::combatGridScreenPadding)
    .Field("combatUpperEdge", &CameraController::combatUpperEdge)
    .Field("lateCombatSizes", &CameraController::lateCombatSizes)
    .Field("firstLateRound", &CameraController::firstLateRound);
REGISTER_TYPE(CameraCopy).Field("source", &CameraCopy::source);

namespace {

constexpr float kWideAspect = 16.0f / 9, kNarrowAspect = 4.0f / 3;
constexpr float kLeastZoom = 0.01f;
// The first shot of a run backs away from the dragon.
constexpr float kStandbyStartSize = 3, kStandbyEndSize = 7;
constexpr double kStandbySeconds = 2;

}  // namespace

Camera* CameraController::GameplayCamera() {
    if (const CameraController* rig = TryGetExisting(); rig && rig->MainCamera) return rig->MainCamera.Get();
    engine::World* world = engine::World::TryCurrent();
    return world ? world->Module<Cameras>().Main() : nullptr;
}

float CameraController::MarkScale() {
    const CameraController* rig = TryGetExisting();
    if (!rig || !rig->MainCamera || !rig->shopCamera) return 1;
    return std::max(1.0f,
                    rig->MainCamera->halfHeight / rig->GetCurrentMappedOrthoSize(rig->shopCamera.Get()));
}

void CameraController::OnCreate() {
    Singleton::OnCreate();
    World().Module<CameraImpulses>().ignoresTimeScale = true;
    for (const auto& camera : {standbyCamera, combatCamera, shopCamera, openChunkCamera, lootFocusCamera})
        if (camera) camera->Object().SetActive(true);
    CacheInitialOrthoSizes();
    RefreshAspectOrthoSizes(true);
    World().Module<Screen>().sizeChanged.Add(this, [this] { FitScreen(); });
    if (World().FindFirst<LevelManager>(true))
        SwitchToStandbyCamera();
    else
        SwitchToCombatCamera();

    MainCamera = TryGet<Camera>();
    const SceneObject* upper = Object().FindChild("UpperCamera");
    UpperCamera = upper ? upper->TryGet<Camera>() : nullptr;
    if (MainCamera) MainCamera->depth = 0;
    if (UpperCamera) UpperCamera->depth = 1;
}

void CameraController::OnUpdate() {
    RefreshAspectOrthoSizes(false);
    RefreshCombatVerticalBounds();
    SyncCombatFollowAnchor(false);
}

// ---- shots

void CameraController::SwitchToCamera(VirtualCamera* target) {
    if (!target) return;
    std::exchange(lootEndSwitch_, {}).Kill();
    GameLog::LogInfo("Switching to camera: " + target->Name());
    for (const Shot& shot : shots_)
        if (shot.camera != target && shot.camera) shot.camera->SetEnabled(false);
    if (standbyCamera != target) target->halfHeight = GetCurrentMappedOrthoSize(target);
    target->SetEnabled(true);
}

void CameraController::SwitchToStandbyCamera() {
    if (!standbyCamera) return;
    standbyCamera->halfHeight = ApplyDebugZoomScale(kStandbyStartSize);
    SwitchToCamera(standbyCamera.Get());
    VirtualCamera* shot = standbyCamera.Get();
    TweenValue<float>([shot] { return shot->halfHeight; },
                      [shot](const float& size) { shot->halfHeight = size; },
                      ApplyDebugZoomScale(kStandbyEndSize), kStandbySeconds)
        .SetTarget(*shot);
}

void CameraController::SwitchToCombatCamera() {
    SwitchToCamera(combatCamera.Get());
    ApplyFixedPerspectiveSetting();
    if (auto* framing = combatCamera ? combatCamera->TryGet<FightFraming>() : nullptr) {
        framing->SetEnabled(true);
        framing->Refit();
    }
}

void CameraController::SwitchToLootFocusCamera(Vector3 /*posA*/, Vector3 /*posB*/) {
    SwitchToCamera(lootFocusCamera.Get());
    SwitchToLootEndCamera(lootFocusCameraLifespan);
}

void CameraController::SwitchToLootEndCamera(float delaySeconds) {
    lootEndSwitch_.Kill();
    lootEndSwitch_ = DelayedCall(*this, "LootEnd", delaySeconds, [this] {
        lootEndSwitch_ = {};
        SwitchToCamera(lootEndCamera.Get());
    });
}

void CameraController::AutoFocusBetweenTwo(VirtualCamera& target, Vector3 mainPos, Vector3 subPos,
                                           float sizeScale, float minSize, float maxSize) const {
    const float size = Clamp((sizeScale + 1) * (mainPos - subPos).Length() / 2, minSize, maxSize);
    target.halfHeight = ApplyDebugZoomScale(size);
    // The closer the shot, the nearer it comes to the middle between the two.
    const Vector3 center = (mainPos + subPos) * (0.5f * InverseLerp(maxSize, minSize, size));
    target.Transform().SetPosition({center.x, center.y, target.Transform().Position().z});
}

// ---- sizes

void CameraController::CacheInitialOrthoSizes() {
    shots_.clear();
    const auto add = [this](const Ref<VirtualCamera>& camera, std::optional<float> narrowSize) {
        if (camera) shots_.push_back({camera, camera->halfHeight, narrowSize.value_or(camera->halfHeight)});
    };
    add(standbyCamera, std::nullopt);
    add(combatCamera, 7.5f);
    add(shopCamera, 8.5f);
    add(lootFocusCamera, 7.5f);
    add(lootEndCamera, 7.6f);
    add(openChunkCamera, 6.5f);
}

const CameraController::Shot* CameraController::FindShot(const VirtualCamera* camera) const {
    for (const Shot& shot : shots_)
        if (shot.camera == camera) return &shot;
    return nullptr;
}

float CameraController::GetAspectLerpValue() const {
    const Vector2 size = World().Module<Screen>().Size();
    return size.y < 1 ? 0 : InverseLerp(kWideAspect, kNarrowAspect, size.x / size.y);
}

float CameraController::GetInitialOrthoSize(const VirtualCamera* camera) const {
    if (!camera) return 0;
    const Shot* shot = FindShot(camera);
    return shot ? shot->wideSize : camera->halfHeight;
}

float CameraController::GetCurrentMappedOrthoSize(const VirtualCamera* camera) const {
    const float wide = GetInitialOrthoSize(camera);
    if (wide <= 0) return wide;
    const Shot* shot = FindShot(camera);
    const float size = Lerp(wide, shot ? shot->narrowSize : wide, GetAspectLerpValue());
    return ApplyDebugZoomScale(camera == combatCamera ? std::max(size, LateCombatSize()) : size);
}

std::int32_t CameraController::LateRound() const {
    const LevelManager* level = LevelManager::TryGetExisting();
    return level ? level->Round() + 1 - firstLateRound : -1;
}

float CameraController::LateCombatSize() const {
    const std::int32_t late = LateRound();
    if (late < 0 || lateCombatSizes.empty()) return 0;
    return lateCombatSizes[std::min(static_cast<std::size_t>(late), lateCombatSizes.size() - 1)];
}

void CameraController::ApplyCurrentOrthoSizes() {
    for (const Shot& shot : shots_)
        if (shot.camera) shot.camera->halfHeight = GetCurrentMappedOrthoSize(shot.camera.Get());
}

void CameraController::RefreshAspectOrthoSizes(bool forceRefresh) {
    const Screen& screen = World().Module<Screen>();
    if (screen.Width() <= 0 || screen.Height() <= 0) return;
    if (!forceRefresh && screen.Width() == lastScreenWidth_ && screen.Height() == lastScreenHeight_) return;
    lastScreenWidth_ = screen.Width();
    lastScreenHeight_ = screen.Height();
    ApplyCurrentOrthoSizes();
}

// Before anybody moves: the edge of the picture holds the princess, and a view that is new in one measure and
// old in another would throw her across the field.
void CameraController::FitScreen() {
    ScreenAspectAdapter::EnsureInstance().RefreshAdaptation(false);
    RefreshAspectOrthoSizes(false);
    RefreshCombatVerticalBounds();
    if (auto* framing = combatCamera ? combatCamera->TryGet<FightFraming>() : nullptr;
        framing && framing->IsLive())
        framing->Refit();
    if (auto* brain = TryGet<CameraBrain>()) brain->CatchUp();
}

void CameraController::SetDebugZoomScale(float scale) {
    scale = std::max(scale, kLeastZoom);
    if (Approximately(scale, debugZoomScale_)) return;
    debugZoomScale_ = scale;
    ApplyCurrentOrthoSizes();
}

// ---- following

void CameraController::ApplyFixedPerspectiveSetting() {
    if (!combatCamera || !LevelManager::TryGetExisting()) return;
    if (Preferences::Shared().GetInt("FixedPerspective") == 1) {
        combatFollowPlayer_ = nullptr;
        const GameBlackBoard* board = GameBlackBoard::TryGetExisting();
        if (auto* dragon = board ? board->GetGameData<SceneObject>(EGameData::BasementTower_GO) : nullptr)
            combatCamera->follow = dragon->Transform();
    } else if (PlayerController* player = PlayerController::MainPlayer()) {
        combatFollowPlayer_ = player;
        combatCamera->follow = EnsureCombatFollowAnchor();
        SyncCombatFollowAnchor(true);
    }
}

void CameraController::FocusCombatOn(Vector2 place) {
    if (!combatCamera) return;
    combatFollowPlayer_ = nullptr;
    engine::Transform& anchor = EnsureCombatFollowAnchor();
    anchor.SetPosition(place);
    combatCamera->follow = anchor;
    if (auto* framing = combatCamera->TryGet<FightFraming>()) framing->SetEnabled(false);
}

Transform& CameraController::EnsureCombatFollowAnchor() {
    if (!combatFollowAnchor_) {
        combatFollowAnchor_ = World().Create("CombatCameraFollowAnchor", Object().Parent()).Transform();
        combatFollowAnchorInitialized_ = false;
    }
    return *combatFollowAnchor_;
}

void CameraController::SyncCombatFollowAnchor(bool immediate) {
    if (!combatFollowPlayer_ || !combatFollowAnchor_) return;
    const Vector3 from = combatFollowAnchor_->Position();
    const Vector3 body = LightBody2D::SeenPosition(combatFollowPlayer_->Object());
    const Vector3 goal{body.x, body.y, from.z};
    const bool glides = !immediate && combatFollowAnchorInitialized_ && smoothCombatFollowAnchor &&
                        combatFollowSmoothSharpness > 0 && (goal - from).Length() < combatFollowSnapDistance;
    const float share = Clamp01(1 - exact::Exp(-combatFollowSmoothSharpness * Clock().Delta()));
    combatFollowAnchor_->SetPosition(glides ? from + (goal - from) * share : goal);
    combatFollowAnchorInitialized_ = true;
}

void CameraController::RefreshCombatVerticalBounds() {
    const GridMapManager* grid = GridMapManager::TryGetExisting();
    if (!grid || grid->gridTiles.size() < 2 || !combatCamera) return;
    Confiner& confiner = combatCamera->confiner;
    if (confiner.polygon.size() != 4 || confiner.maxWindow <= 0) return;

    // The tiles are sorted by row, so the first and the last one span the board.
    const Ref<GridTile>&first = grid->gridTiles.front(), &last = grid->gridTiles.back();
    if (!first || !last) return;
    const float firstY = first->Transform().Position().y, lastY = last->Transform().Position().y;
    const float margin = grid->cellSize() * (0.5f + combatGridScreenPadding);
    const float top = std::max(firstY, lastY) + margin, bottom = std::min(firstY, lastY) - margin;

    // Between these two heights of its centre the view shows the whole padded board.
    float lowest = top - combatCamera->halfHeight, highest = bottom + combatCamera->halfHeight;
    if (lowest > highest) lowest = highest = (top + bottom) / 2;
    highest = std::max(highest, combatUpperEdge - combatCamera->halfHeight);
    const float window = std::min(confiner.maxWindow, combatCamera->halfHeight);
    confiner.polygon[0].y = confiner.polygon[1].y = highest + window;
    confiner.polygon[2].y = confiner.polygon[3].y = lowest - window;
}

void CameraCopy::OnLateUpdate() {
    Camera* camera = TryGet<Camera>();
    if (!source || !camera) return;
    Transform().SetPositionAndRotation(source->Transform().Position(), source->Transform().Rotation());
    camera->fieldOfView = source->fieldOfView;
    camera->isOrthographic = source->isOrthographic;
    camera->halfHeight = source->halfHeight;
    camera->nearPlane = source->nearPlane;
    camera->farPlane = source->farPlane;
}

}  // namespace game
