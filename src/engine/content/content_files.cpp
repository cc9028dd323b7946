/*
 * Finds the folders that hold the game's content, indexes their files and keeps the index the game
 * works with. GameContent builds it on first use from the program's place and the working folder;
 * SetContentFolders puts another in its stead. That ends the old index with its ContentFile
 * entries, so pointers from TryFind and FindBelow must not outlive it. ContentFolderChanges lets
 * their holders notice.
 */
#include "engine/content/content_files.h"

#include "engine/base/error.h"
#include "engine/base/log.h"
#include "engine/content/content_faults.h"
#include "engine/content/content_folder_changes.h"
#include "engine/content/content_name.h"

#include <algorithm>
#include <system_error>

namespace engine {
namespace {

namespace fs = std::filesystem;

int changes = 0;

std::unique_ptr<const ContentFiles>& Current() {
    static std::unique_ptr<const ContentFiles> files;
    return files;
}

}  // namespace

std::vector<FilePath> FindContentFolders(const FilePath& program, const FilePath& workingFolder) {
    std::error_code failure;
    const FilePath beside = program.parent_path() / "content";
    if (fs::is_directory(beside, failure)) return {beside};
    std::string looked = beside.string();
    // For "tree/build/release/game" the three steps up give "tree". "build/assets" is returned
    // unchecked, as AddFolder passes over a folder that isn't there.
    for (const FilePath& tree : {program.parent_path().parent_path().parent_path(), workingFolder}) {
        if (fs::is_directory(tree / "content", failure)) return {tree / "content", tree / "build" / "assets"};
        looked += ", " + (tree / "content").string();
    }
    throw Error(ErrorKind::DirectoryNotFound, "The game's content is in none of these folders: " + looked);
}

bool IsContentName(const FilePath& inside) {
    const bool isHidden =
        std::ranges::any_of(inside, [](const FilePath& part) { return part.native().starts_with('.'); });
    return !isHidden && inside.has_extension();
}

ContentFiles::ContentFiles(const std::vector<FilePath>& folders) {
    for (const FilePath& folder : folders) AddFolder(folder);
}

void ContentFiles::AddFolder(const FilePath& folder) {
    std::error_code failure;
    if (!fs::is_directory(folder, failure)) return;
    // With an error code nothing throws here. A failed step turns the iterator into the end, so
    // the loop stops, what was found stays indexed, and the warning below tells of the rest.
    for (fs::recursive_directory_iterator at(folder, failure), end; at != end; at.increment(failure)) {
        if (failure) break;
        if (!at->is_regular_file(failure)) continue;
        const FilePath inside = at->path().lexically_relative(folder);
        if (!IsContentName(inside)) continue;
        const std::string extension = inside.extension().string().substr(1);
        std::string path = FilePath(inside).replace_extension().generic_string();
        // try_emplace leaves an entry that is there already, which is how the earlier folder wins.
        files_[path].try_emplace(extension, ContentFile{path, extension, at->path()});
    }
    if (failure) LogWarning("The folder " + folder.string() + " can't be read whole: " + failure.message());
}

const ContentFile* ContentFiles::TryFind(std::string_view path, std::string_view extension) const {
    const auto found = files_.find(path);
    if (found == files_.end()) return nullptr;
    const auto file = found->second.find(extension);
    return file == found->second.end() ? nullptr : &file->second;
}

std::vector<const ContentFile*> ContentFiles::FindBelow(std::string_view folder,
                                                        std::string_view extension) const {
    std::string start(folder);
    if (!start.empty() && !start.ends_with('/')) start += '/';
    std::vector<const ContentFile*> found;
    // The map is sorted, so all paths with this start lie in one row. The slash added above keeps
    // "SO/SoupsToo/X" out of "SO/Soups".
    for (auto at = files_.lower_bound(start); at != files_.end() && at->first.starts_with(start); ++at)
        if (const auto file = at->second.find(extension); file != at->second.end())
            found.push_back(&file->second);
    return found;
}

const ContentFiles& GameContent() {
    if (!Current()) {
        std::error_code failure;
        SetContentFolders(
            FindContentFolders(fs::read_symlink("/proc/self/exe", failure), fs::current_path(failure)));
    }
    return *Current();
}

void SetContentFolders(const std::vector<FilePath>& folders) {
    // The new index is complete before the old one goes: if building it throws, the old index, the
    // count and the faults stay as they were.
    Current() = std::make_unique<const ContentFiles>(folders);
    ++changes;
    ForgetContentFaults();
}

int ContentFolderChanges() {
    return changes;
}

}  // namespace engine
