/*
 * Keeps the tree of objects and their components, and searches it by name or path. In a world an
 * object is owned by the child list of its parent or, as a root, by its scene; to move, it is
 * taken out of one list and put into another. Changes of switch or parent go through
 * FollowSwitches, which has the world run the hooks. Templates have no world and skip that part.
 */
#include "engine/scene/object.h"

#include "engine/scene/rect_transform.h"
#include "engine/scene/scene.h"
#include "engine/scene/world.h"

#include <cxxabi.h>

#include <algorithm>
#include <cstdlib>

namespace engine {

SceneObject::SceneObject(std::string name, class World* world)
    : name_(std::move(name)), world_(world), transform_(*this) {}

SceneObject::~SceneObject() = default;

std::unique_ptr<SceneObject> SceneObject::CreateTemplate(std::string name) {
    return std::unique_ptr<SceneObject>(new SceneObject(std::move(name), nullptr));
}

class World& SceneObject::World() const {
    if (!world_) throw Error(ErrorKind::InvalidOperation, "'" + Path() + "' is a template and in no world.");
    return *world_;
}

void SceneObject::SetLayer(int layer) {
    if (layer < 0 || layer > 31) ThrowOutOfRange("layer", "A layer is a number from 0 to 31.");
    layer_ = layer;
}

void SceneObject::SetActive(bool active) {
    if (isActiveSelf_ == active) return;
    isActiveSelf_ = active;
    // Templates and destroyed objects keep the new value of the switch but run no hooks.
    if (!world_ || IsDestroyed()) return;
    FollowSwitches();
    world_->TellFamily(*this);
}

// Compares what the switches say with isActive_, the state last acted on. When both agree nothing
// runs, as when an object is switched on below an inactive parent.
void SceneObject::FollowSwitches() {
    const bool isNowActive = MayBeActive();
    if (isNowActive && !isActive_) {
        SceneObject* const roots[] = {this};
        world_->ActivateTrees(roots);
    } else if (!isNowActive && isActive_) {
        world_->DeactivateTree(*this);
    }
}

bool SceneObject::MayBeActive() const {
    if (!isActiveSelf_ || isDormant_ || isEnding_) return false;
    // The parent's isActive_ already sums up all above it, so one step up is enough. A root needs
    // its scene here.
    return parent_ ? parent_->isActive_ : !scene_->isEnding_;
}

void SceneObject::ThrowIfDestroyed() const {
    if (IsDestroyed()) throw Error(ErrorKind::NullReference, Description() + " has been destroyed.");
}

// ---- family

std::vector<std::unique_ptr<SceneObject>>& SceneObject::Siblings() const {
    if (parent_) return parent_->children_;
    if (!scene_) ThrowInvalidOperation("'" + name_ + "' is the root of a template and has no siblings.");
    return scene_->roots_;
}

std::unique_ptr<SceneObject> SceneObject::Release() {
    auto& siblings = Siblings();
    const auto found =
        std::find_if(siblings.begin(), siblings.end(), [&](const auto& s) { return s.get() == this; });
    // Taken over before the erase, which would destroy the object otherwise. parent_ still names
    // the old parent afterwards; the caller has to set it.
    std::unique_ptr<SceneObject> self = std::move(*found);
    siblings.erase(found);
    if (parent_) parent_->transform_.NoteChildrenReordered();
    return self;
}

void SceneObject::SetParent(SceneObject* parent, bool keepWorldPose) {
    if (parent == parent_) return;
    ThrowIfDestroyed();
    if (parent) parent->ThrowIfDestroyed();
    // A cycle would make walks along parent_, such as Path or Root, endless.
    if (parent && (parent == this || parent->IsBelow(*this)))
        ThrowArgument("'" + Path() + "' can't be moved below itself.", "parent");
    if (parent && parent->world_ != world_)
        ThrowArgument("'" + Path() + "' can't move between a template and a world.", "parent");
    if (!parent && !world_) ThrowArgument("A part of a template needs a parent.", "parent");

    // Read while the old parent still counts; once parent_ changes, the same calls would answer
    // for the new place.
    const Vector3 position = transform_.Position();
    const Quaternion rotation = transform_.Rotation();
    const Vector3 scale = transform_.WorldScale();
    const std::uint32_t moves = transform_.MoveCount();

    // Called while the object still hangs below its old parent; the call at the end comes when it
    // is below the new one.
    if (world_ && parent_) world_->TellFamily(*this);
    std::unique_ptr<SceneObject> self = Release();
    parent_ = parent;
    class Scene* scene = parent ? parent->scene_ : scene_;
    // Each object below holds its own scene pointer, so a change of scene has to reach the whole
    // subtree.
    if (scene != scene_) VisitBelow([&](SceneObject& object) { object.scene_ = scene; });
    Siblings().push_back(std::move(self));
    transform_.NoteNewParent(moves);

    if (keepWorldPose) {
        const auto* above = transform_.Parent();
        const Vector3 outer = above ? above->WorldScale() : Vector3{1, 1, 1};
        // World scale 6 below a parent scaled by 2 gives a local 3. Below a parent scaled to 0 no
        // local scale can restore the old one, and 0 avoids the division.
        const auto share = [](float mine, float parents) { return parents == 0 ? 0 : mine / parents; };
        transform_.localScale_ = {share(scale.x, outer.x), share(scale.y, outer.y), share(scale.z, outer.z)};
        transform_.SetRotation(rotation);
        transform_.localPosition_ = above ? above->PointToLocal(position) : position;
        if (transform_.rect_) transform_.rect_->TakeUpWrittenPosition();
    }
    transform_.MarkMoved();
    if (transform_.rect_) transform_.rect_->Refresh();

    if (!world_) return;
    // Who leaves a dying tree in time lives on; who is being destroyed himself doesn't.
    if (isEnding_ && !isEndRoot_) world_->Spare(*this);
    // Comes after Spare, because MayBeActive says no as long as isEnding_ is set. The new parent
    // may be active where the old one wasn't, or the other way round.
    FollowSwitches();
    world_->TellFamily(*this);
}

SceneObject& SceneObject::AddChild(std::string name) {
    if (world_) return world_->Create(std::move(name), this);
    children_.push_back(CreateTemplate(std::move(name)));
    children_.back()->parent_ = this;
    return *children_.back();
}

int SceneObject::SiblingIndex() const {
    // The root of a template has no siblings, and Siblings would throw for it.
    if (!parent_ && !scene_) return 0;
    const auto& siblings = Siblings();
    const auto found =
        std::find_if(siblings.begin(), siblings.end(), [&](const auto& s) { return s.get() == this; });
    return static_cast<int>(found - siblings.begin());
}

void SceneObject::SetSiblingIndex(int index) {
    if (IsDestroyed()) return;
    auto& siblings = Siblings();
    const int from = SiblingIndex();
    // Lets MoveToEnd pass INT32_MAX: among four siblings it becomes 3.
    const int to = std::clamp(index, 0, static_cast<int>(siblings.size()) - 1);
    if (from == to) return;
    const auto begin = siblings.begin();
    // Those in between shift by one place and keep their order: in a b c d, moving 0 to 2 gives b
    // c a d, and moving 3 to 1 gives a d b c.
    if (from < to)
        std::rotate(begin + from, begin + from + 1, begin + to + 1);
    else
        std::rotate(begin + to, begin + from, begin + from + 1);
    if (parent_) parent_->transform_.NoteChildrenReordered();
    if (world_) world_->TellFamily(*this);
}

bool SceneObject::IsBelow(const SceneObject& ancestor) const {
    for (const SceneObject* at = parent_; at; at = at->parent_)
        if (at == &ancestor) return true;
    return false;
}

SceneObject& SceneObject::Root() {
    SceneObject* at = this;
    while (at->parent_) at = at->parent_;
    return *at;
}

// The visitor must not take children out of a list being walked: those behind would move up and
// one would be skipped.
void SceneObject::VisitBelow(const std::function<void(SceneObject&)>& visit) {
    visit(*this);
    // By index: the visitor may add children.
    for (std::size_t i = 0; i < children_.size(); ++i) children_[i]->VisitBelow(visit);
}

// ---- components

Component& SceneObject::AttachComponent(const ComponentClass& kind) {
    ThrowIfDestroyed();
    std::unique_ptr<Component> made = kind.Create();
    if (!made)
        ThrowInvalidOperation("'" + kind.Name() + "' can't be added by itself: it is an abstract class.");
    Component& component = *made;
    // Owner and class are filled in before Index and OnAttached get the component.
    component.object_ = this;
    component.class_ = &kind;
    components_.push_back(std::move(made));
    if (world_) world_->Index(component);
    component.OnAttached();
    return component;
}

void SceneObject::WakeComponent(Component& component) {
    // On an inactive object the component just stays attached, with no hook run.
    if (!world_ || !isActive_) return;
    std::vector<Ref<Component>> batch{Ref<Component>(component)};
    world_->WakeComponents(batch);
}

Component& SceneObject::AddComponent(const ComponentClass& kind) {
    Component& component = AttachComponent(kind);
    WakeComponent(component);
    return component;
}

void SceneObject::ThrowMissing(const char* mangledType) const {
    int status = 0;
    // The result comes from malloc, hence the free below. On failure it is null, which free
    // accepts, and the mangled name is used.
    char* name = abi::__cxa_demangle(mangledType, nullptr, nullptr, &status);
    const std::string type = status == 0 ? name : mangledType;
    std::free(name);
    throw Error(ErrorKind::NullReference, "'" + Path() + "' has no " + type + ".");
}

// ---- names

SceneObject* SceneObject::FindChild(std::string_view name) const {
    for (const auto& child : children_)
        if (child->name_ == name) return child.get();
    return nullptr;
}

SceneObject* SceneObject::FindPath(std::string_view path) const {
    const SceneObject* at = this;
    // "A/B/C" looks for A and goes on with "B/C"; the last part has no slash and empties the path.
    // A missing part gives null, an empty path the object itself.
    while (at && !path.empty()) {
        const std::size_t slash = path.find('/');
        at = at->FindChild(path.substr(0, slash));
        path = slash == path.npos ? std::string_view{} : path.substr(slash + 1);
    }
    return const_cast<SceneObject*>(at);
}

// Searches all below one child before it turns to the next. With children A and X, where A holds
// another X, this finds A/X, while the breadth-first search finds the X directly below.
SceneObject* SceneObject::FindBelow(std::string_view name) const {
    for (const auto& child : children_) {
        if (child->name_ == name) return child.get();
        if (SceneObject* found = child->FindBelow(name)) return found;
    }
    return nullptr;
}

SceneObject* SceneObject::FindBelowBreadthFirst(std::string_view name) const {
    std::vector<const SceneObject*> row{this};
    while (!row.empty()) {
        std::vector<const SceneObject*> next;
        for (const SceneObject* object : row)
            for (const auto& child : object->children_) {
                if (child->name_ == name) return child.get();
                next.push_back(child.get());
            }
        row = std::move(next);
    }
    return nullptr;
}

std::vector<SceneObject*> SceneObject::FindAllByPrefix(std::string_view prefix) const {
    std::vector<SceneObject*> found;
    // Starts from the children, so this object itself is never in the result.
    for (const auto& child : children_)
        child->VisitBelow([&](SceneObject& object) {
            if (object.name_.starts_with(prefix)) found.push_back(&object);
        });
    return found;
}

std::string SceneObject::Path() const {
    return parent_ ? parent_->Path() + "/" + name_ : name_;
}

}  // namespace engine
