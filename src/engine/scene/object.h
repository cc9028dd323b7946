#pragma once

#include "engine/scene/component.h"
#include "engine/scene/transform.h"

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace engine {

class Scene;

// A node of the scene graph. It owns its components and children.
class SceneObject : public Tracked {
public:
    ~SceneObject() override;

    // A tree outside every world: it runs no hook and no look-up over scenes finds it, but it can be read and
    // copied whole.
    static std::unique_ptr<SceneObject> CreateTemplate(std::string name);
    bool IsTemplate() const { return world_ == nullptr; }

    const std::string& Name() const { return name_; }
    void SetName(std::string name) { name_ = std::move(name); }
    int Layer() const { return layer_; }
    void SetLayer(int layer);
    const std::string& Tag() const { return tag_; }
    void SetTag(std::string tag) { tag_ = std::move(tag); }
    std::string Description() const override { return "'" + Path() + "'"; }

    bool IsActiveSelf() const { return isActiveSelf_; }
    bool IsActive() const { return isActive_; }
    void SetActive(bool active);
    // Told of its coming end: see World::Destroy.
    bool IsDoomed() const { return isDoomed_; }

    class Transform& Transform() {
        return transform_;
    }
    const class Transform& Transform() const { return transform_; }
    class World& World() const;
    class World* TryWorld() const {
        return world_;
    }
    class Scene* Scene() const {
        return scene_;
    }

    // ---- family
    SceneObject* Parent() const { return parent_; }
    int ChildCount() const { return static_cast<int>(children_.size()); }
    SceneObject& Child(int index) const { return *children_.at(static_cast<std::size_t>(index)); }
    // At the end, in a template as in a world. In a world it is made as World::Create does.
    SceneObject& AddChild(std::string name);
    // Null makes it a root of its scene. The world pose stays, or else the local one.
    void SetParent(SceneObject* parent, bool keepWorldPose = true);
    int SiblingIndex() const;
    void SetSiblingIndex(int index);
    void MoveToFront() { SetSiblingIndex(0); }
    void MoveToEnd() { SetSiblingIndex(INT32_MAX); }
    bool IsBelow(const SceneObject& ancestor) const;
    SceneObject& Root();

    // ---- components
    // Runs the new component's first hooks before it returns, when the object is active.
    template <class T>
    T& Add() {
        return static_cast<T&>(AddComponent(ComponentClass::Of<T>()));
    }
    // Fills fields before the first hook runs.
    template <class T, class Fill>
    T& Add(Fill&& fill) {
        T& added = static_cast<T&>(AttachComponent(ComponentClass::Of<T>()));
        fill(added);
        WakeComponent(added);
        return added;
    }
    Component& AddComponent(const ComponentClass& kind);
    // The two halves of AddComponent, for loaders that set fields in between.
    Component& AttachComponent(const ComponentClass& kind);
    void WakeComponent(Component& component);
    std::size_t ComponentCount() const { return components_.size(); }
    Component& ComponentAt(std::size_t index) const { return *components_.at(index); }

    // By class, base class or interface; the first in order of adding.
    template <class T>
    T* TryGet() const {
        for (const auto& component : components_)
            if (T* found = ComponentClass::Cast<T>(component.get())) return found;
        return nullptr;
    }
    template <class T>
    T& Get() const {
        if (T* found = TryGet<T>()) return *found;
        ThrowMissing(typeid(T).name());
    }
    template <class T>
    T& GetOrAdd() {
        if (T* found = TryGet<T>()) return *found;
        return Add<T>();
    }
    template <class T>
    std::vector<T*> GetAll() const {
        std::vector<T*> found;
        AppendAll(found);
        return found;
    }

    // Downwards: itself first, then depth-first. Whether an inactive part counts is judged by the switches
    // below this object, so it also works inside a tree that is still inactive as a whole.
    template <class T>
    T* TryGetBelow(bool withInactive = false) const {
        if (T* found = TryGet<T>()) return found;
        for (const auto& child : children_)
            if (withInactive || child->isActiveSelf_)
                if (T* found = child->template TryGetBelow<T>(withInactive)) return found;
        return nullptr;
    }
    template <class T>
    std::vector<T*> GetAllBelow(bool withInactive = false) const {
        std::vector<T*> found;
        CollectBelow(found, withInactive);
        return found;
    }
    template <class T>
    void CollectBelow(std::vector<T*>& out, bool withInactive = false) const {
        AppendAll(out);
        for (const auto& child : children_)
            if (withInactive || child->isActiveSelf_) child->CollectBelow(out, withInactive);
    }
    // Upwards: itself first, then the nearest ancestor, active or not.
    template <class T>
    T* TryGetAbove() const {
        for (const SceneObject* at = this; at; at = at->parent_)
            if (T* found = at->template TryGet<T>()) return found;
        return nullptr;
    }
    template <class T>
    std::vector<T*> GetAllAbove() const {
        std::vector<T*> found;
        for (const SceneObject* at = this; at; at = at->parent_) at->AppendAll(found);
        return found;
    }

    // ---- names; inactive objects count, null when there is none
    SceneObject* FindChild(std::string_view name) const;
    // "A/B/C", from this object downwards.
    SceneObject* FindPath(std::string_view path) const;
    // With repeated names the two orders differ.
    SceneObject* FindBelow(std::string_view name) const;
    SceneObject* FindBelowBreadthFirst(std::string_view name) const;
    std::vector<SceneObject*> FindAllByPrefix(std::string_view prefix) const;
    // "Root/Child/This", for logs.
    std::string Path() const;

    // Itself and all below, parents first.
    void VisitBelow(const std::function<void(SceneObject&)>& visit);

private:
    friend class World;
    friend class Transform;
    friend class Component;
    friend class Scene;

    SceneObject(std::string name, class World* world);
    template <class T>
    void AppendAll(std::vector<T*>& out) const {
        for (const auto& component : components_)
            if (T* found = ComponentClass::Cast<T>(component.get())) out.push_back(found);
    }
    [[noreturn]] void ThrowMissing(const char* mangledType) const;
    std::vector<std::unique_ptr<SceneObject>>& Siblings() const;
    // For what would tie itself to an object that nobody ends any more.
    void ThrowIfDestroyed() const;
    // Its own switches, and those of all above.
    bool MayBeActive() const;
    std::unique_ptr<SceneObject> Release();

    std::string name_;
    std::string tag_;
    int layer_ = 0;
    bool isActiveSelf_ = true;
    bool isActive_ = false;
    // Built by a loader and not woken yet: counts as inactive.
    bool isDormant_ = false;
    bool isDoomed_ = false;
    // It, or a tree that it is in, is being destroyed.
    bool isEnding_ = false;
    // It itself, not only a tree above.
    bool isEndRoot_ = false;
    class World* world_ = nullptr;
    class Scene* scene_ = nullptr;
    SceneObject* parent_ = nullptr;
    std::vector<std::unique_ptr<SceneObject>> children_;
    std::vector<std::unique_ptr<Component>> components_;
    class Transform transform_;
};

template <class T>
T* Component::TryGet() const {
    return object_->TryGet<T>();
}
template <class T>
T& Component::Get() const {
    return object_->Get<T>();
}

}  // namespace engine
