#pragma once

#include "core/logging/game_log.h"
#include "engine/base/error.h"
#include "engine/registry/records.h"

#include <string_view>
#include <vector>

namespace game {

struct UnitPersistentSnapshot;

// Checks what a save names against the content of this build. Files outlive content: an id may be gone.
class SaveContentSanitizer {
public:
    // Throws while the content isn't loaded, or isn't whole: ids would look unknown and good progress be
    // dropped.
    static void RequireCatalog();
    // A tower or a gene.
    static bool UnitExists(std::string_view id);
    // Only ids of units and skills can be found missing.
    static bool ContentExists(std::string_view id);
    // Drops the sources and attachments whose content is gone; throws for a broken snapshot.
    static void NormalizeUnit(UnitPersistentSnapshot& snapshot, std::string_view expectedId);
    // Throws for a number that isn't finite or an enumeration value that doesn't exist, however deep.
    template <class T>
    static void ValidateValues(const T& value) {
        CheckValues(value);
    }

    // Removes, each with a warning, the elements for which `validate` throws, and counts them.
    template <class T, class Validate>
    static int CleanList(std::vector<T>& list, Validate validate) {
        int removed = 0;
        for (auto element = list.begin(); element != list.end();) {
            try {
                validate(*element);
                ++element;
            } catch (const Error& failure) {
                if (!IsFaultOfAnEntry(failure)) throw;
                element = list.erase(element);
                GameLog::LogWarning("存档跳过条目：" + failure.Message());
                ++removed;
            }
        }
        return removed;
    }

private:
    static bool IsFaultOfAnEntry(const Error& failure);
};

}  // namespace game
