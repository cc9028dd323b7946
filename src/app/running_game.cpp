#include "app/running_game.h"

#include "app/damage_notice.h"
#include "engine/audio/sound_system.h"
#include "engine/base/log.h"
#include "engine/content/content_faults.h"
#include "engine/content/scene_files.h"
#include "engine/input/input.h"
#include "engine/render/camera.h"
#include "engine/render/draw_system.h"
#include "engine/scene/process_hooks.h"
#include "engine/window/screen.h"
#include "engine/window/window.h"

namespace game {
namespace {

// The game's scenes in the order of their build numbers. The first one stays for the whole run.
const std::vector<std::string> kScenes{"Persistent", "MainMenu", "Camp", "Gameplay", "End"};

}  // namespace

RunningGame::RunningGame(Window& window, GraphicsDevice* device) : window_(window), device_(device) {
    MakeWorld();
}

RunningGame::~RunningGame() = default;

void RunningGame::MakeWorld() {
    // One ends before the next begins.
    world_.reset();
    world_ = std::make_unique<engine::World>();
    // What is asked for most often is found soonest.
    world_->Module<Screen>();
    world_->Module<Cameras>();
    world_->Module<DrawSystem>().SetDevice(device_);
    world_->AddToFrame(FramePlace::Begin, -100, [this] {
        Input::Shared().BeginFrame(static_cast<double>(world_->Clock().UnscaledDelta()));
        PumpLogNotices();
    });
    SoundSystem::ConnectTo(*world_);
    window_.Update(*world_);
}

bool RunningGame::Start(const std::string& scene) {
    scene_ = scene;
    const bool isLoaded = !MustTell() && LoadScenes();
    if (!MustTell()) return isLoaded;
    Tell();
    return true;
}

bool RunningGame::LoadScenes() {
    ConnectSceneFiles(*world_);
    world_->SetSceneList(kScenes);
    RunProcessHooks(ProcessStage::BeforeFirstScene);
    const Subscription first = world_->sceneLoaded.Subscribe([isFirst = true](Scene&) mutable {
        if (std::exchange(isFirst, false)) RunProcessHooks(ProcessStage::AfterFirstScene);
    });
    if (!world_->LoadSceneNow(kScenes[0])) return false;
    // Left alone, the persistent scene brings up the title.
    if (scene_.empty()) return true;
    Scene* loaded = world_->LoadSceneNow(scene_);
    if (loaded) world_->SetActiveScene(*loaded);
    return loaded != nullptr;
}

bool RunningGame::MustTell() const {
    return !notice_ && !(IsContentWhole() && (playsWithoutTexts_ || ContentFaults().empty()));
}

void RunningGame::Tell() {
    MakeWorld();
    notice_ = DamageNotice::Show(*world_);
}

void RunningGame::Step(double seconds) {
    window_.Update(*world_);
    world_->Step(seconds);
    if (notice_ && notice_->WantsToPlay()) {
        playsWithoutTexts_ = true;
        world_.reset();
        ResetStatics();
        MakeWorld();
        LoadScenes();
    }
    // A text that is first asked for in the middle of a run, as when the language changes, isn't worth the
    // run.
    if (!notice_ && !IsContentWhole()) Tell();
}

}  // namespace game
