// The live-stream player. This is the only header that a host needs.
//
//     Orvane* player = Orvane::create();
//     player->setObserver(new MyObserver);
//     player->setSurface(reinterpret_cast<void*>(x11Window));
//     player->setPlayUrl("https://example.com/live/stream.flv");
//     player->play();
//     ...
//     Orvane::release(player);
#pragma once

#include <cstdint>
#include <string>

#include "api/include/IAppInfoFetcher.h"
#include "api/include/ILiveEnsurerListener.h"
#include "api/include/ILiveSettingBundle.h"
#include "api/include/OrvaneConfiguration.h"
#include "api/include/OrvaneDesktopConfig.h"
#include "api/include/OrvaneEffects.h"
#include "api/include/OrvaneGlobalObserver.h"
#include "api/include/OrvaneNetworkClient.h"
#include "api/include/OrvaneObserver.h"
#include "api/include/OrvaneStreamData.h"
#include "api/include/TesselNativeAudioProcessor.h"
#include "platform/export.h"

namespace tesselplayer::orvane {

// Any operation may be called at any time from any thread, also from inside a notice. Each player has a
// thread of its own, and an operation is of one of these kinds:
//
//   posted   Copies its arguments and returns at once. The work is done on the player's thread, in the
//            order of the calls; its outcome reaches the observer. This is the kind unless another is named.
//   direct   Works on the caller's thread. It doesn't wait for the player's thread, so it doesn't see the
//            effect of posted calls that haven't run yet.
//
// A null text counts as an empty one. The order of the operations is part of the interface; those named
// reserved... only keep their places.
class ORVANE_EXPORT Orvane {
public:
    static Orvane* create();
    // Sets the pointer to null and returns at once. The player stops, which its observer is still told, and
    // is then deleted on a thread of the library, together with the host's objects that it owns. The
    // observer's destructor is thus the sign that nothing more will come and that the window is no longer
    // used. If the system has no thread left for that, release() may do it all before it returns. Inside a
    // notice it can't: the player then goes when a later create() gets a thread. What the host's objects call
    // on the player while they are deleted has no effect.
    static void release(Orvane*& player);

    // ---- For the whole process; these work on the caller's thread.

    static const char* getVersion();  // as the reports name it; the packages count versions of their own
    static void setLogLevel(const OrvaneLogLevel& level);     // of what a debugger is shown
    static void setLogConfig(const OrvaneLogConfig& config);  // no effect on this platform
    // Starts keeping the log and the quality events in files; cleanDesktopConfig() writes them out and ends
    // it.
    static void setDesktopConfig(const OrvaneDesktopConfig& config);
    static void cleanDesktopConfig();
    // Asks a node service at intervals for the best servers, through a client that it takes over. The library
    // knows no such service of its own: name it first. After five failures it asks only when the network
    // returns. Until it is stopped, another start changes onlyHotDomains alone, and leaves its client to the
    // caller.
    static void setNodeOptimizeService(const char* host, const char* appId);
    static void startNodeOptimize(OrvaneNetworkClient* networkClient, bool onlyHotDomains);
    static void stopNodeOptimize();
    static bool updateGlobalConfig(OrvaneGlobalConfigType type, const char* json);  // false: no JSON object
    static void setGlobalObserver(OrvaneGlobalObserver* observer);  // stays the host's; may be null
    // The live transport proxy. It is not part of this library, so the answer is -999.
    static int32_t startFerrio();
    static void stopFerrio();
    static void setGlobalSettingsBundle(ILiveSettingBundle* bundle);  // deletes it; null resets the settings
    static void setAppChannel(const std::string& channel);
    // Mutes every stream that is opened from now on, and keeps setMute(false) from working.
    static void setGlobalMute(bool mute);
    // Like setUrlHostIP(), for all players, and ahead of their own maps.
    static void setHttpDNSHostIP(const char* json);

    // ---- Setting up

    virtual ~Orvane() = default;  // use release()

    virtual int32_t getPlayerId() = 0;  // direct; the player's log lines have it in hexadecimal
    // While a stream plays only the retry settings are taken, and the interval of retries in a stall goes
    // back to the stream's own when it is opened anew. Only a call from inside a notice can learn that at
    // once, and answers false then.
    virtual bool setConfig(const OrvaneConfiguration& config) = 0;
    // Takes over an observer made with new and deletes the previous one. Null ends the notices, but keeps the
    // observer until another is set or the player goes. A notice may still come or run when this returns, so
    // what an observer uses has to last until its destructor runs.
    virtual void setObserver(OrvaneObserver* observer) = 0;
    virtual void setRenderFillMode(const OrvaneFillMode& mode) = 0;  // no effect: the picture is fitted
    // Direct. The id of an X11 window to draw into, or null for none. The request that makes the window may
    // still be on its way to the server. The previous window may be destroyed as soon as this returns.
    virtual void setSurface(void* window) = 0;

    // The stream for the next play(): an FLV address, or addresses for several resolutions and two lines. See
    // also prepare(). Data that can't be used gives OrvaneErrorCodeInvalidArgument.
    virtual void setPlayUrl(const char* url) = 0;
    virtual void setPlayStreamData(const OrvaneStreamData& streamData) = 0;

    // ---- Playing

    // Opens the stream, or resumes. Leads to a first frame or to an error; after an error the player tries
    // the other line and retries by itself, until it reports OrvaneErrorCodeGivenUp.
    virtual bool play() = 0;
    virtual void pause() = 0;  // keeps the connection; nothing is retried before the next play()
    virtual void stop() = 0;
    virtual void destroy() = 0;  // stops for good; release() is still needed

    // Hands over a "pull_restart" message from the host's signalling: new stream data, or lines or
    // resolutions that are withdrawn. Waits until the player's thread has checked it, but at most two
    // seconds: a notice may hold that thread up, and the message is then followed later. Answers false when
    // it acted or will act, and also for a message that is malformed or doesn't concern what is playing.
    virtual bool setPullControlMessageInfo(const char* message) = 0;

    // Checks directly and answers 0 or the error of isSupportResolutionSwitch() (-7 for ...VvrixNotSupport).
    // The switch itself is posted, and ends in OrvaneObserver::onResolutionSwitch, unless another switch or a
    // stop() comes first. It ends a pause, but starts no play, and after stop() it is dropped.
    virtual int32_t switchResolution(const OrvaneResolution& resolution,
                                     const OrvaneResolutionSwitchMethod& method) = 0;
    virtual void prePlaySwitchRes() = 0;  // no effect
    virtual bool isRenderStarted() = 0;   // direct

    virtual void setPlayerVolume(float volume) = 0;  // from 0 to 1
    virtual void setMute(bool mute) = 0;
    virtual bool isMute() = 0;  // direct

    // Addresses to use in place of the resolver's: {"host": ["10.0.0.1", ...], ...}. Set it before the
    // stream.
    virtual void setUrlHostIP(const char* json) = 0;

    // ---- Properties: "SarnexKeySet..." and "SarnexKeyGet...". Most are read when the stream is set.

    virtual void setProperty(const char* key, const char* value) = 0;
    virtual void setProperty(const char* key, float value) = 0;
    virtual void setProperty(const char* key, int64_t value) = 0;
    virtual void setProperty(const char* key, int32_t value) = 0;
    // Direct. The text is made with malloc and never null; the caller frees it.
    virtual int32_t getIntProperty(const char* key, int32_t defaultValue) = 0;
    virtual float getFloatProperty(const char* key, float defaultValue) = 0;
    virtual char* getStringProperty(const char* key, const char* defaultValue) = 0;
    virtual int32_t reservedA() = 0;

    // ---- Frames in place of a window and a device

    // Pictures go to the observer, and to each that is set later, until this is called with false: then they
    // go to the window again. Both act at once. Call it after setObserver(), with OrvanePixelFormatRGBA32 and
    // OrvaneVideoBufferTypeByteArray or ...ByteBuffer.
    virtual void enableVideoFrameObserver(bool enable, const OrvanePixelFormat& pixelFormat,
                                          const OrvaneVideoBufferType& bufferType) = 0;
    // Sound goes to the observer at the pace of play; without enableRendering it goes nowhere else.
    virtual void enableAudioFrameObserver(bool enable, bool enableRendering,
                                          const OrvaneAudioBufferType& bufferType) = 0;

    // No effect on this platform.
    virtual void setRenderRotation(const OrvaneRotation& rotation) = 0;
    virtual void setRenderMirror(const OrvaneMirror& mirror) = 0;
    virtual void setEnableSuperResolution(bool enable) = 0;

    // The player takes over these objects, which are made with new. Each may be null.
    virtual void setLiveEnsure(ILiveEnsurerListener* ensurer) = 0;
    virtual void setSettingsBundle(ILiveSettingBundle* bundle) = 0;
    virtual void setNetworkClient(OrvaneNetworkClient* client) = 0;

    virtual OrvaneSupportResolutionSwitchError isSupportResolutionSwitch(  // direct
        const OrvaneResolution& resolution, const OrvaneResolutionSwitchMethod& method) = 0;
    virtual float getPlayerVolume() = 0;  // direct
    virtual const char* reservedB() = 0;
    virtual OrvaneVideoStreamInfo reservedC() = 0;

    // ---- The choice of a network. It is only reported; the two switches are direct, and refused with -1
    // (not on this platform), -2 (no need) or -3 (no cellular network).

    virtual void setUsingCellularNetwork(bool usingCellular, int32_t reason, const char* detail) = 0;
    virtual int32_t switchToCellularNetwork(int32_t reason, const char* detail) = 0;
    virtual int32_t switchToDefaultNetwork(int32_t reason, const char* detail) = 0;
    virtual int32_t reservedD() = 0;

    // ---- Video effects. None changes the picture on this platform. The player deletes the parameters.

    virtual void initVideoEffect(const OrvaneVideoEffectType& type, OrvaneEffectParamsBase* params) = 0;
    virtual void updateVideoEffect(const OrvaneVideoEffectType& type, OrvaneEffectParamsBase* params) = 0;
    virtual void enableVideoEffect(const OrvaneVideoEffectType& type, bool enable, const char* reason) = 0;
    virtual bool isVideoEffectUsed(const OrvaneVideoEffectType& type) = 0;  // direct
    virtual void setSRConfig(const void* config) = 0;
    virtual void setSharpenConfig(const void* config) = 0;
    virtual void setAesBoostConfig(const void* config) = 0;

    // ---- Further settings

    virtual void setAppInfoFetcher(IAppInfoFetcher* fetcher) = 0;  // takes it over; may be null
    // Asks the server, from the next request on, to leave out layers of scalable video.
    virtual void updateSVCParams(bool enable, int32_t discardMaxTemporalIdOffset,
                                 int32_t discardInterval) = 0;
    virtual void enableVideoRender(bool enableVideo) = 0;  // false: sound only
    // Changes the size that OrvaneObserver::onVideoSizeChanged reports until stop(), but not the picture. The
    // composer's area is reported at once, the video's with the next size. See OrvaneCropType.
    virtual void setVideoCropArea(const OrvaneVideoArea& area, int32_t cropType) = 0;
    virtual OrvaneVideoArea getVideoCropArea() = 0;  // direct

    // Further views of the picture; there are none on this platform, and the answers are null.
    virtual void addExtraSurface(void* window) = 0;
    virtual void* createExtraPlayerView(const OrvaneVideoArea& area) = 0;
    virtual void removeExtraSurface(void* window) = 0;
    virtual void destroyExtraPlayerView(void* view) = 0;
    virtual void* currentExtraPlayerViews() = 0;
    virtual int32_t reservedE() = 0;

    virtual OrvaneStatus getPlayerStatus() = 0;  // direct

    // Sets the stream from its description in JSON and chooses an address for the next play(). The settings,
    // a JSON object or null, concern the transport proxy.
    virtual void prepare(const char* streamData, const OrvaneResolution& resolution,
                         const char* settings) = 0;
    // Only stores the description, unless it is null. Without async it waits until that is done, but at most
    // two seconds.
    virtual void setStreamDataInfo(const char* streamData, bool async) = 0;
    // These hold from the next opening of the stream on.
    virtual void setStartPlayResolution(const OrvaneResolution& resolution) = 0;
    // Seconds behind the live edge, from the next play() after a stop() on; 0 or less ends the time shift.
    // The server hears of them only where the playlist's address has ?TimeShiftFormat=NAME. Otherwise all of
    // them play the end of the same list.
    virtual void setSwitchTimeShift(int32_t shiftSec) = 0;
    virtual void addExtraHttpRequestHeadersByUser(const char* json) = 0;  // {"name": "value", ...}; replaces
    virtual void* reservedF() = 0;                                        // the caller frees it

    // Calls OrvaneObserver::onMuteIssueDetected when so many checks in a row, the first at once and then one
    // a second, found that pictures are shown while all players are muted; then it counts anew. Ends with
    // stop().
    virtual void startMuteIssueMonitoring(int32_t monitoringDuration) = 0;
    virtual void stopMuteIssueMonitoring() = 0;
    virtual void reservedG() = 0;
};

}  // namespace tesselplayer::orvane
