/*
 * Reads and writes the values that stand for one thing: enumerations, records and references, and
 * names types for messages. ReadFields and WriteFields go through a type's fields and let each
 * field's ValueType do the work, which leads back here for nested records. A Read that returns
 * false means that the JSON doesn't fit. ReadField turns that into an error in Content style and
 * otherwise ignores the member, so the read functions needn't report it themselves.
 */
#include "engine/registry/single_values.h"

#include "engine/base/parse.h"

#include <cxxabi.h>

#include <cstdlib>

namespace engine::detail {
namespace {

// The names are picked by the number of the kind, so their order has to follow JsonValue's
// enumeration of kinds.
std::string_view KindName(const JsonValue& json) {
    constexpr std::string_view kNames[] = {"null",   "a truth value", "a whole number", "a number",
                                           "a text", "a list",        "an object"};
    return kNames[static_cast<std::size_t>(json.Kind())];
}

// The names that an enumeration allows, where they are few enough to be read.
std::string Choice(const ValueType& type) {
    constexpr std::size_t kMostNames = 30;
    if (!type.Enum() || type.Enum()->Members().size() > kMostNames) return {};
    std::string names;
    // For the members Calm and Angry this gives " (one of Calm, Angry)".
    for (const EnumInfo::Member& member : type.Enum()->Members())
        names += (names.empty() ? " (one of " : ", ") + member.name;
    return names + ")";
}

}  // namespace

// Shows texts and numbers as they are and other JSON by its kind, as in "Smith's 'mood' must be of
// type Mood, not 'Happy' (one of Calm, Angry, Grim)".
void FailType(const JsonValue& json, std::string_view what, const ValueType& type,
              const ReadContext& context) {
    std::string found(KindName(json));
    if (json.IsText()) found = "'" + json.AsText() + "'";
    if (json.IsNumber()) found = json.Digits();
    context.Fail(json,
                 std::string(what) + " must be of type " + type.Name() + ", not " + found + Choice(type));
}

std::string NameOfType(const std::type_info& type) {
    int status = 0;
    // The buffer is allocated with malloc and belongs to the caller, hence the free below, after
    // the name has been copied. On failure it is null, which free accepts, and the raw name is
    // used.
    char* full = abi::__cxa_demangle(type.name(), nullptr, nullptr, &status);
    std::string name = status == 0 ? full : type.name();
    std::free(full);
    const std::size_t colon = name.rfind("::");
    return colon == name.npos ? name : name.substr(colon + 2);
}

std::string NameAround(const char* outer, const std::string& inner) {
    return std::string(outer) + "<" + inner + ">";
}

// Gives the items of a list one-letter names: [0,4] with "xy" becomes {"x":0,"y":4}. The list
// needs at least as many items as there are letters; further items are dropped.
JsonValue NameMembers(JsonValue list, std::string_view names) {
    JsonValue::Object members;
    for (std::size_t i = 0; i < names.size(); ++i)
        members.push_back({std::string(names.substr(i, 1)), std::move(list.Items()[i])});
    return members;
}

// ---- enumerations

bool ReadEnum(const EnumInfo& info, std::int64_t& value, const JsonValue& json, ReadStyle style) {
    // A whole number is taken in any style, even if no member has it; finding those is left to
    // checks such as CheckValues. Names are refused in plain records.
    if (json.IsInteger()) return TryParseInt64(json.Digits(), value);
    return json.IsText() && style != ReadStyle::PlainRecord && info.TryParse(json.AsText(), value);
}

JsonValue WriteEnum(const EnumInfo& info, std::int64_t value, WriteStyle style) {
    // A number without a name is written as a number even in Content style, so the value isn't
    // lost.
    if (style == WriteStyle::Content && info.IsDefined(value)) return info.ToText(value);
    return value;
}

// ---- records

std::string RecordValueBase::MakeName() const {
    return Record()->Name();
}

bool RecordValueBase::Read(void* value, const JsonValue& json, const ReadContext& context) const {
    // Null resets the whole record to its defaults, unlike a missing member, which leaves the
    // value alone. In Content style null is refused like anything else that isn't an object.
    if (json.IsNull() && context.style != ReadStyle::Content) {
        Assign(value, Record()->Defaults());
        return true;
    }
    if (!json.IsObject()) return false;
    ReadFields(*Record(), value, json, context);
    return true;
}

JsonValue RecordValueBase::Write(const void* value, const WriteContext& context) const {
    return WriteFields(*Record(), value, context);
}

bool RecordValueBase::Equals(const void* a, const void* b) const {
    // Compares registered fields; a member that isn't registered can differ unnoticed.
    for (const FieldInfo& field : Record()->Fields())
        if (!field.Equals(a, b)) return false;
    return true;
}

bool RecordValueBase::HoldsReferences() const {
    // Worked out once, and negative until then. The answer is set to yes before the fields are
    // asked, so that a type that reaches itself through its fields doesn't recurse forever. Such a
    // type ends up counted as holding references, the cautious answer.
    if (holdsReferences_ < 0) {
        holdsReferences_ = 1;
        bool holds = false;
        for (const FieldInfo& field : Record()->Fields()) holds |= field.Type().HoldsReferences();
        holdsReferences_ = holds;
    }
    return holdsReferences_ != 0;
}

bool RecordValueBase::CopiesPlainly() const {
    // Works like HoldsReferences, with no as the answer meanwhile: a type that reaches itself
    // isn't copied plainly.
    if (copiesPlainly_ < 0) {
        copiesPlainly_ = 0;
        bool isPlain = true;
        for (const FieldInfo& field : Record()->Fields()) isPlain &= field.Type().CopiesPlainly();
        copiesPlainly_ = isPlain;
    }
    return copiesPlainly_ != 0;
}

void RecordValueBase::Remap(void* value, ReferenceMap map) const {
    for (const FieldInfo& field : Record()->Fields()) field.Remap(value, map);
}

void RecordValueBase::VisitParts(const void* value, PartVisitor visit) const {
    // A property's value is a temporary made by its getter, so a visitor must not keep the pointer
    // to a part after it returns.
    for (const FieldInfo& field : Record()->Fields())
        field.Use(value, [&](const void* part) { visit(field.Name(), field.Type(), part); });
}

// ---- references

bool ReadReference(const ReferenceTarget& wanted, const JsonValue& json, const ReadContext& context,
                   Tracked*& target) {
    // Null and the empty text both mean no target and succeed. When the result is false, the
    // target hasn't been set.
    if (!json.IsNull() && !json.IsText()) return false;
    if (json.IsNull() || json.AsText().empty()) {
        target = nullptr;
        return true;
    }
    if (!context.references) return false;
    try {
        target = context.references->Find(json.AsText(), wanted);
    } catch (const Error& error) {
        // A name that can't be found is an error in Content style. In the other styles the field
        // just keeps what it had.
        if (context.style != ReadStyle::Content) return false;
        context.Fail(json, error.Message());
    }
    return true;
}

JsonValue WriteReference(const Tracked* target, const WriteContext& context) {
    // Both forms are read back as no target.
    if (!target) return context.style == WriteStyle::PlainRecord ? JsonValue("") : JsonValue();
    return context.references ? context.references->NameOf(*target) : std::string();
}

}  // namespace engine::detail

namespace engine {

namespace {

void ReadField(const TypeInfo& type, const FieldInfo& field, void* object, const JsonValue& json,
               const ReadContext& context) {
    // A function rather than a text, so that the words are put together only when something fails.
    const auto what = [&] { return type.Name() + "'s '" + field.Name() + "'"; };
    bool isRead = false;
    try {
        isRead = field.Change(object, [&](void* value) { return field.Type().Read(value, json, context); });
    } catch (const Error& error) {
        // A setter may refuse the value; what Fail threw names its place already.
        if (context.style != ReadStyle::Content || error.Kind() == ErrorKind::BadContent) throw;
        context.Fail(json, what() + ": " + error.Message());
    }
    if (!isRead && context.style == ReadStyle::Content) detail::FailType(json, what(), field.Type(), context);
}

}  // namespace

void ReadFields(const TypeInfo& type, void* object, const JsonValue& json, const ReadContext& context,
                std::string_view reserved) {
    // Members mostly come in the declared order.
    const std::span<const FieldInfo> fields = type.Fields();
    // Index of the field expected next. If the guess is right, the search by name is saved; if
    // not, FindField decides and the guessing goes on behind the field it found. A member given
    // twice is read twice, in order.
    std::size_t next = 0;
    for (const JsonMember& member : json.Members()) {
        const FieldInfo* field = nullptr;
        if (next < fields.size() && fields[next].Name() == member.name)
            field = &fields[next];
        else
            field = type.FindField(member.name);
        if (!field) {
            if (member.name == reserved) continue;
            if (context.style == ReadStyle::Content)
                context.Fail(member.value, type.Name() + " has no field '" + member.name + "'");
            continue;
        }
        // Relies on FindField returning a pointer into the same array that Fields() spans.
        next = static_cast<std::size_t>(field - fields.data()) + 1;
        ReadField(type, *field, object, member.value, context);
    }
}

JsonValue WriteFields(const TypeInfo& type, const void* object, const WriteContext& context) {
    JsonValue::Object members;
    for (const FieldInfo& field : type.Fields()) {
        // What is left out here takes its value from the class when it is read again, so changing
        // a default in code also changes the meaning of content already written.
        if (context.style == WriteStyle::Content && field.Equals(object, type.Defaults())) continue;
        field.Use(object, [&](const void* value) {
            members.push_back({field.Name(), field.Type().Write(value, context)});
        });
    }
    return members;
}

}  // namespace engine
