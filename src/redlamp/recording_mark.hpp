#pragma once
// What the tray shows while the screen is being recorded.

#include "platform/tray_icon.hpp"

namespace redlamp {

platform::TrayLook recording_mark();

}  // namespace redlamp
