/*
 * A background thread accepts TLS connections one at a time on a port chosen by the system, stores
 * each request's text and sends back a bare status line with two headers. The constructor has the
 * port and the certificate file ready before the thread starts, so Url() can be used as soon as it
 * returns. The test's thread and the server's share the request list under a mutex, while the two
 * public atomics steer the answers as they are given.
 */
#pragma once

#include "engine/base/error.h"
#include "engine/storage/files.h"

#include <netinet/in.h>
#include <openssl/pem.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <csignal>
#include <mutex>
#include <thread>

namespace game {

// A server on the loopback address that keeps what it is sent. Its certificate is made on the spot and signed
// by itself.
class TestHttpsServer {
public:
    struct Options {
        std::string certifiedAddress = "127.0.0.1";
        int newestProtocol = TLS1_3_VERSION;
    };

    TestHttpsServer(const engine::FilePath& certificateFile, const Options& options) {
        // OpenSSL 3 refuses protocols before TLS 1.2 at higher security levels, so without level 0
        // a low newestProtocol would fail on the server's own side.
        SSL_CTX_set_security_level(context_, 0);
        SSL_CTX_set_min_proto_version(context_, TLS1_VERSION);
        SSL_CTX_set_max_proto_version(context_, options.newestProtocol);
        Certify(certificateFile, options.certifiedAddress);
        // The port is left at zero, which lets the system pick a free one; getsockname then reads
        // it back into the same structure.
        sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
        socklen_t size = sizeof address;
        auto* general = reinterpret_cast<sockaddr*>(&address);
        if (bind(socket_, general, size) != 0 || listen(socket_, 4) != 0 ||
            getsockname(socket_, general, &size) != 0)
            engine::ThrowInvalidOperation("The test's server has no port.");
        port_ = ntohs(address.sin_port);
        thread_ = std::thread([this] { Serve(); });
    }

    ~TestHttpsServer() {
        // A thread waiting in Answer must be let go first, or join would never return. The
        // shutdown then wakes accept with an error, which ends the loop. The socket and the
        // context are released only after the join, since the thread uses both.
        isAnswering = true;
        shutdown(socket_, SHUT_RDWR);
        thread_.join();
        close(socket_);
        SSL_CTX_free(context_);
    }

    std::string Url() const { return "https://127.0.0.1:" + std::to_string(port_) + "/report"; }
    std::vector<std::string> Requests() const {
        const std::lock_guard lock(mutex_);
        return requests_;
    }

    std::atomic<int> status = 200;
    // While false, a request that has come gets no answer.
    std::atomic<bool> isAnswering = true;

private:
    void Certify(const engine::FilePath& file, const std::string& address) {
        EVP_PKEY* key = EVP_EC_gen("P-256");
        X509* certificate = X509_new();
        X509_set_version(certificate, X509_VERSION_3);
        // Valid from an hour ago until an hour ahead.
        X509_gmtime_adj(X509_getm_notBefore(certificate), -3600);
        X509_gmtime_adj(X509_getm_notAfter(certificate), 3600);
        X509_NAME* name = X509_get_subject_name(certificate);
        X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_ASC, reinterpret_cast<const unsigned char*>("test"),
                                   -1, -1, 0);
        X509_set_issuer_name(certificate, name);
        // Clients compare a numeric address with this extension, not with the common name.
        X509_EXTENSION* names =
            X509V3_EXT_conf_nid(nullptr, nullptr, NID_subject_alt_name, ("IP:" + address).c_str());
        X509_add_ext(certificate, names, -1);
        X509_EXTENSION_free(names);
        X509_set_pubkey(certificate, key);
        // The signature covers all fields set above, so it has to come last.
        X509_sign(certificate, key, EVP_sha256());
        SSL_CTX_use_certificate(context_, certificate);
        SSL_CTX_use_PrivateKey(context_, key);
        // Only the certificate is written, never the key, so that a client can be told to trust
        // it.
        BIO* out = BIO_new_file(file.c_str(), "w");
        PEM_write_bio_X509(out, certificate);
        BIO_free(out);
        X509_free(certificate);
        EVP_PKEY_free(key);
    }

    void Serve() {
        // A client that hangs up must not end the tests.
        sigset_t brokenPipe;
        sigemptyset(&brokenPipe);
        sigaddset(&brokenPipe, SIGPIPE);
        pthread_sigmask(SIG_BLOCK, &brokenPipe, nullptr);
        // The loop's last part closes the client after each turn, also when the handshake failed;
        // such a client leaves no request behind.
        for (int client = 0; (client = accept(socket_, nullptr, nullptr)) >= 0; close(client)) {
            SSL* link = SSL_new(context_);
            SSL_set_fd(link, client);
            if (SSL_accept(link) == 1) Answer(link);
            SSL_free(link);
        }
    }

    // Content-Length must be present in this spelling. With the blank line at 100 and a length of
    // 20, the request is whole at 124 bytes.
    static bool IsWhole(const std::string& request) {
        const std::size_t body = request.find("\r\n\r\n"), length = request.find("Content-Length: ");
        return body != std::string::npos &&
               request.size() >= body + 4 + std::stoul(request.substr(length + 16, 12));
    }

    void Answer(SSL* link) {
        std::string request;
        char piece[16384];
        for (int size = 0; !IsWhole(request) && (size = SSL_read(link, piece, sizeof piece)) > 0;)
            request.append(piece, static_cast<std::size_t>(size));
        if (request.empty()) return;
        {
            // The request is kept before the wait for isAnswering, so a test can see that it came
            // while the client still waits. The lock ends here too, or Requests() would block
            // during that wait.
            const std::lock_guard lock(mutex_);
            requests_.push_back(std::move(request));
        }
        while (!isAnswering) std::this_thread::sleep_for(std::chrono::milliseconds(1));
        // The status is read only now, after the wait. With a redirect status, a client that
        // follows Location would show up as a second request.
        const std::string answer =
            "HTTP/1.1 " + std::to_string(status) + " X\r\nLocation: /elsewhere\r\nContent-Length: 0\r\n\r\n";
        SSL_write(link, answer.data(), static_cast<int>(answer.size()));
    }

    SSL_CTX* context_ = SSL_CTX_new(TLS_server_method());
    int socket_ = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0), port_ = 0;
    mutable std::mutex mutex_;
    std::vector<std::string> requests_;
    std::thread thread_;
};

}  // namespace game
