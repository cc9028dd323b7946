#include "debug_console/console_fixture.h"
#include "debug_console/web/http_messages.h"
#include "diagnostics/build_transfer/build_transfer_service.h"
#include "economy/coin_manager.h"
#include "engine/base/test_mode.h"
#include "engine/base/text.h"
#include "engine/storage/persistent_directory.h"
#include "field/entities/tower_base.h"
#include "testing/play_units.h"

#include <arpa/inet.h>
#include <gmock/gmock.h>
#include <sys/socket.h>
#include <unistd.h>

#include <future>
#include <list>
#include <thread>

namespace game {
namespace {

using namespace ::testing;
using namespace std::chrono_literals;

// Far from the port of a developer's running game, and from that of a test beside this one.
DbgHelperWebServer::Settings TestSettings() {
    // Each process gets ten ports of its own: process 12345 gives 345 * 10, so 23450 to 23459, the
    // ten that a server tries. Both timeouts are longer than the two minutes of Await, so they
    // cannot decide a test that does not shorten them.
    return {.port = 20000 + getpid() % 1000 * 10,
            .isLoopbackOnly = true,
            .mainThreadTimeout = 5min,
            .transferTimeout = 5min};
}

// One connection, which never blocks.
class Client {
public:
    // Connects and sends what the socket takes at once. A request that does not fit stays in
    // unsent_ for later calls of Pump.
    Client(int port, std::string request) : unsent_(std::move(request)) {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_port = htons(static_cast<std::uint16_t>(port));
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        EXPECT_EQ(connect(socket_, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
        Pump();
    }
    // The destructor closes the descriptor, so a copy would close it twice. Lists of clients
    // therefore build them in place with emplace_back.
    Client(const Client&) = delete;
    ~Client() { close(socket_); }

    // Only queues the text; it leaves with the next Pump.
    void Send(std::string_view more) { unsent_ += more; }
    // Closes the sending half alone, so the reply can still be read. Whatever is still in unsent_
    // can no longer go out.
    void StopSending() const { shutdown(socket_, SHUT_WR); }

    // True when the server has ended its reply.
    bool Pump() {
        // MSG_NOSIGNAL turns a write to a closed connection into an error, where SIGPIPE would end
        // the test program. The error is passed over, because a server may refuse a request before
        // reading it all, and its reply is still to be read below.
        const ssize_t sent = send(socket_, unsent_.data(), unsent_.size(), MSG_DONTWAIT | MSG_NOSIGNAL);
        // The socket may take only part of a long request, such as the body of five million
        // digits; the rest waits for the next call.
        if (sent > 0) unsent_.erase(0, static_cast<std::size_t>(sent));
        char bytes[65536];
        ssize_t count = 0;
        // Reads until the socket is empty, so errno below belongs to the last recv.
        while ((count = recv(socket_, bytes, sizeof bytes, MSG_DONTWAIT)) > 0)
            reply_.append(bytes, static_cast<std::size_t>(count));
        // Zero is an orderly end. A negative count with EAGAIN means that nothing has come yet;
        // another error, such as a reset, also counts as the end, or Await would go on polling a
        // dead connection.
        return count == 0 || errno != EAGAIN;
    }

    // In "HTTP/1.1 200 OK" the code stands at characters 9 to 11. Empty while too little has come,
    // so a connection closed without a reply fails a comparison and does not throw.
    std::string Status() const { return reply_.size() > 12 ? reply_.substr(9, 3) : ""; }
    // Needs a reply whose headers are complete, so call it after Await.
    std::string Body() const { return reply_.substr(reply_.find("\r\n\r\n") + 4); }

private:
    int socket_ = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    std::string unsent_, reply_;
};

// The Host of the default headers names port 1, where no test server listens: the server has to
// accept a loopback name whatever port follows it. Headers passed here must each end with a line
// break.
std::string Get(const std::string& path, const std::string& headers = "Host: 127.0.0.1:1\r\n") {
    return "GET " + path + " HTTP/1.1\r\n" + headers + "\r\n";
}

// The length counts bytes, not letters: {"command":"龙"} has 17, three of them for the one
// character. The given headers stand directly before Content-Length, so they must end with a line
// break or be empty.
std::string CommandRequest(const std::string& body,
                           const std::string& headers = "Content-Type: application/json\r\n") {
    return Format("POST /api/command HTTP/1.1\r\nHost: localhost:9\r\n{0}Content-Length: {1}\r\n\r\n{2}",
                  headers, body.size(), body);
}

// The limit only keeps a broken server from hanging the test.
void Await(
    Client& client, FunctionRef<void()> meanwhile = [] {}) {
    // Shorter than the five minutes of TestSettings, so a request that nobody answers fails here
    // first.
    const auto end = std::chrono::steady_clock::now() + 2min;
    while (!client.Pump()) {
        // A failed ASSERT leaves only this function; the calling test goes on with whatever reply
        // there is.
        ASSERT_LT(std::chrono::steady_clock::now(), end);
        // Runs on the calling thread. Tests with a game pass Step here, since a request that needs
        // the main thread would otherwise wait for its timeout.
        meanwhile();
        std::this_thread::yield();
    }
}

// Feeds the same text to two readers, once whole and once byte by byte, and expects the same
// verdict and body. Network reads may split a request anywhere, so the verdict must not depend on
// where.
TEST(HttpRequests, AreTheSameInWhateverPiecesTheyCome) {
    const std::string whole = CommandRequest(R"({"command":"龙"})");
    // Pieces that matter to a parser: line ends, separators, lengths that are negative or too
    // large, and a byte that is not valid UTF-8.
    constexpr std::string_view kSpice[] = {
        "\r\n", "\r\n\r\n", ":", " ", "Content-Length: -1", "Content-Length: 99999999999", "\xff"};
    for (RandomTest test(200'000, 1, 0.3); test.Next();) {
        // Run 0 keeps the request intact, so the good path is covered as well as the damaged ones.
        const std::string text = test.Run() == 0 ? whole : Damage(whole, kSpice, test.Source());
        http::RequestReader atOnce, byBytes;
        const auto expected = atOnce.Feed(text);
        auto progress = http::RequestReader::Progress::NeedsMore;
        // Stops at the first verdict, as a reader that has finished or refused is not to be fed
        // again. Text after that point must not have changed the verdict of the reader that saw it
        // all.
        for (std::size_t i = 0; i < text.size() && progress == http::RequestReader::Progress::NeedsMore; ++i)
            progress = byBytes.Feed(text.substr(i, 1));
        ASSERT_EQ(progress, expected) << text;
        ASSERT_EQ(byBytes.Result().body, atOnce.Result().body) << text;
    }
}

// ---- the server alone

class WebServer : public Test, public DbgHelperWebServer::Owner {
protected:
    DbgHelperWebState GetWebState() override { return ++states_; }
    // The count lets a test tell whether a command got as far as the owner, whatever the client
    // was told.
    DbgHelperWebResponse ExecuteWebCommand(const DbgHelperWebCommand&) override {
        ++commands_;
        return {true};
    }

    int states_ = 0, commands_ = 0;
};

TEST_F(WebServer, TakesTheNextFreePortAndGivesUpAfterTen) {
    std::list<DbgHelperWebServer> servers;
    const LogCapture log;
    // All eleven begin at the same port and stay alive in the list, so each later one finds the
    // earlier ports taken. Ten ports cannot hold eleven servers, and the last must give up.
    for (int i = 0; i < 11; ++i) servers.emplace_back(*this, TestSettings()).Start();
    const int first = TestSettings().port;
    // Compares the two servers with each other and not with the first port, so the check also
    // holds when another program has that port.
    EXPECT_GT(std::next(servers.begin())->Port(), servers.front().Port());
    EXPECT_THAT(servers.front().GetAccessUrls(),
                ElementsAre(Format("http://127.0.0.1:{0}/", servers.front().Port())));
    EXPECT_FALSE(servers.back().IsRunning());
    EXPECT_TRUE(log.Has(LogType::Error, Format("[DbgHelperWeb] 无法绑定端口 {0}-{1}", first, first + 9)));
}

TEST_F(WebServer, WaitsOnlySoLongForTheClientAndForTheGame) {
    auto settings = TestSettings();
    settings.mainThreadTimeout = 30ms;
    DbgHelperWebServer server(*this, settings);
    server.Start();
    // Nobody calls ProcessMainThreadRequests during the wait, so only the 30 ms limit can bring
    // the answer.
    Client unanswered(server.Port(), CommandRequest("{}"));
    Await(unanswered);
    EXPECT_EQ(unanswered.Status() + unanswered.Body(), "503游戏主线程未响应");
    // The main thread turns up after the client has had its 503. The abandoned request must not be
    // carried out now, or the client would have been told of a failure that then took effect.
    server.ProcessMainThreadRequests();
    EXPECT_EQ(commands_, 0);

    settings.transferTimeout = 30ms;
    DbgHelperWebServer impatient(*this, settings);
    impatient.Start();
    // The request breaks off inside its first line, so the server can only wait for more until
    // transferTimeout ends it with 408.
    Client silent(impatient.Port(), "GET / HT");
    Await(silent);
    EXPECT_EQ(silent.Status(), "408");
}

TEST_F(WebServer, RefusesTooManyAndTellsThoseWhoWaitWhenItStops) {
    DbgHelperWebServer server(*this, TestSettings());
    server.Start();
    // State requests need the main thread, which never comes here, so each of them keeps its
    // connection open and the server stays full.
    std::list<Client> waiting;
    while (waiting.size() < DbgHelperWebServer::kMostConnections)
        waiting.emplace_back(server.Port(), Get("/api/state"));
    // Sends nothing and is still answered: the refusal depends on the number of connections, not
    // on a request.
    Client late(server.Port(), "");
    Await(late);
    EXPECT_EQ(late.Status(), "503");
    server.Stop();
    // A second Stop must do no harm.
    server.Stop();
    Await(waiting.front());
    EXPECT_EQ(waiting.front().Status() + waiting.front().Body(),
              R"(400{"ok":false,"message":"调试服务已停止","state":null})");
}

// ---- with the game

// Scripts that watch a running game read these.
constexpr std::string_view kStateMembers =
    "sections serverRunning serverPort serverUrls gameState gameMode gameModes gameModeIndex "
    "difficultyIndex difficultyOptions cameraScale timeScale showPerfOverlay hideAllGameUi "
    "nextLevelState coin currency saveOptions saveIndex buildCode itemTags duplicateItemEnabled "
    "basementInvincible towerAndGeneInvincible currentPlayerTowerWeapon playerTowerTagIndex "
    "playerTowerIndex playerTowerOptions fixDummyPosition lockCombatPhaseEnd enemyInvincible "
    "enemyMaxIntHp enemyOneHp dummyAlive dummyLockStates dummyTypeIndices enemyOptions "
    "enemyTagIndex enemyTagOptions showEnemyHp showEnemyAtk showEnemyMoveSpeed showEnemyAtkRange "
    "showTowerDmg showTowerRoundDmg showTowerRoundAndTotalDmg towerInspector towerTagIndex "
    "towerOptions towerIndex geneTagIndex geneOptions geneIndex skillTagIndex skillOptions "
    "skillIndex tokenOptions tokenIndex chestSkillIndex0 chestSkillIndex1 chestSkillIndex2 "
    "obstacleCount obstacleRuleEmptyCount obstacleRuleUnlockCount obstacleOptions obstacleIndex "
    "obstacleSpawnCount commandEnemyTagIndex selectedTower towerInspectorPropertyIndex "
    "towerInspectorBonusIndex towerInspectorBonusValue";

class WebService : public ConsoleFixture {
protected:
    void SetUp() override {
        // The settings are given before the game starts. The port is read from the state
        // afterwards, because the server may have moved on from the first port if that was taken.
        DeveloperTools::Ask(DeveloperTools{.web = TestSettings(), .keepsJournal = {}});
        StartOnOpenBoard(*this);
        port_ = Console().GetWebState().Find("serverPort")->AsInt32();
    }

    // Status and body.
    std::pair<std::string, std::string> Ask(const std::string& request) {
        Client client(port_, request);
        // Steps the game between pumps, since commands are carried out on its main thread, which
        // is this one.
        Await(client, [&] { Step(); });
        return {client.Status(), client.Body()};
    }

    int port_ = 0;
};

TEST_F(WebService, ACommandIsAnsweredWithTheStateAfterIt) {
    // The additional member "later" must not keep the command from being carried out.
    const auto [status, body] = Ask(CommandRequest(R"({"command":"game.setCoins","text":"42","later":[]})"));
    ASSERT_EQ(status, "200");
    const JsonValue reply = ParseJson(body);
    EXPECT_EQ(reply.Find("message")->AsText(), "已执行: game.setCoins");
    const JsonValue& state = *reply.Find("state");
    std::vector<std::string> members;
    for (const JsonMember& member : state.Members()) members.emplace_back(member.name);
    // Join keeps the order, so this checks the order of the members as well as their names. A
    // member that is added, renamed or moved has to be changed in kStateMembers too.
    EXPECT_EQ(Join(members, " "), kStateMembers);
    EXPECT_EQ(state.Find("sections")->Items().size(), 16u);
    EXPECT_EQ(state.Find("coin")->AsInt32(), 42);
    EXPECT_EQ(state.Find("gameState")->AsText(), "Shop");
    EXPECT_TRUE(state.Find("selectedTower")->IsNull());

    TowerBase& tower = PutTower(*this, "T_Pistol", {1, 1});
    State().highlightedItem = tower.Object();
    // With no index sent and index2 at 1, the 5 arrives in addBonus of the first property. The
    // parsed reply is kept in a variable because properties below refers into it.
    const JsonValue edited =
        ParseJson(Ask(CommandRequest(R"({"command":"tower.modify","index2":1,"text":"5"})")).second);
    const auto& properties = edited.Find("state")->Find("selectedTower")->Find("properties")->Items();
    ASSERT_EQ(properties.size(), 6u);
    EXPECT_EQ(properties[0].Find("addBonus")->AsFloat(), 5);
    // Compared with what the tower itself reports now, which shows that the reply was built after
    // the change.
    EXPECT_EQ(properties[0].Find("realValue")->AsFloat(), tower.ReadPropertyValue(EUnitProperty::Atk));
}

TEST_F(WebService, ACommandMayTakeTheInspectedUnitAway) {
    State().showMenu = State().itemInspector = true;
    // Exports the board and imports it again while one of its units is being inspected. The reply
    // carries the state of the selected tower, so it has to cope with that unit being replaced by
    // its own command. The request holds no code; the import takes it from the console's state.
    const auto replaceBoard = [&](SceneObject& inspected) {
        State().highlightedItem = inspected;
        State().buildCode = BuildTransferService::ExportCurrentBuildToCode();
        EXPECT_EQ(Ask(CommandRequest(R"({"command":"build.import"})")).first, "200");
    };
    replaceBoard(PutTower(*this, "T_Pistol", {1, 1}).Object());
    // The same for a unit in the storage box, which stands on no cell.
    replaceBoard(StorageBoxController::Instance()->StoreNew("T_Pistol")->Object());
}

TEST_F(WebService, BadAndForeignRequestsAreRefusedAndChangeNothing) {
    // Would set the coins to 77 if a refused request got through; the check at the end of the test
    // would see it.
    const std::string json = "Content-Type: application/json\r\n",
                      rich = R"({"command":"game.setCoins","text":"77"})";
    struct Case {
        const char* name;
        std::string request, status, says;
    };
    const Case cases[] = {
        {"the page", Get("/"), "200", "<title>DbgHelper Web</title>"},
        {"small letters and a query", "get /api/state?x=1 HTTP/1.1\r\n\r\n", "200", R"("ok":true)"},
        {"its own origin",
         CommandRequest(R"({"command":"build.clear"})", json + "Origin: http://localhost:9\r\n"), "200",
         "已执行"},
        {"capitals", Get("/API/STATE"), "404", "Not Found"},
        {"a command by GET", Get("/api/command"), "404", "Not Found"},
        {"a file", Get("/../../etc/passwd"), "404", "Not Found"},
        {"one word", "GET\r\n\r\n", "400", "请求格式错误"},
        {"nothing", "\r\n\r\n", "400", "请求格式错误"},
        {"an endless header", std::string(300'000, '\xff'), "400", "请求格式错误"},
        {"a huge body",
         CommandRequest(R"({"command":"game.setCoins","text":")" + std::string(5'000'000, '7') + "\"}"),
         "400", R"("ok":false)"},
        {"a deep body", CommandRequest(std::string(100'000, '[')), "400", R"("ok":false)"},
        {"no length", "POST /api/command HTTP/1.1\r\n" + json + "Content-Length: x\r\n\r\n" + rich, "400",
         "缺少调试命令"},
        {"wrong types", CommandRequest(R"({"command":7,"index":"1"})"), "400", "缺少调试命令"},
        {"huge numbers", CommandRequest(R"({"command":"enemy.killDummy","index":1e999,"value":-1e999})"),
         "200", "已执行"},
        {"a failed import", CommandRequest(R"({"command":"build.importClipboard","text":"C1:AAAAA"})"), "400",
         "Build码长度不合法"},
        {"a foreign page", CommandRequest(rich, json + "Origin: http://evil.example\r\n"), "403", "拒绝"},
        {"a page on another port", CommandRequest(rich, json + "Origin: http://localhost:8080\r\n"), "403",
         "拒绝"},
        {"a sandboxed page", CommandRequest(rich, json + "Origin: null\r\n"), "403", "拒绝"},
        {"a foreign name for this machine", Get("/api/state", "Host: 127.0.0.1.evil.example\r\n"), "403",
         "拒绝"},
        {"a form", CommandRequest(rich, "Content-Type: text/plain; application/json\r\n"), "415",
         "application/json"},
        {"no type", CommandRequest(rich, ""), "415", "application/json"},
    };
    const LogCapture log;
    const int coins = CoinManager::Instance()->Coin();
    for (const Case& row : cases) {
        SCOPED_TRACE(row.name);
        const auto [status, body] = Ask(row.request);
        EXPECT_EQ(status, row.status);
        EXPECT_NE(body.find(row.says), std::string::npos) << body.substr(0, 200);
    }
    // The headers take 101 bytes, so the cut at 130 leaves 29 of the 39 bytes that Content-Length
    // promises.
    Client cutShort(port_, CommandRequest(rich).substr(0, 130));
    // Tells the server that the other ten bytes will not come; without it the server would wait
    // for transferTimeout.
    cutShort.StopSending();
    Await(cutShort);
    EXPECT_EQ(cutShort.Status(), "400");
    EXPECT_EQ(CoinManager::Instance()->Coin(), coins);
}

TEST_F(WebService, SlowClientsHoldUpNeitherAHundredOthersNorTheGame) {
    const std::string request = CommandRequest(R"({"command":"game.coins","value":1})");
    CoinManager::Instance()->SetCoin(0);
    // slow has sent nothing yet. deaf has asked for the state, but it is never pumped again and so
    // never reads the reply.
    Client slow(port_, ""), deaf(port_, Get("/api/state"));
    std::list<Client> crowd;
    // All hundred connect before the first is awaited. Numbers 0, 10 and so on to 90 send the
    // command, which makes ten coins; the other ninety ask for the state.
    for (int i = 0; i < 100; ++i) crowd.emplace_back(port_, i % 10 == 0 ? request : Get("/api/state"));
    for (Client& client : crowd) {
        Await(client, [&] { Step(); });
        ASSERT_EQ(client.Status(), "200");
        EXPECT_TRUE(ParseJson(client.Body()).Find("ok")->AsBool());
    }
    EXPECT_EQ(CoinManager::Instance()->Coin(), 10);

    // A byte in each frame.
    for (const char byte : request) {
        // Sends the byte queued in the round before, so the last byte is still unsent when the
        // loop ends. The request is thus incomplete throughout, and an ended reply here would be
        // wrong.
        ASSERT_FALSE(slow.Pump());
        Step();
        slow.Send({&byte, 1});
    }
    Await(slow, [&] { Step(); });
    EXPECT_EQ(CoinManager::Instance()->Coin(), 11);
}

TEST_F(WebService, ThePageWorksInABrowser) {
    if (!LongTests()) GTEST_SKIP() << "It starts Chromium: only with GAME_LONG_TESTS.";
    // Kept as the way back to an empty board, after the code with the pistol has been written for
    // the script.
    const std::string empty = BuildTransferService::ExportCurrentBuildToCode();
    PutUnit(*this, "T_Pistol", {1, 1});
    const FilePath folder = PersistentDirectory();
    WriteFile(folder / "code.txt", BuildTransferService::ExportCurrentBuildToCode());
    // Clears the pistol away again, so that one found on the cell at the end must have come from
    // the page.
    ASSERT_TRUE(BuildTransferService::ImportBuildFromCode(empty, true));
    CoinManager::Instance()->SetCoin(37);

    // The script checks what the page shows; here is checked what reached the game.
    auto browser = std::async(std::launch::async, [&] {
        // Blocks until the script has ended, hence the thread of its own: the game must keep
        // stepping to answer the page.
        return std::system(Format("node src/debug_console/web/drive_page.mjs http://127.0.0.1:{0}/ '{1}'",
                                  port_, folder.string())
                               .c_str());
    });
    const LogCapture log;
    std::set<std::string> held;
    // The wait also paces the loop, at about one step in 10 ms.
    while (browser.wait_for(10ms) != std::future_status::ready) {
        Step();
        if (Held().empty()) continue;
        // Noted before it is set down, as the hand may be empty afterwards. The cell used for that
        // is well away from {1, 1}, which is checked below.
        held.insert(Held());
        SetDownAt({9, 1});
    }
    // Zero means that the script ended without a failure.
    EXPECT_EQ(browser.get(), 0);
    EXPECT_THAT(held, ElementsAre("T_Revolver"));
    ASSERT_TRUE(UnitOnCell({1, 1}));
    EXPECT_EQ(GridUnitManager::GetUnitID(UnitOnCell({1, 1})), "T_Pistol");
}

}  // namespace
}  // namespace game
