/*
 * Turns a table of picture families into the flat list of pictures that make up the skin, and
 * renders a picture into an image when asked. Each row of families() ties a size and a painter to
 * texts of names, one text for each Look. pictures() splits those texts and makes one Picture for
 * each name, with its own copy of the painter and the one Look it is drawn in. Nothing is painted
 * while the list is built; that waits for draw(), which paints afresh at every call. The list is
 * built once and shared by its callers.
 */
#include "tools/make_skin/Pictures.h"

#include "desktop/uiframework/qt/KWTheme.h"

namespace {

using namespace theme;
using namespace symbol;

// Pictures that differ only in the state they show. Several names in one text are the same picture.
struct Family {
    // In pixels, and in some rows tied to the painter's arguments. The sliders leave 80 pixels
    // beside their two grooves: 310 - 2 * 115, 240 - 2 * 80 and 320 - 2 * 120, so groove and
    // picture have to change together. The tests likewise hold the dialog frames to title heights
    // of 35 and 44 and to last rows of 139 and 156, one less than their heights here.
    QSize size;
    // Gets the Look as an argument at each call, so one painter serves the whole family.
    Painter paint;
    struct {
        // Most rows fill these fields by position, so their order must stay: "map_nor",
        // "map_hover", "map_down", "map_dis" land in the first four. Moving a field would silently
        // draw pictures in the wrong state. Rows that skip a state name their fields instead, and
        // must do so in this same order to compile.
        const char* normal = "";
        const char* hover = "";
        // The field decides the look, not the ending of the name: "play_hover" is drawn as
        // Pressed, "1_hover" as Disabled and "btn_silencenor" as On.
        const char* pressed = "";
        const char* disabled = "";
        const char* on = "";
        // Only the check box of 15 by 15 pixels names a picture for this state.
        const char* onDisabled = "";
    } names;
};

// The order of the rows becomes the order of pictures(). A name must occur once in the whole
// table, since it is also the path of the file and a second picture would overwrite the first. The
// folder counts: "Btn/Btn_70_28_normal" is a strong button, "Btn_70_28_normal" a plain one. A name
// cannot contain a space, because that is what separates names. Two rows may well draw the same
// thing under different names, as submode 1 and submode 11 do.
std::vector<Family> families() {
    // Numbers in the rows can be checked by counting. A layout shows cells * cells windows, less
    // the joined cells, plus one for the window they form: {4, {0, 0, 3, 3}} gives 16 - 9 + 1 = 8
    // for "btn_win8check", and {4, {1, 1, 2, 2}} gives 16 - 4 + 1 = 13. Fisheye views are strips,
    // rows and columns: {1, 2, 4} is one strip above two rows of four, and {} keeps the defaults,
    // which stand for the round picture.
    const QSize bar{30, 30}, tool{48, 48}, window{24, 24}, video{20, 20}, push{70, 28}, views{33, 33};
    return {
        // Windows and grounds.
        {{148, 140}, dialogFrame(35), {"Frame"}},
        {{148, 157}, dialogFrame(44), {"Frame_1"}},
        {{148, 140}, mainFrame, {"FrameMain"}},
        {{16, 16}, fill(kPaper), {"bgColorWhite"}},
        {{16, 16}, fill(kGround), {"background bg_monitor bg_simpleplayer bg_toolbar"}},
        {{16, 16}, fill(kGroove), {"bg_playbar bg_volume"}},
        {{16, 16}, fill(kNight), {"bg_customerlayout bg_timeline"}},
        {{275, 59}, logoWithName, {"title"}},
        {{356, 58}, logoWithName, {.on = "AboutPic"}},
        {{128, 128}, logo, {"Vaultine"}},

        // The tool bar, and the buttons of windows.
        {tool, toolButton(kMap), {"map_nor", "map_hover", "map_down", "map_dis"}},
        {tool, toolButton(kFormat), {"brush_nor", "brush_hover", "brush_down", "brush_dis"}},
        {tool, toolButton(kSettings), {"config_nor", "config_hover", "config_down", "config_dis"}},
        {tool,
         toolButton(kSavePicture),
         {"picDownload_nor", "picDownload_hover", "picDownload_down", "picDownload_dis"}},
        {window, windowButton(kHelp), {"about-normal", "about-hover", "about-pressed", "about-disabled"}},
        {window, windowButton(kMinimize), {"min-normal", "min-hover", "min-pressed", "min-disabled"}},
        {window, windowButton(kMaximize), {"max-normal", "max-hover", "max-press", "max-dis"}},
        {window, windowButton(kRestore), {"restore-nor", "restore-hover", "restore-press"}},
        {window, windowButton(kClose), {"close-normal", "close-hover", "close-pressed", "close-disabled"}},

        // Playing.
        {{58, 58}, roundButton(kPlay), {.normal = "play_nor", .pressed = "play_hover"}},
        {{58, 58}, roundButton(kPause), {.normal = "pause_nor", .pressed = "pause_hover"}},
        {bar,
         barButton(kReverse),
         {.normal = "back_nor", .hover = "back_hover", .disabled = "back_dis", .on = "back_press"}},
        {bar, barButton(kInStep), {.normal = "syn_nor", .on = "syn_press"}},
        {bar, barButton(kStop), {"stop_nor", "stop_hover", "stop_press", "stop_dis"}},
        {bar,
         barButton(kPreviousFrame),
         {"previousframe_nor", "previousframe_hover", "previousframe_press", "previousframe_dis"}},
        {bar,
         barButton(kNextFrame),
         {"nextframe_nor", "nextframe_hover", "nextframe_press", "nextframe_dis"}},
        {bar,
         barButton(kPreviousGroup),
         {"previousgroup_nor", "previousgroup_hover", "previousgroup_press", "previousgroup_dis"}},
        {bar,
         barButton(kNextGroup),
         {"nextgroup_nor", "nextgroup_hover", "nextgroup_press", "nextgroup_dis"}},
        {bar, barButton(kSound), {"btn_volumenor", "btn_volumehover", "btn_volumedown", "btn_volumedis"}},
        {bar,
         barButton(kSilence),
         {.hover = "btn_silencehover",
          .pressed = "btn_silencedown",
          .disabled = "btn_silencedis",
          .on = "btn_silencenor"}},
        {bar, barButton(kCut), {.normal = "cut_nor", .hover = "cut_hov", .on = "cut_press"}},
        {bar, barButton(kSlice), {"cuttoscan_nor", "cuttoscan_hover", "cuttoscan_press", "cuttoscan_dis"}},
        {bar, barButton(kGenuine), {"watermark_nor", "watermark_hover", "watermark_down", "watermark_dis"}},
        {{31, 31},
         barButton(kFisheye),
         {.normal = "FishEye/btn_fisheyenor",
          .pressed = "FishEye/btn_fisheyeover",
          .disabled = "FishEye/btn_fisheyedis"}},
        {{310, 20}, slider(115, 12, false), {"slider_speed"}},
        {{240, 20}, slider(80, 0, false), {"slider_volume"}},
        {{32, 32}, cursorHand, {"hand_pointing"}},

        // Layouts of the video windows.
        {tool,
         layoutButton({1}),
         {.normal = "btn_win1uncheck", .disabled = "1_hover", .on = "btn_win1check"}},
        {tool, layoutButton({2}), {.normal = "btn_win4uncheck", .on = "btn_win4check"}},
        {tool, layoutButton({3, {0, 0, 2, 2}}), {.normal = "btn_win6uncheck", .on = "btn_win6check"}},
        {tool, layoutButton({4, {0, 0, 3, 3}}), {.normal = "btn_win8uncheck", .on = "btn_win8check"}},
        {tool, layoutButton({3}), {.normal = "btn_win9uncheck", .on = "btn_win9check"}},
        {tool, layoutButton({4, {1, 1, 2, 2}}), {.normal = "btn_win13uncheck", .on = "btn_win13check"}},
        {tool, layoutButton({4}), {.normal = "btn_win16uncheck", .on = "btn_win16check"}},
        {tool, layoutButton({5}), {.normal = "btn_win25uncheck", .on = "btn_win25check"}},
        {tool, layoutButton({6}), {.normal = "btn_win36uncheck", .on = "btn_win36check"}},

        // Fisheye cameras.
        {{42, 41},
         mountButton(Qt::TopEdge),
         {.normal = "FishEye/radio_topmount_uncheck", .on = "FishEye/radio_topmount_check"}},
        {{42, 41},
         mountButton(Qt::LeftEdge),
         {.normal = "FishEye/radio_sidemount_uncheck", .on = "FishEye/radio_sidemount_check"}},
        {{42, 41},
         mountButton(Qt::BottomEdge),
         {.normal = "FishEye/radio_floormount_uncheck", .on = "FishEye/radio_floormount_check"}},
        {{3, 143}, fill(kLine), {"FishEye/seperater"}},
        {views,
         viewsButton({}),
         {.normal = "FishEye/radio_submode0_uncheck", .on = "FishEye/radio_submode0_check"}},
        {views,
         viewsButton({1}),
         {.normal = "FishEye/radio_submode1_uncheck", .on = "FishEye/radio_submode1_check"}},
        {views,
         viewsButton({2}),
         {.normal = "FishEye/radio_submode2_uncheck", .on = "FishEye/radio_submode2_check"}},
        {views,
         viewsButton({0, 1, 1}),
         {.normal = "FishEye/radio_submode3_uncheck", .on = "FishEye/radio_submode3_check"}},
        {views,
         viewsButton({0, 1, 2}),
         {.normal = "FishEye/radio_submode4_uncheck", .on = "FishEye/radio_submode4_check"}},
        {views,
         viewsButton({0, 2, 2}),
         {.normal = "FishEye/radio_submode5_uncheck", .on = "FishEye/radio_submode5_check"}},
        {views,
         viewsButton({1, 1, 2}),
         {.normal = "FishEye/radio_submode6_uncheck", .on = "FishEye/radio_submode6_check"}},
        {views,
         viewsButton({1, 1, 3}),
         {.normal = "FishEye/radio_submode7_uncheck", .on = "FishEye/radio_submode7_check"}},
        {views,
         viewsButton({1, 2, 2}),
         {.normal = "FishEye/radio_submode8_uncheck", .on = "FishEye/radio_submode8_check"}},
        {views,
         viewsButton({0, 3, 3}),
         {.normal = "FishEye/radio_submode9_uncheck", .on = "FishEye/radio_submode9_check"}},
        {views,
         viewsButton({1}),
         {.normal = "FishEye/radio_submode11_uncheck", .on = "FishEye/radio_submode11_check"}},
        {views,
         viewsButton({0, 2, 2}),
         {.normal = "FishEye/radio_submode12_uncheck", .on = "FishEye/radio_submode12_check"}},
        {views,
         viewsButton({1, 1, 2}),
         {.normal = "FishEye/radio_submode13_uncheck", .on = "FishEye/radio_submode13_check"}},
        {views,
         viewsButton({1, 1, 3}),
         {.normal = "FishEye/radio_submode14_uncheck", .on = "FishEye/radio_submode14_check"}},
        {views,
         viewsButton({1, 2, 4}),
         {.normal = "FishEye/radio_submode15_uncheck", .on = "FishEye/radio_submode15_check"}},

        // In and above the video windows.
        {{64, 64}, symbolOnly(kNoVideo, kFaint), {"NoVideo"}},
        {video, videoButton(kClose), {.normal = "btn_videoclose", .pressed = "btn_videoclosedown"}},
        {video, videoButton(kSnapshot), {.normal = "btn_videosnap", .pressed = "btn_videosnapdown"}},
        {video, videoButton(kDrag), {.normal = "btn_draguncheck", .on = "btn_dragcheck"}},
        {{49, 62},
         barButton(kZoom, 2),
         {.normal = "btn_frameselectnor",
          .hover = "btn_frameselectover",
          .disabled = "btn_frameselectdis",
          .on = "btn_frameselectdown"}},
        {{49, 62}, barButton(kDrag, 2), {"btn_dragnor", "btn_dragover", "btn_dragdown", "btn_dragdis"}},
        {{49, 62},
         barButton(kSwap, 2),
         {.hover = "btn_selectover",
          .pressed = "btn_selectdown",
          .disabled = "btn_selectdis",
          .on = "btn_selectnor"}},
        {{49, 62},
         barButton(kFullScreen, 2),
         {"btn_fullscreennor", "btn_fullscreenover", "btn_fullscreendown", "btn_fullscreendis"}},

        // Buttons with texts.
        {push,
         strongButton,
         {"btn_commonnor Btn/Btn_70_28_normal", "btn_common_over Btn/Btn_70_28_hover",
          "btn_commondown Btn/Btn_70_28_down"}},
        {push, plainButton, {"Btn_70_28_normal", "Btn_70_28_hover", "Btn_70_28_down"}},
        {{72, 25},
         plainButton,
         {.normal = "btn_nor", .hover = "btn_over", .disabled = "btn_dis", .on = "btn_down"}},
        {{80, 25}, plainButton, {"download_nor", "download_hover", "download_down"}},
        {{230, 26},
         menuButton,
         {"Btn_ChannelSelect_nor", "Btn_ChannelSelect_hover", "Btn_ChannelSelect_down"}},
        {{40, 25}, barButton(kLeft), {"left_nor", "left_hover", "left_press", "left_dis"}},
        {{40, 25}, barButton(kRight), {"right_nor", "right_hover", "right_press", "right_dis"}},
        {{100, 36}, tab, {.normal = "tabAll_unCheck", .on = "tabAll_Check"}},
        {{10, 30}, tab, {.normal = "btn_tabSelectUncheck", .on = "btn_tabSelect"}},

        // Choices and fields.
        {{15, 15},
         checkBox,
         {.normal = "Select_Unable",
          .disabled = "Dis_Unable",
          .on = "Select_UnableCheck",
          .onDisabled = "Dis_UnableCheck"}},
        {{24, 24}, checkBox, {.normal = "btn_selchecknor", .on = "btn_selcheckdown"}},
        {{16, 16},
         radioButton,
         {.normal = "radio_uncheck radio_uncheck_normal", .on = "radio_check radio_check_normal"}},
        {{96, 144}, comboBox, {"Btn/ComboBox_Width96"}},
        {{120, 144}, comboBox, {"Btn/ComboBox_Width120"}},
        {{221, 144}, comboBox, {"Btn/ComboBox_Width221"}},
        {{230, 144}, comboBox, {"Btn/ComboBox_Width230"}},
        {{283, 144}, comboBox, {"Btn/ComboBox_Width283"}},
        {{125, 24}, fill(kPaper), {"bg_edit Btn/Edt_Browser_125_24 bg_time_noal"}},
        {{600, 24}, fieldSymbol(kUser), {"icon_user", "icon_user_h"}},
        {{600, 24}, fieldSymbol(kLock), {"icon_password", "icon_password_h"}},
        {{600, 24}, fieldSymbol(kMail), {"icon_email"}},
        {{47, 48}, listParts, {"ListCtrlnew"}},
        {{16, 16}, symbolOnly(kSettings, kInk), {"icon_set"}},
        {{16, 16}, symbolOnly(kWeb, kInk), {"icon_weblogin"}},

        // The time line.
        {{320, 20}, slider(120, 0, true), {"slider_speedoutput"}},
        {{20, 27}, darkButton(kUp), {"channel_up"}},
        {{20, 27}, darkButton(kDown), {"channel_down"}},
        {{26, 24}, darkButton(kMinus), {"zoom_in_out_left"}},
        {{26, 24}, darkButton(kPlus), {"zoom_in_out_right"}},
        {{15, 30}, darkButton(kLeft, 0.75), {.normal = "BackwardEnable", .disabled = "BackwardDisable"}},
        {{15, 30}, darkButton(kRight, 0.75), {.normal = "ForwardEnable", .disabled = "ForwardDisable"}},
        {{12, 120}, cutMark(false), {"VedioCutLeft"}},
        {{12, 120}, cutMark(true), {"VedioCutRight"}},
        {{8, 8}, record, {.normal = "videorecord", .on = "PrincessRecord"}},
        {{138, 20}, fill(kNightLine), {"timeline_header bg_curtime_text"}},
        {{11, 120}, playHandle, {"bg_curtime"}},
        {{8, 12}, fill(kNightFaint), {"viewport_left viewport_center viewport_right zoom_in_out_center"}},
        {{8, 12}, fill(kNightInk), {"viewport_slip zoom_in_out_slip"}},
    };
}

}  // namespace

// Keeps no result, so a caller that needs the image twice should hold on to it.
QImage Picture::draw() const {
    QImage image(size, QImage::Format_ARGB32_Premultiplied);
    // A new QImage has undefined pixels. Clearing it first makes whatever the painter leaves
    // untouched transparent, such as the inside of the dialog frames, where the tests expect an
    // alpha of 0.
    image.fill(Qt::transparent);
    QPainter painter(&image);
    // The area starts at 0, 0 and covers the whole image.
    paint(painter, image.rect(), look);
    return image;
}

// The reference stays valid until the program ends, and every call returns the same vector.
// Callers rely on that when they take begin() and end() from two separate calls.
const std::vector<Picture>& pictures() {
    // Filling a local vector in a lambda that is called at once lets the shared one be const from
    // the start.
    static const std::vector<Picture> all = [] {
        std::vector<Picture> result;
        // The names in brackets bind to the members of Family in the order of their declaration.
        // The temporary table lives until the loop ends, so the references into it hold; what goes
        // into the result is copied.
        for (const auto& [size, paint, names] : families()) {
            // The one place where a field of names meets its Look. A field missing here would
            // yield no pictures, however many names the table gives it.
            const std::pair<const char*, Look> looks[] = {
                {names.normal, Normal},     {names.hover, Hover}, {names.pressed, Pressed},
                {names.disabled, Disabled}, {names.on, On},       {names.onDisabled, OnDisabled}};
            // "bg_playbar bg_volume" becomes bg_playbar.png and bg_volume.png, equal in size,
            // painter and look. Empty pieces are skipped, so a text without names adds no picture,
            // rather than one called just ".png".
            for (const auto& [sameLook, look] : looks)
                for (const QString& name : QString(sameLook).split(' ', Qt::SkipEmptyParts))
                    result.push_back({name + ".png", size, paint, look});
        }
        return result;
    }();
    return all;
}
