// Plays from servers that we didn't write: FFmpeg and nginx.
#include <gmock/gmock.h>

#include <fstream>
#include <iomanip>

#include "api/tests/TestHost.h"
#include "engine/front/TestPlay.h"
#include "tests/support/ChildProcess.h"
#include "tests/support/TemporaryFolder.h"

namespace tesselplayer::orvane {
namespace {

using nimbrel::qxplayer::eventually;
using nimbrel::qxplayer::mediaPath;
using testing::IsEmpty;
namespace notice = com::zq::qxm::notice;

// Asks the kernel, because FFmpeg would take a trial connection for its one client.
bool isListening(int port) {
    std::ostringstream entry;
    entry << "0100007F:" << std::uppercase << std::hex << std::setfill('0') << std::setw(4) << port
          << " 00000000:0000 0A";
    return test::readFile("/proc/net/tcp").find(entry.str()) != std::string::npos;
}

// Runs foreign servers as child processes on a port that a LiveOrigin reserves. A test starts its
// server first, then plays from address(). Members go in reverse order, so mServers is destroyed
// first, while the port, the certificate and the folder that the servers use still exist.
class ForeignServer : public PlayerTest {
protected:
    ForeignServer() {
        mPortKeeper.setRefusing(true);
        player->setConfig(config);
    }

    int port() const { return mPortKeeper.port(); }
    std::string address(const std::string& scheme, const std::string& path) const {
        return scheme + "://127.0.0.1:" + std::to_string(port()) + path;
    }

    // Returns once something listens on the reserved port, so a player that connects afterwards
    // isn't turned away by a server that is still starting. A failed ASSERT_TRUE leaves only this
    // function; the test that called it goes on.
    void start(std::vector<std::string> command) {
        mServers.emplace_back(std::move(command));
        ASSERT_TRUE(eventually([this] { return isListening(mPortKeeper.port()); }));
    }

    // It sends the sample round and round, in real time.
    static std::vector<std::string> ffmpeg(std::initializer_list<std::string> output) {
        // "-re" and "-stream_loop" are input options and so have to stand before "-i", while the
        // caller's output options come last. "-c copy" passes the coded pictures and sound on as
        // they are, so key frames stay where the sample has them.
        std::vector<std::string> command = {"ffmpeg", "-nostdin", "-v", "fatal", "-re", "-stream_loop", "-1"};
        command.insert(command.end(), {"-i", mediaPath(kSample), "-c", "copy"});
        command.insert(command.end(), output);
        return command;
    }

    void runNginx(const std::string& servers) {
        const std::string root = folder.path();
        // The temporary stream closes at the end of this statement, so the file is complete before
        // nginx reads it. With "daemon off" and "master_process off" the child process is itself
        // the server, with no others to look after. Relative names such as nginx.pid end up in the
        // folder, which "-p" makes the prefix.
        std::ofstream(root + "/nginx.conf")
            << "load_module /usr/lib/nginx/modules/ngx_rtmp_module.so;"
            << "daemon off; master_process off; pid nginx.pid; events {} " << servers;
        start({"/usr/sbin/nginx", "-e", "stderr", "-p", root, "-c", root + "/nginx.conf"});
    }

    // With TLS; it serves the folder, and passes "/origin/" on to the test origin.
    void startNginx() {
        const std::string root = folder.path();
        std::ostringstream servers;
        // The redirect stays on this server: /moved.flv leads to /origin/live/ and the sample's
        // name, where proxy_pass replaces "/origin/" by the test origin's root. Without buffering
        // nginx hands on each piece of the endless stream as it comes. One file serves as both
        // certificate and key.
        servers << "http { access_log access.log;"
                << "client_body_temp_path t; proxy_temp_path t; fastcgi_temp_path t; uwsgi_temp_path t; "
                   "scgi_temp_path t;"
                << "server { listen 127.0.0.1:" << mPortKeeper.port() << " ssl; root " << root << ";"
                << "ssl_certificate " << mIdentity.certificateFile() << "; ssl_certificate_key "
                << mIdentity.certificateFile() << ";"
                << "location = /moved.flv { return 302 /origin/live/" << kSample << "; }"
                << "location /origin/ { proxy_http_version 1.1; proxy_buffering off; proxy_pass "
                << origin.url("/") << "; } } }";
        // Has to be set before the player connects, or it wouldn't know the certificate.
        setenv("SSL_CERT_FILE", mIdentity.certificateFile().c_str(), 1);
        runNginx(servers.str());
    }

    const test::TemporaryFolder folder;

private:
    test::LiveOrigin mPortKeeper;  // other tests can't get its port meanwhile
    const test::TlsIdentity mIdentity;
    std::list<test::ChildProcess> mServers;
};

TEST_F(ForeignServer, FFmpegSendsFlvOverHttp) {
    start(ffmpeg({"-f", "flv", "-listen", "1", address("http", "/a.flv")}));
    player->setPlayUrl(address("http", "/a.flv").c_str());
    player->play();
    EXPECT_TRUE(await({"video true", "picture 640 360", "picture", "picture"}));
    // Polled apart from the pictures, since sound may begin before or after them.
    EXPECT_TRUE(eventually([this] { return journal->count("audio true") == 1; }));
    EXPECT_THAT(journal->lines("error"), IsEmpty());
}

TEST_F(ForeignServer, FFmpegSendsRtmpToTheEngine) {
    start(ffmpeg({"-f", "flv", "-listen", "1", address("rtmp", "/live/a")}));
    nimbrel::qxplayer::TestPlay play(address("rtmp", "/live/a"), nimbrel::qxplayer::liveOptions());
    EXPECT_TRUE(play.start().awaitMorePictures(25));
}

TEST_F(ForeignServer, NginxSendsRtmpFromWithinAGroupOfPictures) {
    runNginx("rtmp { access_log off; server { listen 127.0.0.1:" + std::to_string(port()) +
             "; application live { live on; } } }");
    const std::string url = address("rtmp", "/live/a");
    // Started after nginx, because it connects as a client itself. As a local object it also goes
    // before the server does.
    const test::ChildProcess publisher(ffmpeg({"-f", "flv", url}));
    // It tells how the pictures are coded only with the next key frame, so it matters when one joins.
    std::list<nimbrel::qxplayer::TestPlay> plays;
    // Each play waits for its sound before the next one joins, which spreads the six over
    // different places between key frames. They stay in the list, so that all of them run at once.
    for (int i = 0; i < 6; ++i) {
        plays.emplace_back(url, nimbrel::qxplayer::liveOptions()).start().await(notice::kAudioRenderStart);
    }
    for (const auto& play : plays) EXPECT_TRUE(play.awaitMorePictures(25));
}

TEST_F(ForeignServer, NginxRedirectsAndSendsChunksOverTls) {
    startNginx();
    player->setPlayUrl(address("https", "/moved.flv").c_str());
    player->play();
    EXPECT_TRUE(await({"video true", "picture 640 360", "picture"}));
    EXPECT_THAT(journal->lines("error"), IsEmpty());

    // Cuts the connections between nginx and the origin, so the player learns of it through the
    // proxy. It has to get pictures again without another play().
    origin.dropClients();
    EXPECT_TRUE(await({"error", "video false", "picture"}));
}

TEST_F(ForeignServer, NginxServesAMovingPlaylistForTimeShift) {
    const test::ChildProcess segmenter(ffmpeg({"-f", "hls", "-hls_time", "1", "-hls_list_size", "5",
                                               "-hls_flags", "split_by_time", folder.path() / "shift.m3u8"}));
    startNginx();
    // Pieces are numbered from 0, so when shift3.ts appears three earlier ones are complete and
    // the playlist has something to offer.
    ASSERT_TRUE(eventually([this] { return std::filesystem::exists(folder.path() / "shift3.ts"); }));

    Json line;
    // Nothing in the folder is called none.flv, so pictures can come only from the playlist.
    line.put("flv", address("https", "/none.flv")).put("dravik", address("https", "/shift.m3u8"));
    player->setProperty("SarnexKeySetTimeShift", 3);
    playDescription(Json().put("data", Json().put("hd", Json().put("main", line))).toString());
    EXPECT_TRUE(await({"video true"}));
    // More than any one playlist holds.
    EXPECT_TRUE(eventually([this] { return journal->pictures > 6 * 25; }));
    // Still one start of the sound, although the playlist has moved on meanwhile: five pieces of
    // about a second hold some 125 pictures, and over 150 have come.
    EXPECT_EQ(journal->count("audio true"), 1u);
    EXPECT_THAT(journal->lines("error"), IsEmpty());
}

}  // namespace
}  // namespace tesselplayer::orvane
