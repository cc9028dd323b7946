// Loading and unloading of scenes, and the notices of the application.

#include "engine/base/event.h"
#include "engine/base/log.h"
#include "engine/scene/world.h"

#include <algorithm>

namespace engine {

// The index is the name's place in sceneNames_: with the list Base, Old, New, "Old" gets 1 and a
// name outside the list gets -1. It is worked out before the name is moved into the scene. Two
// scenes may share a name. A scene made after ShutDown has begun starts out as ending.
Scene& World::AddScene(std::string name) {
    const auto listed = std::find(sceneNames_.begin(), sceneNames_.end(), name);
    const int index = listed == sceneNames_.end() ? -1 : static_cast<int>(listed - sceneNames_.begin());
    scenes_.push_back(std::make_unique<Scene>(std::move(name), index));
    scenes_.back()->isEnding_ = isShutDown_;
    return *scenes_.back();
}

// Loaded at once, without the queue and without sceneLoaded. The first scene becomes the active
// one silently: activeSceneChanged isn't raised here.
Scene& World::CreateScene(std::string name) {
    Scene& scene = AddScene(std::move(name));
    scene.isLoaded_ = true;
    if (!active_) active_ = &scene;
    return scene;
}

// Const, yet it may make a scene: CreateScene sets active_ when there is none, so the next call
// gets the same "Untitled" and not a second one.
Scene& World::ActiveScene() const {
    if (!active_) return const_cast<World*>(this)->CreateScene("Untitled");
    return *active_;
}

// active_ changes before the event, so a listener that asks for the active scene gets the new one.
// The scene before may be null.
void World::SetActiveScene(Scene& scene) {
    if (&scene == active_) return;
    Scene* before = std::exchange(active_, &scene);
    activeSceneChanged.Raise(before, active_);
}

Scene* World::FindScene(std::string_view name) const {
    for (const auto& scene : scenes_)
        if (scene->Name() == name) return scene.get();
    return nullptr;
}

// With -1 this finds the oldest scene whose name isn't in the list.
Scene* World::FindScene(int buildIndex) const {
    for (const auto& scene : scenes_)
        if (scene->BuildIndex() == buildIndex) return scene.get();
    return nullptr;
}

// Moves the whole tree, even when the object is a lower part of it. Between Release and push_back
// only `self` owns the tree. A second call for the same tree changes nothing.
void World::KeepAcrossScenes(SceneObject& object) {
    object.ThrowIfDestroyed();
    SceneObject& root = object.Root();
    if (root.scene_ == &kept_) return;
    std::unique_ptr<SceneObject> self = root.Release();
    root.VisitBelow([&](SceneObject& part) { part.scene_ = &kept_; });
    kept_.roots_.push_back(std::move(self));
}

// A wrong index throws here, at the call; a wrong name shows only when the load runs, as a failure
// in the operation.
SceneOperation World::LoadScene(int buildIndex) {
    if (buildIndex < 0 || static_cast<std::size_t>(buildIndex) >= sceneNames_.size())
        ThrowOutOfRange("buildIndex", "The game has no scene " + std::to_string(buildIndex) + ".");
    return LoadScene(sceneNames_[static_cast<std::size_t>(buildIndex)]);
}

// Only queues. The queued operation and the returned one share their state, which is how the
// caller learns the outcome. Whether the load has to wait is settled now: an unload asked for
// after it doesn't hold it back.
SceneOperation World::LoadScene(std::string name) {
    SceneOperation operation;
    loads_.push_back({std::move(name), operation, !unloads_.empty()});
    return operation;
}

// Runs the scene's hooks before it returns. The failure text is dropped, since Load has logged it;
// the caller sees null.
Scene* World::LoadSceneNow(std::string name) {
    std::string failure;
    return Load(std::move(name), failure);
}

void World::FinishLoads() {
    // The list is taken out first, so a load that a hook asks for during this loop waits for the
    // next call.
    for (PendingLoad& load : std::exchange(loads_, {})) {
        // The hooks of a scene that leaves run before those of the next one: at the end of this frame.
        if (load.followsUnload && !unloads_.empty()) {
            loads_.push_back(std::move(load));
            continue;
        }
        if (Scene* scene = Load(load.name, load.operation.state_->failure))
            load.operation.state_->scene = *scene;
        // Set last and on failure too: whoever sees a finished operation finds its scene or its
        // failure in place.
        load.operation.state_->isDone = true;
    }
}

Scene* World::Load(std::string name, std::string& failure) {
    Scene& scene = AddScene(std::move(name));
    // The previous value is put back on both ways out, because a hook may call LoadSceneNow in the
    // middle of another load.
    Scene* const outer = std::exchange(waking_, &scene);
    try {
        if (!populate_) ThrowInvalidOperation("Nobody reads scene files here.");
        populate_(*this, scene);
    } catch (...) {
        // Half a scene is worse than none; nothing in it has run yet.
        failure = ToError(std::current_exception()).Message();
        LogListenerFailure(std::current_exception());
        EndRoots(scene);
        waking_ = outer;
        deadScenes_.push_back(TakeOut(scene));
        return nullptr;
    }
    // Before the hooks run, so objects they make through ActiveScene have a scene to go to.
    if (!active_) active_ = &scene;
    // One batch: all created hooks of the scene, then all enabled ones.
    std::vector<SceneObject*> roots;
    // The roots are gathered first: hooks may add or remove roots while the trees are activated.
    for (const auto& root : scene.roots_)
        if (root->isDormant_) {
            root->isDormant_ = false;
            roots.push_back(root.get());
        }
    ActivateTrees(roots);
    waking_ = outer;
    // Only now, after the hooks, so listeners of sceneLoaded meet a scene that counts as loaded.
    scene.isLoaded_ = true;
    sceneLoaded.RaiseLogged(scene);
    return &scene;
}

// Only queues. Asking twice for the same scene does no harm: the second entry finds it gone and is
// simply marked done.
SceneOperation World::UnloadScene(Scene& scene) {
    SceneOperation operation;
    unloads_.emplace_back(scene, operation);
    return operation;
}

// Searches from the back, so of several scenes with this index the newest leaves. Without a match
// the operation comes back already done, with a failure and no exception.
SceneOperation World::UnloadScene(int buildIndex) {
    for (auto scene = scenes_.rbegin(); scene != scenes_.rend(); ++scene)
        if ((*scene)->BuildIndex() == buildIndex) return UnloadScene(**scene);
    SceneOperation operation;
    operation.state_->failure = "Scene " + std::to_string(buildIndex) + " is not loaded.";
    operation.state_->isDone = true;
    LogError(operation.Failure());
    return operation;
}

void World::FinishUnloads() {
    for (auto& [scene, operation] : std::exchange(unloads_, {})) {
        if (scene) Unload(*scene);
        // What its hooks destroyed elsewhere goes with it.
        EndDoomed();
        operation.state_->isDone = true;
    }
}

// Takes the front root again and again instead of walking the list, because last hooks may add and
// remove roots. What they add to this scene is ended by the same loop. isEnding_ is set before the
// first hook runs.
void World::EndRoots(Scene& scene) {
    scene.isEnding_ = true;
    while (!scene.roots_.empty()) {
        const Ref<SceneObject> first(*scene.roots_.front());
        EndObject(*first);
        // One of its own hooks is running, and has asked for this.
        if (first) return;
    }
}

// The scene must be in scenes_. Ownership goes to the caller before the empty entry is erased.
std::unique_ptr<Scene> World::TakeOut(Scene& scene) {
    const auto found =
        std::find_if(scenes_.begin(), scenes_.end(), [&](const auto& s) { return s.get() == &scene; });
    std::unique_ptr<Scene> gone = std::move(*found);
    scenes_.erase(found);
    gone->isLoaded_ = false;
    gone->EndLife();
    return gone;
}

void World::Unload(Scene& scene) {
    EndRoots(scene);
    // Kept for the rest of the frame: dead objects still name it.
    deadScenes_.push_back(TakeOut(scene));
    // The scene has left the list by now, so it can't be chosen again. The oldest remaining one
    // takes over, or null after the last. The event names null as the scene before, since that one
    // is gone.
    if (active_ == &scene) {
        active_ = scenes_.empty() ? nullptr : scenes_.front().get();
        activeSceneChanged.RaiseLogged(nullptr, active_);
    }
    sceneUnloaded.RaiseLogged(scene);
}

// ---- the application

// To all on active objects, in the order of every hook; who has gone meanwhile is left out.
void World::TellApplication(const std::function<void(Component&)>& notice) {
    // Refs instead of pointers: a notice may destroy components that are still to be told, and
    // their Refs then turn empty.
    std::vector<Ref<Component>> hearers;
    for (Component* component : FindAll<Component>())
        if (component->class_->Hooks() & kHookApplication) hearers.emplace_back(*component);
    // Stable, so components of equal order keep the sequence in which FindAll gave them.
    std::stable_sort(hearers.begin(), hearers.end(),
                     [](const auto& a, const auto& b) { return a->class_->Order() < b->class_->Order(); });
    for (const Ref<Component>& hearer : hearers)
        if (hearer && hearer->object_->isActive_) RunHook(*hearer, notice);
}

void World::NotifyFocus(bool hasFocus) {
    TellApplication([=](Component& component) { component.OnApplicationFocus(hasFocus); });
}

void World::NotifyPause(bool isPaused) {
    TellApplication([=](Component& component) { component.OnApplicationPause(isPaused); });
}

void World::ShutDown() {
    // Set before the quit notice, so a hook that calls ShutDown again returns here, and scenes
    // made from now on are born ending.
    if (std::exchange(isShutDown_, true)) return;
    TellApplication([](Component& component) { component.OnApplicationQuit(); });
    // Last hooks may still make objects, and with them scenes.
    while (!scenes_.empty() || kept_.RootCount() > 0) {
        while (!scenes_.empty()) Unload(*scenes_.back());
        // Kept objects end after all scenes. Their hooks may make new scenes, which is why the
        // outer loop looks at both again.
        EndRoots(kept_);
    }
    EndDoomed();
}

}  // namespace engine
