/*
 * Serves HTTP from one polling thread and hands what needs the game over to the main thread. Start
 * binds a port and makes a Listener, whose thread accepts clients and moves each connection
 * through its phases without blocking on its socket. A request for the state or a command goes
 * into a queue under the lock. ProcessMainThreadRequests empties that queue, runs each request
 * with the owner, stores the response and wakes the thread, which then sends it. Stop destroys the
 * Listener, which joins the thread.
 */
#include "debug_console/web/dbg_helper_web_server.h"

#include "core/logging/game_log.h"
#include "debug_console/web/http_messages.h"
#include "engine/base/text.h"

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstring>
#include <list>
#include <mutex>
#include <system_error>
#include <thread>

namespace game {
namespace {

using namespace std::chrono_literals;
using Time = std::chrono::steady_clock;

// Start counts upwards from the configured port. Linux usually keeps the ports below 1024 for
// privileged processes, and 65535 is the largest that fits the address.
constexpr int kPortsToTry = 10, kLowestPort = 1024, kHighestPort = 65535;
// Closing a socket with unread bytes resets it, and the client loses the reply. So the rest is read first.
constexpr auto kLinger = 1s;
// The first bounds the time for the last replies after a stop. The second keeps the loop from
// spinning when accepting fails.
constexpr auto kLongestStop = 500ms, kPauseAfterFailure = 50ms;

// Owns one file descriptor and closes it once. A move leaves -1 behind, and declaring the move
// constructor rules out copies, so two owners can't close the same number.
class Descriptor {
public:
    explicit Descriptor(int number) : number_(number) {}
    Descriptor(Descriptor&& other) noexcept : number_(std::exchange(other.number_, -1)) {}
    ~Descriptor() {
        if (number_ >= 0) close(number_);
    }
    int Number() const { return number_; }
    explicit operator bool() const { return number_ >= 0; }

private:
    int number_;
};

// Empty when the port is taken.
Descriptor TryListen(int port, bool isLoopbackOnly) {
    // Non-blocking, so that AcceptClients can take clients until none is left. Close-on-exec keeps
    // a child process from inheriting the port.
    Descriptor listening(socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<std::uint16_t>(port));
    address.sin_addr.s_addr = htonl(isLoopbackOnly ? INADDR_LOOPBACK : INADDR_ANY);
    // Or the closed connections of the last start would keep the port for a minute.
    const int yes = 1;
    // The order matters: SO_REUSEADDR has an effect on bind only when it is set before. The first
    // failure ends the chain, and the descriptor then closes on return.
    const bool isListening =
        listening && setsockopt(listening.Number(), SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes) == 0 &&
        bind(listening.Number(), reinterpret_cast<sockaddr*>(&address), sizeof address) == 0 &&
        listen(listening.Number(), SOMAXCONN) == 0;
    // The move must be spelled out, because a conditional expression would copy, and a Descriptor
    // has no copy.
    return isListening ? std::move(listening) : Descriptor(-1);
}

std::string Dotted(in_addr address) {
    char text[INET_ADDRSTRLEN] = {};
    inet_ntop(AF_INET, &address, text, sizeof text);
    return text;
}

// The address that this client reached. A device with several networks has several, so it is asked
// for each connection and not once at the start. Route compares the request's host with it.
std::string LocalAddressOf(const Descriptor& connection) {
    sockaddr_in address{};
    socklen_t size = sizeof address;
    getsockname(connection.Number(), reinterpret_cast<sockaddr*>(&address), &size);
    return Dotted(address.sin_addr);
}

std::vector<std::string> LanAddresses() {
    std::vector<std::string> addresses;
    ifaddrs* first = nullptr;
    if (getifaddrs(&first) != 0) {
        GameLog::LogWarning(std::string("[DbgHelperWeb] 获取局域网地址失败: ") + std::strerror(errno));
        return addresses;
    }
    // An interface without an address has a null ifa_addr, so that is tested first. Loopback is
    // left out because other devices can't reach it.
    for (const ifaddrs* entry = first; entry; entry = entry->ifa_next)
        if (entry->ifa_addr && entry->ifa_addr->sa_family == AF_INET && (entry->ifa_flags & IFF_RUNNING) &&
            !(entry->ifa_flags & IFF_LOOPBACK))
            addresses.push_back(Dotted(reinterpret_cast<const sockaddr_in*>(entry->ifa_addr)->sin_addr));
    // The addresses were copied as text, so nothing points into the list any more.
    freeifaddrs(first);
    return addresses;
}

// Reads errno, so it must come right after the failed call. An interrupted call counts as well:
// the next round of poll tries it again.
bool WouldBlock() {
    return errno == EAGAIN || errno == EINTR;
}

// Both threads hold it: a connection may give up while the main thread still works on its request.
struct PendingRequest {
    // None asks for the state.
    std::optional<std::string> commandBody;
    // Under the listener's lock.
    std::optional<DbgHelperWebResponse> response;
};

struct Connection {
    // A connection moves forward through these. Replies that need nothing of the game skip
    // Waiting, and a failed transfer goes straight to Done, after which ServeAll removes it.
    enum class Phase { Reading, Waiting, Writing, Lingering, Done };

    explicit Connection(Descriptor accepted) : socket(std::move(accepted)) {}

    Descriptor socket;
    Phase phase = Phase::Reading;
    // Of the phase.
    Time::time_point deadline;
    // Keeps what has arrived so far, since a request may take several rounds.
    http::RequestReader reader;
    // Set by Route and dropped by Reply.
    std::shared_ptr<PendingRequest> pending;
    std::string reply;
    // Where the next send goes on after a partial one.
    std::size_t sentBytes = 0;
};

}  // namespace

// Exists from Start to Stop, together with its thread. The main thread uses the public functions
// and the thread the private ones. They share the queue and the responses under the lock, and the
// atomic stop flag.
class DbgHelperWebServer::Listener {
public:
    Listener(Descriptor listening, const Settings& settings)
        : settings_(settings), listening_(std::move(listening)), thread_([this] { ListenLoop(); }) {}

    // The thread waits only in poll, so it ends within kLongestStop.
    ~Listener() {
        // The flag comes before the wake. The other way round the thread could use up the wake,
        // still see no stop, and go back to sleep for up to a second.
        stopping_ = true;
        Wake();
        thread_.join();
    }

    std::vector<std::shared_ptr<PendingRequest>> TakeRequests() {
        // Takes the whole queue at once, so the commands run without the lock. What arrives
        // meanwhile waits for the next call.
        const std::lock_guard lock(mutex_);
        return std::exchange(pendingRequests_, {});
    }

    void Complete(PendingRequest& request, DbgHelperWebResponse response) {
        // The response is written under the lock because CollectAnswer may look at it at the same
        // moment. The wake sends it out now instead of at the next timeout of poll. If the
        // connection has given up already, the response goes with the last pointer to the request.
        const std::lock_guard lock(mutex_);
        request.response = std::move(response);
        Wake();
    }

private:
    using Phase = Connection::Phase;

    // An eventfd adds up its writes, so several wakes before the thread looks become one.
    void Wake() const { eventfd_write(wake_.Number(), 1); }

    void ListenLoop() {
        // Linux takes at most 15 characters here and refuses a longer name.
        pthread_setname_np(pthread_self(), "DbgHelperWeb");
        while (!stopping_) {
            WaitForWork(Time::now() + 1s);
            AcceptClients();
            ServeAll();
        }
        // Replies that are due still go out.
        const auto end = Time::now() + kLongestStop;
        // One common end replaces the deadlines. Reply may set a later one for a request that is
        // refused now, so the loop checks `end` itself as well. No more clients are accepted from
        // here on.
        for (Connection& connection : connections_) connection.deadline = end;
        while (ServeAll(), !connections_.empty() && Time::now() < end) WaitForWork(end);
    }

    void WaitForWork(Time::time_point until) {
        std::vector<pollfd> watched{{wake_.Number(), POLLIN, 0}};
        // After a stop nobody accepts, and a client left in the queue would make every poll return
        // at once.
        if (!stopping_) watched.push_back({listening_.Number(), POLLIN, 0});
        for (const Connection& connection : connections_) {
            until = std::min(until, connection.deadline);
            // Its answer comes through the wake descriptor. If its socket were watched, further
            // bytes or a hang-up would end every poll at once. Its deadline has been counted above
            // all the same.
            if (connection.phase == Phase::Waiting) continue;
            watched.push_back({connection.socket.Number(),
                               static_cast<short>(connection.phase == Phase::Writing ? POLLOUT : POLLIN), 0});
        }
        // Rounded up, because 0.4 ms cut to 0 would make the loop spin until the deadline. A
        // negative value would make poll wait without end, hence the lower bound of 0.
        const auto milliseconds = std::chrono::ceil<std::chrono::milliseconds>(until - Time::now()).count();
        poll(watched.data(), watched.size(), static_cast<int>(std::max<std::int64_t>(milliseconds, 0)));
        // Reading sets the counter back to 0; otherwise poll would return at once from then on. It
        // comes before the connections are served, so a wake during that work lasts until the next
        // round.
        eventfd_t wakes = 0;
        eventfd_read(wake_.Number(), &wakes);
    }

    void AcceptClients() {
        // No more than that at a time, or a flood would starve those who are in already.
        for (std::size_t count = 0; count < kMostConnections; ++count) {
            // On Linux an accepted socket doesn't inherit the non-blocking mode, so it is asked
            // for here.
            Descriptor client(accept4(listening_.Number(), nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC));
            if (!client) {
                // Nobody else is waiting.
                if (WouldBlock()) return;
                // A lack of descriptors lasts a while, and is told once.
                if (!std::exchange(isAcceptFailing_, true))
                    GameLog::LogWarning("[DbgHelperWeb] 监听请求失败: " +
                                        std::generic_category().message(errno));
                // The client that couldn't be accepted keeps the listening socket readable, so
                // poll would return at once. The connections already open wait out this pause too.
                return std::this_thread::sleep_for(kPauseAfterFailure);
            }
            // A later lack is logged anew.
            isAcceptFailing_ = false;
            if (connections_.size() < kMostConnections) {
                // One deadline for the whole request. Arriving bytes don't extend it, so a client
                // that sends a byte now and then can't hold its place.
                connections_.emplace_back(std::move(client)).deadline =
                    Time::now() + settings_.transferTimeout;
            } else {
                const std::string refusal = http::WriteResponse(http::kUnavailable, "连接过多");
                // Tried once and not followed up, since no connection is kept for this client.
                // MSG_NOSIGNAL turns a closed peer into an error; the SIGPIPE would end the
                // process by default.
                send(client.Number(), refusal.data(), refusal.size(), MSG_NOSIGNAL);
            }
        }
    }

    void ServeAll() {
        for (Connection& connection : connections_) {
            // An exception that left the thread's function would end the whole game. Here it costs
            // one connection its answer, and the error reply goes out in the next round.
            try {
                HandleClient(connection);
            } catch (const std::exception& failure) {
                Reply(connection, http::WriteResponse(http::kInternalError, failure.what()));
            }
        }
        // Destroying the connection closes its socket. This waits until the loop is over, as the
        // loop still holds references into the list.
        std::erase_if(connections_,
                      [](const Connection& connection) { return connection.phase == Phase::Done; });
    }

    // Takes the connection as far as it goes without waiting.
    void HandleClient(Connection& connection) {
        // The tests stand in the order of the phases, so one call can pass several: a request for
        // the page that has arrived whole is read, answered and sent in the same round.
        if (connection.phase == Phase::Reading) Read(connection);
        if (connection.phase == Phase::Waiting) CollectAnswer(connection);
        if (connection.phase == Phase::Writing) Write(connection);
        if (connection.phase == Phase::Lingering) Linger(connection);
    }

    void Read(Connection& connection) {
        using Progress = http::RequestReader::Progress;
        Progress progress = Progress::NeedsMore;
        while (progress == Progress::NeedsMore) {
            char bytes[4096];
            // A count of 0 means that the client closed its side before the request was whole,
            // which is treated as malformed.
            const ssize_t count = recv(connection.socket.Number(), bytes, sizeof bytes, 0);
            if (count < 0 && WouldBlock()) break;
            progress = count > 0 ? connection.reader.Feed({bytes, static_cast<std::size_t>(count)})
                                 : Progress::Malformed;
        }
        // Only an unfinished request gets as far as the stop and the deadline. One that has just
        // become whole is still routed, even when it is late.
        if (progress == Progress::Whole)
            Route(connection, connection.reader.Result());
        else if (progress == Progress::Malformed)
            Reply(connection, http::WriteResponse(http::kBadRequest, "请求格式错误"));
        else if (stopping_)
            connection.phase = Phase::Done;
        else if (Time::now() >= connection.deadline)
            Reply(connection, http::WriteResponse(http::kTimeout, "请求超时"));
    }

    void Route(Connection& connection, const http::Request& request) {
        // Comes before any path is looked at, so a foreign page or name doesn't even get the
        // control page.
        if (!http::IsFromOwnPage(request, LocalAddressOf(connection.socket)))
            return Reply(connection, http::WriteResponse(http::kForbidden,
                                                         "拒绝来自其他网站的请求，请使用设备的 IP 地址访问"));
        if (request.method == "GET" && request.path == "/")
            return Reply(connection, http::WriteResponse(http::kOk, WebPage(), "text/html; charset=utf-8"));
        const bool isCommand = request.method == "POST" && request.path == "/api/command";
        // Past this line there is either a POST with a command or a GET for the state.
        if (!isCommand && (request.method != "GET" || request.path != "/api/state"))
            return Reply(connection, http::WriteResponse(http::kNotFound, "Not Found"));
        if (isCommand && !http::CarriesJson(request))
            return Reply(connection,
                         http::WriteResponse(http::kUnsupportedType, "Content-Type 必须是 application/json"));

        connection.pending = std::make_shared<PendingRequest>();
        if (isCommand) connection.pending->commandBody = request.body;
        connection.phase = Phase::Waiting;
        connection.deadline = Time::now() + settings_.mainThreadTimeout;
        // The request is filled in before it is queued, because the main thread may take it as
        // soon as the lock is free.
        const std::lock_guard lock(mutex_);
        pendingRequests_.push_back(connection.pending);
    }

    void CollectAnswer(Connection& connection) {
        std::unique_lock lock(mutex_);
        // An answer that is there wins over both the stop and the deadline, so a finished command
        // isn't reported as failed.
        std::optional<DbgHelperWebResponse> response = std::exchange(connection.pending->response, {});
        if (!response && stopping_) response = WebFailure("调试服务已停止");
        if (!response && Time::now() < connection.deadline) return;
        // A command that was reported as unanswered must not run when the game wakes up, minutes later.
        std::erase(pendingRequests_, connection.pending);
        // Freed before the JSON is written, so the main thread doesn't wait for that in
        // TakeRequests or Complete.
        lock.unlock();
        // A refused command still answers with JSON, from which the page reads the message. Plain
        // text with 503 means that the main thread gave no answer in time.
        Reply(connection, response
                              ? http::WriteResponse(response->ok ? http::kOk : http::kBadRequest,
                                                    response->ToJson(), "application/json; charset=utf-8")
                              : http::WriteResponse(http::kUnavailable, "游戏主线程未响应"));
    }

    // Sends nothing itself. It stores the reply, lets go of the pending request and starts a new
    // time limit for the transfer.
    void Reply(Connection& connection, std::string reply) const {
        connection.reply = std::move(reply);
        connection.pending.reset();
        connection.phase = Phase::Writing;
        connection.deadline = Time::now() + settings_.transferTimeout;
    }

    static void Write(Connection& connection) {
        // If send takes 60000 of 100000 bytes, the phase stays Writing and the next round starts
        // at byte 60000.
        const std::string_view rest = std::string_view(connection.reply).substr(connection.sentBytes);
        const ssize_t count = send(connection.socket.Number(), rest.data(), rest.size(), MSG_NOSIGNAL);
        if (count > 0) connection.sentBytes += static_cast<std::size_t>(count);
        if (connection.sentBytes == connection.reply.size()) {
            // Tells the client that the reply is complete, while this side can still read what the
            // client sends.
            shutdown(connection.socket.Number(), SHUT_WR);
            connection.phase = Phase::Lingering;
            connection.deadline = Time::now() + kLinger;
        } else if ((count < 0 && !WouldBlock()) || Time::now() >= connection.deadline) {
            connection.phase = Phase::Done;
        }
    }

    void Linger(Connection& connection) const {
        char bytes[65536];
        // What arrives is thrown away. A count of 0 means that the client has closed too. With
        // nothing to read yet, the connection stays until kLinger is over.
        const ssize_t count = recv(connection.socket.Number(), bytes, sizeof bytes, 0);
        if (count == 0 || (count < 0 && !WouldBlock()) || stopping_ || Time::now() >= connection.deadline)
            connection.phase = Phase::Done;
    }

    const Settings settings_;
    // Non-blocking, since WaitForWork reads it in every round, whether or not a wake has come.
    const Descriptor listening_, wake_{eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC)};
    std::atomic<bool> stopping_ = false;
    // Guards the queue and the response inside each pending request.
    std::mutex mutex_;
    std::vector<std::shared_ptr<PendingRequest>> pendingRequests_;
    // The thread's own.
    std::list<Connection> connections_;
    bool isAcceptFailing_ = false;
    // Last: it runs as soon as it is made.
    std::thread thread_;
};

DbgHelperWebServer::DbgHelperWebServer(Owner& owner, const Settings& settings)
    : owner_(owner), settings_(settings) {
    // Clamps a configured port of 80 to 1024 and one of 70000 to 65535.
    settings_.port = Clamp(settings.port, kLowestPort, kHighestPort);
}

// Defined here because the unique_ptr needs the complete Listener to delete it. A running service
// stops with it.
DbgHelperWebServer::~DbgHelperWebServer() = default;

void DbgHelperWebServer::Start() {
    if (listener_) return;
    // From port 65530 this gives 65539, and the loop ends at 65535 after six tries.
    const int last = settings_.port + kPortsToTry - 1;
    for (int port = settings_.port; port <= std::min(last, kHighestPort); ++port) {
        Descriptor listening = TryListen(port, settings_.isLoopbackOnly);
        if (!listening) continue;
        // Set before the log line, because GetAccessUrls builds the addresses from it.
        port_ = port;
        listener_ = std::make_unique<Listener>(std::move(listening), settings_);
        return GameLog::LogInfo("[DbgHelperWeb] 已启动局域网调试服务: " + Join(GetAccessUrls(), ", "));
    }
    GameLog::LogErrorFormat("[DbgHelperWeb] 无法绑定端口 {0}-{1}", settings_.port, last);
}

void DbgHelperWebServer::Stop() {
    // Blocks until the thread has ended, about half a second at the most. Without a listener it
    // does nothing.
    listener_.reset();
}

std::vector<std::string> DbgHelperWebServer::GetAccessUrls() const {
    if (port_ < 1) return {};
    std::vector<std::string> urls;
    if (!settings_.isLoopbackOnly) urls = LanAddresses();
    // Loopback stands in when no network is up, so the list isn't empty once a port is known.
    if (urls.empty()) urls.emplace_back("127.0.0.1");
    for (std::string& url : urls) url = Format("http://{0}:{1}/", url, port_);
    return urls;
}

void DbgHelperWebServer::ProcessMainThreadRequests() {
    if (!listener_) return;
    // Until the next command changes something, all who ask get the same state: a hundred open pages cost
    // the frame no more than one.
    std::shared_ptr<const DbgHelperWebState> state;
    // With two requests for the state, then a command, then another request for the state, the
    // state is built twice: once for the first two, and once after the command for the last two.
    for (const auto& request : listener_->TakeRequests()) {
        DbgHelperWebResponse response{.ok = true};
        try {
            if (request->commandBody) {
                const auto command = DbgHelperWebCommand::FromJson(*request->commandBody);
                // Dropped after parsing, since an unreadable command has changed nothing, but
                // before the command runs: one that throws halfway may have changed something
                // already.
                state.reset();
                response = owner_.ExecuteWebCommand(command);
            }
            // Built after the command, so the reply shows its effect.
            if (!state) state = std::make_shared<const DbgHelperWebState>(owner_.GetWebState());
            response.state = state;
        } catch (...) {
            // One failing request must not take the rest of the batch with it, nor leave the frame
            // as an exception.
            LogException(std::current_exception());
            response = WebFailure(ToError(std::current_exception()).Message());
        }
        // Outside the try, so a failed request is completed too and its client needn't wait for
        // the timeout.
        listener_->Complete(*request, std::move(response));
    }
}

}  // namespace game
