benchmark(muxtool)
target_compile_definitions(bench_muxtool PRIVATE MUXTOOL="$<TARGET_FILE:muxtool>")
add_dependencies(bench_muxtool muxtool)
