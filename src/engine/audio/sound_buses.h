#pragma once

#include <map>
#include <string>
#include <string_view>

namespace engine {

// The channels of the mix. "bus:/SFX/Fight" lies below "bus:/SFX", and that below "bus:/": each counts for
// all below it. "bus:/", "bus:/BGM" and "bus:/SFX" are always there; for an unknown one every call does
// nothing.
class SoundBuses {
public:
    SoundBuses();
    // With all above it.
    void Add(const std::string& path);

    void SetVolume(std::string_view path, float volume);
    void SetMuted(std::string_view path, bool isMuted);

    // What snapshots do to a bus, until the next ClearChanges. `strength` goes from 0 to 1.
    void ClearChanges();
    void Change(std::string_view path, float volume, float treble, float strength);

    struct Mix {
        float volume = 1, treble = 1;
    };
    // Of the bus and all above it.
    Mix MixOf(std::string_view path) const;

private:
    struct Bus {
        float volume = 1;
        bool isMuted = false;
        Mix change;
    };
    Bus* TryFind(std::string_view path);

    std::map<std::string, Bus, std::less<>> buses_;
};

}  // namespace engine
