find_package(Qt5 5.15 REQUIRED COMPONENTS Test)
benchmark(playback DEPENDS desktop_playback desktop_vexomodule_library testkit Qt5::Test)
target_compile_definitions(bench_playback PRIVATE MUXTOOL="$<TARGET_FILE:muxtool>")
add_dependencies(bench_playback muxtool)
