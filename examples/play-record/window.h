#ifndef WINDOW_H
#define WINDOW_H

/* A plain X11 window and its keys. */

#include <stdint.h>

typedef struct Window Window;

/* NULL without a screen. */
Window* openWindow(const char* title, uint16_t width, uint16_t height);
void closeWindow(Window* window);
/* What VEXO_Play takes. */
uintptr_t windowHandle(const Window* window);

/* Other keys are the characters on them. */
enum { KEY_LEFT = 0xff51, KEY_UP, KEY_RIGHT, KEY_DOWN };
/* The next one that is pressed; 'q' when the window is closed. */
uint32_t waitForKey(Window* window);

#endif
