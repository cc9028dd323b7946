#pragma once

#include "engine/scene/object.h"

#include <memory>
#include <string>
#include <vector>

namespace engine {

// A loaded scene: a name and its root objects. A Ref to it tests as none once it is unloaded.
class Scene : public Tracked {
public:
    Scene(std::string name, int buildIndex) : name_(std::move(name)), buildIndex_(buildIndex) {}

    const std::string& Name() const { return name_; }
    // −1 for scenes that are not in the game's list.
    int BuildIndex() const { return buildIndex_; }
    bool IsLoaded() const { return isLoaded_; }
    std::string Description() const override { return "scene '" + name_ + "'"; }
    int RootCount() const { return static_cast<int>(roots_.size()); }
    SceneObject& Root(int index) const { return *roots_.at(static_cast<std::size_t>(index)); }

private:
    friend class World;
    friend class SceneObject;

    std::string name_;
    int buildIndex_;
    bool isLoaded_ = false;
    // Objects made in it from now on never become active: nobody would end them.
    bool isEnding_ = false;
    std::vector<std::unique_ptr<SceneObject>> roots_;
};

// A load or unload under way: poll it, or wait for it in a routine.
class SceneOperation {
public:
    bool IsDone() const { return state_->isDone; }
    // Null while loading, after a failed load, and once the scene is gone.
    class Scene* Scene() const {
        return state_->scene.Get();
    }
    // Set when the scene's file could not be read, or there was nothing to unload; the log has it too.
    const std::string& Failure() const { return state_->failure; }

private:
    friend class World;
    struct State {
        bool isDone = false;
        Ref<class Scene> scene;
        std::string failure;
    };
    std::shared_ptr<State> state_ = std::make_shared<State>();
};

}  // namespace engine
