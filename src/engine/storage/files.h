#pragma once

#include "engine/base/bytes.h"
#include "engine/base/date_time.h"

#include <filesystem>
#include <string>

namespace engine {

using FilePath = std::filesystem::path;

// Failures are `Error`s: a missing file, a missing folder (FileNotFound, DirectoryNotFound), no right
// (Access) and the rest (IO) are told apart by kind.

// A byte-order mark is dropped.
std::string ReadTextFile(const FilePath& path);
Bytes ReadBinaryFile(const FilePath& path);

bool FileExists(const FilePath& path);
bool FolderExists(const FilePath& path);
std::int64_t FileLength(const FilePath& path);
WallTime LastWriteTime(const FilePath& path);

// With all parents; fine when it exists.
void CreateFolder(const FilePath& path);
// Replaces the target in one step.
void RenameFileOver(const FilePath& from, const FilePath& to);
// A missing file is no error.
void DeleteFile(const FilePath& path);

// Replaces what is there. Neither safe against a crash nor against a full disk: see WriteFileAtomically.
void WriteFile(const FilePath& path, ByteSpan content);
inline void WriteFile(const FilePath& path, std::string_view text) {
    WriteFile(path, AsBytes(text));
}
// An I/O error when the file exists.
void WriteNewFile(const FilePath& path, ByteSpan content);

// `ToDevice` waits until the content would survive a power cut.
enum class FlushMode { ToDevice, ToSystem };
// Whatever happens, the file afterwards holds all of its old content or all of the new. Works through a
// temporary file beside it; should that one stay behind after a failure, `leftover` tells why.
void WriteFileAtomically(const FilePath& path, ByteSpan content, FlushMode flush = FlushMode::ToDevice,
                         std::string* leftover = nullptr);
inline void WriteFileAtomically(const FilePath& path, std::string_view text,
                                FlushMode flush = FlushMode::ToDevice, std::string* leftover = nullptr) {
    WriteFileAtomically(path, AsBytes(text), flush, leftover);
}

struct FileInfo {
    std::string name;
    std::int64_t length = 0;
};
// The files of a folder whose names match a pattern with * and ?, sorted by name.
std::vector<FileInfo> ListFiles(const FilePath& folder, std::string_view pattern = "*");
// Adds to the end of a file and hands it to the system at once.
void AppendToFile(const FilePath& path, std::string_view text);

}  // namespace engine
