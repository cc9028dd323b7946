/*
 * Registers sound events, their parameters and banks by field name, and makes the ids by which
 * events are known. An id comes from hashing an event's path or from hex text, and it is stored as
 * text again. A bank completes its events when it is enabled, so an event may be written with its
 * path alone.
 */
#include "engine/audio/sound_event.h"

#include "engine/base/hash.h"
#include "engine/registry/register.h"

#include <algorithm>

namespace engine {
namespace {

REGISTER_ENUM(SoundParameter::Drives).All();
REGISTER_TYPE(SoundParameter)
    .Field("name", &SoundParameter::name)
    .Field("drives", &SoundParameter::drives)
    .Field("initial", &SoundParameter::initial)
    .Field("seekSpeed", &SoundParameter::seekSpeed)
    .Field("crossFadeSeconds", &SoundParameter::crossFadeSeconds)
    .Field("curve", &SoundParameter::curve);
REGISTER_TYPE(BusChange)
    .Field("bus", &BusChange::bus)
    .Field("volume", &BusChange::volume)
    .Field("treble", &BusChange::treble);
REGISTER_TYPE(SoundEvent)
    .Field("path", &SoundEvent::path)
    .Field("id", &SoundEvent::id)
    .Field("bus", &SoundEvent::bus)
    .Field("clips", &SoundEvent::clips)
    .Field("volume", &SoundEvent::volume)
    .Field("pitch", &SoundEvent::pitch)
    .Field("isLooping", &SoundEvent::isLooping)
    .Field("fadeInSeconds", &SoundEvent::fadeInSeconds)
    .Field("releaseSeconds", &SoundEvent::releaseSeconds)
    .Field("isPositional", &SoundEvent::isPositional)
    .Field("reach", &SoundEvent::reach)
    .Field("isMusic", &SoundEvent::isMusic)
    .Field("mostVoices", &SoundEvent::mostVoices)
    .Field("shortestInterval", &SoundEvent::shortestInterval)
    .Field("parameters", &SoundEvent::parameters)
    .Field("changes", &SoundEvent::changes);
REGISTER_TYPE(SoundBank).Field("events", &SoundBank::events);

}  // namespace

SoundEventId SoundEventId::OfPath(std::string_view path) {
    Sha256 sum;
    sum.Append(path);
    const auto bytes = sum.Finish();
    SoundEventId id;
    // The first sixteen bytes of the hash make the id, highest byte first: if they begin with
    // 0x12, 0x34, so does `high`. Another order would no longer match ids that are already stored.
    for (std::size_t i = 0; i < 8; ++i) {
        id.high = id.high << 8 | bytes[i];
        id.low = id.low << 8 | bytes[i + 8];
    }
    return id;
}

SoundEventId SoundEventId::Parse(std::string_view text) {
    // What contains ":/" is taken for a path and hashed; the rest has to be hex, and text that
    // cannot be read gives the empty id.
    if (text.find(":/") != std::string_view::npos) return OfPath(text);
    const auto id = TryParseHexId(text);
    return id ? SoundEventId{(*id)[0], (*id)[1]} : SoundEventId();
}

std::string SoundEventId::ToText() const {
    return ToHex(IdHalves{high, low});
}

bool ValueTrait<SoundEventId>::Read(SoundEventId& value, const JsonValue& json) {
    if (!json.IsText()) return false;
    const SoundEventId read = SoundEventId::Parse(json.AsText());
    // Empty text is a valid way to say "none", but other text that yields no id is an error.
    // `value` is then left untouched.
    if (read.IsNone() && !json.AsText().empty()) return false;
    value = read;
    return true;
}

JsonValue ValueTrait<SoundEventId>::Write(const SoundEventId& value) {
    // None is written as empty text, which Read turns into none again.
    return JsonValue(value.IsNone() ? std::string() : value.ToText());
}

bool SoundEvent::HasLayers() const {
    // One parameter that drives layers is enough: PlayingSound then prepares all clips together
    // instead of picking one.
    return std::ranges::any_of(parameters, [](const SoundParameter& parameter) {
        return parameter.drives == SoundParameter::Drives::Layer;
    });
}

void SoundBank::OnAssetEnabled() {
    // An id that was given stays, even if it does not match the path; empty places in the list are
    // passed over.
    for (const auto& event : events)
        if (event && event->id.IsNone()) event->id = SoundEventId::OfPath(event->path);
}

}  // namespace engine
