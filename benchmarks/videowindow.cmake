find_package(Qt5 5.15 REQUIRED COMPONENTS Widgets)
pkg_check_modules(LIBAV REQUIRED IMPORTED_TARGET libavcodec libavutil libswscale)
pkg_check_modules(XCB REQUIRED IMPORTED_TARGET xcb xcb-shm)
benchmark(videowindow DEPENDS desktop_videowindow testkit PkgConfig::LIBAV PkgConfig::XCB)
