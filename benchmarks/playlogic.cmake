find_package(Qt5 5.15 REQUIRED COMPONENTS Core)
benchmark(playlogic DEPENDS desktop_playmanager desktop_vexomodule_library qzplay testkit Qt5::Core)
target_compile_definitions(bench_playlogic PRIVATE MUXTOOL="$<TARGET_FILE:muxtool>")
add_dependencies(bench_playlogic muxtool)
