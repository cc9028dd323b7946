#include "engine/audio/openal/openal_output.h"

#include "engine/audio/openal/sound_stream.h"
#include "engine/audio/sound_clip.h"

#include <AL/alc.h>
#include <AL/alext.h>
#include <AL/efx.h>
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <string_view>
#include <unordered_map>

namespace engine {
namespace {

// How far before the listener the stage stands, in units: sounds at the side lean to it and never leave the
// other ear empty.
constexpr float kStageDistance = 12;
// High tones are never cut off whole: some of a shot's edge must come through.
constexpr float kLeastTreble = 0.01f;
// The library's own limit is 1, at which an event could only make its clip softer.
constexpr float kMostGain = 4;

// The device's extension functions.
template <class Function>
Function Find(const char* name) {
    return reinterpret_cast<Function>(alGetProcAddress(name));
}

// The one filter that muffles. Sources copy its setting when it is given to them.
class Muffler {
public:
    explicit Muffler(ALCdevice* device) {
        if (!alcIsExtensionPresent(device, "ALC_EXT_EFX")) return;
        set_ = Find<LPALFILTERF>("alFilterf");
        Find<LPALGENFILTERS>("alGenFilters")(1, &filter_);
        Find<LPALFILTERI>("alFilteri")(filter_, AL_FILTER_TYPE, AL_FILTER_LOWPASS);
    }
    void Apply(ALuint source, float treble) {
        if (filter_ == 0) return;
        set_(filter_, AL_LOWPASS_GAINHF, std::clamp(treble, kLeastTreble, 1.0f));
        alSourcei(source, AL_DIRECT_FILTER, static_cast<ALint>(treble < 1 ? filter_ : AL_FILTER_NULL));
    }

private:
    LPALFILTERF set_ = nullptr;
    ALuint filter_ = 0;
};

class OpenAlVoice final : public SoundVoice {
public:
    OpenAlVoice(Muffler& muffler, ALuint source, bool isLooping, const VoiceMix& mix)
        : muffler_(muffler), source_(source), isLooping_(isLooping) {
        alSourcei(source_, AL_SOURCE_RELATIVE, AL_TRUE);
        alSourcef(source_, AL_MAX_GAIN, kMostGain);
        // Not as from two loudspeakers in a room, which the library would play to a headset.
        if (!mix.side) alSourcei(source_, AL_DIRECT_CHANNELS_SOFT, AL_TRUE);
        Write(mix);
    }
    ~OpenAlVoice() override {
        if (stream) {
            stream->End();
            return;
        }
        alSourceStop(source_);
        alDeleteSources(1, &source_);
    }

    void Mix(const VoiceMix& mix) override {
        if (mix != mix_) Write(mix);
    }
    bool HasEnded() const override {
        if (stream) return stream->HasEnded();
        // A device that is lost stops all that it played.
        if (isLooping_) return false;
        ALint state = 0;
        alGetSourcei(source_, AL_SOURCE_STATE, &state);
        return state == AL_STOPPED;
    }
    ALuint Source() const { return source_; }

    // Owns the source, if there is one.
    std::shared_ptr<SoundStream> stream;

private:
    void Write(const VoiceMix& mix) {
        alSourcef(source_, AL_GAIN, std::max(mix.volume, 0.0f));
        alSourcef(source_, AL_PITCH, std::clamp(mix.pitch, 0.01f, 8.0f));
        if (mix.side) alSource3f(source_, AL_POSITION, *mix.side, 0, -kStageDistance);
        if (mix.treble != mix_.treble) muffler_.Apply(source_, mix.treble);
        mix_ = mix;
    }

    Muffler& muffler_;
    ALuint source_;
    bool isLooping_;
    VoiceMix mix_;
};

class OpenAlOutput final : public SoundOutput {
public:
    // With `heard` the device mixes only when it is told to.
    OpenAlOutput(ALCdevice* device, ALCcontext* context, std::vector<float>* heard)
        : device_(device), context_(context), heard_(heard), muffler_(device) {
        // Loudness by distance is the mixer's own work: the silent version must know it too.
        alDistanceModel(AL_NONE);
        if (heard_)
            render_ =
                reinterpret_cast<LPALCRENDERSAMPLESSOFT>(alcGetProcAddress(device, "alcRenderSamplesSOFT"));
        feeder_ = std::make_unique<StreamFeeder>(!heard_);
    }
    ~OpenAlOutput() override {
        feeder_.reset();
        alcMakeContextCurrent(nullptr);
        alcDestroyContext(context_);
        alcCloseDevice(device_);
    }

    std::unique_ptr<SoundVoice> Prepare(const SoundClip& clip, bool isLooping, const VoiceMix& mix) override {
        alGetError();
        ALuint source = 0;
        alGenSources(1, &source);
        if (alGetError() != AL_NO_ERROR) return nullptr;
        auto voice = std::make_unique<OpenAlVoice>(muffler_, source, isLooping, mix);
        const Hearing how = mix.side ? Hearing::FromItsPlace : Hearing::AsRecorded;
        if (clip.IsStreamed()) {
            voice->stream = std::make_shared<SoundStream>(source, clip.OpenFile(), isLooping, how);
            feeder_->Add(voice->stream);
        } else {
            alSourcei(source, AL_BUFFER, static_cast<ALint>(BufferOf(clip, how)));
            alSourcei(source, AL_LOOPING, isLooping ? AL_TRUE : AL_FALSE);
        }
        return voice;
    }

    void Run(std::span<SoundVoice* const> voices) override {
        const auto sources = SetStreams(voices, true);
        alSourcePlayv(static_cast<ALsizei>(sources.size()), sources.data());
    }
    void Pause(std::span<SoundVoice* const> voices) override {
        const auto sources = SetStreams(voices, false);
        alSourcePausev(static_cast<ALsizei>(sources.size()), sources.data());
    }

    void Update(double seconds) override {
        if (!heard_) return;
        feeder_->FeedAll();
        unrendered_ += seconds * kRecorderRate;
        const auto frames = static_cast<std::size_t>(unrendered_);
        unrendered_ -= static_cast<double>(frames);
        heard_->resize(heard_->size() + 2 * frames);
        render_(device_, heard_->data() + heard_->size() - 2 * frames, static_cast<ALCsizei>(frames));
    }
    bool IsLost() const override {
        ALCint isConnected = ALC_TRUE;
        alcGetIntegerv(device_, ALC_CONNECTED, 1, &isConnected);
        return isConnected == ALC_FALSE;
    }

private:
    static std::pmr::vector<ALuint> SetStreams(std::span<SoundVoice* const> voices, bool isRunning) {
        std::pmr::vector<ALuint> sources(SoundMemory());
        for (SoundVoice* voice : voices) {
            auto& own = static_cast<OpenAlVoice&>(*voice);
            if (own.stream) own.stream->SetRunning(isRunning);
            sources.push_back(own.Source());
        }
        return sources;
    }

    ALuint BufferOf(const SoundClip& clip, Hearing how) {
        ALuint& buffer = buffers_[how == Hearing::AsRecorded][clip.InstanceId()];
        if (buffer == 0) {
            alGenBuffers(1, &buffer);
            FillBuffer(buffer, clip.Format(), clip.Samples(), how);
        }
        return buffer;
    }

    ALCdevice* device_;
    ALCcontext* context_;
    std::vector<float>* heard_;
    LPALCRENDERSAMPLESSOFT render_ = nullptr;
    double unrendered_ = 0;
    Muffler muffler_;
    // By the clip's id, once for each way to be heard. They end with the device.
    std::array<std::unordered_map<std::int32_t, ALuint>, 2> buffers_;
    std::unique_ptr<StreamFeeder> feeder_;
};

// A missing card makes the system's libraries write a dozen lines of their own; one warning in the log is
// enough.
class QuietErrorOutput {
public:
    QuietErrorOutput() : kept_(dup(STDERR_FILENO)) {
        const int nowhere = open("/dev/null", O_WRONLY | O_CLOEXEC);
        if (kept_ >= 0 && nowhere >= 0) dup2(nowhere, STDERR_FILENO);
        if (nowhere >= 0) close(nowhere);
    }
    ~QuietErrorOutput() {
        if (kept_ < 0) return;
        dup2(kept_, STDERR_FILENO);
        close(kept_);
    }
    QuietErrorOutput(const QuietErrorOutput&) = delete;
    QuietErrorOutput& operator=(const QuietErrorOutput&) = delete;

private:
    int kept_;
};

std::unique_ptr<SoundOutput> Start(ALCdevice* device, const ALCint* attributes, std::vector<float>* heard) {
    if (!device) return nullptr;
    ALCcontext* context = alcCreateContext(device, attributes);
    if (!context || !alcMakeContextCurrent(context)) {
        if (context) alcDestroyContext(context);
        alcCloseDevice(device);
        return nullptr;
    }
    return std::make_unique<OpenAlOutput>(device, context, heard);
}

}  // namespace

std::unique_ptr<SoundOutput> OpenSoundCard() {
    ALCdevice* device = nullptr;
    {
        const QuietErrorOutput quiet;
        device = alcOpenDevice(nullptr);
    }
    // The library's own stand-in for a missing card would mix for nobody.
    if (device && std::string_view(alcGetString(device, ALC_ALL_DEVICES_SPECIFIER)) == "No Output") {
        alcCloseDevice(device);
        return nullptr;
    }
    // Many shots in the same moment are turned down rather than cut off.
    const ALCint attributes[] = {ALC_OUTPUT_LIMITER_SOFT, ALC_TRUE, 0};
    return Start(device, attributes, nullptr);
}

std::unique_ptr<SoundOutput> OpenSoundRecorder(std::vector<float>& heard) {
    const auto open = reinterpret_cast<LPALCLOOPBACKOPENDEVICESOFT>(
        alcGetProcAddress(nullptr, "alcLoopbackOpenDeviceSOFT"));
    const ALCint attributes[] = {ALC_FREQUENCY,
                                 kRecorderRate,
                                 ALC_FORMAT_CHANNELS_SOFT,
                                 ALC_STEREO_SOFT,
                                 ALC_FORMAT_TYPE_SOFT,
                                 ALC_FLOAT_SOFT,
                                 ALC_OUTPUT_LIMITER_SOFT,
                                 ALC_TRUE,
                                 0};
    return Start(open ? open(nullptr) : nullptr, attributes, &heard);
}

}  // namespace engine
