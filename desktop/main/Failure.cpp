/*
 * Runs a call so that no exception leaves it, and turns one into a message for the user and an
 * exit code.
 */
#include "desktop/main/Failure.h"

#include <QMessageBox>
#include <cstdio>
#include <exception>
#include <string>

#include "desktop/base/LangText.h"

void ShowSystemMessageBox(const wchar_t* text, const wchar_t* caption) {
    QMessageBox(QMessageBox::NoIcon, QString::fromWCharArray(caption), QString::fromWCharArray(text),
                QMessageBox::Ok)
        .exec();
}

int RunGuarded(const std::function<void()>& call) {
    // A copy, since the exception is gone after its handler.
    std::string reason;
    try {
        call();
        return 0;
    } catch (const std::exception& exception) {
        reason = exception.what();
    } catch (...) {
        reason = "unknown exception";
    }
    // Comes before the box, which waits for the user and may not appear at all.
    std::fprintf(stderr, "Vaultine: %s\n", reason.c_str());
    const std::wstring text = GetLangText(L"Vaultine has met an error and must close.") +
                              (L"\n" + QString::fromStdString(reason).toStdWString());
    ShowSystemMessageBox(text.c_str(), GetLangText(L"ProductName"));
    return 1;
}
