#include "desktop/base/KWStreamConvert.h"

#include <QString>
#include <utility>

namespace KW_SOFT_BASE {

void CKWStreamConvert::hold(std::string multiByte, std::wstring wide) {
    holdsText_ = true;
    multiByte_ = std::move(multiByte);
    wide_ = std::move(wide);
}

// The text may be the one held here, so it is read to its end before anything goes.
const wchar_t* CKWStreamConvert::MultiByteToWide(const char* multiByteText, unsigned int /*codePage*/) {
    if (multiByteText)
        hold(multiByteText, QString::fromUtf8(multiByteText).toStdWString());
    else
        Clear();
    return GetWideChar();
}

const char* CKWStreamConvert::WideToMultiByte(const wchar_t* wideText, unsigned int /*codePage*/) {
    if (wideText)
        hold(QString::fromWCharArray(wideText).toStdString(), wideText);
    else
        Clear();
    return GetMultiByte();
}

}  // namespace KW_SOFT_BASE
