// The hooks of components: when each of them is due, and the end of objects.

#include "engine/scene/rect_transform.h"
#include "engine/scene/routine.h"
#include "engine/scene/world.h"

#include <algorithm>

namespace engine {
namespace {

bool Precedes(const Ref<Component>& a, const Ref<Component>& b) {
    return HookPlace::Of(*a) < HookPlace::Of(*b);
}

}  // namespace

void World::ActivateTrees(std::span<SceneObject* const> roots) {
    std::vector<Ref<Component>> due;
    const std::function<void(SceneObject&)> activate = [&](SceneObject& object) {
        if (!object.isActiveSelf_ || object.isDormant_) return;
        object.isActive_ = true;
        for (const auto& component : object.components_) due.emplace_back(*component);
        for (const auto& child : object.children_) activate(*child);
    };
    for (SceneObject* root : roots) activate(*root);
    WakeComponents(due);
}

void World::WakeComponents(std::vector<Ref<Component>>& components) {
    std::sort(components.begin(), components.end(), Precedes);
    // Hooks may end, switch or wake any of the others, so each is asked again before its turn.
    for (const Ref<Component>& ref : components)
        if (Component* component = ref.Get())
            if (!component->wasCreated_ && component->object_->isActive_) RunCreated(*component);
    for (const Ref<Component>& ref : components)
        if (Component* component = ref.Get())
            if (component->wasCreated_ && component->IsActiveAndEnabled()) TurnOn(*component);
}

void World::RunCreated(Component& component) {
    component.wasCreated_ = true;
    if (!(component.class_->Hooks() & kHookCreate)) return;
    component.isCreating_ = true;
    RunHook(component, [](Component& self) { self.OnCreate(); });
    component.isCreating_ = false;
}

void World::TurnOn(Component& component) {
    if (component.isLive_ || component.wasEnded_) return;
    component.isLive_ = true;
    const std::uint32_t hooks = component.class_->Hooks();
    if (hooks & kHookFixedUpdate) fixed_.Join(component);
    if (hooks & kHookUpdate) update_.Join(component);
    if (hooks & kHookLateUpdate) late_.Join(component);
    if (!component.wasStarted_) {
        if (hooks & kHookStart)
            starts_.emplace_back(component);
        else
            component.wasStarted_ = true;
    }
    RunHook(component, [](Component& self) { self.OnLiveChanged(true); });
    if (hooks & kHookEnable) RunHook(component, [](Component& self) { self.OnEnable(); });
}

void World::TurnOff(Component& component) {
    if (!component.isLive_) return;
    component.isLive_ = false;
    const std::uint32_t hooks = component.class_->Hooks();
    if (hooks & kHookFixedUpdate) fixed_.Leave(component);
    if (hooks & kHookUpdate) update_.Leave(component);
    if (hooks & kHookLateUpdate) late_.Leave(component);
    RunHook(component, [](Component& self) { self.OnLiveChanged(false); });
    if (hooks & kHookDisable) RunHook(component, [](Component& self) { self.OnDisable(); });
}

void World::DeactivateTree(SceneObject& root) {
    std::vector<Ref<Component>> live;
    root.VisitBelow([&](SceneObject& object) {
        if (!object.isActive_) return;
        object.isActive_ = false;
        for (const auto& component : object.components_) live.emplace_back(*component);
    });
    std::sort(live.begin(), live.end(), Precedes);
    for (const Ref<Component>& ref : live)
        if (Component* component = ref.Get())
            if (!component->object_->isActive_) TurnOff(*component);
    for (const Ref<Component>& ref : live)
        if (Component* component = ref.Get())
            if (!component->object_->isActive_) component->StopRoutines();
}

void World::RunPendingStarts() {
    while (!starts_.empty()) {
        std::vector<Ref<Component>> due = std::exchange(starts_, {});
        std::erase_if(due, [](const Ref<Component>& ref) { return !ref; });
        std::sort(due.begin(), due.end(), Precedes);
        for (const Ref<Component>& ref : due) {
            Component* component = ref.Get();
            // Who is off now is put on the list again when it is switched on.
            if (!component || !component->isLive_ || component->wasStarted_) continue;
            component->wasStarted_ = true;
            RunHook(*component, [](Component& self) { self.OnStart(); });
        }
    }
}

// ---- ends

void World::Destroy(SceneObject& object) {
    if (object.world_ != this) ThrowInvalidOperation("'" + object.Path() + "' is not in this world.");
    if (object.isDoomed_) return;
    object.isDoomed_ = true;
    doomedObjects_.emplace_back(object);
}

void World::Destroy(Component& component) {
    doomedComponents_.emplace_back(component);
}

void World::DestroyNow(SceneObject& object) {
    if (object.world_ != this) ThrowInvalidOperation("'" + object.Path() + "' is not in this world.");
    object.isDoomed_ = true;
    if (IsRunningIn(object))
        afterHook_.emplace_back(static_cast<Tracked&>(object));
    else
        EndObject(object);
}

void World::DestroyNow(Component& component) {
    for (const HookFrame* frame = running_; frame; frame = frame->outer)
        if (frame->component == &component) {
            afterHook_.emplace_back(static_cast<Tracked&>(component));
            return;
        }
    EndComponent(component);
}

bool World::IsRunningIn(const SceneObject& object) const {
    for (const HookFrame* frame = running_; frame; frame = frame->outer) {
        const SceneObject* at = frame->component->object_;
        if (at == &object || at->IsBelow(object)) return true;
    }
    return false;
}

void World::FinishPostponed() {
    for (const Ref<Tracked>& ref : std::exchange(afterHook_, {})) {
        if (auto* object = ref.As<SceneObject>())
            DestroyNow(*object);
        else if (auto* component = ref.As<Component>())
            DestroyNow(*component);
    }
}

void World::EndDoomed() {
    // What the hooks of the dying destroy goes in the same sweep.
    while (!doomedObjects_.empty() || !doomedComponents_.empty()) {
        for (const Ref<Component>& ref : std::exchange(doomedComponents_, {}))
            if (Component* component = ref.Get()) EndComponent(*component);
        for (const Ref<SceneObject>& ref : std::exchange(doomedObjects_, {}))
            if (SceneObject* object = ref.Get()) EndObject(*object);
    }
}

void World::EndObject(SceneObject& object) {
    if (object.isEnding_ || object.IsDestroyed()) return;
    object.isEnding_ = true;
    DeactivateTree(object);
    // Hooks may add components, so ask until nobody is left.
    for (bool isSettled = false; !isSettled;) {
        std::vector<Ref<Component>> due;
        object.VisitBelow([&](SceneObject& part) {
            part.isEnding_ = true;
            for (const auto& component : part.components_)
                if (!component->wasEnded_) due.emplace_back(*component);
        });
        isSettled = due.empty();
        std::sort(due.begin(), due.end(), Precedes);
        for (const Ref<Component>& ref : due) {
            Component* component = ref.Get();
            if (!component || component->wasEnded_) continue;
            component->StopRoutines();
            component->wasEnded_ = true;
            if (component->wasCreated_ && component->class_->Hooks() & kHookDestroy)
                RunHook(*component, [](Component& self) { self.OnDestroy(); });
        }
    }
    SceneObject* const parent = object.parent_;
    if (parent) TellFamily(object);
    object.VisitBelow([&](SceneObject& part) {
        for (const auto& component : part.components_) {
            Unindex(*component);
            component->EndLife();
        }
        part.transform_.EndLife();
        part.EndLife();
    });
    deadObjects_.push_back(object.Release());
}

void World::EndComponent(Component& component) {
    if (component.wasEnded_ || component.IsDestroyed()) return;
    TurnOff(component);
    component.StopRoutines();
    component.wasEnded_ = true;
    if (component.wasCreated_ && component.class_->Hooks() & kHookDestroy)
        RunHook(component, [](Component& self) { self.OnDestroy(); });
    Unindex(component);
    component.EndLife();
    auto& siblings = component.object_->components_;
    const auto found =
        std::find_if(siblings.begin(), siblings.end(), [&](const auto& c) { return c.get() == &component; });
    deadComponents_.push_back(std::move(*found));
    siblings.erase(found);
}

}  // namespace engine
