find_package(Qt5 5.15 REQUIRED COMPONENTS Widgets)
benchmark(controls DEPENDS desktop_uiframework)
