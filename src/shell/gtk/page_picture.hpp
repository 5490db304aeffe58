#pragma once
// A picture of what a window shows of its page, frames of strangers included. For the GTK thread; `reply` is called
// there, later.

#include <webkit2/webkit2.h>

#include <functional>

#include "common/result.hpp"
#include "platform/screen.hpp"

namespace shell::gtk {

void take_picture(WebKitWebView* page, std::function<void(common::Result<platform::Picture>)> reply);

}  // namespace shell::gtk
