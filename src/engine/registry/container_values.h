/*
 * Describes C++ containers behind void pointers, so that code knowing only a ValueType can read,
 * write, copy, compare, remap and visit them. Lists, maps and owned records are split in two: a
 * base class offers the common steps, and a template below it supplies the few operations that
 * need the real type, such as counting, finding or renewing content. ListValueBase, MapValueBase
 * and OptionalValue ask the element's ValueType about their content, so nested containers answer
 * by recursion. A pointer passed in must point to exactly the container type that the description
 * stands for, since a void pointer carries nothing to check.
 */
#pragma once

#include "engine/base/ordered_map.h"
#include "engine/base/parse.h"
#include "engine/registry/single_values.h"

// Lists, maps, values that may be absent and records with an owner. See values.h.
namespace engine::detail {

// Lists, whatever holds them.
class ListValueBase : public ValueType {
public:
    ValueKind Kind() const override { return ValueKind::List; }
    bool Read(void* value, const JsonValue& json, const ReadContext& context) const override;
    JsonValue Write(const void* value, const WriteContext& context) const override;
    bool Equals(const void* a, const void* b) const override;
    // Both answers are the element's own, so a list of lists asks down to the innermost type.
    bool HoldsReferences() const override { return Element()->HoldsReferences(); }
    bool CopiesPlainly() const override { return Element()->CopiesPlainly(); }
    void Remap(void* value, ReferenceMap map) const override;
    void VisitParts(const void* value, PartVisitor visit) const override;

protected:
    void AssignEach(void* to, const void* from) const;
    // Count, Reset, At and Swap are the container's side of the work; a new kind of list has to
    // supply them along with Element, Assign and Make.
    virtual std::size_t Count(const void* list) const = 0;
    // With `count` default elements.
    virtual void Reset(void* list, std::size_t count) const = 0;
    virtual void* At(void* list, std::size_t index) const = 0;
    virtual void Swap(void* a, void* b) const = 0;
    std::string MakeName() const override { return NameAround("List", Element()->Name()); }
};

// Lists in a std::vector, whose length follows the content.
template <class E>
class ListValue final : public ListValueBase {
    using List = std::vector<E>;

public:
    const ValueType* Element() const override { return &ValueTypeOf<E>(); }
    void Assign(void* to, const void* from) const override {
        // Asks about E because std::vector<std::unique_ptr<X>> claims to be copy-assignable and
        // fails to compile only once its assignment is used. CopiesPlainly is needed as well: a
        // std::shared_ptr to a record that can change is assignable, but a plain copy would leave
        // both lists sharing that record.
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
        // Clearing first makes every element a fresh one. With resize alone, a list of three that
        // is reset to two would keep its first two old values.
        As<List>(list).clear();
        As<List>(list).resize(count);
    }
    // The index isn't checked and must be below Count. The address holds only until the vector
    // grows or is reset.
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
    // The length is part of the type, so the list itself isn't looked at.
    std::size_t Count(const void*) const override { return N; }
    // The count is ignored because the length can't change: resetting an array of three to two
    // elements still gives all three their default.
    void Reset(void* list, std::size_t) const override { As<List>(list) = {}; }
    void* At(void* list, std::size_t index) const override {
        // Null marks the end for a caller with too many elements: with N = 3, index 2 gives an
        // address and index 3 gives null.
        return index < N ? &As<List>(list)[index] : nullptr;
    }
    // Unlike a vector's swap, this one exchanges element by element, so addresses stay with their
    // array and the cost grows with N.
    void Swap(void* a, void* b) const override { As<List>(a).swap(As<List>(b)); }
    std::string MakeName() const override {
        return "Array<" + Element()->Name() + "," + std::to_string(N) + ">";
    }
};

// Keys of maps as texts.
template <class K>
std::string KeyToText(const K& key) {
    // Must stay the counterpart of KeyFromText: texts as they are, enumerations by their
    // registered text, other keys as decimal numbers.
    if constexpr (std::is_same_v<K, std::string>)
        return key;
    else if constexpr (std::is_enum_v<K>)
        return EnumOf<K>().ToText(static_cast<std::int64_t>(key));
    else
        return std::to_string(key);
}
// Returns false for a text that is no K. The key may have been overwritten even then, so use it
// only after true.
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
        // Casting back finds numbers that don't fit K: for an 8-bit unsigned key, 300 becomes 44,
        // which differs from 300, so the text is refused instead of landing on another key.
        return static_cast<std::int64_t>(key) == number;
    }
}

// Keys pass through this interface as text, which keeps K out of the common code. An integer key 7
// is visited as "7", and Find("7") turns it back into 7.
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
    // The key is only lent for the duration of the call; a visitor that keeps it must copy it.
    virtual void ForEach(void* map, FunctionRef<void(std::string_view key, void* value)> visit) const = 0;
    // The new value under the key; null for a key of the wrong type.
    virtual void* Add(void* map, std::string_view key) const = 0;
    virtual void* Find(void* map, std::string_view key) const = 0;
    virtual void Swap(void* a, void* b) const = 0;
    virtual std::string KeyName() const = 0;
    std::string MakeName() const override { return "Map<" + KeyName() + "," + Element()->Name() + ">"; }
};

// Takes standard maps as well as maps with a Find of their own that returns a pointer.
template <class Map, class K, class V>
class MapValue final : public MapValueBase {
public:
    const ValueType* Element() const override { return &ValueTypeOf<V>(); }
    void Assign(void* to, const void* from) const override {
        // As for lists, the copy of the whole map is compiled only if V can be assigned, and used
        // only if the values copy plainly.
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
        // KeyToText makes a temporary string here, which is gone once the visitor returns. The
        // value is passed by address, so a visitor can change it in place.
        for (auto& [key, value] : As<Map>(map)) visit(KeyToText(key), &value);
    }
    void* Add(void* map, std::string_view text) const override {
        K key{};
        // In a standard map, operator[] makes a default value for a new key and returns the
        // present one for a duplicate, so adding a key twice leaves one entry.
        return KeyFromText(text, key) ? &As<Map>(map)[key] : nullptr;
    }
    void* Find(void* map, std::string_view text) const override {
        K key{};
        // A text that is no K can't be in the map, so it counts as not found and not as an error.
        if (!KeyFromText(text, key)) return nullptr;
        // Decided at compile time: a map with its own Find already returns what is needed, others
        // have their iterator turned into a pointer or null.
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
    // Builds the copy aside and moves it in at the end, so the target stays as it was if copying
    // the element throws, and assigning a value to itself works.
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
        // JSON null is a valid value here and clears the optional, so it returns true.
        if (json.IsNull()) {
            As<Value>(value).reset();
            return true;
        }
        // Reading into a fresh T keeps the old value when the element refuses the JSON, and lets
        // nothing of the old value mix with the new one.
        T read{};
        if (!Element()->Read(&read, json, context)) return false;
        As<Value>(value) = std::move(read);
        return true;
    }
    JsonValue Write(const void* value, const WriteContext& context) const override {
        if (As<Value>(value)) return Element()->Write(&*As<Value>(value), context);
        // An absent value is written as null, except in the PlainRecord style, which gets a
        // default T: an absent std::optional<int> is written like 0.
        if (context.style != WriteStyle::PlainRecord) return nullptr;
        const T empty{};
        return Element()->Write(&empty, context);
    }
    bool Equals(const void* a, const void* b) const override {
        const Value &one = As<Value>(a), &other = As<Value>(b);
        // Two absent values are equal; an absent and a present one never are, even if the present
        // one is a default T.
        return one && other ? Element()->Equals(&*one, &*other) : one.has_value() == other.has_value();
    }
    bool HoldsReferences() const override { return Element()->HoldsReferences(); }
    void Remap(void* value, ReferenceMap map) const override {
        if (As<Value>(value)) Element()->Remap(&*As<Value>(value), map);
    }
    void VisitParts(const void* value, ValueType::PartVisitor visit) const override {
        // The empty name adds nothing to the path, so VisitBelow reports the content under the
        // path of the optional itself. An absent value has no parts.
        if (As<Value>(value)) visit("", *Element(), &*As<Value>(value));
    }

private:
    std::string MakeName() const override { return NameAround("Optional", Element()->Name()); }
};

// Records behind a std::unique_ptr or std::shared_ptr: absent when null. Of a class with virtual functions it
// may be any registered one below it, which "class" names: {"class": "WaitSeconds", "seconds": 2}.
class OwnedRecordBase : public ValueType {
public:
    ValueKind Kind() const override { return ValueKind::Optional; }
    // Can be null, so test it before use, as CheckShape does.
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
    // Only looks at the record. Renew replaces it with a new one of the given class and returns
    // that one's Content.
    virtual Content Open(const void* owner) const = 0;
    // Null clears.
    virtual Content Renew(void* owner, const TypeInfo* type) const = 0;
    std::string MakeName() const override { return NameAround("Owned", Family().Name()); }
};

// Owner is the smart pointer and Declared the class it names, const or not. Only a copyable owner
// of a const class is shared: std::shared_ptr<const X> is, while std::shared_ptr<X> and
// std::unique_ptr<const X> go through OwnedRecordBase::Assign.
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
    // False for shared records, so that OperationListBase::Remap, for one, leaves them alone:
    // remapping one would change it for every copy. Others answer true without a look at their
    // class.
    bool HoldsReferences() const override { return !kIsShared; }
    std::shared_ptr<void> Make() const override { return std::make_shared<Owner>(); }

protected:
    const TypeInfo& Family() const override { return TypeInfo::Of<T>(); }
    bool IsPolymorphic() const override { return std::is_polymorphic_v<T>; }
    Content Open(const void* owner) const override {
        // The interface works with plain void pointers, so the const of Declared has to go here.
        T* record = const_cast<T*>(As<Owner>(owner).get());
        if (!record) return {};
        // The address and the class must belong together. A T can lie inside a larger object at
        // some offset, and dynamic_cast to void* gives the start of the whole object, which is
        // what typeid names.
        if constexpr (std::is_polymorphic_v<T>)
            return {dynamic_cast<void*>(record), &TypeInfo::Get(typeid(*record))};
        else
            return {record, &Family()};
    }
    Content Renew(void* owner, const TypeInfo* type) const override {
        // A class without virtual functions can only be T itself, so there the type merely says
        // that a record is wanted. A std::unique_ptr result suits both kinds of owner, as a
        // std::shared_ptr can take it over.
        if (!type)
            As<Owner>(owner).reset();
        else if constexpr (std::is_polymorphic_v<T>)
            As<Owner>(owner) = type->template Create<T>();
        else
            As<Owner>(owner) = std::make_unique<T>();
        return Open(owner);
    }
};

}  // namespace engine::detail
