// What lives in a world, and whether its books agree.

#include "engine/base/listener_visits.h"
#include "engine/scene/routine.h"
#include "engine/scene/world.h"

#include <algorithm>

namespace engine {
namespace {

// Counts and names what lives in a world, and checks that its separate records of the same
// components tell one story. Both tallies walk the object trees of the loaded scenes and of the
// kept scene, then ask the runners and registries for the rest. The check walks the same trees,
// adding up what it meets, and afterwards compares those sums with the class index and the step
// lists. It changes nothing in the world and throws at the first disagreement.
template <class Visit>
void VisitObjects(const Scene& scene, const Visit& visit) {
    for (int i = 0; i < scene.RootCount(); ++i) scene.Root(i).VisitBelow(visit);
}

// Templates listen to their own parts as long as they are loaded.
bool IsPartOfTemplate(const Tracked* owner) {
    // The cast gives null for a null owner and for one that is no component, so both count as not
    // being part of a template.
    const auto* component = dynamic_cast<const Component*>(owner);
    return component && component->Object().IsTemplate();
}

}  // namespace

World::Counts World::CountLive() const {
    Counts counts;
    for (const auto& sameClass : byClass_) counts.components += static_cast<int>(sameClass.size());
    const auto count = [&](SceneObject&) { ++counts.objects; };
    for (const auto& scene : scenes_) VisitObjects(*scene, count);
    VisitObjects(kept_, count);
    // Adds up list entries, not components: one that is live with both a frame and a late hook
    // counts 1 in components but 2 here.
    counts.updates = static_cast<int>(fixed_.Count() + update_.Count() + late_.Count());
    counts.routines = routines_->Count();
    counts.tasks = static_cast<int>(detail::LiveTaskNames().size());
    counts.listeners = static_cast<int>(detail::ListenerOwners().size());
    time_.Waits().Visit([&](const ScheduledWait& wait) { counts.tweens += wait.Kind() == WaitKind::Tween; });
    return counts;
}

// A key that is new starts at zero, so two objects with the same description share one entry with
// the value 2.
std::map<std::string, int> World::LiveOwners() const {
    std::map<std::string, int> owners;
    const auto count = [&](SceneObject& object) { ++owners["object " + object.Description()]; };
    for (const auto& scene : scenes_) VisitObjects(*scene, count);
    VisitObjects(kept_, count);
    for (const std::string& name : routines_->Names()) ++owners["routine " + name];
    for (const std::string& name : detail::LiveTaskNames()) ++owners["task " + name];
    detail::VisitListeners([&](const Life& owner, const std::type_info& type) {
        if (!IsPartOfTemplate(owner.Owner())) ++owners["listener " + detail::OwnerName(owner, type)];
    });
    time_.Waits().Visit([&](const ScheduledWait& wait) {
        if (wait.Kind() == WaitKind::Tween) ++owners["tween " + wait.Owner()];
    });
    return owners;
}

class World::Validator {
public:
    explicit Validator(const World& world) : world_(world) {}

    // The trees come first, because the sums compared below are gathered during that walk.
    void Run() {
        for (const auto& scene : world_.scenes_) CheckScene(*scene);
        CheckScene(world_.kept_);
        std::size_t indexed = 0;
        for (const auto& sameClass : world_.byClass_) {
            indexed += sameClass.size();
            const auto isOlder = [](const Component* a, const Component* b) {
                return a->InstanceId() < b->InstanceId();
            };
            Expect(std::is_sorted(sameClass.begin(), sameClass.end(), isOlder), "a class is out of order");
        }
        // A component that left its object but not the index shows up here: 5 indexed against 4
        // met in the trees throws.
        Expect(indexed == components_, "look-ups know other components than there are");
        // CheckList has already shown that each live component with the hook is in its list, so
        // equal numbers leave no room for an extra entry.
        Expect(world_.fixed_.Count() == fixed_, "the fixed step calls others than the live ones");
        Expect(world_.update_.Count() == updates_, "the frame step calls others than the live ones");
        Expect(world_.late_.Count() == lates_, "the late step calls others than the live ones");
        // Called from inside a hook, this throws even when all else agrees, since RunHook keeps
        // its frame in running_ until the hook returns.
        Expect(!world_.running_ && world_.afterHook_.empty(), "a hook has not returned");
    }

private:
    static void Expect(bool isTrue, const std::string& otherwise) {
        if (!isTrue) ThrowInvalidOperation("The world is inconsistent: " + otherwise + ".");
    }

    void CheckScene(const Scene& scene) {
        for (const auto& root : scene.roots_) {
            Expect(!root->parent_, root->Description() + " is a root with a parent");
            CheckObject(*root, scene);
        }
    }

    void CheckObject(const SceneObject& object, const Scene& scene) {
        const std::string name = object.Description();
        // An object that is merely doomed passes, as it stays a full member of its tree until
        // EndObject marks it as ending.
        Expect(!object.IsDestroyed() && !object.transform_.IsDestroyed() && !object.isEnding_,
               name + " is dead among the living");
        Expect(object.world_ == &world_ && object.scene_ == &scene, name + " is in the wrong scene");
        Expect(object.isActive_ == object.MayBeActive(), name + " is active against its switches");
        for (const auto& component : object.components_) CheckComponent(*component, object);
        for (const auto& child : object.children_) {
            Expect(child->parent_ == &object, child->Description() + " has another parent");
            CheckObject(*child, scene);
        }
    }

    void CheckComponent(const Component& component, const SceneObject& object) {
        const std::string name = component.Description();
        ++components_;
        Expect(!component.IsDestroyed() && !component.isEnding_ && component.object_ == &object,
               name + " is dead or astray");
        Expect(!component.awaitsEnable_, name + " still awaits its enabled hook");
        // WakeComponents runs the created hook without asking whether the component is enabled, so
        // only an inactive object, such as a dormant one, may hold components that lack it.
        Expect(component.wasCreated_ || !object.isActive_, name + " was never created");
        Expect(component.isLive_ == component.IsActiveAndEnabled(), name + " is live against its switches");
        const auto isPending = [&](const Ref<Component>& ref) { return ref == &component; };
        // TurnOn either queues the start or, without a start hook, marks it as done at once. A
        // live component with neither would be passed over by RunPendingStarts for good.
        Expect(!component.isLive_ || component.wasStarted_ ||
                   std::any_of(world_.starts_.begin(), world_.starts_.end(), isPending),
               name + " will never start");
        // One that is off adds nothing to the sums, so if it were still in a step list, the
        // comparison in Run would fail.
        if (!component.isLive_) return;
        const std::uint32_t hooks = component.class_->Hooks();
        CheckList(component, hooks & kHookFixedUpdate, world_.fixed_, fixed_);
        CheckList(component, hooks & kHookUpdate, world_.update_, updates_);
        CheckList(component, hooks & kHookLateUpdate, world_.late_, lates_);
    }

    void CheckList(const Component& component, std::uint32_t wants, const HookList& list,
                   std::size_t& count) {
        if (!wants) return;
        ++count;
        Expect(list.Has(component), component.Description() + " is live and not called");
    }

    const World& world_;
    std::size_t components_ = 0, fixed_ = 0, updates_ = 0, lates_ = 0;
};

void World::Validate() const {
    Validator(*this).Run();
}

}  // namespace engine
