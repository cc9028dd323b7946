/*
 * Turns the states of a run into music and keeps the audio listener in place. LevelManager's
 * events reach LevelAudio, which moves the parameter of the level piece or replaces that piece on
 * victory and defeat. AudioListenerTracker picks its mode whenever scenes change and applies it
 * again in each late update. Both subscribe in OnEnable and remove themselves by `this` in
 * OnDisable.
 */
#include "presentation/music/level_audio.h"

#include "engine/audio/sound_system.h"
#include "engine/base/numbers.h"
#include "engine/registry/register.h"
#include "field/entities/player_controller.h"
#include "presentation/audio/audio_manager.h"
#include "run/loop/level_manager.h"
#include "run/waves/round_runtime_data.h"

namespace game {

REGISTER_TYPE(LevelAudio);
REGISTER_TYPE(AudioListenerTracker);

namespace {

using Audio::AudioManager;

void PlayLevelMusic(Audio_LevelType type) {
    AudioManager& audio = AudioManager::Instance();
    // While the piece is current, only the parameter moves, as from 0 to 1 between shop and
    // battle. After another piece, such as the win music, it is started first.
    if (!audio.IsCurrentBGM(AudioKey::_BGM_LevelBGM)) audio.PlayBGM(AudioKey::_BGM_LevelBGM, true);
    audio.SetBGMParameter(LevelAudio::LevelTypeParameter, static_cast<float>(type));
}

}  // namespace

// Without a level manager or round data the answer is Battle.
Audio_LevelType LevelAudio::GetCombatLevelType() {
    const LevelManager* level = LevelManager::TryGetExisting();
    const RoundRuntimeDataPtr round = level ? level->CurrentRoundData() : nullptr;
    return round && round->IsBossWave() ? Audio_LevelType::BossBattle : Audio_LevelType::Battle;
}

// The piece alone is not enough: in the shop its parameter is 0, which matches neither 1 nor 2, so
// the answer is false.
bool LevelAudio::IsCombatBGMPlaying() {
    const AudioManager& audio = AudioManager::Instance();
    float type = 0;
    return audio.IsCurrentBGM(AudioKey::_BGM_LevelBGM) &&
           audio.TryGetBGMParameter(LevelTypeParameter, type) &&
           Approximately(type, static_cast<float>(GetCombatLevelType()));
}

void LevelAudio::PlayShopBGM() {
    PlayLevelMusic(Audio_LevelType::Shop);
}

void LevelAudio::PlayCombatBGM() {
    PlayLevelMusic(GetCombatLevelType());
}

void LevelAudio::EnsureCombatBGM() {
    if (!IsCombatBGMPlaying()) PlayCombatBGM();
}

void LevelAudio::OnSwitchLevelState(LevelState state) {
    GameLog::LogFormat("[LevelAudio] OnSwitchLevelState: {0}", EnumName(state));
    switch (state) {
        case LevelState::Standby:
        case LevelState::Shop: return PlayShopBGM();
        case LevelState::Combat: return PlayCombatBGM();
        // A restored run may begin in any of these.
        case LevelState::Loot:
        // After a fight the right value is usually set already, and nothing is sent.
        case LevelState::OpenChunk:
        case LevelState::EnemyEnhance:
        case LevelState::Event: return EnsureCombatBGM();
        // Leaves the current music alone, so that this state can't replace the win or lose piece.
        case LevelState::Settlement: return;
    }
}

void LevelAudio::OnEnable() {
    LevelManager::OnSwitchLevelState.Add(this, &LevelAudio::OnSwitchLevelState);
    LevelManager::OnVictory.Add(this, [] { AudioManager::Instance().PlayBGM(AudioKey::_BGM_Win, true); });
    LevelManager::OnDefeat.Add(this, [] { AudioManager::Instance().PlayBGM(AudioKey::_BGM_Lose, true); });
}

void LevelAudio::OnDisable() {
    LevelManager::OnSwitchLevelState.RemoveAll(this);
    LevelManager::OnVictory.RemoveAll(this);
    LevelManager::OnDefeat.RemoveAll(this);
}

void AudioListenerTracker::OnEnable() {
    SoundSystem::Shared().SetListener(Object());
    World().sceneLoaded.Add(this, [this](Scene&) { RefreshTrackMode(); });
    World().sceneUnloaded.Add(this, [this](Scene&) { RefreshTrackMode(); });
    World().activeSceneChanged.Add(this, [this](Scene*, Scene*) { RefreshTrackMode(); });
    // Scenes loaded before the subscription raise no event here, so the mode is also worked out at
    // once.
    RefreshTrackMode();
}

void AudioListenerTracker::OnDisable() {
    World().sceneLoaded.RemoveAll(this);
    World().sceneUnloaded.RemoveAll(this);
    World().activeSceneChanged.RemoveAll(this);
}

void AudioListenerTracker::RefreshTrackMode() {
    const auto isLoaded = [this](std::string_view name) {
        const Scene* scene = World().FindScene(name);
        return scene && scene->IsLoaded();
    };
    // One of the two being loaded is enough, whether or not it is the active scene.
    trackMode_ = isLoaded("Camp") || isLoaded("Gameplay") ? TrackMode::FollowPlayer : TrackMode::Origin;
    ApplyPosition();
}

void AudioListenerTracker::ApplyPosition() {
    if (trackMode_ == TrackMode::Origin) return Transform().SetPosition({});
    // Without a player the listener stays where it was last put.
    if (const PlayerController* player = PlayerController::MainPlayer()) {
        const Vector3 position = player->Transform().Position();
        Transform().SetPosition({position.x, position.y, 0});
    }
}

}  // namespace game
