/*
 * Compares the indexed content with a list of git sums and turns the differences into content
 * faults. ReadList gives names and sums, Compare sorts out what is missing and what has changed,
 * and Tell records the first and reads the second whole. A changed file that reads well is no
 * fault. The two entry points differ in when they use the list and how far they go by what it
 * misses.
 */
#include "engine/content/content_list.h"

#include "engine/base/error.h"
#include "engine/base/git_sum.h"
#include "engine/base/log.h"
#include "engine/base/text.h"
#include "engine/content/content_check.h"
#include "engine/content/content_faults.h"
#include "engine/content/content_name.h"

#include <map>

namespace engine {
namespace {

constexpr std::string_view kFolder = "content/";
constexpr const char* kOwnList = "content.list";

// By path with extension: "SO/Towers/T_Pistol.json".
using Sums = std::map<std::string, std::string, std::less<>>;

// "100644 e4067d43702b9dce1e23e21fd9e44f5f7bab56c9 0	content/SaveProfile.json"
Sums ReadList(const FilePath& list) {
    Sums sums;
    for (const std::string& line : Split(ReadTextFile(list), "\n")) {
        const std::size_t tab = line.find('\t');
        const std::vector<std::string> words = Split(line.substr(0, tab), " ");
        // Links and other projects within this one have other modes.
        if (tab == line.npos || words.size() != 3 || !words[0].starts_with("100") ||
            line.compare(tab + 1, kFolder.size(), kFolder) != 0)
            continue;
        const std::string name = line.substr(tab + 1 + kFolder.size());
        // If a name is listed twice, the later sum counts.
        if (IsContentName(name)) sums[name] = words[1];
    }
    return sums;
}

const ContentFile* Find(const ContentFiles& files, const std::string& name) {
    // The last dot parts the name, as in the index: "SO/A.b.json" is path "SO/A.b" with extension
    // "json".
    const std::size_t dot = name.rfind('.');
    return dot == name.npos ? nullptr : files.TryFind(name.substr(0, dot), name.substr(dot + 1));
}

bool IsAsListed(const ContentFile& file, const std::string& sum) {
    try {
        return GitSumHex(ReadBinaryFile(file.file)) == sum;
    } catch (const Error&) {
        // Whoever reads it whole says what is wrong with it.
        return false;
    }
}

// Stops engine errors alone; any other exception goes on to the caller.
void ReadChanged(const ContentFile& file) {
    try {
        ReadWholeFile(file);
    } catch (const Error& failure) {
        AddContentFault(failure.Message(), ReachOfContent(file.path));
    }
}

struct Difference {
    std::vector<std::string> missing;
    // A player's own are among them.
    std::vector<const ContentFile*> changed;
};

// With an unreadable list the sums stay empty: nothing is missing then, and the JSON files that
// reach the play are all read whole. The pointers in the result belong to the index and last no
// longer than it.
Difference Compare(const ContentFiles& files, const FilePath& list) {
    Sums sums;
    try {
        sums = ReadList(list);
    } catch (const Error& failure) {
        LogWarning("The list of the game's files can't be read: " + failure.Message());
    }
    Difference found;
    for (const auto& [name, sum] : sums) {
        const ContentFile* file = Find(files, name);
        if (!file)
            found.missing.push_back(name);
        else if (!IsAsListed(*file, sum))
            found.changed.push_back(file);
    }
    // Listed files of any extension were compared above. Of the unlisted, the JSON files that
    // reach the play are added; an unlisted text or picture is passed over.
    for (const ContentFile* file : files.FindBelow("", "json"))
        if (!sums.contains(file->Name()) && ReachOfContent(file->path) == FaultReach::Play)
            found.changed.push_back(file);
    return found;
}

void Tell(const Difference& found) {
    for (const std::string& name : found.missing)
        AddContentFault(name + ": the file is missing", ReachOfContent(name));
    for (const ContentFile* file : found.changed) ReadChanged(*file);
}

// In a work tree that shares another's repository nobody can tell.
bool HasGitWorkedSince(const FilePath& project, const FilePath& list) {
    const FilePath git = project / ".git";
    return FileExists(git) ||
           (FileExists(git / "index") && LastWriteTime(git / "index") > LastWriteTime(list));
}

}  // namespace

void CompareWithList(const ContentFiles& files, const FilePath& list) {
    if (FileExists(list)) Tell(Compare(files, list));
}

void CompareWithOwnList(const ContentFiles& files, const FilePath& program) {
    const FilePath folder = program.parent_path(), list = folder / kOwnList;
    std::error_code failure;
    if (std::filesystem::is_directory(folder / kFolder, failure)) return CompareWithList(files, list);
    // From "tree/build/release/game" the project is "tree".
    if (!FileExists(list) || HasGitWorkedSince(folder.parent_path().parent_path(), list)) return;
    Difference found = Compare(files, list);
    // One changed or added file is enough to suggest an update, which may also have taken the
    // missing ones away. The changed ones are still read.
    if (!found.changed.empty()) found.missing.clear();
    Tell(found);
}

}  // namespace engine
