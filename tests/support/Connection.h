// The server's side of TCP and TLS on loopback.
#pragma once

#include <memory>
#include <string>
#include <string_view>

struct ssl_st;
struct ssl_ctx_st;

namespace test {

// The names in a certificate.
struct TlsNames {
    std::string common = "origin";
    std::string alternative = "DNS:localhost,DNS:live.test,IP:127.0.0.1";
};

// A self-signed certificate, made anew.
class TlsIdentity {
public:
    explicit TlsIdentity(const TlsNames& names = {});
    ~TlsIdentity();
    TlsIdentity(const TlsIdentity&) = delete;
    TlsIdentity& operator=(const TlsIdentity&) = delete;

    ssl_ctx_st* context() const { return mContext; }
    const std::string& certificateFile() const { return mCertificateFile; }  // with the key

private:
    ssl_ctx_st* mContext;
    std::string mCertificateFile;
};

// Belongs to one thread, which has SIGPIPE blocked; cut() may come from any.
class Connection {
public:
    explicit Connection(int socket) : mSocket(socket) {}
    ~Connection();
    Connection(const Connection&) = delete;
    Connection& operator=(const Connection&) = delete;

    bool acceptTls(const TlsIdentity& identity);
    std::string serverName() const;  // as the client has sent it for TLS

    bool receive(std::string* text);  // appends; false at the end
    bool send(std::string_view bytes);
    bool isClosedByPeer() const;

    void finish();  // the orderly end
    void cut();     // fails the present and all later operations

private:
    const int mSocket;
    ssl_st* mTls = nullptr;
};

}  // namespace test
