#include "core/vocabulary/audio_key.h"
#include "engine/animation/feedback_player.h"
#include "engine/registry/register.h"
#include "presentation/audio/audio_manager.h"

namespace game {
namespace {

// The sound of a feedback; it rings out by itself.
class AudioFeedback : public Feedback {
public:
    AudioKey key = AudioKey::None;

    float Play(Component& player) override {
        Audio::AudioManager::Instance().PlayOneShotSFXAtPoint(key, player.Transform().Position());
        return 0;
    }
};
REGISTER_TYPE(AudioFeedback).Base<Feedback>().Field("key", &AudioFeedback::key);

}  // namespace
}  // namespace game
