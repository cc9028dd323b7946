#pragma once

namespace engine {

// While it lives, Ctrl+C and a polite kill only set a mark, so that the game can end in order. A second one
// ends it at once. Make one, before any window is opened.
class QuitSignals {
public:
    QuitSignals();
    ~QuitSignals();
    QuitSignals(const QuitSignals&) = delete;
    QuitSignals& operator=(const QuitSignals&) = delete;

    static bool WereSent();
};

}  // namespace engine
