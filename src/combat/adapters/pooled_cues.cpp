/*
 * Shows cues by lending out prefab views from one pool per cue. Start takes an idle view or makes
 * one, places it, plays it and records the lease under a new handle; Stop ends the lease, restores
 * the view and returns it to its pool. Execute is a Start whose end is queued by time, and Tick
 * must be called regularly to stop those that are due. Idle views hang under an inactive root
 * object. A view that fails while being started or stopped is destroyed, not pooled.
 */
#include "combat/adapters/pooled_cues.h"

#include "combat/ability_system/definitions/definition_catalogs.h"
#include "engine/audio/audio_source.h"
#include "engine/registry/register.h"
#include "engine/render/material.h"
#include "engine/render/particle_system.h"
#include "engine/render/sprite.h"
#include "engine/render/sprite_renderer.h"

#include <cmath>
#include <limits>

namespace game {

REGISTER_TYPE(GameplayCueView)
    .Field("particles", &GameplayCueView::particles)
    .Field("sounds", &GameplayCueView::sounds);
REGISTER_TYPE(GameplayCuePrefabDefinition)
    .Field("Id", &GameplayCuePrefabDefinition::Id)
    .Field("Prefab", &GameplayCuePrefabDefinition::Prefab)
    .Field("ExecuteLifetime", &GameplayCuePrefabDefinition::ExecuteLifetime)
    .Field("AttachToTarget", &GameplayCuePrefabDefinition::AttachToTarget);

namespace {

using Restorers = std::vector<std::function<void()>>;

// Walks the part and its children, adding for each a closure with its present local pose. The
// reference is tested on restoring because a part may have been destroyed since.
void NotePlaces(SceneObject& part, Restorers& restorers) {
    const Transform& place = part.Transform();
    restorers.push_back([part = Ref(&part), position = place.LocalPosition(),
                         rotation = place.LocalRotation(), scale = place.LocalScale()] {
        if (!part) return;
        part->Transform().SetLocalPosition(position);
        part->Transform().SetLocalRotation(rotation);
        part->Transform().SetLocalScale(scale);
    });
    for (int index = 0; index < part.ChildCount(); ++index) NotePlaces(part.Child(index), restorers);
}

// Copies the renderer's present state into a closure, so that later changes to colour, sprite or
// material can be undone.
void NoteLook(SpriteRenderer& it, Restorers& restorers) {
    PropertySet properties;
    it.ReadProperties(properties);
    restorers.push_back([renderer = Ref(&it), properties, color = it.Color(),
                         material = Ref(it.AssignedMaterial()), sprite = Ref(it.Sprite()),
                         layer = it.SortingLayer(), order = it.SortingOrder(), isEnabled = it.IsEnabled(),
                         flipX = it.FlipX(), flipY = it.FlipY()] {
        if (!renderer) return;
        renderer->SetColor(color);
        renderer->SetSharedMaterial(material);
        renderer->SetSprite(sprite);
        renderer->SetSortingLayer(layer);
        renderer->SetSortingOrder(order);
        renderer->SetEnabled(isEnabled);
        renderer->SetFlipX(flipX);
        renderer->SetFlipY(flipY);
        renderer->ApplyProperties(properties);
    });
}

void Discard(const Ref<GameplayCueView>& view) {
    if (view) view->World().Destroy(view->Object());
}

}  // namespace

// ---- the view

void GameplayCueView::Initialize() {
    // The object itself gives at least one restorer, so a filled list means that the state was
    // noted. Noting it again on reuse could take an altered state for the original.
    if (!restorers_.empty()) return;
    NotePlaces(Object(), restorers_);
    for (SpriteRenderer* renderer : Object().GetAllBelow<SpriteRenderer>(true))
        NoteLook(*renderer, restorers_);
}

void GameplayCueView::Play() {
    for (const Ref<ParticleSystem>& system : particles) system->Play();
    for (const Ref<AudioSource>& sound : sounds) sound->Play();
}

void GameplayCueView::ResetForPool() {
    for (const Ref<ParticleSystem>& system : particles) system->StopAndClear();
    for (const Ref<AudioSource>& sound : sounds) sound->Stop();
    // Restores after particles and sounds are stopped.
    for (const auto& restore : restorers_) restore();
}

// ---- the service

PooledGameplayCueService::PooledGameplayCueService(const GameplayCueCatalog& catalog,
                                                   std::span<const GameplayCuePrefabDefinition> definitions,
                                                   const IGameplayClock& clock, ResolveTarget resolveTarget)
    : resolveTarget_(std::move(resolveTarget)), clock_(clock) {
    for (const GameplayCuePrefabDefinition& it : definitions) {
        // The lifetime must be finite as well as positive, since it is added to the clock to give
        // the time of expiry.
        if (!it.Prefab || !it.Prefab->TryGet<GameplayCueView>() || !std::isfinite(it.ExecuteLifetime) ||
            it.ExecuteLifetime <= 0)
            ThrowArgument("Cue 缺少预制体或有效瞬时寿命。");
        if (!pools_.emplace(catalog.Resolve(it.Id).value, Pool{it}).second)
            ThrowArgument(Format("The cue {0} is defined twice.", it.Id));
    }
    // Cue ids run from 1 to the count, so this finds a cue without a pool now instead of at its
    // first Start.
    for (std::int32_t id = 1; id <= catalog.Count(); ++id)
        if (!pools_.contains(id))
            ThrowArgument("已注册 Cue 没有表现定义：" + catalog.GetAssetId(GameplayCueId(id)));
    poolRoot_ = &World::Current().Create("Gameplay Ability System Cue Pool");
    poolRoot_->SetActive(false);
}

void PooledGameplayCueService::Position(const Lease& lease, const GameplayCueRequest& request) const {
    const bool attaches = lease.pool->Definition.AttachToTarget;
    // An attached cue sits at its target's origin and ignores the request's position; a free one
    // has no parent and takes the position with z 0.
    Transform* target = attaches ? resolveTarget_(request.target) : nullptr;
    if (attaches && !target) ThrowInvalidOperation("Cue 挂点拥有者已失效。");
    lease.view->Object().SetParent(target ? &target->Object() : nullptr, false);
    lease.view->Transform().SetLocalPosition(target ? Vector3() : Vector3(request.position, 0));
}

std::int32_t PooledGameplayCueService::Start(const GameplayCueRequest& request) {
    if (disposed_) ThrowDisposed("PooledGameplayCueService");
    const auto found = pools_.find(request.cueId.value);
    if (found == pools_.end()) ThrowArgument(Format("There is no cue {0}.", request.cueId.value));
    // Tested before the increment, which would overflow. Handles start at 1 and are not reused, so
    // a late Stop cannot hit another cue.
    if (nextHandle_ == std::numeric_limits<std::int32_t>::max())
        ThrowInvalidOperation("The cue handles are used up.");
    const std::int32_t handle = ++nextHandle_;
    // The lease may point into the map, because elements of an unordered map keep their address
    // and pools are only removed by Dispose.
    Lease lease{&found->second};
    // Skips idle views that were destroyed meanwhile. With A below a dead one, the first pass
    // takes the dead one and pops it, the second takes A and pops it, and the loop ends.
    for (auto& idle = lease.pool->Idle; !lease.view && !idle.empty(); idle.pop_back())
        lease.view = idle.back();
    if (!lease.view)
        lease.view =
            &Instantiate(*lease.pool->Definition.Prefab, {.parent = poolRoot_.Get()}).Get<GameplayCueView>();
    try {
        // Must come before Position, so that a new view notes the state it was made with.
        lease.view->Initialize();
        // Kept inactive while it moves out from under the pool root, so that it does not appear at
        // its old place.
        lease.view->Object().SetActive(false);
        Position(lease, request);
        lease.view->Object().SetActive(true);
        lease.view->Play();
    } catch (...) {
        Discard(lease.view);
        throw;
    }
    active_.emplace(handle, lease);
    return handle;
}

void PooledGameplayCueService::Execute(const GameplayCueRequest& request) {
    const std::int32_t handle = Start(request);
    // At time 10 with a lifetime of 2, the cue is due at 12. The handle stays in the queue, as the
    // caller does not get it.
    expiries_.emplace(clock_.Time() + pools_.at(request.cueId.value).Definition.ExecuteLifetime, handle);
}

void PooledGameplayCueService::Update(std::int32_t handle, const GameplayCueRequest& request) {
    if (const auto found = active_.find(handle); found != active_.end() && found->second.view)
        Position(found->second, request);
}

void PooledGameplayCueService::Stop(std::int32_t handle, const GameplayCueRequest&) {
    // Taking the lease out first makes a second Stop do nothing, and leaves no active entry behind
    // if the reset throws. A destroyed view is dropped here and does not reach the idle list.
    const auto node = active_.extract(handle);
    if (!node || !node.mapped().view) return;
    const Lease& lease = node.mapped();
    try {
        lease.view->Object().SetActive(false);
        lease.view->Object().SetParent(poolRoot_.Get(), false);
        lease.view->ResetForPool();
    } catch (...) {
        Discard(lease.view);
        throw;
    }
    lease.pool->Idle.push_back(lease.view);
}

void PooledGameplayCueService::Tick() {
    // The earliest expiry is on top, so the loop can end at the first that is not due. One that is
    // due exactly now counts.
    while (!expiries_.empty() && expiries_.top().first <= clock_.Time()) {
        const std::int32_t handle = expiries_.top().second;
        // Removed before Stop, so that a failing Stop is not tried again on the next tick. If the
        // cue was stopped by hand, Stop finds nothing.
        expiries_.pop();
        Stop(handle, {});
    }
}

void PooledGameplayCueService::Dispose() {
    // Makes a second call harmless, such as the one from the destructor after an explicit Dispose.
    if (std::exchange(disposed_, true)) return;
    // Active views hang under their targets or under nothing, so they are destroyed one by one;
    // the idle ones hang under the pool root.
    for (const auto& [handle, lease] : std::exchange(active_, {})) Discard(lease.view);
    pools_.clear();
    expiries_ = {};
    if (poolRoot_) poolRoot_->World().Destroy(*poolRoot_);
}

}  // namespace game
