/*
 * Writes and reads the JSON in which a status saves its share for each source. Add and Text build
 * it; ReadSavedSources returns the entries, whose fields the other readers then pick out.
 */
#include "combat/statuses/effects/status_parts.h"

#include "engine/base/text.h"

namespace game::status_parts {

// Fill the returned entry before the next Add, which may move the entries.
JsonValue& SavedSourcesWriter::Add(EntityHandle source) {
    JsonValue& entry = entries_.emplace_back(JsonValue::NewObject());
    entry.Set("Source", entities_.GetPersistentId(source));
    return entry;
}

std::string SavedSourcesWriter::Text() {
    JsonValue snapshot = JsonValue::NewObject();
    // Moves the entries out, so call this once, after the last Add.
    snapshot.Set("Sources", JsonValue(std::move(entries_)));
    return WriteJson(snapshot);
}

JsonValue::Array ReadSavedSources(const std::string& data, const char* missingMessage) {
    // Blank data skips the parser and so ends in the caller's message, not a parse error.
    const JsonValue snapshot = IsBlank(data) ? JsonValue() : ParseJson(data);
    const JsonValue* sources = snapshot.Find("Sources");
    if (!sources || !sources->IsArray() || sources->Items().empty()) ThrowInvalidOperation(missingMessage);
    return sources->Items();
}

std::string ReadSavedSourceId(const JsonValue& entry) {
    const JsonValue* id = entry.Find("Source");
    return id && id->IsText() && !IsBlank(id->AsText()) ? id->AsText() : std::string();
}

std::int32_t ReadSavedInt(const JsonValue& entry, std::string_view name) {
    const JsonValue* value = entry.Find(name);
    return value ? value->AsInt32() : 0;
}

float ReadSavedFloat(const JsonValue& entry, std::string_view name) {
    const JsonValue* value = entry.Find(name);
    return value ? value->AsFloat() : 0;
}

}  // namespace game::status_parts
