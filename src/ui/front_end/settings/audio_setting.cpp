#include "ui/front_end/settings/audio_setting.h"

#include "engine/registry/register.h"
#include "engine/storage/preferences.h"
#include "engine/ui/widgets/slider.h"
#include "presentation/audio/audio_manager.h"

namespace game {

REGISTER_TYPE(AudioSetting)
    .Field("masterSlider", &AudioSetting::masterSlider)
    .Field("bgmSlider", &AudioSetting::bgmSlider)
    .Field("sfxSlider", &AudioSetting::sfxSlider);

namespace {

using Audio::AudioManager;

struct Bus {
    Ref<Slider> AudioSetting::*slider;
    std::string_view key;
    void (AudioManager::*setVolume)(float);
    AudioKey tick;
};

constexpr Bus kBuses[] = {
    {&AudioSetting::masterSlider, AudioSetting::MasterVolumeKey, &AudioManager::SetMasterVolume,
     AudioKey::_Master_Setting_DragVolumeHandle},
    {&AudioSetting::bgmSlider, AudioSetting::BGMVolumeKey, &AudioManager::SetBGMVolume,
     AudioKey::_BGM_Setting_DragVolumeHandle},
    {&AudioSetting::sfxSlider, AudioSetting::SFXVolumeKey, &AudioManager::SetSFXVolume,
     AudioKey::_SFX_Interact_Setting_DragVolumeHandle},
};

void TryPlaySliderSFX(float& lastValue, float currentValue, AudioKey tick) {
    if (std::abs(currentValue - lastValue) < AudioSetting::SFXValueStep) return;
    AudioManager::Instance().PlayOneShotSFX(tick);
    lastValue = currentValue;
}

}  // namespace

void AudioSetting::OnCreate() {
    LoadVolumeSettings();
    for (std::size_t i = 0; i < std::size(kBuses); ++i)
        (this->*kBuses[i].slider)->valueChanged.listeners.Add(this, [this, i](float volume) {
            SetVolume(i, volume);
        });
}

void AudioSetting::LoadVolumeSettings() {
    for (std::size_t i = 0; i < std::size(kBuses); ++i) {
        const float volume = lastTickAt_[i] =
            Clamp01(Preferences::Shared().GetFloat(kBuses[i].key, DefaultVolume));
        (this->*kBuses[i].slider)->SetValueWithoutNotice(volume);
        (AudioManager::Instance().*kBuses[i].setVolume)(volume);
    }
}

void AudioSetting::SetVolume(std::size_t bus, float volume) {
    (AudioManager::Instance().*kBuses[bus].setVolume)(volume);
    Preferences::Shared().SetFloat(kBuses[bus].key, volume);
    Preferences::Shared().Flush();
    TryPlaySliderSFX(lastTickAt_[bus], volume, kBuses[bus].tick);
}

}  // namespace game
