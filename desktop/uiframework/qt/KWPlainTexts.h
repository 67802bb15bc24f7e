#pragma once

#include <QObject>

// Labels, tool tips and message boxes show texts of records and names of files, which somebody may have
// chosen to mislead or to harm. Left alone, Qt takes what looks like HTML for HTML and loads the files that
// it names. With this all of them show every text as it is.
class KWPlainTexts : public QObject {
public:
    // Watches the application and goes with it.
    explicit KWPlainTexts(QObject* application);

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;
};
