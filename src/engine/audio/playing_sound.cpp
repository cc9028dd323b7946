/*
 * Carries one instance of an event from its start to its end and tells the output's voices how to
 * sound. Start and EnterOutput prepare the voices as layers. Each Advance moves the parameters
 * first, then the layers that follow them, then the fade of the whole; Mix multiplies the result
 * by bus and distance and passes it to the voices. A snapshot goes through the same states without
 * voices and counts by its Strength. End is the common way out: it releases the voices and leaves
 * the sound Stopped.
 */
#include "engine/audio/playing_sound.h"

#include "engine/base/log.h"
#include "engine/base/numbers.h"
#include "engine/scene/object.h"

#include <algorithm>
#include <cmath>

namespace engine {
namespace {

constexpr float kDropSeconds = 0.03f;
// The part of its reach within which a sound is at its full volume.
constexpr float kNearPart = 0.25f;

// From one end to the other in `duration`.
float Glide(float from, float to, float seconds, float duration) {
    // `duration` is for the whole way from 0 to 1: with 2 seconds, a step of 0.5 moves by 0.25,
    // and a fade that begins at 0.5 takes one second. Zero arrives at once and is never divided
    // by.
    return duration > 0 ? MoveTowards(from, to, seconds / duration) : to;
}

float LoudnessAt(float distance, float reach) {
    // With a reach of 20 the loudness is 1 at a distance of 5, 0.5 at 12.5 and 0 at 20.
    return 1 - InverseLerp(reach * kNearPart, reach, distance);
}

}  // namespace

PlayingSound::PlayingSound(std::shared_ptr<const SoundEvent> event) : event_(std::move(event)) {
    // The pointers look into the event's own list, which lives as long as `event_` is held.
    for (const SoundParameter& kind : event_->parameters)
        parameters_.push_back({&kind, kind.initial, kind.initial});
}

void PlayingSound::Start(SoundOutput& output, Random& random) {
    // Has to come before the level is set, since End puts it back to 1.
    End();
    hasBegun_ = false;
    level_ = event_->fadeInSeconds > 0 ? 0 : 1;
    state_ = level_ < 1 ? SoundState::Starting : SoundState::Playing;
    drawnPitch_ = random.Range(event_->pitch.x, event_->pitch.y);
    if (event_->IsSnapshot()) return;
    PrepareLayers(output, random);
    if (layers_.empty())
        End();
    else if (!Rests())
        output.Run(Voices());
}

void PlayingSound::LeaveOutput() {
    // The others keep their state, parameters and fade, from which EnterOutput goes on with new
    // voices.
    if (event_->IsEffect()) return End();
    layers_.clear();
}

void PlayingSound::EnterOutput(SoundOutput& output, Random& random) {
    if (!IsUnderWay() || event_->IsSnapshot()) return;
    // The layer that was chosen is heard at once.
    hasBegun_ = false;
    PrepareLayers(output, random);
    if (!layers_.empty() && !Rests()) output.Run(Voices());
}

void PlayingSound::PrepareLayers(SoundOutput& output, Random& random) {
    const auto prepare = [&](const Ref<SoundClip>& clip, float level) {
        if (!clip) return;
        // Silent until the first Mix.
        VoiceMix mix{.volume = 0, .pitch = drawnPitch_ * pitch};
        if (event_->isPositional) mix.side = 0;
        try {
            if (auto voice = output.Prepare(*clip, event_->isLooping, mix))
                layers_.push_back({std::move(voice), level});
        } catch (const Error& error) {
            // A sound file that went missing must not stop whoever asked for the sound.
            LogError(error.Message());
        }
    };
    // Without clips there is nothing to pick from; Start then finds no layers and ends the sound.
    if (event_->clips.empty()) return;
    if (event_->HasLayers())
        for (const Ref<SoundClip>& clip : event_->clips) prepare(clip, 0);
    else
        prepare(random.Pick(event_->clips), 1);
    // Both callers have cleared `hasBegun_`, so no cross-fade applies: the layer the parameter
    // chooses goes straight to 1, the others stay at 0.
    MoveLayers(0);
}

void PlayingSound::Stop(SoundStop how) {
    if (state_ == SoundState::Stopped) return;
    // Paused sounds are silent already, and no time would end their fade.
    if (how == SoundStop::AtOnce || event_->releaseSeconds <= 0 || Rests()) {
        End();
    } else if (state_ != SoundState::Stopping) {
        // A second Stop does not come here, so a release under way keeps its own length.
        state_ = SoundState::Stopping;
        releaseSeconds_ = event_->releaseSeconds;
    }
}

void PlayingSound::Drop() {
    if (Rests()) return End();
    state_ = SoundState::Stopping;
    // Also cuts short a longer release; the fade goes on from the level it has reached.
    releaseSeconds_ = kDropSeconds;
}

void PlayingSound::SetPaused(SoundOutput& output, bool isPaused) {
    // Pausing and holding overlap, so what counts is whether the sound rested before and after.
    // One that is paused and then held as well hears nothing new, and it runs again when both are
    // lifted.
    const bool rested = Rests();
    isPaused_ = isPaused;
    ApplyRest(output, rested);
}

void PlayingSound::SetHeld(SoundOutput& output, bool isHeld) {
    const bool rested = Rests();
    isHeld_ = isHeld;
    ApplyRest(output, rested);
}

void PlayingSound::ApplyRest(SoundOutput& output, bool rested) {
    if (rested == Rests() || layers_.empty()) return;
    if (Rests())
        output.Pause(Voices());
    else
        output.Run(Voices());
}

void PlayingSound::SetParameter(std::string_view name, float value, Source source) {
    if (std::isnan(value)) return;
    for (Parameter& parameter : parameters_) {
        // Once set for this sound, a parameter stays its own: later values of the whole game pass
        // it by.
        if (parameter.kind->name != name || (source == Source::WholeGame && parameter.isOwn)) continue;
        parameter.target = value;
        parameter.isOwn = source == Source::Own;
    }
}

void PlayingSound::Advance(float seconds) {
    // Stands before the check for rest, so a paused sound still keeps up with what it follows.
    if (followed) position = followed->Transform().Position();
    if (state_ == SoundState::Stopped || Rests()) return;
    // all_of is true for an empty list. Without the first check a snapshot, or music between two
    // outputs, would end here.
    const bool isOver = !layers_.empty() && std::ranges::all_of(layers_, [](const Layer& layer) {
        return layer.voice->HasEnded();
    });
    if (isOver) return End();
    MoveParameters(seconds);
    MoveLayers(seconds);
    // Set after parameters and layers have moved, so that in the first Advance they jump to their
    // targets. The fade does not depend on it.
    hasBegun_ = true;
    MoveFade(seconds);
}

void PlayingSound::MoveParameters(float seconds) {
    for (Parameter& parameter : parameters_) {
        const bool isAtOnce = parameter.kind->seekSpeed <= 0 || !hasBegun_;
        parameter.value =
            isAtOnce ? parameter.target
                     : MoveTowards(parameter.value, parameter.target, parameter.kind->seekSpeed * seconds);
    }
}

void PlayingSound::MoveLayers(float seconds) {
    for (const Parameter& parameter : parameters_) {
        if (parameter.kind->drives != SoundParameter::Drives::Layer || layers_.empty()) continue;
        const auto last = static_cast<std::int32_t>(layers_.size()) - 1;
        // The value is rounded and kept within the list: with three layers, 3.6 becomes 4 and then
        // 2, the last one.
        const auto chosen = static_cast<std::size_t>(Clamp(RoundToInt(parameter.value), 0, last));
        for (std::size_t i = 0; i < layers_.size(); ++i) {
            const float duration = hasBegun_ ? parameter.kind->crossFadeSeconds : 0;
            layers_[i].level = Glide(layers_[i].level, i == chosen ? 1.0f : 0.0f, seconds, duration);
        }
    }
}

void PlayingSound::MoveFade(float seconds) {
    if (state_ == SoundState::Stopping) {
        level_ = Glide(level_, 0, seconds, releaseSeconds_);
        // The end of a release is found here, not by the voices, so a looping sound ends too.
        if (level_ <= 0) End();
    } else {
        level_ = Glide(level_, 1, seconds, event_->fadeInSeconds);
        if (level_ >= 1) state_ = SoundState::Playing;
    }
}

float PlayingSound::Strength() const {
    // Factors multiply: an event at 0.8, an instance at 0.5 and a fade halfway through give 0.2
    // before any parameter.
    float strength = event_->volume * volume * level_;
    for (const Parameter& parameter : parameters_)
        if (parameter.kind->drives == SoundParameter::Drives::Volume)
            strength *= parameter.kind->curve.keys.empty() ? Clamp01(parameter.value)
                                                           : parameter.kind->curve.Evaluate(parameter.value);
    return strength;
}

void PlayingSound::Mix(const SoundBuses& buses, Vector3 listener) {
    const SoundBuses::Mix bus = buses.MixOf(event_->bus);
    // The side stays empty for a sound without a place; only a positional one gets a number below.
    mix_ = {Strength() * bus.volume, drawnPitch_ * pitch, bus.treble, {}};
    if (event_->isPositional) {
        // Distance is measured in x and y alone; depth changes neither loudness nor side.
        const float x = position.x - listener.x, y = position.y - listener.y;
        mix_.volume *= LoudnessAt(std::hypot(x, y), event_->reach);
        mix_.side = x;
    }
    for (const Layer& layer : layers_) layer.voice->Mix(MixOfLayer(layer));
}

VoiceMix PlayingSound::MixOfLayer(const Layer& layer) const {
    // Midway through a cross-fade both levels are 0.5 and each layer gets about 0.71, whose
    // squares add up to 1.
    VoiceMix mix = mix_;
    // Two different pieces of music at half their strength each would sound quieter than one: roots keep the
    // level.
    mix.volume *= std::sqrt(layer.level);
    return mix;
}

std::pmr::vector<SoundVoice*> PlayingSound::Voices() const {
    std::pmr::vector<SoundVoice*> voices(SoundMemory());
    // The voices still belong to the layers, so these pointers hold only until `layers_` changes.
    for (const Layer& layer : layers_) voices.push_back(layer.voice.get());
    return voices;
}

void PlayingSound::End() {
    // Pause and hold are left as they are: a sound started again while it rests gets its voices,
    // but they do not run yet.
    layers_.clear();
    state_ = SoundState::Stopped;
    level_ = 1;
}

}  // namespace engine
