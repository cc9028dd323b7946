/*
 * Checks a link and starts an opener program with it, without a shell in between. OpenLink asks
 * IsWebLink first, lets Detached start the process, then leaves the waiting to a background
 * thread. A failed start is therefore reported by the return value and the log, a failure of the
 * opener itself by the log alone.
 */
#include "engine/platform/links.h"

#include "engine/base/log.h"
#include "engine/jobs/background_thread.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstring>

namespace engine {
namespace {

std::string& LinkProgram() {
    static std::string program = "xdg-open";
    return program;
}

bool BeginsWith(std::string_view text, std::string_view lowerCaseStart) {
    return text.size() > lowerCaseStart.size() &&
           std::equal(lowerCaseStart.begin(), lowerCaseStart.end(), text.begin(),
                      [](char lower, char c) { return lower == (c >= 'A' && c <= 'Z' ? c + 32 : c); });
}

// A browser outlives the game: it gets a session of its own, and none of the game's files and signals.
class Detached {
public:
    Detached() {
        posix_spawn_file_actions_init(&files_);
        // The three streams are pointed at /dev/null, not closed, so the numbers 0 to 2 stay taken
        // in the new process.
        for (const int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
            posix_spawn_file_actions_addopen(&files_, stream, "/dev/null", stream == 0 ? O_RDONLY : O_WRONLY,
                                             0);
        posix_spawn_file_actions_addclosefrom_np(&files_, STDERR_FILENO + 1);
        posix_spawnattr_init(&attributes_);
        // A new program inherits blocked and ignored signals. An empty mask and default handling
        // for the full set undo both.
        sigset_t none, all;
        sigemptyset(&none);
        sigfillset(&all);
        posix_spawnattr_setsigmask(&attributes_, &none);
        posix_spawnattr_setsigdefault(&attributes_, &all);
        // The mask and the defaults set above count only with their flags.
        posix_spawnattr_setflags(&attributes_,
                                 POSIX_SPAWN_SETSID | POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);
    }
    ~Detached() {
        posix_spawn_file_actions_destroy(&files_);
        posix_spawnattr_destroy(&attributes_);
    }
    Detached(const Detached&) = delete;
    Detached& operator=(const Detached&) = delete;

    // 0, or the number of the error.
    int Start(std::string program, std::string argument, pid_t& child) const {
        // The argument array wants writable characters, hence the parameters taken by value. A
        // program name without a slash is looked up in PATH.
        char* arguments[] = {program.data(), argument.data(), nullptr};
        return posix_spawnp(&child, program.c_str(), &files_, &attributes_, arguments, environ);
    }

private:
    posix_spawn_file_actions_t files_;
    posix_spawnattr_t attributes_;
};

void LogFailure(const std::string& link, const std::string& reason) {
    LogWarning("The browser could not be opened for '" + link + "': " + reason);
}

}  // namespace

bool IsWebLink(std::string_view link) {
    std::string_view rest = link;
    if (BeginsWith(link, "https://"))
        rest.remove_prefix(8);
    else if (BeginsWith(link, "http://"))
        rest.remove_prefix(7);
    else
        return false;
    const bool hasHost = std::string_view("/?#").find(rest[0]) == std::string_view::npos;
    return hasHost && std::none_of(link.begin(), link.end(), [](char c) {
               // Where char is signed, a UTF-8 byte such as 0xC3 would be negative and pass for a
               // control character.
               const auto code = static_cast<unsigned char>(c);
               return code <= ' ' || code == 0x7f;
           });
}

void SetLinkProgram(std::string program) {
    LinkProgram() = std::move(program);
}

bool OpenLink(const std::string& link) {
    if (!IsWebLink(link)) {
        LogWarning("Only http and https links are opened, not '" + link + "'.");
        return false;
    }
    pid_t child = 0;
    if (const int error = Detached().Start(LinkProgram(), link, child)) {
        LogFailure(link, std::strerror(error));
        return false;
    }
    // Some openers wait for the browser to end, so somebody else waits for them.
    BackgroundThread("links", [child, link] {
        int status = 0;
        // A signal can interrupt the wait, which is then taken up again. Waiting also clears the
        // ended child from the process table.
        while (waitpid(child, &status, 0) < 0)
            if (errno != EINTR) return;
        if (!WIFEXITED(status) || WEXITSTATUS(status) != 0) LogFailure(link, "the opener failed.");
    });
    return true;
}

}  // namespace engine
