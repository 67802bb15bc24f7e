#pragma once

#include <filesystem>

#include "desktop/base/AppConfig.h"
#include "desktop/base/ConfigPersistent.h"
#include "desktop/uiframework/KWFramework.h"
#include "testkit/QtTest.h"
#include "testkit/Testkit.h"

// A test with the program's skin, whose "config.xml" stands in a folder of its own.
class OwnSettings : public testkit::QtTest {
protected:
    OwnSettings() {
        BindKWApplication(qApp);
        SetKWSkinPath((GetAppPath() + L"/Skin/").c_str());
        std::filesystem::current_path(folder.path());
        config.Load(CConfigXMLPersistImp(), 0);
    }
    ~OwnSettings() override { std::filesystem::current_path("/"); }

    const testkit::TempFolder folder;
    CAppConfig& config = *CAppConfig::GetInstance();
};
