#pragma once

#include "engine/base/color.h"
#include "engine/base/curve.h"
#include "engine/base/gradient.h"
#include "engine/base/ordered_map.h"
#include "engine/base/parse.h"
#include "engine/base/quaternion.h"
#include "engine/base/vector.h"
#include "engine/registry/asset.h"
#include "engine/registry/type_info.h"
#include "engine/scene/layers.h"
#include "engine/scene/object.h"

#include <map>
#include <optional>

// How values of each C++ type are read, written, compared and copied.
//
// A folder that brings a new type of value teaches it to the registry beside its header, before its first use
// in a registration:
//
//   template <>
//   struct engine::ValueTrait<Padding> {
//       static constexpr std::string_view kName = "Padding";
//       static bool Read(Padding& value, const JsonValue& json);   // false: wrong type, value untouched
//       static JsonValue Write(const Padding& value);
//   };
//
// Read and Write may take the context as a last argument, to resolve references. The type needs ==. Structs
// whose fields are registered with REGISTER_TYPE, and enumerations registered with REGISTER_ENUM, need no
// trait.
namespace engine {

// Reads the members of a JSON object into the registered fields of an instance of `type`.
// `reserved` names a member that is no field.
void ReadFields(const TypeInfo& type, void* object, const JsonValue& json, const ReadContext& context,
                std::string_view reserved = {});
JsonValue WriteFields(const TypeInfo& type, const void* object, const WriteContext& context);

template <class T>
struct ValueTrait;

template <class T>
concept HasValueTrait = requires {
    ValueTrait<T>::kName;
};

#define ENGINE_DECLARE_VALUE(Type, name, kind)                \
    template <>                                               \
    struct ValueTrait<Type> {                                 \
        static constexpr std::string_view kName = name;       \
        static constexpr ValueKind kKind = ValueKind::kind;   \
        static bool Read(Type& value, const JsonValue& json); \
        static JsonValue Write(const Type& value);            \
    }
// `members`: in records the value is an object of numbers with these names, in content a list.
#define ENGINE_DECLARE_VECTOR(Type, number, members)          \
    template <>                                               \
    struct ValueTrait<Type> {                                 \
        static constexpr std::string_view kName = #Type;      \
        static constexpr std::string_view kMembers = members; \
        using Number = number;                                \
        static bool Read(Type& value, const JsonValue& json); \
        static JsonValue Write(const Type& value);            \
    }
ENGINE_DECLARE_VALUE(bool, "Boolean", Bool);
ENGINE_DECLARE_VALUE(std::int32_t, "Int32", Int32);
ENGINE_DECLARE_VALUE(std::uint32_t, "UInt32", UInt32);
ENGINE_DECLARE_VALUE(std::int64_t, "Int64", Int64);
ENGINE_DECLARE_VALUE(float, "Single", Float);
ENGINE_DECLARE_VALUE(double, "Double", Double);
ENGINE_DECLARE_VALUE(std::string, "String", Text);
// [x, y], [x, y, z]; a rotation also as one number, degrees about z, or as three.
ENGINE_DECLARE_VECTOR(Vector2, float, "xy");
ENGINE_DECLARE_VECTOR(Vector3, float, "xyz");
ENGINE_DECLARE_VECTOR(Vector4, float, "xyzw");
ENGINE_DECLARE_VECTOR(Vector2Int, std::int32_t, "xy");
ENGINE_DECLARE_VECTOR(Quaternion, float, "xyzw");
// "#RRGGBBAA", a plain name, or [r, g, b, a], which may exceed 1.
ENGINE_DECLARE_VECTOR(Color, float, "rgba");
// A list of layer names, or their bits as one number.
ENGINE_DECLARE_VALUE(LayerMask, "LayerMask", Other);
// A list of [time, value] or [time, value, inSlope, outSlope]; an endless slope is "hold".
ENGINE_DECLARE_VALUE(Curve, "Curve", Other);
// {"colors": [[time, colour] …], "alphas": [[time, alpha] …]}
ENGINE_DECLARE_VALUE(Gradient, "Gradient", Other);
#undef ENGINE_DECLARE_VALUE
#undef ENGINE_DECLARE_VECTOR

namespace detail {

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
    std::shared_ptr<void> Make() const override { return std::make_shared<T>(); }
};

// [1, 2] → {"x": 1, "y": 2}
JsonValue NameMembers(JsonValue list, std::string_view names);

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
        if constexpr (requires { Trait::kMembers; })
            return &ValueTypeOf<typename Trait::Number>();
        else
            return nullptr;
    }
    bool Read(void* value, const JsonValue& json, const ReadContext& context) const override {
        if constexpr (requires { Trait::Read(As<T>(value), json, context); })
            return Trait::Read(As<T>(value), json, context);
        else
            return Trait::Read(As<T>(value), json);
    }
    JsonValue Write(const void* value, const WriteContext& context) const override {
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
        std::int64_t number = 0;
        if (!ReadEnum(EnumOf<T>(), number, json, context.style)) return false;
        const T read = static_cast<T>(number);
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

template <class T>
class RecordValue final : public RecordValueBase {
public:
    const TypeInfo* Record() const override { return &TypeInfo::Of<T>(); }
    void Assign(void* to, const void* from) const override {
        if constexpr (std::is_copy_assignable_v<T>) {
            As<T>(to) = As<T>(from);
            if (CopiesPlainly()) return;
        }
        for (const FieldInfo& field : Record()->Fields()) field.Copy(to, from);
    }
    std::shared_ptr<void> Make() const override { return std::make_shared<T>(); }
};

// Lists, whatever holds them.
class ListValueBase : public ValueType {
public:
    ValueKind Kind() const override { return ValueKind::List; }
    bool Read(void* value, const JsonValue& json, const ReadContext& context) const override;
    JsonValue Write(const void* value, const WriteContext& context) const override;
    bool Equals(const void* a, const void* b) const override;
    bool HoldsReferences() const override { return Element()->HoldsReferences(); }
    bool CopiesPlainly() const override { return Element()->CopiesPlainly(); }
    void Remap(void* value, ReferenceMap map) const override;
    void VisitParts(const void* value, PartVisitor visit) const override;

protected:
    void AssignEach(void* to, const void* from) const;
    virtual std::size_t Count(const void* list) const = 0;
    // With `count` default elements.
    virtual void Reset(void* list, std::size_t count) const = 0;
    virtual void* At(void* list, std::size_t index) const = 0;
    virtual void Swap(void* a, void* b) const = 0;
    std::string MakeName() const override { return "List<" + Element()->Name() + ">"; }
};

template <class E>
class ListValue final : public ListValueBase {
    using List = std::vector<E>;

public:
    const ValueType* Element() const override { return &ValueTypeOf<E>(); }
    void Assign(void* to, const void* from) const override {
        if constexpr (std::is_copy_assignable_v<E>)
            if (CopiesPlainly()) {
                As<List>(to) = As<List>(from);
                return;
            }
        AssignEach(to, from);
    }
    std::shared_ptr<void> Make() const override { return std::make_shared<List>(); }

protected:
    std::size_t Count(const void* list) const override { return As<List>(list).size(); }
    void Reset(void* list, std::size_t count) const override {
        As<List>(list).clear();
        As<List>(list).resize(count);
    }
    void* At(void* list, std::size_t index) const override { return &As<List>(list)[index]; }
    void Swap(void* a, void* b) const override { As<List>(a).swap(As<List>(b)); }
};

// std::vector<bool> has no elements that could be pointed to.
template <>
class ListValue<bool> final : public ValueTypeBase<std::vector<bool>> {
public:
    ValueKind Kind() const override { return ValueKind::List; }
    const ValueType* Element() const override { return &ValueTypeOf<bool>(); }
    bool Read(void* value, const JsonValue& json, const ReadContext& context) const override;
    JsonValue Write(const void* value, const WriteContext& context) const override;
    bool Equals(const void* a, const void* b) const override;

private:
    std::string MakeName() const override { return "List<Boolean>"; }
};

// Lists of a fixed length: missing elements keep their value, too many are of the wrong type.
template <class E, std::size_t N>
class ArrayValue final : public ListValueBase {
    using List = std::array<E, N>;

public:
    const ValueType* Element() const override { return &ValueTypeOf<E>(); }
    void Assign(void* to, const void* from) const override { AssignEach(to, from); }
    std::shared_ptr<void> Make() const override { return std::make_shared<List>(); }

protected:
    std::size_t Count(const void*) const override { return N; }
    void Reset(void* list, std::size_t) const override { As<List>(list) = {}; }
    void* At(void* list, std::size_t index) const override {
        return index < N ? &As<List>(list)[index] : nullptr;
    }
    void Swap(void* a, void* b) const override { As<List>(a).swap(As<List>(b)); }
    std::string MakeName() const override {
        return "Array<" + Element()->Name() + "," + std::to_string(N) + ">";
    }
};

// Keys of maps as texts.
template <class K>
std::string KeyToText(const K& key) {
    if constexpr (std::is_same_v<K, std::string>)
        return key;
    else if constexpr (std::is_enum_v<K>)
        return EnumOf<K>().ToText(static_cast<std::int64_t>(key));
    else
        return std::to_string(key);
}
template <class K>
bool KeyFromText(std::string_view text, K& key) {
    if constexpr (std::is_same_v<K, std::string>) {
        key = text;
        return true;
    } else {
        std::int64_t number = 0;
        if constexpr (std::is_enum_v<K>) {
            if (!EnumOf<K>().TryParse(text, number)) return false;
        } else if (!TryParseInt64(text, number)) {
            return false;
        }
        key = static_cast<K>(number);
        return static_cast<std::int64_t>(key) == number;
    }
}

class MapValueBase : public ValueType {
public:
    ValueKind Kind() const override { return ValueKind::Map; }
    bool Read(void* value, const JsonValue& json, const ReadContext& context) const override;
    JsonValue Write(const void* value, const WriteContext& context) const override;
    bool Equals(const void* a, const void* b) const override;
    bool HoldsReferences() const override { return Element()->HoldsReferences(); }
    bool CopiesPlainly() const override { return Element()->CopiesPlainly(); }
    void Remap(void* value, ReferenceMap map) const override;
    void VisitParts(const void* value, PartVisitor visit) const override;

protected:
    void AssignEach(void* to, const void* from) const;
    virtual std::size_t Count(const void* map) const = 0;
    virtual void ForEach(void* map, FunctionRef<void(std::string_view key, void* value)> visit) const = 0;
    // The new value under the key; null for a key of the wrong type.
    virtual void* Add(void* map, std::string_view key) const = 0;
    virtual void* Find(void* map, std::string_view key) const = 0;
    virtual void Swap(void* a, void* b) const = 0;
    virtual std::string KeyName() const = 0;
    std::string MakeName() const override { return "Map<" + KeyName() + "," + Element()->Name() + ">"; }
};

template <class Map, class K, class V>
class MapValue final : public MapValueBase {
public:
    const ValueType* Element() const override { return &ValueTypeOf<V>(); }
    void Assign(void* to, const void* from) const override {
        if constexpr (std::is_copy_assignable_v<V>)
            if (CopiesPlainly()) {
                As<Map>(to) = As<Map>(from);
                return;
            }
        AssignEach(to, from);
    }
    std::shared_ptr<void> Make() const override { return std::make_shared<Map>(); }

protected:
    std::size_t Count(const void* map) const override { return As<Map>(map).size(); }
    void ForEach(void* map, FunctionRef<void(std::string_view, void*)> visit) const override {
        for (auto& [key, value] : As<Map>(map)) visit(KeyToText(key), &value);
    }
    void* Add(void* map, std::string_view text) const override {
        K key{};
        return KeyFromText(text, key) ? &As<Map>(map)[key] : nullptr;
    }
    void* Find(void* map, std::string_view text) const override {
        K key{};
        if (!KeyFromText(text, key)) return nullptr;
        if constexpr (requires { As<Map>(map).Find(key); }) {
            return As<Map>(map).Find(key);
        } else {
            const auto found = As<Map>(map).find(key);
            return found == As<Map>(map).end() ? nullptr : &found->second;
        }
    }
    void Swap(void* a, void* b) const override { As<Map>(a).swap(As<Map>(b)); }
    std::string KeyName() const override { return ValueTypeOf<K>().Name(); }
};

template <class T>
class OptionalValue final : public ValueTypeBase<std::optional<T>> {
    using Value = std::optional<T>;

public:
    void Assign(void* to, const void* from) const override {
        const Value& source = As<Value>(from);
        Value copy;
        if (source) Element()->Assign(&copy.emplace(), &*source);
        As<Value>(to) = std::move(copy);
    }
    bool CopiesPlainly() const override { return Element()->CopiesPlainly(); }
    ValueKind Kind() const override { return ValueKind::Optional; }
    const ValueType* Element() const override { return &ValueTypeOf<T>(); }
    bool Read(void* value, const JsonValue& json, const ReadContext& context) const override {
        if (json.IsNull()) {
            As<Value>(value).reset();
            return true;
        }
        T read{};
        if (!Element()->Read(&read, json, context)) return false;
        As<Value>(value) = std::move(read);
        return true;
    }
    JsonValue Write(const void* value, const WriteContext& context) const override {
        if (As<Value>(value)) return Element()->Write(&*As<Value>(value), context);
        if (context.style != WriteStyle::PlainRecord) return nullptr;
        const T empty{};
        return Element()->Write(&empty, context);
    }
    bool Equals(const void* a, const void* b) const override {
        const Value &one = As<Value>(a), &other = As<Value>(b);
        return one && other ? Element()->Equals(&*one, &*other) : one.has_value() == other.has_value();
    }
    bool HoldsReferences() const override { return Element()->HoldsReferences(); }
    void Remap(void* value, ReferenceMap map) const override {
        if (As<Value>(value)) Element()->Remap(&*As<Value>(value), map);
    }
    void VisitParts(const void* value, ValueType::PartVisitor visit) const override {
        if (As<Value>(value)) visit("", *Element(), &*As<Value>(value));
    }

private:
    std::string MakeName() const override { return "Optional<" + Element()->Name() + ">"; }
};

// Records behind a std::unique_ptr or std::shared_ptr: absent when null. Of a class with virtual functions it
// may be any registered one below it, which "class" names: {"class": "WaitSeconds", "seconds": 2}.
class OwnedRecordBase : public ValueType {
public:
    ValueKind Kind() const override { return ValueKind::Optional; }
    const ValueType* Element() const override { return Family().Value(); }
    bool Read(void* value, const JsonValue& json, const ReadContext& context) const override;
    JsonValue Write(const void* value, const WriteContext& context) const override;
    bool Equals(const void* a, const void* b) const override;
    void Assign(void* to, const void* from) const override;
    void Remap(void* value, ReferenceMap map) const override;
    void VisitParts(const void* value, PartVisitor visit) const override;

protected:
    // A record's address as its own class, and that class. Null when absent.
    struct Content {
        void* record;
        const TypeInfo* type;
    };
    virtual const TypeInfo& Family() const = 0;
    virtual bool IsPolymorphic() const = 0;
    virtual Content Open(const void* owner) const = 0;
    // Null clears.
    virtual Content Renew(void* owner, const TypeInfo* type) const = 0;
    std::string MakeName() const override { return "Owned<" + Family().Name() + ">"; }
};

template <class Owner, class Declared>
class OwnedRecord final : public OwnedRecordBase {
    using T = std::remove_const_t<Declared>;
    // Nobody can change it, so copies may share it.
    static constexpr bool kIsShared = std::is_const_v<Declared> && std::is_copy_assignable_v<Owner>;

public:
    void Assign(void* to, const void* from) const override {
        if constexpr (kIsShared)
            As<Owner>(to) = As<Owner>(from);
        else
            OwnedRecordBase::Assign(to, from);
    }
    bool CopiesPlainly() const override { return kIsShared; }
    bool HoldsReferences() const override { return !kIsShared; }
    std::shared_ptr<void> Make() const override { return std::make_shared<Owner>(); }

protected:
    const TypeInfo& Family() const override { return TypeInfo::Of<T>(); }
    bool IsPolymorphic() const override { return std::is_polymorphic_v<T>; }
    Content Open(const void* owner) const override {
        T* record = const_cast<T*>(As<Owner>(owner).get());
        if (!record) return {};
        if constexpr (std::is_polymorphic_v<T>)
            return {dynamic_cast<void*>(record), &TypeInfo::Get(typeid(*record))};
        else
            return {record, &Family()};
    }
    Content Renew(void* owner, const TypeInfo* type) const override {
        if (!type)
            As<Owner>(owner).reset();
        else if constexpr (std::is_polymorphic_v<T>)
            As<Owner>(owner) = type->template Create<T>();
        else
            As<Owner>(owner) = std::make_unique<T>();
        return Open(owner);
    }
};

// The target, or null for none. False for JSON that is no reference.
bool ReadReference(const ReferenceTarget& wanted, const JsonValue& json, const ReadContext& context,
                   Tracked*& target);
JsonValue WriteReference(const Tracked* target, const WriteContext& context);
std::string NameOfType(const std::type_info& type);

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
    static_assert(sizeof(T) > 0, "include the header of what the reference points to");
    static const ReferenceTarget target{
        typeid(T),
        NameOfType(typeid(T)),
        std::is_base_of_v<Asset, T>,
        AssetFamilyOf<T>(),
        [](SceneObject& object) -> Tracked* {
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
        As<Ref<T>>(value) = dynamic_cast<T*>(target);
        return true;
    }
    JsonValue Write(const void* value, const WriteContext& context) const override {
        return WriteReference(As<Ref<T>>(value).template As<Tracked>(), context);
    }
    bool Equals(const void* a, const void* b) const override { return As<Ref<T>>(a) == As<Ref<T>>(b); }
    bool HoldsReferences() const override { return !std::is_base_of_v<Asset, T>; }
    void Remap(void* value, ReferenceMap map) const override {
        Tracked* target = As<Ref<T>>(value).template As<Tracked>();
        if (!target) return;
        if (Tracked* copy = map(target); copy != target) As<Ref<T>>(value) = dynamic_cast<T*>(copy);
    }

private:
    std::string MakeName() const override { return "Ref<" + ReferenceTargetOf<T>().name + ">"; }
};

template <class T>
struct ValueOf {
    using Type = RecordValue<T>;
};
template <class T>
requires HasValueTrait<T>
struct ValueOf<T> {
    using Type = TraitValue<T>;
};
template <class T>
requires(std::is_enum_v<T> && !HasValueTrait<T>) struct ValueOf<T> {
    using Type = EnumValue<T>;
};
template <class E>
struct ValueOf<std::vector<E>> {
    using Type = ListValue<E>;
};
template <class E, std::size_t N>
struct ValueOf<std::array<E, N>> {
    using Type = ArrayValue<E, N>;
};
template <class K, class V, class H>
struct ValueOf<OrderedMap<K, V, H>> {
    using Type = MapValue<OrderedMap<K, V, H>, K, V>;
};
template <class K, class V, class L>
struct ValueOf<std::map<K, V, L>> {
    using Type = MapValue<std::map<K, V, L>, K, V>;
};
template <class K, class V>
struct ValueOf<std::unordered_map<K, V>> {
    using Type = MapValue<std::unordered_map<K, V>, K, V>;
};
template <class T>
struct ValueOf<std::optional<T>> {
    using Type = OptionalValue<T>;
};
template <class T>
struct ValueOf<std::unique_ptr<T>> {
    using Type = OwnedRecord<std::unique_ptr<T>, T>;
};
template <class T>
struct ValueOf<std::shared_ptr<T>> {
    using Type = OwnedRecord<std::shared_ptr<T>, T>;
};
template <class T>
struct ValueOf<Ref<T>> {
    using Type = ReferenceValue<T>;
};

}  // namespace detail

template <class T>
const ValueType& ValueTypeOf() {
    static const typename detail::ValueOf<T>::Type type;
    return type;
}

}  // namespace engine
