#pragma once
// `ax-read`, a copy of the program's file under this name, says as a line of JSON what text is selected in the window
// in front.

namespace helpers {

void read_selection();

}  // namespace helpers
