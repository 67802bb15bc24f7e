find_package(Qt5 5.15 REQUIRED COMPONENTS Core)
benchmark(watermark DEPENDS desktop_watermark desktop_vexomodule_library testkit Qt5::Core)
target_compile_definitions(bench_watermark PRIVATE MUXTOOL="$<TARGET_FILE:muxtool>")
add_dependencies(bench_watermark muxtool)
