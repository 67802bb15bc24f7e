#pragma once

// Asks the desktop to keep system and display awake for as long as the program runs. Doesn't wait for the
// answer. Where no desktop does it, the X server at least leaves the display on.
void KeepSystemAwake();
