#pragma once

#include <memory>
#include <memory_resource>
#include <optional>
#include <span>

namespace engine {

class SoundClip;

// Sounds begin and end in every frame of a fight. Their small blocks are used again, so that playing one
// allocates nothing. For the main thread only.
std::pmr::memory_resource* SoundMemory();

// How one voice sounds at this moment.
struct VoiceMix {
    float volume = 1;
    float pitch = 1;
    // What is left of the high tones: 1 = clear, 0 = as through a wall.
    float treble = 1;
    // Units to the right of the listener. A sound without one is heard on both sides as it was recorded.
    std::optional<float> side;
    bool operator==(const VoiceMix&) const = default;
};

// One playing clip. Its end silences it.
class SoundVoice {
public:
    static void* operator new(std::size_t size) { return SoundMemory()->allocate(size); }
    static void operator delete(void* voice, std::size_t size) { SoundMemory()->deallocate(voice, size); }

    virtual ~SoundVoice() = default;
    virtual void Mix(const VoiceMix& mix) = 0;
    // True once a clip that doesn't loop is over.
    virtual bool HasEnded() const = 0;
};

// Where sound goes. One at a time; voices end before it.
class SoundOutput {
public:
    // Null when there is no sound card that works.
    static std::unique_ptr<SoundOutput> TryOpen();
    // Never null: a machine without a sound card gets the silent version, with one warning in the log.
    static std::unique_ptr<SoundOutput> Open();
    // Clips last as long as they would be heard, in the time that Update is told.
    static std::unique_ptr<SoundOutput> OpenSilent();
    virtual ~SoundOutput() = default;

    // Waits for Run. Null when the device has no room.
    virtual std::unique_ptr<SoundVoice> Prepare(const SoundClip& clip, bool isLooping,
                                                const VoiceMix& mix) = 0;
    // All at the same moment, so that the layers of one piece of music stay together.
    virtual void Run(std::span<SoundVoice* const> voices) = 0;
    virtual void Pause(std::span<SoundVoice* const> voices) = 0;
    virtual void Update(double seconds) = 0;
    // Its device is gone for good: the sound server ended, or the headset was pulled out.
    virtual bool IsLost() const { return false; }
};

}  // namespace engine
