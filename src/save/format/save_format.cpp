/*
 * Translates between a buffer of typed save fields and the text of a save file. Reading goes from
 * text to envelope to entries to values; writing goes the other way through CreateEntry. Each
 * value is a small JSON text {"v": …} held as a string inside the outer JSON, so a file can be
 * taken apart without understanding all of its entries. ValueCodec is tried first on text in this
 * build's own form, and what it refuses goes to the strict check, which repairs it or names the
 * fault.
 */
#include "save/format/save_format.h"

#include "core/logging/game_log.h"
#include "engine/base/parse.h"
#include "engine/base/text.h"
#include "engine/registry/records.h"
#include "save/format/save_fields.h"
#include "save/format/type_tags.h"
#include "save/format/value_codec.h"

#include <algorithm>

namespace game {
namespace {

// SerializeAny writes these and Unboxed looks for them byte by byte. If the two sides differed,
// values would miss the quick way of reading.
constexpr std::string_view kBoxStart = "{\"v\":", kBoxEnd = "}", kNullBox = "{\"v\":null}";
constexpr std::string_view kHeaderMembers[] = {"schemaVersion", "releaseVersion", "distributionTag",
                                               "profileId"};
// Entries that no build wants any more.
constexpr std::string_view kFormerKeys[] = {"TutorialProgress", "SettledCurrency",
                                            "BlockedRoundCoinRewardRounds"};
// Passed over when a run is read. In a main save the key is dropped along with the other run-only
// keys.
constexpr std::string_view kFormerRunKey = "WaveProgressFlags";
// A part of the map that is missing would lock the player in: its lists are whole or the file is damaged.
constexpr std::string_view kUnopenedChunksKey = "UnopenedChunks";
// The same kind of list as a member of a record. The key above covers the list that is an entry of
// its own.
constexpr std::string_view kKeptWhole[] = {"unopenedChunks"};
constexpr std::string_view kRunFormatKey = "RunAttributeSourceFormatVersion";
// Runs aren't migrated: ParseRunEntries refuses a lower number as well as a higher one.
constexpr std::int32_t kRunFormat = 16;

using Counts = OrderedMap<std::string, std::int32_t>;
using CountList = std::vector<StringIntPair>;

bool IsCounts(const ValueType& type) {
    // Compares addresses, which relies on ValueTypeOf giving the same object for a type each time.
    return &type == &ValueTypeOf<Counts>();
}
// Maps stand in files as lists of pairs.
const ValueType& StoredAs(const ValueType& type) {
    return IsCounts(type) ? ValueTypeOf<CountList>() : type;
}

// Gives `read` the type as it is stored and returns the value in the type of the field. Counts are
// first read as pairs, where a key can occur twice: "a" with 1 and "a" with 2 is an error, not a
// silent choice between them.
SaveValue ReadStored(const ValueType& type, FunctionRef<void(const ValueType& stored, void* value)> read) {
    if (!IsCounts(type)) {
        const std::shared_ptr<void> value = type.Make();
        read(type, value.get());
        return {type, value};
    }
    CountList pairs;
    read(ValueTypeOf<CountList>(), &pairs);
    Counts counts;
    for (StringIntPair& pair : pairs)
        if (!counts.TryAdd(pair.key, pair.value))
            ThrowArgument("An item with the same key has already been added. Key: " + pair.key);
    return counts;
}

// A null gives nothing, whatever the type. A missing value gives nothing only where the type
// allows it; a number gets its freshly made default. This checks nothing, so whoever mustn't
// accept a null number has to refuse it before.
SaveValue ReadTree(const ValueType& type, const JsonValue* json) {
    if (json && json->IsNull()) return {};
    if (!json && SaveFormat::MayBeNothing(type)) return {};
    return ReadStored(type, [&](const ValueType& stored, void* value) {
        if (json) stored.Read(value, *json, {.style = ReadStyle::PlainRecord});
    });
}

// The text inside {"v": …} as this build writes it; empty for any other.
std::string_view Unboxed(std::string_view text) {
    if (!text.starts_with(kBoxStart) || !text.ends_with(kBoxEnd)) return {};
    // For {"v":120} this takes 9 - 5 - 1 = 3 characters, "120". The start ends in a colon and the
    // end is a brace, so the two can't overlap and the length can't fall below zero.
    return text.substr(kBoxStart.size(), text.size() - kBoxStart.size() - kBoxEnd.size());
}

// The shape check lets a record lack members, so those of the header are asked for by name. An
// absent header is left to the callers.
void RequireHeaderMembers(const JsonValue* header) {
    if (!header || !header->IsObject()) return;
    for (const std::string_view member : kHeaderMembers)
        if (!header->Find(member)) ThrowInvalidOperation("存档头缺少 " + std::string(member) + "。");
}

// A guess, and with its quotes escaped a large one: growing over and over costs more than the text itself.
std::size_t LengthInFile(const SaveEntry& entry) {
    // A value of 400 characters counts as 600; the fixed 100 is for the key, the type and the
    // punctuation.
    return 100 + (entry.value ? entry.value->size() * 5 / 4 : 0);
}

// The value is JSON already and becomes a JSON string here, so its quotes are escaped once more:
// {"v":1} is written as "{\"v\":1}".
void AppendEntry(std::string& text, const SaveEntry& entry) {
    const auto append = [&](std::string_view head, const std::optional<std::string>& part) {
        text += head;
        if (part)
            AppendJsonText(text, *part);
        else
            text += "null";
    };
    append("{\"key\":", entry.key);
    append(",\"type\":", entry.type);
    append(",\"value\":", entry.value);
    text += '}';
}

// Whatever the kind of the cause, the result is an InvalidOperation, which ResultOfFailure counts
// as damage. The cause stays attached, and its message ends the text.
Error InvalidField(const SaveEntry& entry, const ValueType& expected, const Error& cause) {
    return {ErrorKind::InvalidOperation,
            "存档字段无效：" + entry.key + "，预期：" + FullTypeName(expected) + "，实际：" +
                entry.type.value_or("") + "。" + cause.Message(),
            {},
            {std::make_exception_ptr(cause)}};
}

bool IsNullBox(const std::optional<std::string>& text) {
    try {
        const JsonValue box = ParseJson(text.value_or(""));
        const JsonValue* value = box.Find("v");
        return value && value->IsNull();
    } catch (const Error&) {
        return false;  // The check of the entry tells what is wrong with it.
    }
}

}  // namespace

// ---- whole files

std::optional<SaveHeader> SaveFormat::ReadFileHeader(std::string_view text) {
    JsonValue root = ParseSaveJson(text);
    return ReadFileHeader(root);
}

std::optional<SaveHeader> SaveFormat::ReadFileHeader(JsonValue& root) {
    if (!root.IsObject()) ThrowInvalidOperation("存档根结构不是对象。");
    JsonValue* header = root.Find("header");
    // Not an error here: ReadSaveText hands the absence to SaveFilePolicy::Check as a null
    // pointer.
    if (!header || header->IsNull()) return std::nullopt;
    if (!header->IsObject()) ThrowInvalidOperation("存档头结构错误。");
    // Whatever the rest of a newer header looks like, the player is told that the file is newer.
    std::int32_t schemaVersion = 0;
    // A version that is text, a fraction or too large for 32 bits isn't taken for a newer one; it
    // falls through to the strict check below.
    if (const JsonValue* version = header->Find("schemaVersion");
        version && version->IsInteger() && TryParseInt32(version->Digits(), schemaVersion) &&
        schemaVersion > SaveFilePolicy::SchemaVersion())
        return SaveHeader{.schemaVersion = schemaVersion};
    ValidateJsonShape(*header, ValueTypeOf<SaveHeader>(), false);
    RequireHeaderMembers(header);
    SaveHeader read;
    ReadRecord(read, *header);
    return read;
}

SaveFileWrapper SaveFormat::ParseFileEnvelope(std::string_view text) {
    JsonValue root = ParseSaveJson(text);
    return ParseFileEnvelope(root);
}

SaveFileWrapper SaveFormat::ParseFileEnvelope(JsonValue& root) {
    ValidateJsonShape(root, ValueTypeOf<SaveFileWrapper>(), false);
    // Asked again, because the envelope can be parsed without a call of ReadFileHeader before it.
    RequireHeaderMembers(root.Find("header"));
    SaveFileWrapper envelope;
    ReadRecord(envelope, root);
    return envelope;
}

SaveFieldBuffer SaveFormat::ParseMainSaveEntries(const SaveFileWrapper& envelope, bool repair) {
    if (!envelope.entries) ThrowInvalidOperation("主存档格式不匹配。");
    SaveFieldBuffer buffer;
    buffer.ProfileId = envelope.header ? envelope.header->profileId : "";
    // An envelope without a header, or with an empty profile, still yields a buffer whose profile
    // isn't empty.
    if (buffer.ProfileId.empty()) buffer.ProfileId = "embedded-main";
    OrderedMap<std::string, bool> seen;
    for (const std::optional<SaveEntry>& entry : *envelope.entries) {
        // Duplicates are looked for before any key is skipped, so a doubled entry is damage even
        // if its value would be dropped.
        if (!entry || entry->key.empty() || !seen.TryAdd(entry->key, true))
            ThrowInvalidOperation("主存档包含缺失或重复的字段。");
        if (IsInKeySet(entry->key, RunOnlyKeys)) continue;
        // An entry that counts as absent gives no value and leaves no key. A stored null gives a
        // value that holds nothing, and its key is kept.
        if (auto value = DeserializeFileEntry(*entry, true, repair))
            buffer.Save(entry->key, *std::move(value));
    }
    // A balance that was lost must not turn into zero unnoticed, so the whole file fails.
    if (!buffer.TryGet<std::int32_t>("Currency")) ThrowInvalidOperation("主存档缺少余额字段。");
    return buffer;
}

SaveFieldBuffer SaveFormat::ParseRunEntries(const SaveFileWrapper& envelope, bool repair) {
    SaveFieldBuffer buffer;
    buffer.IsRunCheckpoint = true;
    if (envelope.header) buffer.ProfileId = envelope.header->profileId;
    OrderedMap<std::string, bool> seen;
    if (envelope.entries)
        for (const std::optional<SaveEntry>& entry : *envelope.entries) {
            if (!entry || IsBlank(entry->key) || !seen.TryAdd(entry->key, true))
                ThrowInvalidOperation("对局包含空字段或重复字段。");
            if (entry->key == kFormerRunKey) continue;
            // Only keys of permanent progress may come in the old bare form, such as type "int"
            // with the value 120.
            if (auto value = DeserializeFileEntry(*entry, IsInKeySet(entry->key, MainProgressKeys), repair))
                buffer.Save(entry->key, *std::move(value));
        }
    // A missing format, one of another type and another number are all refused.
    const std::int32_t* format = buffer.TryGet<std::int32_t>(kRunFormatKey);
    if (!format || *format != kRunFormat)
        ThrowInvalidOperation("对局来源结构不受支持，不能猜测旧版成长输入。");
    return buffer;
}

std::string SaveFormat::SerializeFileFields(const SaveFieldBuffer& buffer, bool prettyPrint) {
    std::vector<SaveEntry> entries;
    std::size_t length = 0;
    // Entries are made before any text, so a field that can't be written throws early, and their
    // lengths are known for the reservation below.
    for (const auto& [key, value] : buffer.Enumerate())
        length += LengthInFile(entries.emplace_back(CreateEntry(key, value)));

    std::string text = "{\"header\":" + RecordToJson(SaveHeader::Create(buffer.ProfileId)) + ",\"entries\":[";
    text.reserve(text.size() + length);
    for (const SaveEntry& entry : entries) {
        if (&entry != &entries.front()) text += ',';
        AppendEntry(text, entry);
    }
    text += "]}";
    // Only the outer JSON is laid out. The values are strings in it and stay as they are.
    return prettyPrint ? WriteJson(ParseJson(text), 4) : text;
}

// ---- entries

SaveEntry SaveFormat::CreateEntry(const std::string& key, const SaveValue& value) {
    const ValueType* type = TryGetSaveFieldType(key);
    if (!type) {
        // Comes from DeserializeFileEntry, which wraps unknown keys this way. Type and text go
        // back as they were read; any other value under an unknown key is an error.
        const auto* opaque = value.TryGet<OpaqueSaveValue>();
        if (!opaque)
            ThrowInvalidOperation("存档字段未注册：" + key + "，实际类型：" + FullTypeName(value) + "。");
        return {key, opaque->TypeName, opaque->Json};
    }
    // A value of nothing carries no type, so the field's own type decides: a text may be nothing,
    // a number may not.
    const bool isOfType = value.HasValue() ? value.Type() == type : MayBeNothing(*type);
    if (!isOfType)
        ThrowInvalidOperation("存档字段类型不匹配：" + key + "，预期：" + FullTypeName(*type) + "，实际：" +
                              FullTypeName(value) + "。");
    // Nothing is stored under the universal tag, because the check on reading accepts null for
    // that tag before it compares types.
    SaveEntry entry{key, value.HasValue() ? StoredTypeTag(*type) : UniversalTypeTag(), {}};
    try {
        entry.value = SerializeAny(value);
    } catch (const Error& error) {  // A number that isn't finite.
        throw InvalidField(entry, *type, error);
    }
    // What couldn't be read again must not replace what can.
    const bool isReadable =
        value.HasValue() && ValueCodec::Of(StoredAs(*type)).Accepts(Unboxed(*entry.value));
    // A refusal by the codec isn't a fault yet; the strict check decides and throws. Values of
    // nothing always come this way. Repair is off, since dropping elements while writing would
    // lose data.
    if (!isReadable) ValidateFileEntryJson(entry, *type, false);
    return entry;
}

JsonValue SaveFormat::ValidateFileEntryJson(const SaveEntry& entry, const ValueType& expected, bool repair) {
    const std::string tag = entry.type.value_or("");
    try {
        JsonValue box = ParseSaveJson(entry.value.value_or(""));
        // Points into the box, so what is repaired through it is in the box that is returned.
        JsonValue* value = box.Find("v");
        if (!value) ThrowInvalidOperation("缺少值 v。");
        // Has to come before the comparison of tags, where the universal tag stands against the
        // type of the field.
        if (value->IsNull() && IsUniversalType(tag)) {
            if (!MayBeNothing(expected)) ThrowInvalidOperation("数值字段不能为 null。");
            return box;
        }
        if (!MatchesFileType(tag, expected)) ThrowInvalidOperation("类型标记不匹配。");
        // With a bad chunk dropped, the map would look whole and lack a part, so this key is
        // checked without repair.
        ValidateJsonShape(*value, StoredAs(expected), repair && entry.key != kUnopenedChunksKey);
        return box;
    } catch (const Error& error) {
        if (!error.Is(ErrorKind::Json) && !error.Is(ErrorKind::InvalidOperation) &&
            !error.Is(ErrorKind::Overflow))
            throw;
        throw InvalidField(entry, expected, error);
    }
}

std::optional<SaveValue> SaveFormat::DeserializeFileEntry(const SaveEntry& entry, bool allowLegacy,
                                                          bool repair) {
    // The cases go from the most special to the general: former keys, unknown keys, old bare
    // values, old nulls, and then the current form, first quickly and then strictly.
    if (std::ranges::find(kFormerKeys, entry.key) != std::end(kFormerKeys)) return std::nullopt;
    const ValueType* type = TryGetSaveFieldType(entry.key);
    // The text isn't parsed, so it may be anything, even no JSON at all.
    if (!type) return OpaqueSaveValue{entry.type, entry.value};
    const std::string tag = entry.type.value_or("");
    if (allowLegacy && IsLegacyTagOf(tag, *type)) {
        SaveValue value = ParseValueLegacy(tag, entry.value.value_or(""));
        // An old number such as "5.5" for an integer comes back as nothing, which has no matching
        // type and therefore fails here.
        if (value.Type() != type) ThrowInvalidOperation("旧标量无效：" + entry.key + "。");
        return value;
    }
    // The strict check would refuse a null for a number or a flag. For this set of keys it means
    // that the value was never set, so the entry is dropped and the field is missing.
    if (allowLegacy && repair && IsInKeySet(entry.key, LegacyMissingProgressKeys) && IsUniversalType(tag) &&
        IsNullBox(entry.value)) {
        GameLog::LogWarning("存档迁移：" + entry.key + " 的旧 Object/null 标记恢复为缺失状态。");
        return std::nullopt;
    }
    if (entry.value && MatchesFileType(tag, *type)) {
        bool isRead = false;
        const ValueCodec& codec = ValueCodec::Of(StoredAs(*type));
        // If the codec gives up halfway, this value is thrown away and the strict way below starts
        // again from the text.
        SaveValue value = ReadStored(*type, [&](const ValueType&, void* target) {
            isRead = codec.TryRead(Unboxed(*entry.value), target);
        });
        if (isRead) return value;
    }
    const JsonValue box = ValidateFileEntryJson(entry, *type, repair);
    return ReadTree(*type, box.Find("v"));
}

// A text is taken as it stands, so an absent one becomes "" and not nothing. Unknown tags give
// nothing, as unreadable numbers do.
SaveValue SaveFormat::ParseValueLegacy(std::string_view legacyTag, std::string_view raw) {
    std::int32_t number = 0;
    bool flag = false;
    if (legacyTag == "int" && TryParseInt32(raw, number)) return number;
    if (legacyTag == "bool" && TryParseBool(raw, flag)) return flag;
    if (legacyTag == "string") return std::string(raw);
    return {};
}

// ---- values

bool SaveFormat::MayBeNothing(const ValueType& type) {
    // Writing and reading both ask here, so a null that CreateEntry lets out is one that is
    // accepted again.
    switch (type.Kind()) {
        case ValueKind::Text:
        case ValueKind::List:
        case ValueKind::Map:
        case ValueKind::Record:
        case ValueKind::Optional: return true;
        default: return false;
    }
}

void SaveFormat::ValidateJsonShape(JsonValue& json, const ValueType& expected, bool repairLists) {
    // A bad element of a list that is kept whole can't be dropped alone. The fault moves outwards,
    // and the next list that may be repaired loses the element around it.
    CheckShape(json, expected, {.dropsBadElements = repairLists, .keptWhole = kKeptWhole});
}

std::string SaveFormat::SerializeAny(const SaveValue& value) {
    if (!value.HasValue()) return std::string(kNullBox);
    std::string text(kBoxStart);
    // Written as pairs in the order of the map, the form that ReadStored turns back into a map.
    if (const Counts* counts = value.TryGet<Counts>()) {
        CountList pairs;
        for (const auto& [key, count] : *counts) pairs.push_back({key, count});
        ValueCodec::Of(ValueTypeOf<CountList>()).Write(text, &pairs);
    } else {
        ValueCodec::Of(*value.Type()).Write(text, value.Data());
    }
    text += kBoxEnd;
    return text;
}

// Works on the JSON tree and never fills a record, so members that the record doesn't know stay in
// the text, while spaces go.
std::string SaveFormat::NormalizeBuildJson(std::string_view json, const ValueType& buildRecord) {
    JsonValue build = ParseSaveJson(json);
    ValidateJsonShape(build, buildRecord, true);
    return WriteJson(build);
}

SaveValue SaveFormat::DeserializeAny(const ValueType& type, std::string_view text) {
    // Neither a type tag nor the shape is checked on this way.
    return ReadTree(type, ParseSaveJson(text).Find("v"));
}

}  // namespace game
