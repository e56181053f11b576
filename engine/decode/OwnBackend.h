// What the back ends of our two decoders share: packets in Annex B form, and pictures lent to the pipeline.
#pragma once

#include <algorithm>

#include "engine/decode/CodecBackend.h"
#include "engine/demux/NalUnits.h"

namespace com::zq::qxm::player {

class OwnBackend : public CodecBackend {
protected:
    explicit OwnBackend(NalFraming framing) : mFraming(std::move(framing)) {}

    // Valid until the next call. A picture whose end is lost may still serve those that refer to it.
    Bytes toAnnexB(const AVPacket& packet, bool withParameterSets) {
        mAccessUnit.clear();
        if (withParameterSets) {
            // A decoder that refuses a new format would fall back on the old one.
            const std::vector<uint8_t>& known = mFraming.parameterSets();
            const std::vector<uint8_t> own = mFraming.sequenceSetsIn(bytesOf(packet));
            if (std::search(known.begin(), known.end(), own.begin(), own.end()) != known.end())
                mAccessUnit = known;
        }
        mFraming.appendAnnexB(bytesOf(packet), &mAccessUnit);
        return mAccessUnit;
    }

    // Hands on mFrame, whose planes belong to the picture. The picture is deleted with the frame's last
    // reference.
    template <class Picture>
    void lend(std::unique_ptr<Picture> picture, const FrameHandler& onFrame) {
        const auto giveBack = [](void* lent, uint8_t*) { delete static_cast<Picture*>(lent); };
        mFrame->buf[0] =
            av_buffer_create(mFrame->data[0], 1, giveBack, picture.get(), AV_BUFFER_FLAG_READONLY);
        if (mFrame->buf[0]) {
            static_cast<void>(picture.release());
            onFrame(mFrame.get());
        }
        av_frame_unref(mFrame.get());
    }

    // From the stream's video usability information, whose numbers the media library uses too.
    void setColours(int64_t primaries, int64_t transfer, int64_t matrix, bool isFullRange) {
        if (primaries > 0 && primaries < AVCOL_PRI_NB)
            mFrame->color_primaries = static_cast<AVColorPrimaries>(primaries);
        if (transfer > 0 && transfer < AVCOL_TRC_NB)
            mFrame->color_trc = static_cast<AVColorTransferCharacteristic>(transfer);
        if (matrix > 0 && matrix < AVCOL_SPC_NB) mFrame->colorspace = static_cast<AVColorSpace>(matrix);
        mFrame->color_range = isFullRange ? AVCOL_RANGE_JPEG : AVCOL_RANGE_MPEG;
    }
    void setPictureType(int64_t sliceType) {
        constexpr AVPictureType kTypes[] = {AV_PICTURE_TYPE_B, AV_PICTURE_TYPE_P, AV_PICTURE_TYPE_I};
        mFrame->pict_type = kTypes[sliceType % 3];
    }

    const NalFraming mFraming;
    const FramePtr mFrame = makeFrame();

private:
    std::vector<uint8_t> mAccessUnit;
};

}  // namespace com::zq::qxm::player
