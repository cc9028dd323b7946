/*
 * Compares, prints and stores the single value that a table cell was parsed into. TryGet asks for
 * one kind, while std::visit covers them all. StoreAs copies plain values straight into the target
 * but sends enumerations and lists through ToJson to the type's Read, so the JSON form built here
 * must stay one that Read accepts with kRowContext.
 */
#include "core/tables/table_value.h"

#include "engine/base/format.h"

namespace game {
namespace {

// Joins lambdas into one visitor. For a kind with its own lambda, overload resolution prefers that
// one to the generic `auto` case, which takes the rest.
template <class... Cases>
struct Overloaded : Cases... {
    using Cases::operator()...;
};

constexpr ReadContext kRowContext{.style = ReadStyle::TableRows};

}  // namespace

// Sharing the same data, or both having none, is enough for equality. Otherwise both must have
// data, and the type compares the contents.
bool TableValue::RecordValue::operator==(const RecordValue& other) const {
    return type == other.type &&
           (data == other.data || (data && other.data && type->Equals(data.get(), other.data.get())));
}

// The element type counts too, so two empty lists of different element types are unequal.
bool TableValue::List::operator==(const List& other) const {
    return element == other.element && items == other.items;
}

// Both int32 and float widen to double without loss, so no precision goes missing here.
double TableValue::Number() const {
    if (const auto* whole = TryGet<std::int32_t>()) return *whole;
    if (const auto* single = TryGet<float>()) return static_cast<double>(*single);
    if (const auto* full = TryGet<double>()) return *full;
    return 0;
}

bool TableValue::TryToFloat(float& result) const {
    if (const auto* text = TryGet<std::string>()) {
        // Parsed into a local first, so a text that fails leaves the caller's result as it was.
        float read = 0;
        if (!TryParseFloat(*text, read)) return false;
        result = read;
        return true;
    }
    if (const auto* flag = TryGet<bool>()) {
        result = *flag ? 1.0f : 0.0f;
        return true;
    }
    // Number gives 0 for what isn't a number, so without this check an empty value or a record
    // would read as 0. Flags are handled above because IsNumber doesn't count them.
    if (!IsNumber()) return false;
    result = static_cast<float>(Number());
    return true;
}

// A record shows only its type's name, not its fields. List items are joined by commas, so the
// texts "a" and "b" give "a,b".
std::string TableValue::ToText() const {
    return std::visit(
        Overloaded{[](std::monostate) { return std::string(); }, [](const std::string& text) { return text; },
                   [](const EnumMember& member) { return member.type->ToText(member.value); },
                   [](const RecordValue& record) { return record.type->Name(); },
                   [](const List& list) {
                       std::string all;
                       for (const TableValue& item : list.items)
                           all += (all.empty() ? "" : ",") + item.ToText();
                       return all;
                   },
                   [](auto plain) { return engine::ToText(plain); }},
        data_);
}

JsonValue TableValue::ToJson() const {
    return std::visit(
        Overloaded{[](std::monostate) { return JsonValue(); },
                   [](const EnumMember& member) { return JsonValue(member.value); },
                   [](const RecordValue& record) { return record.type->Write(record.data.get(), {}); },
                   [](const List& list) {
                       JsonValue::Array items;
                       for (const TableValue& item : list.items) items.push_back(item.ToJson());
                       return JsonValue(std::move(items));
                   },
                   [](const auto& plain) { return JsonValue(plain); }},
        data_);
}

// The target must point to a live object of exactly this type, since it is assigned through a
// cast. Plain kinds aren't converted: an int32 doesn't fit a float field, and the target stays
// untouched.
bool TableValue::StoreAs(const ValueType& type, void* target) const {
    const auto store = [&]<class T>(const T* value) {
        if (value) *static_cast<T*>(target) = *value;
        return value != nullptr;
    };
    switch (type.Kind()) {
        case ValueKind::Bool: return store(TryGet<bool>());
        case ValueKind::Int32: return store(TryGet<std::int32_t>());
        case ValueKind::Float: return store(TryGet<float>());
        case ValueKind::Double: return store(TryGet<double>());
        case ValueKind::Text: return store(TryGet<std::string>());
        case ValueKind::Record: {
            const auto* record = TryGet<RecordValue>();
            // Types are compared by address, so both sides must refer to the same type
            // description.
            if (!record || record->type != &type) return false;
            type.Assign(target, record->data.get());
            return true;
        }
        case ValueKind::Enum: {
            const auto* member = TryGet<EnumMember>();
            // The enumeration is checked first because only the number is passed on, and another
            // enumeration may have a member with the same number.
            return member && member->type == type.Enum() && type.Read(target, ToJson(), kRowContext);
        }
        // Only being a list is checked here; whether the items fit is left to Read.
        case ValueKind::List: return TryGet<List>() && type.Read(target, ToJson(), kRowContext);
        default: return false;
    }
}

}  // namespace game
