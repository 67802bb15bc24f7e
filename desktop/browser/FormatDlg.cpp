/*
 * Asks which recorder disk is to be erased and hands the chosen one to CRecorderDisks.
 * Dlg_OnInitDialog() builds the controls from a table and fills the box from disks_; OnBtnOK()
 * turns the selected place back into an entry of disks_, asks a second time and only then closes
 * the dialog and starts the format. The list is const and the selected place is used as its index,
 * so the order in the box and in disks_ has to be the same.
 */
#include "desktop/browser/FormatDlg.h"

#include <QPushButton>
#include <cwchar>
#include <iterator>
#include <string>
#include <utility>

#include "desktop/base/LangText.h"
#include "desktop/browser/DiskNames.h"
#include "desktop/common/DialogFrame.h"
#include "desktop/common/Notice.h"
#include "desktop/playback/RecorderDisks.h"
#include "desktop/uiframework/KWControlTable.h"

namespace {

constexpr int kDisk = 322, kOk = 500;

// A disk as its label tells it: "WDC WD10PURX, 1000.2 GB".
std::wstring DescribeDisk(const VEXO_MODULE::EXTERN_DISK& disk) {
    wchar_t size[32];
    // Counts in steps of 1000, not 1024: 1000204886016 bytes become "1000.2 GB".
    std::swprintf(size, std::size(size), L"%.1f GB", static_cast<double>(disk.size) / 1e9);
    // A disk without a model is told by its size alone, with no comma in front.
    return disk.model + (disk.model.empty() ? L"" : L", ") + size;
}

}  // namespace

CFormatDlgEventImp::CFormatDlgEventImp(void* parent, CRecorderDisks& recorderDisks,
                                       std::vector<VEXO_MODULE::EXTERN_DISK> disks)
    : recorderDisks_(recorderDisks), disks_(std::move(disks)), dialog_(CreateKWDialog(this, parent, 0)) {
    SetUpDialog(*dialog_, DialogFrame::white, GetLangText(L"Formatting"), 400, 180);
}

CFormatDlgEventImp::~CFormatDlgEventImp() { DestroyKWDialog(dialog_); }

const KW_MSGMAP* CFormatDlgEventImp::GetKWMessageMap() const {
    static constexpr KW_MSGMAP map[] = {KWOnCommand<&CFormatDlgEventImp::OnBtnOK>(kOk), {}};
    return map;
}

int CFormatDlgEventImp::Dlg_OnInitDialog(bool created) {
    if (!created) return 1;
    constexpr unsigned long shown = KW_STYLE_VISIBLE;
    constexpr KWControlLook white{.textColour = 0xFFFFFF};
    static constexpr ImageComboBoxStyle box{L"Btn/ComboBox_Width230.png",
                                            L"0,0,230,24",
                                            L"0,0,230,24",
                                            L"0,72,230,24",
                                            L"0,48,230,24",
                                            L"0,24,230,24"};
    static constexpr ImageButtonStyle button{L"Btn/Btn_70_28_normal.png", L"Btn/Btn_70_28_hover.png",
                                             L"Btn/Btn_70_28_down.png"};
    using Self = CFormatDlgEventImp;
    static constexpr KWControlRow controls[] = {
        KWRow<CKWButton>(2, {373, 2, 397, 26}, shown, L"", kCloseButton, {.toolTip = L"Close"}),
        KWRow<CKWStatic>(-1, {30, 70, 130, 98}, shown, L"Extern Disk", {}, {.textColour = 0x1E1E1E}),
        KWRow<&Self::disk_>(kDisk, {140, 70, 370, 94}, shown, L"", box),
        KWRow<&Self::ok_>(kOk, {100, 130, 170, 158}, shown, L"OK", button, white),
        KWRow<CKWButton>(2, {230, 130, 300, 158}, shown, L"Cancel", button, white)};
    CreateKWControls(*this, GetUIWnd(), controls);
    // Else Return presses OK when it has the focus, and then the question's own button.
    dynamic_cast<QPushButton&>(*ok_).setAutoDefault(false);
    ListDisks(*disk_, disks_);
    return 1;
}

void CFormatDlgEventImp::OnDlgKeyDown(unsigned, unsigned key) {
    if (key == KW_KEY_ESCAPE || key == KW_KEY_RETURN) dialog_->MFCCancel();
}

void CFormatDlgEventImp::OnBtnOK() {
    // With nothing selected the place is negative, and the cast below would make a huge index of
    // it.
    if (disk_->GetCurSel() < 0) return;
    const auto number = static_cast<std::size_t>(disk_->GetCurSel());
    const VEXO_MODULE::EXTERN_DISK& disk = disks_.at(number);
    const std::wstring question = GetLangText(L"HardiskFormat") +
                                  (L"\n\n" + NameDisk(number, disk.device) + L": " + DescribeDisk(disk));
    // Only 1 goes on. After any other answer this dialog stays open, and nothing has been done
    // yet.
    if (ShowMessageDialog(question.c_str(), GetLangText(L"Prompt"), GetUIWnd(), MessageButtons::cancelOk) !=
        1)
        return;
    // disk refers into disks_, which belongs to this object and not to the dialog window, so it
    // still holds once the dialog is closed.
    dialog_->MFCOK();
    recorderDisks_.FormatDisk(disk);
}
