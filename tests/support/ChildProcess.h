// Another program, for as long as a test needs it, also when the test crashes or is killed.
#pragma once

#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

namespace test {

class ChildProcess {
public:
    explicit ChildProcess(std::vector<std::string> words) {
        words.insert(words.begin(), {"setpriv", "--pdeathsig", "KILL"});
        std::vector<char*> arguments;
        for (std::string& word : words) arguments.push_back(word.data());
        arguments.push_back(nullptr);
        if (posix_spawnp(&mId, arguments[0], nullptr, nullptr, arguments.data(), environ) != 0)
            throw std::runtime_error(words[0] + " doesn't start");
    }
    ~ChildProcess() {
        if (mId == 0) return;
        kill(mId, SIGKILL);
        waitpid(mId, nullptr, 0);
    }
    ChildProcess(const ChildProcess&) = delete;
    ChildProcess& operator=(const ChildProcess&) = delete;

    void halt() const { kill(mId, SIGSTOP); }  // it lives on, but does nothing

    // Its exit status when it ends by itself, or the negative number of the signal that ended it.
    int wait() {
        int status = 0;
        waitpid(std::exchange(mId, 0), &status, 0);
        return WIFEXITED(status) ? WEXITSTATUS(status) : -WTERMSIG(status);
    }

private:
    pid_t mId = 0;
};

}  // namespace test
