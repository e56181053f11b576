// Every test runs in a process of its own.
#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/fsuid.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/wait.h>

#include <filesystem>
#include <fstream>
#include <future>
#include <latch>
#include <mutex>
#include <semaphore>
#include <set>
#include <thread>

#include "core/base/Quillon.h"
#include "platform/log_file.h"
#include "platform/private_file.h"
#include "platform/record_queue.h"
#include "report/EventDefine.h"
#include "report/Tallyx.h"
#include "tests/support/StuckFile.h"
#include "tests/support/TemporaryFolder.h"
#include "tests/support/ThreadShortage.h"

namespace tesselplayer::depend {
namespace {

namespace fs = std::filesystem;
using platform::readSmallFile;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using namespace std::string_literals;

constexpr unsigned kHangsAfterSeconds = 60;

std::vector<fs::path> filesIn(const fs::path& directory) {
    std::error_code missing;
    return {fs::directory_iterator(directory, missing), {}};
}

Quillon::QuillonConfig configFor(const test::TemporaryFolder& folder) {
    Quillon::QuillonConfig config;
    config.rootPathName = folder.path();
    config.processName = "app";
    config.aid = 7;
    config.did = config.uid = config.appVersion = "1";
    return config;
}

TEST(Tallyx, KeepsTheDeviceIdOfAFolderUnlessItIsGivenOne) {
    const test::TemporaryFolder folder;
    Tallyx record;
    EXPECT_FALSE(record.init());
    EXPECT_EQ(getDeviceId(), 0);
    record.appid = "1234";
    record.uid = record.channel = "test";
    const auto launch = [&](const char* directory) {
        Tallyx::uninit();
        record.db_dir = folder.path() / directory;
        EXPECT_TRUE(record.init());
        return getDeviceId();
    };

    const int64_t first = launch("a");
    EXPECT_GT(first, 0);
    EXPECT_NE(launch("b"), first);
    EXPECT_EQ(launch("a"), first);
    record.auto_device_id = false;
    EXPECT_EQ(launch("a"), 1234567890);

    record.appid = "5678";
    EXPECT_TRUE(record.init());
    EXPECT_EQ(Tallyx::getAppId(), 1234);
    Tallyx::uninit();
}

TEST(Tallyx, KeepsTheEventsOfAServiceThatSetsItselfUpLater) {
    prctl(PR_SET_CHILD_SUBREAPER, 1);  // a daemon is a child's child
    bool (*const changes[])() = {
        [] { return chroot("/proc") == 0; },
        [] { return setuid(getuid() + 1) == 0; },
        [] { return daemon(0, 0) == 0; },
    };
    for (const auto change : changes) {
        const test::TemporaryFolder folder;
        if (fork() == 0) {
            Tallyx analytics;
            analytics.appid = "1234";
            analytics.uid = analytics.channel = "test";
            analytics.db_dir = folder.path();
            analytics.init();
            Tallyx::onEvent(change() ? "changed" : "only root may do that", "{}");
            std::exit(0);
        }
        while (wait(nullptr) > 0) {
        }
        EXPECT_THAT(readSmallFile(folder.path() / "events.jsonl"), HasSubstr("\"event\":"));
    }
}

TEST(Quillon, SetsAsideTheLogOfAProcessThatCrashed) {
    const test::TemporaryFolder folder;
    prctl(PR_SET_CHILD_SUBREAPER, 1);
    const auto run = [&](const char* lastWords, void (*end)(int)) {
        if (fork() == 0) {
            Quillon::getInstance().init(configFor(folder));
            Quillon::getInstance().launchReport();
            Quillon::getInstance().writeRivlog(RIVLOG_ERROR, "Tag", lastWords);
            end(0);
        }
        while (wait(nullptr) > 0) {
        }
    };
    run("all is well", std::exit);
    run("all is well in a daemon", [](int status) {
        const pid_t parent = getpid();
        if (fork() != 0) _exit(status);
        while (kill(parent, 0) == 0) usleep(1000);
        std::exit(status);
    });
    run("about to crash", _exit);
    EXPECT_THAT(filesIn(folder.path() / "crash"), ElementsAre());
    run("a new start", std::exit);

    const auto crashes = filesIn(folder.path() / "crash");
    ASSERT_EQ(crashes.size(), 1u);
    EXPECT_THAT(readSmallFile(crashes[0]), HasSubstr("about to crash"));
    EXPECT_THAT(readSmallFile(folder.path() / "app.rivlog"),
                testing::MatchesRegex("[0-9]+ E Tag: a new start\n"));
}

// As in a container.
TEST(Quillon, KnowsACrashedProcessOfItsOwnId) {
    const test::TemporaryFolder folder;
    std::ofstream(folder.path() / "app.rivlog") << "about to crash";
    std::ofstream(folder.path() / "app.pid") << getpid();
    ASSERT_TRUE(Quillon::getInstance().init(configFor(folder)));
    EXPECT_EQ(filesIn(folder.path() / "crash").size(), 1u);
    Quillon::getInstance().uninit();
}

TEST(Quillon, HandsInItsLogFromTimeToTime) {
    const test::TemporaryFolder folder;
    Quillon::QuillonConfig config = configFor(folder);
    config.rivlogUpdateIntervalMs = 1;
    ASSERT_TRUE(Quillon::getInstance().init(config));
    std::set<fs::path> seen;
    while (seen.size() < 15) {
        Quillon::getInstance().writeRivlog(RIVLOG_INFO, "Tag", "line");
        for (const fs::path& file : filesIn(folder.path() / "outbox")) seen.insert(file);
    }
    Quillon::getInstance().uninit();
    EXPECT_EQ(filesIn(folder.path() / "outbox").size(), 10u);
}

TEST(Fronts, LetTheProcessEndThoughItsDiskNeverAnswers) {
    const test::TemporaryFolder folder;
    const test::StuckFile events(folder.path() / "events.jsonl"), log(folder.path() / "app.rivlog");
    const auto end = [&] {
        alarm(kHangsAfterSeconds);
        Tallyx analytics;
        analytics.appid = "1234";
        analytics.uid = analytics.channel = "test";
        analytics.db_dir = folder.path();
        analytics.init();
        Tallyx::onEvent("name", "{}");
        Quillon::getInstance().init(configFor(folder));
        Quillon::getInstance().launchReport();
        for (int i = 0; i < 1000; ++i) Quillon::getInstance().writeRivlog(RIVLOG_ERROR, "Tag", "line");
        std::exit(0);
    };
    EXPECT_EXIT(end(), testing::ExitedWithCode(0), "");
}

TEST(RollingFile, KeepsOneFullFile) {
    const test::TemporaryFolder folder;
    platform::RollingFile file(folder.path() / "new", folder.path() / "old", 4);
    for (const char* record : {"aa", "bb", "cc", "dd", "e"}) EXPECT_TRUE(file.append(record));
    EXPECT_EQ(readSmallFile(folder.path() / "old"), "ccdd");
    EXPECT_EQ(readSmallFile(folder.path() / "new"), "e");
}

TEST(RollingFile, BeginsAnewWhenACollectorHasTakenTheFile) {
    const test::TemporaryFolder folder;
    const fs::path path = folder.path() / "new";
    platform::RollingFile file(path, folder.path() / "old");
    EXPECT_TRUE(file.append("a"));
    fs::rename(path, folder.path() / "taken");
    EXPECT_TRUE(file.append("b"));
    EXPECT_EQ(readSmallFile(path), "b");
    fs::remove(path);
    EXPECT_TRUE(file.append("c"));
    EXPECT_EQ(readSmallFile(path), "c");
}

TEST(RollingFile, LeavesAloneWhatTheHostHasPutInPlaceOfItsDescriptor) {
    const test::TemporaryFolder folder;
    const fs::path path = folder.path() / "log", hosts = folder.path() / "host's";
    {
        platform::RollingFile file(path);
        EXPECT_TRUE(file.append("a"));
        close_range(STDERR_FILENO + 1, ~0U, 0);
        const int first = open(hosts.c_str(), O_WRONLY | O_CREAT, S_IRUSR);
        for (int i = 0; i < 10; ++i) dup(first);
        EXPECT_TRUE(file.append("b"));
        close_range(STDERR_FILENO + 1, ~0U, 0);
        for (int i = 0; i < 20; ++i) open(hosts.c_str(), O_WRONLY);
    }
    for (int i = 1; i <= 20; ++i) EXPECT_NE(fcntl(STDERR_FILENO + i, F_GETFD), -1);
    EXPECT_EQ(readSmallFile(hosts), "");
    EXPECT_EQ(readSmallFile(path), "ab");
}

TEST(RollingFile, LosesNothingWhenSeveralFindItFull) {
    constexpr int kWriters = 4, kRecords = 30, kRounds = 100;
    for (int round = 0; round < kRounds; ++round) {
        const test::TemporaryFolder folder;
        std::latch start(kWriters);
        std::vector<std::jthread> writers;
        for (int i = 0; i < kWriters; ++i)
            writers.emplace_back([&] {
                platform::RollingFile file(folder.path() / "new", folder.path() / "old",
                                           kWriters * kRecords * 2 / 3);
                start.arrive_and_wait();
                for (int n = 0; n < kRecords; ++n) EXPECT_TRUE(file.append("x"));
            });
        writers.clear();
        ASSERT_EQ((readSmallFile(folder.path() / "new") + readSmallFile(folder.path() / "old")).size(),
                  size_t{kWriters * kRecords});
    }
}

TEST(RollingFile, IsNeverAnothersAndMayBeAPipe) {
    const test::TemporaryFolder folder;
    const fs::path path = folder.path() / "new";
    platform::RollingFile file(path, folder.path() / "old");
    std::ofstream(path) << "theirs";
    if (chown(path.c_str(), getuid() + 1, -1) == 0) {  // only root may give a file away
        EXPECT_FALSE(file.append("a"));
        EXPECT_EQ(readSmallFile(path), "theirs");
        ASSERT_EQ(chown(folder.path().c_str(), getuid() + 1, -1), 0);
        EXPECT_FALSE(file.append("a")) << "the whole folder is theirs";
        setfsuid(getuid() + 1);  // what this thread makes is shown as theirs, as on a network share
        EXPECT_TRUE(file.append("a"));
        setfsuid(getuid());

        int pipe[2];  // as made by another user's shell
        ASSERT_EQ(pipe2(pipe, O_CLOEXEC), 0);
        ASSERT_EQ(fchown(pipe[1], getuid() + 1, -1), 0);
        EXPECT_TRUE(platform::RollingFile("/dev/fd/" + std::to_string(pipe[1])).append("a"));
        fs::remove(path);
        ASSERT_EQ(mkfifo(path.c_str(), S_IRUSR | S_IWUSR), 0);
        ASSERT_EQ(chown(path.c_str(), getuid() + 1, -1), 0);
        const int reader = open(path.c_str(), O_RDONLY | O_NONBLOCK);
        EXPECT_FALSE(file.append("a")) << "somebody may have put it there";
        close(reader);
    }
    fs::remove(path);

    ASSERT_EQ(mkfifo(path.c_str(), S_IRUSR | S_IWUSR), 0);
    EXPECT_FALSE(file.append("a"));
    const int reader = open(path.c_str(), O_RDONLY | O_NONBLOCK);
    EXPECT_TRUE(file.append("b"));
    char text[2];
    EXPECT_EQ(read(reader, text, sizeof text), 1);
    close(reader);
    EXPECT_FALSE(file.append("c"));
}

TEST(RecordQueue, DropsTheOldestWhileDeliveryHangs) {
    using platform::RecordQueue;
    std::promise<void> hanging;
    std::promise<void> released;
    const auto logged = std::make_shared<std::promise<std::string>>();
    std::string delivered;
    RecordQueue queue(
        "Test",
        [&](RecordQueue::Records& records, const auto&) {
            if (delivered.empty()) {
                hanging.set_value();
                released.get_future().wait();
            }
            for (; !records.empty(); records.pop_front()) delivered += records.front()[0];
            return "";
        },
        [logged](const std::string& line) { logged->set_value(line); });
    queue.push("a");
    hanging.get_future().wait();
    for (const char letter : "bcdef"s) queue.push(std::string(RecordQueue::kMostBytes / 2, letter));
    released.set_value();
    EXPECT_THAT(logged->get_future().get(), HasSubstr("lost"));
    EXPECT_EQ(delivered, "aef");
}

platform::RecordQueue::Deliver deliverInto(std::string& text) {
    return [&text](platform::RecordQueue::Records& records, const auto&) {
        for (; !records.empty(); records.pop_front()) text += records.front();
        return "";
    };
}

TEST(RecordQueue, DeliversOnceTheSystemHasAThreadForIt) {
    using platform::RecordQueue;
    std::string delivered;
    test::refusedThreads = test::kAllThreads;
    RecordQueue queue("Test", deliverInto(delivered), nullptr);
    queue.push("a");
    test::refusedThreads = 0;
    queue.push("b");
    queue.flush();
    EXPECT_EQ(delivered, "ab");
}

TEST(RecordQueue, BeginsAnewInAForkedChild) {
    using platform::RecordQueue;
    std::string delivered;
    RecordQueue queue("Test", deliverInto(delivered), nullptr);
    queue.push("a");
    queue.flush();
    const auto push = [&] {
        alarm(kHangsAfterSeconds);
        queue.push("b");
        queue.flush();
        _exit(delivered == "ab" ? 0 : 1);
    };
    EXPECT_EXIT(push(), testing::ExitedWithCode(0), "");
}

TEST(LogFile, HoldsUpNobodyOnceTheSystemHasAThreadForIt) {
    const test::TemporaryFolder folder;
    const test::StuckFile stuck(folder.path() / "log");
    alarm(kHangsAfterSeconds);
    test::refusedThreads = test::kAllThreads;
    platform::LogFile log("Test", std::make_shared<platform::RollingFile>(folder.path() / "log"), nullptr);
    test::refusedThreads = 0;
    log.write("line", platform::LogFile::Kind::kDetail);
    alarm(0);
}

TEST(RecordQueue, KeepsInOrderWhatCantLeaveYetAsFarAsThereIsRoom) {
    using platform::RecordQueue;
    std::atomic<bool> isBack = false;
    std::string delivered;
    RecordQueue queue(
        "Test",
        [&](RecordQueue::Records& records, const auto&) {
            if (!isBack) return "the server is away";
            for (; !records.empty(); records.pop_front()) delivered += records.front()[0];
            return "";
        },
        nullptr, [](const std::string& record) { return record == "introduction"; });
    queue.push("introduction");
    for (const char letter : "abcdef"s) queue.push(std::string(RecordQueue::kMostBytes / 2 - 20, letter));
    queue.flush();
    isBack = true;
    queue.flush();
    EXPECT_EQ(delivered, "ief");
}

// The host may hold a lock around its calls that its log callback takes as well.
TEST(RecordQueue, EndsWhileItsThreadIsHeldUpInTheLog) {
    using platform::RecordQueue;
    static std::recursive_mutex hostMutex;
    static std::counting_semaphore<> lines(0);
    alarm(kHangsAfterSeconds);
    for (const auto whileDelivering : {RecordQueue::End::kLeftBehind, RecordQueue::End::kAwaited}) {
        auto queue = std::make_unique<RecordQueue>(
            "Test", [](auto&, const auto&) { return "the disk is full"; },
            [](const std::string&) {
                const std::lock_guard lock(hostMutex);
                lines.release();
            },
            [](const std::string&) { return false; }, whileDelivering);
        queue->push("a");
        lines.acquire();
        const std::lock_guard lock(hostMutex);
        queue.reset();
        EXPECT_TRUE(lines.try_acquire());  // the loss is told, too
    }
}

TEST(EventRecords, FollowTheWireFormat) {
    rtcora::Header header;
    header.appId = header.osName = "";
    header.kcpMtu = 1200;
    header.client = -1;
    EXPECT_EQ(header.encode(),
              "\x1a\x00\x38\xb0\x09\x70\xff\xff\xff\xff\xff\xff\xff\xff\xff\x01\x9a\x01\x00"s);

    rtcora::EventRecord event;
    event.common.type = 0;
    event.parameters = "{}";
    EXPECT_EQ(event.encode(), "\x0a\x02\x10\x00\x6a\x02{}"s);

    EXPECT_EQ(rtcora::makeRandomId(1), "10041");
    EXPECT_EQ(rtcora::makeMd5Id("12345", "abc"), "311dbf46932b040a671064a8c39166de");
}

}  // namespace
}  // namespace tesselplayer::depend
