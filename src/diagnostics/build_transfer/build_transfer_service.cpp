// A build as text, and the doors through which texts come and go.

#include "diagnostics/build_transfer/build_code.h"
#include "diagnostics/build_transfer/build_steps.h"
#include "engine/base/text.h"
#include "engine/registry/records.h"
#include "save/save_manager.h"

namespace game {

using namespace build_transfer;

// Reading and writing a build both go through these tables, so a field that has no entry here is
// not carried in a build's text. The strings are what shared codes already contain: renaming one
// makes older codes lose that value.
REGISTER_TYPE(BuildTransferService::StoredTowerPersistenceData)
    .Field("entityID", &PersistenceData::entityID)
    .Field("persistentSnapshot", &PersistenceData::persistentSnapshot);
REGISTER_TYPE(BuildTransferService::PlacedUnitData)
    .Field("id", &PlacedUnitData::id)
    .Field("gridPos", &PlacedUnitData::gridPos)
    .Field("rotateTimes", &PlacedUnitData::rotateTimes)
    .Field("entityID", &PlacedUnitData::entityID)
    .Field("hasReward", &PlacedUnitData::hasReward)
    .Field("reward", &PlacedUnitData::reward)
    .Field("genePersistence", &PlacedUnitData::genePersistence)
    .Field("persistentSnapshot", &PlacedUnitData::persistentSnapshot);
REGISTER_TYPE(BuildTransferService::StoredUnitData)
    .Field("id", &StoredUnitData::id)
    .Field("rotateTimes", &StoredUnitData::rotateTimes)
    .Field("entityID", &StoredUnitData::entityID)
    .Field("fixedAssetCoinValue", &StoredUnitData::fixedAssetCoinValue)
    .Field("wasWarpPortalDestroyed", &StoredUnitData::wasWarpPortalDestroyed)
    .Field("warpPortalRepairCost", &StoredUnitData::warpPortalRepairCost)
    .Field("warpPortalRepairHp", &StoredUnitData::warpPortalRepairHp)
    .Field("hasReward", &StoredUnitData::hasReward)
    .Field("reward", &StoredUnitData::reward)
    .Field("towerPersistence", &StoredUnitData::towerPersistence)
    .Field("genePersistence", &StoredUnitData::genePersistence);
// The flags lacksUnitList and lacksOtherList have no entry because they describe how a text was
// written; ReadBuild sets them after the conversion.
REGISTER_TYPE(BuildTransferService::BuildData)
    .Field("buildFormatVersion", &BuildData::buildFormatVersion)
    .Field("basement", &BuildData::basement)
    .Field("attributeSourceFormatVersion", &BuildData::attributeSourceFormatVersion)
    .Field("weaponID", &BuildData::weaponID)
    .Field("currentRealCoin", &BuildData::currentRealCoin)
    .Field("currentVirtualCoin", &BuildData::currentVirtualCoin)
    .Field("currentEffectiveCoin", &BuildData::currentEffectiveCoin)
    .Field("skills", &BuildData::skills)
    .Field("skillRuntimeStates", &BuildData::skillRuntimeStates)
    .Field("tokenSystemEnabled", &BuildData::tokenSystemEnabled)
    .Field("ownedTokenTags", &BuildData::ownedTokenTags)
    .Field("unopenedChunks", &BuildData::unopenedChunks)
    .Field("obstacles", &BuildData::obstacles)
    .Field("towers", &BuildData::towers)
    .Field("genes", &BuildData::genes)
    .Field("storageItems", &BuildData::storageItems);

namespace {

constexpr int kIndent = 4;
// Each bad element of a list costs a failure and a warning: millions of them would stop the game for minutes.
constexpr std::size_t kLongestList = 4096, kMostListElements = 200'000;

// Adds up the elements of the arrays at every depth in one running total; an object's members are
// searched but not counted. For {"a":[0,0],"b":[[1]]} the total goes to 2, then 3, then 4.
void CountListElements(const JsonValue& json, std::size_t& total) {
    if (json.IsObject())
        for (const JsonMember& member : json.Members()) CountListElements(member.value, total);
    if (!json.IsArray()) return;
    total += json.Items().size();
    // Checked before going into the elements, so a list that is too long is refused without a
    // visit to them. A list of 4096 passes and one of 4097 doesn't; 48 full lists make 196608 and
    // pass, and a 49th makes 200704 and is refused.
    Require(json.Items().size() <= kLongestList && total <= kMostListElements, "构筑数据过大。");
    for (const JsonValue& item : json.Items()) CountListElements(item, total);
}

// Only a written null counts. A member that is absent gives false, so a short text that leaves
// lists out isn't taken for one that lacks them.
bool HasNull(const JsonValue& json, std::initializer_list<std::string_view> names) {
    return std::ranges::any_of(
        names, [&](std::string_view name) { return json.Find(name) && json.Find(name)->IsNull(); });
}

// None for the text "null". The parser limits the depth.
std::optional<BuildData> ReadBuild(std::string_view text) {
    Require(text.size() <= kLargestBuildJson, "构筑数据过大。");
    const JsonValue json = ParseJson(text);
    std::size_t elements = 0;
    // Has to come before the conversion to a record, which is where bad elements cost their time.
    CountListElements(json, elements);
    // The conversion starts from the text again; the parsed tree serves only for the count above
    // and the search for nulls below.
    auto build = RecordFromJson<BuildData>(SaveManager::NormalizeBuildJson(text, ValueTypeOf<BuildData>()));
    if (!build) return build;
    // A plain vector can't tell null from an empty list, so this is asked of the tree.
    build->lacksUnitList = HasNull(json, {"towers", "genes", "storageItems"});
    build->lacksOtherList = HasNull(json, {"skills", "unopenedChunks", "obstacles"});
    return build;
}

// The result is false in every case, so that callers can refuse in one return statement. The
// reason goes to the caller, if it gave a string, and the log line may say more.
bool RefuseImport(std::string* error, const std::string& reason, const std::string& logLine) {
    GameLog::LogError("BuildTransferService." + logLine);
    if (error) *error = reason;
    return false;
}

}  // namespace

// Chosen by the id at the moment of the call: after an id changes between tower and gene, the same
// unit gives its other record. Whatever isn't a tower counts as a gene.
PersistenceData& build_transfer::PersistenceOf(StoredUnitData& unit) {
    return SaveManager::IsTowerUnitId(unit.id) ? unit.towerPersistence : unit.genePersistence;
}

const PersistenceData& build_transfer::PersistenceOf(const StoredUnitData& unit) {
    return SaveManager::IsTowerUnitId(unit.id) ? unit.towerPersistence : unit.genePersistence;
}

// The error is emptied first, so it is empty after success even if the caller reuses its string.
// What the work wrote before it threw stays written.
bool build_transfer::TryRun(std::string& error, FunctionRef<void()> work) {
    error.clear();
    try {
        work();
        return true;
    } catch (...) {
        error = ToError(std::current_exception()).Message();
        return false;
    }
}

std::string BuildTransferService::ExportCurrentBuildToJson(bool prettyPrint) {
    return RecordToJson(ExportCurrentBuild(), prettyPrint ? kIndent : 0);
}

std::string BuildTransferService::ExportCurrentBuildToCode() {
    std::string code, error;
    // The assignment happens only once both export and encoding are through, so a failure in
    // either leaves the code empty.
    if (TryRun(error, [&] { code = EncodeCompressedCode(ExportCurrentBuildToJson()); }))
        GameLog::LogInfo("BuildTransferService: Build 导出成功 -> " + code);
    else
        GameLog::LogError("BuildTransferService.ExportCurrentBuildToCode: 导出失败 -> " + error);
    return code;
}

bool BuildTransferService::ImportBuildFromCode(std::string_view code, bool importSkills, std::string* error) {
    if (IsBlank(code)) return RefuseImport(error, "Build码为空", "ImportBuildFromCode: code 为空");
    std::string json, reason;
    if (!TryDecodeBuildCodeToJson(code, json, reason))
        return RefuseImport(error, reason, "ImportBuildFromCode: 解码失败 -> " + reason);
    // From here on a code and a plain JSON take the same path, with the same limits and refusals.
    return ImportBuildFromJson(json, importSkills, error);
}

bool BuildTransferService::ImportBuildFromJson(std::string_view json, bool importSkills, std::string* error) {
    if (IsBlank(json)) return RefuseImport(error, "BuildData Json为空", "ImportBuildFromJson: json 为空");
    try {
        std::optional<BuildData> build = ReadBuild(json);
        if (!build) return RefuseImport(error, "BuildData Json解析结果为空", "ImportBuildFromJson: 解析失败");
        // Works on the record and must precede ApplyBuild, which takes the build over by move.
        PopulateOwnedTokenTagsFromSkills(*build);
        ApplyBuild(*std::move(build), importSkills);
    } catch (...) {
        const std::exception_ptr failure = std::current_exception();
        // The caller gets the short message, the log the longer description of the same exception.
        return RefuseImport(error, ToError(failure).Message(),
                            "ImportBuildFromJson: 导入失败 -> " + DescribeFailure(failure));
    }
    if (error) error->clear();
    return true;
}

bool BuildTransferService::TryDecodeBuildCodeToJson(std::string_view code, std::string& json,
                                                    std::string& error) {
    json.clear();
    return TryRun(error, [&] {
        Require(!IsBlank(code), "Build码为空");
        json = DecodeBuildCode(code);
    });
}

bool BuildTransferService::TryDecodeBuildCodeToData(std::string_view code, std::optional<BuildData>& data,
                                                    std::string& error) {
    data.reset();
    std::string json;
    // The second TryRun empties the error again, but it runs only after the decoding succeeded, so
    // a decoding error reaches the caller.
    return TryDecodeBuildCodeToJson(code, json, error) && TryRun(error, [&] {
               data = ReadBuild(json);
               // The text "null" gives no record and throws nothing; this turns it into a failure.
               Require(data.has_value(), "Build码解析结果为空");
           });
}

bool BuildTransferService::TryDecodeBuildCodeToPrettyJson(std::string_view code, std::string& json,
                                                          std::string& error) {
    json.clear();
    std::optional<BuildData> data;
    if (!TryDecodeBuildCodeToData(code, data, error)) return false;
    // The text is written anew from the record, so it shows what was understood: unknown members
    // and dropped elements are missing. If that writing throws, the decoded text is given as it
    // stands, and its success empties the error.
    return TryRun(error, [&] { json = RecordToJson(*data, kIndent); }) ||
           TryDecodeBuildCodeToJson(code, json, error);
}

bool BuildTransferService::TryParseBuildDataJson(std::string_view json, std::optional<BuildData>& data,
                                                 std::string& error) {
    data.reset();
    return TryRun(error, [&] {
        Require(!IsBlank(json), "BuildData Json为空");
        // When ReadBuild throws, nothing is assigned, and the data stays empty from the reset
        // above.
        data = ReadBuild(json);
        Require(data.has_value(), "BuildData Json解析结果为空");
    });
}

}  // namespace game
