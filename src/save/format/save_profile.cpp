#include "save/format/save_profile.h"

#include "engine/base/error.h"
#include "engine/registry/register.h"

#include <algorithm>

namespace game {

REGISTER_TYPE(SaveProfile)
    .Field("distributionTag", &SaveProfile::distributionTag)
    .Field("releaseVersion", &SaveProfile::releaseVersion)
    .Field("schemaVersion", &SaveProfile::schemaVersion);

namespace {

bool IsTagCharacter(char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_' || c == '-';
}

}  // namespace

void SaveProfile::Validate() const {
    if (distributionTag.empty() || !std::ranges::all_of(distributionTag, IsTagCharacter))
        ThrowInvalidOperation("存档发行标记只能包含英文字母、数字、下划线和连字符，且不能为空。");
    if (releaseVersion <= 0 || schemaVersion <= 0)
        ThrowInvalidOperation("ReleaseVersion 和 SchemaVersion 必须为正整数。");
}

}  // namespace game
