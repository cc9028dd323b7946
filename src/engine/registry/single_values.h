/*
 * Adapts single C++ values to the ValueType interface, so that code holding no more than a void
 * pointer can read, write, compare, copy and remap them. The templates do what needs the C++ type,
 * mostly casting and constructing, and hand the rest to a ValueTrait or to a function shared by
 * all types of that kind. For enumerations and references, JSON is first turned into a plain
 * number or a Tracked pointer, and the value is assigned once that has succeeded. A read that
 * returns false there leaves the old value in place.
 */
#pragma once

#include "engine/registry/asset.h"
#include "engine/registry/type_info.h"
#include "engine/registry/value_traits.h"
#include "engine/scene/object.h"

// Numbers, texts, enumerations, records and references. See values.h.
namespace engine {

// Reads the members of a JSON object into the registered fields of an instance of `type`.
// `reserved` names a member that is no field.
void ReadFields(const TypeInfo& type, void* object, const JsonValue& json, const ReadContext& context,
                std::string_view reserved = {});
JsonValue WriteFields(const TypeInfo& type, const void* object, const WriteContext& context);

namespace detail {

// The cast is unchecked: the pointer must be the address of a T itself. The address of a derived
// object whose T part lies further in would be read at the wrong place.
template <class T>
const T& As(const void* value) {
    return *static_cast<const T*>(value);
}
template <class T>
T& As(void* value) {
    return *static_cast<T*>(value);
}

template <class T>
class ValueTypeBase : public ValueType {
public:
    void Assign(void* to, const void* from) const override { As<T>(to) = As<T>(from); }
    // The shared pointer to void still remembers how to destroy a T, so the holder needs no
    // knowledge of the type.
    std::shared_ptr<void> Make() const override { return std::make_shared<T>(); }
};

// "Spinner's 'speed' must be of type Single, not 'fast'"
[[noreturn]] void FailType(const JsonValue& json, std::string_view what, const ValueType& type,
                           const ReadContext& context);

// "List<Single>"
std::string NameAround(const char* outer, const std::string& inner);

// [1, 2] → {"x": 1, "y": 2}
JsonValue NameMembers(JsonValue list, std::string_view names);

// Each optional ability is found by asking whether the trait has the member for it. A trait
// without kKind reports Other, and one without Remap counts as holding no references, so a
// misspelt member compiles and silently drops the ability.
template <class T>
class TraitValue final : public ValueTypeBase<T> {
    using Trait = ValueTrait<T>;

public:
    ValueKind Kind() const override {
        if constexpr (requires { Trait::kKind; })
            return Trait::kKind;
        else
            return ValueKind::Other;
    }
    std::string_view Members() const override {
        if constexpr (requires { Trait::kMembers; })
            return Trait::kMembers;
        else
            return {};
    }
    const ValueType* Element() const override {
        // The same kMembers that gives the letters also promises a Number type in the trait; the
        // parts are described by that type.
        if constexpr (requires { Trait::kMembers; })
            return &ValueTypeOf<typename Trait::Number>();
        else
            return nullptr;
    }
    bool Read(void* value, const JsonValue& json, const ReadContext& context) const override {
        // The form with a context is preferred. A trait that needs no context can leave the
        // parameter out.
        if constexpr (requires { Trait::Read(As<T>(value), json, context); })
            return Trait::Read(As<T>(value), json, context);
        else
            return Trait::Read(As<T>(value), json);
    }
    JsonValue Write(const void* value, const WriteContext& context) const override {
        // The order matters: a trait whose Write takes the context decides the shape itself, and
        // its result isn't renamed here even if it has kMembers.
        if constexpr (requires { Trait::Write(As<T>(value), context); })
            return Trait::Write(As<T>(value), context);
        else if constexpr (requires { Trait::kMembers; })
            return context.style == WriteStyle::Content
                       ? Trait::Write(As<T>(value))
                       : NameMembers(Trait::Write(As<T>(value)), Trait::kMembers);
        else
            return Trait::Write(As<T>(value));
    }
    bool Equals(const void* a, const void* b) const override { return As<T>(a) == As<T>(b); }
    bool HoldsReferences() const override {
        // Asks at compile time whether the trait can remap. It must agree with the test in Remap
        // below, because FieldInfo::Remap skips types that answer false here.
        return requires(T & value, ReferenceMap map) {
            Trait::Remap(value, map);
        };
    }
    void Remap([[maybe_unused]] void* value, [[maybe_unused]] ReferenceMap map) const override {
        if constexpr (requires { Trait::Remap(As<T>(value), map); }) Trait::Remap(As<T>(value), map);
    }

private:
    std::string MakeName() const override { return std::string(Trait::kName); }
};

// The work for all enumerations, on plain numbers.
bool ReadEnum(const EnumInfo& info, std::int64_t& value, const JsonValue& json, ReadStyle style);
JsonValue WriteEnum(const EnumInfo& info, std::int64_t value, WriteStyle style);

template <class T>
class EnumValue final : public ValueTypeBase<T> {
public:
    ValueKind Kind() const override { return ValueKind::Enum; }
    const EnumInfo* Enum() const override { return &EnumOf<T>(); }
    std::int64_t EnumNumber(const void* value) const override {
        return static_cast<std::int64_t>(As<T>(value));
    }
    bool Read(void* value, const JsonValue& json, const ReadContext& context) const override {
        // The number is read into a local, so neither a failed read nor a number that doesn't fit
        // touches the value.
        std::int64_t number = 0;
        if (!ReadEnum(EnumOf<T>(), number, json, context.style)) return false;
        const T read = static_cast<T>(number);
        // Casting back reveals a number too large for the enumeration's storage. With one unsigned
        // byte, 300 becomes 44, which differs from 300, so the read fails instead of storing
        // another member.
        if (static_cast<std::int64_t>(read) != number) return false;
        As<T>(value) = read;
        return true;
    }
    JsonValue Write(const void* value, const WriteContext& context) const override {
        return WriteEnum(EnumOf<T>(), static_cast<std::int64_t>(As<T>(value)), context.style);
    }
    bool Equals(const void* a, const void* b) const override { return As<T>(a) == As<T>(b); }

private:
    std::string MakeName() const override { return EnumOf<T>().Name(); }
};

// The work for all records.
class RecordValueBase : public ValueType {
public:
    ValueKind Kind() const override { return ValueKind::Record; }
    bool Read(void* value, const JsonValue& json, const ReadContext& context) const override;
    JsonValue Write(const void* value, const WriteContext& context) const override;
    bool Equals(const void* a, const void* b) const override;
    bool HoldsReferences() const override;
    bool CopiesPlainly() const override;
    void Remap(void* value, ReferenceMap map) const override;
    void VisitParts(const void* value, PartVisitor visit) const override;

private:
    std::string MakeName() const override;
    // −1: not asked yet. A record may hold lists of itself: while its fields are asked, the careful answer
    // stands.
    mutable std::int8_t holdsReferences_ = -1;
    mutable std::int8_t copiesPlainly_ = -1;
};

// Adds what needs the C++ type to the shared record code: the description, the copy and the
// construction.
template <class T>
class RecordValue final : public RecordValueBase {
public:
    const TypeInfo* Record() const override { return &TypeInfo::Of<T>(); }
    void Assign(void* to, const void* from) const override {
        // Plain assignment also carries members that aren't registered. Unless the record copies
        // plainly, each registered field is then copied once more by its own type's rules. A
        // record that can't be assigned gets its registered fields copied and nothing else.
        if constexpr (std::is_copy_assignable_v<T>) {
            As<T>(to) = As<T>(from);
            if (CopiesPlainly()) return;
        }
        for (const FieldInfo& field : Record()->Fields()) field.Copy(to, from);
    }
    std::shared_ptr<void> Make() const override { return std::make_shared<T>(); }
};

// The target, or null for none. False for JSON that is no reference.
bool ReadReference(const ReferenceTarget& wanted, const JsonValue& json, const ReadContext& context,
                   Tracked*& target);
JsonValue WriteReference(const Tracked* target, const WriteContext& context);
std::string NameOfType(const std::type_info& type);

// Groups what a reference may point to. Data assets of every class share the one family DataAsset,
// other assets form a family for each class, and whatever is no asset belongs to the family of
// scene objects.
template <class T>
const std::type_info& AssetFamilyOf() {
    if constexpr (std::is_base_of_v<DataAsset, T>)
        return typeid(DataAsset);
    else if constexpr (std::is_base_of_v<Asset, T>)
        return typeid(T);
    else
        return typeid(SceneObject);
}

template <class T>
const ReferenceTarget& ReferenceTargetOf() {
    // The base class tests below need the complete class. With a mere forward declaration the
    // build stops here with a readable message.
    static_assert(sizeof(T) > 0, "include the header of what the reference points to");
    // Built at the first use and kept, so the returned reference stays valid and the name is
    // worked out once for each T.
    static const ReferenceTarget target{
        typeid(T),
        NameOfType(typeid(T)),
        std::is_base_of_v<Asset, T>,
        AssetFamilyOf<T>(),
        [](SceneObject& object) -> Tracked* {
            // Finds the T that belongs to a scene object. Assets aren't parts of an object, so
            // they give null; the object itself and its Transform have direct access, and other
            // types are looked up with TryGet.
            if constexpr (std::is_base_of_v<Asset, T>)
                return nullptr;
            else if constexpr (std::is_same_v<T, SceneObject>)
                return &object;
            else if constexpr (std::is_same_v<T, Transform>)
                return &object.Transform();
            else
                return dynamic_cast<Tracked*>(object.TryGet<T>());
        },
        [](Tracked& tracked) { return dynamic_cast<T*>(&tracked) != nullptr; }};
    return target;
}

template <class T>
class ReferenceValue final : public ValueTypeBase<Ref<T>> {
public:
    ValueKind Kind() const override { return ValueKind::Reference; }
    bool Read(void* value, const JsonValue& json, const ReadContext& context) const override {
        Tracked* target = nullptr;
        if (!ReadReference(ReferenceTargetOf<T>(), json, context, target)) return false;
        // A null target is valid and clears the reference, since a dynamic cast of null gives
        // null. The cast goes sideways where needed, so T may be an interface that doesn't derive
        // from Tracked.
        As<Ref<T>>(value) = dynamic_cast<T*>(target);
        return true;
    }
    JsonValue Write(const void* value, const WriteContext& context) const override {
        return WriteReference(As<Ref<T>>(value).template As<Tracked>(), context);
    }
    bool Equals(const void* a, const void* b) const override { return As<Ref<T>>(a) == As<Ref<T>>(b); }
    // Asset references answer false, so FieldInfo::Remap passes over them and a copy keeps
    // pointing to the same asset.
    bool HoldsReferences() const override { return !std::is_base_of_v<Asset, T>; }
    void Remap(void* value, ReferenceMap map) const override {
        // An empty reference is left alone, so the map isn't called with null.
        Tracked* target = As<Ref<T>>(value).template As<Tracked>();
        if (!target) return;
        // The map answers with the same pointer for a target that has no counterpart, and then
        // nothing is assigned. Otherwise the reference moves to the counterpart, or becomes null
        // if that isn't a T.
        if (Tracked* copy = map(target); copy != target) As<Ref<T>>(value) = dynamic_cast<T*>(copy);
    }

private:
    std::string MakeName() const override { return NameAround("Ref", ReferenceTargetOf<T>().name); }
};

}  // namespace detail
}  // namespace engine
