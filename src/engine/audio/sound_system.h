#pragma once

#include "engine/audio/playing_sound.h"

#include <functional>
#include <limits>
#include <map>
#include <memory>
#include <string>

namespace engine {

class World;

// A sound that the game holds in its hand. Copies are the same sound. Once it was released and has ended, the
// handle is invalid, and every call on it does nothing.
class SoundInstance {
public:
    SoundInstance() = default;
    bool IsValid() const;
    // Stopped when invalid.
    SoundState State() const;

    void Start() const;
    void Stop(SoundStop how) const;
    // Not wanted any more: it ends its life with its sound.
    void Release() const;
    void SetPaused(bool isPaused) const;
    void SetParameter(std::string_view name, float value) const;
    void SetVolume(float volume) const;
    void SetPitch(float pitch) const;
    void SetPosition(Vector3 position) const;
    // Goes where the object goes, and stays where it died.
    void Follow(SceneObject& object) const;

private:
    friend class SoundSystem;
    explicit SoundInstance(std::uint64_t id) : id_(id) {}
    PlayingSound* Find() const;

    std::uint64_t id_ = 0;
};

// Plays the events of `content/Audio/Events/` on one output, which is silent until the game opens the sound
// card. Fades go by real time: neither pauses nor the time scale touch sound.
class SoundSystem {
public:
    SoundSystem();
    SoundSystem(SoundSystem&&) = default;
    SoundSystem& operator=(SoundSystem&&) = default;
    ~SoundSystem();
    // The game's own. A test begins with `SoundSystem::Shared() = SoundSystem();`.
    static SoundSystem& Shared();
    // At the end of each frame of the world.
    static void ConnectTo(World& world);

    // Effects are cut off there; music and loops begin anew on the new one. When its device is lost, the game
    // is silent until `reopen` finds another.
    using Opener = std::function<std::unique_ptr<SoundOutput>()>;
    void SetOutput(std::unique_ptr<SoundOutput> output, Opener reopen = {});
    // All that plays waits, and so does what begins meanwhile.
    void SetPaused(bool isPaused);
    void Update(double seconds);

    // In place of the game's events, for tests.
    void AddBank(const SoundBank& bank);

    // Stopped at first; invalid for an unknown event. Snapshots too.
    SoundInstance Create(const SoundEventId& id);
    SoundInstance Create(std::string_view path) { return Create(SoundEventId::Parse(path)); }
    SoundInstance Create(std::shared_ptr<const SoundEvent> event);
    void PlayOnce(const SoundEventId& id, Vector3 position = {});

    SoundBuses& Buses() { return buses_; }
    // For all events that have it, and in which it wasn't set for itself.
    void SetParameter(const std::string& name, float value);
    // Where the player listens: at this object, for as long as it lives.
    void SetListener(SceneObject& object) { listener_ = object; }

    // Sounds under way, without snapshots.
    int PlayingCount() const;

private:
    friend class SoundInstance;
    struct Known {
        std::shared_ptr<const SoundEvent> event;
        double lastStart = -1e9;
    };
    Known* TryFind(const SoundEventId& id);
    void Start(PlayingSound& sound);
    void MixAll();
    void MoveTo(std::unique_ptr<SoundOutput> output);
    void ReplaceLostOutput();
    // For one more effect. False when it should rather not be heard itself.
    bool MakeRoomFor(PlayingSound& sound);

    // Oldest first. They stand before the output, so that an assignment ends the voices while theirs is still
    // there.
    std::pmr::map<std::uint64_t, PlayingSound> sounds_{SoundMemory()};
    std::unique_ptr<SoundOutput> output_;
    Opener reopen_;
    // Of now_. Infinite while the output is there.
    double nextSearch_ = std::numeric_limits<double>::infinity();
    bool isPaused_ = false;
    std::map<SoundEventId, Known> events_;
    SoundBuses buses_;
    std::map<std::string, float, std::less<>> parameters_;
    // Its own, so that sounds never change what the game draws.
    Random random_;
    Ref<SceneObject> listener_;
    Vector3 listenerPosition_;
    double now_ = 0;
};

}  // namespace engine
