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
        if (IsContentName(name)) sums[name] = words[1];
    }
    return sums;
}

const ContentFile* Find(const ContentFiles& files, const std::string& name) {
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

void ReadChanged(const ContentFile& file) {
    try {
        ReadWholeFile(file);
    } catch (const Error& failure) {
        AddContentFault(failure.Message(), ReachOfContent(file.path));
    }
}

}  // namespace

void CompareWithList(const ContentFiles& files, const FilePath& list) {
    if (!FileExists(list)) return;
    Sums sums;
    try {
        sums = ReadList(list);
    } catch (const Error& failure) {
        LogWarning("The list of the game's files can't be read: " + failure.Message());
    }
    std::vector<const ContentFile*> changed;
    for (const auto& [name, sum] : sums) {
        const ContentFile* file = Find(files, name);
        if (!file)
            AddContentFault(name + ": the file is missing", ReachOfContent(name));
        else if (!IsAsListed(*file, sum))
            changed.push_back(file);
    }
    // A player's own.
    for (const ContentFile* file : files.FindBelow("", "json"))
        if (!sums.contains(file->Name()) && ReachOfContent(file->path) == FaultReach::Play)
            changed.push_back(file);
    for (const ContentFile* file : changed) ReadChanged(*file);
}

}  // namespace engine
