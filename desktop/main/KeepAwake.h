#pragma once

// Asks the desktop to keep system and display awake for as long as the program runs. Doesn't wait for the
// answer; without a desktop that can do it nothing happens.
void KeepSystemAwake();
