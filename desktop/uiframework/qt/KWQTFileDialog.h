#pragma once

#include <QFileDialog>

#include "desktop/uiframework/KWFramework.h"

// Behind ShowKWFileDialog. Remembers for the whole run where something was chosen last.
class CKWQTFileDialog : public QFileDialog {
    Q_OBJECT
public:
    // Empty when the user cancels.
    static QString ask(KW_FILE_DIALOG_MODE mode, const QString& startFolder, const QString& proposedName,
                       QWidget* owner);

private:
    using QFileDialog::QFileDialog;
    void accept() override;

    QString suffix_;  // that a file to write must have; empty: any
};
