#pragma once

// All kinds of control.
//
// Every kind has three classes. The application sees the front CKW<kind>, made by CreateKW<kind>, and is told
// what happens through the sink IKW<kind>Event that it hands in; both do nothing unless overridden. The Qt
// implementation CKWQT<kind> (in qt/) derives from a widget and from the front, overrides the front's
// operations and calls the sink. A sink may be null; otherwise it must live longer than its control.
//
// A control is placed by its Create, whose parent is the GetUIWnd() of a dialog or view, and dies with that
// parent. Only dialogs, the main window and buttons are also destroyed one by one. Everything runs on the GUI
// thread; other threads use KWPostUIMessage.
//
// A rectangle given to Create ends before its right and bottom, one given to MoveWindow includes them, unless
// the kind says otherwise.
#include "desktop/uiframework/KWButton.h"
#include "desktop/uiframework/KWCalendarCtrl.h"
#include "desktop/uiframework/KWCheckBox.h"
#include "desktop/uiframework/KWChildWnd.h"
#include "desktop/uiframework/KWComboBox.h"
#include "desktop/uiframework/KWDateTimeCtrl.h"
#include "desktop/uiframework/KWDialog.h"
#include "desktop/uiframework/KWEditCtrl.h"
#include "desktop/uiframework/KWFrameWnd.h"
#include "desktop/uiframework/KWGroupBox.h"
#include "desktop/uiframework/KWImagePanel.h"
#include "desktop/uiframework/KWListBox.h"
#include "desktop/uiframework/KWListCtrl.h"
#include "desktop/uiframework/KWMenu.h"
#include "desktop/uiframework/KWNumSpiner.h"
#include "desktop/uiframework/KWPictureCtrl.h"
#include "desktop/uiframework/KWProgressCtrl.h"
#include "desktop/uiframework/KWRadioBox.h"
#include "desktop/uiframework/KWScrollArea.h"
#include "desktop/uiframework/KWSliderCtrl.h"
#include "desktop/uiframework/KWStatic.h"
#include "desktop/uiframework/KWTreeCtrl.h"
#include "desktop/uiframework/KWView.h"

// Kinds that this program has no implementation of: their factories answer null.
class CKWControlBar;
class CKWIPAddressCtrl;
class CKWMonthCalCtrl;
class CKWPictureEx;
class CKWPlayControlPanel;
class CKWTabCtrl;
class CKWWndTabBar;
class IKWControlBarEvent;
class IKWIPAddressCtrlEvent;
class IKWMonthCalCtrlEvent;
class IKWPictureExEvent;
class IKWTabCtrlEvent;
class IKWWndTabBarEvent;
class IPlayControlEvent;
inline CKWControlBar* CreateKWControlBar(IKWControlBarEvent*) { return nullptr; }
inline CKWIPAddressCtrl* CreateKWIPAddressCtrl(IKWIPAddressCtrlEvent*) { return nullptr; }
inline CKWMonthCalCtrl* CreateKWMonthCalCtrl(IKWMonthCalCtrlEvent*) { return nullptr; }
inline CKWPictureEx* CreateKWPictureEx(IKWPictureExEvent*) { return nullptr; }
inline CKWPlayControlPanel* CreateKWPlayControlPanel(IPlayControlEvent*) { return nullptr; }
inline CKWTabCtrl* CreateKWTabCtrl(IKWTabCtrlEvent*) { return nullptr; }
inline CKWWndTabBar* CreateKWWndTabBar(IKWWndTabBarEvent*) { return nullptr; }
