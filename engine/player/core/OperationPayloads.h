// What travels to a player's loop with a message, beside numbers and texts.
#pragma once

#include <functional>

#include "engine/player/AVWindow.h"
#include "runtime/engine/AVBuffer.h"

namespace com::zq::qxm::player {

struct ExecTaskBuffer final : AVBuffer {
    explicit ExecTaskBuffer(std::function<void()> function) : AVBuffer(kMessage), task(std::move(function)) {}
    const std::function<void()> task;
};

struct WindowBuffer final : AVBuffer {
    explicit WindowBuffer(AVWindow::Ref target) : AVBuffer(kMessage), window(std::move(target)) {}
    const AVWindow::Ref window;
};

}  // namespace com::zq::qxm::player
