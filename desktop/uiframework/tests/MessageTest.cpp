/*
 * Checks how messages find their handlers: commands, notices and posted messages go through a
 * dialog's window or straight into the sink's methods, and the sink's map picks the handler by id
 * and code. Handlers append words to one text, so a single comparison shows both their order and
 * what stayed away. A dialog is made along with its sink and has to be destroyed before the test
 * ends.
 */
#include <QPointer>
#include <QWidget>

#include "desktop/uiframework/KWControls.h"
#include "desktop/uiframework/qt/KWCustomEvent.h"
#include "testkit/QtTest.h"

namespace {

struct Sink : IKWDialogEvent {
    int Dlg_OnInitDialog(bool) override { return 1; }
    const KW_MSGMAP* GetKWMessageMap() const override {
        static constexpr KW_MSGMAP map[] = {
            KWOnCommand<&Sink::onOk>(500),          KWOnCommand<&Sink::onLeave>(501),
            KWOnNotify<&Sink::onList>(3, 300, 303), KWOnPosted<&Sink::onPosted>(10, 12),
            KWOnPosted<&Sink::onPostedPlain>(20),   {}};
        return map;
    }
    int* GetThisMessageIDs() override { return MessageIDsOfMap(); }
    void Dlg_OnOK() override { said += "accept "; }
    void Dlg_OnCancel() override { said += "reject "; }
    // Some sinks let their window go wherever it ends.
    void Dlg_Destroy() override { DestroyKWDialog(dialog); }

    void onOk() { said += "ok "; }
    // The window goes while its own event is still being delivered, and Dlg_Destroy then asks for
    // the same destruction again, which must do no harm.
    void onLeave() { DestroyKWDialog(dialog); }
    void onList(tagNMHDR* header, long* result) {
        said += QString("list %1 ").arg(header->code);
        *result = 1;
    }
    int onPosted(const char* text, int id) { return said += QString("%1 %2 ").arg(text).arg(id), 0; }
    void onPostedPlain() { said += "plain "; }

    // Made before said is constructed, so nothing the sink is called for during creation may touch
    // the text.
    CKWDialog* const dialog = CreateKWDialog(this, nullptr, 0);
    QString said;
};

using Messages = testkit::QtTest;

TEST_F(Messages, ReachTheHandlerOfTheirId) {
    Sink sink;
    auto* const window = static_cast<QWidget*>(sink.GetUIWnd());
    const auto send = [&](int message, int code, void* record, int id) {
        CKWCustomEvent event(message, code, record, id);
        QApplication::sendEvent(window, &event);
    };
    tagNMHDR header{.code = 3};
    send(KW_MSG_COMMAND, 0, nullptr, 500);
    send(KW_MSG_COMMAND, 0, nullptr, 499);
    send(KW_MSG_NOTIFY, 3, &header, 303);
    send(KW_MSG_NOTIFY, 10, &header, 303);
    send(KW_MSG_COMMAND, 0, nullptr, 1);
    send(KW_MSG_COMMAND, 0, nullptr, 2);
    EXPECT_EQ(sink.said, "ok list 3 accept reject ");

    // QPointer turns null when its object is deleted, so the window has to be gone as soon as
    // sendEvent returns. No further destroy follows here.
    const QPointer<QWidget> guard(window);
    send(KW_MSG_COMMAND, 0, nullptr, 501);
    EXPECT_TRUE(guard.isNull());
}

TEST_F(Messages, ArePostedToWidgetsOnly) {
    Sink sink;
    QObject other;
    char text[] = "text";
    KWPostUIMessage(nullptr, 11, text);
    KWPostUIMessage(&other, 11, text);
    auto* const window = static_cast<QWidget*>(sink.GetUIWnd());
    KWPostUIMessage(window, 11, text);
    KWPostUIMessage(window, 13, text);
    KWPostUIMessage(window, 20, nullptr);
    // Posting only queues. The exact text below also proves that the null target, the plain
    // QObject and id 13, outside 10 to 12, had nothing delivered.
    EXPECT_EQ(sink.said, "");
    runUntil([&] { return sink.said == "text 11 plain "; });
    DestroyKWDialog(sink.dialog);
}

TEST_F(Messages, AreListedForTheirSink) {
    Sink sink;
    const int* const ids = sink.dialog->GetThisMessageIDs();
    // The range 10 to 12 is listed by its first id only, and -1 ends the list.
    EXPECT_EQ(std::vector<int>(ids, ids + 3), (std::vector<int>{10, 20, -1}));
    EXPECT_EQ(sink.dialog->GetThisMessageIDs(), ids);
    DestroyKWDialog(sink.dialog);
}

TEST_F(Messages, RunTheFirstBindingThatFits) {
    Sink sink;
    tagNMHDR header{.code = 3};
    long result = 0;
    sink.Dlg_OnCommand(500);
    // Code 0x10003 still fits the binding for 3, so the bit above the low 16 doesn't count; 301
    // lies within 300 to 303.
    sink.OnNotifyClick(0x10003, 301, &header, &result);
    sink.OnUIMessage(KW_MSG_POSTED, 20, 0, 0);  // a handler without parameters is none for this call
    sink.OnUIMessage(KW_MSG_POSTED, 12, reinterpret_cast<std::intptr_t>("x"), 12);
    EXPECT_EQ(sink.said, "ok list 3 x 12 ");
    EXPECT_EQ(result, 1);
    DestroyKWDialog(sink.dialog);
}

TEST_F(Messages, FrontsAloneDoNothing) {
    CKWDialog dialog;
    EXPECT_EQ(dialog.GetUIWnd(), nullptr);
    EXPECT_EQ(dialog.GetThisMessageIDs(), nullptr);
    EXPECT_EQ(dialog.DoModalDlg(), -1);
    EXPECT_EQ(CKWComboBox(nullptr).GetCurSel(), -1);
    EXPECT_EQ(CreateKWTabCtrl(nullptr), nullptr);
    DestroyKWDialog(nullptr);
    DestroyKWMainWnd(nullptr);
}

}  // namespace
