#pragma once

#include <string_view>

namespace game::detail {

// "keepArmor" for &Configuration::keepArmor, so that nobody writes a field's name twice. Compilers spell the
// argument out as "… Member = &game::Configuration::keepArmor …".
template <auto Member>
constexpr std::string_view MemberName() {
    std::string_view text = __PRETTY_FUNCTION__;
    text.remove_prefix(text.find("Member = ") + 9);
    text = text.substr(0, text.find_first_of(";]"));
    return text.substr(text.rfind(':') + 1);
}

}  // namespace game::detail
