#include "engine/scene/world.h"

#include "engine/base/event.h"
#include "engine/scene/rect_transform.h"
#include "engine/scene/routine.h"

#include <algorithm>
#include <utility>

namespace engine {
namespace {
// The last is the current one. They need not end in the order in which they were made.
std::vector<World*> worlds;
}  // namespace

World::World() : routines_(std::make_unique<RoutineRunner>(*this)) {
    worlds.push_back(this);
    kept_.isLoaded_ = true;
}

World::~World() {
    ShutDown();
    routines_.reset();
    // Suspended tasks go while the memory of what they worked on is still there.
    time_.Waits().AbandonAll();
    FreeDead();
    // The last module made may lean on earlier ones.
    while (!modules_.empty()) modules_.pop_back();
    std::erase(worlds, this);
}

World& World::Current() {
    if (worlds.empty()) throw Error(ErrorKind::InvalidOperation, "There is no world.");
    return *worlds.back();
}

World* World::TryCurrent() {
    return worlds.empty() ? nullptr : worlds.back();
}

// ---- the frame

void World::Step(double seconds) {
    FrameClock& clock = Clock();
    clock.BeginFrame(seconds);
    RunServices(FramePlace::Begin);
    FinishLoads();

    RunFixedSteps();

    RunServices(FramePlace::PointerEvents);
    RunPendingStarts();
    update_.Walk([this](Component& c) { RunHook(c, [](Component& self) { self.OnUpdate(); }); });
    time_.Waits().Run(WaitPhase::Tasks);
    time_.Waits().Run(WaitPhase::Routines);
    time_.Waits().Run(WaitPhase::Tweens);
    RunServices(FramePlace::Animate);

    RunPendingStarts();
    late_.Walk([this](Component& c) { RunHook(c, [](Component& self) { self.OnLateUpdate(); }); });
    EndDoomed();
    FinishUnloads();

    RunServices(FramePlace::Prepare);
    RunServices(FramePlace::Draw);
    time_.Waits().Run(WaitPhase::EndOfFrame);
    RunServices(FramePlace::End);

    FreeDead();
}

void World::RunFixedSteps() {
    while (Clock().BeginFixedStep()) {
        RunPendingStarts();
        fixed_.Walk([this](Component& c) { RunHook(c, [](Component& self) { self.OnFixedUpdate(); }); });
        RunServices(FramePlace::FixedStep);
        time_.Waits().Run(WaitPhase::Fixed);
    }
}

void World::AddToFrame(FramePlace place, int order, std::function<void()> run) {
    auto& services = services_[static_cast<std::size_t>(place)];
    const auto at =
        std::upper_bound(services.begin(), services.end(), order,
                         [](int value, const FrameService& service) { return value < service.order; });
    services.insert(at, {order, std::move(run)});
}

void World::RunServices(FramePlace place) {
    for (const FrameService& service : services_[static_cast<std::size_t>(place)]) {
        try {
            service.run();
        } catch (...) {
            LogListenerFailure(std::current_exception());
        }
    }
}

void World::LogHookFailure(const Component& component, const std::exception_ptr& failure) noexcept {
    LogListenerFailure(failure, component.Description());
}

// ---- objects

SceneObject& World::CreateObject(std::string name, SceneObject* parent, bool isDormant) {
    if (parent) parent->ThrowIfDestroyed();
    if (parent && parent->world_ != this) ThrowArgument("The parent is in another world.", "parent");
    std::unique_ptr<SceneObject> made(new SceneObject(std::move(name), this));
    SceneObject& object = *made;
    object.isDormant_ = isDormant;
    object.parent_ = parent;
    object.scene_ = parent ? parent->scene_ : waking_ ? waking_ : &ActiveScene();
    object.isActive_ = object.MayBeActive();
    object.Siblings().push_back(std::move(made));
    return object;
}

SceneObject& World::Create(std::string name, SceneObject* parent) {
    return CreateObject(std::move(name), parent, false);
}

SceneObject& World::CreateDormant(std::string name, SceneObject* parent) {
    return CreateObject(std::move(name), parent, true);
}

void World::Wake(SceneObject& root) {
    if (!root.isDormant_) return;
    root.isDormant_ = false;
    root.FollowSwitches();
    TellFamily(root);
}

void World::TellFamily(SceneObject& child) {
    if (!child.parent_ || !rectFamilyChanged.HasListeners()) return;
    // Plain objects between rectangles may hold some further below.
    bool isAmongRects = child.transform_.rect_ != nullptr;
    for (const SceneObject* at = child.parent_; at && !isAmongRects; at = at->parent_)
        isAmongRects = at->transform_.rect_ != nullptr;
    if (isAmongRects) rectFamilyChanged.RaiseLogged(*child.parent_);
}

// ---- look-ups

void World::AskClass(Query& query, std::int32_t classIndex) const {
    const auto index = static_cast<std::size_t>(classIndex);
    if (query.isAsked.size() <= index) query.isAsked.resize(index + 16);
    if (query.isAsked[index]) return;
    query.isAsked[index] = true;
    if (query.probe(byClass_[index].front())) query.classes.push_back(classIndex);
}

void World::Index(Component& component) {
    const std::int32_t kind = component.class_->Index();
    const auto index = static_cast<std::size_t>(kind);
    if (byClass_.size() <= index) byClass_.resize(index + 16);
    auto& sameClass = byClass_[index];
    sameClass.push_back(&component);
    if (sameClass.size() > 1) return;
    for (Query& query : queries_)
        if (query.probe) AskClass(query, kind);
}

void World::Unindex(Component& component) {
    auto& sameClass = byClass_[static_cast<std::size_t>(component.class_->Index())];
    const auto found =
        std::lower_bound(sameClass.begin(), sameClass.end(), component.InstanceId(),
                         [](const Component* c, std::int32_t id) { return c->InstanceId() < id; });
    if (found != sameClass.end() && *found == &component) sameClass.erase(found);
}

const std::vector<std::int32_t>& World::ClassesFor(QueryId id, ProbeFunction probe) const {
    const auto index = static_cast<std::size_t>(id);
    if (queries_.size() <= index) queries_.resize(index + 16);
    Query& query = queries_[index];
    if (!query.probe) {
        query.probe = probe;
        for (std::size_t kind = 0; kind < byClass_.size(); ++kind)
            if (!byClass_[kind].empty()) AskClass(query, static_cast<std::int32_t>(kind));
    }
    return query.classes;
}

Component* World::FindFirstOf(QueryId query, ProbeFunction probe, bool withInactive) const {
    Component* first = nullptr;
    for (const std::int32_t kind : ClassesFor(query, probe))
        for (Component* component : byClass_[static_cast<std::size_t>(kind)])
            if (withInactive || component->object_->isActive_) {
                if (!first || component->InstanceId() < first->InstanceId()) first = component;
                break;
            }
    return first;
}

std::vector<Component*> World::FindAllOf(QueryId query, ProbeFunction probe, bool withInactive) const {
    std::vector<Component*> found;
    for (const std::int32_t kind : ClassesFor(query, probe)) {
        const auto middle = static_cast<std::ptrdiff_t>(found.size());
        for (Component* component : byClass_[static_cast<std::size_t>(kind)])
            if (withInactive || component->object_->isActive_) found.push_back(component);
        std::inplace_merge(found.begin(), found.begin() + middle, found.end(),
                           [](const auto* a, const auto* b) { return a->InstanceId() < b->InstanceId(); });
    }
    return found;
}

namespace {

// In hierarchy order, until visit(object) answers true.
template <class Visit>
bool VisitActive(SceneObject& object, const Visit& visit) {
    if (!object.IsActive()) return false;
    if (visit(object)) return true;
    for (int i = 0; i < object.ChildCount(); ++i)
        if (VisitActive(object.Child(i), visit)) return true;
    return false;
}

template <class Visit>
bool VisitRoots(const Scene& scene, const Visit& visit) {
    for (int i = 0; i < scene.RootCount(); ++i)
        if (VisitActive(scene.Root(i), visit)) return true;
    return false;
}

template <class Visit>
void VisitAllActive(const World& world, const Scene& kept, const Visit& visit) {
    for (const auto& scene : world.Scenes())
        if (VisitRoots(*scene, visit)) return;
    VisitRoots(kept, visit);
}

}  // namespace

SceneObject* World::FindByName(std::string_view name) const {
    SceneObject* found = nullptr;
    VisitAllActive(*this, kept_, [&](SceneObject& object) {
        if (object.Name() == name) found = &object;
        return found != nullptr;
    });
    return found;
}

SceneObject* World::FindByTag(std::string_view tag) const {
    SceneObject* found = nullptr;
    VisitAllActive(*this, kept_, [&](SceneObject& object) {
        if (object.Tag() == tag) found = &object;
        return found != nullptr;
    });
    return found;
}

// ---- moved transforms

int World::OpenMoveChannel() {
    if (moveChannels_ == 8) ThrowInvalidOperation("All eight channels for moved transforms are taken.");
    return moveChannels_++;
}

void World::ReportMoved(Transform& transform, std::uint8_t channels) {
    transform.reportedChannels_ |= channels;
    for (int channel = 0; channel < 8; ++channel)
        if (channels & (1u << channel)) moved_[channel].emplace_back(transform);
}

std::vector<Transform*> World::TakeMoved(int channel) {
    std::vector<Transform*> moved;
    for (const Ref<Transform>& ref : moved_[channel])
        if (Transform* transform = ref.Get()) {
            transform->reportedChannels_ &= static_cast<std::uint8_t>(~(1u << channel));
            if (!transform->isObserved_) transform->Observe();
            moved.push_back(transform);
        }
    moved_[channel].clear();
    return moved;
}

}  // namespace engine
