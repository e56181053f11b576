// JSON texts that come from outside, and those that go out.
#pragma once

#include <json/value.h>

#include <string>
#include <string_view>

namespace com::zq::qxm {

// Null for a text that is no JSON. Ask for a value's type before its content: a wrong guess throws.
Json::Value parseJson(std::string_view text);
std::string writeJson(const Json::Value& value);  // on one line

}  // namespace com::zq::qxm
