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

constexpr float kSmallestCell = 0.1f;

float RadiusOrDefault(float radius) {
    return radius > 0 ? radius : SeedWorld::DefaultFruitRadius;
}

// Keeps the order. What goes is mostly among the youngest, or the oldest.
void EraseRow(std::vector<std::size_t>& rows, std::size_t row) {
    const auto place = !rows.empty() && rows.back() == row ? rows.end() - 1 : std::ranges::find(rows, row);
    if (place != rows.end()) rows.erase(place);
}

}  // namespace

SeedWorld::SeedWorld(float gridCellSize, std::function<double()> now)
    : now_(std::move(now)),
      seedGrid_(std::max(gridCellSize, kSmallestCell)),
      readyFruitGrid_(std::max(gridCellSize, kSmallestCell)) {}

SeedHandle SeedWorld::Spawn(const SeedSpawnRequest& request, bool isFruit) {
    const Row row = hot_.size();
    if (freeSlots_.empty()) {
        freeSlots_.push_back(TotalSlotCount());
        rowBySlot_.emplace_back();
    }
    if (++lastVersion_ == 0) lastVersion_ = 1;
    const SeedHandle handle{freeSlots_.back(), lastVersion_};
    freeSlots_.pop_back();
    rowBySlot_[static_cast<std::size_t>(handle.Slot)] = row;

    SeedEventPayload& cold = cold_.emplace_back(request);
    cold.RuntimeId = static_cast<std::int32_t>(row) + 1;
    cold.Handle = handle;
    cold.IsFruit = isFruit;
    cold.Damage() = isFruit ? request.NotNegative() : SeedFruitDamage();
    cold.SeedBaseDamage = isFruit ? 0 : std::max(0, request.SeedBaseDamage);
    cold.Inherited = request.Inherited.NotNegative();
    if (cold.InheritedFruitDamageSourceRuntimeId > 0)
        heirsByRuntimeId_[cold.InheritedFruitDamageSourceRuntimeId].push_back(row);

    const Vector2 target = request.LaunchTarget
                               ? *request.LaunchTarget
                               : SeedAnimationState::ResolveRandomLaunchTarget(request.Position);
    const float rotation = Random::Shared().Range(0.0f, 360.0f);
    hot_.push_back({request.Position, rotation, isFruit ? RadiusOrDefault(request.Radius) : 0, now_()});
    renders_.push_back({cold.RuntimeId, request.SpriteId, request.Position, {}, rotation});
    animations_.emplace_back();
    SetPhase(row, isFruit ? State::FruitAnimating : State::SeedStatic);
    Animate(row, SeedAnimationState::CreateLaunchAnimation(now_(), request.Position, target, rotation));
    return handle;
}

SeedHandle SeedWorld::SpawnFruitCopy(SeedHandle original) {
    SeedReadonlyData fruit;
    if (!TryGetReadonly(original, fruit) || !fruit.IsFruit) return {};
    fruit.SeedSourceID.clear();
    fruit.SeedSourceTower = nullptr;
    fruit.SeedSourceEntityID = 0;
    return SpawnFruit({fruit, fruit.SpriteId, fruit.Radius});
}

std::optional<SeedWorld::Row> SeedWorld::Resolve(SeedHandle handle) const {
    if (!handle.IsValid() || handle.Slot >= TotalSlotCount()) return std::nullopt;
    const std::optional<Row> row = rowBySlot_[static_cast<std::size_t>(handle.Slot)];
    return row && cold_[*row].Handle == handle ? row : std::nullopt;
}

std::optional<SeedWorld::Row> SeedWorld::ResolveLive(SeedHandle handle) const {
    const std::optional<Row> row = Resolve(handle);
    return row && !hot_[*row].IsEnding ? row : std::nullopt;
}

SeedWorld::Rows* SeedWorld::ListOf(State state) {
    switch (state) {
        case State::SeedStatic: return &seeds_;
        case State::FruitAnimating: return &growingFruits_;
        case State::FruitReadyStatic: return &readyFruits_;
        case State::Disappearing: return &disappearing_;
        default: return nullptr;
    }
}

SeedSpatialIndex* SeedWorld::GridOf(State state) {
    return state == State::SeedStatic         ? &seedGrid_
           : state == State::FruitReadyStatic ? &readyFruitGrid_
                                              : nullptr;
}

// The one place where a row changes its list and its grid.
void SeedWorld::SetPhase(Row row, State state) {
    SeedHotState& hot = hot_[row];
    if (Rows* list = ListOf(hot.VisualState)) EraseRow(*list, row);
    if (SeedSpatialIndex* grid = GridOf(hot.VisualState)) grid->Remove(hot.Position, row);
    hot.VisualState = state;
    if (Rows* list = ListOf(state)) list->push_back(row);
    if (SeedSpatialIndex* grid = GridOf(state)) grid->Insert(hot.Position, row);
}

void SeedWorld::MoveLogically(Row row, Vector2 position) {
    SeedHotState& hot = hot_[row];
    if (SeedSpatialIndex* grid = GridOf(hot.VisualState)) {
        grid->Remove(hot.Position, row);
        grid->Insert(position, row);
    }
    hot.Position = position;
}

void SeedWorld::Animate(Row row, const SeedAnimationState& animation) {
    animations_[row] = animation;
    if (!std::exchange(hot_[row].IsAnimated, true)) animated_.push_back(row);
    SyncChunk(row);
}

void SeedWorld::SyncChunk(Row row) {
    SeedHotState& hot = hot_[row];
    const bool rests = animations_[row].Kind == SeedAnimationKind::None &&
                       (hot.VisualState == State::SeedStatic ||
                        (hot.VisualState == State::FruitReadyStatic && chunksHoldFruits_));
    if (rests || hot.IsInChunk) stableChanges_.push_back({renders_[row], !rests});
    hot.IsInChunk = rests;
}

bool SeedWorld::TryActivateSeed(SeedHandle handle, const SeedActivateRequest& request) {
    const std::optional<Row> row = ResolveLive(handle);
    if (!row || cold_[*row].IsFruit) return false;
    SetPhase(*row, State::FruitAnimating);
    SeedHotState& hot = hot_[*row];
    SeedRenderState& render = renders_[*row];
    hot.Position = render.Position;
    hot.Radius = RadiusOrDefault(request.FruitRadius);
    hot.SpawnTime = now_();
    SeedEventPayload& cold = cold_[*row];
    cold.IsFruit = true;
    cold.IsEnhanced = request.MakeEnhancedFruit;
    cold.Damage() = request.Damage.NotNegative();
    cold.SetSource(request.Source);
    cold.FruitMultiplier = request.FruitMultiplier;
    PropagateInheritedDamage(*row);
    render.SpriteId = request.FruitSpriteId;
    render.Scale = Vector2::One();
    Animate(*row, SeedAnimationState::CreateTransformAnimation(now_(), hot.Rotation));
    return true;
}

bool SeedWorld::TryAmplifyFruit(SeedHandle handle, float sizeMultiplier, float damageBonusPercent) {
    const std::optional<Row> row = ResolveLive(handle);
    if ((sizeMultiplier <= 1 && damageBonusPercent <= 0) || !row || !cold_[*row].IsFruit) return false;
    SeedEventPayload& cold = cold_[*row];
    cold.FruitDamageBonusPercent = std::max(0.0f, cold.FruitDamageBonusPercent + damageBonusPercent);
    const float factor = 1 + cold.FruitDamageBonusPercent * 0.01f;
    cold.FruitDamage = DamageIntMath::Multiply(cold.FruitBaseDamage, factor);
    cold.SplitFruitDamage = DamageIntMath::Multiply(cold.SplitFruitBaseDamage, factor);
    cold.Inherited = cold.Damage();
    PropagateInheritedDamage(*row);

    const float size = std::max(1.0f, sizeMultiplier);
    SeedHotState& hot = hot_[*row];
    hot.Radius *= size;
    maxReadyFruitRadius_ = std::max(maxReadyFruitRadius_, hot.Radius);
    SeedRenderState& render = renders_[*row];
    if (render.Scale.SquaredLength() <= 0.0001f) render.Scale = Vector2::One();
    render.Position = hot.Position;
    Animate(*row, SeedAnimationState::CreateAmplifyAnimation(now_(), render.Scale, render.Scale * size));
    return true;
}

// Only to its own heirs, not to theirs.
void SeedWorld::PropagateInheritedDamage(Row row) {
    const SeedEventPayload& fruit = cold_[row];
    const auto heirs = heirsByRuntimeId_.find(fruit.RuntimeId);
    if (heirs == heirsByRuntimeId_.end()) return;
    for (const Row heirRow : heirs->second) {
        if (hot_[heirRow].IsEnding) continue;
        SeedEventPayload& heir = cold_[heirRow];
        heir.Inherited = fruit.Damage();
        if (heir.IsFruit) heir.Damage() = fruit.Damage();
        heir.SetSource(fruit.SourceOfFruit());
        heir.SourceObject = fruit.SourceObject;
    }
}

bool SeedWorld::TryUpdatePosition(SeedHandle handle, Vector2 position) {
    const std::optional<Row> row = ResolveLive(handle);
    if (!row) return false;
    MoveLogically(*row, position);
    renders_[*row].Position = position;
    SyncChunk(*row);
    return true;
}

bool SeedWorld::TrySetRuntimeFlag(SeedHandle handle, SeedRuntimeFlags flag, bool enabled) {
    const std::optional<Row> row = ResolveLive(handle);
    if (!row || flag == SeedRuntimeFlags::None) return false;
    hot_[*row].BlocksEnemy = enabled;
    hasBlockingFruits_ |= enabled;
    return true;
}

bool SeedWorld::TryConsumeFruit(SeedHandle handle) {
    const std::optional<Row> row = ResolveLive(handle);
    return row && cold_[*row].IsFruit && TryRemove(handle, SeedEndReason::Consumed);
}

bool SeedWorld::TryRemove(SeedHandle handle, SeedEndReason reason) {
    const std::optional<Row> row = ResolveLive(handle);
    if (row) End(*row, reason);
    return row.has_value();
}

void SeedWorld::End(Row row, SeedEndReason reason) {
    const SeedHandle handle = cold_[row].Handle;
    const bool isFruit = cold_[row].IsFruit, isAtOnce = reason == SeedEndReason::SceneUnload;
    if (isFruit && fruitActivations_) fruitActivations_->Unregister(handle);
    hot_[row].IsEnding = true;
    SetPhase(row, isAtOnce ? State::Consumed : State::Disappearing);
    Animate(row, isAtOnce ? SeedAnimationState()
                          : SeedAnimationState::CreateDisappearAnimation(now_(), renders_[row].Scale));
    // A listener may fail, or reset the store.
    const ScopeExit freeSlot([&] {
        if (!Resolve(handle)) return;
        rowBySlot_[static_cast<std::size_t>(handle.Slot)].reset();
        freeSlots_.push_back(handle.Slot);
    });
    if (!isAtOnce) OnEntityRemoved.Raise(isFruit ? SeedEntityKind::Fruit : SeedEntityKind::Seed, reason);
}

void SeedWorld::ClearAll(SeedEndReason reason) {
    if (reason == SeedEndReason::SceneUnload) return ClearAllImmediate();
    for (const Rows* list : {&seeds_, &growingFruits_, &readyFruits_})
        while (!list->empty()) End(list->back(), reason);
    resetStorageWhenEmpty_ = true;
    if (RuntimeCount() == 0) ClearAllImmediate();
}

void SeedWorld::ClearAllImmediate() {
    for (Row row = 0; row < hot_.size(); ++row)
        if (hot_[row].IsInChunk) stableChanges_.push_back({renders_[row], true});
    hot_.clear();
    cold_.clear();
    animations_.clear();
    renders_.clear();
    for (Rows* list : {&seeds_, &growingFruits_, &readyFruits_, &disappearing_, &animated_}) list->clear();
    rowBySlot_.clear();
    freeSlots_.clear();
    heirsByRuntimeId_.clear();
    seedGrid_.Clear();
    readyFruitGrid_.Clear();
    maxReadyFruitRadius_ = 0;
    hasBlockingFruits_ = resetStorageWhenEmpty_ = false;
}

SeedReadonlyData SeedWorld::Read(Row row) const {
    const SeedHotState& hot = hot_[row];
    SeedReadonlyData data{cold_[row],
                          hot.Rotation,
                          hot.Radius,
                          hot.VisualState == State::FruitReadyStatic,
                          cold_[row].IsFruit ? hot.SpawnTime + ContactCooldown : 0,
                          hot.VisualState,
                          renders_[row].SpriteId,
                          hot.BlocksEnemy ? SeedRuntimeFlags::BlocksEnemy : SeedRuntimeFlags::None};
    data.Position = hot.Position;
    return data;
}

bool SeedWorld::TryGetReadonly(SeedHandle handle, SeedReadonlyData& data) const {
    const std::optional<Row> row = Resolve(handle);
    data = row ? Read(*row) : SeedReadonlyData();
    return row.has_value();
}

bool SeedWorld::TryGetReadonlyByRuntimeId(std::int32_t runtimeId, SeedReadonlyData& data) const {
    const bool isKnown = runtimeId > 0 && runtimeId <= std::ssize(cold_);
    return TryGetReadonly(isKnown ? cold_[static_cast<Row>(runtimeId) - 1].Handle : SeedHandle(), data);
}

void SeedWorld::Query(const SeedSpatialIndex& grid, Vector2 center, float radius,
                      std::vector<SeedHandle>& results) const {
    results.clear();
    const ScratchList<Row> near;
    grid.QueryCircleNonAlloc(center, radius, *near);
    for (const Row row : near)
        if ((hot_[row].Position - center).SquaredLength() <= radius * radius)
            results.push_back(cold_[row].Handle);
}

void SeedWorld::QuerySeedsInRadiusNonAlloc(Vector2 center, float radius,
                                           std::vector<SeedHandle>& results) const {
    Query(seedGrid_, center, radius, results);
}

void SeedWorld::QueryReadyFruitsInRadiusNonAlloc(Vector2 center, float radius,
                                                 std::vector<SeedHandle>& results) const {
    Query(readyFruitGrid_, center, radius, results);
}

void SeedWorld::GetAllSeedsNonAlloc(std::vector<SeedHandle>& results) const {
    results.clear();
    for (const Row row : seeds_) results.push_back(cold_[row].Handle);
}

void SeedWorld::GetAllSeedFruitsNonAlloc(std::vector<SeedHandle>& results) const {
    GetAllSeedsNonAlloc(results);
    for (const Rows* list : {&growingFruits_, &readyFruits_})
        for (const Row row : *list) results.push_back(cold_[row].Handle);
}

void SeedWorld::GetDebugSnapshotsNonAlloc(std::vector<SeedReadonlyData>& results) const {
    results.clear();
    for (const Rows* list : {&seeds_, &growingFruits_, &readyFruits_, &disappearing_})
        for (const Row row : *list) results.push_back(Read(row));
}

void SeedWorld::QueueAllStableRenderUpserts(bool includesFruits) {
    chunksHoldFruits_ = includesFruits;
    stableChanges_.clear();
    for (const Rows* list : {&seeds_, &readyFruits_})
        for (const Row row : *list) SyncChunk(row);
}

void SeedWorld::ConsumeStableRenderChangesNonAlloc(std::vector<SeedStableRenderChange>& results) {
    results.clear();
    results.swap(stableChanges_);
}

void SeedWorld::GetRenderStatesNonAlloc(std::vector<SeedRenderState>& results) const {
    results.clear();
    for (const Rows* list : {&seeds_, &growingFruits_, &readyFruits_, &disappearing_})
        for (const Row row : *list)
            if (!hot_[row].IsInChunk && renders_[row].Alpha > 0) results.push_back(renders_[row]);
}

}  // namespace game
