#pragma once

#include "core/prelude.h"

#include <string>
#include <vector>

namespace engine {
class ContentFiles;
class Language;
struct Locale;
}  // namespace engine

namespace game {

// What the game asks of its records beyond what each file says for itself: mechanism texts that can be read,
// recipes of known items, a picture for each record, names and descriptions in every language. One line for
// each fault, with file and place; empty when all is well.
std::vector<std::string> CheckGameContent(const ContentFiles& files);

// A language of which less than nine texts in ten are there. Its fallback has the others.
struct BegunTranslation {
    const Locale* locale;
    std::size_t texts, all;
};
std::vector<BegunTranslation> BegunTranslations(const ContentFiles& files, const Language& language);

// All but those, and but those that share the texts of their fallback, whose faults would be told twice.
std::vector<const Locale*> LocalesWithTexts(const ContentFiles& files, const Language& language);

}  // namespace game
