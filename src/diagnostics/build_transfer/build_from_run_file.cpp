// The board of a saved run as a build, without loading the run.

#include "diagnostics/build_transfer/build_steps.h"
#include "economy/storage_box_controller.h"
#include "engine/base/text.h"
#include "engine/registry/records.h"
#include "save/run_file_conversion.h"
#include "save/save_manager.h"

namespace game {

using namespace build_transfer;

namespace {

// These must be in the file and have a value. CurrentWeaponID, TokenSystemEnabled and
// OwnedTokenTags are read as well but aren't listed, because a default stands in for each of them.
constexpr std::string_view kFormatKey = "RunAttributeSourceFormatVersion";
constexpr std::string_view kRequiredKeys[] = {kFormatKey,           "Towers",         "Genes",
                                              "StorageItems",       "Coin",           "Skills_List",
                                              "SkillRuntimeStates", "UnopenedChunks", "ObstacleSaveData",
                                              "BasementSaveData"};

// The values of a file by key, each still in its box {"v": …}.
class SaveValueBoxes {
public:
    // Needs an envelope whose entries are present; the caller checks that. A null entry, an empty
    // key or a key seen before throws, as emplace reports false for the second "Coin". A null
    // value is kept as empty text, which is accepted for an optional key but fails the check for
    // the required ones below.
    explicit SaveValueBoxes(const SaveFileWrapper& envelope) {
        for (const std::optional<SaveEntry>& entry : *envelope.entries)
            Require(
                entry && !entry->key.empty() && boxes_.emplace(entry->key, entry->value.value_or("")).second,
                "存档包含缺失或重复的字段。");
        for (const std::string_view key : kRequiredKeys) {
            const auto box = boxes_.find(key);
            Require(box != boxes_.end(), "存档缺少版本、基地、单位集合或本局状态条目。");
            Require(!box->second.empty(), "存档必需条目重复或为空。");
        }
    }

    // Gives nothing if the key is absent, its text is empty or the box has no "v", so each caller
    // decides what that means. From {"v": 5} an integer read gives 5. The text is parsed here and
    // not in the constructor, so keys that nobody asks for cost no parsing.
    template <class T>
    std::optional<T> ReadSaveBox(std::string_view key) const {
        std::optional<T> value;
        const auto box = boxes_.find(key);
        if (box == boxes_.end() || box->second.empty()) return value;
        const JsonValue json = ParseJson(box->second);
        if (const JsonValue* inside = json.Find("v")) ReadRecord(value, *inside);
        return value;
    }

    // For lists where "not there" and "empty" mean the same.
    template <class T>
    std::vector<T> ReadList(std::string_view key) const {
        return ReadSaveBox<std::vector<T>>(key).value_or(std::vector<T>());
    }

    // Here the two differ: an empty list is a board without such units and passes, while a list
    // that can't be found throws. Each unit must have an ID, since the later steps tell towers
    // from genes by it.
    template <class Unit>
    std::vector<Unit> ReadUnits(std::string_view key) const {
        auto units = ReadSaveBox<std::vector<Unit>>(key);
        Require(units.has_value(), "存档缺少单位集合。");
        for (const Unit& unit : *units) Require(!unit.id.empty(), "存档包含空单位或缺失内容ID。");
        return *std::move(units);
    }

private:
    std::map<std::string, std::string, std::less<>> boxes_;
};

// An ID for which no value can be resolved counts as 0, which the import takes as "leave the
// item's own value alone".
std::int32_t ResolveStoredFixedAssetCoinValue(const std::string& id) {
    std::int32_t value = 0;
    return StorageBoxController::TryResolveFixedAssetCoinValue(id, value) ? value : 0;
}

void CopyOwnedTokenTags(const SaveValueBoxes& file, BuildData& build) {
    for (const EItemTag tag : file.ReadList<EItemTag>("OwnedTokenTags"))
        AddUniqueOwnedTokenTag(build.ownedTokenTags, tag);
}

void CopySaveTowersToBuild(const SaveValueBoxes& file, BuildData& build) {
    for (const TowerSaveData& tower : file.ReadUnits<TowerSaveData>("Towers")) AddSavedUnit(build, tower);
}

void CopySaveGenesToBuild(const SaveValueBoxes& file, BuildData& build) {
    for (const GeneSaveData& gene : file.ReadUnits<GeneSaveData>("Genes")) AddSavedUnit(build, gene);
}

// The file doesn't say what a stored item is worth as an asset; the content does.
void CopySaveStorageItemsToBuild(const SaveValueBoxes& file, BuildData& build) {
    for (const StorageItemSaveData& item : file.ReadUnits<StorageItemSaveData>("StorageItems"))
        AddSavedUnit(build, item, ResolveStoredFixedAssetCoinValue(item.id));
}

// Fills the build field by field in the form that the export gives it, with both format numbers
// set to the current ones. Any bad entry throws, so no half-read build gets out.
BuildData BuildDataFromSaveEnvelope(const SaveFileWrapper& envelope) {
    const SaveValueBoxes file(envelope);
    // Comes before the other reads, so a run in another attribute format is turned down before its
    // units are interpreted. An unreadable version compares unequal to the number and is turned
    // down as well.
    Require(file.ReadSaveBox<std::int32_t>(kFormatKey) ==
                BuildTransferService::CurrentAttributeSourceFormatVersion,
            "旧版局内存档不能转换为当前构筑，请重新保存当前局。");
    BuildData build;
    build.buildFormatVersion = BuildTransferService::CurrentBuildFormatVersion;
    build.attributeSourceFormatVersion = BuildTransferService::CurrentAttributeSourceFormatVersion;
    build.basement = file.ReadSaveBox<BasementSaveData>("BasementSaveData");
    // A file without a weapon gets "Gun", one without a token flag counts as switched on.
    build.weaponID = file.ReadSaveBox<std::string>("CurrentWeaponID").value_or("Gun");
    build.currentRealCoin = file.ReadSaveBox<std::int32_t>("Coin").value_or(0);
    build.skills = file.ReadList<StringIntPair>("Skills_List");
    build.skillRuntimeStates = file.ReadSaveBox<std::vector<StringIntPair>>("SkillRuntimeStates");
    build.tokenSystemEnabled = file.ReadSaveBox<bool>("TokenSystemEnabled").value_or(true);
    build.unopenedChunks = file.ReadList<Vector2>("UnopenedChunks");
    build.obstacles = file.ReadList<ObstacleSaveData>("ObstacleSaveData");
    CopyOwnedTokenTags(file, build);
    CopySaveTowersToBuild(file, build);
    CopySaveGenesToBuild(file, build);
    CopySaveStorageItemsToBuild(file, build);
    // Runs once the skills and the file's own tags are in the build, since it works from both. The
    // check of the snapshots comes last, when all units have been added.
    PopulateOwnedTokenTagsFromSkills(build);
    ValidateBuildAttributeSnapshots(build);
    return build;
}

}  // namespace

// The result is emptied first and assigned in the last step, so after a failure it is empty and
// never holds the build of an earlier call.
bool BuildTransferService::TryLoadBuildDataFromSaveFile(const FilePath& path, std::optional<BuildData>& data,
                                                        std::string& error) {
    data.reset();
    return TryRun(error, [&] {
        Require(!IsBlank(path.string()), "存档路径为空");
        Require(FileExists(path), "存档文件不存在: " + path.string());
        const SaveFileWrapper envelope =
            SaveManager::ParseFileEnvelope(PrepareRunFileForBuild(ReadTextFile(path)));
        // The conversion reads through this optional without asking again, so the check has to
        // stand before it.
        Require(envelope.entries && !envelope.entries->empty(), "存档内容为空");
        data = BuildDataFromSaveEnvelope(envelope);
    });
}

}  // namespace game
