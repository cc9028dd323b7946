#include "engine/storage/preferences.h"

#include "engine/base/json.h"
#include "engine/base/log.h"
#include "engine/storage/persistent_directory.h"
#include "engine/storage/set_aside.h"

#include <unistd.h>

#include <algorithm>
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

// The trouble may pass.
bool IsOutOfReach(const Error& failure) {
    return failure.Is(ErrorKind::IO) || failure.Is(ErrorKind::Access);
}

}  // namespace

Preferences::Preferences(FilePath file) : file_(std::move(file)) {
    Load();
}

void Preferences::Load() {
    if (FolderExists(file_)) return SetAside("A folder lies in its place.");
    // Language, keys and picture are chosen right after this, so a read that fails once is tried again at
    // once.
    for (const bool isLastTry : {false, true}) {
        try {
            if (FileExists(file_)) values_ = stored_ = Read(file_);
            return;
        } catch (...) {
            const Error failure = ToError(std::current_exception());
            if (!IsOutOfReach(failure)) return SetAside(failure.Message());
            if (!isLastTry) continue;
            toNextTry_ = betweenTries_ = 1;
            LogWarning("The settings can't be read now. They stay as they are, and are tried again. " +
                           failure.Message(),
                       kContext);
        }
    }
}

void Preferences::SetAside(std::string_view reason) {
    const FilePath aside = FreePathAside(file_);
    std::error_code ignored;
    std::filesystem::rename(file_, aside, ignored);
    wasSetAside_ = true;
    LogWarning("The settings can't be read and start anew; the old file is kept as '" + aside.string() +
                   "'. " + std::string(reason),
               kContext);
}

// Each try comes after twice as many frames as the one before: a bad sector keeps the game waiting for
// seconds.
bool Preferences::TryReadAgain() {
    if (--toNextTry_ > 0) return false;
    try {
        // What was set meanwhile was chosen without knowing these.
        if (FileExists(file_)) {
            stored_ = Read(file_);
            for (const auto& [key, value] : stored_) values_.InsertOrAssign(key, value);
        }
        betweenTries_ = 0;
        return true;
    } catch (const Error& failure) {
        if (IsOutOfReach(failure)) {
            toNextTry_ = betweenTries_ = std::min(betweenTries_ * 2, 1 << 20);
            return false;
        }
        betweenTries_ = 0;
        SetAside(failure.Message());
        return true;
    }
}

Preferences::~Preferences() {
    toNextTry_ = 0;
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
    if (betweenTries_ > 0 && !TryReadAgain()) return;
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
