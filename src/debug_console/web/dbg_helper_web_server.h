#pragma once

#include "debug_console/web/web_records.h"

#include <chrono>
#include <memory>

namespace game {

// The control page, as one document.
std::string_view WebPage();

// Serves the control page to the local network, without any login. One thread of its own reads and writes all
// connections and never blocks on one of them. It touches nothing of the game: what needs the game waits
// until the main thread calls ProcessMainThreadRequests. All functions here are for the main thread.
class DbgHelperWebServer {
public:
    static constexpr int DefaultPort = 18765;
    // More are told to come back later.
    static constexpr std::size_t kMostConnections = 256;

    class Owner {
    public:
        virtual DbgHelperWebState GetWebState() = 0;
        virtual DbgHelperWebResponse ExecuteWebCommand(const DbgHelperWebCommand& command) = 0;

    protected:
        ~Owner() = default;
    };

    struct Settings {
        // The first free one of ten is taken.
        int port = DefaultPort;
        bool isLoopbackOnly = false;
        std::chrono::milliseconds mainThreadTimeout{8000};
        // For the whole request, and again for the whole reply.
        std::chrono::milliseconds transferTimeout{10000};
    };

    DbgHelperWebServer(Owner& owner, const Settings& settings);
    ~DbgHelperWebServer();

    // Logs an error when no port is free; the game goes on without the service.
    void Start();
    // Requests that still wait are refused.
    void Stop();
    bool IsRunning() const { return listener_ != nullptr; }
    // 0 before the first start.
    int Port() const { return port_; }
    std::vector<std::string> GetAccessUrls() const;

    void ProcessMainThreadRequests();

private:
    class Listener;

    Owner& owner_;
    Settings settings_;
    int port_ = 0;
    std::unique_ptr<Listener> listener_;
};

}  // namespace game
