/*
 * Keeps the tables of registered classes and enumerations, and finds them by name, C++ type or
 * component class. Registration records a class's own members and links to its bases; the first
 * request for fields, operations or references merges these into flat lists, which then stay as
 * they are. Bases, fields and operations therefore have to be added before that first request.
 * FieldInfo uses the merged offsets to reach a value in an object, directly or through a
 * property's getter and setter.
 */
#include "engine/registry/type_info.h"

#include "engine/base/parse.h"
#include "engine/base/text.h"
#include "engine/registry/register.h"
#include "engine/scene/object.h"

namespace engine {
namespace {

// Null marks a name that two of them share.
template <class Info>
using NameTable = std::unordered_map<std::string, const Info*>;

// The tables are statics inside functions, so they exist as soon as the first registration asks
// for them, whatever order the program's files are initialized in.
NameTable<TypeInfo>& TypesByName() {
    static NameTable<TypeInfo> types;
    return types;
}
// In order of registration. Entries are added but not removed, so its size tells the two caching
// TryFind functions below whether they are out of date.
std::vector<const TypeInfo*>& AllTypes() {
    static std::vector<const TypeInfo*> types;
    return types;
}
NameTable<EnumInfo>& EnumsByName() {
    static NameTable<EnumInfo> enums;
    return enums;
}

template <class Info>
void AddByName(NameTable<Info>& table, const Info& info) {
    // Keys are in lower case, so names that differ just in case count as the same name.
    const auto [entry, isNew] = table.try_emplace(ToLower(info.Name()), &info);
    // Adding the same description again changes nothing. A different one turns the entry into
    // null, and it stays null however many more follow.
    if (!isNew && entry->second != &info) entry->second = nullptr;
}

// Null means an unknown name, while a name shared by two registrations throws, because picking
// either would depend on the order of registration.
template <class Info>
const Info* FindByName(const NameTable<Info>& table, std::string_view name) {
    const auto found = table.find(ToLower(name));
    if (found == table.end()) return nullptr;
    if (!found->second) ThrowInvalidOperation("'" + std::string(name) + "' is registered twice.");
    return found->second;
}

}  // namespace

namespace detail {

// Turns a C++ name into the form used for lookups: "::game::Skill" loses its leading colons and
// becomes "game.Skill".
std::string RegisteredName(std::string_view written) {
    while (written.starts_with("::")) written.remove_prefix(2);
    return ReplaceAll(written, "::", ".");
}

void AddEnum(EnumInfo& info) {
    AddByName(EnumsByName(), info);
}

}  // namespace detail

// ---- enumerations

const EnumInfo* EnumInfo::TryFind(std::string_view name) {
    return FindByName(EnumsByName(), name);
}

void EnumInfo::AddMember(std::string_view name, std::int64_t value) {
    members_.push_back({std::string(name), value});
}

std::vector<EnumInfo::Member> EnumInfo::SortedMembers() const {
    std::vector<Member> sorted = members_;
    // A stable sort keeps members of equal value in declared order, as the header promises.
    std::stable_sort(sorted.begin(), sorted.end(),
                     [](const Member& a, const Member& b) { return a.value < b.value; });
    return sorted;
}

// When two members share a value, the one declared first gives the name.
const std::string* EnumInfo::TryName(std::int64_t value) const {
    for (const Member& member : members_)
        if (member.value == value) return &member.name;
    return nullptr;
}

std::string EnumInfo::ToText(std::int64_t value) const {
    if (const std::string* name = TryName(value)) return *name;
    std::string names;
    // With Fire = 1 and Ice = 2, the value 3 gives "Fire, Ice". The value 5 has the unknown bit 4,
    // so the whole number "5" is written rather than names that would lose a bit.
    if (isFlags_ && value != 0 && IsDefined(value))
        for (const Member& member : SortedMembers())
            if (member.value != 0 && (value & member.value) == member.value)
                names += (names.empty() ? "" : ", ") + member.name;
    return names.empty() ? std::to_string(value) : names;
}

// The caller's value is assigned on success alone. A number is accepted even if no member has it;
// whoever cares must ask IsDefined.
bool EnumInfo::TryParse(std::string_view text, std::int64_t& value) const {
    if (isFlags_ && text.find(',') != text.npos) {
        std::int64_t all = 0;
        // Each part goes through this same function, which trims it and takes a name or a number.
        // The parts hold no commas, so this goes one level deep. With Fire = 1, "Fire, 4" gives 1
        // | 4 = 5.
        for (const std::string& part : Split(text, ",")) {
            std::int64_t one = 0;
            if (!TryParse(part, one)) return false;
            all |= one;
        }
        value = all;
        return true;
    }
    text = Trim(text);
    // Exact spelling is tried over all members first, so that two names differing just in case can
    // both be reached.
    for (const Member& member : members_)
        if (member.name == text) {
            value = member.value;
            return true;
        }
    for (const Member& member : members_)
        if (EqualsIgnoringCase(member.name, text)) {
            value = member.value;
            return true;
        }
    std::int64_t number = 0;
    if (!TryParseInt64(text, number)) return false;
    value = number;
    return true;
}

// Without flags a member must have exactly this value. With flags, members 1, 2 and 4 make 6
// defined, but 8 isn't, and 0 counts only if a member has it.
bool EnumInfo::IsDefined(std::int64_t value) const {
    if (TryName(value)) return true;
    if (!isFlags_) return false;
    std::int64_t known = 0;
    for (const Member& member : members_) known |= member.value;
    return value != 0 && (value & ~known) == 0;
}

// ---- fields

void FieldInfo::Use(const void* object, FunctionRef<void(const void*)> use) const {
    const void* at = static_cast<const char*>(object) + offset_;
    // A property's value exists just while the getter lends it, so the caller mustn't keep the
    // pointer beyond the callback.
    if (property_)
        property_->Get(at, [&](void* value) { use(value); });
    else
        use(at);
}

// A plain field is edited in place, so answering false doesn't undo edits already made to it. A
// property's edits go to the lent copy and reach the object through the setter only after a true
// answer.
bool FieldInfo::Change(void* object, FunctionRef<bool(void*)> change) const {
    void* at = static_cast<char*>(object) + offset_;
    if (!property_) return change(at);
    bool isChanged = false;
    property_->Get(at, [&](void* value) {
        isChanged = change(value);
        if (isChanged) property_->Set(at, value);
    });
    return isChanged;
}

void FieldInfo::Copy(void* to, const void* from) const {
    // The getter runs on the source and the setter on the target, so whatever the setter does
    // besides storing happens for the copy too.
    if (property_)
        property_->Get(static_cast<const char*>(from) + offset_,
                       [&](void* value) { property_->Set(static_cast<char*>(to) + offset_, value); });
    else
        Type().Assign(static_cast<char*>(to) + offset_, static_cast<const char*>(from) + offset_);
}

void FieldInfo::Remap(void* object, ReferenceMap map) const {
    // Leaving early spares properties without references a pointless call of their setter.
    if (!Type().HoldsReferences()) return;
    Change(object, [&](void* value) {
        Type().Remap(value, map);
        return true;
    });
}

bool FieldInfo::Equals(const void* a, const void* b) const {
    bool areEqual = false;
    // The calls are nested because both values must be there at once, and a property lends its
    // copy only for the length of the callback.
    Use(a,
        [&](const void* one) { Use(b, [&](const void* other) { areEqual = Type().Equals(one, other); }); });
    return areEqual;
}

// ---- classes

const TypeInfo* TypeInfo::TryFind(const ComponentClass& kind) {
    // Asked for each copied component.
    static std::vector<const TypeInfo*> types;
    static std::size_t known = 0;
    // The table is indexed by the component class's number and filled again when more classes have
    // been registered. Numbers without a registered class hold null.
    if (known != AllTypes().size()) {
        known = AllTypes().size();
        for (const TypeInfo* type : AllTypes()) {
            const ComponentClass* own = type->Component();
            if (!own) continue;
            const auto index = static_cast<std::size_t>(own->Index());
            if (types.size() <= index) types.resize(index + 1);
            types[index] = type;
        }
    }
    const auto index = static_cast<std::size_t>(kind.Index());
    return index < types.size() ? types[index] : nullptr;
}

TypeInfo::TypeInfo(const std::type_info& type) : type_(&type) {}
TypeInfo::~TypeInfo() = default;

void TypeInfo::Register(std::string name) {
    // The first registration counts; a later call leaves name and tables alone. This also keeps
    // each class in AllTypes once, which the size comparison in TryFind by C++ type relies on.
    if (isRegistered_) return;
    isRegistered_ = true;
    name_ = std::move(name);
    AllTypes().push_back(this);
    AddByName(TypesByName(), *this);
}

// Only the link is stored. The base's fields are fetched in Flatten, so the base may be registered
// after this class.
void TypeInfo::AddBase(TypeInfo& base, std::ptrdiff_t offset) {
    bases_.push_back({&base, offset});
}

// The value type is passed as a function and not called here, so a field's type needn't be ready
// while classes are still being registered.
void TypeInfo::AddField(const char* name, const ValueType& (*type)(), std::ptrdiff_t offset) {
    FieldInfo& field = ownFields_.emplace_back();
    field.name_ = name;
    field.type_ = type;
    field.offset_ = offset;
}

void TypeInfo::AddProperty(const char* name, const ValueType& (*type)(),
                           std::unique_ptr<const PropertyAccess> access) {
    // A property starts at offset 0, the start of the class that declares it. Flatten adds the
    // base's offset for derived classes, so getter and setter receive the part they expect.
    AddField(name, type, 0);
    ownFields_.back().property_ = std::move(access);
}

const TypeInfo* TypeInfo::TryFind(std::string_view name) {
    return FindByName(TypesByName(), name);
}
const TypeInfo* TypeInfo::TryFind(const std::type_info& type) {
    static std::unordered_map<std::type_index, const TypeInfo*> types;
    // Entries already present are kept by emplace, so only newly registered classes are added.
    if (types.size() != AllTypes().size())
        for (const TypeInfo* known : AllTypes()) types.emplace(known->Type(), known);
    const auto found = types.find(type);
    return found == types.end() ? nullptr : found->second;
}
const TypeInfo& TypeInfo::Get(const std::type_info& type) {
    if (const TypeInfo* found = TryFind(type)) return *found;
    ThrowInvalidOperation("'" + detail::NameOfType(type) + "' isn't registered.");
}
std::vector<const TypeInfo*> TypeInfo::All() {
    return AllTypes();
}

// Once, at the first use: by then every class of the program is registered.
void TypeInfo::Flatten() const {
    if (isFlat_) return;
    if (!isRegistered_)
        ThrowInvalidOperation("'" + detail::NameOfType(*type_) + "' is used by name but never registered.");
    for (const BaseClass& base : bases_) {
        // The field is copied because its offset changes for this class: a field at 8 in a base
        // that lies at 16 is found at 24.
        for (FieldInfo field : base.info->Fields()) {
            field.offset_ += base.offset;
            fields_.push_back(std::move(field));
        }
        // The base's merged operations are ready because the call of Fields() above has flattened
        // the base.
        for (OperationInfo operation : base.info->operations_) {
            operation.offset += base.offset;
            operations_.push_back(std::move(operation));
        }
    }
    fields_.insert(fields_.end(), ownFields_.begin(), ownFields_.end());
    operations_.insert(operations_.end(), ownOperations_.begin(), ownOperations_.end());
    // Must come after the last insertion: the table holds views of the names and pointers to the
    // elements of fields_, which growth of the vector would leave dangling. A name already used by
    // a base counts as registered twice.
    for (const FieldInfo& field : fields_)
        if (!fieldsByName_.try_emplace(field.name_, &field).second)
            ThrowInvalidOperation(name_ + " registers its field '" + field.name_ + "' twice.");
    // Set before the fields are asked about references, because a record may hold lists of itself
    // and come back here; it then finds the finished lists instead of flattening again.
    isFlat_ = true;
    for (const FieldInfo& field : fields_) holdsReferences_ |= field.Type().HoldsReferences();
}

std::unique_ptr<DataAsset> TypeInfo::CreateAsset() const {
    return createAsset_ ? createAsset_() : nullptr;
}

void TypeInfo::CopyFields(void* to, const void* from) const {
    for (const FieldInfo& field : Fields()) field.Copy(to, from);
}

bool TypeInfo::HoldsReferences() const {
    Flatten();
    return holdsReferences_;
}

void TypeInfo::RunLoaded(void* object) const {
    // Bases run first, each with the address of its own part, so a class's own step can build on
    // what its bases have prepared.
    for (const BaseClass& base : bases_) base.info->RunLoaded(static_cast<char*>(object) + base.offset);
    if (loaded_) loaded_(object);
}

std::span<const FieldInfo> TypeInfo::Fields() const {
    Flatten();
    return fields_;
}

const FieldInfo* TypeInfo::FindField(std::string_view name) const {
    Flatten();
    const auto found = fieldsByName_.find(name);
    return found == fieldsByName_.end() ? nullptr : found->second;
}

const OperationInfo* TypeInfo::FindOperation(std::string_view name) const {
    Flatten();
    // The class's own comes after its base's of the same name, and counts.
    for (auto operation = operations_.rbegin(); operation != operations_.rend(); ++operation)
        if (operation->name == name) return &*operation;
    return nullptr;
}

std::ptrdiff_t TypeInfo::OffsetOf(const TypeInfo& base) const {
    if (this == &base) return 0;
    // Searches the bases depth first and adds up the steps: a base at 16 whose own base lies at 8
    // gives 24. Any negative result means "not found", which IsA relies on.
    for (const BaseClass& own : bases_)
        if (const std::ptrdiff_t offset = own.info->OffsetOf(base); offset >= 0) return own.offset + offset;
    return -1;
}

bool TypeInfo::IsA(const TypeInfo& base) const {
    return OffsetOf(base) >= 0;
}

// Made at the first call and shared from then on, so callers must treat it as read-only.
const void* TypeInfo::Defaults() const {
    if (defaults_) return defaults_;
    if (!create_) ThrowInvalidOperation(name_ + " is abstract: it has no default values.");
    if (!component_) return defaults_ = create_();
    // A component needs an object to be attached to. The holder is released and not destroyed,
    // because the stored pointer leads into the component it carries.
    SceneObject* holder = SceneObject::CreateTemplate("Defaults").release();
    return defaults_ = fromTracked_(holder->AttachComponent(*Component()));
}

}  // namespace engine
