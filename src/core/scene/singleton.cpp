/*
 * Makes a type's mangled name readable for Singleton's warning; __cxa_demangle allocates with
 * malloc, hence std::free.
 */
#include "core/scene/singleton.h"

#include <cxxabi.h>

namespace game::detail {

std::string QualifiedName(const std::type_info& type) {
    int status = 0;
    const std::unique_ptr<char, void (*)(void*)> name(
        abi::__cxa_demangle(type.name(), nullptr, nullptr, &status), std::free);
    return name ? name.get() : type.name();
}

}  // namespace game::detail
