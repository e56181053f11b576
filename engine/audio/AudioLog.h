// Errors of the audio path go to the engine's log and to the host.
#pragma once

#include "runtime/engine/AVLogger.h"
#include "runtime/engine/AVNumbers.h"

// `node` is a pointer to anything whose queries reach the player.
#define AUDIO_ERROR(node, ...)                                                                             \
    do {                                                                                                   \
        AV_LOG(4, node, __VA_ARGS__);                                                                      \
        void* holder = (node)->getPtrValue(key::kLogCallback);                                             \
        av_log_to_callback(static_cast<const plinthkit::RefPtr<AVOsWrapper>*>(holder), 1, 0, __VA_ARGS__); \
    } while (0)
