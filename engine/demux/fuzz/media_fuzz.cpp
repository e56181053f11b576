// Plays what a server might answer: MPEG-TS, MP4, plain sound, and playlists that lead to them or to each
// other.
//
// An input is a list of answers with a line "==" between them. The address /N gets the Nth one, and each time
// it is asked for again the next one. The input's last byte chooses what the server can do.
#include <map>

#include "engine/demux/LibraryObjects.h"
#include "engine/demux/TestInput.h"

extern "C" {
#include <libavutil/log.h>
}

using namespace com::zq::qxm;
using namespace com::zq::qxm::player;

namespace {

class Server {
public:
    explicit Server(std::string_view answers) : mHabits(answers.empty() ? 0 : answers.back()) {
        constexpr std::string_view kSeparator = "\n==\n";
        for (size_t end = 0; end != answers.npos; answers.remove_prefix(end + kSeparator.size())) {
            end = answers.find(kSeparator);
            mAnswers.push_back(answers.substr(0, end));
            if (end == answers.npos) break;
        }
    }

    std::unique_ptr<ByteSource> answer(const std::string& url) {
        const size_t slash = url.rfind('/');
        const size_t number = strtoul(url.c_str() + slash + 1, nullptr, 10) + mTimesAsked[url]++;
        return std::make_unique<MemorySource>(mAnswers[number % mAnswers.size()], url, mHabits & 1);
    }
    // Live playlists are worth a wait only now and then.
    std::chrono::milliseconds patience() const {
        return std::chrono::milliseconds(mHabits == 'W' ? 1500 : 20);
    }

private:
    const int mHabits;
    std::vector<std::string_view> mAnswers;
    std::map<std::string, size_t> mTimesAsked;
};

void readAll(Demuxer& demuxer) {
    constexpr int kMaxPackets = 2000;
    const PacketPtr packet = makePacket();
    for (int i = 0; i < kMaxPackets && demuxer.read(packet.get()) == Demuxer::kPacket; ++i) {
        if (!demuxer.format(packet->stream_index)) abort();
        // A block of its exact size, so that the sanitizer sees if there are fewer bytes.
        const std::vector<uint8_t> bytes(packet->data, packet->data + packet->size);
        av_packet_unref(packet.get());
    }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    av_log_set_level(AV_LOG_QUIET);
    Server server(asText({data, size}));
    TestInput input;
    input.context.openInstead = [&](const std::string& url, std::unique_ptr<ByteSource>* out) {
        *out = server.answer(url);
        return 0;
    };
    input.interrupter.setAfter(server.patience());
    if (input.open("http://server/0") != 0) return 0;
    readAll(*input.demuxer);
    for (const int64_t timeMs : {input.demuxer->durationMs() / 2, int64_t{0}})
        if (input.demuxer->isSeekable() && input.demuxer->seek(timeMs) == 0) readAll(*input.demuxer);
    return 0;
}
