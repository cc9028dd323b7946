/*
 * Runs a trial in a child process and gathers what it prints. The child's output and errors share
 * one pipe, which RunChild reads until it closes, the time is up or a Tripwire trips; in the last
 * two cases it kills the child. Lines that Tell has marked become JSON messages, and the rest
 * becomes the log. A Tripwire counts inotify events of a folder, and its descriptor is polled
 * together with the pipe.
 */
#include "process.h"

#include "engine/base/error.h"
#include "engine/base/format.h"

#include <fcntl.h>
#include <poll.h>
#include <spawn.h>
#include <sys/inotify.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <cstring>
#include <sstream>

namespace game::autoplay {
namespace {

constexpr std::string_view kMessageMark = "autoplay: ";

pid_t Spawn(const std::string& program, std::vector<std::string> words, int output) {
    words.insert(words.begin(), program);
    std::vector<char*> arguments;
    // These pointers lead into the strings of words, which must stay unchanged until the spawn is
    // done.
    for (std::string& word : words) arguments.push_back(word.data());
    arguments.push_back(nullptr);
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_adddup2(&actions, output, STDOUT_FILENO);
    posix_spawn_file_actions_adddup2(&actions, output, STDERR_FILENO);
    pid_t child = 0;
    const int failure = posix_spawn(&child, program.c_str(), &actions, nullptr, arguments.data(), environ);
    posix_spawn_file_actions_destroy(&actions);
    if (failure) throw engine::Error(engine::ErrorKind::IO, program + ": " + std::strerror(failure));
    return child;
}

// False when the time is up, or the wire trips, before the other end is closed.
bool ReadUntil(int input, std::chrono::steady_clock::time_point end, std::string& text,
               Tripwire* wire = nullptr) {
    for (char buffer[4096];;) {
        const auto left =
            std::chrono::ceil<std::chrono::milliseconds>(end - std::chrono::steady_clock::now());
        // Without a wire the descriptor is -1, which poll skips and leaves without events, so wire
        // is not followed below.
        pollfd waiting[] = {{.fd = input, .events = POLLIN},
                            {.fd = wire ? wire->Descriptor() : -1, .events = POLLIN}};
        if (left.count() <= 0 || poll(waiting, 2, static_cast<int>(left.count())) == 0) return false;
        if (waiting[1].revents && wire->Trips()) return false;
        if (!waiting[0].revents) continue;
        const ssize_t size = read(input, buffer, sizeof buffer);
        if (size == 0 || (size < 0 && errno != EINTR)) return true;
        if (size > 0) text.append(buffer, static_cast<std::size_t>(size));
    }
}

}  // namespace

Tripwire::Tripwire(const engine::FilePath& folder, int step, std::string signal)
    : descriptor_(inotify_init1(IN_CLOEXEC)), stepsLeft_(step), awaitedSignal_(std::move(signal)) {
    if (inotify_add_watch(descriptor_, folder.c_str(), IN_CREATE | IN_MODIFY | IN_MOVED_TO | IN_DELETE) >= 0)
        return;
    // Kept before close, which may overwrite errno. The destructor doesn't run after a throwing
    // constructor, so the descriptor is closed here.
    const std::string why = std::strerror(errno);
    close(descriptor_);
    throw engine::Error(engine::ErrorKind::IO, folder.string() + " can't be watched: " + why);
}

Tripwire::~Tripwire() {
    close(descriptor_);
}

// The read blocks when nothing has happened, so call this only after poll has reported the
// descriptor.
bool Tripwire::Trips() {
    alignas(inotify_event) char buffer[4096];
    const ssize_t size = read(descriptor_, buffer, sizeof buffer);
    for (ssize_t at = 0; at < size;) {
        const auto* event = reinterpret_cast<const inotify_event*>(buffer + at);
        // The deletion that ends the waiting isn't counted itself; with a step of 1 the next event
        // trips.
        if (awaitedSignal_.empty())
            --stepsLeft_;
        else if ((event->mask & IN_DELETE) && awaitedSignal_ == event->name)
            awaitedSignal_.clear();
        at += static_cast<ssize_t>(sizeof *event + event->len);
    }
    return stepsLeft_ <= 0;
}

Outcome RunChild(Options options, std::chrono::milliseconds limit, const std::string& program,
                 Tripwire* wire) {
    options.isChild = true;
    int ends[2];
    // Other threads may be spawning too. Without O_CLOEXEC their children could inherit the
    // writing end and keep this pipe open after our child has ended.
    if (pipe2(ends, O_CLOEXEC) != 0) throw engine::Error(engine::ErrorKind::IO, std::strerror(errno));
    const pid_t child = Spawn(program.empty() ? "/proc/self/exe" : program, WordsOf(options), ends[1]);
    // While the parent holds a writing end too, the read would never come to an end.
    close(ends[1]);

    Outcome outcome;
    std::string text;
    outcome.wasKilled = !ReadUntil(ends[0], std::chrono::steady_clock::now() + limit, text, wire);
    if (outcome.wasKilled) kill(child, SIGKILL);
    int status = 0;
    waitpid(child, &status, 0);
    // Picks up what a killed child had already written. The second is a bound in case a process
    // started by the child still holds the pipe.
    ReadUntil(ends[0], std::chrono::steady_clock::now() + std::chrono::seconds(1), text);
    close(ends[0]);

    std::istringstream lines(text);
    // A line without its end was cut off by the kill.
    for (std::string line; std::getline(lines, line) && !lines.eof();) {
        if (line.starts_with(kMessageMark))
            outcome.messages.push_back(engine::ParseJson(line.substr(kMessageMark.size())));
        else
            outcome.log += line + '\n';
    }
    // Asked first, because a killed child also counts as ended by a signal. A tripped wire leaves
    // this text too, so a caller with a wire should look at wasKilled.
    if (outcome.wasKilled)
        outcome.failure = "It didn't end in time.";
    else if (WIFSIGNALED(status))
        outcome.failure = engine::Format("It crashed: {0}.", strsignal(WTERMSIG(status)));
    else if (WEXITSTATUS(status) != 0 || outcome.messages.empty())
        outcome.failure = "It failed.";
    return outcome;
}

void Tell(const engine::JsonValue& message) {
    // The line break from puts is needed, as RunChild drops an unfinished last line. Without the
    // flush, a message could still sit in the buffer when the kill comes.
    std::puts((std::string(kMessageMark) + engine::WriteJson(message)).c_str());
    std::fflush(stdout);
}

}  // namespace game::autoplay
