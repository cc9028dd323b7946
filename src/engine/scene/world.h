#pragma once

#include "engine/base/event.h"
#include "engine/scene/hook_list.h"
#include "engine/scene/scene.h"
#include "engine/time/time_service.h"

#include <functional>
#include <list>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <typeindex>
#include <vector>

namespace engine {

class RoutineRunner;

// The places of a frame where devices and services hang themselves in, in this order. The scene's own work
// stands between them.
enum class FramePlace {
    // Frame number and clocks are new. Input is read, finished background work delivered, scenes loaded.
    Begin,
    // Each fixed step, after the fixed hooks: bodies move, then their notices.
    FixedStep,
    // Interface and pointer events, before the frame hooks.
    PointerEvents,
    // After tasks, routines and tweens, before the late hooks: animators write poses.
    Animate,
    // After deferred destruction and unloads: trails, particles, layouts, pre-draw notices, meshes.
    Prepare,
    Draw,
    // Everything is drawn, and routines that wait for the end of the frame have run.
    End,
};
constexpr int kFramePlaceCount = 7;

// All scenes of the running game, and the order of a frame. Runs without window, picture or sound, driven by
// Step(seconds). Several worlds may live one after the other in a process.
class World {
public:
    World();
    World(const World&) = delete;
    ~World();

    // The last world that was made. Throws when there is none.
    static World& Current();
    static World* TryCurrent();

    // One frame.
    void Step(double seconds);
    FrameClock& Clock() { return time_.Clock(); }
    const FrameClock& Clock() const { return time_.Clock(); }
    TimeService& Time() { return time_; }
    // Services of one place run by order number, then in order of adding.
    void AddToFrame(FramePlace place, int order, std::function<void()> run);

    // A device or service of this world, made on first use and kept until the world ends:
    // `world.Module<PointerEvents>()`. M needs a constructor that takes the world.
    template <class M>
    M& Module() {
        if (auto* found = TryModule<M>()) return *found;
        auto made = std::make_shared<M>(*this);
        M& module = *made;
        modules_.push_back({typeid(M), std::move(made)});
        return module;
    }
    template <class M>
    M* TryModule() const {
        for (const auto& [type, module] : modules_)
            if (type == typeid(M)) return static_cast<M*>(module.get());
        return nullptr;
    }

    // ---- objects
    // A new root goes to the active scene, or to the scene whose first hooks are running.
    SceneObject& Create(std::string name, SceneObject* parent = nullptr);
    // Runs no hook until Wake, whatever is added below it: for loaders and copies. Wake runs all created
    // hooks of the tree, then all enabled ones.
    SceneObject& CreateDormant(std::string name, SceneObject* parent = nullptr);
    void Wake(SceneObject& root);

    // At the end of the late step. Until then the target is alive, enabled, found and a child like any other.
    // Twice is harmless.
    void Destroy(SceneObject& object);
    void Destroy(Component& component);
    // Inside the call; when one of its own hooks is running, as soon as that returns.
    void DestroyNow(SceneObject& object);
    void DestroyNow(Component& component);

    // ---- look-ups over all loaded scenes; templates are never found, disabled components are
    template <class T>
    T* FindFirst(bool withInactive = false) const {
        Component* found = FindFirstOf(QueryIdOf<T>(), &Probe<T>, withInactive);
        return found ? ComponentClass::Cast<T>(found) : nullptr;
    }
    // Oldest first.
    template <class T>
    std::vector<T*> FindAll(bool withInactive = false) const {
        std::vector<T*> found;
        for (Component* component : FindAllOf(QueryIdOf<T>(), &Probe<T>, withInactive))
            found.push_back(ComponentClass::Cast<T>(component));
        return found;
    }
    // Only among objects that are active in the hierarchy.
    SceneObject* FindByName(std::string_view name) const;
    SceneObject* FindByTag(std::string_view tag) const;

    // ---- scenes
    // Fills a new scene with its objects, dormant or not. Throws when its file is missing or damaged.
    using ScenePopulator = std::function<void(World&, Scene&)>;
    void SetScenePopulator(ScenePopulator populate) { populate_ = std::move(populate); }
    // The game's scenes by build index.
    void SetSceneList(std::vector<std::string> names) { sceneNames_ = std::move(names); }

    // Beside what is loaded, at the beginning of the next frame; after the unloads that were asked for before
    // it.
    SceneOperation LoadScene(int buildIndex);
    SceneOperation LoadScene(std::string name);
    // At once. Returns null, and logs, when the scene can't be read.
    Scene* LoadSceneNow(std::string name);
    // At the end of this frame's late step. All disabled and destroyed hooks run before it is done.
    SceneOperation UnloadScene(Scene& scene);
    // The one loaded last; when there is none, the operation is done at once and names the failure.
    SceneOperation UnloadScene(int buildIndex);
    // An empty scene for tests and tools.
    Scene& CreateScene(std::string name);
    std::span<const std::unique_ptr<Scene>> Scenes() const { return scenes_; }
    Scene* FindScene(std::string_view name) const;
    Scene* FindScene(int buildIndex) const;
    Scene& ActiveScene() const;
    void SetActiveScene(Scene& scene);
    // Moves the object's root to where no unload reaches it.
    void KeepAcrossScenes(SceneObject& object);

    // After the scene's enabled hooks, before its started ones.
    Event<Scene&> sceneLoaded;
    Event<Scene&> sceneUnloaded;
    Event<Scene*, Scene*> activeSceneChanged;

    // A child of this rectangle came, went, moved among its siblings or was switched on or off.
    Event<SceneObject&> rectFamilyChanged;
    // A rectangle has another size; raised inside the call that changed it.
    Event<SceneObject&> rectResized;

    // ---- the application
    void NotifyFocus(bool hasFocus);
    void NotifyPause(bool isPaused);
    // Ends the loop of Run after this frame.
    void Quit() { wantsToQuit_ = true; }
    bool WantsToQuit() const { return wantsToQuit_; }
    // Tells all components, then unloads every scene. The world's end does it when nobody did.
    void ShutDown();

    // ---- moved transforms
    // A channel for Transform::WatchMoves; there are eight.
    int OpenMoveChannel();
    // The watched transforms whose world pose may have changed since the last call, in order of their first
    // change. What died meanwhile is left out.
    std::vector<Transform*> TakeMoved(int channel);

    RoutineRunner& Routines() { return *routines_; }

    // What lives now: after leaving a scene it must be as before entering it. Tasks and listeners are those
    // of the whole process.
    struct Counts {
        int objects = 0, components = 0, updates = 0, routines = 0, tasks = 0, tweens = 0, listeners = 0;
        bool operator==(const Counts&) const = default;
    };
    Counts CountLive() const;
    // The same by name, "tween 'AttackScale' of 'Field/T_Pistol'", with how many of each: to find what was
    // left.
    std::map<std::string, int> LiveOwners() const;
    // Throws when lists, flags and links disagree. Between frames; it looks at everything, so for tests.
    void Validate() const;

    // Runs a hook; a failure is logged with the object's name.
    template <class Run>
    void RunHook(Component& component, Run&& run) noexcept {
        HookFrame frame{&component, running_};
        running_ = &frame;
        try {
            run(component);
        } catch (...) {
            LogHookFailure(component, std::current_exception());
        }
        running_ = frame.outer;
        if (!afterHook_.empty()) FinishPostponed();
    }

private:
    friend class SceneObject;
    friend class Component;
    friend class Transform;

    struct HookFrame {
        Component* component;
        HookFrame* outer;
    };
    using ProbeFunction = bool (*)(Component*);
    class Validator;
    // Which classes of components answer to one queried type. A class can be asked only while one of its
    // components lives, so what is unknown is asked when the next one appears.
    struct Query {
        ProbeFunction probe = nullptr;
        std::vector<bool> isAsked;
        std::vector<std::int32_t> classes;
    };
    struct FrameService {
        int order;
        std::function<void()> run;
    };
    template <class T>
    static bool Probe(Component* component) {
        return ComponentClass::Cast<T>(component) != nullptr;
    }
    Component* FindFirstOf(QueryId query, ProbeFunction probe, bool withInactive) const;
    std::vector<Component*> FindAllOf(QueryId query, ProbeFunction probe, bool withInactive) const;
    const std::vector<std::int32_t>& ClassesFor(QueryId query, ProbeFunction probe) const;
    void AskClass(Query& query, std::int32_t classIndex) const;

    SceneObject& CreateObject(std::string name, SceneObject* parent, bool isDormant);
    void Index(Component& component);
    void Unindex(Component& component);

    void ActivateTrees(std::span<SceneObject* const> roots);
    void DeactivateTree(SceneObject& root);
    void TellFamily(SceneObject& child);
    // Created hooks of those that are due, then enabled hooks.
    void WakeComponents(std::vector<Ref<Component>>& components);
    void RunCreated(Component& component);
    void TurnOn(Component& component);
    void TurnOff(Component& component);
    void TellSwitch(Component& component);
    void RunPendingStarts();

    void RunServices(FramePlace place);
    void RunFixedSteps();
    void EndDoomed();
    void EndObject(SceneObject& object);
    void EndComponent(Component& component);
    void RunDestroyed(Component& component);
    void Remove(Component& component);
    // It has left a tree that is being destroyed.
    void Spare(SceneObject& root);
    void FreeDead();
    bool IsRunningIn(const SceneObject& object) const;
    void FinishPostponed();
    void FinishLoads();
    void FinishUnloads();
    Scene& AddScene(std::string name);
    Scene* Load(std::string name, std::string& failure);
    void EndRoots(Scene& scene);
    std::unique_ptr<Scene> TakeOut(Scene& scene);
    void Unload(Scene& scene);
    void TellApplication(const std::function<void(Component&)>& notice);
    void ReportMoved(Transform& transform, std::uint8_t channels);
    static void LogHookFailure(const Component& component, const std::exception_ptr& failure) noexcept;

    TimeService time_;
    std::unique_ptr<RoutineRunner> routines_;
    std::vector<std::pair<std::type_index, std::shared_ptr<void>>> modules_;
    // Lists, because a service may bring up another one while they run.
    std::list<FrameService> services_[kFramePlaceCount];

    std::vector<std::unique_ptr<Scene>> scenes_;
    Scene* active_ = nullptr;
    Scene* waking_ = nullptr;
    // Where kept objects live; never unloaded.
    Scene kept_{"Kept", -1};
    ScenePopulator populate_;
    std::vector<std::string> sceneNames_;
    struct PendingLoad {
        std::string name;
        SceneOperation operation;
        bool followsUnload;
    };
    std::vector<PendingLoad> loads_;
    std::vector<std::pair<Ref<Scene>, SceneOperation>> unloads_;

    HookList fixed_, update_, late_;
    std::vector<Ref<Component>> starts_;
    // Live components by class, oldest first.
    std::vector<std::vector<Component*>> byClass_;
    mutable std::vector<Query> queries_;

    // Objects and components in the order of asking.
    std::vector<Ref<Tracked>> doomed_;
    // Ended, but functions of theirs may still be on the stack.
    std::vector<std::unique_ptr<SceneObject>> deadObjects_;
    std::vector<std::unique_ptr<Component>> deadComponents_;
    std::vector<std::unique_ptr<Scene>> deadScenes_;
    // Asked to end while one of their own hooks runs.
    std::vector<Ref<Tracked>> afterHook_;
    HookFrame* running_ = nullptr;

    std::vector<Ref<Transform>> moved_[8];
    int moveChannels_ = 0;
    bool wantsToQuit_ = false;
    bool isShutDown_ = false;
};

}  // namespace engine
