#include "testing/out_of_reach.h"

#include "engine/storage/persistent_directory.h"
#include "save/format/save_file_policy.h"

#include <sys/fsuid.h>
#include <unistd.h>

#include <filesystem>

namespace game {

namespace fs = std::filesystem;

OutOfReach::OutOfReach(std::string_view name) : file_(SaveFilePolicy::GetPath(name)) {
    for (const FilePath& folder :
         {PersistentDirectory(), PersistentDirectory() / "Saves", file_.parent_path()})
        fs::permissions(folder, fs::perms(0777));
    fs::permissions(file_, fs::perms(0));
    setfsuid(65534);
}

OutOfReach::~OutOfReach() {
    setfsuid(geteuid());
    for (const char* end : {"", ".damaged1"})
        if (FileExists(file_.string() + end)) fs::permissions(file_.string() + end, fs::perms(0600));
}

bool OutOfReach::IsKeptAside() const {
    return FileExists(file_.string() + ".damaged1");
}

}  // namespace game
