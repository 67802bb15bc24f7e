#pragma once

#include <functional>

class QString;
class QUrl;
class QWidget;

// A web page inside a window. The engine behind it is a library of its own beside the program, which is
// loaded with the first page: linked in, it would hold up every start. GUI thread only.
class IWebView {
public:
    virtual ~IWebView() = default;  // dies with its parent

    virtual QWidget& GetWidget() = 0;
    virtual void Load(const QUrl& page) = 0;
    // Runs a script on the page and waits for nothing.
    virtual void Run(const QString& script) = 0;
};

// `whenLoaded` comes after each page that could be loaded.
using WebViewCreator = std::function<IWebView*(QWidget* parent, std::function<void()> whenLoaded)>;

// What the engine reads from the environment. Without it the engine ends the whole program where there is no
// OpenGL, or when the user is root. Once, before the program has threads.
void PrepareWebViews();
// Null when the engine isn't there.
IWebView* CreateWebView(QWidget* parent, std::function<void()> whenLoaded);
