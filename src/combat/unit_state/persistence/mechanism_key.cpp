#include "combat/unit_state/persistence/mechanism_key.h"

#include <map>

namespace game {
namespace {

// Filled while the program starts.
std::map<std::string_view, MechanismKey>& DeclaredKeys() {
    static std::map<std::string_view, MechanismKey> keys;
    return keys;
}

}  // namespace

MechanismKey::MechanismKey(const char* text, bool isGrowth, const char* coatingId)
    : text_(text), coatingId_(coatingId), isGrowth_(isGrowth) {
    DeclaredKeys().emplace(text_, *this);
}

const MechanismKey* MechanismKey::TryFind(std::string_view text) {
    const auto found = DeclaredKeys().find(text);
    return found == DeclaredKeys().end() ? nullptr : &found->second;
}

}  // namespace game
