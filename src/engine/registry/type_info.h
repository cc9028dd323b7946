#pragma once

#include "engine/base/error.h"
#include "engine/registry/value_type.h"
#include "engine/scene/component_class.h"

#include <cstddef>
#include <span>
#include <unordered_map>
#include <vector>

// A name of its own for each registration in a file.
#define ENGINE_REGISTERED(prefix, number) ENGINE_REGISTERED_(prefix, number)
#define ENGINE_REGISTERED_(prefix, number) prefix##number

namespace engine {

class DataAsset;

// The members of an enumeration. Names and numbers are what files, ids and localization keys are made of.
class EnumInfo {
public:
    struct Member {
        std::string name;
        std::int64_t value;
    };

    const std::string& Name() const { return name_; }
    // In declared order.
    std::span<const Member> Members() const { return members_; }
    // Ascending by value; equal values in declared order.
    std::vector<Member> SortedMembers() const;
    // Null when no member has the value.
    const std::string* TryName(std::int64_t value) const;
    // The member's name, "A, B" for several flags, else the number.
    std::string ToText(std::int64_t value) const;
    // A name in any letter case, a number, or several of them between commas for flags.
    bool TryParse(std::string_view text, std::int64_t& value) const;
    // For flags: made of members only.
    bool IsDefined(std::int64_t value) const;

    const ValueType& Value() const { return value_(); }

    // Any letter case. Null when unknown.
    static const EnumInfo* TryFind(std::string_view name);

private:
    template <class>
    friend class EnumBuilder;
    void AddMember(std::string_view name, std::int64_t value);
    std::string name_;
    bool isFlags_ = false;
    const ValueType& (*value_)() = nullptr;
    std::vector<Member> members_;
};

namespace detail {
template <class E>
EnumInfo& EnumInfoOf() {
    static_assert(std::is_enum_v<E>);
    static EnumInfo info;
    return info;
}
}  // namespace detail

template <class E>
const EnumInfo& EnumOf() {
    return detail::EnumInfoOf<E>();
}
// The member's name, "A, B" for several flags, else the number.
template <class E>
std::string EnumName(E value) {
    return EnumOf<E>().ToText(static_cast<std::int64_t>(value));
}
// A member's name in any letter case, or a number. False, and the value stays, for anything else.
template <class E>
bool TryParseEnum(std::string_view text, E& value) {
    std::int64_t number = 0;
    if (!EnumOf<E>().TryParse(text, number) || static_cast<std::int64_t>(static_cast<E>(number)) != number)
        return false;
    value = static_cast<E>(number);
    return true;
}
template <class E>
bool IsDefinedEnum(E value) {
    return EnumOf<E>().IsDefined(static_cast<std::int64_t>(value));
}

// A getter and a setter that act as a field.
class PropertyAccess {
public:
    virtual ~PropertyAccess() = default;
    virtual void Get(const void* object, FunctionRef<void(void* value)> use) const = 0;
    virtual void Set(void* object, void* value) const = 0;
};

// One registered field of a class.
class FieldInfo {
public:
    const std::string& Name() const { return name_; }
    const ValueType& Type() const { return type_(); }

    // Lends the value. A property's is a copy.
    void Use(const void* object, FunctionRef<void(const void* value)> use) const;
    // Lends the value to be changed; answering false leaves a property as it was.
    bool Change(void* object, FunctionRef<bool(void* value)> change) const;
    void Copy(void* to, const void* from) const;
    void Remap(void* object, ReferenceMap map) const;
    bool Equals(const void* a, const void* b) const;

private:
    template <class>
    friend class TypeBuilder;
    friend class TypeInfo;
    std::string name_;
    const ValueType& (*type_)() = nullptr;
    // From the object to the value, or, for a property, to the part that declares it.
    std::ptrdiff_t offset_ = 0;
    std::shared_ptr<const PropertyAccess> property_;
};

// A public function that scene files may bind to events by name.
struct OperationInfo {
    std::string name;
    std::vector<const ValueType& (*)()> parameters;
    std::function<void(void* object, void* const* arguments)> call;
    std::ptrdiff_t offset = 0;
};

// A registered class: component, asset or plain record.
class TypeInfo {
public:
    TypeInfo(const TypeInfo&) = delete;
    ~TypeInfo();

    const std::string& Name() const { return name_; }
    const std::type_info& Type() const { return *type_; }
    // Null for what is no component.
    const ComponentClass* Component() const { return component_ ? component_() : nullptr; }

    // The base class's fields come first.
    std::span<const FieldInfo> Fields() const;
    const FieldInfo* FindField(std::string_view name) const;
    const OperationInfo* FindOperation(std::string_view name) const;
    // Itself counts.
    bool IsA(const TypeInfo& base) const;
    template <class T>
    bool IsA() const {
        return IsA(Of<T>());
    }

    // From one instance to another; references stay as they are.
    void CopyFields(void* to, const void* from) const;
    bool HoldsReferences() const;
    // What the class does once a file has filled its fields.
    void RunLoaded(void* object) const;

    // A default instance, for comparing.
    const void* Defaults() const;
    bool IsAbstract() const { return !create_; }
    // A new default instance, as its base class `Family`; null for an abstract class or another family's.
    template <class Family>
    std::unique_ptr<Family> Create() const;

    // Null for what is no data asset.
    std::unique_ptr<DataAsset> CreateAsset() const;
    // How a record is read, written and copied as a whole; null for components, assets and abstract classes.
    const ValueType* Value() const { return value_ ? &value_() : nullptr; }

    // Any letter case. Null when unknown.
    static const TypeInfo* TryFind(std::string_view name);
    // By C++ type, for an object whose class is known only while running: Get(typeid(*skill)).
    static const TypeInfo* TryFind(const std::type_info& type);
    static const TypeInfo& Get(const std::type_info& type);
    static const TypeInfo* TryFind(const ComponentClass& kind);
    static std::vector<const TypeInfo*> All();
    // The description of T, whether or not it is registered yet.
    template <class T>
    static TypeInfo& Of();

    // The object's address as this class; null when it is of another class.
    void* From(Tracked& tracked) const { return fromTracked_ ? fromTracked_(tracked) : nullptr; }

private:
    template <class>
    friend class TypeBuilder;
    explicit TypeInfo(const std::type_info& type);
    void Register(std::string name);
    void AddBase(TypeInfo& base, std::ptrdiff_t offset);
    void AddField(const char* name, const ValueType& (*type)(), std::ptrdiff_t offset);
    void AddProperty(const char* name, const ValueType& (*type)(),
                     std::unique_ptr<const PropertyAccess> access);
    void Flatten() const;
    // Bytes from an instance to its part of class `base`; −1 when it has none.
    std::ptrdiff_t OffsetOf(const TypeInfo& base) const;

    const std::type_info* type_;
    std::string name_;
    bool isRegistered_ = false;
    const ComponentClass* (*component_)() = nullptr;
    std::unique_ptr<DataAsset> (*createAsset_)() = nullptr;
    void* (*fromTracked_)(Tracked&) = nullptr;
    void* (*create_)() = nullptr;
    const ValueType& (*value_)() = nullptr;
    struct BaseClass {
        TypeInfo* info;
        std::ptrdiff_t offset;
    };
    std::vector<BaseClass> bases_;
    std::vector<FieldInfo> ownFields_;
    std::vector<OperationInfo> ownOperations_;
    std::function<void(void*)> loaded_;

    mutable bool isFlat_ = false;
    mutable std::vector<FieldInfo> fields_;
    mutable std::unordered_map<std::string_view, const FieldInfo*> fieldsByName_;
    mutable std::vector<OperationInfo> operations_;
    mutable bool holdsReferences_ = false;
    // Never destroyed: at the program's end its class's statics may be gone first.
    mutable const void* defaults_ = nullptr;
};

template <class T>
TypeInfo& TypeInfo::Of() {
    static TypeInfo info(typeid(T));
    return info;
}

template <class Family>
std::unique_ptr<Family> TypeInfo::Create() const {
    static_assert(std::has_virtual_destructor_v<Family>);
    const std::ptrdiff_t offset = create_ ? OffsetOf(Of<Family>()) : -1;
    if (offset < 0) return nullptr;
    return std::unique_ptr<Family>(reinterpret_cast<Family*>(static_cast<char*>(create_()) + offset));
}

}  // namespace engine
