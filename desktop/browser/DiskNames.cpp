#include "desktop/browser/DiskNames.h"

#include "desktop/uiframework/KWComboBox.h"

namespace {

// A device's path as the boxes have room for it. What tells the paths of images apart stands at their end.
std::wstring Shorten(const std::wstring& device) {
    constexpr std::size_t kMost = 22;
    return device.size() <= kMost ? device : L"…" + device.substr(device.size() - kMost + 1);
}

}  // namespace

std::wstring NameDisk(std::size_t number, const std::wstring& device) {
    return L"Disk " + std::to_wstring(number) + (device.empty() ? L"" : L", ") + device;
}

void ListDisks(CKWComboBox& box, const std::vector<VEXO_MODULE::EXTERN_DISK>& disks) {
    box.Clear();
    for (std::size_t i = 0; i < disks.size(); ++i)
        box.AddString(NameDisk(i, Shorten(disks[i].device)).c_str());
}
