#include "presentation/music/ui_button_audio.h"

#include "engine/registry/register.h"
#include "engine/scene/object.h"
#include "engine/ui/widgets/button.h"
#include "presentation/audio/audio_manager.h"

namespace game {

REGISTER_TYPE(UIButtonAudio)
    .Field("playClickAudio", &UIButtonAudio::playClickAudio)
    .Field("playHoverAudio", &UIButtonAudio::playHoverAudio);

void UIButtonAudio::OnCreate() {
    Get<Button>().clicked.listeners.Add(this, &UIButtonAudio::PlayClickAudio);
}

void UIButtonAudio::PlayClickAudio() {
    if (playClickAudio) Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Interact_OnButtonClick);
}

void UIButtonAudio::OnPointerEnter(PointerEvent*) {
    if (playHoverAudio && Get<Button>().CanBeUsed())
        Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Interact_MouseHover);
}

}  // namespace game
