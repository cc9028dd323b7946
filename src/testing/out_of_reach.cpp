#include "testing/out_of_reach.h"

#include "save/format/save_file_policy.h"

#include <filesystem>

namespace game {

namespace fs = std::filesystem;

OutOfReach::OutOfReach(std::string_view name) : file_(SaveFilePolicy::GetPath(name)) {
    fs::permissions(file_, fs::perms(0));
}

OutOfReach::~OutOfReach() {
    // It may have been set aside, beside earlier ones.
    for (const FileInfo& file : ListFiles(file_.parent_path(), file_.filename().string() + "*"))
        fs::permissions(file_.parent_path() / file.name, fs::perms(0600));
}

bool OutOfReach::IsKeptAside() const {
    return FileExists(file_.string() + ".damaged1");
}

}  // namespace game
