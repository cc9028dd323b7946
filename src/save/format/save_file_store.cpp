/*
 * Keeps save files and their numbered backups on disk. A write replaces the file in one step and
 * then raises Written, while a backup passes the older copies on before it takes a new one. The
 * backups lie beside the file under names made from its own, so the functions here need only the
 * path of the save itself.
 */
#include "save/format/save_file_store.h"

#include "engine/base/error.h"
#include "engine/storage/set_aside.h"
#include "save/format/save_file_policy.h"

namespace game {
namespace {

// The suffix follows the whole name: mainsave.json has mainsave.json.bak1 as its newest backup.
FilePath BackupPath(const FilePath& path, int number) {
    FilePath backup = path;
    backup += ".bak" + std::to_string(number);
    return backup;
}

// A crash meanwhile leaves each backup whole.
void CopyWhole(const FilePath& from, const FilePath& to) {
    WriteFileAtomically(to, ReadBinaryFile(from), FlushMode::ToSystem);
}

}  // namespace

Event<const FilePath&> SaveFileStore::Written;

void SaveFileStore::Write(const FilePath& path, std::string_view text, Warning warning) {
    CreateFolder(path.parent_path());
    // Whoever put a folder there would otherwise keep the game from ever saving.
    if (FolderExists(path)) SetDamagedAside(path);
    // Names a temporary file that stayed behind. That is only worth a warning; the error of the
    // write itself still goes to the caller.
    std::string leftover;
    try {
        WriteFileAtomically(path, text, FlushMode::ToDevice, &leftover);
    } catch (...) {
        if (!leftover.empty()) warning("存档临时文件清理失败：" + leftover);
        throw;
    }
    // A failed write has left by now, so listeners hear only of files that were replaced.
    Written.Raise(path);
}

bool SaveFileStore::IsOutOfReach(const FilePath& path) {
    if (!FileExists(path)) return false;
    try {
        // Reads the whole file, because its being there doesn't show that its bytes can be read.
        ReadBinaryFile(path);
        return false;
    } catch (const Error&) {
        return true;
    }
}

void SaveFileStore::Backup(const FilePath& path, Warning warning) {
    try {
        if (!FileExists(path)) throw Error(ErrorKind::FileNotFound, "主存档不存在。");
        // One on a bad sector would otherwise be the last that was ever made.
        for (int number = SaveFilePolicy::BackupCount; number > 1; --number)
            if (const FilePath newer = BackupPath(path, number - 1);
                FileExists(newer) && !IsOutOfReach(newer))
                CopyWhole(newer, BackupPath(path, number));
        // Comes last: 2 has gone to 3 and 1 to 2, so overwriting 1 loses nothing but the oldest
        // copy.
        CopyWhole(path, BackupPath(path, 1));
    } catch (const Error& error) {
        // Other kinds of errors aren't softened to a warning.
        if (!error.Is(ErrorKind::IO) && !error.Is(ErrorKind::Access)) throw;
        warning("开局主存档备份失败：" + error.Message());
    }
}

std::vector<FilePath> SaveFileStore::ListBackups(const FilePath& path) {
    std::vector<FilePath> backups;
    for (int number = 1; number <= SaveFilePolicy::BackupCount; ++number)
        if (FilePath backup = BackupPath(path, number); FileExists(backup)) backups.push_back(backup);
    // Gaps are skipped, so with only 1 and 3 there, the second path is backup 3.
    return backups;
}

FilePath SaveFileStore::SetDamagedAside(const FilePath& path) {
    const FilePath aside = FreePathAside(path);
    RenameFileOver(path, aside);
    return aside;
}

FilePath SaveFileStore::CopyDamagedAside(const FilePath& path) {
    const FilePath aside = FreePathAside(path);
    CopyWhole(path, aside);
    return aside;
}

void SaveFileStore::SetBackupsAside(const FilePath& path) {
    for (const FilePath& backup : ListBackups(path)) SetDamagedAside(backup);
}

void SaveFileStore::DeleteFamily(const FilePath& path) {
    // A folder in the place of the save is left alone, but the backups still go.
    if (!FolderExists(path)) DeleteFile(path);
    DeleteBackups(path);
}

void SaveFileStore::DeleteBackups(const FilePath& path) {
    for (int number = 1; number <= SaveFilePolicy::BackupCount; ++number)
        DeleteFile(BackupPath(path, number));
}

}  // namespace game
