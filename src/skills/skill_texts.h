#pragma once

#include "core/prelude.h"
#include "engine/language/text_argument.h"

#include <string>
#include <vector>

namespace game {

class SkillDataSO;

// Where the name and the description of a skill stand in the text tables, and what fills their places.
class SkillTexts {
public:
    static std::string Table(const SkillDataSO& data);
    // "S_Foo" for the ids S_Foo and S_Foo_X.
    static std::string Key(std::string_view id);
    static std::string Name(const SkillDataSO& data);
    static std::string Description(const SkillDataSO& data, std::int32_t level);

    // The format word of each marker in a record's own description. A marker without one counts as "number"
    // with `countBareMarkers`, and is passed over otherwise.
    static std::vector<std::string> ExtractFormatsFromDescription(std::string_view description,
                                                                  bool countBareMarkers = true);
    // One highlighted number for each value of the level.
    static TextArguments Arguments(const SkillDataSO& data, std::int32_t level);
    // On a card a bare marker counts for nothing, and a number that changes shows both levels.
    static TextArguments CardArguments(const SkillDataSO& data, std::int32_t current, std::int32_t target);
    static std::string Highlight(float value, std::string_view format);

    // Tells how long the skill rests after a cast. Where levels shorten that, it is one of the numbers in the
    // description, and isn't told twice.
    static bool HasRestToTell(const SkillDataSO& data);
    static TextArguments RestArguments(const SkillDataSO& data);
    // Empty when there is none to tell.
    static std::string Rest(const SkillDataSO& data);
};

}  // namespace game
