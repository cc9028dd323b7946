/*
 * Reads, writes, lists and removes files through POSIX calls and std::filesystem, and turns error
 * codes into an Error with a kind. OpenFile holds a descriptor for one scope; functions that write
 * also close it by hand, so that a late failure is still thrown. WriteFileAtomically writes under
 * a fresh name beside the target, flushes if asked to, renames over the target and then flushes
 * the folder, while TemporaryFile removes the file if a step fails. DeleteUnfinishedFiles finds
 * what such writes left behind by the form of the name.
 */
#include "engine/storage/files.h"

#include "engine/base/error.h"
#include "engine/base/guid.h"
#include "engine/storage/unfinished_files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <system_error>
#include <utility>

namespace engine {
namespace {

// Shared by the writer of temporary files and by their clean-up, which must agree on the name.
constexpr const char* kUnfinished = ".tmp";

// ENOENT stands for a missing file as well as a missing folder, so the parent is looked up: for
// "a/b.txt" without "a" the answer is DirectoryNotFound. A bare file name has an empty parent,
// which means the current folder.
ErrorKind KindOf(int code, const FilePath& path) {
    std::error_code ignored;
    switch (code) {
        case ENOENT:
            return std::filesystem::exists(path.parent_path().empty() ? "." : path.parent_path(), ignored)
                       ? ErrorKind::FileNotFound
                       : ErrorKind::DirectoryNotFound;
        case ENOTDIR: return ErrorKind::DirectoryNotFound;
        case EACCES:
        case EPERM:
        case EROFS: return ErrorKind::Access;
        default: return ErrorKind::IO;
    }
}

// Takes the code as a value, because the calls made while the message is built may change errno.
[[noreturn]] void ThrowFileError(std::string_view doing, const FilePath& path, int code) {
    throw Error(KindOf(code, path), "Can't " + std::string(doing) + " '" + path.string() +
                                        "': " + std::generic_category().message(code) + ".");
}
void ThrowIfFailed(const std::error_code& error, std::string_view doing, const FilePath& path) {
    if (error) ThrowFileError(doing, path, error.value());
}

// An open file of the system; closed at the end of its scope.
class OpenFile {
public:
    // O_CLOEXEC keeps the descriptor from programs started later. The mode 0644 matters only when
    // the file is created. If opening fails, the constructor throws and nothing is left to close.
    OpenFile(const FilePath& path, int flags, std::string_view doing)
        : path_(path), id_(::open(path.c_str(), flags | O_CLOEXEC, 0644)) {
        if (id_ < 0) ThrowFileError(doing, path_, errno);
    }
    ~OpenFile() {
        if (id_ >= 0) ::close(id_);
    }
    OpenFile(const OpenFile&) = delete;
    OpenFile& operator=(const OpenFile&) = delete;

    // The system may take only a part: of 10 bytes it may write 4, and the next round offers the
    // other 6. An interrupted call has written nothing and is repeated.
    void Write(ByteSpan content) {
        while (!content.empty()) {
            const ssize_t written = ::write(id_, content.data(), content.size());
            if (written < 0 && errno == EINTR) continue;
            if (written < 0) ThrowFileError("write", path_, errno);
            content = content.subspan(static_cast<std::size_t>(written));
        }
    }
    template <class Buffer>
    Buffer ReadAll() {
        struct stat info {};
        // A folder can be opened for reading, so it is turned away here with a clear error.
        if (::fstat(id_, &info) == 0 && S_ISDIR(info.st_mode)) ThrowFileError("read", path_, EISDIR);
        Buffer content;
        // One more byte than expected, to notice the end without growing.
        content.resize(static_cast<std::size_t>(std::max<off_t>(info.st_size, 0)) + 1);
        // With 100 bytes in the file the buffer has 101: the first read usually brings 100, the
        // second 0, and that is the end.
        std::size_t length = 0;
        while (true) {
            const ssize_t count = ::read(id_, content.data() + length, content.size() - length);
            if (count < 0 && errno == EINTR) continue;
            if (count < 0) ThrowFileError("read", path_, errno);
            if (count == 0) break;
            length += static_cast<std::size_t>(count);
            // For files that have grown, or that report a size of 0. There must be room before
            // each read, as a read into no space returns 0 and would pass for the end.
            if (length == content.size()) content.resize(length * 2);
        }
        content.resize(length);
        return content;
    }
    void FlushToDevice() {
        if (::fsync(id_) != 0) ThrowFileError("flush", path_, errno);
    }
    // Some systems tell of a full disk only now.
    void Close() {
        // id_ is given up before the call, so the destructor doesn't close the number again, even
        // when this throws.
        if (::close(std::exchange(id_, -1)) != 0) ThrowFileError("close", path_, errno);
    }

private:
    FilePath path_;
    int id_;
};

// Makes a finished rename survive a power cut. Some file systems can't; the file is whole either way.
void FlushFolder(const FilePath& folder) {
    const int id = ::open(folder.empty() ? "." : folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (id < 0) return;
    ::fsync(id);
    ::close(id);
}

// Removes the file at the end of its scope, unless it has been given its final name.
class TemporaryFile {
public:
    TemporaryFile(FilePath path, std::string* leftover) : path_(std::move(path)), leftover_(leftover) {}
    // An empty path means that the file was renamed. A failed removal is only noted in `leftover`,
    // if there is one: an exception may already be on its way.
    ~TemporaryFile() {
        if (path_.empty() || ::unlink(path_.c_str()) == 0 || !leftover_) return;
        *leftover_ = std::generic_category().message(errno);
    }
    TemporaryFile(const TemporaryFile&) = delete;
    TemporaryFile& operator=(const TemporaryFile&) = delete;
    void RenameOver(const FilePath& target) {
        // Throws when the rename fails. The path is then still set, and the destructor removes the
        // file.
        RenameFileOver(path_, target);
        path_.clear();
    }

private:
    FilePath path_;
    std::string* leftover_;
};

// The pattern must fit the whole name. A star either stands for nothing or swallows one character
// and stays: with "*.txt" and "a.txt" it swallows the "a", then stands for nothing before ".txt".
bool Matches(std::string_view name, std::string_view pattern) {
    if (pattern.empty()) return name.empty();
    if (pattern.front() == '*')
        return Matches(name, pattern.substr(1)) || (!name.empty() && Matches(name.substr(1), pattern));
    return !name.empty() && (pattern.front() == '?' || pattern.front() == name.front()) &&
           Matches(name.substr(1), pattern.substr(1));
}

}  // namespace

std::string ReadTextFile(const FilePath& path) {
    auto text = OpenFile(path, O_RDONLY, "read").ReadAll<std::string>();
    if (text.starts_with("\xEF\xBB\xBF")) text.erase(0, 3);
    return text;
}

Bytes ReadBinaryFile(const FilePath& path) {
    return OpenFile(path, O_RDONLY, "read").ReadAll<Bytes>();
}

// Links are followed, so a link that leads nowhere doesn't exist. Whatever isn't a folder counts
// as a file; a failed look-up gives false.
bool FileExists(const FilePath& path) {
    std::error_code ignored;
    const auto status = std::filesystem::status(path, ignored);
    return std::filesystem::exists(status) && !std::filesystem::is_directory(status);
}
bool FolderExists(const FilePath& path) {
    std::error_code ignored;
    return std::filesystem::is_directory(path, ignored);
}

std::int64_t FileLength(const FilePath& path) {
    std::error_code error;
    const auto length = std::filesystem::file_size(path, error);
    ThrowIfFailed(error, "measure", path);
    return static_cast<std::int64_t>(length);
}

WallTime LastWriteTime(const FilePath& path) {
    std::error_code error;
    const auto time = std::filesystem::last_write_time(path, error);
    ThrowIfFailed(error, "read the time of", path);
    // The clock of the file system may count from another moment than the system clock, hence the
    // conversion.
    return std::chrono::time_point_cast<WallTime::duration>(std::chrono::file_clock::to_sys(time));
}

void CreateFolder(const FilePath& path) {
    std::error_code error;
    std::filesystem::create_directories(path, error);
    ThrowIfFailed(error, "create the folder", path);
}

// Both paths must be on the same file system; otherwise the rename fails. The error names the
// source.
void RenameFileOver(const FilePath& from, const FilePath& to) {
    if (::rename(from.c_str(), to.c_str()) != 0) ThrowFileError("rename", from, errno);
}

void DeleteFile(const FilePath& path) {
    if (::unlink(path.c_str()) != 0 && errno != ENOENT) ThrowFileError("delete", path, errno);
}

void WriteFile(const FilePath& path, ByteSpan content) {
    OpenFile file(path, O_WRONLY | O_CREAT | O_TRUNC, "write");
    file.Write(content);
    file.Close();
}

void WriteNewFile(const FilePath& path, ByteSpan content) {
    // O_EXCL makes the check and the creation one step: of two programs that try at once, only one
    // succeeds.
    OpenFile file(path, O_WRONLY | O_CREAT | O_EXCL, "create");
    file.Write(content);
    file.Close();
}

void WriteFileAtomically(const FilePath& path, ByteSpan content, FlushMode flush, std::string* leftover) {
    // A rename would replace the link by a file, and what it leads to would silently grow old.
    std::error_code ignored;
    // If the link leads nowhere, canonical gives an empty path, and the write goes to `path`
    // itself.
    const FilePath linked =
        std::filesystem::is_symlink(path, ignored) ? std::filesystem::canonical(path, ignored) : FilePath();
    const FilePath& target = linked.empty() ? path : linked;
    // Its own name each time: two programs that write at once don't share it.
    FilePath beside = target;
    // "save.json" becomes "save.json.", a new GUID and ".tmp". It stands in the target's folder,
    // so the rename stays within one file system.
    beside += "." + NewGuid() + kUnfinished;
    OpenFile file(beside, O_WRONLY | O_CREAT | O_EXCL, "create");
    // Made only after the file was created, so a failed creation removes nothing.
    TemporaryFile temporary(std::move(beside), leftover);
    file.Write(content);
    // The content must be on the device before the rename; otherwise a power cut could leave the
    // final name on an incomplete file. The folder comes last, since it holds the rename.
    if (flush == FlushMode::ToDevice) file.FlushToDevice();
    file.Close();
    temporary.RenameOver(target);
    if (flush == FlushMode::ToDevice) FlushFolder(target.parent_path());
}

void DeleteUnfinishedFiles(const FilePath& folder) {
    // One question mark for each character of a GUID, so that an ordinary "notes.tmp" doesn't
    // match.
    const std::string pattern = "*." + std::string(NewGuid().size(), '?') + kUnfinished;
    // Younger files may belong to a write still going on in another program, so they are left
    // alone.
    const auto latest = std::filesystem::file_time_type::clock::now() - std::chrono::hours(1);
    std::error_code failure;
    // Takes in all folders below. An error in the walk ends it without a word; one at a single
    // file only passes over that file.
    for (std::filesystem::recursive_directory_iterator at(folder, failure), end; !failure && at != end;
         at.increment(failure)) {
        std::error_code gone;
        if (at->is_regular_file(gone) && Matches(at->path().filename().string(), pattern) &&
            at->last_write_time(gone) < latest && !gone)
            std::filesystem::remove(at->path(), gone);
    }
}

std::vector<FileInfo> ListFiles(const FilePath& folder, std::string_view pattern) {
    std::error_code error;
    std::vector<FileInfo> files;
    std::filesystem::directory_iterator entries(folder, error);
    ThrowIfFailed(error, "list", folder);
    for (; entries != std::filesystem::directory_iterator(); entries.increment(error)) {
        std::error_code gone;  // a file may vanish meanwhile
        std::string name = entries->path().filename().string();
        if (!entries->is_regular_file(gone) || !Matches(name, pattern)) continue;
        const auto length = entries->file_size(gone);
        if (!gone) files.push_back({std::move(name), static_cast<std::int64_t>(length)});
    }
    // A failed increment also ends the loop, so without this check a partial list would look
    // complete.
    ThrowIfFailed(error, "list", folder);
    // The system gives the entries in no particular order.
    std::ranges::sort(files, {}, &FileInfo::name);
    return files;
}

void AppendToFile(const FilePath& path, std::string_view text) {
    // O_APPEND puts each write at the end as it is at that moment, even if another program has
    // added to the file meanwhile.
    OpenFile file(path, O_WRONLY | O_CREAT | O_APPEND, "write");
    file.Write(AsBytes(text));
    file.Close();
}

}  // namespace engine
