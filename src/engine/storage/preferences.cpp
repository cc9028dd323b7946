#include "engine/storage/preferences.h"

#include "engine/base/json.h"
#include "engine/base/log.h"
#include "engine/storage/persistent_directory.h"

#include <unistd.h>

#include <cmath>
#include <memory>

namespace engine {
namespace {

constexpr const char* kFileName = "preferences.json";
constexpr const char* kContext = "Preferences";

template <class T, class Values>
T GetOr(const Values& values, std::string_view key, T fallback) {
    const auto* value = values.Find(key);
    const T* typed = value ? std::get_if<T>(value) : nullptr;
    return typed ? *typed : fallback;
}

}  // namespace

Preferences::Preferences(FilePath file) : file_(std::move(file)) {
    try {
        if (FileExists(file_) || FolderExists(file_)) values_ = stored_ = Read(file_);
    } catch (...) {
        const std::string reason = ToError(std::current_exception()).Message();
        FilePath aside = file_;
        aside += ".damaged";
        std::error_code ignored;
        std::filesystem::rename(file_, aside, ignored);
        LogWarning("The settings can't be read and start anew; the old file is kept as '" + aside.string() +
                       "'. " + reason,
                   kContext);
    }
}

Preferences::~Preferences() {
    if (FolderExists(file_.parent_path())) Flush();
}

Preferences& Preferences::Shared() {
    static std::unique_ptr<Preferences> shared;
    static FilePath folder;
    if (shared && IsPersistentDirectory(folder)) return *shared;
    folder = PersistentDirectory();
    const FilePath file = folder / kFileName;
    if (!shared || shared->file_ != file) {
        shared.reset();  // writes its rest first
        shared = std::make_unique<Preferences>(file);
    }
    return *shared;
}

Preferences::Values Preferences::Read(const FilePath& file) {
    const JsonValue root = ParseJson(ReadTextFile(file));
    Values values;
    for (const auto& [name, value] : root.Members()) {
        if (value.IsText())
            values[name] = value.AsText();
        else if (value.IsInteger())
            values[name] = value.AsInt32();
        else
            values[name] = value.AsFloat();
    }
    return values;
}

// Of what a second game has stored meanwhile, only what was changed here is replaced.
void Preferences::TakeChangesOfOthers() {
    try {
        if (!FileExists(file_)) return;
        Values merged = Read(file_);
        for (const auto& [key, value] : stored_)
            if (!values_.Contains(key)) merged.Remove(key);
        for (const auto& [key, value] : values_) {
            const Value* stored = stored_.Find(key);
            if (!stored || *stored != value) merged.InsertOrAssign(key, value);
        }
        values_ = std::move(merged);
    } catch (const Error&) {
        // Damaged meanwhile: it is replaced whole.
    }
}

bool Preferences::Has(std::string_view key) const {
    return values_.Contains(key);
}
std::int32_t Preferences::GetInt(std::string_view key, std::int32_t fallback) const {
    return GetOr(values_, key, fallback);
}
float Preferences::GetFloat(std::string_view key, float fallback) const {
    return GetOr(values_, key, fallback);
}
std::string Preferences::GetText(std::string_view key, std::string_view fallback) const {
    return GetOr(values_, key, std::string(fallback));
}

void Preferences::SetInt(std::string_view key, std::int32_t value) {
    Set(key, value);
}
void Preferences::SetFloat(std::string_view key, float value) {
    if (!std::isfinite(value)) ThrowArgument("A setting must be a finite number.", std::string(key));
    Set(key, value);
}
void Preferences::SetText(std::string_view key, std::string_view value) {
    Set(key, std::string(value));
}

void Preferences::Set(std::string_view key, Value value) {
    const Value* existing = values_.Find(key);
    if (existing && *existing == value) return;
    values_.InsertOrAssign(std::string(key), std::move(value));
    changed_ = true;
}

void Preferences::Delete(std::string_view key) {
    changed_ |= values_.Remove(key);
}
void Preferences::DeleteAll() {
    changed_ |= !values_.empty();
    values_.clear();
}

void Preferences::Flush() {
    if (!changed_) return;
    TakeChangesOfOthers();
    JsonValue::Object members;
    for (const auto& [key, value] : values_)
        members.push_back({key, std::visit([](const auto& v) { return JsonValue(v); }, value)});
    try {
        WriteFileAtomically(file_, WriteJson(JsonValue(std::move(members)), 2), FlushMode::ToSystem);
        stored_ = values_;
        changed_ = false;
        failed_ = false;
    } catch (const Error& error) {
        // A folder that can't be written at all was told of when it was chosen.
        const bool isNews = ::access(file_.parent_path().c_str(), W_OK) == 0;
        if (!std::exchange(failed_, true) && isNews)
            LogWarning("The settings can't be saved. " + error.Message(), kContext);
    }
}

}  // namespace engine
