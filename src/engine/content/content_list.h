#pragma once

#include "engine/content/content_files.h"

namespace engine {

// Compares the content with the list of what this version came with, and tells ContentFaults what is missing
// and what can't be read. Only what differs from the list is read whole: it was changed by a player, who may,
// or by an accident.
//
// './play' has tools/setup/contents make the list at each start, since one of an older version would miss
// what an update took away: each file's sum and path, as "git ls-files -s" prints them.
void CompareWithList(const ContentFiles& files, const FilePath& list);

// For a program that was given no list: the same with the one that lies beside it. Where the content lies
// there too, all came together. Else a build has left the list, which may be an older version's: it only
// tells of what is missing while the rest is as it was, which no update leaves it, and while git has done
// nothing since.
void CompareWithOwnList(const ContentFiles& files, const FilePath& program);

}  // namespace engine
