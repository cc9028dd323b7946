/*
 * Hides the renderers of the unlocked tiles that bear no obstacle, lets copies of them fall and
 * bounce, and then shows the originals again. PlayOnce drives it: it locks the input, raises
 * OnPlaybackChanged, has PrepareVisuals fill the shared list of visuals, and calls Animate for
 * each entry once a frame. RestoreVisuals undoes this. It runs from OnDisable as well as at the
 * end of the routine, so it has to bear being called twice.
 */
#include "field/grid/grid_map_intro_effect.h"

#include "engine/base/exact_math.h"
#include "engine/base/random.h"
#include "engine/registry/register.h"
#include "engine/render/sprite_renderer.h"
#include "engine/render/virtual_camera.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "run/loop/transition_manager.h"

#include <algorithm>

namespace game {

REGISTER_TYPE(GridMapIntroEffect)
    .Field("playOnNewRun", &GridMapIntroEffect::playOnNewRun)
    .Field("waveDuration", &GridMapIntroEffect::waveDuration)
    .Field("dropDuration", &GridMapIntroEffect::dropDuration)
    .Field("dropHeight", &GridMapIntroEffect::dropHeight)
    .Field("bounceHeight", &GridMapIntroEffect::bounceHeight)
    .Field("delayJitter", &GridMapIntroEffect::delayJitter)
    .Field("motionVariation", &GridMapIntroEffect::motionVariation)
    .Field("impactCompression", &GridMapIntroEffect::impactCompression)
    .Field("shakeStrength", &GridMapIntroEffect::shakeStrength)
    .Field("shakeDuration", &GridMapIntroEffect::shakeDuration);

Event<bool> GridMapIntroEffect::OnPlaybackChanged;

namespace {

// The share of a tile's time that it falls; in the rest it bounces.
constexpr float kFallShare = 0.65f;
// Keeps a tile's duration above zero, since Animate divides by it.
constexpr float kLeastSeconds = 0.01f;
// The camera jolts each time this share of the tiles has landed, but only so often and so close together.
constexpr float kTilesPerJolt = 0.2f;
constexpr int kMostJolts = 3;
constexpr float kLeastJoltGap = 0.12f;

// Without a TransitionManager the scene counts as visible, so the effect doesn't wait.
bool IsSceneHidden() {
    const TransitionManager* transitions = TransitionManager::TryGetExisting();
    return transitions && !transitions->IsSceneRevealComplete();
}

}  // namespace

Routine GridMapIntroEffect::PlayOnce() {
    // The exchange comes last, so a call while the component is disabled or playOnNewRun is off
    // doesn't use up the one playback.
    if (!IsActiveAndEnabled() || !playOnNewRun || std::exchange(played, true)) co_return;
    // The routine may belong to somebody else, who can stop it midway or outlive this component.
    const struct Restore {
        ~Restore() {
            if (self) self->RestoreVisuals();
        }
        Ref<GridMapIntroEffect> self;
    } restore{this};
    // Also false once OnDisable has cleared isPlaying_. It has to be asked after each wait, before
    // the routine touches a member again.
    const auto isOn = [&restore] { return restore.self && restore.self->IsPlaying(); };
    isPlaying_ = true;
    GameplayInputGate::LockAll(this);
    OnPlaybackChanged.Raise(true);
    co_await NextFrame();
    if (!isOn()) co_return;
    // Comes before the wait for the reveal, so that the tiles are already hidden when the scene
    // appears.
    PrepareVisuals();
    while (IsSceneHidden() && isOn()) co_await NextFrame();
    if (!isOn()) co_return;

    float total = 0;
    for (const TileVisual& tile : visuals) total = std::max(total, tile.delay + tile.duration);
    // With 12 tiles, a share of 0.2 gives 2.4, so three landings make a jolt.
    const int impactBatchSize = std::max(1, CeilToInt(static_cast<float>(visuals.size()) * kTilesPerJolt));
    int pendingImpacts = 0, shakeCount = 0;
    float nextShakeTime = 0;
    for (float elapsed = 0; elapsed < total; elapsed += Clock().UnscaledDelta()) {
        for (TileVisual& tile : visuals) pendingImpacts += Animate(tile, elapsed);
        // Landings that come too early stay counted and can set off the next jolt when the gap is
        // over. With a shakeDuration of 0.1 the gap is 0.12, so after a jolt at 0.20 the next
        // comes at 0.32 or later.
        if (shakeStrength > 0 && pendingImpacts >= impactBatchSize && shakeCount < kMostJolts &&
            elapsed >= nextShakeTime) {
            World().Module<CameraImpulses>().Emit({0, -shakeStrength},
                                                  std::max(shakeDuration, kLeastSeconds));
            pendingImpacts = 0;
            ++shakeCount;
            nextShakeTime = elapsed + std::max(shakeDuration, kLeastJoltGap);
        }
        co_await NextFrame();
        if (!isOn()) co_return;
    }
}

void GridMapIntroEffect::PrepareVisuals() {
    const auto* board = TryGet<GridMapManager>();
    if (!board) return;
    // The mean of the cell indices: a board of 8 by 6 has its middle at (3.5, 2.5), between the
    // cells.
    const Vector2 middle = (board->mapSize - Vector2Int{1, 1}).ToFloat() * 0.5f;
    float farthest = 0;
    int index = 0;
    for (const Ref<GridTile>& tile : board->gridTiles) {
        // The index has to advance before a tile can be skipped, because the cell follows from the
        // place in gridTiles.
        const float distance = Distance(board->IndexToGridPos(index++).ToFloat(), middle);
        if (!tile || !tile->Object().IsActive() || !tile->IsUnlocked()) continue;
        SpriteRenderer* source = tile->SR();
        // Only a renderer that is enabled now may enter the list, since RestoreVisuals enables
        // each source again.
        if (tile->OccupantType() == GridUnitType::Obstacle || !source || !source->IsEnabled() ||
            !source->Sprite())
            continue;
        SceneObject& object = source->Object().AddChild("IntroVisual");
        object.SetLayer(source->Object().Layer());
        SpriteRenderer& copy = object.Add<SpriteRenderer>();
        copy.CopyLookFrom(*source);
        copy.SetEnabled(false);
        source->SetEnabled(false);
        // For now the delay holds the distance in cells; the loop below turns it into seconds.
        visuals.push_back({.source = source, .visual = copy, .delay = distance});
        farthest = std::max(farthest, distance);
    }
    if (visuals.empty()) return;

    // A generator of its own: what is only for the eye must not change the run.
    Random random;
    for (TileVisual& tile : visuals) {
        // At distance 2 of a farthest 4, a waveDuration of 0.35 gives a delay of 0.175 before the
        // jitter.
        const float wave = farthest > 0 ? tile.delay / farthest * std::max(waveDuration, 0.0f) : 0;
        tile.delay = std::max(wave + random.Range(-1.0f, 1.0f) * delayJitter, 0.0f);
        tile.duration =
            std::max(dropDuration * (1 + random.Range(-1.0f, 1.0f) * motionVariation), kLeastSeconds);
        tile.heightScale = 1 + random.Range(-1.0f, 1.0f) * motionVariation;
    }
    // Shifts the wave so that the first tile starts at once: delays of 0.05 and 0.2 become 0 and
    // 0.15.
    const float earliest = std::ranges::min(visuals, {}, &TileVisual::delay).delay;
    for (TileVisual& tile : visuals) tile.delay -= earliest;
}

bool GridMapIntroEffect::Animate(TileVisual& tile, float elapsed) const {
    if (!tile.source || !tile.visual) return false;
    const float part = Clamp01((elapsed - tile.delay) / tile.duration);
    const bool isDown = part >= kFallShare;
    const float fall = part / kFallShare, bounce = Clamp01((part - kFallShare) / (1 - kFallShare));
    // The fall speeds up: halfway through its time a tile is still at 0.875 of dropHeight. Both
    // formulas give 0 at the moment of landing, so the copy doesn't jump there.
    const float lift = isDown ? (1 - bounce) * exact::Sin(bounce * kPi) * bounceHeight
                              : (1 - fall * fall * fall) * dropHeight;
    // The squash is over after a third of the bounce and greatest at a sixth. During the fall
    // bounce is 0, and so is the squash.
    const float squash = exact::Sin(std::min(3 * bounce, 1.0f) * kPi) * impactCompression;
    tile.visual->SetEnabled(elapsed >= tile.delay);
    tile.visual->SetColor(tile.source->Color());
    tile.visual->Transform().SetLocalPosition({0, lift * tile.heightScale});
    tile.visual->Transform().SetLocalScale({1 + squash / 2, 1 - squash, 1});
    // The landed flag makes each tile count once, though isDown stays true for the rest of the
    // bounce.
    return isDown && !std::exchange(tile.landed, true);
}

void GridMapIntroEffect::RestoreVisuals() {
    for (const TileVisual& tile : visuals) {
        if (tile.source) tile.source->SetEnabled(true);
        if (!tile.visual) continue;
        tile.visual->SetEnabled(false);
        World().Destroy(tile.visual->Object());
    }
    visuals.clear();
    GameplayInputGate::UnlockAll(this);
    // The flag is cleared before the event is raised, and a second call finds it false, so
    // listeners hear of the end once.
    if (std::exchange(isPlaying_, false)) OnPlaybackChanged.Raise(false);
}

}  // namespace game
