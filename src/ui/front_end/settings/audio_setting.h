#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"

#include <array>

namespace engine {
class Slider;
}

namespace game {

// The three volumes. What is stored reaches the mix only through this page, as it is created.
class AudioSetting : public Component {
public:
    static constexpr std::string_view MasterVolumeKey = "MasterVolume", BGMVolumeKey = "BGMVolume",
                                      SFXVolumeKey = "SFXVolume";
    static constexpr float DefaultVolume = 1;
    // How far a slider moves before it ticks again.
    static constexpr float SFXValueStep = 0.1f;

    Ref<Slider> masterSlider, bgmSlider, sfxSlider;

    void LoadVolumeSettings();
    void SetMasterVolume(float volume) { SetVolume(0, volume); }
    void SetBGMVolume(float volume) { SetVolume(1, volume); }
    void SetSFXVolume(float volume) { SetVolume(2, volume); }

    void OnCreate() override;

private:
    void SetVolume(std::size_t bus, float volume);

    std::array<float, 3> lastTickAt_{};
};

}  // namespace game
