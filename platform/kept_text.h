// The text to which a function's answer points, until the same thread calls that function again.
#pragma once

#include <string>
#include <utility>

namespace platform {

// One for each owner and thread. A host may come here in a static destructor, when the main thread's own
// objects have gone: a plain pointer still works then.
template <class Owner>
std::string& keptText() {
    static thread_local constinit std::string* text = nullptr;
    struct AtThreadEnd {
        ~AtThreadEnd() { delete std::exchange(text, nullptr); }
    };
    thread_local const AtThreadEnd atThreadEnd;
    if (!text) text = new std::string;
    return *text;
}

}  // namespace platform
