#pragma once

#include "combat/content/reader/configuration_reader.h"
#include "combat/content/reader/member_name.h"

#include <limits>
#include <string>
#include <type_traits>
#include <vector>

// Rows that say what a content's mechanism values mean:
//
//   {{"T_EchoGun", "T_PulseCluster"}, 2,
//    {Number<&C::adjacentChargeSeconds>(0), Number<&C::selfReloadChancePct>(1)},
//    {.kind = K::AdjacentChargeSupport}},
//
// The ids, how many values they need at least, what is read in which order, and what doesn't come from the
// text. The same rows fill records, check authored content and print the table of all mechanisms.
namespace game {

enum class ReadAs : std::uint8_t {
    Number,
    NonNegativeNumber,
    PositiveNumber,
    Integer,
    NonNegativeInteger,
    PositiveInteger,
    Rounded,    // a number, taken to the nearest whole one, halves to the even
    Truncated,  // a number without its fraction
    Text,
};

struct ReadValue {
    double number = 0;
    std::string text = {};
};

constexpr double kNoLimit = std::numeric_limits<double>::infinity();

// One value of a mechanism text: where it stands, how it is read, and the field that it fills.
struct MechanismRead {
    std::int32_t position = 0;
    ReadAs as = ReadAs::Number;
    std::string_view field;  // of the record
    std::string_view part;   // the inner record that holds the field, if any
    // As failures call it. Empty: "value" and the position, in a list that may end anywhere behind it.
    std::string_view name;
    void (*store)(void* record, const ReadValue& value) = nullptr;
    // What is beyond ends at the limit.
    double least = -kNoLimit, most = kNoLimit;
    // Works on the limited value.
    float (*convert)(float) = nullptr;
    // Stands for a value behind the list's end.
    bool isOptional = false;
    double otherwise = 0;

    std::string FailureName(bool isCapital) const;
};

template <class Record>
struct ReadInto : MechanismRead {
    constexpr ReadInto AtLeast(double limit) const { return Within(limit, kNoLimit); }
    constexpr ReadInto Within(double lowest, double highest) const {
        ReadInto changed = *this;
        changed.least = lowest;
        changed.most = highest;
        return changed;
    }
    constexpr ReadInto OrElse(double value) const {
        ReadInto changed = *this;
        changed.isOptional = true;
        changed.otherwise = value;
        return changed;
    }
    constexpr ReadInto Converted(float (*function)(float)) const {
        ReadInto changed = *this;
        changed.convert = function;
        return changed;
    }
    constexpr ReadInto Named(std::string_view text) const {
        ReadInto changed = *this;
        changed.name = text;
        return changed;
    }
};

// How many values a list must have.
struct ValueCount {
    std::int32_t least = 0;
    std::int32_t most = CombatConfigurationReader::kNoMaximum;

    constexpr ValueCount(int atLeast) : least(atLeast) {}
    constexpr ValueCount(int atLeast, int atMost) : least(atLeast), most(atMost) {}
};
constexpr ValueCount Exactly(int count) {
    return {count, count};
}
constexpr ValueCount AtMost(int count) {
    return {0, count};
}

struct MechanismIds : std::vector<std::string_view> {
    MechanismIds(const char* id) : vector{id} {}
    MechanismIds(std::initializer_list<std::string_view> ids) : vector(ids) {}
};

struct MechanismRow {
    MechanismIds ids;
    ValueCount count;
    std::vector<MechanismRead> reads;
};

template <class Record>
struct MechanismRowOf : MechanismRow {
    Record fixed;

    MechanismRowOf(MechanismIds rowIds, ValueCount rowCount, std::initializer_list<ReadInto<Record>> rowReads,
                   Record fixedValues = {})
        : MechanismRow{std::move(rowIds), rowCount, {rowReads.begin(), rowReads.end()}},
          fixed(std::move(fixedValues)) {}
};

namespace detail {

template <class Owner, class Field>
Owner OwnerOf(Field Owner::*);

template <auto First, auto... Rest>
auto& Follow(decltype(OwnerOf(First))& record) {
    if constexpr (sizeof...(Rest) == 0)
        return record.*First;
    else
        return Follow<Rest...>(record.*First);
}

template <class Field>
void Assign(Field& field, const ReadValue& value) {
    if constexpr (std::is_same_v<Field, std::string>)
        field = value.text;
    else if constexpr (std::is_same_v<Field, bool>)
        field = value.number > 0;
    else
        field = static_cast<Field>(value.number);
}

template <auto First, auto... Rest>
constexpr auto Read(int position, ReadAs as) {
    using Record = decltype(OwnerOf(First));
    ReadInto<Record> read;
    read.position = position;
    read.as = as;
    if constexpr (sizeof...(Rest) == 0) {
        read.field = MemberName<First>();
    } else {
        read.part = MemberName<First>();
        read.field = (MemberName<Rest>(), ...);
    }
    read.name = read.field;
    read.store = [](void* record, const ReadValue& value) {
        Assign(Follow<First, Rest...>(*static_cast<Record*>(record)), value);
    };
    return read;
}

}  // namespace detail

// What rows are written with. `Path` leads from the record to the field: one member, or two for an inner
// record.
namespace reads {

template <auto... Path>
constexpr auto Number(int position) {
    return detail::Read<Path...>(position, ReadAs::Number);
}
template <auto... Path>
constexpr auto NonNegativeNumber(int position) {
    return detail::Read<Path...>(position, ReadAs::NonNegativeNumber);
}
template <auto... Path>
constexpr auto PositiveNumber(int position) {
    return detail::Read<Path...>(position, ReadAs::PositiveNumber);
}
// Whole and not below 0: what most counts are.
template <auto... Path>
constexpr auto Count(int position) {
    return detail::Read<Path...>(position, ReadAs::NonNegativeInteger);
}
template <auto... Path>
constexpr auto PositiveInteger(int position) {
    return detail::Read<Path...>(position, ReadAs::PositiveInteger);
}
template <auto... Path>
constexpr auto Integer(int position) {
    return detail::Read<Path...>(position, ReadAs::Integer);
}
template <auto... Path>
constexpr auto Rounded(int position) {
    return detail::Read<Path...>(position, ReadAs::Rounded);
}
template <auto... Path>
constexpr auto Truncated(int position) {
    return detail::Read<Path...>(position, ReadAs::Truncated);
}
template <auto... Path>
constexpr auto Text(int position) {
    return detail::Read<Path...>(position, ReadAs::Text);
}

// The same, called "value0", "value1" … in failures.
template <auto... Path>
constexpr auto Value(int position) {
    return Number<Path...>(position).Named({});
}
template <auto... Path>
constexpr auto WholeValue(int position) {
    return Integer<Path...>(position).Named({});
}

}  // namespace reads
}  // namespace game
