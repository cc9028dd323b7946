/*
 * Keeps time for sounds without playing them, so that voices still end when they should. Each
 * voice enters itself in its output's list and leaves it when destroyed; Update counts all of them
 * down. The output must therefore outlive its voices.
 */
#include "engine/audio/sound_clip.h"
#include "engine/audio/sound_output.h"

#include <algorithm>

namespace engine {
namespace {

class SilentOutput;

class SilentVoice final : public SoundVoice {
public:
    SilentVoice(SilentOutput& output, double length, bool isLooping, float pitch);
    ~SilentVoice() override;
    void Mix(const VoiceMix& mix) override { pitch_ = static_cast<double>(mix.pitch); }
    // A looping voice never ends, however far its count falls below zero.
    bool HasEnded() const override { return !isLooping_ && left_ <= 0; }

    void SetRunning(bool isRunning) { isRunning_ = isRunning; }
    void Advance(double seconds) {
        // Pitch shortens the time: a clip of 3 seconds at pitch 1.5 ends after 2. A paused voice
        // keeps what is left.
        if (isRunning_) left_ -= seconds * pitch_;
    }

private:
    SilentOutput& output_;
    double left_;
    double pitch_;
    bool isLooping_;
    // A prepared voice stands still until Run.
    bool isRunning_ = false;
};

class SilentOutput final : public SoundOutput {
public:
    std::unique_ptr<SoundVoice> Prepare(const SoundClip& clip, bool isLooping, const VoiceMix& mix) override {
        return std::make_unique<SilentVoice>(*this, clip.Seconds(), isLooping, mix.pitch);
    }
    void Run(std::span<SoundVoice* const> voices) override { SetRunning(voices, true); }
    void Pause(std::span<SoundVoice* const> voices) override { SetRunning(voices, false); }
    void Update(double seconds) override {
        for (SilentVoice* voice : voices) voice->Advance(seconds);
    }

    std::vector<SilentVoice*> voices;

private:
    static void SetRunning(std::span<SoundVoice* const> voices, bool isRunning) {
        // The cast is unchecked: the voices must come from a silent output's Prepare.
        for (SoundVoice* voice : voices) static_cast<SilentVoice*>(voice)->SetRunning(isRunning);
    }
};

SilentVoice::SilentVoice(SilentOutput& output, double length, bool isLooping, float pitch)
    : output_(output), left_(length), pitch_(static_cast<double>(pitch)), isLooping_(isLooping) {
    output_.voices.push_back(this);
}

SilentVoice::~SilentVoice() {
    // Without this, Update would reach a destroyed voice through its bare pointer.
    std::erase(output_.voices, this);
}

}  // namespace

std::unique_ptr<SoundOutput> SoundOutput::OpenSilent() {
    return std::make_unique<SilentOutput>();
}

}  // namespace engine
