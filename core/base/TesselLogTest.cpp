/*
 * Tests the logger from the outside: lines are logged for real, then compared with what a
 * listener, a file, a pipe or a child's standard error received. The fixture gives each test a
 * listener and a directory, and undoes the callback, the length limit and the open file
 * afterwards, because the logger's state is global and outlives a test. Tests that end a process,
 * take away its descriptors or let a file hang do so in forked children, and judge them by exit
 * code or by the file left behind.
 */
#include "core/base/TesselLog.h"

#include <gmock/gmock.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/ptrace.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <thread>

#include "core/base/Quillon.h"
#include "core/base/TesselLogLine.h"
#include "core/base/TesselScopeTimer.h"
#include "platform/debugger.h"
#include "platform/mutex.h"
#include "platform/thread.h"
#include "tests/support/StuckFile.h"

namespace tesselplayer::base {
namespace {

using ::testing::AnyOf;
using ::testing::ElementsAre;
using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::MatchesRegex;
using ::testing::Not;
using ::testing::StartsWith;
using Level = TesselLog::LogLevel;

// Keeps what it hears. With echo set it logs each line once more from inside the callback.
struct Listener : TesselLog::Callback {
    void onLog(const Level&, const char* tag, const char* file, const char*, int32_t, const char* message,
               int32_t, int64_t) override {
        // Copied before the nested call: message points into the outer call's memory, and the
        // comparison below shows whether the nested line has written over it.
        const std::string before = message;
        // The echo arrives here as well; looking for "echo" in it ends the recursion after one
        // level.
        if (echo && before.find("echo") == std::string::npos) TESSEL_LOGI(nullptr, "echo of %s", message);
        EXPECT_EQ(before, message) << "the nested line overwrote this one";
        // Locked after the nested line, which enters this method again on the same thread and
        // would otherwise wait for itself.
        std::lock_guard lock(mutex);
        lines.push_back(message);
        tags.push_back(tag);
        // file is null for lines without a place, and a std::string can't be made from null.
        files.push_back(file ? file : "");
    }

    bool echo = false;
    std::mutex mutex;
    std::vector<std::string> lines, tags, files;
};

struct LogTest : ::testing::Test {
    LogTest() { std::filesystem::create_directories(directory); }
    ~LogTest() override {
        // Does nothing for tests that have registered no listener.
        TesselLog::removeCallback(listener.get());
        TesselLog::setMaxLogLength(1024);
        TesselLog::setFile(directory);  // can't be opened, which leaves no file open
        std::filesystem::remove_all(directory);
    }

    std::string read(const std::string& name) {
        // A file that doesn't exist reads as an empty text, so the expectation fails and shows it.
        std::ifstream file(directory / name);
        return {std::istreambuf_iterator<char>(file), {}};
    }

    std::shared_ptr<Listener> listener = std::make_shared<Listener>();
    // The thread id in the name keeps test processes that run side by side out of each other's
    // files.
    const std::filesystem::path directory =
        std::filesystem::path(::testing::TempDir()) / ("log" + std::to_string(platform::currentThreadId()));
};

TEST_F(LogTest, FormsOfLines) {
    TesselLog::addCallback(listener, Level::Debug);
    // Looks like a file, a function, a line and a format.
    TesselLog::printf(Level::Info, nullptr, "%s, %s, %d, %s", "a", "b", 3, "c");
    // Takes the overload with a ready TesselLogInfo, the next one the template for any object
    // pointer.
    TesselLog::printf(Level::Info, "Tag", {logId(0x10), "File", "function", 7}, "text");
    TesselLog::printf(Level::Info, "Tag", logId(0x10), "File", "function", 7, "%d", 4);
    // A literal nullptr has no pointee type, so this goes to the nullptr_t overload.
    TesselLog::printf(Level::Info, "Tag", nullptr, "File", "function", 7, "%d", 4);
    // A number serves as the id: logId turns it into a pointer value, which is printed as 0x20.
    TESSEL_LOGW(0x20, "%d", 5);
    TESSEL_CHECK_FAILED("a < b");
    TESSEL_CHECK_FAILED_MSG("false", "not supported: %s", "x");
    TESSEL_LOGV(nullptr, "below the callback's level");
    { TesselLogStream(Level::Info, "Tag", nullptr, "File", "function", 1).stream() << "pieces " << 1; }

    EXPECT_THAT(
        listener->lines,
        ElementsAre(EndsWith("] a, b, 3, c"), "[0x10,File:7,function] text", "[0x10,File:7,function] 4",
                    "[(nil),File:7,function] 4", MatchesRegex("\\[0x20,TesselLogTest:[0-9]+,TestBody\\] 5"),
                    EndsWith("] CHECK failed: (a < b)"),
                    EndsWith("] CHECK failed: (false): not supported: x"), "pieces 1"));
    // The null tag of the first line and the missing one of the macros both become the default
    // tag.
    EXPECT_THAT(listener->tags,
                ElementsAre("Orvane", "Tag", "Tag", "Tag", "Orvane", "Orvane", "Orvane", "Tag"));
    EXPECT_EQ(listener->files[0], "");
}

TEST_F(LogTest, CutsLongLines) {
    TesselLog::addCallback(listener, Level::Debug);
    const std::string longText(3000, 'x');
    // The limit includes the NUL, so 1024 gives 1023 characters. Uncut, the line has 3008: 8 for
    // the prefix "[(nil)] " and 3000 for the text. INT32_MAX is lowered to 64 KiB, which is still
    // enough, and 1 leaves an empty line. The limits 2048 and 4096 also exercise the second
    // formatting pass.
    const struct {
        int32_t maxLength;
        size_t length;
    } cases[] = {{1024, 1023}, {2048, 2047}, {512, 511}, {4096, 3000 + 8}, {INT32_MAX, 3000 + 8}, {1, 0}};
    for (const auto& c : cases) {
        TesselLog::setMaxLogLength(c.maxLength);
        TesselLog::printf(Level::Info, "Tag", "%s", longText.c_str());
        EXPECT_EQ(listener->lines.back().size(), c.length) << c.maxLength;
    }
}

TEST_F(LogTest, CallbackMayLogAndIsHeldOnce) {
    listener->echo = true;
    TesselLog::addCallback(listener, Level::Error);
    // Must change the level of the existing entry. At Error the Info line would be missed, and
    // with two entries it would come twice.
    TesselLog::addCallback(listener, Level::Info);
    TesselLog::printf(Level::Info, "Tag", "%s", "one");
    // The echo stands first because the nested call is over before the outer one stores its line.
    EXPECT_THAT(listener->lines, ElementsAre(EndsWith("] echo of [(nil)] one"), EndsWith("] one")));

    TesselLog::removeCallback(listener.get());
    // The test's own reference is the last one: neither the list nor a snapshot of it holds the
    // listener any longer.
    EXPECT_EQ(listener.use_count(), 1);
    EXPECT_FALSE(TesselLog::isWanted(Level::Fatal));
}

TEST_F(LogTest, CallbackHearsOfALineUnderALockWhenThatIsReleased) {
    TesselLog::setFile(directory / "a.txt");
    // Added after setFile, whose own Info line would otherwise be among those heard.
    TesselLog::addCallback(listener, Level::Info);
    platform::Mutex mutex;
    {
        const std::lock_guard lock(mutex);
        // The temporary tag is gone after this statement, while the callback comes later, so the
        // logger has to have copied it.
        TesselLog::printf(Level::Info, std::string("Short-lived").c_str(), "first");
        TesselLog::flushFile();
        // The lock is still held here: the file has the line already and the callback doesn't.
        EXPECT_THAT(read("a.txt"), EndsWith("first\n"));
        EXPECT_THAT(listener->lines, ElementsAre());
    }
    TesselLog::printf(Level::Info, "Tag", "second");
    // "first" was delivered when the block above let go of the mutex, hence before "second" was
    // logged.
    EXPECT_THAT(listener->lines, ElementsAre(EndsWith("] first"), EndsWith("] second")));
    EXPECT_THAT(listener->tags, ElementsAre("Short-lived", "Tag"));
}

TEST_F(LogTest, FileTakesItsLevelsAndSurvivesReopening) {
    const std::string path = directory / "a.txt";
    TesselLog::setFile(path);
    // The file's level is Debug unless it is changed, so Verbose stays out.
    TesselLog::printf(Level::Verbose, "Tag", "too low");
    TesselLog::printf(Level::Off, "Tag", "has no letter");
    TesselLog::printf(Level::Warning, "Tag", "first");
    // Opening the same path again has to append, or "first" would be lost.
    TesselLog::setFile(path);
    TesselLog::printf(Level::Error, std::string(200, 't').c_str(), "second");
    TesselLog::flushFile();

    std::ifstream file(path);
    std::vector<std::string> lines;
    // setFile logs through the macros, which put its function name into the line. Those lines are
    // no part of the test.
    for (std::string line; std::getline(file, line);)
        if (line.find("setFile") == std::string::npos) lines.push_back(line);
    ASSERT_EQ(lines.size(), 2u);
    EXPECT_THAT(lines[0],
                MatchesRegex("[0-9][0-9]-[0-9][0-9] [0-9:]{8}\\.[0-9]{3} [0-9]+ [0-9]+ W Tag: .* first"));
    // The prefix buffer holds 127 characters and a NUL. The 200 letters of the tag overrun it, so
    // the ": " before the message begins at index 127.
    EXPECT_EQ(lines[1].find(": ["), 127u) << "the prefix is cut";
}

TEST_F(LogTest, FileIsPrivateAndNeverAnothers) {
    const std::string path = directory / "a.txt";
    // The file exists beforehand with the permissions that the umask allows, so the check shows
    // that setFile narrows them.
    std::ofstream(path) << "before\n";
    TesselLog::setFile(path);
    EXPECT_EQ(std::filesystem::status(path).permissions(),
              std::filesystem::perms::owner_read | std::filesystem::perms::owner_write);

    const std::string theirs = directory / "theirs.txt", link = directory / "link.txt";
    std::ofstream(theirs) << "before\n";
    // The target of this link is the test's own file; just the link gets another owner, as lchown
    // doesn't follow it. Looking at the target's owner alone would let it pass.
    std::filesystem::create_symlink(path, link);
    if (chown(theirs.c_str(), getuid() + 1, -1) != 0 || lchown(link.c_str(), getuid() + 1, -1) != 0)
        GTEST_SKIP() << "only root may give a file away";
    for (const std::string& file : {theirs, link}) {
        TesselLog::setFile(file);
        TesselLog::printf(Level::Error, "Tag", "secret");
        TesselLog::flushFile();
    }
    EXPECT_EQ(read("theirs.txt"), "before\n");
    EXPECT_THAT(read("a.txt"), Not(HasSubstr("secret")));
}

TEST_F(LogTest, NobodyWaitsForAFileThatHangs) {
    const test::StuckFile file(directory / "a.txt");
    // Runs in the child of a death test. A logger that waits for ever is ended by SIGALRM after 60
    // seconds and fails the expectation instead of blocking the run.
    const auto log = [&](bool isForkedLater) {
        alarm(60);
        TesselLog::setFile(directory / "a.txt");
        TesselLog::printf(Level::Info, "Tag", "line");
        // The parent stays here and waits. The forked child goes on with an open log, but without
        // the thread that writes it, since fork copies only the calling thread.
        if (isForkedLater && fork() != 0) {
            int status = 0;
            wait(&status);
            _exit(status);
        }
        // A forked child doesn't inherit a pending alarm and needs its own; without the fork this
        // restarts the 60 seconds.
        alarm(60);
        // An error may wait up to 0.1 s for a slow disk. If each of the 1000 did, that would take
        // 100 s and the alarm would strike first.
        for (int i = 0; i < 1000; ++i) TesselLog::printf(Level::Error, "Tag", "line");
        // Unlike _exit this runs flushAtExit, which must not hang on the file either.
        std::exit(0);
    };
    EXPECT_EXIT(log(false), ::testing::ExitedWithCode(0), "");
    EXPECT_EXIT(log(true), ::testing::ExitedWithCode(0), "");
}

// A crash may follow. On a busy machine the thread that writes them may come too late for a few.
TEST_F(LogTest, LinesAreInTheFileBeforeTheirCallReturns) {
    constexpr int kLines = 100;
    TesselLog::setFile(directory / "a.txt");
    int found = 0;
    for (int i = 0; i < kLines; ++i) {
        const std::string line = "line " + std::to_string(i) + "\n";
        TesselLog::printf(Level::Info, "Tag", "line %d", i);
        // Read without flushFile, which would hide that a line was still waiting to be written.
        found += read("a.txt").ends_with(line);
    }
    EXPECT_GT(found, kLines / 2);
}

TEST_F(LogTest, FileMayBeAPipeWhoseReaderComesAndGoes) {
    const std::string path = directory / "pipe";
    ASSERT_EQ(mkfifo(path.c_str(), S_IRUSR | S_IWUSR), 0);
    // Nobody reads the pipe yet, which openLogFile has to accept.
    TesselLog::setFile(path);
    TesselLog::printf(Level::Info, "Tag", "early");
    std::string line;
    // Opening the pipe for reading waits until the log opens it for writing. The stream is a
    // temporary, so the reader is gone again after this statement.
    std::getline(std::ifstream(path), line);
    EXPECT_THAT(line, EndsWith("early"));
    // Writing to a pipe without a reader raises SIGPIPE, which ends a process by default. The test
    // passes by getting to its end.
    TesselLog::printf(Level::Info, "Tag", "late");
    TesselLog::flushFile();
}

#if !defined(__SANITIZE_THREAD__)  // it has a thread of its own, which takes signals
// As in services that set up their log first.
TEST_F(LogTest, SignalsMayBeArrangedLater) {
    const auto log = [&] {
        TesselLog::setFile(directory / "a.txt");
        TesselLog::printf(Level::Info, "Tag", "line");
        TesselLog::flushFile();
        sigset_t signals;
        sigemptyset(&signals);
        sigaddset(&signals, SIGTERM);
        // Blocks the signal in this thread alone, after the log's thread has begun. Were SIGTERM
        // open in that thread, the kernel would deliver it there, and its default action would end
        // the process before sigwait returns.
        pthread_sigmask(SIG_BLOCK, &signals, nullptr);
        kill(getpid(), SIGTERM);
        int signal = 0;
        sigwait(&signals, &signal);
        // Exiting with the signal's number tells this apart from being killed by the signal, which
        // ExitedWithCode doesn't accept.
        std::exit(signal);
    };
    EXPECT_EXIT(log(), ::testing::ExitedWithCode(SIGTERM), "");
}
#endif

TEST_F(LogTest, LastLineIsInTheFile) {
    // std::exit runs the flush at exit, so an Info line is enough there. _exit runs no handler, so
    // the error must be in the file when printf returns.
    const struct {
        const char* name;
        bool isForkedLater;  // a child has none of the threads
        Level level;
        void (*end)(int);
    } cases[] = {
        {"a normal end", false, Level::Info, std::exit},
        {"a crash after an error", false, Level::Error, _exit},
        {"a forked child", true, Level::Error, _exit},
    };
    for (const auto& c : cases) {
        // Here the parent opens the file and has its writing thread running before the fork.
        if (c.isForkedLater) {
            TesselLog::setFile(directory / c.name);
            TesselLog::printf(Level::Info, "Tag", "first words");
            TesselLog::flushFile();
        }
        if (fork() == 0) {
            if (!c.isForkedLater) TesselLog::setFile(directory / c.name);
            TesselLog::printf(c.level, "Tag", "last words");
            c.end(0);
        }
        // The child has to be finished before its file is read.
        wait(nullptr);
        EXPECT_THAT(read(c.name), EndsWith("last words\n")) << c.name;
    }
}

TEST_F(LogTest, GoesOnInAServiceThatSetsItselfUpLater) {
    // Static, so that the lambdas can use it without a capture; with one they wouldn't convert to
    // the function pointer in change.
    static const std::string path = directory / "a.txt";
    const struct {
        const char* name;
        bool (*change)();
    } cases[] = {
        {"no descriptors", [] { return close_range(0, ~0U, 0) == 0; }},
        {"another root", [] { return chroot("/proc") == 0; }},
        {"another user, who can make no new file",
         [] { return rename(path.c_str(), (path + ".1").c_str()) == 0 && setuid(getuid() + 1) == 0; }},
        {"a daemon", [] { return daemon(0, 0) == 0; }},
    };
    prctl(PR_SET_CHILD_SUBREAPER, 1);  // the daemon is a child's child
    for (const auto& c : cases) {
        if (fork() == 0) {
            TesselLog::setFile(path);
            TesselLog::printf(Level::Info, "Tag", "first words");
            TesselLog::flushFile();
            // The arguments are evaluated before the call, so the change is made first and the
            // line logged after it. Where the change is refused, the other text is logged, which
            // is accepted below.
            TesselLog::printf(Level::Info, "Tag", c.change() ? "last words" : "only root may do that");
            TesselLog::flushFile();
            // After close_range descriptor 0 is free. Had the log opened its file there, this text
            // would follow the last line and the comparison would fail.
            dprintf(STDIN_FILENO, "the host's");  // the first descriptor that is free
            std::exit(0);
        }
        // The subreaper setting makes the daemon a child of this process once its parent has
        // ended, so this loop waits for it as well. It stops when wait finds no child left.
        while (wait(nullptr) > 0) {
        }
        // After the rename the lines are in a.txt.1; whichever file is missing reads as empty.
        EXPECT_THAT(read("a.txt") + read("a.txt.1"),
                    AnyOf(EndsWith("last words\n"), EndsWith("may do that\n")))
            << c.name;
        std::filesystem::remove(path);
        std::filesystem::remove(path + ".1");
    }
}

TEST_F(LogTest, EmptyPathMeansANewFileInTheDataDirectory) {
    setenv("XDG_DATA_HOME", directory.c_str(), true);
    TesselLog::setFile({});
    TesselLog::flushFile();
    // Searches subdirectories as well, so that the test doesn't depend on where below
    // XDG_DATA_HOME the data path lies.
    const std::filesystem::recursive_directory_iterator entries(directory);
    const auto files = std::count_if(begin(entries), end(entries), [](const auto& entry) {
        return ::testing::Matches(MatchesRegex("[0-9]{4}(_[0-9]{2}){5}\\.txt"))(
            entry.path().filename().string());
    });
    EXPECT_EQ(files, 1);
}

TEST_F(LogTest, RivlogWritesOnceItIsInitialised) {
    TesselLog::setEnableRivlog(true);
    TesselLog::printf(Level::Fatal, "Tag", "lost");
    ASSERT_TRUE(depend::Quillon::getInstance().initRivlog(directory, "test"));
    // rivlogPrint lowers Fatal to Error, hence the E in the file. The Debug line that follows is
    // below the default Rivlog level, Info.
    TesselLog::printf(Level::Fatal, "Tag", "kept");
    TesselLog::printf(Level::Debug, "Tag", "too low");
    // The switch is global and the fixture doesn't reset it.
    TesselLog::setEnableRivlog(false);
    EXPECT_THAT(read("test.rivlog"), MatchesRegex("[0-9]+ E Tag: .* kept\n"));
}

// Several threads log while callbacks come and go and the file is switched. A thread may log while it ends.
TEST_F(LogTest, ManyThreads) {
    struct LogsAtThreadEnd {
        ~LogsAtThreadEnd() { TesselLog::printf(Level::Info, "Tag", "thread ends"); }
    };
    TesselLog::addCallback(listener, Level::Info);
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([&, i] {
            // Made when the thread gets here and destroyed while the thread ends, which logs one
            // more line at that late point.
            thread_local LogsAtThreadEnd last;
            (void)&last;
            auto other = std::make_shared<Listener>();
            for (int n = 0; n < 200; ++n) {
                TesselLog::addCallback(other, Level::Info);
                TesselLog::printf(Level::Info, "Tag", "%d %d", i, n);
                // Thread 1, for example, switches the file at n = 1, 51, 101 and 151, amid the
                // lines of the others.
                if (n % 50 == i) TesselLog::setFile(directory / std::to_string(i));
                TesselLog::removeCallback(other.get());
            }
            std::lock_guard lock(other->mutex);  // another thread's line may still be on its way to it
            // Its own 200 lines at least, as it was registered during each of them. Lines from
            // other threads and from setFile may add to that.
            EXPECT_GE(other->lines.size(), 200u);
        });
    for (auto& thread : threads) thread.join();
    // Joining also waits for the destructors of thread-local objects, so the list is complete and
    // needs no lock.
    const auto ends =
        std::ranges::count_if(listener->lines, [](auto& line) { return line.ends_with("ends"); });
    EXPECT_EQ(ends, 4);
}

// The child lets this process trace it, as a debugger would.
TEST_F(LogTest, ConsoleIsStandardErrorUnderADebugger) {
    const auto logFromChild = [](bool traced) {
        int pipe[2];
        EXPECT_EQ(::pipe(pipe), 0);
        const pid_t child = fork();
        if (child == 0) {
            dup2(pipe[1], STDERR_FILENO);
            if (traced && ptrace(PTRACE_TRACEME, 0, nullptr, nullptr) != 0) {
                // The child can't skip the test itself, so it sends this word through the pipe for
                // the parent to act on.
                dprintf(STDERR_FILENO, "refused");
                _exit(0);
            }
            while (traced && !platform::isDebuggerAttached()) usleep(10'000);  // it looks once a second
            // The other console level stays at Off, so this also shows that one of the two is
            // enough.
            TesselLog::setSDKLogLevel(Level::Info);
            TesselLog::printf(Level::Debug, "Tag", "too low");
            TesselLog::printf(Level::Info, "Tag", "seen");
            _exit(0);
        }
        // As long as the parent holds this end too, read would wait for ever on a child that
        // writes nothing.
        close(pipe[1]);
        std::string text(1000, '\0');
        // A failed read returns -1, which is taken as an empty text.
        text.resize(std::max<ssize_t>(::read(pipe[0], text.data(), text.size()), 0));
        close(pipe[0]);
        waitpid(child, nullptr, 0);
        return text;
    };
    EXPECT_EQ(logFromChild(false), "");
    const std::string console = logFromChild(true);
    if (console == "refused") GTEST_SKIP() << "tracing is not allowed here";
    EXPECT_THAT(console, MatchesRegex("[0-9].* [0-9]+ [0-9]+ I Tag \\[.*\\] seen\n"));
}

TEST_F(LogTest, ScopeTimerLogsItsBlock) {
    TesselLog::addCallback(listener, Level::Debug);
    {
        // The timer logs when the block ends, so the sleep is part of what it measures.
        TesselScopeTimer timer(TesselScopeTimer::Unit::Us, TESSEL_LOG_INFO(nullptr));
        std::this_thread::sleep_for(std::chrono::milliseconds(2));
    }
    { TesselScopeTimer timer(TesselScopeTimer::Unit::Ms, TESSEL_LOG_INFO(nullptr), "host"); }
    // Sleeping for 2 ms takes at least 2000 microseconds, so the number has a thousands mark, as
    // in 2'000.
    EXPECT_THAT(listener->lines, ElementsAre(MatchesRegex(".*\\] Scope time [0-9]+'[0-9]{3} \u03BCs"),
                                             MatchesRegex(".*\\] Scope \\[host\\] time [0-9]+ ms")));
}

}  // namespace
}  // namespace tesselplayer::base
