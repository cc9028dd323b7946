#pragma once

#include "core/logging/game_log.h"
#include "engine/scene/world.h"

namespace game {

namespace detail {
std::string QualifiedName(const std::type_info& type);
}

// Base of the scene managers: `class LevelManager : public Singleton<LevelManager>`. The first that is
// created registers itself; a later one takes its own object away again.
//
// A manager with an OnCreate of its own calls Singleton::OnCreate() first.
template <class T>
class Singleton : public Component {
public:
    // Keeps the registered manager when its scene is unloaded. Set it in scene files, or before
    // Singleton::OnCreate().
    bool dontDestroyOnLoad = false;

    // Searches the scenes, inactive objects too, while none is registered. Null, and a warning each time,
    // without one.
    static T* Instance() {
        if (T* existing = instance_.Get()) return existing;
        auto* world = engine::World::TryCurrent();
        instance_ = world ? world->FindFirst<T>(true) : nullptr;
        if (!instance_)
            GameLog::LogWarningFormat("[Singleton] 尝试访问 {0}, 但场景中未创建.",
                                      detail::QualifiedName(typeid(T)));
        return instance_.Get();
    }
    // Neither searches nor warns: for code of every frame and for tear-down, where a missing manager is
    // normal.
    static T* TryGetExisting() { return instance_.Get(); }
    static bool TryGetExisting(T*& existing) {
        existing = TryGetExisting();
        return existing != nullptr;
    }

    void OnCreate() override {
        if (!instance_) {
            instance_ = static_cast<T*>(this);
            if (dontDestroyOnLoad) {
                GameLog::LogInfo("DontDestroyOnLoad: " + Name());
                World().KeepAcrossScenes(Object());
            }
        } else if (instance_ != static_cast<T*>(this)) {
            World().Destroy(Object());
        }
    }

private:
    static inline Ref<T> instance_;
};

// One instance of a plain class, made on first use.
template <class T>
class PlainSingleton {
public:
    static T& Instance() {
        static T instance;
        return instance;
    }
};

}  // namespace game
