/*
 * Turns callbacks into one line of text, which tests can compare as a whole, so that order,
 * repeats and unexpected events show as well as missing ones. say adds a callback's word and
 * numbers, heard looks without removing, and said hands the text over and starts anew.
 */
#pragma once

#include <QString>
#include <string>
#include <utility>

#include "desktop/videowindow/KWVideoWindow.h"

// Writes down what the video window tells, but for the moves of the mouse.
struct VideoWindowSink : IKWVideoWindowEvent {
    void OnLayoutChanged() override { say("layout"); }
    void OnBnClickedVideoClose(int index, int id) override { say("close", index, id); }
    void OnBnClickedVideoSnap(int index, int id) override { say("snap", index, id); }
    void OnBnClickedVideoRecord(int index, int id, int state) override { say("drag", index, id, state); }
    void OnBnDoubleClickedVideo(int index, int id) override { say("double", index, id); }
    void OnFocusWndChanged(int newId, int oldId) override { say("focus", newId, oldId); }
    void OnSubWndExchanged(int idA, int idB) override { say("exchanged", idA, idB); }
    void OnSubWinZoom(int index, int id, int up) override { say("zoom", index, id, up); }
    void OnSubWinOccupyRoom(int index, int id, int zoomed) override { say("fill", index, id, zoomed); }
    void VideoWidow_OnLButtonDown(int index, int id, tagPOINT) override { say("down", index, id); }
    void VideoWidow_OnLButtonUp(int index, int id, tagPOINT) override { say("up", index, id); }
    void VideoWidow_OnMouseWheel(int index, int id, int delta) override { say("wheel", index, id, delta); }
    // info is copied because the reference is sure to hold only during the call; the text has just
    // three of its values.
    void VideoWidow_OnFishEyeEptz(int, int id, FISHEYE_EPTZ_INFO& info) override {
        say("eptz", id, info.regionKind, info.subRegion, info.wheel);
        gesture = info;
    }
    void VideoWidow_OnAnimationFinished(int id) override { say("placed", id); }
    void VideoWidow_OnSplitRectChanged(int id, CKWRect*) override { say("split", id); }
    void VideoWidow_OnAmplifyVideo() override { say("amplify"); }

    template <class... Values>
    void say(const char* what, Values... values) {
        // Two calls give "focus 1 0; down 1 1": the separator goes before an entry, so the text
        // never ends in one.
        if (!said_.empty()) said_ += "; ";
        said_ += what;
        ((said_ += ' ' + std::to_string(values)), ...);
    }
    // Finds parts of an entry, so "wheel" matches "wheel 1 1 -120".
    bool heard(const char* what) const { return said_.find(what) != std::string::npos; }
    // What was told since the last time.
    std::string said() { return std::exchange(said_, {}); }

    // Holds the latest gesture; said doesn't clear it.
    FISHEYE_EPTZ_INFO gesture;

private:
    std::string said_;
};
