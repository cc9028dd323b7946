/*
 * Reads, writes, compares, copies and remaps lists, owned records and maps without knowing their
 * C++ types. Values come in as void pointers; small operations such as Make, At, Add, Open and
 * Renew reach into them, and the work on each part goes to the element's or field's own type, so
 * containers can be nested. Lists and maps are built aside and swapped in at the end. The style in
 * the context decides how strict a read is: Content reports a wrong part, the other styles mostly
 * carry on.
 */
#include "engine/registry/container_values.h"

#include "engine/registry/values.h"

namespace engine::detail {

// ---- lists

bool ListValueBase::Read(void* value, const JsonValue& json, const ReadContext& context) const {
    // Outside content, null stands for an empty list; in content it falls through and is refused
    // as no array.
    if (json.IsNull() && context.style != ReadStyle::Content) {
        Reset(value, 0);
        return true;
    }
    if (!json.IsArray()) return false;
    const JsonValue::Array& items = json.Items();
    // Filled aside, so that returning false halfway leaves the old list in `value`.
    const std::shared_ptr<void> read = Make();
    Reset(read.get(), items.size());
    for (std::size_t i = 0; i < items.size(); ++i) {
        void* element = At(read.get(), i);
        if (!element) return false;
        // In the other styles an element that can't be read keeps its place: [1, "x", 3] read as
        // numbers still gives three elements, and the later indices don't shift.
        if (!Element()->Read(element, items[i], context) && context.style == ReadStyle::Content)
            FailType(items[i], "element " + std::to_string(i), *Element(), context);
    }
    Swap(value, read.get());
    return true;
}

JsonValue ListValueBase::Write(const void* value, const WriteContext& context) const {
    JsonValue::Array items;
    VisitParts(value, [&](std::string_view, const ValueType& type, const void* part) {
        items.push_back(type.Write(part, context));
    });
    return items;
}

void ListValueBase::AssignEach(void* to, const void* from) const {
    const std::size_t count = Count(from);
    // The copy is complete before `to` changes, so assigning a list to itself works too.
    const std::shared_ptr<void> copy = Make();
    Reset(copy.get(), count);
    for (std::size_t i = 0; i < count; ++i)
        Element()->Assign(At(copy.get(), i), At(const_cast<void*>(from), i));
    Swap(to, copy.get());
}

bool ListValueBase::Equals(const void* a, const void* b) const {
    const std::size_t count = Count(a);
    // The lengths are compared first, since the loop below uses one count for both lists.
    if (count != Count(b)) return false;
    for (std::size_t i = 0; i < count; ++i)
        if (!Element()->Equals(At(const_cast<void*>(a), i), At(const_cast<void*>(b), i))) return false;
    return true;
}

void ListValueBase::Remap(void* value, ReferenceMap map) const {
    const std::size_t count = Count(value);
    for (std::size_t i = 0; i < count; ++i) Element()->Remap(At(value, i), map);
}

void ListValueBase::VisitParts(const void* value, PartVisitor visit) const {
    const std::size_t count = Count(value);
    for (std::size_t i = 0; i < count; ++i)
        visit(std::to_string(i), *Element(), At(const_cast<void*>(value), i));
}

// std::vector<bool> packs its elements into bits, which have no address for At to return. Hence
// these versions, which handle the vector as a whole.
bool ListValue<bool>::Read(void* value, const JsonValue& json, const ReadContext& context) const {
    std::vector<bool> read;
    if (!json.IsArray() && (!json.IsNull() || context.style == ReadStyle::Content)) return false;
    if (json.IsArray())
        for (const JsonValue& item : json.Items()) {
            if (!item.IsBool() && context.style == ReadStyle::Content)
                FailType(item, "element " + std::to_string(read.size()), *Element(), context);
            // Outside content, anything but a bool is taken as false: [true, 1] becomes true,
            // false.
            read.push_back(item.IsBool() && item.AsBool());
        }
    As<std::vector<bool>>(value) = std::move(read);
    return true;
}

JsonValue ListValue<bool>::Write(const void* value, const WriteContext&) const {
    JsonValue::Array items;
    for (const bool item : As<std::vector<bool>>(value)) items.push_back(item);
    return items;
}

bool ListValue<bool>::Equals(const void* a, const void* b) const {
    return As<std::vector<bool>>(a) == As<std::vector<bool>>(b);
}

// ---- records of their own
namespace {
constexpr std::string_view kClass = "class";
}

// In a polymorphic family the "class" member picks the type to create; without it, the family's
// own type is used. The type is settled before Renew is called, so a read that returns false
// leaves the old record in place.
bool OwnedRecordBase::Read(void* value, const JsonValue& json, const ReadContext& context) const {
    if (json.IsNull()) {
        Renew(value, nullptr);
        return true;
    }
    if (!json.IsObject()) return false;
    const TypeInfo* type = &Family();
    const JsonValue* name = IsPolymorphic() ? json.Find(kClass) : nullptr;
    if (name) {
        // A name that isn't text is treated like an unknown class.
        type = name->IsText() ? TypeInfo::TryFind(name->AsText()) : nullptr;
        if (!type && context.style == ReadStyle::Content)
            context.Fail(*name, "there is no class " + WriteJson(*name));
        if (!type) return false;
    }
    // Catches a known class from another family, and an abstract one, which can't be created. The
    // latter also happens when the family is abstract and "class" is left out.
    if (!type->IsA(Family()) || type->IsAbstract()) {
        if (context.style != ReadStyle::Content) return false;
        context.Fail(json, type->IsAbstract() ? "'class' must name a kind of " + Family().Name()
                                              : type->Name() + " is no " + Family().Name());
    }
    ReadFields(*type, Renew(value, type).record, json, context,
               IsPolymorphic() ? kClass : std::string_view());
    return true;
}

JsonValue OwnedRecordBase::Write(const void* value, const WriteContext& context) const {
    const Content content = Open(value);
    if (!content.record) {
        // A plain record shows a missing record with the family's default values. The other styles
        // write null, as does an abstract family, of which there can be no record.
        if (context.style != WriteStyle::PlainRecord || Family().IsAbstract()) return nullptr;
        return WriteFields(Family(), Family().Defaults(), context);
    }
    JsonValue fields = WriteFields(*content.type, content.record, context);
    // Puts the class before the fields; Read looks it up by name and doesn't depend on the place.
    if (IsPolymorphic())
        fields.Members().insert(fields.Members().begin(), {std::string(kClass), content.type->Name()});
    return fields;
}

bool OwnedRecordBase::Equals(const void* a, const void* b) const {
    const Content one = Open(a), other = Open(b);
    // Unless both records exist with the same type, they are equal only if both are missing. Two
    // classes of one family are thus unequal even where their fields agree.
    if (!one.record || !other.record || one.type != other.type) return !one.record && !other.record;
    for (const FieldInfo& field : one.type->Fields())
        if (!field.Equals(one.record, other.record)) return false;
    return true;
}

void OwnedRecordBase::Assign(void* to, const void* from) const {
    const Content source = Open(from);
    // Takes the source's actual class, not the family, so that the fields of a derived class are
    // copied as well.
    const Content copy = Renew(to, source.type);
    if (source.record)
        for (const FieldInfo& field : source.type->Fields()) field.Copy(copy.record, source.record);
}

void OwnedRecordBase::Remap(void* value, ReferenceMap map) const {
    const Content content = Open(value);
    if (content.record)
        for (const FieldInfo& field : content.type->Fields()) field.Remap(content.record, map);
}

void OwnedRecordBase::VisitParts(const void* value, PartVisitor visit) const {
    const Content content = Open(value);
    // The pointer to each part is handed on inside the callback of Use, so the visitor does its
    // work there.
    if (content.record)
        for (const FieldInfo& field : content.type->Fields())
            field.Use(content.record, [&](const void* part) { visit(field.Name(), field.Type(), part); });
}

// ---- maps

bool MapValueBase::Read(void* value, const JsonValue& json, const ReadContext& context) const {
    const std::shared_ptr<void> read = Make();
    if (!json.IsObject() && (!json.IsNull() || context.style == ReadStyle::Content)) return false;
    // A null that got this far has no members, so the map ends up empty.
    for (const JsonMember& member : json.IsObject() ? json.Members() : JsonValue::Object()) {
        // Add gives null for a text that can't be a key. Outside content such a member is dropped,
        // while one whose value can't be read keeps the element that Add made.
        void* element = Add(read.get(), member.name);
        const bool isRead = element && Element()->Read(element, member.value, context);
        if (context.style != ReadStyle::Content) continue;
        // The key is checked before the value: without an element isRead is false as well, and the
        // message should name the key.
        if (!element) context.Fail(member.value, "'" + member.name + "' is no " + KeyName());
        if (!isRead) FailType(member.value, "'" + member.name + "'", *Element(), context);
    }
    Swap(value, read.get());
    return true;
}

JsonValue MapValueBase::Write(const void* value, const WriteContext& context) const {
    JsonValue::Object members;
    ForEach(const_cast<void*>(value), [&](std::string_view key, void* element) {
        members.push_back({std::string(key), Element()->Write(element, context)});
    });
    return members;
}

void MapValueBase::AssignEach(void* to, const void* from) const {
    const std::shared_ptr<void> copy = Make();
    // Each key goes through its text form, which Add turns back into a key of the new map.
    ForEach(const_cast<void*>(from),
            [&](std::string_view key, void* element) { Element()->Assign(Add(copy.get(), key), element); });
    Swap(to, copy.get());
}

bool MapValueBase::Equals(const void* a, const void* b) const {
    // Equal counts, and each key of `a` found in `b`, mean the same set of keys: {x, y} and {x, z}
    // pass the count but fail at y. After the first difference the remaining visits return at
    // once.
    bool areEqual = Count(a) == Count(b);
    ForEach(const_cast<void*>(a), [&](std::string_view key, void* element) {
        if (!areEqual) return;
        const void* other = Find(const_cast<void*>(b), key);
        areEqual = other && Element()->Equals(element, other);
    });
    return areEqual;
}

void MapValueBase::Remap(void* value, ReferenceMap map) const {
    // Only the elements are remapped; the keys stay as they are.
    ForEach(value, [&](std::string_view, void* element) { Element()->Remap(element, map); });
}

void MapValueBase::VisitParts(const void* value, PartVisitor visit) const {
    ForEach(const_cast<void*>(value),
            [&](std::string_view key, void* element) { visit(key, *Element(), element); });
}

}  // namespace engine::detail
