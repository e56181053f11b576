// The codes of control packs: commands that nodes write to each other or send along with a stream.
#pragma once

#include <cstdint>

namespace com::zq::qxm::pack {

// clang-format off
enum : int32_t {
    kEnd = 0,  // the end of a stream, with key::kEndCode
    kSeek = 1,  // a new serial; older data is dropped
    kSwitchStream = 2,
    kPause = 3,
    kResume = 4,
    kWakeVideoOutlet = 12,
    kFlush = 13,  // travels down each track after a seek, and where pictures were left out
    kParameter = 14,  // a stream's format
    kBufferingState = 16,
    kSeiText = 17,  // a text from the video stream, with key::kPts and key::kSeiType
    kSpeed = 18,  // with key::kSpeed
    kUrgent = 21,  // on the heap; overtakes the queue of its kStreamIndex
    kBufferingStart = 26,
    kBufferingTarget = 27,
    kRadioMode = 31,  // with key::kRadioMode
    kWillClose = 33,  // wakes every wait
    kAudioPaused = 47,  // sent up by the audio outlet, comes back down with the stream
    kAudioEffectParameters = 49,
    kDecoderBufferingStart = 50,
    kDecoderBufferingEnd = 51,
    kWakeUp = 52,  // the answer of a node that has left the pipeline
    kThreadPriority = 53,
    kVolume = 56,
    kFirstAVSync = 66,
    kModuleStopped = 69,
    kModulePrepared = 70,
    kLibrarySei = 71,
    kAudioGraphOption = 72,
    kCalituneType = 73,
    kResendAudioParameter = 75,
    kBroadcastRequest = 79,
    kThreadBinding = 80,
    kNewerSeek = 81,  // waits for the running one, which may break off
};
// clang-format on

}  // namespace com::zq::qxm::pack
