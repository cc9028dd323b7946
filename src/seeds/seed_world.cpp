/*
 * Keeps seeds and fruits in parallel arrays indexed by row, with lists and grids of rows for their
 * phases. Spawn appends a row and hands out a handle of slot and version, which Resolve turns back
 * into the row. To change phase, a row leaves its list and grid first and then enters the new
 * ones. Animate and SyncChunk queue the changes that a chunk renderer needs. An ordinary removal
 * tells the listeners, then fades the row; the arrays are emptied only as a whole.
 */
#include "seeds/seed_world.h"

#include "catalog/damage/damage_int_math.h"
#include "engine/base/random.h"
#include "engine/base/scope_exit.h"
#include "engine/base/scratch_list.h"
#include "seeds/fruit_activation_service.h"

#include <algorithm>

namespace game {
namespace {

using State = SeedVisualState;

// The grids divide by the cell size, so 0 must not reach them.
constexpr float kSmallestCell = 0.1f;

float RadiusOrDefault(float radius) {
    return radius > 0 ? radius : SeedWorld::DefaultFruitRadius;
}

// Unseen at first: it grows in its launch.
SeedRenderState CreateDefaultRenderState(std::int32_t runtimeId, const SeedSpawnRequest& request,
                                         float rotation) {
    return {.RuntimeId = runtimeId,
            .SpriteId = request.SpriteId,
            .Position = request.Position,
            .Rotation = rotation};
}

// Keeps the order. What goes is mostly among the youngest, or the oldest.
void EraseRow(std::vector<std::size_t>& rows, std::size_t row) {
    // The last element is tried first, which makes clearing a list from its back cheap. A row that
    // isn't in the list is ignored.
    const auto place = !rows.empty() && rows.back() == row ? rows.end() - 1 : std::ranges::find(rows, row);
    if (place != rows.end()) rows.erase(place);
}

}  // namespace

SeedWorld::SeedWorld(float gridCellSize, std::function<double()> now)
    : now_(std::move(now)),
      seedStaticGrid_(std::max(gridCellSize, kSmallestCell)),
      fruitReadyGrid_(std::max(gridCellSize, kSmallestCell)) {}

SeedHandle SeedWorld::Spawn(const SeedSpawnRequest& request, bool isFruit) {
    const Row row = hotStates_.size();
    if (freeSlots_.empty()) {
        freeSlots_.push_back(TotalSlotCount());
        handleSlotToDenseIndex_.emplace_back();
    }
    // Versions go up with each spawn, not for each slot, and skip 0 on wraparound. A reused slot
    // thus gets a new handle: {0, 5} is followed by {0, 6} at the earliest.
    if (++versionSeed_ == 0) versionSeed_ = 1;
    const SeedHandle handle{freeSlots_.back(), versionSeed_};
    freeSlots_.pop_back();
    handleSlotToDenseIndex_[static_cast<std::size_t>(handle.Slot)] = row;

    SeedEventPayload& cold = coldStates_.emplace_back(request);
    // Row 0 has id 1, which leaves 0 to mean no source below and lets TryGetReadonlyByRuntimeId go
    // straight to the row.
    cold.RuntimeId = static_cast<std::int32_t>(row) + 1;
    cold.Handle = handle;
    cold.IsFruit = isFruit;
    cold.Damage() = isFruit ? request.NotNegative() : SeedFruitDamage();
    cold.SeedBaseDamage = isFruit ? 0 : std::max(0, request.SeedBaseDamage);
    cold.Inherited = request.Inherited.NotNegative();
    if (cold.InheritedFruitDamageSourceRuntimeId > 0)
        inheritedFruitDamageChildrenBySourceRuntimeId_[cold.InheritedFruitDamageSourceRuntimeId].push_back(
            row);

    const Vector2 target = request.LaunchTarget
                               ? *request.LaunchTarget
                               : SeedAnimationState::ResolveRandomLaunchTarget(request.Position);
    const float rotation = Random::Shared().Range(0.0f, 360.0f);
    hotStates_.push_back({request.Position, rotation, isFruit ? RadiusOrDefault(request.Radius) : 0, now_()});
    renderStates_.push_back(CreateDefaultRenderState(cold.RuntimeId, request, rotation));
    animationStates_.emplace_back();
    // The phase comes before the animation, since SyncChunk reads both. A launching seed is
    // already in its list and in the grid at request.Position, but stays out of the chunks while
    // it is animated.
    EnterPhase(row, isFruit ? State::FruitAnimating : State::SeedStatic);
    Animate(row, SeedAnimationState::CreateLaunchAnimation(now_(), request.Position, target, rotation));
    return handle;
}

SeedHandle SeedWorld::SpawnFruitCopy(SeedHandle original) {
    SeedReadonlyData fruit;
    // An original that is just being removed still resolves, so a listener may copy it. The copy
    // keeps the fruit's damage and its link to an inheritance source, and so joins the same heirs;
    // only the seed's source is cleared.
    if (!TryGetReadonly(original, fruit) || !fruit.IsFruit) return {};
    fruit.SeedSourceID.clear();
    fruit.SeedSourceTower = nullptr;
    fruit.SeedSourceEntityID = 0;
    return SpawnFruit({fruit, fruit.SpriteId, fruit.Radius});
}

// Gives nothing when the slot is free. When the slot is in use again its handle has another
// version, so a stale handle doesn't reach the new entry.
std::optional<SeedWorld::Row> SeedWorld::Resolve(SeedHandle handle) const {
    if (!handle.IsValid() || handle.Slot >= TotalSlotCount()) return std::nullopt;
    const std::optional<Row> row = handleSlotToDenseIndex_[static_cast<std::size_t>(handle.Slot)];
    return row && coldStates_[*row].Handle == handle ? row : std::nullopt;
}

// Ending rows still resolve while the listeners run; refusing them here keeps a listener from
// removing or changing the same row again.
std::optional<SeedWorld::Row> SeedWorld::ResolveLive(SeedHandle handle) const {
    const std::optional<Row> row = Resolve(handle);
    return row && !hotStates_[*row].IsEnding ? row : std::nullopt;
}

SeedWorld::Rows* SeedWorld::ListOf(State state) {
    switch (state) {
        case State::SeedStatic: return &activeSeedIndices_;
        case State::FruitAnimating: return &activeAnimatingFruitIndices_;
        case State::FruitReadyStatic: return &activeReadyFruitIndices_;
        case State::Disappearing: return &activeDisappearingIndices_;
        default: return nullptr;
    }
}

SeedSpatialIndex* SeedWorld::GridOf(State state) {
    return state == State::SeedStatic         ? &seedStaticGrid_
           : state == State::FruitReadyStatic ? &fruitReadyGrid_
                                              : nullptr;
}

// Looks up list and grid by the phase and position still stored, so it must run before either
// changes, or the row stays behind in its old place.
void SeedWorld::RemoveFromGameplayCollections(Row row) {
    const SeedHotState& hot = hotStates_[row];
    if (Rows* list = ListOf(hot.VisualState)) EraseRow(*list, row);
    if (SeedSpatialIndex* grid = GridOf(hot.VisualState)) grid->Remove(hot.Position, row);
}

// Doesn't leave the old phase: for a row already in one, RemoveFromGameplayCollections has to come
// first. The position must be set before a phase that has a grid.
void SeedWorld::EnterPhase(Row row, State state) {
    hotStates_[row].VisualState = state;
    if (Rows* list = ListOf(state)) list->push_back(row);
    if (SeedSpatialIndex* grid = GridOf(state)) grid->Insert(hotStates_[row].Position, row);
}

void SeedWorld::CommitLogicPosition(Row row, Vector2 position) {
    SeedHotState& hot = hotStates_[row];
    if (SeedSpatialIndex* grid = GridOf(hot.VisualState)) {
        grid->Remove(hot.Position, row);
        grid->Insert(position, row);
    }
    hot.Position = position;
}

void SeedWorld::Animate(Row row, const SeedAnimationState& animation) {
    animationStates_[row] = animation;
    // The flag keeps a row from being listed twice when its animation is replaced.
    if (!std::exchange(hotStates_[row].IsAnimated, true)) activeAnimationIndices_.push_back(row);
    SyncChunk(row);
}

bool SeedWorld::IsStaticSeedChunkEligible(Row row) const {
    return hotStates_[row].VisualState == State::SeedStatic &&
           animationStates_[row].Kind == SeedAnimationKind::None;
}

bool SeedWorld::IsOptimizedStableRenderEligible(Row row) const {
    return (hotStates_[row].VisualState == State::SeedStatic ||
            hotStates_[row].VisualState == State::FruitReadyStatic) &&
           animationStates_[row].Kind == SeedAnimationKind::None;
}

SeedRenderState SeedWorld::RenderStateOf(Row row) const {
    SeedRenderState state = renderStates_[row];
    state.VisualState = hotStates_[row].VisualState;
    state.StaticRenderEligible = IsStaticSeedChunkEligible(row);
    return state;
}

// A resting row is queued on each call, even if it is in a chunk already, as its position or look
// may have changed. A row that stops resting is queued once, as a removal. One that rested neither
// before nor now isn't queued.
void SeedWorld::SyncChunk(Row row) {
    const bool rests =
        chunksHoldFruits_ ? IsOptimizedStableRenderEligible(row) : IsStaticSeedChunkEligible(row);
    if (std::exchange(hotStates_[row].IsInChunk, rests) || rests)
        stableRenderChanges_.push_back({RenderStateOf(row), !rests});
}

bool SeedWorld::TryActivateSeed(SeedHandle handle, const SeedActivateRequest& request) {
    const std::optional<Row> row = ResolveLive(handle);
    if (!row || coldStates_[*row].IsFruit) return false;
    RemoveFromGameplayCollections(*row);
    EnterPhase(*row, State::FruitAnimating);
    SeedHotState& hot = hotStates_[*row];
    SeedRenderState& render = renderStates_[*row];
    // The fruit begins where the seed is drawn, which in mid-launch may differ from the logic
    // position. FruitAnimating has no grid, so the position can be written directly.
    hot.Position = render.Position;
    hot.Radius = RadiusOrDefault(request.FruitRadius);
    hot.SpawnTime = now_();
    SeedEventPayload& cold = coldStates_[*row];
    cold.IsFruit = true;
    cold.IsEnhanced = request.MakeEnhancedFruit;
    cold.Damage() = request.Damage.NotNegative();
    cold.SetSource(request.Source);
    cold.FruitMultiplier = request.FruitMultiplier;
    // Comes after damage and source are set, since the heirs copy them from here.
    PropagateInheritedDamage(*row);
    render.SpriteId = request.FruitSpriteId;
    render.Scale = Vector2::One();
    Animate(*row, SeedAnimationState::CreateTransformAnimation(now_(), hot.Rotation));
    return true;
}

bool SeedWorld::TryAmplifyFruit(SeedHandle handle, float sizeMultiplier, float damageBonusPercent) {
    const std::optional<Row> row = ResolveLive(handle);
    if ((sizeMultiplier <= 1 && damageBonusPercent <= 0) || !row || !coldStates_[*row].IsFruit) return false;
    SeedEventPayload& cold = coldStates_[*row];
    // Bonuses add up and start from the base damage: 50 and then 25 percent give a factor of 1.75,
    // so 100 becomes 175, where multiplying in turn would give 187.5. The total is held at 0 or
    // more.
    cold.FruitDamageBonusPercent = std::max(0.0f, cold.FruitDamageBonusPercent + damageBonusPercent);
    const float factor = 1 + cold.FruitDamageBonusPercent * 0.01f;
    cold.FruitDamage = DamageIntMath::Multiply(cold.FruitBaseDamage, factor);
    cold.SplitFruitDamage = DamageIntMath::Multiply(cold.SplitFruitBaseDamage, factor);
    cold.Inherited = cold.Damage();
    PropagateInheritedDamage(*row);

    const float size = std::max(1.0f, sizeMultiplier);
    SeedHotState& hot = hotStates_[*row];
    hot.Radius *= size;
    maxReadyFruitRadius_ = std::max(maxReadyFruitRadius_, hot.Radius);
    SeedRenderState& render = renderStates_[*row];
    // A fruit early in its launch may still have almost no size, and growing from zero would leave
    // it unseen.
    if (render.Scale.SquaredLength() <= 0.0001f) render.Scale = Vector2::One();
    render.Position = hot.Position;
    Animate(*row, SeedAnimationState::CreateAmplifyAnimation(now_(), render.Scale, render.Scale * size));
    return true;
}

// Only to its own heirs, not to theirs.
void SeedWorld::PropagateInheritedDamage(Row row) {
    const SeedEventPayload& fruit = coldStates_[row];
    const auto heirs = inheritedFruitDamageChildrenBySourceRuntimeId_.find(fruit.RuntimeId);
    if (heirs == inheritedFruitDamageChildrenBySourceRuntimeId_.end()) return;
    for (const Row heirRow : heirs->second) {
        if (hotStates_[heirRow].IsEnding) continue;
        SeedEventPayload& heir = coldStates_[heirRow];
        heir.Inherited = fruit.Damage();
        // An heir that is still a seed only notes the damage as inherited; one that is a fruit
        // changes its own at once.
        if (heir.IsFruit) heir.Damage() = fruit.Damage();
        heir.SetSource(fruit.SourceOfFruit());
        heir.SourceObject = fruit.SourceObject;
    }
}

bool SeedWorld::TryUpdatePosition(SeedHandle handle, Vector2 position) {
    const std::optional<Row> row = ResolveLive(handle);
    if (!row) return false;
    CommitLogicPosition(*row, position);
    renderStates_[*row].Position = position;
    SyncChunk(*row);
    return true;
}

bool SeedWorld::TrySetRuntimeFlag(SeedHandle handle, SeedRuntimeFlags flag, bool enabled) {
    const std::optional<Row> row = ResolveLive(handle);
    if (!row || flag == SeedRuntimeFlags::None) return false;
    hotStates_[*row].BlocksEnemy = enabled;
    // Only switched on here, since turning the flag off for one fruit says nothing of the others.
    // ClearAllImmediate resets it.
    hasBlockingFruits_ |= enabled;
    return true;
}

bool SeedWorld::TryConsumeFruit(SeedHandle handle) {
    const std::optional<Row> row = ResolveLive(handle);
    return row && coldStates_[*row].IsFruit && TryRemove(handle, SeedEndReason::Consumed);
}

bool SeedWorld::TryRemove(SeedHandle handle, SeedEndReason reason) {
    const std::optional<Row> row = ResolveLive(handle);
    if (row) RemoveResolvedIndex(*row, reason);
    return row.has_value();
}

void SeedWorld::RemoveResolvedIndex(Row row, SeedEndReason reason) {
    if (coldStates_[row].IsFruit && fruitActivations_) fruitActivations_->Unregister(coldStates_[row].Handle);
    hotStates_[row].IsEnding = true;
    RemoveFromGameplayCollections(row);
    // Scene unload skips both the fade and the OnEntityRemoved event.
    if (reason == SeedEndReason::SceneUnload)
        RemoveResolvedIndexImmediate(row);
    else
        BeginDisappearAtIndex(row, reason);
}

void SeedWorld::RemoveResolvedIndexImmediate(Row row) {
    EnterPhase(row, State::Consumed);
    Animate(row, {});
    FreeSlotOf(row);
}

// The listeners still read it as it was.
void SeedWorld::BeginDisappearAtIndex(Row row, SeedEndReason reason) {
    // One of them may fail, or reset the store.
    const ScopeExit fade([this, row, handle = coldStates_[row].Handle] {
        // Runs even when a listener throws. If one reset the store, the row may be out of range or
        // belong to another entry, which the handle reveals. Resolve is used and not ResolveLive,
        // since the row is marked as ending by now.
        if (!Resolve(handle)) return;
        hotStates_[row].Radius = 0;
        EnterPhase(row, State::Disappearing);
        Animate(row, SeedAnimationState::CreateDisappearAnimation(now_(), renderStates_[row].Scale));
        // From here the handle is dead, while the row lives on without it to play the fade.
        FreeSlotOf(row);
    });
    OnEntityRemoved.Raise(coldStates_[row].IsFruit ? SeedEntityKind::Fruit : SeedEntityKind::Seed, reason);
}

void SeedWorld::CompleteDisappearAtIndex(Row row) {
    hotStates_[row].VisualState = State::Consumed;
}

// Once for each row: a slot freed twice would be handed to two entries.
void SeedWorld::FreeSlotOf(Row row) {
    const std::int32_t slot = coldStates_[row].Handle.Slot;
    handleSlotToDenseIndex_[static_cast<std::size_t>(slot)].reset();
    freeSlots_.push_back(slot);
}

// What a listener adds to the list is ended too.
void SeedWorld::BeginDisappearAll(const Rows& list, SeedEndReason reason) {
    while (!list.empty()) RemoveResolvedIndex(list.back(), reason);
}

void SeedWorld::ClearAll(SeedEndReason reason) {
    if (reason == SeedEndReason::SceneUnload) return ClearAllImmediate();
    for (const Rows* list : {&activeSeedIndices_, &activeAnimatingFruitIndices_, &activeReadyFruitIndices_})
        BeginDisappearAll(*list, reason);
    // The rows just ended still have to fade, so the arrays stay for now. With a RuntimeCount of 0
    // there is nothing to wait for.
    resetStorageWhenEmpty_ = true;
    if (RuntimeCount() == 0) ClearAllImmediate();
}

void SeedWorld::ClearAllImmediate() {
    // Queued before the arrays go, since quads are removed by runtime id. Ids start at 1 again
    // afterwards, so a quad left behind would share its id with a new entry.
    for (Row row = 0; row < hotStates_.size(); ++row)
        if (hotStates_[row].IsInChunk) stableRenderChanges_.push_back({renderStates_[row], true});
    hotStates_.clear();
    coldStates_.clear();
    animationStates_.clear();
    renderStates_.clear();
    for (Rows* list : {&activeSeedIndices_, &activeAnimatingFruitIndices_, &activeReadyFruitIndices_,
                       &activeDisappearingIndices_, &activeAnimationIndices_})
        list->clear();
    // Slots start over, but versionSeed_ runs on, so a handle from before the reset differs from
    // that of the new entry in its slot.
    handleSlotToDenseIndex_.clear();
    freeSlots_.clear();
    inheritedFruitDamageChildrenBySourceRuntimeId_.clear();
    seedStaticGrid_.Clear();
    fruitReadyGrid_.Clear();
    maxReadyFruitRadius_ = 0;
    hasBlockingFruits_ = resetStorageWhenEmpty_ = false;
}

SeedReadonlyData SeedWorld::Read(Row row) const {
    const SeedHotState& hot = hotStates_[row];
    SeedReadonlyData data{coldStates_[row],
                          hot.Rotation,
                          hot.Radius,
                          hot.VisualState == State::FruitReadyStatic,
                          coldStates_[row].IsFruit ? hot.SpawnTime + ContactCooldown : 0,
                          hot.VisualState,
                          renderStates_[row].SpriteId,
                          hot.BlocksEnemy ? SeedRuntimeFlags::BlocksEnemy : SeedRuntimeFlags::None};
    // Moving a row doesn't touch its payload, so the logic position is written over the one copied
    // from there.
    data.Position = hot.Position;
    return data;
}

bool SeedWorld::TryGetReadonly(SeedHandle handle, SeedReadonlyData& data) const {
    const std::optional<Row> row = Resolve(handle);
    data = row ? Read(*row) : SeedReadonlyData();
    return row.has_value();
}

bool SeedWorld::TryGetReadonlyByRuntimeId(std::int32_t runtimeId, SeedReadonlyData& data) const {
    const bool isKnown = runtimeId > 0 && runtimeId <= std::ssize(coldStates_);
    // Id 3 is row 2. Going through the handle leaves out rows whose slot is freed, though they
    // still lie in the arrays.
    return TryGetReadonly(isKnown ? coldStates_[static_cast<Row>(runtimeId) - 1].Handle : SeedHandle(), data);
}

void SeedWorld::Query(const SeedSpatialIndex& grid, Vector2 center, float radius,
                      std::vector<SeedHandle>& results) const {
    results.clear();
    const ScratchList<Row> near;
    // The grid gives whole cells, so the distance is tested below; a row exactly on the rim counts
    // as inside.
    grid.QueryCircleNonAlloc(center, radius, *near);
    for (const Row row : near)
        if ((hotStates_[row].Position - center).SquaredLength() <= radius * radius)
            results.push_back(coldStates_[row].Handle);
}

void SeedWorld::QuerySeedsInRadiusNonAlloc(Vector2 center, float radius,
                                           std::vector<SeedHandle>& results) const {
    Query(seedStaticGrid_, center, radius, results);
}

void SeedWorld::QueryReadyFruitsInRadiusNonAlloc(Vector2 center, float radius,
                                                 std::vector<SeedHandle>& results) const {
    Query(fruitReadyGrid_, center, radius, results);
}

void SeedWorld::GetAllSeedsNonAlloc(std::vector<SeedHandle>& results) const {
    results.clear();
    for (const Row row : activeSeedIndices_) results.push_back(coldStates_[row].Handle);
}

void SeedWorld::GetAllSeedFruitsNonAlloc(std::vector<SeedHandle>& results) const {
    GetAllSeedsNonAlloc(results);
    for (const Rows* list : {&activeAnimatingFruitIndices_, &activeReadyFruitIndices_})
        for (const Row row : *list) results.push_back(coldStates_[row].Handle);
}

void SeedWorld::GetDebugSnapshotsNonAlloc(std::vector<SeedReadonlyData>& results) const {
    results.clear();
    for (const Rows* list : {&activeSeedIndices_, &activeAnimatingFruitIndices_, &activeReadyFruitIndices_,
                             &activeDisappearingIndices_})
        for (const Row row : *list) results.push_back(Read(row));
}

void SeedWorld::QueueAllRenderUpserts(bool includesFruits) {
    chunksHoldFruits_ = includesFruits;
    // What was pending, removals included, gives way to a full list of what rests, so this suits a
    // renderer that starts empty.
    stableRenderChanges_.clear();
    for (const Rows* list : {&activeSeedIndices_, &activeReadyFruitIndices_})
        for (const Row row : *list) SyncChunk(row);
}

void SeedWorld::ConsumeStableRenderChangesNonAlloc(std::vector<SeedStableRenderChange>& results) {
    results.clear();
    // The caller's emptied buffer becomes the new queue, which reuses its memory, and a change is
    // given out once.
    results.swap(stableRenderChanges_);
}

// Leaves out what rests in chunks, or it would be drawn twice. Fading rows are included.
void SeedWorld::GetRenderStatesNonAlloc(std::vector<SeedRenderState>& results) const {
    results.clear();
    for (const Rows* list : {&activeSeedIndices_, &activeAnimatingFruitIndices_, &activeReadyFruitIndices_,
                             &activeDisappearingIndices_})
        for (const Row row : *list)
            if (!hotStates_[row].IsInChunk && renderStates_[row].Alpha > 0)
                results.push_back(RenderStateOf(row));
}

}  // namespace game
