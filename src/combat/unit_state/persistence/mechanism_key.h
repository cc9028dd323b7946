#pragma once

#include "core/prelude.h"

#include <string_view>

namespace game {

// The key of a number that a mechanism keeps with a unit. Whoever declares one chooses a type below, and so
// says what the number is to everybody else. Keys are constants; a saved run holds their texts alone.
class MechanismKey {
public:
    std::string_view Text() const { return text_; }
    operator std::string_view() const { return text_; }
    bool IsGrowth() const { return isGrowth_; }
    // Empty for what belongs to no coating.
    std::string_view CoatingId() const { return coatingId_; }

    // The declared key with this text, or null.
    static const MechanismKey* TryFind(std::string_view text);

protected:
    MechanismKey(const char* text, bool isGrowth, const char* coatingId);

private:
    std::string_view text_, coatingId_;
    bool isGrowth_ = false;
};

// What players call growth: won in play, for good, and lost with the unit. Before they combine it they are
// told.
struct GrowthKey final : MechanismKey {
    explicit GrowthKey(const char* text) : MechanismKey(text, true, "") {}
};

// For the rules alone: a count on the way to the next step, a mark, a setting.
struct NoteKey final : MechanismKey {
    explicit NoteKey(const char* text) : MechanismKey(text, false, "") {}
};

// What a coating must find again. It goes with the coating.
struct CoatingNoteKey final : MechanismKey {
    CoatingNoteKey(const char* text, const char* coatingId) : MechanismKey(text, false, coatingId) {}
};

}  // namespace game
