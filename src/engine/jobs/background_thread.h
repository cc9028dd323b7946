#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <string>

namespace engine {

// A gate that threads wait at: once set it stays open until it is reset. Copies are the same gate, so both
// sides own it and either may give up first.
class ManualResetEvent {
public:
    explicit ManualResetEvent(bool isSet = false);
    void Set() const;
    void Reset() const;
    bool IsSet() const;
    void Wait() const;
    // False when the time is up.
    bool Wait(std::chrono::milliseconds most) const;

private:
    struct State;
    std::shared_ptr<State> state_;
};

// A thread with a name that doesn't keep the process alive. Its work must own, or share, all that it uses:
// after a Join that timed out, and after this object is gone, it runs on. A lock with a time limit is
// std::timed_mutex.
class BackgroundThread {
public:
    BackgroundThread(std::string name, std::function<void()> work);
    // False when it still runs after that time.
    bool Join(std::chrono::milliseconds most) const { return ended_.Wait(most); }
    bool IsRunning() const { return !ended_.IsSet(); }

private:
    ManualResetEvent ended_;
};

}  // namespace engine
