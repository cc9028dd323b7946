#pragma once

#include "engine/content/content_files.h"

namespace engine {

// Compares the content with the list of what this version came with, and tells ContentFaults what is missing
// and what can't be read. Only what differs from the list is read whole: it was changed by a player, who may,
// or by an accident. Without a list, as beside a program that a developer has just compiled, it says nothing.
//
// tools/setup/contents makes the list: each file's sum and path, as "git ls-files -s" prints them.
void CompareWithList(const ContentFiles& files, const FilePath& list);

}  // namespace engine
