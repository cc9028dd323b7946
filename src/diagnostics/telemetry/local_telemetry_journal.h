#pragma once

#include "core/prelude.h"
#include "engine/jobs/background_thread.h"
#include "engine/storage/files.h"

namespace game {

// Writes a session's events into files, one line each, on a thread of its own: the game never waits for the
// disk. After its first failure it stops for good and only counts what is lost.
class LocalTelemetryJournal {
public:
    // All in bytes. The disk's limit holds for the whole folder, with the files of earlier sessions.
    struct Limits {
        std::int64_t memory = 4 << 20, disk = 64 << 20, segment = 4 << 20;
    };

    // The id begins the files' names; anything but 32 hexadecimal digits is an argument error.
    LocalTelemetryJournal(FilePath directory, std::string sessionId, const Limits& limits);
    ~LocalTelemetryJournal() { Dispose(); }

    bool TryEnqueue(std::string json);
    // Takes no more. What is queued is still written, perhaps after this has returned.
    void Dispose();
    bool IsWriting() const { return worker_.IsRunning(); }

    std::int64_t Written() const;
    std::int64_t Dropped() const;
    std::int64_t QueuedBytes() const;
    // The kind of the error that stopped it; empty while all is well.
    std::string Failure() const;

    // The text behind its own SHA-256 and a tab, so that each line can be checked alone.
    static std::string Frame(std::string_view json);
    static bool TryReadFrame(std::string_view line, std::string& json);

private:
    struct Shared;
    static BackgroundThread StartWriter(std::shared_ptr<Shared> shared, FilePath directory,
                                        std::string prefix);

    // The writer owns it too, since it may outlive the journal.
    std::shared_ptr<Shared> shared_;
    BackgroundThread worker_;
};

}  // namespace game
