/*
 * Checks the two language tables against each other and against the sources. readTable loads a
 * table into a map and complains of empty or repeated entries. keysIn finds the places in a source
 * where a key is expected and passes each to textsIn, which turns the literals there into plain
 * texts. A key used in the program but absent from a table thus fails here, before a user sees it.
 */
#include <gtest/gtest.h>

#include <QFile>
#include <QRegularExpression>
#include <QXmlStreamReader>
#include <filesystem>
#include <map>

namespace {

QByteArray read(const std::filesystem::path& path) {
    QFile file(QString::fromStdString(path));
    EXPECT_TRUE(file.open(QIODevice::ReadOnly)) << path;
    return file.readAll();
}

std::map<QString, QString> readTable(const char* name) {
    std::map<QString, QString> texts;
    QXmlStreamReader xml(read(std::filesystem::path(SOURCE_FOLDER "/desktop/base/language") / name));
    while (xml.readNextStartElement()) {
        // Going on without skipping lets the next call step into the children of Texts. Their end
        // tag makes readNextStartElement return false, which ends the loop.
        if (xml.name() == "Texts") continue;
        const auto attributes = xml.attributes();
        const QString key = attributes.value("name").toString(), text = attributes.value("value").toString();
        EXPECT_FALSE(text.isEmpty()) << name << " has no text for \"" << qPrintable(key) << '"';
        EXPECT_TRUE(texts.emplace(key, text).second) << name << " has \"" << qPrintable(key) << "\" twice";
        xml.skipCurrentElement();
    }
    EXPECT_FALSE(xml.hasError()) << name << ": " << qPrintable(xml.errorString());
    return texts;
}

// All texts in a piece of source; pieces of one text are joined.
QStringList textsIn(const QString& source) {
    // An escaped character is matched as a pair, so \" doesn't end a literal. Further literals
    // behind it, with or without L, belong to the same text.
    static const QRegularExpression text(R"re(L("(?:[^"\\]|\\.)*"(?:\s*L?"(?:[^"\\]|\\.)*")*))re");
    static const QRegularExpression joint(R"re((?<!\\)"\s*L?")re"), escaped(R"(\\(.))"), letter(R"(\pL)");
    QStringList texts;
    for (auto match = text.globalMatch(source); match.hasNext();) {
        QString found = match.next().captured(1);
        // The joints go before the backslashes do: as long as an inner quote still has its
        // backslash, it can't be taken for the end of a piece. "Disk, " L"box" becomes Disk, box.
        found = found.mid(1, found.size() - 2).remove(joint).replace(escaped, R"(\1)");
        // Texts without a letter, such as " : ", need no translation.
        if (found.contains(letter)) texts.push_back(found);
    }
    return texts;
}

// Those that are keys: what the functions for texts are given, and the texts and tool tips of control tables.
QStringList keysIn(QString source) {
    static const QRegularExpression comment(R"(^\s*//.*$)", QRegularExpression::MultilineOption);
    // A small grammar for arguments. Commas within strings, parentheses or braces don't end one,
    // so {30, f(6, 5), 100, 93} is a single argument. DEFINE matches nothing by itself and only
    // names the groups, so it can stand at the end of each pattern.
    static const QString argument =
        R"((?(DEFINE)(?<arg>(?:[^(){}",]|"(?:[^"\\]|\\.)*"|\((?&args)\)|\{(?&args)\})*+)(?<args>(?&arg)(?:,(?&arg))*+)))";
    static const QRegularExpression uses[] = {
        QRegularExpression(R"(\b(?:GetLangText|KWText|LangKey)\((?<key>(?&args)))" + argument),
        QRegularExpression(R"(\bKWRow<[^>]*>\((?:(?&arg),){3}(?<key>(?&arg)))" + argument),
        QRegularExpression(R"(\.toolTip\s*=(?<key>(?&arg)))" + argument)};
    source.remove(comment);
    QStringList keys;
    for (const QRegularExpression& use : uses) {
        EXPECT_TRUE(use.isValid()) << qPrintable(use.errorString());
        for (auto match = use.globalMatch(source); match.hasNext();)
            keys += textsIn(match.next().captured("key"));
    }
    return keys;
}

TEST(LangTables, KeysAreFoundInSources) {
    // Keys come pattern by pattern, not in source order: "Blanks" precedes "Disk, box" although it
    // stands behind it.
    EXPECT_EQ(keysIn(R"(
        // GetLangText(L"comment")
        ShowMessageDialog(GetLangText(on ? L"a \"b\", (c" : L"d"), caption(L"no key"), L"no key");
        KWRow<&Dialog::box_>(1, {30, f(6, 5), 100, 93}, shown, L"Disk, "
            L"box", L"box.png", {.textColour = 0x1E1E1E, .toolTip = L"Tip"}),
        KWRow<CKWStatic>(-1, {30, 65, 100, 93}, shown, L" : "), {LangKey(L"        Blanks"), L"no key"})"),
              (QStringList{"a \"b\", (c", "d", "        Blanks", "Disk, box", "Tip"}));
}

TEST(LangTables, HaveATextForEveryKey) {
    const auto english = readTable("Lang_0.xml"), chinese = readTable("Lang_1.xml");
    for (const auto& [key, text] : english)
        EXPECT_TRUE(chinese.count(key)) << "only English: " << qPrintable(key);
    for (const auto& [key, text] : chinese)
        EXPECT_TRUE(english.count(key)) << "only Chinese: " << qPrintable(key);
    for (const auto& entry : std::filesystem::recursive_directory_iterator(SOURCE_FOLDER "/desktop")) {
        const std::string path = entry.path();
        const bool source = path.ends_with(".cpp") || path.ends_with(".h");
        // Tests are left out, as they ask for keys that have no text on purpose.
        if (!source || path.find("/tests/") != path.npos) continue;
        for (const QString& key : keysIn(QString::fromUtf8(read(path))))
            EXPECT_TRUE(english.count(key)) << "no text for \"" << qPrintable(key) << "\" of " << path;
    }
}

}  // namespace
