#pragma once

#include "engine/base/ref.h"
#include "engine/scene/component_class.h"
#include "engine/time/frame_clock.h"

#include <span>
#include <string>

namespace engine {

class SceneObject;
class Transform;
class World;
class Routine;
class RoutineHandle;

// Behaviour that hangs on a scene object. Override the hooks you need, as public functions.
//
// OnCreate runs once, when the object is first active; OnEnable and OnDisable on each change of "active and
// enabled"; OnStart once, before the first update. A component on an inactive object has run no hook, yet can
// be found and called: its field defaults must hold by themselves.
class Component : public Tracked {
public:
    ~Component() override;

    virtual void OnCreate() {}
    virtual void OnEnable() {}
    virtual void OnStart() {}
    virtual void OnFixedUpdate() {}
    virtual void OnUpdate() {}
    virtual void OnLateUpdate() {}
    virtual void OnDisable() {}
    virtual void OnDestroy() {}
    virtual void OnApplicationFocus(bool /*hasFocus*/) {}
    virtual void OnApplicationPause(bool /*isPaused*/) {}
    virtual void OnApplicationQuit() {}
    // The component hangs on its object, nothing else has happened: here graphics make their object's
    // transform a rectangle, also on inactive objects and templates.
    virtual void OnAttached() {}
    // The engine's own renderers, colliders and layouts hear of every change of "active and enabled" here,
    // without a hook's cost or order.
    virtual void OnLiveChanged(bool /*isLive*/) {}

    SceneObject& Object() const { return *object_; }
    class Transform& Transform() const;
    // Throws on a template, which is in no world.
    class World& World() const;
    const FrameClock& Clock() const;
    const std::string& Name() const;
    const ComponentClass& Class() const { return *class_; }
    std::string Description() const override;

    // The component's own switch; IsLive says whether it also runs.
    bool IsEnabled() const { return isEnabled_; }
    void SetEnabled(bool enabled);
    bool IsLive() const { return isLive_; }
    // Own switch and an active object, whether or not its hooks have run yet.
    bool IsActiveAndEnabled() const;
    bool WasCreated() const { return wasCreated_; }
    bool WasStarted() const { return wasStarted_; }

    // The first component of a type on the same object; null when there is none.
    template <class T>
    T* TryGet() const;
    // Throws when there is none.
    template <class T>
    T& Get() const;

    // Runs the body at once, up to its first wait. It ends when this component is destroyed or its object
    // deactivated, not when only the component is disabled.
    RoutineHandle StartRoutine(Routine routine);
    void StopRoutines();

protected:
    Component() = default;

private:
    friend class SceneObject;
    friend class World;
    friend class HookList;
    friend class RoutineRunner;
    friend class ComponentClass;

    SceneObject* object_ = nullptr;
    const ComponentClass* class_ = nullptr;
    bool isEnabled_ = true;
    bool wasCreated_ = false;
    // Its batch has not come to the enabled hooks yet: its switch is read then.
    bool awaitsEnable_ = false;
    bool isLive_ = false;
    bool wasStarted_ = false;
    // From the beginning of its end it can't be switched on again.
    bool isEnding_ = false;
    // Its destroyed hook, if it was due, has begun.
    bool wasEnded_ = false;
    bool hasRoutines_ = false;
};

// ---- details of the class table -------------------------------------------------------------------------

namespace detail {

// True when T, or a class between it and Component, overrides the hook.
template <class Declared>
constexpr bool Overrides(Declared Component::*) {
    return false;
}
template <class T, class Declared>
constexpr bool Overrides(Declared T::*) {
    return true;
}

template <class T>
constexpr std::uint32_t HooksOf() {
    std::uint32_t hooks = 0;
    if (Overrides(&T::OnCreate)) hooks |= kHookCreate;
    if (Overrides(&T::OnEnable)) hooks |= kHookEnable;
    if (Overrides(&T::OnStart)) hooks |= kHookStart;
    if (Overrides(&T::OnFixedUpdate)) hooks |= kHookFixedUpdate;
    if (Overrides(&T::OnUpdate)) hooks |= kHookUpdate;
    if (Overrides(&T::OnLateUpdate)) hooks |= kHookLateUpdate;
    if (Overrides(&T::OnDisable)) hooks |= kHookDisable;
    if (Overrides(&T::OnDestroy)) hooks |= kHookDestroy;
    if (Overrides(&T::OnApplicationFocus) || Overrides(&T::OnApplicationPause) ||
        Overrides(&T::OnApplicationQuit))
        hooks |= kHookApplication;
    return hooks;
}

template <class T>
constexpr int OrderOf() {
    if constexpr (requires { T::kOrder; })
        return T::kOrder;
    else
        return 0;
}

}  // namespace detail

template <class T>
ComponentClass& ComponentClass::Of() {
    static_assert(std::is_base_of_v<Component, T>);
    static ComponentClass description(typeid(T).name(), detail::HooksOf<T>(), detail::OrderOf<T>(),
                                      []() -> std::unique_ptr<Component> {
                                          if constexpr (std::is_default_constructible_v<T>)
                                              return std::make_unique<T>();
                                          else
                                              return nullptr;
                                      });
    return description;
}

template <class T>
T* ComponentClass::Cast(Component* component) {
    if constexpr (std::is_same_v<T, Component>) {
        return component;
    } else {
        auto& owner = const_cast<ComponentClass&>(component->Class());
        std::int32_t& offset = owner.OffsetFor(QueryIdOf<T>());
        if (offset == kUnknown) {
            T* found = dynamic_cast<T*>(component);
            offset = found ? static_cast<std::int32_t>(reinterpret_cast<char*>(found) -
                                                       reinterpret_cast<char*>(component))
                           : kNo;
        }
        return offset == kNo ? nullptr : reinterpret_cast<T*>(reinterpret_cast<char*>(component) + offset);
    }
}

}  // namespace engine
