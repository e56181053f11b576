#include "api/include/OrvaneFrames.h"

#include <algorithm>
#include <utility>

#include "api/common/ValueText.h"

namespace tesselplayer::orvane {

namespace {

constexpr auto kPictureFields = [](auto visit) {
    using Value = OrvaneVideoFrame;
    VISIT_FIELD(bufferType);
    VISIT_FIELD(pixelFormat);
    VISIT_FIELD(width);
    VISIT_FIELD(height);
    VISIT_FIELD(stride);
    VISIT_FIELD(pts);
};

void replacePixels(OrvaneVideoFrame& frame, const uint8_t* bytes, uint64_t length) {
    if (!bytes) length = 0;
    uint8_t* copy = length > 0 ? new uint8_t[length] : nullptr;
    std::copy_n(bytes, length, copy);
    delete[] std::exchange(frame.buffer, copy);
    frame.bufferLength = length;
}

}  // namespace

const char* OrvaneVideoTexture::toString() const {
    return ValueText("SarnexVideoTexture{ ")
        .field("texId", texId)
        .field("eglContext", reinterpret_cast<intptr_t>(eglContext))
        .keptFor(this);
}

OrvaneVideoD3DBuffer::OrvaneVideoD3DBuffer(void* d3dDevice, void* buffer, int32_t index,
                                           VideoProcess videoProcessPtr, void* userData)
    : d3dDevice(d3dDevice),
      buffer(buffer),
      index(index),
      videoProcessPtr(videoProcessPtr),
      userData(userData) {}

const char* OrvaneVideoD3DBuffer::toString() const {
    ValueText text("OrvaneVideoD3DBuffer{ ");
    text.add("d3dDevice:").add(d3dDevice).add("buffer:").add(buffer).add("index:").add(index);
    text.add("videoProcessPtr:").add(reinterpret_cast<void*>(videoProcessPtr));
    return text.add("userData\uFF1A").add(userData).keptFor(this);
}

OrvaneVideoFrame::OrvaneVideoFrame(const uint8_t* bytes, uint64_t length) {
    replacePixels(*this, bytes, length);
}

OrvaneVideoFrame::OrvaneVideoFrame(const OrvaneVideoFrame& other) { *this = other; }

OrvaneVideoFrame& OrvaneVideoFrame::operator=(const OrvaneVideoFrame& other) {
    if (this == &other) return *this;
    kPictureFields([&](const char*, auto member) { this->*member = other.*member; });
    texture = other.texture;
    replacePixels(*this, other.buffer, other.bufferLength);
    bufferLength = other.bufferLength;
    return *this;
}

OrvaneVideoFrame::~OrvaneVideoFrame() { delete[] buffer; }

bool OrvaneVideoFrame::operator==(const OrvaneVideoFrame& other) const {
    if (!sameFields(*this, other, kPictureFields)) return false;
    if (texture != other.texture || bufferLength != other.bufferLength) return false;
    if (!buffer || !other.buffer) return buffer == other.buffer;
    return std::equal(buffer, buffer + bufferLength, other.buffer);
}

const char* OrvaneVideoFrame::toString() const {
    ValueText text("SarnexVideoFrame{ ");
    kPictureFields([&](const char* name, auto member) { text.field(name, this->*member); });
    text.field("texture", std::string_view(texture.toString()));
    return text.field("buffer", buffer).field("bufferLength", bufferLength).keptFor(this);
}

const char* OrvaneAudioFrame::toString() const {
    return ValueText("SarnexAudioFrame{ ")
        .field("sampleRate", sampleRate)
        .field("channels", channels)
        .field("bitDepth", bitDepth)
        .field("planar", planar)
        .field("pts", pts)
        .field("samples", samples)
        .field("bufferLength", bufferLength)
        .field("data", data)
        .keptFor(this);
}

const char* OrvaneVideoArea::toString() const {
    return ValueText("SarnexVideoArea{ ")
        .field("x", x)
        .field("y", y)
        .field("width", width)
        .field("height", height)
        .keptFor(this);
}

const char* OrvaneVideoStreamInfo::toString() const {
    return ValueText("SarnexVideoStreamInfo{ ")
        .field("width", width)
        .field("height", height)
        .field("fps", fps)
        .keptFor(this);
}

const char* OrvaneAudioVolume::toString() const {
    return ValueText("SarnexAudioVolume{ ")
        .field("audioOutletDb", audioOutletDb)
        .field("audioDecoderDb", audioDecoderDb)
        .keptFor(this);
}

const char* OrvaneAudioLoudnessInfo::toString() const {
    return ValueText("SarnexAudioLoudnessInfo{ ")
        .field("sourceLuft", sourceLuft)
        .field("sourcePeak", sourcePeak)
        .field("targetLufs", targetLufs)
        .field("isEnableExternalAETargetLufs", isEnableExternalAETargetLufs)
        .keptFor(this);
}

}  // namespace tesselplayer::orvane
