/*
 * Checks that a disk is formatted only after OK has been clicked in the dialog and again in the
 * question that follows. Each case opens the dialog, picks the second disk, acts on it and, if the
 * question appears, answers it. The requests that reach the play logic then tell whether anything
 * was erased.
 */
#include "desktop/browser/FormatDlg.h"

#include "desktop/browser/tests/BrowserWorld.h"

namespace {

using FormatDialog = BrowserWorld;

// Compares the whole text and returns null when no button has it.
QPushButton* find(QDialog& dialog, const char* text) {
    for (auto* const each : dialog.findChildren<QPushButton*>())
        if (each->text() == text) return each;
    return nullptr;
}

// Only a click on OK in both dialogs erases the disk, and it is the one that they named.
TEST_F(FormatDialog, ErasesWhatItHasNamed) {
    const auto click = [](QDialog& dialog, const char* text) {
        QTest::mouseClick(find(dialog, text), Qt::LeftButton);
    };
    const auto press = [](QDialog& dialog, Qt::Key key) {
        // Gives OK the focus first, so that the key reaches the very button that it must not set
        // off.
        find(dialog, "OK")->setFocus();
        QTest::keyClick(find(dialog, "OK"), key);
    };
    struct Case {
        const char* name;
        std::function<void(QDialog&)> act;
        std::function<void(QDialog&)> answer;
        const char* requests;
    };
    const auto ok = [=](QDialog& dialog) { click(dialog, "OK"); };
    const auto nobody = [](QDialog&) { ADD_FAILURE() << "asked"; };
    for (const Case& c : {Case{"OK", ok, ok, "Task_FormatDisk 1|Task_GetExternDiskNum 2|"},
                          {"Return without reading", ok,
                           [](QDialog& question) {
                               // The key goes to whatever has the focus, as it would for a user,
                               // and that must not be the button that erases.
                               QTest::keyClick(question.focusWidget() ? question.focusWidget() : &question,
                                               Qt::Key_Return);
                           },
                           ""},
                          {"not sure", ok, [=](QDialog& question) { click(question, "Cancel"); }, ""},
                          {"Return", [=](QDialog& dialog) { press(dialog, Qt::Key_Return); }, nobody, ""},
                          {"Enter", [=](QDialog& dialog) { press(dialog, Qt::Key_Enter); }, nobody, ""},
                          {"Escape", [=](QDialog& dialog) { press(dialog, Qt::Key_Escape); }, nobody, ""}}) {
        SCOPED_TRACE(c.name);
        // The question names this size as 4.0 GB: 3.96 thousand million, rounded to one decimal.
        logic->disks.disks = {{"PhysicalDrive0", L"", 1, true, L"/dev/sda"},
                              {"PhysicalDrive1", L"ACME 4", 3'960'000'000, true, L"/dev/sdb"}};
        controller->GetDisks().GetExternDiskNum(CRecorderDisks::COUNT_FOR_FORMAT);
        Requests();
        CFormatDlgEventImp format(&host, controller->GetDisks(), page->offered);
        WhenAsked([&](QDialog& dialog) {
            dialog.findChild<QComboBox*>()->setCurrentIndex(1);
            // Queued before c.act(), because a click on OK doesn't return until the question is
            // closed. The timer fires inside the question's own event loop. If no question came
            // up, it finds the first dialog or none and does nothing.
            QTimer::singleShot(0, &dialog, [&] {
                auto* const question = qobject_cast<QDialog*>(QApplication::activeModalWidget());
                if (!question || question == &dialog) return;
                const auto labels = question->findChildren<QLabel*>();
                EXPECT_TRUE(std::ranges::any_of(labels, [](const QLabel* label) {
                    return label->text() == "HardiskFormat\n\nDisk 1, /dev/sdb: ACME 4, 4.0 GB";
                }));
                c.answer(*question);
            });
            c.act(dialog);
        });
        format.DoModal();
        EXPECT_EQ(Requests(), c.requests);
    }
}

}  // namespace
