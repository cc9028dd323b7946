#pragma once

#include "engine/audio/sound_clip.h"
#include "engine/registry/values.h"

#include <compare>
#include <memory>
#include <string>
#include <vector>

namespace engine {

// The 128-bit id of an event. In files it is written as the event's path or as 32 hexadecimal digits.
struct SoundEventId {
    std::uint64_t high = 0, low = 0;
    auto operator<=>(const SoundEventId&) const = default;

    bool IsNone() const { return high == 0 && low == 0; }
    // The id of an event that names none of its own.
    static SoundEventId OfPath(std::string_view path);
    // None when it is neither.
    static SoundEventId Parse(std::string_view text);
    std::string ToText() const;
};

template <>
struct ValueTrait<SoundEventId> {
    static constexpr std::string_view kName = "SoundEventId";
    static bool Read(SoundEventId& value, const JsonValue& json);
    static JsonValue Write(const SoundEventId& value);
};

// What a parameter of an event does. It moves towards the value that the game sets.
struct SoundParameter {
    // Layer: all clips run together, and the one whose number the value has is heard. Volume: the value is
    // the loudness, or the strength of a snapshot, through the curve when there is one.
    enum class Drives { Layer, Volume };

    std::string name;
    Drives drives = Drives::Volume;
    float initial = 0;
    // Per second; 0 = at once.
    float seekSpeed = 0;
    float crossFadeSeconds = 1;
    Curve curve;
};

// What a snapshot does to a bus while it is on.
struct BusChange {
    std::string bus;
    float volume = 1;
    // Of the high tones.
    float treble = 1;
};

// A sound as the game knows it, or a snapshot: a change of the whole mix, which holds until it is stopped.
struct SoundEvent {
    // "event:/Interface/Click", "snapshot:/UI_Open_Filter".
    std::string path;
    // Of the path, unless the event once had another one.
    SoundEventId id;
    std::string bus = "bus:/SFX";
    // One of them at random, but for a parameter that chooses layers.
    std::vector<Ref<SoundClip>> clips;
    float volume = 1;
    // Drawn anew for each start.
    Vector2 pitch{1, 1};
    bool isLooping = false;
    float fadeInSeconds = 0;
    float releaseSeconds = 0;
    // Others sound the same wherever they are.
    bool isPositional = false;
    // Units at which a positional one is silent. Within a quarter of that it is at its full volume.
    float reach = 24;
    // Never dropped for other sounds.
    bool isMusic = false;
    // At the same time; the oldest makes room. 0 = any number.
    std::int32_t mostVoices = 6;
    // A start that follows sooner isn't heard.
    float shortestInterval = 0.03f;
    std::vector<SoundParameter> parameters;
    std::vector<BusChange> changes;

    bool IsSnapshot() const { return !changes.empty(); }
    // Limits and intervals are for effects alone. Music and loops are missed when they are gone, and nobody
    // would start them again.
    bool IsEffect() const { return !isMusic && !isLooping && !IsSnapshot(); }
    bool HasLayers() const;
};

// A file of events: all in `content/Audio/Events/` are known to the game.
class SoundBank : public DataAsset {
public:
    std::vector<std::shared_ptr<SoundEvent>> events;

    void OnAssetEnabled() override;
};

}  // namespace engine
