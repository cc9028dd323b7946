#pragma once

#include "core/scene/singleton.h"
#include "engine/base/event.h"
#include "engine/scene/routine.h"

namespace engine {
class Animator;
}

namespace game {

// Changes scenes behind a fade. It lives in the persistent scene; the others are loaded beside that, one at a
// time.
class TransitionManager : public Singleton<TransitionManager> {
public:
    // The four steps of a change, each with the build number of the scene to come: the old scene still shows,
    // the screen is black, the new scene is loaded, the new scene shows. The first scene has only the last
    // two.
    static Event<std::int32_t> OnBeforeTransBeforeFade, OnBeforeTransAfterFade, OnAfterTransBeforeFade,
        OnAfterTransAfterFade;

    // Build numbers.
    std::int32_t menuIndex = 1, campIndex = 2, gameplayIndex = 3, endIndex = 4;
    // False from the start of a change until the new scene is loaded and active.
    bool sceneLoaded = true;

    // False, and nothing happens, while another change is under way.
    bool TransByIndex(std::int32_t index);

    std::int32_t CurSceneIndex() const { return curSceneIndex_; }
    std::int32_t LastSceneIndex() const { return lastSceneIndex_; }
    bool IsTransition() const { return isTransition_; }
    bool IsSceneRevealComplete() const { return isSceneRevealComplete_; }

    // The two fades alone, in real time, for presentations of their own.
    Routine PlayScreenFadeToBlack();
    Routine PlayScreenFadeFromBlack();
    Routine LoadSceneSetActive(std::int32_t buildIndex);
    void SetLastSceneActive();

    void OnCreate() override;
    void OnStart() override;

private:
    Routine StartUp();
    Routine Transition(std::int32_t index);
    Routine BeforeTransBeforeFadeCor(std::int32_t index);
    Routine BeforeTransAfterFadeCor(std::int32_t index);
    Routine AfterTransBeforeFadeCor(std::int32_t index);
    Routine AfterTransAfterFadeCor(std::int32_t index);
    Routine PlayFade(std::string state);
    void ArriveIn(std::int32_t index);

    Ref<Animator> animator_;
    RoutineHandle startUp_;
    std::int32_t curSceneIndex_ = 0;
    std::int32_t lastSceneIndex_ = 0;
    bool isTransition_ = false;
    bool isSceneRevealComplete_ = false;
};

}  // namespace game
