#pragma once

#include <cstddef>
#include <string>

// What users read, in their language. The sources name each text by its English key; "Lang_0.xml" (English)
// and "Lang_1.xml" (Chinese) beside the program hold the texts. The setting `Language` chooses between them.
//
// Both tables are made in desktop/base/language/. A new key gets its text there, in each of them; a test
// finds those that lack one. It knows keys in GetLangText(…), KWText(…) and control tables, and in
// LangKey(…).

// The key itself when there is no text. Any thread may ask, and the answer stays valid as long as the program
// runs.
const wchar_t* GetLangText(const wchar_t* key);

// "Saved whole: 142 / 512", for windows that save many files: nobody finds the one that was lost among
// hundreds. Where some of the list are neither ticked nor saved in that folder since the search, which may
// stand on other pages, a second line tells how many.
std::wstring TellSaved(std::size_t whole, std::size_t all, std::size_t left);

// Marks a key that stands in a table or is handed on, and is looked up later.
constexpr const wchar_t* LangKey(const wchar_t* key) { return key; }
