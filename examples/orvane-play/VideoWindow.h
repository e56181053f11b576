// A plain X11 window. The player draws into it and follows its size; keys and the close button are the
// host's.
#pragma once

#include <memory>
#include <optional>

struct _XDisplay;

class VideoWindow {
public:
    static std::unique_ptr<VideoWindow> open(int width, int height);  // null without a display
    ~VideoWindow();

    void* handle() const { return reinterpret_cast<void*>(mWindow); }  // for Orvane::setSurface
    int descriptor() const;                                            // readable when there are events
    void resize(int width, int height);
    std::optional<char> nextKey();  // doesn't wait; a closed window reads 'q'

private:
    VideoWindow(_XDisplay* display, int width, int height);

    _XDisplay* const mDisplay;
    unsigned long mWindow;
    unsigned long mCloseRequest;
};
