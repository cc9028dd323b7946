#include "presentation/audio/clips/audio_player.h"

#include "engine/registry/register.h"
#include "presentation/audio/clips/clip_audio_manager.h"

namespace game {
namespace {

constexpr double kFadeSeconds = 0.5;

}  // namespace

REGISTER_TYPE(AudioPlayer).Field("AudioName", &AudioPlayer::AudioName);
REGISTER_TYPE(AudioPlayerPool)
    .Field("itemTemplate", &AudioPlayerPool::itemTemplate)
    .Field("defaultCapacity", &AudioPlayerPool::defaultCapacity)
    .Field("maxSize", &AudioPlayerPool::maxSize);

void AudioPlayer::Init() {
    _audioSource = &Get<AudioSource>();
}

void AudioPlayer::PlayLoop() {
    AudioManager* manager = AudioManager::Instance();
    AudioData* data = manager ? manager->GetAudioData(AudioName) : nullptr;
    if (!data) return;
    _audioSource->mixerGroup = data->AudioType == AudioType::BGM ? manager->BGMMixer : manager->SFXMixer;
    _audioSource->clip = manager->GetRandomClip(*data);
    _audioSource->Play();
    _isPuased = false;
}

void AudioPlayer::StopLoop() {
    _setVolumeTwn.Kill();
    _audioSource->Unpause();
    _audioSource->SetVolume(1);
    _audioSource->Stop();
}

void AudioPlayer::PauseLoop() {
    if (_isPuased) return;
    _isPuased = true;
    FadeTo(0, true);
}

void AudioPlayer::ResumeLoop() {
    if (!_isPuased) return;
    _isPuased = false;
    FadeTo(1, false);
    _audioSource->Unpause();
}

void AudioPlayer::FadeTo(float volume, bool thenPause) {
    _setVolumeTwn.Complete();
    const Ref<AudioSource> source = _audioSource;
    _setVolumeTwn =
        TweenValue<float>([source] { return source->Volume(); },
                          [source](const float& v) { source->SetVolume(v); }, volume, kFadeSeconds);
    _setVolumeTwn.SetUnscaled().SetTarget(*source);
    if (thenPause) _setVolumeTwn.OnComplete([source] { source->Pause(); });
}

void AudioPlayer::SetVolume(float v) {
    _audioSource->SetVolume(v);
}

void AudioPlayer::SetPitch(float p) {
    _audioSource->SetPitch(p);
}

AudioPlayer* AudioPlayerPool::GetActiveItem(std::string_view key) const {
    for (const Ref<AudioPlayer>& player : ActiveItemList)
        if (player && player->AudioName == key) return player.Get();
    return nullptr;
}

AudioPlayer& AudioPlayerPool::OnCreateItem() {
    AudioPlayer& player = GenericPool<AudioPlayer>::OnCreateItem();
    player.Init();
    return player;
}

}  // namespace game
