// The hooks of components: when each of them is due, and the end of objects.

#include "engine/base/scratch_list.h"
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
    ScratchList<Ref<Component>> due;
    const std::function<void(SceneObject&)> activate = [&](SceneObject& object) {
        if (!object.MayBeActive()) return;
        object.isActive_ = true;
        for (const auto& component : object.components_) due->emplace_back(*component);
        for (const auto& child : object.children_) activate(*child);
    };
    for (SceneObject* root : roots) activate(*root);
    WakeComponents(*due);
}

void World::WakeComponents(std::vector<Ref<Component>>& components) {
    std::sort(components.begin(), components.end(), Precedes);
    for (const Ref<Component>& ref : components) ref->awaitsEnable_ = !ref->isLive_;
    // Hooks may end, switch or wake any of the others, so each is asked again before its turn.
    for (const Ref<Component>& ref : components)
        if (Component* component = ref.Get())
            if (!component->wasCreated_ && component->object_->isActive_) RunCreated(*component);
    for (const Ref<Component>& ref : components)
        if (Component* component = ref.Get()) {
            component->awaitsEnable_ = false;
            if (component->wasCreated_ && component->IsActiveAndEnabled()) TurnOn(*component);
        }
}

void World::RunCreated(Component& component) {
    component.wasCreated_ = true;
    if (component.class_->Hooks() & kHookCreate) RunHook(component, [](Component& self) { self.OnCreate(); });
}

void World::TurnOn(Component& component) {
    if (component.isLive_ || component.isEnding_) return;
    component.isLive_ = true;
    component.awaitsEnable_ = false;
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
    TellSwitch(component);
}

void World::TurnOff(Component& component) {
    if (!component.isLive_) return;
    component.isLive_ = false;
    const std::uint32_t hooks = component.class_->Hooks();
    if (hooks & kHookFixedUpdate) fixed_.Leave(component);
    if (hooks & kHookUpdate) update_.Leave(component);
    if (hooks & kHookLateUpdate) late_.Leave(component);
    TellSwitch(component);
}

// One hook around both notices: whoever waits for a hook to return must not end the component between them.
void World::TellSwitch(Component& component) {
    RunHook(component, [this, isLive = component.isLive_](Component& self) {
        RunHook(self, [=](Component& c) { c.OnLiveChanged(isLive); });
        const std::uint32_t hooks = self.class_->Hooks();
        if (self.isLive_ != isLive || !(hooks & (isLive ? kHookEnable : kHookDisable))) return;
        RunHook(self, [=](Component& c) { isLive ? c.OnEnable() : c.OnDisable(); });
    });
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
    if (object.world_ != this) ThrowInvalidOperation(object.Description() + " is not in this world.");
    if (object.isDoomed_) return;
    object.isDoomed_ = true;
    doomed_.emplace_back(object);
}

void World::Destroy(Component& component) {
    if (component.object_->world_ != this)
        ThrowInvalidOperation(component.Description() + " is not in this world.");
    doomed_.emplace_back(component);
}

void World::DestroyNow(SceneObject& object) {
    if (object.world_ != this) ThrowInvalidOperation(object.Description() + " is not in this world.");
    object.isDoomed_ = true;
    if (IsRunningIn(object))
        afterHook_.emplace_back(static_cast<Tracked&>(object));
    else
        EndObject(object);
}

void World::DestroyNow(Component& component) {
    if (component.object_->world_ != this)
        ThrowInvalidOperation(component.Description() + " is not in this world.");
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
    while (!doomed_.empty())
        for (const Ref<Tracked>& ref : std::exchange(doomed_, {})) {
            if (auto* object = ref.As<SceneObject>())
                EndObject(*object);
            else if (auto* component = ref.As<Component>())
                EndComponent(*component);
        }
}

// Its hooks may add components, move objects in and out, or end a tree that we are in. So everything is asked
// again after each of them.
void World::EndObject(SceneObject& object) {
    if (object.isEnding_ || object.IsDestroyed()) return;
    object.isEndRoot_ = object.isEnding_ = true;
    DeactivateTree(object);
    while (!object.IsDestroyed()) {
        std::vector<Ref<Component>> due;
        object.VisitBelow([&](SceneObject& part) {
            part.isEnding_ = true;
            for (const auto& component : part.components_)
                if (!component->wasEnded_) due.emplace_back(*component);
        });
        if (due.empty()) break;
        std::sort(due.begin(), due.end(), Precedes);
        for (const Ref<Component>& ref : due)
            if (Component* component = ref.Get())
                if (component->object_->isEnding_) RunDestroyed(*component);
    }
    if (object.IsDestroyed()) return;
    TellFamily(object);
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
    if (component.isEnding_ || component.IsDestroyed()) return;
    component.isEnding_ = true;
    TurnOff(component);
    RunDestroyed(component);
    if (!component.IsDestroyed()) Remove(component);
}

void World::RunDestroyed(Component& component) {
    // Each clean-up may end a tree that it is in, or move it to where it lives on.
    const auto isDue = [&] {
        return !component.wasEnded_ && (component.isEnding_ || component.object_->isEnding_);
    };
    // Still on, when a tree above ended while ours was being switched off.
    if (isDue()) TurnOff(component);
    if (isDue()) component.StopRoutines();
    if (!isDue()) return;
    component.isEnding_ = component.wasEnded_ = true;
    if (component.wasCreated_ && component.class_->Hooks() & kHookDestroy)
        RunHook(component, [](Component& self) { self.OnDestroy(); });
}

void World::Remove(Component& component) {
    Unindex(component);
    component.EndLife();
    auto& siblings = component.object_->components_;
    const auto found =
        std::find_if(siblings.begin(), siblings.end(), [&](const auto& c) { return c.get() == &component; });
    deadComponents_.push_back(std::move(*found));
    siblings.erase(found);
}

void World::Spare(SceneObject& root) {
    root.VisitBelow([&](SceneObject& part) {
        part.isEnding_ = part.isEndRoot_ || (part.parent_ && part.parent_->isEnding_);
        if (part.isEnding_) return;
        // The end that was asked for it, and came with the tree's, is due again.
        if (part.isDoomed_) doomed_.emplace_back(part);
        // Those whose destroyed hook has run can't come back.
        std::vector<Component*> ended;
        for (const auto& component : part.components_)
            if (component->wasEnded_) ended.push_back(component.get());
        for (Component* component : ended) Remove(*component);
    });
}

void World::FreeDead() {
    // Destructors may end others. The oldest dead go first: a child that died alone before its parent.
    while (!deadComponents_.empty() || !deadObjects_.empty() || !deadScenes_.empty()) {
        // The last of these goes first.
        const auto scenes = std::exchange(deadScenes_, {});
        const auto objects = std::exchange(deadObjects_, {});
        const auto components = std::exchange(deadComponents_, {});
    }
}

}  // namespace engine
