/*
 * Carries a test server's bytes over a plain socket or over TLS, with a certificate made at run
 * time. Once acceptTls() has set mTls, transfers go through OpenSSL; until then they use the
 * socket directly. A failed transfer is told by false, whatever the cause.
 */
#include "tests/support/Connection.h"

#include <openssl/pem.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <filesystem>

namespace test {

TlsIdentity::TlsIdentity(const TlsNames& names)
    : mContext(SSL_CTX_new(TLS_server_method())),
      mCertificateFile(std::filesystem::temp_directory_path() / "live-origin-XXXXXX") {
    constexpr long kDay = 24 * 60 * 60;
    EVP_PKEY* key = EVP_EC_gen("P-256");
    X509* certificate = X509_new();
    X509_set_version(certificate, X509_VERSION_3);
    // Valid from a day ago, so a client whose clock is a little behind accepts it too.
    X509_gmtime_adj(X509_getm_notBefore(certificate), -kDay);
    X509_gmtime_adj(X509_getm_notAfter(certificate), kDay);
    X509_NAME* name = X509_get_subject_name(certificate);
    X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_ASC,
                               reinterpret_cast<const unsigned char*>(names.common.c_str()), -1, -1, 0);
    X509_set_issuer_name(certificate, name);
    X509_EXTENSION* alternative =
        X509V3_EXT_conf_nid(nullptr, nullptr, NID_subject_alt_name, names.alternative.c_str());
    X509_add_ext(certificate, alternative, -1);
    X509_set_pubkey(certificate, key);
    X509_sign(certificate, key, EVP_sha256());
    // The context takes references of its own, so both objects can be freed below.
    SSL_CTX_use_certificate(mContext, certificate);
    SSL_CTX_use_PrivateKey(mContext, key);

    // mkstemp() replaces the six X in mCertificateFile itself, which gives the destructor the real
    // name to unlink.
    FILE* file = fdopen(mkstemp(mCertificateFile.data()), "w");
    PEM_write_X509(file, certificate);
    PEM_write_PrivateKey(file, key, nullptr, nullptr, 0, nullptr, nullptr);
    fclose(file);
    X509_EXTENSION_free(alternative);
    X509_free(certificate);
    EVP_PKEY_free(key);
}

TlsIdentity::~TlsIdentity() {
    unlink(mCertificateFile.c_str());
    SSL_CTX_free(mContext);
}

Connection::~Connection() {
    // SSL_free() accepts null and leaves a descriptor given by SSL_set_fd() open, so the socket is
    // closed separately.
    SSL_free(mTls);
    close(mSocket);
}

bool Connection::acceptTls(const TlsIdentity& identity) {
    mTls = SSL_new(identity.context());
    SSL_set_fd(mTls, mSocket);
    return SSL_accept(mTls) == 1;
}

std::string Connection::serverName() const {
    const char* name = mTls ? SSL_get_servername(mTls, TLSEXT_NAMETYPE_host_name) : nullptr;
    return name ? name : "";
}

bool Connection::receive(std::string* text) {
    char buffer[4096];
    const ssize_t count =
        mTls ? SSL_read(mTls, buffer, sizeof(buffer)) : recv(mSocket, buffer, sizeof(buffer), 0);
    if (count > 0) text->append(buffer, count);
    return count > 0;
}

bool Connection::send(std::string_view bytes) {
    while (!bytes.empty()) {
        const ssize_t count = mTls ? SSL_write(mTls, bytes.data(), static_cast<int>(bytes.size()))
                                   : ::send(mSocket, bytes.data(), bytes.size(), MSG_NOSIGNAL);
        if (count <= 0) return false;
        // The socket may take only a part, and the loop goes on with the rest.
        bytes.remove_prefix(count);
    }
    return true;
}

bool Connection::isClosedByPeer() const {
    // POLLRDHUP tells that the peer has ended its sending, even while unread bytes remain.
    pollfd state = {mSocket, POLLRDHUP, 0};
    return poll(&state, 1, 0) > 0;
}

void Connection::finish() {
    // A TLS farewell is possible only after a complete handshake.
    if (mTls && SSL_is_init_finished(mTls)) SSL_shutdown(mTls);
    shutdown(mSocket, SHUT_WR);
}

// The descriptor stays open, so its number can't pass to another socket while a thread still uses
// it.
void Connection::cut() { shutdown(mSocket, SHUT_RDWR); }

}  // namespace test
