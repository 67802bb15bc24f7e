benchmark(filesource DEPENDS file_source)
target_compile_definitions(bench_filesource PRIVATE MUXTOOL="$<TARGET_FILE:muxtool>")
add_dependencies(bench_filesource muxtool)
