// The audio outlet on a PulseAudio server of the test's own.
#include <SDL.h>
#include <gmock/gmock.h>
#include <sys/socket.h>
#include <sys/un.h>

#include <fstream>
#include <optional>
#include <thread>

#include "engine/audio/TestAudioPipeline.h"
#include "tests/support/ChildProcess.h"
#include "tests/support/TemporaryFolder.h"
#include "tests/support/ThreadShortage.h"

namespace com::zq::qxm::test {
namespace {

using testing::DoubleNear;

// A PulseAudio process with its sockets and settings in a temporary folder. After stop(), start()
// brings up a fresh process at the same address, with none of the sinks loaded before.
class SoundServer {
public:
    SoundServer() { start(); }

    void start() {
        const auto module = [this](const std::string& protocol, const std::string& socket) {
            return "module-" + protocol + "-protocol-unix socket=" + path(socket);
        };
        // A socket file left by the previous process would end the wait below before the new one
        // listens.
        std::filesystem::remove(path("sound"));
        // With -n the server skips its default script, so it has just the two protocol modules
        // named here and no sink until a test loads one. HOME and XDG_RUNTIME_DIR keep it away
        // from the user's own settings and server.
        mProcess.emplace(std::vector<std::string>{
            "env", "HOME=" + path(), "XDG_RUNTIME_DIR=" + path(),
            "DBUS_SESSION_BUS_ADDRESS=disabled:", "pulseaudio", "-n", "--daemonize=no", "--use-pid-file=no",
            "--exit-idle-time=-1", "--log-level=error", "-L", module("cli", "commands"), "-L",
            module("native", "sound") + " auth-anonymous=1"});
        // The command module is named first, so its socket is there too once this one shows up.
        while (!std::filesystem::exists(path("sound")))
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    void stop() { mProcess.reset(); }
    void hang() const { mProcess->halt(); }

    // A line of PulseAudio's command language, which has been carried out when this returns.
    void tell(std::string command) const {
        sockaddr_un address{AF_UNIX, {}};
        // The address starts out zeroed and the last byte is left alone, so the path stays
        // terminated.
        path("commands").copy(address.sun_path, sizeof(address.sun_path) - 1);
        const int connection = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
        ASSERT_EQ(connect(connection, reinterpret_cast<sockaddr*>(&address), sizeof(address)), 0);
        command += '\n';
        ASSERT_EQ(write(connection, command.data(), command.size()), static_cast<ssize_t>(command.size()));
        // Tells the server that no more commands follow. It hangs up when it has carried out the
        // line, so reading to the end is what makes this call wait.
        shutdown(connection, SHUT_WR);
        for (char answer; read(connection, &answer, 1) == 1;) {
        }
        close(connection);
    }

    std::string path(const std::string& name = "") const { return mFolder.path() / name; }
    std::string address() const { return "unix:" + path("sound"); }

private:
    // Declared before the process, so that the folder is removed only after the process has gone.
    const ::test::TemporaryFolder mFolder;
    std::optional<::test::ChildProcess> mProcess;
};

class AudioOutletOnServer : public testing::Test {
protected:
    // The server member is already running when this body starts, so its address can be handed to
    // the client library through the environment. A driver name set from outside is dropped, as it
    // would keep SDL from choosing for itself.
    AudioOutletOnServer() {
        unsetenv("SDL_AUDIODRIVER");
        setenv("PULSE_SERVER", server.address().c_str(), 1);
        format.freq = 48000;
        format.format = AUDIO_S16SYS;
        format.channels = 2;
        format.samples = 2048;
    }

    SDL_AudioSpec format{};
    SoundServer server;
};

// Comes first: once a server has answered, the process leaves its sound to no other.
TEST_F(AudioOutletOnServer, OneThatHasNeverAnsweredLeavesTheSoundToSdlWhenItGoes) {
    // Gives ALSA a device that swallows all sound, so that SDL has something to open on a machine
    // without a sound card.
    std::ofstream(server.path("asound.conf")) << "pcm.null { type null }";
    setenv("ALSA_CONFIG_PATH", server.path("asound.conf").c_str(), 1);
    setenv("AUDIODEV", "null", 1);
    server.tell("load-module module-null-sink");
    server.hang();
    // An attempt may go on in the background for a moment. The second waits for the first to end.
    for (int i = 0; i < 2; ++i) EXPECT_FALSE(SDLAudioManager::instance().open(format));
    server.stop();
    SDLAudioManager::Device device;  // which a busy machine may take too long to open
    for (int i = 0; i < 10 && !device; ++i) device = SDLAudioManager::instance().open(format);
    ASSERT_TRUE(device);
    SDLAudioManager::instance().close(device);
    while (SDL_WasInit(SDL_INIT_AUDIO)) std::this_thread::sleep_for(std::chrono::milliseconds(5));
}

TEST_F(AudioOutletOnServer, PlaysEverySampleOnceThroughPauses) {
    // The sink writes what it plays into a named pipe in the server's folder, where the listener
    // can compare it sample by sample.
    server.tell("load-module module-pipe-sink format=s16le rate=44100 channels=2 file=" +
                server.path("heard"));
    Sound sound{.sampleRate = 44100, .samples = {}};
    // Reads blocks of 1024 stereo pairs, 4096 bytes each. A shorter rest at the end fails the read
    // and is dropped, which the zero frames pushed after the tone make harmless.
    std::thread listener([&] {
        std::ifstream pipe(server.path("heard"), std::ios::binary);
        for (int16_t samples[2048]; pipe.read(reinterpret_cast<char*>(samples), sizeof(samples));)
            sound.append(samples, 2);
    });
    constexpr int kFrames = 60;
    {
        TestAudioPipeline pipeline;
        pipeline.script.usesSdl = true;
        pipeline.tone.format = kPcmStereo;
        pipeline.start();
        pipeline.play(kFrames);
        ASSERT_TRUE(pipeline.events->awaitMessage(MessageKind::kAudioRenderStart));
        for (int i = 1; i <= 5; ++i) {
            pipeline.tell(AVCtlPack0(pack::kPause));
            // Each round waits for its own pause to be reported. Without that, a resume could
            // overtake the pause and the round would test nothing.
            ASSERT_TRUE(
                pipeline.events->await([&](auto& log) { return log.count(MessageKind::kPaused) == i; }));
            pipeline.tell(AVCtlPack0(pack::kResume));
        }
        // Zeros push the end of the tone through the buffers and into a whole block of the
        // listener. They are erased with the other silences.
        for (int i = 0; i < 40; ++i) pipeline.push(constantFrame(kPcmStereo, {0}).release());
        pipeline.finish();
    }
    // The listener reads until the pipe's writer goes, so joining it before this would wait
    // forever.
    server.stop();
    listener.join();

    // Without the silences: a busy machine makes some.
    std::erase(sound.samples, 0);
    Sound expected;
    Tone tone{.format = kPcmStereo};
    for (int i = 0; i < kFrames; ++i) expected.append(*tone.next());
    // Zeros within the tone itself were erased from the heard sound too, so they have to go here
    // for the two to line up.
    std::erase(expected.samples, 0);
    EXPECT_THAT(sound.samples, testing::Pointwise(DoubleNear(0.0001), expected.samples));
}

// As when headphones join: they are a sink that is late.
TEST_F(AudioOutletOnServer, KnowsTheDelayOfWhicheverSinkItIsMovedTo) {
    // A second server with a folder of its own. The first one reaches it through the tunnel sink,
    // which stands for the late device.
    const SoundServer remote;
    remote.tell("load-module module-null-sink");
    server.tell("load-module module-null-sink sink_name=near");
    server.tell("load-module module-tunnel-sink sink_name=far latency_msec=500 server=" + remote.address());
    server.tell("set-default-sink near");

    TestAudioPipeline pipeline;
    pipeline.script.usesSdl = true;
    pipeline.start();
    pipeline.play(1000);
    ASSERT_TRUE(pipeline.events->awaitMessage(MessageKind::kAudioRenderStart));
    // Polls for about 30 s, since a move shows in the latency only after a while. Both bounds are
    // exclusive.
    const auto latencyBecomes = [&](int32_t leastMs, int32_t mostMs) {
        for (int i = 0; i < 3000; ++i) {
            const int32_t latencyMs = pipeline.outlet->getIntValue(key::kAudioLatency, 0);
            if (latencyMs > leastMs && latencyMs < mostMs) return true;
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
        return false;
    };
    EXPECT_TRUE(latencyBecomes(0, 500));
    // The server's buffer has to grow with the sink's, or the sound would have gaps.
    server.tell("set-default-sink far");
    // The tunnel's 500 ms alone would not pass. More than 900 ms takes a server buffer that has
    // grown along with it.
    EXPECT_TRUE(latencyBecomes(900, 5000));
    server.tell("set-default-sink near");
    EXPECT_TRUE(latencyBecomes(0, 500));
}

// Where there is no sound card the sink has up to 2 s of silence ahead when a stream comes.
TEST_F(AudioOutletOnServer, PlaysOnWhileTheSinkHasSilenceAhead) {
    server.tell("load-module module-null-sink");
    TestAudioPipeline pipeline;
    pipeline.script.usesSdl = true;
    pipeline.start();
    pipeline.play(1000);
    ASSERT_TRUE(pipeline.events->awaitMessage(MessageKind::kAudioRenderStart));
    // Watches 3 s of playing, longer than the silence ahead can last. A stream queued behind that
    // silence would show up as a latency of 1000 ms or more.
    while (pipeline.clock()->getTime() < 3000) {
        ASSERT_LT(pipeline.outlet->getIntValue(key::kAudioLatency, 0), 1000);
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
}

TEST_F(AudioOutletOnServer, GivesTheServerEnoughForABusyMoment) {
    server.tell("load-module module-null-sink norewinds=1");  // has little silence ahead
    SDLAudioDevice device;
    ASSERT_EQ(device.openOnServer(format), PulseStream::kPlays);
    int64_t longestNs = 0;
    // The delay varies while the server is being filled, so the largest one counts. The loop ends
    // as soon as 100 ms is reached, or after 3000 rounds.
    for (int i = 0; i < 3000 && longestNs < 100'000'000; ++i) {
        longestNs = std::max(longestNs, device.delayNs());
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    EXPECT_GE(longestNs, 100'000'000);
}

TEST_F(AudioOutletOnServer, HasNoDeviceWhileTheSystemRefusesAThread) {
    ::test::refusedThreads = ::test::kAllThreads;
    // The expected answer is that the device is still opening, not that it has failed. EXPECT lets
    // the test go on to the reset below, without which later tests would get no threads either.
    EXPECT_EQ(SDLAudioDevice().openOnServer(format), PulseStream::kOpening);
    ::test::refusedThreads = 0;
}

TEST_F(AudioOutletOnServer, IsAskedForNoMoreChannelsThanItKnows) {
    server.tell("load-module module-null-sink");
    TestAudioPipeline pipeline;
    pipeline.script.usesSdl = true;
    // One channel more than the 32 that PulseAudio allows. The failure has to be told once, though
    // ten frames are pushed.
    pipeline.tone.format = {AV_SAMPLE_FMT_S16, 48000, 33};
    pipeline.start();
    pipeline.play(10);
    EXPECT_EQ(pipeline.finish().count(MessageKind::kOpenDeviceFail), 1);
}

TEST_F(AudioOutletOnServer, KeepsTheTimeUntilThereIsASink) {
    constexpr char kLoadSink[] = "load-module module-null-sink";
    TestAudioPipeline pipeline;
    pipeline.script.usesSdl = true;
    pipeline.start();
    pipeline.play(3000);
    // Waits for the opening with exactly this number, so that the second wait can't be satisfied
    // by the first device.
    const auto awaitDevice = [&](int count) {
        return pipeline.events->await(
            [=](auto& log) { return log.count(MessageKind::kDeviceOpened) == count; });
    };
    ASSERT_TRUE(pipeline.events->awaitMessage(MessageKind::kOpenDeviceFail));
    while (pipeline.clock()->getTime() < 200) std::this_thread::sleep_for(std::chrono::milliseconds(5));
    server.tell(kLoadSink);
    ASSERT_TRUE(awaitDevice(1));

    // The only sink goes, then the server.
    server.tell("unload-module module-null-sink");
    server.stop();
    // The clock has to pass this by 200 ms while there is no server at all, which shows that time
    // doesn't hang on the device.
    const int64_t lostAtMs = pipeline.clock()->getTime();
    while (pipeline.clock()->getTime() < lostAtMs + 200)
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    server.start();
    // The new process knows nothing of the sink loaded into the old one.
    server.tell(kLoadSink);
    EXPECT_TRUE(awaitDevice(2));
}

// As soon after the opening as that, the sink may still have silence ahead, which is being passed.
TEST_F(AudioOutletOnServer, GoesOnAfterAPauseInWhichTheServerWasStartedAgain) {
    constexpr char kLoadSink[] = "load-module module-null-sink";
    server.tell(kLoadSink);
    TestAudioPipeline pipeline;
    pipeline.script.usesSdl = true;
    pipeline.start();
    pipeline.play(3000);
    ASSERT_TRUE(pipeline.events->awaitMessage(MessageKind::kAudioRenderStart));
    pipeline.tell(AVCtlPack0(pack::kPause));
    ASSERT_TRUE(pipeline.events->awaitMessage(MessageKind::kPaused));
    server.stop();
    server.start();
    server.tell(kLoadSink);
    pipeline.tell(AVCtlPack0(pack::kResume));
    // The first opening was before the pause. The second shows that the outlet left the dead
    // connection for the new server.
    EXPECT_TRUE(pipeline.events->await([](auto& log) { return log.count(MessageKind::kDeviceOpened) == 2; }));
}

}  // namespace
}  // namespace com::zq::qxm::test
