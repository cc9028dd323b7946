#pragma once

#include "engine/audio/sound_buses.h"
#include "engine/audio/sound_event.h"
#include "engine/audio/sound_output.h"
#include "engine/base/random.h"

#include <vector>

namespace engine {

// Nothing sustains yet: no event of ours waits in its middle.
enum class SoundState { Playing, Sustaining, Starting, Stopping, Stopped };
enum class SoundStop { WithRelease, AtOnce };

// One instance of an event, behind its SoundInstance.
class PlayingSound {
public:
    explicit PlayingSound(std::shared_ptr<const SoundEvent> event);

    const SoundEvent& Event() const { return *event_; }
    SoundState State() const { return state_; }
    // Heard, and not on its way out.
    bool IsUnderWay() const { return state_ == SoundState::Starting || state_ == SoundState::Playing; }

    // From the beginning, also while it plays.
    void Start(SoundOutput& output, Random& random);
    void Stop(SoundStop how);
    // Makes room for others: so fast that it seems at once, but without a click.
    void Drop();
    void SetPaused(SoundOutput& output, bool isPaused);
    // With the whole game, whether or not it is paused itself.
    void SetHeld(SoundOutput& output, bool isHeld);
    // Music and loops go on at another output, from their beginning; others end.
    void LeaveOutput();
    void EnterOutput(SoundOutput& output, Random& random);
    // Unknown names do nothing. A value of the whole game yields to one of its own.
    enum class Source { Own, WholeGame };
    void SetParameter(std::string_view name, float value, Source source = Source::Own);

    void Advance(float seconds);
    void Mix(const SoundBuses& buses, Vector3 listener);
    // Its loudness, or a snapshot's strength, apart from buses and distance.
    float Strength() const;
    // As heard at the last Mix.
    float Loudness() const { return mix_.volume; }

    bool isReleased = false;
    float volume = 1;
    float pitch = 1;
    Ref<SceneObject> followed;
    Vector3 position;

private:
    struct Parameter {
        const SoundParameter* kind;
        float value, target;
        bool isOwn = false;
    };
    struct Layer {
        std::unique_ptr<SoundVoice> voice;
        float level = 1;
    };
    void PrepareLayers(SoundOutput& output, Random& random);
    std::pmr::vector<SoundVoice*> Voices() const;
    void MoveParameters(float seconds);
    void MoveLayers(float seconds);
    void MoveFade(float seconds);
    VoiceMix MixOfLayer(const Layer& layer) const;
    bool Rests() const { return isPaused_ || isHeld_; }
    void ApplyRest(SoundOutput& output, bool rested);
    void End();

    std::shared_ptr<const SoundEvent> event_;
    std::pmr::vector<Parameter> parameters_{SoundMemory()};
    std::pmr::vector<Layer> layers_{SoundMemory()};
    SoundState state_ = SoundState::Stopped;
    bool isPaused_ = false, isHeld_ = false;
    // False until time first moves on: what is set by then is the beginning, and nothing glides there.
    bool hasBegun_ = false;
    float level_ = 1;
    float releaseSeconds_ = 0;
    float drawnPitch_ = 1;
    VoiceMix mix_;
};

}  // namespace engine
