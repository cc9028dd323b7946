// Loading and unloading of scenes, and the notices of the application.

#include "engine/base/event.h"
#include "engine/scene/world.h"

#include <algorithm>

namespace engine {

Scene& World::CreateScene(std::string name) {
    const auto listed = std::find(sceneNames_.begin(), sceneNames_.end(), name);
    const int index = listed == sceneNames_.end() ? -1 : static_cast<int>(listed - sceneNames_.begin());
    scenes_.push_back(std::make_unique<Scene>(std::move(name), index));
    scenes_.back()->isLoaded_ = true;
    if (!active_) active_ = scenes_.back().get();
    return *scenes_.back();
}

Scene& World::ActiveScene() const {
    if (!active_) return const_cast<World*>(this)->CreateScene("Untitled");
    return *active_;
}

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

Scene* World::FindScene(int buildIndex) const {
    for (const auto& scene : scenes_)
        if (scene->BuildIndex() == buildIndex) return scene.get();
    return nullptr;
}

void World::KeepAcrossScenes(SceneObject& object) {
    SceneObject& root = object.Root();
    if (root.scene_ == &kept_) return;
    std::unique_ptr<SceneObject> self = root.Release();
    root.VisitBelow([&](SceneObject& part) { part.scene_ = &kept_; });
    kept_.roots_.push_back(std::move(self));
}

SceneOperation World::LoadScene(int buildIndex) {
    if (buildIndex < 0 || static_cast<std::size_t>(buildIndex) >= sceneNames_.size())
        ThrowOutOfRange("buildIndex", "The game has no scene " + std::to_string(buildIndex) + ".");
    return LoadScene(sceneNames_[static_cast<std::size_t>(buildIndex)]);
}

SceneOperation World::LoadScene(std::string name) {
    SceneOperation operation;
    loads_.push_back({std::move(name), -1, operation});
    return operation;
}

Scene* World::LoadSceneNow(std::string name) {
    std::string failure;
    return Load(std::move(name), -1, failure);
}

void World::FinishLoads() {
    for (PendingLoad& load : std::exchange(loads_, {})) {
        load.operation.state_->scene = Load(load.name, load.buildIndex, load.operation.state_->failure);
        load.operation.state_->isDone = true;
    }
}

Scene* World::Load(std::string name, int, std::string& failure) {
    Scene& scene = CreateScene(std::move(name));
    scene.isLoaded_ = false;
    Scene* const outer = std::exchange(waking_, &scene);
    try {
        if (!populate_) ThrowInvalidOperation("Nobody reads scene files here.");
        populate_(*this, scene);
    } catch (...) {
        // Half a scene is worse than none; nothing in it has run yet.
        failure = ToError(std::current_exception()).Message();
        LogListenerFailure(std::current_exception());
        waking_ = outer;
        Unload(scene);
        return nullptr;
    }
    // One batch: all created hooks of the scene, then all enabled ones.
    std::vector<SceneObject*> roots;
    for (const auto& root : scene.roots_)
        if (root->isDormant_) {
            root->isDormant_ = false;
            roots.push_back(root.get());
        }
    ActivateTrees(roots);
    waking_ = outer;
    scene.isLoaded_ = true;
    sceneLoaded.RaiseLogged(scene);
    return &scene;
}

SceneOperation World::UnloadScene(Scene& scene) {
    SceneOperation operation;
    unloads_.emplace_back(&scene, operation);
    return operation;
}

void World::FinishUnloads() {
    for (auto& [scene, operation] : std::exchange(unloads_, {})) {
        const bool isThere =
            std::any_of(scenes_.begin(), scenes_.end(), [&](const auto& s) { return s.get() == scene; });
        if (isThere) Unload(*scene);
        operation.state_->isDone = true;
    }
}

void World::EndRoots(Scene& scene) {
    while (!scene.roots_.empty()) EndObject(*scene.roots_.front());
}

void World::Unload(Scene& scene) {
    EndRoots(scene);
    scene.isLoaded_ = false;
    const auto found =
        std::find_if(scenes_.begin(), scenes_.end(), [&](const auto& s) { return s.get() == &scene; });
    const std::unique_ptr<Scene> gone = std::move(*found);
    scenes_.erase(found);
    if (active_ == &scene) {
        active_ = scenes_.empty() ? nullptr : scenes_.front().get();
        activeSceneChanged.RaiseLogged(nullptr, active_);
    }
    sceneUnloaded.RaiseLogged(*gone);
}

// ---- the application

void World::NotifyFocus(bool hasFocus) {
    for (Component* component : FindAll<Component>())
        if (component->class_->Hooks() & kHookApplication)
            RunHook(*component, [=](Component& self) { self.OnApplicationFocus(hasFocus); });
}

void World::NotifyPause(bool isPaused) {
    for (Component* component : FindAll<Component>())
        if (component->class_->Hooks() & kHookApplication)
            RunHook(*component, [=](Component& self) { self.OnApplicationPause(isPaused); });
}

void World::ShutDown() {
    if (isShutDown_) return;
    isShutDown_ = true;
    for (const Component* found : FindAll<Component>()) {
        const Ref<Component> component(const_cast<Component*>(found));
        if (component && component->class_->Hooks() & kHookApplication)
            RunHook(*component, [](Component& self) { self.OnApplicationQuit(); });
    }
    while (!scenes_.empty()) Unload(*scenes_.back());
    EndRoots(kept_);
    EndDoomed();
}

}  // namespace engine
