/*
 * Finds out by trial whether a folder takes files and how much room it has, then turns that into
 * messages and a yes or no. TryTargetFolder does the slow disk work and returns plain results;
 * CanWriteInto only reads them and touches no disk.
 */
#include "desktop/base/TargetFolder.h"

#include <cerrno>
#include <ctime>
#include <filesystem>
#include <system_error>

#include "desktop/base/FolderPath.h"
#include "desktop/base/KWFile.h"
#include "desktop/base/KWStreamConvert.h"
#include "desktop/base/LangText.h"
#include "platform/file.h"

TargetFolder TryTargetFolder(const std::wstring& folder) {
    TargetFolder result;
    if (MakePathDirectories(folder) != 0) return result;
    const std::string path =
        KW_SOFT_BASE::CKWStreamConvert(folder.c_str(), KW_SOFT_BASE::CodePage::System).ToString();

    platform::File probe;
    std::string name;
    // Names begin at the current second and count up while a file of that name exists. createNew
    // never opens an existing file, so no user's file is removed below. Any other error ends the
    // loop with the probe closed.
    std::time_t number = std::time(nullptr);
    do name = path + "/" + std::to_string(number++) + ".txt";
    while (!probe.open(name, platform::Access::write, platform::Disposition::createNew) &&
           probe.error() == EEXIST);
    result.isWritable = probe.isOpen();
    if (!result.isWritable) return result;
    probe.close();
    std::error_code error;
    result.keepsProbe = !std::filesystem::remove(name, error);
    KW_SOFT_BASE::CKWFile::GetDiskFreeSpace(path.c_str(), &result.freeBytes);
    return result;
}

bool CanWriteInto(const std::wstring& folder, const TargetFolder& tried, std::uint64_t bytes,
                  const wchar_t* refusal, const std::function<void(const wchar_t* text)>& tell) {
    // A probe that stays behind is only reported; it doesn't make the folder unfit.
    if (tried.keepsProbe)
        tell(
            GetLangText(L"The file created under this path fails to be deleted. There "
                        L"will be extra files under the path!"));
    if (!tried.isWritable) {
        tell((GetLangText(L"Failed to create path!") + (L"\n" + folder)).c_str());
        return false;
    }
    if (tried.freeBytes < bytes) tell(refusal);
    return tried.freeBytes >= bytes;
}
