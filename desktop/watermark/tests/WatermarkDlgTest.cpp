#include "desktop/watermark/WatermarkDlg.h"

#include <QAbstractButton>
#include <QDialog>
#include <QPushButton>
#include <QTableView>
#include <QTimer>
#include <QtTest/QTest>
#include <functional>

#include "desktop/base/standin/StandInLoops.h"
#include "desktop/uiframework/KWFramework.h"
#include "desktop/vexomodule/PlayModule.h"
#include "infra/Utils/PackedTime.h"
#include "qzplay/include/vexo.h"
#include "testkit/QtTest.h"
#include "testkit/Testkit.h"

namespace {

using namespace VEXO_MODULE;

// The dialog as the user sees it, over checks that run between his clicks.
struct WatermarkDialog : testkit::QtTest {
    WatermarkDialog() {
        BindKWApplication(qApp);
        SetKWSkinPath((GetAppPath() + L"/Skin/").c_str());
        host.show();
    }

    // Recognised by its address, not its text: pass this constant itself to Open.
    static constexpr char kAvi[] = "an AVI file";
    // Opens it, and calls this once it is there.
    void Open(const std::vector<const char*>& records, std::function<void()> act) {
        std::vector<ChosenRecord> chosen;
        for (const char* const record : records) {
            chosen.push_back(
                {.path = record == kAvi ? L"/far/away.avi" : testkit::wide(testkit::clip(record))});
            if (record == kAvi) chosen.back().record.fileKind = VEXO_OBJECT_AVI;
        }
        dialog->SetRecordList(chosen);
        // Has to be set before Open, which returns only after the dialog is closed. The reference
        // to act stays valid, since act is a parameter of this call.
        QTimer::singleShot(0, [&] { act(); });
        dialog->Open(&host);
    }
    // Looks in the window that is in front. While the details are open, this and Row read their
    // table instead of the dialog's.
    QTableView* List() { return qApp->activeModalWidget()->findChild<QTableView*>(); }
    // Joins the cells of a row, each followed by a bar. A cell without a value is left out, but an
    // empty text keeps its bar: plain.h264 has two bars in a row, away.avi has not.
    std::string Row(int row) {
        std::string text;
        for (int column = 0; column < List()->model()->columnCount(); ++column)
            if (const QVariant cell = List()->model()->index(row, column).data(); cell.isValid())
                text += cell.toString().toStdString() + '|';
        return text;
    }
    // Finds the button by its tooltip.
    void Close() {
        for (auto* const each : qApp->activeModalWidget()->findChildren<QAbstractButton*>())
            if (each->toolTip() == "Close") return QTest::mouseClick(each, Qt::LeftButton);
    }
    // Answers with this button what a click asks.
    void CloseAndAnswer(const char* answer) {
        // Set before the click, because the question is modal too: Close doesn't return until this
        // has answered it.
        QTimer::singleShot(0, [=] {
            for (auto* const each : qApp->activeModalWidget()->findChildren<QPushButton*>())
                if (each->text() == answer) return QTest::mouseClick(each, Qt::LeftButton);
            ADD_FAILURE() << "no question";
        });
        Close();
    }

    CStandInLoops loops;
    QWidget host;
    std::shared_ptr<CWatermarkDlg> dialog = CWatermarkDlg::CreateInstance(CreatePlayModule());
};

TEST_F(WatermarkDialog, ShowsWhatWasFound) {
    constexpr auto second = [](int value) { return Quzon::Infra::packTime({2024, 3, 5, 9, 7, value, 0}); };
    Open({"marked.zav", "plain.h264", "plain.zav"}, [&] {
        loops.RunAll();
        EXPECT_EQ(Row(0), "marked.zav|100%|Original|Camera 7, Main Street|");
        EXPECT_EQ(Row(1), "plain.h264||Can't be checked|");
        EXPECT_EQ(Row(2), "plain.zav|100%|Original|");

        // As if it had come while the last one was checked.
        dialog->OnWatermarkError(2, {WATERMARK_DATA_CHANGED, second(1)});
        dialog->OnWatermarkError(2, {WATERMARK_FRAMES_LOST, second(1)});
        // Adds 2 to the first finding of the same kind and second, hence the (3) below, although
        // another kind came between them. The next one differs in its second and gets a line of
        // its own.
        dialog->OnWatermarkError(2, {WATERMARK_DATA_CHANGED, second(1), 2});
        dialog->OnWatermarkError(2, {WATERMARK_DATA_CHANGED, second(2)});
        dialog->OnWatermarkResult(2, WATERMARK_DONE);
        // Of these four texts the row is expected to show B alone.
        for (const wchar_t* const text : {L"A", L"A", L"B", L"C"}) dialog->OnWatermarkText(2, text);
        EXPECT_EQ(Row(2), "plain.zav|100%|Falsified|B|");

        // Set before the double click, which opens the details and waits there. This reads them
        // and closes them with Escape.
        QTimer::singleShot(0, [&] {
            ASSERT_EQ(List()->model()->rowCount(), 3);
            EXPECT_EQ(Row(0), "Data verification failed. (3)|2024-03-05 09:07:01|");
            EXPECT_EQ(Row(1), "Frame loss error. (1)|2024-03-05 09:07:01|");
            EXPECT_EQ(Row(2), "Data verification failed. (1)|2024-03-05 09:07:02|");
            QTest::keyClick(qApp->activeModalWidget(), Qt::Key_Escape);
        });
        emit List()->doubleClicked(List()->model()->index(2, 0));
        Close();  // asks nothing: all has been checked
    });
    EXPECT_EQ(qApp->activeModalWidget(), nullptr);
}

// What weighs most, whatever else there is.
TEST_F(WatermarkDialog, TellsOneResult) {
    struct Case {
        std::vector<WATERMARK_RESULT> findings;
        int code;
        const char* result;
    };
    // From the lightest to the heaviest, so the last of the first few is the one that must decide.
    const std::vector<WATERMARK_RESULT> all = {WATERMARK_NO_VALUE, WATERMARK_UNREADABLE,
                                               WATERMARK_FRAMES_LOST, WATERMARK_DATA_CHANGED};
    const auto first = [&all](std::size_t count) {
        return std::vector(all.begin(), all.begin() + std::ptrdiff_t(count));
    };
    // The findings outweigh the code: a changed frame means falsified even with
    // WATERMARK_NO_VALUES. The code decides only between no value at all and some missing.
    for (const Case& c :
         {Case{first(4), WATERMARK_NO_VALUES, "Falsified"},
          Case{{WATERMARK_HEAD_LOST}, WATERMARK_DONE, "Falsified"},
          Case{{WATERMARK_MARK_CHANGED}, WATERMARK_DONE, "Falsified"},
          Case{first(3), WATERMARK_DONE, "Frame loss error."},
          Case{first(2), WATERMARK_DONE, "Read the video file unsuccessfully!"},
          Case{first(1), WATERMARK_NO_VALUES, "Can't be checked"},
          Case{first(1), WATERMARK_DONE, "Partly checked"}, Case{{}, WATERMARK_DONE, "Original"}}) {
        // The loops aren't run here, so the row shows just what is told by hand.
        Open({"plain.zav"}, [&] {
            for (const WATERMARK_RESULT result : c.findings) dialog->OnWatermarkError(0, {result, 1});
            dialog->OnWatermarkResult(0, c.code);
            EXPECT_NE(Row(0).find(c.result), std::string::npos) << Row(0);
            Close();
        });
    }
}

// The AVI file gets its verdict without a check, and the record behind it still answers to row 1.
TEST_F(WatermarkDialog, SaysWhatCannotBeChecked) {
    Open({kAvi, "plain.zav"}, [&] {
        loops.RunAll();
        EXPECT_EQ(Row(0), "away.avi|Can't be checked|");
        EXPECT_EQ(Row(1), "plain.zav|100%|Original|");
        Close();
    });
    EXPECT_EQ(qApp->activeModalWidget(), nullptr);
}

// However it is closed, the record is let go at once, and the records behind it aren't begun.
TEST_F(WatermarkDialog, EndsTheCheckWhenItIsClosed) {
    // Through the question, or by closing the window itself.
    const std::function<void()> ways[] = {
        [this] { CloseAndAnswer("OK"); },
        [] { qApp->activeModalWidget()->close(); },
    };
    for (const auto& close : ways) {
        Open({"numbers.zav", "numbers.zav", "numbers.zav"}, [&] {
            loops.RunOne(LumaplayBase::ML_WATERMARK);  // opens it
            loops.RunOne(LumaplayBase::ML_MAIN);
            // A question answered with Cancel must leave the dialog open.
            CloseAndAnswer("Cancel");
            EXPECT_NE(qApp->activeModalWidget(), nullptr);
            close();
        });
        EXPECT_EQ(qApp->activeModalWidget(), nullptr);
        // Lets the stop that was posted reach the working loop, which then lets go of the record.
        loops.RunAll();
        int port = 0;
        EXPECT_EQ(VEXO_GetFreePort(&port), 1);
        EXPECT_EQ(port, 101) << "the first one is free again";
        // Given back, because the next way expects the first port to be free again.
        VEXO_CloseStream(port);
    }
}

}  // namespace
