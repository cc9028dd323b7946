/*
 * Carries the game from one scene to the next behind a black screen. TransByIndex admits one
 * change at a time and starts a routine that runs four steps in order, each raising its own event;
 * the two flags and the scene indices tell other code how far the change has come. StartUp serves
 * the first scene and joins the same path at its last two steps. Arrival in the camp also closes
 * the run: its autosave goes and the main progress is loaded.
 */
#include "run/loop/transition_manager.h"

#include "camp/camp_rescued_npc_placeholder_spawner.h"
#include "core/pools/object_pool.h"
#include "economy/currency_manager.h"
#include "engine/animation/animator.h"
#include "engine/registry/register.h"
#include "engine/scene/process_hooks.h"
#include "engine/storage/files.h"
#include "engine/tween/tween.h"
#include "engine/window/screen.h"
#include "engine/window/window.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "field/grid/input/mouse_input_manager.h"
#include "presentation/audio/audio_manager.h"
#include "presentation/effects/armor_effect_pool.h"
#include "run/loop/time_manager.h"
#include "save/format/save_file_policy.h"
#include "save/save_manager.h"
#include "ui/front_end/start/healthy_gaming_splash.h"

namespace game {

REGISTER_TYPE(TransitionManager);

Event<std::int32_t> TransitionManager::OnBeforeTransBeforeFade, TransitionManager::OnBeforeTransAfterFade,
    TransitionManager::OnAfterTransBeforeFade, TransitionManager::OnAfterTransAfterFade;

namespace {

constexpr int kTargetFrameRate = 60;
// PlayFade waits this long without asking the animator, so an animation that takes longer would
// still be running when the next step begins.
constexpr double kFadeRealSeconds = 1.167;

// The events are static and outlive any one manager, so listeners from before a reset would
// otherwise still be called.
REGISTER_HOOK(ProcessStage::Reset, "TransitionManager", [] {
    TransitionManager::OnBeforeTransBeforeFade.Clear();
    TransitionManager::OnBeforeTransAfterFade.Clear();
    TransitionManager::OnAfterTransBeforeFade.Clear();
    TransitionManager::OnAfterTransAfterFade.Clear();
});

// A change of scene always comes to its end: a failure that stopped it would leave the screen black for good.
template <class Step>
void RunLogged(Step&& step) {
    try {
        step();
    } catch (...) {
        GameLog::LogException(std::current_exception());
    }
}

void ResetTime() {
    TimeManager* time = TimeManager::TryGetExisting();
    if (!time) return;
    // The flag is dropped without touching the clock, then ResetGameSpeed sets both the scale and
    // the player's speed to 1. ResumeGame would bring back the old speed instead, say 2.
    time->ResetIsPaused();
    time->ResetGameSpeed();
}

// Who goes straight into the camp or a run passes the title's question, but not what it promises: the saved
// run ends there, and its crystals stay the player's.
void EndSavedRun() {
    SaveManager* saves = SaveManager::TryGetExisting();
    // One that can't go on is paid for as well.
    if (!saves || !FileExists(SaveFilePolicy::GetPath(kAutoSave)) || !saves->TrySettleAndDeleteAutoSave())
        return;
    GameLog::LogWarning(
        "The saved run has ended. Its crystals are in the purse, unless its file was set aside.");
}

// The order matters: the run's autosave and context go first, then the main progress is loaded,
// and the purse is set from that. Without progress the purse holds 0, and a balance of -5 also
// becomes 0. A failed deletion is logged and the rest still runs.
void EndRunInCamp(SaveManager& saves) {
    RunLogged([&] { saves.DeleteAutoSave(); });
    saves.EndRunContext();
    const bool isLoaded = saves.LoadMainProgress();
    if (!isLoaded) GameLog::LogWarning("未找到存档");
    if (auto* wallet = CurrencyManager::TryGetExisting())
        wallet->SetCurrency(isLoaded ? std::max(0, saves.MainProgress().CurrencyBalance()) : 0);
}

}  // namespace

void TransitionManager::OnCreate() {
    World().Module<Screen>().Window().SetTargetFrameRate(kTargetFrameRate);
    Singleton::OnCreate();
    animator_ = Object().TryGetBelow<Animator>(true);
    // A fade has to go on while the time scale is 0; PlayFade waits in real time for the same
    // reason.
    if (animator_) animator_->isUnscaled = true;
}

void TransitionManager::OnStart() {
    // If a change was requested before this point, it brings its own scene, and StartUp would load
    // a second one beside it.
    if (!isTransition_) startUp_ = StartRoutine(StartUp());
}

Routine TransitionManager::StartUp() {
    const Scene& last = *World().Scenes().back();
    // The newest scene being the manager's own means that nothing else was loaded, so the game
    // begins with the splash and the menu.
    if (&last == Object().Scene()) {
        curSceneIndex_ = menuIndex;
        if (animator_) animator_->Play("Black");
        co_await HealthyGamingSplash::PlayOnce();
        co_await LoadSceneSetActive(menuIndex);
    } else {
        // A scene was asked for by name. Demos and galleries are not in the game's list, and get no fade.
        curSceneIndex_ = last.Name() == "MainMenu" ? menuIndex
                         : last.Name() == "Camp"   ? campIndex
                                                   : gameplayIndex;
        // A negative build index marks a scene outside the list. Without an animator PlayFade
        // returns at once, for this scene and for later changes too.
        if (last.BuildIndex() < 0)
            animator_ = nullptr;
        else if (curSceneIndex_ != menuIndex)
            EndSavedRun();
        SetLastSceneActive();
        if (animator_) animator_->Play("Black");
        co_await NextFrame();
    }
    co_await AfterTransBeforeFadeCor(curSceneIndex_);
    co_await AfterTransAfterFadeCor(curSceneIndex_);
}

bool TransitionManager::TransByIndex(std::int32_t index) {
    if (isTransition_) return false;
    // What is left of the first reveal would otherwise report a revealed scene in the middle of this change.
    startUp_.Stop();
    // All flags are set before the routine starts, so a listener that asks for another change from
    // within it is refused.
    sceneLoaded = isSceneRevealComplete_ = false;
    isTransition_ = true;
    StartRoutine(Transition(index));
    return true;
}

Routine TransitionManager::Transition(std::int32_t index) {
    co_await BeforeTransBeforeFadeCor(index);
    co_await BeforeTransAfterFadeCor(index);
    co_await AfterTransBeforeFadeCor(index);
    co_await AfterTransAfterFadeCor(index);
    // Cleared one frame after OnAfterTransAfterFade was raised. A listener that calls TransByIndex
    // straight from that event still gets false.
    isTransition_ = false;
}

Routine TransitionManager::BeforeTransBeforeFadeCor(std::int32_t index) {
    Audio::AudioManager::Instance().StopBGM(true);
    Audio::AudioManager::Instance().StopSnapshot("snapshot:/UI_Open_Filter", true);
    OnBeforeTransBeforeFade.RaiseLogged(index);
    co_await PlayScreenFadeToBlack();
}

Routine TransitionManager::BeforeTransAfterFadeCor(std::int32_t index) {
    OnBeforeTransAfterFade.RaiseLogged(index);
    RunLogged([] { ArmorEffectPool::Clear(); });
    // Tweens are ended before the unloading, since they may still be moving objects of the old
    // scene.
    KillAllTweens();
    GameplayInputGate::Clear();
    // The persistent scene can be the active one when no other is loaded. Unloading it would take
    // this manager along.
    if (Scene& active = World().ActiveScene(); &active != Object().Scene()) {
        const SceneOperation unload = World().UnloadScene(active);
        co_await unload;
    }
    // The pool outlives the scene, and with it the enemies and effects that the scene had borrowed.
    if (auto* pool = ObjectPool::TryGetExisting()) pool->Clear();
    // The run is prepared after the old scene has gone and before the new one loads, so the new
    // scene's objects start with a prepared run.
    if (auto* saves = SaveManager::TryGetExisting(); saves && index == gameplayIndex)
        RunLogged([&] { saves->PrepareRun(); });
    co_await LoadSceneSetActive(index);
    co_await NextFrame();
    // Until here CurSceneIndex still names the old scene. Going from the menu to a run, 1 moves to
    // lastSceneIndex_ and 3 takes its place.
    lastSceneIndex_ = std::exchange(curSceneIndex_, index);
}

Routine TransitionManager::AfterTransBeforeFadeCor(std::int32_t index) {
    isSceneRevealComplete_ = false;
    // Set before the event, so that its listeners already find the scene reported as loaded.
    sceneLoaded = true;
    OnAfterTransBeforeFade.RaiseLogged(index);
    RunLogged([&] { ArriveIn(index); });
    // The camp stays black for one more frame after ArriveIn has prepared its people.
    if (index == campIndex) co_await NextFrame();
    co_await PlayScreenFadeFromBlack();
}

void TransitionManager::ArriveIn(std::int32_t index) {
    if (auto* pointer = MouseInputManager::TryGetExisting()) pointer->ReInit();
    if (index == menuIndex) Audio::AudioManager::Instance().PlayBGM(AudioKey::_BGM_MainMenu, true);
    if (index == campIndex) Audio::AudioManager::Instance().PlayBGM(AudioKey::_BGM_Camp, true);
    // The end scene, index 4, is not among these, so it keeps whatever speed and pause it was
    // entered with.
    if (index == menuIndex || index == campIndex || index == gameplayIndex) ResetTime();
    if (index != campIndex) return;
    if (auto* saves = SaveManager::TryGetExisting()) EndRunInCamp(*saves);
    // Runs after EndRunInCamp, so the camp's people are prepared once the main progress has been
    // loaded.
    if (auto* people = CampRescuedNpcPlaceholderSpawner::FindForCamp()) people->PrepareForSceneReveal();
}

Routine TransitionManager::AfterTransAfterFadeCor(std::int32_t index) {
    isSceneRevealComplete_ = true;
    OnAfterTransAfterFade.RaiseLogged(index);
    co_await NextFrame();
}

Routine TransitionManager::PlayScreenFadeToBlack() {
    // The state is named after the black cover, not the scene: FadeIn brings the black in.
    return PlayFade("FadeIn");
}

Routine TransitionManager::PlayScreenFadeFromBlack() {
    return PlayFade("FadeOut");
}

// The name is taken by value because the routine can outlive the caller's string.
Routine TransitionManager::PlayFade(std::string state) {
    if (!animator_) co_return;
    animator_->Play(state);
    co_await RealDelay(kFadeRealSeconds);
}

Routine TransitionManager::LoadSceneSetActive(std::int32_t buildIndex) {
    const SceneOperation load = World().LoadScene(buildIndex);
    co_await load;
    SetLastSceneActive();
}

void TransitionManager::SetLastSceneActive() {
    // Relies on the newest scene standing last in the list, which is why LoadSceneSetActive calls
    // it right after its load has finished.
    World().SetActiveScene(*World().Scenes().back());
}

}  // namespace game
