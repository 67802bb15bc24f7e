#pragma once

#include <QLineEdit>
#include <QRegularExpressionValidator>

// Lets a field take numbers from 1 to 999999 only.
inline void TakeNumbersOnly(QLineEdit* field) {
    field->setValidator(new QRegularExpressionValidator(QRegularExpression("^[1-9]\\d{0,5}$"), field));
}
