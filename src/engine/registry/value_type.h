#pragma once

#include "engine/base/function_ref.h"
#include "engine/base/json.h"

#include <memory>
#include <string>
#include <string_view>
#include <typeinfo>

namespace engine {

class EnumInfo;
class SceneObject;
class Tracked;
class TypeInfo;
class ValueType;

enum class ValueKind : std::uint8_t {
    Bool,
    Int32,
    UInt32,
    Int64,
    Float,
    Double,
    Text,
    Enum,
    Record,
    List,
    Map,
    // A value that may be absent.
    Optional,
    // To an object, component or asset.
    Reference,
    // Vectors, colours, curves and what later folders add.
    Other,
};

// What a Ref<T> may point to.
struct ReferenceTarget {
    const std::type_info& type;
    // "SceneObject", "Sprite" …
    std::string name;
    bool isAsset;
    // The type that such an asset is loaded as: SceneObject for templates, DataAsset for all records.
    const std::type_info& family;
    // From an object to what is wanted of it: itself, its transform, a component. Null when it has none.
    Tracked* (*from)(SceneObject& object);
    bool (*accepts)(Tracked& target);
};

// Turns texts into references and back, for one file.
class ReferenceNames {
public:
    virtual ~ReferenceNames() = default;
    // Throws BadContent when there is none.
    virtual Tracked* Find(std::string_view text, const ReferenceTarget& wanted) const = 0;
    // Empty for what has no name there.
    virtual std::string NameOf(const Tracked& target) const = 0;
};

enum class ReadStyle : std::uint8_t {
    // Content files: an unknown member or a value of the wrong type is a BadContent error.
    Content,
    // Records in texts: what is unknown or of the wrong type is ignored; enumerations are whole numbers.
    PlainRecord,
    // As plain records, but enumerations come by name or number.
    TableRows,
};

struct ReadContext {
    ReadStyle style = ReadStyle::Content;
    const ReferenceNames* references = nullptr;
    // Puts file, line and node in front of a message.
    const std::function<std::string(const JsonValue& at, std::string_view message)>* describe = nullptr;

    [[noreturn]] void Fail(const JsonValue& at, std::string_view message) const;
};

enum class WriteStyle : std::uint8_t {
    // Only what differs from the class's defaults; enumerations by name.
    Content,
    // Every field in declared order; enumerations as whole numbers; an absent text is "", an absent list [],
    // an absent record one of empty values.
    PlainRecord,
    // As plain records, but what is absent is null.
    Telemetry,
};

struct WriteContext {
    WriteStyle style = WriteStyle::PlainRecord;
    const ReferenceNames* references = nullptr;
};

// From the original's objects and components to the copy's.
using ReferenceMap = FunctionRef<Tracked*(Tracked* original)>;

// All that the registry can do with values of one C++ type. Values are passed by their address.
class ValueType {
public:
    virtual ~ValueType() = default;

    // Stable and unambiguous: "Int32", "List<String>", "Map<String,TowerRecord>".
    const std::string& Name() const;
    virtual ValueKind Kind() const = 0;
    // The parts of what is built from others; null for the rest.
    virtual const TypeInfo* Record() const { return nullptr; }
    virtual const EnumInfo* Enum() const { return nullptr; }
    virtual std::int64_t EnumNumber(const void* /*value*/) const { return 0; }
    virtual const ValueType* Element() const { return nullptr; }
    // One letter for each number that a vector or colour is made of, "xy"; Element is their type.
    virtual std::string_view Members() const { return {}; }

    // False, and the value stays as it was, when the JSON value is of the wrong type.
    virtual bool Read(void* value, const JsonValue& json, const ReadContext& context) const = 0;
    virtual JsonValue Write(const void* value, const WriteContext& context) const = 0;
    virtual bool Equals(const void* a, const void* b) const = 0;
    // A deep copy: records behind a shared pointer are copied too, unless they are const.
    virtual void Assign(void* to, const void* from) const = 0;
    // Whether C++'s own assignment does that.
    virtual bool CopiesPlainly() const { return true; }
    virtual std::shared_ptr<void> Make() const = 0;

    virtual bool HoldsReferences() const { return false; }
    // Turns references to the original's parts into references to the copy's.
    virtual void Remap(void* /*value*/, ReferenceMap /*map*/) const {}

    // Fields, elements and contents, one level down, each with its name or index.
    using PartVisitor = FunctionRef<void(std::string_view name, const ValueType& type, const void* part)>;
    virtual void VisitParts(const void* /*value*/, PartVisitor /*visit*/) const {}

protected:
    virtual std::string MakeName() const = 0;

private:
    mutable std::string name_;
};

// The one description of values of type T.
template <class T>
const ValueType& ValueTypeOf();

}  // namespace engine
