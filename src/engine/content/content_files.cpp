#include "engine/content/content_files.h"

#include "engine/base/log.h"

#include <system_error>

namespace engine {
namespace {

namespace fs = std::filesystem;

std::vector<FilePath> FindContentFolders() {
    std::error_code failure;
    const FilePath program = fs::read_symlink("/proc/self/exe", failure).parent_path();
    if (!failure && fs::is_directory(program / "content", failure)) return {program / "content"};
    const FilePath source = GAME_SOURCE_FOLDER;
    return {source / "content", source / "build" / "assets"};
}

std::unique_ptr<const ContentFiles>& Current() {
    static std::unique_ptr<const ContentFiles> files;
    return files;
}

}  // namespace

ContentFiles::ContentFiles(const std::vector<FilePath>& folders) {
    for (const FilePath& folder : folders) AddFolder(folder);
}

void ContentFiles::AddFolder(const FilePath& folder) {
    std::error_code failure;
    if (!fs::is_directory(folder, failure)) return;
    for (fs::recursive_directory_iterator at(folder, failure), end; at != end; at.increment(failure)) {
        if (failure) break;
        if (!at->is_regular_file(failure)) continue;
        const FilePath inside = at->path().lexically_relative(folder);
        std::string extension = inside.extension().string();
        if (extension.empty()) continue;
        extension.erase(0, 1);
        std::string path = FilePath(inside).replace_extension().generic_string();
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
    for (auto at = files_.lower_bound(start); at != files_.end() && at->first.starts_with(start); ++at)
        if (const auto file = at->second.find(extension); file != at->second.end())
            found.push_back(&file->second);
    return found;
}

const ContentFiles& GameContent() {
    if (!Current()) SetContentFolders(FindContentFolders());
    return *Current();
}

void SetContentFolders(const std::vector<FilePath>& folders) {
    Current() = std::make_unique<const ContentFiles>(folders);
}

}  // namespace engine
