/*
 * Turns the first SIGINT, SIGTERM or SIGHUP into a flag that the program can poll. The flag and
 * the handlers belong to the process, not to one object: the constructor clears and installs them,
 * the destructor puts the defaults back.
 */
#include "engine/platform/quit_signals.h"

#include <csignal>

namespace engine {
namespace {

constexpr int kSignals[] = {SIGINT, SIGTERM, SIGHUP};
volatile std::sig_atomic_t wereSent = 0;

void Replace(void (*from)(int), void (*to)(int), int flags) {
    for (const int signal : kSignals) {
        struct sigaction action {};
        // Left alone where somebody else decided, as `nohup` does.
        if (sigaction(signal, nullptr, &action) != 0 || action.sa_handler != from) continue;
        action = {};
        action.sa_handler = to;
        action.sa_flags = flags;
        sigaction(signal, &action, nullptr);
    }
}

void Mark(int) {
    wereSent = 1;
}

}  // namespace

QuitSignals::QuitSignals() {
    wereSent = 0;
    // SA_RESETHAND restores the default at the first delivery, so the same signal ends the process
    // the next time. SA_RESTART resumes interrupted system calls where the system allows it.
    Replace(SIG_DFL, Mark, SA_RESETHAND | SA_RESTART);
}
QuitSignals::~QuitSignals() {
    Replace(Mark, SIG_DFL, 0);
}

bool QuitSignals::WereSent() {
    return wereSent != 0;
}

}  // namespace engine
