#pragma once

#include "engine/storage/files.h"

#include <map>
#include <string>
#include <string_view>
#include <vector>

namespace engine {

// One file that ships with the game. Its path has no extension: "SO/Towers/T_Pistol".
struct ContentFile {
    std::string path;
    // Without the dot, "json".
    std::string extension;
    FilePath file;

    // "SO/Towers/T_Pistol.json", for messages.
    std::string Name() const { return path + "." + extension; }
};

// The index of all shipped files. Paths are often joined from stored ids, so they are looked up here and
// never reach the file system.
class ContentFiles {
public:
    // Where two folders hold the same file, the first one's counts. Missing folders are left out.
    explicit ContentFiles(const std::vector<FilePath>& folders);

    // Null when there is none.
    const ContentFile* TryFind(std::string_view path, std::string_view extension) const;
    // Of a folder and all below it, by path, byte-wise. An empty folder name means everything.
    std::vector<const ContentFile*> FindBelow(std::string_view folder, std::string_view extension) const;

private:
    void AddFolder(const FilePath& folder);
    // By path, then extension.
    std::map<std::string, std::map<std::string, ContentFile, std::less<>>, std::less<>> files_;
};

// Where a program's content lies: in the folder "content" beside it, or else in a source tree's "content" and
// "build/assets". That is the tree whose build/PRESET holds the program, or the working folder. No path is
// compiled in, so that a tree can be moved. When there is none, the error names every place.
std::vector<FilePath> FindContentFolders(const FilePath& program, const FilePath& workingFolder);

// The game's own content. Indexed on first use.
const ContentFiles& GameContent();
// Instead of those folders, for a start option or a test. Assets already loaded stay.
void SetContentFolders(const std::vector<FilePath>& folders);

}  // namespace engine
