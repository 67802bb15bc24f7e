#pragma once

#include <QUrl>
#include <QWidget>
#include <string>
#include <utility>

#include "desktop/map/WebView.h"

// Stands in for a page of the web engine, and keeps what it is told.
struct StandInPage : QWidget, IWebView {
    explicit StandInPage(std::function<void()> loaded) : whenLoaded(std::move(loaded)) {}

    QWidget& GetWidget() override { return *this; }
    void Load(const QUrl& page) override { calls = "load " + page.fileName(); }
    void Run(const QString& script) override { calls += "|" + script; }

    // Since the last time.
    std::string Calls() { return std::exchange(calls, {}).toStdString(); }

    const std::function<void()> whenLoaded;
    QString calls;
};
