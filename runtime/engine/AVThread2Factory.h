// Makes the threads of one player's nodes: how large, how urgent, under which name, new or from a pool.
#pragma once

#include "runtime/engine/AVOsWrapper.h"
#include "runtime/engine/AVSource.h"
#include "runtime/engine/Thread2.h"

namespace com::zq::qxm {

// A player answers its factory as key::kThreadFactory.
class AVThread2Factory : public Thread2Env {
public:
    // Stores a thread that hasn't been started. Without a node it gets no requests and no pool.
    virtual void createThread(Strong<Thread2>& out, Strong<AVBaseProcessor> processor, const char* name) = 0;
    virtual void createThread(Strong<Thread2>& out, Strong<AVBaseProcessor> processor, AVSource* node,
                              const char* name) = 0;

    // The configured stack size for the kind of node in bytes; 0: the platform's default. The node may be
    // null.
    static int32_t threadStackSize(AVSource* node);
};

class AVThread2FactoryImpl final : public AVThread2Factory {
public:
    explicit AVThread2FactoryImpl(AVValue& player);

    void createThread(Strong<Thread2>& out, Strong<AVBaseProcessor> processor, const char* name) override {
        createThread(out, std::move(processor), nullptr, name);
    }
    void createThread(Strong<Thread2>& out, Strong<AVBaseProcessor> processor, AVSource* node,
                      const char* name) override;

    // Make the player's wrapper known on its threads.
    void onThreadStart(const Thread2Config& config) override;
    void onThreadEnd(const Thread2Config& config) override;

    // Cut the node's own request out of a value that packs those of all kinds of nodes.
    static int32_t decodePriority(AVSource* node, uint32_t packed, int32_t lite);  // -1, or 0 to 4
    static int32_t decodeBindType(AVSource* node, uint32_t packed);                // 0 to 3

private:
    std::string buildThreadName(const char* name) const;

    plinthkit::RefPtr<AVOsWrapper> mOsWrapper;
    const bool mEnableThreadPool;
    const bool mEnableThreadResourcePool;
};

// A node's hold on its thread. Used by the node's control thread only.
class ThreadHandle {
public:
    // Waits for the present thread to finish, then starts a new one that runs the processor. 0, or an error:
    // -1 without a node or a factory, else that of the start.
    int32_t create(AVSource* node, const Strong<AVBaseProcessor>& processor, const char* name);

    // Returns at once without a thread and on the thread itself.
    void waitFinished();
    bool isCurrentThread() const { return mThread && mThread->isCurrentThread(); }

    // -1 when there is no thread or the packed value holds no request for the node.
    int32_t setPriority(AVSource* node, uint32_t packed);
    int32_t setBindType(AVSource* node, uint32_t packed);

private:
    Strong<Thread2> mThread;
};

}  // namespace com::zq::qxm
