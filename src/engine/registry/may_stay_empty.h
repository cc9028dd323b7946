#pragma once

#include "engine/registry/type_info.h"

#include <initializer_list>

// Beside the registration of a component, for the references that templates needn't set, because the code
// finds what they point to or does without:
//
//   MAY_STAY_EMPTY(FightButton, "signRoot");
//
// The content checker tells of every other one that no template or scene sets: what it should do never
// happens.
#define MAY_STAY_EMPTY(TYPE, ...)                                                     \
    [[maybe_unused]] static const bool ENGINE_REGISTERED(mayStayEmpty, __COUNTER__) = \
        ::engine::detail::AllowEmpty(::engine::TypeInfo::Of<TYPE>(), {__VA_ARGS__})

namespace engine {

// Of the class itself or one of its bases.
bool MayStayEmpty(const TypeInfo& type, std::string_view field);

namespace detail {
bool AllowEmpty(const TypeInfo& type, std::initializer_list<std::string_view> fields);
}  // namespace detail

}  // namespace engine
