#pragma once

#include "engine/registry/container_values.h"
#include "engine/registry/single_values.h"
#include "engine/registry/value_traits.h"

#include <map>
#include <optional>

// Which types a registered field may have: what value_traits.h lists, registered enumerations and records,
// Ref<T>, std::optional, std::vector, std::array, maps, and std::unique_ptr or std::shared_ptr to records. A
// folder adds types of its own with a ValueTrait.
namespace engine {

namespace detail {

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
