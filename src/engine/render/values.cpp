/*
 * Turns particle values and colours into JSON and back, and registers the particle types with
 * their field names. Each Read fills a local value and moves it into the target only once
 * everything has been read, so a failed read leaves the target as it was. Write picks a short form
 * when the value allows it, and Read tells the forms apart by the JSON type alone.
 */
#include "engine/render/values.h"

#include "engine/registry/register.h"

namespace engine {
namespace {

// Leaves the value as it is when the member is missing; false for one of the wrong type.
template <class T>
bool ReadMember(const JsonValue& json, std::string_view name, T& value) {
    const JsonValue* member = json.Find(name);
    return !member || ValueTrait<T>::Read(value, *member);
}

}  // namespace

bool ValueTrait<ParticleValue>::Read(ParticleValue& value, const JsonValue& json) {
    ParticleValue read;
    if (json.IsNumber()) {
        read = json.AsFloat();
    } else if (json.IsArray()) {
        // The pair goes through the vector reader, x as the lower and y as the upper end: [2, 5]
        // gives min 2 and max 5.
        Vector2 range;
        if (!ValueTrait<Vector2>::Read(range, json)) return false;
        read = {range.x, range.y};
    } else {
        if (!json.IsObject() || !ReadMember(json, "from", read.min)) return false;
        // Must stand before "to" is read: a missing member leaves this default, so {"from": 3}
        // means exactly 3.
        read.max = read.min;
        if (!ReadMember(json, "to", read.max) || !ReadMember(json, "curve", read.curve)) return false;
    }
    value = std::move(read);
    return true;
}

JsonValue ValueTrait<ParticleValue>::Write(const ParticleValue& value) {
    // A curve without keys counts as no curve. Then 2 and 2 become the number 2, and 1 and 3
    // become [1, 3]; with keys, the object form is needed even for equal ends.
    if (value.curve.keys.empty())
        return value.min == value.max ? JsonValue(value.min)
                                      : JsonValue(JsonValue::Array{value.min, value.max});
    JsonValue json = JsonValue::NewObject();
    json.Set("from", value.min);
    json.Set("to", value.max);
    json.Set("curve", ValueTrait<Curve>::Write(value.curve));
    return json;
}

bool ValueTrait<ParticleColor>::Read(ParticleColor& value, const JsonValue& json) {
    ParticleColor read;
    // Any object is taken for the long form; everything else is left to the colour reader to
    // accept or refuse.
    if (json.IsObject()) {
        if (!ReadMember(json, "from", read.min)) return false;
        read.max = read.min;
        if (!ReadMember(json, "to", read.max)) return false;
        // Find comes first because emplace creates the gradient before ReadMember runs. Without
        // the check, a missing member would leave an empty gradient, and Write would then choose
        // the gradient form.
        if (json.Find("gradient") && !ReadMember(json, "gradient", read.gradient.emplace())) return false;
    } else {
        if (!ValueTrait<Color>::Read(read.min, json)) return false;
        read.max = read.min;
    }
    value = std::move(read);
    return true;
}

JsonValue ValueTrait<ParticleColor>::Write(const ParticleColor& value) {
    if (!value.gradient && value.min == value.max) return ValueTrait<Color>::Write(value.min);
    JsonValue json = JsonValue::NewObject();
    // A gradient is written alone, without "from" and "to".
    if (value.gradient) {
        json.Set("gradient", ValueTrait<Gradient>::Write(*value.gradient));
    } else {
        json.Set("from", ValueTrait<Color>::Write(value.min));
        json.Set("to", ValueTrait<Color>::Write(value.max));
    }
    return json;
}

REGISTER_ENUM(ParticleShape).All();
REGISTER_ENUM(ParticleSheetMode).All();
REGISTER_TYPE(ParticleBurst)
    .Field("time", &ParticleBurst::time)
    .Field("minCount", &ParticleBurst::minCount)
    .Field("maxCount", &ParticleBurst::maxCount)
    .Field("cycles", &ParticleBurst::cycles)
    .Field("interval", &ParticleBurst::interval);
// The fields are bound straight to their members, so setting one runs no code of the particle
// system. Only the sprite goes through a getter and a setter.
REGISTER_TYPE(ParticleSystem)
    .Base<Renderer>()
    .Field("duration", &ParticleSystem::duration)
    .Field("isLooping", &ParticleSystem::isLooping)
    .Field("startDelay", &ParticleSystem::startDelay)
    .Field("playsOnActivation", &ParticleSystem::playsOnActivation)
    .Field("usesUnscaledTime", &ParticleSystem::usesUnscaledTime)
    .Field("simulationSpeed", &ParticleSystem::simulationSpeed)
    .Field("startLife", &ParticleSystem::startLife)
    .Field("startSpeed", &ParticleSystem::startSpeed)
    .Field("startSize", &ParticleSystem::startSize)
    .Field("startRotation", &ParticleSystem::startRotation)
    .Field("startColor", &ParticleSystem::startColor)
    .Field("gravity", &ParticleSystem::gravity)
    .Field("simulatesInWorld", &ParticleSystem::simulatesInWorld)
    .Field("maxParticles", &ParticleSystem::maxParticles)
    .Field("emits", &ParticleSystem::emits)
    .Field("rate", &ParticleSystem::rate)
    .Field("bursts", &ParticleSystem::bursts)
    .Field("shape", &ParticleSystem::shape)
    .Field("shapeRadius", &ParticleSystem::shapeRadius)
    .Field("shapeAngle", &ParticleSystem::shapeAngle)
    .Field("shapeSize", &ParticleSystem::shapeSize)
    .Field("colorOverLife", &ParticleSystem::colorOverLife)
    .Field("sizeOverLife", &ParticleSystem::sizeOverLife)
    .Field("forceOverLife", &ParticleSystem::forceOverLife)
    .Field("isForceInWorld", &ParticleSystem::isForceInWorld)
    .Field("angularVelocity", &ParticleSystem::angularVelocity)
    .Field("drag", &ParticleSystem::drag)
    .Field("sheetColumns", &ParticleSystem::sheetColumns)
    .Field("sheetRows", &ParticleSystem::sheetRows)
    .Field("sheetMode", &ParticleSystem::sheetMode)
    .Property("sprite", &ParticleSystem::Sprite, &ParticleSystem::SetSprite);

}  // namespace engine
